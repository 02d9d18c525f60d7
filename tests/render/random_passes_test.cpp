/// Render passes that nobody has thought of: any attachments, formats, samples and layers, any load
/// and store actions, with draws, splits or nothing in between. Each pass is played in every form
/// that it can have: by one encoder, by several side by side, and in version 4 of the API by some
/// that go on where others stopped. What programs read meanwhile, and what is in memory afterwards,
/// is always what the same steps leave in plain arrays. `SEED` and `ROUNDS` in the environment ask
/// for others, `FORM` for one form.
#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <deque>
#include <map>
#include <optional>
#include <random>
#include <sstream>

#include "driver/render/framebuffer.h"
#include "driver/render/rasterization_rate_map.h"
#include "driver/render/render_encoder.h"
#include "driver/render/render_encoder_next.h"
#include "host/programs/gpu_image.h"
#include "platform/gantrel/argument_table.h"
#include "platform/gpu/mesh_kernels.h"
#include "platform/gpu/pass_tiles.h"
#include "platform/gpu/read.h"
#include "platform/gpu/stand_in.h"
#include "platform/runtime/settings.h"
#include "platform/tellan/pack_color.h"
#include "tests/compiler/pipeline_test.h"
#include "tests/render/pass_images.h"
#include "tests/support/setting.h"

