#include "tests/render/random_pass.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "driver/render/framebuffer.h"
#include "driver/render/rasterization_rate_map.h"
#include "platform/gpu/read.h"
#include "platform/tellan/pack_color.h"

namespace Zarn {
namespace {

void writeDepth(const PassFormat& format, double depth, std::uint8_t* texel) {
    const auto value = float(depth);
    const auto steps = std::uint16_t(std::lround(value * 65535));
    format.texelBytes == 2 ? std::memcpy(texel, &steps, 2) : std::memcpy(texel, &value, 4);
}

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
            double sum = 0;
            for (std::uint64_t k = 0; k < count; ++k) {
                float value;
                std::memcpy(&value, &samples[k * bytes + i], sizeof value);
                sum += value;
            }
            const auto mean = float(sum / double(count));
            std::memcpy(texel + i, &mean, sizeof mean);
        }
    } else {
        std::memcpy(texel, samples, bytes);
    }
}

}  // namespace

// ---- What a pass draws to

/// `format`: null: any colours.
PassImage* RandomPass::anyImage(std::uint64_t samples, const PassFormat* format) {
    std::vector<PassImage*> fitting;
    for (auto& image : _images.all) {
        const bool isWanted = format ? image.format == *format : image.format.isColor();
        const bool isUsed = std::ranges::any_of(targets, [&](const PassTarget& other) {
            return other.image == &image || other.resolve == &image;
        });
        if (isWanted && image.samples == samples && !isUsed) fitting.push_back(&image);
    }
    return fitting.empty() ? nullptr : fitting[below(fitting.size())];
}

