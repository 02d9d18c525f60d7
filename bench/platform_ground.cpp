/// What every texture copy and every resource pays: a turn on a work queue, and a block of GPU
/// memory; each beside the plain means of the system.
#include <benchmark/benchmark.h>
#include <sys/mman.h>

#include <mutex>
#include <vector>

#include "platform/gpu/arena.h"
#include "platform/runtime/settings.h"
#include "platform/runtime/work_queue.h"

namespace {

using namespace platform;

/// About as long as one compressed macroblock takes.
void shortWork() {
    // DoNotOptimize makes the compiler keep all 500 rounds; otherwise the empty loop could vanish.
    for (int i = 0; i < 500; ++i) benchmark::DoNotOptimize(i);
}

void syncIdleQueue(benchmark::State& state) {
    const auto queue = WorkQueue::serial("idle");
    int count = 0;
    // Nothing else uses this queue, so the time is that of an uncontended turn. The block may
    // capture count by reference because sync returns only after it has run.
    for (auto _ : state) queue->sync([&] { benchmark::DoNotOptimize(++count); });
}
BENCHMARK(syncIdleQueue);

void lockMutex(benchmark::State& state) {
    std::mutex mutex;
    int count = 0;
    for (auto _ : state) {
        std::lock_guard lock(mutex);
        benchmark::DoNotOptimize(++count);
    }
}
BENCHMARK(lockMutex);

// These two live outside the functions so that all threads of a benchmark meet at the same queue
// or mutex.
const auto sharedQueue = WorkQueue::serial("shared");
std::mutex sharedMutex;

void syncSharedQueue(benchmark::State& state) {
    for (auto _ : state) sharedQueue->sync(shortWork);
}
// Runs with 1, 2 and 4 threads. Real time is used because a thread that waits its turn spends
// little processor time, which would hide the wait.
BENCHMARK(syncSharedQueue)->ThreadRange(1, 4)->UseRealTime();

void lockSharedMutex(benchmark::State& state) {
    for (auto _ : state) {
        std::lock_guard lock(sharedMutex);
        shortWork();
    }
}
BENCHMARK(lockSharedMutex)->ThreadRange(1, 4)->UseRealTime();

void asyncAndWait(benchmark::State& state) {
    const auto queue = WorkQueue::serial("async");
    for (auto _ : state) {
        for (int i = 0; i < 1000; ++i) queue->async(shortWork);
        // The queue is serial, so this empty block runs after the 1000 before it. Without the
        // wait, only the enqueueing would be timed and the backlog would grow from round to round.
        queue->sync([] {});
    }
    state.SetItemsProcessed(state.iterations() * 1000);
}
BENCHMARK(asyncAndWait)->UseRealTime();

void allocateAndFree(benchmark::State& state) {
    const auto size = std::uint64_t(state.range(0));
    for (auto _ : state) {
        const auto memory = gpu::arena().allocate(size, gpu::Zone::general);
        // Writes one byte in every 4 KiB, 4 writes for 16 KiB and 256 for 1 MiB. The untouched
        // variant leaves this out, so the difference is the price of touching the memory.
        for (std::uint64_t at = 0; at < size; at += 4096) memory.cpu[at] = 1;
        gpu::arena().free(memory);
    }
}
BENCHMARK(allocateAndFree)->Arg(16 << 10)->Arg(64 << 10)->Arg(1 << 20);

void allocateAndFreeUntouched(benchmark::State& state) {
    const auto size = std::uint64_t(state.range(0));
    for (auto _ : state) gpu::arena().free(gpu::arena().allocate(size, gpu::Zone::general));
}
BENCHMARK(allocateAndFreeUntouched)->Arg(16 << 10)->Arg(1 << 20);

void mapAndUnmap(benchmark::State& state) {
    const auto size = std::size_t(state.range(0));
    for (auto _ : state) {
        auto* memory = static_cast<char*>(
            mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
        // Fresh anonymous pages get their memory at the first write, and munmap gives it back, so
        // each round pays for this again.
        for (std::size_t at = 0; at < size; at += 4096) memory[at] = 1;
        munmap(memory, size);
    }
}
BENCHMARK(mapAndUnmap)->Arg(16 << 10)->Arg(64 << 10)->Arg(1 << 20);

void findAmongMany(benchmark::State& state) {
    std::vector<gpu::Allocation> held;
    for (int i = 0; i < 10000; ++i) {
        held.push_back(gpu::arena().allocate(pageSize, gpu::Zone::general));
    }
    std::size_t next = 0;
    for (auto _ : state) {
        // The address lies 64 bytes into the block, so the lookup has to find the block that
        // contains it, not just one that starts there.
        benchmark::DoNotOptimize(gpu::arena().cpu(held[next].gpuAddress + 64, 64));
        // 7919 shares no factor with 10000, so all blocks are visited before one repeats, in
        // scattered order: 0, 7919, 5838, 3757 and so on.
        next = (next + 7919) % held.size();
    }
    for (const auto& memory : held) gpu::arena().free(memory);
}
BENCHMARK(findAmongMany);

}  // namespace
