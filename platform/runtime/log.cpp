/*
 * Passes each report to the function set for its kind, in the reporting thread and with no lock
 * held. The four sinks share one template, which tests an atomic flag first, so that a report
 * nobody wants is dropped before the mutex is touched. Notifications go another way: `post` stores
 * the value under its name, then runs the matching handlers on their queues. Both keep their state
 * in objects made at first use and never freed.
 */
#include "platform/runtime/log.h"

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <vector>

#include "platform/runtime/mutex.h"
#include "platform/runtime/work_queue.h"

namespace platform {
namespace {

/// What a host or a test listens with, if it does.
template <class Function>
class Sink {
public:
    void set(Function function) {
        std::lock_guard lock(_mutex);
        _function = std::move(function);
        _on = bool(_function);
    }
    bool on() const noexcept { return _on.load(std::memory_order_relaxed); }

    template <class... Arguments>
    void operator()(const Arguments&... arguments) {
        if (!on()) return;
        std::unique_lock lock(_mutex);
        // Called from a copy, outside the lock, so the function may itself log or set a sink. In
        // return, a sink just replaced may still be called after `set` has returned.
        const auto function = _function;
        lock.unlock();
        // Empty if the sink was taken away after the test of `on`.
        if (function) function(arguments...);
    }

private:
    Mutex _mutex;
    Function _function;
    std::atomic<bool> _on = false;
};

/// Never destroyed: threads may write until the very end of the process.
struct Sinks {
    Sink<LogSink> log;
    Sink<SignpostSink> signposts;
    Sink<AnalyticsSink> analytics;
    Sink<TraceSink> trace;
};

Sinks& sinks() {
    static auto& sinks = *new Sinks;
    return sinks;
}

std::atomic<std::uint32_t> gpuCommPage[4096];

}  // namespace

void setLogSink(LogSink sink) { sinks().log.set(std::move(sink)); }
bool logEnabled(LogLevel) { return sinks().log.on(); }
void systemLog(LogLevel level, std::string_view text) { sinks().log(level, text); }

void fatal(std::string_view text) {
    std::fwrite(text.data(), 1, text.size(), stderr);
    std::abort();
}

void setSignpostSink(SignpostSink sink) { sinks().signposts.set(std::move(sink)); }

SignpostLog::SignpostLog(std::string subsystem, std::string category)
    : _subsystem(std::move(subsystem)), _category(std::move(category)) {}

Ref<SignpostLog> SignpostLog::make(std::string subsystem, std::string category) {
    return Ref<SignpostLog>::adopt(new SignpostLog(std::move(subsystem), std::move(category)));
}

bool SignpostLog::enabled() const noexcept { return sinks().signposts.on(); }

void SignpostLog::event(std::uint64_t id, std::string_view name, std::string_view text) const {
    // The views point into this object and the caller's strings: a sink that keeps them must copy
    // the text.
    sinks().signposts(Signpost{_subsystem, _category, id, name, text});
}

namespace notify {
namespace {

struct Registration {
    std::string name;
    Ref<WorkQueue> queue;
    std::function<void(Token)> handler;
};

struct Center {
    Mutex mutex;
    std::map<std::string, std::uint64_t> states;
    std::vector<Registration> registrations;  // a token is a place in this list, from 1
};

Center& center() {
    static auto& center = *new Center;
    return center;
}

}  // namespace

Token registerHandler(const std::string& name, WorkQueue& queue,
                      std::function<void(Token)> handler) {
    std::lock_guard lock(center().mutex);
    center().registrations.push_back({name, Ref(&queue), std::move(handler)});
    // Read under the same lock as the insertion, so it is this handler's place. Nothing is ever
    // removed, so tokens stay valid.
    return Token(center().registrations.size());
}

State state(Token token) {
    std::lock_guard lock(center().mutex);
    if (token == 0 || token > center().registrations.size()) return {false, 0};
    // A name never posted is entered here with 0.
    return {true, center().states[center().registrations[token - 1].name]};
}

void post(const std::string& name, std::uint64_t state) {
    std::unique_lock lock(center().mutex);
    center().states[name] = state;
    // A copy, so that handlers can register others or ask for `state` without blocking on this
    // mutex. Whoever registers meanwhile first hears a later post.
    const auto registrations = center().registrations;
    lock.unlock();
    Token token = 0;
    for (const auto& registration : registrations) {
        // Counts the skipped ones too: with x, y, x registered, a post of x passes 1 and 3.
        ++token;
        if (registration.name != name) continue;
        registration.queue->sync([&] { registration.handler(token); });
    }
}

}  // namespace notify

void setAnalyticsSink(AnalyticsSink sink) { sinks().analytics.set(std::move(sink)); }

void AnalyticsSendEventLazy(const std::string& name, const std::function<Dictionary()>& content) {
    if (sinks().analytics.on()) sinks().analytics(name, content());
}

const std::atomic<std::uint32_t>* const globalGPUCommPage = gpuCommPage;

void setTraceSink(TraceSink sink) {
    // Tested before the move below, which may leave `sink` empty.
    gpuCommPage[0] = sink ? 1 : 0;
    sinks().trace.set(std::move(sink));
}

}  // namespace platform

void GantrelDeviceTraceEvent(std::uint32_t kind, std::uint32_t eventClass, std::uint32_t code,
                             std::uint64_t a, std::uint64_t b, std::uint64_t c, std::uint64_t d) {
    platform::sinks().trace(platform::TraceEvent{kind, eventClass, code, {a, b, c, d}});
}
