#include "driver/programs/link_info.h"

#include <algorithm>
#include <mutex>

#include "driver/common/bits.h"
#include "driver/resources/free_intervals.h"

namespace Zarn::DynamicLoader {

GlobalBindings& GlobalBindings::operator|=(const GlobalBindings& other) {
    buffers |= other.buffers;
    textures |= other.textures;
    samplers |= other.samplers;
    threadgroupBuffers |= other.threadgroupBuffers;
    return *this;
}

Requirements& Requirements::operator|=(const Requirements& other) {
    temporaryRegisters = std::max(temporaryRegisters, other.temporaryRegisters);
    interfaceRegisters = std::max(interfaceRegisters, other.interfaceRegisters);
    spillBytes = std::max(spillBytes, other.spillBytes);
    lmSpillBytes = std::max(lmSpillBytes, other.lmSpillBytes);
    sgprLMBytes = std::max(sgprLMBytes, other.sgprLMBytes);
    hasSideEffects |= other.hasSideEffects;
    readsTGSRs |= other.readsTGSRs;
    requiresBuiltinState |= other.requiresBuiltinState;
    hasTextureStores |= other.hasTextureStores;
    return *this;
}

// ---- The global offset table

std::uint32_t GOTEntryLayout::insert(std::string_view symbol, std::uint32_t bytes) {
    const auto known = _slots.find(symbol);
    if (known != _slots.end()) return known->second;
    const auto slot = roundUp(_bytes, bytes);
    _slots.emplace(symbol, slot);
    _bytes = slot + bytes;
    return slot;
}

namespace {

/// The parts that are free, in units of the largest slot.
struct FreeParts {
    static constexpr std::uint32_t unit = 8;
    std::mutex lock;
    FreeIntervalList units;

    FreeParts() { units.push(GOTRange::builtinStateBytes / unit, 0xFFFFFFFF / unit); }
};

FreeParts& freeParts() {
    static auto& parts = *new FreeParts;  // outlives all that still has a part at exit
    return parts;
}

}  // namespace

GOTRange::GOTRange(std::uint32_t bytes) : _bytes(bytes) {
    if (bytes == 0) return;
    auto& free = freeParts();
    std::lock_guard lock(free.lock);
    _base = free.units.pop(divideUp(bytes, free.unit)) * free.unit;
}

GOTRange::~GOTRange() {
    if (_bytes == 0) return;
    auto& free = freeParts();
    const auto first = _base / free.unit;
    std::lock_guard lock(free.lock);
    free.units.push(first, first + divideUp(_bytes, free.unit) - 1);
}

}  // namespace Zarn::DynamicLoader
