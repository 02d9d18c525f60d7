/*
 * Splits copies between buffers and textures into pieces that `_commands` can launch, and picks
 * for each the way that its formats, sizes and memory allow. Rows and images pass through
 * `copyRows`, pairs of images through `copyPlane`, and both end in blits through views that are
 * made for the moment. Pairs that no common format serves become detours through a bounce buffer:
 * they collect in `_detours` and run only in `finishDetours`, so whoever calls `copyPlane` has to
 * call that afterwards. Whole textures go level by level, as texels where the destination is apart
 * from all that is still to be read, else mostly as plain memory in an order that allows overlap.
 */
#include "driver/blit/blit_context.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "driver/blit/dependent_blits.h"
#include "driver/common/bits.h"
#include "driver/resources/textures/compression_metadata.h"
#include "driver/resources/textures/fenwor_texture.h"

namespace Zarn {
namespace {

TLQSize smaller(const TLQSize& a, const TLQSize& b) {
    return {std::min(a.width, b.width), std::min(a.height, b.height), std::min(a.depth, b.depth)};
}

/// Programs count the distance of rows in texels of the format. One that stands for several samples
/// may be too large for that.
BlitFormat formatForRows(const BlitTexturePlace& place, std::uint64_t bytesPerRow) {
    using enum BlitFormatAliasType;
    const bool isPacked = place.texture.pixelFormat() == TLQPixelFormatDepth24Stencil8;
    const auto format = formatOf(place, aliasOf(place, isPacked ? layout : size));
    const bool joinsSamples = place.impl().params.sampleCount > format.samples;
    // With texels of 16 bytes that join 4 samples, rows 24 bytes apart are one and a half texels,
    // so the format of the layout is taken instead. A format that joins no samples stays even when
    // it does not fit; `copyRows` then goes row by row.
    const bool fits = bytesPerRow % (place.texelBytes() / format.samples) == 0;
    return fits || !joinsSamples ? format : formatOf(place, layout);
}

// ---- Textures for the moment

/// Rows of a buffer that the GPU can read and write as a texture. That is faster.
bool canBeTexture(const BlitBuffer& buffer, std::uint64_t offset, const BlitRegion& region,
                  std::uint64_t pixelFormat) {
    constexpr std::uint32_t alignment = 16, tooLarge = 16384;
    // The sum is what has to be aligned, so an image at an odd offset can still qualify if the
    // start of the buffer makes up for it.
    return buffer.bytesPerRow % alignment == 0 &&
           (buffer.start.address + offset) % alignment == 0 && region.width < tooLarge &&
           region.height < tooLarge && pixelFormat != TLQPixelFormatDepth24Stencil8;
}

/// None when the GPU cannot name such rows.
std::optional<Texture> textureOver(const BlitBuffer& buffer, std::uint64_t offset,
                                   const BlitRegion& region, const BlitFormat& format,
                                   std::uint64_t pixelFormat) {
    if (!canBeTexture(buffer, offset, region, pixelFormat)) return std::nullopt;
    auto texture = linearTexture(buffer.start.address + offset, buffer.bytesPerRow,
                                 format.pixelFormat, region.width, region.height);
    // Rows that pass the test can still give a texture that is not valid, so callers need their
    // other way in both cases.
    return texture.isValid() ? std::optional(std::move(texture)) : std::nullopt;
}

}  // namespace

// ---- Buffers

/// Pieces never overwrite what a later one still reads. Near copies go through other memory.
void BlitContext::copyBufferToBuffer(const BlitMemory& destination, const BlitMemory& source,
                                     std::uint64_t size) {
    const auto to = destination.address, from = source.address;
    if (to == from || size == 0) return;
    // Ranges that merely touch count as apart: 100 bytes from 0 to 100 take this way.
    if (from >= to + size || to >= from + size) {
        return _commands.copyBuffer(destination, source, size);
    }
    constexpr std::uint64_t aligned = 16;
    const auto distance = to > from ? to - from : from - to;
    const bool direct = distance >= BlitCommands::bounceBytes;
    // A piece no longer than the distance cannot overlap its own destination. At a distance of
    // 40010, pieces have 40000 bytes. Anything nearer than 32768 would make many small pieces, so
    // it goes through the bounce buffer, a full buffer at a time.
    const auto piece = direct ? distance / aligned * aligned : BlitCommands::bounceBytes;
    // The lowest bit that is set in the distance, at most 16. Where the destination is aligned to
    // it, so is the source: a distance of 40004 gives 4. Through the bounce buffer, just the
    // destination is aligned, to 16.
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
    // A copy to higher addresses begins with its last piece, one to lower addresses with its
    // first. Otherwise a piece would overwrite the source of one that comes later.
    if (to > from) std::reverse(pieces.begin(), pieces.end());

    for (const auto& [offset, length] : pieces) {
        // Each piece may write what the one before has read, and not all commands order buffer
        // copies by themselves. The first has nothing to wait for.
        if (offset != pieces.front().start) _commands.order();
        if (direct) {
            _commands.copyBuffer(destination + offset, source + offset, length);
        } else {
            // The same memory each time, as no more than the usual size is asked for. The two
            // copies and the next piece wait for each other because the commands track memory of
            // the driver's own.
            const auto bounce = _commands.bounceBuffer();
            _commands.copyBuffer(bounce, source + offset, length);
            _commands.copyBuffer(destination + offset, bounce, length);
        }
    }
}

// ---- Between buffers and textures

void BlitContext::copyElement(const BlitElement& destination, const BlitElement& source,
                              std::uint64_t elementBytes) {
    // In a page, `memory` is an entry of the page table and not the address of the element, so
    // such an element cannot be copied like a buffer.
    if (!destination.isInPage && !source.isInPage) {
        return copyBufferToBuffer(destination.memory, source.memory, elementBytes);
    }
    _commands.copyPackedElement(destination, source, std::uint32_t(elementBytes));
}

void BlitContext::copyBufferToTexture(const BlitTexturePlace& destination, TLQSize size,
                                      const BlitBuffer& source) {
    copyRows(destination, size, source, true);
}

void BlitContext::copyTextureToBuffer(const BlitBuffer& destination, const BlitTexturePlace& source,
                                      TLQSize size) {
    copyRows(source, size, destination, false);
}

// Both directions share the choice of the way: plain memory for texture buffers, single elements
// for levels that no view shows, rows one by one where their distance does not fit the format, and
// whole images for the rest. `toTexture` says which side is written.
void BlitContext::copyRows(const BlitTexturePlace& place, TLQSize size, const BlitBuffer& buffer,
                           bool toTexture) {
    const auto& texture = place.impl();
    // The size is cut to the texture first, and all loops below count on that.
    size = sizeInside(texture, size);
    const auto texelBytes = place.texelBytes();
    const auto copy = [&](const BlitElement& element, const BlitMemory& memory,
                          std::uint64_t bytes) {
        toTexture ? copyElement(element, {memory}, bytes) : copyElement({memory}, element, bytes);
    };
    if (texture.isTextureBuffer()) {
        // One run of memory: only x and the width matter, and the distances of the buffer's rows
        // and images are not used.
        return copy({place.memory() + place.origin.x * texelBytes}, buffer.start,
                    size.width * texelBytes);
    }
    if (!blitTextureViewAllowed(texture, place.level)) {
        // Such a level has one element in each image, so neither rows nor width are needed, and
        // the elements lie `bytesPerImage` apart in the buffer.
        for (std::uint64_t i = 0; i < size.depth; ++i) {
            copy(place.element(i), buffer.start + i * buffer.bytesPerImage, texelBytes);
        }
        return;
    }

    const auto format = formatForRows(place, buffer.bytesPerRow);
    const bool areWhole = buffer.bytesPerRow % (texelBytes / format.samples) == 0;
    // A single row of blocks has no distance to the next, so it can be copied at once even if
    // `bytesPerRow` does not fit. This also ends the recursion: `copyRowByRow` comes back here
    // with at most one row of blocks.
    if (!areWhole && size.height > texture.format.blockHeight) {
        return copyRowByRow(place, size, buffer, toTexture);
    }
    copyImages(place, size, buffer, toTexture, format);
}

void BlitContext::copyRowByRow(const BlitTexturePlace& place, const TLQSize& size,
                               const BlitBuffer& buffer, bool toTexture) {
    const std::uint64_t rowHeight = place.impl().format.blockHeight;
    for (std::uint64_t i = 0; i < size.depth; ++i) {
        auto row = place;
        row.origin.z += i;
        auto memory = buffer.start + i * buffer.bytesPerImage;
        // Steps by blocks, since a row of the buffer holds a row of blocks. With blocks 4 high and
        // a height of 10, y is 0, 4 and 8, and the last row is 2 high.
        for (std::uint64_t y = 0; y < size.height; y += rowHeight) {
            row.origin.y = place.origin.y + y;
            // Depth is 1 and the images are already stepped through above, so the buffer needs no
            // distance between images.
            copyRows(row, {size.width, std::min(rowHeight, size.height - y), 1},
                     {memory, buffer.bytesPerRow}, toTexture);
            memory = memory + buffer.bytesPerRow;
        }
    }
}

// One blit for each image in the depth, all with the same view. Blits point to the view and to the
// texture over the rows, which end with this call and with the iteration, so the commands must not
// keep those pointers once `blit` returns.
void BlitContext::copyImages(const BlitTexturePlace& place, const TLQSize& size,
                             const BlitBuffer& buffer, bool toTexture, const BlitFormat& format) {
    const auto& texture = place.impl();
    const auto texelBytes = place.texelBytes();
    const auto view = viewOf(place, format);
    const auto [x, y] = elementsAt(place);
    for (std::uint64_t i = 0; i < size.depth; ++i) {
        const auto offset = i * buffer.bytesPerImage;
        Blit blit{.region = regionOf(texture, size), .format = format};
        BlitImage image{&place.texture, &view, std::uint32_t(place.origin.z + i)}, other;
        // A format with several samples cannot be read by the blit below, so each image takes its
        // own way out and the rest of the loop is skipped.
        if (format.samples > 1 && !toTexture) {
            blit.region.sourceX = x;
            blit.region.sourceY = y;
            copySamplesToBuffer({buffer.start + offset, buffer.bytesPerRow}, image, blit.region,
                                format, texelBytes);
            continue;
        }
        // Rows written into a multisampled texture take a render pass, which a count above 1 asks
        // for. Towards the buffer, the format has one sample here, however many it joins.
        blit.samples = toTexture ? texture.params.sampleCount : 1;
        const auto rows = format.samples == 1 ? textureOver(buffer, offset, blit.region, format,
                                                            texture.params.pixelFormat)
                                              : std::optional<Texture>();
        // Without such a texture, `other` stays empty, and an empty side of a blit means `rows`.
        if (rows) {
            other = {buffer.start.resource, &*rows};
        } else {
            blit.rows = {buffer.start + offset, texelBytes, buffer.bytesPerRow};
        }
        if (toTexture) {
            blit.region.destinationX = x;
            blit.region.destinationY = y;
        } else {
            blit.region.sourceX = x;
            blit.region.sourceY = y;
            // Up to here `image` is the texture and `other` the buffer. The swap makes the texture
            // the source.
            std::swap(image, other);
        }
        blit.destination = image;
        blit.source = other;
        _commands.blit(blit);
    }
}

/// Only render passes read several samples, and they write textures: of the buffer's rows, with a
/// pixel for each sample. Rows that cannot be one are written by vertices.
void BlitContext::copySamplesToBuffer(const BlitBuffer& destination, const BlitImage& source,
                                      const BlitRegion& region, const BlitFormat& format,
                                      std::uint32_t texelBytes) {
    Blit blit{.source = source,
              .region = region,
              .format = format,
              .rows = {destination.start, texelBytes, destination.bytesPerRow},
              .samples = format.samples};
    auto samples = region;
    // Each sample becomes a pixel: 100 texels with 4 samples are 400 pixels wide. The widened
    // region has to stay below the limit of `canBeTexture`, while the place in the source is still
    // counted in texels.
    samples.width *= format.samples;
    const auto rows = textureOver(destination, 0, samples, format, format.pixelFormat);
    if (rows) {
        // With a destination, the blit writes pixels and takes the widened region. Without one, it
        // keeps the region in texels and writes `rows`.
        blit.destination = {destination.start.resource, &*rows};
        blit.region = samples;
    }
    _commands.blit(blit);
}

// ---- Between textures

namespace {

/// The one that keeps more serves both.
BlitFormatAliasType aliasForCopy(const BlitTexturePlace& destination,
                                 const BlitTexturePlace& source) {
    constexpr auto least = BlitFormatAliasType::size;
    // Relies on the order of the enumerators: `size` keeps the least, and greater ones keep more.
    return std::max(aliasOf(destination, least), aliasOf(source, least));
}

/// All numbers of 32 bits are, whatever they are shown as.
bool areStoredAlike(const BlitFormat& a, const BlitFormat& b) {
    const auto isNumber = [](const BlitFormat& format) {
        return format.pixelFormat == TLQPixelFormatR32UI ||
               format.pixelFormat == TLQPixelFormatR32F;
    };
    return a.pixelFormat == b.pixelFormat || (isNumber(a) && isNumber(b));
}

/// Textures with depth and stencil have the stencil in their second plane, those that show the
/// stencil alone in their only one.
struct Planes {
    std::uint32_t count, destination = 0, source = 0;

