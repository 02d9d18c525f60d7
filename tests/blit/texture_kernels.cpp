/*
 * Runs blits and clears between textures and memory as plain C++ functions in place of GPU
 * programs. The constructor registers these functions with the platform, and add puts textures in
 * a shared list. A launched kernel reads its argument record or words, then turns the addresses in
 * its image states back into listed textures through find. Texels pass through a tightly packed
 * buffer, which copy fills from the source and then writes to the destination, using region copies
 * for textures and memcpy for plain memory. A texture therefore has to be added before a launch
 * that names its address.
 */
#include "tests/blit/texture_kernels.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <tuple>
#include <vector>

#include "driver/hardware/blit_program_words.h"
#include "driver/hardware/fast_clear_arguments.h"
#include "driver/hardware/pixel_back_end_words.h"
#include "driver/hardware/uber_blit_arguments.h"
#include "driver/resources/textures/compression_metadata.h"
#include "platform/gpu/blit_kernels.h"
#include "platform/gpu/stand_in.h"
#include "platform/tellan/driver_kernels.h"

namespace Zarn {
namespace {

using platform::gpu::Launch;
using Slots = UberBlitSlots;

// Kernels are free functions that receive only a Launch, so the textures they may touch are kept
// here. The list is shared by all TextureKernels objects.
std::vector<Ref<ZarnFenworFamilyTexture>> textures;

/// One level of one slice, or rows of memory.
struct Image {
    // Null means plain memory, and only then do address and rowBytes count.
    ZarnFenworFamilyTexture* texture = nullptr;
    std::uint32_t slice = 0, level = 0;
    std::uint64_t address = 0, rowBytes = 0;
};

// Compares the address with the start of level 0 of each slice, so the level has to come from the
// caller. An address that matches no listed texture is taken as linear memory.
Image find(std::uint64_t address, std::uint64_t level, std::uint64_t stride) {
    for (const auto& texture : textures) {
        const auto& impl = *texture->impl();
        // An array length of 0 still counts as one element, otherwise the loop would skip such a
        // texture. Depth planes are not counted here, as they travel separately as z.
        const auto slices = impl.faceCount() * std::max(impl.params.arrayLength, 1u);
        for (std::uint32_t slice = 0; slice < slices; ++slice) {
            if (impl.getGPUVirtualAddress(slice, 0, 0) == address) {
                return {texture.get(), slice, std::uint32_t(level)};
            }
        }
    }
    constexpr std::uint64_t unit = 16;
    // The stride field holds 16-byte units less one, so a value of 3 means rows of 64 bytes.
    return {nullptr, 0, 0, address, (stride + 1) * unit};
}

// A state for reading keeps its level in the first word, whereas writtenImage finds it beside the
// address in the second.
Image readImage(const std::array<std::uint64_t, 3>& state) {
    const auto memory = ImageMemory::fromRaw(state[1]);
    return find(memory.get<ImageMemory::Address>(),
                ImageShape::fromRaw(state[0]).get<ImageShape::FirstLevel>(),
                memory.get<ImageMemory::Extent>());
}

Image writtenImage(const std::array<std::uint64_t, 3>& state) {
    const auto memory = StoreMemory::fromRaw(state[1]);
    return find(memory.get<StoreMemory::Address>(), memory.get<StoreMemory::Level>(),
                memory.get<StoreMemory::Extent>());
}

/// Texels side by side.
struct Texels {
    // Width and height count elements, which for block formats are whole blocks, not pixels.
    std::uint32_t width, height, texelBytes;
    std::vector<std::uint8_t> bytes;

