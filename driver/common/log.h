/// The driver's log lines. Each names the source file, line and function that it documents, as
/// literals: readers of these logs search for them, whatever the code is called today.
#pragma once

#include <string>

namespace Zarn {

struct LogPlace {
    const char* file;
    int line;
    const char* function;
};

/// "Zarn: FILE:LINE:FUNCTION: *** TEXT", to standard error and to the system log.
[[gnu::format(printf, 2, 3)]] void logLine(const LogPlace& place, const char* format, ...);

/// A whole line of its own wording that begins with "Zarn: ", to the same places.
void logText(const std::string& text);

/// "Zarn: FILE:LINE:FUNCTION: !!! TEXT", then the process ends.
[[noreturn]] void fatalLine(const LogPlace& place, const std::string& text);

/// "Zarn: FILE:LINE:FUNCTION: !!! Verification failed: CONDITION", then the process ends.
[[noreturn]] void verificationFailed(const LogPlace& place, const char* condition);

}  // namespace Zarn
