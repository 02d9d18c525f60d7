#include "driver/compiler/binary_archive.h"

#include "driver/compiler/shader_factory.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"

bool ZarnFenworFamilyBinaryArchive::addComputePipelineFunctionsWithDescriptor(
    TLQComputePipelineDescriptor* descriptor, std::uint64_t options, Ref<TLQError>* error) {
    storeComputePipelineDescriptor(descriptor);
    auto* const device = static_cast<ZarnFenworFamilyDevice*>(this->device());
    return device->impl()->shaderFactory->addComputePipelineFunctionsToArchive(descriptor, options,
                                                                               this, error);
}
