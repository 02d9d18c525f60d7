/// Textures for random render passes: any formats, samples, levels and layers, in heaps or not, and
/// sparse ones whose pages come and go. Plain arrays beside them hold what should be in them.
#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <random>
#include <sstream>
#include <vector>

#include "platform/gantrel/blit_encoder.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/compute_encoder.h"
#include "tests/device/new_device.h"

namespace Zarn {

// ---- What is in them

enum class Numbers { normalized, floats, integers, mixed };
struct PassFormat {
    std::uint64_t pixelFormat;
    std::uint32_t texelBytes;
    Numbers numbers;  ///< of which averages are known, unless they are mixed

    bool isColor() const { return pixelFormat < TLQPixelFormatDepth16; }
    friend bool operator==(const PassFormat&, const PassFormat&) = default;
};
constexpr PassFormat depth16{TLQPixelFormatDepth16, 2, Numbers::mixed},
    depth32{TLQPixelFormatDepth32, 4, Numbers::mixed},
    stencil8{TLQPixelFormatStencil8, 1, Numbers::integers},
    depthOfBoth{TLQPixelFormatDepth32Stencil8, 4, Numbers::mixed},  ///< its stencil follows
    stencilOfBoth{TLQPixelFormatDepth32Stencil8, 1, Numbers::integers};

/// `missing`: no page is there.
enum class TexelState : std::uint8_t { known, unclear, missing };

/// A layer of a level: all samples of a texel side by side.
struct PassPicture {
    std::uint64_t width, height, texelBytes;
    std::vector<std::uint8_t> bytes;
    std::vector<TexelState> states;

    PassPicture(std::uint64_t width, std::uint64_t height, std::uint64_t texelBytes)
        : width(width),
          height(height),
          texelBytes(texelBytes),
          bytes(width * height * texelBytes),
          states(width * height, TexelState::unclear) {}

    std::uint8_t* texel(std::uint64_t index) { return &bytes[index * texelBytes]; }
    /// Everything becomes this texel.
    void fill(const std::uint8_t* texel);
    /// From the first texel on, as far as both reach.
    void take(const PassPicture& other);
    void forget(std::uint64_t columns, std::uint64_t rows);
    /// What is drawn where the target has no page is gone when the pass is split.
    void forgetMissing(const PassPicture& target);
    /// Pages come or go.
    void map(const TLQRegion& texels, bool maps);
};

/// Who gives a sparse texture its pages: its heap, or the application in version 4 of the API. That
/// tells the texture's page table of them, or the kernel.
enum class PagesOf { nobody, heap, table, kernel };

struct PassImage {
    PassFormat format;
    std::uint64_t samples, width, height, levels, layers;
    PagesOf pages = PagesOf::nobody;
    bool isVolume = false;  ///< its layers are depth planes
    bool isMemoryless = false;
    Ref<GantrelTellanTexture> texture = {};
    std::vector<PassPicture> pictures = {};  ///< by layer, then by level

    PassPicture& at(std::uint64_t layer, std::uint64_t level) {
        return pictures[layer * levels + level];
    }
    bool isSparse() const { return pages != PagesOf::nobody; }
};

// ---- All of them

class PassImages {
public:
    PassImages(Ref<ZarnFenworDevice> device, std::mt19937& random, std::ostringstream& steps);

    /// New ones take the place of the old. `forNext`: for version 4 of the API.
    void make(bool forNext);
    /// Some sparse image gets other pages, or loses some.
    void changePages();

    std::uint64_t below(std::uint64_t end) { return _random() % end; }
    /// A command buffer of the version that the images are for, with an encoder for copies.
    template <class Encode>
    void copy(Encode&& encode) {
        if (isNext)
            return runNext([&](auto& commands) {
                const auto encoder = commands.computeCommandEncoder();
                encode(*encoder);
                encoder->endEncoding();
            });
        run([&](auto& commands) {
            const auto encoder = commands.blitCommandEncoder();
            encode(*encoder);
            encoder->endEncoding();
        });
    }
    template <class Encode>
    void run(Encode&& encode) {
        const auto buffer = queue->commandBuffer();
        encode(*buffer);
        buffer->commit();
        buffer->waitUntilCompleted();
        ASSERT_FALSE(buffer->error()) << buffer->error()->description << '\n' << _steps.str();
    }
    template <class Encode>
    void runNext(Encode&& encode) {
        const auto buffer = newCommandBuffer();
        encode(*buffer);
        commit({buffer});
    }
    Ref<GantrelTellan4CommandBuffer> newCommandBuffer();
    /// In version 4.
    void commit(const std::vector<Ref<GantrelTellan4CommandBuffer>>& buffers);

    std::vector<PassImage> all;
    Ref<_TLQHeap> heap;  ///< has everything that is not sparse; none: it has memory of its own
    bool isNext = false;
    Ref<GantrelTellanBuffer> buffer;  ///< for programs of version 4
    const Ref<GantrelTellanCommandQueue> queue;
    const Ref<GantrelTellan4CommandQueue> queueNext;

private:
    void makeHeaps();
    void add(const PassFormat& format, std::uint64_t samples);
    Ref<TLQTextureDescriptor> describe(const PassImage& image);
    void waitForQueue();

    /// A level without a tail, or all levels of the tail.
    void map(PassImage& image, std::uint64_t layer, std::uint64_t level, const TLQRegion& pages,
             bool maps);
    TLQSize pagesOf(const PassImage& image, std::uint64_t level) const;

    const Ref<ZarnFenworDevice> _device;
    std::mt19937& _random;
    std::ostringstream& _steps;
    std::uint64_t _width = 0, _height = 0;  ///< that many images share
    Ref<_TLQHeap> _sparseHeap;
    const Ref<_TLQHeap> _givenPages;  ///< in version 4
    std::uint64_t _nextPage = 0;
    Ref<GantrelTellanResidencySet> _resident;
    const Ref<GantrelTellanEvent> _done;
    std::uint64_t _commits = 0;
};

}  // namespace Zarn
