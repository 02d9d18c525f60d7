/*
 * Exercises what a device sets up for itself and later gives up: utility programs, deferred pools,
 * signpost traces, idle memory and usage telemetry. The tests get their devices from newDevice(),
 * and several watch them through a hook, a sink or a manual clock that has to be in place before
 * the events it should see. Those belong to the whole process, so tests that depend on what
 * happened earlier in it, such as counts of compiles or resident memory, run in a fresh one. A
 * sink that captures locals is removed before those locals end.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <fstream>
#include <map>
#include <thread>
#include <utility>

#include "driver/common/signpost.h"
#include "driver/compiler/compile_program.h"
#include "driver/device/deferred_setup.h"
#include "driver/resources/heap.h"
#include "driver/resources/mempool.h"
#include "driver/resources/pooled_allocator.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gpu/arena.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/log.h"
#include "platform/runtime/settings.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"
#include "tests/device/new_device.h"
#include "tests/support/fresh_process.h"

namespace Zarn {
namespace {

// In nanoseconds, the unit in which the manual clock is advanced.
constexpr std::uint64_t second = 1'000'000'000;

TEST_IN_FRESH_PROCESS(DeviceServices, EveryDeviceHasTheUtilityProgramsInItsOwnCodeHeap) {
    int compiles = 0;
    // The hook only counts: with nullopt it supplies no result, and the devices still get their
    // programs.
    platform::CompilerHook count([&](const platform::CompileRequest&) {
        ++compiles;
        return std::nullopt;
    });
    // Inside this test `second` is a device and hides the constant of the same name.
    const auto first = newDevice(), second = newDevice();
    ASSERT_TRUE(first && second);
    // Three is the total for both devices, so the second one does not repeat all the compiles of
    // the first. An earlier device in the same process would upset the count.
    EXPECT_EQ(compiles, 3);
    const auto& a = first->impl()->compiler->utilityPrograms;
    const auto& b = second->impl()->compiler->utilityPrograms;
    EXPECT_NE(a.utility, b.utility);
    // The three programs lie at equal distances in the order utility, contextRestore, contextSave.
    EXPECT_EQ(b.contextRestore - b.utility, b.contextSave - b.contextRestore);
    // Program addresses have to fit in 32 bits.
    EXPECT_LT(b.contextSave, 1ull << 32);
    // Dividing and multiplying by the page size rounds down, so the heap's resource starts at the
    // page that holds the first program.
    EXPECT_EQ(b.resource->gpuAddress(), b.utility / platform::pageSize * platform::pageSize);
}

TEST_IN_FRESH_PROCESS(DeviceServices, NoDeviceWithoutACompiler) {
    // Only the contextSave program fails; for other kinds the hook does not interfere. The
    // explicit std::optional gives both branches of the conditional a common type, which the
    // deduced return type needs.
    const platform::CompilerHook failure([](const platform::CompileRequest& request) {
        return request.kind == _CorvicStreamToken::contextSave
                   ? std::optional(platform::compilerFailure(2, "no such register"))
                   : std::nullopt;
    });
    EXPECT_FALSE(newDevice());
}

TEST(DeviceServices, TheDeferredSetUpSizesThePoolsByTheGPU) {
    struct Case {
        std::uint32_t cores, clusters, saveBlocks;
        std::uint64_t arguments, pool31Bytes;
    };
    // Both cases have eight cores. The second cluster and the 16 save blocks add 1664 bytes to the
    // arguments (67072 - 65408) and 4096 to pool 31 (37824 - 33728), while the fragment arguments
    // stay at 32768.
    for (const auto& [cores, clusters, saveBlocks, arguments, pool31Bytes] :
         {Case{8, 1, 0, 65408, 33728}, Case{8, 2, 16, 67072, 37824}}) {
        ZarnGPUCoreConfig configuration;
        configuration.coreCount = cores;
        configuration.clusterCount = clusters;
        configuration.tilingSaveBlocks = saveBlocks;
        const auto sizes = dataBufferSizes(configuration);
        EXPECT_EQ(sizes[poolArgumentsMode7], arguments);
        EXPECT_EQ(sizes[pool31Mode3], pool31Bytes);
        EXPECT_EQ(sizes[poolFragmentArgumentsMode1], 32768u);
    }
    for (int i = 0; i < 2; ++i) {  // a second device gets all of it too
        const auto device = newDevice();
        device->setupDeferred();
        // A repeated call must leave the pools usable, as the checks below run after it.
        device->setupDeferred();
        auto* pools = device->hwResourcePools();
        EXPECT_EQ(pools[poolScissors]->resourceArgs().length, 1048576u);
        // No bits above the low 32 may be set in the address of a program block.
        EXPECT_EQ(pools[poolPrograms]->newBlock()->gpuAddress() >> 32, 0u);
        EXPECT_EQ(device->impl()->pools->pipelines.read<std::uint64_t>(0), 0x1AB0300u);
        EXPECT_EQ(device->impl()->pools->imageStates.read<std::uint64_t>(0), 0x0B6D0012u);
        EXPECT_EQ(device->impl()->pools->imageStates.read<std::uint64_t>(0, 1),
                  0x2000000000000014u);
    }
}

TEST(DeviceServices, AnAllocatorCanBeTheFirstThingThatADeviceMakes) {
    const auto device = newDevice();
    // Neither a queue nor an explicit setupDeferred() comes before this, so the allocator has to
    // manage with what newDevice() left behind.
    const auto allocator = device->newDevicePoolAliasedCommandAllocator();
    const auto buffer = device->newCommandBuffer();
    buffer->beginCommandBufferWithAllocator(allocator.get());
    buffer->computeCommandEncoder()->endEncoding();
    buffer->endCommandBuffer();
    EXPECT_FALSE(buffer->error());
}

/// Tools switch signposts on at any moment: while a view is made, and while a device goes away.
TEST(DeviceServicesThreads, ToolsFindOnlyWhatIsComplete) {
    // Atomic, because the sink can run on the tool thread and the application threads at once.
    std::atomic<std::uint64_t> told{0};
    platform::setSignpostSink([&](const platform::Signpost&) { ++told; });
    std::atomic<bool> done{false};
    std::thread tool([&] {
        while (!done) {
            // On, then off, without a pause, so the switch can fall at any point of the work
            // below. Each pass ends with signposts off.
            for (const std::uint64_t state : {1, 0}) {
                platform::notify::post(signpostNotification, state);
            }
        }
    });
    std::vector<std::thread> applications;
    for (int i = 0; i < 3; ++i) {
        applications.emplace_back([] {
            // A new device each round means that devices are also destroyed while the tool thread
            // is posting.
            for (int round = 0; round < 20; ++round) {
                const auto device = newDevice();
                TLQTextureDescriptor descriptor;
                descriptor.width = descriptor.height = 16;
                descriptor.pixelFormat = TLQPixelFormatRGBA8;
                auto texture = device->newTextureWithDescriptor(&descriptor);
                for (int view = 0; view < 50; ++view) {
                    EXPECT_TRUE(texture->newTextureViewWithPixelFormat(TLQPixelFormatSRGBA8));
                    // The label grows from 20 to 69 characters, so its text is replaced on each
                    // pass while signposts may be reporting it.
                    texture->setLabel(std::string(20 + view, 'x'));
                    EXPECT_TRUE(device->newBufferWithLength(100, 0));
                }
            }
        });
    }
    // The order matters: the tool thread keeps switching until the last application is done, and
    // the sink goes only after both have stopped, since it refers to `told`.
    for (auto& application : applications) application.join();
    done = true;
    tool.join();
    platform::setSignpostSink(nullptr);
    EXPECT_GT(told, 0u);
}

/// Names in their order, and of labels the text up to the second value.
TEST(DeviceServices, TracesThatStartLateHearOfPipelinesFirst) {
    // Set only while the device is made. The clear() afterwards drops every capability, not just
    // this one, so that later tests do not inherit it.
    platform::settings().capabilities["InternalBuild"] = true;
    const auto device = newDevice();
    platform::settings().capabilities.clear();
    const auto library = TLQLibrary::describe(
        device, {{.name = "add"}, {.name = "place", .type = TLQFunctionTypeVertex}});
    TLQComputePipelineDescriptor compute;
    compute.computeFunction = library->newFunctionWithName("add");
    compute.computeFunction->label = "adder";
    TLQRenderPipelineDescriptor render;
    render.vertexFunction = library->newFunctionWithName("place");
    render.isRasterizationEnabled = false;
    const auto buffer = device->newBufferWithLength(100, 0);
    // Made before the descriptor gets its label, so this pipeline has none of its own, only a
    // function labelled "adder".
    const auto unnamed = device->newComputePipelineStateWithDescriptor(&compute);
    compute.label = "sum";
    render.label = "shape";

    std::string names, texts;
    platform::setSignpostSink([&](const platform::Signpost& signpost) {
        // Repeats in a row collapse into one entry: two ComputePipelineLabel signposts in
        // succession add the name once. Each entry is preceded by " / ", the first one too.
        if (!names.ends_with(signpost.name)) names.append(" / ").append(signpost.name);
        if (!signpost.name.ends_with("PipelineLabel")) return;
        // Cuts the text before the first "ID="; without one, find() gives npos and the whole text
        // is taken.
        texts.append(signpost.text.substr(0, signpost.text.find("ID=")));
        // A space after the bar records that the signpost's text ended in a space, which the cut
        // would otherwise hide.
        texts.append(signpost.text.ends_with(' ') ? "| " : "|");
    });
    platform::notify::post(signpostNotification, 1);
    // Only the names are dropped. The texts go on collecting, so the check below covers the first
    // post and both new pipelines.
    names.clear();
    const auto sum = device->newComputePipelineStateWithDescriptor(&compute);
    const auto shape = device->newRenderPipelineStateWithDescriptor(&render);
    EXPECT_EQ(texts, "Label=adder \t  |Label=shape \t\t\t\t\t\t\t\t  Vertex| ");
    names.clear();
    texts.clear();
    // Posting 1 while signposts are already on brings the full listing again, now with the
    // pipelines made since.
    platform::notify::post(signpostNotification, 1);
    // Removed before the switch-off, so that nothing from it reaches the collected strings.
    platform::setSignpostSink(nullptr);
    platform::notify::post(signpostNotification, 0);
    const std::string gap = " \t\t\t\t\t\t\t\t\t\t\t\t  ";
    // The pipeline without a label does not appear in the listing. Compute and render entries
    // share the same gap here, unlike above.
    EXPECT_EQ(texts, "Label=sum" + gap + "|Label=shape" + gap + "Vertex| ");
    // The separator at the end demands that at least one more name follows those of the pipelines.
    EXPECT_TRUE(
        names.starts_with(" / FunctionCompiled / ComputePipelineLabel / RenderPipelineLabel / "))
        << names;
}

TEST(DeviceServices, MemoryDecaysWhileTheDeviceIsIdle) {
    // Declared before the device, so that it is in place when the device starts and outlives it.
    platform::ManualClock clock;
    const auto device = newDevice();
    auto& impl = *device->impl();
    device->setupDeferred();
    const auto fill = [&] {
        // All eight blocks are taken before any is returned; returning each at once could hand out
        // the same block again and leave fewer than eight kept.
        std::vector<PooledAllocator::Block> blocks(8);
        for (auto& block : blocks) block = impl.blocks->encoderContexts.take();
        for (auto& block : blocks) impl.blocks->encoderContexts.giveBack(std::move(block));
        auto buffer = impl.deferred->framebufferBuffer.getBufferInfo(5000);
        EXPECT_TRUE(buffer);
        // Only a weak reference leaves the lambda, so afterwards the buffer lives just as long as
        // the device's own cache holds it.
        return platform::WeakRef<ZarnBuffer>(buffer);
    };
    auto internal = fill();
    // No other buffer has these options: the memory around this one is free when it is gone.
    const auto around = device->newBufferWithLength(8, TLQResourceOptionsCPUCacheModeWriteCombined)
                            ->parentGPUAddress();
    clock.advance(3 * second);
    EXPECT_EQ(impl.blocks->encoderContexts.keptBlocks(), 8u);
    clock.advance(3 * second);  // a seventh of 8, rounded down
    EXPECT_EQ(impl.blocks->encoderContexts.keptBlocks(), 7u);
    EXPECT_TRUE(internal.lock());
    EXPECT_TRUE(platform::gpu::arena().find(around));
    // Now 15 seconds idle in all (3 + 3 + 9): the blocks, the cached buffer and the memory around
    // the freed one are gone.
    clock.advance(9 * second);
    EXPECT_EQ(impl.blocks->encoderContexts.keptBlocks(), 0u);
    EXPECT_FALSE(internal.lock());
    EXPECT_FALSE(platform::gpu::arena().find(around));

    internal = fill();
    // Until the matching Complete call the device counts as busy, and even 60 seconds take nothing
    // away.
    device->alertCommandBufferActivityStart();
    clock.advance(60 * second);
    EXPECT_EQ(impl.blocks->encoderContexts.keptBlocks(), 8u);
    // During activity a warning leaves the cached buffer alone; critical pressure empties both
    // caches regardless.
    platform::postMemoryPressure(platform::pressure::warning);
    EXPECT_TRUE(internal.lock());
    platform::postMemoryPressure(platform::pressure::critical);
    EXPECT_EQ(impl.blocks->encoderContexts.keptBlocks(), 0u);
    EXPECT_FALSE(internal.lock());
    device->alertCommandBufferActivityComplete();

    internal = fill();
    clock.advance(15 * second);  // idle again
    EXPECT_EQ(impl.blocks->encoderContexts.keptBlocks(), 0u);
    EXPECT_FALSE(internal.lock());
}

/// Of the process, in megabytes.
std::uint64_t residentMemory() {
    // Both stay 0 if the file cannot be read. The first two fields are the total and the resident
    // size, in pages.
    std::uint64_t all = 0, resident = 0;
    std::ifstream("/proc/self/statm") >> all >> resident;
    // Takes pages of 4 KiB and rounds down: 20480 pages * 4096 = 83886080 bytes, and >> 20 gives
    // 80.
    return resident * 4096 >> 20;
}

TEST_IN_FRESH_PROCESS(DeviceServices, MemoryGoesBackToTheSystem) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    return;  // their allocators keep it
#endif
    // The first round measures with the device still alive after a purge, the second after the
    // device itself is gone.
    for (const bool purges : {true, false}) {
        auto device = newDevice();
        {
            const auto queue = device->newCommandQueue();
            // Keeps all 2000 command buffers open at once, so none can be reused for the next.
            // They go before the queue at the end of the scope.
            std::vector<Ref<GantrelTellanCommandBuffer>> open;
            for (int i = 0; i < 2000; ++i) {
                open.push_back(queue->commandBuffer());
                open.back()->computeCommandEncoder()->endEncoding();
            }
            EXPECT_GT(residentMemory(), 80u);
        }
        // The cast to void gives both branches the same type.
        purges ? device->_purgeDevice() : void(device = nullptr);
        EXPECT_LT(residentMemory(), 40u);
    }
    auto last = newDevice()->newBufferWithLength(60 << 20, 0);  // it keeps the device
    // Writing touches the pages; memory that was only reserved would not count as resident.
    std::memset(last->virtualAddress(), 1, last->length());
    EXPECT_GT(residentMemory(), 60u);
    last = nullptr;
    EXPECT_LT(residentMemory(), 40u);
}

/// What the analytics service was sent by an application, by the name of the event.
struct Analytics {
    Analytics() {
        // The sink captures `this`, so the destructor has to remove it.
        platform::setAnalyticsSink(
            [this](const std::string& name, const platform::Dictionary& event) {
                events.emplace(name, event);
            });
    }
    ~Analytics() {
        platform::setAnalyticsSink({});
        platform::mainBundle().path = path;
    }
    // A multimap keeps events of the same name apart, which lets the tests notice one sent twice.
    std::multimap<std::string, platform::Dictionary> events;

private:
    // Runs before the constructor body: the path is already that of an application when the sink
    // goes in, and the old one is kept for the destructor.
    const std::string path = std::exchange(platform::mainBundle().path, "/Applications/Demo");
};

TEST_IN_FRESH_PROCESS(DeviceServices, TelemetryTellsEachThingOnce) {
    platform::ManualClock clock;
    Analytics analytics;
    auto device = newDevice();
    auto& telemetry = device->telemetry();
    telemetry.use(TelemetryFeature::Heaps);
    telemetry.count(TelemetryCounter::SparseTextureCount, 3);
    telemetry.countPixelFormat(3);
    clock.advance(60 * second);  // no queue of an application has committed yet
    ASSERT_EQ(analytics.events.count("zarn.usage"), 1u);
    // A copy, so it survives the clear() below.
    auto event = analytics.events.find("zarn.usage")->second;
    EXPECT_EQ(platform::get<std::uint64_t>(event, "SparseTextureCount"), 3u);
    // The feature is held back, not lost: it arrives in the next event, once the client flag is
    // set.
    EXPECT_FALSE(event.contains("Heaps"));

    telemetry.clientFlags |= 1;
    analytics.events.clear();
    clock.advance(120 * second);
    ASSERT_EQ(analytics.events.count("zarn.usage"), 1u);
    event = analytics.events.find("zarn.usage")->second;
    EXPECT_EQ(platform::get<std::int64_t>(event, "Heaps"), 1);
    EXPECT_EQ(platform::get<std::uint64_t>(event, "4x8UN"), 1u);
    // The count of 3 went out with the first event and is not sent again.
    EXPECT_FALSE(event.contains("SparseTextureCount"));

    analytics.events.clear();
    clock.advance(240 * second);
    // With nothing new to tell, no event is sent at all.
    EXPECT_TRUE(analytics.events.empty());
    telemetry.count(TelemetryCounter::SparseTextureCount);
    // The count just made is still waiting, and disabling has to keep it from being sent.
    telemetry.disableTelemetry();
    clock.advance(10000 * second);
    EXPECT_TRUE(analytics.events.empty());
}

}  // namespace
}  // namespace Zarn
