/*
 * Checks a submission without executing it, and collects what it finds in one WalkResult. run()
 * steps through the kernel commands and matches encoder records with the segments in order.
 * command() passes such a record to encoderRecord(), which checks its front, its blocks in the
 * sideband buffer and its tail before walkBody() gets the body. Sizes are compared before the data
 * that depends on them is read. A fault may end the check of one command, while the walk goes on
 * with the next as long as a header can be found.
 */
#include "platform/gpu/walker.h"

#include <cstring>

#include "platform/gpu/event.h"
#include "platform/gpu/format.h"
#include "platform/gpu/read.h"
#include "platform/gpu/record_check.h"
#include "platform/runtime/settings.h"

namespace platform::gpu {
namespace {

using namespace Zarn;

constexpr std::size_t roundUp8(std::size_t value) { return (value + 7) / 8 * 8; }

// Good for one walk only: run() moves the result out, and the state of segments and flags is not
// set back. The submission is held by reference and has to outlive the walker.
class Walker {
public:
    Walker(const Submission& submission, bool print, WalkDepth depth)
        : _submission(submission), _print(print), _depth(depth) {}

    WalkResult run();

private:
    void command(RecordCheck& check, const KernelCommandHeader& header, const std::uint8_t* bytes);
    void encoderRecord(RecordCheck& check, const std::uint8_t* bytes, std::size_t size);
    void firstCommandFlag(RecordCheck& check, const ZarnStreamHardwareCommandRec& record);
    std::string fences(RecordCheck& check, const ZarnStreamHardwareCommandRec& record);
    void timestamps(RecordCheck& check, const ZarnStreamHardwareCommandRec& record);
    const std::uint8_t* sidebandBlock(RecordCheck& check, std::uint32_t offset, std::uint32_t size,
                                      std::size_t least, const char* what);

