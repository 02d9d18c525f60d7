/// The device as host and framework see it. The driver's device derives from it, answers the
/// queries and overrides the factories that it has; the others report "not supported" and answer
/// none.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/indirect.h"
#include "platform/gantrel/pipeline_state.h"
#include "platform/gantrel/resource.h"
#include "platform/gantrel/texture.h"
#include "platform/tellan/tlq_architecture.h"
#include "platform/tellan/tlq_descriptors.h"
#include "platform/tellan/tlq_function.h"
#include "platform/tellan/tlq_reflection.h"
#include "platform/tellan/tlq_states.h"

// Names are enough here, because the device only passes these types by pointer or as `Ref` in
// declarations. Code that calls such a method and keeps or drops the answer needs the full type,
// so it includes that type's own header as well.
class TLQ4ArgumentTableDescriptor;
class TLQ4CompilerDescriptor;
class TLQCompiler;
class TLQComputePipelineDescriptor;
class TLQMeshRenderPipelineDescriptor;
class TLQRenderPipelineDescriptor;
class TLQTileRenderPipelineDescriptor;
class _TLQ4Archive;
class _TLQ4ArgumentTable;
class _TLQ4BinaryFunction;
class _TLQ4Compiler;
class _TLQRasterizationRateMap;

using TLQComputePipelineHandler =
    std::function<void(Ref<_TLQComputePipelineState> pipeline, Ref<TLQError> error)>;
using TLQReflectedComputePipelineHandler =
    std::function<void(Ref<_TLQComputePipelineState> pipeline,
                       Ref<TLQComputePipelineReflection> reflection, Ref<TLQError> error)>;
using TLQRenderPipelineHandler =
    std::function<void(Ref<_TLQRenderPipelineState> pipeline, Ref<TLQError> error)>;
using TLQReflectedRenderPipelineHandler =
    std::function<void(Ref<_TLQRenderPipelineState> pipeline,
                       Ref<TLQRenderPipelineReflection> reflection, Ref<TLQError> error)>;

/// The kernel's side of a device; outlives it where somebody still has a call in flight.
class GantrelDeviceRef final : public platform::Object {
public:
    explicit GantrelDeviceRef(std::uint32_t connection) : connection(connection) {}
    // Const from construction on, so threads that still hold a reference can read it without a
    // lock, even when the device itself has already gone.
    const std::uint32_t connection;
};
/// 0 for none.
std::uint32_t GantrelDeviceGetConnect(const GantrelDeviceRef* deviceRef);

/// The device's number and the two trace bytes of a resource, as its signposts carry them.
std::uint64_t GantrelPackedTraceInfo(const GantrelResourceRecord& record);

/// Tells the annotations of all living resources once more, for a trace that started late.
class GantrelMemoryInfo final : public platform::Object {
public:
    explicit GantrelMemoryInfo(GantrelTellanDevice* device) : _device(device) {}
    void getAnnotationListAndEmitResourceInfo();

private:
    // A plain back pointer. The device holds this object by `Ref`, so a counted pointer back would
    // make a cycle and neither would be freed. Whoever keeps the object must therefore not use it
    // longer than the device lives.
    GantrelTellanDevice* _device;
};

// Nothing here is pure virtual, so a driver may leave out what it lacks. A method that isn't
// virtual works the same for all drivers. Many names are overloaded: a driver that overrides one
// form hides the others for calls through its own type, unless it repeats them with a `using`
// declaration. Calls through a pointer to this class still find them all.
class GantrelTellanDevice : public platform::Object {
public:
    // Takes no port and can't report failure; that is left to `initWithAcceleratorPort`, which
    // answers false. Virtual calls made from here would reach the answers of this class and not
    // the driver's. `_threadShares` is const, so its array can only be made in the initializer
    // list, where `ThreadShare` has to be a complete type.
    GantrelTellanDevice();

    /// Port 0 is refused.
    bool initWithAcceleratorPort(std::uint32_t port, std::uint16_t options);

    // Borrowed. A call that may still run after the device is released has to take a `Ref` of its
    // own.
    GantrelDeviceRef* deviceRef() const { return _deviceRef.get(); }
    virtual std::string name() const { return "GPU"; }
    virtual std::string vendorName() const { return "Host"; }
    virtual std::string familyName() const { return "None"; }

    std::uint64_t globalTraceObjectID() const { return _globalTraceObjectID; }
    std::uint64_t registryID() const { return _registryID; }
    /// For everything that traces name, in this process.
    std::uint64_t nextTraceObjectID();
    GantrelMemoryInfo* memoryInfo() const { return _memoryInfo.get(); }

