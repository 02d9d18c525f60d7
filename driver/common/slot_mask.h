/// A set of up to 128 slots of an argument table.
#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <initializer_list>

namespace Zarn {

struct SlotMask {
    std::array<std::uint64_t, 2> words{};

    static constexpr SlotMask of(std::initializer_list<std::uint32_t> slots) {
        SlotMask mask;
        for (const auto slot : slots) mask.add(slot);
        return mask;
    }

    /// Slots from 128 on share the bits of the upper word, as the GPU's tables do.
    constexpr void add(std::uint32_t slot) { words[slot >= 64] |= std::uint64_t(1) << slot % 64; }
    constexpr void remove(std::uint32_t slot) {
        words[slot >= 64] &= ~(std::uint64_t(1) << slot % 64);
    }
    constexpr bool has(std::uint32_t slot) const { return words[slot >= 64] >> slot % 64 & 1; }
    constexpr bool any() const { return (words[0] | words[1]) != 0; }
    constexpr unsigned count() const {
        return unsigned(std::popcount(words[0]) + std::popcount(words[1]));
    }

    constexpr SlotMask& operator|=(const SlotMask& other) {
        words[0] |= other.words[0];
        words[1] |= other.words[1];
        return *this;
    }
    friend constexpr SlotMask operator|(SlotMask a, const SlotMask& b) { return a |= b; }
    friend constexpr SlotMask operator&(const SlotMask& a, const SlotMask& b) {
        return {{a.words[0] & b.words[0], a.words[1] & b.words[1]}};
    }
    constexpr SlotMask operator~() const { return {{~words[0], ~words[1]}}; }
    friend constexpr bool operator==(const SlotMask&, const SlotMask&) = default;

    /// Calls `visit` with each slot, lowest first.
    template <class Visitor>
    constexpr void each(Visitor&& visit) const {
        for (unsigned half = 0; half < 2; ++half) {
            for (auto rest = words[half]; rest; rest &= rest - 1) {
                visit(std::uint32_t(64 * half + unsigned(std::countr_zero(rest))));
            }
        }
    }
};
static_assert(sizeof(SlotMask) == 16);

}  // namespace Zarn
