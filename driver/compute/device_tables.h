/// What the driver tells all programs of a compute pass. They name states and objects by their
/// index in arrays of the device, which can move, so each record learns where they are.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "driver/resources/mempool.h"

namespace Zarn {

class ComputeContext;
struct ZarnComputeCommandRec;

class DeviceTables {
public:
    explicit DeviceTables(ComputeContext& context) : _context(context) {}

    /// For the next dispatch of the open record.
    void bind(ZarnComputeCommandRec& record);
    /// Afterwards nothing is bound, or another record is open.
    void forget() { _generation.reset(); }

private:
    std::uint64_t usePrivateData();

    ComputeContext& _context;
    std::optional<std::uint32_t> _generation;  ///< of the arrays that are bound
    std::array<Mempool::ChunkInfo, 3> _images{}, _samplers{}, _pipelines{}, _functionTables{},
        _accelerationStructures{}, _tensors{}, _indirectCommandBuffers{};
};

}  // namespace Zarn
