#include "platform/gpu/compute_kernels.h"

#include "driver/hardware/compute_words.h"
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
    const auto left = launch.buffer<std::uint32_t>(Slots::left)[0];
    const auto right = launch.buffer<std::uint32_t>(Slots::right)[0];
    const auto targets = holds(left, comparison, right) ? Slots::whenTrue : Slots::whenFalse;
    launch.buffer<Zarn::ComputeJump>(Slots::link)[0] =
        Zarn::ComputeJump::to(launch.buffer<std::uint64_t>(targets)[0]);
}

}  // namespace platform::gpu
