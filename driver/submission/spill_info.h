/// How much memory the programs of a command need beside their registers: for what does not fit,
/// and to be saved when the command is preempted. Largest needs count, so encoders report every
/// program and every dispatch, and the record gets the sum of it all in the end.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <optional>

#include "driver/hardware/kernel_records.h"

namespace Zarn {

/// The most that a thread may spill; programs above are refused when they are made.
inline constexpr std::uint32_t mostSpillBytesPerThread = 131072;
/// In bytes: for threadgroups, their images, and registers that find no room elsewhere.
inline constexpr std::uint32_t localMemoryOfCore = 65536;

/// Class of a size in bytes: 0 none, 1 to 15.
std::uint32_t spillSizeClass(std::uint64_t bytes);
/// SIMD groups of a core that run a program with so many registers, plus 1.
std::uint32_t spillOccupancy(std::uint32_t registers);

/// For each size class the largest occupancy.
struct SpillConfig {
    std::array<std::uint32_t, 16> counters{};
    /// True when any counter grew.
    bool mergeFrom(const SpillConfig& other);
};

/// What a program needs; computed once when it is made.
struct SpillParamsCommon {
    SpillParamsCommon() = default;
    /// Sizes in bytes per thread. `invariantBytes`: of what threads have in common.
    SpillParamsCommon(std::uint32_t spillBytes, std::uint32_t invariantBytes,
                      std::uint32_t registers);

    bool spills() const { return bytes != 0 || invariantBytes != 0; }

    std::uint32_t bytes = 0, invariantBytes = 0;
    std::uint32_t sizeClass = 0, occupancy = 0;  ///< of `bytes`
};

/// What any one of many programs may need. They are reported by any thread, and never taken back.
class SharedSpillNeeds {
public:
    void add(const SpillParamsCommon& program);
    /// For a record that may run any of them.
    void raise(ZarnSpillDesc& descriptor, std::uint64_t driverPrograms) const;

private:
    std::array<std::atomic<std::uint32_t>, 16> _occupancy{};
    std::atomic<std::uint32_t> _invariantBytes{0};
    std::atomic<bool> _areAny{false};  ///< most devices have no such programs
};

class SpillInfoGen2 {
public:
    explicit SpillInfoGen2(bool tracksSIMDGroups = false) : _tracksSIMDGroups(tracksSIMDGroups) {}

    void checkSpillParams(const SpillParamsCommon& program);
    /// `threads`: of a threadgroup, 0 when it is not known yet.
    void checkSpillParamsForCompute(const SpillParamsCommon& program, std::uint32_t threads);

    struct Dispatch {
        std::uint32_t registers, localMemory;
        std::uint32_t threads, totalThreads;  ///< of a threadgroup, of all; 0: unknown
        bool countThreadgroups = true;
        bool areCommands = false;  ///< of any programs, which may take any memory
        friend bool operator==(const Dispatch&, const Dispatch&) = default;
    };
    void checkPreemption(const Dispatch& dispatch);
    /// The same for dispatches whose local memory may grow to hold fewer threadgroups back. Answers
    /// what they must ask for.
    std::uint32_t checkPreemptionAndLimitThreadgroups(const Dispatch& dispatch);

    /// For work that becomes part of the same record.
    void mergeFrom(const SpillInfoGen2& other);

    /// True when the descriptor was written: something changed since the last time.
    bool encode(ZarnSpillDesc& descriptor, std::uint64_t driverPrograms);

    SpillConfig counters;

private:
    void raise(std::uint32_t& mark, std::uint32_t value);
    void savePreempted(const Dispatch& dispatch, std::uint32_t memory, std::uint32_t threadgroups,
                       std::uint32_t simdGroups);

    bool _tracksSIMDGroups;
    bool _changed = false;
    std::uint32_t _invariantBytes = 0, _simdGroupLimit = 0;
    std::uint32_t _preemptionBytes = 0, _preemptionThreadgroups = 0;
    std::optional<Dispatch> _lastChecked;  ///< many dispatches need the same
};

/// Local memory with which at most `threadgroups` fit on a core.
std::uint32_t CalculateLocalMemoryForUSCMaxTG(std::uint32_t threadgroups);

}  // namespace Zarn
