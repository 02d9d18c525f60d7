/*
 * Computes what a grid of sample places gets from an image, as the words of a launch's first
 * sampler say. ImageSampler::read limits the level, chooses a filter and lets levelsAt split the
 * sample between up to two levels. For these, open works out which columns, rows and slices take
 * part and with what weight, and copies just the area around them out of the image. Then read goes
 * over the grid and either copies one texel per place or hands the weighted ones to mixTexels.
 */
#include "host/programs/image_sampler.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <tuple>
#include <vector>

#include "host/programs/gpu_image.h"
#include "platform/tellan/pack_color.h"

namespace host {

using namespace Zarn;
using platform::gpu::Launch;
using Fields = SamplerStateFields;

// Needs at least one texel, since the heaviest is looked up before anything else. Weights may have
// any sum, because the mixed colour is divided by it.
void mixTexels(std::uint64_t pixelFormat, std::size_t texelBytes,
               std::span<const WeightedTexel> texels, std::uint8_t* mixed) {
    std::uint64_t weights = 0;
    for (const auto& texel : texels) weights += texel.weight;
    const auto& first = *std::ranges::max_element(texels, {}, &WeightedTexel::weight);
    // Copied first for two reasons: a texel that has all the weight keeps its exact bits without
    // being unpacked, and where unpacking fails below, this is the result that stays. If all
    // weights are 0, the return that follows also avoids a division by 0.
    std::memcpy(mixed, first.bytes, texelBytes);
    if (first.weight == weights) return;
    TLQClearColor sum{}, color;
    for (const auto& [bytes, weight] : texels) {
        if (weight == 0) continue;
        if (!TLQUnpackColor(pixelFormat, bytes, color)) return;
        for (std::size_t i = 0; i < sum.size(); ++i) sum[i] += weight * color[i];
    }
    for (auto& channel : sum) channel /= double(weights);
    TLQPackColor(pixelFormat, sum, mixed);
}

namespace {

constexpr std::uint32_t whole = 256;  ///< the weight of what is alone in its direction
constexpr std::uint32_t outside = ~0u;

/// Which texel stands for one that may lie beyond the edge.
std::uint32_t texelAt(const Launch& launch, std::int64_t index, std::int64_t size,
                      std::uint64_t address) {
    enum { edge, repeat, mirror, border, mirrorOnce = 5 };
    switch (address) {
        case edge:
            break;
        case repeat:
            // The remainder of a negative number is not positive in C++, hence the second step:
            // for size 4, index -1 gives -1, then 3.
            index = (index % size + size) % size;
            break;
        case mirror:
            // Runs through the texels forwards and then backwards. For size 4, index 4 stays 4 and
            // becomes min(4, 3) = 3; index -1 becomes 7 and then 0.
            index = (index % (2 * size) + 2 * size) % (2 * size);
            index = std::min(index, 2 * size - 1 - index);
            break;
        case border:
            if (index < 0 || index >= size) return outside;
            break;
        case mirrorOnce:
            // Mirrors at the near edge, so -1 gives 0 and -3 gives 2. What lies beyond the far
            // edge is left to the clamp at the end.
            index = std::max(index, -1 - index);
            break;
        default:
            launch.fault(0, "no program here knows such edges of a sampler");
    }
    return std::uint32_t(std::clamp<std::int64_t>(index, 0, size - 1));
}

/// The texel that the place lies in, or two by how near their middles are.
SampleShares sharesAt(const Launch& launch, double place, std::uint32_t size, std::uint64_t address,
                      bool isLinear) {
    // Floor and not a plain cast, which would turn -0.25 into texel 0 and hide from the address
    // mode that it lies outside.
    if (!isLinear) {
        return {{{texelAt(launch, std::int64_t(std::floor(place)), size, address), whole}}};
    }
    // Counts 256ths from the middle of texel 0. Place 2.75 gives 576: texel 2 with 192 and texel 3
    // with 64. Place 0.25 gives -64, whose shift and mask yield texel -1 with 64 and texel 0 with
    // 192.
    const auto steps = std::int64_t(std::llround((place - 0.5) * whole));
    const auto index = steps >> 8;
    const auto second = std::uint32_t(steps & 255);
    return {{{texelAt(launch, index, size, address), whole - second},
             {texelAt(launch, index + 1, size, address), second}}};
}

/// Start and length of what takes part.
std::tuple<std::uint32_t, std::uint32_t> extentOf(const std::vector<SampleShares>& places) {
    std::uint32_t first = outside, end = 0;
    for (const auto& pair : places) {
        for (const auto& [index, weight] : pair) {
            // The mark for outside would wrap to 0 when 1 is added, and a texel without weight
            // would widen the area for nothing.
            if (weight == 0 || index == outside) continue;
            first = std::min(first, index);
            end = std::max(end, index + 1);
        }
    }
    return end == 0 ? std::tuple(0u, 0u) : std::tuple(first, end - first);
}

/// What lies outside has one of three colours.
std::array<std::uint8_t, 16> borderOf(const Launch& launch, std::uint64_t code,
                                      const ImageFormat& format) {
    constexpr TLQClearColor colors[] = {{0, 0, 0, 0}, {0, 0, 0, 1}, {1, 1, 1, 1}};
    if (code >= std::size(colors)) launch.fault(0, "no program here has borders of that colour");
    std::array<std::uint8_t, 16> texel{};
    TLQPackColor(format.pixelFormat, colors[code], texel.data());
    return texel;
}

}  // namespace

/// A level, as far as a grid needs it.
struct ImageSampler::Level {
    const ImageFormat& format;
    std::uint32_t weight;
    std::array<std::uint8_t, 16> border;
    std::vector<SampleShares> columns = {}, rows = {};
    SampleShares slices = {};
    GpuImage::Area area = {};
    std::array<std::vector<std::uint8_t>, 2> texels = {};  ///< of the slices

