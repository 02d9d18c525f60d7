/*
 * Checks a texture against its memory, reports a refusal, and otherwise hands out addresses to the
 * headers, the residency companion and the texture. No address is set before the checks have
 * passed, so a refused texture keeps those it had.
 */
#include "driver/resources/textures/texture_binding.h"

#include "driver/common/bits.h"
#include "driver/resources/textures/compression_metadata.h"
#include "driver/resources/textures/texture_fit.h"
#include "platform/tellan/tlq_error.h"

namespace Zarn {

bool bindTexture(Texture& texture, const TextureMemory& memory) {
    constexpr std::uint64_t addressUnit = 16;
    const bool fits =
        texture.params.surface ? fitsSurface(texture) : fitsMemory(texture, memory.size);
    // A size that fits is not enough: 0x1008 is 8 beyond a multiple of 16 and is refused.
    if (!fits || memory.gpu % addressUnit != 0) {
        TLQReportFailure(0, "newTexture",
                         texture.params.surface ? "The surface does not lie as the texture would"
                                                : "The texture does not fit into its memory");
        return false;
    }
    if (texture.compressedLevelCount() != 0) {
        auto* cpu = memory.cpuMetadata;
        if (!cpu && memory.cpu) cpu = memory.cpu + texture.metadataOffset(View::backing);
        texture.compressionMetadata()->setAddresses(memory.gpu + texture.metadataOffset(View::gpu),
                                                    cpu);
    }
    if (auto* companion = texture.residencyCompanion()) {
        // With pages of 0x4000 bytes, an end at 0x5200 rounds up to 0x8000.
        const auto behind =
            roundUp(memory.gpu + texture.totalSize(View::gpu), texture.sparsePageBytes);
        companion->setAddresses(memory.gpuResidency ? memory.gpuResidency : behind, nullptr);
    }
    texture.setAddresses(memory.gpu, memory.cpu);
    return true;
}

}  // namespace Zarn
