/// Render passes that nobody has thought of: any attachments, formats, samples and layers, any load
/// and store actions, with draws, splits or nothing in between. Each pass is played in every form
/// that it can have: by one encoder, by several side by side, and in version 4 of the API by some
/// that go on where others stopped. What programs read meanwhile, and what is in memory afterwards,
/// is always what the same steps leave in plain arrays. `SEED` and `ROUNDS` in the environment ask
/// for others, `FORM` for one form.
#include <gtest/gtest.h>

#include <deque>
#include <map>
#include <random>
#include <sstream>

#include "driver/render/render_encoder.h"
#include "driver/render/render_encoder_next.h"
#include "host/programs/gpu_image.h"
#include "platform/gantrel/argument_table.h"
#include "platform/gpu/mesh_kernels.h"
#include "platform/gpu/pass_tiles.h"
#include "platform/gpu/stand_in.h"
#include "platform/runtime/settings.h"
#include "tests/compiler/pipeline_test.h"
#include "tests/render/random_pass.h"
#include "tests/support/full_blocks.h"
#include "tests/support/setting.h"
#include "tests/support/small_lists.h"

namespace Zarn {
namespace {

// ---- Forms of a pass

struct Form {
    const char* name;
    bool isNext = false;  ///< in version 4
    std::uint64_t encoders = 1;
    bool hasFullLists = false;  ///< of resources: encoders have no room in each other's records
    /// Who says what is stored, and in version 4 where it is resolved to.
    enum Speaker { all, first, last } speaker = all;
    // Only playNext looks at this and the next field. play uses one command buffer, whatever they
    // say.
    bool hasBuffers = false;      ///< each encoder has a command buffer of its own
    bool hasWorkBetween = false;  ///< between the encoders, which does nothing
};
// The place in this table, counted from 1, is the number that `FORM` takes and that failure texts
// print, so a form put in the middle renumbers those after it. Fields left out mean one encoder
// that says what is stored itself.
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

std::deque<Paint> paints;  ///< of the draws to come, in the order of the pass
// Programs leave their complaint here, and runPass asserts that it is empty once the pass is done.
// A later mismatch overwrites an earlier one.
std::string misread;       ///< what a program should have seen, and did not

// Reads `count` texels of one row from the first texture that the program has bound, and accepts
// them if they equal one of the expected versions byte for byte.
void lookAt(platform::gpu::Launch& launch, const Glance& glance) {
    if (glance.expected.empty()) return;
    // The first version gives the size of the read, so the others must be just as long.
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
// Written by showSamples while its kernel runs, and read by samplesOf afterwards.
Bytes shown;

// Copies the whole of `shownLayer` in one call, rows packed without gaps. It is dispatched as a
// single thread, so one launch has to bring everything.
void showSamples(platform::gpu::Launch& launch) {
    const auto image = host::GpuImage::read(launch, launch.imageStates[0]);
    shown.resize(std::size_t(image.width()) * image.height() * image.texelBytes());
    image.copy(CopyDirection::read, {0, 0, image.width(), image.height()}, shownLayer, shown.data(),
               image.width() * image.texelBytes());
}

// Stands in for the program of a draw or tile dispatch. It gets its parameters from the front of
// `paints`, not from the launch, so draws must run once each and in the order of the pass,
// whichever encoder they were encoded by.
void runPaint(platform::gpu::Launch& launch) {
    const auto paint = std::move(paints.front());
    paints.pop_front();
    // Looks before it paints, because the expected bytes are those from before this draw.
    // Afterwards a program that reads its own pass's depth could find its own value.
    lookAt(launch, paint.glance);
    auto& tiles = *launch.tiles;
    // The mask picks the samples: with `samples` 5 and four samples per pixel, samples 0 and 2 are
    // painted and 1 and 3 keep what they had.
    paint.eachSample(tiles.samples, [&](std::uint32_t x, std::uint32_t y, std::uint32_t sample) {
        if (paint.texelBytes != 0) {
            auto* const texel = tiles.at(x, y, paint.layer, sample, paint.block) + paint.offset;
            // Exclusive or makes the result depend on what was there: 0x0F over 0xF0 leaves 0xFF,
            // but over 0 it leaves 0x0F. A load or an earlier draw that got lost therefore shows
            // in the final bytes, which plain overwriting would hide.
            for (std::uint32_t i = 0; i < paint.texelBytes; ++i) texel[i] ^= paint.value;
        }
        auto& depthStencil = tiles.depthStencilAt(x, y, paint.layer, sample);
        // The byte becomes a fraction below 1 that a float holds exactly: 64 gives 0.25, and 255
        // gives 0.99609375.
        if (paint.writesDepth) depthStencil.depth = paint.depth();
        if (paint.writesStencil) depthStencil.stencil = paint.value;
    });
}

// ---- The test

class RandomPasses : public PipelineTest {
protected:
    void runPass();
    std::span<PassStep> stepsOf(std::uint64_t encoder);
    void play(TLQRenderPassDescriptor& pass);
    void playNext(TLQRenderPassDescriptor& pass);
    Ref<TLQRenderPassDescriptor> passOf(std::uint64_t encoder, TLQRenderPassDescriptor& pass);
    bool speaks(std::uint64_t encoder) const;
    template <class Encoder>
    void encode(Encoder& encoder, std::uint64_t number);
    template <class Encoder>
    void encode(Encoder& encoder, const PassStep& step);
    template <class Encoder>
    void bind(Encoder& encoder, const PassStep& step);
    template <class Encoder>
    void sayWhatIsStored(Encoder& encoder);
    void setResolveTexture(ZarnFenworFamilyRenderContext& encoder, const PassTarget& target);
    Bytes samplesOf(const PassImage& image, std::uint64_t layer);
    Bytes contentOf(const PassImage& image, std::uint64_t layer, std::uint64_t level);
    void compare(PassImage& image, std::uint64_t layer, std::uint64_t level);
    void compareVisibility();
    void compare();

    void bindResources(ZarnFenworFamilyRenderContext& encoder, GantrelTellanTexture* texture,
                       bool hasBuffer);
    void bindResources(ZarnFenworFamilyRenderContext_tlqnext& encoder,
                       GantrelTellanTexture* texture, bool hasBuffer);
    Ref<_TLQ4ArgumentTable> tableWith(GantrelTellanTexture* texture, bool hasBuffer);
    Ref<_TLQRenderPipelineState> pipeline(PassStep::Kind painter);

    /// Of resource lists: for one encoder and what fills its list, or in version 4 for little more
    /// than an encoder.
    static constexpr std::uint32_t capacity = 300, nextCapacity = 50;

    // The order of these four members matters. `_images` is built from `_random` and `_text`, and
    // `_pass` keeps references to all three, so they have to be constructed before it and
    // destroyed after it.
    std::ostringstream _text;
    std::mt19937 _random;
    PassImages _images{device, _random, _text};
    RandomPass _pass{device, _images, _random, _text};
    const Form* _form = nullptr;
    // What the form asks for, unless the pass cannot be split. runPass sets it anew for each pass
    // that it plays.
    bool _hasFullLists = false;
    // Counts only pictures with something known in them. The test checks it at the end, so that a
    // run which compared next to nothing does not pass.
    std::size_t _compared = 0;  ///< pictures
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
    // By the pixel formats of the colour attachments, then the sample count, then the kind of
    // step. They last for the whole test, as forms and rounds ask for the same combinations again.
    std::map<std::vector<std::uint64_t>, Ref<_TLQRenderPipelineState>> _pipelines;
    std::vector<Ref<GantrelTellanBuffer>> _fillers;  ///< of resource lists
    const SmallLists _lists{capacity};
};

// ---- Encoders at work

Ref<_TLQRenderPipelineState> RandomPasses::pipeline(PassStep::Kind painter) {
    // Makes a pipeline that fits the attachments of the current pass, or answers the one made
    // earlier for the same key. Splits do not come here, since encode returns before it asks.
    TLQRenderPipelineColorAttachments colors;
    // Starts as zeros, and a colour attachment that the pass does not have keeps its zero as pixel
    // format.
    std::vector<std::uint64_t> key(colorAttachmentCount);
    for (const auto& target : _pass.targets) {
        // Depth and stencil have indices beyond the colours and stay out of the key.
        if (target.index < key.size()) key[target.index] = target.image->format.pixelFormat;
    }
    for (std::size_t i = 0; i < key.size(); ++i) colors[i].pixelFormat = key[i];
    // Colour attachment 0 alone decides. Without it, the fragment function is the one that does
    // not declare a colour output. Both run the same code.
    const auto& paint = key[0] ? _paint : _paintDepth;
    // These come after the loops above, which take the size of the key for the number of colours.
    key.push_back(_pass.sampleCount);
    key.push_back(std::uint64_t(painter));
    // A reference into the map: a new key gets an empty entry, which the branches below fill
    // through it. If creation fails the entry stays empty, and the next call tries again.
    auto& pipeline = _pipelines[key];
    if (pipeline) return pipeline;
    if (painter == PassStep::dispatchTiles) {
        const auto tiles = platform::make<TLQTileRenderPipelineDescriptor>();
        tiles->colorAttachments = colors;
        tiles->rasterSampleCount = _pass.sampleCount;
        tiles->tileFunction = _paintTiles;
        pipeline = device->newRenderPipelineStateWithTileDescriptor(tiles.get(), &error);
    } else if (painter == PassStep::drawMeshes) {
        const auto meshes = platform::make<TLQMeshRenderPipelineDescriptor>();
        meshes->colorAttachments = colors;
        meshes->rasterSampleCount = _pass.sampleCount;
        meshes->meshFunction = _mesh;
        meshes->fragmentFunction = paint;
        pipeline = device->newRenderPipelineStateWithMeshDescriptor(meshes.get(), &error);
    } else {
        const auto shapes = platform::make<TLQRenderPipelineDescriptor>();
        shapes->colorAttachments = colors;
        shapes->rasterSampleCount = _pass.sampleCount;
        shapes->vertexFunction = _place;
        // With `shadeNothing` there is no fragment function, so runPaint is not called and takes
        // nothing from `paints`.
        if (painter == PassStep::draw) shapes->fragmentFunction = paint;
        pipeline = device->newRenderPipelineStateWithDescriptor(shapes.get(), &error);
    }
    EXPECT_TRUE(pipeline) << failure();
    return pipeline;
}

// The older encoder takes texture and buffer one by one. The buffer is a new one on each call, out
// of the images' heap if they have one, so such a step adds a resource that the encoder has not
// met before.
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

// One slot for a texture and one for a buffer. Here the buffer is the images' own, which is also
// where visibility counts are found, so programs with this table must not write to it.
Ref<_TLQ4ArgumentTable> RandomPasses::tableWith(GantrelTellanTexture* texture, bool hasBuffer) {
    const auto size = platform::make<TLQ4ArgumentTableDescriptor>();
    size->maxBufferBindCount = size->maxTextureBindCount = 1;
    auto table = device->newArgumentTableWithDescriptor(size.get());
    if (texture) table->setTexture(texture->uniqueIdentifier(), 0);
    if (hasBuffer) table->setAddress(_images.buffer->gpuAddress(), 0);
    return table;
}

template <class Encoder>
void RandomPasses::bind(Encoder& encoder, const PassStep& step) {
    // A memoryless texture is not bound. The glance of such a step has to expect nothing, or
    // lookAt would read an image that is not there.
    bindResources(encoder, step.read->isMemoryless ? nullptr : step.read->texture.get(),
                  step.bindsBuffer);
    if (step.scissor) encoder.setScissorRect(*step.scissor);
    if (step.depthBias) encoder.setDepthBias(*step.depthBias, 0, 0);
    const auto states = platform::make<TLQDepthStencilDescriptor>();
    // The comparison lets everything pass, so the depth that is already there does not decide
    // which samples get painted. The plain arrays count on that.
    states->depthCompareFunction = TLQCompareFunctionAlways;
    states->isDepthWriteEnabled = step.paint.writesDepth;
    if (step.paint.writesStencil) {
        states->frontFaceStencil.depthStencilPassOperation = TLQStencilOperationLast;
    }
    encoder.setDepthStencilState(device->newDepthStencilStateWithDescriptor(states.get()).get());
}

// Encodes one step. What a step sets here is not put back afterwards, so the next one has to set
// whatever it depends on.
template <class Encoder>
void RandomPasses::encode(Encoder& encoder, const PassStep& step) {
    if (step.kind == PassStep::split) {
        // The step is dropped without a trace in the encoder.
        if (_pass.isUnsplittable) return;
        // The encoder's type decides at compile time: one that has insertSplit is split by it, and
        // the other gets a barrier from fragment stage to fragment stage instead.
        if constexpr (requires { encoder.insertSplit(); }) {
            return encoder.insertSplit();
        } else {
            return encoder.barrierAfterEncoderStages(TLQRenderStagesFragment,
                                                     TLQRenderStagesFragment, 0);
        }
    }
    if (_pass.hasVisibility) {
        // Counts are 64 bits wide, so slot 3 is at byte 24. compareVisibility reads them back with
        // the same spacing.
        encoder.setVisibilityResultMode(step.visibilityMode, 8 * step.visibleSlot);
    }
    encoder.setRenderPipelineState(pipeline(step.kind).get());
    // A step without a texture to read also clears the depth and stencil state, or it would go on
    // writing with the state of the step before it.
    step.read ? bind(encoder, step) : encoder.setDepthStencilState(nullptr);
    if (step.kind == PassStep::dispatchTiles) {
        encoder.dispatchThreadsPerTile({8, 8, 1});
    } else if (step.kind == PassStep::drawMeshes) {
        encoder.drawMeshThreadgroups({1, 1, 1}, {}, {1, 1, 1});
    } else {
        encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    }
}

/// Some have nothing to do.
std::span<PassStep> RandomPasses::stepsOf(std::uint64_t encoder) {
    // Rounds down at both ends, and the end of one encoder is the start of the next, so no step is
    // lost or played twice. Ten steps for three encoders give 0 to 3, 3 to 6 and 6 to 10; two
    // steps give nothing, one and one.
    const auto first = _pass.steps.size() * encoder / _form->encoders,
               end = _pass.steps.size() * (encoder + 1) / _form->encoders;
    return std::span(_pass.steps).subspan(first, end - first);
}

bool RandomPasses::speaks(std::uint64_t encoder) const {
    // With a single encoder, first and last are the same one, so it speaks in each case.
    return _form->speaker == Form::all ||
           encoder == (_form->speaker == Form::first ? 0 : _form->encoders - 1);
}

template <class Encoder>
void RandomPasses::encode(Encoder& encoder, std::uint64_t number) {
    // Only encoder types that have useResource are filled up like this. For the others playNext
    // lowers the capacity of the lists.
    if constexpr (requires { encoder.useResource(nullptr, 0); }) {
        // Half of `capacity`. Encoder 0 takes fillers 0 to 149, encoder 1 takes 150 to 299 and so
        // on: two encoders fill a list of 300 with these alone, and nothing is left for what their
        // draws need. The ranges must not overlap, as a shared filler might need no second place.
        constexpr std::uint64_t count = 150;
        for (auto i = count * number; _hasFullLists && i < count * (number + 1); ++i) {
            encoder.useResource(_fillers[i].get(), TLQResourceUsageRead);
        }
    }
    for (const auto& step : stepsOf(number)) {
        fillBlocks(encoder.impl().common.buffers, _random);
        encode(encoder, step);
    }
    // Has to come before endEncoding, after which the encoder takes no more calls.
    if (speaks(number)) sayWhatIsStored(encoder);
    encoder.endEncoding();
}

void RandomPasses::setResolveTexture(ZarnFenworFamilyRenderContext& encoder,
                                     const PassTarget& target) {
    auto* const texture = target.resolve->texture.get();
    // A volume has one slice, and its layers are depth planes. Layer 3 is slice 0, plane 3 in a
    // volume, and slice 3, plane 0 in other textures.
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
    for (const auto& target : _pass.targets) {
        // The store actions of the others are settled in the descriptor.
        if (!target.isOpen) continue;
        // Decided at compile time, because setResolveTexture takes only the older type of encoder.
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
    // All are made before one of them is used, since their order in the pass is fixed here.
    for (std::uint64_t i = 0; i < _form->encoders; ++i) {
        encoders.push_back(platform::cast<ZarnFenworFamilyRenderContext>(
            parallel ? parallel->renderCommandEncoder()
                     : buffer->renderCommandEncoderWithDescriptor(&pass)));
    }
    // The last encoder works first: three are encoded as 2, 1, 0. Their draws still have to run as
    // 0, 1, 2, or runPaint would hand them each other's paints.
    for (auto i = encoders.size(); i-- > 0;) encode(*encoders[i], i);
    if (parallel) parallel->endEncoding();
    buffer->commit();
    buffer->waitUntilCompleted();
    ASSERT_FALSE(buffer->error()) << buffer->error()->description << '\n' << _text.str();
}

/// Those who do not speak leave store actions and resolve targets to the others. The last one may
/// need more of its tiles, which costs it a record of its own that nobody can split.
Ref<TLQRenderPassDescriptor> RandomPasses::passOf(std::uint64_t encoder,
                                                  TLQRenderPassDescriptor& pass) {
    // A copy, because the encoders need different versions and the caller's descriptor serves all
    // of them.
    auto own = pass.copy();
    const bool splits = std::ranges::count(stepsOf(encoder), PassStep::split, &PassStep::kind) != 0;
    // Larger tiles are asked for only in the last encoder, and only if it has no splits and the
    // lists are not full, since its record can then stay whole.
    const bool mayNeedMore = encoder + 1 == _form->encoders && !splits && !_hasFullLists;
    if (mayNeedMore && !_pass.isUnsplittable && _images.below(3) == 0) {
        own->imageblockSampleLength = FramebufferCompilerConfig::mostBytesPerSample(false);
    }
    if (speaks(encoder)) return own;
    for (const auto& target : _pass.targets) {
        auto& attachment = attachmentOf(*own, target.index);
        attachment.resolveTexture = nullptr;
        // Tries both ways of leaving the decision to another: targets with even indices and
        // memoryless ones say that they do not care, and the rest say that it is still unknown.
        const bool isSilent = target.index % 2 == 0 || target.image->isMemoryless;
        attachment.storeAction = isSilent ? +TLQStoreActionDontCare : +TLQStoreActionUnknown;
    }
    return own;
}

/// Command buffers are encoded in any order, and committed in that of the pass.
void RandomPasses::playNext(TLQRenderPassDescriptor& pass) {
    const auto count = _form->encoders;
    std::vector<Ref<GantrelTellan4CommandBuffer>> buffers;
    // In force while the command buffers are made and encoded. It is put back before the commit,
    // so later work gets lists of the usual size again.
    if (_hasFullLists) platform::settings().resourceListCapacity = nextCapacity;
    while (buffers.size() < (_form->hasBuffers ? count : 1)) {
        buffers.push_back(_images.newCommandBuffer());
    }
    for (std::uint64_t k = 0; k < count; ++k) {
        // With a command buffer for each encoder they are encoded backwards, 2, 1, 0 for three. In
        // a shared buffer the order of encoding is the order of execution, so there it has to be
        // 0, 1, 2.
        const auto i = _form->hasBuffers ? count - 1 - k : k;
        auto& buffer = *buffers[_form->hasBuffers ? i : 0];
        const bool isLast = i + 1 == count;
        // Of three encoders the first suspends, the second resumes and suspends, and the third
        // resumes. A single one gets no options.
        const auto options = (i > 0 ? +TLQ4RenderEncoderOptionsResuming : 0) |
                             (isLast ? 0 : +TLQ4RenderEncoderOptionsSuspending);
        const auto encoder = platform::cast<ZarnFenworFamilyRenderContext_tlqnext>(
            buffer.renderCommandEncoderWithDescriptor(passOf(i, pass).get(), options));
        encode(*encoder, i);
        // An empty compute encoder right after a suspended one, in the same buffer, so it lies
        // between two parts of the pass. Passes that cannot be split are spared it.
        if (_form->hasWorkBetween && !isLast && !_pass.isUnsplittable) {
            buffer.computeCommandEncoder()->endEncoding();
        }
    }
    platform::settings().resourceListCapacity = capacity;
    // The vector is in the order of the pass, however its buffers were encoded.
    _images.commit(buffers);
}

// Plays one pass in the current form. The plain arrays go first, as the programs need to know what
// to expect while they run; finish then brings the arrays to what memory should hold, for compare.
void RandomPasses::runPass() {
    const TLQReportCollector collector;
    if (!_pass.choose()) return;
    // Full lists force encoders into separate records, which a pass that cannot be split does not
    // allow.
    _hasFullLists = _form->hasFullLists && !_pass.isUnsplittable;
    _pass.isShared = _form->encoders > 1 || _hasFullLists;
    // Has to come before the loop below, which copies the paints: apply fills in the bytes that
    // their glances expect. It gets the same portions of steps that the encoders will play.
    for (std::uint64_t i = 0; i < _form->encoders; ++i) _pass.apply(stepsOf(i));
    for (auto& step : _pass.steps) {
        if (step.read) paints.push_back(step.paint);
        // Their functions need more room in the list.
        const bool isMesh = step.kind == PassStep::drawMeshes;
        // Changing the kind after apply is fine, as both kinds run the same fragment function with
        // the same paint.
        if (isMesh && _hasFullLists && _form->isNext) step.kind = PassStep::draw;
    }
    _form->isNext ? playNext(*_pass.descriptor) : play(*_pass.descriptor);
    // A failed assertion in play leaves only play, so it has to be asked for here.
    if (HasFatalFailure()) return;
    // A paint that is left over belongs to a draw whose program did not run.
    ASSERT_TRUE(paints.empty()) << _text.str();
    ASSERT_EQ(misread, "") << _text.str();
    ASSERT_EQ(collector.reports(), std::vector<std::string>{}) << _text.str();
    _pass.finish();
}

// ---- What is left of it

Bytes RandomPasses::samplesOf(const PassImage& image, std::uint64_t layer) {
    // The kernel finds the layer in this variable, so it must be set before the work starts and
    // stay until that is done.
    shownLayer = std::uint32_t(layer);
    // Generic over the type of the command buffer, as both versions encode the same dispatch and
    // differ only in how the texture is bound.
    const auto show = [&](auto& commands, const auto& bind) {
        const auto encoder = commands.computeCommandEncoder();
        encoder->setComputePipelineState(_showSamples.get());
        bind(*encoder);
        encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
        encoder->endEncoding();
    };
    if (_form->isNext) {
        // Made outside the callback, so that it outlives the encoding and the run.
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

// Answers the bytes of one layer and level, packed like those of the expected picture, so that
// compare can go through both with one index.
Bytes RandomPasses::contentOf(const PassImage& image, std::uint64_t layer, std::uint64_t level) {
    if (image.samples > 1) return samplesOf(image, layer);
    // Levels of a layer lie next to each other: with three levels, level 1 of layer 2 is picture
    // 7.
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
    // Without a single known texel there is nothing to hold against the texture, and the copy is
    // saved.
    const bool isKnown = std::ranges::count(expected.states, TexelState::known) != 0;
    // Programs see the depth of a texture that has both.
    const bool isSeen = image.samples == 1 || image.format != stencilOfBoth;
    if (image.isMemoryless || !isKnown || !isSeen) return;
    const auto found = contentOf(image, layer, level);
    if (HasFatalFailure()) return;
    ++_compared;
    // Comes before the loop, which indexes `found` by the size of the expected picture.
    ASSERT_EQ(found.size(), expected.bytes.size());
    for (std::uint64_t texel = 0; texel < expected.states.size(); ++texel) {
        const auto* const here = &found[texel * expected.texelBytes];
        const auto* const there = expected.texel(texel);
        // Unknown texels may hold anything. Only known ones can fail.
        if (expected.states[texel] != TexelState::known ||
            std::memcmp(here, there, expected.texelBytes) == 0) {
            continue;
        }
        const auto text = [&](const std::uint8_t* texel) {
            return testing::PrintToString(Bytes(texel, texel + expected.texelBytes));
        };
        // The number is the image's position in `_images.all`, so the image must be an element of
        // it. With a width of 5, texel 13 is reported at 3, 2.
        FAIL() << "image " << &image - _images.all.data() << " format " << image.format.pixelFormat
               << " layer " << layer << " level " << level << " at " << texel % expected.width
               << ", " << texel / expected.width << ": " << text(here) << " instead of "
               << text(there) << '\n'
               << _text.str();
    }
}

// Counts must match exactly in all slots, also in those that this pass did not use, which should
// still have what earlier passes left.
void RandomPasses::compareVisibility() {
    const auto found = device->newBufferWithLength(8 * _pass.visible.size(), 0);
    _images.copy([&](auto& copies) {
        copies.copyFromBuffer(_images.buffer.get(), 0, found.get(), 0, found->length());
    });
    const auto* const pixels = static_cast<const std::uint64_t*>(found->contents());
    for (std::size_t slot = 0; slot < _pass.visible.size(); ++slot) {
        ASSERT_EQ(pixels[slot], _pass.visible[slot].pixels) << "visible " << slot << '\n'
                                                            << _text.str();
    }
}

void RandomPasses::compare() {
    if (_pass.hasVisibility) compareVisibility();
    for (const auto& target : _pass.targets) {
        // A fatal assertion ends only the inner compare, so the loop has to ask before it goes on.
        for (std::uint64_t layer = 0; layer < _pass.layerCount && !HasFatalFailure(); ++layer) {
            compare(*target.image, target.layer + layer, target.level);
            if (!target.resolve) continue;
            compare(*target.resolve, target.resolveLayer + layer, target.resolveLevel);
        }
    }
}

TEST_F(RandomPasses, LeaveTheSameInEachForm) {
    const auto seed = setting("SEED", 1), rounds = setting("ROUNDS", 6);
    const auto only = setting("FORM", 0);
    // 150 for each of up to three encoders. A form with more encoders and full lists would need
    // more of them.
    for (int i = 0; i < 450; ++i) _fillers.push_back(device->newBufferWithLength(65536, 0));
    for (auto round = seed; round < seed + rounds && !HasFailure(); ++round) {
        for (const auto& form : forms) {
            const auto number = &form - forms + 1;
            if (HasFailure() || (only != 0 && number != only)) continue;
            _text.str("");
            _text << "SEED=" << round << " FORM=" << number << ": " << form.name << '\n';
            _form = &form;
            // Each form starts from the same seed, so one form of one round can be repeated alone:
            // `SEED=5 ROUNDS=1 FORM=3` plays what the third form did in round 5.
            _random.seed(round);
            _images.make(form.isNext);
            // Expected counts and the buffer start from zero together, once for each form and not
            // for each pass, so that both carry over between passes.
            _pass.visible = {};
            _images.copy([&](auto& copies) {
                copies.fillBuffer(_images.buffer.get(), {0, 8 * _pass.visible.size()}, 0);
            });
            if (!HasFailure()) _pass.fillImages();
            // The eight passes share their images, so each starts from what the ones before it
            // left, and the arrays have to keep up.
            for (int pass = 0; pass < 8 && !HasFailure(); ++pass) {
                if (_images.below(2) == 0) _images.changePages();
                runPass();
                if (!HasFailure()) compare();
            }
        }
    }
    // With the usual six rounds, at least 37 pictures must have been compared. The bound does not
    // depend on how many forms ran, so it also holds for a single one.
    EXPECT_GT(_compared, 6u * rounds);
}

}  // namespace
}  // namespace Zarn
