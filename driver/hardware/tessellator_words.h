/// What the render control stream tells the tessellator, and draws of patches whose numbers lie in
/// memory.
#pragma once

#include <cstdint>

#include "driver/hardware/render_words.h"

namespace Zarn {

struct TessellatorState : Word<TessellatorState> {
    struct Flag16 : Flag<16> {};  ///< of the vertex program
    struct FactorStep : Field<17, 2> {};
    struct WholeFactors : Flag<19> {};  ///< 32 bits each, instead of 16
    struct Quadrangles : Flag<20> {};
    struct Enabled : Constant<21, 1, 1> {};
    struct LargestFactor : Field<23, 6> {};  ///< less one
    struct CounterClockwise : Flag<29> {};
    struct Partition : Field<30, 2> {};
    using Fields = FieldList<Flag16, FactorStep, WholeFactors, Quadrangles, Enabled, LargestFactor,
                             CounterClockwise, Partition>;
};

/// In front of patches, when something of it changed.
struct TessellatorUpdate {
    StateUpdate update =
        StateUpdate{}.set<StateUpdate::Tessellator>().set<StateUpdate::TessellationScale>();
    TessellatorState state;
    std::uint32_t scale = 0;  ///< of the factors, in half precision
    friend bool operator==(const TessellatorUpdate&, const TessellatorUpdate&) = default;
};
static_assert(sizeof(TessellatorUpdate) == 12);

struct PatchWordFromMemory : Word<PatchWordFromMemory> {
    struct Primitive : Constant<8, 8, 12> {};
    struct Indirect : Constant<20, 9, 0x143> {};
    struct Item : RenderItemMark<RenderItem::patches> {};
    using Fields = FieldList<AddressHighBits, Primitive, Indirect, Item>;
};
struct PatchDrawFromMemory {
    PatchWordFromMemory word = {};
    std::uint32_t addressLow = 0;
    AddressHigh numbersHigh;
    std::uint32_t numbersLow = 0;
    FactorStride stride = {};
    std::uint32_t lastWord = 0;
};
static_assert(sizeof(PatchDrawFromMemory) == 24);

}  // namespace Zarn
