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
