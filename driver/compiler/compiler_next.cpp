#include "driver/compiler/compiler_next.h"

#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"

using Zarn::Creation;
using Zarn::Tellan4To3ConversionUtility;

bool ZarnFenworFamilyCompiler::initWithDevice(Ref<ZarnFenworFamilyDevice> device,
                                              TLQ4CompilerDescriptor* descriptor) {
    _device = std::move(device);
    return _TLQ4Compiler::initWithDevice(_device, descriptor);
}

// ---- Dynamic libraries

Creation<_TLQDynamicLibrary> ZarnFenworFamilyCompiler::dynamicLibrary(TLQLibrary* library) const {
    return Creation<_TLQDynamicLibrary>(
        [device = _device, library = Ref<TLQLibrary>(library)](auto* task, auto done) {
            Ref<TLQError> error;
            if (!device->validateDynamicLibrary(library.get(), &error)) return done(nullptr, error);
            device->impl()->shaderFactory->createDynamicLibrary(
                library.get(), nullptr, 0, task != nullptr, std::move(done),
                {.compilerTask = task, .isVersion4 = true});
        });
}

Ref<_TLQDynamicLibrary> ZarnFenworFamilyCompiler::newDynamicLibrary(TLQLibrary* library,
                                                                    Ref<TLQError>* error) {
    return dynamicLibrary(library).now(error);
}

Ref<_TLQ4CompilerTask> ZarnFenworFamilyCompiler::newDynamicLibrary(
    TLQLibrary* library, TLQDynamicLibraryHandler handler) {
    return dynamicLibrary(library).inBackground(std::move(handler));
}

// ---- Compute pipelines

Creation<_TLQComputePipelineState> ZarnFenworFamilyCompiler::computePipeline(
    TLQ4ComputePipelineDescriptor* descriptor,
    TLQ4PipelineStageDynamicLinkingDescriptor* dynamicLinkingDescriptor,
    TLQ4CompilerTaskOptions* compilerTaskOptions) const {
    if (auto* const serializer = pipelineDataSetSerializer()) {
        serializer->addPipelineWithDescriptor(descriptor);
    }
    return Zarn::createComputePipeline(
        {_device, Tellan4To3ConversionUtility::convertBinaryArchives(compilerTaskOptions),
         destinationBinaryArchive()},
        descriptor, dynamicLinkingDescriptor);
}

Ref<_TLQComputePipelineState> ZarnFenworFamilyCompiler::newComputePipelineStateWithDescriptor(
    TLQ4ComputePipelineDescriptor* descriptor,
    TLQ4PipelineStageDynamicLinkingDescriptor* dynamicLinkingDescriptor,
    TLQ4CompilerTaskOptions* compilerTaskOptions, Ref<TLQError>* error) {
    return computePipeline(descriptor, dynamicLinkingDescriptor, compilerTaskOptions).now(error);
}

Ref<_TLQ4CompilerTask> ZarnFenworFamilyCompiler::newComputePipelineStateWithDescriptor(
    TLQ4ComputePipelineDescriptor* descriptor,
    TLQ4PipelineStageDynamicLinkingDescriptor* dynamicLinkingDescriptor,
    TLQ4CompilerTaskOptions* compilerTaskOptions, TLQComputePipelineHandler handler) {
    return computePipeline(descriptor, dynamicLinkingDescriptor, compilerTaskOptions)
        .inBackground(std::move(handler));
}

// ---- Render pipelines

Creation<_TLQRenderPipelineState> ZarnFenworFamilyCompiler::renderPipeline(
    TLQ4PipelineDescriptor* descriptor,
    TLQ4RenderPipelineDynamicLinkingDescriptor* dynamicLinkingDescriptor,
    TLQ4CompilerTaskOptions* compilerTaskOptions) const {
    if (auto* const serializer = pipelineDataSetSerializer()) {
        serializer->addPipelineWithDescriptor(descriptor);
    }
    return Zarn::createRenderPipeline(
        {_device, Tellan4To3ConversionUtility::convertBinaryArchives(compilerTaskOptions),
         destinationBinaryArchive()},
        descriptor, dynamicLinkingDescriptor);
}

