/*
 * Lays the constant data and, behind it, the sampler area into one zeroed heap buffer, then fills
 * that area from the program's metadata. Inline samplers are written as state words, whose places
 * the device's samplers are told of until the block goes; bindless ones are written as an index,
 * and the block holds on to the sampler itself.
 */
#include "driver/programs/uniform_block.h"

#include <cstring>

#include "driver/common/bits.h"
#include "driver/device/device.h"
#include "driver/hardware/stream_address.h"
#include "driver/programs/program_metadata.h"

namespace Zarn {
namespace {

// Kinds of constant samplers: the state itself, or its place in the array of sampler states. The
// first places of that array are for the application's own use.
constexpr std::uint8_t inlineSampler = 18, bindlessSampler = 114;
constexpr std::uint32_t firstBindlessPlace = 28;

}  // namespace

UniformBlock::UniformBlock(Device& device, const ProgramTables& tables, bool customBorderColors,
                           bool executeIndirect)
    : _samplers(*device.samplers) {
    const auto data = tables.program.vector<std::uint8_t>(ProgramField::constants);
    const auto areaBytes = tables.program.u32(ProgramField::samplerAreaBytes);
    // The area starts at a multiple of 8: 13 bytes of data and an area of 24 give offset 16 and
    // size 40. Without an area the size is that of the data, and with neither nothing is allocated
    // and the addresses stay 0.
    const auto areaOffset = areaBytes ? roundUp(std::uint64_t(data.size()), 8) : data.size();
    if (const auto size = areaOffset + areaBytes) {
        auto& heaps = *device.heaps;
        _memory = HeapBuffer(executeIndirect ? heaps.indirectCode : heaps.generic, size);
        std::memset(_memory.cpuAddress(), 0, size);
        _address = _memory.gpuAddress() + (executeIndirect ? codeWindow : 0);
        // Includes the padding before the sampler area.
        if (data.size()) _dataBytes = areaOffset;
        for (std::size_t i = 0; i < data.size(); ++i) _memory.cpuAddress()[i] = data[i];
    }
    if (areaBytes) {
        _samplerArea = _address + areaOffset;
        writeSamplers(tables, areaBytes, customBorderColors);
    }
    if (!_samplerWords.empty()) _samplers.registerConstantSamplerList(_samplerWords);
}

// The list points into `_memory`, so it must be withdrawn here, before the members are destroyed.
UniformBlock::~UniformBlock() {
    if (!_samplerWords.empty()) _samplers.unregisterConstantSamplerList(_samplerWords);
}

/// Bindings that name a sampler or a place that does not exist have no effect.
void UniformBlock::writeSamplers(const ProgramTables& tables, std::uint32_t areaBytes,
                                 bool customBorderColors) {
    // Both addresses have `codeWindow` in them or neither has, so the difference is the plain
    // offset.
    auto* const area = _memory.cpuAddress() + (_samplerArea - _address);
    const auto descriptions = tables.load.vector<MetadataTable>(LoadField::constantSamplers);
    const auto place = [&](std::uint64_t offset, std::uint64_t bytes) {
        return offset + bytes <= areaBytes ? area + offset : nullptr;
    };
    for (const auto& binding :
         tables.program.vector<MetadataTable>(ProgramField::constantSamplers)) {
        const auto number = binding.u32(1);
        if (number >= descriptions.size()) continue;
        const SamplerDescriptor descriptor(descriptions[number]);
        const std::uint64_t slot = binding.u32(2);
        if (binding.u8(0) == inlineSampler) {
            // Slots count in steps of 8 bytes even where a sampler takes 24: in an area of 24
            // bytes with custom border colours, slot 0 fits, but slot 1 would end at 32 and is
            // skipped.
            auto* const word = place(8 * slot, customBorderColors ? 24 : 8);
            if (!word) continue;
            std::memset(word, 0, customBorderColors ? 24 : 8);
            const auto state = samplerStateFields(descriptor).raw();
            std::memcpy(word, &state, sizeof state);
            _samplerWords.push_back(reinterpret_cast<std::uint64_t*>(word));
        } else if (binding.u8(0) == bindlessSampler) {
            auto* const word = place(4 * slot, 4);
            auto sampler = _samplers.allocateBindlessConstantSampler(descriptor);
            if (!word || !sampler) continue;
            // A sampler in slot 5 is written as 33.
            const auto index = sampler->slot() + firstBindlessPlace;
            std::memcpy(word, &index, sizeof index);
            // Keeps the sampler alive as long as the block, whose memory names its slot.
            _bindlessSamplers.push_back(std::move(sampler));
        }
    }
}

}  // namespace Zarn
