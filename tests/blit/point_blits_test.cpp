/// Blits that are drawn as points: samples that go into rows which no texture can have.
#include <algorithm>
#include <cstring>

#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/hardware/kernel_records.h"
#include "driver/render/tile_programs.h"
#include "driver/submission/resource_group_usage.h"
#include "platform/gantrel/command_storage.h"
#include "platform/gpu/read.h"
#include "platform/runtime/log.h"
#include "tests/blit/blit_encoders.h"
#include "tests/support/record_text.h"
#include "tests/support/render_stream.h"

namespace Zarn {
namespace {

// A sample is two 32-bit numbers, so a texel of four samples takes 32 bytes in a buffer.
constexpr std::uint64_t samples = 4, sampleBytes = 8, texelBytes = samples * sampleBytes;

Ref<GantrelTellanTexture> multisampled(GantrelTellanDevice& device, std::uint64_t width,
                                       std::uint64_t height) {
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->textureType = TLQTextureType2DMultisample;
    descriptor->pixelFormat = TLQPixelFormatRG32UI;
    descriptor->width = width;
    descriptor->height = height;
    descriptor->sampleCount = samples;
    descriptor->compressionMode = TLQTextureCompressionModeNever;
    return device.newTextureWithDescriptor(descriptor.get());
}

// Seven levels are the whole chain of a side of 64: 64, 32, 16, 8, 4, 2 and 1. The tests use it
// for blits of other kinds than points.
Ref<GantrelTellanTexture> mipmapped(GantrelTellanDevice& device) {
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = TLQPixelFormatRGBA8;
    descriptor->width = descriptor->height = 64;
    descriptor->mipmapLevelCount = 7;
    return device.newTextureWithDescriptor(descriptor.get());
}

TEST_P(Blits, SamplesGoIntoAnyRows) {
    // The copied part starts at `x` and `y` and reaches to the far corner; `offset` and `gap` are
    // bytes of the destination. In the case of a part, a row is 6 * 32 = 192 bytes, rows start 200
    // bytes apart from byte 24 on, and five of them with their gaps end at 1024.
    struct {
        const char* name;
        std::uint64_t width, height, x, y, offset, gap;
    } const cases[] = {
        {"an offset", 9, 7, 0, 0, 8, 0},     {"distant rows", 9, 7, 0, 0, 0, 24},
        {"a part", 9, 7, 3, 2, 24, 8},       {"a long row", 16384, 1, 1, 0, 0, 0},
        {"many rows", 1, 16384, 0, 1, 0, 0},
    };
    for (const auto& [name, width, height, x, y, offset, gap] : cases) {
        const auto texture = multisampled(*device, width, height);
        ASSERT_TRUE(texture) << name;
        // `wholeRow` is a row of the texture as it is uploaded, `row` what is left of it from `x`
        // on.
        const auto wholeRow = width * texelBytes, row = (width - x) * texelBytes;
        const auto from = counting(wholeRow * height);
        const auto to = counting(offset + (row + gap) * (height - y));
        // Taken from the destination before the blit, so that the bytes before the offset and in
        // the gaps are expected to stay as they were.
        auto expected = contentOf(to);
        const auto source = contentOf(from);
        for (std::uint64_t i = y; i < height; ++i) {
            // The same copy on the CPU: row `i` of the source, from texel `x` on, goes to row `i -
            // y` of the destination.
            std::memcpy(&expected[offset + (i - y) * (row + gap)],
                        &source[i * wholeRow + x * texelBytes], row);
        }
        run([&, x = x, y = y, width = width, height = height, offset = offset,
             gap = gap](auto& encoder) {
            // Fills the whole texture first. The copy after it, in the same encoder, has to read
            // what this one wrote.
            encoder.copyFromBuffer(from.get(), 0, wholeRow, wholeRow * height, {width, height, 1},
                                   texture.get(), 0, 0, {}, 0);
            encoder.copyFromTexture(texture.get(), 0, 0, {x, y, 0}, {width - x, height - y, 1},
                                    to.get(), offset, row + gap, 0, 0);
        });
        EXPECT_TRUE(contentOf(to) == expected) << name;
    }
}

// Looks at the records that blits leave in the storage of a command buffer. No test of this
// fixture commits the buffer, so what counts is what was encoded, not what a GPU makes of it.
struct PointRecords : BlitEncoders {
    /// The last record of an encoder.
    template <class Encode>
    const std::uint8_t* encode(Encode&& encode) {
        // Each call opens a new blit encoder on the shared buffer, and looks at the storage once
        // that encoder is ended and committed. The start of the last segment is an offset into
        // `kernelCommands`. The pointer leads into that storage, so the tests read the record
        // before they encode again.
        const auto encoder = buffer->blitCommandEncoder();
        encode(*encoder);
        encoder->endEncoding();
        buffer->commitEncoder();
        auto& storage = *buffer->commandBufferStorage();
        return &storage.kernelCommands[storage.segments.back().start];
    }
    const Ref<GantrelTellanCommandBuffer> buffer = queue->commandBuffer();
    const Ref<GantrelTellanTexture> texture = multisampled(*device, 40, 30);
    const Ref<GantrelTellanTexture> withMipmaps = mipmapped(*device);
    // Room for the copies below: 8 bytes in front and three rows of 5 * 32 = 160 bytes make 488.
    const Ref<GantrelTellanBuffer> memory = device->newBufferWithLength(4096, 0);
};

TEST_F(PointRecords, RenderNothing) {
    // Five by three texels in rows that follow each other without a gap. The offset of 8 bytes is
    // one sample, a quarter of a texel.
    const auto* const record = encode([&](auto& encoder) {
        encoder.copyFromTexture(texture.get(), 0, 0, {2, 1, 0}, {5, 3, 1}, memory.get(), 8, 160, 0,
                                0);
    });
    const auto body = platform::gpu::read<ZarnRenderCommandRec>(record + encoderRecordFront);
    EXPECT_EQ(RecordText::of(body), R"(-- tiling
controlStream @
contextSwitchAreas @ @
spill.driverPrograms @
spill.spillClass 5
spill.occupancy 0 0 0 0 0 61
scratchBlock @
scratchValid 1
isBlit 1
counterSample ffffffff ffffffff ffffffff
-- rendering
background 18 @
endOfTile a @ a @
tileMemory 4
contextSwitchArea @
spill.driverPrograms @
spill.spillClass 9
spill.occupancy 0 0 0 61 0 0 0 0 0 61
depthClear 3f800000
stencilClear 100
skip 1
counterSample ffffffff ffffffff ffffffff
identification.lastBatch ffffffff
geometry 1 1 1 8 8 0 0 0 0 0 0 0 0 0 0 0 0 0 0 8 20 20 1
)");

    const auto stream = RenderStream::at(body.tiling.controlStream);
    // A single draw, whose 5 and 3 are the width and the height of the copied part.
    EXPECT_EQ(stream.draws, (std::vector<Words>{{0x61C40000, 5, 3, 0}}));
    constexpr std::uint32_t program = 2 | 12 << 3 | 5 << 8 | 2 << 23 | 1 << 25;
    // The counts, selects and size of the outputs are taken from the program that the driver finds
    // for this word, so the states below follow it if it changes.
    const auto& vertices = device->impl()->tilePrograms->findBlit(BlitVertexWord::fromRaw(program));
    // Bits of single-precision numbers: 0.5, -0.5 and 1/128.
    constexpr std::uint32_t half = 0x3F000000, minusHalf = 0xBF000000, smallest = 0x3C000000;
    const std::vector<Words> states = {
        {0x0200004A, 0x00200200, 0x47200000, 0x47200000, 0},
        {0x010000B5, 0x00040200, 0x07E00F00, 0x0E000000, 0x07E00F00, 0x0E000000, 0},
        {3072, 0x80000000, 0, 0, half, half, half, minusHalf, 0, smallest},
        {0x00410000, 0, 0x00020080},
        {0x00200000, 0x00000480},
        {0x100C0000, vertices.outputCounts().all[0].raw(), vertices.outputCounts().all[1].raw(), 0,
         0},
        {0x0C020000, vertices.outputSelects.raw() & 0x0F1C00FF, 0, vertices.outputSize.raw()}};
    EXPECT_EQ(stream.states, states);
}

TEST_F(PointRecords, AreTracedLikeAllBlits) {
    std::vector<std::uint32_t> events;
    // Keeps just the two codes that the test is about, in the order in which they come.
    platform::setTraceSink([&](const platform::TraceEvent& event) {
        if (event.code == 67 || event.code == 68) events.push_back(event.code);
    });
    // Four blits, so four pairs of events: a fill of a buffer, a copy of samples, mipmaps and a
    // fill of a texture.
    encode([&](auto& encoder) {
        encoder.fillBuffer(memory.get(), {0, 9}, 1);
        encoder.copyFromTexture(texture.get(), 0, 0, {}, {5, 3, 1}, memory.get(), 8, 160, 0, 0);
        encoder.generateMipmapsForTexture(withMipmaps.get());
        const std::uint32_t texel = 0;  // clears whole macroblocks
        encoder.fillTexture(withMipmaps.get(), 0, 0, {{}, {64, 64, 1}}, &texel, sizeof texel);
    });
    // The sink refers to `events`, which is a local, so it must be gone before the test ends.
    platform::setTraceSink(nullptr);
    EXPECT_EQ(events, (Words{67, 68, 67, 68, 67, 68, 67, 68}));
}

/// Whatever kind of record the encoder needs next.
TEST_F(PointRecords, CountTheBatchesOfTheirEncoder) {
    using Range = std::pair<std::uint32_t, std::uint32_t>;
    const auto rangeIn = [](const EncoderIdentification& record) {
        return Range(record.firstBatch, record.lastBatch);
    };
    // The fill comes first, so that the range must also reach a record that is not the first of
    // its encoder. With an empty `blit` the fill's own record is the last one. The result points
    // behind the front, at the body.
    const auto encodeCounted = [&](const auto& blit) {
        return encode([&](auto& encoder) {
                   encoder.filterCounterRangeWithFirstBatch(3, 5, 0);
                   encoder.fillBuffer(memory.get(), {0, 9}, 1);
                   blit(encoder);
               }) +
               encoderRecordFront;
    };
    const auto* const compute = encodeCounted([](auto&) {});
    // The type must fit the kind of record, as the bytes are read as they are: the fill leaves a
    // compute record, the points a render record, and the mipmaps a fast render one.
    EXPECT_EQ(rangeIn(platform::gpu::read<ZarnComputeCommandRec>(compute).identification),
              Range(3, 5));
    const auto* const points = encodeCounted([&](auto& encoder) {
        encoder.copyFromTexture(texture.get(), 0, 0, {}, {5, 3, 1}, memory.get(), 8, 160, 0, 0);
    });
    EXPECT_EQ(rangeIn(platform::gpu::read<ZarnRenderCommandRec>(points).rendering.identification),
              Range(3, 5));
    const auto* const drawn =
        encodeCounted([&](auto& encoder) { encoder.generateMipmapsForTexture(withMipmaps.get()); });
    EXPECT_EQ(rangeIn(platform::gpu::read<ZarnFastRenderCommandRec>(drawn).identification),
              Range(3, 5));
}

/// The first one samples the beginning, the last one the end: none may overtake another.
TEST_F(PointRecords, StayInOrderWhereTheyAreSampled) {
    const auto samples = device->newCounterSampleBufferWithLength(32, "samples");
    // Three blits that need three kinds of record, so the encoder leaves three segments.
    encode([&](auto& encoder) {
        encoder.setTLQCounterSampleLocationWithBuffer(samples.get(), 0, 1);
        encoder.fillBuffer(memory.get(), {0, 9}, 1);
        encoder.generateMipmapsForTexture(withMipmaps.get());
        encoder.copyFromTexture(texture.get(), 0, 0, {}, {5, 3, 1}, memory.get(), 8, 160, 0, 0);
    });
    const auto& storage = *buffer->commandBufferStorage();
    const auto proxy = storage.blocks[poolProxyResource].resource->resourceID();
    ASSERT_EQ(storage.segments.size(), 3u);
    // Segments that write the same resource have to run one after another. So each of them must
    // name this one as written, even though the blits themselves share no memory that would keep
    // them in order.
    for (const auto& segment : storage.segments) {
        EXPECT_TRUE(std::ranges::any_of(segment.resources, [&](const auto& use) {
            return use.resource == proxy && use.usage & resourceUsageWrites;
        }));
    }
}

/// Each kind of record has the halves in which it waits, and in which it is done.
TEST_F(PointRecords, KeepFencesOfTheirHalves) {
    const auto fence = device->newFence();
    // The wait and the update are asked for before the blit, when the encoder has no record yet.
    // The result has the waits of both halves, then the updates of both.
    const auto fencesOf = [&](const auto& blit) {
        const auto* const record = encode([&](auto& encoder) {
            encoder.waitForFence(fence.get());
            encoder.updateFence(fence.get());
            blit(encoder);
        });
        // The header comes right after the KernelCommandHeader, and names the offset at which the
        // fence block lies in the sideband of the storage.
        const auto header =
            platform::gpu::read<ZarnStreamHardwareCommandRec>(record + sizeof(KernelCommandHeader));
        const auto& storage = *buffer->commandBufferStorage();
        const auto block =
            platform::gpu::read<FenceBlock>(storage.sideband.base + header.fenceBlockOffset);
        return Words{block.waits[0], block.waits[1], block.updates[0], block.updates[1]};
    };
    // A fill waits and is done in the first half.
    EXPECT_EQ(fencesOf([&](auto& encoder) {
                  encoder.fillBuffer(memory.get(), {0, 9}, 1);
              }),
              (Words{1, 0, 1, 0}));
    // Points wait in the first half, but are done in the second.
    EXPECT_EQ(
        fencesOf([&](auto& encoder) {
            encoder.copyFromTexture(texture.get(), 0, 0, {}, {5, 3, 1}, memory.get(), 8, 160, 0, 0);
        }),
        (Words{1, 0, 0, 1}));
    // The same copy but for an offset of 0 instead of 8: now it waits in the second half as well.
    EXPECT_EQ(
        fencesOf([&](auto& encoder) {
            encoder.copyFromTexture(texture.get(), 0, 0, {}, {5, 3, 1}, memory.get(), 0, 160, 0, 0);
        }),
        (Words{0, 1, 0, 1}));
}

}  // namespace
}  // namespace Zarn
