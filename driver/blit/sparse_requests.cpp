#include "driver/blit/sparse_requests.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "driver/blit/blit_launch.h"
#include "driver/texture_access/sparse_layout.h"

namespace Zarn {
namespace {

using Kind = eZarnSparseTextureDispatchType;

struct Range {
    std::uint64_t begin, end;
    std::uint64_t size() const { return end - begin; }
};

Range clamped(std::uint64_t begin, std::uint64_t size, std::uint64_t limit) {
    begin = std::min(begin, limit);
    return {begin, begin + std::min(size, limit - begin)};
}

/// A place in a texture with a page table, and what requests need to know of it.
class SparsePlace {
public:
    explicit SparsePlace(const BlitTexturePlace& place)
        : level(place.layoutLevel()),
          isVolume(Zarn::isVolume(place.impl())),
          texture(place.impl().describe()),
          size(sparseSizeOf(texture)),
          origin(place.origin),
          _impl(place.impl()),
          _slice(place.slice) {}

    bool isThere() const {
        return texture.hasPageTable && level <= texture.firstMipInTailAlt &&
               level < texture.levelCount && (isVolume || _slice < _impl.sliceCount());
    }
    bool isTail() const { return level == texture.firstMipInTailAlt; }
    /// The last level that has pages of its own in the table.
    std::uint32_t lastLevel() const {
        return std::min(texture.firstMipInTail, texture.levelCount - 1);
    }

    /// Depth slices of a volume stand in the table like other slices.
    Range slices(std::uint32_t level, std::uint64_t z, std::uint64_t depth) const {
        if (!isVolume) return {_slice, _slice + 1ull};
        return clamped(z, depth, _impl.levelSize(level).depth);
    }

    ZarnSparseTextureConstInputs pages(std::uint32_t level, std::uint64_t slice,
                                       const TLQSize& region) const {
        const auto side = [](std::uint64_t pages) {
            constexpr std::uint64_t most = 1 << 20;  // more than any level has
            return std::uint32_t(std::min(pages, most));
        };
        ZarnSparseTextureConstInputs request{};
        zarnCalcSparseInputs(
            size, texture.firstMipInTailAlt, std::uint32_t(slice), level,
            {side(origin.x), side(origin.y), side(region.width), side(region.height)}, request);
        request.samplingUnit =
            std::uint8_t(std::max(16 / texture.sampleCount, 64 / size.bytesPerElement));
        request.pageTable = texture.gpuAddress;
        return request;
    }

    /// Of the run that the origin begins, counted through the tail.
    Range runInTail(std::uint64_t width) const {
        std::uint64_t pages = 0;
        for (auto i = level; i <= lastLevel(); ++i) pages += pagesCountedInTail(size, i);
        return clamped(origin.x, width, pages);
    }

    const std::uint32_t level;  ///< of the layout
    const bool isVolume;
    const TextureDescription texture;
    const SparseTextureSize size;
    const TLQOrigin origin;

private:
    const Texture& _impl;
    const std::uint32_t _slice;
};

/// Of a row or a column of pages. False when nothing is left.
bool cutRun(ZarnSparseTextureConstInputs& request, const Range& pages) {
    const bool isColumn = request.rows > 1;
    auto& first = isColumn ? request.firstRow : request.firstColumn;
    auto& count = isColumn ? request.rows : request.columns;
    // The level can have fewer pages than are counted for it.
    const auto there = clamped(pages.begin, pages.size(), count);
    first = std::uint32_t(there.begin);
    count = std::uint32_t(there.size());
    return count != 0;
}

class Planner {
public:
    explicit Planner(const SparseTextureCommand& command)
        : _command(command), _source(command.place) {
        if (command.destination) _destination.emplace(*command.destination);
    }

    std::vector<SparseTextureRequest> run();

private:
    bool isPossible() const;
    void add(std::uint32_t level, std::uint64_t depthSlice, std::uint64_t slice,
             bool continuesTail = false);
    void addLevel(std::uint32_t level);
    void addWholeTail();
    void mapRunInTail(std::uint64_t slice);
    void copyRunInTail(std::uint64_t depthSlice, std::uint64_t slice);
    void push(const SparseTextureRequest& request);
    SparsePageEntry heapPage(std::uint64_t number) const;

