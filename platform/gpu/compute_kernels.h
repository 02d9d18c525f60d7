/// What the driver's programs do that look after compute passes, for the interpreter.
#pragma once

#include "driver/hardware/control_flow_arguments.h"

namespace platform::gpu {

struct Launch;

/// Compares two words and writes the link by which the control stream goes on.
void writeDecidedLink(Launch& launch, Zarn::PredicateComparison comparison);

/// Answers requests for threadgroups. Small ones get wider, as far as the limits allow.
void answerThreadgroupRequests(Launch& launch);

/// Leaves word that the GPU has come that far.
void markProgress(Launch& launch);

}  // namespace platform::gpu