    // Copying depth with stencil to a texture that shows the stencil alone gives a count of 1,
    // `source` 1 and `destination` 0: plane 1 is read and plane 0 written. Between two textures of
    // the same kind, both offsets are 0 and planes pair up by number.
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

// Compares the bytes of each pair of planes, the blocks and the samples, but not the pixel
// formats, which may differ. A plane of 0 bytes makes the answer false even if both sides have it.
bool haveEqualTexels(const Texture& destination, const Texture& source) {
    const auto &to = destination.format, &from = source.format;
    const Planes planes(destination, source);
    for (std::uint32_t plane = 0; plane < planes.count; ++plane) {
        const auto bytes = to.planeBytesPerElement[plane + planes.destination];
        if (bytes == 0 || bytes != from.planeBytesPerElement[plane + planes.source]) return false;
    }
    return to.blockWidth == from.blockWidth && to.blockHeight == from.blockHeight &&
           destination.params.sampleCount == source.params.sampleCount;
}

/// The only element of a level that no view shows is memory. The other side may have more of them.
void BlitContext::copySingleElement(const BlitTexturePlace& destination,
                                    const BlitTexturePlace& source, const TLQSize& size) {
    const bool toMemory = !blitTextureViewAllowed(destination.impl(), destination.level);
    const bool fromMemory = !blitTextureViewAllowed(source.impl(), source.level);
    const std::uint64_t elementBytes = source.texelBytes();
    if (toMemory && fromMemory) {
        return copyElement(destination.element(), source.element(), elementBytes);
    }
    const auto element = toMemory ? destination.element() : source.element();
    // An element outside a page serves as a buffer of one row itself. One in a page has no such
    // address, so it goes through the bounce buffer.
    const auto memory = element.isInPage ? _commands.bounceBuffer() : element.memory;
    const BlitBuffer row{memory, elementBytes, elementBytes};
    if (toMemory) {
        copyTextureToBuffer(row, source, size);
        // The texel has to be in the bounce buffer before the element is written from it; in the
        // other direction, the element is fetched first.
        if (element.isInPage) copyElement(element, {memory}, elementBytes);
    } else {
        if (element.isInPage) copyElement({memory}, element, elementBytes);
        copyBufferToTexture(destination, size, row);
    }
}

/// Pieces have whole macroblocks, and rows that the GPU reads as a texture.
void BlitContext::addDetour(const BlitTexturePlace& destination, const BlitTexturePlace& source,
                            const TLQSize& size) {
    constexpr std::uint64_t samplesInRow = 8192, bytesForAColumn = 1024, rowAlignment = 16;
    const std::uint64_t samples = source.impl().params.sampleCount, blockRows = 32 / samples;
    const auto columns =
        std::min({size.width, samplesInRow / samples, _mostDetourBytes / bytesForAColumn});
    const auto rowBytes = roundUp(columns * source.texelBytes(), rowAlignment);
    // Rounded down to whole blocks, 32 rows for one sample and 8 for four, except where the image
    // itself is lower. It must not become 0, or the loop over y would not end.
    const auto rows = std::min(size.height, _mostDetourBytes / rowBytes / blockRows * blockRows);
    for (std::uint64_t z = 0; z < size.depth; ++z) {
        for (std::uint64_t y = 0; y < size.height; y += rows) {
            for (std::uint64_t x = 0; x < size.width; x += columns) {
                const auto at = [&](BlitTexturePlace place) {
                    place.origin = {place.origin.x + x, place.origin.y + y, place.origin.z + z};
                    return place;
                };
                // A piece that no longer fits sends off those before it, which sets `_detourBytes`
                // back to 0, so the offset below is read after this call.
                if (_detourBytes + rows * rowBytes > _mostDetourBytes) finishDetours();
                _detours.push_back(
                    {at(destination),
                     at(source),
                     {std::min(columns, size.width - x), std::min(rows, size.height - y), 1},
                     _detourBytes,
                     rowBytes});
                // Pieces at the edge take the room of full ones, which keeps the sum simple.
                _detourBytes += rows * rowBytes;
            }
        }
    }
}

/// All pieces leave before the first arrives, so that they wait for each other just once. Without
/// memory for so many, they go on as smaller ones.
void BlitContext::finishDetours() {
    if (_detours.empty()) return;
    const auto memory = _commands.bounceBuffer(_detourBytes);
    // The list is emptied before anything else, since `addDetour` below fills it again and may
    // itself come back here.
    const auto detours = std::exchange(_detours, {});
    _detourBytes = 0;
    if (!memory.resource) {
        // From now on, pieces fit into the usual bounce buffer, which is there even when larger
        // ones are not. So the call below does not end up here again.
        _mostDetourBytes = BlitCommands::bounceBytes;
        for (const auto& detour : detours) {
            addDetour(detour.destination, detour.source, detour.size);
        }
        return finishDetours();
    }
    // Each piece has its own offset, so these copies share no bounce memory, and neither do those
    // of the second loop.
    for (const auto& [destination, source, size, offset, rowBytes] : detours) {
        copyTextureToBuffer({memory + offset, rowBytes}, source, size);
    }
    for (const auto& [destination, source, size, offset, rowBytes] : detours) {
        copyBufferToTexture(destination, size, {memory + offset, rowBytes});
    }
}

namespace {

/// Inside one texture, nothing is overwritten before it is read: what moves to higher numbers
/// begins with the last.
template <class Visit>
void eachInOrder(std::uint32_t count, bool movesUp, Visit&& visit) {
    // With a count of 3, the order is 2, 1, 0 when moving up, else 0, 1, 2.
    for (std::uint32_t i = 0; i < count; ++i) visit(movesUp ? count - 1 - i : i);
}

}  // namespace

// Copies one plane in both textures, image by image. It may merely queue the work as detours, so
// it is not complete until `finishDetours` has run.
void BlitContext::copyPlane(const BlitTexturePlace& destination, const BlitTexturePlace& source,
                            TLQSize size) {
    const auto &to = destination.impl(), &from = source.impl();
    // Cut to both textures, so the smaller side decides.
    size = sizeInside(to, sizeInside(from, size));
    // Texture buffers are one row of memory.
    if (from.isTextureBuffer()) {
        const auto row = size.width * source.texelBytes();
        // The row is also the distance to the next image, though there is just one row to copy.
        const BlitBuffer memory{source.memory() + source.origin.x * source.texelBytes(), row, row};
        return copyBufferToTexture(destination, size, memory);
    }
    if (to.isTextureBuffer()) {
        const auto row = size.width * destination.texelBytes();
        const BlitBuffer memory{
            destination.memory() + destination.origin.x * destination.texelBytes(), row, row};
        return copyTextureToBuffer(memory, source, size);
    }
    const auto images = std::uint32_t(size.depth);
    // Inside one volume, images that move to higher z begin with the last.
    const bool movesUp = destination.origin.z > source.origin.z;
    if (!blitTextureViewAllowed(from, source.level) ||
        !blitTextureViewAllowed(to, destination.level)) {
        return eachInOrder(images, movesUp, [&](std::uint32_t image) {
            auto written = destination, read = source;
            written.origin.z += image;
            read.origin.z += image;
            copySingleElement(written, read, {size.width, size.height, 1});
        });
    }
    // Both sides are shown in one format.
    const auto alias = aliasForCopy(destination, source);
    const auto toFormat = formatOf(destination, alias), fromFormat = formatOf(source, alias);
    const bool needBoth = destination.needsItsChannels() && source.needsItsChannels();
    // Each side insists on its own channels and the two are stored differently, so no single view
    // format serves both. In a buffer, each side can use its own format.
    if (needBoth && !areStoredAlike(toFormat, fromFormat)) {
        return addDetour(destination, source, size);
    }
    // Video in rows takes texels of any format, and has none of its own.
    const bool takesSource = source.needsItsChannels() || toFormat.kernelCode == 0;
    const auto& format = takesSource ? fromFormat : toFormat;
    auto region = regionOf(to, size);
    const auto toElements = elementsAt(destination), fromElements = elementsAt(source);
    region.destinationX = toElements.x;
    region.destinationY = toElements.y;
    region.sourceX = fromElements.x;
    region.sourceY = fromElements.y;
    const auto toView = viewOf(destination, format), fromView = viewOf(source, format);
    Blit blit{.destination = {&destination.texture, &toView},
              .source = {&source.texture, &fromView},
              .region = region,
              .format = format,
              .samples = to.params.sampleCount};
    eachInOrder(images, movesUp, [&](std::uint32_t image) {
        // Just the slices change from blit to blit; views, region and format are the same for all
        // images.
        blit.destination.slice = std::uint32_t(destination.origin.z) + image;
        blit.source.slice = std::uint32_t(source.origin.z) + image;
        _commands.blit(blit);
    });
}

void BlitContext::copyTextureRegion(const BlitTexturePlace& destination,
                                    const BlitTexturePlace& source, TLQSize size) {
    const Planes planes(destination.impl(), source.impl());
    auto to = destination, from = source;
    for (std::uint32_t plane = 0; plane < planes.count; ++plane) {
        to.plane = plane + planes.destination;
        from.plane = plane + planes.source;
        copyPlane(to, from, size);
    }
    // Pieces of all planes may still be queued, and the copy is not done without them.
    finishDetours();
}

namespace {

/// Whole levels of two textures, each with the one that it becomes.
class LevelPairs {
public:
    LevelPairs(const BlitTexturePlace& destination, const BlitTexturePlace& source,
               std::uint32_t slices, std::uint32_t levels)
        : _destination(destination), _source(source), _slices(slices), _levels(levels) {}

