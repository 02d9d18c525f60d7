/// Turns one dispatch into what the GPU reads: the program's argument block, a copy of its
/// state-load program with the addresses of the moment, and the launch itself.
#pragma once

#include <cstdint>

#include "driver/compute/argument_tables.h"
#include "driver/programs/state_loader_programs_tracker.h"
#include "driver/submission/data_buffers.h"

namespace Zarn {

class ComputeProgramVariant;
struct ZarnGPUCoreConfig;

/// What compute encoders want of the data-buffer pools.
DataBufferConfigurations dataBufferConfigs(const ZarnGPUCoreConfig& cores);

/// Where a launch takes its size from.
enum class LaunchForm : std::uint8_t {
    direct,
    threadgroupsFromMemory,  ///< the threads of a threadgroup are still the encoder's
    allFromMemory,
};

class ComputeUSCStateLoader {
public:
    /// `argumentPool`: where argument blocks go.
    ComputeUSCStateLoader(DataBufferAllocator& buffers, eZarnDataBufferPools argumentPool)
        : _buffers(buffers), _argumentPool(argumentPool) {}

    /// The image that threadgroups keep in their memory, if the program has one.
    std::uint32_t imageWidth = 0, imageHeight = 0;
    std::uint64_t imageBlockMemory(const ComputeProgramVariant& program) const;

    struct Launch {
        eZarnDataBufferPools stream;
        LaunchForm form = LaunchForm::direct;
        std::uint64_t sizeAddress = 0;        ///< of what memory says
        std::uint32_t threadgroupMemory = 0;  ///< in bytes, without the image's
        DataBufferAllocator::StreamLink link{};
    };
    /// Threads and grid are those of the driver's table, which is one of `tables`. It also gets to
    /// know where the block lies.
    void emitComputeProgramVariantAndArguments(const ComputeProgramVariant& program,
                                               ComputeDriverArgumentTable& driver,
                                               const StageTables& tables, const Launch& launch);
    /// For programs with other tables.
    void emit(const ComputeProgramVariant& program, const StageTables& tables,
              const ComputeSize& grid, const ComputeSize& threadsPerThreadgroup,
              const Launch& launch);

    /// Whoever captures programs enables it.
    StateLoaderProgramsTracker tracker;

private:
    DataBufferAllocator& _buffers;
    const eZarnDataBufferPools _argumentPool;
};

}  // namespace Zarn
