#include "platform/gpu/open_records.h"

#include <algorithm>

#include "driver/hardware/kernel_records.h"
#include "driver/hardware/resource_usage.h"
#include "platform/gpu/read.h"

namespace platform::gpu {
namespace {

using namespace Zarn;

/// Whether one of them writes what both use.
bool meetInMemory(const std::vector<ResourceUse>& some, const std::vector<ResourceUse>& others) {
    for (auto a = some.begin(), b = others.begin(); a != some.end() && b != others.end();) {
        if (a->resource == b->resource && (a->usage | b->usage) & resourceUsageWrites) return true;
        a->resource < b->resource ? ++a : ++b;
    }
    return false;
}

struct Fences {
    std::vector<std::uint16_t> waits, updates;
};

Fences fencesOf(const Submission& submission, const RecordSegment& segment,
                const ZarnStreamHardwareCommandRec& record) {
    if (record.fenceBlockSize == 0) return {};
    const auto* next =
        submission.sideband.data() + segment.sidebandOffset + record.fenceBlockOffset;
    const auto block = read<FenceBlock>(next);
    next += sizeof block;
    const auto list = [&](std::size_t count) {
        std::vector<std::uint16_t> fences(count);
        for (auto& fence : fences) {
            fence = read<std::uint16_t>(next);
            next += sizeof fence;
        }
        return fences;
    };
    auto waits = list(block.waits[0] + block.waits[1]);
    return {std::move(waits), list(block.updates[0] + block.updates[1])};
}

struct Order {
    ZarnStreamHardwareCommandRec header;
    Fences fences;
};

/// Object and mesh functions run in front of their pass, and have headers of their own. A barrier
/// that one of these lacks does not hold the functions back.
Order orderOf(const OpenRecord& record) {
    const auto fencesBy = [&](const ZarnStreamHardwareCommandRec& header) {
        return fencesOf(record.owner->submission, *record.segment, header);
    };
    auto header = read<ZarnStreamHardwareCommandRec>(&record.bytes[sizeof(KernelCommandHeader)]);
    auto fences = fencesBy(header);
    if (header.type == CommandType::renderWithGeometryEmulation) {
        const auto functions = read<GeometryEmulationRec>(
            &record.bytes[encoderRecordFront + sizeof(ZarnRenderCommandRec)]);
        for (const auto& command : functions.commands) {
            const auto own = read<ZarnStreamHardwareCommandRec>(command);
            const auto waits = fencesBy(own).waits;
            fences.waits.insert(fences.waits.end(), waits.begin(), waits.end());
            header.backFacingAfterStages &= own.backFacingAfterStages;
            header.backFacingBeforeStages &= own.backFacingBeforeStages;
            header.workKindA &= own.workKindA;
            header.workKindB &= own.workKindB;
        }
    }
    return {header, std::move(fences)};
}

/// What barriers find of it. A stage of a render pass is taken for over when that half is whose
/// word names it, so it only counts in the word of the half that does it. Where vertices clear all,
/// the other half has nothing to do.
std::uint32_t stagesOf(const OpenRecord& record, const ZarnStreamHardwareCommandRec& header) {
    const auto first = header.workKindA, second = header.workKindB;
    const auto isFastClear = [&] {
        return header.type == CommandType::render &&
               read<ZarnTACommandRec>(&record.bytes[encoderRecordFront]).fastClear;
    };
    const bool hasHalves = header.type != CommandType::compute &&
                           header.type != CommandType::machineLearning && !isFastClear();
    return hasHalves ? (first & vertexStages) | (second & pixelStages) | (first & second) : first;
}

/// Whether the record is there to tell when all the work before it is over.
bool isTimestamp(const OpenRecord& record, CommandType type) {
    constexpr auto flag =
        encoderRecordFront + offsetof(ZarnComputeCommandRec, commandBufferTimestamp);
    return type == CommandType::compute && record.bytes[flag] != 0;
}

}  // namespace

void OpenRecords::add(const OpenRecord& record) {
    const auto& submission = record.owner->submission;
    if (isEmpty()) _choice = FreeChoice(submission.number);
    auto [header, fences] = orderOf(record);
    const auto arrival = _arrivals++;
    // It is never executed, and nobody waits for it, nor for others because of it.
    if (header.skip) return _waiting.push_back({record, arrival, {}, {}, 0, false});
    Waiting added{.record = record,
                  .arrival = arrival,
                  .resources = {record.segment->resources.begin(), record.segment->resources.end()},
                  .updates = std::move(fences.updates),
                  .stages = stagesOf(record, header),
                  .isTimestamp = isTimestamp(record, header.type)};
    // In version 4 of the API, applications order what their work shares, as they do with untracked
    // resources in the classic one. The driver does the rest with memory of its own, and by the
    // counters it resolves.
    std::erase_if(added.resources, [&](const ResourceUse& use) {
        if (!submission.isVersion4) return (use.usage & resourceUsageUntracked) != 0;
        return !(use.usage & (resourceUsageCounters | resourceUsageInternal));
    });
    std::ranges::sort(added.resources, {}, &ResourceUse::resource);

    const auto block = [&](std::uint32_t after, std::uint32_t before) {
        for (auto& earlier : _waiting) {
            if (earlier.stages & after) earlier.blockedStages |= before;
        }
    };
    block(header.backFacingAfterStages, header.backFacingBeforeStages);
    for (const auto& earlier : _waiting) {
        const bool hasFence =
            std::ranges::find_first_of(earlier.updates, fences.waits) != earlier.updates.end();
        if (hasFence || added.isTimestamp || earlier.blockedStages & added.stages ||
            meetInMemory(earlier.resources, added.resources)) {
            added.waits.push_back(earlier.arrival);
        }
    }
    _waiting.push_back(std::move(added));
    block(header.frontFacingAfterStages, header.frontFacingBeforeStages);
}

/// The first one never waits. A timestamp that may begin goes in front of all others.
OpenRecord OpenRecords::take() {
    const auto mayBegin = [&](const Waiting& record) {
        return std::ranges::none_of(_waiting, [&](const Waiting& other) {
            return std::ranges::find(record.waits, other.arrival) != record.waits.end();
        });
    };
    const auto timestamp = std::ranges::find_if(
        _waiting, [&](const Waiting& record) { return record.isTimestamp && mayBegin(record); });
    auto next = timestamp != _waiting.end() ? std::size_t(timestamp - _waiting.begin())
                                            : _choice.among(_waiting.size());
    while (!mayBegin(_waiting[next])) next = (next + 1) % _waiting.size();
    const auto record = _waiting[next].record;
    _waiting.erase(_waiting.begin() + std::ptrdiff_t(next));
    return record;
}

}  // namespace platform::gpu
