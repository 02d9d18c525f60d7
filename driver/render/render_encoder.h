/// The render encoder of the classic API. Ended, it keeps its pass open until the next encoder
/// begins: only then it is known whether contents whose fate was left open are still wanted.
#pragma once

#include <cstdint>
#include <optional>

#include "driver/programs/stage_setters.h"
#include "driver/render/render_operations.h"
#include "driver/submission/command_buffer.h"

// Takes the calls of an application for a render pass and turns them into changes of what _impl
// holds: draws, fixed state and the bindings of each stage. The setters written here ask isOpen()
// first and drop the call silently when it says no, since _impl may only be touched while the
// encoder is open. Short overloads of draws add neutral defaults and end in a fuller form that
// does the work. Resolve textures and clears of color, depth and stencil meet in two private
// helpers that tell attachments apart by index. Closing goes through deferredEndEncoding(), at the
// latest from the destructor.
class ZarnFenworFamilyRenderContext : public Zarn::RenderOperations<Zarn::RenderEncoder> {
public:
    /// Applications may forget to end it: its record is closed all the same.
    ~ZarnFenworFamilyRenderContext() override {
        // Without a command buffer there is no record to close, so an encoder whose setup never
        // got that far is destroyed without further work. A virtual call made in a destructor
        // reaches the version of this class, not that of a class derived from it, so a subclass
        // with closing work of its own must do it in its own destructor.
        if (_commandBuffer) deferredEndEncoding(nullptr);
    }
    bool initWithCommandBuffer(ZarnFenworFamilyCommandBuffer* commandBuffer,
                               const Zarn::RenderEncoderRequest& request);
    void endEncoding() override;
    // next describes the pass that follows. It is null when none is known, as from the destructor,
    // so an implementation must not read it unchecked.
    void deferredEndEncoding(TLQRenderPassDescriptor* next) override;

    // ---- Draws with numbers and indices in buffers

    void drawPrimitivesIndirectBuffer(std::uint64_t type, GantrelTellanBuffer* indirectBuffer,
                                      std::uint64_t indirectBufferOffset) override;
    // Stands for one instance with base vertex 0 and base instance 0. It asks nothing about
    // isOpen() itself and leaves that to the full form, as does the overload below.
    void drawIndexedPrimitives(std::uint64_t type, std::uint64_t indexCount,
                               std::uint64_t indexType, GantrelTellanBuffer* indexBuffer,
                               std::uint64_t indexBufferOffset) override {
        drawIndexedPrimitives(type, indexCount, indexType, indexBuffer, indexBufferOffset, 1, 0, 0);
    }
    void drawIndexedPrimitives(std::uint64_t type, std::uint64_t indexCount,
                               std::uint64_t indexType, GantrelTellanBuffer* indexBuffer,
                               std::uint64_t indexBufferOffset,
                               std::uint64_t instanceCount) override {
        drawIndexedPrimitives(type, indexCount, indexType, indexBuffer, indexBufferOffset,
                              instanceCount, 0, 0);
    }
    // Both shorter overloads land here, so a check or change made in this form holds for them too.
    // baseVertex is signed, unlike the other numbers, and may therefore move indices downwards:
    // with -4, index 10 reads vertex 6.
    void drawIndexedPrimitives(std::uint64_t type, std::uint64_t indexCount,
                               std::uint64_t indexType, GantrelTellanBuffer* indexBuffer,
                               std::uint64_t indexBufferOffset, std::uint64_t instanceCount,
                               std::int64_t baseVertex, std::uint64_t baseInstance) override;
    // Two buffers with an offset each take part: one holds the indices, the other the numbers of
    // the draw. Their offsets are both plain 64-bit integers, so the compiler won't notice if they
    // are swapped.
    void drawIndexedPrimitivesIndirectBuffer(std::uint64_t type, std::uint64_t indexType,
                                             GantrelTellanBuffer* indexBuffer,
                                             std::uint64_t indexBufferOffset,
                                             GantrelTellanBuffer* indirectBuffer,
                                             std::uint64_t indirectBufferOffset) override;

    using RenderOperations::executeCommandsInBuffer;
    // Declaring this overload would hide the others of the same name in the base class. The using
    // line above keeps them callable on this type and must stay as long as the override does.
    void executeCommandsInBuffer(GantrelTellanIndirectCommandBuffer* commands,
                                 GantrelTellanBuffer* rangeBuffer, std::uint64_t offset) override;

