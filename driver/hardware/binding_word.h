/// Where a program finds one of its resources: the word in which compilers, argument layouts and
/// state-load programs say it.
#pragma once

#include "driver/hardware/word.h"

namespace Zarn {

struct BindingWord : Word<BindingWord> {
    struct Slot : Field<0, 20> {};    ///< when indirect: number of the argument
    struct Table : Field<20, 11> {};  ///< argument buffer when indirect, else one of the driver's
    struct Indirect : Flag<31> {};    ///< reached through an argument buffer
    using Fields = FieldList<Slot, Table, Indirect>;

    constexpr std::uint32_t slot() const { return std::uint32_t(get<Slot>()); }
    constexpr std::uint32_t table() const { return std::uint32_t(get<Table>()); }
    constexpr bool isIndirect() const { return get<Indirect>(); }
    /// Compilers also name what the driver does not supply, as if it were in this table.
    constexpr bool isSupplied() const { return isIndirect() || table() != 4; }
};

}  // namespace Zarn
