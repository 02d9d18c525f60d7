/// Render passes that cannot be. Nobody gets an encoder for them, and the developer is told why:
/// drawn all the same, they would reach into what lies beside their textures.
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <span>

#include "driver/render/render_encoder.h"
#include "platform/gpu/arena.h"
#include "tests/compiler/pipeline_test.h"

namespace Zarn {
namespace {

// The fixture puts textures into one private heap and lets a test lay a buffer of known bytes
// behind them, so that a write past a texture's end can be seen. A test changes a pass, asks the
// queue's command buffer for encoders, waits for the GPU and then looks at the reports or the
// buffer's error, and at those bytes.
class IllegalPasses : public testing::Test {
protected:
    static constexpr std::uint64_t rgba8 = TLQPixelFormatRGBA8;
    struct Shape {
        std::uint64_t samples = 1, layers = 1;
        std::uint64_t usage = TLQTextureUsageRenderTarget;
        std::uint64_t size = 64;
    };
    /// In the heap, where whatever is written beside it hits somebody else.
    Ref<GantrelTellanTexture> texture(std::uint64_t pixelFormat, const Shape& shape) {
        return texture(pixelFormat, shape, *heap);
    }
    Ref<GantrelTellanTexture> texture(std::uint64_t pixelFormat) {
        return texture(pixelFormat, Shape());
    }
    // Heaps and devices both offer newTextureWithDescriptor, so either can own the texture. With
    // `*otherDevice` the same description makes a texture that is foreign to the queue under test.
    template <class Owner>
    Ref<GantrelTellanTexture> texture(std::uint64_t pixelFormat, const Shape& shape, Owner& owner) {
        TLQTextureDescriptor descriptor;
        descriptor.textureType = shape.samples > 1  ? TLQTextureType2DMultisample
                                 : shape.layers > 1 ? TLQTextureType2DArray
                                                    : TLQTextureType2D;
        descriptor.pixelFormat = pixelFormat;
        descriptor.width = descriptor.height = shape.size;
        descriptor.sampleCount = shape.samples;
        descriptor.arrayLength = shape.layers;
        descriptor.usage = shape.usage;
        descriptor.resourceOptions = TLQResourceOptionsStorageModePrivate;
        const auto texture = owner.newTextureWithDescriptor(&descriptor);
        EXPECT_TRUE(texture) << pixelFormat;
        return texture;
    }

    // The surface's numbers follow from two bytes for a Depth16 pixel: 64 × 2 = 128 bytes per row
    // and 16 × 16 × 2 = 512 bytes per tile. Callers vary nothing but the address format, so that
    // alone decides between a legal and a refused depth texture.
    Ref<GantrelTellanTexture> depthOnSurface(PaneshAddressFormat order) {
        TLQTextureDescriptor descriptor;
        descriptor.pixelFormat = TLQPixelFormatDepth16;
        descriptor.width = descriptor.height = 64;
        descriptor.usage = TLQTextureUsageRenderTarget;
        const auto surface = Panesh::make({.planes = {{.width = 64,
                                                       .height = 64,
                                                       .bytesPerRow = 128,
                                                       .addressFormat = order,
                                                       .compressedTileWidth = 16,
                                                       .compressedTileHeight = 16,
                                                       .bytesPerTile = 512}}});
        const auto texture = device->newTextureWithDescriptor(&descriptor, surface.get(), 0);
        EXPECT_TRUE(texture) << order;
        return texture;
    }

    static Ref<_TLQHeap> newHeap(GantrelTellanDevice& device) {
        TLQHeapDescriptor descriptor;
        descriptor.size = 16 << 20;
        descriptor.resourceOptions = TLQResourceOptionsStorageModePrivate;
        return device.newHeapWithDescriptor(&descriptor);
    }

    /// What lies behind everything that the test has made so far.
    struct Neighbour {
        // `bytes` is made from the address of `buffer`, so `buffer` has to be declared first. The
        // arena turns the GPU address of private memory into a span that the CPU can fill and
        // read.
        explicit Neighbour(_TLQHeap& heap)
            : buffer(heap.newBufferWithLength(size, TLQResourceOptionsStorageModePrivate)),
              bytes(platform::gpu::arena().cpu(buffer->gpuAddress(), size), size) {
            std::ranges::fill(bytes, 0x5A);
        }
        // Reads the memory as it is now, so the GPU must have finished: callers wait for the
        // command buffer first.
        bool isUnchanged() const {
            return std::ranges::all_of(bytes, [](std::uint8_t byte) { return byte == 0x5A; });
        }
        static constexpr std::size_t size = 1 << 16;
        const Ref<GantrelTellanBuffer> buffer;
        const std::span<std::uint8_t> bytes;
    };

