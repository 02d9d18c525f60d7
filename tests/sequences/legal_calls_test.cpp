/// Random sequences of legal calls over all encoders, in both versions of the API. Buffers and
/// textures are compared with what the same steps, done plainly on the CPU, leave in vectors of
/// bytes.
///
/// `SEED` chooses other sequences than the usual ones, `ROUNDS` how many command buffers there are.
#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <sstream>
#include <thread>
#include <utility>

#include "platform/gantrel/argument_table.h"
#include "platform/gantrel/blit_encoder.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/compute_encoder.h"
#include "platform/gantrel/indirect.h"
#include "platform/gantrel/render_encoder.h"
#include "platform/gpu/mesh_kernels.h"
#include "platform/gpu/pass_tiles.h"
#include "platform/gpu/stand_in.h"
#include "platform/tellan/reply_image.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"
#include "tests/device/new_device.h"
#include "tests/support/setting.h"

namespace Zarn {
namespace {

using Bytes = std::vector<std::uint8_t>;

// ---- What there is, twice: for the GPU, and as it should be

struct Memory {
    // `compare` reads it through `contents`, so the GPU has to be done by then.
    Ref<GantrelTellanBuffer> buffer;
    // As long as the buffer. It is changed while a step is encoded, so it runs ahead of the buffer
    // until the round is over.
    Bytes expected;
};

/// Sizes of level 0 are in pixels. Everything else counts texels, which may be blocks of pixels;
/// the slices of a volume are layers here.
struct Image {
    // The constructor lists images in this order. An image of 36 x 20 pixels with 8 bytes per
    // texel and blocks of 4 has 9 x 5 texels at level 0.
    std::uint64_t type, format, width, height, levels, layers, texelBytes;
    std::uint64_t block = 1;
    bool isSparse = false;
    Ref<GantrelTellanTexture> texture = {};
    // Entry `layer * levels + level`. A volume also has entries for layers that its smaller levels
    // lack, so that this index holds; they are neither uploaded nor compared.
    std::vector<Bytes> expected = {};  ///< by layer and level

    // Halves and rounds down, but not below 1: a side of 37 is 9 at level 2, and one of 5 is 1 at
    // level 3.
    static std::uint64_t side(std::uint64_t length, std::uint64_t level) {
        return std::max<std::uint64_t>(length >> level, 1);
    }
    // A block that is only partly inside counts as a whole one: 70 pixels are 17 at level 2, which
    // takes 5 blocks of 4.
    std::uint64_t widthOf(std::uint64_t level) const {
        return (side(width, level) + block - 1) / block;
    }
    std::uint64_t heightOf(std::uint64_t level) const {
        return (side(height, level) + block - 1) / block;
    }
    // What a pass can draw to here. The formats of these images are the ones that get pipelines in
    // `_paint`.
    bool isTarget() const { return block == 1 && !isVolume() && !isSparse; }
    bool isVolume() const { return type == TLQTextureType3D; }
    // A volume gets thinner with each level, from 5 to 2 to 1, while an array keeps its layers.
    std::uint64_t layersOf(std::uint64_t level) const {
        return isVolume() ? side(layers, level) : layers;
    }
    // Rows follow each other without gaps. The pointer leads into the vector, so a caller may go
    // on to the end of the level from it, but not into the next one.
    std::uint8_t* at(std::uint64_t layer, std::uint64_t level, std::uint64_t x, std::uint64_t y) {
        return &expected[layer * levels + level][(y * widthOf(level) + x) * texelBytes];
    }
};

/// A part of an image's level.
struct Part {
    // Not owned. It leads into `_images`, which does not grow once the constructor has filled it.
    Image* image;
    std::uint64_t layer, level, x, y, width, height;

    std::uint8_t* row(std::uint64_t line) const { return image->at(layer, level, x, y + line); }
    std::uint64_t rowBytes() const { return width * image->texelBytes; }