    /// Retained; entries may be null.
    void setHwResourcePool(GantrelTellanResourcePool* const* pools, std::uint64_t count);
    // The array behind `_poolPointers`, indexed from 0. Its length isn't told, so the caller has
    // to know the count that was given to `setHwResourcePool`, and has to test each entry for
    // null. Don't keep the pointer across another `setHwResourcePool`: changing the vector can
    // move or shorten the array.
    GantrelTellanResourcePool* const* hwResourcePools() const { return _poolPointers.data(); }
    /// Keeps what the calling thread's command buffers leave for its next ones.
    GantrelStorageShelf* storageShelfOfThread() const;

    // A piece of a primary buffer, or none. `bufferOffset` answers where in it; with a parent it
    // says where, and the piece must be free there. Any thread.
    Ref<GantrelTellanBuffer> allocBufferSubDataWithLength(
        std::uint64_t length, std::uint64_t options, std::uint64_t alignment,
        std::uint16_t& heapIndex, std::uint16_t& bufferIndex, std::uint64_t& bufferOffset);
    // In the form without a parent `bufferOffset` is purely an answer, and its value on entry
    // doesn't matter. Here, with a parent, it is also read, so set it before the call. The parent
    // arguments have no defaults, so which form is meant is visible at the call.
    Ref<GantrelTellanBuffer> allocBufferSubDataWithLength(
        std::uint64_t length, std::uint64_t options, std::uint64_t alignment,
        std::uint16_t& heapIndex, std::uint16_t& bufferIndex, std::uint64_t& bufferOffset,
        std::uint64_t parentAddress, std::uint64_t parentLength);

    // Takes the code of a page size and not a number of bytes; the bytes are the answer.
    std::uint64_t sparseTileSizeInBytesForSparsePageSize(std::uint64_t code) const;

    virtual void _purgeDevice();
    // Does nothing, so callers may ask any device to shrink without first finding out whether it
    // has heaps.
    virtual void shrinkHeaps() {}
    // The counter is atomic, so queues may come and go on several threads at once. An override has
    // to call this one too, or the count stays behind.
    virtual void _incrementCommandQueueCount() { ++_commandQueueCount; }
    // Has to match one earlier increment. The counter is signed, so one decrement too many shows
    // as -1 and not as a huge number.
    virtual void _decrementCommandQueueCount() { --_commandQueueCount; }

    // A plain public integer, not an atomic. Set it before other threads can see the device, or
    // order the write and the reads by other means.
    std::uint64_t _segmentByteThreshold = 0;

    // ---- Capabilities

#define QUERY(type, name) \
    virtual type name() const { return {}; }
#include "platform/gantrel/device_queries.def"
#undef QUERY
    // The list above makes only getters without arguments, and `return {}` lets them answer false,
    // 0 or an empty value until a driver overrides them. Queries that take an argument don't fit
    // that macro, so they are written out, with the same cautious answer: false for whatever value
    // is asked.
    virtual bool supportsPrimitiveType(std::uint64_t /*type*/) const { return false; }
    virtual bool supportsVertexAmplificationCount(std::uint64_t /*count*/) const { return false; }
    virtual bool supportsSampleCount(std::uint64_t /*count*/) const { return false; }
    virtual bool supportsTextureWriteRoundingMode(std::uint64_t /*mode*/) const { return false; }

    // From here on the defaults promise something. A driver that stays silent claims function
    // pointers, memory order atomics and the limits given below, so one that has less must
    // override them, whereas for the queries above silence means no.
    virtual std::uint64_t argumentBuffersSupport() const { return 1; }
    virtual bool supportsFunctionPointers() const { return true; }
    virtual std::uint64_t maxInterpolatedComponents() const { return 128; }
    virtual bool supportsMemoryOrderAtomics() const { return true; }
    virtual std::uint64_t maxAccelerationStructureTraversalDepth() const { return 16; }
    virtual std::uint64_t maxTotalComputeThreadsPerThreadgroup() const { return 1024; }
    // The format isn't looked at: 256 is the answer for each of them. An offset of 300 would have
    // to move up to 512, the next multiple. A driver that can do with less for some formats
    // overrides this.
    virtual std::uint64_t minimumLinearTextureAlignmentForPixelFormat(std::uint64_t) const {
        return 256;
    }

    // Switches of the runtime. The driver reads those of encoder coalescing.
    std::atomic<bool> tellanAssertionsEnabled{false};
    // Atomic, so they can be switched while other threads read them. Each is a variable of its
    // own, though: a thread that reads between two writes sees the first change without the
    // second.
    std::atomic<bool> disableComputeEncoderCoalescing{false};
    std::atomic<bool> disableBlitEncoderCoalescing{false};
    std::atomic<bool> disableEncoderCoalescing{false};
    // Belongs together with the setter below, which ignores its argument. Unless a driver
    // overrides both, setting true and asking again still gives false. Overriding only one of them
    // would leave a switch that can't be read back or can't be set.
    virtual bool shaderDebugInfoCaching() const { return false; }
    virtual void setShaderDebugInfoCaching(bool /*caching*/) {}

