/// Values and enumerations of the API, as applications, runtime and driver hand them to each
/// other. Enumerations are plain numbers of 64 bits, so that any value can travel: who receives
/// one from outside checks it.
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>
#include <string_view>
#include <vector>

#include "platform/tellan/tlq_pixel_format.h"

// ---- Sizes and places

/// Nothing by default. A size without a height is a row, one without a depth is flat.
struct TLQSize {
    constexpr TLQSize() = default;
    constexpr TLQSize(std::uint64_t width, std::uint64_t height = 1, std::uint64_t depth = 1)
        : width(width), height(height), depth(depth) {}

    std::uint64_t width = 0, height = 0, depth = 0;
    friend constexpr bool operator==(const TLQSize&, const TLQSize&) = default;
};

struct TLQOrigin {
    std::uint64_t x = 0, y = 0, z = 0;
    friend constexpr bool operator==(const TLQOrigin&, const TLQOrigin&) = default;
};

struct TLQRegion {
    TLQOrigin origin;
    TLQSize size;
    friend constexpr bool operator==(const TLQRegion&, const TLQRegion&) = default;
};
static_assert(sizeof(TLQRegion) == 48);

struct TLQRange {
    std::uint64_t location = 0, length = 0;
    friend constexpr bool operator==(const TLQRange&, const TLQRange&) = default;
};

struct TLQSizeAndAlign {
    std::uint64_t size = 0, align = 0;
    friend constexpr bool operator==(const TLQSizeAndAlign&, const TLQSizeAndAlign&) = default;
};

struct TLQAccelerationStructureSizes {
    std::uint64_t accelerationStructureSize = 0, buildScratchBufferSize = 0,
                  refitScratchBufferSize = 0;
};

/// Bytes of GPU memory; a length of 0 stands for none.
struct TLQ4BufferRange {
    std::uint64_t address = 0, length = 0;
    friend constexpr bool operator==(const TLQ4BufferRange&, const TLQ4BufferRange&) = default;
};

struct TLQViewport {
    double originX = 0, originY = 0, width = 0, height = 0, znear = 0, zfar = 1;
};

struct TLQScissorRect {
    std::uint64_t x = 0, y = 0, width = 0, height = 0;
};

using TLQClearColor = std::array<double, 4>;

struct TLQPoint {
    float x = 0, y = 0;
    friend constexpr bool operator==(const TLQPoint&, const TLQPoint&) = default;
};

struct TLQVertexAmplificationViewMapping {
    std::uint32_t viewportArrayIndexOffset = 0, renderTargetArrayIndexOffset = 0;
};

/// The sizes of a tensor, or its strides, innermost dimension first.
class TLQTensorExtents {
public:
    static constexpr std::uint64_t maxRank = 16;

    /// What the driver reads at once.
    struct Internal {
        std::uint64_t rank = 0;
        std::uint64_t extent[maxRank] = {};
        friend constexpr bool operator==(const Internal&, const Internal&) = default;
    };

    constexpr TLQTensorExtents() = default;
    constexpr TLQTensorExtents(std::initializer_list<std::uint64_t> extents) {
        for (const auto value : extents) {
            if (_extents.rank < maxRank) _extents.extent[_extents.rank++] = value;
        }
    }
    constexpr explicit TLQTensorExtents(const Internal& extents) : _extents(extents) {}

    constexpr std::uint64_t rank() const { return _extents.rank; }
    constexpr std::uint64_t operator[](std::uint64_t dimension) const {
        return dimension < _extents.rank ? _extents.extent[dimension] : 0;
    }
    constexpr const Internal& tensorExtentsInternal() const { return _extents; }
    friend constexpr bool operator==(const TLQTensorExtents&, const TLQTensorExtents&) = default;

private:
    Internal _extents;
};

struct TLQTensorSlice {
    TLQTensorExtents origin, dimensions;
};

// ---- Texture swizzles

enum TLQTextureSwizzle : std::uint8_t {
    TLQTextureSwizzleZero,
    TLQTextureSwizzleOne,
    TLQTextureSwizzleRed,
    TLQTextureSwizzleGreen,
    TLQTextureSwizzleBlue,
    TLQTextureSwizzleAlpha,
};

