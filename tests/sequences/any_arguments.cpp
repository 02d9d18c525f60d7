/*
 * Makes a small set of nearly all the objects that calls on a device take, and draws pixel formats
 * and numbers for such calls at random. Objects builds its set in steps, and later steps read what
 * earlier ones left: pipelines look up functions in the library, and recorded commands name
 * pipelines by index. Objects that the device does not make are mostly dropped from their list or
 * stay null. AnyArguments then draws from such a set, its own or a shared one.
 */
#include "tests/sequences/any_arguments.h"

#include "platform/gpu/stand_in.h"
#include "platform/tellan/reply_image.h"
#include "platform/tellan/tlq_descriptors.h"

namespace Zarn {
namespace {

// Textures are 40 texels wide, and as high unless they are buffer textures. Only 3D textures get a
// depth above 1 and only 2D arrays more than one layer, so a type that needs either must be added
// to the conditions below.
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

Ref<_TLQHeap> newHeap(GantrelTellanDevice& device, std::uint64_t type) {
    const auto descriptor = platform::make<TLQHeapDescriptor>();
    descriptor->size = 1 << 20;
    descriptor->type = type;
    if (type == TLQHeapTypeSparse) descriptor->sparsePageSize = TLQSparsePageSize16;
    return device.newHeapWithDescriptor(descriptor.get());
}

// Drops null objects, so what lies behind a missing one moves forward: if the first of three
// buffers is not made, index 0 is the second.
void add(auto& list, auto object) {
    if (object) list.push_back(std::move(object));
}
// Gives null instead of reading past the end, so callers can ask for an object that was not made.
// The pointer does not own the object.
auto* at(const auto& list, std::size_t place) {
    return place < list.size() ? list[place].get() : nullptr;
}

/// Programs that do nothing are done with any number of threads in time.
void doNothing(platform::gpu::Launch&) {}

}  // namespace

// The queues, the fence and the event exist before the body starts, as their initializers in the
// class run first; these use the member device, which must stay declared before them.
// makeResident() must follow all steps that fill buffers, textures, structures or commands.
Objects::Objects(Ref<ZarnFenworDevice> device_) : device(std::move(device_)) {
    makeMemory();
    makeTrees();
    makeSamplers();
    makeKernels();
    makeShapes();
    makeCommands();
    makeMeshesAndTiles();
    makeResident();
    makeTables();
}

void Objects::makeMemory() {
    // The 16384 bytes come first because address() adds up to 4 * 4095 = 16380 to the start of
    // buffers[0]; with a smaller first buffer, drawn addresses could lie behind its end.
    for (const std::uint64_t size : {16384, 100, 70000}) {
        add(buffers, device->newBufferWithLength(size, 0));
    }
    // Kept out of the list, so buffer() does not draw it and makeResident() does not add it.
    untouched = device->newBufferWithLength(16384, 0);

    // The 2D RGBA8 texture must stay first: colorTarget() takes index 0, and the pipelines here
    // draw to RGBA8. Its six levels are the whole chain: 40, 20, 10, 5, 2, 1.
    for (auto texture :
         {newTexture(*device, TLQTextureType2D, TLQPixelFormatRGBA8, 6),
          newTexture(*device, TLQTextureType2DArray, TLQPixelFormatRGBA8, 2),
          newTexture(*device, TLQTextureType3D, TLQPixelFormatR8, 2),
          newTexture(*device, TLQTextureType2D, TLQPixelFormatBC1_RGBA_UNORM, 3),
          newTexture(*device, TLQTextureType2D, TLQPixelFormatRGBA32F),
          newTexture(*device, TLQTextureType2D, TLQPixelFormatDepth32Stencil8),
          newTexture(*device, TLQTextureType2DMultisample, TLQPixelFormatRGBA8, 1, 4)}) {
        add(textures, std::move(texture));
    }
    for (const auto type : {TLQHeapTypeAutomatic, TLQHeapTypePlacement, TLQHeapTypeSparse}) {
        add(heaps, newHeap(*device, type));
    }
}

void Objects::makeTrees() {
    const Ref<GantrelTellanBuffer> data = at(buffers, 0);
    const auto triangles = platform::make<TLQAccelerationStructureTriangleGeometryDescriptor>();
    triangles->triangleCount = 20;
    const auto few = platform::make<TLQPrimitiveAccelerationStructureDescriptor>(),
               moving = platform::make<TLQPrimitiveAccelerationStructureDescriptor>();
    // Both trees share one geometry descriptor, so what is set on it later shows in both.
    few->geometryDescriptors = moving->geometryDescriptors = {triangles};
    moving->motionKeyframeCount = 3;
    const auto instances = platform::make<TLQInstanceAccelerationStructureDescriptor>();
    instances->instanceCount = 3;
    instances->instanceDescriptorBuffer.buffer = data;
    instances->instanceDescriptorStride = sizeof(TLQInstanceDescriptor);
    trees = {few, moving, instances};
    // The order of the trees matters: the structures of the first two are put into instances
    // before its own turn, so its size is asked for with both in place.
    for (const auto& tree : trees) {
        const auto size = device->accelerationStructureSizesWithDescriptor(tree.get());
        auto structure = device->newAccelerationStructureWithSize(size.accelerationStructureSize);
        if (tree != instances) instances->instancedAccelerationStructures.push_back(structure);
        add(structures, std::move(structure));
    }
    // Added only now, so the sizes above were asked for with a triangle count but without this
    // vertex buffer.
    triangles->vertexBuffers.emplace_back().buffer = data;
    const auto byAddress = platform::make<TLQ4PrimitiveAccelerationStructureDescriptor>();
    const auto boxes = platform::make<TLQ4AccelerationStructureBoundingBoxGeometryDescriptor>();
    boxes->boundingBoxCount = 9;
    // Nine boxes of 24 bytes take 216 bytes, within the 16384 of the first buffer. Without a
    // buffer there is no address, and the descriptor has a count but no range.
    if (data) boxes->boundingBoxBuffers.emplace_back().range = {data->gpuAddress(), 9 * 24};
    byAddress->geometryDescriptors = {boxes};
    // Joins the list after the loop, so no structure is made for this tree.
    trees.push_back(byAddress);
}

void Objects::makeSamplers() {
    for (const bool inArgumentBuffers : {false, true}) {
        const auto descriptor = platform::make<TLQSamplerDescriptor>();
        descriptor->supportArgumentBuffers = inArgumentBuffers;
        samplers.push_back(device->newSamplerStateWithDescriptor(descriptor.get()));
    }
    depthStencil = device->newDepthStencilStateWithDescriptor(
        platform::make<TLQDepthStencilDescriptor>().get());
}

void Objects::makeKernels() {
    // Later steps find these functions by name, so a name changed here must change there too.
    library = TLQLibrary::describe(
        device,
        {{.name = "plain", .runs = doNothing},
         {.name = "busy", .buffers = {0, 1, 30}, .runs = doNothing},
         {.name = "place", .type = TLQFunctionTypeVertex, .buffers = {0, 5}, .runs = doNothing},
         {.name = "bend",
          .type = TLQFunctionTypeVertex,
          .buffers = {0, 35, 39, 41, 44},
          .more =
              [](platform::ReplyImage& image) {
                  constexpr std::uint8_t tessellated = 1;
                  image.metadata("__GPU_LD_MD").table(6).set(5, tessellated);
              },
          .runs = doNothing},
         {.name = "grow", .type = TLQFunctionTypeObject, .buffers = {0, 7}, .runs = doNothing},
         {.name = "tile", .type = TLQFunctionTypeMesh, .buffers = {1}, .runs = doNothing},
         {.name = "shade",
          .type = TLQFunctionTypeFragment,
          .buffers = {1},
          .writesColor = true,
          .runs = doNothing},
         {.name = "help", .type = TLQFunctionTypeVisible}});
    for (const char* name : {"plain", "busy"}) {
        const auto descriptor = platform::make<TLQComputePipelineDescriptor>();
        descriptor->computeFunction = library->newFunctionWithName(name);
        // Only "busy" supports indirect commands, so makeCommands() takes kernels[1]. If "plain"
        // were not made, "busy" would be at index 0 and at(kernels, 1) would give null.
        descriptor->supportIndirectCommandBuffers = name[0] == 'b';
        if (name[0] == 'p') {
            const auto help = library->newFunctionWithName("help");
            device->compileVisibleFunction(help.get(), nullptr);
            descriptor->linkedFunctions = platform::make<TLQLinkedFunctions>();
            descriptor->linkedFunctions->binaryFunctions = {help};
        }
        add(kernels, device->newComputePipelineStateWithDescriptor(descriptor.get()));
    }
    // Without any kernel both tables stay null, which perhaps() may hand out anyway.
    if (!kernels.empty()) {
        const auto size = platform::make<TLQVisibleFunctionTableDescriptor>();
        size->functionCount = 3;
        functions = kernels[0]->newVisibleFunctionTableWithDescriptor(size.get());
        intersections = kernels[0]->newIntersectionFunctionTableWithDescriptor(size.get());
    }
}

void Objects::makeShapes() {
    const auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
    descriptor->fragmentFunction = library->newFunctionWithName("shade");
    descriptor->colorAttachments[0].pixelFormat = TLQPixelFormatRGBA8;
    for (const char* name : {"place", "bend"}) {
        descriptor->vertexFunction = library->newFunctionWithName(name);
        // True only while shapes is empty: "place" comes first and gets it, and once that is in
        // the list, "bend" does not.
        descriptor->supportIndirectCommandBuffers = shapes.empty();  // not behind the tessellator
        add(shapes, device->newRenderPipelineStateWithDescriptor(descriptor.get()));
    }
}

void Objects::makeCommands() {
    for (const std::uint64_t types :
         {TLQIndirectCommandTypeDispatchThreads, TLQIndirectCommandTypeDraw}) {
        for (const bool inherits : {false, true}) {
            const auto descriptor = platform::make<TLQIndirectCommandBufferDescriptor>();
            descriptor->commandTypes = types;
            descriptor->inheritPipelineState = descriptor->inheritBuffers = inherits;
            // "busy" uses buffer slot 30, so slots 0 to 30 must fit.
            descriptor->maxKernelBufferBindCount = 31;
            const auto buffer =
                device->newIndirectCommandBufferWithDescriptor(descriptor.get(), 7, 0);
            if (!buffer) continue;
            commands.push_back(buffer);
            // Fills only some of the seven commands: 0, 3 and 6 without inheritance, 1 and 4 with
            // it.
            for (std::uint64_t i = inherits; i < 7; i += 3) {
                if (types == TLQIndirectCommandTypeDraw) {
                    const auto command = buffer->indirectRenderCommandAtIndex(i);
                    if (!inherits) command->setRenderPipelineState(at(shapes, 0));
                    command->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3, 1, 0);
                } else {
                    const auto command = buffer->indirectComputeCommandAtIndex(i);
                    if (!inherits) command->setComputePipelineState(at(kernels, 1));
                    // Nine threads in groups of four make groups of 4, 4 and 1, so the last one is
                    // partial.
                    command->concurrentDispatchThreads({9, 1, 1}, {4, 1, 1});
                }
            }
        }
    }
}

