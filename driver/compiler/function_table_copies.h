/// Tables of functions for the copy of a pipeline. Its functions lie elsewhere, so tables that
/// applications made for the original are no good for it. It has copies of them, which programs
/// find at the same indices, in an array that is only theirs.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "driver/resources/function_table.h"
#include "driver/resources/mempool.h"

namespace Zarn {

class ContextCommon;

class FunctionTableCopies {
public:
    /// What stands in the copies in place of what the originals hold.
    using HandleMap = ZarnFenworFamilyVisibleFunctionTable::HandleMap;

    /// None when there are no tables, or no memory.
    static std::shared_ptr<FunctionTableCopies> make(const FunctionTableSet& originals,
                                                     const HandleMap& handles);
    /// Makes them resident in the open record. Answers where the array lies.
    std::uint64_t use(ContextCommon& context);
    std::size_t count() const { return _tables.size(); }

private:
    explicit FunctionTableCopies(ZarnFenworFamilyDevice& device);

    std::atomic<std::uint32_t> _generation{0};  ///< of this array, which no encoder follows
    Mempool _pool;
    std::vector<Ref<ZarnFenworFamilyVisibleFunctionTable>> _tables;
};

}  // namespace Zarn
