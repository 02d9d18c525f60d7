/// What the driver's kernel gets to know that copies or resets commands of indirect command
/// buffers, one thread each.
#pragma once

#include <cstdint>

namespace Zarn {

struct IndirectBlitArguments {
    enum Operation : std::uint32_t { copy, reset };
    std::uint32_t first = 0;        ///< command that is written
    std::uint32_t sourceFirst = 0;  ///< command that is copied
    std::uint32_t isCompute = 0;
    std::uint32_t operation = copy;
};
static_assert(sizeof(IndirectBlitArguments) == 16);

/// Its argument slots. Only copies have a source.
struct IndirectBlitSlots {
    static constexpr std::uint32_t commands = 0, source = 1, record = 2;
};

}  // namespace Zarn