    // ---- Events, fences, residency

    Ref<GantrelTellanEvent> newEvent();
    Ref<GantrelTellanEvent> newSharedEvent();
    virtual Ref<_GantrelTellanTLQLateEvalEvent> newLateEvalEvent();
    Ref<GantrelTellanFence> newFence();
    // `error` may be null here and wherever it has that default, so an implementation must test
    // the pointer before it writes through it. This method isn't virtual; what a driver can change
    // is the class of the set, through `allocResidencySet`.
    Ref<GantrelTellanResidencySet> newResidencySetWithDescriptor(
        TLQResidencySetDescriptor* descriptor, Ref<TLQError>* error = nullptr);
    /// An empty set of the driver's class.
    virtual Ref<GantrelTellanResidencySet> allocResidencySet();

    // ---- Libraries. There is nothing to read or compile them with on this host: they are
    // described, see `TLQLibrary::describe`.

    virtual Ref<TLQLibrary> newDefaultLibrary();
    virtual Ref<TLQLibrary> newLibraryWithData(const Ref<platform::Data>& data,
                                               Ref<TLQError>* error = nullptr);
    virtual Ref<TLQLibrary> newLibraryWithFile(const std::string& path,
                                               Ref<TLQError>* error = nullptr);
    // A literal `nullptr` as the third argument selects this form and not the one with a handler,
    // because a conversion to a plain pointer ranks before one to `std::function`. The same holds
    // for the pipeline methods further down.
    virtual Ref<TLQLibrary> newLibraryWithSource(const std::string& source,
                                                 platform::Object* options,
                                                 Ref<TLQError>* error = nullptr);
    // The handler is taken by value, so it can be kept beyond the call. Let it capture by `Ref` or
    // by copy what it needs, and not the caller's locals by reference. An empty `std::function`
    // throws `std::bad_function_call` when it is called.
    virtual void newLibraryWithSource(
        const std::string& source, platform::Object* options,
        std::function<void(Ref<TLQLibrary> library, Ref<TLQError> error)> handler);
    /// A library with one function for each graph.
    Ref<TLQLibrary> newLibraryWithStitchedDescriptor(TLQStitchedLibraryDescriptor* descriptor,
                                                     _TLQBinaryArchive* destinationBinaryArchive,
                                                     Ref<TLQError>* error = nullptr);

    /// The dynamic libraries that the function is linked to, in order. A described function names
    /// none, so they are those that the application wants to insert.
    std::vector<Ref<_TLQDynamicLibrary>> loadDynamicLibrariesForFunction(
        _TLQFunction* function, const std::vector<Ref<_TLQDynamicLibrary>>& insertLibraries,
        Ref<TLQError>* error = nullptr);
    // This check and the next two match the three things that a dynamic library can be made from:
    // a descriptor, a library and a URL. They aren't virtual, so a driver can't loosen or tighten
    // them.
    bool validateDynamicLibraryDescriptor(TLQDynamicLibraryDescriptor* descriptor,
                                          Ref<TLQError>* error = nullptr);
    bool validateDynamicLibrary(TLQLibrary* library, Ref<TLQError>* error = nullptr);
    bool validateDynamicLibraryURL(const std::string& url, Ref<TLQError>* error = nullptr);

    // ---- Factories of the driver. Where a method has short forms, the long one says what the rest
    // stands for.

    virtual Ref<GantrelTellanBuffer> newBufferWithLength(std::uint64_t length,
                                                         std::uint64_t options);
    virtual Ref<GantrelTellanBuffer> newBufferWithLength(std::uint64_t length,
                                                         std::uint64_t options,
                                                         std::uint64_t placementSparsePageSize);
    // There is no deallocator, unlike in the form that doesn't copy, so the memory at `bytes`
    // stays the caller's to free.
    virtual Ref<GantrelTellanBuffer> newBufferWithBytes(const void* bytes, std::uint64_t length,
                                                        std::uint64_t options);
    /// The pointer needs no alignment. Several buffers may show the same memory. Nobody knows that
    /// they do: what one writes and another reads is ordered by fences and events only.
    virtual Ref<GantrelTellanBuffer> newBufferWithBytesNoCopy(void* pointer, std::uint64_t length,
                                                              std::uint64_t options,
                                                              GantrelDeallocator deallocator);
    virtual Ref<GantrelTellanBuffer> newBufferWithPanesh(Panesh* panesh);
    virtual Ref<GantrelTellanBuffer> newBufferWithDescriptor(TLQBufferDescriptor* descriptor);

