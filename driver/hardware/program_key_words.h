/// What a compiler is told about a program beside its source: a stream of records, each a block of
/// state that it builds into the code. The layout of the blocks is fixed; a word that no one sets
/// is still sent.
#pragma once

#include <array>
#include <cstdint>

#include "driver/hardware/draw_buffer_state.h"
#include "driver/hardware/word.h"

namespace Zarn {

/// Programs, the records that describe them, and the end of the stream share one space of numbers.
enum class _CorvicStreamToken : std::uint8_t {
    // Programs of the application.
    vertexProgram = 3,
    fragmentProgram = 4,
    tileProgram = 5,
    computeProgram = 6,
    dynamicLibrary = 8,
    objectProgram = 9,
    meshProgram = 10,

    // Programs of the driver.
    backgroundObject = 13,
    blitFragment = 14,
    blitVertex = 15,
    blitCompute = 16,
    blitSparse = 17,
    blitFastClear = 18,
    endOfTile = 19,
    renderPatch = 20,  // indirect execution
    renderRange = 21,
    computeRange = 22,
    computePatch = 23,
    bvhBuilder = 24,
    tileDispatchVertex = 25,
    passthroughObject = 26,
    clearVisibilityVertex = 28,
    passthroughVertex = 29,
    contextSave = 33,
    contextRestore = 34,
    threadgroupSizeOptimisation = 40,
    progressMarker = 41,
    controlFlowPredicate = 42,
    utility = 49,
    dummyFeedbackFragment = 50,
    geometrySetup = 54,  // geometry emulation
    geometryPostObject = 55,
    geometryPreMesh = 56,
    rateMapPatchVertex = 94,
    blitVertexFastClear = 95,
    statelessLibrary = 98,
    uberBlit = 101,
    tensorBlit = 103,
    tessellationObject = 104,

    // Records.
    vertexState = 60,
    objectState = 61,
    meshState = 62,
    fragmentState = 63,
    drawBuffers = 66,
    tileState = 67,
    backgroundObjectState = 68,
    endOfTileState = 69,
    blitFragmentConfiguration = 70,
    blitVertexConfiguration = 71,
    blitComputeConfiguration = 72,
    blitSparseConfiguration = 73,
    fastClearConfiguration = 74,
    firstVaryings = 75,
    secondVaryings = 76,
    computeState = 78,
    dynamicLibraryState = 79,
    bvhBuilderConfiguration = 85,
    predicateConfiguration = 86,
    tileDispatchConfiguration = 87,
    passthroughConfiguration = 88,
    statelessLibraryState = 99,
    uberBlitConfiguration = 100,
    tensorBlitConfiguration = 102,
    tessellationConfiguration = 105,

