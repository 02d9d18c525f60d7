/// Memory of an indirect command buffer. Applications, kernels on the GPU and the driver's own
/// programs all write and read it. A header says where the records of each kind lie; those of one
/// kind follow each other, one for each command.
#pragma once

#include <cstddef>
#include <cstdint>

#include "driver/hardware/compute_words.h"
#include "driver/hardware/raster_state_words.h"
#include "driver/hardware/state_load_words.h"
#include "driver/hardware/token_words.h"

namespace Zarn {

struct IndirectSection {
    static constexpr std::uint32_t absent = 0xFFFFFFFF;
    std::uint32_t offset = absent;
    std::uint32_t stride = absent;  ///< bytes of a record
    friend bool operator==(const IndirectSection&, const IndirectSection&) = default;
};

/// For a buffer without one.
inline constexpr std::uint32_t noAttributeStride = 0xFFFFFFFF;

/// First word of the header.
struct IndirectBufferFlags : Word<IndirectBufferFlags> {
    struct Compute : Flag<0> {};  // else render
    struct InheritsPipeline : Flag<1> {};
    struct InheritsBuffers : Flag<2> {};
    struct AttributeStrides : Flag<3> {};
    using Fields = FieldList<Compute, InheritsPipeline, InheritsBuffers, AttributeStrides>;
};

// ---- Compute commands

struct IndirectComputeHeader {
    IndirectBufferFlags flags;
    std::uint32_t commandCount = 0, bufferCount = 0, commandTypes = 0;
    /// In the state-load program of a command: where it goes on in the program of its pipeline.
    std::uint32_t branchOffset = IndirectSection::absent;
    std::uint32_t readerValue = 36;  // for programs on the GPU
    IndirectSection slots, buffers, arguments, pipelineWords, stateLoads, threadgroupMemory,
        pipelines, sizes, kinds, attributeStrides;
};
static_assert(sizeof(IndirectComputeHeader) == 104);
static_assert(offsetof(IndirectComputeHeader, attributeStrides) == 0x60);

/// Called by the control stream of a pass; behind the last one stands a return word.
struct IndirectComputeSlot {
    Synchronise barrier;
    DirectLaunch launch;
    Synchronise end;
};
static_assert(sizeof(IndirectComputeSlot) == 40);

/// The driver's arguments of a dispatch.
struct IndirectDispatchArguments {
    static constexpr std::uint32_t threadgroupBuffers = 35;
    std::uint64_t tools = 0;
    std::uint64_t size = 0, threadsPerThreadgroup = 0;  ///< addresses in the size record
    std::uint64_t region = 0, self = 0;                 ///< addresses in this record
    std::uint64_t reserved0 = 0;
    std::uint32_t stageInRegion[6] = {};  ///< origin, then size
    std::uint64_t reserved1[8] = {};
    std::uint32_t threadgroupOffsets[threadgroupBuffers] = {};
    std::uint32_t reserved2 = 0;
};
static_assert(sizeof(IndirectDispatchArguments) == 280);
static_assert(offsetof(IndirectDispatchArguments, stageInRegion) == 0x30);
static_assert(offsetof(IndirectDispatchArguments, threadgroupOffsets) == 0x88);

struct IndirectThreadgroupMemory {
    std::uint32_t lengths[IndirectDispatchArguments::threadgroupBuffers] = {};
    std::uint32_t reserved = 0;
    std::uint32_t programBytes = 0;  ///< that the program takes for itself
    std::uint32_t sampleWords = 0;   ///< of its image block
};
static_assert(sizeof(IndirectThreadgroupMemory) == 152);
static_assert(offsetof(IndirectThreadgroupMemory, programBytes) == 0x90);

struct IndirectDispatchSize {
    std::uint32_t grid[3] = {};  ///< as the application gave it, in threads or threadgroups
    std::uint32_t threadsPerThreadgroup[3] = {};
    std::uint32_t imageBlock[2] = {};
};
static_assert(sizeof(IndirectDispatchSize) == 32);

struct IndirectPipelineWords {
    std::uint64_t words[3] = {};
};
static_assert(sizeof(IndirectPipelineWords) == 24);

/// One byte for each command.
struct IndirectDispatchKind : Word<IndirectDispatchKind, std::uint8_t> {
    struct Threads : Flag<0> {};  // the grid counts threads
    using Fields = FieldList<Threads>;
};

// ---- Pipelines

/// What a compute pipeline gives its commands, and kernels that encode commands on the GPU. They
/// find it through the pipeline's index.
struct IndirectPipelineRecord {
    BranchInstruction branch{0};  ///< to the program of the pipeline
    std::uint16_t reserved0 = 0;
    DirectLaunch launch;  ///< as far as the program decides it
    std::uint64_t reserved1[2] = {};
    std::uint32_t threadgroupBytes = 0, sampleWords = 0;
    std::uint32_t threadBytes = 0;     ///< of threadgroup memory, for each thread
    std::uint32_t simdGroupBytes = 0;  ///< for all SIMD groups together
    IndirectPipelineWords words;
};
static_assert(sizeof(IndirectPipelineRecord) == 96);
static_assert(offsetof(IndirectPipelineRecord, launch) == 8);
static_assert(offsetof(IndirectPipelineRecord, threadgroupBytes) == 56);
static_assert(offsetof(IndirectPipelineRecord, words) == 72);

// ---- Render commands

/// Which kinds of draw there can be.
struct IndirectRenderKinds : Word<IndirectRenderKinds> {
    struct InheritsPipeline : Flag<0> {};
    struct Patches : Flag<1> {};
    struct Draws : Flag<3> {};
    struct Meshes : Flag<4> {};
    using Fields = FieldList<InheritsPipeline, Patches, Draws, Meshes>;
};

/// State that commands bring along instead of taking it from their pass.
struct IndirectOwnStates : Word<IndirectOwnStates, std::uint16_t> {
    struct DepthStencilState : Flag<0> {};
    struct DepthBias : Flag<1> {};
    struct DepthTestBounds : Flag<2> {};
    struct DepthClipMode : Flag<3> {};
    struct CullMode : Flag<4> {};
    struct StencilReferenceValues : Flag<5> {};
    struct FrontFacingWinding : Flag<6> {};
    struct TriangleFillMode : Flag<7> {};
    struct BlendColor : Flag<8> {};
    struct ScissorRects : Flag<9> {};
    struct Viewports : Flag<10> {};
    using Fields = FieldList<DepthStencilState, DepthBias, DepthTestBounds, DepthClipMode, CullMode,
                             StencilReferenceValues, FrontFacingWinding, TriangleFillMode,
                             BlendColor, ScissorRects, Viewports>;
};

struct IndirectRenderHeader {
    static constexpr std::uint32_t objectThreadgroupBuffers = 31;

