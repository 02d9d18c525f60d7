/// The tables by which kernels pack triangles into the nodes of a tree, from the second generation
/// of traversal hardware on. Made when somebody first builds a tree.
#pragma once

#include "platform/gantrel/resource.h"
#include "platform/runtime/mutex.h"

class ZarnFenworFamilyDevice;

namespace Zarn {

class NodeTables {
public:
    explicit NodeTables(ZarnFenworFamilyDevice& device) : _device(device) {}

    /// None for the first generation, and when there is no memory. Any thread.
    GantrelTellanBuffer* buffer(std::uint32_t generation);

private:
    ZarnFenworFamilyDevice& _device;
    platform::Mutex _making;
    Ref<GantrelTellanBuffer> _buffer;
};

}  // namespace Zarn
