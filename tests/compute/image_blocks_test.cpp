/// Nobody here decodes textures of blocks, but programs find each block where it lies.
#include <numeric>

#include "driver/common/bits.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "host/programs/gpu_image.h"
#include "tests/compute/dispatch.h"

namespace Zarn {
namespace {

// Each level is filled with blocks through replaceRegion and read back by a kernel that sees a
// view of that level alone. The bytes must return in the same order.
TEST_F(Dispatch, ProgramsFindTheBlocksOfTextures) {
    std::vector<std::uint8_t> found;
    const auto look = kernel(
        {.name = "look at blocks", .textures = {0}, .runs = [&](platform::gpu::Launch& launch) {
             const auto image = host::GpuImage::read(launch, launch.imageStates[0]);
             // The size is that of the image state, whose texels stand for whole blocks here, so
             // this is one tightly packed row of blocks.
             const auto pitch = image.width() * image.texelBytes();
             found.resize(image.height() * pitch);
             image.copy(CopyDirection::read, {0, 0, image.width(), image.height()}, 0, found.data(),
                        pitch);
         }});
    TLQTextureDescriptor descriptor;
    // Each level halves and rounds down: 403 by 150, then 201 by 75, 100 by 37 and 50 by 18.
    descriptor.width = 403;
    descriptor.height = 150;
    descriptor.mipmapLevelCount = 4;
    for (const std::uint64_t format :
         {130, 133, 134, 140, 141, 143, 150, 151, 153, 170, 176, 179, 180, 182, 203, 204,
          205, 206, 207, 208, 209, 210, 211, 212, 213, 214, 215, 216, 217, 218, 185, 236}) {
        descriptor.pixelFormat = format;
        const auto texture = device->newTextureWithDescriptor(&descriptor);
        const auto& facts = static_cast<ZarnFenworFamilyTexture&>(*texture).impl()->format;
        for (std::uint64_t level = 0; level < descriptor.mipmapLevelCount; ++level) {
            const std::uint64_t width = descriptor.width >> level;
            const std::uint64_t height = descriptor.height >> level;
            const auto pitch = divideUp(width, facts.blockWidth) * facts.planeBytesPerElement[0];
            // Blocks that are cut by an edge count as whole ones. With blocks of 4 by 4, level 0
            // has 101 by 38 of them and level 3 has 13 by 5.
            std::vector<std::uint8_t> blocks(pitch * divideUp(height, facts.blockHeight));
            // The bytes count up from the level and wrap after 255. Since successive levels begin
            // with different bytes, what an earlier look left in found cannot pass for this one.
            std::iota(blocks.begin(), blocks.end(), level);
            texture->replaceRegion({{}, {width, height, 1}}, level, 0, blocks.data(), pitch, 0);
            const auto shown = texture->newTextureViewWithPixelFormat(format, TLQTextureType2D,
                                                                      {level, 1}, {0, 1});
            const auto commands = queue->commandBuffer();
            const auto encoder = commands->computeCommandEncoder();
            encoder->setComputePipelineState(look.get());
            encoder->setTexture(shown.get(), 0);
            encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
            encoder->endEncoding();
            commands->commit();
            commands->waitUntilCompleted();
            EXPECT_TRUE(found == blocks) << "format " << format << ", level " << level;
        }
    }
}

}  // namespace
}  // namespace Zarn
