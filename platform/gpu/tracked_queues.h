/// Queues that track hazards across each other. Where their work shares a tracked resource that any
/// of it writes, it is done in the order in which it was submitted, as in one queue; those that
/// share nothing go on side by side. Work behind an event counts as submitted when the wait for it
/// is over, so that nobody waits for a queue that waits itself.
///
/// Each queue remembers which resources it uses, and goes on with these without a look at the
/// others. Before it uses another one, it asks them: then it knows what it has to wait for, and
/// they have to ask before they use that one again.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <unordered_map>
#include <utility>
#include <vector>

#include "platform/runtime/mutex.h"
#include "platform/runtime/object.h"

namespace platform::gpu {

class KernelQueue;
struct OpenSubmission;

/// How many submissions of a queue are over, for other queues that have to wait for them.
class QueueProgress final : public Object {
public:
    explicit QueueProgress(KernelQueue& queue) : _queue(&queue) {}

    void reach(std::uint64_t submissions);
    /// From now on, nobody waits.
    void letPass();

    /// Whether nobody has to wait for so many.
    bool isReached(std::uint64_t submissions) const {
        return submissions <= _over || _letsPass || isOfParent();
    }
    void wait(std::uint64_t submissions);
    /// What the parent of this process has not finished, it finishes itself.
    bool isOfParent() const { return !_process.isThis(); }

private:
    void notify();

    const WeakRef<KernelQueue> _queue;
    const LastProcess _process;
    // Changes with each submission, and what stands before it is read for each.
    alignas(64) std::atomic<std::uint64_t> _over{0};
    std::atomic<bool> _letsPass{false};
    std::atomic<std::uint32_t> _waiting{0};
    Mutex _lock;
    Condition _changed;
};

/// What other queues have to do first.
class EarlierWork {
public:
    void add(const Ref<QueueProgress>& queue, std::uint64_t submissions);
    bool isEmpty() const { return _queues.empty(); }
    void wait();

private:
    std::vector<std::pair<Ref<QueueProgress>, std::uint64_t>> _queues;
};

/// What such a queue knows of its own work, and tells the others.
class alignas(64) TrackedQueue {
public:
    explicit TrackedQueue(KernelQueue& queue);
    ~TrackedQueue();
    TrackedQueue(const TrackedQueue&) = delete;
    TrackedQueue& operator=(const TrackedQueue&) = delete;

    /// `take` puts the submission into the queue.
    void submit(OpenSubmission& submission, const std::function<void()>& take);

    // Called by the thread that works for the queue.
    void reach(std::uint64_t submissions) { _progress->reach(submissions); }
    void beginWait() { _progress->letPass(); }
    void endWait();

private:
    /// What a queue may do without asking: several may read, or one may write.
    enum class Access : std::uint8_t { none, read, write };
    struct Use {
        /// Leaves the queue no more than that, after so many submissions.
        void limit(Access most, std::uint64_t submissions);

        Access access = Access::none;
        /// Others wait for so many submissions before they write, or before they read.
        std::uint64_t last = 0, lastWrite = 0;
    };
    struct Wish {
        std::uint32_t resource;
        Access access;
    };

    std::vector<Wish> wishesOf(const OpenSubmission& submission) const;
    std::unique_lock<Mutex> ask(OpenSubmission& submission);
    void yield(const Wish& wish, EarlierWork& earlier);
    void forgetOldUses();
    void beginAnew();

    KernelQueue& _queue;
    Mutex _lock;                   // guards what follows
    Ref<QueueProgress> _progress;  ///< another one after each wait for an event
    std::uint64_t _submissions = 0;
    std::unordered_map<std::uint32_t, Use> _uses;  ///< by resource
    std::size_t _usesAtMost = 1000;                ///< before old ones go
};

}  // namespace platform::gpu
