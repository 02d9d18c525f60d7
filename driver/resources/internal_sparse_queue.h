/// Gives pages of the driver's own sparse buffers their memory, while applications encode. Whoever
/// commits a command buffer waits here until the GPU knows the pages. Before that, it hears nothing
/// of them: work that it has begun would not be done in a forked process.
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

    /// How often pages got memory.
    std::uint64_t issued() const { return _issued; }
    /// Whether the GPU knows of so many of these.
    bool hasPassed(std::uint64_t count) const { return count <= _passed; }

private:
    struct Mapping {
        Ref<GantrelTellanBuffer> buffer;
        Ref<GantrelTellanHeap> heap;
        std::vector<TLQ4BufferMappingOperation> operations;
    };

    Ref<GantrelTellan4CommandQueue> _queue;
    const Ref<GantrelTellanEvent> _event;
    std::atomic<std::uint64_t> _issued{0}, _passed{0};  ///< numbers of calls
    platform::Mutex _lock;
    std::vector<Mapping> _waiting;  ///< for the next flush
    platform::Mutex _flushLock;
    std::uint64_t _eventValue = 0;
};

}  // namespace Zarn
