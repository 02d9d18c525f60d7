/*
 * Checks a sparse texture command and turns it into a plan of page requests and header copies, or
 * into a fault. planSparseTexture tests textures, levels and slices before anything dereferences
 * them, then hands over to a Planner, which views each side of the command as a SparsePlace. The
 * Planner splits the region by level and slice, treats the tail apart, and passes each request
 * through push, which fills in the fields that depend on the kind of command. Pages and counter
 * bytes are summed on the way, so room in the heap or buffer can be judged only after the requests
 * are made.
 */
#include "driver/blit/sparse_requests.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "driver/resources/textures/compression_metadata.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "driver/texture_access/sparse_layout.h"
#include "platform/gantrel/command_queue.h"
#include "platform/runtime/within.h"

namespace Zarn {
namespace {

using Kind = eZarnSparseTextureDispatchType;

// Levels are counted from the base level: with 10 levels and a base level of 2, 0 to 7 are
// accepted. The slice of a volume is not tested, since its slices are chosen by origin.z and the
// slice number is not used.
const char* faultOf(const SparsePages& pages) {
    if (!pages.texture) return "There is no texture";
    const auto& texture = pages.impl();
    const bool isThere = pages.level < texture.levelCount - texture.params.baseLevel &&
                         (texture.isVolume() || pages.slice < texture.sliceCount());
    return isThere ? nullptr : "The texture has no such level or slice";
}

/// A place in a texture with a page table, and what requests need to know of it.
class SparsePlace {
public:
    // Needs pages that faultOf has passed, because the texture is dereferenced and level and slice
    // are cut to 32 bits.
    explicit SparsePlace(const SparsePages& pages)
        : impl(pages.impl()),
          level(impl.params.baseLevel + std::uint32_t(pages.level)),
          texture(impl.describe()),
          size(sparseSizeOf(texture)),
          origin(pages.origin),
          _slice(std::uint32_t(pages.slice)) {}

    // True for the first level of the tail only. If firstMipInTailAlt is 5, firstMipInTail 7 and
    // there are 10 levels, then 5 is the tail, lastLevel() is 7, and a command that names level 6
    // is behind the tail although 6 has entries of its own.
    bool isTail() const { return level == texture.firstMipInTailAlt; }
    bool isBehindTail() const { return level > texture.firstMipInTailAlt; }
    /// The last level that has pages of its own in the table.
    std::uint32_t lastLevel() const {
        return std::min(texture.firstMipInTail, texture.levelCount - 1);
    }

    /// Depth slices of a volume stand in the table like other slices.
    SparseRange slices(std::uint32_t level, std::uint64_t z, std::uint64_t depth) const {
        // Other textures have just their own slice here, whatever z and depth say. Callers pass a
        // depth of ~0 to get every slice of a volume.
        if (!impl.isVolume()) return {_slice, _slice + 1ull};
        return SparseRange::inside(impl.levelSize(level).depth, z, depth);
    }
    TexturePlace image(std::uint32_t level, std::uint64_t slice) const {
        const auto number = std::uint32_t(slice);
        return impl.isVolume() ? TexturePlace{0, level, number} : TexturePlace{number, level};
    }

    ZarnSparseTextureConstInputs pages(std::uint32_t level, std::uint64_t slice,
                                       const TLQSize& region) const {
        // Clamped before the cast, since a width of 2^32 + 1 would otherwise become 1.
        const auto side = [](std::uint64_t pages) {
            return std::uint32_t(std::min(pages, SparsePages::most));
        };
        ZarnSparseTextureConstInputs request{};
        zarnCalcSparseInputs(
            size, texture.firstMipInTailAlt, std::uint32_t(slice), level,
            {side(origin.x), side(origin.y), side(region.width), side(region.height)}, request);
        // The larger of two integer quotients: 4 samples and 8 bytes per element give max(4, 8) =
        // 8. It is at most 64 for elements of one byte or more, so it fits into 8 bits.
        request.samplingUnit =
            std::uint8_t(std::max(16 / texture.sampleCount, 64 / size.bytesPerElement));
        request.pageTable = texture.gpuAddress;
        return request;
    }

