/*
 * Lets two command buffers of one queue depend on each other through a shared event, then prints
 * the event's value and the commands that each buffer recorded.
 */
#include <cstdio>

#include "host/tour.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/device.h"
#include "platform/gpu/walker.h"

namespace host {

void showCommands(GantrelTellanDevice& device) {
    const auto queue = device.newCommandQueue();
    const auto event = device.newSharedEvent();
    const auto first = queue->commandBuffer(), second = queue->commandBuffer();
    first->encodeSignalEvent(event.get(), 7);
    second->encodeWaitForEvent(event.get(), 7);
    second->encodeSignalEvent(event.get(), 8);
    for (const auto& buffer : {first, second}) buffer->commit();
    // Waiting for the second is enough: it gets past its own wait only once the first has signaled
    // 7. Both must be committed by now, or this would not return.
    second->waitUntilCompleted();
    std::printf("\nTwo command buffers, committed; the event stands at %llu\n",
                (unsigned long long)event->signaledValue());
    for (const auto& buffer : {first, second}) {
        const auto result =
            platform::gpu::walk(buffer->commandBufferStorage()->submission({}), true);
        std::printf("%s", result.text.c_str());
        for (const auto& fault : result.faults) std::printf("  fault: %s\n", fault.c_str());
    }
}

}  // namespace host
