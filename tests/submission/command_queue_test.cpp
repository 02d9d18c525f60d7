/*
 * Checks the flag words made from a queue descriptor, and the queue that commits several command
 * buffers in one call. A command buffer begins with an allocator, takes its commands, is ended and
 * then committed; commitAndWait does the last two steps and has the queue signal a shared event,
 * whose value tells that the work is done. Further tests reset allocators and change residency
 * sets while other threads or deallocators use them, map texture pages, and join render passes at
 * the commit.
 */
#include "driver/submission/command_queue.h"

#include <gtest/gtest.h>

#include <atomic>
#include <set>
#include <thread>

#include "driver/submission/command_allocator.h"
#include "tests/submission/fake_encoders.h"

namespace Zarn {
namespace {

using Reports = std::vector<std::string>;

// Each case changes one field of a default descriptor. In the classic word, partitions 1 and 2
// give 0 and 1 in the low 32 bits, while 3 gives all ones like the default; the next word ignores
// the partition. The other fields change one bit each: the hazard switch clears bit 32, and the
// I/O switch sets bit 33. Bit 36, for the parameter buffer, is the one that changes in both words.
TEST(CommandQueueFlags, FollowTheDescriptor) {
    struct Case {
        std::function<void(TLQCommandQueueDescriptor&)> change;
        std::uint64_t classic, next;
    };
    const Case cases[] = {
        {[](auto&) {}, 0x1FFFFFFFF, 0xEFFFFFFFF},
        {[](auto& queue) { queue.devicePartition = 1; }, 0x100000000, 0xEFFFFFFFF},
        {[](auto& queue) { queue.devicePartition = 2; }, 0x100000001, 0xEFFFFFFFF},
        {[](auto& queue) { queue.devicePartition = 3; }, 0x1FFFFFFFF, 0xEFFFFFFFF},
        {[](auto& queue) { queue.disableCrossQueueHazardTracking = true; }, 0xFFFFFFFF,
         0xEFFFFFFFF},
        {[](auto& queue) { queue.disableIOFencing = true; }, 0x3FFFFFFFF, 0xEFFFFFFFF},
        {[](auto& queue) { queue.enableLowLatencyWaitSharedEvent = true; }, 0x9FFFFFFFF,
         0xEFFFFFFFF},
        {[](auto& queue) { queue.lockParameterBufferSizeToMax = true; }, 0x11FFFFFFFF,
         0x1EFFFFFFFF},
    };
    for (const auto& [change, classic, next] : cases) {
        const auto descriptor = platform::make<TLQCommandQueueDescriptor>();
        change(*descriptor);
        EXPECT_EQ(queueFlags(descriptor.get()).raw(), classic);
        EXPECT_EQ(queueFlagsNext(descriptor.get()).raw(), next);
    }
}

class CommandQueueNext : public testing::Test {
protected:
    CommandQueueNext() {
        useFakeEncoders(*device);
        encoderLog.clear();
    }
    Ref<GantrelTellan4CommandBuffer> begun() {
        auto buffer = device->newCommandBuffer();
        buffer->beginCommandBufferWithAllocator(allocator.get());
        return buffer;
    }
    // The signal follows the commit on the same queue, so reaching its value means that the
    // buffers are done. The value rises with each call, because one reached earlier would end the
    // wait at once.
    void commitAndWait(const std::vector<Ref<GantrelTellan4CommandBuffer>>& buffers) {
        std::vector<GantrelTellan4CommandBuffer*> pointers;
        for (const auto& buffer : buffers) {
            buffer->endCommandBuffer();
            pointers.push_back(buffer.get());
        }
        queue->commit(pointers.data(), pointers.size());
        queue->signalEvent(done.get(), ++commits);
        EXPECT_TRUE(done->waitUntilSignaledValue(commits, 60000));
    }

