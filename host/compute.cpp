/*
 * Runs a kernel written as a closure over a buffer that a blit has filled in the same command
 * buffer. The numbers go from the CPU into `numbers`, by the copy into `input`, and through the
 * kernel into `squares`, which the CPU prints. The recorded commands follow, and a fault if there
 * was one.
 */
#include <cstdio>
#include <numeric>

#include "host/tour.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/compute_encoder.h"
#include "platform/gpu/stand_in.h"
#include "platform/gpu/walker.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"

namespace host {

void showCompute(GantrelTellanDevice& device) {
    // In place of source code, a function says what it binds, and a closure what it does.
    const auto library = TLQLibrary::describe(
        &device, {{.name = "square", .buffers = {0, 1}, .runs = [](platform::gpu::Launch& launch) {
                       const auto from = launch.buffer<const std::uint32_t>(0);
                       const auto to = launch.buffer<std::uint32_t>(1);
                       // One call does the work of all threads of the dispatch, so the loop stands
                       // for the thread index: with 12 threads, i = 11 turns 12 into 144.
                       for (std::size_t i = 0; i < launch.threads(); ++i) to[i] = from[i] * from[i];
                   }}});
    const auto descriptor = platform::make<TLQComputePipelineDescriptor>();
    descriptor->computeFunction = library->newFunctionWithName("square");
    const auto pipeline = device.newComputePipelineStateWithDescriptor(descriptor.get());
    if (!pipeline) return;

    constexpr std::uint32_t count = 12;
    const auto numbers = device.newBufferWithLength(4 * count, 0);
    const auto input = device.newBufferWithLength(4 * count, 0);
    const auto squares = device.newBufferWithLength(4 * count, 0);
    auto* const first = static_cast<std::uint32_t*>(numbers->contents());
    // Fills in 1 to 12. Only `numbers` is written by the CPU; `input` gets its contents on the
    // GPU's side, so wrong squares can also mean that the copy failed or ran late.
    std::iota(first, first + count, 1);

    const auto queue = device.newCommandQueue();
    const auto buffer = queue->commandBuffer();
    const auto copy = buffer->blitCommandEncoder();
    copy->copyFromBuffer(numbers.get(), 0, input.get(), 0, 4 * count);
    copy->endEncoding();
    const auto compute = buffer->computeCommandEncoder();
    compute->setComputePipelineState(pipeline.get());
    compute->setBuffer(input.get(), 0, 0);
    compute->setBuffer(squares.get(), 0, 1);
    // Twelve threads in groups of four make three threadgroups.
    compute->dispatchThreads({count, 1, 1}, {4, 1, 1});
    compute->endEncoding();
    buffer->commit();
    buffer->waitUntilCompleted();

    std::printf("\nA copy and a kernel that squares numbers:");
    // The results may be read only after the wait above.
    const auto* const result = static_cast<const std::uint32_t*>(squares->contents());
    for (std::uint32_t i = 0; i < count; ++i) std::printf(" %u", result[i]);
    std::printf(
        "\n%s",
        platform::gpu::walk(buffer->commandBufferStorage()->submission({}), true).text.c_str());
    if (buffer->error()) std::printf("  fault: %s\n", buffer->error()->description.c_str());
}

}  // namespace host
