/// Encoders send the GPU only what has changed since the last draw. So each draw of a long pass
/// must find what it would find in a pass of its own. `SEED` and `ROUNDS` in the environment ask
/// for other passes, and for more.
#include <algorithm>
#include <array>
#include <cstring>
#include <functional>
#include <map>
#include <mutex>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "driver/hardware/driver_slots.h"
#include "driver/hardware/kernel_records.h"
#include "driver/hardware/raster_state_words.h"
#include "driver/hardware/render_words.h"
#include "driver/hardware/token_words.h"
#include "driver/render/rasterization_rate_map.h"
#include "platform/gantrel/argument_table.h"
#include "platform/gantrel/command_buffer.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/command_storage.h"
#include "platform/gantrel/indirect.h"
#include "platform/gantrel/render_encoder.h"
#include "platform/gpu/arena.h"
#include "platform/gpu/read.h"
#include "platform/gpu/stand_in.h"
#include "platform/gpu/stream.h"
#include "tests/compiler/pipeline_test.h"
#include "tests/support/commit_and_wait.h"
#include "tests/support/setting.h"

namespace Zarn::RepeatedStates {
namespace {

using Numbers = std::vector<std::uint32_t>;
using platform::gpu::Launch;

// ---- What draws find

using Words = std::map<int, Numbers>;  ///< of the hardware's state, by their kind

// What one play of a list of draws yields. The words are read from the finished command buffer,
// while vertices and pixels are filled by the programs themselves as they run. Two of these are
// equal when each draw met the same state both times.
struct Found {
    std::map<std::uint32_t, Words> words;  ///< by the number of the draw
    // What programs are told, by the number of the draw and in their order.
    std::map<std::uint32_t, Numbers> vertices;
    // Pixel programs are not told the number of their draw, so only their order ties an entry to
    // one. Comparing by position needs both plays to shade in the same order.
    std::vector<Numbers> pixels;
};

/// Draws have their number as the count of their vertices. Those of the driver have fewer.
constexpr std::uint32_t firstDraw = 1000;

// Copies words out of GPU memory through its CPU mapping. The memory must still hold what was
// encoded, so this runs while the command buffer is alive.
Numbers wordsAt(std::uint64_t address, std::size_t count) {
    Numbers numbers(count);
    std::memcpy(numbers.data(), platform::gpu::arena().cpu(address, 4 * count), 4 * count);
    return numbers;
}

/// Follows the state of a record. Programs lie elsewhere each time, and so do entries of tables,
/// which count by what they hold.
class StateReader {
public:
    // Keeps references only, so the record and the result must outlive the reader. Each record
    // gets a reader of its own, which starts with no words: nothing carries over from the record
    // before.
    StateReader(const ZarnRenderCommandRec& body, Found& found) : _body(body), _found(found) {}

    // Walks the control stream in order and hands each item on. A fault in the stream fails the
    // test but does not throw.
    void read() {
        platform::gpu::StreamVisitor visitor;
        visitor.fault = [](std::uint64_t, const std::string& text) { ADD_FAILURE() << text; };
        visitor.item = [&](const platform::gpu::StreamItem& item) { this->item(item); };
        followStream(platform::gpu::StreamKind::render, _body.tiling.controlStream, visitor);
    }

private:
    /// Flags of `PrimitiveStateKinds`, those of `StateUpdate` behind them, and what is no word.
    enum : int {
        // Values below 32 are bit positions in the first word of a state block, and takeBlock uses
        // them directly as keys.
        rasterControl = 0,
        frontFace = 3,
        backFace = 6,
        tableIndices = 8,
        commandFragmentProgram = 20,
        fragmentProgram = 23,
        amplifiedVaryings = 28,
        // Bit 0 of a state update. Its eight bits take the keys 32 to 39, so they can't collide
        // with the bits of a block.
        restartIndex = 32,
        commandVertexProgram = restartIndex + 6,
        // From here on the keys are no bit positions. They stand for whole viewport blocks and for
        // table entries that complete() looks up.
        viewports = 64,
        scissor,
        depthBias
    };