    TLQReportCollector reports;
    const Ref<ZarnFenworDevice> device = newDevice();
    const Ref<GantrelTellan4CommandQueue> queue = device->newTLQ4CommandQueue();
    const Ref<GantrelTellan4CommandAllocator> allocator = device->newCommandAllocator();
    const Ref<GantrelTellanEvent> done = device->newSharedEvent();
    std::uint64_t commits = 0;
};

/// Sets come and go while another thread commits.
using CommandQueueNextThreads = CommandQueueNext;
// The set is added twice and removed once, which must leave the queue without it. The weak
// reference proves that: once the test drops its own reference, nothing else may hold the set.
TEST_F(CommandQueueNextThreads, ResidencySetsChangeAtAnyTime) {
    auto set = device->newResidencySetWithDescriptor(nullptr);
    std::thread other([&] {
        for (int i = 0; i < 200; ++i) {
            queue->addResidencySet(set.get());
            queue->addResidencySet(set.get());
            queue->removeResidencySet(set.get());
        }
    });
    for (int i = 0; i < 50; ++i) commitAndWait({begun()});
    other.join();
    const WeakRef watched(set);
    set = nullptr;
    EXPECT_TRUE(watched.expired());
}

TEST_F(CommandQueueNextThreads, OneAllocatorServesSeveralAndTellsItsSize) {
    const auto sizeWithoutBlocks = allocator->allocatedSize();
    std::set<std::uint64_t> blocks[4];
    std::atomic<std::size_t> left = std::size(blocks);
    std::vector<std::thread> threads;
    for (auto& found : blocks) {
        threads.emplace_back([&] {
            for (int round = 0; round < 500; ++round) {
                const auto buffer = begun();
                auto* const storage = buffer->commandBufferStorage();
                for (int i = 0; i < round % 9; ++i) {
                    GantrelTellanCommandBufferStorageAllocResourceAtIndex(storage,
                                                                          poolComputeStream);
                    found.insert(storage->blocks[poolComputeStream].gpuBase);
                }
            }
            --left;
        });
    }
    // Asks for the size and resets the allocator while the four threads take blocks from it.
    // Resets beside buffers that were begun but not committed must cause no report.
    for (int asked = 0; left != 0; ++asked) {
        EXPECT_GE(allocator->allocatedSize(), sizeWithoutBlocks);
        if (asked % 100 == 0) allocator->reset();
    }
    for (auto& thread : threads) thread.join();
    std::set<std::uint64_t> all;
    for (auto& found : blocks) all.merge(found);
    // Merging the sets counts a block once however often it was reused. The size must grow by
    // exactly the distinct blocks, so resets neither give memory back nor count it again.
    EXPECT_EQ(allocator->allocatedSize(), sizeWithoutBlocks + all.size() * smallestDataBuffer);
    EXPECT_EQ(reports.reports(), Reports{});
}

TEST_F(CommandQueueNextThreads, AllocatorsAreResetWhileACommandBufferIsCommittedAgain) {
    const auto buffer = begun();
    buffer->endCommandBuffer();
    auto* const committed = buffer.get();
    // Must come before the commit: the queue then stops at value 1, and the buffer counts as
    // executing during all 50 resets. They report 1 command buffer although it is committed up to
    // 51 times.
    queue->waitForEvent(done.get(), 1);
    queue->commit(&committed, 1);
    std::thread other([&] {
        for (int i = 0; i < 50; ++i) queue->commit(&committed, 1);
    });
    for (int i = 0; i < 50; ++i) allocator->reset();
    other.join();
    EXPECT_EQ(reports.reports(),
              Reports(50, "reset: 1 command buffers of this allocator are still executing"));
    // Lets the queue go on. Value 2 is signalled behind all the commits, so the reset after it
    // adds no report to the 50.
    done->signal(1);
    queue->signalEvent(done.get(), 2);
    ASSERT_TRUE(done->waitUntilSignaledValue(2, 60000));
    allocator->reset();
    EXPECT_EQ(reports.reports().size(), 50u);
}

// The allocator keeps the set, and with it the memory, after the command buffer has gone, so the
// deallocator runs inside reset and asks the same allocator for its size. A reset that held a lock
// needed by allocatedSize at that moment would hang.
TEST_F(CommandQueueNext, DeallocatorsMayAskTheAllocatorThatIsReset) {
    alignas(platform::pageSize) static std::uint8_t memory[platform::pageSize];
    std::uint64_t size = 0;
    const auto ask = [&](void*, std::uint64_t) { size = allocator->allocatedSize(); };
    {
        const auto set = device->newResidencySetWithDescriptor(nullptr);
        set->addAllocation(device->newBufferWithBytesNoCopy(memory, sizeof memory, 0, ask).get());
        set->commit();
        begun()->useResidencySet(set.get());
    }
    EXPECT_EQ(size, 0u);
    allocator->reset();
    EXPECT_NE(size, 0u);
}

// The deallocator commits the set and changes the queue while one of them is letting go of the
// memory, so neither may be in the middle of a change then. An allocation is let go by the time
// commit returns, whether or not an earlier commit had included it.
TEST_F(CommandQueueNext, DeallocatorsMayChangeWhatLetsGoOfTheirMemory) {
    alignas(platform::pageSize) static std::uint8_t memory[platform::pageSize];
    const auto set = device->newResidencySetWithDescriptor(nullptr);
    int released = 0;
    const auto change = [&](void*, std::uint64_t) {
        set->commit();
        queue->removeResidencySet(set.get());
        ++released;
    };
    for (const bool isCommitted : {false, true}) {
        auto buffer = device->newBufferWithBytesNoCopy(memory, sizeof memory, 0, change);
        set->addAllocation(buffer.get());
        if (isCommitted) set->commit();
        set->removeAllocation(buffer.get());
        buffer = nullptr;
        set->commit();
        EXPECT_EQ(released, 1 + isCommitted);
    }
    auto other = device->newResidencySetWithDescriptor(nullptr);
    other->addAllocation(device->newBufferWithBytesNoCopy(memory, sizeof memory, 0, change).get());
    queue->addResidencySet(other.get());
    // Just names the set for the removal. The queue has the last reference, so removing the set
    // destroys it and frees the third allocation.
    auto* const heldByTheQueue = other.get();
    other = nullptr;
    queue->removeResidencySet(heldByTheQueue);
    EXPECT_EQ(released, 3);
}

TEST_F(CommandQueueNext, AnAllocatorThatIsResetUsesItsMemoryAgain) {
    constexpr std::uint64_t encoderMemory = 38056;
    EXPECT_EQ(allocator->allocatedSize(), encoderMemory);
    std::set<std::uint64_t> streams;
    for (int round = 0; round < 20; ++round) {
        const auto first = begun(), second = begun();
        for (const auto& buffer : {first, second}) {
            const auto encoder = buffer->computeCommandEncoder();
            encoder->endEncoding();
            const auto another = buffer->computeCommandEncoder();
            EXPECT_NE(encoder, another);
            another->endEncoding();
            streams.insert(buffer->commandBufferStorage()->blocks[poolComputeStream].gpuBase);
        }
        commitAndWait({first, second});
        const auto usedSize = allocator->allocatedSize();
        EXPECT_GT(usedSize, encoderMemory);
        first->resetCommandBuffer();
        second->resetCommandBuffer();
        allocator->reset();
        EXPECT_EQ(allocator->allocatedSize(), usedSize);
    }
    // Two command buffers are in use at a time, so 20 rounds need two streams and not 40. The
    // allocator's size stays the same across a reset, as it keeps the blocks.
    EXPECT_EQ(streams.size(), 2u);
    EXPECT_EQ(reports.reports(), Reports{});
}

TEST_F(CommandQueueNext, ResolvesCountersInAPassOfItsOwn) {
    device->newCommandBuffer()->writeTimestampIntoHeap(nullptr, 5);
    EXPECT_EQ(reports.reports(),
              Reports{"writeTimestampIntoHeap: This command buffer has not begun"});
    const auto buffer = begun();
    const auto fence = device->newFence();
    // Entries take 8 bytes: the range of 3 from entry 2 is read at 16 with a length of 24. The
    // timestamp gets a second pass, and the index 1 << 32 leaves neither a log entry nor a report.
    buffer->resolveCounterHeap(nullptr, {2, 3}, TLQ4BufferRange{4096, 24}, nullptr, fence.get());
    buffer->writeTimestampIntoHeap(nullptr, 5);
    buffer->writeTimestampIntoHeap(nullptr, 1ull << 32);
    EXPECT_EQ(encoderLog,
              "compute+ resolve 16+24→4096 update compute- compute+ timestamp 5 compute- ");
    commitAndWait({buffer});
    EXPECT_EQ(reports.reports().size(), 1u);
}

TEST_F(CommandQueueNext, TheKernelMapsPagesOfTexturesAheadOfTheNextCommit) {
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = TLQPixelFormatRGBA8;  // 4 bytes: a page has 64 x 64 pixels
    descriptor->width = 256;
    descriptor->height = 128;
    descriptor->usage = TLQTextureUsageShaderRead | TLQTextureUsageShaderWrite;
    descriptor->sparseTier1 = true;
    descriptor->placementSparsePageSize = TLQSparsePageSize16;
    const auto texture = device->newTextureWithDescriptor(descriptor.get());
    const auto copy = device->newTextureWithDescriptor(descriptor.get());
    ASSERT_TRUE(texture && copy);
    EXPECT_EQ(texture->sparseTextureTier(), 1u);
    const auto heapDescriptor = platform::make<TLQHeapDescriptor>();
    heapDescriptor->type = TLQHeapTypePlacement;
    heapDescriptor->size = 1 << 20;
    heapDescriptor->maxCompatiblePlacementSparsePageSize = TLQSparsePageSize16;
    const auto heap =
        platform::cast<GantrelTellanHeap>(device->newHeapWithDescriptor(heapDescriptor.get()));
    ASSERT_TRUE(heap);

    // Maps the two tiles from (1, 1) to heap pages 3 and 4. The copy below gives tile (2, 1),
    // which is page 4, to tile (0, 0) of the other texture as well.
    const TLQ4TextureMappingOperation map{0, {{1, 1, 0}, {2, 1, 1}}, 0, 0, 3};
    queue->updateTextureMappings(texture.get(), heap.get(), &map, 1);
    const TLQ4TextureMappingCopy share{{{2, 1, 0}, {1, 1, 1}}, 0, 0, {0, 0, 0}, 0, 0};
    queue->copyTextureMappingsFromTexture(texture.get(), copy.get(), &share, 1);
    commitAndWait({begun()});

    // Written straight into heap page 4. Pixel (128, 64) lies in tile (2, 1), as tiles are 64
    // pixels wide and high, so both textures must show the 42.
    heap->_resource->_res.virtualAddress[4 * platform::pageSize] = 42;
    std::uint8_t pixel[4];
    texture->getBytes(pixel, 4, 0, {{128, 64, 0}, {1, 1, 1}}, 0, 0);
    EXPECT_EQ(pixel[0], 42);
    copy->getBytes(pixel, 4, 0, {{0, 0, 0}, {1, 1, 1}}, 0, 0);
    EXPECT_EQ(pixel[0], 42);

    // An event says that what came before it is done, also without a commit.
    const TLQ4TextureMappingOperation mapFirst{0, {{0, 0, 0}, {1, 1, 1}}, 0, 0, 4};
    queue->updateTextureMappings(texture.get(), heap.get(), &mapFirst, 1);
    queue->signalEvent(done.get(), ++commits);
    ASSERT_TRUE(done->waitUntilSignaledValue(commits, 60000));
    texture->getBytes(pixel, 4, 0, {{0, 0, 0}, {1, 1, 1}}, 0, 0);
    EXPECT_EQ(pixel[0], 42);
    EXPECT_EQ(reports.reports(), Reports{});
}

/// What one encoder did of a render pass that others share.
struct PartOfPass : MergeableRender {
    ~PartOfPass() override { encoderLog += "released "; }
};

/// The device's table says how; here everything is joined when there are two.
TEST_F(CommandQueueNext, RenderPassesThatGoOnAreJoinedAtTheCommit) {
    // Returns null on success, or the text for a report. The list is passed by reference: taking
    // the second buffer out of it keeps that buffer from being committed, so it stays in the
    // encoding state while the first completes.
    device->impl()->encoders->mergeRenderEncoders = [](auto& buffers) -> const char* {
        if (buffers.size() < 2) return "no end";
        encoderLog += "joined ";
        static_cast<ZarnFenworFamilyCommandBuffer_tlqnext*>(buffers[0])->releaseMergeableRenders();
        buffers.pop_back();
        return nullptr;
    };
    const auto suspended = [&] {
        auto buffer = begun();
        static_cast<ZarnFenworFamilyCommandBuffer_tlqnext&>(*buffer).keepMergeableRender(
            std::make_unique<PartOfPass>());
        return buffer;
    };
    const auto first = suspended(), second = begun();
    // Refused while a render pass is waiting to be continued: the log gets no compute encoder from
    // it.
    first->writeTimestampIntoHeap(nullptr, 0);
    commitAndWait({first, second});
    EXPECT_EQ(encoderLog, "joined released ");
    EXPECT_EQ(reports.reports(),
              Reports{"writeTimestampIntoHeap: Not behind a render pass that goes on in another "
                      "command buffer"});
    EXPECT_EQ(first->status(), TLQCommandBufferStatusCompleted);
    EXPECT_EQ(second->status(), TLQCommandBufferStatusEncoding);

    const auto alone = suspended();
    // With a single buffer the join fails, so the buffer gets an error and is not committed. The
    // queue still signals the event, or this call would not return in time.
    commitAndWait({alone});
    EXPECT_TRUE(alone->error());
    EXPECT_EQ(alone->status(), TLQCommandBufferStatusEncoding);
    EXPECT_EQ(reports.reports().back(), "commit: no end");
}

}  // namespace
}  // namespace Zarn
