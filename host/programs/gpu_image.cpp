/*
 * Turns the raw state words of an image, or a finished surface, into a texture description and the
 * sizes needed to copy texels between it and plain rows of memory. The factories read, written and
 * surface reduce their input to one Words, from which the constructor measures strides, slices,
 * levels, compression and pages. The surface must be looked up before sizes are measured, and
 * pages come after the levels are counted. copy clips the wanted area and hands it to copyRegion,
 * or to copyMacroblocks where a compressed level lies behind a page table. Texels and compression
 * headers get their offsets from the same Levels arithmetic.
 */
#include "host/programs/gpu_image.h"

#include <algorithm>
#include <cstring>

#include "driver/common/bits.h"
#include "driver/hardware/sparse_pages.h"
#include "driver/texture_access/compressed_formats.h"
#include "driver/texture_access/interchange_memory.h"
#include "driver/texture_access/morton.h"
#include "driver/texture_access/region_copy.h"
#include "driver/texture_access/sparse_layout.h"
#include "driver/texture_access/tile_shape.h"
#include "platform/gpu/arena.h"
#include "platform/gpu/lossy_memory.h"
#include "platform/runtime/work_queue.h"

namespace host {

using namespace Zarn;
using Order = ZarnHardwareTextureMemoryOrder;

namespace {

// Levels without tiles, and slices that need no tile alignment, are rounded up to this. For linear
// textures it is the slice distance that a stored distance of 0 stands for.
constexpr std::uint64_t smallestAlignment = 128;

/// Sizes of the levels of one slice, one behind the other, as the hardware counts them.
struct Levels {
    // levelsOf fills these with blocks and headersOf with macroblocks, so a texel here is whatever
    // unit the caller counts.
    std::uint32_t width, height;  ///< of level 0, in texels
    std::uint64_t texelBytes;
    bool isTiled;
    std::uint32_t halvedLevels = 0;  ///< the first ones have half of the room
    bool roundsUp = false;           ///< what does not divide; only blocks do

