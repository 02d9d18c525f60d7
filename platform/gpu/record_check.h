/// What the walker and the interpreters know while they work on one kernel command: the submission,
/// what is resident, and where findings go.
#pragma once

#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "platform/gpu/address_lookup.h"
#include "platform/gpu/free_choice.h"
#include "platform/gpu/resource_group.h"
#include "platform/gpu/walker.h"

namespace platform::gpu {

/// What of a record can begin by itself. Fast passes have pixels alone, other passes both halves;
/// but one whose vertices clear all is whole, as is all that is no pass.
enum class RecordPart : std::uint8_t { whole, vertices, pixels };
/// Where records have something for each half, what is whole takes the first.
constexpr std::size_t halfOf(RecordPart part) { return part == RecordPart::pixels; }
/// The bits of a usage that speak of it.
std::uint32_t usageBits(RecordPart part);

class RecordCheck {
public:
    RecordCheck(const Submission& submission, std::size_t number, bool print, WalkResult& result)
        : submission(submission), _number(number), _print(print), _result(result) {}

    /// From here on these are resident, and the submission's residency sets. `part`: that is read
    /// or played.
    void enter(const RecordSegment& segment, RecordPart part = RecordPart::whole);

    void fault(const std::string& text);
    void fault(std::uint64_t address, const std::string& text);
    std::size_t faultCount() const { return _result.faults.size(); }
    bool prints() const { return _print; }
    void print(const std::string& text);
    void print(std::uint64_t address, const std::string& text);

    /// Where the range lies in memory; null with a fault unless it is inside one resident resource.
    const std::uint8_t* memory(std::uint64_t address, std::uint64_t size, const char* what);
    /// The same for memory that may be absent: address 0 is fine.
    void memoryOrNone(std::uint64_t address, std::uint64_t size, const char* what) {
        if (address != 0) memory(address, size, what);
    }
    void resource(std::uint32_t resourceID, const char* what);
    /// Whether the record lists the resource as one that it writes.
    bool mayWrite(std::uint32_t resourceID);
    /// Whether the driver alone uses it. Its bindings lead there where the application has none.
    bool isOfDriver(std::uint32_t resourceID);

    /// Of what may happen in any order while the record runs.
    FreeChoice choice() const { return FreeChoice(submission.number << 16 ^ _number); }

    const Submission& submission;
    const RecordSegment* segment = nullptr;
    RecordPart part = RecordPart::whole;
    /// A program has written to a compressed texture: that stays in caches until they are flushed.
    bool hasCompressedTexels = false;
    /// One has written to a reservation, perhaps where it has no memory.
    bool hasStrayWrites = false;
    /// Nothing may be left of those. With many pages that is slow, so most records do without.
    void dropStrayWrites();

private:
    void add(const std::string& fault);
    bool resident(std::uint32_t resourceID);
    std::optional<std::uint32_t> listedUsage(std::uint32_t resourceID);
    bool mayUse(std::uint32_t resourceID, std::uint32_t usage);
    bool isInGroup(std::uint32_t resourceID);

    const std::size_t _number;
    const bool _print;
    WalkResult& _result;
    std::unordered_map<std::uint32_t, std::uint32_t> _resources;  ///< and how they are used
    std::optional<std::vector<Ref<ResourceGroup>>> _groups;       ///< in the list of the record
    AddressLookup _memory;
    std::uint32_t _lastResident = 0;  ///< most addresses lie in the resource of the one before
};

/// Checks and prints the body of an encoder record that is executed; its size is right.
void walkBody(RecordCheck& check, Zarn::CommandType type, const std::uint8_t* body,
              WalkDepth depth = WalkDepth::all);

}  // namespace platform::gpu
