/*
 * Follows a render pass from its descriptor to the words that the hardware is given. The fixture
 * keeps one descriptor, which a case fills in; configure() turns it into masks and clear values,
 * and newFramebuffer() goes on to tile sizes, store states and the programs that run at the start
 * and end of a tile. Both read the descriptor as it stands at the call, so changes have to come
 * first. Store actions that were left open are settled afterwards through StoreActions, and the
 * depth plans and records are built from the framebuffer together with these. Further cases cover
 * tile storage, traces and the validation of descriptors.
 */
#include "driver/render/framebuffer.h"

#include <gtest/gtest.h>

#include <bit>
#include <cstring>

#include "driver/render/fast_clears.h"
#include "driver/render/warp_function.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "driver/submission/data_buffers.h"
#include "platform/gpu/arena.h"
#include "platform/runtime/log.h"
#include "platform/tellan/tlq_rasterization_rate_map.h"
#include "tests/device/new_device.h"
#include "tests/platform/hand_written.h"

namespace {

using namespace Zarn;

constexpr std::uint64_t rgba8 = TLQPixelFormatRGBA8, rgba32f = TLQPixelFormatRGBA32F;

// Most cases share this descriptor and change it in a loop, so a field that one round sets is
// still set in the next unless it is written again.
struct Passes : testing::Test {
    // Textures are 100 x 60 throughout, which is also the size that newFramebuffer() passes on.
    // The members compresses and rotation are read here, so they must be set before the texture is
    // made; a change does not reach textures that exist.
    TLQHeld<GantrelTellanTexture> newTexture(std::uint64_t format, std::uint64_t samples = 1,
                                             std::uint64_t options = 0) {
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->pixelFormat = format;
        descriptor->width = 100;
        descriptor->height = 60;
        descriptor->sampleCount = samples;
        descriptor->textureType = samples > 1 ? TLQTextureType2DMultisample : TLQTextureType2D;
        descriptor->resourceOptions = options;
        descriptor->usage = TLQTextureUsageRenderTarget;
        descriptor->allowGPUOptimizedContents = compresses;
        descriptor->rotation = rotation;
        return device->newTextureWithDescriptor(descriptor.get());
    }
    FramebufferDriverConfig configure(std::uint64_t deviceOptions = 0) const {
        return {pass, DeviceOptions::fromRaw(deviceOptions)};
    }
    // Uses device options of 0. Cases that depend on options go through configure() or build
    // StoreActions themselves.
    Framebuffer newFramebuffer() const { return {*device, configure(), 100, 60}; }

