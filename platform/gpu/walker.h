/// Reads a submission as the kernel and the GPU would, checks every size, index and address in it,
/// and prints it for people. Words and records are read only through `driver/hardware/`, so that
/// writer and reader cannot disagree.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/gpu/kernel.h"

namespace platform::gpu {

struct WalkResult {
    /// "#COMMAND at GPUADDRESS: WHAT", without the address where there is none.
    std::vector<std::string> faults;
    std::size_t faultyCommand = 0;  ///< that of the first fault
    /// A line for each command and each item of its streams; empty unless asked for.
    std::string text;
};

/// `all` but what may still be written: the bodies of render records, by programs that the GPU runs
/// before it draws, and indirect dispatches, by the application. `walkBody` reads the former when
/// their turn comes, the interpreter the latter.
enum class WalkDepth : std::uint8_t { all, beforeWork };

WalkResult walk(const Submission& submission, bool print, WalkDepth depth = WalkDepth::all);

}  // namespace platform::gpu
