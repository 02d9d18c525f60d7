/*
 * Checks the pieces from which a command's data is put together: pool memory, fence lists and
 * barrier stages. The allocator tests open a segment in a fresh storage, begin a command and
 * compare the spans they get with the storage's current block for that pool. Reserving only makes
 * room, while advancing moves the position, which the storage carries from one command to the
 * next. The fence and barrier tests encode into a record, then check both what was written and
 * what stays pending for the next record.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "driver/submission/barrier_tracker.h"
#include "driver/submission/data_buffers.h"
#include "driver/submission/fence_list.h"
#include "tests/platform/hand_written.h"

namespace Zarn {
namespace {

/// A storage with an open record, as encoders find it.
struct OpenRecord {
    // The command buffer grows before its position is read, so the segment begins at a position in
    // the grown memory.
    OpenRecord() {
        GantrelTellanCommandBufferStorageGrowKernelCommandBuffer(storage.get(), 8);
        GantrelTellanCommandBufferStorageBeginSegment(storage.get(),
                                                      storage->kernelCommandPosition);
    }
    // Declared before the storage, which is made from this device's resource pools and is
    // destroyed before it.
    const Ref<GantrelTellanDevice> device = platform::plainDevice();
    const Ref<GantrelTellanCommandBufferStorage> storage =
        platform::make<GantrelTellanCommandBufferStorage>(device->hwResourcePools(), false);
};

// A pool that is not set here keeps usage 0 and gets no block, which the first test checks with
// poolScissors.
DataBufferConfigurations configurations() {
    DataBufferConfigurations result{};
    for (const auto pool : {poolRecords, poolDepthBias, poolArguments, poolRecordedLaunches}) {
        result[pool].usage = 1;
    }
    result[poolComputeStream] = {8192, 512, 4, 1};
    result[poolSubstreamStream] = {8192, 512, 4, 1};
    return result;
}

template <class T>
T read(const std::uint8_t* place) {
    // Copying the bytes allows a `place` that is not aligned for T, as happens with 64-bit values
    // in a stream of 32-bit words.
    T value;
    std::memcpy(&value, place, sizeof value);
    return value;
}

// ---- Data buffers

TEST(DataBuffers, CommandsFillBlocksOneAfterTheOther) {
    OpenRecord open;
    const auto pools = configurations();
    // Both allocators work on one storage. The second goes on where the first stopped, so the
    // first command has to end before the second begins.
    DataBufferAllocator first(pools, *open.storage, 0), second(pools, *open.storage, 0);
    first.beginCommand();
    const auto room = first.reserve(poolRecords, 100);
    // Only 60 of the 100 reserved bytes are used. The other 40 go to the next command, which
    // therefore starts at room.gpu + 60.
    first.advance(poolRecords, 60);
    first.endCommand();
    second.beginCommand();
    EXPECT_EQ(second.reserve(poolRecords, 1).gpu, room.gpu + 60);

    // What is not used, or not yet, has no block.
    EXPECT_EQ(open.storage->blocks[poolScissors].resource, nullptr);
    EXPECT_EQ(open.storage->blocks[poolArguments].resource, nullptr);

    const auto aligned = second.allocate(poolArguments, 10, 128);
    EXPECT_EQ(aligned.gpu % 128, 0u);
    const auto& block = open.storage->blocks[poolArguments];
    EXPECT_TRUE(open.storage->resourceList->holds(block.resource->resourceID()));

    // What the GPU saves lies behind all that is written, as nobody clears it.
    for (int saved = 0; saved < 2; ++saved) {
        // Save areas are cut from the back of the block, and cpuEnd drops to the start of the
        // newest one. After the second pass two areas of 1000 bytes lie between that start and the
        // end of the resource.
        const auto area = second.allocateSaveArea(poolArguments, 1000, 128);
        EXPECT_EQ(area % 128, 0u);
        EXPECT_EQ(area, block.gpuBase + std::uint64_t(block.cpuEnd - block.cpuBase));
        EXPECT_LE(area + 1000 * (1 + saved), block.gpuBase + block.resource->resourceSize());
    }
    // The save areas have not moved the front: it is still right behind the 10 bytes allocated
    // above.
    EXPECT_EQ(second.reserve(poolArguments, 1).gpu, aligned.gpu + 10);
}

TEST(DataBuffers, CoreModesHavePoolsOfTheirOwn) {
    OpenRecord open;
    const auto pools = configurations();
    DataBufferAllocator buffers(pools, *open.storage, 3);
    buffers.beginCommand();
    // The caller names the plain pool and the allocator's mode 3 picks the block. Only the plain
    // pool is configured, so its configuration serves the mode's pool too.
    buffers.allocate(poolArguments, 16, 4);
    EXPECT_EQ(open.storage->blocks[poolArguments].resource, nullptr);
    EXPECT_NE(open.storage->blocks[poolArgumentsMode3].resource, nullptr);
}

TEST(DataBuffers, AFullStreamLinksToTheNextBlock) {
    OpenRecord open;
    const auto pools = configurations();
    DataBufferAllocator buffers(pools, *open.storage, 0);
    buffers.beginCommand();
    const struct {
        eZarnDataBufferPools pool;
        DataBufferAllocator::StreamLink link;
    } cases[] = {{poolComputeStream, {}},
                 {poolComputeStream, {.withPointer = true}},
                 {poolSubstreamStream, {.substream = 2}}};
    for (const auto& [pool, link] : cases) {
        // Gives the pool its first block, so that the loop below has one to compare with.
        buffers.reserveStream(pool, 64, link);
        const auto* const block = open.storage->blocks[pool].resource;
        std::uint8_t* end;
        DataBufferSpan room;
        do {
            // Reserving 0 bytes gives the current position without moving on. When the next call
            // changes blocks, `end` is thus the place in the old block where the link was written,
            // and `room` lies in the new one.
            end = buffers.reserveStream(pool, 0).cpu;
            room = buffers.reserveStream(pool, 64, link);
            buffers.advance(pool, 64);
        } while (open.storage->blocks[pool].resource == block);
        EXPECT_NE(open.storage->blocks[pool].resource->resourceID(), 0u) << "only the CPU has it";
        const bool inSubstream = link.substream != DataBufferAllocator::StreamLink::noSubstream;
        // In a substream one more word stands before the link in the old block and another at the
        // start of the new one. The link leads to the latter, 4 bytes before `room`, so both
        // places are shifted before the common checks.
        if (inSubstream) {
            EXPECT_EQ(read<std::uint32_t>(end), 0xA0000000u);
            EXPECT_EQ(read<std::uint32_t>(room.cpu - 4), 0xA0000003u);
            end += 4;
            room = {room.cpu - 4, room.gpu - 4};
        }
        EXPECT_TRUE(ComputeLink::matches(read<std::uint32_t>(end)));
        EXPECT_EQ(streamAddress(read<std::uint32_t>(end), read<std::uint32_t>(end + 4)), room.gpu);
        if (link.withPointer) {
            // The link itself takes two words, so the 64-bit CPU address of its target follows at
            // byte 8.
            EXPECT_EQ(read<std::uint64_t>(end + 8), reinterpret_cast<std::uintptr_t>(room.cpu));
        }
    }
}

TEST(DataBuffers, TablesMoveWhole) {
    OpenRecord open;
    const auto pools = configurations();
    DataBufferAllocator buffers(pools, *open.storage, 0);
    buffers.beginCommand();
    buffers.getBasePointer(poolDepthBias);
    std::uint32_t count = 0;
    const auto* const before = open.storage->blocks[poolDepthBias].resource;
    // Stops once the table has moved to another block. The limit of 6000 entries, 24,000 bytes,
    // keeps the test finite should that not happen.
    while (open.storage->blocks[poolDepthBias].resource == before && count < 6000) {
        // Growing comes before reserving, as it may move the table: a place reserved earlier could
        // lie in the old block.
        buffers.growTable(poolDepthBias, sizeof count);
        std::memcpy(buffers.reserve(poolDepthBias, sizeof count).cpu, &count, sizeof count);
        buffers.advance(poolDepthBias, sizeof count);
        ++count;
    }
    // Fetched again because the table has moved. Entry 0 was written to the old block, so finding
    // it here shows that the older entries came along.
    const auto* table = buffers.getBasePointer(poolDepthBias);
    for (std::uint32_t i = 0; i < count; ++i) ASSERT_EQ(read<std::uint32_t>(table + 4 * i), i);
}

TEST(DataBuffers, RecordedLaunchesGrowWithoutLimitInCPUMemory) {
    OpenRecord open;
    const auto pools = configurations();
    DataBufferAllocator buffers(pools, *open.storage, 0);
    buffers.beginCommand();
    for (std::uint32_t i = 0; i < 20000; ++i) {
        const auto room = buffers.reserve(poolRecordedLaunches, 16);
        // The GPU address of this pool is just the lower 32 bits of the CPU address.
        ASSERT_EQ(room.gpu, std::uint32_t(reinterpret_cast<std::uintptr_t>(room.cpu)));
        std::memcpy(room.cpu, &i, sizeof i);
        buffers.advance(poolRecordedLaunches, 16);
    }
    // Taken after the last growth. The 20000 launches of 16 bytes must lie in one piece before it,
    // so the first is found 320,000 bytes back.
    const auto end = buffers.reserve(poolRecordedLaunches, 0).cpu;
    EXPECT_EQ(read<std::uint32_t>(end - 20000 * 16), 0u);
    EXPECT_EQ(read<std::uint32_t>(end - 16), 19999u);
}

// ---- Fences and barriers

TEST(FenceList, IsASortedSet) {
    FenceList list, other;
    // The repeated 1025 counts once, and so does the 3 that both lists hold: 2 + 3 - 1 = 4 fences
    // after merging.
    for (const std::uint16_t index : {1025, 3, 1025}) list.insertFence(index);
    for (const std::uint16_t index : {40000, 65535, 3}) other.insertFence(index);
    list.merge(other);
    ASSERT_EQ(list.count(), 4u);
    std::uint16_t indices[4];
    EXPECT_EQ(list.copyFences(indices), indices + 4);
    const std::uint16_t expected[] = {3, 1025, 40000, 65535};
    EXPECT_TRUE(std::equal(std::begin(indices), std::end(indices), expected));
}

TEST(FenceList, IsWrittenBesideTheRecord) {
    OpenRecord open;
    ZarnStreamHardwareCommandRec record{};
    RecordFences fences;
    // Without fences nothing is encoded, and false says so.
    EXPECT_FALSE(encodeFences(*open.storage, fences, record));
    for (const std::uint16_t index : {5, 6, 7}) fences.waits[0].insertFence(index);
    ASSERT_TRUE(encodeFences(*open.storage, fences, record));
    EXPECT_EQ(record.fenceBlockSize, 24u);
    const auto* block = open.storage->sideband.base + record.fenceBlockOffset;
    EXPECT_EQ(read<FenceBlock>(block).waits[0], 3u);
    // Indices of 2 bytes follow the FenceBlock, so the third one, 7, starts at byte 4 behind it.
    EXPECT_EQ(read<std::uint16_t>(block + sizeof(FenceBlock) + 4), 7);
    // Encoding empties the list, so the same waits are not written again unless they are inserted
    // anew.
    EXPECT_EQ(fences.waits[0].count(), 0u);

    const auto next = allocateSideband(*open.storage, 10, 8);
    EXPECT_EQ(next.offset % 8, 0u);
    // Only the start is aligned. The position ends right behind the 10 bytes, and the next
    // allocation has to align itself.
    EXPECT_EQ(open.storage->sideband.position, next.cpu + 10);
}

TEST(BarrierTracker, TranslatesStages) {
    constexpr std::uint64_t dispatch = 1 << 27;
    // All public stages together give the ten internal bits, 1023. Bits 5 to 25 (0x3FFFFE0) and
    // bit 59 have no internal stage and are dropped without an error.
    EXPECT_EQ(internalStages(0x7FFF'FFFF'FFFF'FFFF), 1023u);
    EXPECT_EQ(internalStages(dispatch), 1u);
    EXPECT_EQ(internalStages(0x3FFFFE0), 0u);
    EXPECT_EQ(internalStages(std::uint64_t(1) << 59), 0u);

    BarrierTracker tracker;
    EXPECT_FALSE(tracker.addBackFacingBarrier(1, dispatch, 1));
    EXPECT_TRUE(tracker.addBackFacingBarrier(2, dispatch, 2));
    // The same barrier again adds nothing, so the result is false.
    EXPECT_FALSE(tracker.addBackFacingBarrier(2, dispatch, 2));
    tracker.addFrontFacingBarrier(dispatch, 1, 0);
    ZarnStreamHardwareCommandRec record{}, next{};
    tracker.encode(record);
    // The two back-facing barriers are merged into one word: 24 is 8 | 16, a bit for each of their
    // stages.
    EXPECT_EQ(record.backFacingAfterStages, 24u);
    EXPECT_EQ(record.frontFacingBeforeStages, 9u);
    EXPECT_EQ(record.workKindA, 17u);
    // The first record used the back-facing barriers up, while the front-facing one holds for the
    // following record too. That is also why the last call below counts as new and returns true.
    tracker.encode(next);
    EXPECT_EQ(next.backFacingAfterStages, 0u);
    EXPECT_EQ(next.frontFacingBeforeStages, 9u);
    EXPECT_TRUE(tracker.addBackFacingBarrier(1, 1, 2));
}

}  // namespace
}  // namespace Zarn
