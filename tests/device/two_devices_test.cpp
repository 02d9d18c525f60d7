/*
 * Checks that devices can be used one after another and at the same time, and that a device lives
 * exactly as long as something made from it. useDevice() runs a full round of buffer, texture and
 * command work, alone and on two threads. The second test leaves only buffers to hold the device.
 */
#include <gtest/gtest.h>

#include <thread>

#include "platform/gantrel/command_queue.h"
#include "platform/tellan/tlq_descriptors.h"
#include "tests/device/new_device.h"

namespace {

/// What every application does first.
void useDevice() {
    const auto device = newDevice();
    ASSERT_TRUE(device);
    const auto queue = device->newCommandQueue();
    const auto buffer = device->newBufferWithLength(100, 0);
    auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = TLQPixelFormatRGBA8;
    descriptor->width = descriptor->height = 64;
    const auto texture = device->newTextureWithDescriptor(descriptor.get());
    ASSERT_TRUE(queue && buffer && texture);

    // `back` starts out as zeros, so equality proves that the copy took place.
    std::vector<std::uint32_t> pixels(64 * 64, 0x12345678), back(pixels.size());
    const TLQRegion whole{{0, 0, 0}, {64, 64, 1}};
    // 256 bytes to a row: 64 pixels of 4 bytes.
    texture->replaceRegion(whole, 0, 0, pixels.data(), 256, 0);
    texture->getBytes(back.data(), 256, 0, whole, 0, 0);
    EXPECT_EQ(back, pixels);

    const auto event = device->newSharedEvent();
    const auto commands = queue->commandBuffer();
    commands->encodeSignalEvent(event.get(), 3);
    commands->commit();
    commands->waitUntilCompleted();
    EXPECT_EQ(event->signaledValue(), 3u);
}

TEST(TwoDevicesThreads, OneAfterTheOtherAndSideBySide) {
    useDevice();
    std::thread other(useDevice);
    useDevice();
    other.join();
}

TEST(TwoDevicesThreads, ADeviceGoesWithTheLastOfWhatItMade) {
    for (int round = 0; round < 30; ++round) {
        auto device = newDevice();
        const platform::WeakRef<ZarnFenworDevice> watched = device;
        std::vector<std::thread> threads;
        for (int i = 0; i < 8; ++i) {
            // From here on only buffers keep the device.
            threads.emplace_back(
                [buffer = device->newBufferWithLength(100, 0), device = device.get()]() mutable {
                    // The raw device pointer stays valid because the new buffer is made before the
                    // assignment releases the old one.
                    for (int j = 0; j < 20; ++j) buffer = device->newBufferWithLength(100, 0);
                });
        }
        // Threads may still be running, so the last release can happen on any of them.
        device = nullptr;
        for (auto& thread : threads) thread.join();
        threads.clear();
        EXPECT_FALSE(watched.lock());
    }
}

}  // namespace
