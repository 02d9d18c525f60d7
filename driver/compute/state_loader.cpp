#include "driver/compute/state_loader.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "driver/common/bits.h"
#include "driver/hardware/compute_words.h"
#include "driver/hardware/kernel_calls.h"
#include "driver/programs/compute_variant.h"

namespace Zarn {

DataBufferConfigurations dataBufferConfigs(const ZarnGPUCoreConfig& cores) {
    constexpr std::uint32_t usage = 1, usageGeometry = 21, line = 128;
    const auto clusters = cores.clusterCount;
    const auto saved = ((cores.coreCount / clusters * 3584 + 1664) * clusters + 2431) / line * line;
    DataBufferConfigurations pools{};
    for (auto& pool : pools) pool.usage = 0;
    pools[poolRecords] = pools[poolPrograms] = {8192, 0, 0, usage};
    pools[poolArguments] = {saved + 8192, 512, 0, usage};
    pools[pool13] = {8192, 0, 12, usage};
    pools[poolBounceBuffer] = {0, 0, 0, usage};
    pools[poolProxyResource] = pools[poolProgressMarkers] = {64, 0, 0, usage};
    for (const auto stream : {poolComputeStream, poolComputePatchStream, poolComputeRangeStream,
                              poolRecordedLaunches, poolSubstreamStream}) {
        pools[stream] = {8192, 512, 28, usage};
    }
    pools[poolGeometryState] = {8192, 0, 0, usageGeometry};
    return pools;
}

// ---- Arguments

namespace {

void addBits(std::uint8_t* place, std::uint32_t bits) {
    std::uint32_t word;
    std::memcpy(&word, place, sizeof word);
    word |= bits;
    std::memcpy(place, &word, sizeof word);
}

// Buffers through which programs find parts of their own argument block.
enum SelfReference : std::uint32_t {
    readTexturesSlot = 44,
    writtenTexturesSlot = 45,
    samplersSlot = 48,
    globalsSlot = 63,
};

}  // namespace

DataBufferSpan ComputeUSCStateLoader::writeArguments(const ComputeProgramVariant& program,
                                                     const LaunchTables& tables) {
    using Argument = DriverArgumentOffset;
    const auto& arguments = program.arguments;
    if (arguments.size == 0) return {};
    const auto block = _buffers.allocate(_argumentPool, arguments.size, 8);
    if (!arguments.textureStates.empty()) {
        *tables.readTextures = block.gpu + arguments.readTextures;
        *tables.writtenTextures = block.gpu + arguments.writtenTextures;
    }
    if (!arguments.samplerStates.empty()) *tables.samplers = block.gpu + arguments.samplers;
    const auto& globals = arguments.globalBindings;
    if (globals.buffers + globals.words.size() != 0) {
        *tables.globals = block.gpu + arguments.globals;
    }
    *tables.values = block.gpu + arguments.values + 8;

    const auto& sources = tables.sources;
    arguments.words.gather<std::uint64_t>(block.cpu, sources);
    for (const auto& [word, bits] : arguments.highBits) addBits(block.cpu + 4 * word, bits);

    const auto copyStates = [&](std::uint32_t offset, Argument::SectionType section,
                                std::span<const std::uint32_t> states, std::uint32_t words) {
        auto* place = block.cpu + offset;
        for (const auto state : states) {
            for (std::uint32_t k = 0; k < words; ++k) {
                const auto word = sources.word<std::uint64_t>(section, state + k);
                std::memcpy(place, &word, sizeof word);
                place += sizeof word;
            }
        }
    };
    constexpr std::uint32_t textureWords = 3;
    copyStates(arguments.readTextures, Argument::textures, arguments.textureStates, textureWords);
    copyStates(arguments.samplers, Argument::samplers, arguments.samplerStates, 1);
    arguments.valueWords.gather<std::uint32_t>(block.cpu + arguments.values, sources);
    copyStates(arguments.globalSamplers, Argument::samplers, globals.samplerStates, 1);
    constexpr std::uint32_t firstBuffer[] = {0};
    copyStates(arguments.globals, Argument::program, firstBuffer, globals.buffers);
    globals.words.gather<std::uint32_t>(block.cpu + arguments.globals + 8 * globals.buffers,
                                        sources);
    return block;
}

// ---- The program that fills the registers

std::uint32_t ComputeUSCStateLoader::imageBlockMemory(const ComputeProgramVariant& program) const {
    const auto sample = program.imageBlockSampleSize;
    if (sample == 0 || imageWidth == 0 || imageHeight == 0) return 0;
    const auto pixels = nextPowerOfTwo(imageWidth) * nextPowerOfTwo(imageHeight);
    return std::uint32_t(roundUp(sample, 8) * roundUp(pixels, 16));
}

std::uint64_t ComputeUSCStateLoader::writeStateLoad(const ComputeProgramVariant& program,
                                                    const StateLoadValues& values,
                                                    std::uint64_t arguments,
                                                    std::uint32_t threadgroupMemory) {
    constexpr std::size_t programAlignment = 64;
    const auto& state = program.loadState;
    ImageBlock image;
    if (imageBlockMemory(program) != 0) {
        image = {divideUp(program.imageBlockSampleSize, 4) - 1, 1, imageWidth, imageHeight};
    }
    auto sections = state.sections;
    sections.base = arguments;
    const auto place = _buffers.allocate(poolPrograms, state.encoder.size(), programAlignment);
    emitUscStateLoad(state.encoder, state.encoder.computeHeader(image, threadgroupMemory),
                     place.cpu, sections, state.patches.data(), values);

    const auto& linked = program.arguments.globalBindings.samplerStates;
    if (state.linkedSamplers && !linked.empty()) {
        const auto count = linked.size() / program.arguments.samplerWords();
        const auto load =
            StateLoad{}
                .set<StateLoad::Kind>(StateLoad::samplers)
                .set<StateLoad::FirstRegister>(state.linkedSamplers->firstRegister)
                .set<StateLoad::Count>(count)
                .set<StateLoad::Address>(arguments + program.arguments.globalSamplers);
        std::memcpy(place.cpu + state.linkedSamplers->offset, &load, sizeof load);
    }
    return place.gpu;
}

// ---- The launch

void ComputeUSCStateLoader::emitComputeProgramVariantAndArguments(
    const ComputeProgramVariant& program, ComputeDriverArgumentTable& driver,
    const ArgumentSources& user, const Launch& launch) {
    driver.imageBlockMemory = imageBlockMemory(program);
    driver.threadgroupMemory = launch.threadgroupMemory;
    const auto place = [&](SelfReference slot) {
        return &driver.buffers[slot - ComputeDriverArgumentTable::firstSlot];
    };
    LaunchTables tables{user,
                        driver.grid,
                        driver.threadsPerThreadgroup,
                        place(readTexturesSlot),
                        place(writtenTexturesSlot),
                        place(samplersSlot),
                        place(globalsSlot),
                        &driver.values};
    tables.sources.arrays[DriverArgumentOffset::driver] = {&driver, sizeof driver};
    emit(program, tables, launch);
}

void ComputeUSCStateLoader::emit(const ComputeProgramVariant& program, const LaunchTables& tables,
                                 const Launch& launch) {
    const auto arguments = writeArguments(program, tables).gpu;
    const auto wordsOf = [&](DriverArgumentOffset::SectionType section) {
        return static_cast<const std::uint64_t*>(tables.sources.arrays[section].start);
    };
    const StateLoadValues values{wordsOf(DriverArgumentOffset::driver),
                                 wordsOf(DriverArgumentOffset::program)};

    auto header = program.launch.header;
    auto word = program.launch.program;
    word.set<LaunchProgram::Address>(
        writeStateLoad(program, values, arguments, launch.threadgroupMemory));

    const auto write = [&](const auto& item) {
        const auto room = _buffers.reserveStream(launch.stream, sizeof item, launch.link);
        std::memcpy(room.cpu, &item, sizeof item);
        _buffers.advance(launch.stream, sizeof item);
    };
    const auto threads = [](std::uint32_t count) {
        return ThreadsPerThreadgroup{}.set<ThreadsPerThreadgroup::Threads>(count);
    };
    const auto& size = tables.threadsPerThreadgroup;
    const auto& grid = tables.grid;
    const auto high = AddressHigh{}.set<AddressHighBits>(launch.sizeAddress);
    const auto low = std::uint32_t(launch.sizeAddress);
    switch (launch.form) {
        case LaunchForm::direct:
            return write(DirectLaunch{header,
                                      word,
                                      {grid.x, grid.y, grid.z},
                                      {threads(size.x), threads(size.y), threads(size.z)}});
        case LaunchForm::threadgroupsFromMemory:
            header.set<LaunchHeader::IndirectThreadgroups>();
            return write(IndirectLaunch{
                header, word, high, low, {threads(size.x), threads(size.y), threads(size.z)}});
        case LaunchForm::allFromMemory:
            header.set<LaunchHeader::FromMemory>();
            return write(LaunchFromMemory{header, word, high, low});
    }
}

}  // namespace Zarn
