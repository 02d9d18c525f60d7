/// Random work on memory that encoders share, ordered by just what the application says: fences,
/// barriers and, in the classic API, the tracking of resources. The GPU does everything else in any
/// order that it likes, so where one of these is lost, the memory shows it.
///
/// `SEED` chooses other work than the usual one, `ROUNDS` how much there is.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <functional>
#include <optional>
#include <random>
#include <sstream>
#include <utility>

#include "host/programs/gpu_image.h"
#include "platform/gantrel/argument_table.h"
#include "platform/gantrel/blit_encoder.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/compute_encoder.h"
#include "platform/gantrel/indirect.h"
#include "platform/gantrel/render_encoder.h"
#include "platform/gpu/pass_tiles.h"
#include "platform/gpu/stand_in.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"
#include "tests/device/new_device.h"
#include "tests/support/setting.h"

namespace Zarn {
namespace {

/// Textures of this size are compressed.
constexpr std::uint64_t side = 16, wordCount = side * side, byteCount = 4 * wordCount;
using Words = std::array<std::uint32_t, wordCount>;

/// 64 words in a buffer or a texture, or a command that waits for its execution.
struct SharedMemory {
    // Never set in version 4, where order() has to name each dependency between passes. In the
    // classic API it holds for indexes 0, 3, 6, 9 and 12, so buffers, textures and commands come
    // in both sorts.
    bool isTracked;
    Ref<GantrelTellanBuffer> buffer = {};
    Ref<GantrelTellanTexture> texture = {};
    Ref<GantrelTellanIndirectCommandBuffer> command = {};
    // What the memory has to hold once the encoded work is done, kept by compute() on the CPU in
    // the order of encoding. For the depth texture, these are the bits of floats.
    Words expected = {};
};

// They come in this order: buffers, textures, commands of compute passes, those that draw.
constexpr std::size_t firstTexture = 4, depth = 4, firstColor = 5, multisampled = 8,
                      firstCommand = 9, firstDraw = 12, memoryCount = 14;

// ---- Programs

struct Arguments {
    // As argumentsOf() fills it, this is 0 for a texture, and runMixWords() then reads image 0
    // instead.
    std::uint64_t from;  ///< 0: a texture
    std::uint64_t to;    ///< 0: pixels
    std::uint32_t number;
};

/// What passes clear it to.
constexpr float depthOf(std::uint8_t value) { return float(value) / 256; }

// The result is a 64-bit number that takes two words: slot 3 is in words 6 and 7. The triangle
// covers the whole target, so a draw adds 16 * 16 = 256, with a carry into the second word where
// needed. The slot must be below 128.
void countPixels(Words& results, std::size_t slot) {
    std::uint64_t count;
    std::memcpy(&count, &results[2 * slot], sizeof count);
    count += side * side;
    std::memcpy(&results[2 * slot], &count, sizeof count);
}

// Shows a wrong order, since the old value is multiplied: from 1, mixing in 2 and then 5 gives (1
// * 3 + 2) * 3 + 5 = 20, the other way round 26. Work done twice or not at all shows as well.
// Overflow wraps, as the words are unsigned.
constexpr std::uint32_t mixed(std::uint32_t old, std::uint32_t other, std::uint32_t number) {
    return old * 3 + other + number;
}

/// What programs are made for: a buffer at bind point 1, one that is not bound, or a texture.
enum Source { fromBuffer, fromAddress, fromTexture };

// The one program behind all mixing, whatever the stage. One launch does all 256 words, just as
// compute() counts one mix per work. The words of the source are copied before the first write, so
// source and destination may be the same: a word of 5 with number 1 becomes 5 * 3 + 5 + 1 = 21.
void runMixWords(platform::gpu::Launch& launch) {
    const auto arguments = launch.buffer<const Arguments>(0)[0];
    Words from;
    if (arguments.from != 0) {
        std::memcpy(from.data(), launch.bytes<const std::uint8_t>(arguments.from, byteCount),
                    byteCount);
    } else {
        host::GpuImage::read(launch, launch.imageStates[0])
            .copy(CopyDirection::read, {0, 0, side, side}, 0,
                  reinterpret_cast<std::uint8_t*>(from.data()), 4 * side);
    }
    // With an address, the launch writes memory and returns before it touches the tiles. Only the
    // fragment stage gets past this, for Kind::paint.
    if (arguments.to != 0) {
        const auto to = launch.at<std::uint32_t>(arguments.to);
        for (std::size_t i = 0; i < wordCount; ++i) to[i] = mixed(to[i], from[i], arguments.number);
        return;
    }
    // Mixes into the pixels of the target as they are in the tile, so what the pass loaded or
    // cleared is the old value. Word 17 is the pixel at x = 1, y = 1.
    for (std::uint32_t i = 0; i < wordCount; ++i) {
        auto* const texel = launch.tiles->at(i % side, i / side);
        std::uint32_t word;
        std::memcpy(&word, texel, sizeof word);
        word = mixed(word, from[i], arguments.number);
        std::memcpy(texel, &word, sizeof word);
    }
}

// ---- Work

enum class Kind {
    // The order of these matters: Work::stage() takes what comes after this one up to copyCommand
    // for blits, and kindNames is indexed by the value.
    mix,
    copy,
    fill,
    copyCommand,
    mixVertices,
    mixMeshes,
    mixPixels,
    // Mixes into the target of the pass. The destination is then a texture without an address,
    // which sends runMixWords() to the tiles.
    paint,
    count,  ///< pixels, for the visibility results of the pass
};
constexpr const char* kindNames[] = {"mix",          "copy",         "fill",
                                     "copy command", "mix vertices", "mix meshes",
                                     "mix pixels",   "paint",        "count"};

// The stages that have to be over, and those that wait for them, in the order in which the
// encoders take them.
struct Barrier {
    std::uint64_t after, before;
};
// An index into _fences with a stage: for an update, the one that has to be over; for a wait, the
// one that is held back.
struct FenceUse {
    std::size_t fence;
    std::uint64_t stage;
};

// One step of an encoder, as data. The any...() methods choose it, orderAll() adds what it waits
// for, compute() does it on the CPU and the encode() methods hand it to the GPU. All must read it
// alike, or the memory differs without any fault in the order.
struct Work {
    Kind kind;
    // Indexes into _memory. For copyCommand both are commands, and for count both are the buffer
    // of results.
    std::size_t from, to;
    // What a mix adds, the low byte that a fill writes, or the slot that a count uses.
    std::uint32_t number;
    // 0 can stand for none because memory 0 is a buffer.
    std::size_t command = 0;  ///< that does it, or none
    /// How the encoder learns of its buffers. The kernel does not see what is in a set.
    enum Use { bound, declared, inSet } use = bound;
    // Which variant of a program fits. A texture is always bound. A buffer is bound only if the
    // work is encoded directly: a command finds its buffers by address, even if its use is
    // `bound`, so use() has to declare them.
    Source source() const {
        return from >= firstTexture           ? fromTexture
               : use == bound && command == 0 ? fromBuffer
                                              : fromAddress;
    }
    bool isIdle = false;   ///< nothing is to be done, but the application orders others by it
    bool isTimed = false;  ///< its end is: dispatches behind it are in another record

    // What orders it.
    std::vector<FenceUse> waits = {}, updates = {};
    // The first are encoded ahead of this work against earlier passes, the second after it on
    // behalf of later passes, the third ahead of it against work of the same pass.
    std::vector<Barrier> barriersBefore = {}, barriersBehind = {}, barriersInside = {};

    // Relies on the order of Kind. What is left for the fragment stage is mixPixels, paint and
    // count.
    std::uint64_t stage() const {
        if (kind == Kind::mix) return TLQ4StagesDispatch;
        if (kind <= Kind::copyCommand) return TLQ4StagesBlit;
        if (kind == Kind::mixVertices) return TLQRenderStagesVertex;
        return kind == Kind::mixMeshes ? TLQRenderStagesMesh : TLQRenderStagesFragment;
    }
    bool isBeforePixels() const { return stage() != TLQRenderStagesFragment; }
    /// In which the command is read.
    std::uint64_t commandStages() const {
        // Wider than stage(): a command that mixes in its vertices is also read for the fragment
        // stage, so a copy onto that command must wait for both.
        if (kind == Kind::mix) return TLQ4StagesDispatch;
        return TLQRenderStagesVertex | TLQRenderStagesFragment;
    }
};

/// The work of an encoder. A parallel render pass has an encoder for each; in version 4, these go
/// on with the pass of the one before.
struct Pass {
    // anyPass() casts a number below 5 to this, and passNames is indexed by it, so a new kind has
    // to be added in all three places.
    enum Kind { blit, serial, concurrent, render, parallel } kind;
    // Asks commit() or commitNext() for another command buffer ahead of this pass.
    bool inNewCommandBuffer;
    // Index of the texture that the pass draws to. It means something only where draws() holds.
    std::size_t target = 0;
    std::vector<Work> work = {};
    // A byte for each channel of a color, or the argument of depthOf(). A pass that draws to the
    // depth texture needs it, since descriptorOf() always clears that one.
    std::optional<std::uint8_t> cleared = {};  ///< the target becomes this
    std::optional<std::size_t> results = {};   ///< where pixels are counted
    // Whether counting starts from 0 or goes on from what the buffer holds.
    bool clearsResults = false;

