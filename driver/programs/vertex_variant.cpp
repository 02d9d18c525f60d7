/*
 * Makes vertex programs ready to draw with. An image, or an existing variant to copy, becomes
 * program parts; their metadata gives the outputs, and from both come the state tokens. The tokens
 * are encoded for all combinations of provoking-vertex mode and rasterization up front, so a draw
 * just picks one by index. Programs with a load state for indirect command buffers get a second
 * set. Linking later changes the sampler code in the ordinary tokens, which is why a variant can
 * be cloned first.
 */
#include "driver/programs/vertex_variant.h"

#include "driver/device/device.h"
#include "driver/programs/dirty_arguments.h"
#include "driver/programs/render_metadata.h"

namespace Zarn {
namespace {

using Argument = DriverArgumentOffset;

/// Constants of the fixed functions, by their number.
constexpr std::uint8_t fixedFunctionValues[] = {167, 169, 183, 170, 171, 179, 168, 180, 181,
                                                182, 173, 174, 175, 176, 177, 178, 172};

/// Two of them depend on the draw.
constexpr std::uint8_t fixedFunctionValuesInCommand[] = {0, 0, 0, 30, 0, 31};

/// What the driver tells a vertex function about its draw.
constexpr ValueSource drawValues[] = {
    {60, Argument::driver, 0, 0, 1, 0, fixedFunctionValues, fixedFunctionValuesInCommand},
    {61, Argument::driver, 0, 166, 1},
    {64, Argument::driver, 0, 4, 2},  // address of the values themselves
    {74, Argument::driver, 0, 0, 1},
    {84, Argument::driver, 0, 184, 1},
    {85, Argument::driver, 0, 185, 1},
    {108, Argument::driver, 0, 186, 1},
    {118, Argument::driver, 0, 6, 2},
    {119, Argument::driver, 0, 8, 2},
};

constexpr ProgramStage stage{ProgramType::vertex, ArgumentTables::userVertexLayout, vertexArguments,
                             drawValues};

// The order of the loops is what token() relies on when it computes 2 * mode + rasterizes: mode 2
// with rasterization is the last of the six, at index 5.
std::vector<VertexProgramVariant::Token> makeTokens(const ESLStateLoadEncoderGen1& encoder,
                                                    const Fenwo::VsStateConfig& config,
                                                    bool customBorderColors) {
    std::vector<VertexProgramVariant::Token> tokens;
    for (const std::uint32_t provokingVertexMode : {0, 1, 2}) {
        for (const bool rasterizes : {false, true}) {
            tokens.emplace_back(encoder, config, rasterizes, provokingVertexMode,
                                customBorderColors);
        }
    }
    return tokens;
}

}  // namespace

VertexProgramVaryings::VertexProgramVaryings(const CorvicDeserializedReply& reply) {
    constexpr unsigned firstField = 3, secondField = 4;
    const auto varyings =
        reply.metadata(SectionGroup::loadMetadata).table(RenderTable::vertexVaryings);
    // Without the first field both strings stay empty; the second is not looked at.
    if (!varyings.has(firstField)) return;
    first = varyings.string(firstField);
    second = varyings.string(secondField);
}

// ---- Making

std::unique_ptr<VertexProgramVariant> VertexProgramVariant::clone() const {
    // Passes no image: the original stands in for it, and the stored request makes the copy answer
    // the same needs.
    return make(device, nullptr, _request, this);
}

std::unique_ptr<VertexProgramVariant> VertexProgramVariant::make(
    Device& device, Ref<platform::Data> image, const Request& request,
    const UserProgramVariant* original) {
    ProgramParts parts(device, std::move(image), request.program, stage, original,
                       request.isBehindMesh);
    // Checked before the outputs are read, as these need the tables of a complete program.
    if (!parts) return nullptr;
    return std::unique_ptr<VertexProgramVariant>(
        new VertexProgramVariant(parts, request, VertexOutputs(parts.program->tables)));
}

// The outputs are taken by value because they are used up here: the base class reads them first,
// then the locations are moved out, and the body still changes the configuration.
VertexProgramVariant::VertexProgramVariant(ProgramParts& parts, const Request& request,
                                           VertexOutputs outputs)
    : UserProgramVariant(parts),
      VertexOutputState(device.heaps->generic, outputs),
      dirtyGroups(
          getDirtyArguments(vertexDirtyBits, arguments, !parts.program->bindings.loads.empty())),
      varyings(parts.reply),
      outputLocations(std::move(outputs.moved)),
      _request(request) {
    const auto& tables = parts.program->tables;
    const auto tessellation = tables.loadRoot.table(RenderTable::tessellation);
    postTessellation = {tessellation.get<std::int8_t>(0), tessellation.get<std::int8_t>(2),
                        tessellation.get<std::int8_t>(5), tessellation.flag(6)};

    using Flags = Fenwo::VsStateConfig::OutputFlags;
    auto& config = outputs.config;
    // Must precede makeTokens, which encodes the configuration as it is at that moment.
    config.outputFlags.set<Flags::PrimitiveIdentifier>(request.passesPrimitiveIdentifier);
    loadState.finish();
    const bool customBorderColors = request.program.customBorderColors;
    _tokens = makeTokens(loadState.encoder, config, customBorderColors);
    if (const auto& indirect = loadState.executeIndirect) {
        // Overwrites the count in the shared configuration, so this has to follow the ordinary
        // tokens. Without an indirect load state the second set stays empty.
        config.uniformRegisters = indirect->uniformRegisters;
        _executeIndirectTokens = makeTokens(indirect->encoder, config, customBorderColors);
    }
}

void VertexProgramVariant::updateWithRuntimeState(const DynamicLoader::RuntimeState& linked) {
    require(linked);
    // The sampler code depends on the linked state, so it is set in the finished tokens instead of
    // encoding them again.
    for (auto& token : _tokens) {
        token.needs.set<VertexStageNeeds::SamplerCode>(samplerCode(linked));
    }
}

void VertexProgramVariant::enumResources(
    const std::function<void(GantrelTellanResource&)>& visit) const {
    ProgramVariant::enumResources(visit);
    // The block with the output counts belongs to the other base class, so the call above does not
    // visit it.
    visit(outputResource());
}

}  // namespace Zarn
