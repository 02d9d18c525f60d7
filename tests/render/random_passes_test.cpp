/// Render passes that nobody has thought of: any attachments, formats, samples and layers, any load
/// and store actions, with draws, splits or nothing in between, in both versions of the API. What
/// programs read meanwhile, and what is in the textures afterwards, is compared with the same steps
/// on plain arrays. `SEED` and `ROUNDS` in the environment ask for others.
#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <deque>
#include <map>
#include <optional>
#include <random>
#include <sstream>

#include "driver/render/rasterization_rate_map.h"
#include "driver/render/render_encoder.h"
#include "driver/render/render_encoder_next.h"
#include "host/programs/gpu_image.h"
#include "platform/gantrel/argument_table.h"
#include "platform/gpu/pass_tiles.h"
#include "platform/gpu/read.h"
#include "platform/gpu/stand_in.h"
#include "platform/tellan/pack_color.h"
#include "tests/compiler/pipeline_test.h"
#include "tests/render/pass_images.h"
#include "tests/support/setting.h"

namespace Zarn {
namespace {

using Bytes = std::vector<std::uint8_t>;

// ---- Draws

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
std::deque<Paint> paints;  ///< of the draws to come
std::string misread;       ///< what a program should have seen, and did not

void lookAt(platform::gpu::Launch& launch, const Glance& glance) {
    if (glance.expected.empty()) return;
    Bytes found(glance.expected[0].size());
    const auto image = host::GpuImage::read(launch, launch.imageStates[0]);
    image.copy(CopyDirection::read, {glance.x, glance.y, glance.count, 1}, glance.layer,
               found.data(), found.size());
    if (std::ranges::find(glance.expected, found) != glance.expected.end()) return;
    misread = "a program reads " + testing::PrintToString(found) + " instead of " +
              testing::PrintToString(glance.expected);
}

void runPaint(platform::gpu::Launch& launch) {
    const auto paint = std::move(paints.front());
    paints.pop_front();
    lookAt(launch, paint.glance);
    auto& tiles = *launch.tiles;
    paint.eachSample(tiles.samples, [&](std::uint32_t x, std::uint32_t y, std::uint32_t sample) {
        if (paint.texelBytes != 0) {
            auto* const texel = tiles.at(x, y, paint.layer, sample, paint.block) + paint.offset;
            for (std::uint32_t i = 0; i < paint.texelBytes; ++i) texel[i] ^= paint.value;
        }
        auto& depthStencil = tiles.depthStencilAt(x, y, paint.layer, sample);
        if (paint.writesDepth) depthStencil.depth = paint.depth();
        if (paint.writesStencil) depthStencil.stencil = paint.value;
    });
}

void writeDepth(const PassFormat& format, double depth, std::uint8_t* texel) {
    const auto value = float(depth);
    const auto steps = std::uint16_t(std::lround(value * 65535));
    format.texelBytes == 2 ? std::memcpy(texel, &steps, 2) : std::memcpy(texel, &value, 4);
}

// ---- The test

class RandomPasses : public PipelineTest {
protected:
    /// An attachment while its pass is open.
    struct Target {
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
        std::uint64_t speaker = 0;  ///< the encoder that says what becomes of it, if several could

        bool stores() const {
            return storeAction == TLQStoreActionStore ||
                   storeAction == TLQStoreActionStoreAndResolve;
        }
        bool resolves() const {
            return storeAction == TLQStoreActionResolve ||
                   storeAction == TLQStoreActionStoreAndResolve;
        }
    };

    void fillImages();
    void runPass();
    void chooseTargets();
    Ref<TLQRenderPassDescriptor> describePass();
    void describe(Target& target, TLQRenderPassAttachmentDescriptor& attachment);
    Ref<_TLQRasterizationRateMap> rateMap();
    /// False when there is no such pass.
    bool run(TLQRenderPassDescriptor& pass);
    bool runNext(TLQRenderPassDescriptor& pass);
    void leaveToOthers(TLQRenderPassAttachmentDescriptor& attachment);
    template <class Encoder>
    void encode(Encoder& encoder);
    template <class Encoder>
    void split(Encoder& encoder);
    void noticeSplit();
    void noticePixels(bool writesDepth);
    template <class Encoder>
    void setStoreAction(Encoder& encoder, const Target& target);
    void setLateStoreActions(const std::vector<Ref<ZarnFenworFamilyRenderContext>>& encoders);
    std::optional<std::uint64_t> chosenSample(std::uint64_t layer, std::uint64_t texel);
    void resolve(Target& target, std::uint64_t layer);
    void finish(Target& target);
    void compare();

