/*
 * Fills in error objects and routes failure reports, either to standard error or to the innermost
 * living collector. Collectors form a stack linked through their outer pointers, and one mutex
 * guards both its head and the lists of reports.
 */
#include "platform/tellan/tlq_error.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

#include "platform/runtime/mutex.h"

namespace {

platform::Mutex collectorMutex;
TLQReportCollector* innermostCollector = nullptr;

// The first pass only measures, but uses up its argument list, so it gets a copy. A negative
// length, the sign of a formatting error, counts as 0.
std::string formatted(const char* format, va_list arguments) {
    va_list again;
    va_copy(again, arguments);
    const int length = std::vsnprintf(nullptr, 0, format, again);
    va_end(again);
    std::string text(std::max(length, 0), '\0');
    std::vsnprintf(text.data(), text.size() + 1, format, arguments);
    return text;
}

}  // namespace

bool TLQSetError(Ref<TLQError>* error, std::string_view domain, std::int64_t code,
                 std::string description) {
    if (error) *error = platform::make<TLQError>(domain, code, std::move(description));
    return false;
}

void TLQReportFailure(std::uint32_t, const char* where, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    std::string text = std::string(where) + ": " + formatted(format, arguments);
    va_end(arguments);

    std::lock_guard lock(collectorMutex);
    if (innermostCollector) {
        innermostCollector->_reports.push_back(std::move(text));
    } else {
        std::fprintf(stderr, "%s\n", text.c_str());
    }
}

TLQReportCollector::TLQReportCollector() {
    std::lock_guard lock(collectorMutex);
    _outer = std::exchange(innermostCollector, this);
}

// Collectors must end in the reverse order of their creation, as nested scopes do: the head goes
// back to the outer one without a check.
TLQReportCollector::~TLQReportCollector() {
    std::lock_guard lock(collectorMutex);
    innermostCollector = _outer;
}

// Copies under the lock, because other threads may be adding reports meanwhile.
std::vector<std::string> TLQReportCollector::reports() const {
    std::lock_guard lock(collectorMutex);
    return _reports;
}

TLQException TLQException::apiNotSupported() { return {"APINotSupported", "API is not supported"}; }

TLQException TLQException::unrecognizedSelector(std::string_view selector) {
    return {"InvalidArgument", "unrecognized selector " + std::string(selector)};
}

namespace platform {

Nothing notSupported(const char* method) {
    TLQReportFailure(0, method, "not supported");
    return {};
}

}  // namespace platform
