/// The runtime device: what the host holds and calls. It owns the implementation device and
/// forwards to it. Its methods are defined beside what they belong to; each group below names the
/// source file.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "driver/common/signpost.h"
#include "driver/device/telemetry.h"
#include "platform/gantrel/device.h"
#include "platform/runtime/mutex.h"

class ZarnFenworFamilyPerformanceStateAssertion;

namespace Zarn {
// Stays incomplete in this header, which keeps driver/device/device.h out of its users. Code that
// follows impl() has to include that header itself.
class Device;
}

// This object owns Zarn::Device through _impl, and Zarn::Device keeps a plain reference back. So
// the implementation device must not outlive this object, and this object has to stay at one
// address.
class ZarnFenworFamilyDevice : public GantrelTellanDevice {
public:
    // Leaves _impl and _signposts empty for initWithAcceleratorPort to fill. It is defined in the
    // source file, as even a constructor must be able to destroy a unique_ptr member.
    ZarnFenworFamilyDevice();

    /// Connects to the GPU behind the port. After `false` the object is only good for release.
    bool initWithAcceleratorPort(std::uint32_t port, std::uint32_t simultaneousInstances);

    // Null before initWithAcceleratorPort, and again if the setup of the implementation device
    // fails there. The pointer is borrowed and good only while this object lives. The method is
    // const but gives out a mutable device, so a const runtime device does not protect what lies
    // behind it.
    Zarn::Device* impl() const { return _impl.get(); }
    // Refers to a member, so the reference is valid from construction on, but the telemetry is set
    // up only once the implementation device is ready.
    ZarnATelemetry& telemetry() { return _telemetry; }

    // ---- fenwor_device.cpp

    std::string name() const override;
    // With a compatibility name in the process options, this is its first word, to fit what name()
    // returns in full; otherwise it is a fixed string.
    std::string vendorName() const override;
    // Initialization passes this to the telemetry through a virtual call, so a derived class that
    // overrides it changes the telemetry's family too.
    std::string familyName() const override;
    // Calls the base class first and then raises the telemetry's count;
    // _decrementCommandQueueCount mirrors it. The calls have to pair up, one for a queue made and
    // one for a queue gone, or the telemetry's count drifts.
    void _incrementCommandQueueCount() override;
    void _decrementCommandQueueCount() override;

    // ---- compiler_setup.cpp, deferred_setup.cpp, memory_decay.cpp

    TLQCompiler* compiler() override;
    /// Called by every factory whose objects need the GPU. Without memory for it, there are no
    /// queues, command buffers and allocators.
    bool setupDeferred();
    void alertCommandBufferActivityStart();
    void alertCommandBufferActivityComplete();
    void _purgeDevice() override;
    void shrinkHeaps() override;

    // ---- texture_factories.cpp

    Ref<GantrelTellanTexture> newTextureWithDescriptor(TLQTextureDescriptor* descriptor) override;
    // None of the three overloads has a default argument, so the number of arguments alone selects
    // one: one, three with a plane, or four with a plane and a slice.
    Ref<GantrelTellanTexture> newTextureWithDescriptor(TLQTextureDescriptor* descriptor,
                                                       Panesh* panesh,
                                                       std::uint64_t plane) override;
    Ref<GantrelTellanTexture> newTextureWithDescriptor(TLQTextureDescriptor* descriptor,
                                                       Panesh* panesh, std::uint64_t plane,
                                                       std::uint64_t slice) override;
    Ref<GantrelTellanTexture> newTextureWithBytesNoCopy(void* pointer, std::uint64_t length,
                                                        TLQTextureDescriptor* descriptor,
                                                        GantrelDeallocator deallocator) override;
    Ref<GantrelTellanTextureLayout> newTextureLayoutWithDescriptor(
        TLQTextureDescriptor* descriptor, bool isHeapOrBufferBacked) override;
    platform::Dictionary copyPaneshSharedTextureProperties(
        TLQTextureDescriptor* descriptor) override;
    // The error is optional here and in many factories below. Since it defaults to null, a
    // definition has to check the pointer before it stores an error. The default is taken from the
    // static type of the call, not from the override that runs, so a different default in the base
    // class would apply to calls through a base pointer.
    Ref<_TLQTextureViewPool> newTextureViewPoolWithDescriptor(
        TLQTextureViewPoolDescriptor* descriptor, Ref<TLQError>* error = nullptr) override;
    TLQSizeAndAlign heapTextureSizeAndAlignWithDescriptor(
        TLQTextureDescriptor* descriptor) override;
    // The page size comes first here but last in the four-argument sparseTileSizeWithTextureType
    // below. All four parameters are std::uint64_t, so arguments in the wrong order still compile.
    TLQSize tileSizeWithSparsePageSize(std::uint64_t sparsePageSize, std::uint64_t textureType,
                                       std::uint64_t pixelFormat,
                                       std::uint64_t sampleCount) override;
    TLQSize sparseTileSizeWithTextureType(std::uint64_t textureType, std::uint64_t pixelFormat,
                                          std::uint64_t sampleCount) override;
    TLQSize sparseTileSizeWithTextureType(std::uint64_t textureType, std::uint64_t pixelFormat,
                                          std::uint64_t sampleCount,
                                          std::uint64_t sparsePageSize) override;
    std::uint64_t minimumTextureBufferAlignmentForPixelFormat(std::uint64_t pixelFormat) override;

