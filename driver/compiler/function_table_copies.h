/// Tables of functions for the copy of a pipeline. Its functions lie elsewhere, so tables that
/// applications made for the original are no good for it. It has copies of them, which programs
/// find at the same indices, in an array that is only theirs.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "driver/resources/buffer.h"
#include "driver/resources/function_table.h"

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
    FunctionTableCopies() = default;

    Ref<ZarnBuffer> _array;  ///< addresses of the copies, by the indices of the originals
    std::vector<Ref<ZarnFenworFamilyVisibleFunctionTable>> _tables;
};

}  // namespace Zarn
