/// Copies and fills of textures, by kernels in compute passes and by hardware commands.
#include <array>
#include <bit>
#include <cstring>
#include <optional>
#include <span>
#include <vector>

#include "driver/common/bits.h"
#include "driver/hardware/blit_program_words.h"
#include "driver/hardware/fast_clear_arguments.h"
#include "driver/hardware/uber_blit_arguments.h"
#include "driver/texture_access/morton.h"
#include "driver/texture_access/tile_shape.h"
#include "host/programs/gpu_image.h"
#include "host/programs/image_sampler.h"
#include "host/programs/texture_programs.h"
#include "platform/gpu/blit_kernels.h"
#include "platform/gpu/pass_tiles.h"
#include "platform/tellan/driver_programs.h"

namespace host {
namespace {

using namespace Zarn;
using platform::describeDriverProgram;
using platform::gpu::Launch;
using Slots = UberBlitSlots;
using Area = GpuImage::Area;

/// Texels between a source and a destination.
struct Texels {
    // The buffer's size uses the member rowBytes, so that one has to be declared before bytes:
    // members are set up in the order of their declaration.
    Texels(std::uint32_t width, std::uint32_t height, std::uint32_t texelBytes)
        : width(width),
          height(height),
          texelBytes(texelBytes),
          rowBytes(std::size_t{width} * texelBytes),
          bytes(rowBytes * height) {}

    std::uint8_t* at(std::uint32_t x, std::uint32_t y) {
        return &bytes[y * rowBytes + std::size_t{x} * texelBytes];
    }
    void readFrom(const GpuImage& image, std::uint32_t x, std::uint32_t y, std::uint32_t slice) {
        image.copy(CopyDirection::read, {x, y, width, height}, slice, bytes.data(), rowBytes);
    }
    void writeTo(const GpuImage& image, std::uint32_t x, std::uint32_t y, std::uint32_t slice) {
        image.copy(CopyDirection::write, {x, y, width, height}, slice, bytes.data(), rowBytes);
    }
    /// With the same texel everywhere.
    void fill(std::span<const std::uint8_t> texel) {
        // The buffer holds whole texels, so the remainder starts again at 0 with each of them. The
        // given texel must have at least texelBytes bytes.
        for (std::size_t i = 0; i < bytes.size(); ++i) bytes[i] = texel[i % texelBytes];
    }
    /// Rows of memory.
    void move(CopyDirection direction, const Launch& launch, std::uint64_t address,
              std::uint64_t pitch) {
        // Asks for the memory of one row at a time and without the gap behind it. So the gaps stay
        // untouched, and the last row need not be followed by a full pitch.
        for (std::uint32_t y = 0; y < height; ++y) {
            const auto row = address + y * pitch;
            if (direction == CopyDirection::read) {
                std::memcpy(at(0, y), launch.bytes<const std::uint8_t>(row, rowBytes), rowBytes);
            } else {
                std::memcpy(launch.bytes(row, rowBytes), at(0, y), rowBytes);
            }
        }
    }

