/*
 * Builds the variants of the driver's own programs: vertex programs that a Kind tells apart, a
 * dummy fragment program and one that draws blits. Each make passes buildDriverVariant a stage,
 * with its layout and value sources, and a callback that constructs the variant from the parsed
 * program and its gathered arguments. The constructors finish the load state first and then derive
 * hardware words from its encoder. The value lists name places by word offset, so they must change
 * together with the table structs they describe.
 */
#include "driver/programs/driver_variants.h"

#include <algorithm>

#include "driver/device/device.h"
#include "driver/programs/build_driver_variant.h"
#include "driver/programs/render_metadata.h"

namespace Zarn {
namespace {

/// There is no table but this one, and nothing to say about resources.
template <class Table>
constexpr ArgumentStage ownTable{sizeof(Table) / 8, 0, sizeof(Table) / 8, {}, {}, false};

// Read straight from the reply, because the vertex make needs the number for its stage before
// buildDriverVariant runs. A program without arguments gives 0.
std::uint8_t firstArgument(const CorvicDeserializedReply& reply) {
    const auto arguments = ProgramTables(reply).program.vector<MetadataTable>(ProgramField::values);
    return arguments.empty() ? 0 : arguments[0].u8(0);
}

/// The driver draws one view only.
VertexOutputs describeOutputs(const ProgramTables& tables, bool hasVaryings) {
    VertexOutputs outputs(tables);
    VaryingWords varyings;
    // Only the words in all survive, and only if somebody reads the varyings. The rest of
    // VaryingWords falls back to its defaults, whatever the program's metadata says.
    if (hasVaryings) std::ranges::copy(outputs.varyings.all, varyings.all);
    outputs.varyings = varyings;
    return outputs;
}

/// The state-load program must be finished before words are made of it.
const ESLStateLoadEncoderGen1& finish(ProgramVariantESLState& state) {
    state.finish();
    // A reference into the state, not a copy, so it must not outlive the variant.
    return state.encoder;
}

}  // namespace

// ---- Vertex programs

namespace {

using Argument = DriverArgumentOffset;

/// The number of a value is its place in the table, in words of 32 bits.
constexpr ValueSource fastClearValues[] = {{22, Argument::program, 1, 0, 2}};
// Two words from word 0: the 64-bit results address. The number 22 has another source in
// fastClearValues, so a number means something only within its own list.
constexpr ValueSource clearVisibilityValues[] = {{22, Argument::driver, 0, 0, 2}};
/// Of `BlitVertexDriverTable`.
constexpr ValueSource blitPointValues[] = {
    {51, Argument::driver, 0, 0, 2},   // addresses
    {52, Argument::driver, 0, 2, 2},   //
    {69, Argument::driver, 0, 6, 1},   // texels
    {67, Argument::driver, 0, 7, 1},   //
    {71, Argument::driver, 0, 8, 1},   //
    {103, Argument::driver, 0, 9, 1},  // commands
    {104, Argument::driver, 0, 10, 1},
};
/// Of `TileDispatchVertexArgumentTable`.
constexpr ValueSource tileDispatchValues[] = {
    {95, Argument::driver, 0, 0, 1},    // tile size
    {96, Argument::driver, 0, 1, 1},    //
    {54, Argument::driver, 0, 2, 2},    // extents
    {55, Argument::driver, 0, 4, 2},    //
    {56, Argument::driver, 0, 6, 2},    // numbers of tiles
    {57, Argument::driver, 0, 8, 2},    //
    {115, Argument::driver, 0, 10, 2},  // first tile
    {116, Argument::driver, 0, 12, 2},  //
    {117, Argument::driver, 0, 14, 1},  // layer
    {53, Argument::driver, 0, 15, 1},   //
    {64, Argument::driver, 0, 16, 2},   // address of the values themselves
};

}  // namespace

// A Kind holds references and a span, so what it names must outlive each use of it. The empty list
// here makes the first argument the address of the vertices.
const DriverVertexProgramVariant::Kind DriverVertexProgramVariant::passthrough{
    ArgumentTables::passthroughVertexLayout,
    ownTable<Fenwo::PassthroughVertexArgumentTable>,
    {},
    true,
    true};
const DriverVertexProgramVariant::Kind DriverVertexProgramVariant::clearVisibility{
    ArgumentTables::clearVisibilityLayout, ownTable<Fenwo::ClearVisibilityArgumentTable>,
    clearVisibilityValues, false, false};
// The table has 72 bytes, so ownTable counts 9 entries of 8 bytes. The last is the values address:
// entry 8, byte 64, word 16 in the list above.
const DriverVertexProgramVariant::Kind DriverVertexProgramVariant::tileDispatch{
    ArgumentTables::tileDispatchVertexLayout, ownTable<TileDispatchVertexArgumentTable>,
    tileDispatchValues, true, false};
// The only kind whose value does not come from Argument::driver.
const DriverVertexProgramVariant::Kind DriverVertexProgramVariant::fastClear{
    ArgumentTables::blitFastClearVertexLayout, ownTable<Fenwo::BlitFastClearVertexArgumentTable>,
    fastClearValues, false, false};
// Takes blitVertexArguments instead of ownTable, since textures and samplers come beside the
// driver's table. The two flags are independent: varyings are kept here without rasterizing, and
// tileDispatch has it the other way round.
const DriverVertexProgramVariant::Kind DriverVertexProgramVariant::blit{
    ArgumentTables::blitVertexLayout, blitVertexArguments, blitPointValues, false, true};

std::unique_ptr<const DriverVertexProgramVariant> DriverVertexProgramVariant::make(
    Device& device, const CorvicDeserializedReply& reply, const Kind& kind) {
    // If the first argument has number 5, the entry reads {5, driver, 0, 0, 2}: the 64 bits at the
    // start of the table. The array is local, so the stage that refers to it is good only during
    // this call.
    const ValueSource address[] = {{firstArgument(reply), Argument::driver, 0, 0, 2}};
    const ProgramStage stage{ProgramType::vertex, kind.layout, kind.arguments,
                             kind.values.empty() ? address : kind.values};
    return buildDriverVariant(reply, stage, [&](const auto& program, auto arguments) {
        // The constructor is private, which rules out make_unique.
        return std::unique_ptr<const DriverVertexProgramVariant>(
            new DriverVertexProgramVariant(device, program, kind, std::move(arguments),
                                           describeOutputs(program.tables, kind.hasVaryings)));
    });
}

// Bases are initialized before members, so loadState exists when the initializer of token finishes
// it. It has to happen there, because token is const and cannot be assigned in the body.
DriverVertexProgramVariant::DriverVertexProgramVariant(Device& device,
                                                       const CompiledProgram& program,
                                                       const Kind& kind, ProgramArguments arguments,
                                                       const VertexOutputs& outputs)
    : ProgramVariant(device, kind.layout, program, {}, false),
      VertexOutputState(device.heaps->generic, outputs),
      arguments(std::move(arguments)),
      token(finish(loadState), outputs.config, kind.rasterizes, 0, false) {}

void DriverVertexProgramVariant::enumResources(
    const std::function<void(GantrelTellanResource&)>& visit) const {
    ProgramVariant::enumResources(visit);
    // The outputs have memory of their own in the generic heap, which the base class does not know
    // of.
    visit(outputResource());
}

// ---- Fragment programs

std::unique_ptr<const DummyFeedbackFragmentProgramVariant>
DummyFeedbackFragmentProgramVariant::make(Device& device, const CorvicDeserializedReply& reply) {
    // No values at all, and unlike in the vertex make no address is put in their place.
    static constexpr ProgramStage stage{ProgramType::fragment,
                                        ArgumentTables::dummyFeedbackLayout,
                                        ownTable<Fenwo::ClearVisibilityArgumentTable>,
                                        {}};
    return buildDriverVariant(reply, stage, [&](const auto& program, auto arguments) {
        return std::unique_ptr<const DummyFeedbackFragmentProgramVariant>(
            new DummyFeedbackFragmentProgramVariant(device, program, std::move(arguments)));
    });
}

DummyFeedbackFragmentProgramVariant::DummyFeedbackFragmentProgramVariant(
    Device& device, const CompiledProgram& program, ProgramArguments arguments)
    : ProgramVariant(device, ArgumentTables::dummyFeedbackLayout, program, {}, false),
      arguments(std::move(arguments)) {
    const auto& tables = program.tables;
    const auto fragment = tables.root.table(RenderTable::fragment);
    // Must precede finish, so that the state words made afterwards come from an encoder with the
    // patched header.
    loadState.encoder.patchFragmentHeader(fragment.u32(FragmentField::outputValue) != 0, false, 0);
    loadState.finish();
    stateWords = fragmentStateWords(loadState.encoder, uniformRegisters, false,
                                    tables.program.u8(ProgramField::fragmentStateCode));
    // As if it discarded pixels by what it reads, so that the hardware has to run it in time.
    pass = FragmentPassRules{.mode = 1, .readsTargets = true}.derive({}, false);
    outputSelects.set<FragmentOutputSelects::AnyInput>();
}

namespace {

/// Of `BlitFragmentDriverTable`.
constexpr ValueSource blitDrawValues[] = {
    {64, Argument::driver, 0, 14, 2},  // address of the values themselves
    {65, Argument::driver, 0, 1, 1},  {66, Argument::driver, 0, 2, 1},
    {67, Argument::driver, 0, 3, 1},  {68, Argument::driver, 0, 4, 1},
    {69, Argument::driver, 0, 0, 1},  {70, Argument::driver, 0, 5, 1},
    {77, Argument::driver, 0, 6, 1},  {78, Argument::driver, 0, 7, 1},
    {79, Argument::driver, 1, 8, 1},  {80, Argument::driver, 0, 10, 1},
    {81, Argument::driver, 0, 11, 1}, {82, Argument::driver, 0, 12, 1},
};
// Shared by make and the constructor, so both use the same layout. Word 14 is byte 56 of the
// 64-byte table, where MipmapDriverTable has its values address too.
constexpr ProgramStage blitDraws{ProgramType::fragment, ArgumentTables::blitFragmentLayout,
                                 blitFragmentArguments, blitDrawValues};

}  // namespace

std::unique_ptr<const BlitFragmentProgramVariant> BlitFragmentProgramVariant::make(
    Device& device, const CorvicDeserializedReply& reply,
    const _CorvicDrawBufferState& drawBuffers) {
    return buildDriverVariant(reply, blitDraws, [&](const auto& program, auto arguments) {
        auto varyings = ProgramVaryingTable::make(device.heaps->code, program,
                                                  ProgramVaryingTable::Outputs::inFixedSlots);
        // Without a varying table there is no variant, since the constructor reads counts and
        // address from it unchecked.
        return std::unique_ptr<const BlitFragmentProgramVariant>(
            varyings ? new BlitFragmentProgramVariant(device, program, std::move(arguments),
                                                      std::move(varyings), drawBuffers)
                     : nullptr);
    });
}

BlitFragmentProgramVariant::BlitFragmentProgramVariant(
    Device& device, const CompiledProgram& program, ProgramArguments arguments,
    std::unique_ptr<const ProgramVaryingTable> varyings, const _CorvicDrawBufferState& drawBuffers)
    : ProgramVariant(device, blitDraws.layout, program, {}, false),
      arguments(std::move(arguments)),
      _varyings(std::move(varyings)) {
    const auto& tables = program.tables;
    loadState.finish();
    // Assigns the whole of stateWords, so the counts and the address of the varyings can only be
    // set after it.
    stateWords = fragmentStateWords(loadState.encoder, uniformRegisters, false,
                                    tables.program.u8(ProgramField::fragmentStateCode));
    stateWords.needs.set<FragmentStageNeeds::Inputs>(_varyings->counts[0])
        .set<FragmentStageNeeds::MoreInputs>(_varyings->counts[1]);
    // Points into memory that _varyings owns, so the table has to live as long as these words are
    // in use.
    stateWords.inputs.set<FragmentStageInputs::Address>(_varyings->address(0));
    // One sample is stored as 0 and gives false; four are stored as 2 and give true.
    const bool multisampled = drawBuffers.common.get<DrawBuffersInCommon::SampleCountLog2>() != 0;
    // Combines the program's own rules with the draw buffers, so the words fit the state that was
    // passed to make and another state may need another variant.
    pass = FragmentPassRules::read(program).derive(getShaderPassInfo(tables, drawBuffers, 0),
                                                   multisampled);
}

void BlitFragmentProgramVariant::enumResources(
    const std::function<void(GantrelTellanResource&)>& visit) const {
    ProgramVariant::enumResources(visit);
    // The table may have no resource, and then only those of the base class are visited.
    if (auto* const memory = _varyings->memory().resource()) visit(*memory);
}

}  // namespace Zarn
