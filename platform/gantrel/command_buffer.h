/// Command buffers and the command allocator, in both versions of the API: what the driver's
/// classes derive from, and what an application calls. The bytes that they submit live in the
/// command-buffer storage.
///
/// None of these keeps its device alive, since a device has some of its own. What an application
/// gets does: the driver's factories call `keepDevice`.
///
/// **The open-encoder rule.** An encoder that the application has ended may still have its record
/// open. Whoever writes a kernel command of his own calls `commitEncoder` first.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "driver/hardware/kernel_records.h"
#include "platform/gantrel/acceleration_structure.h"
#include "platform/gantrel/blit_encoder.h"
#include "platform/gantrel/command_storage.h"
#include "platform/gantrel/compute_encoder.h"
#include "platform/gantrel/kept_device.h"
#include "platform/gantrel/render_encoder.h"
#include "platform/gantrel/structure_program.h"
#include "platform/gpu/kernel.h"
#include "platform/runtime/mutex.h"
#include "platform/runtime/object.h"
#include "platform/runtime/recycled_memory.h"
#include "platform/runtime/work_queue.h"
#include "platform/tellan/tlq_error.h"
#include "platform/tellan/tlq_types.h"

class GantrelTellan4CommandAllocator;
class GantrelTellan4CommandBuffer;
class GantrelTellanBuffer;
class GantrelTellanCommandBuffer;
class GantrelTellanCommandQueue;
class GantrelTellanDevice;
class GantrelTellanEvent;
class GantrelTellanFence;
class GantrelTellanResidencySet;
class TLQAccelerationStructurePassDescriptor;
class TLQBlitPassDescriptor;
class TLQCommandBufferDescriptor;
class TLQComputePassDescriptor;
class TLQCounterHeap;
class TLQRenderPassDescriptor;
class TLQResourceGroup;
class TLQResourceStatePassDescriptor;

enum TLQCommandBufferStatus : std::uint64_t {
    TLQCommandBufferStatusEncoding,
    TLQCommandBufferStatusCommitted,
    TLQCommandBufferStatusCompleted,
    TLQCommandBufferStatusError,
};

/// What an application learns about an encoder of a command buffer that failed.
class TLQCommandBufferEncoderInfo final : public platform::Object {
public:
    TLQCommandBufferEncoderInfo(std::uint64_t uniqueID, std::string label)
        : _uniqueID(uniqueID), _label(std::move(label)) {}

    std::uint64_t uniqueID() const { return _uniqueID; }
    const std::string& label() const { return _label; }
    /// 1: complete, 3: not begun, 4: failed.
    std::uint64_t errorState() const { return _errorState; }
    void setErrorState(std::uint64_t state) { _errorState = state; }

private:
    const std::uint64_t _uniqueID;
    const std::string _label;
    std::uint64_t _errorState = 0;
};

/// What the command buffers of both versions have in common: the way into the storage, the open
/// encoder, the outcome. Used by one thread at a time until it is committed.
class GantrelTellanCommandBufferBase : public platform::Object, public platform::RecycledMemory {
public:
    /// Ends what the driver keeps of ended encoders, so that no record is open.
    virtual void commitEncoder() {}

    GantrelTellanDevice* device() const { return _device; }
    void keepDevice();
    GantrelTellanCommandBufferStorage* commandBufferStorage() const { return _storage.get(); }
    std::uint64_t globalTraceObjectID() const { return _globalTraceObjectID; }
    std::uint32_t protectionOptions() const { return _protectionOptions; }
    void setProtectionOptions(std::uint32_t options) { _protectionOptions = options; }
    /// Whether render work is encoded but not executed.
    bool skipRender() const { return _skipRender; }
    void setSkipRender(bool skip) { _skipRender = skip; }

    /// Makes the set's resources resident for everything in the command buffer. To call before the
    /// encoders whose programs find compressed textures there and write to them.
    void useResidencySet(GantrelTellanResidencySet* residencySet);
    void useResidencySets(GantrelTellanResidencySet* const* residencySets, std::uint64_t count);

    /// Makes room behind the position in the kernel commands, as in the storage.
    void growKernelCommandBuffer(std::uint64_t bytes);

    void setCurrentCommandEncoder(GantrelTellanCommandEncoder* encoder) {
        _currentCommandEncoder = encoder;
    }

    /// The first error stays.
    void setError(const Ref<TLQError>& error);
    /// For work that is lost: says so, and gives the command buffer its error.
    void fail(const char* method, const char* reason);
    Ref<TLQError> error() const;
    TLQCommandBufferStatus status() const;