Ref<_TLQRenderPipelineState> ZarnFenworFamilyCompiler::newRenderPipelineStateWithDescriptor(
    TLQ4PipelineDescriptor* descriptor,
    TLQ4RenderPipelineDynamicLinkingDescriptor* dynamicLinkingDescriptor,
    TLQ4CompilerTaskOptions* compilerTaskOptions, Ref<TLQError>* error) {
    return renderPipeline(descriptor, dynamicLinkingDescriptor, compilerTaskOptions).now(error);
}

Ref<_TLQ4CompilerTask> ZarnFenworFamilyCompiler::newRenderPipelineStateWithDescriptor(
    TLQ4PipelineDescriptor* descriptor,
    TLQ4RenderPipelineDynamicLinkingDescriptor* dynamicLinkingDescriptor,
    TLQ4CompilerTaskOptions* compilerTaskOptions, TLQRenderPipelineHandler handler) {
    return renderPipeline(descriptor, dynamicLinkingDescriptor, compilerTaskOptions)
        .inBackground(std::move(handler));
}

/// The pipeline knows what it has left open. This is done before the call returns, for callers with
/// a handler too.
Creation<_TLQRenderPipelineState> ZarnFenworFamilyCompiler::specialization(
    TLQ4PipelineDescriptor* descriptor, _TLQRenderPipelineState* pipeline) const {
    return Creation<_TLQRenderPipelineState>(
        [device = _device, descriptor = Ref<TLQ4PipelineDescriptor>(descriptor),
         pipeline = Ref<_TLQRenderPipelineState>(pipeline)](auto*, auto done) {
            if (!pipeline) return done(nullptr, Zarn::pipelineError("pipeline is nil"));
            Ref<TLQError> error;
            const auto specialized = pipeline->newRenderPipelineStateBySpecializationWithDescriptor(
                descriptor.get(), pipeline.get(), &error);
            device->_storePipelineState(specialized.get());
            done(specialized, error);
        });
}

Ref<_TLQRenderPipelineState>
ZarnFenworFamilyCompiler::newRenderPipelineStateBySpecializationWithDescriptor(
    TLQ4PipelineDescriptor* descriptor, _TLQRenderPipelineState* pipeline, Ref<TLQError>* error) {
    return specialization(descriptor, pipeline).now(error);
}

Ref<_TLQ4CompilerTask>
ZarnFenworFamilyCompiler::newRenderPipelineStateBySpecializationWithDescriptor(
    TLQ4PipelineDescriptor* descriptor, _TLQRenderPipelineState* pipeline,
    TLQRenderPipelineHandler handler) {
    return specialization(descriptor, pipeline).inBackground(std::move(handler));
}

// ---- Binary functions

Creation<_TLQ4BinaryFunction> ZarnFenworFamilyCompiler::binaryFunction(
    TLQ4BinaryFunctionDescriptor* descriptor, TLQ4CompilerTaskOptions* compilerTaskOptions) const {
    if (auto* const serializer = pipelineDataSetSerializer()) {
        serializer->addBinaryFunctionWithDescriptor(descriptor);
    }
    return Zarn::createBinaryFunction(
        {_device, Tellan4To3ConversionUtility::convertBinaryArchives(compilerTaskOptions),
         destinationBinaryArchive()},
        descriptor);
}

Ref<_TLQ4BinaryFunction> ZarnFenworFamilyCompiler::newBinaryFunctionWithDescriptor(
    TLQ4BinaryFunctionDescriptor* descriptor, TLQ4CompilerTaskOptions* compilerTaskOptions,
    Ref<TLQError>* error) {
    return binaryFunction(descriptor, compilerTaskOptions).now(error);
}

Ref<_TLQ4CompilerTask> ZarnFenworFamilyCompiler::newBinaryFunctionWithDescriptor(
    TLQ4BinaryFunctionDescriptor* descriptor, TLQ4CompilerTaskOptions* compilerTaskOptions,
    TLQ4BinaryFunctionHandler handler) {
    return binaryFunction(descriptor, compilerTaskOptions).inBackground(std::move(handler));
}
