/// Reads what `LinkInfo` knows from the answer of the compiler.
#include <algorithm>
#include <cstdio>

#include "driver/device/device.h"
#include "driver/programs/link_info.h"
#include "driver/programs/program_metadata.h"
#include "driver/programs/program_variant.h"
#include "driver/resources/sampler_state.h"

namespace Zarn::DynamicLoader {
namespace {

using P = ProgramField;
using L = LoadField;

/// Tables of a function.
enum FunctionTable : unsigned { ownNeeds = 0, visibleNeeds = 4 };
/// Fields of the second of them: what those need who call the function through a pointer.
struct VisibleField {
    // These are field numbers within the table visibleNeeds, not those of ProgramField. Fields 3,
    // 4, 5 and 29 together decide hasSideEffects, and field 4 alone also decides hasTextureStores.
    enum : unsigned {
        temporaries = 0,
        spillBytes = 1,
        writesMemory3 = 3,
        textureStores = 4,
        writesMemory5 = 5,
        builtinState = 18,
        writesMemory29 = 29,
    };
};
/// Of the root of the load metadata: functions that stand in for the state of a pipeline.
constexpr unsigned statelessFunctions = 11;

bool anyFlag(const MetadataTable& table, std::initializer_list<unsigned> fields) {
    return std::any_of(fields.begin(), fields.end(),
                       [&](unsigned field) { return table.flag(field); });
}

bool readsTGSRs(const MetadataTable& function) {
    // Bit n is set if register number n counts: 2 and 48 do, 3 does not. The highest set bit is
    // 53, and the test for numbers below 54 also keeps the shift within the width of the mask.
    constexpr std::uint64_t registers = 0x3F000000000777;
    for (const auto number : function.vector<std::uint32_t>(P::specialRegisters)) {
        if (number < 54 && (registers >> number & 1) != 0) return true;
    }
    return false;
}

GlobalBindings globalBindings(const MetadataTable& table) {
    // Values are given by position, so they must follow the order of the members in
    // GlobalBindings. The texture mask takes two words, the lower one first.
    return {table.u64(P::globalBuffers),
            {{table.u64(P::globalTextures), table.u64(P::globalTexturesHigh)}},
            table.u64(P::globalSamplers),
            table.u64(P::globalValues)};
}

/// Of a function that is called by its name.
Requirements ownRequirements(const MetadataTable& metadata) {
    // Nearly everything comes from the function's own table; only the need for builtin state is
    // read from the table for calls through pointers.
    const auto function = metadata.table(ownNeeds);
    const auto writes = MemoryWrites::of(function);
    return {.temporaryRegisters = function.u32(P::temporaries),
            .interfaceRegisters = function.u32(P::interfaceRegisters),
            .spillBytes = function.u32(P::spillBytes),
            .lmSpillBytes = function.u32(P::threadMemoryBytes),
            .sgprLMBytes = function.u32(P::simdGroupMemoryBytes),
            .hasSideEffects = writes.any,
            .readsTGSRs = readsTGSRs(function),
            .requiresBuiltinState = metadata.table(visibleNeeds).flag(VisibleField::builtinState),
            .hasTextureStores = writes.textures};
}

/// Of a function that is called through a pointer.
Requirements visibleRequirements(const MetadataTable& metadata) {
    using V = VisibleField;
    // Registers and spill bytes come from the visible table, but interface registers and special
    // registers from the function's own. The two amounts of local memory are not set and stay 0,
    // so they raise nothing when these needs are merged into others.
    const auto function = metadata.table(ownNeeds), visible = metadata.table(visibleNeeds);
    return {.temporaryRegisters = visible.u32(V::temporaries),
            .interfaceRegisters = function.u32(P::interfaceRegisters),
            .spillBytes = visible.u32(V::spillBytes),
            .hasSideEffects = anyFlag(
                visible, {V::writesMemory3, V::textureStores, V::writesMemory5, V::writesMemory29}),
            .readsTGSRs = readsTGSRs(function),
            .requiresBuiltinState = visible.flag(V::builtinState),
            .hasTextureStores = visible.flag(V::textureStores)};
}

/// What a launch must know of the program itself, whoever it calls.
Requirements programFlags(const MetadataTable& metadata) {
    // Only three flags are passed on. Register and spill amounts stay 0, and readFunctions raises
    // them from the functions that count towards the binary.
    const auto own = ownRequirements(metadata);
    return {.hasSideEffects = own.hasSideEffects,
            .readsTGSRs = own.readsTGSRs,
            .hasTextureStores = own.hasTextureStores};
}

bool fitsInCode(std::uint64_t place, std::uint64_t codeBytes) {
    constexpr auto before = AddressInstruction::immediateOffset;
    // A place names the immediate, while the instruction begins immediateOffset bytes earlier. The
    // first test keeps the subtraction from wrapping, and the second demands that the whole
    // instruction lies in the code, because instructionAt and editInstruction copy it without
    // checking.
    return place >= before && place - before + AddressInstruction::bytes <= codeBytes;
}

/// How a place in code refers to a symbol or to a section.
struct CodeRelocation {
    // With none the entry is skipped. Low and high ask for one half of an address, slot for a
    // place in the global offset table, and whole becomes a branch if the entry is relative to the
    // program counter.
    enum Use : std::uint8_t { none, whole, low, high, slot };
    Use use;
    // A slot of 8 bytes counted in units of 4 that ends up at byte 160 of the table is number 40
    // in code.
    std::uint8_t slotBytes = 0, slotUnit = 1;  ///< code counts slots in such units
};
/// By the type that the compiler gives.
constexpr CodeRelocation codeRelocations[16] = {
    {CodeRelocation::whole},      {CodeRelocation::whole},      {CodeRelocation::whole},
    {CodeRelocation::whole},      {CodeRelocation::whole},      {CodeRelocation::none},
    {CodeRelocation::low},        {CodeRelocation::high},       {CodeRelocation::slot, 8, 4},
    {CodeRelocation::slot, 4, 4}, {CodeRelocation::slot, 2, 2}, {CodeRelocation::slot, 4, 4},
    {CodeRelocation::whole},      {CodeRelocation::whole},      {CodeRelocation::whole},
    {CodeRelocation::whole},
};

ExternalReference::Kind slotKind(std::uint32_t bytes) {
    using Kind = ExternalReference::Kind;
    // Sizes come from codeRelocations, which has slots of 8, 4 and 2 bytes, so whatever is neither
    // 8 nor 4 is 2.
    return bytes == 8 ? Kind::slot8 : bytes == 4 ? Kind::slot4 : Kind::slot2;
}

}  // namespace

/// Each step answers false when the image contradicts itself.
class LinkInfoReader {
public:
    LinkInfoReader(const CorvicDeserializedReply& reply, Device& device, bool isDynamicLibrary,
                   LinkInfo& info)
        : _reply(reply), _device(device), _isDynamicLibrary(isDynamicLibrary), _info(info) {}

