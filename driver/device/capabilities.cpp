/// What this family of GPUs can do. Nearly every answer is a constant of the hardware.
#include <bit>

#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "platform/runtime/settings.h"

using Zarn::DeviceOptions;

// clang-format off
#define ANSWER(type, name, answer) type ZarnFenworFamilyDevice::name() const { return answer; }

ANSWER(bool, supportsMemorylessRenderTargets,             true)
ANSWER(bool, supports32bpcMSAATextures,                   true)
ANSWER(bool, supportsTexture2DMultisampleArray,           true)
ANSWER(bool, supportsBlackOrWhiteSamplerBorderColors,     true)
ANSWER(bool, supportsMirrorClampToEdgeSamplerMode,        true)
ANSWER(bool, supportsCustomBorderColor,                   true)
ANSWER(bool, supportsSamplerAddressModeClampToHalfBorder, true)
ANSWER(bool, supportsBCTextureCompression,                true)
ANSWER(bool, supportsShaderBarycentricCoordinates,        true)
ANSWER(bool, supportsQueryTextureLOD,                     true)
ANSWER(bool, supportsBufferBoundsChecking,                true)
ANSWER(bool, supportsLargeFramebufferConfigs,             true)
ANSWER(bool, isFloat32FilteringSupported,                 true)
ANSWER(bool, isMsaa32bSupported,                          true)
ANSWER(bool, isASTCPixelFormatsSupported,                 true)
ANSWER(bool, supportsShaderMinLODClamp,                   true)
ANSWER(bool, supportsRenderMemoryBarrier,                 true)
ANSWER(bool, supportsPartialRenderMemoryBarrier,          true)
ANSWER(bool, isTileSizeIndependentVaryingsSupported,      true)
ANSWER(bool, supportsDeadlineProfile,                     true)
ANSWER(bool, supportsComputeCompressedTextureWrite,       true)
ANSWER(bool, supportsVertexAmplification,                 true)
ANSWER(bool, isFramebufferReadSupported,                  true)
ANSWER(bool, isAnisoSampleFixSupported,                   true)
ANSWER(bool, supportsDynamicLibraries,                    true)
ANSWER(bool, supportsTLS,                                 true)
ANSWER(bool, supportsLateEvalEvent,                       true)
ANSWER(bool, supportsGlobalVariableRelocation,            true)
ANSWER(bool, supportsGlobalVariableRelocationRender,      true)
ANSWER(bool, supportsMeshShaders,                         true)
ANSWER(bool, requiresMeshShaderEmulation,                 true)
ANSWER(bool, isFixedLinePointFillDepthGradientSupported,  true)
ANSWER(bool, supportsExplicitVisibilityGroups,            true)
ANSWER(bool, supportsVirtualSubstreams,                   true)
ANSWER(bool, supportsBufferWithAddressRanges,             true)
ANSWER(bool, supportsHeapWithAddressRanges,               true)
ANSWER(bool, supportsPlacementSparse,                     true)
ANSWER(bool, areProgrammableSamplePositionsSupported,     true)
ANSWER(bool, isRTZRoundingSupported,                      true)
ANSWER(bool, requiresRaytracingEmulation,                 true)
ANSWER(bool, supportsCommandQueueBarriers,                true)
ANSWER(bool, supportsFragmentOnlyEncoders,                true)

ANSWER(bool, supportsBufferlessClientStorageTexture,      false)
ANSWER(bool, isMagicMipmapSupported,                      false)
ANSWER(bool, supportsMXU,                                 false)
ANSWER(bool, supportsAtomicUlongVoidMinMax,               false)
ANSWER(bool, supportsAtomicFloat,                         false)
ANSWER(bool, supportsPerPlaneCompression,                 false)
ANSWER(bool, supportsExtendedSamplerLODBiasRange,         false)
ANSWER(bool, supportsStreamingCodecSignaling,             false)
ANSWER(bool, buildBVHForRIA,                              _impl->host.riaBvhGenOverride > 0)

