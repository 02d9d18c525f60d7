/*
 * Passes the right to use resources from queue to queue, and turns what is taken away into waits.
 * submit() needs only the queue's own lock while its rights suffice. Otherwise ask() goes through
 * the other queues under the global lock, where yield() lowers their rights and notes their
 * progress in submission.earlier, for EarlierWork::wait() to wait for. The global lock comes
 * before a queue's own, and the own locks of two queues are not held together here.
 */
#include "platform/gpu/tracked_queues.h"

#include <algorithm>

#include "driver/hardware/resource_usage.h"
#include "platform/gpu/arena.h"
#include "platform/gpu/kernel.h"
#include "platform/gpu/open_records.h"

namespace platform::gpu {
namespace {

/// Those of the process. Never destroyed, since queues may outlive everything else.
struct TrackedQueues {
    Mutex lock;  ///< held by the one queue that asks the others
    std::vector<TrackedQueue*> queues;

    static TrackedQueues& all() {
        static auto& queues = *new TrackedQueues;
        return queues;
    }
};

}  // namespace

// ---- Progress

void QueueProgress::reach(std::uint64_t submissions) {
    _over = submissions;
    notify();
}

void QueueProgress::letPass() {
    _letsPass = true;
    notify();
}

void QueueProgress::notify() {
    // A waiter raises _waiting before it tests the count, and reach() stores the count before this
    // test, so that one of the two sees the other. The lock then keeps the notice from falling
    // between a waiter's test and its sleep.
    if (_waiting == 0) return;
    std::lock_guard lock(_lock);
    _changed.notify_all();
}

void QueueProgress::wait(std::uint64_t submissions) {
    if (isReached(submissions)) return;
    if (const auto queue = _queue.lock()) queue->hurry();
    std::unique_lock lock(_lock);
    ++_waiting;
    _changed.wait(lock, [&] { return isReached(submissions); });
    --_waiting;
}

void EarlierWork::add(const Ref<QueueProgress>& queue, std::uint64_t submissions) {
    // A use that was never written gives 0 here, which counts as reached, so that no entry is
    // made.
    if (queue->isReached(submissions)) return;
    // ask() goes through one queue at a time, so a look at the last entry is enough: 5, 9 and 7 of
    // one queue become a single 9.
    if (_queues.empty() || _queues.back().first != queue) _queues.emplace_back(queue, 0);
    _queues.back().second = std::max(_queues.back().second, submissions);
}

void EarlierWork::wait() {
    for (const auto& [queue, submissions] : _queues) queue->wait(submissions);
    _queues.clear();
}

// ---- Queues

TrackedQueue::TrackedQueue(KernelQueue& queue)
    : _queue(queue), _progress(make<QueueProgress>(queue)) {
    auto& all = TrackedQueues::all();
    std::lock_guard lock(all.lock);
    all.queues.push_back(this);
}

TrackedQueue::~TrackedQueue() {
    auto& all = TrackedQueues::all();
    std::lock_guard lock(all.lock);
    std::erase(all.queues, this);
}

void TrackedQueue::submit(OpenSubmission& submission, const std::function<void()>& take) {
    std::unique_lock turn(TrackedQueues::all().lock, std::defer_lock);
    std::unique_lock lock(_lock);
    if (_progress->isOfParent()) beginAnew();
    if (!wishesOf(submission).empty()) {
        // The global lock has to come first, so the own one is given up. Meanwhile another queue
        // may take rights away, which is why ask() works out the wishes again.
        lock.unlock();
        turn.lock();
        lock = ask(submission);
    }
    // Counted and queued under one lock, so that a later yield() names a number that includes this
    // submission.
    ++_submissions;
    take();
}

void TrackedQueue::endWait() {
    std::lock_guard turn(TrackedQueues::all().lock);
    {
        std::lock_guard lock(_lock);
        beginAnew();
    }
    _queue.eachOpen([this](OpenSubmission& submission) { ask(submission); });
}

/// Others have nothing to wait for, and the queue has to ask for everything.
void TrackedQueue::beginAnew() {
    // A progress that has let waiters pass never holds them up again, so later submissions need a
    // new one.
    _progress = make<QueueProgress>(_queue);
    _uses.clear();
}

/// What the queue has to ask for.
std::vector<TrackedQueue::Wish> TrackedQueue::wishesOf(const OpenSubmission& submission) const {
    std::vector<Wish> wishes;
    for (const auto& segment : submission.submission.segments) {
        for (const auto& [resource, usage] : segment.resources) {
            if (usage & Zarn::resourceUsageUntracked) continue;
            const auto access = usage & Zarn::resourceUsageWrites ? Access::write : Access::read;
            const auto use = _uses.find(resource);
            if (use == _uses.end() || use->second.access < access) {
                wishes.push_back({resource, access});
            }
        }
    }
    return wishes;
}

/// With the lock of all. The submission goes into the queue before the lock that this returns is
/// free, or is there already.
std::unique_lock<Mutex> TrackedQueue::ask(OpenSubmission& submission) {
    std::unique_lock lock(_lock);
    forgetOldUses();
    const auto wishes = wishesOf(submission);
    lock.unlock();
    for (auto* const other : TrackedQueues::all().queues) {
        if (other == this) continue;
        std::lock_guard otherLock(other->_lock);
        for (const auto& wish : wishes) other->yield(wish, submission.earlier);
    }
    lock.lock();
    for (const auto& [resource, access] : wishes) {
        // A resource may be wished for twice, to read and to write; the greater access stays.
        auto& own = _uses[resource].access;
        own = std::max(own, access);
    }
    return lock;
}

/// To another queue, which has to wait for what this one has by now.
void TrackedQueue::yield(const Wish& wish, EarlierWork& earlier) {
    const auto known = _uses.find(wish.resource);
    if (known == _uses.end()) return;
    auto& use = known->second;
    const bool toWrite = wish.access == Access::write;
    use.limit(toWrite ? Access::none : Access::read, _submissions);
    earlier.add(_progress, toWrite ? use.last : use.lastWrite);
}

void TrackedQueue::Use::limit(Access most, std::uint64_t submissions) {
    // Example: with write access after 7 submissions, a wish to read sets both numbers to 7 and
    // leaves read. A wish to write after 9 then sets last to 9 and leaves none.
    if (access != Access::none) last = submissions;
    if (access == Access::write) lastWrite = submissions;
    access = std::min(access, most);
}

/// Nobody asks for resources that are gone.
void TrackedQueue::forgetOldUses() {
    if (_uses.size() <= _usesAtMost) return;
    std::erase_if(_uses, [](const auto& use) { return !arena().findResource(use.first); });
    // If 300 of 1001 uses remain, the next sweep comes when there are more than 1600, so that its
    // cost is spread over many new resources.
    _usesAtMost = 2 * _uses.size() + 1000;
}

}  // namespace platform::gpu
