/// Words of primitive state that programs decide: what they hand from the vertices to the pixels,
/// and how their pixels are shaded. Pipelines and encoders put them together with their own.
#pragma once

#include <cstdint>

#include "driver/hardware/render_words.h"

namespace Zarn {

// ---- Outputs of vertex programs

/// Which of the outputs the hardware itself looks at. The mask of the outputs is cut into pieces;
/// each takes the whole mask and keeps its part.
struct VertexOutputSelects : Word<VertexOutputSelects> {
    struct Outputs : Field<0, 18> {};
    struct Separate : Flag<18> {};
    struct FirstOrSecond : Flag<19> {};
    struct Second : Flag<20> {};
    struct HighOutputs : Field<21, 3, 21> {};
    struct Special : Field<24, 3> {};
    struct Last : Flag<27> {};
    struct HighestOutputs : Field<28, 3, 28> {};
    using Fields = FieldList<Outputs, Separate, FirstOrSecond, Second, HighOutputs, Special, Last,
                             HighestOutputs>;

    /// Without the bits that the fragment program decides.
    constexpr VertexOutputSelects ofVertices() const {
        constexpr std::uint64_t own = 0xFF;
        return VertexOutputSelects(*this)
            .set<Outputs>(get<Outputs>() & own)
            .set<HighOutputs>(0)
            .set<HighestOutputs>(0);
    }
};
/// What the fragment program adds to the same word.
struct FragmentOutputSelects : Word<FragmentOutputSelects> {
    struct AnyInput : Flag<16> {};
    struct InFirstSlot : Flag<21> {};
    struct FirstPair : Flag<22> {};
    struct SecondPair : Flag<23> {};
    using Fields = FieldList<AnyInput, InFirstSlot, FirstPair, SecondPair>;
};

struct VertexOutputSize : Word<VertexOutputSize> {
    struct First : Field<0, 8> {};
    struct Second : Field<16, 8> {};
    using Fields = FieldList<First, Second>;
};

/// How many numbers the outputs have, by the way in which they are interpolated.
struct VaryingCounts : Word<VaryingCounts> {
    struct First : Field<0, 8> {};
    struct Second : Field<8, 8> {};
    struct Third : Field<16, 8> {};
    using Fields = FieldList<First, Second, Third>;
};
struct VaryingWords {
    PrimitiveStateKinds kinds = PrimitiveStateKinds{}
                                    .set<PrimitiveStateKinds::Varyings>(3)
                                    .set<PrimitiveStateKinds::AmplifiedVaryings>();
    VaryingCounts all[2];
    VaryingCounts amplified[2];  ///< those that differ from view to view
};
static_assert(sizeof(VaryingWords) == 20);

// ---- Inputs of fragment programs

/// In front of a list of inputs.
struct VaryingHeader : Word<VaryingHeader> {
    struct SlotEnd : Field<0, 7> {};  ///< one past the slots that are interpolated
    struct Components : Field<8, 7> {};
    using Fields = FieldList<SlotEnd, Components>;
};
/// An input of a program that shades pixels: up to four numbers, from the output of its vertices or
/// from the rasterizer.
struct VaryingEntry : Word<VaryingEntry> {
    struct ComponentsMinusOne : Field<0, 2> {};
    struct Interpolated : Flag<2> {};
    struct Mode : Field<3, 2> {};  ///< how it is interpolated; else which vertex gives the value
    struct Source : Field<5, 3> {};
    struct Slot : Field<8, 7> {};  ///< of the vertex program's outputs
    struct Destination : Field<16, 7> {};
    using Fields = FieldList<ComponentsMinusOne, Interpolated, Mode, Source, Slot, Destination>;
};

// ---- Fragment programs

struct FragmentStageNeeds : Word<FragmentStageNeeds> {
    struct UniformRegisterCode : Field<1, 3> {};
    struct ImageCode : Field<4, 5> {};
    struct SamplerCode : Field<9, 3> {};
    struct ConstantPhaseCode : Field<12, 4> {};
    // Inputs in the lists of the varying table.
    struct Inputs : Field<16, 7> {};
    struct MoreInputs : Field<24, 7> {};
    using Fields = FieldList<UniformRegisterCode, ImageCode, SamplerCode, ConstantPhaseCode, Inputs,
                             MoreInputs>;
};
/// The state-load program: below 4 GiB, at a multiple of 64.
struct FragmentStageProgram : Word<FragmentStageProgram> {
    struct LengthCode : Field<0, 2> {};
    struct Address : Field<6, 26, 6> {};
    using Fields = FieldList<LengthCode, Address>;
};
struct FragmentStageInputs : Word<FragmentStageInputs> {
    struct Address : Field<2, 30, 2> {};  ///< of the varying table, below 4 GiB
    using Fields = FieldList<Address>;
};
struct FragmentStageCode : Word<FragmentStageCode> {
    struct Code : Field<0, 4> {};
    using Fields = FieldList<Code>;
};
struct FragmentStateWords {
    PrimitiveStateKinds kinds = PrimitiveStateKinds{}.set<PrimitiveStateKinds::FragmentProgram>();
    FragmentStageNeeds needs;
    FragmentStageProgram program;
    FragmentStageInputs inputs;
    FragmentStageCode code;
};
static_assert(sizeof(FragmentStateWords) == 20);

// ---- Shading

struct RasterControl : Word<RasterControl> {
    struct FlushControl : Field<8, 2> {};
    struct VisibilityBoolean : Flag<14> {};
    struct VisibilityTest : Flag<15> {};
    struct ScissorTest : Flag<16> {};
    struct DepthBias : Flag<17> {};
    struct StencilFaces : Field<18, 2> {};
    struct TagWriteDisable : Flag<21> {};
    struct TwoPassOpaque : Flag<22> {};
    struct MidRenderCompute : Flag<23> {};
    struct SampleMaskSelect : Flag<25> {};
    struct TriangleMergeDisable : Flag<26> {};
    struct FromIndirectCommands : Flag<28> {};
    struct PassType : Field<29, 3> {};
    using Fields =
        FieldList<FlushControl, VisibilityBoolean, VisibilityTest, ScissorTest, DepthBias,
                  StencilFaces, TagWriteDisable, TwoPassOpaque, MidRenderCompute, SampleMaskSelect,
                  TriangleMergeDisable, FromIndirectCommands, PassType>;
};

struct TagFlush : Word<TagFlush> {
    struct Data : Field<0, 17> {};  ///< units of tile memory that are written
    struct VisibilityIndex : Field<17, 15> {};
    using Fields = FieldList<Data, VisibilityIndex>;
};

}  // namespace Zarn
