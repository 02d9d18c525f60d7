/// What the host writes down: the system log, signposts, notifications that switch them on,
/// kernel trace events and analytics. All of it goes to sinks that a host or a test sets; without
/// one, it is dropped.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "platform/runtime/value.h"

namespace platform {

class WorkQueue;

enum class LogLevel : std::uint8_t { info, error, fault };

using LogSink = std::function<void(LogLevel, std::string_view)>;

void setLogSink(LogSink sink);
bool logEnabled(LogLevel level);
void systemLog(LogLevel level, std::string_view text);

/// Writes the text to standard error and ends the process.
[[noreturn]] void fatal(std::string_view text);

/// One event for performance tools.
struct Signpost {
    std::string_view subsystem;
    std::string_view category;
    std::uint64_t id;
    std::string_view name;
    std::string_view text;
};

using SignpostSink = std::function<void(const Signpost&)>;

void setSignpostSink(SignpostSink sink);

/// Where the signposts of one category go. Off until a sink is set: ask `enabled` before a text is
/// made.
class SignpostLog : public Object {
public:
    static Ref<SignpostLog> make(std::string subsystem, std::string category);

    bool enabled() const noexcept;
    void event(std::uint64_t id, std::string_view name, std::string_view text) const;

private:
    SignpostLog(std::string subsystem, std::string category);

    std::string _subsystem;
    std::string _category;
};

/// Named values of the whole host, and those who want to hear that one was posted.
namespace notify {

using Token = std::uint32_t;

struct State {
    bool ok;
    std::uint64_t value;
};

/// Calls the handler on the queue at each `post` of the name, for the rest of the process.
Token registerHandler(const std::string& name, WorkQueue& queue,
                      std::function<void(Token)> handler);
/// What was posted last, 0 at first. Not `ok` for a token that nobody handed out.
State state(Token token);
/// The handlers have returned when it does.
void post(const std::string& name, std::uint64_t state);

}  // namespace notify

using AnalyticsSink = std::function<void(const std::string& name, const Dictionary&)>;

void setAnalyticsSink(AnalyticsSink sink);
/// Asks for the content only when somebody listens, and before it returns.
void AnalyticsSendEventLazy(const std::string& name, const std::function<Dictionary()>& content);

struct TraceEvent {
    std::uint32_t kind;  // 0 in those of drivers
    std::uint32_t eventClass;
    std::uint32_t code;
    std::array<std::uint64_t, 4> words;
};

using TraceSink = std::function<void(const TraceEvent&)>;

/// Also switches kernel tracing on, or off without a sink.
void setTraceSink(TraceSink sink);

/// Kernel tracing is on while the first word is not 0: a test that costs one load.
extern const std::atomic<std::uint32_t>* const globalGPUCommPage;

}  // namespace platform

/// Writes a kernel trace event; the meaning of the four words belongs to the code.
void GantrelDeviceTraceEvent(std::uint32_t kind, std::uint32_t eventClass, std::uint32_t code,
                             std::uint64_t a = 0, std::uint64_t b = 0, std::uint64_t c = 0,
                             std::uint64_t d = 0);
