/*
 * Has the render state loader write programs and arguments for draws and tiles, then follows the
 * addresses in the written words to check what a GPU would read. Draw tests fill the binding
 * tables, reserve room in a pool to learn where the next words will land, emit a program and read
 * the words back. From there they reach the argument block, either through the address the loader
 * leaves in the table or through the first load of the copied state-load program. Tile tests set
 * the loader up for a command first and then ask it for the words of background and end-of-tile
 * programs. Further tests cover pool sizes, the dirty groups a change of arguments causes, and
 * what the tracker hands to tools.
 */
#include "driver/render/state_loader.h"

#include "driver/device/deferred_setup.h"
#include "driver/programs/fragment_variant.h"
#include "driver/programs/tile_variants.h"
#include "driver/programs/vertex_variant.h"
#include "driver/submission/pool_configurations.h"
#include "tests/programs/described_program.h"
#include "tests/render/open_pass.h"

namespace Zarn {
namespace {

class RenderLoader : public OpenPass {
protected:
    std::unique_ptr<VertexProgramVariant> vertexProgram(platform::FunctionDescription function) {
        // The stage is set here, so tests describe only what a function reads and writes.
        function.type = TLQFunctionTypeVertex;
        return VertexProgramVariant::make(*device->impl(), describedImage(std::move(function)), {});
    }
    std::unique_ptr<FragmentProgramVariant> fragmentProgram(
        platform::FunctionDescription function) {
        function.type = TLQFunctionTypeFragment;
        return FragmentProgramVariant::make(*device->impl(), describedImage(std::move(function)),
                                            {});
    }

