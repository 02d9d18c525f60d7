#include "driver/codec/codec.h"

#include <algorithm>
#include <cstring>

#include "driver/codec/coders.h"

namespace Zarn::HalvaneCompressionGen2 {

const SubblockCoders* usedCoders = [] {
#ifdef __x86_64__
    if (__builtin_cpu_supports("avx2") && __builtin_cpu_supports("bmi2")) return &kAvx2Coders;
#endif
    return &kPortableCoders;
}();

namespace {

const SubblockCoder& coderFor(PixelFormat format) { return (*usedCoders)[std::size_t(format)]; }

/// Each bit of a pair's number moves it by a step of its own.
PairOffsets withSteps(std::size_t a, std::size_t b, std::size_t c, std::size_t d) {
    return {0, a,     b,     a + b,     c,     a + c,     b + c,     a + b + c,
            d, a + d, b + d, a + b + d, c + d, a + c + d, b + c + d, a + b + c + d};
}
PairOffsets pairOffsets(const Codec& codec, std::size_t stride) {
    const std::size_t pair = 2 * codec.bytesPerSample;
    if (codec.samples == 1) return withSteps(stride, pair, 2 * stride, 2 * pair);
    if (codec.samples == 2) return withSteps(pair, stride, 2 * pair, 2 * stride);
    return withSteps(pair, 2 * pair, stride, 4 * pair);
}

/// Bit m is set when position m belongs to one of the `width` x `height` pixels.
std::uint32_t validPositions(unsigned samples, unsigned width, unsigned height) {
    std::uint32_t valid = 0;
    for (unsigned m = 0; m < kPositions; ++m) {
        const Position pixel = Position::ofPixel(m, samples);
        if (pixel.x < width && pixel.y < height) valid |= 1u << m;
    }
    return valid;
}

constexpr unsigned kMostSubblocks = 32;
constexpr std::size_t kMostBytes = 256 * 16;  // of a macroblock's pixels

/// A single subblock is coded like a macroblock that has no other.
constexpr SubblockOrderInfo kOneSubblock{1, {}};

const SubblockOrderInfo& subblocksOf(const Codec& codec) {
    static constexpr SubblockOrderInfo orders[] = {
        SubblockOrderInfo::of(SubblockOrder::native, 1),
        SubblockOrderInfo::of(SubblockOrder::native, 2),
        SubblockOrderInfo::of(SubblockOrder::interchange, 1),
        SubblockOrderInfo::of(SubblockOrder::interchangeTiles, 1)};
    if (codec.order == SubblockOrder::native) return orders[codec.samples == 2];
    return orders[1 + std::size_t(codec.order)];
}

std::size_t compress(const Codec& codec, const SubblockOrderInfo& order, std::uint8_t* payload,
                     std::uint8_t* headers, const std::uint8_t* source, std::size_t stride,
                     unsigned width, unsigned height) {
    const SubblockSize size = SubblockSize::of(codec.samples);
    const std::size_t pixelBytes = codec.samples * codec.bytesPerSample;
    const Position last = order.kSubblockPositions[order.count - 1];
    const unsigned fullWidth = (last.x + 1u) * size.width, fullHeight = (last.y + 1u) * size.height;
    width = std::min(width, fullWidth);
    height = std::min(height, fullHeight);

    // Coders read whole subblocks: at an edge, zeros complete the picture.
    std::uint8_t completed[kMostBytes];
    if (width < fullWidth || height < fullHeight) {
        const std::size_t rowBytes = fullWidth * pixelBytes;
        std::memset(completed, 0, rowBytes * fullHeight);
        for (unsigned y = 0; y < height; ++y) {
            std::memcpy(completed + y * rowBytes, source + y * stride, width * pixelBytes);
        }
        source = completed;
        stride = rowBytes;
    }

    SubblockToEncode subblocks[kMostSubblocks];
    unsigned present = 0;
    for (unsigned k = 0; k < order.count; ++k) {
        const unsigned x = order.kSubblockPositions[k].x * size.width;
        const unsigned y = order.kSubblockPositions[k].y * size.height;
        headers[k] = 0;
        if (x >= width || y >= height) continue;
        const bool whole = x + size.width <= width && y + size.height <= height;
        subblocks[present++] = {source + y * stride + x * pixelBytes,
                                whole ? ~0u : validPositions(codec.samples, width - x, height - y),
                                &headers[k]};
    }
    const SubblockCoder& coder = coderFor(codec.format);
    const PairOffsets offsets = pairOffsets(codec, stride);
    return codec.storesRaw ? coder.store(subblocks, present, offsets, payload)
                           : coder.encode(subblocks, present, offsets, codec.footprint, payload);
}

std::size_t decompress(const Codec& codec, const SubblockOrderInfo& order,
                       std::uint8_t* destination, std::size_t stride, const std::uint8_t* payload,
                       std::size_t payloadSize, const std::uint8_t* headers) {
    const SubblockSize size = SubblockSize::of(codec.samples);
    const std::size_t pixelBytes = codec.samples * codec.bytesPerSample;
    const std::size_t down = size.height * stride, across = size.width * pixelBytes;
    SubblockToDecode subblocks[kMostSubblocks];
    for (unsigned k = 0; k < order.count; ++k) {
        const auto [column, row] = order.kSubblockPositions[k];
        std::uint8_t* const pixels = destination + row * down + column * across;
        subblocks[k] = {pixels, headers[k]};
        // Pixels are written at the very end. Until then their memory has time to come near. Where
        // a row begins in the middle of a cache line, its neighbour to the left fetches that one.
        for (unsigned y = 0; y < size.height; ++y) {
            __builtin_prefetch(pixels + y * stride + across - 1, 1);
        }
    }
    return coderFor(codec.format)
        .decode(subblocks, order.count, pairOffsets(codec, stride), codec.footprint, payload,
                payloadSize, showsDamage(codec.format, codec.order));
}

}  // namespace

std::size_t Codec::compressSubblock(std::uint8_t* payload, std::uint8_t& header,
                                    const std::uint8_t* source, std::size_t sourceStride,
                                    std::uint8_t width, std::uint8_t height) const {
    return compress(*this, kOneSubblock, payload, &header, source, sourceStride, width, height);
}

std::size_t Codec::decompressSubblock(std::uint8_t* destination, std::size_t stride,
                                      const std::uint8_t* payload, std::uint8_t header) const {
    return decompress(*this, kOneSubblock, destination, stride, payload, payloadBytes(header),
                      &header);
}

void Codec::compressMacroblocks(std::span<const Macroblock> run, std::size_t stride, unsigned width,
                                unsigned height) const {
    for (const auto& [pixels, payload, headers] : run) {
        compress(*this, subblocksOf(*this), payload, headers, pixels, stride, width, height);
    }
}

void Codec::decompressMacroblocks(std::span<const Macroblock> run, std::size_t stride) const {
    const SubblockOrderInfo& subblocks = subblocksOf(*this);
    for (const auto& [pixels, payload, headers] : run) {
        decompress(*this, subblocks, pixels, stride, payload, subblocks.count * budget, headers);
    }
}

std::size_t Codec::payloadBytes(std::uint8_t header) const {
    return payloadOf(kFormats[std::size_t(format)], footprint, header).bytes;
}

namespace {

/// Codings are footprints 0 to 3, and 4: every subblock stored raw.
constexpr unsigned kCodings = 5, kRaw = 4;

struct Placement {
    SubblockOrder order;
    std::uint8_t samples;
};
constexpr std::array<Placement, 5> kPlacements{{{SubblockOrder::native, 1},
                                                {SubblockOrder::native, 2},
                                                {SubblockOrder::native, 4},
                                                {SubblockOrder::interchange, 1},
                                                {SubblockOrder::interchangeTiles, 1}}};

constexpr bool exists(PixelFormat format, SubblockOrder order, unsigned coding) {
    using enum PixelFormat;
    const auto isOneOf = [&](auto... formats) { return ((format == formats) || ...); };
    const bool native = !isOneOf(R10in16, R12in16, RG10in16, RG12in16);
    const bool packed = isOneOf(P565, P4444, P5551, P1555, F11F11F10, E9995);
    switch (order) {
        case SubblockOrder::native:
            if (coding == 0 || coding == kRaw) return native;
            return native && !packed && coding == (format == RGBA10in16 ? 1 : 3);
        case SubblockOrder::interchange:
            return isOneOf(R8, R16, RG8, RG10in16, RG12in16, RG16, P1010102, RGBA8, RGBA16,
                           RGBA10in16);
        case SubblockOrder::interchangeTiles:
            return isOneOf(R8, R10in16, R12in16, R16);
    }
    return false;
}

constexpr std::size_t codecIndex(PixelFormat format, std::size_t placement, unsigned coding) {
    return (std::size_t(format) * kPlacements.size() + placement) * kCodings + coding;
}

/// Combinations that do not exist have no samples.
constexpr auto kCodecs = [] {
    std::array<Codec, kFormats.size() * kPlacements.size() * kCodings> codecs{};
    for (std::size_t f = 0; f < kFormats.size(); ++f) {
        for (std::size_t p = 0; p < kPlacements.size(); ++p) {
            for (unsigned coding = 0; coding < kCodings; ++coding) {
                const auto [order, samples] = kPlacements[p];
                if (!exists(PixelFormat(f), order, coding)) continue;
                const auto footprint = std::uint8_t(coding == kRaw ? 0 : coding);
                codecs[codecIndex(PixelFormat(f), p, coding)] = {
                    .bytesPerSample = kFormats[f].bytes,
                    .budget = footprint ? kFormats[f].budget[footprint] : 32u * kFormats[f].bytes,
                    .lossy = footprint != 0,
                    .format = PixelFormat(f),
                    .samples = samples,
                    .storesRaw = coding == kRaw,
                    .order = order,
                    .footprint = footprint};
            }
        }
    }
    return codecs;
}();

}  // namespace

const Codec* codecFor(PixelFormat format, unsigned samples, unsigned codecSetting,
                      SubblockOrder order, unsigned footprint) {
    const auto placement = std::ranges::find_if(kPlacements, [&](const Placement& each) {
        return each.order == order && each.samples == samples;
    });
    const bool raw = codecSetting == 1;
    if (std::size_t(format) >= kFormats.size() || placement == kPlacements.end() ||
        codecSetting > 1 || footprint > (raw ? 0u : 3u)) {
        return nullptr;
    }
    const Codec& codec = kCodecs[codecIndex(format, std::size_t(placement - kPlacements.begin()),
                                            raw ? kRaw : footprint)];
    return codec.samples ? &codec : nullptr;
}

}  // namespace Zarn::HalvaneCompressionGen2
