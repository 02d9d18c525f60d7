#include "platform/gpu/arena.h"

#include <fcntl.h>
#include <pthread.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <iterator>
#include <map>
#include <mutex>
#include <shared_mutex>
#include <unordered_map>
#include <vector>

#include "platform/gpu/free_ranges.h"
#include "platform/runtime/log.h"
#include "platform/runtime/settings.h"

namespace platform::gpu {
namespace {

constexpr std::uint64_t GiB = 1ull << 30;

struct AddressRange {
    std::uint64_t start, end;

    constexpr std::uint64_t size() const { return end - start; }
    constexpr bool contains(std::uint64_t address) const {
        return address >= start && address < end;
    }
};

constexpr AddressRange lowZone{pageSize, 4 * GiB};
constexpr AddressRange generalZone{4 * GiB, 68 * GiB};
constexpr AddressRange window{Arena::windowOffset, Arena::windowOffset + 4 * GiB};
constexpr AddressRange reservedZone{72 * GiB, 128 * GiB};
constexpr std::uint64_t arenaSize = reservedZone.end;

/// Addresses of the low zone with a meaning of their own.
constexpr std::uint64_t memorylessTextureAddress = 0xEEEE0000;
constexpr std::uint64_t emptyFunctionAddress = 0x1166BB00;

/// Freed ranges up to this size are cleared and keep their memory, which costs less than giving it
/// back and faulting it in anew.
constexpr std::uint64_t largestKept = 1 << 20;
/// When so much was kept, all free memory goes back to the system.
constexpr std::uint64_t keptLimit = 64 << 20;

constexpr std::uint64_t pageStart(std::uint64_t address) { return address & ~(pageSize - 1); }

/// All ones, which no zone has room for, when there is no such multiple.
constexpr std::uint64_t wholePages(std::uint64_t size) {
    return size > ~pageSize ? ~std::uint64_t{0} : pageStart(size + pageSize - 1);
}

/// The address of the same memory outside the window.
constexpr std::uint64_t belowWindow(std::uint64_t address) {
    return window.contains(address) ? address - Arena::windowOffset : address;
}

enum class Backing : std::uint8_t { memory, reservation, client };

struct Record {
    Allocation allocation;
    Backing backing;

