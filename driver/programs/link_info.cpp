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

// ---- Placed sections

void LinkInfo::applyInternalRelocations(const PlacedSections& sections) const {
    using Kind = InternalReference::Kind;
    for (const auto& [kind, section, place, slot, slotUnit] : _internalReferences) {
        const auto base = sections[section].gpuAddress;
        if (kind == Kind::pointer) {
            auto* word = sections[SectionGroup::data].cpuAddress + place;
            std::uint64_t address = 0;
            std::memcpy(&address, word, sizeof address);
            address += base;
            std::memcpy(word, &address, sizeof address);
            continue;
        }
        const auto tableSlot = (table.base() + slot) / slotUnit;
        editInstruction(sections[SectionGroup::text], place, [&](AddressInstruction& instruction) {
            const std::uint64_t offset = instruction.immediate();
            instruction.setImmediate(std::uint32_t(kind == Kind::slot  ? tableSlot
                                                   : kind == Kind::low ? offset + base
                                                   : kind == Kind::upperHalf
                                                       ? offset + (base >> 32)
                                                       : (offset + base) >> 32));
        });
    }
}

void LinkInfo::applySPIRelocation(std::string_view symbol, std::uint64_t value,
                                  const PlacedSections& sections) const {
    std::array<std::uint8_t, sizeof value> bytes;
    std::memcpy(bytes.data(), &value, sizeof value);
    applySPIConstantRelocation(symbol, bytes, sections);
}

void LinkInfo::applySPIConstantRelocation(std::string_view symbol,
                                          std::span<const std::uint8_t> bytes,
                                          const PlacedSections& sections) const {
    for (const auto* symbols : {&_privateSymbols, &exportedSymbols}) {
        const auto found = symbols->find(symbol);
        if (found == symbols->end()) continue;
        const auto& [kind, group, offset, owner, needs, bindings] = found->second;
        const auto& section = sections[group];
        if (kind == ExternalSymbolInfo::Kind::address &&
            (group == SectionGroup::textConst || group == SectionGroup::dataCommon) &&
            offset <= section.size && bytes.size() <= section.size - offset) {
            std::copy(bytes.begin(), bytes.end(), section.cpuAddress + offset);
        }
        return;
    }
}

bool LinkInfo::holdsForeignAddresses() const {
    return std::any_of(externalReferences.begin(), externalReferences.end(),
                       [](const auto& each) { return !each.isInTable(); });
}

std::uint64_t LinkInfo::addressForSymbol(std::string_view symbol, std::uint64_t base) const {
    const auto found = exportedSymbols.find(symbol);
    return found == exportedSymbols.end() ? ~0ull : base + found->second.offset;
}

}  // namespace Zarn::DynamicLoader
