/// The bytes that a fuzzer gets, as decisions: each one that is asked for uses some of them up.
/// When none are left, all that follow are zeros.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

class FuzzInput {
public:
    FuzzInput(const std::uint8_t* bytes, std::size_t size) : _rest(bytes, size) {}

    template <class Number>
    Number any() {
        Number number{};
        const auto there = std::min(sizeof number, _rest.size());
        std::memcpy(&number, _rest.data(), there);
        _rest = _rest.subspan(there);
        return number;
    }
    std::uint32_t below(std::uint32_t end) {
        return (end <= 256 ? any<std::uint8_t>() : any<std::uint32_t>()) % end;
    }
    /// Mostly those that limits are made of: small ones, and the neighbours of powers of two.
    std::uint32_t number() {
        const auto choice = any<std::uint8_t>();
        if (choice < 128) return choice;
        if (choice < 224) return (1u << choice % 32) + choice / 32 - 5;
        return any<std::uint32_t>();
    }

    /// Few changes: whoever reads the bytes should get far.
    void damage(std::vector<std::uint8_t>& bytes) {
        for (auto count = below(4); count > 0 && !bytes.empty(); --count) {
            const auto place = any<std::uint16_t>() % bytes.size();
            const auto value = number();
            const auto width = std::min<std::size_t>(1 << below(3), bytes.size() - place);
            std::memcpy(&bytes[place], &value, width);
        }
    }

private:
    std::span<const std::uint8_t> _rest;
};
