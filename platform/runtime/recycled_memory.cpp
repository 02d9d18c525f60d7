#include "platform/runtime/recycled_memory.h"

#include <malloc.h>

#include <array>
#include <atomic>
#include <new>
#include <utility>
#include <vector>

#include "platform/runtime/mutex.h"

namespace platform {
namespace {

// The address sanitizer has to see who uses what is gone.
#if defined(__SANITIZE_ADDRESS__)
constexpr bool recycles = false;
#elif defined(__has_feature)
constexpr bool recycles = !__has_feature(address_sanitizer);
#else
constexpr bool recycles = true;
#endif

constexpr std::size_t classBytes = 256, classCount = 16;

struct alignas(__STDCPP_DEFAULT_NEW_ALIGNMENT__) Block {
    union {
        std::atomic<Block*>* home;  ///< while it is in use
        Block* next;
    };
};

/// Blocks of one size. One thread at a time takes them; any may give them back.
struct Shelf {
    Block* kept = nullptr;
    alignas(64) std::atomic<Block*> returned{nullptr};

    Block* take() {
        if (!kept) kept = returned.exchange(nullptr, std::memory_order_acquire);
        return kept ? std::exchange(kept, kept->next) : nullptr;
    }
};
using Home = std::array<Shelf, classCount>;

/// Homes of threads that have ended wait for new ones: blocks may still come back to them.
struct Homes {
    Mutex lock;
    std::vector<Home*> free;

    static Homes& all() {
        static auto& homes = *new Homes;
        return homes;
    }
    Home* take() {
        std::lock_guard guard(lock);
        if (free.empty()) return new Home;
        auto* const home = free.back();
        free.pop_back();
        return home;
    }
    void giveBack(Home* home) {
        std::lock_guard guard(lock);
        free.push_back(home);
    }
};

/// None before the first object and when the thread is about to end.
constinit thread_local Home* ownHome = nullptr;

void moveIn() {
    struct Tenant {
        Tenant() { ownHome = Homes::all().take(); }
        ~Tenant() { Homes::all().giveBack(std::exchange(ownHome, nullptr)); }
    };
    thread_local const Tenant tenant;
}

}  // namespace

void* RecycledMemory::operator new(std::size_t size) {
    const auto sizeClass = (size + sizeof(Block) - 1) / classBytes;
    if (recycles && !ownHome) moveIn();
    if (!recycles || !ownHome || sizeClass >= classCount) {
        auto* const block = static_cast<Block*>(::operator new(sizeof(Block) + size));
        block->home = nullptr;
        return block + 1;
    }
    auto& shelf = (*ownHome)[sizeClass];
    auto* block = shelf.take();
    if (!block) block = static_cast<Block*>(::operator new((sizeClass + 1) * classBytes));
    block->home = &shelf.returned;
    return block + 1;
}

void RecycledMemory::operator delete(void* memory) noexcept {
    if (!memory) return;
    auto* const block = static_cast<Block*>(memory) - 1;
    auto* const home = block->home;
    if (!home) return ::operator delete(block);
    block->next = home->load(std::memory_order_relaxed);
    while (!home->compare_exchange_weak(block->next, block, std::memory_order_release,
                                        std::memory_order_relaxed)) {
    }
}

void returnFreeMemory() { malloc_trim(0); }

}  // namespace platform