    // ---- capabilities.cpp

#define QUERY(type, name) type name() const override;
#include "platform/gantrel/device_queries.def"
#undef QUERY
    // The QUERY macro above declares only const methods without parameters, so a query with an
    // argument has to be declared by hand.
    bool supportsPrimitiveType(std::uint64_t type) const override;
    bool supportsVertexAmplificationCount(std::uint64_t count) const override;
    bool supportsSampleCount(std::uint64_t count) const override;
    bool supportsTextureWriteRoundingMode(std::uint64_t mode) const override;
    bool shaderDebugInfoCaching() const override;
    void setShaderDebugInfoCaching(bool caching) override;

    // ---- architecture.cpp

    const TLQTargetDeviceInfo* targetDeviceInfo() override;
    Ref<TLQTargetDeviceArchitecture> targetDeviceArchitecture() override;
    Ref<TLQArchitecture> architecture() override;
    Ref<TLQArchitecture> getMostCompatibleArchitecture(
        const std::vector<Ref<TLQArchitecture>>& architectures) override;
    // Four std::uint32_t in a row: the compiler can't notice a swapped pair, so check the order at
    // each call.
    bool isVendorSliceCompatibleWithDeploymentTarget(std::uint32_t target, std::uint32_t platform,
                                                     std::uint32_t sdkVersion,
                                                     std::uint32_t compilerPluginVersion) override;

    // ---- queue_factories.cpp

    Ref<GantrelTellanCommandQueue> newCommandQueue() override;
    Ref<GantrelTellanCommandQueue> newCommandQueueWithDescriptor(
        TLQCommandQueueDescriptor* descriptor) override;
    Ref<platform::Object> newIOCommandQueueWithDescriptor(platform::Object* descriptor,
                                                          Ref<TLQError>* error = nullptr) override;
    Ref<GantrelTellan4CommandQueue> newTLQ4CommandQueue() override;
    // Takes the same descriptor class as the classic newCommandQueueWithDescriptor but returns
    // another class of queue and has an error parameter. The classic method has none, so the
    // returned reference is all that can tell its caller of a failure.
    Ref<GantrelTellan4CommandQueue> newTLQ4CommandQueueWithDescriptor(
        TLQCommandQueueDescriptor* descriptor, Ref<TLQError>* error = nullptr) override;
    // Depends on setupDeferred: without memory for that there is no command buffer, and as there
    // is no error parameter, the caller can learn it only from the returned reference.
    Ref<GantrelTellan4CommandBuffer> newCommandBuffer() override;
    Ref<_TLQ4ArgumentTable> newArgumentTableWithDescriptor(TLQ4ArgumentTableDescriptor* descriptor,
                                                           Ref<TLQError>* error = nullptr) override;
    Ref<GantrelTellan4CommandAllocator> newCommandAllocator() override;
    Ref<GantrelTellan4CommandAllocator> newCommandAllocatorWithDescriptor(
        TLQ4CommandAllocatorDescriptor* descriptor, Ref<TLQError>* error = nullptr) override;
    Ref<GantrelTellan4CommandAllocator> newDevicePoolAliasedCommandAllocator() override;
    Ref<TLQDeadlineProfile> newProfileWithExecutionSize(std::uint64_t size) override;
    Ref<_GantrelTellanTLQLateEvalEvent> newLateEvalEvent() override;