    /// Pages that are counted for a level of the tail. Volumes have fewer slices with each level.
    std::uint64_t pagesInTail(std::uint32_t level, std::uint64_t slice) const {
        // If the tail levels are 4, 2 and 1 slices deep, slice 1 counts pages in the first two
        // levels and slice 3 in the first alone.
        const bool isThere = !impl.isVolume() || slice < impl.levelSize(level).depth;
        return isThere ? pagesCountedInTail(size, level) : 0;
    }
    /// From the place's level on.
    std::uint64_t pagesInTail(std::uint64_t slice) const {
        std::uint64_t pages = 0;
        for (auto i = level; i <= lastLevel(); ++i) pages += pagesInTail(i, slice);
        return pages;
    }

    // The members are initialised in this order: level and texture read impl, and size reads
    // texture. Another order would read members that are not set yet.
    const Texture& impl;
    const std::uint32_t level;  ///< of the layout
    const TextureDescription texture;
    const SparseTextureSize size;
    const TLQOrigin origin;

private:
    const std::uint32_t _slice;
};

/// Of a row or a column of pages. False when nothing is left.
bool cutRun(ZarnSparseTextureConstInputs& request, const SparseRange& pages) {
    // The run is counted from the level's first page and replaces what the request had along its
    // longer side. With 3 columns in 1 row, a run from 1 to 5 leaves first column 1 and 2 columns.
    const bool isColumn = request.rows > 1;
    auto& first = isColumn ? request.firstRow : request.firstColumn;
    auto& count = isColumn ? request.rows : request.columns;
    // The level can have fewer pages than are counted for it.
    const auto there = SparseRange::inside(count, pages.begin, pages.size());
    first = std::uint32_t(there.begin);
    count = std::uint32_t(there.size());
    return count != 0;
}

// Serves one command: run() adds to the counts and the plan and finally moves the plan out. It
// keeps a reference to the command, which must therefore outlive it.
class Planner {
public:
    explicit Planner(const SparseTextureCommand& command)
        : _command(command), _source(command.pages) {
        // Other kinds have no destination texture, and a SparsePlace would dereference the null
        // pointer.
        if (command.kind == Kind::move) _destination.emplace(command.destination);
    }

    SparseTexturePlan run();

private:
    const char* fault() const;
    const char* faultOfMove() const;
    bool movesToOtherSlices() const;
    bool hasRoom() const;
    void add(std::uint32_t level, std::uint64_t depthSlice, std::uint64_t slice,
             bool continuesTail = false);
    void addLevel(std::uint32_t level);
    void addWholeTail();
    void addRunInTail();
    void mapRunInTail(std::uint64_t slice, const SparseRange& run);
    void copyRunInTail(std::uint64_t depthSlice, std::uint64_t slice, const SparseRange& from);
    void push(const SparseTextureRequest& request);
    void addHeaders(const SparseTextureRequest& pages, TexturePlace from, TexturePlace into);
    SparsePageEntry heapPage(std::uint64_t number) const;

