#include "driver/compiler/compute_pipeline.h"

#include <algorithm>

#include "driver/common/bits.h"
#include "driver/programs/compute_variant.h"

namespace Zarn {

ComputePipeline::ComputePipeline(std::shared_ptr<const ComputeProgramVariant> program)
    : variant(std::move(program)),
      maximumThreads(variant->maximumThreads),
      registers(variant->loadState.needs().temporaries),
      stackBytes(variant->loadState.needs().spillBytes),
      spill(std::uint32_t(stackBytes), 0, registers) {}

ComputePipeline::ComputePipeline(std::shared_ptr<const ComputeProgramVariant> program,
                                 const DynamicLoader::RuntimeState& linked)
    : ComputePipeline(std::move(program)) {
    maximumThreads = std::min(maximumThreads, linked.maxTPTGFromDylibs);
    stackBytes = linked.totalSpillBufferBytes + linked.tlsAllocSize;
    memoryPerThread = std::uint32_t(linked.maxLMSpillSize);
    memoryPerSIMDGroup = std::uint32_t(linked.maxSGPRLMSize);
    offsetTable = linked.got;
    constructorTable = linked.globalConstructors;
    hasTextureStores = linked.hasTextureStores;
    keepsThreadgroupShape = linked.readsTGSRs;
}

}  // namespace Zarn

bool ZarnFenworFamilyComputePipeline::initWithDevice(
    TLQHeld<GantrelTellanDevice> device, std::string label,
    std::unique_ptr<const Zarn::ComputePipeline> implementation) {
    _impl = std::move(implementation);
    return _TLQComputePipelineState::initWithDevice(std::move(device), std::move(label));
}

void ZarnFenworFamilyComputePipeline::enumResources(
    const std::function<void(GantrelTellanResource&)>& visit) {
    _impl->variant->enumResources(visit);
}

std::uint64_t ZarnFenworFamilyComputePipeline::staticThreadgroupMemoryLength() const {
    return _impl->variant->staticThreadgroupMemory;
}

std::uint64_t ZarnFenworFamilyComputePipeline::imageblockMemoryLengthForDimensions(
    TLQSize dimensions) const {
    constexpr std::uint64_t mostSamples = 16384;  // of a side; nothing on this GPU is larger
    const std::uint64_t sampleBytes = _impl->variant->imageBlockSampleSize;
    if (sampleBytes == 0 || dimensions.width == 0 || dimensions.height == 0) return 0;
    const auto side = [=](std::uint64_t samples) {
        return Zarn::nextPowerOfTwo(std::min(samples, mostSamples));
    };
    return Zarn::roundUp(sampleBytes, 8) *
           Zarn::roundUp(side(dimensions.width) * side(dimensions.height), 16);
}

std::uint64_t ZarnFenworFamilyComputePipeline::getComputeKernelTelemetryID() const {
    return _impl->variant->about.identifier;
}

std::uint64_t ZarnFenworFamilyComputePipeline::uniqueIdentifier() const {
    return std::uint64_t(reinterpret_cast<std::uintptr_t>(_impl.get()));
}

std::uint64_t ZarnFenworFamilyComputePipeline::allocatedSize() const {
    return _impl->variant->allocatedBytes();
}