    /// The encoder that was made and not ended yet, if any. Not retained.
    GantrelTellanCommandEncoder* _currentCommandEncoder = nullptr;

protected:
    GantrelTellanCommandBufferBase();
    ~GantrelTellanCommandBufferBase() override;

    bool initWithDevice(GantrelTellanDevice* device);
    /// Writes one event command between records.
    void writeEventCommand(std::uint32_t code,
                           const GantrelKernelCommandSignalOrWaitEventArgs& event);
    /// Hands everything over. This object and its storage stay until the GPU is done, which leaves
    /// word of encoders that did not end well.
    void submit(platform::gpu::KernelQueue& queue, const GantrelCommandQueueCommandBufferArgs& args,
                bool isVersion4, const std::vector<Ref<GantrelTellanResidencySet>>& residencySets,
                std::span<std::uint8_t> encoderStatuses = {});
    /// Before anybody can learn that the GPU is done, on the queue's thread.
    virtual void readEncoderStates() {}
    /// Runs on the queue's thread; the status is final.
    virtual void completed() {}
    virtual bool hasCompletedHandlers() const { return false; }
    virtual void encoderEnded(const GantrelTellanCommandEncoder&) {}
    /// One that the application forgot; says so.
    void endOpenEncoder(const char* where);
    /// Whether a new encoder or command can stand behind what was encoded so far; says why not. An
    /// encoder that is open stays as it is.
    bool takesCommands(const char* method, bool samplesPrograms = false) const;
    /// As if nothing was ever encoded.
    void resetOutcome();

    GantrelTellanDevice* _device = nullptr;
    GantrelKeptDevice _keptDevice;
    Ref<GantrelTellanCommandBufferStorage> _storage;
    /// Empty when the GPU is done and nothing of its side holds this object any more.
    const Ref<platform::WorkGroup> _inFlight = platform::make<platform::WorkGroup>();

private:
    friend class GantrelTellanCommandEncoder;
    /// `recording`: the one that was submitted.
    void finish(std::uint64_t recording, const std::vector<std::string>& faults);

    std::uint64_t _globalTraceObjectID = 0, _encodersMade = 0;
    std::uint32_t _protectionOptions = 0;
    bool _skipRender = false;
    mutable platform::Mutex _outcomeLock;  // guards what follows
    std::uint64_t _recording = 0;          ///< another one each time that it begins again
    TLQCommandBufferStatus _status = TLQCommandBufferStatusEncoding;
    Ref<platform::gpu::KernelQueue> _kernelQueue;  ///< that of the last commit
    Ref<TLQError> _error;
};

/// Classic API: made by a queue, committed by itself. Where one encoder writes what another uses,
/// they run in the order in which they were encoded; all others may run in any, also across command
/// buffers. Untracked resources do not count: only fences order what uses them.
class GantrelTellanCommandBuffer : public GantrelTellanCommandBufferBase {
public:
    GantrelTellanCommandBuffer();
    bool initWithQueue(GantrelTellanCommandQueue* queue, bool retainedReferences);
    void configWithCommandBufferDescriptor(TLQCommandBufferDescriptor* descriptor);

    GantrelTellanCommandQueue* commandQueue() const { return _queue.get(); }
    std::uint64_t errorOptions() const { return _errorOptions; }
    void setErrorOptions(std::uint64_t options) { _errorOptions = options; }

    /// Memory in which the kernel reports the state of each encoder; zeroed.
    void allocDebugBuffer();
    void getDebugBufferPointerStart(std::uint8_t*& start, std::uint8_t*& end);
    void growDebugBuffer(std::uint32_t bytes);

    /// A buffer of the runtime whose address all programs of the command buffer get, in
    /// `Zarn::PassConstants`.
    GantrelTellanBuffer* privateData() const { return _privateData.get(); }
    std::uint64_t privateDataOffset() const { return _privateDataOffset; }
    void setPrivateData(GantrelTellanBuffer* buffer, std::uint64_t offset);
    /// Whether this holds a piece of a parallel render pass.
    bool ownedByParallelEncoder() const { return _ownedByParallelEncoder; }
    void setOwnedByParallelEncoder(bool owned) { _ownedByParallelEncoder = owned; }

