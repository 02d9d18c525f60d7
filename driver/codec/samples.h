/// How samples get from picture rows into position order and back, and the forms of a subblock
/// that hold samples as they are. Only the shell and the subblock coders include this.
#pragma once

#include <algorithm>
#include <cstring>

#include "driver/codec/pixel_format.h"

namespace Zarn::HalvaneCompressionGen2 {

/// Bit m is set when position m belongs to one of the `width` x `height` pixels.
constexpr std::uint32_t validPositions(unsigned samples, unsigned width, unsigned height) {
    std::uint32_t valid = 0;
    for (unsigned m = 0; m < kPositions; ++m) {
        const Position pixel = Position::ofPixel(m, samples);
        if (pixel.x < width && pixel.y < height) valid |= 1u << m;
    }
    return valid;
}

/// The stored samples of one subblock in position order.
template <PixelFormat F>
using OrderedSamples = std::array<std::uint8_t, kPositions * Traits<F>.bytes>;

/// Two neighbouring pixels are neighbours in position order too, so they move in one piece.
template <PixelFormat F, unsigned samples, class Move>
inline void eachPairOfPixels(Move&& move) {
    constexpr std::size_t pair = 2 * samples * Traits<F>.bytes;
    for (unsigned m = 0; m < kPositions; m += 2 * samples) {
        const Position pixel = Position::ofPixel(m, samples);
        move(m * std::size_t{Traits<F>.bytes}, pixel.y, pixel.x * (pair / 2), pair);
    }
}

template <PixelFormat F, unsigned samples>
void gather(std::uint8_t* ordered, const std::uint8_t* source, std::size_t stride) {
    eachPairOfPixels<F, samples>([&](std::size_t at, std::size_t y, std::size_t x, std::size_t n) {
        std::memcpy(ordered + at, source + y * stride + x, n);
    });
}

template <PixelFormat F, unsigned samples>
void scatter(std::uint8_t* destination, std::size_t stride, const std::uint8_t* ordered) {
    eachPairOfPixels<F, samples>([&](std::size_t at, std::size_t y, std::size_t x, std::size_t n) {
        std::memcpy(destination + y * stride + x, ordered + at, n);
    });
}

/// Reads only the `width` x `height` pixels that exist; the others become 0.
template <PixelFormat F, unsigned samples>
void gatherPart(std::uint8_t* ordered, const std::uint8_t* source, std::size_t stride,
                unsigned width, unsigned height) {
    constexpr std::size_t pixelBytes = samples * Traits<F>.bytes;
    std::memset(ordered, 0, kPositions * Traits<F>.bytes);
    for (unsigned m = 0; m < kPositions; m += samples) {
        const Position pixel = Position::ofPixel(m, samples);
        if (pixel.x >= width || pixel.y >= height) continue;
        std::memcpy(ordered + m * std::size_t{Traits<F>.bytes},
                    source + pixel.y * stride + pixel.x * pixelBytes, pixelBytes);
    }
}

}  // namespace Zarn::HalvaneCompressionGen2
