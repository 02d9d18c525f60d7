/// What kind of program a compiled function is, in the two numberings that program keys, binding
/// remaps and load states use.
#pragma once

#include <array>
#include <cstdint>

namespace Zarn {

enum class ProgramType : std::uint8_t {
    vertex = 1,
    fragment = 2,
    compute = 3,
    backgroundObject = 4,
    endOfTile = 5,
    unnamed6 = 6,  ///< occurs in the table below only
    object = 7,
    mesh = 8,
};

/// Object and mesh functions run as compute passes.
constexpr bool isComputeLike(ProgramType type) {
    return type == ProgramType::compute || type == ProgramType::object || type == ProgramType::mesh;
}

/// Further numbers up to 20 occur; they have no name of their own.
enum class ProgramVariantType : std::uint32_t {
    userVertex = 0,
    userFragment = 1,  ///< tile functions too
    tileDispatchVertex = 2,
    userObject = 4,
    userMesh = 6,
    userCompute = 8,
    backgroundObject = 9,
    endOfTile = 10,
    blitVertex = 13,
    blitFragment = 14,
    blitCompute = 15,
    blitFastClearVertex = 16,
    clearVisibilityVertex = 17,
    passthroughVertex = 18,
    dummyFeedbackFragment = 19,
};

constexpr ProgramType programType(ProgramVariantType variant) {
    constexpr std::array<std::uint8_t, 20> types{2, 1, 2, 7, 3, 8, 3, 3, 4, 5,
                                                 2, 6, 1, 2, 3, 1, 1, 1, 2, 2};
    const auto index = std::uint32_t(variant) - 1;
    return index < types.size() ? ProgramType(types[index]) : ProgramType::vertex;
}

}  // namespace Zarn
