#include "platform/runtime/work_queue.h"

#include "platform/runtime/log.h"
#include "platform/runtime/mutex.h"
#include "platform/runtime/thread_pool.h"

namespace platform {
namespace {

using Work = std::function<void()>;

class ConcurrentQueue final : public WorkQueue {
public:
    using WorkQueue::WorkQueue;
    void async(Work work) override { ThreadPool::shared().run(std::move(work)); }
    void sync(const Work& work) override { work(); }
};

/// Has no thread of its own. Whoever has the turn first runs what arrived before: a thread of the
/// pool, or the caller of `sync`, for whom an idle queue is hardly more than a mutex.
class SerialQueue final : public WorkQueue {
public:
    using WorkQueue::WorkQueue;

    void async(Work work) override {
        std::lock_guard lock(_mutex);
        forgetParent();
        _waiting.push_back(std::move(work));
        if (!_busy) callThread();
    }

    void sync(const Work& work) override {
        if (Turn::isOf(*this)) return work();
        std::unique_lock lock(_mutex);
        forgetParent();
        while (_busy) {
            ++_callers;
            _free.wait(lock);
            --_callers;
        }
        const Turn turn(*this, std::move(lock));
        work();
    }

private:
    /// The right to run work of one queue on this thread. Turns of several queues nest.
    class Turn {
    public:
        Turn(SerialQueue& queue, std::unique_lock<Mutex> lock) : _queue(&queue), _outer(innermost) {
            innermost = this;
            ForkGate::enter();  // a child never finds the queue busy
            queue.beginTurn(std::move(lock));
        }
        ~Turn() {
            _queue->endTurn();
            ForkGate::leave();
            innermost = _outer;
        }

        static bool isOf(const SerialQueue& queue) {
            auto* turn = innermost;
            while (turn && turn->_queue != &queue) turn = turn->_outer;
            return turn != nullptr;
        }

    private:
        static constinit inline thread_local const Turn* innermost = nullptr;

        const Ref<SerialQueue> _queue;  // work may release the last other reference
        const Turn* const _outer;
    };

    /// Whoever waited or was called has stayed there. The work that waits is done here, too.
    void forgetParent() {
        if (!_process.takeOver()) return;
        _callers = 0;
        _threadCalled = false;
    }

    void beginTurn(std::unique_lock<Mutex> lock) {
        _busy = true;
        if (_waiting.empty()) return;
        auto earlier = std::exchange(_waiting, {});
        lock.unlock();
        runAll(std::move(earlier));
    }

    void endTurn() {
        std::lock_guard lock(_mutex);
        _busy = false;
        if (_callers > 0) {
            _free.notify_one();  // takes the waiting work along
        } else if (!_waiting.empty()) {
            callThread();
        }
    }

    void callThread() {
        if (std::exchange(_threadCalled, true)) return;
        ThreadPool::shared().run([self = Ref<SerialQueue>(this)] { self->runWaiting(); });
    }

    void runWaiting() {
        std::unique_lock lock(_mutex);
        _threadCalled = false;
        if (_busy || _waiting.empty()) return;  // the end of that turn calls again
        const Turn turn(*this, std::move(lock));
    }

    /// An exception has nowhere to go from here.
    static void runAll(std::vector<Work> work) noexcept {
        for (auto& one : work) {
            one();
            one = nullptr;
        }
    }

    Mutex _mutex;
    Condition _free;
    std::vector<Work> _waiting;
    LastProcess _process;
    std::size_t _callers = 0;    // of `sync`, waiting for their turn
    bool _busy = false;          // somebody has the turn
    bool _threadCalled = false;  // and has not arrived yet
};

}  // namespace

Ref<WorkQueue> WorkQueue::serial(std::string label, Quality quality) {
    return make<SerialQueue>(std::move(label), quality);
}

Ref<WorkQueue> WorkQueue::concurrent(std::string label, Quality quality) {
    return make<ConcurrentQueue>(std::move(label), quality);
}

WorkQueue& WorkQueue::global() {
    static auto& queue = *concurrent("global").leak();
    return queue;
}

bool WorkGroup::isOfParent() const {
    std::lock_guard lock(_mutex);
    return _inside > 0 && !_process.isThis();
}

void WorkGroup::forgetParent() {
    if (!_process.takeOver()) return;
    _inside = 0;
    _notifications.clear();
}

void WorkGroup::enter() {
    std::lock_guard lock(_mutex);
    forgetParent();
    ++_inside;
}

void WorkGroup::leave() {
    std::vector<Notification> due;
    {
        std::lock_guard lock(_mutex);
        if (!_process.isThis()) return forgetParent();
        if (_inside == 0) fatal("WorkGroup: more left than entered\n");
        if (--_inside > 0) return;
        _emptied.notify_all();
        due = std::exchange(_notifications, {});
    }
    for (auto& [queue, work] : due) queue->async(std::move(work));
}

bool WorkGroup::isEmpty() {
    std::lock_guard lock(_mutex);
    forgetParent();
    return _inside == 0;
}

void WorkGroup::wait() {
    std::unique_lock lock(_mutex);
    forgetParent();
    _emptied.wait(lock, [this] { return _inside == 0; });
}

void WorkGroup::notify(WorkQueue& queue, std::function<void()> work) {
    {
        std::lock_guard lock(_mutex);
        forgetParent();
        if (_inside > 0) {
            _notifications.push_back({Ref(&queue), std::move(work)});
            return;
        }
    }
    queue.async(std::move(work));
}

namespace {

/// Of the process; nobody has to leave.
struct PressureSources {
    Mutex mutex;
    std::vector<WeakRef<PressureSource>> watched;

    static PressureSources& shared() {
        static auto& sources = *new PressureSources;
        return sources;
    }

    std::vector<Ref<PressureSource>> alive() {
        std::lock_guard lock(mutex);
        std::vector<Ref<PressureSource>> found;
        std::erase_if(watched, [&](auto& source) {
            found.push_back(source.lock());
            return !found.back();
        });
        std::erase(found, nullptr);
        return found;
    }
};

}  // namespace

PressureSource::PressureSource(WorkQueue& queue, std::uint32_t mask,
                               std::function<void(std::uint32_t)> handler)
    : _queue(&queue), _mask(mask), _handler(std::move(handler)) {
    auto& sources = PressureSources::shared();
    std::lock_guard lock(sources.mutex);
    std::erase_if(sources.watched, [](auto& source) { return source.expired(); });
    sources.watched.emplace_back(this);
}

void postMemoryPressure(std::uint32_t level) {
    for (const auto& source : PressureSources::shared().alive()) {
        if (!(source->_mask & level)) continue;
        source->_queue->sync([&] {
            if (!source->_cancelled) source->_handler(level);
        });
    }
}

}  // namespace platform
