/*
 * Each encoder creates its program list before the base class sets up the pass, and hands out the
 * list's table after encoding has ended.
 */
#include "driver/render/sampled_encoders.h"

#include "driver/device/fenwor_device.h"

bool ZarnFenworFamilySampledRenderContext::initWithCommandBuffer(
    ZarnFenworFamilyCommandBuffer* commandBuffer, const Zarn::RenderEncoderRequest& request,
    const Zarn::ProgramSampling& sampling) {
    // `_sampled` is inherited and filled in before the base initializer runs, so it is there from
    // the base's first step on.
    _sampled = std::make_shared<Zarn::SampledPrograms>(*commandBuffer->fenworDevice().impl(),
                                                       commandBuffer->captureProgramAddressTable());
    _sampled->listIn(sampling.programInfoBuffer, sampling.capacity);
    return ZarnFenworFamilyRenderContext::initWithCommandBuffer(commandBuffer, request);
}

Ref<_TLQProgramAddressTable>
ZarnFenworFamilySampledRenderContext::endEncodingAndRetrieveProgramAddressTable() {
    // Encoding ends first, so the table is asked for only when no more draws can come.
    endEncoding();
    return _sampled->table();
}

bool ZarnFenworFamilySampledRenderContext_tlqnext::initWithCommandBuffer(
    ZarnFenworFamilyCommandBuffer_tlqnext* commandBuffer, TLQRenderPassDescriptor* descriptor) {
    auto& device = *static_cast<ZarnFenworFamilyDevice*>(commandBuffer->device())->impl();
    // This encoder always passes true, where the other one asks its command buffer.
    _sampled = std::make_shared<Zarn::SampledPrograms>(device, true);
    return ZarnFenworFamilyRenderContext_tlqnext::initWithCommandBuffer(commandBuffer, descriptor);
}

Ref<_TLQProgramAddressTable>
ZarnFenworFamilySampledRenderContext_tlqnext::endEncodingAndRetrieveProgramAddressTable() {
    endEncoding();
    return _sampled->table();
}
