/// Finds living objects by the numbers under which they travel in kernel commands and residency
/// lists, without keeping them alive. A registry outlives everything, so it is never destroyed:
/// threads of the pool may release the last objects while the process ends.
#pragma once

#include <cstdint>
#include <unordered_map>

#include "platform/runtime/mutex.h"
#include "platform/runtime/object.h"

namespace platform::gpu {

template <class T>
class Registry {
public:
    void add(std::uint32_t number, T* object) {
        std::lock_guard guard(_lock);
        _objects.emplace(number, WeakRef<T>(object));
    }
    void remove(std::uint32_t number) {
        std::lock_guard guard(_lock);
        _objects.erase(number);
    }
    Ref<T> find(std::uint32_t number) const {
        std::lock_guard guard(_lock);
        const auto entry = _objects.find(number);
        return entry == _objects.end() ? nullptr : entry->second.lock();
    }

private:
    mutable Mutex _lock;
    std::unordered_map<std::uint32_t, WeakRef<T>> _objects;
};

}  // namespace platform::gpu
