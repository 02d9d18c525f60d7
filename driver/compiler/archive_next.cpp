#include "driver/compiler/archive_next.h"

#include "driver/compiler/factories_next.h"
#include "driver/device/fenwor_device.h"

bool ZarnFenworFamilyArchive_tlqnext::initWithDevice(Ref<ZarnFenworFamilyDevice> device) {
    _device = std::move(device);
    return _TLQ4Archive::initWithDevice(_device);
}

bool ZarnFenworFamilyArchive_tlqnext::loadFromURL(const std::string& url, Ref<TLQError>* error) {
    if (url.empty()) {  // of which the classic API makes a new archive
        return TLQSetError(error, TLQLibraryErrorDomain, 2, "there is no file \"\"");
    }
    const auto descriptor = platform::make<TLQBinaryArchiveDescriptor>();
    descriptor->url = url;
    _binaryArchive = _device->newBinaryArchiveWithDescriptor(descriptor.get(), error);
    return bool(_binaryArchive);
}

Ref<_TLQComputePipelineState>
ZarnFenworFamilyArchive_tlqnext::newComputePipelineStateWithDescriptor(
    TLQ4ComputePipelineDescriptor* descriptor,
    TLQ4PipelineStageDynamicLinkingDescriptor* dynamicLinkingDescriptor, Ref<TLQError>* error) {
    return Zarn::createComputePipeline({.device = _device,
                                        .binaryArchives = {_binaryArchive},
                                        .lookupArchive = _binaryArchive},
                                       descriptor, dynamicLinkingDescriptor)
        .now(error);
}

Ref<_TLQRenderPipelineState> ZarnFenworFamilyArchive_tlqnext::newRenderPipelineStateWithDescriptor(
    TLQ4PipelineDescriptor* descriptor,
    TLQ4RenderPipelineDynamicLinkingDescriptor* dynamicLinkingDescriptor, Ref<TLQError>* error) {
    return Zarn::createRenderPipeline({.device = _device,
                                       .binaryArchives = {_binaryArchive},
                                       .lookupArchive = _binaryArchive},
                                      descriptor, dynamicLinkingDescriptor)
        .now(error);
}

Ref<_TLQ4BinaryFunction> ZarnFenworFamilyArchive_tlqnext::newBinaryFunctionWithDescriptor(
    TLQ4BinaryFunctionDescriptor* descriptor, Ref<TLQError>* error) {
    return Zarn::createBinaryFunction({_device, {_binaryArchive}, nullptr, true}, descriptor)
        .now(error);
}
