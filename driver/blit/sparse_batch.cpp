#include "driver/blit/sparse_batch.h"

#include <algorithm>

#include "driver/texture_access/sparse_layout.h"

namespace Zarn {
namespace {

using Kind = eZarnSparseTextureDispatchType;

bool take(AddressSet& taken, const GPUVirtualAddressRange& range) {
    constexpr std::size_t mostRanges = 32;  // that are worth comparing
    if (taken.overlaps(range)) return false;
    taken.add(range);
    return taken.size() <= mostRanges;
}

bool takeEntries(AddressSet& taken, const ZarnSparseTextureConstInputs& request) {
    std::uint64_t start, end;
    get_sstt_gpu_va_region_offset(request, start, end);
    return take(taken, {request.pageTable + start, end - start});
}

}  // namespace

bool SparseTextureBatch::follows(const ZarnSparseTextureConstInputs& record,
                                 std::uint64_t address) const {
    if (address != _address + _count * sizeof record) return false;
    if (_kind == Kind::counters) return !record.continuesTail;
    return _kind == Kind::move || record.freePages == _first->freePages;
}

bool SparseTextureBatch::takeRanges(const ZarnSparseTextureConstInputs& record,
                                    const ZarnSparseTextureConstInputs& destination) {
    if (!takeEntries(_entries, record)) return false;
    if (_kind == Kind::move) return takeEntries(_entries, destination);
    if (_kind != Kind::counters || record.counters == 0) return true;
    const auto bytes = std::uint64_t(record.columns) * record.rows * sizeof(std::uint32_t);
    return take(_counters, {record.counters, bytes});
}

bool SparseTextureBatch::tryCoalesce(Kind kind, ZarnSparseTextureConstInputs& record,
                                     std::uint64_t address,
                                     const ZarnSparseTextureConstInputs& destination) {
    if (_count == 0) {
        _kind = kind;
        _first = &record;
        _address = address;
        _overlapsItself = !takeRanges(record, destination) && kind == Kind::move;
    } else if (kind != _kind || !follows(record, address) || !takeRanges(record, destination)) {
        return false;
    }
    ++_count;
    _columns = std::max(_columns, record.columns);
    _rows = std::max(_rows, record.rows);
    _pages += record.columns * record.rows;
    return true;
}

void SparseTextureBatch::clear() {
    _count = _columns = _rows = _pages = 0;
    _entries.clear();
    _counters.clear();
}

}  // namespace Zarn
