/// Finds the memory behind GPU addresses for one reader, most of whose addresses lie in the same
/// allocation as the one before. Only while that memory is in use: it does not see it being freed.
#pragma once

#include <optional>

#include "platform/gpu/arena.h"

namespace platform::gpu {

class AddressLookup {
public:
    /// The allocation that holds the address, or null.
    const Allocation* find(std::uint64_t address) {
        if (!_last || address - _last->gpuAddress >= _last->size) _last = arena().find(address);
        return _last ? &*_last : nullptr;
    }

    /// Null unless the range lies inside one allocation.
    const std::uint8_t* cpu(std::uint64_t address, std::uint64_t size) {
        const auto* allocation = find(address);
        if (!allocation) return nullptr;
        const auto offset = address - allocation->gpuAddress;
        if (offset >= allocation->size) return arena().cpu(address, size);  // through the window
        return size <= allocation->size - offset ? allocation->cpu + offset : nullptr;
    }

private:
    std::optional<Allocation> _last;
};

}  // namespace platform::gpu
