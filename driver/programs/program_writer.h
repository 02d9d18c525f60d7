/// Writes what a program needs at a draw or a dispatch into command memory: its argument block,
/// gathered out of the tables of its stage, and a copy of its state-load program, which loads from
/// that block. Launch words then point at the copy.
#pragma once

#include <cstdint>

#include "driver/hardware/driver_slots.h"
#include "driver/programs/argument_gathering.h"
#include "driver/programs/program_variant.h"
#include "driver/submission/data_buffers.h"

namespace Zarn {

/// What a program gets its arguments from.
struct StageTables {
    ArgumentSources sources;
    /// Places in the tables where the program finds parts of its own argument block. Only `values`
    /// is always there; the others are for programs that have such parts.
    std::uint64_t *readTextures, *writtenTextures, *samplers, *globals, *values;
};

/// `driver`: what the driver tells the stage, `user`: the application's tables.
template <class DriverTable>
StageTables tablesOf(DriverTable& driver, const ArgumentSources& user) {
    using Slot = typename DriverTable::Slot;
    const auto place = [&](std::uint32_t slot) { return &driver.buffers[slot - firstDriverSlot]; };
    StageTables tables{user,
                       place(Slot::readTextures),
                       place(Slot::writtenTextures),
                       place(Slot::samplers),
                       place(Slot::globals),
                       &driver.values};
    tables.sources.arrays[DriverArgumentOffset::driver] = {&driver, sizeof driver};
    return tables;
}

struct ProgramPools {
    eZarnDataBufferPools arguments, programs;
};

/// Any variant that has arguments.
struct LoadableProgram {
    template <class Variant>
    LoadableProgram(const Variant& program) : variant(program), arguments(program.arguments) {}

    const ProgramVariant& variant;
    const ProgramArguments& arguments;
};

/// Room for the argument block and for the copy of the state-load program.
struct ProgramPlace {
    DataBufferSpan arguments, program;
};
ProgramPlace placeProgram(DataBufferAllocator& buffers, ProgramPools pools,
                          const LoadableProgram& program);

/// The copy of the state-load program.
struct WrittenProgram {
    const std::uint8_t* cpu;
    std::uint64_t gpu;
    std::size_t size;
};
/// `localMemory`: that this use of the program needs.
WrittenProgram writeProgram(const ProgramPlace& place, const LoadableProgram& program,
                            const ESLStateLoadEncoderGen1::SpecLM& localMemory,
                            const StageTables& tables);

}  // namespace Zarn
