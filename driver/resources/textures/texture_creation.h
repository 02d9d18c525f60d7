/// From the descriptors of the API to what textures are made of. Textures, texture layouts and the
/// size queries of the device describe themselves here, so that they agree.
#pragma once

#include <cstdint>

#include "driver/resources/textures/texture.h"
#include "platform/gantrel/resource_record.h"
#include "platform/tellan/tlq_descriptors.h"

class ZarnATelemetry;

namespace Zarn {

/// Without any memory from outside. The descriptor has been validated.
TextureParams textureParams(Device& device, const TLQTextureDescriptor& descriptor);

/// Takes over how a plane of a shared surface is compressed. False when the descriptor asks for
/// something else; some of these cases are logged.
bool matchSurfaceCompression(const Device& device, const TLQTextureDescriptor& descriptor,
                             Panesh* surface, std::uint32_t plane, bool isCompressed,
                             ZarnTextureCompressionSettings& settings);

/// What the framework learns of a texture when it makes its memory.
GantrelResourceArgs newTextureData(const Texture& texture);

void countTexture(ZarnATelemetry& telemetry, const TLQTextureDescriptor& descriptor,
                  const Texture& texture);

/// The API's name for a colour-space conversion, and back. 0: none.
std::uint32_t colorSpaceConversionOf(std::uint64_t matrix);
std::uint64_t colorSpaceMatrixOf(std::uint32_t conversion);

}  // namespace Zarn
