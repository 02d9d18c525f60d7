/*
 * Turns the colour targets of a pipeline into a layout of tile memory and the draw-buffer state
 * that describes it. The two initialize functions gather formats, mapping and sample counts;
 * buildDrawBufferState then does the arithmetic from those fields. It first tries whether
 * everything fits with integers unpacked, and the answer helps decide how pixels are stored before
 * a second SampleMemory hands out the real offsets. What cannot be known yet, because formats are
 * open or targets are bound late, is written as a marker instead of a number.
 */
#include "driver/compiler/framebuffer_compiler_config.h"

#include <algorithm>

#include "driver/common/bits.h"
#include "driver/compiler/specializable_state.h"

namespace Zarn {
namespace {

using Config = FramebufferCompilerConfig;

struct Footprint {
    std::uint32_t bytes = 0, alignment = 1;
};
/// By type of pixel.
struct PixelSize {
    // A size is bytes plus bytesPerComponent times the number of components, so a row sets one of
    // the two and leaves the other 0. Three components of half take 6 bytes, four take 8, and
    // packed takes 4 whatever the count.
    std::uint8_t bytesPerComponent, bytes, alignment;
};
constexpr PixelSize none{0, 0, 1}, byte{1, 0, 1}, half{2, 0, 2}, word{4, 0, 4}, packed{0, 4, 4};
// Indexed by the value of RenderPixelType, so the order has to follow the enumeration. The
// assertion below notices a wrong length, but not two entries that are swapped.
constexpr PixelSize pixelSizes[] = {none, none, byte,   byte,   byte,   byte,   half, half,
                                    half, half, word,   word,   half,   half,   half, half,
                                    half, word, packed, packed, packed, packed, half};
static_assert(std::size(pixelSizes) == std::size_t(RenderPixelType::srgbxr10) + 1);

/// Packed integers have a type of their own, which is used only when memory is short.
RenderPixelType pixelType(const TextureFormat& format, bool unpacksIntegers) {
    const bool isUnpacked =
        unpacksIntegers && format.renderPixelType == RenderPixelType::uint1010102;
    return isUnpacked ? RenderPixelType::uint16 : format.renderPixelType;
}

Footprint footprint(const Config::Target& target, bool unpacksIntegers) {
    // Room for four components of word, 4 * 4 bytes at alignment 4, which is the widest row of the
    // table.
    constexpr Footprint ofOpenTarget{16, 4};
    if (target.isOpen) return ofOpenTarget;
    // An absent target takes no bytes and has alignment 1, so it does not raise the common
    // alignment.
    if (!target.format) return {};
    const auto& size = pixelSizes[std::size_t(pixelType(*target.format, unpacksIntegers))];
    return {size.bytes + size.bytesPerComponent * std::uint32_t(target.format->componentCount),
            size.alignment};
}

/// Targets that are bound late may come in any order, so all are aligned alike. 0: each in its way.
std::uint32_t commonAlignment(const Config& config, bool unpacksIntegers) {
    if (config.mapping != Config::Mapping::boundLate) return 0;
    std::uint32_t alignment = 1;
    for (const auto& target : config.targets) {
        alignment = std::max(alignment, footprint(target, unpacksIntegers).alignment);
    }
    return alignment;
}

/// One target behind the other, and behind the end what does not fit.
struct SampleMemory {
    const std::uint32_t budget, commonAlignment;
    std::uint32_t used = 0, spilled = 0;
    bool spills = false;

