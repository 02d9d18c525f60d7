/// What a command costs on its way to the kernel: a whole command buffer with one record, in both
/// versions of the API; resources in a record; a binding in the residency list, next to the
/// map of the standard library; and the check of a submission, for each launch in it.
#include <benchmark/benchmark.h>

#include <unordered_map>
#include <vector>

#include "platform/gpu/walker.h"
#include "platform/runtime/settings.h"
#include "tests/platform/hand_written.h"
#include "tests/submission/fake_encoders.h"

namespace {

using namespace Zarn;

/// An encoder binds the same few resources over and over.
constexpr std::uint32_t boundResources = 200;

// Stepping by 7 modulo 200 reaches every resource, since the two share no factor: 0, 7, up to 196,
// then 3. After the first 200 rounds every add meets an entry that is there already. Adding 1
// keeps the keys in 1 to 200.
void addToResidencyList(benchmark::State& state) {
    GantrelResourceList list;
    std::uint32_t resource = 0;
    for (auto _ : state) {
        benchmark::DoNotOptimize(list.add(1 + resource, 3));
        resource = (resource + 7) % boundResources;
    }
}
BENCHMARK(addToResidencyList);

void addToStandardMap(benchmark::State& state) {
    std::unordered_map<std::uint32_t, std::uint32_t> list;
    std::uint32_t resource = 0;
    for (auto _ : state) {
        // A new key starts at 0, so the same expression inserts a resource and merges usage bits
        // into one that is present.
        benchmark::DoNotOptimize(list[1 + resource] |= 3);
        resource = (resource + 7) % boundResources;
    }
}
BENCHMARK(addToStandardMap);

// Builds a single submission by hand, without a queue or an encoder, and walks it again and again.
// Nothing is committed, so the time is that of the walk alone.
void walkLaunches(benchmark::State& state) {
    const auto device = platform::plainDevice();
    const auto storage =
        platform::make<GantrelTellanCommandBufferStorage>(device->hwResourcePools(), false);
    platform::HandWrittenComputeRecord record(storage.get(), CommandType::compute, "launches");
    DirectLaunch launch;
    launch.header.set<LaunchHeader::UniformRegisterCode>(1);
    launch.program.set<LaunchProgram::Address>(record.write(poolPrograms, std::uint64_t{0}));
    // The address of the first launch is kept, because the record's control stream must begin
    // there. The loop below therefore starts at 1 and brings the total to 800.
    const auto start = record.write(poolComputeStream, launch);
    constexpr int launches = 800;
    for (int i = 1; i < launches; ++i) record.write(poolComputeStream, launch);
    platform::writeEmptyPass(record);
    record.body().controlStream = start;
    record.end();
    const auto submission = storage->submission({});
    for (auto _ : state) {
        if (!platform::gpu::walk(submission, false).faults.empty()) state.SkipWithError("faults");
    }
    state.SetItemsProcessed(state.iterations() * launches);
}
BENCHMARK(walkLaunches);

/// The kernel's side takes the work without looking at it.
struct UncheckedSubmissions {
    // The setting belongs to the whole process. Both users hold this object as a function static,
    // so checks stay off from their first run until the program exits, when the destructor sets
    // true whatever the value was before. walkLaunches is not affected, as it calls the walk
    // directly.
    UncheckedSubmissions() { platform::settings().checkSubmissions = false; }
    ~UncheckedSubmissions() { platform::settings().checkSubmissions = true; }
};

// Usage 1 stands for reading and 3 for reading and writing, as commitSharedResources uses them.
// The reference keeps the buffer alive while records name it.
struct UsedResource {
    Ref<GantrelTellanBuffer> buffer;
    std::uint32_t usage;
};

// Buffer must be the real class of the command buffer, since the static_cast does not check it:
// one class for buffers from a command queue, the other for the version 4 buffers. The context is
// made anew for each record, and resources are added between the opening and the end of the
// record.
template <class Buffer>
void encodeRecord(GantrelTellanCommandBufferBase& buffer,
                  const std::vector<UsedResource>& resources = {}) {
    auto* const device = static_cast<ZarnFenworFamilyDevice*>(buffer.device());
    ContextCommon context(*device->impl(), static_cast<Buffer&>(buffer).impl(),
                          *buffer.commandBufferStorage(), fakePools(), 0);
    openEmptyRecord(context);
    for (const auto& [resource, usage] : resources) {
        GantrelResourceListAddResource(buffer.commandBufferStorage()->resourceList, resource->_res,
                                       usage);
    }
    context.record.endCommand("record");
}

// Each thread waits after every 64th commit, which bounds the work it has outstanding and spreads
// the cost of the wait over 64 rounds.
constexpr int commitsInFlight = 64;

/// Each thread has a queue of its own.
void commitRecords(benchmark::State& state, ZarnFenworDevice& device,
                   const std::vector<UsedResource>& resources = {}) {
    static const UncheckedSubmissions unchecked;
    const auto queue = device.newCommandQueue();
    int commits = 0;
    for (auto _ : state) {
        const auto buffer = queue->commandBuffer();
        encodeRecord<ZarnFenworFamilyCommandBuffer>(*buffer, resources);
        buffer->commit();
        if (++commits % commitsInFlight == 0) buffer->waitUntilCompleted();
    }
    // An empty buffer committed last, outside the timed loop. Waiting for it lets the thread's
    // earlier commits finish before its queue and resources are released; this relies on the queue
    // completing its buffers in order.
    const auto last = queue->commandBuffer();
    last->commit();
    last->waitUntilCompleted();
}

void commitEmptyRecord(benchmark::State& state) {
    static const auto device = newDevice();
    commitRecords(state, *device);
}
BENCHMARK(commitEmptyRecord)->Threads(1)->Threads(8)->UseRealTime();

/// All threads read the same buffers, and each writes to some of its own.
void commitSharedResources(benchmark::State& state) {
    static const auto device = newDevice();
    const auto use = [](std::uint32_t usage) {
        std::vector<UsedResource> resources(20);
        for (auto& each : resources) each = {device->newBufferWithLength(65536, 0), usage};
        return resources;
    };
    // Static, so the first thread makes these 20 buffers and all threads share them, while the
    // next line gives each thread 20 more. A record thus lists 40 resources, the thread's own
    // first.
    static const auto common = use(1);
    auto resources = use(3);
    resources.insert(resources.end(), common.begin(), common.end());
    commitRecords(state, *device, resources);
}
BENCHMARK(commitSharedResources)->Threads(1)->Threads(8)->UseRealTime();

// Unlike commitRecords, each thread uses one command buffer again and again, with one allocator
// behind it. The event takes the place of waiting for a buffer: its value is the number of commits
// so far, so it only grows.
void commitEmptyRecordNext(benchmark::State& state) {
    static const UncheckedSubmissions unchecked;
    static const auto device = newDevice();
    const auto queue = device->newTLQ4CommandQueue();
    const auto allocator = device->newCommandAllocator();
    const auto buffer = device->newCommandBuffer();
    const auto done = device->newSharedEvent();
    GantrelTellan4CommandBuffer* const buffers[] = {buffer.get()};
    std::uint64_t commits = 0;
    for (auto _ : state) {
        buffer->beginCommandBufferWithAllocator(allocator.get());
        encodeRecord<ZarnFenworFamilyCommandBuffer_tlqnext>(*buffer);
        buffer->endCommandBuffer();
        queue->commit(buffers, 1);
        if (++commits % commitsInFlight == 0) {
            queue->signalEvent(done.get(), commits);
            done->waitUntilSignaledValue(commits, 60000);
            // Resetting must come after the wait, because the commits since the last reset were
            // encoded with this allocator's memory and may still be in use until the event
            // arrives.
            buffer->resetCommandBuffer();
            allocator->reset();
        }
    }
    // One more than the count, so the value is new even if the loop has just signaled. After
    // 50,000 commits the last signal in the loop was 49,984, and this one is 50,001.
    queue->signalEvent(done.get(), ++commits);
    done->waitUntilSignaledValue(commits, 60000);
}
// Without a number, eight threads would get too few commits to say anything.
BENCHMARK(commitEmptyRecordNext)->Threads(1)->Threads(8)->UseRealTime()->Iterations(50000);

void useResources(benchmark::State& state) {
    const auto device = newDevice();
    const auto queue = device->newCommandQueue();
    std::vector<Ref<GantrelTellanBuffer>> resources(1000);
    for (auto& resource : resources) resource = device->newBufferWithLength(65536, 0);
    const auto buffer = queue->commandBuffer();
    auto& storage = *buffer->commandBufferStorage();
    // One context serves all rounds, and the buffer is never committed: only the encoding is
    // timed.
    ContextCommon context(*device->impl(),
                          static_cast<ZarnFenworFamilyCommandBuffer&>(*buffer).impl(), storage,
                          fakePools(), 0);
    for (auto _ : state) {
        // Empties the list left by the round before, so that each record adds its 1000 resources
        // afresh.
        storage.apiResources.clear();
        openEmptyRecord(context);
        for (const auto& resource : resources) context.useResourceCommon(*resource, 3, 3);
        context.record.endCommand("resources");
    }
    state.SetItemsProcessed(state.iterations() * std::int64_t(resources.size()));
}
BENCHMARK(useResources)->Iterations(2000);  // the command buffer grows with each

}  // namespace
