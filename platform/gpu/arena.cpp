#include "platform/gpu/arena.h"

#include <fcntl.h>
#include <pthread.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <fstream>
#include <map>
#include <utility>
#include <vector>

#include "platform/gpu/allocation_records.h"
#include "platform/gpu/shared_ranges.h"
#include "platform/runtime/child_process.h"
#include "platform/runtime/log.h"
#include "platform/runtime/mutex.h"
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
constexpr AddressRange readOnlyZone{128 * GiB, 512 * GiB};
constexpr std::uint64_t arenaSize = readOnlyZone.end;

constexpr bool isReserved(std::uint64_t address) { return address >= reservedZone.start; }

/// Addresses of the low zone with a meaning of their own.
constexpr std::uint64_t memorylessTextureAddress = 0xEEEE0000;
constexpr std::uint64_t emptyFunctionAddress = 0x1166BB00;

/// Freed ranges that wait for somebody are cleared and keep their memory, which costs less than
/// giving it back and faulting it in anew.
constexpr auto largestKept = SharedRanges::largestSpare;
/// When so much of what waited was kept on, all free memory goes back to the system.
constexpr std::uint64_t keptLimit = 64 << 20;

/// A stretch of memory of which is noted whether reservations may show something of it.
constexpr std::uint64_t noteBytes = 1 << 20;

