/// A render pass on its way to the GPU: the record that the kernel gets, the control stream behind
/// it, and the draws in it. Encoder objects of both versions of the API tell it what is bound and
/// what to draw.
///
/// A pass can take several records, its pieces: because one of them is full, because work in it
/// must wait for other work in it, or because several encoders share it. Pieces in between keep
/// everything that is in the tiles; only the last one stores what the application wants stored.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "driver/render/draws.h"
#include "driver/render/driver_draws.h"
#include "driver/render/fast_clears.h"
#include "driver/render/framebuffer.h"
#include "driver/render/indirect_execution.h"
#include "driver/render/open_record.h"
#include "driver/render/piece_record.h"
#include "driver/render/record_tables.h"
#include "driver/render/render_bindings.h"
#include "driver/render/render_state.h"
#include "driver/render/sampled_draws.h"
#include "driver/render/state_loader.h"
#include "driver/render/tile_programs.h"
#include "driver/resources/counters.h"
#include "driver/resources/pooled_allocator.h"
#include "driver/submission/context_common.h"
#include "driver/submission/declared_resources.h"

class GantrelTellanFence;

namespace Zarn {

class GeometryContext;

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
    void endRenderPass();
    std::string label;  ///< of its encoder, once that has ended
    /// Goes on in a new record, if what is in the tiles can be kept. `reasons`: for those who wait
    /// for it.
    bool restartRenderPass(std::uint64_t reasons = 0);
    bool canSplit() const;
    static constexpr std::uint64_t splitByResources = 1, splitByScissors = 2,
                                   splitByDepthBiases = 4, splitByApplication = 8,
                                   splitByBarrier = 16;

    /// For an attachment of the open pass. False when there is no room for the image.
    [[nodiscard]] bool addResolveTarget(std::size_t attachment, const AttachmentImage& image);
    /// Whether draws have tested against depth, or against stencil.
    bool hasReadContents(std::size_t attachment) const;
    /// Whose contents are not needed, since draws here replace them before any reads them. Only in
    /// a pass that other contexts share: they may have read.
    AttachmentMask replaced = 0;

    /// Called before a record is ended so that the pass can go on in another.
    std::vector<std::function<void(std::uint64_t reasons)>> splitHandlers;

    // ---- A pass that several contexts encode, each into storage of its own; see joined_passes.h

    /// Everything in the open record of `next` becomes part of the one here. False when it cannot:
    /// then nothing has changed.
    [[nodiscard]] bool take(RenderContext& next);
    /// Nothing of it runs.
    bool skips() const { return _skips; }
    /// For the first context of a record that is not the pass's first one. `last`: of that before.
    void goOnBehind(RenderContext& last);
    using UsedResults = std::map<const GantrelTellanBuffer*, VisibilitySlots>;
    /// Called for each context in turn, before they are joined: what those before have counted is
    /// not cleared again.
    void keepVisibilityResults(UsedResults& used);
    /// In place of `endRenderPass`. `next` begins the record behind this one, if there is another.
    /// What is in the tiles is kept for it, unless the pass `isOver`: then nobody else renders.
    void endJoinedPass(RenderContext* next, bool isOver);

    // ---- Its parts

    Framebuffer& framebuffer;
    ContextCommon common;
    VertexBindings vertex;
    FragmentBindings fragment;
    TileBindings tile;
    RenderState state;
    Draws draws{*this};
    RenderIndirectExecutionContextGen4 indirect{*this};
    RenderUSCStateLoader loader;
    ScissorTable scissors;
    DepthBiasTable depthBiases;
    RateMapPatchDraw patches;
    DeclaredResources declared;
    CounterSamplingContextGen1 samples;   ///< of vertex work, then of fragment work
    std::optional<SampledDraws> sampled;  ///< for tools
    OpenRecord open;
    /// Object and mesh functions, from their first use on.
    GeometryContext& geometry();

    // ---- Order. Stages are the API's render stages.

    /// `visibleAtOnce`: also to work that nobody has put in order.
    void memoryBarrier(std::uint64_t afterStages, std::uint64_t beforeStages,
                       bool visibleAtOnce = false);
    /// Earlier work of the queue comes before vertices, and before object and mesh functions.
    void waitForQueue(std::uint64_t beforeStages);
    /// One word of the control stream.
    void synchronise(RenderBarrier word);
    /// Everything that was drawn is done before the next draw.
    void splitAtBarrier();
    void updateFence(GantrelTellanFence& fence, std::uint64_t afterStages);
    void waitForFence(GantrelTellanFence& fence, std::uint64_t beforeStages);

