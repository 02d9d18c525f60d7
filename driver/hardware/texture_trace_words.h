/// How a texture is described to tools that record what the GPU works on: after the identifier of
/// its resource come these three words.
#pragma once

#include <cstdint>

#include "driver/hardware/word.h"

namespace Zarn {

// Extents are kept as their last index, so 65536 still fits into 16 bits: 1920 columns are stored
// as 1919. An extent of 0 less one would be cut to 65535.
struct TracedTextureSize : Word<TracedTextureSize, std::uint64_t> {
    struct LastColumn : Field<0, 16> {};
    struct LastRow : Field<16, 16> {};
    struct LastDepthSlice : Field<32, 16> {};
    struct LastLayer : Field<48, 16> {};
    using Fields = FieldList<LastColumn, LastRow, LastDepthSlice, LastLayer>;
};

// The upper half is that of `TracedTextureSize`; the lower is one 32-bit count, not less one. No
// bit tells the two forms apart, so a reader must know which was written.
struct TracedBufferSize : Word<TracedBufferSize, std::uint64_t> {
    struct Texels : Field<0, 32> {};
    struct LastDepthSlice : Field<32, 16> {};
    struct LastLayer : Field<48, 16> {};
    using Fields = FieldList<Texels, LastDepthSlice, LastLayer>;
};

struct TracedTextureKind : Word<TracedTextureKind, std::uint64_t> {
    struct PixelFormat : Field<0, 12> {};
    struct TextureType : Field<12, 4> {};
    struct Usage : Field<16, 8> {};
    struct StorageMode : Field<24, 4> {};
    struct CPUCacheMode : Field<28, 4> {};
    // This and the next two flags keep the order of bits 0 to 2 in
    // `ZarnTextureCompressionSettings`; its bit 3 lies apart, at 57.
    struct CompressWheneverPossible : Flag<32> {};
    struct CompressionOff : Flag<33> {};
    struct CompressionOffOverride : Flag<34> {};
    // `set` cuts the count to its low four bits, so `LevelsHigh` needs the whole count too: 17
    // gives 1 here and 16 there, which add up again.
    struct Levels : Field<35, 4> {};
    struct BaseLevel : Field<39, 4> {};
    struct ViewLevels : Field<43, 4> {};
    struct LastSample : Field<47, 4> {};
    struct Rotation : Field<51, 4> {};
    struct SurfacePlane : Field<55, 2> {};
    struct FullCompressor : Flag<57> {};
    // What the level counts above have no room for.
    struct LevelsHigh : Field<59, 1, 4> {};
    struct BaseLevelHigh : Field<60, 1, 4> {};
    struct ViewLevelsHigh : Field<61, 1, 4> {};
    using Fields = FieldList<PixelFormat, TextureType, Usage, StorageMode, CPUCacheMode,
                             CompressWheneverPossible, CompressionOff, CompressionOffOverride,
                             Levels, BaseLevel, ViewLevels, LastSample, Rotation, SurfacePlane,
                             FullCompressor, LevelsHigh, BaseLevelHigh, ViewLevelsHigh>;
};

struct TracedTextureMemory : Word<TracedTextureMemory, std::uint64_t> {
    struct PlatformFlag : Flag<0> {};
    struct OnSurface : Flag<1> {};
    struct BufferOnSurface : Flag<2> {};
    struct IsView : Flag<3> {};
    struct ForcedMemoryOrder : Flag<4> {};
    struct HasRows : Flag<5> {};
    struct BlockTiled : Flag<6> {};
    struct Compressed : Flag<7> {};
    struct HasFurtherUsage : Flag<9> {};  ///< bits above the eight of `Usage`
    // Takes the usage unshifted and keeps bits 16 to 23: 0x10001 leaves 1 in `Usage` and reads
    // back as 0x10000 here. Bits 8 to 15 are in neither field.
    struct FurtherUsage : Field<21, 8, 16> {};
    struct HeapOrBufferBacked : Flag<29> {};
    struct Footprint : Field<30, 8> {};
    using Fields = FieldList<PlatformFlag, OnSurface, BufferOnSurface, IsView, ForcedMemoryOrder,
                             HasRows, BlockTiled, Compressed, HasFurtherUsage, FurtherUsage,
                             HeapOrBufferBacked, Footprint>;
};

}  // namespace Zarn
