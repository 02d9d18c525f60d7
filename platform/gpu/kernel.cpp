#include "platform/gpu/kernel.h"

#include <chrono>

#include "platform/gpu/event.h"
#include "platform/gpu/read.h"
#include "platform/gpu/submission_player.h"
#include "platform/gpu/tracked_queues.h"
#include "platform/runtime/work_queue.h"

namespace platform::gpu {

using Zarn::KernelCommandHeader;

std::optional<KernelCommandHeader> commandAt(std::span<const std::uint8_t> commands,
                                             std::size_t at) {
    const auto left = commands.size() - at;
    if (left < sizeof(KernelCommandHeader)) return std::nullopt;
    const auto header = read<KernelCommandHeader>(&commands[at]);
    const bool fits = header.size >= sizeof header && header.size % 4 == 0 && header.size <= left;
    return fits ? std::optional(header) : std::nullopt;
}

namespace {

/// What this thread does, while it calls `completed`.
struct Telling {
    KernelQueue* queue = nullptr;  ///< none, too, when other threads tell the rest
    bool alsoPlays = false;
    std::uint32_t process = 0;

    /// Where a handler has forked, the rest is up to the parent.
    static Telling& here() {
        constinit static thread_local Telling telling;
        if (telling.process != ForkGate::process()) telling = {};
        return telling;
    }
};

Telling tell(KernelQueue* queue, bool alsoPlays, OpenSubmission& over) {
    Telling::here() = {queue, alsoPlays, ForkGate::process()};
    over.submission.completed();
    over.submission.completed = nullptr;  // with all that it holds
    return std::exchange(Telling::here(), {});
}

/// Tells events which values they will reach, for children that are forked off before they do.
void promiseEvents(std::span<const std::uint8_t> commands) {
    std::size_t at = 0;
    while (const auto header = commandAt(commands, at)) {
        const bool isSignal = header->command == Zarn::KernelCommand::signalEvent ||
                              header->command == Zarn::KernelCommand::signalEventAgents;
        if (isSignal && header->size == sizeof(Zarn::EventCommand)) {
            const auto event = read<Zarn::EventCommand>(&commands[at]).event;
            if (const auto found = Event::find(event.eventName)) found->promise(event.value);
        }
        at += header->size;
    }
}

}  // namespace

KernelQueue::KernelQueue(bool tracksOthers)
    : _tracked(tracksOthers ? std::make_unique<TrackedQueue>(*this) : nullptr),
      _player(std::make_unique<SubmissionPlayer>(_tracked.get())) {}

KernelQueue::~KernelQueue() = default;

void KernelQueue::submit(Submission submission) {
    promiseEvents(submission.commands);
    Submissions arrived;
    arrived.emplace_back().submission = std::move(submission);
    if (!_tracked) return take(arrived);
    _tracked->submit(arrived.front(), [&] { take(arrived); });
}

/// Leaves what is over in the place of what has arrived: the caller releases it without a lock.
void KernelQueue::take(Submissions& arrived) {
    bool isPlayed;
    {
        std::lock_guard lock(_lock);
        auto ofParent = forgetParent();
        arrived.front().submission.number = _submissions++;
        _arrived.splice(_arrived.end(), arrived);
        arrived.swap(_told);
        arrived.splice(arrived.end(), ofParent);
        isPlayed = _isPlaying || std::exchange(_isCalled, true);
    }
    // Outside of the lock, for which the other thread would have to wait.
    _hasNews.store(true, std::memory_order_relaxed);
    _news.notify_one();
    if (!isPlayed) callPlayer();
}

void KernelQueue::eachOpen(const std::function<void(OpenSubmission&)>& visit) {
    {
        std::lock_guard lock(_lock);
        _player->add(_arrived);
        _told.splice(_told.end(), _player->told);  // a queue that always has work comes only here
    }
    _player->eachOpen(visit);
}

KernelQueue::Submissions KernelQueue::forgetParent() {
    if (!_process.takeOver()) return {};
    if (!_isCalled && !_isPlaying && !_isTelling) return {};
    _isCalled = _isPlaying = false;
    _isTelling = false;
    static_cast<void>(_player.release());  // its thread may have been in the middle of something
    _player = std::make_unique<SubmissionPlayer>(_tracked.get());
    _isAwaited = false;
    auto left = std::exchange(_arrived, {});
    left.splice(left.end(), _over);
    return left;
}

void KernelQueue::hurry() {
    {
        std::lock_guard lock(_lock);
        if (!_isPlaying && !_isCalled) return;
        (_arrived.empty() ? _isAwaited : _arrived.back().submission.isAwaited) = true;
    }
    _hasNews.store(true, std::memory_order_relaxed);
    _news.notify_one();
}

void KernelQueue::callPlayer() {
    WorkQueue::global().async([self = Ref(this)] {
        {
            std::lock_guard lock(self->_lock);
            self->_isCalled = false;
            if (std::exchange(self->_isPlaying, true)) return;
        }
        self->play();
    });
}

void KernelQueue::play() {
    do {
        do {
            for (auto over = _player->takeOver(); !over.empty(); over = _player->takeOver()) {
                if (!complete(over)) return;
            }
        } while (_player->goOn());
    } while (takeArrived());
}

bool KernelQueue::complete(Submissions& over) {
    const auto& first = over.front();
    first.submission.over(first.result.faults);
    if (_isTelling) {
        std::lock_guard lock(_lock);
        if (_isTelling) {
            _over.splice(_over.end(), over);
            return true;
        }
    }
    const auto now = tell(this, true, over.front());
    if (!now.alsoPlays) return now.queue && tellAll(std::move(over));
    _player->told.splice(_player->told.end(), over);
    return true;
}

bool KernelQueue::tellAll(Submissions told) {
    while (true) {
        {
            std::lock_guard lock(_lock);
            _told.splice(_told.end(), told);
            if (_over.empty()) {
                _isTelling = false;
                return !std::exchange(_isPlaying, true);
            }
            told.splice(told.end(), _over, _over.begin());
        }
        if (!tell(this, false, told.front()).queue) return false;
    }
}

void KernelQueue::letOthersPlay() {
    auto& telling = Telling::here();
    if (std::exchange(telling.alsoPlays, false)) telling.queue->stopPlaying();
}

void KernelQueue::stopPlaying() {
    bool isPlayed;
    {
        std::lock_guard lock(_lock);
        _isTelling = true;
        _isPlaying = false;
        const bool isIdle = _arrived.empty() && !_isAwaited && !_player->isAnyOpen();
        isPlayed = isIdle || std::exchange(_isCalled, true);
    }
    if (!isPlayed) callPlayer();
}

void KernelQueue::leaveToOthers() {
    letOthersPlay();
    if (auto* const queue = std::exchange(Telling::here().queue, nullptr)) {
        WorkQueue::global().async([self = Ref(queue)] {
            if (self->tellAll({})) self->play();
        });
    }
}

/// Waking a thread takes longer than most submissions, so this one looks out for the next for a
/// while.
bool KernelQueue::takeArrived() {
    constexpr int patience = 1000;  // some 25 microseconds
    for (int looks = 0; looks < patience && !_hasNews.load(std::memory_order_relaxed); ++looks) {
        relax();
    }
    std::unique_lock lock(_lock);
    const auto hasNews = [&] { return !_arrived.empty() || _isAwaited; };
    // Somebody may wait who has not said so: for what the GPU writes, or for memory that goes with
    // the last command buffer.
    constexpr std::chrono::milliseconds longestWait(20);
    const bool isAnyOpen = _player->isAnyOpen();
    const bool isOver = isAnyOpen && !_news.wait_for(lock, longestWait, hasNews);
    _hasNews.store(false, std::memory_order_relaxed);
    const bool isAwaited = std::exchange(_isAwaited, false) || isOver;
    _isPlaying = isAnyOpen || isAwaited || !_arrived.empty();
    if (isAwaited) _player->hurry();
    _player->add(_arrived);
    _told.splice(_told.end(), _player->told);
    return _isPlaying;
}

}  // namespace platform::gpu
