#include "platform/runtime/recycled_memory.h"

#include <array>
#include <atomic>
#include <cstdint>
#include <mutex>
#include <new>
#include <utility>

#include "platform/runtime/thread_share.h"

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

/// Blocks of one size. Only who takes them needs the lock; it is his own.
struct alignas(64) Shelf {
    std::mutex lock;
    Block* kept = nullptr;
    alignas(64) std::atomic<Block*> returned{nullptr};

    Block* take() {
        std::lock_guard guard(lock);
        if (!kept) kept = returned.exchange(nullptr, std::memory_order_acquire);
        return kept ? std::exchange(kept, kept->next) : nullptr;
    }
};

Shelf& shelfOfThread(std::size_t sizeClass) {
    // Objects may end after every static object.
    static auto& shelves = *new std::array<std::array<Shelf, classCount>, threadShareCount>;
    return shelves[threadShare()][sizeClass];
}

}  // namespace

void* RecycledMemory::operator new(std::size_t size) {
    const auto sizeClass = (size + sizeof(Block) - 1) / classBytes;
    if (!recycles || sizeClass >= classCount) {
        auto* const block = static_cast<Block*>(::operator new(sizeof(Block) + size));
        block->home = nullptr;
        return block + 1;
    }
    auto& shelf = shelfOfThread(sizeClass);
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

}  // namespace platform
