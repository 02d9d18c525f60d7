/// What all descriptors of the API have in common. A descriptor is an object with public members;
/// its class names each of them once, in order, in `visit`. Comparison, hash and serialization walk
/// that list, so a member that is missing there would make two different descriptors look alike.
///
///     class TLQExampleDescriptor final : public TLQDescriptor<TLQExampleDescriptor> {
///     public:
///         std::uint64_t width = 1;
///         std::array<TLQExampleAttachment, 4> attachments;
///         template <class V>
///         void visit(V&& v) const { v(width, attachments); }
///     };
///
/// Elements and nested records have a `visit` of the same form and need no base class.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "platform/runtime/object.h"
#include "platform/runtime/value.h"

/// A text for people. It takes no part in serialization.
struct TLQLabel : std::string {
    using std::string::string;
    TLQLabel(std::string text) : std::string(std::move(text)) {}
};

/// A part of a descriptor that is an object of its own, which the application may go on changing:
/// every copy of the descriptor has a copy of it.
template <class T>
class TLQPart : public Ref<T> {
public:
    TLQPart() = default;
    TLQPart(Ref<T> object) : Ref<T>(std::move(object)) {}
    TLQPart(const TLQPart& other) : Ref<T>(other ? other->copy() : nullptr) {}
    TLQPart(TLQPart&&) = default;
    TLQPart& operator=(TLQPart other) {
        Ref<T>::operator=(std::move(other));
        return *this;
    }
};

namespace platform::members {

struct AnyVisitor {
    void operator()(const auto&...) const {}
};
template <class T>
concept Record = requires(const T& record) {
    record.visit(AnyVisitor{});
};

template <class T>
concept List =
    !std::is_same_v<T, std::string> && !std::is_same_v<T, TLQLabel> && requires(const T& list) {
    list.size();
    list.begin();
};

template <class T>
constexpr bool isRef = false;
template <class T>
constexpr bool isRef<Ref<T>> = true;
template <class T>
constexpr bool isRef<TLQPart<T>> = true;
template <class T>
constexpr bool isClosure = false;
template <class T>
constexpr bool isClosure<std::function<T>> = true;

/// Whether two values of a member mean the same: records and descriptors by their members, other
/// objects by identity. Closures cannot be compared; two of them count as equal.
template <class T>
bool same(const T& a, const T& b) {
    if constexpr (Record<T>) {
        bool equal = true;
        a.visit([&](const auto&... ours) {
            b.visit([&](const auto&... theirs) { equal = (same(ours, theirs) && ...); });
        });
        return equal;
    } else if constexpr (List<T>) {
        bool equal = a.size() == b.size();
        for (std::size_t i = 0; equal && i < a.size(); ++i) equal = same(a[i], b[i]);
        return equal;
    } else if constexpr (isRef<T>) {
        if constexpr (Record<std::remove_reference_t<decltype(*a)>>) {
            return a == b || (a && b && same(*a, *b));
        } else {
            return a == b;
        }
    } else if constexpr (isClosure<T>) {
        return bool(a) == bool(b);
    } else {
        return a == b;
    }
}

/// Collects the bytes of members. Never a pointer: the bytes are keys of stored programs.
class Serializer {
public:
    /// The members of a record, each under its position.
    template <Record T>
    void writeMembers(const T& record) {
        std::uint16_t position = 0;
        record.visit([&](const auto&... members) { (writeMember(position++, members), ...); });
    }

    template <class T>
    void write(const T& value) {
        if constexpr (Record<T>) {
            value.visit([&](const auto&... members) { (write(members), ...); });
        } else if constexpr (std::is_same_v<T, std::string>) {
            write(std::uint64_t{value.size()});
            append(value.data(), value.size());
        } else if constexpr (List<T>) {
            write(std::uint64_t{value.size()});
            for (const auto& element : value) write(element);
        } else if constexpr (isRef<T>) {
            write(bool(value));
            if (value) write(*value);
        } else if constexpr (!std::is_same_v<T, TLQLabel>) {
            static_assert(
                std::is_floating_point_v<T> || std::has_unique_object_representations_v<T>,
                "give this type a visit: its bytes are not its value");
            static_assert(!std::is_pointer_v<T>, "an address is no content");
            append(&value, sizeof value);
        }
    }

    const std::vector<std::uint8_t>& bytes() const { return _bytes; }

private:
    template <class T>
    void writeMember(std::uint16_t position, const T& member) {
        if constexpr (!std::is_same_v<T, TLQLabel>) {
            write(position);
            write(member);
        }
    }
    void append(const void* bytes, std::size_t size) {
        const auto* first = static_cast<const std::uint8_t*>(bytes);
        _bytes.insert(_bytes.end(), first, first + size);
    }

    std::vector<std::uint8_t> _bytes;
};

}  // namespace platform::members

template <class Self>
class TLQDescriptor : public platform::Object {
public:
    Ref<Self> copy() const { return Ref<Self>::adopt(new Self(self())); }
    bool isEqual(const Self* other) const {
        return other && platform::members::same(self(), *other);
    }
    /// Of the content without labels, the same in every run; so are the bytes.
    std::uint64_t hash() const {
        return platform::valueHash(platform::Value(Ref<platform::Data>(serialized())));
    }
    Ref<platform::Data> serialized() const {
        platform::members::Serializer serializer;
        serializer.writeMembers(self());
        return platform::Data::copy(serializer.bytes().data(), serializer.bytes().size());
    }

protected:
    TLQDescriptor() = default;
    TLQDescriptor(const TLQDescriptor&) : platform::Object() {}

private:
    const Self& self() const { return static_cast<const Self&>(*this); }
};
