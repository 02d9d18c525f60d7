/*
 * Pins down the exact bytes of state-load programs and of the tokens that launch them. An encoder
 * collects loads and tracks the register ends, takes the program's address, and is closed by
 * finish(), which pads it; its bytes are then read back at fixed offsets. One test copies a
 * finished encoder while filling in the addresses for a single use. The token tests derive launch
 * headers, vertex, viewport and primitive block words, partly from the same encoder's counts.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <vector>

#include "driver/programs/state_load_encoder.h"
#include "driver/programs/state_tokens.h"
#include "tests/programs/described_program.h"

namespace Zarn {
namespace {

using Encoder = ESLStateLoadEncoderGen1;

// ---- State-load programs

TEST(StateLoadEncoder, LoadsImagesIn64s) {
    Encoder encoder(ProgramVariantType::userCompute);
    constexpr std::uint64_t address = 0x1234567000;
    // One load covers at most 64 images, so 130 split into 64, 64 and 2. A full 64 is stored as
    // count 0, and the address advances by 64 * 24 = 1536 bytes per load.
    EXPECT_EQ(encoder.addImageStateDMA(10, 130, address), 3u);
    const struct {
        std::uint64_t first, count, offset;
    } expected[] = {{10, 0, 0}, {74, 0, 1536}, {138, 2, 3072}};
    for (std::size_t i = 0; i < 3; ++i) {
        const auto word = StateLoad::fromRaw(at<std::uint64_t>(encoder, 8 * i));
        EXPECT_EQ(word.get<StateLoad::Kind>(), StateLoad::images);
        EXPECT_EQ(word.get<StateLoad::FirstRegister>(), expected[i].first);
        EXPECT_EQ(word.get<StateLoad::Count>(), expected[i].count);
        EXPECT_EQ(word.get<StateLoad::Address>(), address + expected[i].offset);
    }
    EXPECT_EQ(encoder.imageRegisterEnd, 140);

    Encoder empty(ProgramVariantType::userCompute);
    // Loading no images writes no word, yet the register end still becomes the first register, 10.
    EXPECT_EQ(empty.addImageStateDMA(10, 0, address), 0u);
    EXPECT_EQ(empty.imageRegisterEnd, 10);
}

TEST(StateLoadEncoder, LoadsConstantsThroughARegister) {
    Encoder encoder(ProgramVariantType::userCompute);
    encoder.addEmulatedIndirectUniformDMA(0x45, 2, 0x2B, 0x4D48);
    // The two words differ by 0x100800, all in their lower halves; a 16-bit word follows them at
    // byte 16.
    EXPECT_EQ(at<std::uint64_t>(encoder, 0), 0x1312'9255'4B26'2905u);
    EXPECT_EQ(at<std::uint64_t>(encoder, 8), 0x1312'9255'4B36'3105u);
    EXPECT_EQ(at<std::uint16_t>(encoder, 16), 0x0138);
}

TEST(StateLoadEncoder, StartsTheProgram) {
    Encoder encoder(ProgramVariantType::userCompute);
    // Has to be chosen before anything is written: in this form the program load starts at byte 0,
    // while the tests below find it 4 bytes in.
    encoder.headerForm = Encoder::HeaderForm::programOnly;
    encoder.patchLdshdr(5, 0x12345678, 200, 33, false);
    encoder.finish();
    ASSERT_EQ(encoder.size(), 16u);
    // The address loses its low six bits, so 0x12345678 appears as 0x5640 and 0x1234. Twelve bytes
    // are written, and finish() fills up to 16 with zeros.
    const std::uint16_t expected[] = {0x0C0D, 0x5640, 0x1234, 0x028D, 0x0108, 0x0088, 0, 0};
    for (std::size_t i = 0; i < std::size(expected); ++i) {
        EXPECT_EQ(at<std::uint16_t>(encoder, 2 * i), expected[i]) << i;
    }
    // Patches the finished bytes in place: the halfwords at 6 and 8 change, and the address before
    // them is left alone.
    encoder.patchLdshdrTempSpillSize(128, 0);
    EXPECT_EQ(at<std::uint16_t>(encoder, 6), 0x008D);
    EXPECT_EQ(at<std::uint16_t>(encoder, 8), 0x0100);
}

TEST(StateLoadEncoder, FragmentProgramsHaveATailAndVertexProgramsTwoGranules) {
    Encoder fragment(ProgramVariantType::userFragment);
    fragment.tail = 0x2A5;
    fragment.patchLdshdr(0, 0, 0, 0, false);
    fragment.finish();
    EXPECT_EQ(at<std::uint32_t>(fragment, 0), 0x904Du);
    EXPECT_EQ(at<std::uint16_t>(fragment, 4 + 6), 0x018D);
    // The tail follows the 4-byte header and the 10 bytes that load the program, hence 14. It is
    // stored from bit 8 up, above a low byte of 0x58: 0x2A5 becomes 0x2A558.
    EXPECT_EQ(fragment.fragmentWordOffset(), 14u);
    EXPECT_EQ(at<std::uint32_t>(fragment, 14), 0x2A558u);
    EXPECT_EQ(fragment.size() % 8, 0u);

    Encoder vertex(ProgramVariantType::userVertex);
    vertex.patchLdshdr(0, 0, 0, 0, false);
    vertex.finish();
    EXPECT_EQ(at<std::uint16_t>(vertex, 4 + 6), 0x028D);
}

TEST(StateLoadEncoder, SaysHowMuchLocalMemoryAnImageTakes) {
    Encoder::SpecLM words;
    words.setComputeImageBlockData({.sampleWords = 3, .width = 8, .height = 8}, 0);
    EXPECT_EQ(words.shape.raw(), 26 << 10 | 0x14D);
    EXPECT_EQ(words.size.raw(), 4 << 8 | 2 << 4);
    // Reuses the same words, so the call must replace both fields rather than add to them. 257 is
    // just past 256, and the size field holds 2.
    words.setComputeImageBlockData({}, 257);
    EXPECT_EQ(words.shape.raw(), 36 << 10 | 0x14D);
    EXPECT_EQ(words.size.raw(), 2 << 8);
}

TEST(StateLoadEncoder, FillsInTheAddressesOfEachUse) {
    Encoder encoder(ProgramVariantType::userCompute);
    for (const std::uint64_t offset : {0, 64, 128}) encoder.addSamplerStateDMA(0, 1, offset);
    encoder.finish();
    // The loads are patched in the order relative, direct, indirect. The relative one adds base to
    // its offset and uses no patch. The direct one takes patch 1, driver[1], giving 0x20000 + 64.
    // The indirect one uses two patches: ofProgram finds the pointer in program[0], and 2 indexes
    // the array behind it, giving 0x50000 + 128. The array must therefore stay alive until the
    // call returns.
    const std::uint64_t driver[] = {0, 0x20000}, array[] = {0, 0, 0x50000};
    const std::uint64_t program[] = {reinterpret_cast<std::uintptr_t>(array)};
    const std::uint32_t patches[] = {1, StateLoadValues::ofProgram, 2};
    std::vector<std::uint8_t> copy(encoder.size());
    auto* end = emitUscStateLoad(encoder, encoder.header().localMemory, copy.data(),
                                 {.relative = 1, .base = 0x10000, .direct = 1, .indirect = 1},
                                 patches, {driver, program});
    EXPECT_EQ(end, copy.data() + copy.size());
    const std::uint64_t expected[] = {0x10000, 0x20040, 0x50080};
    for (std::size_t i = 0; i < 3; ++i) {
        std::uint64_t word;
        std::memcpy(&word, copy.data() + 8 * i, sizeof word);
        EXPECT_EQ(StateLoad::fromRaw(word).get<StateLoad::Address>(), expected[i]);
    }
    // Beyond the three patched words of 8 bytes, the copy must match the encoder's program.
    EXPECT_TRUE(std::equal(copy.begin() + 24, copy.end(), encoder.program().begin() + 24));
}

// ---- Tokens

TEST(StateTokens, CodeWhatAProgramNeeds) {
    Encoder encoder(ProgramVariantType::userCompute);
    const struct {
        std::uint8_t samplers;
        std::uint64_t code;
    } codes[] = {{0, 0}, {1, 1},  {4, 1},  {5, 2},  {8, 2},
                 {9, 3}, {16, 3}, {17, 4}, {20, 4}, {21, 5}};
    for (const auto [samplers, code] : codes) {
        encoder.samplerRegisterEnd = samplers;
        EXPECT_EQ(ProgramCodes(encoder, 0).samplers, code) << int(samplers);
    }
    // The sampler end is still 21 from the last round of the loop, which is where 5u << 9 below
    // comes from. Reordering the codes would change both headers.
    encoder.imageRegisterEnd = 9;
    encoder.constantPhaseRegisters = 9;
    LaunchHeader header;
    LaunchProgram program;
    patchPipelineParams(header, program, encoder, 33);
    EXPECT_EQ(header.raw(), 2u << 1 | 2u << 4 | 5u << 9 | 2u << 12);
    encoder.constantPhaseRegisters = 128;
    // The same header is passed again, and the 2u << 12 of the first call must be gone, so fields
    // are overwritten, not merged.
    patchPipelineParams(header, program, encoder, 0);
    EXPECT_EQ(header.raw(), 1u << 1 | 2u << 4 | 5u << 9);
}

TEST(StateTokens, VertexStage) {
    Encoder encoder(ProgramVariantType::userVertex);
    Fenwo::VsStateConfig config{.uniformRegisters = 64, .firstOutputs = 12, .secondOutputs = 5};
    config.outputFlags = Fenwo::VsStateConfig::OutputFlags::fromRaw(64 | 4);
    const VDMEncoderGen4::VsStateToken token(encoder, config, false, 1, true);
    const std::uint32_t expected[] = {0x4000002E,  0x80000000 | 2 << 1 | 6 << 9 | 1 << 12,
                                      0,           5 << 16 | 1 << 8 | 12,
                                      64 | 48 | 1, 0};
    // Compares raw memory, so the token has to begin with these six words in this order. The
    // output counts 12 and 5 sit in the fourth, the second from bit 16.
    EXPECT_EQ(std::memcmp(&token, expected, sizeof expected), 0);
}

TEST(StateTokens, Viewports) {
    PPPEncoderGen5::RasterToken token;
    const ViewportImpl one{0, 0, 640, 480, 0, 1};
    EXPECT_FALSE(token.setViewports(&one, 1));
    // Exactly what one viewport takes. Set the token back to a single viewport before emitting
    // here, as is done for the huge one below.
    std::uint8_t bytes[40];
    EXPECT_EQ(token.emit(bytes), bytes + sizeof bytes);
    float transform[6];
    std::memcpy(transform, bytes + 16, sizeof transform);
    // Centre and half extent for x, then for y with its half negated, then the depth range: 640 by
    // 480 gives 320, 320, 240, -240.
    const float expected[] = {320, 320, 240, -240, 0, 1};
    EXPECT_TRUE(std::equal(std::begin(expected), std::end(expected), transform));

    const ViewportImpl touching[] = {{0, 0, 100, 100, 0, 1}, {100, 0, 100, 100, 0, 1}};
    EXPECT_FALSE(token.setViewports(touching, 2));
    // The result tells whether viewports overlap. A shared edge at x = 100 does not count, and a
    // negative width is turned round first: 100 with -100 covers 0 to 100, which meets the second
    // viewport.
    const ViewportImpl mirrored[] = {{100, 0, -100, 100, 0, 1}, {50, 50, 100, 100, 0, 1}};
    EXPECT_TRUE(token.setViewports(mirrored, 2));
    // One more than the 16 that a token keeps; the count is cut to 16 and stored as 15.
    const std::vector<ViewportImpl> tooMany(17, one);
    token.setViewports(tooMany.data(), 17);
    EXPECT_EQ(token.header.get<ViewportHeader::CountMinusOne>(), 15u);
    // These doubles are beyond the range of float, and a plain conversion would make them
    // infinite.
    const ViewportImpl huge{-1e300, 0, 1e300, 1, 0, 1};
    token.setViewports(&huge, 1);
    token.emit(bytes);
    std::memcpy(transform, bytes + 16, sizeof transform);
    EXPECT_TRUE(std::isfinite(transform[0]) && std::isfinite(transform[1]));
}

TEST(StateTokens, PrimitiveBlocksNameBothPagesThatTheyTouch) {
    ISPPFEncoderGen2::PrimitiveBlock block;
    block.vertexCount = 4;
    block.tail.set<PrimitiveBlockTail::VertexBytesMinusOne>(15);
    block.layout.set<PrimitiveBlockLayout::Vertices>(16);
    block.kinds.set<PrimitiveBlockKinds::Third>();
    block.others = {2, 3, 4, 5, 6, 7};
    std::uint8_t bytes[512];
    ISPPFEncoderGen2::PrimitiveBlock::VertexEncoder vertices;

    auto control = block.emit(bytes, 0x100000, vertices);
    // Bits from 16 up hold the vertex count less one: 3 here, and 1 for the two vertices below.
    EXPECT_EQ(control.kind.raw(), 0x200Eu | 1 << 4 | 3 << 16);
    EXPECT_EQ(control.address.get<PrimitiveBlockAddress::Address>(), 0x100100u);
    EXPECT_EQ(vertices.end - vertices.start, 12);
    EXPECT_EQ(vertices.count, 4u);
    std::uint32_t optional;
    std::memcpy(&optional, bytes + 256 + 20, sizeof optional);
    // The values in others start with the second, so the third is others[1], which is 3.
    EXPECT_EQ(optional, 3u);

    block.vertexCount = 2;
    // Starting 64 bytes before 0x108000, the output crosses into the next page, so the control
    // word also names the page at 0x100000 and sets bit 23.
    control = block.emit(bytes, 0x108000 - 64, vertices);
    EXPECT_EQ(control.kind.raw(), 0x230Eu | 1 << 4 | 1 << 16 | 1 << 23);
    EXPECT_EQ(control.address.get<PrimitiveBlockAddress::OtherPage>(), 0x100000u);
}

}  // namespace
}  // namespace Zarn