    bool draws() const { return kind == render || kind == parallel; }
};
constexpr const char* useNames[] = {"", ", declared", ", in a set"};
constexpr const char* passNames[] = {"blit", "serial", "concurrent", "render", "parallel"};

// Plays an application against a model of itself. run() chooses passes at random, orderAll() finds
// which of them touch the same memory and gives them fences or barriers, compute() works out the
// result in the order of encoding, commit() or commitNext() has the GPU do it, and compare() looks
// for differences. The other run...() methods write passes and barriers by hand for one case each
// and leave out orderAll().
class OrderedApplication {
public:
    // `isNext` chooses version 4 of the API for all that this object encodes.
    OrderedApplication(std::uint32_t seed, bool isNext);
    void run(std::uint32_t rounds);
    void runJoined(Pass::Kind kind);
    void runAroundIdle(Pass::Kind kind, Kind work);
    void runBehindTrackedIdle();
    void runAroundSamples();
    void runBeforeSamples();

private:
    // From 0 to end - 1; `end` must not be 0. Each call moves the generator on, also those made
    // while encoding, so one more or less of them anywhere changes all later work of the same
    // seed.
    std::uint64_t below(std::uint64_t end) { return _random() % end; }

    void makePrograms();
    void makeMemory();
    Ref<_TLQHeap> makeHeap(std::uint64_t options);
    Ref<GantrelTellanTexture> makeTexture(std::size_t memory, std::uint64_t options);
    Ref<GantrelTellanIndirectCommandBuffer> makeCommand(std::size_t memory, std::uint64_t options);

    Pass anyPass();
    Work anyWork(const Pass& pass);
    std::size_t anySource(const Pass& pass, bool isBound);
    // A copy or fill between memories that can be copied to each other. It also changes _commands
    // when it copies a command, so works must be encoded in the order in which they were chosen.
    Work anyCopy();
    /// The works of a pass that use some memory.
    struct Access {
        // The pass is an index into _passes, the others are indexes into its works. The target of
        // a pass is in use from its first work to its last, other memory in a single one.
        std::size_t pass, first, last;
        std::uint64_t stage;
        bool isSeen;  ///< by the kernel, which keeps the order of tracked memory
    };
    void order(const Access& earlier, const Access& later, bool isTracked);
    void orderAll();
    void compute(const Work& work);
    void compute(const Pass& pass);

    Arguments argumentsOf(const Work& work) const;
    template <class Encoder>
    void copyOrFill(Encoder& encoder, const Work& work);
    template <class Encoder>
    void begin(Encoder& encoder, const Work& work);
    template <class Encoder>
    void end(Encoder& encoder, const Work& work);
    template <class Encoder>
    void use(Encoder& encoder, const Work& work);
    template <class Encoder>
    void count(Encoder& encoder, const Work& work);
    void draw(GantrelTellanRenderCommandEncoder& encoder, const Work& work);
    void dispatch(GantrelTellanComputeCommandEncoder& encoder, const Work& work);
    void bind(const Work& work);
    void encode(GantrelTellanCommandBuffer& commands, const Pass& pass);
    void encode(GantrelTellan4RenderCommandEncoder& encoder, const Work& work);
    void encode(GantrelTellan4CommandBuffer& commands, const Pass& pass);
    Ref<TLQRenderPassDescriptor> descriptorOf(const Pass& pass);
    void commit();
    void commitNext();
    void compare();
    void repeatPasses();

    const bool _isNext;
    const Ref<ZarnFenworDevice> _device = newDevice();
    const Ref<GantrelTellanCommandQueue> _queue = _device->newCommandQueue();
    const Ref<GantrelTellan4CommandQueue> _queueNext = _device->newTLQ4CommandQueue();
    const Ref<GantrelTellanEvent> _done = _device->newSharedEvent();
    // The value that _done gets next is one more than this. As it grows with each commit, a wait
    // cannot end by the signal of an earlier round.
    std::uint64_t _commits = 0;
    std::mt19937 _random;
    std::vector<SharedMemory> _memory;
    /// What the commands do, by their place in the memory.
    std::array<Work, memoryCount> _commands;
    // Four for all passes of a round, so unrelated dependencies may use the same one.
    std::vector<Ref<GantrelTellanFence>> _fences;
    // The passes of the current round, in the order of encoding.
    std::vector<Pass> _passes;
    // Tells what a round did. It is shown only when the round fails.
    std::ostringstream _steps;

