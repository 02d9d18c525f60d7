#include "driver/programs/argument_gathering.h"

#include <algorithm>
#include <bit>

#include "driver/common/bits.h"

namespace Zarn {
namespace {

using Argument = DriverArgumentOffset;

constexpr std::uint32_t kindTextureTable = 93;
constexpr std::uint32_t stateWords = 3;  // of a texture

/// What the tables of applications tell about a bound resource.
constexpr ValueSource resourceValues[] = {
    {11, Argument::textures, 28, 4, 4},         {12, Argument::textures, 28, 0, 4},
    {13, Argument::textures, 28, 8, 1},         {16, Argument::textures, 28, 9, 1},
    {17, Argument::textures, 28, 10, 1},        {62, Argument::textures, 28, 11, 1},
    {93, Argument::textures, 28, 12, 1},        {97, Argument::textures, 28, 14, 2},
    {98, Argument::samplers, 8, 0, 2},          {109, Argument::bufferBounds, 2, 0, 1},
    {110, Argument::bufferBounds, 2, 1, 1},     {113, Argument::samplers, 8, 0, 1},
    {131, Argument::attributeStrides, 1, 0, 1},
};

const ValueSource* find(std::span<const ValueSource> sources, std::uint32_t kind) {
    for (const auto& source : sources) {
        if (source.kind == kind) return &source;
    }
    return nullptr;
}

/// The sampler's state, and its border colour when programs want that too.
template <class Visitor>
void eachSamplerWord(const StateRecords& records, std::uint32_t sampler, std::uint32_t words,
                     Visitor&& visit) {
    for (std::uint32_t k = 0; k < words; ++k) {
        visit(records.words * sampler + records.readState + k);
    }
}

/// Of the first word of a value.
DriverEIOffset executeIndirectOffset(const ValueSource& source, const ProgramBinding& value) {
    constexpr std::uint64_t ofPass = 0, ofCommand = 1, ofStrides = 3;
    const auto number = value.slot();
    const auto at = [&](std::uint64_t kind, std::uint32_t offset) {
        return DriverEIOffset{}.set<DriverEIOffset::Kind>(kind).set<DriverEIOffset::Offset>(offset);
    };
    const auto listed = [&](std::span<const std::uint8_t> offsets) {
        return number < offsets.size() ? offsets[number] : std::uint8_t(0);
    };
    if (source.section == Argument::attributeStrides) return at(ofStrides, number);
    if (const auto offset = listed(source.offsetsInCommand)) return at(ofCommand, offset);
    if (!source.offsets.empty()) return at(ofPass, listed(source.offsets));
    if (value.kind == kindTextureTable && !value.isSupplied()) return at(ofPass, 0);
    return source.inCommand ? at(ofCommand, source.stride * number + source.inCommand)
                            : at(ofPass, source.stride * number + source.offset);
}

}  // namespace

std::vector<DriverEIOffset> executeIndirectOffsets(const ProgramBindingsAndDMAList& bindings,
                                                   std::span<const ValueSource> stageValues) {
    std::vector<DriverEIOffset> offsets(bindings.valueWords, DriverEIOffset::notSupplied());
    for (const auto& value : bindings.values) {
        const auto* source = find(stageValues, value.kind);
        if (!source) source = find(resourceValues, value.kind);
        if (!source) continue;
        const bool ofResource =
            source->section == Argument::textures || source->section == Argument::samplers;
        if (ofResource && !value.isDirect()) continue;
        auto offset = executeIndirectOffset(*source, value);
        const auto end = std::min(value.location + source->words, bindings.valueWords);
        for (auto word = value.location; word < end; ++word) {
            offsets[word] = offset;
            offset.set<DriverEIOffset::Offset>(offset.get<DriverEIOffset::Offset>() + 1);
        }
    }
    return offsets;
}

SegmentedArgumentGatherer::SegmentedArgumentGatherer(std::span<const DriverArgumentOffset> entries)
    : _size(std::uint32_t(entries.size())) {
    for (const auto entry : entries) {
        const auto section = SectionType(entry.get<DriverArgumentOffset::Section>());
        if (_runs.empty() || _runs.back().section != section) _runs.push_back({section, {}});
        _runs.back().offsets.push_back(std::uint32_t(entry.get<DriverArgumentOffset::Offset>()));
    }
}

// ---- Planning

/// Collects the entries of a plan; every one of them must exist in the tables.
class ProgramArguments::Planner {
public:
    Planner(ProgramArguments& arguments, const ArgumentTableLayout& layout,
            const CompiledProgram& program)
        : _arguments(arguments),
          _stage(arguments._stage),
          _layout(layout),
          _program(program),
          _remap(program.remap),
          _words(_remap.textureRange.length() + _remap.samplerRange.length() +
                 _remap.bufferRange.length()),
          _values(program.bindings.valueWords) {}

