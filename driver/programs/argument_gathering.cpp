/*
 * Works out where each word of a program's arguments comes from, so that they can be gathered
 * later without looking at the bindings again. A planner fills two tables by position, one of
 * 8-byte words for textures, samplers and buffers and one of 4-byte words for values, and these
 * are then packed into runs by section. ProgramArguments::make lays the parts out behind each
 * other and checks the size; bindGlobally can then add resources that are reached by number, which
 * moves only the end of the layout. Values of indirect execution take a separate path that names
 * tables and slots instead.
 */
#include "driver/programs/argument_gathering.h"

#include <algorithm>
#include <bit>

#include "driver/common/bits.h"
#include "driver/submission/data_buffers.h"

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

// The first match wins, and null means that the kind is unknown. Callers search the stage's own
// list before resourceValues, so a stage can override an entry of the latter.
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
    // Offsets count 8-byte words. With records of 4 words and readState 1, two words of sampler 2
    // are 9 and 10.
    for (std::uint32_t k = 0; k < words; ++k) {
        visit(records.words * sampler + records.readState + k);
    }
}

/// Of the first word of a value.
WordSource executeIndirectSource(const ValueSource& source, const ProgramBinding& value,
                                 bool computeLike) {
    using Tables = ExecuteIndirectTable;
    constexpr std::uint32_t kindAddress = 64;
    const auto number = value.slot;
    const auto at = [](std::uint32_t table, std::uint32_t slot) {
        return WordSource{WordSource::Kind::table, table, slot};
    };
    // Shifts an offset to its slot in the table of the pass: offset 5 is slot 73 for a
    // compute-like stage and 75 for others.
    const auto ofPass = [&](std::uint32_t offset) {
        return at(Tables::frequency2, offset + (computeLike ? 68 : 70));
    };
    const auto listed = [&](std::span<const std::uint8_t> offsets) {
        return number < offsets.size() ? offsets[number] : std::uint8_t(0);
    };
    // The order of these tests matters: an address ignores the slot number, and strides are found
    // by that number alone, before any list is tried.
    if (value.kind == kindAddress) return at(Tables::pairTable, source.offset);
    if (source.section == Argument::attributeStrides) return at(Tables::kind3, number);
    // 0 means "not in the command", whether it is listed or the number lies past the end, and the
    // next rules then apply. A real offset of 0 therefore cannot be listed here.
    if (const auto offset = listed(source.offsetsInCommand)) return at(Tables::frequency0, offset);
    // A list for the pass is final: a number past its end reads offset 0 of the pass instead of
    // going on to the stride below.
    if (!source.offsets.empty()) return ofPass(listed(source.offsets));
    if (value.kind == kindTextureTable && !value.isBound()) return ofPass(0);
    // inCommand is both the flag and the first offset: with stride 3 and inCommand 10, number 2
    // reads slot 16.
    return source.inCommand ? at(Tables::frequency0, source.stride * number + source.inCommand)
                            : ofPass(source.stride * number + source.offset);
}

}  // namespace

std::vector<WordSource> executeIndirectValues(const ProgramBindingsAndDMAList& bindings,
                                              const ProgramStage& stage) {
    // Words that no value claims stay "nothing", also those of unknown kinds and of textures and
    // samplers inside argument buffers.
    std::vector<WordSource> words(bindings.valueWords, {WordSource::Kind::nothing});
    for (const auto& value : bindings.values) {
        const auto* source = find(stage.values, value.kind);
        if (!source) source = find(resourceValues, value.kind);
        if (!source) continue;
        const bool ofResource =
            source->section == Argument::textures || source->section == Argument::samplers;
        if (ofResource && value.isInArgumentBuffer()) continue;
        const auto first = executeIndirectSource(*source, value, isComputeLike(stage.type));
        // Cuts a value off at the end of the table: at location 6 of 8, a source of 4 words fills
        // 2. The location must not exceed valueWords, or the unsigned subtraction wraps. Here
        // planValues would refuse the program instead.
        const auto count =
            std::min<std::uint32_t>(source->words, bindings.valueWords - value.location);
        for (std::uint32_t k = 0; k < count; ++k) words[value.location + k] = first.next(k);
    }
    return words;
}

// Only neighbours of the same section share a run, because the order of entries is the order of
// the words: textures, textures, samplers, textures gives three runs. The size counts entries, not
// runs.
SegmentedArgumentGatherer::SegmentedArgumentGatherer(std::span<const DriverArgumentOffset> entries)
    : _size(std::uint32_t(entries.size())) {
    for (const auto entry : entries) {
        const auto section = SectionType(entry.get<DriverArgumentOffset::Section>());
        if (_runs.empty() || _runs.back().section != section) _runs.push_back({section, {}});
        _runs.back().offsets.push_back(std::uint32_t(entry.get<DriverArgumentOffset::Offset>()));
    }
}