// Must run after makeShapes(): pipelines added earlier would make shapes.empty() false there and
// take index 0, which makeCommands() uses for its draws.
void Objects::makeMeshesAndTiles() {
    const auto meshes = platform::make<TLQMeshRenderPipelineDescriptor>();
    meshes->fragmentFunction = library->newFunctionWithName("shade");
    meshes->meshFunction = library->newFunctionWithName("tile");
    meshes->colorAttachments[0].pixelFormat = TLQPixelFormatRGBA8;
    for (const char* name : {"", "grow"}) {
        meshes->objectFunction = library->newFunctionWithName(name);
        add(shapes, device->newRenderPipelineStateWithMeshDescriptor(meshes.get()));
    }
    const auto tiles = platform::make<TLQTileRenderPipelineDescriptor>();
    tiles->tileFunction = library->newFunctionWithName("plain");
    tiles->colorAttachments[0].pixelFormat = TLQPixelFormatRGBA8;
    add(shapes, device->newRenderPipelineStateWithTileDescriptor(tiles.get(), 0, nullptr));
}

/// In version 4, the GPU reaches only what is in a set.
void Objects::makeResident() {
    residencySet = device->newResidencySetWithDescriptor(nullptr);
    // Neither heaps nor untouched are added to the set.
    for (const auto& buffer : buffers) residencySet->addAllocation(buffer.get());
    for (const auto& texture : textures) residencySet->addAllocation(texture.get());
    for (const auto& structure : structures) residencySet->addAllocation(structure.get());
    for (const auto& buffer : commands) residencySet->addAllocation(buffer.get());
    residencySet->commit();
    if (queueNext) queueNext->addResidencySet(residencySet.get());
}

