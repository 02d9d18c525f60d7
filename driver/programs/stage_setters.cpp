/*
 * Takes what an application binds to a stage and passes it on to the stage's `StageBindings`. A
 * method first checks its slots, then has the context keep the object, and then changes the
 * binding, so a refused slot leaves the bindings as they were and shows up as a failure of the
 * command buffer. The methods for ranges check the whole range and then go through the ones for a
 * single slot. Bytes are copied, either into a pool of the context or into a buffer made just for
 * them.
 */
#include "driver/programs/stage_setters.h"

#include <cstring>

#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/programs/stage_bindings.h"
#include "driver/resources/buffer.h"
#include "driver/resources/function_table.h"
#include "driver/resources/sampler_state.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "driver/submission/context_common.h"
#include "platform/gantrel/acceleration_structure.h"
#include "platform/gantrel/command_buffer.h"
#include "platform/runtime/within.h"

namespace Zarn {

// ---- Slots

bool StageSetters::hasSlots(TLQRange range, std::uint64_t slots, const char* method) const {
    if (platform::isWithin(range.location, range.length, slots)) [[likely]]
        return true;
    // The failure goes to the command buffer's owner, under the name of the method that the
    // application called: the default arguments of the three checks below take it from the place
    // of the call.
    _context.commandBuffer.owner->fail(method, "There is no such slot");
    return false;
}

// The count includes the slots of the driver's own table behind the application's, so it depends
// on the encoder that the bindings belong to.
bool StageSetters::hasBuffers(TLQRange range, const char* method) const {
    return hasSlots(range, _bindings.bufferSlotCount(), method);
}

bool StageSetters::hasTextures(TLQRange range, const char* method) const {
    return hasSlots(range, Fenwo::FixedLayoutUserArgumentTable::textureCount, method);
}

bool StageSetters::hasSamplers(TLQRange range, const char* method) const {
    return hasSlots(range, Fenwo::FixedLayoutUserArgumentTable::samplerCount, method);
}

// ---- Buffers

void StageSetters::setBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset,
                             std::uint64_t attributeStride, std::uint64_t index) {
    if (!hasBuffers({index, 1})) return;
    // Narrowing comes after the check on purpose. Before it, an index of 0x100000002 would turn
    // into slot 2 and pass.
    const auto slot = std::uint32_t(index), stride = std::uint32_t(attributeStride);
    // Most are moved along a large buffer, which is kept already.
    if (_bindings.hasBuffer(slot, buffer)) return _bindings.setBufferOffset(slot, offset, stride);
    // A null buffer gets here too, as `hasBuffer` denies it. So does a buffer that was bound
    // before but that the open record does not use yet: it has to be kept anew.
    _context.keep(buffer);
    _bindings.setBuffer(slot, buffer, offset, stride);
}

void StageSetters::setBuffers(GantrelTellanBuffer* const* buffers, const std::uint64_t* offsets,
                              const std::uint64_t* attributeStrides, TLQRange range) {
    // Checking the range as a whole keeps a call from binding its first buffers and then failing
    // at a later one.
    if (!hasBuffers(range)) return;
    for (std::uint64_t i = 0; i < range.length; ++i) {
        // Without strides every slot gets 0. The offsets have no such default and must be there
        // for the whole range.
        setBuffer(buffers[i], offsets[i], attributeStrides ? attributeStrides[i] : 0,
                  range.location + i);
    }
}

// Nothing has to be kept here, since the buffer in the slot stays the same.
void StageSetters::setBufferOffset(std::uint64_t offset, std::uint64_t attributeStride,
                                   std::uint64_t index) {
    if (!hasBuffers({index, 1})) return;
    _bindings.setBufferOffset(std::uint32_t(index), offset, std::uint32_t(attributeStride));
}

void StageSetters::setBytes(const void* bytes, std::uint64_t length, std::uint64_t attributeStride,
                            std::uint64_t index) {
    if (!hasBuffers({index, 1})) return;
    // A null pointer is an error only together with a length.
    if (!bytes && length > 0) {
        return _context.commandBuffer.owner->fail("setBytes", "There are no bytes");
    }
    // Lengths up to and including half of the smallest data buffer share the pool; longer ones get
    // a buffer of their own.
    if (length > smallestDataBuffer / 2) return setManyBytes(bytes, length, attributeStride, index);
    const auto room = _context.allocateDataBuffer(_bytes, length);
    std::memcpy(room.cpu, bytes, length);
    _bindings.setBytes(std::uint32_t(index), room.gpu, length, std::uint32_t(attributeStride),
                       _context.resourceOf(_bytes));
}

