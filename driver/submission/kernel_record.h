/// The life of a record: what a pass leaves for the kernel, whatever kind of work it is. All that
/// holds for every record happens here: how the first one is marked, what the GPU always needs,
/// order, labels, and the failure of one that cannot run.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "driver/hardware/kernel_records.h"
#include "driver/submission/resource_group_usage.h"

class GantrelTellanResource;
struct GantrelTellanCommandBufferStorage;

namespace Zarn {

class ContextCommon;
class Device;

class KernelRecord {
public:
    explicit KernelRecord(ContextCommon& context) : _context(context) {}

    /// A zeroed body behind a header that says everything but what the encoder does. Both stay
    /// where they are until `endCommand`.
    template <class Body>
    Body& newCommand(CommandType type) {
        return *reinterpret_cast<Body*>(newCommand(type, sizeof(Body)));
    }
    /// Makes it a record of another type, whose body has so much more. Answers where that begins;
    /// the body may have moved.
    std::uint8_t* append(CommandType type, std::size_t bytes);
    /// The kernel passes over the record. If it was the first of its command buffer, the next is.
    void skip();
    /// The same for work that is lost: the log and the command buffer's error say why.
    void drop(const char* reason);
    /// When it needs more than the GPU can reach.
    void dropIfLost();
    /// Does that first. `isLast`: of the encoder, whose fences are updated then.
    void endCommand(const std::string& label, bool isLast = true);

    bool isOpen() const { return _size != 0; }
    ZarnStreamHardwareCommandRec& header() const;

private:
    std::uint8_t* newCommand(CommandType type, std::size_t bodySize);
    std::uint8_t* start() const;
    std::uint8_t* grow(std::size_t bytes);
    void followOthers(bool isLast);
    void appendResourceGroups(const ResourceGroupUsage::Summary& groups);

    ContextCommon& _context;
    std::size_t _size = 0;  ///< while it is open
    /// Memory that all records of the encoder list, once there are several.
    const GantrelTellanResource* _shared = nullptr;
};

/// Memory that records list to keep their order: what those before have `shared`, if they had any.
/// A record that was lost for want of memory has none.
const GantrelTellanResource* memoryForOrder(const ContextCommon& context,
                                            const GantrelTellanResource* shared);

/// The header of a record that was encoded. `start`: of its segment.
ZarnStreamHardwareCommandRec& recordAt(GantrelTellanCommandBufferStorage& storage,
                                       std::size_t start);
/// The object and mesh functions that run in front of its render pass, if there are any.
GeometryEmulationRec* functionsOf(ZarnStreamHardwareCommandRec& record);
/// These have headers of their own. Calls `visit` with that of the record, and with each of them.
template <class Visitor>
void eachHeader(ZarnStreamHardwareCommandRec& record, Visitor&& visit) {
    visit(record);
    auto* const functions = functionsOf(record);
    if (!functions) return;
    for (auto* const command : functions->commands) {
        visit(*reinterpret_cast<ZarnStreamHardwareCommandRec*>(command));
    }
}

/// For the commit: applications may make what programs look up until then. Adds what the records
/// say of it, and returns when the GPU can reach it.
void completeRecords(const Device& device, GantrelTellanCommandBufferStorage& storage);

}  // namespace Zarn
