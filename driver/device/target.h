/// The GPU that this driver compiles for, under the names that compiler and runtime have for it.
#pragma once

#include <cstdint>

#include "platform/tellan/tlq_architecture.h"

namespace Zarn {

constexpr std::uint32_t targetIdentifier = 0x30010;

/// The name is also the type of the driver's shader library in the bundle.
inline constexpr TLQTargetDeviceInfo deviceTarget{0x142, 0x20001, "fenwo", 0x1000002};

constexpr std::uint32_t noFeatureProfile = 0xFFFFFFFF;
std::uint32_t CorvicTargetArchToFeatureProfile(std::uint32_t target);

}  // namespace Zarn
