/// The programs that begin and end the tiles of a render pass. Between them, a tile holds the
/// texels of its targets as the attachments will have them.
#include <algorithm>
#include <bit>
#include <cstring>
#include <vector>

#include "driver/hardware/draw_buffer_state.h"
#include "driver/hardware/program_key_words.h"
#include "driver/hardware/tile_program_arguments.h"
#include "host/programs/gpu_image.h"
#include "host/programs/image_sampler.h"
#include "host/programs/texture_programs.h"
#include "platform/gpu/pass_tiles.h"
#include "platform/gpu/vertex_launch.h"
#include "platform/tellan/driver_programs.h"
#include "platform/tellan/pack_color.h"

namespace host {
namespace {

using namespace Zarn;
using platform::gpu::Launch;
using platform::gpu::PassTiles;

/// Values of a launch, read one after the other.
class Values {
public:
    explicit Values(const Launch& launch) : _launch(launch) {}
    // T must be trivially copyable and fill whole 32-bit words, or the bit_cast does not compile.
    // Calls must follow the order and sizes of the values listed in describeTilePrograms, since
    // only the running index tells where a value begins.
    template <class T>
    T next() {
        std::array<std::uint32_t, sizeof(T) / 4> words;
        for (auto& word : words) word = _launch.value(_next++);
        return std::bit_cast<T>(words);
    }

private:
    const Launch& _launch;
    std::size_t _next = 0;
};

/// The place of a target in the tiles, and how many bytes of its texels lie there.
struct Target {
    // The offset counts bytes within the block. The byte count is for one sample and may be less
    // than a texel of the image takes.
    std::uint32_t block, offset, bytes;
    std::uint8_t* in(PassTiles& tiles, std::uint32_t x, std::uint32_t y, std::uint32_t layer,
                     std::uint32_t sample) const {
        return tiles.at(x, y, layer, sample, block) + offset;
    }
};

/// A layer of a target, all samples of a texel side by side as in textures. A flipped one lies
/// there with the last row first.
struct Picture {
    // Members are set in the order of their declaration, so pitch must stay declared before bytes,
    // whose size depends on it. The bytes begin as zeros.
    Picture(const PassTiles& tiles, std::uint32_t texelBytes, std::uint32_t samples, bool isFlipped)
        : texelBytes(texelBytes),
          samples(samples),
          isFlipped(isFlipped),
          pitch(std::size_t{tiles.width} * texelBytes * samples),
          bytes(pitch * tiles.height) {}

    std::uint8_t* at(std::uint32_t x, std::uint32_t y, std::uint32_t sample = 0) {
        // The size divided by the pitch gives the rows back: of 32 rows, a flipped row 0 lies at
        // 31.
        const auto row = isFlipped ? bytes.size() / pitch - 1 - y : y;
        return &bytes[row * pitch + (std::size_t{x} * samples + sample) * texelBytes];
    }
    void copy(CopyDirection direction, const GpuImage& image, const PassTiles& tiles,
              std::uint32_t slice) {
        // A flipped image counts its rows from the other end, so the region moves as well as its
        // rows. With 100 rows in the image and tiles of 32 from the top, the region begins at 68,
        // and row 0 of the tiles lands in row 99. The tiles must end within the image.
        const auto top = isFlipped ? image.height() - tiles.top - tiles.height : tiles.top;
        image.copy(direction, {tiles.left, top, tiles.width, tiles.height}, slice, bytes.data(),
                   pitch);
    }