    const SparseTextureCommand& _command;
    const SparsePlace _source;
    std::optional<SparsePlace> _destination;
    std::uint64_t _heapPages = 0;  ///< that the requests so far have used
    bool _fits = true;
    std::vector<SparseTextureRequest> _requests;
};

bool Planner::isPossible() const {
    if (!_source.isThere()) return false;
    if (_command.kind == Kind::move) {
        return _destination && _destination->isThere() &&
               _destination->isTail() == _source.isTail() &&
               _destination->texture.sparsePageBytes == _source.texture.sparsePageBytes;
    }
    return _command.heap || _command.kind == Kind::counters || _source.texture.freePageRing != 0;
}

std::vector<SparseTextureRequest> Planner::run() {
    if (!isPossible()) return {};
    if (!_source.isTail()) {
        addLevel(_source.level);
    } else if (!_command.heap) {
        addWholeTail();
    } else {
        const auto slices = _source.slices(_source.level, _source.origin.z, _command.size.depth);
        for (auto slice = slices.begin; slice < slices.end; ++slice) {
            if (_command.kind == Kind::move) {
                copyRunInTail(slice - slices.begin, slice);
            } else {
                mapRunInTail(slice);
            }
        }
    }
    if (_command.kind == Kind::map && _command.heap) {
        _fits &= _heapPages <= _command.heap->bytes / _source.texture.sparsePageBytes;
    }
    return _fits ? std::move(_requests) : std::vector<SparseTextureRequest>();
}

void Planner::addLevel(std::uint32_t level) {
    const auto slices = _source.slices(level, _source.origin.z, _command.size.depth);
    for (auto slice = slices.begin; slice < slices.end; ++slice) {
        add(level, slice - slices.begin, slice);
    }
}

void Planner::addWholeTail() {
    for (auto level = _source.level; level <= _source.lastLevel(); ++level) {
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
        const auto into = _destination->level + (level - _source.level);
        const auto z = _source.isTail() ? 0 : _destination->origin.z;
        const auto slices = _destination->slices(into, z, depthSlice + 1);
        if (into > _destination->lastLevel() || slices.size() <= depthSlice) return;
        destination = _destination->pages(into, slices.end - 1, _command.size);
        source.columns = destination.columns = std::min(source.columns, destination.columns);
        source.rows = destination.rows = std::min(source.rows, destination.rows);
    }
    const auto pages = std::uint64_t(source.columns) * source.rows;
    if (_command.kind == Kind::counters && _command.counters.memory.resource) {
        const auto end = (depthSlice + 1) * pages * sizeof(std::uint32_t);
        source.counters = _command.counters.memory.address + end - pages * sizeof(std::uint32_t);
        _fits &= end <= _command.counters.bytes;
    }
    source.firstPage = heapPage(_heapPages);
    _heapPages += pages;
    push(request);
}

void Planner::mapRunInTail(std::uint64_t slice) {
    const auto run = _source.runInTail(_command.size.width);
    std::uint64_t start = 0;  // of the level, in pages of the tail
    for (auto level = _source.level; level <= _source.lastLevel(); ++level) {
        const auto end = start + pagesCountedInTail(_source.size, level);
        const Range here{std::max(start, run.begin), std::min(end, run.end)};
        if (here.begin < here.end) {
            SparseTextureRequest request{_source.pages(level, slice, _command.size)};
            request.source.firstPage = heapPage(_heapPages + here.begin - run.begin);
            if (cutRun(request.source, {here.begin - start, here.end - start})) push(request);
        }
        start = end;
    }
    _heapPages += run.size();
}

/// The pages of the whole tail follow each other in the table.
void Planner::copyRunInTail(std::uint64_t depthSlice, std::uint64_t slice) {
    const auto from = _source.runInTail(_command.size.width);
    const auto into = _destination->runInTail(from.size());
    const auto slices =
        _destination->slices(_destination->level, _destination->origin.z, depthSlice + 1);
    if (slices.size() <= depthSlice) return;
    SparseTextureRequest request{
        _source.pages(_source.level, slice, _command.size),
        _destination->pages(_destination->level, slices.end - 1, _command.size)};
    const auto cut = [&](ZarnSparseTextureConstInputs& record, const Range& run) {
        record.countsThroughTail = 1;
        record.firstColumn = std::uint32_t(run.begin);
        record.columns = std::uint32_t(into.size());
        record.firstRow = 0;
        record.rows = 1;
    };
    cut(request.source, from);
    cut(request.destination, into);
    push(request);
}

SparsePageEntry Planner::heapPage(std::uint64_t number) const {
    if (!_command.heap || _command.kind != Kind::map) return {};
    return SparsePageEntry::mappedTo(_command.heap->address +
                                     number * _source.texture.sparsePageBytes);
}

/// Of a copy inside one level and slice.
SparseOverlap overlapOf(const SparseTextureRequest& request) {
    const auto& [source, destination] = request;
    const auto start = [](const ZarnSparseTextureConstInputs& record) {
        return record.pageTable +
               SparsePageEntry::place(record.firstEntry) * sizeof(SparsePageEntry);
    };
    const auto meet = [](std::uint32_t a, std::uint32_t b, std::uint32_t size) {
        return a < b + size && b < a + size;
    };
    if (start(source) != start(destination) ||
        !meet(source.firstColumn, destination.firstColumn, source.columns) ||
        !meet(source.firstRow, destination.firstRow, source.rows)) {
        return SparseOverlap::none;
    }
    const bool isBefore = std::tie(destination.firstRow, destination.firstColumn) <
                          std::tie(source.firstRow, source.firstColumn);
    return isBefore ? SparseOverlap::destinationBefore : SparseOverlap::destinationBehind;
}

/// What every request says besides its pages.
void Planner::push(const SparseTextureRequest& planned) {
    if (planned.source.columns == 0 || planned.source.rows == 0) return;
    auto& [source, destination] = _requests.emplace_back(planned);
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

}  // namespace

std::vector<SparseTextureRequest> sparseTextureRequests(const SparseTextureCommand& command) {
    return Planner(command).run();
}

}  // namespace Zarn