    virtual Ref<GantrelTellanTexture> newTextureWithDescriptor(TLQTextureDescriptor* descriptor);
    virtual Ref<GantrelTellanTexture> newTextureWithDescriptor(TLQTextureDescriptor* descriptor,
                                                               Panesh* panesh, std::uint64_t plane);
    virtual Ref<GantrelTellanTexture> newTextureWithDescriptor(TLQTextureDescriptor* descriptor,
                                                               Panesh* panesh, std::uint64_t plane,
                                                               std::uint64_t slice);
    /// Only where `supportsBufferlessClientStorageTexture` says so.
    virtual Ref<GantrelTellanTexture> newTextureWithBytesNoCopy(void* pointer, std::uint64_t length,
                                                                TLQTextureDescriptor* descriptor,
                                                                GantrelDeallocator deallocator);
    // The layout can be asked for before a texture exists, so the caller has to say where the
    // memory will come from. Pass what will really be done, since the answer may differ between
    // the two cases.
    virtual Ref<GantrelTellanTextureLayout> newTextureLayoutWithDescriptor(
        TLQTextureDescriptor* descriptor, bool isHeapOrBufferBacked);
    virtual platform::Dictionary copyPaneshSharedTextureProperties(
        TLQTextureDescriptor* descriptor);

    virtual Ref<_TLQHeap> newHeapWithDescriptor(TLQHeapDescriptor* descriptor);
    // For planning a heap before it is made. Round each start up to the alignment and then add the
    // size: with size 300 and alignment 256, two buffers lie at 0 and 512, so they need 812 bytes
    // and not 600.
    virtual TLQSizeAndAlign heapBufferSizeAndAlignWithLength(std::uint64_t length,
                                                             std::uint64_t options);
    virtual TLQSizeAndAlign heapTextureSizeAndAlignWithDescriptor(TLQTextureDescriptor* descriptor);
    // The code of the page size comes first here but last in `sparseTileSizeWithTextureType`. All
    // four arguments are 64-bit integers, so the compiler doesn't notice when they are passed in
    // the other method's order.
    virtual TLQSize tileSizeWithSparsePageSize(std::uint64_t code, std::uint64_t textureType,
                                               std::uint64_t pixelFormat,
                                               std::uint64_t sampleCount);
    // The only form without a code for the page size, so the callee has to choose the size. A
    // caller that works with a certain page size should use one of the forms that take the code.
    virtual TLQSize sparseTileSizeWithTextureType(std::uint64_t textureType,
                                                  std::uint64_t pixelFormat,
                                                  std::uint64_t sampleCount);
    virtual TLQSize sparseTileSizeWithTextureType(std::uint64_t textureType,
                                                  std::uint64_t pixelFormat,
                                                  std::uint64_t sampleCount, std::uint64_t code);
    // Not const, while `minimumLinearTextureAlignmentForPixelFormat` is. An override has to repeat
    // this exactly: one that differs in const is merely another method, and calls through the base
    // keep getting the base's answer. Writing `override` makes the compiler report it.
    virtual std::uint64_t minimumTextureBufferAlignmentForPixelFormat(std::uint64_t pixelFormat);

    virtual Ref<_TLQSamplerState> newSamplerStateWithDescriptor(TLQSamplerDescriptor* descriptor);
    virtual Ref<_TLQDepthStencilState> newDepthStencilStateWithDescriptor(
        TLQDepthStencilDescriptor* descriptor);
    virtual Ref<_TLQTextureViewPool> newTextureViewPoolWithDescriptor(
        TLQTextureViewPoolDescriptor* descriptor, Ref<TLQError>* error = nullptr);
    // Has no error parameter, as is true of many factories here, so an empty `Ref` is the only
    // sign of failure and callers must test for it.
    virtual Ref<_TLQRasterizationRateMap> newRasterizationRateMapWithDescriptor(
        TLQRasterizationRateMapDescriptor* descriptor);

    virtual Ref<GantrelTellanTensor> newTensorWithDescriptor(TLQTensorDescriptor* descriptor,
                                                             Ref<TLQError>* error = nullptr);
    // Puts a tensor over memory that a buffer already has. The strides come from the caller
    // because the layout of that memory is the caller's choice: with strides 1 and 8, element (2,
    // 1) lies 2 * 1 + 1 * 8 = 10 steps after the start. The form above takes no strides beside its
    // descriptor.
    virtual Ref<GantrelTellanTensor> newTensorWithBuffer(GantrelTellanBuffer* buffer,
                                                         TLQTensorDescriptor* descriptor,
                                                         std::uint64_t offset,
                                                         const TLQTensorExtents& strides,
                                                         Ref<TLQError>* error = nullptr);
    virtual TLQSizeAndAlign tensorSizeAndAlignWithDescriptor(TLQTensorDescriptor* descriptor);
    virtual Ref<GantrelTellanTensor> tlqTensorFromGpuResourceID(std::uint64_t identifier);

    // Acceleration structures, see `acceleration_structure.h`. Sizes, and the serialized form of
    // those that are traversed in software, are the framework's.

