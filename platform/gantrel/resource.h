/// Resources of the GPU: what buffers, textures, heaps, tables, fences and events have of the
/// framework. The driver derives its classes from these and overrides what only it knows.
///
/// A resource does not keep its device alive, since a device owns resources too. What an
/// application gets does: the driver's factories call `keepDevice`.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <unordered_set>
#include <vector>

#include "platform/gantrel/kept_device.h"
#include "platform/gantrel/resource_memory.h"
#include "platform/gantrel/resource_record.h"
#include "platform/gpu/event.h"
#include "platform/gpu/resource_group.h"
#include "platform/gpu/shared_ranges.h"
#include "platform/panesh/panesh.h"
#include "platform/runtime/mutex.h"
#include "platform/runtime/object.h"
#include "platform/runtime/short_lock.h"
#include "platform/tellan/held.h"
#include "platform/tellan/tlq_descriptors.h"

class _TLQHeap;
class GantrelTellanDevice;
class GantrelPrimaryMemory;
class GantrelTellanHeap;
class GantrelTellanResource;
class GantrelTellanTensor;
class GantrelTellanTexture;
class _TLQFunctionHandle;
class GantrelTellanAccelerationStructure;
class TLQAccelerationStructureDescriptor;

enum TLQAllocationType : std::uint32_t {
    TLQAllocationTypeResource = 1,
    TLQAllocationTypeHeap = 2,
    TLQAllocationTypeRenderPipelineState = 3,
    TLQAllocationTypeComputePipelineState = 4,
    TLQAllocationTypeNone = 5,  ///< nothing that could become resident
};

/// Anything that a residency set can hold.
class _TLQAllocation : public platform::Object {
public:
    std::uint32_t _allocationType = TLQAllocationTypeNone;

    /// Calls `visit` with each resource that must be resident for the GPU to use this.
    virtual void enumResources(const std::function<void(GantrelTellanResource&)>& /*visit*/) {}
};

/// Living resources, for traces that start late. Threads that make resources side by side have
/// lists of their own; the lists are there for good, since a resource may outlive its device.
class alignas(64) GantrelLivingResources {
public:
    static GantrelLivingResources& ofThread();
    static void appendAllOf(const GantrelTellanDevice* device,
                            std::vector<Ref<GantrelTellanResource>>& resources);

    void add(GantrelTellanResource* resource);
    void remove(GantrelTellanResource* resource);

private:
    platform::ShortLock _lock;
    /// Not linked to each other: a texture that other threads look at would be written to whenever
    /// its neighbour comes or goes. Never freed, since resources may outlive it.
    std::vector<GantrelTellanResource*>* _resources = nullptr;
};

class GantrelTellanResource : public _TLQAllocation {
public:
    GantrelTellanResource() { _allocationType = TLQAllocationTypeResource; }

    /// Memory of `args.length` bytes, below 4 GiB. Any thread.
    bool initWithDevice(GantrelTellanDevice* device, std::uint64_t options,
                        const GantrelResourceArgs& args);

    GantrelResourceRecord _res;

    std::uint32_t resourceID() const { return _res.info.resourceID; }
    virtual std::uint64_t gpuAddress() const { return _res.baseAddress; }
    /// Null without a CPU mapping.
    std::uint8_t* virtualAddress() const { return _res.virtualAddress; }
    std::uint64_t resourceSize() const { return _memory ? _memory->size : 0; }
    /// For what needs the memory longer than the resource, or than its device.
    Ref<GantrelMemory> memory() const { return Ref<GantrelMemory>(_memory); }
    std::uint64_t allocatedSize() const { return resourceSize(); }
    const std::string& label() const { return _res.label; }
    void setLabel(const std::string& label);
    /// For tools, which ask while an application may name it anew.
    std::string copyOfLabel() const;
    GantrelTellanDevice* device() const { return _res.device; }
    virtual _TLQHeap* heap() const;
    std::uint64_t resourceOptions() const { return _options; }
    std::uint64_t storageMode() const { return TLQResourceOptionsStorageMode(_options); }

    /// For objects that an application holds.
    void keepDevice();
    /// The last step of the creation of whatever tools are told about: from now on any thread may
    /// ask for it.
    void announce();
    /// Answers the old state. Nothing is purged on this host.
    std::uint64_t setPurgeableState(std::uint64_t state);

