/// Text of streams and records cut down to what a test is about.
#pragma once

#include <initializer_list>
#include <string>
#include <utility>

namespace Zarn {

/// One edit after the other: a regular expression, and what stands in place of its matches.
std::string edited(std::string text,
                   std::initializer_list<std::pair<const char*, const char*>> edits);

}  // namespace Zarn
