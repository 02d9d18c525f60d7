/// Programs of the driver's own. The compiler service finds them by a small key; this header is for
/// those whose key is nothing but their number.
#pragma once

#include <cstdint>
#include <vector>

#include "driver/resources/heap.h"

class TLQCompiler;
class _TLQPipelineCache;

namespace Zarn {

enum class DriverProgram : std::uint32_t {
    clearVisibilityVertex = 28,
    contextSave = 33,
    contextRestore = 34,
    threadgroupSizeOptimisation = 40,
    progressMarker = 41,
    utility = 49,
    rateMapPatchVertex = 94,
};

/// The three programs that every command may need before its own: blocks of machine code, without
/// anything to link.
class UtilityPrograms {
public:
    /// Compiles them, or takes what an earlier device of the process has compiled, and places them
    /// in the code heap. False, and a line in the log, when one does not compile.
    bool createUtilityProgramIfNeeded(TLQCompiler& compiler, _TLQPipelineCache* cache, Heap& code);

    // GPU addresses.
    std::uint64_t utility = 0, contextSave = 0, contextRestore = 0;
    GantrelTellanResource* resource = nullptr;  ///< holds all three
};

}  // namespace Zarn
