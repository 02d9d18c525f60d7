#include "tests/sequences/object_calls.h"

#include <cstdlib>
#include <filesystem>
#include <functional>
#include <memory>
#include <thread>
#include <type_traits>

#include "driver/common/signpost.h"
#include "platform/gantrel/argument_table.h"
#include "platform/gantrel/compiler.h"
#include "platform/runtime/log.h"
#include "tests/sequences/any_descriptors.h"

namespace Zarn {
namespace {

// ---- Memory of the application

std::uint64_t* room() {
    static thread_local std::vector<std::uint64_t> room(20000);
    return room.data();
}
/// Such that it lies in `room`, whatever the texture is.
TLQRegion smallRegion(AnyArguments& a) {
    return {a.origin(), {1 + a.below(8), 1 + a.below(8), 1 + a.below(3)}};
}
TLQTensorSlice smallSlice(AnyArguments& a) {
    return {{a.below(3), a.below(3)}, {1 + a.below(8), 1 + a.below(8)}};
}
std::span<const std::uint8_t> serialized(AnyArguments& a) {
    return {static_cast<const std::uint8_t*>(a.bytes()), a.byteCount()};
}

/// `make` gets pages and what frees them.
template <class Make>
void makeOfPages(AnyArguments& a, Make make) {
    constexpr std::size_t bytes = 4 * platform::pageSize;
    void* const pages = std::aligned_alloc(platform::pageSize, bytes);
    auto made = make(static_cast<std::uint8_t*>(pages) + a.once(16), a.once(8) ? 0 : bytes,
                     [pages](void*, std::uint64_t) { std::free(pages); });
    if (!made) std::free(pages);
    a.keep(std::move(made));
}

void useLayout(AnyArguments& a) {
    const auto layout =
        a.objects.device->newTextureLayoutWithDescriptor(anyTexture(a).get(), a.once(2));
    if (!layout || layout->size() > 1 << 20) return;
    const auto aligned = [](std::uint64_t size) {
        return (size + platform::pageSize - 1) / platform::pageSize * platform::pageSize;
    };
    const std::unique_ptr<void, decltype(&std::free)> memory(
        std::aligned_alloc(platform::pageSize, aligned(layout->size() + 1)), std::free);
    (void)layout->alignment();
    (void)layout->copyGranularity();
    (void)layout->watermark();
    layout->initializeTextureMemory(memory.get());
    layout->copyFromLinearBytes(a.bytes(), a.below(9), 128, 1024, memory.get(), a.little(),
                                a.little(), smallRegion(a));
    layout->copyFromTextureMemory(memory.get(), a.little(), a.little(), smallRegion(a), room(),
                                  a.below(9), 128, 1024);
    layout->finalizeTextureMemory(memory.get());
}

/// From a file, as both versions of the API read it.
void storeArchive(AnyArguments& a) {
    const auto archive = a.someObjects().archive;
    const auto number = std::hash<std::thread::id>()(std::this_thread::get_id());
    const auto path = std::filesystem::temp_directory_path() / ("archive" + std::to_string(number));
    if (!archive || !archive->serializeToURL(path)) return;
    const auto stored = platform::make<TLQBinaryArchiveDescriptor>();
    stored->url = path;
    a.keep(a.objects.device->newBinaryArchiveWithDescriptor(stored.get()));
    if (const auto next = a.objects.device->newArchiveWithURL(path)) {
        a.keep(next->newComputePipelineStateWithDescriptor(anyKernelNext(a).get()));
        a.keep(next->newRenderPipelineStateWithDescriptor(anyShapeNext(a).get()));
        a.keep(next->newBinaryFunctionWithDescriptor(anyBinaryFunction(a).get()));
    }
    std::filesystem::remove(path);
}

void stitch(AnyArguments& a) {
    const auto descriptor = platform::make<TLQStitchedLibraryDescriptor>();
    descriptor->functions = {anyFunction(a)};
    descriptor->functionGraphs = {platform::make<TLQFunctionStitchingGraph>()};
    a.keep(a.objects.device->newLibraryWithStitchedDescriptor(descriptor.get(), nullptr));
}

// ---- Objects to ask

Ref<_TLQ4Compiler> newCompiler(AnyArguments& a) {
    return a.objects.device->newCompilerWithDescriptor(nullptr);
}
Ref<_TLQFunctionHandle> anyHandle(AnyArguments& a) {
    const auto* const kernel = a.kernel();
    return kernel ? kernel->functionHandleWithName("help") : nullptr;
}
GantrelTellanTexture* ownTexture(AnyArguments& a) {
    const auto& textures = a.ownObjects().textures;
    return textures.empty() ? nullptr : textures[a.below(textures.size())].get();
}
GantrelTellanBuffer* ownBuffer(AnyArguments& a) {
    const auto& buffers = a.ownObjects().buffers;
    return buffers.empty() ? nullptr : buffers[a.below(buffers.size())].get();
}
GantrelTellanIndirectCommandBuffer* ownCommands(AnyArguments& a) {
    const auto& commands = a.ownObjects().commands;
    return commands.empty() ? nullptr : commands[a.below(commands.size())].get();
}
Ref<GantrelTellanIndirectComputeCommand> ownKernelCommand(AnyArguments& a) {
    auto* const commands = ownCommands(a);
    return commands ? commands->indirectComputeCommandAtIndex(a.little()) : nullptr;
}
Ref<GantrelTellanIndirectRenderCommand> ownDrawCommand(AnyArguments& a) {
    auto* const commands = ownCommands(a);
    return commands ? commands->indirectRenderCommandAtIndex(a.little()) : nullptr;
}

template <class Operation, class Fill>
const Operation* operations(Fill fill) {
    static thread_local std::array<Operation, 9> operations;
    for (auto& operation : operations) operation = fill();
    return operations.data();
}
const TLQ4BufferMappingOperation* bufferMappings(AnyArguments& a) {
    return operations<TLQ4BufferMappingOperation>([&] {
        return TLQ4BufferMappingOperation{a.below(3), a.little(), a.little(), a.little()};
    });
}
const TLQ4TextureMappingOperation* textureMappings(AnyArguments& a) {
    return operations<TLQ4TextureMappingOperation>([&] {
        return TLQ4TextureMappingOperation{a.below(3), a.region(), a.little(), a.little(),
                                           a.little()};
    });
}
const TLQ4TextureMappingCopy* mappingCopies(AnyArguments& a) {
    return operations<TLQ4TextureMappingCopy>([&] {
        return TLQ4TextureMappingCopy{a.region(), a.little(), a.little(),
                                      a.origin(), a.little(), a.little()};
    });
}

// ---- Calls

using ObjectCalls = std::vector<void (*)(AnyArguments&)>;

template <class Object, class Call>
void callAndKeep(AnyArguments& a, Object* object, Call call) {
    if (!object) return;
    if constexpr (std::is_void_v<decltype(call(*object))>) {
        call(*object);
    } else {
        a.keep(call(*object));
    }
}

/// `object` may be missing. What the call answers is kept.
#define ON(object, ...)                                                                   \
    [](AnyArguments& a) {                                                                 \
        callAndKeep(a, object, [&](auto& o) -> decltype(auto) { return o.__VA_ARGS__; }); \
    }
#define DEVICE(...) ON(a.objects.device.get(), __VA_ARGS__)
/// An object that no other thread has.
#define OWN(object, ...) ON(a.ownObjects().object.get(), __VA_ARGS__)

void askCapabilities(AnyArguments& a) {
    const auto& device = *a.objects.device;
#define QUERY(type, name) (void)device.name();
#include "platform/gantrel/device_queries.def"
#undef QUERY
}

ObjectCalls deviceCalls() {
    return {
        askCapabilities,
        DEVICE(supportsPrimitiveType(a.number())),
        DEVICE(supportsVertexAmplificationCount(a.number())),
        DEVICE(supportsSampleCount(a.number())),
        DEVICE(supportsTextureWriteRoundingMode(a.number())),
        DEVICE(minimumLinearTextureAlignmentForPixelFormat(a.format())),
        DEVICE(minimumTextureBufferAlignmentForPixelFormat(a.format())),
        DEVICE(_purgeDevice()),
        DEVICE(shrinkHeaps()),

        DEVICE(newEvent()),
        DEVICE(newSharedEvent()),
        DEVICE(newLateEvalEvent()),
        DEVICE(newFence()),
        DEVICE(newResidencySetWithDescriptor(nullptr)),
        DEVICE(newDefaultLibrary()),
        DEVICE(newLibraryWithData(nullptr)),
        DEVICE(newLibraryWithFile("")),
        DEVICE(newLibraryWithSource("", nullptr)),
        DEVICE(newLibraryWithSource("", nullptr, [](auto, auto) {})),
        DEVICE(newLibraryWithSource("", nullptr,
                                    std::function<void(Ref<TLQLibrary>, Ref<TLQError>)>())),
        DEVICE(newLibraryWithStitchedDescriptor(nullptr, nullptr)),
        stitch,

        DEVICE(newBufferWithLength(length(a), a.options())),
        DEVICE(newBufferWithLength(length(a), a.options(), pageSize(a))),
        DEVICE(newBufferWithBytes(a.bytes(), a.byteCount(), a.options())),
        DEVICE(newBufferWithDescriptor(anyBuffer(a).get())),
        DEVICE(newTextureWithDescriptor(anyTexture(a).get())),
        DEVICE(newBufferWithPanesh(anySurface(a).get())),
        DEVICE(newTextureWithDescriptor(anyTexture(a).get(), anySurface(a).get(), a.little())),
        DEVICE(newTextureWithDescriptor(anyTexture(a).get(), anySurface(a).get(), a.little(),
                                        a.little())),
        [](AnyArguments& a) {
            makeOfPages(a, [&](void* pages, std::uint64_t bytes, auto free) {
                return a.objects.device->newBufferWithBytesNoCopy(pages, bytes, a.options(), free);
            });
        },
        [](AnyArguments& a) {
            makeOfPages(a, [&](void* pages, std::uint64_t bytes, auto free) {
                return a.objects.device->newTextureWithBytesNoCopy(pages, bytes,
                                                                   anyTexture(a).get(), free);
            });
        },
        useLayout,
        DEVICE(copyPaneshSharedTextureProperties(anyTexture(a).get())),
        DEVICE(newHeapWithDescriptor(anyHeap(a).get())),
        DEVICE(heapBufferSizeAndAlignWithLength(a.number(), a.options())),
        DEVICE(heapTextureSizeAndAlignWithDescriptor(anyTexture(a).get())),
        DEVICE(tileSizeWithSparsePageSize(a.number(), a.below(11), a.format(), a.little())),
        DEVICE(sparseTileSizeWithTextureType(a.below(11), a.format(), a.little())),
        DEVICE(sparseTileSizeWithTextureType(a.below(11), a.format(), a.little(), pageSize(a))),
        DEVICE(sparseTileSizeInBytesForSparsePageSize(pageSize(a))),
        DEVICE(newSamplerStateWithDescriptor(anySampler(a).get())),
        DEVICE(newDepthStencilStateWithDescriptor(anyDepthStencil(a).get())),
        DEVICE(newTextureViewPoolWithDescriptor(anyViewPool(a).get())),
        DEVICE(newTensorWithDescriptor(anyTensor(a).get())),
        DEVICE(newTensorWithBuffer(a.buffer(), anyTensor(a).get(), a.number(), anyExtents(a))),
        DEVICE(tensorSizeAndAlignWithDescriptor(anyTensor(a).get())),
        DEVICE(tlqTensorFromGpuResourceID(a.number())),

        DEVICE(accelerationStructureSizesWithDescriptor(anyTree(a).get())),
        DEVICE(heapAccelerationStructureSizeAndAlignWithSize(a.number())),
        DEVICE(heapAccelerationStructureSizeAndAlignWithDescriptor(anyTree(a).get())),
        DEVICE(newAccelerationStructureWithSize(length(a), resourceIndex(a))),
        DEVICE(newAccelerationStructureWithSizeDescriptor(length(a), anyTree(a).get())),
        DEVICE(newAccelerationStructureWithBuffer(a.buffer(), a.number(), resourceIndex(a))),
        DEVICE(isCompatibleWithAccelerationStructure(a.number())),
        DEVICE(deserializePrimitiveAccelerationStructureFromBytes(serialized(a), anyTree(a).get())),
        DEVICE(deserializeInstanceAccelerationStructureFromBytes(serialized(a), a.structures(),
                                                                 anyTree(a).get())),
        DEVICE(deserializePrimitiveAccelerationStructure(a.structure(), serialized(a),
                                                         anyTree(a).get())),
        DEVICE(deserializeInstanceAccelerationStructure(a.structure(), serialized(a),
                                                        a.structures(), anyTree(a).get())),

        DEVICE(functionHandleWithFunction(anyFunction(a).get())),
        DEVICE(functionHandleWithBinaryFunction(nullptr)),
        DEVICE(newVisibleFunctionTableWithDescriptor(anyFunctionTable(a).get())),
        DEVICE(resourcePatchingTypeForResourceType(a.number())),
        DEVICE(reserveResourceIndicesForResourceType(a.below(11), a.numbers(), a.below(3))),
        DEVICE(newCommandQueue()),
        DEVICE(newCommandQueueWithDescriptor(platform::make<TLQCommandQueueDescriptor>().get())),
        DEVICE(newIOCommandQueueWithDescriptor(nullptr)),
        DEVICE(newTLQ4CommandQueueWithDescriptor(nullptr)),
        DEVICE(newCommandBuffer()),
        DEVICE(newArgumentTableWithDescriptor(anyArgumentTable(a).get())),
        DEVICE(newCommandAllocatorWithDescriptor(nullptr)),
        DEVICE(newDevicePoolAliasedCommandAllocator()),
        DEVICE(newIndirectCommandBufferWithDescriptor(
            anyCommands(a).get(), a.once(8) ? a.below(70000) : a.below(9), a.options())),
        DEVICE(newIndirectRenderCommandEncoderWithBuffer(a.commands())),
        DEVICE(newIndirectCommandBufferWithDescriptorMaxCount(anyCommands(a).get(), 1, 0)),
        DEVICE(newIndirectComputeCommandEncoderWithBuffer(a.commands())),
        DEVICE(newIndirectArgumentBufferLayoutWithStructType(nullptr)),
        DEVICE(newArgumentEncoderWithLayout(nullptr)),

        DEVICE(supportsCounterSampling(a.number())),
        DEVICE(counterSampleBufferLimits()),
        DEVICE(newCounterSampleBufferWithDescriptor(anySamples(a).get())),
        DEVICE(newCounterSampleBufferWithLength(a.little(), "some")),
        DEVICE(newCounterHeapWithDescriptor(anyCounterHeap(a).get())),
        DEVICE(sizeOfCounterHeapEntry(a.number())),
        DEVICE(queryTimestampFrequency()),
        [](AnyArguments& a) {
            std::uint64_t cpu, gpu;
            a.objects.device->sampleTimestamps(&cpu, &gpu);
        },
        DEVICE(isShaderSampleBufferMapped()),

        DEVICE(newResourceGroupFromResources(a.array(&AnyArguments::resource), a.below(9))),
        DEVICE(newProfileWithExecutionSize(a.number())),
        DEVICE(newPerformanceStateAssertion(a.number())),
        DEVICE(currentPerformanceState()),
        DEVICE(enableConsistentPerfState(a.number())),
        DEVICE(disableConsistentPerfState()),
        DEVICE(getConsistentPerfStateInfoAndReset(a.once(2))),
        DEVICE(getConsistentPerfStateMappingTable()),
        DEVICE(indirectArgumentBufferDecodingData()),
        DEVICE(targetDeviceInfo()),
        DEVICE(targetDeviceArchitecture()),
        DEVICE(architecture()),
        DEVICE(getMostCompatibleArchitecture({a.objects.device->architecture(), nullptr})),
        DEVICE(isVendorSliceCompatibleWithDeploymentTarget(1, 2, 3, 4)),
        DEVICE(setShaderDebugInfoCaching(a.once(2))),
        DEVICE(memoryInfo()->getAnnotationListAndEmitResourceInfo()),
        [](AnyArguments& a) { platform::notify::post(signpostNotification, a.below(2)); },
    };
}

/// Of all that lies in the driver's own memory, without which the process ends.
ObjectCalls programCalls() {
    return {
        DEVICE(newRasterizationRateMapWithDescriptor(anyRates(a).get())),
        OWN(rates, resetUsingDescriptor(anyRates(a).get())),
        DEVICE(newComputePipelineStateWithDescriptor(anyKernel(a).get())),
        DEVICE(
            newComputePipelineStateWithDescriptor(anyKernel(a).get(), pipelineOptions(a), nullptr)),
        DEVICE(newComputePipelineStateWithDescriptor(anyKernel(a).get(), [](auto, auto) {})),
        DEVICE(newComputePipelineStateWithDescriptor(anyKernel(a).get(), pipelineOptions(a),
                                                     [](auto, auto, auto) {})),
        DEVICE(newRenderPipelineStateWithDescriptor(anyShape(a).get())),
        DEVICE(
            newRenderPipelineStateWithDescriptor(anyShape(a).get(), pipelineOptions(a), nullptr)),
        DEVICE(newRenderPipelineStateWithDescriptor(anyShape(a).get(), [](auto, auto) {})),
        DEVICE(newRenderPipelineStateWithDescriptor(anyShape(a).get(), pipelineOptions(a),
                                                    [](auto, auto, auto) {})),
        DEVICE(newRenderPipelineStateWithMeshDescriptor(anyMeshes(a).get())),
        DEVICE(newRenderPipelineStateWithMeshDescriptor(anyMeshes(a).get(), [](auto, auto) {})),
        DEVICE(newRenderPipelineStateWithTileDescriptor(anyTile(a).get(), pipelineOptions(a),
                                                        nullptr)),
        DEVICE(newRenderPipelineStateWithTileDescriptor(anyTile(a).get(), [](auto, auto) {})),
        DEVICE(compileVisibleFunction(anyFunction(a).get(), nullptr)),
        DEVICE(compileVisibleFunction(anyFunction(a).get(), nullptr, [](auto) {})),
        DEVICE(newDynamicLibrary(a.perhaps(&Objects::library))),
        DEVICE(newDynamicLibraryWithDescriptor(nullptr)),
        DEVICE(newDynamicLibraryWithURL("")),
        DEVICE(newBinaryArchiveWithDescriptor(nullptr)),
        DEVICE(newArchiveWithURL("")),
        storeArchive,
        [](AnyArguments& a) {
            const auto function = newCompiler(a)->newBinaryFunctionWithDescriptor(
                anyBinaryFunction(a).get(), nullptr);
            auto* const kernel = a.kernel();
            if (!kernel) return;
            a.keep(kernel->newComputePipelineStateWithBinaryFunctions({function}));
            a.keep(kernel->functionHandleWithBinaryFunction(function.get()));
        },

        ON(a.perhaps(&Objects::archive),
           addComputePipelineFunctionsWithDescriptor(anyKernel(a).get())),
        ON(a.perhaps(&Objects::archive),
           addRenderPipelineFunctionsWithDescriptor(anyShape(a).get())),
        ON(a.perhaps(&Objects::archive),
           addMeshRenderPipelineFunctionsWithDescriptor(anyMeshes(a).get(), 0)),
        ON(a.perhaps(&Objects::archive),
           addTileRenderPipelineFunctionsWithDescriptor(anyTile(a).get(), 0)),

        ON(newCompiler(a).get(), newDynamicLibrary(a.perhaps(&Objects::library))),
        ON(newCompiler(a).get(),
           newComputePipelineStateWithDescriptor(anyKernelNext(a).get(), nullptr)),
        ON(newCompiler(a).get(), newComputePipelineStateWithDescriptor(anyKernelNext(a).get(),
                                                                       nullptr, [](auto, auto) {})),
        ON(newCompiler(a).get(),
           newRenderPipelineStateWithDescriptor(anyShapeNext(a).get(), nullptr)),
        ON(newCompiler(a).get(),
           newRenderPipelineStateWithDescriptor(anyShapeNext(a).get(), nullptr, [](auto, auto) {})),
        ON(newCompiler(a).get(),
           newRenderPipelineStateBySpecializationWithDescriptor(anyShapeNext(a).get(), a.shape())),
        ON(newCompiler(a).get(),
           newBinaryFunctionWithDescriptor(anyBinaryFunction(a).get(), nullptr)),

        ON(a.kernel(), newVisibleFunctionTableWithDescriptor(anyFunctionTable(a).get())),
        ON(a.kernel(), newIntersectionFunctionTableWithDescriptor(anyFunctionTable(a).get())),
        ON(a.kernel(), functionHandleWithFunction(anyFunction(a).get())),
        ON(a.kernel(), functionHandleWithName("help")),
        ON(a.kernel(), functionReflectionWithFunctionDescriptor(nullptr)),
        ON(a.kernel(), newComputePipelineStateWithAdditionalBinaryFunctions({anyFunction(a)})),
        ON(a.kernel(), imageblockMemoryLengthForDimensions(a.size())),
        ON(a.kernel(), maxTotalThreadsPerThreadgroup()),
        ON(a.kernel(), pipelineBinaries()),
        ON(a.kernel(), allocatedSize()),
        ON(a.shape(), newVisibleFunctionTableWithDescriptor(anyFunctionTable(a).get(), a.little())),
        ON(a.shape(),
           newIntersectionFunctionTableWithDescriptor(anyFunctionTable(a).get(), a.little())),
        ON(a.shape(), functionHandleWithFunction(anyFunction(a).get(), a.little())),
        ON(a.shape(), functionHandleWithName("help", a.little())),
        ON(a.shape(), functionReflectionWithFunctionDescriptor(nullptr, a.little())),
        ON(a.shape(), newRenderPipelineStateWithAdditionalBinaryFunctions(nullptr)),
        ON(a.shape(), newRenderPipelineDescriptorForSpecialization()),
        ON(a.shape(),
           newRenderPipelineStateBySpecializationWithDescriptor(anyShapeNext(a).get(), a.shape())),
        ON(a.shape(), imageblockMemoryLengthForDimensions(a.size())),
        ON(a.shape(), pipelineBinaries()),
        ON(a.shape(), newVertexShaderDebugInfo()),
        ON(a.shape(), newFragmentShaderDebugInfo()),
        ON(a.shape(), newTileShaderDebugInfo()),
        ON(a.shape(), newObjectShaderDebugInfo()),
        ON(a.shape(), newMeshShaderDebugInfo()),
    };
}

ObjectCalls resourceCalls() {
    return {
        ON(a.texture(), newTextureViewWithPixelFormat(a.format())),
        ON(a.texture(), newTextureViewWithPixelFormat(a.format(), resourceIndex(a))),
        ON(a.texture(),
           newTextureViewWithPixelFormat(a.format(), a.below(11), a.range(), a.range())),
        ON(a.texture(), newTextureViewWithPixelFormat(a.format(), a.below(11), {0, 1}, {0, 1},
                                                      TLQTextureSwizzleChannels{})),
        ON(a.texture(), newTextureViewWithPixelFormat(a.format(), a.below(11), a.range(), {0, 1},
                                                      {1, 9, 3, 2}, resourceIndex(a))),
        ON(a.texture(), newCompressedTextureViewWithPixelFormat(a.format(), a.below(11), a.little(),
                                                                a.little())),
        ON(a.texture(), newTextureViewWithDescriptor(anyView(a).get())),
        ON(a.texture(), sparseTextureTier()),
        ON(a.texture(), tailSizeInBytes()),
        ON(a.texture(), firstMipmapInTail()),
        ON(a.texture(), compressionFeedback()),
        ON(a.texture(), canGenerateMipmapLevels()),
        ON(a.texture(), copyOfLabel()),

        ON(a.buffer(), newTextureWithDescriptor(anyTexture(a).get(), a.number(), 64 * a.little())),
        ON(a.buffer(), newTensorWithDescriptor(anyTensor(a).get(), a.number())),
        ON(a.buffer(), addDebugMarker("here", a.range())),
        ON(a.buffer(), removeAllDebugMarkers()),

        ON(a.heap(), newBufferWithLength(length(a), a.options())),
        ON(a.heap(), newBufferWithLength(length(a), a.options(), a.number())),
        ON(a.heap(), newBufferWithDescriptor(anyBuffer(a).get())),
        ON(a.heap(), newBufferWithDescriptor(anyBuffer(a).get(), a.number())),
        ON(a.heap(), newTextureWithDescriptor(anyTexture(a).get())),
        ON(a.heap(), newTextureWithDescriptor(anyTexture(a).get(), a.number())),
        ON(a.heap(), newAccelerationStructureWithSize(length(a))),
        ON(a.heap(), newAccelerationStructureWithSizeOffset(length(a), a.number())),
        ON(a.heap(), newAccelerationStructureWithDescriptor(anyTree(a).get())),
        ON(a.heap(), newAccelerationStructureWithDescriptor(anyTree(a).get(), a.number())),
        ON(a.heap(), usedSize()),
        ON(a.heap(), currentAllocatedSize()),
        ON(a.heap(), maxAvailableSizeWithAlignment(a.number())),
        ON(a.heap(), label()),

        ON(a.residencySet(), addAllocation(a.resource())),
        ON(a.residencySet(), addAllocation(a.heap())),
        ON(a.residencySet(), addAllocation(a.kernel())),
        ON(a.residencySet(), removeAllocation(a.resource())),
        ON(a.residencySet(), commit()),

        ON(a.group(), containsResource(a.resource())),
        ON(a.perhaps(&Objects::event), signal(a.little())),
        ON(a.perhaps(&Objects::event), signaledValue()),
        ON(a.perhaps(&Objects::event), waitUntilSignaledValue(a.little(), 0)),
        ON(a.perhaps(&Objects::rates), physicalSizeForLayer(a.little())),
        ON(a.perhaps(&Objects::rates), physicalCoordinate({a.real(), a.real()}, a.little())),
        ON(a.perhaps(&Objects::rates), screenCoordinate({a.real(), a.real()}, a.little())),
        ON(a.perhaps(&Objects::rates), parameterBufferSizeAndAlign()),
        ON(a.perhaps(&Objects::samples), resolveCounterRange(a.range())),
        ON(a.perhaps(&Objects::counters), resolveCounterRange(a.range())),
    };
}

/// Calls that change an object: one thread at a time may make them.
ObjectCalls changes() {
    return {
        ON(ownTexture(a), getBytes(room(), 128 * a.below(4), 1024 * a.below(4), smallRegion(a),
                                   a.little(), a.little())),
        ON(ownTexture(a), replaceRegion(smallRegion(a), a.little(), a.little(), a.bytes(),
                                        128 * a.below(4), 1024 * a.below(4))),
        ON(ownTexture(a), generateMipmapLevel(a.little(), a.little())),
        ON(ownTexture(a), setLabel("some")),
        ON(ownTexture(a), setPurgeableState(1 + a.below(4))),

        OWN(tensor, replaceSlice(smallSlice(a), a.bytes(), {1, 8})),
        OWN(tensor, replaceSliceOrigin({a.below(3), 1}, {1, 1 + a.below(8)}, a.bytes(), {1, 8})),
        OWN(tensor, getBytes(room(), {1, 8}, {a.below(3), 1}, {1, 1 + a.below(8)})),
        OWN(tensor, getBytes(room(), {1, 8}, smallSlice(a))),
        OWN(samples, fillWithByte(1)),
        OWN(counters, setLabel("some")),
        OWN(counters, invalidateCounterRange(a.range())),
        OWN(rates, copyParameterDataToBuffer(ownBuffer(a), a.number())),

        OWN(functions, setFunction(anyHandle(a).get(), a.number())),
        OWN(functions, setFunctions(std::array<_TLQFunctionHandle*, 200>().data(),
                                    {a.number(), a.below(a.most)})),
        OWN(functions, setBuffer(a.buffer(), a.number(), a.number())),
        OWN(functions, setBuffers(a.array(&AnyArguments::buffer), a.numbers(), a.range())),
        OWN(functions, setVisibleFunctionTable(a.functions(), a.number())),
        OWN(functions, setVisibleFunctionTables(a.array(&AnyArguments::functions), a.range())),
        OWN(functions, setValue(7, a.number())),
        OWN(functions, setValue(7, a.range())),
        OWN(functions, bufferAddressAtIndex(a.number())),

        OWN(views, setTextureView(a.texture(), a.number())),
        OWN(views, setTextureView(a.texture(), anyView(a).get(), a.number())),
        OWN(views, setTextureViewFromBuffer(a.buffer(), anyTexture(a).get(), a.number(),
                                            64 * a.little(), a.number())),
        OWN(views, copyResourceViewsFromPool(a.perhaps(&Objects::views), a.range(), a.number())),

        OWN(table, setAddress(a.address(), std::uint32_t(a.number()))),
        OWN(table, setAddress(a.address(), std::uint32_t(a.number()), std::uint32_t(a.number()))),
        OWN(table, setResource(a.number(), std::uint32_t(a.number()))),
        OWN(table, setTexture(a.number(), std::uint32_t(a.number()))),
        OWN(table, setSamplerState(a.number(), std::uint32_t(a.number()))),
        OWN(table, getBufferBindings(room(), a.below(a.most))),
        OWN(table, getTextureBindings(room(), a.below(a.most))),

        OWN(arguments, setArgumentBuffer(ownBuffer(a), a.number())),
        OWN(arguments, setBuffer(a.buffer(), a.number(), a.number())),
        OWN(arguments,
            setBuffers(a.array(&AnyArguments::buffer), a.numbers(), {a.number(), a.below(9)})),
        OWN(arguments, setTexture(a.texture(), a.number())),
        OWN(arguments, setTextures(a.array(&AnyArguments::texture), {a.number(), a.below(9)})),
        OWN(arguments, setSamplerState(a.sampler(), a.number())),
        OWN(arguments, setSamplerStates(a.array(&AnyArguments::sampler), {a.number(), a.below(9)})),
        OWN(arguments, setComputePipelineState(a.kernel(), a.number())),
        OWN(arguments, setRenderPipelineState(a.shape(), a.number())),
        OWN(arguments, setDepthStencilState(a.perhaps(&Objects::depthStencil), a.number())),
        OWN(arguments, setIndirectCommandBuffer(a.commands(), a.number())),
        OWN(arguments, setVisibleFunctionTable(a.functions(), a.number())),
        OWN(arguments, setIntersectionFunctionTable(a.intersections(), a.number())),
        OWN(arguments, setAccelerationStructure(a.structure(), a.number())),
        OWN(arguments, constantDataAtIndex(a.number())),
        OWN(arguments, newArgumentEncoderForBufferAtIndex(a.number())),
        OWN(arguments,
            layout()->virtualAddressForBufferAtIndex(a.number(), a.buffer(), a.number())),
        OWN(arguments,
            layout()->uniqueIdentifierForTextureAtIndex(a.number(), a.buffer(), a.number())),
        OWN(arguments, layout()->constantOffsetAtIndex(a.number())),
    };
}

/// Commands of indirect command buffers, of both kinds.
#define KERNEL(...) ON(ownKernelCommand(a).get(), __VA_ARGS__)
#define DRAW(...) ON(ownDrawCommand(a).get(), __VA_ARGS__)

ObjectCalls commandCalls() {
    return {
        ON(ownCommands(a), resetWithRange(a.range())),
        KERNEL(setComputePipelineState(a.kernel())),
        KERNEL(setKernelBuffer(a.buffer(), a.number(), a.number())),
        KERNEL(setKernelBuffer(a.buffer(), a.number(), a.number(), a.number())),
        KERNEL(setThreadgroupMemoryLength(a.number(), a.number())),
        KERNEL(setStageInRegion(a.region())),
        KERNEL(setImageblockWidth(a.number(), a.number())),
        KERNEL(setToolsDispatchBufferSPI(a.address(), a.number())),
        KERNEL(concurrentDispatchThreadgroups(a.size(), a.threads())),
        KERNEL(concurrentDispatchThreads(a.size(), a.threads())),
        KERNEL(setBarrier()),
        KERNEL(clearBarrier()),
        KERNEL(reset()),
        KERNEL(hasBarrier()),
        KERNEL(getCommandType()),
        KERNEL(getPipelineStateUniqueIdentifier()),
        KERNEL(getKernelBufferAddressAtIndex(a.number())),
        KERNEL(getKernelAttributeStrideAtIndex(a.number())),
        KERNEL(getThreadgroupMemoryLengthAtIndex(a.number())),
        KERNEL(getStageInRegion()),
        KERNEL(getImageBlockSize()),
        KERNEL(dispatchThreadgroupsArguments()),
        KERNEL(dispatchThreadsArguments()),

        DRAW(setRenderPipelineState(a.shape())),
        DRAW(setVertexBuffer(a.buffer(), a.number(), a.number())),
        DRAW(setVertexBuffer(a.buffer(), a.number(), a.number(), a.number())),
        DRAW(setFragmentBuffer(a.buffer(), a.number(), a.number())),
        DRAW(setObjectBuffer(a.buffer(), a.number(), a.number())),
        DRAW(setMeshBuffer(a.buffer(), a.number(), a.number())),
        DRAW(setObjectThreadgroupMemoryLength(a.number(), a.number())),
        DRAW(setToolsDispatchBufferSPI(a.address(), a.number(), a.number())),
        DRAW(drawPrimitives(a.below(6), a.number(), a.number(), a.number(), a.number())),
        DRAW(drawIndexedPrimitives(a.below(6), a.number(), a.below(3), a.buffer(), a.number(),
                                   a.number(), std::int64_t(a.number()), a.number())),
        DRAW(drawPatches(a.number(), a.number(), a.number(), a.buffer(), a.number(), a.number(),
                         a.number(), {a.buffer(), a.number(), a.number(), a.real()})),
        DRAW(drawIndexedPatches(a.number(), a.number(), a.number(), a.buffer(), a.number(),
                                a.buffer(), a.number(), a.number(), a.number(),
                                {a.buffer(), a.number(), a.number(), a.real()})),
        DRAW(drawMeshThreadgroups(a.size(), a.threads(), a.threads())),
        DRAW(drawMeshThreads(a.size(), a.threads(), a.threads())),
        DRAW(reset()),
        DRAW(getCommandType()),
        DRAW(getPipelineStateUniqueIdentifier()),
        DRAW(getVertexBufferAddressAtIndex(a.number())),
        DRAW(getFragmentBufferAddressAtIndex(a.number())),
        DRAW(getObjectBufferAddressAtIndex(a.number())),
        DRAW(getMeshBufferAddressAtIndex(a.number())),
        DRAW(getVertexAttributeStrideAtIndex(a.number())),
        DRAW(getObjectThreadgroupMemoryLengthAtIndex(a.number())),
        DRAW(drawArguments()),
        DRAW(drawIndexedArguments()),
        DRAW(drawPatchesArguments()),
        DRAW(drawIndexedPatchesArguments()),
        DRAW(getTessellationFactorArguments()),
        DRAW(drawMeshThreadgroupsArguments()),
        DRAW(drawMeshThreadsArguments()),
    };
}

ObjectCalls queueCalls() {
    return {
        OWN(queue, setLabel("some")),
        OWN(queue, setGPUPriority(a.below(5))),
        OWN(queue, setGPUPriority(a.below(5), std::uint16_t(a.number()))),
        OWN(queue, availableCounters()),
        OWN(queue, getRequestedCounters()),
        OWN(queue, counterInfo()),
        OWN(queue, subdivideCounterList(nullptr)),
        OWN(queue, requestCounters(nullptr)),
        OWN(queue, setStatEnabled(a.once(2))),
        OWN(queueNext, addResidencySet(a.residencySet())),
        OWN(queueNext, removeResidencySet(a.residencySet())),
        OWN(queueNext, signalEvent(a.perhaps(&Objects::event), a.little())),
        OWN(queueNext, waitForEvent(a.perhaps(&Objects::event), 0)),
        OWN(queueNext, updateBufferMappings(a.buffer(), a.heap(), bufferMappings(a), a.below(9))),
        OWN(queueNext,
            updateTextureMappings(a.texture(), a.heap(), textureMappings(a), a.below(9))),
        OWN(queueNext,
            copyTextureMappingsFromTexture(a.texture(), a.texture(), mappingCopies(a), a.below(9))),
    };
}

#undef DRAW
#undef KERNEL
#undef OWN
#undef DEVICE
#undef ON

}  // namespace

void callAnyObject(AnyArguments& a) {
    static const std::vector<ObjectCalls> kinds{programCalls(),  deviceCalls(), resourceCalls(),
                                                resourceCalls(), changes(),     commandCalls(),
                                                queueCalls()};
    a.beginCall();
    a.aside([&] {
        const auto kind = a.below(kinds.size());
        if (kind == 0 && !a.hasMemory) return;
        try {
            kinds[kind][a.below(kinds[kind].size())](a);
        } catch (const TLQException&) {  // of a method that this object does not have
        }
    });
}

}  // namespace Zarn