    virtual void emitResourceInfoTraceEvent() {}
    virtual GantrelTellanResource* backingResource() { return this; }
    void enumResources(const std::function<void(GantrelTellanResource&)>& visit) override {
        visit(*this);
    }

protected:
    ~GantrelTellanResource() override;

    /// Fills the record; false without memory, unless `memory` may be missing.
    bool adoptMemory(GantrelTellanDevice* device, Ref<GantrelMemory> memory, std::uint64_t options);
    /// For a memoryless texture.
    void adoptNothing(GantrelTellanDevice* device, std::uint64_t options);
    /// The same memory as another resource, `offset` bytes into it. Whoever shares it keeps that
    /// resource, so nobody counts on the memory, which many threads may share.
    bool shareMemory(GantrelTellanResource* resource, std::uint64_t offset, std::uint64_t length);

    GantrelMemory* _memory = nullptr;
    std::uint64_t _options = 0;
    GantrelTellanHeap* _heap = nullptr;
    /// Goes behind the memory: at its end, the device gives all that is free back to the system.
    GantrelKeptDevice _keptDevice;
    Ref<platform::Object> _keeper;  ///< what the memory belongs to: a surface, a heap, a parent

private:
    friend class GantrelLivingResources;
    void fillRecord(GantrelTellanDevice* device, std::uint64_t offset);

    Ref<GantrelMemory> _ownMemory;
    GantrelLivingResources* _living = nullptr;  ///< the list that it is in
    std::size_t _livingPlace = 0;               ///< in that list

    std::uint64_t _purgeableState = TLQPurgeableStateNonVolatile;
};

/// A resource that is nothing but its memory: the blocks of heaps and pools.
class GantrelHeapBlock final : public GantrelTellanResource {
public:
    bool initWithMemory(GantrelTellanDevice* device, Ref<GantrelMemory> memory,
                        std::uint64_t options) {
        return adoptMemory(device, std::move(memory), options);
    }

    /// Told about in this block's place.
    void setAttachedResourceInfoTraceEmitter(GantrelTellanHeap* emitter);
    void emitResourceInfoTraceEvent() override;

private:
    WeakRef<GantrelTellanHeap> _emitter;
};

// ---- Buffers

class GantrelTellanBuffer : public GantrelTellanResource {
public:
    /// A piece of a primary buffer, which goes back with the last reference.
    bool initWithPrimaryBuffer(GantrelTellanBuffer* primary, std::uint16_t heapIndex,
                               std::uint16_t bufferIndex, std::uint64_t bufferOffset,
                               std::uint64_t length, const GantrelResourceArgs& args,
                               std::uint64_t gpuTag);
    /// Memory of its own, or of the application when `pointer` is given.
    bool initWithDevice(GantrelTellanDevice* device, void* pointer, std::uint64_t length,
                        std::uint64_t alignment, std::uint64_t options, std::uint64_t sysMemSize,
                        std::uint64_t gpuAddress, std::uint64_t gpuTag,
                        const GantrelResourceArgs& args, GantrelDeallocator deallocator);
    bool initWithDevice(GantrelTellanDevice* device, void* pointer, std::uint64_t length,
                        std::uint64_t options, std::uint64_t sysMemSize, std::uint64_t vidMemSize,
                        const GantrelResourceArgs& args, GantrelDeallocator deallocator);
    /// Addresses whose pages are mapped later.
    bool initWithDevice(GantrelTellanDevice* device, void* pointer, std::uint64_t length,
                        std::uint64_t alignment, std::uint64_t options, std::uint64_t sysMemSize,
                        std::uint64_t gpuAddress, std::uint64_t gpuTag,
                        std::uint64_t placementSparsePageSize,
                        std::uint64_t placementSparseResidencyBytes,
                        const GantrelResourceArgs& args, GantrelDeallocator deallocator);
    bool initWithDevice(GantrelTellanDevice* device, Panesh* panesh, std::uint64_t gpuAddress,
                        const GantrelResourceArgs& args);
    bool initWithDevice(GantrelTellanDevice* device, const TLQ4BufferRange* addressRanges,
                        std::uint64_t addressRangeCount, std::uint64_t length,
                        std::uint64_t options, std::uint64_t gpuAddress,
                        const GantrelResourceArgs& args);
    /// `resource` is the heap's, or a piece of it; the buffer begins `offset` bytes into the heap.
    bool initWithHeap(GantrelTellanHeap* heap, GantrelTellanResource* resource,
                      std::uint64_t offset, std::uint64_t length, std::uint64_t gpuTag);

