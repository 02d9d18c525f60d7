/// Random blits of textures and buffers of many kinds, in all ways, compared with the same copies
/// done plainly on the CPU.
///
/// `SEED` chooses other sequences than the usual ones, `ROUNDS` how many command buffers there are.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <random>
#include <sstream>

#include "driver/common/bits.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "driver/texture_access/interchange_memory.h"
#include "host/programs/image_sampler.h"
#include "platform/panesh/panesh.h"
#include "tests/blit/blit_encoders.h"
#include "tests/support/setting.h"

namespace Zarn {
namespace {

// The size of one element, which is a texel or, for block formats, a block: number 207 has 16
// bytes for 6 by 5 pixels. `stencilBytes` is the size of an element in a second plane, 0 if there
// is none.
struct Format {
    std::uint16_t pixelFormat;
    std::uint8_t bytes, blockWidth = 1, blockHeight = 1;
    std::uint8_t stencilBytes = 0;
    // Block formats and the numbers from 250 to 260 do not count as colours. They are neither
    // filled nor given mipmaps by the steps, and anyImage allows them fewer types.
    bool isColour() const { return blockWidth == 1 && (pixelFormat < 250 || pixelFormat > 260); }
};
// Number, bytes, block width, block height and stencil bytes; the last three default to single
// texels without stencil. anyFormatLike relies on the images having their formats from this table.
constexpr Format formats[] = {
    {10, 1},        {12, 1},         {13, 1},         {14, 1},           {20, 2},
    {22, 2},        {23, 2},         {24, 2},         {25, 2},           {30, 2},
    {32, 2},        {33, 2},         {34, 2},         {40, 2},           {41, 2},
    {42, 2},        {43, 2},         {53, 4},         {54, 4},           {55, 4},
    {60, 4},        {62, 4},         {63, 4},         {64, 4},           {65, 4},
    {70, 4},        {71, 4},         {72, 4},         {73, 4},           {74, 4},
    {11, 1},        {31, 2},         {81, 4},         {80, 4},           {90, 4},
    {91, 4},        {92, 4},         {93, 4},         {94, 4},           {103, 8},
    {104, 8},       {105, 8},        {110, 8},        {112, 8},          {113, 8},
    {114, 8},       {115, 8},        {123, 16},       {124, 16},         {125, 16},
    {130, 8, 4, 4}, {152, 16, 4, 4}, {204, 16, 4, 4}, {207, 16, 6, 5},   {218, 16, 12, 12},
    {250, 2},       {252, 4},        {253, 1},        {260, 4, 1, 1, 1}, {255, 4, 1, 1, 1},
    {576, 2},       {577, 2},        {578, 4},        {579, 4},          {603, 2},
    {604, 2},       {605, 4},        {606, 2}};

/// Whether the GPU and the CPU compress it in shared surfaces.
bool isCompressedInSurfaces(std::uint16_t pixelFormat) {
    // What is not listed gets plain rows in anyPlane, even where the image is large enough for
    // tiles.
    constexpr std::uint16_t compressed[] = {10, 11, 13, 20, 22, 23, 24,  25,  30,  31,  32,
                                            33, 34, 60, 62, 63, 64, 65,  70,  71,  72,  73,
                                            74, 80, 81, 90, 91, 94, 110, 112, 113, 114, 115};
    return std::ranges::find(compressed, pixelFormat) != std::end(compressed);
}

// Where the memory comes from: the device, the device with private storage, a sparse heap, or a
// Panesh surface. anyImage casts a random number below 4 to it, so a new place has to change that
// number, too. Messages show the place as its number.
enum class Place { device, privately, pages, surface };

// Counts elements, so for block formats these are blocks and not pixels.
struct Extent {
    std::uint64_t width, height, depth;
};

/// A texture, and what should be in it. Sizes of level 0 are in pixels, everything else counts
/// elements of the format.
struct Image {
    Format format;
    // `slices` counts each face of a cube: 6 for a cube, 12 for the two cubes of an array. `depth`
    // can be more than 1 in volumes alone.
    std::uint64_t type, width, height, depth, slices, levels, samples;
    Place place;
    Ref<GantrelTellanTexture> texture = {};
    Ref<GantrelTellanTexture> view = {};  ///< all of it in another format
    std::vector<Bytes> expected = {};     ///< by plane, slice and level

    std::uint64_t planes() const { return format.stencilBytes ? 2 : 1; }
    std::uint64_t texelBytes(std::uint64_t plane) const {
        // All samples of an element together, as they lie next to each other in a buffer.
        return (plane ? format.stencilBytes : format.bytes) * samples;
    }
    Extent sizeOf(std::uint64_t level) const {
        // The pixels are halved first and then counted in blocks, rounded up. 36 pixels are three
        // blocks of 12, and the 18 pixels of level 1 still take two, where halving the three
        // blocks would give one.
        const auto side = [&](std::uint64_t length, std::uint64_t block) {
            return (std::max<std::uint64_t>(length >> level, 1) + block - 1) / block;
        };
        return {side(width, format.blockWidth), side(height, format.blockHeight), side(depth, 1)};
    }
    Bytes& levelOf(std::uint64_t plane, std::uint64_t slice, std::uint64_t level) {
        // Levels run fastest, then slices, then planes. makeImages has to fill `expected` in this
        // order, and levelsOf undoes it.
        return expected[(plane * slices + slice) * levels + level];
    }
    friend std::ostream& operator<<(std::ostream& out, const Image& image) {
        return out << "format " << image.format.pixelFormat << " type " << image.type << " in "
                   << int(image.place) << ", " << image.width << " x " << image.height << " x "
                   << image.depth << ", " << image.slices << " slices, " << image.levels
                   << " levels, " << image.samples << " samples";
    }
};

/// Elements of a level. Without an image, bytes of the buffer.
struct Part {
    // Somebody else keeps the image, mostly `_images`, so a part must not outlive a change of that
    // vector. Null stands for the buffer: then `x` and the width are bytes, and the methods that
    // look into the image, such as rowBytes() and row(), must not be called.
    Image* image;
    std::uint64_t plane, slice, level;
    std::uint64_t x, y, z;
    Extent size;

