/// API objects that are kept alive for a while: by a command buffer until the GPU is done with it,
/// or by an encoder.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <vector>

#include "platform/runtime/object.h"

/// Encoders name an object at each binding, and all threads bind the same ones. So the list holds
/// an object once, and finds it by its address alone, without touching the object.
class TLQResourceList {
public:
    void add(platform::Object* object) {
        if (_pairs.empty() || !holds(pairOf(object), object)) addNew(object);
    }

    void clear() {
        _pairs.clear();
        _objects.clear();
    }

private:
    /// Open addressing by pairs, filled from the front. Both are compared at once: which of two
    /// objects that share a pair comes next is nothing that a processor could foresee.
    using Pair = std::array<const platform::Object*, 2>;
    static bool holds(const Pair& pair, const platform::Object* object) {
        return (int(pair[0] == object) | int(pair[1] == object)) != 0;
    }

    /// The pair that the object is in, or would go to.
    Pair& pairOf(const platform::Object* object) {
        constexpr auto spread = 0x9E3779B97F4A7C15u;
        const auto address = reinterpret_cast<std::uintptr_t>(object);
        // Without the first step, objects that lie in a row could crowd into a few places.
        auto index = (address ^ address >> 15) * spread >> _shift;
        while (!holds(_pairs[index], object) && _pairs[index][1]) {
            index = (index + 1) & (_pairs.size() - 1);
        }
        return _pairs[index];
    }
    void place(const platform::Object* object) {
        auto& pair = pairOf(object);
        pair[pair[0] != nullptr] = object;
    }
    void addNew(platform::Object* object) {
        constexpr std::size_t fewestPairs = 32;
        _objects.emplace_back(object);
        if (_objects.size() <= _pairs.size()) return place(object);  // half of the places stay free
        _pairs.assign(std::max(2 * _pairs.size(), fewestPairs), {});
        _shift = 64 - std::countr_zero(_pairs.size());
        for (const auto& held : _objects) place(held.get());
    }

    std::vector<Ref<platform::Object>> _objects;
    std::vector<Pair> _pairs;
    int _shift = 0;  ///< leaves as many bits as the number of a pair has
};

/// Without a list (the command buffer keeps no references) nothing happens.
inline void TLQResourceListAddResource(TLQResourceList* list, platform::Object* object) {
    if (list && object) list->add(object);
}
