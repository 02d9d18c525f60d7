/// Bases of pipeline states: programs with everything that is fixed for them, ready to be set on an
/// encoder. The driver derives its own and overrides what it has.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/gantrel/resource.h"
#include "platform/tellan/held.h"
#include "platform/tellan/tlq_function.h"
#include "platform/tellan/tlq_reflection.h"

class GantrelTellanDevice;
class TLQ4PipelineDescriptor;
class TLQ4RenderPipelineBinaryFunctionsDescriptor;
class TLQRenderPipelineFunctionsDescriptor;
class _TLQ4BinaryFunction;

// The parameters of a default body are there for its reader.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

/// What pipelines of all kinds have.
class _TLQPipelineState : public _TLQAllocation {
public:
    bool initWithDevice(TLQHeld<GantrelTellanDevice> device, std::string label) {
        _device = std::move(device);
        _label = std::move(label);
        return bool(_device);
    }

    GantrelTellanDevice* device() const { return _device.get(); }
    const std::string& label() const { return _label; }
    /// Tells tools what the pipeline is called, when it is made or again to those that came late.
    virtual void emitLabel(bool isAgain) const {}

    virtual std::uint64_t uniqueIdentifier() const { return notSupported(__func__); }
    virtual std::uint64_t resourceIndex() const { return notSupported(__func__); }
    virtual std::uint64_t allocatedSize() const { return notSupported(__func__); }
    virtual TLQPipelineBinaries pipelineBinaries() const { return notSupported(__func__); }

    /// Originals of the functions that it is made of, null where there is none for its device.
    /// While it lives, whoever names those again finds them compiled.
    std::vector<Ref<_TLQFunction>> functions;

private:
    TLQHeld<GantrelTellanDevice> _device;
    std::string _label;
};

class _TLQComputePipelineState : public _TLQPipelineState {
public:
    _TLQComputePipelineState() { _allocationType = TLQAllocationTypeComputePipelineState; }

    /// None when the device was not asked for it.
    Ref<TLQComputePipelineReflection> reflection;
    TLQStageReports reports;

    virtual std::uint64_t threadExecutionWidth() const { return notSupported(__func__); }
    virtual std::uint64_t maxTotalThreadsPerThreadgroup() const { return notSupported(__func__); }
    virtual std::uint64_t staticThreadgroupMemoryLength() const { return notSupported(__func__); }
    virtual std::uint64_t imageblockMemoryLengthForDimensions(TLQSize dimensions) const {
        return notSupported(__func__);
    }
    virtual std::uint64_t getComputeKernelTelemetryID() const { return notSupported(__func__); }
    /// None when nobody asked for a reflection of the pipeline.
    virtual Ref<TLQFunctionReflection> functionReflectionWithFunctionDescriptor(
        TLQFunctionDescriptor* descriptor) const {
        return notSupported(__func__);
    }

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
    /// Another pipeline, which can call more functions. Handles and tables of this one serve it as
    /// well, but not for functions that have memory of their own for each thread, or bind resources
    /// themselves: it has other handles for those, and needs tables that hold them.
    virtual Ref<_TLQComputePipelineState> newComputePipelineStateWithAdditionalBinaryFunctions(
        const std::vector<Ref<_TLQFunction>>& functions, Ref<TLQError>* error = nullptr) {
        return notSupported(__func__);
    }

    // Version 4: the same for functions that a compiler object made.
    virtual Ref<_TLQFunctionHandle> functionHandleWithBinaryFunction(
        _TLQ4BinaryFunction* function) const {
        return notSupported(__func__);
    }
    virtual Ref<_TLQComputePipelineState> newComputePipelineStateWithBinaryFunctions(
        const std::vector<Ref<_TLQ4BinaryFunction>>& functions, Ref<TLQError>* error = nullptr) {
        return notSupported(__func__);
    }
};

/// `stage`: a single one, see `TLQRenderStages`.
class _TLQRenderPipelineState : public _TLQPipelineState {
public:
    _TLQRenderPipelineState() { _allocationType = TLQAllocationTypeRenderPipelineState; }

    /// None when the device was not asked for it.
    Ref<TLQRenderPipelineReflection> reflection;
    TLQStageReports vertexReports, fragmentReports, tileReports, objectReports, meshReports;

