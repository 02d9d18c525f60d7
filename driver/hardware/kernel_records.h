/// The records that pass from the driver to the kernel: the commands in a command buffer's kernel
/// command buffer, the blocks beside them in the sideband buffer, and the arguments of queues and
/// submissions. The encoders write them, the far side reads them; both only through this file.
///
/// All numbers are little-endian. `gapXXX` are bytes from offset XXX on that nobody writes or that
/// stay 0; space for records is handed out zeroed.
#pragma once

#include <cstddef>
#include <cstdint>

#include "driver/hardware/word.h"

#define ZARN_SIZE(record, bytes) static_assert(sizeof(record) == (bytes))
#define ZARN_OFFSET(record, member, offset) static_assert(offsetof(record, member) == (offset))

/// What a wait or signal command says about its event.
struct GantrelKernelCommandSignalOrWaitEventArgs {
    std::uint32_t eventName;
    std::uint32_t timeoutMS;
    std::uint64_t value;
};
ZARN_SIZE(GantrelKernelCommandSignalOrWaitEventArgs, 16);

/// Arguments of one submission, filled by `fillCommandBufferArgs`.
struct GantrelCommandQueueCommandBufferArgs {
    std::uint64_t deadline;
    std::uint32_t deadlineNamespaceID;
};

namespace Zarn {

// --- Kernel commands -------------------------------------------------------------------------

enum class KernelCommand : std::uint32_t {
    updateSparseMapping = 16,
    copySparseMapping = 17,
    encoder = 0x10000,
    dropGroup = 0x10002,
    dashboardFinalize = 0x10003,
    waitEvent = 0x10004,
    signalEvent = 0x10005,
    signalEventAgents = 0x10006,
};

/// Every kernel command starts with this; `size` counts it and leads to the next command.
struct KernelCommandHeader {
    KernelCommand command;
    std::uint32_t size;
};
ZARN_SIZE(KernelCommandHeader, 8);

/// The command keeps a resource group's contents no longer.
struct DropGroupCommand {
    KernelCommandHeader header;
    std::uint16_t group;
    std::uint8_t gap00A[6];
};
ZARN_SIZE(DropGroupCommand, 16);

struct DashboardFinalizeCommand {
    static constexpr std::uint16_t noIndex = 0xFFFF;

    KernelCommandHeader header;
    std::uint64_t values[4];
    std::uint16_t indices[4];
};
ZARN_SIZE(DashboardFinalizeCommand, 48);
ZARN_OFFSET(DashboardFinalizeCommand, indices, 40);

struct EventCommand {
    KernelCommandHeader header;
    GantrelKernelCommandSignalOrWaitEventArgs event;
};
ZARN_SIZE(EventCommand, 24);

/// Followed by room for entries; `entryCount` of them are written.
struct SparseMappingCommand {
    KernelCommandHeader header;
    std::uint32_t source;  ///< the heap, 0 without one; of a copy the source texture
    std::uint32_t texture;
    std::uint32_t entryCount;
};
ZARN_SIZE(SparseMappingCommand, 20);

/// A run of consecutive hardware tiles.
struct SparseMappingEntry {
    std::uint8_t map;  ///< bit 0; a copy leaves it alone
    std::uint8_t gap001[3];
    std::uint32_t sourceTile;
    std::uint32_t tileCount;
    std::uint32_t textureTile;
};
ZARN_SIZE(SparseMappingEntry, 16);

// --- Encoder record --------------------------------------------------------------------------

enum class CommandType : std::uint32_t {
    render = 1,
    fastRender = 2,
    compute = 3,
    renderWithGeometryEmulation = 5,
    machineLearning = 6,
};
/// A pass with vertices of its own.
constexpr bool isRenderPass(CommandType type) {
    return type == CommandType::render || type == CommandType::renderWithGeometryEmulation;
}

/// Stages as the kernel numbers them.
enum class WorkStage : std::uint32_t {
    dispatch = 1 << 0,
    blit = 1 << 1,
    accelerationStructure = 1 << 2,
    vertex = 1 << 3,
    fragment = 1 << 4,
    tile = 1 << 5,
    object = 1 << 6,
    mesh = 1 << 7,
    resourceState = 1 << 8,
    machineLearning = 1 << 9,
};

/// The halves of a render pass, which wait for others, and let others wait, each for itself.
constexpr auto vertexStages = std::uint32_t(WorkStage::vertex) | std::uint32_t(WorkStage::object) |
                              std::uint32_t(WorkStage::mesh);
constexpr auto pixelStages = std::uint32_t(WorkStage::fragment) | std::uint32_t(WorkStage::tile);

/// The common part of every encoder record; it follows the command's header, the body follows it.
struct ZarnStreamHardwareCommandRec {
    static constexpr std::uint32_t firstCommand = 4;  ///< in `flags`