    virtual void validate();
    virtual void commit();
    virtual void commitWithDeadline(std::uint64_t deadline);
    /// Called while committing; the override writes the deadline.
    virtual void fillCommandBufferArgs(GantrelCommandQueueCommandBufferArgs& args,
                                       GantrelTellanCommandQueue* queue);
    virtual std::uint64_t getSupportedAndEnabledErrorOptions();
    /// Called after completion when the application asked for encoder states.
    virtual void getDriverEncoderInfoData(
        const std::vector<Ref<TLQCommandBufferEncoderInfo>>& infos);

    /// For other queues, what stands behind the wait is committed when the wait is over, so tracked
    /// resources do not order what they commit meanwhile: that takes an event back.
    virtual void encodeWaitForEvent(GantrelTellanEvent* event, std::uint64_t value);
    /// After so many milliseconds, the queue goes on without the event, and without an error.
    virtual void encodeWaitForEvent(GantrelTellanEvent* event, std::uint64_t value,
                                    std::uint32_t timeout);
    virtual void encodeSignalEvent(GantrelTellanEvent* event, std::uint64_t value);
    virtual void encodeSignalEvent(GantrelTellanEvent* event, std::uint64_t value,
                                   std::uint64_t agentMask);

    virtual Ref<GantrelTellanBlitCommandEncoder> blitCommandEncoder() {
        return notSupported(__func__);
    }
    virtual Ref<GantrelTellanBlitCommandEncoder> blitCommandEncoderWithDescriptor(
        TLQBlitPassDescriptor* /*descriptor*/) {
        return notSupported(__func__);
    }
    virtual Ref<GantrelTellanResourceStateCommandEncoder> resourceStateCommandEncoder() {
        return notSupported(__func__);
    }
    virtual Ref<GantrelTellanResourceStateCommandEncoder> resourceStateCommandEncoderWithDescriptor(
        TLQResourceStatePassDescriptor* /*descriptor*/) {
        return notSupported(__func__);
    }
    virtual Ref<GantrelTellanComputeCommandEncoder> computeCommandEncoder() {
        return notSupported(__func__);
    }
    virtual Ref<GantrelTellanComputeCommandEncoder> computeCommandEncoderWithDescriptor(
        TLQComputePassDescriptor* /*descriptor*/) {
        return notSupported(__func__);
    }
    virtual Ref<GantrelTellanComputeCommandEncoder> computeCommandEncoderWithDispatchType(
        std::uint64_t /*type*/) {
        return notSupported(__func__);
    }
    virtual Ref<GantrelTellanComputeCommandEncoder> computeCommandEncoderWithDispatchType(
        std::uint64_t /*type*/, std::uint64_t /*substreamCount*/) {
        return notSupported(__func__);
    }
    virtual Ref<GantrelTellanRenderCommandEncoder> renderCommandEncoderWithDescriptor(
        TLQRenderPassDescriptor* /*descriptor*/) {
        return notSupported(__func__);
    }
    virtual Ref<GantrelTellanParallelRenderCommandEncoder>
    parallelRenderCommandEncoderWithDescriptor(TLQRenderPassDescriptor* /*descriptor*/) {
        return notSupported(__func__);
    }
    virtual Ref<GantrelTellanRenderCommandEncoder> sampledRenderCommandEncoderWithDescriptor(
        TLQRenderPassDescriptor* /*descriptor*/, GantrelTellanBuffer* /*programInfoBuffer*/,
        std::uint64_t /*capacity*/) {
        return notSupported(__func__);
    }
    virtual Ref<GantrelTellanComputeCommandEncoder> sampledComputeCommandEncoderWithDescriptor(
        TLQComputePassDescriptor* /*descriptor*/, GantrelTellanBuffer* /*programInfoBuffer*/,
        std::uint64_t /*capacity*/) {
        return notSupported(__func__);
    }
    virtual Ref<GantrelTellanComputeCommandEncoder> sampledComputeCommandEncoderWithDispatchType(
        std::uint64_t /*type*/, GantrelTellanBuffer* /*programInfoBuffer*/,
        std::uint64_t /*capacity*/) {
        return notSupported(__func__);
    }
    virtual Ref<GantrelTellanComputeCommandEncoder>
    sampledComputeCommandEncoderWithProgramInfoBuffer(GantrelTellanBuffer* /*programInfoBuffer*/,
                                                      std::uint64_t /*capacity*/) {
        return notSupported(__func__);
    }
    virtual Ref<GantrelTellanDebugCommandEncoder> debugCommandEncoder() {
        return notSupported(__func__);
    }
    virtual Ref<_TLQAccelerationStructureCommandEncoder> accelerationStructureCommandEncoder();
    virtual Ref<_TLQAccelerationStructureCommandEncoder>
    accelerationStructureCommandEncoderWithDescriptor(
        TLQAccelerationStructurePassDescriptor* descriptor);