    // As the API wants them.
    std::uint64_t slice() const { return image->isVolume() ? 0 : layer; }
    // In pixels, so a block's place is multiplied by its side. The layer of a volume is its depth
    // here, and `slice` is 0 then; for other images it is the other way round.
    TLQOrigin origin() const {
        return {x * image->block, y * image->block, image->isVolume() ? layer : 0};
    }
    TLQSize size() const {
        const auto pixels = [&](std::uint64_t texels, std::uint64_t start, std::uint64_t length) {
            // A block at the edge reaches beyond the image, but the API wants pixels that exist.
            // In a level 70 wide, the block at 17 starts at pixel 68, and of its 4 pixels 2 are
            // left.
            return std::min(texels * image->block, Image::side(length, level) - start);
        };
        return {pixels(width, origin().x, image->width), pixels(height, origin().y, image->height),
                1};
    }
};

// ---- Programs

/// out[i] = a[i] * factor + b[i], one after the other.
void mix(const std::uint32_t* a, const std::uint32_t* b, std::uint32_t* out, std::uint32_t factor,
         std::uint64_t count) {
    // The order counts when `out` overlaps `a` or `b`: later numbers are then made from earlier
    // results. Sums and products wrap at 32 bits.
    for (std::uint64_t i = 0; i < count; ++i) out[i] = a[i] * factor + b[i];
}
void runMix(platform::gpu::Launch& launch) {
    const auto count = launch.threads();
    const auto a = launch.buffer<const std::uint32_t>(0), b = launch.buffer<const std::uint32_t>(1);
    const auto out = launch.buffer<std::uint32_t>(2);
    // Below only bare pointers are used, so the last elements are reached for once through the
    // objects that know their buffers.
    a[count - 1], b[count - 1], out[count - 1];
    // The very function that works out the expected bytes. Both sides therefore agree in wrapping
    // and in overlapping operands, and a difference comes from bindings, order or memory.
    mix(a.data(), b.data(), out.data(), launch.buffer<const std::uint32_t>(3)[0], count);
}

// Copied byte by byte from `paint` to the program, so both must agree on this layout of six
// numbers, 24 bytes. Of `value` only the lowest byte is used.
struct Rectangle {
    std::uint32_t x, y, width, height, texelBytes, value;
};
/// Turns bits of all bytes inside.
void runPaint(platform::gpu::Launch& launch) {
    const auto area = launch.buffer<const Rectangle>(0)[0];
    for (auto y = area.y; y < area.y + area.height; ++y) {
        for (auto x = area.x; x < area.x + area.width; ++x) {
            auto* const texel = launch.tiles->at(x, y);
            // Turning bits shows mistakes that overwriting would hide: an area painted twice with
            // the same value is as it was before, and two draws in the wrong place leave traces of
            // both.
            for (std::uint32_t i = 0; i < area.texelBytes; ++i)
                texel[i] ^= std::uint8_t(area.value);
        }
    }
}

// Changes the image of "bend", the vertex function of the pipelines for patches.
void isBehindTessellator(platform::ReplyImage& image) {
    constexpr std::uint8_t tessellated = 1;
    image.metadata("__GPU_LD_MD").table(6).set(5, tessellated);
}

void runTile(platform::gpu::Launch& launch) { addVertices(launch, TLQPrimitiveTypeTriangle, 3); }

/// A mix that waits in an indirect command buffer.
struct MixCommand {
    // The default is also what a reset command is: with a count of 0 `mix` has no turn, so
    // executing it changes nothing.
    std::uint64_t count = 0;  ///< 0: does nothing
    // A place in `_memory` and an offset in bytes. They become a pointer only when the command is
    // executed.
    struct Operand {
        std::size_t memory;
        std::uint64_t offset;
    };
    std::array<Operand, 3> operands{};
    // The index in `_factors`, not the number. A command copied from 3 to 20 goes on reading
    // number 3, and sees the new one when a later round changes it.
    std::uint64_t factor = 0;  ///< its place
};

/// An application with resources of its own. Several can share a device.
class Application {
public:
    Application(Ref<ZarnFenworDevice> device, std::uint32_t seed);
    void run(std::uint32_t rounds);

private:
    // An empty range gives 0 without throwing the dice. This happens when rows fill a memory to
    // its last byte, so that 0 is the only offset left.
    std::uint64_t below(std::uint64_t end) { return end == 0 ? 0 : _random() % end; }
    Memory& anyMemory() { return _memory[below(_memory.size())]; }
    Part anyPart() {
        auto& image = _images[below(_images.size())];
        const auto level = below(image.levels);
        // In texels, so that parts of compressed images consist of whole blocks. The part lies
        // inside the level and is not empty: with a width of 9 and x at 6, it is 1 to 3 wide.
        const auto width = image.widthOf(level), height = image.heightOf(level);
        const auto x = below(width), y = below(height);
        // The braces have the dice thrown from left to right. As arguments of a function the order
        // would be open, and a seed could mean something else with another compiler.
        return {&image,
                below(image.layersOf(level)),
                level,
                x,
                y,
                1 + below(width - x),
                1 + below(height - y)};
    }

    // Each encodes one step and does it.
    /// False when the dice name something that is not legal: then nothing was done.
    template <class Encoder>
    bool copyOrFill(Encoder& encoder);
    template <class Encoder>
    void dispatch(Encoder& encoder);
    void dispatchPerhaps(GantrelTellanComputeCommandEncoder& encoder);
    template <class Encoder>
    void executeCommands(Encoder& encoder);
    /// The GPU changes the second half of the commands, the CPU the first one before each round.
    template <class Encoder>
    void copyOrResetCommands(Encoder& encoder);
    void encodeCommands();
    std::pair<Ref<TLQRenderPassDescriptor>, Part> anyPass();
    template <class Encoder>
    void paint(Encoder& encoder, Part part);
    void render(GantrelTellanCommandBuffer& commands);
    void renderNext(std::vector<Ref<GantrelTellan4CommandBuffer>>& buffers);
    Ref<GantrelTellan4CommandBuffer> newCommandBuffer();
    /// In one of the ways that there are: the pixels are the same.
    template <class Encoder>
    void drawAnyShape(Encoder& encoder, std::uint64_t format);

    // Bindings, as each version of the API has them.
    void bind(GantrelTellanComputeCommandEncoder& encoder, const Memory& memory,
              std::uint64_t offset, std::uint32_t slot) {
        encoder.setBuffer(memory.buffer.get(), offset, slot);
    }
    void bind(GantrelTellan4ComputeCommandEncoder&, const Memory& memory, std::uint64_t offset,
              std::uint32_t slot) {
        // The encoder has had the table since it was made, and here the table changes between its
        // dispatches. An earlier dispatch must keep the addresses that it was encoded with.
        _table->setAddress(memory.buffer->gpuAddress() + offset, slot);
    }
    template <class Value>
    void bindValue(GantrelTellanComputeCommandEncoder& encoder, const Value& value,
                   std::uint32_t slot) {
        // Two times out of three the value goes into the command buffer itself, otherwise into a
        // buffer of its own. The program must not see a difference.
        if (below(3)) return encoder.setBytes(&value, sizeof value, slot);
        encoder.setBuffer(shortLived(value).get(), 0, slot);
    }
    template <class Value>
    void bindValue(GantrelTellanRenderCommandEncoder& encoder, const Value& value,
                   std::uint32_t slot) {
        if (below(3)) return encoder.setFragmentBytes(&value, sizeof value, slot);
        encoder.setFragmentBuffer(shortLived(value).get(), 0, slot);
    }
    /// Released as soon as it is bound: from then on only the command buffer keeps it.
    template <class Value>
    Ref<GantrelTellanBuffer> shortLived(const Value& value) {
        return _device->newBufferWithBytes(&value, sizeof value, 0);
    }
    /// Version 4 has no memory for values of its own.
    template <class Value>
    void bindValue(GantrelTellan4CommandEncoder&, const Value& value, std::uint32_t slot) {
        // Values are put one behind the other, since the GPU reads them only after the commit. A
        // round has at most 4 passes of 4 encoders with 3 draws, which is 1152 bytes of
        // rectangles, far less than the buffer has. More draws or larger values have to be checked
        // against its length, as nothing here does it.
        std::memcpy(static_cast<std::uint8_t*>(_values->contents()) + _valueBytes, &value,
                    sizeof value);
        _table->setAddress(_values->gpuAddress() + _valueBytes, slot);
        // The values are 4 or 24 bytes long, so the next one starts at a multiple of 4 again.
        _valueBytes += sizeof value;
    }
    // Empty because values are bound on this encoder directly. It lets `paint` serve both
    // versions.
    void setTable(GantrelTellanRenderCommandEncoder&) {}
    void setTable(GantrelTellan4RenderCommandEncoder& encoder) {
        encoder.setArgumentTable(_table.get(), TLQRenderStagesFragment);
    }

