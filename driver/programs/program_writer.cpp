/*
 * Writes a program's argument block and the commands that load its registers. `placeProgram`
 * reserves memory for both and `writeProgram` then fills it, so both must get the same program.
 * The block is gathered from the stage's tables, and its address becomes the base of the load
 * commands. The variant is just read, so it can be written to many places.
 */
#include "driver/programs/program_writer.h"

#include <span>

#include "driver/common/unaligned.h"
#include "driver/hardware/state_load_words.h"

namespace Zarn {
namespace {

using Argument = DriverArgumentOffset;

void addBits(std::uint8_t* place, std::uint32_t bits) {
    store(place, load<std::uint32_t>(place) | bits);
}

/// Tells the program where the parts of its argument block lie.
void referToBlock(const ProgramArguments& arguments, const StageTables& tables,
                  std::uint64_t block) {
    // Pointers for kinds that the program lacks stay untouched. Only `writtenTextures` is tested
    // for null, so the others must be set where they are used.
    if (!arguments.textureStates.empty()) {
        *tables.readTextures = block + arguments.readTextures;
        if (tables.writtenTextures) *tables.writtenTextures = block + arguments.writtenTextures;
    }
    if (!arguments.samplerStates.empty()) *tables.samplers = block + arguments.samplers;
    const auto& globals = arguments.globalBindings;
    if (globals.buffers + globals.words.size() != 0) *tables.globals = block + arguments.globals;
    *tables.values = block + arguments.values + 8;
}

void writeArguments(const DataBufferSpan& block, const ProgramArguments& arguments,
                    const StageTables& tables) {
    // Comes first, so that a gather which reads one of these addresses finds that of this block.
    referToBlock(arguments, tables, block.gpu);

    const auto& sources = tables.sources;
    arguments.words.gather<std::uint64_t>(block.cpu, sources);
    // After the gather, which would overwrite the bits. `word` counts 4 bytes: word 5 lies at byte
    // 20.
    for (const auto& [word, bits] : arguments.highBits) addBits(block.cpu + 4 * word, bits);

    // Packs runs of 8-byte words without gaps: states 6 and 0 with three words each give words 6,
    // 7, 8, 0, 1, 2, or 48 bytes. An empty list writes nothing.
    const auto copyStates = [&](std::uint32_t offset, Argument::SectionType section,
                                std::span<const std::uint32_t> states, std::uint32_t words) {
        auto* place = block.cpu + offset;
        for (const auto state : states) {
            for (std::uint32_t k = 0; k < words; ++k) {
                const auto word = sources.word<std::uint64_t>(section, state + k);
                store(place, word);
                place += sizeof word;
            }
        }
    };
    constexpr std::uint32_t textureWords = 3;
    copyStates(arguments.readTextures, Argument::textures, arguments.textureStates, textureWords);
    copyStates(arguments.samplers, Argument::samplers, arguments.samplerStates, 1);
    // These words begin at `values` itself, whereas the address stored by `referToBlock` lies 8
    // bytes further on.
    arguments.valueWords.gather<std::uint32_t>(block.cpu + arguments.values, sources);
    const auto& globals = arguments.globalBindings;
    copyStates(arguments.globalSamplers, Argument::samplers, globals.samplerStates, 1);
    // One run from word 0, a word for each global buffer; the value words follow it, with 3
    // buffers at byte 24.
    constexpr std::uint32_t firstBuffer[] = {0};
    copyStates(arguments.globals, Argument::program, firstBuffer, globals.buffers);
    globals.words.gather<std::uint32_t>(block.cpu + arguments.globals + 8 * globals.buffers,
                                        sources);
}

}  // namespace

ProgramPlace placeProgram(DataBufferAllocator& buffers, ProgramPools pools,
                          const LoadableProgram& program) {
    constexpr std::size_t programAlignment = 64;
    ProgramPlace place;
    // Without arguments nothing is reserved, and `writeProgram` tests the same size before it
    // fills the block.
    if (const auto size = program.arguments.size) {
        place.arguments = buffers.allocate(pools.arguments, size, 8);
    }
    place.program = buffers.allocate(pools.programs, program.variant.loadState.encoder.size(),
                                     programAlignment);
    return place;
}

WrittenProgram writeProgram(const ProgramPlace& place, const LoadableProgram& program,
                            const ESLStateLoadEncoderGen1::SpecLM& localMemory,
                            const StageTables& tables) {
    const auto& arguments = program.arguments;
    const auto& state = program.variant.loadState;
    const auto wordsOf = [&](Argument::SectionType section) {
        return static_cast<const std::uint64_t*>(tables.sources.arrays[section].start);
    };
    if (arguments.size != 0) writeArguments(place.arguments, arguments, tables);
    // A copy, as the base differs from one placement to the next.
    auto sections = state.sections;
    sections.base = place.arguments.gpu;
    const auto& [cpu, gpu] = place.program;
    const auto* const end =
        emitUscStateLoad(state.encoder, localMemory, cpu, sections, state.patches.data(),
                         {wordsOf(Argument::driver), wordsOf(Argument::program)});

    const auto& linked = arguments.globalBindings.samplerStates;
    if (state.linkedSamplers && !linked.empty()) {
        // The states are listed by word, so 6 entries at three words a sampler load 2 samplers.
        const auto load = StateLoad{}
                              .set<StateLoad::Kind>(StateLoad::samplers)
                              .set<StateLoad::FirstRegister>(state.linkedSamplers->firstRegister)
                              .set<StateLoad::Count>(linked.size() / arguments.samplerWords())
                              .set<StateLoad::Address>(sections.base + arguments.globalSamplers);
        // Stored after the commands are emitted, so that this load is what stays at its place.
        store(cpu + state.linkedSamplers->offset, load);
    }
    return {cpu, gpu, std::size_t(end - cpu)};
}

}  // namespace Zarn
