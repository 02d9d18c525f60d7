/// Threads in the background: the pool behind all work queues, for which nobody else asks, and
/// single ones.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <mutex>

namespace platform {

/// False when the system has no thread left.
bool startThread(std::function<void()> work);

/// Keeps a thread for each core busy. When all of them are and no closure has been taken for a
/// while, they are taken to be blocked, perhaps on one that still waits here: more threads start,
/// and leave again once there is nothing to do.
class ThreadPool {
public:
    ThreadPool();
    static ThreadPool& shared();

    void run(std::function<void()> work);

private:
    bool addThread();
    void work();
    void relieve();

    const std::size_t _usualThreads;
    std::mutex _mutex;
    std::condition_variable _workArrived;
    std::condition_variable _overloaded;
    std::deque<std::function<void()>> _waiting;
    std::size_t _threads = 0;
    std::size_t _idle = 0;
    std::uint64_t _taken = 0;
    bool _relieved = false;  // a thread watches for blocked ones
};

}  // namespace platform
