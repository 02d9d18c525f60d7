/*
 * Checks and carries out the calls that both render encoders share. beginPass makes the context in
 * _impl, on a framebuffer from makeFramebuffer or from elsewhere; state calls and draws then go
 * through that context until endPass or releasePass destroys it. Methods that reach into _impl
 * therefore ask isOpen first or rely on their caller to have done so. Arguments the GPU or the
 * bound pipeline cannot take are reported through fail, with the name of the method that the
 * application called. The templates are instantiated at the end for the two encoder types.
 */
#include "driver/render/render_operations.h"

#include <bit>
#include <limits>

#include "driver/common/bits.h"
#include "driver/compiler/render_pipeline.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/indirect/command_buffer.h"
#include "driver/render/geometry_context.h"
#include "driver/render/rasterization_rate_map.h"
#include "platform/gantrel/command_storage.h"

namespace Zarn {

// ---- The pass

template <class Encoder>
void RenderOperations<Encoder>::makeFramebuffer(const FramebufferDriverConfig& config,
                                                PassSize size,
                                                RecycledBlocks::Framebuffers& framebuffers) {
    // The device is cast without a check, so the encoder must belong to a ZarnFenworFamilyDevice.
    // The framebuffer is built in the memory passed in and owned by _framebuffer until
    // releasePass.
    _framebuffer = makeRecycled<Framebuffer>(framebuffers,
                                             static_cast<ZarnFenworFamilyDevice&>(*this->_device),
                                             config, size.width, size.height);
}

// The framebuffer is a parameter and not taken from _framebuffer, since an encoder that shares a
// pass may use one that somebody else owns.
template <class Encoder>
void RenderOperations<Encoder>::beginPass(RecycledBlocks::Contexts& contexts,
                                          CommandBuffer& commandBuffer,
                                          GantrelTellanCommandBufferStorage& storage,
                                          Framebuffer& framebuffer,
                                          const TLQRenderPassDescriptor& descriptor, Share share) {
    auto& device = *static_cast<ZarnFenworFamilyDevice&>(*this->_device).impl();
    // Two command buffers meet here: base supplies the trace number, the skip flag and the
    // protection options, while the argument of the same type as in the configuration is the one
    // the context works with.
    const auto& base = *this->_commandBuffer;
    // Whoever wants everything literally does not want to be watched either.
    if (descriptor.noActionInference) device.runtimeDevice.telemetry().disableTelemetry();
    _impl = makeRecycled<RenderContext>(
        contexts, device,
        RenderContext::Configuration{.commandBuffer = commandBuffer,
                                     .storage = storage,
                                     .framebuffer = framebuffer,
                                     .descriptor = descriptor,
                                     .commandBufferIdentifier = base.globalTraceObjectID(),
                                     .encoderIdentifier = this->globalTraceObjectID(),
                                     .subEncoderIndex = std::uint32_t(share.number),
                                     .resumes = share.resumes,
                                     .suspends = share.suspends,
                                     .skip = base.skipRender(),
                                     .coreMode = base.protectionOptions(),
                                     .sampled = _sampled});
    // The framebuffer's resources and the rate map join those the context keeps before the pass
    // begins.
    framebuffer.addAPIResources(_impl->common.keptResources());
    _impl->common.keep(descriptor.rasterizationRateMap.get());
    _impl->beginRenderPass();
}

template <class Encoder>
void RenderOperations<Encoder>::endPass() {
    // Ending needs the living context, so it comes before releasePass destroys it.
    _impl->endRenderPass();
    releasePass();
}

template <class Encoder>
void RenderOperations<Encoder>::releasePass() {
    // The count lives in the context and must be copied before the reset. commandBatchIdOffset
    // returns it without asking isOpen, so it can still be read after the pass; until then it is
    // 0.
    _batchCount = _impl->common.batches;
    // The context was made with the framebuffer and goes first.
    _impl.reset();
    _framebuffer.reset();
}

template <class Encoder>
bool RenderOperations<Encoder>::takesIndices(const IndexBuffer& indices, std::uint64_t count,
                                             const char* method) const {
    // A null reason means that the indices are accepted; otherwise the text goes to the
    // application under the name of the calling draw.
    const auto* const reason = reasonAgainstIndices(indices.memory, indices.type, count);
    if (reason) this->fail(method, reason);
    return !reason;
}

// ---- Meshes

template <class Encoder>
bool RenderOperations<Encoder>::takesThreads(const TLQSize& objectThreads,
                                             const TLQSize& meshThreads, const char* method) const {
    // Reads _impl without asking isOpen, so callers must have done that.
    const auto* const pipeline = _impl->state.pipeline();
    // A pipeline that runs its vertex function as a mesh has a mesh kernel too, but the
    // application gave it no mesh function, so mesh draws are refused.
    if (!pipeline || !pipeline->meshKernel || pipeline->runsVerticesAsMeshes) {
        this->fail(method, "There is no pipeline with a mesh function");
        return false;
    }
    const auto& objects = pipeline->objectKernel;
    // The object stage is optional. Without it objectThreads is ignored and the mesh limit alone
    // decides.
    if ((!objects || hasAtMost(objects->maximumThreads, objectThreads)) &&
        hasAtMost(pipeline->meshKernel->maximumThreads, meshThreads)) {
        return true;
    }
    this->fail(method, "The pipeline takes fewer threads in a threadgroup");
    return false;
}

namespace {

/// The GPU numbers all threadgroups of a draw with 32 bits.
bool areNumberable(const TLQSize& threadgroups) {
    // The product is checked at each step, because 2^33 x 2^31 would wrap to 0 in 64 bits and seem
    // to fit. 65535 x 65537 gives 4294967295 and passes; 65536 x 65536 is one more and does not.
    std::uint64_t count = threadgroups.width;
    return !__builtin_mul_overflow(count, threadgroups.height, &count) &&
           !__builtin_mul_overflow(count, threadgroups.depth, &count) &&
           count <= std::numeric_limits<std::uint32_t>::max();
}

/// Those that cover so many threads.
TLQSize threadgroupsFor(const TLQSize& threads, const TLQSize& ofEach) {
    const auto side = [](std::uint64_t length, std::uint64_t ofEach) {
        // A side of 0 yields no threadgroups instead of a division by zero. Otherwise a part of a
        // threadgroup counts as a whole one: 100 threads in groups of 32 need 4.
        return ofEach == 0 ? 0 : divideUp(length, ofEach);
    };
    return {side(threads.width, ofEach.width), side(threads.height, ofEach.height),
            side(threads.depth, ofEach.depth)};
}

}  // namespace

template <class Encoder>
void RenderOperations<Encoder>::drawMeshes(TLQSize grid, bool countsThreads, TLQSize objectThreads,
                                           TLQSize meshThreads, const char* method) {
    // The order matters: takesThreads reads _impl, and the next line uses the pipeline that
    // takesThreads has found to be there.
    if (!isOpen(method) || !takesThreads(objectThreads, meshThreads, method)) return;
    // The grid is made of threadgroups of the first stage that runs: the object stage if there is
    // one, else the mesh stage.
    const auto& first = _impl->state.pipeline()->objectKernel ? objectThreads : meshThreads;
    // A grid of threads is checked as it is and then turned into threadgroups: 1000 x 1 x 1
    // threads in groups of 64 x 1 x 1 make 16. A grid of threadgroups is checked together with the
    // size of each, and its own product is the number of groups.
    const bool fits =
        countsThreads ? isCountable(grid, {1, 1, 1}) && areNumberable(threadgroupsFor(grid, first))
                      : isCountable(grid, first) && areNumberable(grid);
    if (!fits) return this->fail(method, "More threads than the GPU can count");
    _impl->draws.drawMeshes(
        {countsThreads, Zarn::sizeOf(grid), Zarn::sizeOf(objectThreads), Zarn::sizeOf(meshThreads)},
        nullptr);
}

template <class Encoder>
void RenderOperations<Encoder>::drawMeshes(const DrawInMemory& numbers, TLQSize objectThreads,
                                           TLQSize meshThreads, const char* method) {
    // isOpen is left to the caller. The size of the grid is unknown here, so the check of
    // countable threads that the other form makes has no counterpart.
    if (!takesThreads(objectThreads, meshThreads, method)) return;
    // The grid stays empty, as its numbers are in the memory that the second argument names.
    _impl->draws.drawMeshes({false, {}, Zarn::sizeOf(objectThreads), Zarn::sizeOf(meshThreads)},
                            &numbers);
}

template <class Encoder>
void RenderOperations<Encoder>::setObjectThreadgroupMemoryLength(std::uint64_t length,
                                                                 std::uint64_t index) {
    if (!isOpen()) return;
    // The binding table decides which indices and lengths exist; a false result becomes a failure
    // of the encoder.
    if (!_impl->geometry().object.bindings.setThreadgroupMemoryLength(length, index)) {
        this->fail(__func__, "There is no such threadgroup memory");
    }
}

// ---- Draws of indirect command buffers

template <class Encoder>
ZarnFenworFamilyIndirectCommandBuffer* RenderOperations<Encoder>::drawsIn(
    GantrelTellanIndirectCommandBuffer* commands) const {
    // The cast gives null for a null pointer and for a buffer of another class, so both are
    // reported as no buffer. A buffer of ours without render commands gets a text of its own.
    auto* const ours = dynamic_cast<ZarnFenworFamilyIndirectCommandBuffer*>(commands);
    if (ours && ours->renderCommands()) return ours;
    // The name is written out, as __func__ would say drawsIn, which no application calls.
    this->fail("executeCommandsInBuffer",
               ours ? "The buffer holds no draws" : "There is no buffer");
    return nullptr;
}

template <class Encoder>
void RenderOperations<Encoder>::executeCommandsInBuffer(
    GantrelTellanIndirectCommandBuffer* commands, TLQRange range) {
    if (!isOpen()) return;
    auto* const draws = drawsIn(commands);
    if (!draws) return;
    // Limiting the start first keeps the subtraction below from wrapping. With 10 commands, a
    // range of 5 from 8 becomes 2 from 8, and a range of 3 from 12 becomes 0 from 10. Start and
    // length are never added, so a huge length cannot overflow.
    const auto first = std::min(range.location, draws->size());
    const auto count = std::min(range.length, draws->size() - first);
    // An empty range still begins a user command, though nothing is executed.
    if (count == 0) return _impl->common.beginUserCommand();
    _impl->indirect.execute(*draws, {std::uint32_t(first), std::uint32_t(count)});
}

// ---- Programs on tiles

template <class Encoder>
void RenderOperations<Encoder>::dispatchOnTiles(TLQSize threads,
                                                const std::optional<TLQRegion>& region,
                                                std::optional<std::uint32_t> layer) {
    // The three public forms share this name, while __func__ would give that of this helper.
    constexpr char method[] = "dispatchThreadsPerTile";
    if (!isOpen(method)) return;
    // Layers count from 0, so one equal to layerCount is already too far. Without a layer there is
    // nothing to check.
    if (layer && *layer >= _impl->framebuffer.geometry.layerCount) {
        return this->fail(method, "There is no such layer");
    }
    const auto* const pipeline = _impl->state.pipeline();
    if (!pipeline || !pipeline->tile.variant) {
        return this->fail(method, "There is no pipeline with a tile function");
    }
    // Tiles are flat: the depth is taken as 1, whatever the application passes.
    if (!hasAtMost(pipeline->tile.variant->maximumThreads, {threads.width, threads.height, 1})) {
        return this->fail(method, "The pipeline takes fewer threads in a threadgroup");
    }
    const auto& tile = _impl->framebuffer.geometry;
    // A threadgroup may fill the tile but not exceed it: in a tile 32 wide, 32 threads pass and 33
    // fail.
    if (threads.width > tile.tileWidth || threads.height > tile.tileHeight) {
        return this->fail(method, "The threads reach into the next tile");
    }
    _impl->draws.dispatchThreadsPerTile({drawCount(threads.width), drawCount(threads.height)},
                                        region, layer);
}

template <class Encoder>
void RenderOperations<Encoder>::setThreadgroupMemoryLength(std::uint64_t, std::uint64_t offset,
                                                           std::uint64_t index) {
    if (!isOpen()) return;
    auto& tile = _impl->tile.driver.threadgroupOffsets;
    // The offset shares a 32-bit word with the marker inThreadgroupMemory, so it must stay below
    // it.
    if (index >= tile.size() || offset >= inThreadgroupMemory) {
        return this->fail(__func__, "There is no such threadgroup memory");
    }
    // Tile and fragment programs get the same word, so both find the memory at the same offset.
    tile[index] = _impl->fragment.driver.threadgroupOffsets[index] =
        std::uint32_t(offset) | inThreadgroupMemory;
    // The offsets were written past the state, which must be told to send the fragment program's
    // group again; otherwise the next draw could go on with the old ones.
    _impl->state.sendAgain(DrawGroup::bit(DrawGroup::fragmentProgram));
}

// ---- State

template <class Encoder>
void RenderOperations<Encoder>::setRenderPipelineState(_TLQRenderPipelineState* pipeline) {
    // A null pipeline leaves the bound one in place.
    if (!isOpen() || !pipeline) return;
    const auto& bound = *static_cast<ZarnFenworFamilyRenderPipeline*>(pipeline);
    // The targets are compared with those of this pass, before the pipeline is kept and bound.
    bound.checkTargets(_impl->framebuffer.colorTargets);
    _impl->common.keep(pipeline);
    _impl->state.setPipeline(bound.impl());
}

template <class Encoder>
void RenderOperations<Encoder>::setToolsDispatchBufferSPI(std::uint64_t address,
                                                          std::uint64_t index,
                                                          std::uint64_t stages) {
    if (!isOpen()) return;
    // Subtracting on the side of the table keeps a huge index from wrapping, as toolsDispatch +
    // index could. Past this line the index is small enough to be narrowed to 32 bits.
    if (index >= _impl->vertex.bufferSlotCount() - RenderSlot::toolsDispatch) {
        return this->fail(__func__, "There is no such slot");
    }
    _impl->draws.setToolsBuffer(std::uint32_t(index), address, stages);
    // Object and mesh functions run as kernels with tables of their own, where the tools' slots
    // begin at another number, so the place is worked out and checked anew.
    const auto setOfKernel = [&](ComputeBindings& bindings) {
        const auto place = std::uint32_t(ComputeSlot::tools + index);
        if (place < bindings.bufferSlotCount()) return bindings.setAddress(place, address, nullptr);
        // Inside a lambda __func__ would be operator(), hence the written name.
        this->fail("setToolsDispatchBufferSPI", "There is no such slot");
    };
    if (stages & TLQRenderStagesObject) setOfKernel(_impl->geometry().object.bindings);
    if (stages & TLQRenderStagesMesh) setOfKernel(_impl->geometry().mesh.bindings);
}

template <class Encoder>
bool RenderOperations<Encoder>::hasPlaces(std::uint64_t count, const char* method) const {
    // Zero is refused too. The text below names the limit as a number and has to change together
    // with mostSlots.
    if (count != 0 && count <= ClipRectContextGen3::mostSlots) return true;
    this->fail(method, "There are 1 to 16");
    return false;
}

template <class Encoder>
bool RenderOperations<Encoder>::hasViews(std::uint64_t count, const char* method) const {
    constexpr std::uint64_t most = 8;
    if (count != 0 && count <= most) return true;
    this->fail(method, "A vertex has 1 to 8 views");
    return false;
}

template <class Encoder>
void RenderOperations<Encoder>::setVisibilityResultMode(std::uint64_t mode, std::uint64_t offset) {
    if (!isOpen()) return;
    // Switching the results off needs no place for them, so the offset is not checked then.
    if (mode != TLQVisibilityResultModeOff) {
        constexpr std::uint64_t resultBytes = 8;
        // The index field holds 0 to limit, hence limit + 1 results of 8 bytes. If limit were 3,
        // this would be 32, and 24 the last offset that a result can have.
        constexpr std::uint64_t reachedBytes = resultBytes * (TagFlush::VisibilityIndex::limit + 1);
        if (!this->reaches(_impl->framebuffer.config.visibilityResults, offset, resultBytes))
            return;
        if (offset >= reachedBytes) {
            return this->fail(__func__, "The GPU has no number for results so far behind");
        }
    }
    _impl->state.setVisibilityResultMode(mode, offset);
}

template <class Encoder>
void RenderOperations<Encoder>::setVertexAmplificationMode(std::uint64_t mode,
                                                           std::uint64_t value) {
    if (!isOpen()) return;
    // In mode 1 the value is a mask, and its low 16 bits are counted: 0b1011 makes 3 views, and an
    // empty mask makes 0 and is refused. In other modes the value is the count itself. The state
    // gets the value as it came.
    const bool isMask = mode == 1;
    const auto count = isMask ? std::uint64_t(std::popcount(std::uint16_t(value))) : value;
    if (hasViews(count)) _impl->state.setVertexAmplificationMode(mode, value);
}

template <class Encoder>
void RenderOperations<Encoder>::setVertexAmplificationCount(
    std::uint64_t count, const TLQVertexAmplificationViewMapping* viewMappings) {
    // hasViews leaves 1 to 8, so the narrowing below loses nothing.
    if (!isOpen() || !hasViews(count)) return;
    _impl->state.setVertexAmplificationCount(std::uint32_t(count), viewMappings);
}

// ---- Attachments

void countStoreAction(Device& device, std::size_t attachment, std::uint64_t action) {
    auto& telemetry = device.runtimeDevice.telemetry();
    const bool stores = action == TLQStoreActionStore;
    // Depth counts as stored with custom sample positions too, stencil just with the plain action.
    // Colour attachments count for neither feature.
    if (attachment == depthIndex && (stores || action == TLQStoreActionCustomSampleDepthStore)) {
        telemetry.use(TelemetryFeature::DepthStore);
    }
    if (attachment == stencilIndex && stores) telemetry.use(TelemetryFeature::StencilStore);
}

template <class Encoder>
void RenderOperations<Encoder>::setStoreAction(std::size_t attachment, std::uint64_t action,
                                               const char* method) {
    if (!isOpen(method)) return;
    if (!isStoreAction(action)) return this->fail(method, "There is no such store action");
    // Counted after the checks, so refused actions do not show up in the telemetry.
    countStoreAction(_impl->common.device, attachment, action);
    // The lambda copies attachment and action because changeFramebuffer may hold the change back
    // while others share the framebuffer. It can then run after this method has returned, when
    // references to them would dangle.
    changeFramebuffer([=](Framebuffer& pass) { pass.storeActions.set(attachment, action); });
}

template <class Encoder>
void RenderOperations<Encoder>::setColorStoreAction(std::uint64_t action, std::uint64_t index) {
    // Depth and stencil reach setStoreAction with indices of their own, so an index from the
    // application is limited to the colours first.
    if (index < colorAttachmentCount) return setStoreAction(index, action, __func__);
    // setStoreAction asks isOpen itself; this path does not get there and has to ask before it
    // reports the index.
    if (isOpen()) this->fail(__func__, "There is no such attachment");
}

// The method bodies are in this source file, so other sources can link just the encoders named
// here. A further encoder type needs its own line.
template class RenderOperations<RenderEncoder>;
template class RenderOperations<RenderEncoderNext>;

}  // namespace Zarn