    template <class Visit>
    void each(Visit&& visit) const {
        const Planes planes(_destination.impl(), _source.impl());
        const auto count = _slices * _levels;
        for (std::uint32_t plane = 0; plane < planes.count; ++plane) {
            const auto to = plane + planes.destination, from = plane + planes.source;
            // Pairs compare the address first, and the level only where the addresses are equal.
            // So two views of one texture that begin at different slices or levels still give the
            // right direction.
            const bool movesUp = inTexture(_destination, to) > inTexture(_source, from);
            eachInOrder(count, movesUp, [&](std::uint32_t number) {
                visit(at(_destination, number, to), at(_source, number, from));
            });
        }
    }

private:
    /// Slice and level in an order that all views of a texture share, whichever they begin with.
    static std::pair<std::uint64_t, std::uint32_t> inTexture(const BlitTexturePlace& place,
                                                             std::uint32_t plane) {
        return {place.impl().getGPUVirtualAddress(place.slice, 0, 0, plane), place.layoutLevel()};
    }
    BlitTexturePlace at(const BlitTexturePlace& first, std::uint32_t number,
                        std::uint32_t plane) const {
        // Numbers run through all levels of a slice before the next slice: with 4 levels, number 6
        // is the second slice and its third level. Origins are zero, as whole levels are meant.
        return {first.texture,
                first.slice + number / _levels,
                first.level + number % _levels,
                {},
                plane};
    }