    Texels(std::uint32_t width, std::uint32_t height, std::uint32_t texelBytes)
        : width(width),
          height(height),
          texelBytes(texelBytes),
          bytes(width * height * texelBytes) {}
    std::uint32_t rowBytes() const { return width * texelBytes; }
    // Points into bytes, so the result may be used only while this object lives.
    ClientImage client() { return {bytes.data(), rowBytes(), bytes.size()}; }
};

// Asks whichever side is a texture, as memory doesn't know its format. At least one of the two has
// to be a texture.
std::uint32_t texelBytesOf(const Image& a, const Image& b) {
    return (a.texture ? a : b).texture->impl()->format.bytesPerElement();
}

/// From blocks to the pixels that region copies count.
TextureRegion regionOf(const Image& image, std::uint32_t x, std::uint32_t y, std::uint32_t z,
                       const Texels& texels) {
    const auto& impl = *image.texture->impl();
    const auto size = impl.levelSize(image.level);
    const std::uint32_t width = impl.format.blockWidth, height = impl.format.blockHeight;
    // The last block may stick out of the level, so the size is cut at the edge. With 4x4 blocks
    // and a level 10 pixels wide, block x = 2 starts at pixel 8 and one block gives min(4, 10 - 8)
    // = 2 pixels. The start must not lie beyond the level, because the unsigned subtraction would
    // wrap.
    return {x * width,
            y * height,
            z,
            std::min(texels.width * width, size.width - x * width),
            std::min(texels.height * height, size.height - y * height),
            1};
}

// The direction is seen from the image: read fills texels, write empties them into the image. x, y
// and texels count elements, and z is ignored for memory.
void copy(Launch& launch, CopyDirection direction, const Image& image, std::uint32_t x,
          std::uint32_t y, std::uint32_t z, Texels& texels) {
    const bool isRead = direction == CopyDirection::read;
    if (image.texture) {
        auto& impl = *image.texture->impl();
        const auto region = regionOf(image, x, y, z, texels);
        return isRead ? impl.readRegion(region, image.slice, image.level, texels.client())
                      : impl.writeRegion(region, image.slice, image.level, texels.client());
    }
    const auto memory = launch.at<std::uint8_t>(image.address);
    for (std::uint32_t row = 0; row < texels.height; ++row) {
        auto* const ours = &texels.bytes[row * texels.rowBytes()];
        // Rows in memory may be longer than the copied part, so each is found by rowBytes, and
        // bytes between the copied rows stay untouched.
        auto* const theirs = &memory[(y + row) * image.rowBytes + x * texels.texelBytes];
        std::memcpy(isRead ? ours : theirs, isRead ? theirs : ours, texels.rowBytes());
    }
}

/// The nearest texel is enough to see where a level comes from.
void readScaled(Launch& launch, const Image& image, std::uint32_t slice, float scaleX, float scaleY,
                Texels& texels) {
    // Needs a texture as its source, since the extent of the level comes from it.
    const auto size = image.texture->impl()->levelSize(image.level);
    Texels all(size.width, size.height, texels.texelBytes);
    copy(launch, CopyDirection::read, image, 0, 0, slice, all);
    for (std::uint32_t y = 0; y < texels.height; ++y) {
        for (std::uint32_t x = 0; x < texels.width; ++x) {
            // Truncation picks the texel: with scaleX = 2, target column 3 takes source column 6.
            // Coordinates start at 0 rather than at a destination origin, and once scaled they
            // have to stay inside the level.
            const auto from =
                std::uint32_t(float(y) * scaleY) * all.width + std::uint32_t(float(x) * scaleX);
            std::memcpy(&texels.bytes[(y * texels.width + x) * texels.texelBytes],
                        &all.bytes[from * all.texelBytes], all.texelBytes);
        }
    }
}

void copyTexture(Launch& launch) {
    const auto record = launch.buffer<TextureBlitArguments>(Slots::textureRecord)[0];
    // The source's two slots come before those of the destination.
    const auto source = readImage(launch.imageStates[record.sourceIsVolume]);
    const auto destination = writtenImage(launch.imageStates[2 + record.destinationIsVolume]);
    Texels texels(record.width, record.height, texelBytesOf(source, destination));
    if (!record.isScaled) {
        copy(launch, CopyDirection::read, source, record.sourceX, record.sourceY,
             record.sourceSlice, texels);
        return copy(launch, CopyDirection::write, destination, record.x, record.y, record.slice,
                    texels);
    }
    // The slice is scaled like the other axes: with scaleDepth = 2, destination slice 3 reads
    // source slice 6.
    readScaled(launch, source, std::uint32_t(float(record.slice) * record.scaleDepth),
               record.scaleX, record.scaleY, texels);
    copy(launch, CopyDirection::write, destination, 0, 0, record.slice, texels);
}

void bufferToTexture(Launch& launch) {
    const auto record = launch.buffer<TextureBlitArguments>(Slots::textureRecord)[0];
    const auto source = launch.buffer<std::uint8_t>(Slots::sourceBuffer);
    // No texture is read here, so the destination's pair of slots starts at 0 instead of 2.
    const auto destination = writtenImage(launch.imageStates[record.destinationIsVolume]);
    Texels texels(record.width, record.height, texelBytesOf(destination, destination));
    for (std::uint32_t y = 0; y < texels.height; ++y) {
        for (std::uint32_t x = 0; x < texels.width; ++x) {
            // The step through the buffer comes from the record but the number of bytes taken from
            // the texture. A step of 4 with 2-byte texels takes bytes 0-1, then 4-5. Values are
            // moved as they are.
            std::memcpy(&texels.bytes[(y * texels.width + x) * texels.texelBytes],
                        &source[y * record.rowBytes + x * record.texelBytes], texels.texelBytes);
        }
    }
    copy(launch, CopyDirection::write, destination, record.x, record.y, record.slice, texels);
}

void toBuffer(Launch& launch) {
    const auto record = launch.buffer<TextureToBufferArguments>(Slots::bufferRecord)[0];
    if (record.sourceIsBuffer) return platform::gpu::blitBufferToBuffer(launch);
    // Some formats are read through the other pair of slots.
    const auto& states = launch.imageStates;
    // A zero second word marks a slot without an image. The first pair is used if either of its
    // slots is filled, otherwise the second pair at 2 and 3.
    const auto first = states[0][1] != 0 || states[1][1] != 0 ? 0u : 2u;
    const auto source = readImage(states[first + record.sourceIsVolume]);
    // The grid has one thread per texel, so its size is the size of the copied region.
    Texels texels(std::uint32_t(launch.grid.width), std::uint32_t(launch.grid.height),
                  record.texelBytes);
    copy(launch, CopyDirection::read, source, record.x, record.y, record.slice, texels);
    const auto destination = launch.buffer<std::uint8_t>(Slots::destinationBuffer);
    for (std::uint32_t y = 0; y < texels.height; ++y) {
        // The packed rows are spread out to the buffer's own row length, leaving any padding after
        // them unchanged.
        std::memcpy(&destination[y * record.rowBytes], &texels.bytes[y * texels.rowBytes()],
                    texels.rowBytes());
    }
}

/// What the programs of hardware blits ask for, and where they get it.
constexpr BlitValue hardwareValues[] = {BlitValue::sourceAddress,
                                        BlitValue::destinationAddress,
                                        BlitValue::rowTexels,
                                        BlitValue::sourceOrigin,
                                        BlitValue::sourceSlice,
                                        BlitValue::destinationOrigin,
                                        BlitValue::destinationSlice,
                                        BlitValue::scaleX,
                                        BlitValue::scaleY,
                                        BlitValue::scaleDepth,
                                        BlitValue::size};
// Addresses are 64 bits wide and take two 32-bit words, low half first.
std::uint32_t wordsOf(BlitValue value) {
    return value == BlitValue::sourceAddress || value == BlitValue::destinationAddress ? 2 : 1;
}
// Adds up the words of the values listed before the wanted one, so the order of hardwareValues is
// the layout. The two addresses fill words 0 to 3, which puts rowTexels at word 4. Passing word =
// 1 selects the high half of an address.
std::uint32_t wordOf(const Launch& launch, BlitValue wanted, std::uint32_t word = 0) {
    for (const auto value : hardwareValues) {
        if (value == wanted) break;
        word += wordsOf(value);
    }
    return launch.value(word);
}

/// Between textures and memory, or a texel everywhere.
void hardwareBlit(Launch& launch) {
    using enum BlitValue;
    const auto texels = [&](BlitValue value) { return TexelPair::fromRaw(wordOf(launch, value)); };
    const auto real = [&](BlitValue value) { return std::bit_cast<float>(wordOf(launch, value)); };
    const auto memory = [&](BlitValue value, std::uint64_t texelBytes) {
        return Image{nullptr, 0, 0,
                     wordOf(launch, value) | std::uint64_t{wordOf(launch, value, 1)} << 32,
                     wordOf(launch, rowTexels) * texelBytes};
    };
    const auto& [read, written] = std::tie(launch.imageStates[0], launch.imageStates[1]);
    // An unbound side stays an empty Image for now, because its row length needs the texel size,
    // which only the texture side can tell.
    auto source = read[1] ? readImage(read) : Image{};
    auto destination = written[1] ? writtenImage(written) : Image{};
    const auto texelBytes = texelBytesOf(source, destination);
    if (!read[1]) source = memory(sourceAddress, texelBytes);
    if (!written[1]) destination = memory(destinationAddress, texelBytes);

    const auto region = texels(size), from = texels(sourceOrigin), to = texels(destinationOrigin);
    Texels moved(std::uint32_t(region.get<TexelPair::X>()),
                 std::uint32_t(region.get<TexelPair::Y>()), texelBytes);
    const auto slice = wordOf(launch, destinationSlice);
    // A scale of 0 means a plain copy. When scaling, the source origin is not used.
    if (real(scaleX) != 0) {
        readScaled(launch, source, std::uint32_t(float(slice) * real(scaleDepth)), real(scaleX),
                   real(scaleY), moved);
    } else if (!read[1] && source.rowBytes == 0) {
        const auto texel = launch.at<std::uint8_t>(source.address);
        for (std::size_t i = 0; i < moved.bytes.size(); ++i) moved.bytes[i] = texel[i % texelBytes];
    } else {
        copy(launch, CopyDirection::read, source, std::uint32_t(from.get<TexelPair::X>()),
             std::uint32_t(from.get<TexelPair::Y>()), wordOf(launch, sourceSlice), moved);
    }
    copy(launch, CopyDirection::write, destination, std::uint32_t(to.get<TexelPair::X>()),
         std::uint32_t(to.get<TexelPair::Y>()), slice, moved);
}

/// Whole macroblocks, whose headers the region copy looks after.
void fastClear(Launch& launch) {
    const auto arguments = launch.buffer<FastClearArguments>(0)[0];
    const auto address = launch.buffer<std::uint8_t>(1).address();
    for (const auto& texture : textures) {
        auto& impl = *texture->impl();
        for (std::uint32_t level = 0; level < impl.compressedLevelCount(); ++level) {
            // The clear names its target by the start of a level in slice 0, so compressed levels
            // are compared one by one.
            if (impl.getGPUVirtualAddress(0, level, 0) != address) continue;
            const auto block = impl.getMacroblockDimensions();
            const std::uint32_t bytes = impl.format.bytesPerElement();
            // The grid is wider than the count of macroblocks by a factor that depends on the
            // texel size. At 4 bytes the factor is (4 + 1) / 2 = 2, so a grid width of 64 covers
            // 32 columns.
            const auto columns = std::uint32_t(launch.grid.width) / ((bytes + 1) / 2);
            const auto size = impl.levelSize(level);
            const auto x = arguments.firstColumn * block.width;
            const auto y = arguments.firstRow * block.height;
            // Macroblocks at the edge may reach past the level, so the region is clipped. In a
            // level 40 wide with blocks of 16, column 2 starts at 32 and leaves 8.
            Texels texels(
                std::min(columns * block.width, size.width - x),
                std::min(std::uint32_t(launch.grid.height) * block.height, size.height - y), bytes);
            for (std::size_t i = 0; i < texels.bytes.size(); ++i) {
                texels.bytes[i] = arguments.value[i % bytes];
            }
            copy(launch, CopyDirection::write, {texture.get(), 0, level}, x, y, 0, texels);
        }
    }
}

}  // namespace

// The static local makes the registration happen once per process, however many objects are built.
// The descriptions outlive each of them.
TextureKernels::TextureKernels() {
    static const bool described = [] {
        const auto play = [](UberBlit state, platform::FunctionDescription description) {
            constexpr std::uint32_t kindUberBlit = 101;
            description.name = "textures " + std::to_string(std::uint32_t(state));
            platform::describeDriverProgram(kindUberBlit, std::uint32_t(state),
                                            std::move(description));
        };
        using enum UberBlit;
        // The using enum above hides the function toBuffer behind the enumerator, hence the Zarn::
        // prefix on the kernel.
        play(UberBlit::toBuffer,
             {.buffers = {0, 1, 2}, .textures = {0, 1, 2, 3}, .runs = Zarn::toBuffer});
        play(convertingBufferToTexture,
             {.buffers = {0, 1}, .writtenTextures = {0, 1}, .runs = Zarn::bufferToTexture});
        play(UberBlit::bufferToTexture,
             {.buffers = {0, 1}, .writtenTextures = {0, 1}, .runs = Zarn::bufferToTexture});
        // Sources are bound at 2 and 3, yet copyTexture finds them in states 0 and 1, as it counts
        // the read textures first and the written ones after them.
        play(textureToTexture,
             {.buffers = {1}, .textures = {2, 3}, .writtenTextures = {0, 1}, .runs = copyTexture});
        play(scaledTextureToTexture, {.buffers = {1},
                                      .textures = {2, 3},
                                      .writtenTextures = {0, 1},
                                      .samplers = {0},
                                      .runs = copyTexture});
        constexpr std::uint32_t kindBlitCompute = 16, kindFastClear = 18;
        platform::FunctionDescription hardware{.name = "hardware blit",
                                               .textures = {BlitTextureSlots::source},
                                               .writtenTextures = {BlitTextureSlots::destination},
                                               .samplers = {0},
                                               .runs = hardwareBlit};
        for (const auto value : hardwareValues) {
            // Values have to be declared in the same order and with the same sizes that wordOf
            // counts, or the kernel would read the wrong words.
            hardware.values.push_back({std::uint8_t(value), 0, wordsOf(value)});
        }
        platform::describeDriverProgram(kindBlitCompute, std::nullopt, std::move(hardware));
        platform::describeDriverProgram(
            kindFastClear, std::nullopt,
            {.name = "fast clear", .buffers = {0, 1}, .runs = fastClear});
        return true;
    }();
    (void)described;
}

// Empties the shared list, including textures added through another object, so two of these should
// not be in use at once.
TextureKernels::~TextureKernels() { textures.clear(); }

void TextureKernels::add(const Ref<GantrelTellanTexture>& texture) {
    textures.push_back(platform::cast<ZarnFenworFamilyTexture>(texture));
}

}  // namespace Zarn
