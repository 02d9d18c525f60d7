/// The program by which the framework builds acceleration structures, see `structure_builder.h`.
#pragma once

#include "platform/runtime/mutex.h"
#include "platform/runtime/object.h"

class GantrelTellanDevice;
class _TLQComputePipelineState;

/// Made for the first command. It keeps its device, so it belongs to what applications hold of one.
class GantrelStructureProgram {
public:
    GantrelStructureProgram();
    ~GantrelStructureProgram();

    /// None when the driver could not make it.
    Ref<_TLQComputePipelineState> pipeline(GantrelTellanDevice& device);

private:
    platform::Mutex _lock;
    Ref<_TLQComputePipelineState> _pipeline;
};
