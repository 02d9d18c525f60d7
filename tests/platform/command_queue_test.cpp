/*
 * Runs queues, command buffers, events, heaps and allocators on the fixture's device and checks
 * what the processed work leaves behind. A test writes records or commands into a buffer's storage
 * or calls the queue, then waits, with waitUntilCompleted or on an event signalled behind the
 * work, before it looks at memory. What the driver finds wrong arrives in a report collector, so
 * an empty list is a result too. Events that the test holds back keep work pending for as long as
 * a check needs it unfinished.
 */
#include "platform/gantrel/command_queue.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "platform/runtime/clock.h"
#include "tests/platform/hand_written.h"

namespace platform {
namespace {

class CommandQueue : public testing::Test {
protected:
    Ref<GantrelTellanCommandQueue> newQueue() {
        auto queue = make<GantrelTellanCommandQueue>();
        EXPECT_TRUE(queue->initWithDevice(device.get(), nullptr, Zarn::CommandQueueArgs{}));
        return queue;
    }
    Ref<GantrelTellanCommandBuffer> newCommandBuffer(const Ref<GantrelTellanCommandQueue>& queue) {
        auto buffer = make<GantrelTellanCommandBuffer>();
        EXPECT_TRUE(buffer->initWithQueue(queue.get(), true));
        return buffer;
    }

