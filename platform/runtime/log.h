/// What the host writes down: the system log, signposts, notifications that switch them on,
/// kernel trace events and analytics. All of it goes to sinks that a host or a test sets; without
/// one, the text is dropped.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

namespace platform {

enum class LogLevel : std::uint8_t { info, error, fault };

using LogSink = std::function<void(LogLevel, std::string_view)>;

void setLogSink(LogSink sink);
bool logEnabled(LogLevel level);
void systemLog(LogLevel level, std::string_view text);

/// Writes the text to standard error and ends the process.
[[noreturn]] void fatal(std::string_view text);

}  // namespace platform
