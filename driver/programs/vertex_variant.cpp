#include "driver/programs/vertex_variant.h"

#include <cstring>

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

using Config = Fenwo::VsStateConfig;
using Outputs = Config::OutputFlags;

/// Where a program's outputs are described: for vertex functions, or with the mesh whose vertices
/// the program passes on.
struct OutputFields {
    unsigned table;
    unsigned firstOutputs, secondOutputs, maskWidth, separateOutput;
    unsigned varyingCounts, amplifiedCounts, outputs;
    std::uint8_t movingCounts;  ///< of the amplified ones: they move the outputs of functions
};
constexpr OutputFields ofVertex{RenderTable::vertex, 3, 4, 5, 2, 6, 7, 9, 0xFB};
constexpr OutputFields ofMesh{RenderTable::mesh, 4, 5, 15, 14, 10, 11, 13, 0xFF};

struct OutputDescription {
    explicit OutputDescription(const ProgramTables& tables)
        : fields(tables.loadRoot.table(ofVertex.table) ? ofVertex : ofMesh),
          table(tables.loadRoot.table(fields.table)) {}

    const OutputFields& fields;
    const MetadataTable table;
};

Outputs readOutputFlags(const ProgramTables& tables, const OutputDescription& description) {
    const auto& [fields, table] = description;
    Outputs outputs;
    outputs.set<Outputs::Separate>(table.flag(fields.separateOutput));
    if (fields.table == ofVertex.table) {
        const auto flags = tables.architectureRoot.table(RenderTable::vertexArchitecture);
        return outputs.set<Outputs::First>(flags.flag(0))
            .set<Outputs::Second>(flags.flag(1))
            .set<Outputs::Special>(flags.flag(2) + 2 * flags.flag(3) + 4 * flags.flag(4))
            .set<Outputs::Last>(flags.flag(5));
    }
    using M = MeshOutputField;
    const bool first = table.flag(M::first), second = table.flag(M::second);
    const bool withThem = table.flag(M::withFirstAndSecond);
    return outputs.set<Outputs::First>(first)
        .set<Outputs::Second>(second)
        .set<Outputs::Special>(table.flag(M::special) + 2 * table.flag(M::special2) +
                               4 * (first && withThem))
        .set<Outputs::Last>(second && withThem);
}

Config readConfig(const ProgramTables& tables, const OutputDescription& description) {
    using P = ProgramField;
    const auto& program = tables.program;
    const auto& [fields, table] = description;
    return {.uniformRegisters = program.u32(P::uniformRegisters),
            .spillBytes = program.u32(P::spillBytes),
            .special = program.flag(P::writesMemory16) || program.flag(P::writesMemory17) ||
                       program.flag(P::writesMemory54),
            .firstOutputs = table.u32(fields.firstOutputs),
            .outputMaskWidth = table.u32(fields.maskWidth),
            .secondOutputs = table.u32(fields.secondOutputs),
            .outputFlags = readOutputFlags(tables, description)};
}

VertexOutputSelects selectOutputs(const Config& config) {
    using S = VertexOutputSelects;
    const auto& flags = config.outputFlags;
    const auto outputs = (std::uint64_t(1) << config.outputMaskWidth % 32) - 1;
    return S{}
        .set<S::Outputs>(outputs)
        .set<S::HighOutputs>(outputs)
        .set<S::HighestOutputs>(outputs)
        .set<S::Separate>(flags.get<Outputs::Separate>())
        .set<S::FirstOrSecond>(flags.get<Outputs::First>() || flags.get<Outputs::Second>())
        .set<S::Second>(flags.get<Outputs::Second>())
        .set<S::Special>(flags.get<Outputs::Special>())
        .set<S::Last>(flags.get<Outputs::Last>());
}

VertexOutputLocations locateOutputs(const OutputDescription& description) {
    using O = VertexOutputField;
    const auto& [fields, table] = description;
    const auto counts = table.table(fields.amplifiedCounts);
    bool areMoved = false;
    for (unsigned count = 0; count < 8; ++count) {
        areMoved |= fields.movingCounts >> count & 1 && counts.u32(count) != 0;
    }
    VertexOutputLocations locations;
    if (!areMoved) return locations;
    const auto outputs = table.vector<MetadataTable>(fields.outputs);
    for (std::size_t i = O::fixedOutputs; i < outputs.size(); ++i) {
        const auto name = outputs[i].string(O::name);
        if (!name.empty()) locations[std::string(name)] = outputs[i].u32(O::location);
    }
    return locations;
}

