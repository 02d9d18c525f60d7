/*
 * Checks the memory that command buffers are recorded into: the list of resources they use, the
 * growing kernel command buffer with its segments, and the blocks for records and streams.
 * Storages that share a shelf leave their blocks there when they are destroyed, and later storages
 * take them up again, so several tests create and drop storages in turn and look at what the next
 * one receives.
 */
#include "platform/gantrel/command_storage.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <set>

#include "tests/platform/hand_written.h"
#include "tests/support/forked_process.h"
#include "tests/support/small_lists.h"

namespace platform {
namespace {

using List = GantrelResourceList;

TEST(ResourceList, HoldsEachResourceOnceWithAllItsUsages) {
    List list;
    // Gives index 0 although nothing is entered, the same index that the first real resource gets;
    // the result alone does not tell whether there is an entry.
    EXPECT_EQ(list.add(0, 1), 0u);  // an unbound resource
    EXPECT_TRUE(list.entries().empty());
    // The second pass must find each resource at its old index and only add to its usage: 1 | 2 =
    // 3.
    for (const std::uint32_t usage : {1, 2}) {
        for (std::uint32_t resource = 1; resource <= 1000; ++resource) {
            ASSERT_EQ(list.add(resource * 64, usage), resource - 1);
        }
    }
    EXPECT_EQ(list.entries().size(), 1000u);
    EXPECT_EQ(list.entries()[999].usage, 3u);
    list.clear();
    EXPECT_FALSE(list.holds(64));
    // Resource 128 had index 1 before. Getting 0 now shows that clear() also forgot where things
    // were.
    EXPECT_EQ(list.add(128, 1), 0u);
}

// Lists hold three entries while small lives. The union of {1, 2} and {2, 3, 4} needs four, so
// GantrelResourceListMergeLists changes nothing, not even the usage of 2. GantrelResourceListMerge
// takes what fits, which is 3, and marks the list as having refused 4.
TEST(ResourceList, RefusesWhatHasNoRoomAndMergesAllOrNothing) {
    const Zarn::SmallLists small(3);
    List head, other;
    for (const auto resource : {1, 2}) head.add(resource, 1);
    for (const auto resource : {2, 3, 4}) other.add(resource, 2);
    EXPECT_FALSE(GantrelResourceListMergeLists(&head, &other));
    EXPECT_EQ(head.entries().size(), 2u);
    EXPECT_EQ(head.entries()[1].usage, 1u);

    GantrelResourceListMerge(&head, &other);
    EXPECT_EQ(head.room(), 0u);
    EXPECT_TRUE(head.refused());
    EXPECT_EQ(head.add(4, 1), List::noIndex);
    EXPECT_EQ(head.add(3, 4), 2u);  // what is there needs no room
    head.clear();
    EXPECT_FALSE(head.refused());
}

TEST(CommandStorage, AnOpenRecordMovesInOnePiece) {
    const auto device = plainDevice();
    const auto storage = make<GantrelTellanCommandBufferStorage>(device->hwResourcePools(), false);
    auto* const kernel = storage.get();
    for (int i = 0; i < 3; ++i) {
        constexpr std::uint64_t size = 12000;
        GantrelTellanCommandBufferStorageGrowKernelCommandBuffer(kernel, size);
        auto* record = kernel->kernelCommandPosition;
        GantrelTellanCommandBufferStorageBeginSegment(kernel, record);
        std::memset(record, 'a' + i, size);
        kernel->kernelCommandPosition += size;

        GantrelTellanCommandBufferStorageGrowKernelCommandBuffer(kernel, 100000 << i);
        // Growth with an open segment may move the memory, so the record is found again by
        // counting back from the new position. Its 12000 bytes must lie there unbroken.
        record = kernel->kernelCommandPosition - size;
        EXPECT_EQ(std::string(record, record + size), std::string(size, char('a' + i)));
        EXPECT_GE(kernel->kernelCommandEnd - kernel->kernelCommandPosition, 100000 << i);
        EXPECT_EQ(*kernel->kernelCommandPosition, 0);
        GantrelTellanCommandBufferStorageEndSegment(kernel);
        // Starts are offsets and not addresses, here 0, 12000 and 24000, so they survive each
        // move.
        EXPECT_EQ(kernel->segments.back().start, i * size);
        EXPECT_EQ(kernel->segments.back().size, size);
    }
    EXPECT_EQ(kernel->encoderCount, 3u);
}

TEST(CommandStorage, BlocksAreZeroAgain) {
    const auto device = plainDevice();
    const auto shelf = make<GantrelStorageShelf>();
    for (const bool isEnded : {true, false, true}) {
        const auto storage =
            make<GantrelTellanCommandBufferStorage>(device->hwResourcePools(), false, shelf);
        auto& block = storage->blocks[Zarn::poolRecords];
        for (const int used : {100, 3000, 20}) {
            GantrelTellanCommandBufferStorageAllocResourceAtIndex(storage.get(), Zarn::poolRecords);
            EXPECT_EQ(std::count(block.cpuBase, block.cpuEnd, 0), block.cpuEnd - block.cpuBase);
            // Writing and advancing position go together here, as position tells how much of the
            // block was used.
            std::fill_n(block.position, used, 1);
            block.position += used;
        }
        if (isEnded) continue;
        // A storage dropped with an open segment may have been written beyond position. The whole
        // block is filled without moving position, and the third round must still get zeros.
        storage->segmentOpen = true;
        std::fill(block.cpuBase, block.cpuEnd, 1);
    }
}

TEST(CommandStorage, BlocksOfAChildDoNotShowWhatItsParentWrites) {
    SKIP_WHERE_CHILDREN_MAY_HANG();
    const auto device = plainDevice();
    const auto shelf = make<GantrelStorageShelf>();
    const auto newBlock = [&] {
        auto storage =
            make<GantrelTellanCommandBufferStorage>(device->hwResourcePools(), false, shelf);
        GantrelTellanCommandBufferStorageAllocResourceAtIndex(storage.get(), Zarn::poolRecords);
        return storage;
    };
    // The storage is dropped at once, which puts its block on the shelf before the fork; parent
    // and child then both take from their copy of the shelf.
    newBlock();
    int hasWritten[2];
    ASSERT_EQ(pipe(hasWritten), 0);
    char word = 0;
    const auto child = fork();
    if (child == 0) {
        // Blocks until the parent has filled its block, so the child looks only after the write it
        // must not see. Exit code 2 marks a failed pipe, 1 a byte that is not zero.
        if (read(hasWritten[0], &word, 1) != 1) _exit(2);
        const auto storage = newBlock();
        const auto& block = storage->blocks[Zarn::poolRecords];
        // _exit leaves without the parent's exit handlers and buffered output, which the child has
        // inherited.
        _exit(std::any_of(block.cpuBase, block.cpuEnd, [](auto byte) { return byte != 0; }));
    }
    const auto storage = newBlock();
    const auto& block = storage->blocks[Zarn::poolRecords];
    std::fill(block.cpuBase, block.cpuEnd, 1);
    EXPECT_EQ(write(hasWritten[1], &word, 1), 1);
    EXPECT_EQ(statusOf(child), 0);
    for (const int end : hasWritten) close(end);
}

TEST(CommandStorage, SmallOnesDoNotHoldWhatALargeOneLeft) {
    const auto device = plainDevice();
    const auto shelf = make<GantrelStorageShelf>();
    std::set<std::uint64_t> sizes;
    // The large storage is the first, second or third to be returned. The shelf must hold the same
    // number of bytes after each round, so the order of return may not matter.
    for (const int large : {0, 1, 2}) {
        Ref<GantrelTellanCommandBufferStorage> storages[3];
        for (int i = 0; i < 3; ++i) {
            storages[i] =
                make<GantrelTellanCommandBufferStorage>(device->hwResourcePools(), false, shelf);
            // From the second round on, a storage grown for 4 MiB has been returned before; a new
            // one must still start with 1 MiB at most.
            EXPECT_LE(storages[i]->kernelCommands.size(), 1u << 20);
            GantrelTellanCommandBufferStorageGrowKernelCommandBuffer(storages[i].get(),
                                                                     i == large ? 4 << 20 : 1000);
            for (int block = 0; block < (i == large ? 10 : 1); ++block) {
                GantrelTellanCommandBufferStorageAllocResourceAtIndex(storages[i].get(),
                                                                      Zarn::poolComputeStream);
            }
        }
        for (auto& storage : storages) storage = nullptr;
        sizes.insert(shelf->blockBytes());
    }
    EXPECT_EQ(sizes.size(), 1u);
}

}  // namespace
}  // namespace platform
