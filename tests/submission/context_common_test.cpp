/// Whole records, as the kernel gets them.
#include "driver/submission/context_common.h"

#include <gtest/gtest.h>

#include "driver/hardware/compute_words.h"
#include "driver/resources/resource_group.h"
#include "driver/submission/command_buffer.h"
#include "driver/submission/resource_group_usage.h"
#include "driver/submission/spill_info.h"
#include "platform/gpu/read.h"
#include "platform/gpu/walker.h"
#include "tests/device/new_device.h"

namespace Zarn {
namespace {

// Pools not named here keep a zeroed configuration. The result is a function-local static, built
// on the first call, so the reference outlives each fixture that passes it to its context.
const DataBufferConfigurations& pools() {
    static const auto result = [] {
        DataBufferConfigurations pools{};
        for (const auto pool : {poolRecords, poolPrograms, poolArguments}) pools[pool].usage = 1;
        pools[poolComputeStream] = {8192, 512, 16, 1};
        return pools;
    }();
    return result;
}

class ContextCommonTest : public testing::Test {
protected:
    // Members are built before this body runs, so `context` was made from a `state` without an
    // owner or group usage. Both are filled in here, before a test can open its first record.
    ContextCommonTest() {
        state.owner = state.commandBuffer = buffer.get();
        state.groupUsage = &groups;
    }

    /// A compute record with `work` in it.
    template <class Work>
    void encode(const char* label, Work&& work) {
        auto& body = context.record.newCommand<ZarnComputeCommandRec>(CommandType::compute);
        constexpr auto none = CounterSample::none;
        body.counterSample = {none, none, none};
        context.contextSwitcher.setupComputeCommand(body, context.buffers);
        // Reserving uses nothing up: it makes sure that 4 bytes fit and gives the address at which
        // the stream goes on, which is where `work` starts to write.
        body.controlStream = context.buffers.reserveStream(poolComputeStream, 4).gpu;
        work();
        // Asked for after `work` but before ComputeEnd is written, so this is the address of the
        // end word itself. It cannot be derived from controlStream, as `work` may have filled that
        // block and gone on in another.
        body.streamEnd = context.buffers.reserveStream(poolComputeStream, 4).gpu;
        context.buffers.writeStream(poolComputeStream, ComputeEnd{});
        SpillInfoGen2().encode(body.spill, 0);
        context.record.endCommand(label);
    }
    platform::gpu::WalkResult walk() { return platform::gpu::walk(storage.submission({}), true); }
    // `index` counts segments, not commands: the result is the first record of that segment, found
    // behind its KernelCommandHeader.
    const ZarnStreamHardwareCommandRec& record(std::size_t index) const {
        return *reinterpret_cast<const ZarnStreamHardwareCommandRec*>(
            storage.kernelCommands.data() + storage.segments[index].start +
            sizeof(KernelCommandHeader));
    }

