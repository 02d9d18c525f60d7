/*
 * Finds the driver's bundle from the program's own path, and prints what the device says of
 * itself.
 */
#include <cstdio>
#include <filesystem>

#include "host/tour.h"

namespace host {

std::string bundleBesideProgram(const std::string& program) {
    // The path is made absolute first, since a bare program name has no parents to climb. Two
    // steps up lead from /b/host/tour to /b, and so to /b/ZarnTellan.bundle.
    const auto build = std::filesystem::absolute(program).parent_path().parent_path();
    return (build / "ZarnTellan.bundle").string();
}

void showDevice(GantrelTellanDevice& device) {
    const auto& target = *device.targetDeviceInfo();
    std::printf("Device     %s %s, revision %s, %llu cores\n", device.vendorName().c_str(),
                device.familyName().c_str(), device.gpuRevisionName().c_str(),
                (unsigned long long)device.gpuCoreCount());
    std::printf("Programs   for target \"%s\", feature profile %llu\n", target.targetName,
                (unsigned long long)device.featureProfile());
    std::printf("Options    0x%llx\n", (unsigned long long)device.deviceCreationFlags());
}

}  // namespace host
