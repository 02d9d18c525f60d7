#include "driver/compute/state_loader.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "driver/common/bits.h"
#include "driver/hardware/compute_words.h"
#include "driver/hardware/kernel_calls.h"
#include "driver/programs/compute_variant.h"

namespace Zarn {
namespace {

// Buffers through which programs find parts of their own argument block.
enum SelfReference : std::uint32_t {
    readTexturesSlot = 44,
    writtenTexturesSlot = 45,
    samplersSlot = 48,
    globalsSlot = 63,
};

}  // namespace

DataBufferConfigurations dataBufferConfigs(const ZarnGPUCoreConfig& cores) {
    constexpr std::uint32_t usage = 1, usageFragments = 4, usageGeometry = 21, line = 128;
    const auto clusters = cores.clusterCount;
    const auto saved = ((cores.coreCount / clusters * 3584 + 1664) * clusters + 2431) / line * line;
    DataBufferConfigurations pools{};
    for (auto& pool : pools) pool.usage = 0;
    pools[poolRecords] = pools[poolPrograms] = {8192, 0, 0, usage};
    pools[poolArguments] = {saved + 8192, 512, 0, usage};
    pools[pool13] = {8192, 0, 12, usage};
    pools[poolBounceBuffer] = {0, 0, 0, usage};
    pools[poolSparseBindings] = {8192, 0, 0, usage};
    pools[poolProxyResource] = pools[poolProgressMarkers] = {64, 0, 0, usage};
    for (const auto stream : {poolComputeStream, poolComputePatchStream, poolComputeRangeStream,
                              poolRecordedLaunches, poolSubstreamStream}) {
        pools[stream] = {8192, 512, 28, usage};
    }
    pools[poolGeometryState] = {8192, 0, 0, usageGeometry};
    // Of blits that are drawn.
    for (const auto pool :
         {poolFragmentTables, poolFragmentPrograms, poolFragmentArguments, poolFastRenderStream}) {
        pools[pool] = {8192, 0, 0, usageFragments};
    }
    return pools;
}

std::uint32_t ComputeUSCStateLoader::imageBlockMemory(const ComputeProgramVariant& program) const {
    const auto sample = program.imageBlockSampleSize;
    if (sample == 0 || imageWidth == 0 || imageHeight == 0) return 0;
    const auto pixels = nextPowerOfTwo(imageWidth) * nextPowerOfTwo(imageHeight);
    return std::uint32_t(roundUp(sample, 8) * roundUp(pixels, 16));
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
    LaunchTables tables{{user, place(readTexturesSlot), place(writtenTexturesSlot),
                         place(samplersSlot), place(globalsSlot), &driver.values},
                        driver.grid,
                        driver.threadsPerThreadgroup};
    tables.sources.arrays[DriverArgumentOffset::driver] = {&driver, sizeof driver};
    emit(program, tables, launch);
}

void ComputeUSCStateLoader::emit(const ComputeProgramVariant& program, const LaunchTables& tables,
                                 const Launch& launch) {
    const auto& encoder = program.loadState.encoder;
    ImageBlock image;
    if (imageBlockMemory(program) != 0) {
        image = {divideUp(program.imageBlockSampleSize, 4) - 1, 1, imageWidth, imageHeight};
    }
    auto header = program.launch.header;
    auto word = program.launch.program;
    const auto written =
        writeProgram(placeProgram(_buffers, {_argumentPool, poolPrograms}, program), program,
                     encoder.computeHeader(image, launch.threadgroupMemory), tables);
    tracker.append(program, written);
    word.set<LaunchProgram::Address>(written.gpu);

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