    // ---- indirect_factories.cpp

    Ref<GantrelTellanIndirectCommandBuffer> newIndirectCommandBufferWithDescriptor(
        TLQIndirectCommandBufferDescriptor* descriptor, std::uint64_t maxCommandCount,
        std::uint64_t options) override;
    Ref<_TLQIndirectRenderCommandEncoder> newIndirectRenderCommandEncoderWithBuffer(
        GantrelTellanIndirectCommandBuffer* buffer) override;
    // The layout returned here is what newArgumentEncoderWithLayout takes, so the order is struct
    // type, then layout, then encoder.
    Ref<_TLQIndirectArgumentBufferLayout> newIndirectArgumentBufferLayoutWithStructType(
        TLQStructType* type) override;
    Ref<GantrelTellanIndirectArgumentEncoder> newArgumentEncoderWithLayout(
        _TLQIndirectArgumentBufferLayout* layout) override;

    // ---- resource_factories.cpp

    Ref<GantrelTellanBuffer> newBufferWithLength(std::uint64_t length,
                                                 std::uint64_t options) override;
    // The third argument selects this overload even if it is 0, since neither overload has
    // defaults.
    Ref<GantrelTellanBuffer> newBufferWithLength(std::uint64_t length, std::uint64_t options,
                                                 std::uint64_t placementSparsePageSize) override;
    Ref<GantrelTellanBuffer> newBufferWithBytes(const void* bytes, std::uint64_t length,
                                                std::uint64_t options) override;
    Ref<GantrelTellanBuffer> newBufferWithBytesNoCopy(void* pointer, std::uint64_t length,
                                                      std::uint64_t options,
                                                      GantrelDeallocator deallocator) override;
    Ref<GantrelTellanBuffer> newBufferWithPanesh(Panesh* panesh) override;
    Ref<GantrelTellanBuffer> newBufferWithDescriptor(TLQBufferDescriptor* descriptor) override;
    Ref<_TLQHeap> newHeapWithDescriptor(TLQHeapDescriptor* descriptor) override;
    TLQSizeAndAlign heapBufferSizeAndAlignWithLength(std::uint64_t length,
                                                     std::uint64_t options) override;
    Ref<GantrelTellanResidencySet> allocResidencySet() override;
    // The pointer doesn't tell how long the array is, so count has to be exact. The elements are
    // bare pointers, so the caller must keep the resources alive at least for the duration of the
    // call.
    Ref<TLQResourceGroup> newResourceGroupFromResources(GantrelTellanResource* const* resources,
                                                        std::uint64_t count) override;

    // ---- resources/sampler_state.cpp, resources/depth_stencil_state.cpp

    Ref<_TLQSamplerState> newSamplerStateWithDescriptor(TLQSamplerDescriptor* descriptor) override;
    Ref<_TLQDepthStencilState> newDepthStencilStateWithDescriptor(
        TLQDepthStencilDescriptor* descriptor) override;

    // ---- render/rasterization_rate_map.cpp

    Ref<_TLQRasterizationRateMap> newRasterizationRateMapWithDescriptor(
        TLQRasterizationRateMapDescriptor* descriptor) override;

    // ---- tensor_factories.cpp

    Ref<GantrelTellanTensor> newTensorWithDescriptor(TLQTensorDescriptor* descriptor,
                                                     Ref<TLQError>* error = nullptr) override;
    // Places the tensor in a buffer of the caller's. Only the error has a default, so an offset of
    // 0 has to be written out.
    Ref<GantrelTellanTensor> newTensorWithBuffer(GantrelTellanBuffer* buffer,
                                                 TLQTensorDescriptor* descriptor,
                                                 std::uint64_t offset,
                                                 const TLQTensorExtents& strides,
                                                 Ref<TLQError>* error = nullptr) override;
    TLQSizeAndAlign tensorSizeAndAlignWithDescriptor(TLQTensorDescriptor* descriptor) override;
    Ref<GantrelTellanTensor> tlqTensorFromGpuResourceID(std::uint64_t identifier) override;

