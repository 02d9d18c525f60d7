#include "driver/blit/render_blits.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "driver/blit/blit_launch.h"
#include "driver/blit/fast_draw.h"
#include "driver/compiler/compile_program.h"
#include "driver/compiler/driver_pipelines.h"
#include "driver/device/device.h"
#include "driver/hardware/fast_render_words.h"
#include "driver/programs/driver_variants.h"
#include "driver/render/framebuffer.h"
#include "driver/render/state_loader.h"
#include "platform/gantrel/command_storage.h"

namespace Zarn {
namespace {

/// The texture is the only target. What the rectangle leaves out is kept.
Framebuffer framebufferOf(ContextCommon& common, const Blit& blit) {
    const auto& target = blit.destination;
    const auto size = target->levelSize(target->params.baseLevel);
    const bool isWhole = blit.region.width == size.width && blit.region.height == size.height;
    const AttachmentImage image{target.resource, target.texture, 0, 0, target.slice};
    return {common.device.runtimeDevice,
            FramebufferDriverConfig({&image, 1}, {.clear = {}, .load = !isWhole, .store = true}),
            size.width, size.height, true};
}

/// Rows of a buffer have a pixel for each sample of the source.
std::uint32_t pixelsPerTexel(const Blit& blit) {
    if (!blit.source) return 1;
    return std::max(1u, blit.source->params.sampleCount / blit.destination->params.sampleCount);
}

/// Over the region, with the places in the source that belong to its corners.
struct BlitRectangle {
    explicit BlitRectangle(const Blit& blit);
    FastTriangles triangles() const {
        return {.count = 2,
                .corners = 4,
                .inputBytes = sizeof(RectangleInputs),
                .inputs = std::as_bytes(std::span(inputs)),
                .order = std::as_bytes(std::span(rectangleTriangles)),
                .places = std::as_bytes(std::span(corners))};
    }

