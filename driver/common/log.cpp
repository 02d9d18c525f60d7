#include "driver/common/log.h"

#include <cstdarg>
#include <cstdio>

#include "platform/runtime/log.h"

namespace Zarn {
namespace {

std::string placed(const LogPlace& place, const char* mark, const std::string& text) {
    return std::string("Zarn: ") + place.file + ':' + std::to_string(place.line) + ':' +
           place.function + ": " + mark + ' ' + text + '\n';
}

}  // namespace

void logText(const std::string& text) {
    std::fputs(text.c_str(), stderr);
    platform::systemLog(platform::LogLevel::error, text);
    platform::systemLog(platform::LogLevel::info, "Zarn: " + text);
}

void logLine(const LogPlace& place, const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    char text[1024];
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    logText(placed(place, "***", text));
}

void fatalLine(const LogPlace& place, const std::string& text) {
    const auto line = placed(place, "!!!", text);
    platform::systemLog(platform::LogLevel::error, line);
    platform::fatal(line);
}

void verificationFailed(const LogPlace& place, const char* condition) {
    fatalLine(place, std::string("Verification failed: ") + condition);
}

}  // namespace Zarn
