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
    struct SourceInPage : Flag<20> {};
    struct DestinationInPage : Flag<21> {};
    struct LongPattern : Flag<23> {};  ///< single bytes out of a pattern of several
    struct Texels : Flag<24> {};       ///< not just bytes
    using Fields = FieldList<SourceKind, ToBuffer, SourceIsInterchange, DestinationIsInterchange,
                             Format, SampleCountLog2, SourceHasOffset, HasRegion, HasSource, Scaled,
                             WholeBlocks, SourceInPage, DestinationInPage, LongPattern, Texels>;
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
    // Of indirect command buffers.
    firstSourceCommand = 103,
    firstCommand = 104,
    // Of requests to map pages.
    threadgroupMemory = 111,  ///< in bytes
};

/// The state word of programs that draw blits.
struct BlitFragmentWord : Word<BlitFragmentWord> {
    enum Source : std::uint32_t {
        texture = 0,
        buffer = 1,
        texel = 2,
        wideBuffer = 4,
        // Levels of a texture from the one before them, see `MipmapDrawValue`. The program makes
        // them in its tile, and stores them itself.
        mipmaps = 5,            ///< of any size
        halvedMipmaps = 6,      ///< each has just half the size
        mipmapsInTwoParts = 7,  ///< so have these; the tile has room for another texel
    };
    struct Operation : Field<0, 4> {};
    struct Samples : Field<4, 4> {};
    struct SourceIsInterchange : Flag<8> {};
    struct Format : Field<13, 5> {};  ///< see `BlitFormat`
    struct IsArray : Flag<18> {};     ///< of mipmaps
    using Fields = FieldList<Operation, Samples, SourceIsInterchange, Format, IsArray>;
};

/// What these can ask of a draw.
enum class BlitDrawValue : std::uint8_t {
    width = 65,  ///< of the region, in texels of the source
    height = 66,
    rowTexels = 67,  ///< of a buffer
    rowSamples = 68,
    sourceOrigin = 69,
    sourceSlice = 70,
};
/// The same numbers, where mipmaps are drawn.
enum class MipmapDrawValue : std::uint8_t {
    level = 65,  ///< the first that is made; counts from the base level
    width = 66,  ///< of that level
    height = 67,
    levelCount = 68,
    baseLevel = 69,
    sliceCount = 77,
};

/// The state word of programs that run for the vertices of points, one for each texel or command.
struct BlitVertexWord : Word<BlitVertexWord> {
    enum Work : std::uint32_t { copyTexels = 2, copyCommands = 4, resetCommands = 5 };
    struct Operation : Field<0, 3> {};
    struct Format : Field<3, 5> {};          ///< see `BlitFormat`
    struct TexelBytesLog2 : Field<8, 3> {};  ///< of all samples, rounded up
    struct SampleCountLog2 : Field<23, 2> {};
    struct SourceHasOffset : Flag<25> {};
    struct OfDispatches : Flag<27> {};  ///< the commands are; else they draw
    using Fields = FieldList<Operation, Format, TexelBytesLog2, SampleCountLog2, SourceHasOffset,
                             OfDispatches>;
};

/// Where the programs have their textures.
struct BlitTextureSlots {
    static constexpr std::uint32_t destination = 0, source = 1;
};

}  // namespace Zarn