    Rectangle corners;
    std::array<RectangleInputs, 4> inputs;
};

BlitRectangle::BlitRectangle(const Blit& blit) {
    const auto& region = blit.region;
    const std::uint32_t left = region.destinationX, right = left + region.width;
    const std::uint32_t top = region.destinationY, bottom = top + region.height;
    const std::array<std::uint32_t, 2> places[] = {
        {left, top}, {left, bottom}, {right, top}, {right, bottom}};
    for (std::size_t i = 0; i < corners.size(); ++i) {
        const auto [x, y] = places[i];
        corners[i] = {RectangleCorner::place(x), RectangleCorner::place(y), {}};
        float u = x == right, v = y == bottom, w = 0.5f;
        if (blit.source) {
            const auto size = blit.source->levelSize(blit.source->params.baseLevel);
            const auto column = float(x - left) / float(pixelsPerTexel(blit));
            u = (float(region.sourceX) + column) / float(size.width);
            v = float(region.sourceY + (y - top)) / float(size.height);
            w = (float(blit.source.slice) + 0.5f) / float(size.depth);
        }
        const float values[] = {1, u, v, w, 1};
        std::ranges::transform(values, inputs[i].begin(), [](float value) {
            return std::rotl(std::bit_cast<std::uint32_t>(value), 1);
        });
    }
}

FastDraw drawOf(const Blit& blit, const BlitRectangle& rectangle) {
    using Word = BlitFragmentWord;
    const auto& target = *blit.destination.texture;
    const auto operation = blit.source                     ? Word::texture
                           : blit.isFill()                 ? Word::texel
                           : target.params.sampleCount > 1 ? Word::wideBuffer
                                                           : Word::buffer;
    const auto samples = target.params.sampleCount * pixelsPerTexel(blit);
    const bool isBetweenTextures = blit.source && pixelsPerTexel(blit) == 1;
    const auto rowSamples = std::uint32_t(blit.rows.rowBytes / target.format.bytesPerElement());
    return {.program = Word{}
                           .set<Word::Operation>(operation)
                           .set<Word::Samples>(samples)
                           .set<Word::SourceIsInterchange>(
                               blit.source && blit.source->layout.order ==
                                                  ZarnHardwareTextureMemoryOrder::interchange)
                           .set<Word::Format>(isBetweenTextures ? 0 : blit.format.commandCode),
            .driver = {.sourceOrigin = TexelPair::of(blit.region.sourceX, blit.region.sourceY),
                       .width = blit.region.width / pixelsPerTexel(blit),
                       .height = blit.region.height,
                       .rowTexels = rowSamples / samples,
                       .rowSamples = rowSamples,
                       .sourceSlice = blit.source.slice},
            .buffer = blit.source ? 0 : blit.rows.start.address,
            .bytes = blit.texel,
            .texture = blit.source ? describeImage(blit.source) : TextureRecord{},
            .sampler = blitSampler(false, true),
            .triangles = rectangle.triangles()};
}

struct Drawing {
    FragmentStateWords program;
    FragmentPassRules::Words pass;
};

Drawing emitProgram(ContextCommon& common, const FastDraw& draw, const Framebuffer& framebuffer,
                    RenderUSCStateLoader& loader, SpillInfoGen2& spill) {
    BlitFragmentProgramKey key(draw.program.raw());
    key.drawBuffers = framebuffer.layout.state;
    const auto& program = common.device.driverPipelines->blitDraw(key);
    loader.useProgram(program, spill);

    auto driver = draw.driver;
    Fenwo::BlitFragmentArgumentTable arguments;
    const std::array textures{draw.texture};
    const std::array samplers{draw.sampler};
    arguments.buffers[0] = draw.buffer;
    if (!draw.bytes.empty()) {
        const auto room =
            common.buffers.allocate(poolFragmentTables, draw.bytes.size(), mostElementBytes);
        std::copy(draw.bytes.begin(), draw.bytes.end(), room.cpu);
        arguments.buffers[0] = room.gpu;
    }
    const auto array = [](const auto& table) {
        return ArgumentSources::Array{&table, std::uint32_t(sizeof table)};
    };
    const StageTables tables{
        {{{array(driver), array(arguments), array(textures), array(samplers)}}},
        &arguments.readTextures,
        &arguments.writtenTextures,
        &arguments.samplers,
        nullptr,  // nothing is ever linked to these programs
        &driver.values};
    auto words = program.stateWords;
    words.program.set<FragmentStageProgram::Address>(loader.emitFragmentProgram(program, tables));
    return {words, program.pass};
}

/// Answers the address of the control stream.
std::uint64_t emitTriangles(DataBufferAllocator& buffers, const FastTriangles& triangles,
                            const Drawing& drawing, bool isMultisampled) {
    using Kinds = PrimitiveBlockKinds;
    using Tail = PrimitiveBlockTail;
    constexpr std::uint32_t shadingBits = 0xE6600000;
    constexpr std::uint64_t padding = 0x8888888888;
    constexpr std::uint32_t blockBytes = 180, blockAlignment = 256;  // never in two pages
    ISPPFEncoderGen2::PrimitiveBlock block;
    block.programNeeds = drawing.program.needs.raw();
    block.program = drawing.program.program.raw();
    block.first = drawing.program.inputs.raw();
    block.kinds = Kinds::fromRaw(drawing.pass.control.raw() & shadingBits)
                      .set<Kinds::Choice>(2)
                      .set<Kinds::Third>()
                      .set<Kinds::CoversPass>(triangles.coverPass);
    block.others = {0x07200F00, 0x0E000000,
                    0x07200F00, 0x0E000000,
                    0,          std::uint32_t(drawing.pass.flush.get<TagFlush::Data>())};
    block.layout.set<PrimitiveBlockLayout::Vertices>(triangles.inputBytes)
        .set<PrimitiveBlockLayout::PadWords>(1);
    block.tail.set<Tail::First>(padding)
        .set<Tail::VertexBytesMinusOne>(triangles.corners - 1)
        .set<Tail::Second>(1)
        .set<Tail::Multisampled>(isMultisampled);
    block.vertexCount = triangles.count;

    const auto room = buffers.allocate(poolFastRenderStream, blockBytes, blockAlignment);
    ISPPFEncoderGen2::PrimitiveBlock::VertexEncoder vertices;
    const auto control = block.emit(room.cpu, room.gpu, vertices);
    std::memcpy(vertices.destination, triangles.inputs.data(), triangles.inputs.size());
    std::memcpy(vertices.start, triangles.order.data(), triangles.order.size());
    std::memcpy(vertices.end, triangles.places.data(), triangles.places.size());

    const auto stream = buffers.allocate(poolFastRenderStream, sizeof(FastRenderStream), 128);
    const FastRenderStream words{FastRenderPrimitives{}
                                     .set<FastRenderPrimitives::Control>(control.kind.raw())
                                     .set<FastRenderPrimitives::Address>(
                                         control.address.get<PrimitiveBlockAddress::Address>())};
    std::memcpy(stream.cpu, &words, sizeof words);
    return stream.gpu;
}

}  // namespace

ZarnFastRenderCommandRec& renderOnce(ContextCommon& common, Framebuffer& framebuffer,
                                     const FastDraw& draw, std::uint64_t encoderIdentifier) {
    framebuffer.storeActions.finalize();
    auto& body = common.record.newCommand<ZarnFastRenderCommandRec>(CommandType::fastRender);
    common.contextSwitcher.setupFastRenderCommand(body, common.buffers);
    framebuffer.updateResourceGroupUsage(*common.commandBuffer.groupUsage);
    framebuffer.addGPUResources(*common.storage.resourceList, *common.commandBuffer.groupUsage,
                                resourcesOfAttachments);

    RenderUSCStateLoader loader(common, framebuffer);
    SpillInfoGen2 spill;
    loader.setupBlitCommand(body.common, encoderIdentifier, spill);
    body.controlStream = emitTriangles(common.buffers, draw.triangles,
                                       emitProgram(common, draw, framebuffer, loader, spill),
                                       framebuffer.geometry.sampleCount > 1);
    spill.encode(body.common.spill, common.device.compiler->utilityPrograms.utility);

    body.common.control = PixelControl{}.raw();
    body.common.visibilityControl = body.common.visibilityInitial;
    body.common.stencilClear = framebuffer.stencilClearWord();
    body.common.contentsLoaded = framebuffer.storeActions.storesLoaded();
    body.geometry = framebuffer.geometry;
    body.isBlit = 1;
    ++common.batches;
    return body;
}

ZarnFastRenderCommandRec& renderBlit(ContextCommon& common, const Blit& blit,
                                     std::uint64_t encoderIdentifier) {
    auto framebuffer = framebufferOf(common, blit);
    auto& body =
        renderOnce(common, framebuffer, drawOf(blit, BlitRectangle(blit)), encoderIdentifier);
    // Tiles hold the region alone: what another encoder writes beside it is not stored again.
    body.origin[0] = blit.region.destinationX;
    body.origin[1] = blit.region.destinationY;
    body.geometry.width = blit.region.width;
    body.geometry.height = blit.region.height;
    return body;
}

}  // namespace Zarn
