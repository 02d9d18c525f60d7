/// Compute pipelines: a program with everything that it may call, ready to be dispatched. Encoders
/// and indirect commands read them without a lock; nothing changes once a pipeline has been made.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "driver/programs/dynamic_loader.h"
#include "driver/submission/spill_info.h"
#include "platform/gantrel/pipeline_state.h"

namespace Zarn {

class ComputeProgramVariant;

class ComputePipeline {
public:
    /// A program that calls nobody. The driver's own pipelines are no more than this.
    explicit ComputePipeline(std::shared_ptr<const ComputeProgramVariant> variant);
    /// A program that was linked; `linked` says what it needs together with all others.
    ComputePipeline(std::shared_ptr<const ComputeProgramVariant> variant,
                    const DynamicLoader::RuntimeState& linked);

    std::shared_ptr<const ComputeProgramVariant> variant;

    std::uint32_t maximumThreads = 0;  ///< of a threadgroup
    std::uint32_t registers = 0;
    std::uint64_t stackBytes = 0;  ///< per thread, down to the deepest call
    SpillParamsCommon spill;
    /// Threadgroup memory that the program takes beside its own and that of its arguments.
    std::uint32_t memoryPerThread = 0, memoryPerSIMDGroup = 0;

    /// Through these two, linked code finds what it needs. None for a program that was not linked.
    std::shared_ptr<const HeapBuffer> offsetTable, constructorTable;
    /// Linked code stores to textures, so the caches must be flushed behind it.
    bool hasTextureStores = false;
    /// Linked code asks for the shape of its threadgroup, which therefore must stay as it is.
    bool keepsThreadgroupShape = false;
};

}  // namespace Zarn

class ZarnFenworFamilyComputePipeline final : public _TLQComputePipelineState {
public:
    bool initWithDevice(TLQHeld<GantrelTellanDevice> device, std::string label,
                        std::unique_ptr<const Zarn::ComputePipeline> implementation);

    const Zarn::ComputePipeline& impl() const { return *_impl; }

    void enumResources(const std::function<void(GantrelTellanResource&)>& visit) override;

    std::uint64_t threadExecutionWidth() const override { return 32; }
    std::uint64_t maxTotalThreadsPerThreadgroup() const override { return _impl->maximumThreads; }
    std::uint64_t staticThreadgroupMemoryLength() const override;
    std::uint64_t imageblockMemoryLengthForDimensions(TLQSize dimensions) const override;
    std::uint64_t getComputeKernelTelemetryID() const override;
    /// What indirect commands hold for the pipeline.
    std::uint64_t uniqueIdentifier() const override;
    std::uint64_t allocatedSize() const override;

private:
    std::unique_ptr<const Zarn::ComputePipeline> _impl;
};
