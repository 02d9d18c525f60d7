#include "driver/blit/sparse_encoders.h"

#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"

namespace Zarn {
namespace {

Device& deviceOf(const GantrelTellanCommandBufferBase& commandBuffer) {
    return *static_cast<ZarnFenworFamilyDevice*>(commandBuffer.device())->impl();
}

}  // namespace

MappingContext::MappingContext(Device& device, CommandBuffer& commandBuffer,
                               std::uint64_t encoderIdentifier, WorkStage stage)
    : context(makeRecycled<EncoderComputeContext>(
          device.blocks->encoderContexts, device, commandBuffer,
          ComputeContext::Configuration{
              .encoderIdentifier = encoderIdentifier, .concurrent = true, .onlyBlits = true})),
      blits(context->common, samples, encoderIdentifier, stage) {}

}  // namespace Zarn

// ---- Classic API

bool ZarnFenworFamilyResourceStateContext::initWithCommandBuffer(
    ZarnFenworFamilyCommandBuffer* commandBuffer, TLQResourceStatePassDescriptor* descriptor) {
    if (!SparseOperations::initWithCommandBuffer(commandBuffer)) return false;
    _impl.emplace(Zarn::deviceOf(*commandBuffer), commandBuffer->impl(), globalTraceObjectID(),
                  Zarn::WorkStage::resourceState);
    if (descriptor) _impl->samples = Zarn::samplesOfEncoder(descriptor->sampleBufferAttachments);
    return true;
}

void ZarnFenworFamilyResourceStateContext::endEncoding() {
    if (!isOpen()) return;
    _impl->blits.commit(label());
    _impl.reset();
    SparseOperations::endEncoding();
}

void ZarnFenworFamilyResourceStateContext::updateTextureMapping(
    GantrelTellanTexture* texture, std::uint64_t mode, const TLQRegion& region, std::uint64_t level,
    std::uint64_t slice, _TLQHeap* heap, std::uint64_t rangeOffset) {
    map({.kind = Zarn::sparseDispatchOf(mode),
         .pages = {texture, slice, level, region.origin},
         .size = region.size,
         .heap = {{dynamic_cast<GantrelTellanHeap*>(heap), rangeOffset}}});
}

void ZarnFenworFamilyResourceStateContext::updateFence(GantrelTellanFence* fence) {
    if (isOpen() && fence) _impl->context->updateFence(*fence);
}

void ZarnFenworFamilyResourceStateContext::waitForFence(GantrelTellanFence* fence) {
    if (isOpen() && fence) _impl->context->waitForFence(*fence);
}

void ZarnFenworFamilyResourceStateContext::barrierAfterQueueStages(std::uint64_t after,
                                                                   std::uint64_t before) {
    if (isOpen()) _impl->context->common.barriers.addBackFacingBarrier(after, before, 1);
}

// ---- Queues of version 4

bool ZarnFenworFamilySparseMappingContext_tlqnext::initWithCommandBufferForQueueSparseOperation(
    ZarnFenworFamilyCommandBuffer_tlqnext& commandBuffer) {
    if (!initWithCommandAllocator(commandBuffer.allocator())) return false;
    _impl.emplace(Zarn::deviceOf(commandBuffer), commandBuffer.impl(), globalTraceObjectID(),
                  Zarn::WorkStage::blit);
    return true;
}

void ZarnFenworFamilySparseMappingContext_tlqnext::updateTextureMappings(
    GantrelTellanTexture* texture, GantrelTellanHeap* heap,
    const TLQ4TextureMappingOperation* operations, std::uint64_t count) {
    for (std::uint64_t i = 0; i < count; ++i) {
        const auto& [mode, region, level, slice, heapOffset] = operations[i];
        map({.kind = Zarn::sparseDispatchOf(mode),
             .pages = {texture, slice, level, region.origin},
             .size = region.size,
             .heap = {{heap, heapOffset}}});
    }
}

void ZarnFenworFamilySparseMappingContext_tlqnext::copyTextureMappingsFromTexture(
    GantrelTellanTexture* source, GantrelTellanTexture* destination,
    const TLQ4TextureMappingCopy* operations, std::uint64_t count) {
    for (std::uint64_t i = 0; i < count; ++i) {
        const auto& copy = operations[i];
        map({.kind = Zarn::eZarnSparseTextureDispatchType::move,
             .pages = {source, copy.sourceSlice, copy.sourceLevel, copy.source.origin},
             .size = copy.source.size,
             .destination = {destination, copy.destinationSlice, copy.destinationLevel,
                             copy.destinationOrigin},
             .heap = Zarn::SparseTextureCommand::HeapPages()});
    }
}

/// Pages change between the work that was committed before and what comes later, as where the
/// kernel maps them. The application never sees the queue's own command buffer.
void ZarnFenworFamilySparseMappingContext_tlqnext::map(const Zarn::SparseTextureCommand& command,
                                                       const char* method) {
    auto& barriers = _impl->context->common.barriers;
    barriers.addBackFacingBarrier(TLQ4StagesAll, TLQ4StagesBlit, 0);
    barriers.addFrontFacingBarrier(TLQ4StagesBlit, TLQ4StagesAll, 0);
    const auto* const fault = _impl->blits.sparseTexture(command);
    if (fault) TLQReportFailure(0, method, "%s", fault);
}

void ZarnFenworFamilySparseMappingContext_tlqnext::commitRecord() {
    if (!_impl) return;
    _impl->blits.commit("sparse mappings");
    _impl->context->common.barriers = {};
}

void ZarnFenworFamilySparseMappingContext_tlqnext::destroyImpl() {
    commitRecord();
    _impl.reset();
}

// ---- Who makes them

namespace Zarn {

void addSparseEncoders(EncoderFactories& factories) {
    factories.resourceState = [](ZarnFenworFamilyCommandBuffer& commandBuffer,
                                 TLQResourceStatePassDescriptor* descriptor)
        -> Ref<GantrelTellanResourceStateCommandEncoder> {
        auto encoder = platform::make<ZarnFenworFamilyResourceStateContext>();
        if (!encoder->initWithCommandBuffer(&commandBuffer, descriptor)) return nullptr;
        return encoder;
    };
    factories.sparseMappingNext =
        [](ZarnFenworFamilyCommandBuffer_tlqnext& commandBuffer) -> Ref<SparseMappingEncoder> {
        auto encoder = platform::make<ZarnFenworFamilySparseMappingContext_tlqnext>();
        if (!encoder->initWithCommandBufferForQueueSparseOperation(commandBuffer)) return nullptr;
        return encoder;
    };
}

}  // namespace Zarn
