/// Finds living objects by the numbers under which they travel in kernel commands and residency
/// lists, without keeping them alive. A registry outlives everything, so it is never destroyed:
/// threads of the pool may release the last objects while the process ends.
#pragma once

#include <cstdint>
#include <iterator>
#include <unordered_map>

#include "platform/runtime/mutex.h"
#include "platform/runtime/object.h"

namespace platform::gpu {

template <class T>
class Registry {
public:
    void add(std::uint32_t number, T* object) {
        auto& part = partOf(number);
        std::lock_guard guard(part.lock);
        part.objects.emplace(number, WeakRef<T>(object));
    }
    void remove(std::uint32_t number) {
        auto& part = partOf(number);
        std::lock_guard guard(part.lock);
        part.objects.erase(number);
    }
    Ref<T> find(std::uint32_t number) {
        auto& part = partOf(number);
        std::lock_guard guard(part.lock);
        const auto entry = part.objects.find(number);
        return entry == part.objects.end() ? nullptr : entry->second.lock();
    }

private:
    /// Queues look for their events all the time, and rarely for the same ones.
    struct alignas(64) Part {
        Mutex lock;
        std::unordered_map<std::uint32_t, WeakRef<T>> objects;
    };
    Part& partOf(std::uint32_t number) { return _parts[number % std::size(_parts)]; }

    Part _parts[61];
};

}  // namespace platform::gpu
