/// Groups of state that a draw emits again when they have changed, as numbers of bits in one word.
/// Every program of a render pass says which groups it reads; binding a pipeline marks those.
#pragma once

#include <cstdint>

#include "driver/programs/argument_layouts.h"
#include "driver/programs/argument_uses.h"

namespace Zarn {

struct StageDirtyBits {
    unsigned bound, valued;  ///< resources that are bound, and what the driver tells of them
    std::uint64_t anyInput;  ///< the program reads some of them, or loads anything else
    std::uint64_t always;

    constexpr std::uint64_t all() const { return slots({bound, valued}) | anyInput | always; }
};
inline constexpr StageDirtyBits vertexDirtyBits{9, 11, slots({13, 14}), slots({15})};
inline constexpr StageDirtyBits meshDirtyBits{29, 31, slots({33, 34}), slots({35})};
inline constexpr StageDirtyBits fragmentDirtyBits{39, 41, slots({43}), slots({43})};

/// What a program can only reach through argument buffers does not count.
constexpr std::uint64_t getDirtyArguments(const StageDirtyBits& stage, const ArgumentUses& uses,
                                          bool hasLoads) {
    std::uint64_t arguments = 0;
    if (uses.bound.any()) arguments |= slots({stage.bound});
    if (uses.valued.any()) arguments |= slots({stage.valued});
    return arguments | (arguments || hasLoads ? stage.anyInput : 0) | stage.always;
}

/// What a draw must emit again after these arguments were set.
constexpr std::uint64_t changedArguments(const StageDirtyBits& stage, const ArgumentUses& uses,
                                         const ArgumentMask& changes) {
    std::uint64_t arguments = 0;
    if ((uses.used & changes).any()) arguments |= stage.anyInput;
    if ((uses.bound & changes).any()) arguments |= slots({stage.bound});
    if ((uses.valued & changes).any()) arguments |= slots({stage.valued});
    return arguments;
}

}  // namespace Zarn
