/// Compiles in kernel traces: one event when the compiler is asked, the next when it has answered.
/// Both name the subject of the compile, so that tools find the pair.
#pragma once

#include <cstdint>

#include "driver/common/trace_event.h"

namespace Zarn {

struct CompileTrace {
    static constexpr std::uint32_t untraced = 0;

    std::uint32_t code;     ///< of the first event; the second has the next one
    std::uint64_t factory;  ///< identifier of whoever asks
    const void* subject;

    void begins(bool async, bool isSoftwareEndOfTile = false) const {
        write(0, async, isSoftwareEndOfTile);
    }
    void ends(std::uint64_t backendTime = 0, std::uint64_t codeBytes = 0) const {
        write(1, backendTime, codeBytes);
    }

private:
    void write(std::uint32_t event, std::uint64_t first, std::uint64_t second) const {
        if (code == untraced) return;
        traceDriverEvent(code + event, factory, std::uint64_t(std::uintptr_t(subject)), first,
                         second);
    }
};

}  // namespace Zarn
