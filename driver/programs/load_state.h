/// Everything that makes a program ready to run, written down once when its variant is made: the
/// state-load program that fills its registers, and its constants. Encoders copy from here at every
/// draw and dispatch.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "driver/programs/argument_layouts.h"
#include "driver/programs/compiled_program.h"
#include "driver/programs/execute_indirect.h"
#include "driver/programs/state_load_encoder.h"
#include "driver/programs/uniform_block.h"

namespace Zarn {

class Device;

class ProgramVariantESLState {
public:
    /// `code`: where the program lies. `executeIndirect`: the GPU may launch it by itself.
    ProgramVariantESLState(Device& device, const ArgumentTableLayout& layout,
                           const CompiledProgram& program, BufferView code, bool executeIndirect);

    /// Makes the program for indirect command buffers too. `remap` is in their style.
    void setupExecuteIndirectESL(const CompiledProgram& program, const ProgramBindingRemap& remap,
                                 BufferView code);
    /// None unless the program can run from them.
    std::unique_ptr<ExecuteIndirectProgram> executeIndirect;

    /// What the program takes of the GPU. Linked functions may need more: see `require`.
    struct Needs {
        std::uint32_t temporaries = 0;
        std::uint32_t spillBytes = 0;  ///< per thread
        std::uint32_t interfaceRegisters = 0;
        std::uint32_t invariantSpillBytes = 0;  ///< of what threads have in common
        friend bool operator==(const Needs&, const Needs&) = default;
    };
    const Needs& needs() const { return _needs; }
    const Needs& ownNeeds() const { return _ownNeeds; }
    /// What the program needs when it calls functions that need so much.
    Needs needsWith(const Needs& linked) const;
    void require(const Needs& linked);

    /// Ends the state-load programs, with what `needs` says and this much memory of a core.
    void finish(std::uint32_t localMemory = 0);

    ESLStateLoadEncoderGen1 encoder;
    /// How to copy it, with the arguments of the moment: see `emitUscStateLoad`.
    StateLoadSections sections;
    std::vector<std::uint32_t> patches;

    /// An instruction that stays free for the samplers of linked functions: only a launch knows
    /// where they are. They go behind the program's own.
    struct LinkedSamplers {
        std::uint32_t offset;  ///< in the state-load program
        std::uint8_t firstRegister;
    };
    std::optional<LinkedSamplers> linkedSamplers;

    UniformBlock uniforms;

private:
    friend class StateLoadBuilder;
    void setProgram(ESLStateLoadEncoderGen1& encoder, const CompiledProgram& program,
                    BufferView code) const;

    Device& _device;
    const ProgramVariantType _variant;
    Needs _ownNeeds, _needs;
    const std::uint32_t _leastTemporaries;
};

}  // namespace Zarn
