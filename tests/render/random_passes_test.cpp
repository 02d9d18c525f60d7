/// Render passes that nobody has thought of: any attachments, formats, samples and layers, any load
/// and store actions, with draws, splits or nothing in between. What is in the textures afterwards
/// is compared with the same steps on plain arrays. `SEED` and `ROUNDS` in the environment ask for
/// others.
#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <cstdlib>
#include <deque>
#include <map>
#include <optional>
#include <random>
#include <sstream>

#include "driver/common/bits.h"
#include "driver/render/rasterization_rate_map.h"
#include "driver/render/render_encoder.h"
#include "platform/gantrel/blit_encoder.h"
#include "platform/gpu/pass_tiles.h"
#include "platform/gpu/read.h"
#include "platform/gpu/stand_in.h"
#include "platform/tellan/pack_color.h"
#include "tests/compiler/pipeline_test.h"
#include "tests/support/setting.h"

namespace Zarn {
namespace {

using Bytes = std::vector<std::uint8_t>;

// ---- Textures, and what should be in them

enum class Numbers { normalized, floats, integers, mixed };
struct Format {
    std::uint64_t pixelFormat;
    std::uint32_t texelBytes;
    Numbers numbers;  ///< of which averages are known, unless they are mixed
};
constexpr Format colorFormats[] = {
    {10, 1, Numbers::normalized}, {13, 1, Numbers::integers},   {25, 2, Numbers::mixed},
    {30, 2, Numbers::normalized}, {40, 2, Numbers::mixed},      {53, 4, Numbers::integers},
    {55, 4, Numbers::floats},     {70, 4, Numbers::normalized}, {80, 4, Numbers::normalized},
    {90, 4, Numbers::mixed},      {104, 8, Numbers::integers},  {105, 8, Numbers::floats},
    {115, 8, Numbers::mixed},     {123, 16, Numbers::integers}, {125, 16, Numbers::floats}};
constexpr Format depth16{TLQPixelFormatDepth16, 2, Numbers::mixed},
    depth32{TLQPixelFormatDepth32, 4, Numbers::mixed},
    stencil8{TLQPixelFormatStencil8, 1, Numbers::integers},
    both{TLQPixelFormatDepth32Stencil8, 4, Numbers::mixed},  ///< depth; its stencil follows
    stencilOfBoth{TLQPixelFormatDepth32Stencil8, 1, Numbers::integers};

/// A layer of a level: all samples of a texel side by side. Empty: nobody knows.
struct Picture {
    std::uint64_t width, height;
    Bytes bytes;
};

struct Image {
    Format format;
    std::uint64_t samples, width, height, levels, layers;
    Ref<GantrelTellanTexture> texture;
    std::vector<Picture> pictures;  ///< by layer, then by level
    bool isVolume = false;          ///< its layers are depth planes
    bool isMemoryless = false, isSparse = false;

