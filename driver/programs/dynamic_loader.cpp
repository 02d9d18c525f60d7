/*
 * Links the modules of a pipeline to each other. References are resolved by name against what the
 * modules export, then registers, spill memory, thread memory and bindings are summed up in the
 * runtime state. Only then are modules placed, addresses written into their code and data, and the
 * tables built that running code looks into. The order in load() matters: offsets of bindings
 * depend on the complete sum, and addresses are final only after placing. A failure is found
 * before anything is placed, though the state may have changed by then.
 */
#include "driver/programs/dynamic_loader.h"

#include <algorithm>
#include <bit>
#include <string_view>
#include <unordered_map>
#include <utility>

#include "driver/common/bits.h"
#include "driver/device/device.h"
#include "driver/programs/dynamic_library.h"
#include "driver/programs/program_metadata.h"
#include "driver/programs/program_variant.h"
#include "platform/gantrel/resource.h"

namespace Zarn::DynamicLoader {
namespace {

// The lower limit on temporaries applies as soon as a module refers to a symbol. Modules without
// references are held to mostTemporariesOfThread alone.
constexpr std::uint32_t mostTemporariesOfCallers = 128, mostInterfaceRegisters = 3;
constexpr auto tooManyRegisters = "Exceeds maximum temporary register allocation";

// Gives the index of a slot in a table without gaps: with slots 1, 4 and 6 in use, slot 6 has two
// below it and takes entry 2.
unsigned countBelow(const SlotMask& slots, std::uint32_t limit) {
    unsigned count = 0;
    slots.each([&](std::uint32_t slot) { count += slot < limit; });
    return count;
}

/// Where linked code finds the resources of a command: addresses of buffers at their numbers; then,
/// without gaps, textures, identifiers of samplers, and threadgroup buffers of four bytes each. The
/// sampler states themselves are in registers. Differences wrap in 32 bits.
std::uint32_t bindingOffset(const GlobalBindings& binding,
                            const RuntimeState::GlobalBindingTableLayout& layout) {
    constexpr std::uint32_t entryBytes = 8, threadgroupBufferBytes = 4;
    const auto& used = layout.bindings;
    const auto firstSampler = layout.samplerStateRegistersCount;
    // Buffers keep their gaps, so their part reaches up to the highest number in use. A mask of
    // 0b101 has a bit width of 3, so textures start at byte 24, and with two textures the samplers
    // start at 40.
    const auto textures = entryBytes * std::uint32_t(std::bit_width(used.buffers));
    const auto samplers = textures + entryBytes * used.textures.count();
    const auto threadgroupBuffers =
        samplers + entryBytes * std::uint32_t(std::popcount(used.samplers));

    // `bit` must have a single bit set, so that subtracting one leaves the bits under it. For bit
    // 0b1000 and mask 0b1011 that keeps 0b0011, which counts 2.
    const auto below = [](std::uint64_t bit, std::uint64_t mask) {
        return std::uint32_t(std::popcount(mask & (bit - 1)));
    };
    // The first kind that is present decides, so a binding should name one resource. Buffer 3 lies
    // at byte 24 whether or not buffers 0 to 2 are used.
    if (binding.buffers) return entryBytes * std::uint32_t(std::countr_zero(binding.buffers));
    if (binding.textures.any()) {
        std::uint32_t slot = 0;
        binding.textures.each([&](std::uint32_t only) { slot = only; });
        return textures + entryBytes * countBelow(used.textures, slot);
    }
    // This is a number of a register, not an offset in bytes: if sampler registers start at 4 and
    // two used samplers lie below, the result is 6.
    if (binding.samplers) return firstSampler + below(binding.samplers, used.samplers);
    if (binding.threadgroupBuffers) {
        return threadgroupBuffers +
               threadgroupBufferBytes * below(binding.threadgroupBuffers, used.threadgroupBuffers);
    }
    // A binding that names nothing stands for the base of the sampler identifiers. Adding eight
    // times a sampler's register number gives its entry: with identifiers at byte 40 and registers
    // from 4, the base is 8, and register 6 leads to 8 + 48 = 56, the third entry. The base may
    // wrap below zero, and the addition wraps it back.
    return samplers - entryBytes * firstSampler;
}

class Link {
public:
    Link(std::span<const ModuleInfo> modules, RuntimeState& state, const LinkOptions& options)
        : _wanted(modules), _state(state), _options(options) {
        // Sections are copied because placing replaces them. The callbacks stay behind in
        // `_wanted`, so the caller's modules must outlive this object, as must the state and the
        // options.
        _modules.reserve(modules.size());
        for (const auto& module : modules) {
            _modules.push_back({module.linkInfo, module.sections, module.isPreloaded});
        }
    }

