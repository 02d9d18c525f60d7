#include "platform/gpu/record_check.h"

#include <algorithm>
#include <utility>

#include "driver/hardware/resource_usage.h"
#include "platform/gpu/arena.h"
#include "platform/gpu/command_memory.h"
#include "platform/gpu/format.h"

namespace platform::gpu {

std::uint32_t usageBits(RecordPart part) {
    using namespace Zarn;
    constexpr std::uint32_t byPixels = resourceUsageFragmentRead | resourceUsageFragmentWrite,
                            byAny = resourceUsageEveryStageRead | resourceUsageWrites;
    return part == RecordPart::whole    ? ~0u
           : part == RecordPart::pixels ? byPixels
                                        : byAny & ~byPixels;
}

void RecordCheck::enter(const RecordSegment& entered, RecordPart itsPart) {
    segment = &entered;
    part = itsPart;
    _resources.clear();
    _groups.reset();
    _lastResident = 0;
}

void RecordCheck::fault(const std::string& text) { add(formatted("#%zu: ", _number) + text); }

void RecordCheck::fault(std::uint64_t address, const std::string& text) {
    add(formatted("#%zu at %llx: ", _number, wide(address)) + text);
}

/// One mistake of an encoder shows in every draw: nobody reads more than these.
void RecordCheck::add(const std::string& fault) {
    constexpr std::size_t mostFaults = 50;
    if (_result.faults.empty()) _result.faultyCommand = _number;
    if (_result.faults.size() < mostFaults) _result.faults.push_back(fault);
}

void RecordCheck::print(const std::string& text) {
    if (_print) _result.text += formatted("#%zu ", _number) + text + '\n';
}

void RecordCheck::print(std::uint64_t address, const std::string& text) {
    if (_print) _result.text += formatted("   %llx  ", wide(address)) + text + '\n';
}

/// The list is read when something asks for the first time, and searched for groups only when a
/// resource does not stand in it: most records need neither.
std::optional<std::uint32_t> RecordCheck::listedUsage(std::uint32_t resourceID) {
    if (!segment) return std::nullopt;
    if (_resources.empty()) {
        for (const auto& [resource, usage] : segment->resources) _resources[resource] |= usage;
        for (const auto set : submission.residencySets) _resources[set];
    }
    const auto found = _resources.find(resourceID);
    return found == _resources.end() ? std::nullopt : std::optional(found->second);
}

/// Most of what no list names lies in a group that the driver has in all of them. A thread
/// remembers it, since looking for groups stops others.
bool RecordCheck::isInGroup(std::uint32_t resourceID) {
    thread_local Ref<ResourceGroup> last;
    if (last && _resources.contains(last->resourceID()) && last->holds(resourceID)) return true;
    if (!_groups) {
        _groups.emplace();
        for (const auto& [resource, usage] : _resources) {
            if (auto group = ResourceGroup::find(resource)) _groups->push_back(std::move(group));
        }
    }
    const auto found =
        std::ranges::find_if(*_groups, [&](const auto& group) { return group->holds(resourceID); });
    if (found == _groups->end()) return false;
    last = *found;
    return true;
}

bool RecordCheck::resident(std::uint32_t resourceID) {
    if (listedUsage(resourceID)) return true;
    if (!isInGroup(resourceID)) return false;
    _resources[resourceID];  // found at once the next time
    return true;
}

/// What groups make resident may be used in any way, and memory of command buffers is nobody
/// else's.
bool RecordCheck::mayUse(std::uint32_t resourceID, std::uint32_t usage) {
    if (listedUsage(resourceID).value_or(0) & usage) return true;
    if (!isInGroup(resourceID) && !commandMemory().holds(resourceID)) return false;
    _resources[resourceID] = ~0u;  // found at once the next time
    return true;
}

/// Who writes in both halves is listed as a writer of the second.
bool RecordCheck::mayWrite(std::uint32_t resourceID) {
    using namespace Zarn;
    return mayUse(resourceID,
                  part == RecordPart::pixels ? +resourceUsageFragmentWrite : +resourceUsageWrites);
}

bool RecordCheck::isOfDriver(std::uint32_t resourceID) {
    return listedUsage(resourceID) == Zarn::resourceUsageDriverPrograms;
}

const std::uint8_t* RecordCheck::memory(std::uint64_t address, std::uint64_t size,
                                        const char* what) {
    const auto* found = _memory.find(address);
    if (!found) {
        fault(address, formatted("%s is in no allocation", what));
        return nullptr;
    }
    if (found->resourceID != _lastResident) {
        if (!resident(found->resourceID)) {
            fault(address,
                  formatted("%s lies in resource %u, which is not resident for this record", what,
                            found->resourceID));
            return nullptr;
        }
        if (part != RecordPart::whole &&
            !mayUse(found->resourceID, usageBits(part) | Zarn::resourceUsageDriverPrograms)) {
            fault(address, formatted("%s lies in resource %u, which is listed for the other half",
                                     what, found->resourceID));
            return nullptr;
        }
        _lastResident = found->resourceID;
    }
    const auto* bytes = _memory.cpu(address, size);
    if (!bytes) fault(address, formatted("%s reaches over the end of its resource", what));
    return bytes;
}

void RecordCheck::dropStrayWrites() {
    if (std::exchange(hasStrayWrites, false)) arena().dropStrayWrites();
}

void RecordCheck::resource(std::uint32_t resourceID, const char* what) {
    if (!resident(resourceID)) {
        fault(formatted("%s is resource %u, which is not resident for this record", what,
                        resourceID));
    }
}

}  // namespace platform::gpu
