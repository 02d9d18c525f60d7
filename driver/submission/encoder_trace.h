/// What kernel traces learn of an encoder, whatever kind of work it is.
#pragma once

#include <cstdint>

#include "driver/common/trace_event.h"
#include "driver/submission/context_common.h"
#include "platform/gantrel/command_buffer.h"

namespace Zarn {

enum class EncoderEvent : std::uint32_t {
    begins = 64,
    ends = 65,
    passRestarts = 66,
    blitBegins = 67,
    blitEnds = 68,
    makesMipmaps = 69,
    programSpills = 259,
};

inline void traceEncoder(const ContextCommon& common, std::uint64_t encoder, EncoderEvent event,
                         std::uint64_t first = 0, std::uint64_t second = 0) {
    traceDriverEvent(std::uint32_t(event), common.commandBuffer.owner->globalTraceObjectID(),
                     encoder, first, second);
}

}  // namespace Zarn
