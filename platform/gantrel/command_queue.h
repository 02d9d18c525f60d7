/// Command queues, in both versions of the API: what the driver's classes derive from, and what an
/// application calls. Submission itself is the kernel's. Queues do not keep their device alive
/// either: see `command_buffer.h`.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "driver/hardware/kernel_records.h"
#include "platform/gantrel/command_buffer.h"
#include "platform/gantrel/command_storage.h"
#include "platform/gantrel/kept_device.h"
#include "platform/gantrel/structure_program.h"
#include "platform/gpu/kernel.h"
#include "platform/runtime/mutex.h"
#include "platform/runtime/object.h"
#include "platform/tellan/tlq_error.h"
#include "platform/tellan/tlq_types.h"

class GantrelTellanBuffer;
class GantrelTellanDevice;
class GantrelTellanEvent;
class GantrelTellanResidencySet;
class GantrelTellanTexture;
class TLQCommandBufferDescriptor;
class TLQCommandQueueDescriptor;
class _TLQHeap;

// --- Sparse mappings of a version-4 queue; offsets and sizes in sparse pages -------------------

enum TLQSparseMappingMode : std::uint64_t { TLQSparseMappingModeMap, TLQSparseMappingModeUnmap };

struct TLQ4TextureMappingOperation {
    std::uint64_t mode;
    TLQRegion region;
    std::uint64_t level, slice;
    std::uint64_t heapOffset;
};
static_assert(sizeof(TLQ4TextureMappingOperation) == 80);

struct TLQ4TextureMappingCopy {
    TLQRegion source;
    std::uint64_t sourceLevel, sourceSlice;
    TLQOrigin destinationOrigin;
    std::uint64_t destinationLevel, destinationSlice;
};
static_assert(sizeof(TLQ4TextureMappingCopy) == 104);

struct TLQ4BufferMappingOperation {
    std::uint64_t mode;
    std::uint64_t bufferOffset, length, heapOffset;
};

/// What the queues of both versions have in common: a queue of the kernel.
class GantrelTellanCommandQueueBase : public platform::Object {
public:
    bool initWithDevice(GantrelTellanDevice* device, TLQCommandQueueDescriptor* descriptor,
                        const Zarn::CommandQueueArgs& args);

    GantrelTellanDevice* device() const { return _device; }
    void keepDevice();

protected:
    GantrelTellanCommandQueueBase();
    ~GantrelTellanCommandQueueBase() override;

    GantrelTellanDevice* _device = nullptr;
    GantrelKeptDevice _keptDevice;
    Ref<platform::gpu::KernelQueue> _kernelQueue;
};

/// Classic API: makes command buffers, which commit themselves to it.
class GantrelTellanCommandQueue : public GantrelTellanCommandQueueBase {
public:
    const std::string& label() const { return _label; }

    virtual void setLabel(const std::string& label);
    virtual bool setGPUPriority(std::uint64_t priority);
    virtual bool setGPUPriority(std::uint64_t priority, std::uint16_t offset);

    virtual Ref<GantrelTellanCommandBuffer> commandBuffer() { return notSupported(__func__); }
    virtual Ref<GantrelTellanCommandBuffer> commandBufferWithUnretainedReferences() {
        return notSupported(__func__);
    }
    virtual Ref<GantrelTellanCommandBuffer> commandBufferWithDescriptor(
        TLQCommandBufferDescriptor* /*descriptor*/) {
        return notSupported(__func__);
    }

    virtual platform::Object* availableCounters() { return notSupported(__func__); }
    virtual platform::Object* getRequestedCounters() { return notSupported(__func__); }
    virtual platform::Object* counterInfo() { return notSupported(__func__); }
    virtual platform::Object* subdivideCounterList(platform::Object* /*counters*/) {
        return notSupported(__func__);
    }
    virtual int requestCounters(platform::Object* /*counters*/) { return notSupported(__func__); }
    virtual void setStatEnabled(bool /*enabled*/) { notSupported(__func__); }

    GantrelStructureProgram structureProgram;

private:
    friend class GantrelTellanCommandBuffer;

    std::string _label;
};

