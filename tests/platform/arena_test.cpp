/*
 * Checks a GPU memory allocator by its visible effects: the addresses it hands out, what its
 * lookups return, what bytes the CPU pointers show, and what the kernel reports about pages and
 * mappings. Tests on the fixture work with an arena of their own, while those that fork share the
 * one behind `arena()`, because a child has to inherit it. Children report through their exit
 * status, and the parent then checks that its own bytes are unchanged. The last tests drive the
 * resource identifiers and the free ranges directly, without an arena around them.
 */
#include "platform/gpu/arena.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <fstream>
#include <iterator>
#include <random>
#include <set>
#include <thread>
#include <vector>

#include "platform/gpu/allocation_records.h"
#include "platform/gpu/shared_ranges.h"
#include "platform/runtime/settings.h"
#include "tests/support/forked_process.h"
#include "tests/support/setting.h"

namespace platform::gpu {
namespace {

// The 64-bit type carries over to products such as `120 * MiB`, and it lets these stand beside
// `pageSize` in one braced list, whose elements must share a type.
constexpr std::uint64_t MiB = 1 << 20;

// An empty range counts as zero, so a caller that may hold a refused allocation has to test that
// first, as `use()` does.
bool isZero(const Allocation& memory) {
    return std::all_of(memory.cpu, memory.cpu + memory.size, [](auto byte) { return byte == 0; });
}

// The framework builds a new fixture for each test, so what one test leaves allocated cannot shift
// the addresses that another expects.
struct ArenaTest : testing::Test {
    Arena arena;
};

TEST_F(ArenaTest, NewMemoryIsZeroWhateverWasThere) {
    for (const auto size : {pageSize, 5 * pageSize, 3 * MiB, 100 * MiB}) {
        const auto first = arena.allocate(size, Zone::general);
        std::memset(first.cpu, 0xAB, first.size);
        arena.free(first);
        const auto second = arena.allocate(size, Zone::general);
        // The same address proves that the memory was used before. On untouched pages the check
        // for zeros would pass without showing anything.
        EXPECT_EQ(second.gpuAddress, first.gpuAddress);
        EXPECT_GT(second.resourceID, first.resourceID);
        EXPECT_TRUE(isZero(second));
        arena.free(second);
    }
}

TEST_F(ArenaTest, NewMemoryIsZeroWhereOnlySomePagesWereWritten) {
    const auto first = arena.allocate(8 * pageSize, Zone::general);
    // The written pages include both ends, a single page, a pair, and gaps of one and of three
    // pages, so clearing must neither stop at a gap nor miss an edge.
    for (const auto page : {0, 2, 3, 7}) std::memset(first.cpu + page * pageSize, 0xAB, pageSize);
    arena.free(first);
    const auto second = arena.allocate(8 * pageSize, Zone::general);
    EXPECT_EQ(second.gpuAddress, first.gpuAddress);
    EXPECT_TRUE(isZero(second));
    arena.free(second);
}

/// Several neighbours that wait for somebody are as good as one large range.
TEST_F(ArenaTest, WhatIsTooLargeToWaitKeepsNoPages) {
    std::vector<Allocation> parts(4);
    for (auto& part : parts) part = arena.allocate(30 * MiB, Zone::general);
    for (const auto& part : parts) {
        std::memset(part.cpu, 1, part.size);
        arena.free(part);
    }
    const auto whole = arena.allocate(120 * MiB, Zone::general);
    // 120 MiB at the address of the first part is possible only if the four freed ranges of 30 MiB
    // were joined into one.
    EXPECT_EQ(whole.gpuAddress, parts.front().gpuAddress);
    // Writing brings all pages into memory; otherwise they could be absent below without having
    // been given back.
    std::memset(whole.cpu, 1, whole.size);
    arena.free(whole);
    std::vector<unsigned char> pages(whole.size / 4096);
    // `mincore` fails on addresses that are not mapped, so this also demands that the range stays
    // mapped after it was freed. It fills one byte for each 4096 bytes, 30720 in all.
    ASSERT_EQ(mincore(whole.cpu, whole.size, pages.data()), 0);
    EXPECT_EQ(std::count(pages.begin(), pages.end(), 0), std::ptrdiff_t(pages.size()));
}

TEST_F(ArenaTest, OneDistanceLiesBetweenCpuAndGpuAddresses) {
    const auto low = arena.allocate(1, Zone::low);
    const auto general = arena.allocate(3 * pageSize, Zone::general);
    // The request was for one byte: sizes are rounded up to whole pages.
    EXPECT_EQ(low.size, pageSize);
    // Equal differences in both zones mean that one constant turns any of these GPU addresses into
    // its CPU address.
    EXPECT_EQ(low.cpu - low.gpuAddress, general.cpu - general.gpuAddress);
    EXPECT_LT(low.gpuAddress, 1ull << 32);
    EXPECT_GE(general.gpuAddress, 1ull << 32);
}

TEST_F(ArenaTest, TheWindowShowsTheLowZone) {
    const auto code = arena.allocate(pageSize, Zone::low);
    const auto seen = code.gpuAddress + Arena::windowOffset;
    // The lookup goes through the window, yet the allocation that it returns carries its address
    // in the low zone, not the one that was asked for.
    EXPECT_EQ(arena.find(seen + 5)->gpuAddress, code.gpuAddress);
    EXPECT_EQ(arena.cpu(seen + 5, 1), code.cpu + 5);
}

TEST_F(ArenaTest, FindsOnlyWhatLiesInsideOneAllocation) {
    const auto first = arena.allocate(pageSize, Zone::general);
    const auto second = arena.allocate(pageSize, Zone::general);
    // The next checks need direct neighbours. With a gap between them, a refusal would not show
    // that a range may not run from one allocation into the next.
    ASSERT_EQ(second.gpuAddress, first.gpuAddress + pageSize);
    EXPECT_EQ(arena.cpu(first.gpuAddress + 16, pageSize - 16), first.cpu + 16);
    // Starting 16 bytes in, a whole page ends 16 bytes inside the second allocation. Both are
    // held, but no single one contains the range.
    EXPECT_EQ(arena.cpu(first.gpuAddress + 16, pageSize), nullptr);
    // Address plus size wraps around to `first.gpuAddress + 15`, which looks like an end inside
    // the allocation. A bounds check must not rely on that sum.
    EXPECT_EQ(arena.cpu(first.gpuAddress + 16, ~0ull), nullptr);
    EXPECT_EQ(arena.find(second.gpuAddress)->resourceID, second.resourceID);
    arena.free(second);
    EXPECT_FALSE(arena.find(second.gpuAddress));
    EXPECT_FALSE(arena.find(0));
}

TEST_F(ArenaTest, RefusesWhatItCannotGive) {
    const auto held = arena.allocate(2 * pageSize, Zone::general);
    // The first three rows fail by their size alone. The others ask for a place, each with one
    // thing wrong: 256 bytes past a page boundary, for example, or 16 KiB below 4 GiB, where two
    // pages no longer fit if a page is larger than 8 KiB.
    const struct {
        const char* what;
        std::uint64_t size;
        Zone zone;
        std::uint64_t address;
    } refused[] = {
        {"nothing", 0, Zone::general, 0},
        {"more than there is", 1ull << 37, Zone::general, 0},
        {"a size that overflows", ~0ull, Zone::general, 0},
        {"held memory", pageSize, Zone::general, held.gpuAddress + pageSize},
        {"the other zone", pageSize, Zone::general, 0x10000},
        {"half a page", pageSize, Zone::general, held.gpuAddress + MiB + 256},
        {"the page of memoryless textures", pageSize, Zone::low, 0xEEEE0000},
        {"the page of the empty function", pageSize, Zone::low, 0x11668000},
        {"past the end of the zone", 2 * pageSize, Zone::low, 0xFFFFC000},
    };
    for (const auto& [what, size, zone, address] : refused) {
        EXPECT_FALSE(arena.allocate(size, zone, address)) << what;
    }
    // The counterpart to the table: a free, aligned address in the right zone is granted exactly,
    // so asking for a place is not what was refused above.
    const auto asked = held.gpuAddress + 4 * MiB;
    EXPECT_EQ(arena.allocate(pageSize, Zone::general, asked).gpuAddress, asked);
}

TEST_F(ArenaTest, ReservationsShowTheMemoryThatIsMapped) {
    const auto heap = arena.allocate(4 * pageSize, Zone::general);
    const auto texture = arena.reserve(7ull << 30);
    // Page 1000 lies well inside the 7 GiB, so mapping has to work at an offset and not just at
    // the start of a reservation.
    const auto tile = texture.gpuAddress + 1000 * pageSize;
    // This pointer is taken once and used throughout: mapping and unmapping change what the
    // address shows, not the address.
    auto* seen = arena.cpu(tile, pageSize);
    heap.cpu[pageSize] = 1;

    // Nothing is mapped here yet. The write does no harm, but it may stay visible until the stray
    // writes are dropped.
    seen[0] = 99;
    arena.dropStrayWrites();
    EXPECT_EQ(seen[0], 0);

    // Pages 1 and 2 of the heap appear at the tile, so its first byte is the 1 written to heap
    // page 1 above.
    ASSERT_TRUE(arena.map(tile, heap.gpuAddress + pageSize, 2 * pageSize));
    EXPECT_EQ(seen[0], 1);
    // The range begins 100 bytes before the tile, in a page that shows nothing. That piece is left
    // out, and one part of `pageSize - 100` bytes remains, starting at the tile.
    const auto parts = arena.memoryIn(tile - 100, pageSize);
    ASSERT_EQ(parts.size(), 1u);
    EXPECT_EQ(parts[0].data(), seen);
    EXPECT_EQ(parts[0].size(), pageSize - 100);
    seen[1] = 2;
    // Dropping stray writes must leave mapped pages alone: the 2 written through the tile has to
    // arrive in the heap.
    arena.dropStrayWrites();
    EXPECT_EQ(heap.cpu[pageSize + 1], 2);

    ASSERT_TRUE(arena.unmap(tile, 2 * pageSize));
    EXPECT_EQ(seen[0], 0);

    // Four refusals: a source that runs past the heap's fourth page, a target off the page
    // boundary, a target that is no reservation, and a source in the low zone.
    EXPECT_FALSE(arena.map(tile, heap.gpuAddress + 3 * pageSize, 2 * pageSize));
    EXPECT_FALSE(arena.map(tile + 256, heap.gpuAddress, pageSize));
    EXPECT_FALSE(arena.map(heap.gpuAddress, heap.gpuAddress, pageSize));
    EXPECT_FALSE(arena.map(tile, arena.allocate(pageSize, Zone::low).gpuAddress, pageSize));
}

TEST_F(ArenaTest, AReservationCanShareThePagesOfAnother) {
    const auto heap = arena.allocate(pageSize, Zone::general);
    const auto first = arena.reserve(2 * pageSize), second = arena.reserve(2 * pageSize);
    heap.cpu[0] = 7;
    ASSERT_TRUE(arena.map(first.gpuAddress + pageSize, heap.gpuAddress, pageSize));
    // Gives the first page something to show, so that the next call has to replace it.
    ASSERT_TRUE(arena.map(second.gpuAddress, heap.gpuAddress, pageSize));
    // The source is a reservation itself, and what it shows is taken over page by page: its empty
    // first page removes the mapping just made, and its second page brings the heap's 7.
    ASSERT_TRUE(arena.map(second.gpuAddress, first.gpuAddress, 2 * pageSize));
    EXPECT_EQ(second.cpu[0], 0);
    EXPECT_EQ(second.cpu[pageSize], 7);
    EXPECT_EQ(arena.findResource(second.resourceID)->gpuAddress, second.gpuAddress);
    arena.free(second);
    EXPECT_FALSE(arena.findResource(second.resourceID));
}

/// Who frees memory does not know who still shows it.
TEST_F(ArenaTest, PagesDoNotShowTheNextOwnersMemory) {
    const auto texture = arena.reserve(2 * pageSize);
    const auto heap = arena.allocate(pageSize, Zone::general);
    ASSERT_TRUE(arena.map(texture.gpuAddress, heap.gpuAddress, pageSize));
    arena.free(heap);
    // Asking for the address just freed makes the new owner use the very place that the texture
    // was showing.
    const auto next = arena.allocate(pageSize, Zone::general, heap.gpuAddress);
    ASSERT_TRUE(next);
    next.cpu[0] = 1;
    // Freeing the heap must have cut the connection, so the texture reads zero here, and its write
    // below does not reach the new owner.
    EXPECT_EQ(texture.cpu[0], 0);
    texture.cpu[0] = 2;
    EXPECT_EQ(next.cpu[0], 1);
}

/// One mapping for each page would be more than a process may have.
TEST_F(ArenaTest, ScatteredPagesTakeFewMappingsWhenTheyComeAtOnce) {
    // More than the 65530 mappings that Linux usually allows a process.
    constexpr std::uint64_t pages = 100000;
    const auto texture = arena.reserve(pages * pageSize), other = arena.reserve(pageSize);
    const auto heap = arena.allocate(pages * pageSize, Zone::general);
    heap.cpu[(pages - 1) * pageSize] = 7;  // which the first page will show
    std::vector<PageRun> runs;
    // The heap's pages are shown in reverse, page i showing page 99999 - i. Neighbours in the
    // texture are then never neighbours in the heap in the same order, and no two runs can be
    // joined.
    for (std::uint64_t i = 0; i < pages; ++i) {
        runs.push_back({texture.gpuAddress + i * pageSize,
                        heap.gpuAddress + (pages - 1 - i) * pageSize, pageSize});
    }
    ASSERT_TRUE(arena.map(runs));
    EXPECT_EQ(texture.cpu[0], 7);
    texture.cpu[5 * pageSize] = 8;
    // Texture page 5 shows heap page `pages - 1 - 5`, which is `pages - 6`. The 8 written through
    // the texture must be found there by another reservation.
    ASSERT_TRUE(arena.map(other.gpuAddress, heap.gpuAddress + (pages - 6) * pageSize, pageSize));
    EXPECT_EQ(other.cpu[0], 8);
    arena.free(heap);
    EXPECT_EQ(texture.cpu[0], 0);

    // One after the other, there comes an end. It is no failure of the process.
    const auto large = arena.allocate(pages * pageSize, Zone::general);
    std::uint64_t i = 0;
    // The same reversed order, but a call for each page, until one is refused. The limits below
    // allow for other mappings in the process and still require that the refusal comes before the
    // last page.
    while (i < pages && arena.map(texture.gpuAddress + i * pageSize,
                                  large.gpuAddress + (pages - 1 - i) * pageSize, pageSize)) {
        ++i;
    }
    EXPECT_GT(i, 10000u);
    EXPECT_LT(i, pages);
    const auto table = arena.reserveReadOnly(pageSize);  // the driver's own needs go on
    EXPECT_TRUE(arena.map(table.gpuAddress, large.gpuAddress, pageSize));
    // One call over the whole texture gives the scattered mappings back. Afterwards the pages are
    // shown in their own order, so a single run is enough.
    EXPECT_TRUE(arena.unmap(texture.gpuAddress, texture.size));
    EXPECT_TRUE(arena.map(texture.gpuAddress, large.gpuAddress, large.size));
}

/// The system ends a process that runs out of them.
TEST_F(ArenaTest, GapsBetweenReservationsTakeNoMappings) {
    // The kernel lists one mapping per line, so counting line ends counts the mappings of the
    // whole process.
    const auto mappings = [] {
        std::ifstream maps("/proc/self/maps");
        return std::count(std::istreambuf_iterator<char>(maps), {}, '\n');
    };
    for (const auto reserve : {&Arena::reserve, &Arena::reserveReadOnly}) {
        const auto before = mappings();
        std::vector<Allocation> all(1000);
        for (auto& each : all) each = (arena.*reserve)(pageSize);
        // Freeing every second reservation leaves 500 that no longer touch. If each gap split a
        // mapping, the count would rise far beyond the 100 allowed.
        for (std::size_t i = 0; i < all.size(); i += 2) arena.free(all[i]);
        EXPECT_LT(mappings(), before + 100);
    }
}

TEST_F(ArenaTest, ClientMemoryKeepsItsCpuAddress) {
    std::vector<std::uint8_t> memory(3 * pageSize);
    const auto client = arena.adoptClient(memory.data(), memory.size());
    EXPECT_EQ(client.cpu, memory.data());
    EXPECT_EQ(arena.cpu(client.gpuAddress + 100, 10), memory.data() + 100);
    // One byte more than the client gave is refused, so the bound is the exact size.
    EXPECT_EQ(arena.cpu(client.gpuAddress, memory.size() + 1), nullptr);
    EXPECT_FALSE(arena.isReservation(client.gpuAddress));
    // The arena forgets the range but must not release the memory, which still belongs to the
    // vector.
    arena.free(client);
    EXPECT_FALSE(arena.find(client.gpuAddress));
}

TEST(Arena, AChildProcessCannotChangeItsParentsMemory) {
    const auto memory = arena().allocate(1 << 20, Zone::general);
    memory.cpu[0] = 1;
    // The block runs in a child process, which must die for the check to pass, hence the `abort`
    // at its end. The parent goes on behind it with its own view of the memory.
    EXPECT_DEATH(
        {
            memory.cpu[0] = 2;
            arena().free(memory);
            // So much free memory goes back to the system, but not from here.
            for (int i = 0; i < 100; ++i) arena().free(arena().allocate(1 << 20, Zone::general));
            std::abort();
        },
        "");
    EXPECT_EQ(memory.cpu[0], 1);
    arena().free(memory);
}

TEST(Arena, AChildProcessDoesNotSeeWhatItsParentWritesLater) {
    // Called for its effect alone: the arena has to exist before the fork, or the child would not
    // inherit it.
    arena();
    int gate[2];
    ASSERT_EQ(pipe(gate), 0);
    const auto child = fork();
    if (child == 0) {
        char opened;
        // Blocks until the parent has written to its memory. A failed read makes the status 4, so
        // it cannot pass for success.
        int found = read(gate[0], &opened, 1) == 1 ? 0 : 4;
        for (int round = 0; round < 2; ++round) {  // the second one gets what it has written to
            const auto memory = arena().allocate(1 << 20, Zone::general);
            // Adds the old byte to the status and leaves a 1 behind. The first round would find
            // the parent's write, the second the child's own, if memory were not cleared.
            found += std::exchange(memory.cpu[0], 1);
            arena().free(memory);
        }
        // Leaves without the exit handlers and buffered output that the child has copied from the
        // test program.
        _exit(found);
    }
    // Allocated after the fork, so both processes may well get the same address, which is the case
    // in question.
    const auto memory = arena().allocate(1 << 20, Zone::general);
    memory.cpu[0] = 1;
    EXPECT_EQ(write(gate[1], "", 1), 1);
    EXPECT_EQ(statusOf(child), 0);
    arena().free(memory);
    for (const auto end : gate) close(end);
}

/// Memory that is there when a process is forked off, and addresses that show some of it.
class Inheritance {
public:
    Inheritance() {
        // The members are initialised before this body runs, so heap and view both exist. From
        // here on the view shows the 7 written below.
        EXPECT_TRUE(arena().map(_view.gpuAddress, _heap.gpuAddress, pageSize));
        _memory.cpu[5] = 42;
        _heap.cpu[0] = 7;
    }
    ~Inheritance() {
        for (const auto& held : {_memory, _view, _heap}) arena().free(held);
    }