struct TLQTextureSwizzleChannels {
    std::uint8_t red = TLQTextureSwizzleRed, green = TLQTextureSwizzleGreen,
                 blue = TLQTextureSwizzleBlue, alpha = TLQTextureSwizzleAlpha;
    friend constexpr bool operator==(const TLQTextureSwizzleChannels&,
                                     const TLQTextureSwizzleChannels&) = default;
};

/// One byte a channel, red in the lowest.
constexpr std::uint32_t TLQTextureSwizzleChannelsToKey(TLQTextureSwizzleChannels channels) {
    return std::uint32_t(channels.red) | std::uint32_t(channels.green) << 8 |
           std::uint32_t(channels.blue) << 16 | std::uint32_t(channels.alpha) << 24;
}
constexpr TLQTextureSwizzleChannels TLQTextureSwizzleKeyToChannels(std::uint32_t key) {
    return {std::uint8_t(key), std::uint8_t(key >> 8), std::uint8_t(key >> 16),
            std::uint8_t(key >> 24)};
}
constexpr std::uint32_t TLQTextureSwizzleIdentity = TLQTextureSwizzleChannelsToKey({});

// ---- Textures and memory

enum TLQTextureType : std::uint64_t {
    TLQTextureType1D,
    TLQTextureType1DArray,
    TLQTextureType2D,
    TLQTextureType2DArray,
    TLQTextureType2DMultisample,
    TLQTextureTypeCube,
    TLQTextureTypeCubeArray,
    TLQTextureType3D,
    TLQTextureType2DMultisampleArray,
    TLQTextureTypeTextureBuffer,
};

enum TLQStorageMode : std::uint64_t {
    TLQStorageModeShared,
    TLQStorageModeManaged,
    TLQStorageModePrivate,
    TLQStorageModeMemoryless,
};

enum TLQCPUCacheMode : std::uint64_t {
    TLQCPUCacheModeDefault,
    TLQCPUCacheModeWriteCombined,
};

enum TLQHazardTrackingMode : std::uint64_t {
    TLQHazardTrackingModeDefault,  ///< tracked, in heaps, too
    TLQHazardTrackingModeUntracked,
    TLQHazardTrackingModeTracked,
};

/// One word with the three modes and single flags.
enum TLQResourceOptions : std::uint64_t {
    TLQResourceOptionsCPUCacheModeMask = 0xF,
    TLQResourceOptionsStorageModeMask = 0xF0,
    TLQResourceOptionsHazardTrackingModeMask = 0x300,

    TLQResourceOptionsCPUCacheModeWriteCombined = 0x1,
    TLQResourceOptionsStorageModeShared = 0x00,
    TLQResourceOptionsStorageModeManaged = 0x10,
    TLQResourceOptionsStorageModePrivate = 0x20,
    TLQResourceOptionsStorageModeMemoryless = 0x30,
    TLQResourceOptionsHazardTrackingModeUntracked = 0x100,
    TLQResourceOptionsHazardTrackingModeTracked = 0x200,
    TLQResourceOptionsMapForCPU = 0x20000,      ///< private memory gets a CPU address all the same
    TLQResourceOptionsNoCPUMapping = 0x80000,   ///< never a CPU address
    TLQResourceOptionsNotExecutable = 0x800000  ///< of indirect command buffers
};

constexpr std::uint64_t TLQResourceOptionsCPUCacheMode(std::uint64_t options) {
    return options & TLQResourceOptionsCPUCacheModeMask;
}
constexpr std::uint64_t TLQResourceOptionsStorageMode(std::uint64_t options) {
    return (options & TLQResourceOptionsStorageModeMask) >> 4;
}
constexpr std::uint64_t TLQResourceOptionsHazardTrackingMode(std::uint64_t options) {
    return (options & TLQResourceOptionsHazardTrackingModeMask) >> 8;
}
constexpr std::uint64_t TLQResourceOptionsWithCPUCacheMode(std::uint64_t options,
                                                           std::uint64_t mode) {
    return (options & ~TLQResourceOptionsCPUCacheModeMask) |
           (mode & TLQResourceOptionsCPUCacheModeMask);
}
constexpr std::uint64_t TLQResourceOptionsWithStorageMode(std::uint64_t options,
                                                          std::uint64_t mode) {
    return (options & ~TLQResourceOptionsStorageModeMask) |
           (mode << 4 & TLQResourceOptionsStorageModeMask);
}
constexpr std::uint64_t TLQResourceOptionsWithHazardTrackingMode(std::uint64_t options,
                                                                 std::uint64_t mode) {
    return (options & ~TLQResourceOptionsHazardTrackingModeMask) |
           (mode << 8 & TLQResourceOptionsHazardTrackingModeMask);
}

