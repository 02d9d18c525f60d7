/// Programs of the driver's own, as this host knows them: what they are given, and what they do.
/// The compiler service makes their images from here. Programs that nobody describes do nothing.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "driver/hardware/program_key_words.h"
#include "platform/tellan/tlq_function.h"

namespace platform {

/// `state` is the state word of the program's key; without one, all programs of the kind are meant
/// that nobody describes by theirs. Takes the place of what was said before, and is to be called
/// before the driver compiles the program.
void describeDriverProgram(Zarn::_CorvicStreamToken kind, std::optional<std::uint32_t> state,
                           FunctionDescription description);

/// The image that answers a key. `threadLimit`: of a threadgroup; 0: the registers decide.
Ref<Data> driverProgramImage(Zarn::_CorvicStreamToken kind, std::span<const std::uint32_t> key,
                             std::uint32_t threadLimit = 0);

}  // namespace platform