    std::uint64_t length() const { return _length; }
    void* contents() const { return _res.virtualAddress; }
    Panesh* panesh() const { return _panesh; }
    std::uint64_t placementSparsePageSize() const { return _sparsePageSize; }
    /// Of the primary buffer around this one; 0 for a buffer with memory of its own.
    std::uint64_t parentGPUAddress() const { return _memory ? _memory->primaryAddress : 0; }
    std::uint64_t parentGPUSize() const { return parentGPUAddress() ? _memory->allocationSize : 0; }
    /// Of a primary buffer: the memory of a piece that the device took from it.
    Ref<GantrelMemory> ownPiece(std::uint64_t offset, std::uint64_t length);

    /// In a sparse buffer, the descriptor names the buffer's page size, and for rows `sparseTier1`.
    virtual Ref<GantrelTellanTexture> newTextureWithDescriptor(TLQTextureDescriptor* descriptor,
                                                               std::uint64_t offset,
                                                               std::uint64_t bytesPerRow);
    virtual Ref<GantrelTellanTensor> newTensorWithDescriptor(TLQTensorDescriptor* descriptor,
                                                             std::uint64_t offset,
                                                             Ref<TLQError>* error = nullptr);
    virtual void addDebugMarker(const std::string& /*marker*/, TLQRange /*range*/) {}
    virtual void removeAllDebugMarkers() {}

protected:
    ~GantrelTellanBuffer() override;

private:
    friend class GantrelTellanDevice;
    bool initAsPrimary(GantrelTellanDevice* device, std::uint64_t options);
    bool finish(GantrelTellanDevice* device, Ref<GantrelMemory> memory, std::uint64_t length,
                std::uint64_t options);

    std::uint64_t _length = 0;
    std::uint64_t _sparsePageSize = TLQSparsePageSizeNone;
    Panesh* _panesh = nullptr;
    TLQHeld<GantrelPrimaryMemory> _primary;  ///< of a primary buffer: what it is cut from
};

// ---- Heaps

/// What all heaps answer, those of the driver's own making too.
class _TLQHeap : public _TLQAllocation {
public:
    _TLQHeap() { _allocationType = TLQAllocationTypeHeap; }
    bool initWithType(std::uint64_t type, std::uint64_t options);

    std::uint64_t type() const { return _type; }
    std::uint64_t resourceOptions() const { return _options; }
    std::uint64_t storageMode() const { return TLQResourceOptionsStorageMode(_options); }
    void setLabel(const std::string& label);
    /// A copy, for tools, too: an application may name the heap anew meanwhile.
    std::string label() const;

    virtual GantrelTellanDevice* device() const { return notSupported(__func__); }
    virtual std::uint64_t size() const { return notSupported(__func__); }
    virtual std::uint64_t usedSize() const { return notSupported(__func__); }
    virtual std::uint64_t currentAllocatedSize() const { return notSupported(__func__); }
    virtual std::uint64_t maxAvailableSizeWithAlignment(std::uint64_t alignment) const;
    virtual std::uint64_t setPurgeableState(std::uint64_t state);

