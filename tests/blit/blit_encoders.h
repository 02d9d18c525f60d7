/// Blits in all ways that the driver has, on a device each.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "platform/gantrel/blit_encoder.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/compute_encoder.h"
#include "platform/runtime/settings.h"
#include "tests/device/new_device.h"
#include "tests/support/commit_and_wait.h"

namespace Zarn {

using Bytes = std::vector<std::uint8_t>;

/// The encoders that run blits, and their ways of doing it.
enum class Way { commands, kernels, version4 };

/// Settings count from when a device is made.
inline Ref<ZarnFenworDevice> deviceFor(Way way) {
    // A reference, so that both writes below reach the settings themselves, one before the device
    // is made and one after.
    auto& flag = platform::settings().featureFlags["enable_experimental_uber_blit_variants"];
    flag = way == Way::kernels;
    auto device = newDevice();
    // The settings are shared, so a device made later would otherwise get kernels too.
    flag = false;
    return device;
}

class BlitEncoders : public testing::Test {
protected:
    explicit BlitEncoders(Way way = Way::commands) : device(deviceFor(way)) {}

    // Waits for the end, so buffers can be read afterwards. The assertion leaves just this
    // function, and a test goes on behind it.
    template <class Encode>
    void run(Encode&& encode) {
        const auto buffer = queue->commandBuffer();
        const auto encoder = buffer->blitCommandEncoder();
        encode(*encoder);
        encoder->endEncoding();
        buffer->commit();
        buffer->waitUntilCompleted();
        ASSERT_FALSE(buffer->error()) << buffer->error()->description;
    }
    // The command buffer comes back ended but not committed: `runNext` runs it, while a test may
    // just look at what was encoded.
    template <class Encode>
    auto encodeNext(Encode&& encode) {
        const auto allocator = device->newCommandAllocator();
        const auto commands = device->newCommandBuffer();
        commands->beginCommandBufferWithAllocator(allocator.get());
        const auto encoder = commands->computeCommandEncoder();
        encode(*encoder);
        encoder->endEncoding();
        commands->endCommandBuffer();
        return commands;
    }
    template <class Encode>
    void runNext(Encode&& encode) {
        // Hides the member of the same name and gathers what is reported during this run.
        const TLQReportCollector reports;
        const auto commands = encodeNext(encode);
        ASSERT_TRUE(commitAndWait(*device, *queueNext, *commands));
        ASSERT_EQ(reports.reports(), std::vector<std::string>{});
    }
    /// Bytes that all differ from their neighbours.
    Ref<GantrelTellanBuffer> counting(std::size_t size) {
        const auto buffer = device->newBufferWithLength(size, 0);
        auto* const bytes = static_cast<std::uint8_t*>(buffer->contents());
        // Steps of 7 or 8 keep neighbours apart. The quotient breaks the period of 256: byte 0 is
        // 0, byte 256 is 1792 + 1, which is stored as 1.
        for (std::size_t i = 0; i < size; ++i) bytes[i] = std::uint8_t(i * 7 + i / 251);
        return buffer;
    }
    static Bytes contentOf(const Ref<GantrelTellanBuffer>& buffer) {
        const auto* const bytes = static_cast<const std::uint8_t*>(buffer->contents());
        return {bytes, bytes + buffer->length()};
    }

    // Has to stay in front of the queues, which are initialised from it in the order of
    // declaration.
    const Ref<ZarnFenworDevice> device;
    const Ref<GantrelTellanCommandQueue> queue = device->newCommandQueue();
    const Ref<GantrelTellan4CommandQueue> queueNext = device->newTLQ4CommandQueue();
    TLQReportCollector reports;
};

/// Runs the same blits in all ways.
class Blits : public testing::WithParamInterface<Way>, public BlitEncoders {
protected:
    Blits() : BlitEncoders(GetParam()) {}

    // Hides the function of the base. Both branches are compiled whatever the parameter is, so
    // `encode` has to accept the encoders of both, usually as a generic lambda.
    template <class Encode>
    void run(Encode&& encode) {
        return GetParam() == Way::version4 ? runNext(encode) : BlitEncoders::run(encode);
    }
};

// The value of the parameter is the index, so the names have to keep the order of `Way`.
inline std::string nameOf(const testing::TestParamInfo<Way>& way) {
    constexpr const char* names[] = {"commands", "kernels", "version4"};
    return names[std::size_t(way.param)];
}
/// For `Blits` and suites made from it.
inline const auto allWays = testing::Values(Way::commands, Way::kernels, Way::version4);

}  // namespace Zarn
