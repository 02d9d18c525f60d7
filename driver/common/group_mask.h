/// A set of resource groups. Each group of a device has a number below 256; every resource that is
/// in one carries such a set, and so does every command buffer that was told of groups.
#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <optional>

namespace Zarn {

struct GroupMask {
    std::array<std::uint64_t, 4> words{};

    constexpr void add(std::uint8_t group) { words[group / 64] |= bit(group); }
    constexpr void remove(std::uint8_t group) { words[group / 64] &= ~bit(group); }
    constexpr bool has(std::uint8_t group) const { return words[group / 64] & bit(group); }
    constexpr bool any() const { return (words[0] | words[1] | words[2] | words[3]) != 0; }

    /// The highest group that both have.
    constexpr std::optional<std::uint8_t> highestShared(const GroupMask& other) const {
        for (int i = 3; i >= 0; --i) {
            const auto shared = words[std::size_t(i)] & other.words[std::size_t(i)];
            if (shared) return std::uint8_t(64 * i + std::bit_width(shared) - 1);
        }
        return std::nullopt;
    }
    /// Calls `visit` with each group, highest first.
    template <class Visitor>
    constexpr void eachFromHighest(Visitor&& visit) const {
        for (int i = 3; i >= 0; --i) {
            for (auto rest = words[std::size_t(i)]; rest;) {
                const auto highest = unsigned(std::bit_width(rest)) - 1;
                visit(std::uint8_t(64 * unsigned(i) + highest));
                rest &= ~(std::uint64_t(1) << highest);
            }
        }
    }

private:
    static constexpr std::uint64_t bit(std::uint8_t group) {
        return std::uint64_t(1) << group % 64;
    }
};

}  // namespace Zarn