    // Takes indices of the level and subtracts the start of the copied area. A slice without
    // weight has no texels here, so callers must skip it unless its index is outside.
    const std::uint8_t* at(std::size_t slice, std::uint32_t x, std::uint32_t y) const {
        if (slices[slice].index == outside || x == outside || y == outside) return border.data();
        return &texels[slice]
                      [(std::size_t{y - area.y} * area.width + x - area.x) * format.texelBytes];
    }
};

ImageSampler::ImageSampler(const Launch& launch)
    : _launch(launch), _words(Fields::fromRaw(launch.samplerStates[0][0])) {}

bool ImageSampler::readsSingleTexels() const {
    return _words.get<Fields::PixelCoordinates>() && _words.get<Fields::MagFilter>() == 0;
}

SampleShares ImageSampler::levelsAt(const ImageShape& image, float level) const {
    enum { first, nearest, linear };
    // Levels count from the first that the image shows. A linear 1.25 gives 320 steps: level 1
    // with 192 and level 2 with 64. Past the last level both shares name the last, and their
    // weights still add up to 256.
    const auto last =
        std::uint32_t(image.get<ImageShape::LastLevel>() - image.get<ImageShape::FirstLevel>());
    const auto steps = std::uint32_t(std::lround(level * whole));
    const auto indexOf = [=](std::uint32_t place) { return std::min(place / whole, last); };
    switch (_words.get<Fields::MipFilter>()) {
        case first:
            return {{{0, whole}}};
        case nearest:
            return {{{indexOf(steps + whole / 2), whole}}};
        default:
            return {
                {{indexOf(steps), whole - steps % whole}, {indexOf(steps + whole), steps % whole}}};
    }
}

ImageSampler::Level ImageSampler::open(const ImageState& image, const Grid& grid, SampleShare share,
                                       bool isLinear) const {
    auto state = image;
    auto shape = ImageShape::fromRaw(state[0]);
    // The level that takes part becomes the first one shown, so width, height and depth of the
    // source are those of this level.
    state[0] =
        shape.set<ImageShape::FirstLevel>(shape.get<ImageShape::FirstLevel>() + share.index).raw();
    const auto source = GpuImage::read(_launch, state);
    const bool inTexels = _words.get<Fields::PixelCoordinates>();
    const auto shares = [&](double place, std::uint32_t size, std::uint64_t address) {
        return sharesAt(_launch, inTexels ? place : place * size, size, address, isLinear);
    };
    Level level{.format = source.format(),
                .weight = share.weight,
                .border = borderOf(_launch, _words.get<Fields::BorderColor>(), source.format())};
    // Columns and rows do not depend on each other, so their shares are found once and combined in
    // read. Multiplying by the number keeps rounding errors from adding up along a row.
    for (std::uint32_t i = 0; i < grid.width; ++i) {
        level.columns.push_back(
            shares(grid.x.first + i * grid.x.step, source.width(), _words.get<Fields::AddressS>()));
    }
    for (std::uint32_t i = 0; i < grid.height; ++i) {
        level.rows.push_back(shares(grid.y.first + i * grid.y.step, source.height(),
                                    _words.get<Fields::AddressT>()));
    }
    const bool isVolume = ImageKind(shape.get<ImageShape::Kind>()) == ImageKind::d3;
    level.slices = isVolume ? shares(grid.z, source.depth(), _words.get<Fields::AddressR>())
                            : SampleShares{{{grid.layer, whole}}};

    std::tie(level.area.x, level.area.width) = extentOf(level.columns);
    std::tie(level.area.y, level.area.height) = extentOf(level.rows);
    // Counts the bytes of one sample per texel, so an image with several samples must not come
    // here.
    const auto pitch = std::size_t{level.area.width} * level.format.texelBytes;
    for (std::size_t i = 0; i < level.slices.size(); ++i) {
        const auto [index, weight] = level.slices[i];
        if (weight == 0 || index == outside) continue;
        level.texels[i].resize(pitch * level.area.height);
        source.copy(CopyDirection::read, level.area, index, level.texels[i].data(), pitch);
    }
    return level;
}

void ImageSampler::read(const ImageState& image, const Grid& grid, std::uint8_t* texels,
                        std::uint64_t pitch) const {
    constexpr float step = 64;  // of the limits
    // The upper limit is applied last and wins if the two contradict each other. A limit of 96
    // means level 1.5.
    const auto wanted =
        std::min(std::max(grid.level, float(_words.get<Fields::LODMinimum>()) / step),
                 float(_words.get<Fields::LODMaximum>()) / step);
    const auto filter =
        wanted > 0 ? _words.get<Fields::MinFilter>() : _words.get<Fields::MagFilter>();
    std::vector<Level> levels;
    for (const auto& share : levelsAt(ImageShape::fromRaw(image[0]), wanted)) {
        // There is at least one level afterwards, because the first share that levelsAt returns
        // has a weight above 0. The code below relies on levels[0].
        if (share.weight != 0) levels.push_back(open(image, grid, share, filter == 1));
    }
    const auto& format = levels[0].format;
    const bool isAlone = levels.size() == 1 && filter != 1;  // as in all copies: nothing is mixed
    std::vector<WeightedTexel> found;
    for (std::uint32_t y = 0; y < grid.height; ++y) {
        for (std::uint32_t x = 0; x < grid.width; ++x) {
            auto* const texel = texels + y * pitch + std::size_t{x} * format.texelBytes;
            if (isAlone) {
                const auto column = levels[0].columns[x][0].index, row = levels[0].rows[y][0].index;
                std::memcpy(texel, levels[0].at(0, column, row), format.texelBytes);
                continue;
            }
            found.clear();
            for (const auto& level : levels) {
                for (std::size_t slice = 0; slice < level.slices.size(); ++slice) {
                    for (const auto& row : level.rows[y]) {
                        for (const auto& column : level.columns[x]) {
                            // Four factors of up to 256 reach 2 to the power of 32, one more than
                            // 32 bits hold.
                            const auto weight = std::uint64_t{level.weight} *
                                                level.slices[slice].weight * row.weight *
                                                column.weight;
                            // Also keeps at() away from slices whose texels were not copied. Since
                            // the weights in each direction add up to 256, something is left for
                            // mixTexels.
                            if (weight == 0) continue;
                            found.push_back({level.at(slice, column.index, row.index), weight});
                        }
                    }
                }
            }
            mixTexels(format.pixelFormat, format.texelBytes, found, texel);
        }
    }
}

}  // namespace host