    // State items overwrite what is known of their kind, and a draw takes a snapshot of it all. A
    // word that the encoder left out because it had not changed thus still counts for later draws.
    void item(const platform::gpu::StreamItem& item) {
        switch (RenderItemWord::fromRaw(item.word()).item()) {
            case RenderItem::statePointer:
                return takeBlock(
                    wordsAt(item.target(), item.as<StatePointer>().get<StatePointer::Words>()));
            case RenderItem::stateUpdate: {
                // The low eight bits say which values follow, in the order of the bits. With
                // 0b1101, bit 0 has word 1, bit 2 has word 2 and bit 3 has words 3 and 4, so a bit
                // 4 would have word 5.
                constexpr int program = 2, outputs = 3;
                std::size_t next = 1;
                for (int flag = 0; flag < 8; ++flag) {
                    if (!(item.word() >> flag & 1)) continue;
                    // A program's address differs between passes, so 0 is kept in its place. That
                    // still shows that a program was set. Of the two words of outputs only the
                    // first is kept.
                    _words[restartIndex + flag] = {flag == program ? 0 : item.word(next)};
                    next += flag == outputs ? 2 : 1;
                }
                return;
            }
            case RenderItem::draw: {
                const auto draw = item.as<DrawWord>();
                // An indexed draw has one more word ahead of its count, or ahead of the address of
                // its arguments.
                const std::size_t next = draw.get<DrawWord::Indexed>() ? 2 : 1;
                // An indirect draw has its count in memory, as the first of the four words that
                // anyDraw wrote. The division drops the low two bits of the address word, which
                // are no part of a word-aligned address.
                const auto number = draw.get<DrawWord::Indirect>()
                                        ? wordsAt(item.target(next) / 4 * 4, 1)[0]
                                        : item.word(next);
                // Skips draws that the test did not number, such as those of the indirect commands
                // with their 2 or 3 vertices. Their state still stays in _words.
                if (number < firstDraw) return;
                _found.words[number] = complete();
                // Only indexed draws use the restart index. A long pass may hold one from an
                // earlier indexed draw, where a pass with this draw alone has none.
                if (!draw.get<DrawWord::Indexed>()) _found.words[number].erase(restartIndex);
                return;
            }
            default:
                return;
        }
    }
    // Splits a block into its words. Unless it is a whole viewport block, the first word has a bit
    // for each kind that follows, lowest bit first.
    void takeBlock(const Numbers& block) {
        if (block.empty()) return;
        if (ViewportHeader::isWhole(block[0])) {
            _words[viewports] = block;
            return;
        }
        auto next = block.begin() + 1;
        for (int flag = 0; flag < 32; ++flag) {
            if (!(block[0] >> flag & 1)) continue;
            auto& words = _words[flag];
            // The lengths must be right for each kind, or all later words of the block land under
            // the wrong key. With 0x800001, bit 0 takes word 1 and bit 23 takes words 2 to 5.
            const auto end = next + (flag == fragmentProgram     ? 4
                                     : flag == amplifiedVaryings ? 2
                                                                 : 1);
            words.assign(next, end);
            // Blanks the one word of the four that depends on where the program lies. The other
            // three are compared.
            if (flag == fragmentProgram) words[1] = 0;
            next = end;
        }
    }
    // Makes the state comparable between passes: drops what the draw does not read and puts the
    // contents of table entries in place of their indices. It works on a copy, since later draws
    // still need the raw words.
    Words complete() const {
        auto words = _words;
        // The first draw of a record must come after words for raster control, table indices and
        // both faces. If one is missing, at(0) throws on the empty list.
        const auto flags = RasterControl::fromRaw(words[rasterControl].at(0));
        const auto indices = TableIndices::fromRaw(words[tableIndices].at(0));
        // Indices depend on how many entries a pass has made so far. The two programs come with
        // indirect commands, which repeat() never executes, so the draw's own pass would lack
        // them.
        for (const int unread : {tableIndices, commandFragmentProgram, commandVertexProgram}) {
            words.erase(unread);
        }
        // Lines and points keep the fill mode of the last triangles.
        for (const int face : {frontFace, backFace}) {
            // Clears the fill mode in both faces for each draw, so a difference in fill mode alone
            // does not show in these words.
            auto& word = words[face].at(0);
            word = std::uint32_t(FaceControl::fromRaw(word).set<FaceControl::FillMode>(0).raw());
        }
        const auto& pass = _body.rendering.common;
        // Entries of the scissor table are 16 bytes, or four words: index 3 is read at byte 48.
        // With the test off the index means nothing, so nothing is added.
        if (flags.get<RasterControl::ScissorTest>()) {
            words[scissor] =
                wordsAt(pass.scissorTable + 16 * indices.get<TableIndices::Scissor>(), 4);
        }
        // The same for depth bias, with entries of 12 bytes, or three words. An index left over
        // from an earlier draw does not count while the bias is off.
        if (flags.get<RasterControl::DepthBias>()) {
            words[depthBias] =
                wordsAt(pass.depthBiasTable + 12 * indices.get<TableIndices::DepthBias>(), 3);
        }
        return words;
    }

    const ZarnRenderCommandRec& _body;
    Found& _found;
    Words _words;
};

// Finds the render records of a command buffer that has finished and reads the draws of each. Draw
// numbers are unique within a play, so all records can share one result.
void readWords(GantrelTellanCommandBufferBase& commands, Found& found) {
    const auto& storage = *commands.commandBufferStorage();
    for (const auto& segment : storage.segments) {
        const auto* const start = &storage.kernelCommands[segment.start];
        // The record follows the kernel's own header, and its type has to be checked before the
        // bytes are read as a render record. Other segments are passed over.
        const auto header =
            platform::gpu::read<ZarnStreamHardwareCommandRec>(start + sizeof(KernelCommandHeader));
        if (header.type != CommandType::render) continue;
        const auto body = platform::gpu::read<ZarnRenderCommandRec>(start + encoderRecordFront);
        StateReader(body, found).read();
    }
}

// ---- What is set

/// Of either version of the API. In version 4, `tables` are those of vertices and of pixels.
struct Encoder {
    // Exactly one of classic and next is set, depending on the constructor. Setters use state for
    // what both versions share and test the pointers for the rest.
    explicit Encoder(GantrelTellanRenderCommandEncoder& encoder)
        : state(encoder), classic(&encoder) {}
    explicit Encoder(GantrelTellan4RenderCommandEncoder& encoder)
        : state(encoder), next(&encoder) {}

