/// Descriptors of resources, queues and passes: what an application fills in before it asks the
/// device for an object. Where one has a `validate…`, the device calls it first and relies on the
/// ranges that it checks.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <limits>
#include <string>
#include <vector>

#include "platform/panesh/panesh.h"
#include "platform/tellan/descriptor.h"
#include "platform/tellan/tlq_error.h"
#include "platform/tellan/tlq_states.h"
#include "platform/tellan/tlq_types.h"

class GantrelTellanBuffer;
class GantrelTellanDevice;
class GantrelTellanTexture;
class _TLQRasterizationRateMap;

/// Whether textures, pipelines and passes of the device can have so many samples. Without a device,
/// nobody says no.
bool TLQSupportsSampleCount(const GantrelTellanDevice* device, std::uint64_t count);
/// The same of formats that only some devices have.
bool TLQSupportsPixelFormat(const GantrelTellanDevice* device, std::uint64_t pixelFormat);

// ---- Textures and buffers

class TLQTextureDescriptor final : public TLQDescriptor<TLQTextureDescriptor> {
public:
    std::uint64_t textureType = TLQTextureType2D;
    std::uint64_t pixelFormat = TLQPixelFormatNone;
    std::uint64_t width = 1, height = 1, depth = 1;
    std::uint64_t mipmapLevelCount = 1, sampleCount = 1, arrayLength = 1;
    std::uint64_t usage = TLQTextureUsageShaderRead;
    std::uint64_t resourceOptions = 0;
    std::uint32_t swizzle = TLQTextureSwizzleIdentity;
    /// 1 to 3: quarter turns, 4: sides swapped, else none. The CPU finds the texels as without.
    std::uint64_t rotation = 0;
    std::uint64_t colorSpaceConversionMatrix = 0;  ///< 1 to 10, else none
    std::uint64_t compressionMode = TLQTextureCompressionModeDefault;
    /// 1 to 3: with losses, texels take 3/4, 5/8 or half of their memory where the format and kind
    /// of the texture allow it; else nothing is lost.
    std::uint64_t compressionFootprint = 0;
    bool allowGPUOptimizedContents = true;
    std::uint32_t writeAccessPattern = 0;
    bool sparseTier1 = false;
    std::uint64_t protectionOptions = 0;
    std::uint32_t sparseSurfaceDefaultValue = 0;
    std::uint64_t resourceIndex = 0;
    std::uint64_t placementSparsePageSize = TLQSparsePageSizeNone;

    std::uint64_t storageMode() const { return TLQResourceOptionsStorageMode(resourceOptions); }
    std::uint64_t cpuCacheMode() const { return TLQResourceOptionsCPUCacheMode(resourceOptions); }

    bool validateWithDevice(GantrelTellanDevice* device, Ref<TLQError>* error = nullptr) const;

    template <class V>
    void visit(V&& v) const {
        v(textureType, pixelFormat, width, height, depth, mipmapLevelCount, sampleCount,
          arrayLength, usage, resourceOptions, swizzle, rotation, colorSpaceConversionMatrix,
          compressionMode, compressionFootprint, allowGPUOptimizedContents, writeAccessPattern,
          sparseTier1, protectionOptions, sparseSurfaceDefaultValue, resourceIndex,
          placementSparsePageSize);
    }
};

class TLQTextureViewDescriptor final : public TLQDescriptor<TLQTextureViewDescriptor> {
public:
    std::uint64_t pixelFormat = TLQPixelFormatNone;
    std::uint64_t textureType = TLQTextureType2D;
    TLQRange levels, slices;
    TLQTextureSwizzleChannels swizzle;
    std::uint32_t writeAccessPattern = 0;
    std::uint64_t resourceIndex = 0;

    template <class V>
    void visit(V&& v) const {
        v(pixelFormat, textureType, levels, slices, swizzle, writeAccessPattern, resourceIndex);
    }
};

/// GPU memory that a buffer is told to consist of.
class TLQAddressRanges final : public platform::Object {
public:
    explicit TLQAddressRanges(std::vector<TLQ4BufferRange> ranges) : _ranges(std::move(ranges)) {}
    const TLQ4BufferRange* ranges() const { return _ranges.data(); }
    std::uint64_t count() const { return _ranges.size(); }

private:
    const std::vector<TLQ4BufferRange> _ranges;
};

