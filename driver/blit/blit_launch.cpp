/*
 * Works out what a launch needs: the memory that a blit reads and writes, the threads that cover
 * its region, and the records through which programs see images and samplers. BlitAccesses asks
 * TexelThreads which part of a destination is really written, since whole blocks can reach past
 * the region, and blockOf alone decides how large those blocks are. The bounce and sample buffers
 * are tied to the context's open record; the rest just computes values.
 */
#include "driver/blit/blit_launch.h"

#include <algorithm>

#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/hardware/resource_usage.h"
#include "driver/resources/buffer.h"
#include "driver/resources/sampler.h"
#include "driver/resources/textures/compression_metadata.h"
#include "driver/submission/context_common.h"
#include "platform/gantrel/command_storage.h"
#include "platform/tellan/tlq_descriptors.h"

namespace Zarn {

// ---- Memory

namespace {

Texture::Size sizeOf(const BlitImage& image) { return image->levelSize(image->params.baseLevel); }

// A single row counts only its texels, because its distance to a next row means nothing. Several
// rows count whole distances, the last one included: 3 rows that lie 256 bytes apart give 768
// bytes.
GPUVirtualAddressRange rangeOf(const BlitRows& rows, const BlitRegion& region) {
    return {rows.start.address, region.height < 2 ? std::uint64_t(rows.texelBytes) * region.width
                                                  : rows.rowBytes * region.height};
}

/// Rows of textures over each other can have any distance.
BlitUtil::WrittenPart partOf(const BlitImage& image, const BlitRegion& region,
                             std::uint64_t address) {
    if (image->layout.order == ZarnHardwareTextureMemoryOrder::linear) return {};
    const TexelThreads threads(*image.texture, region);
    // With blocks of 16, a region of 10 texels from x = 20 begins 4 texels into its block. The
    // part then runs from 16 to 32, as far as threads write.
    const auto left = region.destinationX - threads.xInBlock;
    const auto top = region.destinationY - threads.yInBlock;
    return {image.resource, address, left, top, left + threads.grid.x, top + threads.grid.y};
}

}  // namespace

BlitAccesses::BlitAccesses(const Blit& blit) {
    const auto place = [](const BlitImage& image, std::uint32_t slice) {
        return TexturePlace{.level = image->params.baseLevel, .depthSlice = slice};
    };
    Access data, metadata;
    if (const auto& destination = blit.destination) {
        const auto written = place(destination, destination.slice);
        data.write = levelRange(*destination.texture, written);
        metadata.write = metadataRange(*destination.texture, written);
        _part = partOf(destination, blit.region, data.write.start);
    } else {
        data.write = rangeOf(blit.rows, blit.region);
    }
    if (const auto& source = blit.source) {
        // Filters read all slices that the one of a smaller volume stands for: three at most.
        std::uint32_t first = source.slice, end = source.slice + 1;
        if (blit.isScaled) {
            const auto larger = sizeOf(source).depth, smaller = sizeOf(blit.destination).depth;
            // The slice range is rounded outwards. From 5 slices to 2, slice 0 reads 0 to 2 and
            // slice 1 reads 2 to 4. Each slice takes two entries, so three fill the six of the
            // array, which add does not check.
            first = blit.destination.slice * larger / smaller;
            end = divideUp((blit.destination.slice + 1) * larger, smaller);
        }
        for (auto slice = first; slice < end; ++slice) {
            data.read = levelRange(*source.texture, place(source, slice));
            metadata.read = metadataRange(*source.texture, place(source, slice));
            // The exchange empties the access, so the write goes out with the first slice only and
            // later ones are plain reads.
            add(std::exchange(data, {}));
            add(std::exchange(metadata, {}));
        }
    } else {
        data.read = rangeOf(blit.rows, blit.region);
        add(data);
        add(metadata);
    }
}

BlitScale::BlitScale(const Blit& blit) {
    const auto from = sizeOf(blit.source), to = sizeOf(blit.destination);
    x = float(from.width) / float(to.width);
    y = float(from.height) / float(to.height);
    depth = float(from.depth) / float(to.depth);
}

BlitMemory makeBounceBuffer(ContextCommon& common, std::uint64_t bytes) {
    // Small requests share the pool of the record. Larger ones get a private buffer of their own,
    // and if that cannot be made the result is empty, which callers have to check before they
    // launch.
    if (bytes <= BlitCommands::bounceBytes) {
        const auto room = common.buffers.allocate(poolBounceBuffer, bytes, 1);
        return {common.resourceOf(poolBounceBuffer), room.gpu};
    }
    const auto buffer = platform::make<ZarnBuffer>();
    if (!buffer->initInternalBufferWithDevice(&common.device.runtimeDevice, bytes,
                                              TLQResourceOptionsStorageModePrivate)) {
        return {};
    }
    common.storage.apiResources.add(buffer.get());  // until the GPU is done
    return {buffer.get(), buffer->gpuAddress()};
}

void useSampleBuffer(ContextCommon& common, GantrelTellanResource& samples) {
    common.keep(&samples);
    GantrelResourceListAddResource(common.storage.resourceList, samples._res,
                                   resourceUsageSamplesRead);
}

// ---- Threads

namespace {

ComputeSize blockOf(const Texture& texture) {
    constexpr std::uint32_t least = 16;
    // Sparse textures use blocks of 16 by 16 whatever their level. Otherwise, levels past the
    // compressed ones need no blocks and can be written texel by texel.
    if (texture.isSparse()) return {least, least, 1};
    if (texture.params.baseLevel >= texture.compressedLevelCount()) return {1, 1, 1};
    const auto macroblock = texture.getMacroblockDimensions();
    return {std::max(macroblock.width, least), std::max(macroblock.height, least), 1};
}

}  // namespace

TexelThreads::TexelThreads(const Texture& destination, const BlitRegion& region)
    : block(blockOf(destination)),
      xInBlock(region.destinationX % block.x),
      yInBlock(region.destinationY % block.y) {
    // The threads begin at the edge of the first block, not at the region, so the offset is added
    // before rounding: 4 + 10 texels become 16 threads.
    grid = {roundUp(xInBlock + region.width, block.x), roundUp(yInBlock + region.height, block.y),
            1};
}

/// Each has whole blocks, if these are not too large for the program: threadgroups run side by
/// side, and where a texture is rewritten in place, the next one would read what this one has
/// written. With few threads, that takes narrower ones.
ComputeSize TexelThreads::groupOf(std::uint32_t mostThreads,
                                  std::initializer_list<BlitImage> images) const {
    ComputeSize whole{1, 1, 1};
    for (const auto& image : images) {
        if (!image) continue;
        const auto own = blockOf(*image.texture);
        whole = {std::max(whole.x, own.x), std::max(whole.y, own.y), 1};
    }
    // A program with 384 threads has 384 / 32 = 12 rows, too few for blocks of 16. With 16 columns
    // there are 24 rows, cut to 16 below. Blocks of one texel keep 32 columns and 12 rows.
    const auto columns = mostThreads / groupSide < whole.y ? whole.x : groupSide;
    auto rows = std::clamp(mostThreads / columns, 1u, groupSide);
    if (rows > whole.y) rows -= rows % whole.y;
    return {std::min(grid.x, columns), std::min(grid.y, rows), 1};
}

// ---- States

TextureRecord describeImage(const BlitImage& image) {
    const auto& texture = *image.texture;
    const auto level = texture.params.baseLevel;
    // Slices are reached by moving the address. The read and the store state must both get the
    // same one, or programs would write another slice than they read.
    const auto address = texture.gpuAddress() + image.slice * texture.extraDepthSliceBytes();
    auto state = texture.imageState();
    state[0] = ImageShape::fromRaw(state[0])
                   .set<ImageShape::FirstLevel>(level)
                   .set<ImageShape::LastLevel>(level)
                   .raw();
    // Mipmapped follows the level count of the texture itself, although the view is narrowed to
    // one level.
    state[1] = ImageMemory::fromRaw(state[1])
                   .set<ImageMemory::Address>(address)
                   .set<ImageMemory::Mipmapped>(texture.levelCount >= 2)
                   .raw();
    auto store = texture.pixelBackEndState();
    store[1] = StoreMemory::fromRaw(store[1]).set<StoreMemory::Address>(address).raw();
    return describeTexture(0, state, store);
}

namespace {

/// It compares nothing, which applications cannot say.
SamplerRecord describe(const TLQSamplerDescriptor& descriptor) {
    SamplerDescriptor sampler(descriptor);
    sampler.filters.set<SamplerFilterWord::Compare>(0);
    return {0, samplerStateFields(sampler).raw(), {}};
}

}  // namespace

SamplerRecord blitSampler(bool isLinear, bool isNormalized) {
    TLQSamplerDescriptor descriptor;
    descriptor.minFilter = descriptor.magFilter =
        isLinear ? TLQSamplerFilterLinear : TLQSamplerFilterNearest;
    descriptor.normalizedCoordinates = isNormalized;
    return describe(descriptor);
}

SamplerRecord mipmapSampler() {
    TLQSamplerDescriptor descriptor;
    descriptor.minFilter = descriptor.magFilter = TLQSamplerFilterLinear;
    descriptor.mipFilter = TLQSamplerMipFilterLinear;
    return describe(descriptor);
}

}  // namespace Zarn
