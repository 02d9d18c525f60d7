/// What all encoders stand on: room in the command buffer, the record that the kernel executes, and
/// every resource that it uses. One record is open at a time, and one thread writes. Contexts that
/// put their work into one record share it.
#pragma once

#include <cstdint>
#include <vector>

#include "driver/hardware/kernel_records.h"
#include "driver/submission/barrier_tracker.h"
#include "driver/submission/command_buffer_state.h"
#include "driver/submission/data_buffers.h"
#include "driver/submission/fence_list.h"
#include "driver/submission/kernel_record.h"
#include "driver/submission/resource_group_usage.h"
#include "platform/gantrel/command_storage.h"
#include "platform/runtime/object.h"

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

    /// Whether fences or barriers wait for a record to carry them.
    bool hasOrder() const;

    /// Memory for small data. Bytes that programs check the bounds of are aligned.
    DataBufferSpan allocateDataBuffer(eZarnDataBufferPools pool, std::uint64_t size);
    GantrelTellanResource* resourceOf(eZarnDataBufferPools pool) const;  ///< holds it

    /// Whatever an open record still reads is kept here, by whoever names it: until the GPU is
    /// done, or, where the command buffer keeps no references, as long as there is this context.
    TLQResourceList* keptResources() {
        auto* const kept = storage.apiResourceLists[0];
        return kept ? kept : &_used;
    }
    void keep(platform::Object* object) { TLQResourceListAddResource(keptResources(), object); }

    // ---- Resources. `usage` is what the residency list says, `groupUsage` what counts for groups.

    /// Entries in the list of a record, at most.
    static constexpr std::uint64_t partsOfAResource = 4;
    void useResourceCommon(GantrelTellanResource& resource, std::uint32_t usage,
                           std::uint32_t groupUsage);
    /// For what is bound to a slot whose resource groups are followed.
    void useBoundResource(GantrelTellanResource& resource, ResourceGroupBindingType type,
                          std::uint32_t slot, std::uint32_t usage);
    /// Stands for resources that the kernel does not track. It keeps the records in order that use
    /// this one.
    void bindTrackedProxyResource(std::uint32_t usage);
    /// What the driver keeps for itself: programs, tables, what stands in for unbound slots.
    void useDriverMemory(GantrelTellanResource& resource);
    /// What the runtime tells programs: its address, 0 when the command buffer has none.
    std::uint64_t usePrivateData();
    /// Programs and pipelines of the driver, with everything that belongs to them.
    template <class Program>
    void useProgram(const Program& program) {
        program.enumResources([this](GantrelTellanResource& part) { useDriverMemory(part); });
    }
    /// Heaps are in no group.
    void useHeap(_TLQAllocation& heap, std::uint32_t usage);

    // ---- Its work

    /// Tools name launches and draws of an encoder by their number. These are of the last command
    /// of the application; false without any, or when they have been told.
    bool userDrawTokenIndex(std::uint32_t* minimum, std::uint32_t* maximum);
    void beginUserCommand() { _firstTold = batches; }
    void endUserCommand() { _endTold = batches; }
    /// Counters count only these of the encoder.
    void countBatches(std::uint32_t first, std::uint32_t last) {
        identification.firstBatch = first;
        identification.lastBatch = last;
    }
    bool countsAllBatches() const {
        constexpr EncoderIdentification all{};
        return identification.firstBatch == all.firstBatch &&
               identification.lastBatch == all.lastBatch;
    }
    /// The work of another context becomes part of the open record.
    void merge(const ContextCommon& other);
    /// Writes the samples of up to four lists beside the record.
    void encodeTimestampLists(const TimestampList* const (&lists)[4]);

    Device& device;
    CommandBuffer& commandBuffer;
    GantrelTellanCommandBufferStorage& storage;
    DataBufferAllocator buffers;
    const ContextSwitcherGen3 contextSwitcher;
    KernelRecord record;

    BarrierTracker barriers;
    RecordFences fences;

    std::uint32_t batches = 0;               ///< launches and draws so far
    EncoderIdentification identification{};  ///< for all records, and commands inside of them

    bool writesCompressed = false;  ///< textures, by the record

private:
    /// Calls `add` with each resource that belongs to it.
    template <class Visitor>
    void eachResource(GantrelTellanResource& resource, std::uint32_t usage, Visitor&& add);

    TLQResourceList _used;
    std::uint32_t _firstTold = 0, _endTold = 0;
};

/// A command for tools to ask for, for as long as it is encoded. Without a context nobody asks.
class UserCommand {
public:
    explicit UserCommand(ContextCommon* context) : _context(context) {
        if (_context) _context->beginUserCommand();
    }
    UserCommand(const UserCommand&) = delete;
    ~UserCommand() {
        if (_context) _context->endUserCommand();
    }

private:
    ContextCommon* const _context;
};

}  // namespace Zarn