    std::uint64_t rowBytes() const { return size.width * image->texelBytes(plane); }
    const Bytes& expected() const { return image->levelOf(plane, slice, level); }
    std::uint8_t* row(std::uint64_t line, std::uint64_t layer) const {
        // Finds where a row of the part starts in the whole level, which is stored without gaps.
        // In a level of 10 by 8 elements of 4 bytes, row 1 of a part at 3, 2, 1 starts at ((1 * 8
        // + 2 + 1) * 10 + 3) * 4 = 452.
        const auto whole = image->sizeOf(level);
        return &image->levelOf(plane, slice,
                               level)[(((z + layer) * whole.height + y + line) * whole.width + x) *
                                      image->texelBytes(plane)];
    }
    // As the API wants them.
    std::uint64_t options() const { return plane * TLQBlitOptionsStencil; }
    TLQOrigin origin() const {
        return {x * image->format.blockWidth, y * image->format.blockHeight, z};
    }
    TLQSize pixels() const {
        // The last block of a level can reach beyond its edge, but the size that is passed may
        // not. With blocks of 12 in a level of 22 pixels, the second block starts at 12 and has 10
        // pixels left.
        const auto inside = [&](std::uint64_t elements, std::uint64_t block, std::uint64_t start,
                                std::uint64_t length) {
            return std::min(elements * block, std::max<std::uint64_t>(length >> level, 1) - start);
        };
        const auto& format = image->format;
        return {inside(size.width, format.blockWidth, origin().x, image->width),
                inside(size.height, format.blockHeight, origin().y, image->height), size.depth};
    }
    bool meets(const Part& other) const {
        // The ranges are half open: parts that merely touch, such as 0 to 4 and 4 to 8, do not
        // meet. Two ranges of the buffer have the same null image and agree in everything but `x`
        // and width, so their bytes decide.
        const auto cross = [](std::uint64_t a, std::uint64_t length, std::uint64_t b,
                              std::uint64_t otherLength) {
            return a < b + otherLength && b < a + length;
        };
        return image == other.image && plane == other.plane && slice == other.slice &&
               level == other.level && cross(x, size.width, other.x, other.size.width) &&
               cross(y, size.height, other.y, other.size.height) &&
               cross(z, size.depth, other.z, other.size.depth);
    }
    friend std::ostream& operator<<(std::ostream& out, const Part& part) {
        return out << "plane " << part.plane << " slice " << part.slice << " level " << part.level
                   << " at " << part.x << ' ' << part.y << ' ' << part.z << ": " << part.size.width
                   << " x " << part.size.height << " x " << part.size.depth;
    }
};

// Keeps a model of some textures and a buffer on the CPU, and does each step twice: it encodes the
// blit and applies the same change to the model at once. makeImages builds the textures, clear
// brings them to the zeroes of the model, step picks what happens, and compare reads back what the
// GPU left. The choices draw from `_random`, so a seed repeats a run, and one more draw somewhere
// changes what follows it.
class RandomBlits : public Blits {
protected:
    static constexpr std::size_t memoryBytes = 60000;

    // Gives 0 for an end of 0 instead of dividing by it, and draws nothing then.
    std::uint64_t below(std::uint64_t end) { return end == 0 ? 0 : _random() % end; }
    template <class T, std::size_t count>
    T oneOf(const T (&values)[count]) {
        // A value that is listed twice is chosen twice as often; anyImage does so with the plain
        // 2D type.
        return values[below(count)];
    }

    /// Levels of powers of two are compressed, and made, otherwise than odd ones.
    std::uint64_t anySide() { return below(4) ? 1 + below(below(4) ? 40 : 150) : 1 << below(8); }
    Image anyImage(const Format& format);
    const Format& anyFormatLike(const Format& format);
    Image anyImageLike(const Image& first);
    void makeImages();
    /// Of a shared surface.
    PaneshPlane anyPlane(const Image& image);
    void mapPages(Image& image);
    void addView(Image& image);
    // Where there is a view, it takes the place of its texture one time in three. Both show the
    // same memory, so the model need not know which was used.
    GantrelTellanTexture* anyTextureOf(const Image& image) {
        return image.view && below(3) == 0 ? image.view.get() : image.texture.get();
    }
    Part anyPart(Image& image);
    // A difference of pointers, so it works just for parts whose image is an element of `_images`.
    std::ptrdiff_t indexOf(const Part& part) const { return part.image - _images.data(); }
    Part wholeLevel(Image& image, std::uint64_t plane, std::uint64_t slice, std::uint64_t level) {
        return {&image, plane, slice, level, 0, 0, 0, image.sizeOf(level)};
    }

    // A range of `_memory` in the form of a part, so that order() can treat buffers and textures
    // alike.
    static Part bytesAt(std::uint64_t offset, std::uint64_t size) {
        return {nullptr, 0, 0, 0, offset, 0, 0, {size, 1, 1}};
    }
    std::vector<Part> levelsOf(Image& image, std::uint64_t first = 0);
    /// In version 4, the application keeps steps in order that share memory, and no others.
    template <class Encoder>
    void order(Encoder& encoder, const std::vector<Part>& read, const std::vector<Part>& written);

