/// The second half of a device's creation: the compiler service for its GPU, the driver's shader
/// library, and the programs that every command may need.
#pragma once

#include "driver/programs/driver_programs.h"
#include "platform/runtime/bundle.h"
#include "platform/runtime/object.h"
#include "platform/tellan/tlq_compiler.h"

class ZarnFenworFamilyDevice;

namespace Zarn {

/// What compile requests go through.
struct Compiler {
    /// False, and a line in the log, when the device cannot compile.
    bool setup(ZarnFenworFamilyDevice& device, Heap& codeHeap);

    Ref<TLQCompiler> service;
    Ref<_TLQPipelineCache> pipelineCache;  ///< the driver's shader library
    UtilityPrograms utilityPrograms;

private:
    bool openPipelineCache(const platform::Bundle& bundle);
    bool startService(ZarnFenworFamilyDevice& device, const platform::Bundle& bundle);
};

/// The bundle that this driver was loaded from; none in a program without one.
Ref<platform::Bundle> getBundle();

}  // namespace Zarn