PassTarget RandomPass::target(std::size_t index, PassImage& image) {
    PassTarget target{.index = index, .image = &image};
    target.level = below(image.levels);
    target.layer = below(image.layers);
    const std::uint64_t actions[] = {TLQStoreActionStore, TLQStoreActionStore,
                                     TLQStoreActionDontCare, TLQStoreActionResolve,
                                     TLQStoreActionStoreAndResolve};
    target.storeAction = actions[below(std::size(actions))];
    if (image.isMemoryless) {
        target.storeAction =
            sampleCount > 1 && below(2) ? TLQStoreActionResolve : TLQStoreActionDontCare;
    }
    target.isOpen = below(4) == 0 && !image.isMemoryless;
    if (!target.resolves()) return target;
    const auto& picture = image.at(target.layer, target.level);
    targets.push_back(target);
    auto* const resolve =
        sampleCount > 1 && (index >= colorAttachmentCount || image.format.numbers != Numbers::mixed)
            ? anyImage(1, &image.format)
            : nullptr;
    targets.pop_back();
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

void RandomPass::chooseTargets() {
    targets.clear();
    const std::uint64_t counts[] = {1, 1, 1, 2, 4};
    sampleCount = counts[below(std::size(counts))];
    for (std::size_t index = 0; index < 5; ++index) {
        if (below(2) == 0) continue;
        if (auto* const image = anyImage(sampleCount, nullptr)) {
            targets.push_back(target(index, *image));
        }
    }
    const PassFormat* const depths[] = {nullptr, nullptr, &depth16, &depth32, &depthOfBoth};
    if (const auto* const format = depths[below(std::size(depths))]) {
        auto* const depth = anyImage(sampleCount, format);
        targets.push_back(target(depthIndex, *depth));
        // The GPU knows one size for both.
        if (format == &depthOfBoth && below(4) != 0) {
            auto stencil = target(stencilIndex, *(depth + 1));
            stencil.level = targets.back().level;
            stencil.layer = targets.back().layer;
            targets.push_back(stencil);
        }
    } else if (below(3) == 0) {
        targets.push_back(target(stencilIndex, *anyImage(sampleCount, &stencil8)));
    }
    layerCount = 3;
    _width = _height = ~0ull;
    for (const auto& target : targets) {
        const bool hasVolume =
            target.image->isVolume || (target.resolve && target.resolve->isVolume);
        layerCount = hasVolume ? 1 : std::min(layerCount, target.image->layers - target.layer);
        if (target.resolve) {
            layerCount = std::min(layerCount, target.resolve->layers - target.resolveLayer);
        }
        const auto& picture = target.image->at(target.layer, target.level);
        _width = std::min(_width, picture.width);
        _height = std::min(_height, picture.height);
    }
    if (below(2) == 0) layerCount = 1;
}

/// Whole numbers for integers, and nothing that formats would round apart.
Bytes RandomPass::chooseClearValue(const PassFormat& format, std::size_t index,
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
Ref<_TLQRasterizationRateMap> RandomPass::rateMap() {
    TLQRasterizationRateMapDescriptor descriptor;
    descriptor.screenSize = {_width, _height, 1};
    const auto rate = 1.0f / float(1 + below(4));
    descriptor.layers.assign(1 + below(2), {{1, 1, 1}, {rate}, {rate}});
    descriptor.mutability = below(2);
    _text << "  rate map of " << descriptor.layers.size() << " layers, rate " << rate
          << (descriptor.mutability ? ", mutable\n" : "\n");
    return _device->newRasterizationRateMapWithDescriptor(&descriptor);
}

void RandomPass::describe(PassTarget& target, TLQRenderPassAttachmentDescriptor& attachment) {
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
    _text << " " << target.index << ": image " << target.image - _images.all.data() << ", format "
          << image.format.pixelFormat << " of " << image.width << " x " << image.height << " level "
          << target.level << " layer " << target.layer << ", load " << attachment.loadAction
          << ", store " << target.storeAction << (target.isOpen ? " later" : "");
    if (image.isSparse()) _text << ", pages " << int(image.pages);
    if (target.resolve) {
        _text << ", resolved to image " << target.resolve - _images.all.data() << " of "
              << target.resolve->width << " x " << target.resolve->height << " level "
              << target.resolveLevel << " layer " << target.resolveLayer;
        if (target.resolve->isSparse()) _text << ", pages " << int(target.resolve->pages);
    }
    _text << '\n';

    const auto texelBytes = image.format.texelBytes;
    Bytes samples;
    for (std::uint64_t i = 0; i < sampleCount; ++i) {
        samples.insert(samples.end(), texel.begin(), texel.begin() + texelBytes);
    }
    auto& stored = target.stored.emplace_back();
    for (std::uint64_t layer = 0; layer < layerCount; ++layer) {
        auto& picture = target.contents.emplace_back(_width, _height, texelBytes * sampleCount);
        const auto& before = image.at(target.layer + layer, target.level);
        target.isWritten = attachment.loadAction == TLQLoadActionClear;
        if (target.isWritten) picture.fill(samples.data());
        if (attachment.loadAction == TLQLoadActionLoad) picture.take(before);
        picture.forgetMissing(before);
        if (target.index == depthIndex) stored.push_back(before);
    }
}

Ref<TLQRenderPassDescriptor> RandomPass::describePass() {
    auto pass = platform::make<TLQRenderPassDescriptor>();
    pass->renderTargetArrayLength = layerCount;
    pass->noActionInference = below(4) == 0;
    hasVisibility = below(3) == 0;
    if (hasVisibility) {
        pass->visibilityResultBuffer = _images.buffer;
        pass->clearVisibilityResults = _clearsVisibility = below(2) == 0;
        for (auto& result : visible) result.isCleared = false;
    }
    if (below(4) == 0) pass->rasterizationRateMap = rateMap();
    pass->depthAttachment.resolveFilter = _depthFilter = below(3);
    pass->stencilAttachment.resolveFilter = _stencilIsLikeDepth = below(2) == 0;
    _text << "pass of " << _width << " x " << _height << ", " << sampleCount << " samples, "
          << layerCount << " layers, filter " << _depthFilter
          << (_stencilIsLikeDepth ? " for both" : "") << '\n';
    for (auto& target : targets) {
        describe(target, attachmentOf(*pass, target.index));
    }
    return pass;
}

// ---- What it draws

/// A few texels that are known. What a pass draws to is not to be read, but for its depth in the
/// classic API.
Glance RandomPass::glanceAt(PassImage& image, const std::array<std::uint32_t, 4>& numbers) {
    if (image.format == stencilOfBoth) return {};  // programs see the depth
    const auto drawsTo = [&](const PassTarget& target) {
        return target.image->texture == image.texture ||
               (target.resolve && target.resolve->texture == image.texture);
    };
    const auto target = std::ranges::find_if(targets, drawsTo);
    const bool isDrawnTo = target != targets.end();
    const bool showsDepth = isDrawnTo && !_images.isNext && target->index == depthIndex &&
                            target->image == &image && target->level == 0;
    if (isDrawnTo && !showsDepth) return {};
    const auto layer = numbers[0] % (isDrawnTo ? layerCount : image.layers);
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

PassStep RandomPass::anyStep() {
    PassStep step{PassStep::draw};
    if (below(3) == 0) step.kind = PassStep::split;
    if (below(6) == 0) step.kind = PassStep::shadeNothing;
    if (hasVisibility) step.visibilityMode = below(3);
    step.visibleSlot = below(visible.size());
    if (step.kind != PassStep::draw) return step;
    step.target = below(targets.size());
    const auto& target = targets[step.target];
    const bool isColor = target.index < colorAttachmentCount;
    if (below(4) == 0)
        step.kind = isColor && below(2) ? PassStep::dispatchTiles : PassStep::drawMeshes;
    auto& paint = step.paint;
    paint = {.x = std::uint32_t(below(_width)),
             .y = std::uint32_t(below(_height)),
             .layer = std::uint32_t(below(layerCount)),
             .samples = std::uint32_t(below(1ull << sampleCount))};
    paint.width = 1 + std::uint32_t(below(_width - paint.x));
    paint.height = 1 + std::uint32_t(below(_height - paint.y));
    paint.value = std::uint8_t(1 + below(255));
    paint.writesDepth = target.index == depthIndex;
    paint.writesStencil = target.index == stencilIndex;

    const auto depth = std::ranges::find(targets, depthIndex, &PassTarget::index);
    // In version 4 nobody keeps apart what a pass reads and writes.
    const bool readsDepth = !_images.isNext && depth != targets.end() && below(2) == 0;
    step.read = readsDepth ? depth->image : &_images.all[below(_images.all.size())];
    for (auto& number : step.glance) number = std::uint32_t(below(1 << 30));
    step.bindsBuffer = below(3) == 0;
    const TLQScissorRect rects[] = {{0, 0, _width, _height}, {0, 0, 1, 1}, {0, 0, 32, 32}};
    if (below(3) == 0) step.scissor = rects[below(std::size(rects))];
    if (below(3) == 0) step.depthBias = float(below(3));
    return step;
}

bool RandomPass::choose() {
    chooseTargets();
    if (targets.empty()) return false;
    descriptor = describePass();
    chooseSteps();
    const auto size = checkPass(*descriptor, *_device);
    if (!size) return false;  // tiles can be too small for so many samples
    const Framebuffer framebuffer{
        *_device, {*descriptor, _device->impl()->options}, size.width, size.height};
    isUnsplittable = framebuffer.isUnsplittable();
    placeColors(framebuffer);
    // The functions of meshes run in front of a record. Where there is only one, they are those of
    // its first encoder.
    for (auto& step : steps) {
        const bool isOfFirst = &step == steps.data() && steps.size() > 2;
        if (isUnsplittable && !isOfFirst && step.kind == PassStep::drawMeshes) {
            step.kind = PassStep::draw;
        }
    }
    return true;
}

/// Programs paint where the tile has the colours of their target.
void RandomPass::placeColors(const Framebuffer& framebuffer) {
    const auto bytes = framebuffer.geometry.imageBlockBytes;
    for (auto& step : steps) {
        const auto& target = targets[step.target];
        if (target.index >= colorAttachmentCount) continue;
        const auto place = std::uint32_t(framebuffer.layout.state.targets[target.index]
                                             .get<CorvicDrawBuffer::PartitionOffset>());
        step.paint.block = place / bytes;
        step.paint.offset = place % bytes;
        step.paint.texelBytes = target.image->format.texelBytes;
    }
}

void RandomPass::chooseSteps() {
    steps.clear();
    for (auto count = below(13); count > 0; --count) {
        const auto& step = steps.emplace_back(anyStep());
        constexpr const char* names[] = {"split", "shade nothing", "paint", "paint by a mesh",
                                         "paint tiles"};
        _text << "  " << names[step.kind];
        if (step.visibilityMode) {
            _text << " counted as " << step.visibilityMode << " in " << step.visibleSlot;
        }
        if (step.read) {
            const auto& paint = step.paint;
            _text << ' ' << targets[step.target].index << " at " << paint.x << ", " << paint.y
                  << " by " << paint.width << " x " << paint.height << " in layer " << paint.layer
                  << " samples " << paint.samples << " value " << int(paint.value)
                  << ", read image " << step.read - _images.all.data();
        }
        _text << '\n';
    }
}

// ---- What it leaves

void RandomPass::noticeSplit() {
    const auto depth = std::ranges::find(targets, depthIndex, &PassTarget::index);
    if (depth == targets.end()) return;
    if (!isShared && depth->isRead && depth->isWritten) return;
    if (!isShared) depth->stored.clear();
    depth->stored.push_back(depth->contents);
}

void RandomPass::noticePixels(bool writesDepth) {
    const auto depth = std::ranges::find(targets, depthIndex, &PassTarget::index);
    if (depth == targets.end() || _images.isNext) return;
    depth->isRead |= _read == depth->image->texture.get();
    depth->isWritten |= writesDepth;
}

void RandomPass::paint(const Paint& paint, PassTarget& target) {
    auto& picture = target.contents[paint.layer];
    const auto texelBytes = target.image->format.texelBytes;
    paint.eachSample(
        std::uint32_t(sampleCount), [&](std::uint32_t x, std::uint32_t y, std::uint32_t sample) {
            auto* const texel = picture.texel(y * picture.width + x) + sample * texelBytes;
            if (paint.writesDepth) return writeDepth(target.image->format, paint.depth(), texel);
            if (paint.writesStencil) return void(*texel = paint.value);
            for (std::uint32_t i = 0; i < texelBytes; ++i) texel[i] ^= paint.value;
        });
}

/// Each draw covers the whole pass.
void RandomPass::count(const PassStep& step) {
    if (step.visibilityMode == TLQVisibilityResultModeOff) return;
    auto& [pixels, isCleared] = visible[step.visibleSlot];
    if (_clearsVisibility && !std::exchange(isCleared, true)) pixels = 0;
    if (step.kind == PassStep::dispatchTiles) return;
    const bool isBoolean = step.visibilityMode == TLQVisibilityResultModeBoolean;
    pixels = isBoolean ? 1 : pixels + _width * _height * layerCount;
}

void RandomPass::apply(std::span<PassStep> steps) {
    _read = nullptr;
    for (auto& step : steps) {
        if (isShared || (step.kind == PassStep::split && !isUnsplittable)) noticeSplit();
        if (step.kind != PassStep::split) count(step);
        if (!step.read) continue;
        if (!step.read->isMemoryless) {
            step.paint.glance = glanceAt(*step.read, step.glance);
            _read = step.read->texture.get();
        }
        if (step.kind == PassStep::dispatchTiles) {
            step.paint.glance = {};
        } else {
            noticePixels(step.paint.writesDepth);
        }
        paint(step.paint, targets[step.target]);
    }
}

// ---- What is left of it

/// The sample whose depth is kept; none when nobody knows.
std::optional<std::uint64_t> RandomPass::chosenSample(std::uint64_t layer, std::uint64_t texel) {
    const auto depth = std::ranges::find(targets, depthIndex, &PassTarget::index);
    if (_depthFilter == 0 || depth == targets.end()) return 0;
    const auto& format = depth->image->format;
    auto& picture = depth->contents[layer];
    if (picture.states[texel] != TexelState::known) return std::nullopt;
    const auto depthOf = [&](std::uint64_t sample) {
        const auto* const place = picture.texel(texel) + sample * format.texelBytes;
        return format.texelBytes == 2 ? float(platform::gpu::read<std::uint16_t>(place))
                                      : platform::gpu::read<float>(place);
    };
    std::uint64_t chosen = 0;
    for (std::uint64_t sample = 1; sample < sampleCount; ++sample) {
        const auto difference = depthOf(sample) - depthOf(chosen);
        if (_depthFilter == 1 ? difference < 0 : difference > 0) chosen = sample;
    }
    return chosen;
}

void RandomPass::resolve(PassTarget& target, std::uint64_t layer) {
    const auto& format = target.image->format;
    auto& picture = target.contents[layer];
    PassPicture resolved{_width, _height, format.texelBytes};
    const bool isChosen =
        target.index == depthIndex || (target.index == stencilIndex && _stencilIsLikeDepth);
    for (std::uint64_t texel = 0; texel < _width * _height; ++texel) {
        if (picture.states[texel] != TexelState::known) continue;
        if (!isChosen) {
            average(format, picture.texel(texel), sampleCount, resolved.texel(texel));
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

void RandomPass::finish(PassTarget& target) {
    for (std::uint64_t layer = 0; layer < layerCount; ++layer) {
        auto& stored = target.image->at(target.layer + layer, target.level);
        target.stores() ? stored.take(target.contents[layer]) : stored.forget(_width, _height);
        if (target.resolve) resolve(target, layer);
    }
}

void RandomPass::finish() {
    for (auto& target : targets) finish(target);
}

void RandomPass::fillImages() {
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

}  // namespace Zarn
