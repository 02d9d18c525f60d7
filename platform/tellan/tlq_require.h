/// The check with which methods begin that cannot do without an argument, such as factories without
/// their descriptor: the application is told, and the method has no effect. Where there is no
/// error, none of an earlier call stays.
#pragma once

#include <algorithm>
#include <cstdint>

#include "platform/tellan/tlq_error.h"
#include "platform/tellan/tlq_types.h"

inline bool TLQRequire(const void* argument, Ref<TLQError>* error = nullptr,
                       const char* method = __builtin_FUNCTION()) {
    if (error) *error = nullptr;
    if (argument) return true;
    constexpr char reason[] = "An argument is missing";
    TLQReportFailure(0, method, reason);
    return TLQSetError(error, TLQQuenrothErrorDomain, 1, reason);
}

/// No entry of the list may be missing.
template <class T>
bool TLQRequireAll(T* const* arguments, std::uint64_t count,
                   const char* method = __builtin_FUNCTION()) {
    const auto* const missing = std::find(arguments, arguments + count, nullptr);
    return missing == arguments + count || TLQRequire(nullptr, nullptr, method);
}
