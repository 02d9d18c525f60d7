/// Bases of the render encoders, in both versions of the API, and of the one that splits a pass
/// among threads. What the driver does not override reports "not supported".
#pragma once

#include <cstdint>
#include <functional>

#include "platform/gantrel/command_encoder.h"
#include "platform/gantrel/resource.h"
#include "platform/tellan/tlq_error.h"
#include "platform/tellan/tlq_types.h"

// The declarations here use these types only by pointer or as a return type, so their names are
// enough. Code that overrides a method and looks inside needs their own headers. Types that a body
// below does use, such as the intersection function table, must come complete from the headers
// above.
class GantrelTellanAccelerationStructure;
class GantrelTellanCommandBuffer;
class GantrelTellanIndirectCommandBuffer;
class TLQColorAttachmentMap;
class TLQCounterHeap;
class TLQCounterSampleBuffer;
class _TLQ4ArgumentTable;
class _TLQComputePipelineState;
class _TLQDepthStencilState;
class _TLQRenderPipelineState;
class _TLQSamplerState;

// The parameters of a default body are there for its reader.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

/// What render encoders of both versions have. Stages are a mask of `TLQRenderStages`.
class GantrelTellanRenderCommands {
public:
    // ---- Draws and dispatches. Indirect draws take numbers of 32 bits from memory: how many
    // vertices or indices, how many instances, then where they begin.

    virtual void drawPrimitives(std::uint64_t type, std::uint64_t vertexStart,
                                std::uint64_t vertexCount) {
        // The pattern of all default bodies: the call goes through the virtual `notSupported`, so
        // the encoder that the object really is makes the report. The arguments are neither read
        // nor checked.
        notSupported(__func__);
    }
    // The forms do not call each other. An encoder that overrides only the longest one still
    // answers the shorter ones with "not supported". A class that overrides one of them also hides
    // the others from callers that use its own type, unless it has a `using` for them.
    virtual void drawPrimitives(std::uint64_t type, std::uint64_t vertexStart,
                                std::uint64_t vertexCount, std::uint64_t instanceCount) {
        notSupported(__func__);
    }
    virtual void drawPrimitives(std::uint64_t type, std::uint64_t vertexStart,
                                std::uint64_t vertexCount, std::uint64_t instanceCount,
                                std::uint64_t baseInstance) {
        notSupported(__func__);
    }
    // All three arguments have the same type, so the compiler does not notice when they are
    // swapped: first how many, then the size for the object stage, then the one for the mesh
    // stage.
    virtual void drawMeshThreadgroups(TLQSize threadgroups, TLQSize threadsPerObjectThreadgroup,
                                      TLQSize threadsPerMeshThreadgroup) {
        notSupported(__func__);
    }
    // Has the same signature as `drawMeshThreadgroups`; only the name and the first parameter say
    // that threads are counted here and not groups.
    virtual void drawMeshThreads(TLQSize threads, TLQSize threadsPerObjectThreadgroup,
                                 TLQSize threadsPerMeshThreadgroup) {
        notSupported(__func__);
    }
    virtual void dispatchThreadsPerTile(TLQSize threads) { notSupported(__func__); }
    virtual void dispatchThreadsPerTile(TLQSize threads, TLQRegion region) {
        notSupported(__func__);
    }
    // The index comes last and has 32 bits, unlike most numbers of this interface. As with the
    // draws, the shorter forms do not lead here.
    virtual void dispatchThreadsPerTile(TLQSize threads, TLQRegion region,
                                        std::uint32_t renderTargetArrayIndex) {
        notSupported(__func__);
    }
    // Both versions of the encoder add a second form that takes the range from memory. They repeat
    // this one with `using`, because their own declaration would otherwise hide it.
    virtual void executeCommandsInBuffer(GantrelTellanIndirectCommandBuffer* commands,
                                         TLQRange range) {
        notSupported(__func__);
    }

    // ---- State

