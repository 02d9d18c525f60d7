#include "driver/programs/argument_table_next.h"

#include <algorithm>
#include <cstring>

#include "driver/device/deferred_setup.h"
#include "driver/device/device.h"
#include "driver/resources/mempool.h"
#include "driver/resources/sampler_state.h"
#include "platform/tellan/tlq_descriptors.h"
#include "platform/tellan/tlq_require.h"

using Zarn::SlotMask;

namespace {

template <class Slots>
bool hasSlot(const Slots& slots, std::uint32_t index, const char* method = __builtin_FUNCTION()) {
    if (index < slots.size()) return true;
    TLQReportFailure(0, method, "The table has no such slot");
    return false;
}

}  // namespace

bool ZarnFenworFamilyArgumentTable_tlqnext::initWithDescriptor(
    TLQ4ArgumentTableDescriptor* descriptor, ZarnFenworFamilyDevice* device) {
    constexpr std::uint64_t mostBuffers = 31, mostTextures = 128, mostSamplers = 16;
    constexpr char method[] = "newArgumentTableWithDescriptor";
    if (!TLQRequire(descriptor, nullptr, method)) return false;
    if (descriptor->maxBufferBindCount > mostBuffers ||
        descriptor->maxTextureBindCount > mostTextures ||
        descriptor->maxSamplerStateBindCount > mostSamplers) {
        TLQReportFailure(0, method, "No table has so many slots");
        return false;
    }
    _device = device;
    _buffers.resize(descriptor->maxBufferBindCount);
    if (descriptor->supportAttributeStrides) _attributeStrides.resize(_buffers.size());
    _textures.resize(descriptor->maxTextureBindCount);
    _samplers.resize(descriptor->maxSamplerStateBindCount);
    if (descriptor->initializeBindings) {
        for (std::uint32_t i = 0; i < _textures.size(); ++i) setTexture(0, i);
    }
    return true;
}

/// Many set everything for each draw, which then need not send its programs anew.
template <class Entry>
void ZarnFenworFamilyArgumentTable_tlqnext::set(std::vector<Entry>& slots, SlotMask& changes,
                                                std::uint32_t index, const Entry& wanted) {
    auto& slot = slots[index];
    if (std::memcmp(&slot, &wanted, sizeof slot) == 0) return;
    slot = wanted;
    if (_consumed) {
        _consumed = false;
        ++_generation;
        _changes = {};
    }
    changes.add(index);
}

// ---- Slots

void ZarnFenworFamilyArgumentTable_tlqnext::setAddress(std::uint64_t address, std::uint32_t index) {
    if (hasSlot(_buffers, index)) set(_buffers, _changes.buffers, index, address);
}

void ZarnFenworFamilyArgumentTable_tlqnext::setAddress(std::uint64_t address,
                                                       std::uint32_t attributeStride,
                                                       std::uint32_t index) {
    setAddress(address, index);
    if (index >= _attributeStrides.size()) return;
    set(_attributeStrides, _changes.buffers, index, attributeStride);
}

void ZarnFenworFamilyArgumentTable_tlqnext::setResource(std::uint64_t address,
                                                        std::uint32_t bufferIndex) {
    setAddress(address, bufferIndex);
}

void ZarnFenworFamilyArgumentTable_tlqnext::setTexture(std::uint64_t handle, std::uint32_t index) {
    if (!hasSlot(_textures, index)) return;
    Zarn::TextureRecord record{};
    _compressedTextures.remove(index);
    if (handle == 0) {
        const auto& null = _device->impl()->deferred->nullTexture;
        record.image = null.image;
        record.pixelBackEnd = null.pixelBackEnd;
    } else {
        const auto [image, pixelBackEnd] =
            _device->impl()->pools->imageStates.readAll<Zarn::ImageState, Zarn::PixelBackEndState>(
                std::uint32_t(handle));
        record = Zarn::describeTexture(handle, image, pixelBackEnd);
        const auto memory = Zarn::ImageMemory::fromRaw(record.image[1]);
        if (memory.get<Zarn::ImageMemory::Compressed>()) _compressedTextures.add(index);
    }
    set(_textures, _changes.textures, index, record);
}

void ZarnFenworFamilyArgumentTable_tlqnext::setSamplerState(std::uint64_t handle,
                                                            std::uint32_t index) {
    if (!hasSlot(_samplers, index)) return;
    // Samplers have a place in the device's array, or are named by their address.
    constexpr auto firstHandle = Zarn::SamplerGen2::firstHandle;
    Zarn::SamplerRecord record{handle, 0, {}};
    const auto& states = _device->impl()->pools->samplerStates;
    if (handle - firstHandle < states.capacity()) {
        record.state = states.read<std::uint64_t>(std::uint32_t(handle - firstHandle));
    } else if (const auto known = _device->impl()->samplers->wordsOf(handle)) {
        record = {handle, known->state, known->borderColor};
    }
    set(_samplers, _changes.samplers, index, record);
}

// ---- Readers

Zarn::ArgumentMask ZarnFenworFamilyArgumentTable_tlqnext::changesSince(std::uint64_t seen) const {
    constexpr SlotMask all{{~std::uint64_t(0), ~std::uint64_t(0)}};
    return seen + 1 == _generation ? _changes : Zarn::ArgumentMask{all, all, all};
}

void ZarnFenworFamilyArgumentTable_tlqnext::getBufferBindings(std::uint64_t* bindings,
                                                              std::uint64_t count) const {
    std::copy_n(_buffers.begin(), std::min<std::uint64_t>(count, _buffers.size()), bindings);
}

void ZarnFenworFamilyArgumentTable_tlqnext::getTextureBindings(std::uint64_t* bindings,
                                                               std::uint64_t count) const {
    for (std::uint64_t i = 0; i < std::min<std::uint64_t>(count, _textures.size()); ++i) {
        bindings[i] = _textures[i].identifier;
    }
}

Zarn::BoundArguments ZarnFenworFamilyArgumentTable_tlqnext::arguments() const {
    const auto array = [](const auto& entries) {
        return Zarn::ArgumentSources::Array{entries.data(),
                                            std::uint32_t(entries.size() * sizeof entries[0])};
    };
    return {{{Zarn::ArgumentSources::Array{}, array(_buffers), array(_textures), array(_samplers),
              array(_attributeStrides)}},
            &_compressedTextures};
}
