/// Holds an object whose class is only declared here, because it belongs to a layer above. Whoever
/// puts the object in knows the class; it is used like a `Ref`.
#pragma once

#include <concepts>
#include <cstddef>

#include "platform/runtime/object.h"

template <class T>
class TLQHeld {
public:
    TLQHeld() = default;
    TLQHeld(std::nullptr_t) {}
    template <std::convertible_to<T*> P>
    TLQHeld(P object) : _object(object), _owner(object) {}
    template <class U>
    requires std::convertible_to<U*, T*> TLQHeld(const Ref<U>& object) : TLQHeld(object.get()) {}

    T* get() const noexcept { return _object; }
    T* operator->() const noexcept { return _object; }
    explicit operator bool() const noexcept { return _object != nullptr; }
    friend bool operator==(const TLQHeld& a, const TLQHeld& b) { return a._object == b._object; }

private:
    T* _object = nullptr;
    Ref<platform::Object> _owner;
};
