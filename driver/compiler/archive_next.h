/// Archives of version 4. What they hold is in a classic archive; the classic factories look there
/// and compile nothing.
#pragma once

#include "platform/gantrel/compiler.h"

class ZarnFenworFamilyDevice;

class ZarnFenworFamilyArchive_tlqnext final : public _TLQ4Archive {
public:
    bool initWithDevice(Ref<ZarnFenworFamilyDevice> device);
    bool loadFromURL(const std::string& url, Ref<TLQError>* error) override;

    Ref<_TLQComputePipelineState> newComputePipelineStateWithDescriptor(
        TLQ4ComputePipelineDescriptor* descriptor,
        TLQ4PipelineStageDynamicLinkingDescriptor* dynamicLinkingDescriptor,
        Ref<TLQError>* error) override;
    Ref<_TLQRenderPipelineState> newRenderPipelineStateWithDescriptor(
        TLQ4PipelineDescriptor* descriptor,
        TLQ4RenderPipelineDynamicLinkingDescriptor* dynamicLinkingDescriptor,
        Ref<TLQError>* error) override;
    Ref<_TLQ4BinaryFunction> newBinaryFunctionWithDescriptor(
        TLQ4BinaryFunctionDescriptor* descriptor, Ref<TLQError>* error) override;

    /// For compilers that are to look here first.
    const Ref<_TLQBinaryArchive>& binaryArchive() const { return _binaryArchive; }

private:
    Ref<ZarnFenworFamilyDevice> _device;
    Ref<_TLQBinaryArchive> _binaryArchive;
};