    std::uint32_t place(const Footprint& target) {
        const auto alignment = commonAlignment ? commonAlignment : target.alignment;
        const auto offset = roundUp(used, alignment);
        // Once a target does not fit, all later ones go outside too, however small. With a budget
        // of 64 and 56 used, a target of 16 bytes aligned to 4 would end at 72, so it gets offset
        // 64; one of 4 bytes after it gets 80, although there was still room for it inside.
        spills |= offset + target.bytes > budget;
        if (!spills) {
            used = offset + target.bytes;
            return offset;
        }
        const auto outside = roundUp(spilled, alignment);
        spilled = outside + target.bytes;
        return budget + outside;
    }
};

bool allFit(const Config& config, std::uint32_t budget) {
    // Integers count as unpacked here, so this asks whether memory is plentiful enough to do
    // without the packed form.
    SampleMemory memory{budget, commonAlignment(config, true)};
    for (const auto& target : config.targets) {
        if (target.isPresent()) memory.place(footprint(target, true));
    }
    return !memory.spills;
}

CorvicDrawBuffer describe(const Config::Target& target, bool unpacksIntegers) {
    using Buffer = CorvicDrawBuffer;
    if (target.isOpen) return Buffer{}.set<Buffer::SourceFormat>(Buffer::openFormat);
    // Callers have to skip absent targets, since one that is not open must have a format here.
    const auto& format = *target.format;
    const auto type = pixelType(format, unpacksIntegers);
    const bool encodesGamma = type == RenderPixelType::unorm8 &&
                              format.gammaEncoding != eZarnTextureFormatGammaEncoding::none;
    return Buffer{}
        .set<Buffer::SourceFormat>(std::uint64_t(type))
        .set<Buffer::Components>(format.componentCount)
        .set<Buffer::GammaCorrection>(encodesGamma)
        .set<Buffer::Swizzle>(format.preEmitSwizzle())
        .set<Buffer::Packed>(type != format.renderPixelType);
}

}  // namespace

FramebufferCompilerConfig FramebufferCompilerConfig::initialize(
    const SpecializableRenderPipelineState& pipeline, std::uint32_t statelessPipeline,
    std::uint32_t lateBoundTargets) {
    FramebufferCompilerConfig config;
    switch (pipeline.mapping) {
        case TLQColorAttachmentMappingStateIdentity:
        case TLQColorAttachmentMappingStateUnspecialized:
            break;
        case TLQColorAttachmentMappingStateMapped:
            config.mapping = Mapping::mapped;
            break;
        default:
            config.mapping = Mapping::boundLate;
    }
    // Only the value 1 forces late binding. It overrides the mapping of the pipeline and has to
    // come before isForLateBinding is derived from it.
    if (lateBoundTargets == 1) config.mapping = Mapping::boundLate;
    config.isForLateBinding = config.mapping == Mapping::boundLate;

    // A map of the pipeline says where its outputs go, not what lies there.
    const bool areAllOpen = statelessPipeline != 0 ||
                            (config.mapping == Mapping::mapped && pipeline.areMappedFormatsOpen);
    for (std::size_t i = 0; i < config.targets.size(); ++i) {
        const auto pixelFormat = pipeline.colorAttachments[i].pixelFormat;
        auto& target = config.targets[i];
        // When all are open, even a target without a pixel format counts as present, and room is
        // kept for it.
        target.isOpen = areAllOpen || pixelFormat == TLQPixelFormatUnspecialized;
        if (!target.isOpen && pixelFormat != TLQPixelFormatNone) {
            target.format = &Fenwo::TextureFormatTable::chooseTextureFormatOBJC(pixelFormat);
        }
    }
    config.rasterSampleCount = pipeline.rasterSampleCount;
    config.colorSampleCount = pipeline.colorSampleCount;
    return config;
}

FramebufferCompilerConfig FramebufferCompilerConfig::initialize(
    const TLQTileRenderPipelineDescriptor& pipeline) {
    // Mapping and isOpen keep their defaults, so tile pipelines have a budget of 64 bytes, and
    // their size is known unless targets spill.
    FramebufferCompilerConfig config;
    for (std::size_t i = 0; i < config.targets.size(); ++i) {
        const auto pixelFormat = pipeline.colorAttachments[i].pixelFormat;
        if (pixelFormat == TLQPixelFormatNone) continue;
        config.targets[i].format = &Fenwo::TextureFormatTable::chooseTextureFormatOBJC(pixelFormat);
    }
    // A count of 0 means that none was given, and sampleCount of the pipeline takes its place.
    const auto samples = [&](std::uint64_t count) {
        return std::uint32_t(count ? count : pipeline.sampleCount);
    };
    // Kernels run for pixels, not for what the rasterizer covers.
    const bool isKernel =
        pipeline.tileFunction && pipeline.tileFunction->functionType() == TLQFunctionTypeKernel;
    config.colorSampleCount = samples(pipeline.colorSampleCount);
    config.rasterSampleCount =
        isKernel ? config.colorSampleCount : samples(pipeline.rasterSampleCount);
    return config;
}

TileMemoryLayout FramebufferCompilerConfig::buildDrawBufferState(
    std::uint32_t imageblockSampleLength) const {
    using Buffer = CorvicDrawBuffer;
    using Common = DrawBuffersInCommon;
    constexpr std::uint64_t unknownPartitionSize = Common::PartitionSize::limit;
    const bool isBoundLate = mapping == Mapping::boundLate;
    const bool hasOpenFormats = std::any_of(targets.begin(), targets.end(),
                                            [](const auto& target) { return target.isOpen; });
    const auto budget = mostBytesPerSample(isForLateBinding);

    const bool fits = allFit(*this, budget);
    // Integers keep their packed type as soon as one format is open or targets are bound late,
    // even if the trial fitted.
    const bool unpacksIntegers = fits && !hasOpenFormats && !isBoundLate;

    TileMemoryLayout layout;
    std::array<Buffer, 8> buffers{};
    SampleMemory memory{budget, commonAlignment(*this, fits)};
    bool isAfterOpen = false;
    for (std::size_t i = 0; i < targets.size(); ++i) {
        const auto& target = targets[i];
        if (!target.isPresent()) continue;
        const auto offset = memory.place(footprint(target, unpacksIntegers));
        isAfterOpen |= target.isOpen;
        // Offsets behind an open target depend on its real size, so they are marked as unknown,
        // that of the open one included. Target 0 starts at 0 whatever its format, so only late
        // binding makes its offset unknown.
        const bool isUnknown = isBoundLate || (isAfterOpen && i != 0);
        buffers[i] = describe(target, unpacksIntegers);
        // Spills is read while targets are still being placed. With a fixed mapping and the
        // smaller budget, those before the first that does not fit are therefore still known to
        // lie in the tile, while that one and its followers are not.
        buffers[i]
            .set<Buffer::PartitionOffset>(isUnknown ? Buffer::openPartitionOffset : offset)
            .set<Buffer::KnownInTile>(fits || isForLateBinding || !(isBoundLate || memory.spills));
        layout.packedTargets |= std::uint32_t(buffers[i].get<Buffer::Packed>()) << i;
    }

    auto& common = layout.state.common;
    std::uint64_t enabled = 0;
    for (std::size_t i = 0; i < buffers.size(); ++i) {
        // The map is applied after the offsets are fixed, so it moves nothing in memory. If it
        // began with 1, 0, output 0 would get the description of target 1. Absent targets still
        // have source format 0 and get no bit in enabled.
        const auto& buffer = buffers[attachmentMap[i]];
        if (buffer.get<Buffer::SourceFormat>() == 0) continue;
        layout.state.targets[i] = buffer;
        enabled |= 1ull << i;
    }
    // A length that programs chose goes before what the targets used. The result is a multiple of
    // 8 and at least 8: 12 bytes give 16, and none give 8. After a spill the whole budget is
    // taken.
    const auto wanted = imageblockSampleLength ? imageblockSampleLength : memory.used;
    layout.bytesPerSample =
        memory.spills ? budget : std::clamp(roundUp(std::min(wanted, budget), 8), 8u, budget);
    layout.spillBytesPerSample = memory.spilled;
    const bool knowsSpilling = !memory.spills || isForLateBinding;
    const bool knowsSize = !hasOpenFormats && !isBoundLate && knowsSpilling;
    // Spills says something only where SpillsKnown is set, because a spill without late binding
    // leaves both clear. An unsettled size is stored as the marker, although bytesPerSample of the
    // layout still holds the computed number. Sample counts are stored as logarithms, so 4 becomes
    // 2.
    common.set<Common::Enabled>(enabled)
        .set<Common::SampleCountLog2>(floorLog2(rasterSampleCount))
        .set<Common::ColorSampleCountLog2>(floorLog2(colorSampleCount))
        .set<Common::PartitionSize>(knowsSize ? layout.bytesPerSample : unknownPartitionSize)
        .set<Common::Spills>(memory.spills && knowsSpilling)
        .set<Common::SpillsKnown>(knowsSpilling);
    return layout;
}

}  // namespace Zarn
