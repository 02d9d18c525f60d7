/*
 * Enlarges a threadgroup so that a core can keep more of its threads busy. Each round works out
 * the next size for every side, takes the one with the fewest threads and keeps it unless
 * occupancy falls. The search ends at a multiple of 32 threads that is large enough, or when no
 * step fits the limits.
 */
#include "driver/compute/threadgroup_shape.h"

#include <algorithm>

#include "driver/common/bits.h"

namespace Zarn {
namespace {

constexpr std::uint32_t simdGroup = 32;
using Sides = std::array<std::uint32_t, 3>;

/// The largest side; of equal ones the first.
std::size_t largest(const Sides& sides) {
    return std::size_t(std::max_element(sides.begin(), sides.end()) - sides.begin());
}

/// The next size of one side, and the threads that the threadgroup then has.
struct Step {
    std::uint32_t side, threads;
    // Markers in place of a thread count. They lose against real counts in the minimum, and end
    // the search if they exceed `maximumThreads`.
    static constexpr std::uint32_t leavesGrid = 0xFFFE, impossible = 0xFFFF;
};

Step nextStep(const Sides& threadgroup, const Sides& grid, std::size_t side) {
    const auto threads = threadgroup[0] * threadgroup[1] * threadgroup[2];
    const auto others = threads / threadgroup[side];
    // A multiple of 32 stays one: 8 x 8 goes to 96 threads, so a side becomes 12.
    if (threads % simdGroup == 0) {
        const auto target = threads + simdGroup, wanted = target / others;
        if (target % others != 0) return {wanted, Step::impossible};
        return {wanted, wanted > grid[side] ? Step::leavesGrid : target};
    }
    // Adds the lowest set bit, which brings in factors of two: 5, 6, 8, 16.
    const auto wanted = threadgroup[side] + (threadgroup[side] & (0 - threadgroup[side]));
    return {wanted, wanted > grid[side] ? Step::impossible : wanted * others};
}

}  // namespace

ComputeSize directTGSizeOptimization(ComputeSize size, const ComputeSize& gridSize,
                                     const ThreadgroupLimits& limits) {
    Sides threadgroup{size.x, size.y, size.z};
    const Sides grid{gridSize.x, gridSize.y, gridSize.z};
    auto threads = std::uint32_t(size.count());
    // With 2048 resident threads and 32 threadgroups, 64 threads each fill the core.
    const auto enough = divideUp(limits.residentThreads, limits.threadgroups);
    const auto isGood = [&] { return threads >= enough && threads % simdGroup == 0; };
    // Zero threads must leave here, before the divisions below.
    if (threads == 0 || isGood()) return size;

    // The part of the core's threads that run.
    const auto occupancy = [&](std::uint32_t count) {
        const auto groups = std::min(limits.residentThreads / count, limits.threadgroups);
        return float(groups * count) / float(limits.residentThreads);
    };
    auto best = occupancy(threads);
    const bool isCube = size.x == size.y && size.y == size.z;
    // A cube has no longest side to extend, so the grid decides.
    const auto preferred = largest(isCube ? grid : threadgroup), second = largest(grid);
    do {
        std::array<Step, 3> steps;
        for (std::size_t i = 0; i < steps.size(); ++i) steps[i] = nextStep(threadgroup, grid, i);
        const auto cheapest = std::size_t(
            std::min_element(steps.begin(), steps.end(),
                             [](const Step& a, const Step& b) { return a.threads < b.threads; }) -
            steps.begin());
        const auto least = steps[cheapest].threads;
        if (least > limits.maximumThreads) break;
        // With the limits above, 8 x 4 in a grid of 64 x 64 reaches 64 threads by either side; the
        // longer one wins, giving 16 x 4.
        const auto side = steps[preferred].threads == least ? preferred
                          : steps[second].threads == least  ? second
                                                            : cheapest;
        const auto next = occupancy(least);
        if (next < best) break;
        threadgroup[side] = steps[side].side;
        threads = least;
        best = next;
    } while (!isGood());
    return {threadgroup[0], threadgroup[1], threadgroup[2]};
}

}  // namespace Zarn