    // ---- pipeline_factories.cpp

    Ref<_TLQComputePipelineState> newComputePipelineStateWithDescriptor(
        TLQComputePipelineDescriptor* descriptor, Ref<TLQError>* error = nullptr) override;
    // Reflection is a second output beside the returned pipeline. It has no default, so the third
    // argument has to be written even if only the options matter.
    Ref<_TLQComputePipelineState> newComputePipelineStateWithDescriptor(
        TLQComputePipelineDescriptor* descriptor, std::uint64_t options,
        Ref<TLQComputePipelineReflection>* reflection, Ref<TLQError>* error = nullptr) override;
    // Returns nothing, so the result can reach the caller only through the handler. A call with
    // the descriptor alone goes to the form that returns the pipeline, because its error has a
    // default; with two arguments, the type of the second decides.
    void newComputePipelineStateWithDescriptor(TLQComputePipelineDescriptor* descriptor,
                                               TLQComputePipelineHandler handler) override;
    void newComputePipelineStateWithDescriptor(TLQComputePipelineDescriptor* descriptor,
                                               std::uint64_t options,
                                               TLQReflectedComputePipelineHandler handler) override;
    // Render, mesh and tile pipelines each have the same four forms: with or without options and
    // reflection, and with the result returned or passed to a handler. The private
    // newShadingPipeline templates have the parameters of the two forms with options. A change to
    // one kind should be checked against the other two.
    Ref<_TLQRenderPipelineState> newRenderPipelineStateWithDescriptor(
        TLQRenderPipelineDescriptor* descriptor, Ref<TLQError>* error = nullptr) override;
    Ref<_TLQRenderPipelineState> newRenderPipelineStateWithDescriptor(
        TLQRenderPipelineDescriptor* descriptor, std::uint64_t options,
        Ref<TLQRenderPipelineReflection>* reflection, Ref<TLQError>* error = nullptr) override;
    void newRenderPipelineStateWithDescriptor(TLQRenderPipelineDescriptor* descriptor,
                                              TLQRenderPipelineHandler handler) override;
    void newRenderPipelineStateWithDescriptor(TLQRenderPipelineDescriptor* descriptor,
                                              std::uint64_t options,
                                              TLQReflectedRenderPipelineHandler handler) override;
    Ref<_TLQRenderPipelineState> newRenderPipelineStateWithMeshDescriptor(
        TLQMeshRenderPipelineDescriptor* descriptor, Ref<TLQError>* error = nullptr) override;
    Ref<_TLQRenderPipelineState> newRenderPipelineStateWithMeshDescriptor(
        TLQMeshRenderPipelineDescriptor* descriptor, std::uint64_t options,
        Ref<TLQRenderPipelineReflection>* reflection, Ref<TLQError>* error = nullptr) override;
    void newRenderPipelineStateWithMeshDescriptor(TLQMeshRenderPipelineDescriptor* descriptor,
                                                  TLQRenderPipelineHandler handler) override;
    void newRenderPipelineStateWithMeshDescriptor(
        TLQMeshRenderPipelineDescriptor* descriptor, std::uint64_t options,
        TLQReflectedRenderPipelineHandler handler) override;
    // Returns the same class as the render and mesh methods, so the static type of a pipeline
    // doesn't tell which kind of descriptor it came from.
    Ref<_TLQRenderPipelineState> newRenderPipelineStateWithTileDescriptor(
        TLQTileRenderPipelineDescriptor* descriptor, Ref<TLQError>* error = nullptr) override;
    Ref<_TLQRenderPipelineState> newRenderPipelineStateWithTileDescriptor(
        TLQTileRenderPipelineDescriptor* descriptor, std::uint64_t options,
        Ref<TLQRenderPipelineReflection>* reflection, Ref<TLQError>* error = nullptr) override;
    void newRenderPipelineStateWithTileDescriptor(TLQTileRenderPipelineDescriptor* descriptor,
                                                  TLQRenderPipelineHandler handler) override;
    void newRenderPipelineStateWithTileDescriptor(
        TLQTileRenderPipelineDescriptor* descriptor, std::uint64_t options,
        TLQReflectedRenderPipelineHandler handler) override;
    // With the error left out, the call itself gives no sign of a failure, since it returns
    // nothing.
    void compileVisibleFunction(_TLQFunction* function, TLQFunctionDescriptor* descriptor,
                                Ref<TLQError>* error = nullptr) override;
    // A literal nullptr as the third argument selects the overload above, not this one: its
    // conversion to a pointer ranks better than the one to std::function. Pass a callable to get
    // here.
    void compileVisibleFunction(_TLQFunction* function, TLQFunctionDescriptor* descriptor,
                                std::function<void(Ref<TLQError>)> handler) override;
    // The error must not get a default here. A call with three arguments, the last of them
    // nullptr, would then fit this overload and the first one equally well and would no longer
    // compile.
    void compileVisibleFunction(_TLQFunction* function, TLQFunctionDescriptor* descriptor,
                                _TLQBinaryArchive* destinationBinaryArchive,
                                Ref<TLQError>* error) override;
    Ref<_TLQDynamicLibrary> newDynamicLibrary(TLQLibrary* library,
                                              Ref<TLQError>* error = nullptr) override;
    // No default for the error here either: it keeps a two-argument call with nullptr unambiguous.
    Ref<_TLQDynamicLibrary> newDynamicLibrary(TLQLibrary* library,
                                              TLQComputePipelineDescriptor* computeDescriptor,
                                              Ref<TLQError>* error) override;
    Ref<_TLQDynamicLibrary> newDynamicLibraryWithDescriptor(
        TLQDynamicLibraryDescriptor* descriptor, Ref<TLQError>* error = nullptr) override;
    Ref<_TLQDynamicLibrary> newDynamicLibraryWithURL(const std::string& url,
                                                     Ref<TLQError>* error = nullptr) override;
    // A call with a URL and a literal 0 goes to the overload above, where the 0 becomes a null
    // error pointer; with the options in an integer variable, it doesn't compile. Options
    // therefore need the third argument too, even if that is nullptr.
    Ref<_TLQDynamicLibrary> newDynamicLibraryWithURL(const std::string& url, std::uint64_t options,
                                                     Ref<TLQError>* error) override;
    Ref<_TLQBinaryArchive> newBinaryArchiveWithDescriptor(TLQBinaryArchiveDescriptor* descriptor,
                                                          Ref<TLQError>* error = nullptr) override;
    Ref<_TLQ4Compiler> newCompilerWithDescriptor(TLQ4CompilerDescriptor* descriptor,
                                                 Ref<TLQError>* error = nullptr) override;
    Ref<_TLQ4Archive> newArchiveWithURL(const std::string& url,
                                        Ref<TLQError>* error = nullptr) override;
    /// For pipelines that were made for the device, but not by it.
    void _storePipelineState(_TLQPipelineState* pipeline);
    Ref<TLQLibrary> newDefaultLibrary() override;
    Ref<TLQLibrary> newLibraryWithData(const Ref<platform::Data>& data,
                                       Ref<TLQError>* error = nullptr) override;
    Ref<TLQLibrary> newLibraryWithFile(const std::string& path,
                                       Ref<TLQError>* error = nullptr) override;
    Ref<TLQLibrary> newLibraryWithSource(const std::string& source, platform::Object* options,
                                         Ref<TLQError>* error = nullptr) override;
    // The source comes by const reference, so work that goes on after the return needs its own
    // copy of the text: the caller's string may be gone by then.
    void newLibraryWithSource(const std::string& source, platform::Object* options,
                              std::function<void(Ref<TLQLibrary>, Ref<TLQError>)> handler) override;
    void deserializeCompileTimeStats(const Ref<platform::Data>& data,
                                     platform::Dictionary& dictionary) override;

