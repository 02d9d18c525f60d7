/// The pixel formats of the compressed texture format, and everything in which they differ. One
/// codec serves them all; it reads its parameters here.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace Zarn::HalvaneCompressionGen2 {

enum class PixelFormat : std::uint8_t {
    R8,
    R10in16,
    R12in16,
    R16,
    RG8,
    RG10in16,
    RG12in16,
    P565,
    P4444,
    P5551,
    P1555,
    RG16,
    F11F11F10,
    P1010102,
    E9995,
    RGBA8,
    R32,
    RG32,
    RGBA16,
    RGBA10in16,
    RGBA32
};

enum class SubblockOrder : std::uint8_t {
    native,            ///< twiddled and tiled textures
    interchange,       ///< 16 x 16 tiles of shared surfaces
    interchangeTiles,  ///< 32 x 32 tiles of shared surfaces, 32 subblocks each
};

struct ChannelTraits {
    std::uint8_t bits, lo;             // significant bits; lowest bit in the stored word
    std::uint8_t modeBits, widthBits;  // M, W
};

struct FormatTraits {
    std::uint8_t bytes;           // P
    std::uint8_t lane;            // bits of the arithmetic type: 8, 16 or 32
    std::uint8_t headerModeBits;  // H
    std::uint8_t pad;
    std::uint8_t reductionBits;  // R
    std::uint8_t reference;      // channel that cross-channel prediction refers to
    std::uint8_t cross;          // bit c: the encoder tries it for channel c
    bool tree, plane;            // predictions that the encoder tries besides type 0
    std::uint8_t unit;           // bytes that one step of a coded header's size field stands for
    std::array<std::uint16_t, 4> budget;  // by footprint, 1 to 3; 0: no such footprint
    std::uint8_t channels;
    std::array<ChannelTraits, 4> channel;

    constexpr unsigned packedBits() const {
        unsigned sum = 0;
        for (unsigned c = 0; c < channels; ++c) sum += channel[c].bits;
        return sum;
    }
    constexpr unsigned fixedBits() const {
        unsigned sum = packedBits() + pad - headerModeBits;
        for (unsigned c = 0; c < channels; ++c) sum += channel[c].modeBits + channel[c].widthBits;
        return sum;
    }
    constexpr unsigned rawBytes() const { return 4 * packedBits(); }
    constexpr unsigned constantBytes() const { return (packedBits() + 7) / 8; }
    constexpr unsigned rawCode() const { return rawBytes() / unit - 1; }
    constexpr unsigned constantCode() const {
        return bytes == 1 ? 0x60 : constantBytes() / unit - 1;
    }
    /// Header of the stored-word raw form; 0 for formats without 16-bit containers.
    constexpr unsigned wordCode() const { return packedBits() < 8u * bytes ? 32u * bytes - 1 : 0; }
    /// The most that a coded payload may take, and what the encoder clears for it.
    constexpr unsigned capacity(unsigned footprint) const {
        return footprint ? budget[footprint] : rawBytes();
    }
};

/// `count` channels alike, `step` bits apart in the stored word from bit `lo` on.
constexpr std::array<ChannelTraits, 4> alike(unsigned count, unsigned bits, unsigned lo,
                                             unsigned step, unsigned modeBits, unsigned widthBits) {
    std::array<ChannelTraits, 4> channel{};
    for (unsigned c = 0; c < count; ++c) {
        channel[c] = {std::uint8_t(bits), std::uint8_t(lo + c * step), std::uint8_t(modeBits),
                      std::uint8_t(widthBits)};
    }
    return channel;
}