    char label[128];  ///< always terminated
    std::uint32_t flags;
    std::uint32_t skip;  ///< 1: not executed
    std::uint32_t fenceBlockSize, fenceBlockOffset;
    std::uint32_t groupListBytes;  ///< of the group identifiers and write ranges behind the body
    std::uint32_t timestampBlockSize, timestampBlockOffset;
    std::uint32_t bodySize;
    CommandType type;
    std::uint32_t backFacingAfterStages, backFacingBeforeStages;
    std::uint32_t frontFacingAfterStages, frontFacingBeforeStages;
    /// Stages of what it does. The second word is that of the rendering half, which only render
    /// passes and fast ones have; the first is then that of the tiling half.
    std::uint32_t workKindA, workKindB;
    std::uint32_t gap0BC;
};
ZARN_SIZE(ZarnStreamHardwareCommandRec, 192);
ZARN_OFFSET(ZarnStreamHardwareCommandRec, flags, 0x80);
ZARN_OFFSET(ZarnStreamHardwareCommandRec, fenceBlockSize, 0x88);
ZARN_OFFSET(ZarnStreamHardwareCommandRec, timestampBlockSize, 0x94);
ZARN_OFFSET(ZarnStreamHardwareCommandRec, bodySize, 0x9C);
ZARN_OFFSET(ZarnStreamHardwareCommandRec, backFacingAfterStages, 0xA4);

/// Bytes of an encoder record in front of its body.
constexpr std::size_t encoderRecordFront =
    sizeof(KernelCommandHeader) + sizeof(ZarnStreamHardwareCommandRec);

/// Behind the body, when the command used a resource group or has a write range: `groupCount` u16
/// identifiers, highest first, then the ranges, unaligned; all rounded up to 8 bytes.
struct ResourceGroupTail {
    std::uint32_t groupCount;
    std::uint32_t writeRangeCount;
    std::uint8_t passiveWrites;
    std::uint8_t gap009[7];
};
ZARN_SIZE(ResourceGroupTail, 16);

struct WriteRange {
    static constexpr std::uint16_t noGroup = 256;

    std::uint64_t start;
    std::uint32_t resource;
    std::uint32_t length;  ///< in units of 128 bytes
    std::uint32_t usage;
    std::uint16_t percent;  ///< of all the record's ranges
    std::uint16_t group;
};
ZARN_SIZE(WriteRange, 24);

// --- Sideband blocks -------------------------------------------------------------------------

/// Followed by the u16 fence indices of the four lists, padded to 8 bytes. Side 0 is the tiling
/// half of a render pass, side 1 its rendering half, which is all that fast-render commands have.
/// Everything else has side 0 only.
struct FenceBlock {
    std::uint32_t waits[2];
    std::uint32_t updates[2];
};
ZARN_SIZE(FenceBlock, 16);

/// Ticks in a second: what the samples below count.
constexpr std::uint64_t timestampFrequency = 24'000'000;

/// Followed by the samples of the four lists. The first and the third are taken when the work
/// begins, the others when it ends.
struct TimestampBlock {
    std::uint32_t counts[4];
};
ZARN_SIZE(TimestampBlock, 16);

struct TimestampSample {
    std::uint32_t resource;
    std::uint32_t index;
};
ZARN_SIZE(TimestampSample, 8);

// --- Parts of the bodies ---------------------------------------------------------------------

/// Room for spilled registers and for the threadgroups of a preempted command. Bytes follow it
/// directly, so it has no alignment.
struct [[gnu::packed]] ZarnSpillDesc {
    std::uint8_t gap000[8];
    std::uint64_t driverPrograms;
    std::uint8_t gap010[20];
    std::uint32_t spillClass;
    std::uint32_t preemptionSaveClass;
    std::uint32_t preemptionThreadgroups;
    std::uint32_t simdGroupLimit;
    std::uint32_t occupancy[16];  ///< by spill size class
    std::uint8_t gap074;
};
ZARN_SIZE(ZarnSpillDesc, 117);
ZARN_OFFSET(ZarnSpillDesc, spillClass, 36);
ZARN_OFFSET(ZarnSpillDesc, occupancy, 52);

struct CounterSample {
    static constexpr std::uint32_t none = 0xFFFFFFFF;

