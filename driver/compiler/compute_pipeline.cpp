#include "driver/compiler/compute_pipeline.h"

#include <algorithm>

#include "driver/common/bits.h"
#include "driver/common/signpost.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/programs/compute_variant.h"

namespace Zarn {

bool ComputeLinkage::addBinaryFunctions(const std::vector<Ref<_TLQFunction>>& binaryFunctions) {
    for (const auto& function : binaryFunctions) {
        const auto library =
            platform::cast<ZarnFenworFamilyDynamicLibrary>(function->vendorPrivate());
        if (!library) return false;
        libraries.push_back({library, function->relocations, function});
    }
    return true;
}

ComputePipeline::ComputePipeline(std::shared_ptr<const ComputeProgramVariant> program)
    : variant(std::move(program)),
      maximumThreads(variant->maximumThreads),
      registers(variant->loadState.needs().temporaries),
      stackBytes(variant->loadState.needs().spillBytes),
      spill(std::uint32_t(stackBytes), 0, registers) {}

std::unique_ptr<ComputePipeline> ComputePipeline::link(const ComputeProgramVariant& program,
                                                       const ComputeLinkage& linkage,
                                                       std::string& error) {
    std::shared_ptr<ComputeProgramVariant> copy = program.clone();
    std::vector<DynamicLoader::ModuleInfo> modules{copy->moduleInfo()};
    std::vector<std::shared_ptr<const DynamicLibraryCode>> libraries;
    for (const auto& [library, relocations, function] : linkage.libraries) {
        libraries.push_back(library->impl().allocateCodeHeap(relocations));
        modules.push_back(libraries.back()->moduleInfo());
    }
    DynamicLoader::applySPIRelocations(modules.front(), linkage.relocations);

    auto state = copy->runtimeState(linkage.maxCallStackDepth);
    const DynamicLoader::LinkOptions options{.forIndirectCommandBuffers =
                                                 copy->runsFromIndirectCommandBuffers()};
    if (!DynamicLoader::load(program.device, modules, state, options, &error)) return nullptr;
    const auto stackBytes = state.totalSpillBufferBytes + state.tlsAllocSize;
    constexpr std::uint64_t threadgroupMemory = 65536;
    if (stackBytes > copy->stackLimit() || state.maxLMSpillSize > threadgroupMemory ||
        state.maxSGPRLMSize > threadgroupMemory) {
        error = "Compute pipeline exceeds available stack space";
        return nullptr;
    }
    copy->updateWithRuntimeState(state);

    auto pipeline = std::make_unique<ComputePipeline>(std::move(copy));
    pipeline->linkedThreadLimit = state.maxTPTGFromDylibs;
    pipeline->maximumThreads = std::min(pipeline->maximumThreads, state.maxTPTGFromDylibs);
    pipeline->stackBytes = stackBytes;
    pipeline->memoryPerThread = std::uint32_t(state.maxLMSpillSize);
    pipeline->memoryPerSIMDGroup = std::uint32_t(state.maxSGPRLMSize);
    pipeline->offsetTable = state.got;
    pipeline->constructorTable = state.globalConstructors;
    pipeline->hasTextureStores = state.hasTextureStores;
    pipeline->keepsThreadgroupShape = state.readsTGSRs;
    pipeline->libraries = std::move(libraries);
    return pipeline;
}

void ComputePipeline::enumResources(
    const std::function<void(GantrelTellanResource&)>& visit) const {
    variant->enumResources(visit);
    for (const auto& library : libraries) library->enumResources(visit);
    for (const auto* table : {offsetTable.get(), constructorTable.get()}) {
        if (table) visit(*table->resource());
    }
}

void ComputePipeline::appendProgramAddressTables(
    std::vector<Ref<_TLQProgramAddressTableMappedBinary>>& tables, const std::string& type) const {
    const auto add = [&](const BufferView& code, std::uint64_t identifier, std::string what) {
        const auto& table =
            tables.emplace_back(platform::make<_TLQProgramAddressTableMappedBinary>());
        table->mappedAddress = code.gpuAddress;
        table->mappedSize = code.size;
        table->binaryUniqueId = identifier;
        table->type = std::move(what);
    };
    add(variant->code.text.view(), variant->about.uniqueIdentifier, type);
    for (const auto& library : libraries) {
        add(library->moduleInfo().sections[SectionGroup::text], library->library->uniqueIdentifier,
            "compute-dylib-resource");
    }
}

}  // namespace Zarn

using Zarn::ComputeLinkage;

bool ZarnFenworFamilyComputePipeline::initWithDevice(
    TLQHeld<GantrelTellanDevice> device, std::string label,
    std::unique_ptr<const Zarn::ComputePipeline> implementation, ComputeLinkage linkage,
    std::uint64_t resourceIndex) {
    _impl = std::move(implementation);
    _linkage = std::move(linkage);
    if (!_TLQComputePipelineState::initWithDevice(std::move(device), std::move(label)))
        return false;
    if (_impl->variant->runsFromIndirectCommandBuffers()) {
        _indirect = Zarn::IndirectPipeline::make(*_impl, resourceIndex);
        if (!_indirect) return false;
    }
    makeFunctionHandles();
    return true;
}

void ZarnFenworFamilyComputePipeline::enumResources(
    const std::function<void(GantrelTellanResource&)>& visit) {
    _impl->enumResources(visit);
    if (_indirect) visit(*_indirect->resource());
    if (_basePipeline) _basePipeline->enumResources(visit);
}

