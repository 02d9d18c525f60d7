/// Blocks of primitive state that encoders fill for their draws; those of pipelines stand beside
/// them in the control stream. The GPU puts both together.
#pragma once

#include "driver/hardware/depth_stencil_words.h"
#include "driver/hardware/raster_state_words.h"

namespace Zarn {

/// For one side of the triangles: half of a `StencilWord`.
struct StencilFaceWord : Word<StencilFaceWord> {
    using Face = StencilWord::Face<0>;
    using Fields = FieldList<Face::WriteMask, Face::ReadMask, Face::Pass, Face::DepthFailure,
                             Face::StencilFailure, Face::Compare>;
};

/// Tests of depth and stencil, lines and points, visibility.
struct DrawRasterWords {
    using Kinds = PrimitiveStateKinds;

    Kinds kinds = Kinds{}
                      .set<Kinds::DrawRasterControl>()
                      .set<Kinds::DrawFrontFace>()
                      .set<Kinds::DrawFrontStencil>()
                      .set<Kinds::DrawBackFace>()
                      .set<Kinds::DrawBackStencil>()
                      .set<Kinds::DrawTagFlush>();
    RasterControl control =
        RasterControl{}.set<RasterControl::FlushControl>(2).set<RasterControl::StencilFaces>(1);
    FaceControl front = untested;
    StencilFaceWord frontStencil = unstenciled;
    FaceControl back = untested;
    StencilFaceWord backStencil = unstenciled;
    TagFlush visibility;

private:
    static constexpr std::uint64_t always = 7, onePixel = 15;
    static constexpr FaceControl untested = FaceControl{}
                                                .set<FaceControl::LineWidth>(onePixel)
                                                .set<FaceControl::DepthWriteDisabled>()
                                                .set<FaceControl::DepthCompare>(always);
    static constexpr StencilFaceWord unstenciled =
        StencilFaceWord{}.set<StencilFaceWord::Face::Compare>(always);
};
static_assert(sizeof(DrawRasterWords) == 28);

/// How primitives are cut.
struct DrawPrimitiveWords {
    PrimitiveStateKinds kinds =
        PrimitiveStateKinds{}.set<PrimitiveStateKinds::DrawPrimitiveControl>();
    PrimitiveControl control = PrimitiveControl{}
                                   .set<PrimitiveControl::FlatShadeVertex>(1)
                                   .set<PrimitiveControl::ClipMode>(1);
};
static_assert(sizeof(DrawPrimitiveWords) == 8);

/// What of the vertex program's outputs the hardware looks at, how often each vertex is processed,
/// and how much comes out.
struct OutputWords {
    using Kinds = PrimitiveStateKinds;

    Kinds kinds =
        Kinds{}.set<Kinds::OutputSelects>().set<Kinds::Amplification>().set<Kinds::OutputSize>();
    std::uint32_t selects = 0;  ///< `VertexOutputSelects` and `FragmentOutputSelects` together
    std::uint32_t amplification = 0;  ///< less one
    VertexOutputSize size;
};
static_assert(sizeof(OutputWords) == 16);

struct TableIndexWords {
    PrimitiveStateKinds kinds = PrimitiveStateKinds{}.set<PrimitiveStateKinds::TableIndices>();
    TableIndices indices;
};
static_assert(sizeof(TableIndexWords) == 8);

}  // namespace Zarn