class TLQBufferDescriptor final : public TLQDescriptor<TLQBufferDescriptor> {
public:
    std::uint64_t length = 0;
    std::uint64_t resourceOptions = 0;
    std::uint64_t alignment = 0;
    std::uint64_t pointerTag = 0;
    std::uint64_t pinnedGPUAddress = 0;  ///< 0: anywhere
    std::uint64_t parentGPUAddress = 0, parentGPUSize = 0;
    std::uint64_t placementSparsePageSize = TLQSparsePageSizeNone;
    Ref<TLQAddressRanges> addressRanges;
    Ref<Panesh> panesh;
    bool noCopy = false;       ///< the buffer is the memory behind `contents`, not a copy of it
    void* contents = nullptr;  ///< `length` bytes
    std::function<void(void* pointer, std::uint64_t length)> deallocator;

    std::uint64_t storageMode() const { return TLQResourceOptionsStorageMode(resourceOptions); }

    template <class V>
    void visit(V&& v) const {
        v(length, resourceOptions, alignment, pointerTag, pinnedGPUAddress, parentGPUAddress,
          parentGPUSize, placementSparsePageSize, addressRanges, panesh, noCopy, contents,
          deallocator);
    }
};

class TLQTensorDescriptor final : public TLQDescriptor<TLQTensorDescriptor> {
public:
    TLQTensorExtents dimensions;
    TLQTensorExtents strides;  ///< in elements; rank 0: chosen by the driver
    std::uint64_t dataType = TLQDataTypeFloat;
    std::uint64_t usage = 0;  ///< 4: rows are padded
    std::uint64_t resourceIndex = 0;
    std::uint64_t resourceOptions = 0;

    bool validateWithDevice(GantrelTellanDevice* device, Ref<TLQError>* error = nullptr) const;
    /// Also that the tensor fits into the buffer behind `offset` bytes. A template because buffers
    /// belong to the layer above.
    template <class Buffer>
    bool validateWithBuffer(const Buffer* buffer, std::uint64_t offset,
                            Ref<TLQError>* error = nullptr) const {
        return validateWithLength(buffer ? buffer->length() : 0, offset, error);
    }
    bool validateWithLength(std::uint64_t bufferLength, std::uint64_t offset,
                            Ref<TLQError>* error) const;

    template <class V>
    void visit(V&& v) const {
        v(dimensions, strides, dataType, usage, resourceIndex, resourceOptions);
    }
};

// ---- Heaps, residency, view pools

class TLQHeapDescriptor final : public TLQDescriptor<TLQHeapDescriptor> {
public:
    std::uint64_t size = 0;
    std::uint64_t type = TLQHeapTypeAutomatic;
    std::uint64_t resourceOptions = 0;
    std::uint64_t pinnedGPUAddress = 0;
    std::uint64_t sparsePageSize = TLQSparsePageSizeNone;
    std::uint64_t maxCompatiblePlacementSparsePageSize = TLQSparsePageSizeNone;

    std::uint64_t storageMode() const { return TLQResourceOptionsStorageMode(resourceOptions); }
    std::uint64_t cpuCacheMode() const { return TLQResourceOptionsCPUCacheMode(resourceOptions); }
    std::uint64_t hazardTrackingMode() const {
        return TLQResourceOptionsHazardTrackingMode(resourceOptions);
    }
    void setStorageMode(std::uint64_t mode) {
        resourceOptions = TLQResourceOptionsWithStorageMode(resourceOptions, mode);
    }
    void setCPUCacheMode(std::uint64_t mode) {
        resourceOptions = TLQResourceOptionsWithCPUCacheMode(resourceOptions, mode);
    }
    void setHazardTrackingMode(std::uint64_t mode) {
        resourceOptions = TLQResourceOptionsWithHazardTrackingMode(resourceOptions, mode);
    }

    bool validateWithDevice(GantrelTellanDevice* device, Ref<TLQError>* error = nullptr) const;

    template <class V>
    void visit(V&& v) const {
        v(size, type, resourceOptions, pinnedGPUAddress, sparsePageSize,
          maxCompatiblePlacementSparsePageSize);
    }
};

class TLQResidencySetDescriptor final : public TLQDescriptor<TLQResidencySetDescriptor> {
public:
    TLQLabel label;
    std::uint64_t initialCapacity = 0;

    template <class V>
    void visit(V&& v) const {
        v(label, initialCapacity);
    }
};

class TLQTextureViewPoolDescriptor final : public TLQDescriptor<TLQTextureViewPoolDescriptor> {
public:
    std::uint64_t resourceViewCount = 0;
    std::uint64_t baseResourceID = 0;
    bool forceBaseResourceID = false;

