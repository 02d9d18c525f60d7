/*
 * Takes apart the metadata in a compiler's reply and decides whether the program fits the stage it
 * is meant for. `ProgramTables` locates the tables, the entry and the constant phase and sets
 * `isWhole`. `ProgramBindingsAndDMAList::read` works on these tables: it collects the bindings,
 * checks them against the stage, measures the areas and tests the load operations, and gives
 * nothing on a mismatch. The rest derives memory writes, places of visible functions and
 * statistics from metadata.
 */
#include "driver/programs/program_metadata.h"

#include <algorithm>
#include <bit>

#include "driver/common/bits.h"
#include "driver/compiler/compiler_reply.h"
#include "driver/hardware/binding_word.h"
#include "driver/programs/argument_uses.h"
#include "driver/submission/data_buffers.h"
#include "driver/submission/spill_info.h"
#include "platform/runtime/clock.h"

namespace Zarn {
namespace {

/// No area of an argument block is larger.
constexpr std::uint32_t mostAreaBytes = 1 << 20;
constexpr std::uint32_t registerCount = 256;  ///< of each kind
/// With room for what ends a state-load program.
constexpr std::uint32_t mostLoadBytes = smallestDataBuffer - 256;

std::uint32_t areaWords(const MetadataTable& program, unsigned field, std::uint32_t wordBytes) {
    // Rounds up, so a partly filled last word counts: 12 bytes make two words of 8.
    return divideUp(program.u32(field), wordBytes);
}

/// Reads a list of bindings; `exists` says of each whether the stage has it, and may complete it.
template <class Exists>
bool readBindings(std::vector<ProgramBinding>& bindings, const MetadataTable& program,
                  unsigned field, Exists&& exists) {
    using Source = ProgramBinding::Source;
    const auto tables = program.vector<MetadataTable>(field);
    bindings.reserve(tables.size());
    for (const auto& table : tables) {
        const auto word = BindingWord::fromRaw(table.u32(1));
        // The entry is in the list before it is checked, so after a false return the list ends
        // with the refused binding and must not be used.
        auto& binding = bindings.emplace_back();
        binding.kind = table.u8(0);
        binding.slot = word.slot();
        binding.location = table.u32(2);
        binding.isWritten = table.flag(3);
        if (word.isIndirect()) {
            binding.source = Source::argumentBuffer;
            binding.buffer = word.table();
        } else if (word.isSupplied()) {
            binding.source = Source::slot;
        }
        if (!exists(binding)) return false;
    }
    return true;
}

/// What a stage has, for the bindings of each list.
class Existence {
public:
    Existence(const ProgramStage& stage, const ArgumentLayouts* layouts)
        : _stage(stage), _layouts(layouts) {}

    /// An argument buffer names its textures; their states stand in one of two tables.
    bool texture(ProgramBinding& texture) const {
        if (!texture.isInArgumentBuffer()) return isBelow(texture, _stage.arguments.textures.count);
        const auto number = texture.buffer;
        if (!_layouts || number >= _layouts->size() || !(*_layouts)[number]) return false;
        const auto place = (*_layouts)[number]->offset(texture.slot);
        // Has to be ruled out before the division, which would turn the mark into something that
        // looks like a place.
        if (place == Fenwo::IndirectArgumentLayout::nowhere) return false;
        // From here on the slot counts entries of eight bytes: a place at byte 40 becomes slot 5,
        // the unit in which the state-load program reads names.
        texture.slot = std::uint32_t(place / 8);
        const auto& states = _stage.layout.tableBaseArgumentOffsets;
        // Both tables must have an argument, whichever of them the texture will use.
        return _stage.hasBuffer(number) && _stage.has(states[0]) && _stage.has(states[1]);
    }
    bool sampler(const ProgramBinding& sampler) const {
        return sampler.isInArgumentBuffer() ? _stage.hasBuffer(sampler.buffer)
                                            : isBelow(sampler, _stage.arguments.samplers.count);
    }
    bool buffer(ProgramBinding& buffer) const {
        if (!buffer.isInArgumentBuffer()) return !buffer.isBound() || _stage.hasBuffer(buffer.slot);
        if (buffer.kind != 0) buffer.slot = 0;
        return _stage.hasBuffer(buffer.buffer);
    }
    bool value(const ProgramBinding& value) const {
        // Checks that the numbers lie below `bufferSlots`, not that the stage has these buffers.
        return (!value.isInArgumentBuffer() || value.buffer < ProgramStage::bufferSlots) &&
               (!describesBuffer(value.kind) || value.slot < ProgramStage::bufferSlots);
    }

private:
    static bool isBelow(const ProgramBinding& binding, std::uint32_t count) {
        return !binding.isBound() || binding.slot < count;
    }

