/*
 * Turns the description of a sampler, given by an application or by the constants of a compiled
 * program, into one comparable `SamplerDescriptor`, and that into what the GPU reads. Both
 * constructors fill the same filter and mode words, so the later steps need not know where a
 * sampler came from. `operator<` orders descriptors so that equal ones can be found again.
 * `samplerStateFields` then packs the state word, and `borderColorWords` puts a custom border
 * colour into the layout of its pixel format. Nothing here keeps state between calls.
 */
#include "driver/resources/sampler.h"

#include <algorithm>
#include <bit>
#include <tuple>

#include "driver/common/bits.h"
#include "driver/common/half.h"
#include "driver/resources/textures/texture_format.h"
#include "platform/tellan/tlq_descriptors.h"

namespace Zarn {
namespace {

using Filters = SamplerFilterWord;
using Modes = SamplerModeWord;

/// The driver's code of each comparison of the API.
constexpr std::uint8_t compareCodes[] = {1, 2, 6, 3, 4, 7, 5, 8};

struct FilterChoice {
    std::uint64_t minification, magnification, mipmaps;
};

// The filter word has just one bit each for linear minification and magnification, which cannot
// tell a third filter from nearest. The mode word therefore keeps the API's numbers as well, and
// `samplerStateFields` reads those.
void setFilters(SamplerDescriptor& sampler, const FilterChoice& choice) {
    sampler.filters.set<Filters::Mipmapped>(choice.mipmaps != TLQSamplerMipFilterNone)
        .set<Filters::LinearMipmaps>(choice.mipmaps == TLQSamplerMipFilterLinear)
        .set<Filters::LinearMinification>(choice.minification == TLQSamplerFilterLinear)
        .set<Filters::LinearMagnification>(choice.magnification == TLQSamplerFilterLinear);
    sampler.modes.set<Modes::MinFilter>(choice.minification)
        .set<Modes::MagFilter>(choice.magnification);
}

}  // namespace

SamplerDescriptor::SamplerDescriptor(const TLQSamplerDescriptor& descriptor)
    : lodMinClamp(descriptor.lodMinClamp),
      lodMaxClamp(descriptor.lodMaxClamp),
      lodBias(descriptor.lodBias),
      label(descriptor.label),
      resourceIndex(descriptor.resourceIndex) {
    setFilters(*this, {descriptor.minFilter, descriptor.magFilter, descriptor.mipFilter});
    // A comparison outside the table leaves the code at 0, which `samplerStateFields` takes as no
    // comparison. The codes in the table start at 1 to keep 0 free for that.
    if (descriptor.compareFunction < std::size(compareCodes)) {
        filters.set<Filters::Compare>(compareCodes[descriptor.compareFunction]);
    }
    modes.set<Modes::MaxAnisotropy>(descriptor.maxAnisotropy)
        .set<Modes::AddressS>(descriptor.sAddressMode)
        .set<Modes::AddressT>(descriptor.tAddressMode)
        .set<Modes::AddressR>(descriptor.rAddressMode)
        .set<Modes::NormalizedCoordinates>(descriptor.normalizedCoordinates)
        .set<Modes::LODAverage>(descriptor.lodAverage)
        .set<Modes::ArgumentBuffers>(descriptor.supportArgumentBuffers)
        .set<Modes::BorderColor>(descriptor.borderColor)
        .set<Modes::ForceSeams>(descriptor.forceSeamsOnCubemapFiltering)
        .set<Modes::ReductionMode>(descriptor.reductionMode);
    // The colour and its format are kept only when the border uses them. Otherwise two samplers
    // that differ just in an unused colour would compare as different and not be shared.
    if (descriptor.borderColor == TLQSamplerBorderColorCustom) {
        customBorderColor = descriptor.customBorderColorValue;
        borderPixelFormat = descriptor.pixelFormat;
    }
}

// The label, the resource index and the custom border colour keep their defaults, and so does the
// mode bit for argument buffers. A sampler that needs a slot must therefore be given one by its
// maker, as `allocateBindlessConstantSampler` does with `forceSlot`.
SamplerDescriptor::SamplerDescriptor(const MetadataTable& constantSampler)
    : lodMinClamp(constantSampler.get<float>(9)),
      lodMaxClamp(constantSampler.get<float>(10)),
      lodBias(constantSampler.get<float>(13)) {
    const auto field = [&](unsigned number) { return constantSampler.u8(number); };
    // The table has magnification in field 3, before minification in field 4, so the initialisers
    // are named to keep the two from being swapped.
    setFilters(*this, {.minification = field(4), .magnification = field(3), .mipmaps = field(5)});
    // This field already holds the driver's code, so unlike the API's comparison it does not go
    // through `compareCodes`.
    filters.set<Filters::Compare>(field(7));
    modes.set<Modes::AddressS>(field(0))
        .set<Modes::AddressT>(field(1))
        .set<Modes::AddressR>(field(2))
        .set<Modes::NormalizedCoordinates>(constantSampler.flag(6))
        .set<Modes::MaxAnisotropy>(field(8))
        .set<Modes::BorderColor>(field(11))
        .set<Modes::ReductionMode>(field(15));
}

/// Numbers go by their bits: a NaN must have a place in the order too.
bool operator<(const SamplerDescriptor& a, const SamplerDescriptor& b) {
    // Only a consistent order matters, not a numeric one: by bits, negative numbers come after
    // positive ones, and 0.0 and -0.0 count as different. The label is viewed, not copied, so a
    // key must not outlive its descriptor.
    const auto key = [](const SamplerDescriptor& sampler) {
        const auto bits = [](float number) { return std::bit_cast<std::uint32_t>(number); };
        return std::tuple(sampler.filters.raw(), sampler.modes.raw(), bits(sampler.lodMinClamp),
                          bits(sampler.lodMaxClamp), bits(sampler.lodBias),
                          sampler.customBorderColor, sampler.borderPixelFormat,
                          std::string_view(sampler.label), sampler.resourceIndex);
    };
    return key(a) < key(b);
}

// ---- The GPU's word

namespace {

constexpr std::uint64_t thirdFilter = 2;

// `mode` indexes tables of eight entries and must be below 8. Mode 2, for example, becomes 1 with
// normalized coordinates, but 0 with pixel coordinates, the same as mode 0.
std::uint64_t addressCode(std::uint64_t mode, bool normalized) {
    constexpr std::uint8_t ofNormalized[] = {0, 5, 1, 2, 3, 3, 4, 4};
    constexpr std::uint8_t ofPixels[] = {0, 5, 0, 0, 3, 3, 4, 4};  // nothing repeats
    return (normalized ? ofNormalized : ofPixels)[mode];
}

}  // namespace

// The word leaves out the LOD bias, LOD averaging and the reduction mode, though they still tell
// descriptors apart. The override of the quality of service is not applied here either;
// `SamplerGen2` adds it to the result.
SamplerStateFields samplerStateFields(const SamplerDescriptor& descriptor) {
    using Word = SamplerStateFields;
    // Goes from the driver's code to the GPU's. Comparison 2 of the API, for example, is code 6 in
    // `compareCodes` and becomes 4 here. Entry 0 has no effect of its own, since `CompareEnabled`
    // is then off.
    constexpr std::uint8_t compare[16] = {6, 7, 2, 0, 3, 1, 4, 5, 6, 7, 6, 6, 6, 6, 6, 6};
    const auto& modes = descriptor.modes;
    const auto compareCode = descriptor.filters.get<Filters::Compare>();
    // The two bits add up to the GPU's number: 0 without mipmaps, 1 for nearest, 2 for linear.
    const auto mipmaps = descriptor.filters.get<Filters::Mipmapped>() +
                         descriptor.filters.get<Filters::LinearMipmaps>();
    const bool normalized = modes.get<Modes::NormalizedCoordinates>();
    const auto min = modes.get<Modes::MinFilter>(), mag = modes.get<Modes::MagFilter>();
    // If either direction asks for the third filter, both get it, so the word does not mix it with
    // another one.
    const bool third = min == thirdFilter || mag == thirdFilter;

    Word word;
    word.clampLevels(descriptor.lodMinClamp, descriptor.lodMaxClamp)
        .set<Word::MagFilter>(third ? thirdFilter : mag)
        .set<Word::MinFilter>(third ? thirdFilter : min)
        .set<Word::AddressS>(addressCode(modes.get<Modes::AddressS>(), normalized))
        .set<Word::AddressT>(addressCode(modes.get<Modes::AddressT>(), normalized))
        .set<Word::AddressR>(addressCode(modes.get<Modes::AddressR>(), normalized))
        .set<Word::PixelCoordinates>(!normalized)
        .set<Word::Compare>(compare[compareCode])
        .set<Word::CompareEnabled>(compareCode != 0)
        .set<Word::BorderColor>(modes.get<Modes::BorderColor>())
        .set<Word::ForceSeams>(modes.get<Modes::ForceSeams>());
    // With pixel coordinates both fields stay as the word starts out. A descriptor of all zeros
    // also takes that way, so its anisotropy of 0 does not reach the logarithm. An anisotropy of
    // 16 gives 4, and 3 is rounded up to 2.
    if (normalized) {
        word.set<Word::Anisotropy>(ceilLog2(modes.get<Modes::MaxAnisotropy>()))
            .set<Word::MipFilter>(mipmaps);
    }
    return word;
}

// ---- Custom border colours

namespace {

using Channels = std::array<std::uint32_t, 4>;

// Widths are looked up by the channel of the colour, not by the place of the stored word. A width
// of 0 makes the channel 0.
struct ChannelWidths {
    std::array<std::uint8_t, 4> bits{};
    std::uint8_t extraBits = 0;  ///< of precision, below those of the format
};

// Formats with a gamma encoding get 12 bits for the first three channels instead of 8, while the
// fourth stays at 8. A format that is not listed has no widths, so its border comes out as all
// zeros.
ChannelWidths borderWidths(const TextureFormat& format) {
    switch (format.hardwareCode) {
        case 0:
        case 1:
        case 10:
        case 40:
        case 116:
        case 117:
        case 118:
            if (format.gammaEncoding != eZarnTextureFormatGammaEncoding::none) {
                return {{12, 12, 12, 8}};
            }
            return {{8, 8, 8, 8}};
        case 9:
        case 17:
        case 35:
        case 37:
        case 39:
        case 50:
            return {{16, 16, 16, 16}};
        case 11:
            return {{5, 6, 5, 0}};
        case 12:
            return {{4, 4, 4, 4}};
        case 13:
            return {{1, 5, 5, 5}};
        case 14:
            return {{5, 5, 5, 1}};
        case 33:
        case 49:
        case 56:
            return {{32, 32, 32, 32}};
        case 38:
            return {{10, 10, 10, 2}};
        case 119:
        case 120:
            return {{8, 8, 8, 8}, 6};
        default:
            return {};
    }
}

// `count` must be below 64, since a shift by the full width is undefined.
constexpr std::uint64_t lowBits(std::uint64_t value, unsigned count) {
    return value & ((1ull << count) - 1);
}

/// `value` as a channel of `bits` bits.
std::uint32_t borderChannel(std::uint32_t value, eZarnTextureFormatComponentType type,
                            unsigned bits, unsigned extraBits) {
    using enum eZarnTextureFormatComponentType;
    const auto number = std::bit_cast<float>(value);
    // Must come before the switch: the signed case takes `bits - 1`, which would wrap around at 0.
    if (bits == 0) return 0;
    switch (type) {
        // Scales to the largest number and cuts off the fraction: with 8 bits, 0.5 gives 127. With
        // 6 extra bits, 1.0 gives 255 << 6, or 16320. The comparison is false for NaN, which
        // becomes 0 like negative numbers.
        case unorm: {
            const auto one = float(lowBits(~0ull, bits) << extraBits);
            return number > 0 ? std::uint32_t(std::uint64_t(std::min(number, 1.0f) * one)) : 0;
        }
        // One bit goes to the sign, so with 8 bits 1.0 is 127, and -1.0 is -127, whose low 8 bits
        // are 129. NaN fails the comparison with itself and becomes 0.
        case snorm: {
            const auto one = float(lowBits(~0ull, bits - 1) << extraBits);
            const auto scaled = number == number ? std::clamp(number, -1.0f, 1.0f) * one : 0;
            return std::uint32_t(lowBits(std::uint64_t(std::int64_t(scaled)), bits + extraBits));
        }
        // Integers are cut off, not clamped: 300 in 8 bits becomes 44.
        case uint:
        case sint:
            return std::uint32_t(lowBits(value, bits));
        case real:
            return bits == 32 ? value : halfBits(number);
        case extended:
            break;
    }
    return 0;
}

/// The channel of the colour that each stored channel takes, by how the format reads them.
/// Formats that are not here have no custom border.
ChannelMap storedChannels(const ChannelMap& swizzle) {
    struct Row {
        ChannelMap swizzle, stored;
    };
    // Where the swizzle only reorders channels, `stored` is its inverse. With "ARGB", red is read
    // from the last stored channel and green from the first, so the stored order is "GBAR". With
    // "RRRG" the second stored channel is read as alpha, hence "RA00".
    static constexpr Row rows[] = {
        {"0001", "RGBA"}, {"R001", "RGBA"}, {"RG01", "RGBA"}, {"RRR1", "RGBA"}, {"RGB1", "RGBA"},
        {"RRRR", "RGBA"}, {"RGRR", "RGBA"}, {"RGBR", "RGBA"}, {"RGBG", "RGBA"}, {"RGBA", "RGBA"},
        {"BGR1", "BGRA"}, {"BGRR", "BGRA"}, {"BGRA", "BGRA"}, {"ABGR", "ABGR"}, {"ARGB", "GBAR"},
        {"RRRG", "RA00"}, {"000R", "A000"},
    };
    const auto* row = std::find_if(std::begin(rows), std::end(rows),
                                   [&](const Row& each) { return each.swizzle == swizzle; });
    return row == std::end(rows) ? ChannelMap{} : row->stored;
}

}  // namespace

// Each word is found in two steps: `storedChannels` says which channel of the colour belongs in
// its place, then `borderChannel` converts that channel to the format's type and width.
std::array<std::uint32_t, 4> borderColorWords(const SamplerDescriptor& descriptor) {
    Channels words{};
    if (descriptor.modes.get<Modes::BorderColor>() != TLQSamplerBorderColorCustom) return words;
    const auto& format =
        Fenwo::TextureFormatTable::chooseTextureFormatOBJC(descriptor.borderPixelFormat);
    const auto [bits, extraBits] = borderWidths(format);
    const auto stored = storedChannels(format.swizzle);
    for (unsigned i = 0; i < words.size(); ++i) {
        // Sources below red are constants and take nothing from the colour, so their word stays 0.
        // The subtraction that follows gives an index into the colour, which needs the sources
        // from red on to be consecutive.
        if (stored[i] < ChannelSource::red) continue;
        const auto channel = unsigned(stored[i]) - unsigned(ChannelSource::red);
        words[i] = borderChannel(descriptor.customBorderColor[channel], format.componentType,
                                 bits[channel], extraBits);
    }
    return words;
}

}  // namespace Zarn
