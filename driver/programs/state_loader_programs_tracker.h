/// For tools that look at what the GPU runs: the state-load programs that an encoder has written.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "driver/programs/program_type.h"
#include "driver/programs/program_writer.h"
#include "platform/gantrel/pipeline_state.h"

namespace Zarn {

class ProgramVariant;

class StateLoaderProgramsTracker {
public:
    /// Only for encoders whose programs are captured.
    bool isEnabled = false;

    void append(const ProgramVariant& variant, const WrittenProgram& program) {
        if (isEnabled) [[unlikely]]
            add(variant, program);
    }
    /// Hands over what was written since the last call. `name`: for all of them; else each has the
    /// one of its kind.
    void appendProgramAddressTables(Device& device, TLQProgramAddressTables& tables,
                                    TLQPipelineBinaries& binaries, const std::string& name = {});

private:
    struct Program {
        ProgramVariantType kind;
        std::uint32_t debugIdentifier;
        WrittenProgram copy;
    };
    void add(const ProgramVariant& variant, const WrittenProgram& program);

    std::vector<Program> _programs;
};

}  // namespace Zarn
