/// Objects of which a device makes only one for each description. They are watched, not kept: most
/// of them keep the device. The user holds a lock around every call.
#pragma once

#include <array>
#include <cstddef>
#include <map>

#include "platform/runtime/mutex.h"
#include "platform/runtime/thread_share.h"

namespace Zarn {

/// `Weak` is a `WeakRef` or a `std::weak_ptr`.
template <class Description, class Weak>
class LivingObjects {
public:
    /// None when there was none yet, or nobody uses it any more.
    auto find(const Description& description) const {
        const auto entry = _objects.find(description);
        return entry == _objects.end() ? Weak().lock() : entry->second.lock();
    }

    void add(const Description& description, const Weak& object) {
        if (_objects.size() >= _crowd) {
            std::erase_if(_objects, [](const auto& entry) { return entry.second.expired(); });
            _crowd = 2 * _objects.size() + leastCrowd;
        }
        _objects.insert_or_assign(description, object);
    }

    auto begin() const { return _objects.begin(); }
    auto end() const { return _objects.end(); }
    /// With those that are gone and not forgotten yet.
    std::size_t size() const { return _objects.size(); }

private:
    static constexpr std::size_t leastCrowd = 16;

    std::map<Description, Weak> _objects;
    std::size_t _crowd = leastCrowd;  ///< from this size on it is worth looking for the dead
};

/// In front of living objects that all threads ask for: each group of threads remembers what it
/// found, so that nobody waits for another's lock to be told again. Any thread.
template <class Description, class Weak>
class RememberedObjects {
public:
    auto find(const Description& description) {
        auto& share = _shares[platform::threadShare()];
        std::lock_guard lock(share.lock);
        return share.objects.find(description);
    }
    void add(const Description& description, const Weak& object) {
        auto& share = _shares[platform::threadShare()];
        std::lock_guard lock(share.lock);
        share.objects.add(description, object);
    }

private:
    struct alignas(64) Share {
        platform::Mutex lock;
        LivingObjects<Description, Weak> objects;
    };
    std::array<Share, platform::threadShareCount> _shares;
};

}  // namespace Zarn
