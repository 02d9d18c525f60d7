/*
 * Packs what programs need, viewports and the driver's own primitives into hardware words. Launch,
 * vertex and fragment words all draw on the same codes, computed from a state-load encoder and the
 * program's own register count; the encoder's register ends and size must therefore be final by
 * then. Viewports are first set, which fixes their count, and then emitted. A primitive block is
 * written at once, and its caller gets back pointers for the vertex data still to be filled in.
 */
#include "driver/programs/state_tokens.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>

#include "driver/common/bits.h"

namespace Zarn {
namespace {

// Copies bytewise, so the place needs no alignment, and answers the next free place so that calls
// can be chained.
template <class T>
std::uint8_t* append(std::uint8_t* place, const T& value) {
    std::memcpy(place, &value, sizeof value);
    return place + sizeof value;
}

}  // namespace

// Counts rise in steps of four: 5 samplers make two fours and get code 2, 9 to 16 share code 3, 17
// to 20 get 4, and more get 5. Custom border colors have codes of their own, 6 for up to 8
// samplers and 7 beyond, even when there are none.
std::uint64_t samplerCode(std::uint32_t samplers, bool customBorderColors) {
    if (customBorderColors) return samplers < 9 ? 6 : 7;
    constexpr std::uint8_t codes[] = {0, 1, 2, 3, 3, 4};
    const auto fours = divideUp(samplers, 4);
    return fours < std::size(codes) ? codes[fours] : 5;
}

ProgramCodes::ProgramCodes(const ESLStateLoadEncoderGen1& encoder, std::uint32_t uniformRegisters,
                           bool customBorderColors) {
    constexpr std::size_t block = 64, codedBlocks = 4;
    // The state-load program may fill more registers than the program reads, or fewer, so the
    // larger end counts: 40 registers take two blocks of 32.
    const auto uniformBlocks = divideUp(std::max(encoder.uniformRegisterEnd, uniformRegisters), 32);
    uniforms = std::max(uniformBlocks, 1u);  // the fields keep the lowest bits
    images = divideUp(std::uint32_t(encoder.imageRegisterEnd), 8);
    samplers = samplerCode(encoder.samplerRegisterEnd, customBorderColors);
    // Both kinds of registers are covered by the larger count. None at all gives the same code as
    // 1 to 8; 9 gives 2.
    const auto phase = std::max(encoder.constantPhaseRegisters, encoder.invariantSpillRegisters);
    constantPhase = phase == 0 ? 1 : divideUp(std::uint32_t(phase), 8);
    // Whole blocks of 64 bytes, rounded down: 200 bytes give 3. From 256 bytes on the code is 0,
    // as it is below 64.
    length = encoder.size() < codedBlocks * block ? encoder.size() / block : 0;
}

void patchPipelineParams(LaunchHeader& header, LaunchProgram& program,
                         const ESLStateLoadEncoderGen1& encoder, std::uint32_t uniformRegisters,
                         bool customBorderColors) {
    const ProgramCodes codes(encoder, uniformRegisters, customBorderColors);
    header.set<LaunchHeader::UniformRegisterCode>(codes.uniforms)
        .set<LaunchHeader::ImageCode>(codes.images)
        .set<LaunchHeader::SamplerCode>(codes.samplers)
        .set<LaunchHeader::ConstantPhaseCode>(codes.constantPhase);
    program.set<LaunchProgram::LengthCode>(codes.length);
}

// ---- Viewports

namespace {

/// Too large a value becomes the largest; converted first, it would be infinite.
float toFloat(double value) {
    constexpr double largest = std::numeric_limits<float>::max();
    return float(std::clamp(value, -largest, largest));
}

/// Sizes may be negative.
struct Span {
    // A negative size reaches back from the origin: origin 10 and size -4 span 6 to 10. `low` must
    // be declared before `high`, which is computed from it.
    Span(double origin, double size)
        : low(size < 0 ? origin + size : origin), high(low + std::abs(size)) {}
    // Spans that merely touch, such as 0 to 10 and 10 to 20, do not overlap.
    bool overlaps(const Span& other) const { return low < other.high && other.low < high; }
    double low, high;
};

bool overlap(const ViewportImpl& a, const ViewportImpl& b) {
    return Span(a.originX, a.width).overlaps(Span(b.originX, b.width)) &&
           Span(a.originY, a.height).overlaps(Span(b.originY, b.height));
}

}  // namespace

bool PPPEncoderGen5::RasterToken::setViewports(const ViewportImpl* viewports, std::uint32_t count) {
    // There must be at least one viewport, since the header stores the count less one; `emit`
    // takes its count from there.
    count = std::min(count, std::uint32_t(mostViewports));
    header.set<ViewportHeader::CountMinusOne>(count - 1);
    bool overlaps = false;
    for (std::uint32_t i = 0; i < count; ++i) {
        const auto& viewport = viewports[i];
        // The transform is a center and a half size: origin 0 and width 100 give offset 50 and
        // scale 50. The vertical scale is negated, so that y grows downwards.
        const float halfWidth = toFloat(viewport.width) * 0.5f;
        const float halfHeight = toFloat(viewport.height) * 0.5f;
        _transforms[i] = {toFloat(viewport.originX) + halfWidth,
                          halfWidth,
                          toFloat(viewport.originY) + halfHeight,
                          -halfHeight,
                          float(viewport.near),
                          float(viewport.far - viewport.near)};
        // Comparing with the earlier viewports alone meets each pair once, and the first overlap
        // found ends the comparing.
        overlaps = overlaps ||
                   std::any_of(viewports, viewports + i,
                               [&](const ViewportImpl& other) { return overlap(viewport, other); });
    }
    _flags.set<ViewportFlags::Overlap>(overlaps);
    return overlaps;
}

std::uint8_t* PPPEncoderGen5::RasterToken::emit(std::uint8_t* destination) const {
    const auto write = [&](const void* bytes, std::size_t size) {
        std::memcpy(destination, bytes, size);
        destination += size;
    };
    // The clip regions must be filled for the whole count by now. Two viewports take 8 + 2 * 32 =
    // 72 bytes.
    write(&header, sizeof header);
    write(clips.data(), count() * sizeof clips[0]);
    write(&_flags, sizeof _flags);
    write(_transforms.data(), count() * sizeof _transforms[0]);
    return destination;
}

// ---- Primitives of the driver's own

ISPPFEncoderGen2::PrimitiveBlock::Control ISPPFEncoderGen2::PrimitiveBlock::emit(
    std::uint8_t* destination, std::uint64_t gpuAddress, VertexEncoder& vertices) const {
    constexpr std::uint32_t padding = 0x88888888;
    constexpr std::uint64_t page = 32768;
    using Kinds = PrimitiveBlockKinds;
    const std::uint64_t vertexBytes = tail.get<PrimitiveBlockTail::VertexBytesMinusOne>() + 1;
    const auto layoutVertices = layout.get<PrimitiveBlockLayout::Vertices>();
    const auto front =
        roundUp(layoutVertices * vertexBytes + layout.get<PrimitiveBlockLayout::ExtraBytes>(), 4);

    // The front is skipped, not written: it is the caller's room for the vertices' bytes.
    auto* place = destination + front;
    for (std::uint64_t i = 0; i < layout.get<PrimitiveBlockLayout::PadWords>(); ++i) {
        place = append(place, padding);
    }
    // The hardware is given this address, behind vertices and padding. It holds only if
    // `destination` and `gpuAddress` name the same memory.
    const auto start = gpuAddress + std::uint64_t(place - destination);
    place = append(place, PrimitiveBlockStart{programNeeds, program, first, kinds, others[0]});

    const bool third = kinds.get<Kinds::Third>(), fourth = kinds.get<Kinds::Fourth>();
    // The order is that of `others` from index 1. With just `Fourth` set, `others[2]` is the one
    // word written, and the count is 1.
    const bool present[] = {third, fourth, third && fourth,
                            kinds.get<Kinds::First>() || kinds.get<Kinds::Second>(),
                            kinds.get<Kinds::Choice>() == 2};
    std::uint32_t optional = 0;
    for (std::size_t i = 0; i < std::size(present); ++i) {
        if (!present[i]) continue;
        place = append(place, others[1 + i]);
        ++optional;
    }
    place = append(append(place, layout), tail);

    const auto valueBytes = primitiveCornerBytes(vertexCount);
    std::memset(place, 0, valueBytes);
    vertices = {std::uint32_t(layoutVertices / 4), destination, place, place + valueBytes};

    // The range tested for page crossings extends ten vertices' bytes past the values, though
    // nothing is written there.
    const auto end =
        gpuAddress + std::uint64_t(vertices.end - destination) + roundUp(10 * vertexBytes, 4);
    const auto firstPage = gpuAddress / page * page, lastPage = end / page * page;
    // The other page is the one that the start is not in. If the block begins at 65500 and starts
    // at 65600, the start lies in the page at 65536, and the other is 32768.
    const auto otherPage = start / page * page == firstPage ? lastPage : firstPage;
    const bool crosses = firstPage != lastPage;
    const auto mark = crosses && otherPage != 0 ? PrimitiveBlockControl::twoPages
                                                : PrimitiveBlockControl::onePage;
    // `vertexCount` must be at least 1. The parity covers the stored value: 3 vertices store 2,
    // with one bit set, so parity 1; 4 store 3, so parity 0.
    const auto last = vertexCount - 1;
    Control control{PrimitiveBlockControl::fromRaw(mark), {}};
    control.kind.set<PrimitiveBlockControl::OptionalWords>(optional)
        .set<PrimitiveBlockControl::VerticesMinusOne>(last)
        .set<PrimitiveBlockControl::Parity>(
            std::popcount(last & PrimitiveBlockControl::VerticesMinusOne::limit) % 2);
    control.address.set<PrimitiveBlockAddress::Address>(start);
    if (crosses) control.address.set<PrimitiveBlockAddress::OtherPage>(otherPage);
    return control;
}

// ---- Vertex programs

VDMEncoderGen4::VsStateToken::VsStateToken(const ESLStateLoadEncoderGen1& encoder,
                                           const Fenwo::VsStateConfig& config, bool rasterizes,
                                           std::uint32_t provokingVertexMode,
                                           bool customBorderColors) {
    using Flags = Fenwo::VsStateConfig::OutputFlags;
    const ProgramCodes codes(encoder, config.uniformRegisters, customBorderColors);
    needs.set<VertexStageNeeds::UniformRegisterCode>(codes.uniforms)
        .set<VertexStageNeeds::ImageCode>(codes.images)
        .set<VertexStageNeeds::SamplerCode>(codes.samplers)
        .set<VertexStageNeeds::ConstantPhaseCode>(codes.constantPhase)
        .set<VertexStageNeeds::SpecialOutputs>(config.outputFlags.get<Flags::Special>() != 0);
    program.set<VertexStageProgram::LengthCode>(codes.length);

    // Spilling adds one output to the sum. With 10 and 4 outputs it is 15 without spills, which
    // stores 0 blocks, and 16 with them, which stores 1.
    const auto allOutputs =
        config.firstOutputs + config.secondOutputs + 2 - (config.spillBytes == 0);
    outputs.set<VertexStageOutputs::First>(config.firstOutputs)
        .set<VertexStageOutputs::Blocks>(std::max(allOutputs / 8, 1u) - 1)
        .set<VertexStageOutputs::Second>(config.secondOutputs);
    mode.set<VertexStageMode::ProvokingVertex>(provokingVertexMode)
        .set<VertexStageMode::Special>(config.special)
        .set<VertexStageMode::Discards>(rasterizes ? 0 : 3)
        .set<VertexStageMode::PrimitiveIdentifier>(
            config.outputFlags.get<Flags::PrimitiveIdentifier>());
}

// ---- Fragment programs

FragmentStateWords fragmentStateWords(const ESLStateLoadEncoderGen1& encoder,
                                      std::uint32_t uniformRegisters, bool customBorderColors,
                                      std::uint8_t code) {
    using Needs = FragmentStageNeeds;
    const ProgramCodes codes(encoder, uniformRegisters, customBorderColors);
    FragmentStateWords words;
    words.needs.set<Needs::UniformRegisterCode>(codes.uniforms)
        .set<Needs::ImageCode>(codes.images)
        .set<Needs::SamplerCode>(codes.samplers)
        .set<Needs::ConstantPhaseCode>(codes.constantPhase);
    words.program.set<FragmentStageProgram::LengthCode>(codes.length);
    words.code.set<FragmentStageCode::Code>(code);
    return words;
}

}  // namespace Zarn
