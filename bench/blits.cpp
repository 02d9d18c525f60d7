// Blits from the call to the record: a small copy between buffers and an upload of a texture, as
// blit encoders and as compute encoders of version 4 have them.
#include <benchmark/benchmark.h>

#include "platform/gantrel/blit_encoder.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/compute_encoder.h"
#include "tests/device/new_device.h"

namespace {

// Two drivers, encode() and encodeNext(), repeat one blit a thousand times in each timed iteration
// and report blits as items. The same two callables serve both drivers, so each pair of results
// differs only in the kind of encoder and in how its command buffer is managed. Devices, buffers
// and the texture are made before the timed loop. No driver submits its work: what is timed is
// recording.
constexpr std::uint32_t blits = 1000;
constexpr std::uint64_t side = 64;

struct Work {
    Ref<ZarnFenworDevice> device = newDevice();
    Ref<GantrelTellanCommandQueue> queue = device->newCommandQueue();
    Ref<GantrelTellanBuffer> source = device->newBufferWithLength(1 << 16, 0);
    Ref<GantrelTellanBuffer> destination = device->newBufferWithLength(1 << 16, 0);
    Ref<GantrelTellanTexture> texture;

    Work() {
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->pixelFormat = TLQPixelFormatRGBA8;
        descriptor->width = descriptor->height = side;
        texture = device->newTextureWithDescriptor(descriptor.get());
    }
};

void copySmallBuffer(Work& work, auto& encoder, std::uint32_t i) {
    // The copies walk through 512 places of 64 bytes and then start over: i = 513 copies at offset
    // 64. The last one ends at 32768, within the 65536 bytes of both buffers.
    const auto place = 64 * (i % 512);
    encoder.copyFromBuffer(work.source.get(), place, work.destination.get(), place, 64);
}
void uploadTexture(Work& work, auto& encoder, std::uint32_t) {
    // Four bytes a pixel make rows of 256 bytes and an image of 16384, which fits in the source
    // buffer.
    encoder.copyFromBuffer(work.source.get(), 0, 4 * side, 4 * side * side, {side, side, 1},
                           work.texture.get(), 0, 0, {});
}

template <class Blit>
void encode(benchmark::State& state, Blit&& blit) {
    Work work;
    for (auto _ : state) {
        const auto buffer = work.queue->commandBuffer();
        const auto encoder = buffer->blitCommandEncoder();
        for (std::uint32_t i = 0; i < blits; ++i) blit(work, *encoder, i);
        encoder->endEncoding();
    }
    state.SetItemsProcessed(std::int64_t(state.iterations()) * blits);
}
template <class Blit>
void encodeNext(benchmark::State& state, Blit&& blit) {
    Work work;
    const auto allocator = work.device->newCommandAllocator();
    const auto buffer = work.device->newCommandBuffer();
    for (auto _ : state) {
        // One command buffer and one allocator serve all iterations, so both are reset at the end
        // of each; the allocator comes last, after the command buffer that recorded with it.
        buffer->beginCommandBufferWithAllocator(allocator.get());
        const auto encoder = buffer->computeCommandEncoder();
        for (std::uint32_t i = 0; i < blits; ++i) blit(work, *encoder, i);
        encoder->endEncoding();
        buffer->endCommandBuffer();
        buffer->resetCommandBuffer();
        allocator->reset();
    }
    state.SetItemsProcessed(std::int64_t(state.iterations()) * blits);
}

void smallCopy(benchmark::State& state) {
    encode(state, [](auto&... all) { copySmallBuffer(all...); });
}
BENCHMARK(smallCopy);
void smallCopyNext(benchmark::State& state) {
    encodeNext(state, [](auto&... all) { copySmallBuffer(all...); });
}
BENCHMARK(smallCopyNext);
void textureUpload(benchmark::State& state) {
    encode(state, [](auto&... all) { uploadTexture(all...); });
}
BENCHMARK(textureUpload);
void textureUploadNext(benchmark::State& state) {
    encodeNext(state, [](auto&... all) { uploadTexture(all...); });
}
BENCHMARK(textureUploadNext);

}  // namespace
