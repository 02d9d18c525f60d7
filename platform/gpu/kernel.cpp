#include "platform/gpu/kernel.h"

#include <algorithm>
#include <cstring>
#include <thread>

#include "platform/gpu/arena.h"
#include "platform/gpu/event.h"
#include "platform/gpu/interpreter.h"
#include "platform/gpu/open_records.h"
#include "platform/gpu/read.h"
#include "platform/gpu/record_check.h"
#include "platform/gpu/render_interpreter.h"
#include "platform/gpu/walker.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/settings.h"

namespace platform::gpu {
namespace {

using namespace Zarn;

constexpr std::uint64_t sparseTileSize = 16384;

/// Samples are u64 ticks, one after another from the start of their resource.
void writeTimestamp(std::uint32_t resource, std::uint32_t index) {
    if (resource == CounterSample::none || index == CounterSample::none) return;
    const auto buffer = arena().findResource(resource);
    const std::uint64_t offset = std::uint64_t{8} * index;
    if (!buffer || !buffer->cpu || offset + 8 > buffer->size) return;
    const auto ticks = hostTicks();
    std::memcpy(buffer->cpu + offset, &ticks, sizeof ticks);
}

/// Of an encoder's beginning or its end.
using CounterMoment = std::uint32_t CounterSample::*;

/// Where a run of tiles begins; 0, which nothing can be mapped to, unless it lies in the resource.
std::uint64_t tileAddress(const std::optional<Allocation>& resource, std::uint32_t firstTile,
                          std::uint32_t tileCount) {
    const auto start = firstTile * sparseTileSize, end = start + tileCount * sparseTileSize;
    return resource && end <= resource->size ? resource->gpuAddress + start : 0;
}

/// Runs of tiles: the texture's pages show the heap's, or those of another texture, or none. False
/// when one of them is not there, or cannot be shown.
bool mapSparseTiles(KernelCommand command, std::span<const std::uint8_t> bytes) {
    if (bytes.size() < sizeof(SparseMappingCommand)) return false;
    const auto mapping = read<SparseMappingCommand>(bytes.data());
    const auto texture = arena().findResource(mapping.texture);
    const auto source = arena().findResource(mapping.source);
    if (!texture) return true;  // and nobody to see it
    bytes = bytes.subspan(sizeof mapping);
    if (bytes.size() / sizeof(SparseMappingEntry) < mapping.entryCount) return false;
    std::vector<PageRun> mapped;
    bool isDone = true;
    for (std::uint32_t i = 0; i < mapping.entryCount; ++i) {
        const auto entry = read<SparseMappingEntry>(&bytes[i * sizeof(SparseMappingEntry)]);
        const auto place = tileAddress(texture, entry.textureTile, entry.tileCount);
        const auto size = entry.tileCount * sparseTileSize;
        if (size == 0) continue;
        if (command == KernelCommand::updateSparseMapping && !(entry.map & 1)) {
            isDone &= arena().unmap(place, size);
        } else {
            mapped.push_back({place, tileAddress(source, entry.sourceTile, entry.tileCount), size});
        }
    }
    return isDone && arena().map(mapped);
}

void writeTimestamps(const Submission& submission, const RecordSegment& segment,
                     const ZarnStreamHardwareCommandRec& record) {
    if (record.timestampBlockSize == 0) return;
    const auto* sample = submission.sideband.data() + segment.sidebandOffset +
                         record.timestampBlockOffset + sizeof(TimestampBlock);
    const auto* end = sample - sizeof(TimestampBlock) + record.timestampBlockSize;
    for (; sample < end; sample += sizeof(TimestampSample)) {
        const auto [resource, index] = read<TimestampSample>(sample);
        writeTimestamp(resource, index);
    }
}

void writeCounterSamples(CommandType type, const std::uint8_t* body, CounterMoment moment) {
    const auto write = [&](const CounterSample& sample) {
        writeTimestamp(sample.resource, sample.*moment);
    };
    switch (type) {
        case CommandType::compute:
            return write(read<ZarnComputeCommandRec>(body).counterSample);
        case CommandType::fastRender:
            return write(read<ZarnFastRenderCommandRec>(body).common.counterSample);
        case CommandType::render:
        case CommandType::renderWithGeometryEmulation: {
            const auto [tiling, rendering] = read<ZarnRenderCommandRec>(body);
            write(tiling.counterSample);
            return write(rendering.common.counterSample);
        }
        case CommandType::machineLearning:
            return;
    }
}

void signalEvent(std::uint32_t name, std::uint64_t value) {
    if (const auto event = Event::find(name)) event->signal(value);
}

void waitForEvent(std::uint32_t name, std::uint64_t value, std::uint32_t timeoutMS) {
    if (const auto event = Event::find(name)) event->wait(value, timeoutMS);
}

void runEvent(const EventCommand& command) {
    const auto& [name, timeoutMS, value] = command.event;
    if (command.header.command == KernelCommand::waitEvent) {
        waitForEvent(name, value, timeoutMS);
    } else {
        signalEvent(name, value);
    }
}

/// Whoever does the work hears that its turn has come and says when it is done. With one event for
/// both, that is the host's own engine, which it does not have: nobody would answer.
void runMachineLearning(const MachineLearningCommandRec& work) {
    signalEvent(work.signalPort, work.signalValue);
    if (work.waitPort != work.signalPort) {
        waitForEvent(work.waitPort, work.waitValue, Event::noTimeout);
    }
}

/// Object and mesh functions run in front of the pass, as kernels.
void playGeometry(RecordCheck& check, const GeometryEmulationRec& geometry) {
    for (const auto& command : geometry.commands) {
        if (read<ZarnStreamHardwareCommandRec>(command).skip) continue;
        const auto body =
            read<ZarnComputeCommandRec>(command + sizeof(ZarnStreamHardwareCommandRec));
        playCompute(check, body.controlStream);
    }
}

/// What a pass draws is known, and read by the walker, only after its programs ran.
void runRender(RecordCheck& check, CommandType type, const std::uint8_t* body) {
    const auto faults = check.faultCount();
    if (type == CommandType::renderWithGeometryEmulation) {
        playGeometry(check, read<GeometryEmulationRec>(body + sizeof(ZarnRenderCommandRec)));
        if (check.faultCount() != faults) return;
    }
    playRender(check, read<ZarnRenderCommandRec>(body));
    if (settings().checkSubmissions && check.faultCount() == faults) walkBody(check, type, body);
}

void runRecord(RecordCheck& check, const RecordSegment& segment, const std::uint8_t* bytes) {
    const auto record = read<ZarnStreamHardwareCommandRec>(bytes + sizeof(KernelCommandHeader));
    if (record.skip) return;
    const auto* body = bytes + encoderRecordFront;
    writeTimestamps(check.submission, segment, record);
    writeCounterSamples(record.type, body, &CounterSample::start);
    check.enter(segment);
    switch (record.type) {
        case CommandType::compute:
            playCompute(check, read<ZarnComputeCommandRec>(body).controlStream);
            break;
        case CommandType::render:
        case CommandType::renderWithGeometryEmulation:
            runRender(check, record.type, body);
            break;
        case CommandType::machineLearning:
            runMachineLearning(read<MachineLearningCommandRec>(body));
            break;
        case CommandType::fastRender:
            playFastRender(check, read<ZarnFastRenderCommandRec>(body));
            break;
    }
    writeCounterSamples(record.type, body, &CounterSample::end);
}

/// The encoder that a record reports under; 0 when it has none or is not to be executed.
std::uint64_t encoderOf(const RecordSegment& segment, std::span<const std::uint8_t> bytes) {
    if (bytes.size() < encoderRecordFront) return 0;
    const auto record = read<ZarnStreamHardwareCommandRec>(&bytes[sizeof(KernelCommandHeader)]);
    if (record.skip) return 0;
    if (segment.encoder != 0) return segment.encoder;
    const auto body = bytes.subspan(encoderRecordFront);
    const auto identifierAt = [&](std::size_t place) {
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
    const auto place = front + count * sizeof(EncoderStatus);
    if (place + sizeof(EncoderStatus) > statuses.size()) return;
    const auto status =
        EncoderStatus{}.set<EncoderStatus::Identifier>(encoder).set<EncoderStatus::Status>(
            hasFailed ? failed : notBegun);
    std::memcpy(&statuses[place], &status, sizeof status);
    ++count;
    std::memcpy(statuses.data(), &count, sizeof count);
}

/// Plays the records that have arrived, in an order that the GPU is free to choose.
class RecordPlayer {
public:
    RecordPlayer(const Submission& submission, WalkResult& result)
        : _submission(submission),
          _result(result),
          _records(submission, FreeChoice(submission.number)) {}

    void add(const OpenRecord& record);
    /// What comes next waits for all of them.
    void playAll() {
        while (!_records.isEmpty()) playOne();
    }
    /// After a fault.
    void reportEncoders();

private:
    void playOne();

    const Submission& _submission;
    WalkResult& _result;
    OpenRecords _records;
    std::vector<OpenRecord> _unfinished;
};

void RecordPlayer::add(const OpenRecord& record) {
    if (!_result.faults.empty()) return _unfinished.push_back(record);
    if (_records.isFull()) playOne();
    _records.add(record);
}

void RecordPlayer::playOne() {
    const auto record = _records.take();
    if (_result.faults.empty()) {
        RecordCheck check(_submission, record.number, false, _result);
        runRecord(check, *record.segment, record.bytes.data());
    }
    if (!_result.faults.empty()) _unfinished.push_back(record);
}

void RecordPlayer::reportEncoders() {
    std::ranges::sort(_unfinished, {}, &OpenRecord::number);
    for (const auto& record : _unfinished) {
        reportEncoder(_submission.encoderStatuses, encoderOf(*record.segment, record.bytes),
                      _result.faultyCommand == record.number);
    }
}

/// Works through the commands. After a fault nothing but events is trusted: other queues may wait
/// for them.
void run(const Submission& submission, WalkResult& result) {
    RecordPlayer records(submission, result);
    auto segment = submission.segments.begin();
    std::size_t at = 0;
    for (std::size_t number = 0; const auto header = commandAt(submission.commands, at); ++number) {
        const auto bytes = submission.commands.subspan(at, header->size);
        at += header->size;
        if (header->command == KernelCommand::encoder) {
            if (segment == submission.segments.end()) continue;  // a fault, and reported
            records.add({number, &*segment++, bytes});
            continue;
        }
        records.playAll();
        switch (header->command) {
            case KernelCommand::waitEvent:
            case KernelCommand::signalEvent:
            case KernelCommand::signalEventAgents:
                if (bytes.size() == sizeof(EventCommand))
                    runEvent(read<EventCommand>(bytes.data()));
                break;
            case KernelCommand::updateSparseMapping:
            case KernelCommand::copySparseMapping:
                if (result.faults.empty() && !mapSparseTiles(header->command, bytes)) {
                    RecordCheck(submission, number, false, result)
                        .fault("pages of a sparse resource could not be mapped");
                }
                break;
            case KernelCommand::encoder:
            case KernelCommand::dropGroup:
            case KernelCommand::dashboardFinalize:
                break;
        }
    }
    records.playAll();
    records.reportEncoders();
}

}  // namespace

std::optional<KernelCommandHeader> commandAt(std::span<const std::uint8_t> commands,
                                             std::size_t at) {
    const auto left = commands.size() - at;
    if (left < sizeof(KernelCommandHeader)) return std::nullopt;
    const auto header = read<KernelCommandHeader>(&commands[at]);
    const bool fits = header.size >= sizeof header && header.size % 4 == 0 && header.size <= left;
    return fits ? std::optional(header) : std::nullopt;
}

// ---- The queue

namespace {

std::vector<std::string> play(const Submission& submission) {
    WalkResult result;
    if (settings().checkSubmissions) result = walk(submission, false, WalkDepth::beforeDraws);
    run(submission, result);
    return std::move(result.faults);
}

/// Lets the processor do something else for a moment.
void relax() {
#ifdef __x86_64__
    __builtin_ia32_pause();
#else
    std::this_thread::yield();
#endif
}

/// What is left of those that were played stays for the thread that made them.
bool isPlayed(const std::vector<Submission>& submissions) {
    return submissions.empty() || !submissions.front().completed;
}

}  // namespace

/// What a thread has still to play of its queue, while it hears that something is complete.
struct KernelQueue::Turn {
    KernelQueue& queue;
    std::span<Submission> rest;

