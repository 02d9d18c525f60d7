/// Where every word of a program's argument block comes from. Made from the lists of the program
/// when a variant is built, read while its load state and its gather plans are written, and then
/// gone.
#pragma once

#include <bit>
#include <cstdint>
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

/// A buffer of the driver's in the tables of programs that run from indirect command buffers: which
/// of their four tables, and where in it.
struct DriverTableSlot {
    std::uint32_t slot;
    std::uint8_t frequency;
};
DriverTableSlot remapBindPoint(std::uint32_t bindPoint, ProgramType type);

}  // namespace Zarn