    std::uint32_t resource;  ///< all three `none` without a sample buffer
    std::uint32_t start, end;
};
ZARN_SIZE(CounterSample, 12);

/// Which encoder a command belongs to, and which of its command batches the counters count: all,
/// until the application chooses.
struct EncoderIdentification {
    std::uint32_t identifier[2];
    std::uint32_t firstBatch = 0, lastBatch = 0xFFFFFFFF;
};
ZARN_SIZE(EncoderIdentification, 16);

struct SamplerPool {
    std::uint64_t address;
    std::uint32_t count;  ///< plus 1; 0 for an empty pool
    std::uint32_t generation;
};
ZARN_SIZE(SamplerPool, 16);

/// The `kickControl` of all that the driver sends.
inline constexpr std::uint32_t kickClustered = 28;

// --- Compute body ----------------------------------------------------------------------------

struct ZarnComputeCommandRec {
    std::uint64_t controlStream;
    std::uint8_t gap008[80];
    std::uint64_t contextSwitchArea;
    std::uint64_t streamEnd;  ///< address of the end word
    std::uint64_t gap068;
    std::uint64_t slots[4];  ///< addresses of four 8-byte slots
    std::uint32_t slotsValid;
    std::uint32_t gap094;
    SamplerPool samplerPool;
    std::uint32_t kickControl;
    std::uint8_t gap0AC[28];
    EncoderIdentification identification;
    std::uint8_t gap0D8[8];
    ZarnSpillDesc spill;
    std::uint8_t preemptionAllowed;
    std::uint8_t gap156[166];
    std::uint8_t hardwareSubstreams;
    std::uint8_t gap1FD[85];
    std::uint8_t cacheFlush;
    std::uint8_t blitKind;
    std::uint8_t isBlit;
    std::uint8_t boundsBit5;
    std::uint8_t sparseKernels;
    std::uint8_t gap257;
    std::uint8_t buildsTrees;
    std::uint8_t commandBufferTimestamp;
    std::uint8_t counterHeapResolve;
    std::uint8_t gap25B;
    CounterSample counterSample;
    std::uint8_t gap268[8];
};
ZARN_SIZE(ZarnComputeCommandRec, 624);
ZARN_OFFSET(ZarnComputeCommandRec, contextSwitchArea, 88);
ZARN_OFFSET(ZarnComputeCommandRec, slots, 112);
ZARN_OFFSET(ZarnComputeCommandRec, samplerPool, 152);
ZARN_OFFSET(ZarnComputeCommandRec, identification, 200);
ZARN_OFFSET(ZarnComputeCommandRec, spill, 224);
ZARN_OFFSET(ZarnComputeCommandRec, preemptionAllowed, 341);
ZARN_OFFSET(ZarnComputeCommandRec, hardwareSubstreams, 508);
ZARN_OFFSET(ZarnComputeCommandRec, cacheFlush, 594);
ZARN_OFFSET(ZarnComputeCommandRec, commandBufferTimestamp, 601);
ZARN_OFFSET(ZarnComputeCommandRec, counterSample, 604);

// --- Render bodies ---------------------------------------------------------------------------

/// What a driver program of the tile takes of the GPU.
struct TileProgramNeeds : Word<TileProgramNeeds, std::uint64_t> {
    struct UniformRegisterCode : Field<1, 3> {};
    struct ImageCode : Field<4, 5> {};
    struct SamplerCode : Field<9, 3> {};
    struct PassMask : Field<15, 17> {};  ///< units of tile memory that a background object writes
    using Fields = FieldList<UniformRegisterCode, ImageCode, SamplerCode, PassMask>;
};

/// Where its state-load program lies, below 4 GiB.
struct TileProgramAddress : Word<TileProgramAddress, std::uint64_t> {
    struct LengthCode : Field<0, 2> {};
    struct ConstantPhaseCode : Field<2, 4> {};
    struct Address : Field<6, 26, 6> {};
    using Fields = FieldList<LengthCode, ConstantPhaseCode, Address>;
};

/// Starts a driver program of the tile: the background object or the end of tile.
struct TileProgramWords {
    TileProgramNeeds needs;
    TileProgramAddress program;
};
ZARN_SIZE(TileProgramWords, 16);

/// Where one of the four depth and stencil operations finds its data.
struct DepthStencilSurface {
    std::uint64_t address;
    std::uint64_t gap008;
    std::uint64_t stride;
    std::uint64_t metadata;
    std::uint64_t metadataStride;
};
ZARN_SIZE(DepthStencilSurface, 40);

struct SamplePosition {
    std::uint32_t x, y;  ///< in 1/16 pixel
};

struct RenderGeometry {
    std::uint32_t width, height;
    std::uint32_t sampleCount;
    SamplePosition samplePositions[8];
    std::uint32_t imageBlockBytes;  ///< of a sample
    std::uint32_t tileWidth, tileHeight;
    std::uint32_t layerCount;
};
ZARN_SIZE(RenderGeometry, 92);

/// Memory of a core that a tile takes.
struct TileMemory : Word<TileMemory, std::uint64_t> {
    static constexpr std::uint32_t blockBytes = 2048;
    struct Blocks : Field<0, 6> {};
    using Fields = FieldList<Blocks>;
};

/// How the rendering half treats pixels.
struct PixelControl : Word<PixelControl, std::uint64_t> {
    struct Always : Constant<14, 1, 1> {};
    struct HasWholeArea : Flag<15> {};  ///< see `WholeArea`
    struct ShadesUnseen : Flag<16> {};  ///< programs write memory for pixels that no test lets pass
    struct Depth16 : Flag<18> {};       ///< normalized integers of 16 bits
    using Fields = FieldList<Always, HasWholeArea, ShadesUnseen, Depth16>;
};
/// The scissor of draws that have none of their own.
struct WholeArea : Word<WholeArea, std::uint64_t> {
    struct EndX : Field<0, 16> {};
    struct StartX : Field<16, 16> {};
    struct EndY : Field<32, 16> {};
    struct StartY : Field<48, 16> {};
    using Fields = FieldList<EndX, StartX, EndY, StartY>;
};

/// What the rendering half of a render pass and a fast-render command have in common.
struct Zarn3DCommandCommonRec {
    static constexpr std::uint64_t visibilityInitial = 0x100000;

