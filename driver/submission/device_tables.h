/// Programs name states and objects by their index in arrays of the device. These can move, so each
/// record learns where they are, and its encoder tells the programs.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "driver/hardware/kernel_records.h"
#include "driver/hardware/pass_constants.h"
#include "driver/resources/mempool.h"

namespace Zarn {

class ContextCommon;

class DeviceTables {
public:
    struct Addresses {
        std::uint64_t imageStates, pixelBackEndStates, imageExtras, samplerStates;
        std::uint64_t pipelines, functionTables, accelerationStructures, tensorStates;
        std::uint64_t indirectCommandBuffers;
    };
    /// Makes the arrays resident in the open record, and tells it of the samplers. None when it
    /// knows all of that already.
    std::optional<Addresses> use(ContextCommon& context, SamplerPool& samplers);
    /// Another record is open.
    void forget() { _generation.reset(); }

private:
    std::optional<std::uint32_t> _generation;  ///< of the arrays that the record knows
    std::uint32_t _samplerGeneration = 0;      ///< of the samplers that it knows
    std::array<Mempool::ChunkInfo, 3> _images{}, _samplers{}, _pipelines{}, _functionTables{},
        _accelerationStructures{}, _tensors{}, _indirectCommandBuffers{};
};

/// Makes it resident; 0 when the command buffer has none.
std::uint64_t usePrivateData(ContextCommon& context);

}  // namespace Zarn