    virtual void setRenderPipelineState(_TLQRenderPipelineState* pipeline) {
        notSupported(__func__);
    }
    virtual void setViewport(TLQViewport viewport) { notSupported(__func__); }
    // The array is lent for the call by pointer and count. The form for a single viewport does not
    // lead here, so an encoder has to override both.
    virtual void setViewports(const TLQViewport* viewports, std::uint64_t count) {
        notSupported(__func__);
    }
    virtual void setScissorRect(TLQScissorRect rect) { notSupported(__func__); }
    virtual void setScissorRects(const TLQScissorRect* rects, std::uint64_t count) {
        notSupported(__func__);
    }
    // Modes are plain numbers and not enumerations. The compiler accepts a winding where a cull
    // mode belongs, so callers have to match value and setter themselves.
    virtual void setCullMode(std::uint64_t mode) { notSupported(__func__); }
    virtual void setFrontFacingWinding(std::uint64_t winding) { notSupported(__func__); }
    virtual void setDepthClipMode(std::uint64_t mode) { notSupported(__func__); }
    virtual void setDepthBias(float bias, float slopeScale, float clamp) { notSupported(__func__); }
    // Sets both ends of the range at once, although the name speaks of the minimum only.
    virtual void setDepthTestMinBound(float minimum, float maximum) { notSupported(__func__); }
    virtual void setTriangleFillMode(std::uint64_t mode) { notSupported(__func__); }
    virtual void setLineWidth(float width) { notSupported(__func__); }
    virtual void setDepthStencilState(_TLQDepthStencilState* state) { notSupported(__func__); }
    virtual void setStencilReferenceValue(std::uint32_t value) { notSupported(__func__); }
    // Takes a value for each face, front first, although the name speaks of the front only.
    // `setStencilReferenceValue` has a single value.
    virtual void setStencilFrontReferenceValue(std::uint32_t front, std::uint32_t back) {
        notSupported(__func__);
    }
    // Takes all four channels, although the name ends with the first.
    virtual void setBlendColorRed(float red, float green, float blue, float alpha) {
        notSupported(__func__);
    }
    virtual void setVisibilityResultMode(std::uint64_t mode, std::uint64_t offset) {
        notSupported(__func__);
    }
    virtual void setVertexAmplificationMode(std::uint64_t mode, std::uint64_t value) {
        notSupported(__func__);
    }
    virtual void setVertexAmplificationCount(
        std::uint64_t count, const TLQVertexAmplificationViewMapping* viewMappings) {
        notSupported(__func__);
    }
    /// None: every attachment is where its number says.
    virtual void setColorAttachmentMap(TLQColorAttachmentMap* map) { notSupported(__func__); }
    virtual void setThreadgroupMemoryLength(std::uint64_t length, std::uint64_t offset,
                                            std::uint64_t index) {
        notSupported(__func__);
    }
    // Has no offset, so the second argument is the index here. In `setThreadgroupMemoryLength` the
    // second is the offset and the index comes third.
    virtual void setObjectThreadgroupMemoryLength(std::uint64_t length, std::uint64_t index) {
        notSupported(__func__);
    }
    // Takes an address and not a buffer object, even for encoders of the older version, since both
    // inherit this declaration.
    virtual void setToolsDispatchBufferSPI(std::uint64_t address, std::uint64_t index,
                                           std::uint64_t stages) {
        notSupported(__func__);
    }

    // ---- Attachments: what the pass left open

    virtual void setColorStoreAction(std::uint64_t action, std::uint64_t index) {
        // The color attachment is chosen by the last argument. Depth and stencil have setters of
        // their own, without an index, as a pass has at most one of each.
        notSupported(__func__);
    }
    virtual void setDepthStoreAction(std::uint64_t action) { notSupported(__func__); }
    virtual void setStencilStoreAction(std::uint64_t action) { notSupported(__func__); }
    // What `notSupported` returns converts to the type of the method, so the same body serves
    // questions that answer with a bool, with a number or with a reference.
    virtual bool isMemorylessRender() const { return notSupported(__func__); }
    virtual std::uint64_t tileWidth() const { return notSupported(__func__); }
    virtual std::uint64_t tileHeight() const { return notSupported(__func__); }

