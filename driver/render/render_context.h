/// A render pass on its way to the GPU: the record that the kernel gets, the control stream behind
/// it, and the draws in it. Encoder objects of both versions of the API tell it what is bound and
/// what to draw.
///
/// A pass can take several records, its pieces: because one of them is full, because work in it
/// must wait for other work in it, or because several encoders share it. Pieces in between keep
/// everything that is in the tiles; only the last one stores what the application wants stored.
#pragma once

#include <array>
#include <cstdint>
#include <cstring>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "driver/render/driver_draws.h"
#include "driver/render/fast_clears.h"
#include "driver/render/framebuffer.h"
#include "driver/render/indirect_execution.h"
#include "driver/render/piece_record.h"
#include "driver/render/record_tables.h"
#include "driver/render/render_bindings.h"
#include "driver/render/render_state.h"
#include "driver/render/sampled_draws.h"
#include "driver/render/state_loader.h"
#include "driver/render/tessellation.h"
#include "driver/render/tile_programs.h"
#include "driver/resources/counters.h"
#include "driver/resources/pooled_allocator.h"
#include "driver/submission/context_common.h"
#include "driver/submission/declared_resources.h"
#include "driver/submission/device_tables.h"

class GantrelTellanFence;
class ZarnFenworFamilyArgumentTable_tlqnext;

namespace Zarn {

class GeometryContext;
struct MeshDraw;
struct TileDispatch;

/// Where a draw finds its indices.
struct IndexBuffer {
    std::uint64_t address = 0;
    std::uint64_t bytes = 0;                    ///< from the address, rounded down to 4, to the end
    std::uint64_t type = 0;                     ///< the API's
    GantrelTellanResource* resource = nullptr;  ///< none when it is resident anyway
};
/// Where the GPU finds the numbers of a draw.
struct DrawInMemory {
    std::uint64_t address = 0;
    GantrelTellanResource* resource = nullptr;
};

class RenderContext {
public:
    struct Configuration {
        CommandBuffer& commandBuffer;
        GantrelTellanCommandBufferStorage& storage;
        Framebuffer& framebuffer;
        const TLQRenderPassDescriptor& descriptor;
        // For traces, and for whoever asks the kernel how the encoder fared.
        std::uint64_t commandBufferIdentifier = 0, encoderIdentifier = 0;
        std::uint32_t subEncoderIndex = 0;
        // The pass began in another context, or will go on in one.
        bool resumes = false, suspends = false;
        bool skip = false;  ///< nothing is rendered
        std::uint32_t coreMode = 0;
        std::shared_ptr<SampledPrograms> sampled = {};  ///< for tools
    };
    RenderContext(Device& device, const Configuration& configuration);
    ~RenderContext();

    // ---- The pass

    void beginRenderPass();
    /// Afterwards no record is open.
    void endRenderPass(const std::string& label);
    /// Goes on in a new record, if what is in the tiles can be kept. `reasons`: for those who wait
    /// for it.
    bool restartRenderPass(std::uint64_t reasons = 0);
    static constexpr std::uint64_t splitByApplication = 8, splitByBarrier = 16;

    /// For an attachment of the open pass. False when there is no room for the image.
    [[nodiscard]] bool addResolveTarget(std::size_t attachment, const AttachmentImage& image);
    /// Whether draws have tested against depth, or against stencil.
    bool hasReadContents(std::size_t attachment) const;

    /// Called before a record is ended so that the pass can go on in another.
    std::vector<std::function<void(std::uint64_t reasons)>> splitHandlers;

    // ---- A pass that several contexts encode, each into storage of its own; see joined_passes.h

    /// Everything in the open record of `next` becomes part of the one here. False when it cannot:
    /// then nothing has changed.
    [[nodiscard]] bool take(RenderContext& next);
    /// For the first context of a record that is not the pass's first one. `last`: of that before.
    void goOnBehind(RenderContext& last);
    /// In place of `endRenderPass`. Unless this is the last record of the pass, what is in the
    /// tiles is kept for the next one.
    void endJoinedPass(const std::string& label, bool isLast);

    // ---- Its parts

    Framebuffer& framebuffer;
    ContextCommon common;
    VertexBindings vertex;
    FragmentBindings fragment;
    TileBindings tile;
    RenderState state;
    Tessellation tessellation;
    RenderIndirectExecutionContextGen4 indirect{*this};
    RenderUSCStateLoader loader;
    ScissorTable scissors;
    DepthBiasTable depthBiases;
    DeclaredResources declared;
    CounterSamplingContextGen1 samples;  ///< of vertex work, then of fragment work
    /// Object and mesh functions, from their first use on.
    GeometryContext& geometry();

    /// Version 4: in place of what is bound. Stages are the API's.
    void setArgumentTable(ZarnFenworFamilyArgumentTable_tlqnext* table, std::uint64_t stages);

    // ---- Draws. `type` is the API's primitive type. Without a pipeline the command
    // buffer fails.