    // Each encodes a step and does it.
    template <class Encoder>
    void step(Encoder& encoder);
    template <class Encoder>
    void copyBuffers(Encoder& encoder);
    template <class Encoder>
    void transfer(Encoder& encoder, const Part& part, bool isUpload);
    template <class Encoder>
    void clear(Encoder& encoder, Image& image);
    static void copy(Part from, Part to);
    template <class Encoder>
    void copyRegion(Encoder& encoder, Image& from, Image& to);
    template <class Encoder>
    void copyLevels(Encoder& encoder, Image& from, Image& to);
    template <class Encoder>
    void fill(Encoder& encoder, Part part);
    template <class Encoder>
    void makeMipmaps(Encoder& encoder, Image& image);
    template <class Encoder>
    void optimize(Encoder& encoder, Image& image);

    void compare();
    void expect(const Part& part, const std::uint8_t* found, const char* reader) const;

    std::mt19937 _random;
    std::vector<Image> _images;
    std::vector<Part> _read, _written;  ///< since the last barrier
    // Uploads read from this buffer and downloads write into it, and buffer copies stay within it.
    // `_expected` is what it should hold.
    const Ref<GantrelTellanBuffer> _memory = device->newBufferWithLength(memoryBytes, 0);
    Bytes _expected = Bytes(memoryBytes);
    // Clears take one level at a time from its start, so it has to hold the largest: 150 * 150 *
    // 12 elements of 16 bytes are 4,320,000 bytes, and here are 8,388,608.
    Ref<GantrelTellanBuffer> _zeroes = device->newBufferWithLength(8 << 20, 0);
    // What the current round has encoded, for the message of a failure.
    std::ostringstream steps;
};

// ---- What there is

Image RandomBlits::anyImage(const Format& format) {
    // Chooses freely first and then takes back what does not go together. The order of the
    // corrections counts: the type is settled before the sides, and the sides before the number of
    // levels.
    Image image{
        .format = format,
        .type = oneOf({TLQTextureType1D, TLQTextureType2D, TLQTextureType2D, TLQTextureType2DArray,
                       TLQTextureTypeCube, TLQTextureTypeCubeArray, TLQTextureType3D,
                       TLQTextureType2DMultisample, TLQTextureType2DMultisampleArray}),
        .width = anySide(),
        .height = anySide(),
        .depth = 1,
        .slices = 1,
        .levels = 1,
        .samples = 1,
        .place = Place(below(4))};
    // A lambda and not a value, as `type` can still change between its uses.
    const auto isMultisampled = [&] {
        return image.type == TLQTextureType2DMultisample ||
               image.type == TLQTextureType2DMultisampleArray;
    };
    // The types that are left to block formats and the like: no 1D, no volume, and no samples
    // where there are blocks. Anything else becomes a plain 2D texture.
    const bool isPlain = image.type != TLQTextureType1D && image.type != TLQTextureType3D &&
                         (format.blockWidth == 1 || !isMultisampled());
    if (!format.isColour() && !isPlain) image.type = TLQTextureType2D;
    // A surface holds one flat image of a colour. Other formats go back to the device, but stay
    // 2D.
    if (image.place == Place::surface) {
        image.type = TLQTextureType2D;
        if (!image.format.isColour()) image.place = Place::device;
    }
    // Images with a second plane get no pages, and mapPages relies on that.
    const bool hasPages =
        image.type != TLQTextureType1D && !isMultisampled() && !format.stencilBytes;
    if (image.place == Place::pages && !hasPages) image.place = Place::device;
    switch (image.type) {
        case TLQTextureType1D:
            image.height = 1;
            break;
        case TLQTextureType2DArray:
            image.slices = 1 + below(3);
            break;
        case TLQTextureTypeCube:
        case TLQTextureTypeCubeArray:
            // Faces are square, and each counts as a slice.
            image.height = image.width;
            image.slices = image.type == TLQTextureTypeCube ? 6 : 12;
            break;
        case TLQTextureType2DMultisampleArray:
            image.slices = 1 + below(3);
            [[fallthrough]];
        case TLQTextureType2DMultisample:
            image.samples = oneOf({2, 4});
            break;
        case TLQTextureType3D:
            image.depth = 1 + below(12);
            break;
        default:
            break;
    }
    // Comes after the switch, which changes height and depth. Slices do not count, as they do not
    // shrink from level to level.
    const auto longest = std::max({image.width, image.height, image.depth});
    const bool hasLevels =
        image.place != Place::surface && image.type != TLQTextureType1D && !isMultisampled();
    // Two in three of the images that can have levels get this choice, and half of those the whole
    // chain. A longest side of 150 needs 8 bits and so has 8 levels: 150, 75, 37, 18, 9, 4, 2 and
    // 1.
    if (hasLevels && below(3)) {
        const auto most = std::uint64_t(std::bit_width(longest));
        image.levels = below(2) ? most : 1 + below(most);
    }
    return image;
}

/// Another one whose texels can be copied to the format's and back.
const Format& RandomBlits::anyFormatLike(const Format& format) {
    // The search can end because the format itself is in the table and fits. Stencil is not
    // compared, so a format with two planes can meet one with a single plane; the copies then keep
    // to the planes that both have.
    for (;;) {
        const auto& other = formats[below(std::size(formats))];
        if (other.bytes == format.bytes && other.blockWidth == format.blockWidth &&
            other.blockHeight == format.blockHeight) {
            return other;
        }
    }
}

void RandomBlits::addView(Image& image) {
    const auto& other = anyFormatLike(image.format);
    // Without a view, anyTextureOf takes the texture itself, so leaving early is fine.
    if (other.isColour() != image.format.isColour() || other.stencilBytes ||
        image.format.stencilBytes) {
        return;
    }
    const TLQReportCollector ofWhatCannotBe;
    image.view = image.texture->newTextureViewWithPixelFormat(other.pixelFormat);
}

/// Whose texels can be copied to the image and back; often its size, too.
Image RandomBlits::anyImageLike(const Image& first) {
    const auto& format = anyFormatLike(first.format);
    // Whether one format can take the place of the other in an otherwise equal image: both or
    // neither are colours, and their stencil planes are alike.
    const bool isOfItsKind = first.format.isColour() == format.isColour() &&
                             first.format.stencilBytes == format.stencilBytes;
    // The number of samples must agree, or texels would differ in size. If the formats are not of
    // a kind, images are drawn until it does; otherwise the branch below takes over the first
    // image, and its samples with it.
    auto image = anyImage(format);
    while (image.samples != first.samples && !isOfItsKind) image = anyImage(format);
    if (isOfItsKind && (below(2) || image.samples != first.samples)) {
        image = first;
        image.format = format;
        // The assignment brought the bytes and the view of the first image along. makeImages
        // appends to `expected`, so it must start empty, and addView may leave `view` as it finds
        // it.
        image.expected.clear();
        image.view = nullptr;
    } else if (image.type == first.type) {
        image.width = first.width;
        image.height = first.height;
        // With the new sides the chain may be too long: eight levels suit a side of 150, but 20
        // has just five.
        const auto longest = std::max({image.width, image.height, image.depth});
        image.levels = std::min<std::uint64_t>(image.levels, std::bit_width(longest));
    }
    return image;
}

/// Two of each kind, so that some can be copied into others.
void RandomBlits::makeImages() {
    _images.clear();
    // Some formats are only there for those who ask for them.
    ::setenv("ZARN_SUPPORT_D24_S8", "1", true);
    platform::settings().activePlatform = 2;
    const auto pages = platform::make<TLQHeapDescriptor>();
    pages->size = 64 << 20;  // room for eight of the largest
    pages->type = TLQHeapTypeSparse;
    pages->sparsePageSize = TLQSparsePageSize16;
    const auto heap = device->newHeapWithDescriptor(pages.get());
    // Images at odd places are made to fit the one before them, so that 0 and 1, 2 and 3 and so on
    // are pairs. step finds the partner by flipping the lowest bit of the index.
    while (_images.size() < 8) {
        auto image = anyImage(formats[below(std::size(formats))]);
        if (_images.size() % 2) image = anyImageLike(_images.back());
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->textureType = image.type;
        descriptor->pixelFormat = image.format.pixelFormat;
        descriptor->width = image.width;
        descriptor->height = image.height;
        descriptor->depth = image.depth;
        descriptor->mipmapLevelCount = image.levels;
        const bool isCube =
            image.type == TLQTextureTypeCube || image.type == TLQTextureTypeCubeArray;
        // The descriptor counts cubes, the model faces: 12 slices are an array of two.
        descriptor->arrayLength = isCube ? image.slices / 6 : image.slices;
        descriptor->sampleCount = image.samples;
        descriptor->usage = oneOf({TLQTextureUsageShaderRead, TLQTextureUsageRenderTarget});
        descriptor->compressionMode =
            oneOf({TLQTextureCompressionModeDefault, TLQTextureCompressionModeNever});
        // Nobody on this host reads compressed textures of eight samples.
        if (image.samples == 8) descriptor->compressionMode = TLQTextureCompressionModeNever;
        if (image.place == Place::privately) {
            descriptor->resourceOptions = TLQResourceOptionsStorageModePrivate;
        }
        if (image.place == Place::pages) {
            if (!image.format.isColour()) descriptor->usage = TLQTextureUsageShaderRead;
            image.texture = heap->newTextureWithDescriptor(descriptor.get());
        } else if (image.place == Place::surface) {
            descriptor->compressionMode = TLQTextureCompressionModeDefault;  // as the surface is
            const auto surface = Panesh::make({.planes = {anyPlane(image)}});
            image.texture = device->newTextureWithDescriptor(descriptor.get(), surface.get(), 0);
        } else {
            image.texture = device->newTextureWithDescriptor(descriptor.get());
        }
        ASSERT_TRUE(image.texture) << image;
        // The model starts with zeroes for each plane, slice and level. The textures get theirs
        // from clear in the first round with these images.
        for (std::uint64_t plane = 0; plane < image.planes(); ++plane) {
            for (std::uint64_t i = 0; i < image.slices * image.levels; ++i) {
                const auto size = image.sizeOf(i % image.levels);
                image.expected.emplace_back(size.width * size.height * size.depth *
                                            image.texelBytes(plane));
            }
        }
        addView(image);
        _images.push_back(std::move(image));
        // The local image has been moved from by now, so mapPages gets the element of the vector.
        if (_images.back().place == Place::pages) mapPages(_images.back());
    }
}

PaneshPlane RandomBlits::anyPlane(const Image& image) {
    PaneshPlane plane{.width = image.width, .height = image.height};
    const auto& format = image.format;
    const auto tiles = InterchangeTiledMemory::getPlaneInfo(0, format.pixelFormat, format.bytes);
    // Tiles are for images that are at least one macroblock wide and high.
    const bool hasTile =
        image.width >= tiles.macroblock.tileWidth && image.height >= tiles.macroblock.tileHeight;
    if (below(2) || !hasTile || !isCompressedInSurfaces(format.pixelFormat)) {
        // Plain rows, rounded up to 64 bytes: 45 texels of 4 bytes are 180, which become 192.
        plane.bytesPerRow = (image.width * format.bytes + 63) / 64 * 64;
        return plane;
    }
    // The sizes of the tiles come from getPlaneInfo, so that the surface and the driver agree
    // about them.
    plane.addressFormat = PaneshAddressFormatInterchange;
    plane.compressionType = 2;
    plane.compressedTileWidth = tiles.macroblock.tileWidth;
    plane.compressedTileHeight = tiles.macroblock.tileHeight;
    plane.bytesPerTile = tiles.tileBytes[0];
    return plane;
}

/// Where the CPU writes, there are pages. It cannot write compressed ones.
void RandomBlits::mapPages(Image& image) {
    if (static_cast<ZarnFenworFamilyTexture&>(*image.texture).impl()->compressedLevelCount() != 0) {
        const auto buffer = queue->commandBuffer();
        const auto encoder = buffer->resourceStateCommandEncoder();
        // One mapping for each slice and level. The size of ~0 asks for the whole level without
        // counting its tiles.
        for (std::uint64_t i = 0; i < image.slices * image.levels; ++i) {
            encoder->updateTextureMapping(image.texture.get(), TLQSparseMappingModeMap,
                                          {{}, {~0ull, ~0ull, ~0ull}}, i % image.levels,
                                          i / image.levels);
        }
        encoder->endEncoding();
        buffer->commit();
        // The rounds blit into these textures, so the pages have to be there before this returns.
        buffer->waitUntilCompleted();
        ASSERT_FALSE(buffer->error()) << buffer->error()->description;
        return;
    }
    // Writes the zeroes of the model to each level, which brings its pages along. There is one
    // plane, so the index splits into slice and level alone.
    for (std::size_t i = 0; i < image.expected.size(); ++i) {
        const auto part = wholeLevel(image, 0, i / image.levels, i % image.levels);
        const auto& zeroes = image.expected[i];
        image.texture->replaceRegion({{}, part.pixels()}, part.level, part.slice, zeroes.data(),
                                     part.rowBytes(), part.rowBytes() * part.size.height);
    }
}

Part RandomBlits::anyPart(Image& image) {
    // The level comes first, since it decides how large the part can be.
    const auto level = below(image.levels);
    const auto size = image.sizeOf(level);
    const auto x = below(size.width), y = below(size.height), z = below(size.depth);
    // One part in three covers its whole level, which random sides would seldom do in large ones.
    const bool isWhole = below(3) == 0;
    if (isWhole) return wholeLevel(image, below(image.planes()), below(image.slices), level);
    // Starts inside the level and reaches its edge at most: from 7 of 10 elements on, the width is
    // 1 to 3. Braces are evaluated from left to right, so the draws keep their order.
    return {&image,
            below(image.planes()),
            below(image.slices),
            level,
            x,
            y,
            z,
            {1 + below(size.width - x), 1 + below(size.height - y), 1 + below(size.depth - z)}};
}

std::vector<Part> RandomBlits::levelsOf(Image& image, std::uint64_t first) {
    std::vector<Part> parts;
    // The way back from the index in levelOf: with 3 slices of 4 levels, 21 is level 1 of number
    // 5, and number 5 is slice 2 of plane 1.
    for (std::size_t i = 0; i < image.expected.size(); ++i) {
        const auto slice = i / image.levels, level = i % image.levels;
        if (level < first) continue;
        parts.push_back(wholeLevel(image, slice / image.slices, slice % image.slices, level));
    }
    return parts;
}

// ---- Steps

template <class Encoder>
void RandomBlits::order(Encoder& encoder, const std::vector<Part>& read,
                        const std::vector<Part>& written) {
    // For encoders without this barrier nothing is done, and the two lists stay empty.
    if constexpr (requires { encoder.barrierAfterEncoderStages(0, 0, 0); }) {
        const auto meet = [](const std::vector<Part>& some, const std::vector<Part>& others) {
            return std::ranges::any_of(some, [&](const Part& part) {
                return std::ranges::any_of(others,
                                           [&](const Part& other) { return part.meets(other); });
            });
        };
        // Reads may pass each other, but a write has to wait for earlier reads and writes, and a
        // read for earlier writes. Parts of one level that lie apart need no barrier.
        if (meet(written, _written) || meet(written, _read) || meet(read, _written)) {
            encoder.barrierAfterEncoderStages(TLQ4StagesBlit, TLQ4StagesBlit, 0);
            steps << "barrier\n";
            // The barrier covers what came before it, so the lists start anew with the current
            // step.
            _read.clear();
            _written.clear();
        }
        _read.insert(_read.end(), read.begin(), read.end());
        _written.insert(_written.end(), written.begin(), written.end());
    }
}

/// From memory that holds as many zeroes.
template <class Encoder>
void RandomBlits::clear(Encoder& encoder, Image& image) {
    // One barrier at most for the whole image, as its levels, slices and planes do not meet each
    // other.
    order(encoder, {}, levelsOf(image));
    for (const auto& part : levelsOf(image)) {
        const auto layer = part.rowBytes() * part.size.height;
        encoder.copyFromBuffer(_zeroes.get(), 0, part.rowBytes(), layer, part.pixels(),
                               image.texture.get(), part.slice, part.level, {}, part.options());
    }
}

template <class Encoder>
void RandomBlits::copyBuffers(Encoder& encoder) {
    const auto size = 1 + below(memoryBytes / 2);
    // Both ranges end within the buffer. They may overlap, hence the memmove in the model.
    const auto source = below(memoryBytes - size), destination = below(memoryBytes - size);
    if (below(2)) {
        order(encoder, {bytesAt(source, size)}, {bytesAt(destination, size)});
        steps << "copy " << size << " bytes from " << source << " to " << destination << '\n';
        encoder.copyFromBuffer(_memory.get(), source, _memory.get(), destination, size);
        std::memmove(&_expected[destination], &_expected[source], size);
    } else {
        order(encoder, {}, {bytesAt(destination, size)});
        steps << "fill " << size << " bytes at " << destination << '\n';
        // The size also gives the value, cut to a byte: 300 bytes are filled with 44.
        encoder.fillBuffer(_memory.get(), {destination, size}, std::uint8_t(size));
        std::fill_n(&_expected[destination], size, std::uint8_t(size));
    }
}

/// Between the part and rows of memory.
template <class Encoder>
void RandomBlits::transfer(Encoder& encoder, const Part& part, bool isUpload) {
    // The size of one sample: rows and offsets are varied in samples, not in whole texels.
    const auto unit = part.image->texelBytes(part.plane) / part.image->samples;
    auto row = part.rowBytes() + unit * below(4);
    if (below(2) && roundUp(row, 16) % unit == 0) row = roundUp(row, 16);
    if (below(8) == 0) row += below(unit);  // whole bytes, but not whole texels
    const auto layer = row * part.size.height, bytes = layer * part.size.depth;
    // Too large for the buffer, so it is left out before anything is ordered, logged or changed in
    // the model.
    if (bytes > memoryBytes) return;
    // A multiple of the unit that leaves room for the rows: with 59984 bytes and a unit of 8 there
    // are 16 / 8 + 1 = 3 choices, which are 0, 8 and 16.
    const auto offset = below((memoryBytes - bytes) / unit + 1) * unit;
    const std::vector<Part> texels{part}, rows{bytesAt(offset, bytes)};
    // The gaps between the rows count as read or written too, which may cost a barrier more but
    // misses none.
    order(encoder, isUpload ? rows : texels, isUpload ? texels : rows);
    steps << (isUpload ? "upload " : "download ") << indexOf(part) << ' ' << part << " at "
          << offset << " by " << row << '\n';
    auto* const texture = anyTextureOf(*part.image);
    if (isUpload) {
        encoder.copyFromBuffer(_memory.get(), offset, row, layer, part.pixels(), texture,
                               part.slice, part.level, part.origin(), part.options());
    } else {
        encoder.copyFromTexture(texture, part.slice, part.level, part.origin(), part.pixels(),
                                _memory.get(), offset, row, layer, part.options());
    }
    // Moves rowBytes() for each row, so the model expects the gaps in memory to keep what they
    // had.
    for (std::uint64_t z = 0; z < part.size.depth; ++z) {
        for (std::uint64_t y = 0; y < part.size.height; ++y) {
            auto* const memory = &_expected[offset + z * layer + y * row];
            auto* const texels = part.row(y, z);
            std::memcpy(isUpload ? texels : memory, isUpload ? memory : texels, part.rowBytes());
        }
    }
}

/// They may overlap.
void RandomBlits::copy(Part from, Part to) {
    // Source and destination can be parts of the same level, so the rows are read from a copy of
    // the level as it was before.
    const auto before = from.expected();
    // Uses the size of `to` for both. The callers give both parts the same extent, and elements of
    // paired images have the same number of bytes.
    for (std::uint64_t z = 0; z < to.size.depth; ++z) {
        for (std::uint64_t y = 0; y < to.size.height; ++y) {
            // The offset of the row in its level, which is the same in the copy.
            const auto place = from.row(y, z) - from.expected().data();
            std::memcpy(to.row(y, z), &before[std::size_t(place)], to.rowBytes());
        }
    }
}

template <class Encoder>
void RandomBlits::copyRegion(Encoder& encoder, Image& source, Image& destination) {
    auto from = anyPart(source), to = anyPart(destination);
    // The common size fits both parts, since each was chosen with room for its own.
    from.size = to.size = {std::min(from.size.width, to.size.width),
                           std::min(from.size.height, to.size.height),
                           std::min(from.size.depth, to.size.depth)};
    // A second plane is copied if both images have one. The planes that anyPart chose are replaced
    // here.
    const auto planes = std::min(source.planes(), destination.planes());
    const auto eachPlane = [=](Part part) {
        std::vector<Part> parts;
        for (part.plane = 0; part.plane < planes; ++part.plane) parts.push_back(part);
        return parts;
    };
    order(encoder, eachPlane(from), eachPlane(to));
    steps << "copy " << indexOf(from) << ' ' << from << " to " << indexOf(to) << ' ' << to << '\n';
    // Blocks at the edge of one image may be whole ones in the other.
    const auto a = from.pixels(), b = to.pixels();
    // The smaller number of pixels is passed: a block with 10 pixels left at the edge of one image
    // may be 12 wide in the other. The depths are equal by now.
    encoder.copyFromTexture(anyTextureOf(source), from.slice, from.level, from.origin(),
                            {std::min(a.width, b.width), std::min(a.height, b.height), a.depth},
                            anyTextureOf(destination), to.slice, to.level, to.origin(), 0);
    // The single call above copies the planes together, so the model follows plane by plane.
    for (from.plane = to.plane = 0; to.plane < planes; ++from.plane, ++to.plane) copy(from, to);
}

/// Of levels of different sizes, what fits.
template <class Encoder>
void RandomBlits::copyLevels(Encoder& encoder, Image& source, Image& destination) {
    const auto fromLevel = below(source.levels), toLevel = below(destination.levels);
    const auto from = below(source.slices), to = below(destination.slices);
    // At most as many levels as both images have left from the chosen ones on.
    const auto levels =
        1 + below(std::min(source.levels - fromLevel, destination.levels - toLevel));
    const auto slices = 1 + below(std::min(source.slices - from, destination.slices - to));
    // Names the whole images and not just the levels that are copied. That can add a barrier, but
    // does not change the result.
    order(encoder, levelsOf(source), levelsOf(destination));
    steps << "copy " << slices << " slices of " << levels << " levels from "
          << &source - _images.data() << " slice " << from << " level " << fromLevel << " to "
          << &destination - _images.data() << " slice " << to << " level " << toLevel << '\n';
    encoder.copyFromTexture(anyTextureOf(source), from, fromLevel, anyTextureOf(destination), to,
                            toLevel, slices, levels);
    // Both can be the same image, and then one turn of the loop could change what a later one
    // reads. So the rows come from a copy of the image, while the destination is changed in place.
    auto before = source;
    const auto planes = std::min(source.planes(), destination.planes());
    for (std::uint64_t plane = 0; plane < planes; ++plane) {
        for (std::uint64_t i = 0; i < slices * levels; ++i) {
            const auto slice = i / levels, level = i % levels;
            const auto read = wholeLevel(before, plane, from + slice, fromLevel + level);
            auto written = wholeLevel(destination, plane, to + slice, toLevel + level);
            // Where two levels differ in size, the corner that both have is copied and the rest of
            // the destination stays.
            written.size = {std::min(read.size.width, written.size.width),
                            std::min(read.size.height, written.size.height),
                            std::min(read.size.depth, written.size.depth)};
            copy(read, written);
        }
    }
}

template <class Encoder>
void RandomBlits::fill(Encoder& encoder, Part part) {
    part.plane = 0;
    std::uint8_t texel[16];
    // Sixteen bytes, the largest element in the table, are drawn for any format, so that later
    // draws do not depend on its size.
    for (auto& byte : texel) byte = std::uint8_t(_random());
    // Not texelBytes(), as one colour goes to each sample. With 4 bytes and four samples, a texel
    // in the model repeats it four times.
    const auto bytes = part.image->format.bytes;
    order(encoder, {}, {part});
    steps << "fill " << indexOf(part) << ' ' << part << '\n';
    encoder.fillTexture(anyTextureOf(*part.image), part.level, part.slice,
                        {part.origin(), part.pixels()}, texel, bytes);
    for (std::uint64_t z = 0; z < part.size.depth; ++z) {
        for (std::uint64_t y = 0; y < part.size.height; ++y) {
            auto* const row = part.row(y, z);
            for (std::uint64_t i = 0; i < part.rowBytes(); ++i) row[i] = texel[i % bytes];
        }
    }
}

/// The texels next to a place that a smaller image shows, as samplers share it out.
struct Share {
    // `weight` counts in steps of 1/256.
    std::uint64_t index, weight;
};
std::array<Share, 2> sharesOf(std::uint64_t place, std::uint64_t smaller, std::uint64_t larger) {
    // Lays the centres over each other. For place 0 of 22 over 45 the middle is 1.023, half a
    // texel back 0.523, and 0.523 * 256 rounds to 134, so texel 0 weighs 122 and texel 1 weighs
    // 134. Along a side of one, the second index stays at 0 and has no weight.
    constexpr std::uint64_t whole = 256;
    const auto middle = (double(place) + 0.5) * double(larger) / double(smaller);
    // Not negative, as the larger side is at least as long as the smaller one, so the division
    // below rounds down.
    const auto steps = std::uint64_t(std::llround((middle - 0.5) * whole));
    const auto first = steps / whole;
    return {{{first, whole - steps % whole}, {std::min(first + 1, larger - 1), steps % whole}}};
}

template <class Encoder>
void RandomBlits::makeMipmaps(Encoder& encoder, Image& image) {
    order(encoder, levelsOf(image), levelsOf(image, 1));
    steps << "mipmaps of " << &image - _images.data() << '\n';
    encoder.generateMipmapsForTexture(image.texture.get());
    const auto texelBytes = image.texelBytes(0);
    // Within a slice the levels come in rising order, so a level has its new content before the
    // next one is made from it.
    for (std::uint64_t i = 0; i < image.slices * image.levels; ++i) {
        const auto slice = i / image.levels, level = i % image.levels;
        if (level == 0) continue;
        const auto from = image.sizeOf(level - 1), to = image.sizeOf(level);
        auto* texel = image.levelOf(0, slice, level).data();
        const auto* const source = image.levelOf(0, slice, level - 1).data();
        const auto rowBytes = from.width * texelBytes;
        for (std::uint64_t next = 0; next < to.width * to.height * to.depth; ++next) {
            // Two texels along each axis, so eight; along a side of one both are the same. Their
            // weights add up to 256 * 256 * 256.
            std::vector<host::WeightedTexel> texels;
            for (const auto& z : sharesOf(next / to.width / to.height, to.depth, from.depth)) {
                for (const auto& y :
                     sharesOf(next / to.width % to.height, to.height, from.height)) {
                    for (const auto& x : sharesOf(next % to.width, to.width, from.width)) {
                        // Rows are counted on through the slices of a volume.
                        const auto row = z.index * from.height + y.index;
                        texels.push_back({source + row * rowBytes + x.index * texelBytes,
                                          z.weight * y.weight * x.weight});
                    }
                }
            }
            host::mixTexels(image.format.pixelFormat, texelBytes, texels, texel);
            texel += texelBytes;
        }
    }
}

/// Nothing changes but the way in which the texture is stored.
template <class Encoder>
void RandomBlits::optimize(Encoder& encoder, Image& image) {
    auto* const texture = anyTextureOf(image);
    const bool forCPU = below(2), isWhole = below(2);
    // Drawn even if the whole texture is meant, so that both ways use up the same draws.
    const auto slice = below(image.slices), level = below(image.levels);
    // The texels may be stored anew, so they count as written, though the model stays as it is.
    order(encoder, {}, levelsOf(image));
    steps << "optimize " << &image - _images.data() << " for the " << (forCPU ? "CPU" : "GPU");
    if (isWhole) {
        steps << '\n';
        return forCPU ? encoder.optimizeContentsForCPUAccess(texture)
                      : encoder.optimizeContentsForGPUAccess(texture);
    }
    steps << ", slice " << slice << " level " << level << '\n';
    forCPU ? encoder.optimizeContentsForCPUAccess(texture, slice, level)
           : encoder.optimizeContentsForGPUAccess(texture, slice, level);
}

template <class Encoder>
void RandomBlits::step(Encoder& encoder) {
    auto& image = _images[below(_images.size())];
    // The one of the same kind, or itself.
    auto& other = _images[below(4) ? std::size_t(&image - _images.data()) ^ 1
                                   : std::size_t(&image - _images.data())];
    // Uploads and copies of regions have two numbers of ten each, the other steps one. Fills and
    // mipmaps leave out images that are no colours, so a step can be empty.
    switch (below(10)) {
        case 0:
            return copyBuffers(encoder);
        case 1:
        case 2:
            return transfer(encoder, anyPart(image), true);
        case 3:
            return transfer(encoder, anyPart(image), false);
        case 4:
        case 5:
            return copyRegion(encoder, image, other);
        case 6:
            return copyLevels(encoder, image, other);
        case 7:
            if (image.format.isColour()) fill(encoder, anyPart(image));
            return;
        case 8:
            return optimize(encoder, image);
        default:
            if (image.format.isColour()) makeMipmaps(encoder, image);
    }
}

// ---- All together

void RandomBlits::compare() {
    const auto* const memory = static_cast<const std::uint8_t*>(_memory->contents());
    const auto difference = std::mismatch(_expected.begin(), _expected.end(), memory).first;
    ASSERT_EQ(difference, _expected.end()) << "byte " << difference - _expected.begin();

    std::vector<Part> parts;
    std::size_t bytes = 0;
    // The first pass adds up the room, and the second one copies each part to its place. Parts
    // start at multiples of 16 bytes.
    for (auto& image : _images) {
        for (const auto& part : levelsOf(image)) {
            parts.push_back(part);
            bytes += roundUp(part.expected().size(), 16);
        }
    }
    const auto all = device->newBufferWithLength(bytes, 0);
    // From here on this is the offset of the next part.
    bytes = 0;
    // These copies need no order(): they read textures and write to separate places of a new
    // buffer.
    run([&](auto& encoder) {
        for (const auto& part : parts) {
            const auto layer = part.rowBytes() * part.size.height;
            encoder.copyFromTexture(part.image->texture.get(), part.slice, part.level, {},
                                    part.pixels(), all.get(), bytes, part.rowBytes(), layer,
                                    part.options());
            bytes += roundUp(layer * part.size.depth, 16);
        }
    });
    const auto* found = static_cast<const std::uint8_t*>(all->contents());
    for (const auto& part : parts) {
        // An assertion in expect ends expect alone, so the loop has to stop by itself after the
        // first difference.
        if (HasFatalFailure()) return;
        expect(part, found, "the GPU");
        // Has to grow in the same steps as the offsets above. The model of a level holds
        // rowBytes() * height * depth bytes, so both roundings agree.
        found += roundUp(part.expected().size(), 16);
        const auto& image = *part.image;
        // The CPU also reads textures directly, but just those that live on the device with one
        // sample and one plane.
        if (image.place != Place::device || image.samples > 1 || image.planes() > 1) continue;
        Bytes read(part.expected().size());
        image.texture->getBytes(read.data(), part.rowBytes(), part.rowBytes() * part.size.height,
                                {{}, part.pixels()}, part.level, part.slice);
        expect(part, read.data(), "the CPU");
    }
}

/// `reader`: who has found these bytes in a whole level.
void RandomBlits::expect(const Part& part, const std::uint8_t* found, const char* reader) const {
    const auto& expected = part.expected();
    const auto first = std::mismatch(expected.begin(), expected.end(), found).first;
    // The message counts rows on through the slices of a volume: in rows of 10 elements, element
    // 113 is at 3 in row 11, which is row 3 of slice 1 if a slice has 8 rows.
    const auto texel = std::uint64_t(first - expected.begin()) / part.image->texelBytes(part.plane);
    ASSERT_EQ(first, expected.end())
        << reader << " reads texture " << indexOf(part) << ": " << *part.image << ", " << part
        << " at " << texel % part.size.width << ' ' << texel / part.size.width;
}

// Starts from known bytes, then lets each round encode random steps and compares the buffer and
// the textures after it. The model goes on from round to round, and as earlier rounds were
// compared too, a difference belongs to the round that finds it.
TEST_P(RandomBlits, LeaveWhatPlainCopiesDo) {
    const auto seed = setting("SEED", 1);
    _random.seed(seed);
    auto* const memory = static_cast<std::uint8_t*>(_memory->contents());
    for (std::size_t i = 0; i < memoryBytes; ++i)
        memory[i] = _expected[i] = std::uint8_t(_random());
    constexpr std::uint32_t roundsOfImages = 20;
    // With the usual 200 rounds there are ten sets of images, each used for 20 rounds.
    for (std::uint32_t round = 0; round < setting("ROUNDS", 200); ++round) {
        if (round % roundsOfImages == 0) makeImages();
        steps.str("");
        const auto encode = [&](auto& encoder) {
            // The lists are for one command buffer, so what an earlier round read and wrote does
            // not count any more.
            _read.clear();
            _written.clear();
            // Nobody knows what is in new textures.
            if (round % roundsOfImages == 0) {
                for (auto& image : _images) clear(encoder, image);
            }
            // Up to 29 steps; a round may also have none.
            for (auto count = below(30); count > 0; --count) step(encoder);
        };
        // The lambda changes the model while it encodes, so it must be called once for each run.
        run(encode);
        if (!HasFatalFailure()) compare();
        // The steps name images by their index, so the log ends with what each of them is.
        for (const auto& image : _images) steps << &image - _images.data() << ": " << image << '\n';
        ASSERT_FALSE(HasFatalFailure()) << "round " << round << '\n' << steps.str();
    }
}

INSTANTIATE_TEST_SUITE_P(Ways, RandomBlits, allWays, nameOf);

}  // namespace
}  // namespace Zarn
