/*
 * Does in plain code what three of the driver's programs do, with arguments and results in the
 * buffers of the launch. One picks where the control stream goes on, one settles the sizes of
 * launches to come, and one sets a marker. They share no state and rely on the slots being bound.
 */
#include "platform/gpu/compute_kernels.h"

#include "driver/hardware/compute_words.h"
#include "driver/hardware/threadgroup_requests.h"
#include "platform/gpu/stand_in.h"

namespace platform::gpu {
namespace {

bool holds(std::uint32_t left, Zarn::PredicateComparison comparison, std::uint32_t right) {
    using enum Zarn::PredicateComparison;
    switch (comparison) {
        case greaterOrEqual:
            return left >= right;
        case less:
            return left < right;
        case equal:
            return left == right;
        case lessOrEqual:
            return left <= right;
        case greater:
            return left > right;
        case notEqual:
            return left != right;
    }
    return false;
}

}  // namespace

void writeDecidedLink(Launch& launch, Zarn::PredicateComparison comparison) {
    using Slots = Zarn::PredicateSlots;
    const auto left = launch.buffer<const std::uint32_t>(Slots::left)[0];
    const auto right = launch.buffer<const std::uint32_t>(Slots::right)[0];
    // With 3 on the left, 5 on the right and `less`, the jump goes to the address in the
    // `whenTrue` slot. A comparison outside the enumeration counts as false.
    const auto targets = holds(left, comparison, right) ? Slots::whenTrue : Slots::whenFalse;
    launch.buffer<Zarn::ComputeJump>(Slots::link)[0] =
        Zarn::ComputeJump::to(launch.buffer<const std::uint64_t>(targets)[0]);
}

void answerThreadgroupRequests(Launch& launch) {
    using Slots = Zarn::ThreadgroupRequestSlots;
    const auto requests = launch.buffer<const Zarn::ThreadgroupRequest>(Slots::requests);
    const auto count = launch.buffer<const std::uint16_t>(Slots::count)[0];
    for (std::size_t i = 0; i < count; ++i) {
        const auto& request = requests[i];
        const auto size = launch.at<const std::uint32_t>(request.size);
        const auto chosen = launch.at<std::uint32_t>(request.chosen);
        for (std::size_t side = 0; side < 3; ++side) {
            // Six words come out: the grid in threads, then the threadgroup. A request in threads
            // already has both in `size`; otherwise `size` counts threadgroups and is multiplied.
            const auto threads = request.sizeInThreads ? size[3 + side] : request.threads[side];
            chosen[side] = request.sizeInThreads ? size[side] : size[side] * threads;
            chosen[3 + side] = threads;
        }
        // A core takes only so many at once: they should be large enough to fill it.
        const auto isSmall = [&] {
            const auto threads = chosen[3] * chosen[4] * chosen[5];
            // Zero threads would double forever. With 8 threads, a maximum of 512, 16 threadgroups
            // a core and 1024 resident threads, the width doubles until 64 * 16 reaches 1024.
            return threads != 0 && 2 * threads <= request.maximumThreads &&
                   threads * request.coreThreadgroups < request.residentThreads;
        };
        while (isSmall()) chosen[3] *= 2;
    }
}

void markProgress(Launch& launch) { launch.buffer<std::uint8_t>(Zarn::progressMarkerSlot)[0] = 1; }

}  // namespace platform::gpu
