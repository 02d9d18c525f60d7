/// A render pass that nobody has thought of, as data: what it draws to, and what its encoders are
/// told, one step after the other. Plain arrays say what the steps leave, whoever plays them.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <random>
#include <span>
#include <sstream>
#include <vector>

#include "driver/render/framebuffer.h"
#include "tests/render/pass_images.h"

namespace Zarn {

using Bytes = std::vector<std::uint8_t>;

// ---- Steps

/// Some texels of a texture, and what they may be.
struct Glance {
    std::uint32_t x = 0, y = 0, count = 0, layer = 0;
    std::vector<Bytes> expected = {};  ///< one of these; none: nobody looks
};

/// Turns bits in a rectangle of one attachment, in some of the samples.
struct Paint {
    std::uint32_t x = 0, y = 0, width = 0, height = 0, layer = 0, samples = 0;
    std::uint32_t block = 0, offset = 0, texelBytes = 0;  ///< where the tile has its colours
    std::uint8_t value = 0;
    bool writesDepth = false, writesStencil = false;
    Glance glance = {};

    template <class Visit>
    void eachSample(std::uint32_t sampleCount, Visit&& visit) const {
        for (auto row = y; row < y + height; ++row) {
            for (auto column = x; column < x + width; ++column) {
                for (std::uint32_t sample = 0; sample < sampleCount; ++sample) {
                    if (samples >> sample & 1) visit(column, row, sample);
                }
            }
        }
    }
    float depth() const { return float(value) / 256; }
};

/// What an encoder of the pass is told.
struct PassStep {
    enum Kind { split, shadeNothing, draw, drawMeshes, dispatchTiles } kind;
    std::size_t target = 0;  ///< of the pass's
    Paint paint = {};
    // What its program reads, and state that does not change what it paints.
    PassImage* read = nullptr;
    std::array<std::uint32_t, 4> glance = {};  ///< any numbers, which choose texels
    bool bindsBuffer = false;
    std::optional<TLQScissorRect> scissor = {};
    std::optional<float> depthBias = {};
    std::uint64_t visibilityMode = TLQVisibilityResultModeOff, visibleSlot = 0;
};

// ---- The pass

/// An attachment while its pass is open.
struct PassTarget {
    std::size_t index;
    PassImage* image;
    std::uint64_t level = 0, layer = 0;
    PassImage* resolve = nullptr;
    std::uint64_t resolveLevel = 0, resolveLayer = 0;
    std::uint64_t storeAction = TLQStoreActionStore;
    bool isOpen = false, isResolvedLate = false;  ///< store action and target are said later
    std::vector<PassPicture> contents = {};       ///< of each layer, as the tiles have it
    /// Of depth: what programs may find in its memory. It was there before the pass, or when it
    /// split. From the first record on that reads and writes it, nothing changes any more.
    std::vector<std::vector<PassPicture>> stored = {};
    bool isRead = false, isWritten = false;

    bool stores() const {
        return storeAction == TLQStoreActionStore || storeAction == TLQStoreActionStoreAndResolve;
    }
    bool resolves() const {
        return storeAction == TLQStoreActionResolve || storeAction == TLQStoreActionStoreAndResolve;
    }
};

TLQRenderPassAttachmentDescriptor& attachmentOf(TLQRenderPassDescriptor& pass, std::size_t index);

class RandomPass {
public:
    /// `text` gets a description of all that is chosen.
    RandomPass(Ref<ZarnFenworDevice> device, PassImages& images, std::mt19937& random,
               std::ostringstream& text)
        : _device(std::move(device)), _images(images), _random(random), _text(text) {}

    /// Everything anew. False when there is no such pass.
    bool choose();
    /// What an encoder's steps leave in plain arrays. Fills in what their programs should see.
    void apply(std::span<PassStep> steps);
    /// What the whole pass leaves in its images.
    void finish();

    /// Nobody knows what is in new textures, and little can be compared with that.
    void fillImages();

    Ref<TLQRenderPassDescriptor> descriptor;
    std::vector<PassTarget> targets;
    std::vector<PassStep> steps;
    std::uint64_t sampleCount = 1, layerCount = 1;
    bool isUnsplittable = false;
    /// Between encoders or records, and nobody knows where one ends.
    bool isShared = false;

    struct Visible {
        std::uint64_t pixels = 0;
        bool isCleared = false;  ///< by the pass
    };
    std::array<Visible, 16> visible;
    bool hasVisibility = false;

private:
    std::uint64_t below(std::uint64_t end) { return _random() % end; }

    void chooseTargets();
    PassImage* anyImage(std::uint64_t samples, const PassFormat* format);
    PassTarget target(std::size_t index, PassImage& image);
    Ref<TLQRenderPassDescriptor> describePass();
    void describe(PassTarget& target, TLQRenderPassAttachmentDescriptor& attachment);
    /// Answers the texel that stands for it.
    Bytes chooseClearValue(const PassFormat& format, std::size_t index,
                           TLQRenderPassAttachmentDescriptor& attachment);
    Ref<_TLQRasterizationRateMap> rateMap();
    void chooseSteps();
    PassStep anyStep();
    void placeColors(const Framebuffer& framebuffer);

    Glance glanceAt(PassImage& image, const std::array<std::uint32_t, 4>& numbers);
    void noticeSplit();
    void noticePixels(bool writesDepth);
    void paint(const Paint& paint, PassTarget& target);
    void count(const PassStep& step);
    std::optional<std::uint64_t> chosenSample(std::uint64_t layer, std::uint64_t texel);
    void resolve(PassTarget& target, std::uint64_t layer);
    void finish(PassTarget& target);

    const Ref<ZarnFenworDevice> _device;
    PassImages& _images;
    std::mt19937& _random;
    std::ostringstream& _text;

    std::uint64_t _width = 0, _height = 0;
    std::uint64_t _depthFilter = 0;  ///< 0 the first sample, 1 the nearest, 2 the farthest
    bool _stencilIsLikeDepth = false, _clearsVisibility = false;
    const GantrelTellanTexture* _read = nullptr;  ///< by the programs of the encoder
};

}  // namespace Zarn