    template <class V>
    void visit(V&& v) const {
        v(resourceViewCount, baseResourceID, forceBaseResourceID);
    }
};

class TLQVisibleFunctionTableDescriptor final
    : public TLQDescriptor<TLQVisibleFunctionTableDescriptor> {
public:
    std::uint64_t functionCount = 0;
    std::uint64_t resourceIndex = 0;
    bool forceResourceIndex = false;

    template <class V>
    void visit(V&& v) const {
        v(functionCount, resourceIndex, forceResourceIndex);
    }
};
/// The two kinds of table differ in what they hold, not in how they are described.
using TLQIntersectionFunctionTableDescriptor = TLQVisibleFunctionTableDescriptor;

// ---- Samplers, depth and stencil

class TLQSamplerDescriptor final : public TLQDescriptor<TLQSamplerDescriptor> {
public:
    std::uint64_t minFilter = TLQSamplerFilterNearest, magFilter = TLQSamplerFilterNearest;
    std::uint64_t mipFilter = TLQSamplerMipFilterNone;
    std::uint64_t maxAnisotropy = 1;
    std::uint64_t sAddressMode = 0, tAddressMode = 0, rAddressMode = 0;
    bool normalizedCoordinates = true;
    float lodMinClamp = 0, lodMaxClamp = std::numeric_limits<float>::max();
    float lodBias = 0;
    bool lodAverage = false;
    std::uint64_t compareFunction = TLQCompareFunctionNever;
    bool supportArgumentBuffers = false;
    bool forceSeamsOnCubemapFiltering = false;
    std::uint64_t borderColor = TLQSamplerBorderColorTransparentBlack;
    /// For pipelines with `needsCustomBorderColorSamplers`.
    std::array<std::uint32_t, 4> customBorderColorValue = {};
    std::uint64_t pixelFormat = TLQPixelFormatNone;  ///< of the custom border colour
    std::uint64_t reductionMode = 0;
    TLQLabel label;
    std::uint64_t resourceIndex = 0;

    template <class V>
    void visit(V&& v) const {
        v(minFilter, magFilter, mipFilter, maxAnisotropy, sAddressMode, tAddressMode, rAddressMode,
          normalizedCoordinates, lodMinClamp, lodMaxClamp, lodBias, lodAverage, compareFunction,
          supportArgumentBuffers, forceSeamsOnCubemapFiltering, borderColor, customBorderColorValue,
          pixelFormat, reductionMode, label, resourceIndex);
    }
};

struct TLQStencilDescriptor {
    std::uint64_t stencilCompareFunction = TLQCompareFunctionAlways;
    std::uint64_t stencilFailureOperation = TLQStencilOperationKeep;
    std::uint64_t depthFailureOperation = TLQStencilOperationKeep;
    std::uint64_t depthStencilPassOperation = TLQStencilOperationKeep;
    std::uint32_t readMask = 0xFFFFFFFF, writeMask = 0xFFFFFFFF;

    template <class V>
    void visit(V&& v) const {
        v(stencilCompareFunction, stencilFailureOperation, depthFailureOperation,
          depthStencilPassOperation, readMask, writeMask);
    }
};

class TLQDepthStencilDescriptor final : public TLQDescriptor<TLQDepthStencilDescriptor> {
public:
    std::uint64_t depthCompareFunction = TLQCompareFunctionAlways;
    bool isDepthWriteEnabled = false;
    TLQLabel label;
    TLQStencilDescriptor frontFaceStencil, backFaceStencil;

    template <class V>
    void visit(V&& v) const {
        v(depthCompareFunction, isDepthWriteEnabled, label, frontFaceStencil, backFaceStencil);
    }
};

// ---- Rasterization rates

struct TLQRasterizationRateLayerDescriptor {
    TLQSize sampleCount;  ///< across and down
    std::vector<float> horizontalSampleStorage, verticalSampleStorage;

    template <class V>
    void visit(V&& v) const {
        v(sampleCount, horizontalSampleStorage, verticalSampleStorage);
    }
};

