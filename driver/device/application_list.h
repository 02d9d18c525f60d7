/// The applications that need the driver to behave differently, and how. Only the gathering of the
/// device options reads these lists.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "driver/device/options.h"

namespace Zarn {

/// What the lists can switch on.
struct Workarounds {
    DeviceOptions options;
    bool compatibilityName = false;  ///< the device goes by another name
    bool firstVendor = false;        ///< and by the first of the two
};

struct AppBundleInfo {
    std::string_view identifier;  ///< a bundle identifier, the beginning of one, or a process name
    std::string_view minimum = "0", maximum = "9999999999999";
    bool versionCheck = true;
    std::uint64_t options = 0;  ///< bits of `DeviceOptions`
    bool compatibilityName = false, firstVendor = false;
};

/// For every program; for programs that were built against an old host.
extern const std::span<const AppBundleInfo> applicationsOfAnyAge;
extern const std::span<const AppBundleInfo> legacyApplications;

/// Switches on what the rows of this program say.
void applyWorkaroundForAppList(std::span<const AppBundleInfo> list, Workarounds& workarounds);

/// Dotted versions: below 0 when `a` is the lower one. Missing parts count as 0.
int compareVersions(std::string_view a, std::string_view b);

}  // namespace Zarn
