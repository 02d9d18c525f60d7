/// Queues that track hazards across each other. Where their work shares a tracked resource that any
/// of it writes, it is done in the order in which it was submitted, as in one queue; those that
/// share nothing go on side by side. Work behind an event counts as submitted when the wait for it
/// is over, so that nobody waits for a queue that waits itself.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <utility>
#include <vector>

#include "platform/runtime/mutex.h"
#include "platform/runtime/object.h"

namespace platform::gpu {

class KernelQueue;
struct Submission;

/// How many submissions of a queue are over.
class QueueProgress final : public Object {
public:
    void reach(std::uint64_t submissions);
    void wait(std::uint64_t submissions);

private:
    std::atomic<std::uint64_t> _over{0};
    std::atomic<std::uint32_t> _waiting{0};
    Mutex _lock;
    Condition _changed;
};

/// What other queues have to do first.
class EarlierWork {
public:
    void add(const Ref<QueueProgress>& queue, std::uint64_t submissions) {
        _queues.emplace_back(queue, submissions);
    }
    bool isEmpty() const { return _queues.empty(); }
    void wait();

private:
    std::vector<std::pair<Ref<QueueProgress>, std::uint64_t>> _queues;
};

/// What the others see of such a queue.
class alignas(64) TrackedQueue {
public:
    explicit TrackedQueue(KernelQueue& queue);
    ~TrackedQueue();
    TrackedQueue(const TrackedQueue&) = delete;
    TrackedQueue& operator=(const TrackedQueue&) = delete;

    /// `take` puts the submission into the queue.
    using Take = std::function<void(EarlierWork)>;
    void submit(const Submission& submission, const Take& take);

    // Called by the thread that works for the queue.
    void reach(std::uint64_t submissions) { _progress->reach(submissions); }
    void beginWait();
    EarlierWork endWait();

private:
    bool use(std::atomic<std::uint64_t>& user, std::uint32_t resource, bool toWrite);
    EarlierWork workOfOthers(bool othersAsk);
    void forgetParent();

    KernelQueue& _queue;
    const std::uint64_t _reader, _writer;  ///< its names

    Mutex _lock;  // guards what follows
    Ref<QueueProgress> _progress = make<QueueProgress>();
    std::uint64_t _submissions = 0;
    bool _asks = false;       ///< the next submission waits for others, whatever it uses
    bool _wasAsked = false;   ///< others wait for this queue, or have since it waited last
    bool _isWaiting = false;  ///< for an event
    std::uint32_t _process = ForkGate::process();
};

}  // namespace platform::gpu
