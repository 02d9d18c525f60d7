/*
 * Makes buffers, heaps, textures and residency sets and checks their addresses, their identifiers
 * and what they refuse. Small buffers are pieces of a larger primary buffer, so several share one
 * resourceID while each has a globalID of its own. The residency sets of the test device pass what
 * a commit added and removed on to a resource group, which the tests then ask what it holds. A
 * resource is given back when its last Ref goes, so several tests assign nullptr at a chosen
 * moment.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <thread>

#include "platform/gantrel/device.h"
#include "tests/support/forked_process.h"

namespace {

using platform::make;

struct Device : GantrelTellanDevice {
    Device() { EXPECT_TRUE(initWithAcceleratorPort(1, 0)); }
    Ref<GantrelTellanResidencySet> allocResidencySet() override;

    // The allocation fills in heap, index and offset, and these say where in the primary buffer
    // the new one lies. Threads call this side by side, so its results stay in local variables.
    Ref<GantrelTellanBuffer> smallBuffer(std::uint64_t length, std::uint64_t options = 0) {
        std::uint16_t heap, index;
        std::uint64_t offset;
        auto primary = allocBufferSubDataWithLength(length, options, 256, heap, index, offset);
        auto buffer = make<GantrelTellanBuffer>();
        EXPECT_TRUE(
            buffer->initWithPrimaryBuffer(primary.get(), heap, index, offset, length, {}, 0));
        return buffer;
    }
};

/// Names each resource by its own identifier, as the driver's set does.
struct Set : GantrelTellanResidencySet {
    // What is added goes by its 32-bit resourceID, what is removed by its 64-bit globalID. An
    // answer of 0 from the group becomes true.
    bool _commitAddedAllocations(_TLQAllocation* const* added, std::uint64_t addedCount,
                                 _TLQAllocation* const* removed,
                                 std::uint64_t removedCount) override {
        std::vector<std::uint32_t> more;
        std::vector<std::uint64_t> fewer;
        for (std::uint64_t i = 0; i < addedCount; ++i)
            more.push_back(record(added[i]).info.resourceID);
        for (std::uint64_t i = 0; i < removedCount; ++i)
            fewer.push_back(record(removed[i]).globalID);
        return GantrelResourceGroupUpdateResources(_groupRef, more.size(), more.data(),
                                                   fewer.size(), fewer.data()) == 0;
    }
    // Every allocation put into the set has to be a GantrelTellanResource, because the result of
    // the cast is used at once.
    static const GantrelResourceRecord& record(_TLQAllocation* allocation) {
        return dynamic_cast<GantrelTellanResource*>(allocation)->_res;
    }
};

// This stands below Set because make needs the complete type.
Ref<GantrelTellanResidencySet> Device::allocResidencySet() { return make<Set>(); }

TEST(Resources, SmallBuffersShareAPrimaryBufferAndComeBackZeroed) {
    auto device = make<Device>();
    auto first = device->smallBuffer(100);
    auto second = device->smallBuffer(300);
    EXPECT_EQ(second->gpuAddress(), first->gpuAddress() + 256);
    EXPECT_EQ(second->_res.info.resourceID, first->_res.info.resourceID);
    EXPECT_NE(second->_res.globalID, first->_res.globalID);
    EXPECT_EQ(first->parentGPUAddress(), first->gpuAddress());
    EXPECT_EQ(first->parentGPUSize(), 1u << 20);

    const auto address = first->gpuAddress();
    std::fill_n(first->virtualAddress(), 100, 0xFF);
    // The old buffer has to go first. The next line alone would make the new one while the old one
    // still held its piece, and the address would not be the same.
    first = nullptr;
    first = device->smallBuffer(100);
    EXPECT_EQ(first->gpuAddress(), address);
    EXPECT_EQ(std::count(first->virtualAddress(), first->virtualAddress() + 100, 0), 100);
    EXPECT_NE(device->smallBuffer(100, TLQResourceOptionsStorageModePrivate)->_res.info.resourceID,
              second->_res.info.resourceID);
}

/// Traces that start late ask for all of them.
TEST(Resources, EachIsKnownUntilItIsReleased) {
    struct Buffer : GantrelTellanBuffer {
        Buffer() { announce(); }
    };
    std::vector<Ref<Buffer>> buffers(6);
    for (auto& buffer : buffers) buffer = make<Buffer>();
    for (const std::size_t released : {2, 0, 5, 4, 1}) {
        buffers[released] = nullptr;
        // The list is made anew in each pass, as its Refs would otherwise keep the next released
        // buffer alive.
        std::vector<Ref<GantrelTellanResource>> living;
        GantrelLivingResources::appendAllOf(nullptr, living);
        for (const auto& buffer : buffers) {
            // For a released one buffer is null, and the count then says that the list holds no
            // null.
            EXPECT_EQ(std::count(living.begin(), living.end(), buffer), buffer ? 1 : 0);
        }
    }
}

// A fork takes along just the calling thread, but also the state of locks that the eight others
// hold at that moment. Thirty children make it likely that some fork falls into the middle of an
// allocation.
TEST(Resources, ChildrenOfABusyProcessMakeSmallBuffers) {
    SKIP_WHERE_CHILDREN_MAY_HANG();
    const auto device = make<Device>();
    std::atomic<bool> done = false;
    std::vector<std::thread> users;
    for (int user = 0; user < 8; ++user) {
        users.emplace_back([&] {
            while (!done) device->smallBuffer(100)->setLabel("of the parent");
        });
    }
    for (int i = 0; i < 30; ++i) {
        const auto child = fork();
        if (child == 0) {
            // A child that hangs on such a lock is ended after 20 seconds.
            alarm(20);
            device->smallBuffer(100)->setLabel("of the child");
            device->_purgeDevice();  // looks at what all threads have
            // This skips exit handlers and static destructors, which are the parent's to run.
            _exit(0);
        }
        EXPECT_EQ(statusOf(child), 0);
    }
    done = true;
    for (auto& user : users) user.join();
}

TEST(Resources, APieceOfAParentIsTakenWhereItIsAskedFor) {
    auto device = make<Device>();
    auto neighbour = device->smallBuffer(100);
    std::uint16_t heap, index;
    // The offset goes in as the wanted place, while smallBuffer just takes what comes out. The
    // piece covers 4096 to 4607, so a second one at 4352 is refused.
    std::uint64_t offset = 4096;
    const auto parent = neighbour->parentGPUAddress();
    EXPECT_TRUE(device->allocBufferSubDataWithLength(512, 0, 256, heap, index, offset, parent, 0));
    offset = 4352;  // inside the piece just taken
    EXPECT_FALSE(device->allocBufferSubDataWithLength(256, 0, 256, heap, index, offset, parent, 0));
}

TEST(Resources, ABufferCanConsistOfPagesOfOthers) {
    const auto device = make<Device>();
    const auto page = platform::pageSize;
    Ref<GantrelTellanBuffer> sources[2];
    for (auto& source : sources) {
        source = make<GantrelTellanBuffer>();
        ASSERT_TRUE(source->initWithDevice(device.get(), nullptr, 2 * page, 0, 0, 0, {}, {}));
    }
    // The ranges are crossed: page 0 of the new buffer is the second page of sources[1], and page
    // 1 is the first of sources[0]. They add up to 2 pages, which is why 3 are refused below.
    const TLQ4BufferRange ranges[] = {{sources[1]->gpuAddress() + page, page},
                                      {sources[0]->gpuAddress(), page}};
    const auto buffer = make<GantrelTellanBuffer>();
    ASSERT_TRUE(buffer->initWithDevice(device.get(), ranges, 2, 2 * page, 0, 0, {}));
    static_cast<std::uint8_t*>(buffer->contents())[0] = 1;
    static_cast<std::uint8_t*>(buffer->contents())[page] = 2;
    EXPECT_EQ(static_cast<std::uint8_t*>(sources[1]->contents())[page], 1);
    EXPECT_EQ(static_cast<std::uint8_t*>(sources[0]->contents())[0], 2);
    EXPECT_FALSE(
        make<GantrelTellanBuffer>()->initWithDevice(device.get(), ranges, 2, 3 * page, 0, 0, {}));
}

TEST(Resources, HeapsRefuseWhatDoesNotFit) {
    auto device = make<Device>();
    auto heap = make<GantrelTellanHeap>();
    ASSERT_TRUE(heap->initWithDevice(
        device.get(), 65536, 0, GantrelResourceArgs::forHeap(65536, platform::pageSize), nullptr));
    std::uint64_t offset;
    // With an alignment of 256 the 1000 bytes take up 1024. The 64000 are 250 * 256 and end at
    // 65024, which leaves 512 of 65536.
    auto a = heap->newSubResourceWithLength(1000, 256, 0, offset);
    EXPECT_EQ(offset, 0u);
    auto b = heap->newSubResourceWithLength(64000, 256, 0, offset);
    EXPECT_EQ(offset, 1024u);
    const TLQReportCollector collector;
    for (int i = 0; i < 2; ++i) {  // whoever goes on until the heap is full is told once
        EXPECT_FALSE(heap->newSubResourceWithLength(1000, 256, 0, offset));
    }
    EXPECT_EQ(collector.reports(),
              std::vector<std::string>{"GantrelTellanHeap: There is no room for 1000 bytes: the "
                                       "longest free piece has 512"});
    EXPECT_FALSE(heap->requireType(TLQHeapTypePlacement));
    // This is the sum of what was asked for, 1000 + 64000, without the rounding. Giving b back
    // frees the heap from 1024 on, which is 64512 bytes.
    EXPECT_EQ(heap->usedSize(), 65000u);
    b = nullptr;
    EXPECT_EQ(heap->maxAvailableSizeWithAlignment(256), 64512u);

    auto buffer = make<GantrelTellanBuffer>();
    EXPECT_TRUE(buffer->initWithHeap(heap.get(), a.get(), 0, 1000, 0));
    EXPECT_EQ(buffer->gpuAddress(), heap->_resource->gpuAddress());
    EXPECT_FALSE(make<GantrelTellanBuffer>()->initWithHeap(heap.get(), a.get(), 0, 70000, 0));
}

// Both buffers lie in one primary buffer and have the same identifier, so the group may let go of
// it only when the second is removed too.
TEST(Resources, AResidencySetCountsResourcesThatShareAnAllocation) {
    auto device = make<Device>();
    auto set = device->newResidencySetWithDescriptor(nullptr);
    auto first = device->smallBuffer(100), second = device->smallBuffer(100);
    set->addAllocation(first.get());
    set->addAllocation(second.get());
    set->commit();
    const auto identifier = first->_res.info.resourceID;
    set->removeAllocation(first.get());
    set->commit();
    EXPECT_TRUE(set->_groupRef.group->holds(identifier));
    set->removeAllocation(second.get());
    set->commit();
    EXPECT_FALSE(set->_groupRef.group->holds(identifier));
}

// If the second add were counted again, the last removal would leave one behind and the group
// would still hold the buffer.
TEST(Resources, AMemberTakenOutAndBackInBeforeACommitIsCountedOnce) {
    auto device = make<Device>();
    auto set = device->newResidencySetWithDescriptor(nullptr);
    auto buffer = device->smallBuffer(100);
    set->addAllocation(buffer.get());
    set->commit();
    set->removeAllocation(buffer.get());
    set->addAllocation(buffer.get());
    set->commit();
    set->removeAllocation(buffer.get());
    set->commit();
    EXPECT_FALSE(set->_groupRef.group->holds(buffer->_res.info.resourceID));
}

TEST(Resources, AGroupKeepsItsMembersForWhatWasSubmitted) {
    const auto group = make<platform::gpu::ResourceGroup>();
    const std::uint32_t added[] = {1, 2};
    const std::uint64_t removed[] = {1, 2};
    group->update(added, {});
    // first keeps 1 and 2, last keeps only 2. Dropping last must not take 2 away from first,
    // although the group itself has neither by then.
    auto first = group->keepMembers();
    group->update({}, std::span(removed).first(1));
    auto last = group->keepMembers();
    group->update({}, std::span(removed).last(1));
    last = nullptr;
    for (int i = 0; i < 300'000; ++i) {  // however often that changes
        group->keepMembers();
        group->update(std::span(added).first(1), std::span(removed).first(1));
    }
    EXPECT_TRUE(group->holds(1) && group->holds(2));
    first = nullptr;
    EXPECT_FALSE(group->holds(1) || group->holds(2));
}

TEST(Resources, ViewsStayInsideTheirTexture) {
    auto device = make<Device>();
    auto descriptor = make<TLQTextureDescriptor>();
    descriptor->width = 64;
    descriptor->height = 32;
    descriptor->mipmapLevelCount = 3;
    descriptor->arrayLength = 6;
    auto texture = make<GantrelTellanTexture>();
    ASSERT_TRUE(texture->initWithDevice(device.get(), descriptor.get(), 65536, 0, 0, 0, {}));

    struct Case {
        TLQRange levels, slices;
        std::uint64_t type;
        bool allowed;
    };
    // 5 + far wraps around to 4, which is less than the 6 slices, so a check of the plain sum
    // would let that case pass.
    constexpr std::uint64_t far = ~0ull;
    // A cube takes six slices, so five are refused. Three levels from level 1 on go past the three
    // there are, and a view without any level is refused as well.
    for (const auto& [levels, slices, type, allowed] : {
             Case{{1, 2}, {0, 6}, TLQTextureTypeCube, true},
             Case{{1, 2}, {0, 5}, TLQTextureTypeCube, false},
             Case{{1, 3}, {0, 1}, TLQTextureType2D, false},
             Case{{0, 1}, {5, far}, TLQTextureType2DArray, false},
             Case{{0, 0}, {0, 1}, TLQTextureType2D, false},
         }) {
        auto view = make<GantrelTellanTexture>();
        EXPECT_EQ(view->initWithTexture(texture.get(), 70, type, levels, slices), allowed);
        if (allowed) {
            EXPECT_EQ(view->width(), 32u);
        }
    }
}

TEST(ResourcesThreads, CreateReleaseAndListSideBySide) {
    auto device = make<Device>();
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            for (int round = 0; round < 500; ++round) {
                // The sizes go from 64 to 864 in steps of 200, so pieces of different lengths are
                // taken and given back side by side.
                auto buffer = device->smallBuffer(64 + 200 * (round % 5));
                buffer->virtualAddress()[0] = 1;
                if (round % 100 == 0) device->memoryInfo()->getAnnotationListAndEmitResourceInfo();
            }
        });
    }
    for (auto& thread : threads) thread.join();
}

}  // namespace
