#include "tests/sequences/any_arguments.h"

#include "platform/gpu/stand_in.h"
#include "platform/tellan/reply_image.h"
#include "platform/tellan/tlq_descriptors.h"

namespace Zarn {
namespace {

Ref<GantrelTellanTexture> newTexture(GantrelTellanDevice& device, std::uint64_t type,
                                     std::uint64_t format, std::uint64_t levels = 1,
                                     std::uint64_t samples = 1) {
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->textureType = type;
    descriptor->pixelFormat = format;
    descriptor->width = 40;
    descriptor->height = type == TLQTextureTypeTextureBuffer ? 1 : 40;
    descriptor->depth = type == TLQTextureType3D ? 5 : 1;
    descriptor->arrayLength = type == TLQTextureType2DArray ? 3 : 1;
    descriptor->mipmapLevelCount = levels;
    descriptor->sampleCount = samples;
    descriptor->usage = TLQTextureUsageShaderRead | TLQTextureUsageRenderTarget;
    if (samples != 1) {
        descriptor->resourceOptions = TLQResourceOptionsWithStorageMode(0, TLQStorageModePrivate);
    }
    return device.newTextureWithDescriptor(descriptor.get());
}

}  // namespace

Objects::Objects(Ref<ZarnFenworDevice> device_) : device(std::move(device_)) {
    for (const std::uint64_t size : {16384, 100, 70000}) {
        buffers.push_back(device->newBufferWithLength(size, 0));
    }
    untouched = device->newBufferWithLength(16384, 0);

    constexpr std::uint64_t rgba8 = 70, rgba32 = 125, r8 = 10, bc1 = 130;
    for (auto texture : {newTexture(*device, TLQTextureType2D, rgba8, 6),
                         newTexture(*device, TLQTextureType2DArray, rgba8, 2),
                         newTexture(*device, TLQTextureType3D, r8, 2),
                         newTexture(*device, TLQTextureType2D, bc1, 3),
                         newTexture(*device, TLQTextureType2D, rgba32),
                         newTexture(*device, TLQTextureType2D, TLQPixelFormatDepth32Stencil8),
                         newTexture(*device, TLQTextureType2DMultisample, rgba8, 1, 4)}) {
        if (texture) textures.push_back(std::move(texture));
    }
    const auto triangles = platform::make<TLQAccelerationStructureTriangleGeometryDescriptor>();
    triangles->triangleCount = 20;
    const auto few = platform::make<TLQPrimitiveAccelerationStructureDescriptor>(),
               moving = platform::make<TLQPrimitiveAccelerationStructureDescriptor>();
    few->geometryDescriptors = moving->geometryDescriptors = {triangles};
    moving->motionKeyframeCount = 3;
    const auto instances = platform::make<TLQInstanceAccelerationStructureDescriptor>();
    instances->instanceCount = 3;
    instances->instanceDescriptorBuffer.buffer = buffers[0];
    instances->instanceDescriptorStride = sizeof(TLQInstanceDescriptor);
    trees = {few, moving, instances};
    for (const auto& tree : trees) {
        const auto size = device->accelerationStructureSizesWithDescriptor(tree.get());
        structures.push_back(
            device->newAccelerationStructureWithSize(size.accelerationStructureSize));
        instances->instancedAccelerationStructures.push_back(structures.back());
    }
    triangles->vertexBuffers.emplace_back().buffer = buffers[0];

    for (const bool inArgumentBuffers : {false, true}) {
        const auto descriptor = platform::make<TLQSamplerDescriptor>();
        descriptor->supportArgumentBuffers = inArgumentBuffers;
        samplers.push_back(device->newSamplerStateWithDescriptor(descriptor.get()));
    }
    depthStencil = device->newDepthStencilStateWithDescriptor(
        platform::make<TLQDepthStencilDescriptor>().get());

    // Programs that do nothing are done with any number of threads in time.
    const auto nothing = [](platform::gpu::Launch&) {};
    const auto library = TLQLibrary::describe(
        device,
        {{.name = "plain", .runs = nothing},
         {.name = "busy", .buffers = {0, 1, 30}, .runs = nothing},
         {.name = "place", .type = TLQFunctionTypeVertex, .buffers = {0, 5}, .runs = nothing},
         {.name = "bend",
          .type = TLQFunctionTypeVertex,
          .buffers = {0, 35, 39, 41, 44},
          .more =
              [](platform::ReplyImage& image) {
                  constexpr std::uint8_t tessellated = 1;
                  image.metadata("__GPU_LD_MD").table(6).set(5, tessellated);
              },
          .runs = nothing},
         {.name = "grow", .type = TLQFunctionTypeObject, .buffers = {0, 7}, .runs = nothing},
         {.name = "tile", .type = TLQFunctionTypeMesh, .buffers = {1}, .runs = nothing},
         {.name = "shade",
          .type = TLQFunctionTypeFragment,
          .buffers = {1},
          .writesColor = true,
          .runs = nothing}});
    for (const char* name : {"plain", "busy"}) {
        const auto descriptor = platform::make<TLQComputePipelineDescriptor>();
        descriptor->computeFunction = library->newFunctionWithName(name);
        descriptor->supportIndirectCommandBuffers = name[0] == 'b';
        kernels.push_back(device->newComputePipelineStateWithDescriptor(descriptor.get()));
    }
    const auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
    descriptor->fragmentFunction = library->newFunctionWithName("shade");
    descriptor->colorAttachments[0].pixelFormat = rgba8;
    for (const char* name : {"place", "bend"}) {
        descriptor->vertexFunction = library->newFunctionWithName(name);
        descriptor->supportIndirectCommandBuffers = shapes.empty();  // not behind the tessellator
        shapes.push_back(device->newRenderPipelineStateWithDescriptor(descriptor.get()));
    }
    for (const std::uint64_t types :
         {TLQIndirectCommandTypeDispatchThreads, TLQIndirectCommandTypeDraw}) {
        for (const bool inherits : {false, true}) {
            const auto descriptor = platform::make<TLQIndirectCommandBufferDescriptor>();
            descriptor->commandTypes = types;
            descriptor->inheritPipelineState = descriptor->inheritBuffers = inherits;
            descriptor->maxKernelBufferBindCount = 31;
            commands.push_back(
                device->newIndirectCommandBufferWithDescriptor(descriptor.get(), 7, 0));
        }
    }
    for (std::uint64_t i = 0; i < 14; i += 3) {
        const auto command = commands[i / 7]->indirectComputeCommandAtIndex(i % 7);
        command->setComputePipelineState(kernels[1].get());
        command->concurrentDispatchThreads({9, 1, 1}, {4, 1, 1});
    }
    for (std::uint64_t i = 0; i < 14; i += 3) {
        const auto command = commands[2 + i / 7]->indirectRenderCommandAtIndex(i % 7);
        command->setRenderPipelineState(shapes[0].get());
        command->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3, 1, 0);
    }

