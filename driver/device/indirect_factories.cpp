/// The device's factories for argument buffers and indirect command buffers.
#include "driver/device/fenwor_device.h"
#include "driver/indirect/argument_encoder.h"
#include "driver/indirect/command_buffer.h"
#include "driver/indirect/render_command.h"

Ref<GantrelTellanIndirectCommandBuffer>
ZarnFenworFamilyDevice::newIndirectCommandBufferWithDescriptor(
    TLQIndirectCommandBufferDescriptor* descriptor, std::uint64_t maxCommandCount,
    std::uint64_t options) {
    // Runs before the buffer is made, so that initWithDevice works with a device whose deferred
    // setup has been called.
    setupDeferred();
    const auto buffer = platform::make<ZarnFenworFamilyIndirectCommandBuffer>();
    if (!buffer->initWithDevice(this, descriptor, maxCommandCount, options)) return nullptr;
    // A buffer that initWithDevice refused has returned null above, so keepDevice is called just
    // for one that the caller really gets.
    buffer->keepDevice();
    return buffer;
}

Ref<_TLQIndirectRenderCommandEncoder>
ZarnFenworFamilyDevice::newIndirectRenderCommandEncoderWithBuffer(
    GantrelTellanIndirectCommandBuffer* buffer) {
    setupDeferred();
    const auto encoder = platform::make<ZarnFenworFamilyIndirectRenderCommandEncoder>();
    // If initWithBuffer refuses, the local reference is the last one here and the new encoder goes
    // away with it.
    return encoder->initWithBuffer(buffer) ? encoder : nullptr;
}

Ref<_TLQIndirectArgumentBufferLayout>
ZarnFenworFamilyDevice::newIndirectArgumentBufferLayoutWithStructType(TLQStructType* type) {
    const auto layout = platform::make<ZarnFenworFamilyIndirectArgumentBufferLayout>();
    // initWithStructType is passed nothing but the type, so the device has to be in place before
    // it runs.
    layout->device = this;
    return layout->initWithStructType(type) ? layout : nullptr;
}

Ref<GantrelTellanIndirectArgumentEncoder> ZarnFenworFamilyDevice::newArgumentEncoderWithLayout(
    _TLQIndirectArgumentBufferLayout* layout) {
    const auto encoder = platform::make<ZarnFenworFamilyIndirectArgumentEncoder>();
    // The device is passed along with the layout, and no setupDeferred comes first, unlike in the
    // two command buffer factories above.
    return encoder->initWithLayout(layout, this) ? encoder : nullptr;
}