    // The order matters. Functions add their bindings to symbols that readSymbols has exported,
    // the thread limit depends on the registers that readFunctions gathers, and publishBindings
    // needs the bindings collected there. After a failure the LinkInfo stays partly filled.
    bool read() {
        _info.programIdentifier = _load.u32(L::programIdentifier);
        if (!readSymbols()) return false;
        readThreadMemory();
        readFunctions();
        readThreadLimit();
        publishBindings();
        if (!readCodeRelocations()) return false;
        if (!(_isDynamicLibrary ? readDataRelocations() : readConstantRelocations())) return false;
        // The size is final only once the code relocations have asked for all slots. Assignment
        // swaps, so whatever part the table had before is given back by the temporary.
        _info.table = GOTRange(_slots.bytes());
        readVisibleFunctions();
        // A library always makes its constant samplers, as it exports them for others; a program
        // does so only if its code asked for a slot of 2 bytes.
        return !(_isDynamicLibrary || _usesSamplerSlots) || allocateConstantSamplers();
    }

private:
    using Kind = ExternalSymbolInfo::Kind;

    bool readSymbols();
    void readThreadMemory();
    void readFunctions();
    void readThreadLimit();
    void publishBindings();
    bool readCodeRelocations();
    void referToSection(const RelocationEntry& entry, CodeRelocation::Use use);
    bool readDataRelocations();
    bool readConstantRelocations();
    bool referFromData(std::uint64_t place, std::uint64_t dataBytes, const RelocationEntry& entry,
                       ExternalReference::Kind kind);
    void addInternal(InternalReference reference);
    void readVisibleFunctions();
    bool allocateConstantSamplers();

