/*
 * Builds compute program variants from described images and checks what they derive from them: the
 * argument block, the load state, the limits on threads and the copy of the code. A description
 * becomes an image, an optional hook edits its tables, and the factory turns the result into a
 * variant or returns null. The fixture makes a new device for each test.
 */
#include "driver/programs/compute_variant.h"

#include <gtest/gtest.h>

#include "tests/device/new_device.h"
#include "tests/programs/described_program.h"

namespace Zarn {
namespace {

using platform::FunctionDescription;
using platform::ReplyImage;

class ComputeVariant : public testing::Test {
protected:
    std::unique_ptr<ComputeProgramVariant> make(
        FunctionDescription description, const ComputeProgramVariant::Request& request = {}) {
        return ComputeProgramVariant::make(*device->impl(), describedImage(std::move(description)),
                                           request);
    }

    const Ref<ZarnFenworDevice> device = newDevice();
};

TEST_F(ComputeVariant, WritesDownWhatLaunchesCopy) {
    const auto variant = make({.name = "blur",
                               .buffers = {0, 30},
                               .textures = {3},
                               .writtenTextures = {4},
                               .samplers = {2},
                               .values = {{.kind = 32}, {.kind = 43, .value = 5}},
                               .threadgroupBytes = 20});
    ASSERT_TRUE(variant);

    // The block: 6 words of textures, a sampler, 2 buffers, then the values.
    const auto& arguments = variant->arguments;
    EXPECT_EQ(print(arguments.words), "textures 50 51 52 67 68 69; samplers 9; buffers 0 30; ");
    EXPECT_EQ(print(arguments.valueWords), "driver 13 479; ");
    // Six texture words, one sampler and two buffers make 9 words of 8 bytes, so the values start
    // at 72; two values of 4 bytes end the block at 80.
    EXPECT_EQ(arguments.values, 72u);
    EXPECT_EQ(arguments.size, 80u);
    EXPECT_TRUE(variant->usesBuffer(30) && !variant->usesBuffer(1));
    EXPECT_EQ(variant->threadgroupArguments, std::vector<std::uint32_t>{5});

    const auto& state = variant->loadState;
    EXPECT_EQ(state.sections.relative, 4u);
    // Reads the encoder as four words of 8 bytes, at 0, 8, 16 and 24. The step of i sits in the
    // macro's argument, which gtest evaluates once.
    for (std::size_t i = 0;
         const std::uint64_t word : {0x3880001D, 0x4840081D, 0x002000DD, 0x3010009D}) {
        EXPECT_EQ(at<std::uint64_t>(state.encoder, 8 * i++), word);
    }
    EXPECT_EQ(variant->launch.header.raw(), 0x1212u);

    EXPECT_EQ(variant->threadgroupMemory, 32u);
    EXPECT_EQ(variant->about.name, "blur");
    // At least 12 bytes in front of the entry are in use, which is why an image without room there
    // is refused in a later test.
    const auto* const code = variant->code.text.cpuAddress() + variant->entryOffset;
    EXPECT_EQ(code[-12], 0x80);  // a branch, twice
    EXPECT_EQ(code[-5], 0xC0);
}

TEST_F(ComputeVariant, LimitsThreadsByRegisters) {
    // The resident count falls as registers grow. The maximum is the smallest of 1024, that count
    // and the declared limit, where 0 declares none: 52 registers still give 1024, 53 give 896,
    // and 64 with 256 declared give 256 while the resident count is 832.
    struct {
        std::uint32_t registers, declared, most, resident;
    } const cases[] = {{0, 0, 1024, 3072}, {20, 0, 1024, 2624}, {52, 0, 1024, 1024},
                       {53, 0, 896, 896},  {256, 0, 192, 192},  {64, 256, 256, 832}};
    for (const auto& [registers, declared, most, resident] : cases) {
        const auto variant = make({.registers = registers, .maxThreads = declared});
        EXPECT_EQ(variant->maximumThreads, most) << registers;
        EXPECT_EQ(variant->residentThreads, resident) << registers;
    }
}

TEST_F(ComputeVariant, FetchesTexturesThroughArgumentBuffers) {
    const TLQStructType arguments({{.indirectArgumentIndex = 5, .offset = 48}});
    const auto layout = std::make_shared<Fenwo::IndirectArgumentLayout>(arguments);
    // The layout comes with the request and not with the image; a program that names an argument
    // buffer without one is refused, as the next test shows.
    const auto variant = make({.more =
                                   [](ReplyImage& image) {
                                       auto& program = image.metadata("__GPU_METADATA").table(0);
                                       program.set(5, 24u).append(6).set(1, 0x80000005u).set(2, 0u);
                                       program.append(2).set(0, std::uint8_t(1)).set(2, 1u);
                                   }},
                              {.layouts = {layout}});
    ASSERT_TRUE(variant);
    const auto& state = variant->loadState;
    EXPECT_EQ(state.patches, (std::vector<std::uint32_t>{0xAA, 0, 0x20000000, 18}));
    EXPECT_EQ(state.sections.frontAddresses, 1u);
    EXPECT_EQ(state.sections.frontConstants, 1u);
    EXPECT_EQ(state.sections.frontBytes, 72u);
    EXPECT_EQ(at<std::uint64_t>(state.encoder, 8), 0x0020025Du);
    // Offsets 34, 60 and 70 are no multiples of 8: the encoded parts differ in length, so a longer
    // or shorter one moves those behind it.
    EXPECT_EQ(at<std::uint64_t>(state.encoder, 34), 0x0012900043C01105u);  // slot 6
    EXPECT_EQ(at<std::uint64_t>(state.encoder, 60), 0x101000EDu);
    EXPECT_EQ(at<std::uint16_t>(state.encoder, 70), 0x0008);
    // The buffer itself, and those through which the driver gives the tables.
    EXPECT_EQ(variant->arguments.used.buffers.words[0], slots({0, 42, 43, 47}));
}

TEST_F(ComputeVariant, RefusesImagesThatContradictThemselves) {
    struct Damage {
        const char* what;
        // Gets a fresh image of a valid description each time, so the refusal comes from this
        // damage alone.
        void (*damage)(ReplyImage&);
    };
    const Damage damages[] = {
        {"a buffer outside its area",
         [](ReplyImage& image) { program(image).append(4).set(1, 0u).set(2, 100u); }},
        {"a slot that no table has",
         [](ReplyImage& image) { program(image).set(3, 16u).append(4).set(1, 5000u).set(2, 2u); }},
        {"a load of what is not there",
         [](ReplyImage& image) { program(image).append(2).set(0, std::uint8_t(3)).set(2, 900u); }},
        {"a load from a buffer that no table has",
         [](ReplyImage& image) {
             program(image).append(2).set(0, std::uint8_t(5)).set(1, 5000u).set(2, 2u);
         }},
        {"a load without end",
         [](ReplyImage& image) { program(image).append(2).set(0, std::uint8_t(6)).set(2, ~0u); }},
        {"an argument buffer without a layout",
         [](ReplyImage& image) {
             program(image).set(5, 24u).append(6).set(1, 0x80000000u).set(2, 0u);
         }},
        {"an entry with no room in front of it",
         [](ReplyImage& image) { image.metadata("__GPU_LD_MD").table(0).set(6, 8u); }},
    };
    for (const auto& [what, damage] : damages) {
        EXPECT_FALSE(make({.buffers = {0}, .more = damage})) << what;
    }
}

TEST_F(ComputeVariant, CloneHasMemoryOfItsOwn) {
    auto variant = make({.name = "blur", .buffers = {1}});
    const auto clone = variant->clone();
    // Compared while both are alive, as freed memory could be handed out again at the same
    // address.
    EXPECT_NE(clone->code.text.gpuAddress(), variant->code.text.gpuAddress());
    EXPECT_NE(clone->about.uniqueIdentifier, variant->about.uniqueIdentifier);
    // The original goes before the clone is read, so the clone cannot lean on its memory.
    variant.reset();
    EXPECT_EQ(print(clone->arguments.words), "buffers 1; ");
    EXPECT_EQ(clone->about.name, "blur");
}

/// Only tools want to see that.
TEST_F(ComputeVariant, NeedsTheImageNoMore) {
    constexpr std::uint32_t place = ReplyImage::entryOffset + 2;
    const auto refersToItself = [](ReplyImage& image) {
        // Makes the code hold an address within itself, which each copy needs adapted to where it
        // lies.
        image.relocate({.address = place, .type = 6, .target = ReplyImage::codeSection});
    };
    for (const bool isShown : {false, true}) {
        device->setShaderDebugInfoCaching(isShown);
        auto image = describedImage({.name = "blur", .more = refersToItself});
        // Watches without holding. The image is moved into the factory with its last reference, so
        // it expires unless the variant keeps it for the debug information.
        const WeakRef<platform::Data> watched(image);
        const auto variant = ComputeProgramVariant::make(*device->impl(), std::move(image), {});
        ASSERT_TRUE(variant);
        EXPECT_EQ(watched.expired(), !isShown);
        // The first clone is a temporary and gone after this line, so the second has to stand
        // alone.
        const auto clone = variant->clone()->clone();
        ASSERT_TRUE(clone);
        // Measures the stored address from the start of the copy that holds it. A clone that
        // merely copied the bytes would be off: code moved from 0x1000 to 0x5000 with the word
        // left at 0x1000 gives 0xFFFFC000 and not 0.
        const auto distance = [](const ComputeProgramVariant& program) {
            const auto& code = program.code.text;
            std::uint32_t address = 0;
            std::memcpy(&address, code.cpuAddress() + place, sizeof address);
            return address - std::uint32_t(code.gpuAddress());
        };
        EXPECT_EQ(distance(*clone), distance(*variant));
        EXPECT_EQ(bool(clone->debugInfo()), isShown);
    }
}

}  // namespace
}  // namespace Zarn