    const Ref<GantrelTellanResidencySet> _resident =
        _device->newResidencySetWithDescriptor(nullptr);
    // The first 64 * 14 = 896 bytes are set aside for the arguments of commands, which stay for
    // the life of this object. Behind them bind() puts those of the current round in version 4.
    const Ref<GantrelTellanBuffer> _arguments = _device->newBufferWithLength(1 << 14, 0);
    Ref<GantrelTellanBuffer> _indices, _numbers;  ///< of a triangle
    // Where bind() writes next.
    std::size_t _argumentBytes = 0;
    // Shared by all encoders of version 4 and changed between their draws and dispatches, so each
    // of these must take what the table holds when it is encoded.
    Ref<_TLQ4ArgumentTable> _table;
    // Passes with a depth target draw to these four samples per pixel and resolve them into the
    // depth texture.
    Ref<GantrelTellanTexture> _depthSamples;
    Ref<TLQCounterHeap> _times;
    /// By where the words come from.
    Ref<_TLQComputePipelineState> _mix[3];
    // Those in arrays are indexed by Source. The one for counting uses neither buffers nor
    // textures, so one is enough.
    Ref<_TLQRenderPipelineState> _vertices[3], _meshes[3], _pixels[3], _counts;
};

// Programs must come before memory, because makeCommand() puts their pipelines into the commands.
OrderedApplication::OrderedApplication(std::uint32_t seed, bool isNext)
    : _isNext(isNext), _random(seed) {
    for (int i = 0; i < 4; ++i) _fences.push_back(_device->newFence());
    makePrograms();
    makeMemory();
    const auto table = platform::make<TLQ4ArgumentTableDescriptor>();
    table->maxBufferBindCount = 3;
    table->maxTextureBindCount = 1;
    _table = _device->newArgumentTableWithDescriptor(table.get());
    TLQCounterHeapDescriptor times;
    times.entryCount = 1;
    _times = _device->newCounterHeapWithDescriptor(&times);
}

// Makes each pipeline three times, once per way to reach the source. All mixing stages run the
// same function and differ only in the bindings that they declare.
void OrderedApplication::makePrograms() {
    for (const auto source : {fromBuffer, fromAddress, fromTexture}) {
        // Describes runMixWords() for one stage. Bind point 0 has the arguments in all variants.
        // With fromAddress it is the only one, since the arguments hold both addresses.
        const auto mix = [&](const char* name, std::uint64_t type) {
            platform::FunctionDescription function{
                .name = name, .type = type, .buffers = {0}, .readOnlyBuffers = {0}};
            // Point 1 is the source and point 2 the destination. Only the destination is missing
            // from the read-only ones, so a binding there counts as a write.
            if (source == fromBuffer) {
                function.buffers = {0, 1, 2};
                function.readOnlyBuffers = {0, 1};
            } else if (source == fromTexture) {
                function.buffers = {0, 2};
                function.textures = {0};
            }
            function.writesColor = type == TLQFunctionTypeFragment;
            function.runs = runMixWords;
            return function;
        };
        // Besides the mixing stages there are two that do nothing to memory: "place" only covers
        // the target, and "leave" keeps its pixels. Paired with a mixing stage, they let just that
        // stage have an effect.
        const auto library =
            TLQLibrary::describe(_device, {mix("mix", TLQFunctionTypeKernel),
                                           mix("vertices", TLQFunctionTypeVertex),
                                           mix("meshes", TLQFunctionTypeMesh),
                                           mix("pixels", TLQFunctionTypeFragment),
                                           {.name = "place", .type = TLQFunctionTypeVertex},
                                           {.name = "leave",
                                            .type = TLQFunctionTypeFragment,
                                            .writesColor = true,
                                            .runs = [](platform::gpu::Launch&) {}}});
        const auto kernel = platform::make<TLQComputePipelineDescriptor>();
        // Commands are made with the fromAddress pipelines only, so the other variants do without
        // this.
        kernel->supportIndirectCommandBuffers = source == fromAddress;
        kernel->computeFunction = library->newFunctionWithName("mix");
        _mix[source] = _device->newComputePipelineStateWithDescriptor(kernel.get());
        const auto shapes = platform::make<TLQRenderPipelineDescriptor>();
        shapes->supportIndirectCommandBuffers = source == fromAddress;
        shapes->colorAttachments[0].pixelFormat = TLQPixelFormatRGBA8;
        // Uses the same descriptor again and changes only its two functions, so the format and the
        // support for commands hold for each pipeline made here.
        const auto drawsWith = [&](const char* vertices, const char* pixels) {
            shapes->vertexFunction = library->newFunctionWithName(vertices);
            shapes->fragmentFunction = library->newFunctionWithName(pixels);
            return _device->newRenderPipelineStateWithDescriptor(shapes.get());
        };
        _vertices[source] = drawsWith("vertices", "leave");
        _pixels[source] = drawsWith("place", "pixels");
        // Made anew in each turn of the loop. The last one stays, and as neither function depends
        // on the source, it does not matter which.
        _counts = drawsWith("place", "leave");
        const auto meshes = platform::make<TLQMeshRenderPipelineDescriptor>();
        meshes->colorAttachments[0].pixelFormat = TLQPixelFormatRGBA8;
        meshes->meshFunction = library->newFunctionWithName("meshes");
        _meshes[source] = _device->newRenderPipelineStateWithMeshDescriptor(meshes.get());
    }
}

// Fills _memory in the order that the constants give. Buffers must exist before commands, since a
// command stores the addresses of two of them.
void OrderedApplication::makeMemory() {
    constexpr std::uint64_t ownResource = 65536;  // smaller ones share theirs
    for (std::size_t i = 0; i < memoryCount; ++i) {
        auto& memory = _memory.emplace_back(SharedMemory{!_isNext && i % 3 == 0});
        const auto options = TLQResourceOptionsWithHazardTrackingMode(
            0, memory.isTracked ? TLQHazardTrackingModeTracked : TLQHazardTrackingModeUntracked);
        // Random words make it unlikely that a wrong order gives the right result by chance. For
        // commands they are not used.
        for (auto& word : memory.expected) word = std::uint32_t(_random());
        if (i < firstTexture) {
            // The later ones lie in heaps, which have an order as a whole.
            memory.buffer = i < 2 ? _device->newBufferWithLength(ownResource, options)
                                  : makeHeap(options)->newBufferWithLength(ownResource, options);
            std::memcpy(memory.buffer->contents(), memory.expected.data(), byteCount);
            _resident->addAllocation(memory.buffer.get());
        } else if (i < firstCommand) {
            memory.texture = makeTexture(i, options);
            _resident->addAllocation(memory.texture.get());
            if (i == multisampled) continue;  // the first round fills it
            memory.texture->replaceRegion({{}, {side, side, 1}}, 0, 0, memory.expected.data(),
                                          4 * side, 0);
        } else {
            memory.command = makeCommand(i, options);
        }
    }
    for (auto* const buffer : {&_indices, &_numbers}) {
        *buffer = _device->newBufferWithLength(ownResource, 0);
    }
    // Three indices, one instance and no offsets, which the indirect draw in draw() reads from
    // this buffer.
    constexpr std::uint32_t triangle[] = {3, 1, 0, 0, 0};
    std::memcpy(_numbers->contents(), triangle, sizeof triangle);
    _resident->addAllocation(_arguments.get());
    // Comes after the last addition, those in makeTexture() included, so that the set has all of
    // them when it is used.
    _resident->commit();
    _queueNext->addResidencySet(_resident.get());
}

Ref<_TLQHeap> OrderedApplication::makeHeap(std::uint64_t options) {
    const auto descriptor = platform::make<TLQHeapDescriptor>();
    // 131072 bytes for a single buffer of 65536. Each such buffer has a heap to itself.
    descriptor->size = 1 << 17;
    descriptor->resourceOptions = options;
    return _device->newHeapWithDescriptor(descriptor.get());
}

Ref<GantrelTellanTexture> OrderedApplication::makeTexture(std::size_t memory,
                                                          std::uint64_t options) {
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = TLQPixelFormatRGBA8;
    descriptor->width = descriptor->height = side;
    descriptor->usage = TLQTextureUsageRenderTarget | TLQTextureUsageShaderRead;
    descriptor->resourceOptions = options;
    // 8 * 8 pixels with four samples of 4 bytes are 1024 bytes, as many as in 16 * 16 pixels with
    // one. So these samples can be copied from and to the same buffers.
    if (memory == multisampled) {
        descriptor->textureType = TLQTextureType2DMultisample;
        descriptor->width = descriptor->height = side / 2;
        descriptor->sampleCount = 4;
    } else if (memory == depth) {
        descriptor->pixelFormat = TLQPixelFormatDepth32;
        // A copy, so that the descriptor itself still describes one sample per pixel when it makes
        // the texture below.
        const auto samples = descriptor->copy();
        samples->textureType = TLQTextureType2DMultisample;
        samples->sampleCount = 4;
        samples->resourceOptions = TLQResourceOptionsStorageModePrivate;
        _depthSamples = _device->newTextureWithDescriptor(samples.get());
        _resident->addAllocation(_depthSamples.get());
    }
    return _device->newTextureWithDescriptor(descriptor.get());
}

// Makes a buffer for one command and encodes a random mix of two buffers into it. _commands
// remembers what it does, so that anyWork() can treat its execution like other work.
Ref<GantrelTellanIndirectCommandBuffer> OrderedApplication::makeCommand(std::size_t memory,
                                                                        std::uint64_t options) {
    const auto descriptor = platform::make<TLQIndirectCommandBufferDescriptor>();
    const bool draws = memory >= firstDraw;
    descriptor->commandTypes =
        draws ? TLQIndirectCommandTypeDraw : TLQIndirectCommandTypeDispatchThreads;
    descriptor->maxKernelBufferBindCount = descriptor->maxVertexBufferBindCount =
        descriptor->maxFragmentBufferBindCount = 3;
    const auto commands =
        _device->newIndirectCommandBufferWithDescriptor(descriptor.get(), 1, options);

    // The numbers are drawn from left to right, as braces guarantee, so a seed gives the same
    // commands everywhere. Source and destination may be the same buffer.
    auto& work = _commands[memory] = {Kind::mix, below(firstTexture), below(firstTexture),
                                      std::uint32_t(_random())};
    // Command 12 mixes in its pixels and command 13 in its vertices.
    if (draws) work.kind = memory % 2 ? Kind::mixVertices : Kind::mixPixels;
    const auto arguments = argumentsOf(work);
    // From 9 * 64 = 576 to 13 * 64 = 832, below where bind() starts. A copied command still points
    // to the place of the one that it was copied from, so these arguments must not change later.
    const auto place = 64 * memory;
    std::memcpy(static_cast<std::uint8_t*>(_arguments->contents()) + place, &arguments,
                sizeof arguments);
    if (draws) {
        const auto command = commands->indirectRenderCommandAtIndex(0);
        const auto& pipelines = work.kind == Kind::mixVertices ? _vertices : _pixels;
        command->setRenderPipelineState(pipelines[fromAddress].get());
        // Both stages get the arguments, though only one of them mixes. The other is "place" or
        // "leave".
        command->setVertexBuffer(_arguments.get(), place, 0);
        command->setFragmentBuffer(_arguments.get(), place, 0);
        command->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3, 1, 0);
    } else {
        const auto command = commands->indirectComputeCommandAtIndex(0);
        command->setComputePipelineState(_mix[fromAddress].get());
        command->setKernelBuffer(_arguments.get(), place, 0);
        command->concurrentDispatchThreads({1, 1, 1}, {1, 1, 1});
    }
    return commands;
}

// ---- What is to be done

Work OrderedApplication::anyCopy() {
    // One time in five, a command is copied. Both must be of one group, 9 to 11 or 12 to 13, since
    // one group dispatches and the other draws. If the same command is drawn twice, an ordinary
    // copy or a fill follows instead.
    if (below(5) == 0) {
        const bool draws = below(2);
        const auto first = draws ? firstDraw : firstCommand,
                   count = draws ? memoryCount - firstDraw : firstDraw - firstCommand;
        const auto from = first + below(count), to = first + below(count);
        if (from != to) {
            // Takes effect at once for works chosen from here on, while works chosen earlier hold
            // their own copy of what the command did before.
            _commands[to] = _commands[from];
            return {Kind::copyCommand, from, to, 0};
        }
    }
    const auto from = below(firstCommand), to = below(firstCommand);
    const auto isColor = [](std::size_t memory) {
        return memory >= firstColor && memory < multisampled;
    };
    // One side must be a buffer, or both must be color textures with one sample. From 4 to 6, for
    // example, depth would go to color, so memory 6 is filled instead.
    const bool fits = from < firstTexture || to < firstTexture || (isColor(from) && isColor(to));
    const auto number = std::uint32_t(_random());
    if (from != to && fits) return {Kind::copy, from, to, number};
    // The depth texture is not filled; buffer 0 takes its place.
    return {Kind::fill, from, to == depth ? 0 : to, number};
}

/// The results of a pass are its own, and what it draws to cannot be read.
std::size_t OrderedApplication::anySource(const Pass& pass, bool isBound) {
    // Draws again until the memory is allowed. At most one of the four buffers is ruled out, so
    // there is something left to find. Where the pass has no results, the comparison with the
    // empty optional is true and rules out nothing.
    for (;;) {
        // Unbound memory is reached by its address, which only buffers have here. Bound memory may
        // also be a color texture.
        const auto memory = below(isBound ? multisampled : firstTexture);
        if (memory != depth && memory != pass.target && memory != pass.results) return memory;
    }
}

// Chooses a single work that the encoder of this pass can do. In version 4 the compute encoder
// also copies, so half of its works are copies.
Work OrderedApplication::anyWork(const Pass& pass) {
    if (pass.kind == Pass::blit || (_isNext && !pass.draws() && below(2))) return anyCopy();
    const auto use = _isNext ? Work::bound : Work::Use(below(3));
    // One time in four, a command is executed. The work takes over its source, destination and
    // kind. If it would touch the results of the pass, it is dropped and an ordinary work is
    // chosen.
    if (below(4) == 0) {
        const auto command = pass.draws() ? firstDraw + below(memoryCount - firstDraw)
                                          : firstCommand + below(firstDraw - firstCommand);
        auto work = _commands[command];
        work.command = command;
        work.use = use;
        if (work.from != pass.results && work.to != pass.results) return work;
    }
    Work work{Kind::mix, anySource(pass, use == Work::bound), anySource(pass, false),
              std::uint32_t(_random())};
    work.use = use;
    if (!pass.draws()) return work;
    constexpr Kind kinds[] = {Kind::mixVertices, Kind::mixMeshes, Kind::mixPixels, Kind::paint};
    // A pass with a depth target has no color to paint, so the last kind is left out for it.
    work.kind = kinds[below(pass.target == depth ? 3 : 4)];
    if (work.kind == Kind::paint) work.to = pass.target;
    // Takes the place of the work chosen above. Naming the results as both source and destination
    // makes orderAll() see one write. The slot is below 128, as each takes two of the 256 words.
    if (pass.results && below(2)) {
        return {Kind::count, *pass.results, *pass.results, std::uint32_t(below(wordCount / 2))};
    }
    return work;
}

// Chooses a pass with one to three works. Its target and results must be settled before the works,
// because anySource() keeps away from both.
Pass OrderedApplication::anyPass() {
    Pass pass{Pass::Kind(below(5)), below(3) == 0};
    // Version 4 has one encoder for dispatches and copies, and it keeps no order by itself.
    if (_isNext && !pass.draws()) pass.kind = Pass::concurrent;
    if (pass.draws()) {
        pass.target = depth + below(multisampled - depth);
        // The depth texture is always cleared, as descriptorOf() never loads it.
        if (pass.target == depth || below(3) == 0) pass.cleared = std::uint8_t(_random());
        if (below(3) == 0) pass.results = below(firstTexture);
        pass.clearsResults = below(2);
    }
    // A third of the cleared passes have nothing but idle work, so the clear is all that others
    // can wait for.
    const bool onlyClears = pass.cleared && below(3) == 0;
    for (auto works = 1 + below(3); works > 0; --works) {
        auto& work = pass.work.emplace_back(anyWork(pass));
        // A copy of a command is never idle, because anyCopy() has already noted its effect in
        // _commands.
        work.isIdle = work.kind != Kind::copyCommand && (onlyClears || below(4) == 0);
        work.isTimed = pass.kind == Pass::concurrent && _isNext && below(4) == 0;
    }
    // No vertices wait for pixels of the same pass, unless a barrier splits it.
    if (pass.kind == Pass::parallel) {
        // Each work gets an encoder of its own here. The partition is stable, so works of the same
        // group keep their order, and orderAll() sees the final one.
        std::stable_partition(pass.work.begin(), pass.work.end(),
                              std::mem_fn(&Work::isBeforePixels));
    }
    return pass;
}

/// Says that the later one waits, in one of the ways that there are.
void OrderedApplication::order(const Access& earlier, const Access& later, bool isTracked) {
    // The end of the earlier access and the start of the later one carry the order. The two can be
    // works of the same pass.
    auto& first = _passes[earlier.pass].work[earlier.last];
    auto& second = _passes[later.pass].work[later.first];
    const Barrier barrier{earlier.stage, later.stage};
    // Notes the same fence on both sides: the earlier work updates it after its stage, the later
    // one waits with its own stage.
    const auto useFence = [&] {
        const auto fence = below(_fences.size());
        first.updates.push_back({fence, earlier.stage});
        second.waits.push_back({fence, later.stage});
    };
    // Serial and blit passes keep the order of their works, so nothing is added for them. The
    // works of a parallel pass are in separate encoders and need a fence; concurrent and render
    // passes need a barrier between works.
    if (earlier.pass == later.pass) {
        const auto kind = _passes[earlier.pass].kind;
        if (kind == Pass::parallel && earlier.last != later.first) useFence();
        if (kind == Pass::concurrent || kind == Pass::render) {
            second.barriersInside.push_back(barrier);
        }
        return;
    }
    // The kernel keeps this order only if it sees both sides. A tracked buffer that one side uses
    // through a set, or that an idle work merely names, still needs a fence or a barrier.
    if (isTracked && earlier.isSeen && later.isSeen) return;
    constexpr const char* ways[] = {"a fence", "its barrier", "the earlier one's barrier"};
    // The third way is for version 4 only, because the classic encoders have no barrier that
    // speaks for later passes.
    const auto way = below(_isNext ? 3 : 2);
    if (way == 0) useFence();
    if (way == 1) second.barriersBefore.push_back(barrier);
    if (way == 2) first.barriersBehind.push_back(barrier);
    _steps << "  " << earlier.pass << " before " << later.pass << " by " << ways[way] << '\n';
}

// Walks through the works in their order and remembers for each memory the last write and the
// reads since then. The passes must be complete, since their works are changed in place. It starts
// afresh in each round, which is enough because a round has ended before the next one begins.
void OrderedApplication::orderAll() {
    struct Uses {
        std::optional<Access> write;
        std::vector<Access> reads;
    };
    std::vector<Uses> all(_memory.size());
    // Waits for the last write, not for other reads. Reads of the same memory may overlap.
    const auto read = [&](std::size_t memory, const Access& access) {
        auto& [write, reads] = all[memory];
        if (write) order(*write, access, _memory[memory].isTracked);
        reads.push_back(access);
    };
    // Waits for all reads since the last write. It names that write only if there were no reads:
    // with a write in pass 0, a read in 1 and a write in 2, pass 2 waits for 0 by way of 1. So the
    // order has to hold across such chains.
    const auto write = [&](std::size_t memory, const Access& access) {
        auto& uses = all[memory];
        for (const auto& earlier : uses.reads) order(earlier, access, _memory[memory].isTracked);
        if (uses.write && uses.reads.empty()) {
            order(*uses.write, access, _memory[memory].isTracked);
        }
        uses = {access, {}};
    };
    for (std::size_t i = 0; i < _passes.size(); ++i) {
        const auto& pass = _passes[i];
        if (pass.draws()) {
            // The target counts as written by the fragment stage of the whole pass, even if
            // nothing is painted, since loading, clearing and storing touch it. The kernel always
            // sees it. This needs at least one work in the pass.
            write(pass.target, {i, 0, pass.work.size() - 1, TLQRenderStagesFragment, true});
        }
        for (std::size_t j = 0; j < pass.work.size(); ++j) {
            const auto work = pass.work[j];
            // An idle work is ordered like any other, but the kernel learns nothing of its memory,
            // so tracking cannot take over its order.
            const Access access{i, j, j, work.stage(), work.use != Work::inSet && !work.isIdle};
            // The command is read in stages of its own and is handed to the encoder directly, so
            // it counts as seen even if its buffers are not.
            if (work.command) read(work.command, {i, j, j, work.commandStages(), true});
            // A fill reads nothing. If source and destination are the same, the write below covers
            // both.
            if (work.kind != Kind::fill && work.from != work.to) read(work.from, access);
            // Painting is left out, because the write of the target above stands for it.
            if (work.kind != Kind::paint) write(work.to, access);
        }
    }
}

// Does on the CPU what runMixWords(), copyOrFill() or a counting draw does on the GPU. A copied
// command is already noted in _commands, and idle work changes nothing.
void OrderedApplication::compute(const Work& work) {
    if (work.kind == Kind::copyCommand || work.isIdle) return;
    // A copy, as in runMixWords(), for works whose source is also their destination.
    const auto from = _memory[work.from].expected;
    auto& to = _memory[work.to].expected;
    if (work.kind == Kind::count) return countPixels(to, work.number);
    for (std::size_t i = 0; i < wordCount; ++i) {
        if (work.kind == Kind::fill) {
            // Repeats the low byte: 0x1AB fills each word with 0xABABABAB.
            to[i] = (work.number & 0xFF) * 0x01010101;
        } else {
            to[i] = work.kind == Kind::copy ? from[i] : mixed(to[i], from[i], work.number);
        }
    }
}

// Must be called for the passes in the order of encoding, as each starts from what the one before
// left.
void OrderedApplication::compute(const Pass& pass) {
    if (pass.cleared) {
        const auto value = *pass.cleared;
        // 64 becomes the bits of 0.25 for depth, and 0x40404040 for color. Division by 256 is
        // exact in a float, so the bits can be compared.
        _memory[pass.target].expected.fill(pass.target == depth
                                               ? std::bit_cast<std::uint32_t>(depthOf(value))
                                               : value * 0x01010101u);
    }
    // Sets the slots to 0 before any work runs, not at each count. Two counts in the same slot of
    // one pass give 512, not 256. Slots without a count in this pass keep their words.
    for (const auto& work : pass.work) {
        if (work.kind != Kind::count || work.isIdle || !pass.clearsResults) continue;
        auto& results = _memory[work.to].expected;
        results[2 * work.number] = results[2 * work.number + 1] = 0;
    }
    for (const auto& work : pass.work) compute(work);
}

// ---- Encoding

template <class Encoder>
void OrderedApplication::copyOrFill(Encoder& encoder, const Work& work) {
    const auto &from = _memory[work.from], &to = _memory[work.to];
    // Encodes a fill with an empty range, so the encoder gets a command but no memory changes.
    if (work.isIdle) return encoder.fillBuffer(_memory[0].buffer.get(), {}, 0);
    if (work.kind == Kind::copyCommand) {
        return encoder.copyIndirectCommandBuffer(from.command.get(), {0, 1}, to.command.get(), 0);
    }
    const bool hasSamples = work.from == multisampled || work.to == multisampled;
    // With samples, 1024 bytes are 8 rows of 8 pixels with 16 bytes each, 128 to a row. Without
    // them, they are 16 rows of 16 pixels with 4 bytes each, 64 to a row.
    const auto width = hasSamples ? side / 2 : side, texel = byteCount / width / width;
    const TLQSize size{width, width, 1};
    if (work.kind == Kind::fill) {
        const auto value = std::uint8_t(work.number);
        if (to.buffer) return encoder.fillBuffer(to.buffer.get(), {0, byteCount}, value);
        const std::array<std::uint8_t, 4> bytes{value, value, value, value};
        // Asks the texture itself. The width above is also halved when only the source has
        // samples, and a fill names a source that it does not use.
        const auto length = to.texture->width();
        encoder.fillTexture(to.texture.get(), 0, 0, {{}, {length, length, 1}}, bytes.data(),
                            bytes.size());
    } else if (from.buffer && to.buffer) {
        encoder.copyFromBuffer(from.buffer.get(), 0, to.buffer.get(), 0, byteCount);
    } else if (from.buffer) {
        encoder.copyFromBuffer(from.buffer.get(), 0, width * texel, byteCount, size,
                               to.texture.get(), 0, 0, {});
    } else if (to.buffer) {
        encoder.copyFromTexture(from.texture.get(), 0, 0, {}, size, to.buffer.get(), 0,
                                width * texel, byteCount);
    } else {
        encoder.copyFromTexture(from.texture.get(), 0, 0, {}, size, to.texture.get(), 0, 0, {});
    }
}

// Translates a pass into attachments. It may draw a random number, so each call moves the
// generator on.
Ref<TLQRenderPassDescriptor> OrderedApplication::descriptorOf(const Pass& pass) {
    auto descriptor = platform::make<TLQRenderPassDescriptor>();
    const auto value = pass.cleared.value_or(0);
    if (pass.target == depth) {
        auto& target = descriptor->depthAttachment;
        target.texture = _depthSamples;
        target.resolveTexture = _memory[depth].texture;
        target.clearDepth = depthOf(value);
        target.loadAction = TLQLoadActionClear;
        // Where samples are stored, too, another record resolves them.
        target.storeAction = below(2) ? TLQStoreActionResolve : TLQStoreActionStoreAndResolve;
    } else {
        auto& target = descriptor->colorAttachments[0];
        target.texture = _memory[pass.target].texture;
        // An 8-bit channel turns this back into the same byte: 51 / 255 is 0.2, which is stored as
        // 51.
        target.clearColor.fill(double(value) / 255);
        // Without a clear, the old pixels are loaded, because compute() mixes paint with them and
        // lets other draws keep them.
        target.loadAction = pass.cleared ? TLQLoadActionClear : TLQLoadActionLoad;
        target.storeAction = TLQStoreActionStore;
    }
    if (pass.results) descriptor->visibilityResultBuffer = _memory[*pass.results].buffer;
    descriptor->clearVisibilityResults = pass.clearsResults;
    return descriptor;
}

// A texture has no buffer and so gets the address 0, by which runMixWords() knows it. Painting
// texture 5 from buffer 2, for example, gives an address and a 0.
Arguments OrderedApplication::argumentsOf(const Work& work) const {
    const auto &from = _memory[work.from].buffer, &to = _memory[work.to].buffer;
    return {from ? from->gpuAddress() : 0, to ? to->gpuAddress() : 0, work.number};
}

/// What each kind of encoder knows of stages and options.
template <class Encoder>
void OrderedApplication::begin(Encoder& encoder, const Work& work) {
    // Has to come before the work itself. The stage is passed on where the encoder takes one; the
    // others wait as a whole.
    for (const auto& [number, stage] : work.waits) {
        auto* const fence = _fences[number].get();
        if constexpr (requires { encoder.waitForFence(fence, 0); }) {
            encoder.waitForFence(fence, stage);
        } else {
            encoder.waitForFence(fence);
        }
    }
    for (const auto& [after, before] : work.barriersBefore) {
        if constexpr (requires { encoder.barrierAfterQueueStages(0, 0, 0); }) {
            // The last argument varies at random, and the order has to hold with each value.
            encoder.barrierAfterQueueStages(after, before, below(3));
        } else {
            encoder.barrierAfterQueueStages(after, before);
        }
    }
    // Takes the most exact barrier that the encoder offers. One that has none of the three skips
    // the entry without notice; order() puts none into blit passes.
    for (const auto& [after, before] : work.barriersInside) {
        if constexpr (requires { encoder.barrierAfterEncoderStages(0, 0, 0); }) {
            encoder.barrierAfterEncoderStages(after, before, below(3));
        } else if constexpr (requires { encoder.memoryBarrierWithScope(1, 0, 0); }) {
            encoder.memoryBarrierWithScope(1, after, before);
        } else if constexpr (requires { encoder.memoryBarrierWithScope(1); }) {
            encoder.memoryBarrierWithScope(1);
        }
    }
}

// Follows the work, so that fences and barriers cover it. Each part is compiled only for encoders
// that have the method, and the others draw no random number for it.
template <class Encoder>
void OrderedApplication::end(Encoder& encoder, const Work& work) {
    for (const auto& [number, stage] : work.updates) {
        auto* const fence = _fences[number].get();
        if constexpr (requires { encoder.updateFence(fence, 0); }) {
            encoder.updateFence(fence, stage);
        } else {
            encoder.updateFence(fence);
        }
    }
    // Only version 4 gets entries here from order(). A classic encoder would ignore them.
    if constexpr (requires { encoder.barrierAfterStages(0, 0, 0); }) {
        for (const auto& [after, before] : work.barriersBehind) {
            encoder.barrierAfterStages(after, before, below(3));
        }
    }
    if constexpr (requires { encoder.insertSplit(); }) {
        // Splits the encoder at random places, and the order has to survive this.
        if (below(4) == 0) encoder.insertSplit();
    }
    if constexpr (requires { encoder.writeTimestampWithGranularity(0, nullptr, 0); }) {
        constexpr std::uint64_t precise = 1;
        if (work.isTimed) encoder.writeTimestampWithGranularity(precise, _times.get(), 0);
    }
}

/// What is not bound.
template <class Encoder>
void OrderedApplication::use(Encoder& encoder, const Work& work) {
    // Makes all shared memory available at once, without naming what this work uses.
    if (work.use == Work::inSet) return encoder.useResidencySet(_resident.get());
    auto *const from = _memory[work.from].buffer.get(), *const to = _memory[work.to].buffer.get();
    constexpr auto both = TLQResourceUsageRead | TLQResourceUsageWrite;
    if constexpr (requires { encoder.useResource(to, both, 0); }) {
        // The source is a buffer here, because textures are never reached by address. If it lies
        // in a heap, the heap is declared instead of the buffer.
        from->heap() ? encoder.useHeap(from->heap(), work.stage())
                     : encoder.useResource(from, TLQResourceUsageRead, work.stage());
        // Missing when the work paints, since its destination is a texture.
        if (to) encoder.useResource(to, both, work.stage());
    } else {
        encoder.useResource(from, TLQResourceUsageRead);
        encoder.useResource(to, both);
    }
}

/// A draw that counts pixels does nothing else.
template <class Encoder>
void OrderedApplication::count(Encoder& encoder, const Work& work) {
    encoder.setRenderPipelineState(_counts.get());
    // Slot 3 is at byte 24, the words 6 and 7 that countPixels() changes.
    encoder.setVisibilityResultMode(TLQVisibilityResultModeCounting, 8 * work.number);
    encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    // Otherwise the next draws of the encoder would count into this slot, too.
    encoder.setVisibilityResultMode(TLQVisibilityResultModeOff, 0);
}

// Encodes one work completely, its waits and updates included, unlike dispatch(), whose caller
// does these. An idle work still sets its state and keeps its place in the order, but draws
// nothing.
void OrderedApplication::draw(GantrelTellanRenderCommandEncoder& encoder, const Work& work) {
    begin(encoder, work);
    constexpr std::array<std::uint8_t, 4096> filler{};  // the rest goes to other blocks of memory
    if (below(4) == 0) encoder.setVertexBytes(filler.data(), filler.size(), 3);
    if (work.kind == Kind::count) {
        // Even without the draw, end() must follow, as others may wait for this work.
        if (!work.isIdle) count(encoder, work);
        return end(encoder, work);
    }
    const auto source = work.source();
    if (source == fromAddress) use(encoder, work);
    const auto arguments = argumentsOf(work);
    const auto &from = _memory[work.from], &to = _memory[work.to];
    // Asked before the kind, because the work of a command also has the kind mixVertices or
    // mixPixels. The arguments are declared here since the command reaches them without a binding
    // in this encoder. An idle one executes an empty range.
    if (work.command) {
        encoder.useResource(_arguments.get(), TLQResourceUsageRead);
        encoder.executeCommandsInBuffer(_memory[work.command].command.get(),
                                        {0, work.isIdle ? 0u : 1u});
    } else if (work.kind == Kind::mixVertices) {
        encoder.setRenderPipelineState(_vertices[source].get());
        encoder.setVertexBytes(&arguments, sizeof arguments, 0);
        encoder.setVertexTexture(from.texture.get(), 0);
        // What is bound must agree with the bindings of the variant in makePrograms(): source at
        // 1, destination at 2. With fromAddress neither is bound, and use() has declared them.
        if (source == fromBuffer) encoder.setVertexBuffer(from.buffer.get(), 0, 1);
        if (source != fromAddress) encoder.setVertexBuffer(to.buffer.get(), 0, 2);
    } else if (work.kind == Kind::mixMeshes) {
        encoder.setRenderPipelineState(_meshes[source].get());
        encoder.setMeshBytes(&arguments, sizeof arguments, 0);
        encoder.setMeshTexture(from.texture.get(), 0);
        if (source == fromBuffer) encoder.setMeshBuffer(from.buffer.get(), 0, 1);
        if (source != fromAddress) encoder.setMeshBuffer(to.buffer.get(), 0, 2);
        if (!work.isIdle) encoder.drawMeshThreadgroups({1, 1, 1}, {}, {1, 1, 1});
    } else {
        encoder.setRenderPipelineState(_pixels[source].get());
        encoder.setFragmentBytes(&arguments, sizeof arguments, 0);
        encoder.setFragmentTexture(from.texture.get(), 0);
        if (source == fromBuffer) encoder.setFragmentBuffer(from.buffer.get(), 0, 1);
        if (source != fromAddress) encoder.setFragmentBuffer(to.buffer.get(), 0, 2);
    }
    // Meshes have been drawn in their branch and commands executed in theirs. What is left shares
    // one draw, whose numbers come from a buffer.
    const bool hasDrawn = work.command || work.kind == Kind::mixMeshes || work.isIdle;
    if (!hasDrawn) {
        encoder.drawIndexedPrimitivesIndirectBuffer(TLQPrimitiveTypeTriangle, TLQIndexTypeUInt16,
                                                    _indices.get(), 0, _numbers.get(), 0);
    }
    end(encoder, work);
}

// Expects the caller to call begin() and end() around it. An idle command is executed with an
// empty range; other idle work encodes nothing.
void OrderedApplication::dispatch(GantrelTellanComputeCommandEncoder& encoder, const Work& work) {
    const auto source = work.source();
    if (source == fromAddress) use(encoder, work);
    if (work.command) {
        encoder.useResource(_arguments.get(), TLQResourceUsageRead);
        return encoder.executeCommandsInBuffer(_memory[work.command].command.get(),
                                               {0, work.isIdle ? 0u : 1u});
    }
    if (work.isIdle) return;
    const auto arguments = argumentsOf(work);
    const auto &from = _memory[work.from], &to = _memory[work.to];
    encoder.setComputePipelineState(_mix[source].get());
    encoder.setBytes(&arguments, sizeof arguments, 0);
    encoder.setTexture(from.texture.get(), 0);
    if (source == fromBuffer) encoder.setBuffer(from.buffer.get(), 0, 1);
    if (source != fromAddress) encoder.setBuffer(to.buffer.get(), 0, 2);
    encoder.dispatchThreads({1, 1, 1}, {1, 1, 1});
}

// Encodes a pass for the classic API, which has an encoder for each kind. The encoder must end
// before the next pass begins one on the same command buffer.
void OrderedApplication::encode(GantrelTellanCommandBuffer& commands, const Pass& pass) {
    if (pass.kind == Pass::blit) {
        const auto encoder = commands.blitCommandEncoder();
        for (const auto& work : pass.work) {
            begin(*encoder, work);
            copyOrFill(*encoder, work);
            end(*encoder, work);
        }
        encoder->endEncoding();
    } else if (pass.kind == Pass::render) {
        const auto encoder = commands.renderCommandEncoderWithDescriptor(descriptorOf(pass).get());
        for (const auto& work : pass.work) draw(*encoder, work);
        encoder->endEncoding();
    } else if (pass.kind == Pass::parallel) {
        const auto parallel =
            commands.parallelRenderCommandEncoderWithDescriptor(descriptorOf(pass).get());
        // A copy, because its barriers may be moved out below, while repeatPasses() encodes the
        // same pass again.
        for (auto work : pass.work) {
            // The parallel encoder may speak for all, also when they have done their work.
            const auto forAll =
                below(2) ? std::exchange(work.barriersBefore, {}) : std::vector<Barrier>();
            const auto encoder = parallel->renderCommandEncoder();
            draw(*encoder, work);
            if (below(4) == 0) encoder->insertSplit();
            encoder->endEncoding();
            for (const auto& [after, before] : forAll) {
                parallel->barrierAfterQueueStages(after, before);
            }
        }
        parallel->endEncoding();
    } else {
        const auto encoder = commands.computeCommandEncoderWithDispatchType(
            pass.kind == Pass::serial ? TLQDispatchTypeSerial : TLQDispatchTypeConcurrent);
        for (const auto& work : pass.work) {
            begin(*encoder, work);
            dispatch(*encoder, work);
            end(*encoder, work);
        }
        encoder->endEncoding();
    }
}

// Gives the next work of version 4 its arguments by way of the table. Each work gets 24 fresh
// bytes, since the GPU reads them only after the commit. Six passes with three works each need 432
// bytes behind the first 896, far less than the 16384 that there are.
void OrderedApplication::bind(const Work& work) {
    const auto arguments = argumentsOf(work);
    std::memcpy(static_cast<std::uint8_t*>(_arguments->contents()) + _argumentBytes, &arguments,
                sizeof arguments);
    _table->setAddress(_arguments->gpuAddress() + _argumentBytes, 0);
    const auto& texture = _memory[work.from].texture;
    if (texture) _table->setTexture(texture->uniqueIdentifier(), 0);
    _argumentBytes += sizeof arguments;
}

void OrderedApplication::encode(GantrelTellan4RenderCommandEncoder& encoder, const Work& work) {
    begin(encoder, work);
    if (work.kind == Kind::count) {
        if (!work.isIdle) count(encoder, work);
        return end(encoder, work);
    }
    // The table gets no addresses for points 1 and 2, so a work with buffers takes the variant
    // that finds both in its arguments.
    const auto source = work.source() == fromTexture ? fromTexture : fromAddress;
    bind(work);
    encoder.setArgumentTable(_table.get(),
                             TLQRenderStagesVertex | TLQRenderStagesMesh | TLQRenderStagesFragment);
    if (work.command) {
        encoder.executeCommandsInBuffer(_memory[work.command].command.get(),
                                        {0, work.isIdle ? 0u : 1u});
    } else if (work.kind == Kind::mixMeshes) {
        encoder.setRenderPipelineState(_meshes[source].get());
        if (!work.isIdle) encoder.drawMeshThreadgroups({1, 1, 1}, {}, {1, 1, 1});
    } else {
        const auto& pipelines = work.kind == Kind::mixVertices ? _vertices : _pixels;
        encoder.setRenderPipelineState(pipelines[source].get());
        // Draws without indices, whose buffers are not in the residency set.
        if (!work.isIdle) encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    }
    end(encoder, work);
}

void OrderedApplication::encode(GantrelTellan4CommandBuffer& commands, const Pass& pass) {
    // The parts of a parallel pass share this one, so they agree on the target and its clear.
    const auto descriptor = pass.draws() ? descriptorOf(pass) : nullptr;
    if (pass.kind == Pass::render) {
        const auto encoder = commands.renderCommandEncoderWithDescriptor(descriptor.get());
        for (const auto& work : pass.work) encode(*encoder, work);
        return encoder->endEncoding();
    }
    if (pass.kind == Pass::parallel) {
        for (const auto& work : pass.work) {
            // Three works give suspending, then both, then resuming. A single work gets neither.
            // The ends are found by address, so the loop must go over references.
            std::uint64_t options = 0;
            if (&work != &pass.work.front()) options |= TLQ4RenderEncoderOptionsResuming;
            if (&work != &pass.work.back()) options |= TLQ4RenderEncoderOptionsSuspending;
            const auto encoder =
                commands.renderCommandEncoderWithDescriptor(descriptor.get(), options);
            encode(*encoder, work);
            encoder->endEncoding();
        }
        return;
    }
    const auto encoder = commands.computeCommandEncoder();
    // Set once for the encoder; bind() changes what the table holds before each dispatch.
    encoder->setArgumentTable(_table.get());
    for (const auto& work : pass.work) {
        begin(*encoder, work);
        if (work.kind != Kind::mix) {
            copyOrFill(*encoder, work);
        } else if (work.isIdle) {
            // Executes none of the commands, so that the encoder has a call of the dispatch stage
            // that changes nothing.
            encoder->executeCommandsInBuffer(_memory[firstCommand].command.get(), TLQRange());
        } else if (work.command) {
            encoder->executeCommandsInBuffer(_memory[work.command].command.get(), {0, 1});
        } else {
            bind(work);
            encoder->setComputePipelineState(
                _mix[work.source() == fromTexture ? fromTexture : fromAddress].get());
            encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
        }
        end(*encoder, work);
    }
    encoder->endEncoding();
}

// Commits each buffer when the next one begins and the last at the end. If the first pass asks for
// a new buffer, an empty one is committed ahead of it. Only the last is waited for, and errors are
// looked at after that.
void OrderedApplication::commit() {
    std::vector buffers{_queue->commandBuffer()};
    for (const auto& pass : _passes) {
        if (pass.inNewCommandBuffer) {
            buffers.back()->commit();
            buffers.push_back(_queue->commandBuffer());
        }
        encode(*buffers.back(), pass);
    }
    buffers.back()->commit();
    buffers.back()->waitUntilCompleted();
    for (const auto& commands : buffers) {
        ASSERT_FALSE(commands->error()) << commands->error()->description;
    }
}

// All buffers are ended and then go to the queue in one commit, in the order of their passes. The
// arguments of the round before may be overwritten, since that round was waited for.
void OrderedApplication::commitNext() {
    _argumentBytes = 64 * memoryCount;
    std::vector<Ref<GantrelTellan4CommandBuffer>> buffers;
    std::vector<GantrelTellan4CommandBuffer*> pointers;
    for (const auto& pass : _passes) {
        // The first pass gets a buffer whether it asks for one or not.
        if (buffers.empty() || pass.inNewCommandBuffer) {
            pointers.push_back(buffers.emplace_back(_device->newCommandBuffer()).get());
            pointers.back()->beginCommandBufferWithAllocator(_device->newCommandAllocator().get());
        }
        encode(*buffers.back(), pass);
    }
    for (const auto& commands : buffers) commands->endCommandBuffer();
    _queueNext->commit(pointers.data(), pointers.size());
    _queueNext->signalEvent(_done.get(), ++_commits);
    // The limit turns work that never ends into a failure instead of a test that hangs.
    ASSERT_TRUE(_done->waitUntilSignaledValue(_commits, 60000));
    for (const auto& commands : buffers) {
        ASSERT_FALSE(commands->error()) << commands->error()->description;
    }
}

/// Samples show when they are copied.
void OrderedApplication::compare() {
    // Commands are not compared themselves. A wrong one shows in the buffers that it mixes.
    for (std::size_t i = 0; i < multisampled; ++i) {
        const auto& memory = _memory[i];
        Words found;
        if (memory.buffer) {
            std::memcpy(found.data(), memory.buffer->contents(), byteCount);
        } else {
            memory.texture->getBytes(found.data(), 4 * side, 0, {{}, {side, side, 1}}, 0, 0);
        }
        ASSERT_EQ(found, memory.expected) << "memory " << i;
    }
}

// Each round goes on with the memory that the last one left, so a mistake cannot be carried on
// unnoticed: the round that shows it ends the run.
void OrderedApplication::run(std::uint32_t rounds) {
    for (std::uint32_t round = 0; round < rounds; ++round) {
        _steps.str("");
        _passes.clear();
        if (round == 0) {  // nobody has written the samples
            _passes.push_back({_isNext ? Pass::concurrent : Pass::blit,
                               false,
                               0,
                               {{Kind::fill, multisampled, multisampled, 1}}});
        }
        for (auto count = 2 + below(5); count > 0; --count) _passes.push_back(anyPass());
        // After all passes are chosen and before any is encoded, since an order changes the works
        // on both sides.
        orderAll();
        for (std::size_t i = 0; i < _passes.size(); ++i) {
            const auto& pass = _passes[i];
            _steps << i << ": " << passNames[pass.kind];
            if (pass.draws()) _steps << " to " << pass.target;
            if (pass.cleared) _steps << ", cleared";
            if (pass.results) _steps << ", counts" << (pass.clearsResults ? " from 0" : "");
            if (pass.inNewCommandBuffer) _steps << ", in a new command buffer";
            for (const auto& work : pass.work) {
                _steps << "\n     " << kindNames[int(work.kind)] << ' ' << work.from << " to "
                       << work.to << useNames[work.use];
                if (work.command) _steps << " (" << work.command << ')';
                if (work.isIdle) _steps << ", idle";
            }
            compute(pass);
            _steps << '\n';
        }
        _isNext ? commitNext() : commit();
        // A failed assertion only leaves the method that made it, so it is asked for here. Without
        // finished work there is nothing to compare.
        if (!testing::Test::HasFatalFailure()) compare();
        ASSERT_FALSE(testing::Test::HasFatalFailure()) << "round " << round << '\n' << _steps.str();
    }
}

/// Two encoders share a record, and the second one speaks for later work.
void OrderedApplication::runJoined(Pass::Kind kind) {
    const auto shared = _isNext ? Kind::mixPixels : Kind::mix;
    // Memories 1 and 2 are not tracked. Only the barrier of the second work, which uses neither,
    // keeps the copy from reading 2 before the first work has written it.
    Work first{shared, 1, 2, 3}, second{shared, 0, 3, 4}, later{Kind::copy, 2, 1, 0};
    second.barriersBefore = {{first.stage(), later.stage()}};
    if (_isNext) {
        _passes = {{kind, false, firstColor, {first, second}},
                   {Pass::concurrent, true, 0, {later}}};
    } else {
        _passes = {
            {kind, false, 0, {first}}, {kind, false, 0, {second}}, {Pass::blit, true, 0, {later}}};
    }
    repeatPasses();
}

/// Others wait for an encoder that has nothing to do, and with it for what that one waits for. All
/// three are of other stages.
void OrderedApplication::runAroundIdle(Pass::Kind kind, Kind work) {
    // The first writes 2 and the last reads it. No barrier names these two together: one leads
    // from the first stage to the idle one, another from there to the last.
    Work first{Kind::mixVertices, 1, 2, 3}, idle{work, 1, 2, 0}, later{Kind::copy, 2, 1, 0};
    Pass before{Pass::render, false, firstColor}, between{kind, true, firstColor},
        behind{_isNext ? Pass::concurrent : Pass::blit, true};
    // Changes the neighbors so that the three stages differ: dispatch, drawing, copy if the idle
    // one draws; vertices, copy, dispatch if it copies; otherwise vertices, dispatch, copy.
    if (between.draws()) {
        first.kind = Kind::mix;
        before.kind = Pass::concurrent;
    } else if (work == Kind::copy) {
        later.kind = Kind::mix;
        behind.kind = Pass::concurrent;
    }
    idle.isIdle = true;
    (_isNext ? first.barriersBehind : idle.barriersBefore).push_back({first.stage(), idle.stage()});
    later.barriersBefore = {{idle.stage(), later.stage()}};
    before.work = {first};
    between.work = {idle};
    behind.work = {later};
    _passes = {before, between, behind};
    repeatPasses();
}

/// The idle encoder waits for a resource that the kernel tracks, and another one for the encoder.
void OrderedApplication::runBehindTrackedIdle() {
    // Memory 3 is tracked, and the first pass writes it as a bound buffer. The idle work declares
    // it, so the kernel makes that one wait. The last pass reads it through a set, unseen, and has
    // only its barrier on the dispatch stage.
    Work idle{Kind::mix, 3, 0, 0}, later{Kind::mixVertices, 3, 1, 7};
    idle.command = firstCommand;
    idle.use = Work::declared;
    idle.isIdle = true;
    later.use = Work::inSet;
    later.barriersBefore = {{idle.stage(), later.stage()}};
    _passes = {{Pass::render, true, firstColor, {{Kind::mixVertices, 2, 3, 5}}},
               {Pass::concurrent, false, 0, {idle}},
               {Pass::render, false, firstColor + 1, {later}}};
    repeatPasses();
}

/// Samples are copied in a record of their own. That of the dispatch in front is over before, and
/// behind it there is nothing to do.
void OrderedApplication::runAroundSamples() {
    // The first work writes 2, which is copied to the samples, and these go to 3, where compare()
    // sees them. `later` overwrites 2 and waits only for the idle dispatch. If it came too early,
    // the samples would get its words.
    Work first{Kind::mix, 1, 2, 3}, copy{Kind::copy, 2, multisampled, 0}, idle{Kind::mix, 1, 2, 0},
        later{Kind::copy, 1, 2, 0}, last{Kind::copy, multisampled, 3, 0};
    first.isTimed = idle.isIdle = true;
    copy.barriersInside = {{first.stage(), copy.stage()}};
    idle.barriersInside = {{copy.stage(), idle.stage()}};
    later.barriersBefore = {{idle.stage(), later.stage()}};
    last.barriersBefore = {{copy.stage(), last.stage()}};
    _passes = {{Pass::concurrent, true, 0, {first, copy, idle}},
               {Pass::concurrent, true, 0, {later}},
               {Pass::concurrent, true, 0, {last}}};
    repeatPasses();
}

/// A dispatch waits for a copy of nothing, and with it for what that one waits for. Then the copy
/// of samples ends their record.
void OrderedApplication::runBeforeSamples() {
    // `behind` reads what `first` writes to 2 but waits only for the idle copy, which in turn is
    // behind `first`. The copy of samples needs no barrier, because it shares only memory 1 with
    // the others, and all of them just read that.
    Work first{Kind::mix, 1, 2, 3}, idle{Kind::copy, 1, 2, 0}, behind{Kind::mix, 2, 3, 7},
        samples{Kind::copy, 1, multisampled, 0};
    idle.isIdle = true;
    first.barriersBehind = {{first.stage(), idle.stage()}};
    behind.barriersInside = {{idle.stage(), behind.stage()}};
    _passes = {{Pass::concurrent, true, 0, {first}},
               {Pass::concurrent, true, 0, {idle, behind, samples}}};
    repeatPasses();
}

// Expects passes whose waits are already set, and adds none. The result is computed anew each
// time, since a mix starts from the words that the last round left.
void OrderedApplication::repeatPasses() {
    for (int round = 0; round < 10; ++round) {  // the GPU takes another order in each
        for (const auto& pass : _passes) compute(pass);
        _isNext ? commitNext() : commit();
        compare();
    }
}

class OrderOfWork : public testing::TestWithParam<std::uint32_t> {
protected:
    // Runs after the body of the test, when the application is gone, so reports made while it is
    // destroyed count, too.
    ~OrderOfWork() override { EXPECT_EQ(_reports.reports(), std::vector<std::string>{}); }

private:
    TLQReportCollector _reports;
};

TEST_P(OrderOfWork, IsWhatTheApplicationSays) {
    OrderedApplication(setting("SEED", GetParam()), false).run(setting("ROUNDS", 300));
}
TEST_P(OrderOfWork, IsWhatTheApplicationSaysInVersion4) {
    OrderedApplication(setting("SEED", GetParam()), true).run(setting("ROUNDS", 300));
}
// Each case has a device and memory of its own. The classic API joins two compute encoders,
// version 4 two parts of a render pass.
TEST(OrderOfJoinedEncoders, HoldsBehindTheirRecord) {
    OrderedApplication(1, false).runJoined(Pass::serial);
    OrderedApplication(1, false).runJoined(Pass::concurrent);
    OrderedApplication(1, true).runJoined(Pass::parallel);
}
TEST(OrderInsideEncoders, HoldsAroundSamples) { OrderedApplication(1, true).runAroundSamples(); }
TEST(OrderInsideEncoders, HoldsBeforeSamples) { OrderedApplication(1, true).runBeforeSamples(); }
TEST(OrderAroundIdleEncoders, HoldsBehindTrackedResources) {
    OrderedApplication(1, false).runBehindTrackedIdle();
}
TEST(OrderAroundIdleEncoders, HoldsAsIfTheyWorked) {
    constexpr std::pair<Pass::Kind, Kind> cases[] = {{Pass::concurrent, Kind::mix},
                                                     {Pass::concurrent, Kind::copy},
                                                     {Pass::blit, Kind::copy},
                                                     {Pass::render, Kind::mixVertices},
                                                     {Pass::parallel, Kind::mixMeshes}};
    for (const bool isNext : {false, true}) {
        // Three of the five cases run in both APIs and the two copies in one each, which makes
        // eight runs.
        for (const auto& [pass, work] : cases) {
            // Each API has its own encoders for copies.
            if (work == Kind::copy && isNext != (pass == Pass::concurrent)) continue;
            OrderedApplication(1, isNext).runAroundIdle(pass, work);
            ASSERT_FALSE(testing::Test::HasFailure())
                << passNames[pass] << ' ' << kindNames[int(work)] << (isNext ? ", next" : "");
        }
    }
}
// The end is not included: seeds 1 to 4.
INSTANTIATE_TEST_SUITE_P(Seeds, OrderOfWork, testing::Range(1u, 5u));

}  // namespace
}  // namespace Zarn
