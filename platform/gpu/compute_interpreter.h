/// Plays the compute launches of a record: fills the registers of each as the GPU would and
/// calls the stand-in of its program. It draws nothing, and runs no code of the GPU's.
#pragma once

#include "driver/hardware/kernel_records.h"
#include "platform/gpu/record_check.h"
#include "platform/gpu/stand_in.h"

namespace platform::gpu {

/// Faults go to `record`, whose resources are all that programs may touch. The first one ends the
/// stream. A program that nobody stands in for is one.
void playCompute(RecordCheck& record, const Zarn::ZarnComputeCommandRec& body);

}  // namespace platform::gpu
