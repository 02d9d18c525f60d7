/// What a compiler says about a program beside its code: the tables of the image, and the lists
/// that are read out of them once. Variants, remaps and load states are built from these; nobody
/// else reads the tables of a program.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "driver/common/metadata_table.h"
#include "driver/common/slot_mask.h"
#include "driver/hardware/program_fields.h"
#include "driver/programs/indirect_argument_layout.h"
#include "driver/programs/program_stage.h"

namespace Zarn {

class CorvicDeserializedReply;

inline constexpr std::uint32_t mostTemporariesOfThread = 256;
/// Symbol of the vertex program behind a mesh program.
inline constexpr std::string_view auxiliaryEntry = "corvic.main.aux.passthrough_vertex";

/// The tables of one program; they refer to the image.
struct ProgramTables {
    /// `auxiliary`: the second program of the image, the vertex program behind a mesh program.
    explicit ProgramTables(const CorvicDeserializedReply& reply, bool auxiliary = false);

    MetadataTable root, program;   ///< `program`: see `ProgramField`
    MetadataTable loadRoot, load;  ///< `load`: see `LoadField`
    MetadataTable architectureRoot;
    std::uint32_t entryOffset = 0;  ///< in the code
    /// Some programs begin with a phase that computes constants; it goes on into the program.
    std::optional<std::uint32_t> constantPhaseOffset;
    bool isAuxiliary;
    bool isWhole;  ///< false: it cannot run, as something is missing, or no thread has as much
};

/// Something that the program finds in its argument block. Whatever it names exists in its stage.
struct ProgramBinding {
    enum class Source : std::uint8_t {
        nothing,         ///< the driver does not supply it
        slot,            ///< the application binds it, or the driver
        argumentBuffer,  ///< it stands in the buffer at `buffer`
    };

    std::uint32_t kind = 0;
    Source source = Source::nothing;
    std::uint32_t buffer = 0;
    std::uint32_t slot = 0;      ///< in an argument buffer, words of 8 bytes
    std::uint32_t location = 0;  ///< in the area of its class: number, or register for buffers
    bool isWritten = false;      ///< buffers and textures; they are read in any case

    bool isBound() const { return source == Source::slot; }
    bool isInArgumentBuffer() const { return source == Source::argumentBuffer; }
};

/// One step of filling the registers of a program.
struct LoadOperation {
    enum Kind : std::uint32_t {
        values,  ///< uniform registers from words of the argument block
        images,
        samplers,
        addresses,  ///< uniform registers from buffer addresses
        fromBuffer = 5,
        constants = 6,  ///< uniform registers from the program's constants
        constantStates = 7,
        constantsAddress = 9,
        zero = 10,
        imageRegisters = 11,  ///< loads nothing, but the program has them
    };
    std::uint32_t kind = 0;
    std::uint32_t table = 0;  ///< whose memory it reads; for `constantStates` what they are
    std::uint32_t count = 0;
    std::uint32_t firstRegister = 0, first = 0;

    std::uint32_t end() const { return first + count; }
    /// How many it fills. `samplerWords`: of 8 bytes, for the state of a constant sampler.
    std::uint32_t registers(std::uint32_t samplerWords) const;
};

struct ProgramBindingOptions {
    /// Samplers with border colours of their own take three words instead of one.
    bool customBorderColors = false;
    const ArgumentLayouts* layouts = nullptr;

    std::uint32_t samplerWords() const { return customBorderColors ? 3 : 1; }
};

/// What the compiler says of all writes of a function together.
struct MemoryWrites {
    static MemoryWrites of(const MetadataTable& program);

    bool any = false;  ///< in a way that others may see
    bool textures = false;
};

struct GlobalMasks {
    std::uint64_t buffers = 0, textures = 0, texturesHigh = 0, samplers = 0, values = 0;
    friend bool operator==(const GlobalMasks&, const GlobalMasks&) = default;
};

/// The bindings and load operations of a program, checked: every location lies in its area, every
/// binding is one that the stage has, every operation reads and writes what exists.
struct ProgramBindingsAndDMAList {
    /// None when the lists contradict each other or ask for what does not exist.
    static std::optional<ProgramBindingsAndDMAList> read(const ProgramTables& tables,
                                                         const ProgramStage& stage,
                                                         const ProgramBindingOptions& options);

    std::vector<ProgramBinding> textures, samplers, buffers, values;
    /// Words of 8 bytes in the areas of textures, samplers and buffers; of 4 bytes for values.
    std::uint32_t textureWords = 0, samplerWords = 0, bufferWords = 0, valueWords = 0;
    /// What the image brings along, in words of 4 bytes: all, and the states among it.
    std::uint32_t constantWords = 0, constantStateWords = 0;
    GlobalMasks global;
    SlotMask linkedBuffers;  ///< that linked functions use when they write textures
    std::vector<LoadOperation> loads;

private:
    bool hasRoom() const;
    bool has(const LoadOperation& load, const ProgramStage& stage) const;
    bool fillsRegisters(std::uint32_t samplerWords) const;
};

/// Functions that other programs may call, by name.
class VisibleFunctionsMap {
public:
    /// `code`: address of the program's code.
    void populate(const MetadataTable& load, std::uint64_t code);
    /// All ones for a name that is not there.
    std::uint64_t getVisibleFunctionOffset(std::string_view name) const;
    const std::map<std::string, std::uint64_t, std::less<>>& functions() const { return _offsets; }

private:
    std::map<std::string, std::uint64_t, std::less<>> _offsets;
};

/// The compiler's figures on its work, as pipelines report them.
struct CompileStatistics {
    CompileStatistics() = default;
    CompileStatistics(const CorvicDeserializedReply& reply, const MetadataTable& program);

    std::uint32_t temporaryRegisters = 0, instructions = 0;
    float compilationTime = 0;  ///< milliseconds
    std::uint32_t uniformRegisters = 0, alu = 0;
    std::uint32_t threadgroupAtomics = 0, threadgroupLoads = 0, threadgroupStores = 0;
    std::uint32_t deviceAtomics = 0, deviceLoads = 0, deviceStores = 0;
    std::uint32_t branches = 0, textureReads = 0, textureWrites = 0, waits = 0;
    std::uint32_t fp16Instructions = 0, fp32Instructions = 0;
    std::uint32_t int16Instructions = 0, int32Instructions = 0;
    std::uint32_t spills = 0, threadInvariantSpills = 0, threadgroupMemory = 0;
    std::uint32_t constantPhaseRegisters = 0;
    bool hasConstantPhase = false;
    std::vector<std::pair<std::string, std::uint32_t>> telemetry;
    std::string remarks;
};

}  // namespace Zarn
