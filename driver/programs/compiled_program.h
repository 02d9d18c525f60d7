/// A program as the compiler made it, read and checked: what everything about a variant is built
/// from. It refers to the image and lives only while the variant is made.
#pragma once

#include <optional>

#include "driver/compiler/compiler_reply.h"
#include "driver/programs/argument_uses.h"
#include "driver/programs/binding_remap.h"
#include "driver/programs/program_metadata.h"

namespace Zarn {

struct CompiledProgram {
    /// None when the image breaks its own structure, or asks for what the stage does not have.
    static std::optional<CompiledProgram> read(const CorvicDeserializedReply& reply,
                                               const ProgramStage& stage,
                                               const ProgramBindingOptions& options,
                                               bool auxiliary = false) {
        const ProgramTables tables(reply, auxiliary);
        if (!tables.isWhole) return std::nullopt;
        auto bindings = ProgramBindingsAndDMAList::read(tables, stage, options);
        if (!bindings) return std::nullopt;
        const ProgramBindingRemap remap(tables, *bindings, stage.type, options);
        const ArgumentUses uses(stage.layout, tables, *bindings, remap);
        return CompiledProgram{reply, tables, *std::move(bindings), remap, uses};
    }

    const CorvicDeserializedReply& reply;
    ProgramTables tables;
    ProgramBindingsAndDMAList bindings;
    ProgramBindingRemap remap;
    ArgumentUses uses;
};

}  // namespace Zarn
