/// What the encoders of one command buffer share, in both versions of the API. The command buffer
/// makes it and takes it along; encoders reach it through their command buffer. Plain data: it
/// knows no encoder.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

class GantrelTellanCommandBuffer;
class GantrelTellanCommandBufferBase;

namespace Zarn {

class ResourceGroupUsage;

/// A byte that the GPU sets once it has come that far. While it is 0, a status that came in under
/// the later identifier belongs to the earlier encoder, whose record the later one continued.
struct ProgressMarker {
    const std::uint8_t* reached;
    std::uint64_t earlierEncoder;
    std::uint64_t reportingEncoder;
};

struct CommandBuffer {
    /// The application learns that work is lost.
    void fail(const char* reason) const;

    GantrelTellanCommandBufferBase* owner = nullptr;  ///< not retained
    /// No encoder record yet. Whoever opens the first one clears this.
    bool firstCommand = true;
    /// The same; none in version 4.
    GantrelTellanCommandBuffer* commandBuffer = nullptr;
    /// Of the queue, when the command buffer was made.
    std::uint32_t priority = 1;
    bool hasComputeEncoder = false;
    /// Gone after the commit.
    ResourceGroupUsage* groupUsage = nullptr;

    /// Programs of the driver that passes share. Each stays in use while the command buffer lives.
    std::vector<std::shared_ptr<const void>> sharedPrograms;

    std::uint32_t deadlineNamespaceID = 0;  ///< 0 without a deadline profile
    bool finePreemptionDisabled = false;    ///< compute work gives way only between commands
    std::vector<ProgressMarker> progressMarkers;
};

}  // namespace Zarn
