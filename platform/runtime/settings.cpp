/*
 * Answers questions about the host, mostly from one process-wide `Settings` object that is made on
 * first use. Getters look at it anew at each call, so a changed field shows in the next answer.
 * Nothing here locks, so a change must not run beside a reader.
 */
#include "platform/runtime/settings.h"

#include <dlfcn.h>
#include <unistd.h>

#include <cerrno>

namespace platform {
namespace {

/// The entry of a settings map, or what an absent one stands for.
template <class Map>
typename Map::mapped_type entry(const Map& map, const typename Map::key_type& key) {
    const auto found = map.find(key);
    // Value-initialized when absent: false, an empty text or an empty `Value`. Returned as a copy,
    // so later changes to the map don't reach the caller.
    return found == map.end() ? typename Map::mapped_type{} : found->second;
}

}  // namespace

Settings& settings() {
    static auto& settings = *new Settings;  // read until the very end of the process
    return settings;
}

Value preference(const std::string& domain, const std::string& key) {
    return entry(settings().preferences, {domain, key});
}
bool featureFlag(const std::string& name) { return entry(settings().featureFlags, name); }
Value mainBundleInformation(const std::string& key) {
    return entry(settings().mainBundleInformation, key);
}
bool capability(const std::string& name) { return entry(settings().capabilities, name); }
std::string bootArgument(const std::string& name) { return entry(settings().bootArguments, name); }

std::uint64_t physicalMemorySize() {
    // The system is asked once; the override below is still looked up at each call.
    static const auto size =
        std::uint64_t(sysconf(_SC_PHYS_PAGES)) * std::uint64_t(sysconf(_SC_PAGESIZE));
    return settings().physicalMemorySize.value_or(size);
}

std::uint32_t activePlatform() { return settings().activePlatform; }
std::uint32_t programSDKVersion() { return settings().programSDKVersion; }
bool programSDKAtLeast(PlatformVersion) { return settings().programSDKAtLeast; }
bool minimumTargetAtLeast(PlatformVersion) { return settings().minimumTargetAtLeast; }
bool compilerDiagnostics() { return settings().compilerDiagnostics; }

std::string processName() { return program_invocation_short_name; }

std::string imageContaining(const void* address) {
    Dl_info image;
    if (!dladdr(address, &image) || !image.dli_fname) return {};
    const std::string path = image.dli_fname;
    // From "/usr/lib/libm.so", the last slash at 8 leaves "libm.so". Without a slash, `npos + 1`
    // wraps to 0 and the whole path stays.
    return path.substr(path.rfind('/') + 1);
}

}  // namespace platform