    void encodeRound();
    void encodeRoundNext();
    void compare();

    std::ostringstream steps;  ///< of this round

    // Has to come before the queues, the event and the buffers below: members are made in the
    // order of their declaration, and those are made from the device.
    const Ref<ZarnFenworDevice> _device;
    const Ref<GantrelTellanCommandQueue> _queue = _device->newCommandQueue();
    const Ref<GantrelTellan4CommandQueue> _queueNext = _device->newTLQ4CommandQueue();
    const Ref<GantrelTellanEvent> _done = _device->newSharedEvent();
    // The value that the event gets next. It goes on from round to round, since a value that was
    // already signaled would end a wait at once.
    std::uint64_t _commits = 0;  ///< in version 4
    Ref<_TLQ4ArgumentTable> _table;
    const Ref<GantrelTellanBuffer> _values = _device->newBufferWithLength(1 << 14, 0);
    std::size_t _valueBytes = 0;
    bool _isSampled = false;  ///< the round runs for a profiling tool, which changes nothing
    // All the dice of the application. The same seed gives the same sequence, which is what makes
    // a failure repeatable.
    std::mt19937 _random;
    std::vector<Memory> _memory;
    std::vector<Image> _images;
    Ref<_TLQComputePipelineState> _mix, _mixFromCommands;

    // The first 16 are written by the CPU and the last 16 by the GPU, so neither overwrites what
    // the other has written. Both halves are executed.
    static constexpr std::uint64_t commandCount = 32;
    Ref<GantrelTellanIndirectCommandBuffer> _commands;
    std::array<MixCommand, commandCount> _expectedCommands;
    // One number of 4 bytes for each command. It changes only in `encodeCommands`, between rounds,
    // so while encoding it holds what the GPU will find.
    const Ref<GantrelTellanBuffer> _factors = _device->newBufferWithLength(4 * commandCount, 0);
    Ref<GantrelTellanIndirectCommandBuffer> _draws;  ///< that take everything from their pass
    struct Painters {
        Ref<_TLQRenderPipelineState> primitives, patches, meshes;
    };
    std::map<std::uint64_t, Painters> _paint;  ///< by format
};

constexpr std::uint64_t memoryBytes = 16384;

Application::Application(Ref<ZarnFenworDevice> device, std::uint32_t seed)
    : _device(std::move(device)), _random(seed) {
    const auto library =
        TLQLibrary::describe(_device, {{.name = "mix", .buffers = {0, 1, 2, 3}, .runs = runMix},
                                       {.name = "place", .type = TLQFunctionTypeVertex},
                                       {.name = "bend",
                                        .type = TLQFunctionTypeVertex,
                                        .buffers = {35, 39},
                                        .more = isBehindTessellator},
                                       {.name = "tile",
                                        .type = TLQFunctionTypeMesh,
                                        .values = {{meshDrawValue, 0, 2}},
                                        .runs = runTile},
                                       {.name = "paint",
                                        .type = TLQFunctionTypeFragment,
                                        .buffers = {0},
                                        .writesColor = true,
                                        .runs = runPaint}});
    const auto compute = platform::make<TLQComputePipelineDescriptor>();
    compute->computeFunction = library->newFunctionWithName("mix");
    _mix = _device->newComputePipelineStateWithDescriptor(compute.get());
    // Set after the first pipeline was made, so the two differ in nothing but this.
    compute->supportIndirectCommandBuffers = true;
    _mixFromCommands = _device->newComputePipelineStateWithDescriptor(compute.get());
    const auto commands = platform::make<TLQIndirectCommandBufferDescriptor>();
    commands->commandTypes = TLQIndirectCommandTypeDispatchThreads;
    // Three operands and the factor.
    commands->maxKernelBufferBindCount = 4;
    _commands = _device->newIndirectCommandBufferWithDescriptor(commands.get(), commandCount, 0);

    const auto draws = platform::make<TLQIndirectCommandBufferDescriptor>();
    draws->commandTypes = TLQIndirectCommandTypeDraw;
    // The commands hold nothing but the draw. Pipeline and rectangle must be set on the encoder
    // before they are executed.
    draws->inheritPipelineState = draws->inheritBuffers = true;
    _draws = _device->newIndirectCommandBufferWithDescriptor(draws.get(), 9, 0);
    // Nine equal ones, so it does not matter for the pixels which of them `drawAnyShape` picks.
    for (std::uint64_t i = 0; i < 9; ++i) {
        _draws->indirectRenderCommandAtIndex(i)->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3, 1,
                                                                0);
    }

    for (int i = 0; i < 4; ++i) {
        auto& [buffer, expected] = _memory.emplace_back();
        buffer = _device->newBufferWithLength(memoryBytes, 0);
        expected.resize(memoryBytes);
        // Noise instead of zeros, so that a step which is left out or goes to the wrong place
        // shows up.
        for (auto& byte : expected) byte = std::uint8_t(_random());
        std::memcpy(buffer->contents(), expected.data(), memoryBytes);
    }
    // In version 4 programs get bare addresses through the table, and no encoder is told which
    // buffers are behind them. The set tells the queue, and has to name every buffer that can be
    // bound or used by a command.
    const auto resident = _device->newResidencySetWithDescriptor(nullptr);
    for (const auto& memory : _memory) resident->addAllocation(memory.buffer.get());
    resident->addAllocation(_values.get());
    resident->addAllocation(_factors.get());
    resident->commit();
    _queueNext->addResidencySet(resident.get());
    const auto table = platform::make<TLQ4ArgumentTableDescriptor>();
    table->maxBufferBindCount = 4;
    _table = _device->newArgumentTableWithDescriptor(table.get());