    // The user part holds what tests set by slot, the driver part what the driver supplies. Slot
    // 31 of a vertex program is entry 0 of the driver's buffers.
    VertexBindings vertex{processOptions().bounds, device->impl()->deferred->nullTexture};
    FragmentBindings fragment{processOptions().bounds, device->impl()->deferred->nullTexture};
};

TEST_F(RenderLoader, PoolsHaveRoomForWhatPassesWrite) {
    using Row = std::array<std::uint32_t, 4>;
    // The expected numbers stand in the order minimumFree, linkReserve, tailReserve, usage. For
    // mesh draws the first two add up to 32760 in both cases: 29960 + 2800 without save blocks,
    // 26632 + 6128 with 20 of them. More save blocks thus move 3328 from the free part to the
    // reserve. A pool that rendering does not use has a row of zeros.
    const struct {
        std::uint32_t saveBlocks;
        eZarnDataBufferPools pool;
        Row expected;
    } cases[] = {
        {0, poolRenderStream, {8192, 128, 16, 1}},
        {1, poolRenderRangeStream, {8192, 384, 16, 1}},
        {1, poolFragmentTables, {8192, 0, 0, 4}},
        {1, poolArguments, {8192, 384, 0, 1}},
        {1, poolRateMapPatches, {8192, 0, 4, 1}},
        {1, poolComputeStream, {0, 0, 0, 0}},
        {1, poolSetupStream, {8192, 512, 28, 1}},
        {0, poolMeshDraws, {29960, 2800, 8, 1}},
        {20, poolMeshDraws, {26632, 6128, 8, 1}},
        {1, poolGeometryState, {8192, 0, 0, 21}},
        {1, poolPrimitiveState, {8192, 384, 0, 1024}},
    };
    for (const auto& [saveBlocks, pool, expected] : cases) {
        ZarnGPUCoreConfig cores;
        cores.tilingSaveBlocks = saveBlocks;
        const auto row = renderDataBufferConfigs(cores)[pool];
        EXPECT_EQ((Row{row.minimumFree, row.linkReserve, row.tailReserve, row.usage}), expected)
            << pool;
    }
}

/// A process can have several.
TEST_F(RenderLoader, EachGPUHasItsOwnPools) {
    static PoolConfigurations pools(renderDataBufferConfigs);
    ZarnGPUCoreConfig small{}, large{};
    large.tilingSaveBlocks = 20;
    const auto& ofSmall = pools.of(small);
    EXPECT_EQ(pools.of(large)[poolMeshDraws].minimumFree, 26632u);
    EXPECT_EQ(ofSmall[poolMeshDraws].minimumFree, 29960u);
    // Asking again must return the same object, so the rows of one GPU stay in place when those of
    // another are added. References like ofSmall may be kept.
    EXPECT_EQ(&pools.of(small), &ofSmall);
}

TEST_F(RenderLoader, DrawsNameTheirVertexProgram) {
    const auto program = vertexProgram({.buffers = {0, 31}, .values = {{.kind = 84}}});
    vertex.user.buffers[0] = 0x1122334455;
    vertex.driver.buffers[0] = 0x66778899;
    vertex.driver.viewCount = 2;
    // The reservation makes sure that 24 bytes, the six words checked below, fit into the current
    // block, and tells where they will go. The loader then writes at that same place.
    const auto token = context.buffers.reserve(poolRenderStream, 24).gpu;
    loader.emitVertexProgram(*program, vertex.tables, vertex.driver.viewCount, true, 1);

    const auto words = atAddress<std::array<std::uint32_t, 6>>(token);
    // The third word is compared with itself because it holds the address of a copy made just now.
    // The load at the end of the test checks it instead.
    EXPECT_EQ(words, (std::array<std::uint32_t, 6>{0x4000002E, 0x1002, words[2], 6, 1, 1}));
    // The loader leaves in driver.values an address 8 bytes past the first value. Here two buffers
    // take 16 bytes before the values, so driver.values is block + 24, and taking off 8 and then
    // 16 leads back to the block.
    const auto block = vertex.driver.values - 8 - program->arguments.values;
    EXPECT_EQ(atAddress<std::uint64_t>(block), 0x1122334455u);
    EXPECT_EQ(atAddress<std::uint64_t>(block + 8), 0x66778899u);
    EXPECT_EQ(atAddress<std::uint32_t>(block + 16), 2u);
    // The copy of the state-load program begins with the load of the block.
    const auto load = UniformLoad::fromRaw(atAddress<std::uint64_t>(words[2] & ~63u));
    EXPECT_EQ(load.get<UniformLoad::Address>(), block);
    EXPECT_EQ(faults(), std::vector<std::string>{});
}

/// States of textures and samplers, buffers, then values, without gaps.
TEST_F(RenderLoader, ArgumentsStandInOrder) {
    const auto program = vertexProgram({.buffers = {4, 31, 0},
                                        .textures = {2, 0},
                                        .samplers = {3},
                                        .values = {{.kind = 84}, {.kind = 84}}});
    auto& user = vertex.user;
    user.buffers[4] = 0x1122334455;
    user.buffers[0] = 0x2233445566;
    vertex.driver.buffers[0] = 0x66778899;
    user.textures[2].image = {1, 2, 3};
    user.textures[0].image = {4, 5, 6};
    user.samplers[3].state = 7;
    vertex.driver.viewCount = 8;
    loader.emitVertexProgram(*program, vertex.tables, vertex.driver.viewCount, true, 0);
    const auto block = vertex.driver.values - 8 - program->arguments.values;
    EXPECT_EQ(program->arguments.size, 88u);
    // Within a kind, arguments keep the order of the description, not that of the slots: texture 2
    // comes before texture 0, and buffer 4 before 31 before 0. Two textures take 48 bytes, the
    // sampler 8, three buffers 24 and two values 8, which makes 88. The last number is the view
    // count 8 twice, as two 32-bit values read at once.
    EXPECT_EQ((atAddress<std::array<std::uint64_t, 11>>(block)),
              (std::array<std::uint64_t, 11>{1, 2, 3, 4, 5, 6, 7, 0x1122334455, 0x66778899,
                                             0x2233445566, 0x800000008}));
}

TEST_F(RenderLoader, DrawsNameTheirFragmentProgram) {
    const auto program = fragmentProgram({.buffers = {0}, .writesColor = true});
    fragment.user.buffers[0] = 0x1122334455;
    const auto place = context.buffers.reserve(poolPrimitiveState, sizeof(FragmentStateWords)).gpu;
    loader.emitFragmentProgram(*program, *program->varyingTable, fragment.tables, 2);
    const auto words = atAddress<FragmentStateWords>(place);
    EXPECT_EQ(words.kinds.raw(), 0x800000u);
    EXPECT_EQ(words.needs.raw(), 0x1002u);
    // The 2 handed to emitFragmentProgram selects the entry of the varying table whose address the
    // draw must name.
    EXPECT_EQ(words.inputs.raw(), program->varyingTable->address(2));
    const auto block = fragment.driver.values - 8 - program->arguments.values;
    EXPECT_EQ(atAddress<std::uint64_t>(block), 0x1122334455u);

    // The word leads to the copy made for this draw. The offset of the header counts from the
    // start of the program, so it holds for the copy too.
    const auto copy = words.program.get<FragmentStageProgram::Address>();
    const auto header = copy + program->loadState.encoder.headerOffset();
    // 32 x 32 pixels of 4 bytes; samples take at least 8.
    EXPECT_EQ(atAddress<std::uint32_t>(header), 0x2010BD4Du);
}

/// Like the tables of the driver's own draws.
struct SmallTable {
    // The loader works on the layout of this struct: it writes the address of the values into the
    // first member and reads slot 31 from vertices, at byte 40 behind the gap. Moving a member
    // would make it read something else.
    std::uint64_t values = 0, gap08[4] = {}, vertices = 0x66778899;
};

TEST_F(RenderLoader, ProgramsOfTheDriverHaveATableOfTheirOwn) {
    const auto program = vertexProgram({.buffers = {31}, .values = {{.kind = 61}}});
    SmallTable table;
    const auto stream = context.buffers.reserve(poolRenderStream, 24).gpu;
    loader.emitDriverVertexProgram(*program, program->token(false, 0), table);
    // These are the first two words of DrawsNameTheirVertexProgram read as one number: 0x4000002E
    // in the low half and 0x1002 in the high half.
    EXPECT_EQ(atAddress<std::uint64_t>(stream), 0x10024000002Eu);
    // One buffer takes 8 bytes before the values, and the stored address lies another 8 past their
    // start, so 16 bytes back is the start of the block.
    EXPECT_EQ(atAddress<std::uint64_t>(table.values - 16), table.vertices);

    const auto shader = fragmentProgram({.buffers = {30}, .writesColor = true});
    const auto words = loader.emitDriverFragmentProgram(*shader, shader->stateWords, table);
    // The words are returned here, not written to a pool. They must name a new copy of the
    // program, because the original knows nothing of this table.
    EXPECT_NE(words.program, shader->stateWords.program);
    EXPECT_EQ(faults(), std::vector<std::string>{});
}

TEST_F(RenderLoader, StreamsGoOnInNewBlocks) {
    const auto program = vertexProgram({.buffers = {0}});
    const auto* const block = storage.blocks[poolRenderStream].resource;
    // The loop ends with the first draw that makes the stream move to another block, so the
    // crossing itself is among the draws checked for faults.
    while (storage.blocks[poolRenderStream].resource == block) {
        loader.emitVertexProgram(*program, vertex.tables, vertex.driver.viewCount, true, 0);
    }
    EXPECT_EQ(faults(), std::vector<std::string>{});
}

TEST_F(RenderLoader, OnlyWhatProgramsReadMakesThemChange) {
    const auto vertexFunction = vertexProgram({.buffers = {3}, .values = {{.kind = 84}}});
    const auto fragmentFunction =
        fragmentProgram({.textures = {1}, .values = {{.kind = 27, .words = 4}}});
    using Mask = SlotMask;
    // The masks say which slots have changed, and the result is the union of both stages. Changes
    // the vertex program reads always bring groups 13 and 14, those of the fragment program 43.
    // The remaining group tells the kind: 9 for vertex buffers, 11 for vertex flags, 39 for
    // fragment textures, 41 for fragment flags. The first two cases change nothing that is read
    // and give 0.
    const struct {
        ArgumentMask vertex, fragment;
        std::uint64_t groups;
    } cases[] = {
        {{}, {}, 0},
        {{.buffers = Mask::of({2, 4}), .textures = Mask::of({3})}, {.buffers = Mask::of({1})}, 0},
        {{.buffers = Mask::of({3})}, {}, slots({9, 13, 14})},
        {{.flags = Mask::of({7})}, {.textures = Mask::of({1})}, slots({11, 13, 14, 39, 43})},
        {{}, {.flags = Mask::of({0})}, slots({41, 43})},
    };
    for (const auto& [ofVertex, ofFragment, groups] : cases) {
        EXPECT_EQ(loader.extractProgramVariantArgumentDirtyBits(vertexFunction.get(), ofVertex,
                                                                fragmentFunction.get(), ofFragment),
                  groups);
    }
    // Texture 1 gave groups 39 and 43 above. Without a fragment program its changes must be
    // ignored, and the null pointer must not be followed.
    EXPECT_EQ(loader.extractProgramVariantArgumentDirtyBits(vertexFunction.get(), {}, nullptr,
                                                            {.textures = Mask::of({1})}),
              0u);
}

/// Nobody else would send the arguments of a function that the program calls.
TEST_F(RenderLoader, LinkedFunctionsReadArgumentsToo) {
    const auto program = vertexProgram({.buffers = {3}});
    auto linked = program->runtimeState(1);
    // The program itself reads only buffer 3. Once bit 5 is in the layout of its linked functions,
    // a change of buffer 5 must give the same groups as a buffer of its own.
    linked.globalBindingTableLayout.bindings.buffers = 1 << 5;
    program->updateWithRuntimeState(linked);
    EXPECT_EQ(loader.extractProgramVariantArgumentDirtyBits(
                  program.get(), {.buffers = SlotMask::of({5})}, nullptr, {}),
              slots({9, 13, 14}));
}

// ---- Programs of tiles

/// The state that a general program is given, and nothing else.
template <class Variant, class Key>
std::unique_ptr<Variant> tileProgram(Device& device, std::uint8_t kind, std::uint8_t words) {
    Key general;
    // Only the key of background programs has drawBuffers. End-of-tile programs keep the default
    // key.
    if constexpr (requires { general.drawBuffers; }) {
        general.state.template set<BackgroundObjectWord::General>();
        general.drawBuffers.common.template set<DrawBuffersInCommon::SpillsKnown>();
    }
    const auto image = describedImage({.values = {{.kind = kind, .words = words}}});
    CorvicDeserializedReply reply;
    EXPECT_TRUE(reply.deserialize(image->span()));
    return Variant::make(device, reply, general);
}

struct TwoPrograms {
    explicit TwoPrograms(Device& device)
        : background(tileProgram<BackgroundObjectProgramVariant, BackgroundObjectProgramKey>(
              device, 124, 10)),
          endOfTile(tileProgram<EndOfTileProgramVariant, EndOfTileProgramKey>(device, 129, 20)) {}
    // The same program serves the whole pass and its splits, so words that differ later can only
    // come from separate copies with different arguments.
    RenderUSCStateLoader::TilePrograms all() const {
        return {*background, *background, *endOfTile, *endOfTile};
    }
    const std::unique_ptr<BackgroundObjectProgramVariant> background;
    const std::unique_ptr<EndOfTileProgramVariant> endOfTile;
};

/// What the state-load program of such a program loads first.
template <class T>
T argumentsOf(const TileProgramWords& words) {
    // The first instruction of the state-load program is the load of its arguments. The address in
    // it leads to them, and T says how they are read.
    const auto program = words.program.get<TileProgramAddress::Address>();
    const auto load = UniformLoad::fromRaw(atAddress<std::uint64_t>(program));
    return atAddress<T>(load.get<UniformLoad::Address>());
}

TEST_F(RenderLoader, RecordsHaveTwoProgramsWhereSplitsMakeADifference) {
    const TwoPrograms programs(*device->impl());
    // When a pass is split, later parts must load what earlier parts stored. A clear therefore
    // needs a second background, but only if the first part is still to come; "cleared before"
    // loads in both cases. Contents that are neither loaded nor stored must still survive a split,
    // so "forgotten" differs at both ends.
    const struct {
        const char* what;
        std::uint64_t load, store;
        bool isFirst, beginsDifferently, endsDifferently;
    } cases[] = {
        {"kept", TLQLoadActionLoad, TLQStoreActionStore, true, false, false},
        {"cleared", TLQLoadActionClear, TLQStoreActionStore, true, true, false},
        {"cleared before", TLQLoadActionClear, TLQStoreActionStore, false, false, false},
        {"forgotten", TLQLoadActionDontCare, TLQStoreActionDontCare, true, true, true},
    };
    for (const auto& [what, load, store, isFirst, beginsDifferently, endsDifferently] : cases) {
        SCOPED_TRACE(what);
        // Each case changes its own copy of the descriptor, so no action leaks into the next case.
        auto descriptor = pass;
        descriptor.colorAttachments[0].loadAction = load;
        descriptor.colorAttachments[0].storeAction = store;
        const Framebuffer target(*device, {descriptor, {}}, 64, 64);
        RenderUSCStateLoader tiles(context, target);
        SpillInfoGen2 spill;
        tiles.setupRenderCommand(programs.all(), isFirst, spill);
        // The arguments have to be written before they are read back below through the addresses
        // in the words.
        tiles.emitDriverProgramArguments();
        const auto words = tiles.tileWords(false);

        EXPECT_EQ(words.background.program != words.splitBackground.program, beginsDifferently);
        EXPECT_EQ(words.endOfTile.program != words.splitEndOfTile.program, endsDifferently);
        EXPECT_EQ(words.memory.raw(), 4u);  // 32 x 32 pixels of 8 bytes

        // General programs learn what to do from their arguments.
        EXPECT_EQ(argumentsOf<_CorvicDrawBufferState>(words.splitBackground),
                  target.resume.drawBuffers);
        EXPECT_EQ(argumentsOf<EndOfTileState>(words.endOfTile), target.endOfTile.full.state);
    }
    EXPECT_EQ(faults(), std::vector<std::string>{});
}

/// Draws that are seen together write no units of their own.
TEST_F(RenderLoader, BackgroundsCoverWhatFragmentProgramsMayWrite) {
    const TwoPrograms programs(*device->impl());
    for (const bool hasVisibilityGroup : {false, true}) {
        SpillInfoGen2 spill;
        loader.setupRenderCommand(programs.all(), true, spill);
        const auto words =
            loader.tileWords(hasVisibilityGroup).splitBackground;  // loads the target
        // The comparison checks both ways: the mask must be 0 with a visibility group and anything
        // but 0 without one.
        EXPECT_EQ(words.needs.get<TileProgramNeeds::PassMask>() == 0, hasVisibilityGroup);
    }
}

TEST_F(RenderLoader, CommandsBehindPassesLeaveTilesAlone) {
    const TwoPrograms programs(*device->impl());
    auto& common = body->rendering.common;
    loader.setupResolveCommand(common, *programs.background, *programs.endOfTile);
    const auto& end = common.endOfTile;
    // A command behind the pass has no splits to tell apart, so both entries name one program. Its
    // arguments are the default state.
    EXPECT_EQ(end[0].program, end[1].program);
    EXPECT_EQ(argumentsOf<EndOfTileState>(end[0]), EndOfTileState{});
    EXPECT_EQ(faults(), std::vector<std::string>{});
}

// ---- Tools

TEST_F(RenderLoader, ToolsSeeTheStateLoadPrograms) {
    const auto program = vertexProgram({.name = "place"});
    const auto emit = [&] {
        loader.emitVertexProgram(*program, vertex.tables, vertex.driver.viewCount, true, 0);
    };
    TLQProgramAddressTables tables;
    TLQPipelineBinaries binaries;
    // Tables and binaries pile up over the calls, so the result is the total so far and not the
    // number just added.
    const auto handOver = [&](const std::string& name = {}) {
        loader.tracker.appendProgramAddressTables(*device->impl(), tables, binaries, name);
        return tables.size();
    };
    emit();
    // The tracker is still off, so this draw is not recorded, and turning the tracker on
    // afterwards must not bring it back.
    EXPECT_EQ(handOver(), 0u);
    loader.tracker.isEnabled = true;
    emit();
    emit();
    EXPECT_EQ(handOver(), 2u);
    EXPECT_EQ(handOver(), 2u) << "only once";
    emit();
    // A name replaces the usual type of the tables handed over in this call. The two from before
    // keep "vertex-sl".
    EXPECT_EQ(handOver("mine"), 3u);

    EXPECT_EQ(tables[1]->type, "vertex-sl");
    EXPECT_EQ(tables[2]->type, "mine");
    // Each emitted copy has a binary of its own under its type, in the order of the tables, so
    // entry 1 belongs to tables[1].
    const auto& binary = *binaries["vertex-sl"][1];
    EXPECT_EQ(binary.uniqueIdentifier, tables[1]->binaryUniqueId);
    ASSERT_EQ(binary.binary->size(), tables[1]->mappedSize);
    // The binary must hold the bytes that lie at the mapped address. Comparing the first 8 is
    // enough to tell a wrong address.
    EXPECT_EQ(std::memcmp(binary.binary->bytes(),
                          platform::gpu::arena().cpu(tables[1]->mappedAddress, 8), 8),
              0);
}

}  // namespace
}  // namespace Zarn
