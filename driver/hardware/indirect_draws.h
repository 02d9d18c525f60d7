/// Draws of indirect command buffers: what the memory of such a buffer holds for each of them, what
/// pipelines give them, and what a pass tells the programs that prepare a range of them.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "driver/hardware/draw_buffer_state.h"
#include "driver/hardware/indirect_command_buffer.h"
#include "driver/hardware/raster_state_words.h"
#include "driver/hardware/token_words.h"

namespace Zarn {

// ---- Commands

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

/// Primitive state that a pipeline decides for its draws. Before a command has a pipeline, the
/// faces are the only words that mean something.
struct IndirectPrimitiveState {
    static constexpr FaceControl untested =
        FaceControl{}.set<FaceControl::DepthWriteDisabled>().set<FaceControl::DepthCompare>(7);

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
static_assert(sizeof(IndirectPrimitiveState) == 52);

/// State of a command with a pipeline of its own.
struct IndirectPipelineState {
    FragmentStateWords fragment;
    IndirectPrimitiveState primitive;
};
static_assert(sizeof(IndirectPipelineState) == 72);

/// In a block of primitive state: the program that runs before that for fragments. Commands and
/// their pass hand over their tables in one each; `StateUpdate::ProgramOnly` says it for vertices.
struct CommandFragmentProgram : Flag<20> {};

/// Single values in front of a draw: for the vertex stage, and for all behind it.
struct VertexStateSetting {
    StateUpdate update;
    std::uint32_t value = 0;
};
struct PrimitiveStateSetting {
    PrimitiveStateKinds kinds;
    std::uint32_t value = 0;
};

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
    PrimitiveStateKinds programKinds = PrimitiveStateKinds{}.set<CommandFragmentProgram>();
    FragmentStageProgram program;
    PrimitiveStateKinds faceKinds =
        PrimitiveStateKinds{}.set<PrimitiveStateKinds::BeforeTableIndices>(0x48);
    FaceControl front, back;
};
static_assert(sizeof(IndirectInheritedState) == 20);

// ---- Pipelines

/// What a render pipeline gives its draws, and programs that encode draws on the GPU. They find it
/// through the pipeline's index. What belongs to a stage that the pipeline lacks is zero.
struct IndirectRenderPipelineRecord {
    struct Flags : Word<Flags, std::uint8_t> {
        struct Rasterizes : Flag<0> {};
        struct HasFragmentProgram : Flag<2> {};
        /// What the fragment program does to its targets depends on the pass; the rest says how.
        struct PassDecides : Flag<4> {};
        struct ReadsTargets : Flag<5> {};
        struct Multisampled : Flag<6> {};
        struct MayDiscard : Flag<7> {};  ///< or replace what it sees
        using Fields = FieldList<Rasterizes, HasFragmentProgram, PassDecides, ReadsTargets,
                                 Multisampled, MayDiscard>;
    };
    /// Addresses, one for each stage.
    struct Tables {
        std::uint64_t fragment = 0, vertex = 0, object = 0, mesh = 0;
    };

    static BranchInstruction noBranch() {
        BranchInstruction branch;
        branch.instruction = 0;
        return branch;
    }

