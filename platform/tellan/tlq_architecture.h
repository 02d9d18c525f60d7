/// How a device tells the runtime for which GPU its programs are compiled, and the option word that
/// the runtime may force on it.
#pragma once

#include <cstdint>
#include <string>

#include "platform/runtime/object.h"
#include "platform/runtime/settings.h"

/// The device's own record of its compiler target; the runtime only reads it.
struct TLQTargetDeviceInfo {
    std::uint64_t subType = 0;
    std::uint32_t driverVersion = 0;
    const char* targetName = nullptr;
    std::uint32_t version = 0;
};

class TLQTargetDeviceArchitecture final : public platform::Object {
public:
    std::int32_t cpuType = 0;
    std::uint64_t subType = 0;
    std::uint32_t driverVersion = 0;
    std::uint32_t version = 0;
};

class TLQArchitecture final : public platform::Object {
public:
    TLQArchitecture(std::int32_t cpuType, std::uint64_t cpuSubtype, std::string revision = "")
        : cpuType(cpuType), cpuSubtype(cpuSubtype), revision(std::move(revision)) {}

    const std::int32_t cpuType;
    const std::uint64_t cpuSubtype;
    const std::string revision;
};

/// True when the host's settings replace the option word of every device.
inline bool TLQGetOverridenDeviceCreationFlags(std::uint64_t* flags) {
    const auto& replacement = platform::settings().deviceCreationFlags;
    if (replacement) *flags = *replacement;
    return replacement.has_value();
}
