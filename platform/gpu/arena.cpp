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
#include <vector>

#include "platform/gpu/allocation_records.h"
#include "platform/gpu/shared_ranges.h"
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

        records.emplace(base, generalZone.end);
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

    SharedRanges& freeIn(std::uint64_t address) {
        return lowZone.contains(address) ? low : generalZone.contains(address) ? general : reserved;
    }

    Allocation add(const AllocationRecord& record) {
        records->add(record);
        return record.allocation;
    }

    bool isReserved(std::uint64_t address, std::uint64_t size) const {
        const auto record = records->find(address, size);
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

    /// Brings memory back to zero before it becomes free. A child does that when it takes some.
    void clear(std::uint64_t address, std::uint64_t size, bool isUsedAgain) {
        if (isChild) return;
        // What comes and goes has its pages, so there is no need to ask for them.
        if (isUsedAgain) {
            std::memset(base + address, 0, size);
        } else if (size <= largestKept) {
            clearTouched(address, address + size);
        } else {
            giveBack(address, size);
        }
    }
    void giveFree(std::uint64_t address, std::uint64_t size) {
        auto& free = freeIn(address);
        const auto returned = free.give(address, size);
        // What a child gave back to the system would be its parent's.
        if (isChild || &free == &reserved || returned == 0 || returned > largestKept) return;
        if ((kept += returned) > keptLimit) giveBackAllFree();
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
        kept = 0;
        for (auto* free : {&low, &general}) {
            free->visit([&](std::uint64_t start, std::uint64_t size) { giveBack(start, size); });
        }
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
    std::atomic<std::uint64_t> kept = 0;  // bytes of free memory that were not given back

    SharedRanges low, general, reserved;
    std::optional<AllocationRecords> records;

    std::mutex mutex;                              // guards what reservations show
    std::map<std::uint64_t, std::uint64_t> shown;  // page of a reservation → page of its memory
};

Arena::Arena() : _state(std::make_unique<State>()) {}
Arena::~Arena() = default;

Allocation Arena::allocate(std::uint64_t size, Zone zone, std::uint64_t address,
                           std::uint64_t alignment) {
    size = wholePages(size);
    alignment = wholePages(alignment);  // no allocation begins inside a page
    const auto& range = zone == Zone::low ? lowZone : generalZone;
    if (size == 0 || (address != 0 && !range.contains(address)) || address % pageSize != 0)
        return {};
    auto& free = _state->freeIn(range.start);
    bool isUsedAgain = false;
    if (address != 0) {
        if (!free.takeAt(address, size)) return {};
    } else {
        address = free.takeAgain(size, alignment);
        isUsedAgain = address != 0;
        if (!isUsedAgain) address = free.take(size, alignment);
        if (address == 0) return {};
    }
    // Pages that a child has not written to show what its parent does with them.
    if (_state->isChild) std::memset(_state->base + address, 0, size);
    return _state->add(
        {{address, _state->base + address, size, newResourceID()}, Backing::memory, isUsedAgain});
}

Allocation Arena::adoptClient(void* pointer, std::uint64_t size) {
    const auto offset = reinterpret_cast<std::uintptr_t>(pointer) % pageSize;
    if (!pointer || size == 0 || size > arenaSize) return {};
    const auto start = _state->reserved.take(wholePages(offset + size));
    if (start == 0) return {};
    return _state->add(
        {{start + offset, static_cast<std::uint8_t*>(pointer), size, newResourceID()},
         Backing::client});
}

Allocation Arena::reserve(std::uint64_t size) {
    size = wholePages(size);
    if (size == 0) return {};
    const auto start = _state->reserved.take(size);
    if (start == 0) return {};
    _state->mapNothing(start, size, PROT_READ | PROT_WRITE);
    return _state->add(
        {{start, _state->base + start, size, newResourceID()}, Backing::reservation});
}

void Arena::free(const Allocation& allocation) {
    if (!allocation) return;
    const auto record = _state->records->remove(allocation);
    if (!record) fatal("GPU memory was freed that nobody holds\n");
    const auto& held = record->allocation;
    const auto start = pageStart(held.gpuAddress);
    const auto size = wholePages(held.gpuAddress + held.size) - start;

    if (record->backing == Backing::memory) _state->clear(start, size, record->isUsedAgain);
    if (record->backing == Backing::reservation) {
        std::lock_guard lock(_state->mutex);
        _state->forgetPages(start, size);
        _state->mapNothing(start, size, PROT_NONE);
    }
    _state->giveFree(start, size);
}

bool Arena::map(std::uint64_t address, std::uint64_t source, std::uint64_t size) {
    std::lock_guard lock(_state->mutex);
    const auto from = _state->records->find(source, size);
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
    const auto record = _state->records->find(gpuAddress, size);
    if (!record) return nullptr;
    return record->allocation.cpu + (gpuAddress - record->allocation.gpuAddress);
}

std::optional<Allocation> Arena::find(std::uint64_t gpuAddress) const {
    const auto record = _state->records->find(belowWindow(gpuAddress), 1);
    return record ? std::optional(record->allocation) : std::nullopt;
}

std::optional<Allocation> Arena::findResource(std::uint32_t resourceID) const {
    const auto record = _state->records->findResource(resourceID);
    return record ? std::optional(record->allocation) : std::nullopt;
}

void Arena::dropStrayWrites() {
    madvise(_state->base + reservedZone.start, reservedZone.size(), MADV_DONTNEED);
}

std::uint32_t Arena::newResourceID() {
    static std::atomic<std::uint64_t> nextRun = 1;
    thread_local std::uint64_t next = 0;
    if (next % resourceIDRun == 0) next = nextRun++ * resourceIDRun;
    if (next >= ~0u - resourceIDRun) fatal("No resource identifiers are left\n");
    return std::uint32_t(next++);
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
