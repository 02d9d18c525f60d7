#include "driver/compiler/binary_archive.h"

#include "driver/compiler/shader_factory.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"

namespace {

Zarn::UserCommonShaderFactory& factoryOf(const _TLQBinaryArchive& archive) {
    return *static_cast<ZarnFenworFamilyDevice*>(archive.device())->impl()->shaderFactory;
}

}  // namespace

bool ZarnFenworFamilyBinaryArchive::addComputePipelineFunctionsWithDescriptor(
    TLQComputePipelineDescriptor* descriptor, std::uint64_t options, Ref<TLQError>* error) {
    storePipelineDescriptor(descriptor);
    return factoryOf(*this).addComputePipelineFunctionsToArchive(descriptor, options, this, error);
}

bool ZarnFenworFamilyBinaryArchive::addRenderPipelineFunctionsWithDescriptor(
    TLQRenderPipelineDescriptor* descriptor, std::uint64_t options, Ref<TLQError>* error) {
    storePipelineDescriptor(descriptor);
    return factoryOf(*this).addRenderPipelineFunctionsToArchive(descriptor, options, this, error);
}

bool ZarnFenworFamilyBinaryArchive::addMeshRenderPipelineFunctionsWithDescriptor(
    TLQMeshRenderPipelineDescriptor* descriptor, std::uint64_t options, Ref<TLQError>* error) {
    storePipelineDescriptor(descriptor);
    return factoryOf(*this).addRenderPipelineFunctionsToArchive(descriptor, options, this, error);
}

bool ZarnFenworFamilyBinaryArchive::addTileRenderPipelineFunctionsWithDescriptor(
    TLQTileRenderPipelineDescriptor* descriptor, std::uint64_t options, Ref<TLQError>* error) {
    storePipelineDescriptor(descriptor);
    return factoryOf(*this).addTileRenderPipelineFunctionsToArchive(descriptor, options, this,
                                                                    error);
}
