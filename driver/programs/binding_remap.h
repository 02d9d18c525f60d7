/// Where every word of a program's argument block comes from. Made from the lists of the program
/// when a variant is built, read while its load state and its gather plans are written, and then
/// gone.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <iterator>
#include <optional>
#include <span>
#include <vector>

#include "driver/common/slot_mask.h"
#include "driver/hardware/binding_word.h"
#include "driver/programs/indirect_argument_layout.h"
#include "driver/programs/program_metadata.h"
#include "driver/programs/program_type.h"

namespace Zarn {

/// Where programs that run from indirect command buffers find a word of the driver.
struct DriverEIOffset : Word<DriverEIOffset> {
    struct Offset : Field<0, 30> {};
    struct Kind : Field<30, 2> {};
    using Fields = FieldList<Offset, Kind>;
    static constexpr DriverEIOffset notSupplied() { return fromRaw(0x3FFFFFFF); }
};

/// From here on buffers are the driver's own.
inline constexpr std::uint32_t firstDriverBindPoint = 35;

/// Tables of programs that run from indirect command buffers.
struct ExecuteIndirectTable {
    enum : std::uint32_t {
        driverTable = 0,
        applicationBuffers = 2,
        frequency0 = 3,
        frequency1 = 5,
        frequency2 = 6,
        pairTable = 8,
        kind2 = 10,
        kind3 = 11,
        frequency3 = 12,
    };
};

/// Words that go on from one to the next, beginning at `first`: their number. Unfilled words do not
/// end a run.
std::uint32_t runLength(std::span<const BindingWord> words, std::uint32_t first, std::uint32_t end);

class ProgramBindingRemap {
public:
    enum class RemapStyle : std::uint8_t { normal, executeIndirect };

    struct Options {
        ProgramType type = ProgramType::vertex;
        /// Samplers with border colours of their own take three words instead of one.
        bool customBorderColors = false;
        const ArgumentLayouts* layouts = nullptr;
        RemapStyle style = RemapStyle::normal;
        std::span<const DriverEIOffset> offsets = {};  ///< for each word of the values
    };
    /// None when a binding names an argument buffer that has no layout.
    static std::optional<ProgramBindingRemap> make(const ProgramTables& tables,
                                                   const ProgramBindingsAndDMAList& bindings,
                                                   const Options& options);

    /// Whether the program can be launched by the GPU alone: what it binds comes out of argument
    /// buffers.
    static bool isShaderExecuteIndirectCompatible(const ProgramTables& tables,
                                                  const ProgramBindingsAndDMAList& bindings,
                                                  bool isCompute);

    /// One word for each word of the areas; three for a texture.
    std::vector<BindingWord> textures, samplers, buffers, values;
    std::vector<bool> isWritten;  ///< by texture

    /// The part of an area that the application's own bindings fill, in words of 8 bytes.
    struct Range {
        std::uint32_t low = 0, high = 0;
        std::uint32_t length() const { return high - low; }
    };
    Range textureRange, samplerRange, bufferRange;

    // Textures and samplers that the program reaches by a number of its own choice.
    SlotMask globalTextures, writtenTextures;
    std::uint64_t globalSamplers = 0;
    bool hasTextureTable = false;
    std::uint32_t globalTextureWords() const { return 3 * globalTextures.count(); }
    std::uint32_t globalSamplerWords() const {
        return samplerWords() * std::uint32_t(std::popcount(globalSamplers));
    }
    /// Words in front of the values that hold states of those: to read, and to write, textures.
    std::uint32_t readTextureWords() const { return hasTextureTable ? globalTextureWords() : 0; }
    std::uint32_t writtenTextureWords() const {
        return writtenTextures.any() ? globalTextureWords() : 0;
    }

    bool bindsGlobally = false;  ///< linked functions bind resources through a table
    bool customBorderColors = false;
    std::uint32_t samplerWords() const { return customBorderColors ? 3 : 1; }
    /// One past the samplers that the program itself loads; linked functions go on from there.
    std::uint32_t samplerExtent = 0;

    /// Where values begin in the argument block, in bytes.
    std::uint32_t valuesOffset() const {
        return 8 * (textureRange.length() + samplerRange.length() + bufferRange.length() +
                    readTextureWords() + writtenTextureWords() + globalSamplerWords());
    }
    // Where the state or address of a word lies in the block.
    std::uint32_t textureOffset(std::uint32_t word) const { return 8 * (word - textureRange.low); }
    std::uint32_t samplerOffset(std::uint32_t sampler) const {
        return 8 * (samplerWords() * sampler + textureRange.length() - samplerRange.low);
    }
    std::uint32_t bufferOffset(std::uint32_t word) const {
        return 8 * (word + textureRange.length() + samplerRange.length() - bufferRange.low);
    }

private:
    void readGlobals(const ProgramTables& tables);
    bool mapTextures(const ProgramBindingsAndDMAList& bindings, const ArgumentLayouts* layouts);
    void mapSamplers(const ProgramBindingsAndDMAList& bindings);
    void mapBuffers(const ProgramBindingsAndDMAList& bindings, const Options& options);
    void mapValues(const ProgramBindingsAndDMAList& bindings, const Options& options);
};

/// Calls `visit(first word, first register, number of registers)` for each run of words that an
/// operation loads. Operations that load none have no runs.
template <class Visitor>
void eachRun(const ProgramBindingRemap& remap, const LoadOperation& load, Visitor&& visit) {
    const struct {
        const std::vector<BindingWord>& words;
        std::uint32_t unit, perWord;  ///< a register has several words, or a word several registers
    } areas[] = {{remap.values, 1, 1},
                 {remap.textures, 3, 1},
                 {remap.samplers, 1, 1},
                 {remap.buffers, 1, 2}};
    static_assert(LoadOperation::values == 0 && LoadOperation::images == 1 &&
                  LoadOperation::samplers == 2 && LoadOperation::addresses == 3);
    if (load.kind >= std::size(areas)) return;
    const auto& [words, unit, perWord] = areas[load.kind];
    for (auto i = load.first; i < load.end();) {
        const auto word = i * unit / perWord, end = load.end() * unit / perWord;
        const auto run = word < end ? runLength(words, word, end) : 1;
        const auto length = std::max(run / unit, 1u) * perWord;
        visit(words[word], load.firstRegister + i - load.first, length);
        i += length;
    }
}

/// A buffer of the driver's in the tables of programs that run from indirect command buffers: which
/// of their four tables, and where in it.
struct DriverTableSlot {
    std::uint32_t slot;
    std::uint8_t frequency;
};
DriverTableSlot remapBindPoint(std::uint32_t bindPoint, ProgramType type);

}  // namespace Zarn
