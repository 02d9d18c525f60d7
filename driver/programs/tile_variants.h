/// Programs of the driver that begin and end every tile of a render pass: the background object
/// loads or clears what the tile holds, the end of tile stores it. Passes share them; the render
/// state loader writes their arguments.
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "driver/compiler/program_key.h"
#include "driver/hardware/kernel_records.h"
#include "driver/programs/argument_gathering.h"
#include "driver/programs/program_variant.h"
#include "driver/programs/shader_pass_information.h"

namespace Zarn {

struct ProgramStage;

/// What both have.
class DriverTileProgramVariant : public ProgramVariant {
public:
    const ProgramArguments arguments;
    /// It serves many passes, and learns from its arguments what this one wants.
    const bool isGeneral;

protected:
    DriverTileProgramVariant(Device& device, const ArgumentTableLayout& layout,
                             const CompiledProgram& program, ProgramArguments programArguments,
                             bool general);

    /// For a copy of the state-load program at this address.
    TileProgramWords wordsAt(std::uint64_t program) const;

private:
    TileProgramWords _words;
};

class BackgroundObjectProgramVariant final : public DriverTileProgramVariant {
public:
    /// None when the image breaks its own structure.
    static std::unique_ptr<BackgroundObjectProgramVariant> make(
        Device& device, const CorvicDeserializedReply& reply,
        const BackgroundObjectProgramKey& key);

    /// What starts it, for a record. `program`: address of the copy of its state-load program;
    /// `pass`: what the pass wants, which may be more than the program was compiled for.
    TileProgramWords words(std::uint64_t program, PassControlMaskType type,
                           const BackgroundObjectProgramKey& pass) const;

private:
    BackgroundObjectProgramVariant(Device& device, const CompiledProgram& program,
                                   ProgramArguments programArguments,
                                   const BackgroundObjectProgramKey& key);

    const std::array<std::uint32_t, 3> _passMasks;  ///< by `PassControlMaskType`
};

class EndOfTileProgramVariant final : public DriverTileProgramVariant {
public:
    /// None when the image breaks its own structure.
    static std::unique_ptr<EndOfTileProgramVariant> make(Device& device,
                                                         const CorvicDeserializedReply& reply,
                                                         const EndOfTileProgramKey& key);

    /// What starts it, for a record. `program`: address of the copy of its state-load program.
    TileProgramWords words(std::uint64_t program) const { return wordsAt(program); }

private:
    using DriverTileProgramVariant::DriverTileProgramVariant;
};

/// Ends of tile that run like tile functions, for what the pixel back end cannot store.
extern const ProgramStage softwareEndsOfTile;

namespace Fenwo {
using BackgroundObjectProgramVariant = Zarn::BackgroundObjectProgramVariant;
using EndOfTileProgramVariant = Zarn::EndOfTileProgramVariant;
}  // namespace Fenwo

}  // namespace Zarn