    virtual TLQAccelerationStructureSizes accelerationStructureSizesWithDescriptor(
        TLQAccelerationStructureDescriptor* descriptor);
    virtual TLQSizeAndAlign heapAccelerationStructureSizeAndAlignWithSize(std::uint64_t size);
    virtual TLQSizeAndAlign heapAccelerationStructureSizeAndAlignWithDescriptor(
        TLQAccelerationStructureDescriptor* descriptor);
    // The default of `resourceIndex` is taken from the static type at the call, not from the
    // override that runs. An override that declared another default would behave differently
    // through a driver pointer than through a pointer to this class, so keep them equal. This goes
    // for all virtual methods with defaults.
    virtual Ref<GantrelTellanAccelerationStructure> newAccelerationStructureWithSize(
        std::uint64_t size, std::uint64_t resourceIndex = 0);
    virtual Ref<GantrelTellanAccelerationStructure> newAccelerationStructureWithSizeDescriptor(
        std::uint64_t size, TLQAccelerationStructureDescriptor* descriptor);
    virtual Ref<GantrelTellanAccelerationStructure> newAccelerationStructureWithBuffer(
        GantrelTellanBuffer* buffer, std::uint64_t offset, std::uint64_t resourceIndex = 0);
    /// `identifier`: the first 64 bits of a serialized structure.
    virtual bool isCompatibleWithAccelerationStructure(std::uint64_t identifier);
    virtual std::uint64_t latestSupportedGenericBVHVersion() const { return 261; }
    /// None, or false, for bytes that are damaged or of another format.
    virtual Ref<GantrelTellanAccelerationStructure>
    deserializePrimitiveAccelerationStructureFromBytes(
        std::span<const std::uint8_t> bytes, TLQAccelerationStructureDescriptor* descriptor);
    // An instance structure refers to primitive structures, and those are handed in separately
    // from the bytes. They must therefore exist first: deserialize the primitive ones, then the
    // instance structure that uses them.
    virtual Ref<GantrelTellanAccelerationStructure>
    deserializeInstanceAccelerationStructureFromBytes(
        std::span<const std::uint8_t> bytes,
        GantrelInstancedStructures primitiveAccelerationStructures,
        TLQAccelerationStructureDescriptor* descriptor);
    // Fills a structure that the caller has already made, and so answers only whether it worked.
    // The span doesn't own its bytes; they have to stay valid and unchanged during the call.
    virtual bool deserializePrimitiveAccelerationStructure(
        GantrelTellanAccelerationStructure* structure, std::span<const std::uint8_t> bytes,
        TLQAccelerationStructureDescriptor* descriptor);
    virtual bool deserializeInstanceAccelerationStructure(
        GantrelTellanAccelerationStructure* structure, std::span<const std::uint8_t> bytes,
        GantrelInstancedStructures primitiveAccelerationStructures,
        TLQAccelerationStructureDescriptor* descriptor);

    /// None when functions have handles in pipelines only.
    virtual Ref<_TLQFunctionHandle> functionHandleWithFunction(_TLQFunction* function,
                                                               std::uint64_t resourceIndex = 0);
    Ref<_TLQFunctionHandle> functionHandleWithBinaryFunction(_TLQ4BinaryFunction* function);
    /// None: pipelines make the tables of their functions.
    Ref<GantrelTellanVisibleFunctionTable> newVisibleFunctionTableWithDescriptor(
        TLQVisibleFunctionTableDescriptor* descriptor);
    virtual std::uint64_t resourcePatchingTypeForResourceType(std::uint64_t type);
    // `indices` is borrowed and must point to at least `indexCount` entries.
    virtual void reserveResourceIndicesForResourceType(std::uint64_t type,
                                                       const std::uint64_t* indices,
                                                       std::uint64_t indexCount);

    virtual Ref<GantrelTellanCommandQueue> newCommandQueue();
    // The same type of descriptor also serves `newTLQ4CommandQueueWithDescriptor`, but the queue
    // is of another class. The method that is called decides which one you get, not the
    // descriptor.
    virtual Ref<GantrelTellanCommandQueue> newCommandQueueWithDescriptor(
        TLQCommandQueueDescriptor* descriptor);
    /// Queues that load files into resources. This host has no such service: none, and the error
    /// says so.
    virtual Ref<platform::Object> newIOCommandQueueWithDescriptor(platform::Object* descriptor,
                                                                  Ref<TLQError>* error = nullptr);
    virtual Ref<GantrelTellan4CommandQueue> newTLQ4CommandQueue();
    virtual Ref<GantrelTellan4CommandQueue> newTLQ4CommandQueueWithDescriptor(
        TLQCommandQueueDescriptor* descriptor, Ref<TLQError>* error = nullptr);
    // In spite of its plain name this makes a version 4 command buffer. It comes straight from the
    // device and not from a queue, and its allocator is made separately by the methods below.
    virtual Ref<GantrelTellan4CommandBuffer> newCommandBuffer();
    virtual Ref<_TLQ4ArgumentTable> newArgumentTableWithDescriptor(
        TLQ4ArgumentTableDescriptor* descriptor, Ref<TLQError>* error = nullptr);
    virtual Ref<GantrelTellan4CommandAllocator> newCommandAllocator();
    virtual Ref<GantrelTellan4CommandAllocator> newCommandAllocatorWithDescriptor(
        TLQ4CommandAllocatorDescriptor* descriptor, Ref<TLQError>* error = nullptr);
    virtual Ref<GantrelTellan4CommandAllocator> newDevicePoolAliasedCommandAllocator();