    bool contains(std::uint64_t address, std::uint64_t size) const {
        const auto offset = address - allocation.gpuAddress;
        return offset <= allocation.size && size <= allocation.size - offset;
    }
};

}  // namespace

struct Arena::State {
    State() {
        // The base is a multiple of 4 GiB: the low half of a CPU address reads like the GPU's.
        auto* found = mmap(nullptr, arenaSize + 4 * GiB, PROT_NONE,
                           MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
        file = memfd_create("gpu memory", MFD_CLOEXEC);
        if (found == MAP_FAILED || file < 0 || ftruncate(file, off_t(window.start)) != 0) {
            fatal("No address space for GPU memory\n");
        }
        const auto start = reinterpret_cast<std::uintptr_t>(found);
        const auto skipped = (0 - start) % (4 * GiB);
        base = static_cast<std::uint8_t*>(found) + skipped;
        if (skipped > 0) munmap(found, skipped);
        munmap(base + arenaSize, 4 * GiB - skipped);

        mapBacked(MAP_SHARED);
        for (const auto& zone : {lowZone, generalZone, reservedZone}) {
            freeIn(zone.start).give(zone.start, zone.size());
        }
        for (const auto address : {memorylessTextureAddress, emptyFunctionAddress}) {
            low.takeAt(pageStart(address), pageSize);
        }
    }
    ~State() {
        munmap(base, arenaSize);
        close(file);
    }

    void mapBacked(int sharing) {
        mapFile(0, 0, generalZone.end, sharing);
        mapFile(window.start, 0, window.size(), sharing);
    }
    void mapFile(std::uint64_t address, std::uint64_t offset, std::uint64_t size, int sharing) {
        place(address, size, PROT_READ | PROT_WRITE, sharing, file, offset);
    }
    /// Memory that nobody else sees and that is zero again after the next call.
    void mapNothing(std::uint64_t address, std::uint64_t size, int protection) {
        place(address, size, protection, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    }
    void place(std::uint64_t address, std::uint64_t size, int protection, int flags, int from,
               std::uint64_t offset) {
        if (mmap(base + address, size, protection, flags | MAP_FIXED | MAP_NORESERVE, from,
                 off_t(offset)) == MAP_FAILED) {
            fatal("GPU memory could not be mapped\n");
        }
    }

    FreeRanges& freeIn(std::uint64_t address) {
        return lowZone.contains(address) ? low : generalZone.contains(address) ? general : reserved;
    }

    Allocation add(const Allocation& allocation, Backing backing) {
        records.emplace(allocation.gpuAddress, Record{allocation, backing});
        addresses.emplace(allocation.resourceID, allocation.gpuAddress);
        return allocation;
    }

    const Record* find(std::uint64_t address, std::uint64_t size) const {
        const auto after = records.upper_bound(address);
        if (after == records.begin()) return nullptr;
        const auto& record = std::prev(after)->second;
        return record.contains(address, size) ? &record : nullptr;
    }

    bool isReserved(std::uint64_t address, std::uint64_t size) const {
        const auto* record = find(address, size);
        return record && record->backing == Backing::reservation && size > 0 &&
               address % pageSize == 0 && size % pageSize == 0;
    }

    void showPages(std::uint64_t address, std::uint64_t source, std::uint64_t size) {
        mapFile(address, source, size, MAP_SHARED);
        for (std::uint64_t at = 0; at < size; at += pageSize) shown[address + at] = source + at;
    }
    void hidePages(std::uint64_t address, std::uint64_t size) {
        mapNothing(address, size, PROT_READ | PROT_WRITE);
        forgetPages(address, size);
    }
    void forgetPages(std::uint64_t address, std::uint64_t size) {
        shown.erase(shown.lower_bound(address), shown.lower_bound(address + size));
    }
    /// What the pages of a reservation show; 0 for those without memory.
    std::vector<std::uint64_t> pagesOf(std::uint64_t address, std::uint64_t size) const {
        std::vector<std::uint64_t> pages;
        for (const auto end = address + size; address < end; address += pageSize) {
            const auto page = shown.find(address);
            pages.push_back(page == shown.end() ? 0 : page->second);
        }
        return pages;
    }

    /// Brings memory back to zero before it becomes free.
    void clear(std::uint64_t address, std::uint64_t size) {
        if (isChild) {
            std::memset(base + address, 0, size);
        } else if (size <= largestKept) {
            clearTouched(address, address + size);
            kept += size;
        } else {
            giveBack(address, size);
        }
    }
    /// What nobody wrote to has no pages in the file, and writing zeros would make them.
    void clearTouched(std::uint64_t start, std::uint64_t end) {
        while (start < end) {
            const auto data = lseek(file, off_t(start), SEEK_DATA);
            if (data < 0 || std::uint64_t(data) >= end) return;
            start = std::min(end, std::uint64_t(lseek(file, data, SEEK_HOLE)));
            std::memset(base + data, 0, start - std::uint64_t(data));
        }
    }
    void giveBackAllFree() {
        for (const auto* free : {&low, &general}) {
            for (const auto& [start, size] : free->all()) giveBack(start, size);
        }
        kept = 0;
    }
    void giveBack(std::uint64_t address, std::uint64_t size) {
        if (fallocate(file, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, off_t(address),
                      off_t(size)) != 0) {
            std::memset(base + address, 0, size);
        }
    }

    std::uint8_t* base;
    int file;
    bool isChild = false;
    std::atomic<std::uint32_t> lastResourceID = 0;
    std::atomic<std::uint64_t> kept = 0;  // bytes of free memory that were not given back

    mutable std::shared_mutex mutex;  // guards what follows
    FreeRanges low, general, reserved;
    std::map<std::uint64_t, Record> records;                     // by GPU address
    std::unordered_map<std::uint32_t, std::uint64_t> addresses;  // by resource identifier
    std::map<std::uint64_t, std::uint64_t> shown;  // page of a reservation → page of its memory
};

Arena::Arena() : _state(std::make_unique<State>()) {}
Arena::~Arena() = default;

Allocation Arena::allocate(std::uint64_t size, Zone zone, std::uint64_t address) {
    size = wholePages(size);
    const auto& range = zone == Zone::low ? lowZone : generalZone;
    if (size == 0 || (address != 0 && !range.contains(address)) || address % pageSize != 0)
        return {};
    std::lock_guard lock(_state->mutex);
    auto& free = _state->freeIn(range.start);
    if (address == 0) {
        address = free.take(size);
        if (address == 0) return {};
    } else if (!free.takeAt(address, size)) {
        return {};
    }
    return _state->add({address, _state->base + address, size, newResourceID()}, Backing::memory);
}

Allocation Arena::adoptClient(void* pointer, std::uint64_t size) {
    const auto offset = reinterpret_cast<std::uintptr_t>(pointer) % pageSize;
    if (!pointer || size == 0 || size > arenaSize) return {};
    std::lock_guard lock(_state->mutex);
    const auto start = _state->reserved.take(wholePages(offset + size));
    if (start == 0) return {};
    return _state->add({start + offset, static_cast<std::uint8_t*>(pointer), size, newResourceID()},
                       Backing::client);
}

Allocation Arena::reserve(std::uint64_t size) {
    size = wholePages(size);
    if (size == 0) return {};
    std::lock_guard lock(_state->mutex);
    const auto start = _state->reserved.take(size);
    if (start == 0) return {};
    _state->mapNothing(start, size, PROT_READ | PROT_WRITE);
    return _state->add({start, _state->base + start, size, newResourceID()}, Backing::reservation);
}

void Arena::free(const Allocation& allocation) {
    if (!allocation) return;
    const auto start = pageStart(allocation.gpuAddress);
    std::unique_lock lock(_state->mutex);
    const auto entry = _state->records.extract(allocation.gpuAddress);
    if (entry.empty()) fatal("GPU memory was freed that nobody holds\n");
    const auto& [held, backing] = entry.mapped();
    _state->addresses.erase(held.resourceID);
    const auto size = wholePages(held.gpuAddress + held.size) - start;
    _state->forgetPages(start, size);
    lock.unlock();

    if (backing == Backing::memory) _state->clear(start, size);
    if (backing == Backing::reservation) _state->mapNothing(start, size, PROT_NONE);

    lock.lock();
    _state->freeIn(start).give(start, size);
    if (_state->kept > keptLimit) _state->giveBackAllFree();
}

bool Arena::map(std::uint64_t address, std::uint64_t source, std::uint64_t size) {
    std::lock_guard lock(_state->mutex);
    const auto* from = _state->find(source, size);
    if (!from || from->backing == Backing::client || source % pageSize != 0) return false;
    if (!_state->isReserved(address, size)) return false;
    if (from->backing == Backing::memory) {
        _state->showPages(address, source, size);
        return true;
    }
    for (const auto page : _state->pagesOf(source, size)) {
        if (page != 0) {
            _state->showPages(address, page, pageSize);
        } else {
            _state->hidePages(address, pageSize);
        }
        address += pageSize;
    }
    return true;
}

bool Arena::unmap(std::uint64_t address, std::uint64_t size) {
    std::lock_guard lock(_state->mutex);
    if (!_state->isReserved(address, size)) return false;
    _state->hidePages(address, size);
    return true;
}

std::uint8_t* Arena::cpu(std::uint64_t gpuAddress, std::uint64_t size) const {
    gpuAddress = belowWindow(gpuAddress);
    std::shared_lock lock(_state->mutex);
    const auto* record = _state->find(gpuAddress, size);
    if (!record) return nullptr;
    return record->allocation.cpu + (gpuAddress - record->allocation.gpuAddress);
}

std::optional<Allocation> Arena::find(std::uint64_t gpuAddress) const {
    std::shared_lock lock(_state->mutex);
    const auto* record = _state->find(belowWindow(gpuAddress), 1);
    return record ? std::optional(record->allocation) : std::nullopt;
}

std::optional<Allocation> Arena::findResource(std::uint32_t resourceID) const {
    std::shared_lock lock(_state->mutex);
    const auto entry = _state->addresses.find(resourceID);
    return entry == _state->addresses.end()
               ? std::nullopt
               : std::optional(_state->records.at(entry->second).allocation);
}

void Arena::dropStrayWrites() {
    madvise(_state->base + reservedZone.start, reservedZone.size(), MADV_DONTNEED);
}

std::uint32_t Arena::newResourceID() {
    const auto id = ++_state->lastResourceID;
    if (id == ~0u) fatal("No resource identifiers are left\n");
    return id;
}

void Arena::leaveParent() {
    _state->isChild = true;
    _state->mapBacked(MAP_PRIVATE);
}

Arena& arena() {
    static auto& arena = [&]() -> Arena& {
        pthread_atfork(nullptr, nullptr, [] { platform::gpu::arena().leaveParent(); });
        return *new Arena;  // memory is freed until the very end of the process
    }();
    return arena;
}

}  // namespace platform::gpu
