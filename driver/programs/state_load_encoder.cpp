/*
 * Builds the programs that load uniforms, image states and sampler states into registers before
 * another program starts, and writes a copy of them for each use. The `add` methods append
 * instructions, while the `patch` methods fill in a header that is held apart until `finish`
 * appends it, followed by the end or a branch. After that only `patchLdshdrTempSpillSize` still
 * reaches the finished bytes. `emitUscStateLoad` leaves the encoder as it is and puts addresses,
 * constants and local memory into the copy alone, so one program serves many uses.
 */
#include "driver/programs/state_load_encoder.h"

#include <algorithm>
#include <cstring>

#include "driver/common/bits.h"
#include "driver/common/unaligned.h"
#include "driver/submission/spill_info.h"

namespace Zarn {
namespace {

/// By the logarithms of height and width. The hardware keeps images in rectangles of these shapes;
/// `none` marks those that it does not have.
constexpr std::uint8_t none = 255;
// Rows go by height, columns by width. `none` begins where the two logarithms add up to more than
// 10, which is beyond 1024 pixels.
constexpr std::uint8_t shapeCodes[11][11] = {
    {36, 36, 39, 35, 6, 15, 29, 20, 28, 13, 7},
    {36, 38, 34, 2, 14, 31, 21, 52, 12, 5, none},
    {37, 33, 3, 10, 30, 23, 53, 60, 4, none, none},
    {32, 1, 11, 26, 22, 55, 61, 44, none, none, none},
    {0, 9, 27, 18, 54, 63, 45, none, none, none, none},
    {8, 25, 19, 50, 62, 47, none, none, none, none, none},
    {24, 17, 51, 58, 46, none, none, none, none, none, none},
    {16, 49, 59, 42, none, none, none, none, none, none, none},
    {48, 57, 43, none, none, none, none, none, none, none, none},
    {56, 41, none, none, none, none, none, none, none, none, none},
    {40, none, none, none, none, none, none, none, none, none, none},
};

// Sides are rounded up to powers of two: 20 by 12 is looked up as 32 by 16, in row 4 and column 5,
// which gives 63. The table is square, so its number of rows bounds the columns as well.
std::uint8_t shapeCode(std::uint32_t width, std::uint32_t height) {
    const auto column = ceilLog2(width), row = ceilLog2(height);
    return row < std::size(shapeCodes) && column < std::size(shapeCodes) ? shapeCodes[row][column]
                                                                         : none;
}

/// The smallest images say their shape in the place of the sample count.
std::uint32_t samplesCode(const ImageBlock& image) {
    // For these three shapes the sample count does not matter: 1 by 2 gives 3 with however many
    // samples. A larger image with 4 samples gives 2.
    const auto width = ceilLog2(image.width), height = ceilLog2(image.height);
    if (width == 0 && height == 0) return 1;
    if (width == 1 && height == 0) return 2;
    if (width == 0 && height == 1) return 3;
    return ceilLog2(image.samples);
}

// Three words are 12 bytes and take up 16.
std::uint64_t sampleBytes(const ImageBlock& image) { return roundUp(4 * image.sampleWords, 8); }

// An image without pixels takes nothing; fewer than 16 pixels count as 16, and no samples as one.
// With 20 by 12 pixels, 4 samples and 3 words there are 512 pixels of 4 times 16 bytes, 32768 in
// all.
std::uint64_t imageBytes(const ImageBlock& image) {
    if (image.width == 0 || image.height == 0) return 0;
    const auto pixels = nextPowerOfTwo(image.width) * nextPowerOfTwo(image.height);
    return sampleBytes(image) * std::max(image.samples, 1u) * roundUp(pixels, 16);
}

void setTotal(LocalMemoryWords& words, std::uint64_t memory) {
    // The field takes a number of bytes, and the 255 round it up to granules of 256: 300 becomes
    // 555, which holds two. For 0 it stays below one granule, in line with the flag below.
    words.size.set<LocalMemorySize::Granules>(memory + 255);
    words.shape.set<LocalMemoryShape::Used>(memory != 0);
}

/// These variants need two granules where others need one.
bool needsTwoGranules(ProgramVariantType variant) {
    switch (variant) {
        case ProgramVariantType::userVertex:
        case ProgramVariantType::tileDispatchVertex:
        case ProgramVariantType::blitVertex:
        case ProgramVariantType::blitFastClearVertex:
        case ProgramVariantType::clearVisibilityVertex:
        case ProgramVariantType::passthroughVertex:
            return true;
        default:
            return std::uint32_t(variant) > 20;
    }
}
// Such a program gets neither a header nor an end from `finish`, and later patches leave its bytes
// alone.
constexpr auto variantWithoutHeader = ProgramVariantType(20);

/// 0 stands for 32.
std::uint64_t granules(std::uint32_t temporaries) {
    // A program without temporaries still asks for one granule, because a 0 would ask for the
    // most. Five temporaries need two granules.
    return temporaries == 0 ? 1 : divideUp(temporaries, 4);
}

}  // namespace

// ---- Local memory

void ESLInstructionEncoderGen2_3::SpecLM::setComputeImageBlockData(const ImageBlock& image,
                                                                   std::uint32_t memory) {
    // Without an image the fields are cleared and the shape says so, whatever they held before.
    // With 20 by 12 pixels, one sample of 2 words and 300 bytes of other memory, the image has
    // 4096 bytes and the total is 4396, or 18 granules.
    const auto bytes = imageBytes(image);
    size.set<LocalMemorySize::SampleBytes>(bytes ? sampleBytes(image) : 0)
        .set<LocalMemorySize::SamplesCode>(bytes ? samplesCode(image) : 0);
    shape.set<LocalMemoryShape::Shape>(bytes ? shapeCode(image.width, image.height)
                                             : LocalMemoryShape::noImage);
    setTotal(*this, memory + bytes);
}

void ESLInstructionEncoderGen2_3::SpecLM::setFragmentImageBlockData(const ImageBlock& image,
                                                                    std::uint32_t memory) {
    const auto bytes = imageBytes(image);
    // Unlike in compute, the size of a sample and the sample count are given even if the image has
    // no pixels. The shape then stays as it was.
    size.set<LocalMemorySize::SampleBytes>(sampleBytes(image))
        .set<LocalMemorySize::SamplesCode>(bytes ? samplesCode(image) : ceilLog2(image.samples));
    if (bytes) shape.set<LocalMemoryShape::Shape>(shapeCode(image.width, image.height));
    setTotal(*this, memory + bytes);
}

// ---- The program

std::uint32_t ESLStateLoadEncoderGen1::addUniformDMA(std::uint32_t firstRegister,
                                                     std::uint32_t count, std::uint64_t address) {
    // One instruction loads at most this many registers, so longer runs are split. The result is
    // the number of instructions, 0 if there is nothing to load.
    constexpr auto most = UniformLoad::most;
    std::uint32_t words = 0;
    for (std::uint32_t done = 0; done < count; done += most, ++words) {
        add(UniformLoad{}
                .set<UniformLoad::Register>(firstRegister + done)
                .set<UniformLoad::RegisterHigh>(firstRegister + done)
                .set<UniformLoad::Count>(std::min(count - done, most))
                .set<UniformLoad::Address>(address + std::uint64_t(done) * 4));
    }
    return words;
}

void ESLStateLoadEncoderGen1::addUniformConstant(std::uint32_t number, std::uint32_t value) {
    // Both register fields are given the whole number, and each takes its own part of it.
    add(UniformConstant{}
            .set<UniformConstant::Register>(number)
            .set<UniformConstant::RegisterHigh>(number)
            .set<UniformConstant::Value>(value));
}

std::uint32_t ESLStateLoadEncoderGen1::addImageStateDMA(std::uint32_t firstRegister,
                                                        std::uint32_t count,
                                                        std::uint64_t address) {
    // 100 images make two instructions: 64 states, then 36 from 1536 bytes further on into
    // registers that begin 64 higher. The result is 2.
    constexpr std::uint32_t most = 64, stateBytes = 24;
    std::uint32_t words = 0;
    for (std::uint32_t done = 0; done < count; done += most, ++words) {
        add(StateLoad{}
                .set<StateLoad::Kind>(StateLoad::images)
                .set<StateLoad::FirstRegister>(firstRegister + done)
                .set<StateLoad::Count>(std::min(count - done, most))
                .set<StateLoad::Address>(address + std::uint64_t(done) * stateBytes));
    }
    // The highest end of all loads so far, whatever their order.
    imageRegisterEnd = std::max(imageRegisterEnd, firstRegister + count);
    return words;
}

void ESLStateLoadEncoderGen1::addSamplerStateDMA(std::uint32_t firstRegister, std::uint32_t count,
                                                 std::uint64_t address) {
    // This is a single instruction and nothing is split, so the count has to fit into its field.
    add(StateLoad{}
            .set<StateLoad::Kind>(StateLoad::samplers)
            .set<StateLoad::FirstRegister>(firstRegister)
            .set<StateLoad::Count>(count)
            .set<StateLoad::Address>(address));
    samplerRegisterEnd = std::max(samplerRegisterEnd, firstRegister + count);
}

void ESLStateLoadEncoderGen1::addEmulatedIndirectUniformDMA(std::uint32_t firstRegister,
                                                            std::uint32_t count, std::uint32_t base,
                                                            std::uint32_t byteOffset) {
    using Load = IndirectUniformLoad;
    for (std::uint32_t i = 0; i < count; ++i) {
        // One instruction for each register, counting in words from the base: three registers from
        // byte 16 on read words 4, 5 and 6. The offset has to be a multiple of 4, as the rest is
        // dropped.
        const auto target = firstRegister + i, word = byteOffset / 4 + i;
        add(Load{}
                .set<Load::RegisterLow>(target)
                .set<Load::RegisterHigh>(target)
                .set<Load::BaseLow>(base)
                .set<Load::BaseHigh>(base)
                .set<Load::WordLow>(word)
                .set<Load::WordMiddle>(word)
                .set<Load::WordHigh>(word));
    }
    // The end follows even if there was nothing to load.
    add(indirectUniformEnd);
}

void ESLStateLoadEncoderGen1::appendHeader() {
    // Noted before anything is appended, because later patches and `emitUscStateLoad` find the
    // header by it.
    _headerOffset = _program.size();
    if (headerForm == HeaderForm::withLocalMemory) add(_header);
    if (headerForm == HeaderForm::programOnly) add(_header.program);
}

void ESLStateLoadEncoderGen1::finish() {
    _finished = true;
    if (_variant == variantWithoutHeader) return;
    auto& temporaries = _header.program.temporaries;
    // This has to happen before the header is copied into the program.
    if (needsTwoGranules(_variant) && temporaries.get<ProgramTemporaries::Granules>() == 1) {
        temporaries.set<ProgramTemporaries::Granules>(2);
    }
    appendHeader();
    const bool isFragment = _variant == ProgramVariantType::userFragment;
    // Fragment programs have this word even if it is 0, and its place is noted; others have it
    // only if there is something to say.
    if (isFragment || tail != 0) {
        if (isFragment) _fragmentWordOffset = _program.size();
        add(StateLoadTail{}.set<StateLoadTail::Value>(tail));
    }
    if (continuation != noContinuation) {
        add(stateLoadContinue);
        add(BranchInstruction(continuation));
    } else {
        add(stateLoadEnd);
    }
    // The size becomes a multiple of 8 bytes, after the last instruction is in.
    _program.resize(roundUp(_program.size(), 8));
}

// ---- The program that it starts

void ESLStateLoadEncoderGen1::patchLdshdr(std::uint32_t temporaries, std::uint64_t address,
                                          std::uint64_t size, std::uint32_t spillBytes,
                                          bool spillsInvariants) {
    constexpr std::uint64_t block = 64;
    constexpr std::uint8_t invariantRegisters = 128;
    // Clears the local memory, so `setLocalMemory` has to come after this method. Only the held
    // header changes here, which is why both belong before `finish`.
    _header.localMemory = {};
    auto& program = _header.program;
    // Counted in whole blocks and capped at 3: 100 bytes give 1, and 1000 bytes give 3 instead of
    // 15.
    program.size.set<ProgramSize::Blocks>(std::min<std::uint64_t>(size / block, 3));
    // The address is cut down to a multiple of 64 and split: 0x12345678 becomes 0x5640 here and
    // 0x1234 above. Bits from 32 on are dropped.
    program.addressLow = std::uint16_t(address / block * block);
    program.addressHigh = std::uint16_t(address >> 16);
    program.temporaries.set<ProgramTemporaries::Granules>(granules(temporaries));
    program.spill.set<ProgramSpill::SizeClass>(spillSizeClass(std::uint64_t(spillBytes) * 32));
    if (spillsInvariants) invariantSpillRegisters = invariantRegisters;
}

void ESLStateLoadEncoderGen1::patchLdshdrTempSpillSize(std::uint32_t temporaries,
                                                       std::uint32_t spillBytes) {
    auto& program = _header.program;
    program.temporaries.set<ProgramTemporaries::Granules>(granules(temporaries));
    program.spill.set<ProgramSpill::SizeClass>(spillSizeClass(std::uint64_t(spillBytes) * 32));
    // `finish` may have run already and will not raise the number again, so the same rule is
    // applied here.
    if (needsTwoGranules(_variant) &&
        program.temporaries.get<ProgramTemporaries::Granules>() == 1) {
        program.temporaries.set<ProgramTemporaries::Granules>(2);
    }
    // Before `finish` the held header is enough, since it is copied from there. Afterwards the
    // copy in the program has to be written over, in the form in which it was appended.
    if (!_finished || _variant == variantWithoutHeader) return;
    if (headerForm == HeaderForm::withLocalMemory) {
        std::memcpy(_program.data() + _headerOffset, &_header, sizeof _header);
    } else if (headerForm == HeaderForm::programOnly) {
        std::memcpy(_program.data() + _headerOffset, &program, sizeof program);
    }
}

void ESLStateLoadEncoderGen1::patchFragmentHeader(bool hasOutputValue, bool value9,
                                                  std::uint32_t secondTemporaries) {
    auto& program = _header.program;
    program.size.set<ProgramSize::FragmentOutputValue>(hasOutputValue)
        .set<ProgramSize::FragmentValue9>(value9);
    // The number is divided between two fields, so both have to be set together. A finished
    // program does not learn of it.
    const auto second = granules(secondTemporaries);
    program.temporaries.set<ProgramTemporaries::SecondGranules>(second);
    program.spill.set<ProgramSpill::SecondGranulesHigh>(second);
}

void ESLStateLoadEncoderGen1::setLocalMemory(std::uint32_t bytes) {
    setTotal(_header.localMemory, bytes);
}

// ---- Every use

namespace {

void patchAddress(std::uint8_t* place, const std::uint8_t* written, std::uint64_t value) {
    // The low half comes first. Each instruction is taken from the encoder's program and only its
    // half is filled in: 0x500001000 gives 0x1000 and then 5.
    for (const auto half : {std::uint32_t(value), std::uint32_t(value >> 32)}) {
        store(place, AddressHalfLoad{}
                         .set<AddressHalfLoad::Instruction>(load<std::uint64_t>(written))
                         .set<AddressHalfLoad::Half>(half));
        place += sizeof(AddressHalfLoad);
        written += sizeof(AddressHalfLoad);
    }
}

/// Two instructions whose halves are constants of 32 bits. The value is added to the first one that
/// was `written`.
void patchConstant(std::uint8_t* place, const std::uint8_t* written, std::uint64_t value) {
    // The sum is formed in 64 bits so that a carry reaches the upper half: 0x1FFFFFFF0 with 0x20
    // written gives 0x10 below and 2 above. The instructions are 8 bytes apart, each with its
    // constant at byte 2. What was written in the second one is not used.
    value += load<std::uint32_t>(written + 2);
    store(place + 2, std::uint32_t(value));
    store(place + 10, std::uint32_t(value >> 32));
}

}  // namespace

/// Copies everything and then writes over what changes. It never reads the copy: a processor waits
/// for bytes that it has only just written in other pieces.
std::uint8_t* emitUscStateLoad(const ESLStateLoadEncoderGen1& encoder,
                               const ESLStateLoadEncoderGen1::SpecLM& localMemory,
                               std::uint8_t* destination, const StateLoadSections& sections,
                               const std::uint32_t* patches, const StateLoadValues& values) {
    const auto* const program = encoder.program().data();
    const auto size = encoder.size();
    std::memcpy(destination, program, size);
    // In the front, a patch is a pair: the index of the value, then the byte at which the
    // instructions stand. The patches are read in one pass, so their order has to be that of the
    // loops here.
    for (std::uint32_t i = 0; i < sections.frontAddresses; ++i, patches += 2) {
        patchAddress(destination + patches[1], program + patches[1], values[patches[0]]);
    }
    for (std::uint32_t i = 0; i < sections.frontConstants; ++i, patches += 2) {
        patchConstant(destination + patches[1], program + patches[1], values[patches[0]]);
    }
    std::size_t place = sections.frontBytes;
    const auto addAddress = [&](std::uint64_t address) {
        // The address is added to the word of the program, so whatever offset was encoded there
        // remains. This is how the relative loads differ although they share one base.
        store(destination + place,
              load<std::uint64_t>(program + place) + stateLoadAddress(address));
        place += sizeof(std::uint64_t);
    };
    for (std::uint32_t i = 0; i < sections.relative; ++i) addAddress(sections.base);
    for (std::uint32_t i = 0; i < sections.direct; ++i) addAddress(values[*patches++]);
    for (std::uint32_t i = 0; i < sections.indirect; ++i, patches += 2) {
        // Here the value is a pointer that the processor follows now, while it writes the copy;
        // the second number picks the element.
        const auto* array = reinterpret_cast<const std::uint64_t*>(values[patches[0]]);
        addAddress(array[patches[1]]);
    }
    for (std::uint32_t i = 0; i < sections.backConstants; ++i, patches += 2) {
        // These pairs are the other way round, with the place first. It counts from the end of the
        // address words, which `addAddress` has moved along by 8 bytes each.
        const auto constant = place + patches[0];
        patchConstant(destination + constant, program + constant, values[patches[1]]);
    }
    if (encoder.headerForm == ESLStateLoadEncoderGen1::HeaderForm::withLocalMemory) {
        // Only shape and size are replaced, at the start of the header; the part about the program
        // stays as copied.
        auto* const header = destination + encoder.headerOffset();
        store(header, localMemory.shape);
        store(header + sizeof localMemory.shape, localMemory.size);
    }
    return destination + size;
}

}  // namespace Zarn