    virtual Ref<GantrelTellanBuffer> newBufferWithLength(std::uint64_t length,
                                                         std::uint64_t options);
    virtual Ref<GantrelTellanBuffer> newBufferWithLength(std::uint64_t length,
                                                         std::uint64_t options,
                                                         std::uint64_t offset);
    virtual Ref<GantrelTellanBuffer> newBufferWithDescriptor(TLQBufferDescriptor* descriptor);
    virtual Ref<GantrelTellanBuffer> newBufferWithDescriptor(TLQBufferDescriptor* descriptor,
                                                             std::uint64_t offset);
    virtual Ref<GantrelTellanTexture> newTextureWithDescriptor(TLQTextureDescriptor* descriptor);
    virtual Ref<GantrelTellanTexture> newTextureWithDescriptor(TLQTextureDescriptor* descriptor,
                                                               std::uint64_t offset);
    // Only private heaps have room for them.
    virtual Ref<GantrelTellanAccelerationStructure> newAccelerationStructureWithSize(
        std::uint64_t size, std::uint64_t resourceIndex = 0);
    virtual Ref<GantrelTellanAccelerationStructure> newAccelerationStructureWithSizeOffset(
        std::uint64_t size, std::uint64_t offset, std::uint64_t resourceIndex = 0);
    virtual Ref<GantrelTellanAccelerationStructure> newAccelerationStructureWithDescriptor(
        TLQAccelerationStructureDescriptor* descriptor);
    virtual Ref<GantrelTellanAccelerationStructure> newAccelerationStructureWithDescriptor(
        TLQAccelerationStructureDescriptor* descriptor, std::uint64_t offset);

protected:
    std::uint64_t _type = 0, _options = 0;

private:
    std::string _label;
};

/// A run of memory in which an application places resources: where the heap finds room, or, in a
/// placement heap, where the application says. Pieces of the latter may overlap.
class GantrelTellanHeap : public _TLQHeap {
public:
    bool initWithDevice(GantrelTellanDevice* device, std::uint64_t size, std::uint64_t options,
                        const GantrelResourceArgs& args, TLQHeapDescriptor* descriptor);

    Ref<GantrelHeapBlock> _resource;
    std::uint64_t _size = 0;

    void enumResources(const std::function<void(GantrelTellanResource&)>& visit) override {
        visit(*_resource);
    }

    /// Before a resource is placed. Applications that take a heap for one of the other kind are
    /// told.
    bool requireType(std::uint64_t type) const;
    /// None when it does not fit. Applications may fill a heap until then, so they are told once.
    Ref<GantrelTellanResource> newSubResourceWithLength(std::uint64_t length,
                                                        std::uint64_t alignment,
                                                        std::uint64_t options,
                                                        std::uint64_t& offset);
    /// None outside the heap.
    Ref<GantrelTellanResource> newSubResourceAtOffset(std::uint64_t offset, std::uint64_t length,
                                                      std::uint64_t alignment,
                                                      std::uint64_t options);

    GantrelTellanDevice* device() const override { return _resource->device(); }
    std::uint64_t size() const override { return _size; }
    std::uint64_t usedSize() const override;
    std::uint64_t currentAllocatedSize() const override { return _resource->allocatedSize(); }
    std::uint64_t maxAvailableSizeWithAlignment(std::uint64_t alignment) const override;
    std::uint64_t setPurgeableState(std::uint64_t state) override;
    virtual void emitResourceInfoTraceEvent() {}

private:
    friend class GantrelHeapPiece;

    mutable platform::gpu::SharedRanges _free;  ///< by GPU address
    std::atomic_flag _hasReported;              ///< that something does not fit
};

// ---- Residency sets

/// The number under which the kernel knows a set's members.
struct GantrelResourceGroup {
    Ref<platform::gpu::ResourceGroup> group = platform::make<platform::gpu::ResourceGroup>();
};

/// Work keeps the members that its sets have when it is committed. They may leave right after that,
/// but have to live until the GPU is done.
class GantrelTellanResidencySet : public platform::Object {
public:
    bool initWithDevice(GantrelTellanDevice* device, TLQResidencySetDescriptor* descriptor,
                        const GantrelResourceArgs& args);

    void addAllocation(_TLQAllocation* allocation);
    void removeAllocation(_TLQAllocation* allocation);
    /// Makes what was added and removed since the last commit count.
    void commit();

    GantrelTellanDevice* device() const { return _device; }
    /// For a set that an application holds.
    void keepDevice();
    const std::string& label() const { return _label; }
    GantrelResourceInfo residencyInfo() const;

    GantrelResourceGroup _groupRef;

    /// True when the group was updated; one commit of a set at a time.
    virtual bool _commitAddedAllocations(_TLQAllocation* const* added, std::uint64_t addedCount,
                                         _TLQAllocation* const* removed,
                                         std::uint64_t removedCount);

private:
    using Allocations = std::vector<Ref<_TLQAllocation>>;

