/// Command buffers of version 4 of the API, which have no way of their own to be waited for.
#pragma once

#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/device.h"

namespace Zarn {

/// False when it does not end.
inline bool commitAndWait(GantrelTellanDevice& device, GantrelTellan4CommandQueue& queue,
                          GantrelTellan4CommandBuffer& commands) {
    GantrelTellan4CommandBuffer* const buffers[] = {&commands};
    queue.commit(buffers, 1);
    const auto done = device.newSharedEvent();
    queue.signalEvent(done.get(), 1);
    return done->waitUntilSignaledValue(1, 60000);
}

}  // namespace Zarn
