/// Untyped data that crosses a border: bytes, and the values of dictionaries (preferences, bundle
/// information, analytics, properties of surfaces). Knows nothing of what is stored in them.
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

#include "platform/runtime/object.h"

namespace platform {

/// Immutable bytes that never move.
class Data : public Object {
public:
    static Ref<Data> copy(const void* bytes, std::size_t size);
    static const Ref<Data>& none();

    const std::uint8_t* bytes() const noexcept { return _bytes.get(); }
    std::size_t size() const noexcept { return _size; }
    std::span<const std::uint8_t> span() const noexcept { return {bytes(), size()}; }

private:
    Data(const void* bytes, std::size_t size);

    std::unique_ptr<std::uint8_t[]> _bytes;
    std::size_t _size;
};

struct Value;
using Dictionary = std::map<std::string, Value>;

using ValueContent = std::variant<std::monostate, bool, std::int64_t, std::uint64_t, double,
                                  std::string, Ref<Object>, std::vector<Value>, Dictionary>;

/// Nothing, a number, a text, an object, a list or a dictionary. `std::get_if`, `std::visit` and
/// comparison work on it; objects compare by identity.
///
/// Its copies and its end stand in the source file: every dictionary in the system needs them.
struct Value : ValueContent {
    Value();
    Value(const Value& other);
    Value(Value&& other) noexcept;
    Value& operator=(const Value& other);
    Value& operator=(Value&& other) noexcept;
    ~Value();
    template <std::same_as<bool> T>  // or pointers would convert
    Value(T value) : ValueContent(value) {}
    Value(double value) : ValueContent(value) {}
    Value(std::string text) : ValueContent(std::move(text)) {}
    Value(const char* text) : ValueContent(std::string(text)) {}
    Value(std::vector<Value> list);
    Value(Dictionary dictionary);
    template <std::signed_integral T>
    Value(T number) : ValueContent(std::int64_t{number}) {}
    template <std::unsigned_integral T>
    requires(!std::same_as<T, bool>) Value(T number) : ValueContent(std::uint64_t{number}) {}
    template <std::derived_from<Object> T>
    Value(Ref<T> object) : ValueContent(Ref<Object>(std::move(object))) {}

    bool empty() const noexcept { return index() == 0; }

    /// The content, or `fallback` when it is of another kind. Whole numbers are one kind: any of
    /// them counts when `T` can hold it. As a truth value, all but 0 are true.
    template <class T>
    T as(T fallback = {}) const;
};

template <class T>
T Value::as(T fallback) const {
    if constexpr (std::same_as<T, bool>) {
        if (auto* content = std::get_if<bool>(this)) return *content;
        return as<std::int64_t>(fallback) != 0;
    } else if constexpr (std::integral<T>) {
        if (auto* number = std::get_if<std::int64_t>(this)) {
            return std::in_range<T>(*number) ? T(*number) : fallback;
        }
        if (auto* number = std::get_if<std::uint64_t>(this)) {
            return std::in_range<T>(*number) ? T(*number) : fallback;
        }
    } else if (auto* content = std::get_if<T>(this)) {
        return *content;
    }
    return fallback;
}

/// An entry of a dictionary as `T`; the fallback when it is absent or of another kind.
template <class T>
T get(const Dictionary& dictionary, const std::string& key, std::type_identity_t<T> fallback = {}) {
    const auto entry = dictionary.find(key);
    return entry == dictionary.end() ? fallback : entry->second.as<T>(std::move(fallback));
}

/// A fixed function of the content, equal in every run and on every machine: stored program keys
/// contain it. Of objects, only `Data` has content.
std::uint64_t valueHash(const Value& value);

}  // namespace platform