    // ---- Tools

    /// Tells kernel traces of something that happens to this pass.
    void trace(std::uint32_t code, std::uint64_t first = 0, std::uint64_t second = 0) const;
    /// Taken before the first draw or behind all, by when it was asked for.
    void addTimestamp(std::uint64_t afterStages, const ZarnTimestampEntry& entry);

    // ---- For draws and their state

    /// Pools, programs and data buffers: what a draw may need beside its bindings.
    static constexpr std::uint64_t otherResources = 64;
    /// Before a draw that needs so many. What is full would cost the pass its record, so it goes on
    /// in a new one.
    void makeRoom(std::uint64_t resources);
    /// The programs of the pipeline run in the open record.
    void usePrograms(const RenderPipeline& pipeline);
    /// Some program of the pass writes to memory for pixels, beside its targets.
    void noticePixelWrites() { _soFar.pixelsWriteMemory = true; }
    /// The GPU chooses programs, which it finds in indirect commands.
    void noticeUnknownPrograms() { _soFar.choosesPrograms = true; }
    /// Fragment functions read this memory. It may be the pass's own depth.
    void noticeRead(const GantrelTellanResource& resource);
    /// A pass that reads the depth that it also writes gets a copy to read from, whichever comes
    /// first.
    void copySampledDepth();
    /// Something was drawn.
    void noticeDraw() { _hasDrawn = open.hasDrawn = true; }
    void useVisibilityResult(std::uint32_t slot);
    void sendTableIndices(const TableIndexWords& indices);
    /// A block of primitive state, and the word that leads to it.
    template <class Block>
    Block* sendState(const Block& block, eZarnDataBufferPools pool = poolPrimitiveState) {
        return loader.sendState(block, pool);
    }

private:
    bool canTake(const RenderContext& next) const;
    void takeTables(RenderContext& next);
    void runBefore(RenderContext& next);

    Framebuffer::Piece piece() const;
    template <class Programs>
    void share(const Programs& programs);
    void findEndsOfTile();
    void storeInSoftware();
    void finishPass(const DepthStencilPlan& depthStencil);
    void finishFastClear(const std::vector<ClearedImage>& images,
                         const DepthStencilPlan& depthStencil);
    void finishRecord(const DepthStencilPlan& depthStencil, bool isFastClear);
    void holdBackClears();
    CounterSample sampleCounters(std::size_t half);
    void takeTimes();
    void encodeFollowUp(const DepthStencilPlan::FollowUp& work, bool endsEncoder);

    /// Other records of the pass follow the open one. The kernel keeps them in order by memory that
    /// one writes and the next one reads.
    void leadOn();
    void orderStage(std::uint64_t afterStages, std::uint64_t beforeStages, bool visibleAtOnce);
    void beginDriverDraws();
    /// Everything that the driver itself still has to write behind the draws of this context.
    void endDriverDraws();
    void useDepthCopy();

    const std::uint64_t _commandBufferIdentifier, _encoderIdentifier;
    const bool _resumes;
    const bool _isShared, _skips, _clearsVisibility;
    const TilePrograms::BackgroundObjects _backgroundObjects;
    TilePrograms::EndsOfTile _endsOfTile;
    std::uint32_t _foundEnds;  ///< how often the framebuffer's had changed by then
    std::shared_ptr<const TileProgramVariant> _softwareEndOfTile;  ///< most passes have none
    VisibilityClear _visibilityClear;
    std::optional<DepthStoreStall> _stall;                    ///< for devices that need it
    Recycled<GeometryContext> _geometry{nullptr, {nullptr}};  ///< most passes have none

    // Of the pass.
    DepthStencilPlan::Behind _behind;  ///< of what this context does of it
    bool _continues = false;           ///< this context has begun it in an earlier record
    bool _isSplitting = false;
    const GantrelTellanResource* _shared = nullptr;  ///< memory that gives its records their order
    PassSoFar _soFar;
    bool _hasDrawn = false;
};

}  // namespace Zarn
