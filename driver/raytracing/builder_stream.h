/// Launches of the kernels that build trees and look after them, and memory for what they are told.
/// Everything goes through a compute encoder that only the builder uses.
#pragma once

#include <cstdint>
#include <cstring>
#include <deque>

#include "driver/compute/compute_encoder.h"
#include "driver/hardware/bvh_builder_records.h"

namespace Zarn {

/// Where most kernels of a build or refit find its parameters.
constexpr std::uint32_t paramsSlot = 7;
constexpr std::uint32_t simdGroup = 32;  ///< threads

/// Memory that kernels are given.
struct BuilderBuffer {
    std::uint64_t gpuAddress = 0;
    std::uint8_t* cpuAddress = nullptr;
    std::uint64_t length = 0;
    GantrelTellanResource* resource = nullptr;  ///< none when it is resident anyway

    /// The end of it.
    BuilderBuffer from(std::uint64_t offset) const {
        return {gpuAddress + offset, cpuAddress ? cpuAddress + offset : nullptr, length - offset,
                resource};
    }
};
BuilderBuffer builderBufferOf(const GantrelTellanAccelerationStructure& structure);

class BuilderStream {
public:
    explicit BuilderStream(ZarnFenworFamilyComputeContext& encoder);

    ZarnFenworFamilyComputeContext& encoder;
    Device& device;
    const std::uint32_t generation;  ///< of the GPU's traversal

    // ---- Memory of the command buffer, zeroed. Without any left, nothing runs any more.

    BuilderBuffer allocateInline(std::uint64_t size, bool writable);
    /// Large ones are buffers of their own.
    BuilderBuffer BuilderBufferForPrivateAllocation(std::uint64_t size, bool writable);
    template <class T>
    BuilderBuffer copyOf(const T& value, bool writable = false) {
        const auto buffer = allocateInline(sizeof value, writable);
        std::memcpy(buffer.cpuAddress, &value, sizeof value);
        return buffer;
    }
    bool hasFailed() const { return _hasFailed; }

    enum Usage : std::uint32_t { reads = 1, writes = 3 };
    /// For all launches until `forgetUses`, which keep it alive. Nothing happens without one.
    void use(GantrelTellanResource* resource, Usage usage);
    /// What waits should be launched before more is added.
    bool usesMuch() const { return context().usesMuchForTask(); }
    /// Nothing waits any more.
    void forgetUses();

    // ---- Launches. Later ones wait for earlier ones.

    struct Kernel {
        Kernel(std::uint32_t number, bool forInstances = false)
            : number(number), forInstances(forInstances) {}
        std::uint32_t number;
        bool forInstances;
    };
    void bind(std::uint32_t slot, const BuilderBuffer& buffer);
    void bindAddress(std::uint32_t slot, std::uint64_t address) { bind(slot, {address}); }
    template <class T>
    void bindValue(std::uint32_t slot, const T& value) {
        bind(slot, copyOf(value));
    }
    void setThreadgroupMemoryLength(std::uint32_t bytes, std::uint32_t index) {
        encoder.setThreadgroupMemoryLength(bytes, index);
    }

    std::uint32_t maximumThreads(Kernel kernel) const;  ///< of a threadgroup
    void runThreadgroups(Kernel kernel, std::uint64_t threadgroups, std::uint32_t threads);
    void runThreads(Kernel kernel, const ComputeSize& grid, std::uint32_t threads);
    void runThreads(Kernel kernel, std::uint64_t count, std::uint32_t threads);
    void runOnce(Kernel kernel) { runThreadgroups(kernel, 1, 1); }
    /// A `BVHLaunchSize` lies there when the GPU gets that far.
    void runFromMemory(Kernel kernel, std::uint64_t size);

    /// A count that is in memory by then.
    struct CountSource {
        std::uint64_t address;
        std::uint8_t bytes = 4;
        GantrelTellanResource* resource = nullptr;
    };
    struct ThreadRule {
        std::uint32_t elementsPerThread = 1, fewestThreads = 0, threadsPerElement = 1;
    };
    /// `elementsPerThread`: unless it is empty, the number of the rule lies there.
    void dispatchWithIndirectThreadCountExtended(Kernel kernel, const CountSource& count,
                                                 const BuilderBuffer& elementsPerThread,
                                                 const ThreadRule& rule);

    /// For kernel traces.
    enum class Event : std::uint32_t { build = 0x300, refit, copy };
    void trace(Event event, std::uint64_t first, std::uint64_t second = 0, std::uint64_t third = 0,
               std::uint64_t fourth = 0) const;

private:
    ComputeContext& context() const { return encoder.impl(); }
    const ComputePipeline& pipelineOf(Kernel kernel) const;
    bool select(Kernel kernel);

    bool _hasFailed = false;
    std::deque<std::vector<std::uint8_t>> _unused;  ///< in place of memory that there was not
    GantrelTellanResource* _knownBlocks[2]{};       ///< by `writable`
};

}  // namespace Zarn
