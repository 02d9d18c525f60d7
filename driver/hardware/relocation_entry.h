/// Where compiled code or data holds an address that is not known before it is placed, and how an
/// instruction holds one. The compiler writes the entries into its images, eight bytes each.
#pragma once

#include <cstdint>

#include "driver/hardware/word.h"

namespace Zarn {

struct RelocationEntry : Word<RelocationEntry, std::uint64_t> {
    struct Address : Field<0, 32> {};  ///< in the section; a number with a sign
    struct Target : Field<32, 24> {};  ///< a symbol, or a section from 1
    struct PCRelative : Flag<56> {};
    struct Length : Field<57, 2> {};
    struct TargetIsSymbol : Flag<59> {};
    struct Type : Field<60, 4> {};
    using Fields = FieldList<Address, Target, PCRelative, Length, TargetIsSymbol, Type>;
};

/// The first six bytes of an instruction that has half of an address, or a branch target.
/// Relocation entries point at the immediate.
struct AddressInstruction : Word<AddressInstruction, std::uint64_t> {
    static constexpr std::uint32_t bytes = 6, immediateOffset = 2;
    struct IsAbsolute : Flag<7> {};       ///< a branch to an address, not over a distance
    struct KeptByBranches : Flag<16> {};  ///< the lowest bit of the immediate: no address has it
    struct Target : Field<17, 31, 1> {};
    using Fields = FieldList<IsAbsolute, KeptByBranches, Target>;

    std::uint32_t immediate() const { return std::uint32_t(get<Target>() | get<KeptByBranches>()); }
    AddressInstruction& setImmediate(std::uint32_t value) {
        return set<Target>(value).set<KeptByBranches>(value);
    }
};

}  // namespace Zarn
