/*
 * Checks when a device gets the programs that its driver needs for itself, and what becomes of
 * them. Compiler hooks watch or fail single compile requests, which shows that a device's first
 * command queue brings the compilation about and that a failure there ends the process. The other
 * tests look into the device after setupDeferred(): one compares generated code at chosen offsets,
 * one drives a use counter with a manual clock.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <set>
#include <vector>

#include "driver/device/memory_decay.h"
#include "driver/programs/device_usc_state_loader.h"
#include "platform/runtime/clock.h"
#include "platform/tellan/tlq_compiler.h"
#include "tests/device/new_device.h"

namespace Zarn {
namespace {

TEST(DriverPrograms, EveryDeviceThatWorksHasItsOwn) {
    const auto first = newDevice(), second = newDevice();
    std::vector<_CorvicStreamToken> compiled;
    // Returning nothing lets compilation go on, so the hook just notes the kinds in the order of
    // their requests.
    const platform::CompilerHook record([&](const platform::CompileRequest& request) {
        compiled.push_back(request.kind);
        return std::nullopt;
    });
    std::set<std::uint64_t> places;
    for (const auto& device : {first, second}) {
        const auto& programs = *device->impl()->uscStateLoader;
        EXPECT_FALSE(programs.passthroughVertex);
        // The second queue must not add a compile request: the list below has each kind once,
        // though two queues were made.
        ASSERT_TRUE(device->newCommandQueue() && device->newCommandQueue());
        using enum _CorvicStreamToken;
        // The exchange empties the list, so the second device is held against a full list of its
        // own and cannot pass by using the first one's programs.
        EXPECT_EQ(std::exchange(compiled, {}),
                  (std::vector{passthroughVertex, dummyFeedbackFragment, clearVisibilityVertex,
                               threadgroupSizeOptimisation, rateMapPatchVertex, renderPatch,
                               renderRange}));
        for (const ProgramVariant* variant :
             {static_cast<const ProgramVariant*>(programs.passthroughVertex.get()),
              static_cast<const ProgramVariant*>(programs.dummyFeedbackFragment.get()),
              static_cast<const ProgramVariant*>(programs.clearVisibilityVertex.get()),
              static_cast<const ProgramVariant*>(programs.rateMapPatch->vertex.variant.get())}) {
            ASSERT_TRUE(variant);
            EXPECT_EQ(&variant->device, device->impl());
            places.insert(variant->code.text.gpuAddress());
        }
        EXPECT_FALSE(programs.rateMapPatch->fragment.variant);
        EXPECT_FALSE(programs.fragmentSync);
    }
    // Four programs on each of two devices give 8 distinct addresses; a program shared between the
    // devices would make the set smaller.
    EXPECT_EQ(places.size(), 8u);
}

TEST(DriverPrograms, NoProcessGoesOnWithoutThem) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // devices have threads
    const auto device = newDevice();
    using enum _CorvicStreamToken;
    for (const auto missing : {passthroughVertex, dummyFeedbackFragment, clearVisibilityVertex,
                               threadgroupSizeOptimisation, rateMapPatchVertex}) {
        const platform::CompilerHook failure([&](const platform::CompileRequest& request) {
            return request.kind == missing ? std::optional(platform::compilerFailure(3, "too slow"))
                                           : std::nullopt;
        });
        // The statement runs in a process of its own, which dies there. In this one the device
        // still has no queue, so each round starts from the same state and the last check makes
        // the first queue.
        EXPECT_DEATH(device->newCommandQueue(), "too slow") << int(missing);
    }
    EXPECT_TRUE(device->newCommandQueue());
}

TEST(DriverPrograms, FunctionsThatKeepFragmentsInOrder) {
    for (const char* mode : {"translator", "overlap_translator", "backend"}) {
        setenv("CORVIC_RTV", mode, 1);
        const auto device = newDevice();
        // The mode counts when the device is made: the variable is gone again before
        // setupDeferred() runs.
        unsetenv("CORVIC_RTV");
        device->setupDeferred();
        const auto& functions = device->impl()->uscStateLoader->fragmentSync;
        ASSERT_EQ(bool(functions), std::strcmp(mode, "backend") != 0) << mode;
        if (!functions) continue;

        EXPECT_EQ(functions->library->name(), "driver-fragment-sync");
        EXPECT_EQ(functions->library->linkInfo().programIdentifier, 0x0BADF00Du);
        const auto code = functions->moduleInfo().sections[SectionGroup::text];
        // Six bytes for each of 4097 entries: 4097 * 6 = 24582. The last entry starts at 6 * 4096
        // = 24576.
        ASSERT_EQ(code.size, 24582u);
        const auto bytes = [&](std::size_t offset) {
            return std::vector<std::uint8_t>(code.cpuAddress + offset,
                                             code.cpuAddress + offset + 6);
        };
        using Bytes = std::vector<std::uint8_t>;
        EXPECT_EQ(bytes(0), (Bytes{0x48, 0x00, 0xC0, 0x00, 0x04, 0x02}));
        EXPECT_EQ(bytes(6 * 1023), (Bytes{0x48, 0xFF, 0xC3, 0x00, 0x04, 0x02}));
        EXPECT_EQ(bytes(6 * 1024), (Bytes{0x48, 0x00, 0x00, 0x00, 0x04, 0x02}));
        EXPECT_EQ(bytes(6 * 2048), (Bytes{0x58, 0x00, 0x00, 0x00, 0x04, 0x02}));
        EXPECT_EQ(bytes(6 * 4095), (Bytes{0x58, 0xFF, 0x03, 0x00, 0x04, 0x02}));
        EXPECT_EQ(bytes(6 * 4096), (Bytes{0x04, 0x02, 0x00, 0x00, 0x00, 0x00}));
        EXPECT_TRUE(functions->binary());
    }
}

TEST(DriverPrograms, UberVariantsGoSoonAfterTheirLastUse) {
    constexpr std::uint64_t second = 1'000'000'000;
    platform::ManualClock clock;
    const auto device = newDevice();
    device->setupDeferred();
    auto& uses = device->impl()->decay->endOfTiles;
    int prunes = 0;
    uses.prune = [&] { ++prunes; };

    uses.add();
    uses.add();
    uses.remove(1);
    clock.advance(5 * second);
    EXPECT_EQ(prunes, 0);
    uses.remove(1);
    uses.add();  // in use again before the time is up
    clock.advance(2 * second);
    EXPECT_EQ(prunes, 0);
    uses.remove(1);
    // Half a second without uses is too short and one and a half are enough, so the delay ends
    // somewhere between them.
    clock.advance(second / 2);
    EXPECT_EQ(prunes, 0);
    clock.advance(second);
    EXPECT_EQ(prunes, 1);
    // Removing nothing from a count of zero must not start the delay anew.
    uses.remove(0);
    clock.advance(5 * second);
    EXPECT_EQ(prunes, 1);
}

}  // namespace
}  // namespace Zarn
