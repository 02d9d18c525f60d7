/// What encoders want of the data-buffer pools depends on the GPU, and a process can have several.
#pragma once

#include <atomic>
#include <cstring>

#include "driver/hardware/kernel_calls.h"
#include "driver/submission/data_buffers.h"

namespace Zarn {

/// Worked out once for each kind of GPU. Encoders keep references to it, so that it stays until the
/// process ends; such an object must be static.
class PoolConfigurations {
public:
    using Make = DataBufferConfigurations (*)(const ZarnGPUCoreConfig&);
    constexpr explicit PoolConfigurations(Make make) : _make(make) {}

    /// Any thread. Finding what is there takes no lock.
    const DataBufferConfigurations& of(const ZarnGPUCoreConfig& cores) {
        const auto* first = _first.load(std::memory_order_acquire);
        for (const auto* entry = first; entry; entry = entry->next) {
            if (std::memcmp(&entry->cores, &cores, sizeof cores) == 0) return entry->pools;
        }
        auto* const entry = new Entry{cores, _make(cores), first};
        // Two threads may both add the same.
        while (!_first.compare_exchange_weak(entry->next, entry, std::memory_order_acq_rel)) {
        }
        return entry->pools;
    }

private:
    struct Entry {
        const ZarnGPUCoreConfig cores;
        const DataBufferConfigurations pools;
        const Entry* next;
    };
    const Make _make;
    std::atomic<const Entry*> _first = nullptr;
};

}  // namespace Zarn
