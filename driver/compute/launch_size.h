/// How large a launch is: as the CPU knows it, or as memory says when the GPU gets there.
#pragma once

#include <cstdint>

#include "driver/compute/argument_tables.h"
#include "driver/compute/state_loader.h"

class GantrelTellanResource;

namespace Zarn {

struct LaunchSize {
    LaunchForm form = LaunchForm::direct;
    // What is not known yet is 0.
    ComputeSize threadgroups{}, threads{};      ///< `threads`: of each threadgroup
    ComputeSize grid{};                         ///< in threads
    std::uint64_t address = 0;                  ///< of what memory says
    GantrelTellanResource* resource = nullptr;  ///< holds it; none when it is resident anyway

    static LaunchSize ofThreads(const ComputeSize& grid, const ComputeSize& threads) {
        return {.threads = threads, .grid = grid};
    }
    static LaunchSize ofThreadgroups(const ComputeSize& count, const ComputeSize& threads) {
        return {.threadgroups = count,
                .threads = threads,
                .grid = {count.x * threads.x, count.y * threads.y, count.z * threads.z}};
    }
    /// Memory holds the number of threadgroups.
    static LaunchSize ofThreadgroupsAt(std::uint64_t address, GantrelTellanResource* resource,
                                       const ComputeSize& threads) {
        return {.form = LaunchForm::threadgroupsFromMemory,
                .threads = threads,
                .address = address,
                .resource = resource};
    }
    /// Memory holds the grid in threads, and the threads of a threadgroup.
    static LaunchSize at(std::uint64_t address, GantrelTellanResource* resource) {
        return {.form = LaunchForm::allFromMemory,
                .threads = {1, 1, 1},
                .address = address,
                .resource = resource};
    }
};

/// Whether a threadgroup of that size has no more threads.
constexpr bool hasAtMost(std::uint64_t threads, const TLQSize& size) {
    const auto [width, height, depth] = size;
    return width <= threads && height <= threads && depth <= threads &&
           width * height * depth <= threads;
}

/// The GPU counts the threads of a dispatch with 32 bits in each direction.
constexpr bool isCountable(const TLQSize& threadgroups, const TLQSize& threads) {
    // Every dispatch asks: divisions would take longer than the rest of the call.
    const auto fits = [](std::uint64_t count, std::uint64_t ofEach) {
        std::uint64_t all = 0;
        return !__builtin_mul_overflow(count, ofEach, &all) && all <= ~0u;
    };
    return fits(threadgroups.width, threads.width) && fits(threadgroups.height, threads.height) &&
           fits(threadgroups.depth, threads.depth);
}

/// Which part of the application's dispatch a launch is, for its program. All 0: the whole.
struct DispatchSlice {
    ComputeSize firstThreadgroup, threadgroups;  ///< `threadgroups` and `grid`: of the whole
    ComputeSize firstThread, grid;
    std::uint32_t isSlice;
};
static_assert(sizeof(DispatchSlice) == 52);

/// Where programs find it, in two parts.
struct SizeAddresses {
    std::uint64_t dispatch, threads;
};

}  // namespace Zarn