    const std::uint32_t width, height, texelBytes;
    const std::size_t rowBytes;
    std::vector<std::uint8_t> bytes;
};

/// A few rows at a time, with the number of the first: to get memory for all of a large picture
/// takes longer than to move it. A texture may scroll in itself, so what moves down begins with the
/// last rows.
template <class Move>
void moveRows(std::uint32_t width, std::uint32_t height, std::uint32_t texelBytes, bool isDown,
              const Move& move) {
    // Macroblocks are 16, 8 or 4 rows high, and 64 is a multiple of all three: strips cut none if
    // the region starts at the edge of one.
    constexpr std::uint32_t most = 64;  // whole macroblocks
    const auto parts = divideUp(height, most);
    for (std::uint32_t i = 0; i < parts; ++i) {
        // For 150 rows this is 0, 64, 128 with 22 rows in the last strip, or 128, 64, 0 if the
        // picture moves down. A height of 0 has no parts.
        const auto first = most * (isDown ? parts - 1 - i : i);
        // Callers read the strip as a whole before they write it, so an overlap within a strip
        // does no harm. Just the order of the strips matters.
        Texels texels(width, std::min(most, height - first), texelBytes);
        move(texels, first);
    }
}

using Places = ImageSampler::Places;

/// Of a smaller image, each texel from the place of its middle. Coordinates count texels.
void readScaled(const Launch& launch, const ImageState& source, std::uint32_t firstRow,
                std::uint32_t slice, const std::array<float, 3>& scale, Texels& texels) {
    // With a step of 2, texel 0 lies at place 1, on the border of source texels 0 and 1: a linear
    // filter takes half of each. The number of the first row keeps strips on the same raster.
    const auto middles = [](double step, std::uint32_t first) {
        return Places{(first + 0.5) * step, step};
    };
    // A level above 0 makes the sampler use its filter for shrinking, unless its limits hold the
    // level at 0. Which level is read remains a matter of its mip filter and of the levels that
    // the state shows.
    ImageSampler(launch).read(source,
                              {.width = texels.width,
                               .height = texels.height,
                               .x = middles(scale[0], 0),
                               .y = middles(scale[1], firstRow),
                               .z = (slice + 0.5) * scale[2],
                               .layer = slice,
                               .level = 1},
                              texels.bytes.data(), texels.rowBytes);
}

/// Threadgroups run side by side on a GPU.
void checkThreadgroups(const Launch& launch, const GpuImage& source, const GpuImage& destination) {
    // Strips are moved one after the other here, so the picture could come out right even where
    // threadgroups at work side by side would spoil it. That is why the case is looked for and
    // reported.
    if (source.isCutInPlace(destination, launch.threadsPerThreadgroup)) {
        launch.fault(0, "threadgroups write over what others still read");
    }
}

// ---- Kernels

void textureToTexture(Launch& launch) {
    const auto record = launch.buffer<const TextureBlitArguments>(Slots::textureRecord)[0];
    // The source's two slots come before those of the destination.
    const auto source = GpuImage::read(launch, launch.imageStates[record.sourceIsVolume]);
    const auto destination =
        GpuImage::written(launch, launch.imageStates[2 + record.destinationIsVolume]);
    // Sizes include all samples: four samples of 4 bytes match a single one of 16.
    if (!record.isScaled && source.texelBytes() != destination.texelBytes()) {
        launch.fault(0, "texels of different sizes cannot be copied");
    }
    checkThreadgroups(launch, source, destination);
    const auto move = [&](Texels& texels, std::uint32_t first) {
        if (record.isScaled) {
            // A scaled blit fills the destination from its corner and does not look at the origins
            // in the record. The slice number is that of the destination, from which the place in
            // the source follows.
            readScaled(launch, launch.imageStates[record.sourceIsVolume], first, record.slice,
                       {record.scaleX, record.scaleY, record.scaleDepth}, texels);
            return texels.writeTo(destination, 0, first, record.slice);
        }
        texels.readFrom(source, record.sourceX, record.sourceY + first, record.sourceSlice);
        texels.writeTo(destination, record.x, record.y + first, record.slice);
    };
    // Going upwards through the rows is needed when source and destination are the same texture
    // and the region moves down; for two different textures the order makes no difference.
    moveRows(record.width, record.height, destination.texelBytes(), record.y > record.sourceY,
             move);
}

/// Without sizes, all texels are the same.
void bufferToTexture(Launch& launch) {
    const auto record = launch.buffer<const TextureBlitArguments>(Slots::textureRecord)[0];
    const auto source = launch.buffer<const std::uint8_t>(Slots::sourceBuffer);
    const auto destination =
        GpuImage::written(launch, launch.imageStates[record.destinationIsVolume]);
    const auto move = [&](Texels& texels, std::uint32_t first) {
        for (std::uint32_t y = 0; y < texels.height; ++y) {
            for (std::uint32_t x = 0; x < texels.width; ++x) {
                // The record says how far apart texels lie in memory, the destination how many
                // bytes of each are taken. With rows of 1024 bytes and texels 4 apart, column 3 of
                // row 66 begins at 67596. If both distances are 0, the first texel is read for
                // every place.
                const auto offset =
                    std::size_t{first + y} * record.rowBytes + std::size_t{x} * record.texelBytes;
                // Indexes the last byte of the texel, as the next line does with the first, so
                // that the buffer's own operator sees both ends of what is copied.
                source[offset + texels.texelBytes - 1];
                std::memcpy(texels.at(x, y), &source[offset], texels.texelBytes);
            }
        }
        texels.writeTo(destination, record.x, record.y + first, record.slice);
    };
    // The source is a buffer, so strips may go from top to bottom.
    moveRows(record.width, record.height, destination.texelBytes(), false, move);
}

void textureOrBufferToBuffer(Launch& launch) {
    const auto record = launch.buffer<const TextureToBufferArguments>(Slots::bufferRecord)[0];
    // The same kernel also copies between buffers. This has to be decided before a slot is chosen,
    // as the rest of the record is then read as that of a texture.
    if (record.sourceIsBuffer) return platform::gpu::blitBufferToBuffer(launch);
    // Which slot holds the source depends on the format, and its neighbour is for volumes.
    const auto slot = Slots::sourceOfFormat(record.format) + record.sourceIsVolume;
    const auto source = GpuImage::read(launch, launch.imageStates[slot]);
    const auto destination = launch.buffer<const std::uint8_t>(Slots::destinationBuffer).address();
    const auto move = [&](Texels& texels, std::uint32_t first) {
        texels.readFrom(source, record.x, record.y + first, record.slice);
        texels.move(CopyDirection::write, launch,
                    destination + std::uint64_t{first} * record.rowBytes, record.rowBytes);
    };
    // Has a thread for each texel, so the size is that of the grid. The record's texel size must
    // equal that of a source texel with all its samples, because the image fills the rows by its
    // own size.
    moveRows(std::uint32_t(launch.grid.width), std::uint32_t(launch.grid.height), record.texelBytes,
             false, move);
}

// ---- Hardware commands

/// By the number of a format in the state words of programs.
std::uint32_t texelBytesOf(const Launch& launch, std::uint64_t format) {
    // Entry 0 is no format. The check below keeps numbers from 26 on from reading past the table.
    constexpr std::uint8_t bytes[] = {0, 1,  2,  4, 2, 4, 2, 4, 8, 4, 8, 4, 8,
                                      8, 16, 16, 4, 2, 2, 2, 2, 2, 4, 4, 4, 8};
    if (format == 0 || format >= std::size(bytes)) {
        launch.fault(0, "a blit program does not know the format of its texels");
    }
    return bytes[format];
}

// Addresses have 64 bits and take two words; the values behind them move back accordingly.
constexpr std::uint32_t wordsOf(BlitValue value) {
    return value == BlitValue::sourceAddress || value == BlitValue::destinationAddress ? 2 : 1;
}

/// What programs ask for, in the order in which they do.
class BlitValues {
public:
    // Keeps a view of the list and no copy, so the list has to outlive this object. The constant
    // arrays here do.
    BlitValues(const Launch& launch, std::span<const BlitValue> asked)
        : _launch(launch), _asked(asked) {}