    // Type, format, size, levels, layers and bytes per texel, then the side of a block and whether
    // the image is sparse. Odd sizes, small last levels and compressed blocks are there for the
    // edges. The first six can be drawn to, and `anyPass` needs at least one such image to come to
    // an end.
    _images = {{TLQTextureType2D, TLQPixelFormatRGBA8, 50, 37, 3, 1, 4},
               {TLQTextureType2D, TLQPixelFormatRGBA8, 130, 70, 1, 1, 4},
               {TLQTextureType2DArray, TLQPixelFormatR8, 33, 40, 2, 3, 1},
               {TLQTextureType2DArray, TLQPixelFormatRGBA32F, 20, 17, 2, 2, 16},
               {TLQTextureType2D, TLQPixelFormatRGBA16F, 64, 64, 7, 1, 8},
               {TLQTextureType2D, TLQPixelFormatR16F, 19, 5, 1, 1, 2},
               {TLQTextureType3D, TLQPixelFormatRGBA8, 20, 12, 3, 5, 4},
               {TLQTextureType2DArray, TLQPixelFormatBC1_RGBA_UNORM, 70, 50, 4, 2, 8, 4},
               {TLQTextureType2D, TLQPixelFormatBC1_RGBA_UNORM, 36, 20, 6, 1, 8, 4},
               {TLQTextureType2D, TLQPixelFormatRGBA8, 200, 130, 8, 1, 4, 1, true},
               {TLQTextureType2DArray, TLQPixelFormatR8, 150, 140, 2, 2, 1, 1, true},
               {TLQTextureType3D, TLQPixelFormatRGBA8, 70, 70, 1, 3, 4, 1, true}};
    const auto pages = platform::make<TLQHeapDescriptor>();
    pages->size = 4 << 20;
    pages->type = TLQHeapTypeSparse;
    pages->sparsePageSize = TLQSparsePageSize16;
    const auto heap = _device->newHeapWithDescriptor(pages.get());
    for (auto& image : _images) {
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->textureType = image.type;
        descriptor->pixelFormat = image.format;
        descriptor->width = image.width;
        descriptor->height = image.height;
        descriptor->mipmapLevelCount = image.levels;
        (image.isVolume() ? descriptor->depth : descriptor->arrayLength) = image.layers;
        descriptor->usage =
            image.isTarget() ? TLQTextureUsageRenderTarget : TLQTextureUsageShaderRead;
        image.texture = image.isSparse ? heap->newTextureWithDescriptor(descriptor.get())
                                       : _device->newTextureWithDescriptor(descriptor.get());
        EXPECT_TRUE(image.texture);
        for (std::uint64_t layer = 0; layer < image.layers; ++layer) {
            for (std::uint64_t level = 0; level < image.levels; ++level) {
                const auto width = image.widthOf(level), height = image.heightOf(level);
                // Made for layers beyond the depth of this level too. In the volume with 5 layers
                // and 3 levels, layer 3 has entry 10 for level 1, although that level has only 2
                // layers.
                auto& bytes = image.expected.emplace_back(width * height * image.texelBytes);
                for (auto& byte : bytes) byte = std::uint8_t(_random());
                if (layer >= image.layersOf(level)) continue;
                const Part all{&image, layer, level, 0, 0, width, height};
                // The upload gives texture and vector the same start. After this the texture is
                // changed only by encoded steps.
                image.texture->replaceRegion({all.origin(), all.size()}, level, all.slice(),
                                             bytes.data(), all.rowBytes(), bytes.size());
            }
        }
        if (!image.isTarget()) continue;
        auto& [primitives, patches, meshes] = _paint[image.format];
        // Images can share a format, as the first two do. The pipelines are made for the first and
        // used for the others.
        if (primitives) continue;
        const auto shapes = platform::make<TLQRenderPipelineDescriptor>();
        shapes->fragmentFunction = library->newFunctionWithName("paint");
        shapes->colorAttachments[0].pixelFormat = image.format;
        shapes->vertexFunction = library->newFunctionWithName("place");
        // Needed because the draws that wait in `_draws` use this pipeline. It is taken back
        // below, before the one for patches is made from the same descriptor.
        shapes->supportIndirectCommandBuffers = true;
        primitives = _device->newRenderPipelineStateWithDescriptor(shapes.get());
        shapes->vertexFunction = library->newFunctionWithName("bend");
        shapes->supportIndirectCommandBuffers = false;
        patches = _device->newRenderPipelineStateWithDescriptor(shapes.get());
        const auto tiles = platform::make<TLQMeshRenderPipelineDescriptor>();
        tiles->meshFunction = library->newFunctionWithName("tile");
        tiles->fragmentFunction = library->newFunctionWithName("paint");
        tiles->colorAttachments[0].pixelFormat = image.format;
        meshes = _device->newRenderPipelineStateWithMeshDescriptor(tiles.get());
    }
}

// ---- Steps

template <class Encoder>
bool Application::copyOrFill(Encoder& encoder) {
    // 0 copies bytes, 1 fills bytes, 2 fills texels, 3 copies between images, 4 goes from memory
    // to an image, 5 from an image to memory, and 6 changes indirect commands. Each encodes its
    // call and then does the same to the vectors, so that the next step starts from the result.
    const auto kind = below(7);
    if (kind == 6) {
        copyOrResetCommands(encoder);
        return true;
    }
    // Both may be the same memory.
    auto& to = anyMemory();
    auto& from = anyMemory();
    if (kind == 0) {
        // At most half of a memory, so there is room for both ranges wherever they start.
        const auto size = 1 + below(memoryBytes / 2);
        const auto source = below(memoryBytes - size), destination = below(memoryBytes - size);
        steps << "copy " << size << " bytes\n";
        encoder.copyFromBuffer(from.buffer.get(), source, to.buffer.get(), destination, size);
        // The ranges can overlap within one memory. The copy then has to leave what it would if
        // all bytes were read first, so `memcpy` would not do.
        std::memmove(&to.expected[destination], &from.expected[source], size);
        return true;
    }
    if (kind == 1) {
        const auto start = below(memoryBytes), size = 1 + below(memoryBytes - start);
        const auto value = std::uint8_t(_random());
        steps << "fill " << size << " bytes\n";
        encoder.fillBuffer(to.buffer.get(), {start, size}, value);
        std::fill_n(&to.expected[start], size, value);
        return true;
    }
    const auto part = anyPart();
    auto* const image = part.image;
    auto* const texture = image->texture.get();
    const auto texelBytes = image->texelBytes, slice = part.slice(), level = part.level;
    const auto origin = part.origin();
    const auto size = part.size();
    steps << "texture " << image - _images.data() << " layer " << part.layer << " level " << level
          << " at " << origin.x << ' ' << origin.y << ": " << size.width << " x " << size.height;
    if (kind == 2) {
        // Room for the largest texel here, four floats. For a compressed image the 8 bytes in use
        // are one block.
        std::uint8_t texel[16];
        for (auto& byte : texel) byte = std::uint8_t(_random());
        steps << " filled\n";
        encoder.fillTexture(texture, level, slice, {origin, size}, texel, texelBytes);
        for (std::uint64_t y = 0; y < part.height; ++y) {
            for (std::uint64_t x = 0; x < part.width; ++x) {
                std::memcpy(part.row(y) + x * texelBytes, texel, texelBytes);
            }
        }
        return true;
    }
    if (kind == 3) {
        // Into an image of the same format, which may be the same one but for its level.
        auto other = anyPart();
        // An equal format means equal texels and blocks, so rows can be copied as bytes. A level
        // of a layer is not copied onto itself, where the parts could overlap; other levels and
        // layers of the same image are fine.
        if (other.image->format != image->format ||
            (other.image == image && other.layer == part.layer && other.level == level)) {
            steps << " is left alone\n";
            return false;
        }
        // The smaller part decides, counted in texels. Both parts keep their origins and so stay
        // inside their levels.
        other.width = std::min(part.width, other.width);
        other.height = std::min(part.height, other.height);
        steps << " from texture " << other.image - _images.data() << " level " << other.level
              << '\n';
        // Blocks at the edge of one image may be whole ones in the other.
        const auto from = other.size();
        // In a level 70 pixels wide the last block has 2 pixels, while a block inside another
        // image has 4. The call then asks for 2, and the loop below still moves the 8 bytes of the
        // block.
        const TLQSize both{std::min(from.width, size.width), std::min(from.height, size.height), 1};
        encoder.copyFromTexture(other.image->texture.get(), other.slice(), other.level,
                                other.origin(), both, texture, slice, level, origin);
        for (std::uint64_t y = 0; y < other.height; ++y) {
            std::memcpy(part.row(y), other.row(y), other.rowBytes());
        }
        return true;
    }
    // Up to four texels of gap behind each row.
    const auto pitch = part.rowBytes() + texelBytes * below(5);
    const auto length = pitch * part.height;
    // All 130 x 70 pixels of the second image would take 36400 bytes. Nothing is encoded in that
    // case, and the caller throws the dice again.
    if (length > memoryBytes) {
        steps << " is too large\n";
        return false;
    }
    // A multiple of the texel's size. If the rows fill the memory exactly, the range is empty and
    // the offset is 0.
    const auto offset = below((memoryBytes - length) / texelBytes) * texelBytes;
    steps << (kind == 4 ? " from" : " to") << " memory\n";
    if (kind == 4) {
        encoder.copyFromBuffer(from.buffer.get(), offset, pitch, length, size, texture, slice,
                               level, origin);
    } else {
        encoder.copyFromTexture(texture, slice, level, origin, size, to.buffer.get(), offset, pitch,
                                length);
    }
    for (std::uint64_t y = 0; y < part.height; ++y) {
        // Only the texels of a row are moved and the gap is skipped. If the GPU wrote into the
        // gaps, `compare` would find bytes in them that have changed.
        auto* const memory = &(kind == 4 ? from : to).expected[offset + y * pitch];
        if (kind == 4) {
            std::memcpy(part.row(y), memory, part.rowBytes());
        } else {
            std::memcpy(memory, part.row(y), part.rowBytes());
        }
    }
    return true;
}

// The CPU writes straight into the commands and the factors. This has to happen between rounds,
// when the GPU is not reading them.
void Application::encodeCommands() {
    for (auto changes = below(4); changes > 0; --changes) {
        const auto index = below(commandCount / 2);
        const auto command = _commands->indirectComputeCommandAtIndex(index);
        auto& [count, operands, factor] = _expectedCommands[index];
        count = 1 + below(300);
        factor = index;
        static_cast<std::uint32_t*>(_factors->contents())[index] = std::uint32_t(_random());
        command->setComputePipelineState(_mixFromCommands.get());
        for (std::uint32_t slot = 0; slot < 3; ++slot) {
            auto& [memory, offset] = operands[slot];
            memory = below(_memory.size());
            // In bytes, at a number, with room for `count` of them. With 300 numbers the largest
            // offset is 15180 and the operand ends at 16380, within the 16384 bytes.
            offset = 4 * below(memoryBytes / 4 - count);
            command->setKernelBuffer(_memory[memory].buffer.get(), offset, slot);
        }
        command->setKernelBuffer(_factors.get(), 4 * factor, 3);
        command->concurrentDispatchThreads({count, 1, 1}, {64, 1, 1});
        // A command may read what the one before it wrote. Without the barrier they could run side
        // by side, while `executeCommands` expects one after the other.
        command->setBarrier();
    }
}

template <class Encoder>
void Application::copyOrResetCommands(Encoder& encoder) {
    constexpr auto half = commandCount / 2;
    // Stays in the second half: from 20, for example, at most 12 commands.
    const auto first = half + below(half), count = 1 + below(commandCount - first);
    if (below(4) == 0) {
        steps << "reset " << count << " commands from " << first << '\n';
        encoder.resetCommandsInBuffer(_commands.get(), {first, count});
        std::fill_n(&_expectedCommands[first], count, MixCommand());
        return;
    }
    // The source ends within the first half and so cannot overlap the target. For 10 commands it
    // starts at 6 at the latest and ends before 16.
    const auto source = below(half - count + 1);
    steps << "copy " << count << " commands from " << source << " to " << first << '\n';
    encoder.copyIndirectCommandBuffer(_commands.get(), {source, count}, _commands.get(), first);
    // Copied at once, although the GPU does it later: an execution encoded after this has to see
    // the copies, and one encoded before has already been worked out.
    std::copy_n(&_expectedCommands[source], count, &_expectedCommands[first]);
}

template <class Encoder>
void Application::executeCommands(Encoder& encoder) {
    // May begin in one half and end in the other, and may include commands that are empty or were
    // reset.
    const auto first = below(commandCount), count = 1 + below(commandCount - first);
    steps << "execute " << count << " commands from " << first << '\n';
    // The commands name buffers that are not bound to the encoder. Where the encoder can be told
    // of them, it has to be; in version 4 the residency set does this.
    if constexpr (requires { encoder.useResource(_factors.get(), TLQResourceUsageRead); }) {
        encoder.useResource(_factors.get(), TLQResourceUsageRead);
        for (const auto& memory : _memory) {
            encoder.useResource(memory.buffer.get(), TLQResourceUsageRead | TLQResourceUsageWrite);
        }
    }
    encoder.executeCommandsInBuffer(_commands.get(), {first, count});
    // In the order of their index, as the barriers in the commands demand.
    for (auto i = first; i < first + count; ++i) {
        const auto& command = _expectedCommands[i];
        const auto operand = [&](std::size_t slot) {
            const auto& [memory, offset] = command.operands[slot];
            return reinterpret_cast<std::uint32_t*>(&_memory[memory].expected[offset]);
        };
        mix(operand(0), operand(1), operand(2),
            static_cast<const std::uint32_t*>(_factors->contents())[command.factor], command.count);
    }
}

template <class Encoder>
void Application::dispatch(Encoder& encoder) {
    if (below(4) == 0) return executeCommands(encoder);
    // At most 640 threads, one for each number. Written as `width * groups` so that both kinds of
    // dispatch below can start just as many.
    const std::uint64_t width = 1 + below(64), groups = 1 + below(10), count = width * groups;
    const auto factor = std::uint32_t(_random());
    std::uint32_t* operands[3];
    encoder.setComputePipelineState(_mix.get());
    for (std::uint32_t slot = 0; slot < 3; ++slot) {
        auto& memory = anyMemory();
        const auto offset = 4 * below(memoryBytes / 4 - count);
        bind(encoder, memory, offset, slot);
        // Operands may lie in the same memory and overlap. The pointers last until `mix` because
        // no vector changes its length in between.
        operands[slot] = reinterpret_cast<std::uint32_t*>(&memory.expected[offset]);
    }
    bindValue(encoder, factor, 3);
    steps << "mix " << count << " numbers\n";
    if (below(2)) {
        // The same threads in two ways: here their whole number is given, and below the number of
        // groups. For 5 groups of 8 it is 40 both times.
        encoder.dispatchThreads({count, 1, 1}, {width, 1, 1});
    } else {
        encoder.dispatchThreadgroups({groups, 1, 1}, {width, 1, 1});
    }
    mix(operands[0], operands[1], operands[2], factor, count);
}

/// The GPU decides: whatever its word says, the same steps are done or left out here.
void Application::dispatchPerhaps(GantrelTellanComputeCommandEncoder& encoder) {
    auto& memory = anyMemory();
    const auto offset = 4 * below(memoryBytes / 4);
    const auto reference = std::uint32_t(_random());
    std::uint32_t word;
    // Taken from the expected bytes, since the buffer itself may still be behind: earlier steps
    // are encoded but perhaps not done.
    std::memcpy(&word, &memory.expected[offset], sizeof word);
    steps << "if " << word << " < " << reference << '\n';
    encoder.encodeStartIf(memory.buffer.get(), offset, TLQCompareFunctionLess, reference);
    const auto skip = [&](bool isSkipped) {
        if (!isSkipped) return dispatch(encoder);
        // The dispatch is encoded in either case and its expected effect is taken back when the
        // GPU should skip it. Memories are enough for that, because a dispatch changes neither
        // images nor the list of expected commands.
        const auto kept = _memory;
        dispatch(encoder);
        for (std::size_t i = 0; i < kept.size(); ++i) _memory[i].expected = kept[i].expected;
    };
    skip(word >= reference);
    if (below(2)) {
        encoder.encodeStartElse();
        // Decided by the word as it was at the start. The first branch may have overwritten it,
        // but that must not open the second one too.
        skip(word < reference);
    }
    EXPECT_TRUE(encoder.encodeEndIf());
}

// Whichever way is chosen, it must paint the area exactly once, because `paint` turns the expected
// bits once. The number of groups, patches or instances must make no difference.
template <class Encoder>
void Application::drawAnyShape(Encoder& encoder, std::uint64_t format) {
    const auto& [primitives, patches, meshes] = _paint[format];
    if (below(4) == 0) {
        steps << "meshes\n";
        encoder.setRenderPipelineState(meshes.get());
        return encoder.drawMeshThreadgroups({1 + below(3), 1, 1}, {}, {1 + below(9), 1, 1});
    }
    // Holds only for encoders that have tessellation. For the others this way is not compiled.
    if constexpr (requires { encoder.setTessellationFactorScale(1); }) {
        if (below(4) == 0) {
            steps << "patches\n";
            encoder.setRenderPipelineState(patches.get());
            // The factors are whatever bytes a memory holds at that moment. No factor may change
            // which pixels are painted.
            encoder.setTessellationFactorBuffer(anyMemory().buffer.get(), 16 * below(64), 8);
            return encoder.drawPatches(3, 0, 1 + below(9), nullptr, 0, 1, 0);
        }
    }
    encoder.setRenderPipelineState(primitives.get());
    if (below(4) == 0) {
        steps << "an indirect draw\n";
        // Takes the pipeline set just above and the rectangle that `paint` has bound.
        return encoder.executeCommandsInBuffer(_draws.get(), {below(9), 1});
    }
    encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
}

/// A pass that draws to all of a level, and where its draws can be.
std::pair<Ref<TLQRenderPassDescriptor>, Part> Application::anyPass() {
    auto part = anyPart();
    while (!part.image->isTarget()) part = anyPart();
    auto* const image = part.image;
    const auto layer = part.layer, level = part.level;
    auto pass = platform::make<TLQRenderPassDescriptor>();
    auto& target = pass->colorAttachments[0];
    target.texture = image->texture;
    target.level = level;
    target.slice = layer;
    target.storeAction = TLQStoreActionStore;
    // Half of the passes clear and the others keep what is there, so both ways of loading have to
    // be right.
    const bool clears = below(2);
    target.loadAction = clears ? TLQLoadActionClear : TLQLoadActionLoad;
    target.clearColor = {0, 0, 0, 0};
    steps << "render to texture " << image - _images.data() << " layer " << layer << " level "
          << level << (clears ? ", cleared\n" : "\n");
    if (clears) {
        const auto texels = image->widthOf(level) * image->heightOf(level);
        // The clear covers the whole level and happens once, even without any draw or when the
        // pass goes on in several encoders.
        std::memset(image->at(layer, level, 0, 0), 0, texels * image->texelBytes);
    }
    return {pass, part};
}

// Draws up to three rectangles and ends the encoder, so callers must not go on with it. `part` is
// a copy: its layer and level stay, and each draw gets a new area.
template <class Encoder>
void Application::paint(Encoder& encoder, Part part) {
    auto* const image = part.image;
    const auto width = image->widthOf(part.level), height = image->heightOf(part.level);
    setTable(encoder);
    for (auto draws = below(4); draws > 0; --draws) {
        part.x = below(width), part.y = below(height);
        part.width = 1 + below(width - part.x), part.height = 1 + below(height - part.y);
        const Rectangle area{std::uint32_t(part.x),
                             std::uint32_t(part.y),
                             std::uint32_t(part.width),
                             std::uint32_t(part.height),
                             std::uint32_t(image->texelBytes),
                             std::uint32_t(_random())};
        bindValue(encoder, area, 0);
        drawAnyShape(encoder, image->format);
        for (std::uint64_t y = 0; y < part.height; ++y) {
            auto* const row = part.row(y);
            // In the order of the draws. The result is compared only at the end of the round, when
            // later passes have been added to it.
            for (std::uint64_t i = 0; i < part.rowBytes(); ++i) row[i] ^= std::uint8_t(area.value);
        }
        // Sometimes cuts the pass between two draws, where the encoder can do that. What was drawn
        // before has to survive it.
        if constexpr (requires { encoder.insertSplit(); }) {
            if (below(4) == 0) encoder.insertSplit();
        }
    }
    encoder.endEncoding();
}

/// By one encoder, or by those of a parallel one.
void Application::render(GantrelTellanCommandBuffer& commands) {
    const auto [pass, part] = anyPass();
    if (below(3)) {
        // The encoder is a temporary that lasts until the end of this statement, and so for all of
        // `paint`, which also ends it.
        return paint(
            _isSampled ? *commands.sampledRenderCommandEncoderWithDescriptor(pass.get(), nullptr, 0)
                       : *commands.renderCommandEncoderWithDescriptor(pass.get()),
            part);
    }
    const auto parallel = commands.parallelRenderCommandEncoderWithDescriptor(pass.get());
    // May be 0. The pass must then still clear if it was asked to.
    auto encoders = below(5);
    steps << "  with " << encoders << " encoders side by side\n";
    for (; encoders > 0; --encoders) {
        paint(_isSampled ? *parallel->sampledRenderCommandEncoderWithProgramInfoBuffer(nullptr, 0)
                         : *parallel->renderCommandEncoder(),
              part);
    }
    // Comes after the ends of the encoders inside, which `paint` has seen to.
    parallel->endEncoding();
}

/// The pass may go on in other encoders, and these in new command buffers.
void Application::renderNext(std::vector<Ref<GantrelTellan4CommandBuffer>>& buffers) {
    const auto [pass, part] = anyPass();
    const auto begin = [](auto& encoder) -> auto& {
        // Lets the pass wait for what the queue did before, as its target may have been written by
        // an earlier encoder. Encoders that resume go without it, since they continue the same
        // pass.
        encoder.barrierAfterQueueStages(TLQ4StagesAll, TLQ4StagesAll, 0);
        return encoder;
    };
    if (_isSampled) {
        return paint(begin(*buffers.back()->sampledRenderCommandEncoderWithDescriptor(pass.get())),
                     part);
    }
    // Two times out of three one encoder does it all, otherwise there are two to four.
    const auto encoders = below(3) ? 1 : 2 + below(3);
    for (std::uint64_t i = 0; i < encoders; ++i) {
        // With three encoders the first suspends, the second resumes and suspends, and the third
        // resumes. The last must not suspend, as nothing would take the pass up again.
        const bool suspends = i + 1 < encoders;
        std::uint64_t options = 0;
        if (i != 0) options |= TLQ4RenderEncoderOptionsResuming;
        if (suspends) options |= TLQ4RenderEncoderOptionsSuspending;
        const auto encoder =
            buffers.back()->renderCommandEncoderWithDescriptor(pass.get(), options);
        paint(i == 0 ? begin(*encoder) : *encoder, part);
        if (!suspends || below(2)) continue;
        steps << "  and in the next command buffer\n";
        // Goes into the caller's list, so the rest of the pass and the later encoders of the round
        // follow there. The parts must be committed together and in this order.
        buffers.push_back(newCommandBuffer());
    }
}

// ---- All together

void Application::encodeRound() {
    const auto options = platform::make<TLQCommandBufferDescriptor>();
    options->captureProgramAddressTable = below(2);
    std::vector buffers{_queue->commandBufferWithDescriptor(options.get())};
    for (auto encoders = 1 + below(4); encoders > 0; --encoders) {
        if (below(3) == 0) {
            steps << "in the next command buffer\n";
            // Committed at once and without waiting, so the GPU may be running it while the next
            // one is encoded. What the two share has to be kept in order by the queue.
            buffers.back()->commit();
            buffers.push_back(_queue->commandBufferWithDescriptor(options.get()));
        }
        // Fetched anew in each turn, as the list may have moved its elements when it grew.
        const auto& commands = buffers.back();
        const auto kind = below(3);
        if (kind == 0) {
            const auto encoder = commands->blitCommandEncoder();
            // A step that was not legal returns false and takes nothing from the count, so another
            // one is tried in its place.
            for (auto count = below(6); count > 0; count -= copyOrFill(*encoder)) {
            }
            encoder->endEncoding();
        } else if (kind == 1) {
            const auto encoder =
                _isSampled ? commands->sampledComputeCommandEncoderWithProgramInfoBuffer(nullptr, 0)
                           : commands->computeCommandEncoder();
            for (auto count = below(6); count > 0; --count) {
                below(4) ? dispatch(*encoder) : dispatchPerhaps(*encoder);
            }
            encoder->endEncoding();
        } else {
            render(*commands);
        }
    }
    buffers.back()->commit();
    // The last one committed to the queue, so the earlier ones are done as well. `compare` and the
    // next `encodeCommands` rely on this.
    buffers.back()->waitUntilCompleted();
    for (const auto& commands : buffers) {
        ASSERT_FALSE(commands->error()) << commands->error()->description;
    }
}

Ref<GantrelTellan4CommandBuffer> Application::newCommandBuffer() {
    auto commands = _device->newCommandBuffer();
    // The reference to the allocator ends with this statement, so from here on it is up to the
    // command buffer to keep it.
    commands->beginCommandBufferWithAllocator(_device->newCommandAllocator().get());
    return commands;
}

void Application::encodeRoundNext() {
    steps << "version 4\n";
    // The values of the last round may be overwritten because that round was waited for.
    _valueBytes = 0;
    std::vector buffers{newCommandBuffer()};
    for (auto encoders = 1 + below(4); encoders > 0; --encoders) {
        if (below(3) == 0) buffers.push_back(newCommandBuffer());
        if (below(3) == 0) {
            renderNext(buffers);
            continue;
        }
        const auto encoder = _isSampled ? buffers.back()->sampledComputeCommandEncoder()
                                        : buffers.back()->computeCommandEncoder();
        // Without it the encoder could start before earlier work of the queue has written what it
        // reads.
        encoder->barrierAfterQueueStages(TLQ4StagesAll, TLQ4StagesAll, 0);
        encoder->setArgumentTable(_table.get());
        for (auto count = below(6); count > 0; --count) {
            if (below(2)) {
                dispatch(*encoder);
            } else {
                // Repeats until a legal step comes up. A refused one has encoded nothing.
                while (!copyOrFill(*encoder)) {
                }
            }
            constexpr std::uint64_t all = TLQ4StagesDispatch | TLQ4StagesBlit;
            // After each step, because the next may use the same bytes, and within an encoder
            // nothing else keeps the two in order.
            encoder->barrierAfterEncoderStages(all, all, 0);
        }
        encoder->endEncoding();
    }
    std::vector<GantrelTellan4CommandBuffer*> pointers;
    for (const auto& commands : buffers) {
        // Ended only here, when all passes are complete, including those that go on from one
        // command buffer to the next.
        commands->endCommandBuffer();
        pointers.push_back(commands.get());
    }
    // One commit for all of them in their order, which suspended passes need.
    _queueNext->commit(pointers.data(), pointers.size());
    _queueNext->signalEvent(_done.get(), ++_commits);
    // If this fails, the function returns and `run` sees the failure, since an assertion leaves
    // only the function that it is in.
    ASSERT_TRUE(_done->waitUntilSignaledValue(_commits, 60000));
}

// To be called when the GPU is done. Everything is compared and not just what was named, so a step
// that wrote elsewhere is found too.
void Application::compare() {
    for (std::size_t i = 0; i < _memory.size(); ++i) {
        const auto& [buffer, expected] = _memory[i];
        const auto* const found = static_cast<const std::uint8_t*>(buffer->contents());
        const auto difference = std::mismatch(expected.begin(), expected.end(), found).first;
        ASSERT_EQ(difference, expected.end())
            << "byte " << difference - expected.begin() << " of memory " << i;
    }
    for (auto& image : _images) {
        for (std::uint64_t i = 0; i < image.expected.size(); ++i) {
            const auto layer = i / image.levels, level = i % image.levels;
            // Layers that a volume does not have at this level. There is nothing to read for them.
            if (layer >= image.layersOf(level)) continue;
            const auto width = image.widthOf(level);
            const Part all{&image, layer, level, 0, 0, width, image.heightOf(level)};
            Bytes found(image.expected[i].size());
            // Rows are asked for without gaps, as the vector has them.
            image.texture->getBytes(found.data(), all.rowBytes(), found.size(),
                                    {all.origin(), all.size()}, level, all.slice());
            const auto difference =
                std::mismatch(found.begin(), found.end(), image.expected[i].begin()).first;
            // Used only in the message. In a level 25 texels wide, texel 60 is at 10 in row 2.
            const auto texel = std::uint64_t(difference - found.begin()) / image.texelBytes;
            ASSERT_EQ(difference, found.end())
                << "texture " << &image - _images.data() << " layer " << layer << " level " << level
                << " at " << texel % width << ' ' << texel / width;
        }
    }
}

void Application::run(std::uint32_t rounds) {
    for (; rounds > 0; --rounds) {
        steps.str("");
        _isSampled = below(4) == 0;
        if (_isSampled) steps << "sampled, ";
        // Before anything is encoded, since the steps of the round rely on the commands as they
        // are now.
        encodeCommands();
        below(2) ? encodeRound() : encodeRoundNext();
        // After a failure the GPU may have done only part of the work, and differences would say
        // nothing.
        if (!testing::Test::HasFatalFailure()) compare();
        // Ends the rounds and prints the steps of this one. The question is about the whole test,
        // so with several threads a failure in one also stops the others.
        ASSERT_FALSE(testing::Test::HasFatalFailure()) << steps.str();
    }
}

/// Where encoders may run for profiling tools.
Ref<ZarnFenworDevice> newSampledDevice() {
    auto device = newDevice();
    device->mapShaderSampleBufferWithBuffer(nullptr, 0, 0);
    return device;
}

/// The same steps leave the same on the GPU and on the CPU.
class LegalCalls : public testing::TestWithParam<std::uint32_t> {
protected:
    // Runs after the body of the test. Legal calls must not be reported at all, and comparing with
    // an empty list prints those that were.
    ~LegalCalls() override { EXPECT_EQ(_reports.reports(), std::vector<std::string>{}); }

private:
    TLQReportCollector _reports;
};
using LegalCallsThreads = LegalCalls;

TEST_P(LegalCalls, LeaveWhatTheyShould) {
    // The parameter is only the default. With `SEED` set, each of the instances plays that same
    // sequence.
    Application(newSampledDevice(), setting("SEED", GetParam())).run(setting("ROUNDS", 300));
}
// The end is not included: seeds 1 to 8.
INSTANTIATE_TEST_SUITE_P(Seeds, LegalCalls, testing::Range(1u, 9u));

TEST_P(LegalCallsThreads, OfManyThreadsOnTwoDevices) {
    // Four applications share each device. They have their own queues and resources, so anything
    // that goes wrong between them goes through the device.
    const Ref<ZarnFenworDevice> devices[] = {newSampledDevice(), newSampledDevice()};
    std::vector<std::thread> threads;
    for (std::uint32_t i = 0; i < 8; ++i) {
        threads.emplace_back([&, i] {
            // Seeds 100 to 107 by default, so no two threads play the same sequence.
            Application(devices[i % 2], setting("SEED", GetParam()) + i).run(setting("ROUNDS", 40));
        });
    }
    for (auto& thread : threads) thread.join();
}
INSTANTIATE_TEST_SUITE_P(Seeds, LegalCallsThreads, testing::Values(100u));

}  // namespace
}  // namespace Zarn
