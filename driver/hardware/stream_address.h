/// GPU addresses in control streams have 40 bits: the high ones stand in the lowest byte of one
/// word, whatever else that word says, and the others fill the next word.
#pragma once

#include <cstdint>

#include "driver/hardware/word.h"

namespace Zarn {

/// Code lies below 4 GiB. The same memory appears a second time this far above, where programs read
/// it as data.
inline constexpr std::uint64_t codeWindow = 0x11'0000'0000;

struct AddressHighBits : Field<0, 8, 32> {};

/// A word with nothing else in it.
struct AddressHigh : Word<AddressHigh> {
    using Fields = FieldList<AddressHighBits>;
};

constexpr std::uint64_t streamAddress(std::uint32_t highWord, std::uint32_t lowWord) {
    return AddressHigh::fromRaw(highWord).get<AddressHighBits>() | lowWord;
}

}  // namespace Zarn