    virtual Ref<GantrelTellanIndirectCommandBuffer> newIndirectCommandBufferWithDescriptor(
        TLQIndirectCommandBufferDescriptor* descriptor, std::uint64_t maxCommandCount,
        std::uint64_t options);
    virtual Ref<_TLQIndirectRenderCommandEncoder> newIndirectRenderCommandEncoderWithBuffer(
        GantrelTellanIndirectCommandBuffer* buffer);
    /// None: version 4 has no indirect command buffers of its own.
    Ref<GantrelTellanIndirectCommandBuffer> newIndirectCommandBufferWithDescriptorMaxCount(
        TLQIndirectCommandBufferDescriptor* descriptor, std::uint64_t maxCount,
        std::uint64_t options);
    /// None: dispatches have no encoder but their commands.
    Ref<platform::Object> newIndirectComputeCommandEncoderWithBuffer(
        GantrelTellanIndirectCommandBuffer* buffer);
    // The first of two steps: the layout that this answers is what `newArgumentEncoderWithLayout`
    // takes.
    virtual Ref<_TLQIndirectArgumentBufferLayout> newIndirectArgumentBufferLayoutWithStructType(
        TLQStructType* type);
    virtual Ref<GantrelTellanIndirectArgumentEncoder> newArgumentEncoderWithLayout(
        _TLQIndirectArgumentBufferLayout* layout);

    virtual std::vector<Ref<TLQCounterSetInternal>> counterSets();
    /// `point` 0: where encoders begin and end. There is no other.
    virtual bool supportsCounterSampling(std::uint64_t point);
    virtual platform::Dictionary counterSampleBufferLimits();
    virtual Ref<TLQCounterSampleBuffer> newCounterSampleBufferWithDescriptor(
        TLQCounterSampleBufferDescriptor* descriptor, Ref<TLQError>* error = nullptr);
    virtual Ref<TLQCounterSampleBuffer> newCounterSampleBufferWithLength(
        std::uint64_t length, const std::string& label, Ref<TLQError>* error = nullptr);
    // Timestamps in such a heap are ticks, so a difference has to be divided by
    // `queryTimestampFrequency`. At 24,000,000 ticks a second, 48,000 ticks are 0.002 seconds, or
    // 2,000,000 nanoseconds. Multiplying by 1,000,000,000 before dividing overflows 64 bits once
    // the difference passes about 18.4 billion ticks, at that rate nearly 13 minutes.
    virtual Ref<TLQCounterHeap> newCounterHeapWithDescriptor(TLQCounterHeapDescriptor* descriptor,
                                                             Ref<TLQError>* error = nullptr);
    // Depends on the type of heap, so ask for it with the heap's own type and don't assume a fixed
    // entry size when walking through resolved data.
    virtual std::uint64_t sizeOfCounterHeapEntry(std::uint64_t type);
    /// Of counter heaps, in ticks a second. Counter sample buffers have nanoseconds.
    virtual std::uint64_t queryTimestampFrequency();
    /// Both in nanoseconds.
    virtual void sampleTimestamps(std::uint64_t* cpuTimestamp, std::uint64_t* gpuTimestamp);
    virtual bool mapShaderSampleBufferWithBuffer(GantrelTellanBuffer* buffer,
                                                 std::uint64_t capacity, std::uint64_t size);
    // Names no buffer, and neither does the query below. The mapping is thus a state of the whole
    // device, and parts of a program that use it have to agree on who maps and who unmaps.
    virtual void unmapShaderSampleBuffer();
    virtual bool isShaderSampleBufferMapped();