    // ---- Counters and tools

    virtual void filterCounterRangeWithFirstBatch(std::uint32_t first, std::uint32_t last,
                                                  std::uint32_t filterIndex) {
        notSupported(__func__);
    }
    /// The draws of the last call that drew; false when there was none since it was asked before.
    virtual bool commandBatchIdRangeMin(std::uint32_t* minimum, std::uint32_t* maximum) {
        // The default leaves both numbers as they were, so they mean nothing until the result has
        // been looked at.
        return notSupported(__func__);
    }
    /// Draws of the encoder, once it has ended.
    virtual std::uint32_t commandBatchIdOffset() const { return notSupported(__func__); }
    /// For tools; this host has none.
    void setCommandDataCorruptModeSPI(std::uint64_t) {}

protected:
    // Left open here because this class does not know which encoder it is part of. Both versions
    // implement it by passing the method's name on to the command encoder that they also inherit.
    virtual platform::Nothing notSupported(const char* method) const = 0;
    // Protected and not virtual: nobody can delete an encoder through a pointer to this class. The
    // lifetime is a matter of the command encoder, the other base.
    ~GantrelTellanRenderCommands() = default;
};

// The encoder of the older version, where resources are passed as objects and bound one by one for
// each stage. It joins two bases: the command encoder, which also makes the reports, and the
// render commands that both versions share. A driver derives from it and overrides what it can do;
// the few methods that are not virtual are built on those that are.
class GantrelTellanRenderCommandEncoder : public GantrelTellanCommandEncoder,
                                          public GantrelTellanRenderCommands {
public:
    // ---- Draws and dispatches

    virtual void drawPrimitivesIndirectBuffer(std::uint64_t type,
                                              GantrelTellanBuffer* indirectBuffer,
                                              std::uint64_t indirectBufferOffset) {
        notSupported(__func__);
    }
    // The index buffer is an object with an offset into it. Version 4 has an address at this place
    // and then a length, so the number that follows the buffer has another meaning there.
    virtual void drawIndexedPrimitives(std::uint64_t type, std::uint64_t indexCount,
                                       std::uint64_t indexType, GantrelTellanBuffer* indexBuffer,
                                       std::uint64_t indexBufferOffset) {
        notSupported(__func__);
    }
    virtual void drawIndexedPrimitives(std::uint64_t type, std::uint64_t indexCount,
                                       std::uint64_t indexType, GantrelTellanBuffer* indexBuffer,
                                       std::uint64_t indexBufferOffset,
                                       std::uint64_t instanceCount) {
        notSupported(__func__);
    }
    // `baseVertex` is the only signed number among these and may be negative; `baseInstance` may
    // not.
    virtual void drawIndexedPrimitives(std::uint64_t type, std::uint64_t indexCount,
                                       std::uint64_t indexType, GantrelTellanBuffer* indexBuffer,
                                       std::uint64_t indexBufferOffset, std::uint64_t instanceCount,
                                       std::int64_t baseVertex, std::uint64_t baseInstance) {
        notSupported(__func__);
    }
    // Two pairs of buffer and offset, the indices first and the arguments of the draw second. The
    // types are alike, so swapped pairs still compile.
    virtual void drawIndexedPrimitivesIndirectBuffer(std::uint64_t type, std::uint64_t indexType,
                                                     GantrelTellanBuffer* indexBuffer,
                                                     std::uint64_t indexBufferOffset,
                                                     GantrelTellanBuffer* indirectBuffer,
                                                     std::uint64_t indirectBufferOffset) {
        notSupported(__func__);
    }
    virtual void drawPatches(std::uint64_t controlPoints, std::uint64_t patchStart,
                             std::uint64_t patchCount, GantrelTellanBuffer* patchIndexBuffer,
                             std::uint64_t patchIndexBufferOffset, std::uint64_t instanceCount,
                             std::uint64_t baseInstance) {
        notSupported(__func__);
    }
    // Start, count and instances are missing here because they come from the indirect buffer. The
    // number of control points is still given by the caller.
    virtual void drawPatches(std::uint64_t controlPoints, GantrelTellanBuffer* patchIndexBuffer,
                             std::uint64_t patchIndexBufferOffset,
                             GantrelTellanBuffer* indirectBuffer,
                             std::uint64_t indirectBufferOffset) {
        notSupported(__func__);
    }
    // There are two index buffers: the first goes with the patches, the second with the control
    // points. Each is followed by its own offset, and swapped pairs still compile.
    virtual void drawIndexedPatches(std::uint64_t controlPoints, std::uint64_t patchStart,
                                    std::uint64_t patchCount, GantrelTellanBuffer* patchIndexBuffer,
                                    std::uint64_t patchIndexBufferOffset,
                                    GantrelTellanBuffer* controlPointIndexBuffer,
                                    std::uint64_t controlPointIndexBufferOffset,
                                    std::uint64_t instanceCount, std::uint64_t baseInstance) {
        notSupported(__func__);
    }
    virtual void drawIndexedPatches(std::uint64_t controlPoints,
                                    GantrelTellanBuffer* patchIndexBuffer,
                                    std::uint64_t patchIndexBufferOffset,
                                    GantrelTellanBuffer* controlPointIndexBuffer,
                                    std::uint64_t controlPointIndexBufferOffset,
                                    GantrelTellanBuffer* indirectBuffer,
                                    std::uint64_t indirectBufferOffset) {
        notSupported(__func__);
    }
    virtual void setTessellationFactorBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset,
                                             std::uint64_t instanceStride) {
        notSupported(__func__);
    }
    virtual void setTessellationFactorScale(float scale) { notSupported(__func__); }
    // Only the number of threadgroups comes from memory. The two sizes stay arguments, as in the
    // direct form.
    virtual void drawMeshThreadgroupsWithIndirectBuffer(GantrelTellanBuffer* indirectBuffer,
                                                        std::uint64_t indirectBufferOffset,
                                                        TLQSize threadsPerObjectThreadgroup,
                                                        TLQSize threadsPerMeshThreadgroup) {
        notSupported(__func__);
    }
    using GantrelTellanRenderCommands::executeCommandsInBuffer;
    // Here the range itself lies in a buffer, at the offset given. Without the `using` above, this
    // declaration would hide the form that takes the range as an argument.
    virtual void executeCommandsInBuffer(GantrelTellanIndirectCommandBuffer* commands,
                                         GantrelTellanBuffer* rangeBuffer, std::uint64_t offset) {
        notSupported(__func__);
    }

    // ---- Bindings