    Picture& at(std::uint64_t layer, std::uint64_t level) {
        return pictures[layer * levels + level];
    }
};

// ---- Draws

/// Turns bits in a rectangle of one attachment, in some of the samples.
struct Paint {
    std::uint32_t x = 0, y = 0, width = 0, height = 0, layer = 0, samples = 0;
    std::uint32_t block = 0, offset = 0, texelBytes = 0;  ///< where the tile has its colours
    std::uint8_t value = 0;
    bool writesDepth = false, writesStencil = false;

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

void runPaint(platform::gpu::Launch& launch) {
    const auto paint = paints.front();
    paints.pop_front();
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

void writeDepth(const Format& format, double depth, std::uint8_t* texel) {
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
        Image* image;
        std::uint64_t level = 0, layer = 0;
        Image* resolve = nullptr;
        std::uint64_t resolveLevel = 0, resolveLayer = 0;
        std::uint64_t storeAction = TLQStoreActionStore;
        bool isOpen = false, isResolvedLate = false;  ///< store action and target are said later
        std::vector<Picture> contents = {};           ///< of each layer, as the tiles have it
    };

    void makeHeaps();
    void makeImages();
    void mapPages(const Image& image);
    void fillImages();
    void runPass();
    void chooseTargets();
    Ref<_TLQRasterizationRateMap> rateMap();
    void encode(ZarnFenworFamilyRenderContext& encoder);
    std::optional<std::uint64_t> chosenSample(std::uint64_t layer, std::uint64_t texel);
    void finish(Target& target);
    void compare();

    std::uint64_t below(std::uint64_t end) { return _random() % end; }
    Image* anyImage(std::uint64_t samples, const Format* format);
    /// Answers the texel that stands for it.
    Bytes chooseClearValue(const Format& format, std::size_t index,
                           TLQRenderPassAttachmentDescriptor& attachment);
    Target target(std::size_t index, Image& image);
    void bind(ZarnFenworFamilyRenderContext& encoder);
    /// `onTiles`: a tile function does the same.
    Ref<_TLQRenderPipelineState> pipeline(bool onTiles);

    std::ostringstream steps;
    std::mt19937 _random;
    Ref<_TLQHeap> _heap;         ///< has everything; none: everything has memory of its own
    Ref<_TLQHeap> _pages;        ///< of sparse images
    std::vector<Image> _images;  ///< does not grow while a pass is open
    std::vector<Target> _targets;
    std::uint64_t _depthFilter = 0;  ///< 0 the first sample, 1 the nearest, 2 the farthest
    bool _stencilIsLikeDepth = false;
    std::uint64_t _samples = 1, _layers = 1, _width = 0, _height = 0;
    bool _hasVisibility = false;
    std::size_t _compared = 0;  ///< pictures
    const Ref<GantrelTellanCommandQueue> _queue = device->newCommandQueue();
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

void RandomPasses::makeHeaps() {
    TLQHeapDescriptor descriptor;
    descriptor.size = 256 << 20;
    descriptor.resourceOptions = TLQResourceOptionsStorageModePrivate;
    descriptor.type = TLQHeapTypeSparse;
    descriptor.sparsePageSize = TLQSparsePageSize16;
    _pages = device->newHeapWithDescriptor(&descriptor);
    ASSERT_TRUE(_pages);

    _heap = nullptr;
    if (below(2) == 0) return;
    descriptor.type = TLQHeapTypeAutomatic;
    descriptor.sparsePageSize = TLQSparsePageSizeNone;
    _heap = device->newHeapWithDescriptor(&descriptor);
    ASSERT_TRUE(_heap);
    steps << "all in one heap\n";
}

/// All that a sparse image has.
void RandomPasses::mapPages(const Image& image) {
    auto& texture = *image.texture;
    const auto page = device->sparseTileSizeWithTextureType(
        texture.textureType(), image.format.pixelFormat, 1, TLQSparsePageSize16);
    const auto tail = texture.firstMipmapInTail();
    const auto buffer = _queue->commandBuffer();
    const auto encoder = buffer->resourceStateCommandEncoder();
    for (std::uint64_t layer = 0; layer < image.layers; ++layer) {
        for (std::uint64_t level = 0; level <= std::min(tail, image.levels - 1); ++level) {
            const auto& picture = image.pictures[layer * image.levels + level];
            const TLQSize pages =
                level == tail ? TLQSize{texture.tailSizeInBytes() / platform::pageSize, 1, 1}
                              : TLQSize{divideUp(picture.width, page.width),
                                        divideUp(picture.height, page.height), 1};
            encoder->updateTextureMapping(&texture, TLQSparseMappingModeMap, {{}, pages}, level,
                                          layer);
        }
    }
    encoder->endEncoding();
    buffer->commit();
    buffer->waitUntilCompleted();
    ASSERT_FALSE(buffer->error()) << buffer->error()->description;
}

void RandomPasses::makeImages() {
    _images.clear();
    makeHeaps();
    // Only what a pass covers whole is known afterwards, so many images have the same size.
    const auto width = 1 + below(150), height = 1 + below(100);
    const auto add = [&](const Format& format, std::uint64_t samples) {
        const bool isColor = format.pixelFormat < depth16.pixelFormat;
        const bool isMemoryless = below(6) == 0;
        const bool isArray = !isMemoryless && below(3) == 0,
                   isPrivate = samples > 1 || !isColor || _heap || below(2) == 0;
        const bool isVolume = samples == 1 && isColor && !isMemoryless && below(5) == 0;
        const bool isSparse =
            samples == 1 && isColor && !isMemoryless && !isVolume && below(5) == 0;
        auto& image = _images.emplace_back(Image{format,
                                                 samples,
                                                 below(4) ? width : 1 + below(150),
                                                 below(4) ? height : 1 + below(100),
                                                 1,
                                                 isArray ? 1 + below(3) : 1,
                                                 {},
                                                 {}});
        const std::uint64_t longest = std::bit_width(std::max(image.width, image.height));
        if (samples == 1 && !isVolume && !isMemoryless) {
            image.levels = 1 + below(std::min<std::uint64_t>(longest, 3));
        }
        image.isVolume = isVolume;
        image.isMemoryless = isMemoryless;
        image.isSparse = isSparse;
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->textureType =
            samples > 1 ? (isArray ? TLQTextureType2DMultisampleArray : TLQTextureType2DMultisample)
                        : (isArray ? TLQTextureType2DArray : TLQTextureType2D);
        descriptor->pixelFormat = format.pixelFormat;
        descriptor->width = image.width;
        descriptor->height = image.height;
        descriptor->mipmapLevelCount = image.levels;
        descriptor->arrayLength = image.layers;
        descriptor->sampleCount = samples;
        descriptor->usage = TLQTextureUsageRenderTarget | TLQTextureUsageShaderRead;
        if (below(4) == 0) descriptor->compressionMode = TLQTextureCompressionModeNever;
        if (isPrivate) descriptor->resourceOptions = TLQResourceOptionsStorageModePrivate;
        if (isMemoryless) descriptor->resourceOptions = TLQResourceOptionsStorageModeMemoryless;
        if (isVolume) {
            descriptor->textureType = TLQTextureType3D;
            descriptor->depth = image.layers;
            descriptor->arrayLength = 1;
        }
        if (isSparse) {
            descriptor->compressionMode = TLQTextureCompressionModeNever;
            descriptor->resourceOptions = TLQResourceOptionsStorageModePrivate;
        }
        auto* const heap = isSparse ? _pages.get() : isMemoryless ? nullptr : _heap.get();
        image.texture = heap ? heap->newTextureWithDescriptor(descriptor.get())
                             : device->newTextureWithDescriptor(descriptor.get());
        ASSERT_TRUE(image.texture)
            << format.pixelFormat << " with " << samples << " samples, " << image.width << " x "
            << image.height << ", " << image.levels << " levels, " << image.layers
            << " layers, private " << isPrivate << " mode " << descriptor->compressionMode;
        for (std::uint64_t layer = 0; layer < image.layers; ++layer) {
            for (std::uint64_t level = 0; level < image.levels; ++level) {
                image.pictures.push_back({std::max<std::uint64_t>(image.width >> level, 1),
                                          std::max<std::uint64_t>(image.height >> level, 1),
                                          {}});
            }
        }
        if (isSparse) mapPages(image);
    };
    for (const std::uint64_t samples : {1, 1, 2, 4}) {
        for (const auto& format : colorFormats) {
            if (samples == 1 || below(2) == 0) add(format, samples);
        }
        for (const auto& format : {depth16, depth32, stencil8, both}) add(format, samples);
        _images.push_back(_images.back());
        _images.back().format = stencilOfBoth;
    }
}

/// `format`: null: any colours.
Image* RandomPasses::anyImage(std::uint64_t samples, const Format* format) {
    std::vector<Image*> fitting;
    for (auto& image : _images) {
        const bool isColor = image.format.pixelFormat < depth16.pixelFormat;
        const bool isWanted = format ? image.format.pixelFormat == format->pixelFormat &&
                                           image.format.texelBytes == format->texelBytes
                                     : isColor;
        const bool isUsed = std::ranges::any_of(_targets, [&](const Target& other) {
            return other.image == &image || other.resolve == &image;
        });
        if (isWanted && image.samples == samples && !isUsed) fitting.push_back(&image);
    }
    return fitting.empty() ? nullptr : fitting[below(fitting.size())];
}

RandomPasses::Target RandomPasses::target(std::size_t index, Image& image) {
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
    const bool resolves = target.storeAction == TLQStoreActionResolve ||
                          target.storeAction == TLQStoreActionStoreAndResolve;
    if (!resolves) return target;
    const auto& picture = image.at(target.layer, target.level);
    _targets.push_back(target);
    auto* const resolve =
        _samples > 1 && (index >= colorAttachmentCount || image.format.numbers != Numbers::mixed)
            ? anyImage(1, &image.format)
            : nullptr;
    _targets.pop_back();
    const bool isLargeEnough =
        resolve && resolve->width >= picture.width && resolve->height >= picture.height;
    const bool hasOneSize =
        resolve && resolve->width == picture.width && resolve->height == picture.height;
    if (resolve && !resolve->isMemoryless &&
        (index < colorAttachmentCount ? isLargeEnough : hasOneSize)) {
        target.resolve = resolve;
        target.resolveLayer = below(resolve->layers);
    } else {
        target.storeAction = image.isMemoryless ? TLQStoreActionDontCare : TLQStoreActionStore;
    }
    return target;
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
    const Format* const depths[] = {nullptr, nullptr, &depth16, &depth32, &both};
    if (const auto* const format = depths[below(std::size(depths))]) {
        auto* const depth = anyImage(_samples, format);
        _targets.push_back(target(depthIndex, *depth));
        // The GPU knows one size for both.
        if (format == &both && below(4) != 0) {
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

Ref<_TLQRenderPipelineState> RandomPasses::pipeline(bool onTiles) {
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
    key.push_back(onTiles);
    auto& pipeline = _pipelines[key];
    if (pipeline) return pipeline;
    if (onTiles) {
        tiles->rasterSampleCount = _samples;
        tiles->tileFunction = _paintTiles;
        pipeline = device->newRenderPipelineStateWithTileDescriptor(tiles.get(), &error);
        EXPECT_TRUE(pipeline) << failure();
        return pipeline;
    }
    descriptor->rasterSampleCount = _samples;
    descriptor->vertexFunction = _place;
    descriptor->fragmentFunction = key[0] ? _paint : _paintDepth;
    pipeline = device->newRenderPipelineStateWithDescriptor(descriptor.get(), &error);
    EXPECT_TRUE(pipeline) << failure();
    return pipeline;
}

/// What the next draws read, and state that does not change what they paint.
void RandomPasses::bind(ZarnFenworFamilyRenderContext& encoder) {
    const auto depth = std::ranges::find(_targets, depthIndex, &Target::index);
    const auto& image =
        depth != _targets.end() && below(2) == 0 ? *depth->image : _images[below(_images.size())];
    if (!image.isMemoryless) {
        steps << "  read image " << &image - _images.data() << '\n';
        encoder.setFragmentTexture(image.texture.get(), 0);
    }
    if (below(3) == 0) {
        const auto buffer =
            _heap ? _heap->newBufferWithLength(256, TLQResourceOptionsStorageModePrivate)
                  : device->newBufferWithLength(256, 0);
        encoder.setFragmentBuffer(buffer.get(), 0, 0);
    }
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
}

void RandomPasses::encode(ZarnFenworFamilyRenderContext& encoder) {
    const auto& framebuffer = encoder.impl().framebuffer;
    for (auto count = below(5); count > 0; --count) {
        if (below(3) == 0) {
            if (framebuffer.isUnsplittable()) continue;
            steps << "  split\n";
            encoder.insertSplit();
            continue;
        }
        const auto& target = _targets[below(_targets.size())];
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
            const auto place = std::uint32_t(framebuffer.layout.state.targets[target.index]
                                                 .get<CorvicDrawBuffer::PartitionOffset>());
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
        bind(encoder);
        encoder.setRenderPipelineState(pipeline(onTiles).get());
        encoder.setDepthStencilState(state.get());
        if (onTiles) {
            encoder.dispatchThreadsPerTile({8, 8, 1});
        } else {
            encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        }
        paints.push_back(paint);

        auto& picture = _targets[std::size_t(&target - _targets.data())].contents[paint.layer];
        if (picture.bytes.empty()) continue;
        const auto texelBytes = target.image->format.texelBytes;
        paint.eachSample(
            std::uint32_t(_samples), [&](std::uint32_t x, std::uint32_t y, std::uint32_t sample) {
                auto* const texel =
                    &picture.bytes[((y * picture.width + x) * _samples + sample) * texelBytes];
                if (paint.writesDepth)
                    return writeDepth(target.image->format, paint.depth(), texel);
                if (paint.writesStencil) return void(*texel = paint.value);
                for (std::uint32_t i = 0; i < texelBytes; ++i) texel[i] ^= paint.value;
            });
    }
}

/// What the samples of a texel become together.
void average(const Format& format, const std::uint8_t* samples, std::uint64_t count,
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
    const auto& bytes = depth->contents[layer].bytes;
    if (bytes.empty()) return std::nullopt;
    const auto depthOf = [&](std::uint64_t sample) {
        const auto* const place = &bytes[(texel * _samples + sample) * format.texelBytes];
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

void RandomPasses::finish(Target& target) {
    const auto texelBytes = target.image->format.texelBytes;
    const bool stores = target.storeAction == TLQStoreActionStore ||
                        target.storeAction == TLQStoreActionStoreAndResolve;
    const auto put = [&](Picture& into, const Picture& from, bool isKnown, std::uint64_t bytes) {
        const bool isWhole = into.width == from.width && into.height == from.height;
        if (!isKnown || from.bytes.empty() || (into.bytes.empty() && !isWhole)) {
            return into.bytes.clear();
        }
        into.bytes.resize(into.width * into.height * bytes);
        for (std::uint64_t y = 0; y < from.height; ++y) {
            std::copy_n(&from.bytes[y * from.width * bytes], from.width * bytes,
                        &into.bytes[y * into.width * bytes]);
        }
    };
    for (std::uint64_t layer = 0; layer < _layers; ++layer) {
        const auto& picture = target.contents[layer];
        put(target.image->at(target.layer + layer, target.level), picture, stores,
            texelBytes * _samples);
        if (!target.resolve) continue;
        Picture resolved{_width, _height, Bytes(picture.bytes.size() / _samples)};
        const bool isChosen =
            target.index == depthIndex || (target.index == stencilIndex && _stencilIsLikeDepth);
        for (std::uint64_t texel = 0; texel < resolved.bytes.size() / texelBytes; ++texel) {
            if (isChosen) {
                const auto sample = chosenSample(layer, texel);
                if (!sample) {
                    resolved.bytes.clear();
                    break;
                }
                std::memcpy(&resolved.bytes[texel * texelBytes],
                            &picture.bytes[(texel * _samples + *sample) * texelBytes], texelBytes);
                continue;
            }
            average(target.image->format, &picture.bytes[texel * texelBytes * _samples], _samples,
                    &resolved.bytes[texel * texelBytes]);
        }
        put(target.resolve->at(target.resolveLayer + layer, target.resolveLevel), resolved, true,
            texelBytes);
    }
}

/// Whole numbers for integers, and nothing that formats would round apart.
Bytes RandomPasses::chooseClearValue(const Format& format, std::size_t index,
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

/// Nobody knows what is in new textures, and little can be compared with that.
void RandomPasses::fillImages() {
    const auto buffer = _queue->commandBuffer();
    for (auto& image : _images) {
        if (image.isMemoryless) continue;
        const auto texelBytes = image.format.texelBytes;
        const auto index = image.format.pixelFormat < depth16.pixelFormat ? 0
                           : image.format.numbers == Numbers::integers    ? stencilIndex
                                                                          : depthIndex;
        for (std::uint64_t i = 0; i < image.pictures.size(); ++i) {
            const auto pass = platform::make<TLQRenderPassDescriptor>();
            auto& attachment = index == depthIndex     ? pass->depthAttachment
                               : index == stencilIndex ? pass->stencilAttachment
                                                       : pass->colorAttachments[index];
            attachment.texture = image.texture;
            attachment.level = i % image.levels;
            (image.isVolume ? attachment.depthPlane : attachment.slice) = i / image.levels;
            attachment.loadAction = TLQLoadActionClear;
            attachment.storeAction = TLQStoreActionStore;
            const auto texel = chooseClearValue(image.format, index, attachment);
            buffer->renderCommandEncoderWithDescriptor(pass.get())->endEncoding();
            auto& [width, height, bytes] = image.pictures[i];
            bytes.resize(width * height * image.samples * texelBytes);
            for (std::size_t k = 0; k < bytes.size(); ++k) bytes[k] = texel[k % texelBytes];
        }
    }
    buffer->commit();
    buffer->waitUntilCompleted();
    ASSERT_FALSE(buffer->error()) << buffer->error()->description;
}

void RandomPasses::runPass() {
    chooseTargets();
    if (_targets.empty()) return;
    const auto pass = platform::make<TLQRenderPassDescriptor>();
    pass->renderTargetArrayLength = _layers;
    pass->noActionInference = below(4) == 0;
    _hasVisibility = below(3) == 0;
    if (_hasVisibility) {
        pass->visibilityResultBuffer =
            _heap ? _heap->newBufferWithLength(128, TLQResourceOptionsStorageModePrivate)
                  : device->newBufferWithLength(128, 0);
        pass->clearVisibilityResults = below(2) == 0;
    }
    if (below(4) == 0) pass->rasterizationRateMap = rateMap();
    pass->depthAttachment.resolveFilter = _depthFilter = below(3);
    pass->stencilAttachment.resolveFilter = _stencilIsLikeDepth = below(2) == 0;
    steps << "pass of " << _width << " x " << _height << ", " << _samples << " samples, " << _layers
          << " layers, filter " << _depthFilter << (_stencilIsLikeDepth ? " for both" : "") << '\n';
    for (auto& target : _targets) {
        auto& attachment = target.index == depthIndex     ? pass->depthAttachment
                           : target.index == stencilIndex ? pass->stencilAttachment
                                                          : pass->colorAttachments[target.index];
        attachment.texture = target.image->texture;
        attachment.level = target.level;
        (target.image->isVolume ? attachment.depthPlane : attachment.slice) = target.layer;
        attachment.storeAction = target.isOpen ? +TLQStoreActionUnknown : target.storeAction;
        target.isResolvedLate = target.resolve && target.isOpen && below(2) == 0;
        if (target.resolve && !target.isResolvedLate) {
            attachment.resolveTexture = target.resolve->texture;
            (target.resolve->isVolume ? attachment.resolveDepthPlane : attachment.resolveSlice) =
                target.resolveLayer;
        }
        const std::uint64_t loads[] = {TLQLoadActionClear, TLQLoadActionClear, TLQLoadActionLoad,
                                       TLQLoadActionLoad, TLQLoadActionDontCare};
        attachment.loadAction = loads[below(std::size(loads))];
        if (target.image->isMemoryless && attachment.loadAction == TLQLoadActionLoad) {
            attachment.loadAction = TLQLoadActionClear;
        }
        const auto texel = chooseClearValue(target.image->format, target.index, attachment);
        steps << " " << target.index << ": image " << target.image - _images.data() << ", format "
              << target.image->format.pixelFormat << " of " << target.image->width << " x "
              << target.image->height << " level " << target.level << " layer " << target.layer
              << ", load " << attachment.loadAction << ", store " << target.storeAction
              << (target.isOpen ? " later" : "") << (target.image->isSparse ? ", sparse" : "");
        if (target.resolve) {
            steps << ", resolved to " << target.resolve->width << " x " << target.resolve->height
                  << " layer " << target.resolveLayer;
        }
        steps << '\n';

        const auto texelBytes = target.image->format.texelBytes;
        for (std::uint64_t layer = 0; layer < _layers; ++layer) {
            auto& picture = target.contents.emplace_back(Picture{_width, _height, {}});
            const auto& before = target.image->at(target.layer + layer, target.level);
            if (attachment.loadAction == TLQLoadActionDontCare) continue;
            const bool clears = attachment.loadAction == TLQLoadActionClear;
            if (!clears && before.bytes.empty()) continue;
            picture.bytes.resize(_width * _height * _samples * texelBytes);
            for (std::uint64_t y = 0; y < _height; ++y) {
                const auto row = _width * _samples * texelBytes;
                for (std::uint64_t i = 0; i < row; ++i) {
                    picture.bytes[y * row + i] =
                        clears ? texel[i % texelBytes]
                               : before.bytes[y * before.width * _samples * texelBytes + i];
                }
            }
        }
    }
    const TLQReportCollector collector;
    const auto buffer = _queue->commandBuffer();
    // Several encoders may share the pass. They count in the order in which they were made.
    const auto parallel =
        below(4) == 0 ? buffer->parallelRenderCommandEncoderWithDescriptor(pass.get()) : nullptr;
    std::vector<Ref<ZarnFenworFamilyRenderContext>> encoders;
    for (auto count = parallel ? 1 + below(3) : 1; count > 0; --count) {
        encoders.push_back(platform::cast<ZarnFenworFamilyRenderContext>(
            parallel ? parallel->renderCommandEncoder()
                     : buffer->renderCommandEncoderWithDescriptor(pass.get())));
        if (!encoders.back()) return;  // the tiles are too small for so many samples
        if (parallel) steps << "  encoder " << encoders.size() << '\n';
        encode(*encoders.back());
    }
    for (const auto& target : _targets) {
        if (!target.isOpen) continue;
        const auto& encoder = encoders[below(encoders.size())];
        if (target.isResolvedLate) {
            auto* const texture = target.resolve->texture.get();
            const auto slice = target.resolve->isVolume ? 0 : target.resolveLayer;
            const auto depthPlane = target.resolveLayer - slice;
            if (target.index == depthIndex) {
                encoder->setDepthResolveTexture(texture, slice, depthPlane, 0, false);
            } else if (target.index == stencilIndex) {
                encoder->setStencilResolveTexture(texture, slice, depthPlane, 0, false);
            } else {
                encoder->setColorResolveTexture(texture, slice, depthPlane, 0, target.index);
            }
        }
        if (target.index == depthIndex) {
            encoder->setDepthStoreAction(target.storeAction);
        } else if (target.index == stencilIndex) {
            encoder->setStencilStoreAction(target.storeAction);
        } else {
            encoder->setColorStoreAction(target.storeAction, target.index);
        }
    }
    for (const auto& encoder : encoders) encoder->endEncoding();
    if (parallel) parallel->endEncoding();
    buffer->commit();
    buffer->waitUntilCompleted();
    ASSERT_FALSE(buffer->error()) << buffer->error()->description << '\n' << steps.str();
    ASSERT_TRUE(paints.empty()) << steps.str();
    for (auto& target : _targets) finish(target);
}

void RandomPasses::compare() {
    const auto buffer = _queue->commandBuffer();
    const auto copies = buffer->blitCommandEncoder();
    struct Copy {
        const Image* image;
        std::uint64_t layer, level;
        const Picture* expected;
        Ref<GantrelTellanBuffer> found;
    };
    std::vector<Copy> all;
    const auto copy = [&](Image& image, std::uint64_t layer, std::uint64_t level) {
        const auto& picture = image.at(layer, level);
        if (image.samples > 1 || picture.bytes.empty()) return;
        const auto row = picture.width * image.format.texelBytes;
        auto found = device->newBufferWithLength(picture.bytes.size(), 0);
        const auto slice = image.isVolume ? 0 : layer;
        copies->copyFromTexture(image.texture.get(), slice, level, {0, 0, layer - slice},
                                {picture.width, picture.height, 1}, found.get(), 0, row, 0,
                                image.format.texelBytes == 1 ? +TLQBlitOptionsStencil : 0);
        all.push_back({&image, layer, level, &picture, std::move(found)});
    };
    for (const auto& target : _targets) {
        for (std::uint64_t layer = 0; layer < _layers; ++layer) {
            copy(*target.image, target.layer + layer, target.level);
            if (target.resolve) copy(*target.resolve, target.resolveLayer + layer, 0);
        }
    }
    copies->endEncoding();
    buffer->commit();
    buffer->waitUntilCompleted();
    ASSERT_FALSE(buffer->error()) << buffer->error()->description << '\n' << steps.str();
    _compared += all.size();
    for (const auto& [image, layer, level, expected, found] : all) {
        const auto* const bytes = static_cast<const std::uint8_t*>(found->contents());
        const auto difference =
            std::ranges::mismatch(expected->bytes, std::span(bytes, expected->bytes.size()));
        if (difference.in1 == expected->bytes.end()) continue;
        const auto texel =
            std::uint64_t(difference.in1 - expected->bytes.begin()) / image->format.texelBytes;
        FAIL() << "format " << image->format.pixelFormat << " layer " << layer << " level " << level
               << " at " << texel % expected->width << ", " << texel / expected->width << ": "
               << int(*difference.in2) << " instead of " << int(*difference.in1) << '\n'
               << steps.str();
    }
}

TEST_F(RandomPasses, KeepWhatPlainArraysKeep) {
    const auto seed = setting("SEED", 1), rounds = setting("ROUNDS", 60);
    for (std::uint32_t round = 0; round < rounds && !HasFailure(); ++round) {
        steps.str("");
        steps << "seed " << seed + round << '\n';
        _random.seed(seed + round);
        makeImages();
        if (!HasFailure()) fillImages();
        for (int pass = 0; pass < 8 && !HasFailure(); ++pass) {
            runPass();
            if (!HasFailure()) compare();
        }
    }
    EXPECT_GT(_compared, 6u * rounds);
}

}  // namespace
}  // namespace Zarn