    // ---- resource_indices.cpp

    Ref<_TLQFunctionHandle> functionHandleWithFunction(_TLQFunction* function,
                                                       std::uint64_t resourceIndex = 0) override;
    std::uint64_t resourcePatchingTypeForResourceType(std::uint64_t type) override;
    // The pointer has to lead to indexCount values, all for the one resource type; several types
    // take several calls.
    void reserveResourceIndicesForResourceType(std::uint64_t type, const std::uint64_t* indices,
                                               std::uint64_t indexCount) override;

    // ---- acceleration_structure_factories.cpp

    TLQAccelerationStructureSizes accelerationStructureSizesWithDescriptor(
        TLQAccelerationStructureDescriptor* descriptor) override;
    TLQSizeAndAlign heapAccelerationStructureSizeAndAlignWithSize(std::uint64_t size) override;
    TLQSizeAndAlign heapAccelerationStructureSizeAndAlignWithDescriptor(
        TLQAccelerationStructureDescriptor* descriptor) override;
    // A resourceIndex that is left out arrives as 0, so the definition can't tell it from an
    // explicit 0.
    Ref<GantrelTellanAccelerationStructure> newAccelerationStructureWithSize(
        std::uint64_t size, std::uint64_t resourceIndex = 0) override;
    Ref<GantrelTellanAccelerationStructure> newAccelerationStructureWithSizeDescriptor(
        std::uint64_t size, TLQAccelerationStructureDescriptor* descriptor) override;
    // A single number after the buffer is the offset, not the index, which comes last.
    Ref<GantrelTellanAccelerationStructure> newAccelerationStructureWithBuffer(
        GantrelTellanBuffer* buffer, std::uint64_t offset,
        std::uint64_t resourceIndex = 0) override;
    // A span neither owns nor copies the bytes, so the caller has to keep them in place at least
    // until the call returns.
    Ref<GantrelTellanAccelerationStructure> deserializePrimitiveAccelerationStructureFromBytes(
        std::span<const std::uint8_t> bytes,
        TLQAccelerationStructureDescriptor* descriptor) override;
    // Takes the primitive structures as an argument, so those have to exist before the instance
    // structure is deserialized.
    Ref<GantrelTellanAccelerationStructure> deserializeInstanceAccelerationStructureFromBytes(
        std::span<const std::uint8_t> bytes,
        GantrelInstancedStructures primitiveAccelerationStructures,
        TLQAccelerationStructureDescriptor* descriptor) override;
    // Works on a structure that exists already and reports by bool, whereas the methods ending in
    // FromBytes return a new one.
    bool deserializePrimitiveAccelerationStructure(
        GantrelTellanAccelerationStructure* structure, std::span<const std::uint8_t> bytes,
        TLQAccelerationStructureDescriptor* descriptor) override;
    bool deserializeInstanceAccelerationStructure(
        GantrelTellanAccelerationStructure* structure, std::span<const std::uint8_t> bytes,
        GantrelInstancedStructures primitiveAccelerationStructures,
        TLQAccelerationStructureDescriptor* descriptor) override;

