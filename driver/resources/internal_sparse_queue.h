/// Gives pages of the driver's own sparse buffers their memory, while applications encode. The GPU
/// learns of it at once, and whoever commits a command buffer waits here until it knows all pages.
#pragma once

#include <atomic>
#include <cstdint>
#include <span>
#include <vector>

#include "platform/gantrel/command_queue.h"
#include "platform/runtime/mutex.h"

class ZarnFenworFamilyDevice;

namespace Zarn {

class InternalSparseQueue {
public:
    explicit InternalSparseQueue(ZarnFenworFamilyDevice& device);

    /// In sparse pages.
    struct MapRegionInfo {
        std::uint64_t heapOffset, bufferPage, pageCount;
    };
    void updateMappings(GantrelTellanBuffer& buffer, GantrelTellanHeap& heap,
                        std::span<const MapRegionInfo> regions);
    /// What lies in the sparse buffers is resident for the work of this queue.
    void addInternalResidencySet(GantrelTellanResidencySet& set);

    /// Returns when the GPU has passed all mappings, or after five seconds; then the next call
    /// waits again. Costs nothing when there are none.
    void flushAndSubmitAllMappings();

    /// Stands for all mappings until now.
    std::uint64_t issued() const { return _issued; }
    /// Whether somebody has seen that the GPU passed these.
    bool hasPassed(std::uint64_t issued) const { return issued <= _passed; }

private:
    struct Mapping {
        Ref<GantrelTellanBuffer> buffer;
        Ref<GantrelTellanHeap> heap;
        std::vector<TLQ4BufferMappingOperation> operations;
    };

    // With the lock held.
    void submit(const Mapping& mapping);
    void signal();

    Ref<GantrelTellan4CommandQueue> _queue;
    const Ref<GantrelTellanEvent> _event;
    std::atomic<std::uint64_t> _issued{0}, _passed{0};  ///< values of the event
    platform::Mutex _lock;
    std::vector<Mapping> _open;  ///< which the GPU may not have passed
    platform::LastProcess _process;
};

}  // namespace Zarn