    platform::Mutex _commitLock;
    platform::Mutex _lock;  ///< guards the lists, never a call of the driver
    /// What the application wants in the set, what the driver knows of, and where they may differ.
    std::unordered_set<Ref<_TLQAllocation>> _members, _committed;
    Allocations _changed;
    GantrelTellanDevice* _device = nullptr;
    GantrelKeptDevice _keptDevice;
    std::string _label;
};

/// 0 for success.
std::int32_t GantrelResourceGroupUpdateResources(const GantrelResourceGroup& group,
                                                 std::uint64_t addedCount,
                                                 const std::uint32_t* added,
                                                 std::uint64_t removedCount,
                                                 const std::uint64_t* removed);

// ---- Pools of blocks

/// Blocks of equal size for command buffers; one pool for each data-buffer class of a device or of
/// a command allocator.
class GantrelTellanResourcePool : public platform::Object {
public:
    bool initWithDevice(GantrelTellanDevice* device, const GantrelResourceArgs& args,
                        std::uint64_t options);

    GantrelResourceArgs resourceArgs() const;
    /// For the blocks that are made from now on. May come while others take blocks.
    void setResourceArgs(const GantrelResourceArgs& args);

    /// The length of new blocks.
    std::uint64_t blockBytes() const { return _blockBytes.load(std::memory_order_relaxed); }

    /// A zeroed block. When the GPU has no memory left, only the CPU can use it, and it has no
    /// resource identifier.
    Ref<GantrelTellanResource> newBlock();

private:
    GantrelTellanDevice* _device = nullptr;
    std::uint64_t _options = 0;
    mutable platform::Mutex _lock;
    GantrelResourceArgs _args;
    std::atomic<std::uint64_t> _blockBytes{0};
};

// ---- Tensors and function tables

class GantrelTellanTensor : public GantrelTellanResource {
public:
    bool initWithBuffer(GantrelTellanBuffer* buffer);

    virtual TLQTensorExtents dimensions() const { return notSupported(__func__); }
    /// None unless the tensor lies in a buffer of the application.
    virtual TLQTensorExtents strides() const { return notSupported(__func__); }
    virtual std::uint64_t offset() const { return notSupported(__func__); }
    virtual std::uint64_t bufferOffset() const { return notSupported(__func__); }
    virtual std::uint64_t dataType() const { return notSupported(__func__); }
    virtual std::uint64_t usage() const { return notSupported(__func__); }
    virtual GantrelTellanBuffer* buffer() const { return notSupported(__func__); }
    virtual std::uint64_t resourceIndex() const { return notSupported(__func__); }
    virtual std::uint64_t gpuResourceID() const { return notSupported(__func__); }

    virtual void replaceSliceOrigin(const TLQTensorExtents& origin,
                                    const TLQTensorExtents& sliceDimensions, const void* bytes,
                                    const TLQTensorExtents& strides);
    virtual void replaceSlice(const TLQTensorSlice& slice, const void* bytes,
                              const TLQTensorExtents& strides);
    virtual void getBytes(void* bytes, const TLQTensorExtents& strides,
                          const TLQTensorExtents& sliceOrigin,
                          const TLQTensorExtents& sliceDimensions);
    virtual void getBytes(void* bytes, const TLQTensorExtents& strides,
                          const TLQTensorSlice& slice);
};

/// Programs read it as `Zarn::FunctionTableHeader` says (driver/hardware/function_table_layout.h).
class GantrelTellanVisibleFunctionTable : public GantrelTellanBuffer {
public:
    virtual void setFunction(_TLQFunctionHandle* handle, std::uint64_t index);
    virtual void setFunctions(_TLQFunctionHandle* const* handles, TLQRange range);
    virtual void setBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset, std::uint64_t index);
    virtual void setBuffers(GantrelTellanBuffer* const* buffers, const std::uint64_t* offsets,
                            TLQRange range);
    virtual void setVisibleFunctionTable(GantrelTellanVisibleFunctionTable* table,
                                         std::uint64_t bufferIndex);
    virtual void setVisibleFunctionTables(GantrelTellanVisibleFunctionTable* const* tables,
                                          TLQRange bufferRange);
    virtual void setValue(std::uint32_t value, std::uint64_t index);
    virtual void setValue(std::uint32_t value, TLQRange range);
    virtual std::uint64_t bufferAddressAtIndex(std::uint64_t index) const;
    virtual std::uint64_t resourceIndex() const { return notSupported(__func__); }
    virtual std::uint64_t uniqueIdentifier() const { return notSupported(__func__); }
};

