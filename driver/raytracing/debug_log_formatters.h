/// How values of the builders' debug log are written out. Each takes the 64 bits of a log entry.
#pragma once

#include <cstdint>
#include <string>

namespace Zarn {

std::string nothingFormatter(std::uint64_t value);
std::string intFormatter(std::uint64_t value);
std::string uintFormatter(std::uint64_t value);
std::string hex64Formatter(std::uint64_t value);
std::string hex32Formatter(std::uint64_t value);
std::string int32_hex32_Formatter(std::uint64_t value);
/// Two numbers of 32 bits, the higher first.
std::string int32x2Formatter(std::uint64_t value);
// Four numbers of 16 bits, the highest first.
std::string uint16x4Formatter(std::uint64_t value);
std::string int16x4Formatter(std::uint64_t value);
std::string hex16x4Formatter(std::uint64_t value);
std::string float32Formatter(std::uint64_t value);
/// A number of 16 bits and three of half precision.
std::string boundsFormatter(std::uint64_t value);

}  // namespace Zarn
