/*
 * Checks the draws that the driver itself adds to a pass: clears of visibility results, patches
 * for rasterization rate maps, and a triangle that depth has to wait for. A case writes into the
 * open record through a helper object, closes the record with execute(), and compares the draws
 * and states that are read back from the control stream. The helpers share the fixture's loader,
 * context and needs. Lists of slots or patches must be closed with end() before execute() reads
 * the stream.
 */
#include "driver/render/driver_draws.h"

#include <algorithm>
#include <bit>

#include "driver/programs/device_usc_state_loader.h"
#include "driver/render/open_record.h"
#include "driver/render/rasterization_rate_map.h"
#include "driver/render/render_state.h"
#include "tests/render/open_pass.h"
#include "tests/support/render_stream.h"

namespace Zarn {
namespace {

class DriverDraws : public OpenPass {
protected:
    /// Ends the record.
    RenderStream execute() {
        // The address is copied while the record is still open, because the stream is only read
        // back from it after endRecord().
        const auto address = body->tiling.controlStream;
        EXPECT_TRUE(endRecord());
        return RenderStream::at(address);
    }
    /// Of a clear.
    static std::vector<std::uint16_t> entries(const Words& draw) {
        // The first two words of the draw give the address of its list and the third the number of
        // 16-bit entries. The sixth word bounds the list in units of four bytes, less one: two
        // entries take 4 bytes, so a 0 there is enough.
        std::vector<std::uint16_t> entries(draw[2]);
        const auto address = streamAddress(draw[0], draw[1]);
        std::memcpy(entries.data(), platform::gpu::arena().cpu(address, 2 * draw[2]), 2 * draw[2]);
        EXPECT_LE(2 * draw[2], 4 * (draw[5] + 1));
        return entries;
    }

