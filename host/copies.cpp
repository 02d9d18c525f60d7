/*
 * Sends a picture through two textures and checks that it returns unchanged. One blit encoder
 * records three copies, each of which reads what the one before it wrote: buffer to texture,
 * texture to texture, texture to buffer. The CPU touches only the two buffers at the ends, and
 * compares them once the command buffer has completed.
 */
#include <cstdio>
#include <cstring>

#include "host/picture.h"
#include "host/tour.h"
#include "platform/gantrel/blit_encoder.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/device.h"
#include "platform/tellan/tlq_descriptors.h"

namespace host {

void showCopies(GantrelTellanDevice& device) {
    using Zarn::HalvaneCompressionGen2::PixelFormat;
    // Four bytes for each RGBA8 pixel, without gaps, just as pictureIn lays out its rows: 4 * 512
    // = 2048.
    constexpr std::uint64_t rowBytes = 4 * pictureSide;
    const auto picture = pictureIn(PixelFormat::RGBA8);
    const auto upload = device.newBufferWithLength(picture.size(), 0);
    const auto readBack = device.newBufferWithLength(picture.size(), 0);
    std::memcpy(upload->contents(), picture.data(), picture.size());

    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = TLQPixelFormatRGBA8;
    descriptor->width = descriptor->height = pictureSide;
    // Private textures are out of the CPU's reach, so the picture has to go in and out through
    // buffers.
    descriptor->resourceOptions = TLQResourceOptionsStorageModePrivate;
    const auto first = device.newTextureWithDescriptor(descriptor.get());
    const auto second = device.newTextureWithDescriptor(descriptor.get());
    const TLQSize size{pictureSide, pictureSide, 1};

    const auto queue = device.newCommandQueue();
    const auto buffer = queue->commandBuffer();
    const auto encoder = buffer->blitCommandEncoder();
    encoder->copyFromBuffer(upload.get(), 0, rowBytes, 0, size, first.get(), 0, 0, {});
    encoder->copyFromTexture(first.get(), 0, 0, {}, size, second.get(), 0, 0, {});
    encoder->copyFromTexture(second.get(), 0, 0, {}, size, readBack.get(), 0, rowBytes, 0);
    encoder->endEncoding();
    buffer->commit();
    buffer->waitUntilCompleted();
    // Compared byte by byte, even after a fault; the message below then gives the error precedence
    // over this result.
    const bool isExact = std::memcmp(readBack->contents(), picture.data(), picture.size()) == 0;
    std::printf("\nA picture into a texture, from there into another one, and back: %s\n",
                buffer->error() ? buffer->error()->description.c_str()
                : isExact       ? "exact"
                                : "not what it was!");
}

}  // namespace host
