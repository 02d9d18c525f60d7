/*
 * Carries out on the CPU what launches do to the page tables of sparse textures: pages are taken
 * from a heap's ring of free pages or given back, entries are swapped or copied between two
 * regions, and counters are copied out and reset. Requests name their tables by address, so memory
 * is reached through `Launch`, whose checks end the launch on a bad access. `entryOf` turns a
 * column and a row into an index, `PageTable` turns that into a word, and the loops go through a
 * request's pages by number. A batch runs in order, so later requests see what earlier ones left.
 */
#include "platform/gpu/sparse_kernels.h"

#include <utility>

#include "driver/hardware/sparse_pages.h"
#include "platform/gpu/stand_in.h"

namespace platform::gpu {
namespace {

using Zarn::SparsePageEntry;
using Slots = Zarn::SparseProgramSlots;
using Request = Zarn::ZarnSparseTextureConstInputs;

/// Takes the bits of both sides in turn, as long as a side has any.
std::uint64_t entryOf(const Request& request, std::uint32_t column, std::uint32_t row) {
    column += request.firstColumn;
    row += request.firstRow;
    // Here entries simply follow one another and the row plays no part: first entry 40 and column
    // 3 give 43.
    if (request.countsThroughTail) return request.firstEntry + std::uint64_t{column};
    std::uint64_t index = 0;
    unsigned place = 0;
    const auto add = [&](std::uint32_t side, std::uint32_t bits, unsigned bit) {
        if (bit < bits) index |= std::uint64_t{side >> bit & 1} << place++;
    };
    // With two bits for each side and the column first, column 3 and row 1 give, from the lowest
    // bit, 1, 1, 1, 0: index 7. With three column bits and one row bit, column 5 and row 1 give 1,
    // 1, 0, 1: index 11. Once a side runs out, the bits of the other close up.
    for (unsigned bit = 0; bit < 32; ++bit) {
        if (request.columnBitFirst) add(column, request.columnBits, bit);
        add(row, request.rowBits, bit);
        if (!request.columnBitFirst) add(column, request.columnBits, bit);
    }
    return request.firstEntry + index;
}

/// `Word`: constant for those that only read.
template <class Word>
class PageTable {
public:
    // Keeps a reference to the request, which must outlive the table. If `Word` is not constant,
    // the record must allow writing there.
    PageTable(const Launch& launch, const Request& request)
        : _request(request), _words(launch.at<Word>(request.pageTable)) {}

    /// By the number of the page in the request.
    Word& entry(std::uint32_t page) const { return _words[placeOf(page)]; }
    Word& counter(std::uint32_t page) const { return _words[placeOf(page) + SparsePageEntry::run]; }

private:
    // Pages are numbered row by row: with 4 columns, page 6 is column 2 of row 1.
    std::uint64_t placeOf(std::uint32_t page) const {
        const auto columns = _request.columns;
        return SparsePageEntry::place(entryOf(_request, page % columns, page / columns));
    }

