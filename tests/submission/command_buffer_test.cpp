#include "driver/submission/command_buffer.h"

#include <gtest/gtest.h>

#include <thread>

#include "driver/submission/command_queue.h"
#include "platform/gpu/walker.h"
#include "platform/runtime/log.h"
#include "tests/submission/fake_encoders.h"

namespace Zarn {
namespace {

class ClassicCommandBuffer : public testing::Test {
protected:
    ClassicCommandBuffer() {
        useFakeEncoders(*device);
        encoderLog.clear();
    }
    Ref<GantrelTellanCommandBuffer> newBuffer() { return queue->commandBuffer(); }
    std::string takeLog() { return std::exchange(encoderLog, {}); }
    void expectNoReports() { EXPECT_EQ(reports.reports(), std::vector<std::string>{}); }

    TLQReportCollector reports;
    const Ref<ZarnFenworDevice> device = newDevice();
    const Ref<GantrelTellanCommandQueue> queue = device->newCommandQueue();
};
using ClassicCommandBufferThreads = ClassicCommandBuffer;

TEST_F(ClassicCommandBuffer, EncodersOfAKindShareARecordUntilAnotherKindComes) {
    const auto buffer = newBuffer();
    const auto first = buffer->computeCommandEncoder();
    first->endEncoding();
    const auto second = buffer->computeCommandEncoder();
    EXPECT_EQ(first, second);
    second->endEncoding();
    buffer->blitCommandEncoder()->endEncoding();
    buffer->encodeSignalEvent(device->newSharedEvent().get(), 1);
    EXPECT_EQ(takeLog(), "compute+ compute- blit+ blit- ");

    buffer->renderCommandEncoderWithDescriptor(nullptr)->endEncoding();
    buffer->commit();
    buffer->waitUntilCompleted();
    EXPECT_EQ(takeLog(), "render+ render- ");
    EXPECT_EQ(buffer->status(), TLQCommandBufferStatusCompleted);
    expectNoReports();
}

}  // namespace
}  // namespace Zarn