#define SETTER(name, parameters, arguments)                               \
    virtual void setVertex##name parameters { notSupported(__func__); }   \
    virtual void setFragment##name parameters { notSupported(__func__); } \
    virtual void setTile##name parameters { notSupported(__func__); }     \
    virtual void setObject##name parameters { notSupported(__func__); }   \
    virtual void setMesh##name parameters { notSupported(__func__); }
#include "platform/gantrel/stage_setters.def"
#undef SETTER
// Makes two setters for a stage that are not virtual and end in its setters for visible function
// tables, so a driver overrides only those. Both kinds of table thus share one set of indices: a
// table of one kind takes the place of the other at the same index. A null table is passed on as
// null. The array of tables behind is a temporary that lives until the call returns, so an
// override must not keep the pointer.
#define STAGE(Stage)                                                                              \
    /* Emulated: programs find the visible function table behind it. */                           \
    void set##Stage##IntersectionFunctionTable(GantrelTellanIntersectionFunctionTable* table,     \
                                               std::uint64_t index) {                             \
        set##Stage##VisibleFunctionTable(table ? table->visibleFunctionTable() : nullptr, index); \
    }                                                                                             \
    void set##Stage##IntersectionFunctionTables(                                                  \
        GantrelTellanIntersectionFunctionTable* const* tables, TLQRange range) {                  \
        set##Stage##VisibleFunctionTables(GantrelTablesBehind(tables, range.length).data(),       \
                                          range);                                                 \
    }
    // The stages are the same five that `SETTER` covers above. A stage added here needs its
    // visible function table setters there, or the body does not compile.
    STAGE(Vertex)
    STAGE(Fragment)
    STAGE(Tile)
    STAGE(Object)
    STAGE(Mesh)
