#include "platform/runtime/log.h"

#include <cstdio>
#include <cstdlib>
#include <mutex>

namespace platform {
namespace {

std::mutex sinkMutex;
LogSink logSink;

LogSink currentSink() {
    std::lock_guard lock(sinkMutex);
    return logSink;
}

}  // namespace

void setLogSink(LogSink sink) {
    std::lock_guard lock(sinkMutex);
    logSink = std::move(sink);
}

bool logEnabled(LogLevel) { return bool(currentSink()); }

void systemLog(LogLevel level, std::string_view text) {
    if (const auto sink = currentSink()) sink(level, text);
}

void fatal(std::string_view text) {
    std::fwrite(text.data(), 1, text.size(), stderr);
    std::abort();
}

}  // namespace platform