/// A quarter of the mappings that the system lets a process have is for everything else.
std::uint64_t mostShownPieces() {
    std::uint64_t mappings = 65530;
    std::ifstream("/proc/sys/vm/max_map_count") >> mappings;
    return mappings / 4 * 3;
}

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
        if (found == MAP_FAILED) fatal("No address space for GPU memory\n");
        const auto start = reinterpret_cast<std::uintptr_t>(found);
        const auto skipped = (0 - start) % (4 * GiB);
        base = static_cast<std::uint8_t*>(found) + skipped;
        if (skipped > 0) munmap(found, skipped);
        munmap(base + arenaSize, 4 * GiB - skipped);

        records.emplace(base, generalZone.end);
        mapBacked(generalZone, file, MAP_SHARED);
        for (const auto& zone : {lowZone, generalZone, reservedZone, readOnlyZone}) {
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

    static int newFile() {
        int made = memfd_create("gpu memory", MFD_CLOEXEC);
        // A process may have no standard output, and write to it all the same: never to this file.
        if (made >= 0 && made <= STDERR_FILENO) {
            close(std::exchange(made, fcntl(made, F_DUPFD_CLOEXEC, STDERR_FILENO + 1)));
        }
        if (made < 0 || ftruncate(made, off_t(generalZone.end)) != 0) {
            fatal("No file for GPU memory\n");
        }
        return made;
    }
    /// What reservations may show lies in a file, at its own address.
    void mapBacked(const AddressRange& range, int from, int sharing) {
        place(range.start, range.size(), PROT_READ | PROT_WRITE, sharing, from, range.start);
    }
    /// Memory that nobody else sees and that is zero again after the next call. All of a zone has
    /// it in the same way, free or not: the system lets a process have so many mappings only, and
    /// neighbours share one.
    void mapNothing(std::uint64_t address, std::uint64_t size) {
        if (!tryMapNothing(address, size)) fatal("GPU memory could not be mapped\n");
    }
    bool tryMapNothing(std::uint64_t address, std::uint64_t size) {
        const int protection = readOnlyZone.contains(address) ? PROT_READ : PROT_READ | PROT_WRITE;
        return tryPlace(address, size, protection, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    }
    void place(std::uint64_t address, std::uint64_t size, int protection, int flags, int from,
               std::uint64_t offset) {
        if (!tryPlace(address, size, protection, flags, from, offset)) {
            fatal("GPU memory could not be mapped\n");
        }
    }
    bool tryPlace(std::uint64_t address, std::uint64_t size, int protection, int flags, int from,
                  std::uint64_t offset) {
        return mmap(base + address, size, protection, flags | MAP_FIXED | MAP_NORESERVE, from,
                    off_t(offset)) != MAP_FAILED;
    }

    /// The low zone is memory of this process alone, mostly programs: a forked one has them as they
    /// were, whatever the parent does next. The system may limit how much of that a process can
    /// write to, used or not, so it opens piece by piece.
    bool makeWritable(std::uint64_t address, std::uint64_t size) const {
        return !lowZone.contains(address) ||
               mprotect(base + address, size, PROT_READ | PROT_WRITE) == 0;
    }

    SharedRanges& freeIn(std::uint64_t address) {
        return lowZone.contains(address)        ? low
               : generalZone.contains(address)  ? general
               : readOnlyZone.contains(address) ? readOnly
                                                : reserved;
    }

    Allocation add(const AllocationRecord& record) {
        records->add(record);
        return record.allocation;
    }

    Allocation reserve(SharedRanges& free, std::uint64_t size) {
        size = wholePages(size);
        const auto start = size == 0 ? 0 : free.take(size);
        if (start == 0) return {};
        if (!tryMapNothing(start, size)) {
            free.give(start, size);
            return {};
        }
        return add(
            {{start, base + start, size, records->takeResourceID(start)}, Backing::reservation});
    }
    bool canMap(std::uint64_t address, std::uint64_t size) const {
        const auto record = records->find(address, size);
        return record && record->backing == Backing::reservation && size > 0 &&
               address % pageSize == 0 && size % pageSize == 0;
    }

    // ---- Pages of reservations, with the lock held

    bool canShow(const PageRun& run) const {
        const auto from = records->find(run.source, run.size);
        return from && from->backing != Backing::client && !lowZone.contains(run.source) &&
               run.source % pageSize == 0 && canMap(run.address, run.size);
    }
    /// False, and nothing changes, when the rest of the process would run out of mappings. What the
    /// GPU only reads belongs to that rest.
    bool showPages(const PageRun& run) {
        constexpr std::uint64_t mostNew = 4;  // where others begin and end anew
        if (run.source == 0) return hidePages(run.address, run.size), true;
        const bool isTooMuch = shown.pieces() + mostNew > mostPieces;
        if ((isTooMuch && !readOnlyZone.contains(run.address)) ||
            !tryPlace(run.address, run.size, PROT_READ | PROT_WRITE, MAP_SHARED, file,
                      run.source)) {
            return false;
        }
        takeOver(run.source, run.size, [this](auto start, auto size) { copyToFile(start, size); });
        shown.set(run);
        note(run.source, run.size);
        return true;
    }
    void note(std::uint64_t address, std::uint64_t size) {
        const auto last = (address + size - 1) / noteBytes;
        for (auto i = address / noteBytes; i <= last; ++i) isNoted[i] = true;
    }
    /// For memory that nothing shows. Stretches that reach beyond it may have other parts shown.
    void forgetNotes(std::uint64_t address, std::uint64_t size) {
        const auto end = (address + size) / noteBytes;
        for (auto i = (address + noteBytes - 1) / noteBytes; i < end; ++i) isNoted[i] = false;
    }
    void hidePages(std::uint64_t address, std::uint64_t size) {
        mapNothing(address, size);
        shown.erase(address, size);
    }
    /// What a run shows in the end, in the runs of the file.
    std::vector<PageRun> memoryOf(const PageRun& run) const {
        const bool isShared = isReserved(run.source);
        auto parts = (isShared ? shown : moved).in(run.source, run.size);
        for (auto& part : parts) {
            if (part.source == 0 && !isShared) part.source = part.address;
            part.address += run.address - run.source;
        }
        return parts;
    }
    /// Gives the memory of the runs their order in `target`.
    void move(std::span<const PageRun> runs, const Allocation& target) {
        auto next = target.gpuAddress;
        for (const auto& [address, source, size] : runs) {
            const auto first = source;
            eachTouched(first, first + size, [&](std::uint64_t start, std::uint64_t bytes) {
                std::memcpy(base + next + (start - first), base + start, bytes);
            });
            moved.set({source, next, size});
            note(source, size);
            next += size;
        }
    }
    bool mayBeShown(std::uint64_t address, std::uint64_t size) const {
        const auto first = isNoted.begin() + std::ptrdiff_t(address / noteBytes);
        const auto last = isNoted.begin() + std::ptrdiff_t((address + size - 1) / noteBytes);
        return std::find(first, last + 1, true) != last + 1;
    }

    /// Brings memory back to zero before it becomes free. A child does that when it takes some. The
    /// answer: whether it has all its pages.
    bool clear(std::uint64_t address, std::uint64_t size, bool isUsedAgain) {
        if (isChild) return false;
        if (size > largestKept) {
            giveBack(address, size);
            return false;
        }
        // Programs have their pages, and so has what comes and goes: there is no need to ask.
        if (!isUsedAgain && !lowZone.contains(address)) {
            return clearTouched(address, address + size) == size;
        }
        std::memset(base + address, 0, size);
        return true;
    }
    void giveFree(std::uint64_t address, std::uint64_t size, bool hasPages) {
        auto& free = freeIn(address);
        const auto returned = free.give(address, size, hasPages);
        // What a child gave back to the system would be its parent's.
        if (isChild || isReserved(address) || returned == 0 || size > largestKept) return;
        if ((kept += returned) > keptLimit) giveBackAllFree();
    }
    /// What nobody wrote to has no pages in the file, and writing zeros would make them.
    std::uint64_t clearTouched(std::uint64_t start, std::uint64_t end) {
        std::uint64_t cleared = 0;
        eachTouched(start, end, [&](std::uint64_t data, std::uint64_t size) {
            std::memset(base + data, 0, size);
            cleared += size;
        });
        return cleared;
    }
    /// Asks for each page where the next one is. For the end of a run, the system would look at all
    /// pages that follow, however far behind `end` they go on.
    template <class Visitor>
    void eachTouched(std::uint64_t start, std::uint64_t end, const Visitor& visit) const {
        const auto systemPage = std::uint64_t(sysconf(_SC_PAGESIZE));
        const auto nextPage = [&](std::uint64_t from) {
            const auto data = from < end ? lseek(file, off_t(from), SEEK_DATA) : -1;
            return data < 0 ? end : std::min(end, std::uint64_t(data));
        };
        for (auto first = nextPage(start), next = first; first < end; first = next) {
            auto behind = first;
            do next = nextPage(behind += systemPage);
            while (next == behind && next < end);
            visit(first, behind - first);
        }
    }
    void giveBackAllFree() {
        kept = 0;
        for (auto* free : {&low, &general}) {
            free->visit([&](std::uint64_t start, std::uint64_t size) { giveBack(start, size); });
        }
    }
    void giveBack(std::uint64_t address, std::uint64_t size) {
        if (lowZone.contains(address)) {
            madvise(base + address, size, MADV_DONTNEED);
        } else if (fallocate(file, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, off_t(address),
                             off_t(size)) != 0) {
            std::memset(base + address, 0, size);
        }
    }

    // ---- In a forked process

    /// From now on writes do not reach the memory of the parent: each page becomes a private copy
    /// when it is written to. Until then it shows what the parent does with it. False in the child
    /// of one that has done no more than this.
    bool leaveParent() {
        if (!isBegun) return false;
        isBegun = false;
        isChild = true;
        constexpr auto all = generalZone;
        for (const auto& [start, isInherited, size] : inherited.in(all.start, all.size())) {
            if (!isInherited) mapBacked({start, start + size}, file, MAP_PRIVATE);
        }
        inherited.set({all.start, all.start, all.size()});
        for (const auto& [address, source, size] : shown.showing(0, generalZone.end)) {
            place(address, size, PROT_READ | PROT_WRITE, MAP_PRIVATE, file, source);
        }
        return true;
    }
    /// A private copy is seen in one place only, so what reservations show moves to a new file. The
    /// old one is closed first, since there may be no room for two.
    void begin() {
        std::lock_guard lock(mutex);
        const auto runs = shown.showing(0, generalZone.end);
        std::vector<AddressRange> touched;
        const auto add = [&](auto start, auto size) { touched.push_back({start, start + size}); };
        const bool isOpen = hasFile();
        for (const auto& run : runs) {
            if (isOpen) eachTouched(run.source, run.source + run.size, add);
            if (!isOpen) add(run.source, run.size);
        }
        if (isOpen) close(file);
        for (const auto& run : runs) bringHome(run);
        file = newFile();
        for (const auto& range : touched) copyToFile(range.start, range.size());
        for (const auto& [address, source, size] : runs) {
            takeOver(source, size, [](auto, auto) { /* copied above */ });
            place(address, size, PROT_READ | PROT_WRITE, MAP_SHARED, file, source);
        }
        isBegun = true;
    }
    /// Many a child closes all files before it opens its own. One that took this number is shorter.
    bool hasFile() const {
        struct stat found;
        return fstat(file, &found) == 0 && found.st_size == off_t(generalZone.end);
    }
    /// What the child has written where the memory is shown.
    void bringHome(const PageRun& run) const {
        constexpr std::uint64_t bytes = 4096, isOfFile = 1ull << 61, isThere = 3ull << 62;
        std::vector<std::uint64_t> pages(run.size / bytes);
        const int map = open("/proc/self/pagemap", O_RDONLY | O_CLOEXEC);
        if (map < 0) return;
        const auto first = reinterpret_cast<std::uintptr_t>(base + run.address) / bytes;
        const auto read = pread(map, pages.data(), 8 * pages.size(), off_t(8 * first));
        close(map);
        for (std::uint64_t i = 0; std::int64_t(8 * i) < read; ++i) {
            if ((pages[i] & isOfFile) != 0 || (pages[i] & isThere) == 0) continue;
            std::memcpy(base + run.source + i * bytes, base + run.address + i * bytes, bytes);
        }
    }
    template <class Copy>
    void takeOver(std::uint64_t address, std::uint64_t size, const Copy& copy) {
        if (!isChild) return;
        for (const auto& [start, isInherited, length] : inherited.in(address, size)) {
            if (!isInherited) continue;
            copy(start, length);
            mapBacked({start, start + length}, file, MAP_SHARED);
            inherited.erase(start, length);
        }
    }
    void copyToFile(std::uint64_t address, std::uint64_t size) {
        while (size > 0) {
            const auto written = pwrite(file, base + address, size, off_t(address));
            if (written <= 0) fatal("No memory for a copy of the parent's\n");
            address += std::uint64_t(written);
            size -= std::uint64_t(written);
        }
    }

    std::uint8_t* base;
    int file = newFile();
    bool isChild = false;
    bool isBegun = true;  // or only starts another program
    PageRuns inherited;   // memory that is still in the parent's file; it shows itself
    std::atomic<std::uint64_t> kept = 0;  // bytes of free memory that were not given back

    SharedRanges low, general, reserved, readOnly;
    std::optional<AllocationRecords> records;

    Mutex mutex;  // guards what reservations show
    const std::uint64_t mostPieces = mostShownPieces();
    PageRuns shown;
    PageRuns moved;  // memory with an order of its own, and where that is
    std::multimap<std::uint64_t, Allocation> orders;  // by the address of the owner's memory
    /// By stretch: most memory that is freed was never shown, and nobody has to look for it.
    std::vector<std::atomic<bool>> isNoted =
        std::vector<std::atomic<bool>>(generalZone.end / noteBytes);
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
    if (!_state->makeWritable(address, size)) {
        free.give(address, size);
        return {};
    }
    // Pages that a child has not written to show what its parent does with them.
    if (_state->isChild) std::memset(_state->base + address, 0, size);
    return _state->add(
        {{address, _state->base + address, size, _state->records->takeResourceID(address)},
         Backing::memory,
         isUsedAgain});
}

Allocation Arena::adoptClient(void* pointer, std::uint64_t size) {
    const auto offset = reinterpret_cast<std::uintptr_t>(pointer) % pageSize;
    if (!pointer || size == 0 || size > arenaSize) return {};
    const auto start = _state->reserved.take(wholePages(offset + size));
    if (start == 0) return {};
    return _state->add({{start + offset, static_cast<std::uint8_t*>(pointer), size,
                         _state->records->takeResourceID(start + offset)},
                        Backing::client});
}

Allocation Arena::reserve(std::uint64_t size) { return _state->reserve(_state->reserved, size); }

Allocation Arena::reserveReadOnly(std::uint64_t size) {
    return _state->reserve(_state->readOnly, size);
}

bool Arena::isReadOnly(std::uint64_t gpuAddress) const { return readOnlyZone.contains(gpuAddress); }

/// The application's own memory has addresses there, too.
bool Arena::isReservation(std::uint64_t gpuAddress) const {
    if (!isReserved(gpuAddress)) return false;
    const auto record = _state->records->find(gpuAddress, 1);
    return record && record->backing == Backing::reservation;
}

void Arena::free(const Allocation& allocation) {
    if (!allocation) return;
    const auto record = _state->records->remove(allocation);
    if (!record) fatal("GPU memory was freed that nobody holds\n");
    const auto& held = record->allocation;
    const auto start = pageStart(held.gpuAddress);
    const auto size = wholePages(held.gpuAddress + held.size) - start;

    bool hasPages = false;
    if (record->backing == Backing::memory) {
        if (_state->mayBeShown(start, size)) hide(held);
        hasPages = _state->clear(start, size, record->isUsedAgain);
    }
    if (record->backing == Backing::reservation) {
        std::lock_guard lock(_state->mutex);
        _state->shown.erase(start, size);
        _state->mapNothing(start, size);
    }
    _state->giveFree(start, size, hasPages);
}

bool Arena::map(std::uint64_t address, std::uint64_t source, std::uint64_t size) {
    const PageRun run{address, source, size};
    return map({&run, 1});
}

bool Arena::map(std::span<const PageRun> runs) {
    std::lock_guard lock(_state->mutex);
    const auto canShow = [&](const PageRun& run) { return _state->canShow(run); };
    if (!std::all_of(runs.begin(), runs.end(), canShow)) return false;
    giveOrder(runs);
    PageRun piece{};  // as long as neighbours show neighbours
    for (const auto& run : runs) {
        for (const auto& part : _state->memoryOf(run)) {
            const bool follows =
                piece.address + piece.size == part.address &&
                (piece.source ? piece.source + piece.size == part.source : part.source == 0);
            if (piece.size != 0 && follows) {
                piece.size += part.size;
                continue;
            }
            if (piece.size != 0 && !_state->showPages(piece)) return false;
            piece = part;
        }
    }
    return piece.size == 0 || _state->showPages(piece);
}

/// Whoever maps so much at once maps a large texture, whose tiles lie in rows, to pages that have
/// squares of them: a piece for every two tiles.
void Arena::giveOrder(std::span<const PageRun> runs) {
    constexpr std::size_t fewRuns = 4096;
    // What a child has written is not in the file, where this looks for it.
    if (runs.size() <= fewRuns || _state->isChild) return;
    std::uint64_t start = ~0ull, end = 0, size = 0;
    for (const auto& run : runs) {
        start = std::min(start, run.source);
        end = std::max(end, run.source + run.size);
        size += run.size;
    }
    const auto owner = _state->records->find(start, end - start);
    if (!owner || owner->backing != Backing::memory ||
        !_state->shown.showing(start, end - start).empty() ||
        _state->moved.in(start, end - start).size() != 1) {
        return;
    }
    const auto target = allocate(size, Zone::general);
    if (!target) return;
    _state->orders.emplace(owner->allocation.gpuAddress, target);
    _state->move(runs, target);
}

/// What showed this memory must not show its next owner's.
void Arena::hide(const Allocation& memory) {
    std::vector<Allocation> orders;
    {
        std::lock_guard lock(_state->mutex);
        for (const auto& run : _state->shown.showing(memory.gpuAddress, memory.size)) {
            _state->hidePages(run.address, run.size);
        }
        const auto [first, last] = _state->orders.equal_range(memory.gpuAddress);
        for (auto order = first; order != last; ++order) orders.push_back(order->second);
        _state->orders.erase(first, last);
        _state->moved.erase(memory.gpuAddress, memory.size);
        _state->forgetNotes(memory.gpuAddress, memory.size);
    }
    for (const auto& order : orders) free(order);
}

bool Arena::unmap(std::uint64_t address, std::uint64_t size) {
    std::lock_guard lock(_state->mutex);
    if (!_state->canMap(address, size)) return false;
    const auto runs = _state->shown.in(address, size);
    if (std::ranges::any_of(runs, &PageRun::source)) _state->hidePages(address, size);
    return true;
}

std::uint8_t* Arena::cpu(std::uint64_t gpuAddress, std::uint64_t size) const {
    gpuAddress = belowWindow(gpuAddress);
    const auto record = _state->records->find(gpuAddress, size);
    if (!record) return nullptr;
    return record->allocation.cpu + (gpuAddress - record->allocation.gpuAddress);
}

std::vector<std::span<std::uint8_t>> Arena::memoryIn(std::uint64_t gpuAddress,
                                                     std::uint64_t size) const {
    auto* const start = cpu(gpuAddress, size);
    const auto record = _state->records->find(belowWindow(gpuAddress), size);
    if (!start || !record) return {};
    if (record->backing != Backing::reservation) return {{start, size}};
    std::vector<std::span<std::uint8_t>> parts;
    std::lock_guard lock(_state->mutex);
    for (const auto& run : _state->shown.in(gpuAddress, size)) {
        if (run.source != 0) parts.push_back({start + (run.address - gpuAddress), run.size});
    }
    return parts;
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

void Arena::giveBackFreeMemory() {
    if (_state->isChild) return;
    for (auto* free : {&_state->low, &_state->general}) free->joinAll();
    _state->giveBackAllFree();
}

std::uint32_t Arena::takeResourceID() { return _state->records->takeResourceID(); }
void Arena::giveBackResourceID(std::uint32_t resourceID) {
    _state->records->giveBackResourceID(resourceID);
}

/// None before the first use. Memory is freed until the very end of the process.
static constinit std::atomic<Arena*> made{nullptr};

bool Arena::isAllowed() {
    if (made) return true;  // limits that come later take nothing away
    const auto allows = [](auto kind, std::uint64_t size) {
        rlimit limit;
        return getrlimit(kind, &limit) != 0 || limit.rlim_cur >= size;
    };
    return allows(RLIMIT_AS, arenaSize + 4 * GiB) && allows(RLIMIT_FSIZE, generalZone.end);
}

void Arena::leaveParent() {
    static State* left;
    left = _state.get();
    if (left->leaveParent()) beforeFirstLock([] { left->begin(); });
}

Arena& arena() {
    if (auto* const known = made.load(std::memory_order_acquire)) return *known;
    static auto* const first = made = new Arena;
    return *first;
}

/// From the start: of handlers that come while another thread forks, the child runs none.
[[maybe_unused]] static const int atLoad = [] {
    return pthread_atfork(nullptr, nullptr, [] {
        if (made) arena().leaveParent();
    });
}();

}  // namespace platform::gpu
