/// Builds the state-load program of a shader program, once for each variant, and copies it into
/// command memory for every draw and dispatch, where the addresses of the moment are filled in.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "driver/hardware/state_load_words.h"
#include "driver/programs/program_type.h"

namespace Zarn {

/// The part of a core's local memory that holds an image: of a threadgroup, or of a tile.
struct ImageBlock {
    std::uint32_t sampleWords = 0;  ///< of 4 bytes
    std::uint32_t samples = 1, width = 0, height = 0;
};

namespace ESLInstructionEncoderGen2_3 {

struct SpecLM : LocalMemoryWords {
    SpecLM() { shape.set<LocalMemoryShape::Shape>(LocalMemoryShape::noImage); }
    /// `memory`: bytes that the program uses beside the image.
    void setComputeImageBlockData(const ImageBlock& image, std::uint32_t memory);
    void setFragmentImageBlockData(const ImageBlock& image, std::uint32_t memory);
};

}  // namespace ESLInstructionEncoderGen2_3

class ESLStateLoadEncoderGen1 {
public:
    using SpecLM = ESLInstructionEncoderGen2_3::SpecLM;

    enum class HeaderForm : std::uint8_t { withLocalMemory, programOnly, none };
    struct Header {
        SpecLM localMemory;
        LoadShaderHeader program;
    };
    static_assert(sizeof(Header) == 14);

    explicit ESLStateLoadEncoderGen1(ProgramVariantType variant) : _variant(variant) {}
    ProgramVariantType variant() const { return _variant; }

    // ---- The program, in the order of its instructions

    /// Any instruction.
    template <class Instruction>
    void add(const Instruction& instruction) {
        const auto* bytes = reinterpret_cast<const std::uint8_t*>(&instruction);
        auto size = sizeof instruction;
        if constexpr (requires { Instruction::bytes; }) size = Instruction::bytes;
        _program.insert(_program.end(), bytes, bytes + size);
    }
    /// Answers the number of instructions, as `addImageStateDMA` does.
    std::uint32_t addUniformDMA(std::uint32_t firstRegister, std::uint32_t count,
                                std::uint64_t address);
    void addUniformConstant(std::uint32_t number, std::uint32_t value);

    /// `address` is that of the first state; answers the number of instructions.
    std::uint32_t addImageStateDMA(std::uint32_t firstRegister, std::uint32_t count,
                                   std::uint64_t address);
    void addSamplerStateDMA(std::uint32_t firstRegister, std::uint32_t count,
                            std::uint64_t address);
    /// `base`: register that holds the address to which `byteOffset` is added.
    void addEmulatedIndirectUniformDMA(std::uint32_t firstRegister, std::uint32_t count,
                                       std::uint32_t base, std::uint32_t byteOffset);
    void finish();

    // ---- The program that it starts

    void patchLdshdr(std::uint32_t temporaries, std::uint64_t address, std::uint64_t size,
                     std::uint32_t spillBytes, bool spillsInvariants);
    /// Also after `finish`.
    void patchLdshdrTempSpillSize(std::uint32_t temporaries, std::uint32_t spillBytes);

    /// What fragment programs add: see `ProgramSize`. Before `finish`.
    void patchFragmentHeader(bool hasOutputValue, bool value9, std::uint32_t secondTemporaries);

    /// Memory of a core that every use of the program needs, in bytes.
    void setLocalMemory(std::uint32_t bytes);

    const Header& header() const { return _header; }

    std::span<const std::uint8_t> program() const { return _program; }
    std::size_t size() const { return _program.size(); }
    std::size_t headerOffset() const { return _headerOffset; }
    std::size_t fragmentWordOffset() const { return _fragmentWordOffset; }

    // Set by the variant, before `finish`.

    HeaderForm headerForm = HeaderForm::withLocalMemory;
    std::uint16_t tail = 0;
    static constexpr std::uint64_t noContinuation = 0xFFFFFFFF;
    std::uint64_t continuation = noContinuation;

    // What launches must know of it: one past the highest register of each kind.

    std::uint32_t imageRegisterEnd = 0, samplerRegisterEnd = 0, uniformRegisterEnd = 0;
    std::uint8_t constantPhaseRegisters = 0;
    std::uint8_t invariantSpillRegisters = 0;

private:
    void appendHeader();

    const ProgramVariantType _variant;
    std::vector<std::uint8_t> _program;
    Header _header;
    std::size_t _headerOffset = 0, _fragmentWordOffset = 0;
    bool _finished = false;
};

/// What of a state-load program changes from use to use. The program has its instructions in this
/// order; the patch list names, one instruction after the other, where their values stand.
struct StateLoadSections {
    std::uint32_t frontBytes = 0;
    std::uint32_t frontAddresses = 0, frontConstants = 0;  ///< to patch among the front bytes
    std::uint32_t relative = 0;                            ///< instructions that all add `base`
    std::uint64_t base = 0;
    std::uint32_t direct = 0;         ///< one value each
    std::uint32_t indirect = 0;       ///< an array's address and an index each
    std::uint32_t backConstants = 0;  ///< to patch behind these
};

/// Values by number: the driver's own arguments, and, behind a mark, those of the program.
struct StateLoadValues {
    static constexpr std::uint32_t ofProgram = 0x20000000;
    const std::uint64_t *driver, *program;
    std::uint64_t operator[](std::uint32_t number) const {
        return number < ofProgram ? driver[number] : program[number - ofProgram];
    }
};

/// `localMemory`: that this use of the program needs. Answers the end of the copy, at a multiple of
/// 8 bytes.
std::uint8_t* emitUscStateLoad(const ESLStateLoadEncoderGen1& encoder,
                               const ESLStateLoadEncoderGen1::SpecLM& localMemory,
                               std::uint8_t* destination, const StateLoadSections& sections,
                               const std::uint32_t* patches, const StateLoadValues& values);

}  // namespace Zarn
