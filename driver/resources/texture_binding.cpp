/*
 * Hands a texture the addresses of its memory, and its compression headers and residency companion
 * theirs, which are derived from the same memory unless given separately. After that,
 * initializeMetadata can fill the headers that the CPU reaches.
 */
#include "driver/resources/texture_binding.h"

#include <cstring>

#include "driver/common/bits.h"
#include "driver/resources/compression_metadata.h"

namespace Zarn {

void bindTexture(Texture& texture, const TextureMemory& memory) {
    if (texture.compressedLevelCount() != 0) {
        auto& metadata = *texture.compressionMetadata();
        auto* cpu = memory.cpuMetadata;
        if (!cpu && memory.cpu) cpu = memory.cpu + texture.metadataOffset(View::backing);
        const auto gpu = memory.gpu + texture.metadataOffset(View::gpu);
        for (std::uint32_t plane = 0; plane < metadata.planeCount; ++plane) {
            const auto step = plane * metadata.planeStep;
            metadata.texture(plane).setAddresses(gpu + step, cpu ? cpu + step : nullptr);
        }
    }
    if (auto* companion = texture.residencyCompanion()) {
        // The companion follows on the next sparse page: with pages of 0x4000 bytes, an end at
        // 0x112345 gives 0x114000.
        const auto behind =
            roundUp(memory.gpu + texture.totalSize(View::gpu), texture.sparsePageBytes);
        companion->setAddresses(memory.gpuResidency ? memory.gpuResidency : behind, nullptr);
    }
    texture.setAddresses(memory.gpu, memory.cpu);
}

void initializeMetadata(Texture& texture) {
    if (texture.compressedLevelCount() == 0) return;
    auto& metadata = *texture.compressionMetadata();
    const bool fixedSize = texture.footprint() != ZarnTextureFootprint::lossless;
    for (std::uint32_t plane = 0; plane < metadata.planeCount; ++plane) {
        const auto& headers = metadata.texture(plane);
        // Needs bindTexture first; planes without a CPU address are left as they are.
        if (!headers.cpuAddress()) continue;
        // Headers start at 0 for every footprint other than lossless.
        const auto value = fixedSize ? 0 : metadata.getMetadataUncompressedValue(plane);
        std::memset(headers.cpuAddress(), std::uint8_t(value),
                    headers.getPlaneSize(View::backing, 0, true));
    }
}

}  // namespace Zarn
