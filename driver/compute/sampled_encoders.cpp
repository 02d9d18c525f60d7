/*
 * Sets up compute encoders that note their programs in a SampledPrograms object, and hands out its
 * table at the end. The object is made first, then the plain encoder is initialised, and the
 * dispatching methods in the header use both.
 */
#include "driver/compute/sampled_encoders.h"

#include "driver/device/fenwor_device.h"

bool ZarnFenworFamilySampledComputeContext::initWithCommandBuffer(
    ZarnFenworFamilyCommandBuffer* commandBuffer,
    const Zarn::Fenwo::EncoderComputeServiceConfigA& config,
    const Zarn::ProgramSampling& sampling) {
    // Made before the plain initialisation, because each sampled command dereferences it.
    _sampled = std::make_unique<Zarn::SampledPrograms>(*commandBuffer->fenworDevice().impl(),
                                                       config.captureProgramAddressTable);
    _sampled->listIn(sampling.programInfoBuffer, sampling.capacity);
    return Plain::initWithCommandBuffer(commandBuffer, config);
}

void ZarnFenworFamilySampledComputeContext::reInitWithCommandBuffer(
    ZarnFenworFamilyCommandBuffer* commandBuffer,
    const Zarn::Fenwo::EncoderComputeServiceConfigA& config,
    const Zarn::ProgramSampling* sampling) {
    Plain::reInitWithCommandBuffer(commandBuffer, config, sampling);
    // The object from the first initialisation is kept. Null means that there is no new buffer to
    // list programs in.
    if (sampling) _sampled->listIn(sampling->programInfoBuffer, sampling->capacity);
}

Ref<_TLQProgramAddressTable>
ZarnFenworFamilySampledComputeContext::endEncodingAndRetrieveProgramAddressTable() {
    // Encoding ends first, so that the table is taken when no more commands can be added.
    endEncoding();
    return _sampled->table();
}

bool ZarnFenworFamilySampledComputeContext_tlqnext::initWithCommandBuffer(
    ZarnFenworFamilyCommandBuffer_tlqnext* commandBuffer) {
    auto& device = *static_cast<ZarnFenworFamilyDevice*>(commandBuffer->device())->impl();
    // The table is asked for in each case here, and no buffer is given for a list of programs.
    _sampled = std::make_unique<Zarn::SampledPrograms>(device, true);
    return Plain::initWithCommandBuffer(commandBuffer);
}

Ref<_TLQProgramAddressTable>
ZarnFenworFamilySampledComputeContext_tlqnext::endEncodingAndRetrieveProgramAddressTable() {
    endEncoding();
    return _sampled->table();
}

namespace Zarn {

Ref<ComputeEncoder> newSampledComputeEncoder(ZarnFenworFamilyCommandBuffer& commandBuffer,
                                             const Fenwo::EncoderComputeServiceConfigA& config,
                                             const ProgramSampling& sampling) {
    auto encoder = platform::make<ZarnFenworFamilySampledComputeContext>();
    // An encoder that fails to initialise is released here, and the caller gets null.
    if (!encoder->initWithCommandBuffer(&commandBuffer, config, sampling)) return nullptr;
    return encoder;
}

Ref<ComputeEncoderNext> newSampledComputeEncoder(
    ZarnFenworFamilyCommandBuffer_tlqnext& commandBuffer) {
    auto encoder = platform::make<ZarnFenworFamilySampledComputeContext_tlqnext>();
    if (!encoder->initWithCommandBuffer(&commandBuffer)) return nullptr;
    return encoder;
}

}  // namespace Zarn