    // Counted in bits, because half of a texel of one byte is 4 bits. A texel of 4 bytes takes 32
    // bits, or 16 in a halved level.
    std::uint64_t texelBits(std::uint32_t level) const {
        return texelBytes * (level < halvedLevels ? 4 : 8);
    }
    // For 10 blocks at level 2, rounding up gives (10 + 3) >> 2 = 3, plain shifting 2. Without
    // rounding, small levels come out as 0, which offsetOf raises to 1.
    std::uint32_t sideAt(std::uint32_t side, std::uint32_t level) const {
        return (side + (roundsUp ? (1u << level) - 1 : 0)) >> level;
    }
    // Both sides must reach a full tile, and a texel size that has no tile makes the level
    // untiled. tilesOf dereferences the tile size, so it may be called just for levels that pass
    // here.
    bool hasTiles(std::uint32_t level) const {
        const auto tile = tileSize(texelBits(level));
        return isTiled && tile && sideAt(width, level) >= tile->width() &&
               sideAt(height, level) >= tile->height();
    }
    /// A level without tiles is padded to powers of two, and so are all behind it.
    std::uint64_t offsetOf(std::uint32_t end) const {
        // Sums the levels before end, so offsetOf(level + 1) - offsetOf(level) is the room of one
        // level and offsetOf(levelCount) that of a slice.
        std::uint64_t offset = 0;
        std::uint32_t level = 0;
        for (; level < end && hasTiles(level); ++level) offset += tilesOf(level) * kTileBytes;
        // Padding is worked out once, at the first level without tiles, and then halved. A level
        // of 100 by 60 texels with 4 bytes takes 128 * 64 * 4 = 32768 bytes, the next one 64 * 32
        // * 4 = 8192.
        auto across = nextPowerOfTwo(std::max(sideAt(width, level), 1u));
        auto down = nextPowerOfTwo(std::max(sideAt(height, level), 1u));
        for (; level < end; ++level) {
            offset += roundUp(across * down * texelBits(level) / 8, smallestAlignment);
            across = std::max<std::uint64_t>(across / 2, 1);
            down = std::max<std::uint64_t>(down / 2, 1);
        }
        return offset;
    }

private:
    /// The area of level 0 shrinks to a quarter. Whatever does not divide takes tiles of its own.
    std::uint64_t tilesOf(std::uint32_t level) const {
        const auto tile = *tileSize(texelBits(level));
        const std::uint64_t across = divideUp(width, tile.width());
        const std::uint64_t down = divideUp(height, tile.height());
        const std::uint64_t rest = (std::uint64_t{1} << level) - 1;
        // With 5 by 4 tiles at level 1, the area gives 20 >> 2 = 5 tiles and the odd column adds 4
        // >> 1 = 2, so 7. With 5 by 5, both sides leave a rest and the corner adds one more: 6 + 2
        // + 2 + 1 = 11.
        auto tiles = across * down >> 2 * level;
        if (across & rest) tiles += down >> level;
        if (down & rest) tiles += across >> level;
        return tiles + ((across & rest) && (down & rest));
    }
};

InterchangeTiledMemory interchangeTiles(const TextureDescription& texture) {
    return InterchangeTiledMemory::getPlaneInfo(0, texture.pixelFormat, texture.bytesPerElement);
}

/// Shared surfaces have one in each of their tiles.
MacroblockSides macroblockOf(const TextureDescription& texture) {
    // In interchange order the answer is worked out from the description, whose pixel format
    // measureTiles may replace, so it should be asked for after that.
    if (texture.layout.order != Order::interchange) return MacroblockSides(texture.sampleCount);
    const auto tile = InterchangeTile::of(texture);
    return {tile.width, tile.height};
}

/// The compression headers of a texture lie like the texels of another one: 8 bytes each, or 32 of
/// the largest macroblocks.
Levels headersOf(const TextureDescription& texture) {
    const auto block = macroblockOf(texture);
    // Headers are not tiled, so offsetOf pads their levels to powers of two. A level of 256 by 256
    // texels with macroblocks of 16 by 16 has 16 * 16 headers of 8 bytes, 2048 bytes in all.
    return {divideUp(texture.width, block.width), divideUp(texture.height, block.height),
            block.width > 16 ? 32u : 8u, false};
}

Levels levelsOf(const TextureDescription& texture) {
    // Losses halve just the compressed levels, so compressedLevelCount must be set before sizes
    // with a footprint are asked for.
    const bool isLossy = texture.compression.get<ZarnTextureCompressionSettings::Footprint>() != 0;
    return {divideUp(texture.width, texture.blockWidth),
            divideUp(texture.height, texture.blockHeight),
            std::uint64_t{texture.bytesPerElement} * texture.sampleCount,
            texture.layout.order == Order::tiled,
            isLossy ? texture.compressedLevelCount : 0,
            texture.blockCompressed};
}

/// 0 for textures without a page table.
std::uint32_t pageBytes(std::uint64_t code) {
    constexpr std::uint32_t sizes[] = {0, 16384, 65536, 262144};
    // The remainder keeps the index inside the table whatever higher bits the code has: 6 reads as
    // 2, which is 65536.
    return sizes[code % 4];
}

/// The sample counts 2 and 1 have the same code.
std::uint32_t sampleCount(std::uint64_t code, ImageKind kind) {
    const bool multisampled =
        kind == ImageKind::d2Multisample || kind == ImageKind::d2MultisampleArray;
    // A code other than 0 is the count itself; the kind of image settles what 0 means.
    return code ? std::uint32_t(code) : multisampled ? 2 : 1;
}

}  // namespace

/// What both kinds of state say.
struct GpuImage::Words {
    ImageKind kind;
    Order order;
    const ImageFormat* format;
    std::uint32_t width, height, samples, level;
    // The extent is stored less one and changes its meaning with the order: units of 16 bytes in a
    // linear row, tiles in an interchange row, and otherwise the depth of a volume. A metadata
    // address of 0 means no compression, and later code tests for that.
    std::uint64_t address, metadata, extent;
    bool isMipmapped, hasAlignedLayers;
    std::uint32_t pageBytes;  ///< of a sparse texture with a page table, else 0
    std::uint64_t linearLayerBytes;
};

GpuImage GpuImage::read(const platform::gpu::Launch& launch, const ImageState& state) {
    const auto shape = ImageShape::fromRaw(state[0]);
    const auto memory = ImageMemory::fromRaw(state[1]);
    const auto kind = ImageKind(shape.get<ImageShape::Kind>());
    // Codes 0 to 5 index the string, so 2 gives B and 5 the character 0. Other codes become a
    // question mark, which findFormat gets like the rest.
    const auto channel = [](std::uint64_t code) { return code < 6 ? "RGBA10"[code] : '?'; };
    const char channels[] = {
        channel(shape.get<ImageShape::Red>()), channel(shape.get<ImageShape::Green>()),
        channel(shape.get<ImageShape::Blue>()), channel(shape.get<ImageShape::Alpha>())};
    const auto code = shape.get<ImageShape::Format>();
    const auto type = ComponentType(shape.get<ImageShape::ComponentType>());
    // A format that is not found stays null here and faults in the constructor.
    const auto* const format = findFormat(code, type, memory.get<ImageMemory::Transfer>(),
                                          std::string_view(channels, sizeof channels));
    // Sides are stored less one, so a last column of 255 makes a width of 256. The third state
    // word is read both as a header address and as a slice distance, and the constructor uses the
    // distance in linear order alone. Halving drops the lowest bit of the page code: 5 / 2 = 2
    // means pages of 65536 bytes.
    return {launch,
            {.kind = kind,
             .order = Order(shape.get<ImageShape::MemoryOrder>()),
             .format = format,
             .width = std::uint32_t(shape.get<ImageShape::LastColumn>()) + 1,
             .height = std::uint32_t(shape.get<ImageShape::LastRow>()) + 1,
             .samples = sampleCount(memory.get<ImageMemory::Samples>(), kind),
             .level = std::uint32_t(shape.get<ImageShape::FirstLevel>()),
             .address = memory.get<ImageMemory::Address>(),
             .metadata = memory.get<ImageMemory::Compressed>()
                             ? SecondPlane::fromRaw(state[2]).get<SecondPlane::Address>()
                             : 0,
             .extent = memory.get<ImageMemory::Extent>(),
             .isMipmapped = memory.get<ImageMemory::Mipmapped>() != 0,
             .hasAlignedLayers = memory.get<ImageMemory::AlignedLayers>() != 0,
             .pageBytes = pageBytes(memory.get<ImageMemory::SparsePages>() / 2),
             .linearLayerBytes = LinearLayers::fromRaw(state[2]).get<LinearLayers::Distance>()}};
}

namespace {

/// Passes write packed integers as two words of 16 bits, with channels that such words do not have.
const ImageFormat* writtenFormat(const StoreShape& shape, const StoreMemory& memory) {
    constexpr std::uint64_t twoWordsOf16Bits = 35, packed = 38, blue = 2;
    const auto code = shape.get<StoreShape::Format>();
    // This test must come before the general lookup, which would take code 35 at its word. The
    // component type of the state is ignored here in favour of uint.
    if (code == twoWordsOf16Bits && shape.get<StoreShape::Third>() == blue) {
        return findFormat(packed, ComponentType::uint);
    }
    const auto type = ComponentType(shape.get<StoreShape::ComponentType>());
    const auto transfer = memory.get<StoreMemory::Transfer>();
    // Stores have one code for the curve of colours; formats that begin with alpha have their own.
    constexpr std::uint64_t alpha = 3, behindAlpha = 3;
    // A transfer of 0 passes unchanged even when alpha comes first. Another one, such as 1, is
    // looked up as 3 in that case.
    const bool startsWithAlpha = transfer != 0 && shape.get<StoreShape::First>() == alpha;
    return findFormat(code, type, startsWithAlpha ? behindAlpha : transfer);
}

}  // namespace

GpuImage GpuImage::written(const platform::gpu::Launch& launch, const PixelBackEndState& state) {
    const auto shape = StoreShape::fromRaw(state[0]);
    const auto memory = StoreMemory::fromRaw(state[1]);
    const auto kind = ImageKind(shape.get<StoreShape::Kind>());
    // The facts that read collects are spread differently here: the level is in the second word,
    // the samples and the compression flag in the first. Sparse textures have a flag of their own,
    // and the page code is used whole instead of halved.
    return {
        launch,
        {.kind = kind,
         .order = Order(shape.get<StoreShape::MemoryOrder>()),
         .format = writtenFormat(shape, memory),
         .width = std::uint32_t(shape.get<StoreShape::LastColumn>()) + 1,
         .height = std::uint32_t(shape.get<StoreShape::LastRow>()) + 1,
         .samples = sampleCount(shape.get<StoreShape::Samples>(), kind),
         .level = std::uint32_t(memory.get<StoreMemory::Level>()),
         .address = memory.get<StoreMemory::Address>(),
         .metadata = shape.get<StoreShape::Compressed>()
                         ? SecondPlane::fromRaw(state[2]).get<SecondPlane::Address>()
                         : 0,
         .extent = memory.get<StoreMemory::Extent>(),
         .isMipmapped = shape.get<StoreShape::Mipmapped>() != 0,
         .hasAlignedLayers = memory.get<StoreMemory::AlignedLayers>() != 0,
         .pageBytes =
             shape.get<StoreShape::Sparse>() ? pageBytes(shape.get<StoreShape::SparsePages>()) : 0,
         .linearLayerBytes = LinearLayers::fromRaw(state[2]).get<LinearLayers::Distance>()}};
}

// Format and addresses come decoded, so no state words are needed. The zeros describe a single
// level without pages, and a null format faults in the constructor as for the other factories.
GpuImage GpuImage::surface(const platform::gpu::Launch& launch, const Surface& surface) {
    return {launch,
            {.kind = ImageKind::d2,
             .order = Order::tiled,
             .format = surface.format,
             .width = surface.width,
             .height = surface.height,
             .samples = surface.samples,
             .level = 0,
             .address = surface.address,
             .metadata = surface.metadata,
             .extent = 0,
             .isMipmapped = false,
             .hasAlignedLayers = false,
             .pageBytes = 0,
             .linearLayerBytes = 0}};
}

namespace {

/// What queues write to different texels of a macroblock at once, the hardware merges. Here, they
/// take turns.
platform::WorkQueue& partsOfMacroblocks() {
    // One queue serves all images, since two of them can describe the same memory. It is leaked,
    // so it is not destroyed at exit while work may still use it.
    static auto& queue = *platform::WorkQueue::serial("parts of macroblocks").leak();
    return queue;
}

}  // namespace

GpuImage::GpuImage(const platform::gpu::Launch& launch, const Words& words)
    : _launch(launch),
      _format(words.format),
      _address(words.address),
      _metadata(words.metadata),
      _level(words.level) {
    // This check comes first because the lines below read through the format.
    if (!_format) launch.fault(_address, "no program here knows the format of an image");
    _texture.width = words.width;
    _texture.height = words.height;
    _texture.sampleCount = words.samples;
    _texture.pixelFormat = _format->pixelFormat;
    _texture.componentType = _format->type;
    _texture.bytesPerElement = _format->texelBytes;
    _texture.blockWidth = _format->blockWidth;
    _texture.blockHeight = _format->blockHeight;
    // Besides marking the format, this makes levelsOf round the sides of its levels up.
    _texture.blockCompressed = _format->blockWidth > 1;
    _texture.powerOfTwoLevels = _format->pixelFormat >= TLQPixelFormatASTC4x2RGBA_LP &&
                                _format->pixelFormat <= TLQPixelFormatASTC12x12RGBA_LP;
    _texture.layout = {words.order, ZarnHardwareTextureDimension::d2,
                       std::uint8_t(words.samples > 1 ? 2 : 0)};
    _texture.compression.set<ZarnTextureCompressionSettings::FullCompressor>();
    _texture.partialMacroblockQueue = &partsOfMacroblocks();

    if (words.order == Order::linear) {
        constexpr std::uint64_t unit = 16;
        // An extent of 15 gives (15 + 1) * 16 = 256 bytes per row.
        _stride = (words.extent + 1) * unit;
        _sliceBytes = words.linearLayerBytes + smallestAlignment;
        // Linear images skip the surface lookup and the measuring of levels; memoryOf needs just
        // the stride and the slice distance for them.
        return;
    }
    // Has to precede the measuring: measureTiles and noticeLosses ask the surface first and go by
    // sizes and records when there is none.
    if (_metadata || words.order == Order::interchange) findSurface();
    if (words.order == Order::interchange) {
        measureTiles(words);
        return;
    }
    measureLevels(words);
    // Comes last, because the search for the tail runs over the level count that measureLevels
    // sets.
    if (words.pageBytes != 0) {
        usePages(words.pageBytes);
        // Slices of a paged volume have page tables of their own, and describe steps to the right
        // one.
        _isVolume = words.kind == ImageKind::d3;
    }
}

// No word says how far a texture is compressed. Surfaces do; elsewhere, the room between the texels
// and their headers tells in tiles, and for levels it is noted.

/// One that only lends its memory to a texture that a device laid out says nothing of it: it has no
/// tiles, or its headers lie elsewhere.
void GpuImage::findSurface() {
    const auto [surface, plane, isHeader] = Panesh::find(_metadata ? _metadata : _address);
    // The plane found must be the headers when the image has metadata, and the texels when it has
    // none. Otherwise _surface stays empty.
    if (!surface || isHeader != (_metadata != 0) ||
        PaneshGetCompressedTileWidthOfPlane(surface.get(), plane) == 0) {
        return;
    }
    // The description gets a bare pointer to what _surface holds, so both are set together and
    // _surface must last as long as the description is used.
    _surface = surface;
    _texture.surface = surface.get();
    _texture.surfacePlane = std::uint32_t(plane);
}

// Needs the surface in the description, so callers test _surface first. Values above 3 are
// reported as 0, which means no losses.
std::uint32_t GpuImage::footprintOfSurface() const {
    const auto footprint =
        PaneshGetCompressionFootprintOfPlane(_texture.surface, _texture.surfacePlane);
    return footprint <= 3 ? std::uint32_t(possibleFootprint(_texture.pixelFormat, footprint)) : 0;
}

// Tells whether both images are the same compressed level at the same address while borders
// between threadgroups fall inside macroblocks.
bool GpuImage::isCutInPlace(const GpuImage& written, const TLQSize& threadgroup) const {
    const auto block = macroblockOf(_texture);
    // With 100 texels and macroblocks of 16, threadgroups of 8 cut a macroblock and those of 32 do
    // not. One of 128 spans the whole side, so no border lies within the image.
    const auto cuts = [](std::uint64_t threads, std::uint32_t size, std::uint32_t unit) {
        return threads < size && threads % unit != 0;
    };
    return _level < _texture.compressedLevelCount && _level == written._level &&
           _address == written._address &&
           (cuts(threadgroup.width, width(), block.width) ||
            cuts(threadgroup.height, height(), block.height));
}

void GpuImage::measureTiles(const Words& words) {
    // Where the channels lie in a texel does not matter to tiles, which know one order only.
    _texture.pixelFormat = findFormat(_format->code, _format->type)->pixelFormat;
    const auto across = words.extent + 1;
    // Bytes have tiles of either size, and normalized ones a code for each. What other bytes have
    // shows in wide textures by the number of tiles, and in compressed ones by their room: what one
    // large tile takes with losses, two small ones take without.
    constexpr std::uint64_t largeTile = 32;
    const auto bytesOfLargeTile =
        InterchangeTiledMemory::getPlaneInfo(0, TLQPixelFormatR8, 1)
            .tileBytes[_metadata ? platform::gpu::footprintAt(_address) : 0];
    constexpr std::uint8_t codeOfSmallTiles = 0, number16InSmallTiles = 9;
    const auto largeTiles = across * divideUp(words.height, largeTile);
    // An image 100 texels wide needs 4 large tiles, so 7 tiles in a row must be small ones. Where
    // the counts agree, as with 16 texels in one tile, the room before the headers decides, and
    // without metadata large tiles are assumed.
    const bool hasSmallTiles =
        _format->type == ComponentType::unorm
            ? _format->code == codeOfSmallTiles
            : divideUp(words.width, largeTile) < across ||
                  (_metadata && _metadata - _address < largeTiles * bytesOfLargeTile);
    // The pixel format carries the tile size onwards, so it must be settled before
    // interchangeTiles is called below.
    if (_texture.bytesPerElement == 1) {
        _texture.pixelFormat = hasSmallTiles ? TLQPixelFormatA8 : TLQPixelFormatR8;
    }
    // Normalized numbers of 16 bits have a code for each size, too. Two bytes have small tiles.
    if (_format->type == ComponentType::unorm && _format->code == number16InSmallTiles) {
        _texture.pixelFormat = TLQPixelFormatRG8UI;
    }
    _texture.compressedLevelCount = _metadata ? 1 : 0;
    if (_surface) {
        // A surface states its footprint and the bytes of its tiles, so nothing has to be derived
        // from the room before the headers.
        _texture.compression.set<ZarnTextureCompressionSettings::Footprint>(footprintOfSurface());
        _stride =
            across * PaneshGetBytesPerTileDataOfPlane(_texture.surface, _texture.surfacePlane);
        return;
    }
    const auto tiles = interchangeTiles(_texture);
    std::uint32_t footprint = 0;
    if (_metadata) {
        const auto count = across * divideUp(words.height, tiles.macroblock.tileHeight);
        // The search below takes the first footprint whose tiles fit before the headers, and ends
        // at 3. If the tiles took 102400 bytes at footprint 0 and 76800 at 1, a room of 76800
        // bytes would give 1.
        const auto size = [&](std::uint32_t footprint) {
            return roundUp(count * tiles.tileBytes[footprint], smallestAlignment);
        };
        while (footprint < 3 && size(footprint) > _metadata - _address) ++footprint;
        // A few tiles can take the same room with two footprints.
        const auto noted = platform::gpu::footprintAt(_address);
        // The noted footprint can raise the measured one just where both rounded sizes are equal;
        // otherwise the room decides.
        if (noted > footprint && size(noted) == size(footprint)) footprint = noted;
        _texture.compression.set<ZarnTextureCompressionSettings::Footprint>(footprint);
    }
    // The stride spans a row of whole tiles, not of texels, and memoryOf multiplies it by the
    // number of such rows.
    _stride = across * tiles.tileBytes[footprint];
}

void GpuImage::measureLevels(const Words& words) {
    if (words.kind == ImageKind::d3) _depth = std::uint32_t(words.extent) + 1;
    const auto largest = std::max({words.width, words.height, _depth});
    // The longest side counts, depth included: 256 by 100 gives floorLog2(256) + 1 = 9 levels.
    _texture.levelCount = words.isMipmapped ? floorLog2(largest) + 1 : 1;
    if (_metadata) {
        const auto headers = headersOf(_texture);
        // Headers run out of levels sooner than texels: 256 by 100 texels with macroblocks of 16
        // by 16 have 16 by 7 headers, which makes 5 levels.
        const auto levels =
            words.isMipmapped ? floorLog2(std::max(headers.width, headers.height)) + 1 : 1;
        _headerSliceBytes = headers.offsetOf(levels);
        const auto block = macroblockOf(_texture);
        auto& compressed = _texture.compressedLevelCount;
        // Compression ends before the first level with a side shorter than a macroblock. In the
        // same example, level 2 has 64 by 25 texels and level 3 has 32 by 12, so 3 levels are
        // compressed.
        while (compressed < levels && words.width >> compressed >= block.width &&
               words.height >> compressed >= block.height) {
            ++compressed;
        }
    }
    // No footprint has been set at this point, so this is the size without losses, which
    // noticeLosses may replace.
    const auto bytes = levelsOf(_texture).offsetOf(_texture.levelCount);
    _sliceBytes = roundUp(bytes, words.hasAlignedLayers ? kTileBytes : smallestAlignment);
    if (_metadata && words.pageBytes == 0) noticeLosses(words);
}

/// With losses, the levels are shorter, and so are the slices.
void GpuImage::noticeLosses(const Words& words) {
    // Losses are tried on a copy, so _texture stays as measured unless they are confirmed.
    auto lossy = _texture;
    lossy.compression.set<ZarnTextureCompressionSettings::Footprint>(
        nativeFootprint(_texture.pixelFormat));
    const auto bytes = levelsOf(lossy).offsetOf(lossy.levelCount);
    const bool canBeAligned = bytes >= kTileBytes;
    // Aligned slices that would hold less than a tile with losses are not examined further and
    // keep their measured size.
    if (words.hasAlignedLayers && !canBeAligned) return;
    const auto plain = roundUp(bytes, smallestAlignment);
    const auto aligned = canBeAligned ? roundUp(bytes, kTileBytes) : plain;
    // A known surface decides by itself. Without one, isLossy gets the addresses and both slice
    // sizes that losses could lead to.
    if (_surface ? footprintOfSurface() != 0
                 : platform::gpu::isLossy({_address, _metadata, words.width, words.height, plain,
                                           aligned, _headerSliceBytes})) {
        // Description and slice size change together: offsets of levels come from the one, offsets
        // of slices from the other.
        _texture = lossy;
        _sliceBytes = words.hasAlignedLayers ? aligned : plain;
    }
}

/// Levels smaller than a page share the pages of the tail.
void GpuImage::usePages(std::uint32_t pageBytes) {
    _texture.hasPageTable = true;
    _texture.sparsePageBytes = pageBytes;
    // Sides count as their next power of two, in blocks. With 1024 by 1024 texels of 4 bytes and
    // pages of 16384 bytes, level 4 has 4 << (6 + 6) = 16384 bytes and is whole, level 5 has 4 <<
    // (5 + 5) = 4096 and is not.
    const auto isWholePage = [&](std::uint32_t level) {
        const auto bits = [&](std::uint32_t length) {
            // The comparison keeps the unsigned difference from wrapping once a side has been
            // halved down to one.
            return ceilLog2(length) > level ? ceilLog2(length) - level : 0;
        };
        const auto levels = levelsOf(_texture);
        const auto bytes = std::uint64_t{texelBytes()}
                           << (bits(levels.width) + bits(levels.height));
        return bytes >= pageBytes;
    };
    auto& tail = _texture.firstMipInTail;
    while (tail < _texture.levelCount && isWholePage(tail)) ++tail;
    if (_texture.levelCount == 1 || tail == _texture.levelCount) tail = 1;
}

/// Region copies take what they read as if they could write it too.
std::uint8_t* GpuImage::bytes(std::uint64_t address, std::uint64_t size,
                              CopyDirection direction) const {
    // An empty range still asks for one byte, so the launch gets no size of 0.
    size = std::max<std::uint64_t>(size, 1);
    if (direction == CopyDirection::write) return _launch.bytes(address, size);
    return const_cast<std::uint8_t*>(_launch.bytes<const std::uint8_t>(address, size));
}

/// The texture as one of its slices sees it: memory begins with the page table.
TextureDescription GpuImage::describe(std::uint32_t slice) const {
    auto texture = _texture;
    if (!texture.hasPageTable) return texture;
    constexpr std::uint64_t entryBytes = 8;  // with the words between the runs
    // Rounding up to whole runs makes the table of the next slice start with a run.
    const auto pages =
        roundUp(divideUp(_sliceBytes, texture.sparsePageBytes), SparsePageEntry::run);
    // A volume moves to the table of its slice here. Array slices keep the first address and are
    // told apart by the slice in LevelMemory.
    texture.gpuAddress = _address + (_isVolume ? slice * pages * entryBytes : 0);
    texture.cpuAddress = bytes(texture.gpuAddress, 1, CopyDirection::read);
    return texture;
}

/// Of the level, in Morton order.
std::uint8_t* GpuImage::headersOfLevel(std::uint32_t slice, CopyDirection direction) const {
    // The length is the difference of two offsets, so it covers the whole level with its padding,
    // whatever area is copied.
    const auto headers = headersOf(_texture);
    const auto first = headers.offsetOf(_level);
    return bytes(_metadata + slice * _headerSliceBytes + first,
                 headers.offsetOf(_level + 1) - first, direction);
}

LevelMemory GpuImage::memoryOf(Area area, std::uint32_t slice, CopyDirection direction) const {
    const auto order = _texture.layout.order;
    LevelMemory level;
    level.level = _level;
    if (_texture.hasPageTable) {
        // describe has already moved a volume to its slice, so counting the slice again would go
        // too far.
        level.slice = _isVolume ? 0 : slice;
        level.data = bytes(_address, 1, CopyDirection::read);
        return level;
    }
    level.stride = _stride;
    if (order == Order::linear) {
        // The last row of a texture buffer need not be whole.
        const auto rows = (area.y + area.height - 1) * _stride;
        // The range starts with the slice and ends with the last texel wanted. For 100 by 10
        // texels of 4 bytes at the origin and a stride of 512, it has 9 * 512 + 400 = 5008 bytes.
        // The area must not be empty, which copy sees to.
        level.data = bytes(_address + slice * _sliceBytes,
                           rows + (area.x + area.width) * texelBytes(), direction);
        return level;
    }
    if (order == Order::interchange) {
        // These are rows of tiles, to match a stride that spans one such row.
        const auto rows = divideUp(height(), macroblockOf(_texture).height);
        level.data = bytes(_address, rows * _stride, direction);
        if (_metadata) level.metadata = headersOfLevel(slice, direction);
        return level;
    }
    const auto levels = levelsOf(_texture);
    const auto offset = levels.offsetOf(_level);
    level.tiled = levels.hasTiles(_level);
    // The whole level is asked for, not the area, since tiles and Morton order scatter the rows of
    // an area over it.
    level.data = bytes(_address + slice * _sliceBytes + offset,
                       levels.offsetOf(_level + 1) - offset, direction);
    // Smaller levels of a compressed image have no headers in use, so they get no header address.
    if (_level < _texture.compressedLevelCount) level.metadata = headersOfLevel(slice, direction);
    return level;
}

namespace {

/// Where the texels of a level lie that is reached through pages.
class PagedLevel {
public:
    PagedLevel(const TextureDescription& texture, std::uint32_t slice, std::uint32_t level)
        : _size(sparseSizeOf(texture)),
          _place(sparseLevel(_size, slice, level)),
          _isInTail(level > _size.firstMipInTail),
          _start(_isInTail ? get_level_offset_within_tail(_size, level) : 0),
          // In the tail, levels go on from page to page.
          _shape(_isInTail ? TileShape{ceilLog2(std::max(texture.width >> level, 1u)),
                                       ceilLog2(std::max(texture.height >> level, 1u))}
                           : _place.tile),
          // A level smaller than a page fills only the start of it.
          _order(std::min(_shape.log2Width, _place.level.log2Width),
                 std::min(_shape.log2Height, _place.level.log2Height)) {}