enum TLQPurgeableState : std::uint64_t {
    TLQPurgeableStateKeepCurrent = 1,
    TLQPurgeableStateNonVolatile = 2,
    TLQPurgeableStateVolatile = 3,
    TLQPurgeableStateEmpty = 4,
};

enum TLQTextureUsage : std::uint64_t {
    TLQTextureUsageShaderRead = 0x1,
    TLQTextureUsageShaderWrite = 0x2,
    TLQTextureUsageRenderTarget = 0x4,
    TLQTextureUsagePixelFormatView = 0x10,
    TLQTextureUsageShaderAtomic = 0x20,
    TLQTextureUsageCompressedShaderWrite = 0x4000,
};

enum TLQSparsePageSize : std::uint64_t {
    TLQSparsePageSizeNone = 0,
    TLQSparsePageSize16 = 101,  ///< KiB
    TLQSparsePageSize64 = 102,
    TLQSparsePageSize256 = 103,
};

enum TLQHeapType : std::uint64_t { TLQHeapTypeAutomatic, TLQHeapTypePlacement, TLQHeapTypeSparse };

enum TLQTextureCompressionMode : std::uint64_t {
    TLQTextureCompressionModeDefault,
    /// Also where the usage allows views of other formats. Through views with other channels,
    /// programs misread the texture.
    TLQTextureCompressionModeAlways,
    TLQTextureCompressionModeNever,
};

// ---- Samplers, depth and stencil

/// Also compares in the control flow of compute encoders.
enum TLQCompareFunction : std::uint64_t {
    TLQCompareFunctionNever,
    TLQCompareFunctionLess,
    TLQCompareFunctionEqual,
    TLQCompareFunctionLessEqual,
    TLQCompareFunctionGreater,
    TLQCompareFunctionNotEqual,
    TLQCompareFunctionGreaterEqual,
    TLQCompareFunctionAlways,
};

enum TLQStencilOperation : std::uint64_t {
    TLQStencilOperationKeep,
    TLQStencilOperationLast = 7,
};

enum TLQSamplerAddressMode : std::uint64_t {
    TLQSamplerAddressModeClampToEdge,
    TLQSamplerAddressModeMirrorClamp,
    TLQSamplerAddressModeRepeat,
    TLQSamplerAddressModeMirrorRepeat,
    TLQSamplerAddressModeClampToZero,
    TLQSamplerAddressModeClampToBorder,
};

enum TLQSamplerFilter : std::uint64_t { TLQSamplerFilterNearest, TLQSamplerFilterLinear };

enum TLQSamplerMipFilter : std::uint64_t {
    TLQSamplerMipFilterNone,
    TLQSamplerMipFilterNearest,
    TLQSamplerMipFilterLinear,
};

enum TLQSamplerBorderColor : std::uint64_t {
    TLQSamplerBorderColorTransparentBlack,
    TLQSamplerBorderColorOpaqueBlack,
    TLQSamplerBorderColorOpaqueWhite,
    TLQSamplerBorderColorCustom,
};

// ---- Render passes and draws

enum TLQLoadAction : std::uint64_t { TLQLoadActionDontCare, TLQLoadActionLoad, TLQLoadActionClear };

enum TLQStoreAction : std::uint64_t {
    TLQStoreActionDontCare,
    TLQStoreActionStore,
    TLQStoreActionResolve,
    TLQStoreActionStoreAndResolve,
    TLQStoreActionUnknown,  ///< decided before the encoder ends
    TLQStoreActionCustomSampleDepthStore,
};

enum TLQBlendingState : std::uint64_t {
    TLQBlendingStateOff,
    TLQBlendingStateOn,
    TLQBlendingStateUnspecialized,
};

enum TLQBlendFactor : std::uint64_t {
    TLQBlendFactorZero,
    TLQBlendFactorOne,
    TLQBlendFactorUnspecialized = 19,
};

enum TLQBlendOperation : std::uint64_t {
    TLQBlendOperationAdd,
    TLQBlendOperationUnspecialized = 5,
};

enum TLQColorWriteMask : std::uint64_t {
    TLQColorWriteMaskNone = 0,
    TLQColorWriteMaskAll = 15,
    TLQColorWriteMaskUnspecialized = 16,
};