    // The place starts as the word within the value and grows by the words of all values before
    // it. A value that is not in the list would yield the word behind the last one, so ask just
    // for what the list contains.
    std::uint32_t word(BlitValue wanted, std::uint32_t place = 0) const {
        for (const auto value : _asked) {
            if (value == wanted) break;
            place += wordsOf(value);
        }
        return _launch.value(place);
    }
    // The lower half comes first.
    std::uint64_t address(BlitValue value) const {
        return word(value) | std::uint64_t{word(value, 1)} << 32;
    }
    // Words are raw bits, so a real number must be taken over bit by bit and not converted.
    float real(BlitValue value) const { return std::bit_cast<float>(word(value)); }
    std::uint32_t x(BlitValue value) const {
        return std::uint32_t(TexelPair::fromRaw(word(value)).get<TexelPair::X>());
    }
    std::uint32_t y(BlitValue value) const {
        return std::uint32_t(TexelPair::fromRaw(word(value)).get<TexelPair::Y>());
    }

    // Give it the same list as the constructor: the program's values are then laid out just as
    // word() counts them.
    static void describe(std::span<const BlitValue> asked, platform::FunctionDescription& program) {
        for (const auto value : asked) {
            program.values.push_back({std::uint8_t(value), 0, wordsOf(value)});
        }
    }

private:
    const Launch& _launch;
    const std::span<const BlitValue> _asked;
};

// Changing this order changes where words are found. The two addresses take words 0 to 3, so
// rowTexels is word 4, sourceOrigin word 5 and size, the last, word 13.
constexpr BlitValue hardwareValues[] = {
    BlitValue::sourceAddress,    BlitValue::destinationAddress, BlitValue::rowTexels,
    BlitValue::sourceOrigin,     BlitValue::sourceSlice,        BlitValue::destinationOrigin,
    BlitValue::destinationSlice, BlitValue::firstTexel,         BlitValue::scaleX,
    BlitValue::scaleY,           BlitValue::scaleDepth,         BlitValue::size};

/// Some textures are written in whole blocks: threads around the region write what they read there.
/// Here, those texels just stay as they are.
void checkThreads(const Launch& launch, const BlitValues& values) {
    using enum BlitValue;
    // Sixteen threads from texel 8 on cover 8 to 23, so a region of 12 texels from 10 on fits. The
    // number of threads has 64 bits, which keeps the sum on the right from wrapping.
    const auto cover = [](std::uint64_t threads, std::uint32_t first, std::uint32_t origin,
                          std::uint32_t length) {
        return first <= origin && origin + length <= first + threads;
    };
    if (!cover(launch.grid.width, values.x(firstTexel), values.x(destinationOrigin),
               values.x(size)) ||
        !cover(launch.grid.height, values.y(firstTexel), values.y(destinationOrigin),
               values.y(size))) {
        launch.fault(0, "a blit has no threads for a part of its region");
    }
    // A program for whole blocks would read the texels around the region through the sampler. They
    // are not read here, but a sampler that mixes or scales would change them on a GPU, hence the
    // check.
    const auto program = BlitComputeWord::fromRaw(launch.keyState);
    if (program.get<BlitComputeWord::WholeBlocks>() && !ImageSampler(launch).readsSingleTexels()) {
        launch.fault(0, "a blit has no sampler for the texels around its region");
    }
}

/// Rows of what a blit reads, from the first one on: of a texture, of memory, or one texel
/// everywhere.
void readSource(const Launch& launch, const BlitValues& values,
                const std::optional<GpuImage>& source, std::uint32_t first, Texels& texels) {
    using enum BlitValue;
    const auto& state = launch.imageStates[0];
    const auto slice = values.word(sourceSlice);
    // Is 0 if no length of rows was given, which below means one texel for the whole region.
    const auto pitch = std::uint64_t{values.word(rowTexels)} * texels.texelBytes;
    // A scale of 0 stands for a plain copy. When scaling, the slice is that of the destination and
    // the origin in the source is not used.
    if (source && values.real(scaleX) != 0) {
        readScaled(launch, state, first, values.word(destinationSlice),
                   {values.real(scaleX), values.real(scaleY), values.real(scaleDepth)}, texels);
    } else if (source && source->samples() == 1) {
        // The middle of a texel gives it the full weight even with a linear filter: origin 5 lies
        // at 5.5, which is 1280 steps, so texel 5 has 256 and its neighbour 0. mixTexels then
        // hands over its bytes unchanged.
        const auto middles = [](std::uint32_t origin) { return Places{origin + 0.5, 1}; };
        ImageSampler(launch).read(state,
                                  {.width = texels.width,
                                   .height = texels.height,
                                   .x = middles(values.x(sourceOrigin)),
                                   .y = middles(values.y(sourceOrigin) + first),
                                   .z = slice + 0.5,
                                   .layer = slice},
                                  texels.bytes.data(), texels.rowBytes);
    } else if (source) {  // no sampler can read several samples
        texels.readFrom(*source, values.x(sourceOrigin), values.y(sourceOrigin) + first, slice);
    } else if (pitch != 0) {
        texels.move(CopyDirection::read, launch, values.address(sourceAddress) + first * pitch,
                    pitch);
    } else {
        // The rows' number plays no part: each strip gets the same texel from the start of the
        // memory.
        texels.fill(
            {launch.bytes<const std::uint8_t>(values.address(sourceAddress), texels.texelBytes),
             texels.texelBytes});
    }
}

/// Between two textures, or a texture and memory.
void blitTextures(Launch& launch) {
    using enum BlitValue;
    const BlitValues values(launch, hardwareValues);
    checkThreads(launch, values);
    const auto& readState = launch.imageStates[0];
    const auto& writtenState = launch.imageStates[1];
    std::optional<GpuImage> source, destination;
    // A second state word of 0 marks a slot without a texture; the blit then takes the address
    // among its values for that side.
    if (readState[1]) source.emplace(GpuImage::read(launch, readState));
    if (writtenState[1]) destination.emplace(GpuImage::written(launch, writtenState));
    if (!source && !destination) launch.fault(0, "a blit of textures has none");
    if (source && destination) checkThreadgroups(launch, *source, *destination);
    // The check before it makes sure that one of the two is there to ask.
    const auto texelBytes = (destination ? *destination : *source).texelBytes();
    const auto program = BlitComputeWord::fromRaw(launch.keyState);
    // Finds programs that were chosen for the wrong format: the number in the program's key must
    // give the same size as the texture, all samples included.
    if (texelBytesOf(launch, program.get<BlitComputeWord::Format>()) != texelBytes) {
        launch.fault(0, "a blit program is made for texels of another size");
    }
    // One length of rows serves both directions, since at most one side is memory.
    const auto pitch = std::uint64_t{values.word(rowTexels)} * texelBytes;
    const auto move = [&](Texels& texels, std::uint32_t first) {
        readSource(launch, values, source, first, texels);
        if (destination) {
            texels.writeTo(*destination, values.x(destinationOrigin),
                           values.y(destinationOrigin) + first, values.word(destinationSlice));
        } else {
            texels.move(CopyDirection::write, launch,
                        values.address(destinationAddress) + first * pitch, pitch);
        }
    };
    // Memory on one side cannot overlap in the way that rows of one texture do, so the order is
    // turned round between two textures alone.
    const bool isDown =
        source && destination && values.y(destinationOrigin) > values.y(sourceOrigin);
    moveRows(values.x(size), values.y(size), texelBytes, isDown, move);
}

// ---- Points

constexpr BlitValue pointValues[] = {BlitValue::destinationAddress, BlitValue::rowTexels,
                                     BlitValue::sourceOrigin, BlitValue::sourceSlice};

/// Each writes all samples of its texel; rows are counted in samples.
void copyTexelsOfPoints(Launch& launch) {
    using enum BlitValue;
    const BlitValues values(launch, pointValues);
    const auto source = GpuImage::read(launch, launch.imageStates[0]);
    // The grid is read in one piece and not in strips, so the room needed grows with the whole
    // region.
    Texels texels(std::uint32_t(launch.grid.width), std::uint32_t(launch.grid.height),
                  source.texelBytes());
    texels.readFrom(source, values.x(sourceOrigin), values.y(sourceOrigin),
                    values.word(sourceSlice));
    const auto format = BlitVertexWord::fromRaw(launch.keyState).get<BlitVertexWord::Format>();
    // The format is that of a single sample here. For 100 texels of four samples with 4 bytes
    // each, 400 samples make rows of 1600 bytes, just what was read.
    texels.move(CopyDirection::write, launch, values.address(destinationAddress),
                std::uint64_t{values.word(rowTexels)} * texelBytesOf(launch, format));
}

// ---- Blits that are drawn

/// What their programs ask for, in this order.
constexpr BlitDrawValue drawValues[] = {BlitDrawValue::width, BlitDrawValue::rowTexels,
                                        BlitDrawValue::rowSamples, BlitDrawValue::sourceOrigin,
                                        BlitDrawValue::sourceSlice};

void readDrawnTexture(const Launch& launch, const GpuImage& source, Texels& samples) {
    // Words 3 and 4 follow from the order of drawValues, where each value takes one word.
    const auto origin = TexelPair::fromRaw(launch.value(3));
    const auto left = std::uint32_t(origin.get<TexelPair::X>());
    const auto top = std::uint32_t(origin.get<TexelPair::Y>());
    const auto slice = launch.value(4);
    // The width counts samples, so 400 of them are 100 texels with four samples. They are copied
    // without the sampler, which handles one sample per texel.
    if (source.samples() > 1) {
        return source.copy(CopyDirection::read,
                           {left, top, samples.width / source.samples(), samples.height}, slice,
                           samples.bytes.data(), samples.rowBytes);
    }
    // This sampler has to take coordinates from 0 to 1, unlike that of the hardware blits.
    // ImageSampler multiplies them by the size again, which leads back to the middles of texels.
    const auto middles = [](std::uint32_t first, std::uint32_t size) {
        return Places{(first + 0.5) / size, 1.0 / size};
    };
    ImageSampler(launch).read(launch.imageStates[0],
                              {.width = samples.width,
                               .height = samples.height,
                               .x = middles(left, source.width()),
                               .y = middles(top, source.height()),
                               .z = (slice + 0.5) / source.depth(),
                               .layer = slice},
                              samples.bytes.data(), samples.rowBytes);
}

/// The samples of a row of pixels come one after the other, whatever texels they make up.
void drawBlit(Launch& launch) {
    using Program = BlitFragmentWord;
    const auto program = Program::fromRaw(launch.keyState);
    const auto operation = program.get<Program::Operation>();
    const auto rowTexels = launch.value(1), rowSamples = launch.value(2);
    const auto samplesOfTexel = program.get<Program::Samples>();
    // The test for 0 has to come first, as it keeps the division from being reached. Rows of 400
    // samples with four per texel need a rowTexels of 100.
    if (samplesOfTexel == 0 || rowTexels != rowSamples / samplesOfTexel) {
        launch.fault(0, "a blit has rows of two lengths");
    }
    std::optional<GpuImage> source;
    if (operation == Program::texture) {
        source.emplace(GpuImage::read(launch, launch.imageStates[0]));
    }
    auto& tiles = *launch.tiles;
    // With equal sample counts the size comes from the source's own format, and the format in the
    // program's key is not looked at. Otherwise a sample is as large as that key says.
    const bool isBetweenTextures = source && source->samples() == tiles.samples;
    const auto sampleBytes = isBetweenTextures
                                 ? source->format().texelBytes
                                 : texelBytesOf(launch, program.get<Program::Format>());
    // Each sample has a column of its own, so a row is as wide as the tiles times their samples.
    Texels samples(tiles.width * tiles.samples, tiles.height, sampleBytes);
    if (source) {
        readDrawnTexture(launch, *source, samples);
    } else if (operation == Program::texel) {
        const auto texel = launch.buffer<const std::uint8_t>(0);
        // Touches the last byte that fill will need, before the buffer is handed over as a plain
        // span.
        texel[sampleBytes - 1];
        samples.fill(texel);
    } else {
        // Rows of memory are counted in samples, like the columns of the picture.
        samples.move(CopyDirection::read, launch, launch.buffer<const std::uint8_t>(0).address(),
                     std::uint64_t{rowSamples} * sampleBytes);
    }
    for (std::uint32_t y = 0; y < samples.height; ++y) {
        for (std::uint32_t x = 0; x < samples.width; ++x) {
            // With four samples per pixel, column 10 is sample 2 of pixel 2.
            std::memcpy(tiles.at(x / tiles.samples, y, 0, x % tiles.samples), samples.at(x, y),
                        sampleBytes);
        }
    }
}

// ---- Mipmaps that are drawn

/// What their programs ask for, in this order.
constexpr MipmapDrawValue mipmapValues[] = {
    MipmapDrawValue::baseLevel, MipmapDrawValue::level,      MipmapDrawValue::width,
    MipmapDrawValue::height,    MipmapDrawValue::levelCount, MipmapDrawValue::sliceCount};

// Works on a copy of the state in which just the level is replaced, so one slot for the written
// texture serves every level of the chain.
GpuImage writtenLevel(const Launch& launch, std::uint32_t level) {
    auto state = launch.imageStates[1];
    state[1] = StoreMemory::fromRaw(state[1]).set<StoreMemory::Level>(level).raw();
    return GpuImage::written(launch, state);
}

/// Each level from the one before it. Coordinates run from 0 to 1.
void drawMipmaps(Launch& launch) {
    // The numbers are places in mipmapValues; both have to change together.
    const auto baseLevel = launch.value(0), first = launch.value(1);
    const auto width = launch.value(2), height = launch.value(3);
    const auto levelCount = launch.value(4), sliceCount = launch.value(5);
    const auto middles = [](std::uint32_t size) { return Places{0.5 / size, 1.0 / size}; };
    const ImageSampler sampler(launch);
    for (std::uint32_t slice = 0; slice < sliceCount; ++slice) {
        // Levels must go from large to small, because the next one is read from what this round
        // writes.
        for (std::uint32_t i = 0; i < levelCount; ++i) {
            // Written levels count from the start of the texture, read ones from the first that
            // the source shows. With baseLevel 2 and first 1, round 0 writes level 3 and reads the
            // shown level 0. first must be at least 1, or the unsigned subtraction below would
            // wrap.
            const auto level = writtenLevel(launch, baseLevel + first + i);
            // Sides halve down to 1: a width of 5 is followed by 2, 1 and 1.
            Texels texels(std::max(width >> i, 1u), std::max(height >> i, 1u), level.texelBytes());
            // From 8 texels to 4, the first middle is 0.125, which is place 1 in the source: a
            // linear filter takes texels 0 and 1 by halves. The sampler's mip filter must not be
            // 0, since that reads the first shown level in every round.
            sampler.read(launch.imageStates[0],
                         {.width = texels.width,
                          .height = texels.height,
                          .x = middles(texels.width),
                          .y = middles(texels.height),
                          .layer = slice,
                          .level = float(first + i - 1)},
                         texels.bytes.data(), texels.rowBytes);
            texels.writeTo(level, 0, 0, slice);
        }
    }
}

// ---- Whole macroblocks

/// Of a macroblock, which has 256 samples. Those of 1024 are four times as large in everything.
constexpr std::uint32_t subblocks = 8;

// The same clear can be launched in two ways. They differ in how eachMacroblock gets from threads
// to macroblocks; what is written to one does not change.
enum class RunAs { kernel, vertices };

/// Macroblocks of a level, from the first one of the clear on: a row of threads for each of their
/// rows. A vertex stands for four threads, or for the three of a texel, and walks over a level
/// whose sides are even.
template <class Visit>
void eachMacroblock(const Launch& launch, RunAs stage, const FastClearArguments& arguments,
                    std::uint32_t threadsPerBlock, Visit&& visit) {
    const auto count = std::uint32_t(launch.grid.width);
    if (stage == RunAs::kernel) {
        // Threads of a macroblock lie side by side in the grid: a width of 32 with two per
        // macroblock gives 16 columns. The start of the clear is added when visiting.
        const auto columns = count / threadsPerBlock, rows = std::uint32_t(launch.grid.height);
        for (std::uint32_t i = 0; i < columns * rows; ++i) {
            visit(arguments.firstColumn + i % columns, arguments.firstRow + i / columns);
        }
        return;
    }
    // With eight threads per macroblock, 10 vertices stand for 40 threads and so for 5
    // macroblocks; with one thread, a single vertex covers four. Where three are needed, each
    // vertex does one macroblock.
    const auto blocks = count * (threadsPerBlock == 3 ? 3 : 4) / threadsPerBlock;
    // A level of 5 columns is walked over as 6, and the sixth is dropped below. Vertices cover the
    // level from its corner, so the first column and row of the arguments are not used.
    const auto columns = roundUp(arguments.levelWidth, 2);
    for (std::uint32_t i = 0; i < blocks; ++i) {
        const auto column = i % columns, row = i / columns;
        if (column < arguments.levelWidth && row < arguments.levelHeight) visit(column, row);
    }
}

/// Each subblock says that all of its texels are the same.
void clearHeaders(Launch& launch, RunAs stage) {
    const auto arguments = launch.buffer<const FastClearArguments>(0)[0];
    const auto headers = launch.buffer<std::uint8_t>(1);
    const MortonOrder order(ceilLog2(arguments.levelWidth), ceilLog2(arguments.levelHeight));
    // A header has 8 bytes, or 32 in the large interchange layout, and there is one thread for
    // every 8 of them.
    const std::uint32_t size = arguments.isLargeInterchange ? 4 : 1, count = size * subblocks;
    eachMacroblock(launch, stage, arguments, size, [&](std::uint32_t column, std::uint32_t row) {
        for (std::uint32_t i = 0; i < count; ++i) {
            // The code's four bytes repeat through the header. With 8 bytes per header, the
            // macroblock at place 3 of the order has bytes 24 to 31.
            headers[order.index(column, row) * count + i] = arguments.texelCode[i % 4];
        }
    });
}

void copyHeaders(Launch& launch) {
    const auto arguments = launch.buffer<const HeaderCopyArguments>(0)[0];
    const auto to = launch.buffer<std::uint64_t>(1);
    const auto from = launch.buffer<const std::uint64_t>(2);
    // Source and destination each go by the size of their own level. The same macroblock can thus
    // have different places in the two, which is why headers are moved one by one and not as rows.
    const auto place = [](const HeaderCopyArguments::Pair& level,
                          const HeaderCopyArguments::Pair& start, std::uint32_t column,
                          std::uint32_t row) {
        return MortonOrder(ceilLog2(level.columns), ceilLog2(level.rows))
            .index(start.columns + column, start.rows + row);
    };
    for (std::uint32_t row = 0; row < launch.grid.height; ++row) {
        for (std::uint32_t column = 0; column < launch.grid.width; ++column) {
            to[place(arguments.destinationLevel, arguments.destination, column, row)] =
                from[place(arguments.sourceLevel, arguments.source, column, row)];
        }
    }
}

/// The room of a macroblock. With losses it is half, except where tiles have the size of one.
std::uint64_t macroblockBytes(const Launch& launch, const FastClearArguments& arguments,
                              std::uint32_t texelBytes) {
    constexpr std::uint32_t packedTexel = 5;  // of 8 bytes, where it is not compressed
    constexpr std::uint16_t lossless = 8;
    // Texels of 4 bytes need 1024 bytes and packed ones of 5 bytes 2048, as if they had 8.
    const std::uint64_t bytes = 256 * (texelBytes == packedTexel ? 8 : texelBytes);
    if (arguments.compressionMode == lossless) return bytes;
    if (!arguments.isLargeInterchange) return bytes / 2;
    // Of 1024 bytes, mode 4 leaves 512, mode 5 leaves 640 and mode 6 leaves 768.
    switch (arguments.compressionMode) {
        case 4:
            return bytes / 2;
        case 5:
            return bytes * 5 / 8;
        case 6:
            return bytes * 3 / 4;
        default:
            launch.fault(0, "no program here clears macroblocks of that kind");
    }
}

/// And that is the texel which they share.
void clearTexels(Launch& launch, RunAs stage, std::uint32_t texelBytes) {
    const auto arguments = launch.buffer<const FastClearArguments>(0)[0];
    const auto data = launch.buffer<std::uint8_t>(1);
    const auto blockBytes = macroblockBytes(launch, arguments, texelBytes);
    // Sizes of 1 and 2 bytes need one thread, 4 need two, 5 need three, 8 need four and 16 need
    // eight. eachMacroblock recognises packed texels by the three.
    const auto threadsPerBlock = (texelBytes + 1) / 2;
    const MacroblockSides block(arguments.sampleCount);
    // Uses the room that a texel has in memory: 1024 bytes per macroblock make 32 bits with one
    // sample, 512 make 16. So a lossy texture gets the tiles of smaller texels. Where no tile
    // shape fits, the level counts as not tiled.
    const auto tile = tileSize(8 * blockBytes / 256 * arguments.sampleCount);
    // A level that is narrower or lower than a tile has none.
    const bool hasTiles = arguments.isTiled && tile &&
                          arguments.levelWidth * block.width >= tile->width() &&
                          arguments.levelHeight * block.height >= tile->height();
    // Of macroblocks that are twice as wide as high, a row bit comes first.
    const auto inOrder = [&](std::uint32_t column, unsigned columnBits, std::uint32_t row,
                             unsigned rowBits) {
        // Two samples make macroblocks of 16 by 8 and eight make 8 by 4, so these begin with a bit
        // of the row; one and four samples make squares.
        return block.width != block.height ? interleave(row, rowBits, column, columnBits)
                                           : interleave(column, columnBits, row, rowBits);
    };
    const auto placeOf = [&](std::uint32_t column, std::uint32_t row) -> std::uint64_t {
        // In this layout macroblocks follow each other row by row, and tiles play no part.
        if (arguments.isLargeInterchange) {
            return blockBytes * (std::uint64_t{row} * arguments.levelWidth + column);
        }
        if (!hasTiles) {
            // Without tiles, the order runs through the whole level.
            return blockBytes * inOrder(column, ceilLog2(arguments.levelWidth), row,
                                        ceilLog2(arguments.levelHeight));
        }
        // How many bits of column and row stay within a tile: one that is 128 pixels wide holds 8
        // macroblocks of 16, which is 3 bits.
        const auto columnBits = tile->log2Width - ceilLog2(block.width);
        const auto rowBits = tile->log2Height - ceilLog2(block.height);
        // Adds up the rows of tiles above, the tiles to the left and the place inside the tile.
        // Column and row are passed on whole, so the last part relies on interleave using no more
        // than the given number of bits.
        return (row >> rowBits) * std::uint64_t{arguments.tiledStride} * blockBytes / 256 +
               (column >> columnBits) * std::uint64_t{kTileBytes} +
               blockBytes * inOrder(column, columnBits, row, rowBits);
    };
    eachMacroblock(launch, stage, arguments, threadsPerBlock,
                   [&](std::uint32_t column, std::uint32_t row) {
                       const auto place = placeOf(column, row);
                       // Writes eight texels at the start of the macroblock, one per subblock: 32
                       // bytes for texels of 4. The rest of its room is left as it was, as the
                       // headers say that the texels of a subblock are alike.
                       for (std::uint32_t i = 0; i < subblocks; ++i) {
                           const auto texel = place + i * texelBytes;  // they lie without gaps
                           // Indexes the last byte before the copy starts from the first.
                           data[texel + texelBytes - 1];
                           std::memcpy(&data[texel], arguments.value.data(), texelBytes);
                       }
                   });
}

void describeMipmapDraws() {
    using Program = BlitFragmentWord;
    // The six states run the same function, because drawMipmaps reads what it needs from values
    // and image states and not from the key. Each still needs its own entry, as they are described
    // by their exact state.
    for (const auto operation :
         {Program::mipmaps, Program::halvedMipmaps, Program::mipmapsInTwoParts}) {
        for (const bool isArray : {false, true}) {
            const auto state = Program{}
                                   .set<Program::Operation>(operation)
                                   .set<Program::Samples>(1)
                                   .set<Program::IsArray>(isArray)
                                   .raw();
            platform::FunctionDescription draw{.name = "draw mipmaps " + std::to_string(state),
                                               .type = TLQFunctionTypeFragment,
                                               .textures = {0},
                                               .writtenTextures = {0},
                                               .samplers = {0},
                                               .writesColor = true,
                                               .runs = drawMipmaps};
            // Adds one word per value in the order of the list, which is how drawMipmaps numbers
            // them.
            for (const auto value : mipmapValues) {
                draw.values.push_back({std::uint8_t(value), 0, 1});
            }
            describeDriverProgram(_CorvicStreamToken::blitFragment, state, std::move(draw));
        }
    }
}

void describeKernels() {
    const auto describe = [](UberBlit state, platform::FunctionDescription description) {
        description.name = "textures " + std::to_string(std::uint32_t(state));
        describeDriverProgram(_CorvicStreamToken::uberBlit, std::uint32_t(state),
                              std::move(description));
    };
    // Declares all four texture slots, since format and kind of the source decide at launch which
    // one is read.
    describe(UberBlit::toBuffer,
             {.buffers = {0, 1, 2}, .textures = {0, 1, 2, 3}, .runs = textureOrBufferToBuffer});
    // One function does for both: the offsets come from the record, and the bytes are moved as
    // they are.
    for (const auto state : {UberBlit::convertingBufferToTexture, UberBlit::bufferToTexture}) {
        describe(state, {.buffers = {0, 1}, .writtenTextures = {0, 1}, .runs = bufferToTexture});
    }
    // Read textures come before written ones in the image states. Slots 2 and 3 are therefore
    // states 0 and 1 in textureToTexture, and the written slots 0 and 1 are states 2 and 3.
    const platform::FunctionDescription between{
        .buffers = {1}, .textures = {2, 3}, .writtenTextures = {0, 1}, .runs = textureToTexture};
    describe(UberBlit::textureToTexture, between);
    // Copied before the sampler is added, so the plain copy does not ask for one.
    auto scaling = between;
    scaling.samplers = {0};
    describe(UberBlit::scaledTextureToTexture, std::move(scaling));
}

void describeHardwareBlits() {
    platform::FunctionDescription blit{.name = "hardware blit",
                                       .textures = {BlitTextureSlots::source},
                                       .writtenTextures = {BlitTextureSlots::destination},
                                       .samplers = {0},
                                       .runs = blitTextures};
    BlitValues::describe(hardwareValues, blit);
    // Described without a state: blitTextures itself reads format and block handling from the key
    // of the launch.
    describeDriverProgram(_CorvicStreamToken::blitCompute, std::nullopt, std::move(blit));
}

void describeDraws() {
    platform::FunctionDescription points{.name = "texels of points",
                                         .type = TLQFunctionTypeVertex,
                                         .textures = {0},
                                         .runs = copyTexelsOfPoints};
    BlitValues::describe(pointValues, points);
    describeDriverProgram(_CorvicStreamToken::blitVertex, std::nullopt, std::move(points));

    platform::FunctionDescription draw{.name = "draw blit",
                                       .type = TLQFunctionTypeFragment,
                                       .buffers = {0},
                                       .textures = {0},
                                       .samplers = {0},
                                       .writesColor = true,
                                       .runs = drawBlit};
    // The order has to stay as it is, because drawBlit and readDrawnTexture get these words by
    // their numbers.
    for (const auto value : drawValues) draw.values.push_back({std::uint8_t(value), 0, 1});
    describeDriverProgram(_CorvicStreamToken::blitFragment, std::nullopt, std::move(draw));
    describeMipmapDraws();
}

void describeFastClears() {
    const auto clear = [](FastClearWord state, const std::function<void(Launch&, RunAs)>& run) {
        platform::FunctionDescription program{
            .name = "fast clear " + std::to_string(state.raw()),
            .buffers = {0, 1},
            .runs = [=](Launch& launch) { run(launch, RunAs::kernel); }};
        // Hands over a copy, because the same description is changed below and used again for the
        // clear by vertices.
        describeDriverProgram(_CorvicStreamToken::blitFastClear, state.raw(), program);
        program.name += " by vertices";
        program.runs = [=](Launch& launch) { run(launch, RunAs::vertices); };
        describeDriverProgram(_CorvicStreamToken::blitVertexFastClear, state.raw(),
                              std::move(program));
    };
    clear(FastClearWord{}.set<FastClearWord::Metadata>(), clearHeaders);
    // Headers are copied by a kernel alone, so this one does not go through the helper for clears.
    describeDriverProgram(_CorvicStreamToken::blitFastClear,
                          FastClearWord{}.set<FastClearWord::CopiesHeaders>().raw(),
                          {.name = "copy headers", .buffers = {0, 1, 2}, .runs = copyHeaders});
    // These are the sizes that have a program; 5 is that of packed texels, which macroblockBytes
    // gives the room of 8.
    for (const std::uint32_t bytes : {1, 2, 4, 5, 8, 16}) {
        clear(FastClearWord{}.set<FastClearWord::TexelSize>(bytes),
              [bytes](Launch& launch, RunAs stage) { clearTexels(launch, stage, bytes); });
    }
}

}  // namespace

// Has to run before a launch can find one of these programs by its token. The four parts do not
// depend on each other's order.
void describeTextureBlits() {
    describeKernels();
    describeHardwareBlits();
    describeDraws();
    describeFastClears();
}

}  // namespace host