    const ProgramStage& _stage;
    const ArgumentLayouts* const _layouts;
};

/// Whether `unit` words from the binding's place on lie in an area.
bool lieInside(const std::vector<ProgramBinding>& bindings, std::uint32_t unit,
               std::uint32_t areaWords) {
    return std::all_of(bindings.begin(), bindings.end(), [&](const ProgramBinding& binding) {
        // Worked in 64 bits, since in 32 a location of 0x55555555 with unit 3 would wrap to 2 and
        // pass. Location 4 with unit 3 takes words 12 to 14 and needs an area of 15.
        return std::uint64_t(binding.location) * unit + unit <= areaWords;
    });
}

}  // namespace

ProgramTables::ProgramTables(const CorvicDeserializedReply& reply, bool auxiliary)
    : root(auxiliary ? MetadataTable::root(reply.secondMetadata().bytes)
                     : reply.metadata(SectionGroup::metadata)),
      program(root.table(0)),
      loadRoot(reply.metadata(SectionGroup::loadMetadata)),
      load(loadRoot.table(0)),
      architectureRoot(reply.metadata(SectionGroup::architectureLoadMetadata)),
      isAuxiliary(auxiliary) {
    // An auxiliary program is found by its symbol, which may be absent, the main one by an offset
    // in the load table. Without an entry the program is not whole.
    const auto entry = auxiliary ? reply.symbol(SectionGroup::text, auxiliaryEntry)
                                 : std::optional(load.u32(LoadField::entryOffset));
    const auto codeBytes = reply.section(SectionGroup::text).bytes.size();
    entryOffset = entry.value_or(0);
    isWhole = program && load && entry && entryOffset < codeBytes &&
              program.u32(ProgramField::temporaries) <= mostTemporariesOfThread &&
              program.u32(ProgramField::invariantSpillBytes) <= mostSpillBytesPerThread;

    if (program.vector<MetadataTable>(ProgramField::constantPhase).empty()) return;
    const auto starts = load.vector<std::uint32_t>(LoadField::constantPhaseStarts);
    // The starts hold the main program's phase first and the auxiliary one's second.
    const std::size_t number = auxiliary ? 1 : 0;
    if (number < starts.size()) constantPhaseOffset = starts[number];
    // A phase without a start becomes ~0u, which is not below the size of the code, so the program
    // does not count as whole.
    isWhole = isWhole && constantPhaseOffset.value_or(~0u) < codeBytes;
}

MemoryWrites MemoryWrites::of(const MetadataTable& program) {
    using P = ProgramField;
    // A texture store counts as a memory write too, so it sets both results.
    const bool textures = program.flag(P::storesTextures);
    return {textures || program.flag(P::writesMemory16) || program.flag(P::writesMemory18) ||
                program.flag(P::writesMemory54),
            textures};
}

// ---- Bindings

std::optional<ProgramBindingsAndDMAList> ProgramBindingsAndDMAList::read(
    const ProgramTables& tables, const ProgramStage& stage, const ProgramBindingOptions& options) {
    using P = ProgramField;
    const auto& program = tables.program;
    const auto samplers = tables.isAuxiliary ? 0 : tables.load.u64(LoadField::samplers);
    // The width is the highest set bit plus one, so gaps count: a mask of 0b101 asks for three
    // samplers.
    if (std::uint32_t(std::bit_width(samplers)) > stage.arguments.samplers.count) {
        return std::nullopt;
    }
    for (const auto field :
         {P::textureBytes, P::samplerBytes, P::bufferBytes, P::valueBytes, P::samplerAreaBytes}) {
        if (program.u32(field) > mostAreaBytes) return std::nullopt;
    }
    ProgramBindingsAndDMAList list;
    const Existence stageHas(stage, options.layouts);
    const auto read = [&](std::vector<ProgramBinding>& bindings, unsigned field, auto exists) {
        return readBindings(bindings, program, field,
                            [&](ProgramBinding& binding) { return (stageHas.*exists)(binding); });
    };
    if (!read(list.textures, P::textures, &Existence::texture) ||
        !read(list.samplers, P::samplers, &Existence::sampler) ||
        !read(list.buffers, P::buffers, &Existence::buffer) ||
        !read(list.values, P::values, &Existence::value)) {
        return std::nullopt;
    }
    // The units differ: eight bytes for textures, samplers and buffers, four for values and
    // constants. The loads are tested against these figures, so they must be set before `has`
    // runs.
    list.textureWords = areaWords(program, P::textureBytes, 8);
    list.samplerWords = areaWords(program, P::samplerBytes, 8);
    list.bufferWords = areaWords(program, P::bufferBytes, 8);
    list.valueWords = areaWords(program, P::valueBytes, 4);
    list.constantStateWords = areaWords(program, P::samplerAreaBytes, 4);
    const auto constants = program.vector<std::uint8_t>(P::constants).size();
    list.constantWords = std::uint32_t(divideUp(constants, 4)) + list.constantStateWords;
    list.global = {program.u64(P::globalBuffers), program.u64(P::globalTextures),
                   program.u64(P::globalTexturesHigh), program.u64(P::globalSamplers),
                   program.u64(P::globalValues)};
    for (const auto slot : program.vector<std::uint32_t>(P::linkedBuffers)) {
        // Others stand in argument buffers, or the driver does not supply them.
        if (BindingWord::fromRaw(slot).slot() != slot) continue;
        if (!stage.hasBuffer(slot)) return std::nullopt;
        list.linkedBuffers.add(slot);
    }
    for (const auto& table : program.vector<MetadataTable>(P::loadOperations)) {
        list.loads.push_back({table.u8(0), table.u32(1), table.u32(2), table.u32(3), table.u32(4)});
    }
    const bool canLoad = std::all_of(list.loads.begin(), list.loads.end(),
                                     [&](const auto& load) { return list.has(load, stage); });
    if (!list.hasRoom() || !canLoad || !list.fillsRegisters(options.samplerWords())) {
        return std::nullopt;
    }
    return list;
}

bool ProgramBindingsAndDMAList::hasRoom() const {
    // Buffers are located by the register that gets the address, two for each.
    return lieInside(textures, 3, textureWords) && lieInside(samplers, 1, samplerWords) &&
           lieInside(values, 1, valueWords) &&
           std::all_of(buffers.begin(), buffers.end(),
                       [&](const auto& buffer) { return buffer.location / 2 < bufferWords; });
}

std::uint32_t LoadOperation::registers(std::uint32_t stateWords) const {
    switch (kind) {
        case addresses:
            // Rounds up to whole pairs, as an address fills two registers: 5 gives 6.
            return count + count % 2;
        case constantStates:
            // With 48 words and 4 per state, table 0 gives 48 / 2 / 4 = 6 registers. `stateWords`
            // must not be zero.
            return table == 0 ? count / 2 / stateWords : 1;
        case constantsAddress:
            return 2;
        case zero:
            return 1;
        default:
            return count;
    }
}

/// Whether everything exists that the operation reads.
bool ProgramBindingsAndDMAList::has(const LoadOperation& load, const ProgramStage& stage) const {
    constexpr std::uint32_t mostBufferWords = 1 << 30, imageStateWords = 6;
    // Added in 64 bits, so that a large `first` cannot wrap round to a small end.
    const auto end = std::uint64_t(load.first) + load.count;
    switch (load.kind) {
        case LoadOperation::values:
            return end <= valueWords;
        case LoadOperation::images:
            return end * 3 <= textureWords;
        case LoadOperation::samplers:
            return end <= samplerWords;
        case LoadOperation::addresses:
            // A word of the area fills two registers, hence the doubling. An odd `first` would
            // begin in the middle of an address.
            return end <= std::uint64_t(bufferWords) * 2 && load.first % 2 == 0;
        case LoadOperation::fromBuffer:  // negative: none
            return std::int32_t(load.table) < 0 ||
                   (stage.hasBuffer(load.table) && end <= mostBufferWords);
        case LoadOperation::constants:
            return end <= constantWords;
        case LoadOperation::constantStates:
            // Table 0 is copied from the start of the area, so `first` plays no part. Table 1
            // reads one image state from `first` on: with 20 words, `first` may be at most 14.
            // Other tables pass, as `loadConstants` writes nothing for them.
            if (load.table == 0) return load.count <= constantStateWords;
            return load.table != 1 ||
                   std::uint64_t(load.first) + imageStateWords <= constantStateWords;
        default:
            return true;
    }
}

/// Whether the registers exist, and a state-load program that fills them can be written.
bool ProgramBindingsAndDMAList::fillsRegisters(std::uint32_t stateWords) const {
    // A texture out of an argument buffer takes the most instructions.
    constexpr std::uint32_t loadBytes = 16, textureBytes = 64, wordBytes = 8;
    std::uint64_t bytes = 0;
    for (const auto& load : loads) {
        const auto count = load.registers(stateWords);
        // The count is tested first, or the subtraction could wrap. Ten registers from 250 on are
        // refused, as 250 is more than 246.
        if (count > registerCount || load.firstRegister > registerCount - count) return false;
        // Adds up an estimate: four images cost 16 + 4 * 64 = 272 bytes, ten values 16 + 10 * 8 =
        // 96.
        bytes +=
            loadBytes + count * (load.kind == LoadOperation::images ? textureBytes : wordBytes);
    }
    return bytes <= mostLoadBytes;
}

// ---- Visible functions

void VisibleFunctionsMap::populate(const MetadataTable& load, std::uint64_t code) {
    for (const auto& function : load.vector<MetadataTable>(LoadField::visibleFunctions)) {
        // The metadata gives places relative to `code`. The sum is stored, so a lookup needs no
        // further base.
        _offsets.emplace(function.string(0), function.u64(1) + code);
    }
}

std::uint64_t VisibleFunctionsMap::getVisibleFunctionOffset(std::string_view name) const {
    // An unknown name gives all ones rather than zero, and callers must test for that before they
    // use the result.
    const auto found = _offsets.find(name);
    return found == _offsets.end() ? ~std::uint64_t(0) : found->second;
}

// ---- Statistics

CompileStatistics::CompileStatistics(const CorvicDeserializedReply& reply,
                                     const MetadataTable& program) {
    using P = ProgramField;
    const auto figures = reply.metadata(SectionGroup::statisticsTelemetry);
    const auto names = figures.vector<std::string_view>(0);
    const auto values = figures.vector<std::uint32_t>(1);
    // Names and values are parallel lists; if one is longer, its surplus is dropped.
    for (std::size_t i = 0; i < std::min(names.size(), values.size()); ++i) {
        telemetry.emplace_back(names[i], values[i]);
    }
    const auto ticks = reply.metadata(SectionGroup::compileStatistics).u64(0);
    const auto [numerator, denominator] = platform::timebase();
    // Worked in `double`, so the division does not truncate. If the timebase leads to nanoseconds,
    // the result is in milliseconds: 24000000 ticks at 125/3 are 1000.
    compilationTime = float(double(ticks) * numerator / denominator / 1e6);

    temporaryRegisters = program.u32(P::temporaries);
    instructions = program.u32(P::instructions);
    branches = program.u32(P::branches);
    threadInvariantSpills = program.u32(P::invariantSpillBytes);
    // Where there are counters, they replace the instructions and branches just taken from the
    // program's table. Without them those figures stay.
    if (const auto counters = reply.metadata(SectionGroup::statisticsCounters)) {
        // The place in this array is the field number in the counters, so the order must stay as
        // it is. The null entry skips number 2.
        std::uint32_t* const fields[] = {
            &threadgroupMemory,
            &spills,
            nullptr,
            &uniformRegisters,
            &instructions,
            &branches,
            &alu,
            &threadgroupAtomics,
            &deviceAtomics,
            &threadgroupLoads,
            &deviceLoads,
            &threadgroupStores,
            &deviceStores,
            &textureReads,
            &textureWrites,
            &waits,
            &fp16Instructions,
            &fp32Instructions,
            &int16Instructions,
            &int32Instructions,
        };
        for (unsigned i = 0; i < std::size(fields); ++i) {
            if (fields[i]) *fields[i] = counters.u32(i);
        }
    }
    const auto text = reply.section(SectionGroup::remarks).bytes;
    // The text ends at the first zero byte, or at the end of the section if it has none.
    remarks.assign(text.begin(), std::find(text.begin(), text.end(), 0));
    const auto phases = program.vector<MetadataTable>(P::constantPhase);
    hasConstantPhase = !phases.empty();
    if (hasConstantPhase) constantPhaseRegisters = phases[0].u32(2);
}

}  // namespace Zarn