    static constinit inline thread_local Turn* current = nullptr;
};

KernelQueue::KernelQueue() = default;

KernelQueue::~KernelQueue() = default;

void KernelQueue::submit(Submission submission) {
    bool isWorking;
    {
        std::lock_guard lock(_lock);
        if (isPlayed(_arrived)) _arrived.clear();
        submission.number = _submissions++;
        _arrived.push_back(std::move(submission));
        isWorking = std::exchange(_working, true);
    }
    // Outside of the lock, for which the other thread would have to wait.
    _anyArrived.store(true, std::memory_order_relaxed);
    if (!isWorking) WorkQueue::global().async([self = Ref(this)] { self->work(); });
}

void KernelQueue::work() {
    std::vector<Submission> submissions;
    while (takeArrived(submissions)) {
        for (std::size_t i = 0; i < submissions.size(); ++i) {
            const auto faults = play(submissions[i]);
            Turn turn{*this, std::span(submissions).subspan(i + 1)};
            Turn::current = &turn;
            submissions[i].completed(faults);
            submissions[i].completed = nullptr;  // with all that it holds, before the next begins
            if (!std::exchange(Turn::current, nullptr)) return;
        }
    }
}

void KernelQueue::leaveToOthers() {
    auto* const turn = std::exchange(Turn::current, nullptr);
    if (!turn) return;
    auto& queue = turn->queue;
    {
        std::lock_guard lock(queue._lock);
        if (isPlayed(queue._arrived)) queue._arrived.clear();
        queue._arrived.insert(queue._arrived.begin(), std::make_move_iterator(turn->rest.begin()),
                              std::make_move_iterator(turn->rest.end()));
    }
    queue._anyArrived.store(true, std::memory_order_relaxed);
    WorkQueue::global().async([self = Ref(&queue)] { self->work(); });
}

/// Waking a thread takes longer than most submissions, so this one looks out for the next for a
/// while.
bool KernelQueue::takeArrived(std::vector<Submission>& submissions) {
    constexpr int patience = 1000;  // some 25 microseconds
    for (int looks = 0;; ++looks) {
        if (looks < patience && !_anyArrived.load(std::memory_order_relaxed)) {
            relax();
            continue;
        }
        std::lock_guard lock(_lock);
        _anyArrived.store(false, std::memory_order_relaxed);
        if (!isPlayed(_arrived)) {
            submissions.swap(_arrived);
            return true;
        }
        if (looks >= patience) return _working = false;
    }
}

}  // namespace platform::gpu
