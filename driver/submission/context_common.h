/// What all encoders stand on: it opens and closes the records that the kernel executes, and writes
/// down every resource that a record uses. One record is open at a time, and one thread writes.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "driver/hardware/kernel_records.h"
#include "driver/submission/barrier_tracker.h"
#include "driver/submission/command_buffer_state.h"
#include "driver/submission/data_buffers.h"
#include "driver/submission/fence_list.h"
#include "driver/submission/resource_group_usage.h"
#include "driver/submission/spill_info.h"
#include "platform/gantrel/command_storage.h"
#include "platform/runtime/object.h"

class GantrelTellanCommandBufferBase;
class GantrelTellanResource;
class _TLQAllocation;

namespace Zarn {

class Device;
struct ZarnGPUCoreConfig;

/// A sample that the GPU takes of its clock.
struct ZarnTimestampEntry {
    GantrelTellanResource* resource;  ///< of the sample buffer
    platform::Object* sampleBuffer;
    std::uint32_t index;
};
using TimestampList = std::vector<ZarnTimestampEntry>;

/// Where the GPU saves a command that it puts aside. Sizes in bytes, from the number of cores.
struct ContextSwitcherGen3 {
    explicit ContextSwitcherGen3(const ZarnGPUCoreConfig& cores);

    void setupComputeCommand(ZarnComputeCommandRec& body, DataBufferAllocator& buffers) const;
    void setupRenderCommand(ZarnRenderCommandRec& body, DataBufferAllocator& buffers) const;
    void setupFastRenderCommand(ZarnFastRenderCommandRec& body, DataBufferAllocator& buffers) const;

    std::uint64_t rendering, compute, tiling;
};

class ContextCommon {
public:
    ContextCommon(Device& device, CommandBuffer& commandBuffer,
                  GantrelTellanCommandBufferStorage& storage,
                  const DataBufferConfigurations& configurations, std::uint32_t coreMode);
    ContextCommon(const ContextCommon&) = delete;
    ContextCommon& operator=(const ContextCommon&) = delete;

    /// A zeroed body behind a record that says everything but what the encoder does. Both stay
    /// where they are until `endCommand`.
    template <class Body>
    Body& newCommand(CommandType type) {
        return *reinterpret_cast<Body*>(newCommand(type, sizeof(Body)));
    }
    /// False when the GPU cannot reach all that the record needs: it does not run, and its encoder
    /// gives the command buffer an error. `isLast`: of the encoder, whose fences are updated then.
    bool endCommand(const std::string& label, bool isLast = true);
    bool isCommandOpen() const { return _size != 0; }
    /// Whether fences or barriers wait for a record to carry them.
    bool hasOrder() const;
    ZarnStreamHardwareCommandRec& record() const;

    /// Memory for small data. Bytes that programs check the bounds of are aligned.
    DataBufferSpan allocateDataBuffer(eZarnDataBufferPools pool, std::uint64_t size);
    GantrelTellanResource* resourceOf(eZarnDataBufferPools pool) const;  ///< holds it

    /// What the GPU uses must live until it is done.
    void keep(platform::Object* object) {
        TLQResourceListAddResource(storage.apiResourceLists[0], object);
    }

    // ---- Resources. `usage` is what the residency list says, `groupUsage` what counts for groups.

    void useResourceCommon(GantrelTellanResource& resource, std::uint32_t usage,
                           std::uint32_t groupUsage);
    /// For what is bound to a slot whose resource groups are followed.
    void useBoundResource(GantrelTellanResource& resource, ResourceGroupBindingType type,
                          std::uint32_t slot, std::uint32_t usage);
    /// Heaps are in no group.
    void useHeap(_TLQAllocation& heap, std::uint32_t usage);
    /// Writes the samples of up to four lists beside the record.
    void encodeTimestampLists(const TimestampList* const (&lists)[4]);

    Device& device;
    CommandBuffer& commandBuffer;
    GantrelTellanCommandBufferStorage& storage;
    DataBufferAllocator buffers;
    const ContextSwitcherGen3 contextSwitcher;

    BarrierTracker barriers;
    RecordFences fences;
    SpillInfoGen2 spill;

    // Of the record: whether it writes compressed textures, and in which ways.
    bool writesCompressed = false;
    std::uint8_t compressionModes = 0;

private:
    std::uint8_t* newCommand(CommandType type, std::size_t bodySize);
    std::uint8_t* start() const;
    void appendResourceGroups(const ResourceGroupUsage::Summary& groups);
    /// Calls `add` with each resource that belongs to it.
    template <class Visitor>
    void eachResource(GantrelTellanResource& resource, std::uint32_t usage, Visitor&& add);

    std::size_t _size = 0;  ///< of the open record
};

}  // namespace Zarn
