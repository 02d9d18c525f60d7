#include "driver/device/application_list.h"

#include <algorithm>
#include <cctype>
#include <string>

#include "platform/runtime/bundle.h"
#include "platform/runtime/settings.h"

namespace Zarn {
namespace {

template <class... Flags>
constexpr std::uint64_t bits = (Flags::mask | ... | 0ull);

using Options = DeviceOptions;
constexpr auto fault = bits<Options::NoOutOfBoundsFault>;
constexpr bool renamed = true, firstVendor = true, anyVersion = false;
constexpr std::string_view all = "9999999999999";

// clang-format off
constexpr AppBundleInfo anyAge[] = {
    {"com.example.atlas.viewer",         "0", all, true, bits<Options::Listed25>},

    {"com.example.cut.studio",           "0", all, true, bits<Options::RelaxedStoreTimeout>},
    {"com.example.cut.render",           "0", all, true, bits<Options::RelaxedStoreTimeout>},
    {"com.example.cut.studio",           "0", all, true, bits<Options::RelaxedStoreTimeout>},
    {"com.example.denoise.",             "0", all, true, bits<Options::RelaxedStoreTimeout>},
    {"com.example.fluids.solver",        "0", all, true, bits<Options::RelaxedStoreTimeout>},
    {"com.example.grade.colour",         "0", all, true, bits<Options::RelaxedStoreTimeout>},
    {"com.example.lightmap.bake",       "0", all, true, bits<Options::RelaxedStoreTimeout>},
    {"com.example.mesh.sculpt",          "0", all, true, bits<Options::RelaxedStoreTimeout>},
    {"com.example.path.tracer",          "0", all, true, bits<Options::RelaxedStoreTimeout>},
    {"com.example.photo.stack",          "0", all, true, bits<Options::RelaxedStoreTimeout>},
    {"com.example.planet.terrain",       "0", all, true, bits<Options::RelaxedStoreTimeout>},
    {"com.example.protein.fold",         "0", all, true, bits<Options::RelaxedStoreTimeout>},
    {"com.example.train.networks",       "0", all, true, bits<Options::RelaxedStoreTimeout>},
    {"com.example.volume.scan",          "0", all, true, bits<Options::RelaxedStoreTimeout>},
    {"bake-lightmaps",                   "0", all, true, bits<Options::RelaxedStoreTimeout>},
    {"fold-worker",                      "0", all, true, bits<Options::RelaxedStoreTimeout>},
    {"render-node",                      "0", all, true, bits<Options::RelaxedStoreTimeout>},
};

constexpr AppBundleInfo legacy[] = {
    {"com.example.game.01",    "0",     all, true,       fault},
    {"com.example.game.02",    "0",     all, true,       fault},
    {"com.example.game.03",    "1.2.3", all, true,       fault},
    {"com.example.game.04",    "0",     all, true,       fault},
    {"com.example.game.05",    "0",     all, true,       fault},
    {"com.example.game.06",    "0",     all, true,       fault},
    {"com.example.game.07",    "0",     all, anyVersion, fault},
    {"com.example.game.08",    "0",     all, true,       fault},
    {"com.example.game.09",    "0",     all, true,       fault},
    {"com.example.game.10",    "0",     all, true,       fault},
    {"com.example.game.11.",   "0",     all, anyVersion, fault},

    {"com.example.game.12",    "0",     all, true,       0, renamed},
    {"com.example.game.13",    "0",     all, true,       0, renamed},
    {"com.example.game.14",    "0",     all, true,       0, renamed},
    {"com.example.game.15",    "0",     all, true,       0, renamed},
    {"com.example.game.16",    "0",     all, true,       0, renamed},
    {"com.example.game.17",    "0",     all, true,       0, renamed},
    {"com.example.game.18",    "0",     all, anyVersion, 0, renamed},
    {"com.example.game.19",    "0",     all, true,       0, renamed},
    {"com.example.game.20",    "0",     all, true,       0, renamed},
    {"com.example.game.21",    "0",     all, true,       0, renamed},
    {"com.example.game.22",    "0",     all, true,       0, renamed},
    {"com.example.game.23",    "0",     all, true,       0, renamed},
    {"com.example.game.24",    "0",     all, true,       0, renamed},
    {"com.example.game.25",    "0",     all, true,       0, renamed},
    {"com.example.game.26",    "0",     all, anyVersion, 0, renamed},
    {"com.example.game.27.",   "0",     all, anyVersion, 0, renamed},
    {"com.example.game.28",    "0",     all, true,       0, renamed},
    {"com.example.game.29",    "0",     all, true,       0, renamed},
    {"com.example.game.30",    "0",     all, true,       0, renamed},

    {"com.example.game.31",    "0",     all, true,       fault, renamed},
    {"com.example.game.32",    "0",     all, true,       fault, renamed},
    {"com.example.game.33",    "0",     all, true,       bits<Options::ShaderBufferBounds>,
     renamed, firstVendor},
    {"com.example.game.34",    "0",     all, true,
     bits<Options::NoOutOfBoundsFault, Options::FoldMultiplyAdd, Options::SerialDispatches>},
    {"com.example.game.35",    "0",     all, true,       bits<Options::TrackedHeaps>},
    {"com.example.game.36",    "0",     all, true,       bits<Options::Compute21>, renamed},
    {"com.example.game.37",    "0",     all, anyVersion, bits<Options::SimdBarrier>},
    {"com.example.game.37",    "0",     all, anyVersion, bits<Options::SimdBarrier>},
    {"com.example.game.38",    "0",     all, true,       bits<Options::StoreAction>},
    {"com.example.game.39",    "0",     all, true,       bits<Options::StoreAction>},
    {"com.example.game.40",    "0",     all, anyVersion, bits<Options::StoreAction>},
    {"com.example.game.41",    "0",     all, true,       bits<Options::Vertex22>},
    {"com.example.game.42",    "0",     all, true,       bits<Options::Vertex22>},
    {"com.example.game.43",    "0",     all, true,       bits<Options::Fragment23>},
};
// clang-format on

std::string lowered(std::string_view text) {
    std::string result(text);
    std::transform(result.begin(), result.end(), result.begin(),
                   [](unsigned char c) { return char(std::tolower(c)); });
    return result;
}

std::string_view takeDigits(std::string_view& text) {
    const auto end = std::min(text.find_first_not_of("0123456789"), text.size());
    auto digits = text.substr(0, end);
    text.remove_prefix(end);
    digits.remove_prefix(std::min(digits.find_first_not_of('0'), digits.size()));
    return digits;
}

/// Runs of digits compare as numbers, everything else as text.
int comparePart(std::string_view a, std::string_view b) {
    while (!a.empty() && !b.empty()) {
        if (std::isdigit(a[0]) && std::isdigit(b[0])) {
            const auto x = takeDigits(a), y = takeDigits(b);
            if (x.size() != y.size()) return x.size() < y.size() ? -1 : 1;
            if (const int order = x.compare(y)) return order < 0 ? -1 : 1;
        } else {
            if (a[0] != b[0]) return a[0] < b[0] ? -1 : 1;
            a.remove_prefix(1);
            b.remove_prefix(1);
        }
    }
    return int(!a.empty()) - int(!b.empty());
}

std::string_view takePart(std::string_view& version) {
    const auto dot = std::min(version.find('.'), version.size());
    const auto part = version.substr(0, dot);
    version.remove_prefix(std::min(dot + 1, version.size()));
    return part.empty() ? "0" : part;
}

}  // namespace

const std::span<const AppBundleInfo> applicationsOfAnyAge = anyAge;
const std::span<const AppBundleInfo> legacyApplications = legacy;

int compareVersions(std::string_view a, std::string_view b) {
    while (!a.empty() || !b.empty()) {
        if (const int order = comparePart(takePart(a), takePart(b))) return order;
    }
    return 0;
}

void applyWorkaroundForAppList(std::span<const AppBundleInfo> list, Workarounds& workarounds) {
    const auto& bundle = platform::mainBundle();
    const auto name =
        lowered(bundle.identifier.empty() ? platform::processName() : bundle.identifier);
    if (name.empty()) return;
    const auto version = platform::get<std::string>(bundle.information, "ShortVersion", "0");
    for (const auto& row : list) {
        if (!name.starts_with(lowered(row.identifier))) continue;
        if (row.versionCheck && (compareVersions(row.minimum, version) > 0 ||
                                 compareVersions(row.maximum, version) < 0)) {
            continue;
        }
        workarounds.options = DeviceOptions::fromRaw(workarounds.options.raw() | row.options);
        workarounds.compatibilityName |= row.compatibilityName;
        workarounds.firstVendor |= row.firstVendor;
    }
}

}  // namespace Zarn
