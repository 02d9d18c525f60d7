/// The device's factories for queues, for command buffers and allocators of version 4, and for what
/// command buffers take along.
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/programs/argument_table_next.h"
#include "driver/submission/command_allocator.h"
#include "driver/submission/command_buffer_next.h"
#include "driver/submission/command_queue.h"
#include "driver/submission/deadline_profile.h"

namespace {

/// The application's object keeps the device alive.
template <class T>
Ref<T> handOut(const Ref<T>& object, bool initialized) {
    // The result of initialization arrives as a flag, so a factory can make the object, initialize
    // it and hand it out in one expression. A failed object never reaches `keepDevice` and comes
    // back as null.
    if (!initialized) return nullptr;
    object->keepDevice();
    return object;
}

}  // namespace

Ref<GantrelTellanCommandQueue> ZarnFenworFamilyDevice::newCommandQueue() {
    return newCommandQueueWithDescriptor(nullptr);
}

Ref<GantrelTellanCommandQueue> ZarnFenworFamilyDevice::newCommandQueueWithDescriptor(
    TLQCommandQueueDescriptor* descriptor) {
    Zarn::traceQueueLifetime(*this, "CommandQueue is allocated!");
    // `setupDeferred` has to succeed before a queue is made; when it fails, the caller gets null
    // and nothing has been constructed.
    if (!setupDeferred()) return nullptr;
    const auto queue = platform::make<ZarnFenworFamilyCommandQueue>();
    return handOut(queue, queue->initWithDevice(this, descriptor));
}

Ref<platform::Object> ZarnFenworFamilyDevice::newIOCommandQueueWithDescriptor(
    platform::Object* descriptor, Ref<TLQError>* error) {
    // The feature is noted before the base class does the work, so a request that the base class
    // refuses is noted as well.
    telemetry().use(Zarn::TelemetryFeature::FastResourceLoading);
    return GantrelTellanDevice::newIOCommandQueueWithDescriptor(descriptor, error);
}

Ref<GantrelTellan4CommandQueue> ZarnFenworFamilyDevice::newTLQ4CommandQueue() {
    return newTLQ4CommandQueueWithDescriptor(nullptr);
}

Ref<GantrelTellan4CommandQueue> ZarnFenworFamilyDevice::newTLQ4CommandQueueWithDescriptor(
    TLQCommandQueueDescriptor* descriptor, Ref<TLQError>* error) {
    // The caller's error is cleared before anything can fail, so no stale value survives the call.
    // Neither the setup nor the initializer receives `error`, so a null result is what tells of a
    // failure.
    if (error) *error = nullptr;
    if (!setupDeferred()) return nullptr;
    const auto queue = platform::make<ZarnFenworFamilyCommandQueue_tlqnext>();
    return handOut(queue, queue->initWithDevice(this, descriptor));
}

Ref<GantrelTellan4CommandBuffer> ZarnFenworFamilyDevice::newCommandBuffer() {
    if (!setupDeferred()) return nullptr;
    const auto buffer = platform::make<ZarnFenworFamilyCommandBuffer_tlqnext>();
    // The buffer is initialized with the device alone; it takes no descriptor and no queue at this
    // point.
    return handOut(buffer, buffer->initWithDevice(this));
}

Ref<_TLQ4ArgumentTable> ZarnFenworFamilyDevice::newArgumentTableWithDescriptor(
    TLQ4ArgumentTableDescriptor* descriptor, Ref<TLQError>* error) {
    if (error) *error = nullptr;
    if (!setupDeferred()) return nullptr;
    auto table = platform::make<ZarnFenworFamilyArgumentTable_tlqnext>();
    // The table does not go through `handOut`, so `keepDevice` is not called on it here. A
    // descriptor that the initializer refuses gives null.
    return table->initWithDescriptor(descriptor, this) ? Ref<_TLQ4ArgumentTable>(table) : nullptr;
}

Ref<GantrelTellan4CommandAllocator> ZarnFenworFamilyDevice::newCommandAllocator() {
    return newCommandAllocatorWithDescriptor(nullptr);
}

Ref<GantrelTellan4CommandAllocator> ZarnFenworFamilyDevice::newCommandAllocatorWithDescriptor(
    TLQ4CommandAllocatorDescriptor* descriptor, Ref<TLQError>* error) {
    if (error) *error = nullptr;
    if (!setupDeferred()) return nullptr;
    const auto allocator = platform::make<ZarnFenworFamilyCommandAllocator_tlqnext>();
    return handOut(allocator, allocator->initWithDevice(this, descriptor));
}

Ref<GantrelTellan4CommandAllocator> ZarnFenworFamilyDevice::newDevicePoolAliasedCommandAllocator() {
    if (!setupDeferred()) return nullptr;
    const auto allocator = platform::make<ZarnFenworFamilyCommandAllocator_tlqnext>();
    // The class is the same as for an ordinary allocator; only the initializer differs, and it
    // takes no descriptor.
    return handOut(allocator, allocator->initWithDeviceAndAliasToDevicePools(this));
}

Ref<TLQDeadlineProfile> ZarnFenworFamilyDevice::newProfileWithExecutionSize(std::uint64_t size) {
    const auto profile = platform::make<ZarnFenworFamilyDeadlineProfile>();
    // This factory does not run `setupDeferred`, and it passes `deviceRef()` where the queue
    // factories pass the plain `this` pointer.
    return profile->initWithDevice(deviceRef(), size) ? profile : nullptr;
}

Ref<_GantrelTellanTLQLateEvalEvent> ZarnFenworFamilyDevice::newLateEvalEvent() {
    const auto event = platform::make<_GantrelTellanTLQLateEvalEvent>();
    // As with the profile, there is no deferred setup and no `keepDevice` here; only a failed
    // initializer leads to null.
    return event->initWithDevice(this) ? event : nullptr;
}
