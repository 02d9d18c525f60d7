/*
 * Describes the buffer pools of compute encoders and encodes dispatches into memory that the GPU
 * reads. For each dispatch, `emit` first has the program written together with its tables and
 * local memory sizes, then puts the address of that copy into the program word, and last places a
 * launch in the chosen control stream. The path with a driver's table fills in two memory sizes
 * and then joins the same `emit`. Width and height of the image are shared state: they must be set
 * before a dispatch, since the memory size and the image block data both come from them.
 */
#include "driver/compute/state_loader.h"

#include <new>

#include "driver/common/bits.h"
#include "driver/compute/compute_bindings.h"
#include "driver/hardware/compute_words.h"
#include "driver/hardware/kernel_calls.h"
#include "driver/hardware/mesh_draws.h"
#include "driver/programs/compute_variant.h"
#include "driver/submission/context_common.h"

namespace Zarn {

// The arguments pool and the render stream depend on `cores`, so the result holds only for the
// configuration passed in.
DataBufferConfigurations dataBufferConfigs(const ZarnGPUCoreConfig& cores) {
    constexpr std::uint32_t usage = resourceUsageRead, usageFragments = resourceUsageFragmentRead,
                            usageGeometry = resourceUsageEveryStageRead;
    const auto saved = std::uint32_t(ContextSwitcherGen3(cores).compute);
    DataBufferConfigurations pools{};
    // A pool that nothing below fills in keeps a usage of 0.
    for (auto& pool : pools) pool.usage = 0;
    pools[poolRecords] = pools[poolPrograms] = {8192, 0, 0, usage};
    pools[poolArguments] = {saved + 8192, 512, 0, usage};
    pools[poolBounceBuffer] = {0, 0, 0, usage};
    pools[poolSparseBindings] = {8192, 0, 0, usage};
    pools[poolProxyResource] = pools[poolProgressMarkers] = {64, 0, 0, usage};
    for (const auto stream : {poolComputeStream, poolComputePatchStream, poolComputeRangeStream,
                              poolRecordedLaunches, poolSubstreamStream}) {
        pools[stream] = {8192, 512, 28, usage};
    }
    pools[poolGeometryState] = {8192, 0, 0, usageGeometry};
    // Of blits that are drawn.
    constexpr bool onDemand = true;
    for (const auto pool :
         {poolFragmentTables, poolFragmentPrograms, poolFragmentArguments, poolFastRenderStream}) {
        pools[pool] = {8192, 0, 0, usageFragments, onDemand};
    }
    pools[poolRenderStream] = {8192, streamReserve(cores.tilingSaveBlocks), 8, usage, onDemand};
    pools[poolPrimitiveState] = {8192, 0, 0, usage, onDemand};
    return pools;
}

// Samples are rounded up to 8 bytes and each side to a power of two: 6 bytes at 20 by 10 pixels
// give 8 * (32 * 16) = 4096. The answer 0 means that there is no image, and `emit` then leaves its
// image block at the defaults.
std::uint64_t ComputeUSCStateLoader::imageBlockMemory(const ComputeProgramVariant& program) const {
    const std::uint64_t sample = program.imageBlockSampleSize;
    if (sample == 0 || imageWidth == 0 || imageHeight == 0) return 0;
    const auto pixels = nextPowerOfTwo(imageWidth) * nextPowerOfTwo(imageHeight);
    return roundUp(sample, 8) * roundUp(pixels, 16);
}

// ---- The launch

void ComputeUSCStateLoader::emitComputeProgramVariantAndArguments(
    const ComputeProgramVariant& program, ComputeDriverArgumentTable& driver,
    const StageTables& tables, const Launch& launch) {
    // `driver` is among `tables`, so both sizes must be in it before `emit` passes those to
    // `writeProgram`.
    driver.imageBlockMemory = std::uint32_t(imageBlockMemory(program));
    driver.threadgroupMemory = launch.threadgroupMemory;
    emit(program, tables, driver.grid, driver.threadsPerThreadgroup, launch);
}

void ComputeUSCStateLoader::emit(const ComputeProgramVariant& program, const StageTables& tables,
                                 const ComputeSize& grid, const ComputeSize& size,
                                 const Launch& launch) {
    ImageBlock image;
    if (imageBlockMemory(program) != 0) {
        image = {divideUp(program.imageBlockSampleSize, 4), 1, imageWidth, imageHeight};
    }
    ESLStateLoadEncoderGen1::SpecLM localMemory;
    localMemory.setComputeImageBlockData(image, launch.threadgroupMemory);
    // Copies, because the program is const, while the address and the header bits set below belong
    // to this launch alone.
    auto header = program.launch.header;
    auto word = program.launch.program;
    const auto written =
        writeProgram(placeProgram(_buffers, {_argumentPool, poolPrograms}, program), program,
                     localMemory, tables);
    tracker.append(program, written);
    word.set<LaunchProgram::Address>(written.gpu);

    // Launches are made in place: a copy would have to wait for words that were only just written.
    const auto place = [&](std::size_t bytes) {
        // The stream moves on by exactly `bytes`, so each caller must fill the whole of that room.
        const auto room = _buffers.reserveStream(launch.stream, bytes, launch.link);
        _buffers.advance(launch.stream, bytes);
        return room.cpu;
    };
    const auto threads = [](std::uint32_t count) {
        return ThreadsPerThreadgroup{}.set<ThreadsPerThreadgroup::Threads>(count);
    };
    const auto high = AddressHigh{}.set<AddressHighBits>(launch.sizeAddress);
    const auto low = std::uint32_t(launch.sizeAddress);
    // `grid` counts only in the direct form. The second form still takes `size` from the caller,
    // the third takes neither.
    switch (launch.form) {
        case LaunchForm::direct:
            new (place(sizeof(DirectLaunch)))
                DirectLaunch{header,
                             word,
                             {grid.x, grid.y, grid.z},
                             {threads(size.x), threads(size.y), threads(size.z)}};
            break;
        case LaunchForm::threadgroupsFromMemory:
            header.set<LaunchHeader::IndirectThreadgroups>();
            new (place(sizeof(IndirectLaunch))) IndirectLaunch{
                header, word, high, low, {threads(size.x), threads(size.y), threads(size.z)}};
            break;
        case LaunchForm::allFromMemory:
            header.set<LaunchHeader::FromMemory>();
            new (place(sizeof(LaunchFromMemory))) LaunchFromMemory{header, word, high, low};
            break;
    }
}

}  // namespace Zarn
