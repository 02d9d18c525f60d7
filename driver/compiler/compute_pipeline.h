/// Compute pipelines: a program with everything that it may call, ready to be dispatched. Encoders
/// and indirect commands read them without a lock; nothing changes once a pipeline has been made.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "driver/compiler/function_table_copies.h"
#include "driver/compiler/indirect_pipeline.h"
#include "driver/compiler/program_linkage.h"
#include "driver/submission/spill_info.h"
#include "platform/gantrel/pipeline_state.h"

namespace Zarn {

class ComputeProgramVariant;

class ComputePipeline {
public:
    /// A program that calls nobody. The driver's own pipelines are no more than this.
    explicit ComputePipeline(std::shared_ptr<const ComputeProgramVariant> variant);
    /// With what linking gave to the program, if it was linked.
    ComputePipeline(std::shared_ptr<const ComputeProgramVariant> variant, LinkedCode linked);
    /// The program, or a copy of it, linked. None when something is missing or too large; `error`
    /// then says what.
    static std::unique_ptr<ComputePipeline> link(
        const std::shared_ptr<const ComputeProgramVariant>& program, const ProgramLinkage& linkage,
        std::string& error);
    /// The same with code of its own. It needs nothing of the original. None without memory.
    std::unique_ptr<ComputePipeline> clone() const;
    /// The same with more functions to call; tables of either are good for both. None when they
    /// cannot be linked; `error` may then say more.
    std::unique_ptr<ComputePipeline> extend(const std::vector<Ref<_TLQFunction>>& binaryFunctions,
                                            std::string& error) const;

    std::shared_ptr<const ComputeProgramVariant> variant;

    std::uint32_t maximumThreads = 0;  ///< of a threadgroup
    std::uint32_t registers = 0;
    std::uint64_t stackBytes = 0;  ///< of a thread, down to the deepest call
    SpillParamsCommon spill;
    LinkedCode linked;       ///< empty for a program that calls nobody
    ProgramLinkage linkage;  ///< as it was linked
    FunctionHandles functions;
    std::shared_ptr<FunctionTableSet> functionTables = std::make_shared<FunctionTableSet>();
    /// Of a copy, when the original has such tables.
    std::shared_ptr<FunctionTableCopies> tableCopies;

    /// What threads and SIMD groups keep in the memory of their threadgroup, in bytes: those of the
    /// program, and those of functions that are linked to it.
    std::uint64_t memoryOfThreads(std::uint64_t threads) const;
    /// Everything that must be resident while it runs.
    template <class Visitor>
    void enumResources(Visitor&& visit) const {
        _memory.each(visit);
    }
    /// The same for what a dispatch binds, at most.
    std::uint32_t mostResources = 0;
    /// For tools that sample addresses: where its code lies, and whose it is.
    void appendProgramAddressTables(std::vector<Ref<_TLQProgramAddressTableMappedBinary>>& tables,
                                    const std::string& type = "compute") const;

private:
    void comeFrom(const ComputePipeline& source);

    EarlierFunctions _earlier;
    PipelineMemory _memory;
};

}  // namespace Zarn

class ZarnFenworFamilyComputePipeline final : public _TLQComputePipelineState {
public:
    bool initWithDevice(TLQHeld<GantrelTellanDevice> device, std::string label,
                        std::unique_ptr<const Zarn::ComputePipeline> implementation,
                        std::uint64_t resourceIndex = 0);

    const Zarn::ComputePipeline& impl() const { return *_impl; }
    /// None unless the application asked for it.
    const Zarn::IndirectPipeline* indirect() const { return _indirect.get(); }

    void enumResources(const std::function<void(GantrelTellanResource&)>& visit) override;
    void emitLabel(bool isAgain) const override;

    std::uint64_t threadExecutionWidth() const override { return 32; }
    std::uint64_t maxTotalThreadsPerThreadgroup() const override { return _impl->maximumThreads; }
    std::uint64_t staticThreadgroupMemoryLength() const override;
    std::uint64_t imageblockMemoryLengthForDimensions(TLQSize dimensions) const override;
    std::uint64_t getComputeKernelTelemetryID() const override;
    Ref<TLQFunctionReflection> functionReflectionWithFunctionDescriptor(
        TLQFunctionDescriptor* descriptor) const override;
    /// What indirect commands hold for the pipeline.
    std::uint64_t uniqueIdentifier() const override;
    /// What argument buffers hold for it; 0 without support for indirect command buffers.
    std::uint64_t resourceIndex() const override {
        return _indirect ? _indirect->resourceIndex() : 0;
    }
    std::uint64_t allocatedSize() const override;
    TLQPipelineBinaries pipelineBinaries() const override;

    Ref<_TLQFunctionHandle> functionHandleWithFunction(_TLQFunction* function) const override;
    Ref<_TLQFunctionHandle> functionHandleWithName(const std::string& name) const override;
    Ref<GantrelTellanVisibleFunctionTable> newVisibleFunctionTableWithDescriptor(
        TLQVisibleFunctionTableDescriptor* descriptor) override;
    Ref<GantrelTellanIntersectionFunctionTable> newIntersectionFunctionTableWithDescriptor(
        TLQIntersectionFunctionTableDescriptor* descriptor) override;
    Ref<_TLQComputePipelineState> newComputePipelineStateWithAdditionalBinaryFunctions(
        const std::vector<Ref<_TLQFunction>>& functions, Ref<TLQError>* error = nullptr) override;
    Ref<_TLQFunctionHandle> functionHandleWithBinaryFunction(
        _TLQ4BinaryFunction* function) const override;
    Ref<_TLQComputePipelineState> newComputePipelineStateWithBinaryFunctions(
        const std::vector<Ref<_TLQ4BinaryFunction>>& functions,
        Ref<TLQError>* error = nullptr) override;

private:
    std::unique_ptr<const Zarn::ComputePipeline> _impl;
    std::unique_ptr<const Zarn::IndirectPipeline> _indirect;
    /// Functions of its tables may be called through this pipeline too.
    Ref<ZarnFenworFamilyComputePipeline> _basePipeline;
};
