/*
 * Turns what programs spill and what preemption has to save into size classes and counts for the
 * kernel's descriptor, where the largest need counts. SpillParamsCommon works out a program's
 * class and occupancy once; SpillInfoGen2 takes these and the dispatches of a command, lifts its
 * marks through raise, which notes a change, and encode writes them out only after one.
 * SharedSpillNeeds gathers the same kind of needs from several threads in atomics. Its raise keeps
 * larger values that the descriptor already has, while encode overwrites them, so on one
 * descriptor encode has to come first.
 */
#include "driver/submission/spill_info.h"

#include <algorithm>

#include "driver/common/bits.h"

namespace Zarn {
namespace {

constexpr std::uint32_t threadsOfSIMDGroup = 32;
constexpr std::uint32_t mostThreadgroups = 96;

/// Local memory comes in these steps.
constexpr auto localMemorySteps = [] {
    std::array<std::uint32_t, 35> steps{256, 512, 1024, 2048, 4096};
    // From 6144 on the steps are 2048 apart. The last, at i = 34, is 65536, which is all of
    // localMemoryOfCore.
    for (std::uint32_t i = 5; i < steps.size(); ++i) steps[i] = 6144 + 2048 * (i - 5);
    return steps;
}();

// The table must ascend for the search. 5000 becomes 6144, 0 becomes 256, and sizes above the last
// step come back unchanged.
std::uint32_t roundUpToStep(std::uint32_t bytes) {
    const auto* step = std::lower_bound(localMemorySteps.begin(), localMemorySteps.end(), bytes);
    return step == localMemorySteps.end() ? bytes : *step;
}

/// SIMD groups that a core's registers suffice for.
std::uint32_t simdGroupsFor(std::uint32_t registers) {
    // Registers count in fours, and 0 would divide by zero, so callers rule it out. For 64
    // registers half is 416; 832 rounded up to a multiple of 64 stays 832, which makes 26 SIMD
    // groups. The cap of 3072 threads makes 96 the most, and the result is even in any case.
    const auto half = 6656 / divideUp(registers, 4);
    return std::min((2 * half + 62) / 64 * 64, 3072u) / threadsOfSIMDGroup;
}

}  // namespace

// The class is the index of the first limit that is not below the size: 3200 bytes get class 4,
// for 4096. The last limit is exactly mostSpillBytesPerThread for 32 threads. Anything larger
// answers 0, the same as no memory at all.
std::uint32_t spillSizeClass(std::uint64_t bytes) {
    constexpr std::uint32_t limits[] = {0,      1024,   2048,    3072,   4096,   8192,
                                        12288,  16384,  32768,   65536,  131072, 196608,
                                        262144, 524288, 2097152, 4194304};
    const auto* limit = std::lower_bound(std::begin(limits), std::end(limits), bytes);
    return limit == std::end(limits) ? 0 : std::uint32_t(limit - limits);
}

std::uint32_t spillOccupancy(std::uint32_t registers) {
    // A count of 0 registers stands for the most threadgroups, giving 97, and never reaches the
    // division in simdGroupsFor. 64 registers give 27.
    return (registers == 0 ? mostThreadgroups : simdGroupsFor(registers)) + 1;
}

bool SpillConfig::mergeFrom(const SpillConfig& other) {
    bool grew = false;
    for (std::size_t i = 0; i < counters.size(); ++i) {
        // Compared before the counter is overwritten; afterwards growth could no longer be seen.
        grew |= other.counters[i] > counters[i];
        counters[i] = std::max(counters[i], other.counters[i]);
    }
    return grew;
}

SpillParamsCommon::SpillParamsCommon(std::uint32_t spillBytes, std::uint32_t invariantBytes,
                                     std::uint32_t registers)
    : bytes(spillBytes), invariantBytes(invariantBytes) {
    // Class and occupancy stay 0 here, yet spills() is still true if there are invariant bytes, so
    // users of this must cope with an occupancy of 0.
    if (spillBytes == 0) return;
    sizeClass = spillSizeClass(std::uint64_t(spillBytes) * threadsOfSIMDGroup);
    occupancy = spillOccupancy(registers);
}

// ---- Programs of a whole device

namespace {

void raiseShared(std::atomic<std::uint32_t>& mark, std::uint32_t value) {
    auto known = mark.load();
    // A failed exchange reloads `known`, so the loop ends as soon as another thread has stored
    // something at least as large, and a smaller value never replaces a larger one.
    while (known < value && !mark.compare_exchange_weak(known, value)) {
    }
}

}  // namespace

void SharedSpillNeeds::add(const SpillParamsCommon& program) {
    if (!program.spills()) return;
    raiseShared(_occupancy[program.sizeClass], program.occupancy);
    raiseShared(_invariantBytes, program.invariantBytes);
    // Set last: a thread that sees the flag in raise also sees the marks of the program that set
    // it.
    _areAny = true;
}

void SharedSpillNeeds::raise(ZarnSpillDesc& descriptor, std::uint64_t driverPrograms) const {
    if (!_areAny) return;
    constexpr auto larger = [](std::uint32_t a, std::uint32_t b) { return std::max(a, b); };
    descriptor.driverPrograms = driverPrograms;
    descriptor.spillClass = larger(
        descriptor.spillClass, spillSizeClass(std::uint64_t(_invariantBytes) * threadsOfSIMDGroup));
    for (std::size_t i = 0; i < _occupancy.size(); ++i) {
        descriptor.occupancy[i] = larger(descriptor.occupancy[i], _occupancy[i]);
    }
}

// ---- Programs of a command

void SpillInfoGen2::raise(std::uint32_t& mark, std::uint32_t value) {
    if (value <= mark) return;
    mark = value;
    _changed = true;
}

void SpillInfoGen2::checkSpillParams(const SpillParamsCommon& program) {
    if (!program.spills()) return;
    raise(counters.counters[program.sizeClass], program.occupancy);
    // No thread count is known here, so the limit is set to 32 whatever the program.
    if (_tracksSIMDGroups) _simdGroupLimit = threadsOfSIMDGroup;
    raise(_invariantBytes, program.invariantBytes);
}

void SpillInfoGen2::checkSpillParamsForCompute(const SpillParamsCommon& program,
                                               std::uint32_t threads) {
    if (!program.spills()) return;
    if (program.occupancy != 0) {
        raise(counters.counters[program.sizeClass], program.occupancy);
        if (_tracksSIMDGroups) {
            // 256 threads make 8 SIMD groups, unless the occupancy is lower. With an unknown
            // thread count the limit becomes 32 instead.
            const auto groups = std::min(divideUp(threads, threadsOfSIMDGroup), program.occupancy);
            _simdGroupLimit = threads == 0 ? threadsOfSIMDGroup : std::max(_simdGroupLimit, groups);
        }
    }
    raise(_invariantBytes, program.invariantBytes);
}

// ---- Preemption

namespace {

// Keeps 0 registers away from the division in simdGroupsFor. 8 registers already reach its cap of
// 96, so smaller counts lose nothing by being raised.
constexpr std::uint32_t leastRegisters = 8;

std::uint32_t simdGroupsOf(const SpillInfoGen2::Dispatch& dispatch) {
    const auto groups =
        std::min(simdGroupsFor(std::max(dispatch.registers, leastRegisters)), threadsOfSIMDGroup);
    return dispatch.threads != 0 ? std::min(divideUp(dispatch.threads, threadsOfSIMDGroup), groups)
                                 : groups;
}

// The tightest of the limits by memory, registers and mostThreadgroups, plus 2, but no more than
// the dispatch has. With 5000 bytes of local memory (a step of 6144, so 10 fit), 64 registers (27)
// and plenty of threads that is 12; a dispatch of only 2 threadgroups gets 2.
std::uint32_t threadgroupsOf(const SpillInfoGen2::Dispatch& dispatch) {
    auto byMemory = mostThreadgroups, byCount = mostThreadgroups;
    if (dispatch.localMemory != 0 && !dispatch.areCommands) {
        byMemory = localMemoryOfCore / roundUpToStep(dispatch.localMemory);
    }
    if (dispatch.threads != 0 && dispatch.totalThreads != 0 && dispatch.countThreadgroups) {
        byCount = divideUp(dispatch.totalThreads, dispatch.threads);
    }
    const auto byRegisters = simdGroupsFor(std::max(dispatch.registers, leastRegisters)) | 1;
    return std::min(byCount, std::min({byMemory, byRegisters, mostThreadgroups}) + 2);
}

std::uint32_t memoryOf(const SpillInfoGen2::Dispatch& dispatch) {
    return dispatch.areCommands ? localMemoryOfCore / 2 : dispatch.localMemory;
}

}  // namespace

std::uint32_t CalculateLocalMemoryForUSCMaxTG(std::uint32_t threadgroups) {
    // Steps ascend, so the first match is the smallest that will do: for 12 threadgroups 4096
    // still lets 16 fit, and 6144 lets 10. For 0 no step matches, and the whole local memory is
    // the answer.
    for (const auto step : localMemorySteps) {
        if (localMemoryOfCore / step <= threadgroups) return step;
    }
    return localMemoryOfCore;
}

void SpillInfoGen2::checkPreemption(const Dispatch& dispatch) {
    // The marks only rise, so repeating the same dispatch could not change them.
    if (_lastChecked == dispatch) return;
    _lastChecked = dispatch;
    savePreempted(dispatch, memoryOf(dispatch), threadgroupsOf(dispatch), simdGroupsOf(dispatch));
}

std::uint32_t SpillInfoGen2::checkPreemptionAndLimitThreadgroups(const Dispatch& dispatch) {
    constexpr std::uint32_t most = 32, threadsOfCore = 3072;
    auto threadgroups = threadgroupsOf(dispatch);
    auto memory = memoryOf(dispatch);
    // Uses the same margin of 2 as threadgroupsOf. With 8 registers, 256 threads, no local memory
    // and an unknown total, 96 threadgroups are first cut to 34 with 2048 bytes, then to 14 with
    // 6144, because 3072 / 256 is 12.
    const auto limit = [&](std::uint32_t count) {
        if (threadgroups <= count + 2) return;
        threadgroups = count + 2;
        memory = CalculateLocalMemoryForUSCMaxTG(count);
    };
    limit(most);
    if (dispatch.threads != 0) limit(divideUp(threadsOfCore, dispatch.threads));
    savePreempted(dispatch, memory, threadgroups, simdGroupsOf(dispatch));
    return memory;
}

void SpillInfoGen2::savePreempted(const Dispatch& dispatch, std::uint32_t memory,
                                  std::uint32_t threadgroups, std::uint32_t simdGroups) {
    constexpr std::uint32_t headerBytes = 384, registerBytes = 128, page = 2048;
    const auto registers = std::max(dispatch.registers, leastRegisters) * registerBytes;
    const auto unit = std::max(simdGroups * registerBytes, 256u);
    // The OR rounds registers up to a multiple of four: 10 take 1920 bytes with the header, just
    // as 12 do. For 8 SIMD groups that is 15360; 5000 bytes of local memory become 5120 and then
    // 6144, 21504 in all.
    raise(_preemptionBytes, ((registers + headerBytes) | headerBytes) * simdGroups +
                                roundUp(roundUp(memory, unit), page));
    raise(_preemptionThreadgroups, threadgroups);
}

void SpillInfoGen2::mergeFrom(const SpillInfoGen2& other) {
    // A change that is still waiting to be encoded must survive the merge, hence the OR. Whether
    // `other` was encoded does not matter, only whether it raises something here.
    _changed |= counters.mergeFrom(other.counters);
    raise(_invariantBytes, other._invariantBytes);
    raise(_simdGroupLimit, other._simdGroupLimit);
    raise(_preemptionBytes, other._preemptionBytes);
    raise(_preemptionThreadgroups, other._preemptionThreadgroups);
}

// ---- The descriptor

bool SpillInfoGen2::encode(ZarnSpillDesc& descriptor, std::uint64_t driverPrograms) {
    // The descriptor is left as it is, so it must still hold what the previous call wrote. A fresh
    // descriptor gets nothing from an object that has not changed since.
    if (!_changed) return false;
    _changed = false;
    descriptor.driverPrograms = driverPrograms;
    descriptor.spillClass = spillSizeClass(std::uint64_t(_invariantBytes) * threadsOfSIMDGroup);
    descriptor.preemptionSaveClass = spillSizeClass(_preemptionBytes);
    descriptor.preemptionThreadgroups = _preemptionThreadgroups;
    descriptor.simdGroupLimit = _simdGroupLimit;
    for (std::size_t i = 0; i < counters.counters.size(); ++i) {
        descriptor.occupancy[i] = counters.counters[i];
    }
    return true;
}

}  // namespace Zarn
