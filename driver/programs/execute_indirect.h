/// Programs that indirect command buffers start: nobody encodes their arguments, so a second
/// state-load program fetches them through the tables of the command that starts it. It is made
/// once, with its variant, and stays where it is.
///
/// A command hands over the addresses of five tables in temporary registers. The program moves them
/// into pairs of uniform registers that it does not need otherwise, loads through them whatever the
/// compiler wants to find in registers, and starts the code.
#pragma once

#include <cstdint>
#include <memory>

#include "driver/programs/compiled_program.h"
#include "driver/programs/state_load_encoder.h"
#include "driver/programs/uniform_block.h"
#include "driver/resources/heap.h"

namespace Zarn {

class ExecuteIndirectProgram {
public:
    /// `remap`: in the style of such programs. None when the program wants something that cannot be
    /// reached through the tables, or leaves no registers for them. Who makes it says what it
    /// starts, then finishes it.
    static std::unique_ptr<ExecuteIndirectProgram> make(ProgramVariantType variant,
                                                        const CompiledProgram& program,
                                                        const ProgramBindingRemap& remap,
                                                        const UniformBlock& constants);

    void finish(Heap& heap);
    /// Also after `finish`.
    void patchTempSpillSize(std::uint32_t temporaries, std::uint32_t spillBytes);

    ESLStateLoadEncoderGen1 encoder;
    /// One past the highest that it or the program uses.
    std::uint32_t uniformRegisters = 0;
    /// Where it lies, when it is finished.
    const HeapBuffer& memory() const { return _memory; }

private:
    explicit ExecuteIndirectProgram(ProgramVariantType variant) : encoder(variant) {}
    void copyToMemory();

    HeapBuffer _memory;
};

}  // namespace Zarn
