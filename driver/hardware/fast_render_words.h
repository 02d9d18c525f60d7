/// The control stream of a fast-render command: one block of primitives, and what the driver writes
/// into it to draw a rectangle.
#pragma once

#include <array>
#include <cstdint>

#include "driver/hardware/word.h"

namespace Zarn {

struct FastRenderPrimitives : Word<FastRenderPrimitives, std::uint64_t> {
    struct Control : Field<0, 24> {};  ///< of `PrimitiveBlockControl`
    struct Address : Field<24, 40> {};
    using Fields = FieldList<Control, Address>;
};
struct FastRenderStream {
    FastRenderPrimitives primitives;
    std::uint8_t end = 0xA8;
    std::uint8_t gap09[119] = {};
};
static_assert(sizeof(FastRenderStream) == 128);

/// Behind the state of a primitive block. Corners count in 1/256 pixel, from far outside.
struct RectangleCorner {
    static constexpr std::uint32_t unit = 256, bias = 4096 * unit;
    static constexpr std::array<std::uint8_t, 3> place(std::uint32_t pixel) {
        const auto value = pixel * unit + bias;
        return {std::uint8_t(value), std::uint8_t(value >> 8), std::uint8_t(value >> 16)};
    }
    static constexpr std::uint32_t pixel(const std::array<std::uint8_t, 3>& place) {
        return ((place[0] | place[1] << 8 | place[2] << 16) - bias) / unit;
    }

    std::array<std::uint8_t, 3> x{}, y{};
    std::array<std::uint8_t, 4> depth{};
};
static_assert(sizeof(RectangleCorner) == 10);

/// The upper left corner, the one below, then those to their right.
using Rectangle = std::array<RectangleCorner, 4>;
/// Two triangles. The numbers of their corners are marked.
constexpr std::array<std::uint8_t, 6> rectangleTriangles{0x40, 0x41, 0x42, 0x43, 0x42, 0x41};

/// One that reaches twice as far as the pass, and so covers all of it: the upper left corner, one
/// to its right, one below.
struct CoveringTriangle {
    std::array<RectangleCorner, 3> corners;
    std::array<std::uint8_t, 2> gap1E{};
};
static_assert(sizeof(CoveringTriangle) == 32);
constexpr std::array<std::uint8_t, 3> coveringTriangles{0x40, 0x41, 0x42};

/// The inputs of the program at a corner: the place in the source between two ones. Every number is
/// stored turned left by a bit.
using RectangleInputs = std::array<std::uint32_t, 5>;

}  // namespace Zarn
