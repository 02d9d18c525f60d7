/// What the host tells about itself, and the settings that replace its answers. Tests change them
/// before they create a device; nobody changes them while one lives.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <utility>

#include "platform/runtime/value.h"

namespace platform {

/// Of GPU memory and of offsets into shared surfaces, in bytes.
constexpr std::uint64_t pageSize = 16384;

struct Settings {
    /// (domain, key) → value.
    std::map<std::pair<std::string, std::string>, Value> preferences;
    std::map<std::string, bool> featureFlags;
    std::map<std::string, bool> capabilities;
    std::map<std::string, std::string> bootArguments;
    Dictionary mainBundleInformation;  ///< what the application says of itself

    /// Of the machine, unless set.
    std::optional<std::uint64_t> physicalMemorySize;
    std::uint32_t activePlatform = 1;
    std::uint32_t programSDKVersion = 0x000F0000;
    bool programSDKAtLeast = true;
    bool minimumTargetAtLeast = true;
    bool compilerDiagnostics = false;
    /// Whether the host wants to know how long pipelines take to compile.
    bool compilePerformanceStatistics = false;
    /// Replaces the option word of every device.
    std::optional<std::uint64_t> deviceCreationFlags;
    /// Folder of the compiler's hash file and plug-in; without one, the driver's own resources.
    std::string compilerPath;

    /// Resources that the residency list of one record can hold.
    std::uint32_t resourceListCapacity = 65536;
    /// Walk every submission before it runs.
    bool checkSubmissions = true;
    /// What the GPU may do in any order, it does in another one for each number.
    std::uint32_t gpuOrder = 1;
};

Settings& settings();

/// A stored preference, or an empty value: `preference(domain, key).as<bool>()`.
Value preference(const std::string& domain, const std::string& key);
bool featureFlag(const std::string& name);
/// An empty value for what the application does not say.
Value mainBundleInformation(const std::string& key);
bool capability(const std::string& name);
/// Empty for one that the machine was not started with; read anew at each call.
std::string bootArgument(const std::string& name);

/// In bytes.
std::uint64_t physicalMemorySize();

/// 2 would be a mobile device.
std::uint32_t activePlatform();

/// Major << 16 | minor << 8 | patch.
std::uint32_t programSDKVersion();

/// A version of one platform, or of any with all bits of `platform` set.
struct PlatformVersion {
    std::uint32_t platform;
    std::uint32_t version;
};
bool programSDKAtLeast(PlatformVersion version);
bool minimumTargetAtLeast(PlatformVersion version);

/// Whether the compiler is an internal build that reads status variables.
bool compilerDiagnostics();

std::string processName();
/// File name of the loaded image that holds the address; empty when there is none.
std::string imageContaining(const void* address);

}  // namespace platform