    // References, so both places have to outlive the pairs.
    const BlitTexturePlace &_destination, &_source;
    const std::uint32_t _slices, _levels;
};

/// Everything that a copy of them reads.
AddressSet memoryReadOf(const LevelPairs& pairs) {
    AddressSet read;
    pairs.each([&](const BlitTexturePlace&, const BlitTexturePlace& source) {
        // Takes the full depth of the source, even if the destination is shallower. That can only
        // send more images the way of plain memory.
        for (std::uint32_t i = 0; i < source.levelSize().depth; ++i) {
            read.add(levelRange(source.impl(), source.inLayout(i)));
            read.add(metadataRange(source.impl(), source.inLayout(i)));
        }
    });
    return read;
}

/// Whether an image takes the same room in both textures, so that it can move as memory. Rows move
/// one by one, however far apart they lie.
bool haveEqualRoom(const Texture& to, const TexturePlace& written, const Texture& from,
                   const TexturePlace& read) {
    // One side is enough, because `copyTextureToTexture` has already sent textures of different
    // order another way.
    const bool areRows = to.layout.order == ZarnHardwareTextureMemoryOrder::linear;
    return to.levelSize(written.level) == from.levelSize(read.level) &&
           (areRows || levelRange(to, written).length == levelRange(from, read).length) &&
           metadataRange(to, written).length == metadataRange(from, read).length;
}

/// Whether levels have the same place and code in both textures.
bool lieAlike(const BlitTexturePlace& destination, const BlitTexturePlace& source) {
    // Compressed data means the same elsewhere only if all that shapes its layout is equal, down
    // to the stored format and the number of compressed levels.
    const auto &to = destination.impl(), &from = source.impl();
    const auto &a = to.params, &b = from.params;
    return to.layout.order == ZarnHardwareTextureMemoryOrder::tiled &&
           destination.layoutLevel() == source.layoutLevel() && a.width == b.width &&
           a.height == b.height && a.sampleCount == b.sampleCount &&
           a.pixelFormat == b.pixelFormat && to.storedFormat() == from.storedFormat() &&
           to.compressedLevelCount() == from.compressedLevelCount() &&
           a.compression == b.compression;
}

struct Move {
    std::uint64_t destination, source, size;

