/*
 * Checks how devices come into being and what they derive from the kernel's answers: core counts,
 * and which program slices fit. Some tests replace an answer of the kernel and then create a
 * device, which reads it. Those that depend on being first in the process, or that change its
 * limits, run in a fresh one.
 */
#include <gtest/gtest.h>
#include <sys/resource.h>

#include "platform/drivix/drivix.h"
#include "tests/device/new_device.h"
#include "tests/support/fresh_process.h"

namespace {

using platform::make;

TEST(Device, SeveralLiveInOneProcess) {
    auto first = TLQCreateDevice("");
    ASSERT_TRUE(first);
    auto second = TLQCreateDevice("");
    ASSERT_TRUE(second);
    // Releasing the first device while the second lives must neither disturb the second nor keep a
    // third from being made.
    first = nullptr;
    auto third = TLQCreateDevice("");
    ASSERT_TRUE(third);
    EXPECT_EQ(second->deviceCreationFlags(), third->deviceCreationFlags());
    EXPECT_EQ(third->vendorName(), "Halvane");
    EXPECT_EQ(third->gpuRevisionName(), "B0");
    EXPECT_EQ(third->gpuCoreCount(), 8u);
    EXPECT_TRUE(third->supportsPrimitiveType(8));
    EXPECT_FALSE(third->supportsPrimitiveType(9));
}

TEST_IN_FRESH_PROCESS(Device, ARefusingKernelGivesNoneAndTheNextOneTriesAgain) {
    for (const auto selector :
         {Zarn::KernelCallDriverInformation, Zarn::KernelCallCoreConfiguration}) {
        // The replacement lasts as long as this object, so each round refuses one call and the
        // creation after the loop gets real answers. It succeeds, which shows that a failure is
        // not remembered.
        const auto refusal = platform::drivix::replaceAnswer(
            selector, [](const platform::drivix::Call&) { return Zarn::KernelResultNotPermitted; });
        EXPECT_FALSE(TLQCreateDevice(""));
    }
    EXPECT_TRUE(TLQCreateDevice(""));
    EXPECT_FALSE(TLQCreateDevice("", "ZarnPrincipalDevice"));
}

/// The GPU's memory is a large file. Some processes are allowed only shorter ones.
void allowOnlyShortFiles() {
    // The limit holds for the whole process until it ends, so callers need a process of their own.
    // The hard limit is read first and passed back unchanged.
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    limit.rlim_cur = 1 << 30;
    setrlimit(RLIMIT_FSIZE, &limit);
}

TEST_IN_FRESH_PROCESS(Device, IsNoneWithoutRoomForItsMemory) {
    allowOnlyShortFiles();
    EXPECT_FALSE(TLQCreateDevice(""));
}

TEST_IN_FRESH_PROCESS(Device, LivesOnInTheMemoryOfTheFirstOne) {
    // This device is released at once, yet its memory stays. The second creation therefore
    // succeeds under a limit that makes a first one fail.
    EXPECT_TRUE(TLQCreateDevice(""));
    allowOnlyShortFiles();
    EXPECT_TRUE(TLQCreateDevice(""));
}

TEST(Device, CountsCoresByTheMask) {
    struct Case {
        std::uint64_t first, second;
        std::uint32_t clusters, width, cores, largestCluster;
    };
    // The mask is cut into clusters of the given width, lowest bits first. 0x0F37 with width 4
    // gives 7, 3 and F, which are 3, 2 and 4 cores: 9 in all and 4 at most. In the second case the
    // first mask is empty and the second one counts.
    for (const auto& [first, second, clusters, width, cores, largest] : {
             Case{0xFF, 0, 1, 8, 8, 8},
             Case{0, 0x0F0F, 2, 8, 8, 4},
             Case{0x0F37, 0, 3, 4, 9, 4},
             Case{0xFF, 0, 1000, 100, 8, 8},  // more clusters than the mask has room for
             Case{0xFF, 0, 0, 8, 8, 8},
         }) {
        // The object must live until the device has been made, as its creation asks for the
        // configuration.
        const auto answer = platform::drivix::replaceAnswer(
            Zarn::KernelCallCoreConfiguration,
            [&, first = first, second = second, clusters = clusters,
             width = width](const platform::drivix::Call& call) -> std::uint32_t {
                Zarn::ZarnGPUCoreConfig configuration;
                configuration.coreMask = {first, 0};
                configuration.secondCoreMask = {second, 0};
                configuration.clusterCount = clusters;
                configuration.coresPerClusterWidth = width;
                call.write(configuration);
                return 0;
            });
        const auto device = newDevice();
        ASSERT_TRUE(device);
        EXPECT_EQ(device->impl()->coreCount, cores);
        EXPECT_EQ(device->impl()->maximumCoresPerCluster, largest);
    }
}

TEST(Device, ChoosesTheSliceThatFitsBest) {
    const auto device = newDevice();
    ASSERT_TRUE(device);
    const auto choose = [&](std::initializer_list<std::uint64_t> subtypes, std::int32_t type) {
        std::vector<Ref<TLQArchitecture>> slices;
        for (const auto subtype : subtypes) slices.push_back(make<TLQArchitecture>(type, subtype));
        return device->getMostCompatibleArchitecture(slices)->cpuSubtype;
    };
    constexpr std::int32_t gpu = 0x1000013;
    // Neither place nor size decides: 322 wins as the second and larger, 290 as the first and
    // smaller. Where nothing fits, the subtype reads 0.
    EXPECT_EQ(choose({82, 322}, gpu), 322u);
    EXPECT_EQ(choose({290, 530}, gpu), 290u);
    EXPECT_EQ(choose({339, 34, 1000}, gpu), 0u);
    EXPECT_EQ(choose({322}, 7), 0u);

    const auto fits = [&](std::uint32_t target, std::uint32_t platform) {
        return device->isVendorSliceCompatibleWithDeploymentTarget(target, platform, 0, 0x20001);
    };
    // This target is 0xF0700, just below the accepted 0x100000. Yet 0 is accepted as well, so the
    // check is more than a lower bound.
    EXPECT_FALSE(fits(15 << 16 | 7 << 8, 1));
    EXPECT_TRUE(fits(16 << 16, 1));
    EXPECT_TRUE(fits(0, 1));
    EXPECT_TRUE(fits(1 << 16, 5));
    EXPECT_FALSE(device->isVendorSliceCompatibleWithDeploymentTarget(0, 5, 0, 0x20000));
}

}  // namespace
