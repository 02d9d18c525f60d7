// With sanitizers, g++ sees uninitialized functions inside of std::regex.
#if defined(__GNUC__) && !defined(__clang__)
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"
#endif

#include "tests/support/edited.h"

#include <regex>

namespace Zarn {

std::string edited(std::string text,
                   std::initializer_list<std::pair<const char*, const char*>> edits) {
    for (const auto& [what, with] : edits) text = std::regex_replace(text, std::regex(what), with);
    return text;
}

}  // namespace Zarn
