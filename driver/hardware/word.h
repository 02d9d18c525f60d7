/// How a hardware word is declared: once, as named fields. Encoders write a word through its
/// declaration; the walker, the tests and the printer read it through the same one.
///
///     struct LaunchHeader : Word<LaunchHeader> {
///         struct Kind : Constant<29, 3, 0> {};           // marks this kind of word
///         struct RegisterGranules : Field<1, 3> {};
///         struct Indirect : Flag<27> {};
///         using Fields = FieldList<Kind, RegisterGranules, Indirect>;
///     };
///
///     stream.write(LaunchHeader{}.set<LaunchHeader::RegisterGranules>(3));
///
/// Shifts and masks of hardware words stand in this file and nowhere else.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>

namespace Zarn {

/// `Count` bits from bit `Lowest` on. The field keeps the value without its `Drop` lowest bits,
/// as addresses and sizes do that are known to be aligned; bits above the field are cut off.
template <unsigned Lowest, unsigned Count, unsigned Drop = 0>
struct Field {
    static_assert(Count > 0 && Lowest + Count <= 64);
    static constexpr unsigned lowest = Lowest, count = Count, drop = Drop;
    static constexpr std::uint64_t limit = Count == 64 ? ~0ull : (1ull << Count) - 1;
    static constexpr std::uint64_t mask = limit << Lowest;
    static constexpr std::uint64_t initial = 0;
    static constexpr bool isConstant = false;
};

template <unsigned Bit>
struct Flag : Field<Bit, 1> {};

/// Bits that are the same in every word of a kind. A new word has them set.
template <unsigned Lowest, unsigned Count, std::uint64_t Value>
struct Constant : Field<Lowest, Count> {
    static_assert(Value <= Field<Lowest, Count>::limit);
    static constexpr std::uint64_t initial = Value << Lowest;
    static constexpr bool isConstant = true;
};

/// The fields of a word, in the order in which they are printed.
template <class... Fields>
struct FieldList {
    static constexpr std::uint64_t all = (Fields::mask | ... | 0ull);
    static constexpr std::uint64_t initial = (Fields::initial | ... | 0ull);
    static constexpr std::uint64_t constants =
        ((Fields::isConstant ? Fields::mask : 0) | ... | 0ull);
    static constexpr bool disjoint = [] {
        std::uint64_t seen = 0;
        bool apart = true;
        ((apart = apart && !(seen & Fields::mask), seen |= Fields::mask), ...);
        return apart;
    }();

    template <class Visitor>
    static constexpr void each(Visitor&& visit) {
        (visit.template operator()<Fields>(), ...);
    }
};

/// The last part of a type's name, as it stands in the source.
template <class T>
constexpr std::string_view typeName() {
    std::string_view text = __PRETTY_FUNCTION__;
    text.remove_prefix(text.find("T = ") + 4);
    text = text.substr(0, text.find_first_of(";]"));
    const auto scope = text.rfind("::");
    return scope == text.npos ? text : text.substr(scope + 2);
}

template <class Derived, class Raw = std::uint32_t>
class Word {
public:
    using RawType = Raw;

    constexpr Word() : _raw(Raw(fields<Derived>().initial)) {}

    static constexpr Derived fromRaw(Raw raw) {
        Derived word;
        word._raw = raw;
        return word;
    }
    constexpr Raw raw() const { return _raw; }

    /// Whether `raw` has the constant bits of this kind of word.
    static constexpr bool matches(Raw raw) {
        return (raw & fields<Derived>().constants) == fields<Derived>().initial;
    }

    /// The same, and no bit outside the declared fields.
    static constexpr bool isWhole(Raw raw) {
        return matches(raw) && (raw & ~fields<Derived>().all) == 0;
    }

    template <class F>
    constexpr Derived& set(std::uint64_t value = 1) {
        static_assert(!F::isConstant);
        _raw = Raw((_raw & ~F::mask) | ((value >> F::drop & F::limit) << F::lowest));
        return static_cast<Derived&>(*this);
    }

    template <class F>
    constexpr std::uint64_t get() const {
        return (_raw >> F::lowest & F::limit) << F::drop;
    }

    friend constexpr bool operator==(const Derived& a, const Derived& b) {
        return a.raw() == b.raw();
    }

private:
    template <class D>
    static constexpr auto fields() {
        using Fields = typename D::Fields;
        static_assert(Fields::disjoint, "two fields of this word share a bit");
        static_assert(sizeof(Raw) == 8 || Fields::all >> 8 * (sizeof(Raw) % 8) == 0,
                      "a field lies outside this word");
        return Fields{};
    }

    Raw _raw;
};

/// "LaunchHeader{RegisterGranules 3, Indirect 1}": the fields that are not 0.
template <class W>
std::string print(const W& word) {
    std::string text{typeName<W>()};
    text += '{';
    const auto start = text.size();
    W::Fields::each([&]<class F>() {
        const auto value = word.template get<F>();
        if (F::isConstant || value == 0) return;
        if (text.size() > start) text += ", ";
        text += std::string(typeName<F>()) + ' ' + std::to_string(value);
    });
    return text + '}';
}

}  // namespace Zarn
