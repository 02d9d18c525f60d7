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

#include "driver/common/bits.h"
#include "driver/common/slot_mask.h"
#include "driver/programs/program_metadata.h"
#include "driver/programs/program_type.h"

namespace Zarn {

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

/// Where a load finds one of its words.
struct WordSource {
    enum class Kind : std::uint8_t {
        gap,             ///< no binding fills it; loads of its neighbours go on across it
        nothing,         ///< the driver does not supply it
        argumentBlock,   ///< that encoders fill for a launch; `slot`: number in its area
        table,           ///< see `ExecuteIndirectTable`
        argumentBuffer,  ///< at bind point `table`
    };
    Kind kind = Kind::gap;
    std::uint32_t table = 0, slot = 0;

    bool isLoaded() const { return kind > Kind::nothing; }
    WordSource next(std::uint32_t distance) const { return {kind, table, slot + distance}; }
    friend bool operator==(const WordSource&, const WordSource&) = default;
};

class ProgramBindingRemap {
public:
    explicit ProgramBindingRemap(const ProgramTables& tables,
                                 const ProgramBindingsAndDMAList& bindings, ProgramType type,
                                 const ProgramBindingOptions& options);
    /// The same for a program that runs from indirect command buffers, which find everything
    /// through tables. `values`: see `executeIndirectValues`.
    ProgramBindingRemap executeIndirect(const ProgramBindingsAndDMAList& bindings, ProgramType type,
                                        std::vector<WordSource> values) const;

    /// Whether the program can be launched by the GPU alone: what it binds comes out of argument
    /// buffers.
    static bool isShaderExecuteIndirectCompatible(const ProgramTables& tables,
                                                  const ProgramBindingsAndDMAList& bindings,
                                                  bool isCompute);

    /// For every texture and sampler, every address, and every word of the values.
    std::vector<WordSource> textures, samplers, buffers, values;
    /// By texture: which of its two states the program gets. Whether it writes it, the binding
    /// says.
    std::vector<bool> getsWrittenState;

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
    bool customBorderColors;
    std::uint32_t samplerWords() const { return customBorderColors ? 3 : 1; }
    /// One past the samplers that the program itself loads; linked functions go on from there.
    std::uint32_t samplerExtent = 0;

    /// Where values begin in the argument block, in bytes.
    std::uint32_t valuesOffset() const {
        return 8 * (textureRange.length() + samplerRange.length() + bufferRange.length() +
                    readTextureWords() + writtenTextureWords() + globalSamplerWords());
    }
    // Where a state or an address lies in the block.
    std::uint32_t textureOffset(std::uint32_t texture) const {
        return 8 * (3 * texture - textureRange.low);
    }
    std::uint32_t samplerOffset(std::uint32_t sampler) const {
        return 8 * (samplerWords() * sampler + textureRange.length() - samplerRange.low);
    }
    std::uint32_t bufferOffset(std::uint32_t word) const {
        return 8 * (word + textureRange.length() + samplerRange.length() - bufferRange.low);
    }

private:
    void readGlobals(const ProgramTables& tables);
    void mapTextures(const ProgramBindingsAndDMAList& bindings);
    void mapSamplers(const ProgramBindingsAndDMAList& bindings);
    void mapBuffers(const ProgramBindingsAndDMAList& bindings);
};

/// Words that one load can fetch: how many follow the first one where it comes from.
std::uint32_t runLength(std::span<const WordSource> words);

/// Calls `visit(first word, first register, number of registers)` for each run of words that an
/// operation loads.
template <class Visitor>
void eachRun(const ProgramBindingRemap& remap, const LoadOperation& load, Visitor&& visit) {
    const std::vector<WordSource>* const areas[] = {&remap.values, &remap.textures, &remap.samplers,
                                                    &remap.buffers};
    static_assert(LoadOperation::values == 0 && LoadOperation::images == 1 &&
                  LoadOperation::samplers == 2 && LoadOperation::addresses == 3);
    if (load.kind >= std::size(areas)) return;
    const std::uint32_t registers = load.kind == LoadOperation::addresses ? 2 : 1;  // of a word
    const auto first = load.first / registers;
    const auto words =
        std::span(*areas[load.kind]).subspan(first, divideUp(load.end(), registers) - first);
    for (std::uint32_t i = 0; i < words.size();) {
        const auto length = words[i].isLoaded() ? runLength(words.subspan(i)) : 1;
        if (words[i].isLoaded()) {
            visit(words[i], load.firstRegister + i * registers, length * registers);
        }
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
