/*
 * Checks that program variants are refused, by a null result, when their image asks for something
 * out of range, and that damaged images end in either a refusal or a usable variant. The first
 * test pairs a description that is accepted with one that is refused, often one step apart, and
 * makes a compute variant of both. The second overwrites random bytes of one image with many
 * records, hands each result to several kinds of variant and walks the resources of those that are
 * made. Both reach the image's tables through the description's hook, more.
 */
#include <gtest/gtest.h>

#include <functional>
#include <random>

#include "driver/hardware/binding_word.h"
#include "driver/programs/compute_variant.h"
#include "driver/programs/fragment_variant.h"
#include "driver/programs/geometry_variants.h"
#include "tests/device/new_device.h"
#include "tests/programs/described_program.h"

namespace Zarn {
namespace {

TEST(DamagedImages, AskOnlyForWhatExists) {
    using platform::ReplyImage;
    const auto device = newDevice();
    // The same bind point counts differently once Indirect is set: the case of linked functions
    // accepts 70 in this form and refuses a plain 70.
    const auto inBuffer = [](std::uint32_t bindPoint) {
        return BindingWord{}.set<BindingWord::Indirect>().set<BindingWord::Table>(bindPoint).raw();
    };
    const auto notSupplied = [](std::uint32_t slot) {
        return BindingWord{}.set<BindingWord::Table>(4).set<BindingWord::Slot>(slot).raw();
    };
    using Change = std::function<void(ReplyImage::Table&)>;
    // Field 13 gets 1024 bytes of constants, which is 256 words of four bytes. A load of 256
    // constants from the start is therefore covered, and one of 257 is not.
    const auto load = [](std::uint8_t kind, std::uint32_t count, std::uint32_t firstRegister,
                         std::uint32_t times = 1) -> Change {
        // Captures by copy, because the change runs after load has returned.
        return [=](ReplyImage::Table& program) {
            program.set(13, std::vector<std::uint8_t>(1024));
            for (std::uint32_t i = 0; i < times; ++i) {
                program.append(2).set(0, kind).set(2, count).set(3, firstRegister);
            }
        };
    };
    const auto set = [](unsigned field, auto value) -> Change {
        return [=](ReplyImage::Table& program) { program.set(field, value); };
    };
    constexpr std::uint8_t constants = 6, zero = 10, imageRegisters = 11;
    using Slots = std::vector<std::uint32_t>;
    // A case varies either its descriptions or its changes. Register limits apply to the sum of
    // first register and count: 56 + 200 = 256 is accepted and 57 + 200 = 257 is not, just as 255
    // + 1 and 256 + 1 are told apart for image registers.
    struct {
        const char* what;
        platform::FunctionDescription possible, impossible;
        Change change = {}, impossibleChange = {};
    } const cases[] = {
        {"a buffer", {.buffers = {69}}, {.buffers = {70}}},
        {"a texture", {.textures = {127}}, {.textures = {128}}},
        {"a sampler", {.samplers = {15}}, {.samplers = {16}}},
        {"an address in a buffer", {.buffers = {inBuffer(69)}}, {.buffers = {inBuffer(70)}}},
        {"a sampler in a buffer", {.samplers = {inBuffer(69)}}, {.samplers = {inBuffer(2047)}}},
        {"the size of a buffer that the driver does not supply",
         {.values = {{.kind = 109, .value = notSupplied(69)}}},
         {.values = {{.kind = 109, .value = notSupplied(70)}}}},
        {"a texture's size in a buffer",
         {.values = {{.kind = 11, .value = inBuffer(69)}}},
         {.values = {{.kind = 11, .value = inBuffer(70)}}}},
        {"buffers of linked functions",
         {},
         {},
         set(27, Slots{69, inBuffer(70)}),
         set(27, Slots{3, 70})},
        {"values", {}, {}, set(9, 28000u), set(9, 30000u)},
        {"registers", {}, {}, load(constants, 200, 56), load(constants, 200, 57)},
        {"image registers", {}, {}, load(imageRegisters, 1, 255), load(imageRegisters, 1, 256)},
        {"constants", {}, {}, load(constants, 256, 0), load(constants, 257, 0)},
        {"loads", {}, {}, load(zero, 0, 0, 1000), load(zero, 0, 0, 2000)},
    };
    for (const auto& each : cases) {
        const auto isMade = [&](platform::FunctionDescription description, const Change& change) {
            // An empty std::function must not be called, so the hook is set only when there is a
            // change.
            if (change) {
                description.more = [&](ReplyImage& image) {
                    change(image.metadata("__GPU_METADATA").table(0));
                };
            }
            return ComputeProgramVariant::make(
                       *device->impl(), describedImage(std::move(description)), {}) != nullptr;
        };
        // The accepted twin shows that the refusal below comes from the limit and not from the
        // rest of the description.
        EXPECT_TRUE(isMade(each.possible, each.change)) << each.what;
        EXPECT_FALSE(isMade(each.impossible, each.impossibleChange)) << each.what;
    }
}

/// Images come from archives too: whatever one says, a variant is refused or can be used.
TEST(DamagedImages, AreRefusedOrHarmless) {
    const auto device = newDevice();
    const TLQStructType arguments({{.indirectArgumentIndex = 1, .offset = 16}});
    const auto layout = std::make_shared<Fenwo::IndirectArgumentLayout>(arguments);
    const ProgramRequest program{.layouts = {layout}};
    // Described as a mesh function, yet also given to vertex, fragment, tile, compute and object
    // variants, so images of the wrong type are tried as well.
    const auto image = describedImage(
        {.name = "damaged",
         .type = TLQFunctionTypeMesh,
         .buffers = {0, 31},
         .textures = {3},
         .writtenTextures = {4},
         .samplers = {2},
         .values = {{.kind = 43, .value = 1}, {.kind = 60, .value = 3}, {.kind = 11, .words = 4}},
         .more = [](platform::ReplyImage& content) {
             // Seven links and one input for each kind from 0 to 10 give the random bytes more
             // records to hit.
             auto& inputs = content.metadata("__GPU_METADATA").table(2);
             auto& link = content.metadata("__GPU_LD_MD").table(5);
             link.set(2, std::vector<std::uint32_t>{0});
             for (int i = 0; i < 7; ++i) link.append(3).set(2, 4u).set(4, "output");
             for (std::uint8_t kind = 0; kind < 11; ++kind) {
                 inputs.append(2).set(0, kind).set(1, 0u).set(2, 4u);
             }
         }});
    // The fixed seed damages the same bytes in each run, so a failure can be repeated.
    std::mt19937 random(1);
    std::vector<std::uint8_t> bytes;
    int made = 0, refused = 0;
    // The conditional yields one of the counters itself, so ++ raises that counter. The callback
    // is empty because the walk over the resources is what is tested.
    const auto count = [&](const auto& variant) {
        ++(variant ? made : refused);
        if (variant) variant->enumResources([](GantrelTellanResource&) {});
    };
    for (int round = 0; round < 1000; ++round) {
        // Starts from the intact image again, so damage does not add up over the rounds.
        bytes.assign(image->bytes(), image->bytes() + image->size());
        for (int change = 0; change < 1 + round % 3; ++change) {
            constexpr std::uint8_t values[] = {0, 1, 0x7F, 0x80, 0xFF};
            // Since C++17 the right side of an assignment is evaluated first, so the value is
            // drawn before the position. A draw may repeat a position or write the byte that was
            // already there.
            bytes[random() % bytes.size()] = values[random() % std::size(values)];
        }
        const auto damaged = platform::Data::copy(bytes.data(), bytes.size());
        auto& owner = *device->impl();
        count(VertexProgramVariant::make(owner, damaged, {.program = program}));
        count(
            VertexProgramVariant::make(owner, damaged, {.program = program, .isBehindMesh = true}));
        count(FragmentProgramVariant::make(owner, damaged, {.program = program}));
        count(TileProgramVariant::make(owner, damaged, {.program = program}));
        count(ComputeProgramVariant::make(owner, damaged, {.layouts = {layout}}));
        count(ObjectProgramVariant::make(owner, damaged, program));
        count(MeshProgramVariant::make(owner, damaged, {program}));
    }
    // A thousand rounds of seven variants make 7000 counts. If either counter stayed at zero, only
    // one of the two outcomes would have been tested.
    EXPECT_GT(made, 0);
    EXPECT_GT(refused, 0);
}

}  // namespace
}  // namespace Zarn
