/// Memory for objects that one thread makes and another releases, again and again: it goes back to
/// the thread that took it, past the heap and its locks. Classes derive from this beside `Object`.
#pragma once

#include <cstddef>

namespace platform {

class RecycledMemory {
public:
    static void* operator new(std::size_t size);
    static void operator delete(void* memory) noexcept;

protected:
    RecycledMemory() = default;
    ~RecycledMemory() = default;
};

/// Gives free memory of the process back to the system, as far as nobody recycles it.
void returnFreeMemory();

}  // namespace platform