    // ---- Patches

    void setTessellationFactorBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset,
                                     std::uint64_t instanceStride) override {
        if (!isOpen()) return;
        constexpr std::uint64_t tooLong = 1 << 21;  // bytes: a draw's word holds less
        // The stride must stay below 1 << 21, so 2097151 is the largest accepted and the cast to
        // 32 bits below loses nothing. An offset must lie inside the buffer: with 256 bytes, 255
        // passes and 256 fails. A null buffer skips the offset check and is handed on as it is. On
        // failure the factors set before stay in force, because the return comes before the
        // setter.
        if (instanceStride >= tooLong || (buffer && offset >= buffer->length())) {
            return fail(__func__, "There are no such factors");
        }
        _impl->draws.setTessellationFactors({buffer, offset}, std::uint32_t(instanceStride));
    }
    void setTessellationFactorScale(float scale) override {
        if (isOpen()) _impl->draws.setTessellationFactorScale(scale);
    }
    // Patches without control point indices are drawn as indexed ones with a null index buffer and
    // offset 0. The indexed forms must therefore take null there as a regular case, not as an
    // error.
    void drawPatches(std::uint64_t controlPoints, std::uint64_t patchStart,
                     std::uint64_t patchCount, GantrelTellanBuffer* patchIndexBuffer,
                     std::uint64_t patchIndexBufferOffset, std::uint64_t instanceCount,
                     std::uint64_t baseInstance) override {
        drawIndexedPatches(controlPoints, patchStart, patchCount, patchIndexBuffer,
                           patchIndexBufferOffset, nullptr, 0, instanceCount, baseInstance);
    }
    // Same detour as the direct form, but into the indirect overload. The two overloads of
    // drawIndexedPatches are told apart by their parameters alone, so the null and 0 must keep
    // their place before the indirect buffer.
    void drawPatches(std::uint64_t controlPoints, GantrelTellanBuffer* patchIndexBuffer,
                     std::uint64_t patchIndexBufferOffset, GantrelTellanBuffer* indirectBuffer,
                     std::uint64_t indirectBufferOffset) override {
        drawIndexedPatches(controlPoints, patchIndexBuffer, patchIndexBufferOffset, nullptr, 0,
                           indirectBuffer, indirectBufferOffset);
    }
    void drawIndexedPatches(std::uint64_t controlPoints, std::uint64_t patchStart,
                            std::uint64_t patchCount, GantrelTellanBuffer* patchIndexBuffer,
                            std::uint64_t patchIndexBufferOffset,
                            GantrelTellanBuffer* controlPointIndexBuffer,
                            std::uint64_t controlPointIndexBufferOffset,
                            std::uint64_t instanceCount, std::uint64_t baseInstance) override;
    void drawIndexedPatches(std::uint64_t controlPoints, GantrelTellanBuffer* patchIndexBuffer,
                            std::uint64_t patchIndexBufferOffset,
                            GantrelTellanBuffer* controlPointIndexBuffer,
                            std::uint64_t controlPointIndexBufferOffset,
                            GantrelTellanBuffer* indirectBuffer,
                            std::uint64_t indirectBufferOffset) override;

    void drawMeshThreadgroupsWithIndirectBuffer(GantrelTellanBuffer* indirectBuffer,
                                                std::uint64_t indirectBufferOffset,
                                                TLQSize threadsPerObjectThreadgroup,
                                                TLQSize threadsPerMeshThreadgroup) override;

    // ---- Bindings: setVertexBuffer, setFragmentBuffer and so on

#define SETTER(name, parameters, arguments)           \
    void setVertex##name parameters override {        \
        if (isOpen()) vertex().set##name arguments;   \
    }                                                 \
    void setFragment##name parameters override {      \
        if (isOpen()) fragment().set##name arguments; \
    }                                                 \
    void setTile##name parameters override {          \
        if (isOpen()) tile().set##name arguments;     \
    }                                                 \
    void setObject##name parameters override {        \
        if (isOpen()) object().set##name arguments;   \
    }                                                 \
    void setMesh##name parameters override {          \
        if (isOpen()) mesh().set##name arguments;     \
    }
