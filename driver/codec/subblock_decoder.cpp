/*
 * Decodes one subblock's payload by itself and returns its size in bytes, or 0 if the stream
 * contradicts itself. The header and the leading fields of the stream are read into one
 * CodedChannel per channel, and the stream length they imply is compared with the size in the
 * header before a residual is read. Only then does `rebuild` turn base, prediction and residuals
 * into samples. Each return of 0 comes before the planes are first written, so a failed call
 * leaves them as they were.
 */
#include <algorithm>

#include "driver/codec/bit_stream.h"
#include "driver/codec/subblock_coder.h"

namespace Zarn::HalvaneCompressionGen2 {

namespace {

// Zero bits are handled apart because a shift by 32 is undefined. Bits above the field drop out: 6
// in 3 bits becomes -2.
std::uint32_t signExtend(std::uint32_t value, unsigned bits) {
    return bits == 0 ? 0 : std::uint32_t(std::int32_t(value << (32 - bits)) >> (32 - bits));
}

struct CodedChannel {
    unsigned type = 0, width = 0;
    bool reduced = false, shifted = false, cross = false;
    std::uint32_t base = 0, offset = 0, gradientX = 0, gradientY = 0;
    std::array<unsigned, 4> reduction{};
    std::array<std::uint32_t, kPositions> residual{};
};

/// Parents stand before their children.
constexpr std::array<std::uint8_t, kPositions> kTreeOrder{
    7,  13, 15, 5,  18, 24, 26, 16, 19, 25, 27, 17, 22, 28, 30, 20,
    23, 29, 31, 21, 6,  12, 14, 4,  3,  9,  11, 1,  2,  8,  10, 0};

// Type 1 predicts from a neighbour already rebuilt, type 2 from base plus gradients, the others
// from the base alone. Sums wrap in 32 bits and are cut by the mask, so negative residuals need no
// special care.
void rebuild(const CodedChannel& channel, std::uint32_t mask, std::array<std::uint32_t, 32>& plane,
             const std::array<std::uint32_t, 32>* reference, unsigned shift) {
    for (const unsigned m : kTreeOrder) {
        const Position grid = Position::onGrid(m);
        const bool isBase = m == (channel.type == 1 ? 7 : 0);
        std::uint32_t value = channel.base;
        if (channel.type == 1 && !isBase) value = plane[Position::getNeighbor(m)];
        if (channel.type == 2) value += channel.gradientX * grid.x + channel.gradientY * grid.y;
        if (!isBase) {
            // A group of eight positions with a reduction goes without the offset.
            value += channel.residual[m] - (channel.reduction[m / 8] ? 0 : channel.offset);
        }
        plane[m] = value & mask;
        if (reference) plane[m] = (plane[m] + ((*reference)[m] >> shift)) & mask;
    }
}

}  // namespace

std::size_t decodeSubblock(const FormatTraits& traits, const std::uint8_t* payload,
                           std::uint8_t header, unsigned footprint, ChannelPlanes& planes) {
    const unsigned channels = traits.channels, inHeader = traits.headerModeBits;
    // The header's top bits belong to the first mode: with two of them, 0xC5 gives 3 as the mode's
    // low bits and a size of 5 + 1 units.
    const std::size_t bytes = ((header & 0xFF >> inHeader) + 1) * std::size_t{traits.unit};
    if (bytes > traits.capacity(footprint) || 8 * bytes < traits.fixedBits()) return 0;
    std::array<std::uint8_t, 1024> buffer{};
    std::memcpy(buffer.data(), payload, bytes);
    BitReader stream(buffer.data());

    std::array<CodedChannel, 4> coded;
    for (unsigned c = 0; c < channels; ++c) {
        const unsigned known = c == 0 ? inHeader : 0;
        const unsigned mode = stream.read(traits.channel[c].modeBits - known) << known |
                              (known ? header >> (8 - known) : 0);
        coded[c].type = mode & 3;
        coded[c].reduced = mode & 4;
        coded[c].shifted = mode & 8;
        coded[c].cross = mode & 16;
    }
    for (unsigned c = 0; c < channels; ++c) {
        const unsigned width = stream.read(traits.channel[c].widthBits) + 1;
        // The width field is in the stream even for type 3, so it has to be read before it is
        // dropped.
        coded[c].width = coded[c].type == 3 ? 0 : width;
    }
    stream.read(traits.pad);
    for (unsigned c = 0; c < channels; ++c) coded[c].base = stream.read(traits.channel[c].bits);
    for (unsigned c = 0; c < channels; ++c) {
        if (!coded[c].reduced) continue;
        for (unsigned& reduction : coded[c].reduction) {
            if (stream.position() > 8 * bytes) return 0;
            reduction = stream.read(traits.reductionBits);
            // Keeps width minus reduction, which is unsigned, from wrapping below.
            if (reduction > coded[c].width) return 0;
        }
    }
    for (unsigned c = 0; c < channels; ++c) {
        if (stream.position() > 8 * bytes) return 0;
        if (coded[c].shifted) {
            coded[c].offset = signExtend(stream.read(coded[c].width), coded[c].width);
        }
    }
    for (unsigned c = 0; c < channels; ++c) {
        if (stream.position() > 8 * bytes) return 0;
        if (coded[c].type != 2) continue;
        const unsigned half = traits.channel[c].bits / 2;
        coded[c].gradientX = signExtend(stream.read(half), half);
        coded[c].gradientY = signExtend(stream.read(half), half);
    }
    std::size_t total = stream.position();
    for (unsigned c = 0; c < channels; ++c) {
        for (unsigned m = 1; m < kPositions; ++m) {
            total += coded[c].width - coded[c].reduction[m / 8];
        }
    }
    const unsigned unitBits = 8 * traits.unit;
    // The size must be the smallest that holds the stream: with units of 4 bytes, 130 bits need
    // exactly 20 bytes.
    if ((total + unitBits - 1) / unitBits * traits.unit != bytes) return 0;

    for (unsigned m = 1; m < kPositions; ++m) {
        for (unsigned c = 0; c < channels; ++c) {
            const unsigned width = coded[c].width - coded[c].reduction[m / 8];
            const std::uint32_t residual = signExtend(stream.read(width), width);
            // Type 1 has its base at position 7, so the residual read in that turn belongs to
            // position 0. Both lie in the first group and share a width.
            coded[c].residual[m == 7 && coded[c].type == 1 ? 0 : m] = residual;
        }
    }

    unsigned reference = traits.reference;
    // Here the flag of channel 1 selects channel 2 as reference, and the flag of channel 2 then
    // speaks for channel 1.
    if (&traits == &Traits<PixelFormat::RGBA8> && coded[1].cross) {
        reference = 2;
        coded[1].cross = coded[2].cross;
        coded[2].cross = false;
    }
    planes = {};
    // Channels without a reference come first, so that the reference plane is filled when the
    // others add it.
    for (const bool cross : {false, true}) {
        for (unsigned c = 0; c < channels; ++c) {
            if (coded[c].cross != cross) continue;
            const unsigned bits = traits.channel[c].bits;
            // A wider reference loses its extra low bits: 6 bits against 5 shift by 1. A narrower
            // one is added unshifted.
            const int shift = traits.channel[reference].bits - int(bits);
            rebuild(coded[c], std::uint32_t(lowBits(bits)), planes[c],
                    cross ? &planes[reference] : nullptr, unsigned(std::max(shift, 0)));
        }
    }
    return bytes;
}

}  // namespace Zarn::HalvaneCompressionGen2
