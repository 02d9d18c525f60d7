/// Bases of pipeline states: programs with everything that is fixed for them, ready to be set on an
/// encoder. The driver derives its own and overrides what it has.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "platform/gantrel/resource.h"
#include "platform/tellan/held.h"
#include "platform/tellan/tlq_function.h"
#include "platform/tellan/tlq_reflection.h"

class GantrelTellanDevice;

/// By kind of program, such as "compute".
using TLQPipelineBinaries = std::map<std::string, std::vector<Ref<_TLQPipelineStateBinary>>>;

// The parameters of a default body are there for its reader.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

class _TLQComputePipelineState : public _TLQAllocation {
public:
    _TLQComputePipelineState() { _allocationType = TLQAllocationTypeComputePipelineState; }
    bool initWithDevice(TLQHeld<GantrelTellanDevice> device, std::string label) {
        _device = std::move(device);
        _label = std::move(label);
        return bool(_device);
    }

    GantrelTellanDevice* device() const { return _device.get(); }
    const std::string& label() const { return _label; }

    /// None when the device was not asked for it.
    Ref<TLQComputePipelineReflection> reflection;

    virtual std::uint64_t threadExecutionWidth() const { return notSupported(__func__); }
    virtual std::uint64_t maxTotalThreadsPerThreadgroup() const { return notSupported(__func__); }
    virtual std::uint64_t staticThreadgroupMemoryLength() const { return notSupported(__func__); }
    virtual std::uint64_t imageblockMemoryLengthForDimensions(TLQSize dimensions) const {
        return notSupported(__func__);
    }
    virtual std::uint64_t getComputeKernelTelemetryID() const { return notSupported(__func__); }
    virtual std::uint64_t uniqueIdentifier() const { return notSupported(__func__); }
    virtual std::uint64_t resourceIndex() const { return notSupported(__func__); }
    virtual std::uint64_t allocatedSize() const { return notSupported(__func__); }
    virtual TLQPipelineBinaries pipelineBinaries() const { return notSupported(__func__); }

    /// None for a function that is not linked to the pipeline.
    virtual Ref<_TLQFunctionHandle> functionHandleWithFunction(_TLQFunction* function) const {
        return notSupported(__func__);
    }
    virtual Ref<_TLQFunctionHandle> functionHandleWithName(const std::string& name) const {
        return notSupported(__func__);
    }
    virtual Ref<GantrelTellanVisibleFunctionTable> newVisibleFunctionTableWithDescriptor(
        TLQVisibleFunctionTableDescriptor* descriptor) {
        return notSupported(__func__);
    }
    virtual Ref<GantrelTellanIntersectionFunctionTable> newIntersectionFunctionTableWithDescriptor(
        TLQIntersectionFunctionTableDescriptor* descriptor) {
        return notSupported(__func__);
    }
    virtual Ref<_TLQComputePipelineState> newComputePipelineStateWithAdditionalBinaryFunctions(
        const std::vector<Ref<_TLQFunction>>& functions, Ref<TLQError>* error = nullptr) {
        return notSupported(__func__);
    }

private:
    TLQHeld<GantrelTellanDevice> _device;
    std::string _label;
};

#pragma GCC diagnostic pop