    /// A child uses it, and memory of its own, without changing anything here.
    void expectUseByChild() const {
        const auto child = fork();
        if (child == 0) _exit(use());
        EXPECT_EQ(statusOf(child), 0);
        EXPECT_EQ(_memory.cpu[5], 42);
        EXPECT_EQ(_heap.cpu[0], 7);
    }

private:
    // Runs in the child and returns its exit status: 1 for inherited contents that are missing, 2
    // for memory of its own that is refused or not zero, 3 for a refused mapping, 4 from the
    // grandchild.
    int use() const {
        // A child that hangs is ended by the signal after a minute, so the waiting parent gets a
        // failure and not a standstill.
        alarm(60);
        if (_memory.cpu[5] != 42 || _view.cpu[0] != 7) return 1;
        _memory.cpu[5] = 43;
        _view.cpu[0] = 8;
        for (const auto zone : {Zone::low, Zone::general}) {
            for (const auto size : {pageSize, 3 * MiB}) {
                const auto own = arena().allocate(size, zone);
                if (!own || !isZero(own)) return 2;
                own.cpu[0] = 1;
                arena().free(own);
            }
        }
        const auto pages = arena().reserve(pageSize);
        if (!arena().map(pages.gpuAddress, _heap.gpuAddress, pageSize)) return 3;
        arena().free(pages);
        const auto grandchild = fork();
        // The grandchild must see the child's 43 and 8, not the 42 and 7 from before the first
        // fork, so a process that has its own copy must pass that on.
        if (grandchild == 0) _exit(_memory.cpu[5] == 43 && _view.cpu[0] == 8 ? 0 : 4);
        return statusOf(grandchild);
    }