    std::uint64_t below(std::uint64_t end) { return _random() % end; }
    PassImage* anyImage(std::uint64_t samples, const PassFormat* format);
    /// Answers the texel that stands for it.
    Bytes chooseClearValue(const PassFormat& format, std::size_t index,
                           TLQRenderPassAttachmentDescriptor& attachment);
    Target target(std::size_t index, PassImage& image);
    template <class Encoder>
    Glance bind(Encoder& encoder);
    Glance glanceAt(PassImage& image);
    void bindResources(ZarnFenworFamilyRenderContext& encoder, GantrelTellanTexture* texture);
    void bindResources(ZarnFenworFamilyRenderContext_tlqnext& encoder,
                       GantrelTellanTexture* texture);
    enum class Painter { pixels, tiles, nobody };
    Ref<_TLQRenderPipelineState> pipeline(Painter painter);

    std::ostringstream steps;
    std::mt19937 _random;
    PassImages _images{device, _random, steps};
    std::vector<Target> _targets;
    std::uint64_t _depthFilter = 0;  ///< 0 the first sample, 1 the nearest, 2 the farthest
    bool _stencilIsLikeDepth = false;
    std::uint64_t _samples = 1, _layers = 1, _width = 0, _height = 0;
    bool _hasVisibility = false;
    bool _isShared = false;  ///< by several encoders, which can have records of their own or not
    const GantrelTellanTexture* _read = nullptr;  ///< by the programs of the encoder
    std::size_t _compared = 0;                    ///< pictures
    const Ref<_TLQFunction> _place = function({.name = "place"}, TLQFunctionTypeVertex);
    // They also read something of the pass's neighbours, or its own depth.
    const Ref<_TLQFunction> _paint = function(
        {.name = "paint", .buffers = {0}, .textures = {0}, .writesColor = true, .runs = runPaint},
        TLQFunctionTypeFragment);
    const Ref<_TLQFunction> _paintDepth =
        function({.name = "paint depth", .buffers = {0}, .textures = {0}, .runs = runPaint},
                 TLQFunctionTypeFragment);
    const Ref<_TLQFunction> _paintTiles =
        function({.name = "paint tiles", .runs = runPaint}, TLQFunctionTypeKernel);
    std::map<std::vector<std::uint64_t>, Ref<_TLQRenderPipelineState>> _pipelines;
};

// ---- What a pass draws to

/// `format`: null: any colours.
PassImage* RandomPasses::anyImage(std::uint64_t samples, const PassFormat* format) {
    std::vector<PassImage*> fitting;
    for (auto& image : _images.all) {
        const bool isWanted = format ? image.format == *format : image.format.isColor();
        const bool isUsed = std::ranges::any_of(_targets, [&](const Target& other) {
            return other.image == &image || other.resolve == &image;
        });
        if (isWanted && image.samples == samples && !isUsed) fitting.push_back(&image);
    }
    return fitting.empty() ? nullptr : fitting[below(fitting.size())];
}

RandomPasses::Target RandomPasses::target(std::size_t index, PassImage& image) {
    Target target{.index = index, .image = &image};
    target.level = below(image.levels);
    target.layer = below(image.layers);
    const std::uint64_t actions[] = {TLQStoreActionStore, TLQStoreActionStore,
                                     TLQStoreActionDontCare, TLQStoreActionResolve,
                                     TLQStoreActionStoreAndResolve};
    target.storeAction = actions[below(std::size(actions))];
    if (image.isMemoryless) {
        target.storeAction =
            _samples > 1 && below(2) ? TLQStoreActionResolve : TLQStoreActionDontCare;
    }
    target.isOpen = below(4) == 0 && !image.isMemoryless;
    if (!target.resolves()) return target;
    const auto& picture = image.at(target.layer, target.level);
    _targets.push_back(target);
    auto* const resolve =
        _samples > 1 && (index >= colorAttachmentCount || image.format.numbers != Numbers::mixed)
            ? anyImage(1, &image.format)
            : nullptr;
    _targets.pop_back();
    const auto level = resolve ? below(resolve->levels) : 0;
    const auto fits = [&](const PassPicture& into) {
        const bool isLargeEnough = into.width >= picture.width && into.height >= picture.height;
        const bool hasOneSize = into.width == picture.width && into.height == picture.height;
        return index < colorAttachmentCount ? isLargeEnough : hasOneSize;
    };
    if (resolve && !resolve->isMemoryless && fits(resolve->at(0, level))) {
        target.resolve = resolve;
        target.resolveLevel = level;
        target.resolveLayer = below(resolve->layers);
    } else {
        target.storeAction = image.isMemoryless ? TLQStoreActionDontCare : TLQStoreActionStore;
    }
    return target;
}

void RandomPasses::chooseTargets() {
    _targets.clear();
    const std::uint64_t counts[] = {1, 1, 1, 2, 4};
    _samples = counts[below(std::size(counts))];
    for (std::size_t index = 0; index < 5; ++index) {
        if (below(2) == 0) continue;
        if (auto* const image = anyImage(_samples, nullptr)) {
            _targets.push_back(target(index, *image));
        }
    }
    const PassFormat* const depths[] = {nullptr, nullptr, &depth16, &depth32, &depthOfBoth};
    if (const auto* const format = depths[below(std::size(depths))]) {
        auto* const depth = anyImage(_samples, format);
        _targets.push_back(target(depthIndex, *depth));
        // The GPU knows one size for both.
        if (format == &depthOfBoth && below(4) != 0) {
            auto stencil = target(stencilIndex, *(depth + 1));
            stencil.level = _targets.back().level;
            stencil.layer = _targets.back().layer;
            _targets.push_back(stencil);
        }
    } else if (below(3) == 0) {
        _targets.push_back(target(stencilIndex, *anyImage(_samples, &stencil8)));
    }
    _layers = 3;
    _width = _height = ~0ull;
    for (const auto& target : _targets) {
        const bool hasVolume =
            target.image->isVolume || (target.resolve && target.resolve->isVolume);
        _layers = hasVolume ? 1 : std::min(_layers, target.image->layers - target.layer);
        if (target.resolve) {
            _layers = std::min(_layers, target.resolve->layers - target.resolveLayer);
        }
        const auto& picture = target.image->at(target.layer, target.level);
        _width = std::min(_width, picture.width);
        _height = std::min(_height, picture.height);
    }
    if (below(2) == 0) _layers = 1;
}

/// Whole numbers for integers, and nothing that formats would round apart.
Bytes RandomPasses::chooseClearValue(const PassFormat& format, std::size_t index,
                                     TLQRenderPassAttachmentDescriptor& attachment) {
    const double unit = format.numbers == Numbers::integers ? 100 : 1;
    attachment.clearColor = {unit * double(below(2)), unit, 0, unit * double(below(2))};
    attachment.clearDepth = double(below(2));
    attachment.clearStencil = std::uint32_t(below(256));
    Bytes texel(16);
    if (index == depthIndex) {
        writeDepth(format, attachment.clearDepth, texel.data());
    } else if (index == stencilIndex) {
        texel[0] = std::uint8_t(attachment.clearStencil);
    } else {
        TLQPackColor(format.pixelFormat, attachment.clearColor, texel.data());
    }
    return texel;
}

TLQRenderPassAttachmentDescriptor& attachmentOf(TLQRenderPassDescriptor& pass, std::size_t index) {
    return index == depthIndex     ? pass.depthAttachment
           : index == stencilIndex ? pass.stencilAttachment
                                   : pass.colorAttachments[index];
}

/// Of any screen that covers the pass. What is painted does not depend on it.
Ref<_TLQRasterizationRateMap> RandomPasses::rateMap() {
    TLQRasterizationRateMapDescriptor descriptor;
    descriptor.screenSize = {_width, _height, 1};
    const auto rate = 1.0f / float(1 + below(4));
    descriptor.layers.assign(1 + below(2), {{1, 1, 1}, {rate}, {rate}});
    descriptor.mutability = below(2);
    steps << "  rate map of " << descriptor.layers.size() << " layers, rate " << rate
          << (descriptor.mutability ? ", mutable\n" : "\n");
    return device->newRasterizationRateMapWithDescriptor(&descriptor);
}

void RandomPasses::describe(Target& target, TLQRenderPassAttachmentDescriptor& attachment) {
    auto& image = *target.image;
    attachment.texture = image.texture;
    attachment.level = target.level;
    (image.isVolume ? attachment.depthPlane : attachment.slice) = target.layer;
    attachment.storeAction = target.isOpen ? +TLQStoreActionUnknown : target.storeAction;
    target.isResolvedLate = target.resolve && target.isOpen && !_images.isNext && below(2) == 0;
    if (target.resolve && !target.isResolvedLate) {
        attachment.resolveTexture = target.resolve->texture;
        attachment.resolveLevel = target.resolveLevel;
        (target.resolve->isVolume ? attachment.resolveDepthPlane : attachment.resolveSlice) =
            target.resolveLayer;
    }
    const std::uint64_t loads[] = {TLQLoadActionClear, TLQLoadActionClear, TLQLoadActionLoad,
                                   TLQLoadActionLoad, TLQLoadActionDontCare};
    attachment.loadAction = loads[below(std::size(loads))];
    if (image.isMemoryless && attachment.loadAction == TLQLoadActionLoad) {
        attachment.loadAction = TLQLoadActionClear;
    }
    const auto texel = chooseClearValue(image.format, target.index, attachment);
    steps << " " << target.index << ": image " << target.image - _images.all.data() << ", format "
          << image.format.pixelFormat << " of " << image.width << " x " << image.height << " level "
          << target.level << " layer " << target.layer << ", load " << attachment.loadAction
          << ", store " << target.storeAction << (target.isOpen ? " later" : "");
    if (image.isSparse()) steps << ", pages " << int(image.pages);
    if (target.resolve) {
        steps << ", resolved to image " << target.resolve - _images.all.data() << " of "
              << target.resolve->width << " x " << target.resolve->height << " level "
              << target.resolveLevel << " layer " << target.resolveLayer;
        if (target.resolve->isSparse()) steps << ", pages " << int(target.resolve->pages);
    }
    steps << '\n';

    const auto texelBytes = image.format.texelBytes;
    Bytes samples;
    for (std::uint64_t i = 0; i < _samples; ++i) {
        samples.insert(samples.end(), texel.begin(), texel.begin() + texelBytes);
    }
    auto& stored = target.stored.emplace_back();
    for (std::uint64_t layer = 0; layer < _layers; ++layer) {
        auto& picture = target.contents.emplace_back(_width, _height, texelBytes * _samples);
        const auto& before = image.at(target.layer + layer, target.level);
        target.isWritten = attachment.loadAction == TLQLoadActionClear;
        if (target.isWritten) picture.fill(samples.data());
        if (attachment.loadAction == TLQLoadActionLoad) picture.take(before);
        picture.forgetMissing(before);
        if (target.index == depthIndex) stored.push_back(before);
    }
}

Ref<TLQRenderPassDescriptor> RandomPasses::describePass() {
    auto pass = platform::make<TLQRenderPassDescriptor>();
    pass->renderTargetArrayLength = _layers;
    pass->noActionInference = below(4) == 0;
    _hasVisibility = below(3) == 0;
    if (_hasVisibility) {
        pass->visibilityResultBuffer = _images.buffer;
        pass->clearVisibilityResults = below(2) == 0;
    }
    if (below(4) == 0) pass->rasterizationRateMap = rateMap();
    pass->depthAttachment.resolveFilter = _depthFilter = below(3);
    pass->stencilAttachment.resolveFilter = _stencilIsLikeDepth = below(2) == 0;
    steps << "pass of " << _width << " x " << _height << ", " << _samples << " samples, " << _layers
          << " layers, filter " << _depthFilter << (_stencilIsLikeDepth ? " for both" : "") << '\n';
    for (auto& target : _targets) {
        describe(target, attachmentOf(*pass, target.index));
    }
    return pass;
}

// ---- What it draws

Ref<_TLQRenderPipelineState> RandomPasses::pipeline(Painter painter) {
    const auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
    const auto tiles = platform::make<TLQTileRenderPipelineDescriptor>();
    std::vector<std::uint64_t> key(colorAttachmentCount);
    for (const auto& target : _targets) {
        if (target.index < key.size()) key[target.index] = target.image->format.pixelFormat;
    }
    for (std::size_t i = 0; i < key.size(); ++i) {
        descriptor->colorAttachments[i].pixelFormat = key[i];
        tiles->colorAttachments[i].pixelFormat = key[i];
    }
    key.push_back(_samples);
    key.push_back(std::uint64_t(painter));
    auto& pipeline = _pipelines[key];
    if (pipeline) return pipeline;
    if (painter == Painter::tiles) {
        tiles->rasterSampleCount = _samples;
        tiles->tileFunction = _paintTiles;
        pipeline = device->newRenderPipelineStateWithTileDescriptor(tiles.get(), &error);
        EXPECT_TRUE(pipeline) << failure();
        return pipeline;
    }
    descriptor->rasterSampleCount = _samples;
    descriptor->vertexFunction = _place;
    if (painter == Painter::pixels) descriptor->fragmentFunction = key[0] ? _paint : _paintDepth;
    pipeline = device->newRenderPipelineStateWithDescriptor(descriptor.get(), &error);
    EXPECT_TRUE(pipeline) << failure();
    return pipeline;
}

/// A few texels that are known. What a pass draws to is not to be read, but for its depth.
Glance RandomPasses::glanceAt(PassImage& image) {
    if (image.format == stencilOfBoth) return {};  // programs see the depth
    const auto drawsTo = [&](const Target& target) {
        return target.image->texture == image.texture ||
               (target.resolve && target.resolve->texture == image.texture);
    };
    const auto target = std::ranges::find_if(_targets, drawsTo);
    const bool isDrawnTo = target != _targets.end();
    if (isDrawnTo && (target->index != depthIndex || target->image != &image || target->level)) {
        return {};
    }
    const auto layer = isDrawnTo ? below(_layers) : below(image.layers);
    const auto& picture = image.at(layer, 0);
    Glance glance{.x = std::uint32_t(below(picture.width)),
                  .y = std::uint32_t(below(picture.height)),
                  .layer = std::uint32_t(isDrawnTo ? target->layer + layer : layer)};
    glance.count = 1 + std::uint32_t(below(std::min<std::uint64_t>(picture.width - glance.x, 8)));
    const auto expect = [&](const PassPicture& picture) {
        if (glance.x + glance.count > picture.width || glance.y >= picture.height) return false;
        const auto first = glance.y * picture.width + glance.x, end = first + glance.count;
        const auto states = std::span(picture.states).subspan(first, glance.count);
        if (std::ranges::count(states, TexelState::known) != glance.count) return false;
        glance.expected.emplace_back(picture.bytes.begin() + first * picture.texelBytes,
                                     picture.bytes.begin() + end * picture.texelBytes);
        return true;
    };
    if (!isDrawnTo) {
        expect(picture);
        return glance;
    }
    for (const auto& stored : target->stored) {
        if (!expect(stored[layer])) return {};
    }
    return glance;
}

void RandomPasses::bindResources(ZarnFenworFamilyRenderContext& encoder,
                                 GantrelTellanTexture* texture) {
    if (texture) encoder.setFragmentTexture(texture, 0);
    if (below(3) != 0) return;
    const auto buffer =
        _images.heap ? _images.heap->newBufferWithLength(256, TLQResourceOptionsStorageModePrivate)
                     : device->newBufferWithLength(256, 0);
    encoder.setFragmentBuffer(buffer.get(), 0, 0);
}

void RandomPasses::bindResources(ZarnFenworFamilyRenderContext_tlqnext& encoder,
                                 GantrelTellanTexture* texture) {
    const auto size = platform::make<TLQ4ArgumentTableDescriptor>();
    size->maxBufferBindCount = size->maxTextureBindCount = 1;
    const auto table = device->newArgumentTableWithDescriptor(size.get());
    if (texture) table->setTexture(texture->uniqueIdentifier(), 0);
    if (below(3) == 0) table->setAddress(_images.buffer->gpuAddress(), 0);
    encoder.setArgumentTable(table.get(), TLQRenderStagesFragment);
}

/// What the next draws read, and state that does not change what they paint.
template <class Encoder>
Glance RandomPasses::bind(Encoder& encoder) {
    const auto depth = std::ranges::find(_targets, depthIndex, &Target::index);
    // In version 4 nobody keeps apart what a pass reads and writes.
    const bool readsDepth = !_images.isNext && depth != _targets.end() && below(2) == 0;
    auto& image = readsDepth ? *depth->image : _images.all[below(_images.all.size())];
    Glance glance;
    if (!image.isMemoryless) {
        steps << "  read image " << &image - _images.all.data() << '\n';
        glance = glanceAt(image);
    }
    if (!image.isMemoryless) _read = image.texture.get();
    bindResources(encoder, image.isMemoryless ? nullptr : image.texture.get());
    if (below(3) == 0) {
        const TLQScissorRect all{0, 0, _width, _height}, one{0, 0, 1, 1}, tile{0, 0, 32, 32};
        const TLQScissorRect rects[] = {all, one, tile};
        const auto choice = below(std::size(rects));
        steps << "  scissor " << choice << '\n';
        encoder.setScissorRect(rects[choice]);
    }
    if (below(3) == 0) encoder.setDepthBias(float(below(3)), 0, 0);
    if (_hasVisibility && below(3) == 0) {
        encoder.setVisibilityResultMode(below(3), 8 * below(16));
    }
    return glance;
}

template <class Encoder>
void RandomPasses::split(Encoder& encoder) {
    if (encoder.impl().framebuffer.isUnsplittable()) return;
    steps << "  split\n";
    if constexpr (requires { encoder.insertSplit(); }) {
        encoder.insertSplit();
    } else {
        encoder.barrierAfterEncoderStages(TLQRenderStagesFragment, TLQRenderStagesFragment, 0);
    }
    noticeSplit();
}

void RandomPasses::noticeSplit() {
    const auto depth = std::ranges::find(_targets, depthIndex, &Target::index);
    if (depth == _targets.end()) return;
    if (!_isShared && depth->isRead && depth->isWritten) return;
    if (!_isShared) depth->stored.clear();
    depth->stored.push_back(depth->contents);
}

void RandomPasses::noticePixels(bool writesDepth) {
    const auto depth = std::ranges::find(_targets, depthIndex, &Target::index);
    if (depth == _targets.end() || _images.isNext) return;
    depth->isRead |= _read == depth->image->texture.get();
    depth->isWritten |= writesDepth;
}

template <class Encoder>
void RandomPasses::encode(Encoder& encoder) {
    if (_isShared) noticeSplit();
    _read = nullptr;
    const auto& framebuffer = encoder.impl().framebuffer;
    for (auto count = below(9); count > 0; --count) {
        if (below(3) == 0) {
            split(encoder);
            continue;
        }
        if (below(6) == 0) {
            steps << "  shade nothing\n";
            encoder.setRenderPipelineState(pipeline(Painter::nobody).get());
            encoder.setDepthStencilState(nullptr);
            encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
            continue;
        }
        auto& target = _targets[below(_targets.size())];
        Paint paint{.x = std::uint32_t(below(_width)),
                    .y = std::uint32_t(below(_height)),
                    .layer = std::uint32_t(below(_layers)),
                    .samples = std::uint32_t(below(1ull << _samples))};
        paint.width = 1 + std::uint32_t(below(_width - paint.x));
        paint.height = 1 + std::uint32_t(below(_height - paint.y));
        paint.value = std::uint8_t(1 + below(255));
        paint.writesDepth = target.index == depthIndex;
        paint.writesStencil = target.index == stencilIndex;
        if (target.index < colorAttachmentCount) {
            const auto place =
                std::uint32_t(framebuffer.layout.state.targets[target.index]
                                  .template get<CorvicDrawBuffer::PartitionOffset>());
            paint.block = place / framebuffer.geometry.imageBlockBytes;
            paint.offset = place % framebuffer.geometry.imageBlockBytes;
            paint.texelBytes = target.image->format.texelBytes;
        }
        const auto states = platform::make<TLQDepthStencilDescriptor>();
        states->depthCompareFunction = TLQCompareFunctionAlways;
        states->isDepthWriteEnabled = paint.writesDepth;
        if (paint.writesStencil) {
            states->frontFaceStencil.depthStencilPassOperation = TLQStencilOperationLast;
        }
        const auto state = device->newDepthStencilStateWithDescriptor(states.get());
        steps << "  paint " << target.index << " at " << paint.x << ", " << paint.y << " by "
              << paint.width << " x " << paint.height << " in layer " << paint.layer << " samples "
              << paint.samples << " value " << int(paint.value) << '\n';
        const bool onTiles = target.index < colorAttachmentCount && below(4) == 0;
        const auto painter = onTiles ? Painter::tiles : Painter::pixels;
        const auto glance = bind(encoder);
        encoder.setRenderPipelineState(pipeline(painter).get());
        encoder.setDepthStencilState(state.get());
        if (onTiles) {
            encoder.dispatchThreadsPerTile({8, 8, 1});
        } else {
            encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
            paint.glance = glance;
            noticePixels(paint.writesDepth);
        }
        paints.push_back(paint);

        auto& picture = target.contents[paint.layer];
        const auto texelBytes = target.image->format.texelBytes;
        paint.eachSample(
            std::uint32_t(_samples), [&](std::uint32_t x, std::uint32_t y, std::uint32_t sample) {
                auto* const texel = picture.texel(y * picture.width + x) + sample * texelBytes;
                if (paint.writesDepth)
                    return writeDepth(target.image->format, paint.depth(), texel);
                if (paint.writesStencil) return void(*texel = paint.value);
                for (std::uint32_t i = 0; i < texelBytes; ++i) texel[i] ^= paint.value;
            });
    }
}

// ---- What is left of it

/// What the samples of a texel become together.
void average(const PassFormat& format, const std::uint8_t* samples, std::uint64_t count,
             std::uint8_t* texel) {
    const auto bytes = format.texelBytes;
    if (format.numbers == Numbers::normalized) {
        for (std::uint32_t i = 0; i < bytes; ++i) {
            std::uint64_t sum = 0;
            for (std::uint64_t k = 0; k < count; ++k) sum += samples[k * bytes + i];
            texel[i] = std::uint8_t((sum + count / 2) / count);
        }
    } else if (format.numbers == Numbers::floats) {
        for (std::uint32_t i = 0; i < bytes; i += 4) {
            float sum = 0;
            for (std::uint64_t k = 0; k < count; ++k) {
                float value;
                std::memcpy(&value, &samples[k * bytes + i], sizeof value);
                sum += value;
            }
            sum /= float(count);
            std::memcpy(texel + i, &sum, sizeof sum);
        }
    } else {
        std::memcpy(texel, samples, bytes);
    }
}

/// The sample whose depth is kept; none when nobody knows.
std::optional<std::uint64_t> RandomPasses::chosenSample(std::uint64_t layer, std::uint64_t texel) {
    const auto depth = std::ranges::find(_targets, depthIndex, &Target::index);
    if (_depthFilter == 0 || depth == _targets.end()) return 0;
    const auto& format = depth->image->format;
    auto& picture = depth->contents[layer];
    if (picture.states[texel] != TexelState::known) return std::nullopt;
    const auto depthOf = [&](std::uint64_t sample) {
        const auto* const place = picture.texel(texel) + sample * format.texelBytes;
        return format.texelBytes == 2 ? float(platform::gpu::read<std::uint16_t>(place))
                                      : platform::gpu::read<float>(place);
    };
    std::uint64_t chosen = 0;
    for (std::uint64_t sample = 1; sample < _samples; ++sample) {
        const auto difference = depthOf(sample) - depthOf(chosen);
        if (_depthFilter == 1 ? difference < 0 : difference > 0) chosen = sample;
    }
    return chosen;
}

void RandomPasses::resolve(Target& target, std::uint64_t layer) {
    const auto& format = target.image->format;
    auto& picture = target.contents[layer];
    PassPicture resolved{_width, _height, format.texelBytes};
    const bool isChosen =
        target.index == depthIndex || (target.index == stencilIndex && _stencilIsLikeDepth);
    for (std::uint64_t texel = 0; texel < _width * _height; ++texel) {
        if (picture.states[texel] != TexelState::known) continue;
        if (!isChosen) {
            average(format, picture.texel(texel), _samples, resolved.texel(texel));
        } else if (const auto sample = chosenSample(layer, texel)) {
            std::memcpy(resolved.texel(texel), picture.texel(texel) + *sample * format.texelBytes,
                        format.texelBytes);
        } else {
            continue;
        }
        resolved.states[texel] = TexelState::known;
    }
    target.resolve->at(target.resolveLayer + layer, target.resolveLevel).take(resolved);
}

void RandomPasses::finish(Target& target) {
    for (std::uint64_t layer = 0; layer < _layers; ++layer) {
        auto& stored = target.image->at(target.layer + layer, target.level);
        target.stores() ? stored.take(target.contents[layer]) : stored.forget(_width, _height);
        if (target.resolve) resolve(target, layer);
    }
}

/// Nobody knows what is in new textures, and little can be compared with that.
void RandomPasses::fillImages() {
    const auto fill = [&](auto& commands) {
        for (auto& image : _images.all) {
            if (image.isMemoryless) continue;
            const auto index = image.format.isColor()                      ? 0
                               : image.format.numbers == Numbers::integers ? stencilIndex
                                                                           : depthIndex;
            for (std::uint64_t i = 0; i < image.pictures.size(); ++i) {
                const auto pass = platform::make<TLQRenderPassDescriptor>();
                auto& attachment = attachmentOf(*pass, index);
                attachment.texture = image.texture;
                attachment.level = i % image.levels;
                (image.isVolume ? attachment.depthPlane : attachment.slice) = i / image.levels;
                attachment.loadAction = TLQLoadActionClear;
                attachment.storeAction = TLQStoreActionStore;
                const auto texel = chooseClearValue(image.format, index, attachment);
                commands.renderCommandEncoderWithDescriptor(pass.get())->endEncoding();
                auto& picture = image.pictures[i];
                PassPicture cleared(picture.width, picture.height, picture.texelBytes);
                for (std::size_t k = 0; k < cleared.bytes.size(); ++k) {
                    cleared.bytes[k] = texel[k % image.format.texelBytes];
                }
                std::ranges::fill(cleared.states, TexelState::known);
                picture.take(cleared);
            }
        }
    };
    _images.isNext ? _images.runNext(fill) : _images.run(fill);
}

// ---- The pass itself

template <class Encoder>
void RandomPasses::setStoreAction(Encoder& encoder, const Target& target) {
    if (target.index == depthIndex) {
        encoder.setDepthStoreAction(target.storeAction);
    } else if (target.index == stencilIndex) {
        encoder.setStencilStoreAction(target.storeAction);
    } else {
        encoder.setColorStoreAction(target.storeAction, target.index);
    }
}

void RandomPasses::setLateStoreActions(
    const std::vector<Ref<ZarnFenworFamilyRenderContext>>& encoders) {
    for (const auto& target : _targets) {
        if (!target.isOpen) continue;
        const auto& encoder = encoders[below(encoders.size())];
        if (target.isResolvedLate) {
            auto* const texture = target.resolve->texture.get();
            const auto slice = target.resolve->isVolume ? 0 : target.resolveLayer;
            const auto depthPlane = target.resolveLayer - slice;
            if (target.index == depthIndex) {
                encoder->setDepthResolveTexture(texture, slice, depthPlane, target.resolveLevel,
                                                false);
            } else if (target.index == stencilIndex) {
                encoder->setStencilResolveTexture(texture, slice, depthPlane, target.resolveLevel,
                                                  false);
            } else {
                encoder->setColorResolveTexture(texture, slice, depthPlane, target.resolveLevel,
                                                target.index);
            }
        }
        setStoreAction(*encoder, target);
    }
}

bool RandomPasses::run(TLQRenderPassDescriptor& pass) {
    const auto buffer = _images.queue->commandBuffer();
    // Several encoders may share the pass. They count in the order in which they were made.
    const auto parallel =
        below(4) == 0 ? buffer->parallelRenderCommandEncoderWithDescriptor(&pass) : nullptr;
    _isShared = parallel != nullptr;
    std::vector<Ref<ZarnFenworFamilyRenderContext>> encoders;
    for (auto count = parallel ? 1 + below(3) : 1; count > 0; --count) {
        encoders.push_back(platform::cast<ZarnFenworFamilyRenderContext>(
            parallel ? parallel->renderCommandEncoder()
                     : buffer->renderCommandEncoderWithDescriptor(&pass)));
        if (!encoders.back()) return false;
        if (parallel) steps << "  encoder " << encoders.size() << '\n';
        encode(*encoders.back());
    }
    setLateStoreActions(encoders);
    for (const auto& encoder : encoders) encoder->endEncoding();
    if (parallel) parallel->endEncoding();
    buffer->commit();
    buffer->waitUntilCompleted();
    EXPECT_FALSE(buffer->error()) << buffer->error()->description << '\n' << steps.str();
    return true;
}

/// One encoder of a pass says what becomes of an attachment.
void RandomPasses::leaveToOthers(TLQRenderPassAttachmentDescriptor& attachment) {
    attachment.storeAction = below(2) ? +TLQStoreActionDontCare : +TLQStoreActionUnknown;
    attachment.resolveTexture = nullptr;
}

/// Here a pass can go on in other command buffers.
bool RandomPasses::runNext(TLQRenderPassDescriptor& pass) {
    std::vector buffers{_images.newCommandBuffer()};
    const auto count = below(3) == 0 ? 2 + below(2) : 1;
    _isShared = count > 1;
    for (auto& target : _targets) target.speaker = below(count);
    for (std::uint64_t i = 0; i < count; ++i) {
        if (i > 0 && below(2)) buffers.push_back(_images.newCommandBuffer());
        const auto options = (i > 0 ? +TLQ4RenderEncoderOptionsResuming : 0) |
                             (i + 1 < count ? +TLQ4RenderEncoderOptionsSuspending : 0);
        const auto described = pass.copy();
        for (const auto& target : _targets) {
            if (target.speaker != i) leaveToOthers(attachmentOf(*described, target.index));
        }
        const auto encoder = platform::cast<ZarnFenworFamilyRenderContext_tlqnext>(
            buffers.back()->renderCommandEncoderWithDescriptor(described.get(), options));
        if (!encoder) return false;
        if (count > 1) steps << "  encoder " << i + 1 << " of buffer " << buffers.size() << '\n';
        encode(*encoder);
        for (const auto& target : _targets) {
            if (target.isOpen && target.speaker == i) setStoreAction(*encoder, target);
        }
        encoder->endEncoding();
    }
    _images.commit(buffers);
    return true;
}

void RandomPasses::runPass() {
    chooseTargets();
    if (_targets.empty()) return;
    const auto pass = describePass();
    const TLQReportCollector collector;
    // Tiles can be too small for so many samples.
    if (!(_images.isNext ? runNext(*pass) : run(*pass))) return;
    ASSERT_TRUE(paints.empty()) << steps.str();
    ASSERT_EQ(misread, "") << steps.str();
    ASSERT_EQ(collector.reports(), std::vector<std::string>{}) << steps.str();
    for (auto& target : _targets) finish(target);
}

void RandomPasses::compare() {
    struct Copy {
        const PassImage* image;
        std::uint64_t layer, level;
        PassPicture* expected;
        Ref<GantrelTellanBuffer> found;
    };
    std::vector<Copy> all;
    _images.copy([&](auto& copies) {
        const auto copy = [&](PassImage& image, std::uint64_t layer, std::uint64_t level) {
            auto& picture = image.at(layer, level);
            const bool isKnown = std::ranges::count(picture.states, TexelState::known) != 0;
            if (image.samples > 1 || !isKnown) return;
            const auto row = picture.width * image.format.texelBytes;
            auto found = device->newBufferWithLength(picture.bytes.size(), 0);
            const auto slice = image.isVolume ? 0 : layer;
            copies.copyFromTexture(image.texture.get(), slice, level, {0, 0, layer - slice},
                                   {picture.width, picture.height, 1}, found.get(), 0, row, 0,
                                   image.format.texelBytes == 1 ? +TLQBlitOptionsStencil : 0);
            all.push_back({&image, layer, level, &picture, std::move(found)});
        };
        for (const auto& target : _targets) {
            for (std::uint64_t layer = 0; layer < _layers; ++layer) {
                copy(*target.image, target.layer + layer, target.level);
                if (target.resolve)
                    copy(*target.resolve, target.resolveLayer + layer, target.resolveLevel);
            }
        }
    });
    if (HasFatalFailure()) return;
    _compared += all.size();
    for (const auto& [image, layer, level, expected, found] : all) {
        const auto* const bytes = static_cast<const std::uint8_t*>(found->contents());
        if (std::memcmp(bytes, expected->bytes.data(), expected->bytes.size()) == 0) continue;
        for (std::uint64_t texel = 0; texel < expected->states.size(); ++texel) {
            const auto* const here = bytes + texel * expected->texelBytes;
            const auto* const there = expected->texel(texel);
            if (expected->states[texel] != TexelState::known ||
                std::memcmp(here, there, expected->texelBytes) == 0) {
                continue;
            }
            const auto text = [&](const std::uint8_t* texel) {
                return testing::PrintToString(Bytes(texel, texel + expected->texelBytes));
            };
            FAIL() << "image " << image - _images.all.data() << " format "
                   << image->format.pixelFormat << " layer " << layer << " level " << level
                   << " at " << texel % expected->width << ", " << texel / expected->width << ": "
                   << text(here) << " instead of " << text(there) << '\n'
                   << steps.str();
        }
    }
}

TEST_F(RandomPasses, KeepWhatPlainArraysKeep) {
    const auto seed = setting("SEED", 1), rounds = setting("ROUNDS", 60);
    for (std::uint32_t round = 0; round < rounds && !HasFailure(); ++round) {
        steps.str("");
        steps << "seed " << seed + round << '\n';
        _random.seed(seed + round);
        _images.make();
        if (!HasFailure()) fillImages();
        for (int pass = 0; pass < 8 && !HasFailure(); ++pass) {
            if (below(2) == 0) _images.changePages();
            runPass();
            if (!HasFailure()) compare();
        }
    }
    EXPECT_GT(_compared, 6u * rounds);
}

}  // namespace
}  // namespace Zarn
