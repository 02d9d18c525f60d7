/*
 * Copies a macroblock, whole or in part, between client rows and its compressed form. Where the
 * region covers enough of it, the codec works straight on the client's pixels; otherwise they pass
 * through a gapless buffer on the stack, and only the covered part of that is exchanged with the
 * client. A partial write decodes, overlays the new pixels and encodes again. With a lossy codec
 * it also copies the stored bytes beforehand, so that untouched subblocks that are over budget can
 * get their old form back.
 */
#include "driver/texture_access/macroblock_copy.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "driver/texture_access/macroblock_layout.h"

namespace Zarn {
namespace {

using HalvaneCompressionGen2::Codec;
using HalvaneCompressionGen2::Losses;
using HalvaneCompressionGen2::Macroblock;
using HalvaneCompressionGen2::SubblockOrderInfo;
using HalvaneCompressionGen2::SubblockSize;

// Boxes that only share an edge do not meet: x 0 to 8 and x 8 to 16 fail at 8 < 8. Sums instead of
// differences keep the unsigned values from wrapping below 0.
bool meet(const PixelBox& a, const PixelBox& b) {
    return a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height &&
           b.y < a.y + a.height;
}

void copyRows(std::uint8_t* to, std::size_t toPitch, const std::uint8_t* from,
              std::size_t fromPitch, std::size_t rowBytes, std::uint32_t rows) {
    for (std::uint32_t row = 0; row < rows; ++row) {
        std::memcpy(to + row * toPitch, from + row * fromPitch, rowBytes);
    }
}

}  // namespace

/// The pixels of a macroblock without gaps.
struct MacroblockCopier::Tile {
    // A pixel counts with all its samples. With 4 samples of 4 bytes a macroblock is 8 pixels
    // wide, so a pixel takes 16 bytes and a row 128.
    std::size_t pixelBytes, pitch;
    alignas(16) std::array<std::uint8_t, kLargestMacroblock> bytes;

    // Leaves `bytes` uninitialized; whoever uses the tile has to fill what the codec may skip.
    explicit Tile(const MacroblockCopier& copier)
        : pixelBytes(copier._pixelBytes), pitch(copier._width * copier._pixelBytes) {}

    void take(const MacroblockPart& part) {
        copyRows(at(part), pitch, part.client, part.clientPitch, part.covered.width * pixelBytes,
                 part.covered.height);
    }
    void give(const MacroblockPart& part) {
        copyRows(part.client, part.clientPitch, at(part), pitch, part.covered.width * pixelBytes,
                 part.covered.height);
    }

private:
    std::uint8_t* at(const MacroblockPart& part) {
        return bytes.data() + part.covered.y * pitch + part.covered.x * pixelBytes;
    }
};

/// What is stored of a macroblock under a footprint, which halves the largest ones.
struct MacroblockCopier::Stored {
    // A slot must not exceed 2048 bytes, nor the number of subblocks 32.
    std::array<std::uint8_t, kLargestMacroblock / 2> payloads;
    std::array<std::uint8_t, 32> headers;

