/// What makes a pipeline usable in indirect command buffers: a record that commands copy, and that
/// programs on the GPU find by the pipeline's index.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "driver/resources/heap.h"
#include "driver/resources/mempool.h"

namespace Zarn {

class ComputePipeline;
class Device;
class RenderPipeline;
struct IndirectPipelineRecord;
struct IndirectRenderPipelineRecord;

/// Of a pipeline whose programs can run from such buffers.
IndirectPipelineRecord indirectRecord(const ComputePipeline& pipeline);
IndirectRenderPipelineRecord indirectRecord(const RenderPipeline& pipeline);

class IndirectPipeline {
public:
    /// The application may name the index: everybody who names one gets it. None without one.
    template <class Record>
    static std::unique_ptr<const IndirectPipeline> make(Device& device, const Record& record,
                                                        std::uint64_t resourceIndex) {
        return make(device, &record, sizeof record, resourceIndex);
    }

    /// As it was made.
    template <class Record>
    const Record& record() const {
        return *reinterpret_cast<const Record*>(_memory.cpuAddress());
    }
    std::uint64_t gpuAddress() const;
    std::uint32_t resourceIndex() const { return _slot.index(); }
    GantrelTellanResource* resource() const { return _memory.resource(); }

private:
    static std::unique_ptr<const IndirectPipeline> make(Device& device, const void* record,
                                                        std::size_t bytes,
                                                        std::uint64_t resourceIndex);

    HeapBuffer _memory;
    RangeAllocation _slot;
};

}  // namespace Zarn
