/// The coded form of one subblock: what stands between channel values and a payload.
#pragma once

#include "driver/codec/pixel_format.h"

namespace Zarn::HalvaneCompressionGen2 {

using ChannelPlanes = std::array<std::array<std::uint32_t, kPositions>, 4>;  // [channel][position]

/// Chooses the form and writes it: constant, coded, raw, or over budget. Channel values are 0 at
/// positions that are not `valid`. Returns the bytes that the subblock takes.
std::size_t encodeSubblock(const FormatTraits&, const ChannelPlanes&, std::uint32_t valid,
                           unsigned footprint, std::uint8_t* payload, std::uint8_t& header);

/// Reads a coded subblock, and nothing beyond the payload that its header claims. Returns the bytes
/// read; 0 for a damaged one, of which nothing is stored.
std::size_t decodeSubblock(const FormatTraits&, const std::uint8_t* payload, std::uint8_t header,
                           unsigned footprint, ChannelPlanes&);

}  // namespace Zarn::HalvaneCompressionGen2
