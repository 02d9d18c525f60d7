/*
 * Plays submissions on the host, one small step for each call of goOn. A step waits, plays one
 * stored record, or reads one command: encoders become records in _records, while events and
 * sparse mappings are carried out at once, after the records before them. playOne runs a record
 * between its start and end times and gathers faults in the result of its submission. Once that
 * result has a fault, further records of the submission are not run but kept as unfinished.
 * takeOver hands out the oldest submission when it is read and has no open records, and first
 * reports its unfinished encoders.
 */
#include "platform/gpu/submission_player.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "driver/hardware/mesh_draws.h"
#include "platform/gpu/arena.h"
#include "platform/gpu/compute_interpreter.h"
#include "platform/gpu/event.h"
#include "platform/gpu/read.h"
#include "platform/gpu/record_check.h"
#include "platform/gpu/render_interpreter.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/settings.h"

namespace platform::gpu {
namespace {

using namespace Zarn;

// In 64 bits, so that products with the 32-bit tile numbers of a mapping do not wrap: tile 300000
// begins at byte 4915200000, which 32 bits cannot hold.
constexpr std::uint64_t sparseTileSize = 16384;

/// Samples are u64, one after another from the start of their resource.
void writeTimestamp(std::uint32_t resource, std::uint32_t index, std::uint64_t time) {
    if (resource == CounterSample::none || index == CounterSample::none) return;
    const auto buffer = arena().findResource(resource);
    const std::uint64_t offset = std::uint64_t{8} * index;
    // A sample without a place is dropped and is no fault. Index 3 lies at offset 24 and needs a
    // buffer of at least 32 bytes that the CPU can reach.
    if (!buffer || !buffer->cpu || offset + 8 > buffer->size) return;
    std::memcpy(buffer->cpu + offset, &time, sizeof time);
}

/// Of an encoder's beginning or its end.
using CounterMoment = std::uint32_t CounterSample::*;

std::uint64_t gpuTicks() {
    constexpr std::uint64_t mega = 1'000'000, nanosecondsInMicrosecond = 1000;
    // Ticks per microsecond times nanoseconds, divided by 1000 last so that parts of a microsecond
    // count. At a frequency of 24'000'000, 500 ns give 500 * 24 / 1000 = 12 ticks; dividing first
    // would give 0.
    return nanoseconds(hostTicks()) * (timestampFrequency / mega) / nanosecondsInMicrosecond;
}

/// Where a run of tiles begins; 0, which nothing can be mapped to, unless it lies in the resource.
std::uint64_t tileAddress(const std::optional<Allocation>& resource, std::uint32_t firstTile,
                          std::uint32_t tileCount) {
    // Tiles 2 to 4 (first 2, count 3) are bytes 32768 to 81920, so the resource must have at least
    // 81920 bytes.
    const auto start = firstTile * sparseTileSize, end = start + tileCount * sparseTileSize;
    return resource && end <= resource->size ? resource->gpuAddress + start : 0;
}

/// Runs of tiles: the texture's pages show the heap's, or those of another texture, or none. False
/// when one of them is not there, or cannot be shown.
bool mapSparseTiles(KernelCommand command, std::span<const std::uint8_t> bytes) {
    if (bytes.size() < sizeof(SparseMappingCommand)) return false;
    const auto mapping = read<SparseMappingCommand>(bytes.data());
    const auto texture = arena().findResource(mapping.texture);
    // Not checked here, since a list that only takes pages away needs no source. For runs that
    // show something, tileAddress turns a missing source into 0.
    const auto source = arena().findResource(mapping.source);
    if (!texture) return true;  // and nobody to see it
    bytes = bytes.subspan(sizeof mapping);
    // Divides the bytes instead of multiplying the count, so a huge count cannot wrap and pass.
    // Beyond this line, each entry that the loops read lies inside the command.
    if (bytes.size() / sizeof(SparseMappingEntry) < mapping.entryCount) return false;
    bool isDone = true;
    std::vector<PageRun> mapped;
    // Pages that go make room for those that come. So they go first, and again where the list has
    // shown something there before.
    for (const bool maps : {false, true}) {
        for (std::uint32_t i = 0; i < mapping.entryCount; ++i) {
            const auto entry = read<SparseMappingEntry>(&bytes[i * sizeof(SparseMappingEntry)]);
            const auto place = tileAddress(texture, entry.textureTile, entry.tileCount);
            const auto size = entry.tileCount * sparseTileSize;
            if (size == 0) continue;
            // Only updateSparseMapping takes pages away, by a clear lowest bit; the other command
            // maps with all its entries. Runs gathered so far are shown before pages go, which
            // keeps the order of the list: if it maps tiles 0 to 3 and then removes tile 2, the
            // second round ends with tile 2 empty. The exchange leaves the list empty, so no run
            // is mapped twice.
            if (command == KernelCommand::updateSparseMapping && !(entry.map & 1)) {
                isDone &= arena().map(std::exchange(mapped, {})) && arena().unmap(place, size);
            } else if (maps) {
                mapped.push_back(
                    {place, tileAddress(source, entry.sourceTile, entry.tileCount), size});
            }
        }
    }
    // The call stands in front of isDone, so the runs that are left are shown even if an earlier
    // step failed.
    return arena().map(mapped) && isDone;
}

/// Lists of a pass come in pairs, one for each half.
void writeTimestamps(const OpenRecord& record, const ZarnStreamHardwareCommandRec& header,
                     CounterMoment moment) {
    if (header.timestampBlockSize == 0) return;
    const auto* next = record.owner->submission.sideband.data() + record.segment->sidebandOffset +
                       header.timestampBlockOffset;
    const auto block = read<TimestampBlock>(next);
    next += sizeof block;
    const auto time = gpuTicks();
    for (std::size_t list = 0; list < std::size(block.counts); ++list) {
        // Even lists are for the beginning, odd ones for the end, and list / 2 is the half: list 3
        // holds the end of half 1. A whole record serves both halves.
        const bool isOurs = record.part == RecordPart::whole || halfOf(record.part) == list / 2;
        const bool isNow = isOurs && (list % 2 == 0) == (moment == &CounterSample::start);
        // Steps over the samples of other lists too, because each list begins where the one before
        // it ends.
        for (auto left = block.counts[list]; left > 0; --left, next += sizeof(TimestampSample)) {
            const auto [resource, index] = read<TimestampSample>(next);
            if (isNow) writeTimestamp(resource, index, time);
        }
    }
}

void writeCounterSamples(CommandType type, RecordPart part, const std::uint8_t* body,
                         CounterMoment moment) {
    const auto write = [&](const CounterSample& sample) {
        // These samples take host ticks, unlike those of writeTimestamps, which take GPU ticks.
        // The moment picks which of the sample's two indices is used.
        writeTimestamp(sample.resource, sample.*moment, hostTicks());
    };
    switch (type) {
        case CommandType::compute:
            return write(read<ZarnComputeCommandRec>(body).counterSample);
        case CommandType::fastRender:
            return write(read<ZarnFastRenderCommandRec>(body).common.counterSample);
        case CommandType::render:
        case CommandType::renderWithGeometryEmulation: {
            const auto [tiling, rendering] = read<ZarnRenderCommandRec>(body);
            // The tiling half belongs to the vertices and the rendering half to the pixels. A
            // whole record passes both tests and writes both.
            if (part != RecordPart::pixels) write(tiling.counterSample);
            if (part != RecordPart::vertices) write(rendering.common.counterSample);
            return;
        }
        case CommandType::machineLearning:
            return;
    }
}

void signalEvent(std::uint32_t name, std::uint64_t value) {
    if (const auto event = Event::find(name)) event->signal(value);
}

void waitForEvent(std::uint32_t name, std::uint64_t value, std::uint32_t timeoutMS,
                  TrackedQueue* queue = nullptr) {
    const auto event = Event::find(name);
    // An unknown event holds nobody up. The queue counts as waiting only when the value has not
    // been reached yet.
    if (!event || event->value() >= value) return;
    if (queue) queue->beginWait();
    event->wait(value, timeoutMS);
    if (queue) queue->endWait();
}

void runEvent(const EventCommand& command, TrackedQueue* queue) {
    const auto& [name, timeoutMS, value] = command.event;
    if (command.header.command == KernelCommand::waitEvent) {
        waitForEvent(name, value, timeoutMS, queue);
    } else {
        signalEvent(name, value);
    }
}

/// Whoever does the work hears that its turn has come and says when it is done.
void runMachineLearning(const MachineLearningCommandRec& work) {
    // The signal must come first: whoever does the work starts on it, and waiting before would
    // leave both sides waiting for each other.
    signalEvent(work.signalPort, work.signalValue);
    waitForEvent(work.waitPort, work.waitValue, Event::noTimeout);
}

/// Object and mesh functions run in front of the pass, as kernels. With each of the three commands
/// runs a program of the driver, which counts itself in the state that the record names.
void playGeometry(RecordCheck& check, const GeometryEmulationRec& geometry) {
    std::uint32_t programs = 0;
    for (const auto& command : geometry.commands) {
        if (read<ZarnStreamHardwareCommandRec>(command).skip) continue;
        const auto body =
            read<ZarnComputeCommandRec>(command + sizeof(ZarnStreamHardwareCommandRec));
        playCompute(check, body);
        // Counts only commands that are not skipped. If one of three is skipped, the state must
        // show stage 2 afterwards; anything else, or a state outside its resource, is a fault.
        ++programs;
    }
    const auto memory = arena().findResource(geometry.stateResource);
    const auto end = geometry.stateOffset + sizeof(MeshPassState);
    if (!memory || !memory->cpu || end > memory->size ||
        read<MeshPassState>(memory->cpu + geometry.stateOffset).stage != programs) {
        check.fault("the state of mesh draws is not where their record says");
    }
}

/// Behind commands of blits, the GPU flushes what it must by itself.
void runCompute(RecordCheck& check, const ZarnComputeCommandRec& body) {
    playCompute(check, body);
    if (check.hasCompressedTexels && !body.cacheFlush && !body.isBlit) {
        check.fault("texels of a compressed texture stay in caches");
    }
}

/// What a pass draws is known, and read by the walker, only after the programs of its first half
/// ran.
void runRender(RecordCheck& check, const OpenRecord& record, CommandType type) {
    const auto* const body = &record.bytes[encoderRecordFront];
    const auto pass = read<ZarnRenderCommandRec>(body);
    // Keeps the fault count from the moment this line runs, so it asks whether this record has
    // added any, not whether there are any at all.
    const auto isRight = [&, faults = check.faultCount()] { return check.faultCount() == faults; };
    const auto walkPart = [&] {
        if (settings().checkSubmissions && isRight()) walkBody(check, type, body);
    };
    // Here the programs of the first half have run already, so the walk can come before the
    // drawing, and a fault found by it keeps the pixels from being played.
    if (record.part == RecordPart::pixels) {
        walkPart();
        if (isRight()) playPixels(check, pass, *record.pixelWork);
        return;
    }
    if (type == CommandType::renderWithGeometryEmulation) {
        playGeometry(check, read<GeometryEmulationRec>(body + sizeof pass));
        if (!isRight()) return;
    }
    auto pixelWork = playVertices(check, pass);
    // Left where record.pixelWork points, from where the record of the pixels takes it in the
    // branch above. So the vertices of a pass must be played before its pixels.
    if (record.pixelWork) *record.pixelWork = std::move(pixelWork);
    walkPart();
}

void runRecord(RecordCheck& check, const OpenRecord& record) {
    const auto header =
        read<ZarnStreamHardwareCommandRec>(&record.bytes[sizeof(KernelCommandHeader)]);
    // A skipped record leaves no times behind either, since this comes before the first of them is
    // written.
    if (header.skip) return;
    const auto* const body = &record.bytes[encoderRecordFront];
    writeTimestamps(record, header, &CounterSample::start);
    writeCounterSamples(header.type, record.part, body, &CounterSample::start);
    check.enter(*record.segment, record.part);
    switch (header.type) {
        case CommandType::compute:
            runCompute(check, read<ZarnComputeCommandRec>(body));
            break;
        case CommandType::render:
        case CommandType::renderWithGeometryEmulation:
            runRender(check, record, header.type);
            break;
        case CommandType::machineLearning:
            runMachineLearning(read<MachineLearningCommandRec>(body));
            break;
        case CommandType::fastRender:
            playFastRender(check, read<ZarnFastRenderCommandRec>(body));
            break;
    }
    // Reached after faults too, as these are noted in the check and do not end the function. The
    // order mirrors the beginning, so the times of the block enclose the counter samples.
    writeCounterSamples(header.type, record.part, body, &CounterSample::end);
    writeTimestamps(record, header, &CounterSample::end);
}

/// The encoder that a record reports under; 0 when it has none or is not to be executed.
std::uint64_t encoderOf(const RecordSegment& segment, std::span<const std::uint8_t> bytes) {
    if (bytes.size() < encoderRecordFront) return 0;
    const auto record = read<ZarnStreamHardwareCommandRec>(&bytes[sizeof(KernelCommandHeader)]);
    if (record.skip) return 0;
    if (segment.encoder != 0) return segment.encoder;
    const auto body = bytes.subspan(encoderRecordFront);
    const auto identifierAt = [&](std::size_t place) {
        // Reads just the eight bytes of the identifier, not the whole record, so a shorter body
        // still gives it if it reaches that far. Otherwise the result is 0, which reportEncoder
        // ignores.
        const bool fits = place + sizeof(std::uint64_t) <= body.size();
        return fits ? read<std::uint64_t>(&body[place]) : 0;
    };
    switch (record.type) {
        case CommandType::compute:
            return identifierAt(offsetof(ZarnComputeCommandRec, identification));
        case CommandType::fastRender:
            return identifierAt(offsetof(ZarnFastRenderCommandRec, identification));
        case CommandType::render:
        case CommandType::renderWithGeometryEmulation:
            return identifierAt(offsetof(ZarnRenderCommandRec, rendering.identification));
        case CommandType::machineLearning:
            break;
    }
    return 0;
}

/// Appends to the debug buffer: a record has failed, or was not begun since something else had.
void reportEncoder(std::span<std::uint8_t> statuses, std::uint64_t encoder, bool hasFailed) {
    constexpr std::size_t front = 8;
    constexpr std::uint64_t notBegun = 0, failed = 3;
    if (encoder == 0 || statuses.size() < front) return;
    auto count = read<std::uint32_t>(statuses.data());
    // The buffer begins with a count in 8 bytes of front matter, and the entries follow without
    // gaps. With a count of 2, the new one goes to 8 + 2 * sizeof(EncoderStatus). If it does not
    // fit, it is dropped and the count stays.
    const auto place = front + count * sizeof(EncoderStatus);
    if (place + sizeof(EncoderStatus) > statuses.size()) return;
    const auto status =
        EncoderStatus{}.set<EncoderStatus::Identifier>(encoder).set<EncoderStatus::Status>(
            hasFailed ? failed : notBegun);
    // The entry is written before the count that includes it.
    std::memcpy(&statuses[place], &status, sizeof status);
    ++count;
    std::memcpy(statuses.data(), &count, sizeof count);
}

}  // namespace

// False means that there is nothing to read and nobody waits, not that _records is empty: records
// of submissions that are not awaited may stay there until later commands push them out.
bool SubmissionPlayer::goOn() {
    // Once set, the flag holds until the stored records have run out, and no command is read in
    // the meantime.
    _isAwaited = _isAwaited && !_records.isEmpty();
    const auto next = std::ranges::find(_open, false, &OpenSubmission::isRead);
    if (!_isAwaited && next == _open.end()) return false;
    if (_isAwaited) {
        playOne();
        return true;
    }
    if (!next->earlier.isEmpty()) {
        // Blocks only when no stored record is left to play. Either way the next call looks again.
        _records.isEmpty() ? next->earlier.wait() : playOne();
        return true;
    }
    const auto& submission = next->submission;
    // The exchange stands on the left, so the submission is marked as looked at even when checks
    // are off. Faults found here are in the result before the first command is read, so none of
    // its records is run.
    if (!std::exchange(next->isChecked, true) && settings().checkSubmissions) {
        next->result = walk(submission, false, WalkDepth::beforeWork);
    }
    const auto header = commandAt(submission.commands, next->bytesRead);
    if (!header) {
        next->isRead = true;
        // If somebody awaits this submission, the next calls play all stored records before they
        // read another one.
        _isAwaited = submission.isAwaited;
    } else if (header->command == KernelCommand::encoder ? _records.isFull()
                                                         : !_records.isEmpty()) {
        playOne();  // all other commands wait for the records before them
    } else {
        read(*next, *header);
    }
    return true;
}

/// After a fault nothing but events is trusted: other queues may wait for them.
void SubmissionPlayer::read(OpenSubmission& open, const KernelCommandHeader& header) {
    const auto& submission = open.submission;
    const auto bytes = submission.commands.subspan(open.bytesRead, header.size);
    // Counts commands of all kinds, not only encoders. Faults are reported under this number, and
    // takeOver sorts and compares by it.
    const auto number = open.commandsRead++;
    open.bytesRead += header.size;
    switch (header.command) {
        case KernelCommand::encoder:
            // Encoders and segments are paired by order: the third encoder gets the third segment,
            // even if the records before it were skipped.
            if (open.recordsRead == submission.segments.size()) break;  // a fault, and reported
            addRecord({&open, number, &submission.segments[open.recordsRead++], bytes});
            break;
        case KernelCommand::waitEvent:
        case KernelCommand::signalEvent:
        case KernelCommand::signalEventAgents:
            // An event command of any other size is passed over without a fault.
            if (bytes.size() == sizeof(EventCommand)) {
                runEvent(platform::gpu::read<EventCommand>(bytes.data()), _queue);
            }
            break;
        case KernelCommand::updateSparseMapping:
        case KernelCommand::copySparseMapping:
            // Asks for faults first, so nothing is mapped once the submission has one. A failure
            // becomes a fault itself, and later encoders then end up among the unfinished.
            if (open.result.faults.empty() && !mapSparseTiles(header.command, bytes)) {
                RecordCheck(submission, number, false, open.result)
                    .fault("pages of a sparse resource could not be mapped");
            }
            break;
        case KernelCommand::dropGroup:
        case KernelCommand::dashboardFinalize:
            break;
    }
}

void SubmissionPlayer::addRecord(const OpenRecord& record) {
    auto& open = *record.owner;
    // Such a record does not enter _records. It is kept only so that takeOver can report its
    // encoder.
    if (!open.result.faults.empty()) return open.unfinished.push_back(record);
    _records.add(record);
    // Somebody else does the work of these, and waits for word of the record.
    constexpr auto type =
        sizeof(KernelCommandHeader) + offsetof(ZarnStreamHardwareCommandRec, type);
    // Overwrites the flag without losing anything, because goOn reads commands only while it is
    // false.
    _isAwaited =
        platform::gpu::read<CommandType>(&record.bytes[type]) == CommandType::machineLearning;
}

void SubmissionPlayer::playOne() {
    const auto record = _records.take();
    auto& open = *record.owner;
    // Asked when the record's turn comes, as another one of the same submission may have failed
    // since this one was stored.
    if (open.result.faults.empty()) {
        RecordCheck check(open.submission, record.number, false, open.result);
        runRecord(check, record);
    }
    // Catches both the record that has just failed and those that were not run because of an
    // earlier fault. Two halves of one record may both land here, under the same number.
    if (!open.result.faults.empty()) open.unfinished.push_back(record);
}

SubmissionPlayer::Submissions SubmissionPlayer::takeOver() {
    Submissions over;
    // Looks only at the front, so submissions are handed out in the order in which they were
    // opened, even if a later one is done sooner.
    if (_open.empty() || !_open.front().isRead || _open.front().openRecords != 0) return over;
    // Moves the list node itself, so pointers into the submission, such as the segments of its
    // unfinished records, still hold.
    over.splice(over.end(), _open, _open.begin());
    auto& first = over.front();
    if (_queue) _queue->reach(first.submission.number + 1);
    auto& unfinished = first.unfinished;
    // Records may fail out of order, and std::unique removes only neighbours. So numbers 7, 5, 5
    // become 5, 5, 7 and then 5, 7, and each encoder is reported once.
    std::ranges::sort(unfinished, {}, &OpenRecord::number);
    const auto ofOneRecord = [](const OpenRecord& a, const OpenRecord& b) {
        return a.number == b.number;
    };
    unfinished.erase(std::unique(unfinished.begin(), unfinished.end(), ofOneRecord),
                     unfinished.end());
    for (const auto& record : unfinished) {
        // Only the command that the result names as faulty is reported as failed; the other
        // unfinished ones count as not begun.
        reportEncoder(first.submission.encoderStatuses, encoderOf(*record.segment, record.bytes),
                      first.result.faultyCommand == record.number);
    }
    return over;
}

}  // namespace platform::gpu
