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

/// What the kernel keeps in order for a part of a record. In version 4 of the API, applications
/// order what their work shares, as they do with untracked resources in the classic one. The driver
/// does the rest with memory of its own, and by the counters it resolves. Of a pass that writes,
/// each half that uses the resource may be the one that does it.
std::vector<ResourceUse> trackedResources(const OpenRecord& record) {
    const bool isVersion4 = record.owner->submission.isVersion4;
    const auto byPart = usageBits(record.part);
    std::vector<ResourceUse> tracked;
    for (const auto& use : record.segment->resources) {
        const bool isTracked = isVersion4
                                   ? use.usage & (resourceUsageCounters | resourceUsageInternal)
                                   : !(use.usage & resourceUsageUntracked);
        if (isTracked && use.usage & byPart) tracked.push_back(use);
    }
    std::ranges::sort(tracked, {}, &ResourceUse::resource);
    return tracked;
}

struct Fences {
    std::vector<std::uint16_t> waits[2], updates[2];  ///< of each half
};

Fences fencesOf(const Submission& submission, const RecordSegment& segment,
                const ZarnStreamHardwareCommandRec& record) {
    if (record.fenceBlockSize == 0) return {};
    const auto* next =
        submission.sideband.data() + segment.sidebandOffset + record.fenceBlockOffset;
    const auto block = read<FenceBlock>(next);
    next += sizeof block;
    Fences fences;
    const auto readLists = [&](auto& lists, const std::uint32_t(&counts)[2]) {
        for (const std::size_t half : {0, 1}) {
            lists[half].resize(counts[half]);
            for (auto& fence : lists[half]) {
                fence = read<std::uint16_t>(next);
                next += sizeof fence;
            }
        }
    };
    readLists(fences.waits, block.waits);
    readLists(fences.updates, block.updates);
    return fences;
}

std::span<const RecordPart> partsOf(const OpenRecord& record, CommandType type) {
    using enum RecordPart;
    static constexpr RecordPart one[]{whole}, both[]{vertices, pixels}, second[]{pixels};
    if (type == CommandType::fastRender) return second;
    const bool hasBoth =
        isRenderPass(type) && !read<ZarnTACommandRec>(&record.bytes[encoderRecordFront]).fastClear;
    if (hasBoth) return both;
    return one;
}

/// Whether the record is there to tell when all the work before it is over.
bool isTimestamp(const OpenRecord& record, CommandType type) {
    constexpr auto flag =
        encoderRecordFront + offsetof(ZarnComputeCommandRec, commandBufferTimestamp);
    return type == CommandType::compute && record.bytes[flag] != 0;
}

}  // namespace

struct OpenRecords::Order {
    explicit Order(const OpenRecord& record);

    ZarnStreamHardwareCommandRec header;
    Fences fences;
};

/// Object and mesh functions run in front of the vertices of their pass, and have headers of their
/// own. A barrier that one of these lacks does not hold the functions back.
OpenRecords::Order::Order(const OpenRecord& record)
    : header(read<ZarnStreamHardwareCommandRec>(&record.bytes[sizeof(KernelCommandHeader)])),
      fences(fencesOf(record.owner->submission, *record.segment, header)) {
    if (header.type != CommandType::renderWithGeometryEmulation) return;
    const auto functions = read<GeometryEmulationRec>(
        &record.bytes[encoderRecordFront + sizeof(ZarnRenderCommandRec)]);
    for (const auto& command : functions.commands) {
        const auto own = read<ZarnStreamHardwareCommandRec>(command);
        const auto waits = fencesOf(record.owner->submission, *record.segment, own).waits[0];
        fences.waits[0].insert(fences.waits[0].end(), waits.begin(), waits.end());
        header.backFacingAfterStages &= own.backFacingAfterStages;
        header.backFacingBeforeStages &= own.backFacingBeforeStages;
        header.workKindA &= own.workKindA;
    }
}

void OpenRecords::add(OpenRecord record) {
    if (isEmpty()) _choice = FreeChoice(record.owner->submission.number);
    const Order order(record);
    const auto& header = order.header;
    // It is never executed, and nobody waits for it, nor for others because of it.
    if (header.skip) {
        return push({.record = record, .arrival = _arrivals++, .isSkipped = true});
    }
    const auto block = [&](std::uint32_t after, std::uint32_t before) {
        for (auto& earlier : _waiting) {
            if (earlier.stages & after) earlier.blockedStages |= before;
        }
    };
    block(header.backFacingAfterStages, header.backFacingBeforeStages);
    const auto parts = partsOf(record, header.type);
    if (parts.size() > 1) record.pixelWork = std::make_shared<PixelWork>();
    for (const auto part : parts) {
        record.part = part;
        addPart(record, order);
    }
    block(header.frontFacingAfterStages, header.frontFacingBeforeStages);
}

void OpenRecords::addPart(const OpenRecord& part, const Order& order) {
    const auto type = order.header.type;
    const auto half = halfOf(part.part);
    const auto& waits = order.fences.waits[half];
    Waiting added{.record = part,
                  .arrival = _arrivals++,
                  .resources = trackedResources(part),
                  .updates = order.fences.updates[half],
                  .stages = half == 0 ? order.header.workKindA : order.header.workKindB,
                  .isTimestamp = isTimestamp(part, type)};
    for (const auto& earlier : _waiting) {
        const bool isOwnHalf = part.pixelWork && earlier.record.pixelWork == part.pixelWork;
        const bool hasFence =
            std::ranges::find_first_of(earlier.updates, waits) != earlier.updates.end();
        if (isOwnHalf || hasFence || (added.isTimestamp && !earlier.isSkipped) ||
            earlier.blockedStages & added.stages ||
            meetInMemory(earlier.resources, added.resources)) {
            added.waits.push_back(earlier.arrival);
        }
    }
    push(std::move(added));
}

void OpenRecords::push(Waiting part) {
    ++part.record.owner->openRecords;
    _waiting.push_back(std::move(part));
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
    --record.owner->openRecords;
    return record;
}

}  // namespace platform::gpu