    /// Empty when every symbol was found and nothing exceeds the limits.
    std::string findAndSumUp() {
        layThreadMemoryOut();
        if (!resolve()) return createErrorString();
        return sumUp();
    }

    void place();
    void patch() const;
    void makeTables(Device& device);

private:
    struct Definition {
        const ExternalSymbolInfo* symbol = nullptr;
        std::size_t module = 0;
        explicit operator bool() const { return symbol != nullptr; }
    };

    void layThreadMemoryOut();
    void collectSymbols();
    bool resolve();
    Definition lookUp(std::string_view name) const;
    std::string createErrorString() const;
    std::string sumUp();
    void addModule(const LinkInfo& info, Requirements& needs);
    void multiplyByDepth(const Requirements& needs);
    /// What a reference makes of a place in code or data.
    struct LinkedWord {
        std::uint8_t* place;
        std::size_t bytes;
        std::uint64_t content;
    };
    LinkedWord wordOf(const ModuleInfo& module, const ExternalReference& reference,
                      const Definition& definition) const;
    bool isLinked(std::size_t module) const;
    void fillSlots(std::uint8_t* table) const;
    std::uint64_t offsetOf(const Definition& definition) const;
    std::uint64_t valueOf(const Definition& definition) const;

    const std::span<const ModuleInfo> _wanted;
    std::vector<ModuleInfo> _modules;  ///< the same, in their places
    RuntimeState& _state;
    const LinkOptions& _options;
    std::vector<std::uint64_t> _dataOffsets;  ///< of each module, in the memory of a thread
    std::unordered_map<std::string_view, Definition> _symbols;  ///< of all modules
    std::vector<std::vector<Definition>> _definitions;  ///< for each reference of each module
};

// Data of the modules lies one after the other, each at its own alignment, while of the main data
// only the largest counts. Modules of 20 bytes aligned to 4 and 8 bytes aligned to 16 get offsets
// 0 and 32 and end at 40, which is rounded up to 48.
void Link::layThreadMemoryOut() {
    constexpr std::uint64_t threadMemoryAlignment = 16;
    std::uint64_t end = 0, mainDataBytes = 0;
    _state.globalConstructorCount = 0;
    for (const auto& module : _modules) {
        const auto& info = *module.linkInfo;
        end = roundUp(end, info.moduleDataAlignment);
        // Modules without data get an offset too, so that the index stays that of the module.
        _dataOffsets.push_back(end);
        end += info.moduleDataBytes;
        mainDataBytes = std::max<std::uint64_t>(mainDataBytes, info.mainDataBytes);
        // Counts the modules that have data, with or without a constructor. makeTables() sizes its
        // list by this.
        _state.globalConstructorCount += info.moduleDataBytes != 0;
    }
    _state.tlsAllocSize = roundUp(std::max(end, mainDataBytes), threadMemoryAlignment);
    _state.totalTLSSize = _state.tlsAllocSize + _options.programTLSBytes;
}

// ---- Symbols

void Link::collectSymbols() {
    const auto refersToNobody = [](const ModuleInfo& module) {
        return module.linkInfo->externalReferences.empty();
    };
    // Without references nothing is ever looked up, so the map is not worth building.
    if (std::all_of(_modules.begin(), _modules.end(), refersToNobody)) return;
    for (std::size_t i = 0; i < _modules.size(); ++i) {
        // Of two with one name the first stays.
        for (const auto& [name, symbol] : _modules[i].linkInfo->exportedSymbols) {
            // The definitions point into the link information of the modules, which has to stay
            // alive during the link.
            _symbols.try_emplace(name, Definition{&symbol, i});
        }
    }
}

bool Link::resolve() {
    collectSymbols();
    for (const auto& module : _modules) {
        // Each module gets a list, even an empty one, so `_definitions[i][j]` belongs to reference
        // j of module i.
        auto& definitions = _definitions.emplace_back();
        for (const auto& reference : module.linkInfo->externalReferences) {
            // It may want the entry that a function has in tables of functions.
            const std::string_view name = reference.symbol;
            // A name without the suffix is kept whole, and "blur.TLQ_VISIBLE_FN_REF" is looked up
            // as "blur".
            const auto definition = lookUp(name.substr(0, name.find(".TLQ_VISIBLE_FN_REF")));
            // Stopping here leaves the definitions incomplete, so none of the later steps may run.
            if (!definition) return false;
            definitions.push_back(definition);
        }
    }
    return true;
}

Link::Definition Link::lookUp(std::string_view name) const {
    const auto found = _symbols.find(name);
    return found == _symbols.end() ? Definition{} : found->second;
}

std::string Link::createErrorString() const {
    std::string text = "Undefined symbols:\n";
    for (const auto& module : _modules) {
        for (const auto& reference : module.linkInfo->externalReferences) {
            if (lookUp(reference.symbol)) continue;
            text += "  " + reference.symbol + ", referenced from: " + module.linkInfo->name + '\n';
        }
    }
    return text;
}

// ---- Requirements

/// Indirect commands hand the application's buffers to linked functions, and nothing else.
bool bindsMoreThanBuffers(const GlobalBindings& bindings) {
    return bindings.textures.any() || bindings.samplers != 0 || bindings.threadgroupBuffers != 0;
}

// Starts from what the state holds for the program and merges in the needs of each symbol and
// module. The result is the text of an error, or empty when all limits are kept.
std::string Link::sumUp() {
    GlobalBindings called;
    Requirements needs{.temporaryRegisters = _state.maxTemporaryRegisterCount,
                       .interfaceRegisters = _state.maxIPRPerFunctionBytes,
                       .spillBytes = _state.maxSpillPerFunctionBytes};
    // Starts at the greatest value, as addModule() only ever lowers it.
    _state.maxTPTGFromDylibs = mostThreadsOfThreadgroup;
    _state.gotSize = 0;
    for (std::size_t i = 0; i < _modules.size(); ++i) {
        for (const auto& [symbol, module] : _definitions[i]) {
            // The sum carries over from the state and from earlier modules, so the check below
            // sees more than this one symbol.
            needs |= symbol->needs;
            // Who calls nobody may have more.
            if (needs.temporaryRegisters > mostTemporariesOfCallers) return tooManyRegisters;
            // Every binding has to be in the layout before bindingOffset() is asked for any: one
            // more texture moves all sampler identifiers by eight bytes.
            _state.globalBindingTableLayout.bindings |= symbol->bindings;
            // Code refers to what it binds, too, whether anybody calls it or not.
            if (symbol->kind == ExternalSymbolInfo::Kind::address) called |= symbol->bindings;
            if (_options.filter) _options.filter->add(*symbol->owner);
        }
        addModule(*_modules[i].linkInfo, needs);
        // What a preloaded module binds counts against indirect commands only through its
        // functions that others refer to.
        if (!_modules[i].isPreloaded) called |= _modules[i].linkInfo->bindings;
    }
    if (needs.temporaryRegisters > mostTemporariesOfThread) return tooManyRegisters;
    multiplyByDepth(needs);
    // This holds the product with the call depth, so it can be checked only now. One register at a
    // depth of 4, with a base of 0, makes 4 and exceeds the limit of 3.
    if (_state.totalIPRBufferBytes > mostInterfaceRegisters) {
        return "Exceeds maximum interface register allocation";
    }
    return _options.forIndirectCommandBuffers && bindsMoreThanBuffers(called)
               ? "Linked function cannot be used with indirect command buffers"
               : "";
}

void Link::addModule(const LinkInfo& info, Requirements& needs) {
    // Functions that stand in for pipeline state are never on top of a deep stack.
    auto stateless = info.statelessFunctionNeeds;
    _state.maxSpillPerStatelessPSOFunctionBytes =
        std::max(_state.maxSpillPerStatelessPSOFunctionBytes, stateless.spillBytes);
    // Cleared before merging, or multiplyByDepth() would multiply this spill by the depth of the
    // stack.
    stateless.spillBytes = 0;
    needs |= info.needs;
    needs |= stateless;
    if (const auto& constructor = info.globalConstructor) {
        // Of a constructor's needs only registers and spill memory are merged.
        needs |= {.temporaryRegisters = constructor->needs.temporaryRegisters,
                  .spillBytes = constructor->needs.spillBytes};
    }
    _state.globalBindingTableLayout.bindings |= info.bindings;
    // Zero means that the module sets no limit. Taking it into the minimum would leave no threads
    // at all.
    if (info.maximumThreads) {
        _state.maxTPTGFromDylibs = std::min(_state.maxTPTGFromDylibs, info.maximumThreads);
    }
    if (info.table.bytes() || info.anyFunctionRequiresBuiltinState) {
        // The modules share one table, which must reach to the furthest end of their parts.
        _state.gotSize = std::max(_state.gotSize, info.table.end());
    }
}

void Link::multiplyByDepth(const Requirements& needs) {
    // Held in 64 bits so that the products below do not wrap in 32.
    const std::uint64_t depth = _state.maxCallStackDepth;
    _state.maxTemporaryRegisterCount = needs.temporaryRegisters;
    _state.maxSpillPerFunctionBytes = needs.spillBytes;
    // Ordinary spill memory is needed once per level of the stack, that of stateless functions
    // once. At a depth of 4, 100 bytes per function and 600 for a stateless one give max(400, 600)
    // = 600 on top of the base.
    _state.totalSpillBufferBytes =
        _state.baseSpillBufferBytes +
        std::max<std::uint64_t>(depth * needs.spillBytes,
                                _state.maxSpillPerStatelessPSOFunctionBytes);
    _state.maxIPRPerFunctionBytes = needs.interfaceRegisters;
    _state.totalIPRBufferBytes = _state.baseIPRBufferBytes + depth * needs.interfaceRegisters;
    // These two add to what is already there instead of starting from a base, so the state must
    // come in with the program's own share alone.
    _state.maxLMSpillSize += depth * needs.lmSpillBytes;
    _state.maxSGPRLMSize += depth * needs.sgprLMBytes;
    _state.hasSideEffects |= needs.hasSideEffects;
    _state.readsTGSRs |= needs.readsTGSRs;
    _state.requiresBuiltinState |= needs.requiresBuiltinState;
    _state.hasTextureStores |= needs.hasTextureStores;
}

// ---- Addresses

/// New sections lie elsewhere, which others that are shared may have to know.
void Link::place() {
    // A callback may answer with a copy that other pipelines use as well. Such a copy is never
    // patched, so it will do only if it already holds the right addresses.
    for (std::size_t i = 0; i < _modules.size(); ++i) {
        if (_wanted[i].place) _wanted[i].place(_modules[i]);
    }
    // Replacing one module can spoil another: if shared A refers to B and B moves, A no longer
    // matches and is replaced in the next round. The loop ends when every shared module matches,
    // so a callback asked again must in the end give a copy that matches or is not shared.
    for (bool isChanged = true; std::exchange(isChanged, false);) {
        for (std::size_t i = 0; i < _modules.size(); ++i) {
            if (!_modules[i].isShared || isLinked(i)) continue;
            // A module becomes shared only through its callback, so there is one to call here.
            _wanted[i].place(_modules[i]);
            isChanged = true;
        }
    }
}

// Tells whether the memory already holds what patch() would write. References in tables do not
// count, since they lie in the pipeline's own table and not in the module.
bool Link::isLinked(std::size_t module) const {
    const auto& references = _modules[module].linkInfo->externalReferences;
    for (std::size_t i = 0; i < references.size(); ++i) {
        if (references[i].isInTable()) continue;
        const auto word = wordOf(_modules[module], references[i], _definitions[module][i]);
        if (std::memcmp(word.place, &word.content, word.bytes) != 0) return false;
    }
    return true;
}

void Link::patch() const {
    for (std::size_t i = 0; i < _modules.size(); ++i) {
        const auto& module = _modules[i];
        // Others may be running this copy, and place() has made sure that its words are right.
        if (module.isShared) continue;
        const auto& references = module.linkInfo->externalReferences;
        for (std::size_t j = 0; j < references.size(); ++j) {
            if (references[j].isInTable()) continue;
            const auto word = wordOf(module, references[j], _definitions[i][j]);
            std::memcpy(word.place, &word.content, word.bytes);
        }
    }
}

// Works out where a reference lies and what belongs there. isLinked() compares with it and patch()
// writes it, so the two cannot disagree. The sections must have been placed.
Link::LinkedWord Link::wordOf(const ModuleInfo& module, const ExternalReference& reference,
                              const Definition& definition) const {
    using Kind = ExternalReference::Kind;
    using Instruction = AddressInstruction;
    const auto value = valueOf(definition);
    // Data takes all 64 bits, either the full value or only the offset within the section or
    // table.
    if (reference.kind == Kind::pointer || reference.kind == Kind::offset) {
        return {module.sections[SectionGroup::data].cpuAddress + reference.place, sizeof value,
                reference.kind == Kind::pointer ? value : offsetOf(definition)};
    }
    auto* const code = module.sections[SectionGroup::text].cpuAddress;
    auto instruction = instructionAt(code, reference.place);
    if (reference.kind == Kind::branch) {
        instruction.set<Instruction::Target>(value).set<Instruction::IsAbsolute>();
    } else {
        // An address is split over two instructions: of 0x1234567890 the low one gets 0x34567890
        // and the other 0x12.
        instruction.setImmediate(std::uint32_t(reference.kind == Kind::low ? value : value >> 32));
    }
    // The reference points at the immediate, so the instruction begins that much earlier. It is
    // replaced as a whole.
    return {code + reference.place - Instruction::immediateOffset, Instruction::bytes,
            instruction.raw()};
}

// Where a binding lies depends on everything the pipeline binds, so it is computed from the
// finished layout instead of being taken from the symbol.
std::uint64_t Link::offsetOf(const Definition& definition) const {
    const auto& symbol = *definition.symbol;
    return symbol.kind == ExternalSymbolInfo::Kind::binding
               ? bindingOffset(symbol.bindings, _state.globalBindingTableLayout)
               : symbol.offset;
}

std::uint64_t Link::valueOf(const Definition& definition) const {
    using Kind = ExternalSymbolInfo::Kind;
    const auto& [symbol, module] = definition;
    const auto offset = offsetOf(definition);
    // Right only once the defining module has its final sections, hence after placing.
    if (symbol->kind == Kind::address) {
        return _modules[module].sections[symbol->section].gpuAddress + offset;
    }
    // Code counts from the end of a thread's memory.
    if (symbol->kind == Kind::moduleData) {
        // The result is negative and wraps in 64 bits. Offset 4 in a module at 32, with 64 bytes
        // in total, gives -28.
        return offset + _dataOffsets[module] - _state.totalTLSSize;
    }
    return offset;
}

// ---- Tables

/// That of an earlier link if it holds the same: what looks into it need not be sent again then.
std::shared_ptr<const HeapBuffer> tableWith(const std::vector<std::uint8_t>& content, Heap& heap,
                                            const LastLinked<HeapBuffer>& last) {
    for (std::size_t tried = 0; auto table = last.next(tried);) {
        // Sizes are compared first, so that the bytes compared lie within both.
        if (table->size() == content.size() &&
            std::memcmp(table->cpuAddress(), content.data(), content.size()) == 0) {
            return table;
        }
    }
    const auto table = std::make_shared<const HeapBuffer>(heap, content.size());
    // The table is filled before it is remembered. After that later links may share it, and
    // nothing here writes to it again.
    std::ranges::copy(content, table->cpuAddress());
    last.add(table);
    return table;
}

void Link::makeTables(Device& device) {
    auto& heap =
        _options.forIndirectCommandBuffers ? device.heaps->indirectGeneric : device.heaps->generic;
    // The first module remembers the tables of earlier links, so there must be at least one
    // module.
    const auto& program = *_modules[0].linkInfo;
    const auto* builtin = _state.requiresBuiltinState ? _options.builtinState : nullptr;
    // The built-in state lies at the start of the same table, so the larger of the two sizes is
    // enough. Slots are filled in after it.
    std::vector<std::uint8_t> table(
        std::max<std::uint64_t>(_state.gotSize, builtin ? sizeof *builtin : 0));
    if (builtin) std::memcpy(table.data(), builtin, sizeof *builtin);
    fillSlots(table.data());
    // An empty table is not allocated, and the state gets null instead.
    _state.got = table.empty() ? nullptr : tableWith(table, heap, program.lastTable);

    // The list begins with the size of a thread's memory in units of four bytes, so 48 bytes
    // become 12. The constructors follow in the order of the modules.
    std::vector<std::uint64_t> words{_state.tlsAllocSize / 4};
    for (const auto& module : _modules) {
        if (const auto& constructor = module.linkInfo->globalConstructor) {
            words.push_back(module.sections[constructor->section].gpuAddress + constructor->offset);
        }
    }
    _state.globalConstructors = nullptr;
    // Only the size is in the list and no module has data, so there is nothing to set up.
    if (words.size() == 1 && _state.globalConstructorCount == 0) return;
    // Zeros end the list.
    words.resize(std::max<std::size_t>(words.size(), _state.globalConstructorCount + 1) + 1);
    std::vector<std::uint8_t> list(words.size() * sizeof words[0]);
    std::memcpy(list.data(), words.data(), list.size());
    _state.globalConstructors = tableWith(list, heap, program.lastConstructors);
}

// Writes each module's slots into its own part of the common table, which addModule() has made
// large enough. Here only references in tables count, the very ones that patch() leaves out.
void Link::fillSlots(std::uint8_t* table) const {
    using Kind = ExternalReference::Kind;
    for (std::size_t i = 0; i < _modules.size(); ++i) {
        const auto& info = *_modules[i].linkInfo;
        for (std::size_t j = 0; j < info.externalReferences.size(); ++j) {
            const auto& reference = info.externalReferences[j];
            if (!reference.isInTable()) continue;
            const bool isNumber = reference.kind == Kind::slot2;
            const auto& definition = _definitions[i][j];
            // The two-byte slot takes the plain offset, the wider ones the full value.
            const auto content = isNumber ? offsetOf(definition) : valueOf(definition);
            const std::size_t bytes = isNumber ? 2 : reference.kind == Kind::slot4 ? 4 : 8;
            // Copies the first bytes of the word, which are the low ones on a little-endian
            // processor. Higher bits are dropped, so the number in a two-byte slot must be below
            // 65536.
            std::memcpy(table + info.table.base() + reference.place, &content, bytes);
        }
    }
}

}  // namespace

// On failure no callback has been called and no module written to. The text of the error goes to
// `error` if the caller passed one.
bool load(Device& device, std::span<const ModuleInfo> modules, RuntimeState& state,
          const LinkOptions& options, std::string* error) {
    Link link(modules, state, options);
    if (auto failure = link.findAndSumUp(); !failure.empty()) {
        if (error) *error = std::move(failure);
        return false;
    }
    link.place();
    link.patch();
    link.makeTables(device);
    return true;
}

// Writes into the module's sections, so the copy must belong to one pipeline. Relocations of other
// types than these two are passed over.
void applySPIRelocations(const ModuleInfo& module, const TLQRelocations& relocations) {
    for (const auto& relocation : relocations) {
        if (const auto* buffer = dynamic_cast<TLQBufferRelocation*>(relocation.get())) {
            // With nothing bound the symbol keeps what the library has in its place.
            if (!buffer->buffer) continue;
            // A buffer at 0x4000 with an offset of 0x40 binds the symbol to 0x4040.
            module.linkInfo->applySPIRelocation(
                buffer->symbolName, buffer->buffer->gpuAddress() + buffer->offset, module.sections);
        } else if (const auto* constant = dynamic_cast<TLQConstantRelocation*>(relocation.get())) {
            if (!constant->data) continue;
            module.linkInfo->applySPIConstantRelocation(constant->symbolName,
                                                        constant->data->span(), module.sections);
        }
    }
}

// Keeps the libraries from which a link took at least one symbol, in the order given. It is of use
// only after load() has run with this filter among its options.
std::vector<Ref<_TLQDynamicLibrary>> DynamicLibraryFilter::newFilteredLinkedDynamicLibraries(
    const std::vector<Ref<_TLQDynamicLibrary>>& libraries) const {
    std::vector<Ref<_TLQDynamicLibrary>> used;
    std::copy_if(libraries.begin(), libraries.end(), std::back_inserter(used),
                 [&](const auto& library) {
                     const auto ours = platform::cast<ZarnFenworFamilyDynamicLibrary>(library);
                     // Libraries are told apart by the address of their link information, so two
                     // with the same name are not confused. Objects of another class are dropped.
                     return ours && _used.count(&ours->impl().linkInfo()) != 0;
                 });
    return used;
}

}  // namespace Zarn::DynamicLoader
