/// Bases of the encoders that copy and fill, and of those that map sparse textures.
#pragma once

#include "platform/gantrel/command_encoder.h"

class GantrelTellanBlitCommandEncoder : public GantrelTellanCommandEncoder {};

class GantrelTellanResourceStateCommandEncoder : public GantrelTellanCommandEncoder {};