#undef STAGE
    // Vertex buffers can say how far apart their attributes are.
    virtual void setVertexBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset,
                                 std::uint64_t attributeStride, std::uint64_t index) {
        notSupported(__func__);
    }
    // The strides stand between the offsets and the range. Offsets and strides are pointers of the
    // same type, so the compiler does not notice when they are swapped.
    virtual void setVertexBuffers(GantrelTellanBuffer* const* buffers, const std::uint64_t* offsets,
                                  const std::uint64_t* attributeStrides, TLQRange range) {
        notSupported(__func__);
    }
    virtual void setVertexBufferOffset(std::uint64_t offset, std::uint64_t attributeStride,
                                       std::uint64_t index) {
        notSupported(__func__);
    }
    // The three numbers at the end have the same type: length, then stride, then index. A form
    // with a stride is told from one without it by the number of arguments alone.
    virtual void setVertexBytes(const void* bytes, std::uint64_t length,
                                std::uint64_t attributeStride, std::uint64_t index) {
        notSupported(__func__);
    }
    // Two bindings in one call, each with an index of its own, as textures and samplers are
    // counted separately. Not virtual: it ends in the two setters, and an encoder that overrides
    // those has this one, too.
    void setFragmentTexture(GantrelTellanTexture* texture, std::uint64_t textureIndex,
                            _TLQSamplerState* sampler, std::uint64_t samplerIndex) {
        setFragmentTexture(texture, textureIndex);
        setFragmentSamplerState(sampler, samplerIndex);
    }

    // ---- State of this version only

    virtual void setAlphaTestReferenceValue(float reference) { notSupported(__func__); }
    virtual void setPointSize(float size) { notSupported(__func__); }
    virtual void setViewportTransformEnabled(bool enabled) { notSupported(__func__); }
    virtual void setProvokingVertexMode(std::uint64_t mode) { notSupported(__func__); }
    virtual void setPrimitiveRestartEnabled(bool enabled) { notSupported(__func__); }
    // The second form also names the index that restarts. The first has no value to pass on, so it
    // does not lead here.
    virtual void setPrimitiveRestartEnabled(bool enabled, std::uint64_t index) {
        notSupported(__func__);
    }

    // ---- Residency

    virtual void useResource(GantrelTellanResource* resource, std::uint64_t usage) {
        notSupported(__func__);
    }
    // The mask of stages always comes last. In the form without it, nothing tells an encoder which
    // stages are meant, so it has to decide that itself.
    virtual void useResource(GantrelTellanResource* resource, std::uint64_t usage,
                             std::uint64_t stages) {
        notSupported(__func__);
    }
    virtual void useResources(GantrelTellanResource* const* resources, std::uint64_t count,
                              std::uint64_t usage) {
        notSupported(__func__);
    }
    virtual void useResources(GantrelTellanResource* const* resources, std::uint64_t count,
                              std::uint64_t usage, std::uint64_t stages) {
        notSupported(__func__);
    }
    virtual void useHeap(_TLQHeap* heap) { notSupported(__func__); }
    virtual void useHeap(_TLQHeap* heap, std::uint64_t stages) { notSupported(__func__); }
    virtual void useHeaps(_TLQHeap* const* heaps, std::uint64_t count) { notSupported(__func__); }
    // For several heaps the second argument is their number, while for one heap it is the mask of
    // stages. Both are plain numbers, so take care when changing one call into the other.
    virtual void useHeaps(_TLQHeap* const* heaps, std::uint64_t count, std::uint64_t stages) {
        notSupported(__func__);
    }
    virtual void useResidencySet(GantrelTellanResidencySet* set) { notSupported(__func__); }
    virtual void useResidencySets(GantrelTellanResidencySet* const* sets, std::uint64_t count) {
        notSupported(__func__);
    }
    // Pipelines bring along what they need.
    void useComputePipelineState(_TLQComputePipelineState*) {}
    void useComputePipelineStates(_TLQComputePipelineState* const*, std::uint64_t) {}

    // ---- Order

    virtual void textureBarrier() { notSupported(__func__); }
    // Here, as in the other methods of this section that take two masks, the stages that come
    // first are named first and those that wait second.
    virtual void memoryBarrierWithScope(std::uint64_t scope, std::uint64_t afterStages,
                                        std::uint64_t beforeStages) {
        notSupported(__func__);
    }
    virtual void memoryBarrierWithResources(GantrelTellanResource* const* resources,
                                            std::uint64_t count, std::uint64_t afterStages,
                                            std::uint64_t beforeStages) {
        notSupported(__func__);
    }
    // One half of a pair: the stages given here are those after which the fence is updated.
    // `waitForFence` takes the stages before which to wait, so the masks of the two calls usually
    // differ.
    virtual void updateFence(GantrelTellanFence* fence, std::uint64_t afterStages) {
        notSupported(__func__);
    }
    virtual void waitForFence(GantrelTellanFence* fence, std::uint64_t beforeStages) {
        notSupported(__func__);
    }
    virtual void barrierAfterQueueStages(std::uint64_t after, std::uint64_t before) {
        notSupported(__func__);
    }
    virtual void insertSplit() { notSupported(__func__); }
    /// Called before the pass goes on in another piece, the last one first.
    using SplitHandler =
        std::function<void(GantrelTellanRenderCommandEncoder& encoder, std::uint64_t reasons)>;
    // The handler is taken by value, so an override can move it into its own storage. The default
    // drops it, and it is never called.
    virtual void addSplitHandler(SplitHandler handler) { notSupported(__func__); }

    // ---- Attachments: what the pass did not say

    virtual void setColorResolveTexture(GantrelTellanTexture* texture, std::uint64_t slice,
                                        std::uint64_t depthPlane, std::uint64_t level,
                                        std::uint64_t index) {
        notSupported(__func__);
    }
    // `yInvert` stands before the index, so the index stays the last argument in both forms. They
    // are told apart by the number of arguments: five without the flag, six with it.
    virtual void setColorResolveTexture(GantrelTellanTexture* texture, std::uint64_t slice,
                                        std::uint64_t depthPlane, std::uint64_t level, bool yInvert,
                                        std::uint64_t index) {
        notSupported(__func__);
    }
    // There is no index, and the fifth argument is the flag. A call copied from the color form
    // would still compile, with its index turned into a bool. The default value belongs to this
    // declaration: a call through this class uses it, whatever an override declares.
    virtual void setDepthResolveTexture(GantrelTellanTexture* texture, std::uint64_t slice,
                                        std::uint64_t depthPlane, std::uint64_t level,
                                        bool yInvert = false) {
        notSupported(__func__);
    }
    virtual void setStencilResolveTexture(GantrelTellanTexture* texture, std::uint64_t slice,
                                          std::uint64_t depthPlane, std::uint64_t level,
                                          bool yInvert = false) {
        notSupported(__func__);
    }
    virtual void setDepthCleared() { notSupported(__func__); }
    virtual void setStencilCleared() { notSupported(__func__); }

    // ---- Counters

    virtual void sampleCountersInBuffer(TLQCounterSampleBuffer* buffer, std::uint64_t sampleIndex,
                                        bool barrier) {
        notSupported(__func__);
    }
    /// Half a location: vertex or fragment work.
    virtual bool setTLQCounterSampleLocationWithBuffer(TLQCounterSampleBuffer* buffer,
                                                       std::uint64_t startIndex,
                                                       std::uint64_t endIndex,
                                                       std::uint64_t dataMaster) {
        return notSupported(__func__);
    }
    // Names both halves in one call, the vertex pair first and then the fragment pair. The form
    // above has one pair and a number that says which half it is.
    virtual bool setTLQCounterSampleLocationWithBuffer(TLQCounterSampleBuffer* buffer,
                                                       std::uint64_t vertexStartIndex,
                                                       std::uint64_t vertexEndIndex,
                                                       std::uint64_t fragmentStartIndex,
                                                       std::uint64_t fragmentEndIndex) {
        return notSupported(__func__);
    }