    end = 96,
};

/// First word of the stream.
struct ProgramKeyWord : Word<ProgramKeyWord> {
    struct Program : Field<0, 8> {};
    struct Mark : Constant<8, 24, 1> {};
    using Fields = FieldList<Program, Mark>;
};

struct KeyRecordHeader : Word<KeyRecordHeader> {
    struct Record : Field<0, 8> {};
    struct End : Field<8, 24> {};  ///< in words, from the start of the stream
    using Fields = FieldList<Record, End>;
};

/// A word that is sent but makes no difference between two states.
struct IgnoredWord {
    std::uint32_t value = 0;
    friend constexpr bool operator==(IgnoredWord, IgnoredWord) { return true; }
};

/// How to compile; the same for all stages.
struct CompileOptions : Word<CompileOptions> {
    struct PerformanceStatistics : Flag<0> {};
    struct UncheckedTextures : Flag<2> {};
    struct ShaderValidation : Flag<3> {};
    struct BufferBounds : Field<4, 3> {};  ///< one of four ways to check them
    struct WholeProgram : Flag<8> {};      ///< not only its inputs and outputs
    struct BinaryFunctions : Flag<9> {};
    struct RegisterLimit : Field<10, 16> {};
    struct DebugInfoCaching : Flag<26> {};
    struct StackShadow : Flag<27> {};
    struct OutOfBoundsFault : Flag<30> {};
    using Fields = FieldList<PerformanceStatistics, UncheckedTextures, ShaderValidation,
                             BufferBounds, WholeProgram, BinaryFunctions, RegisterLimit,
                             DebugInfoCaching, StackShadow, OutOfBoundsFault>;
};

// ---- Vertices, objects and meshes

struct VertexStageWord : Word<VertexStageWord, std::uint64_t> {
    struct ClipDistances : Field<0, 8> {};
    struct PartitionMode : Field<8, 2> {};
    struct FactorStepFunction : Field<10, 2> {};
    struct AmplificationMode : Field<12, 2> {};
    struct AmplificationCount : Field<14, 4> {};
    struct VaryingsFlag : Flag<18> {};
    struct CustomBorderColors : Flag<19> {};
    struct RasterizedPoints : Flag<20> {};
    struct Analysis : Flag<21> {};  ///< only what the vertices put out
    struct FactorFormat : Flag<22> {};
    struct InvariantPositions : Flag<23> {};
    struct FoldMultiplyAdd : Flag<24> {};
    struct BinaryFunctions : Flag<25> {};
    struct ConstantSamplers : Flag<26> {};
    using Fields = FieldList<ClipDistances, PartitionMode, FactorStepFunction, AmplificationMode,
                             AmplificationCount, VaryingsFlag, CustomBorderColors, RasterizedPoints,
                             Analysis, FactorFormat, InvariantPositions, FoldMultiplyAdd,
                             BinaryFunctions, ConstantSamplers>;
};

struct _CorvicVertexContextStateOVX {
    std::uint64_t immutableBuffers = 0;
    std::uint32_t depthCompareClampMask = 0;
    CompileOptions options;
    VertexStageWord stage;

    bool operator==(const _CorvicVertexContextStateOVX&) const = default;
};
static_assert(sizeof(_CorvicVertexContextStateOVX) == 24);

struct ObjectStageWord : Word<ObjectStageWord> {
    struct Bit0 : Flag<0> {};
    struct FirstMeshFlag : Flag<1> {};  ///< two facts about the mesh program behind it
    struct SecondMeshFlag : Flag<2> {};
    struct AmplificationCount : Field<3, 4> {};
    using Fields = FieldList<Bit0, FirstMeshFlag, SecondMeshFlag, AmplificationCount>;
};

struct MeshStageWord : Word<MeshStageWord> {
    struct AmplificationCount : Field<0, 4> {};
    struct VaryingsFlag : Flag<4> {};
    struct CustomBorderColors : Flag<5> {};
    struct Analysis : Flag<7> {};
    struct NoObjectStage : Flag<8> {};
    using Fields =
        FieldList<AmplificationCount, VaryingsFlag, CustomBorderColors, Analysis, NoObjectStage>;
};

template <class StageWord>
struct GridContextState {
    std::uint64_t immutableBuffers = 0;
    IgnoredWord reserved;
    CompileOptions options;
    StageWord stage;
    std::uint32_t maximumThreads = 0;  ///< in a threadgroup
    std::uint32_t payloadBytes = 0;
    IgnoredWord last;