enum TLQMutability : std::uint64_t { TLQMutabilityImmutable = 1 };

enum TLQColorAttachmentMappingState : std::uint64_t {
    TLQColorAttachmentMappingStateIdentity,
    TLQColorAttachmentMappingStateBoundLate,  ///< the render pass decides
    TLQColorAttachmentMappingStateMapped,
    TLQColorAttachmentMappingStateUnspecialized,
};

enum TLQPrimitiveType : std::uint64_t {
    TLQPrimitiveTypePoint,
    TLQPrimitiveTypeLine,
    TLQPrimitiveTypeLineStrip,
    TLQPrimitiveTypeTriangle,
    TLQPrimitiveTypeTriangleStrip,
};

enum TLQIndexType : std::uint64_t { TLQIndexTypeUInt16, TLQIndexTypeUInt32 };

enum TLQTriangleFillMode : std::uint64_t {
    TLQTriangleFillModeFill,
    TLQTriangleFillModeLines,
    TLQTriangleFillModePoints,
};

enum TLQDepthClipMode : std::uint64_t { TLQDepthClipModeClip, TLQDepthClipModeClamp };

/// Counts are added to what the place has. Nothing is rasterized on this host, so each draw counts
/// all pixels of its pass.
enum TLQVisibilityResultMode : std::uint64_t {
    TLQVisibilityResultModeOff,
    TLQVisibilityResultModeBoolean,
    TLQVisibilityResultModeCounting,
};

// ---- Stages, order, commands

/// The GPU may run the vertices of all draws of a pass before its first pixels. A barrier of the
/// encoder, from pixels to vertices, splits the pass between two draws. Where attachments have no
/// memory, it cannot be split.
enum TLQRenderStages : std::uint64_t {
    TLQRenderStagesVertex = 1,
    TLQRenderStagesFragment = 2,
    TLQRenderStagesTile = 4,
    TLQRenderStagesObject = 8,
    TLQRenderStagesMesh = 16,
};

/// The lowest five bits are those of `TLQRenderStages`.
enum TLQ4Stages : std::uint64_t {
    TLQ4StagesResourceState = 1ull << 26,
    TLQ4StagesDispatch = 1ull << 27,
    TLQ4StagesBlit = 1ull << 28,
    TLQ4StagesAccelerationStructure = 1ull << 29,
    TLQ4StagesMachineLearning = 1ull << 30,
    TLQ4StagesAll = 0x7FFF'FFFF'FFFF'FFFF,
};

enum TLQResourceUsage : std::uint64_t {
    TLQResourceUsageRead = 1,
    TLQResourceUsageWrite = 2,
    TLQResourceUsageSample = 4,
};

/// Other numbers stand for all other memory.
enum TLQBarrierScope : std::uint64_t { TLQBarrierScopeRenderTargets = 4 };

enum TLQ4BarrierOptions : std::uint64_t { TLQ4BarrierOptionsImmediateVisibility = 2 };

/// For a pass in several parts, which are committed together and draw to the same attachments. The
/// GPU may begin with the vertices of all of them. Barriers of the queue do not change that, but
/// `barrierAfterEncoderStages` does, also in front of a part's draws.
enum TLQ4RenderEncoderOptions : std::uint64_t {
    TLQ4RenderEncoderOptionsSuspending = 1,
    TLQ4RenderEncoderOptionsResuming = 2,
};

enum TLQDispatchType : std::uint64_t { TLQDispatchTypeSerial, TLQDispatchTypeConcurrent };

/// Of copies between buffers and textures with both halves. Without it, they take depth.
enum TLQBlitOptions : std::uint64_t { TLQBlitOptionsStencil = 2 };

enum TLQIndirectCommandType : std::uint64_t {
    TLQIndirectCommandTypeDraw = 1,
    TLQIndirectCommandTypeDrawIndexed = 2,
    TLQIndirectCommandTypeDrawPatches = 4,
    TLQIndirectCommandTypeDrawIndexedPatches = 8,
    TLQIndirectCommandTypeDispatchThreadgroups = 32,
    TLQIndirectCommandTypeDispatchThreads = 64,
    TLQIndirectCommandTypeDrawMeshThreadgroups = 128,
    TLQIndirectCommandTypeDrawMeshThreads = 256,
};

// ---- Functions and their arguments

