/// Arithmetic on whole registers, in the compiler's own vectors.
///
/// Headers that include this one are compiled once for each instruction set. All of it has internal
/// linkage, for the linker must never merge two versions of a function.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <utility>

/// For steps whose values stay in registers only when they are part of their caller.
#define INLINE [[gnu::always_inline]] inline

namespace Zarn {
namespace {

// Exactly one register: compilers take wider vectors apart element by element.
#ifdef __AVX2__
constexpr std::size_t kRegisterBytes = 32;
#else
constexpr std::size_t kRegisterBytes = 16;
#endif

template <class Element, std::size_t bytes>
struct VectorOf {
    typedef Element Type __attribute__((vector_size(bytes)));
};
template <class Element, std::size_t bytes>
using Vector = typename VectorOf<Element, bytes>::Type;

template <class V>
constexpr std::size_t elements = sizeof(V) / sizeof(std::declval<V>()[0]);

template <class V>
inline V load(const void* from) {
    V value;
    std::memcpy(&value, from, sizeof value);
    return value;
}
template <class V>
inline void put(void* to, V value) {
    std::memcpy(to, &value, sizeof value);
}

/// The upper halves of the products of 16-bit numbers.
template <class V>
inline V upperProduct(V a, V b) {
#ifdef __SSE2__
    if constexpr (sizeof(V) == 16) {
        using Numbers = Vector<short, 16>;
        return V(__builtin_ia32_pmulhuw128(Numbers(a), Numbers(b)));
    }
#endif
    using Pairs = Vector<std::uint32_t, sizeof(V)>;
    const Pairs low = (Pairs(a) & 0xFFFF) * (Pairs(b) & 0xFFFF);
    const Pairs high = (Pairs(a) >> 16) * (Pairs(b) >> 16);
    return V(low >> 16 | (high & 0xFFFF0000));
}

/// Shuffles whose pattern repeats every 16 bytes, as registers like it. `order(i, n)` names the
/// source of element i of n: 0 to n - 1 in `a`, from n on in `b`.
template <auto order, class V, std::size_t... i>
inline V shuffle(V a, V b, std::index_sequence<i...>) {
    constexpr std::size_t all = sizeof...(i), n = 16 / (sizeof(V) / all);
    return __builtin_shufflevector(
        a, b, (i / n * n + order(i % n, n) % n + (order(i % n, n) < n ? 0 : all))...);
}
template <auto order, class V>
inline V shuffle(V a, V b) {
    return shuffle<order>(a, b, std::make_index_sequence<elements<V>>{});
}

constexpr auto kEvens = [](std::size_t i, std::size_t) { return 2 * i; };
constexpr auto kOdds = [](std::size_t i, std::size_t) { return 2 * i + 1; };
constexpr auto kLowHalves = [](std::size_t i, std::size_t n) { return i / 2 + i % 2 * n; };
constexpr auto kHighHalves = [](std::size_t i, std::size_t n) { return (i + n) / 2 + i % 2 * n; };

}  // namespace
}  // namespace Zarn
