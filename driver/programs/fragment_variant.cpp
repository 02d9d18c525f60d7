#include "driver/programs/fragment_variant.h"

#include <algorithm>

#include "driver/device/device.h"
#include "driver/programs/dirty_arguments.h"
#include "driver/programs/render_metadata.h"
#include "driver/programs/state_tokens.h"
#include "driver/programs/tile_variants.h"

namespace Zarn {
namespace {

using Argument = DriverArgumentOffset;
using L = FragmentLinkField;

std::uint32_t readSampleLength(const ProgramTables& tables) {
    const auto& root = tables.architectureRoot;
    return root.has(RenderTable::tileArchitecture)
               ? root.table(RenderTable::tileArchitecture).u32(TileArchitectureField::sampleLength)
               : root.table(RenderTable::fragmentArchitecture)
                     .u32(FragmentArchitectureField::sampleLength);
}

/// None for a program that is not whole either.
std::unique_ptr<const ProgramVaryingTable> makeVaryingTable(const ProgramParts& parts) {
    if (!parts) return nullptr;
    auto& heaps = *parts.device.heaps;
    return ProgramVaryingTable::make(
        parts.request.forIndirectCommandBuffers ? heaps.indirectCode : heaps.code, *parts.program);
}

}  // namespace

// ---- What both have

PixelProgramVariant::PixelProgramVariant(ProgramParts& parts,
                                         const _CorvicDrawBufferState& drawBuffers,
                                         std::unique_ptr<const ProgramVaryingTable> varyings)
    : UserProgramVariant(parts),
      varyingTable(std::move(varyings)),
      dirtyGroups(
          getDirtyArguments(fragmentDirtyBits, arguments, !parts.program->bindings.loads.empty())),
      passRules(FragmentPassRules::read(*parts.program)),
      imageBlockSampleLength(readSampleLength(parts.program->tables)),
      passInfo(getShaderPassInfo(parts.program->tables, drawBuffers, passRules.reservedBits)) {
    patchLoadShaderHeader(*parts.program);
    loadState.finish();

    stateWords = describe(loadState.encoder, uniformRegisters, parts);
    if (const auto& indirect = loadState.executeIndirect) {
        executeIndirectWords = describe(indirect->encoder, indirect->uniformRegisters, parts);
    }
}

FragmentStateWords PixelProgramVariant::describe(const ESLStateLoadEncoderGen1& encoder,
                                                 std::uint32_t registers,
                                                 const ProgramParts& parts) const {
    auto words =
        fragmentStateWords(encoder, registers, parts.request.customBorderColors,
                           parts.program->tables.program.u8(ProgramField::fragmentStateCode));
    words.needs.set<FragmentStageNeeds::Inputs>(varyingTable->counts[0])
        .set<FragmentStageNeeds::MoreInputs>(varyingTable->counts[1]);
    return words;
}

void PixelProgramVariant::patchLoadShaderHeader(const CompiledProgram& program) {
    const auto& tables = program.tables;
    const auto fragment = tables.root.table(RenderTable::fragment);
    const auto second = program.reply.metadata(SectionGroup::metadata2).table(0);
    const bool hasTwoPasses = passRules.passType(passInfo.needsSecondPass) % 2 != 0;
    const bool isForced = tables.architectureRoot.table(RenderTable::tileArchitecture)
                              .flag(TileArchitectureField::setsValue9);
    const auto patch = [&](ESLStateLoadEncoderGen1& encoder) {
        encoder.patchFragmentHeader(
            fragment.u32(FragmentField::outputValue) != 0,
            isForced || (!hasTwoPasses && fragment.flag(FragmentField::value9)),
            second.u32(SecondFragmentField::temporaries));
    };
    patch(loadState.encoder);
    if (const auto& indirect = loadState.executeIndirect) patch(indirect->encoder);
}

void PixelProgramVariant::updateWithRuntimeState(const DynamicLoader::RuntimeState& linked) {
    require(linked);
    stateWords.needs.set<FragmentStageNeeds::SamplerCode>(samplerCode(linked));
}

void PixelProgramVariant::enumResources(
    const std::function<void(GantrelTellanResource&)>& visit) const {
    ProgramVariant::enumResources(visit);
    if (const auto& table = varyingTable->memory()) visit(*table.resource());
}

// ---- Fragment functions

namespace {

/// What the driver tells a fragment function about its draw and its pass. Sample positions are two
/// words each.
constexpr auto fragmentValues(std::uint16_t samples) {
    return std::to_array<ValueSource>({
        {24, Argument::driver, 0, 226, 1},
        {25, Argument::driver, 0, 225, 1},
        {27, Argument::driver, 0, 219, 4},
        {28, Argument::driver, 0, 223, 2},
        {43, Argument::driver, 1, 184, 1},
        {56, Argument::driver, 0, 227, 1},
        {64, Argument::driver, 0, 4, 2},  // address of the values themselves
        {75, Argument::driver, 0, 168, std::uint16_t(2 * samples)},
        {105, Argument::driver, 0, 6, 2},
        {106, Argument::driver, 0, 8, 1},
        {107, Argument::driver, 0, 9, 1},
        {111, Argument::driver, 0, 484, 1},
        {112, Argument::driver, 0, 485, 1},
        {140, Argument::driver, 0, 10, 1},
        {142, Argument::driver, 0, 228, 256},
    });
}

/// Of the pass, and of its colour targets.
std::array<std::uint32_t, 2> readSampleCounts(const _CorvicDrawBufferState& drawBuffers) {
    using Common = DrawBuffersInCommon;
    return {1u << drawBuffers.common.get<Common::SampleCountLog2>(),
            1u << drawBuffers.common.get<Common::ColorSampleCountLog2>()};
}

}  // namespace

std::unique_ptr<FragmentProgramVariant> FragmentProgramVariant::make(
    Device& device, Ref<platform::Data> image, const Request& request,
    const UserProgramVariant* original) {
    const auto values = fragmentValues(std::uint16_t(readSampleCounts(request.drawBuffers)[0]));
    const ProgramStage stage{ProgramType::fragment, ArgumentTables::userFragmentLayout,
                             fragmentArguments, values};
    ProgramParts parts(device, std::move(image), request.program, stage, original);
    auto varyings = makeVaryingTable(parts);
    if (!varyings) return nullptr;
    return std::unique_ptr<FragmentProgramVariant>(
        new FragmentProgramVariant(parts, request, std::move(varyings)));
}

std::unique_ptr<FragmentProgramVariant> FragmentProgramVariant::clone() const {
    return make(device, nullptr, _request, this);
}

FragmentProgramVariant::FragmentProgramVariant(ProgramParts& parts, const Request& request,
                                               std::unique_ptr<const ProgramVaryingTable> table)
    : PixelProgramVariant(parts, request.drawBuffers, std::move(table)),
      statelessPSO(request.leavesBlendingOpen ||
                   request.drawBuffers.anyFunction(&_CorvicDrawBufferState::isRtFormatUnknown)),
      openRtPartitionOffsets(
          request.drawBuffers.anyFunction(&_CorvicDrawBufferState::isRtPartitionOffsetUnknown)),
      sampleCounts(readSampleCounts(request.drawBuffers)),
      _request(request) {
    const auto& tables = parts.program->tables;
    readInputs(tables);
    readTargets(tables);
    readFigures(*parts.program);
}

void FragmentProgramVariant::readInputs(const ProgramTables& tables) {
    using Selects = FragmentOutputSelects;
    const auto link = tables.loadRoot.table(RenderTable::fragmentLink);
    if (link.has(L::varyings)) {
        varyings = {std::string(link.string(L::varyings)),
                    std::string(link.string(L::moreVaryings)), link.flag(L::varyingFlag)};
    }
    const auto inputs =
        tables.root.table(RenderTable::fragment).vector<MetadataTable>(FragmentField::inputs);
    outputSelects.set<Selects::AnyInput>(!inputs.empty())
        .set<Selects::InFirstSlot>(link.flag(L::readsFirstSlot));
    for (const auto& input : inputs) {
        const auto varying = input.u32(FragmentInputField::varying);
        switch (input.get<std::int8_t>(FragmentInputField::kind)) {
            case firstSlotInput:
                outputSelects.set<Selects::InFirstSlot>();
                break;
            case primitiveIdentifierInput:
                readsPrimitiveIdentifier = true;
                break;
            case pairInput:
                if (varying == 0) outputSelects.set<Selects::FirstPair>();
                if (varying == 1) outputSelects.set<Selects::SecondPair>();
                break;
            default:
                break;
        }
    }
}

void FragmentProgramVariant::readTargets(const ProgramTables& tables) {
    const auto masks = tables.loadRoot.table(RenderTable::targetMasks);
    constexpr std::uint8_t anyDepth = 3;
    depthQualifier =
        passRules.replacesDepth() ? masks.u8(TargetMaskField::depthQualifier) : anyDepth;
    if (!statelessPSO) {
        targetsRead = masks.u32(TargetMaskField::read);
        targetsWritten = masks.u32(TargetMaskField::written);
        pass = passRules.derive(passInfo, sampleCounts[0] > 1);
    }

    const auto link = tables.loadRoot.table(RenderTable::fragmentLink);
    const auto values = [&](unsigned targets, unsigned floats, unsigned wide, unsigned widths) {
        return FramebufferAccess::Values{link.u32(targets), link.u32(floats), link.u32(wide),
                                         link.u32(widths)};
    };
    framebufferAccess = {
        .read = values(L::read, L::readFloats, L::read32Bits, L::readWidths),
        .written = values(L::written, L::writtenFloats, L::written32Bits, L::writtenWidths),
        .writtenAgain = values(L::writtenAgain, L::writtenAgainFloats, L::writtenAgain32Bits,
                               L::writtenAgainWidths),
        .undefined = link.u32(L::undefined),
        .discarded = link.u32(L::discarded),
        .rounding = link.u32(L::rounding),
        .isGL = link.u32(L::isGL) != 0,
        .usesFastMath = link.u32(L::usesFastMath) != 0,
        .hasFixedSampleCount = link.u32(L::hasFixedSampleCount) != 0,
    };
}

void FragmentProgramVariant::readFigures(const CompiledProgram& program) {
    const auto& tables = program.tables;
    registers = tables.program.u32(ProgramField::temporaries);
    outputValue = tables.root.table(RenderTable::fragment).u32(FragmentField::outputValue);
    const auto second = program.reply.metadata(SectionGroup::metadata2).table(0);
    if (second && tables.program.u32(ProgramField::spillBytes) != 0) {
        registers = std::min(registers, second.u32(SecondFragmentField::temporaries));
        outputValue += second.u32(SecondFragmentField::outputValue);
    }
    const auto link = tables.loadRoot.table(RenderTable::fragmentLink);
    reflection = {link.flag(L::value5), passRules.mode != 0, link.flag(L::value6),
                  passRules.replacesDepth()};
}

// ---- Tile functions

namespace {

/// What the driver tells a tile function about its tile and its pass.
constexpr ValueSource tileValues[] = {
    {43, Argument::driver, 1, 168, 1},   //
    {54, Argument::driver, 0, 464, 1},   //
    {55, Argument::driver, 0, 465, 1},   //
    {56, Argument::driver, 0, 462, 1},   //
    {57, Argument::driver, 0, 463, 1},   //
    {64, Argument::driver, 0, 4, 2},     // address of the values themselves
    {105, Argument::driver, 0, 6, 2},    //
    {106, Argument::driver, 0, 8, 1},    //
    {107, Argument::driver, 0, 9, 1},    //
    {111, Argument::driver, 0, 459, 1},  //
    {140, Argument::driver, 0, 10, 1},   //
    {142, Argument::driver, 0, 203, 256},
};
constexpr ProgramStage tileStage{ProgramType::fragment, ArgumentTables::userFragmentLayout,
                                 tileArguments, tileValues};

/// The threads of the largest rectangle with even sides.
std::uint32_t mostThreadsOfTile(std::uint32_t limit) {
    constexpr std::uint32_t longestSide = 32;
    std::uint32_t most = 0;
    for (std::uint32_t width = 2; width <= longestSide; width += 2) {
        most = std::max(most, width * (std::min(limit / width, longestSide) / 2 * 2));
    }
    return most;
}

}  // namespace

std::unique_ptr<TileProgramVariant> TileProgramVariant::make(Device& device,
                                                             Ref<platform::Data> image,
                                                             const Request& request,
                                                             const UserProgramVariant* original) {
    ProgramParts parts(device, std::move(image), request.program,
                       request.isEndOfTile ? softwareEndsOfTile : tileStage, original);
    auto varyings = makeVaryingTable(parts);
    if (!varyings) return nullptr;
    return std::unique_ptr<TileProgramVariant>(
        new TileProgramVariant(parts, request, std::move(varyings)));
}

std::unique_ptr<TileProgramVariant> TileProgramVariant::clone() const {
    return make(device, nullptr, _request, this);
}

TileProgramVariant::TileProgramVariant(ProgramParts& parts, const Request& request,
                                       std::unique_ptr<const ProgramVaryingTable> varyings)
    : PixelProgramVariant(parts, {}, std::move(varyings)),
      declaredThreads(request.maxTotalThreadsPerThreadgroup),
      _request(request) {
    using A = TileArchitectureField;
    const auto& tables = parts.program->tables;
    if (tables.architectureRoot.has(RenderTable::tileArchitecture)) {
        const auto tile = tables.architectureRoot.table(RenderTable::tileArchitecture);
        declaredThreads = tile.u32(A::threads);
        telemetry = tile.flag(A::telemetry);
    }
    const auto temporaries = tables.program.u32(ProgramField::temporaries);
    maximumThreads =
        mostThreadsOfTile(declaredThreads ? declaredThreads : threadLimit(temporaries));
}

}  // namespace Zarn