    const auto meshes = platform::make<TLQMeshRenderPipelineDescriptor>();
    meshes->fragmentFunction = library->newFunctionWithName("shade");
    meshes->meshFunction = library->newFunctionWithName("tile");
    meshes->colorAttachments[0].pixelFormat = rgba8;
    for (const char* name : {"", "grow"}) {
        meshes->objectFunction = library->newFunctionWithName(name);
        shapes.push_back(device->newRenderPipelineStateWithMeshDescriptor(meshes.get()));
    }

    const auto heapDescriptor = platform::make<TLQHeapDescriptor>();
    heapDescriptor->size = 1 << 20;
    heap = platform::cast<GantrelTellanHeap>(device->newHeapWithDescriptor(heapDescriptor.get()));
    residencySet = device->newResidencySetWithDescriptor(nullptr);
    samples = device->newCounterSampleBufferWithLength(4 * 8, "samples");
    const auto counterDescriptor = platform::make<TLQCounterHeapDescriptor>();
    counterDescriptor->entryCount = 4;
    counters = device->newCounterHeapWithDescriptor(counterDescriptor.get());
    const auto tensorDescriptor = platform::make<TLQTensorDescriptor>();
    tensorDescriptor->dimensions = {4, 4};
    tensor = device->newTensorWithDescriptor(tensorDescriptor.get());
    const auto tableDescriptor = platform::make<TLQ4ArgumentTableDescriptor>();
    tableDescriptor->maxBufferBindCount = 3;
    tableDescriptor->maxTextureBindCount = 3;
    tableDescriptor->maxSamplerStateBindCount = 2;
    tableDescriptor->initializeBindings = true;
    table = device->newArgumentTableWithDescriptor(tableDescriptor.get());
}

std::uint64_t AnyArguments::number() {
    constexpr std::uint64_t borders[] = {
        15,         16,         17,         30,       31,  32,         34,         35,
        67,         68,         69,         70,       71,  99,         100,        101,
        127,        128,        129,        255,      256, 4095,       16384,      16385,
        65535,      65536,      0x7FFFFFFF, 1u << 31, ~0u, 1ull << 32, 1ull << 33, (1ull << 32) + 1,
        1ull << 40, 1ull << 63, ~0ull - 15, ~0ull};
    return once(3) ? borders[below(std::size(borders))] : below(9);
}

}  // namespace Zarn
