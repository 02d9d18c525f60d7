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
    /// Only while tools want to know.
    bool isEnabled = false;

    void append(const ProgramVariant& variant, const WrittenProgram& program) {
        if (isEnabled) [[unlikely]]
            _programs.push_back({&variant, program});
    }
    /// Hands over what was written since the last call. `name`: for all of them; else each has the
    /// one of its kind.
    void appendProgramAddressTables(Device& device, TLQProgramAddressTables& tables,
                                    TLQPipelineBinaries& binaries, const std::string& name = {});
    /// Those of one kind whose state-load programs the next call will hand over, each once.
    std::vector<const ProgramVariant*> programs(ProgramVariantType kind) const;

private:
    struct Program {
        const ProgramVariant* variant;
        WrittenProgram copy;
    };

    std::vector<Program> _programs;
};

}  // namespace Zarn
