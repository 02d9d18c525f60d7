/// The texture compression codec on pictures as applications have them, beside memcpy and LZ4 in
/// the same run. Bytes per second are those of the pixels; "stored" is the share of them that is
/// left.
#include <benchmark/benchmark.h>
#include <lz4.h>

#include <cmath>
#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "driver/codec/codec.h"

namespace {

using namespace Zarn::HalvaneCompressionGen2;
using Bytes = std::vector<std::uint8_t>;

constexpr unsigned kSide = 512, kMacroblock = 16;

/// Channel values from 0 to 1: a landscape of soft shades with some hard outlines, the grain of a
/// camera, and lines of writing across one corner.
class Photograph {
public:
    Photograph() {
        std::mt19937 random(7);
        std::normal_distribution<float> grain(0, 1);
        std::uniform_real_distribution<float> any(0, 1);
        struct Wave {
            float x, y, phase, strength;
        };
        std::vector<Wave> waves;
        for (float scale = 1; scale < 40; scale *= 1.6f) {
            for (int i = 0; i < 3; ++i) {
                const float angle = 6.3f * any(random);
                waves.push_back({scale * std::cos(angle), scale * std::sin(angle),
                                 6.3f * any(random), 0.14f / scale});
            }
        }
        for (unsigned y = 0; y < kSide; ++y) {
            for (unsigned x = 0; x < kSide; ++x) {
                const float u = float(x) / kSide, v = float(y) / kSide;
                float light = 0.5f;
                for (const Wave& wave : waves) {
                    light +=
                        wave.strength * std::sin(6.3f * (wave.x * u + wave.y * v) + wave.phase);
                }
                if (std::hypot(u - 0.6f, v - 0.4f) < 0.22f) light = 0.9f - 0.6f * light;
                if (v > 0.75f + 0.1f * std::sin(9 * u)) light *= 0.6f;
                const float noise = 0.006f * grain(random);
                float* pixel = _pixels[y][x];
                for (unsigned c = 0; c < 3; ++c) {
                    const float tint = 0.08f * std::sin(3 * u + 2 * v + float(c));
                    pixel[c] = light + tint + noise + 0.0015f * grain(random);
                }
                pixel[3] = 1;
                if (x < 200 && y < 160) write(pixel, x, y);
            }
        }
    }
    /// Between 0 and 1.
    double at(unsigned x, unsigned y, unsigned c) const {
        return std::fmin(1.0f, std::fmax(0.0f, _pixels[y][x][c]));
    }

private:
    static void write(float* pixel, unsigned x, unsigned y) {
        const bool line = y % 16 > 3 && y % 16 < 13;
        const unsigned stroke = (x * 7 + y / 16 * 13) % 11 / 3 + (y % 16 == 8);
        const bool ink = line && stroke == 1 && x % 40 > 4;
        for (unsigned c = 0; c < 3; ++c) pixel[c] = ink ? 0.1f : 0.97f;
    }
    float _pixels[kSide][kSide][4];
};

/// The picture in a pixel format whose channels fill their words.
Bytes pictureIn(PixelFormat format) {
    static const auto* photograph = new Photograph;
    const FormatTraits& traits = kFormats[std::size_t(format)];
    const unsigned bytes = traits.channel[0].bits / 8;
    Bytes pixels;
    for (unsigned y = 0; y < kSide; ++y) {
        for (unsigned x = 0; x < kSide; ++x) {
            for (unsigned c = 0; c < traits.channels; ++c) {
                const double value = photograph->at(x, y, c);
                std::uint32_t word =
                    std::uint32_t(std::lround(value * ((1 << 8 * (bytes % 4)) - 1)));
                if (bytes == 4) {
                    const float number = float(value);
                    std::memcpy(&word, &number, sizeof word);
                }
                const auto* at = reinterpret_cast<const std::uint8_t*>(&word);
                pixels.insert(pixels.end(), at, at + bytes);
            }
        }
    }
    return pixels;
}

/// A picture, and the room for it in compressed form.
struct Texture {
    explicit Texture(PixelFormat format)
        : codec(*codecFor(format, 1, 0, SubblockOrder::native, 0)),
          stride(kSide * codec.bytesPerSample),
          pixels(pictureIn(format)),
          payloads(pixels.size()),
          headers(kSide * kSide / 32) {}

