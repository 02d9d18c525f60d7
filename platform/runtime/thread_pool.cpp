#include "platform/runtime/thread_pool.h"

#include <pthread.h>

#include <algorithm>
#include <chrono>
#include <system_error>
#include <thread>
#include <utility>

#include "platform/runtime/log.h"

namespace platform {
namespace {

using namespace std::chrono_literals;

/// Without progress for this long, the threads count as blocked.
constexpr auto longestStandstill = 1ms;
/// How long a thread beyond the usual number waits for work before it ends.
constexpr auto linger = 1s;

/// Never destroyed: its threads may still run while the process ends. A forked process has none of
/// the threads that its copy counts on, and starts with a new one.
ThreadPool*& pool() {
    static auto* pool = [] {
        pthread_atfork(nullptr, nullptr, [] { platform::pool() = new ThreadPool; });
        return new ThreadPool;
    }();
    return pool;
}

/// At load already: a child does not run handlers that are added while it is forked off.
[[maybe_unused]] const auto& atLoad = pool();

}  // namespace

bool startThread(std::function<void()> work) {
    try {
        std::thread(std::move(work)).detach();
        return true;
    } catch (const std::system_error&) {
        return false;
    }
}

ThreadPool& ThreadPool::shared() { return *pool(); }

ThreadPool::ThreadPool() : _usualThreads(std::max(2u, std::thread::hardware_concurrency())) {}

void ThreadPool::run(std::function<void()> work) {
    std::lock_guard lock(_mutex);
    _waiting.push_back(std::move(work));
    if (_waiting.size() <= _idle) return _workArrived.notify_one();
    if (_threads < _usualThreads && addThread()) return;
    // While a thread turns the process into another program, the system begins no new ones. This
    // thread is gone soon, too, and must not report a failure before.
    for (int tries = 0; _threads == 0 && tries < 100; ++tries) {
        std::this_thread::sleep_for(1ms);
        addThread();
    }
    if (_threads == 0) fatal("No thread for work in the background\n");
    if (_relieved) return _overloaded.notify_one();
    _relieved = startThread([this] { relieve(); });
}

/// Without another one, work waits for those that there are.
bool ThreadPool::addThread() {
    if (!startThread([this] { this->work(); })) return false;
    ++_threads;
    return true;
}

void ThreadPool::work() {
    std::unique_lock lock(_mutex);
    const auto workWaits = [this] { return !_waiting.empty(); };
    for (;;) {
        ++_idle;
        if (_threads <= _usualThreads) {
            _workArrived.wait(lock, workWaits);
        } else {
            _workArrived.wait_for(lock, linger, workWaits);
        }
        --_idle;
        if (_waiting.empty()) break;
        auto next = std::move(_waiting.front());
        _waiting.pop_front();
        ++_taken;
        lock.unlock();
        next();
        next = nullptr;  // what it held goes before this thread counts as idle
        lock.lock();
    }
    --_threads;
}

void ThreadPool::relieve() {
    std::unique_lock lock(_mutex);
    for (;;) {
        _overloaded.wait(lock, [this] { return _waiting.size() > _idle; });
        const auto taken = _taken;
        lock.unlock();
        std::this_thread::sleep_for(longestStandstill);
        lock.lock();
        if (_taken != taken) continue;
        // Doubling ends a long chain of blocked closures soon, and a burst of slow ones gently.
        auto more = std::min(_waiting.size(), _threads);
        while (more > 0 && addThread()) --more;
    }
}

}  // namespace platform
