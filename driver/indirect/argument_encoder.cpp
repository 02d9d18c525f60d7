#include "driver/indirect/argument_encoder.h"

#include <cstring>

#include "driver/device/fenwor_device.h"
#include "driver/resources/sampler_state.h"

using Encoder = ZarnFenworFamilyIndirectArgumentEncoder;

bool Encoder::initWithLayout(_TLQIndirectArgumentBufferLayout* layout,
                             ZarnFenworFamilyDevice* device) {
    const auto* ours = dynamic_cast<ZarnFenworFamilyIndirectArgumentBufferLayout*>(layout);
    if (!ours || !GantrelTellanIndirectArgumentEncoder::initWithLayout(layout, device)) {
        return false;
    }
    _layout = &ours->impl();
    device->telemetry().use(Zarn::TelemetryFeature::IndirectArgumentBuffer);
    return true;
}

void Encoder::setArgumentBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset) {
    if (_buffer != buffer) _buffer = buffer;
    _arguments = Zarn::argumentBytes(buffer, offset);
}

void* Encoder::constantDataAtIndex(std::uint64_t index) {
    const auto place = _layout->offset(index);
    return place < _arguments.size() ? _arguments.data() + place : nullptr;
}

void Encoder::setWord(std::uint64_t index, std::uint64_t word, const char* method) {
    const auto place = _layout->offset(index);
    if (place > _arguments.size() || _arguments.size() - place < sizeof word) {
        return TLQReportFailure(0, method, "The argument buffer has no room for it");
    }
    std::memcpy(_arguments.data() + place, &word, sizeof word);
}

// ---- Buffers: programs get an address

void Encoder::setBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset, std::uint64_t index) {
    setWord(index, buffer ? buffer->_res.gpuAddress + offset : 0);
}
void Encoder::setBuffers(GantrelTellanBuffer* const* buffers, const std::uint64_t* offsets,
                         TLQRange range) {
    for (std::uint64_t i = 0; i < range.length; ++i) {
        setBuffer(buffers[i], offsets[i], range.location + i);
    }
}

// ---- All others: programs get an index into an array of the device

void Encoder::setTexture(GantrelTellanTexture* texture, std::uint64_t index) {
    setWord(index, texture ? texture->uniqueIdentifier() : 0);
}
void Encoder::setTextures(GantrelTellanTexture* const* textures, TLQRange range) {
    setEach(&GantrelTellanIndirectArgumentEncoder::setTexture, textures, range);
}

void Encoder::setSamplerState(_TLQSamplerState* sampler, std::uint64_t index) {
    setWord(index, sampler ? Zarn::SamplerGen2::firstHandle + sampler->resourceIndex() : 0);
}
void Encoder::setSamplerStates(_TLQSamplerState* const* samplers, TLQRange range) {
    setEach(&GantrelTellanIndirectArgumentEncoder::setSamplerState, samplers, range);
}

void Encoder::setComputePipelineState(_TLQComputePipelineState* pipeline, std::uint64_t index) {
    setWord(index, pipeline ? pipeline->resourceIndex() : 0);
}
void Encoder::setComputePipelineStates(_TLQComputePipelineState* const* pipelines, TLQRange range) {
    setEach(&GantrelTellanIndirectArgumentEncoder::setComputePipelineState, pipelines, range);
}
void Encoder::setRenderPipelineState(_TLQRenderPipelineState* pipeline, std::uint64_t index) {
    setWord(index, pipeline ? pipeline->resourceIndex() : 0);
}
void Encoder::setRenderPipelineStates(_TLQRenderPipelineState* const* pipelines, TLQRange range) {
    setEach(&GantrelTellanIndirectArgumentEncoder::setRenderPipelineState, pipelines, range);
}

void Encoder::setIndirectCommandBuffer(GantrelTellanIndirectCommandBuffer* buffer,
                                       std::uint64_t index) {
    setWord(index, buffer ? buffer->resourceIndex() : 0);
}
void Encoder::setIndirectCommandBuffers(GantrelTellanIndirectCommandBuffer* const* buffers,
                                        TLQRange range) {
    setEach(&GantrelTellanIndirectArgumentEncoder::setIndirectCommandBuffer, buffers, range);
}

void Encoder::setVisibleFunctionTable(GantrelTellanVisibleFunctionTable* table,
                                      std::uint64_t index) {
    setWord(index, table ? table->resourceIndex() : 0);
}
void Encoder::setVisibleFunctionTables(GantrelTellanVisibleFunctionTable* const* tables,
                                       TLQRange range) {
    setEach(&GantrelTellanIndirectArgumentEncoder::setVisibleFunctionTable, tables, range);
}

void Encoder::setAccelerationStructure(GantrelTellanAccelerationStructure* structure,
                                       std::uint64_t index) {
    setWord(index, structure ? structure->resourceIndex() : 0);
}