    bool operator==(const GridContextState&) const = default;
};
using _CorvicObjectContextStateOVX = GridContextState<ObjectStageWord>;
using _CorvicMeshContextStateOVX = GridContextState<MeshStageWord>;
static_assert(sizeof(_CorvicMeshContextStateOVX) == 32);

// ---- Fragments and tiles

struct FragmentStageWord : Word<FragmentStageWord> {
    struct AlphaToCoverage : Flag<0> {};
    struct AlphaToOne : Flag<1> {};
    struct SampleCoverage : Flag<2> {};
    struct SampleCoverageInvert : Flag<3> {};
    struct LogicOperationEnabled : Flag<5> {};
    struct LogicOperation : Field<6, 5> {};
    struct AlphaTestEnabled : Flag<11> {};
    struct AlphaTestFunction : Field<12, 4> {};
    struct PointSmooth16 : Flag<16> {};  // set together
    struct PointSmooth18 : Flag<18> {};
    struct PrimitiveIDStrategy : Field<20, 3> {};
    using Fields = FieldList<AlphaToCoverage, AlphaToOne, SampleCoverage, SampleCoverageInvert,
                             LogicOperationEnabled, LogicOperation, AlphaTestEnabled,
                             AlphaTestFunction, PointSmooth16, PointSmooth18, PrimitiveIDStrategy>;
};

/// For each channel, a bit for each render target that stores it.
struct WriteMaskPlanes : Word<WriteMaskPlanes, std::uint64_t> {
    struct Bit3 : Field<0, 8> {};  // of the API's write mask
    struct Bit2 : Field<8, 8> {};
    struct Bit1 : Field<16, 8> {};
    struct Bit0 : Field<24, 8> {};
    struct Open : Field<32, 8> {};  ///< fixed when the pipeline is specialized
    using Fields = FieldList<Bit3, Bit2, Bit1, Bit0, Open>;
};

struct BlendWord : Word<BlendWord> {
    struct Enabled : Flag<0> {};
    struct SourceRGB : Field<1, 5> {};  // factors of the API + 1
    struct DestinationRGB : Field<6, 5> {};
    struct SourceAlpha : Field<11, 5> {};
    struct DestinationAlpha : Field<16, 5> {};
    struct OperationRGB : Field<21, 3> {};
    struct OperationAlpha : Field<24, 3> {};
    struct Open : Flag<27> {};  ///< the other fields cannot say it, or not yet
    using Fields = FieldList<Enabled, SourceRGB, DestinationRGB, SourceAlpha, DestinationAlpha,
                             OperationRGB, OperationAlpha, Open>;
};

struct FragmentOptionsWord : Word<FragmentOptionsWord> {
    struct OpenGLMode : Flag<1> {};
    struct CustomBorderColors : Flag<2> {};
    struct Discard : Flag<3> {};
    struct WriteRounding : Field<4, 2> {};  ///< of textures; 3 does not occur
    struct BinaryFunctions : Flag<6> {};
    struct ConstantSamplers : Flag<7> {};
    struct Bit8 : Flag<8> {};
    struct StatelessPipeline : Field<14, 2> {};
    struct LateBoundTargets : Flag<16> {};
    using Fields =
        FieldList<OpenGLMode, CustomBorderColors, Discard, WriteRounding, BinaryFunctions,
                  ConstantSamplers, Bit8, StatelessPipeline, LateBoundTargets>;
};

struct FragmentContextState {
    static constexpr std::uint32_t identityMap = 0x76543210, openMap = 0xFFFFFFFF;

    FragmentStageWord stage;
    IgnoredWord reserved;
    WriteMaskPlanes writeMasks;
    std::uint64_t immutableBuffers = 0;
    std::array<BlendWord, 8> blending{};
    std::uint32_t privateWord = 0;
    CompileOptions options;
    std::uint32_t renderTargetMap = identityMap;  ///< 4 bits for each attachment
    FragmentOptionsWord more;

    bool operator==(const FragmentContextState&) const = default;
};
static_assert(sizeof(FragmentContextState) == 72);

struct TileState {
    std::uint32_t maximumThreads = 0;
    struct Shape : Word<Shape> {
        struct MatchesTile : Flag<0> {};  ///< a threadgroup is as large as a tile
        using Fields = FieldList<MatchesTile>;
    } shape;

