/*
 * Records work for the Tellan 4 API: a command buffer begins with an allocator, hands out encoders
 * and can be begun again. Requests for render and compute encoders, sampled or not, meet in one
 * method for each kind, which asks the device's factories and checks that the buffer takes
 * commands. Counter resolves, timestamps and sync compute each open a short compute encoder and
 * end it before they return. Mergeable renders and shared programs gather during recording, and
 * the next begin clears them before the framework starts anew.
 */
#include "driver/submission/command_buffer_next.h"

#include <limits>
#include <utility>

#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/device/shader_sampling.h"
#include "driver/submission/command_allocator.h"
#include "platform/gantrel/command_storage.h"
#include "platform/gantrel/resource.h"
#include "platform/runtime/within.h"

namespace {

constexpr std::uint64_t counterHeapEntrySize = 8;

using SharedPrograms = std::vector<std::shared_ptr<const void>>;

// Wraps the list in a platform object, because the resources of a command storage take such
// objects and not shared pointers. The programs are released when the object goes.
struct KeptPrograms : platform::Object {
    explicit KeptPrograms(SharedPrograms&& programs) : programs(std::move(programs)) {}
    const SharedPrograms programs;
};

bool samplesPrograms(GantrelTellanDevice& device) {
    return static_cast<ZarnFenworFamilyDevice&>(device).impl()->shaderSampling->isEnabled();
}

/// For what an application still passes as in the classic API.
void reportSamplingBuffer(const char* method, const GantrelTellanBuffer* buffer,
                          std::uint64_t capacity) {
    // One report for each argument that is given: a buffer with a capacity of 64 makes two, a null
    // buffer with 0 makes none.
    for (const bool given : {buffer != nullptr, capacity != 0}) {
        if (!given) continue;
        TLQReportFailure(0, method, "Sampling supports NULL buffer mode only in Tellan 4");
    }
}

}  // namespace

// --- Life --------------------------------------------------------------------------------------

bool ZarnFenworFamilyCommandBuffer_tlqnext::initWithDevice(ZarnFenworFamilyDevice* device) {
    if (!GantrelTellan4CommandBuffer::initWithDevice(device)) return false;
    // Both pointers lead back into this object, so the driver's part is usable only after this and
    // must not outlive it.
    _impl.owner = this;
    _impl.groupUsage = &_groupUsage;
    return true;
}

ZarnFenworFamilyCommandBuffer_tlqnext::~ZarnFenworFamilyCommandBuffer_tlqnext() = default;

const Zarn::EncoderFactories& ZarnFenworFamilyCommandBuffer_tlqnext::encoders() const {
    return *static_cast<ZarnFenworFamilyDevice*>(device())->impl()->encoders;
}

void ZarnFenworFamilyCommandBuffer_tlqnext::beginCommandBufferWithAllocator(
    GantrelTellan4CommandAllocator* allocator, platform::Object* options) {
    // Returns before anything is reset, so a call without an allocator leaves the earlier
    // recording as it is.
    if (!allocator) return TLQReportFailure(0, __func__, "There is no allocator");
    endOpenEncoder(__func__);  // which may leave something for the next two
    releaseMergeableRenders();
    // Has to run before the framework begins below, as it hands the programs to the storage that
    // is current at this point, which is that of the earlier recording.
    leavePrograms();
    _impl.progressMarkers.clear();
    GantrelTellan4CommandBuffer::beginCommandBufferWithAllocator(allocator, options);
    // The allocator hears of the activity only once the buffer has begun. The cast relies on the
    // allocator being the driver's own.
    static_cast<ZarnFenworFamilyCommandAllocator_tlqnext*>(allocator)
        ->alertCommandBufferActivityStart();
}

void ZarnFenworFamilyCommandBuffer_tlqnext::endCommandBuffer() {
    GantrelTellan4CommandBuffer::endCommandBuffer();
    // Comes after the framework has ended the buffer. Only the inner part of the encoder is
    // destroyed; the object stays in its member.
    if (_internalSparseMappingEncoder) _internalSparseMappingEncoder->destroyImpl();
}

// --- Encoders ----------------------------------------------------------------------------------

Ref<GantrelTellan4RenderCommandEncoder> ZarnFenworFamilyCommandBuffer_tlqnext::newRenderEncoder(
    const char* method, TLQRenderPassDescriptor* descriptor, std::uint64_t options,
    bool samplesPrograms) {
    // A missing factory means that the device lacks this kind of encoder, and it is reported under
    // the name of the public method that was called.
    if (!encoders().renderNext) return notSupported(method);
    if (!takesCommands(method)) return nullptr;
    return encoders().renderNext(*this, descriptor, options, samplesPrograms);
}