protected:
    // Needed because the command encoder and the render commands are separate bases: the function
    // of the one does not implement the open one of the other by itself. This joins them, so an
    // encoder reports the same way for either kind of method.
    platform::Nothing notSupported(const char* method) const override {
        return GantrelTellanCommandEncoder::notSupported(method);
    }
};

/// Version 4: resources come in tables, one for each stage, and are named by address.
class GantrelTellan4RenderCommandEncoder : public GantrelTellan4CommandEncoder,
                                           public GantrelTellanRenderCommands {
public:
    // ---- Draws and dispatches. Lengths are in bytes.

    virtual void drawPrimitivesIndirectBuffer(std::uint64_t type, std::uint64_t indirectBuffer) {
        // A single number stands for buffer and offset: the address already points to the
        // arguments of the draw. This holds for the indirect draws below as well.
        notSupported(__func__);
    }
    // An address does not say where its buffer ends, so the length is passed along. It takes the
    // place that the offset has in the older version.
    virtual void drawIndexedPrimitives(std::uint64_t type, std::uint64_t indexCount,
                                       std::uint64_t indexType, std::uint64_t indexBuffer,
                                       std::uint64_t indexBufferLength) {
        notSupported(__func__);
    }
    virtual void drawIndexedPrimitives(std::uint64_t type, std::uint64_t indexCount,
                                       std::uint64_t indexType, std::uint64_t indexBuffer,
                                       std::uint64_t indexBufferLength,
                                       std::uint64_t instanceCount) {
        notSupported(__func__);
    }
    // The order after the length is that of the older version: instances, then the signed base
    // vertex, then the base instance.
    virtual void drawIndexedPrimitives(std::uint64_t type, std::uint64_t indexCount,
                                       std::uint64_t indexType, std::uint64_t indexBuffer,
                                       std::uint64_t indexBufferLength, std::uint64_t instanceCount,
                                       std::int64_t baseVertex, std::uint64_t baseInstance) {
        notSupported(__func__);
    }
    // The length belongs to the index buffer. For the indirect buffer there is only the address.
    virtual void drawIndexedPrimitivesIndirectBuffer(std::uint64_t type, std::uint64_t indexType,
                                                     std::uint64_t indexBuffer,
                                                     std::uint64_t indexBufferLength,
                                                     std::uint64_t indirectBuffer) {
        notSupported(__func__);
    }
    // The threadgroups are counted in memory, but both sizes are still given by the caller.
    virtual void drawMeshThreadgroupsWithIndirectBuffer(std::uint64_t indirectBuffer,
                                                        TLQSize threadsPerObjectThreadgroup,
                                                        TLQSize threadsPerMeshThreadgroup) {
        notSupported(__func__);
    }
    using GantrelTellanRenderCommands::executeCommandsInBuffer;
    // Memory is named by address here, too, while the commands remain an object. The `using` keeps
    // the form with a direct range visible beside this one.
    virtual void executeCommandsInBuffer(GantrelTellanIndirectCommandBuffer* commands,
                                         std::uint64_t indirectBuffer) {
        notSupported(__func__);
    }

    // Replaces the setters for each stage and kind of resource that the older version has. One
    // call can give the same table to several stages, since `stages` is a mask.
    virtual void setArgumentTable(_TLQ4ArgumentTable* table, std::uint64_t stages) {
        notSupported(__func__);
    }

    // ---- Order. Bit 1 of `options` asks for visibility at once. Behind `barrierAfterQueueStages`,
    // later encoders wait, too.

    virtual void barrierAfterQueueStages(std::uint64_t after, std::uint64_t before,
                                         std::uint64_t options) {
        notSupported(__func__);
    }
    // The mirror image of `barrierAfterQueueStages`: here it is the second mask that speaks of the
    // queue. All three arguments are plain numbers, so swapped masks still compile.
    virtual void barrierAfterStages(std::uint64_t after, std::uint64_t beforeQueue,
                                    std::uint64_t options) {
        notSupported(__func__);
    }
    // Neither mask speaks of the queue here; this one is for the order of work within the encoder.
    virtual void barrierAfterEncoderStages(std::uint64_t after, std::uint64_t before,
                                           std::uint64_t options) {
        notSupported(__func__);
    }
    // The same as in the older version, but declared again: fences are not part of the commands
    // that both versions share.
    virtual void updateFence(GantrelTellanFence* fence, std::uint64_t afterStages) {
        notSupported(__func__);
    }
    virtual void waitForFence(GantrelTellanFence* fence, std::uint64_t beforeStages) {
        notSupported(__func__);
    }

    /// Before the first draw: when the stage begins. Else when it ends, whatever the granularity.
    virtual void writeTimestampWithGranularity(std::uint64_t granularity, std::uint64_t afterStage,
                                               TLQCounterHeap* heap, std::uint64_t index) {
        notSupported(__func__);
    }
    /// Whether the pass may go on in other command buffers.
    virtual bool isMergeable() const { return notSupported(__func__); }

protected:
    // Passes over the command encoder of version 4 and calls the report that the older version
    // uses, so that both sound alike.
    platform::Nothing notSupported(const char* method) const override {
        return GantrelTellanCommandEncoder::notSupported(method);
    }
};

