/// Processes forked off while others use the GPU. A child can use all that it finds, and the GPU,
/// without its parent noticing.
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <thread>
#include <vector>

#include "platform/gantrel/blit_encoder.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/compute_encoder.h"
#include "platform/gantrel/render_encoder.h"
#include "platform/gpu/stand_in.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"
#include "tests/device/new_device.h"
#include "tests/support/forked_process.h"
#include "tests/support/setting.h"

namespace Zarn {
namespace {

using platform::make;
using Texels = std::vector<std::uint32_t>;

// With four bytes per texel, 64 * 64 texels take 16384 bytes, so the sparse texture below is
// exactly one page.
constexpr std::uint64_t side = 64;  // of a page of a sparse texture, in texels
constexpr TLQSize size{side, side, 1};

/// One thread's objects, and some work with them.
class User {
public:
    explicit User(const Ref<ZarnFenworDevice>& device) : _device(device) {
        const auto descriptor = make<TLQHeapDescriptor>();
        descriptor->type = TLQHeapTypePlacement;
        // Four pages, so showPage() takes 0 to 3; work() keeps to that with value % 4.
        descriptor->size = 4 * platform::pageSize;
        descriptor->maxCompatiblePlacementSparsePageSize = TLQSparsePageSize16;
        _heap = platform::cast<GantrelTellanHeap>(device->newHeapWithDescriptor(descriptor.get()));
        // Has to come after the heap is made, since the mapping refers to it. From here on the
        // sparse texture has memory behind it.
        showPage(3);
    }

    /// Writes to all kinds of memory and reads it. True when everything was as it should be.
    bool work(std::uint32_t value) {
        // A new texture each time, so that work() also allocates and frees while other threads or
        // processes do the same.
        const auto texture = newTexture(false);
        const auto view = texture->newTextureViewWithPixelFormat(texture->pixelFormat());
        view->setLabel("a view");
        // The page depends on the value: 5 goes to page 1, 6 to page 2, 7 to page 3. Successive
        // values thus move the mapping, and the page stays mapped after the call for
        // sparseContents() to read.
        showPage(value % 4);
        // The order matters: the copy into the sparse texture must be finished before its texels
        // and the page of the heap are compared. The clear touches the ordinary texture, so it
        // leaves the value in the sparse one alone.
        return copies(*view, value) && copies(*_sparse, value) && clears(*texture) &&
               contents(*_sparse) == Texels(side * side, value) &&
               pageOfHeap(value % 4) == Texels(side * side, value);
    }
    Texels sparseContents() const { return contents(*_sparse); }

private:
    Ref<GantrelTellanTexture> newTexture(bool isSparse) const {
        const auto descriptor = make<TLQTextureDescriptor>();
        descriptor->pixelFormat = TLQPixelFormatRGBA8;
        descriptor->width = descriptor->height = side;
        descriptor->usage =
            TLQTextureUsageShaderRead | TLQTextureUsageShaderWrite | TLQTextureUsageRenderTarget;
        descriptor->sparseTier1 = isSparse;
        if (isSparse) descriptor->placementSparsePageSize = TLQSparsePageSize16;
        return _device->newTextureWithDescriptor(descriptor.get());
    }
    /// The sparse texture shows this page of the heap from now on.
    void showPage(std::uint64_t page) {
        // A region of one page, at the start of the texture, gets the given page of the heap.
        const TLQ4TextureMappingOperation map{TLQSparseMappingModeMap, {{}, {1, 1, 1}}, 0, 0, page};
        _mappings->updateTextureMappings(_sparse.get(), _heap.get(), &map, 1);
        // The signal follows the mapping on the same queue. Without this wait, work on the other
        // queue or a read by the CPU could still meet the page shown before.
        const auto done = _device->newSharedEvent();
        _mappings->signalEvent(done.get(), 1);
        done->waitUntilSignaledValue(1, 60000);
    }
    bool copies(GantrelTellanTexture& texture, std::uint32_t value) const {
        constexpr auto row = 4 * side, bytes = row * side;
        const auto from = _device->newBufferWithLength(bytes, 0);
        const auto to = _device->newBufferWithLength(bytes, 0);
        const Texels texels(side * side, value);
        std::memcpy(from->contents(), texels.data(), bytes);
        // The value goes from one buffer through the texture into another. The second buffer is
        // read only if run() reports success, when the GPU has finished with it.
        return run([&](GantrelTellanCommandBuffer& buffer) {
                   const auto encoder = buffer.blitCommandEncoder();
                   encoder->copyFromBuffer(from.get(), 0, row, 0, size, &texture, 0, 0, {});
                   encoder->copyFromTexture(&texture, 0, 0, {}, size, to.get(), 0, row, 0);
                   encoder->endEncoding();
               }) &&
               std::memcmp(to->contents(), texels.data(), bytes) == 0;
    }
    bool clears(GantrelTellanTexture& texture) const {
        const auto pass = make<TLQRenderPassDescriptor>();
        auto& target = pass->colorAttachments[0];
        target.texture = &texture;
        target.loadAction = TLQLoadActionClear;
        target.storeAction = TLQStoreActionStore;
        target.clearColor = {1, 1, 1, 1};
        return run([&](GantrelTellanCommandBuffer& buffer) {
                   // No draw is needed: the load action clears the texture and the store action
                   // keeps the result.
                   buffer.renderCommandEncoderWithDescriptor(pass.get())->endEncoding();
               }) &&
               contents(texture) == Texels(side * side, ~0u);
    }
    // Encodes into a new command buffer, commits it and blocks until it is done. The callback has
    // to end the encoders that it opens. The status tells real success from a buffer that merely
    // stopped.
    template <class Encode>
    bool run(const Encode& encode) const {
        const auto buffer = _queue->commandBuffer();
        encode(*buffer);
        buffer->commit();
        buffer->waitUntilCompleted();
        return buffer->status() == TLQCommandBufferStatusCompleted;
    }
    static Texels contents(GantrelTellanTexture& texture) {
        Texels texels(side * side);
        texture.getBytes(texels.data(), 4 * side, 0, {{}, size}, 0, 0);
        return texels;
    }
    // Reads the heap's own memory and not the texture, which proves that the mapping led to the
    // requested page. The result has room for 16384 bytes, so platform::pageSize must not exceed
    // that.
    Texels pageOfHeap(std::uint64_t page) const {
        Texels texels(side * side);
        std::memcpy(texels.data(),
                    _heap->_resource->_res.virtualAddress + page * platform::pageSize,
                    platform::pageSize);
        return texels;
    }

