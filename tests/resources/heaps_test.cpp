/*
 * Checks memory that is handed out in parts: buffers within heaps, pages of sparse heaps, and the
 * entries of index pools whose arrays grow in sparse memory. The pool tests write entries on the
 * CPU, have the pending mappings carried out by a flush or a commit, and then look at the same GPU
 * addresses through the arena. Mappings are deferred, so an entry counts as visible to the GPU
 * only after one of these steps. Later tests repeat this with a second device, in a forked process
 * and on eight threads.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <thread>

#include "driver/hardware/sparse_pages.h"
#include "driver/resources/heap.h"
#include "driver/resources/mempool.h"
#include "driver/resources/resource_heap.h"
#include "driver/resources/sparse_heap.h"
#include "platform/gantrel/command_queue.h"
#include "platform/runtime/settings.h"
#include "tests/device/new_device.h"
#include "tests/support/forked_process.h"

namespace Zarn {
namespace {

using platform::make;

struct Heaps : testing::Test {
    const Ref<ZarnFenworDevice> device = newDevice();

    // The cast picks the class that the test expects for this type of heap. `pageSize` matters to
    // sparse heaps only.
    template <class Heap>
    Ref<Heap> heap(std::uint64_t type, std::uint64_t size, std::uint64_t pageSize = 0) {
        TLQHeapDescriptor descriptor;
        descriptor.type = type;
        descriptor.size = size;
        descriptor.sparsePageSize = pageSize;
        return platform::cast<Heap>(device->newHeapWithDescriptor(&descriptor));
    }
};

TEST_F(Heaps, BuffersLieWhereTheKindOfHeapAllows) {
    const auto automatic = heap<ZarnFenworFamilyHeap>(TLQHeapTypeAutomatic, 10000);
    // The size is rounded up from 10000 to 16384 bytes.
    EXPECT_EQ(automatic->size(), 16384u);
    const auto first = automatic->newBufferWithLength(100, 0);
    const auto second = automatic->newBufferWithLength(100, 0);
    // Buffers of 100 bytes lie 256 apart, yet each keeps the length that was asked for.
    EXPECT_EQ(second->gpuAddress(), first->gpuAddress() + 256);
    EXPECT_EQ(second->length(), 100u);
    // An automatic heap chooses the place itself and refuses an offset.
    EXPECT_FALSE(automatic->newBufferWithLength(100, 0, 512));
    // The heap is as large as this buffer, but the first two already occupy part of it.
    EXPECT_FALSE(automatic->newBufferWithLength(16384, 0));

    const auto placement = heap<ZarnFenworFamilyHeap>(TLQHeapTypePlacement, 65536);
    TLQBufferDescriptor descriptor;
    descriptor.length = 1000;
    // A placement heap is the opposite: without an offset it makes nothing.
    EXPECT_FALSE(placement->newBufferWithDescriptor(&descriptor));
    const auto placed = placement->newBufferWithDescriptor(&descriptor, 4096);
    EXPECT_EQ(placed->gpuAddress(), placement->_resource->gpuAddress() + 4096);
    // 65024 + 1000 is 66024, past the end at 65536.
    EXPECT_FALSE(placement->newBufferWithDescriptor(&descriptor, 65024));
    // 4096 is no multiple of this alignment. A value cut to 32 bits would be 0 and hide that.
    descriptor.alignment = 1ull << 32;
    EXPECT_FALSE(placement->newBufferWithDescriptor(&descriptor, 4096));
    EXPECT_FALSE(heap<ZarnFenworFamilyHeap>(TLQHeapTypeAutomatic, 0));
}

TEST_F(Heaps, SparseHeapsHandOutAlignedPages) {
    struct Case {
        // `capacity` is the smallest power of two above the number of pages: 16 pages give 32, 3
        // give 4 and 1 gives 2.
        std::uint64_t size, pageSize, pageBytes, pages, capacity;
    };
    for (const auto& [size, pageSize, pageBytes, pages, capacity] :
         {Case{1 << 20, TLQSparsePageSize64, 65536, 16, 32},
          Case{48 << 10, TLQSparsePageSize16, 16384, 3, 4},
          Case{1, TLQSparsePageSize256, 262144, 1, 2}}) {
        const auto sparse = heap<ZarnFenworFamilySparseHeap>(TLQHeapTypeSparse, size, pageSize);
        // The ring of free pages lies in GPU memory. The test reaches it by its address and takes
        // pages from it directly.
        auto& ring = *reinterpret_cast<FreePageRing*>(
            platform::gpu::arena().cpu(sparse->sparsePageQueueAddress(), 16384));
        EXPECT_EQ(ring.capacity, capacity);
        EXPECT_EQ(ring.freePages(), pages);
        EXPECT_EQ(sparse->usedSize(), 0u);
        EXPECT_EQ(sparse->currentAllocatedSize(), pages * pageBytes);

        const auto& memory = *sparse->sparsePagesResource();
        std::uint32_t page = 0, taken = 0;
        for (; ring.take(page); ++taken) {
            // Page numbers count units of 16384 bytes whatever the page size is, so pages of 65536
            // bytes have numbers that are multiples of 4.
            const auto address = page * 16384ull;
            EXPECT_EQ(address % pageBytes, 0u);
            EXPECT_GE(address, memory.gpuAddress());
            EXPECT_LE(address + pageBytes, memory.gpuAddress() + memory.length());
        }
        EXPECT_EQ(taken, pages);
        // Nobody told the heap about the pages taken above, so it must work out its used size from
        // the ring.
        EXPECT_EQ(sparse->usedSize(), sparse->size());
    }
}

// ---- Entries of index pools

using Words = std::array<std::uint64_t, 3>;

/// What the GPU finds at an index of an array.
template <class Entry>
Entry seenByGPU(std::uint64_t array, std::uint32_t index) {
    const auto* place = platform::gpu::arena().cpu(array + index * sizeof(Entry), sizeof(Entry));
    Entry entry{};
    // Where no memory is mapped there is no place to read, and the entry stays zero. Tests rely on
    // this to tell unmapped memory from written entries.
    if (place) std::memcpy(&entry, place, sizeof entry);
    return entry;
}

struct SparseEntries : Heaps {
    IndexPools& pools = *device->impl()->pools;
    Mempool& pool = pools.imageStates;
    std::vector<RangeAllocation> ranges;

    SparseEntries() { device->setupDeferred(); }

    // Differs for every index and is never all zero, so neither a neighbour's entry nor unmapped
    // memory can pass for it.
    static Words state(std::uint64_t index) { return {index, ~index, index * index}; }
    void allocate(std::uint32_t count) {
        ranges.push_back(pool.allocate(count));
        const auto index = ranges.back().index();
        // Index 0 stands for a failed allocation.
        ASSERT_NE(index, 0u);
        for (auto i = index; i < index + count; ++i) {
            pool.write(i, state(i), 0);
            // The pool has three arrays. Each gets a value of its own, shifted by the array's
            // number, so that arrays mixed up with one another would show.
            pool.write(i, state(i + 1), 1);
            pool.write(i, std::uint64_t(i + 2), 2);
        }
    }
    void expectAllAtTheirAddresses() {
        // Without this the newest entries might not be mapped yet when the loop looks at them.
        pools.memory->flushMappings();
        for (const auto& range : ranges) {
            for (auto i = range.index(); i < range.index() + range.count(); ++i) {
                ASSERT_EQ(seenByGPU<Words>(pool.gpuAddress(0), i), state(i));
                ASSERT_EQ(seenByGPU<Words>(pool.gpuAddress(1), i), state(i + 1));
                ASSERT_EQ(seenByGPU<std::uint64_t>(pool.gpuAddress(2), i), i + 2);
            }
        }
    }
};

TEST_F(SparseEntries, OlderEntriesAreRightAtTheirLastAddress) {
    // Entry 0 belongs to nobody, but it has contents of its own that the GPU must find, too.
    EXPECT_NE(pool.read<Words>(0), Words{});
    const auto before = pool.gpuAddress();
    for (int i = 0; i < 1000; ++i) allocate(1);
    expectAllAtTheirAddresses();

    // Into the second tile, then a run that needs a heap of its own.
    allocate(40000);
    // Twenty tiles in one run.
    allocate(20 * 32768);
    expectAllAtTheirAddresses();
    // Growth maps more memory behind the array and never moves it, so addresses given out earlier
    // remain good.
    EXPECT_EQ(pool.gpuAddress(), before);
    EXPECT_EQ(seenByGPU<Words>(before, 0), pool.read<Words>(0));
    // The first index past the capacity has no memory yet.
    EXPECT_EQ(seenByGPU<Words>(before, pool.capacity()), Words{});
    const auto buffer = platform::gpu::arena().find(before);
    EXPECT_TRUE(device->impl()->heaps->resident->_groupRef.group->holds(buffer->resourceID));
}

/// Whoever makes objects goes on at once.
TEST_F(SparseEntries, OnlyCommitsWaitForTheirMemory) {
    constexpr std::uint32_t tileEntries = 32768;
    const auto& memory = *pools.memory;
    const auto expectWaitForCommit = [&](std::uint32_t index) {
        pool.write(index, state(index));
        // Writing neither waits nor maps. The commit of an empty command buffer is enough to
        // finish the mapping.
        EXPECT_FALSE(memory.hasPassed(memory.lastMapping()));
        device->newCommandQueue()->commandBuffer()->commit();
        EXPECT_TRUE(memory.hasPassed(memory.lastMapping()));
        EXPECT_EQ(seenByGPU<Words>(pool.gpuAddress(), index), state(index));
    };
    allocate(1);
    expectWaitForCommit(1);
    allocate(tileEntries / 2);  // from here on, there is the next tile, too
    // Entries 1 to 16385 are in use. 32768 is the first entry of the second tile, which was
    // prepared before anybody took an index in it.
    expectWaitForCommit(tileEntries);
}

TEST_F(SparseEntries, ThePoolEndsAtItsSparseLimit) {
    // The limit is 2^27 entries, so the last index is 134217727. A run of 2^27 cannot fit either,
    // because index 0 is never handed out.
    EXPECT_FALSE(pool.allocate(1, 134217728));
    EXPECT_FALSE(pool.allocate(134217728));
    // Refused names leave nothing behind that a later allocation could get.
    for (int i = 0; i < 2; ++i) EXPECT_FALSE(pool.allocate(1, 134217729));
    allocate(1);
    expectAllAtTheirAddresses();
    // The refused requests must not have made the pool grow towards their indices.
    EXPECT_LT(pool.capacity(), 100000u);
}

TEST_F(SparseEntries, ASecondDeviceHasEntriesOfItsOwn) {
    allocate(10);
    {
        const auto other = newDevice();
        other->setupDeferred();
        auto& otherPools = *other->impl()->pools;
        const auto range = otherPools.imageStates.allocate();
        // Both devices use index 1 at the same time, each in an array of its own.
        EXPECT_EQ(range.index(), 1u);
        otherPools.imageStates.write(1, Words{7, 7, 7});
        otherPools.memory->flushMappings();
        EXPECT_EQ(seenByGPU<Words>(otherPools.imageStates.gpuAddress(), 1), (Words{7, 7, 7}));
        expectAllAtTheirAddresses();
    }
    // The end of the other device must not unmap anything here.
    expectAllAtTheirAddresses();
}

TEST_F(SparseEntries, KeepWhatForkedProcessesWriteDuringTheirFirstCommit) {
    SKIP_WHERE_CHILDREN_MAY_HANG();
    constexpr std::uint32_t count = 1000, first = 100000;  // in memory that is new to the GPU
    ranges.push_back(pool.allocate(count, first));
    const auto child = fork();
    if (child == 0) {
        // Ends the child if it hangs, so that the parent does not wait forever.
        alarm(60);
        std::atomic<bool> isCommitted{false};
        std::thread commits([&] {
            device->newCommandQueue()->commandBuffer()->commit();
            isCommitted = true;
        });
        bool isLost = false;
        // The first word changes with each round, so a page that falls back to an older copy
        // during the commit is noticed.
        for (Words words{1}; !isCommitted; ++words[0]) {
            for (auto i = first; i < first + count; ++i) pool.write(i, words);
            for (auto i = first; i < first + count; ++i) isLost |= pool.read<Words>(i) != words;
        }
        commits.join();
        // Leaves without running the test framework's or the parent's cleanup in the child. The
        // exit status carries the result.
        _exit(isLost);
    }
    EXPECT_EQ(statusOf(child), 0);
}

using SparseEntriesThreads = SparseEntries;

TEST_F(SparseEntriesThreads, CommitWhatOthersMake) {
    constexpr std::uint32_t threadCount = 8, tileEntries = 32768, tiles = 20;
    std::vector<std::thread> threads;
    for (std::uint32_t number = 0; number < threadCount; ++number) {
        threads.emplace_back([&, number] {
            const auto queue = device->newCommandQueue();
            for (std::uint32_t tile = 1; tile < tiles; ++tile) {
                // `named` is a different index for each thread in a tile that all of them reach at
                // about the same time. Whoever commits needs that tile mapped, even if another
                // thread began the mapping.
                const auto own = pool.allocate(),
                           named = pool.allocate(1, tile * tileEntries + number);
                for (const auto* range : {&own, &named}) {
                    pool.write(range->index(), state(range->index()));
                }
                const auto commands = queue->commandBuffer();
                commands->commit();
                for (const auto* range : {&own, &named}) {
                    EXPECT_EQ(seenByGPU<Words>(pool.gpuAddress(), range->index()),
                              state(range->index()));
                }
                // Only every fourth round waits for completion, as the entries must be visible
                // after the commit alone.
                if (tile % 4 == 0) commands->waitUntilCompleted();
            }
        });
    }
    for (auto& thread : threads) thread.join();
}

}  // namespace
}  // namespace Zarn