Ref<GantrelTellan4RenderCommandEncoder>
ZarnFenworFamilyCommandBuffer_tlqnext::renderCommandEncoderWithDescriptor(
    TLQRenderPassDescriptor* descriptor) {
    return newRenderEncoder(__func__, descriptor, 0);
}

Ref<GantrelTellan4RenderCommandEncoder>
ZarnFenworFamilyCommandBuffer_tlqnext::renderCommandEncoderWithDescriptor(
    TLQRenderPassDescriptor* descriptor, std::uint64_t options) {
    return newRenderEncoder(__func__, descriptor, options);
}

// Returns the driver's own type and not the interface, because the small passes below call methods
// that only it has.
Ref<Zarn::ComputeEncoderNext> ZarnFenworFamilyCommandBuffer_tlqnext::newComputeEncoder(
    const char* method, bool samplesPrograms) {
    if (!encoders().computeNext) return notSupported(method);
    if (!takesCommands(method)) return nullptr;
    // Set only after both checks, so a refused request leaves no trace.
    _impl.hasComputeEncoder = true;
    return encoders().computeNext(*this, samplesPrograms);
}

Ref<GantrelTellan4ComputeCommandEncoder>
ZarnFenworFamilyCommandBuffer_tlqnext::computeCommandEncoder() {
    return newComputeEncoder(__func__);
}

Ref<GantrelTellan4MachineLearningCommandEncoder>
ZarnFenworFamilyCommandBuffer_tlqnext::machineLearningCommandEncoder() {
    if (!encoders().machineLearningNext) return notSupported(__func__);
    if (!takesCommands(__func__)) return nullptr;
    return encoders().machineLearningNext(*this);
}

Ref<GantrelTellan4RenderCommandEncoder>
ZarnFenworFamilyCommandBuffer_tlqnext::sampledRenderCommandEncoderWithDescriptor(
    TLQRenderPassDescriptor* descriptor) {
    if (!samplesPrograms(*device())) {
        TLQReportFailure(0, __func__, "Sampling not enabled on RenderCommand.device");
    }
    return newRenderEncoder(__func__, descriptor, 0, true);
}

Ref<GantrelTellan4RenderCommandEncoder>
ZarnFenworFamilyCommandBuffer_tlqnext::sampledRenderCommandEncoderWithDescriptor(
    TLQRenderPassDescriptor* descriptor, GantrelTellanBuffer* programInfoBuffer,
    std::uint64_t capacity) {
    // The buffer and the capacity are reported and then ignored; the encoder is made as if they
    // had not been given.
    reportSamplingBuffer(__func__, programInfoBuffer, capacity);
    return sampledRenderCommandEncoderWithDescriptor(descriptor);
}

Ref<GantrelTellan4ComputeCommandEncoder>
ZarnFenworFamilyCommandBuffer_tlqnext::sampledComputeCommandEncoder() {
    if (!samplesPrograms(*device())) {
        TLQReportFailure(0, __func__, "Sampling not enabled on ComputeCommand.device");
    }
    return newComputeEncoder(__func__, true);
}

Ref<GantrelTellan4ComputeCommandEncoder>
ZarnFenworFamilyCommandBuffer_tlqnext::sampledComputeCommandEncoder(
    GantrelTellanBuffer* programInfoBuffer, std::uint64_t capacity) {
    reportSamplingBuffer(__func__, programInfoBuffer, capacity);
    return sampledComputeCommandEncoder();
}

// --- Small passes of its own -------------------------------------------------------------------

bool ZarnFenworFamilyCommandBuffer_tlqnext::refusesBehindOpenRender(const char* method) const {
    // Only the last render counts. If it suspends, its continuation is expected next, and a
    // compute pass in between would separate the two.
    if (_mergeableRenders.empty() || !_mergeableRenders.back()->suspends) return false;
    TLQReportFailure(0, method, "Not behind a render pass that goes on in another command buffer");
    return true;
}

void ZarnFenworFamilyCommandBuffer_tlqnext::resolveCounterHeap(TLQCounterHeap* heap, TLQRange range,
                                                               GantrelTellanBuffer* buffer,
                                                               std::uint64_t offset,
                                                               GantrelTellanFence* waitFence,
                                                               GantrelTellanFence* updateFence) {
    // Checked here because the address is taken from the buffer in the next line. An offset of 64
    // in a buffer at 0x1000, for example, gives 0x1040.
    if (!buffer) return fail(__func__, "There is no buffer");
    resolveCounterHeap(heap, range, buffer->gpuAddress() + offset, buffer, waitFence, updateFence);
}

void ZarnFenworFamilyCommandBuffer_tlqnext::resolveCounterHeap(TLQCounterHeap* heap, TLQRange range,
                                                               TLQ4BufferRange bufferRange,
                                                               GantrelTellanFence* waitFence,
                                                               GantrelTellanFence* updateFence) {
    // With a bare address there is no buffer object to hand on, so null goes in its place.
    resolveCounterHeap(heap, range, bufferRange.address, nullptr, waitFence, updateFence);
}