    const CorvicDeserializedReply& _reply;
    Device& _device;
    const bool _isDynamicLibrary;
    LinkInfo& _info;

    // These initializers read _reply and each other, so they must stay declared behind it and in
    // this order.
    const MetadataTable _loadRoot = _reply.metadata(SectionGroup::loadMetadata);
    const MetadataTable _load = _loadRoot.table(0);
    const MetadataTable _program = _reply.metadata(SectionGroup::metadata).table(0);
    // Bindings of the program and of every described function that is exported, also of those that
    // do not count towards the binary. Each one gets a symbol name in publishBindings.
    GlobalBindings _published;
    GOTEntryLayout _slots;
    bool _usesSamplerSlots = false;
    // The place in code of the latest internal reference that was kept; empty at first, so that
    // place 0 is not taken for a repetition.
    std::optional<std::uint32_t> _lastPlace;
};

bool LinkInfo::initialize(const CorvicDeserializedReply& reply, Device& device, std::string name,
                          bool isDynamicLibrary) {
    this->name = std::move(name);
    // The reader lives only for this call, but the symbols it makes keep the address of this
    // object as their owner.
    return LinkInfoReader(reply, device, isDynamicLibrary, *this).read();
}

// ---- Symbols

bool LinkInfoReader::readSymbols() {
    const auto range = _reply.linkableSymbols();
    for (std::uint64_t i = 0; i < range.count; ++i) {
        const auto symbol = _reply.symbol(range.first + i);
        if (!symbol) return false;
        const auto group = _reply.groupOfSection(symbol->section);
        // Comparing groups relies on the order of SectionGroup: all up to dataCommon can be placed
        // by PlacedSections, whose array ends there. Symbols elsewhere are passed over without an
        // error.
        if (symbol->name.starts_with("corvic.main") || !group ||
            *group > SectionGroup::dataCommon) {
            continue;
        }
        const auto& section = _reply.section(*group);
        const std::uint64_t start = _reply.sectionOffset(symbol->section);
        // Offsets are kept relative to the section. With a start of 0x100 and a size of 0x40, the
        // value 0x120 becomes 0x20, 0x140 is still accepted as the very end, and 0x150 makes the
        // image invalid.
        if (symbol->value < start || symbol->value - start > section.size) return false;

        ExternalSymbolInfo found{.section = *group, .offset = symbol->value - start};
        found.owner = &_info;
        if (*group == SectionGroup::text) {
            found.needs = ownRequirements(_reply.symbolMetadata(symbol->name));
            found.needs.requiresBuiltinState |= _loadRoot.has(statelessFunctions);
            _info.anyFunctionRequiresBuiltinState |= found.needs.requiresBuiltinState;
        }
        // Exported names go to other binaries. A private constructor is kept apart, and further
        // private names are stored only for applySPIConstantRelocation. If a name comes twice,
        // emplace keeps the first.
        if (!symbol->isPrivate) {
            _info.exportedSymbols.emplace(symbol->name, found);
        } else if (symbol->name == "corvic.global_constructor") {
            _info.globalConstructor = found;
        } else {
            _info._privateSymbols.emplace(symbol->name, found);
        }
    }
    return true;
}

void LinkInfoReader::readThreadMemory() {
    // For a library this stays 0: it has only module data, which are read below.
    if (!_isDynamicLibrary) _info.mainDataBytes = _load.u32(L::mainDataBytes);
    if (!_load.has(L::moduleData)) return;
    _info.moduleDataBytes = _load.u32(L::moduleDataBytes);
    _info.moduleDataAlignment = _load.u32(L::moduleDataAlignment);
    // Field 0 of each entry is the name and field 1 the offset in the module data. A symbol that
    // readSymbols has already exported under that name is kept.
    for (const auto symbol : _load.vector<MetadataTable>(L::moduleData)) {
        _info.exportedSymbols.emplace(
            symbol.string(0),
            ExternalSymbolInfo{.kind = Kind::moduleData, .offset = symbol.u32(1), .owner = &_info});
    }
}

void LinkInfoReader::readFunctions() {
    if (!_isDynamicLibrary) {
        // A program starts with its own bindings in both sets, a library with none. The needs are
        // assigned here, so this has to come before the loop merges those of the functions.
        _published = _info.bindings = globalBindings(_program);
        _info.needs = programFlags(_reply.metadata(SectionGroup::metadata));
    }
    for (const auto& [name, place] : _reply.describedSymbols()) {
        const auto metadata = _reply.symbolMetadata(name);
        const auto function = metadata.table(ownNeeds);
        const bool counts = function.flag(P::countsForBinary);
        // This stands before the search for the symbol, so that private functions also count with
        // their registers and memory. Their bindings, however, are left out, since the loop goes
        // on to the next function.
        if (counts) _info.needs |= ownRequirements(metadata);

        const auto symbol = _info.exportedSymbols.find(name);
        if (symbol == _info.exportedSymbols.end()) continue;
        const auto bindings = globalBindings(function);
        // The symbol keeps its function's bindings for whoever links to it, even if the function
        // does not count towards the binary.
        symbol->second.bindings |= bindings;
        _published |= bindings;
        if (counts) _info.bindings |= bindings;
    }
}

void LinkInfoReader::readThreadLimit() {
    if (!_isDynamicLibrary) return;
    const auto declared = _load.u32(L::maximumThreads);
    // A declared limit goes first. If it is 0, one is worked out from the temporary registers
    // gathered so far, so this must run after readFunctions. Programs keep 0, which means no limit
    // of their own.
    _info.maximumThreads = declared ? declared : threadLimit(_info.needs.temporaryRegisters);
}

/// Linked code finds the entries of the table of global bindings by such names.
void LinkInfoReader::publishBindings() {
    const auto publish = [&](std::string name, const GlobalBindings& binding) {
        const ExternalSymbolInfo symbol{.kind = Kind::binding, .owner = &_info};
        // If the name exists already, emplace returns the present entry, whose kind and place stay
        // as they are while the binding is merged into it.
        _info.exportedSymbols.emplace(std::move(name), symbol).first->second.bindings |= binding;
    };
    const auto publishEach = [&](std::string_view prefix, SlotMask slots, auto binding) {
        slots.each([&](std::uint32_t slot) {
            publish(std::string(prefix) + std::to_string(slot), binding(slot));
        });
    };
    // A mask of 5 publishes the names ending in 0 and 2, with the buffer bits 1 and 4. The 64-bit
    // masks are wrapped as the first word of a SlotMask, so that one helper serves all four sorts.
    publishEach("corvic.global_buffer_pointers.", {{_published.buffers}},
                [](std::uint32_t slot) { return GlobalBindings{.buffers = 1ull << slot}; });
    publishEach("corvic.global_texture.", _published.textures, [](std::uint32_t slot) {
        GlobalBindings binding;
        binding.textures.add(slot);
        return binding;
    });
    publishEach("corvic.global_sampler.", {{_published.samplers}},
                [](std::uint32_t slot) { return GlobalBindings{.samplers = 1ull << slot}; });
    publishEach(
        "corvic.local_buffer_pointers.", {{_published.threadgroupBuffers}},
        [](std::uint32_t slot) { return GlobalBindings{.threadgroupBuffers = 1ull << slot}; });
    // Published in every case and with no binding, since it names no single slot.
    publish("corvic.global_sampler_unique_id_table", {});
}

// ---- References

bool LinkInfoReader::readCodeRelocations() {
    const auto& code = _reply.section(SectionGroup::text);
    for (const auto& entry : code.relocations) {
        // The type indexes a table of sixteen entries, so it must be below 16.
        const auto& [use, slotBytes, slotUnit] =
            codeRelocations[entry.get<RelocationEntry::Type>()];
        if (use == CodeRelocation::none) continue;
        const auto place = std::uint32_t(entry.get<RelocationEntry::Address>());
        // Must come before any use of the place, because addInternal reads the instruction there
        // without a check of its own.
        if (!fitsInCode(place, code.bytes.size())) return false;
        if (!entry.get<RelocationEntry::TargetIsSymbol>()) {
            referToSection(entry, use);
            continue;
        }
        const auto symbol = _reply.symbol(entry.get<RelocationEntry::Target>());
        if (!symbol) return false;
        // Low is the starting point. It stays for the lower half, and for a whole address that is
        // not relative to the program counter.
        ExternalReference reference{ExternalReference::Kind::low, std::string(symbol->name), place};
        if (use == CodeRelocation::high) {
            reference.kind = ExternalReference::Kind::high;
        } else if (use == CodeRelocation::whole && entry.get<RelocationEntry::PCRelative>()) {
            reference.kind = ExternalReference::Kind::branch;
        } else if (use == CodeRelocation::slot) {
            // One use of a slot becomes two references: an internal one that puts the slot's
            // number into the code, and an external one that fills the slot with the symbol. The
            // external place therefore changes from code to table. Its kind follows the size that
            // the first use of the symbol has fixed, not the size asked for here.
            const auto slot = _slots.insert(symbol->name, slotBytes);
            reference.kind = slotKind(slot.bytes);
            reference.place = slot.place;
            _usesSamplerSlots |= slotBytes == 2;
            addInternal({.kind = InternalReference::Kind::slot,
                         .place = place,
                         .slot = reference.place,
                         .slotUnit = slotUnit});
        }
        _info.externalReferences.push_back(std::move(reference));
    }
    return true;
}

void LinkInfoReader::referToSection(const RelocationEntry& entry, CodeRelocation::Use use) {
    using Kind = InternalReference::Kind;
    const auto group = _reply.groupOfSection(std::uint8_t(entry.get<RelocationEntry::Target>()));
    if (!group || *group > SectionGroup::dataCommon || use == CodeRelocation::slot) return;
    const bool inCode = *group == SectionGroup::text;
    // A whole reference is followed only within the code; into other sections just the separate
    // halves are.
    if (use == CodeRelocation::whole && !inCode) return;
    // For the high half, a target in code gets the upper half of the base added to its immediate.
    // For other sections the immediate is an offset to the full base, and the upper half of that
    // sum is kept.
    addInternal({.kind = use != CodeRelocation::high ? Kind::low
                         : inCode                    ? Kind::upperHalf
                                                     : Kind::high,
                 .section = *group,
                 .place = std::uint32_t(entry.get<RelocationEntry::Address>())});
}

/// Of a library.
bool LinkInfoReader::readDataRelocations() {
    const auto& data = _reply.section(SectionGroup::data);
    for (const auto& entry : data.relocations) {
        const auto type = entry.get<RelocationEntry::Type>();
        const bool isSymbol = entry.get<RelocationEntry::TargetIsSymbol>();
        const auto target = std::uint8_t(entry.get<RelocationEntry::Target>());
        // The condition means different things for the two targets. Symbols are skipped for types
        // 6 to 11, which in code stand for halves and table slots; sections are skipped unless
        // they are the code. An unknown section gives an empty group, which also differs from text
        // and is skipped.
        if (isSymbol ? type >= 6 && type <= 11
                     : _reply.groupOfSection(target) != SectionGroup::text) {
            continue;
        }
        const auto kind =
            type == 5 ? ExternalReference::Kind::offset : ExternalReference::Kind::pointer;
        if (!referFromData(entry.get<RelocationEntry::Address>(), data.bytes.size(), entry, kind)) {
            return false;
        }
    }
    return true;
}

/// The constants of a program lie in its metadata, and so does what they refer to.
bool LinkInfoReader::readConstantRelocations() {
    const auto constants = _program.vector<std::uint8_t>(P::constants);
    for (const auto& entry : _reply.section(SectionGroup::metadata).relocations) {
        // Addresses count from the start of the metadata, while places count from the start of the
        // constants. An address before the constants wraps to a huge place, which referFromData
        // refuses, and the reading fails.
        const auto place = entry.get<RelocationEntry::Address>() - constants.position();
        if (!referFromData(place, constants.size(), entry, ExternalReference::Kind::pointer)) {
            return false;
        }
    }
    return true;
}

bool LinkInfoReader::referFromData(std::uint64_t place, std::uint64_t dataBytes,
                                   const RelocationEntry& entry, ExternalReference::Kind kind) {
    constexpr std::uint64_t pointerBytes = 8;
    // The size is tested first so that the subtraction cannot wrap. In 16 bytes of data, place 8
    // is the last that holds a whole pointer.
    if (dataBytes < pointerBytes || place > dataBytes - pointerBytes) return false;
    if (entry.get<RelocationEntry::TargetIsSymbol>()) {
        const auto symbol = _reply.symbol(entry.get<RelocationEntry::Target>());
        if (!symbol) return false;
        _info.externalReferences.push_back({kind, std::string(symbol->name), std::uint32_t(place)});
    } else {
        // The section stays at its default, so the address of the code is what gets added later.
        // Rounding down, say from 12 to 8, cannot leave the data that were checked above.
        addInternal({.kind = InternalReference::Kind::pointer,
                     .place = std::uint32_t(place / pointerBytes * pointerBytes)});
    }
    return true;
}

/// Of several references at one place in code the first counts.
void LinkInfoReader::addInternal(InternalReference reference) {
    if (reference.kind != InternalReference::Kind::pointer) {
        // Only the place kept last is compared, so repetitions are found when they follow each
        // other directly. A second one would have its relocation applied on top of the first.
        if (_lastPlace == reference.place) return;
        _lastPlace = reference.place;
        const auto code = _reply.section(SectionGroup::text).bytes;
        // The image still has the compiler's own immediate here. It is saved because
        // applyInternalRelocations must restore it in copied code before relocating again.
        reference.before = instructionAt(code.data(), reference.place).immediate();
    }
    _info._internalReferences.push_back(reference);
}

// ---- What functions need that are called through pointers, and constant samplers

void LinkInfoReader::readVisibleFunctions() {
    // Both lists name their functions in field 0. Needs go to the set that the caller chooses, but
    // bindings always to those of the whole binary, since the linked code can reach them either
    // way.
    const auto read = [&](const MetadataTable& function, Requirements& needs) {
        const auto metadata = _reply.symbolMetadata(function.string(0));
        needs |= visibleRequirements(metadata);
        _info.bindings |= globalBindings(metadata.table(ownNeeds));
    };
    for (const auto function : _load.vector<MetadataTable>(L::visibleFunctions)) {
        read(function, _info.needs);
    }
    const auto stateless = _loadRoot.table(statelessFunctions).vector<MetadataTable>(0);
    for (const auto function : stateless) read(function, _info.statelessFunctionNeeds);
    // A single function in the list is enough to require the builtin state, whatever its own flag
    // says.
    _info.statelessFunctionNeeds.requiresBuiltinState |= !stateless.empty();
}

bool LinkInfoReader::allocateConstantSamplers() {
    for (const auto constant : _load.vector<MetadataTable>(L::constantSamplers)) {
        auto sampler =
            _device.samplers->allocateBindlessConstantSampler(SamplerDescriptor(constant));
        // Samplers made before a failure stay in the LinkInfo and go with it.
        if (!sampler) return false;
        // The offset here is no place in a section but the sampler's identifier, the number that
        // code looks for in a slot of 2 bytes.
        const ExternalSymbolInfo symbol{
            .kind = Kind::sampler, .offset = sampler->uniqueIdentifier(), .owner = &_info};
        const auto hash = (unsigned long long)constant.u64(12);
        const auto second = (unsigned long long)constant.u64(14);
        // The longer of the two names has 32 characters of prefix, two numbers of 16 digits and a
        // line between them: 65, or 66 with the closing zero.
        char name[80];
        std::snprintf(name, sizeof name, "_zarn_const_ss.%016llx", hash);
        _info.exportedSymbols.emplace(name, symbol);
        std::snprintf(name, sizeof name, "corvic.const_sampler_heap_index_%016llx_%016llx", hash,
                      second);
        // The same sampler is exported under two names, the first with one number of its
        // description and this one with both.
        _info.exportedSymbols.emplace(name, symbol);
        // The symbols hold only the identifier, so this reference keeps the sampler alive as long
        // as the binary. It is moved last because the identifier had to be read from it first.
        _info._constantSamplers.push_back(std::move(sampler));
    }
    return true;
}

}  // namespace Zarn::DynamicLoader
