/// How the API says that something went wrong: error objects for the application, reports for
/// the developer, after which the caller carries on, and the one exception.
#pragma once

#include <cstdint>
#include <exception>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "platform/runtime/object.h"

class TLQError final : public platform::Object {
public:
    TLQError(std::string_view domain, std::int64_t code, std::string description)
        : domain(domain), code(code), description(std::move(description)) {}

    const std::string domain;
    const std::int64_t code;
    const std::string description;
};

/// Writes an error where the caller wants one. Answers false, so that a check can end with it.
bool TLQSetError(Ref<TLQError>* error, std::string_view domain, std::int64_t code,
                 std::string description);

/// "WHERE: TEXT" to standard error, or to the collector of a test. `type` is 0.
[[gnu::format(printf, 3, 4)]] void TLQReportFailure(std::uint32_t type, const char* where,
                                                    const char* format, ...);

/// While it lives, reports of all threads come here instead of standard error. Collectors nest.
class TLQReportCollector {
public:
    TLQReportCollector();
    ~TLQReportCollector();
    TLQReportCollector(const TLQReportCollector&) = delete;
    TLQReportCollector& operator=(const TLQReportCollector&) = delete;

    std::vector<std::string> reports() const;

private:
    friend void TLQReportFailure(std::uint32_t, const char*, const char*, ...);

    TLQReportCollector* _outer;
    std::vector<std::string> _reports;
};

/// The only exception: a method that this API object does not have.
class TLQException final : public std::exception {
public:
    TLQException(std::string name, std::string reason)
        : name(std::move(name)), reason(std::move(reason)) {}
    static TLQException apiNotSupported();
    static TLQException unrecognizedSelector(std::string_view selector);

    const char* what() const noexcept override { return reason.c_str(); }

    std::string name, reason;
};

namespace platform {

/// Becomes the empty value of whatever type it is returned as.
struct Nothing {
    template <class T>
    operator T() const {
        return T{};
    }
};

/// Reports that nobody has overridden this method yet: `return notSupported(__func__);`
Nothing notSupported(const char* method);

}  // namespace platform

using platform::notSupported;