    // Each kind of pipeline has the same four forms: with or without options and reflection, and
    // each of these answering directly or through a handler. A driver has to override all four of
    // a kind, unless those it leaves alone are to keep the base's answer.
    virtual Ref<_TLQComputePipelineState> newComputePipelineStateWithDescriptor(
        TLQComputePipelineDescriptor* descriptor, Ref<TLQError>* error = nullptr);
    virtual Ref<_TLQComputePipelineState> newComputePipelineStateWithDescriptor(
        TLQComputePipelineDescriptor* descriptor, std::uint64_t options,
        Ref<TLQComputePipelineReflection>* reflection, Ref<TLQError>* error = nullptr);
    virtual void newComputePipelineStateWithDescriptor(TLQComputePipelineDescriptor* descriptor,
                                                       TLQComputePipelineHandler handler);
    virtual void newComputePipelineStateWithDescriptor(TLQComputePipelineDescriptor* descriptor,
                                                       std::uint64_t options,
                                                       TLQReflectedComputePipelineHandler handler);
    virtual Ref<_TLQRenderPipelineState> newRenderPipelineStateWithDescriptor(
        TLQRenderPipelineDescriptor* descriptor, Ref<TLQError>* error = nullptr);
    virtual Ref<_TLQRenderPipelineState> newRenderPipelineStateWithDescriptor(
        TLQRenderPipelineDescriptor* descriptor, std::uint64_t options,
        Ref<TLQRenderPipelineReflection>* reflection, Ref<TLQError>* error = nullptr);
    virtual void newRenderPipelineStateWithDescriptor(TLQRenderPipelineDescriptor* descriptor,
                                                      TLQRenderPipelineHandler handler);
    virtual void newRenderPipelineStateWithDescriptor(TLQRenderPipelineDescriptor* descriptor,
                                                      std::uint64_t options,
                                                      TLQReflectedRenderPipelineHandler handler);
    // Mesh and tile pipelines have names of their own, so overriding the forms for render
    // descriptors neither hides nor replaces these. The result is the same class in all three
    // cases, and the handler types are shared too.
    virtual Ref<_TLQRenderPipelineState> newRenderPipelineStateWithMeshDescriptor(
        TLQMeshRenderPipelineDescriptor* descriptor, Ref<TLQError>* error = nullptr);
    virtual Ref<_TLQRenderPipelineState> newRenderPipelineStateWithMeshDescriptor(
        TLQMeshRenderPipelineDescriptor* descriptor, std::uint64_t options,
        Ref<TLQRenderPipelineReflection>* reflection, Ref<TLQError>* error = nullptr);
    virtual void newRenderPipelineStateWithMeshDescriptor(
        TLQMeshRenderPipelineDescriptor* descriptor, TLQRenderPipelineHandler handler);
    virtual void newRenderPipelineStateWithMeshDescriptor(
        TLQMeshRenderPipelineDescriptor* descriptor, std::uint64_t options,
        TLQReflectedRenderPipelineHandler handler);
    virtual Ref<_TLQRenderPipelineState> newRenderPipelineStateWithTileDescriptor(
        TLQTileRenderPipelineDescriptor* descriptor, Ref<TLQError>* error = nullptr);
    virtual Ref<_TLQRenderPipelineState> newRenderPipelineStateWithTileDescriptor(
        TLQTileRenderPipelineDescriptor* descriptor, std::uint64_t options,
        Ref<TLQRenderPipelineReflection>* reflection, Ref<TLQError>* error = nullptr);
    virtual void newRenderPipelineStateWithTileDescriptor(
        TLQTileRenderPipelineDescriptor* descriptor, TLQRenderPipelineHandler handler);
    virtual void newRenderPipelineStateWithTileDescriptor(
        TLQTileRenderPipelineDescriptor* descriptor, std::uint64_t options,
        TLQReflectedRenderPipelineHandler handler);
    /// Compiles a function that pipelines can add to their own code.
    virtual void compileVisibleFunction(_TLQFunction* function, TLQFunctionDescriptor* descriptor,
                                        Ref<TLQError>* error = nullptr);
    virtual void compileVisibleFunction(_TLQFunction* function, TLQFunctionDescriptor* descriptor,
                                        std::function<void(Ref<TLQError> error)> handler);
    // `error` has no default here. If it had one, a call whose third argument is `nullptr` would
    // fit this form and the first one equally well, and wouldn't compile.
    virtual void compileVisibleFunction(_TLQFunction* function, TLQFunctionDescriptor* descriptor,
                                        _TLQBinaryArchive* destinationBinaryArchive,
                                        Ref<TLQError>* error);
    virtual Ref<_TLQDynamicLibrary> newDynamicLibrary(TLQLibrary* library,
                                                      Ref<TLQError>* error = nullptr);
    // `error` must be given for the same reason as in `compileVisibleFunction`: otherwise
    // `newDynamicLibrary(library, nullptr)` would be ambiguous between a descriptor and an error
    // pointer.
    virtual Ref<_TLQDynamicLibrary> newDynamicLibrary(
        TLQLibrary* library, TLQComputePipelineDescriptor* computeDescriptor, Ref<TLQError>* error);
    virtual Ref<_TLQDynamicLibrary> newDynamicLibraryWithDescriptor(
        TLQDynamicLibraryDescriptor* descriptor, Ref<TLQError>* error = nullptr);
    virtual Ref<_TLQDynamicLibrary> newDynamicLibraryWithURL(const std::string& url,
                                                             Ref<TLQError>* error = nullptr);
    // Give all three arguments to pass options. A literal 0 as second and last argument is a null
    // pointer constant, so it selects the form above and means "no error wanted", not options 0.
    virtual Ref<_TLQDynamicLibrary> newDynamicLibraryWithURL(const std::string& url,
                                                             std::uint64_t options,
                                                             Ref<TLQError>* error);
    virtual Ref<_TLQBinaryArchive> newBinaryArchiveWithDescriptor(
        TLQBinaryArchiveDescriptor* descriptor, Ref<TLQError>* error = nullptr);
    /// Version 4: see `compiler.h`.
    virtual Ref<_TLQ4Compiler> newCompilerWithDescriptor(TLQ4CompilerDescriptor* descriptor,
                                                         Ref<TLQError>* error = nullptr);
    virtual Ref<_TLQ4Archive> newArchiveWithURL(const std::string& url,
                                                Ref<TLQError>* error = nullptr);
    /// Adds the times that a compile took, four u64, to its statistics.
    virtual void deserializeCompileTimeStats(const Ref<platform::Data>& data,
                                             platform::Dictionary& dictionary);

