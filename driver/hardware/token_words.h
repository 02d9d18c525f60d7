/// Words by which the front ends of the GPU learn of viewports, of primitives that the driver draws
/// itself, and of what programs need.
#pragma once

#include <cstdint>

#include "driver/hardware/word.h"

namespace Zarn {

/// First word of the viewports.
struct ViewportHeader : Word<ViewportHeader> {
    struct Mark : Constant<10, 2, 3> {};  ///< regions and transforms follow
    struct CountMinusOne : Field<12, 4> {};
    using Fields = FieldList<Mark, CountMinusOne>;
};

/// The tiles of 32 pixels that a viewport can touch. Both ends belong to it.
struct ClipRegion {
    struct Columns : Word<Columns> {
        struct Last : Field<0, 9, 5> {};
        struct First : Field<16, 9, 5> {};
        struct Mark : Constant<31, 1, 1> {};
        using Fields = FieldList<Last, First, Mark>;
    };
    struct Rows : Word<Rows> {
        struct Last : Field<0, 9, 5> {};
        struct First : Field<16, 9, 5> {};
        using Fields = FieldList<Last, First>;
    };
    /// Behind it, no target has pixels.
    static constexpr std::uint32_t largestExtent = (Columns::Last::limit + 1)
                                                   << Columns::Last::drop;

    Columns columns;
    Rows rows;
    friend constexpr bool operator==(const ClipRegion&, const ClipRegion&) = default;
};
static_assert(sizeof(ClipRegion) == 8);

struct ViewportFlags : Word<ViewportFlags> {
    struct Overlap : Flag<0> {};
    using Fields = FieldList<Overlap>;
};

// ---- Primitive blocks: vertices and state of a few primitives in one piece

/// Which of the optional words follow.
struct PrimitiveBlockKinds : Word<PrimitiveBlockKinds> {
    struct Choice : Field<8, 2> {};  ///< 2: with a word of its own
    struct First : Flag<16> {};
    struct Second : Flag<17> {};
    struct Third : Flag<18> {};
    struct Fourth : Flag<19> {};
    struct Before : Field<0, 8> {};
    struct Between : Field<10, 6> {};
    struct Behind : Field<20, 3> {};
    struct CoversPass : Flag<23> {};  ///< a single triangle does
    struct Last : Field<24, 8> {};
    using Fields =
        FieldList<Choice, First, Second, Third, Fourth, Before, Between, Behind, CoversPass, Last>;
};

struct PrimitiveBlockLayout : Word<PrimitiveBlockLayout> {
    struct Vertices : Field<0, 9> {};
    struct ExtraBytes : Field<9, 10> {};
    struct Unnamed : Field<19, 2> {};
    struct PadWords : Field<21, 6> {};
    struct Others : Field<27, 5> {};
    using Fields = FieldList<Vertices, ExtraBytes, Unnamed, PadWords, Others>;
};

struct PrimitiveBlockTail : Word<PrimitiveBlockTail, std::uint64_t> {
    struct First : Field<0, 40> {};
    struct VertexBytesMinusOne : Field<40, 6> {};
    struct Second : Field<46, 2> {};
    struct Multisampled : Flag<48> {};
    struct Last : Field<49, 15> {};
    using Fields = FieldList<First, VertexBytesMinusOne, Second, Multisampled, Last>;
};

/// What every block begins with, in front of the optional words.
struct PrimitiveBlockStart {
    std::uint32_t programNeeds, program;  ///< `FragmentStageNeeds` and `FragmentStageProgram`
    std::uint32_t first;
    PrimitiveBlockKinds kinds;
    std::uint32_t other;
};
static_assert(sizeof(PrimitiveBlockStart) == 20);
/// Behind the optional words: layout and tail.
inline constexpr std::size_t primitiveBlockEndBytes =
    sizeof(PrimitiveBlockLayout) + sizeof(PrimitiveBlockTail);
/// Then three bytes for each primitive name its corners, rounded up to whole words.
constexpr std::size_t primitiveCornerBytes(std::size_t primitives) {
    return (3 * primitives + 3) / 4 * 4;
}

/// Where such a block lies. Blocks that cross a page of 32 KiB name the second page too.
struct PrimitiveBlockControl : Word<PrimitiveBlockControl, std::uint64_t> {
    static constexpr std::uint64_t onePage = 0x200E, twoPages = 0x230E;
    struct Pages : Field<0, 4> {};  ///< the lowest bits of the two marks
    struct OptionalWords : Field<4, 4> {};
    struct Mark : Field<8, 8> {};
    struct VerticesMinusOne : Field<16, 7> {};
    struct Parity : Flag<23> {};
    using Fields = FieldList<Pages, OptionalWords, Mark, VerticesMinusOne, Parity>;
};
struct PrimitiveBlockAddress : Word<PrimitiveBlockAddress, std::uint64_t> {
    struct Address : Field<0, 38, 2> {};
    struct OtherPage : Field<51, 12, 15> {};
    using Fields = FieldList<Address, OtherPage>;
};

// ---- What a vertex program needs

struct VertexStageKind : Word<VertexStageKind> {
    struct Mark : Constant<0, 32, 0x4000002E> {};
    using Fields = FieldList<Mark>;
};
struct VertexStageNeeds : Word<VertexStageNeeds> {
    struct UniformRegisterCode : Field<1, 3> {};
    struct ImageCode : Field<4, 5> {};
    struct SamplerCode : Field<9, 3> {};
    struct ConstantPhaseCode : Field<12, 4> {};
    struct SpecialOutputs : Flag<31> {};
    using Fields =
        FieldList<UniformRegisterCode, ImageCode, SamplerCode, ConstantPhaseCode, SpecialOutputs>;
};
/// The state-load program: below 4 GiB, at a multiple of 64.
struct VertexStageProgram : Word<VertexStageProgram> {
    struct LengthCode : Field<0, 2> {};
    struct IndirectCommand : Flag<2> {};
    struct Address : Field<6, 26, 6> {};
    using Fields = FieldList<LengthCode, IndirectCommand, Address>;
};
struct VertexStageOutputs : Word<VertexStageOutputs> {
    struct First : Field<0, 8> {};
    struct Blocks : Field<8, 8> {};  ///< of 8 outputs, less one
    struct Second : Field<16, 8> {};
    using Fields = FieldList<First, Blocks, Second>;
};
struct VertexStageMode : Word<VertexStageMode> {
    struct ProvokingVertex : Field<0, 2> {};
    struct Special : Flag<2> {};
    struct Discards : Field<4, 2> {};  ///< 3 when nothing is rasterized
    struct PrimitiveIdentifier : Flag<6> {};
    using Fields = FieldList<ProvokingVertex, Special, Discards, PrimitiveIdentifier>;
};
/// How often each vertex is processed.
struct VertexStageAmplification : Word<VertexStageAmplification> {
    struct ViewsMinusOne : Field<0, 3> {};
    using Fields = FieldList<ViewsMinusOne>;
};

}  // namespace Zarn
