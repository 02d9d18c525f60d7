/// The texture compression codec on pictures as applications have them, beside LZ4 in the same run:
/// the time for a subblock of 32 samples, and the share of their bytes that is left. With losses,
/// pictures have half of their bytes, and "dB" tells how close to the original they stay.
#include <benchmark/benchmark.h>
#include <lz4.h>

#include <cmath>
#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "driver/codec/codec.h"
#include "driver/codec/coders.h"

namespace {

using Zarn::eZarnTextureFormatComponentType;
using namespace Zarn::HalvaneCompressionGen2;
using Bytes = std::vector<std::uint8_t>;

// Draws synthetic pictures of 512 x 512 pixels, stores them in a pixel format and times how they
// are packed and unpacked. Texture cuts a picture into macroblocks for the codec, while Lz4 packs
// the same bytes as a whole for comparison. Pictures are made in constructors, outside the timed
// loops, from valueAt() through channelOf() to pictureIn(). Lossless decoding is checked against a
// copy of the picture; lossy coding is rated in decibels instead. The lambda at the end registers
// one benchmark for each combination of format and kind.
constexpr unsigned kSide = 512, kSubblocks = kSide * kSide / 32;

/// Channel values from 0 to 1: a landscape of soft shades with some hard outlines, the grain of a
/// camera, and lines of writing across one corner.
class Photograph {
public:
    // The fixed seed gives the same picture in each run with the same standard library. The order
    // in which numbers are drawn is part of the picture: another draw in between changes all that
    // follows.
    Photograph() {
        std::mt19937 random(7);
        std::normal_distribution<float> grain(0, 1);
        std::uniform_real_distribution<float> any(0, 1);
        struct Wave {
            float x, y, phase, strength;
        };
        std::vector<Wave> waves;
        // The scales 1, 1.6, 2.56 and so on up to about 26.8 make 8 steps of 3 waves. Strength
        // falls as scale rises, so the coarse shapes dominate and the fine ones only add detail.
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
                // Inside a disc the light is turned around, 0.5 becoming 0.6, which leaves a hard
                // edge in the soft shades.
                if (std::hypot(u - 0.6f, v - 0.4f) < 0.22f) light = 0.9f - 0.6f * light;
                if (v > 0.75f + 0.1f * std::sin(9 * u)) light *= 0.6f;
                const float noise = 0.006f * grain(random);
                float* pixel = _pixels[y][x];
                for (unsigned c = 0; c < 3; ++c) {
                    const float tint = 0.08f * std::sin(3 * u + 2 * v + float(c));
                    // Most of the grain is shared by the three channels and only a quarter as much
                    // is drawn for each, so the channels stay closely related.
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
    // Rows 4 to 12 of every 16 carry writing. The remainder divided by 3 gives 0 to 3, and 1 is
    // ink; in row 8 the added 1 moves the ink to other columns. At x = 5 the remainder is 2, so y
    // = 4 stays paper and y = 8 gets ink. The first 5 of every 40 columns are left blank.
    static void write(float* pixel, unsigned x, unsigned y) {
        const bool line = y % 16 > 3 && y % 16 < 13;
        const unsigned stroke = (x * 7 + y / 16 * 13) % 11 / 3 + (y % 16 == 8);
        const bool ink = line && stroke == 1 && x % 40 > 4;
        for (unsigned c = 0; c < 3; ++c) pixel[c] = ink ? 0.1f : 0.97f;
    }
    float _pixels[kSide][kSide][4];
};

enum class Numbers { whole, halfFloats };
enum class Storage { coded, raw, withLosses };
/// Half of their bytes are often too few, but not for the photograph.
enum class Scene { photograph, grain, outlines, noise };

double valueAt(Scene scene, unsigned x, unsigned y, unsigned c) {
    // Built at the first call and kept until the program ends, since all pictures read the same
    // one.
    static const auto* photograph = new Photograph;
    // This generator runs on from picture to picture, so the exact grain and noise depend on which
    // pictures were made before.
    static std::minstd_rand random;
    const auto any = [] { return double(random()) / double(std::minstd_rand::max()); };
    switch (scene) {
        case Scene::photograph:
            return photograph->at(x, y, c);
        case Scene::grain:
            return std::fmin(1.0, 0.9 * photograph->at(x, y, c) + 0.1 * any());
        case Scene::outlines: {  // of tiles that lean
            // Tiles are 11.25 pixels wide and 12.5 high, with edges that drift by a pixel every 8.
            // Adding 512 * 8 keeps the unsigned difference from wrapping below 0. The hash then
            // gives neighbours unrelated shades from 0 to 1: at x = y = c = 0, column 0 and row 40
            // yield 63, thus 0.63.
            const unsigned column = (8 * x + y) / 90, row = (8 * y + 512 * 8 - x) / 100;
            return (column * 37 + row * 59 + c * 83) * 29 % 101 / 100.0;
        }
        default:
            return any();
    }
}

/// What a channel of `bits` bits holds for a value from 0 to 1.
std::uint32_t channelOf(double value, unsigned bits, Numbers numbers) {
    // Whole numbers are scaled to the largest value and rounded: 0.5 in 8 bits is 127.5, stored as
    // 128. Channels of 32 bits hold a float whatever `numbers` says, because the shift would
    // overflow and the formats are treated as real elsewhere too.
    if (bits < 32 && numbers == Numbers::whole) {
        return std::uint32_t(std::lround(value * ((1 << bits) - 1)));
    }
    std::uint32_t word = 0;
    const float number = float(value);
    std::memcpy(&word, &number, sizeof word);
    if (bits == 32) return word;
    // A half float has 5 bits of exponent and 10 behind the point; shorter ones have no sign.
    constexpr std::uint32_t smallest = (127 - 14) << 23;
    // Moves the exponent to the smaller bias and cuts off 13 bits of the fraction. For 1.0 the
    // word 0x3F800000 becomes 0x3C00. Values below the smallest normal half float become 0. The
    // sign needs no care, as values are never negative here.
    const std::uint32_t half = word < smallest ? 0 : (word - smallest + (1 << 23)) >> 13;
    return bits == 16 ? half : half >> (15 - bits);
}

/// A picture in a pixel format.
Bytes pictureIn(PixelFormat format, Numbers numbers, Scene scene = Scene::photograph) {
    const FormatTraits& traits = kFormats[std::size_t(format)];
    Bytes pixels(kSide * kSide * traits.bytes);
    for (unsigned i = 0; i < kSide * kSide; ++i) {
        for (unsigned c = 0; c < traits.channels; ++c) {
            const auto [bits, lo, modeBits, widthBits] = traits.channel[c];
            const double value = valueAt(scene, i % kSide, i / kSide, c);
            // A channel is placed in the 32-bit word that holds its lowest bit. With lo = 48 it is
            // shifted by 16 and its word starts at byte 4, so its low bits land in byte 6.
            const auto channel = std::uint64_t{channelOf(value, bits, numbers)} << lo % 32;
            for (unsigned byte = 0; byte < 4; ++byte) {
                const std::size_t at = lo / 32 * 4 + byte;
                // Pixels of fewer than 4 bytes have no room for the whole word; the bytes past
                // their end would belong to the next pixel.
                if (at < traits.bytes) {
                    // Combined with OR, since several channels can share a byte; this relies on
                    // the vector starting out as zeros.
                    pixels[i * traits.bytes + at] |= std::uint8_t(channel >> 8 * byte);
                }
            }
        }
    }
    return pixels;
}

/// A picture, and the room for it in compressed form.
struct Texture {
    // The format needs a codec in at least one order, since the result of codecOf() is
    // dereferenced at once. Channels with lanes of 32 bits are declared real even for whole
    // numbers, in step with channelOf(), which stores floats in them.
    Texture(PixelFormat format, Numbers numbers, Storage storage, Scene scene = Scene::photograph)
        : codec(*codecOf(format, storage)),
          stride(kSide * codec.bytesPerSample),
          side(codec.order == SubblockOrder::interchangeTiles ? 32 : 16),
          losses{storage == Storage::withLosses ? ~0u : 0,
                 numbers == Numbers::halfFloats || kFormats[std::size_t(format)].lane == 32
                     ? eZarnTextureFormatComponentType::real
                     : eZarnTextureFormatComponentType::unorm},
          pixels(pictureIn(format, numbers, scene)),
          payloads(pixels.size()),
          headers(kSubblocks) {
        // A macroblock of side 16 has 8 subblocks and one of side 32 has 32. Each subblock has one
        // header byte and `budget` bytes reserved for its payload, so with side 16 macroblock 3
        // starts at header 24 and at payload byte 24 * budget.
        const unsigned subblocks = side * side / 32;
        for (unsigned y = 0; y < kSide; y += side) {
            for (unsigned x = 0; x < kSide; x += side) {
                const std::size_t before = macroblocks.size() * subblocks;
                macroblocks.push_back({&pixels[y * stride + x * codec.bytesPerSample],
                                       &payloads[before * codec.budget], &headers[before]});
            }
        }
    }

    void encode() { codec.compressMacroblocks(macroblocks, stride, side, side, losses); }
    // Writes over `pixels`, which is also the input of encode(); whoever wants to compare must
    // copy the picture first.
    void decode() { codec.decompressMacroblocks(macroblocks, stride); }
    // Counts one header byte for each subblock and the payload bytes its header tells of, not the
    // reserved room. It needs the headers that encode() has written.
    std::size_t storedBytes() const {
        std::size_t bytes = headers.size();
        for (const std::uint8_t header : headers) bytes += codec.payloadBytes(header);
        return bytes;
    }

    // The constructor initializes the members in this order, and later ones read earlier ones:
    // stride and side need the codec, and payloads need the size of the pixels. The macroblocks
    // are built from addresses in the three byte vectors, which must therefore keep their size.
    const Codec& codec;
    std::size_t stride;
    unsigned side;  // of a macroblock
    Losses losses;
    Bytes pixels, payloads, headers;
    std::vector<Macroblock> macroblocks;

private:
    /// Some formats exist in shared surfaces alone.
    static const Codec* codecOf(PixelFormat format, Storage storage) {
        const unsigned footprint = storage == Storage::withLosses ? 3 : 0;
        // The first order with a codec wins, so the interchange orders are used only for formats
        // without a native codec.
        for (const auto order :
             {SubblockOrder::native, SubblockOrder::interchange, SubblockOrder::interchangeTiles}) {
            const Codec* codec = codecFor(format, 1, storage == Storage::raw, order, footprint);
            if (codec) return codec;
        }
        return nullptr;
    }
};

void report(benchmark::State& state, std::size_t pixels, std::size_t stored) {
    using benchmark::Counter;
    // The inverted rate is the time for one subblock: an iteration of 8.192 ms over 8192 subblocks
    // shows as 1 µs.
    state.counters["subblock"] =
        Counter(kSubblocks, Counter::kIsIterationInvariantRate | Counter::kInvert);
    state.counters["stored"] = double(stored) / double(pixels);
}

void encode(benchmark::State& state, PixelFormat format, Numbers numbers, Storage storage) {
    Texture texture(format, numbers, storage);
    for (auto _ : state) texture.encode();
    report(state, texture.pixels.size(), texture.storedBytes());
}

void decode(benchmark::State& state, PixelFormat format, Numbers numbers, Storage storage) {
    Texture texture(format, numbers, storage);
    texture.encode();
    const Bytes original = texture.pixels;
    for (auto _ : state) texture.decode();
    if (texture.pixels != original) state.SkipWithError("the picture came back changed");
    report(state, original.size(), texture.storedBytes());
}

/// How bright a channel looks. Numbers with a floating point stand for light itself.
double lookOf(std::uint64_t channel, unsigned bits, Numbers numbers) {
    // Undoes channelOf(): 0x3C00 shifted up by 13 with the bias put back is 0x3F800000, thus 1.0.
    // The square root lets an error in the dark count for more than the same error in bright
    // light.
    if (bits < 32 && numbers == Numbers::whole) return double(channel) / ((1 << bits) - 1);
    const auto word = std::uint32_t(bits == 32 ? channel : (channel << 13) + ((127 - 15) << 23));
    float number = 0;
    std::memcpy(&number, &word, sizeof word);
    return std::sqrt(number);
}

double decibels(const Bytes& a, const Bytes& b, PixelFormat format, Numbers numbers) {
    const FormatTraits& traits = kFormats[std::size_t(format)];
    double loss = 0;
    for (std::size_t pixel = 0; pixel < a.size(); pixel += traits.bytes) {
        for (unsigned c = 0; c < traits.channels; ++c) {
            const auto [bits, lo, modeBits, widthBits] = traits.channel[c];
            const auto look = [&](const Bytes& pixels) {
                std::uint64_t word = 0;
                const std::size_t at = lo / 32 * 4;
                // Reads at most the bytes left in the pixel, one for a pixel of one byte. The rest
                // of the word stays 0.
                std::memcpy(&word, &pixels[pixel + at],
                            std::min<std::size_t>(traits.bytes - at, 4));
                return lookOf(word >> lo % 32 & ((std::uint64_t{1} << bits) - 1), bits, numbers);
            };
            loss += std::pow(look(a) - look(b), 2);
        }
    }
    // The mean squared error is taken against a peak of 1, so 0.0001 gives 40 dB. Equal pictures
    // have no loss and come out as infinity.
    return -10 * std::log10(loss / double(a.size() / traits.bytes * traits.channels));
}

void encodeWithLosses(benchmark::State& state, PixelFormat format, Numbers numbers, Scene scene) {
    Texture texture(format, numbers, Storage::withLosses, scene);
    for (auto _ : state) texture.encode();
    // Copied before decoding puts the lossy picture in its place; neither step is timed.
    const Bytes original = texture.pixels;
    texture.decode();
    report(state, original.size(), texture.storedBytes());
    state.counters["dB"] = decibels(original, texture.pixels, format, numbers);
}

/// The same as processors without vector instructions of 32 bytes do it.
void portable(benchmark::State& state, decltype(encode)* way, PixelFormat format) {
    const SubblockCoders* const best = usedCoders;
    usedCoders = &kPortableCoders;
    way(state, format, Numbers::whole, Storage::coded);
    usedCoders = best;
}

struct Lz4 {
    // The output has room for the worst case, so compression can't fail for lack of it. The
    // largest picture, RGBA32, has 4 MiB, so its size fits the int that LZ4 takes.
    explicit Lz4(PixelFormat format)
        : pixels(pictureIn(format, Numbers::whole)),
          packed(std::size_t(LZ4_compressBound(int(pixels.size())))) {}
    void encode() {
        stored = LZ4_compress_default(reinterpret_cast<const char*>(pixels.data()),
                                      reinterpret_cast<char*>(packed.data()), int(pixels.size()),
                                      int(packed.size()));
    }
    /// Returns the bytes of the picture, or less than 0.
    int decode() {
        // Needs the size that encode() left in `stored`.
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

// Initializing this constant registers the benchmarks before main() runs.
const bool registered = [] {
    using enum PixelFormat;
    // Indexed by the numeric value of PixelFormat, so names must stay in the order of its
    // enumerators.
    constexpr const char* names[] = {
        "R8",    "R10in16", "R12in16", "R16",   "RG8",    "RG10in16",   "RG12in16",
        "P565",  "P4444",   "P5551",   "P1555", "RG16",   "F11F11F10",  "P1010102",
        "E9995", "RGBA8",   "R32",     "RG32",  "RGBA16", "RGBA10in16", "RGBA32"};
    // The remaining arguments are the function and what it is called with after the state. The
    // kinds begin with a space, which gives names such as "RGBA8/encode raw".
    const auto add = [&](PixelFormat format, const std::string& what, auto... benchmark) {
        const std::string name = std::string(names[std::size_t(format)]) + '/' + what;
        benchmark::RegisterBenchmark(name.c_str(), benchmark...);
    };
    const auto addBoth = [&](PixelFormat format, const std::string& kind, Numbers numbers,
                             Storage storage) {
        add(format, "encode" + kind, encode, format, numbers, storage);
        add(format, "decode" + kind, decode, format, numbers, storage);
    };
    for (unsigned i = 0; i < std::size(names); ++i) {
        addBoth(PixelFormat(i), "", Numbers::whole, Storage::coded);
    }
    for (unsigned i = 0; i < std::size(names); ++i) {
        add(PixelFormat(i), "encode portable", portable, encode, PixelFormat(i));
        add(PixelFormat(i), "decode portable", portable, decode, PixelFormat(i));
    }
    for (const PixelFormat format : {R16, RG16, F11F11F10, RGBA16}) {
        addBoth(format, " half floats", Numbers::halfFloats, Storage::coded);
    }
    for (const PixelFormat format : {R8, RGBA8, RGBA16, RGBA32}) {
        addBoth(format, " raw", Numbers::whole, Storage::raw);
    }
    for (const PixelFormat format :
         {R8, R16, RG8, RG16, P1010102, RGBA8, R32, RG32, RGBA16, RGBA10in16, RGBA32}) {
        const auto addScene = [&](const std::string& what, Numbers numbers, Scene scene) {
            add(format, "encode with losses " + what, encodeWithLosses, format, numbers, scene);
        };
        addScene("grain", Numbers::whole, Scene::grain);
        addScene("outlines", Numbers::whole, Scene::outlines);
        addScene("noise", Numbers::whole, Scene::noise);
        // lookOf() reads half floats of 16 bits and doesn't undo the further shift that
        // channelOf() applies to shorter ones, so decibels would be wrong for those.
        if (kFormats[std::size_t(format)].channel[0].bits == 16) {
            addScene("half floats", Numbers::halfFloats, Scene::grain);
        }
    }
    // Where little is saved, LZ4 mostly copies.
    for (const PixelFormat format : {RGBA8, RGBA16, RGBA32}) {
        add(format, "encode LZ4", encodeLz4, format);
        add(format, "decode LZ4", decodeLz4, format);
    }
    return true;
}();

}  // namespace
