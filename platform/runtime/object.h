/// Reference-counted objects: the root of everything that the host and the driver hand to each
/// other. `Ref` holds an object, `WeakRef` watches one without keeping it alive.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <type_traits>
#include <utility>

namespace platform {

struct CountShares;
class WeakRecord;

/// The count starts at 1 and belongs to whoever made the object. `release` of the last reference
/// runs the destructor on the calling thread.
class Object {
public:
    Object(const Object&) = delete;
    Object& operator=(const Object&) = delete;

    void retain() const noexcept {
        if (_countsApart) return void(retainApart());
        _references.fetch_add(1, std::memory_order_relaxed);
    }
    void release() const noexcept {
        if (_countsApart) return releaseApart();
        if (_references.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
    }

    /// Of an object that counts apart: a reference that a thread of `share` has taken. On any
    /// thread; it only saves moving the counts.
    void release(std::size_t share) const noexcept;

    /// Takes a reference unless the last one is already gone.
    bool retainIfAlive() const noexcept;
    /// The record through which weak references find this object; made by the first of them.
    std::shared_ptr<WeakRecord> weakRecord() const;

protected:
    Object() = default;
    virtual ~Object();

    /// For an object that all threads use all the time: from now on each group of threads counts
    /// its references in a place of its own. Before another thread sees the object, or any time
    /// after `mayCountApart`.
    void countApart();
    /// In the constructor of an object that all threads may come to use.
    void mayCountApart() { _countsApart = true; }

private:
    bool retainHere() const noexcept;
    bool retainApart() const noexcept;
    void releaseApart() const noexcept;
    void gatherCounts() const noexcept;
    void spreadCounts() const noexcept;
    void closeShares(CountShares& shares) const noexcept;
    WeakRecord& record() const noexcept { return **_weakRecord.load(std::memory_order_acquire); }
    CountShares* countShares() const noexcept;

    mutable std::atomic<std::uint32_t> _references{1};
    bool _countsApart = false;
    mutable std::atomic<std::shared_ptr<WeakRecord>*> _weakRecord{nullptr};
};

/// Holds one reference. A plain pointer converts and is retained; `adopt` takes over a reference
/// that somebody else counted.
template <class T>
class Ref {
public:
    constexpr Ref() noexcept = default;
    constexpr Ref(std::nullptr_t) noexcept {}
    Ref(T* object) noexcept : _object(object) {
        if (_object) _object->retain();
    }
    Ref(const Ref& other) noexcept : Ref(other._object) {}
    Ref(Ref&& other) noexcept : _object(other.leak()) {}
    template <class U, class = std::enable_if_t<std::is_convertible_v<U*, T*>>>
    Ref(const Ref<U>& other) noexcept : Ref(other.get()) {}
    template <class U, class = std::enable_if_t<std::is_convertible_v<U*, T*>>>
    Ref(Ref<U>&& other) noexcept : _object(other.leak()) {}
    ~Ref() {
        if (_object) _object->release();
    }
    Ref& operator=(Ref other) noexcept {
        std::swap(_object, other._object);
        return *this;
    }

    static Ref adopt(T* object) noexcept {
        Ref result;
        result._object = object;
        return result;
    }
    /// Gives the reference away uncounted.
    [[nodiscard]] T* leak() noexcept { return std::exchange(_object, nullptr); }

    T* get() const noexcept { return _object; }
    T* operator->() const noexcept { return _object; }
    T& operator*() const noexcept { return *_object; }
    explicit operator bool() const noexcept { return _object != nullptr; }

private:
    T* _object = nullptr;
};

template <class T, class U>
bool operator==(const Ref<T>& a, const Ref<U>& b) noexcept {
    return a.get() == b.get();
}
template <class T, class U>
bool operator==(const Ref<T>& a, U* b) noexcept {
    return a.get() == b;
}
template <class T>
bool operator==(const Ref<T>& a, std::nullptr_t) noexcept {
    return !a;
}

/// Watches an object. Costs the object nothing until the first one is made.
template <class T>
class WeakRef {
public:
    WeakRef() = default;
    WeakRef(T* object) : _record(object ? object->weakRecord() : nullptr), _object(object) {}
    WeakRef(const Ref<T>& object) : WeakRef(object.get()) {}

    /// The object, or none once its last release has begun.
    Ref<T> lock() const;
    /// True when the object is gone. Unlike `lock`, it never leaves the caller with the last
    /// reference.
    bool expired() const noexcept;

    /// Whether this watches `object`; says nothing about whether it is alive.
    bool watches(const T* object) const noexcept { return _object == object; }

private:
    std::shared_ptr<WeakRecord> _record;
    T* _object = nullptr;
};

/// Makes an object; its documented initializer, a member that answers `bool`, comes next.
template <class T, class... Arguments>
Ref<T> make(Arguments&&... arguments) {
    return Ref<T>::adopt(new T(std::forward<Arguments>(arguments)...));
}

/// The same reference under a derived type, or none when the object is not of that type.
template <class T, class U>
Ref<T> cast(const Ref<U>& object) {
    return Ref<T>(dynamic_cast<T*>(object.get()));
}

/// Takes a reference to the object of a weak record, if it is still alive.
bool retainWatched(WeakRecord& record) noexcept;
bool isGone(WeakRecord& record) noexcept;

template <class T>
Ref<T> WeakRef<T>::lock() const {
    return _record && retainWatched(*_record) ? Ref<T>::adopt(_object) : Ref<T>();
}

template <class T>
bool WeakRef<T>::expired() const noexcept {
    return !_record || isGone(*_record);
}

}  // namespace platform

// The classes of the API stand at global scope, and these two in nearly every signature of them.
using platform::Ref;
using platform::WeakRef;

template <class T>
struct std::hash<platform::Ref<T>> {
    std::size_t operator()(const platform::Ref<T>& object) const noexcept {
        return std::hash<T*>{}(object.get());
    }
};