class TLQRasterizationRateMapDescriptor final
    : public TLQDescriptor<TLQRasterizationRateMapDescriptor> {
public:
    std::vector<TLQRasterizationRateLayerDescriptor> layers;
    TLQSize screenSize;
    // Without these, samples lie evenly across the screen, with lines between them.
    bool skipSampleValidationAndApplySampleAtTileGranularity = false;  ///< a sample a physical tile
    bool skipSampleValidationAndInterpolation = false;                 ///< a sample a pixel
    std::uint64_t mutability = 0;  ///< 1: the samples come later, and may change
    float minFactor = 0;           ///< the lowest rate that a mutable map will have

    bool validateWithDevice(GantrelTellanDevice* device, Ref<TLQError>* error = nullptr) const;
    /// Also that every layer has the samples that its rates are computed from.
    bool validateSamples(Ref<TLQError>* error = nullptr) const;

    template <class V>
    void visit(V&& v) const {
        v(layers, screenSize, skipSampleValidationAndApplySampleAtTileGranularity,
          skipSampleValidationAndInterpolation, mutability, minFactor);
    }
};

// ---- Counters

class TLQCounterInternal final : public platform::Object {
public:
    TLQCounterInternal(std::string_view name, std::string_view description)
        : name(name), description(description) {}
    const std::string name, description;
};

class TLQCounterSetInternal final : public platform::Object {
public:
    TLQCounterSetInternal(std::string_view name, std::string_view description,
                          std::vector<Ref<TLQCounterInternal>> counters)
        : name(name), description(description), counters(std::move(counters)) {}
    const std::string name, description;
    const std::vector<Ref<TLQCounterInternal>> counters;
};

class TLQCounterSampleBufferDescriptor final
    : public TLQDescriptor<TLQCounterSampleBufferDescriptor> {
public:
    Ref<TLQCounterSetInternal> counterSet;
    std::uint64_t sampleCount = 0;
    TLQLabel label;
    std::uint64_t storageMode = TLQStorageModeShared;

    template <class V>
    void visit(V&& v) const {
        v(counterSet, sampleCount, label, storageMode);
    }
};

class TLQCounterHeapDescriptor final : public TLQDescriptor<TLQCounterHeapDescriptor> {
public:
    std::uint64_t type = TLQ4CounterHeapTypeTimestamp;
    std::uint64_t entryCount = 0;  ///< 1 to 4096

    template <class V>
    void visit(V&& v) const {
        v(type, entryCount);
    }
};

// ---- Queues and command buffers

/// Of the queues of version 4, only the last member counts.
class TLQCommandQueueDescriptor final : public TLQDescriptor<TLQCommandQueueDescriptor> {
public:
    std::uint64_t devicePartition = 0;
    bool disableCrossQueueHazardTracking = false;
    bool disableIOFencing = false;
    bool enableLowLatencySignalSharedEvent = false;
    bool enableLowLatencyWaitSharedEvent = false;
    bool lockParameterBufferSizeToMax = false;

    template <class V>
    void visit(V&& v) const {
        v(devicePartition, disableCrossQueueHazardTracking, disableIOFencing,
          enableLowLatencySignalSharedEvent, enableLowLatencyWaitSharedEvent,
          lockParameterBufferSizeToMax);
    }
};

class TLQCommandBufferDescriptor final : public TLQDescriptor<TLQCommandBufferDescriptor> {
public:
    bool retainedReferences = true;
    std::uint64_t errorOptions = 0;
    /// An error option: after an error, the application learns how far each encoder came.
    static constexpr std::uint64_t encoderExecutionStatus = 1;
    Ref<TLQDeadlineProfile> deadlineProfile;
    bool captureProgramAddressTable = false;
    bool cloneIntersectionFunctionTablesPerDispatch = false;
    bool disableFineGrainedComputePreemption = false;

    template <class V>
    void visit(V&& v) const {
        v(retainedReferences, errorOptions, deadlineProfile, captureProgramAddressTable,
          cloneIntersectionFunctionTablesPerDispatch, disableFineGrainedComputePreemption);
    }
};

/// Passed on, without members of their own.
class TLQ4ArgumentTableDescriptor final : public platform::Object {
public:
    std::uint64_t maxBufferBindCount = 0, maxTextureBindCount = 0, maxSamplerStateBindCount = 0;
    bool supportAttributeStrides = false;
    bool initializeBindings = false;
    std::string label;
};
class TLQ4CommandAllocatorDescriptor final : public platform::Object {};
class TLQ4CommandBufferOptions final : public platform::Object {};
class TLQ4CommitOptions final : public platform::Object {};

// ---- Passes without attachments

constexpr std::uint32_t TLQCounterDontSample = 0xFFFFFFFF;

