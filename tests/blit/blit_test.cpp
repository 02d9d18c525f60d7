/*
 * Checks blits by their results: a test makes resources with known content, encodes copies, fills
 * or mipmaps, lets them run, and compares what lies in memory with what the CPU worked out. In the
 * Blits suites the encoding goes into a lambda passed to run, whose encoder parameter is generic,
 * so that one body serves the different ways that the instantiations near the end choose. Expected
 * bytes usually cover more than the blit should touch, so stray writes are seen as well as missing
 * ones. Other fixtures look at command buffer errors, trace events, counter samples and compile
 * requests. Where two pieces of work race, the test repeats them or runs them on several threads.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <functional>
#include <limits>
#include <numeric>
#include <set>
#include <span>
#include <thread>

#include "driver/blit/blit_launch.h"
#include "driver/resources/sampler.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "platform/gpu/arena.h"
#include "platform/gpu/read.h"
#include "platform/panesh/panesh.h"
#include "platform/runtime/log.h"
#include "platform/tellan/driver_programs.h"
#include "platform/tellan/tlq_compiler.h"
#include "tests/blit/blit_encoders.h"
#include "tests/support/taken_memory.h"

namespace Zarn {
namespace {

// Holds buffer copies to the rules of memmove, also where source and destination overlap in one
// buffer. The expected bytes are a snapshot taken before the copy and moved on the CPU, and the
// whole buffer is compared, so a byte written beside the destination fails as well.
TEST_P(Blits, BuffersMoveLikeMemory) {
    constexpr std::size_t size = 200000;
    struct {
        // Ranges must stay inside the 200000 bytes; {1, 150000, 50000} ends exactly there. Both
        // directions of an overlap are listed, since a plain forward copy breaks when the
        // destination lies behind the source: with {101, 100, 5000} byte 101 would be overwritten
        // before it is read. {64, 64, 100} copies onto itself, and {9, 10, 0} has to leave the
        // buffer as it is.
        std::uint64_t destination, source, length;
    } const copies[] = {
        {100, 101, 5000},   {101, 100, 5000},    // near: through other memory
        {7, 50007, 120000}, {50007, 7, 120000},  // far, and still overlapping
        {40000, 3, 90001},  {64, 64, 100},      {150016, 16, 4096}, {1, 150000, 50000}, {9, 10, 0},
    };
    for (const auto& [destination, source, length] : copies) {
        const auto buffer = counting(size);
        auto expected = contentOf(buffer);
        std::memmove(&expected[destination], &expected[source], length);
        // Structured bindings are not ordinary variables, so they get into the lambda as copies
        // with names of their own. The other tests that loop over tables do the same.
        run([&, destination = destination, source = source, length = length](auto& encoder) {
            encoder.copyFromBuffer(buffer.get(), source, buffer.get(), destination, length);
        });
        EXPECT_EQ(contentOf(buffer), expected) << destination << " from " << source;
    }
}

// The pattern starts anew at the beginning of the range and not at an aligned address: the range
// starts at byte 5, and byte 5 gets 0x78, byte 6 gets 0x56. The value 0x12345678 is laid out with
// its lowest byte first, as the array spells it. The second fill has 33 bytes, which no whole
// number of words covers. Both ranges lie apart, so their order does not matter.
TEST_P(Blits, FillsRepeatTheirPattern) {
    const auto buffer = counting(300);
    auto expected = contentOf(buffer);
    const std::uint8_t pattern[] = {0x78, 0x56, 0x34, 0x12};
    for (std::size_t i = 0; i < 100; ++i) expected[5 + i] = pattern[i % 4];
    std::fill_n(&expected[200], 33, 0xAB);
    run([&](auto& encoder) {
        encoder.fillBufferPattern4(buffer.get(), {5, 100}, 0x12345678);
        encoder.fillBuffer(buffer.get(), {200, 33}, 0xAB);
    });
    EXPECT_EQ(contentOf(buffer), expected);
}

/// Every way goes through the texture and back: rows in a buffer, another texture, rows again.
TEST_P(Blits, TexturesKeepWhatIsCopied) {
    // Width and height are those of level 0, and texelBytes counts the bytes of a block where the
    // format has blocks. A case must keep width and height above zero after the shift by its
    // level, because the size below is not clamped to one.
    struct Case {
        const char* name;
        std::uint64_t type, format, width, height, depth, layers, texelBytes, level, slice;
    } const cases[] = {
        {"2D", TLQTextureType2D, TLQPixelFormatRGBA8, 50, 20, 1, 1, 4, 0, 0},
        {"a level", TLQTextureType2D, TLQPixelFormatRGBA8, 64, 64, 1, 1, 4, 2, 0},
        {"an odd row", TLQTextureType2D, TLQPixelFormatR8, 37, 9, 1, 1, 1, 0, 0},
        {"a layer", TLQTextureType2DArray, TLQPixelFormatRGBA32F, 16, 16, 1, 4, 16, 1, 3},
        {"a volume", TLQTextureType3D, TLQPixelFormatRGBA8, 16, 8, 4, 1, 4, 0, 0},
        {"blocks", TLQTextureType2D, TLQPixelFormatBC1_RGBA_UNORM, 64, 32, 1, 1, 8, 1, 0},
    };
    for (const auto& [name, type, format, width, height, depth, layers, texelBytes, level, slice] :
         cases) {
        SCOPED_TRACE(name);
        auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->textureType = type;
        descriptor->pixelFormat = format;
        descriptor->width = width;
        descriptor->height = height;
        descriptor->depth = depth;
        descriptor->arrayLength = layers;
        // Levels up to the one under test and none behind it, so the copied level is the last of
        // its texture.
        descriptor->mipmapLevelCount = level + 1;
        const Ref<GantrelTellanTexture> textures[] = {
            device->newTextureWithDescriptor(descriptor.get()),
            device->newTextureWithDescriptor(descriptor.get())};
        for (const auto& texture : textures) ASSERT_TRUE(texture);
        // For "a level" this gives 64 >> 2 = 16 texels each way. The depth is not shifted, which
        // is right only while the volume case stays at level 0.
        const TLQSize size{width >> level, height >> level, depth};
        const std::uint64_t blocks = format == TLQPixelFormatBC1_RGBA_UNORM ? 4 : 1;
        // Rows are counted in blocks and so is the number of rows. For "blocks", level 1 is 32 by
        // 16 texels: a row has 32 / 4 * 8 = 64 bytes and the image 64 * 16 / 4 = 256. For formats
        // without blocks the divisor is 1 and the same lines give plain texel rows.
        const auto row = size.width / blocks * texelBytes, image = row * size.height / blocks;
        const auto from = counting(image * depth);
        const auto to = device->newBufferWithLength(image * depth, 0);
        // The three copies depend on each other, so the encoder has to keep their order. The
        // buffer at the end can match the first one only if writing, copying between textures and
        // reading agree about where texels lie.
        run([&, slice = slice, level = level](auto& encoder) {
            encoder.copyFromBuffer(from.get(), 0, row, image, size, textures[0].get(), slice, level,
                                   {});
            encoder.copyFromTexture(textures[0].get(), slice, level, textures[1].get(), slice,
                                    level, 1, 1);
            encoder.copyFromTexture(textures[1].get(), slice, level, {}, size, to.get(), 0, row,
                                    image);
        });
        EXPECT_EQ(contentOf(to), contentOf(from));
    }
}

// Fills and copies of parts have to hit exactly their rectangle, and later operations of one
// encoder have to see what earlier ones wrote. The fills overlap on purpose: grey lies below, blue
// covers a part of it, and the copied texels replace some of the blue. Mipmaps are made last, from
// that result.
TEST_P(Blits, RegionsLandInTheirPlace) {
    constexpr std::uint32_t side = 48;
    auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = TLQPixelFormatRGBA8;
    descriptor->width = descriptor->height = side;
    descriptor->mipmapLevelCount = 3;
    const Ref<GantrelTellanTexture> textures[] = {
        device->newTextureWithDescriptor(descriptor.get()),
        device->newTextureWithDescriptor(descriptor.get())};
    const auto pixels = device->newBufferWithLength(4 * side * side, 0);
    // Level 2 of 48 texels has 12 each way, thus 12 * 12 * 4 = 576 bytes, which is what the whole
    // level's size divided by 16 comes to. Its rows have 48 bytes, so the copy below can pass side
    // as the row distance.
    const auto small = device->newBufferWithLength(4 * side * side / 16, 0);
    // Words of a texel have red in the lowest byte, so 0xFF0000FF is opaque red and 0xFFFF0000
    // opaque blue.
    const std::uint32_t grey = 0x80808080, red = 0xFF0000FF, blue = 0xFFFF0000;
    run([&](auto& encoder) {
        const auto fill = [&](const auto& texture, TLQRegion region, std::uint32_t color) {
            encoder.fillTexture(texture.get(), 0, 0, region, &color, 4);
        };
        for (const auto& texture : textures) fill(texture, {{}, {side, side, 1}}, grey);
        fill(textures[0], {{3, 5, 0}, {4, 2, 1}}, red);
        fill(textures[1], {{4, 8, 0}, {40, 36, 1}}, blue);  // with macroblocks inside
        // The source rectangle starts one texel left of the red one, which begins at x = 3. So the
        // copy brings a grey column to x = 8 and red to x = 9 to 11, which tells a copy shifted by
        // one texel from a correct one.
        encoder.copyFromTexture(textures[0].get(), 0, 0, {2, 5, 0}, {4, 2, 1}, textures[1].get(), 0,
                                0, {8, 8, 0});
        encoder.generateMipmapsForTexture(textures[1].get());
        encoder.copyFromTexture(textures[1].get(), 0, 0, {}, {side, side, 1}, pixels.get(), 0,
                                4 * side, 0);
        encoder.copyFromTexture(textures[1].get(), 0, 2, {}, {side / 4, side / 4, 1}, small.get(),
                                0, side, 0);
    });
    const auto* const all = static_cast<const std::uint32_t*>(pixels->contents());
    const auto* const last = static_cast<const std::uint32_t*>(small->contents());
    for (std::uint32_t y = 0; y < side; ++y) {
        for (std::uint32_t x = 0; x < side; ++x) {
            const bool isCopy = 8 <= x && x < 12 && 8 <= y && y < 10;
            // The blue edges 4, 8 and 44 are multiples of 4. A texel of level 2 stands for 4 by 4
            // texels of level 0, so outside the copied place it averages a single colour and can
            // be compared exactly.
            const bool isBlue = 4 <= x && x < 44 && 8 <= y && y < 44;
            const auto expected = isCopy ? (x == 8 ? grey : red) : isBlue ? blue : grey;
            ASSERT_EQ(all[y * side + x], expected) << x << ' ' << y;
            if (x % 4 != 0 || y % 4 != 0 || isCopy) continue;  // the copy is mixed with blue
            // Read from left to right, y / 4 * side / 4 is the row of level 2 times its 12 texels:
            // for y = 8 it is 2 * 48 / 4 = 24. A change of side has to keep it a multiple of 4.
            ASSERT_EQ(last[y / 4 * side / 4 + x / 4], expected) << x << ' ' << y;
        }
    }
}

/// Levels and slices that a view does not show stay as they are.
TEST_P(Blits, MipmapsOfViewsBeginWithTheirFirstLevel) {
    // Seven levels take 64 texels down to one. The view shows levels 1 to 4 of slices 1 and 2, so
    // generating its mipmaps reads level 1 and writes levels 2, 3 and 4 of these two slices; the
    // rest of the texture must keep its numbers.
    constexpr std::uint64_t side = 64, slices = 4, levels = 7;
    auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->textureType = TLQTextureType2DArray;
    descriptor->pixelFormat = TLQPixelFormatRGBA8;
    descriptor->width = descriptor->height = side;
    descriptor->arrayLength = slices;
    descriptor->mipmapLevelCount = levels;
    const auto texture = device->newTextureWithDescriptor(descriptor.get());
    const auto view = texture->newTextureViewWithPixelFormat(TLQPixelFormatRGBA8,
                                                             TLQTextureType2DArray, {1, 4}, {1, 2});
    ASSERT_TRUE(view);
    // Gives each level of each slice a number of its own, since level stays below 16: slice 2,
    // level 3 is 1 + 32 + 3 = 36. The highest is 55, so it fits the lowest channel of the texel,
    // and averaging a level filled with one number yields that number again.
    const auto numberOf = [](std::uint64_t slice, std::uint64_t level) {
        return std::uint32_t(1 + 16 * slice + level);
    };
    run([&](auto& encoder) {
        for (std::uint64_t slice = 0; slice < slices; ++slice) {
            for (std::uint64_t level = 0; level < levels; ++level) {
                const auto number = numberOf(slice, level);
                encoder.fillTexture(texture.get(), level, slice,
                                    {{}, {side >> level, side >> level, 1}}, &number, 4);
            }
        }
        encoder.generateMipmapsForTexture(view.get());
    });
    for (std::uint64_t slice = 0; slice < slices; ++slice) {
        for (std::uint64_t level = 0; level < levels; ++level) {
            // Level 1 is the source and keeps its number, so made levels begin at 2 and end before
            // 5. In slice 2 they are expected to hold 34, the number of its level 1. One texel is
            // enough, as levels are filled uniformly.
            const bool isMade = 1 <= slice && slice < 3 && 2 <= level && level < 5;
            std::uint32_t texel = 0;
            texture->getBytes(&texel, 4, 0, {{}, {1, 1, 1}}, level, slice);
            EXPECT_EQ(texel, numberOf(slice, isMade ? 1 : level)) << slice << ' ' << level;
        }
    }
}

TEST_P(Blits, TracesShowMipmapsAndClears) {
    // The descriptor is used twice: first for a volume of 4 texels each way with three levels,
    // then changed into a flat texture of 32 by 32 with one level. Textures made earlier are
    // expected to keep the shape they were made with.
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->textureType = TLQTextureType3D;
    descriptor->pixelFormat = TLQPixelFormatRGBA8;
    descriptor->width = descriptor->height = descriptor->depth = 4;
    descriptor->mipmapLevelCount = 3;
    const auto volume = device->newTextureWithDescriptor(descriptor.get());
    descriptor->textureType = TLQTextureType2D;
    descriptor->width = descriptor->height = 32;
    descriptor->depth = descriptor->mipmapLevelCount = 1;
    const auto compressed = device->newTextureWithDescriptor(descriptor.get());
    constexpr std::uint32_t blitBegins = 67, blitEnds = 68, mipmaps = 69, texel = 5;
    constexpr std::uint32_t programSpills = 259;
    run([&](auto& blits) {
        std::vector<std::uint32_t> events;
        // The sink takes in events of the whole driver, so it keeps just those that carry this
        // encoder's object number. It refers to events and blits, locals of the lambda around it,
        // and therefore has to be taken away with a null sink before they go out of scope.
        platform::setTraceSink([&](const platform::TraceEvent& event) {
            if (event.words[1] == blits.globalTraceObjectID()) events.push_back(event.code);
        });
        blits.generateMipmapsForTexture(volume.get());
        EXPECT_EQ(std::count(events.begin(), events.end(), mipmaps), 1);
        events.clear();
        blits.fillTexture(compressed.get(), 0, 0, {{}, {32, 32, 1}}, &texel, sizeof texel);
        platform::setTraceSink(nullptr);
        // Spill events may come among the others without being part of what is tested. They are
        // dropped first, because the comparison after this wants the exact list: one begin and one
        // end, and no mipmap event for a fill.
        std::erase(events, programSpills);
        EXPECT_EQ(events, (std::vector{blitBegins, blitEnds}));
    });
}

/// Further than the GPU's words can say of a texture.
TEST_P(Blits, RowsMayLieFarApart) {
    // The two rows have 64 bytes each and start 2 MiB apart, and the buffers end right behind the
    // second row. An access past it would leave the buffer.
    constexpr std::uint64_t stride = 2 << 20, row = 64;
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = TLQPixelFormatRGBA8;
    descriptor->width = row / 4;
    descriptor->height = 2;
    const auto texture = device->newTextureWithDescriptor(descriptor.get());
    const auto from = counting(stride + row), to = device->newBufferWithLength(stride + row, 0);
    const TLQSize size{row / 4, 2, 1};
    run([&](auto& encoder) {
        encoder.copyFromBuffer(from.get(), 0, stride, 0, size, texture.get(), 0, 0, {});
        encoder.copyFromTexture(texture.get(), 0, 0, {}, size, to.get(), 0, stride, 0);
    });
    const auto written = contentOf(from), found = contentOf(to);
    // Just the two rows are compared. What lies between them in the target buffer was not copied
    // and differs from the source.
    for (const auto start : {std::uint64_t{0}, stride}) {
        EXPECT_TRUE(std::equal(&found[start], &found[start] + row, &written[start])) << start;
    }
}

/// Copies of layers neither reach the next ones nor what lies behind the texture.
TEST_P(Blits, LayersMoveAlone) {
    // A layer has 8 rows of 64 bytes, thus 512 bytes. The texture lies on the first four of six
    // layers' worth of memory, so layers 2 and 3 and the 1024 bytes behind the texture show
    // whether the copy of layer 0 to layer 1 ran on.
    constexpr std::uint64_t width = 16, height = 8, row = 4 * width, layer = height * row;
    const auto memory = counting(6 * layer);
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->textureType = TLQTextureType2DArray;
    descriptor->pixelFormat = TLQPixelFormatRGBA8;
    descriptor->width = width;
    descriptor->height = height;
    descriptor->arrayLength = 4;
    const auto texture = memory->newTextureWithDescriptor(descriptor.get(), 0, row);
    ASSERT_TRUE(texture);
    auto expected = contentOf(memory);
    std::copy_n(&expected[0], layer, &expected[layer]);
    run([&](auto& encoder) {
        encoder.copyFromTexture(texture.get(), 0, 0, texture.get(), 1, 0, 1, 1);
    });
    EXPECT_EQ(contentOf(memory), expected);
}

/// Views count slices and levels from their own first, and still show the same memory.
TEST_P(Blits, LevelsMoveThroughViews) {
    // Four slices and four levels let the same body test both: a place is a slice in one pass and
    // a level in the other. The view shows places 2 and 3 of the texture, so its place 0 is the
    // texture's place 2, and copies between the two overlap although they name different objects.
    constexpr std::uint64_t side = 128, places = 4;
    const auto heapDescriptor = platform::make<TLQHeapDescriptor>();
    heapDescriptor->size = 1 << 20;
    heapDescriptor->type = TLQHeapTypeSparse;
    heapDescriptor->sparsePageSize = TLQSparsePageSize16;
    const auto heap = device->newHeapWithDescriptor(heapDescriptor.get());
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->textureType = TLQTextureType2DArray;
    descriptor->pixelFormat = TLQPixelFormatR8;
    descriptor->width = descriptor->height = side;
    descriptor->arrayLength = descriptor->mipmapLevelCount = places;
    const auto texture = heap->newTextureWithDescriptor(descriptor.get());
    ASSERT_TRUE(texture);
    const TLQRange all{0, places}, last{2, 2};
    for (const bool areSlices : {true, false}) {
        const auto view =
            texture->newTextureViewWithPixelFormat(TLQPixelFormatR8, TLQTextureType2DArray,
                                                   areSlices ? all : last, areSlices ? last : all);
        ASSERT_TRUE(view);
        // These turn a place into coordinates. They serve the texture and the view alike, since
        // each counts from its own first place; the coordinate that does not vary is 0, where both
        // begin.
        const auto level = [=](std::uint64_t place) { return areSlices ? 0 : place; };
        const auto slice = [=](std::uint64_t place) { return areSlices ? place : 0; };
        // Resets place i of the texture to the value i, copies two neighbouring places in one
        // call, and returns the first texel of each place. Source and destination may be the
        // texture or the view, while setting up and reading back go through the texture, so
        // results are in the texture's own numbering.
        const auto move = [&](GantrelTellanTexture& source, std::uint64_t from,
                              GantrelTellanTexture& destination, std::uint64_t to) {
            for (std::uint64_t i = 0; i < places; ++i) {
                const auto width = side >> level(i);
                const Bytes texels(width * width, std::uint8_t(i));
                texture->replaceRegion({{}, {width, width, 1}}, level(i), slice(i), texels.data(),
                                       width, 0);
            }
            run([&](auto& encoder) {
                encoder.copyFromTexture(&source, slice(from), level(from), &destination, slice(to),
                                        level(to), areSlices ? 2 : 1, areSlices ? 1 : 2);
            });
            Bytes found(places);
            for (std::uint64_t i = 0; i < places; ++i) {
                texture->getBytes(&found[i], 1, 0, {{}, {1, 1, 1}}, level(i), slice(i));
            }
            return found;
        };
        // Places 1 and 2 go to the view's 0 and 1, which are places 2 and 3. Place 2 is both read
        // and written: its old value 2 has to reach place 3 before 1 replaces it, hence {0, 1, 1,
        // 2}. A copy in rising order would give {0, 1, 1, 1}.
        EXPECT_EQ(move(*texture, 1, *view, 0), (Bytes{0, 1, 1, 2})) << areSlices;
        // The other way round, places 2 and 3 go to 1 and 2. Now place 2 has to be read before the
        // 3 arrives in it, so rising order is the right one here.
        EXPECT_EQ(move(*view, 0, *texture, 1), (Bytes{0, 2, 3, 3})) << areSlices;
    }
}

/// The smallest levels of blocks are copied as memory, and wait for each other like the others.
TEST_P(Blits, LevelsOfOneBlockMoveInOrder) {
    // Levels of 4, 2 and 1 texels take a single block each, so three of the six levels here have 8
    // bytes per slice. Values are slice * 6 + level and reach 23, which fits a byte.
    constexpr std::uint64_t side = 32, slices = 4, levels = 6, blockBytes = 8;
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->textureType = TLQTextureType2DArray;
    descriptor->pixelFormat = TLQPixelFormatBC1_RGBA_UNORM;
    descriptor->width = descriptor->height = side;
    descriptor->arrayLength = slices;
    descriptor->mipmapLevelCount = levels;
    const auto texture = device->newTextureWithDescriptor(descriptor.get());
    // Five levels move by one, first towards level 0 and then away from it. Neighbouring levels
    // are source and destination in turn, so the order of the copies must follow the direction:
    // moving from level 1 to 0 has to handle the low levels first, the other way the high ones.
    for (const std::uint64_t from : {1, 0}) {
        const auto to = 1 - from;
        const auto eachLevel = [&](auto&& visit) {
            for (std::uint64_t i = 0; i < slices * levels; ++i) visit(i / levels, i % levels);
        };
        eachLevel([&](std::uint64_t slice, std::uint64_t level) {
            // One array serves all levels: 1024 bytes is more than level 0 needs, which has 8 rows
            // of 64 bytes. Smaller levels keep the same row distance and read less of it.
            const Bytes blocks(side * side, std::uint8_t(slice * levels + level));
            texture->replaceRegion({{}, {side >> level, side >> level, 1}}, level, slice,
                                   blocks.data(), side / 4 * blockBytes, 0);
        });
        run([&](auto& encoder) {
            encoder.copyFromTexture(texture.get(), 0, from, texture.get(), 0, to, slices,
                                    levels - 1);
        });
        eachLevel([&](std::uint64_t slice, std::uint64_t level) {
            Bytes block(blockBytes);
            texture->getBytes(block.data(), blockBytes, 0, {{}, {1, 1, 1}}, level, slice);
            // Inside the copied range a level shows its neighbour's value. When from is 0, from -
            // to wraps around in unsigned arithmetic, and adding it still subtracts one: level 3
            // of slice 0 gives 2. The first block alone is read, because source and destination
            // levels differ in size and just their common corner is sure to be copied.
            const bool isCopy = to <= level && level < to + levels - 1;
            EXPECT_EQ(block[0], slice * levels + level + (isCopy ? from - to : 0))
                << slice << ' ' << level;
        });
    }
}

TEST_P(Blits, PicturesScrollInPlace) {
    // Moves 147 of 150 rows by three rows inside one texture, once down and once up. Source and
    // destination overlap in all but three rows, so a copy in the wrong order would repeat the
    // first three rows down the picture instead of moving it.
    constexpr std::uint32_t width = 20, height = 150, row = 4 * width;
    auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = TLQPixelFormatRGBA8;
    descriptor->width = width;
    descriptor->height = height;
    const auto texture = device->newTextureWithDescriptor(descriptor.get());
    const auto from = counting(row * height), to = device->newBufferWithLength(row * height, 0);
    for (const auto& [first, then] : {std::pair{0u, 3u}, std::pair{3u, 0u}}) {
        run([&, first = first, then = then](auto& encoder) {
            encoder.copyFromBuffer(from.get(), 0, row, 0, {width, height, 1}, texture.get(), 0, 0,
                                   {});
            encoder.copyFromTexture(texture.get(), 0, 0, {0, first, 0}, {width, height - 3, 1},
                                    texture.get(), 0, 0, {0, then, 0});
            encoder.copyFromTexture(texture.get(), 0, 0, {}, {width, height, 1}, to.get(), 0, row,
                                    0);
        });
        // The expected picture follows memmove: for first = 0 and then = 3 the bytes from 0 go to
        // 240. The three rows that are not written to keep their old content, and the full
        // comparison covers them too.
        auto expected = contentOf(from);
        std::memmove(&expected[then * row], &expected[first * row], row * (height - 3));
        EXPECT_EQ(contentOf(to), expected) << first;
    }
}

TEST_P(Blits, VolumesScrollInPlace) {
    // Both formats have 16 bytes per image of 4 by 4 texels: sixteen single bytes, or one block of
    // 16 bytes. So the same offsets work for both, and just the row distance differs, 4 bytes
    // against 16.
    constexpr std::uint64_t images = 8, moved = images - 2, imageBytes = 16;
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->textureType = TLQTextureType3D;
    descriptor->width = descriptor->height = 4;
    descriptor->depth = images;
    descriptor->mipmapLevelCount = 2;
    for (const std::uint64_t format : {TLQPixelFormatR8, TLQPixelFormatASTC4x4RGBA_LP}) {
        descriptor->pixelFormat = format;
        const auto row = format == TLQPixelFormatR8 ? imageBytes / 4 : imageBytes;
        const auto volume = device->newTextureWithDescriptor(descriptor.get());
        ASSERT_TRUE(volume);
        // Six of eight images move by two, deeper and then back. Four images are source and
        // destination at once, so they have to be read before they are overwritten, whichever way
        // the copy goes.
        for (const auto& [from, to] : {std::pair{0u, 2u}, std::pair{2u, 0u}}) {
            // The buffer for reading back starts with the content from before the move. If reading
            // wrote nothing, the comparison would fail, since the expected bytes have been moved
            // by then.
            auto expected = contentOf(counting(images * imageBytes)), found = expected;
            const TLQRegion all{{}, {4, 4, images}};
            volume->replaceRegion(all, 0, 0, expected.data(), row, imageBytes);
            run([&, from = from, to = to](auto& encoder) {
                encoder.copyFromTexture(volume.get(), 0, 0, {0, 0, from}, {4, 4, moved},
                                        volume.get(), 0, 0, {0, 0, to});
            });
            std::memmove(&expected[to * imageBytes], &expected[from * imageBytes],
                         moved * imageBytes);
            volume->getBytes(found.data(), row, imageBytes, all, 0, 0);
            EXPECT_EQ(found, expected) << format << ' ' << from;
        }
    }
}

/// Something else may lie between the rows of a texture, such as another one.
TEST_P(Blits, RowsMoveAlone) {
    // Rows of 64 bytes lie 192 apart. The left texture has the first third of each stretch, the
    // right one the second, and the last third belongs to neither. A copy that treats a texture as
    // one solid piece of memory would overwrite that third or the left texture, and comparing the
    // whole memory shows it.
    constexpr std::uint64_t width = 16, height = 8, row = 4 * width, distance = 3 * row;
    const auto memory = counting(height * distance);
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = TLQPixelFormatRGBA8;
    descriptor->width = width;
    descriptor->height = height;
    const auto left = memory->newTextureWithDescriptor(descriptor.get(), 0, distance);
    const auto right = memory->newTextureWithDescriptor(descriptor.get(), row, distance);
    ASSERT_TRUE(left && right);
    auto expected = contentOf(memory);
    for (std::uint64_t y = 0; y < height; ++y) {
        std::copy_n(&expected[y * distance], row, &expected[y * distance + row]);
    }
    run([&](auto& encoder) { encoder.copyFromTexture(left.get(), right.get()); });
    EXPECT_EQ(contentOf(memory), expected);
}

/// The rows of one texture lie closer together than those of the other, in the same memory.
TEST_P(Blits, RowsMoveTogetherAndApart) {
    // One texture has its rows 64 bytes apart, the other 192, and both lie in the same buffer,
    // starting together or 320 bytes apart. The buffer has 2944 bytes, enough for the wider
    // texture at the later start, which ends before 320 + 192 * 12 = 2624.
    constexpr std::uint64_t width = 16, height = 12, row = 4 * width, start = 5 * row;
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = TLQPixelFormatRGBA8;
    descriptor->width = width;
    descriptor->height = height;
    for (const auto& [from, to] : {std::pair{3 * row, row}, std::pair{row, 3 * row}}) {
        for (const std::uint64_t first : {std::uint64_t(0), start}) {
            const auto memory = counting(2 * start + 3 * row * height);
            const auto read = memory->newTextureWithDescriptor(descriptor.get(), start, from);
            const auto written = memory->newTextureWithDescriptor(descriptor.get(), first, to);
            ASSERT_TRUE(read && written);
            const auto before = contentOf(memory);
            auto expected = before;
            for (std::uint64_t y = 0; y < height; ++y) {
                // Rows are taken from the untouched snapshot, since copying in place would read
                // rows already replaced. With distances 64 and 192 and a common start of 320, row
                // 1 is written to byte 512, which is where row 3 is read from.
                std::copy_n(&before[start + y * from], row, &expected[first + y * to]);
            }
            run([&](auto& encoder) { encoder.copyFromTexture(read.get(), written.get()); });
            EXPECT_EQ(contentOf(memory), expected) << from << ' ' << first;
        }
    }
}

/// What such copies leave is garbage, but the GPU goes on.
TEST_P(Blits, TexturesOverEachOtherMayDifferInCompression) {
    TLQHeapDescriptor heap;
    heap.type = TLQHeapTypePlacement;
    heap.size = 1 << 20;
    const auto memory = device->newHeapWithDescriptor(&heap);
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = TLQPixelFormatRGBA8;
    descriptor->width = descriptor->height = 128;
    const auto compressed = memory->newTextureWithDescriptor(descriptor.get(), 0);
    // Both textures are placed at offset 0 of the heap, so they share memory and differ in their
    // compression mode alone. Copying there and back makes each layout be read while it lies over
    // the other; the content is not looked at.
    descriptor->compressionMode = TLQTextureCompressionModeNever;
    const auto plain = memory->newTextureWithDescriptor(descriptor.get(), 0);
    ASSERT_TRUE(compressed && plain);
    run([&](auto& encoder) {
        encoder.copyFromTexture(compressed.get(), plain.get());
        encoder.copyFromTexture(plain.get(), compressed.get());
    });
}

/// Of a volume, a texture takes as many images as it has room for.
TEST_P(Blits, VolumesStayInsideOthers) {
    // The heap has room for two flat textures, one directly behind the other. A volume of three
    // images is copied to the first, which has room for one. If the depth of the source decided
    // the amount, the surplus images would land in the second texture, whose twos would then turn
    // into ones.
    constexpr std::uint64_t side = 32, row = 4 * side, image = side * row, images = 3;
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = TLQPixelFormatRGBA8;
    descriptor->width = descriptor->height = side;
    const auto need = device->heapTextureSizeAndAlignWithDescriptor(descriptor.get());
    TLQHeapDescriptor heap;
    heap.type = TLQHeapTypePlacement;
    heap.size = 2 * need.size;
    const auto memory = device->newHeapWithDescriptor(&heap);
    const auto flat = memory->newTextureWithDescriptor(descriptor.get(), 0);
    const auto behind = memory->newTextureWithDescriptor(descriptor.get(), need.size);
    descriptor->textureType = TLQTextureType3D;
    descriptor->depth = images;
    const auto volume = device->newTextureWithDescriptor(descriptor.get());
    ASSERT_TRUE(flat && behind && volume);
    const Bytes copied(images * image, 1), kept(image, 2);
    volume->replaceRegion({{}, {side, side, images}}, 0, 0, copied.data(), row, image);
    behind->replaceRegion({{}, {side, side, 1}}, 0, 0, kept.data(), row, 0);
    run([&](auto& encoder) {
        encoder.copyFromTexture(volume.get(), 0, 0, flat.get(), 0, 0, 1, 1);
    });
    Bytes found(image);
    flat->getBytes(found.data(), row, 0, {{}, {side, side, 1}}, 0, 0);
    EXPECT_EQ(found, Bytes(image, 1));
    behind->getBytes(found.data(), row, 0, {{}, {side, side, 1}}, 0, 0);
    EXPECT_EQ(found, kept);
}

/// Whatever the application says, a single row has no distance to the next.
TEST_P(Blits, SingleRowsLieAnywhere) {
    // A row has 320 bytes with one sample and 1280 with four, since the buffer holds the samples
    // of a texel side by side. The source begins at byte 8, so its offset has to count although
    // the row distance does not.
    constexpr std::uint64_t width = 40, texelBytes = 8;
    for (const std::uint64_t samples : {1, 4}) {
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        if (samples > 1) descriptor->textureType = TLQTextureType2DMultisample;
        descriptor->sampleCount = samples;
        descriptor->pixelFormat = TLQPixelFormatRG32UI;
        descriptor->width = width;
        const auto texture = device->newTextureWithDescriptor(descriptor.get());
        const auto row = width * texelBytes * samples;
        const auto from = counting(8 + row), to = device->newBufferWithLength(row, 0);
        // A distance of 2^40 bytes is far beyond either buffer. If it entered a size, a bound or a
        // register, the copy would be refused or go astray, so it must be ignored when the height
        // is one.
        constexpr std::uint64_t distance = std::uint64_t(1) << 40;
        run([&](auto& encoder) {
            encoder.copyFromBuffer(from.get(), 8, distance, 0, {width, 1, 1}, texture.get(), 0, 0,
                                   {}, 0);
            encoder.copyFromTexture(texture.get(), 0, 0, {}, {width, 1, 1}, to.get(), 0, distance,
                                    0, 0);
        });
        const auto written = contentOf(from);
        EXPECT_TRUE(contentOf(to) == Bytes(written.begin() + 8, written.end())) << samples;
    }
}

/// Levels of a single block, which sparse textures keep in pages with others.
TEST_P(Blits, PackedLevelsKeepWhatIsCopied) {
    // Copies one block from a buffer to one texture, on to another level of a second texture, and
    // back to a buffer. In these cases source and destination levels differ, so a block has to
    // find its place among the levels packed with it in both directions.
    auto heapDescriptor = platform::make<TLQHeapDescriptor>();
    heapDescriptor->size = 1 << 20;
    heapDescriptor->type = TLQHeapTypeSparse;
    heapDescriptor->sparsePageSize = TLQSparsePageSize16;
    const auto heap = device->newHeapWithDescriptor(heapDescriptor.get());
    struct {
        std::uint64_t format, side, level, otherLevel, blockBytes;
    } const cases[] = {{TLQPixelFormatBC1_RGBA_UNORM, 64, 6, 5, 8},
                       {TLQPixelFormatASTC4x4RGBA_LP, 64, 5, 6, 16},
                       {TLQPixelFormatASTC4x4RGBA_LP, 4, 0, 2, 16}};
    for (const auto& [format, side, level, otherLevel, blockBytes] : cases) {
        SCOPED_TRACE(std::to_string(format) + " of " + std::to_string(side));
        auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->pixelFormat = format;
        descriptor->width = descriptor->height = side;
        // A full chain down to one texel: bit_width(64) is 7 levels, bit_width(4) is 3. The levels
        // in the table are the small ones of these chains, and level 0 of the texture of 4 texels
        // is already a single block.
        descriptor->mipmapLevelCount = std::uint64_t(std::bit_width(side));
        descriptor->compressionMode = TLQTextureCompressionModeNever;
        const auto texture = heap->newTextureWithDescriptor(descriptor.get());
        const auto other = heap->newTextureWithDescriptor(descriptor.get());
        ASSERT_TRUE(texture && other);
        const TLQSize size{std::max<std::uint64_t>(side >> level, 1),
                           std::max<std::uint64_t>(side >> level, 1), 1};
        // The target buffer is twice as long as a block, so that its second half shows whether the
        // last copy writes more than one.
        const auto from = counting(blockBytes), to = device->newBufferWithLength(2 * blockBytes, 0);
        // Where the CPU writes, there are pages.
        const Bytes nothing(blockBytes);
        // The write goes to otherLevel in both textures, also in the one whose other level the GPU
        // writes later. Levels that are packed together share a page, so this gives memory to that
        // level as well without putting the expected content there.
        for (const auto& each : {texture, other}) {
            each->replaceRegion({{}, {1, 1, 1}}, otherLevel, 0, nothing.data(), blockBytes, 0);
        }
        run([&, level = level, otherLevel = otherLevel, blockBytes = blockBytes](auto& encoder) {
            encoder.copyFromBuffer(from.get(), 0, blockBytes, 0, size, texture.get(), 0, level, {});
            encoder.copyFromTexture(texture.get(), 0, level, {}, {1, 1, 1}, other.get(), 0,
                                    otherLevel, {});
            encoder.copyFromTexture(other.get(), 0, otherLevel, {}, {1, 1, 1}, to.get(), 0,
                                    blockBytes, 0);
        });
        auto expected = contentOf(from);
        Bytes found(blockBytes);
        texture->getBytes(found.data(), blockBytes, 0, {{}, size}, level, 0);
        EXPECT_EQ(found, expected);
        // The bytes added are zero and stand for the half of the buffer that must stay untouched.
        expected.resize(2 * blockBytes);
        EXPECT_EQ(contentOf(to), expected);
    }
}

TEST_P(Blits, TensorsTakeSlicesOfOthers) {
    // Elements of 32 bits begin at whole bytes, while two of 4 bits share one. For those, a slice
    // must start at an even element, and may end at an odd one where the row of the destination
    // ends too, as {2, 1} with {3, 4} in rows of 5. Empty slices are exempt and may start inside a
    // byte. Source and destination may differ in rank.
    constexpr auto whole = TLQDataTypeFloat, half = TLQDataTypeUInt4;
    struct {
        const char* name;
        std::uint64_t type;
        TLQTensorExtents from, to;
        TLQTensorSlice taken, place;
    } const cases[] = {
        {"32 bits", whole, {8, 6, 2}, {4, 10}, {{2, 1, 1}, {4, 3, 1}}, {{0, 5}, {4, 3}}},
        {"4 bits", half, {8, 6, 2}, {4, 10}, {{2, 1, 1}, {4, 3, 1}}, {{0, 5}, {4, 3}}},
        {"rows of an odd length", half, {5, 6}, {5, 9}, {{0, 1}, {5, 4}}, {{0, 2}, {5, 4}}},
        {"the odd end of rows", half, {8, 6}, {5, 9}, {{2, 1}, {3, 4}}, {{2, 2}, {3, 4}}},
        {"a single row", whole, {8, 6, 2}, {4, 10}, {{2, 1, 1}, {4}}, {{0, 5}, {4}}},
        {"nothing", whole, {8, 6}, {4, 10}, {{2, 1}, {4, 0}}, {{0, 5}, {4, 0}}},
        {"nothing inside a byte", half, {8, 6}, {5, 9}, {{1, 1}, {0, 4}}, {{3, 2}, {0, 4}}},
    };
    for (const auto& [name, type, fromSize, toSize, taken, place] : cases) {
        SCOPED_TRACE(name);
        Bytes content(1000);
        std::iota(content.begin(), content.end(), std::uint8_t(1));
        // Makes a tensor of the given extents and fills it with the common content, with rows 8
        // and planes 80 elements apart. These distances hold the largest extents in the table, 8
        // by 10, so one array and one set of strides serve the cases. If no tensor is made it
        // returns null, which the check below catches.
        const auto tensor = [&, type = type](const TLQTensorExtents& dimensions) {
            auto descriptor = platform::make<TLQTensorDescriptor>();
            descriptor->dimensions = dimensions;
            descriptor->dataType = type;
            const auto result = device->newTensorWithDescriptor(descriptor.get());
            const auto all = TLQTensorSlice{{}, dimensions};
            if (result) result->replaceSlice(all, content.data(), {1, 8, 80});
            return result;
        };
        const auto from = tensor(fromSize), to = tensor(toSize), expected = tensor(toSize);
        ASSERT_TRUE(from && to && expected);
        run([&, taken = taken, place = place](auto& encoder) {
            encoder.copyFromTensor(from.get(), taken, to.get(), place);
        });
        Bytes slice(1000), changed(1000), found(1000);
        // The result is worked out a second way on the CPU: the slice is read from the source and
        // put into a third tensor that began like the destination. Then both tensors are read in
        // full, so elements beside the slice are compared too, among them the other half of a
        // shared byte.
        from->getBytes(slice.data(), {1, 8, 80}, taken);
        expected->replaceSlice(place, slice.data(), {1, 8, 80});
        expected->getBytes(changed.data(), {1, 8}, {{}, toSize});
        to->getBytes(found.data(), {1, 8}, {{}, toSize});
        EXPECT_EQ(found, changed);
    }
}

/// Of the classic API alone, where encoders go on in the record of the one before.
class ClassicBlits : public Blits {};

/// Surfaces have macroblocks of four times as many header bytes.
TEST_P(ClassicBlits, InvalidateAllHeadersOfALevel) {
    // 100 texels need four tiles of 32 each way, as 3 * 32 = 96 is too few. With 32 header bytes
    // per tile the level has 4 * 4 * 32 = 512 bytes, and the length is asserted first so that the
    // test covers the whole level.
    constexpr std::uint64_t side = 100, tile = 32;
    const auto surface = Panesh::make({.planes = {{.width = side,
                                                   .height = side,
                                                   .addressFormat = PaneshAddressFormatInterchange,
                                                   .compressionType = 2,
                                                   .compressedTileWidth = tile,
                                                   .compressedTileHeight = tile,
                                                   .bytesPerTile = tile * tile}}});
    ASSERT_TRUE(surface);
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = TLQPixelFormatR8;
    descriptor->width = descriptor->height = side;
    const auto texture = device->newTextureWithDescriptor(descriptor.get(), surface.get(), 0);
    ASSERT_TRUE(texture);
    const auto& impl = *platform::cast<ZarnFenworFamilyTexture>(texture)->impl();
    ASSERT_TRUE(impl.isLargeMacroblock());
    const auto range = metadataRange(impl, {});
    auto* const headers = platform::gpu::arena().cpu(range.start, range.length);
    ASSERT_TRUE(headers);
    ASSERT_EQ(range.length, 4 * 4 * 32u);
    // Fills the headers with a value other than zero through the CPU's view of the memory.
    // Invalidating has to leave zeros in all 512 bytes; headers skipped at the right or lower edge
    // would still show 0x7F.
    std::memset(headers, 0x7F, range.length);
    BlitEncoders::run([&](auto& encoder) { encoder.invalidateCompressedTexture(texture.get()); });
    EXPECT_EQ(Bytes(headers, headers + range.length), Bytes(range.length));
}

/// Records of other encoders may run in any order that their resources allow.
TEST_P(ClassicBlits, ResolveSamplesThatHaveBeenTaken) {
    constexpr std::uint64_t ofItsOwn = 1 << 17;  // smaller buffers share their resource
    const auto memory = device->newBufferWithLength(ofItsOwn, 0);
    const auto filled = device->newBufferWithLength(ofItsOwn, 0);
    const auto image = platform::make<TLQTextureDescriptor>();
    image->textureType = TLQTextureType2DMultisample;
    image->pixelFormat = TLQPixelFormatRGBA8;
    image->sampleCount = 4;
    const auto texture = device->newTextureWithDescriptor(image.get());
    for (int i = 0; i < 20; ++i) {
        // Cleared in each round, because the memory is used again: times left from the round
        // before would otherwise pass the checks.
        std::memset(memory->contents(), 0, 16);
        const auto descriptor = platform::make<TLQCounterSampleBufferDescriptor>();
        descriptor->counterSet = device->counterSets().front();
        descriptor->sampleCount = 2;
        const auto samples = device->newCounterSampleBufferWithDescriptor(descriptor.get());
        ASSERT_TRUE(samples);
        const auto commands = queue->commandBuffer();
        const auto pass = platform::make<TLQBlitPassDescriptor>();
        // The first encoder writes its start time to sample 0 and its end time to sample 1. It
        // shares no buffer with the encoder that resolves them, so the sample buffer is the sole
        // thing that can tell the driver to keep the two in order.
        pass->sampleBufferAttachments[0] = {samples, 0, 1};
        const auto sampled = commands->blitCommandEncoderWithDescriptor(pass.get());
        // The rounds take turns between an encoder with one plain fill and one whose work changes
        // its path midway. The sample at the start has to be taken before the first work and the
        // one at the end after the last, even if these end up in different records.
        if (i % 2) {
            sampled->fillBuffer(filled.get(), {0, 64}, 1);
        } else {  // what comes first does nothing, what follows goes another way
            sampled->copyFromBuffer(filled.get(), 0, filled.get(), 0, 64);
            sampled->fillTexture(texture.get(), 0, 0, {{}, {1, 1, 1}}, "texel", 4);
        }
        sampled->endEncoding();
        const auto encoder = commands->blitCommandEncoder();
        encoder->resolveCounters(samples.get(), {0, 2}, memory.get(), 0);
        encoder->endEncoding();
        commands->commit();
        commands->waitUntilCompleted();
        ASSERT_FALSE(commands->error()) << commands->error()->description;
        const auto* const times = static_cast<const std::uint64_t*>(memory->contents());
        // Zero would mean that resolving ran before the sample was written. The second check
        // allows equal times, since short work may begin and end within one tick.
        EXPECT_NE(times[0], 0u) << i;
        EXPECT_LE(times[0], times[1]) << i;
    }
}

TEST_F(BlitEncoders, SamplesAreTakenWithoutAnyWork) {
    const auto descriptor = platform::make<TLQCounterSampleBufferDescriptor>();
    descriptor->counterSet = device->counterSets().front();
    descriptor->sampleCount = 4;
    const auto samples = device->newCounterSampleBufferWithDescriptor(descriptor.get());
    const auto memory = device->newBufferWithLength(64, 0);
    const auto commands = queue->commandBuffer();
    // Neither the blit encoder nor the compute encoder gets a command, yet both have to write
    // their two samples: indices 0 and 1 from the first, 2 and 3 from the second. The third
    // encoder then resolves the four times, 32 bytes in all.
    const auto blits = platform::make<TLQBlitPassDescriptor>();
    blits->sampleBufferAttachments[0] = {samples, 0, 1};
    commands->blitCommandEncoderWithDescriptor(blits.get())->endEncoding();
    const auto dispatches = platform::make<TLQComputePassDescriptor>();
    dispatches->sampleBufferAttachments[0] = {samples, 2, 3};
    commands->computeCommandEncoderWithDescriptor(dispatches.get())->endEncoding();
    const auto encoder = commands->blitCommandEncoder();
    encoder->resolveCounters(samples.get(), {0, 4}, memory.get(), 0);
    encoder->endEncoding();
    commands->commit();
    commands->waitUntilCompleted();
    const auto* const times = static_cast<const std::uint64_t*>(memory->contents());
    for (int i = 0; i < 4; ++i) EXPECT_NE(times[i], 0u) << i;
}

/// Blits that draw have a record of their own, which is complete when the next encoder joins.
TEST_F(BlitEncoders, SamplesAreTakenBehindDrawnMipmaps) {
    const auto descriptor = platform::make<TLQCounterSampleBufferDescriptor>();
    descriptor->counterSet = device->counterSets().front();
    descriptor->sampleCount = 1;
    const auto samples = device->newCounterSampleBufferWithDescriptor(descriptor.get());
    const auto image = platform::make<TLQTextureDescriptor>();
    image->width = image->height = 64;
    image->pixelFormat = TLQPixelFormatRGBA8;
    image->mipmapLevelCount = 3;
    // Being a render target lets the mipmaps be drawn rather than made by other means, which is
    // the case this test is about.
    image->usage = TLQTextureUsageShaderRead | TLQTextureUsageRenderTarget;
    const auto texture = device->newTextureWithDescriptor(image.get());
    const auto commands = queue->commandBuffer();
    const auto mipmaps = commands->blitCommandEncoder();
    mipmaps->generateMipmapsForTexture(texture.get());
    mipmaps->endEncoding();
    const auto pass = platform::make<TLQBlitPassDescriptor>();
    // Takes no sample at the start and index 0 at the end. The encoder is otherwise empty, so the
    // sample has to follow the finished drawing record instead of being written into it.
    pass->sampleBufferAttachments[0] = {samples, TLQCounterDontSample, 0};
    commands->blitCommandEncoderWithDescriptor(pass.get())->endEncoding();
    commands->commit();
    commands->waitUntilCompleted();
    const auto data = samples->resolveCounterRange({0, 1});
    ASSERT_TRUE(data);
    EXPECT_NE(platform::gpu::read<std::uint64_t>(data->bytes()), 0u);
}

TEST_F(BlitEncoders, HeapsOfCountersAreResolvedBehindTheirTimestamps) {
    const auto memory = device->newBufferWithLength(64, 0);
    auto& time = *static_cast<std::uint64_t*>(memory->contents());
    const auto allocator = device->newCommandAllocator();
    const auto done = device->newSharedEvent();
    // A new heap in each round means that a timestamp from an earlier round cannot hide a resolve
    // that ran too soon. Writing and resolving stand in one command buffer without a barrier
    // between them, and the driver has to keep them in order.
    for (std::uint64_t i = 1; i <= 20; ++i) {
        TLQCounterHeapDescriptor descriptor;
        descriptor.type = TLQ4CounterHeapTypeTimestamp;
        descriptor.entryCount = 1;
        const auto heap = device->newCounterHeapWithDescriptor(&descriptor);
        ASSERT_TRUE(heap);
        time = 0;
        const auto commands = device->newCommandBuffer();
        commands->beginCommandBufferWithAllocator(allocator.get());
        commands->writeTimestampIntoHeap(heap.get(), 0);
        commands->resolveCounterHeap(heap.get(), {0, 1}, memory.get(), 0, nullptr, nullptr);
        commands->endCommandBuffer();
        GantrelTellan4CommandBuffer* const buffers[] = {commands.get()};
        queueNext->commit(buffers, 1);
        queueNext->signalEvent(done.get(), i);
        // The event counts up with the rounds, so waiting for i cannot be satisfied by an earlier
        // signal. The wait also has to come before the round ends, because the heap and the
        // command buffer go out of scope there and the next round sets the time to zero.
        ASSERT_TRUE(done->waitUntilSignaledValue(i, 60000));
        EXPECT_NE(time, 0u) << i;
    }
}

// For operations that the encoder may refuse. A refusal does not come back from the encoding call;
// it becomes the error of the command buffer, so each attempt gets a buffer of its own and one
// failure cannot colour the next.
class RefusedBlits : public BlitEncoders {
protected:
    // Encodes into a fresh command buffer, waits for it, and tells whether it ended without an
    // error. The encoder must be ended before the commit, and the error is read after completion,
    // when it is final.
    template <class Encode>
    bool works(Encode&& encode) {
        const auto buffer = queue->commandBuffer();
        const auto encoder = buffer->blitCommandEncoder();
        encode(*encoder);
        encoder->endEncoding();
        buffer->commit();
        buffer->waitUntilCompleted();
        return !buffer->error();
    }
    // A square texture with the given format and resource options. The options reach the
    // descriptor unchanged, which is how the memoryless texture below is made.
    Ref<GantrelTellanTexture> texture(std::uint64_t pixelFormat, std::uint64_t side,
                                      std::uint64_t options = 0) {
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->pixelFormat = pixelFormat;
        descriptor->width = descriptor->height = side;
        descriptor->usage = TLQTextureUsageRenderTarget;
        descriptor->resourceOptions = options;
        return device->newTextureWithDescriptor(descriptor.get());
    }
};

/// What cannot be done is told.
TEST_F(RefusedBlits, FailTheirCommandBuffer) {
    const auto large = texture(70, 64), small = texture(70, 16);
    const auto unseen = texture(70, 16, TLQResourceOptionsStorageModeMemoryless);
    const auto surface = Panesh::make({.planes = {{16, 16, 64}, {8, 8, 64}}});
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = TLQPixelFormatYCBCR8_420_2PLANE;
    descriptor->width = descriptor->height = 16;
    const auto video = device->newTextureWithDescriptor(descriptor.get(), surface.get(), 0);
    // Elements have 4 bits, so rows of 5 columns end in the middle of their third byte while rows
    // of 6 fill it. The refused and the empty tensor copies below rest on this difference.
    const auto tensor = [&](std::uint64_t columns) {
        const auto descriptor = platform::make<TLQTensorDescriptor>();
        descriptor->dimensions = {columns, 4};
        descriptor->dataType = TLQDataTypeUInt4;
        return device->newTensorWithDescriptor(descriptor.get());
    };
    const auto odd = tensor(5), even = tensor(6);
    ASSERT_TRUE(large && small && unseen && video && odd && even);
    // Builds an encoding function for later. The slices are parameters and have to be copied into
    // it, since they are gone when it runs; the tensors are referred to, as they live until the
    // end of the test.
    const auto copyTensor = [&](auto& from, TLQTensorSlice taken, auto& to, TLQTensorSlice place) {
        return [&, taken, place](auto& encoder) {
            encoder.copyFromTensor(from.get(), taken, to.get(), place);
        };
    };
    const TLQRegion all{{}, {16, 16, 1}};
    // The first tensor slice starts at column 4 and is 4 wide, so it would end at 8 in rows of 6.
    // The second takes 5 columns, two and a half bytes, into rows of 6: the destination's sixth
    // element shares the last byte and would be overwritten. A row of 5 in the destination would
    // have made this allowed.
    const std::pair<const char*, std::function<void(GantrelTellanBlitCommandEncoder&)>> cases[] = {
        {"textures without a common level",
         [&](auto& encoder) { encoder.copyFromTexture(large.get(), small.get()); }},
        {"a texture without memory",
         [&](auto& encoder) { encoder.copyFromTexture(unseen.get(), small.get()); }},
        {"planes of video",
         [&](auto& encoder) { encoder.copyFromTexture(video.get(), video.get()); }},
        {"no texel", [&](auto& encoder) { encoder.fillTexture(small.get(), 0, 0, all, "", 0); }},
        {"a slice that leaves its tensor",
         copyTensor(even, {{4, 0}, {4, 1}}, even, {{0, 1}, {4, 1}})},
        {"a slice that ends inside a byte",
         copyTensor(odd, {{0, 0}, {5, 1}}, even, {{0, 0}, {5, 1}})},
    };
    for (const auto& [name, encode] : cases) EXPECT_FALSE(works(encode)) << name;
    // There is nothing to do for these.
    descriptor->pixelFormat = TLQPixelFormatBC1_RGBA_UNORM;
    // Five levels are the full chain of the 16 texels still set in the descriptor: 16, 8, 4, 2, 1.
    descriptor->mipmapLevelCount = 5;
    const auto levels = device->newTextureWithDescriptor(descriptor.get());
    const auto told = reports.reports().size();
    EXPECT_TRUE(works([&](auto& encoder) { encoder.generateMipmapsForTexture(levels.get()); }));
    // Not being able to make mipmaps of blocks is no error of the command buffer, but it is
    // reported once. The count is compared with that from just before the call, because the cases
    // above may have left reports of their own.
    EXPECT_EQ(reports.reports().size(), told + 1) << "levels that stay as they are";
    // Calls without effect must leave the command buffer without error. The tensor slices do not
    // even agree in size here: as soon as one side has an extent of zero there are no elements to
    // move, and no further check may fail the copy.
    EXPECT_TRUE(works([&](auto& encoder) {
        encoder.generateMipmapsForTexture(video.get());
        encoder.optimizeContentsForCPUAccess(unseen.get());
        encoder.optimizeContentsForGPUAccess(video.get(), 0, 0);
        encoder.copyFromTensor(odd.get(), {}, even.get(), {});
        encoder.copyFromTensor(odd.get(), {{}, {0, 4}}, even.get(), {{}, {6, 4}});
        encoder.copyFromTensor(even.get(), {{}, {6, 4}}, odd.get(), {{}, {5, 0}});
    }));
}

/// In tiles, the GPU finds texels through a format with their channels, and some have none.
TEST_F(RefusedBlits, WouldFindOtherTexels) {
    constexpr std::uint64_t side = 16;
    constexpr TLQRegion all{{}, {side, 40, 1}};
    // Whether the copy can be done depends on the stored format and not on the one shown: 503
    // works as itself and as 13, while 507 fails as itself and as 20. So a view of another format
    // does not make such a texture readable for the GPU in tiles.
    const struct {
        std::uint16_t stored, shown;
        std::uint8_t texelBytes;
        bool isKnown;
    } cases[] = {{250, 250, 2, true},  {503, 503, 1, true},  {503, 13, 1, true},
                 {504, 504, 4, false}, {507, 507, 2, false}, {507, 20, 2, false},
                 {550, 550, 4, false}};
    for (const auto& [stored, shown, texelBytes, isKnown] : cases) {
        SCOPED_TRACE(testing::Message() << stored << " shown as " << shown);
        // Describes a plane in tiles of 16 by 16 texels. The bytes of a tile follow from those of
        // a texel, 256 * 4 = 1024 for four bytes. The height of 40 is no multiple of 16, so the
        // last row of tiles is filled in part.
        const auto plane = [&](std::uint64_t bytes) {
            return PaneshPlane{.width = all.size.width,
                               .height = all.size.height,
                               .addressFormat = PaneshAddressFormatInterchange,
                               .compressedTileWidth = side,
                               .compressedTileHeight = side,
                               .bytesPerTile = side * side * bytes};
        };
        const auto surface = Panesh::make({.planes = {plane(texelBytes), plane(1)}});
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->pixelFormat = stored;
        descriptor->width = all.size.width;
        descriptor->height = all.size.height;
        const auto texture = device->newTextureWithDescriptor(descriptor.get(), surface.get(), 0);
        ASSERT_TRUE(texture);
        const auto view = texture->newTextureViewWithPixelFormat(shown);
        ASSERT_TRUE(view);
        const auto row = all.size.width * texelBytes, bytes = all.size.height * row;
        const auto written = contentOf(counting(bytes));
        // The texels are written by the CPU through the view, so that they are in place for the
        // GPU to find whether or not its own copy is possible.
        view->replaceRegion(all, 0, 0, written.data(), row, 0);
        const auto memory = device->newBufferWithLength(bytes, 0);
        EXPECT_EQ(works([&](auto& encoder) {
                      encoder.copyFromTexture(view.get(), 0, 0, {}, all.size, memory.get(), 0, row,
                                              bytes, 0);
                  }),
                  isKnown);
        // A refused copy has to fail in both respects: the command buffer tells an error, and the
        // buffer does not hold the texels. For the known formats both have to succeed, and the
        // bytes must match exactly.
        EXPECT_EQ(contentOf(memory) == written, isKnown);
    }
}

/// Threads write side by side, and nobody knows which comes last.
TEST_F(RefusedBlits, OverwriteThemselves) {
    constexpr std::uint64_t side = 4, row = 4 * side, image = row * side;
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->textureType = TLQTextureType3D;
    descriptor->pixelFormat = TLQPixelFormatRGBA8;
    descriptor->width = descriptor->height = descriptor->depth = side;
    const auto volume = device->newTextureWithDescriptor(descriptor.get());
    const auto memory = device->newBufferWithLength(side * image, 0);
    const TLQSize size{side, side, side};
    struct {
        std::uint64_t bytesPerRow, bytesPerImage;
        // Rows have 16 bytes and images 64. With 0 or 63 bytes between images, one image runs into
        // the next. Rows 64 apart with images 16 apart interleave: row y of image z starts at 64 *
        // y + 16 * z, which fills the 256 bytes without overlap. With 12 between images, rows of
        // 16 bytes overlap by 4.
        bool works;
    } const images[] = {{row, image, true},
                        {row, 0, false},
                        {row, image - 1, false},
                        {side * row, row, true},  // row by row of all of them
                        {side * row, row - 4, false}};
    for (const auto& rows : images) {
        SCOPED_TRACE(rows.bytesPerImage);
        EXPECT_EQ(works([&](auto& encoder) {
                      encoder.copyFromTexture(volume.get(), 0, 0, {}, size, memory.get(), 0,
                                              rows.bytesPerRow, rows.bytesPerImage);
                  }),
                  rows.works);
        // The same layouts are fine when the buffer is read, as several threads may read a byte
        // that just one may write. So the check for overlap must depend on the direction of the
        // copy.
        EXPECT_TRUE(works([&](auto& encoder) {
            encoder.copyFromBuffer(memory.get(), 0, rows.bytesPerRow, rows.bytesPerImage, size,
                                   volume.get(), 0, 0, {});
        }));
    }

    const auto draws = platform::make<TLQIndirectCommandBufferDescriptor>();
    draws->commandTypes = TLQIndirectCommandTypeDraw;
    const auto commands = device->newIndirectCommandBufferWithDescriptor(draws.get(), 8, 0);
    // Commands 0 to 3 are copied inside a buffer of 8. Destinations 1 and 3 overlap the source, at
    // least in command 3, and are refused. Destination 4 begins right behind the source and ends
    // with the buffer, so it works.
    for (const std::uint64_t destination : {1, 3, 4}) {
        EXPECT_EQ(works([&](auto& encoder) {
                      encoder.copyIndirectCommandBuffer(commands.get(), {0, 4}, commands.get(),
                                                        destination);
                  }),
                  destination == 4)
            << destination;
    }
}

/// Only drawn mipmaps read levels that are not the first of their view.
TEST(BlitSamplers, FilterAndCompareNothing) {
    // Builds the expected state from raw filter and mode words through samplerStateFields, with
    // the upper level clamp at the largest float. So the test fixes which words the two built-in
    // samplers stand for, without repeating how the fields are packed.
    const auto stateOf = [](std::uint16_t filters, std::uint32_t modes) {
        SamplerDescriptor sampler;
        sampler.filters = SamplerFilterWord::fromRaw(filters);
        sampler.modes = SamplerModeWord::fromRaw(modes);
        sampler.lodMaxClamp = std::numeric_limits<float>::max();
        return samplerStateFields(sampler).raw();
    };
    EXPECT_EQ(blitSampler(true).state, stateOf(0x180, 0x50001));
    EXPECT_EQ(mipmapSampler().state, stateOf(0x1E0, 0x54001));
}

/// Without memory for all texels, few of them go through it at a time.
TEST_P(Blits, FormatsChangeInLittleMemory) {
    // The texels take 1000 * 1100 * 4 = 4400000 bytes. Both formats have four bytes per texel, so
    // the copy must carry the bits over unchanged and not convert the colours to floats.
    constexpr std::uint64_t width = 1000, height = 1100, row = 4 * width;
    const auto texture = [&](std::uint64_t format) {
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->pixelFormat = format;
        descriptor->width = width;
        descriptor->height = height;
        return device->newTextureWithDescriptor(descriptor.get());
    };
    const auto source = texture(TLQPixelFormatRGBA8), destination = texture(TLQPixelFormatR32F);
    const auto texels = contentOf(counting(height * row));
    const TLQRegion all{{}, {width, height, 1}};
    source->replaceRegion(all, 0, 0, texels.data(), row, 0);
    run([&](auto& encoder) {
        // Both objects have to exist before the copy and until after the check. The shortage
        // begins inside the lambda, when the encoder has already been made, so it hits the copy
        // itself.
        const TakenMemory most(1 << 20);
        const TLQReportCollector lacks;
        encoder.copyFromTexture(source.get(), destination.get());
        // Shows that memory did run short. Without this the test would also pass on the usual
        // path, where all texels go through at once.
        EXPECT_FALSE(lacks.reports().empty());
    });
    Bytes found(texels.size());
    destination->getBytes(found.data(), row, 0, all, 0, 0);
    EXPECT_EQ(found, texels);
}

/// Tools ask which launches came of the last operation. What only stores texels anew is none.
TEST_P(ClassicBlits, TellTheLaunchesOfTheLastOperation) {
    const auto data = counting(4096);
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = TLQPixelFormatRGBA8;
    descriptor->width = descriptor->height = 64;
    const auto texture = device->newTextureWithDescriptor(descriptor.get());
    run([&](auto& encoder) {
        // Asks for the range and puts it into words. Asking uses the range up: a second call
        // without an operation in between gives "none", so calls cannot be added or left out
        // without changing the results that follow.
        const auto told = [&] {
            std::uint32_t first = 0, last = 0;
            if (!encoder.commandBatchIdRangeMin(&first, &last)) return std::string("none");
            return std::to_string(first) + " to " + std::to_string(last);
        };
        EXPECT_EQ(told(), "none");
        encoder.fillBuffer(data.get(), {0, 64}, 1);
        encoder.fillBuffer(data.get(), {64, 64}, 2);
        // Launches are counted from 0 for the encoder. The two fills are 0 and 1, and the last one
        // alone is told.
        EXPECT_EQ(told(), "1 to 1");
        EXPECT_EQ(told(), "none");
        encoder.fillBuffer(data.get(), {0, 64}, 3);
        encoder.optimizeContentsForCPUAccess(texture.get());  // two launches
        // The fill is launch 2. Optimizing takes launches 3 and 4, but it only stores texels anew,
        // so it neither counts as an operation nor hides the fill before it. The next fill shows
        // that the numbers were used all the same, as it is launch 5.
        EXPECT_EQ(told(), "2 to 2");
        encoder.fillBuffer(data.get(), {0, 64}, 4);
        EXPECT_EQ(told(), "5 to 5");
        encoder.fillBuffer(data.get(), {0, 64}, 5);
        // Unlike the optimizing above, this counts as an operation. It has no launches, so it
        // replaces the range of the fill before it and "none" is told.
        encoder.optimizeIndirectCommandBuffer(nullptr, {});  // nothing to do
        EXPECT_EQ(told(), "none");
    });
}

/// Only the application knows that both encoders use the same pages.
TEST_P(ClassicBlits, WaitForTheQueue) {
    // A texel has four samples of four bytes, so a row has 16 * 32 = 512 bytes and the image
    // 16384. The comparison with a page full of nines needs the image to fill the page, so side
    // and page size have to fit together.
    constexpr std::uint64_t side = 32, row = 16 * side, size = platform::pageSize;
    const auto texture = platform::make<TLQTextureDescriptor>();
    texture->textureType = TLQTextureType2DMultisample;
    texture->pixelFormat = TLQPixelFormatRGBA8;
    texture->width = texture->height = side;
    texture->sampleCount = 4;
    const auto samples = device->newTextureWithDescriptor(texture.get());
    const std::uint8_t texel[] = {9, 9, 9, 9};
    const TLQSize all{side, side, 1};
    run([&](auto& encoder) {
        encoder.fillTexture(samples.get(), 0, 0, {{}, all}, texel, sizeof texel);
    });
    for (int i = 0; i < 20; ++i) {
        const auto data = counting(size), copy = counting(size), laterCopy = counting(size);
        TLQBufferDescriptor descriptor;
        descriptor.length = size;
        // This buffer is laid over the GPU addresses of data. To the driver it is another
        // resource, so tracking by resource finds nothing in common between the write to one and
        // the read from the other.
        descriptor.addressRanges = platform::make<TLQAddressRanges>(
            std::vector<TLQ4BufferRange>{{data->gpuAddress(), size}});
        const auto samePages = device->newBufferWithDescriptor(&descriptor);
        const auto buffer = queue->commandBuffer();
        auto encoder = buffer->blitCommandEncoder();
        // The rounds take turns between a plain fill and a copy of samples, which write the same
        // nines by different routes. The barrier has to wait for either, whether the write shares
        // a record with the encoder behind it or not.
        if (i % 2) {
            encoder->fillBuffer(data.get(), {0, size}, 9);
        } else {  // in a record of its own
            encoder->copyFromTexture(samples.get(), 0, 0, {}, all, data.get(), 0, row, size);
        }
        encoder->endEncoding();
        encoder = buffer->blitCommandEncoder();
        // The one thing that orders the write to data before the copy from samePages. Without it
        // the copy could read what counting put there.
        encoder->barrierAfterQueueStages(TLQ4StagesBlit, TLQ4StagesBlit);
        encoder->copyFromBuffer(samePages.get(), 0, copy.get(), 0, size);
        encoder->endEncoding();
        buffer->commit();
        // A copy in later work, without a barrier of its own, has to find the nines too. The
        // command buffer before it is committed without a wait, and its result is read after run
        // has returned, so run must not finish ahead of it.
        run([&](auto& later) {
            later.copyFromBuffer(samePages.get(), 0, laterCopy.get(), 0, size);
        });
        ASSERT_EQ(contentOf(copy), Bytes(size, 9)) << i;
        ASSERT_EQ(contentOf(laterCopy), Bytes(size, 9)) << i;
    }
}

struct BlitKernels : BlitEncoders {
    // The way is fixed here rather than taken as a parameter, so the tests of this fixture run
    // once, with kernels.
    BlitKernels() : BlitEncoders(Way::kernels) {}
};

/// Several samples take hardware commands, whatever the host prefers.
TEST_F(BlitKernels, GoOnBehindMultisampledTextures) {
    auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->textureType = TLQTextureType2DMultisample;
    descriptor->pixelFormat = TLQPixelFormatRGBA8;
    descriptor->width = descriptor->height = 16;
    descriptor->sampleCount = 4;
    descriptor->resourceOptions = TLQResourceOptionsStorageModePrivate;
    const auto texture = device->newTextureWithDescriptor(descriptor.get());
    ASSERT_TRUE(texture);
    const auto from = counting(100);
    const auto between = device->newBufferWithLength(100, 0),
               to = device->newBufferWithLength(100, 0);
    // The fill in the middle leaves the kernels for hardware commands, and the last copy has to
    // come back from that. It reads what the first copy wrote, so the right bytes arrive only if
    // the order holds across both changes. The filled texture is not looked at.
    run([&](auto& encoder) {
        const std::uint32_t color = 0;
        encoder.copyFromBuffer(from.get(), 0, between.get(), 0, 100);
        encoder.fillTexture(texture.get(), 0, 0, {{}, {16, 16, 1}}, &color, 4);
        encoder.copyFromBuffer(between.get(), 0, to.get(), 0, 100);
    });
    EXPECT_EQ(contentOf(to), contentOf(from));
}

/// Its texels are as large as others, but programs have to know what is in them.
TEST(CompressedBlits, NameTheFormatOfPackedDepth) {
    ::setenv("ZARN_SUPPORT_D24_S8", "1", true);
    // The device is made here, after the variable has been set, so that it comes up with the
    // packed format supported.
    const auto device = newDevice();
    std::set<std::uint64_t> formats;
    // Listens to compile requests without answering them: the empty result lets the usual
    // compilation go on. It has to be in place before anything is encoded, since a request made
    // earlier would be missed.
    const platform::CompilerHook hook([&](const platform::CompileRequest& request) {
        if (request.kind == _CorvicStreamToken::blitCompute) {
            // The state word of the blit program stands last but one among the words of the
            // request. A change to the layout of these words has to be followed here.
            const auto state = BlitComputeWord::fromRaw(request.words[request.words.size() - 2]);
            formats.insert(state.get<BlitComputeWord::Format>());
        }
        return std::optional<TLQBinaryRequestReply>();
    });
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = TLQPixelFormatDepth24Stencil8;
    descriptor->width = descriptor->height = 64;
    const auto from = device->newTextureWithDescriptor(descriptor.get()),
               to = device->newTextureWithDescriptor(descriptor.get());
    ASSERT_TRUE(to);
    const auto buffer = device->newCommandQueue()->commandBuffer();
    const auto encoder = buffer->blitCommandEncoder();
    encoder->copyFromTexture(from.get(), 0, 0, {}, {20, 20, 1}, to.get(), 0, 0, {5, 5, 0});
    encoder->endEncoding();
    // The command buffer is not committed, as programs are asked for during encoding. A set is
    // compared, so it does not matter how often or in which order the formats were requested.
    EXPECT_EQ(formats, (std::set<std::uint64_t>{1, 24}));
}

/// Programs with many registers leave room for few threads.
class NarrowBlits : platform::CompilerHook, public Blits {
protected:
    // The hook is the first base class, so it is set up before Blits and taken down after it.
    // Programs requested while the fixture comes up or goes down are therefore answered as well.
    // Swapping the bases would change that.
    NarrowBlits() : CompilerHook(answer) {}

private:
    // Static, because it is handed to the hook's constructor before the rest of the object exists.
    // For the two kinds of blit programs it replies with the driver's own image, built for 384
    // threads at most; for other kinds it returns nothing and leaves them to the usual path.
    static std::optional<TLQBinaryRequestReply> answer(const platform::CompileRequest& request) {
        constexpr std::uint32_t mostThreads = 384;
        if (request.kind != _CorvicStreamToken::uberBlit &&
            request.kind != _CorvicStreamToken::blitCompute) {
            return std::nullopt;
        }
        TLQBinaryRequestReply reply;
        reply.image = platform::driverProgramImage(request.kind, request.words, mostThreads);
        return reply;
    }
};

// With fewer threads than a blit might otherwise use, work has to be divided differently, and no
// texel may be left out. The data passes through a buffer copy, a texture copy and a rewriting in
// place before it is read back, so a wrong division in one of these steps shows at the end.
TEST_P(NarrowBlits, CopyAllTexels) {
    constexpr std::uint64_t side = 64;
    constexpr TLQSize all{side, side, 1};
    const struct {
        const char* name;
        std::uint64_t pixelFormat, texelBytes, footprint;
    } cases[] = {{"squares of 16 texels", 70, 4, 0}, {"squares of 32 texels", 10, 1, 1}};
    for (const auto& [name, pixelFormat, texelBytes, footprint] : cases) {
        SCOPED_TRACE(name);
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->pixelFormat = pixelFormat;
        descriptor->width = descriptor->height = side;
        descriptor->compressionFootprint = footprint;
        const auto first = device->newTextureWithDescriptor(descriptor.get());
        const auto second = device->newTextureWithDescriptor(descriptor.get());
        const auto row = texelBytes * side;
        const auto from = counting(row * side), to = device->newBufferWithLength(row * side, 0);
        // In the case with a footprint the texels are all 7, so the comparison shows texels that
        // were left out, but not ones that changed places.
        if (footprint) std::memset(from->contents(), 7, row * side);
        run([&](auto& encoder) {
            encoder.copyFromBuffer(from.get(), 0, row, 0, all, first.get(), 0, 0, {});
            encoder.copyFromTexture(first.get(), 0, 0, {}, all, second.get(), 0, 0, {});
            encoder.optimizeContentsForCPUAccess(second.get());
            encoder.copyFromTexture(second.get(), 0, 0, {}, all, to.get(), 0, row, 0);
        });
        EXPECT_EQ(contentOf(to), contentOf(from));
    }
}

/// Of images with one for alpha.
TEST_P(Blits, SecondPlanesHaveRowsOfTheirOwn) {
    constexpr std::uint64_t side = 16;
    auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = TLQPixelFormatXRRGB10_PLANE_A8_PLANE;
    descriptor->width = descriptor->height = side;
    const auto surface = [] {
        // Rows of the first plane are 64 bytes apart and full. Those of the second are 32 apart
        // and use 16, so taking the distance of one plane for the other reads the wrong rows.
        return Panesh::make({.planes = {{side, side, 4 * side}, {side, side, 2 * side}}});
    };
    const auto from = surface(), to = surface();
    const auto source = device->newTextureWithDescriptor(descriptor.get(), from.get(), 0);
    const auto destination = device->newTextureWithDescriptor(descriptor.get(), to.get(), 0);
    ASSERT_TRUE(source && destination);
    // The part of a row that holds texels, without the padding up to the next: 64 bytes in plane 0
    // and 16 in plane 1. Filling and comparing both go through it, so padding is neither set nor
    // checked.
    const auto rowOf = [](const Ref<Panesh>& surface, std::uint64_t plane, std::uint64_t row) {
        auto* const start = PaneshGetBaseAddressOfPlane(surface.get(), plane);
        const auto pitch = PaneshGetBytesPerRowOfPlane(surface.get(), plane);
        return std::span(static_cast<std::uint8_t*>(start) + row * pitch, plane ? side : 4 * side);
    };
    for (const std::uint64_t plane : {0, 1}) {
        for (std::uint64_t y = 0; y < side; ++y) {
            // Each row gets a value of its own, 1 to 16 in plane 0 and 17 to 32 in plane 1. None
            // is zero, so rows that were not copied, exchanged, or taken from the other plane can
            // be told apart.
            std::ranges::fill(rowOf(from, plane, y), std::uint8_t(1 + y + plane * side));
        }
    }
    // A single copy call has to move both planes, since the texture's format has the alpha plane
    // in it.
    run([&](auto& encoder) {
        encoder.copyFromTexture(source.get(), 0, 0, {}, {side, side, 1}, destination.get(), 0, 0,
                                {});
    });
    for (const std::uint64_t plane : {0, 1}) {
        for (std::uint64_t y = 0; y < side; ++y) {
            EXPECT_TRUE(std::ranges::equal(rowOf(to, plane, y), rowOf(from, plane, y)))
                << plane << ' ' << y;
        }
    }
}

/// The colours beside it have no texels that buffers could take.
TEST_P(Blits, BuffersTakeTheFirstPlaneOfVideo) {
    constexpr std::uint64_t side = 16, pitch = 64;
    const auto surface =
        Panesh::make({.planes = {{side, side, pitch}, {side / 2, side / 2, pitch}}});
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = TLQPixelFormatYCBCR8_420_2PLANE;
    descriptor->width = descriptor->height = side;
    const auto video = device->newTextureWithDescriptor(descriptor.get(), surface.get(), 0);
    ASSERT_TRUE(video);
    auto* const luma = static_cast<std::uint8_t*>(PaneshGetBaseAddressOfPlane(surface.get(), 0));
    // Counts through the padding as well, wrapping after 255, so a copy that mistakes the row
    // distance brings other bytes. Rows are 64 apart while 16 of these bytes are texels, and just
    // those are compared below.
    std::iota(luma, luma + side * pitch, std::uint8_t(1));
    const auto rows = device->newBufferWithLength(side * pitch, 0);
    run([&](auto& encoder) {
        encoder.copyFromTexture(video.get(), 0, 0, {}, {side, side, 1}, rows.get(), 0, pitch, 0);
    });
    for (std::uint64_t y = 0; y < side; ++y) {
        const auto* const row = static_cast<const std::uint8_t*>(rows->contents()) + y * pitch;
        EXPECT_TRUE(std::equal(row, row + side, luma + y * pitch)) << y;
    }
}

// Each suite is instantiated by itself. Tests written for Blits are not run again for the fixtures
// derived from it, so a new fixture with TEST_P needs a line here, or its tests do not run.
INSTANTIATE_TEST_SUITE_P(Encoders, Blits, allWays, nameOf);
INSTANTIATE_TEST_SUITE_P(Encoders, NarrowBlits, allWays, nameOf);
// These tests use calls or behaviour of the classic encoder, so they get the two ways that lead to
// it instead of the full list.
INSTANTIATE_TEST_SUITE_P(Encoders, ClassicBlits, testing::Values(Way::commands, Way::kernels),
                         nameOf);

using BlitThreads = BlitEncoders;

/// Only the application orders queues of version 4. These two write every other texel, and so meet
/// in each macroblock.
TEST_F(BlitThreads, KeepTexelsOfOtherQueues) {
    constexpr std::uint32_t side = 128;
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = TLQPixelFormatRGBA8;
    descriptor->width = descriptor->height = side;
    const auto texture = device->newTextureWithDescriptor(descriptor.get());
    // Makes sure that the level is compressed. In a plain texture the two queues would write
    // separate bytes, and the test would pass without meeting the case it is for.
    ASSERT_EQ(platform::cast<ZarnFenworFamilyTexture>(texture)->impl()->compressedLevelCount(), 1u);
    std::vector<std::uint32_t> texels(side * side), found(texels.size());
    // Counting from 1 gives each texel a different value that is not zero, so a texel lost to the
    // other queue is seen, and its place tells which half it came from.
    std::iota(texels.begin(), texels.end(), 1u);
    std::array<Ref<GantrelTellan4CommandBuffer>, 2> halves;
    for (std::uint32_t first = 0; first < halves.size(); ++first) {
        auto& commands = halves[first] = device->newCommandBuffer();
        commands->beginCommandBufferWithAllocator(device->newCommandAllocator().get());
        const auto encoder = commands->computeCommandEncoder();
        // Steps through the texels two at a time. As the side is even, i % side keeps the parity
        // of i: one half writes the even columns of each row, the other the odd ones, 8192 texels
        // each. So neighbours in a row come from different queues.
        for (auto i = first; i < texels.size(); i += 2) {
            encoder->fillTexture(texture.get(), 0, 0, {{i % side, i / side, 0}, {1, 1, 1}},
                                 &texels[i], sizeof texels[i]);
        }
        encoder->endEncoding();
        commands->endCommandBuffer();
    }
    std::vector<std::thread> threads;
    for (const auto& commands : halves) {
        // The reference leads to an element of halves, which stays in place until the threads are
        // joined, so it may be captured by reference. Each thread makes a queue of its own; with
        // one queue in common the two halves could run one after the other.
        threads.emplace_back([&] {
            EXPECT_TRUE(commitAndWait(*device, *device->newTLQ4CommandQueue(), *commands));
        });
    }
    // The threads return after their work is done, so joining them has to come before the texture
    // is read.
    for (auto& thread : threads) thread.join();
    texture->getBytes(found.data(), side * sizeof found[0], 0, {{}, {side, side, 1}}, 0, 0);
    EXPECT_EQ(found, texels);
}

}  // namespace
}  // namespace Zarn
