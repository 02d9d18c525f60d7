/// Sparse textures whose pages the GPU maps: the page table at the front of a texture's memory, the
/// free pages of a sparse heap, and what the driver's mapping programs get to know. Whoever stands
/// in for the programs reads these records too.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>

#include "driver/hardware/word.h"

namespace Zarn {

// ---- Pages

struct SparsePageEntry : Word<SparsePageEntry> {
    struct Page : Field<0, 26, 14> {};  ///< GPU address
    struct Valid : Flag<30> {};
    struct Mapped : Flag<31> {};
    using Fields = FieldList<Page, Valid, Mapped>;

    static constexpr std::uint64_t pageUnit = 16384;  ///< of page numbers elsewhere
    /// Entries that follow each other in a table, before as many other words: how often each of the
    /// pages was used. The table of a slice begins at such a run.
    static constexpr std::uint64_t run = 256;

    /// Where the table has an entry, in words.
    static constexpr std::uint64_t place(std::uint64_t index) {
        return index % run + index / run * 2 * run;
    }
    static constexpr SparsePageEntry mappedTo(std::uint64_t address) {
        return SparsePageEntry{}.set<Page>(address).set<Valid>().set<Mapped>();
    }
};

/// The free pages of a sparse heap. The heap fills the ring once; whoever maps pages of a sparse
/// texture takes them here, on the GPU as on the CPU, and at the same time. Each gets a place
/// first, and then waits until whoever had it before is done with it.
struct FreePageRing {
    static constexpr std::uint32_t taken = 0x3FB6EB0;  ///< stands in every place without a page

    std::uint32_t head, tail, capacity;
    std::uint32_t pages[];  ///< GPU addresses in units of `SparsePageEntry`

    /// Behind the last place: how many pages the GPU wanted to map when there were none.
    std::atomic_ref<std::uint32_t> missing() { return std::atomic_ref(pages[capacity]); }
    static constexpr std::uint64_t bytes(std::uint32_t capacity) {
        return sizeof(FreePageRing) + (std::uint64_t{capacity} + 1) * sizeof(std::uint32_t);
    }

    std::uint32_t freePages() const { return tail - head + (tail < head ? capacity : 0); }

    /// A free page, or none. A ring that cannot be right has none.
    bool take(std::uint32_t& page) {
        const std::atomic_ref first(head), end(tail);
        auto place = first.load();
        do {
            if (place >= capacity || end >= capacity || place == end) return false;
        } while (!first.compare_exchange_weak(place, (place + 1) % capacity));
        const std::atomic_ref content(pages[place]);
        do {
            page = content.exchange(taken);
        } while (page == taken);
        return true;
    }
    void giveBack(std::uint32_t page) {
        const std::atomic_ref end(tail);
        auto place = end.load();
        do {
            if (place >= capacity || freePages() + 1 >= capacity) return;
        } while (!end.compare_exchange_weak(place, (place + 1) % capacity));
        const std::atomic_ref content(pages[place]);
        for (auto free = taken; !content.compare_exchange_weak(free, page);) free = taken;
    }
};

// ---- Mapping programs

/// By the state word of their keys.
enum class SparseProgram : std::uint32_t {
    mapPages,    ///< a batch of requests that map, unmap or move
    fromBuffer,  ///< one request that a buffer holds
    countPages,  ///< a batch of requests for access counters
    ///< 3 is none
    mapToHeap = 4,  ///< one request for given pages of a heap
};

/// Their buffers.
struct SparseProgramSlots {
    static constexpr std::uint32_t requests = 0, batchCount = 1;
    // Of a request from a buffer.
    static constexpr std::uint32_t scratch = 0, texture = 1, arguments = 2;
};
/// Memory of its threadgroup in which the program for such a request works.
inline constexpr std::uint32_t sparseWorkBytes = 4100;

/// How a copy inside a texture overlaps itself.
enum class SparseOverlap : std::uint8_t { none, destinationBehind, destinationBefore };

/// A rectangle of pages of one level and slice. Batches have these one behind the other.
struct ZarnSparseTextureConstInputs {
    std::uint64_t destination;  ///< of moves: address of the other texture's record, like this one
    std::uint64_t tileTotal;    ///< of the first request that maps: address of the batch's total
    std::uint32_t firstColumn, firstRow;          ///< in the level's grid of pages
    std::uint32_t firstEntry;                     ///< of the level, in the page table
    std::uint32_t columnBits, rowBits;            ///< of entries, which are in Morton order
    std::uint32_t log2PageWidth, log2PageHeight;  ///< in elements
    std::uint32_t columns, rows;
    std::uint8_t samplingUnit;  ///< the larger of 16 / samples and 64 / bytes of an element
    std::uint8_t elementBytes;
    std::uint8_t maps, moves, resetsCounters;
    std::uint8_t columnBitFirst;
    std::uint8_t continuesTail;  ///< a further level of those that share pages
    std::uint8_t gap3B[5];
    std::uint64_t pageTable;  ///< all three are addresses
    union {
        std::uint64_t freePages;  ///< see `FreePageRing`
        std::uint64_t counters;   ///< a word for each page; 0: nobody wants them
        std::uint64_t destinationPageTable;
    };
    // For given pages of a heap.
    SparsePageEntry firstPage;
    std::uint32_t pageUnits;  ///< from one page to the next
    SparseOverlap overlap;
    std::uint8_t countsThroughTail;  ///< columns go on through all levels that share pages
    std::uint8_t gap5A[6];
};
static_assert(offsetof(ZarnSparseTextureConstInputs, firstColumn) == 16);
static_assert(offsetof(ZarnSparseTextureConstInputs, samplingUnit) == 52);
static_assert(offsetof(ZarnSparseTextureConstInputs, columnBitFirst) == 57);
static_assert(offsetof(ZarnSparseTextureConstInputs, pageTable) == 64);
static_assert(offsetof(ZarnSparseTextureConstInputs, firstPage) == 80);
static_assert(offsetof(ZarnSparseTextureConstInputs, overlap) == 88);
static_assert(sizeof(ZarnSparseTextureConstInputs) == 96);

/// All pages that a batch maps.
struct SparseTileTotal {
    std::uint32_t firstPage = ~0u;  ///< the program's own
    std::uint32_t pages = 0;
};

struct SparseBatchCount {
    std::uint32_t requests = 0;
    std::uint32_t gap4 = 0;
};

/// What a program that fills in the request itself must know of the texture.
struct SparseTextureRecord {
    std::uint32_t pageBytes;
    std::uint32_t width, height, depth;
    std::uint32_t blockWidth, blockHeight;
    std::uint32_t elementBytes;
    std::uint32_t levelCount;
    std::uint32_t firstLevelBelowPage, firstLevelInTail;
    std::uint32_t tailBytes;
    std::uint32_t mode;
    std::uint32_t powerOfTwoLevels, isVolume;
    std::uint32_t one = 1;
    std::uint32_t gap3C;
    std::uint64_t freePages, pageTable;
};
static_assert(offsetof(SparseTextureRecord, freePages) == 64);
static_assert(sizeof(SparseTextureRecord) == 80);

}  // namespace Zarn