VaryingWords countVaryings(const OutputDescription& description) {
    const auto& [fields, table] = description;
    const auto counts = [](const MetadataTable& varyings, unsigned first) {
        return VaryingCounts{}
            .set<VaryingCounts::First>(varyings.u32(first))
            .set<VaryingCounts::Second>(varyings.u32(first + 1))
            .set<VaryingCounts::Third>(varyings.u32(first + 2));
    };
    const auto all = table.table(fields.varyingCounts);
    const auto amplified = table.table(fields.amplifiedCounts);
    return {.all = {counts(all, 3), counts(all, 0)},
            .amplified = {counts(amplified, 3), counts(amplified, 0)}};
}

std::vector<VertexProgramVariant::Token> makeTokens(const ESLStateLoadEncoderGen1& encoder,
                                                    const Config& config, bool customBorderColors) {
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
    if (!varyings.has(firstField)) return;
    first = varyings.string(firstField);
    second = varyings.string(secondField);
}

// ---- Making

std::unique_ptr<VertexProgramVariant> VertexProgramVariant::clone() const {
    return make(device, _image, _request, _linkInfo);
}

std::unique_ptr<VertexProgramVariant> VertexProgramVariant::make(Device& device,
                                                                 Ref<platform::Data> image,
                                                                 const Request& request,
                                                                 SharedLinkInfo linkInfo) {
    ProgramParts parts(device, std::move(image), request.program, stage, std::move(linkInfo),
                       request.isBehindMesh);
    if (!parts) return nullptr;
    return std::unique_ptr<VertexProgramVariant>(new VertexProgramVariant(parts, request));
}

VertexProgramVariant::VertexProgramVariant(ProgramParts& parts, const Request& request)
    : UserProgramVariant(parts),
      dirtyGroups(getDirtyArguments(vertexDirtyBits, loadState.masks,
                                    !parts.program->bindings.loads.empty())),
      varyings(parts.reply),
      _request(request),
      _outputLayout(device.heaps->generic, sizeof(VaryingWords)) {
    const auto& tables = parts.program->tables;
    const OutputDescription description(tables);
    auto config = readConfig(tables, description);
    config.outputFlags.set<Outputs::PrimitiveIdentifier>(request.passesPrimitiveIdentifier);
    outputSelects = selectOutputs(config);
    outputSize.set<VertexOutputSize::First>(config.firstOutputs)
        .set<VertexOutputSize::Second>(config.secondOutputs);
    outputLocations = locateOutputs(description);

    const auto varyings = countVaryings(description);
    std::memcpy(_outputLayout.cpuAddress(), &varyings, sizeof varyings);
    outputLayout = PrimitiveStateAddress::of(_outputLayout.gpuAddress(), sizeof varyings);

    const auto tessellation = tables.loadRoot.table(RenderTable::tessellation);
    postTessellation = {tessellation.get<std::int8_t>(0), tessellation.get<std::int8_t>(2),
                        tessellation.get<std::int8_t>(5), tessellation.flag(6)};

    loadState.finish();
    const bool customBorderColors = request.program.customBorderColors;
    _tokens = makeTokens(loadState.encoder, config, customBorderColors);
    if (const auto& indirect = loadState.executeIndirect) {
        config.uniformRegisters = indirect->uniformRegisters;
        _executeIndirectTokens = makeTokens(indirect->encoder, config, customBorderColors);
    }
}

void VertexProgramVariant::updateWithRuntimeState(const DynamicLoader::RuntimeState& linked) {
    require(linked);
    for (auto& token : _tokens) {
        token.needs.set<VertexStageNeeds::SamplerCode>(samplerCode(linked));
    }
}

void VertexProgramVariant::enumResources(
    const std::function<void(GantrelTellanResource&)>& visit) const {
    ProgramVariant::enumResources(visit);
    visit(*_outputLayout.resource());
}

}  // namespace Zarn
