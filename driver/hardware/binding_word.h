/// Where a program finds one of its resources: the word in which compilers, argument layouts and
/// state-load programs say it.
#pragma once

#include "driver/hardware/word.h"

namespace Zarn {

struct BindingWord : Word<BindingWord> {
    struct Slot : Field<0, 20> {};
    struct Table : Field<20, 11> {};  ///< argument buffer when indirect, else one of the driver's
    struct Indirect : Flag<31> {};    ///< reached through an argument buffer
    using Fields = FieldList<Slot, Table, Indirect>;

    constexpr std::uint32_t slot() const { return std::uint32_t(get<Slot>()); }
    constexpr std::uint32_t table() const { return std::uint32_t(get<Table>()); }
    constexpr bool isIndirect() const { return get<Indirect>(); }

    /// Marks a binding that the driver does not supply.
    static constexpr BindingWord notSupplied() { return fromRaw(0x400000); }
    /// Marks a slot that no binding fills; a run of slots goes on across it.
    static constexpr BindingWord unfilled() { return fromRaw(0xFFFFFFFF); }
};

}  // namespace Zarn
