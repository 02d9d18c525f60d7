#include <gtest/gtest.h>

#include <random>

#include "driver/programs/compute_variant.h"
#include "driver/programs/fragment_variant.h"
#include "driver/programs/vertex_variant.h"
#include "tests/device/new_device.h"
#include "tests/programs/described_program.h"

namespace Zarn {
namespace {

/// Images come from archives too: whatever one says, a variant is refused or can be used.
TEST(DamagedImages, AreRefusedOrHarmless) {
    const auto device = newDevice();
    const TLQStructType arguments({{.indirectArgumentIndex = 1, .offset = 16}});
    const auto layout = std::make_shared<Fenwo::IndirectArgumentLayout>(arguments);
    const ProgramRequest program{.layouts = {layout}};
    const auto image = describedImage(
        {.name = "damaged",
         .type = TLQFunctionTypeMesh,
         .buffers = {0, 31},
         .textures = {3},
         .writtenTextures = {4},
         .samplers = {2},
         .values = {{.kind = 43, .value = 1}, {.kind = 60, .value = 3}, {.kind = 11, .words = 4}},
         .more = [](platform::ReplyImage& content) {
             auto& inputs = content.metadata("__GPU_METADATA").table(2);
             auto& link = content.metadata("__GPU_LD_MD").table(5);
             link.set(2, std::vector<std::uint32_t>{0});
             for (int i = 0; i < 7; ++i) link.append(3).set(2, 4u).set(4, "output");
             for (std::uint8_t kind = 0; kind < 11; ++kind) {
                 inputs.append(2).set(0, kind).set(1, 0u).set(2, 4u);
             }
         }});
    std::mt19937 random(1);
    std::vector<std::uint8_t> bytes;
    int made = 0, refused = 0;
    const auto count = [&](const auto& variant) {
        ++(variant ? made : refused);
        if (variant) variant->enumResources([](GantrelTellanResource&) {});
    };
    for (int round = 0; round < 1000; ++round) {
        bytes.assign(image->bytes(), image->bytes() + image->size());
        for (int change = 0; change < 1 + round % 3; ++change) {
            constexpr std::uint8_t values[] = {0, 1, 0x7F, 0x80, 0xFF};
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
    }
    EXPECT_GT(made, 0);
    EXPECT_GT(refused, 0);
}

}  // namespace
}  // namespace Zarn
