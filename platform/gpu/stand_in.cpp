/*
 * Gives closures their view of a launch, and keeps the closures by number. An access to a buffer
 * goes from bind point to register pair to address, then through checks against the record and the
 * arena, and comes back as memory that reaches to the end of its resource. A failed check ends the
 * launch with `LaunchFault`. The closures stand in one table behind one lock and are handed out as
 * shared pointers.
 */
#include "platform/gpu/stand_in.h"

#include <algorithm>
#include <cstring>
#include <unordered_map>
#include <utility>

#include "platform/gpu/arena.h"
#include "platform/gpu/format.h"
#include "platform/gpu/free_choice.h"
#include "platform/gpu/record_check.h"
#include "platform/runtime/mutex.h"

namespace platform::gpu {

// ---- What a closure sees

Launch::Launch(RecordCheck& record) : _record(record) {
    // Registers that the state-load program does not set keep this filling, so no closure can
    // count on zeros there.
    std::memset(uniforms.data(), leftOver, sizeof uniforms);
    std::memset(imageStates.data(), leftOver, sizeof imageStates);
    std::memset(samplerStates.data(), leftOver, sizeof samplerStates);
}

void Launch::fault(std::uint64_t address, const std::string& text) const {
    _record.fault(address, text);
    throw LaunchFault();
}

void Launch::noteCompressedTexels() const { _record.hasCompressedTexels = true; }

// The position in the list picks the registers, not the bind point itself: with bind points 3 and
// 7, buffer 7 has registers 2 and 3, the low half first.
std::uint64_t Launch::bufferAddress(std::uint32_t bindPoint) const {
    const auto place = std::find(bindPoints.begin(), bindPoints.end(), bindPoint);
    if (place == bindPoints.end()) {
        fault(0, formatted("a program asks for buffer %u, which it does not describe", bindPoint));
    }
    const auto first = 2 * std::size_t(place - bindPoints.begin());
    return uniforms.at(first) | std::uint64_t{uniforms.at(first + 1)} << 32;
}

// Checks a single byte at the address; `LaunchMemory` checks each index later, against the length
// found here. At byte 256 of a resource of 1024, that leaves 768 bytes.
std::span<std::uint8_t> Launch::memoryFrom(std::uint64_t address, std::size_t alignment,
                                           bool isWritten) const {
    if (!_record.memory(address, 1, "what a program uses")) throw LaunchFault();
    const auto allocation = arena().find(address);
    auto* const start = arena().cpu(address, 1);
    if (!allocation || !start) fault(address, "memory was freed while a program used it");
    if (reinterpret_cast<std::uintptr_t>(start) % alignment != 0) {
        fault(address, formatted("a program uses this as a multiple of %zu", alignment));
    }
    // Skipped for memory taken as `const`, so a closure that only reads must say so in its type.
    if (isWritten && (arena().isReadOnly(address) || !_record.mayWrite(allocation->resourceID))) {
        const auto resource = allocation->resourceID;
        fault(address,
              formatted("\"%s\" writes ", std::string(name).c_str()) +
                  (_record.isOfDriver(resource)
                       ? "where nothing is bound"
                       : formatted("to resource %u, which its record only reads", resource)));
    }
    // Set once, it stays set: later accesses do not clear it.
    _record.hasStrayWrites |= isWritten && arena().isReservation(address);
    return {start, allocation->cpu + allocation->size};
}

// The resource is looked up by `memory`, where the access began, since `address` lies behind it
// and may belong to another one.
void Launch::faultBehind(std::uint64_t memory, std::uint64_t address) const {
    const auto allocation = arena().find(memory);
    const bool isBound = !allocation || !_record.isOfDriver(allocation->resourceID);
    fault(address, isBound ? "a program reaches over the end of a resource"
                           : formatted("\"%s\" needs more than there is where nothing is bound",
                                       std::string(name).c_str()));
}

// ---- All of them

namespace {

struct StandIns {
    Mutex lock;
    std::unordered_map<std::uint32_t, std::shared_ptr<const StandIn>> all;
};

/// Never destroyed: closures may hold objects that need others at the end of the process.
StandIns& standIns() {
    static auto& standIns = *new StandIns;
    return standIns;
}

}  // namespace

void addStandIn(std::uint32_t number, StandIn standIn) {
    auto added = std::make_shared<const StandIn>(std::move(standIn));
    std::lock_guard lock(standIns().lock);
    std::swap(standIns().all[number], added);  // the old one goes when the lock is free again
}

// Whoever holds the result keeps its closure alive, even when another takes its number meanwhile.
// Null for a number that was not added.
std::shared_ptr<const StandIn> findStandIn(std::uint32_t number) {
    std::lock_guard lock(standIns().lock);
    const auto entry = standIns().all.find(number);
    return entry == standIns().all.end() ? nullptr : entry->second;
}

}  // namespace platform::gpu
