/*
 * Does the work of a blit in the vertices of a render record, whose rendering half is skipped.
 * Each entry point describes its work as a program word, a driver table and a number of points,
 * and encode() turns that into a record with a target of one pixel, which a render pass cannot do
 * without. The record stays open on return, so the caller can still add identification, resources
 * and a counter sample.
 */
#include "driver/blit/point_blits.h"

#include <array>

#include "driver/blit/blit_launch.h"
#include "driver/blit/texture_place.h"
#include "driver/compiler/compile_program.h"
#include "driver/device/device.h"
#include "driver/programs/driver_variants.h"
#include "driver/render/driver_draws.h"
#include "driver/render/piece_record.h"
#include "driver/render/state_loader.h"
#include "driver/render/tile_programs.h"
#include "platform/gantrel/command_buffer.h"

namespace Zarn {
namespace {

/// Every pass has a target. This one has a single pixel, which nobody draws.
struct UnseenTarget {
    explicit UnseenTarget(ContextCommon& common)
        : pixel(linearTexture(common.buffers.allocate(memory, pixelBytes, rowBytes).gpu, rowBytes,
                              integers, 1, 1)),
          framebuffer(common.device.runtimeDevice, configure(*common.resourceOf(memory)), 1, 1,
                      true) {
        // Store actions have to be final before encode() passes them to assignRenderRegisters().
        framebuffer.storeActions.finalize();
    }

    // Has to be declared before `framebuffer`, whose construction calls configure() and takes this
    // texture's address.
    const Texture pixel;
    Framebuffer framebuffer;

private:
    // Named once because two places must agree: the pixel is allocated from this pool, and the
    // attachment names the pool's resource as the one it lies in.
    static constexpr auto memory = poolFragmentTables;
    static constexpr std::uint32_t pixelBytes = 4, rowBytes = 16;
    static constexpr std::uint64_t integers = 13;  ///< of 8 bits

