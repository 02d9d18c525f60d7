#include "driver/blit/blit_context.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <vector>

#include "driver/blit/dependent_blits.h"
#include "driver/blit/fast_clear.h"
#include "driver/common/bits.h"
#include "driver/resources/textures/compression_metadata.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "platform/tellan/tlq_error.h"

namespace Zarn {
namespace {

using Dimension = ZarnHardwareTextureDimension;

void refuse(const char* message) { std::fputs(message, stderr); }

// ---- What is known of a place in a texture

std::uint32_t layoutLevel(const BlitTexturePlace& place) {
    return place.texture.impl()->params.baseLevel + place.level;
}

TexturePlace placeInLayout(const BlitTexturePlace& place, std::uint32_t depthSlice) {
    return {place.slice, layoutLevel(place), depthSlice, place.plane};
}

std::uint32_t texelBytes(const BlitTexturePlace& place) {
    return place.texture.impl()->format.planeBytesPerElement[place.plane];
}

bool isVolume(const Texture& texture) { return texture.layout.dimension == Dimension::d3; }

BlitMemory memoryOf(const BlitTexturePlace& place, std::uint64_t depthSlice = 0) {
    const auto& texture = *place.texture.impl();
    return {&place.texture,
            texture.getGPUVirtualAddress(place.slice, layoutLevel(place),
                                         std::uint32_t(place.origin.z + depthSlice), place.plane)};
}

/// Dimensions that the texture does not have count once.
TLQSize sizeInside(const Texture& texture, TLQSize size) {
    if (!isVolume(texture)) size.depth = 1;
    if (texture.layout.dimension == Dimension::d1) size.height = 1;
    return size;
}

TLQSize levelSize(const BlitTexturePlace& place) {
    const auto size = place.texture.impl()->levelSize(layoutLevel(place));
    return {size.width, size.height, size.depth};
}

TLQSize smaller(const TLQSize& a, const TLQSize& b) {
    return {std::min(a.width, b.width), std::min(a.height, b.height), std::min(a.depth, b.depth)};
}

// ---- Formats

bool isLossy(const BlitTexturePlace& place) {
    const auto& texture = *place.texture.impl();
    return layoutLevel(place) < texture.compressedLevelCount() &&
           texture.footprint(place.plane) != ZarnTextureFootprint::lossless;
}

/// What is compressed with losses must keep its channels, and the kind of its numbers.
BlitFormatAliasType aliasOf(const BlitTexturePlace& place, BlitFormatAliasType uncompressed) {
    if (place.texture.impl()->compressedLevelCount() == 0) return uncompressed;
    return isLossy(place) ? BlitFormatAliasType::values : BlitFormatAliasType::layout;
}

BlitFormatAliasType aliasForMemory(const BlitTexturePlace& place) {
    const bool isPacked = place.texture.pixelFormat() == TLQPixelFormatDepth24Stencil8;
    return aliasOf(place, isPacked ? BlitFormatAliasType::layout : BlitFormatAliasType::size);
}

// ---- Textures for the moment

/// Rows of a buffer that the GPU can read and write as a texture. That is faster.
bool canBeTexture(const BlitBuffer& buffer, std::uint64_t offset, const BlitRegion& region,
                  std::uint64_t pixelFormat) {
    constexpr std::uint32_t alignment = 16, tooLarge = 16384;
    return buffer.bytesPerRow % alignment == 0 &&
           (buffer.start.address + offset) % alignment == 0 && region.width < tooLarge &&
           region.height < tooLarge && pixelFormat != TLQPixelFormatDepth24Stencil8;
}

Texture textureOver(const BlitBuffer& buffer, std::uint64_t offset, const BlitRegion& region,
                    const BlitFormat& format) {
    TextureParams params;
    params.memoryOrder = ZarnHardwareTextureMemoryOrder::linear;
    params.forceMemoryOrder = true;
    params.pixelFormat = format.pixelFormat;
    params.compression.set<ZarnTextureCompressionSettings::Off>();
    params.width = region.width;
    params.height = region.height;
    params.bytesPerRow = buffer.bytesPerRow;
    params.heapOrBufferBacked = true;
    Texture texture(params);
    if (texture.isValid()) texture.setAddresses(buffer.start.address + offset, nullptr);
    return texture;
}

// ---- Regions

/// In elements of the texture's format.
BlitRegion regionOf(const Texture& texture, const TLQSize& size) {
    const auto& format = texture.format;
    return {std::uint32_t(divideUp(size.width, format.blockWidth)),
            std::uint32_t(divideUp(size.height, format.blockHeight))};
}

struct Elements {
    std::uint32_t x, y;
};
Elements elementsAt(const BlitTexturePlace& place) {
    const auto& format = place.texture.impl()->format;
    return {std::uint32_t(place.origin.x / format.blockWidth),
            std::uint32_t(place.origin.y / format.blockHeight)};
}

}  // namespace

BlitFormat formatOf(const BlitTexturePlace& place, BlitFormatAliasType alias, bool wide) {
    const auto& texture = *place.texture.impl();
    return BlitUtil::getTextureViewFormat(
        {texelBytes(place), texture.params.sampleCount, texture.params.pixelFormat, place.plane},
        alias, wide);
}

Texture viewOf(const BlitTexturePlace& place, const BlitFormat& format) {
    return viewOf(place, format, place.texture.impl()->params.compression);
}

Texture viewOf(const BlitTexturePlace& place, const BlitFormat& format,
               ZarnTextureCompressionSettings compression) {
    const auto& texture = *place.texture.impl();
    BlitView view;
    view.textureType = isVolume(texture)    ? TLQTextureType3D
                       : format.samples > 1 ? TLQTextureType2DMultisample
                                            : TLQTextureType2D;
    view.pixelFormat = format.pixelFormat;
    view.usage = texture.params.usage;
    view.compression = compression;
    view.colorSpaceConversion = texture.colorSpaceConversion;
    view.slice = place.slice;
    view.level = place.level;
    view.plane = place.plane;
    view.sampleCount = format.samples;
    view.bytesPerRow = texture.bytesPerRow;
    view.cpuCacheMode = texture.params.cpuCacheMode;
    view.surface = texture.params.surface;
    view.surfacePlane = texture.params.surfacePlane;
    view.surfaceSlice = texture.params.surfaceSlice;
    view.secondSurface = texture.params.secondSurface;
    return createTextureViewForBlit(texture, view);
}

// ---- Buffers

/// Pieces never overwrite what a later one still reads. Near copies go through other memory.
void BlitContext::copyBufferToBuffer(const BlitMemory& destination, const BlitMemory& source,
                                     std::uint64_t size) {
    const auto to = destination.address, from = source.address;
    if (to == from || size == 0) return;
    if (from >= to + size || to >= from + size) {
        return _commands.copyBuffer(destination, source, size);
    }
    constexpr std::uint64_t aligned = 16;
    const auto distance = to > from ? to - from : from - to;
    const bool direct = distance >= BlitCommands::bounceBytes;
    const auto piece = direct ? distance / aligned * aligned : BlitCommands::bounceBytes;
    const auto alignment =
        direct ? std::min<std::uint64_t>(distance & -distance, aligned) : aligned;

    // Between unaligned ends, all pieces are aligned.
    const auto head = std::min(size, roundUp(to, alignment) - to);
    const auto tail = (size - head) % alignment;
    std::vector<GPUVirtualAddressRange> pieces;
    const auto cut = [&](std::uint64_t start, std::uint64_t end) {
        for (; start < end; start += piece) {
            pieces.push_back({start, std::min(piece, end - start)});
        }
    };
    cut(0, head);
    cut(head, size - tail);
    cut(size - tail, size);
    if (to > from) std::reverse(pieces.begin(), pieces.end());

    for (const auto& [offset, length] : pieces) {
        if (direct) {
            _commands.copyBuffer(destination + offset, source + offset, length);
        } else {
            const auto bounce = _commands.bounceBuffer();
            _commands.copyBuffer(bounce, source + offset, length);
            _commands.order();
            _commands.copyBuffer(destination + offset, bounce, length);
        }
        _commands.order();
    }
}

// ---- Between buffers and textures

void BlitContext::copyBufferToTexture(const BlitTexturePlace& destination, TLQSize size,
                                      const BlitBuffer& source) {
    const auto& texture = *destination.texture.impl();
    size = sizeInside(texture, size);
    const std::uint64_t elementBytes = texelBytes(destination) * texture.params.sampleCount;
    if (texture.isTextureBuffer()) {
        return copyBufferToBuffer(memoryOf(destination) + destination.origin.x * elementBytes,
                                  source.start, size.width * elementBytes);
    }
    if (!blitTextureViewAllowed(texture, destination.level)) {
        if (texture.isSparse()) {
            notSupported("copies of packed levels");
            return;
        }
        for (std::uint64_t i = 0; i < size.depth; ++i) {  // a single element each
            copyBufferToBuffer(memoryOf(destination, i), source.start + i * source.bytesPerImage,
                               elementBytes);
        }
        return;
    }
    const auto format = formatOf(destination, aliasForMemory(destination));
    if (format.samples != 1) {
        return refuse("Zarn: copyBufferToTexture: blit format is multi sampled\n");
    }
    auto region = regionOf(texture, size);
    const auto [x, y] = elementsAt(destination);
    const auto view = viewOf(destination, format);
    for (std::uint64_t i = 0; i < size.depth; ++i) {
        const BlitImage image{&destination.texture, view, std::uint32_t(destination.origin.z + i)};
        const auto offset = i * source.bytesPerImage;
        region.destinationX = x;
        region.destinationY = y;
        if (canBeTexture(source, offset, region, texture.params.pixelFormat)) {
            const auto rows = textureOver(source, offset, region, format);
            _commands.copyTexture(image, {source.start.resource, rows}, region);
        } else {
            _commands.copyBufferToTexture(image, source.start + offset,
                                          {format, std::uint32_t(elementBytes), source.bytesPerRow},
                                          region);
        }
    }
}

void BlitContext::copyTextureToBuffer(const BlitBuffer& destination, const BlitTexturePlace& source,
                                      TLQSize size) {
    const auto& texture = *source.texture.impl();
    size = sizeInside(texture, size);
    const std::uint64_t elementBytes = texelBytes(source) * texture.params.sampleCount;
    if (texture.isTextureBuffer()) {
        return copyBufferToBuffer(destination.start,
                                  memoryOf(source) + source.origin.x * elementBytes,
                                  size.width * elementBytes);
    }
    if (!blitTextureViewAllowed(texture, source.level)) {
        if (texture.isSparse()) {
            notSupported("copies of packed levels");
            return;
        }
        for (std::uint64_t i = 0; i < size.depth; ++i) {
            copyBufferToBuffer(destination.start + i * destination.bytesPerImage,
                               memoryOf(source, i), elementBytes);
        }
        return;
    }
    const auto format = formatOf(source, aliasForMemory(source));
    if (format.samples != 1) {
        return refuse("Zarn: copyTextureToBuffer: blit format is multi sampled\n");
    }
    auto region = regionOf(texture, size);
    const auto [x, y] = elementsAt(source);
    region.sourceX = x;
    region.sourceY = y;
    const auto view = viewOf(source, format);
    for (std::uint64_t i = 0; i < size.depth; ++i) {
        const BlitImage image{&source.texture, view, std::uint32_t(source.origin.z + i)};
        const auto offset = i * destination.bytesPerImage;
        if (canBeTexture(destination, offset, region, texture.params.pixelFormat)) {
            const auto rows = textureOver(destination, offset, region, format);
            _commands.copyTexture({destination.start.resource, rows}, image, region);
        } else {
            _commands.copyTextureToBuffer(
                destination.start + offset, image,
                {format, std::uint32_t(elementBytes), destination.bytesPerRow}, region);
        }
    }
}

// ---- Between textures

namespace {

BlitFormatAliasType aliasForCopy(const BlitTexturePlace& destination,
                                 const BlitTexturePlace& source) {
    if (destination.texture.impl()->compressedLevelCount() == 0 &&
        source.texture.impl()->compressedLevelCount() == 0) {
        return BlitFormatAliasType::size;
    }
    return isLossy(source) || isLossy(destination) ? BlitFormatAliasType::values
                                                   : BlitFormatAliasType::layout;
}

/// Textures with depth and stencil have the stencil in their second plane, those that show the
/// stencil alone in their only one.
struct Planes {
    std::uint32_t count, destination = 0, source = 0;

