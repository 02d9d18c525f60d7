/// Functions by which fragment programs of one pixel keep their order: one instruction each, and
/// the way back. Code that was compiled for such an order calls them by their place.
#pragma once

#include <cstdint>

#include "driver/hardware/word.h"

namespace Zarn {

struct FragmentSync : Word<FragmentSync> {
    enum : std::uint64_t { enter = 0x48, leave = 0x58 };
    struct Operation : Field<0, 8> {};
    struct Number : Field<8, 10> {};
    struct Mode : Field<22, 2> {};
    using Fields = FieldList<Operation, Number, Mode>;
};

/// Ends a function.
inline constexpr std::uint16_t functionReturn = 0x0204;

}  // namespace Zarn
