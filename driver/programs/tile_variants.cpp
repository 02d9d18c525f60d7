#include "driver/programs/tile_variants.h"

#include "driver/programs/build_driver_variant.h"
#include "driver/programs/state_tokens.h"

namespace Zarn {
namespace {

using Argument = DriverArgumentOffset;

/// What a background object learns of its pass, out of `BackgroundObjectDriverArgumentTable`: of
/// one attachment, or of all eight.
constexpr ValueSource backgroundObjectValues[] = {
    {0, Argument::driver, 4, 2, 4},      // clear colour
    {1, Argument::driver, 1, 102, 1},    // layer
    {2, Argument::driver, 6, 34, 6},     // transform
    {64, Argument::driver, 0, 82, 2},    // address of the values themselves
    {105, Argument::driver, 0, 84, 2},   // spilled tile memory
    {106, Argument::driver, 0, 86, 1},   //
    {107, Argument::driver, 0, 87, 1},   //
    {121, Argument::driver, 0, 2, 32},   // clear colours
    {122, Argument::driver, 0, 102, 8},  // layers
    {123, Argument::driver, 0, 34, 48},  // transforms
    {124, Argument::driver, 0, 90, 10},  // what a general program is to do
    {125, Argument::driver, 0, 100, 2},  //
    {140, Argument::driver, 0, 88, 1},   // spilled tile memory
};

/// What an end of tile learns of its pass, out of `EndOfTileDriverArgumentTable`: of one slot, or
/// of all 16. `lateStores`: where it says which of them this program stores after all.
constexpr auto endOfTileValues(std::uint16_t lateStores) {
    return std::to_array<ValueSource>({
        {1, Argument::driver, 1, 130, 1},  // image
        {2, Argument::driver, 6, 474, 6},
        {3, Argument::driver, 6, 378, 6},  // state of the pixel back end
        {5, Argument::driver, 1, 114, 1},  // sample offset
        {63, Argument::driver, 0, lateStores, 1},
        {64, Argument::driver, 0, 2, 2},     // address of the values themselves
        {99, Argument::driver, 2, 38, 2},    // address
        {100, Argument::driver, 2, 70, 2},   // address of the companion
        {105, Argument::driver, 0, 102, 2},  // spilled tile memory
        {106, Argument::driver, 0, 104, 1},  //
        {107, Argument::driver, 0, 105, 1},  //
        {122, Argument::driver, 0, 130, 16},
        {126, Argument::driver, 0, 114, 16},
        {127, Argument::driver, 0, 70, 16, 0, {}, {}, 2},  // first word of each address
        {128, Argument::driver, 0, 38, 16, 0, {}, {}, 2},  // first word of each address
        {129, Argument::driver, 0, 258, 20},               // what a general program is to do
        {132, Argument::driver, 1, 194, 1},
        {133, Argument::driver, 1, 146, 1},
        {134, Argument::driver, 1, 162, 1},
        {135, Argument::driver, 1, 210, 1},
        {136, Argument::driver, 1, 226, 1},
        {137, Argument::driver, 2, 6, 2},
        {138, Argument::driver, 1, 178, 1},
        {140, Argument::driver, 0, 106, 1},  // spilled tile memory
        {141, Argument::driver, 1, 242, 1},  // slab
        {142, Argument::driver, 0, 242, 16},
    });
}
constexpr auto hardwareValues = endOfTileValues(278), softwareValues = endOfTileValues(279);

constexpr ProgramStage backgroundObjects{ProgramType::backgroundObject,
                                         ArgumentTables::backgroundObjectLayout,
                                         backgroundObjectArguments, backgroundObjectValues};
constexpr ProgramStage endsOfTile{ProgramType::endOfTile, ArgumentTables::endOfTileLayout,
                                  endOfTileArguments, hardwareValues};
constexpr ArgumentStage softwareArguments{endOfTileArguments.driverWords};

std::array<std::uint32_t, 3> passMasks(const ProgramTables& tables,
                                       const _CorvicDrawBufferState& drawBuffers) {
    return {getShaderPassInfo(tables, drawBuffers, 0).mask,
            getShaderPassInfo(tables, drawBuffers, imageBlockBits).mask, 0};
}

}  // namespace

constexpr ProgramStage softwareEndsOfTile{ProgramType::fragment, ArgumentTables::userFragmentLayout,
                                          softwareArguments, softwareValues};

// ---- What both have

DriverTileProgramVariant::DriverTileProgramVariant(Device& owner, const ArgumentTableLayout& layout,
                                                   const CompiledProgram& program,
                                                   ProgramArguments programArguments, bool general)
    : ProgramVariant(owner, layout, program, {}, false),
      arguments(std::move(programArguments)),
      isGeneral(general) {
    loadState.finish();
    const ProgramCodes codes(loadState.encoder, uniformRegisters);
    _words.needs.set<TileProgramNeeds::UniformRegisterCode>(codes.uniforms)
        .set<TileProgramNeeds::ImageCode>(codes.images)
        .set<TileProgramNeeds::SamplerCode>(codes.samplers);
    _words.program.set<TileProgramAddress::LengthCode>(codes.length)
        .set<TileProgramAddress::ConstantPhaseCode>(codes.constantPhase);
}

TileProgramWords DriverTileProgramVariant::wordsAt(std::uint64_t program) const {
    auto words = _words;
    words.program.set<TileProgramAddress::Address>(program);
    return words;
}

// ---- Background objects

std::unique_ptr<BackgroundObjectProgramVariant> BackgroundObjectProgramVariant::make(
    Device& device, const CorvicDeserializedReply& reply, const BackgroundObjectProgramKey& key) {
    return buildDriverVariant(reply, backgroundObjects, [&](const auto& program, auto arguments) {
        return std::unique_ptr<BackgroundObjectProgramVariant>(
            new BackgroundObjectProgramVariant(device, program, std::move(arguments), key));
    });
}

BackgroundObjectProgramVariant::BackgroundObjectProgramVariant(
    Device& owner, const CompiledProgram& program, ProgramArguments programArguments,
    const BackgroundObjectProgramKey& key)
    : DriverTileProgramVariant(owner, backgroundObjects.layout, program,
                               std::move(programArguments), key.isGeneral()),
      _passMasks(passMasks(program.tables, key.drawBuffers)) {}

TileProgramWords BackgroundObjectProgramVariant::words(
    std::uint64_t program, PassControlMaskType type, const BackgroundObjectProgramKey& pass) const {
    using State = BackgroundObjectWord;
    const auto filled = pass.state.get<State::Clears>() | pass.state.get<State::Loads>();
    auto words = wordsAt(program);
    words.needs.set<TileProgramNeeds::PassMask>(
        isGeneral ? calculateBackgroundObjectBits(type, pass.drawBuffers, std::uint32_t(filled))
                  : _passMasks[std::size_t(type)]);
    return words;
}

// ---- Ends of tile

std::unique_ptr<EndOfTileProgramVariant> EndOfTileProgramVariant::make(
    Device& device, const CorvicDeserializedReply& reply, const EndOfTileProgramKey& key) {
    return buildDriverVariant(reply, endsOfTile, [&](const auto& program, auto arguments) {
        return std::unique_ptr<EndOfTileProgramVariant>(new EndOfTileProgramVariant(
            device, endsOfTile.layout, program, std::move(arguments), key.isGeneral()));
    });
}

}  // namespace Zarn