    const Request& _request;
    const LaunchMemory<Word> _words;
};
using WrittenPageTable = PageTable<std::uint32_t>;
using ReadPageTable = PageTable<const std::uint32_t>;

std::uint32_t pagesOf(const Request& request) { return request.columns * request.rows; }

bool isMapped(std::uint32_t entry) {
    return SparsePageEntry::fromRaw(entry).get<SparsePageEntry::Mapped>();
}

/// Pages that are there stay; when the heap is empty the rest stays away, and the heap hears of it.
void takePages(const Launch& launch, const Request& request) {
    const WrittenPageTable table(launch, request);
    auto& free = launch.at<Zarn::FreePageRing>(request.freePages)[0];
    for (std::uint32_t i = 0; i < pagesOf(request); ++i) {
        std::uint32_t page;
        // Comes before a page is taken: to write over a mapped entry would lose the page it names.
        if (isMapped(table.entry(i))) continue;
        if (free.take(page)) {
            // The ring counts pages, the entry holds an address. `returnPages` divides by the same
            // unit to get the number back.
            table.entry(i) = SparsePageEntry::mappedTo(page * SparsePageEntry::pageUnit).raw();
        } else {
            ++free.missing();
        }
    }
}

void returnPages(const Launch& launch, const Request& request) {
    const WrittenPageTable table(launch, request);
    auto& free = launch.at<Zarn::FreePageRing>(request.freePages)[0];
    for (std::uint32_t i = 0; i < pagesOf(request); ++i) {
        // Cleared while it is read, so an entry that is reached twice gives its page back once.
        const auto entry = SparsePageEntry::fromRaw(std::exchange(table.entry(i), 0));
        if (!entry.get<SparsePageEntry::Mapped>()) continue;
        free.giveBack(
            std::uint32_t(entry.get<SparsePageEntry::Page>() / SparsePageEntry::pageUnit));
    }
}

/// Calls `visit` with the entries of both sides, so that none is overwritten before it was read.
template <class SourceTable, class Visitor>
void eachPair(const Launch& launch, const Request& source, Visitor&& visit) {
    const auto destination = launch.at<const Request>(source.destination)[0];
    const SourceTable from(launch, source);
    const WrittenPageTable into(launch, destination);
    // Rows are compared first, as pages are numbered row by row. To move columns 0 to 2 one column
    // on, it runs backwards: 2 goes to 3, then 1 to 2, then 0 to 1. Forwards, column 0 would
    // overwrite column 1 before that was read.
    const bool backwards = std::pair(destination.firstRow, destination.firstColumn) >
                           std::pair(source.firstRow, source.firstColumn);
    const auto count = pagesOf(source);
    for (std::uint32_t i = 0; i < count; ++i) {
        const auto page = backwards ? count - 1 - i : i;
        visit(from.entry(page), into.entry(page));
    }
}

}  // namespace

void mapOrUnmapPages(const Launch& launch, const Request& request) {
    request.maps ? takePages(launch, request) : returnPages(launch, request);
}

void mapSparsePages(Launch& launch) {
    const auto requests = launch.buffer<const Request>(Slots::requests);
    const auto count = launch.buffer<const Zarn::SparseBatchCount>(Slots::batchCount)[0].requests;
    for (std::uint32_t i = 0; i < count; ++i) {
        const auto& request = requests[i];
        // A swap writes both sides, so the source table must be writable too. Where regions
        // overlap, entries rotate: three pages of A, B, C, D moved one column on leave D, A, B, C.
        if (request.moves) {
            // What the destination had goes the other way: no page gets lost.
            eachPair<WrittenPageTable>(launch, request,
                                       [](auto& from, auto& into) { std::swap(from, into); });
        } else {
            mapOrUnmapPages(launch, request);
        }
    }
}

void countSparsePages(Launch& launch) {
    const auto requests = launch.buffer<const Request>(Slots::requests);
    for (std::uint32_t i = 0; i < launch.grid.depth; ++i) {
        const auto& request = requests[i];
        // Read-only, so a request that resets nothing needs no right to write to its table.
        const ReadPageTable table(launch, request);
        for (std::uint32_t page = 0; page < pagesOf(request); ++page) {
            if (request.counters != 0) {
                auto& counter = launch.at<std::uint32_t>(request.counters)[page];
                // With `continuesTail` the count is added to what is stored for that page number:
                // 5 there and 3 here give 8. Otherwise it replaces what was there.
                counter = table.counter(page) + (request.continuesTail ? counter : 0);
            }
        }
        // The reset waits until all counters of the request are copied out, and happens even if
        // there was nowhere to copy them.
        if (!request.resetsCounters) continue;
        const WrittenPageTable reset(launch, request);
        for (std::uint32_t page = 0; page < pagesOf(request); ++page) reset.counter(page) = 0;
    }
}

void mapSparsePagesToHeap(Launch& launch) {
    const auto& request = launch.buffer<const Request>(Slots::requests)[0];
    // Copies where `mapSparsePages` swaps: the source keeps its entries, and what the destination
    // had is overwritten.
    if (request.moves) {
        return eachPair<ReadPageTable>(launch, request,
                                       [](auto& from, auto& into) { into = from; });
    }
    const WrittenPageTable table(launch, request);
    const auto first = request.firstPage.get<SparsePageEntry::Page>();
    for (std::uint32_t i = 0; i < pagesOf(request); ++i) {
        // Pages lie `pageUnits` apart: with 4, page 3 begins 12 units behind the first. `i` is
        // widened before the product, so that it has 64 bits. A first page of 0 clears the entries
        // instead.
        const auto address =
            first + std::uint64_t{i} * request.pageUnits * SparsePageEntry::pageUnit;
        table.entry(i) = first == 0 ? 0 : SparsePageEntry::mappedTo(address).raw();
    }
}

}  // namespace platform::gpu
