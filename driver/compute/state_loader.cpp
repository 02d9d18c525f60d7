#include "driver/compute/state_loader.h"

#include <algorithm>
#include <cstring>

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

/// Fills a block from its beginning.
class BlockWriter {
public:
    explicit BlockWriter(std::uint8_t* block) : _block(block) {}

    template <class T>
    void copy(std::uint32_t offset, const T* table, const std::vector<std::uint32_t>& indices) {
        auto* place = _block + offset;
        for (const auto index : indices) {
            std::memcpy(place, table + index, sizeof(T));
            place += sizeof(T);
        }
    }
    void copy(std::uint32_t offset, const void* source, std::size_t bytes) {
        std::memcpy(_block + offset, source, bytes);
    }
    void addBits(std::uint32_t word, std::uint32_t bits) {
        std::uint32_t value;
        std::memcpy(&value, _block + 4 * word, sizeof value);
        value |= bits;
        std::memcpy(_block + 4 * word, &value, sizeof value);
    }

private:
    std::uint8_t* const _block;
};

// Buffers through which programs find parts of their own argument block.
enum SelfReference : std::uint32_t {
    readTexturesSlot = 44,
    writtenTexturesSlot = 45,
    samplersSlot = 48,
    globalsSlot = 63,
};

}  // namespace

DataBufferSpan ComputeUSCStateLoader::writeArguments(const ComputeProgramVariant& program,
                                                     CombinedUserDriverArgumentTable& tables) {
    const auto& arguments = program.arguments;
    if (arguments.size == 0) return {};
    const auto block = _buffers.allocate(_argumentPool, arguments.size, 8);

    auto& driver = tables.driver;
    const auto refer = [&](SelfReference slot, std::uint32_t offset) {
        driver.buffers[slot - ComputeDriverArgumentTable::firstSlot] = block.gpu + offset;
    };
    if (!arguments.textureStates.empty()) {
        refer(readTexturesSlot, arguments.readTextures);
        refer(writtenTexturesSlot, arguments.writtenTextures);
    }
    if (!arguments.samplerStates.empty()) refer(samplersSlot, arguments.samplers);
    const auto& globals = arguments.globalBindings;
    if (globals.buffers + globals.words.size() != 0) refer(globalsSlot, arguments.globals);
    driver.values = block.gpu + arguments.values + 8;

    BlockWriter writer(block.cpu);
    const auto* const words = tables.words<std::uint64_t>();
    writer.copy(0, words, arguments.words.indices());
    for (const auto& [word, bits] : arguments.highBits) writer.addBits(word, bits);

    auto offset = arguments.readTextures;
    const auto* const textures = reinterpret_cast<const std::uint64_t*>(&tables.user.textures);
    for (const auto state : arguments.textureStates) {
        writer.copy(offset, textures + state, sizeof(TextureRecord::State));
        offset += sizeof(TextureRecord::State);
    }
    const auto* const samplers = reinterpret_cast<const std::uint64_t*>(&tables.user.samplers);
    writer.copy(arguments.samplers, samplers, arguments.samplerStates);

    const auto* const halves = tables.words<std::uint32_t>();
    writer.copy(arguments.values, halves, arguments.valueWords.indices());
    writer.copy(arguments.globalSamplers, samplers, globals.samplerStates);
    writer.copy(arguments.globals, tables.user.buffers.data(), 8 * globals.buffers);
    writer.copy(arguments.globals + 8 * globals.buffers, halves, globals.words.indices());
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
                                                    const CombinedUserDriverArgumentTable& tables,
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
                     place.cpu, sections, state.patches.data(),
                     {tables.words<std::uint64_t>(), tables.user.buffers.data()});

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
    const ComputeProgramVariant& program, CombinedUserDriverArgumentTable& tables,
    const Launch& launch) {
    auto& driver = tables.driver;
    driver.imageBlockMemory = imageBlockMemory(program);
    driver.threadgroupMemory = launch.threadgroupMemory;
    const auto arguments = writeArguments(program, tables).gpu;

    auto header = program.launch.header;
    auto word = program.launch.program;
    word.set<LaunchProgram::Address>(
        writeStateLoad(program, tables, arguments, launch.threadgroupMemory));

    const auto write = [&](const auto& item) {
        const auto room = _buffers.reserveStream(launch.stream, sizeof item, launch.link);
        std::memcpy(room.cpu, &item, sizeof item);
        _buffers.advance(launch.stream, sizeof item);
    };
    const auto threads = [](std::uint32_t count) {
        return ThreadsPerThreadgroup{}.set<ThreadsPerThreadgroup::Threads>(count);
    };
    const auto& size = driver.threadsPerThreadgroup;
    const auto high = AddressHigh{}.set<AddressHighBits>(launch.sizeAddress);
    const auto low = std::uint32_t(launch.sizeAddress);
    switch (launch.form) {
        case LaunchForm::direct:
            return write(DirectLaunch{header,
                                      word,
                                      {driver.grid.x, driver.grid.y, driver.grid.z},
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