    Planes(const Texture& to, const Texture& from)
        : count(std::min(to.format.planeCount, from.format.planeCount)) {
        const auto isCombined = [](const Texture& texture) {
            return texture.params.pixelFormat == TLQPixelFormatDepth24Stencil8 ||
                   texture.params.pixelFormat == TLQPixelFormatDepth32Stencil8;
        };
        const auto isStencil = [](const Texture& texture) {
            return texture.params.pixelFormat == TLQPixelFormatDepth32Stencil8View ||
                   texture.params.pixelFormat == TLQPixelFormatDepth24Stencil8View;
        };
        destination = isCombined(to) && isStencil(from);
        source = isCombined(from) && isStencil(to);
    }
};

}  // namespace

void BlitContext::copyPlane(const BlitTexturePlace& destination, const BlitTexturePlace& source,
                            TLQSize size) {
    const auto &to = *destination.texture.impl(), &from = *source.texture.impl();
    size = sizeInside(to, sizeInside(from, size));
    const auto bytesOf = [](const BlitTexturePlace& place) -> std::uint64_t {
        return texelBytes(place) * place.texture.impl()->params.sampleCount;
    };
    // Texture buffers are one row of memory.
    if (from.isTextureBuffer()) {
        const auto row = size.width * bytesOf(source);
        const BlitBuffer memory{memoryOf(source) + source.origin.x * bytesOf(source), row, row};
        return copyBufferToTexture(destination, size, memory);
    }
    if (to.isTextureBuffer()) {
        const auto row = size.width * bytesOf(destination);
        const BlitBuffer memory{memoryOf(destination) + destination.origin.x * bytesOf(destination),
                                row, row};
        return copyTextureToBuffer(memory, source, size);
    }
    if (!blitTextureViewAllowed(from, source.level) ||
        !blitTextureViewAllowed(to, destination.level)) {
        if (from.isSparse() || to.isSparse()) {
            notSupported("copies of packed levels");
            return;
        }
        for (std::uint64_t i = 0; i < size.depth; ++i) {
            copyBufferToBuffer(memoryOf(destination, i), memoryOf(source, i), bytesOf(source));
        }
        return;
    }
    const auto format = formatOf(destination, aliasForCopy(destination, source));
    auto region = regionOf(to, size);
    const auto toElements = elementsAt(destination), fromElements = elementsAt(source);
    region.destinationX = toElements.x;
    region.destinationY = toElements.y;
    region.sourceX = fromElements.x;
    region.sourceY = fromElements.y;
    const auto toView = viewOf(destination, format), fromView = viewOf(source, format);
    for (std::uint64_t i = 0; i < size.depth; ++i) {
        if (to.params.sampleCount > 1) {
            refuse("Zarn: blitCDM copy texture requirements not met\n");
            continue;
        }
        _commands.copyTexture(
            {&destination.texture, toView, std::uint32_t(destination.origin.z + i)},
            {&source.texture, fromView, std::uint32_t(source.origin.z + i)}, region);
    }
}

void BlitContext::copyTextureRegion(const BlitTexturePlace& destination,
                                    const BlitTexturePlace& source, TLQSize size) {
    const Planes planes(*destination.texture.impl(), *source.texture.impl());
    auto to = destination, from = source;
    for (std::uint32_t plane = 0; plane < planes.count; ++plane) {
        to.plane = plane + planes.destination;
        from.plane = plane + planes.source;
        copyPlane(to, from, size);
    }
}

void BlitContext::copyTextureToTexture(const BlitTexturePlace& destination,
                                       const BlitTexturePlace& source, std::uint32_t slices,
                                       std::uint32_t levels) {
    const auto &to = *destination.texture.impl(), &from = *source.texture.impl();
    const Planes planes(to, from);
    const auto each = [&](auto&& visit) {
        for (std::uint32_t plane = 0; plane < planes.count; ++plane) {
            for (std::uint32_t slice = 0; slice < slices; ++slice) {
                for (std::uint32_t level = 0; level < levels; ++level) {
                    visit(BlitTexturePlace{destination.texture,
                                           destination.slice + slice,
                                           destination.level + level,
                                           {},
                                           plane + planes.destination},
                          BlitTexturePlace{source.texture,
                                           source.slice + slice,
                                           source.level + level,
                                           {},
                                           plane + planes.source});
                }
            }
        }
    };
    if (to.isSparse() || from.isSparse() || to.layout.order != from.layout.order) {
        return each([&](const BlitTexturePlace& a, const BlitTexturePlace& b) {
            copyPlane(a, b, smaller(levelSize(a), levelSize(b)));
        });
    }

    // Both may show the same memory. What would overwrite something still to be read moves as
    // memory, in an order that allows it.
    AddressSet read;
    each([&](const BlitTexturePlace&, const BlitTexturePlace& b) {
        for (std::uint32_t i = 0; i < levelSize(b).depth; ++i) {
            read.add(levelRange(from, placeInLayout(b, i)));
            read.add(metadataRange(from, placeInLayout(b, i)));
        }
    });
    struct Move {
        std::uint64_t destination, source, size;
    };
    std::vector<Move> moves;
    each([&](BlitTexturePlace a, BlitTexturePlace b) {
        for (std::uint32_t i = 0; i < levelSize(b).depth; ++i) {
            const auto aPlace = placeInLayout(a, i), bPlace = placeInLayout(b, i);
            const auto written = levelRange(to, aPlace), metadata = metadataRange(to, aPlace);
            if (!read.overlaps(written) && !read.overlaps(metadata)) {
                a.origin.z = b.origin.z = i;
                auto size = smaller(levelSize(a), levelSize(b));
                size.depth = 1;
                copyPlane(a, b, size);
                continue;
            }
            const auto data = levelRange(from, bPlace);
            moves.push_back({written.start, data.start, data.length});
            if (metadata.length != 0) {
                moves.push_back(
                    {metadata.start, metadataRange(from, bPlace).start, metadata.length});
            }
        }
    });
    if (moves.empty()) return;
    std::sort(moves.begin(), moves.end(),
              [](const Move& a, const Move& b) { return a.destination < b.destination; });
    if (moves.front().source <= moves.front().destination) {
        std::reverse(moves.begin(), moves.end());
    }
    for (const auto& move : moves) {
        copyBufferToBuffer({&destination.texture, move.destination}, {&source.texture, move.source},
                           move.size);
        _commands.order();
    }
}

void BlitContext::copyTexture(ZarnFenworFamilyTexture& destination,
                              ZarnFenworFamilyTexture& source) {
    const auto &to = *destination.impl(), &from = *source.impl();
    const auto sizeOf = [](const Texture& texture) {
        return texture.levelSize(texture.params.baseLevel);
    };
    // The larger texture has more levels in front.
    const auto firstLevel = [](Texture::Size larger, const Texture::Size& size) {
        std::uint32_t level = 0;
        while (larger.width > size.width || larger.height > size.height ||
               larger.depth > size.depth) {
            larger = {larger.width / 2, larger.height / 2, larger.depth / 2};
            ++level;
        }
        return level;
    };
    const auto toSize = sizeOf(to), fromSize = sizeOf(from);
    const bool sourceIsLarger = fromSize.width > toSize.width || fromSize.height > toSize.height ||
                                fromSize.depth > toSize.depth;
    const auto toLevel = sourceIsLarger ? 0 : firstLevel(toSize, fromSize);
    const auto fromLevel = sourceIsLarger ? firstLevel(fromSize, toSize) : 0;
    const auto toLevels = destination.mipmapLevelCount(), fromLevels = source.mipmapLevelCount();
    if (toLevel >= toLevels || fromLevel >= fromLevels) return;
    copyTextureToTexture({destination, 0, toLevel}, {source, 0, fromLevel},
                         std::min(to.sliceCount(), from.sliceCount()),
                         std::uint32_t(std::min(toLevels - toLevel, fromLevels - fromLevel)));
}

// ---- Fills and mipmaps

namespace {

/// A macroblock at the edge of the level is whole when the region reaches the edge too.
MacroblockArea macroblocksInside(const BlitTexturePlace& place, const TLQSize& size) {
    const auto& texture = *place.texture.impl();
    if (texture.isSparse() || layoutLevel(place) >= texture.compressedLevelCount()) return {};
    const auto block = texture.getMacroblockDimensions();
    const auto level = levelSize(place);
    const auto inside = [](std::uint64_t start, std::uint64_t length, std::uint64_t end,
                           std::uint32_t unit, std::uint32_t& first, std::uint32_t& count) {
        const auto stop = start + length == end ? divideUp(end, unit) : (start + length) / unit;
        first = std::uint32_t(divideUp(start, unit));
        count = stop > first ? std::uint32_t(stop - first) : 0;
    };
    MacroblockArea area;
    inside(place.origin.x, size.width, level.width, block.width, area.firstColumn, area.columns);
    inside(place.origin.y, size.height, level.height, block.height, area.firstRow, area.rows);
    return area;
}

}  // namespace

void BlitContext::fillTexture(const BlitTexturePlace& destination, TLQSize size,
                              std::span<const std::uint8_t> texel) {
    if (texel.empty()) return;
    const auto& texture = *destination.texture.impl();
    size = sizeInside(texture, size);
    const std::uint64_t elementBytes = texelBytes(destination) * texture.params.sampleCount;
    if (texture.isTextureBuffer()) {
        return _commands.fillBuffer(memoryOf(destination) + destination.origin.x * elementBytes,
                                    size.width * elementBytes, texel);
    }
    const bool wide = texture.params.sampleCount == 2 && texelBytes(destination) == 16;
    const auto format =
        formatOf(destination, aliasOf(destination, BlitFormatAliasType::size), wide);
    const auto view = viewOf(destination, format);
    std::vector<std::uint8_t> whole(view.format.bytesPerElement());
    for (std::size_t i = 0; i < whole.size(); ++i) whole[i] = texel[i % texel.size()];
    const auto fill = [&](std::uint32_t x, std::uint32_t y, std::uint32_t width,
                          std::uint32_t height) {
        if (width == 0 || height == 0) return;
        for (std::uint64_t i = 0; i < size.depth; ++i) {
            _commands.fillTexture(
                {&destination.texture, view, std::uint32_t(destination.origin.z + i)}, whole,
                format, {width, height, x, y});
        }
    };
    const auto region = regionOf(texture, size);
    const auto [x, y] = elementsAt(destination);
    const auto area = macroblocksInside(destination, size);
    if (!area.any()) return fill(x, y, region.width, region.height);

    // Around the whole macroblocks, texel by texel.
    const auto block = texture.getMacroblockDimensions();
    const auto left = area.firstColumn * block.width, top = area.firstRow * block.height;
    const auto right = std::min(left + area.columns * block.width, x + region.width);
    const auto bottom = std::min(top + area.rows * block.height, y + region.height);
    fill(x, y, region.width, top - y);
    fill(x, bottom, region.width, y + region.height - bottom);
    fill(x, top, left - x, bottom - top);
    fill(right, top, x + region.width - right, bottom - top);
    const auto level = layoutLevel(destination);
    const auto clear = setupFastClearArguments(texture, level, 0, area, whole);
    for (std::uint64_t i = 0; i < size.depth; ++i) {
        const auto depthSlice = std::uint32_t(destination.origin.z + i);
        const auto headers = metadataRange(texture, placeInLayout(destination, depthSlice));
        _commands.clearMacroblocks(clear, area, memoryOf(destination, i),
                                   {&destination.texture, headers.start});
    }
}

void BlitContext::generateMipmaps(ZarnFenworFamilyTexture& texture) {
    constexpr std::uint64_t excluded[] = {550, 551, 624, 625, 626, 627, 650};
    const auto& impl = *texture.impl();
    if (impl.params.surface || !impl.format.canMakeMipmaps() ||
        std::count(std::begin(excluded), std::end(excluded), impl.params.pixelFormat) != 0) {
        return;
    }
    for (std::uint32_t level = 1; level < texture.mipmapLevelCount(); ++level) {
        for (std::uint32_t slice = 0; slice < impl.sliceCount(); ++slice) {
            const BlitTexturePlace to{texture, slice, level}, from{texture, slice, level - 1};
            // What is filtered must keep its meaning.
            BlitFormat format;
            format.pixelFormat = impl.params.pixelFormat;
            format.samples = impl.params.sampleCount;
            const auto toView = viewOf(to, format), fromView = viewOf(from, format);
            for (std::uint32_t i = 0; i < levelSize(to).depth; ++i) {
                _commands.scaleTexture({&texture, toView, i}, {&texture, fromView});
            }
        }
    }
}

}  // namespace Zarn