// clang-format off
inline constexpr std::array<FormatTraits, 21> kFormats{{
    // P lane H pad R ref cross  tree   plane unit budgets             channels {bits, lo, M, W}
    {1,  8, 3, 0, 2, 0, 0b0000, true,  true,  1, {0, 24, 20, 16},    1, alike(1, 8, 0, 0, 4, 3)},
    {2, 16, 2, 0, 2, 0, 0b0000, true,  false, 1, {0, 32, 24, 20},    1, alike(1, 10, 6, 0, 4, 4)},
    {2, 16, 2, 0, 2, 0, 0b0000, true,  false, 1, {0, 36, 32, 24},    1, alike(1, 12, 4, 0, 4, 4)},
    {2, 16, 2, 0, 2, 0, 0b0000, true,  true,  1, {0, 48, 40, 32},    1, alike(1, 16, 0, 0, 4, 4)},
    {2,  8, 2, 0, 2, 1, 0b0001, true,  false, 1, {0, 48, 32, 32},    2, alike(2, 8, 0, 8, 5, 3)},
    {4, 16, 0, 0, 2, 1, 0b0001, true,  false, 1, {0, 64, 48, 48},    2, alike(2, 10, 6, 16, 5, 4)},
    {4, 16, 0, 0, 2, 1, 0b0001, true,  false, 1, {0, 80, 64, 48},    2, alike(2, 12, 4, 16, 5, 4)},
    {2,  8, 0, 0, 2, 1, 0b0101, true,  false, 1, {},                 3,
                                 {{{5, 0, 5, 3}, {6, 5, 5, 3}, {5, 11, 5, 3}, {}}}},
    {2,  8, 0, 0, 2, 2, 0b1011, true,  false, 1, {},                 4, alike(4, 4, 0, 4, 5, 3)},
    {2,  8, 0, 2, 2, 1, 0b0101, true,  false, 1, {},                 4,
                                 {{{5, 0, 5, 3}, {5, 5, 5, 3}, {5, 10, 5, 3}, {1, 15, 5, 1}}}},
    {2,  8, 0, 0, 2, 2, 0b1010, true,  false, 1, {},                 4,
                                 {{{1, 0, 5, 3}, {5, 1, 5, 3}, {5, 6, 5, 3}, {5, 11, 5, 3}}}},
    {4, 16, 0, 0, 2, 1, 0b0001, true,  false, 1, {0, 96, 80, 64},    2, alike(2, 16, 0, 16, 5, 4)},
    {4, 16, 0, 5, 2, 1, 0b0101, true,  false, 1, {},                 3,
                                 {{{11, 0, 5, 4}, {11, 11, 5, 4}, {10, 22, 5, 4}, {}}}},
    {4, 16, 0, 0, 2, 1, 0b0101, true,  false, 1, {0, 112, 80, 64},   4,
                                 {{{10, 0, 5, 4}, {10, 10, 5, 4}, {10, 20, 5, 4}, {2, 30, 4, 1}}}},
    {4, 16, 0, 1, 2, 1, 0b0101, true,  false, 1, {},                 4,
                                 {{{9, 0, 5, 4}, {9, 9, 5, 4}, {9, 18, 5, 4}, {5, 27, 5, 3}}}},
    {4,  8, 0, 0, 2, 1, 0b1101, true,  false, 1, {0, 96, 80, 64},    4, alike(4, 8, 0, 8, 5, 3)},
    {4, 32, 0, 0, 4, 0, 0b0000, true,  true,  1, {0, 0, 0, 64},      1, alike(1, 32, 0, 0, 5, 5)},
    {8, 32, 0, 0, 4, 1, 0b0001, true,  false, 1, {0, 0, 0, 128},     2, alike(2, 32, 0, 32, 5, 5)},
    {8, 16, 0, 0, 2, 1, 0b1101, true,  false, 1, {0, 192, 160, 128}, 4, alike(4, 16, 0, 16, 5, 4)},
    {8, 16, 0, 0, 2, 1, 0b1101, true,  false, 1, {0, 128, 96, 96},   4, alike(4, 10, 6, 16, 5, 4)},
    {16, 32, 0, 0, 4, 1, 0b1101, false, false, 2, {0, 0, 0, 256},    4, alike(4, 32, 0, 32, 5, 5)},
}};
// clang-format on

template <PixelFormat F>
inline constexpr const FormatTraits& Traits = kFormats[static_cast<unsigned>(F)];

/// Damaged subblocks of these formats show magenta (channel 1 empty, the others full), those of the
/// rest are 0.
constexpr bool showsDamage(PixelFormat format, SubblockOrder order) {
    using enum PixelFormat;
    switch (format) {
        case R16:
        case RG16:
        case F11F11F10:
        case R32:
        case RG32:
        case RGBA16:
        case RGBA10in16:
        case RGBA32:
            return true;
        case P1010102:
            return order == SubblockOrder::native;
        default:
            return false;
    }
}

// The 32 samples of a subblock are numbered in Morton order: the sample number in the lowest bits,
// then the bits of the pixel's column and row in turn. Payloads hold them in this order, and after
// the samples were put into it nothing depends on the sample count any more: the predictors see
// the positions on a grid of 8 columns and 4 rows, which for one sample is the picture itself.
inline constexpr unsigned kPositions = 32;

struct Position {
    std::uint8_t x, y;

    /// Where position `m` stands on the grid.
    static constexpr Position onGrid(unsigned m) {
        return {std::uint8_t((m & 1) | (m >> 1 & 2) | (m >> 2 & 4)),
                std::uint8_t((m >> 1 & 1) | (m >> 2 & 2))};
    }
    /// The pixel of the subblock that position `m` belongs to.
    static constexpr Position ofPixel(unsigned m, unsigned samples) { return onGrid(m / samples); }

    /// The position from which the tree prediction of `m` starts. The root, 7, is its own.
    static constexpr unsigned getNeighbor(unsigned m) {
        constexpr std::uint8_t parents[kPositions] = {1,  4,  3, 6,  7,  7,  7,  7,  9,  12, 11,
                                                      12, 7,  7, 12, 13, 7,  16, 7,  18, 17, 20,
                                                      19, 22, 7, 24, 24, 24, 25, 28, 27, 30};
        return parents[m];
    }
};

/// Sizes in pixels that follow from the number of samples of a pixel.
struct SubblockSize {
    unsigned width, height;

    static constexpr SubblockSize of(unsigned samples) {
        return {samples == 1 ? 8u : 4u, samples == 4 ? 2u : 4u};
    }
};

/// The order of the subblocks in a macroblock, and of their header bytes and payloads.
struct SubblockOrderInfo {
    unsigned count;
    std::array<Position, 32> kSubblockPositions;  ///< columns and rows, in subblocks

    static constexpr SubblockOrderInfo of(SubblockOrder order, unsigned samples) {
        if (order == SubblockOrder::interchangeTiles) {
            SubblockOrderInfo info{32, {}};
            for (std::uint8_t i = 0; i < 32; ++i) {
                info.kSubblockPositions[i] = {std::uint8_t(i % 4), std::uint8_t(i / 4)};
            }
            return info;
        }
        if (order == SubblockOrder::interchange) {
            return {8, {{{0, 0}, {1, 0}, {0, 1}, {1, 1}, {0, 2}, {1, 2}, {0, 3}, {1, 3}}}};
        }
        if (samples == 2) {
            return {8, {{{0, 0}, {1, 0}, {0, 1}, {1, 1}, {2, 0}, {3, 0}, {2, 1}, {3, 1}}}};
        }
        return {8, {{{0, 0}, {0, 1}, {1, 0}, {1, 1}, {0, 2}, {0, 3}, {1, 2}, {1, 3}}}};
    }
};

}  // namespace Zarn::HalvaneCompressionGen2