    template <class Code>
    void eachMacroblock(Code code) {
        std::uint8_t *payload = payloads.data(), *header = headers.data();
        for (unsigned y = 0; y < kSide; y += kMacroblock) {
            for (unsigned x = 0; x < kSide; x += kMacroblock) {
                code(&pixels[y * stride + x * codec.bytesPerSample], payload, header);
                payload += 8 * codec.budget;
                header += 8;
            }
        }
    }
    void encode() {
        eachMacroblock([&](std::uint8_t* at, std::uint8_t* payload, std::uint8_t* header) {
            codec.compressMacroblock(at, stride, payload, header, kMacroblock, kMacroblock);
        });
    }
    void decode() {
        eachMacroblock([&](std::uint8_t* at, std::uint8_t* payload, std::uint8_t* header) {
            codec.decompressMacroblock(at, stride, payload, header);
        });
    }
    std::size_t storedBytes() const {
        std::size_t bytes = headers.size();
        for (const std::uint8_t header : headers) bytes += codec.payloadBytes(header);
        return bytes;
    }

    const Codec& codec;
    std::size_t stride;
    Bytes pixels, payloads, headers;
};

void report(benchmark::State& state, std::size_t pixels, std::size_t stored) {
    state.SetBytesProcessed(std::int64_t(state.iterations() * pixels));
    state.counters["stored"] = double(stored) / double(pixels);
}

void copy(benchmark::State& state, PixelFormat format) {
    const Bytes from = pictureIn(format);
    Bytes to(from.size());
    for (auto _ : state) {
        std::memcpy(to.data(), from.data(), from.size());
        benchmark::ClobberMemory();
    }
    report(state, from.size(), from.size());
}

void encode(benchmark::State& state, PixelFormat format) {
    Texture texture(format);
    for (auto _ : state) texture.encode();
    report(state, texture.pixels.size(), texture.storedBytes());
}

void decode(benchmark::State& state, PixelFormat format) {
    Texture texture(format);
    texture.encode();
    const Bytes original = texture.pixels;
    for (auto _ : state) texture.decode();
    if (texture.pixels != original) state.SkipWithError("the picture came back changed");
    report(state, original.size(), texture.storedBytes());
}

struct Lz4 {
    explicit Lz4(PixelFormat format)
        : pixels(pictureIn(format)), packed(std::size_t(LZ4_compressBound(int(pixels.size())))) {}
    void encode() {
        stored = LZ4_compress_default(reinterpret_cast<const char*>(pixels.data()),
                                      reinterpret_cast<char*>(packed.data()), int(pixels.size()),
                                      int(packed.size()));
    }
    /// Returns the bytes of the picture, or less than 0.
    int decode() {
        return LZ4_decompress_safe(reinterpret_cast<const char*>(packed.data()),
                                   reinterpret_cast<char*>(pixels.data()), stored,
                                   int(pixels.size()));
    }
    Bytes pixels, packed;
    int stored = 0;
};

void encodeLz4(benchmark::State& state, PixelFormat format) {
    Lz4 lz4(format);
    for (auto _ : state) lz4.encode();
    report(state, lz4.pixels.size(), std::size_t(lz4.stored));
}

void decodeLz4(benchmark::State& state, PixelFormat format) {
    Lz4 lz4(format);
    lz4.encode();
    const Bytes original = lz4.pixels;
    for (auto _ : state) {
        if (lz4.decode() != int(original.size())) state.SkipWithError("damaged");
    }
    if (lz4.pixels != original) state.SkipWithError("the picture came back changed");
    report(state, lz4.pixels.size(), std::size_t(lz4.stored));
}

const bool registered = [] {
    using enum PixelFormat;
    struct Row {
        const char* name;
        PixelFormat format;
    };
    for (const auto& [name, format] : {Row{"R8", R8}, Row{"RG8", RG8}, Row{"RGBA8", RGBA8},
                                       Row{"RGBA16", RGBA16}, Row{"RGBA32", RGBA32}}) {
        const std::string prefix = std::string(name) + '/';
        benchmark::RegisterBenchmark((prefix + "memcpy").c_str(), copy, format);
        benchmark::RegisterBenchmark((prefix + "encode").c_str(), encode, format);
        benchmark::RegisterBenchmark((prefix + "encode LZ4").c_str(), encodeLz4, format);
        benchmark::RegisterBenchmark((prefix + "decode").c_str(), decode, format);
        benchmark::RegisterBenchmark((prefix + "decode LZ4").c_str(), decodeLz4, format);
    }
    return true;
}();

}  // namespace