    virtual std::uint64_t getVertexShaderTelemetryID() const { return notSupported(__func__); }
    virtual std::uint64_t getFragmentShaderTelemetryID() const { return notSupported(__func__); }
    virtual std::uint64_t maxTotalThreadsPerThreadgroup() const { return notSupported(__func__); }
    virtual std::uint64_t maxTotalThreadsPerObjectThreadgroup() const {
        return notSupported(__func__);
    }
    virtual std::uint64_t maxTotalThreadsPerMeshThreadgroup() const {
        return notSupported(__func__);
    }
    virtual std::uint64_t maxTotalThreadgroupsPerMeshGrid() const { return notSupported(__func__); }
    virtual std::uint64_t objectThreadExecutionWidth() const { return notSupported(__func__); }
    virtual std::uint64_t meshThreadExecutionWidth() const { return notSupported(__func__); }
    virtual std::uint64_t staticThreadgroupMemoryLength() const { return notSupported(__func__); }
    virtual std::uint64_t maxTileStorageLength() const { return notSupported(__func__); }
    virtual std::uint64_t imageblockSampleLength() const { return notSupported(__func__); }
    virtual std::uint64_t imageblockMemoryLengthForDimensions(TLQSize dimensions) const {
        return notSupported(__func__);
    }

    virtual Ref<TLQFunctionReflection> functionReflectionWithFunctionDescriptor(
        TLQFunctionDescriptor* descriptor, std::uint64_t stage) const {
        return notSupported(__func__);
    }

    /// Programs as tools disassemble them; none for a stage that the pipeline lacks.
    virtual Ref<platform::Data> newVertexShaderDebugInfo() const { return notSupported(__func__); }
    virtual Ref<platform::Data> newFragmentShaderDebugInfo() const {
        return notSupported(__func__);
    }
    virtual Ref<platform::Data> newTileShaderDebugInfo() const { return notSupported(__func__); }
    virtual Ref<platform::Data> newObjectShaderDebugInfo() const { return notSupported(__func__); }
    virtual Ref<platform::Data> newMeshShaderDebugInfo() const { return notSupported(__func__); }

    /// None for a function that is not linked to the stage.
    virtual Ref<_TLQFunctionHandle> functionHandleWithFunction(_TLQFunction* function,
                                                               std::uint64_t stage) const {
        return notSupported(__func__);
    }
    virtual Ref<_TLQFunctionHandle> functionHandleWithName(const std::string& name,
                                                           std::uint64_t stage) const {
        return notSupported(__func__);
    }
    virtual Ref<GantrelTellanVisibleFunctionTable> newVisibleFunctionTableWithDescriptor(
        TLQVisibleFunctionTableDescriptor* descriptor, std::uint64_t stage) {
        return notSupported(__func__);
    }
    virtual Ref<GantrelTellanIntersectionFunctionTable> newIntersectionFunctionTableWithDescriptor(
        TLQIntersectionFunctionTableDescriptor* descriptor, std::uint64_t stage) {
        return notSupported(__func__);
    }

    // Other pipelines, made of this one. It stays as it is.

    /// Version 4: shows what the pipeline has left open.
    virtual Ref<TLQ4PipelineDescriptor> newRenderPipelineDescriptorForSpecialization() const;
    /// `pipeline` with what the descriptor says about open state; itself when nothing is open.
    virtual Ref<_TLQRenderPipelineState> newRenderPipelineStateBySpecializationWithDescriptor(
        TLQ4PipelineDescriptor* descriptor, _TLQPipelineState* pipeline,
        Ref<TLQError>* error = nullptr) {
        return notSupported(__func__);
    }
    /// Handles and tables serve it as with compute pipelines.
    virtual Ref<_TLQRenderPipelineState> newRenderPipelineStateWithAdditionalBinaryFunctions(
        TLQRenderPipelineFunctionsDescriptor* functions, Ref<TLQError>* error = nullptr) {
        return notSupported(__func__);
    }

    // Version 4: the same for functions that a compiler object made.
    virtual Ref<_TLQFunctionHandle> functionHandleWithBinaryFunction(_TLQ4BinaryFunction* function,
                                                                     std::uint64_t stage) const {
        return notSupported(__func__);
    }
    virtual Ref<_TLQRenderPipelineState> newRenderPipelineStateWithBinaryFunctions(
        TLQ4RenderPipelineBinaryFunctionsDescriptor* functions, Ref<TLQError>* error = nullptr) {
        return notSupported(__func__);
    }
};

#pragma GCC diagnostic pop
