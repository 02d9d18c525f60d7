/// The memory of a function table, as programs that call through it read it.
#pragma once

#include <cstddef>
#include <cstdint>

namespace Zarn {

/// The entries of the functions follow, 32 bits each; 0 is none.
struct FunctionTableHeader {
    static constexpr std::uint32_t bufferCount = 31;
    static constexpr std::uint64_t nullBuffer = 0x1166BB00;

    std::uint32_t functionCount = 0;
    std::uint32_t reserved = 0;
    std::uint64_t buffers[bufferCount] = {};  ///< addresses, or indices of other tables
};
static_assert(sizeof(FunctionTableHeader) == 256);
static_assert(offsetof(FunctionTableHeader, buffers) == 8);

}  // namespace Zarn