    void drawPrimitives(std::uint64_t type, std::uint32_t firstVertex, std::uint32_t vertexCount,
                        std::uint32_t instanceCount = 1, std::uint32_t baseInstance = 0);
    void drawPrimitives(std::uint64_t type, const DrawInMemory& numbers);
    void drawIndexedPrimitives(std::uint64_t type, const IndexBuffer& indices,
                               std::uint32_t indexCount, std::uint32_t instanceCount = 1,
                               std::int32_t baseVertex = 0, std::uint32_t baseInstance = 0);
    void drawIndexedPrimitives(std::uint64_t type, const IndexBuffer& indices,
                               const DrawInMemory& numbers);
    void setTessellationFactors(const BufferPlace& factors, std::uint32_t instanceStride);
    void drawPatches(const Patches& patches, std::uint32_t firstPatch, std::uint32_t patchCount,
                     std::uint32_t instanceCount, std::uint32_t baseInstance);
    void drawPatches(const Patches& patches, const DrawInMemory& numbers);
    /// The pipeline must have a mesh function that takes such threadgroups. `numbers`: in place of
    /// the draw's grid; may be null.
    void drawMeshes(const MeshDraw& draw, const DrawInMemory* numbers);
    bool hasDrawn() const { return _hasDrawn; }

    /// Runs the pipeline's tile function with so many threads on every tile that the region of the
    /// screen touches, or on all of them, in one layer of the targets or in all. Nothing runs when
    /// there are too many threads, or when the pipeline has none.
    void dispatchThreadsPerTile(TileSize threads, const std::optional<TLQRegion>& region,
                                std::optional<std::uint32_t> layer);

    // ---- Order. Stages are the API's render stages.

    /// `visibleAtOnce`: also to work that nobody has put in order.
    void memoryBarrier(std::uint64_t afterStages, std::uint64_t beforeStages,
                       bool visibleAtOnce = false);
    /// Earlier work of the queue comes before vertices, and before object and mesh functions.
    void waitForQueue(std::uint64_t beforeStages);
    /// One word of the control stream.
    void synchronise(RenderBarrier word);
    void updateFence(GantrelTellanFence& fence, std::uint64_t afterStages);
    void waitForFence(GantrelTellanFence& fence, std::uint64_t beforeStages);

    // ---- Tools

    /// Taken before the first draw or behind all, by when it was asked for.
    void addTimestamp(std::uint64_t afterStages, const ZarnTimestampEntry& entry);

    /// For programs that tools have changed. Stages are the API's.
    void setToolsBuffer(std::uint32_t index, std::uint64_t address, std::uint64_t stages);

    /// Counters count only these draws of the pass.
    void countBatches(std::uint32_t first, std::uint32_t last);

    // ---- For the state of draws

    /// A block of primitive state, and the word that leads to it.
    template <class Block>
    Block* sendState(const Block& block, eZarnDataBufferPools pool = poolPrimitiveState) {
        return loader.sendState(block, pool);
    }
    const StageTables& vertexTables() { return _vertexTable.tables(vertex); }
    const StageTables& fragmentTables() { return _fragmentTable.tables(fragment); }
    /// Tables of functions that are linked to the programs.
    void bindProgramTables(const RenderPipeline& pipeline);
    void useVisibilityResult(std::uint32_t slot);
    /// Some draw writes to memory for pixels that its depth test never lets through.
    void shadeUnseenPixels() { markUnseenPixels(*_body); }
    void addPatch(const RateMapPatch& patch) { _patches.add(patch); }

private:
    friend RenderIndirectExecutionContextGen4;

    /// The argument table of a stage, if it has one.
    struct StageTable {
        ZarnFenworFamilyArgumentTable_tlqnext* table = nullptr;
        std::uint64_t generation = ~0ull;  ///< of what draws have sent
        CompleteSources complete;
        std::optional<StageTables> withTable;

        ArgumentSources sources();
        /// Out of which programs get their arguments. Valid until the next call.
        template <class Bindings>
        const StageTables& tables(Bindings& bindings) {
            return table ? withTable.emplace(tablesOf(bindings.driver, sources()))
                         : bindings.tables;
        }
        /// Marks everything when somebody has changed it.
        void noticeChanges(StageBindings& bindings);
        const SlotMask& compressedTextures(const StageBindings& bindings) const;
    };

    /// Pools, programs and data buffers: what a draw may need beside its bindings.
    static constexpr std::uint64_t otherResources = 64;

    bool canTake(const RenderContext& next) const;
    void keepVisibilityResults(RenderContext& earlier);
    void takeTables(RenderContext& next);
    void takeDepthCopy(const RenderContext& other);
    void takeRecord(const RenderContext& next);

    Framebuffer::Piece piece() const;
    bool canSplit() const;
    template <class Programs>
    void share(const Programs& programs);
    std::vector<TLQRegion> physicalRegions(const TLQRegion& asked,
                                           std::optional<std::uint32_t> layer) const;
    std::vector<TLQRegion> logicalRegions(const TLQRegion& asked,
                                          std::optional<std::uint32_t> layer) const;
    void correctRegion(const TLQRegion& region, std::optional<std::uint32_t> layer,
                       TileDispatch& dispatch);
    void runOnTiles(const TileProgramVariant& program, const TileDispatch& dispatch);
    void findEndsOfTile();
    void storeInSoftware();
    void finishPass();
    void finishFastClear(const std::vector<ClearedImage>& images);
    void finishRecord(bool isFastClear);
    CounterSample sampleCounters(std::size_t half);
    void takeTimes();
    void trace(std::uint32_t code, std::uint64_t first = 0, std::uint64_t second = 0) const;
    EncoderIdentification identification() const;