    bool plan(std::span<const ValueSource> stageValues) {
        planTextures();
        planSamplers();
        planBuffers();
        planStates();
        planValues(stageValues);
        _arguments.words = SegmentedArgumentGatherer(_words);
        _arguments.valueWords = SegmentedArgumentGatherer(_values);
        return _inside;
    }

private:
    void planTextures();
    void planSamplers();
    void planBuffers();
    void planStates();
    void planValues(std::span<const ValueSource> stageValues);

    /// `wordsPerEntry`: of `entry`'s size in 8 bytes.
    void put(std::vector<Argument>& plan, std::uint32_t place, Argument::SectionType section,
             std::uint32_t offset, std::uint32_t wordsPerEight = 1) {
        if (place >= plan.size() || offset >= _stage.words(section) * wordsPerEight) {
            _inside = false;
        } else {
            plan[place] = Argument::of(section, offset);
        }
    }

    ProgramArguments& _arguments;
    const ArgumentStage& _stage;
    const ArgumentTableLayout& _layout;
    const CompiledProgram& _program;
    const ProgramBindingRemap& _remap;
    std::vector<Argument> _words, _values;
    bool _inside = true;
};

void ProgramArguments::Planner::planTextures() {
    constexpr std::uint32_t kindWritten = 6;
    for (const auto& texture : _program.bindings.textures) {
        if (!texture.isDirect()) continue;
        const bool isWritten = texture.kind == kindWritten;
        const auto& records = _stage.textures;
        const auto state = isWritten ? records.writtenState : records.readState;
        for (std::uint32_t k = 0; k < stateWords; ++k) {
            put(_words, _remap.textureOffset(stateWords * texture.location + k) / 8,
                Argument::textures, records.words * texture.slot() + state + k);
        }
        if (texture.isUsed) _arguments.usedTextures.add(texture.slot());
        if (isWritten) _arguments.texturesWritten.add(texture.slot());
    }
}

void ProgramArguments::Planner::planSamplers() {
    for (const auto& sampler : _program.bindings.samplers) {
        if (!sampler.isDirect() || !sampler.isSupplied()) continue;
        auto place = _remap.samplerOffset(sampler.location) / 8;
        eachSamplerWord(
            _stage.samplers, sampler.slot(), _remap.samplerWords(),
            [&](std::uint32_t offset) { put(_words, place++, Argument::samplers, offset); });
    }
}

void ProgramArguments::Planner::planBuffers() {
    constexpr std::uint32_t kindCounted = 139;
    const auto pairs = _program.tables.load.vector<MetadataTable>(LoadField::highWords);
    for (const auto& buffer : _program.bindings.buffers) {
        if (!buffer.isDirect()) continue;
        const auto slot = buffer.slot();
        const auto place = _remap.bufferOffset(buffer.location / 2) / 8;
        const auto argument = _layout.argumentOffsetForBindIndex(slot);
        put(_words, place, Argument::SectionType(argument.get<Argument::Section>()),
            std::uint32_t(argument.get<Argument::Offset>()));
        if (buffer.isUsed) _arguments.usedBuffers.add(slot);
        for (const auto& pair : pairs) {
            if (pair.u32(0) == slot) _arguments.highBits.push_back({2 * place + 1, pair.u32(1)});
        }
    }
    for (const auto& value : _program.bindings.values) {
        if (value.kind == kindCounted && value.isUsed) _arguments.usedBuffers.add(value.slot());
    }
}

/// Textures and samplers that the program reaches by number. All of them are in use then.
void ProgramArguments::Planner::planStates() {
    const auto textures = [&](std::uint32_t state) {
        _remap.globalTextures.each([&](std::uint32_t texture) {
            _arguments.textureStates.push_back(_stage.textures.words * texture + state);
        });
    };
    if (_remap.hasTextureTable) textures(_stage.textures.readState);
    if (_remap.writtenTextures.any()) textures(_stage.textures.writtenState);
    _arguments.texturesWritten |= _remap.writtenTextures;
    _arguments.usedTextures |= _remap.writtenTextures;
    SlotMask{{_remap.globalSamplers, 0}}.each([&](std::uint32_t sampler) {
        if (sampler >= _stage.samplers.count) _inside = false;
        eachSamplerWord(_stage.samplers, sampler, _remap.samplerWords(),
                        [&](std::uint32_t offset) { _arguments.samplerStates.push_back(offset); });
    });
}

void ProgramArguments::Planner::planValues(std::span<const ValueSource> stageValues) {
    for (const auto& value : _program.bindings.values) {
        const auto* source = find(stageValues, value.kind);
        if (!source) {
            if (!_stage.describesResources) continue;
            source = find(resourceValues, value.kind);
            if (!source || !value.isDirect() || !value.isSupplied()) continue;
        }
        const auto number = value.slot();
        auto offset = source->stride * number + source->offset;
        if (!source->offsets.empty()) {
            if (number >= source->offsets.size()) continue;
            offset = source->offsets[number];
        }
        for (std::uint32_t k = 0; k < source->words; ++k) {
            put(_values, value.location + k, source->section, offset + source->step * k, 2);
        }
        if (value.kind == kindTextureTable &&
            _program.tables.program.flag(ProgramField::writesMemory17)) {
            using L = LoadField;
            const auto& load = _program.tables.load;
            const auto high = std::uint64_t(load.u32(L::reachableTexturesMiddle)) << 32;
            _arguments.usedTextures |= SlotMask{
                {high | load.u32(L::reachableTextures), load.u64(L::reachableTexturesHigh)}};
        }
    }
}

std::optional<ProgramArguments> ProgramArguments::make(const ArgumentStage& stage,
                                                       const ArgumentTableLayout& layout,
                                                       const CompiledProgram& program,
                                                       std::span<const ValueSource> stageValues) {
    ProgramArguments arguments(stage);
    if (!Planner(arguments, layout, program).plan(stageValues)) return std::nullopt;
    const auto& remap = program.remap;
    arguments._customBorderColors = remap.customBorderColors;
    arguments.readTextures = 8 * arguments.words.size();
    arguments.writtenTextures = arguments.readTextures + 8 * remap.readTextureWords();
    arguments.samplers = arguments.writtenTextures + 8 * remap.writtenTextureWords();
    arguments.values = remap.valuesOffset();
    arguments.placeGlobals();
    if (remap.bindsGlobally) arguments.bindGlobally(program.bindings.global);
    return arguments;
}

// ---- Linked functions

void ProgramArguments::placeGlobals() {
    const auto valuesEnd = values + 4 * valueWords.size();
    const auto stateBytes = 8 * std::uint32_t(globalBindings.samplerStates.size());
    globalSamplers = stateBytes ? roundUp(valuesEnd, 8) : valuesEnd;
    globals = globalSamplers + stateBytes;
    size = globals + 8 * globalBindings.buffers + 4 * globalBindings.words.size();
}

void ProgramArguments::bindGlobally(const GlobalMasks& masks) {
    _globalMasks.buffers |= masks.buffers;
    _globalMasks.textures |= masks.textures;
    _globalMasks.texturesHigh |= masks.texturesHigh;
    _globalMasks.samplers |= masks.samplers;
    _globalMasks.values |= masks.values;

    // In words of 4 bytes: what names a texture, and what names a sampler.
    constexpr std::uint32_t textureName = 14, nameWords = 2;
    std::vector<Argument> entries;
    const auto add = [&](Argument::SectionType section, std::uint32_t first, std::uint32_t count) {
        for (std::uint32_t k = 0; k < count; ++k)
            entries.push_back(Argument::of(section, first + k));
    };
    const auto each = [](std::uint64_t low, std::uint64_t high, auto visit) {
        SlotMask{{low, high}}.each(visit);
    };
    GlobalBindings bindings;
    bindings.buffers = std::uint32_t(std::bit_width(_globalMasks.buffers));
    each(_globalMasks.textures, _globalMasks.texturesHigh, [&](std::uint32_t texture) {
        add(Argument::textures, 2 * _stage.textures.words * texture + textureName, nameWords);
    });
    each(_globalMasks.samplers, 0, [&](std::uint32_t sampler) {
        add(Argument::samplers, 2 * _stage.samplers.words * sampler, nameWords);
        eachSamplerWord(_stage.samplers, sampler, samplerWords(),
                        [&](std::uint32_t offset) { bindings.samplerStates.push_back(offset); });
    });
    each(_globalMasks.values, 0,
         [&](std::uint32_t buffer) { add(Argument::driver, _stage.localBuffers + buffer, 1); });
    bindings.words = SegmentedArgumentGatherer(entries);
    globalBindings = std::move(bindings);
    placeGlobals();
}

}  // namespace Zarn
