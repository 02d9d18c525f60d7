#include "driver/programs/program_metadata.h"

#include <algorithm>

#include "driver/common/bits.h"
#include "driver/compiler/compiler_reply.h"
#include "platform/runtime/clock.h"

namespace Zarn {
namespace {

constexpr std::string_view auxiliaryEntry = "corvic.main.aux.passthrough_vertex";

/// No argument block and no register file is larger.
constexpr std::uint32_t mostAreaBytes = 1 << 20, mostRegisters = 256, mostLoadedWords = 1024;
constexpr std::int32_t bufferSlots = 70;  // of the application and of the driver

std::uint32_t areaWords(const MetadataTable& program, unsigned field, std::uint32_t wordBytes) {
    return divideUp(program.u32(field), wordBytes);
}

std::vector<ProgramBinding> readBindings(const MetadataTable& program, unsigned field) {
    std::vector<ProgramBinding> bindings;
    const auto tables = program.vector<MetadataTable>(field);
    bindings.reserve(tables.size());
    for (const auto& table : tables) {
        bindings.push_back(
            {table.u8(0), BindingWord::fromRaw(table.u32(1)), table.u32(2), table.flag(3)});
    }
    return bindings;
}

/// Whether `words` words from the binding's place on lie in an area.
bool lieInside(const std::vector<ProgramBinding>& bindings, std::uint32_t unit,
               std::uint32_t areaWords) {
    return std::all_of(bindings.begin(), bindings.end(), [&](const ProgramBinding& binding) {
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
    const auto entry = auxiliary ? reply.symbol(SectionGroup::text, auxiliaryEntry)
                                 : std::optional(load.u32(LoadField::entryOffset));
    const auto codeBytes = reply.section(SectionGroup::text).bytes.size();
    entryOffset = entry.value_or(0);
    isWhole = program && load && entry && entryOffset < codeBytes;

    if (program.vector<MetadataTable>(ProgramField::constantPhase).empty()) return;
    const auto starts = load.vector<std::uint32_t>(LoadField::constantPhaseStarts);
    const std::size_t number = auxiliary ? 1 : 0;
    if (number < starts.size()) constantPhaseOffset = starts[number];
    isWhole = isWhole && constantPhaseOffset.value_or(~0u) < codeBytes;
}

// ---- Bindings

std::optional<ProgramBindingsAndDMAList> ProgramBindingsAndDMAList::read(
    const MetadataTable& program) {
    using P = ProgramField;
    for (const auto field :
         {P::textureBytes, P::samplerBytes, P::bufferBytes, P::valueBytes, P::samplerAreaBytes}) {
        if (program.u32(field) > mostAreaBytes) return std::nullopt;
    }
    ProgramBindingsAndDMAList list;
    list.textures = readBindings(program, P::textures);
    list.samplers = readBindings(program, P::samplers);
    list.buffers = readBindings(program, P::buffers);
    list.values = readBindings(program, P::values);
    list.textureWords = areaWords(program, P::textureBytes, 8);
    list.samplerWords = areaWords(program, P::samplerBytes, 8);
    list.bufferWords = areaWords(program, P::bufferBytes, 8);
    list.valueWords = areaWords(program, P::valueBytes, 4);
    list.global = {program.u64(P::globalBuffers), program.u64(P::globalTextures),
                   program.u64(P::globalTexturesHigh), program.u64(P::globalSamplers),
                   program.u64(P::globalValues)};
    for (const auto& table : program.vector<MetadataTable>(P::loadOperations)) {
        list.loads.push_back({table.u8(0), table.u32(1), table.u32(2), table.u32(3), table.u32(4)});
    }
    if (!list.isConsistent()) return std::nullopt;
    return list;
}

bool ProgramBindingsAndDMAList::isConsistent() const {
    if (!lieInside(textures, 3, textureWords) || !lieInside(samplers, 1, samplerWords) ||
        !lieInside(values, 1, valueWords)) {
        return false;
    }
    // Buffers are located by the register that gets the address, two for each.
    for (const auto& buffer : buffers) {
        if (buffer.location / 2 >= bufferWords) return false;
    }
    for (const auto& load : loads) {
        if (load.firstRegister >= mostRegisters || load.count > mostLoadedWords) return false;
        const auto end = std::uint64_t(load.first) + load.count;
        switch (load.kind) {
            case LoadOperation::values:
                if (end > valueWords) return false;
                break;
            case LoadOperation::images:
                if (end * 3 > textureWords) return false;
                break;
            case LoadOperation::samplers:
                if (end > samplerWords) return false;
                break;
            case LoadOperation::addresses:
                if (end > std::uint64_t(bufferWords) * 2) return false;
                break;
            case LoadOperation::fromBuffer:  // negative: none
                if (std::int32_t(load.table) >= bufferSlots) return false;
                break;
            default:
                break;
        }
    }
    return true;
}

// ---- Visible functions

void VisibleFunctionsMap::populate(const MetadataTable& load, std::uint64_t code) {
    for (const auto& function : load.vector<MetadataTable>(LoadField::visibleFunctions)) {
        _offsets.emplace(function.string(0), function.u64(1) + code);
    }
}

std::uint64_t VisibleFunctionsMap::getVisibleFunctionOffset(std::string_view name) const {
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
    for (std::size_t i = 0; i < std::min(names.size(), values.size()); ++i) {
        telemetry.emplace_back(names[i], values[i]);
    }
    const auto ticks = reply.metadata(SectionGroup::compileStatistics).u64(0);
    const auto [numerator, denominator] = platform::timebase();
    compilationTime = float(double(ticks) * numerator / denominator / 1e6);

    temporaryRegisters = program.u32(P::temporaries);
    instructions = program.u32(P::instructions);
    branches = program.u32(P::branches);
    threadInvariantSpills = program.u32(P::invariantSpillBytes);
    if (const auto counters = reply.metadata(SectionGroup::statisticsCounters)) {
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
    remarks.assign(text.begin(), std::find(text.begin(), text.end(), 0));
    const auto phases = program.vector<MetadataTable>(P::constantPhase);
    hasConstantPhase = !phases.empty();
    if (hasConstantPhase) constantPhaseRegisters = phases[0].u32(2);
}

}  // namespace Zarn
