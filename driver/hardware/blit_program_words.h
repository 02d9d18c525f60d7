/// What the programs of hardware blits are compiled for, and what they can ask of a launch. Whoever
/// stands in for them reads the same.
#pragma once

#include <cstdint>

#include "driver/hardware/word.h"

namespace Zarn {

/// The state word of their keys.
struct BlitComputeWord : Word<BlitComputeWord> {
    enum Source : std::uint32_t { texture, buffer, none };
    struct SourceKind : Field<0, 2> {};
    struct ToBuffer : Flag<2> {};
    struct SourceIsInterchange : Flag<4> {};
    struct DestinationIsInterchange : Flag<6> {};
    struct Format : Field<8, 5> {};  ///< see `BlitFormat`; of buffers, the size of an element
    struct SampleCountLog2 : Field<13, 2> {};
    struct SourceHasOffset : Flag<15> {};
    struct HasRegion : Flag<16> {};
    struct HasSource : Flag<17> {};
    struct Scaled : Flag<18> {};
    struct WholeBlocks : Flag<19> {};  ///< there are threads for texels outside the region
    // The address is that of an entry in a page table; `rowTexels` says where in the page.
    struct DestinationInPage : Flag<20> {};
    struct SourceInPage : Flag<21> {};
    struct LongPattern : Flag<23> {};  ///< single bytes out of a pattern of several
    struct Texels : Flag<24> {};       ///< not just bytes
    using Fields = FieldList<SourceKind, ToBuffer, SourceIsInterchange, DestinationIsInterchange,
                             Format, SampleCountLog2, SourceHasOffset, HasRegion, HasSource, Scaled,
                             WholeBlocks, DestinationInPage, SourceInPage, LongPattern, Texels>;
};

/// Two sides of something in texels.
struct TexelPair : Word<TexelPair> {
    struct X : Field<0, 16> {};
    struct Y : Field<16, 16> {};
    using Fields = FieldList<X, Y>;

    static constexpr TexelPair of(std::uint32_t x, std::uint32_t y) {
        return TexelPair{}.set<X>(x).set<Y>(y);
    }
};

/// Values by the number under which compilers ask for them.
enum class BlitValue : std::uint8_t {
    sourceAddress = 51,  ///< two words; a fill has its texel or its pattern there
    destinationAddress = 52,
    rowTexels = 67,  ///< of a buffer
    sourceOrigin = 69,
    sourceSlice = 71,
    destinationOrigin = 86,
    destinationSlice = 87,
    firstTexel = 88,  ///< of the first thread
    scaleX = 89,
    scaleY = 90,
    scaleDepth = 91,
    size = 101,  ///< of the region
};

/// Where the programs have their textures.
struct BlitTextureSlots {
    static constexpr std::uint32_t destination = 0, source = 1;
};

}  // namespace Zarn
