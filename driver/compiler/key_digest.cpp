#include "driver/compiler/key_digest.h"

#include "driver/common/metadata_table.h"
#include "driver/compiler/user_keys.h"

namespace Zarn {
namespace {

/// Feeds fields by the number that they have in the descriptor of a function.
class DigestStream {
public:
    explicit DigestStream(platform::Sha256& digest) : _digest(digest) {}

    void entry(std::uint16_t field, const void* value, std::size_t bytes) {
        _digest.update(&field, sizeof field);
        _digest.update(value, bytes);
    }
    void entry(std::uint16_t field, std::uint64_t value, std::size_t bytes) {
        entry(field, &value, bytes);
    }

    struct Field {
        std::uint16_t number;
        std::uint64_t value;
        std::size_t bytes;
        std::uint64_t usual = 0;  ///< what an empty descriptor means; such a field is left out
    };
    void fields(std::initializer_list<Field> fields) {
        for (const auto& [number, value, bytes, usual] : fields) {
            if (value != usual) entry(number, value, bytes);
        }
    }

    void text(const StageVaryings& varyings) {
        _digest.update(varyings.first.data(), varyings.first.size());
        _digest.update(varyings.second.data(), varyings.second.size());
    }

    struct DrawBufferFields {
        std::uint16_t targets, samples, colorSamples;
    };
    void drawBuffers(const DrawBufferFields& numbers, const _CorvicDrawBufferState& state) {
        using Common = DrawBuffersInCommon;
        if (const auto enabled = state.common.get<Common::Enabled>()) {
            entry(numbers.targets, state.targets.data(), sizeof state.targets);
            entry(numbers.targets, enabled, 1);
        }
        fields(
            {{numbers.samples, 1ull << state.common.get<Common::SampleCountLog2>(), 1, 1},
             {numbers.colorSamples, 1ull << state.common.get<Common::ColorSampleCountLog2>(), 1}});
    }

private:
    platform::Sha256& _digest;
};

// Fields that no descriptor has.
constexpr std::uint16_t firstKeyField = 0x8000, secondKeyField = 0x8001;

}  // namespace

void VertexProgramKey::addToDigest(platform::Sha256& digest) const {
    using Stage = VertexStageWord;
    const auto& stage = state.stage;
    DigestStream stream(digest);
    stream.fields({{20, stage.get<Stage::FactorStepFunction>(), 8},
                   {24, stage.get<Stage::PartitionMode>(), 8},
                   {30, state.immutableBuffers, 8},
                   {32, supportsIndirectCommandBuffers, 4},
                   {28, stage.get<Stage::AmplificationMode>(), 8},
                   {26, stage.get<Stage::AmplificationCount>(), 8, 1},
                   {42, stage.get<Stage::CustomBorderColors>(), 8},
                   {8, stage.get<Stage::RasterizedPoints>(), 8},
                   {16, stage.get<Stage::FactorFormat>(), 8},
                   {34, stage.get<Stage::BinaryFunctions>(), 8}});
    stream.text(fragmentVaryings);
}

void MeshProgramKey::addToDigest(platform::Sha256& digest) const {
    using Stage = MeshStageWord;
    DigestStream stream(digest);
    stream.fields({{20, supportsIndirectCommandBuffers, 1},
                   {22, state.options.get<CompileOptions::BinaryFunctions>(), 4},
                   {18, state.immutableBuffers, 8},
                   {28, state.stage.get<Stage::CustomBorderColors>(), 4},
                   {14, state.stage.get<Stage::AmplificationCount>(), 4, 1},
                   {6, state.maximumThreads, 4},
                   {8, state.payloadBytes, 4},
                   {firstKeyField, state.stage.get<Stage::Analysis>(), 4},
                   {secondKeyField, state.stage.get<Stage::NoObjectStage>(), 4}});
    stream.text(fragmentVaryings);
}

void ObjectProgramKey::addToDigest(platform::Sha256& digest) const {
    using Stage = ObjectStageWord;
    DigestStream stream(digest);
    stream.fields({{20, supportsIndirectCommandBuffers, 1},
                   {22, state.options.get<CompileOptions::BinaryFunctions>(), 4},
                   {18, state.immutableBuffers, 8},
                   {26, state.stage.get<Stage::Bit0>(), 4},
                   {14, state.stage.get<Stage::AmplificationCount>(), 4, 1},
                   {6, state.maximumThreads, 4},
                   {8, state.payloadBytes, 4}});
    if (state.stage.get<Stage::SecondMeshFlag>()) {
        stream.entry(firstKeyField, state.stage.get<Stage::FirstMeshFlag>(), 4);
        stream.entry(secondKeyField, 1, 4);
    }
}

void FragmentProgramKey::addToDigest(platform::Sha256& digest) const {
    using Stage = FragmentStageWord;
    using More = FragmentOptionsWord;
    constexpr std::uint16_t targets = 22;
    DigestStream stream(digest);
    for (unsigned target = 0; target < state.blending.size(); ++target) {
        const auto blending = state.blending[target].raw();
        if (blending == 0) continue;
        stream.entry(targets, target, 4);
        stream.entry(targets, blending, 4);
    }
    stream.fields({{targets, state.writeMasks.raw(), 8},
                   {38, state.stage.get<Stage::LogicOperation>(), 4, 1},
                   {42, state.stage.get<Stage::AlphaTestFunction>(), 4, 1},
                   {8, state.stage.get<Stage::AlphaToCoverage>(), 4},
                   {10, state.stage.get<Stage::AlphaToOne>(), 4},
                   {18, state.stage.get<Stage::SampleCoverage>(), 4, 1},
                   {28, state.immutableBuffers, 8},
                   {30, supportsIndirectCommandBuffers, 1},
                   {50, state.more.get<More::CustomBorderColors>(), 4},
                   {32, state.more.get<More::BinaryFunctions>(), 4}});
    stream.drawBuffers({targets, 12, 14}, drawBuffers);
    stream.fields({{firstKeyField, state.more.get<More::Bit8>(), 4}});
    stream.text(vertexVaryings);
}

void TileProgramKey::addToDigest(platform::Sha256& digest) const {
    constexpr std::uint16_t targets = 14;
    DigestStream stream(digest);
    stream.fields({{targets, state.writeMasks.raw(), 8},
                   {4, tile.shape.get<TileState::Shape::MatchesTile>(), 4},
                   {6, tile.maximumThreads, 4},
                   {16, state.immutableBuffers, 8},
                   {18, state.more.get<FragmentOptionsWord::BinaryFunctions>(), 4}});
    stream.drawBuffers({targets, 10, 12}, drawBuffers);
}

void ComputeProgramKey::addToDigest(platform::Sha256& digest) const {
    using Stage = ComputeStageWord;
    DigestStream(digest).fields({{12, state.immutableBuffers, 8},
                                 {6, state.maximumThreads, 4},
                                 {4, state.stage.get<Stage::Bit0>(), 4},
                                 {20, state.stage.get<Stage::CustomBorderColors>(), 4},
                                 {14, supportsIndirectCommandBuffers, 1},
                                 {16, state.stage.get<Stage::BinaryFunctions>(), 4}});
}

// ---- Vertex formats

namespace {

constexpr unsigned vertexBufferCount = 31;
constexpr std::uint32_t stepWithExtra = 4;  ///< the step function that reads `renderExtra`

/// Fields of a pipeline's script.
struct ScriptField {
    enum : unsigned { kind = 2, pipeline = 3 };
    enum Kind : std::uint8_t { render = 1, compute = 2 };
    enum Render : unsigned { vertexDescriptor = 2, extra = 7 };
    enum Compute : unsigned { stageInput = 1, stageInputDescriptor = 3 };
    enum Descriptor : unsigned { attributes = 0, layouts = 1, second = 2, first = 3 };
    enum Attribute : unsigned { format = 0, offset = 1, buffer = 2 };
    enum Layout : unsigned { stepFunction = 0, stepRate = 1, stride = 2 };
};

struct VertexScript {
    explicit VertexScript(MetadataTable root) {
        const auto pipeline = root.table(ScriptField::pipeline);
        if (root.u8(ScriptField::kind) == ScriptField::render) {
            descriptor = pipeline.table(ScriptField::vertexDescriptor);
            renderExtra = pipeline.u8(ScriptField::extra);
        } else if (root.u8(ScriptField::kind) == ScriptField::compute) {
            descriptor =
                pipeline.table(ScriptField::stageInput).table(ScriptField::stageInputDescriptor);
            first = descriptor.u8(ScriptField::first);
            second = descriptor.get<std::uint16_t>(ScriptField::second);
        }
    }
    MetadataTable descriptor;
    std::uint16_t renderExtra = 0;
    std::uint16_t first = 0, second = 0;  ///< of compute pipelines
};

/// The buffers from which some attribute is read, vertex by vertex.
std::uint32_t activeBuffers(const MetadataVector<MetadataTable>& attributes,
                            const MetadataVector<MetadataTable>& layouts) {
    std::uint32_t active = 0;
    for (const auto attribute : attributes) {
        const auto buffer = attribute.u32(ScriptField::buffer);
        if (attribute.u8(ScriptField::format) && buffer < vertexBufferCount) active |= 1u << buffer;
    }
    for (unsigned buffer = 0; buffer < layouts.size(); ++buffer) {
        if (layouts[buffer].u64(ScriptField::stride) == 0) active &= ~(1u << buffer);
    }
    return active;
}

}  // namespace

std::vector<std::uint8_t> GetSerializedVertexFormat(std::span<const std::uint8_t> script) {
    const VertexScript vertex(MetadataTable::root(script));
    const auto attributes = vertex.descriptor.vector<MetadataTable>(ScriptField::attributes);
    const auto layouts = vertex.descriptor.vector<MetadataTable>(ScriptField::layouts);
    if (layouts.size() > vertexBufferCount) return {};
    const auto active = activeBuffers(attributes, layouts);
    if (!active) return {};

    std::vector<std::uint8_t> bytes;
    const auto write = [&](auto... values) {
        const auto append = [&](const auto& value) {
            const auto* first = reinterpret_cast<const std::uint8_t*>(&value);
            bytes.insert(bytes.end(), first, first + sizeof value);
        };
        (append(values), ...);
    };
    const auto isActive = [&](std::uint32_t buffer) {
        return buffer < vertexBufferCount && active >> buffer & 1;
    };
    for (std::uint32_t index = 0; index < attributes.size(); ++index) {
        const auto attribute = attributes[index];
        const std::uint32_t format = attribute.u8(ScriptField::format);
        const auto buffer = attribute.u32(ScriptField::buffer);
        if (!format || !isActive(buffer)) continue;
        write(index, format, buffer, attribute.u64(ScriptField::offset));
    }
    bool usesExtra = false;
    for (std::uint32_t index = 0; index < layouts.size(); ++index) {
        if (!isActive(index)) continue;
        const auto layout = layouts[index];
        const std::uint32_t step = layout.get<std::uint8_t>(ScriptField::stepFunction, 1);
        usesExtra |= step == stepWithExtra;
        write(index, layout.u64(ScriptField::stride), step,
              layout.get<std::uint64_t>(ScriptField::stepRate, 1));
    }
    if (vertex.renderExtra && usesExtra) write(vertex.renderExtra);
    if (vertex.first || vertex.second) write(vertex.first, vertex.second);
    return bytes;
}

platform::Sha256::Digest vendorPluginFunctionId(const ProgramKey& key,
                                                std::span<const std::uint8_t> script) {
    platform::Sha256 digest;
    key.addToDigest(digest);
    const auto format = GetSerializedVertexFormat(script);
    digest.update(format.data(), format.size());
    return digest.finish();
}

}  // namespace Zarn
