/*
 * Checks which bits and fields of a program key follow from a pipeline descriptor, the pipeline
 * options and the arguments of each call. Each fixture test makes a UserProgramKeyFactory on a
 * fresh device, changes a descriptor and compares the raw words of the key. The expected words are
 * written as sums of shifted fields, so a field that moves in the key breaks them. The last test
 * needs no device and covers the key for reflection options.
 */
#include "driver/compiler/key_factories.h"

#include <gtest/gtest.h>

#include "tests/device/new_device.h"

namespace Zarn {
namespace {

// The reference points into runtimeDevice, which must therefore be declared first: members are
// initialized in the order of their declaration.
struct KeyFactories : testing::Test {
    Ref<ZarnFenworDevice> runtimeDevice = newDevice();
    Device& device = *runtimeDevice->impl();
    Ref<TLQLibrary> library = TLQLibrary::describe(nullptr, {{.name = "add"}});
};

/// Compiled whole; accesses out of bounds do not fault unless the environment asks for it.
constexpr std::uint32_t plainOptions = 1u << 8;

TEST_F(KeyFactories, ComputeKeysFollowTheDescriptor) {
    const UserProgramKeyFactory plain(device, 0);
    const auto descriptor = platform::make<TLQComputePipelineDescriptor>();
    // The baseline: a descriptor left as it is sets nothing but plainOptions, so the further bits
    // expected below come from the changes made in between.
    const auto untouched = plain.CreateComputeProgramKey(*descriptor, {});
    EXPECT_EQ(untouched.state.options.raw(), plainOptions);
    EXPECT_EQ(untouched.state.stage.raw(), 0u);
    EXPECT_TRUE(untouched.isCacheable());

    // The register count is stored as a number, not as a flag: 64 appears in the options as 64u <<
    // 10. The others show up as single bits.
    descriptor->driverCompilerOptions = {{"maxNumRegisters", 64},
                                         {"disableTextureRWBoundsCheck", true},
                                         {"zarn_enable_stack_shadow", 1},
                                         {"zarn_disable_licm", 1}};
    descriptor->buffers[30].mutability = TLQMutabilityImmutable;
    descriptor->maxTotalThreadsPerThreadgroup = 512;
    descriptor->needsCustomBorderColorSamplers = true;
    descriptor->supportAddingBinaryFunctions = true;
    descriptor->supportIndirectCommandBuffers = true;
    descriptor->textureWriteRoundingMode = 2;
    const UserProgramKeyFactory factory(device, TLQPipelineOptionPerformanceStatistics |
                                                    TLQPipelineOptionShaderValidation |
                                                    TLQPipelineOptionConstantSamplers);
    const auto data = descriptor->newSerializedComputeData();
    const auto key = factory.CreateComputeProgramKey(*descriptor, {data, false});
    EXPECT_EQ(key.state.options.raw(),
              plainOptions | 1 | 1u << 2 | 1u << 3 | 1u << 9 | 64u << 10 | 1u << 27);
    EXPECT_EQ(key.state.stage.raw(), 1u << 1 | 1u << 4 | 1u << 5 | 1u << 8 | 1u << 14);
    EXPECT_EQ(key.state.immutableBuffers, 1u << 30);
    EXPECT_EQ(key.state.maximumThreads, 512u);
    // Of the three options given to the factory, only the one for statistics is kept in this
    // field.
    EXPECT_EQ(key.pipelineOptions, TLQPipelineOptionPerformanceStatistics);
    EXPECT_EQ(key.descriptorData.size(), data->size());
    EXPECT_TRUE(key.getSupportIndirectCommandBuffers());

    // Caching depends on the flag passed with the data and on the functions linked in. An empty
    // set of linked functions does no harm, but a single private function rules caching out.
    EXPECT_FALSE(factory.CreateComputeProgramKey(*descriptor, {data, true}).isCacheable());
    descriptor->linkedFunctions = platform::make<TLQLinkedFunctions>();
    EXPECT_TRUE(factory.CreateComputeProgramKey(*descriptor, {data, false}).isCacheable());
    descriptor->linkedFunctions->privateFunctions = {library->newFunctionWithName("add")};
    EXPECT_FALSE(factory.CreateComputeProgramKey(*descriptor, {data, false}).isCacheable());
}

TEST_F(KeyFactories, SerializedDescriptorsTellPipelinesApart) {
    const auto descriptor = platform::make<TLQComputePipelineDescriptor>();
    const auto other = descriptor->copy();
    // A label changes neither equality nor hash, so pipelines that differ only in it count as the
    // same. A compiler option does change the hash.
    other->label = "other";
    EXPECT_TRUE(descriptor->isEqual(other.get()));
    EXPECT_EQ(descriptor->hash(), other->hash());
    other->driverCompilerOptions["maxNumRegisters"] = 8;
    EXPECT_NE(descriptor->hash(), other->hash());
}

TEST_F(KeyFactories, BlendingOfRenderTargets) {
    const UserProgramKeyFactory factory(device, 0);
    const auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
    auto& attachments = descriptor->colorAttachments;
    for (unsigned i = 0; i < 5; ++i) attachments[i].pixelFormat = TLQPixelFormatBGRA8;
    attachments[1].blendingState = TLQBlendingStateOn;
    attachments[1].alphaBlendOperation = 4;
    // Copied before its factor is opened, so targets 1 and 2 differ in that factor alone: one gets
    // a full blend word, the other only the mark for open.
    attachments[2] = attachments[1];
    attachments[2].sourceRGBBlendFactor = TLQBlendFactorUnspecialized;
    attachments[3].blendingState = TLQBlendingStateUnspecialized;
    attachments[3].writeMask = 8;
    attachments[4].writeMask = TLQColorWriteMaskUnspecialized;
    attachments[5].blendingState = TLQBlendingStateOn;  // without a format

    const auto key = factory.CreateFragmentProgramKey(*descriptor, {}, {}, {}, {});
    const std::uint32_t open = 1u << 27 | 1;
    // Target 0 does not blend, 1 is fully known, 2 and 3 have something unspecialized and 4 has
    // only its write mask open, which leaves blending at 0. Target 5 blends but has no format, so
    // it counts as absent.
    const std::uint32_t expected[] = {
        0, 1 | 2u << 1 | 1u << 6 | 2u << 11 | 1u << 16 | 3u << 21 | 2u << 24, open, open, 0, 0};
    for (unsigned i = 0; i < std::size(expected); ++i) {
        EXPECT_EQ(key.state.blending[i].raw(), expected[i]) << i;
    }
    // One byte for each channel, one bit in it for each target. The lowest byte belongs to mask
    // value 8 and is 0x0F for targets 0 to 3; the next three are 0x07, as target 3 writes only
    // that channel. The fifth byte, 0x10, names target 4, whose mask is open.
    EXPECT_EQ(key.state.writeMasks.raw(), 0x100707070Full);
    EXPECT_EQ(key.state.renderTargetMap, 0x76543210u);

    const auto stateless = factory.CreateFragmentProgramKey(*descriptor, {}, {}, {}, {1, 0, 0});
    // All five targets with a format move to the byte for open masks, 0x1F, and the channel bytes
    // become empty. Blending is open too, even for target 0, which had it off.
    EXPECT_EQ(stateless.state.writeMasks.raw(), 0x1F00000000ull);
    EXPECT_EQ(stateless.state.blending[0].raw(), open);
}

TEST_F(KeyFactories, SeveralSamplesNeedAnotherStrategy) {
    const UserProgramKeyFactory factory(device, 0);
    const auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
    // Returns the strategy that ends up in the key, which need not be the one asked for. The low
    // byte of drawBuffers holds the enabled targets: 0x001 and 0x201 enable target 0, 0x800 none.
    const auto strategy = [&](std::uint32_t asked, std::uint32_t drawBuffers) {
        _CorvicDrawBufferState state;
        state.common = DrawBuffersInCommon::fromRaw(drawBuffers);
        const auto key =
            factory.CreateFragmentProgramKey(*descriptor, state, {}, {}, {0, 0, asked});
        return key.state.stage.get<FragmentStageWord::PrimitiveIDStrategy>();
    };
    testing::internal::CaptureStderr();
    EXPECT_EQ(strategy(2, 0x001), 2u);
    // Bit 9 turns strategy 2 into 1, while 3 is kept under the same bits. Without targets, 7 falls
    // back to 0.
    EXPECT_EQ(strategy(2, 0x201), 1u);
    EXPECT_EQ(strategy(7, 0x800), 0u);
    EXPECT_EQ(strategy(7, 0x800), 0u);
    EXPECT_EQ(strategy(3, 0x201), 3u);
    const auto warnings = testing::internal::GetCapturedStderr();
    const std::string last = "& no render targets, switching to default\n\n";
    EXPECT_NE(warnings.find("switching to conservative acquire"), std::string::npos);
    // The first and the last place agree only if the message does not appear twice, although the
    // same case was asked for two times above.
    EXPECT_EQ(warnings.find(last), warnings.rfind(last));
}

TEST_F(KeyFactories, StagesBeforeTheFragment) {
    const UserProgramKeyFactory factory(device, TLQPipelineOptionPostVertexDump);
    const auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
    descriptor->inputPrimitiveTopology = 1;
    descriptor->clipDistanceEnableMask = 3;
    const auto vertex = factory.CreateVertexProgramKey(*descriptor, {}, {"a", "", true}, true);
    EXPECT_EQ(vertex.state.stage.raw(), 3u | 1u << 14 | 1u << 18 | 1u << 20);
    EXPECT_EQ(vertex.state.options.raw(), plainOptions);
    EXPECT_EQ(vertex.pipelineOptions, TLQPipelineOptionPostVertexDump);
    EXPECT_FALSE(vertex == factory.CreateVertexAnalysisKey(*descriptor));

    // The same descriptor goes on to the mesh and object keys, with topology and clip distances
    // still set. The thread limit comes from it, the 128 payload bytes from the argument.
    descriptor->maxTotalThreadsPerMeshThreadgroup = 64;
    const auto mesh = factory.CreateMeshProgramKey(*descriptor, 128, {}, {"a", "", true}, false);
    EXPECT_EQ(mesh.state.stage.raw(), 1u | 1u << 4 | 1u << 8);
    EXPECT_EQ(mesh.state.maximumThreads, 64u);
    EXPECT_EQ(mesh.state.payloadBytes, 128u);
    // The analysis key lacks even plainOptions, which the program keys carry.
    EXPECT_EQ(factory.CreateMeshAnalysisKey(*descriptor, 128, {}).state.options.raw(), 0u);
    EXPECT_EQ(factory.CreateObjectProgramKey(*descriptor, 0, {}, true, false).state.stage.raw(),
              1u << 1 | 1u << 3);
}

TEST_F(KeyFactories, TilesAndLibraries) {
    const auto descriptor = platform::make<TLQTileRenderPipelineDescriptor>();
    descriptor->colorAttachments[2].pixelFormat = TLQPixelFormatBGRA8;
    descriptor->driverCompilerOptions["maxNumRegisters"] = 8;  // not for tiles
    descriptor->threadgroupSizeMatchesTileSize = true;
    const auto tile = UserProgramKeyFactory(device, 0).CreateTileProgramKey(*descriptor, {}, {});
    // Target 2 is bit 2, so each of the four channel bytes is 0x04. The register limit, which
    // would add 8u << 10, must not appear in the options.
    EXPECT_EQ(tile.state.writeMasks.raw(), 0x04040404u);
    EXPECT_EQ(tile.state.options.raw(), plainOptions);
    EXPECT_EQ(tile.tile.shape.raw(), 1u);

    EXPECT_EQ(UserProgramKeyFactory::CreateDynamicLibraryKey(device, nullptr).options.raw(),
              plainOptions | 1u << 9);
}

TEST(ReflectionKeys, OneForEachSetOfOptions) {
    const auto hash = ReflectionKey::initGPUCompilerSPIOptionsHash;
    // No options give the same key as a default one; otherwise both the name and the value count.
    EXPECT_EQ(hash({}), ReflectionKey());
    EXPECT_NE(hash({{"a", 1}}), ReflectionKey());
    EXPECT_NE(hash({{"a", 1}}), hash({{"a", 2}}));
}

}  // namespace
}  // namespace Zarn