namespace Zarn {
namespace {

using Bytes = std::vector<std::uint8_t>;

// ---- Forms of a pass

struct Form {
    const char* name;
    bool isNext = false;  ///< in version 4
    std::uint64_t encoders = 1;
    bool hasFullLists = false;  ///< of resources: encoders have no room in each other's records
    /// Who says what is stored, and in version 4 where it is resolved to.
    enum Speaker { all, first, last } speaker = all;
    bool hasBuffers = false;      ///< each encoder has a command buffer of its own
    bool hasWorkBetween = false;  ///< between the encoders, which does nothing
};
constexpr Form forms[] = {
    {.name = "one encoder"},
    {.name = "one encoder, full lists", .hasFullLists = true},
    {.name = "parallel", .encoders = 3},
    {.name = "parallel, the first speaks", .encoders = 2, .speaker = Form::first},
    {.name = "parallel, full lists", .encoders = 3, .hasFullLists = true, .speaker = Form::last},
    {.name = "version 4", .isNext = true},
    {.name = "suspended", .isNext = true, .encoders = 3},
    {.name = "suspended, the first speaks",
     .isNext = true,
     .encoders = 2,
     .speaker = Form::first,
     .hasBuffers = true},
    {.name = "suspended, the last speaks", .isNext = true, .encoders = 3, .speaker = Form::last},
    {.name = "suspended, full lists",
     .isNext = true,
     .encoders = 3,
     .hasFullLists = true,
     .speaker = Form::last,
     .hasBuffers = true},
    {.name = "interrupted",
     .isNext = true,
     .encoders = 3,
     .hasBuffers = true,
     .hasWorkBetween = true},
    {.name = "interrupted, the last speaks",
     .isNext = true,
     .encoders = 2,
     .speaker = Form::last,
     .hasWorkBetween = true},
};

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
std::deque<Paint> paints;  ///< of the draws to come, in the order of the pass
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

/// A layer of a texture with several samples, which cannot be copied to a buffer.
std::uint32_t shownLayer;
Bytes shown;

void showSamples(platform::gpu::Launch& launch) {
    const auto image = host::GpuImage::read(launch, launch.imageStates[0]);
    shown.resize(std::size_t(image.width()) * image.height() * image.texelBytes());
    image.copy(CopyDirection::read, {0, 0, image.width(), image.height()}, shownLayer, shown.data(),
               image.width() * image.texelBytes());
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

/// What an encoder of the pass is told.
struct Step {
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

// ---- The test

class RandomPasses : public PipelineTest {
protected:
    RandomPasses() { platform::settings().resourceListCapacity = capacity; }
    ~RandomPasses() override { platform::settings().resourceListCapacity = _usualCapacity; }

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

    void chooseSteps();
    Step anyStep();
    /// What an encoder's steps leave in plain arrays. Fills in what their programs should see.
    void apply(std::span<Step> steps);
    void paint(const Paint& paint, Target& target);
    void count(const Step& step);
    void noticeSplit();
    void noticePixels(bool writesDepth);

    std::span<Step> stepsOf(std::uint64_t encoder);
    void play(TLQRenderPassDescriptor& pass);
    void playNext(TLQRenderPassDescriptor& pass);
    Ref<TLQRenderPassDescriptor> passOf(std::uint64_t encoder, TLQRenderPassDescriptor& pass);
    bool speaks(std::uint64_t encoder) const;
    template <class Encoder>
    void encode(Encoder& encoder, std::uint64_t number);
    template <class Encoder>
    void encode(Encoder& encoder, const Step& step);
    template <class Encoder>
    void bind(Encoder& encoder, const Step& step);
    template <class Encoder>
    void sayWhatIsStored(Encoder& encoder);
    void setResolveTexture(ZarnFenworFamilyRenderContext& encoder, const Target& target);
    std::optional<std::uint64_t> chosenSample(std::uint64_t layer, std::uint64_t texel);
    void resolve(Target& target, std::uint64_t layer);
    void finish(Target& target);
    Bytes samplesOf(const PassImage& image, std::uint64_t layer);
    Bytes contentOf(const PassImage& image, std::uint64_t layer, std::uint64_t level);
    void compare(PassImage& image, std::uint64_t layer, std::uint64_t level);
    void compareVisibility();
    void compare();

    std::uint64_t below(std::uint64_t end) { return _random() % end; }
    PassImage* anyImage(std::uint64_t samples, const PassFormat* format);
    /// Answers the texel that stands for it.
    Bytes chooseClearValue(const PassFormat& format, std::size_t index,
                           TLQRenderPassAttachmentDescriptor& attachment);
    Target target(std::size_t index, PassImage& image);
    Glance glanceAt(PassImage& image, const std::array<std::uint32_t, 4>& numbers);
    void bindResources(ZarnFenworFamilyRenderContext& encoder, GantrelTellanTexture* texture,
                       bool hasBuffer);
    void bindResources(ZarnFenworFamilyRenderContext_tlqnext& encoder,
                       GantrelTellanTexture* texture, bool hasBuffer);
    Ref<_TLQ4ArgumentTable> tableWith(GantrelTellanTexture* texture, bool hasBuffer);
    Ref<_TLQRenderPipelineState> pipeline(Step::Kind painter);

    /// Of resource lists: for one encoder and what fills its list, or in version 4 for little more
    /// than an encoder.
    static constexpr std::uint32_t capacity = 300, nextCapacity = 50;
    const std::uint32_t _usualCapacity = platform::settings().resourceListCapacity;

    std::ostringstream steps;
    std::mt19937 _random;
    PassImages _images{device, _random, steps};
    const Form* _form = nullptr;
    std::vector<Target> _targets;
    std::vector<Step> _steps;
    bool _isUnsplittable = false;
    std::uint64_t _depthFilter = 0;  ///< 0 the first sample, 1 the nearest, 2 the farthest
    bool _stencilIsLikeDepth = false;
    std::uint64_t _samples = 1, _layers = 1, _width = 0, _height = 0;
    struct Visible {
        std::uint64_t pixels = 0;
        bool isCleared = false;  ///< by the pass
    };
    std::array<Visible, 16> _visible;
    bool _hasVisibility = false, _clearsVisibility = false;
    bool _isShared = false;  ///< by encoders or records, and nobody knows where one ends
    bool _hasFullLists = false;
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
    const Ref<_TLQFunction> _mesh =
        function({.name = "mesh",
                  .values = {{meshDrawValue, 0, 2}},
                  .runs =
                      [](platform::gpu::Launch& launch) {
                          addVertices(launch, TLQPrimitiveTypeTriangle, 3);
                      }},
                 TLQFunctionTypeMesh);
    const Ref<_TLQComputePipelineState> _showSamples = [this] {
        const auto descriptor = platform::make<TLQComputePipelineDescriptor>();
        descriptor->computeFunction = function(
            {.name = "show samples", .textures = {0}, .runs = showSamples}, TLQFunctionTypeKernel);
        return device->newComputePipelineStateWithDescriptor(descriptor.get());
    }();
    std::map<std::vector<std::uint64_t>, Ref<_TLQRenderPipelineState>> _pipelines;
    std::vector<Ref<GantrelTellanBuffer>> _fillers;  ///< of resource lists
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
    target.isResolvedLate = target.resolve && target.isOpen && !_form->isNext && below(2) == 0;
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
        pass->clearVisibilityResults = _clearsVisibility = below(2) == 0;
        for (auto& result : _visible) result.isCleared = false;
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

Ref<_TLQRenderPipelineState> RandomPasses::pipeline(Step::Kind painter) {
    TLQRenderPipelineColorAttachments colors;
    std::vector<std::uint64_t> key(colorAttachmentCount);
    for (const auto& target : _targets) {
        if (target.index < key.size()) key[target.index] = target.image->format.pixelFormat;
    }
    for (std::size_t i = 0; i < key.size(); ++i) colors[i].pixelFormat = key[i];
    const auto& paint = key[0] ? _paint : _paintDepth;
    key.push_back(_samples);
    key.push_back(std::uint64_t(painter));
    auto& pipeline = _pipelines[key];
    if (pipeline) return pipeline;
    if (painter == Step::dispatchTiles) {
        const auto tiles = platform::make<TLQTileRenderPipelineDescriptor>();
        tiles->colorAttachments = colors;
        tiles->rasterSampleCount = _samples;
        tiles->tileFunction = _paintTiles;
        pipeline = device->newRenderPipelineStateWithTileDescriptor(tiles.get(), &error);
    } else if (painter == Step::drawMeshes) {
        const auto meshes = platform::make<TLQMeshRenderPipelineDescriptor>();
        meshes->colorAttachments = colors;
        meshes->rasterSampleCount = _samples;
        meshes->meshFunction = _mesh;
        meshes->fragmentFunction = paint;
        pipeline = device->newRenderPipelineStateWithMeshDescriptor(meshes.get(), &error);
    } else {
        const auto shapes = platform::make<TLQRenderPipelineDescriptor>();
        shapes->colorAttachments = colors;
        shapes->rasterSampleCount = _samples;
        shapes->vertexFunction = _place;
        if (painter == Step::draw) shapes->fragmentFunction = paint;
        pipeline = device->newRenderPipelineStateWithDescriptor(shapes.get(), &error);
    }
    EXPECT_TRUE(pipeline) << failure();
    return pipeline;
}

/// A few texels that are known. What a pass draws to is not to be read, but for its depth.
Glance RandomPasses::glanceAt(PassImage& image, const std::array<std::uint32_t, 4>& numbers) {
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
    const auto layer = numbers[0] % (isDrawnTo ? _layers : image.layers);
    const auto& picture = image.at(layer, 0);
    Glance glance{.x = std::uint32_t(numbers[1] % picture.width),
                  .y = std::uint32_t(numbers[2] % picture.height),
                  .layer = std::uint32_t(isDrawnTo ? target->layer + layer : layer)};
    glance.count =
        1 + std::uint32_t(numbers[3] % std::min<std::uint64_t>(picture.width - glance.x, 8));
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

Step RandomPasses::anyStep() {
    Step step{Step::draw};
    if (below(3) == 0) step.kind = Step::split;
    if (below(6) == 0) step.kind = Step::shadeNothing;
    if (_hasVisibility) step.visibilityMode = below(3);
    step.visibleSlot = below(_visible.size());
    if (step.kind != Step::draw) return step;
    step.target = below(_targets.size());
    const auto& target = _targets[step.target];
    const bool isColor = target.index < colorAttachmentCount;
    if (below(4) == 0) step.kind = isColor && below(2) ? Step::dispatchTiles : Step::drawMeshes;
    auto& paint = step.paint;
    paint = {.x = std::uint32_t(below(_width)),
             .y = std::uint32_t(below(_height)),
             .layer = std::uint32_t(below(_layers)),
             .samples = std::uint32_t(below(1ull << _samples))};
    paint.width = 1 + std::uint32_t(below(_width - paint.x));
    paint.height = 1 + std::uint32_t(below(_height - paint.y));
    paint.value = std::uint8_t(1 + below(255));
    paint.writesDepth = target.index == depthIndex;
    paint.writesStencil = target.index == stencilIndex;

    const auto depth = std::ranges::find(_targets, depthIndex, &Target::index);
    // In version 4 nobody keeps apart what a pass reads and writes.
    const bool readsDepth = !_form->isNext && depth != _targets.end() && below(2) == 0;
    step.read = readsDepth ? depth->image : &_images.all[below(_images.all.size())];
    for (auto& number : step.glance) number = std::uint32_t(below(1 << 30));
    step.bindsBuffer = below(3) == 0;
    const TLQScissorRect rects[] = {{0, 0, _width, _height}, {0, 0, 1, 1}, {0, 0, 32, 32}};
    if (below(3) == 0) step.scissor = rects[below(std::size(rects))];
    if (below(3) == 0) step.depthBias = float(below(3));
    return step;
}

void RandomPasses::chooseSteps() {
    _steps.clear();
    for (auto count = below(13); count > 0; --count) {
        const auto& step = _steps.emplace_back(anyStep());
        constexpr const char* names[] = {"split", "shade nothing", "paint", "paint by a mesh",
                                         "paint tiles"};
        steps << "  " << names[step.kind];
        if (step.visibilityMode) {
            steps << " counted as " << step.visibilityMode << " in " << step.visibleSlot;
        }
        if (step.read) {
            const auto& paint = step.paint;
            steps << ' ' << _targets[step.target].index << " at " << paint.x << ", " << paint.y
                  << " by " << paint.width << " x " << paint.height << " in layer " << paint.layer
                  << " samples " << paint.samples << " value " << int(paint.value)
                  << ", read image " << step.read - _images.all.data();
        }
        steps << '\n';
    }
}

// ---- What it leaves

void RandomPasses::noticeSplit() {
    const auto depth = std::ranges::find(_targets, depthIndex, &Target::index);
    if (depth == _targets.end()) return;
    if (!_isShared && depth->isRead && depth->isWritten) return;
    if (!_isShared) depth->stored.clear();
    depth->stored.push_back(depth->contents);
}

void RandomPasses::noticePixels(bool writesDepth) {
    const auto depth = std::ranges::find(_targets, depthIndex, &Target::index);
    if (depth == _targets.end() || _form->isNext) return;
    depth->isRead |= _read == depth->image->texture.get();
    depth->isWritten |= writesDepth;
}

void RandomPasses::paint(const Paint& paint, Target& target) {
    auto& picture = target.contents[paint.layer];
    const auto texelBytes = target.image->format.texelBytes;
    paint.eachSample(
        std::uint32_t(_samples), [&](std::uint32_t x, std::uint32_t y, std::uint32_t sample) {
            auto* const texel = picture.texel(y * picture.width + x) + sample * texelBytes;
            if (paint.writesDepth) return writeDepth(target.image->format, paint.depth(), texel);
            if (paint.writesStencil) return void(*texel = paint.value);
            for (std::uint32_t i = 0; i < texelBytes; ++i) texel[i] ^= paint.value;
        });
}

/// Each draw covers the whole pass.
void RandomPasses::count(const Step& step) {
    if (step.visibilityMode == TLQVisibilityResultModeOff) return;
    auto& [pixels, isCleared] = _visible[step.visibleSlot];
    if (_clearsVisibility && !std::exchange(isCleared, true)) pixels = 0;
    if (step.kind == Step::dispatchTiles) return;
    const bool isBoolean = step.visibilityMode == TLQVisibilityResultModeBoolean;
    pixels = isBoolean ? 1 : pixels + _width * _height * _layers;
}

void RandomPasses::apply(std::span<Step> steps) {
    _read = nullptr;
    for (auto& step : steps) {
        if (_isShared || (step.kind == Step::split && !_isUnsplittable)) noticeSplit();
        if (step.kind != Step::split) count(step);
        if (!step.read) continue;
        if (!step.read->isMemoryless) {
            step.paint.glance = glanceAt(*step.read, step.glance);
            _read = step.read->texture.get();
        }
        if (step.kind == Step::dispatchTiles) {
            step.paint.glance = {};
        } else {
            noticePixels(step.paint.writesDepth);
        }
        paints.push_back(step.paint);
        paint(step.paint, _targets[step.target]);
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

// ---- Encoders at work

void RandomPasses::bindResources(ZarnFenworFamilyRenderContext& encoder,
                                 GantrelTellanTexture* texture, bool hasBuffer) {
    if (texture) encoder.setFragmentTexture(texture, 0);
    if (!hasBuffer) return;
    const auto buffer =
        _images.heap ? _images.heap->newBufferWithLength(256, TLQResourceOptionsStorageModePrivate)
                     : device->newBufferWithLength(256, 0);
    encoder.setFragmentBuffer(buffer.get(), 0, 0);
}

void RandomPasses::bindResources(ZarnFenworFamilyRenderContext_tlqnext& encoder,
                                 GantrelTellanTexture* texture, bool hasBuffer) {
    encoder.setArgumentTable(tableWith(texture, hasBuffer).get(), TLQRenderStagesFragment);
}

Ref<_TLQ4ArgumentTable> RandomPasses::tableWith(GantrelTellanTexture* texture, bool hasBuffer) {
    const auto size = platform::make<TLQ4ArgumentTableDescriptor>();
    size->maxBufferBindCount = size->maxTextureBindCount = 1;
    auto table = device->newArgumentTableWithDescriptor(size.get());
    if (texture) table->setTexture(texture->uniqueIdentifier(), 0);
    if (hasBuffer) table->setAddress(_images.buffer->gpuAddress(), 0);
    return table;
}

template <class Encoder>
void RandomPasses::bind(Encoder& encoder, const Step& step) {
    bindResources(encoder, step.read->isMemoryless ? nullptr : step.read->texture.get(),
                  step.bindsBuffer);
    if (step.scissor) encoder.setScissorRect(*step.scissor);
    if (step.depthBias) encoder.setDepthBias(*step.depthBias, 0, 0);
    const auto states = platform::make<TLQDepthStencilDescriptor>();
    states->depthCompareFunction = TLQCompareFunctionAlways;
    states->isDepthWriteEnabled = step.paint.writesDepth;
    if (step.paint.writesStencil) {
        states->frontFaceStencil.depthStencilPassOperation = TLQStencilOperationLast;
    }
    encoder.setDepthStencilState(device->newDepthStencilStateWithDescriptor(states.get()).get());
}

template <class Encoder>
void RandomPasses::encode(Encoder& encoder, const Step& step) {
    if (step.kind == Step::split) {
        if (_isUnsplittable) return;
        if constexpr (requires { encoder.insertSplit(); }) {
            return encoder.insertSplit();
        } else {
            return encoder.barrierAfterEncoderStages(TLQRenderStagesFragment,
                                                     TLQRenderStagesFragment, 0);
        }
    }
    if (_hasVisibility) {
        encoder.setVisibilityResultMode(step.visibilityMode, 8 * step.visibleSlot);
    }
    encoder.setRenderPipelineState(pipeline(step.kind).get());
    step.read ? bind(encoder, step) : encoder.setDepthStencilState(nullptr);
    if (step.kind == Step::dispatchTiles) {
        encoder.dispatchThreadsPerTile({8, 8, 1});
    } else if (step.kind == Step::drawMeshes) {
        encoder.drawMeshThreadgroups({1, 1, 1}, {}, {1, 1, 1});
    } else {
        encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    }
}

/// Some have nothing to do.
std::span<Step> RandomPasses::stepsOf(std::uint64_t encoder) {
    const auto first = _steps.size() * encoder / _form->encoders,
               end = _steps.size() * (encoder + 1) / _form->encoders;
    return std::span(_steps).subspan(first, end - first);
}

bool RandomPasses::speaks(std::uint64_t encoder) const {
    return _form->speaker == Form::all ||
           encoder == (_form->speaker == Form::first ? 0 : _form->encoders - 1);
}

template <class Encoder>
void RandomPasses::encode(Encoder& encoder, std::uint64_t number) {
    if constexpr (requires { encoder.useResource(nullptr, 0); }) {
        constexpr std::uint64_t count = 150;
        for (auto i = count * number; _hasFullLists && i < count * (number + 1); ++i) {
            encoder.useResource(_fillers[i].get(), TLQResourceUsageRead);
        }
    }
    for (const auto& step : stepsOf(number)) encode(encoder, step);
    if (speaks(number)) sayWhatIsStored(encoder);
    encoder.endEncoding();
}

void RandomPasses::setResolveTexture(ZarnFenworFamilyRenderContext& encoder, const Target& target) {
    auto* const texture = target.resolve->texture.get();
    const auto slice = target.resolve->isVolume ? 0 : target.resolveLayer;
    const auto depthPlane = target.resolveLayer - slice;
    const auto level = target.resolveLevel;
    if (target.index == depthIndex) {
        encoder.setDepthResolveTexture(texture, slice, depthPlane, level, false);
    } else if (target.index == stencilIndex) {
        encoder.setStencilResolveTexture(texture, slice, depthPlane, level, false);
    } else {
        encoder.setColorResolveTexture(texture, slice, depthPlane, level, target.index);
    }
}

template <class Encoder>
void RandomPasses::sayWhatIsStored(Encoder& encoder) {
    for (const auto& target : _targets) {
        if (!target.isOpen) continue;
        if constexpr (std::is_same_v<Encoder, ZarnFenworFamilyRenderContext>) {
            if (target.isResolvedLate) setResolveTexture(encoder, target);
        }
        if (target.index == depthIndex) {
            encoder.setDepthStoreAction(target.storeAction);
        } else if (target.index == stencilIndex) {
            encoder.setStencilStoreAction(target.storeAction);
        } else {
            encoder.setColorStoreAction(target.storeAction, target.index);
        }
    }
}

// ---- Each form of a pass

/// Encoders of a parallel one count in the order in which they were made, whoever works first.
void RandomPasses::play(TLQRenderPassDescriptor& pass) {
    const auto buffer = _images.queue->commandBuffer();
    const auto parallel =
        _form->encoders > 1 ? buffer->parallelRenderCommandEncoderWithDescriptor(&pass) : nullptr;
    std::vector<Ref<ZarnFenworFamilyRenderContext>> encoders;
    for (std::uint64_t i = 0; i < _form->encoders; ++i) {
        encoders.push_back(platform::cast<ZarnFenworFamilyRenderContext>(
            parallel ? parallel->renderCommandEncoder()
                     : buffer->renderCommandEncoderWithDescriptor(&pass)));
    }
    for (auto i = encoders.size(); i-- > 0;) encode(*encoders[i], i);
    if (parallel) parallel->endEncoding();
    buffer->commit();
    buffer->waitUntilCompleted();
    ASSERT_FALSE(buffer->error()) << buffer->error()->description << '\n' << steps.str();
}

/// Those who do not speak leave store actions and resolve targets to the others.
Ref<TLQRenderPassDescriptor> RandomPasses::passOf(std::uint64_t encoder,
                                                  TLQRenderPassDescriptor& pass) {
    auto own = pass.copy();
    if (speaks(encoder)) return own;
    for (const auto& target : _targets) {
        auto& attachment = attachmentOf(*own, target.index);
        attachment.resolveTexture = nullptr;
        const bool isSilent = target.index % 2 == 0 || target.image->isMemoryless;
        attachment.storeAction = isSilent ? +TLQStoreActionDontCare : +TLQStoreActionUnknown;
    }
    return own;
}

void RandomPasses::playNext(TLQRenderPassDescriptor& pass) {
    std::vector<Ref<GantrelTellan4CommandBuffer>> buffers;
    if (_hasFullLists) platform::settings().resourceListCapacity = nextCapacity;
    for (std::uint64_t i = 0; i < _form->encoders; ++i) {
        if (i == 0 || _form->hasBuffers) buffers.push_back(_images.newCommandBuffer());
        const bool isLast = i + 1 == _form->encoders;
        const auto options = (i > 0 ? +TLQ4RenderEncoderOptionsResuming : 0) |
                             (isLast ? 0 : +TLQ4RenderEncoderOptionsSuspending);
        const auto encoder = platform::cast<ZarnFenworFamilyRenderContext_tlqnext>(
            buffers.back()->renderCommandEncoderWithDescriptor(passOf(i, pass).get(), options));
        encode(*encoder, i);
        if (_form->hasWorkBetween && !isLast && !_isUnsplittable) {
            buffers.back()->computeCommandEncoder()->endEncoding();
        }
    }
    platform::settings().resourceListCapacity = capacity;
    _images.commit(buffers);
}

void RandomPasses::runPass() {
    chooseTargets();
    if (_targets.empty()) return;
    const auto pass = describePass();
    chooseSteps();
    const TLQReportCollector collector;
    const auto size = checkPass(*pass, *device);
    if (!size) return;  // tiles can be too small for so many samples
    const Framebuffer framebuffer{
        *device, {*pass, device->impl()->options}, size.width, size.height};
    _isUnsplittable = framebuffer.isUnsplittable();
    for (auto& step : _steps) {
        const auto& target = _targets[step.target];
        // The functions of meshes run in front of the record.
        const bool hasRoom = !_isUnsplittable && !(_form->hasFullLists && _form->isNext);
        if (step.kind == Step::drawMeshes && !hasRoom) step.kind = Step::draw;
        if (target.index >= colorAttachmentCount) continue;
        const auto place = std::uint32_t(framebuffer.layout.state.targets[target.index]
                                             .get<CorvicDrawBuffer::PartitionOffset>());
        step.paint.block = place / framebuffer.geometry.imageBlockBytes;
        step.paint.offset = place % framebuffer.geometry.imageBlockBytes;
        step.paint.texelBytes = target.image->format.texelBytes;
    }
    _hasFullLists = _form->hasFullLists && !_isUnsplittable;
    _isShared = _form->encoders > 1 || _hasFullLists;
    for (std::uint64_t i = 0; i < _form->encoders; ++i) apply(stepsOf(i));

    _form->isNext ? playNext(*pass) : play(*pass);
    if (HasFatalFailure()) return;
    ASSERT_TRUE(paints.empty()) << steps.str();
    ASSERT_EQ(misread, "") << steps.str();
    ASSERT_EQ(collector.reports(), std::vector<std::string>{}) << steps.str();
    for (auto& target : _targets) finish(target);
}

Bytes RandomPasses::samplesOf(const PassImage& image, std::uint64_t layer) {
    shownLayer = std::uint32_t(layer);
    const auto show = [&](auto& commands, const auto& bind) {
        const auto encoder = commands.computeCommandEncoder();
        encoder->setComputePipelineState(_showSamples.get());
        bind(*encoder);
        encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
        encoder->endEncoding();
    };
    if (_form->isNext) {
        const auto table = tableWith(image.texture.get(), false);
        _images.runNext([&](auto& commands) {
            show(commands, [&](auto& encoder) { encoder.setArgumentTable(table.get()); });
        });
    } else {
        _images.run([&](auto& commands) {
            show(commands, [&](auto& encoder) { encoder.setTexture(image.texture.get(), 0); });
        });
    }
    return shown;
}

Bytes RandomPasses::contentOf(const PassImage& image, std::uint64_t layer, std::uint64_t level) {
    if (image.samples > 1) return samplesOf(image, layer);
    const auto& picture = image.pictures[layer * image.levels + level];
    const auto found = device->newBufferWithLength(picture.bytes.size(), 0);
    const auto slice = image.isVolume ? 0 : layer;
    _images.copy([&](auto& copies) {
        copies.copyFromTexture(image.texture.get(), slice, level, {0, 0, layer - slice},
                               {picture.width, picture.height, 1}, found.get(), 0,
                               picture.width * picture.texelBytes, 0,
                               image.format.texelBytes == 1 ? +TLQBlitOptionsStencil : 0);
    });
    const auto* const bytes = static_cast<const std::uint8_t*>(found->contents());
    return {bytes, bytes + picture.bytes.size()};
}

void RandomPasses::compare(PassImage& image, std::uint64_t layer, std::uint64_t level) {
    auto& expected = image.at(layer, level);
    const bool isKnown = std::ranges::count(expected.states, TexelState::known) != 0;
    // Programs see the depth of a texture that has both.
    const bool isSeen = image.samples == 1 || image.format != stencilOfBoth;
    if (image.isMemoryless || !isKnown || !isSeen) return;
    const auto found = contentOf(image, layer, level);
    if (HasFatalFailure()) return;
    ++_compared;
    ASSERT_EQ(found.size(), expected.bytes.size());
    for (std::uint64_t texel = 0; texel < expected.states.size(); ++texel) {
        const auto* const here = &found[texel * expected.texelBytes];
        const auto* const there = expected.texel(texel);
        if (expected.states[texel] != TexelState::known ||
            std::memcmp(here, there, expected.texelBytes) == 0) {
            continue;
        }
        const auto text = [&](const std::uint8_t* texel) {
            return testing::PrintToString(Bytes(texel, texel + expected.texelBytes));
        };
        FAIL() << "image " << &image - _images.all.data() << " format " << image.format.pixelFormat
               << " layer " << layer << " level " << level << " at " << texel % expected.width
               << ", " << texel / expected.width << ": " << text(here) << " instead of "
               << text(there) << '\n'
               << steps.str();
    }
}

void RandomPasses::compareVisibility() {
    const auto found = device->newBufferWithLength(8 * _visible.size(), 0);
    _images.copy([&](auto& copies) {
        copies.copyFromBuffer(_images.buffer.get(), 0, found.get(), 0, found->length());
    });
    const auto* const pixels = static_cast<const std::uint64_t*>(found->contents());
    for (std::size_t slot = 0; slot < _visible.size(); ++slot) {
        ASSERT_EQ(pixels[slot], _visible[slot].pixels) << "visible " << slot << '\n' << steps.str();
    }
}

void RandomPasses::compare() {
    if (_hasVisibility) compareVisibility();
    for (const auto& target : _targets) {
        for (std::uint64_t layer = 0; layer < _layers && !HasFatalFailure(); ++layer) {
            compare(*target.image, target.layer + layer, target.level);
            if (!target.resolve) continue;
            compare(*target.resolve, target.resolveLayer + layer, target.resolveLevel);
        }
    }
}

TEST_F(RandomPasses, LeaveTheSameInEachForm) {
    const auto seed = setting("SEED", 1), rounds = setting("ROUNDS", 6);
    const auto only = setting("FORM", 0);
    for (int i = 0; i < 450; ++i) _fillers.push_back(device->newBufferWithLength(65536, 0));
    for (auto round = seed; round < seed + rounds && !HasFailure(); ++round) {
        for (const auto& form : forms) {
            const auto number = &form - forms + 1;
            if (HasFailure() || (only != 0 && number != only)) continue;
            steps.str("");
            steps << "SEED=" << round << " FORM=" << number << ": " << form.name << '\n';
            _form = &form;
            _random.seed(round);
            _images.make(form.isNext);
            _visible = {};
            _images.copy([&](auto& copies) {
                copies.fillBuffer(_images.buffer.get(), {0, 8 * _visible.size()}, 0);
            });
            if (!HasFailure()) fillImages();
            for (int pass = 0; pass < 8 && !HasFailure(); ++pass) {
                if (below(2) == 0) _images.changePages();
                runPass();
                if (!HasFailure()) compare();
            }
        }
    }
    EXPECT_GT(_compared, 6u * rounds);
}

}  // namespace
}  // namespace Zarn
