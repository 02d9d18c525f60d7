/// Writes the small programs that stand in front of indirect commands: they hand the addresses of a
/// command's tables to the program that it runs.
#pragma once

#include <cstdint>
#include <optional>

#include "driver/hardware/indirect_command_buffer.h"

namespace Zarn::IndirectExecutionCommonGen4 {

/// Addresses; 0 for a table that the program does not get.
struct Tables {
    std::uint64_t buffers = 0;
    std::uint64_t arguments = 0;
    std::uint64_t pipeline = 0;
    std::uint64_t pass = 0;
    std::uint64_t threadgroupOffsets = 0;
    std::uint64_t attributeStrides = 0;
};

/// What runs behind it.
enum class ABI : std::uint8_t { program, inheritedProgram };

struct CommandProgram {
    ABI abi = ABI::program;
    Tables tables;
    std::optional<LocalMemoryWords> localMemory = {};  ///< of programs that say it themselves
    std::optional<BranchInstruction> branch = {};      ///< none when a pipeline writes it later
};
/// Answers the number of bytes, at most 120.
std::uint32_t emitABIStateLoadProgram(const CommandProgram& program, std::uint8_t* destination);

}  // namespace Zarn::IndirectExecutionCommonGen4
