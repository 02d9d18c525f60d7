/// Compute pipelines: a program with everything that it may call, ready to be dispatched. Encoders
/// and indirect commands read them without a lock; nothing changes once a pipeline has been made.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "driver/compiler/indirect_pipeline.h"
#include "driver/programs/dynamic_library.h"
#include "driver/programs/dynamic_loader.h"
#include "driver/resources/function_table.h"
#include "driver/submission/spill_info.h"
#include "platform/gantrel/pipeline_state.h"

namespace Zarn {

class ComputeProgramVariant;

/// What a pipeline adds to its program.
struct ComputeLinkage {
    struct Library {
        Ref<ZarnFenworFamilyDynamicLibrary> library;
        TLQRelocations relocations = {};
        Ref<_TLQFunction> function = {};  ///< for a library of one function
    };
    std::vector<Library> libraries = {};
    std::vector<Ref<_TLQFunction>> functions = {};  ///< that the compiler put into the program
    TLQRelocations relocations = {};                ///< of the program itself
    std::uint32_t maxCallStackDepth = 1;

    bool any() const { return !libraries.empty() || !functions.empty() || !relocations.empty(); }
    /// False for a function that was not compiled by itself.
    bool addBinaryFunctions(const std::vector<Ref<_TLQFunction>>& binaryFunctions);
};

class ComputePipeline {
public:
    /// A program that calls nobody. The driver's own pipelines are no more than this.
    explicit ComputePipeline(std::shared_ptr<const ComputeProgramVariant> variant);
    /// A copy of the program, linked. None when something is missing or too large; `error` then
    /// says what.
    static std::unique_ptr<ComputePipeline> link(const ComputeProgramVariant& program,
                                                 const ComputeLinkage& linkage, std::string& error);

    std::shared_ptr<const ComputeProgramVariant> variant;

    std::uint32_t maximumThreads = 0;  ///< of a threadgroup
    std::uint32_t registers = 0;
    std::uint64_t stackBytes = 0;  ///< of a thread, down to the deepest call
    SpillParamsCommon spill;
    /// Threadgroup memory that the program takes beside its own and that of its arguments.
    std::uint32_t memoryPerThread = 0, memoryPerSIMDGroup = 0;

    /// Through these two, linked code finds what it needs. None for a program that was not linked.
    std::shared_ptr<const HeapBuffer> offsetTable, constructorTable;
    /// Linked code stores to textures, so the caches must be flushed behind it.
    bool hasTextureStores = false;
    /// Linked code asks for the shape of its threadgroup, which therefore must stay as it is.
    bool keepsThreadgroupShape = false;
    std::uint32_t linkedThreadLimit = 0;  ///< that libraries declare for threadgroups; 0: none

    /// In the order of `ComputeLinkage::libraries`.
    std::vector<std::shared_ptr<const DynamicLibraryCode>> libraries;

    /// Everything that must be resident while it runs; the same memory may come more than once.
    void enumResources(const std::function<void(GantrelTellanResource&)>& visit) const;
    /// For tools that sample addresses: where its code lies, and whose it is.
    void appendProgramAddressTables(std::vector<Ref<_TLQProgramAddressTableMappedBinary>>& tables,
                                    const std::string& type = "compute") const;
};

}  // namespace Zarn

class ZarnFenworFamilyComputePipeline final : public _TLQComputePipelineState {
public:
    /// `linkage`: as the pipeline was linked; empty if it was not.
    bool initWithDevice(TLQHeld<GantrelTellanDevice> device, std::string label,
                        std::unique_ptr<const Zarn::ComputePipeline> implementation,
                        Zarn::ComputeLinkage linkage = {}, std::uint64_t resourceIndex = 0);

    const Zarn::ComputePipeline& impl() const { return *_impl; }
    /// None unless the application asked for it.
    const Zarn::IndirectPipeline* indirect() const { return _indirect.get(); }

    void enumResources(const std::function<void(GantrelTellanResource&)>& visit) override;
    /// Tells tools what the pipeline is called.
    void emitLabel() const;

    std::uint64_t threadExecutionWidth() const override { return 32; }
    std::uint64_t maxTotalThreadsPerThreadgroup() const override { return _impl->maximumThreads; }
    std::uint64_t staticThreadgroupMemoryLength() const override;
    std::uint64_t imageblockMemoryLengthForDimensions(TLQSize dimensions) const override;
    std::uint64_t getComputeKernelTelemetryID() const override;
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

private:
    void makeFunctionHandles();

    std::unique_ptr<const Zarn::ComputePipeline> _impl;
    std::unique_ptr<const Zarn::IndirectPipeline> _indirect;
    Zarn::ComputeLinkage _linkage;
    std::unordered_map<Ref<_TLQFunction>, Ref<ZarnFenworFamilyFunctionHandle>> _functionHandles;
    const std::shared_ptr<Zarn::FunctionTableSet> _functionTables =
        std::make_shared<Zarn::FunctionTableSet>();
    /// Functions of its tables may be called through this pipeline too.
    Ref<ZarnFenworFamilyComputePipeline> _basePipeline;
};
