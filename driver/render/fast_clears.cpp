#include "driver/render/fast_clears.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "driver/common/bits.h"
#include "driver/device/device.h"
#include "driver/render/driver_draws.h"
#include "driver/render/framebuffer.h"
#include "driver/render/state_loader.h"
#include "driver/render/tile_programs.h"
#include "driver/resources/textures/compression_metadata.h"
#include "driver/resources/textures/fast_clear.h"
#include "platform/gantrel/command_storage.h"
#include "platform/gantrel/resource.h"
#include "platform/tellan/pack_color.h"

namespace Zarn {
namespace {

// ---- Whether it can be done

/// Everything in the level is cleared, and it has headers that can say so.
bool isClearedWhole(const ClearedImage& cleared, const RenderGeometry& pass) {
    const auto& texture = *cleared.image.texture;
    const auto level = cleared.image.layoutLevel();
    if (!canClearMacroblocks(texture, level)) return false;
    const auto size = texture.levelSize(level);
    return cleared.texelBytes != 0 && size.width <= pass.width && size.height <= pass.height &&
           std::ranges::binary_search(fastClearTexelSizes,
                                      getFastClearShaderTexelSize(texture, cleared.plane));
}

/// Integers are not averaged: one of the samples stands for all.
bool isInteger(eZarnTextureFormatComponentType type) {
    return type == eZarnTextureFormatComponentType::uint ||
           type == eZarnTextureFormatComponentType::sint;
}

/// Words as programs write them, back in the application's terms.
TLQClearColor colorOf(const DriverAttachmentConfig& attachment) {
    const auto type = attachment.image.texture->format.componentType;
    TLQClearColor color;
    std::ranges::transform(attachment.clearWords, color.begin(), [&](std::uint32_t word) -> double {
        if (type == eZarnTextureFormatComponentType::uint) return word;
        if (type == eZarnTextureFormatComponentType::sint) return std::int32_t(word);
        return std::bit_cast<float>(word);
    });
    return color;
}

ClearedImage clearOf(const Framebuffer& framebuffer, std::size_t index,
                     const AttachmentImage& image) {
    const auto& attachment = framebuffer.config.attachments[index];
    const auto& texture = *image.texture;
    ClearedImage cleared{index, image};
    if (index < colorAttachmentCount) {
        cleared.texelBytes = std::uint32_t(
            TLQPackColor(texture.params.pixelFormat, colorOf(attachment), cleared.texel.data()));
        return cleared;
    }
    const bool isStencil = index == stencilIndex;
    if (isStencil) cleared.plane = texture.format.planeCount - 1;
    cleared.texelBytes = texture.format.planeBytesPerElement[cleared.plane];
    const auto word = isStencil ? attachment.clearWords[0] : framebuffer.depthClearWord();
    std::memcpy(cleared.texel.data(), &word, sizeof word);
    return cleared;
}

}  // namespace

std::vector<ClearedImage> clearsWithoutRendering(const Framebuffer& framebuffer) {
    const auto& config = framebuffer.config;
    const auto& masks = framebuffer.storeActions.masks();
    const auto cleared = config.actions.clear;
    // Samples that are loaded may differ, so that they still have to be resolved.
    if (config.layerCount != 1 || config.clearsNotResolved || (masks.resolve & ~cleared)) return {};

    std::vector<ClearedImage> images;
    for (std::size_t i = 0; i < attachmentCount; ++i) {
        if (!(cleared & (masks.store | masks.resolve) & attachmentBit(i))) continue;
        const auto& attachment = config.attachments[i];
        images.push_back(clearOf(framebuffer, i, attachment.image));
        if (!isClearedWhole(images.back(), framebuffer.geometry)) return {};
        if (!(masks.resolve & attachmentBit(i)) || !attachment.resolve.texture) continue;

        const auto &from = *attachment.image.texture, &to = *attachment.resolve.texture;
        const bool sameTexels = i < colorAttachmentCount
                                    ? from.params.pixelFormat == to.params.pixelFormat &&
                                          !isInteger(from.format.componentType)
                                    : from.format.depthKind == to.format.depthKind;
        images.push_back(clearOf(framebuffer, i, attachment.resolve));
        if (!sameTexels || !isClearedWhole(images.back(), framebuffer.geometry)) return {};
    }
    return images;
}

// ---- The draws

namespace {

/// An image with what the programs read of it.
struct Clear {
    std::size_t attachment;
    FastClear fast;
    std::uint64_t arguments;        ///< where the programs find theirs
    std::uint64_t headers, texels;  ///< of the level
    std::uint32_t macroblocks;      ///< rows and columns are done in pairs
};

Clear prepare(const ClearedImage& cleared, DataBufferAllocator& buffers) {
    const auto& image = cleared.image;
    const auto& texture = *image.texture;
    const auto& headers = texture.compressionMetadata()->plane(cleared.plane).texture;
    const auto level = image.layoutLevel();
    const auto size = texture.levelSize(level);
    const auto block = texture.getMacroblockDimensions();
    const MacroblockArea all{.columns = std::max(divideUp(size.width, block.width), 1u),
                             .rows = std::max(divideUp(size.height, block.height), 1u)};
    const auto fast = setupFastClearArguments(texture, level, cleared.plane, all,
                                              {cleared.texel.data(), cleared.texelBytes});
    const auto room = buffers.allocate(poolRecords, sizeof fast.arguments, 8);
    std::memcpy(room.cpu, &fast.arguments, sizeof fast.arguments);
    return {cleared.attachment,
            fast,
            room.gpu,
            headers.getGPUVirtualAddress(image.slice, level, image.depthPlane),
            texture.getGPUVirtualAddress(image.slice, level, image.depthPlane, cleared.plane),
            roundUp(all.columns, 2) * roundUp(all.rows, 2)};
}

}  // namespace

void drawFastClears(const std::vector<ClearedImage>& images, ContextCommon& common,
                    RenderUSCStateLoader& loader, SpillInfoGen2& spill) {
    std::vector<Clear> clears;
    for (const auto& cleared : images) {
        cleared.image.resource->enumResources([&](GantrelTellanResource& needed) {
            GantrelResourceListAddResource(common.storage.resourceList, needed._res,
                                           resourceUsageReadWrite);
        });
        clears.push_back(prepare(cleared, common.buffers));
    }
    sendShadingWithoutPixels(loader, RasterObject::points, 0);
    loader.sendState(OutputWords{});
    sendCuttingWithoutPixels(loader);

    const auto programOf = [&](FastClearWord word) -> const DriverVertexProgramVariant& {
        const auto& program = common.device.tilePrograms->findFastClear(word);
        loader.useProgram(program, spill);
        return program;
    };
    const auto draw = [&](const DriverVertexProgramVariant& program, const Clear& clear,
                          std::uint64_t memory, std::uint32_t vertices) {
        Fenwo::BlitFastClearVertexArgumentTable table{clear.arguments, memory};
        loader.emitDriverVertexProgram(program, program.token, table);
        drawPoints(common, vertices, 1);
    };

    // A vertex does the work of four threads of a kernel; texels that take three are done whole.
    constexpr std::uint32_t share = 4, wholeTexel = 3;
    const auto& headers = programOf(FastClearWord{}.set<FastClearWord::Metadata>());
    for (const auto& clear : clears) {
        draw(headers, clear, clear.headers, clear.macroblocks * clear.fast.headersPerBlock / share);
    }
    // Sizes one after the other, the last attachment first.
    std::ranges::stable_sort(clears, std::ranges::greater(), &Clear::attachment);
    for (const auto texelSize : fastClearTexelSizes) {
        const DriverVertexProgramVariant* texels = nullptr;
        for (const auto& clear : clears) {
            if (clear.fast.texelSize != texelSize) continue;
            if (!texels)
                texels = &programOf(FastClearWord{}.set<FastClearWord::TexelSize>(texelSize));
            const auto threads = clear.fast.threadsPerBlock;
            draw(*texels, clear, clear.texels,
                 clear.macroblocks * threads / (threads == wholeTexel ? wholeTexel : share));
        }
    }
}

}  // namespace Zarn