/// More than the command buffer has room for in one place.
void StageSetters::setManyBytes(const void* bytes, std::uint64_t length,
                                std::uint64_t attributeStride, std::uint64_t index) {
    const auto buffer = platform::make<ZarnBuffer>();
    if (!buffer->initInternalBufferWithDevice(&_context.device.runtimeDevice, length, 0)) {
        // Reported as `setBytes`, the method that the application knows. The slot keeps what it
        // had.
        return _context.commandBuffer.owner->fail("setBytes", "There is no memory for the bytes");
    }
    std::memcpy(buffer->contents(), bytes, length);
    // The reference in this method ends with it, so the storage has to take the buffer over before
    // that.
    _context.storage.apiResources.add(buffer.get());  // until the GPU is done
    _bindings.setBytes(std::uint32_t(index), buffer->gpuAddress(), length,
                       std::uint32_t(attributeStride), buffer.get());
}

void StageSetters::setVisibleFunctionTable(GantrelTellanVisibleFunctionTable* table,
                                           std::uint64_t index) {
    if (!hasBuffers({index, 1})) return;
    _context.keep(table);
    // The slot gets the table's index among resources instead of an address, and 0 if there is no
    // table. The table itself goes along as the resource behind the slot.
    _bindings.setIdentifier(std::uint32_t(index), table ? table->resourceIndex() : 0, table);
}

void StageSetters::setVisibleFunctionTables(GantrelTellanVisibleFunctionTable* const* tables,
                                            TLQRange range) {
    if (!hasBuffers(range)) return;
    for (std::uint64_t i = 0; i < range.length; ++i) {
        setVisibleFunctionTable(tables[i], range.location + i);
    }
}

void StageSetters::setAccelerationStructure(GantrelTellanAccelerationStructure* structure,
                                            std::uint64_t index) {
    if (!hasBuffers({index, 1})) return;
    _context.keep(structure);
    _bindings.setAccelerationStructure(std::uint32_t(index), structure);
}

// ---- Textures and samplers

void StageSetters::setTexture(GantrelTellanTexture* texture, std::uint64_t index) {
    if (!hasTextures({index, 1})) return;
    _context.keep(texture);
    // The cast is not checked at run time: the texture has to come from a device of this family.
    // The same holds for the samplers below.
    _bindings.setTexture(std::uint32_t(index), static_cast<ZarnFenworFamilyTexture*>(texture));
}

void StageSetters::setTextures(GantrelTellanTexture* const* textures, TLQRange range) {
    if (!hasTextures(range)) return;
    for (std::uint64_t i = 0; i < range.length; ++i) setTexture(textures[i], range.location + i);
}

void StageSetters::setSamplerState(_TLQSamplerState* sampler, std::uint64_t index) {
    if (!hasSamplers({index, 1})) return;
    _context.keep(sampler);
    _bindings.setSampler(std::uint32_t(index), static_cast<ZarnFenworFamilySampler*>(sampler));
}

// The clamps belong to this binding and go to the bindings beside the sampler, so one sampler can
// stand in several slots with different clamps.
void StageSetters::setSamplerState(_TLQSamplerState* sampler, float lodMinClamp, float lodMaxClamp,
                                   std::uint64_t index) {
    if (!hasSamplers({index, 1})) return;
    _context.keep(sampler);
    _bindings.setSampler(std::uint32_t(index), static_cast<ZarnFenworFamilySampler*>(sampler),
                         lodMinClamp, lodMaxClamp);
}

void StageSetters::setSamplerStates(_TLQSamplerState* const* samplers, TLQRange range) {
    if (!hasSamplers(range)) return;
    for (std::uint64_t i = 0; i < range.length; ++i) {
        setSamplerState(samplers[i], range.location + i);
    }
}

void StageSetters::setSamplerStates(_TLQSamplerState* const* samplers, const float* lodMinClamps,
                                    const float* lodMaxClamps, TLQRange range) {
    // Both clamp arrays need an entry for each slot of the range; unlike attribute strides, they
    // cannot be left out.
    if (!hasSamplers(range)) return;
    for (std::uint64_t i = 0; i < range.length; ++i) {
        setSamplerState(samplers[i], lodMinClamps[i], lodMaxClamps[i], range.location + i);
    }
}

}  // namespace Zarn