    bool operator==(const TileState&) const = default;
};
static_assert(sizeof(TileState) == 8);

// ---- Compute

struct ComputeStageWord : Word<ComputeStageWord> {
    struct Bit0 : Flag<0> {};  ///< never set, but part of a program's identity
    struct CustomBorderColors : Flag<1> {};
    struct SplitDispatches : Flag<2> {};
    struct WriteRounding : Field<3, 2> {};  ///< of textures; 3 does not occur
    struct BinaryFunctions : Flag<5> {};
    struct SimdBarrier : Flag<6> {};
    struct Bit7 : Flag<7> {};
    struct ConstantSamplers : Flag<8> {};
    struct KeepLoops : Flag<14> {};  ///< moves nothing out of them
    using Fields = FieldList<Bit0, CustomBorderColors, SplitDispatches, WriteRounding,
                             BinaryFunctions, SimdBarrier, Bit7, ConstantSamplers, KeepLoops>;
};

struct ComputeContextState {
    std::uint64_t immutableBuffers = 0;
    std::uint32_t maximumThreads = 0;  ///< in a threadgroup; 0: the compiler chooses
    CompileOptions options;
    ComputeStageWord stage;
    IgnoredWord last;

    bool operator==(const ComputeContextState&) const = default;
};
static_assert(sizeof(ComputeContextState) == 24);

// ---- Programs of the driver

struct BackgroundObjectWord : Word<BackgroundObjectWord, std::uint64_t> {
    // Of colour attachments, a bit or a code for each.
    struct Dimensions : Field<0, 16> {};  ///< 1 rows, 2 images, 3 volumes
    struct Layered : Field<16, 8> {};
    struct Clears : Field<24, 8> {};
    struct Loads : Field<32, 8> {};
    struct General : Flag<40> {};  ///< one program that serves many passes
    struct RenderTargetMode : Field<41, 3> {};
    using Fields = FieldList<Dimensions, Layered, Clears, Loads, General, RenderTargetMode>;
};

/// How the end of a tile stores one render target.
struct EndOfTileStore : Word<EndOfTileStore> {
    struct Block : Field<0, 8> {};  ///< 0: it lies in tile memory, else in what was spilled
    struct SourceFormat : Field<8, 5> {};
    struct Kind : Field<16, 8> {};  ///< of image
    struct GammaCorrection : Flag<24> {};
    struct HasCompanion : Flag<25> {};  ///< that tells which pages are there
    struct Components : Field<26, 3> {};
    struct InSoftware : Flag<29> {};
    using Fields =
        FieldList<Block, SourceFormat, Kind, GammaCorrection, HasCompanion, Components, InSoftware>;
};

struct EndOfTileStoredSlots : Word<EndOfTileStoredSlots> {
    struct Now : Field<0, 16> {};
    struct Open : Field<16, 16> {};  ///< decided when the pass ends
    using Fields = FieldList<Now, Open>;
};

struct EndOfTilePass : Word<EndOfTilePass> {
    struct Samples : Field<0, 4> {};
    struct BytesPerSample : Field<4, 8> {};
    struct HasStores : Flag<22> {};
    struct Software : Flag<23> {};
    struct Bit24 : Flag<24> {};
    struct General : Flag<25> {};  ///< one program that serves many passes
    using Fields = FieldList<Samples, BytesPerSample, HasStores, Software, Bit24, General>;
};

struct EndOfTileState {
    std::array<EndOfTileStore, 16> stores{};  ///< 0 to 7, then what they are resolved to
    std::uint32_t word16 = 0;
    IgnoredWord reserved;
    EndOfTileStoredSlots now;
    EndOfTilePass pass;

    bool operator==(const EndOfTileState&) const = default;
};
static_assert(sizeof(EndOfTileState) == 80);

/// How rectangles come to lie over the tiles of a render pass.
struct TileDispatchWord : Word<TileDispatchWord> {
    struct TwoRegions : Flag<0> {};
    struct FromMemory : Flag<1> {};  ///< the GPU finds the regions in a table
    struct OneLayer : Flag<2> {};
    using Fields = FieldList<TwoRegions, FromMemory, OneLayer>;
};

struct BvhBuilderWord : Word<BvhBuilderWord> {
    struct Kernel : Field<0, 30> {};
    struct Verifies : Flag<30> {};
    struct ForInstances : Flag<31> {};  ///< of kernels that have a form for them
    using Fields = FieldList<Kernel, Verifies, ForInstances>;
};

}  // namespace Zarn
