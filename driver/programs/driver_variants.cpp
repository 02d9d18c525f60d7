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

std::uint8_t firstArgument(const CorvicDeserializedReply& reply) {
    const auto arguments = ProgramTables(reply).program.vector<MetadataTable>(ProgramField::values);
    return arguments.empty() ? 0 : arguments[0].u8(0);
}

/// Nobody reads the outputs of a program whose primitives are not rasterized, and the driver draws
/// one view only.
VertexOutputs describeOutputs(const ProgramTables& tables, bool rasterizes) {
    VertexOutputs outputs(tables);
    VaryingWords varyings;
    if (rasterizes) std::ranges::copy(outputs.varyings.all, varyings.all);
    outputs.varyings = varyings;
    return outputs;
}

/// The state-load program must be finished before words are made of it.
const ESLStateLoadEncoderGen1& finish(ProgramVariantESLState& state) {
    state.finish();
    return state.encoder;
}

}  // namespace

// ---- Vertex programs

const DriverVertexProgramVariant::Kind DriverVertexProgramVariant::passthrough{
    ArgumentTables::passthroughVertexLayout, ownTable<Fenwo::PassthroughVertexArgumentTable>, 0,
    true};
const DriverVertexProgramVariant::Kind DriverVertexProgramVariant::clearVisibility{
    ArgumentTables::clearVisibilityLayout, ownTable<Fenwo::ClearVisibilityArgumentTable>, 22,
    false};

std::unique_ptr<const DriverVertexProgramVariant> DriverVertexProgramVariant::make(
    Device& device, const CorvicDeserializedReply& reply, const Kind& kind) {
    const ValueSource address[] = {{kind.addressKind ? kind.addressKind : firstArgument(reply),
                                    DriverArgumentOffset::driver, 0, 0, 2}};
    const ProgramStage stage{ProgramType::vertex, kind.layout, kind.arguments, address};
    return buildDriverVariant(reply, stage, [&](const auto& program, auto arguments) {
        return std::unique_ptr<const DriverVertexProgramVariant>(
            new DriverVertexProgramVariant(device, program, kind, std::move(arguments),
                                           describeOutputs(program.tables, kind.rasterizes)));
    });
}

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
    visit(outputResource());
}

// ---- Fragment programs

std::unique_ptr<const DummyFeedbackFragmentProgramVariant>
DummyFeedbackFragmentProgramVariant::make(Device& device, const CorvicDeserializedReply& reply) {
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
    loadState.encoder.patchFragmentHeader(fragment.u32(FragmentField::outputValue) != 0, false, 0);
    loadState.finish();
    stateWords = fragmentStateWords(loadState.encoder, uniformRegisters, false,
                                    tables.program.u8(ProgramField::fragmentStateCode));
    // As if it discarded pixels by what it reads, so that the hardware has to run it in time.
    pass = FragmentPassRules{.mode = 1, .readsTargets = true}.derive({}, false);
    outputSelects.set<FragmentOutputSelects::AnyInput>();
}

}  // namespace Zarn