    const std::uint32_t texelBytes, samples;
    const bool isFlipped;
    const std::size_t pitch;
    std::vector<std::uint8_t> bytes;
};

/// Tiles have no room for padding, which only formats with four equal channels have.
std::uint32_t bytesInTiles(const ImageFormat& format, std::uint64_t components) {
    // Three components in a format that has an alpha channel mean that the fourth is padding: a
    // texel of 16 bytes takes 12 in the tiles.
    const bool isPadded = components == 3 && format.channels.find('A') != std::string_view::npos;
    return isPadded ? format.texelBytes / 4 * 3 : format.texelBytes;
}

template <class Visit>
void eachPixel(const PassTiles& tiles, Visit&& visit) {
    for (std::uint32_t y = 0; y < tiles.height; ++y) {
        for (std::uint32_t x = 0; x < tiles.width; ++x) visit(x, y);
    }
}

// ---- The beginning

std::array<std::uint8_t, 16> clearTexel(const std::array<std::uint32_t, 4>& words,
                                        const ImageFormat& format) {
    // The same 32 bits mean different numbers by the type of the format: 0xFFFFFFFF is 4294967295
    // when unsigned and -1 when signed. A double holds both exactly.
    TLQClearColor color{};
    std::transform(words.begin(), words.end(), color.begin(), [&](std::uint32_t word) {
        if (format.type == ComponentType::uint) return double(word);
        if (format.type == ComponentType::sint) return double(std::int32_t(word));
        return double(std::bit_cast<float>(word));
    });
    std::array<std::uint8_t, 16> texel{};
    TLQPackColor(format.pixelFormat, color, texel.data());
    return texel;
}

// Fills every sample of each layer with the same packed texel. Only the target's bytes are copied,
// so padding at the end of the texel is left out and neighbours in the block are kept.
void clear(PassTiles& tiles, const Target& target, const std::array<std::uint8_t, 16>& texel) {
    for (std::uint32_t layer = 0; layer < tiles.layers; ++layer) {
        eachPixel(tiles, [&](std::uint32_t x, std::uint32_t y) {
            for (std::uint32_t sample = 0; sample < tiles.samples; ++sample) {
                std::memcpy(target.in(tiles, x, y, layer, sample), texel.data(), target.bytes);
            }
        });
    }
}

void load(PassTiles& tiles, const Target& target, const GpuImage& image, std::uint32_t firstSlice,
          bool isFlipped) {
    // One buffer serves all layers, as each read replaces what the layer before left there.
    Picture picture(tiles, image.format().texelBytes, image.samples(), isFlipped);
    for (std::uint32_t layer = 0; layer < tiles.layers; ++layer) {
        picture.copy(CopyDirection::read, image, tiles, firstSlice + layer);
        eachPixel(tiles, [&](std::uint32_t x, std::uint32_t y) {
            // An image with fewer samples than the tiles repeats its last one: with two against
            // four, the tiles get samples 0, 1, 1, 1.
            for (std::uint32_t sample = 0; sample < tiles.samples; ++sample) {
                std::memcpy(target.in(tiles, x, y, layer, sample),
                            picture.at(x, y, std::min(sample, image.samples() - 1)), target.bytes);
            }
        });
    }
}

void beginTiles(Launch& launch) {
    // The reads below take 10, 2, 32, 8 and 48 words, as described for this program, so the
    // transforms begin at word 52.
    Values values(launch);
    const auto drawBuffers = values.next<_CorvicDrawBufferState>();
    const auto pass = values.next<BackgroundObjectWord>();
    const auto clearWords = values.next<std::array<std::array<std::uint32_t, 4>, 8>>();
    const auto layers = values.next<std::array<float, 8>>();
    const auto transforms = values.next<std::array<AttachmentTransform, 8>>();
    auto& tiles = *launch.tiles;
    const auto clears = pass.get<BackgroundObjectWord::Clears>();
    const auto loads = pass.get<BackgroundObjectWord::Loads>();
    for (std::uint32_t i = 0; i < 8; ++i) {
        // Targets that are neither cleared nor loaded are skipped before their image is read, and
        // their bytes in the tiles stay as they were.
        if (!((clears | loads) >> i & 1) || !drawBuffers.isEnabled(i)) continue;
        const auto& drawBuffer = drawBuffers.targets[i];
        const auto place = std::uint32_t(drawBuffer.get<CorvicDrawBuffer::PartitionOffset>());
        // Clears need the image too, for its format decides how the colour is packed and how many
        // bytes it takes.
        const auto image = GpuImage::read(launch, launch.imageStates[i]);
        // The place counts bytes across blocks: with 16 bytes per sample, place 20 is block 1,
        // offset 4.
        const Target target{
            place / tiles.bytesPerSample, place % tiles.bytesPerSample,
            bytesInTiles(image.format(), drawBuffer.get<CorvicDrawBuffer::Components>())};
        // The flipped transform negates y and adds the height. Both are compared exactly, so any
        // other scale or shift ends in the fault below.
        const AttachmentTransform upright, flipped{1, 0, 0, -1, 0, float(image.height())};
        // A clear goes before a load if both bits are set. It ignores the transform, since all its
        // texels are alike.
        if (clears >> i & 1) {
            clear(tiles, target, clearTexel(clearWords[i], image.format()));
        } else if (transforms[i] == upright || transforms[i] == flipped) {
            load(tiles, target, image, std::uint32_t(layers[i]), transforms[i] == flipped);
        } else {
            launch.fault(0, "no program here loads attachments that are turned");
        }
    }
}

// ---- The end

/// What the samples of a pixel become together. Integers are not averaged.
void resolve(const ImageFormat& format, const std::vector<WeightedTexel>& samples,
             std::uint8_t* texel) {
    const bool isByteNorm = format.type == ComponentType::unorm && format.transfer == 0 &&
                            (format.code <= 1 || format.code == 10 || format.code == 40);
    // Equal samples are copied as they are, so the inside of a shape keeps its exact bits,
    // whatever the format. The list must not be empty, as the first sample is used in any case.
    const bool areEqual = std::ranges::all_of(samples, [&](const WeightedTexel& sample) {
        return std::memcmp(sample.bytes, samples[0].bytes, format.texelBytes) == 0;
    });
    if (areEqual || format.type == ComponentType::uint || format.type == ComponentType::sint) {
        std::memcpy(texel, samples[0].bytes, format.texelBytes);
    } else if (isByteNorm) {
        // Adding half the count rounds to the nearest, halves upwards: 0, 0, 255 and 255 sum to
        // 510, and 512 / 4 gives 128.
        for (std::uint32_t i = 0; i < format.texelBytes; ++i) {
            std::uint64_t sum = 0;
            for (const auto& sample : samples) sum += sample.bytes[i];
            texel[i] = std::uint8_t((sum + samples.size() / 2) / samples.size());
        }
    } else {
        mixTexels(format.pixelFormat, format.texelBytes, samples, texel);
    }
}

/// `sampleCount`: of the target, which may have fewer than the pass draws.
void store(PassTiles& tiles, const Target& source, std::uint32_t sampleCount, const GpuImage& image,
           bool isFlipped) {
    const auto& format = image.format();
    // With more samples in the target than in the image, they are gathered and resolved for each
    // pixel; otherwise they go straight into the picture, one to one.
    const bool resolves = sampleCount > image.samples();
    std::vector<std::array<std::uint8_t, 16>> texels(sampleCount);  // padding stays 0
    std::vector<WeightedTexel> samples;
    // These entries point into texels, which must not be resized from here on. The list is made
    // once, and each pixel only overwrites the bytes behind it.
    for (const auto& texel : texels) samples.push_back({texel.data(), 1});
    Picture picture(tiles, format.texelBytes, image.samples(), isFlipped);
    for (std::uint32_t layer = 0; layer < tiles.layers; ++layer) {
        eachPixel(tiles, [&](std::uint32_t x, std::uint32_t y) {
            for (std::uint32_t sample = 0; sample < sampleCount; ++sample) {
                std::memcpy(resolves ? texels[sample].data() : picture.at(x, y, sample),
                            source.in(tiles, x, y, layer, sample), source.bytes);
            }
            if (resolves) resolve(format, samples, picture.at(x, y));
        });
        // The picture is written once all its pixels are set. Layers go to slices counted from 0,
        // while loads start at a given slice.
        picture.copy(CopyDirection::write, image, tiles, layer);
    }
}

/// What is still open when the pass begins, a mask of its end decides.
void endTiles(Launch& launch) {
    Values values(launch);
    const auto state = values.next<EndOfTileState>();
    const auto late = values.next<std::uint32_t>();
    const auto offsets = values.next<std::array<std::uint32_t, 16>>();
    const auto images = values.next<std::array<PixelBackEndState, 16>>();
    const auto now = state.now.get<EndOfTileStoredSlots::Now>();
    const auto open = state.now.get<EndOfTileStoredSlots::Open>();
    // Slots that are not open follow the first mask, open ones the late mask. With now 0111, open
    // 0110 and late 0010, the result is 0011. A late bit for a slot that is not open has no
    // effect.
    const auto stored = (now & ~open) | (open & late);
    const auto sampleCount = std::uint32_t(state.pass.get<EndOfTilePass::Samples>());
    for (std::uint32_t slot = 0; slot < images.size(); ++slot) {
        // The image words of a slot are interpreted only if it is stored.
        if (!(stored >> slot & 1)) continue;
        const auto& how = state.stores[slot];
        const auto image = GpuImage::written(launch, images[slot]);
        // Here the block comes from the store's own word and the byte offset from a separate
        // value, where beginTiles splits one number into both.
        const Target source{std::uint32_t(how.get<EndOfTileStore::Block>()), offsets[slot],
                            bytesInTiles(image.format(), how.get<EndOfTileStore::Components>())};
        // The flip is taken from the first word of the image's state, not from a transform as at
        // the beginning.
        const auto shape = StoreShape::fromRaw(images[slot][0]);
        store(*launch.tiles, source, sampleCount, image,
              shape.get<StoreShape::LinearOption>() != 0);
    }
}

// ---- Visibility

/// The indices are those of words, two for each result.
void clearVisibility(Launch& launch) {
    // The cast holds because this program is described as a vertex function.
    const auto indices = launch.at<const std::uint16_t>(
        static_cast<platform::gpu::VertexLaunch&>(launch).draw.indices);
    const auto results = launch.at<std::uint32_t>(Values(launch).next<std::uint64_t>());
    // An index of 6 clears words 6 and 7, which are bytes 24 to 31. The sum is made in int, so
    // even index 65535 does not wrap, and repeated indices do no harm.
    for (std::size_t i = 0; i < launch.grid.width; ++i) {
        results[indices[i]] = results[indices[i] + 1] = 0;
    }
}

}  // namespace

void describeTilePrograms() {
    // The numbers under which compilers ask for values.
    constexpr std::uint8_t backgroundDrawBuffers = 124, backgroundPass = 125, clearColors = 121,
                           layers = 122, transforms = 123;
    // Each value gives its number, its slot and its length in 32-bit words. Order and lengths must
    // match the reads in beginTiles, and the textures are the indices it uses for imageStates.
    platform::describeDriverProgram(_CorvicStreamToken::backgroundObject, std::nullopt,
                                    {.name = "begin tiles",
                                     .textures = {0, 1, 2, 3, 4, 5, 6, 7},
                                     .values = {{backgroundDrawBuffers, 0, 10},
                                                {backgroundPass, 0, 2},
                                                {clearColors, 0, 32},
                                                {layers, 0, 8},
                                                {transforms, 0, 48}},
                                     .runs = beginTiles});
    constexpr std::uint8_t endOfTileState = 129, lateStores = 63, sampleOffsets = 126,
                           pixelBackEndState = 3;
    platform::FunctionDescription end{
        .name = "end tiles",
        .values = {{endOfTileState, 0, 20}, {lateStores, 0, 1}, {sampleOffsets, 0, 16}},
        .runs = endTiles};
    // The images come last, six words for each slot, as endTiles reads them after the other 37
    // words. Slot 2 thus begins at word 49.
    for (std::uint32_t slot = 0; slot < 16; ++slot) {
        end.values.push_back({pixelBackEndState, slot, 6});
    }
    platform::describeDriverProgram(_CorvicStreamToken::endOfTile, std::nullopt, std::move(end));
    constexpr std::uint8_t visibilityResults = 22;
    // The two words are the 64-bit address of the results.
    platform::describeDriverProgram(_CorvicStreamToken::clearVisibilityVertex, std::nullopt,
                                    {.name = "clear visibility",
                                     .type = TLQFunctionTypeVertex,
                                     .values = {{visibilityResults, 0, 2}},
                                     .runs = clearVisibility});
}

}  // namespace host
