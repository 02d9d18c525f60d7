/// How a compute pass runs a range of an indirect command buffer. Its control stream calls the
/// commands where they lie. Two programs of the driver prepare them before: one reads a range that
/// lies in memory, the other one makes the commands of the range follow each other.
#pragma once

#include <cstddef>
#include <cstdint>

#include "driver/hardware/compute_words.h"

namespace Zarn {

/// Stands in front of the call. The state-load program that it names runs before those of the
/// commands, and hands over what they take from the pass.
struct IndirectExecutionStart {
    LaunchHeader header = LaunchHeader{}.set<LaunchHeader::StartsCommands>();
    LaunchProgram mark = LaunchProgram{}.set<LaunchProgram::IndirectCommand>();
    std::uint32_t reserved[6] = {};
    LaunchProgram passProgram;  ///< only its address
};
static_assert(sizeof(IndirectExecutionStart) == 36);

/// The pass leaves its stream here to prepare commands. Drivers find the way, too.
struct PreparationLink {
    ComputeJump jump = ComputeJump::to(undecidedTarget);
    std::uint32_t cpuAddress[2] = {};

    static PreparationLink to(std::uint64_t address, const void* cpu) {
        const auto pointer = reinterpret_cast<std::uintptr_t>(cpu);
        return {ComputeJump::to(address), {std::uint32_t(pointer), std::uint32_t(pointer >> 32)}};
    }
};
static_assert(sizeof(PreparationLink) == 16);

/// A range in memory has one. An empty range returns at once.
struct IndirectTrampoline {
    ComputeJump call = ComputeJump::call(undecidedTarget);
    ComputeReturn end;
};
static_assert(sizeof(IndirectTrampoline) == 12);

/// How often the second program runs, in the form of launches whose size lies in memory.
struct IndirectPreparationSize {
    static constexpr std::uint32_t mostThreads = 32;  ///< of a threadgroup
    std::uint32_t grid[3] = {0, 1, 1}, threadsPerThreadgroup[3] = {0, 1, 1};

    static constexpr IndirectPreparationSize of(std::uint32_t commands, std::uint32_t limit) {
        const auto threads = limit < mostThreads ? limit : mostThreads;
        return {{commands, 1, 1}, {commands < threads ? commands : threads, 1, 1}};
    }
};
static_assert(sizeof(IndirectPreparationSize) == 24);

/// What both programs get to know.
struct IndirectExecutionRecord {
    std::uint32_t first = 0, last = 0;  ///< the range, when the CPU knows it
    std::uint64_t range = 0;            ///< else its address
    std::uint64_t trampoline = 0;       ///< address
    std::uint8_t inheritsPipeline = 0;
    std::uint8_t gap19[7] = {};
    std::uint64_t pipeline = 0;  ///< that is inherited: address of its `IndirectPipelineRecord`
    std::uint64_t size = 0;      ///< address of an `IndirectPreparationSize`
    std::uint16_t maximumThreads = 0;
    std::uint16_t gap32 = 0;
    std::uint32_t localMemory = 0;  ///< that threadgroups must ask for; 0: as they like
};
static_assert(offsetof(IndirectExecutionRecord, pipeline) == 32);
static_assert(offsetof(IndirectExecutionRecord, maximumThreads) == 48);
static_assert(sizeof(IndirectExecutionRecord) == 56);

/// Their argument slots.
struct IndirectExecutionSlots {
    static constexpr std::uint32_t record = 52, commands = 53;
};

}  // namespace Zarn
