/*
 * Works out once per process how the driver should deviate from its defaults. gatherDeviceOptions
 * layers the sources, later ones winning: defaults for legacy programs, the setting for fault
 * reports, the application lists, the environment switches and finally the host's override. The
 * bounds, the compatibility name and the kernel's options are derived along the way, so the order
 * of the steps matters. processOptions caches the result, and the two findEnvVarNum functions do
 * the parsing and report values they can't use.
 */
#include "driver/device/options.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "driver/common/log.h"
#include "driver/device/application_list.h"
#include "platform/runtime/settings.h"
#include "platform/tellan/tlq_architecture.h"

namespace Zarn {
namespace {

/// Set and not empty.
const char* environment(const char* name) {
    const char* value = std::getenv(name);
    return value && *value ? value : nullptr;
}

void reportUnsupported(const char* name, const char* value) {
    logLine({"zarns_util", 331, "findEnvVarNum"}, "Unsupported value for EV %s (%s)", name, value);
}

/// Built for a host that is too old to be trusted with today's rules.
bool isLegacyProgram() {
    constexpr platform::PlatformVersion oldest{0xFFFFFFFF, 0x07E40601};
    return !platform::minimumTargetAtLeast(oldest) && platform::activePlatform() != 2;
}

constexpr std::uint64_t legacyOptions =
    DeviceOptions::InvariantPositions::mask | DeviceOptions::Discard::mask |
    DeviceOptions::DepthSnapshot::mask | DeviceOptions::NoConservativeDepth::mask |
    DeviceOptions::LoadAction::mask;

struct Switch {
    const char* variable;
    std::uint64_t option;
};
constexpr Switch switches[] = {
    {"TLQ_COMPAT_NO_OOB_FAULT", DeviceOptions::NoOutOfBoundsFault::mask},
    {"TLQ_COMPAT_DISCARD", DeviceOptions::Discard::mask},
    {"TLQ_COMPAT_INVARIANT", DeviceOptions::InvariantPositions::mask},
    {"TLQ_COMPAT_LOAD_ACTION", DeviceOptions::LoadAction::mask},
    {"TLQ_COMPAT_STORE_ACTION", DeviceOptions::StoreAction::mask},
    {"TLQ_COMPAT_DEPTH_SNAPSHOT", DeviceOptions::DepthSnapshot::mask},
    {"TLQ_COMPAT_SIMD_BARRIER", DeviceOptions::SimdBarrier::mask},
    {"TLQ_COMPAT_CONCURRENT_DISPATCH", DeviceOptions::SerialDispatches::mask},
    {"TLQ_COMPAT_TRACKED_HEAP", DeviceOptions::TrackedHeaps::mask},
    {"ZARN_FLAT_VARYING_ANALYSIS", DeviceOptions::FlatVaryingAnalysis::mask},
    {"ZARN_FORCE_CONSISTENT_TILE_SIZE", DeviceOptions::ConsistentTileSize::mask},
    {"ZARN_DISABLE_CONSERVATIVE_DEPTH", DeviceOptions::NoConservativeDepth::mask},
    {"ZARN_COMPUTE_SPLIT_DISPATCH", DeviceOptions::SplitDispatches::mask},
    {"ZARN_ENABLE_FMA_FOLD", DeviceOptions::FoldMultiplyAdd::mask},
    {"ZARN_ENABLE_ZLS_STALL", DeviceOptions::DepthStall::mask},
    {"ZARN_RELAX_CDM_CTXSTORE_TIMEOUT", DeviceOptions::RelaxedStoreTimeout::mask},
};

/// The environment has the last word about each switch that it names.
std::uint64_t withEnvironment(std::uint64_t options) {
    for (const auto& [variable, option] : switches) {
        // The present state is also the fallback, so an unset or unsupported variable leaves the
        // option as it was. TLQ_COMPAT_DISCARD=0, for example, takes Discard away from a legacy
        // program that had it by default.
        bool on = options & option;
        findEnvVarNum(variable, on, on);
        options = on ? options | option : options & ~option;
    }
    return options;
}

/// The name that the device goes by, or none. Asking for one by hand works once: programs that
/// this one starts are not renamed too.
std::string compatibilityName(const Workarounds& workarounds) {
    constexpr const char* variable = "TLQ_COMPAT_DEVICE_NAME";
    constexpr std::size_t longest = 255;
    const char* builtIn =
        workarounds.firstVendor ? "Orvane Compatibility Mode" : "Tessary Compatibility Mode";
    const char* asked = std::getenv(variable);
    if (!asked) return workarounds.compatibilityName ? builtIn : "";
    // Copied before setenv, which may invalidate the text that getenv returned.
    std::string name = asked;
    setenv(variable, "", 1);
    // An empty name or one of more than 255 bytes counts as not asked for, and the built-in name
    // applies if a workaround wants it.
    if (!name.empty() && name.size() <= longest) return name;
    return workarounds.compatibilityName ? builtIn : "";
}

// UncheckedBounds and CheckedBounds can't both be set here, because fromSettings clears Unchecked3
// whenever Checked is set.
KernelOptions kernelOptions(DeviceOptions options, ShaderBufferBounds bounds) {
    return KernelOptions{}
        .set<KernelOptions::UncheckedBounds>(bounds.get<ShaderBufferBounds::Unchecked3>())
        .set<KernelOptions::CheckedBounds>(bounds.get<ShaderBufferBounds::Checked>())
        .set<KernelOptions::CheckedBounds5>(bounds.get<ShaderBufferBounds::Checked5>())
        .set<KernelOptions::DeviceBit0>(options.get<DeviceOptions::Bit0>())
        .set<KernelOptions::NoOutOfBoundsFault>(options.get<DeviceOptions::NoOutOfBoundsFault>())
        .set<KernelOptions::RelaxedStoreTimeout>(options.get<DeviceOptions::RelaxedStoreTimeout>());
}

}  // namespace

// Bit 0 decides which group survives. A word of 0x09 becomes 0x01, since Checked drops bit 3; 0x2A
// has no bit 0, loses bits 1 and 5 and becomes 0x08; 0x10 becomes 0, since Unchecked4 needs
// Unchecked3. Bits from 6 on pass through.
ShaderBufferBounds ShaderBufferBounds::fromSettings(std::uint32_t word) {
    auto bounds = fromRaw(word);
    if (bounds.get<Checked>()) {
        bounds.set<Unchecked3>(0).set<Unchecked4>(0);
    } else {
        bounds.set<Checked1>(0).set<Checked2>(0).set<Checked5>(0);
        if (!bounds.get<Unchecked3>()) bounds.set<Unchecked4>(0);
    }
    return bounds;
}

ProcessOptions gatherDeviceOptions() {
    const bool legacy = isLegacyProgram();
    Workarounds workarounds;
    if (legacy) workarounds.options = DeviceOptions::fromRaw(legacyOptions);
    bool reportFaults = false;
    findEnvVarNum("TLQ_SHADER_PAGE_FAULT_REPORTING", reportFaults, false);
    // Unless reports are asked for with "1", the option is on. The application lists and
    // TLQ_COMPAT_NO_OOB_FAULT come later and can still change it.
    workarounds.options.set<DeviceOptions::NoOutOfBoundsFault>(!reportFaults);
    applyWorkaroundForAppList(applicationsOfAnyAge, workarounds);
    if (legacy) applyWorkaroundForAppList(legacyApplications, workarounds);

    ProcessOptions result;
    result.device = DeviceOptions::fromRaw(withEnvironment(workarounds.options.raw()));
    result.bounds =
        ShaderBufferBounds::fromSettings(result.device.get<DeviceOptions::ShaderBufferBounds>());
    result.compatibilityName = compatibilityName(workarounds);
    // The override replaces the whole word instead of being merged into it, so the environment
    // switches no longer count for the device options. The bounds and the name are settled before
    // it and stay as they are.
    std::uint64_t override;
    if (TLQGetOverridenDeviceCreationFlags(&override)) {
        result.device = DeviceOptions::fromRaw(override);
    }
    // Built last, so that the flags taken from the device options follow the override.
    result.kernel = kernelOptions(result.device, result.bounds);
    return result;
}

const ProcessOptions& processOptions() {
    // Initialized once even when several threads come first together. The object is never deleted,
    // so the reference stays valid while the process shuts down.
    static const auto& options = *new ProcessOptions(gatherDeviceOptions());
    return options;
}

bool findEnvVarNum(const char* name, std::uint64_t& value) {
    value = 0;
    const char* text = environment(name);
    if (!text) return false;
    unsigned long long number;
    // Hexadecimal has to be tried first: "%llu" would accept "0x10" too, stop at the x and give 0
    // instead of 16.
    if (std::sscanf(text, "0x%llx", &number) == 1 || std::sscanf(text, "%llu", &number) == 1) {
        value = number;
        return true;
    }
    reportUnsupported(name, text);
    return false;
}

void findEnvVarNum(const char* name, bool& value, bool fallback) {
    value = fallback;
    const char* text = environment(name);
    if (!text) return;
    // The whole text must match, so "01" or "true" is reported and leaves the fallback in place.
    if (std::strcmp(text, "0") == 0 || std::strcmp(text, "1") == 0) {
        value = *text == '1';
    } else {
        reportUnsupported(name, text);
    }
}

}  // namespace Zarn
