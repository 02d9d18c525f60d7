/// Turns described functions into images, as a compiler would turn their source.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "platform/tellan/tlq_function.h"

namespace platform {

/// The program of a function that is a stage of a pipeline. `threadLimit`: of a threadgroup, for
/// functions that declare none; 0: the registers decide.
/// `callable`: functions that it brings along for others to call through pointers.
/// `keyState`: of a program of the driver, see `gpu::Launch`.
Ref<Data> describedProgramImage(const _TLQFunction& function, std::uint32_t threadLimit = 0,
                                const std::vector<Ref<_TLQFunction>>& callable = {},
                                std::uint32_t keyState = 0);
/// Functions that other programs call, each under its own name.
Ref<Data> describedLibraryImage(const std::vector<Ref<_TLQFunction>>& functions);

/// The function that a key asks for, which reads or writes a render target.
Ref<Data> framebufferLibraryImage(std::span<const std::uint32_t> key);

}  // namespace platform
