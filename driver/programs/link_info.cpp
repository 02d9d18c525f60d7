/*
 * Gives linked binaries their places and patches addresses into their code and data.
 * GOTEntryLayout lays out the table slots of one binary, and GOTRange then takes a part of the
 * process-wide table for them, from a free list that a lock guards. LinkInfo uses the base of that
 * part, together with the addresses of the placed sections, to relocate internal references. It
 * also writes values that applications bind to symbols, and answers what the binary exports.
 */
#include "driver/programs/link_info.h"

#include <algorithm>

#include "driver/common/bits.h"
#include "driver/resources/free_intervals.h"
#include "platform/runtime/mutex.h"

namespace Zarn::DynamicLoader {

GlobalBindings& GlobalBindings::operator|=(const GlobalBindings& other) {
    buffers |= other.buffers;
    textures |= other.textures;
    samplers |= other.samplers;
    threadgroupBuffers |= other.threadgroupBuffers;
    return *this;
}

Requirements& Requirements::operator|=(const Requirements& other) {
    // Amounts take the larger value instead of the sum, so 10 and 14 registers give 14; flags are
    // joined. A new field must be merged here too, or its value is lost when needs are combined.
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

GOTEntryLayout::Slot GOTEntryLayout::insert(std::string_view symbol, std::uint32_t bytes) {
    // A known symbol keeps its first slot, whatever size is asked for now. New slots are aligned
    // to their own size: after a slot of 4 bytes at 0, one of 8 goes to 8 and one of 2 to 16,
    // which makes 18 bytes in all.
    const auto known = _slots.find(symbol);
    if (known != _slots.end()) return known->second;
    const Slot slot{roundUp(_bytes, bytes), bytes};
    _slots.emplace(symbol, slot);
    _bytes = slot.place + bytes;
    return slot;
}

namespace {

/// The parts that are free, in units of the largest slot.
struct FreeParts {
    static constexpr std::uint32_t unit = 8;
    platform::Mutex lock;
    FreeIntervalList units;

    // Intervals include both ends. The first free unit is 152 / 8 = 19, just behind the builtin
    // state, and the last one keeps byte places within 32 bits.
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
    // Whole units are taken: 20 bytes use three, so a part at unit 19 has base 152 and the
    // destructor returns units 19 to 21. Both must round alike, or units would leak or be given
    // out twice.
    _base = free.units.pop(divideUp(bytes, free.unit)) * free.unit;
}

GOTRange::~GOTRange() {
    // Empty ranges, and those whose part was moved into an empty one, own nothing to give back.
    if (_bytes == 0) return;
    auto& free = freeParts();
    const auto first = _base / free.unit;
    std::lock_guard lock(free.lock);
    free.units.push(first, first + divideUp(_bytes, free.unit) - 1);
}

// ---- Placed sections

namespace {

/// What code has to hold in place of `offset`, for a section at `base`.
std::uint64_t relocated(const InternalReference& reference, std::uint64_t offset,
                        std::uint64_t base, std::uint32_t tableBase) {
    using Kind = InternalReference::Kind;
    // The high kind needs the full sum for its carry: base 0x180000000 and offset 0x90000000 make
    // 0x210000000, so it yields 2, while the low kind is cut to 0x10000000 by the caller.
    switch (reference.kind) {
        case Kind::low:
        case Kind::pointer:
            return base + offset;
        case Kind::high:
            return (base + offset) >> 32;
        case Kind::upperHalf:
            return (base >> 32) + offset;
        case Kind::slot:
            break;
    }
    // The old immediate plays no part here. With a table base of 152, a slot at 8 and units of 4,
    // the code gets 40.
    return (tableBase + reference.slot) / reference.slotUnit;
}

}  // namespace

void LinkInfo::applyInternalRelocations(const PlacedSections& sections) const {
    for (const auto& reference : _internalReferences) {
        if (reference.kind == InternalReference::Kind::pointer) continue;  // data are always new
        // Relocation below reads the immediate as an offset. In code copied from a placed binary
        // it already contains an address, so the compiler's value is put back first; otherwise a
        // base would be added twice.
        editInstruction(sections[SectionGroup::text], reference.place,
                        [&](auto& instruction) { instruction.setImmediate(reference.before); });
    }
    for (const auto& reference : _internalReferences) {
        const auto relocate = [&](std::uint64_t offset) {
            return relocated(reference, offset, sections[reference.section].gpuAddress,
                             table.base());
        };
        if (reference.kind == InternalReference::Kind::pointer) {
            if (!sections[SectionGroup::data].cpuAddress) continue;
            auto* pointer = sections[SectionGroup::data].cpuAddress + reference.place;
            std::uint64_t address = 0;
            std::memcpy(&address, pointer, sizeof address);
            address = relocate(address);
            std::memcpy(pointer, &address, sizeof address);
            continue;
        }
        editInstruction(sections[SectionGroup::text], reference.place, [&](auto& instruction) {
            instruction.setImmediate(std::uint32_t(relocate(instruction.immediate())));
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
        // The names bind by position to all six members of ExternalSymbolInfo, so they must change
        // along with that struct.
        const auto& [kind, group, offset, owner, needs, bindings] = found->second;
        const auto& section = sections[group];
        // The room is compared by subtraction, after the offset is known to lie inside, so nothing
        // can wrap. Eight bytes at offset 12 of a 16-byte section are refused, as only 4 remain.
        if (kind == ExternalSymbolInfo::Kind::address &&
            (group == SectionGroup::textConst || group == SectionGroup::dataCommon) &&
            offset <= section.size && bytes.size() <= section.size - offset) {
            std::copy(bytes.begin(), bytes.end(), section.cpuAddress + offset);
        }
        // The first map that knows the name decides, private symbols before exported ones, even if
        // nothing was written.
        return;
    }
}

bool LinkInfo::holdsForeignAddresses() const {
    return std::any_of(externalReferences.begin(), externalReferences.end(),
                       [](const auto& each) { return !each.isInTable(); });
}

std::uint64_t LinkInfo::addressForSymbol(std::string_view symbol, std::uint64_t base) const {
    const auto found = exportedSymbols.find(symbol);
    // The caller must pass the base of the section that holds the symbol; only the offset is
    // looked up here, not the section or kind.
    return found == exportedSymbols.end() ? ~0ull : base + found->second.offset;
}

}  // namespace Zarn::DynamicLoader
