/*
 * Writes programs and their argument blocks into the data-buffer pools and builds the words that
 * start them. Each program first gets a place and is then written there. For draws one step
 * follows the other at once, but programs of tiles get their places when a record begins and their
 * arguments when it ends. `setupRenderCommand` therefore has to come before `replaceEndOfTile`,
 * `tileWords` and `emitDriverProgramArguments`, which work on the places it keeps. Resolves and
 * blits take both steps in one call and leave those places alone.
 */
#include "driver/render/state_loader.h"

#include <algorithm>
#include <tuple>

#include "driver/common/bits.h"
#include "driver/compiler/compile_program.h"
#include "driver/device/device.h"
#include "driver/hardware/kernel_calls.h"
#include "driver/hardware/mesh_draws.h"
#include "driver/hardware/primitive_state_words.h"
#include "driver/programs/dirty_arguments.h"
#include "driver/programs/fragment_variant.h"
#include "driver/programs/tile_variants.h"
#include "driver/programs/vertex_variant.h"
#include "driver/render/tile_programs.h"
#include "platform/gantrel/command_storage.h"

namespace Zarn {
namespace {

ESLStateLoadEncoderGen1::SpecLM tileMemoryOf(const Framebuffer& framebuffer) {
    const auto& geometry = framebuffer.geometry;
    ESLStateLoadEncoderGen1::SpecLM memory;
    // The size of the image block is passed in units of 4 bytes: 16 bytes become 4.
    memory.setFragmentImageBlockData(
        {geometry.imageBlockBytes / 4, framebuffer.config.compilerConfig.colorSampleCount,
         geometry.tileWidth, geometry.tileHeight},
        framebuffer.storage.extraBytes);
    return memory;
}

std::uint64_t changedArguments(const StageDirtyBits& stage, const UserProgramVariant& program,
                               const ArgumentMask& changes) {
    // This runs for every draw, so the program's arguments are looked at only if something was
    // set.
    return changes.any() ? changedArguments(stage, program.arguments, changes) : 0;
}

}  // namespace

DataBufferConfigurations renderDataBufferConfigs(const ZarnGPUCoreConfig& cores) {
    constexpr std::uint32_t usage = resourceUsageRead, usageFragments = resourceUsageFragmentRead,
                            usageGeometry = resourceUsageEveryStageRead;
    const auto link = streamReserve(cores.tilingSaveBlocks);
    DataBufferConfigurations pools{};
    // Pools that get no entry below keep nothing free.
    for (auto& pool : pools) pool.minimumFree = 0;
    for (const auto stream : {poolRenderStream, poolRenderPatchStream, poolRenderRangeStream}) {
        pools[stream] = {8192, link, 16, usage};
    }
    for (const auto pool :
         {poolRecords, poolPrograms, poolScissorIndices, poolRangeRecords, poolProxyResource}) {
        pools[pool] = {8192, 0, 0, usage};
    }
    for (const auto pool : {poolFragmentTables, poolFragmentPrograms, poolDepthBias, poolScissors,
                            poolFragmentArguments}) {
        pools[pool] = {8192, 0, 0, usageFragments};
    }
    pools[poolArguments] = {8192, link, 0, usage};
    pools[poolVisibilityClears] = {8192, 0, 2, usage};
    pools[poolRateMapPatches] = {8192, 0, 4, usage};
    for (const auto stream : {poolObjectStream, poolMeshStream, poolSetupStream}) {
        pools[stream] = {8192, 512, 28, usage};
    }
    // Copies the entry made by the loop above, so it has to stay behind it.
    pools[poolRecordedLaunches] = pools[poolObjectStream];
    pools[poolGeometryState] = {8192, 0, 0, usageGeometry};
    pools[poolPrimitiveState] = {8192, link, 0, resourceUsagePrimitiveState};

    // A block ends with the group of draws in it.
    const auto group = std::uint32_t(
        meshDrawsOfGroup(cores.tilingSaveBlocks) * sizeof(MeshDrawRecord) + sizeof(std::uint64_t));
    // The three sizes add up to `meshDrawBlockBytes`. The first has room for a whole group of
    // draws and 8 bytes more, so a larger group leaves less for the second.
    pools[poolMeshDraws] = {group, meshDrawBlockBytes - meshDrawBlockEnd - group, meshDrawBlockEnd,
                            usage};
    return pools;
}

// Keeps references, so the common context and the framebuffer must outlive the loader.
// `tileMemory` is worked out once, and later changes to the framebuffer don't reach it.
RenderUSCStateLoader::RenderUSCStateLoader(ContextCommon& common, const Framebuffer& framebuffer)
    : tileMemory(tileMemoryOf(framebuffer)),
      _common(common),
      _framebuffer(framebuffer),
      _buffers(common.buffers) {}

// ---- Programs of draws

std::uint64_t RenderUSCStateLoader::extractProgramVariantArgumentDirtyBits(
    const VertexProgramVariant* vertex, const ArgumentMask& vertexChanges,
    const FragmentProgramVariant* fragment, const ArgumentMask& fragmentChanges) {
    // The bits of both stages share one word. A stage without a program adds none, even if
    // arguments were set for it.
    std::uint64_t groups = 0;
    if (vertex) groups |= changedArguments(vertexDirtyBits, *vertex, vertexChanges);
    if (fragment) groups |= changedArguments(fragmentDirtyBits, *fragment, fragmentChanges);
    return groups;
}

std::uint64_t RenderUSCStateLoader::write(const LoadableProgram& program, const ProgramPlace& place,
                                          const StageTables& tables) {
    const auto& encoder = program.variant.loadState.encoder;
    // Programs that are not vertex programs share the memory of the pass's tiles and are told its
    // layout. Vertex programs bring their own local memory in their header.
    const bool runsOnTiles = programType(encoder.variant()) != ProgramType::vertex;
    const auto written = writeProgram(
        place, program, runsOnTiles ? tileMemory : encoder.header().localMemory, tables);
    // The tracker needs the place where the copy ended up, so it comes after the writing.
    tracker.append(program.variant, written);
    return written.gpu;
}

RenderUSCStateLoader::VertexToken* RenderUSCStateLoader::emitVertexProgram(
    const LoadableProgram& program, const VertexToken& token, const StageTables& tables,
    eZarnDataBufferPools stream) {
    const auto place = placeProgram(_buffers, {poolRecords, poolPrograms}, program);
    const auto address = write(program, place, tables);
    // The address goes into the copy in the stream, and the caller's token stays as it was. The
    // copy is returned so that callers can fill in more, as the one for pipelines does with the
    // number of views.
    auto* const sent = _buffers.writeStream(stream, token);
    sent->program.set<VertexStageProgram::Address>(address);
    return sent;
}

std::uint64_t RenderUSCStateLoader::emitFragmentProgram(const LoadableProgram& program,
                                                        const StageTables& tables) {
    // The core mode decides which pool takes the arguments; the program's own pool is the same in
    // both cases.
    const auto arguments = _buffers.coreMode == 0 ? poolFragmentArguments : poolFragmentTables;
    return write(program, placeProgram(_buffers, {arguments, poolFragmentPrograms}, program),
                 tables);
}

void RenderUSCStateLoader::emitVertexProgram(const VertexProgramVariant& program,
                                             const StageTables& tables, std::uint32_t viewCount,
                                             bool rasterizes, unsigned provokingVertexMode,
                                             eZarnDataBufferPools stream) {
    // `viewCount` must be at least 1, because it is stored less one: 2 views are stored as 1, and
    // 0 would wrap around.
    emitVertexProgram(program, program.token(rasterizes, provokingVertexMode), tables, stream)
        ->amplification.set<VertexStageAmplification::ViewsMinusOne>(viewCount - 1);
}

void RenderUSCStateLoader::emitFragmentProgram(const PixelProgramVariant& program,
                                               const ProgramVaryingTable& inputs,
                                               const StageTables& tables,
                                               unsigned provokingVertexMode) {
    // The program is written first because the state words need its address. Both addresses go
    // into the copy that was sent, so the words in the variant can serve other draws.
    const auto address = emitFragmentProgram(program, tables);
    auto* const sent = sendState(program.stateWords);
    sent->program.set<FragmentStageProgram::Address>(address);
    sent->inputs.set<FragmentStageInputs::Address>(inputs.address(provokingVertexMode));
}

FragmentStateWords RenderUSCStateLoader::emitTileProgram(const TileProgramVariant& program,
                                                         const StageTables& tables) {
    // Changes a local copy, since the variant's words are used again by later calls. Nothing is
    // sent here.
    auto words = program.stateWords;
    words.inputs.set<FragmentStageInputs::Address>(program.varyingTable->address(0));
    words.program.set<FragmentStageProgram::Address>(emitFragmentProgram(program, tables));
    return words;
}

void RenderUSCStateLoader::useProgram(const ProgramVariant& program, SpillInfoGen2& spill) {
    // The program is made known to the context and its spill needs are added to the caller's
    // `spill`. This has to happen before `spill` is encoded.
    _common.useProgram(program);
    spill.checkSpillParams(program.spill());
}

// ---- Programs of tiles

template <class Program, class Key>
RenderUSCStateLoader::TileProgram<Program, Key> RenderUSCStateLoader::placeTileProgram(
    const Program& program, const Key& pass, SpillInfoGen2& spill) {
    // Only takes room and writes nothing there yet. The result keeps pointers to the program and
    // the key, so both must live until the arguments are written.
    useProgram(program, spill);
    return {&program, &pass,
            placeProgram(_buffers, {poolFragmentTables, poolFragmentPrograms}, program)};
}

void RenderUSCStateLoader::emitBackgroundObjectArguments(const BackgroundObject& background) {
    auto table = _framebuffer.backgroundArguments();
    auto driver = _framebuffer.backgroundDriverArguments();
    // The state to resume from belongs to this key, so the background and the resume program each
    // get their own driver arguments.
    driver.resume = {background.pass->drawBuffers, background.pass->state};

    StageTables tables{{},      &table.textureTable, nullptr, &table.samplerTable,
                       nullptr, &driver.section};
    // The arrays point into the two local tables, so `write` has to read them before this function
    // returns. The images and the sampler are parts of `table`, which is also passed whole.
    auto& arrays = tables.sources.arrays;
    arrays[DriverArgumentOffset::driver] = {&driver, sizeof driver};
    arrays[DriverArgumentOffset::program] = {&table, sizeof table};
    arrays[DriverArgumentOffset::textures] = {&table.images, sizeof table.images};
    arrays[DriverArgumentOffset::samplers] = {&table.sampler, sizeof table.sampler};
    write(*background.program, background.place, tables);
}

namespace {

// Takes a reference because the result points into the table, which must live until the program is
// written. Each source is the same whole table.
StageTables stageTables(EndOfTileDriverArgumentTable& table) {
    auto& [readTextures, writtenTextures, samplers] = table.loaderAddresses;
    StageTables tables{{}, &readTextures, &writtenTextures, &samplers, nullptr, &table.section};
    tables.sources.arrays.fill({&table, sizeof table});
    return tables;
}

}  // namespace

void RenderUSCStateLoader::emitEndOfTileArguments(const EndOfTile& end,
                                                  EndOfTileDriverArgumentTable table) {
    // The table came by value, so this state reaches no other end-of-tile program.
    table.split = end.pass->state;
    write(*end.program, end.place, stageTables(table));
}

FragmentStateWords RenderUSCStateLoader::emitSoftwareEndOfTile(const TileProgramVariant& program) {
    auto table = _framebuffer.endOfTileArguments();
    // The framebuffer must have a software end of tile, since its key is dereferenced unchecked.
    table.split = _framebuffer.endOfTile.software->state;
    return emitTileProgram(program, stageTables(table));
}

void RenderUSCStateLoader::noticePixels(const FragmentProgramVariant& program) {
    // Later programs change nothing, even if their reserved bits differ from the first one's.
    if (_passMask) return;
    _passMask = program.passRules.reservedBits == 0 ? PassControlMaskType::whole
                                                    : PassControlMaskType::besideImageBlock;
}

void RenderUSCStateLoader::setupRenderCommand(const TilePrograms& programs, bool isFirst,
                                              SpillInfoGen2& spill) {
    const auto& [background, resume] = std::tie(_framebuffer.background, _framebuffer.resume);
    const auto& [full, split, software, late] = _framebuffer.endOfTile;
    // The resume program is always placed. The background shares its place, unless the record
    // begins the pass and the two keys differ. The end of tile shares with its split form in the
    // same way, so a record has between two and four places.
    _background = _resume = placeTileProgram(programs.resume, resume, spill);
    if (isFirst && !(background == resume)) {
        _background = placeTileProgram(programs.background, background, spill);
    }
    _endOfTile = _splitEndOfTile = placeTileProgram(programs.splitEndOfTile, split, spill);
    if (!(full == split)) _endOfTile = placeTileProgram(programs.endOfTile, full, spill);
}

void RenderUSCStateLoader::merge(const RenderUSCStateLoader& other) {
    // The mask found here came first and stays. The other's counts only if this loader has seen no
    // pixels.
    if (!_passMask) _passMask = other._passMask;
}

void RenderUSCStateLoader::replaceEndOfTile(const EndOfTileProgramVariant& program,
                                            SpillInfoGen2& spill) {
    // Takes new room and leaves the old place unused. The key now points to `full`, so
    // `emitDriverProgramArguments` writes this program apart from the split one, even if they
    // shared a place before.
    _endOfTile = placeTileProgram(program, _framebuffer.endOfTile.full, spill);
}

TileWords RenderUSCStateLoader::tileWords(bool hasVisibilityGroup) const {
    // A visibility group goes before whatever the pixels asked for. With no pixels seen, the mask
    // is `whole`.
    const auto mask = hasVisibilityGroup ? PassControlMaskType::none
                                         : _passMask.value_or(PassControlMaskType::whole);
    const auto begin = [&](const BackgroundObject& background) {
        return background.program->words(background.place.program.gpu, mask, *background.pass);
    };
    const auto end = [](const EndOfTile& end) { return end.program->words(end.place.program.gpu); };
    // Rounded up, so a part of a block takes a whole one: two and a half blocks of storage become
    // 3.
    const auto blocks = divideUp(_framebuffer.storage.totalBytes, TileMemory::blockBytes);
    return {begin(_background), end(_endOfTile), begin(_resume), end(_splitEndOfTile),
            TileMemory().set<TileMemory::Blocks>(blocks)};
}

void RenderUSCStateLoader::emitDriverProgramArguments() {
    emitBackgroundObjectArguments(_resume);
    // This compares pointers to keys, not the keys. They are equal just when both share one place,
    // which would otherwise be written twice.
    if (_background.pass != _resume.pass) emitBackgroundObjectArguments(_background);
    emitEndOfTileArguments(_splitEndOfTile, _framebuffer.endOfTileArguments());
    if (_endOfTile.pass != _splitEndOfTile.pass) {
        emitEndOfTileArguments(_endOfTile, _framebuffer.endOfTileArguments());
    }
}

void RenderUSCStateLoader::setupResolveCommand(Zarn3DCommandCommonRec& record,
                                               const BackgroundObjectProgramVariant& background,
                                               const EndOfTileProgramVariant& endOfTile) {
    // The placed programs point to these local keys, so everything that reads them has to happen
    // before the function returns.
    const BackgroundObjectProgramKey loadsNothing;
    const EndOfTileProgramKey storesNothing;
    SpillInfoGen2 spill;
    const auto begin = placeTileProgram(background, loadsNothing, spill);
    const auto end = placeTileProgram(endOfTile, storesNothing, spill);
    record.background =
        background.words(begin.place.program.gpu, PassControlMaskType::whole, loadsNothing);
    // No split follows here, so all entries of the record get the same words.
    std::ranges::fill(record.endOfTile, endOfTile.words(end.place.program.gpu));
    emitBackgroundObjectArguments(begin);
    emitEndOfTileArguments(end, {});
    // `spill` is local and covers just these two programs, so it is encoded here, after both were
    // placed.
    spill.encode(record.spill, _common.device.compiler->utilityPrograms.utility);
}

void RenderUSCStateLoader::setupBlitCommand(Zarn3DCommandCommonRec& record,
                                            std::uint64_t encoderIdentifier, SpillInfoGen2& spill) {
    const auto& [background, resume] = std::tie(_framebuffer.background, _framebuffer.resume);
    const auto& [full, split, software, late] = _framebuffer.endOfTile;
    auto& programs = *_common.device.tilePrograms;
    const auto first = programs.find(background, resume, encoderIdentifier).whole;
    const auto last = programs.find(full, split, encoderIdentifier).whole;
    auto& shared = _common.commandBuffer.sharedPrograms;
    // The locals end with this function while the GPU still has to run both programs, so the
    // command buffer keeps them.
    shared.insert(shared.end(), {first, last});

    // Only the keys for beginning the pass and for its full end are used, and nothing is placed
    // for going on after a split.
    const auto begin = placeTileProgram(*first, background, spill);
    const auto end = placeTileProgram(*last, full, spill);
    record.background =
        first->words(begin.place.program.gpu, PassControlMaskType::whole, background);
    std::ranges::fill(record.endOfTile, last->words(end.place.program.gpu));
    // The same rounding as in `tileWords`, but written straight into the record. The caller's
    // `spill` has both programs by now and is left for the caller to encode.
    record.tileMemory.set<TileMemory::Blocks>(
        divideUp(_framebuffer.storage.totalBytes, TileMemory::blockBytes));
    emitBackgroundObjectArguments(begin);
    emitEndOfTileArguments(end, _framebuffer.endOfTileArguments());
}

}  // namespace Zarn