/// What the application gave along with one commit.
class GantrelTellan4CommitFeedback final : public platform::Object {
public:
    explicit GantrelTellan4CommitFeedback(platform::Object* options) : options(options) {}

    const Ref<platform::Object> options;
};

/// Version 4: takes lists of ended command buffers.
class GantrelTellan4CommandQueue : public GantrelTellanCommandQueueBase {
public:
    GantrelTellan4CommandQueue();

    /// The work may wait until somebody asks for it, by a call or an event: who only looks at
    /// memory sees it up to 20 ms later.
    virtual void commit(GantrelTellan4CommandBuffer* const* buffers, std::uint64_t count);
    virtual void commit(GantrelTellan4CommandBuffer* const* buffers, std::uint64_t count,
                        platform::Object* options);

    // These change pages of sparse resources, between the work that was committed before and what
    // is committed later. The memory of the pages comes from a placement heap.

    virtual void updateTextureMappings(GantrelTellanTexture* /*texture*/, _TLQHeap* /*heap*/,
                                       const TLQ4TextureMappingOperation* /*operations*/,
                                       std::uint64_t /*count*/) {
        notSupported(__func__);
    }
    virtual void copyTextureMappingsFromTexture(GantrelTellanTexture* /*source*/,
                                                GantrelTellanTexture* /*destination*/,
                                                const TLQ4TextureMappingCopy* /*operations*/,
                                                std::uint64_t /*count*/) {
        notSupported(__func__);
    }
    void updateBufferMappings(GantrelTellanBuffer* buffer, _TLQHeap* heap,
                              const TLQ4BufferMappingOperation* operations, std::uint64_t count);

    /// What one commit leaves behind for the application.
    Ref<platform::Object> preCommit(GantrelTellan4CommandBuffer* const* buffers,
                                    std::uint64_t count, platform::Object* options);
    /// Submits in order, pending mapping commands first.
    bool _commit(GantrelTellan4CommandBuffer* const* buffers, std::uint64_t count,
                 platform::Object* feedback);

    void signalEvent(GantrelTellanEvent* event, std::uint64_t value);
    void waitForEvent(GantrelTellanEvent* event, std::uint64_t value);
    /// Resident for everything that is committed from now on, until the set is removed. Another
    /// thread may commit meanwhile.
    void addResidencySet(GantrelTellanResidencySet* residencySet);
    void removeResidencySet(GantrelTellanResidencySet* residencySet);
    void addInternalResidencySet(GantrelTellanResidencySet* residencySet);

    /// Makes `_mappingCommandBuffer`, already begun.
    void allocateMappingCommandBuffer();
    /// Ends a run of tier-1 mappings. Their small commands do not end where records may begin, so
    /// what follows goes into another command buffer.
    void endTier1MappingCommands();

    // For the driver's mapping methods, which hold the lock for their whole work. The mapping
    // command buffer is submitted ahead of the next commit.
    platform::Mutex _mappingLock;
    Ref<GantrelTellan4CommandBuffer> _mappingCommandBuffer;
    /// Of mappings that found no memory. What is committed next may use them, so it has the error.
    Ref<TLQError> _lostMappings;
    bool _tier1ResourceMapping = false;
    platform::Object* _lastCommittedCommandBuffer = nullptr;
    std::uint64_t _lastCommittedCommandBufferGeneration = 0;

protected:
    ~GantrelTellan4CommandQueue() override;

private:
    void submit(GantrelTellan4CommandBuffer& buffer);
    void submitMappings();
    void submitMappingCommandBuffer();  ///< with the mapping lock held
    /// A command that needs no command buffer. `users` live until it is done.
    void submitAlone(std::vector<std::uint8_t> command, std::vector<Ref<platform::Object>> users);
    void submitEvent(GantrelTellanEvent* event, std::uint32_t code,
                     const GantrelKernelCommandSignalOrWaitEventArgs& args);

    /// Of mappings that are done, for the next ones: the GPU may have no other.
    const Ref<GantrelStorageShelf> _mappingMemory = platform::make<GantrelStorageShelf>();
    platform::Mutex _residencyLock;
    std::vector<Ref<GantrelTellanResidencySet>> _residencySets;  ///< each once
};