/// Its encoders draw side by side into one pass.
class GantrelTellanParallelRenderCommandEncoder : public GantrelTellanCommandEncoder {
public:
    // Each call asks for one more encoder, and the caller gets a reference that it holds itself.
    virtual Ref<GantrelTellanRenderCommandEncoder> renderCommandEncoder() {
        return notSupported(__func__);
    }
    virtual Ref<GantrelTellanRenderCommandEncoder> sampledRenderCommandEncoderWithProgramInfoBuffer(
        GantrelTellanBuffer* programInfoBuffer, std::uint64_t capacity) {
        return notSupported(__func__);
    }

    // Declared again because this class does not inherit the shared render commands: it cannot
    // draw by itself. What concerns the attachments belongs to the pass as a whole, so it is set
    // here.
    virtual void setColorStoreAction(std::uint64_t action, std::uint64_t index) {
        notSupported(__func__);
    }
    virtual void setDepthStoreAction(std::uint64_t action) { notSupported(__func__); }
    virtual void setStencilStoreAction(std::uint64_t action) { notSupported(__func__); }
    virtual bool isMemorylessRender() const { return notSupported(__func__); }

    /// Holds for all its encoders.
    virtual void barrierAfterQueueStages(std::uint64_t, std::uint64_t) {}

    // Its encoders have these of their own.
    void filterCounterRangeWithFirstBatch(std::uint32_t, std::uint32_t, std::uint32_t) {}
    // Answers false without a report: no location is set here, and a caller can go on to ask the
    // single encoders.
    bool setTLQCounterSampleLocationWithBuffer(TLQCounterSampleBuffer*, std::uint64_t,
                                               std::uint64_t) {
        return false;
    }

    /// Kept for the runtime.
    bool separateCommits = false;

protected:
    /// A command buffer for one of its encoders, so that each works on a thread of its own. Like
    /// the one that this encoder belongs to.
    Ref<GantrelTellanCommandBuffer> newPartCommandBuffer() const;
};

#pragma GCC diagnostic pop
