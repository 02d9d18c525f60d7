/// Whole-number helpers that layouts and encoders share. Words and their fields are declared in
/// `hardware/`; nothing here knows one.
#pragma once

#include <bit>
#include <cstdint>
#include <type_traits>

namespace Zarn {

template <class T>
constexpr T divideUp(T value, std::type_identity_t<T> by) {
    return value / by + (value % by != 0);
}

/// `value` rounded up to a multiple of `unit`; unchanged when `unit` is 0.
template <class T>
constexpr T roundUp(T value, std::type_identity_t<T> unit) {
    return unit == 0 ? value : divideUp(value, unit) * unit;
}

template <class T>
constexpr T roundDown(T value, std::type_identity_t<T> unit) {
    return value / unit * unit;
}

/// `value` rounded up to a multiple of a power of two that is only known at run time, without a
/// division.
template <class T>
constexpr T alignUp(T value, std::type_identity_t<T> powerOfTwo) {
    return (value + powerOfTwo - 1) & ~(powerOfTwo - 1);
}

/// The smallest power of two that is not below `value`; 1 for 0 and 1.
constexpr std::uint64_t nextPowerOfTwo(std::uint64_t value) {
    return value < 2 ? 1 : std::bit_ceil(value);
}

/// ceil(log2(value)); 0 for 0 and 1.
constexpr unsigned ceilLog2(std::uint64_t value) {
    return value < 2 ? 0 : 64u - unsigned(std::countl_zero(value - 1));
}

/// floor(log2(value)); 0 for 0.
constexpr unsigned floorLog2(std::uint64_t value) {
    return value == 0 ? 0 : 63u - unsigned(std::countl_zero(value));
}

}  // namespace Zarn