    // Declared before the device, so it is constructed earlier and destroyed later: reports made
    // while the device comes or goes are collected too.
    TLQReportCollector reports;
    Ref<GantrelTellanDevice> device = plainDevice();
};
using CommandQueueThreads = CommandQueue;

// The buffers can finish only by turns: first waits for ping, which second signals, and second
// waits for pong, which first signals. Working off one queue to its end before the other gets a
// turn would hang here.
TEST_F(CommandQueueThreads, QueuesMeetAtEvents) {
    const auto ping = device->newSharedEvent(), pong = device->newSharedEvent();
    const auto first = newCommandBuffer(newQueue()), second = newCommandBuffer(newQueue());

    first->encodeWaitForEvent(ping.get(), 1);
    first->encodeSignalEvent(pong.get(), 5);
    first->commit();
    EXPECT_EQ(pong->signaledValue(), 0u);

    second->encodeSignalEvent(ping.get(), 1);
    second->encodeWaitForEvent(pong.get(), 5);
    second->commit();
    first->waitUntilCompleted();
    second->waitUntilCompleted();
    EXPECT_EQ(pong->signaledValue(), 5u);
    EXPECT_EQ(second->status(), TLQCommandBufferStatusCompleted);
    EXPECT_EQ(reports.reports(), std::vector<std::string>{});
}

// The wait may return while signal() is still on its way out in the other thread, and the test
// drops its reference at that moment. Joining first would close this window, which is small, hence
// the 100 rounds.
TEST_F(CommandQueueThreads, EventsMayGoAsSoonAsTheyAreSignalled) {
    for (int i = 0; i < 100; ++i) {
        auto event = device->newSharedEvent();
        std::thread signaller([&signalled = *event] { signalled.signal(1); });
        EXPECT_TRUE(event->waitUntilSignaledValue(1, 60000));
        event = nullptr;
        signaller.join();
    }
}

/// Asks until it is so.
bool completes(const GantrelTellanCommandBuffer& buffer) {
    // The limit turns a stuck queue into a failed expectation. The loop leaves on any status other
    // than Committed, so an error, or a buffer that was not committed, gives false at once.
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    while (buffer.status() == TLQCommandBufferStatusCommitted) {
        if (std::chrono::steady_clock::now() > end) return false;
        std::this_thread::yield();
    }
    return buffer.status() == TLQCommandBufferStatusCompleted;
}

// The string shows the order of the buffers and that of their handlers together. It is read right
// after waitUntilCompleted, so that call may return only when the handlers of the last buffer have
// run.
TEST_F(CommandQueueThreads, HandlersRunInTheOrderOfCommitsAndOfTheirAddition) {
    const auto queue = newQueue();
    const auto gate = device->newSharedEvent();
    std::string order;
    std::vector<Ref<GantrelTellanCommandBuffer>> buffers;
    for (const char name : {'a', 'b', 'c'}) {
        buffers.push_back(newCommandBuffer(queue));
        for (const char handler : {'1', '2'}) {
            // The letters are copied because the loops change them. buffers is taken by reference,
            // so back() is looked up when the handler runs and means the third buffer, even in the
            // handlers of the first.
            buffers.back()->addCompletedHandler([&, name, handler](auto* buffer) {
                EXPECT_EQ(buffer->status(), TLQCommandBufferStatusCompleted);
                // The GPU need not wait for handlers, and others may wait for the GPU.
                EXPECT_TRUE(completes(*buffers.back()));
                order += {name, handler, ' '};
            });
        }
    }
    // Closing the front is enough, as the others stand behind it in the same queue. No handler
    // runs before all three commits are made.
    buffers.front()->encodeWaitForEvent(gate.get(), 1);
    for (const auto& buffer : buffers) buffer->commit();
    gate->signal(1);
    buffers.back()->waitUntilCompleted();
    EXPECT_EQ(order, "a1 a2 b1 b2 c1 c2 ");
}

// The record ends without the pass that writeEmptyPass would give it. The fault must show as the
// buffer's error and as a report, and waitUntilCompleted must still return.
TEST_F(CommandQueue, AFaultyRecordIsReportedAndBecomesTheError) {
    const auto buffer = newCommandBuffer(newQueue());
    HandWrittenComputeRecord record(buffer->commandBufferStorage(), Zarn::CommandType::compute,
                                    "without a stream");
    record.end();
    buffer->commit();
    buffer->waitUntilCompleted();
    EXPECT_EQ(buffer->status(), TLQCommandBufferStatusError);
    ASSERT_TRUE(buffer->error());
    EXPECT_EQ(buffer->error()->description, "#0 at 0: a control stream is in no allocation");
    EXPECT_FALSE(reports.reports().empty());
}

TEST_F(CommandQueue, CounterSamplesTakeTheTimeOfTheWork) {
    // The sample is compared for equality with ticks read later, so the clock has to stand still
    // from the pass to the check.
    const ManualClock clock;
    const auto samples = gpu::arena().allocate(pageSize, gpu::Zone::general);
    const auto buffer = newCommandBuffer(newQueue());
    HandWrittenComputeRecord record(buffer->commandBufferStorage(), Zarn::CommandType::compute,
                                    "timed");
    writeEmptyPass(record);
    // Index 3 counts in 64-bit values, so the sample lands 3 * 8 = 24 bytes into the page.
    record.body().counterSample = {samples.resourceID, 3, Zarn::CounterSample::none};
    buffer->commandBufferStorage()->resourceList->add(samples.resourceID, 2);
    record.end();
    buffer->commit();
    buffer->waitUntilCompleted();
    EXPECT_EQ(reinterpret_cast<std::uint64_t*>(samples.cpu)[3], hostTicks());
    EXPECT_EQ(reports.reports(), std::vector<std::string>{});
    gpu::arena().free(samples);
}

// encodeSignalEvent has to call commitEncoder before it writes its own command, else that command
// would land inside the open record. The test does not end the record itself and relies on the
// override for it.
TEST_F(CommandQueue, EventCommandsComeAfterTheOpenRecord) {
    /// As the driver does it: the record of an ended encoder stays open for the next one.
    struct Remembering : GantrelTellanCommandBuffer {
        void commitEncoder() override {
            if (open) open->end();
            open = nullptr;
        }
        HandWrittenComputeRecord* open = nullptr;
    };
    const auto queue = newQueue();
    const auto buffer = make<Remembering>();
    ASSERT_TRUE(buffer->initWithQueue(queue.get(), true));
    HandWrittenComputeRecord record(buffer->commandBufferStorage(), Zarn::CommandType::compute,
                                    "remembered");
    writeEmptyPass(record);
    buffer->open = &record;
    buffer->encodeSignalEvent(device->newSharedEvent().get(), 9);  // which the command keeps
    buffer->commit();
    buffer->waitUntilCompleted();
    EXPECT_EQ(reports.reports(), std::vector<std::string>{});
}

// The test plays the part of whoever does the work: the record raises turn to 3 when it is
// reached, and the buffer stays Committed until done reaches 4.
TEST_F(CommandQueueThreads, MachineLearningWorkIsWaitedFor) {
    const auto turn = device->newSharedEvent(), done = device->newSharedEvent();
    const auto buffer = newCommandBuffer(newQueue());
    HandWrittenRecord<Zarn::MachineLearningCommandRec> record(
        buffer->commandBufferStorage(), Zarn::CommandType::machineLearning, "");
    record.body() = {3, 4, turn->eventPort(), done->eventPort()};
    record.end();
    buffer->commit();
    ASSERT_TRUE(turn->waitUntilSignaledValue(3, 60000));
    EXPECT_EQ(buffer->status(), TLQCommandBufferStatusCommitted);
    done->signal(4);
    buffer->waitUntilCompleted();
    EXPECT_EQ(reports.reports(), std::vector<std::string>{});
}

// The commands run in the order of the array. Heap pages 2 and 3 go to pages 5 and 6 of first,
// page 6 of first is copied to page 0 of second, then page 6 of first is taken away. That second
// still shows 43 proves that a copy does not follow later changes of its source.
TEST_F(CommandQueue, MappingCommandsGiveSparseTexturesTheirPages) {
    using namespace Zarn;
    // Finds a free run of five pages and gives it back, so that the heap and a page of known
    // content can be placed side by side there. A mapping past the heap's end would show that
    // page's 44.
    const auto room = gpu::arena().allocate(5 * pageSize, gpu::Zone::general);
    gpu::arena().free(room);
    const auto heap = gpu::arena().allocate(4 * pageSize, gpu::Zone::general, room.gpuAddress);
    const auto behindHeap =
        gpu::arena().allocate(pageSize, gpu::Zone::general, room.gpuAddress + 4 * pageSize);
    behindHeap.cpu[0] = 44;
    const auto first = gpu::arena().reserve(8 * pageSize);
    const auto second = gpu::arena().reserve(8 * pageSize);
    heap.cpu[2 * pageSize] = 42;
    heap.cpu[3 * pageSize] = 43;

    struct Mapping {
        SparseMappingCommand command;
        SparseMappingEntry entry;
    };
    // An entry reads as mode, source page, count and destination page, the empty braces aside. The
    // last one asks for heap page 4, but the heap ends with page 3, hence the single report
    // expected below.
    const Mapping mappings[] = {
        {{{KernelCommand::updateSparseMapping, sizeof(Mapping)},
          heap.resourceID,
          first.resourceID,
          1},
         {1, {}, 2, 2, 5}},
        {{{KernelCommand::copySparseMapping, sizeof(Mapping)},
          first.resourceID,
          second.resourceID,
          1},
         {0, {}, 6, 1, 0}},
        {{{KernelCommand::updateSparseMapping, sizeof(Mapping)}, 0, first.resourceID, 1},
         {0, {}, 0, 1, 6}},
        {{{KernelCommand::updateSparseMapping, sizeof(Mapping)},
          heap.resourceID,
          first.resourceID,
          1},
         {1, {}, 4, 1, 7}},
    };
    const auto buffer = newCommandBuffer(newQueue());
    buffer->growKernelCommandBuffer(sizeof mappings);
    auto* const storage = buffer->commandBufferStorage();
    // Read only after growing, since growth may move the storage and leave an earlier pointer
    // stale.
    auto* const start = storage->kernelCommandPosition;
    GantrelTellanCommandBufferStorageBeginKernelCommands(storage, start);
    std::memcpy(start, mappings, sizeof mappings);
    GantrelTellanCommandBufferStorageEndKernelCommands(storage, start + sizeof mappings);
    buffer->commit();
    buffer->waitUntilCompleted();

    EXPECT_EQ(reports.reports().size(), 1u);
    EXPECT_EQ(first.cpu[5 * pageSize], 42);
    EXPECT_EQ(first.cpu[6 * pageSize], 0);
    EXPECT_EQ(second.cpu[0], 43);
    EXPECT_EQ(first.cpu[7 * pageSize], 0) << "memory behind the heap";
    for (const auto& memory : {heap, behindHeap, first, second}) gpu::arena().free(memory);
}

TEST_F(CommandQueue, BufferMappingsStayInTheirBufferAndHeap) {
    constexpr std::uint64_t sparsePage = 64 << 10;
    const auto newBuffer = [&](std::uint64_t length) {
        auto buffer = make<GantrelTellanBuffer>();
        EXPECT_TRUE(buffer->initWithDevice(device.get(), nullptr, length, 1, 0, length, 0, 0,
                                           TLQSparsePageSize64, 0, {}, {}));
        return buffer;
    };
    // Four pages, the last of them a part only; and a neighbour that a wrong offset could reach.
    const auto buffer = newBuffer(3 * sparsePage + 1), neighbour = newBuffer(4 * sparsePage);
    // Counts the pages from the buffer to its neighbour. Mapping heap page 1 at this offset
    // without a bounds check would make the neighbour's first byte read 42.
    const auto distance = (neighbour->gpuAddress() - buffer->gpuAddress()) / sparsePage;
    const auto heap = make<GantrelTellanHeap>();
    ASSERT_TRUE(heap->initWithDevice(device.get(), 2 * sparsePage, 0,
                                     GantrelResourceArgs::forHeap(2 * sparsePage, sparsePage),
                                     nullptr));
    const auto queue = make<GantrelTellan4CommandQueue>();
    ASSERT_TRUE(queue->initWithDevice(device.get(), nullptr, Zarn::CommandQueueArgs{}));
    heap->_resource->virtualAddress()[sparsePage] = 42;

    constexpr auto map = TLQSparseMappingModeMap, unmap = TLQSparseMappingModeUnmap;
    // This is 2^48, and 2^48 pages of 2^16 bytes are 2^64 bytes, which is 0 in 64 bits. So
    // wrapsToZero + 1 becomes page 1 once multiplied and would pass a check made on bytes.
    constexpr std::uint64_t wrapsToZero = ~0ull / sparsePage + 1;
    struct Case {
        TLQ4BufferMappingOperation operation;
        std::size_t reports;
    };
    // An operation lists mode, buffer page, length and heap page. Only the first maps anything.
    // {map, 3, 2, 0} would need buffer page 4, {map, 0, 1, 2} a third heap page, and the wrapping
    // unmaps, if let through, would take page 3 away again. An empty range right at the end is
    // accepted.
    for (const auto& [operation, count] : {
             Case{{map, 3, 1, 1}, 0},
             Case{{map, 3, 2, 0}, 1},
             Case{{map, 0, 1, 2}, 1},
             Case{{map, distance, 1, 1}, 1},
             Case{{map, 0, 1, wrapsToZero + 1}, 1},
             Case{{unmap, wrapsToZero + 3, 1, 0}, 1},
             Case{{unmap, 3, wrapsToZero + 1, 0}, 1},
             Case{{map, 4, 0, 0}, 0},
         }) {
        // Read right after the call, so a refusal has to be reported by updateBufferMappings
        // itself and not later by the queue.
        const TLQReportCollector collector;
        queue->updateBufferMappings(buffer.get(), heap.get(), &operation, 1);
        EXPECT_EQ(collector.reports().size(), count)
            << operation.bufferOffset << " " << operation.length << " " << operation.heapOffset;
    }
    const auto done = device->newSharedEvent();
    queue->signalEvent(done.get(), 1);
    ASSERT_TRUE(done->waitUntilSignaledValue(1, 60000));
    const auto& arena = gpu::arena();
    const auto* const seen = arena.cpu(buffer->gpuAddress() + 3 * sparsePage, 1);
    EXPECT_EQ(*seen, 42);
    EXPECT_EQ(*arena.cpu(buffer->gpuAddress(), 1), 0);
    EXPECT_EQ(*arena.cpu(neighbour->gpuAddress(), 1), 0);

    // What was committed before does not see the pages that come after it.
    const TLQ4BufferMappingOperation other{map, 3, 1, 0};
    // Holds the queue, then asks for heap page 0, which was not written, in place of page 1. The
    // 42 must stay visible until the test signals 2.
    queue->waitForEvent(done.get(), 2);
    queue->updateBufferMappings(buffer.get(), heap.get(), &other, 1);
    EXPECT_EQ(*seen, 42);
    done->signal(2);
    queue->signalEvent(done.get(), 3);
    ASSERT_TRUE(done->waitUntilSignaledValue(3, 60000));
    EXPECT_EQ(*seen, 0);

    // Operations of one call take effect in their order; the reverse order would leave heap page 1
    // mapped and read 42.
    const TLQ4BufferMappingOperation comesAndGoes[] = {{map, 3, 1, 1}, {unmap, 3, 1, 0}};
    queue->updateBufferMappings(buffer.get(), heap.get(), comesAndGoes, 2);
    queue->signalEvent(done.get(), 4);
    ASSERT_TRUE(done->waitUntilSignaledValue(4, 60000));
    EXPECT_EQ(*seen, 0);
}

/// The system has room for so many pieces only.
TEST_F(CommandQueue, PagesThatGoMakeRoomForThoseThatCome) {
    constexpr std::uint64_t pages = 100'000;
    const auto buffer = make<GantrelTellanBuffer>();
    ASSERT_TRUE(buffer->initWithDevice(device.get(), nullptr, pages * pageSize, 1, 0,
                                       pages * pageSize, 0, 0, TLQSparsePageSize16, 0, {}, {}));
    const auto heap = make<GantrelTellanHeap>();
    ASSERT_TRUE(heap->initWithDevice(device.get(), pageSize, 0,
                                     GantrelResourceArgs::forHeap(pageSize, pageSize), nullptr));
    heap->_resource->virtualAddress()[0] = 42;
    const auto queue = make<GantrelTellan4CommandQueue>();
    ASSERT_TRUE(queue->initWithDevice(device.get(), nullptr, Zarn::CommandQueueArgs{}));
    const auto done = device->newSharedEvent();
    // Waits for a signal behind the batch before it asks the collector, so reports made while the
    // queue works count as well.
    const auto isMapped = [&](const std::vector<TLQ4BufferMappingOperation>& operations) {
        const TLQReportCollector collector;
        queue->updateBufferMappings(buffer.get(), heap.get(), operations.data(), operations.size());
        const auto value = done->signaledValue() + 1;
        queue->signalEvent(done.get(), value);
        EXPECT_TRUE(done->waitUntilSignaledValue(value, 60000));
        return collector.reports().empty();
    };
    constexpr auto map = TLQSparseMappingModeMap, unmap = TLQSparseMappingModeUnmap;
    std::uint64_t next = 0;
    for (bool hasRoom = true; hasRoom;) {
        std::vector<TLQ4BufferMappingOperation> some;
        // Steps of two leave a gap after each mapping, so that neighbours cannot be joined into
        // one piece.
        for (int i = 0; i < 1000; ++i, next += 2) some.push_back({map, next, 1, 0});
        hasRoom = isMapped(some);
        // Fails if no limit shows up: after 50 batches next is 100,000 and the buffer is used up.
        // It also keeps the page that is mapped below inside the buffer.
        ASSERT_LT(next, pages);
    }
    // There is no room left, and the map comes first. Pages 0 to 4 hold three pieces, at 0, 2 and
    // 4, and the room they give up must serve the map although their unmap follows it.
    EXPECT_TRUE(isMapped({{map, next, 1, 0}, {unmap, 0, 5, 0}}));
    EXPECT_EQ(*gpu::arena().cpu(buffer->gpuAddress() + next * pageSize, 1), 42);
}

TEST_F(CommandQueue, FencesThatExistHaveDifferentIndices) {
    std::vector<Ref<GantrelTellanFence>> fences;
    // The fences are all kept, since one that goes gives its index back. With 0 to 65535 taken the
    // next request gives null, and after fences[7] is dropped 7 is the only index free.
    for (std::size_t i = 0; i < 65536; ++i) fences.push_back(device->newFence());
    ASSERT_TRUE(fences.back());
    EXPECT_EQ(fences.back()->_fenceIndex, 65535);
    EXPECT_FALSE(device->newFence());
    fences[7] = nullptr;
    EXPECT_EQ(device->newFence()->_fenceIndex, 7);
}

TEST_F(CommandQueue, AnAllocatorKeepsWhatTheGPUStillNeeds) {
    const auto queue = make<GantrelTellan4CommandQueue>();
    ASSERT_TRUE(queue->initWithDevice(device.get(), nullptr, Zarn::CommandQueueArgs{}));
    const auto allocator = make<GantrelTellan4CommandAllocator>();
    ASSERT_TRUE(allocator->initWithDeviceAndAliasToDevicePools(device.get()));
    const auto gate = device->newSharedEvent(), done = device->newSharedEvent();

    const auto buffer = make<GantrelTellan4CommandBuffer>();
    ASSERT_TRUE(buffer->initWithDevice(device.get()));
    buffer->beginCommandBufferWithAllocator(allocator.get());
    HandWrittenComputeRecord record(buffer->commandBufferStorage(), Zarn::CommandType::compute,
                                    "late");
    writeEmptyPass(record);
    record.end();
    buffer->endCommandBuffer();

    queue->waitForEvent(gate.get(), 1);
    GantrelTellan4CommandBuffer* const buffers[] = {buffer.get()};
    queue->commit(buffers, 1);
    queue->signalEvent(done.get(), 1);
    // The gate is still closed, so the commands are pending however fast the queue is. This reset
    // must be reported and leave the memory alone.
    allocator->reset();
    EXPECT_EQ(
        reports.reports(),
        std::vector<std::string>{"reset: 1 command buffers of this allocator are still executing"});
    const auto usedSize = allocator->allocatedSize();
    EXPECT_NE(usedSize, 0u);

    gate->signal(1);
    ASSERT_TRUE(done->waitUntilSignaledValue(1, 60000));
    buffer->resetCommandBuffer();
    allocator->reset();
    // The allowed reset makes the memory usable again but does not give it back, so the size stays
    // the same.
    EXPECT_EQ(allocator->allocatedSize(), usedSize);
    EXPECT_EQ(reports.reports().size(), 1u);
}

/// Applications use the command buffer of the frame before, with another allocator.
TEST_F(CommandQueueThreads, ACommandBufferBeginsAgainWhileItsLastCommitRuns) {
    const auto queue = make<GantrelTellan4CommandQueue>();
    ASSERT_TRUE(queue->initWithDevice(device.get(), nullptr, Zarn::CommandQueueArgs{}));
    Ref<GantrelTellan4CommandAllocator> allocators[2];
    for (auto& allocator : allocators) {
        allocator = make<GantrelTellan4CommandAllocator>();
        ASSERT_TRUE(allocator->initWithDeviceAndAliasToDevicePools(device.get()));
    }
    const auto gate = device->newSharedEvent(), done = device->newSharedEvent();

    const auto buffer = make<GantrelTellan4CommandBuffer>();
    ASSERT_TRUE(buffer->initWithDevice(device.get()));
    buffer->beginCommandBufferWithAllocator(allocators[0].get());
    HandWrittenComputeRecord record(buffer->commandBufferStorage(), Zarn::CommandType::compute,
                                    "without a stream");
    record.end();
    buffer->endCommandBuffer();
    queue->waitForEvent(gate.get(), 1);
    GantrelTellan4CommandBuffer* const buffers[] = {buffer.get()};
    queue->commit(buffers, 1);
    queue->signalEvent(done.get(), 1);

    // Comes before the gate opens, so the faulty record is processed while the buffer is being
    // encoded anew. Its error belongs to the earlier commit and must not reach the buffer's new
    // status or error.
    buffer->beginCommandBufferWithAllocator(allocators[1].get());
    gate->signal(1);
    ASSERT_TRUE(done->waitUntilSignaledValue(1, 60000));
    EXPECT_FALSE(reports.reports().empty()) << "of the faulty record";
    EXPECT_EQ(buffer->status(), TLQCommandBufferStatusEncoding);
    EXPECT_FALSE(buffer->error());
}

}  // namespace
}  // namespace platform
