/// The API objects that a command buffer keeps alive until the GPU is done with it.
#pragma once

#include <vector>

#include "platform/runtime/object.h"

class TLQResourceList {
public:
    std::vector<Ref<platform::Object>> objects;
};

/// Without a list (the command buffer keeps no references) nothing happens. The list is only ever
/// appended to: an object may stand in it many times, but not twice in a row.
inline void TLQResourceListAddResource(TLQResourceList* list, platform::Object* object) {
    if (!list || !object) return;
    if (list->objects.empty() || list->objects.back() != object) list->objects.emplace_back(object);
}