    FramebufferDriverConfig configure(GantrelTellanResource& resource) const {
        const AttachmentImage image{&resource, &pixel};
        return {{&image, 1}, {}};
    }
};

/// The only viewport covers that pixel.
std::array<std::uint8_t, 40> viewportOfPixel() {
    // The array has to hold all that emit() writes for one viewport; setting more of them would
    // take a longer one.
    constexpr ViewportImpl pixel{0, 0, 1, 1, 0, 1.0 / 128};
    PPPEncoderGen5::RasterToken token;
    token.setViewports(&pixel, 1);
    std::array<std::uint8_t, 40> bytes;
    token.emit(bytes.data());
    return bytes;
}

/// What the vertices have to do.
struct PointWork {
    BlitVertexWord program;
    BlitVertexDriverTable driver;
    // Stays empty for work on commands, which needs addresses only; draw() then leaves the texture
    // record zeroed.
    BlitImage source = {};
    std::uint32_t points, instances = 1;
};

// Selects the program first, then sends fixed state that keeps pixels out of it, then the tables,
// and the points last, once everything they depend on is in the stream. What the program spills is
// added to `spill`.
void draw(ContextCommon& common, RenderUSCStateLoader& loader, const PointWork& work,
          SpillInfoGen2& spill) {
    const auto& program = common.device.tilePrograms->findBlit(work.program);
    loader.useProgram(program, spill);

    sendShadingWithoutPixels(loader, RasterObject::points, 0);
    loader.sendState(viewportOfPixel());
    sendCuttingWithoutPixels(loader);

    // The tables below point to this copy and into it, so it has to stay in place until
    // emitVertexProgram() returns.
    auto driver = work.driver;
    Fenwo::BlitVertexArgumentTable arguments;
    std::array<TextureRecord, 1> textures{};
    if (work.source) textures[0] = describeImage(work.source);
    // The first null is where a compute launch passes its written textures: these programs write
    // through addresses alone.
    StageTables tables{{},      &arguments.readTextures, nullptr, &arguments.samplers,
                       nullptr, &driver.values};
    auto& arrays = tables.sources.arrays;
    arrays[DriverArgumentOffset::driver] = {&driver, sizeof driver};
    arrays[DriverArgumentOffset::program] = {&arguments, sizeof arguments};
    arrays[DriverArgumentOffset::textures] = {&textures, sizeof textures};
    common.buffers.writeStream(poolRenderStream, program.outputLayout);
    loader.emitVertexProgram(program, program.token, tables, poolRenderStream);
    loader.sendState(OutputWords{.selects = program.outputSelects.ofVertices().raw(),
                                 .size = program.outputSize});
    // Vertices are points times instances: 64 points in 32 instances make 2048.
    drawPoints(common, work.points, work.instances);
}

// The stream has to be finished and the programs chosen before spill needs are encoded, so most
// fields of the record are filled in at the end.
ZarnRenderCommandRec& encode(ContextCommon& common, const PointWork& work,
                             std::uint64_t encoderIdentifier) {
    auto& body = common.record.newCommand<ZarnRenderCommandRec>(CommandType::render);
    auto& [tiling, rendering] = body;
    reserveMemory(common, body);
    UnseenTarget target(common);
    RenderUSCStateLoader loader(common, target.framebuffer);
    // Vertices and fragments spill separately: draw() fills the first, setupBlitCommand() gets the
    // second.
    SpillInfoGen2 vertexSpill, fragmentSpill;
    loader.setupBlitCommand(rendering.common, encoderIdentifier, fragmentSpill);
    const auto& pass = target.framebuffer;
    pass.assignRenderRegisters(body, {}, {pass.config, pass.storeActions}, common.buffers);
    draw(common, loader, work, vertexSpill);
    // Closes the stream, so it has to follow the draw.
    common.buffers.writeStream(poolRenderStream, RenderEnd{});

    const auto utility = common.device.compiler->utilityPrograms.utility;
    vertexSpill.encode(tiling.spill, utility);
    fragmentSpill.encode(rendering.common.spill, utility);
    tiling.scratchValid = 1;
    tiling.isBlit = 1;
    // The tiling half holds the real work and is skipped only if the owner asks for it. The
    // rendering half is skipped in any case, and takes no samples.
    tiling.skip = common.commandBuffer.owner->skipRender();
    constexpr auto none = CounterSample::none;
    rendering.common.skip = 1;
    rendering.common.counterSample = {none, none, none};
    // Copied into the record, as `target` is gone when this returns.
    rendering.geometry = target.framebuffer.geometry;
    return body;
}

// One point for each command, in a single instance.
PointWork onCommands(BlitVertexWord::Work work, const IndirectBlitArguments& record,
                     std::uint32_t count, const BlitVertexDriverTable& driver) {
    using Word = BlitVertexWord;
    return {.program = Word{}.set<Word::Operation>(work).set<Word::OfDispatches>(record.isCompute),
            .driver = driver,
            .points = count};
}

}  // namespace

ZarnRenderCommandRec& blitTextureToBufferWithTA(ContextCommon& common, const Blit& blit,
                                                std::uint64_t encoderIdentifier) {
    using Word = BlitVertexWord;
    const auto& region = blit.region;
    const auto& rows = blit.rows;
    // There has to be a source image. `texelBytes` covers all samples of a texel, so dividing by
    // their number gives the bytes of one: with 16 bytes and 4 samples, a sample has 4, and a row
    // of 1024 bytes holds 256 samples. The logarithms passed on are then 4 and 2.
    const auto samples = blit.source->params.sampleCount;
    // A row of the region is an instance and a texel in it a point, so a region of 64 by 32
    // becomes 64 points in 32 instances.
    return encode(
        common,
        {.program = Word{}
                        .set<Word::Operation>(Word::copyTexels)
                        .set<Word::Format>(blit.format.commandCode)
                        .set<Word::TexelBytesLog2>(ceilLog2(rows.texelBytes))
                        .set<Word::SampleCountLog2>(ceilLog2(samples))
                        .set<Word::SourceHasOffset>((region.sourceX | region.sourceY) != 0),
         .driver = {.destinationAddress = rows.start.address,
                    .sourceOrigin = TexelPair::of(region.sourceX, region.sourceY),
                    .rowSamples = std::uint32_t(rows.rowBytes / (rows.texelBytes / samples)),
                    .sourceSlice = blit.source.slice},
         .source = blit.source,
         .points = region.width,
         .instances = region.height},
        encoderIdentifier);
}

ZarnRenderCommandRec& blitCopyICBWithTA(ContextCommon& common, const BlitMemory& commands,
                                        const BlitMemory& source,
                                        const IndirectBlitArguments& record, std::uint32_t count,
                                        std::uint64_t encoderIdentifier) {
    // Both sides start at a command of their own: copying 3 commands from number 8 to number 0
    // passes 8, 0 and 3 points.
    return encode(common,
                  onCommands(BlitVertexWord::copyCommands, record, count,
                             {.sourceAddress = source.address,
                              .destinationAddress = commands.address,
                              .firstSourceCommand = record.sourceFirst,
                              .firstCommand = record.first}),
                  encoderIdentifier);
}

ZarnRenderCommandRec& blitResetICBWithTA(ContextCommon& common, const BlitMemory& commands,
                                         const IndirectBlitArguments& record, std::uint32_t count,
                                         std::uint64_t encoderIdentifier) {
    // A reset reads no other commands, so the source fields keep their defaults.
    return encode(
        common,
        onCommands(BlitVertexWord::resetCommands, record, count,
                   {.destinationAddress = commands.address, .firstCommand = record.first}),
        encoderIdentifier);
}

}  // namespace Zarn
