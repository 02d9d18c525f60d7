/// For which GPUs programs are compiled, and which of an application's compiled slices fit this
/// one.
#include <optional>

#include "driver/device/fenwor_device.h"
#include "driver/device/target.h"

namespace {

constexpr std::int32_t gpuCodeType = 0x1000013;

struct Architecture {
    std::uint32_t subtype, target;
};

// clang-format off
constexpr Architecture architectures[] = {
    {0x022, 0x30008}, {0x041, 0x50004}, {0x043, 0x10018}, {0x051, 0x10006}, {0x052, 0x3000A},
    {0x053, 0x30018}, {0x061, 0x10007}, {0x063, 0x1001C}, {0x072, 0x30009}, {0x073, 0x3001C},
    {0x0A3, 0x1001E}, {0x0B3, 0x3001E}, {0x0D2, 0x3000C}, {0x0E3, 0x1001F}, {0x0F3, 0x3001F},
    {0x103, 0x10020}, {0x113, 0x50018}, {0x122, 0x3000E}, {0x123, 0x10021}, {0x142, 0x30010},
    {0x143, 0x10022}, {0x153, 0x10023}, {0x163, 0x10024}, {0x172, 0x30011}, {0x192, 0x30012},
    {0x193, 0x30020}, {0x1A3, 0x4001C}, {0x1B2, 0x30013}, {0x1B3, 0x4001F}, {0x1D3, 0x30021},
    {0x1F2, 0x30015}, {0x212, 0x30019}, {0x232, 0x3001A}, {0x252, 0x3001B}, {0x262, 0x30016},
};

struct Profile {
    std::uint32_t first, last, profile;  ///< first and last target
};
constexpr Profile profiles[] = {
    {0x10009, 0x1000B, 6},  {0x10017, 0x10017, 6},  {0x30009, 0x3000A, 6},
    {0x1000E, 0x1000E, 8},  {0x10010, 0x10010, 8},  {0x10019, 0x1001B, 8},
    {0x3000E, 0x3000E, 8},  {0x30010, 0x30010, 8},  {0x30019, 0x3001B, 8},
    {0x10011, 0x10015, 9},  {0x30011, 0x30016, 9},
    {0x10018, 0x10018, 10}, {0x1001C, 0x1001F, 10}, {0x30018, 0x30018, 10},
    {0x3001C, 0x3001F, 10}, {0x4001C, 0x4001D, 10}, {0x4001F, 0x4001F, 10},
    {0x50018, 0x50018, 10},
    {0x10020, 0x10022, 11}, {0x30020, 0x30021, 11},
    {0x10023, 0x10024, 12},
};
// clang-format on

/// Of a slice of this subtype; none for one that no GPU of ours could run.
std::optional<std::uint32_t> profileOfSubtype(std::uint32_t subtype) {
    for (const auto& architecture : architectures) {
        if (architecture.subtype != subtype) continue;
        const auto profile = Zarn::CorvicTargetArchToFeatureProfile(architecture.target);
        if (profile != Zarn::noFeatureProfile) return profile;
    }
    return std::nullopt;
}

/// Major << 8 | minor << 4 | patch, from the loader's major << 16 | minor << 8 | patch.
constexpr std::uint32_t packVersion(std::uint32_t version) {
    return (version & 0xFF) | (version >> 8 & 0xFF00) | (version >> 4 & 0xFF0);
}

constexpr std::uint32_t minimumTarget(std::uint32_t platform) {
    switch (platform) {
        case 1:
            return 0x1000;
        case 2:
        case 3:
            return 0x1300;
        case 4:
            return 0xC00;
        default:
            return 0;
    }
}

}  // namespace

namespace Zarn {

std::uint32_t CorvicTargetArchToFeatureProfile(std::uint32_t target) {
    for (const auto& [first, last, profile] : profiles) {
        if (first <= target && target <= last) return profile;
    }
    return noFeatureProfile;
}

}  // namespace Zarn

const TLQTargetDeviceInfo* ZarnFenworFamilyDevice::targetDeviceInfo() {
    return &Zarn::deviceTarget;
}

Ref<TLQTargetDeviceArchitecture> ZarnFenworFamilyDevice::targetDeviceArchitecture() {
    const auto& target = *targetDeviceInfo();
    auto architecture = platform::make<TLQTargetDeviceArchitecture>();
    architecture->cpuType = gpuCodeType;
    architecture->subType = target.subType;
    architecture->driverVersion = target.driverVersion;
    architecture->version = target.version;
    return architecture;
}

Ref<TLQArchitecture> ZarnFenworFamilyDevice::architecture() {
    return platform::make<TLQArchitecture>(gpuCodeType, targetDeviceInfo()->subType,
                                           gpuRevisionName());
}

Ref<TLQArchitecture> ZarnFenworFamilyDevice::getMostCompatibleArchitecture(
    const std::vector<Ref<TLQArchitecture>>& candidates) {
    const TLQArchitecture* best = nullptr;
    std::uint32_t bestProfile = 0;
    for (const auto& candidate : candidates) {
        if (!candidate || candidate->cpuType != gpuCodeType) continue;
        const auto profile = profileOfSubtype(std::uint32_t(candidate->cpuSubtype));
        if (!profile || *profile > featureProfile()) continue;
        if (best && *profile <= bestProfile) continue;
        best = candidate.get();
        bestProfile = *profile;
    }
    return platform::make<TLQArchitecture>(best ? best->cpuType : 0, best ? best->cpuSubtype : 0);
}

bool ZarnFenworFamilyDevice::isVendorSliceCompatibleWithDeploymentTarget(
    std::uint32_t target, std::uint32_t platform, std::uint32_t /*sdkVersion*/,
    std::uint32_t compilerPluginVersion) {
    const auto packed = packVersion(target);
    if (packed != 0 && packed < minimumTarget(platform)) return false;
    return compilerPluginVersion == targetDeviceInfo()->driverVersion;
}
