/*
 * Checks how a device hands out samplers: equal descriptors share one live object, samplers for
 * argument buffers take a slot in the device's pool, and the others do without. The word in the
 * object, the entry in the pool and the registered constants must agree. Kernel notifications
 * rewrite one field of these words from another thread, so a test that posts one has to poll
 * before it compares. A list of constants must be unregistered before the memory it points to goes
 * away.
 */
#include "driver/resources/sampler_state.h"

#include <gtest/gtest.h>

#include <thread>

#include "driver/hardware/kernel_calls.h"
#include "platform/drivix/drivix.h"
#include "platform/tellan/tlq_descriptors.h"
#include "tests/device/new_device.h"

namespace Zarn {
namespace {

Ref<TLQSamplerDescriptor> descriptorWithLabel(const std::string& label, bool argumentBuffers) {
    auto descriptor = platform::make<TLQSamplerDescriptor>();
    descriptor->label = label;
    descriptor->supportArgumentBuffers = argumentBuffers;
    return descriptor;
}

Ref<ZarnFenworFamilySampler> newSampler(ZarnFenworDevice& device, const std::string& label = "",
                                        bool argumentBuffers = true) {
    const auto descriptor = descriptorWithLabel(label, argumentBuffers);
    return platform::cast<ZarnFenworFamilySampler>(
        device.newSamplerStateWithDescriptor(descriptor.get()));
}

TEST(Samplers, ADeviceMakesOneOfAKind) {
    const auto device = newDevice();
    const auto sampler = newSampler(*device);
    // The first sampler is still held, so an equal descriptor finds it again. The label takes part
    // in the comparison.
    EXPECT_EQ(sampler, newSampler(*device));
    EXPECT_NE(sampler, newSampler(*device, "another label"));
    EXPECT_EQ(sampler->uniqueIdentifier(), sampler->resourceIndex() + 28);
    EXPECT_EQ(device->impl()->pools->samplerStates.read<std::uint64_t>(
                  std::uint32_t(sampler->resourceIndex())),
              sampler->impl().word().raw());

    // Without argument buffers no slot is taken: the index is 0 and the identifier is the address
    // of the driver's object.
    const auto outside = newSampler(*device, "", false);
    EXPECT_EQ(outside->resourceIndex(), 0u);
    EXPECT_EQ(outside->uniqueIdentifier(), reinterpret_cast<std::uintptr_t>(&outside->impl()));

    // All zeros: never passes, and no level but the first.
    const auto missing = device->newSamplerStateWithDescriptor(nullptr);
    EXPECT_EQ(platform::cast<ZarnFenworFamilySampler>(missing)->impl().word().raw(),
              0x7c000000000u);
}

TEST(Samplers, HaveTheIndexThatTheApplicationNames) {
    const auto device = newDevice();
    const auto descriptor = descriptorWithLabel("", true);
    std::vector<Ref<_TLQSamplerState>> samplers;
    // Index 0 leaves the choice to the driver. The vector keeps the earlier samplers alive, so 60
    // would get the sampler of 50 if the index did not count in the comparison.
    for (const std::uint64_t index : {0, 50, 60}) {
        descriptor->resourceIndex = index;
        samplers.push_back(device->newSamplerStateWithDescriptor(descriptor.get()));
        EXPECT_EQ(samplers.back(), device->newSamplerStateWithDescriptor(descriptor.get()));
        if (index != 0) {
            EXPECT_EQ(samplers.back()->resourceIndex(), index);
        }
    }
}

TEST(Samplers, WithoutAFreeSlotThereIsNoneAndTheNullSamplerStays) {
    const auto device = newDevice();
    auto& pool = device->impl()->pools->samplerStates;
    std::vector<Ref<ZarnFenworFamilySampler>> samplers;
    // The labels differ, so nothing is shared and 1023 samplers fill slots 1 to 1023. Slot 0
    // belongs to the null sampler.
    for (int i = 1; i < 1024; ++i) samplers.push_back(newSampler(*device, std::to_string(i)));
    ASSERT_TRUE(samplers.back());
    const TLQReportCollector reports;
    EXPECT_FALSE(newSampler(*device, "one too many"));
    EXPECT_EQ(reports.reports().size(), 1u);
    // Bindless constant samplers draw on the same pool, so they fail too.
    EXPECT_FALSE(device->impl()->samplers->allocateBindlessConstantSampler({}));
    EXPECT_EQ(pool.read<std::uint64_t>(0), 0u);
    EXPECT_TRUE(newSampler(*device, "one too many", false));

    // Dropping the last reference frees the slot. It is the only free one, so the next sampler
    // must get it.
    const auto slot = samplers.back()->resourceIndex();
    samplers.pop_back();
    EXPECT_EQ(newSampler(*device, "one too many")->resourceIndex(), slot);
}

TEST(Samplers, AnOverrideReachesAllThatExistAndThoseOfTheFuture) {
    const auto device = newDevice();
    auto& pool = device->impl()->pools->samplerStates;
    auto& samplers = *device->impl()->samplers;
    constexpr std::uint64_t field = 0x7CFull << 43;

    const auto sampler = newSampler(*device);
    const auto bindless = samplers.allocateBindlessConstantSampler({});
    EXPECT_EQ(bindless, samplers.allocateBindlessConstantSampler({}));
    // The low bits, 5 and 6, lie outside the field and must survive the override.
    std::uint64_t constant = 5, later = 6;
    const ConstantSamplerList list{&constant}, laterList{&later};
    samplers.registerConstantSamplerList(list);

    const auto fieldOf = [&](std::uint64_t word) { return word & 0x7FFull << 43; };
    // Polls because the words change on another thread; the plain integer needs an atomic_ref for
    // that.
    const auto waitFor = [&](std::uint64_t value) {
        while (fieldOf(std::atomic_ref(constant).load()) != value ||
               fieldOf(bindless->word().raw()) != value) {
            std::this_thread::yield();
        }
    };
    platform::drivix::postNotification(1, 9);
    platform::drivix::postNotification(0, 5);
    waitFor(field);
    EXPECT_EQ(fieldOf(sampler->impl().word().raw()), field);
    for (const auto slot : {sampler->impl().slot(), bindless->slot()}) {
        EXPECT_EQ(fieldOf(pool.read<std::uint64_t>(slot)), field);
    }
    EXPECT_EQ(fieldOf(newSampler(*device, "new")->impl().word().raw()), field);
    // Registering applies the current override at once, on this thread, so no wait is needed.
    samplers.registerConstantSamplerList(laterList);
    EXPECT_EQ(later, field | 6);
    samplers.unregisterConstantSamplerList(laterList);

    // A value of 0 lifts the override. The list that was unregistered is no longer touched, so its
    // constant keeps the field.
    platform::drivix::postNotification(0, 0);
    waitFor(0);
    EXPECT_EQ(constant, 5u);
    EXPECT_EQ(later, field | 6);
    // The list points to a local that dies before the device does.
    samplers.unregisterConstantSamplerList(list);
}

TEST(Samplers, WithoutNotificationsThereIsNoDevice) {
    const auto refusal = platform::drivix::replaceAnswer(
        KernelCallNotifications, [](const auto&) { return KernelResultUnsupported; });
    EXPECT_FALSE(newDevice());
}

/// Samplers, and with them their devices, go on any thread, the one with the notification included.
TEST(SamplersThreads, ComeAndGoWhileTheKernelOverridesThem) {
    for (int round = 0; round < 20; ++round) {
        auto device = newDevice();
        std::vector<std::thread> threads;
        for (int i = 0; i < 4; ++i) {
            // Each thread holds its own reference to the device. Once the one below is dropped,
            // the last thread to finish destroys the device, perhaps while notifications are still
            // arriving.
            threads.emplace_back([device] {
                for (int j = 0; j < 50; ++j) {
                    // Three labels for four threads: the same samplers are shared, dropped and
                    // made anew at the same time.
                    const auto sampler = newSampler(*device, std::to_string(j % 3));
                    ASSERT_TRUE(sampler->impl().word().raw());
                }
            });
        }
        for (std::uint64_t i = 0; i < 10; ++i) platform::drivix::postNotification(0, i % 2);
        device = nullptr;
        for (auto& thread : threads) thread.join();
    }
}

}  // namespace
}  // namespace Zarn