    GantrelTellanRenderCommands& state;
    GantrelTellanRenderCommandEncoder* const classic = nullptr;
    GantrelTellan4RenderCommandEncoder* const next = nullptr;
    // Setters for version 4 write into these and hold no table themselves. So the same setter can
    // fill the table of the long pass and later a new one in repeat(). They stay null for the
    // classic version.
    std::array<Ref<_TLQ4ArgumentTable>, 2> tables = {};
};
using Setter = std::function<void(Encoder&)>;

// One draw with the setters in force when it was made, enough to make it again in a pass of its
// own. The setters hold references to their objects and the numbers chosen for them, so a replay
// gives the same values.
struct Draw {
    std::map<int, Setter> state;
    Setter draw;
};

// Plays random draws in long passes, then each of them in its own pass with only its recorded
// state, and compares what was found. The first play fills the list of draws that the second one
// needs.
class RepeatedState : public PipelineTest {
protected:
    RepeatedState();
    void playRounds(bool isNext);

private:
    // The end must not be 0. All choices come from the one generator, so adding or moving a call
    // changes every later choice for the same seed.
    std::uint32_t below(std::uint32_t end) { return std::uint32_t(_random() % end); }
    template <class List>
    const auto& any(const List& list) {
        // Returns a reference into the list. The setters copy it into their capture, so they hold
        // their own reference to the object.
        return list[below(std::uint32_t(std::size(list)))];
    }
    void addPipeline(std::uint32_t number);
    void makeCommands();
    Ref<_TLQ4ArgumentTable> newTable() const;

    Setter anyPipeline();
    std::pair<int, Setter> anyBuffer(bool isSeen, std::uint32_t slot);
    std::pair<int, Setter> anyBinding();
    std::pair<int, Setter> anyState();
    Setter anyDraw();
    void set(std::pair<int, Setter> setter, Encoder& encoder);
    void changeTable(Encoder& encoder, std::uint32_t stage);
    void encode(Encoder encoder, std::vector<Draw>& draws);
    void repeat(Encoder encoder, const Draw& draw) const;

    Found play(bool isNext, const std::function<void(GantrelTellanCommandBufferBase&)>& encode);

    // A fixed default seed makes runs repeat, so a failure comes back with the same seed and
    // number of rounds.
    std::mt19937 _random{setting("SEED", 1)};
    std::vector<Ref<_TLQRenderPipelineState>> _pipelines;
    std::vector<Ref<GantrelTellanBuffer>> _buffers;
    std::vector<Ref<GantrelTellanTexture>> _textures;
    std::vector<Ref<_TLQSamplerState>> _samplers;
    std::vector<Ref<_TLQDepthStencilState>> _tests;
    Ref<_TLQRenderPipelineState> _commandPipeline, _onTiles;
    // Starts with a null entry, to which the constructor adds one fixed and one mutable map. A
    // round can thus also have no rate map.
    std::vector<Ref<_TLQRasterizationRateMap>> _rateMaps{nullptr};
    const Ref<TLQColorAttachmentMap> _attachments = platform::make<TLQColorAttachmentMap>();
    Ref<GantrelTellanIndirectCommandBuffer> _commands;
    const Ref<TLQRenderPassDescriptor> _pass = platform::make<TLQRenderPassDescriptor>();
    const Ref<GantrelTellanBuffer> _indices = device->newBufferWithLength(65536, 0),
                                   _numbers = device->newBufferWithLength(65536, 0);
    const Ref<GantrelTellanCommandQueue> _queue = device->newCommandQueue();
    const Ref<GantrelTellan4CommandQueue> _nextQueue = device->newTLQ4CommandQueue();
    const Ref<GantrelTellanResidencySet> _resident = device->newResidencySetWithDescriptor(nullptr);

    // Holds the last setter for each number. Setting the same thing again replaces the entry, so
    // the size is bounded and a snapshot has no outdated setters.
    std::map<int, Setter> _state;  ///< of the open encoder
    std::uint32_t _drawCount = 0;

