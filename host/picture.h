/// The picture that the tour stores in textures: soft shades with a few hard outlines and a little
/// grain, as a photograph has them.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <vector>

#include "driver/codec/pixel_format.h"

namespace host {

constexpr std::uint32_t pictureSide = 512;

/// A channel's value, from 0 to 1; the last channel is opaque.
inline double pictureAt(std::uint32_t x, std::uint32_t y, unsigned channel) {
    if (channel == 3) return 1;
    const double u = double(x) / pictureSide, v = double(y) / pictureSide;
    double light = 0.55 + 0.2 * std::sin(5 * u + 2 * v) + 0.12 * std::sin(9 * v - 4 * u * u);
    if (std::hypot(u - 0.65, v - 0.4) < 0.2) light = 1.1 - light;
    if (v > 0.78 + 0.05 * std::sin(12 * u)) light *= 0.55;
    const auto grain = (x * 73856093u ^ y * 19349663u ^ (x + y) * 83492791u) % 1024 / 1024.0;
    return std::clamp(light + 0.06 * std::sin(3 * u + channel) + 0.004 * grain, 0.0, 1.0);
}

/// The picture in a pixel format, row by row without gaps.
inline std::vector<std::uint8_t> pictureIn(Zarn::HalvaneCompressionGen2::PixelFormat format) {
    const auto& traits = Zarn::HalvaneCompressionGen2::kFormats[std::size_t(format)];
    std::vector<std::uint8_t> bytes(std::size_t(pictureSide) * pictureSide * traits.bytes);
    auto* place = bytes.data();
    for (std::uint32_t y = 0; y < pictureSide; ++y) {
        for (std::uint32_t x = 0; x < pictureSide; ++x, place += traits.bytes) {
            for (unsigned c = 0; c < traits.channels; ++c) {
                const auto& channel = traits.channel[c];
                const auto value =
                    std::uint64_t(pictureAt(x, y, c) * double((1ull << channel.bits) - 1));
                std::uint64_t word = 0;
                auto* part = place + channel.lo / 64 * 8;
                const auto size = std::min<std::size_t>(8, traits.bytes);
                std::memcpy(&word, part, size);
                word |= value << channel.lo % 64;
                std::memcpy(part, &word, size);
            }
        }
    }
    return bytes;
}

}  // namespace host