    IndirectBufferFlags flags;
    std::uint32_t commandCount = 0, vertexBufferCount = 0, fragmentBufferCount = 0;
    /// For programs on the GPU: 92 when the pipeline is inherited, else 104.
    std::uint32_t readerValue = 0, vertexReaderValue = IndirectSection::absent;
    /// In the state-load program of a stage: where it goes on in the program of the pipeline.
    std::uint32_t fragmentBranchOffset = IndirectSection::absent,
                  vertexBranchOffset = IndirectSection::absent;
    std::uint32_t reserved0[10] = {};
    IndirectRenderKinds kinds;
    std::uint32_t reserved1 = 0;
    std::uint32_t objectBufferCount = 0, objectReaderValue = IndirectSection::absent,
                  objectBranchOffset = IndirectSection::absent, objectThreadgroupCount = 0;
    std::uint32_t meshBufferCount = 0, meshReaderValue = IndirectSection::absent,
                  meshBranchOffset = IndirectSection::absent;
    /// In the stream of a command.
    std::uint32_t statePointersOffset = 0, launchOffset = 16, drawOffset = 16, endOffset = 16;
    IndirectSection streams, states;
    IndirectSection fragmentStateLoads, fragmentBuffers, vertexStateLoads, vertexBuffers,
        objectStateLoads, objectBuffers, meshStateLoads, meshBuffers;
    IndirectSection vertexArguments, objectArguments, meshArguments, fragmentArguments;
    IndirectSection vertexPipelines, objectPipelines, meshPipelines, fragmentPipelines;
    IndirectSection drawBases, meshSizes;
    std::uint32_t reserved2[8] = {};
    IndirectOwnStates ownStates;
    std::uint16_t reserved3 = 0;
    std::uint8_t scissorRectCount = 0, viewportCount = 0;
    std::uint16_t reserved4 = 0;
    IndirectSection attributeStrides, patches;
    std::uint32_t reserved5[2] = {};
    IndirectSection pipelines;
    std::uint32_t reserved6[2] = {};
    IndirectSection objectThreadgroupLengths, objectThreadgroupOffsets;
};
static_assert(sizeof(IndirectRenderHeader) == 380);
static_assert(offsetof(IndirectRenderHeader, kinds) == 0x48);
static_assert(offsetof(IndirectRenderHeader, streams) == 0x7C);
static_assert(offsetof(IndirectRenderHeader, vertexArguments) == 0xCC);
static_assert(offsetof(IndirectRenderHeader, drawBases) == 0x10C);
static_assert(offsetof(IndirectRenderHeader, ownStates) == 0x13C);
static_assert(offsetof(IndirectRenderHeader, pipelines) == 0x15C);

/// Sizes of the records that only pipelines fill in.
struct IndirectRenderBytes {
    static constexpr std::uint32_t pipelineWords = 40, pipeline = 16;
};

/// The driver's arguments of a stage. Draws of patches say there where their indices lie.
struct IndirectStageArguments {
    std::uint64_t tools = 0;
    std::uint64_t drawBase = 0, baseInstanceInDrawBase = 0;  ///< addresses
    std::uint64_t baseInstance = 0;
    std::uint64_t patchIndices = 0, controlPointIndices = 0;
    std::uint64_t reserved0 = 0;
    std::uint64_t self = 0;
    std::uint64_t reserved1 = 0;
    std::uint64_t meshGrid = 0, meshThreads = 0;  ///< addresses in the mesh size
    std::uint64_t reserved2[4] = {};
    std::uint32_t hasPatchIndices = 0, controlPoints = 0;
    std::uint64_t reserved3[3] = {};