void ZarnFenworFamilyCommandBuffer_tlqnext::resolveCounterHeap(TLQCounterHeap* heap, TLQRange range,
                                                               std::uint64_t address,
                                                               GantrelTellanBuffer* buffer,
                                                               GantrelTellanFence* waitFence,
                                                               GantrelTellanFence* updateFence) {
    if (refusesBehindOpenRender(__func__)) return;
    // As bytes, a range that is too large could be another one.
    if (heap && !platform::isWithin(range.location, range.length, heap->count())) {
        return fail(__func__, "The heap has no such samples");
    }
    const auto encoder = newComputeEncoder(__func__);
    // The request was already refused inside, so neither fence is touched.
    if (!encoder) return;
    encoder->setLabel("TimestampCounterResolve");
    // The wait must stand before the resolve and the update behind it, so that others who wait for
    // `updateFence` find the results written. Either fence may be null.
    if (waitFence) encoder->waitForFence(waitFence, TLQ4StagesBlit);
    // Turns samples into bytes: location 12 and length 4 become an offset of 96 and a size of 32.
    encoder->internalResolveCounterHeap(heap, range.location * counterHeapEntrySize,
                                        range.length * counterHeapEntrySize, address, buffer);
    if (updateFence) encoder->updateFence(updateFence, TLQ4StagesBlit);
    encoder->endEncoding();
}

void ZarnFenworFamilyCommandBuffer_tlqnext::writeTimestampIntoHeap(TLQCounterHeap* heap,
                                                                   std::uint64_t index) {
    // The index is cut to 32 bits below. Without this test, 4294967296 would turn into 0 and
    // overwrite another sample.
    if (index > std::numeric_limits<std::uint32_t>::max()) return;
    if (refusesBehindOpenRender(__func__)) return;
    const auto encoder = newComputeEncoder(__func__);
    if (!encoder) return;
    encoder->setLabel("DriverCmdBufLevelTimestampCounter");
    encoder->writeCommandBufferTimestamp(heap, std::uint32_t(index));
    encoder->endEncoding();
}

void ZarnFenworFamilyCommandBuffer_tlqnext::encodeSyncCompute(std::uint32_t backFacingAfter,
                                                              std::uint32_t backFacingBefore,
                                                              std::uint32_t frontFacingAfter,
                                                              std::uint32_t frontFacingBefore) {
    // The encoder is opened and ended within this call, so the caller has nothing to close.
    const auto encoder = newComputeEncoder(__func__);
    if (!encoder) return;
    encoder->encodeSyncCompute(backFacingAfter, backFacingBefore, frontFacingAfter,
                               frontFacingBefore);
    encoder->endEncoding();
}

// --- For the queue -----------------------------------------------------------------------------

void ZarnFenworFamilyCommandBuffer_tlqnext::keepMergeableRender(
    std::unique_ptr<Zarn::MergeableRender> render) {
    const auto& storage = *commandBufferStorage();
    // Kept as a distance from the start of the kernel commands, not as a pointer, so it does not
    // depend on where they lie in memory. It marks the position at the time of the call, so this
    // has to run before further kernel commands are written. The storage must exist.
    render->place = storage.kernelCommandPosition - storage.kernelCommands.data();
    _mergeableRenders.push_back(std::move(render));
}

void ZarnFenworFamilyCommandBuffer_tlqnext::leavePrograms() {
    auto* const storage = commandBufferStorage();
    // Without a storage the programs stay in the list for a later call.
    if (!storage || _impl.sharedPrograms.empty()) return;
    // The exchange empties the list, so a second call adds nothing twice.
    storage->apiResources.add(
        platform::make<KeptPrograms>(std::exchange(_impl.sharedPrograms, {})).get());
}

Zarn::SparseMappingEncoder* ZarnFenworFamilyCommandBuffer_tlqnext::internalSparseMappingEncoder() {
    // Made at the first request and then shared by later ones. The command buffer owns it; callers
    // get a bare pointer that they must not keep beyond its life.
    if (_internalSparseMappingEncoder) return _internalSparseMappingEncoder.get();
    if (!encoders().sparseMappingNext) return notSupported(__func__);
    _impl.hasComputeEncoder = true;
    _internalSparseMappingEncoder = encoders().sparseMappingNext(*this);
    return _internalSparseMappingEncoder.get();
}

void ZarnFenworFamilyCommandBuffer_tlqnext::commitEncoder() {
    // Closes only the record. The encoder stays in its member, and `internalSparseMappingEncoder`
    // goes on returning it.
    if (_internalSparseMappingEncoder) _internalSparseMappingEncoder->commitRecord();
}