    // The order of these members matters. Each is made from ones above it, and destruction runs
    // the other way, so `context` goes while the storage and its buffer still exist.
    const Ref<ZarnFenworDevice> device = newDevice();
    const Ref<GantrelTellanCommandQueue> queue = device->newCommandQueue();
    const Ref<GantrelTellanCommandBuffer> buffer = queue->commandBuffer();
    GantrelTellanCommandBufferStorage& storage = *buffer->commandBufferStorage();
    CommandBuffer state;
    ResourceGroupUsage groups;
    ContextCommon context{*device->impl(), state, storage, pools(), 0};
};

TEST_F(ContextCommonTest, RecordsWalkClean) {
    encode("first", [&] {
        // Past the end of several blocks.
        for (int i = 0; i < 20000; ++i) {
            context.buffers.writeStream(poolComputeStream, synchronise::barrier);
            context.buffers.allocate(poolRecords, 16, 8);
            context.buffers.allocate(poolPrograms, 64, 64);
        }
        // Two waits and the one update below make three fences in one block, hence the 24 bytes
        // expected further down.
        for (const std::uint16_t fence : {3, 1025}) context.fences.waits[0].insertFence(fence);
        context.fences.updates[0].insertFence(7);
        context.barriers.addFrontFacingBarrier(TLQ4StagesBlit, TLQ4StagesDispatch, 0);
    });
    // The label is longer than a record can hold. The test expects 127 characters to remain,
    // followed by the zero that lets it be read back as a string.
    encode(std::string(200, 'x').c_str(), [] {});

    const auto result = walk();
    EXPECT_EQ(result.faults, std::vector<std::string>{});
    EXPECT_NE(result.text.find("first"), std::string::npos);
    EXPECT_EQ(record(0).flags, ZarnStreamHardwareCommandRec::firstCommand);
    EXPECT_EQ(record(0).fenceBlockSize, 24u);
    EXPECT_EQ(record(0).frontFacingAfterStages, std::uint32_t(WorkStage::blit));
    EXPECT_EQ(record(1).flags, 0u);
    EXPECT_EQ(std::string(record(1).label), std::string(127, 'x'));
    EXPECT_EQ(record(1).groupListBytes, 0u);
}

/// The kernel passes over a record, but not over what the encoder's next one has to wait for. The
/// same fences hold for all records of an encoder.
TEST_F(ContextCommonTest, OrderOutlivesRecords) {
    context.fences.waits[0].insertFence(3);
    context.fences.updates[0].insertFence(4);
    context.barriers.addBackFacingBarrier(TLQ4StagesBlit, TLQ4StagesDispatch, 0);
    // The skipped record leaves the barrier pending, so `any()` is true after the first pass. The
    // second record takes the barrier with it, so `any()` is then false. Passing false to
    // endCommand says that more records of the encoder follow.
    for (const bool isSkipped : {true, false}) {
        context.record.newCommand<ZarnComputeCommandRec>(CommandType::compute);
        if (isSkipped) context.record.skip();
        context.record.endCommand("not the last", false);
        EXPECT_EQ(context.barriers.backFacing.any(), isSkipped);
    }
    encode("last", [] {});
    // Gives the numbers of fences waited for and updated, not their indices.
    const auto fencesOf = [&](std::size_t index) {
        const auto block =
            platform::gpu::read<FenceBlock>(storage.sideband.base + record(index).fenceBlockOffset);
        return std::pair(block.waits[0], block.updates[0]);
    };
    // Record 1 is not the encoder's last, so it waits for the fence but does not update one yet.
    // Record 2 is the last: it waits again, and updates.
    EXPECT_EQ(fencesOf(1), std::pair(1u, 0u));
    EXPECT_EQ(fencesOf(2), std::pair(1u, 1u));
}

TEST_F(ContextCommonTest, WritesAndGroupsAreAppended) {
    const auto target = device->newBufferWithLength(1 << 16, 0);
    const auto between = device->newBufferWithLength(1 << 16, 0);  // neighbours count as one
    const auto other = device->newBufferWithLength(3 << 16, 0);
    encode("passive", [&] {
        context.useResourceCommon(*target, 2, 2);
        context.useResourceCommon(*other, 1, 1);
    });
    // `target` is written (2) and `other` only read (1), so a single range is listed, and with no
    // group set there is no group number beside it.
    EXPECT_EQ(record(0).groupListBytes, sizeof(WriteRange));

    GantrelTellanResource* const members[] = {target.get(), other.get()};
    const auto group = device->newResourceGroupFromResources(members, 2);
    ASSERT_TRUE(group);
    const auto number = static_cast<ZarnFenworFamilyResourceGroup&>(*group).identifier();
    groups.setResourceGroup(std::uint8_t(number), true);
    encode("active", [&] {
        context.useResourceCommon(*target, 2, 2);
        context.useBoundResource(*other, ResourceGroupBindingType::computeBuffers, 3, 2);
    });
    // The size leaves out the ResourceGroupTail head. It counts 2 bytes for the one group number
    // and the two ranges, as both buffers are now written.
    EXPECT_EQ(record(1).groupListBytes, 2 + 2 * sizeof(WriteRange));
    // The tail follows the body, whose size differs by command type, so its place comes from
    // bodySize.
    const auto* tail = reinterpret_cast<const std::uint8_t*>(&record(1)) +
                       sizeof(ZarnStreamHardwareCommandRec) + record(1).bodySize;
    ResourceGroupTail head;
    std::memcpy(&head, tail, sizeof head);
    EXPECT_EQ(head.groupCount, 1u);
    EXPECT_EQ(head.writeRangeCount, 2u);
    EXPECT_FALSE(head.passiveWrites);
    std::uint32_t shares = 0;
    for (std::size_t i = 0; i < 2; ++i) {
        WriteRange range;
        // The 2 steps over the group number between head and ranges. The range is copied out,
        // since nothing aligns it at that place.
        std::memcpy(&range, tail + sizeof head + 2 + i * sizeof range, sizeof range);
        EXPECT_EQ(range.group, number);
        shares += range.percent;
    }
    // The buffers are 1 << 16 and 3 << 16 bytes long. Only the sum is checked, so rounding may not
    // lose or add a percent.
    EXPECT_EQ(shares, 100u);
    EXPECT_EQ(walk().faults, std::vector<std::string>{});
}

TEST(ResourceGroupUsage, KeepsTheLargestWritesWhenThereAreNoGroups) {
    ResourceGroupUsage usage;
    std::vector<GantrelResourceWords> resources(17);
    for (std::uint32_t i = 0; i < resources.size(); ++i) {
        auto& resource = resources[i];
        // The resources start 1 MiB apart and the longest has 17 * 128 = 2176 bytes, so no two
        // touch and none can be joined into a common range.
        resource.gpuAddress = (i + 1) << 20;
        resource.info.resourceID = i + 1;
        resource.lengthWord.set<GantrelResourceLength::Length>((i + 1) * 128)
            .set<GantrelResourceLength::Kind>(GantrelResourceKindBuffer);
        usage.setAndBindResource(resource, 1);  // only read
        usage.setAndBindResource(resource, 2);
    }
    const auto summary = usage.getUsedResourceGroupsAndWriteRanges();
    EXPECT_EQ(summary.ranges.size(), 16u);
    // Seventeen writes compete for 16 ranges. Resource 1, with 128 bytes the shortest, is the one
    // to be dropped.
    EXPECT_TRUE(std::none_of(summary.ranges.begin(), summary.ranges.end(),
                             [](const WriteRange& range) { return range.resource == 1; }));
    usage.reset();
    EXPECT_FALSE(usage.getUsedResourceGroupsAndWriteRanges().any());
}

}  // namespace
}  // namespace Zarn
