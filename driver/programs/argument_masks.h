/// The argument-table slots that a program reads, by class of resource. A load state holds five of
/// these; encoders learn from them which arguments a draw must emit again.
#pragma once

#include <array>

#include "driver/common/slot_mask.h"

namespace Zarn {

struct ArgumentMask {
    SlotMask buffers = {}, textures = {}, samplers = {};
    SlotMask flags = {};  ///< a bit for each group of driver arguments; only masks 2 and 4 have any

    constexpr bool any() const { return (buffers | textures | samplers | flags).any(); }
    friend constexpr ArgumentMask operator&(const ArgumentMask& a, const ArgumentMask& b) {
        return {a.buffers & b.buffers, a.textures & b.textures, a.samplers & b.samplers,
                a.flags & b.flags};
    }
};

using ArgumentMasks = std::array<ArgumentMask, 5>;

}  // namespace Zarn