#include "platform/gantrel/stage_setters.def"
#undef SETTER
    using GantrelTellanRenderCommandEncoder::setFragmentTexture;
    // The overloads with a stride are written out by hand because an entry in the list behind
    // SETTER yields a method for all five stages, and here the stride is given for vertex buffers
    // only.
    void setVertexBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset,
                         std::uint64_t attributeStride, std::uint64_t index) override {
        if (isOpen()) vertex().setBuffer(buffer, offset, attributeStride, index);
    }
    void setVertexBuffers(GantrelTellanBuffer* const* buffers, const std::uint64_t* offsets,
                          const std::uint64_t* attributeStrides, TLQRange range) override {
        if (isOpen()) vertex().setBuffers(buffers, offsets, attributeStrides, range);
    }
    void setVertexBufferOffset(std::uint64_t offset, std::uint64_t attributeStride,
                               std::uint64_t index) override {
        if (isOpen()) vertex().setBufferOffset(offset, attributeStride, index);
    }
    void setVertexBytes(const void* bytes, std::uint64_t length, std::uint64_t attributeStride,
                        std::uint64_t index) override {
        if (isOpen()) vertex().setBytes(bytes, length, attributeStride, index);
    }

    // ---- State of this version only

    void setAlphaTestReferenceValue(float reference) override {
        if (isOpen()) _impl->state.setAlphaTestReferenceValue(reference);
    }
    void setPointSize(float size) override {
        if (isOpen()) _impl->state.setPointSize(size);
    }
    void setViewportTransformEnabled(bool enabled) override {
        if (isOpen()) _impl->state.setViewportTransformEnabled(enabled);
    }
    void setProvokingVertexMode(std::uint64_t mode) override {
        if (isOpen()) _impl->state.setProvokingVertexMode(mode);
    }
    void setPrimitiveRestartEnabled(bool enabled) override {
        if (isOpen()) _impl->state.setPrimitiveRestart(enabled);
    }
    // The index arrives with 64 bits and goes through Zarn::drawCount before the state sees it.
    // The overload above passes no index and so relies on the default of setPrimitiveRestart.
    void setPrimitiveRestartEnabled(bool enabled, std::uint64_t index) override {
        if (isOpen()) _impl->state.setPrimitiveRestart(enabled, Zarn::drawCount(index));
    }

    // ---- Residency

    void useResource(GantrelTellanResource* resource, std::uint64_t usage) override;
    void useResource(GantrelTellanResource* resource, std::uint64_t usage,
                     std::uint64_t stages) override;
    void useResources(GantrelTellanResource* const* resources, std::uint64_t count,
                      std::uint64_t usage) override;
    void useResources(GantrelTellanResource* const* resources, std::uint64_t count,
                      std::uint64_t usage, std::uint64_t stages) override;
    void useHeap(_TLQHeap* heap) override;
    void useHeap(_TLQHeap* heap, std::uint64_t stages) override;
    void useHeaps(_TLQHeap* const* heaps, std::uint64_t count) override;
    void useHeaps(_TLQHeap* const* heaps, std::uint64_t count, std::uint64_t stages) override;
    void useResidencySet(GantrelTellanResidencySet* set) override;
    void useResidencySets(GantrelTellanResidencySet* const* sets, std::uint64_t count) override;

    // ---- Attachments: what the pass did not say

    void setColorResolveTexture(GantrelTellanTexture* texture, std::uint64_t slice,
                                std::uint64_t depthPlane, std::uint64_t level,
                                std::uint64_t index) override {
        // __func__ is taken here, not in the helper, so that a message names the method the
        // application called. colorAttachment() turns the color index into the numbering that
        // depthIndex and stencilIndex belong to as well; a raw color index must not be passed on
        // in its place.
        setResolveTexture(__func__, Zarn::colorAttachment(index), texture, slice, depthPlane,
                          level);
    }
    void setColorResolveTexture(GantrelTellanTexture* texture, std::uint64_t slice,
                                std::uint64_t depthPlane, std::uint64_t level, bool yInvert,
                                std::uint64_t index) override {
        // yInvert fills the optional last argument, even when it is false. The overload above
        // leaves it empty, so the helper can tell "not flipped" from "nothing said".
        setResolveTexture(__func__, Zarn::colorAttachment(index), texture, slice, depthPlane, level,
                          yInvert);
    }
    void setDepthResolveTexture(GantrelTellanTexture* texture, std::uint64_t slice,
                                std::uint64_t depthPlane, std::uint64_t level, bool) override {
        setResolveTexture(__func__, Zarn::depthIndex, texture, slice, depthPlane, level);
    }
    void setStencilResolveTexture(GantrelTellanTexture* texture, std::uint64_t slice,
                                  std::uint64_t depthPlane, std::uint64_t level, bool) override {
        setResolveTexture(__func__, Zarn::stencilIndex, texture, slice, depthPlane, level);
    }
    // Depth and stencil are cleared separately, each by its own attachment index. Clearing one
    // says nothing about the other, even if a single texture holds both.
    void setDepthCleared() override { setCleared(Zarn::depthIndex); }
    void setStencilCleared() override { setCleared(Zarn::stencilIndex); }

    // ---- Order

    void textureBarrier() override;
    void memoryBarrierWithScope(std::uint64_t scope, std::uint64_t afterStages,
                                std::uint64_t beforeStages) override;
    void memoryBarrierWithResources(GantrelTellanResource* const* resources, std::uint64_t count,
                                    std::uint64_t afterStages, std::uint64_t beforeStages) override;
    void updateFence(GantrelTellanFence* fence, std::uint64_t afterStages) override;
    void waitForFence(GantrelTellanFence* fence, std::uint64_t beforeStages) override;
    void barrierAfterQueueStages(std::uint64_t after, std::uint64_t before) override;
    void insertSplit() override;
    void addSplitHandler(SplitHandler handler) override;

    // ---- Counters

    void sampleCountersInBuffer(TLQCounterSampleBuffer* buffer, std::uint64_t sampleIndex,
                                bool barrier) override;
    /// Throws: the location of both halves is set at once.
    bool setTLQCounterSampleLocationWithBuffer(TLQCounterSampleBuffer* buffer,
                                               std::uint64_t startIndex, std::uint64_t endIndex,
                                               std::uint64_t dataMaster) override;
    // Vertex and fragment halves each get their own start and end here, which the overload with a
    // dataMaster cannot express with its single pair.
    bool setTLQCounterSampleLocationWithBuffer(TLQCounterSampleBuffer* buffer,
                                               std::uint64_t vertexStartIndex,
                                               std::uint64_t vertexEndIndex,
                                               std::uint64_t fragmentStartIndex,
                                               std::uint64_t fragmentEndIndex) override;

