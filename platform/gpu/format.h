/// Text of the far side's findings, formatted like `printf`.
#pragma once

#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <string>

namespace platform::gpu {

[[gnu::format(printf, 1, 2)]] inline std::string formatted(const char* format, ...) {
    char text[512];
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    return text;
}

/// For `%llx` and `%llu`.
inline unsigned long long wide(std::uint64_t value) { return value; }

}  // namespace platform::gpu
