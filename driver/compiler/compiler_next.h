/// The compiler object of version 4: the classic factories, asked in another way.
#pragma once

#include "driver/compiler/factories_next.h"

class ZarnFenworFamilyCompiler final : public _TLQ4Compiler {
public:
    bool initWithDevice(Ref<ZarnFenworFamilyDevice> device, TLQ4CompilerDescriptor* descriptor);

    Ref<_TLQDynamicLibrary> newDynamicLibrary(TLQLibrary* library, Ref<TLQError>* error) override;
    Ref<_TLQ4CompilerTask> newDynamicLibrary(TLQLibrary* library,
                                             TLQDynamicLibraryHandler handler) override;
    Ref<_TLQComputePipelineState> newComputePipelineStateWithDescriptor(
        TLQ4ComputePipelineDescriptor* descriptor,
        TLQ4PipelineStageDynamicLinkingDescriptor* dynamicLinkingDescriptor,
        TLQ4CompilerTaskOptions* compilerTaskOptions, Ref<TLQError>* error) override;
    Ref<_TLQ4CompilerTask> newComputePipelineStateWithDescriptor(
        TLQ4ComputePipelineDescriptor* descriptor,
        TLQ4PipelineStageDynamicLinkingDescriptor* dynamicLinkingDescriptor,
        TLQ4CompilerTaskOptions* compilerTaskOptions, TLQComputePipelineHandler handler) override;
    Ref<_TLQRenderPipelineState> newRenderPipelineStateWithDescriptor(
        TLQ4PipelineDescriptor* descriptor,
        TLQ4RenderPipelineDynamicLinkingDescriptor* dynamicLinkingDescriptor,
        TLQ4CompilerTaskOptions* compilerTaskOptions, Ref<TLQError>* error) override;
    Ref<_TLQ4CompilerTask> newRenderPipelineStateWithDescriptor(
        TLQ4PipelineDescriptor* descriptor,
        TLQ4RenderPipelineDynamicLinkingDescriptor* dynamicLinkingDescriptor,
        TLQ4CompilerTaskOptions* compilerTaskOptions, TLQRenderPipelineHandler handler) override;
    Ref<_TLQRenderPipelineState> newRenderPipelineStateBySpecializationWithDescriptor(
        TLQ4PipelineDescriptor* descriptor, _TLQRenderPipelineState* pipeline,
        Ref<TLQError>* error) override;
    Ref<_TLQ4CompilerTask> newRenderPipelineStateBySpecializationWithDescriptor(
        TLQ4PipelineDescriptor* descriptor, _TLQRenderPipelineState* pipeline,
        TLQRenderPipelineHandler handler) override;
    Ref<_TLQ4BinaryFunction> newBinaryFunctionWithDescriptor(
        TLQ4BinaryFunctionDescriptor* descriptor, TLQ4CompilerTaskOptions* compilerTaskOptions,
        Ref<TLQError>* error) override;
    Ref<_TLQ4CompilerTask> newBinaryFunctionWithDescriptor(
        TLQ4BinaryFunctionDescriptor* descriptor, TLQ4CompilerTaskOptions* compilerTaskOptions,
        TLQ4BinaryFunctionHandler handler) override;

private:
    // What both forms of a request have in common.
    Zarn::Creation<_TLQDynamicLibrary> dynamicLibrary(TLQLibrary* library) const;
    Zarn::Creation<_TLQComputePipelineState> computePipeline(
        TLQ4ComputePipelineDescriptor* descriptor,
        TLQ4PipelineStageDynamicLinkingDescriptor* dynamicLinkingDescriptor,
        TLQ4CompilerTaskOptions* compilerTaskOptions) const;
    Zarn::Creation<_TLQRenderPipelineState> renderPipeline(
        TLQ4PipelineDescriptor* descriptor,
        TLQ4RenderPipelineDynamicLinkingDescriptor* dynamicLinkingDescriptor,
        TLQ4CompilerTaskOptions* compilerTaskOptions) const;
    Zarn::Creation<_TLQRenderPipelineState> specialization(TLQ4PipelineDescriptor* descriptor,
                                                           _TLQRenderPipelineState* pipeline) const;
    Zarn::Creation<_TLQ4BinaryFunction> binaryFunction(
        TLQ4BinaryFunctionDescriptor* descriptor,
        TLQ4CompilerTaskOptions* compilerTaskOptions) const;

    Ref<ZarnFenworFamilyDevice> _device;
};
