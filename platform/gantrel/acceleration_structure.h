/// Base of the encoder that builds and copies acceleration structures.
#pragma once

#include "platform/gantrel/command_encoder.h"

class _TLQAccelerationStructureCommandEncoder : public GantrelTellanCommandEncoder {};