    // Members are initialised in the order of their declaration: the heap and the queue are made
    // from the device and must come after it.
    const Ref<ZarnFenworDevice> device = newDevice();
    const Ref<ZarnFenworDevice> otherDevice = newDevice();
    const Ref<_TLQHeap> heap = newHeap(*device);
    const Ref<GantrelTellanCommandQueue> queue = device->newCommandQueue();
};

// Each case starts from a legal pass with a colour and a depth texture, and changes it. An empty
// reason means that encoders are still given; otherwise both ways of asking must answer null and
// report text that contains the reason.
TEST_F(IllegalPasses, AreRefusedWithTheirReason) {
    using Pass = TLQRenderPassDescriptor;
    // The textures are made when a case runs, not when the table is built, so those of a case are
    // there just before its neighbour.
    const auto color = [&](const Shape& shape) { return texture(rgba8, shape); };
    const auto depth = [&](const Shape& shape) { return texture(TLQPixelFormatDepth32, shape); };
    const struct {
        const char* reason;
        std::function<void(Pass&)> change;  ///< of a pass that draws to a colour and to depth
    } cases[] = {
        {"", [](Pass&) {}},
        // Layers
        {"no such level or layers", [](Pass& pass) { pass.renderTargetArrayLength = 3; }},
        {"no such level or layers",
         [&](Pass& pass) {
             // Depth has a single layer and would break the rule by itself, so it goes. Slice 2
             // with an array length of 2 asks for layers 2 and 3, while the texture has 0 to 2:
             // start and length fit on their own, their sum does not.
             pass.depthAttachment = {};
             pass.colorAttachments[0].texture = color({.layers = 3});
             pass.colorAttachments[0].slice = 2;
             pass.renderTargetArrayLength = 2;
         }},
        {"no such level or layers", [](Pass& pass) { pass.colorAttachments[0].slice = ~0ull; }},
        {"no such level or layers", [](Pass& pass) { pass.colorAttachments[0].level = 1; }},
        {"no such level or layers", [](Pass& pass) { pass.colorAttachments[0].depthPlane = 1; }},
        // Formats
        {"wrong kind of format",
         [&](Pass& pass) { pass.depthAttachment.texture = texture(TLQPixelFormatR8); }},
        {"wrong kind of format",
         [&](Pass& pass) { pass.depthAttachment.texture = texture(TLQPixelFormatStencil8); }},
        {"wrong kind of format", [&](Pass& pass) { pass.colorAttachments[1].texture = depth({}); }},
        {"blocks cannot be drawn to",
         [&](Pass& pass) {
             pass.colorAttachments[1].texture = texture(TLQPixelFormatBC1_RGBA_UNORM);
         }},
        {"resolved to another format",
         [&](Pass& pass) {
             // The depth texture has one sample and the colour texture gets four, so depth is
             // removed to leave the format, RGBA8 into RGBA32F, as the broken rule.
             pass.depthAttachment = {};
             pass.colorAttachments[0].texture = color({.samples = 4});
             pass.colorAttachments[0].resolveTexture = texture(TLQPixelFormatRGBA32F);
         }},
        // Where the GPU finds depth
        {"",
         [&](Pass& pass) {
             pass.depthAttachment.texture = depthOnSurface(PaneshAddressFormatTiled);
         }},
        {"in rows or shared tiles",
         [&](Pass& pass) {
             pass.depthAttachment.texture = depthOnSurface(PaneshAddressFormatLinear);
         }},
        {"in rows or shared tiles",
         [&](Pass& pass) {
             pass.depthAttachment.texture = depthOnSurface(PaneshAddressFormatInterchange);
         }},
        {"Only rows", [](Pass& pass) { pass.colorAttachments[0].verticalFlip = true; }},
        // Samples
        {"different numbers of samples",
         [&](Pass& pass) {
             // Colour 0 keeps one sample while colour 1 gets four, the number that depth has too.
             // The two colours disagree, which is told apart from the next case, where colour 0
             // has more samples than depth.
             pass.depthAttachment.texture = depth({.samples = 4});
             pass.colorAttachments[1].texture = color({.samples = 4});
         }},
        {"more samples than are drawn",
         [&](Pass& pass) { pass.colorAttachments[0].texture = color({.samples = 4}); }},
        {"several samples cannot be resolved to",
         [&](Pass& pass) { pass.colorAttachments[0].resolveTexture = color({.samples = 4}); }},
        {"no such number of samples", [](Pass& pass) { pass.defaultRasterSampleCount = 3; }},
        // Places
        {"resolved to a smaller texture",
         [&](Pass& pass) { pass.colorAttachments[0].resolveTexture = color({.size = 32}); }},
        {"have different sizes",
         [&](Pass& pass) { pass.depthAttachment.resolveTexture = depth({.size = 128}); }},
        {"lie in the same place",
         [](Pass& pass) { pass.colorAttachments[1] = pass.colorAttachments[0]; }},
        {"lie in the same place",
         [](Pass& pass) {
             auto& first = pass.colorAttachments[0];
             // The view is another object over the same memory in the same format, so telling
             // textures apart by their objects would not find this overlap. The case before uses
             // the very same object.
             pass.colorAttachments[1].texture =
                 first.texture->newTextureViewWithPixelFormat(first.texture->pixelFormat());
         }},
        {"Nothing is resolved",
         [&](Pass& pass) { pass.colorAttachments[1].resolveTexture = color({}); }},
        // What textures are for, and whose they are
        {"may not be drawn to",
         [&](Pass& pass) {
             pass.colorAttachments[0].texture = color({.usage = TLQTextureUsageShaderRead});
         }},
        {"another device",
         [&](Pass& pass) { pass.colorAttachments[0].texture = texture(rgba8, {}, *otherDevice); }},
        // Numbers
        {"load or store action", [](Pass& pass) { pass.colorAttachments[0].loadAction = 3; }},
        {"load or store action", [](Pass& pass) { pass.depthAttachment.storeAction = 6; }},
        {"resolve filter", [](Pass& pass) { pass.depthAttachment.resolveFilter = 3; }},
        {"no such tiles", [](Pass& pass) { pass.tileWidth = 5, pass.tileHeight = 7; }},
        {"no such tiles", [](Pass& pass) { pass.tileWidth = pass.tileHeight = 1ull << 32 | 16; }},
        {"no such tiles",
         [&](Pass& pass) {
             // The four new targets have four samples, so the single-sampled attachments go first.
             // A pixel then takes 4 targets × 4 samples × 16 bytes = 256 bytes, and a tile of 32 ×
             // 32 pixels takes 256 KiB.
             pass.depthAttachment = {};
             for (auto& attachment : pass.colorAttachments) attachment = {};
             for (int i = 0; i < 4; ++i) {
                 pass.colorAttachments[i].texture = texture(TLQPixelFormatRGBA32F, {.samples = 4});
             }
             pass.tileWidth = pass.tileHeight = 32;
         }},
        {"room for so much memory", [](Pass& pass) { pass.imageblockSampleLength = 65; }},
        {"room for so much memory",
         [](Pass& pass) { pass.imageblockSampleLength = 1ull << 32 | 8; }},
        {"more of a sample's memory",
         [&](Pass& pass) {
             for (int i = 0; i < 3; ++i) pass.colorAttachments[i].texture = color({});
             pass.imageblockSampleLength = 8;
         }},
        {"room for so much memory",
         [](Pass& pass) { pass.lateBound = true, pass.imageblockSampleLength = 129; }},
        {"",  // the last target lies elsewhere
         [&](Pass& pass) {
             for (int i = 0; i < 5; ++i) {
                 pass.colorAttachments[i].texture = texture(TLQPixelFormatRGBA32F);
             }
             // 80 is 5 × 16 bytes, just what the five RGBA32F targets take. It is accepted here,
             // while 65 is refused above for a pass that draws to one RGBA8 target.
             pass.imageblockSampleLength = 80;
         }},
        {"room for so much memory",
         [&](Pass& pass) {
             // Depth has one sample and the targets four, so it goes. The five targets need 5 × 16
             // × 4 = 320 bytes of a pixel, and being bound late does not save the pass.
             pass.depthAttachment = {};
             for (int i = 0; i < 5; ++i) {
                 pass.colorAttachments[i].texture = texture(TLQPixelFormatRGBA32F, {.samples = 4});
             }
             pass.lateBound = true;
         }},
        {"room for so much memory",
         [&](Pass& pass) {
             pass.colorAttachments[0].texture = color({.samples = 4});
             pass.depthAttachment = {};
             pass.imageblockSampleLength = 64;
             pass.threadgroupMemoryLength = 16;
         }},
        {"no size either",
         [](Pass& pass) { pass.colorAttachments[0] = pass.depthAttachment = {}; }},
        {"too large",
         [](Pass& pass) {
             pass.colorAttachments[0] = pass.depthAttachment = {};
             pass.renderTargetWidth = 16385, pass.renderTargetHeight = 1;
         }},
        {"too large",
         [](Pass& pass) {
             pass.colorAttachments[0] = pass.depthAttachment = {};
             pass.renderTargetWidth = pass.renderTargetHeight = 1;
             pass.renderTargetArrayLength = 2049;
         }},
    };
    for (const auto& test : cases) {
        TLQRenderPassDescriptor pass;
        pass.colorAttachments[0].texture = color({});
        pass.depthAttachment.texture = depth({});
        test.change(pass);
        // Made after the change, so that it lies behind the textures that the case has taken from
        // the heap.
        const Neighbour neighbour(*heap);
        // One collector for a case, alive before the first encoder is asked for: the count of
        // reports below is then that of this pass alone.
        const TLQReportCollector collector;
        const auto buffer = queue->commandBuffer();
        for (const bool isParallel : {false, true}) {
            const Ref<GantrelTellanCommandEncoder> encoder =
                isParallel ? Ref<GantrelTellanCommandEncoder>(
                                 buffer->parallelRenderCommandEncoderWithDescriptor(&pass))
                           : buffer->renderCommandEncoderWithDescriptor(&pass);
            EXPECT_EQ(encoder == nullptr, *test.reason != 0) << test.reason;
            if (encoder) encoder->endEncoding();
        }
        buffer->commit();
        buffer->waitUntilCompleted();
        EXPECT_TRUE(neighbour.isUnchanged()) << test.reason;
        const auto reports = collector.reports();
        if (!*test.reason) {
            // gtest evaluates what is streamed only when the expectation fails, so `reports[0]` is
            // read only from a list that has an element.
            EXPECT_TRUE(reports.empty()) << reports[0];
            continue;
        }
        // One report for each of the two ways of asking. A wrong count ends the whole test, and
        // later cases do not run.
        ASSERT_EQ(reports.size(), 2u) << test.reason;
        for (const auto& report : reports) {
            EXPECT_NE(report.find(test.reason), std::string::npos) << report;
        }
    }
}

// The pass is legal when the encoder is made; the target arrives later, through the encoder. A
// refusal therefore shows as the command buffer's error after it has completed, not as a missing
// encoder.
TEST_F(IllegalPasses, LateResolveTargetsObeyTheSameRules) {
    const auto open = [&] {
        TLQRenderPassDescriptor pass;
        auto& color = pass.colorAttachments[0];
        color.texture = texture(rgba8, {.samples = 4});
        pass.depthAttachment.texture = texture(TLQPixelFormatDepth16, {.samples = 4});
        color.storeAction = pass.depthAttachment.storeAction = TLQStoreActionUnknown;
        return pass;
    };
    const struct {
        // Null means that the resolve must succeed. The text is printed on failure and is not
        // compared with the error.
        const char* what;
        Ref<GantrelTellanTexture> target;
        // Two layers allow slices 0 and 1, so 2 is the first beyond them. The low 32 bits of 1ull
        // << 32 are zero, so it would pass as slice 0 if it were cut to 32 bits.
        std::uint64_t slice;
    } cases[] = {{nullptr, texture(rgba8), 0},
                 {"another format", texture(TLQPixelFormatRGBA32F), 0},
                 {"samples", texture(rgba8, {.samples = 4}), 0},
                 {"smaller", texture(rgba8, {.size = 32}), 0},
                 {"no such layer", texture(rgba8, {.layers = 2}), 2},
                 {"no such layer", texture(rgba8, {.layers = 2}), 1ull << 32},
                 {"usage", texture(rgba8, {.usage = TLQTextureUsageShaderRead}), 0},
                 {"another device", texture(rgba8, {}, *otherDevice), 0},
                 {nullptr, depthOnSurface(PaneshAddressFormatTiled), 0},
                 {"in rows", depthOnSurface(PaneshAddressFormatLinear), 0}};
    for (const auto& test : cases) {
        const TLQReportCollector collector;
        auto pass = open();
        const Neighbour neighbour(*heap);
        const auto buffer = queue->commandBuffer();
        const auto encoder = buffer->renderCommandEncoderWithDescriptor(&pass);
        const bool isDepth = test.target->pixelFormat() == TLQPixelFormatDepth16;
        if (isDepth) {
            encoder->setDepthResolveTexture(test.target.get(), test.slice, 0, 0);
        } else {
            encoder->setColorResolveTexture(test.target.get(), test.slice, 0, 0, 0);
        }
        // Both store actions were left unknown in the pass, so both are decided before the encoder
        // ends.
        encoder->setColorStoreAction(isDepth ? TLQStoreActionDontCare : TLQStoreActionResolve, 0);
        encoder->setDepthStoreAction(isDepth ? TLQStoreActionResolve : TLQStoreActionDontCare);
        encoder->endEncoding();
        buffer->commit();
        buffer->waitUntilCompleted();
        EXPECT_EQ(buffer->error() != nullptr, test.what != nullptr)
            << (test.what ? test.what : buffer->error()->description);
        EXPECT_TRUE(neighbour.isUnchanged()) << test.what;
    }
}

/// Each of them could have its target alone.
TEST_F(IllegalPasses, EncodersOfOnePassCannotResolveToTheSameTexture) {
    // The round that shares nothing is the control: two encoders, two attachments, two targets, no
    // error. In the other, both attachments resolve to targets[0], which neither encoder can tell
    // from its own calls.
    for (const bool isShared : {false, true}) {
        TLQRenderPassDescriptor pass;
        const Ref<GantrelTellanTexture> targets[] = {texture(rgba8), texture(rgba8)};
        for (int i = 0; i < 2; ++i) {
            pass.colorAttachments[i].texture = texture(rgba8, {.samples = 4});
            pass.colorAttachments[i].storeAction = TLQStoreActionUnknown;
        }
        const TLQReportCollector collector;
        const auto buffer = queue->commandBuffer();
        const auto parallel = buffer->parallelRenderCommandEncoderWithDescriptor(&pass);
        for (int i = 0; i < 2; ++i) {
            const auto encoder =
                platform::cast<ZarnFenworFamilyRenderContext>(parallel->renderCommandEncoder());
            encoder->setColorResolveTexture(targets[isShared ? 0 : i].get(), 0, 0, 0, i);
            encoder->setColorStoreAction(TLQStoreActionResolve, i);
            encoder->endEncoding();
        }
        parallel->endEncoding();
        buffer->commit();
        buffer->waitUntilCompleted();
        EXPECT_EQ(buffer->error() != nullptr, isShared);
    }
}

// Store is accepted and 6 is not, on a render encoder as on a parallel one. The action is still
// unknown when the pass is opened, so the error is looked for in the completed buffer.
TEST_F(IllegalPasses, LateStoreActionsMustExist) {
    for (const bool isParallel : {false, true}) {
        for (const std::uint64_t action : {TLQStoreActionStore, TLQStoreAction(6)}) {
            TLQRenderPassDescriptor pass;
            pass.colorAttachments[0].texture = texture(rgba8);
            pass.colorAttachments[0].storeAction = TLQStoreActionUnknown;
            const TLQReportCollector collector;
            const auto buffer = queue->commandBuffer();
            const auto store = [&](const auto& encoder) {
                encoder->setColorStoreAction(action, 0);
                encoder->endEncoding();
            };
            isParallel ? store(buffer->parallelRenderCommandEncoderWithDescriptor(&pass))
                       : store(buffer->renderCommandEncoderWithDescriptor(&pass));
            buffer->commit();
            buffer->waitUntilCompleted();
            EXPECT_EQ(buffer->error() != nullptr, action != TLQStoreActionStore) << isParallel;
        }
    }
}

}  // namespace
}  // namespace Zarn
