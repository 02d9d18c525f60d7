/// How variants of the driver's own programs are made, which have nothing to link.
#pragma once

#include <utility>

#include "driver/programs/user_variant.h"

namespace Zarn {

/// Calls `construct(program, its arguments)`, unless the image breaks its own structure.
template <class Construct>
auto buildDriverVariant(const CorvicDeserializedReply& reply, const ProgramStage& stage,
                        Construct&& construct)
    -> decltype(construct(std::declval<const CompiledProgram&>(),
                          std::declval<ProgramArguments>())) {
    const auto program = CompiledProgram::read(reply, stage, {});
    if (!program) return nullptr;
    auto arguments = ProgramArguments::make(stage, *program);
    if (!arguments) return nullptr;
    return construct(*program, *std::move(arguments));
}

}  // namespace Zarn