    // ---- counter_factories.cpp

    std::vector<Ref<TLQCounterSetInternal>> counterSets() override;
    bool supportsCounterSampling(std::uint64_t point) override;
    platform::Dictionary counterSampleBufferLimits() override;
    Ref<TLQCounterSampleBuffer> newCounterSampleBufferWithDescriptor(
        TLQCounterSampleBufferDescriptor* descriptor, Ref<TLQError>* error = nullptr) override;
    Ref<TLQCounterSampleBuffer> newCounterSampleBufferWithLength(
        std::uint64_t length, const std::string& label, Ref<TLQError>* error = nullptr) override;
    Ref<TLQCounterHeap> newCounterHeapWithDescriptor(TLQCounterHeapDescriptor* descriptor,
                                                     Ref<TLQError>* error = nullptr) override;
    std::uint64_t sizeOfCounterHeapEntry(std::uint64_t type) override;
    std::uint64_t queryTimestampFrequency() override;
    void sampleTimestamps(std::uint64_t* cpuTimestamp, std::uint64_t* gpuTimestamp) override;

    // ---- shader_sampling.cpp

    bool mapShaderSampleBufferWithBuffer(GantrelTellanBuffer* buffer, std::uint64_t capacity,
                                         std::uint64_t size) override;
    // Takes no buffer, so the device itself has to know what mapShaderSampleBufferWithBuffer
    // mapped.
    void unmapShaderSampleBuffer() override;
    bool isShaderSampleBufferMapped() override;