    BranchInstruction vertexBranch = noBranch();  ///< to the program of the stage
    std::uint16_t reserved0[6] = {};
    BranchInstruction fragmentBranch = noBranch();
    LocalMemoryWords fragmentMemory;
    LoadShaderHeader fragmentHeader;
    std::uint16_t reserved1 = 0;
    IndirectPrimitiveState primitive;
    RasterStateWords raster;
    IndirectVertexLaunch launch;
    std::uint32_t reserved2 = 0;
    FragmentStateWords fragment;
    std::uint32_t reserved3[5] = {};  ///< of pipelines that tessellate: commands cannot have them
    Flags flags;
    std::uint8_t reserved4[7] = {};
    Tables links, constructors;
    std::uint64_t reserved5[7] = {};
    std::uint64_t targetsRead = 0, targetsWritten = 0;  ///< if the pass decides; four bits each
    std::uint64_t reserved6[3] = {};
};
static_assert(sizeof(IndirectRenderPipelineRecord) == 344);
static_assert(offsetof(IndirectRenderPipelineRecord, fragmentBranch) == 0x12);
static_assert(offsetof(IndirectRenderPipelineRecord, primitive) == 0x28);
static_assert(offsetof(IndirectRenderPipelineRecord, raster) == 0x5C);
static_assert(offsetof(IndirectRenderPipelineRecord, launch) == 0x70);
static_assert(offsetof(IndirectRenderPipelineRecord, fragment) == 0x88);
static_assert(offsetof(IndirectRenderPipelineRecord, flags) == 0xB0);
static_assert(offsetof(IndirectRenderPipelineRecord, links) == 0xB8);
static_assert(offsetof(IndirectRenderPipelineRecord, targetsRead) == 0x130);

// ---- Executions

/// What the program that prepares draws gets to know of their pass.
struct IndirectDrawExecution {
    enum Range : std::uint32_t { inMemory, known };
    enum Pipeline : std::uint8_t { inherited = 1, own };
    /// Commands that the CPU knows, in place of an address.
    struct KnownRange : Word<KnownRange, std::uint64_t> {
        struct First : Field<0, 32> {};
        struct Last : Field<32, 32> {};
        using Fields = FieldList<First, Last>;
    };

    std::uint32_t rangeKind = known;
    std::uint32_t gap04 = 0;
    /// Its address, or a `KnownRange`.
    std::uint64_t range = 0;
    std::uint64_t gap10[3] = {};
    std::uint8_t inheritsBuffers = 0;
    std::uint8_t gap29[15] = {};
    std::uint32_t constant38 = 14;
    std::uint32_t gap3C[3] = {};
    std::uint8_t pipeline = own;
    std::uint8_t gap49[3] = {};

    // Of an inherited pipeline. Addresses are left out: programs start behind those of the pass.
    IndirectVertexLaunch launch;
    std::uint32_t gap60 = 0;
    FragmentStateWords fragment;
    std::uint64_t gap78 = 0;
    RasterStateWords raster;
    std::uint32_t gap94[7] = {};
    LocalMemoryWords fragmentMemory;
    LoadShaderHeader fragmentHeader;
    std::uint16_t gapBE[9] = {};
    BranchInstruction vertexBranch = IndirectRenderPipelineRecord::noBranch();
    std::uint16_t gapD6[2] = {};
    BranchInstruction fragmentBranch = IndirectRenderPipelineRecord::noBranch();
    std::uint32_t gapE0[13] = {};

    // By these, programs whose targets were open find out what they do to them.
    std::array<std::uint8_t, 8> attachments{};  ///< of the outputs; 0xFF: none
    std::uint32_t gap11C = 0;
    _CorvicDrawBufferState drawBuffers;
    std::array<float, 4> blendColor{};
    std::uint32_t gap158[98] = {};
};
static_assert(sizeof(IndirectDrawExecution) == 736);
static_assert(offsetof(IndirectDrawExecution, inheritsBuffers) == 0x28);
static_assert(offsetof(IndirectDrawExecution, constant38) == 0x38);
static_assert(offsetof(IndirectDrawExecution, launch) == 0x4C);
static_assert(offsetof(IndirectDrawExecution, fragment) == 0x64);
static_assert(offsetof(IndirectDrawExecution, raster) == 0x80);
static_assert(offsetof(IndirectDrawExecution, fragmentMemory) == 0xB0);
static_assert(offsetof(IndirectDrawExecution, vertexBranch) == 0xD0);
static_assert(offsetof(IndirectDrawExecution, fragmentBranch) == 0xDA);
static_assert(offsetof(IndirectDrawExecution, attachments) == 0x114);
static_assert(offsetof(IndirectDrawExecution, drawBuffers) == 0x120);
static_assert(offsetof(IndirectDrawExecution, blendColor) == 0x148);

/// A range that lies in memory, for the program that reads it. All are addresses.
struct IndirectRangeRecord {
    std::uint64_t commands = 0;
    std::uint64_t range = 0;
    std::uint64_t preparation = 0;  ///< numbers of the draw that prepares the commands
    std::uint64_t entry = 0;        ///< called by the control stream
};
static_assert(sizeof(IndirectRangeRecord) == 32);

}  // namespace Zarn