    const SparseTextureCommand& _command;
    const SparsePlace _source;
    std::optional<SparsePlace> _destination;
    std::uint64_t _heapPages = 0;     ///< that the requests so far have used
    std::uint64_t _counterBytes = 0;  ///< that they write
    SparseTexturePlan _plan;
};

/// A run that goes on in the next slices of a volume has their pages at the same places only.
bool Planner::movesToOtherSlices() const {
    // Tells whether the run ends behind the tail of its first slice. With 4 pages in that tail,
    // origin 2 and width 3 the run ends at 5, so it goes on. Such a run is refused only if its two
    // origins differ.
    const auto goesOn = [&](const SparsePlace& place) {
        const auto first = place.slices(place.level, place.origin.z, 1).begin;
        return place.impl.isVolume() &&
               SparseRange::inside(~0ull, place.origin.x, _command.size.width).end >
                   place.pagesInTail(first);
    };
    return _command.heap && _source.isTail() && _source.origin.x != _destination->origin.x &&
           (goesOn(_source) || goesOn(*_destination));
}

const char* Planner::faultOfMove() const {
    // Tested first, because the next check looks at the source alone to decide that both sides are
    // tails.
    if (_destination->isTail() != _source.isTail()) {
        return "Only one of the levels shares its pages";
    }
    if (movesToOtherSlices()) return "The pages would move to other slices of a volume's tail";
    const auto &from = _source.texture, &into = _destination->texture;
    if (from.sparsePageBytes != into.sparsePageBytes) return "The pages differ in size";
    // Two textures without a ring both have 0 here and pass as equal.
    return from.freePageRing == into.freePageRing ? nullptr : "The pages come from different heaps";
}

const char* Planner::fault() const {
    const auto& [kind, pages, size, destination, counters, heap] = _command;
    if (kind == Kind::move) {
        if (const auto* const fault = faultOfMove()) return fault;
    }
    // Leaves before the heap checks, as counters can be read or reset whether or not the texture
    // has a heap.
    if (kind == Kind::counters) {
        if (!counters.buffer && !counters.reset) return "There is no buffer";
        return nullptr;
    }
    const bool hasHeap = _source.texture.freePageRing != 0;
    // What another texture or the application has too must not become free with this texture.
    if (heap && hasHeap) return "The texture has its pages from a heap of its own";
    // Sharing and unmapping take no memory from a heap, so they may leave the pointer null.
    if (heap) return kind == Kind::map && !heap->heap ? "There is no heap" : nullptr;
    return hasHeap || kind == Kind::move ? nullptr : "The texture has no heap for its pages";
}

/// Whether heap and buffer have what the requests use of them.
bool Planner::hasRoom() const {
    // Can be called only after the requests are planned. Regions are cut at the edges of their
    // level by then, so a command that asks for more than the level has is judged by the pages it
    // really uses. A heap of 16 pages, used from page 14 on, has no room for 3.
    const auto& [buffer, offset, reset] = _command.counters;
    if (buffer && !platform::isWithin(offset, _counterBytes, buffer->length())) return false;
    return !_command.heap || _command.kind != Kind::map ||
           platform::isWithin(_command.heap->first, _heapPages,
                              _command.heap->heap->size() / _source.texture.sparsePageBytes);
}

SparseTexturePlan Planner::run() {
    if (const auto* const fault = this->fault()) return {fault};
    // Succeeds with an empty plan, but only after fault(), so an impossible command is refused for
    // these levels too.
    if (_source.isBehindTail()) return {};
    if (!_source.isTail()) {
        addLevel(_source.level);
    } else if (!_command.heap) {
        addWholeTail();
    } else {
        addRunInTail();
    }
    // A new plan with only the fault is returned here, so none of the requests made so far get
    // out.
    if (!hasRoom()) {
        return {_command.heap ? "The heap has no such pages" : "The buffer ends before"};
    }
    return std::move(_plan);
}

void Planner::addLevel(std::uint32_t level) {
    const auto slices = _source.slices(level, _source.origin.z, _command.size.depth);
    // Inside a volume, no slice is replaced before it has moved.
    const bool isBehind = _destination && _destination->origin.z > _source.origin.z;
    for (std::uint64_t i = 0; i < slices.size(); ++i) {
        // Three slices that move from z 0 to z 1 are taken as 2, 1, 0. Counting i upwards and
        // turning it round avoids an unsigned index that would pass below zero.
        const auto slice = isBehind ? slices.size() - 1 - i : i;
        add(level, slice, slices.begin + slice);
    }
}

void Planner::addWholeTail() {
    for (auto level = _source.level; level <= _source.lastLevel(); ++level) {
        // Starts at 0 and takes all slices, so the origin and depth of the command play no part
        // for a whole tail.
        const auto slices = _source.slices(level, 0, ~0ull);
        for (auto slice = slices.begin; slice < slices.end; ++slice) {
            add(level, slice - slices.begin, slice, level != _source.level);
        }
    }
}

/// One level of one slice. `depthSlice` counts from the first one that is meant.
void Planner::add(std::uint32_t level, std::uint64_t depthSlice, std::uint64_t slice,
                  bool continuesTail) {
    SparseTextureRequest request{_source.pages(level, slice, _command.size)};
    auto& [source, destination] = request;
    source.continuesTail = continuesTail;
    if (_command.kind == Kind::move) {
        // The distance from the first level is kept, as the two textures may number their levels
        // differently: if source level 5 goes to 3, then 6 goes to 4.
        const auto into = _destination->level + (level - _source.level);
        const auto z = _source.isTail() ? 0 : _destination->origin.z;
        // Asks for one slice more than the index, so the wanted slice is the last of the range,
        // and a range cut short shows that it does not exist. In a destination 8 slices deep with
        // z 6, index 1 gives slice 7, while index 2 still gets only two slices and is dropped.
        const auto slices = _destination->slices(into, z, depthSlice + 1);
        if (into > _destination->lastLevel() || slices.size() <= depthSlice) return;
        destination = _destination->pages(into, slices.end - 1, _command.size);
        // Both sides must have the same shape. If the source has 5 columns left and the
        // destination 3, both get 3.
        source.columns = destination.columns = std::min(source.columns, destination.columns);
        source.rows = destination.rows = std::min(source.rows, destination.rows);
        addHeaders(request, _source.image(level, slice), _destination->image(into, slices.end - 1));
    }
    const auto pages = std::uint64_t(source.columns) * source.rows;
    const auto& counters = _command.counters;
    if (_command.kind == Kind::counters && counters.buffer) {
        // Each slice writes its 32-bit counters behind those of the slice before. A region of 4 by
        // 2 pages takes 32 bytes, so slice 2 starts at 64 and the buffer must hold 96 bytes. As
        // starts are counted from the offset, the furthest end is kept, not a sum.
        const auto bytes = pages * sizeof(std::uint32_t), start = depthSlice * bytes;
        source.counters = counters.buffer->gpuAddress() + counters.offset + start;
        _counterBytes = std::max(_counterBytes, start + bytes);
    }
    // Read before the count goes up, so that the request begins at the first page not used yet.
    source.firstPage = heapPage(_heapPages);
    _heapPages += pages;
    push(request);
}

/// The run is counted anew along the tail of each slice of the region. In a volume, one that is
/// longer than these tails goes on in the next slices.
void Planner::addRunInTail() {
    const auto meant = _source.slices(_source.level, _source.origin.z, _command.size.depth);
    const auto all = _source.slices(_source.level, 0, ~0ull);
    const auto run = SparseRange::inside(~0ull, _source.origin.x, _command.size.width);
    std::uint64_t passed = 0;  // pages of the slices before
    // Take tails of 4, 4 and 2 pages, depth 1, origin 2 and width 5, so the run is 2 to 7. Slice 0
    // gives 2 to 4. Slice 1 lies behind the region and continues at 4, which gives 0 to 3 of its
    // own tail. Then 8 pages have passed and the loop ends, with all 5 pages placed.
    for (auto slice = meant.begin; slice < all.end; ++slice) {
        const bool goesOn = slice >= meant.end;
        if (goesOn && passed >= run.end) break;
        const auto start = goesOn ? passed : 0, pages = _source.pagesInTail(slice);
        // Both bounds are held to the slice's pages, so a run that starts further on gives an
        // empty range. The break above keeps run.end - start from passing below zero.
        const SparseRange here{std::min(std::max(run.begin, start) - start, pages),
                               std::min(run.end - start, pages)};
        if (_command.kind == Kind::move) {
            copyRunInTail(slice - meant.begin, slice, here);
        } else {
            mapRunInTail(slice, here);
        }
        passed += pages;
    }
}

void Planner::mapRunInTail(std::uint64_t slice, const SparseRange& run) {
    std::uint64_t start = 0;  // of the level, in pages of the tail
    for (auto level = _source.level; level <= _source.lastLevel(); ++level) {
        const auto end = start + _source.pagesInTail(level, slice);
        // With levels of 4, 2 and 1 pages, a run from 3 to 6 gives page 3 of the first level and
        // pages 0 and 1 of the second. They take heap pages 0, 1 and 2 of this run.
        const SparseRange here{std::max(start, run.begin), std::min(end, run.end)};
        if (here.begin < here.end) {
            SparseTextureRequest request{_source.pages(level, slice, _command.size)};
            request.source.firstPage = heapPage(_heapPages + here.begin - run.begin);
            if (cutRun(request.source, {here.begin - start, here.end - start})) push(request);
        }
        start = end;
    }
    // Goes up by the whole run, even where cutRun dropped pages that a level does not have. Heap
    // pages thus keep step with positions in the tail, and hasRoom() asks for the full run.
    _heapPages += run.size();
}

/// The pages of the whole tail follow each other in the table.
void Planner::copyRunInTail(std::uint64_t depthSlice, std::uint64_t slice,
                            const SparseRange& from) {
    const auto slices =
        _destination->slices(_destination->level, _destination->origin.z, depthSlice + 1);
    if (slices.size() <= depthSlice) return;
    const auto pages = _destination->pagesInTail(slices.end - 1);
    // Keeps the distance between the two origins. With 8 pages in both tails, a run from 2 to 6
    // that goes to origin 5 arrives at 5 to 8. Only 3 pages fit, and both records are given that
    // length.
    const auto into = SparseRange::inside(
        pages, _destination->origin.x + from.begin - _source.origin.x, from.size());
    SparseTextureRequest request{
        _source.pages(_source.level, slice, _command.size),
        _destination->pages(_destination->level, slices.end - 1, _command.size)};
    // One request covers the run across levels, so columns count pages through the whole tail and
    // there is a single row.
    const auto cut = [&](ZarnSparseTextureConstInputs& record, const SparseRange& run) {
        record.countsThroughTail = 1;
        record.firstColumn = std::uint32_t(run.begin);
        record.columns = std::uint32_t(into.size());
        record.firstRow = 0;
        record.rows = 1;
    };
    cut(request.source, from);
    cut(request.destination, into);
    push(request);

    // A part of the tail may end anywhere in a level.
    const bool isWhole = from.begin == 0 && into.begin == 0 &&
                         into.size() == _source.pagesInTail(slice) && into.size() == pages;
    // With 7 pages in both tails, a run from 0 to 7 takes the headers along, but one from 0 to 6
    // does not.
    if (!isWhole) return;
    for (auto level = _source.level; level <= _source.lastLevel(); ++level) {
        const auto other = _destination->level + (level - _source.level);
        addHeaders({_source.pages(level, slice, {}), _destination->pages(other, slice, {})},
                   _source.image(level, slice), _destination->image(other, slices.end - 1));
    }
}

SparsePageEntry Planner::heapPage(std::uint64_t number) const {
    // The empty entry stands for all commands that do not map the application's own memory.
    if (!_command.heap || _command.kind != Kind::map) return {};
    const auto& [heap, first] = *_command.heap;
    // With 65536-byte pages, first 3 and number 2, the entry points 327680 bytes into the heap.
    return SparsePageEntry::mappedTo(heap->_resource->gpuAddress() +
                                     (first + number) * _source.texture.sparsePageBytes);
}

/// Of a copy inside one level and slice.
SparseOverlap overlapOf(const SparseTextureRequest& request) {
    const auto& [source, destination] = request;
    const auto start = [](const ZarnSparseTextureConstInputs& record) {
        return record.pageTable +
               SparsePageEntry::place(record.firstEntry) * sizeof(SparsePageEntry);
    };
    // Touching is not meeting: 4 columns from 0 and 4 from 3 meet, but from 0 and from 4 they do
    // not. One size serves both sides because they were cut to the same shape.
    const auto meet = [](std::uint32_t a, std::uint32_t b, std::uint32_t size) {
        return a < b + size && b < a + size;
    };
    // Equal table addresses mean the same level and slice, and only there can rows and columns be
    // compared.
    if (start(source) != start(destination) ||
        !meet(source.firstColumn, destination.firstColumn, source.columns) ||
        !meet(source.firstRow, destination.firstRow, source.rows)) {
        return SparseOverlap::none;
    }
    // Rows decide before columns, so a destination at row 1, column 0 is behind a source at row 0,
    // column 2. A copy onto itself counts as behind.
    const bool isBefore = std::tie(destination.firstRow, destination.firstColumn) <
                          std::tie(source.firstRow, source.firstColumn);
    return isBefore ? SparseOverlap::destinationBefore : SparseOverlap::destinationBehind;
}

/// What every request says besides its pages.
void Planner::push(const SparseTextureRequest& planned) {
    // Regions wholly outside their level end up here with no pages and leave no request.
    if (planned.source.columns == 0 || planned.source.rows == 0) return;
    // These names refer to the stored copy, so what is set below reaches the plan and not the
    // argument.
    auto& [source, destination] = _plan.requests.emplace_back(planned);
    source.maps = destination.maps = _command.kind != Kind::unmap;
    source.resetsCounters = _command.counters.reset;
    if (_command.kind == Kind::move) {
        source.moves = 1;
        source.destinationPageTable = destination.pageTable;
        if (_command.heap) source.overlap = overlapOf(planned);
    } else if (_command.kind != Kind::counters && !_command.heap) {
        source.freePages = _source.texture.freePageRing;
    }
    if (_command.heap && _command.kind == Kind::map) {
        source.pageUnits =
            std::uint32_t(_source.texture.sparsePageBytes / SparsePageEntry::pageUnit);
    }
}

/// Of the pages, and of all further levels that the last pages of the tail hold.
void Planner::addHeaders(const SparseTextureRequest& pages, TexturePlace from, TexturePlace into) {
    const auto texels = [](const SparsePlace& place, const TexturePlace& image,
                           const ZarnSparseTextureConstInputs& pages) {
        // Pages become texels by shifting: column 3 with a log2 width of 7 starts at texel 384.
        // Widening to 64 bits comes first, so large counts do not overflow.
        return SparseTexels{place.impl,
                            image,
                            std::uint64_t{pages.firstColumn} << pages.log2PageWidth,
                            std::uint64_t{pages.firstRow} << pages.log2PageHeight,
                            std::uint64_t{pages.columns} << pages.log2PageWidth,
                            std::uint64_t{pages.rows} << pages.log2PageHeight};
    };
    // If the last level with entries is 7 and there are 10 levels, the copies for 7 are followed
    // by those for 8 and 9. Both places are taken by value, so stepping them does not touch the
    // caller's.
    const auto end = from.level == _source.lastLevel() ? _source.impl.levelCount : from.level + 1;
    for (; from.level < end; ++from.level, ++into.level) {
        addHeaderCopies(_plan.headers, texels(_source, from, pages.source),
                        texels(*_destination, into, pages.destination));
    }
}

}  // namespace

const Texture& SparsePages::impl() const {
    // Needs a texture that is not null; faultOf makes sure of that before it calls this.
    return *static_cast<const ZarnFenworFamilyTexture&>(*texture).impl();
}

Kind sparseDispatchOf(std::uint64_t mode) {
    // Relies on unmap being the highest mode there is.
    if (mode > TLQSparseMappingModeUnmap) return Kind::none;
    return mode == TLQSparseMappingModeMap ? Kind::map : Kind::unmap;
}

// The order matters: faultOf must pass each side before impl() may dereference its texture.
SparseTexturePlan planSparseTexture(const SparseTextureCommand& command) {
    const auto& [kind, pages, size, destination, counters, heap] = command;
    if (kind == Kind::none) return {"There is no such mode"};
    if (const auto* const fault = faultOf(pages)) return {fault};
    if (kind == Kind::move) {
        if (const auto* const fault = faultOf(destination)) return {fault};
        const auto &from = pages.impl(), &into = destination.impl();
        if (from.sparseTier != into.sparseTier) return {"The pages of the textures differ"};
        // Compares only whether there are compressed levels, not how many: 3 and 5 go together, 0
        // and 5 do not.
        if (!from.compressedLevelCount() != !into.compressedLevelCount()) {
            return {"Only one of the textures is compressed"};
        }
        // Must come before the test for a page table, which would refuse these textures. A move
        // without a heap does not enter here and is refused there.
        if (heap && from.isSparse() && !from.hasPageTable()) {
            return {.headers = headersOfKernelPages(command)};
        }
    }
    if (!pages.impl().hasPageTable()) return {"The texture has no page table"};
    return Planner(command).run();
}

}  // namespace Zarn
