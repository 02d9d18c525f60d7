/// What encoders write for blits: launches, waits and records.
#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <functional>

#include "driver/blit/dependent_blits.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "platform/gantrel/command_storage.h"
#include "platform/gpu/read.h"
#include "platform/gpu/walker.h"
#include "tests/blit/blit_encoders.h"
#include "tests/support/small_lists.h"

namespace Zarn {
namespace {

/// What the encoder writes, without anybody running it.
std::size_t countOf(const char* word, GantrelTellanCommandBufferBase& buffer) {
    // Some tests count two words in the same buffer, so this runs twice for it and has to give the
    // same commands again. The walk must find no faults, or the count would come from a broken
    // stream.
    buffer.commitEncoder();
    const auto result = platform::gpu::walk(buffer.commandBufferStorage()->submission({}), true);
    EXPECT_EQ(result.faults, std::vector<std::string>{});
    std::size_t count = 0;
    // Finds the word inside longer phrases too: "render" also counts each "fast render". Upper and
    // lower case differ.
    for (auto at = result.text.find(word); at != std::string::npos;
         at = result.text.find(word, at + 1)) {
        ++count;
    }
    return count;
}

// A cube has six faces, so work done per face and level shows up as six launches for each
// compressed level. Private textures need none of it, as their launches for both kinds of readers
// are expected to be 0.
TEST_F(BlitEncoders, CompressedLevelsAreRewrittenForTheirReaders) {
    auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->textureType = TLQTextureTypeCube;
    descriptor->pixelFormat = TLQPixelFormatRGBA8;
    descriptor->width = descriptor->height = 256;
    descriptor->mipmapLevelCount = 9;
    for (const auto mode :
         {TLQResourceOptionsStorageModeShared, TLQResourceOptionsStorageModePrivate}) {
        descriptor->resourceOptions = mode;
        const auto texture = device->newTextureWithDescriptor(descriptor.get());
        // The driver decides how many of the nine levels are compressed. With none of them, the
        // counts below would say nothing about rewriting.
        const auto levels =
            platform::cast<ZarnFenworFamilyTexture>(texture)->impl()->compressedLevelCount();
        ASSERT_NE(levels, 0u);
        // Set by `launches` from the same buffer whose launches it returns, so it has to be read
        // before the next call overwrites it.
        std::size_t barriers = 0;
        const auto launches = [&](auto&& encode) {
            const auto buffer = queue->commandBuffer();
            const auto encoder = buffer->blitCommandEncoder();
            encode(*encoder);
            encoder->endEncoding();
            barriers = countOf("Synchronise", *buffer);
            return countOf("launch", *buffer);
        };
        const bool isShared = mode == TLQResourceOptionsStorageModeShared;
        constexpr std::size_t headers = 1;  // of all levels
        // With 5 compressed levels this would be 6 * 5 + 1 = 31 launches for a shared texture. The
        // one barrier does not grow with faces or levels.
        EXPECT_EQ(
            launches([&](auto& encoder) { encoder.optimizeContentsForCPUAccess(texture.get()); }),
            isShared ? 6 * levels + headers : 0);
        EXPECT_EQ(barriers, isShared ? 1u : 0u);
        EXPECT_EQ(
            launches([&](auto& encoder) { encoder.optimizeContentsForGPUAccess(texture.get()); }),
            isShared ? 6 * levels : 0);
        // Invalidating takes a single launch in both storage modes, since it touches the headers
        // and leaves the texels alone.
        EXPECT_EQ(
            launches([&](auto& encoder) { encoder.invalidateCompressedTexture(texture.get()); }),
            headers);
    }
}

/// A pass goes on as long as a tile has all texels of the next level, and whole macroblocks.
TEST_F(BlitEncoders, DrawManyMipmapsInAPass) {
    // The first two cases differ in nothing but compression, so the additional pass comes from the
    // macroblocks. The odd sizes halve to levels that do not fill their tiles evenly, and the row
    // has a height that cannot shrink any further.
    const struct {
        const char* name;
        std::uint64_t width, height, compressionMode, passes;
    } cases[] = {
        {"compressed", 1024, 1024, TLQTextureCompressionModeDefault, 3},
        {"not compressed", 1024, 1024, TLQTextureCompressionModeNever, 2},
        {"odd", 150, 70, TLQTextureCompressionModeDefault, 3},
        {"a single tile", 64, 64, TLQTextureCompressionModeDefault, 1},
        {"a row", 1024, 1, TLQTextureCompressionModeNever, 2},
    };
    for (const auto& [name, width, height, compressionMode, passes] : cases) {
        auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->textureType = TLQTextureTypeCube;
        // Faces of a cube have to be square, so the other sizes use an array.
        if (width != height) descriptor->textureType = TLQTextureType2DArray;
        descriptor->pixelFormat = TLQPixelFormatRGBA8;
        descriptor->width = width;
        descriptor->height = height;
        // The width is the longer side in all cases, so this is the full chain: 1024 gives 11
        // levels, 150 gives 8 and 64 gives 7.
        descriptor->mipmapLevelCount = std::uint64_t(std::bit_width(width));
        descriptor->compressionMode = compressionMode;
        const auto texture = device->newTextureWithDescriptor(descriptor.get());
        const auto buffer = queue->commandBuffer();
        const auto encoder = buffer->blitCommandEncoder();
        encoder->generateMipmapsForTexture(texture.get());
        encoder->endEncoding();
        EXPECT_EQ(countOf("fast render", *buffer), passes) << name;
    }
}

// Both copies stay inside one buffer, so a tracker that compared whole buffers would wait in both
// cases. The first copy reads bytes 0 to 63 and writes 256 to 319.
TEST_F(BlitEncoders, WaitWhereBlitsDepend) {
    const auto data = counting(1000);
    const auto barriers = [&](std::uint64_t secondSource) {
        const auto buffer = queue->commandBuffer();
        const auto encoder = buffer->blitCommandEncoder();
        encoder->copyFromBuffer(data.get(), 0, data.get(), 256, 64);
        encoder->copyFromBuffer(data.get(), secondSource, data.get(), 512, 64);
        encoder->endEncoding();
        return countOf("Synchronise", *buffer);
    };
    // Reads 128 to 191 and writes 512 to 575, which the first copy leaves alone.
    EXPECT_EQ(barriers(128), 0u);
    // Reads 300 to 363, of which the first copy writes 300 to 319.
    EXPECT_EQ(barriers(300), 1u);
}

// Both copies read row 0, which needs no barrier. What decides is the row that they write: rows 1
// and 2 are apart, while row 1 twice has to keep its order.
TEST_F(BlitEncoders, WaitWhereSlicesOfTensorsMeet) {
    const auto descriptor = platform::make<TLQTensorDescriptor>();
    descriptor->dimensions = {16, 4};
    const auto tensor = device->newTensorWithDescriptor(descriptor.get());
    const auto barriers = [&](std::uint64_t secondRow) {
        const auto buffer = queue->commandBuffer();
        const auto encoder = buffer->blitCommandEncoder();
        for (const auto row : {std::uint64_t(1), secondRow}) {
            // Each pair is an origin and a size: 16 elements along the first dimension and one row
            // of the second.
            encoder->copyFromTensor(tensor.get(), {{0, 0}, {16, 1}}, tensor.get(),
                                    {{0, row}, {16, 1}});
        }
        encoder->endEncoding();
        return countOf("Synchronise", *buffer);
    };
    EXPECT_EQ(barriers(2), 0u);
    EXPECT_EQ(barriers(1), 1u);
}

/// Dispatches of version 4 see some blits without a barrier of the application. One stands behind
/// all that follow each other.
TEST_F(BlitEncoders, ShareTheBarrierInFrontOfDispatches) {
    const auto tensors = platform::make<TLQTensorDescriptor>();
    tensors->dimensions = {16, 4};
    const auto tensor = device->newTensorWithDescriptor(tensors.get());
    const auto draws = platform::make<TLQIndirectCommandBufferDescriptor>();
    draws->commandTypes = TLQIndirectCommandTypeDraw;
    const auto draw = device->newIndirectCommandBufferWithDescriptor(draws.get(), 8, 0);
    const auto data = counting(64);
    using Encoder = GantrelTellan4ComputeCommandEncoder;
    const auto copyRow = [&](Encoder& encoder, std::uint64_t from, std::uint64_t to) {
        encoder.copyFromTensor(tensor.get(), {{0, from}, {16, 1}}, tensor.get(),
                               {{0, to}, {16, 1}});
    };
    // Resets two commands, `first` and the one behind it.
    const auto reset = [&](Encoder& encoder, std::uint64_t first) {
        encoder.resetCommandsInBuffer(draw.get(), {first, 2});
    };
    const struct {
        const char* name;
        std::function<void(Encoder&)> encode;
        std::size_t barriers;
    } cases[] = {
        {"apart",
         [&](auto& encoder) {
             // The copies share the row that they read but write different ones, and the resets
             // take commands 0 and 1, 2 and 3, 4 and 5. Nothing overlaps, so five blits of two
             // kinds get along with one barrier.
             copyRow(encoder, 0, 1);
             copyRow(encoder, 0, 2);
             for (const auto first : {0, 2, 4}) reset(encoder, first);
         },
         1},
        {"the second reads what the first wrote",
         [&](auto& encoder) {
             // Row 1 is written by the first copy and read by the second, so a barrier stands
             // between them as well as behind them.
             copyRow(encoder, 0, 1);
             copyRow(encoder, 1, 2);
         },
         2},
        {"the same commands",
         [&](auto& encoder) {
             // Commands 0 and 1, then 1 and 2: command 1 is in both, so the second reset has to
             // wait.
             reset(encoder, 0);
             reset(encoder, 1);
         },
         2},
        {"others between them",
         [&](auto& encoder) {
             // The resets are apart, commands 0 and 1 against 2 and 3, and the fill uses another
             // buffer. Still the fill ends the row of blits that can share, so each reset gets a
             // barrier of its own.
             reset(encoder, 0);
             encoder.fillBuffer(data.get(), {0, 64}, 1);
             reset(encoder, 2);
         },
         2},
    };
    for (const auto& [name, encode, barriers] : cases) {
        // The commands are encoded but not run. The temporary command buffer lives until the count
        // is done.
        EXPECT_EQ(countOf("Fence 1", *encodeNext(encode)), barriers) << name;
    }
}

/// What is stored in another way goes through memory, and waits there for all levels.
TEST_F(BlitEncoders, CopyBetweenFormatsInFewPieces) {
    constexpr std::uint64_t side = 1024, levels = 3;
    const auto texture = [&](std::uint64_t format) {
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->pixelFormat = format;
        descriptor->width = descriptor->height = side;
        descriptor->mipmapLevelCount = levels;
        return device->newTextureWithDescriptor(descriptor.get());
    };
    // The first pair is copied directly, in one launch. The second needs one launch into memory, a
    // barrier and one launch out of it. With two levels, both go into memory before the barrier
    // and both come out behind it: 2 + 2 launches, and still one barrier.
    const struct {
        std::uint64_t from, to, firstLevel, levels;
        std::size_t launches, barriers;
    } cases[] = {
        {TLQPixelFormatDepth32, TLQPixelFormatR32UI, 0, 1, 1, 0},
        {TLQPixelFormatRGBA8, TLQPixelFormatR32F, 0, 1, 2, 1},
        {TLQPixelFormatRGBA8, TLQPixelFormatR32F, 1, 2, 4, 1},
    };
    for (const auto& [from, to, firstLevel, levelCount, launches, barriers] : cases) {
        // The number of launches differs in each case, so it is enough to tell them apart in a
        // failure.
        SCOPED_TRACE(launches);
        const auto source = texture(from), destination = texture(to);
        const auto buffer = queue->commandBuffer();
        const auto encoder = buffer->blitCommandEncoder();
        encoder->copyFromTexture(source.get(), 0, firstLevel, destination.get(), 0, firstLevel, 1,
                                 levelCount);
        encoder->endEncoding();
        EXPECT_EQ(countOf("launch", *buffer), launches);
        EXPECT_EQ(countOf("Synchronise", *buffer), barriers);
    }
}

/// Vertices would copy a row of more samples than a texture can have.
TEST_F(BlitEncoders, DrawSamplesBetweenFormats) {
    const auto texture = [&](std::uint64_t format) {
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->textureType = TLQTextureType2DMultisample;
        descriptor->pixelFormat = format;
        descriptor->width = 4096;
        descriptor->height = 32;
        descriptor->sampleCount = 4;
        return device->newTextureWithDescriptor(descriptor.get());
    };
    // Both formats take 32 bits per sample but are different, so this is not a plain copy between
    // equal textures.
    const auto source = texture(TLQPixelFormatRGBA8), destination = texture(TLQPixelFormatR32F);
    const auto buffer = queue->commandBuffer();
    const auto encoder = buffer->blitCommandEncoder();
    encoder->copyFromTexture(source.get(), destination.get());
    encoder->endEncoding();
    // This word is also part of "fast render", so equal counts mean that there is no render of
    // another kind. The check against 0 keeps two empty counts from passing.
    const auto records = countOf("render", *buffer);
    EXPECT_GT(records, 0u);
    EXPECT_EQ(countOf("fast render", *buffer), records);
}

/// Inside a texture, all but the first, which nobody reads. Into an equal one, those that are
/// compressed.
TEST_F(BlitEncoders, MoveLayersWithTheirLevels) {
    constexpr std::uint64_t layers = 4, levels = 8;
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->textureType = TLQTextureType2DArray;
    descriptor->pixelFormat = TLQPixelFormatRGBA8;
    descriptor->width = descriptor->height = 128;
    descriptor->arrayLength = layers;
    descriptor->mipmapLevelCount = levels;
    // `scrolls` also serves as a number. If it is true, layers 1 to 3 move to 0 to 2 of the same
    // texture, where a layer is read before the next one replaces it. If it is false, all four go
    // to the same places in another texture.
    const auto launches = [&](std::uint64_t compression, bool scrolls) {
        descriptor->compressionMode = compression;
        const auto texture = device->newTextureWithDescriptor(descriptor.get());
        const auto other = device->newTextureWithDescriptor(descriptor.get());
        const auto buffer = queue->commandBuffer();
        const auto encoder = buffer->blitCommandEncoder();
        encoder->copyFromTexture(texture.get(), scrolls, 0, (scrolls ? texture : other).get(), 0, 0,
                                 layers - scrolls, levels);
        encoder->endEncoding();
        return countOf("launch", *buffer);
    };
    // 8 + 4 - 2 = 10 launches, where moving three layers level by level would take 3 * 8 = 24.
    // Without compression there are no headers to add.
    EXPECT_EQ(launches(TLQTextureCompressionModeNever, true), levels + layers - 2);
    constexpr std::uint64_t headers = 1, plainLevels = 4;  // headers lie together
    // 4 + 1 + 4 * 4 = 21 launches: one per layer for its compressed levels together, one for the
    // headers, and one for each of the four plain levels of each layer.
    EXPECT_EQ(launches(TLQTextureCompressionModeDefault, false),
              layers + headers + layers * plainLevels);
}

TEST_F(BlitEncoders, WaitForTheTexelsThatTheyRead) {
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->textureType = TLQTextureType3D;
    descriptor->pixelFormat = TLQPixelFormatRGBA8;
    descriptor->width = descriptor->height = 16;
    descriptor->depth = 8;
    descriptor->mipmapLevelCount = 2;
    const auto volume = device->newTextureWithDescriptor(descriptor.get());
    const auto texels = counting(16 * 16 * 4);
    const auto barriers = [&](auto&& encode) {
        const auto buffer = queue->commandBuffer();
        const auto encoder = buffer->blitCommandEncoder();
        encode(*encoder);
        encoder->endEncoding();
        return countOf("Synchronise", *buffer);
    };
    // A row is 16 texels of 4 bytes, which makes 64, and 16 rows make the 1024 bytes of an image.
    // All uploads read the same bytes, and reading them together needs no barrier.
    const auto upload = [&](auto& encoder, std::uint64_t slice) {
        encoder.copyFromBuffer(texels.get(), 0, 64, 1024, {16, 16, 1}, volume.get(), 0, 0,
                               {0, 0, slice});
    };
    // Eight uploads to the same level, but each to another slice, so they may run side by side.
    EXPECT_EQ(barriers([&](auto& encoder) {
                  for (std::uint64_t slice = 0; slice < 8; ++slice) upload(encoder, slice);
              }),
              0u);
    // With two levels there is one step of reduction, and nothing written before it in this
    // encoder that it would have to wait for.
    EXPECT_EQ(barriers([&](auto& encoder) { encoder.generateMipmapsForTexture(volume.get()); }),
              0u);
    EXPECT_EQ(barriers([&](auto& encoder) {
                  encoder.fillTexture(volume.get(), 0, 0, {{}, {16, 16, 8}}, "", 1);
              }),
              0u);
    // Slice 7 is the last one, so this also shows that the level is tracked through its whole
    // depth, and not just by its first slice.
    EXPECT_EQ(barriers([&](auto& encoder) {
                  upload(encoder, 7);
                  encoder.generateMipmapsForTexture(volume.get());
              }),
              1u);
}

/// Where they are compressed, blits write whole macroblocks.
TEST_F(BlitEncoders, WritePartsOfAnImageSideBySide) {
    constexpr std::uint64_t side = 64, part = 8;
    const auto texels = counting(4 * part * part);
    // The first upload covers columns 0 to 7 and the second `x` to `x` + 7. Compressed, column 8
    // still belongs to the macroblock of the first upload, while 16 does not. Not compressed, 8 is
    // free and 7 is shared.
    const struct {
        const char* name;
        std::uint64_t compressionMode, x;
        bool throughView;
        std::size_t barriers;
    } cases[] = {
        {"other macroblocks", TLQTextureCompressionModeDefault, 16, false, 0},
        {"the same macroblock", TLQTextureCompressionModeDefault, 8, false, 1},
        {"other texels", TLQTextureCompressionModeNever, 8, false, 0},
        {"the same texels", TLQTextureCompressionModeNever, 7, false, 1},
        {"texels that may have other places", TLQTextureCompressionModeNever, 8, true, 1},
    };
    for (const auto& [name, compressionMode, x, throughView, barriers] : cases) {
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->pixelFormat = TLQPixelFormatRGBA8;
        descriptor->width = descriptor->height = side;
        descriptor->compressionMode = compressionMode;
        const auto texture = device->newTextureWithDescriptor(descriptor.get());
        // Has the format of the texture itself, so the last case differs from "other texels" just
        // in the way to the texels. Through a view the tracker cannot tell them apart, and waits.
        const auto view = texture->newTextureViewWithPixelFormat(TLQPixelFormatRGBA8);
        const auto buffer = queue->commandBuffer();
        const auto encoder = buffer->blitCommandEncoder();
        const auto upload = [&](GantrelTellanTexture& to, std::uint64_t column) {
            encoder->copyFromBuffer(texels.get(), 0, 4 * part, 0, {part, part, 1}, &to, 0, 0,
                                    {column, 0, 0});
        };
        upload(*texture, 0);
        upload(throughView ? *view : *texture, x);
        encoder->endEncoding();
        EXPECT_EQ(countOf("Synchronise", *buffer), barriers) << name;
    }
}

/// Views of textures in blocks have no such levels: they end before.
TEST_F(BlitEncoders, WaitForLevelsOfASingleBlock) {
    // Blocks are 4 x 4 texels. The levels are 36 x 20, 18 x 10, 9 x 5, 4 x 2, 2 x 1 and 1 x 1, so
    // the last three fit into one block each.
    constexpr std::uint64_t levels = 6, blockBytes = 8;
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = TLQPixelFormatBC1_RGBA_UNORM;
    descriptor->width = 36;
    descriptor->height = 20;
    descriptor->mipmapLevelCount = levels;
    const auto texture = device->newTextureWithDescriptor(descriptor.get());
    const auto block = counting(blockBytes);
    // Fills at the origin of one level and then copies to the origin of another. `color` has the 8
    // bytes of a block.
    const auto barriers = [&](std::uint64_t filled, std::uint64_t copied) {
        const auto buffer = queue->commandBuffer();
        const auto encoder = buffer->blitCommandEncoder();
        const std::uint64_t color = 0;
        const TLQSize size{1, 1, 1};
        encoder->fillTexture(texture.get(), filled, 0, {{}, size}, &color, blockBytes);
        encoder->copyFromBuffer(block.get(), 0, blockBytes, 0, size, texture.get(), 0, copied, {});
        encoder->endEncoding();
        return countOf("Synchronise", *buffer);
    };
    for (std::uint64_t level = 0; level < levels; ++level) {
        // The same block is written twice, so the copy waits for the fill.
        EXPECT_EQ(barriers(level, level), 1u) << level;
        // Another level is another place, also for the small ones at the end. The remainder pairs
        // level 5 with level 0.
        EXPECT_EQ(barriers(level, (level + 1) % levels), 0u) << level;
    }
}

// ---- Records of hardware commands

/// Bytes of fences beside each record.
std::vector<std::uint32_t> fencesOfRecords(GantrelTellanCommandBuffer& buffer) {
    buffer.commitEncoder();
    auto& storage = *buffer.commandBufferStorage();
    std::vector<std::uint32_t> fences;
    for (const auto& segment : storage.segments) {
        ZarnStreamHardwareCommandRec record;
        std::memcpy(&record, &storage.kernelCommands[segment.start + sizeof(KernelCommandHeader)],
                    sizeof record);
        fences.push_back(record.fenceBlockSize);
    }
    return fences;
}

TEST_F(BlitEncoders, UpdateFencesWhenTheLastRecordIsDone) {
    // Has to outlive the encoding, so that the commands do not fit into one record. The test
    // asserts below that there are several.
    const SmallLists lists(128);
    constexpr std::size_t size = 65536;  // smaller ones share their resource
    const auto buffer = queue->commandBuffer();
    std::vector<Ref<GantrelTellanBuffer>> chain{counting(size)};
    const auto fence = device->newFence();
    const auto encoder = buffer->blitCommandEncoder();
    // The update is encoded before the copies, yet it has to wait for them: whoever waits for the
    // fence may read what the encoder wrote. So it belongs to the last record, wherever the call
    // stood.
    encoder->updateFence(fence.get());
    for (int i = 0; i < 100; ++i) {
        chain.push_back(device->newBufferWithLength(size, 0));
        // Each copy reads what the one before it wrote, so the chain gets through to its end just
        // if the order holds, also from one record to the next.
        encoder->copyFromBuffer(chain[i].get(), 0, chain[i + 1].get(), 0, size);
    }
    encoder->endEncoding();
    const auto fences = fencesOfRecords(*buffer);
    ASSERT_GT(fences.size(), 1u);
    EXPECT_NE(fences.back(), 0u);
    // With three records, the sizes have to be 0, 0 and something else.
    EXPECT_EQ(std::count(fences.begin(), fences.end(), 0u), std::ptrdiff_t(fences.size()) - 1);

    buffer->commit();
    buffer->waitUntilCompleted();
    ASSERT_FALSE(buffer->error());
    // The last of 101 buffers equals the first just if all 100 copies ran in order.
    EXPECT_EQ(contentOf(chain.back()), contentOf(chain.front()));
}

/// Encoders can share a record, and groups be named between them.
TEST_F(BlitEncoders, TellGroupsOfWhatTheyUsedBefore) {
    const auto from = counting(256), to = counting(256);
    GantrelTellanResource* const members[] = {to.get()};
    const auto group = device->newResourceGroupFromResources(members, 1);
    TLQResourceGroup* const groups[] = {group.get()};
    const auto commands = queue->commandBuffer();
    // The first encoder writes `to` while no group is set, and the second one does the same with
    // the group. The group is thus named after a write to its member that is already in the
    // record.
    for (const std::uint64_t count : {0, 1}) {
        commands->setResourceGroups(groups, count);
        const auto encoder = commands->blitCommandEncoder();
        encoder->copyFromBuffer(from.get(), 0, to.get(), 0, 256);
        encoder->endEncoding();
    }
    commands->commitEncoder();
    const auto& storage = *commands->commandBufferStorage();
    // Both encoders have to be in one record, or the second would have nothing from before to
    // tell.
    ASSERT_EQ(storage.segments.size(), 1u);
    const auto record = platform::gpu::read<ZarnStreamHardwareCommandRec>(
        storage.kernelCommands.data() + sizeof(KernelCommandHeader));
    // Room for one 16-bit number and one range. Both encoders write the same 256 bytes of `to`,
    // which do not take a second range.
    EXPECT_EQ(record.groupListBytes, sizeof(std::uint16_t) + sizeof(WriteRange));
}

TEST_F(BlitEncoders, TakeARecordForFencesAlone) {
    const auto buffer = queue->commandBuffer();
    const auto encoder = buffer->blitCommandEncoder();
    // No blit follows, so there is no other work whose record could carry the wait. Without one of
    // its own it would be lost.
    encoder->waitForFence(device->newFence().get());
    encoder->endEncoding();
    const auto fences = fencesOfRecords(*buffer);
    ASSERT_EQ(fences.size(), 1u);
    EXPECT_NE(fences[0], 0u);
}

/// Whatever its tiles hold is stored, also over what other encoders have written meanwhile.
TEST_F(BlitEncoders, DrawJustWhatTheirTilesHold) {
    auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->textureType = TLQTextureType2DMultisample;
    descriptor->pixelFormat = TLQPixelFormatRGBA32F;
    descriptor->width = descriptor->height = 64;
    descriptor->sampleCount = 4;
    const auto texture = device->newTextureWithDescriptor(descriptor.get());
    const auto buffer = queue->commandBuffer();
    const auto encoder = buffer->blitCommandEncoder();
    const float texel[4]{};
    // Fills columns 5 to 24 and rows 3 to 12, a rectangle that does not begin or end at the edge
    // of the texture.
    encoder->fillTexture(texture.get(), 0, 0, {{5, 3, 0}, {20, 10, 1}}, texel, sizeof texel);
    encoder->endEncoding();
    buffer->commitEncoder();

    auto& storage = *buffer->commandBufferStorage();
    auto* const bytes = &storage.kernelCommands[storage.segments.at(0).start + encoderRecordFront];
    const auto body = platform::gpu::read<ZarnFastRenderCommandRec>(bytes);
    EXPECT_EQ(body.common.stencilClear, 0x300u);  // there is something to load
    // Puts other tiles into the recorded commands and walks them again. Each call starts from
    // `body`, so changes do not add up. The buffer is not committed, so the changed records are
    // just walked. The text up to the first colon is cut off, which leaves the message.
    const auto faultOf = [&](std::uint32_t x, std::uint32_t width) {
        auto changed = body;
        changed.origin[0] = x;
        changed.geometry.width = width;
        std::memcpy(bytes, &changed, sizeof changed);
        const auto faults = platform::gpu::walk(storage.submission({}), false).faults;
        return faults.empty() ? "" : faults[0].substr(faults[0].find(": ") + 2);
    };
    // Tiles from 5 to 25 hold the rectangle exactly.
    EXPECT_EQ(faultOf(5, 20), "");
    // Wider tiles cover the rectangle but would also store columns that were not drawn, over
    // whatever is there by then.
    EXPECT_EQ(faultOf(0, 64), "a rectangle from 5 3 to 25 13 in tiles of 64 x 10 at 0 3");
    // Tiles from 5 to 24 lack the last column of the rectangle.
    EXPECT_EQ(faultOf(5, 19), "a rectangle from 5 3 to 25 13 in tiles of 19 x 10 at 5 3");
}

/// Where kernels can write what is to be filled, the compute pass goes on.
TEST_F(BlitEncoders, FillSamplesInsideThePass) {
    struct {
        std::uint64_t format, usage, width;
        std::size_t records;
    } const cases[] = {
        {TLQPixelFormatRGBA8, TLQTextureUsageShaderRead, 64, 1},    // whole macroblocks
        {TLQPixelFormatRGBA8, TLQTextureUsageShaderRead, 5, 3},     // and parts of them
        {TLQPixelFormatRGBA8, TLQTextureUsageShaderWrite, 5, 1},    // samples that look like one
        {TLQPixelFormatRGBA32F, TLQTextureUsageShaderWrite, 5, 3},  // and some that do not
    };
    // One record means that the compute pass went on, three that the fill has split it. The second
    // and third cases differ in nothing but the usage, and the last two in nothing but the format.
    for (const auto& [format, usage, width, records] : cases) {
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->textureType = TLQTextureType2DMultisample;
        descriptor->pixelFormat = format;
        descriptor->width = descriptor->height = 64;
        descriptor->sampleCount = 4;
        descriptor->usage = usage;
        const auto texture = device->newTextureWithDescriptor(descriptor.get());
        const auto allocator = device->newCommandAllocator();
        const auto commands = device->newCommandBuffer();
        commands->beginCommandBufferWithAllocator(allocator.get());
        const auto encoder = commands->computeCommandEncoder();
        // The text is just a source of bytes, of which the first four are used.
        encoder->fillTexture(texture.get(), 0, 0, {{}, {width, 64, 1}}, "texel", 4);
        encoder->endEncoding();
        EXPECT_EQ(commands->commandBufferStorage()->segments.size(), records)
            << format << ' ' << usage << ' ' << width;
        commands->endCommandBuffer();
    }
}

// Needs no device, as the tracker works on plain ranges of addresses.
TEST(DependentBlits, WaitOnlyForWhatTheyShare) {
    using Tracker = BlitUtil::ResourceOverlappingTracker;
    // An access is the range that is read and then the range that is written, each as a start and
    // a length. Ends are exclusive: {100, 10} reaches up to 109, so reading the one byte at 109
    // waits. Likewise a write from 9 meets the last byte of a read from 0 to 9. In the last case
    // source and destination are the same, which is no conflict within a single blit.
    struct {
        const char* name;
        Tracker::Access first, second;
        bool waits;
    } const cases[] = {
        {"apart", {{0, 10}, {100, 10}}, {{20, 10}, {110, 10}}, false},
        {"both read", {{0, 10}, {100, 10}}, {{5, 10}, {200, 10}}, false},
        {"reads what was written", {{0, 10}, {100, 10}}, {{109, 1}, {200, 10}}, true},
        {"writes what was read", {{0, 10}, {100, 10}}, {{300, 1}, {9, 10}}, true},
        {"writes the same", {{0, 10}, {100, 10}}, {{300, 1}, {95, 10}}, true},
        {"writes nothing", {{0, 10}, {100, 10}}, {{}, {}}, false},
        {"each rewrites its own", {{0, 10}, {0, 10}}, {{20, 10}, {20, 10}}, false},
    };
    for (const auto& [name, first, second, waits] : cases) {
        // A new one for each case, since it remembers the accesses that it has been asked about.
        Tracker tracker;
        // Nothing came before, so the first blit does not wait. The call is still needed, as it
        // records what the second is compared with.
        EXPECT_FALSE(tracker.checkDependentBlits({&first, 1})) << name;
        EXPECT_EQ(tracker.checkDependentBlits({&second, 1}), waits) << name;
    }
}

}  // namespace
}  // namespace Zarn
