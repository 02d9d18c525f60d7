/// The programs that every device draws with, whatever an application does: compiled when the first
/// factory needs the device, and kept as long as it. A program that does not compile ends the
/// process, since there is no driver without it. Render passes read them without a lock.
#pragma once

#include <memory>

#include "driver/compiler/render_pipeline.h"
#include "driver/programs/driver_variants.h"
#include "driver/programs/dynamic_library.h"

namespace Zarn {

class Device;

class DeviceUSCStateLoader {
public:
    explicit DeviceUSCStateLoader(Device& device) : _device(device) {}

    /// Once, before anybody reads.
    void setup();

    // These two make the hardware wait before depth is stored.
    std::unique_ptr<const Fenwo::PassthroughVertexProgramVariant> passthroughVertex;
    std::unique_ptr<const Fenwo::DummyFeedbackFragmentProgramVariant> dummyFeedbackFragment;

    std::unique_ptr<const Fenwo::ClearVisibilityVertexProgramVariant> clearVisibilityVertex;

    // Only vertices.

    /// Corrects the scissors of passes whose rate map may still change.
    std::unique_ptr<const RenderPipeline> rateMapPatch;
    /// Lets draws of an indirect command buffer follow each other, and return behind the last one.
    std::unique_ptr<const RenderPipeline> drawPreparation;
    /// Reads which of them there are, where only the GPU knows it.
    std::unique_ptr<const RenderPipeline> rangeReader;

    /// What fragment programs call to keep their order, when the compiler was told to count on it.
    std::shared_ptr<const DynamicLibraryCode> fragmentSync;

private:
    Device& _device;
};

}  // namespace Zarn