    // ---- performance_state.cpp

    Ref<TLQPerformanceStateAssertion> newPerformanceStateAssertion(
        std::uint64_t level, Ref<TLQError>* error = nullptr) override;
    // Takes a bare pointer and so holds no reference: the call can be made even for an assertion
    // whose last reference is already gone.
    void removePerformanceStateAssertion(
        const ZarnFenworFamilyPerformanceStateAssertion* assertion);
    std::uint64_t currentPerformanceState() override;
    bool enableConsistentPerfState(std::uint64_t level) override;
    bool disableConsistentPerfState() override;
    platform::Dictionary getConsistentPerfStateInfoAndReset(bool reset) override;
    platform::Dictionary getConsistentPerfStateMappingTable() override;

protected:
    // Protected, so outside code can't delete the object through a family pointer; it goes with
    // its last Ref. The definition lies where Zarn::Device is complete, as the unique_ptr member
    // demands.
    ~ZarnFenworFamilyDevice() override;

private:
    // The return type is deduced and the definition is not in this header, so it can be called
    // only in a source file that has the definition, and only below it.
    template <class Handler>
    auto storingFirst(Handler handler);
    // Templated because the render, mesh and tile methods each take a descriptor class of their
    // own while their other parameters agree.
    template <class Descriptor>
    Ref<_TLQRenderPipelineState> newShadingPipeline(Descriptor* descriptor, std::uint64_t options,
                                                    Ref<TLQRenderPipelineReflection>* reflection,
                                                    Ref<TLQError>* error);
    // The form for handlers: it returns nothing, so pipeline, reflection and error have to travel
    // through the handler.
    template <class Descriptor>
    void newShadingPipeline(Descriptor* descriptor, std::uint64_t options,
                            TLQReflectedRenderPipelineHandler handler);
    // Has the parameters of the public newDynamicLibrary and newDynamicLibraryWithURL overloads
    // together, apart from the URL: library, compute descriptor, options and error.
    Ref<_TLQDynamicLibrary> createDynamicLibrary(TLQLibrary* library,
                                                 TLQComputePipelineDescriptor* computeDescriptor,
                                                 std::uint64_t options, Ref<TLQError>* error);
    // The signpost callback calls this when tracing is switched on, after the compiled variants
    // are replayed and before the resource info goes out.
    void emitPipelineLabels();

    // Members are destroyed from the bottom up: first _signposts, whose callback captures this
    // object and uses _impl, then the pipeline list, then _impl, and the telemetry last. Keep
    // _signposts at the end, or its callback could still be registered when _impl is gone.
    ZarnATelemetry _telemetry;
    std::unique_ptr<Zarn::Device> _impl;
    platform::Mutex _pipelineStatesLock;
    // Weak, so the list doesn't keep pipelines alive that have been released elsewhere. An entry
    // can be empty by the time it is read: take a strong reference and check it first.
    std::vector<WeakRef<_TLQPipelineState>> _pipelineStates;  ///< those with a label
    /// Traces that start late see what is there already.
    std::optional<Zarn::SignpostRegistration> _signposts;
};

/// The principal class of the bundle: the host makes the device through it.
class ZarnFenworDevice final : public ZarnFenworFamilyDevice {
public:
    // Hides the family's two-argument method of the same name, which it calls with a fixed
    // instance count before it sets up the compiler of the implementation device. After false from
    // either step, the registered factory drops the device and returns null.
    bool initWithAcceleratorPort(std::uint32_t port);
    // Replaces the family's answer with a fixed upper bound; another class derived from the family
    // would still get the one from capabilities.cpp.
    bool supportsPrimitiveType(std::uint64_t type) const override;
};