    const Submission& _submission;
    const bool _print;
    const WalkDepth _depth;
    WalkResult _result;
    std::size_t _nextSegment = 0;
    bool _firstCommandTaken = false;
};

// Null for a number that is no type, which the raw bytes of a record may hold. encoderRecord()
// relies on this to refuse such a record before it compares sizes.
const char* name(CommandType type) {
    switch (type) {
        case CommandType::render:
            return "render";
        case CommandType::fastRender:
            return "fast render";
        case CommandType::compute:
            return "compute";
        case CommandType::renderWithGeometryEmulation:
            return "render with geometry emulation";
        case CommandType::machineLearning:
            return "machine learning";
    }
    return nullptr;
}

std::size_t bodySize(CommandType type) {
    switch (type) {
        case CommandType::render:
            return sizeof(ZarnRenderCommandRec);
        case CommandType::fastRender:
            return sizeof(ZarnFastRenderCommandRec);
        case CommandType::compute:
            return sizeof(ZarnComputeCommandRec);
        case CommandType::renderWithGeometryEmulation:
            // The emulation stands right behind the render record, where encoderRecord() and
            // walkBody() read it.
            return sizeof(ZarnRenderCommandRec) + sizeof(GeometryEmulationRec);
        case CommandType::machineLearning:
            return sizeof(MachineLearningCommandRec);
    }
    return 0;
}

WalkResult Walker::run() {
    const auto commands = _submission.commands;
    std::size_t number = 0;
    for (std::size_t at = 0; at < commands.size(); ++number) {
        RecordCheck check(_submission, number, _print, _result);
        const auto header = commandAt(commands, at);
        // Without a header there is no size to step over, so the walk ends here with what was
        // found so far.
        if (!header) {
            check.fault(formatted("no command, with %zu bytes left", commands.size() - at));
            return std::move(_result);
        }
        // Only an exact start counts. If commands begin at 32 and 48, a segment at 40 is never
        // met, and those after it are not met either, since _nextSegment stays where it is. The
        // end of the walk reports this.
        const bool opensSegment = _nextSegment < _submission.segments.size() &&
                                  _submission.segments[_nextSegment].start == at;
        if (opensSegment != (header->command == KernelCommand::encoder)) {
            check.fault(opensSegment ? "a segment that holds no encoder record"
                                     : "an encoder record that is no segment");
        }
        // Entered before the command is checked, since the resources, the expected size and the
        // sideband offset come from the segment.
        if (opensSegment) check.enter(_submission.segments[_nextSegment++]);
        command(check, *header, &commands[at]);
        at += header->size;
    }
    RecordCheck end(_submission, number, _print, _result);
    if (_submission.segmentOpen) end.fault("an encoder record was never closed");
    if (_nextSegment < _submission.segments.size()) end.fault("a segment without a record");
    return std::move(_result);
}

void Walker::command(RecordCheck& check, const KernelCommandHeader& header,
                     const std::uint8_t* bytes) {
    // Answers as well as reports, so that a case can stop before it reads a command of the wrong
    // size.
    const auto sizeIs = [&](std::size_t size) {
        if (header.size != size) check.fault(formatted("%u bytes, not %zu", header.size, size));
        return header.size == size;
    };
    switch (header.command) {
        case KernelCommand::encoder:
            return encoderRecord(check, bytes, header.size);
        case KernelCommand::waitEvent:
        case KernelCommand::signalEvent:
        case KernelCommand::signalEventAgents: {
            if (!sizeIs(sizeof(EventCommand))) return;
            const auto event = read<EventCommand>(bytes).event;
            const bool wait = header.command == KernelCommand::waitEvent;
            check.print(formatted("%s event %u = %llu", wait ? "wait for" : "signal",
                                  event.eventName, wide(event.value)));
            if (!Event::find(event.eventName)) {
                check.fault(formatted("there is no event %u", event.eventName));
            }
            return;
        }
        case KernelCommand::dropGroup:
            if (!sizeIs(sizeof(DropGroupCommand))) return;
            return check.print(formatted("drop group %u", read<DropGroupCommand>(bytes).group));
        case KernelCommand::dashboardFinalize:
            if (sizeIs(sizeof(DashboardFinalizeCommand))) check.print("finalize dashboard");
            return;
        case KernelCommand::updateSparseMapping:
        case KernelCommand::copySparseMapping: {
            if (header.size < sizeof(SparseMappingCommand)) {
                return check.fault("a sparse mapping that is cut off");
            }
            const auto mapping = read<SparseMappingCommand>(bytes);
            // Whole entries only: with 3 of them behind the fixed part, a count of 4 is a fault. A
            // count below the room is none.
            const auto room = (header.size - sizeof mapping) / sizeof(SparseMappingEntry);
            check.print(
                formatted("%s sparse mapping of %u from %u, %u runs",
                          header.command == KernelCommand::updateSparseMapping ? "update" : "copy",
                          mapping.texture, mapping.source, mapping.entryCount));
            if (mapping.entryCount > room) {
                check.fault(formatted("%u entries in room for %zu", mapping.entryCount, room));
            }
            return;
        }
    }
    check.fault(formatted("unknown command %x", std::uint32_t(header.command)));
}

void Walker::encoderRecord(RecordCheck& check, const std::uint8_t* bytes, std::size_t size) {
    if (size < encoderRecordFront) return check.fault("an encoder record that is cut off");
    const auto record = read<ZarnStreamHardwareCommandRec>(bytes + sizeof(KernelCommandHeader));
    if (!name(record.type)) {
        return check.fault(formatted("unknown record type %u", std::uint32_t(record.type)));
    }
    // A record without a group list has no tail at all. Otherwise the fixed part and the list are
    // rounded up together: 20 bytes would take 24.
    const auto tail =
        record.groupListBytes ? roundUp8(sizeof(ResourceGroupTail) + record.groupListBytes) : 0;
    // The sizes have to agree exactly. The reads of the body and the tail below rely on it, so a
    // mismatch ends the check.
    if (record.bodySize != bodySize(record.type) ||
        size != encoderRecordFront + record.bodySize + tail) {
        return check.fault(formatted("a %s record of %zu bytes with a body of %u",
                                     name(record.type), size, record.bodySize));
    }
    if (check.segment && check.segment->size != size) {
        check.fault(
            formatted("the record has %zu bytes, its segment %zu", size, check.segment->size));
    }
    // The label is printed as text below, which would run past the field if there were no zero in
    // it.
    if (!std::memchr(record.label, 0, sizeof record.label)) {
        return check.fault("the label has no end");
    }
    firstCommandFlag(check, record);

    const bool skipped = record.skip != 0;
    check.print(formatted("%s \"%s\"  %zu bytes%s  resources %zu/%u", name(record.type),
                          record.label, size, record.flags & record.firstCommand ? "  first" : "",
                          check.segment ? check.segment->resources.size() : 0,
                          settings().resourceListCapacity) +
                (skipped ? "  skipped" : fences(check, record)));
    const auto* body = bytes + encoderRecordFront;
    if (record.type == CommandType::renderWithGeometryEmulation) {
        const auto functions = read<GeometryEmulationRec>(body + sizeof(ZarnRenderCommandRec));
        // The functions are records with fences and a skip flag of their own. When the pass is
        // skipped, each of them has to be skipped as well, and its fences are not read.
        for (const auto& command : functions.commands) {
            const auto own = read<ZarnStreamHardwareCommandRec>(command);
            if (!skipped) {
                fences(check, own);
            } else if (!own.skip) {
                check.fault("functions run for a pass that is skipped");
            }
        }
    }
    if (skipped) return;
    timestamps(check, record);

    if (tail != 0) {
        const auto groups = read<ResourceGroupTail>(body + record.bodySize);
        // Counted in 64 bits, so that large counts cannot wrap round to a size that seems to fit.
        // The sum is compared with the list before rounding.
        const auto listed = sizeof(std::uint16_t) * std::uint64_t{groups.groupCount} +
                            sizeof(WriteRange) * std::uint64_t{groups.writeRangeCount};
        if (listed != record.groupListBytes) {
            check.fault(formatted("%u groups and %u write ranges in %u bytes", groups.groupCount,
                                  groups.writeRangeCount, record.groupListBytes));
        }
    }
    // At this depth a render pass is checked no further. Other records go on to walkBody(), which
    // gets the depth too.
    if (_depth == WalkDepth::beforeWork && isRenderPass(record.type)) return;
    // Only its segment says what a record may touch; that it has none was reported.
    if (check.segment) walkBody(check, record.type, body, _depth);
}

/// The first record that is executed carries the flag. A skipped one may have taken it before and
/// given it back.
void Walker::firstCommandFlag(RecordCheck& check, const ZarnStreamHardwareCommandRec& record) {
    const bool flagged = record.flags & record.firstCommand;
    const bool expected = _submission.isVersion4 || !_firstCommandTaken;
    // In version 4, each executed record has to be marked. Otherwise only the first executed one
    // is. A skipped record may lack the mark, but may not have it once another was executed:
    // skipped and marked, then executed and marked is fine, and a third with the mark is a fault.
    if (flagged != expected && (!record.skip || flagged)) {
        check.fault(flagged ? "a later record marked as the first"
                            : "the first record is not marked");
    }
    if (!record.skip) _firstCommandTaken = true;
}

/// A block beside the commands, or null after a fault.
const std::uint8_t* Walker::sidebandBlock(RecordCheck& check, std::uint32_t offset,
                                          std::uint32_t size, std::size_t least, const char* what) {
    // The offset in a record counts from where its segment begins in the sideband buffer, or from
    // 0 if there is no segment.
    const auto start = offset + (check.segment ? check.segment->sidebandOffset : 0);
    const auto all = _submission.sideband.size();
    // The start is compared first, so that the subtraction cannot wrap. In a buffer of 100 bytes,
    // a block of 16 at 90 fails, as only 10 are left. The least size lets the caller read the
    // fixed part of its block.
    if (size < least || start > all || size > all - start) {
        check.fault(formatted("%s of %u bytes at %llu in a sideband buffer of %zu", what, size,
                              wide(start), all));
        return nullptr;
    }
    return _submission.sideband.data() + start;
}

std::string Walker::fences(RecordCheck& check, const ZarnStreamHardwareCommandRec& record) {
    if (record.fenceBlockSize == 0) return {};
    const auto* bytes = sidebandBlock(check, record.fenceBlockOffset, record.fenceBlockSize,
                                      sizeof(FenceBlock), "a fence block");
    if (!bytes) return {};
    const auto block = read<FenceBlock>(bytes);
    // A record that is no render pass lacks one half: the one at 0 for a fast render, the one at 1
    // for others. Neither waits nor updates may be counted there.
    const auto missing = record.type == CommandType::fastRender ? 0 : 1;
    if (!isRenderPass(record.type) && (block.waits[missing] | block.updates[missing]) != 0) {
        check.fault("fences of a half that the record does not have");
    }
    const std::uint64_t waits = std::uint64_t{block.waits[0]} + block.waits[1];
    const std::uint64_t updates = std::uint64_t{block.updates[0]} + block.updates[1];
    // Each fence takes 2 bytes, and the list is filled up to a multiple of 8: 2 waits and 1 update
    // make 6 bytes, so 8 follow the block. The numbers are read only when this fits.
    if (sizeof block + roundUp8(2 * (waits + updates)) != record.fenceBlockSize) {
        check.fault(formatted("%llu fences in a block of %u bytes", wide(waits + updates),
                              record.fenceBlockSize));
        return {};
    }
    std::string text;
    for (std::uint64_t i = 0; i < waits + updates; ++i) {
        if (i == 0 && waits != 0) text += "  waits";
        // The waits stand first in the list. With 2 and 1, the text may be "waits 5 7 updates 9".
        // Without waits the updates begin at 0, and without updates the loop ends before this is
        // true.
        if (i == waits) text += "  updates";
        text += formatted(" %u", read<std::uint16_t>(bytes + sizeof block + 2 * i));
    }
    return text;
}

void Walker::timestamps(RecordCheck& check, const ZarnStreamHardwareCommandRec& record) {
    if (record.timestampBlockSize == 0) return;
    const auto* bytes = sidebandBlock(check, record.timestampBlockOffset, record.timestampBlockSize,
                                      sizeof(TimestampBlock), "a timestamp block");
    if (!bytes) return;
    const auto block = read<TimestampBlock>(bytes);
    std::uint64_t samples = 0;
    for (const auto count : block.counts) samples += count;
    // Nothing is filled up here: the block has to end with its last sample, which keeps the reads
    // below inside it.
    if (sizeof block + samples * sizeof(TimestampSample) != record.timestampBlockSize) {
        return check.fault(formatted("%llu timestamps in a block of %u bytes", wide(samples),
                                     record.timestampBlockSize));
    }
    for (std::uint64_t i = 0; i < samples; ++i) {
        const auto sample =
            read<TimestampSample>(bytes + sizeof block + i * sizeof(TimestampSample));
        check.resource(sample.resource, "a timestamp buffer");
    }
}

}  // namespace

WalkResult walk(const Submission& submission, bool print, WalkDepth depth) {
    return Walker(submission, print, depth).run();
}

}  // namespace platform::gpu
