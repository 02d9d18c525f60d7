/*
 * Works out where each word that a program loads comes from, and how much of the argument block
 * each class of binding takes up. The constructor reads the global masks, then fills a vector for
 * each class and, for textures, samplers and buffers, a range of words; the offsets in the header
 * rest on those ranges and hold only once it is done. `executeIndirect` copies the finished map
 * and gives buffers and values other sources. `runLength` tells how many neighbouring words one
 * load can take.
 */
#include "driver/programs/binding_remap.h"

#include <algorithm>

namespace Zarn {
namespace {

using Kind = WordSource::Kind;

/// Of what stands in an argument buffer, or nowhere.
WordSource sourceOf(const ProgramBinding& binding) {
    if (binding.isInArgumentBuffer()) return {Kind::argumentBuffer, binding.buffer, binding.slot};
    return {Kind::nothing};
}

/// Begins empty, so that the first word sets both ends.
void include(std::optional<ProgramBindingRemap::Range>& range, std::uint32_t first,
             std::uint32_t count) {
    if (!range) range = {first, first + count};
    // The upper end is exclusive, and holes count: words 6 to 8 and then 12 to 14 give 6 and 15.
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

std::uint32_t runLength(std::span<const WordSource> words) {
    std::uint32_t length = 1;
    // A gap does not end the run, but counts only once a matching word follows: slots 4, gap, 6
    // give 3, while 4, gap, 7 give 1. The result is at least 1, which keeps `eachRun` moving.
    for (std::uint32_t i = 1; i < words.size(); ++i) {
        if (words[i] == words[0].next(i)) {
            length = i + 1;
        } else if (words[i].kind != Kind::gap) {
            break;
        }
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
    // Rows of the stage win over shared ones, which compute does not see at all, as a number can
    // lead elsewhere there: 62 is slot 2 of frequency 1 for compute, but slot 7 of frequency 0 for
    // mesh.
    if (const auto slot = find(own, bindPoint)) return *slot;
    if (const auto slot = find(everyStage, bindPoint); slot && type != ProgramType::compute) {
        return *slot;
    }
    // Mesh bind point 40 is in no table and becomes slot 5 here. Below 35 the subtraction would
    // wrap; `executeIndirect` handles those bind points before it calls this.
    return {bindPoint - firstDriverBindPoint, 2};
}

// ---- The map

ProgramBindingRemap::ProgramBindingRemap(const ProgramTables& tables,
                                         const ProgramBindingsAndDMAList& bindings,
                                         ProgramType type, const ProgramBindingOptions& options)
    : customBorderColors(options.customBorderColors) {
    // Has to come before the loop below: it assigns `hasTextureTable`, which the loop can only
    // raise.
    if (!tables.isAuxiliary) readGlobals(tables);

    const bool computeLike = isComputeLike(type);
    for (const auto& buffer : bindings.buffers) {
        if (!buffer.isBound()) continue;
        if (buffer.slot == (computeLike ? 44u : 49u)) hasTextureTable = true;
        if (buffer.slot == (computeLike ? 63u : 61u)) bindsGlobally = true;
    }
    mapTextures(bindings);
    mapSamplers(bindings);
    mapBuffers(bindings);
    for (std::uint32_t i = 0; i < bindings.valueWords; ++i) {
        values.push_back({Kind::argumentBlock, 0, i});
    }
    for (const auto& load : bindings.loads) {
        if ((load.kind == LoadOperation::constantStates && load.table == 0) ||
            load.kind == LoadOperation::samplers) {
            // Counted in registers: a load of 6 from register 8 on gives 14.
            samplerExtent =
                std::max(samplerExtent, load.firstRegister + load.registers(samplerWords()));
        }
    }
}

void ProgramBindingRemap::readGlobals(const ProgramTables& tables) {
    using L = LoadField;
    const auto& load = tables.load;
    const SlotMask read{{load.u64(L::tableTextures), load.u64(L::tableTexturesHigh)}};
    writtenTextures = {{load.u64(L::writtenTextures), load.u64(L::writtenTexturesHigh)}};
    // The union sizes both state areas: with textures 0 and 1 read and 1 and 2 written, each area
    // takes 3 * 3 = 9 words.
    globalTextures = read | writtenTextures;
    globalSamplers = load.u64(L::samplers);
    hasTextureTable = read.any();
}

void ProgramBindingRemap::mapTextures(const ProgramBindingsAndDMAList& bindings) {
    constexpr std::uint32_t kindWritten = 6;
    // A texture has three words of state: the vector goes by texture, the range by word. With
    // textures 2 and 4 bound, the range is 6 to 15 and `textureOffset(4)` is 8 * (12 - 6) = 48.
    // Entries that no binding names stay gaps.
    textures.resize(bindings.textureWords / 3);
    getsWrittenState.resize(textures.size());
    std::optional<Range> range;
    for (const auto& texture : bindings.textures) {
        const auto number = texture.location;
        getsWrittenState[number] = texture.kind == kindWritten;
        textures[number] = sourceOf(texture);
        if (!texture.isBound()) continue;
        textures[number] = {Kind::argumentBlock, 0, number};
        include(range, 3 * number, 3);
    }
    // With nothing bound the range is 0 to 0 and takes no room in the block.
    textureRange = range.value_or(Range{});
}

void ProgramBindingRemap::mapSamplers(const ProgramBindingsAndDMAList& bindings) {
    samplers.resize(bindings.samplerWords);
    std::optional<Range> range;
    for (const auto& sampler : bindings.samplers) {
        const auto number = sampler.location;
        samplers[number] = sourceOf(sampler);
        if (!sampler.isBound()) continue;
        samplers[number] = {Kind::argumentBlock, 0, number};
        // With custom border colors sampler 2 covers words 6 to 8, otherwise word 2 alone.
        include(range, samplerWords() * number, samplerWords());
    }
    samplerRange = range.value_or(Range{});
}

void ProgramBindingRemap::mapBuffers(const ProgramBindingsAndDMAList& bindings) {
    buffers.resize(bindings.bufferWords);
    std::optional<Range> range;
    for (const auto& buffer : bindings.buffers) {
        // Two locations make one address of 8 bytes: location 6 is word 3.
        const auto word = buffer.location / 2;
        buffers[word] = sourceOf(buffer);
        if (!buffer.isBound()) continue;
        buffers[word] = {Kind::argumentBlock, 0, word};
        include(range, word, 1);
    }
    bufferRange = range.value_or(Range{});
}

// ---- Programs for indirect command buffers

ProgramBindingRemap ProgramBindingRemap::executeIndirect(
    const ProgramBindingsAndDMAList& bindings, ProgramType type,
    std::vector<WordSource> valueSources) const {
    using Tables = ExecuteIndirectTable;
    const bool computeLike = isComputeLike(type);
    const auto tableOf = [&](std::uint32_t bindPoint) -> WordSource {
        const auto driverTable = computeLike ? 48u : 53u;
        // Tested first, since this bind point is above 35 too and would otherwise go through
        // `remapBindPoint`. By that way compute bind point 36 becomes slot 2 of table 3.
        if (bindPoint == driverTable) return {Kind::table, Tables::driverTable, bindPoint};
        if (bindPoint < firstDriverBindPoint) {
            return {Kind::table, Tables::applicationBuffers, bindPoint};
        }
        constexpr std::uint32_t tables[] = {Tables::frequency0, Tables::frequency1,
                                            Tables::frequency2, Tables::frequency3};
        const auto [slot, frequency] =
            remapBindPoint(bindPoint, computeLike ? ProgramType::compute : type);
        return {Kind::table, tables[frequency], slot};
    };
    auto remap = *this;
    for (const auto& buffer : bindings.buffers) {
        // Buffers that are not bound keep their source, as do textures and samplers.
        if (buffer.isBound()) remap.buffers[buffer.location / 2] = tableOf(buffer.slot);
    }
    remap.values = std::move(valueSources);
    return remap;
}

bool ProgramBindingRemap::isShaderExecuteIndirectCompatible(
    const ProgramTables& tables, const ProgramBindingsAndDMAList& bindings, bool isCompute) {
    const auto isBound = [](const ProgramBinding& binding) { return binding.isBound(); };
    // The same kinds that `ArgumentUses` classes as texture or sampler. They rule a program out
    // only when bound to a slot.
    constexpr std::uint32_t boundValues[] = {11, 12, 13, 16, 17, 62, 93, 97, 98, 113};
    const bool hasSamplers = tables.load.u64(LoadField::samplers) != 0;
    const auto isForbidden = [&](const ProgramBinding& buffer) {
        if (!buffer.isBound()) return false;
        // Compute has these buffers 5 lower: 44, 45 and 48 become 49, 50 and 53, so one test
        // serves both.
        const auto slot = buffer.slot + (isCompute ? 5 : 0);
        return slot == 49 || slot == 50 || (slot == 53 && hasSamplers);
    };
    // A texture that is neither bound nor in an argument buffer fails too, whereas a sampler fails
    // only when bound. Empty lists pass.
    return std::all_of(bindings.textures.begin(), bindings.textures.end(),
                       [](const auto& texture) { return texture.isInArgumentBuffer(); }) &&
           std::none_of(bindings.samplers.begin(), bindings.samplers.end(), isBound) &&
           std::none_of(bindings.values.begin(), bindings.values.end(),
                        [&](const auto& value) {
                            const auto* const end = std::end(boundValues);
                            return value.isBound() &&
                                   std::find(boundValues, end, value.kind) != end;
                        }) &&
           std::none_of(bindings.buffers.begin(), bindings.buffers.end(), isForbidden);
}

}  // namespace Zarn
