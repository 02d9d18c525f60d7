/// Finds the memory behind GPU addresses for one reader, most of whose addresses lie in the same
/// allocation as the one before. Only while that memory is in use: it does not see it being freed.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "platform/gpu/arena.h"

namespace platform::gpu {

class AddressLookup {
public:
    /// The allocation that holds the address, or null.
    const Allocation* find(std::uint64_t address) {
        if (!_last || address - _last->gpuAddress >= _last->size) _last = arena().find(address);
        return _last ? &*_last : nullptr;
    }

    /// What lies there, to the end of the allocation.
    std::span<const std::uint8_t> from(std::uint64_t address) {
        const auto* allocation = find(address);
        if (!allocation) return {};
        auto offset = address - allocation->gpuAddress;
        if (offset >= allocation->size) offset -= Arena::windowOffset;  // found through the window
        return {allocation->cpu + offset, allocation->size - offset};
    }

    /// Null unless the range lies inside one allocation.
    const std::uint8_t* cpu(std::uint64_t address, std::uint64_t size) {
        const auto rest = from(address);
        return size <= rest.size() ? rest.data() : nullptr;
    }

private:
    std::optional<Allocation> _last;
};

}  // namespace platform::gpu
