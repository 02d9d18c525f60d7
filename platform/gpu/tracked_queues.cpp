#include "platform/gpu/tracked_queues.h"

#include <cstddef>
#include <cstdlib>
#include <limits>

#include "driver/hardware/resource_usage.h"
#include "platform/gpu/command_memory.h"
#include "platform/gpu/kernel.h"

namespace platform::gpu {
namespace {

/// Who uses a resource: one queue, by one of its two names, or several that only read. Names of
/// those who write are odd.
using User = std::atomic<std::uint64_t>;
constexpr std::uint64_t nobody = 0, undecided = ~std::uint64_t{0}, readers = undecided - 1;

bool writes(std::uint64_t name) { return name % 2 != 0; }

/// Those of the process. Never destroyed, since queues may outlive everything else.
struct TrackedQueues {
    /// Held by the one queue that looks at the others.
    Mutex lock;
    std::vector<TrackedQueue*> queues;
    bool newOnesAsk = false;  ///< like those that were there when somebody learned of earlier work
    std::atomic<std::uint64_t> names{nobody};

    User& userOf(std::uint32_t resource) { return _users[resource % userCount]; }

    static TrackedQueues& all() {
        static auto& queues = *new TrackedQueues;
        return queues;
    }

private:
    /// Identifiers ascend. Resources that share a place are taken for the same.
    static constexpr std::size_t userCount = 1 << 20;
    User* const _users = static_cast<User*>(std::calloc(userCount, sizeof(User)));
};

/// Visits the user of each resource that orders the submission's work, until the visitor says no.
template <class Visitor>
bool eachUser(const Submission& submission, const Visitor& visitor) {
    auto& all = TrackedQueues::all();
    for (const auto& segment : submission.segments) {
        for (const auto& [resource, usage] : segment.resources) {
            if (usage & Zarn::resourceUsageUntracked) continue;
            const bool toWrite = usage & Zarn::resourceUsageWrites;
            if (!visitor(all.userOf(resource), resource, toWrite)) return false;
        }
    }
    return true;
}

}  // namespace

// ---- Progress

void QueueProgress::reach(std::uint64_t submissions) {
    _over = submissions;
    if (_waiting == 0) return;
    std::lock_guard lock(_lock);
    _changed.notify_all();
}

void QueueProgress::wait(std::uint64_t submissions) {
    std::unique_lock lock(_lock);
    ++_waiting;
    _changed.wait(lock, [&] { return _over >= submissions; });
    --_waiting;
}

void EarlierWork::wait() {
    for (const auto& [queue, submissions] : _queues) queue->wait(submissions);
    _queues.clear();
}

// ---- Queues

TrackedQueue::TrackedQueue(KernelQueue& queue)
    : _queue(queue), _reader(TrackedQueues::all().names += 2), _writer(_reader + 1) {
    auto& all = TrackedQueues::all();
    std::lock_guard lock(all.lock);
    all.queues.push_back(this);
    _asks = all.newOnesAsk;
}

TrackedQueue::~TrackedQueue() {
    auto& all = TrackedQueues::all();
    std::lock_guard lock(all.lock);
    std::erase(all.queues, this);
}

/// False when other queues have a say in it. Most of what a queue uses was its own before.
bool TrackedQueue::use(std::atomic<std::uint64_t>& user, std::uint32_t resource, bool toWrite) {
    auto name = user.load(std::memory_order_relaxed);
    while (name != _writer) {
        const bool isOwn = name == nobody || name == _reader;
        if (!toWrite && (name == _reader || name == readers)) break;
        if (!isOwn && (toWrite || writes(name))) {
            // Memory of command buffers goes from one to the next.
            if (!commandMemory().holds(resource)) return false;
            user = _writer;
            break;
        }
        if (user.compare_exchange_weak(name, toWrite ? _writer : isOwn ? _reader : readers)) break;
    }
    return true;
}

void TrackedQueue::submit(const Submission& submission, const Take& take) {
    const auto use = [this](User& user, std::uint32_t resource, bool toWrite) {
        return this->use(user, resource, toWrite);
    };
    {
        std::lock_guard lock(_lock);
        forgetParent();
        if (!_asks && eachUser(submission, use)) {
            ++_submissions;
            return take({});
        }
    }
    std::lock_guard turn(TrackedQueues::all().lock);
    // Whoever else uses one of these resources from now on waits for the turn.
    bool isReadByMore = false;
    eachUser(submission, [&](User& user, std::uint32_t resource, bool toWrite) {
        if (use(user, resource, toWrite)) return true;
        isReadByMore |= !toWrite;
        user = undecided;
        return true;
    });
    auto earlier = workOfOthers(isReadByMore);
    std::lock_guard lock(_lock);
    eachUser(submission, [&](User& user, std::uint32_t, bool toWrite) {
        if (toWrite) user = _writer;
        if (user == undecided) user = readers;
        return true;
    });
    _asks = false;
    ++_submissions;
    take(std::move(earlier));
}

/// `othersAsk`: they do not know of each other what this queue learns now.
EarlierWork TrackedQueue::workOfOthers(bool othersAsk) {
    EarlierWork work;
    auto& all = TrackedQueues::all();
    all.newOnesAsk |= othersAsk;
    for (auto* const other : all.queues) {
        if (other == this) continue;
        std::lock_guard lock(other->_lock);
        other->forgetParent();
        other->_asks |= othersAsk;
        other->_wasAsked = true;
        if (other->_isWaiting || other->_submissions == 0) continue;
        work.add(other->_progress, other->_submissions);
        other->_queue.hurry();
    }
    return work;
}

/// With the lock held. What the parent of this process has not finished, it finishes itself.
void TrackedQueue::forgetParent() {
    if (std::exchange(_process, ForkGate::process()) == ForkGate::process()) return;
    _progress = make<QueueProgress>();
    reach(_submissions);
    _isWaiting = false;
}

/// Those who wait for what is in the queue go on.
void TrackedQueue::beginWait() {
    std::lock_guard lock(_lock);
    reach(std::numeric_limits<std::uint64_t>::max());
    _progress = make<QueueProgress>();
    _isWaiting = true;
}

EarlierWork TrackedQueue::endWait() {
    std::lock_guard turn(TrackedQueues::all().lock);
    {
        std::lock_guard lock(_lock);
        _isWaiting = false;
        if (!std::exchange(_wasAsked, false)) return {};  // and nobody went past it
    }
    return workOfOthers(true);
}

}  // namespace platform::gpu
