/*
 * Turns the 64 bits of a log entry into text, with no state between calls. An entry is taken
 * whole, or split into halves or quarters by the Word layouts, and the pieces are converted to the
 * type that gives them their sign or precision. The results go through formatted(), which does the
 * printing.
 */
#include "driver/raytracing/debug_log_formatters.h"

#include <cinttypes>
#include <cstdarg>
#include <cstdio>

#include "driver/common/half.h"
#include "driver/hardware/word.h"

namespace Zarn {
namespace {

/// The values that an entry holds side by side.
struct Halves : Word<Halves, std::uint64_t> {
    struct Low : Field<0, 32> {};
    struct High : Field<32, 32> {};
    using Fields = FieldList<Low, High>;
};
// A is the top quarter and D the lowest, so 0x0001000200030004 splits into 1, 2, 3 and 4 in the
// order in which they are printed.
struct Quarters : Word<Quarters, std::uint64_t> {
    struct A : Field<48, 16> {};
    struct B : Field<32, 16> {};
    struct C : Field<16, 16> {};
    struct D : Field<0, 16> {};
    using Fields = FieldList<A, B, C, D>;
};

// Text beyond 127 characters is cut off, as vsnprintf keeps within the array and ends it with a
// zero. The attribute lets the compiler check the values against a literal format.
[[gnu::format(printf, 1, 2)]] std::string formatted(const char* format, ...) {
    std::va_list values;
    va_start(values, format);
    char text[128];
    std::vsnprintf(text, sizeof text, format, values);
    va_end(values);
    return text;
}

// Number decides how the 16 bits are read: 0xffff becomes 65535 as std::uint16_t and -1 as
// std::int16_t. Widening to int afterwards gives the variadic call the type that %d takes. The
// format arrives as a parameter, hence the silenced warning, so callers must pass one with exactly
// four int conversions.
template <class Number>
std::string formattedQuarters(const char* format, std::uint64_t value) {
    const auto word = Quarters::fromRaw(value);
    const auto number = [](std::uint64_t quarter) { return int(Number(quarter)); };
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
    return formatted(format, number(word.get<Quarters::A>()), number(word.get<Quarters::B>()),
                     number(word.get<Quarters::C>()), number(word.get<Quarters::D>()));
#pragma GCC diagnostic pop
}

}  // namespace

std::string nothingFormatter(std::uint64_t) { return {}; }

// The casts keep the sign of either half: 0xffffffff00000002 gives -1 and then 2, each padded to
// eight columns.
std::string int32x2Formatter(std::uint64_t value) {
    return formatted("%8d,%8d", std::int32_t(value >> 32), std::int32_t(value));
}

std::string intFormatter(std::uint64_t value) {
    return formatted("%" PRId64, static_cast<std::int64_t>(value));
}

std::string uintFormatter(std::uint64_t value) { return formatted("%" PRIu64, value); }

std::string hex64Formatter(std::uint64_t value) { return formatted("0x%016" PRIx64, value); }

std::string hex32Formatter(std::uint64_t value) {
    return formatted("0x%08" PRIx64, Halves::fromRaw(value).get<Halves::Low>());
}

// The upper half comes first in decimal, the lower in hexadecimal: 0x0000000500000010 ends up as
// 5, padded to eight columns, then a comma and 0x00000010.
std::string int32_hex32_Formatter(std::uint64_t value) {
    return formatted("%8" PRIu64 ",", Halves::fromRaw(value).get<Halves::High>()) +
           hex32Formatter(value);
}

std::string uint16x4Formatter(std::uint64_t value) {
    return formattedQuarters<std::uint16_t>("%4d,%4d,%4d,%4d", value);
}

std::string int16x4Formatter(std::uint64_t value) {
    return formattedQuarters<std::int16_t>("%4d,%4d,%4d,%4d", value);
}

std::string hex16x4Formatter(std::uint64_t value) {
    return formattedQuarters<std::uint16_t>("0x(%04x,%04x,%04x,%04x)", value);
}

// Reinterprets the lower half as a float without converting its value, so 0x3f800000 is written as
// 1. The upper half is ignored.
std::string float32Formatter(std::uint64_t value) {
    const auto bits = std::uint32_t(Halves::fromRaw(value).get<Halves::Low>());
    return formatted("%8g", double(std::bit_cast<float>(bits)));
}

std::string boundsFormatter(std::uint64_t value) {
    const auto word = Quarters::fromRaw(value);
    const auto number = [](std::uint64_t half) { return double(halfValue(std::uint16_t(half))); };
    return formatted("%4" PRIu64 ",%8g,%8g,%8g", word.get<Quarters::A>(),
                     number(word.get<Quarters::B>()), number(word.get<Quarters::C>()),
                     number(word.get<Quarters::D>()));
}

}  // namespace Zarn
