/// The word by which the GPU knows a sampler, and the two packed words of the description from
/// which it is made.
#pragma once

#include <algorithm>
#include <cstdint>

#include "driver/hardware/word.h"

namespace Zarn {

struct SamplerFilterWord : Word<SamplerFilterWord, std::uint16_t> {
    struct Compare : Field<0, 4> {};  ///< a code of its own; 0: does not compare
    struct Mipmapped : Flag<5> {};
    struct LinearMipmaps : Flag<6> {};
    struct LinearMinification : Flag<7> {};
    struct LinearMagnification : Flag<8> {};
    using Fields =
        FieldList<Compare, Mipmapped, LinearMipmaps, LinearMinification, LinearMagnification>;
};

/// Values are those of the API.
struct SamplerModeWord : Word<SamplerModeWord> {
    struct MaxAnisotropy : Field<0, 5> {};
    struct AddressS : Field<5, 3> {};
    struct AddressT : Field<8, 3> {};
    struct AddressR : Field<11, 3> {};
    struct NormalizedCoordinates : Flag<14> {};
    struct LODAverage : Flag<15> {};
    struct MinFilter : Field<16, 2> {};
    struct MagFilter : Field<18, 2> {};
    struct ArgumentBuffers : Flag<20> {};
    struct BorderColor : Field<21, 2> {};
    struct ForceSeams : Flag<24> {};
    struct ReductionMode : Field<25, 2> {};
    using Fields =
        FieldList<MaxAnisotropy, AddressS, AddressT, AddressR, NormalizedCoordinates, LODAverage,
                  MinFilter, MagFilter, ArgumentBuffers, BorderColor, ForceSeams, ReductionMode>;
};

/// Lies in the array of sampler states, in the constants of programs and in argument tables.
struct SamplerStateFields : Word<SamplerStateFields, std::uint64_t> {
    struct LODMinimum : Field<0, 10> {};  ///< levels in steps of 1/64
    struct LODMaximum : Field<10, 10> {};
    struct Anisotropy : Field<20, 3> {};  ///< logarithm of the sample count
    struct MagFilter : Field<23, 2> {};
    struct MinFilter : Field<25, 2> {};
    struct MipFilter : Field<27, 2> {};
    struct AddressS : Field<29, 3> {};
    struct AddressT : Field<32, 3> {};
    struct AddressR : Field<35, 3> {};
    struct PixelCoordinates : Flag<38> {};
    struct Compare : Field<39, 3> {};
    struct CompareEnabled : Flag<42> {};
    struct QualityOfService : Field<43, 11> {};
    struct BorderColor : Field<55, 2> {};
    struct ForceSeams : Flag<57> {};
    using Fields = FieldList<LODMinimum, LODMaximum, Anisotropy, MagFilter, MinFilter, MipFilter,
                             AddressS, AddressT, AddressR, PixelCoordinates, Compare,
                             CompareEnabled, QualityOfService, BorderColor, ForceSeams>;

    /// A NaN counts as the base level. `highest` holds for both when it is the lower one.
    constexpr SamplerStateFields& clampLevels(float lowest, float highest) {
        const auto field = [](float level) {
            constexpr float lastLevel = 14, steps = 64;
            return level > 0 ? std::uint64_t(std::min(level, lastLevel) * steps) : 0;
        };
        return set<LODMinimum>(field(std::min(lowest, highest))).set<LODMaximum>(field(highest));
    }
    /// The one field that changes in a sampler that exists: the kernel overrides it for all.
    constexpr SamplerStateFields& overrideQualityOfService(std::uint32_t state) {
        return set<QualityOfService>(state != 0 ? 0x7CF : 0);
    }
};

}  // namespace Zarn
