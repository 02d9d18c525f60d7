/// Bases of the encoders for compute work and for machine-learning work, in both versions of the
/// API.
#pragma once

#include "platform/gantrel/command_encoder.h"

class GantrelTellanComputeCommandEncoder : public GantrelTellanCommandEncoder {};

class GantrelTellan4ComputeCommandEncoder : public GantrelTellan4CommandEncoder {};

class GantrelTellan4MachineLearningCommandEncoder : public GantrelTellan4CommandEncoder {};