/// Emulated: a visible function table that shaders read for both.
class GantrelTellanIntersectionFunctionTable : public GantrelTellanResource {
public:
    bool initWithVisibleFunctionTable(GantrelTellanVisibleFunctionTable* table);
    GantrelTellanVisibleFunctionTable* visibleFunctionTable() const { return _table.get(); }

private:
    Ref<GantrelTellanVisibleFunctionTable> _table;
};

/// What programs find behind a row of them. Encoders have fewer slots than this: a longer row is
/// refused with its range, so nobody reads where it may not go on.
class GantrelTablesBehind {
public:
    GantrelTablesBehind(GantrelTellanIntersectionFunctionTable* const* tables,
                        std::uint64_t count) {
        for (std::size_t i = 0; i < count && i < _tables.size(); ++i) {
            if (tables[i]) _tables[i] = tables[i]->visibleFunctionTable();
        }
    }
    GantrelTellanVisibleFunctionTable* const* data() const { return _tables.data(); }

private:
    std::array<GantrelTellanVisibleFunctionTable*, 128> _tables{};
};

// ---- Fences and events

/// The fences of a device that are in use, by index.
class GantrelFenceIndices final : public platform::Object {
public:
    /// The lowest free one; none when all that a command record can name are in use.
    std::optional<std::uint16_t> take();
    void giveBack(std::uint16_t index);

private:
    platform::Mutex _lock;
    std::vector<bool> _used;
    std::size_t _lowestFree = 0;  ///< no index below it is free
};

/// Orders encoders of one queue.
class GantrelTellanFence : public platform::Object {
public:
    /// The index was taken; it goes back with the fence.
    GantrelTellanFence(GantrelFenceIndices* indices, std::uint16_t index)
        : _indices(indices), _fenceIndex(index) {}

private:
    const Ref<GantrelFenceIndices> _indices;

public:
    const std::uint16_t _fenceIndex;

private:
    ~GantrelTellanFence() override;
};

/// Orders queues, and the host. The three questions for command records have no side effects: they
/// are asked more often than needed.
class GantrelTellanEvent : public platform::Object {
public:
    /// Whoever waits for it may let go of the event meanwhile.
    void signal(std::uint64_t value) { Ref(_event)->signal(value); }
    std::uint64_t signaledValue() const { return _event->value(); }
    bool waitUntilSignaledValue(std::uint64_t value, std::uint64_t timeoutMS);
    /// The same for what the GPU reaches by itself: a handler that waits here keeps its turn, while
    /// `waitUntilSignaledValue` lets those behind it begin.
    bool waitForGPU(std::uint64_t value, std::uint32_t timeoutMS) {
        return _event->wait(value, timeoutMS);
    }
    std::uint32_t eventPort() const { return _event->name(); }

    // Each fills the record and answers the command's code.
    virtual std::uint32_t _encodeGantrelKernelWaitEventCommandArgs(
        struct GantrelKernelCommandSignalOrWaitEventArgs* record, std::uint64_t value,
        std::uint32_t timeout);
    std::uint32_t _encodeGantrelKernelSignalEventCommandArgs(
        GantrelKernelCommandSignalOrWaitEventArgs* record, std::uint64_t value);
    std::uint32_t _encodeGantrelKernelSignalEventAgentCommandArgs(
        GantrelKernelCommandSignalOrWaitEventArgs* record, std::uint64_t value,
        std::uint64_t agentMask);

private:
    const Ref<platform::gpu::Event> _event = platform::make<platform::gpu::Event>();
};

/// Base of the driver's event whose value is decided late.
class _GantrelTellanTLQLateEvalEvent : public GantrelTellanEvent {
public:
    bool initWithDevice(GantrelTellanDevice* device);
    std::uint32_t _eventName = 0;
};