    enum class FollowUp : std::uint8_t { resolve, depthCopy };
    void encodeFollowUp(const std::string& label, FollowUp work);

    void orderStage(std::uint64_t afterStages, std::uint64_t beforeStages, bool visibleAtOnce);
    void splitAtBarrier();

    bool beginDraw(std::uint64_t type);
    void enterDraw(std::uint64_t type);
    bool beginPatches(const Patches& patches);
    template <class Draw>
    void finishPatches(Draw draw);
    /// Everything that comes before the draw itself.
    void sendDrawState();
    void countDraw();
    template <class Draw>
    void finishDraw(const Draw& draw);
    bool readsDrawParameters() const;
    void bindDrawParameters(std::uint32_t first, std::uint32_t baseInstance);
    void bindDrawParameters(const DrawInMemory& numbers, bool indexed);
    void useDrawResource(GantrelTellanResource* resource, std::uint32_t usage,
                         const GantrelTellanResource*& last);
    void useNumbers(const DrawInMemory& numbers);
    DrawWord indexedWord(DrawWord word, std::uint64_t type, const IndexBuffer& indices) const;

    void beginSampledDraw();
    void endSampledDraw();
    /// For what may end anywhere. Tools count it in any case.
    struct SampledDraw {
        explicit SampledDraw(RenderContext& owner) : context(owner) { context.beginSampledDraw(); }
        ~SampledDraw() { context.endSampledDraw(); }
        RenderContext& context;
    };
    void beginDriverDraws();
    /// Everything that the driver itself still has to write behind the draws of this context.
    void endDriverDraws();
    /// A draw of the driver's own put other state in place of these groups; none: there was no
    /// draw.
    void restoreState(std::uint64_t groups);
    void makeRoom();
    void makeRoom(std::uint64_t resources);
    void bindDeviceTables();
    void bindDepthRanges();
    /// For programs that do not know where their targets lie, or how they are blended.
    void bindStatelessMetadata(bool offsets, bool constants);
    void bindToolsBuffers();
    void makeProgramsResident();
    void useBindings();
    void copySampledDepth();
    void useDepthBuffer();

    const std::uint64_t _commandBufferIdentifier, _encoderIdentifier;
    const std::uint32_t _subEncoderIndex;
    const bool _resumes;
    bool _suspends;
    const bool _isShared, _skips, _clearsVisibility;
    DeviceTables _deviceTables;
    StageTable _vertexTable, _fragmentTable, _tileTable;
    const TilePrograms::BackgroundObjects _backgroundObjects;
    TilePrograms::EndsOfTile _endsOfTile;
    std::shared_ptr<const TileProgramVariant> _softwareEndOfTile;  ///< most passes have none
    VisibilityClear _visibilityClear;
    RateMapPatchDraw _patches;
    std::optional<DepthStoreStall> _stall;                    ///< for devices that need it
    Recycled<GeometryContext> _geometry{nullptr, {nullptr}};  ///< most passes have none

    std::optional<SampledDraws> _sampled;  ///< for tools

    // Of the pass.
    bool _continues = false;  ///< this context has begun it in an earlier record
    bool _isSplitting = false;
    bool _hasDrawn = false;
    bool _pixelsWriteMemory = false;  ///< some program does, beside its targets
    std::array<std::uint32_t, 2> _countedBatches{0, 0xFFFFFFFF};
    std::uint64_t _toolsStages = 0;  ///< whose programs do not know their tools buffer yet
    bool _endsAreStale = false;      ///< resolve targets were added since programs were found
    bool _samplesDepth = false;      ///< some program reads the pass's own depth
    Ref<ZarnBuffer> _depthBuffer;    ///< a copy for programs that read what they write
    DepthReadWriteWAState _depthCopy;

    // Of vertex work, then of fragment work: before the first draw, and behind all.
    std::array<TimestampList, 2> _startTimes, _endTimes;

    // Of the open record.
    ZarnRenderCommandRec* _body = nullptr;
    RenderContext* _streamEnd = this;  ///< who wrote the last part of its control stream
    bool _recordHasDrawn = false;
    std::uint32_t _barriers = 0;
    // Of object and mesh functions that are still to come.
    bool _functionsWaitForQueue = false, _functionsWaitForVertices = false;
    const RenderPipeline* _residentPipeline = nullptr;  ///< of the last draw
    /// Some of those whose programs it knows: draws often take turns between a few.
    std::array<const RenderPipeline*, 8> _knownPipelines{};
    std::optional<StatelessPipelineMetadata> _statelessMetadata;  ///< that draws have sent
    const GantrelTellanResource *_lastIndices = nullptr, *_lastNumbers = nullptr;
    SpillInfoGen2 _vertexSpill, _fragmentSpill;
};

}  // namespace Zarn
