/// What makes a pipeline usable in indirect command buffers: a record that commands copy, and that
/// kernels on the GPU find by the pipeline's index.
#pragma once

#include <cstdint>
#include <memory>

#include "driver/hardware/indirect_command_buffer.h"
#include "driver/resources/heap.h"
#include "driver/resources/mempool.h"

namespace Zarn {

class ComputePipeline;

class IndirectPipeline {
public:
    /// The application may name the index. None when it is not free.
    static std::unique_ptr<const IndirectPipeline> make(const ComputePipeline& pipeline,
                                                        std::uint64_t resourceIndex);

    const IndirectPipelineRecord& record() const {
        return *reinterpret_cast<const IndirectPipelineRecord*>(_memory.cpuAddress());
    }
    std::uint64_t gpuAddress() const;
    std::uint32_t resourceIndex() const { return _slot.index(); }
    GantrelTellanResource* resource() const { return _memory.resource(); }

private:
    IndirectPipeline() = default;

    HeapBuffer _memory;
    RangeAllocation _slot;
};

}  // namespace Zarn
