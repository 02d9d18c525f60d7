/// Blocks of primitive state that render pipelines fix: how triangles are cut, which of their
/// pixels are shaded, and in what order. Encoders put the depth and stencil test into them.
#pragma once

#include "driver/hardware/primitive_state_words.h"

namespace Zarn {

/// What the rasterizer makes pixels of.
enum class RasterObject : std::uint8_t {
    triangles = 0,
    lines = 1,
    smallPoints = 2,
    points = 4,
    triangleLines = 5,
    trianglePoints = 6,
    rectangles = 7,
};

/// For one side of the triangles.
struct FaceControl : Word<FaceControl> {
    struct StencilReference : Field<0, 8> {};
    struct LineWidth : Field<8, 10> {};  ///< of points too
    struct FillMode : Field<18, 2> {};
    struct LastPixelOfLine : Flag<20> {};
    struct DepthWriteDisabled : Flag<21> {};
    struct DepthQualifier : Field<22, 2> {};  ///< how a program may move the depth
    struct DepthCompare : Field<24, 3> {};
    struct ObjectType : Field<28, 4> {};  ///< a `RasterObject`
    using Fields = FieldList<StencilReference, LineWidth, FillMode, LastPixelOfLine,
                             DepthWriteDisabled, DepthQualifier, DepthCompare, ObjectType>;
};

struct RasterStateWords {
    using Kinds = PrimitiveStateKinds;

    Kinds kinds = Kinds{}
                      .set<Kinds::PipelineRasterControl>()
                      .set<Kinds::PipelineFrontFace>()
                      .set<Kinds::PipelineBackFace>()
                      .set<Kinds::PipelineTagFlush>();
    RasterControl control = RasterControl{}.set<RasterControl::FlushControl>(2);
    FaceControl front = untested, back = untested;
    TagFlush flush;

private:
    static constexpr std::uint64_t always = 7;
    static constexpr FaceControl untested =
        FaceControl{}.set<FaceControl::DepthWriteDisabled>().set<FaceControl::DepthCompare>(always);
};
static_assert(sizeof(RasterStateWords) == 20);

struct PrimitiveControl : Word<PrimitiveControl> {
    struct CullMode : Field<0, 2> {};
    struct DepthClamp : Flag<5> {};
    struct Pretransformed : Flag<6> {};  ///< vertices are in pixels already
    struct FlatShadeVertex : Field<7, 2> {};
    struct ClipMode : Field<10, 2> {};
    struct PrimitiveIdentifier : Flag<12> {};
    struct FrontFace : Flag<16> {};
    struct RasterizerDiscard : Flag<17> {};
    using Fields = FieldList<CullMode, DepthClamp, Pretransformed, FlatShadeVertex, ClipMode,
                             PrimitiveIdentifier, FrontFace, RasterizerDiscard>;
};

struct PrimitiveControlWords {
    using Kinds = PrimitiveStateKinds;

    Kinds kinds = Kinds{}.set<Kinds::DepthClamp>().set<Kinds::PipelinePrimitiveControl>();
    float depthClamp = 0;
    PrimitiveControl control = PrimitiveControl{}.set<PrimitiveControl::FlatShadeVertex>(1);
};
static_assert(sizeof(PrimitiveControlWords) == 12);

}  // namespace Zarn
