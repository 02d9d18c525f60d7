/*
 * Checks the allocators beneath the driver's resources: the free list and index pools, with
 * reserved, named and shared indices and use from several threads, the chunked heaps, the pool of
 * zeroed blocks, and the placement of buffers. An index pool hands out ranges that give their
 * indices back when they are destroyed, so many tests keep ranges alive in a vector and then clear
 * it. Results often depend on which ranges still live at that point, so the order of the steps
 * matters.
 */
#include <gtest/gtest.h>

#include <thread>

#include "driver/resources/buffer.h"
#include "driver/resources/heap.h"
#include "driver/resources/mempool.h"
#include "driver/resources/pooled_allocator.h"
#include "platform/runtime/settings.h"
#include "tests/device/new_device.h"

namespace Zarn {
namespace {

using platform::make;

struct GPUMemory : testing::Test {
    const Ref<ZarnFenworDevice> device = newDevice();
    Device& impl = *device->impl();
};

TEST_F(GPUMemory, IndexPoolsTakeTheBestFitAndMergeWhatComesBack) {
    FreeIntervalList free;
    // Both ends are included: the free indices are 5 and 9 to 11.
    free.push(5, 5);
    free.push(9, 11);
    // The run at 5 is too short for two. 9 and 10 come from the other one and leave 11.
    EXPECT_EQ(free.pop(2), 9u);
    EXPECT_EQ(free.runs(), (FreeIntervalList::Runs{{5, 1}, {11, 1}}));
    free.push(6, 10);
    // 6 to 10 closes the gap between 5 and 11. Runs are kept as start and length, so this is 5 to
    // 11 in one piece.
    EXPECT_EQ(free.runs(), (FreeIntervalList::Runs{{5, 7}}));
    // Seven free indices cannot give eight in a row, and 0 says so.
    EXPECT_EQ(free.pop(8), 0u);
}

TEST_F(GPUMemory, EntriesStayWhatTheyAreWhileTheirArrayGrows) {
    auto& pool = impl.pools->tensorStates;
    struct Entry {
        std::uint64_t words[3];
    };
    std::vector<RangeAllocation> ranges;
    for (std::uint64_t i = 1; i <= 2000; ++i) {
        ranges.push_back(pool.allocate());
        ASSERT_EQ(ranges.back().index(), i);
        pool.write(std::uint32_t(i), Entry{{i, 2 * i, 3 * i}});
    }
    EXPECT_EQ(pool.capacity(), 3072u);  // whole tiles, the next one ahead of its time
    for (std::uint64_t i = 1; i <= 2000; ++i) {
        EXPECT_EQ(pool.read<Entry>(std::uint32_t(i)).words[2], 3 * i);
    }
    EXPECT_EQ(pool.allocate(1, 10000).index(), 10000u);
    ranges.clear();
    // The returned indices have merged again, so the same 2000 fit in one run from the start.
    EXPECT_EQ(pool.allocate(2000).index(), 1u);
}

TEST_F(GPUMemory, ReservedIndicesAreNeverHandedOut) {
    auto& pool = impl.pools->pipelines;
    // Neither the order nor the duplicate may matter.
    const std::uint64_t reserved[] = {5, 3, 3};
    pool.reserve(reserved, 3);
    std::vector<RangeAllocation> ranges;
    // Reserving 3 and 5 leaves the runs 4, 1 to 2, and 6 onwards. The shortest run that fits goes
    // first: 4, then 1 and 2, then 6.
    for (const auto expected : {4u, 1u, 2u, 6u}) {
        ranges.push_back(pool.allocate());
        EXPECT_EQ(ranges.back().index(), expected);
    }
    pool.reserve(reserved, 3);  // too late: reported, and nothing changes
    EXPECT_EQ(pool.highWaterMark(), 6u);
}

TEST_F(GPUMemory, NamedIndicesAreNobodyElses) {
    auto& pool = impl.pools->pipelines;
    const std::uint64_t reserved = 5;
    pool.reserve(&reserved, 1);
    // Named ranges may overlap and may include reserved indices: 1 to 2, 2 to 4, and the reserved
    // 5.
    auto named = pool.allocate(2, 1), again = pool.allocate(3, 2), kept = pool.allocate(1, 5);
    EXPECT_EQ(again.index(), 2u);
    auto next = pool.allocate();
    EXPECT_EQ(next.index(), 6u);  // 1 to 4 are named, 5 is reserved
    named = {};
    // Only 1 became free. The range made here dies at the end of the line and gives it back.
    EXPECT_EQ(pool.allocate().index(), 1u);  // 2 has another user
    const auto taken = pool.allocate(1, 6);  // and 6 has two now
    next = {};
    // `taken` still holds 6, so the search for a long run starts at 7.
    EXPECT_EQ(pool.allocate(50000).index(), 7u);
    again = {};
    kept = {};
    // With the last users of 2, 3 and 4 gone, they merge with 1 into a run of four.
    EXPECT_EQ(pool.allocate(4).index(), 1u);
    EXPECT_EQ(pool.allocate(1, 100000).index(), 100000u);
    // An index that needs more than 32 bits is refused, not cut short.
    EXPECT_EQ(pool.allocate(1, 1ull << 32).index(), 0u);
}

TEST_F(GPUMemory, ThePoolOfSamplersEndsAt1023) {
    auto& pool = impl.pools->samplerStates;
    std::vector<RangeAllocation> ranges;
    while (auto range = pool.allocate()) ranges.push_back(std::move(range));
    // 1024 entries without index 0, which is never handed out.
    EXPECT_EQ(ranges.size(), 1023u);
    EXPECT_FALSE(pool.allocate(1, 5000));
}

/// Runs `work` with its number on eight threads and waits for them.
template <class Work>
void onEightThreads(const Work& work) {
    std::vector<std::thread> threads;
    // Each thread gets a copy of `work`. The callers capture by reference, so they still share
    // their vectors, and each thread touches only the one with its number.
    for (unsigned i = 0; i < 8; ++i) threads.emplace_back(work, i);
    for (auto& thread : threads) thread.join();
}

TEST(IndexPoolsThreads, GetWhatOthersHaveToSpareWhenNothingElseIsLeft) {
    const auto device = newDevice();
    auto& pool = device->impl()->pools->samplerStates;
    std::array<std::vector<RangeAllocation>, 8> ranges;
    onEightThreads([&](unsigned thread) {
        // Up to 800 indices are out at once and come back on eight different threads.
        for (int i = 0; i < 100; ++i) ranges[thread].push_back(pool.allocate());
        ranges[thread].clear();
    });
    onEightThreads([&](unsigned thread) {
        while (auto range = pool.allocate()) ranges[thread].push_back(std::move(range));
    });
    std::size_t count = 0;
    for (const auto& some : ranges) count += some.size();
    // Every index was found exactly once, wherever it had been given back. A cache that kept some
    // for its own thread would make the sum smaller.
    EXPECT_EQ(count, 1023u);

    // Named by one thread, an index is no longer another's to spare.
    for (auto& some : ranges) some.clear();
    // The range dies at once, so this thread has the index to spare when another one names it.
    const auto index = pool.allocate().index();
    RangeAllocation named;
    std::thread([&] { named = pool.allocate(1, index); }).join();
    while (auto range = pool.allocate()) {
        ASSERT_NE(range.index(), index);
        ranges[0].push_back(std::move(range));
    }
    // One less than before, since `named` still holds its index.
    EXPECT_EQ(ranges[0].size(), 1022u);
}

TEST(IndexPoolsThreads, KeepTheEntriesOfTwoDevicesWhileTheyGrow) {
    using Words = std::array<std::uint64_t, 3>;
    const Ref<ZarnFenworDevice> devices[] = {newDevice(), newDevice()};
    onEightThreads([&](unsigned thread) {
        std::vector<RangeAllocation> ranges;
        const auto wordsOf = [&](const RangeAllocation& range) {
            // Thread, index and pool together tell every entry apart, so a write that went to
            // another thread's entry or the other device's array is noticed.
            return Words{thread, range.index(), reinterpret_cast<std::uintptr_t>(range.pool())};
        };
        for (unsigned round = 0; round < 60; ++round) {
            for (unsigned i = 0; i < round; ++i) {
                auto& pool = devices[i % 2]->impl()->pools->imageStates;
                // Runs of three among single entries, with the older half given back after each
                // round, leave gaps while the arrays grow.
                ranges.push_back(pool.allocate(i % 16 == 0 ? 3 : 1));
                pool.writeAll(ranges.back().index(), wordsOf(ranges.back()));
            }
            for (const auto& range : ranges) {
                ASSERT_EQ(range.pool()->read<Words>(range.index()), wordsOf(range));
            }
            ranges.erase(ranges.begin(), ranges.begin() + std::ptrdiff_t(ranges.size() / 2));
        }
    });
    // All came back, each of them once.
    for (const auto& device : devices) {
        auto& pool = device->impl()->pools->imageStates;
        // Everything but index 0 must be one free run. An index that was lost would split it.
        EXPECT_EQ(pool.allocate(pool.capacity() - 1).index(), 1u);
    }
}

TEST_F(GPUMemory, HeapChunksGrowAndGoWhenTheyAreEmpty) {
    auto& heap = impl.heaps->generic;
    const auto first = heap.allocateImpl(1), second = heap.allocateImpl(2017);
    // Allocations begin 32 bytes past a multiple of 64, and 1 byte still takes a step of 64.
    EXPECT_EQ(first.gpuAddress % 64, 32u);
    EXPECT_EQ(second.gpuAddress, first.gpuAddress + 64);
    GantrelTellanResource* resource = nullptr;
    const auto large = heap.allocateImpl(100 << 10, &resource);
    // 100 KiB is six and a quarter pages of 16 KiB, so it gets seven: 114688 bytes in a chunk of
    // its own.
    EXPECT_EQ(resource->resourceSize(), 114688u);
    EXPECT_EQ(resource->label(), "ZarnHeap without guard (large)");
    const auto next = heap.allocateImpl(63 << 10, &resource);
    EXPECT_EQ(resource->resourceSize(), 256u << 10);
    EXPECT_EQ(heap.chunkCount(), 3u);
    for (const auto& allocation : {first, second, large}) heap.deallocateImpl(allocation);
    heap.shrink();
    // The small chunk and the large one are empty and go. The one that holds `next` stays.
    EXPECT_EQ(heap.chunkCount(), 1u);
    heap.deallocateImpl(next);

    const auto code = impl.heaps->code.allocateImpl(100);
    // Code differs from generic memory: it starts on multiples of 64 and must lie in the first 4
    // GiB.
    EXPECT_EQ(code.gpuAddress % 64, 0u);
    EXPECT_LT(code.gpuAddress, 1ull << 32);
    impl.heaps->code.deallocateImpl(code);
}

TEST_F(GPUMemory, BlocksComeBackZeroed) {
    // Blocks of 100 bytes, of which at most two are kept for later.
    PooledAllocator blocks(100, 2);
    auto first = blocks.take();
    const auto* place = first.get();
    first[99] = std::byte{7};
    blocks.giveBack(std::move(first));
    auto again = blocks.take();
    EXPECT_EQ(again.get(), place);
    // The last byte was written before the block came back, so the whole block must have been
    // cleared.
    EXPECT_EQ(again[99], std::byte{0});
    for (auto* const block : {&first, &again}) *block = blocks.take();
    blocks.giveBack(blocks.take());
    // One block is kept already, so only the first of these two finds room.
    for (auto* const block : {&first, &again}) blocks.giveBack(std::move(*block));
    EXPECT_EQ(blocks.keptBlocks(), 2u);
    blocks.shrink(0.5f);
    EXPECT_EQ(blocks.keptBlocks(), 1u);
}

TEST_F(GPUMemory, BuffersLieWhereTheirInitializerSays) {
    const auto buffer = [&](std::uint64_t length, std::uint64_t options = 0,
                            const ZarnPinnedGPULocation* location = nullptr) {
        auto made = make<ZarnBuffer>();
        return made->initWithDevice(device.get(), length, 1, 0, options, false, {}, location)
                   ? made
                   : nullptr;
    };
    const auto small = buffer(300), page = buffer(platform::pageSize);
    // 300 bytes come out of a larger parent. A whole page gets memory of its own and has no
    // parent.
    EXPECT_NE(small->parentGPUAddress(), 0u);
    EXPECT_EQ(page->parentGPUAddress(), 0u);
    EXPECT_EQ(small->_res.gpuAddress, small->gpuAddress());
    // The low bits hold the length as it was asked for, not rounded up.
    EXPECT_EQ(small->_res.lengthWord.raw(), 1ull << 61 | 300);
    // Rounding this length up would overflow, so it must fail before that.
    EXPECT_FALSE(buffer(~0ull));

    const auto parent = small->parentGPUAddress(), size = small->parentGPUSize();
    const ZarnPinnedGPULocation inside{parent + 65536, parent, size},
        before{parent - 16, parent, size}, beyond{parent + size - 99, parent, size};
    EXPECT_EQ(buffer(100, 0, &inside)->gpuAddress(), parent + 65536);
    EXPECT_FALSE(buffer(100, 0, &before));
    EXPECT_FALSE(buffer(100, 0, &beyond));
    // Private storage still has a CPU address.
    EXPECT_FALSE(buffer(100, TLQResourceOptionsStorageModePrivate)->_res.cpuAddress == 0);
}

}  // namespace
}  // namespace Zarn