    bool isFollowedBy(const Move& next) const {
        // Both sides have to go on without a gap. If just one does, a joined move would copy the
        // wrong bytes.
        return next.destination == destination + size && next.source == source + size;
    }
};

/// One image of a level as memory. Between the rows of linear textures, something else may lie.
void addMoves(std::vector<Move>& moves, const BlitTexturePlace& destination,
              const BlitTexturePlace& source, std::uint32_t image) {
    const auto &to = destination.impl(), &from = source.impl();
    const auto toPlace = destination.inLayout(image), fromPlace = source.inLayout(image);
    const auto written = levelRange(to, toPlace).start;
    const auto data = levelRange(from, fromPlace);
    if (to.layout.order == ZarnHardwareTextureMemoryOrder::linear) {
        // Counted in elements, so a compressed texture gives one move for each row of blocks. Each
        // side steps by its own stride, and just the bytes of the texels are moved.
        const auto rows = regionOf(from, source.levelSize());
        for (std::uint64_t y = 0; y < rows.height; ++y) {
            moves.push_back({written + y * to.getStride(View::gpu, Units::bytes, destination.plane),
                             data.start + y * from.getStride(View::gpu, Units::bytes, source.plane),
                             std::uint64_t(rows.width) * source.texelBytes()});
        }
        return;
    }
    moves.push_back({written, data.start, data.length});
    const auto metadata = metadataRange(to, toPlace);
    // Metadata lies apart from the data and needs a move of its own. A length of 0 means that the
    // image has none.
    if (metadata.length != 0) {
        moves.push_back({metadata.start, metadataRange(from, fromPlace).start, metadata.length});
    }
}

/// In the order of their destinations. Levels and slices that follow each other move as one.
void joinMoves(std::vector<Move>& moves) {
    std::ranges::sort(moves, {}, &Move::destination);
    std::size_t count = 0;
    for (const auto& move : moves) {
        if (count != 0 && moves[count - 1].isFollowedBy(move)) {
            moves[count - 1].size += move.size;
        } else {
            // Writes into the same vector. `count` is never ahead of the move being read, so
            // nothing unread is lost. Moves of 64 bytes from 1000 to 0 and from 1064 to 64 become
            // one of 128 bytes.
            moves[count++] = move;
        }
    }
    moves.resize(count);
}

}  // namespace

void BlitContext::copyTextureToTexture(const BlitTexturePlace& destination,
                                       const BlitTexturePlace& source, std::uint32_t slices,
                                       std::uint32_t levels) {
    const auto &to = destination.impl(), &from = source.impl();
    const LevelPairs pairs(destination, source, slices, levels);
    // Plain memory needs the same order on both sides, and sparse textures have pages in between,
    // so these go as texels throughout.
    if (to.isSparse() || from.isSparse() || to.layout.order != from.layout.order) {
        pairs.each([&](const BlitTexturePlace& a, const BlitTexturePlace& b) {
            copyPlane(a, b, smaller(a.levelSize(), b.levelSize()));
        });
        return finishDetours();
    }

    // Both may show the same memory. What would overwrite something still to be read moves as
    // memory, in an order that allows it.
    const auto read = memoryReadOf(pairs);
    const bool movesCompressed = _commands.movesCompressedLevels() && lieAlike(destination, source);
    std::vector<Move> moves;
    pairs.each([&](BlitTexturePlace a, BlitTexturePlace b) {
        const auto depth = smaller(a.levelSize(), b.levelSize()).depth;
        for (std::uint32_t i = 0; i < depth; ++i) {
            const auto aPlace = a.inLayout(i), bPlace = b.inLayout(i);
            const auto written = levelRange(to, aPlace), metadata = metadataRange(to, aPlace);
            const bool isApart = !read.overlaps(written) && !read.overlaps(metadata);
            // An image goes as texels if nothing reads the memory it writes, unless compressed
            // levels can move as they are. Images that take different room go as texels in any
            // case, since memory cannot be moved between them.
            const bool isCopied = isApart && !(movesCompressed && metadata.length != 0);
            if (isCopied || !haveEqualRoom(to, aPlace, from, bPlace)) {
                a.origin.z = b.origin.z = i;
                auto size = smaller(a.levelSize(), b.levelSize());
                // Images go one by one, as each in the depth of a volume makes this choice for
                // itself.
                size.depth = 1;
                copyPlane(a, b, size);
                continue;
            }
            addMoves(moves, a, b, i);
        }
    });
    // Copies of texels, including queued ones, come before all moves: a move may overwrite what
    // they read.
    finishDetours();
    joinMoves(moves);
    // Rows that lie closer together in one texture may move in both directions.
    const auto down = std::stable_partition(moves.begin(), moves.end(), [](const Move& move) {
        // Stable, so both groups stay sorted by destination. Moves to higher addresses come first
        // and are then reversed to begin with the highest; the others go on from the lowest.
        return move.destination > move.source;
    });
    std::reverse(moves.begin(), down);
    for (const auto& move : moves) {
        // A single move may still overlap itself, which `copyBufferToBuffer` resolves by cutting
        // it into pieces.
        copyBufferToBuffer({&destination.texture, move.destination}, {&source.texture, move.source},
                           move.size);
    }
}

bool BlitContext::copyTexture(ZarnFenworFamilyTexture& destination,
                              ZarnFenworFamilyTexture& source) {
    const auto &to = *destination.impl(), &from = *source.impl();
    const auto sizeOf = [](const Texture& texture) {
        return texture.levelSize(texture.params.baseLevel);
    };
    // The larger texture has more levels in front.
    const auto firstLevel = [](Texture::Size larger, const Texture::Size& size) {
        std::uint32_t level = 0;
        // Halves until no side is larger. From 256 by 256 to 64 by 64 takes two steps, so level 2
        // is the first that fits. Sides need not match exactly, as later steps cut to the smaller
        // level.
        while (larger.width > size.width || larger.height > size.height ||
               larger.depth > size.depth) {
            larger = {larger.width / 2, larger.height / 2, larger.depth / 2};
            ++level;
        }
        return level;
    };
    const auto toSize = sizeOf(to), fromSize = sizeOf(from);
    // One larger side is enough. At most one texture skips levels, and with equal sizes neither
    // does.
    const bool sourceIsLarger = fromSize.width > toSize.width || fromSize.height > toSize.height ||
                                fromSize.depth > toSize.depth;
    const auto toLevel = sourceIsLarger ? 0 : firstLevel(toSize, fromSize);
    const auto fromLevel = sourceIsLarger ? firstLevel(fromSize, toSize) : 0;
    const auto toLevels = destination.mipmapLevelCount(), fromLevels = source.mipmapLevelCount();
    // A texture without a level small enough has nothing to copy, and false is returned before any
    // command is made.
    if (toLevel >= toLevels || fromLevel >= fromLevels) return false;
    copyTextureToTexture({destination, 0, toLevel}, {source, 0, fromLevel},
                         std::min(to.sliceCount(), from.sliceCount()),
                         std::uint32_t(std::min(toLevels - toLevel, fromLevels - fromLevel)));
    return true;
}

}  // namespace Zarn