void Objects::makeTables() {
    samples = device->newCounterSampleBufferWithLength(4 * 8, "samples");
    const auto counterDescriptor = platform::make<TLQCounterHeapDescriptor>();
    counterDescriptor->entryCount = 4;
    counters = device->newCounterHeapWithDescriptor(counterDescriptor.get());
    const auto tensorDescriptor = platform::make<TLQTensorDescriptor>();
    tensorDescriptor->dimensions = {4, 4};
    tensor = device->newTensorWithDescriptor(tensorDescriptor.get());
    const auto tableDescriptor = platform::make<TLQ4ArgumentTableDescriptor>();
    // number() gives 0 to 8 in two draws of three, so drawn slots fall both within these small
    // counts and behind them.
    tableDescriptor->maxBufferBindCount = 3;
    tableDescriptor->maxTextureBindCount = 3;
    tableDescriptor->maxSamplerStateBindCount = 2;
    tableDescriptor->initializeBindings = true;
    table = device->newArgumentTableWithDescriptor(tableDescriptor.get());

    archive = device->newBinaryArchiveWithDescriptor(nullptr);
    const auto viewDescriptor = platform::make<TLQTextureViewPoolDescriptor>();
    viewDescriptor->resourceViewCount = 9;
    views = device->newTextureViewPoolWithDescriptor(viewDescriptor.get());
    const auto rateDescriptor = platform::make<TLQRasterizationRateMapDescriptor>();
    // The screen is as large as the 2D textures. Its one layer has two rates for each axis, all 1
    // except a single 0.5.
    rateDescriptor->screenSize = {40, 40, 0};
    rateDescriptor->layers = {{{2, 2, 1}, {1, 0.5f}, {1, 1}}};
    rates = device->newRasterizationRateMapWithDescriptor(rateDescriptor.get());
    GantrelTellanResource* const members[] = {at(buffers, 0)};
    // Without a first buffer no group is made, and group stays null.
    if (members[0]) group = device->newResourceGroupFromResources(members, 1);
    const auto layout = device->newIndirectArgumentBufferLayoutWithStructType(
        platform::make<TLQStructType>(
            std::vector<TLQStructMember>{{}, {.indirectArgumentIndex = 1, .offset = 8}})
            .get());
    arguments = device->newArgumentEncoderWithLayout(layout.get());
}

GantrelTellanTexture* AnyArguments::colorTarget() {
    // Bound once, because someObjects() may choose anew at each call: the check and the access
    // must concern the same list. After keep() has filled a list of this thread's own, index 0 may
    // hold another texture.
    const auto& textures = someObjects().textures;
    return textures.empty() ? nullptr : textures[0].get();
}

std::uint64_t AnyArguments::format() {
    constexpr std::uint64_t usual[] = {10,  25,  55,  70,  71,  80,  90,  105, 115, 125, 130,
                                       131, 134, 140, 152, 204, 250, 252, 253, 260, 261, 500};
    // One draw in eight is any value from 0 to 699, listed or not. Both branches take two values
    // from the random stream, so later draws do not shift with the choice.
    return once(8) ? below(700) : usual[below(std::size(usual))];
}

// The borders lie at and around limits where sums and narrower types go wrong: (1ull << 32) + 1
// cut to 32 bits is 1, and ~0ull - 15 plus 16 wraps to 0. ~0u is widened without sign, so it stays
// 0xFFFFFFFF.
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