private:
    // Common end of the four public resolve setters. method is the name to report on failure, and
    // attachment is already in the common numbering, not a color index. An empty flipped means
    // that the caller gave no orientation, which is different from false.
    void setResolveTexture(const char* method, std::uint64_t attachment,
                           GantrelTellanTexture* texture, std::uint64_t slice,
                           std::uint64_t depthPlane, std::uint64_t level,
                           std::optional<bool> flipped = {});
    /// Draws do what a clear would have done. Without effect when some draw has looked at it.
    void setCleared(std::size_t attachment);
    // Builds a small setter object anew for each call, tied to the common part and the part of one
    // stage in _impl. It dereferences _impl at once, so callers must ask isOpen() first, as the
    // setters above do. Use the result within the same statement and don't store it beyond the end
    // of the encoder.
    Zarn::StageSetters vertex() { return {_impl->common, _impl->vertex, Zarn::poolRecords}; }
    // Fragment and tile bindings name the same pool, poolFragmentTables, while vertex bindings use
    // poolRecords. A new stage has to choose its pool deliberately, since the three functions look
    // alike otherwise.
    Zarn::StageSetters fragment() {
        return {_impl->common, _impl->fragment, Zarn::poolFragmentTables};
    }
    Zarn::StageSetters tile() { return {_impl->common, _impl->tile, Zarn::poolFragmentTables}; }
    Zarn::StageSetters object();
    Zarn::StageSetters mesh();

    // The change comes as a function instead of being made by the caller, so this override decides
    // on which framebuffer and when it is applied. Whatever the function captures must stay valid
    // until it has run.
    void changeFramebuffer(std::function<void(Zarn::Framebuffer&)> change) override;

    /// Holds this encoder until its pass is closed.
    ZarnFenworFamilyCommandBuffer* _owner = nullptr;
    /// Of an encoder that shares its pass with others. The parallel one ends it for all.
    std::shared_ptr<Zarn::ThreadedRenderPass> _pass;
};

namespace Zarn {

/// Enters who makes render encoders.
void addRenderEncoders(EncoderFactories& factories);

}  // namespace Zarn
