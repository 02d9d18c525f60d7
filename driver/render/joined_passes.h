/// Render passes that several encoders share: those of a parallel encoder, and in version 4 those
/// that go on from one command buffer to the next. Each encoder has a context and command storage
/// of its own, so that they can work side by side, and leaves its record open. Here the records of
/// a pass become one, or as few as possible, and the commands go where they belong.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "driver/submission/barrier_tracker.h"

struct GantrelTellanCommandBufferStorage;
namespace platform {
class Object;
}

namespace Zarn {

struct CommandBuffer;
class RenderContext;

/// What one encoder did of the pass.
struct PassPart {
    RenderContext* context;
    platform::Object* memory;  ///< holds everything that the context wrote
    bool followsDirectly;      ///< no other work stands between it and the part before
};

/// Ends the records of a pass. Each part that could not share the one before has a record again, in
/// its own storage: the answer lists the parts by record.
std::vector<std::span<const PassPart>> joinPass(std::span<const PassPart> parts);

/// How many kernel commands there are, in bytes.
std::size_t commandBytes(const GantrelTellanCommandBufferStorage& storage);

/// Puts them before the byte `place` of a command buffer's own. Their memory must live as long.
void moveCommands(const GantrelTellanCommandBufferStorage& from, CommandBuffer& into,
                  std::size_t place);
/// The same for a record, whose memory stays with the command buffer.
void moveRecord(std::span<const PassPart> record, CommandBuffer& into, std::size_t place);
/// The first command that runs from `place` on waits for earlier work, and so does all behind it.
void holdBack(const BarrierTracker::Barrier& barrier, GantrelTellanCommandBufferStorage& storage,
              std::size_t place);

}  // namespace Zarn
