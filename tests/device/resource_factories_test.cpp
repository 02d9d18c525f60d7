/*
 * Checks what the factories of a device return, what they refuse and who owns the result. Valid
 * objects are compared by their contents, addresses and lifetimes; refused requests must give an
 * empty result and one report each. Weak references show that objects keep their device alive and
 * let it go with the last of them. Residency sets, resource groups and buffers made on many
 * threads follow the same pattern of making, dropping and looking again.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>
#include <utility>

#include "driver/resources/resource_group.h"
#include "platform/gantrel/command_queue.h"
#include "platform/panesh/panesh.h"
#include "platform/runtime/settings.h"
#include "tests/device/new_device.h"

namespace {

using platform::make;

struct Factories : testing::Test {
    Ref<ZarnFenworDevice> device = newDevice();

    // Asks the group behind the set and not the list of allocations, so it shows what commit() has
    // put into effect.
    bool isResident(const GantrelTellanResidencySet& set, const GantrelTellanResource& resource) {
        return set._groupRef.group->holds(resource.resourceID());
    }
};

TEST_F(Factories, BuffersHoldWhatTheyAreMadeOf) {
    const char text[] = "seventeen letters";
    // sizeof counts the terminating zero too, which the comparison as a string relies on. The
    // buffer is a temporary and lives until the comparison is over.
    EXPECT_STREQ(static_cast<char*>(device->newBufferWithBytes(text, sizeof text, 0)->contents()),
                 text);
    // Null is accepted when there is nothing to copy. The same call with 16 bytes is refused in
    // the next test.
    EXPECT_TRUE(device->newBufferWithBytes(nullptr, 0, 0));
    // Nothing can be copied to where the CPU does not reach.
    std::vector<char> large(100000, 'x');
    EXPECT_FALSE(device->newBufferWithBytes(large.data(), large.size(),
                                            TLQResourceOptionsStorageModePrivate));

    std::uint64_t freed = 0;
    // The buffer lies over the caller's memory, as the equal pointers show. The callback runs when
    // the last reference goes and gets the length that was passed in.
    auto over = device->newBufferWithBytesNoCopy(
        large.data(), large.size(), 0, [&](void*, std::uint64_t length) { freed = length; });
    EXPECT_EQ(over->contents(), large.data());
    over = nullptr;
    EXPECT_EQ(freed, large.size());

    TLQBufferDescriptor descriptor;
    descriptor.length = 16;
    descriptor.contents = large.data();
    EXPECT_EQ(*static_cast<char*>(device->newBufferWithDescriptor(&descriptor)->contents()), 'x');
    descriptor.alignment = 1 << 20;
    // Several in a row, so that an aligned address is less likely to be mere luck.
    for (int i = 0; i < 3; ++i) {
        const auto aligned = device->newBufferWithDescriptor(&descriptor);
        EXPECT_EQ(aligned->gpuAddress() % descriptor.alignment, 0u);
        EXPECT_EQ(*static_cast<char*>(aligned->contents()), 'x');
    }
    // A multiple of 128, but not a power of two.
    descriptor.alignment = 384;
    EXPECT_FALSE(device->newBufferWithDescriptor(&descriptor));
    descriptor.alignment = 0;
    // With the largest possible length, rounding up or adding anything would wrap around to a
    // small number.
    descriptor.length = ~0ull;
    EXPECT_FALSE(device->newBufferWithDescriptor(&descriptor));
}

TEST_F(Factories, MakeNothingWithoutWhatTheyNeed) {
    TLQHeapDescriptor ofHeap;
    ofHeap.size = 1 << 20;
    const auto heap = device->newHeapWithDescriptor(&ofHeap);
    const auto buffer = device->newBufferWithLength(4096, 0);
    TLQTextureDescriptor ofTexture;
    ofTexture.pixelFormat = TLQPixelFormatRGBA8;
    ofTexture.width = 4;
    const auto texture = device->newTextureWithDescriptor(&ofTexture);
    const auto surface = Panesh::make({.planes = {{.width = 4, .height = 4, .bytesPerRow = 64}}});
    const auto queue = device->newCommandQueue();
    const auto commands = queue->commandBuffer();
    const auto allocator = device->newCommandAllocator();
    const auto commandsNext = device->newCommandBuffer();
    // Begun here so that the later refusal is due to the missing descriptor and not to a command
    // buffer that is not recording.
    commandsNext->beginCommandBufferWithAllocator(allocator.get());
    ASSERT_TRUE(heap && texture && surface);

    // Made after the valid objects, so the count starts at zero for the refusals.
    const TLQReportCollector reports;
    std::size_t refused = 0;
    // The factory has run before this is entered, so its report is already there. Exactly one more
    // is expected each time: a silent refusal and a double report both fail. The number in the
    // message counts the calls from 0.
    const auto refuses = [&](const auto& made) {
        EXPECT_FALSE(made) << refused;
        EXPECT_EQ(reports.reports().size(), ++refused);
    };
    Ref<TLQError> error;
    refuses(device->newBufferWithDescriptor(nullptr));
    refuses(device->newBufferWithBytes(nullptr, 16, 0));
    refuses(device->newBufferWithBytesNoCopy(nullptr, 16, 0, {}));
    TLQBufferDescriptor overNothing;
    overNothing.length = 16;
    // Asks for a buffer over existing memory but names none.
    overNothing.noCopy = true;
    refuses(device->newBufferWithDescriptor(&overNothing));
    refuses(device->newHeapWithDescriptor(nullptr));
    TLQHeapDescriptor ofNoSize;
    refuses(device->newHeapWithDescriptor(&ofNoSize));
    TLQTextureDescriptor ofNoFormat;
    refuses(device->newTextureWithDescriptor(&ofNoFormat));
    refuses(heap->newTextureWithDescriptor(&ofNoFormat));
    refuses(device->newTextureWithDescriptor(nullptr));
    refuses(device->newTextureWithDescriptor(nullptr, surface.get(), 0));
    refuses(device->newTextureWithDescriptor(&ofTexture, nullptr, 0));
    refuses(device->newTextureLayoutWithDescriptor(nullptr, false));
    refuses(device->newTextureViewPoolWithDescriptor(nullptr));
    refuses(device->newTensorWithDescriptor(nullptr));
    refuses(device->newTensorWithBuffer(buffer.get(), nullptr, 0, {}));
    // The one call here that gets an error object; its text is compared at the end of the test.
    refuses(device->newCounterHeapWithDescriptor(nullptr, &error));
    refuses(device->newCounterSampleBufferWithDescriptor(nullptr));
    // Nothing is made here, so a size of zero stands for the refusal.
    refuses(device->heapTextureSizeAndAlignWithDescriptor(nullptr).size);
    refuses(device->tensorSizeAndAlignWithDescriptor(nullptr).size);
    refuses(heap->newBufferWithDescriptor(nullptr));
    refuses(heap->newTextureWithDescriptor(nullptr));
    refuses(buffer->newTextureWithDescriptor(nullptr, 0, 16));
    refuses(buffer->newTensorWithDescriptor(nullptr, 0));
    refuses(texture->newTextureViewWithDescriptor(nullptr));
    TLQTextureViewDescriptor ofNoLevels;
    refuses(texture->newTextureViewWithDescriptor(&ofNoLevels));
    // Nor what there is no place for.
    refuses(device->newBufferWithLength(1ull << 50, 0));
    refuses(device->newBufferWithLength(~0ull, 0));
    const std::vector<char> bytes(100000);
    refuses(device->newBufferWithBytes(bytes.data(), bytes.size(),
                                       TLQResourceOptionsStorageModePrivate));
    TLQBufferDescriptor ofHalfAPage;
    ofHalfAPage.length = buffer->length() / 2;
    // The range starts 256 bytes into the buffer and is half as long as it, so it lies inside and
    // is refused all the same.
    ofHalfAPage.addressRanges = make<TLQAddressRanges>(
        std::vector<TLQ4BufferRange>{{buffer->gpuAddress() + 256, ofHalfAPage.length}});
    refuses(device->newBufferWithDescriptor(&ofHalfAPage));
    // The offset of 8192 lies beyond the 4096 bytes that were asked for.
    refuses(buffer->newTextureWithDescriptor(&ofTexture, 8192, 16));
    TLQTextureDescriptor ofPages = ofTexture;
    // Memoryless storage has no memory behind it, while placement sparse pages need a heap to
    // supply it.
    ofPages.resourceOptions = TLQResourceOptionsStorageModeMemoryless;
    ofPages.placementSparsePageSize = TLQSparsePageSize16;
    refuses(device->newTextureWithDescriptor(&ofPages));
    TLQIndirectCommandBufferDescriptor ofDraws;
    refuses(device->newIndirectCommandBufferWithDescriptor(&ofDraws, 1ull << 31, 0));
    // 2^32 would become 0 if it were cut to 32 bits, and would then look like a harmless request.
    refuses(device->newIndirectCommandBufferWithDescriptor(&ofDraws, 1ull << 32, 0));
    refuses(texture->newCompressedTextureViewWithPixelFormat(TLQPixelFormatRGBA32UI,
                                                             TLQTextureType2D, 0, 0));
    refuses(heap->newAccelerationStructureWithSize(1024));
    refuses(device->newAccelerationStructureWithBuffer(buffer.get(), 4));
    refuses(device->newDefaultLibrary());
    refuses(device->newLibraryWithSource("", nullptr));
    refuses(commands->renderCommandEncoderWithDescriptor(nullptr));
    refuses(commands->parallelRenderCommandEncoderWithDescriptor(nullptr));
    refuses(commandsNext->renderCommandEncoderWithDescriptor(nullptr));
    // One valid member does not make up for the missing one.
    GantrelTellanResource* const resources[] = {buffer.get(), nullptr};
    refuses(device->newResourceGroupFromResources(resources, 2));
    GantrelTellan4CommandBuffer* const noBuffers[] = {nullptr};
    device->newTLQ4CommandQueue()->commit(noBuffers, 1);
    // commit() returns nothing, so a constant stands in for the result and just the new report is
    // checked.
    refuses(false);
    ASSERT_TRUE(error);
    EXPECT_EQ(error->description, "An argument is missing");
}

/// The application still owns the memory of what was refused.
TEST(TexturesOverMemory, GiveItBackOnce) {
    platform::settings().capabilities["InternalBuild"] = true;
    const auto device = newDevice();
    alignas(64) static char memory[4096];
    TLQTextureDescriptor descriptor;
    descriptor.pixelFormat = TLQPixelFormatRGBA8;
    descriptor.width = descriptor.height = 8;
    int freed = 0;
    const auto over = [&](char* start, std::uint64_t length) {
        return device->newTextureWithBytesNoCopy(start, length, &descriptor,
                                                 [&](void*, std::uint64_t) { ++freed; });
    };
    // The length would do, but the address is off by one byte.
    EXPECT_FALSE(over(memory + 1, 2048));
    // Eight rows of 8 texels with 4 bytes each need at least 256 bytes, so 16 are too few.
    EXPECT_FALSE(over(memory, 16));
    // Had the callback run for a refused texture, the caller would release its memory twice.
    EXPECT_EQ(freed, 0);
    // The texture is a temporary and is gone after this statement, which is why the callback has
    // run once by the next line.
    EXPECT_TRUE(over(memory, 2048));
    EXPECT_EQ(freed, 1);
}

TEST_F(Factories, RefuseFormatsThatTheDeviceDoesNotHave) {
    TLQTextureDescriptor descriptor;
    descriptor.width = 4;
    const auto isMade = [&](std::uint64_t format) {
        descriptor.pixelFormat = format;
        return bool(device->newTextureWithDescriptor(&descriptor));
    };
    // The device stays the same throughout. Its answer changes with the environment and the
    // platform setting, so these count when a texture is requested and not when the device is
    // made.
    EXPECT_FALSE(isMade(TLQPixelFormatDepth24Stencil8));
    EXPECT_FALSE(isMade(TLQPixelFormatBGR10_A2));
    ::setenv("ZARN_SUPPORT_D24_S8", "1", true);
    EXPECT_TRUE(isMade(TLQPixelFormatDepth24Stencil8));
    ::unsetenv("ZARN_SUPPORT_D24_S8");
    // The old value is kept and put back, because the settings are shared by the whole process.
    // The check in between does not end the test when it fails, so the last line still runs.
    const auto platform = std::exchange(platform::settings().activePlatform, 2u);
    EXPECT_TRUE(isMade(TLQPixelFormatBGR10_A2));
    platform::settings().activePlatform = platform;
}

TEST_F(Factories, ReportsCountWhatApplicationsMake) {
    device->newBufferWithLength(100, TLQResourceOptionsStorageModePrivate);
    // Counts as a buffer of Tellan's below, but as neither private nor shared.
    device->newBufferWithLength(~0ull, TLQResourceOptionsStorageModeMemoryless);
    char byte;
    device->newBufferWithBytesNoCopy(&byte, 1, 0, {});
    TLQTextureDescriptor rows;
    rows.pixelFormat = TLQPixelFormatRGBA8;
    rows.width = 4;
    EXPECT_TRUE(device->newBufferWithLength(256, 0)->newTextureWithDescriptor(&rows, 0, 256));
    platform::Dictionary report;
    // Set after the buffers were requested, and the report still has them.
    device->telemetry().clientFlags |= 1;
    device->telemetry().collectAndReset(report);
    const auto count = [&](const char* key) { return platform::get<std::uint64_t>(report, key); };
    EXPECT_EQ(count("BufferTexture"), 1u);
    // The private, the memoryless and the 256-byte buffer make three; the one over the caller's
    // byte is the client's. That one and the 256-byte buffer are the two shared ones.
    EXPECT_EQ(count("TellanAllocatedBufferCount"), 3u);
    EXPECT_EQ(count("ClientAllocatedBufferCount"), 1u);
    EXPECT_EQ(count("StorageModePrivateCount"), 1u);
    EXPECT_EQ(count("StorageModeSharedCount"), 2u);
}

// The type is a template argument so that each kind of heap gives a plain function, which fits
// into the table of factories below.
template <std::uint64_t type>
Ref<platform::Object> newHeap(GantrelTellanDevice& device) {
    TLQHeapDescriptor descriptor;
    descriptor.size = 65536;
    descriptor.type = type;
    return device.newHeapWithDescriptor(&descriptor);
}

TEST(ApplicationObjects, EachKeepsTheDeviceForAsLongAsItLives) {
    using Factory = Ref<platform::Object> (*)(GantrelTellanDevice&);
    const Factory factories[] = {
        [](auto& device) -> Ref<platform::Object> { return device.newBufferWithLength(100, 0); },
        newHeap<TLQHeapTypeAutomatic>,
        newHeap<TLQHeapTypeSparse>,
        [](auto& device) -> Ref<platform::Object> {
            // The heap's reference ends with this function, so the buffer alone has to keep what
            // it needs, the device included.
            return platform::cast<_TLQHeap>(newHeap<TLQHeapTypeAutomatic>(device))
                ->newBufferWithLength(100, 0);
        },
        [](auto& device) -> Ref<platform::Object> {
            return device.newAccelerationStructureWithSize(100);
        },
        [](auto& device) -> Ref<platform::Object> {
            return device.newResidencySetWithDescriptor(nullptr);
        },
        [](auto& device) -> Ref<platform::Object> {
            // The buffer is released on return, so the group is all that the caller holds.
            const auto buffer = device.newBufferWithLength(100, 0);
            GantrelTellanResource* member = buffer.get();
            return device.newResourceGroupFromResources(&member, 1);
        },
    };
    for (const auto factory : factories) {
        Ref<GantrelTellanDevice> device = newDevice();
        auto held = factory(*device);
        ASSERT_TRUE(held);
        // Does not keep the device alive itself. After the strong reference is dropped, lock()
        // succeeds just as long as the made object holds on to the device.
        const WeakRef<GantrelTellanDevice> watched(device);
        device = nullptr;
        EXPECT_TRUE(watched.lock());
        held = nullptr;
        // Fails if the object and the device refer to each other in a circle, as neither would
        // then go.
        EXPECT_FALSE(watched.lock());
    }
}

// ---- Residency sets

/// A pipeline, as a set sees it.
struct Pipeline : _TLQAllocation {
    // Takes the type of a render pipeline, so that a set accepts it as one without any compiling.
    // The set learns of the buffers through enumResources().
    explicit Pipeline(std::vector<Ref<GantrelTellanResource>> code) : code(std::move(code)) {
        _allocationType = TLQAllocationTypeRenderPipelineState;
    }
    void enumResources(const std::function<void(GantrelTellanResource&)>& visit) override {
        for (const auto& resource : code) visit(*resource);
    }
    const std::vector<Ref<GantrelTellanResource>> code;
};

TEST_F(Factories, CodeStaysResidentUntilItsLastPipelineLeavesTheSet) {
    // A set can be made without a descriptor.
    const auto set = device->newResidencySetWithDescriptor(nullptr);
    const auto shared = device->newBufferWithLength(20000, 0),
               own = device->newBufferWithLength(20000, 0);
    // One buffer belongs to both pipelines and the other just to the first, so removing the first
    // must separate them.
    const auto first = make<Pipeline>(std::vector<Ref<GantrelTellanResource>>{shared, own});
    const auto second = make<Pipeline>(std::vector<Ref<GantrelTellanResource>>{shared});
    set->addAllocation(first.get());
    set->addAllocation(second.get());
    set->commit();
    EXPECT_TRUE(isResident(*set, *shared) && isResident(*set, *own));
    set->removeAllocation(first.get());
    set->commit();
    // The second pipeline still needs this buffer. A set that dropped whatever the removed
    // pipeline lists, without regard to other holders, would fail here.
    EXPECT_TRUE(isResident(*set, *shared));
    EXPECT_FALSE(isResident(*set, *own));
    set->removeAllocation(second.get());
    set->commit();
    EXPECT_FALSE(isResident(*set, *shared));
}

// ---- Resource groups

TEST_F(Factories, GroupsShareOutTheirNumbers) {
    const auto small = device->newBufferWithLength(64, 0),
               large = device->newBufferWithLength(4096, 0);
    GantrelTellanResource* members[] = {small.get(), large.get()};
    // A group without members is refused.
    EXPECT_FALSE(device->newResourceGroupFromResources(members, 0));
    std::vector<Ref<TLQResourceGroup>> groups;
    while (auto group = device->newResourceGroupFromResources(members, 2)) groups.push_back(group);
    // The loop ends when no number is left, and the groups have to be kept until then: a dropped
    // one would give its number back and the loop would not end.
    EXPECT_EQ(groups.size(), 256u);
    EXPECT_TRUE(groups[200]->containsResource(large.get()));
    // The 64-byte buffer was passed in as well, but the group does not count it as contained.
    EXPECT_FALSE(groups[200]->containsResource(small.get()));

    // Frees one number while the other 255 remain taken, so the next group can get no other than
    // 200.
    groups[200] = nullptr;
    const auto again = platform::cast<ZarnFenworFamilyResourceGroup>(
        device->newResourceGroupFromResources(members, 1));
    EXPECT_EQ(again->identifier(), 200);
    // This group was made of the small buffer alone. The large one would show if members of the
    // former group 200 had been left behind.
    EXPECT_FALSE(again->containsResource(large.get()));
}

TEST(FactoriesThreads, BuffersComeAndGoOnManyThreads) {
    auto device = newDevice();
    const WeakRef<ZarnFenworDevice> watch = device;
    std::vector<Ref<GantrelTellanBuffer>> left[4];
    std::vector<std::thread> threads;
    for (std::size_t t = 0; t < std::size(left); ++t) {
        // Each thread holds its own reference to the device, since the main thread drops its one
        // while they may still be running.
        threads.emplace_back([device, t, &buffers = left[t]] {
            buffers.resize(64);
            for (std::size_t i = 0; i < 2000; ++i) {
                // 7 and 64 have no common factor, so 64 steps reach every slot once. From then on
                // each new buffer replaces an older one, which is released on the spot.
                auto& buffer = buffers[i * 7 % buffers.size()];
                buffer = device->newBufferWithLength(8, 0);
                auto& word = *static_cast<std::uint64_t*>(buffer->contents());
                // New buffers must be zero even where an older one was. The mark below, made of
                // the thread and the round, would give away memory that was not cleared.
                ASSERT_EQ(word, 0u);
                word = std::uint64_t(t) << 32 | i;
            }
        });
    }
    device = nullptr;
    // After the threads have ended, the buffers in the four lists are all that keeps the device.
    for (auto& thread : threads) thread.join();
    threads.clear();
    for (auto& buffers : left) {  // none of them goes where it was made
        EXPECT_TRUE(watch.lock());
        // Released on the main thread, though other threads made them. The device must outlive
        // each list but the last, and go with that one.
        buffers.clear();
    }
    EXPECT_FALSE(watch.lock());
}

}  // namespace
