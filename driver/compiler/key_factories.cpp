#include "driver/compiler/key_factories.h"

#include <array>
#include <cstdio>

#include "driver/common/slot_mask.h"
#include "driver/device/device.h"

ReflectionKey ReflectionKey::initGPUCompilerSPIOptionsHash(const platform::Dictionary& options) {
    if (options.empty()) return {};
    platform::Sha256 digest;
    for (const auto& [name, value] : options) {
        const std::uint64_t entry[] = {platform::valueHash(name), platform::valueHash(value)};
        digest.update(entry, sizeof entry);
    }
    return {digest.finish()};
}

namespace Zarn {
namespace {

bool hasBinaryFunctions(const TLQPipelineStage& stage) {
    return stage.supportAddingBinaryFunctions ||
           (stage.linkedFunctions && !stage.linkedFunctions->binaryFunctions.empty());
}

std::uint64_t immutableBuffers(const TLQPipelineStage& stage) {
    SlotMask mask;
    for (unsigned buffer = 0; buffer < stage.buffers.size(); ++buffer) {
        if (stage.buffers[buffer].mutability == TLQMutabilityImmutable) mask.add(buffer);
    }
    return mask.words[0];
}

/// Only two ways of rounding have a number.
std::uint64_t writeRounding(std::uint64_t textureWriteRoundingMode) {
    return textureWriteRoundingMode <= 2 ? textureWriteRoundingMode : 0;
}

// ---- Compile options

/// What the application's own compiler options ask for.
CompileOptions requestedOptions(const platform::Dictionary& options) {
    return CompileOptions{}
        .set<CompileOptions::UncheckedTextures>(
            platform::get<bool>(options, "disableTextureRWBoundsCheck"))
        .set<CompileOptions::RegisterLimit>(
            platform::get<std::uint32_t>(options, "maxNumRegisters"))
        .set<CompileOptions::StackShadow>(platform::get<bool>(options, "zarn_enable_stack_shadow"));
}

/// The same for all programs of a device.
void setDeviceOptions(CompileOptions& options, const Device& device) {
    options.set<CompileOptions::WholeProgram>()
        .set<CompileOptions::DebugInfoCaching>(device.shaderDebugInfoCaching)
        .set<CompileOptions::OutOfBoundsFault>(
            !device.options.get<DeviceOptions::NoOutOfBoundsFault>());
}

std::uint64_t bufferBounds() {
    using Bounds = ShaderBufferBounds;
    const auto bounds = processOptions().bounds;
    if (bounds.get<Bounds::Checked>()) return bounds.get<Bounds::Checked2>() ? 2 : 1;
    if (bounds.get<Bounds::Unchecked3>()) return bounds.get<Bounds::Unchecked4>() ? 3 : 4;
    return 0;
}

void setPipelineOptions(CompileOptions& options, std::uint64_t pipelineOptions) {
    options
        .set<CompileOptions::PerformanceStatistics>(
            bool(pipelineOptions & TLQPipelineOptionPerformanceStatistics))
        .set<CompileOptions::ShaderValidation>(
            bool(pipelineOptions & TLQPipelineOptionShaderValidation));
}

// Options of a pipeline that make another program of the same function.
constexpr std::uint64_t instrumentation = TLQPipelineOptionPerformanceStatistics |
                                          TLQPipelineOptionResourcePatchingInstrumentation |
                                          TLQPipelineOptionResourceUsageInstrumentation;
constexpr std::uint64_t vertexInstrumentation = instrumentation | TLQPipelineOptionPostVertexDump;

bool isGeometry(const ProgramKey& key) {
    return key.program() == KeyToken::vertexProgram || key.program() == KeyToken::meshProgram ||
           key.program() == KeyToken::objectProgram;
}

}  // namespace

CompileOptions UserProgramKeyFactory::compileOptions(const TLQPipelineSettings& descriptor,
                                                     const TLQPipelineStage& stage,
                                                     bool checksBounds) const {
    auto options = requestedOptions(descriptor.driverCompilerOptions);
    options.set<CompileOptions::BinaryFunctions>(hasBinaryFunctions(stage))
        .set<CompileOptions::BufferBounds>(checksBounds ? bufferBounds() : 0);
    setPipelineOptions(options, _pipelineOptions);
    setDeviceOptions(options, _device);
    return options;
}

void UserProgramKeyFactory::fill(UserProgramKey& key, const TLQPipelineStage& linked,
                                 const Stage& stage) const {
    if (stage.descriptorData) {
        const auto data = stage.descriptorData->span();
        key.descriptorData.assign(data.begin(), data.end());
    }
    const auto& functions = linked.linkedFunctions;
    key.isLinked =
        stage.hasDynamicLibraries ||
        (functions && !(functions->functions.empty() && functions->privateFunctions.empty()));
    key.pipelineOptions =
        _pipelineOptions & (isGeometry(key) ? vertexInstrumentation : instrumentation);
}

DynamicLibraryKey UserProgramKeyFactory::CreateDynamicLibraryKey(
    const Device& device, const TLQComputePipelineDescriptor* descriptor) {
    auto options =
        descriptor ? requestedOptions(descriptor->driverCompilerOptions) : CompileOptions{};
    setDeviceOptions(options, device);
    options.set<CompileOptions::BinaryFunctions>();
    return DynamicLibraryKey(options);
}

// ---- Compute

ComputeProgramKey UserProgramKeyFactory::CreateComputeProgramKey(
    const TLQComputePipelineDescriptor& descriptor, const Stage& stage) const {
    using Word = ComputeStageWord;
    const auto& options = _device.options;
    ComputeProgramKey key;
    fill(key, descriptor, stage);
    key.supportsIndirectCommandBuffers = descriptor.supportIndirectCommandBuffers;
    key.state.immutableBuffers = immutableBuffers(descriptor);
    key.state.maximumThreads = std::uint32_t(descriptor.maxTotalThreadsPerThreadgroup);
    key.state.options =
        compileOptions(descriptor, descriptor, !descriptor.supportIndirectCommandBuffers);
    key.state.stage.set<Word::CustomBorderColors>(descriptor.needsCustomBorderColorSamplers)
        .set<Word::SplitDispatches>(options.get<DeviceOptions::SplitDispatches>())
        .set<Word::WriteRounding>(writeRounding(descriptor.textureWriteRoundingMode))
        .set<Word::BinaryFunctions>(hasBinaryFunctions(descriptor))
        .set<Word::SimdBarrier>(options.get<DeviceOptions::SimdBarrier>())
        .set<Word::Bit7>(options.get<DeviceOptions::Compute21>())
        .set<Word::ConstantSamplers>(bool(_pipelineOptions & TLQPipelineOptionConstantSamplers))
        .set<Word::KeepLoops>(
            platform::get<bool>(descriptor.driverCompilerOptions, "zarn_disable_licm"));
    return key;
}

// ---- Vertices, meshes, objects

namespace {

VertexStageWord vertexStage(const TLQRenderPipelineDescriptor& descriptor) {
    using Word = VertexStageWord;
    constexpr std::uint64_t points = 1;
    return Word{}
        .set<Word::ClipDistances>(descriptor.clipDistanceEnableMask)
        .set<Word::PartitionMode>(descriptor.tessellationPartitionMode)
        .set<Word::FactorStepFunction>(descriptor.tessellationFactorStepFunction)
        .set<Word::FactorFormat>(descriptor.tessellationFactorFormat)
        .set<Word::AmplificationMode>(descriptor.vertexAmplificationMode)
        .set<Word::AmplificationCount>(descriptor.maxVertexAmplificationCount)
        .set<Word::CustomBorderColors>(descriptor.needsCustomBorderColorSamplers)
        .set<Word::RasterizedPoints>(descriptor.isRasterizationEnabled &&
                                     descriptor.inputPrimitiveTopology == points)
        .set<Word::BinaryFunctions>(hasBinaryFunctions(descriptor.vertex));
}

}  // namespace

VertexProgramKey UserProgramKeyFactory::CreateVertexAnalysisKey(
    const TLQRenderPipelineDescriptor& descriptor) const {
    VertexProgramKey key;
    key.supportsIndirectCommandBuffers = descriptor.supportIndirectCommandBuffers;
    key.state.immutableBuffers = immutableBuffers(descriptor.vertex);
    key.state.depthCompareClampMask = descriptor.vertexDepthCompareClampMask;
    key.state.options = requestedOptions(descriptor.driverCompilerOptions);
    key.state.options.set<CompileOptions::BinaryFunctions>(hasBinaryFunctions(descriptor.vertex));
    key.state.stage = vertexStage(descriptor).set<VertexStageWord::Analysis>();
    return key;
}

VertexProgramKey UserProgramKeyFactory::CreateVertexProgramKey(
    const TLQRenderPipelineDescriptor& descriptor, const Stage& stage,
    StageVaryings fragmentVaryings, bool fragmentFlag) const {
    using Word = VertexStageWord;
    auto key = CreateVertexAnalysisKey(descriptor);
    fill(key, descriptor.vertex, stage);
    key.state.options =
        compileOptions(descriptor, descriptor.vertex, !descriptor.supportIndirectCommandBuffers);
    key.state.stage.set<Word::Analysis>(false)
        .set<Word::VaryingsFlag>(fragmentVaryings.flag)
        .set<Word::InvariantPositions>(_device.options.get<DeviceOptions::InvariantPositions>())
        .set<Word::FoldMultiplyAdd>(_device.options.get<DeviceOptions::FoldMultiplyAdd>())
        .set<Word::ConstantSamplers>(bool(_pipelineOptions & TLQPipelineOptionConstantSamplers));
    key.fragmentVaryings = std::move(fragmentVaryings);
    key.fragmentFlag = fragmentFlag;
    return key;
}

MeshProgramKey UserProgramKeyFactory::meshKey(const TLQRenderPipelineSettings& descriptor,
                                              std::uint64_t payloadBytes,
                                              const Stage& stage) const {
    MeshProgramKey key;
    fill(key, descriptor.mesh, stage);
    key.supportsIndirectCommandBuffers = descriptor.supportIndirectCommandBuffers;
    key.state.immutableBuffers = immutableBuffers(descriptor.mesh);
    key.state.maximumThreads = std::uint32_t(descriptor.maxTotalThreadsPerMeshThreadgroup);
    key.state.payloadBytes = std::uint32_t(payloadBytes);
    key.state.stage.set<MeshStageWord::AmplificationCount>(descriptor.maxVertexAmplificationCount)
        .set<MeshStageWord::CustomBorderColors>(descriptor.needsCustomBorderColorSamplers);
    return key;
}

MeshProgramKey UserProgramKeyFactory::CreateMeshAnalysisKey(
    const TLQRenderPipelineSettings& descriptor, std::uint64_t payloadBytes,
    const Stage& stage) const {
    // Its compiler learns of no libraries, but of functions.
    auto key = meshKey(descriptor, payloadBytes, {stage.descriptorData});
    key.state.options = requestedOptions(descriptor.driverCompilerOptions);
    key.state.options.set<CompileOptions::BinaryFunctions>(hasBinaryFunctions(descriptor.mesh));
    setPipelineOptions(key.state.options, _pipelineOptions);
    key.state.stage.set<MeshStageWord::Analysis>();
    return key;
}

MeshProgramKey UserProgramKeyFactory::CreateMeshProgramKey(
    const TLQRenderPipelineSettings& descriptor, std::uint64_t payloadBytes, const Stage& stage,
    StageVaryings fragmentVaryings, bool fragmentFlag) const {
    auto key = meshKey(descriptor, payloadBytes, stage);
    key.state.options =
        compileOptions(descriptor, descriptor.mesh, !descriptor.supportIndirectCommandBuffers);
    key.state.stage.set<MeshStageWord::VaryingsFlag>(fragmentVaryings.flag)
        .set<MeshStageWord::NoObjectStage>(!descriptor.objectFunction);
    key.fragmentVaryings = std::move(fragmentVaryings);
    key.fragmentFlag = fragmentFlag;
    return key;
}

ObjectProgramKey UserProgramKeyFactory::CreateObjectProgramKey(
    const TLQRenderPipelineSettings& descriptor, std::uint64_t payloadBytes, const Stage& stage,
    bool firstMeshFlag, bool secondMeshFlag) const {
    ObjectProgramKey key;
    fill(key, descriptor.object, stage);
    key.supportsIndirectCommandBuffers = descriptor.supportIndirectCommandBuffers;
    key.state.immutableBuffers = immutableBuffers(descriptor.object);
    key.state.options =
        compileOptions(descriptor, descriptor.object, !descriptor.supportIndirectCommandBuffers);
    key.state.stage.set<ObjectStageWord::FirstMeshFlag>(firstMeshFlag)
        .set<ObjectStageWord::SecondMeshFlag>(secondMeshFlag)
        .set<ObjectStageWord::AmplificationCount>(descriptor.maxVertexAmplificationCount);
    key.state.maximumThreads = std::uint32_t(descriptor.maxTotalThreadsPerObjectThreadgroup);
    key.state.payloadBytes = std::uint32_t(payloadBytes);
    key.customBorderColors = descriptor.needsCustomBorderColorSamplers;
    return key;
}

// ---- Fragments

namespace {

/// The compiler's number of an operation or function of the API; 0 for one that it does not know.
template <std::size_t Count>
std::uint64_t codeOf(const std::array<std::uint8_t, Count>& codes, std::uint64_t value) {
    return value < Count ? codes[value] : 0;
}

constexpr std::array<std::uint8_t, 16> logicOperations = {1, 15, 4, 12, 16, 10, 2,  14,
                                                          7, 8,  6, 9,  3,  5,  11, 13};
constexpr std::array<std::uint8_t, 8> alphaTestFunctions = {1, 2, 6, 3, 4, 7, 5, 8};
constexpr std::array<std::uint8_t, 5> blendOperations = {3, 4, 5, 1, 2};

bool usesSampleCoverage(const TLQRenderPipelineSettings& descriptor) {
    const bool inverted = descriptor.openGLModeEnabled && descriptor.sampleCoverageInvert;
    return descriptor.sampleMask != 0xFFFFFFFF ||
           descriptor.sampleCoverage != (inverted ? 0.0f : 1.0f);
}

FragmentStageWord fragmentStage(const TLQRenderPipelineSettings& descriptor) {
    using Word = FragmentStageWord;
    Word word;
    word.set<Word::AlphaToCoverage>(descriptor.alphaToCoverageState != 0)
        .set<Word::AlphaToOne>(descriptor.alphaToOneState != 0)
        .set<Word::SampleCoverage>(usesSampleCoverage(descriptor))
        .set<Word::SampleCoverageInvert>(descriptor.openGLModeEnabled &&
                                         descriptor.sampleCoverageInvert)
        .set<Word::PointSmooth16>(descriptor.isPointSmoothEnabled)
        .set<Word::PointSmooth18>(descriptor.isPointSmoothEnabled);
    if (descriptor.isLogicOperationEnabled) {
        word.set<Word::LogicOperationEnabled>().set<Word::LogicOperation>(
            logicOperationCode(descriptor.logicOperation));
    }
    if (descriptor.isAlphaTestEnabled) {
        word.set<Word::AlphaTestEnabled>().set<Word::AlphaTestFunction>(
            codeOf(alphaTestFunctions, descriptor.alphaTestFunction));
    }
    return word;
}

}  // namespace

std::uint64_t logicOperationCode(std::uint64_t operation) {
    return codeOf(logicOperations, operation);
}

BlendWord blendWord(const TLQRenderPipelineColorAttachment& attachment, bool isOpen) {
    using Word = BlendWord;
    const auto open = Word{}.set<Word::Enabled>().set<Word::Open>();
    if (isOpen || attachment.blendingState == TLQBlendingStateUnspecialized) return open;
    if (attachment.blendingState != TLQBlendingStateOn) return {};
    for (const auto operation : {attachment.rgbBlendOperation, attachment.alphaBlendOperation}) {
        if (operation >= TLQBlendOperationUnspecialized) return open;
    }
    for (const auto factor :
         {attachment.sourceRGBBlendFactor, attachment.destinationRGBBlendFactor,
          attachment.sourceAlphaBlendFactor, attachment.destinationAlphaBlendFactor}) {
        if (factor >= TLQBlendFactorUnspecialized) return open;
    }
    return Word{}
        .set<Word::Enabled>()
        .set<Word::SourceRGB>(attachment.sourceRGBBlendFactor + 1)
        .set<Word::DestinationRGB>(attachment.destinationRGBBlendFactor + 1)
        .set<Word::SourceAlpha>(attachment.sourceAlphaBlendFactor + 1)
        .set<Word::DestinationAlpha>(attachment.destinationAlphaBlendFactor + 1)
        .set<Word::OperationRGB>(codeOf(blendOperations, attachment.rgbBlendOperation))
        .set<Word::OperationAlpha>(codeOf(blendOperations, attachment.alphaBlendOperation));
}

namespace {

/// The attachments with a pixel format of which `has` is true, a bit for each.
template <class Predicate>
std::uint64_t attachmentMask(const TLQRenderPipelineColorAttachments& attachments, Predicate has) {
    SlotMask mask;
    for (unsigned index = 0; index < attachments.size(); ++index) {
        const auto& attachment = attachments[index];
        if (attachment.pixelFormat != TLQPixelFormatNone && has(attachment)) mask.add(index);
    }
    return mask.words[0];
}

WriteMaskPlanes writeMasks(const TLQRenderPipelineColorAttachments& attachments, bool isStateless) {
    using Planes = WriteMaskPlanes;
    const auto isOpen = [&](const auto& attachment) {
        return isStateless || attachment.writeMask & TLQColorWriteMaskUnspecialized;
    };
    const auto plane = [&](std::uint64_t bit) {
        return attachmentMask(attachments, [&](const auto& attachment) {
            return !isOpen(attachment) && attachment.writeMask & bit;
        });
    };
    return Planes{}
        .set<Planes::Bit3>(plane(8))
        .set<Planes::Bit2>(plane(4))
        .set<Planes::Bit1>(plane(2))
        .set<Planes::Bit0>(plane(1))
        .set<Planes::Open>(attachmentMask(attachments, isOpen));
}

/// Two strategies do not work with several samples.
std::uint64_t legalPrimitiveIDStrategy(std::uint64_t strategy,
                                       const DrawBuffersInCommon& drawBuffers) {
    using Common = DrawBuffersInCommon;
    const bool isMultisampled = drawBuffers.get<Common::SampleCountLog2>() != 0 ||
                                drawBuffers.get<Common::ColorSampleCountLog2>() != 0;
    if ((strategy != 2 && strategy != 7) || !isMultisampled) return strategy;
    if (drawBuffers.get<Common::Enabled>()) {
        [[maybe_unused]] static const int once = std::fputs(
            "Zarn: WARNING: MSAA & logical translator PRID strategy requested, "
            "switching to conservative acquire\n\n",
            stderr);
        return 1;
    }
    [[maybe_unused]] static const int once = std::fputs(
        "Zarn: WARNING: MSAA & logical translator PRID strategy requested & no render "
        "targets, switching to default\n\n",
        stderr);
    return 0;
}

}  // namespace

FragmentProgramKey UserProgramKeyFactory::CreateFragmentProgramKey(
    const TLQRenderPipelineSettings& descriptor, const _CorvicDrawBufferState& drawBuffers,
    const Stage& stage, StageVaryings vertexVaryings, const FragmentOverrides& overrides) const {
    using More = FragmentOptionsWord;
    const auto stateless = overrides.statelessPipeline;
    FragmentProgramKey key;
    const auto data = descriptor.openGLModeEnabled ? stage.descriptorData : nullptr;
    fill(key, descriptor.fragment, {data, stage.hasDynamicLibraries});
    key.supportsIndirectCommandBuffers = descriptor.supportIndirectCommandBuffers;
    key.drawBuffers = drawBuffers;
    key.vertexVaryings = std::move(vertexVaryings);

    auto& state = key.state;
    state.stage = fragmentStage(descriptor);
    state.stage.set<FragmentStageWord::PrimitiveIDStrategy>(
        legalPrimitiveIDStrategy(overrides.primitiveIDStrategy, drawBuffers.common));
    state.writeMasks = writeMasks(descriptor.colorAttachments, stateless == 1);
    state.immutableBuffers = immutableBuffers(descriptor.fragment);
    for (unsigned index = 0; index < state.blending.size(); ++index) {
        const auto& attachment = descriptor.colorAttachments[index];
        if (attachment.pixelFormat == TLQPixelFormatNone) continue;
        state.blending[index] = blendWord(attachment, stateless == 1 || stateless == 2);
    }
    state.privateWord = descriptor.privateWord;
    state.options =
        compileOptions(descriptor, descriptor.fragment, !descriptor.supportIndirectCommandBuffers);
    const auto mapping = descriptor.colorAttachmentMappingState;
    if (mapping == TLQColorAttachmentMappingStateBoundLate ||
        mapping > TLQColorAttachmentMappingStateUnspecialized) {
        state.renderTargetMap = FragmentContextState::openMap;
    }
    state.more.set<More::OpenGLMode>(descriptor.openGLModeEnabled)
        .set<More::CustomBorderColors>(descriptor.needsCustomBorderColorSamplers)
        .set<More::Discard>(_device.options.get<DeviceOptions::Discard>())
        .set<More::WriteRounding>(writeRounding(descriptor.textureWriteRoundingMode))
        .set<More::BinaryFunctions>(hasBinaryFunctions(descriptor.fragment))
        .set<More::ConstantSamplers>(bool(_pipelineOptions & TLQPipelineOptionConstantSamplers))
        .set<More::StatelessPipeline>(stateless)
        .set<More::LateBoundTargets>(overrides.lateBoundTargets);
    return key;
}

TileProgramKey UserProgramKeyFactory::CreateTileProgramKey(
    const TLQTileRenderPipelineDescriptor& descriptor, const _CorvicDrawBufferState& drawBuffers,
    const Stage& stage) const {
    using Planes = WriteMaskPlanes;
    TileProgramKey key;
    fill(key, descriptor, {nullptr, stage.hasDynamicLibraries});
    key.drawBuffers = drawBuffers;
    const auto present =
        attachmentMask(descriptor.colorAttachments, [](const auto&) { return true; });
    key.state.writeMasks.set<Planes::Bit3>(present)
        .set<Planes::Bit2>(present)
        .set<Planes::Bit1>(present)
        .set<Planes::Bit0>(present);
    key.state.immutableBuffers = immutableBuffers(descriptor);
    key.state.options = compileOptions({}, descriptor, true);
    key.state.more
        .set<FragmentOptionsWord::WriteRounding>(writeRounding(descriptor.textureWriteRoundingMode))
        .set<FragmentOptionsWord::BinaryFunctions>(hasBinaryFunctions(descriptor));
    key.tile.maximumThreads = std::uint32_t(descriptor.maxTotalThreadsPerThreadgroup);
    key.tile.shape.set<TileState::Shape::MatchesTile>(descriptor.threadgroupSizeMatchesTileSize);
    return key;
}

}  // namespace Zarn