    // An array of plain pointers, which must hold at least `count` entries; the caller keeps the
    // array.
    virtual Ref<TLQResourceGroup> newResourceGroupFromResources(
        GantrelTellanResource* const* resources, std::uint64_t count);
    virtual Ref<TLQDeadlineProfile> newProfileWithExecutionSize(std::uint64_t size);
    virtual Ref<TLQPerformanceStateAssertion> newPerformanceStateAssertion(
        std::uint64_t state, Ref<TLQError>* error = nullptr);
    virtual std::uint64_t currentPerformanceState();
    virtual bool enableConsistentPerfState(std::uint64_t state);
    virtual bool disableConsistentPerfState();
    // With `reset` the numbers start afresh for everybody, so two readers that both pass true each
    // see only a part. Pass false just to look.
    virtual platform::Dictionary getConsistentPerfStateInfoAndReset(bool reset);
    virtual platform::Dictionary getConsistentPerfStateMappingTable();

    // This, the decoding data and `targetDeviceInfo` are plain pointers: the caller gets no share
    // in them, must not free them, and has to expect null from a device that has none.
    virtual TLQCompiler* compiler();
    virtual platform::Data* indirectArgumentBufferDecodingData();
    /// Has no effect: tools decode argument buffers without it.
    void setIndirectArgumentBufferDecodingData(platform::Data* /*data*/) {}
    virtual const TLQTargetDeviceInfo* targetDeviceInfo();
    virtual Ref<TLQTargetDeviceArchitecture> targetDeviceArchitecture();
    virtual Ref<TLQArchitecture> architecture();
    virtual Ref<TLQArchitecture> getMostCompatibleArchitecture(
        const std::vector<Ref<TLQArchitecture>>& architectures);
    // Four 32-bit numbers in a row: the compiler doesn't catch two that are swapped, so check the
    // order at each call.
    virtual bool isVendorSliceCompatibleWithDeploymentTarget(std::uint32_t target,
                                                             std::uint32_t platform,
                                                             std::uint32_t sdkVersion,
                                                             std::uint32_t compilerPluginVersion);

protected:
    // Protected, so outside code can neither put a device on the stack nor delete one through this
    // type. It has to be defined where `ThreadShare` is complete, because it destroys the array in
    // `_threadShares`.
    ~GantrelTellanDevice() override;

private:
    // These two classes reach into the private members below, so a change to those has to be
    // checked against their code as well.
    friend class GantrelTellanResource;
    friend class GantrelMemoryInfo;

    /// What a thread needs to make a small buffer without meeting the others.
    struct ThreadShare;

    Ref<GantrelDeviceRef> _deviceRef;
    Ref<GantrelMemoryInfo> _memoryInfo;
    // Both start at 0 and are plain integers, so they have to be set before other threads get to
    // see the device.
    std::uint64_t _globalTraceObjectID = 0, _registryID = 0;
    std::atomic<std::int64_t> _commandQueueCount{0};
    // Holds the references that keep the pools alive. `_poolPointers` repeats the same entries as
    // plain pointers, index for index and nulls included, because `hwResourcePools` hands out an
    // array of those. Change both together, or a plain pointer may outlive its pool.
    std::vector<Ref<GantrelTellanResourcePool>> _pools;
    std::vector<GantrelTellanResourcePool*> _poolPointers;
    // Members are destroyed in reverse order of declaration, so whatever the shares still hold is
    // let go while `_pools` and `_deviceRef` are alive. Keep these members below the pools.
    const std::unique_ptr<ThreadShare[]> _threadShares;
    // Made by its initializer and never replaced, so it exists before the constructor's body runs.
    // As it is counted, somebody else who holds a `Ref` can use it after the device has gone.
    const Ref<GantrelFenceIndices> _fenceIndices = platform::make<GantrelFenceIndices>();
};