    // Declared before the descriptor, so that it is destroyed after it and outlives the textures
    // that the descriptor refers to.
    const Ref<ZarnFenworDevice> device = newDevice();
    TLQRenderPassDescriptor pass;
    bool compresses = true;
    std::uint64_t rotation = 0;
};

// ---- Configuration

TEST_F(Passes, ActionsBecomeMasks) {
    constexpr std::uint64_t memoryless = TLQResourceOptionsStorageModeMemoryless;
    constexpr std::uint64_t inferLoads = 1 << 16, alsoStore = 1 << 20;
    // Every case has a resolve texture, so the masks depend on the actions, the two option bits,
    // the storage mode and the exact flag alone. A memoryless texture can be neither loaded nor
    // stored, which leaves just the resolve of a store-and-resolve. An action of "don't care" on
    // both sides becomes a load and an open store when loads are inferred, unless the texture has
    // no memory.
    const struct {
        const char* what;
        std::uint64_t load, store, deviceOptions, textureOptions;
        bool exact;
        AttachmentActions expected;  // of one attachment: bit 0
    } cases[] = {
        {"plain", TLQLoadActionLoad, TLQStoreActionStore, 0, 0, false, {.load = 1, .store = 1}},
        {"cleared",
         TLQLoadActionClear,
         TLQStoreActionDontCare,
         0,
         0,
         false,
         {.clear = 1, .dontCare = 1}},
        {"open", TLQLoadActionDontCare, TLQStoreActionUnknown, 0, 0, false, {.deferred = 1}},
        {"resolved",
         TLQLoadActionDontCare,
         TLQStoreActionResolve,
         inferLoads,
         0,
         true,
         {.resolve = 1}},
        {"also stored",
         TLQLoadActionClear,
         TLQStoreActionResolve,
         alsoStore,
         0,
         false,
         {.clear = 1, .store = 1, .resolve = 1}},
        {"nowhere to be stored",
         TLQLoadActionClear,
         TLQStoreActionResolve,
         alsoStore,
         memoryless,
         false,
         {.clear = 1, .resolve = 1}},
        {"without memory",
         TLQLoadActionLoad,
         TLQStoreActionStoreAndResolve,
         0,
         memoryless,
         false,
         {.resolve = 1}},
        {"perhaps wanted",
         TLQLoadActionDontCare,
         TLQStoreActionDontCare,
         inferLoads,
         0,
         false,
         {.load = 1, .deferred = 1}},
        {"nothing to keep",
         TLQLoadActionDontCare,
         TLQStoreActionDontCare,
         inferLoads,
         memoryless,
         false,
         {.dontCare = 1}},
        {"taken literally",
         TLQLoadActionDontCare,
         TLQStoreActionDontCare,
         inferLoads | alsoStore,
         0,
         true,
         {.dontCare = 1}},
    };
    for (const auto& test : cases) {
        auto& color = pass.colorAttachments[0];
        color.texture = newTexture(rgba8, 1, test.textureOptions);
        color.resolveTexture = newTexture(rgba8);
        color.loadAction = test.load;
        color.storeAction = test.store;
        // Switches all inference off: the last case sets both option bits and still gets exactly
        // the "don't care" that it asked for.
        pass.noActionInference = test.exact;
        EXPECT_EQ(configure(test.deviceOptions).actions, test.expected) << test.what;
    }
}

// A store that is still open when the pass ends is decided by looking at the next pass. What
// counts is whether that pass uses the same texture, not at which index, and the resulting mask is
// in terms of the earlier pass.
TEST_F(Passes, WhatIsLeftOpenIsStoredForTheNextPass) {
    constexpr std::uint64_t compares = 1 << 17, stores = 1 << 20;
    constexpr AttachmentMask depth = attachmentBit(depthIndex);
    const auto target = newTexture(rgba8), other = newTexture(rgba8);
    const auto depths = newTexture(TLQPixelFormatDepth32);
    pass.colorAttachments[0].texture = target;
    pass.colorAttachments[0].storeAction = TLQStoreActionUnknown;
    pass.depthAttachment.texture = depths;
    pass.depthAttachment.storeAction = TLQStoreActionUnknown;

    // The first uses the same color texture at index 3, the second a different one at the same
    // index, and the third only the depth texture.
    TLQRenderPassDescriptor elsewhere, apart, depthOnly;
    elsewhere.colorAttachments[3].texture = target;
    apart.colorAttachments[0].texture = other;
    depthOnly.depthAttachment.texture = depths;
    // Without the bit for comparing, the next pass is ignored. With the bit for storing, both
    // attachments are kept even if no pass follows, but the exact flag overrides both bits.
    const struct {
        const char* what;
        std::uint64_t deviceOptions;
        const TLQRenderPassDescriptor* next;
        bool exact;
        AttachmentMask stored;
    } cases[] = {
        {"drawn to at another index", compares, &elsewhere, false, 1},
        {"not drawn to", compares, &apart, false, 0},
        {"only depth", compares, &depthOnly, false, depth},
        {"no pass behind", compares, nullptr, false, 0},
        {"no pass behind, stored anyway", compares | stores, nullptr, false, 1 | depth},
        {"never compared", 0, &elsewhere, false, 0},
        {"taken literally", compares | stores, &elsewhere, true, 0},
    };
    for (const auto& test : cases) {
        pass.noActionInference = test.exact;
        const auto config = configure(test.deviceOptions);
        StoreActions actions(config, 0, false, DeviceOptions::fromRaw(test.deviceOptions));
        actions.settle(config, test.next);
        EXPECT_EQ(actions.masks().store, test.stored) << test.what;
        // Each of the two attachments must end up in exactly one mask. If only the color is
        // stored, the mask of dropped ones holds just the depth bit.
        EXPECT_EQ(actions.masks().dontCare, (1 | depth) & ~test.stored) << test.what;
    }
    // The loop's last case left this set, which would keep the option below from having an effect.
    pass.noActionInference = false;
    const auto config = configure(stores);
    StoreActions decided(config, 0, false, DeviceOptions::fromRaw(stores));
    // An action that was set explicitly must survive settle(): the option would store both
    // attachments, but only the color remains.
    decided.set(depthIndex, TLQStoreActionDontCare, true);
    decided.settle(config, nullptr);
    EXPECT_EQ(decided.masks().store, 1);
}

// Formats with floating or normalized channels get the bits of a float, so 0.5 becomes 0x3F000000
// even for 8-bit channels. Integer formats get integers that are clamped and cut off: for unsigned
// ones, -1 becomes 0 and 3.9 becomes 3, while a signed -1 becomes 0xFFFFFFFF. The counter, unlike
// the words, looks only at channels that the format has.
TEST_F(Passes, ClearColorsAreWrittenAsTheFormatStoresThem) {
    using Counter = TelemetryCounter;
    const struct {
        std::uint64_t format;
        TLQClearColor color;
        std::array<std::uint32_t, 4> words;
        Counter counter;
    } cases[] = {
        {rgba8, {0.5, 0, 0, 1}, {0x3F000000, 0, 0, 0x3F800000}, Counter::ClearColorOtherCount},
        {rgba8,
         {1, 1, 1, 1},
         {0x3F800000, 0x3F800000, 0x3F800000, 0x3F800000},
         Counter::ClearColorAllOnesOpaqueCount},
        {rgba8, {0, 0, 0, 1}, {0, 0, 0, 0x3F800000}, Counter::ClearColorAllZerosOpaqueCount},
        {TLQPixelFormatRGBA32UI,
         {4294967295.0, -1, 3.9, 0},
         {0xFFFFFFFF, 0, 3, 0},
         Counter::ClearColorOtherCount},
        {TLQPixelFormatR32I, {-1, 0, 0, 0}, {0xFFFFFFFF, 0, 0, 0}, Counter::ClearColorOtherCount},
        // Only red is stored, and red is 0.
        {TLQPixelFormatR32F,
         {0, 0.5, 0.5, 1},
         {0, 0x3F000000, 0x3F000000, 0x3F800000},
         Counter::ClearColorAllZerosTranslucentCount},
    };
    for (const auto& test : cases) {
        auto& color = pass.colorAttachments[3];
        color.texture = newTexture(test.format);
        color.loadAction = TLQLoadActionClear;
        color.clearColor = test.color;
        const auto attachment = configure().attachments[3];
        EXPECT_EQ(attachment.clearWords, test.words) << test.format;
        EXPECT_EQ(attachment.clearColorCounter, test.counter) << test.format;
    }
}

TEST_F(Passes, DefaultsHoldWhereAttachmentsSayNothing) {
    pass.defaultRasterSampleCount = 4;
    // More layers than 2048 are cut to that number, and the length of 0 further down counts as one
    // layer.
    pass.renderTargetArrayLength = 5000;
    auto config = configure();
    EXPECT_EQ(config.compilerConfig.colorSampleCount, 4u);
    EXPECT_EQ(config.layerCount, 2048u);
    EXPECT_EQ(config.stencilFilter, 1u);

    pass.renderTargetArrayLength = 0;
    // The default of 4 samples is still set, but an attachment's own count goes before it, so 2 is
    // expected.
    pass.depthAttachment.texture = newTexture(TLQPixelFormatDepth32, 2);
    // Out of range on purpose; the clear value must be clamped to 1.0.
    pass.depthAttachment.clearDepth = 1.5;
    config = configure();
    EXPECT_EQ(config.layerCount, 1u);
    EXPECT_EQ(config.compilerConfig.rasterSampleCount, 2u);
    EXPECT_EQ(config.attachments[depthIndex].clearWords[0], std::bit_cast<std::uint32_t>(1.0f));
    EXPECT_EQ(config.stencilFilter, 1u);
}

TEST_F(Passes, BlitsSayOneThingForAllTheirTextures) {
    const auto first = newTexture(rgba8, 4), second = newTexture(rgba8, 4);
    const auto imageOf = [](const auto& texture) {
        return AttachmentImage{texture.get(),
                               static_cast<ZarnFenworFamilyTexture*>(texture.get())->impl()};
    };
    const AttachmentImage images[] = {imageOf(first), imageOf(second)};
    // For blits there is no descriptor: one set of actions holds for all images, and the sample
    // count is that of the textures. Both a clear and a load are asked for here, and the clear
    // wins, as no load bit is expected. Two images make the masks 3, and the clear word 7 is
    // repeated in all four channels.
    const FramebufferDriverConfig config(images, {.clear = 7, .load = true, .store = true});
    EXPECT_EQ(config.actions, (AttachmentActions{.clear = 3, .store = 3}));
    EXPECT_EQ(config.attachments[1].clearWords, (std::array<std::uint32_t, 4>{7, 7, 7, 7}));
    EXPECT_EQ(config.compilerConfig.rasterSampleCount, 4u);
}

// ---- Attachments

TEST_F(Passes, TexturesAreDrawnAsTheyAreStored) {
    // The six numbers {a, b, c, d, e, f} take (x, y) to (ax + cy + e, bx + dy + f). Rotation 1 is
    // {0, 1, -1, 0, 60, 0}, so (100, 60) lands on (0, 100), inside a texture stored as 60 x 100. A
    // flip comes before the rotation: with y replaced by 60 - y, rotation 1 turns (x, y) into (y,
    // x), which is the transform of rotation 4 and is expected in the last row.
    const struct {
        std::uint64_t rotation;
        bool flipped;
        AttachmentTransform expected;
    } cases[] = {
        {0, false, {1, 0, 0, 1, 0, 0}},      {1, false, {0, 1, -1, 0, 60, 0}},
        {2, false, {-1, 0, 0, -1, 100, 60}}, {3, false, {0, -1, 1, 0, 0, 100}},
        {4, false, {0, 1, 1, 0, 0, 0}},      {0, true, {1, 0, 0, -1, 0, 60}},
        {1, true, {0, 1, 1, 0, 0, 0}},
    };
    for (const auto& test : cases) {
        rotation = test.rotation;
        pass.colorAttachments[0].texture = newTexture(rgba8);
        pass.colorAttachments[0].verticalFlip = test.flipped;
        EXPECT_EQ(newFramebuffer().backgroundDriverArguments().transforms[0], test.expected)
            << test.rotation << test.flipped;
    }
}

TEST_F(Passes, LinearTexturesAreStoredUpsideDown) {
    const auto buffer = device->newBufferWithLength(1 << 16, 0);
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = rgba8;
    descriptor->width = 100;
    descriptor->height = 60;
    descriptor->usage = TLQTextureUsageRenderTarget;
    auto& color = pass.colorAttachments[0];
    color.texture = newTexture(rgba8, 4);
    // A texture inside a buffer lies there row by row. Its rows need 100 x 4 = 400 bytes, and the
    // stride of 512 leaves room for them.
    color.resolveTexture = buffer->newTextureWithDescriptor(descriptor.get(), 0, 512);
    ASSERT_TRUE(color.resolveTexture);
    for (const bool flipped : {false, true}) {
        color.verticalFlip = flipped;
        // Store states 0 to 7 belong to the color textures and those from 8 on to their resolve
        // textures, so 8 is the resolve of the first attachment. The flip must appear in that
        // state's option.
        const auto shape = StoreShape::fromRaw(newFramebuffer().storeStates[8][0]);
        EXPECT_EQ(shape.get<StoreShape::LinearOption>() != 0, flipped);
    }
}

TEST_F(Passes, TheTileEncodesGammaOnceAndPacksIntegers) {
    pass.colorAttachments[0].texture = newTexture(TLQPixelFormatSRGBA8, 4);
    pass.colorAttachments[0].resolveTexture = newTexture(TLQPixelFormatSRGBA8);
    pass.colorAttachments[1].texture = newTexture(TLQPixelFormatRGB10_A2UI, 4);
    const auto states = newFramebuffer().storeStates;
    // Samples and resolved pixels have the same sRGB format, yet the transfer is on only in the
    // state of the resolve, so that gamma is not applied to the samples a second time.
    EXPECT_EQ(StoreMemory::fromRaw(states[0][1]).get<StoreMemory::Transfer>(), 0u);
    EXPECT_EQ(StoreMemory::fromRaw(states[8][1]).get<StoreMemory::Transfer>(), 1u);
    const auto packed = StoreShape::fromRaw(states[1][0]);
    EXPECT_EQ(packed.get<StoreShape::Format>(), 35u);
    EXPECT_EQ(packed.get<StoreShape::ComponentType>(), 3u);
}

TEST_F(Passes, FacesOfCubesAreLayers) {
    const auto cube = platform::make<TLQTextureDescriptor>();
    cube->textureType = TLQTextureTypeCube;
    cube->pixelFormat = rgba8;
    cube->width = cube->height = 64;
    cube->mipmapLevelCount = 3;
    cube->usage = TLQTextureUsageRenderTarget;
    auto& color = pass.colorAttachments[0];
    color.texture = device->newTextureWithDescriptor(cube.get());
    // Slice 4 is a face of the cube. The image must be seen as a 2D array, so that the face can be
    // picked as layer 4; its extent of 5 is the six faces less one.
    color.slice = 4;
    color.level = 1;
    const auto framebuffer = newFramebuffer();
    const auto& image = framebuffer.backgroundArguments().images[0];
    const auto shape = ImageShape::fromRaw(image[0]);
    EXPECT_EQ(shape.get<ImageShape::Kind>(), std::uint64_t(ImageKind::d2Array));
    // The view is narrowed to the one level that is drawn to, so first and last are both 1
    // although the texture has three.
    EXPECT_EQ(shape.get<ImageShape::FirstLevel>(), 1u);
    EXPECT_EQ(shape.get<ImageShape::LastLevel>(), 1u);
    EXPECT_EQ(ImageMemory::fromRaw(image[1]).get<ImageMemory::Extent>(), 5u);
    EXPECT_EQ(framebuffer.backgroundDriverArguments().layers[0], 4);
}

// ---- Tiles

TEST(Tiles, ShrinkWithWhatTheyKeep) {
    // The first choice is 32 x 32, and the tile shrinks until samples and threadgroup memory fit.
    // With 8 bytes and 28672 of threadgroup memory, 32 x 32 would need 8192 + 28672 = 36864 bytes,
    // while 32 x 16 needs 4096 + 28672 = 32768 and is taken. The smallest tile may hold more: 64
    // bytes at 4 samples make 65536 in 16 x 16, but a single byte of threadgroup memory on top
    // leaves no size at all, which is told by an empty one.
    const struct {
        std::uint32_t bytesPerSample, samples, threadgroupBytes;
        TileSize expected;
    } cases[] = {
        {16, 1, 0, {32, 32}},    {16, 4, 0, {32, 16}}, {32, 4, 0, {16, 16}},    {64, 4, 1, {}},
        {8, 1, 16384, {32, 32}}, {64, 4, 0, {16, 16}}, {7, 1, 28672, {32, 32}},  // counts as 4
        {8, 1, 28672, {32, 16}},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(chooseTileSize(test.bytesPerSample, test.samples, test.threadgroupBytes),
                  test.expected)
            << test.bytesPerSample << " x " << test.samples;
    }
    // The samples take 32 x 16 x 16 x 4 = 32768 bytes, the second number is a quarter of that, and
    // the third adds the 1000 bytes of threadgroup memory. The last agrees with how often the
    // third goes into 65536: once here, and 65536 / 4096 = 16 times in the next line.
    EXPECT_EQ(tileStorage({32, 16}, 16, 4, 1000), (TileStorage{32768, 8192, 33768, 1}));
    EXPECT_EQ(tileStorage({16, 16}, 8, 2, 0), (TileStorage{4096, 1024, 4096, 16}));
    // An empty tile has no bytes to divide by, so the count of tiles has to be a plain 0.
    EXPECT_EQ(tileStorage({}, 64, 4, 0).tilesPerBlock, 0u);

    // Keeps the smallest size seen so far. An empty size is handed back as it is but not
    // remembered, so the later {32, 32} still gives {32, 16}.
    SmallestTile smallest;
    EXPECT_EQ(smallest.shrinkTo({32, 16}), (TileSize{32, 16}));
    EXPECT_EQ(smallest.shrinkTo({}), TileSize{});
    EXPECT_EQ(smallest.shrinkTo({32, 32}), (TileSize{32, 16}));
}

// ---- Programs

TEST_F(Passes, APassThatGoesOnLoadsEverythingAgain) {
    pass.colorAttachments[0].texture = newTexture(rgba8);
    pass.colorAttachments[0].loadAction = TLQLoadActionClear;
    pass.colorAttachments[1].texture = newTexture(rgba8);
    pass.colorAttachments[1].loadAction = TLQLoadActionLoad;
    const auto framebuffer = newFramebuffer();
    // The first attachment is cleared, which shows in bit 24, and the second is loaded, which
    // shows in bit 33. When the pass resumes, clearing again would lose what was drawn, so bits 32
    // and 33 are both set and bit 24 is gone.
    EXPECT_EQ(framebuffer.background.state.raw(), 0x20100000Aull);
    EXPECT_EQ(framebuffer.resume.state.raw(), 0x30000000Aull);
    // Making the resume key from a resume key must change nothing, as a pass can be split more
    // than once.
    EXPECT_TRUE(framebuffer.resume == resumeKey(framebuffer.resume));
}

// Bit 0 of a slot mask stores the samples of the first attachment and bit 8 its resolve. An open
// action sets both, and sets them once more 16 bits higher to mark them as undecided, which makes
// 0x1010101. The resolve of multisampled 32-bit floats is left to the software program, while
// merely storing their samples is not.
TEST_F(Passes, TheEndOfATileStoresWhatIsWanted) {
    constexpr auto store = TLQStoreActionStore, resolve = TLQStoreActionResolve,
                   both = TLQStoreActionStoreAndResolve, open = TLQStoreActionUnknown,
                   dontCare = TLQStoreActionDontCare;
    const struct {
        const char* what;
        std::uint64_t format, samples, action;
        std::uint32_t slots;  // now, and open ones above
        std::uint32_t softwareSlots;
        StoreSlotMask lateToSoftware;
    } cases[] = {
        {"stored", rgba8, 1, store, 0x001, 0, 0},
        {"dropped", rgba8, 4, dontCare, 0x000, 0, 0},
        {"resolved", rgba8, 4, resolve, 0x100, 0, 0},
        {"both", rgba8, 4, both, 0x101, 0, 0},
        {"open", rgba8, 4, open, 0x1010101, 0, 0},
        {"floats resolved", rgba32f, 4, resolve, 0x000, 0x100, 0},
        {"floats stored", rgba32f, 4, store, 0x001, 0, 0},
        {"floats open", rgba32f, 4, open, 0x1010101, 0x1010101, 0x101},
    };
    for (const auto& test : cases) {
        auto& color = pass.colorAttachments[0];
        color.texture = newTexture(test.format, test.samples);
        // Textures with one sample have nothing to resolve, so the first case goes without a
        // target.
        color.resolveTexture = test.samples > 1 ? newTexture(test.format) : nullptr;
        color.storeAction = test.action;
        const auto programs = newFramebuffer().endOfTile;
        EXPECT_EQ(programs.full.state.now.raw(), test.slots) << test.what;
        EXPECT_EQ(programs.split.state.now.raw(), 1u) << test.what;
        // The software program is optional; where it is missing, 0 stands for no slots.
        EXPECT_EQ(programs.software ? programs.software->state.now.raw() : 0, test.softwareSlots)
            << test.what;
        EXPECT_EQ(programs.lateToSoftware, test.lateToSoftware) << test.what;
    }
}

// Eight targets of 16 bytes make 128 bytes per sample, of which only 64 stay in the tile. The rest
// is spilled to memory, and then all eight stores move to the software program, not just those of
// the spilled targets.
TEST_F(Passes, TargetsThatDoNotFitIntoTheTileAreStoredInSoftware) {
    for (auto& color : pass.colorAttachments) {
        color.texture = newTexture(rgba32f);
        color.storeAction = TLQStoreActionStore;
    }
    const auto framebuffer = newFramebuffer();
    EXPECT_EQ(framebuffer.endOfTile.full.state.now.raw(), 0u);
    ASSERT_TRUE(framebuffer.endOfTile.software);
    EXPECT_EQ(framebuffer.endOfTile.software->state.now.raw(), 0xFFu);
    EXPECT_EQ(framebuffer.endOfTile.software->state.pass.raw(), 0xC00401u);
    const auto arguments = framebuffer.endOfTileArguments();
    // Targets 4 to 7 are the spilled ones, and offsets count from the start of the spilled part:
    // target 4 is at 0 and target 5 at 16.
    EXPECT_EQ(arguments.sampleOffsets[5], 16u);
    EXPECT_NE(arguments.spilled.address, 0u);
    // Four spilled targets of 16 bytes are 64 bytes for each pixel of a 32 x 16 tile.
    EXPECT_EQ(arguments.spilled.bytesPerTile, 32u * 16 * 64);
}

// ---- Store actions that are decided late

TEST_F(Passes, WhatWasLeftOpenIsSettledOnce) {
    constexpr std::uint64_t keepUnwanted = 1 << 19;
    // The deferred bit stays set after the decision, since the program was built for an open
    // action and takes the late slots as arguments. An unwanted attachment that is not forced
    // stays undecided, or is stored if the option says so. Force, or a texture without memory,
    // turns it into a definite drop.
    const struct {
        const char* what;
        std::uint64_t action, deviceOptions, textureOptions;
        bool force;
        AttachmentActions expected;
        StoreSlotMask slots;
    } cases[] = {
        {"stored", TLQStoreActionStore, 0, 0, false, {.store = 1, .deferred = 1}, 0x001},
        {"resolved", TLQStoreActionResolve, 0, 0, false, {.resolve = 1, .deferred = 1}, 0x100},
        {"both",
         TLQStoreActionStoreAndResolve,
         0,
         0,
         false,
         {.store = 1, .resolve = 1, .deferred = 1},
         0x101},
        {"perhaps wanted", TLQStoreActionDontCare, 0, 0, false, {.deferred = 1}, 0},
        {"kept", TLQStoreActionDontCare, keepUnwanted, 0, false, {.store = 1, .deferred = 1}, 1},
        {"dropped",
         TLQStoreActionDontCare,
         keepUnwanted,
         0,
         true,
         {.dontCare = 1, .deferred = 1},
         0},
        {"nothing to keep",
         TLQStoreActionDontCare,
         keepUnwanted,
         TLQResourceOptionsStorageModeMemoryless,
         false,
         {.dontCare = 1, .deferred = 1},
         0},
    };
    for (const auto& test : cases) {
        auto& color = pass.colorAttachments[0];
        color.texture = newTexture(rgba8, 1, test.textureOptions);
        color.storeAction = TLQStoreActionUnknown;
        // Only the store actions get the options of the case; the configuration is made without
        // any, so that the attachment is still open when set() is called.
        StoreActions actions(configure(), 0, false, DeviceOptions::fromRaw(test.deviceOptions));
        actions.set(0, test.action, test.force);
        EXPECT_EQ(actions.masks(), test.expected) << test.what;
        EXPECT_EQ(actions.lateStores(), test.slots) << test.what;
        // Holds in all cases, as this format does not need the software program.
        EXPECT_EQ(actions.lateSoftwareStores(), 0) << test.what;
    }
}

TEST_F(Passes, FloatsThatAreResolvedLateGoToTheSoftwareProgram) {
    pass.colorAttachments[0].texture = newTexture(rgba32f, 4);
    pass.colorAttachments[0].resolveTexture = newTexture(rgba32f);
    pass.colorAttachments[0].storeAction = TLQStoreActionUnknown;
    auto framebuffer = newFramebuffer();
    // The program's key was fixed when the framebuffer was made, so the decision has to reach the
    // tile through the arguments. Store and resolve both go to the software program, even though
    // hardware could store the samples.
    framebuffer.storeActions.set(0, TLQStoreActionStoreAndResolve);
    EXPECT_EQ(framebuffer.endOfTileArguments().lateStores, 0u);
    EXPECT_EQ(framebuffer.endOfTileArguments().lateSoftwareStores, 0x101u);
}

TEST_F(Passes, NeedATileSize) {
    const TLQReportCollector collector;
    // Eight targets with 16 bytes and 4 samples leave only the smallest tile, and no room beside
    // them. The pass is accepted until threadgroup memory is wanted, and setting the tile width
    // back to 0 does not help.
    for (auto& color : pass.colorAttachments) color.texture = newTexture(rgba32f, 4);
    EXPECT_TRUE(checkPass(pass, *device));
    pass.tileWidth = pass.tileHeight = 16;
    EXPECT_TRUE(checkPass(pass, *device));
    pass.threadgroupMemoryLength = 16;
    EXPECT_FALSE(checkPass(pass, *device));
    pass.tileWidth = 0;
    EXPECT_FALSE(checkPass(pass, *device));
    TLQRenderPassDescriptor small;
    small.colorAttachments[0].texture = newTexture(rgba8, 4);
    EXPECT_TRUE(checkPass(small, *device));
}

TEST_F(Passes, EmptyPassesOnlyClearHeadersWhereAllAttachmentsHaveSome) {
    // It is all or nothing: if one attachment that is cleared has no compressed header, or there
    // are several layers, none of them can be cleared this way. A color that is merely loaded does
    // not stand in the way of depth, as the last case shows.
    const struct {
        const char* what;
        bool compressed;
        std::uint64_t layers, load;
        std::vector<std::size_t> expected;
    } cases[] = {
        {"compressed", true, 1, TLQLoadActionClear, {0, depthIndex}},
        {"as it lies", false, 1, TLQLoadActionClear, {}},
        {"layers", true, 2, TLQLoadActionClear, {}},
        {"only depth", false, 1, TLQLoadActionLoad, {depthIndex}},
    };
    // Made while compresses still has its default, so depth is compressed in all cases and only
    // the color varies.
    pass.depthAttachment.texture = newTexture(TLQPixelFormatDepth32);
    pass.depthAttachment.loadAction = TLQLoadActionClear;
    pass.depthAttachment.storeAction = TLQStoreActionStore;
    for (const auto& test : cases) {
        compresses = test.compressed;
        auto& color = pass.colorAttachments[0];
        color.texture = newTexture(rgba8);
        color.loadAction = test.load;
        color.storeAction = TLQStoreActionStore;
        pass.renderTargetArrayLength = test.layers;
        std::vector<std::size_t> cleared;
        for (const auto& image : clearsWithoutRendering(newFramebuffer())) {
            cleared.push_back(image.attachment);
        }
        EXPECT_EQ(cleared, test.expected) << test.what;
    }
}

// ---- Depth and stencil

TEST(DepthStencil, StridesCountUnitsOrPages) {
    // Strides are counted in units of 128 bytes, or in pages of 16384 when bit 0 is set, and
    // stored less one from bit 14 on. So 256 bytes are two units and give 1 << 14, while 32768
    // bytes are two pages and give the same with bit 0 added. A stride below one unit must give 0
    // and not wrap around.
    const struct {
        std::uint64_t bytes, word;
    } cases[] = {{127, 0}, {128, 0}, {256, 1 << 14}, {16384, 1}, {32768, 1 | 1 << 14}};
    for (const auto& test : cases) {
        EXPECT_EQ(DepthStencilStride::of(test.bytes).raw(), test.word) << test.bytes;
    }
}

// If only the resolved depth is wanted, the pass writes it straight to the target. If the samples
// are wanted too, the pass stores these, and a follow-up loads them again and resolves.
TEST_F(Passes, DepthIsResolvedAtOnceOrBehindThePass) {
    pass.depthAttachment.texture = newTexture(TLQPixelFormatDepth32, 4);
    pass.depthAttachment.resolveTexture = newTexture(TLQPixelFormatDepth32);
    pass.depthAttachment.resolveFilter = 1;
    pass.depthAttachment.loadAction = TLQLoadActionClear;
    const auto samples = pass.depthAttachment.texture->gpuAddress(),
               target = pass.depthAttachment.resolveTexture->gpuAddress();
    for (const bool isStored : {false, true}) {
        pass.depthAttachment.storeAction =
            isStored ? TLQStoreActionStoreAndResolve : TLQStoreActionResolve;
        auto framebuffer = newFramebuffer();
        const DepthStencilPlan before(framebuffer.config, framebuffer.storeActions);
        // Until the actions are final the pass may still be continued, so the samples are what has
        // to be stored, and no follow-up is planned yet.
        EXPECT_EQ(before.pass.depthStore.address, samples);
        EXPECT_TRUE(before.followUps.empty());

        framebuffer.storeActions.finalize();
        const DepthStencilPlan plan(framebuffer.config, framebuffer.storeActions);
        EXPECT_EQ(plan.pass.depthStore.address, isStored ? samples : target);
        EXPECT_EQ(plan.lastStores.raw(), isStored ? 0 : 2);
        // Width and height are stored less one, the height from bit 15 on: 100 x 60 becomes 99 and
        // 59.
        EXPECT_EQ(plan.pass.size.raw(), 99u | 59u << 15);
        ASSERT_EQ(plan.followUps.size(), isStored ? 1u : 0u);
        const auto& resolve = isStored ? plan.followUps[0].buffers : plan.pass;
        EXPECT_EQ(resolve.depthStore.address, target);
        // Filter 1 of the descriptor is 2 in the control word, where 0 means that nothing is
        // resolved.
        EXPECT_EQ(resolve.control.get<DepthStencilControl::DepthFilter>(), 2u);
        EXPECT_EQ(resolve.control.get<DepthStencilControl::LoadDepth>(), isStored);
        EXPECT_EQ(resolve.control.get<DepthStencilControl::StoreDepth>(), isStored);
    }
}

TEST_F(Passes, DepthKeepsItsSamplesWhenOnlyTheStencilIsResolved) {
    // Both aspects have a resolve texture, so the filters must follow from the store actions and
    // not from whether there is a target.
    for (auto* const attachment : {&pass.depthAttachment, &pass.stencilAttachment}) {
        attachment->texture = newTexture(TLQPixelFormatDepth32Stencil8, 4);
        attachment->resolveTexture = newTexture(TLQPixelFormatDepth32Stencil8);
    }
    pass.depthAttachment.storeAction = TLQStoreActionStore;
    pass.stencilAttachment.storeAction = TLQStoreActionResolve;
    auto framebuffer = newFramebuffer();
    framebuffer.storeActions.finalize();
    const auto control =
        DepthStencilPlan(framebuffer.config, framebuffer.storeActions).pass.control;
    EXPECT_EQ(control.get<DepthStencilControl::DepthFilter>(), 0u);
    EXPECT_EQ(control.get<DepthStencilControl::StencilFilter>(), 1u);
}

// ---- Records

/// Room for what a record points to.
struct PassRoom {
    PassRoom() {
        GantrelTellanCommandBufferStorageGrowKernelCommandBuffer(storage.get(), 8);
        GantrelTellanCommandBufferStorageBeginSegment(storage.get(),
                                                      storage->kernelCommandPosition);
        pools[poolFragmentTables].usage = pools[poolPrimitiveState].usage = 1;
        buffers.beginCommand();
    }
    const Ref<GantrelTellanDevice> device = platform::plainDevice();
    const Ref<GantrelTellanCommandBufferStorage> storage =
        platform::make<GantrelTellanCommandBufferStorage>(device->hwResourcePools(), false);
    DataBufferConfigurations pools{};
    DataBufferAllocator buffers{pools, *storage, 0};
};

std::uint64_t wordAt(std::uint64_t address) {
    std::uint64_t word;
    // The address is one of the GPU's, so it has to be translated by the arena before the word can
    // be copied out.
    std::memcpy(&word, platform::gpu::arena().cpu(address, sizeof word), sizeof word);
    return word;
}

TEST_F(Passes, RecordsSayWhereDepthIsAndWhichLayersThereAre) {
    using Control = DepthStencilControl;
    pass.renderTargetArrayLength = 70;
    pass.colorAttachments[0].texture = newTexture(rgba8, 4);
    pass.colorAttachments[0].resolveTexture = newTexture(rgba8);
    pass.colorAttachments[0].storeAction = TLQStoreActionResolve;
    pass.depthAttachment.texture = newTexture(TLQPixelFormatDepth16, 4);
    pass.depthAttachment.loadAction = TLQLoadActionClear;
    pass.depthAttachment.clearDepth = 0.5;
    pass.depthAttachment.storeAction = TLQStoreActionStore;
    const auto framebuffer = newFramebuffer();
    const auto depth = pass.depthAttachment.texture->gpuAddress();

    PassRoom room;
    ZarnRenderCommandRec record{};
    // Refers into the record, which assign() overwrites in place, so it shows the new values after
    // each call.
    const auto& common = record.rendering.common;
    const auto assign = [&](Framebuffer::Piece piece, DepthStencilOperations enabled) {
        record = {};
        const DepthStencilPlan plan(framebuffer.config, framebuffer.storeActions);
        framebuffer.assignRenderRegisters(record, piece, plan, room.buffers);
        framebuffer.assignCommandFields(record, piece, plan, {enabled});
        return Control::fromRaw(common.depthStencilControl);
    };
    const auto all = DepthStencilOperations::fromRaw(15);

    auto control = assign({true, true}, all);
    EXPECT_FALSE(control.get<Control::LoadDepth>());
    EXPECT_TRUE(control.get<Control::StoreDepth>());
    EXPECT_FALSE(control.get<Control::StoreStencil>());
    EXPECT_EQ(common.depthStore.address, depth);
    // Half of the 16-bit range is 65535 x 0.5 = 32767.5, which is cut off and not rounded up.
    EXPECT_EQ(common.depthClear, 32767u);
    EXPECT_EQ(common.stencilClear, 0x300u);
    EXPECT_EQ(common.drawState, 2u);
    // The mask has one bit for each layer: 64 of the 70 fill the first word, the other 6 make 0x3F
    // in the second, and the third must be empty.
    EXPECT_EQ(wordAt(common.layerMask), ~0ull);
    EXPECT_EQ(wordAt(common.layerMask + 8), 0x3Fu);
    EXPECT_EQ(wordAt(common.layerMask + 16), 0u);

    // A later piece finds what the first one left.
    control = assign({false, true}, all);
    // The descriptor asks for a clear, but a piece that is not the first has to load, or it would
    // wipe out the depth written before it.
    EXPECT_TRUE(control.get<Control::LoadDepth>());
    EXPECT_TRUE(common.partOfPass);

    // With no operation enabled, the record must not point to the depth texture for loading.
    assign({true, true}, {});
    EXPECT_EQ(common.depthLoad.address, 0u);
}

TEST_F(Passes, RecordsFindTheTablesOfARateMap) {
    const auto map = platform::make<TLQRasterizationRateMapDescriptor>();
    map->screenSize = {200, 120, 1};
    // Two layers at half the rate on both axes, so a screen of 200 x 120 is drawn as 100 x 60.
    map->layers.assign(2, {{1, 1, 1}, {0.5f}, {0.5f}});
    pass.rasterizationRateMap = device->newRasterizationRateMapWithDescriptor(map.get());
    pass.colorAttachments[0].texture = newTexture(rgba8);
    const auto framebuffer = newFramebuffer();
    // The tables depend on the size of the tile. One target of 4 bytes leaves it at 32 x 32, and
    // asking for another size here would give addresses that the record need not contain.
    const auto tables = framebuffer.config.rateMap->tableAddresses(32, 32);

    PassRoom room;
    ZarnRenderCommandRec record{};
    framebuffer.assignRenderRegisters(record, {}, {framebuffer.config, framebuffer.storeActions},
                                      room.buffers);
    EXPECT_EQ(record.tiling.rateMapWords[0], tables.widthFunctions);
    EXPECT_EQ(record.tiling.rateMapTables[1], tables.heightTiles);
    EXPECT_EQ(record.tiling.rateMapByte, 4u);
    EXPECT_EQ(record.rendering.rateMapWords[1], tables.heightFunctions);
    EXPECT_EQ(wordAt(record.tiling.rateMapFlags), 2u);
    EXPECT_EQ(wordAt(record.rendering.rateMapFlags), 2u);
    EXPECT_EQ(record.rendering.rateMapLayout[0], framebuffer.config.rateMap->screenWidth());
    EXPECT_EQ(record.rendering.hasRateMap, 1u);
}

TEST_F(Passes, TracesTellWhatIsLoadedAndStored) {
    pass.colorAttachments[1].texture = newTexture(rgba8);
    pass.colorAttachments[1].loadAction = TLQLoadActionLoad;
    pass.depthAttachment.texture = newTexture(TLQPixelFormatDepth32);
    pass.depthAttachment.storeAction = TLQStoreActionStore;
    const auto framebuffer = newFramebuffer();
    std::vector<std::array<std::uint64_t, 5>> events;
    // Collects the code and the first four words of each event.
    platform::setTraceSink([&](const platform::TraceEvent& event) {
        const auto& words = event.words;
        events.push_back({event.code, words[0], words[1], words[2], words[3]});
    });
    framebuffer.traceFramebufferEvents(7, 8);
    // The sink refers to a local vector, so it is taken out before that vector is gone.
    platform::setTraceSink(nullptr);
    // The 2 is the mask with bit 1 set, for the color attachment at index 1, once in the event for
    // loads and once in that for stores.
    EXPECT_EQ(events, (decltype(events){{323, 7, 8, 2, 0}, {324, 7, 8, 2, 0}}));
}

// ---- Descriptors

TEST_F(Passes, AttachmentsMustExistAndFit) {
    const TLQReportCollector collector;
    std::uint64_t width = 0, height = 0;
    // These sizes are used only while there is no attachment; once a texture is set, its 100 x 60
    // replaces them.
    pass.renderTargetWidth = 3, pass.renderTargetHeight = 2;
    EXPECT_TRUE(pass.validate(device.get(), &width, &height));
    EXPECT_EQ(width, 3u);
    EXPECT_EQ(height, 2u);
    auto& color = pass.colorAttachments[2];
    color.texture = newTexture(rgba8, 4);
    color.resolveTexture = newTexture(rgba8);
    EXPECT_TRUE(pass.validate(device.get(), &width, &height));
    EXPECT_EQ(width, 100u);
    EXPECT_EQ(height, 60u);
    // A target for a resolve must not be multisampled itself.
    color.resolveTexture = newTexture(rgba8, 4);
    EXPECT_FALSE(pass.validate(device.get(), &width, &height));
    // Taken away first, since it would make each check below fail on its own.
    color.resolveTexture = nullptr;
    // The texture has one level, one slice and one plane, so index 1 is already out of range. Each
    // index goes back to 0 at the end of its round, so that a failure comes from a single one.
    for (auto* index : {&color.level, &color.slice, &color.depthPlane}) {
        *index = 1;
        EXPECT_FALSE(pass.validate(device.get(), &width, &height));
        *index = 0;
    }
}

}  // namespace