    // Must stand before the clear, which takes it in its initializer; members are initialized in
    // the order of their declaration.
    RecordNeeds needs;
    VisibilityClear clear{loader, context, needs};
};

TEST_F(DriverDraws, WithoutSlotsNothingIsCleared) {
    clear.begin(0);
    clear.end();
    EXPECT_TRUE(execute().draws.empty());
}

TEST_F(DriverDraws, ASlotIsClearedOnce) {
    clear.begin(0x1122334400);
    // Both calls return 0, as no new draw had to be started; the second finds the slot in the list
    // already.
    EXPECT_EQ(clear.addSlot(8), 0u);
    EXPECT_EQ(clear.addSlot(8), 0u);
    clear.end();
    const auto stream = execute();
    ASSERT_EQ(stream.draws.size(), 1u);
    const auto& draw = stream.draws[0];
    // The low byte is masked out because this word also carries part of the list's address, which
    // differs from run to run.
    EXPECT_EQ(draw[0] & ~0xFFu, 0x61F30300u);
    EXPECT_EQ((Words{draw.begin() + 2, draw.begin() + 5}), (Words{2, 1, 0}));
    // An entry is twice its slot, and a slot that is alone in its list is written twice: 8 becomes
    // {16, 16}.
    EXPECT_EQ(entries(draw), (std::vector<std::uint16_t>{16, 16}));

    const auto& program = *device->impl()->uscStateLoader->clearVisibilityVertex;
    const std::vector<Words> states = {
        {0x0200004A, 0x00200200, 0x17200000, 0x17200000, 0},
        {0x010000B5, 0x00040200, 0x07E00F00, 0x0E000000, 0x07E00F00, 0x0E000000, 0},
        {0x0C020000, program.outputSelects.raw() & 0x0F1C00FF, 0, program.outputSize.raw()},
        {0x00410000, 0, 0x00020080},
        {0x00200000, 0x00000480}};
    EXPECT_EQ(stream.states, states);

    // Pixels that were counted before the pass was split still count.
    beginRecord();
    // The same object goes on in a new record and remembers slot 8, so that only slot 9 is left to
    // clear, as {18, 18}.
    clear.begin(0x1122334400);
    EXPECT_EQ(clear.addSlot(8), 0u);
    EXPECT_EQ(clear.addSlot(9), 0u);
    clear.end();
    const auto next = execute().draws;
    ASSERT_EQ(next.size(), 1u);
    EXPECT_EQ(entries(next[0]), (std::vector<std::uint16_t>{18, 18}));
}

/// The same holds for what another context of the pass has counted before.
TEST_F(DriverDraws, ResultsAreClearedByTheFirstContextThatCounts) {
    const std::vector<std::uint32_t> slots[] = {{1, 2}, {4, 2, 3, 1}, {3}, {5}};
    VisibilitySlots cleared;
    // The slots cleared so far travel from context to context in one set. The second context still
    // clears 4 and 3, while its entries for 2 and 1 are overwritten with 8, the entry of slot 4,
    // so that the list keeps its length. The third has nothing left and gives no draw, hence three
    // draws for four contexts.
    for (const auto& own : slots) {
        VisibilityClear next(loader, context, needs);
        next.begin(0);
        for (const auto slot : own) EXPECT_EQ(next.addSlot(slot), 0u);
        next.goOnBehind(cleared);
        next.end();
    }
    const auto draws = execute().draws;
    ASSERT_EQ(draws.size(), 3u);
    EXPECT_EQ(entries(draws[0]), (std::vector<std::uint16_t>{2, 4}));
    EXPECT_EQ(entries(draws[1]), (std::vector<std::uint16_t>{8, 8, 6, 8}));
    EXPECT_EQ(entries(draws[2]), (std::vector<std::uint16_t>{10, 10}));
}

/// Some of its lists may have ended by then.
TEST_F(DriverDraws, ResultsAreKeptByAllListsOfALaterContext) {
    const auto fill = [&](const std::vector<std::uint32_t>& slots) {
        clear.begin(0);
        for (const auto slot : slots) EXPECT_EQ(clear.addSlot(slot), 0u);
    };
    fill({1});
    clear.end();
    fill({2, 3});
    clear.end();
    fill({4});
    VisibilitySlots cleared("110");  // 1 and 2
    // Comes after two lists have ended and while the third is open, and must still reach all
    // three. The list of slot 1 vanishes, in {2, 3} the entry of 2 is replaced by that of 3, and
    // {4} stays as it is.
    clear.goOnBehind(cleared);
    clear.end();
    const auto draws = execute().draws;
    ASSERT_EQ(draws.size(), 2u);
    EXPECT_EQ(entries(draws[0]), (std::vector<std::uint16_t>{6, 6}));
    EXPECT_EQ(entries(draws[1]), (std::vector<std::uint16_t>{8, 8}));
}

TEST_F(DriverDraws, ListsThatAreFullGoOnInAnotherDraw) {
    clear.begin(0);
    std::vector<std::uint16_t> expected(32768), cleared;
    std::uint32_t newDraws = 0;
    // The highest slot, 32767, gives the entry 65534, which still fits into 16 bits. A result
    // other than 0 tells that a further draw was started, so the stream holds one draw more than
    // there were such results.
    for (std::uint32_t slot = 0; slot < expected.size(); ++slot) {
        newDraws += clear.addSlot(slot) != 0;
        expected[slot] = std::uint16_t(2 * slot);
    }
    clear.end();
    const auto draws = execute().draws;
    EXPECT_GT(newDraws, 0u);
    EXPECT_EQ(draws.size(), newDraws + 1);
    for (const auto& draw : draws) {
        const auto part = entries(draw);
        cleared.insert(cleared.end(), part.begin(), part.end());
    }
    cleared.resize(expected.size());  // one that is alone in its list stands there twice
    EXPECT_EQ(cleared, expected);
}

TEST_F(DriverDraws, RateMapsCorrectWhatWasWritten) {
    TLQRasterizationRateMapDescriptor descriptor;
    descriptor.screenSize = {64, 64, 1};
    descriptor.layers.resize(1);
    descriptor.mutability = 1;
    const auto map = platform::cast<ZarnFenworFamilyRasterizationRateMap>(
        device->newRasterizationRateMapWithDescriptor(&descriptor));
    RateMapPatchDraw patches(loader, context, needs, map->getImpl());

    // Reserved before the first patch, to learn where the list will begin.
    const auto list = context.buffers.reserve(poolRateMapPatches, 1).gpu;
    patches.begin();
    for (std::uint32_t slot = 0; slot < 3; ++slot) {
        EXPECT_EQ(patches.makeRoom(), 0u);
        patches.add({RateMapPatch::scissor, 1, 0x1000, 1, 2, 3, 4, slot, {}});
    }
    std::uint32_t count = 3;
    // One successful makeRoom() has to cover 32 patches, since they are added without asking
    // again. The loop stops at the first result other than 0, and the stream must then hold a
    // single draw with as many points as patches were added.
    while (patches.makeRoom() == 0) {
        for (int i = 0; i < 32; ++i) patches.add({});
        count += 32;
    }
    patches.end();
    EXPECT_EQ(needs.barriers, 2u);
    // A patch takes 56 bytes, so this reads the second one. Its address 0x1000 fills two words,
    // low half first, and the last word is the slot, 1.
    EXPECT_EQ(wordsAt(list + 56, 9), (Words{0, 1, 0x1000, 0, 1, 2, 3, 4, 1}));
    const auto stream = execute();
    ASSERT_EQ(stream.draws.size(), 1u);
    EXPECT_EQ(stream.draws[0], (Words{0x61C40000, count, 1, 0}));
    // The first one tells of the program's outputs.
    EXPECT_EQ(stream.states.at(1), (Words{0x0200004A, 0x00200200, 0x17E00000, 0x17E00000, 0}));
}

/// The block stands first, and runs last.
TEST_F(DriverDraws, DepthWaitsForATriangle) {
    DepthStoreStall stall(loader, context, needs, framebuffer.geometry);
    stall.begin();
    // Stands for the draws of the application, between the two calls of the stall. It must come
    // out ahead of the triangle with three vertices, though the triangle's block was set up
    // earlier.
    constexpr PrimitiveDraw points{.word = DrawWord::direct(0), .vertexCount = 5};
    context.buffers.writeStream(poolRenderStream, points);
    stall.run();
    const auto stream = execute();
    ASSERT_EQ(stream.draws.size(), 2u);
    EXPECT_EQ(stream.draws[0], (Words{0x61C40000, 5, 0, 0}));
    EXPECT_EQ(stream.draws[1], (Words{0x61C40900, 3, 1, 0}));

    const auto& vertices = *device->impl()->uscStateLoader->passthroughVertex;
    const auto bits = [](float value) { return std::bit_cast<std::uint32_t>(value); };
    ASSERT_EQ(stream.states.size(), 7u);
    EXPECT_EQ(stream.states[2], (Words{0x0C020000, vertices.outputSelects.raw() & 0x0F1C00FF, 0,
                                       vertices.outputSize.raw()}));
    EXPECT_EQ(stream.states[3], (Words{0xC00, 0x80000001, 1, 0, bits(32), bits(32), bits(32),
                                       bits(-32), 0, bits(1)}));
    EXPECT_EQ(stream.states[4], (Words{0x00200000, 0x00000480}));
    EXPECT_EQ(stream.states[5], (Words{0x0200004A, 0x60000200, 0x07200000, 0x07200000, 0}));
    EXPECT_EQ(stream.states[6],
              (Words{0x010000B5, 0x200, 0x07200F00, 0x0E000000, 0x07200F00, 0x0E000000, 0}));
}

TEST_F(DriverDraws, HardwareCanReachAllThatTheyNeed) {
    const auto results = device->newBufferWithLength(64, 0);
    // The context has to be told of the buffer before the clear writes to it, as the case demands
    // that no access faults.
    context.useResourceCommon(*results, 1, 1);
    clear.begin(results->gpuAddress());
    EXPECT_EQ(clear.addSlot(1), 0u);
    clear.end();
    EXPECT_EQ(faults(), std::vector<std::string>{});
}

}  // namespace
}  // namespace Zarn
