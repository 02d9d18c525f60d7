/// Kernel trace events of the driver, written while somebody traces. Their codes, and what the
/// words mean, belong to whoever writes them.
#pragma once

#include <cstdint>

#include "platform/runtime/log.h"

namespace Zarn {

inline void traceDriverEvent(std::uint32_t code, std::uint64_t a = 0, std::uint64_t b = 0,
                             std::uint64_t c = 0, std::uint64_t d = 0) {
    constexpr std::uint32_t driverEvents = 0x80;
    if (*platform::globalGPUCommPage) GantrelDeviceTraceEvent(0, driverEvents, code, a, b, c, d);
}

}  // namespace Zarn
