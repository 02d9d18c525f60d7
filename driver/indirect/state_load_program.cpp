/*
 * Packs the instructions back to back at the destination: local memory words if given, constants
 * for the table addresses, an ending chosen by the ABI, and the branch last. Parts that are absent
 * leave no gap, and the length answered is the distance written. The destination must have room,
 * as nothing checks it.
 */
#include "driver/indirect/state_load_program.h"

#include <cstring>

namespace Zarn {

std::uint32_t IndirectExecutionCommonGen4::emitABIStateLoadProgram(const CommandProgram& program,
                                                                   std::uint8_t* destination) {
    auto* end = destination;
    const auto add = [&](const auto& instruction) {
        std::memcpy(end, &instruction, sizeof instruction);
        end += sizeof instruction;
    };
    const auto addAddress = [&](std::uint32_t firstRegister, std::uint64_t address) {
        if (address == 0) return;
        // The lower half goes first: 0x500001000 puts 0x1000 in firstRegister and 5 in the next
        // one.
        for (std::uint32_t half = 0; half < 2; ++half) {
            add(TemporaryConstant{}
                    .set<TemporaryConstant::Register>(firstRegister + half)
                    .set<TemporaryConstant::Value>(address >> 32 * half));
        }
    };
    if (program.localMemory) add(*program.localMemory);
    const auto& tables = program.tables;
    using Load = IndirectStateLoad;
    addAddress(Load::buffers, tables.buffers);
    addAddress(Load::arguments, tables.arguments);
    addAddress(Load::pipeline, tables.pipeline);
    addAddress(Load::pass, tables.pass);
    addAddress(Load::threadgroupOffsets, tables.threadgroupOffsets);
    addAddress(Load::attributeStrides, tables.attributeStrides);

    // The first ABI gets its ending even without a branch, which a pipeline may write later. An
    // inherited program with a branch gets neither ending.
    if (program.abi == ABI::program) {
        add(IndirectStateLoad::branchEnd);
    } else if (!program.branch) {
        add(commandEnd);
    }
    if (program.branch) add(*program.branch);
    return std::uint32_t(end - destination);
}

}  // namespace Zarn