// ---- Planning

/// Collects the entries of a plan. Bindings are in the tables; values must be too.
class ProgramArguments::Planner {
public:
    // Both tables get their full size at once, so that the steps can write by position; what is
    // unbound keeps a default entry and later words stay in place.
    Planner(ProgramArguments& arguments, const ProgramStage& stage, const CompiledProgram& program)
        : _arguments(arguments),
          _stage(stage),
          _program(program),
          _remap(program.remap),
          _words(_remap.textureRange.length() + _remap.samplerRange.length() +
                 _remap.bufferRange.length()),
          _values(program.bindings.valueWords) {}

    // Only the values can fail. By then the steps before have already added to the arguments, so a
    // caller must drop them on false, as make does.
    bool plan() {
        planTextures();
        planSamplers();
        planBuffers();
        planStates();
        if (!planValues()) return false;
        _arguments.words = SegmentedArgumentGatherer(_words);
        _arguments.valueWords = SegmentedArgumentGatherer(_values);
        return true;
    }

private:
    void planTextures();
    void planSamplers();
    void planBuffers();
    void planStates();
    bool planValues();

    ProgramArguments& _arguments;
    const ProgramStage& _stage;
    const CompiledProgram& _program;
    const ProgramBindingRemap& _remap;
    std::vector<Argument> _words, _values;
};

void ProgramArguments::Planner::planTextures() {
    for (const auto& texture : _program.bindings.textures) {
        if (!texture.isBound()) continue;
        const auto& records = _stage.arguments.textures;
        // A texture has separate states for reading and writing; the remap decides by location
        // which one the program expects.
        const auto state =
            _remap.getsWrittenState[texture.location] ? records.writtenState : records.readState;
        // Byte offsets become table positions: a texture at offset 48 fills entries 6, 7 and 8.
        for (std::uint32_t k = 0; k < stateWords; ++k) {
            _words[_remap.textureOffset(texture.location) / 8 + k] =
                Argument::of(Argument::textures, records.words * texture.slot + state + k);
        }
    }
}

void ProgramArguments::Planner::planSamplers() {
    for (const auto& sampler : _program.bindings.samplers) {
        if (!sampler.isBound()) continue;
        auto place = _remap.samplerOffset(sampler.location) / 8;
        eachSamplerWord(_stage.arguments.samplers, sampler.slot, _remap.samplerWords(),
                        [&](std::uint32_t offset) {
                            _words[place++] = Argument::of(Argument::samplers, offset);
                        });
    }
}

void ProgramArguments::Planner::planBuffers() {
    const auto pairs = _program.tables.load.vector<MetadataTable>(LoadField::highWords);
    for (const auto& buffer : _program.bindings.buffers) {
        if (!buffer.isBound()) continue;
        // Two locations make one buffer, so 4 and 5 both belong to buffer 2.
        const auto place = _remap.bufferOffset(buffer.location / 2) / 8;
        _words[place] = _stage.layout.argumentOffsetForBindIndex(buffer.slot);
        for (const auto& pair : pairs) {
            if (pair.u32(0) == buffer.slot) {
                // Counts in halves of 8-byte words: for place 5, entry 11 is the upper half of
                // that word.
                _arguments.highBits.push_back({2 * place + 1, pair.u32(1)});
            }
        }
    }
}

/// Textures and samplers that the program reaches by number.
void ProgramArguments::Planner::planStates() {
    const auto& stage = _stage.arguments;
    const auto textures = [&](std::uint32_t state) {
        _remap.globalTextures.each([&](std::uint32_t texture) {
            _arguments.textureStates.push_back(stage.textures.words * texture + state);
        });
    };
    // Reading states come first, then writing states. The second block covers all global textures,
    // not just the written ones, so both blocks have the same length and order. Only the first
    // word of each state is noted, unlike in planTextures.
    if (_remap.hasTextureTable) textures(stage.textures.readState);
    if (_remap.writtenTextures.any()) textures(stage.textures.writtenState);
    SlotMask{{_remap.globalSamplers, 0}}.each([&](std::uint32_t sampler) {
        eachSamplerWord(stage.samplers, sampler, _remap.samplerWords(),
                        [&](std::uint32_t offset) { _arguments.samplerStates.push_back(offset); });
    });
}

