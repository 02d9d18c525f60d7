#include "driver/codec/codec.h"

#include "driver/codec/compressor.h"

namespace Zarn::HalvaneCompressionGen2 {

namespace {

/// Which compressors exist. Codings are footprints 0 to 3, and 4: every subblock stored raw.
constexpr unsigned kCodings = 5, kRaw = 4;

struct Placement {
    SubblockOrder order;
    unsigned samples;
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

template <PixelFormat F, unsigned placement, unsigned coding>
constexpr Codec makeCodec() {
    constexpr auto order = kPlacements[placement].order;
    if constexpr (exists(F, order, coding)) {
        constexpr unsigned footprint = coding == kRaw ? 0 : coding;
        using C = Compressor<F, kPlacements[placement].samples, coding == kRaw, order, footprint>;
        return {C::traits.bytes,         C::budget,
                footprint != 0,          C::compressSubblock,
                C::decompressSubblock,   C::compressMacroblock,
                C::decompressMacroblock, C::payloadBytes};
    } else {
        return {};
    }
}

template <std::size_t... i>
constexpr std::array<Codec, sizeof...(i)> makeCodecs(std::index_sequence<i...>) {
    constexpr std::size_t perFormat = kPlacements.size() * kCodings;
    return {makeCodec<PixelFormat(i / perFormat), i % perFormat / kCodings, i % kCodings>()...};
}

constexpr auto kCodecs =
    makeCodecs(std::make_index_sequence<kFormats.size() * kPlacements.size() * kCodings>{});

}  // namespace

const Codec* codecFor(PixelFormat format, unsigned samples, unsigned codecSetting,
                      SubblockOrder order, unsigned footprint) {
    const auto placement = std::find_if(
        kPlacements.begin(), kPlacements.end(),
        [&](const Placement& each) { return each.order == order && each.samples == samples; });
    if (std::size_t(format) >= kFormats.size() || placement == kPlacements.end() || footprint > 3 ||
        codecSetting > 1 || (codecSetting == 1 && footprint != 0)) {
        return nullptr;
    }
    const std::size_t row =
        std::size_t(format) * kPlacements.size() + std::size_t(placement - kPlacements.begin());
    const Codec& codec = kCodecs[row * kCodings + (codecSetting ? kRaw : footprint)];
    return codec.bytesPerSample ? &codec : nullptr;
}

}  // namespace Zarn::HalvaneCompressionGen2