    virtual void setResourceGroups(TLQResourceGroup* const* /*groups*/, std::uint64_t /*count*/) {
        notSupported(__func__);
    }
    virtual void dropResourceGroups(TLQResourceGroup* const* /*groups*/, std::uint64_t /*count*/) {
        notSupported(__func__);
    }
    virtual void encodeCacheHintTag(std::uint64_t /*tag*/, TLQResourceGroup* const* /*groups*/,
                                    std::uint64_t /*count*/) {
        notSupported(__func__);
    }
    virtual void encodeCacheHintFinalize(std::uint64_t /*tag*/, TLQResourceGroup* const* /*groups*/,
                                         std::uint64_t /*count*/) {
        notSupported(__func__);
    }
    virtual void encodeDashboardTagForResourceGroup(TLQResourceGroup* /*group*/) {
        notSupported(__func__);
    }
    virtual void encodeDashboardFinalizeForResourceGroup(TLQResourceGroup* /*group*/,
                                                         std::uint64_t /*dashboard*/,
                                                         std::uint64_t /*value*/,
                                                         std::uint64_t /*index*/) {
        notSupported(__func__);
    }
    virtual void encodeDashboardFinalizeForResourceGroup(TLQResourceGroup* /*group*/,
                                                         std::uint64_t /*dashboard*/,
                                                         const std::uint64_t* /*values*/,
                                                         const std::uint64_t* /*indices*/,
                                                         std::uint64_t /*count*/) {
        notSupported(__func__);
    }

    /// What the application may ask after an error, when it set the option for it.
    const std::vector<Ref<TLQCommandBufferEncoderInfo>>& encoderInfos() const {
        return _encoderInfos;
    }
    /// In the order of their addition, on the queue's thread. Before `commit` only.
    void addCompletedHandler(std::function<void(GantrelTellanCommandBuffer*)> handler);
    /// Returns after the handlers ran.
    void waitUntilCompleted();

    /// Held for the driver, which fills and clears it.
    Ref<platform::Object> _deadlineProfile;

protected:
    ~GantrelTellanCommandBuffer() override;
    void readEncoderStates() override;
    void completed() override;
    bool hasCompletedHandlers() const override { return !_completedHandlers.empty(); }
    void encoderEnded(const GantrelTellanCommandEncoder& encoder) override;

private:
    /// False when the command must not stand here; the command buffer has an error then.
    bool prepareEventCommand(const char* method, GantrelTellanEvent* event);

    Ref<GantrelTellanCommandQueue> _queue;
    std::uint64_t _errorOptions = 0;
    std::vector<std::uint8_t> _debugBuffer;
    Ref<GantrelTellanBuffer> _privateData;
    std::uint64_t _privateDataOffset = 0;
    bool _ownedByParallelEncoder = false;
    std::vector<std::function<void(GantrelTellanCommandBuffer*)>> _completedHandlers;
    std::vector<Ref<TLQCommandBufferEncoderInfo>> _encoderInfos;
};

/// Version 4: made by the device, begun on an allocator, ended, and committed by a queue. It keeps
/// nothing alive that its commands use: that is up to the application until the GPU is done. A pass
/// that goes on from one command buffer to the next runs in the first of them. Those of the others
/// that hold no other work are then as if they were new: their `status()` stays that of one which
/// is encoding, and only `error()` tells what became of them. One without such passes may be
/// committed again.
class GantrelTellan4CommandBuffer : public GantrelTellanCommandBufferBase {
public:
    GantrelTellan4CommandBuffer();
    bool initWithDevice(GantrelTellanDevice* device);

    GantrelTellan4CommandAllocator* allocator() const { return _allocator.get(); }
    /// Empties it, so that it can begin again.
    void resetCommandBuffer();

    virtual void beginCommandBufferWithAllocator(GantrelTellan4CommandAllocator* allocator);
    virtual void beginCommandBufferWithAllocator(GantrelTellan4CommandAllocator* allocator,
                                                 platform::Object* options);
    virtual void endCommandBuffer();
    virtual void endCommandBufferInternal();
    virtual void fillCommandBufferArgs(GantrelCommandQueueCommandBufferArgs& args);