enum TLQFunctionType : std::uint64_t {
    TLQFunctionTypeVertex = 1,
    TLQFunctionTypeFragment = 2,
    TLQFunctionTypeKernel = 3,  ///< tile functions too
    TLQFunctionTypeVisible = 5,
    TLQFunctionTypeIntersection = 6,
    TLQFunctionTypeMesh = 7,
    TLQFunctionTypeObject = 8,
};

enum TLQDataType : std::uint64_t {
    TLQDataTypeNone = 0,
    TLQDataTypeStruct = 1,
    TLQDataTypeArray = 2,
    TLQDataTypeFloat = 3,
    TLQDataTypeHalf = 16,
    TLQDataTypeInt = 29,
    TLQDataTypeUInt = 33,
    TLQDataTypeShort = 37,
    TLQDataTypeUShort = 41,
    TLQDataTypeChar = 45,
    TLQDataTypeUChar = 49,
    TLQDataTypeTexture = 58,
    TLQDataTypeSampler = 59,
    TLQDataTypePointer = 60,
    TLQDataTypeRenderPipeline = 78,
    TLQDataTypeComputePipeline = 79,
    TLQDataTypeIndirectCommandBuffer = 80,
    TLQDataTypeULong = 85,
    TLQDataTypeVisibleFunctionTable = 115,
    TLQDataTypeIntersectionFunctionTable = 116,
    TLQDataTypePrimitiveAccelerationStructure = 117,
    TLQDataTypeInstanceAccelerationStructure = 118,
    TLQDataTypeBFloat = 121,
    TLQDataTypeDepthStencilState = 139,
    TLQDataTypeTensor = 140,
    TLQDataTypeInt4 = 143,
    TLQDataTypeUInt4 = 144,
};

enum TLQArgumentType : std::uint64_t {
    TLQArgumentTypeBuffer = 0,
    TLQArgumentTypeTexture = 2,
    TLQArgumentTypeSampler = 3,
    TLQArgumentTypeConstant = 4,
    TLQArgumentTypeIndirectCommandBuffer = 21,
    /// Up to the last one: function tables and acceleration structures, all laid out alike.
    TLQArgumentTypeFirstTable = 23,
    TLQArgumentTypeLastTable = 27,
    TLQArgumentTypeTensor = 37,
};

/// Kinds of index that the driver hands out for resources.
enum TLQResourceType : std::uint64_t {
    TLQResourceTypeTexture = 0,
    TLQResourceTypeSampler = 1,
    TLQResourceTypePipeline = 4,
    TLQResourceTypeIndirectCommandBuffer = 5,
    TLQResourceTypeVisibleFunctionTable = 6,
    TLQResourceTypeIntersectionFunctionTable = 7,
    TLQResourceTypeAccelerationStructure = 8,
    TLQResourceTypeTensor = 9,
};

// ---- Compiler and pipelines

enum TLQCompilerError : std::uint64_t {
    TLQCompilerErrorNoError,
    TLQCompilerErrorFatal,
    TLQCompilerErrorCompilation,
    TLQCompilerErrorTimeout,
    TLQCompilerErrorArchiveLookup,
};

enum TLQFunctionOption : std::uint64_t {
    TLQFunctionOptionCompileToBinary = 1,
    TLQFunctionOptionFailOnBinaryArchiveMiss = 4,
};

enum TLQPipelineOption : std::uint64_t {
    TLQPipelineOptionReflection = 0x330003,
    TLQPipelineOptionFailOnBinaryArchiveMiss = 1ull << 2,
    TLQPipelineOptionNoReflection = 1ull << 15,
    TLQPipelineOptionPerformanceStatistics = 1ull << 18,
    TLQPipelineOptionPostVertexDump = 1ull << 19,
    TLQPipelineOptionConstantSamplers = 1ull << 21,
    TLQPipelineOptionCompileTimeStatistics = 1ull << 22,
    TLQPipelineOptionShaderValidation = 1ull << 24,
    TLQPipelineOptionResourcePatchingInstrumentation = 1ull << 30,
    TLQPipelineOptionResourceUsageInstrumentation = 1ull << 31,
    TLQPipelineOptionPostMeshDump = 1ull << 33,
    TLQPipelineOptionArchiveOnly = 1ull << 34,
};

// ---- Counters and statistics. The value of each text is its name.

enum TLQ4CounterHeapType : std::uint64_t { TLQ4CounterHeapTypeTimestamp = 1 };

enum TLQ4CompilerTaskStatus : std::uint64_t { TLQ4CompilerTaskStatusComplete = 3 };

