/// Numbers that random tests take from the environment.
#pragma once

#include <cstdint>
#include <cstdlib>

namespace Zarn {

inline std::uint32_t setting(const char* name, std::uint32_t usual) {
    const char* const value = std::getenv(name);
    return value ? std::uint32_t(std::strtoul(value, nullptr, 10)) : usual;
}

}  // namespace Zarn
