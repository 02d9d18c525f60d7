/*
 * Reads from a program's metadata what it outputs and turns that into the words that the GPU
 * takes. An OutputDescription first settles whether the vertex or the mesh table applies and which
 * field numbers go with it; the readers then work on either. VertexOutputs gathers the
 * configuration, the counts and the moved locations on the CPU. VertexOutputState derives selects
 * and sizes from them and places the counts in heap memory, whose address goes into the output
 * layout.
 */
#include "driver/programs/vertex_outputs.h"

#include <cstring>

#include "driver/programs/render_metadata.h"

namespace Zarn {
namespace {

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
// In 0xFB bit 2 is clear, so the third amplified count of a vertex function does not move its
// outputs; with 0xFF all eight counts do.
constexpr OutputFields ofVertex{RenderTable::vertex, 3, 4, 5, 2, 6, 7, 9, 0xFB};
constexpr OutputFields ofMesh{RenderTable::mesh, 4, 5, 15, 14, 10, 11, 13, 0xFF};

// The vertex table wins when there is one; otherwise the mesh table is used.
struct OutputDescription {
    explicit OutputDescription(const ProgramTables& tables)
        : fields(tables.loadRoot.table(ofVertex.table) ? ofVertex : ofMesh),
          table(tables.loadRoot.table(fields.table)) {}

    // Must stay in front of the table: members are initialized in the order of their declaration,
    // and the lookup of the table reads these fields.
    const OutputFields& fields;
    const MetadataTable table;
};

Outputs readOutputFlags(const ProgramTables& tables, const OutputDescription& description) {
    const auto& [fields, table] = description;
    Outputs outputs;
    outputs.set<Outputs::Separate>(table.flag(fields.separateOutput));
    if (fields.table == ofVertex.table) {
        const auto flags = tables.architectureRoot.table(RenderTable::vertexArchitecture);
        // Special is a number made of three flags: with flags 2 and 4 set and 3 clear it is 5.
        return outputs.set<Outputs::First>(flags.flag(0))
            .set<Outputs::Second>(flags.flag(1))
            .set<Outputs::Special>(flags.flag(2) + 2 * flags.flag(3) + 4 * flags.flag(4))
            .set<Outputs::Last>(flags.flag(5));
    }
    using M = MeshOutputField;
    // Mesh tables have no flag for the top bit of Special or for Last; both are derived. First and
    // withThem without second give Special its 4 and leave Last clear.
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
            .special = program.flag(P::writesMemory16) || program.flag(P::storesTextures) ||
                       program.flag(P::writesMemory54),
            .firstOutputs = table.u32(fields.firstOutputs),
            .outputMaskWidth = table.u32(fields.maskWidth),
            .secondOutputs = table.u32(fields.secondOutputs),
            .outputFlags = readOutputFlags(tables, description)};
}

VertexOutputSelects selectOutputs(const Config& config) {
    using S = VertexOutputSelects;
    const auto& flags = config.outputFlags;
    // The remainder keeps the shift in range. A width of 5 gives 0x1F, a width of 0 no outputs.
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

// Empty when no relevant amplified count is set, which tells callers that the linked locations
// still hold.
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
    // Starts behind the fixed outputs, the same distance that the fragment link adds to its output
    // numbers.
    for (std::size_t i = O::fixedOutputs; i < outputs.size(); ++i) {
        const auto name = outputs[i].string(O::name);
        // Fragment inputs are matched by name, so an output without one is left out. Of two with
        // the same name the later one counts.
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
    // Fields 3 to 5 go in front of fields 0 to 2, the reverse of their order in the table.
    return {.all = {counts(all, 3), counts(all, 0)},
            .amplified = {counts(amplified, 3), counts(amplified, 0)}};
}

}  // namespace

VertexOutputs::VertexOutputs(const ProgramTables& tables) {
    const OutputDescription description(tables);
    config = readConfig(tables, description);
    varyings = countVaryings(description);
    moved = locateOutputs(description);
}

// The block is exactly as large as the counts, since outputCounts reads them back from the same
// memory.
VertexOutputState::VertexOutputState(Heap& heap, const VertexOutputs& outputs)
    : outputSelects(selectOutputs(outputs.config)), _layout(heap, sizeof outputs.varyings) {
    outputSize.set<VertexOutputSize::First>(outputs.config.firstOutputs)
        .set<VertexOutputSize::Second>(outputs.config.secondOutputs);
    std::memcpy(_layout.cpuAddress(), &outputs.varyings, sizeof outputs.varyings);
    outputLayout = PrimitiveStateAddress::of(_layout.gpuAddress(), sizeof outputs.varyings);
}

}  // namespace Zarn
