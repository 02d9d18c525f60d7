/// The programs of the driver that every device has from the start.
#pragma once

#include <cstdint>

#include "driver/resources/heap.h"

namespace Zarn {

struct Compiler;

/// The three programs that every command may need before its own: blocks of machine code, without
/// anything to link.
class UtilityPrograms {
public:
    /// Compiles them, or takes what an earlier device of the process has compiled, and places them
    /// in the code heap. False, and a line in the log, when one does not compile.
    bool createUtilityProgramIfNeeded(const Compiler& compiler, Heap& code);

    // GPU addresses.
    std::uint64_t utility = 0, contextSave = 0, contextRestore = 0;
    GantrelTellanResource* resource = nullptr;  ///< holds all three
};

}  // namespace Zarn
