/*
 * Runs each formatter on a 64-bit value and compares the exact text, padding included, because the
 * log lines up its columns by it.
 */
#include "driver/raytracing/debug_log_formatters.h"

#include <gtest/gtest.h>

namespace Zarn {
namespace {

TEST(DebugLogFormatters, WriteOneValueInManyWays) {
    // Parts are printed from the highest bits down: 0x00053C00 is 343040 and comes before the low
    // half. The bounds are one integer and three half floats, so 0x3C00 reads as 1 and 0x7E00 as
    // nan.
    const struct {
        std::string (*format)(std::uint64_t);
        std::uint64_t value;
        const char* text;
    } cases[] = {
        {intFormatter, 0x00053C00C0007E00, "1473348802477568"},
        {uintFormatter, 0x00053C00C0007E00, "1473348802477568"},
        {intFormatter, ~0ull, "-1"},
        {uintFormatter, ~0ull, "18446744073709551615"},
        {hex64Formatter, 0x00053C00C0007E00, "0x00053c00c0007e00"},
        {hex32Formatter, 0x00053C00C0007E00, "0xc0007e00"},
        {int32_hex32_Formatter, 0x00053C00C0007E00, "  343040,0xc0007e00"},
        {uint16x4Formatter, 0x00053C00C0007E00, "   5,15360,49152,32256"},
        {int16x4Formatter, 0x00053C00C0007E00, "   5,15360,-16384,32256"},
        {hex16x4Formatter, 0x00053C00C0007E00, "0x(0005,3c00,c000,7e00)"},
        {float32Formatter, 0x00053C00C0007E00, "-2.00769"},
        {boundsFormatter, 0x00053C00C0007E00, "   5,       1,      -2,     nan"},
        {boundsFormatter, 0xFFFF0001FC008000, "65535,5.96046e-08,    -inf,      -0"},
    };
    for (const auto& [format, value, text] : cases) EXPECT_EQ(format(value), text);
}

}  // namespace
}  // namespace Zarn