enum TLQCommandEncoderErrorState : std::uint64_t { TLQCommandEncoderErrorStateUnknown = 1 };

#define TLQ_TEXT(name) inline constexpr std::string_view name = #name
TLQ_TEXT(TLQCommonCounterSetTimestamp);
TLQ_TEXT(TLQCommonCounterTimestamp);
TLQ_TEXT(TLQCounterSetDescriptionTimestamp);
TLQ_TEXT(TLQCounterDescriptionTimestamp);

TLQ_TEXT(TLQCompileTimeStatisticsKeyFunctionName);
TLQ_TEXT(TLQCompileTimeStatisticsKeyOptimization);
TLQ_TEXT(TLQCompileTimeStatisticsKeyCachedFunction);
TLQ_TEXT(TLQCompileTimeStatisticsKeyCompilerTotal);
TLQ_TEXT(TLQCompileTimeStatisticsKeyTranslator);
TLQ_TEXT(TLQCompileTimeStatisticsKeyDriverTotal);
TLQ_TEXT(TLQCompileTimeStatisticsKeyBackend);
TLQ_TEXT(TLQCompileTimeStatisticsKeyTLQCompilerService);
TLQ_TEXT(TLQCompileTimeStatisticsKeyPipelineTotal);
TLQ_TEXT(TLQCompileTimeStatisticsKeyPipelinesCompute);
TLQ_TEXT(TLQCompileTimeStatisticsKeyPipelinesRender);

TLQ_TEXT(TLQPipelinePerformanceKeyCompilationTime);
TLQ_TEXT(TLQPipelinePerformanceKeyTemporaryRegisterCount);
TLQ_TEXT(TLQPipelinePerformanceKeyInstructionCount);
TLQ_TEXT(TLQPipelinePerformanceKeyUniformRegisterCount);
TLQ_TEXT(TLQPipelinePerformanceKeyALUCount);
TLQ_TEXT(TLQPipelinePerformanceKeyThreadgroupAtomicCount);
TLQ_TEXT(TLQPipelinePerformanceKeyThreadgroupLoadCount);
TLQ_TEXT(TLQPipelinePerformanceKeyThreadgroupStoreCount);
TLQ_TEXT(TLQPipelinePerformanceKeyDeviceAtomicCount);
TLQ_TEXT(TLQPipelinePerformanceKeyDeviceLoadCount);
TLQ_TEXT(TLQPipelinePerformanceKeyDeviceStoreCount);
TLQ_TEXT(TLQPipelinePerformanceKeyBranchCount);
TLQ_TEXT(TLQPipelinePerformanceKeyTextureReadCount);
TLQ_TEXT(TLQPipelinePerformanceKeyTextureWriteCount);
TLQ_TEXT(TLQPipelinePerformanceKeySpillsCount);
TLQ_TEXT(TLQPipelinePerformanceKeyThreadInvariantSpillsCount);
TLQ_TEXT(TLQPipelinePerformanceKeyWaitCount);
TLQ_TEXT(TLQPipelinePerformanceKeyThreadgroupMemory);
TLQ_TEXT(TLQPipelinePerformanceKeyFP16InstructionCount);
TLQ_TEXT(TLQPipelinePerformanceKeyFP32InstructionCount);
TLQ_TEXT(TLQPipelinePerformanceKeyINT16InstructionCount);
TLQ_TEXT(TLQPipelinePerformanceKeyINT32InstructionCount);
TLQ_TEXT(TLQPipelinePerformanceKeyCompileTimeStatistics);
TLQ_TEXT(TLQPipelinePerformanceKeyVertexShader);
TLQ_TEXT(TLQPipelinePerformanceKeyFragmentShader);

TLQ_TEXT(TLQCounterErrorDomain);
#undef TLQ_TEXT

inline constexpr std::string_view TLQQuenrothErrorDomain = "Quenroth";
/// Of errors about functions, libraries and archives.
inline constexpr std::string_view TLQLibraryErrorDomain = "TLQLibraryErrorDomain";
inline constexpr std::string_view TLQPerformanceStateAssertionDomain =
    "TLQPerformanceStateAssertionDomain";
inline constexpr std::string_view TLQCounterHeapDomain = "TLQCounterHeapDomain";
inline constexpr std::string_view TLQTimestampCounterHeapDomain = "TLQTimestampCounterHeapDomain";