    Stored(const std::uint8_t* storedPayloads, const std::uint8_t* storedHeaders,
           std::size_t slotBytes, std::size_t headerBytes) {
        std::memcpy(payloads.data(), storedPayloads, slotBytes);
        std::memcpy(headers.data(), storedHeaders, headerBytes);
    }
};

// The codec is kept by reference and must outlive the copier.
MacroblockCopier::MacroblockCopier(const MacroblockCoding& coding, const Codec& codec,
                                   eZarnTextureFormatComponentType type)
    : _codec(codec),
      _type(type),
      _order(SubblockOrderInfo::of(coding.order, coding.samples)),
      _subblock(SubblockSize::of(coding.samples)),
      _width(macroblockShape(coding.samples, coding.order).width()),
      _height(macroblockShape(coding.samples, coding.order).height()),
      _pixelBytes(coding.samples * codec.bytesPerSample) {}

void MacroblockCopier::read(const MacroblockPart& part) const {
    // Only at full size may the codec write to the client's memory; else it would run over pixels
    // outside the region.
    if (isFull(part)) {
        decode(part, part.client, part.clientPitch);
        return;
    }
    Tile tile(*this);
    if (_codec.lossy) tile.take(part);  // subblocks over budget leave the tile as it is
    // The rest of the tile holds no pixels after this, which does no harm as `give` copies the
    // covered ones alone.
    decode(part, tile.bytes.data(), tile.pitch, touchedBy(part));
    tile.give(part);
}

void MacroblockCopier::write(const MacroblockPart& part) const {
    // Nothing old has to survive, so nothing is decoded. At the edge of a level this also holds
    // for a part smaller than a macroblock.
    if (part.isWhole) {
        encode(part, part.client, part.clientPitch);
    } else if (_codec.lossy) {
        // Has to come before `merge`, which may write to the very memory it reads.
        const Stored before(part.payloads, part.headers, slotBytes(), _order.count);
        merge(part);
        keepUntouched(part, before);
    } else {
        merge(part);
    }
}

void MacroblockCopier::merge(const MacroblockPart& part) const {
    Tile tile(*this);
    // Decoding passes over subblocks that are not stored, yet their pixels are encoded again below
    // and need some defined value.
    if (_codec.lossy) tile.bytes.fill(0);
    decode(part, tile.bytes.data(), tile.pitch);
    // After decoding, which would otherwise put the old pixels over the new ones.
    tile.take(part);
    encode(part, tile.bytes.data(), tile.pitch);
}

void MacroblockCopier::encode(const MacroblockPart& part, std::uint8_t* pixels,
                              std::size_t pitch) const {
    const Macroblock one{pixels, part.newPayloads, part.newHeaders};
    // Pixels that stay as they were are not to become similar ones.
    const Losses losses{_codec.lossy ? touchedBy(part) : 0, _type};
    _codec.compressMacroblocks({&one, 1}, pitch, part.width, part.height, losses);
}

// Positions count in subblocks: if these are 8 x 4 pixels, column 1 and row 2 begin at x 8, y 8.
PixelBox MacroblockCopier::boxOf(unsigned subblock) const {
    const auto [column, row] = _order.kSubblockPositions[subblock];
    return {column * _subblock.width, row * _subblock.height, _subblock.width, _subblock.height};
}

// Bit i stands for subblock i. With subblocks of 8 x 4, a region of 8 x 4 pixels at x 4, y 2
// touches columns 0 and 1 in rows 0 and 1, so four bits are set.
std::uint32_t MacroblockCopier::touchedBy(const MacroblockPart& part) const {
    std::uint32_t touched = 0;
    for (unsigned i = 0; i < _order.count; ++i) {
        if (meet(boxOf(i), part.covered)) touched |= 1u << i;
    }
    return touched;
}

void MacroblockCopier::decode(const MacroblockPart& part, std::uint8_t* pixels, std::size_t pitch,
                              std::uint32_t subblocks) const {
    const Macroblock one{pixels, part.payloads, part.headers};
    _codec.decompressSubblocks(one, pitch, subblocks);
}

/// A subblock that the region does not touch is not lost by a merge. When it is over budget, be it
/// from before or only now, it gets back the form in which it was stored.
void MacroblockCopier::keepUntouched(const MacroblockPart& part, const Stored& before) const {
    // A copy once more, because the loop below writes to the memory that these bytes come from.
    const Stored after(part.newPayloads, part.newHeaders, slotBytes(), _order.count);
    const auto isLost = [&](unsigned i) {
        return after.headers[i] != 0 && !meet(boxOf(i), part.covered) &&
               (_codec.isOverBudget(before.headers[i]) || _codec.isOverBudget(after.headers[i]));
    };
    unsigned lost = 0;
    for (unsigned i = 0; i < _order.count; ++i) lost += isLost(i);
    if (lost == 0) return;

    // Payloads lie one behind the other in the order of the subblocks. One that changes its size
    // moves all that follow, so they are all written anew, with separate positions in the old
    // bytes, the merged bytes and the output.
    const std::uint8_t *stored = before.payloads.data(), *end = stored + slotBytes();
    const std::uint8_t* merged = after.payloads.data();
    std::uint8_t* payload = part.newPayloads;
    for (unsigned i = 0; i < _order.count; ++i) {
        // Only decoding tells what a damaged subblock takes.
        alignas(16) std::uint8_t pixels[kLargestMacroblock / 8];
        // If the size that the stored header asks for reaches beyond the snapshot, header 0 takes
        // its place, both for decoding and for what is written back.
        const bool fits = _codec.payloadBytes(before.headers[i]) <= std::size_t(end - stored);
        const std::uint8_t header = fits ? before.headers[i] : 0;
        const std::size_t storedBytes =
            _codec.decompressSubblock(pixels, _subblock.width * _pixelBytes, stored, header);
        const std::size_t mergedBytes = _codec.payloadBytes(after.headers[i]);

        // The slot has room for one budget per subblock; an old form that takes more could push
        // later ones out of it.
        const bool keep = isLost(i) && storedBytes <= _codec.budget;
        part.newHeaders[i] = keep ? header : after.headers[i];
        const std::size_t bytes = keep ? storedBytes : mergedBytes;
        std::memcpy(payload, keep ? stored : merged, bytes);
        payload += bytes;
        // Both inputs move on, whichever was taken. If subblock 0 has 20 old and 24 merged bytes
        // and is not lost, subblock 1 is written at 24, from 20 in the old bytes or 24 in the
        // merged ones.
        stored += storedBytes;
        merged += mergedBytes;
    }
}

}  // namespace Zarn