bool ProgramArguments::Planner::planValues() {
    for (const auto& value : _program.bindings.values) {
        const auto* source = find(_stage.values, value.kind);
        if (!source) {
            // A kind that the stage does not list itself counts only for a bound resource that the
            // stage's tables describe. Otherwise its words keep their default and planning goes
            // on.
            if (!_stage.arguments.describesResources || !value.isBound()) continue;
            source = find(resourceValues, value.kind);
            if (!source) continue;
        }
        // In 4-byte words: kind 11 at slot 2 starts at 28 * 2 + 4 = 60. A list of offsets, where
        // there is one, replaces this result.
        auto offset = source->stride * value.slot + source->offset;
        if (!source->offsets.empty()) {
            if (value.slot >= source->offsets.size()) continue;
            offset = source->offsets[value.slot];
        }
        // Sections are measured in 8-byte words but offsets here in 4-byte ones: a section of 10
        // words takes offsets 0 to 19.
        const auto tableWords = 2 * _stage.arguments.words(source->section);
        for (std::uint32_t k = 0; k < source->words; ++k, offset += source->step) {
            // Too large a location or offset refuses the whole program, so that no entry points
            // outside its table.
            if (value.location + k >= _values.size() || offset >= tableWords) return false;
            _values[value.location + k] = Argument::of(source->section, offset);
        }
    }
    return true;
}

std::optional<ProgramArguments> ProgramArguments::make(const ProgramStage& stage,
                                                       const CompiledProgram& program) {
    ProgramArguments arguments(stage.arguments, program.uses);
    if (!Planner(arguments, stage, program).plan()) return std::nullopt;
    const auto& remap = program.remap;
    arguments._customBorderColors = remap.customBorderColors;
    // Byte offsets, each part starting where the last ends: 10 gathered words, 6 for read textures
    // and 2 for written ones give 80, 128 and 144.
    arguments.readTextures = 8 * arguments.words.size();
    arguments.writtenTextures = arguments.readTextures + 8 * remap.readTextureWords();
    arguments.samplers = arguments.writtenTextures + 8 * remap.writtenTextureWords();
    arguments.values = remap.valuesOffset();
    // Needs values and valueWords, so it comes after the plan and the offset above, and before the
    // size is tested.
    arguments.placeGlobals();
    // Linked functions may add this much.
    constexpr std::uint32_t mostGlobalBytes = 64 * 8 + 128 * 8 + 64 * (8 + 24) + 64 * 4 + 16;
    // The reserve is 3856 bytes. The test runs before anything is bound globally, so the reserve
    // has to cover this program's own global bindings as well as later ones.
    if (arguments.size > smallestDataBuffer - mostGlobalBytes) return std::nullopt;
    if (remap.bindsGlobally) {
        arguments.bindGlobally(program.bindings.global, MemoryWrites::of(program.tables.program));
    }
    return arguments;
}

// ---- Linked functions

void ProgramArguments::placeGlobals() {
    const auto valuesEnd = values + 4 * valueWords.size();
    const auto stateBytes = 8 * std::uint32_t(globalBindings.samplerStates.size());
    // Sampler states are 8-byte words and need the rounding; without them no padding is added. If
    // values end at 100, two states lie at 104 and globals start at 120; 3 buffers and 5 words
    // then make the size 164.
    globalSamplers = stateBytes ? roundUp(valuesEnd, 8) : valuesEnd;
    globals = globalSamplers + stateBytes;
    size = globals + 8 * globalBindings.buffers + 4 * globalBindings.words.size();
}

// May be called repeatedly: masks only gain bits, and the bindings are rebuilt from their union
// instead of appended, so a resource named twice is listed once. Offsets of globals can move with
// each call, so read them after the last one.
void ProgramArguments::bindGlobally(const GlobalMasks& masks, const MemoryWrites& writes) {
    addGlobals(masks, writes);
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
    // One more than the highest number, gaps included, so that a buffer's number can serve as its
    // index: mask 0b1001 gives 4, and an empty mask 0.
    bindings.buffers = std::uint32_t(std::bit_width(_globalMasks.buffers));
    each(_globalMasks.textures, _globalMasks.texturesHigh, [&](std::uint32_t texture) {
        add(Argument::textures, 2 * _stage.textures.words * texture + textureName, nameWords);
    });
    // A sampler is entered twice, in different units: its name by 4-byte words, hence the factor
    // 2, and its state by 8-byte words.
    each(_globalMasks.samplers, 0, [&](std::uint32_t sampler) {
        add(Argument::samplers, 2 * _stage.samplers.words * sampler, nameWords);
        eachSamplerWord(_stage.samplers, sampler, samplerWords(),
                        [&](std::uint32_t offset) { bindings.samplerStates.push_back(offset); });
    });
    each(_globalMasks.values, 0,
         [&](std::uint32_t buffer) { add(Argument::driver, _stage.localBuffers + buffer, 1); });
    bindings.words = SegmentedArgumentGatherer(entries);
    globalBindings = std::move(bindings);
    // Must follow the assignment above, since the offsets and the size are computed from the new
    // globalBindings.
    placeGlobals();
}

}  // namespace Zarn