ANSWER(std::uint64_t, maxVertexTextures,                         128)
ANSWER(std::uint64_t, maxFragmentTextures,                       128)
ANSWER(std::uint64_t, maxComputeTextures,                        128)
ANSWER(std::uint64_t, maxIndirectTextures,                       500000)
ANSWER(std::uint64_t, maxIndirectBuffers,                        500000)
ANSWER(std::uint64_t, maxVisibilityQueryOffset,                  262136)
ANSWER(std::uint64_t, deviceLinearTextureAlignmentBytes,         16)
ANSWER(std::uint64_t, deviceLinearReadOnlyTextureAlignmentBytes, 16)
ANSWER(std::uint64_t, linearTextureAlignmentBytes,
       deviceLinearTextureAlignmentBytes())
ANSWER(std::uint64_t, maxThreadgroupMemoryLength,                32768)
ANSWER(std::uint64_t, maxRasterizationRateLayerCount,            2)
ANSWER(std::uint64_t, maximumComputeSubstreams,                  4)
ANSWER(std::uint64_t, featureProfile,                            8)
ANSWER(std::uint64_t, cmdBufArgsSize,                            64)
ANSWER(std::uint64_t, llvmVersion,                               32023)
ANSWER(std::uint64_t, doubleFPConfig,                            0)
ANSWER(std::uint64_t, halfFPConfig,                              14)
ANSWER(std::uint64_t, singleFPConfig,                            84)
ANSWER(std::uint64_t, samplerReductionModeSupport,               0)
ANSWER(std::uint64_t, indirectArgumentBufferCapabilities,        7)
ANSWER(std::uint64_t, getSupportedCommandBufferErrorOptions,     1)
ANSWER(TLQSize,       maxThreadsPerThreadgroup,                  (TLQSize{1024, 1024, 1024}))
ANSWER(std::string,   productName,                               "")

// What follows from other answers, of this class and its base.
ANSWER(bool,          isBCTextureCompressionSupported, supportsBCTextureCompression())
ANSWER(bool,          isLargeMRTSupported,             supportsLargeFramebufferConfigs())
ANSWER(bool,          supportsRaytracing,
       argumentBuffersSupport() != 0 && supportsFunctionPointers())
ANSWER(std::uint64_t, bufferRobustnessSupport,         supportsBufferBoundsChecking() ? 3 : 2)
ANSWER(std::uint64_t, maxInterpolants,                 maxInterpolatedComponents())
ANSWER(bool,          isRGB10A2GammaSupported,         platform::activePlatform() == 2)
ANSWER(bool,          supportsBGR10A2,                 platform::activePlatform() == 2)
ANSWER(std::uint64_t, deviceCreationFlags,             _impl->options.raw())

#undef ANSWER
// clang-format on

bool ZarnFenworFamilyDevice::isDepth24Stencil8PixelFormatSupported() const {
    bool supported;
    Zarn::findEnvVarNum("ZARN_SUPPORT_D24_S8", supported, false);
    return supported;
}

std::uint64_t ZarnFenworFamilyDevice::gpuCoreCount() const {
    if (!_impl) return 0;
    const auto& configuration = _impl->coreConfiguration;
    return configuration.coreMaskValid == 1 ? _impl->coreCount : configuration.coreCount;
}

std::string ZarnFenworFamilyDevice::gpuRevisionName() const {
    static constexpr const char* kZarnGPURevName[] = {"UnknownRev", "A0", "A1", "B0",
                                                      "B1",         "C0", "C1"};
    if (!_impl) return {};
    const std::uint32_t revision = _impl->coreConfiguration.gpuRevision;
    return kZarnGPURevName[revision < std::size(kZarnGPURevName) ? revision : 0];
}

bool ZarnFenworFamilyDevice::supportsPrimitiveType(std::uint64_t type) const { return type <= 6; }
bool ZarnFenworFamilyDevice::supportsVertexAmplificationCount(std::uint64_t count) const {
    return count < 9;
}
bool ZarnFenworFamilyDevice::supportsSampleCount(std::uint64_t count) const {
    return count <= 4 && std::has_single_bit(count);
}
bool ZarnFenworFamilyDevice::supportsTextureWriteRoundingMode(std::uint64_t mode) const {
    return mode <= 2;
}

bool ZarnFenworFamilyDevice::shaderDebugInfoCaching() const {
    return _impl->shaderDebugInfoCaching;
}
void ZarnFenworFamilyDevice::setShaderDebugInfoCaching(bool caching) {
    _impl->shaderDebugInfoCaching = caching;
}
