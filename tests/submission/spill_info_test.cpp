/*
 * Pins the numbers that spill needs are turned into: size classes, occupancy, local memory, and
 * the fields that a descriptor ends up with. The first test checks the plain functions at their
 * limits. The second collects needs in a SpillInfoGen2 and encodes them, then does the same with
 * SharedSpillNeeds, which raises a descriptor that already has values.
 */
#include "driver/submission/spill_info.h"

#include <gtest/gtest.h>

namespace Zarn {
namespace {

TEST(SpillInfo, ClassesAndOccupancy) {
    // Both ends of a class: 1024 is still in class 1, 1025 begins class 2. Above 4194304 the class
    // is 0 again, as for no bytes at all.
    const struct {
        std::uint64_t bytes;
        std::uint32_t sizeClass;
    } classes[] = {{0, 0},    {1, 1},       {1024, 1},     {1025, 2},     {32 * 33, 2},
                   {4097, 5}, {131072, 10}, {2097152, 14}, {4194304, 15}, {4194305, 0}};
    for (const auto [bytes, sizeClass] : classes) EXPECT_EQ(spillSizeClass(bytes), sizeClass);
    EXPECT_EQ(spillOccupancy(0), 97u);
    EXPECT_EQ(spillOccupancy(4), 97u);
    EXPECT_EQ(spillOccupancy(128), 15u);
    EXPECT_EQ(CalculateLocalMemoryForUSCMaxTG(1), 34816u);
    EXPECT_EQ(CalculateLocalMemoryForUSCMaxTG(32), 2048u);
    EXPECT_EQ(CalculateLocalMemoryForUSCMaxTG(300), 256u);
}

TEST(SpillInfo, TheRecordGetsTheLargestNeeds) {
    SpillInfoGen2 info;
    ZarnSpillDesc descriptor{};
    EXPECT_FALSE(info.encode(descriptor, 1));
    info.checkSpillParams({64, 0, 128});
    // The same 64 with fewer threads: occupancy has to follow this 64, not the 128 before.
    info.checkSpillParams({64, 40, 64});
    info.checkPreemption({.registers = 8, .localMemory = 0, .threads = 64, .totalThreads = 0});
    ASSERT_TRUE(info.encode(descriptor, 0x7000));
    EXPECT_EQ(descriptor.driverPrograms, 0x7000u);
    EXPECT_EQ(descriptor.occupancy[2], spillOccupancy(64));
    EXPECT_EQ(descriptor.spillClass, 2u);
    EXPECT_EQ(descriptor.preemptionSaveClass, spillSizeClass(2816));
    EXPECT_EQ(descriptor.preemptionThreadgroups, 96u);
    // Needs alone are not enough: without an address of the programs nothing is encoded.
    EXPECT_FALSE(info.encode(descriptor, 0));

    SpillConfig other;
    EXPECT_FALSE(info.counters.mergeFrom(other));
    other.counters[3] = 7;
    EXPECT_TRUE(info.counters.mergeFrom(other));

    // Programs that nobody binds, since the GPU chooses them.
    SharedSpillNeeds programs;
    programs.add({64, 0, 128});
    programs.add({64, 0, 64});
    programs.add({0, 40, 128});
    descriptor = {};
    // Set beforehand to show that raise() leaves the other entries alone.
    descriptor.occupancy[3] = 200;
    programs.raise(descriptor, 0x7000);
    EXPECT_EQ(descriptor.driverPrograms, 0x7000u);
    EXPECT_EQ(descriptor.occupancy[2], spillOccupancy(64));
    EXPECT_EQ(descriptor.occupancy[3], 200u);
    EXPECT_EQ(descriptor.spillClass, 2u);
}

}  // namespace
}  // namespace Zarn
