/// Which kernels of the tree builders an encoder launches, as text: a line for each, with its
/// threads and those of a threadgroup.
#pragma once

#include <cstring>
#include <regex>
#include <string>

#include "driver/hardware/state_load_words.h"
#include "platform/gantrel/command_buffer.h"
#include "platform/gantrel/command_storage.h"
#include "platform/gpu/arena.h"
#include "platform/gpu/stand_in.h"
#include "platform/gpu/walker.h"

namespace Zarn {

// Copies the bytes out instead of casting the pointer, so the address needs no alignment for T. T
// has to be trivially copyable.
template <class T>
T gpuMemory(std::uint64_t address) {
    T value;
    std::memcpy(&value, platform::gpu::arena().cpu(address, sizeof value), sizeof value);
    return value;
}

/// What stands in for the program that a state-load program starts.
inline std::string programName(std::uint64_t stateLoad) {
    // Steps from instruction to instruction until a program is named or the end is reached. A
    // branch sets the address itself and must skip the addition at the bottom of the loop.
    for (;;) {
        const auto instruction = stateLoadInstruction(gpuMemory<std::uint64_t>(stateLoad));
        // A size of zero has to stop the walk, as the address would no longer advance.
        if (instruction.size == 0 || instruction.kind == StateLoadKind::end) return "nothing";
        if (instruction.kind == StateLoadKind::branch) {
            stateLoad = gpuMemory<BranchInstruction>(stateLoad).target();
            continue;
        }
        if (instruction.kind == StateLoadKind::program) {
            const auto header = gpuMemory<LoadShaderHeader>(stateLoad);
            // The high part begins at bit 16: a low part of 0x1234 and a high part of 0x2 give
            // 0x21234.
            const auto code = header.addressLow | std::uint64_t{header.addressHigh} << 16;
            const auto mark = gpuMemory<platform::gpu::StandInMark>(code);
            const auto standIn = platform::gpu::findStandIn(mark.number);
            return standIn ? standIn->name : "nothing";
        }
        stateLoad += instruction.size;
    }
}

inline std::string launchesOf(GantrelTellanCommandBufferBase& buffer) {
    buffer.commitEncoder();
    const auto text = platform::gpu::walk(buffer.commandBufferStorage()->submission({}), true).text;
    // Group 1 is the address of the state-load program, group 2 the grid or where it lies in
    // memory, group 3 the threadgroup, which may be absent.
    static const std::regex launch(
        "launch ([0-9a-f]+)  grid (at [0-9a-f]+|\\S+)(?:  group (\\S+))?");
    std::string lines;
    for (std::sregex_iterator match(text.begin(), text.end(), launch), end; match != end; ++match) {
        auto name = programName(std::stoull((*match)[1], nullptr, 16));
        const std::string front = "tree builder ";
        if (name.starts_with(front)) name.erase(0, front.size());
        const std::string grid = (*match)[2];
        // A grid in memory has no numbers to print, so its line ends without threads or
        // threadgroup.
        lines += name + (grid.starts_with("at") ? " from memory"
                                                : " " + grid + " by " + std::string((*match)[3]));
        lines += '\n';
    }
    return lines;
}

}  // namespace Zarn