    /// In the place of indices that a draw does not have.
    static constexpr std::uint64_t noIndices = 0x1'EEEE'1111;
};
static_assert(sizeof(IndirectStageArguments) == 152);
static_assert(offsetof(IndirectStageArguments, self) == 0x38);
static_assert(offsetof(IndirectStageArguments, meshGrid) == 0x48);
static_assert(offsetof(IndirectStageArguments, hasPatchIndices) == 0x78);

struct IndirectDrawBase {
    std::int64_t vertex = 0;
    std::uint64_t instance = 0;
};
static_assert(sizeof(IndirectDrawBase) == 16);

struct IndirectMeshSize {
    std::uint32_t grid[3] = {};
    std::uint32_t threadsPerObjectThreadgroup[3] = {}, threadsPerMeshThreadgroup[3] = {};
    std::uint32_t threadgroups[3] = {};
    std::uint8_t reserved[3] = {};
    std::uint8_t countsThreads = 0;  ///< the grid, instead of threadgroups
};
static_assert(sizeof(IndirectMeshSize) == 52);

struct IndirectPatch {
    std::uint32_t pipelineFlags = 0;
    std::uint32_t scale = 0;  ///< of the factors, in half precision
};
static_assert(sizeof(IndirectPatch) == 8);

/// What the hardware looks at among the outputs of a vertex program; the last ones are there for
/// the fragment program.
struct IndirectOutputSelects : Word<IndirectOutputSelects> {
    struct Outputs : Field<0, 8> {};
    struct Separate : Flag<18> {};
    struct FirstOrSecond : Flag<19> {};
    struct Second : Flag<20> {};
    struct Special : Field<24, 3> {};
    struct Last : Flag<27> {};
    struct AnyInput : Flag<16> {};
    struct InFirstSlot : Flag<21> {};
    struct FirstPair : Flag<22> {};
    struct SecondPair : Flag<23> {};
    using Fields = FieldList<Outputs, Separate, FirstOrSecond, Second, Special, Last, AnyInput,
                             InFirstSlot, FirstPair, SecondPair>;
};

/// State of a command with a pipeline of its own. Before it has one, the faces are the only words
/// that mean something.
struct IndirectPipelineState {
    static constexpr FaceControl untested =
        FaceControl{}.set<FaceControl::DepthWriteDisabled>().set<FaceControl::DepthCompare>(7);

    FragmentStateWords fragment;
    PrimitiveStateKinds kinds;
    RasterControl control = RasterControl::fromRaw(0xFFFFFFFF);
    FaceControl front = untested, back = untested;
    float depthClamp = 0;
    IndirectOutputSelects outputs;
    VaryingCounts varyings[2];
    PrimitiveControl primitives;
    TagFlush flush;
    VertexOutputSize outputSize;
    VaryingCounts amplifiedVaryings[2];
};
static_assert(sizeof(IndirectPipelineState) == 72);
static_assert(offsetof(IndirectPipelineState, kinds) == 0x14);

/// What starts its vertex program.
struct IndirectVertexLaunch {
    StateUpdate update = StateUpdate{}
                             .set<StateUpdate::ProgramNeeds>()
                             .set<StateUpdate::Program>()
                             .set<StateUpdate::Outputs>();
    VertexStageNeeds needs;
    VertexStageProgram program;
    VertexStageOutputs outputs;
    VertexStageMode mode;
};
static_assert(sizeof(IndirectVertexLaunch) == 20);

/// State of a command that takes its pipeline from the pass: only what depends on the draw.
struct IndirectInheritedState {
    PrimitiveStateKinds programKinds =
        PrimitiveStateKinds{}.set<PrimitiveStateKinds::Primitives>(1);
    FragmentStageProgram program;
    PrimitiveStateKinds faceKinds =
        PrimitiveStateKinds{}.set<PrimitiveStateKinds::BeforeTableIndices>(0x48);
    FaceControl front, back;
};
static_assert(sizeof(IndirectInheritedState) == 20);

// ---- State-load programs of commands

/// Hands the tables of a command to its program: addresses in pairs of temporary registers.
struct IndirectStateLoad {
    static constexpr std::size_t size = 128;
    static constexpr std::uint16_t padding = 0x0018;

    // The first registers of the pairs.
    static constexpr std::uint32_t arguments = 2, pass = 4, buffers = 6, pipeline = 8,
                                   threadgroupOffsets = 12, attributeStrides = 14;

    // How it ends: at a branch to the program of the command, or back in that of its pass.
    static constexpr std::uint8_t branchEnd[] = {0x62, 0x81, 0,    0,    0,    0,    0,
                                                 0,    0x72, 0x29, 0x20, 0x00, 0x04, 0x14};
    static constexpr std::uint8_t returnEnd[] = {0x7E, 0x29, 0x42, 0x0A, 0xA4, 0x00, 0x04, 0x14};
};

}  // namespace Zarn