    struct Place {
        std::uint64_t entry;   ///< of its page, in the table
        std::uint64_t offset;  ///< in the page
    };
    // Splits a position into a page and a place within it. With a shape 128 wide, x = 300 lies in
    // column 2 at 44. In the tail, the byte offset can run past a page, and the quotient then
    // moves on to a later entry.
    Place at(std::uint32_t x, std::uint32_t y) const {
        const auto columns = _shape.width(), rows = _shape.height();
        const auto offset = _start + _order.index(x % columns, y % rows) * _size.bytesPerElement;
        const auto entry = _isInTail ? _place.firstEntry + offset / _size.pageBytes
                                     : _place.entryOf(x / columns, y / rows);
        // Up to here entries are counted without gaps; SparsePageEntry::place turns that count
        // into the index in the table.
        return {SparsePageEntry::place(entry), offset % _size.pageBytes};
    }

private:
    // The initializers of later members read earlier ones, so the order of these declarations must
    // stay.
    const SparseTextureSize _size;
    const SparseLevel _place;
    const bool _isInTail;
    const std::uint64_t _start;
    const TileShape _shape;
    const MortonOrder _order;
};

/// The part of an area that lies in a macroblock, counted from there.
template <class Area>
Area partOf(const Area& area, const Area& block) {
    // The two must overlap, or the unsigned widths wrap. An area from 10 to 22 and a block from 16
    // to 32 give x = 0 and a width of 22 - 16 = 6.
    const auto left = std::max(area.x, block.x), top = std::max(area.y, block.y);
    return {left - block.x, top - block.y,
            std::min(area.x + area.width, block.x + block.width) - left,
            std::min(area.y + area.height, block.y + block.height) - top};
}

}  // namespace

/// Region copies reach no macroblocks in pages: each of them is a small texture here.
void GpuImage::copyMacroblocks(CopyDirection direction, Area area, std::uint32_t slice,
                               std::uint8_t* texels, std::uint64_t pitch) const {
    const auto texture = describe(slice);
    const PagedLevel level(texture, _isVolume ? 0 : slice, _level);
    const auto pages = _launch.at<const SparsePageEntry>(texture.gpuAddress);
    const auto sides = macroblockOf(_texture);
    const auto columns = divideUp(width(), sides.width), rows = divideUp(height(), sides.height);
    const MortonOrder headerOrder(ceilLog2(columns), ceilLog2(rows));
    auto* const headers = headersOfLevel(slice, direction);
    const auto copyOne = [&](std::uint32_t column, std::uint32_t row) {
        const Area block{column * sides.width, row * sides.height, sides.width, sides.height};
        const auto part = partOf(area, block);
        // The client memory begins with the first texel of the area, not of the image. With an
        // area that starts at x = 10, the macroblock at 16 begins 6 texels into the row.
        auto* const client = texels + (block.y + part.y - area.y) * pitch +
                             std::uint64_t{block.x + part.x - area.x} * texelBytes();
        const auto [entry, offset] = level.at(block.x, block.y);
        const auto page = pages[entry];
        // A macroblock without a page is passed over: a read keeps the zeros that copy laid down,
        // and a write is dropped.
        if (!page.get<SparsePageEntry::Mapped>()) return;
        // Format and compression stay as they are, but without the page table copyRegion works on
        // the pointers given in memory.
        auto small = _texture;
        small.hasPageTable = false;
        small.compressedLevelCount = 1;
        // At the edge, the small texture ends with the image: of 100 texels, the macroblock at 96
        // keeps min(16, 100 - 96) = 4.
        small.width = std::min(sides.width, width() - block.x);
        small.height = std::min(sides.height, height() - block.y);
        LevelMemory memory;
        // Records list the texture as written, but the pages of its heap only as used.
        memory.data =
            bytes(page.get<SparsePageEntry::Page>() + offset,
                  std::uint64_t{sides.width} * sides.height * texelBytes(), CopyDirection::read);
        // The index comes from the position in the whole level, not in the page, since headers are
        // not reached through pages.
        memory.metadata = headers + 8 * headerOrder.index(column, row);
        copyRegion(small, memory, {part.x, part.y, 0, part.width, part.height, 1},
                   {client, pitch, 0}, direction);
    };
    // The loops run from the macroblock that holds the first texel of the area to the last one it
    // touches, so partOf gets overlapping areas.
    for (auto row = area.y / sides.height; row * sides.height < area.y + area.height; ++row) {
        for (auto column = area.x / sides.width; column * sides.width < area.x + area.width;
             ++column) {
            copyOne(column, row);
        }
    }
}

/// Where a sparse texture has no page, there can be texels all the same: its headers outlive its
/// pages, and what is written without a page stays until the record ends.
void GpuImage::clearMissing(const Area& area, std::uint32_t slice, std::uint8_t* texels,
                            std::uint64_t pitch) const {
    auto& memory = platform::gpu::arena();
    if (!memory.isReservation(_address)) return;
    const auto levels = levelsOf(_texture);
    const auto start = _address + slice * _sliceBytes + levels.offsetOf(_level);
    const auto size = levels.offsetOf(_level + 1) - levels.offsetOf(_level);
    const bool hasTiles = levels.hasTiles(_level);
    const auto tile = hasTiles ? *tileSize(levels.texelBits(_level)) : TileShape{};
    // A level without tiles is examined as a single piece that covers all of it.
    const Area step{0, 0, hasTiles ? tile.width() : width(), hasTiles ? tile.height() : height()};
    const auto across = divideUp(width(), step.width);
    for (auto row = area.y / step.height; row * step.height < area.y + area.height; ++row) {
        for (auto column = area.x / step.width; column * step.width < area.x + area.width;
             ++column) {
            // Tiles lie row by row: with 7 across, row 1 and column 2 is tile 1 * 7 + 2 = 9.
            const auto place = hasTiles ? (row * across + column) * std::uint64_t{kTileBytes} : 0;
            // A piece with some memory in it keeps its texels; just the wholly empty ones are
            // cleared.
            if (!memory.memoryIn(start + place, hasTiles ? kTileBytes : size).empty()) continue;
            const Area block{column * step.width, row * step.height, step.width, step.height};
            const auto part = partOf(area, block);
            auto* const first = texels + (block.y + part.y - area.y) * pitch +
                                std::uint64_t{block.x + part.x - area.x} * texelBytes();
            for (std::uint32_t y = 0; y < part.height; ++y) {
                std::memset(first + y * pitch, 0, std::size_t{part.width} * texelBytes());
            }
        }
    }
}

void GpuImage::copy(CopyDirection direction, Area wanted, std::uint32_t slice, std::uint8_t* texels,
                    std::uint64_t pitch) const {
    // Of 20 texels from 90 on, an image of 100 has 10. A start at or past the end gives 0, before
    // the subtraction could wrap.
    const auto inside = [](std::uint32_t start, std::uint32_t length, std::uint32_t size) {
        return start < size ? std::min(length, size - start) : 0;
    };
    const auto columns = inside(wanted.x, wanted.width, width());
    const auto rows = inside(wanted.y, wanted.height, height());
    // Paged textures do not count as whole, because copyMacroblocks skips missing pages and relies
    // on zeros being there already.
    const bool isWhole = columns == wanted.width && rows == wanted.height && !_texture.hasPageTable;
    if (direction == CopyDirection::read && !isWhole) {
        for (std::uint32_t row = 0; row < wanted.height; ++row) {
            std::memset(texels + row * pitch, 0, wanted.width * texelBytes());
        }
    }
    // Comes after the zeros, so a read that lies wholly outside still fills its memory.
    if (columns == 0 || rows == 0) return;
    if (_level < _texture.compressedLevelCount && !macroblockCoding(_texture)) {
        _launch.fault(_address, "no program here knows such macroblocks");
    }
    if (direction == CopyDirection::write && _level < _texture.compressedLevelCount) {
        _launch.noteCompressedTexels();
    }
    const Area area{wanted.x, wanted.y, columns, rows};
    if (_texture.hasPageTable && _level < _texture.compressedLevelCount) {
        return copyMacroblocks(direction, area, slice, texels, pitch);
    }
    // Areas count blocks, while copyRegion counts texels: with blocks of 4 by 4, x = 3 becomes 12.
    const auto blockWidth = _texture.blockWidth, blockHeight = _texture.blockHeight;
    copyRegion(describe(slice), memoryOf(area, slice, direction),
               {area.x * blockWidth, area.y * blockHeight, 0, area.width * blockWidth,
                area.height * blockHeight, 1},
               {texels, pitch, 0}, direction);
    // Has to follow the copy, because it overwrites what was read where tiles have no memory.
    if (direction == CopyDirection::read && _texture.layout.order == Order::tiled) {
        clearMissing(area, slice, texels, pitch);
    }
}

}  // namespace host