struct TLQSampleBufferAttachment {
    Ref<TLQCounterSampleBuffer> sampleBuffer;
    std::uint32_t startOfEncoderSampleIndex = TLQCounterDontSample;
    std::uint32_t endOfEncoderSampleIndex = TLQCounterDontSample;

    template <class V>
    void visit(V&& v) const {
        v(sampleBuffer, startOfEncoderSampleIndex, endOfEncoderSampleIndex);
    }
};
using TLQSampleBufferAttachments = std::array<TLQSampleBufferAttachment, 4>;

class TLQComputePassDescriptor final : public TLQDescriptor<TLQComputePassDescriptor> {
public:
    TLQSampleBufferAttachments sampleBufferAttachments;
    std::uint64_t dispatchType = TLQDispatchTypeSerial;
    std::uint64_t substreamCount = 0;
    bool allowCommandEncoderCoalescing = true;
    bool usedForRaytracingEmulation = false;  ///< its kernels build acceleration structures

    template <class V>
    void visit(V&& v) const {
        v(sampleBufferAttachments, dispatchType, substreamCount, allowCommandEncoderCoalescing,
          usedForRaytracingEmulation);
    }
};

class TLQBlitPassDescriptor final : public TLQDescriptor<TLQBlitPassDescriptor> {
public:
    TLQSampleBufferAttachments sampleBufferAttachments;

    template <class V>
    void visit(V&& v) const {
        v(sampleBufferAttachments);
    }
};

class TLQResourceStatePassDescriptor final : public TLQDescriptor<TLQResourceStatePassDescriptor> {
public:
    TLQSampleBufferAttachments sampleBufferAttachments;

    template <class V>
    void visit(V&& v) const {
        v(sampleBufferAttachments);
    }
};

/// `enableSubstreams`: builds may run side by side.
class TLQAccelerationStructurePassDescriptor final
    : public TLQDescriptor<TLQAccelerationStructurePassDescriptor> {
public:
    TLQSampleBufferAttachments sampleBufferAttachments;
    bool enableSubstreams = true;

    Ref<TLQComputePassDescriptor> convertToComputePassDescriptor() const {
        auto descriptor = platform::make<TLQComputePassDescriptor>();
        descriptor->sampleBufferAttachments = sampleBufferAttachments;
        return descriptor;
    }

    template <class V>
    void visit(V&& v) const {
        v(sampleBufferAttachments, enableSubstreams);
    }
};

// ---- Render passes

/// A render target: the image that is drawn to, the one it is resolved to, and what happens to its
/// contents.
struct TLQRenderPassAttachmentDescriptor {
    TLQHeld<GantrelTellanTexture> texture;
    std::uint64_t level = 0, slice = 0, depthPlane = 0;
    TLQHeld<GantrelTellanTexture> resolveTexture;
    std::uint64_t resolveLevel = 0, resolveSlice = 0, resolveDepthPlane = 0;

    /// Unless the application says otherwise, nothing is there before the pass, or kept behind it.
    std::uint64_t loadAction = TLQLoadActionDontCare;
    std::uint64_t storeAction = TLQStoreActionDontCare;
    // Each kind of attachment has its own.
    TLQClearColor clearColor = {0, 0, 0, 1};
    double clearDepth = 1;
    std::uint32_t clearStencil = 0;

    /// Of depth: 0 the first sample, 1 the least, 2 the greatest. Of stencil: 0 the first sample, 1
    /// the one that depth is taken from.
    std::uint64_t resolveFilter = 0;
    bool verticalFlip = false;  ///< only of textures that lie in rows

    template <class V>
    void visit(V&& v) const {
        v(texture, level, slice, depthPlane, resolveTexture, resolveLevel, resolveSlice,
          resolveDepthPlane, loadAction, storeAction, clearColor, clearDepth, clearStencil,
          resolveFilter, verticalFlip);
    }
};

struct TLQRenderPassSampleBufferAttachment {
    Ref<TLQCounterSampleBuffer> sampleBuffer;
    std::uint32_t startOfVertexSampleIndex = TLQCounterDontSample;
    std::uint32_t endOfVertexSampleIndex = TLQCounterDontSample;
    std::uint32_t startOfFragmentSampleIndex = TLQCounterDontSample;
    std::uint32_t endOfFragmentSampleIndex = TLQCounterDontSample;

    template <class V>
    void visit(V&& v) const {
        v(sampleBuffer, startOfVertexSampleIndex, endOfVertexSampleIndex,
          startOfFragmentSampleIndex, endOfFragmentSampleIndex);
    }
};