    virtual Ref<GantrelTellan4RenderCommandEncoder> renderCommandEncoderWithDescriptor(
        TLQRenderPassDescriptor* /*descriptor*/) {
        return notSupported(__func__);
    }
    virtual Ref<GantrelTellan4RenderCommandEncoder> renderCommandEncoderWithDescriptor(
        TLQRenderPassDescriptor* /*descriptor*/, std::uint64_t /*options*/) {
        return notSupported(__func__);
    }
    virtual Ref<GantrelTellan4ComputeCommandEncoder> computeCommandEncoder() {
        return notSupported(__func__);
    }
    virtual Ref<GantrelTellan4MachineLearningCommandEncoder> machineLearningCommandEncoder() {
        return notSupported(__func__);
    }
    virtual Ref<GantrelTellan4RenderCommandEncoder> sampledRenderCommandEncoderWithDescriptor(
        TLQRenderPassDescriptor* /*descriptor*/) {
        return notSupported(__func__);
    }
    virtual Ref<GantrelTellan4RenderCommandEncoder> sampledRenderCommandEncoderWithDescriptor(
        TLQRenderPassDescriptor* /*descriptor*/, GantrelTellanBuffer* /*programInfoBuffer*/,
        std::uint64_t /*capacity*/) {
        return notSupported(__func__);
    }
    virtual Ref<GantrelTellan4ComputeCommandEncoder> sampledComputeCommandEncoder() {
        return notSupported(__func__);
    }
    virtual Ref<GantrelTellan4ComputeCommandEncoder> sampledComputeCommandEncoder(
        GantrelTellanBuffer* /*programInfoBuffer*/, std::uint64_t /*capacity*/) {
        return notSupported(__func__);
    }

    virtual void resolveCounterHeap(TLQCounterHeap* /*heap*/, TLQRange /*range*/,
                                    GantrelTellanBuffer* /*buffer*/, std::uint64_t /*offset*/,
                                    GantrelTellanFence* /*waitFence*/,
                                    GantrelTellanFence* /*updateFence*/) {
        notSupported(__func__);
    }
    virtual void resolveCounterHeap(TLQCounterHeap* /*heap*/, TLQRange /*range*/,
                                    TLQ4BufferRange /*bufferRange*/,
                                    GantrelTellanFence* /*waitFence*/,
                                    GantrelTellanFence* /*updateFence*/) {
        notSupported(__func__);
    }
    /// When all work before it is over. Later work does not wait for it.
    virtual void writeTimestampIntoHeap(TLQCounterHeap* /*heap*/, std::uint64_t /*index*/) {
        notSupported(__func__);
    }

protected:
    ~GantrelTellan4CommandBuffer() override;

private:
    friend class GantrelTellan4CommandQueue;

    Ref<GantrelTellan4CommandAllocator> _allocator;
};

/// Version 4: owns the memory of the command buffers that began on it. Several threads may encode
/// at once, each into a command buffer of its own.
class GantrelTellan4CommandAllocator : public platform::Object {
public:
    GantrelTellan4CommandAllocator();
    bool initWithDevice(GantrelTellanDevice* device);
    bool initWithDevice(GantrelTellanDevice* device, platform::Object* descriptor);
    /// Takes its blocks from the device's own pools.
    bool initWithDeviceAndAliasToDevicePools(GantrelTellanDevice* device);
    /// One pool for each data-buffer pool number; retained.
    void setHwResourcePool(GantrelTellanResourcePool* const* pools, std::uint64_t count);

    GantrelTellanDevice* device() const { return _device; }
    void keepDevice();

    /// Keeps the memory of everything that began here for the next command buffers. One that the
    /// GPU still works on is reported and goes on using its memory.
    virtual void reset();
    /// With what is kept for the next command buffers.
    virtual std::uint64_t allocatedSize();
    Ref<GantrelTellanCommandBufferStorage> newStorage();
    /// Its command buffers take their memory from there, and leave it there.
    void setShelf(GantrelStorageShelf& shelf) { _shelf = &shelf; }
    GantrelStructureProgram structureProgram;

protected:
    ~GantrelTellan4CommandAllocator() override;

private:
    GantrelTellanDevice* _device = nullptr;
    GantrelKeptDevice _keptDevice;
    std::vector<Ref<GantrelTellanResourcePool>> _pools;
    platform::Mutex _lock;  // guards the storages
    std::vector<Ref<GantrelTellanCommandBufferStorage>> _storages;
    Ref<GantrelStorageShelf> _shelf = platform::make<GantrelStorageShelf>();
};