void ZarnFenworFamilyComputePipeline::emitLabel() const {
    using namespace Zarn;
    if (label().empty() || !signpostsEnabled(SignpostCategory::ShaderTimeline)) return;
    const auto& program = _impl->variant->about;
    SignpostEvent(SignpostCategory::ShaderTimeline, "ComputePipelineLabel", 1)
        .field("Label", label())
        .field("ID", program.identifier)
        .field("UniqueID", program.uniqueIdentifier)
        .field("RequestHash", program.requestHash)
        .emit();
}

// ---- What applications ask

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
    return _indirect ? _indirect->gpuAddress() : reinterpret_cast<std::uintptr_t>(_impl.get());
}

std::uint64_t ZarnFenworFamilyComputePipeline::allocatedSize() const {
    return _impl->variant->allocatedBytes() +
           (_indirect ? sizeof(Zarn::IndirectPipelineRecord) : 0);
}

TLQPipelineBinaries ZarnFenworFamilyComputePipeline::pipelineBinaries() const {
    const auto describe = [](Ref<platform::Data> binary, std::uint64_t uniqueIdentifier,
                             std::uint32_t identifier) {
        auto description = platform::make<_TLQPipelineStateBinary>();
        description->binary = std::move(binary);
        description->uniqueIdentifier = uniqueIdentifier;
        description->debugIdentifier = identifier;
        return description;
    };
    const auto& variant = *_impl->variant;
    TLQPipelineBinaries binaries;
    binaries["compute"] = {
        describe(variant.binary(), variant.about.uniqueIdentifier, variant.about.identifier)};
    auto& libraries = binaries["compute-dynamic-libraries"];
    for (const auto& code : _impl->libraries) {
        libraries.push_back(describe(code->binary(), code->library->uniqueIdentifier,
                                     code->library->linkInfo().programIdentifier));
    }
    return binaries;
}

// ---- Functions that are called through pointers

void ZarnFenworFamilyComputePipeline::makeFunctionHandles() {
    constexpr std::uint32_t intersectionHandle = 0, visibleHandle = 2;
    constexpr auto absent = ~std::uint64_t(0);
    const auto add = [&](const Ref<_TLQFunction>& function, std::uint64_t address) {
        if (address == absent) return;
        const bool isVisible = function->functionType() == TLQFunctionTypeVisible;
        auto handle = platform::make<ZarnFenworFamilyFunctionHandle>();
        handle->initWithHandleType(isVisible ? visibleHandle : intersectionHandle, function->name(),
                                   device(), address);
        _functionHandles.emplace(function, std::move(handle));
    };
    for (const auto& function : _linkage.functions) {
        const auto type = function->functionType();
        if (type != TLQFunctionTypeVisible && type != TLQFunctionTypeIntersection) continue;
        add(function, _impl->variant->visibleFunctions.getVisibleFunctionOffset(function->name()));
    }
    for (std::size_t i = 0; i < _linkage.libraries.size(); ++i) {
        if (const auto& function = _linkage.libraries[i].function) {
            const auto module = _impl->libraries[i]->moduleInfo();
            add(function,
                module.linkInfo->addressForSymbol(
                    function->name(), module.sections[Zarn::SectionGroup::text].gpuAddress));
        }
    }
}

Ref<_TLQFunctionHandle> ZarnFenworFamilyComputePipeline::functionHandleWithFunction(
    _TLQFunction* function) const {
    const auto found = _functionHandles.find(function);
    return found == _functionHandles.end() ? nullptr : found->second;
}

Ref<_TLQFunctionHandle> ZarnFenworFamilyComputePipeline::functionHandleWithName(
    const std::string& name) const {
    for (const auto& function : _linkage.functions) {
        if (function->name() == name) return functionHandleWithFunction(function.get());
    }
    return nullptr;
}

Ref<GantrelTellanVisibleFunctionTable>
ZarnFenworFamilyComputePipeline::newVisibleFunctionTableWithDescriptor(
    TLQVisibleFunctionTableDescriptor* descriptor) {
    auto* const device = static_cast<ZarnFenworFamilyDevice*>(this->device());
    auto table = platform::make<ZarnFenworFamilyVisibleFunctionTable>();
    const bool isReady = table->initWithDevice(
        device, descriptor->functionCount, 0, device->impl()->host.suballocationDisabled,
        descriptor->resourceIndex, {this, _functionTables}, Zarn::FunctionTableType::compute);
    return isReady ? table : nullptr;
}

Ref<GantrelTellanIntersectionFunctionTable>
ZarnFenworFamilyComputePipeline::newIntersectionFunctionTableWithDescriptor(
    TLQIntersectionFunctionTableDescriptor* descriptor) {
    const auto functions = newVisibleFunctionTableWithDescriptor(descriptor);
    auto table = platform::make<GantrelTellanIntersectionFunctionTable>();
    return functions && table->initWithVisibleFunctionTable(functions.get()) ? table : nullptr;
}

Ref<_TLQComputePipelineState>
ZarnFenworFamilyComputePipeline::newComputePipelineStateWithAdditionalBinaryFunctions(
    const std::vector<Ref<_TLQFunction>>& functions, Ref<TLQError>* error) {
    std::string reason = "Failed to allocate a new pipeline";
    auto linkage = _linkage;
    std::unique_ptr<Zarn::ComputePipeline> linked;
    if (linkage.addBinaryFunctions(functions)) {
        linked = Zarn::ComputePipeline::link(*_impl->variant, linkage, reason);
    }
    auto pipeline = platform::make<ZarnFenworFamilyComputePipeline>();
    pipeline->_basePipeline = _basePipeline ? _basePipeline : this;
    if (!linked ||
        !pipeline->initWithDevice(device(), label(), std::move(linked), std::move(linkage))) {
        TLQSetError(error, "Quenroth", 1, reason);
        return nullptr;
    }
    return pipeline;
}
