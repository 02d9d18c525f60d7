/// API objects that are kept alive for a while: by a command buffer until the GPU is done with it,
/// or by an encoder.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "platform/runtime/object.h"

/// Encoders name an object at each binding, and all threads bind the same ones. So the list holds
/// an object once, and finds it by its address alone, without touching the object.
class TLQResourceList {
public:
    void add(platform::Object* object) {
        if (_slots.empty() || *slotOf(object) != object) addNew(object);
    }

    void clear() {
        _slots.clear();
        _objects.clear();
    }

private:
    /// Where the object is, or would go.
    platform::Object** slotOf(const platform::Object* object) {
        const auto mask = _slots.size() - 1;
        auto slot = reinterpret_cast<std::uintptr_t>(object) * 0x9E3779B97F4A7C15u >> 40 & mask;
        while (_slots[slot] && _slots[slot] != object) slot = (slot + 1) & mask;
        return &_slots[slot];
    }
    void addNew(platform::Object* object) {
        constexpr std::size_t fewestSlots = 32;
        _objects.emplace_back(object);
        if (2 * _objects.size() > _slots.size()) {  // half of the slots stay free
            _slots.assign(std::max(2 * _slots.size(), fewestSlots), nullptr);
            for (const auto& held : _objects) *slotOf(held.get()) = held.get();
        }
        *slotOf(object) = object;
    }

    std::vector<Ref<platform::Object>> _objects;
    std::vector<platform::Object*> _slots;  ///< open addressing
};

/// Without a list (the command buffer keeps no references) nothing happens.
inline void TLQResourceListAddResource(TLQResourceList* list, platform::Object* object) {
    if (list && object) list->add(object);
}
