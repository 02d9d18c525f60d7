/// Passes that need more resources than the GPU knows at a time, without thousands of them.
#pragma once

#include <cstdint>
#include <utility>

#include "platform/runtime/settings.h"

namespace Zarn {

/// While it lives, new resource lists have room for this many.
class SmallLists {
public:
    explicit SmallLists(std::uint32_t capacity)
        : _usual(std::exchange(platform::settings().resourceListCapacity, capacity)) {}
    SmallLists(const SmallLists&) = delete;
    ~SmallLists() { platform::settings().resourceListCapacity = _usual; }

private:
    const std::uint32_t _usual;
};

}  // namespace Zarn