    // Guards _found, which vertex and pixel programs write to as they run.
    std::mutex _lock;
    Found _found;
};

// Each thing that can be set has a number: what is bound to pixels this more than what is bound to
// vertices.
constexpr int ofPixels = 100, firstState = 200;

RepeatedState::RepeatedState() {
    // Also adds each image to the residency set, so the version 4 queue can reach it.
    const auto image = [&](std::uint64_t format, std::uint64_t usage) {
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->pixelFormat = format;
        descriptor->width = 200;
        descriptor->height = 100;
        descriptor->usage = usage;
        auto texture = device->newTextureWithDescriptor(descriptor.get());
        _resident->addAllocation(texture.get());
        return texture;
    };
    constexpr auto depthFormat = TLQPixelFormatDepth32Stencil8;
    auto& color = _pass->colorAttachments[0];
    color.texture = image(rgba8, TLQTextureUsageRenderTarget);
    color.loadAction = TLQLoadActionLoad;
    auto &depth = _pass->depthAttachment, &stencil = _pass->stencilAttachment;
    depth.texture = stencil.texture = image(depthFormat, TLQTextureUsageRenderTarget);
    color.storeAction = depth.storeAction = stencil.storeAction = TLQStoreActionStore;
    for (const bool isMutable : {false, true}) {
        TLQRasterizationRateMapDescriptor rates;
        rates.screenSize = {200, 100, 1};
        rates.layers.assign(1, {{1, 1, 1}, {0.5f}, {0.5f}});
        rates.mutability = isMutable;
        _rateMaps.push_back(device->newRasterizationRateMapWithDescriptor(&rates));
    }
    _pass->visibilityResultBuffer = device->newBufferWithLength(65536, 0);
    for (auto* const buffer :
         {_pass->visibilityResultBuffer.get(), _indices.get(), _numbers.get()}) {
        _resident->addAllocation(buffer);
    }
    for (std::uint32_t i = 0; i < 4; ++i) {
        const auto& buffer = _buffers.emplace_back(device->newBufferWithLength(65536, 0));
        auto* const numbers = static_cast<std::uint32_t*>(buffer->contents());
        // Each word names its buffer and its place, so the first word that a program reads shows
        // both buffer and offset. Buffer 2 at offset 256 gives 2 << 16 | 64, or 0x20040. Places
        // stay below 16384 and never reach the upper half.
        for (std::uint32_t at = 0; at < 65536 / 4; ++at) numbers[at] = i << 16 | at;
        _resident->addAllocation(buffer.get());
        _textures.push_back(image(i % 2 ? rgba8 : rgba16Float, TLQTextureUsageShaderRead));
        TLQSamplerDescriptor sampler;
        // The filter and the border color give four different samplers: (0, 0), (1, 0), (0, 1) and
        // (1, 1).
        sampler.minFilter = i % 2;
        sampler.borderColor = i / 2;
        sampler.sAddressMode = TLQSamplerAddressModeClampToBorder;
        // Version 4 binds samplers through a table by their identifier, not as objects.
        sampler.supportArgumentBuffers = true;
        _samplers.push_back(device->newSamplerStateWithDescriptor(&sampler));
        TLQDepthStencilDescriptor test;
        test.depthCompareFunction = 2 * i + 1;
        test.isDepthWriteEnabled = i % 2;
        test.frontFaceStencil.stencilCompareFunction = i;
        _tests.push_back(device->newDepthStencilStateWithDescriptor(&test));
    }
    _textures.push_back(nullptr);  // what was bound can also be taken away
    for (std::uint32_t i = 0; i < 12; ++i) addPipeline(i);
    TLQTileRenderPipelineDescriptor tiles;
    tiles.colorAttachments[0].pixelFormat = rgba8;
    tiles.tileFunction = function({.name = "leave tiles alone"}, TLQFunctionTypeKernel);
    _onTiles = device->newRenderPipelineStateWithTileDescriptor(&tiles, &error);
    _attachments->setPhysicalIndex(1, 0);
    // Must come before the commit below, as it adds the indirect command buffer to the residency
    // set.
    makeCommands();
    _resident->commit();
    _nextQueue->addResidencySet(_resident.get());
}

/// They bring all their state along, and leave it behind.
void RepeatedState::makeCommands() {
    // These programs have no runs function, so they add nothing to the vertices and pixels found.
    // Only their effect on the state of later draws matters.
    TLQRenderPipelineDescriptor shapes;
    shapes.colorAttachments[0].pixelFormat = rgba8;
    shapes.depthAttachmentPixelFormat = shapes.stencilAttachmentPixelFormat =
        TLQPixelFormatDepth32Stencil8;
    shapes.supportIndirectCommandBuffers = true;
    shapes.vertexFunction = function({.name = "place command"}, TLQFunctionTypeVertex);
    shapes.fragmentFunction =
        function({.name = "shade command", .writesColor = true}, TLQFunctionTypeFragment);
    _commandPipeline = device->newRenderPipelineStateWithDescriptor(&shapes, &error);
    ASSERT_TRUE(_commandPipeline) << failure();
    TLQIndirectCommandBufferDescriptor descriptor;
    descriptor.commandTypes = TLQIndirectCommandTypeDraw;
    // The commands take neither pipeline nor buffers from the encoder, so executing one puts
    // another pipeline into the hardware's state behind the encoder's own calls.
    descriptor.inheritPipelineState = descriptor.inheritBuffers = false;
    _commands = device->newIndirectCommandBufferWithDescriptor(&descriptor, 2, 0);
    for (const std::uint64_t i : {0, 1}) {
        const auto command = _commands->indirectRenderCommandAtIndex(i);
        command->setRenderPipelineState(_commandPipeline.get());
        // Counts of 2 and 3 are far below firstDraw, by which the reader tells these draws from
        // the numbered ones.
        command->drawPrimitives(TLQPrimitiveTypeLine, 0, 2 + i, 1, 0);
    }
    _resident->addAllocation(_commands.get());
}

/// Three each share their functions, and differ in what is fixed beside them or is linked to them.
void RepeatedState::addPipeline(std::uint32_t number) {
    // Number 7, for example, has functions 2 and way 1. Pipelines 6, 7 and 8 have functions of the
    // same names and buffers.
    const std::uint32_t functions = number / 3, way = number % 3;
    // Lists what a program was given in a fixed order: the first word of each buffer, the states
    // of textures and samplers, then the values. Each 64-bit state word becomes two numbers, low
    // half first.
    const auto look = [](const Launch& launch, const Numbers& buffers, std::size_t textures,
                         std::size_t samplers, std::size_t values) {
        Numbers seen;
        for (const auto slot : buffers) seen.push_back(launch.buffer<const std::uint32_t>(slot)[0]);
        const auto add = [&](const auto& states, std::size_t count) {
            for (std::size_t i = 0; i < count; ++i) {
                for (const auto word : states[i]) {
                    seen.insert(seen.end(), {std::uint32_t(word), std::uint32_t(word >> 32)});
                }
            }
        };
        add(launch.imageStates, textures);
        add(launch.samplerStates, samplers);
        for (std::size_t i = 0; i < values; ++i) seen.push_back(launch.value(i));
        return seen;
    };
    const auto name = std::to_string(functions);
    // Programs differ in the buffers they read. A buffer bound while the current program ignores
    // its slot must still reach a later draw whose program reads it.
    const Numbers vertexBuffers =
                      functions % 2 ? Numbers{1, RenderSlot::firstVertex, RenderSlot::baseInstance}
                                    : Numbers{0, 1, RenderSlot::viewMappings},
                  pixelBuffers = functions < 2 ? Numbers{0, 1} : Numbers{1};
    constexpr std::uint8_t viewCount = 84, viewMask = 85;
    platform::FunctionDescription place{.name = "place " + name,
                                        .buffers = vertexBuffers,
                                        .textures = {0},
                                        .readOnlyBuffers = vertexBuffers,
                                        .values = {{.kind = viewCount}, {.kind = viewMask}}};
    // Captures by value, since the program runs long after this function has returned. The width
    // of the grid is the count of vertices, and so the number of the draw.
    place.runs = [=, this](Launch& launch) {
        std::lock_guard guard(_lock);
        // One texture, no samplers, and two values: the view count and the view mask.
        _found.vertices[std::uint32_t(launch.grid.width)] = look(launch, vertexBuffers, 1, 0, 2);
    };
    constexpr std::uint8_t blendColor = 27, alphaReference = 25, sampleMask = 28,
                           provokingVertex = 112;
    platform::FunctionDescription shade{.name = "shade " + name,
                                        .buffers = pixelBuffers,
                                        .textures = {0, 1},
                                        .samplers = {0, 1},
                                        .readOnlyBuffers = pixelBuffers,
                                        .values = {{.kind = blendColor, .words = 4},
                                                   {.kind = alphaReference},
                                                   {.kind = sampleMask, .words = 2},
                                                   {.kind = provokingVertex}},
                                        .writesColor = true};
    shade.runs = [=, this](Launch& launch) {
        std::lock_guard guard(_lock);
        // Two textures, two samplers and eight words of values: 4 for the blend color, 1 for the
        // alpha reference, 2 for the sample mask and 1 for the provoking vertex.
        _found.pixels.push_back(look(launch, pixelBuffers, 2, 2, 8));
    };

    TLQRenderPipelineDescriptor descriptor;
    descriptor.colorAttachments[0].pixelFormat = rgba8;
    descriptor.depthAttachmentPixelFormat = descriptor.stencilAttachmentPixelFormat =
        TLQPixelFormatDepth32Stencil8;
    descriptor.vertexFunction = function(std::move(place), TLQFunctionTypeVertex);
    descriptor.fragmentFunction = function(std::move(shade), TLQFunctionTypeFragment);
    if (way == 1) descriptor.sampleMask = 7;
    // True for numbers 4 and 10 only, so pipelines with the same functions can differ in this too.
    descriptor.needsCustomBorderColorSamplers = way == 1 && functions % 2;
    // False only for number 10, that is functions 3 and way 1. Draws with it leave their raster
    // state to be found by the next pipeline that does rasterize.
    descriptor.isRasterizationEnabled = way != 1 || functions != 3;
    // The setter of the amplification count asks for 1 or 2, so each pipeline has to allow 2.
    descriptor.maxVertexAmplificationCount = 2;
    if (way == 2) {
        const auto light = binaryFunction({.name = "light " + name});
        descriptor.fragment.linkedFunctions = platform::make<TLQLinkedFunctions>();
        descriptor.fragment.linkedFunctions->binaryFunctions = {light};
    }
    _pipelines.push_back(device->newRenderPipelineStateWithDescriptor(&descriptor, &error));
    // An assertion returns from the function it is in, which a constructor does not permit. That
    // is why this check sits in a function of its own.
    ASSERT_TRUE(_pipelines.back()) << failure();
}

Setter RepeatedState::anyPipeline() {
    return [=, pipeline = any(_pipelines)](Encoder& encoder) {
        encoder.state.setRenderPipelineState(pipeline.get());
    };
}

// The offset is picked here and not when the setter runs, so a replay binds the same place. Pixels
// get their keys 100 higher, so slot 1 has the key 1 for vertices and 101 for pixels.
std::pair<int, Setter> RepeatedState::anyBuffer(bool isSeen, std::uint32_t slot) {
    return {int(slot) + isSeen * ofPixels,
            [=, buffer = any(_buffers), offset = 256 * below(2)](Encoder& encoder) {
                if (encoder.next) {
                    // Only the table changes and the encoder is not called. The next draw must
                    // still find the new address, though the table was bound before.
                    encoder.tables[isSeen]->setAddress(buffer->gpuAddress() + offset, slot);
                } else if (isSeen) {
                    encoder.classic->setFragmentBuffer(buffer.get(), offset, slot);
                } else {
                    encoder.classic->setVertexBuffer(buffer.get(), offset, slot);
                }
            }};
}

std::pair<int, Setter> RepeatedState::anyBinding() {
    const std::uint32_t slot = below(2), kind = below(3), offset = 256 * below(2);
    const bool isSeen = below(2);
    // Two keys for each kind, one for each slot: a pixel texture in slot 1 has 2 * 1 + 1 + 100 =
    // 103.
    const int number = int(2 * kind + slot) + isSeen * ofPixels;
    if (kind == 0) return anyBuffer(isSeen, slot);
    if (kind == 1) {
        return {number, [=, texture = any(_textures)](Encoder& encoder) {
                    if (encoder.next) {
                        // A null texture becomes the identifier 0, which clears the entry in the
                        // table.
                        const auto identifier = texture ? texture->uniqueIdentifier() : 0;
                        encoder.tables[isSeen]->setTexture(identifier, slot);
                    } else if (isSeen) {
                        encoder.classic->setFragmentTexture(texture.get(), slot);
                    } else {
                        encoder.classic->setVertexTexture(texture.get(), slot);
                    }
                }};
    }
    // Samplers are bound to pixels only, whatever isSeen says, as the vertex programs here declare
    // none. The key must say the same.
    return {int(4 + slot) + ofPixels, [=, sampler = any(_samplers)](Encoder& encoder) {
                if (encoder.next) {
                    encoder.tables[1]->setSamplerState(sampler->uniqueIdentifier(), slot);
                } else if (offset == 0) {
                    encoder.classic->setFragmentSamplerState(sampler.get(), slot);
                } else {
                    encoder.classic->setFragmentSamplerState(sampler.get(), 1, 4, slot);
                }
            }};
}

// Builds all the setters and picks one. The random numbers are drawn before the pick, so each call
// uses up equally many of them whatever it returns.
std::pair<int, Setter> RepeatedState::anyState() {
    const std::uint32_t a = below(3), b = below(2);
    const bool isDouble = below(4) == 0, isOther = below(2);
    const Setter setters[] = {
        [=](Encoder& encoder) { encoder.state.setCullMode(a); },
        [=](Encoder& encoder) { encoder.state.setFrontFacingWinding(b); },
        [=, test = any(_tests)](Encoder& encoder) {
            encoder.state.setDepthStencilState(test.get());
        },
        [=](Encoder& encoder) { encoder.state.setStencilFrontReferenceValue(a, b); },
        [=](Encoder& encoder) { encoder.state.setBlendColorRed(float(a), 0, float(b), 1); },
        [=](Encoder& encoder) { encoder.state.setTriangleFillMode(a); },
        [=](Encoder& encoder) { encoder.state.setDepthBias(float(a), float(b), 0); },
        [=](Encoder& encoder) {
            const TLQScissorRect rects[] = {{10 * a, 0, 50 + 32 * b, 64}, {0, 0, 32, 32 + 5 * b}};
            // One or two rectangles under the same key: the later call replaces the whole list,
            // and a replay does not need the earlier one.
            isDouble ? encoder.state.setScissorRects(rects, 2)
                     : encoder.state.setScissorRect(rects[0]);
        },
        [=](Encoder& encoder) {
            const TLQViewport views[] = {{32.0 * a, 0, 64 + 32.0 * b, 64, 0, isOther ? 0.5 : 1},
                                         {32.0 * b, 0, 64, 64, 0, 1}};
            isDouble ? encoder.state.setViewports(views, 2) : encoder.state.setViewport(views[0]);
        },
        [=](Encoder& encoder) { encoder.state.setVisibilityResultMode(a, 8 * b); },
        [=](Encoder& encoder) { encoder.state.setDepthClipMode(b); },
        [=](Encoder& encoder) { encoder.state.setLineWidth(float(1 + b)); },
        [=](Encoder& encoder) {
            // Does nothing in version 4, where the entry is still kept and replayed without
            // effect.
            if (encoder.classic) encoder.classic->setProvokingVertexMode(a);
        },
        [=](Encoder& encoder) {
            const TLQVertexAmplificationViewMapping views[] = {{a, 0}, {1, b}};
            encoder.state.setVertexAmplificationCount(1 + b, isOther ? views : nullptr);
            if (isDouble) encoder.state.setVertexAmplificationMode(1, 1 + a);
        },
        [=](Encoder& encoder) {
            if (encoder.classic) encoder.classic->setAlphaTestReferenceValue(float(a));
        },
        [=](Encoder& encoder) {
            if (encoder.classic) encoder.classic->setPointSize(float(1 + a));
        },
        [=](Encoder& encoder) {
            if (encoder.classic) encoder.classic->setViewportTransformEnabled(b);
        },
        [=, this](Encoder& encoder) {
            encoder.state.setColorAttachmentMap(b ? _attachments.get() : nullptr);
        },
    };
    const auto kind = below(std::size(setters));
    // The key is the place in the array, so a new setter gets a key by itself. The order of the
    // array is also the order of replay.
    return {firstState + int(kind), setters[kind]};
}

// The number becomes the vertex count, by which readers and vertex programs recognize the draw.
// Everything is chosen now, so the returned setter can be run in both plays.
Setter RepeatedState::anyDraw() {
    const auto number = firstDraw + _drawCount++, type = below(5), first = below(2),
               instance = below(2);
    // Each draw has 16 bytes for its arguments: draw 1005 has bytes 80 to 95. The buffer holds
    // 4096 of them, and a round makes at most 3 * 20 = 60.
    const auto place = 16 * (number - firstDraw);
    const std::uint32_t numbers[] = {number, 1, first, instance};
    // Written even if the draw turns out not to be indirect. The places are used again in the next
    // round, which is possible because play() waits for the GPU before it returns.
    std::memcpy(static_cast<std::uint8_t*>(_numbers->contents()) + place, numbers, sizeof numbers);
    switch (below(4)) {
        case 0:
            return [=, this](Encoder& encoder) {
                const auto indices = TLQIndexTypeUInt16;
                encoder.classic ? encoder.classic->drawIndexedPrimitives(
                                      type, number, indices, _indices.get(), 0, 1, first, instance)
                                : encoder.next->drawIndexedPrimitives(
                                      type, number, indices, _indices->gpuAddress(),
                                      _indices->length(), 1, first, instance);
            };
        case 1:
            return [=, this](Encoder& encoder) {
                encoder.classic
                    ? encoder.classic->drawPrimitivesIndirectBuffer(type, _numbers.get(), place)
                    : encoder.next->drawPrimitivesIndirectBuffer(type,
                                                                 _numbers->gpuAddress() + place);
            };
        // Takes two of the four cases, so plain draws are twice as likely as indexed or indirect
        // ones.
        default:
            return [=](Encoder& encoder) {
                encoder.state.drawPrimitives(type, first, number, 1, instance);
            };
    }
}

// ---- Passes

Ref<_TLQ4ArgumentTable> RepeatedState::newTable() const {
    TLQ4ArgumentTableDescriptor descriptor;
    // Two slots of each kind are enough for the slots that below(2) picks.
    descriptor.maxBufferBindCount = descriptor.maxTextureBindCount =
        descriptor.maxSamplerStateBindCount = 2;
    // A new table gets only its buffers at once, and textures and samplers may never be set.
    // Entries left alone have to be the same in both plays.
    descriptor.initializeBindings = true;
    return device->newArgumentTableWithDescriptor(&descriptor);
}

constexpr std::uint64_t stages[] = {TLQRenderStagesVertex, TLQRenderStagesFragment};

// Applies the setter first and then moves it into the record, so the record tells what the encoder
// has been given.
void RepeatedState::set(std::pair<int, Setter> setter, Encoder& encoder) {
    setter.second(encoder);
    _state.insert_or_assign(setter.first, std::move(setter.second));
}

/// Another table has other things in it, and may take the memory of the last one.
void RepeatedState::changeTable(Encoder& encoder, std::uint32_t stage) {
    // Forgets the bindings of the old table, as the new one does not have them. The test for keys
    // below 0 is needed: -1 / 100 is 0 in C++, so the pipeline would count as a binding of
    // vertices and be lost.
    std::erase_if(_state, [&](const auto& set) {
        return set.first >= 0 && set.first < firstState && set.first / ofPixels == int(stage);
    });
    // Lets go of the old table before the new one is made. In one statement both would exist for a
    // moment, and the new one could not get the same memory.
    encoder.tables[stage] = nullptr;
    encoder.tables[stage] = newTable();
    // Both buffers are set again at once, since programs read the first word of their buffers and
    // need something there.
    for (const std::uint32_t slot : {0, 1}) set(anyBuffer(stage, slot), encoder);
    encoder.next->setArgumentTable(encoder.tables[stage].get(), stages[stage]);
}

// Makes 1 to 20 draws with random changes between them and adds them to the list. The encoder is
// passed by value, but the copy refers to the same underlying encoder.
void RepeatedState::encode(Encoder encoder, std::vector<Draw>& draws) {
    constexpr int pipeline = -1;
    // A new encoder starts without the state of the one before it, even if both belong to one
    // shared pass.
    _state.clear();
    set({pipeline, anyPipeline()}, encoder);
    for (const std::uint32_t stage : {0, 1}) {
        if (encoder.next) {
            changeTable(encoder, stage);
        } else {
            for (const std::uint32_t slot : {0, 1}) set(anyBuffer(stage, slot), encoder);
        }
    }
    for (auto count = 1 + below(20); count > 0; --count) {
        // Between 0 and 4 changes, so some draws follow the last with nothing new. One change in
        // five is a pipeline, two are bindings and two are other state.
        for (auto changes = below(5); changes > 0; --changes) {
            const auto kind = below(5);
            set(kind == 0  ? std::pair(pipeline, anyPipeline())
                : kind < 3 ? anyBinding()
                           : anyState(),
                encoder);
        }
        if (encoder.next && below(5) == 0) changeTable(encoder, below(2));
        if (below(3) == 0) {
            // Sets everything again to what it already is. An encoder may skip such calls, but
            // must not lose a change over them.
            for (const auto& [number, setter] : _state) setter(encoder);
            for (int stage = 0; encoder.next && stage < 2; ++stage) {
                encoder.next->setArgumentTable(encoder.tables[stage].get(), stages[stage]);
            }
        }
        if (below(8) == 0) {
            constexpr auto pixels = TLQRenderStagesFragment;
            encoder.classic ? encoder.classic->memoryBarrierWithScope(1, pixels, pixels)
                            : encoder.next->barrierAfterEncoderStages(pixels, pixels, 0);
        }
        if (encoder.classic && below(8) == 0) encoder.classic->insertSplit();
        // Executes one of the two commands. Nothing is set again afterwards, so the encoder itself
        // has to bring back the state that the next draw expects.
        if (below(8) == 0) encoder.state.executeCommandsInBuffer(_commands.get(), {below(2), 1});
        if (below(8) == 0) {
            encoder.state.setRenderPipelineState(_onTiles.get());
            encoder.state.dispatchThreadsPerTile({8, 8, 1});
            // The tile pipeline took the place of the one for draws and is not in _state, so the
            // recorded pipeline is set again before the next draw.
            _state.at(pipeline)(encoder);
        }
        // Copies the state after all changes and before the draw, so it is just what this draw
        // should find.
        draws.push_back({_state, anyDraw()});
        draws.back().draw(encoder);
    }
}

void RepeatedState::repeat(Encoder encoder, const Draw& draw) const {
    // Tables must exist before the setters run, because these write into them. New ones hold
    // nothing but the state of this draw.
    for (int stage = 0; encoder.next && stage < 2; ++stage) encoder.tables[stage] = newTable();
    // Runs in the order of the keys, the pipeline first with -1, and not in the order of the long
    // pass. So no setter may depend on one with another key.
    for (const auto& [number, setter] : draw.state) setter(encoder);
    for (int stage = 0; encoder.next && stage < 2; ++stage) {
        encoder.next->setArgumentTable(encoder.tables[stage].get(), stages[stage]);
    }
    draw.draw(encoder);
}

Found RepeatedState::play(bool isNext,
                          const std::function<void(GantrelTellanCommandBufferBase&)>& encode) {
    // Cleared before encoding, as the programs add to it while the commands run.
    _found = {};
    if (isNext) {
        const auto commands = device->newCommandBuffer();
        commands->beginCommandBufferWithAllocator(device->newCommandAllocator().get());
        encode(*commands);
        commands->endCommandBuffer();
        EXPECT_TRUE(commitAndWait(*device, *_nextQueue, *commands));
        EXPECT_FALSE(commands->error());
        // Comes after the wait, when no program still writes to the result.
        readWords(*commands, _found);
    } else {
        const auto commands = _queue->commandBuffer();
        encode(*commands);
        commands->commit();
        commands->waitUntilCompleted();
        EXPECT_FALSE(commands->error());
        readWords(*commands, _found);
    }
    // A member is not moved by a plain return, so without this the whole result would be copied.
    return std::move(_found);
}

void RepeatedState::playRounds(bool isNext) {
    for (auto rounds = setting("ROUNDS", 20); rounds > 0; --rounds) {
        // Rounds count down, so the first of 20 is named round 20.
        SCOPED_TRACE("round " + std::to_string(rounds));
        // Runs one encoder from opening to end. The classic version has no use for the options.
        const auto open = [&](GantrelTellanCommandBufferBase& commands, std::uint64_t options,
                              const std::function<void(Encoder)>& encode) {
            if (!isNext) {
                const auto encoder = static_cast<GantrelTellanCommandBuffer&>(commands)
                                         .renderCommandEncoderWithDescriptor(_pass.get());
                encode(Encoder(*encoder));
                return encoder->endEncoding();
            }
            const auto encoder = static_cast<GantrelTellan4CommandBuffer&>(commands)
                                     .renderCommandEncoderWithDescriptor(_pass.get(), options);
            // A pass waits for all earlier work, since the passes share their attachments and are
            // compared in order. A resuming encoder carries on a pass that has already begun, so
            // it gets no barrier.
            if (!(options & TLQ4RenderEncoderOptionsResuming)) {
                encoder->barrierAfterQueueStages(TLQ4StagesAll, TLQ4StagesAll, 0);
            }
            encode(Encoder(*encoder));
            encoder->endEncoding();
        };
        std::vector<Draw> draws;
        _drawCount = 0;
        // Chosen once for a round, so both plays use the same map.
        _pass->rasterizationRateMap = any(_rateMaps);
        const auto encodeMore = [&](Encoder encoder) { encode(encoder, draws); };
        const auto count = 1 + below(3);
        // Shared encoders form one pass: through a parallel encoder in the classic version, by
        // suspending and resuming in version 4. Otherwise each encoder is a pass of its own.
        const bool isShared = below(2);
        const auto together = play(isNext, [&](GantrelTellanCommandBufferBase& commands) {
            if (!isNext && isShared) {
                const auto parallel = static_cast<GantrelTellanCommandBuffer&>(commands)
                                          .parallelRenderCommandEncoderWithDescriptor(_pass.get());
                for (std::uint32_t i = 0; i < count; ++i) {
                    const auto encoder = parallel->renderCommandEncoder();
                    encodeMore(Encoder(*encoder));
                    encoder->endEncoding();
                }
                return parallel->endEncoding();
            }
            for (std::uint32_t i = 0; i < count; ++i) {
                std::uint64_t options = 0;
                // Of three shared encoders the first suspends, the second resumes and suspends,
                // and the third resumes. A single one does neither.
                if (isShared && i != 0) options |= TLQ4RenderEncoderOptionsResuming;
                if (isShared && i + 1 != count) options |= TLQ4RenderEncoderOptionsSuspending;
                open(commands, options, encodeMore);
            }
        });
        // Must follow the first play, which fills the list. The draws keep their numbers and their
        // order, which makes the results comparable.
        const auto alone = play(isNext, [&](GantrelTellanCommandBufferBase& commands) {
            for (const auto& draw : draws) {
                open(commands, 0, [&](Encoder encoder) { repeat(encoder, draw); });
            }
        });
        // Each draw must have been found exactly once under its own number, before the results are
        // compared one by one.
        ASSERT_EQ(together.words.size(), draws.size());
        for (const auto& [number, words] : alone.words) {
            ASSERT_EQ(together.words.at(number), words) << "draw " << number - firstDraw;
        }
        ASSERT_EQ(together.vertices, alone.vertices);
        // Equal counts keep the index below in range for both lists.
        ASSERT_EQ(together.pixels.size(), alone.pixels.size());
        for (std::size_t i = 0; i < alone.pixels.size(); ++i) {
            ASSERT_EQ(together.pixels[i], alone.pixels[i]) << "pixels " << i;
        }
    }
}

TEST_F(RepeatedState, IsNotMissedByDraws) { playRounds(false); }
TEST_F(RepeatedState, IsNotMissedByDrawsOfVersion4) { playRounds(true); }

}  // namespace
}  // namespace Zarn::RepeatedStates
