/// Applications map many small regions. Those that follow each other and touch nothing in common
/// run side by side, in one launch.
#pragma once

#include <cstdint>

#include "driver/blit/dependent_blits.h"
#include "driver/blit/sparse_requests.h"

namespace Zarn {

class SparseTextureBatch {
public:
    /// Takes the request in, whose record lies at the address. False when it has to wait for those
    /// before; an empty batch takes any. `destination`: of moves.
    bool tryCoalesce(eZarnSparseTextureDispatchType kind, ZarnSparseTextureConstInputs& record,
                     std::uint64_t address, const ZarnSparseTextureConstInputs& destination);
    void clear();

    eZarnSparseTextureDispatchType kind() const { return _kind; }
    std::uint32_t count() const { return _count; }
    /// The records stand one behind the other.
    ZarnSparseTextureConstInputs& firstRecord() const { return *_first; }
    std::uint64_t address() const { return _address; }
    /// The largest of each, for programs that have a thread for each page.
    std::uint32_t columns() const { return _columns; }
    std::uint32_t rows() const { return _rows; }
    std::uint32_t pages() const { return _pages; }  ///< of all requests
    /// A move whose two sides meet: nothing can join it.
    bool overlapsItself() const { return _overlapsItself; }

private:
    bool follows(const ZarnSparseTextureConstInputs& record, std::uint64_t address) const;
    bool takeRanges(const ZarnSparseTextureConstInputs& record,
                    const ZarnSparseTextureConstInputs& destination);

    eZarnSparseTextureDispatchType _kind{};
    ZarnSparseTextureConstInputs* _first = nullptr;
    std::uint64_t _address = 0;
    std::uint32_t _count = 0, _columns = 0, _rows = 0, _pages = 0;
    bool _overlapsItself = false;
    AddressSet _entries, _counters;  ///< that requests read or write
};

}  // namespace Zarn
