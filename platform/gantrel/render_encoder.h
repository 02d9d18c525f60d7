/// Bases of the render encoders, in both versions of the API, and of the one that splits a pass
/// among threads.
#pragma once

#include "platform/gantrel/command_encoder.h"

class GantrelTellanRenderCommandEncoder : public GantrelTellanCommandEncoder {};

class GantrelTellan4RenderCommandEncoder : public GantrelTellan4CommandEncoder {};

class GantrelTellanParallelRenderCommandEncoder : public GantrelTellanCommandEncoder {};