class TLQRenderPassDescriptor final : public TLQDescriptor<TLQRenderPassDescriptor> {
public:
    std::array<TLQRenderPassAttachmentDescriptor, 8> colorAttachments;
    TLQRenderPassAttachmentDescriptor depthAttachment, stencilAttachment;
    TLQHeld<GantrelTellanBuffer> visibilityResultBuffer;
    bool clearVisibilityResults = false;  ///< only where its encoders say that they count

    // For passes whose attachments do not say it. Those are drawn to as far as the smallest
    // reaches.
    std::uint64_t renderTargetWidth = 0, renderTargetHeight = 0;
    std::uint64_t defaultColorSampleCount = 0, defaultRasterSampleCount = 0;
    std::uint64_t renderTargetArrayLength = 0;
    std::vector<TLQPoint> samplePositions;  ///< in pixels, one for each sample; empty: the usual

    bool noActionInference = false;  ///< load and store actions are meant exactly as they are
    bool privateFlag = false;
    bool clearsNotResolved = false;
    bool attachmentFlag = false;
    bool lateBound = false;  ///< pipelines learn later which attachment they draw to

    std::uint64_t tileWidth = 0, tileHeight = 0;  ///< 0: the driver chooses
    /// Of a sample, in bytes, with all targets: up to 64, or 128 with `lateBound`. 0: the targets.
    std::uint64_t imageblockSampleLength = 0;
    std::uint64_t threadgroupMemoryLength = 0;
    TLQHeld<_TLQRasterizationRateMap> rasterizationRateMap;
    std::uint64_t pointObjectSelector = 0;
    std::array<TLQRenderPassSampleBufferAttachment, 4> sampleBufferAttachments;

    /// Whether all attachments exist and go together; else it reports why not. Writes the size of
    /// the pass.
    bool validate(GantrelTellanDevice* device, std::uint64_t* width, std::uint64_t* height) const;

    template <class V>
    void visit(V&& v) const {
        v(colorAttachments, depthAttachment, stencilAttachment, visibilityResultBuffer,
          clearVisibilityResults, renderTargetWidth, renderTargetHeight, defaultColorSampleCount,
          defaultRasterSampleCount, renderTargetArrayLength, samplePositions, noActionInference,
          privateFlag, clearsNotResolved, attachmentFlag, lateBound, tileWidth, tileHeight,
          imageblockSampleLength, threadgroupMemoryLength, rasterizationRateMap,
          pointObjectSelector, sampleBufferAttachments);
    }
};

// ---- Indirect command buffers

class TLQIndirectCommandBufferDescriptor final
    : public TLQDescriptor<TLQIndirectCommandBufferDescriptor> {
public:
    std::uint64_t commandTypes = 0;
    bool inheritPipelineState = false, inheritBuffers = false;
    bool supportRayTracing = false, supportDynamicAttributeStride = false;
    // What render commands take from their pass.
    bool inheritDepthStencilState = true, inheritDepthBias = true, inheritDepthTestBounds = true;
    bool inheritDepthClipMode = true, inheritCullMode = true, inheritStencilReferenceValues = true;
    bool inheritFrontFacingWinding = true, inheritTriangleFillMode = true;
    bool inheritBlendColor = true, inheritScissorRects = true, inheritViewports = true;
    std::uint64_t maxKernelBufferBindCount = 0;
    std::uint64_t maxVertexBufferBindCount = 0, maxFragmentBufferBindCount = 0;
    std::uint64_t maxObjectBufferBindCount = 0, maxMeshBufferBindCount = 0;
    std::uint64_t maxScissorRectCount = 0, maxViewportCount = 0;
    std::uint64_t resourceIndex = 0;

    template <class V>
    void visit(V&& v) const {
        v(commandTypes, inheritPipelineState, inheritBuffers, supportRayTracing,
          supportDynamicAttributeStride, inheritDepthStencilState, inheritDepthBias,
          inheritDepthTestBounds, inheritDepthClipMode, inheritCullMode,
          inheritStencilReferenceValues, inheritFrontFacingWinding, inheritTriangleFillMode,
          inheritBlendColor, inheritScissorRects, inheritViewports, maxKernelBufferBindCount,
          maxVertexBufferBindCount, maxFragmentBufferBindCount, maxObjectBufferBindCount,
          maxMeshBufferBindCount, maxScissorRectCount, maxViewportCount, resourceIndex);
    }
};