    const Allocation _memory = arena().allocate(pageSize, Zone::general);
    const Allocation _heap = arena().allocate(pageSize, Zone::general);
    const Allocation _view = arena().reserve(pageSize);
};

/// Most children only start another program.
TEST(Arena, OnlyChildrenThatUseItCopyWhatReservationsShow) {
    SKIP_WHERE_CHILDREN_MAY_HANG();
    constexpr std::uint64_t bytes = 64 * MiB, threads = 8;
    const auto heap = arena().allocate(bytes, Zone::general), view = arena().reserve(bytes);
    ASSERT_TRUE(arena().map(view.gpuAddress, heap.gpuAddress, bytes));
    std::memset(heap.cpu, 7, bytes);
    // Runs the work in a child and returns the most memory that was resident, which Linux reports
    // in KiB. If the wait fails, the status stays at -1 and the check fails.
    const auto memoryUsedBy = [](const auto& work) {
        const auto child = fork();
        if (child == 0) {
            alarm(60);
            _exit(work());
        }
        int status = -1;
        rusage usage{};
        wait4(child, &status, 0, &usage);
        EXPECT_EQ(status, 0);
        return 1024 * std::uint64_t(usage.ru_maxrss);
    };
    const auto used = memoryUsedBy([&] {
        const auto child = fork();
        if (child == 0) _exit(view.cpu[0] == 7 ? 0 : 1);
        return statusOf(child);
    });
    // All threads begin at once, and none misses what it has written.
    const auto usedByOthers = memoryUsedBy([&] {
        std::atomic<int> missed = 0;
        std::vector<std::thread> users;
        for (std::uint64_t i = 0; i < threads; ++i) {
            // The places are 8 MiB apart, from 0 to 56 MiB. Each thread writes to the heap and
            // reads through the view: the 8 shows that both still share pages, the 7 beside it
            // that the old contents came along.
            users.emplace_back([&, place = i * bytes / threads] {
                arena().free(arena().allocate(pageSize, Zone::general));
                heap.cpu[place] = 8;
                missed += view.cpu[place] != 8 || view.cpu[place + 1] != 7;
            });
        }
        for (auto& user : users) user.join();
        return missed.load();
    });
    // Using the memory must cost at least 32 MiB more than merely forking again, half of what the
    // view shows.
    EXPECT_LT(used + bytes / 2, usedByOthers);
    EXPECT_EQ(view.cpu[0], 7);
    for (const auto& held : {view, heap}) arena().free(held);
}

TEST(Arena, ProcessesThatMayOpenNoMoreFilesHaveChildrenToo) {
    SKIP_WHERE_CHILDREN_MAY_HANG();
    const Inheritance memory;
    std::vector<int> files(100);
    // `dup` returns the lowest free number, so once the last copy is made, no number below it is
    // free.
    for (auto& file : files) file = dup(STDERR_FILENO);  // whatever was free below the last one
    rlimit usual;
    getrlimit(RLIMIT_NOFILE, &usual);
    // The limit is one above the highest number allowed. If the last copy is 120, it becomes 121,
    // and 0 to 120 are all in use. The hard limit stays, so that the usual one can be restored.
    const rlimit asManyAsNow{rlim_t(files.back()) + 1, usual.rlim_max};
    setrlimit(RLIMIT_NOFILE, &asManyAsNow);
    memory.expectUseByChild();
    setrlimit(RLIMIT_NOFILE, &usual);
    for (const auto file : files) close(file);
}

/// `FORKS` in the environment: so many of each thread.
TEST(Arena, ChildrenOfABusyProcessWorkAndEnd) {
    SKIP_WHERE_CHILDREN_MAY_HANG();
    const auto forks = Zarn::setting("FORKS", 4);
    std::vector<std::thread> users;
    for (unsigned user = 0; user < 8; ++user) {
        users.emplace_back([=] {
            // Seeds begin at 1 because this generator treats 0 like 1, which would give two
            // threads the same sequence.
            std::minstd_rand random(user + 1);
            const Inheritance memory;
            for (std::uint32_t i = 0; i < forks; ++i) {
                for (int round = 0; round < 300; ++round) {
                    // About one in 40 requests is for 2 MiB, the others for 1 to 30 pages.
                    const auto size = random() % 40 == 0 ? 2 * MiB : (random() % 30 + 1) * pageSize;
                    arena().free(arena().allocate(size, random() % 2 ? Zone::low : Zone::general));
                }
                // The fork happens while other threads allocate and free. A child has only the
                // thread that forked, so a lock held by another at that moment would have nobody
                // to release it there.
                memory.expectUseByChild();
            }
        });
    }
    for (auto& user : users) user.join();
}

TEST(AllocationRecords, BehindTheLastIdentifierComesTheFirst) {
    // Begins five runs before the end and takes ten runs' worth, so the numbering has to wrap.
    // Zero and the highest value must be skipped on the way, and no identifier may come twice.
    AllocationRecords records(nullptr, 0, resourceIDRuns - 5);
    std::set<std::uint32_t> held;
    for (std::uint32_t i = 0; i < 10 * resourceIDRun; ++i) {
        const auto resourceID = records.takeResourceID();
        EXPECT_NE(resourceID, 0u);
        EXPECT_NE(resourceID, ~0u);
        EXPECT_TRUE(held.insert(resourceID).second);
    }
    EXPECT_LT(*held.begin(), 2 * resourceIDRun);
}

TEST(ArenaThreads, NobodyGetsMemoryThatIsHeld) {
    Arena arena;
    std::vector<std::thread> users;
    // Users count from 1, so that their marks differ from the zeros of new memory.
    for (std::uint8_t user = 1; user <= 4; ++user) {
        users.emplace_back([&, user] {
            std::minstd_rand random(user);
            std::vector<Allocation> held;
            for (int round = 0; round < 600; ++round) {
                // After the first eight rounds, each thread alternates between freeing one
                // allocation and taking another.
                if (held.size() < 8) {
                    const auto size = (random() % 8 + 1) * pageSize;
                    held.push_back(arena.allocate(size, random() % 2 ? Zone::low : Zone::general));
                    for (auto at = 0ull; at < held.back().size; at += 4096) {
                        EXPECT_EQ(std::exchange(held.back().cpu[at], user), 0);
                    }
                } else {
                    // Moves a random allocation to the end, where it can be removed cheaply, so
                    // the order of freeing differs from that of allocating.
                    std::swap(held[random() % held.size()], held.back());
                    const auto& last = held.back();
                    // The last byte that belongs to the allocation; one further could already be
                    // another thread's.
                    const auto end = last.gpuAddress + last.size - 1;
                    EXPECT_EQ(arena.find(end)->resourceID, last.resourceID);
                    EXPECT_EQ(arena.findResource(last.resourceID)->gpuAddress, last.gpuAddress);
                    for (auto at = 0ull; at < held.back().size; at += 4096) {
                        EXPECT_EQ(held.back().cpu[at], user);
                    }
                    arena.free(held.back());
                    held.pop_back();
                }
            }
        });
    }
    for (auto& user : users) user.join();
}

/// Large buffers are seldom as long as those before them.
TEST(SharedRanges, PagesThatWaitServeOthersOfAnySize) {
    SharedRanges ranges;
    constexpr std::uint64_t start = 8 * MiB;
    ranges.give(start, 4 * MiB, true);
    ranges.give(start + 8 * MiB, 4 * MiB, true);
    // Closes the gap between the two ranges before it, making 12 MiB that wait. The next 4 MiB
    // touch them but are given with `false`.
    ranges.give(start + 4 * MiB, 4 * MiB, true);
    ranges.give(start + 12 * MiB, 4 * MiB, false);
    // 13 MiB would need the range that does not wait, and 0 means none. The next two calls use up
    // the 12 MiB from the front, 5 and then 7, so not even 1 MiB is left.
    EXPECT_EQ(ranges.takeAgain(13 * MiB), 0u);
    EXPECT_EQ(ranges.takeAgain(5 * MiB), start);
    EXPECT_EQ(ranges.takeAgain(7 * MiB), start + 5 * MiB);
    EXPECT_EQ(ranges.takeAgain(MiB), 0u);
    ranges.give(start, 12 * MiB, true);
    // Unlike `takeAgain`, this may join both kinds: 12 MiB that wait and 4 MiB that do not.
    EXPECT_EQ(ranges.take(16 * MiB), start);
}

TEST(SharedRangesThreads, HaveAllForWhoeverNeedsIt) {
    // The range must not begin at 0, because that value ends the loop in `takePages`.
    constexpr std::uint64_t first = pageSize, count = 64;
    SharedRanges ranges;
    ranges.give(first, count * pageSize);
    const auto takePages = [&](std::vector<std::uint64_t>& pages) {
        while (const auto page = ranges.take(pageSize, pageSize)) pages.push_back(page);
    };
    // Threads keep a few pages of those that they give back; the next ones get these, too.
    for (int round = 0; round < 20; ++round) {
        std::vector<std::uint64_t> pages[4];
        std::vector<std::thread> users;
        for (auto& own : pages) users.emplace_back([&] { takePages(own); });
        for (auto& user : users) user.join();
        users.clear();
        std::size_t taken = 0;
        for (const auto& own : pages) taken += own.size();
        // All 64 pages must turn up in every round, including those that threads of the round
        // before had kept when they ended.
        EXPECT_EQ(taken, count);
        for (auto& own : pages) {
            users.emplace_back([&] {
                for (const auto page : own) ranges.give(page, pageSize);
            });
        }
        for (auto& user : users) user.join();
    }
    // Takes pages 5 to 7 out of the middle. Once they are back, a request for all 64 succeeds only
    // if every piece has been joined again.
    EXPECT_TRUE(ranges.takeAt(first + 5 * pageSize, 3 * pageSize));
    ranges.give(first + 5 * pageSize, 3 * pageSize);
    EXPECT_EQ(ranges.take(count * pageSize), first);
}

}  // namespace
}  // namespace platform::gpu
