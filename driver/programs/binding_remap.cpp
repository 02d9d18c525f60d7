#include "driver/programs/binding_remap.h"

#include <algorithm>

namespace Zarn {
namespace {

using Tables = ExecuteIndirectTable;

BindingWord inTable(std::uint32_t table, std::uint32_t slot) {
    return BindingWord{}.set<BindingWord::Table>(table).set<BindingWord::Slot>(slot);
}
BindingWord inArgumentBuffer(std::uint32_t number, std::uint32_t slot) {
    return inTable(number, slot).set<BindingWord::Indirect>();
}

/// Begins empty, so that the first word sets both ends.
void include(std::optional<ProgramBindingRemap::Range>& range, std::uint32_t first,
             std::uint32_t count) {
    if (!range) range = {first, first + count};
    range->low = std::min(range->low, first);
    range->high = std::max(range->high, first + count);
}

struct RemappedSlot {
    std::uint32_t bindPoint;
    DriverTableSlot target;
};

std::optional<DriverTableSlot> find(std::span<const RemappedSlot> table, std::uint32_t bindPoint) {
    for (const auto& row : table) {
        if (row.bindPoint == bindPoint) return row.target;
    }
    return std::nullopt;
}

}  // namespace

std::uint32_t runLength(std::span<const BindingWord> words, std::uint32_t first,
                        std::uint32_t end) {
    const auto start = words[first];
    std::uint32_t length = 1;
    for (; first + length < end; ++length) {
        const auto next = BindingWord(start).set<BindingWord::Slot>(start.slot() + length);
        const auto word = words[first + length];
        if (word != next && word != BindingWord::unfilled()) break;
    }
    return length;
}

// ---- Driver buffers

DriverTableSlot remapBindPoint(std::uint32_t bindPoint, ProgramType type) {
    static constexpr RemappedSlot compute[] = {
        {35, {1, 0}}, {36, {2, 0}}, {37, {2, 2}}, {40, {3, 0}}, {56, {0, 1}},
        {58, {1, 1}}, {62, {2, 1}}, {63, {0, 3}}, {67, {4, 0}}, {68, {0, 0}},
    };
    static constexpr RemappedSlot object[] = {
        {35, {9, 0}}, {36, {10, 0}}, {37, {13, 0}}, {38, {14, 0}},
        {39, {4, 1}}, {40, {3, 1}},  {41, {12, 0}},
    };
    static constexpr RemappedSlot mesh[] = {{36, {5, 0}}, {37, {4, 0}}, {38, {3, 1}}};
    static constexpr RemappedSlot others[] = {
        {39, {4, 0}}, {41, {5, 0}}, {44, {1, 0}}, {45, {2, 0}}, {46, {3, 0}},
    };
    static constexpr RemappedSlot everyStage[] = {
        {59, {0, 1}}, {60, {1, 1}}, {61, {0, 3}}, {62, {7, 0}}, {65, {2, 1}}, {67, {0, 0}},
    };
    std::span<const RemappedSlot> own = others;
    if (type == ProgramType::compute) own = compute;
    if (type == ProgramType::object) own = object;
    if (type == ProgramType::mesh) own = mesh;
    if (const auto slot = find(own, bindPoint)) return *slot;
    if (const auto slot = find(everyStage, bindPoint); slot && type != ProgramType::compute) {
        return *slot;
    }
    return {bindPoint - firstDriverBindPoint, 2};
}

// ---- The map

std::optional<ProgramBindingRemap> ProgramBindingRemap::make(
    const ProgramTables& tables, const ProgramBindingsAndDMAList& bindings,
    const Options& options) {
    ProgramBindingRemap remap;
    remap.customBorderColors = options.customBorderColors;
    if (!tables.isAuxiliary) remap.readGlobals(tables);

    const bool computeLike = isComputeLike(options.type);
    for (const auto& buffer : bindings.buffers) {
        const auto bindPoint = buffer.source.raw();
        if (bindPoint == (computeLike ? 44u : 49u)) remap.hasTextureTable = true;
        if (bindPoint == (computeLike ? 63u : 61u)) remap.bindsGlobally = true;
    }
    if (!remap.mapTextures(bindings, options.layouts)) return std::nullopt;
    remap.mapSamplers(bindings);
    remap.mapBuffers(bindings, options);
    if (options.style == RemapStyle::executeIndirect &&
        options.offsets.size() < bindings.valueWords) {
        return std::nullopt;
    }
    remap.mapValues(bindings, options);

    for (const auto& load : bindings.loads) {
        if (load.kind == LoadOperation::constantStates && load.table == 0) {
            remap.samplerExtent = std::max(
                remap.samplerExtent, load.count / 2 / remap.samplerWords() + load.firstRegister);
        } else if (load.kind == LoadOperation::samplers) {
            remap.samplerExtent = std::max(remap.samplerExtent, load.count + load.firstRegister);
        }
    }
    return remap;
}

void ProgramBindingRemap::readGlobals(const ProgramTables& tables) {
    using L = LoadField;
    const auto& load = tables.load;
    const SlotMask read{{load.u64(L::tableTextures), load.u64(L::tableTexturesHigh)}};
    writtenTextures = {{load.u64(L::writtenTextures), load.u64(L::writtenTexturesHigh)}};
    globalTextures = read | writtenTextures;
    globalSamplers = load.u64(L::samplers);
    hasTextureTable = read.any();
}

bool ProgramBindingRemap::mapTextures(const ProgramBindingsAndDMAList& bindings,
                                      const ArgumentLayouts* layouts) {
    constexpr std::uint32_t kindWritten = 6;
    textures.assign(bindings.textureWords, BindingWord::unfilled());
    isWritten.assign(bindings.textureWords / 3, false);
    std::optional<Range> range;
    for (const auto& texture : bindings.textures) {
        const auto first = 3 * texture.location;
        isWritten[texture.location] = texture.kind == kindWritten;
        if (texture.isDirect()) {
            include(range, first, 3);
            for (std::uint32_t k = 0; k < 3; ++k) textures[first + k] = inTable(0, first + k);
            continue;
        }
        const auto number = texture.source.table();
        if (!layouts || number >= layouts->size() || !(*layouts)[number]) return false;
        const auto base = std::uint32_t((*layouts)[number]->offset(texture.slot()) / 8);
        for (std::uint32_t k = 0; k < 3; ++k) {
            textures[first + k] = inArgumentBuffer(number, base + k);
        }
    }
    textureRange = range.value_or(Range{});
    return true;
}

void ProgramBindingRemap::mapSamplers(const ProgramBindingsAndDMAList& bindings) {
    samplers.assign(bindings.samplerWords, BindingWord::unfilled());
    std::optional<Range> range;
    for (const auto& sampler : bindings.samplers) {
        auto& word = samplers[sampler.location];
        if (!sampler.isSupplied()) {
            word = BindingWord::notSupplied();
        } else if (!sampler.isDirect()) {
            word = sampler.source;
        } else {
            word = inTable(0, sampler.location);
            include(range, samplerWords() * sampler.location, samplerWords());
        }
    }
    samplerRange = range.value_or(Range{});
}

void ProgramBindingRemap::mapBuffers(const ProgramBindingsAndDMAList& bindings,
                                     const Options& options) {
    const bool computeLike = isComputeLike(options.type);
    const auto executeIndirectWord = [&](std::uint32_t bindPoint) {
        if (bindPoint == (computeLike ? 48u : 53u)) return inTable(Tables::driverTable, bindPoint);
        if (bindPoint < firstDriverBindPoint) return inTable(Tables::applicationBuffers, bindPoint);
        constexpr std::uint32_t tables[] = {Tables::frequency0, Tables::frequency1,
                                            Tables::frequency2, Tables::frequency3};
        const auto [slot, frequency] =
            remapBindPoint(bindPoint, computeLike ? ProgramType::compute : options.type);
        return inTable(tables[frequency], slot);
    };

    buffers.assign(bindings.bufferWords, BindingWord::unfilled());
    std::optional<Range> range;
    for (const auto& buffer : bindings.buffers) {
        const auto word = buffer.location / 2;
        if (!buffer.isDirect()) {
            buffers[word] =
                inArgumentBuffer(buffer.source.table(), buffer.kind == 0 ? buffer.slot() : 0);
            continue;
        }
        include(range, word, 1);
        buffers[word] = options.style == RemapStyle::normal
                            ? inTable(0, word)
                            : executeIndirectWord(buffer.source.raw());
    }
    bufferRange = range.value_or(Range{});
}

void ProgramBindingRemap::mapValues(const ProgramBindingsAndDMAList& bindings,
                                    const Options& options) {
    values.resize(bindings.valueWords);
    if (options.style == RemapStyle::normal) {
        for (std::uint32_t i = 0; i < values.size(); ++i) values[i] = inTable(0, i);
        return;
    }
    constexpr std::uint32_t tables[] = {Tables::frequency2, Tables::frequency0, Tables::kind2,
                                        Tables::kind3};
    const std::uint32_t firstOfDriver = isComputeLike(options.type) ? 68 : 70;
    for (std::uint32_t i = 0; i < values.size(); ++i) {
        const auto offset = options.offsets[i];
        const auto place = std::uint32_t(offset.get<DriverEIOffset::Offset>());
        const auto kind = offset.get<DriverEIOffset::Kind>();
        values[i] = place == DriverEIOffset::notSupplied().raw()
                        ? BindingWord::notSupplied()
                        : inTable(tables[kind], kind == 0 ? place + firstOfDriver : place);
    }
    constexpr std::uint32_t kindPair = 64;
    for (const auto& value : bindings.values) {
        if (value.kind != kindPair || value.location + 1 >= values.size()) continue;
        for (const auto word : {value.location, value.location + 1}) {
            values[word] = inTable(Tables::pairTable, options.offsets[word].raw());
        }
    }
}

// ---- Programs for indirect command buffers

bool ProgramBindingRemap::isShaderExecuteIndirectCompatible(
    const ProgramTables& tables, const ProgramBindingsAndDMAList& bindings, bool isCompute) {
    const auto isBound = [](const ProgramBinding& binding) {
        return binding.isDirect() && binding.isSupplied();
    };
    constexpr std::uint32_t boundValues[] = {11, 12, 13, 16, 17, 62, 93, 97, 98, 113};
    const bool hasSamplers = tables.load.u64(LoadField::samplers) != 0;
    const auto isForbidden = [&](const ProgramBinding& buffer) {
        if (!buffer.isDirect()) return false;
        const auto slot = buffer.slot() + (isCompute ? 5 : 0);
        return slot == 49 || slot == 50 || (slot == 53 && hasSamplers);
    };
    return std::all_of(bindings.textures.begin(), bindings.textures.end(),
                       [](const auto& texture) { return !texture.isDirect(); }) &&
           std::none_of(bindings.samplers.begin(), bindings.samplers.end(), isBound) &&
           std::none_of(bindings.values.begin(), bindings.values.end(),
                        [&](const auto& value) {
                            const auto* const end = std::end(boundValues);
                            return std::find(boundValues, end, value.kind) != end && isBound(value);
                        }) &&
           std::none_of(bindings.buffers.begin(), bindings.buffers.end(), isForbidden);
}

}  // namespace Zarn
