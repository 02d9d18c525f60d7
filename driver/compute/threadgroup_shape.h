/// Finds a better size for the threadgroups of a dispatch, for programs that do not care how their
/// grid is cut. Pure arithmetic.
#pragma once

#include "driver/compute/argument_tables.h"

namespace Zarn {

struct ThreadgroupLimits {
    std::uint32_t maximumThreads;   ///< of a threadgroup of the program
    std::uint32_t residentThreads;  ///< of the program, in a core
    std::uint32_t threadgroups;     ///< that a core takes at once
};

/// Grows the threadgroup until it is a multiple of 32 and the core is well filled.
ComputeSize directTGSizeOptimization(ComputeSize threadgroup, const ComputeSize& grid,
                                     const ThreadgroupLimits& limits);

}  // namespace Zarn
