/// Turns described functions into images, as a compiler would turn their source.
#pragma once

#include <vector>

#include "platform/tellan/tlq_function.h"

/// The program of a function that is a stage of a pipeline.
Ref<platform::Data> describedProgramImage(const _TLQFunction& function);
/// Functions that other programs call, each under its own name.
Ref<platform::Data> describedLibraryImage(const std::vector<Ref<_TLQFunction>>& functions);