    const Ref<ZarnFenworDevice> _device;
    // This and the next two members are initialised from _device, in the order of declaration, so
    // _device has to stay in front of them.
    const Ref<GantrelTellanCommandQueue> _queue = _device->newCommandQueue();
    const Ref<GantrelTellan4CommandQueue> _mappings = _device->newTLQ4CommandQueue();
    const Ref<GantrelTellanTexture> _sparse = newTexture(true);
    Ref<GantrelTellanHeap> _heap;
};

/// Of a child: all that it can do, and a child of its own does the same.
int useEverything(User& user, ZarnFenworDevice& device, std::uint32_t seen, int generations) {
    // A hung child is killed by the signal and does not block the test for good. Alarms are not
    // inherited through fork(), so each generation sets its own.
    alarm(60);
    // Each failure has its own exit status, which tells how far the child came. This first check
    // reads what the parent had written before the fork, through objects made by the parent.
    if (user.sparseContents() != Texels(side * side, seen)) return 1;
    if (!user.work(seen + 1) || !user.work(seen + 2)) return 2;
    device._purgeDevice();
    // Besides what it inherited, the child must be able to make a device from nothing.
    if (!User(newDevice()).work(seen)) return 3;
    if (generations > 1) {
        const auto child = fork();
        // _exit() skips the exit handlers and the flushing of buffers that the child has copied
        // from its parent.
        if (child == 0) _exit(useEverything(user, device, seen + 2, generations - 1));
        if (statusOf(child) != 0) return 4;
    }
    // Checked after the next generation is gone, whose writes must not show here. Starting from 5,
    // the first child ends with 7 on page 3; the third generation writes 11, and 11 % 4 is page 3
    // too.
    return user.sparseContents() == Texels(side * side, seen + 2) ? 0 : 5;
}

TEST(ForkedProcesses, KeepWhatTheyWriteToSparseTextures) {
    SKIP_WHERE_CHILDREN_MAY_HANG();
    const auto device = newDevice();
    User user(device);
    ASSERT_TRUE(user.work(5));
    const auto child = fork();
    if (child == 0) _exit(useEverything(user, *device, 5, 3));
    EXPECT_EQ(statusOf(child), 0);
    // The value 5 lies on page 1, where the second generation has written 9 in the meantime.
    EXPECT_EQ(user.sparseContents(), Texels(side * side, 5));
}

/// As daemons do.
TEST(ForkedProcesses, MayCloseAllFilesAndOpenTheirOwn) {
    SKIP_WHERE_CHILDREN_MAY_HANG();
    const auto device = newDevice();
    User user(device);
    ASSERT_TRUE(user.work(5));
    const auto child = fork();
    if (child == 0) {
        // Numbers that the inherited objects may have used are free now, and the temporary file
        // takes the lowest one. Work that still wrote to an old number would end up in a file that
        // is not its own.
        for (int file = 0; file < 100; ++file) close(file);
        auto* const own = std::tmpfile();
        const auto result = useEverything(user, *device, 5, 1);
        // The file must hold just these four bytes. Anything written to it during useEverything()
        // would move its end beyond 4.
        const auto isOwn =
            write(fileno(own), "text", 4) == 4 && lseek(fileno(own), 0, SEEK_END) == 4;
        // Standard output was closed, so this write has to fail. It would succeed if the work had
        // opened something writable under that number.
        const auto hasOutput = write(STDOUT_FILENO, "text", 4) > 0;
        _exit(isOwn && !hasOutput ? result : 6);
    }
    EXPECT_EQ(statusOf(child), 0);
}

/// What the parent had under way counts as done, for whoever waits and for whoever asks.
TEST(ForkedProcesses, WaitForNothingThatTheirParentDoes) {
    SKIP_WHERE_CHILDREN_MAY_HANG();
    const auto device = newDevice();
    const auto queue = device->newCommandQueue();
    const auto begin = device->newSharedEvent(), end = device->newSharedEvent();
    const auto commit = [&](std::uint64_t value) {
        const auto buffer = queue->commandBuffer();
        buffer->encodeWaitForEvent(begin.get(), value);
        buffer->encodeSignalEvent(end.get(), value);
        buffer->commit();
        return buffer;
    };
    // Nothing has signalled begin yet, so this buffer is certain to be unfinished at the fork.
    const auto underWay = commit(1);
    const auto child = fork();
    if (child == 0) {
        alarm(20);
        if (underWay->status() != TLQCommandBufferStatusCompleted) _exit(1);
        underWay->waitUntilCompleted();
        if (!end->waitUntilSignaledValue(1, 10000) || end->signaledValue() != 1) _exit(2);
        const auto own = commit(2);
        // The child's own buffer must really wait: begin has not reached 2 in the child, so end
        // still has the 1 that the parent's buffer counts for.
        if (own->status() != TLQCommandBufferStatusCommitted || end->signaledValue() != 1) _exit(3);
        begin->signal(2);
        own->waitUntilCompleted();
        _exit(end->signaledValue() == 2 ? 0 : 4);
    }
    EXPECT_EQ(statusOf(child), 0);
    // The child has signalled 2 to its copy of begin. Had that reached the parent, the wait for 1
    // would be over and this buffer could finish.
    EXPECT_EQ(underWay->status(), TLQCommandBufferStatusCommitted);
    EXPECT_EQ(end->signaledValue(), 0u);
    begin->signal(1);
    underWay->waitUntilCompleted();
    EXPECT_EQ(end->signaledValue(), 1u);
}

/// The child begins when its parent has released what both had, and has made others in its place.
TEST(ForkedProcesses, KeepThePipelinesThatTheirParentReplaces) {
    SKIP_WHERE_CHILDREN_MAY_HANG();
    constexpr std::uint32_t count = 20;
    const auto device = newDevice();
    const auto queue = device->newCommandQueue();
    const auto output = device->newBufferWithLength(4, 0);
    const auto newPipelines = [&](std::uint32_t first) {
        std::vector<Ref<_TLQComputePipelineState>> pipelines;
        for (auto value = first; value < first + count; ++value) {
            // Captures the value by copy, because the function runs long after the loop variable
            // is gone.
            const auto write = [=](platform::gpu::Launch& launch) {
                launch.buffer<std::uint32_t>(0)[0] = value;
            };
            const auto name = "write " + std::to_string(value);
            const auto library =
                TLQLibrary::describe(device, {{.name = name, .buffers = {0}, .runs = write}});
            TLQComputePipelineDescriptor descriptor;
            descriptor.computeFunction = library->newFunctionWithName(name);
            pipelines.push_back(device->newComputePipelineStateWithDescriptor(&descriptor));
        }
        return pipelines;
    };
    // Runs the pipeline on a single thread and returns the number that it wrote, which tells the
    // pipelines apart.
    const auto written = [&](_TLQComputePipelineState& pipeline) {
        const auto buffer = queue->commandBuffer();
        const auto encoder = buffer->computeCommandEncoder();
        encoder->setComputePipelineState(&pipeline);
        encoder->setBuffer(output.get(), 0, 0);
        encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
        encoder->endEncoding();
        buffer->commit();
        buffer->waitUntilCompleted();
        return *static_cast<const std::uint32_t*>(output->contents());
    };

    auto pipelines = newPipelines(1);
    // Nobody writes to this pipe. It serves to hold the child back until the parent closes its
    // end.
    int replaced[2];
    ASSERT_EQ(pipe(replaced), 0);
    const auto child = fork();
    if (child == 0) {
        alarm(60);
        // The child's copy of the writing end has to go first, or the read below would wait for
        // ever: end of file comes when the last one is closed.
        close(replaced[1]);
        char none;
        if (read(replaced[0], &none, 1) != 0) _exit(1);
        for (std::uint32_t i = 0; i < count; ++i) {
            if (written(*pipelines[i]) != 1 + i) _exit(2);
        }
        _exit(0);
    }
    // Released before the new ones are made, so that their places may be taken again. The parent
    // then gets 21 to 40, while the child must still see 1 to 20.
    pipelines.clear();
    pipelines = newPipelines(1 + count);
    for (std::uint32_t i = 0; i < count; ++i) EXPECT_EQ(written(*pipelines[i]), 1 + count + i);
    close(replaced[0]);
    close(replaced[1]);
    EXPECT_EQ(statusOf(child), 0);
}

/// Each time from a process that has not used the GPU before.
TEST(ForkedProcesses, BeginToUseTheGPUWhileTheirParentsDo) {
    SKIP_WHERE_CHILDREN_MAY_HANG();
    const auto begin = [] { return User(newDevice()).work(7) ? 0 : 1; };
    for (int i = 0; i < 20; ++i) {
        const auto parent = fork();
        if (parent == 0) {
            alarm(60);
            int result = 1;
            std::thread thread([&] { result = begin(); });
            // The delay grows from 0 to 5700 microseconds over the rounds, so the fork falls into
            // different moments of the thread's first use of the GPU.
            std::this_thread::sleep_for(std::chrono::microseconds(300 * i));
            const auto child = fork();
            if (child == 0) {
                // Shorter than the 60 seconds of its parent, which can then still report a child
                // that hangs.
                alarm(20);
                _exit(begin());
            }
            thread.join();
            _exit(statusOf(child) == 0 ? result : 2);
        }
        EXPECT_EQ(statusOf(parent), 0);
    }
}

/// `FORKS` in the environment: so many of each thread.
TEST(ForkedProcesses, WorkWhateverOtherThreadsDidAtThatMoment) {
    SKIP_WHERE_CHILDREN_MAY_HANG();
    const auto forks = setting("FORKS", 3);
    const auto device = newDevice();
    std::vector<std::thread> threads;
    for (std::uint32_t number = 0; number < 8; ++number) {
        threads.emplace_back([&, number] {
            // The device is shared by the eight threads, but each has its own sparse texture and
            // heap, so no thread changes the contents that another compares.
            User user(device);
            for (std::uint32_t i = 0; i < forks; ++i) {
                const auto value = 1000 * number + i;
                for (int round = 0; round < 5; ++round) EXPECT_TRUE(user.work(value));
                // Thread 0 purges in round 0, thread 1 in round 1 and so on, so purges fall among
                // the work and forks of the others.
                if (i % 8 == number) device->_purgeDevice();
                // Just the calling thread lives on in the child. Whatever the other threads were
                // in the middle of stays in that state in the child's copy of memory.
                const auto child = fork();
                if (child == 0) _exit(useEverything(user, *device, value, 1 + i % 2));
                // The parent goes on while the child works with its copies. It writes the same
                // value again, so the last comparison holds unless the child's writes come
                // through.
                EXPECT_TRUE(user.work(value));
                EXPECT_EQ(statusOf(child), 0);
                EXPECT_EQ(user.sparseContents(), Texels(side * side, value));
            }
        });
    }
    for (auto& thread : threads) thread.join();
}

}  // namespace
}  // namespace Zarn