    std::uint64_t storeWords[16];
    std::uint8_t gap080[32];
    TileProgramWords background;
    std::uint8_t gap0B0[16];
    TileProgramWords endOfTile[2];  ///< the same pair twice
    std::uint64_t scissorTable;
    std::uint64_t depthBiasTable;
    std::uint64_t layerMask;
    std::uint64_t depthStencilControl;
    std::uint8_t gap100[16];
    std::uint64_t depthStencilSize;
    DepthStencilSurface depthLoad, depthStore, stencilLoad, stencilStore;
    TileMemory tileMemory;
    std::uint64_t control;
    std::uint64_t fullAreaScissor;
    std::uint64_t visibilityControl;  ///< `visibilityInitial`, and groups of draws
    std::uint64_t contextSwitchArea;
    std::uint8_t gap1E0[40];
    ZarnSpillDesc spill;
    std::uint8_t gap27D[235];
    std::uint32_t depthClear;
    std::uint32_t stencilClear;
    std::uint32_t firstPiece;
    std::uint8_t gap374;
    std::uint8_t contentsLoaded;
    std::uint8_t skip;  ///< also set when the pass became a fast clear
    std::uint8_t gap377;
    std::uint8_t fragmentUsesMemory;
    std::uint8_t gap379[2];
    std::uint8_t partOfPass;
    std::uint8_t fragmentStores;
    std::uint8_t gap37D;
    std::uint8_t depth16;  ///< 16-bit normalized depth
    std::uint8_t boundsBit5;
    std::uint8_t gap380[4];
    std::uint32_t drawState;  ///< 1: fragment programs write memory; 2: what is loaded matters
    CounterSample counterSample;
    std::uint8_t gap394[84];
};
ZARN_SIZE(Zarn3DCommandCommonRec, 1000);
ZARN_OFFSET(Zarn3DCommandCommonRec, background, 160);
ZARN_OFFSET(Zarn3DCommandCommonRec, endOfTile, 192);
ZARN_OFFSET(Zarn3DCommandCommonRec, scissorTable, 224);
ZARN_OFFSET(Zarn3DCommandCommonRec, depthStencilControl, 248);
ZARN_OFFSET(Zarn3DCommandCommonRec, depthStencilSize, 272);
ZARN_OFFSET(Zarn3DCommandCommonRec, tileMemory, 440);
ZARN_OFFSET(Zarn3DCommandCommonRec, contextSwitchArea, 472);
ZARN_OFFSET(Zarn3DCommandCommonRec, spill, 520);
ZARN_OFFSET(Zarn3DCommandCommonRec, depthClear, 872);
ZARN_OFFSET(Zarn3DCommandCommonRec, depth16, 894);
ZARN_OFFSET(Zarn3DCommandCommonRec, drawState, 900);
ZARN_OFFSET(Zarn3DCommandCommonRec, counterSample, 904);

/// Tiling half of a render pass.
struct ZarnTACommandRec {
    std::uint64_t controlStream;
    std::uint8_t gap008[88];
    std::uint64_t contextSwitchAreas[2];
    std::uint8_t gap070[72];
    std::uint64_t constantB8;  ///< 0x003A0012006B0003
    std::uint32_t constantC0;  ///< 1
    std::uint8_t gap0C4[4];
    ZarnSpillDesc spill;
    std::uint8_t gap13D[179];
    std::uint64_t rateMapWords[2];
    std::uint64_t rateMapTables[2];  ///< horizontal, vertical
    std::uint64_t rateMapFlags;
    std::uint8_t gap218[8];
    std::uint64_t rateMapByte;
    std::uint64_t scratchBlock;
    std::uint32_t scratchValid;
    std::uint32_t serialisationCount;
    std::uint32_t kickControl;
    std::uint8_t skip;
    std::uint8_t gap23D[2];
    std::uint8_t vertexUsesMemory;
    std::uint8_t unsplittable;
    std::uint8_t gap241;
    std::uint8_t vertexWritesMemory;
    std::uint8_t exactActions;
    std::uint8_t vertexStores;
    std::uint8_t gap245;
    std::uint8_t boundsBit5;
    std::uint8_t gap247[2];
    std::uint8_t fastClear;
    std::uint8_t isBlit;
    std::uint8_t gap24B;
    CounterSample counterSample;
    std::uint32_t drawState[3];
    std::uint8_t gap264[76];
};
ZARN_SIZE(ZarnTACommandRec, 0x2B0);
ZARN_OFFSET(ZarnTACommandRec, contextSwitchAreas, 0x060);
ZARN_OFFSET(ZarnTACommandRec, constantB8, 0x0B8);
ZARN_OFFSET(ZarnTACommandRec, spill, 0x0C8);
ZARN_OFFSET(ZarnTACommandRec, rateMapWords, 0x1F0);
ZARN_OFFSET(ZarnTACommandRec, rateMapByte, 0x220);
ZARN_OFFSET(ZarnTACommandRec, scratchBlock, 0x228);
ZARN_OFFSET(ZarnTACommandRec, skip, 0x23C);
ZARN_OFFSET(ZarnTACommandRec, unsplittable, 0x240);
ZARN_OFFSET(ZarnTACommandRec, boundsBit5, 0x246);
ZARN_OFFSET(ZarnTACommandRec, counterSample, 0x24C);

/// Rendering half of a render pass. The programs and store words come twice: those in front are the
/// ones of the pass's last piece, `splitX` the ones that a split puts in their place.
struct Zarn3DCommandRec {
    Zarn3DCommandCommonRec common;
    std::uint64_t visibilityResults;
    std::uint8_t gap3F0[32];
    TileProgramWords splitBackground;
    std::uint8_t gap420[16];
    TileProgramWords splitEndOfTile[2];
    std::uint64_t splitStoreWords[16];
    std::uint64_t depthStencilAddresses[6];
    std::uint8_t clears;
    std::uint8_t resolveWork;
    std::uint8_t gap502[5];
    std::uint8_t loaderByte;
    std::uint8_t unsplittable;
    std::uint8_t gap509[7];
    std::uint64_t rateMapWords[2];
    std::uint64_t rateMapFlags;
    std::uint8_t gap528[8];
    std::uint32_t kickControl;
    std::uint8_t gap534[4];
    EncoderIdentification identification;
    std::uint8_t endControl[3];
    std::uint8_t gap54B[5];
    std::uint64_t gap550;
    SamplerPool samplerPool;
    RenderGeometry geometry;
    std::uint32_t rateMapLayout[2];
    std::uint8_t hasRateMap;
    std::uint8_t gap5CD[11];
    std::uint8_t wholePass;  ///< this command is the pass's first and last piece
    std::uint8_t gap5D9[287];
};

struct ZarnRenderCommandRec {
    ZarnTACommandRec tiling;
    Zarn3DCommandRec rendering;
};
ZARN_SIZE(ZarnRenderCommandRec, 2472);
ZARN_OFFSET(ZarnRenderCommandRec, rendering.visibilityResults, 0x698);
ZARN_OFFSET(ZarnRenderCommandRec, rendering.splitBackground, 0x6C0);
ZARN_OFFSET(ZarnRenderCommandRec, rendering.splitEndOfTile, 0x6E0);
ZARN_OFFSET(ZarnRenderCommandRec, rendering.depthStencilAddresses, 0x780);
ZARN_OFFSET(ZarnRenderCommandRec, rendering.loaderByte, 0x7B7);
ZARN_OFFSET(ZarnRenderCommandRec, rendering.rateMapWords, 0x7C0);
ZARN_OFFSET(ZarnRenderCommandRec, rendering.kickControl, 0x7E0);
ZARN_OFFSET(ZarnRenderCommandRec, rendering.identification, 0x7E8);
ZARN_OFFSET(ZarnRenderCommandRec, rendering.endControl, 0x7F8);
ZARN_OFFSET(ZarnRenderCommandRec, rendering.samplerPool, 0x808);
ZARN_OFFSET(ZarnRenderCommandRec, rendering.geometry, 0x818);
ZARN_OFFSET(ZarnRenderCommandRec, rendering.rateMapLayout, 0x874);
ZARN_OFFSET(ZarnRenderCommandRec, rendering.wholePass, 0x888);

struct ZarnFastRenderCommandRec {
    Zarn3DCommandCommonRec common;
    std::uint64_t controlStream;
    EncoderIdentification identification;
    std::uint8_t gap400[32];
    std::uint32_t origin[2];
    RenderGeometry geometry;
    std::uint8_t isBlit;
    std::uint8_t gap485[3];
};
ZARN_SIZE(ZarnFastRenderCommandRec, 1160);

/// What a render pass with emulated mesh draws appends to its body: three compute commands, for
/// set-up, object and mesh work. They lie at odd multiples of 4, where their headers are aligned;
/// their bodies are copied in and out as bytes.
struct [[gnu::packed]] GeometryEmulationRec {
    static constexpr std::size_t commandSize =
        sizeof(ZarnStreamHardwareCommandRec) + sizeof(ZarnComputeCommandRec);

