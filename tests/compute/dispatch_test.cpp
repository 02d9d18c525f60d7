/*
 * Encodes compute work and checks it in one of three ways: by the text of the control stream, by
 * words copied out of records and launches, or by what the callbacks of kernels noted while they
 * ran. The fixture gives each test a device, a queue and one command buffer; tests that need a
 * priority, an expected error or the newer command buffers make their own. Callbacks write into
 * locals of the test by reference, so these are read after the work has completed. The test of
 * threadgroup shapes at the end calls a plain function and needs no device.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <set>

#include "driver/compute/compute_encoder_next.h"
#include "driver/compute/threadgroup_shape.h"
#include "driver/hardware/compute_words.h"
#include "driver/hardware/state_load_words.h"
#include "driver/programs/argument_table_next.h"
#include "driver/programs/geometry_variants.h"
#include "platform/gpu/arena.h"
#include "platform/gpu/stand_in.h"
#include "platform/runtime/clock.h"
#include "platform/tellan/reply_image.h"
#include "tests/compute/dispatch.h"
#include "tests/support/commit_and_wait.h"

namespace Zarn {
namespace {

// Finds a record by its segment, whose start counts from the beginning of the kernel commands. An
// index without a segment throws from at(), so a test that expects a record fails if none was
// written.
ZarnStreamHardwareCommandRec recordOf(const GantrelTellanCommandBufferStorage& storage,
                                      std::size_t index) {
    ZarnStreamHardwareCommandRec record;
    const auto* const start = storage.kernelCommands.data() + storage.segments.at(index).start;
    // The header stands in front of the record and has to be stepped over. Copying the bytes asks
    // nothing of their alignment.
    std::memcpy(&record, start + sizeof(KernelCommandHeader), sizeof record);
    return record;
}

TEST_F(Dispatch, SerialOnesHaveABarrierEach) {
    const auto blur = kernel({.name = "blur", .buffers = {0, 1}, .values = {{.kind = 32}}});
    const auto data = device->newBufferWithLength(4096, 0);
    const auto encoder = this->encoder();
    encoder->setComputePipelineState(blur.get());
    encoder->setBuffer(data.get(), 0, 0);
    encoder->setBuffer(data.get(), 256, 1);
    // This grid counts threads and the next one threadgroups. The text has threads for both, so
    // three groups of 64 show as 192x1x1.
    encoder->dispatchThreads({100, 2, 1}, {32, 1, 1});
    encoder->dispatchThreadgroups({3, 1, 1}, {64, 1, 1});
    encoder->dispatchThreadgroups({3, 1, 1}, {1025, 1, 1});  // more than the program can
    // A height of 0 leaves the threadgroup without threads. Neither this dispatch nor the one
    // above leaves a launch or a barrier in the text.
    encoder->dispatchThreads({3, 1, 1}, {1, 0, 1});
    encoder->endEncoding();
    EXPECT_EQ(stream(),
              "launch grid 100x2x1 group 32x1x1\nbarrier\n"
              "launch grid 192x1x1 group 64x1x1\nbarrier\n"
              "end\n");
}

TEST_F(Dispatch, AllRecordsOfAnEncoderHaveItsLabel) {
    const auto blur = kernel({.name = "blur"});
    const auto encoder = this->encoder();
    encoder->setLabel("two records");
    encoder->setComputePipelineState(blur.get());
    encoder->dispatchThreads({32, 1, 1}, {32, 1, 1});
    // Begins a second record in the middle of the encoder. The label was set once, before the
    // split, so it has to be written into the later record as well.
    encoder->insertSplit();
    encoder->dispatchThreads({32, 1, 1}, {32, 1, 1});
    encoder->endEncoding();
    // Closes the pass, which the end of the encoder alone may leave open for the next encoder,
    // before the records are read.
    buffer->commitEncoder();
    for (const std::size_t index : {0, 1}) {
        EXPECT_STREQ(recordOf(*buffer->commandBufferStorage(), index).label, "two records");
    }
}

/// The GPU has no stages for them.
TEST_F(Dispatch, ObjectAndMeshFunctionsRunAsKernels) {
    std::vector<std::uint32_t> seen;
    // Both functions get the same name, buffer and callback and differ in their type alone, so a
    // difference in what they see would come from the way their variants are made.
    const auto describe = [&](std::uint64_t type) {
        return platform::describedProgramImage(*platform::make<_TLQFunction>(
            platform::FunctionDescription{.name = "look",
                                          .type = type,
                                          .buffers = {5},
                                          .runs = [&](platform::gpu::Launch& launch) {
                                              seen.push_back(
                                                  launch.buffer<const std::uint32_t>(5)[0]);
                                          }}));
    };
    auto& owner = *device->impl();
    const auto numbers = device->newBufferWithLength(4096, 0);
    *static_cast<std::uint32_t*>(numbers->contents()) = 7;
    const auto encoder = this->encoder();
    // Bound once, before either pipeline is set. Both programs have to find slot 5 in the same
    // bindings, and each launch calls the callback once, which gives 7 twice.
    encoder->setBuffer(numbers.get(), 0, 5);
    for (const auto& pipeline :
         {pipeline(ObjectProgramVariant::make(owner, describe(TLQFunctionTypeObject), {})),
          pipeline(MeshProgramVariant::make(owner, describe(TLQFunctionTypeMesh), {}))}) {
        encoder->setComputePipelineState(pipeline.get());
        encoder->dispatchThreads({32, 1, 1}, {32, 1, 1});
    }
    encoder->endEncoding();
    run();
    EXPECT_EQ(seen, (std::vector<std::uint32_t>{7, 7}));
}

/// Checks in programs see the whole buffer, wherever in it the binding begins.
TEST_F(Dispatch, BindingsSayWhereTheirBufferLies) {
    const auto data = device->newBufferWithLength(4096, 0);
    const auto encoder = this->encoder();
    // A reference to the state of the encoder itself, so the checks below see the effect of each
    // call without asking for it anew.
    const auto& bound = encoder->impl().bindings.user;
    // The bounds keep the address from bit 8 upward. An offset of 512 would raise this value by 2
    // if the bounds began at the binding, and so would show.
    const auto start = std::uint32_t(data->gpuAddress() >> 8);
    encoder->setBuffer(data.get(), 512, 24, 3);
    EXPECT_EQ(bound.buffers[3], data->gpuAddress() + 512);
    EXPECT_EQ(bound.bounds[3].addressHigh, start);
    // Moves the address and leaves the start of the bounds. The call names no stride, and the 24
    // from before becomes 0.
    encoder->setBufferOffset(1024, 3);
    EXPECT_EQ(bound.buffers[3], data->gpuAddress() + 1024);
    EXPECT_EQ(bound.bounds[3].addressHigh, start);
    EXPECT_EQ(bound.attributeStrides[3], 0);
    // Slots of tools count from -68, so 3 - 68 = -65 is slot 3. An address comes without a buffer:
    // the binding changes, and the bounds stay those of the buffer bound before.
    encoder->setToolsDispatchBufferSPI(0x1000, 3 - 68);  // of the same slot
    EXPECT_EQ(bound.buffers[3], 0x1000u);
    EXPECT_EQ(bound.bounds[3].addressHigh, start);
    // The stride is kept even without a buffer, while the length becomes 0.
    encoder->setBuffer(nullptr, 0, 24, 3);
    EXPECT_EQ(bound.attributeStrides[3], 24);
    EXPECT_EQ(bound.lengths[3], 0);
    // What stands in an empty slot is compared with itself and not with a number. An offset has
    // nothing to count from here and must not turn the slot into an address of its own.
    const auto nothing = bound.buffers[3];
    encoder->setBufferOffset(1024, 3);
    EXPECT_EQ(bound.buffers[3], nothing);
}

// The cast is not checked. It holds for pipelines from Dispatch::kernel(), which makes this very
// class. The caller has to keep the pipeline for as long as it uses the reference.
const ComputePipeline& implOf(const Ref<_TLQComputePipelineState>& pipeline) {
    return static_cast<const ZarnFenworFamilyComputePipeline&>(*pipeline).impl();
}

/// The GPU gives a launch the memory for which its state-load program asks.
std::uint64_t memoryOf(const DirectLaunch& launch, const ComputePipeline& pipeline) {
    // The launch holds the address of its state-load program, and the variant knows how far behind
    // it the header lies. That sum is a GPU address, which the arena turns into one that the CPU
    // can read.
    const auto place = launch.program.get<LaunchProgram::Address>() +
                       pipeline.variant->loadState.encoder.headerOffset();
    LocalMemoryWords memory;
    std::memcpy(&memory, platform::gpu::arena().cpu(place, sizeof memory), sizeof memory);
    return memory.size.get<LocalMemorySize::Granules>();
}

TEST_F(Dispatch, LaunchesAskForAsMuchMemoryAsTheirImageTakes) {
    // The list holds 12 and 20 beside powers of two. The expected length comes from the pipeline's
    // own answer for 16x8, so what applications are told and what the launch asks for are held
    // together.
    for (const std::uint32_t bytes : {4, 8, 12, 20, 32}) {
        const auto paint = kernel({.name = "paint", .more = [&](platform::ReplyImage& image) {
                                       image.metadata("__GPU_ARCH_LD_MD").table(0).set(0, bytes);
                                   }});
        // Serial encoders put a barrier behind each launch; a concurrent one leaves the launch
        // alone in the stream.
        const auto encoder = this->encoder(TLQDispatchTypeConcurrent);
        encoder->setComputePipelineState(paint.get());
        encoder->setImageblockWidth(16, 8);
        // Asks where the stream will go on, before the dispatch. The launch is expected at exactly
        // this place, so nothing else may be encoded between this reservation and the dispatch.
        auto& buffers = encoder->impl().common.buffers;
        const auto* const place =
            buffers.reserveStream(poolComputeStream, sizeof(DirectLaunch)).cpu;
        encoder->dispatchThreadgroups({1, 1, 1}, {16, 8, 1});
        DirectLaunch launch;
        // The launch is copied and read while the encoder is still open; it need not run for this.
        std::memcpy(&launch, place, sizeof launch);
        EXPECT_EQ(memoryOf(launch, implOf(paint)),
                  paint->imageblockMemoryLengthForDimensions({16, 8, 1}));
        encoder->endEncoding();
    }
}

/// As many as there are: the driver chooses no other shape for them, and where only memory says how
/// many, those that fit beside the image have room.
TEST_F(Dispatch, ThreadsHaveRoomForTheMemoryThatTheyKeep) {
    int runs = 0;
    const auto paint = kernel({.name = "paint",
                               .threadBytes = 64,
                               .more =
                                   [](platform::ReplyImage& image) {
                                       takesAnyShape(image);
                                       image.metadata("__GPU_ARCH_LD_MD").table(0).set(0, 8u);
                                   },
                               .runs = [&](platform::gpu::Launch&) { ++runs; }});
    // Two sizes in a row, as the indirect dispatch below reads them: first the grid, then the
    // threadgroup. 512 threads that keep 64 bytes each need 32768 bytes, beside the image of 16x8.
    constexpr std::uint32_t size[] = {512, 1, 1, 512, 1, 1};
    const auto sizes = device->newBufferWithBytes(size, sizeof size, 0);
    const auto encoder = this->encoder();
    encoder->setComputePipelineState(paint.get());
    encoder->setImageblockWidth(16, 8);
    // Asks for groups of 3, which the driver may replace, as the program takes any shape. The
    // memory per thread has to be counted for the shape that is chosen in the end.
    encoder->dispatchThreads({512, 1, 1}, {3, 1, 1});
    encoder->dispatchThreadsWithIndirectBuffer(sizes.get(), 0);
    encoder->endEncoding();
    run();
    // One for each dispatch. run() has already asserted that neither of them led to an error.
    EXPECT_EQ(runs, 2);
}

/// Damaged archives ask for more than can be counted. Nothing runs with what is left of that.
TEST_F(Dispatch, ProgramsGetAllThatTheyAskForOrDoNotRun) {
    // Makes a function that overwrites one field of one table. It captures by value because it
    // outlives this call; of the name it copies just the pointer, which suits string literals.
    const auto asksFor = [](const char* tables, unsigned table, unsigned field,
                            std::uint32_t value) {
        return [=](platform::ReplyImage& image) {
            image.metadata(tables).table(table).set(field, value);
        };
    };
    // The values are large enough to wrap when multiplied in 32 bits. 1 << 28 for each of 32
    // threads makes 2^33, and an image of 4096x4096 with 256 for each place makes 2^32, which
    // would be left as 0.
    const struct {
        const char* what;
        std::function<void(platform::ReplyImage&)> damage;
        // Most cases use these defaults. The one about threads asks for a group of 4096, and the
        // one about an image sets a side of 4096.
        std::uint64_t threads = 32, imageSide = 0;
    } cases[] = {
        {"registers", asksFor("__GPU_METADATA", 0, ProgramField::temporaries, 1 << 28)},
        {"spills", asksFor("__GPU_METADATA", 0, ProgramField::invariantSpillBytes, 1 << 28)},
        {"threadgroup memory", asksFor("__GPU_METADATA", 3, 2, 1 << 30)},
        {"threads", asksFor("__GPU_LD_MD", 3, 4, 4096), 4096},
        {"an image", asksFor("__GPU_ARCH_LD_MD", 0, 0, 256), 32, 4096},
    };
    const TLQReportCollector reports;
    for (const auto& [what, damage, threads, imageSide] : cases) {
        bool runs = false;
        const auto library = TLQLibrary::describe(
            device,
            {{.name = what, .more = damage, .runs = [&](platform::gpu::Launch&) { runs = true; }}});
        TLQComputePipelineDescriptor descriptor;
        descriptor.computeFunction = library->newFunctionWithName(what);
        const auto pipeline = device->newComputePipelineStateWithDescriptor(&descriptor);
        // There are two good outcomes: the device refuses the pipeline, which ends the case here,
        // or it makes one and the dispatch puts an error on the command buffer.
        if (!pipeline) continue;
        const auto commands = queue->commandBuffer();
        const auto encoder = commands->computeCommandEncoder();
        encoder->setComputePipelineState(pipeline.get());
        encoder->setImageblockWidth(imageSide, imageSide);
        encoder->dispatchThreads({threads, 1, 1}, {threads, 1, 1});
        EXPECT_TRUE(commands->error()) << what;  // the GPU has not seen it yet
        encoder->endEncoding();
        // Committed in spite of the error, as a launch that had slipped into the stream would show
        // itself in the callback.
        commands->commit();
        commands->waitUntilCompleted();
        EXPECT_FALSE(runs) << what;
    }
}

/// With more memory than they need, fewer threadgroups are in the way of more urgent work.
TEST_F(Dispatch, LaunchesAskForMoreMemoryWhereOthersMayOvertakeThem) {
    // One kernel has threadgroup memory and a fixed shape, the other no memory and any shape. 1000
    // bytes are asked for as 1024.
    const auto plain = kernel({.name = "plain", .threadgroupBytes = 1000}),
               anyShape = kernel({.name = "any shape", .more = takesAnyShape});
    // The expected size grows to 4096 at priority 2 for the plain kernel and already at 1 for the
    // one that takes any shape. At priority 0 each asks for what it needs, which is 0 for the
    // latter.
    const struct {
        std::uint64_t priority;
        const Ref<_TLQComputePipelineState>& kernel;
        std::uint64_t bytes;
    } cases[] = {{0, plain, 1024}, {1, plain, 1024},    {2, plain, 4096},
                 {0, anyShape, 0}, {1, anyShape, 4096}, {2, anyShape, 4096}};
    for (const auto& [priority, kernel, bytes] : cases) {
        // Set before the command buffer is made, and so not on the fixture's buffer, which exists
        // already.
        queue->setGPUPriority(priority);
        const auto commands = queue->commandBuffer();
        const auto encoder =
            platform::cast<ZarnFenworFamilyComputeContext>(commands->computeCommandEncoder());
        // Yields the words of a launch as a value, so they need not be looked for in the stream.
        const auto launch = encoder->impl().wordsOf(
            {.kernel = implOf(kernel), .size = LaunchSize::ofThreads({64, 1, 1}, {32, 1, 1})});
        EXPECT_EQ(memoryOf(launch, implOf(kernel)), bytes) << priority;
        encoder->endEncoding();
    }
}

TEST_F(Dispatch, JoinedEncodersHaveNoImageBlockYet) {
    const auto first = encoder();
    first->setImageblockWidth(16, 8);
    first->endEncoding();
    const auto second = encoder();
    // The next encoder of the same kind goes on in the open pass and is the very same object. What
    // the first one had set, such as the 16x8 image, would still be there if it were not cleared.
    ASSERT_EQ(second, first);
    EXPECT_EQ(second->impl().loader.imageWidth, 0u);
    EXPECT_EQ(second->impl().loader.imageHeight, 0u);
    // A record has one range of batches, which is not that of the next encoder.
    second->filterCounterRangeWithFirstBatch(1, 2, 0);
    second->endEncoding();
    // The range of batches set above ends the sharing. As `second` is still held, a new encoder
    // cannot have got its address by chance.
    EXPECT_NE(encoder(), second);
}

/// Whatever an earlier encoder had there, or this one.
TEST_F(Dispatch, ProgramsFindNoTextureWhereNoneIsBound) {
    std::vector<std::array<std::uint64_t, 3>> seen;
    // Notes the three words of the first image state at each launch. They are compared with each
    // other and never with fixed values.
    const auto look = kernel({.name = "look", .textures = {3}, .runs = [&](auto& launch) {
                                  seen.push_back(launch.imageStates[0]);
                              }});
    TLQTextureDescriptor descriptor;
    descriptor.pixelFormat = TLQPixelFormatR32UI;
    const auto texture = device->newTextureWithDescriptor(&descriptor);
    constexpr int encoders = 3;
    for (int i = 0; i < encoders; ++i) {
        if (i == 1) buffer->blitCommandEncoder()->endEncoding();  // the others go on in one pass
        const auto encoder = this->encoder();
        encoder->setComputePipelineState(look.get());
        // Each dispatch comes before its texture is set, so the three of an encoder see nothing,
        // the texture, and nothing again. The last round binds the texture once more, so that it
        // is left over when the next encoder begins. The null pointer is spelled by type to make
        // the list uniform.
        for (auto* const next : {texture.get(), decltype(texture.get())(), texture.get()}) {
            encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
            encoder->setTexture(next, 3);
        }
        encoder->endEncoding();
    }
    run();
    ASSERT_EQ(seen.size(), 3u * encoders);
    // Without this the comparison below would also hold if no texture were ever seen.
    EXPECT_NE(seen[0], seen[1]);
    // The comparison i % 3 == 1 serves as index 0 or 1. For i = 4 it is true and picks seen[1],
    // the texture; for i = 5 it picks seen[0], the empty slot.
    for (std::size_t i = 2; i < seen.size(); ++i) EXPECT_EQ(seen[i], seen[i % 3 == 1]) << i;
}

TEST_F(Dispatch, TakesItsSizeFromMemory) {
    const auto blur = kernel({.name = "blur"});
    const auto sizes = device->newBufferWithLength(64, 0);
    const auto encoder = this->encoder(TLQDispatchTypeConcurrent);
    encoder->setComputePipelineState(blur.get());
    // The three counts at byte 8 end at byte 20, where the next dispatch finds its own size. That
    // one reads its threadgroup from memory too, which is why its line in the text names no group.
    encoder->dispatchThreadgroupsWithIndirectBuffer(sizes.get(), 8, {32, 1, 1});
    encoder->dispatchThreadsWithIndirectBuffer(sizes.get(), 20);
    // A concurrent encoder has no barrier between the two dispatches; the one in the text comes
    // from this call.
    encoder->memoryBarrierWithScope(1);
    encoder->endEncoding();
    EXPECT_EQ(stream(), "launch grid at group 32x1x1\nlaunch grid at\nbarrier\nend\n");
}

/// Between two encoders that share a pass stands a barrier, unless they use other resources. What
/// was used in front of an earlier barrier does not count.
TEST_F(Dispatch, JoinedEncodersWaitOnlyWhereTheyMeet) {
    const auto blur = kernel({.name = "blur", .buffers = {0}});
    const Ref<GantrelTellanBuffer> data[] = {device->newBufferWithLength(1 << 20, 0),
                                             device->newBufferWithLength(1 << 20, 0)};
    // From 0 to 1 nothing is shared. From 1 to 1 the same buffer is written twice, which needs a
    // barrier. Back at 0 the earlier use lies in front of that barrier, so no other is needed.
    for (const auto number : {0, 1, 1, 0}) {
        const auto encoder = this->encoder(TLQDispatchTypeConcurrent);
        encoder->setComputePipelineState(blur.get());
        encoder->setBuffer(data[number].get(), 0, 0);
        encoder->dispatchThreads({64, 1, 1}, {32, 1, 1});
        encoder->endEncoding();
    }
    // An empty Synchronise marks a place where two encoders meet and do not wait.
    EXPECT_EQ(stream(),
              "launch grid 64x1x1 group 32x1x1\nSynchronise{}\n"
              "launch grid 64x1x1 group 32x1x1\nbarrier\n"
              "launch grid 64x1x1 group 32x1x1\nSynchronise{}\n"
              "launch grid 64x1x1 group 32x1x1\nend\n");
}

/// A program may write through a binding that an earlier one only read.
TEST_F(Dispatch, JoinedEncodersWaitForWrites) {
    // Whoever changes texels by atomics gets the state of a texture that is read.
    const auto changeTexels = [](platform::ReplyImage& image) {
        constexpr std::uint8_t read = 5;
        image.metadata("__GPU_METADATA")
            .table(0)
            .set(ProgramField::textureBytes, 24u)
            .append(ProgramField::textures)
            .set(0, read)
            .set(1, 0u)
            .set(2, 0u)
            .set(3, true);
    };
    // Each pair has a program that reads and one that writes the same slot: through a buffer,
    // through a texture that is declared as written, and through a texture whose texels are
    // changed by atomics.
    const std::pair<Ref<_TLQComputePipelineState>, Ref<_TLQComputePipelineState>> programs[] = {
        {kernel({.name = "read", .buffers = {0}, .readOnlyBuffers = {0}}),
         kernel({.name = "write", .buffers = {0}})},
        {kernel({.name = "look", .textures = {0}}),
         kernel({.name = "paint", .writtenTextures = {0}})},
        {kernel({.name = "look", .textures = {0}}),
         kernel({.name = "count", .more = changeTexels})},
    };
    const auto data = device->newBufferWithLength(1 << 20, 0);
    TLQTextureDescriptor descriptor;
    descriptor.pixelFormat = TLQPixelFormatR32UI;
    descriptor.width = descriptor.height = 64;
    const auto texture = device->newTextureWithDescriptor(&descriptor);
    const std::string two = "launch grid 64x1x1 group 32x1x1\nlaunch grid 64x1x1 group 32x1x1\n";
    for (const auto& [read, write] : programs) {
        const auto commands = queue->commandBuffer();
        // The first two encoders just read. The third reads first and writes with its second
        // dispatch, so the barrier has to stand in front of the whole encoder though its first
        // launch does not need one.
        for (const auto& last : {read, read, write}) {
            const auto encoder =
                commands->computeCommandEncoderWithDispatchType(TLQDispatchTypeConcurrent);
            // Both resources are bound for each pair, whichever of them the programs use. The
            // bindings are alike in all three encoders, and the programs alone make the
            // difference.
            encoder->setBuffer(data.get(), 0, 0);
            encoder->setTexture(texture.get(), 0);
            for (const auto& pipeline : {read, last}) {
                encoder->setComputePipelineState(pipeline.get());
                encoder->dispatchThreads({64, 1, 1}, {32, 1, 1});
            }
            encoder->endEncoding();
        }
        // Two readers meet without waiting; the writer waits for both. Inside the encoders nothing
        // waits, as they are concurrent.
        EXPECT_EQ(stream(*commands), two + "Synchronise{}\n" + two + "barrier\n" + two + "end\n");
    }
}

/// A heap stands for everything in it.
TEST_F(Dispatch, JoinedEncodersWaitForMemoryOfHeaps) {
    // Binds a buffer and a texture, of which one is null in each round, depending on the type of
    // heap.
    const auto write =
        kernel({.name = "write", .buffers = {0}, .textures = {0}, .writtenTextures = {0}});
    // Has no bindings at all, so useHeap() is the one thing that ties its encoder to the memory.
    const auto look = kernel({.name = "look"});
    for (const auto type : {TLQHeapTypeAutomatic, TLQHeapTypeSparse}) {
        TLQHeapDescriptor descriptor;
        descriptor.size = 1 << 20;
        descriptor.type = type;
        descriptor.sparsePageSize = TLQSparsePageSize16;
        const auto heap = device->newHeapWithDescriptor(&descriptor);
        TLQTextureDescriptor image;
        image.pixelFormat = TLQPixelFormatRGBA8;
        image.resourceOptions = heap->resourceOptions();
        const bool hasPages = type == TLQHeapTypeSparse;  // and no buffers
        // The texture takes its options from the heap in which it is to lie, as the buffer does
        // below.
        const auto texture = hasPages ? heap->newTextureWithDescriptor(&image) : nullptr;
        const auto data =
            hasPages ? nullptr : heap->newBufferWithLength(4096, heap->resourceOptions());
        const auto commands = queue->commandBuffer();
        // The sequence is write, look, look, write. Both steps between a write and a look need a
        // barrier, in either direction, and the step between the two looks needs none.
        for (const bool writes : {true, false, false, true}) {
            const auto encoder =
                commands->computeCommandEncoderWithDispatchType(TLQDispatchTypeConcurrent);
            encoder->setComputePipelineState(writes ? write.get() : look.get());
            encoder->setTexture(texture.get(), 0);
            encoder->setBuffer(data.get(), 0, 0);
            // The writing encoders do not name the heap. The driver has to find out by itself that
            // their resource lies in it.
            if (!writes) encoder->useHeap(heap.get());
            encoder->dispatchThreads({64, 1, 1}, {32, 1, 1});
            encoder->endEncoding();
        }
        const std::string one = "launch grid 64x1x1 group 32x1x1\n";
        EXPECT_EQ(stream(*commands),
                  one + "barrier\n" + one + "Synchronise{}\n" + one + "barrier\n" + one + "end\n");
    }
}

/// Whatever the driver runs in between, the application's dispatches find what was bound to them.
TEST_F(Dispatch, ProgramsOfTheDriverRunInBetween) {
    std::string ran;
    // Notes the name, the width of the grid, that of the threadgroup and the first word of slot 0.
    // "d48/16=2" is a launch of d with 48 threads in groups of 16 that saw a 2.
    const auto note = [&](const char* name) {
        return kernel({.name = name, .buffers = {0}, .runs = [&](platform::gpu::Launch& launch) {
                           ran += std::string(launch.name) + std::to_string(launch.grid.width) +
                                  "/" + std::to_string(launch.threadsPerThreadgroup.width) + "=" +
                                  std::to_string(launch.buffer<const std::uint32_t>(0)[0]) + " ";
                       }});
    };
    const auto application = note("a"), driver = note("d");
    const auto theirs = device->newBufferWithLength(4096, 0);
    const auto own = device->newBufferWithLength(4096, 0);
    // The first three words are a count of threadgroups, the other six a grid and its threadgroup.
    // The 2 at the front is also what marks this buffer in the notes; the application's shows 0.
    const std::uint32_t words[] = {2, 1, 1, 96, 1, 1, 32, 1, 1};
    std::memcpy(own->contents(), words, sizeof words);
    const auto encoder = this->encoder(TLQDispatchTypeConcurrent);
    encoder->setComputePipelineState(application.get());
    encoder->setBuffer(theirs.get(), 0, 0);
    encoder->dispatchThreads({5, 1, 1}, {1, 1, 1});

    auto& context = encoder->impl();
    // The launches below name the buffer by its bare address, which does not tell the context
    // which resource they use.
    context.useResource(*own, 3);
    const std::uint64_t buffers[] = {own->gpuAddress()};
    const auto& program = static_cast<ZarnFenworFamilyComputePipeline&>(*driver).impl();
    // One size of each kind: threads, threadgroups, threadgroups in memory, and in memory both the
    // grid and the threadgroup. The last lies 12 bytes in, behind the three words of the one
    // before.
    const LaunchSize sizes[] = {LaunchSize::ofThreads({64, 1, 1}, {32, 1, 1}),
                                LaunchSize::ofThreadgroups({3, 1, 1}, {16, 1, 1}),
                                LaunchSize::ofThreadgroupsAt(own->gpuAddress(), nullptr, {8, 1, 1}),
                                LaunchSize::at(own->gpuAddress() + 12, nullptr)};
    for (const auto& size : sizes) {
        // These arguments hold for this launch alone. The barrier asked for here stands behind the
        // launch and not in front of it.
        context.launch({.kernel = program,
                        .size = size,
                        .arguments = {{{ArgumentSources::Array{}, {buffers, sizeof buffers}}}},
                        .barrier = true});
    }
    // Nothing is bound again for this dispatch. It must see the application's pipeline and buffer,
    // which the notes show as "a6/1=0".
    encoder->dispatchThreads({6, 1, 1}, {1, 1, 1});
    encoder->endEncoding();
    const std::string barrier = "barrier\n";
    // 3 groups of 16 show as 48 threads. For sizes in memory the text has no numbers, as they are
    // read when the launch runs.
    EXPECT_EQ(stream(), "launch grid 5x1x1 group 1x1x1\nlaunch grid 64x1x1 group 32x1x1\n" +
                            barrier + "launch grid 48x1x1 group 16x1x1\n" + barrier +
                            "launch grid at group 8x1x1\n" + barrier + "launch grid at\n" +
                            barrier + "launch grid 6x1x1 group 1x1x1\nend\n");
    run();
    const std::string rest = "d48/16=2 d16/8=2 d96/32=2 a6/1=0 ";
    // No barrier parts the first dispatch from the first launch of the driver, so either may run
    // before the other. The order of the rest is fixed by the barriers.
    EXPECT_TRUE(ran == "a5/1=0 d64/32=2 " + rest || ran == "d64/32=2 a5/1=0 " + rest) << ran;
}

TEST_F(Dispatch, ThreadgroupsThatAProgramOfTheDriverDoesNotTakeAreErrors) {
    const auto driver = kernel({.name = "few threads"});
    const auto& program = static_cast<ZarnFenworFamilyComputePipeline&>(*driver).impl();
    const auto encoder = this->encoder();
    TLQReportCollector reports;
    // One thread more than the program can have in a group. The error is on the command buffer at
    // once, before the encoder ends and without a commit.
    encoder->impl().launch(
        {.kernel = program,
         .size = LaunchSize::ofThreads({4096, 1, 1}, {program.maximumThreads + 1, 1, 1})});
    EXPECT_TRUE(buffer->error());
    encoder->endEncoding();
}

/// Tools name the launches of an encoder by their number.
TEST_F(Dispatch, LaunchesAreNumbered) {
    const auto blur = kernel({.name = "blur"});
    const auto data = device->newBufferWithLength(4096, 0);
    // 7 occurs in none of the expected ranges, so a call that left these two untouched would be
    // noticed.
    std::uint32_t first = 7, last = 7;
    // Asking takes the range away: the second call in a row finds nothing new and answers false.
    // The next range begins behind the last number that was told.
    const auto expectNext = [&](auto& encoder, std::uint32_t from, std::uint32_t to) {
        EXPECT_TRUE(encoder.commandBatchIdRangeMin(&first, &last));
        EXPECT_EQ(first, from);
        EXPECT_EQ(last, to);
        EXPECT_FALSE(encoder.commandBatchIdRangeMin(&first, &last));
        EXPECT_EQ(encoder.commandBatchIdOffset(), 0u);
    };
    const auto encoder = this->encoder();
    // There is no range before the first launch.
    EXPECT_FALSE(encoder->commandBatchIdRangeMin(&first, &last));
    encoder->setComputePipelineState(blur.get());
    encoder->dispatchThreads({64, 1, 1}, {32, 1, 1});
    expectNext(*encoder, 0, 0);
    encoder->dispatchThreads({64, 1, 1}, {32, 1, 1});
    encoder->dispatchThreadgroups({2, 1, 1}, {32, 1, 1});
    // Two dispatches since the last question make one range from 1 to 2.
    expectNext(*encoder, 1, 2);
    encoder->endEncoding();

    const auto blit = buffer->blitCommandEncoder();
    blit->copyFromBuffer(data.get(), 0, data.get(), 2048, 64);
    // Numbers belong to an encoder and begin at 0 again in the next. A copy counts like a launch.
    expectNext(*blit, 0, 0);
    blit->endEncoding();
}

TEST_F(Dispatch, FlatGridsNeedNoDepth) {
    std::multiset<std::uint64_t> seen;
    const auto note = kernel({.name = "note", .runs = [&](platform::gpu::Launch& launch) {
                                  seen.insert(launch.threads());
                              }});
    const auto encoder = this->encoder(TLQDispatchTypeSerial);
    encoder->setComputePipelineState(note.get());
    // The sizes that are left out count as 1 and not as 0: 60 * 40 = 2400 threads here, and 3 * 32
    // = 96 below.
    encoder->dispatchThreads({60, 40}, {8, 8});
    encoder->dispatchThreadgroups({3}, {32});
    encoder->endEncoding();
    run();
    // The set is sorted, so the order in which the launches ran does not matter.
    EXPECT_EQ(seen, (decltype(seen){96, 2400}));
}

/// A program of the driver looks at sizes in memory first, once for all dispatches up to the next
/// barrier.
TEST_F(Dispatch, SizesInMemoryGetThreadgroupsToo) {
    std::multiset<std::pair<std::uint64_t, std::uint64_t>> seen;  // in any order
    const auto note =
        kernel({.name = "note", .more = takesAnyShape, .runs = [&](platform::gpu::Launch& launch) {
                    seen.emplace(launch.grid.width, launch.threadsPerThreadgroup.width);
                }});
    const auto sizes = device->newBufferWithLength(4096, 0);
    // The first three words are threadgroups; the next six are a grid and its threadgroup. The
    // third dispatch reads the 100 at byte 12 as a count of threadgroups instead.
    const std::uint32_t counts[] = {3, 1, 1, 100, 1, 1, 16, 1, 1};
    std::memcpy(sizes->contents(), counts, sizeof counts);
    for (const auto type : {TLQDispatchTypeSerial, TLQDispatchTypeConcurrent}) {
        const auto encoder = this->encoder(type);
        encoder->setComputePipelineState(note.get());
        encoder->dispatchThreadgroupsWithIndirectBuffer(sizes.get(), 0, {32, 1, 1});
        encoder->dispatchThreadsWithIndirectBuffer(sizes.get(), 12);
        encoder->memoryBarrierWithScope(1);
        // Reads the same words as the dispatch above, but 100 groups of 8 make 800 threads. Being
        // behind the barrier, it needs a look at the sizes of its own.
        encoder->dispatchThreadgroupsWithIndirectBuffer(sizes.get(), 12, {8, 1, 1});
        encoder->endEncoding();
    }
    // The launch of the driver's program and the barrier that makes its results visible to the
    // dispatches behind it. Its grid is the same for one size as for two.
    const std::string program = "launch grid 96x1x1 group 32x1x1\nbarrier\n";
    const std::string dispatch = "launch grid at\n", barrier = "barrier\n";
    const auto alone = program + dispatch + barrier;
    // In the serial encoder each dispatch is followed by a barrier, so each has a look of its own.
    // The concurrent one shares a look between the first two dispatches and needs a second behind
    // its barrier.
    EXPECT_EQ(stream(), alone + alone + alone +  //
                            program + dispatch + dispatch + barrier + program + dispatch + "end\n");
    run();
    // Each size occurs twice, once for each type of encoder. The groups have 32 threads
    // throughout, though 16 and 8 were asked for as well.
    EXPECT_EQ(seen,
              (decltype(seen){{96, 32}, {96, 32}, {100, 32}, {100, 32}, {800, 32}, {800, 32}}));
}

/// Whoever chooses how large threadgroups are, the CPU or the GPU.
TEST_F(Dispatch, LinkedFunctionsLimitTheirThreadgroups) {
    // The size serves both dispatches: 10000 threads in groups of 32, once handed over by the CPU
    // and once read from memory.
    constexpr std::uint32_t most = 64, size[] = {10000, 1, 1, 32, 1, 1};
    const auto function = [&](platform::FunctionDescription description) {
        // Copied before the description is moved away, as the name is needed afterwards to fetch
        // the function from its library.
        const auto name = description.name;
        return TLQLibrary::describe(device, {std::move(description)})->newFunctionWithName(name);
    };
    const auto limited = function({.name = "limited",
                                   .type = TLQFunctionTypeVisible,
                                   .more = [](platform::ReplyImage& image) {
                                       image.metadata("__GPU_LD_MD").table(0).set(31, most);
                                   }});
    // The function is linked as a binary further down, so it is compiled on its own first.
    device->compileVisibleFunction(limited.get(), nullptr, nullptr);
    std::vector<std::uint64_t> seen;
    const auto descriptor = platform::make<TLQComputePipelineDescriptor>();
    descriptor->computeFunction = function(
        {.name = "note", .more = takesAnyShape, .runs = [&](platform::gpu::Launch& launch) {
             seen.push_back(launch.threadsPerThreadgroup.width);
         }});
    descriptor->linkedFunctions = platform::make<TLQLinkedFunctions>();
    descriptor->linkedFunctions->binaryFunctions = {limited};
    const auto note = device->newComputePipelineStateWithDescriptor(descriptor.get());
    const auto sizes = device->newBufferWithLength(sizeof size, 0);
    std::memcpy(sizes->contents(), size, sizeof size);
    queue->setGPUPriority(1);  // a core runs few of them, which should be large
    // A buffer of its own, since the fixture's was made before the priority was set.
    const auto commands = queue->commandBuffer();
    const auto encoder = commands->computeCommandEncoder();
    encoder->setComputePipelineState(note.get());
    // The program takes any shape and the grid is large, so the groups may grow beyond 32, yet no
    // further than the 64 of the linked function.
    encoder->dispatchThreads({size[0], 1, 1}, {size[3], 1, 1});
    encoder->dispatchThreadsWithIndirectBuffer(sizes.get(), 0);
    encoder->endEncoding();
    commands->commit();
    commands->waitUntilCompleted();
    // One entry from the shape that the CPU chose and one from that of the GPU. Both end at the
    // limit.
    EXPECT_EQ(seen, (decltype(seen){most, most}));
}

/// For each thread that may call them.
TEST_F(Dispatch, LinkedFunctionsHaveRoomForTheMemoryThatTheyKeep) {
    std::uint64_t memory = 0;
    // The kernel itself keeps nothing. Just the function linked to it keeps 64 bytes for each
    // thread, so memory sized by the kernel alone would be 0.
    const auto library = TLQLibrary::describe(
        device, {{.name = "remember", .type = TLQFunctionTypeVisible, .threadBytes = 64},
                 {.name = "ask", .runs = [&](auto& launch) { memory = launch.localMemory; }}});
    TLQComputePipelineDescriptor descriptor;
    descriptor.computeFunction = library->newFunctionWithName("ask");
    descriptor.linkedFunctions = platform::make<TLQLinkedFunctions>();
    descriptor.linkedFunctions->functions = {library->newFunctionWithName("remember")};
    const auto ask = device->newComputePipelineStateWithDescriptor(&descriptor);
    const auto encoder = this->encoder();
    encoder->setComputePipelineState(ask.get());
    encoder->dispatchThreads({512, 1, 1}, {512, 1, 1});
    encoder->endEncoding();
    run();
    // 512 threads in one group with 64 bytes each make 32768 bytes.
    EXPECT_EQ(memory, 512u * 64);
}

/// What looks at them runs behind the kernel that writes them, whichever word orders the two.
TEST_F(Dispatch, SizesInMemoryMayComeFromTheSameEncoder) {
    std::multiset<std::uint64_t> seen;
    const auto note =
        kernel({.name = "note", .more = takesAnyShape, .runs = [&](platform::gpu::Launch& launch) {
                    seen.insert(launch.grid.width);
                }});
    // Overwrites the width of a grid that a later dispatch of the same encoder reads from memory.
    const auto choose =
        kernel({.name = "choose", .buffers = {0}, .runs = [](platform::gpu::Launch& launch) {
                    launch.buffer<std::uint32_t>(0)[0] = 100;
                }});
    using Encoder = GantrelTellanComputeCommandEncoder;
    // Four ways to order the kernel that writes a size before the dispatch that uses it. Each of
    // them has to end the current batch of looks too.
    const std::function<void(Encoder&)> ways[] = {
        [](Encoder& encoder) { encoder.memoryBarrierWithScope(1); },
        [](Encoder& encoder) { encoder.dispatchFenceOnly(); },
        [](Encoder& encoder) { encoder.insertCompressedTextureReinterpretationFlush(); },
        [](Encoder& encoder) {
            encoder.signalProgress(1);
            encoder.waitForProgress(1);
        }};
    for (const auto& way : ways) {
        const auto sizes = device->newBufferWithLength(4096, 0);
        // Two sizes of 7 threads, at bytes 0 and 24. The one at 24 is replaced by 100 on the GPU.
        const std::uint32_t counts[] = {7, 1, 1, 1, 1, 1, 7, 1, 1, 1, 1, 1};
        std::memcpy(sizes->contents(), counts, sizeof counts);
        const auto encoder = this->encoder(TLQDispatchTypeConcurrent);
        encoder->setComputePipelineState(note.get());
        // Opens a batch of looks in front of the kernel that writes. If the later dispatch joined
        // this batch, its size would be looked at too early and still be 7.
        encoder->dispatchThreadsWithIndirectBuffer(sizes.get(), 0);
        encoder->setComputePipelineState(choose.get());
        // Bound at byte 24, so word 0 of the kernel is the width of the second grid.
        encoder->setBuffer(sizes.get(), 24, 0);
        encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
        way(*encoder);
        encoder->setComputePipelineState(note.get());
        encoder->dispatchThreadsWithIndirectBuffer(sizes.get(), 24);
        encoder->endEncoding();
    }
    run();
    // Each of the four ways gives one 7 and one 100. A size read too early would show as another 7
    // in place of a 100.
    EXPECT_EQ(seen, (decltype(seen){7, 7, 7, 7, 100, 100, 100, 100}));
}

TEST_F(Dispatch, ProgramsThatLookAtTheirThreadgroupsKeepThem) {
    // Taking any shape would by itself bring the driver's program in front of the dispatch. The
    // entry in field 29 keeps it away, so the text has the dispatch alone.
    const auto look = kernel({.name = "look", .more = [](platform::ReplyImage& image) {
                                  takesAnyShape(image);
                                  auto& program = image.metadata("__GPU_METADATA").table(0);
                                  program.set(29, std::vector<std::uint32_t>{48});
                              }});
    const auto sizes = device->newBufferWithLength(64, 0);
    const auto encoder = this->encoder(TLQDispatchTypeConcurrent);
    encoder->setComputePipelineState(look.get());
    encoder->dispatchThreadsWithIndirectBuffer(sizes.get(), 0);
    encoder->endEncoding();
    EXPECT_EQ(stream(), "launch grid at\nend\n");
}

TEST_F(Dispatch, ABatchOfSizesCanBeFull) {
    const auto blur = kernel({.name = "blur", .more = takesAnyShape});
    const auto sizes = device->newBufferWithLength(64, 0);
    const auto encoder = this->encoder(TLQDispatchTypeConcurrent);
    encoder->setComputePipelineState(blur.get());
    // A batch holds 96 sizes, so the last of these 97 dispatches begins a second one. It needs a
    // launch of the driver's program for itself.
    for (int i = 0; i < 97; ++i) encoder->dispatchThreadsWithIndirectBuffer(sizes.get(), 0);
    encoder->endEncoding();
    const std::string program = "launch grid 96x1x1 group 32x1x1\nbarrier\n";
    std::string dispatches;
    for (int i = 0; i < 96; ++i) dispatches += "launch grid at\n";
    // The barrier behind the 96 dispatches stands there though the encoder is concurrent and the
    // test asks for none: the program runs again between dispatches.
    EXPECT_EQ(stream(), program + dispatches + "barrier\n" + program + "launch grid at\nend\n");
}

TEST_F(Dispatch, TheCommandBufferLearnsWhichEncodersWereDone) {
    buffer->setErrorOptions(1);
    // A reference to the list itself. It is empty now, fills while the encoders are made, and is
    // read by the callback during the run.
    const auto& markers =
        static_cast<ZarnFenworFamilyCommandBuffer&>(*buffer).impl().progressMarkers;
    std::string reached;
    // Writes one digit for each marker and a space, so each launch leaves a picture of how far the
    // encoders had come when it ran.
    const auto look = kernel({.name = "look", .runs = [&](platform::gpu::Launch&) {
                                  for (const auto& marker : markers)
                                      reached += '0' + *marker.reached;
                                  reached += ' ';
                              }});
    std::vector<std::uint64_t> identifiers;
    for (int i = 0; i < 3; ++i) {
        const auto encoder = this->encoder(TLQDispatchTypeConcurrent);
        // Taken from each encoder while it is open. The encoders may share an object, but the
        // identifiers have to tell them apart.
        identifiers.push_back(encoder->getDriverUniqueID());
        encoder->setComputePipelineState(look.get());
        encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
        encoder->endEncoding();
    }
    // One marker for each encoder that has another behind it, so two for three. The checks below
    // index the list and need this to hold.
    ASSERT_EQ(markers.size(), 2);
    for (std::size_t i = 0; i < 2; ++i) {
        EXPECT_EQ(markers[i].earlierEncoder, identifiers[i]);
        // All three share one record, which goes by the name of its last encoder.
        EXPECT_EQ(markers[i].reportingEncoder, identifiers[2]);
    }
    run();
    // The first launch finds nothing done, the second finds the first encoder done, and the third
    // finds both.
    EXPECT_EQ(reached, "00 10 11 ");
}

TEST_F(Dispatch, AnEncoderThatIsSplitReportsUnderTwoNames) {
    buffer->setErrorOptions(1);
    const auto blur = kernel({.name = "blur"});
    std::vector<std::uint64_t> identifiers;
    for (const bool isSplit : {false, true, false}) {
        const auto encoder = this->encoder();
        identifiers.push_back(encoder->getDriverUniqueID());
        encoder->setComputePipelineState(blur.get());
        encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
        // The split comes behind the dispatch of the second encoder. The first record then ends
        // with that encoder, and the next one goes on into the third.
        if (isSplit) encoder->insertSplit();
        encoder->endEncoding();
    }
    const auto& markers =
        static_cast<ZarnFenworFamilyCommandBuffer&>(*buffer).impl().progressMarkers;
    ASSERT_EQ(markers.size(), 2);
    EXPECT_EQ(markers[0].reportingEncoder, identifiers[1]);  // in the record before the split
    // Behind the split the same encoder is the earlier one in a record that ends with the third,
    // so the third gives the name.
    EXPECT_EQ(markers[1].reportingEncoder, identifiers[2]);
}

TEST_F(Dispatch, AFaultShowsInTheStatesOfTheEncoders) {
    const TLQReportCollector reports;
    buffer->setErrorOptions(1);
    static_cast<ZarnFenworFamilyCommandBuffer&>(*buffer).setDisableDeferredEndEncoding(true);
    const auto good = kernel({.name = "good", .runs = [](platform::gpu::Launch&) {}});
    // Reads from an address where no buffer lies, which makes the launch fail.
    const auto bad = kernel({.name = "bad", .runs = [](platform::gpu::Launch& launch) {
                                 constexpr std::uint64_t nobodys = 0x7000;
                                 launch.at<const std::uint32_t>(nobodys);
                             }});
    for (const auto& pipeline : {good, bad, good}) {
        const auto encoder = this->encoder();
        encoder->setComputePipelineState(pipeline.get());
        // Lets each encoder wait for all work before it. Without that the later ones could have
        // begun before the fault, and their states would not be certain.
        encoder->barrierAfterQueueStages(TLQ4StagesAll, TLQ4StagesAll);
        encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
        encoder->endEncoding();
    }
    // A render pass that does no more than clear its target shows that the state is kept for
    // encoders of other kinds too.
    const auto pass = platform::make<TLQRenderPassDescriptor>();
    const auto target = platform::make<TLQTextureDescriptor>();
    target->pixelFormat = TLQPixelFormatRGBA8;
    target->width = target->height = 32;
    target->usage = TLQTextureUsageRenderTarget;
    pass->colorAttachments[0].texture = device->newTextureWithDescriptor(target.get());
    pass->colorAttachments[0].loadAction = TLQLoadActionClear;
    const auto render = buffer->renderCommandEncoderWithDescriptor(pass.get());
    render->barrierAfterQueueStages(TLQ4StagesAll, TLQ4StagesAll);
    render->endEncoding();
    // Committed here and not through run(), which would assert that the buffer has no error.
    buffer->commit();
    buffer->waitUntilCompleted();

    constexpr std::uint64_t completed = 1, notBegun = 3, failed = 4;
    std::vector<std::uint64_t> states;
    for (const auto& info : buffer->encoderInfos()) states.push_back(info->errorState());
    // One state for each encoder, in the order of encoding: the good one, the one with the fault,
    // and the two that waited behind it.
    EXPECT_EQ(states, (std::vector{completed, failed, notBegun, notBegun}));
    EXPECT_FALSE(reports.reports().empty());
}

TEST_F(Dispatch, BytesThatAreNotThereAreRefused) {
    const TLQReportCollector reports;
    const auto encoder = device->newCommandQueue()->commandBuffer()->computeCommandEncoder();
    // Tries a small and a large length. The missing pointer is refused for both, and each call
    // leaves one report.
    for (const std::uint64_t length : {16, 1 << 20}) encoder->setBytes(nullptr, length, 0);
    encoder->endEncoding();
    EXPECT_EQ(reports.reports(), std::vector<std::string>(2, "setBytes: There are no bytes"));
}

TEST_F(Dispatch, ThreadgroupsWithoutThreadsAreReported) {
    const auto pipeline = kernel({.name = "nothing"});
    const TLQReportCollector reports;
    const auto encoder = this->encoder();
    encoder->setComputePipelineState(pipeline.get());
    // A zero in either dimension is enough: here it is the width, below the height. The depth is
    // left out and counts as 1.
    encoder->dispatchThreads({4, 4}, {0, 1});
    encoder->dispatchThreadgroups({4}, {4, 0});
    encoder->endEncoding();
    // The reports are all that happens. The command buffer has to finish without an error, as
    // run() asserts.
    run();
    EXPECT_EQ(reports.reports(),
              std::vector<std::string>(2, "dispatch: A threadgroup has no threads"));
}

TEST_F(Dispatch, Version4TakesItsResourcesFromATable) {
    const auto blur = kernel({.name = "blur", .buffers = {0, 5}, .textures = {1}});
    const auto allocator = device->newCommandAllocator();
    const auto commands = device->newCommandBuffer();
    commands->beginCommandBufferWithAllocator(allocator.get());
    // One buffer slot and two texture slots, while the program uses buffers 0 and 5 and texture 1.
    // Buffer 5 therefore has no slot in the table.
    auto descriptor = platform::make<TLQ4ArgumentTableDescriptor>();
    descriptor->maxBufferBindCount = 1;  // the program wants more: it reads 0
    descriptor->maxTextureBindCount = 2;
    descriptor->initializeBindings = true;
    const auto table = device->newArgumentTableWithDescriptor(descriptor.get());
    table->setAddress(0x1234560, 0);
    {
        // The scope ends the collector right after the call that is meant to fail. Slot 7 lies
        // beyond the single buffer slot of the table.
        const TLQReportCollector reports;
        table->setAddress(0x1234560, 7);
        EXPECT_EQ(reports.reports(),
                  std::vector<std::string>{"setAddress: The table has no such slot"});
    }

    const auto encoder =
        platform::cast<ZarnFenworFamilyComputeContext_tlqnext>(commands->computeCommandEncoder());
    encoder->setComputePipelineState(blur.get());
    encoder->setArgumentTable(table.get());
    encoder->dispatchThreads({64, 1, 1}, {32, 1, 1});
    encoder->barrierAfterEncoderStages(TLQ4StagesDispatch, TLQ4StagesDispatch, 0);
    // 2x2 groups of 32x1 threads show as a grid of 64x2x1.
    encoder->dispatchThreadgroups({2, 2, 1}, {32, 1, 1});
    // Waits for other passes of the queue, so it leaves no barrier in the text of this one.
    encoder->barrierAfterQueueStages(TLQ4StagesBlit, TLQ4StagesBlit, 0);
    EXPECT_EQ(encoder->stages(), TLQ4StagesDispatch);  // what it does, not what it waits with
    encoder->endEncoding();
    EXPECT_EQ(stream(*commands),
              "launch grid 64x1x1 group 32x1x1\nbarrier\nlaunch grid 64x2x1 group 32x1x1\nend\n");
    commands->endCommandBuffer();
}

/// A program that finds textures by itself may write to any that a residency set holds.
TEST_F(Dispatch, TexelsInResidencySetsLeaveTheCaches) {
    constexpr unsigned storesTextures = 17;
    // The program binds no texture. The flag in its metadata is what tells the driver that it may
    // store to some, and its callback notes compressed texels in the launch.
    const auto store =
        kernel({.name = "store",
                .more =
                    [](platform::ReplyImage& image) {
                        image.metadata("__GPU_METADATA").table(0).set(storesTextures, true);
                    },
                .runs = [](auto& launch) { launch.noteCompressedTexels(); }});
    // Nothing is added to this set. Its being in use has to be enough for the driver to expect
    // such writes.
    const auto set = device->newResidencySetWithDescriptor(nullptr);
    // Takes the encoder by reference to whatever type it has, as the three ways below have
    // encoders of two kinds. It ends the encoder as well.
    const auto dispatch = [&](auto& encoder) {
        encoder.setComputePipelineState(store.get());
        encoder.dispatchThreads({32, 1, 1}, {32, 1, 1});
        encoder.endEncoding();
    };
    // The set is given to the encoder here and to a whole command buffer next. The third way names
    // no set at all, and none of the three may end in an error.
    const auto ofEncoder = encoder();
    ofEncoder->useResidencySet(set.get());
    dispatch(*ofEncoder);
    run();

    const auto ofBuffer = queue->commandBuffer();
    ofBuffer->useResidencySet(set.get());
    dispatch(*ofBuffer->computeCommandEncoder());
    ofBuffer->commit();
    ofBuffer->waitUntilCompleted();
    EXPECT_FALSE(ofBuffer->error());

    const auto next = device->newCommandBuffer();
    next->beginCommandBufferWithAllocator(device->newCommandAllocator().get());
    dispatch(*next->computeCommandEncoder());
    next->endCommandBuffer();
    EXPECT_TRUE(commitAndWait(*device, *device->newTLQ4CommandQueue(), *next));
    EXPECT_FALSE(next->error());
}

TEST_F(Dispatch, CounterHeapsAreResolvedWithinTheirBounds) {
    const auto descriptor = platform::make<TLQCounterHeapDescriptor>();
    // Four entries, of which the target below has room for two: 16 bytes at 8 each.
    descriptor->entryCount = 4;
    const auto heap = device->newCounterHeapWithDescriptor(descriptor.get());
    const auto target = device->newBufferWithLength(16, 0);
    const auto allocator = device->newCommandAllocator();
    // The first case takes the last two entries and fills the target exactly. Entries 3 and 4 run
    // past the heap, and two entries from byte 8 would need 24 bytes of target. The last location
    // times 8 is 2^64, which wraps to 0, so a check made after multiplying would let it pass.
    struct {
        TLQCounterHeap* heap;
        GantrelTellanBuffer* target;
        TLQRange range;
        std::uint64_t offset;
        bool works;
    } const cases[] = {
        {heap.get(), target.get(), {2, 2}, 0, true},
        {nullptr, target.get(), {0, 1}, 0, false},
        {heap.get(), nullptr, {0, 1}, 0, false},
        {heap.get(), target.get(), {3, 2}, 0, false},
        {heap.get(), target.get(), {0, 2}, 8, false},
        {heap.get(), target.get(), {1ull << 61, 2}, 0, false},
    };
    for (const auto& [heap, target, range, offset, works] : cases) {
        const auto commands = device->newCommandBuffer();
        commands->beginCommandBufferWithAllocator(allocator.get());
        commands->resolveCounterHeap(heap, range, target, offset, nullptr, nullptr);
        // The error is there as soon as the call returns, before the command buffer is ended.
        EXPECT_EQ(!commands->error(), works) << range.location << " " << offset;
        commands->endCommandBuffer();
    }
}

/// Also behind an encoder that leaves an empty record.
TEST_F(Dispatch, TimestampsStandInFrontOfWorkThatWaits) {
    // Time moves only when a kernel advances this clock, so times can be compared exactly.
    platform::ManualClock clock;
    const auto work =
        kernel({.name = "work", .runs = [&](platform::gpu::Launch&) { clock.advance(1'000'000); }});
    const auto descriptor = platform::make<TLQCounterHeapDescriptor>();
    descriptor->entryCount = 2;
    const auto heap = device->newCounterHeapWithDescriptor(descriptor.get());
    const auto next = device->newTLQ4CommandQueue();
    for (int i = 0; i < 10; ++i) {
        const auto commands = device->newCommandBuffer();
        commands->beginCommandBufferWithAllocator(device->newCommandAllocator().get());
        for (const bool isFirst : {true, false}) {
            const auto encoder = commands->computeCommandEncoder();
            // Both encoders wait for earlier dispatches, so the second kernel cannot run before
            // the first has finished.
            encoder->barrierAfterQueueStages(TLQ4StagesDispatch, TLQ4StagesDispatch, 0);
            encoder->setComputePipelineState(work.get());
            encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
            // The encoder writes entry 0 behind its own kernel, and the command buffer writes
            // entry 1 between the two encoders. The second kernel must not run before either of
            // them.
            if (isFirst) encoder->writeTimestampWithGranularity(1, heap.get(), 0);
            encoder->endEncoding();
            if (isFirst) commands->writeTimestampIntoHeap(heap.get(), 1);
        }
        commands->endCommandBuffer();
        ASSERT_TRUE(commitAndWait(*device, *next, *commands));
        std::uint64_t times[2];
        std::memcpy(times, heap->resolveCounterRange({0, 2})->bytes(), sizeof times);
        // Had the second kernel run before entry 1 was written, the times would differ by the
        // million that it adds to the clock.
        EXPECT_EQ(times[1], times[0]) << i;
    }
}

/// Two kernels of a millisecond each, in any order.
TEST_F(Dispatch, TimestampsTellHowLongWorkTook) {
    platform::ManualClock clock;
    const auto work =
        kernel({.name = "work", .runs = [&](platform::gpu::Launch&) { clock.advance(1'000'000); }});
    const auto descriptor = platform::make<TLQCounterHeapDescriptor>();
    descriptor->entryCount = 4;
    const auto heap = device->newCounterHeapWithDescriptor(descriptor.get());
    const auto next = device->newTLQ4CommandQueue();
    // The frequency is in ticks per second, so a thousandth of it is the length of one kernel in
    // the units of the heap.
    const auto millisecond = device->queryTimestampFrequency() / 1000;
    for (int i = 0; i < 10; ++i) {
        const auto commands = device->newCommandBuffer();
        commands->beginCommandBufferWithAllocator(device->newCommandAllocator().get());
        commands->writeTimestampIntoHeap(heap.get(), 0);
        // Entries 1 and 2 enclose the first kernel. The second is not measured, and no barrier
        // orders the two, but it must not fall between those entries.
        for (const bool isMeasured : {true, false}) {
            const auto encoder = commands->computeCommandEncoder();
            encoder->setComputePipelineState(work.get());
            if (isMeasured) encoder->writeTimestampWithGranularity(0, heap.get(), 1);
            encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
            if (isMeasured) encoder->writeTimestampWithGranularity(0, heap.get(), 2);
            encoder->endEncoding();
        }
        commands->writeTimestampIntoHeap(heap.get(), 3);
        commands->endCommandBuffer();
        ASSERT_TRUE(commitAndWait(*device, *next, *commands));
        const auto samples = heap->resolveCounterRange({0, 4});
        std::uint64_t times[4];
        std::memcpy(times, samples->bytes(), sizeof times);
        // Twice this would mean that the other kernel ran inside the measured span; 0 would mean
        // that the timestamps did not wait for the work.
        EXPECT_EQ(times[2] - times[1], millisecond) << i;
        // Entries 0 and 3 enclose both encoders, so they have to show both kernels.
        EXPECT_EQ(times[3] - times[0], 2 * millisecond) << i;
        // Who waits for dispatches would else wait for all that a timestamp waits for.
        EXPECT_EQ(recordOf(*commands->commandBufferStorage(), 0).workKindA, 0u);
    }
}

TEST_F(Dispatch, ToolsBindToTheLastSlots) {
    const auto allocator = device->newCommandAllocator();
    const auto commands = device->newCommandBuffer();
    commands->beginCommandBufferWithAllocator(allocator.get());
    const auto descriptor = platform::make<TLQ4ArgumentTableDescriptor>();
    // The table has a single buffer slot. Bindings of tools beyond it must not be written into the
    // table.
    descriptor->maxBufferBindCount = 1;
    const auto table = device->newArgumentTableWithDescriptor(descriptor.get());
    const auto encoder =
        platform::cast<ZarnFenworFamilyComputeContext_tlqnext>(commands->computeCommandEncoder());
    encoder->setToolsDispatchBufferSPI(0x1000, -68);  // there is no table yet
    encoder->setArgumentTable(table.get());
    // Slot = index + 68, so these are slots -1, 0, 30, 31, 68 and 69. The first and the last lie
    // outside, and 30 is one that this table lacks. Each index gets an address of its own, 64
    // bytes apart, so a value that lands in the wrong slot shows where it came from.
    for (const std::int32_t index : {-69, -68, -38, -37, 0, 1}) {
        encoder->setToolsDispatchBufferSPI(0x2000 + 64 * (index + 69), index);
    }
    std::uint64_t bound = 0;
    table->getBufferBindings(&bound, 1);
    // Index -68 is slot 0 of the table: 0x2000 + 64 * 1.
    EXPECT_EQ(bound, 0x2040u);
    // From slot 31 on, which is index -37, the address is kept by the encoder itself. Slot 68
    // below is index 0, the last that there is.
    EXPECT_EQ(encoder->impl().bindings.address(31), 0x2000u + 64 * 32);
    EXPECT_EQ(encoder->impl().bindings.address(68), 0x2000u + 64 * 69);
    encoder->endEncoding();
    commands->endCommandBuffer();
}

/// Beside what the application binds, programs can read what the driver knows.
TEST_F(Dispatch, ProgramsLearnWhatTheDriverKnows) {
    enum : std::uint32_t { divisionTable = 37, stageInRegion = 40, pass = 49, whole = 67 };
    std::vector<std::vector<std::uint64_t>> seen;
    const auto curious =
        kernel({.name = "curious",
                .buffers = {divisionTable, stageInRegion, pass, whole},
                .runs = [&](platform::gpu::Launch& launch) {
                    // The table begins with the divisor 1, so the entry for 3 has index 2.
                    const auto byThree = launch.buffer<const std::uint64_t>(divisionTable)[3 - 1];
                    // Words 1 and 2 of this record are addresses, behind which lie the counts of
                    // threadgroups and the threads of each. Word 3 is the address of the stage-in
                    // region, which is compared with the binding further down.
                    const auto record = launch.buffer<const std::uint64_t>(whole);
                    const auto groups = launch.at<const std::uint32_t>(record[1]);
                    const auto threads = launch.at<const std::uint32_t>(record[2]);
                    // Word 10 holds the address of the private data, offset included, so its first
                    // word is the 99 that the test puts there.
                    const auto given = launch.buffer<const std::uint64_t>(pass)[10];
                    seen.push_back({byThree, launch.buffer<const std::uint32_t>(stageInRegion)[3],
                                    launch.at<const std::uint32_t>(given)[0], groups[0], threads[0],
                                    record[3]});
                }});
    auto data = device->newBufferWithLength(65536, 0);
    // Word 16 lies at byte 64, the offset that is handed over with the buffer.
    static_cast<std::uint32_t*>(data->contents())[16] = 99;
    buffer->setPrivateData(data.get(), 64);
    const auto encoder = this->encoder();
    encoder->setComputePipelineState(curious.get());
    encoder->setStageInRegion({});  // the next one lies behind it
    // The region is an origin of three words and then a size, so the width 7 is word 3, which the
    // program reads.
    encoder->setStageInRegion({{}, {7, 1, 1}});
    encoder->dispatchThreadgroups({5, 1, 1}, {32, 1, 1});
    // As a program of the driver, which has nothing of the dispatch before.
    encoder->impl().launch(
        {.kernel = static_cast<ZarnFenworFamilyComputePipeline&>(*curious).impl(),
         .size = LaunchSize::ofThreadgroups({3, 1, 1}, {8, 1, 1})});
    // Read while the encoder is open and kept for the comparison after the run.
    const auto region = encoder->impl().bindings.address(stageInRegion);
    for (const auto record : {stageInRegion, pass, whole}) {  // loaded 16 bytes at a time
        EXPECT_EQ(encoder->impl().bindings.address(record) % 16, 0u) << record;
    }
    encoder->endEncoding();
    // Removes the data from the command buffer and then the test's own reference. The encoded
    // launches still have to find the 99 when they run, so something else must keep the buffer
    // alive.
    buffer->setPrivateData(nullptr, 0);  // later encoders get other data
    data = nullptr;
    run();
    // The launch of the driver sees its own 3 groups of 8 threads and not the 5 of 32 before. The
    // rest is the same for both.
    EXPECT_EQ(seen, (decltype(seen){{0x1'AAAAAAAA, 7, 99, 5, 32, region},
                                    {0x1'AAAAAAAA, 7, 99, 3, 8, region}}));
}

// Base classes are built in the order in which they are named. This one comes before Dispatch, so
// the variable is set before the fixture makes its device.
struct SplitOption {
    SplitOption() { setenv("ZARN_COMPUTE_SPLIT_DISPATCH", "1", 1); }
};
/// A process reads its options once, so this one only works in a process of its own.
class SlicedDispatch : SplitOption, public Dispatch {};

TEST_F(SlicedDispatch, HasAtMost64Rows) {
    // Within a process whose options were read before, the variable comes too late, and there is
    // nothing to test.
    if (!device->impl()->options.get<DeviceOptions::SplitDispatches>()) GTEST_SKIP();
    constexpr std::uint32_t slice = 55;
    std::vector<std::vector<std::uint64_t>> seen;
    const auto rows =
        kernel({.name = "rows", .buffers = {slice}, .runs = [&](platform::gpu::Launch& launch) {
                    const auto record = launch.buffer<const std::uint32_t>(slice);
                    // Notes the height in threads, then from the record: the first row and the
                    // number of rows in threadgroups, the same two in threads, and a word that is
                    // 1 for slices.
                    seen.push_back({launch.grid.height, record[1], record[4], record[7], record[10],
                                    record[12]});
                }});
    const auto encoder = this->encoder();
    encoder->setComputePipelineState(rows.get());
    // 130 rows of groups become slices of 64, 64 and 2. With groups 2 threads high these are 128,
    // 128 and 4 threads, which begin at 0, 128 and 256 of 260.
    encoder->dispatchThreadgroups({4, 130, 1}, {16, 2, 1});
    // Has no rows and so must leave no slice. Five launches are noted in all, and none is this
    // one.
    encoder->dispatchThreadgroups({4, 0, 1}, {16, 2, 1});
    // A grid in threads is not sliced, though its 130 rows make 65 rows of groups. It shows as one
    // launch with an empty record.
    encoder->dispatchThreads({4, 130, 1}, {16, 2, 1});
    encoder->endEncoding();
    // Tools find out which dispatch it was by counting.
    device->mapShaderSampleBufferWithBuffer(nullptr, 0, 0);
    // The same dispatch as the first one. In an encoder that is sampled it stays whole, with all
    // 260 rows in one launch.
    const auto sampled = buffer->sampledComputeCommandEncoderWithProgramInfoBuffer(nullptr, 0);
    sampled->setComputePipelineState(rows.get());
    sampled->dispatchThreadgroups({4, 130, 1}, {16, 2, 1});
    sampled->endEncoding();
    run();
    EXPECT_EQ(seen, (decltype(seen){{128, 0, 130, 0, 260, 1},
                                    {128, 64, 130, 128, 260, 1},
                                    {4, 128, 130, 256, 260, 1},
                                    {130, 0, 0, 0, 0, 0},
                                    {260, 0, 0, 0, 0, 0}}));
}

/// One may serve for both.
TEST_F(Dispatch, MachineLearningRunsBetweenTwoEvents) {
    for (const bool isOne : {false, true}) {
        // With one event for both, the two values are steps of the same counter.
        const auto turn = device->newSharedEvent(), done = isOne ? turn : device->newSharedEvent();
        const auto allocator = device->newCommandAllocator();
        const auto commands = device->newCommandBuffer();
        commands->beginCommandBufferWithAllocator(allocator.get());
        const auto fence = device->newFence();
        const auto encoder = commands->machineLearningCommandEncoder();
        encoder->waitForFence(fence.get(), TLQ4StagesMachineLearning);
        // The GPU signals 3 on the first event when the work may begin and then waits for 4 on the
        // second. As 4 is above 3, its own signal does not end its wait when both are one event.
        encoder->endEncodingWithSignalEvent(turn.get(), done.get(), 3, 4);
        commands->endCommandBuffer();
        GantrelTellan4CommandBuffer* const buffers[] = {commands.get()};
        const auto queueNext = device->newTLQ4CommandQueue();
        const auto behind = device->newSharedEvent();
        queueNext->commit(buffers, 1);
        // Queued behind the command buffer, so its value tells whether the GPU has come past the
        // wait.
        queueNext->signalEvent(behind.get(), 1);
        ASSERT_TRUE(turn->waitUntilSignaledValue(3, 60000));
        // Can only fail if the GPU goes on too early, as nobody has signalled 4 yet. The short
        // time keeps the test quick.
        EXPECT_FALSE(behind->waitUntilSignaledValue(1, 20));  // the GPU waits for the work
        // The test stands in for the work and says that it is done.
        done->signal(4);
        EXPECT_TRUE(behind->waitUntilSignaledValue(1, 60000));
    }
}

/// No pass follows that could carry what later work must see at once.
TEST_F(Dispatch, MachineLearningCarriesItsBarriers) {
    const auto allocator = device->newCommandAllocator();
    const auto commands = device->newCommandBuffer();
    commands->beginCommandBufferWithAllocator(allocator.get());
    const auto encoder = commands->machineLearningCommandEncoder();
    encoder->barrierAfterStages(TLQ4StagesMachineLearning, TLQ4StagesBlit,
                                TLQ4BarrierOptionsImmediateVisibility);
    encoder->endEncoding();
    // There has to be a record even though the encoder launched nothing, as the barrier is carried
    // by it.
    const auto record = recordOf(*commands->commandBufferStorage(), 0);
    // The stage that is waited for goes into the first field and the stage that waits into the
    // second. Exchanged, the barrier would order the wrong work.
    EXPECT_EQ(record.frontFacingAfterStages, std::uint32_t(WorkStage::machineLearning));
    EXPECT_EQ(record.frontFacingBeforeStages, std::uint32_t(WorkStage::blit));
}

/// Applications order others by the last use of a resource, whatever there was to do.
TEST_F(Dispatch, IdleEncodersCountForBarriers) {
    const auto allocator = device->newCommandAllocator();
    // Hides the command buffer of the fixture, which this test does not use.
    const auto buffer = device->newBufferWithLength(64, 0);
    const auto plain = platform::make<TLQTextureDescriptor>();
    plain->pixelFormat = TLQPixelFormatRGBA8;
    // Without compression the texture gives the call that optimizes it nothing to change.
    plain->compressionMode = TLQTextureCompressionModeNever;
    const auto texture = device->newTextureWithDescriptor(plain.get());
    const auto samples = platform::make<TLQCounterHeapDescriptor>();
    samples->entryCount = 1;
    const auto counters = device->newCounterHeapWithDescriptor(samples.get());
    const auto fence = device->newFence();
    const auto other = kernel({.name = "other work"});
    using Encoder = GantrelTellan4ComputeCommandEncoder;
    // Each case does something that counts as a blit: a fence that blits wait for, a texture with
    // nothing to optimize, a fill and a copy of no bytes, a resolve of no entries. The last has
    // real work, but of another kind.
    const std::function<void(Encoder&)> cases[] = {
        [&](Encoder& encoder) { encoder.waitForFence(fence.get(), TLQ4StagesBlit); },
        [&](Encoder& encoder) { encoder.optimizeContentsForGPUAccess(texture.get()); },
        [&](Encoder& encoder) { encoder.fillBuffer(buffer.get(), {}, 1); },
        [&](Encoder& encoder) { encoder.copyFromBuffer(buffer.get(), 0, buffer.get(), 0, 0); },
        [&](Encoder& encoder) {
            static_cast<ComputeEncoderNext&>(encoder).internalResolveCounterHeap(
                counters.get(), 0, 0, buffer->gpuAddress(), buffer.get());
        },
        [&](Encoder& encoder) {
            // Blit appears here just as the stage that waits, and the kernel is a dispatch. The
            // record has to count for blits all the same.
            encoder.barrierAfterQueueStages(TLQ4StagesDispatch, TLQ4StagesBlit, 0);
            encoder.setComputePipelineState(other.get());
            encoder.dispatchThreads({1, 1, 1}, {1, 1, 1});
        },
    };
    for (const auto& encode : cases) {
        const auto commands = device->newCommandBuffer();
        commands->beginCommandBufferWithAllocator(allocator.get());
        const auto encoder = commands->computeCommandEncoder();
        encode(*encoder);
        encoder->endEncoding();
        const auto record = recordOf(*commands->commandBufferStorage(), 0);
        // The field is a set of stages, so the test looks at one bit and allows others beside it.
        EXPECT_TRUE(record.workKindA & std::uint32_t(WorkStage::blit));
        // A record marked to be skipped would leave later work nothing to wait for.
        EXPECT_FALSE(record.skip);
    }
}

TEST(ThreadgroupShape, GrowsUntilTheCoreIsFull) {
    // 8x4 already has 32 threads and stays. 3 grows to 32 on a long grid, but just to 16 where the
    // grid has 20 threads, and 8 stays 8 under a limit of 8.
    struct {
        ComputeSize threadgroup, grid;
        ThreadgroupLimits limits;
        ComputeSize expected;
    } const cases[] = {
        {{8, 4, 1}, {640, 480, 1}, {1024, 1024, 96}, {8, 4, 1}},
        {{3, 1, 1}, {640, 1, 1}, {1024, 1024, 96}, {32, 1, 1}},
        {{3, 1, 1}, {20, 1, 1}, {1024, 1024, 96}, {16, 1, 1}},  // the grid ends
        {{8, 1, 1}, {640, 480, 1}, {8, 1024, 16}, {8, 1, 1}},   // the program takes no more
    };
    for (const auto& [threadgroup, grid, limits, expected] : cases) {
        const auto shape = directTGSizeOptimization(threadgroup, grid, limits);
        // The depth is 1 in all cases and is not compared.
        EXPECT_EQ(shape.x, expected.x) << threadgroup.x;
        EXPECT_EQ(shape.y, expected.y) << threadgroup.x;
    }
}

}  // namespace
}  // namespace Zarn
