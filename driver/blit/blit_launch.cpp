#include "driver/blit/blit_launch.h"

#include "driver/resources/sampler.h"
#include "driver/resources/textures/compression_metadata.h"
#include "platform/tellan/tlq_descriptors.h"

namespace Zarn {

// ---- Memory

BlitAccess::BlitAccess(const BlitImage* destination, const BlitImage* source,
                       const GPUVirtualAddressRange& memory)
    : isSparse((destination && destination->texture.isSparse()) ||
               (source && source->texture.isSparse())) {
    if (isSparse) return;
    const auto enter = [&](const BlitImage* image, auto side) {
        if (!image) {
            data.*side = memory;
            return;
        }
        const TexturePlace place{.level = image->texture.params.baseLevel,
                                 .depthSlice = image->slice};
        data.*side = levelRange(image->texture, place);
        metadata.*side = metadataRange(image->texture, place);
    };
    using Access = BlitUtil::ResourceOverlappingTracker::Access;
    enter(source, &Access::read);
    enter(destination, &Access::write);
}

bool BlitAccess::waits(BlitUtil::ResourceOverlappingTracker& tracker) const {
    return isSparse ? tracker.hasWrites() : tracker.checkDependentBlits(data, metadata);
}

GPUVirtualAddressRange rangeOfRows(const BlitMemory& memory, const BlitRows& rows,
                                   const BlitRegion& region) {
    return {memory.address, region.height < 2 ? std::uint64_t(rows.texelBytes) * region.width
                                              : rows.rowBytes * region.height};
}

// ---- Threads

namespace {

MacroblockSize blockOf(const Texture& texture) {
    constexpr std::uint32_t least = 16;
    if (texture.isSparse()) return {least, least};
    if (texture.params.baseLevel >= texture.compressedLevelCount()) return {1, 1};
    const auto macroblock = texture.getMacroblockDimensions();
    return {std::max(macroblock.width, least), std::max(macroblock.height, least)};
}

}  // namespace

DispatchSide::DispatchSide(std::uint32_t start, std::uint32_t size, std::uint32_t block)
    : grid(roundUp(start + size, block) - start / block * block),
      group(std::min(grid, groupSide)),
      blocksOfGroup(roundUp(group, block)),
      offsetInBlock(start % block) {}

DispatchSides::DispatchSides(const Texture& destination, const BlitRegion& region)
    : x(region.destinationX, region.width, blockOf(destination).width),
      y(region.destinationY, region.height, blockOf(destination).height) {}

// ---- States

TextureRecord describeImage(const BlitImage& image) {
    const auto& texture = image.texture;
    const auto level = texture.params.baseLevel;
    const auto address = texture.gpuAddress() + image.slice * texture.extraDepthSliceBytes();
    auto state = texture.imageState();
    state[0] = ImageShape::fromRaw(state[0])
                   .set<ImageShape::FirstLevel>(level)
                   .set<ImageShape::LastLevel>(level)
                   .raw();
    state[1] = ImageMemory::fromRaw(state[1])
                   .set<ImageMemory::Address>(address)
                   .set<ImageMemory::Mipmapped>(texture.levelCount >= 2)
                   .raw();
    auto store = texture.pixelBackEndState();
    store[1] = StoreMemory::fromRaw(store[1]).set<StoreMemory::Address>(address).raw();
    return describeTexture(0, state, store);
}

SamplerRecord blitSampler(bool isLinear) {
    TLQSamplerDescriptor descriptor;
    descriptor.minFilter = descriptor.magFilter =
        isLinear ? TLQSamplerFilterLinear : TLQSamplerFilterNearest;
    descriptor.normalizedCoordinates = false;
    return {0, samplerStateFields(SamplerDescriptor(descriptor)).raw(), {}};
}

}  // namespace Zarn