    std::uint32_t stateResource;
    std::uint64_t stateOffset;  ///< of the state block in its resource
    std::uint8_t commands[3][commandSize];
    std::uint8_t gap99C[4];
};
ZARN_SIZE(GeometryEmulationRec, 2464);

// --- Machine learning ------------------------------------------------------------------------

struct MachineLearningCommandRec {
    std::uint64_t signalValue, waitValue;
    std::uint32_t signalPort, waitPort;
};
ZARN_SIZE(MachineLearningCommandRec, 24);

// --- Queue and debug buffer ------------------------------------------------------------------

struct QueueFlags : Word<QueueFlags, std::uint64_t> {
    struct Partition : Field<0, 32> {};
    struct CrossQueueHazardTracking : Flag<32> {};
    struct IOFencingOff : Flag<33> {};
    struct LowLatencySignal : Flag<34> {};
    struct LowLatencyWait : Flag<35> {};
    struct ParameterBufferAtMaximum : Flag<36> {};
    using Fields = FieldList<Partition, CrossQueueHazardTracking, IOFencingOff, LowLatencySignal,
                             LowLatencyWait, ParameterBufferAtMaximum>;
};

/// Argument block of a new queue.
struct CommandQueueArgs {
    std::uint8_t gap000[0x408];
    QueueFlags flags;
};
ZARN_SIZE(CommandQueueArgs, 1040);

/// The debug buffer: {u32 count, u32 unused} and one of these for each encoder that has a status.
struct EncoderStatus : Word<EncoderStatus, std::uint64_t> {
    struct Identifier : Field<0, 57> {};
    struct Status : Field<57, 2> {};
    using Fields = FieldList<Identifier, Status>;
};

}  // namespace Zarn

#undef ZARN_SIZE
#undef ZARN_OFFSET
