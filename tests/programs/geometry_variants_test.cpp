/*
 * Checks the variants of object and mesh functions and the object programs that the driver brings
 * itself. Descriptions and edited metadata tables go in through the fixture, and limits, memory
 * sizes, dirty groups and resource lists come out. The last test goes through the device's
 * driverPipelines instead and replaces the compiler, to see how results and failures are kept.
 */
#include "driver/programs/geometry_variants.h"

#include <gtest/gtest.h>

#include <set>

#include "driver/compiler/driver_pipelines.h"
#include "platform/tellan/tlq_compiler.h"
#include "tests/device/new_device.h"
#include "tests/programs/described_program.h"

namespace Zarn {
namespace {

using platform::FunctionDescription;
using platform::ReplyImage;

class GeometryVariants : public testing::Test {
protected:
    std::unique_ptr<ObjectProgramVariant> object(FunctionDescription description) {
        description.type = TLQFunctionTypeObject;
        return ObjectProgramVariant::make(*device->impl(), describedImage(std::move(description)),
                                          {});
    }
    // Sets the mesh type itself, which matters: the same empty description without it is refused
    // further down, while mesh({}) yields a variant.
    std::unique_ptr<MeshProgramVariant> mesh(FunctionDescription description) {
        description.type = TLQFunctionTypeMesh;
        return MeshProgramVariant::make(*device->impl(), describedImage(std::move(description)),
                                        {});
    }

    const Ref<ZarnFenworDevice> device = newDevice();
};

TEST_F(GeometryVariants, ObjectFunctionsSayWhatTheyStart) {
    const auto grow =
        object({.name = "grow", .buffers = {3}, .registers = 64, .more = [](ReplyImage& image) {
                    auto& start = image.metadata("__GPU_LD_MD").table(8);
                    start.table(1).set(0, 4u).set(1, 2u).set(2, 1u);
                    start.set(2, 48u);
                }});
    ASSERT_TRUE(grow);
    EXPECT_EQ(grow->maximumChildren, (std::array<std::uint32_t, 3>{4, 2, 1}));
    EXPECT_EQ(grow->payloadBytes, 48u);
    // With 64 registers a core runs at most 832 threads; a limit in the description, like the 512
    // below, takes its place.
    EXPECT_EQ(grow->maximumThreads, 832u);
    EXPECT_EQ(object({.maxThreads = 512})->maximumThreads, 512u);
    // Its arguments are numbered like those of kernels.
    EXPECT_EQ(print(object({.buffers = {3, 35}})->arguments.words), "buffers 3; driver 163; ");
}

TEST_F(GeometryVariants, MeshFunctionsKeepTheirOutputsApart) {
    const auto variant = mesh(
        {.name = "tile", .buffers = {0}, .threadgroupBytes = 64, .more = [](ReplyImage& image) {
             image.metadata("__GPU_LD_MD")
                 .table(9)
                 .set(3, std::uint8_t(2))
                 .set(5, 3u)
                 .set(6, 64u)
                 .set(7, 12u)
                 .set(25, 3u)
                 .set(27, true);
         }});
    ASSERT_TRUE(variant);
    // 64 + 64 + 36 = 164 is rounded up to a multiple of 16, which is 176. The header then states a
    // coarser 256.
    EXPECT_EQ(variant->threadgroupMemory, 176u);  // of 64 + 64 + 3 × 12
    const auto& header = variant->loadState.encoder.header();
    EXPECT_EQ(header.localMemory.size.get<LocalMemorySize::Granules>(), 256u);
    EXPECT_EQ(variant->topology, 3u);
    EXPECT_EQ(variant->maximumVertices, 256u);
    EXPECT_EQ(variant->vertexOutputs.all(2), 4u + 2 * 3);
    EXPECT_TRUE(variant->secondObjectFlag && !variant->firstObjectFlag);
    EXPECT_EQ(variant->dirtyGroups, slots({29, 33, 34, 35}));
    // Group 35 is dirty even for a function that uses nothing; 29, 33 and 34 come from what the
    // description above adds.
    EXPECT_EQ(mesh({})->dirtyGroups, slots({35}));

    // The program that draws the mesh comes along, also with a copy.
    const auto copy = variant->clone();
    for (const auto* const each : {variant.get(), copy.get()}) {
        // Ordered sets, because std::ranges::includes needs both ranges sorted. The check that
        // vertex is not empty matters as well, since an empty set is included in any other.
        std::set<GantrelTellanResource*> resident, vertex;
        each->enumResources([&](auto& resource) { resident.insert(&resource); });
        each->vertex->enumResources([&](auto& resource) { vertex.insert(&resource); });
        EXPECT_FALSE(vertex.empty());
        EXPECT_TRUE(std::ranges::includes(resident, vertex));
    }
    // Refused, as this image does not have the mesh type.
    EXPECT_FALSE(MeshProgramVariant::make(*device->impl(), describedImage({}), {}));

    // 65536 × 65536 is 2^32, which would wrap to 0 in 32 bits. The sum has to stay above the
    // memory of a core, so that such a function cannot pass as a small one.
    const auto endless = mesh({.more = [](ReplyImage& image) {
        image.metadata("__GPU_LD_MD").table(9).set(7, 1u << 16).set(25, 1u << 16);
    }});
    EXPECT_GT(endless->threadgroupMemory, localMemoryOfCore);
}

// Equal arguments must give the same variant object, and other arguments another one.
TEST_F(GeometryVariants, TheDriversOwnAreSharedAndMayFail) {
    auto& programs = *device->impl()->driverPipelines;
    const auto first = programs.passthroughObject(true, false);
    ASSERT_TRUE(first.variant) << first.message;
    EXPECT_EQ(programs.passthroughObject(true, false).variant, first.variant);
    EXPECT_NE(programs.passthroughObject(false, true).variant, first.variant);
    EXPECT_TRUE(programs.tessellationObject(false).variant);

    // Declared before the hook that captures it by reference, and so destroyed after it.
    int asked = 0;
    const platform::CompilerHook failing([&](const platform::CompileRequest&) {
        ++asked;
        return std::optional(platform::compilerFailure(2, "too many corners"));
    });
    for (int i = 0; i < 2; ++i) {
        // tessellationObject(true) was not asked for above, so the first round has to reach the
        // failing compiler.
        const auto outcome = programs.tessellationObject(true);
        EXPECT_FALSE(outcome.variant);
        EXPECT_EQ(outcome.message, "too many corners");
    }
    // The second round got the same message without compiling again: failures are remembered like
    // results.
    EXPECT_EQ(asked, 1);
}

}  // namespace
}  // namespace Zarn
