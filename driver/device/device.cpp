/*
 * Assembles the state that the parts of the driver share for one GPU, and finds out whether that
 * GPU can be used. The constructor takes a snapshot of the host's settings and the compiler's
 * environment variables, creates the components, and fills the table of encoder factories.
 * setupImmediate then talks to the kernel: it checks the connection, reads the core configuration,
 * derives the core counts from it and starts the notifications. The deferred state is merely
 * constructed here; its costly setup waits for a separate call.
 */
#include "driver/device/device.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "driver/blit/blit_encoder.h"
#include "driver/blit/sparse_encoders.h"
#include "driver/common/log.h"
#include "driver/compiler/driver_pipelines.h"
#include "driver/compiler/shader_factory.h"
#include "driver/compute/compute_encoder.h"
#include "driver/device/deferred_setup.h"
#include "driver/device/fenwor_device.h"
#include "driver/device/kernel_notifications.h"
#include "driver/device/memory_decay.h"
#include "driver/device/performance_state.h"
#include "driver/device/shader_sampling.h"
#include "driver/programs/device_usc_state_loader.h"
#include "driver/programs/program_variant.h"
#include "driver/raytracing/gpu_encoder.h"
#include "driver/raytracing/node_tables.h"
#include "driver/render/render_encoder.h"
#include "driver/render/tile_programs.h"
#include "driver/render/tile_size.h"
#include "driver/resources/depth_stencil_state.h"
#include "driver/resources/function_table.h"
#include "driver/resources/heap.h"
#include "driver/resources/mempool.h"
#include "driver/resources/pooled_allocator.h"
#include "driver/resources/resource_group.h"
#include "driver/resources/sampler_state.h"
#include "driver/submission/encoder_interface.h"
#include "driver/submission/indirect_needs.h"
#include "platform/drivix/drivix.h"
#include "platform/runtime/mutex.h"
#include "platform/runtime/settings.h"

namespace Zarn {
namespace {

/// Of the host's graphics runtime.
constexpr const char* preferenceDomain = "Tellan";

// The fallback's type also decides how the preference is read. Integers therefore name
// std::int64_t explicitly, as a plain 0 would deduce int.
template <class T>
T preferenceOr(const char* key, T fallback) {
    return platform::preference(preferenceDomain, key).as<T>(fallback);
}

/// Whether the host's settings ask for a CPU address of private textures too; unless they say so,
/// mobile applications get one only when they were built with it in mind.
bool mapsPrivateTextures(bool mobileApplication, std::uint32_t sdkVersion) {
    // The major version sits above the low 16 bits, so 14 << 16 is 917504, and any 14.x compares
    // as equal or greater.
    constexpr std::uint32_t firstMobileSDK = 14 << 16;
    // Out-of-range settings go to the nearest end: -3 counts as 0, no opinion, and 7 as 2, yes.
    // The 1 in between means no.
    const auto mode = std::clamp<std::int64_t>(
        preferenceOr<std::int64_t>("CPUMappingForPrivateTexturesMode", 0), 0, 2);
    if (mode != 0) return mode == 2;
    return !mobileApplication || sdkVersion >= firstMobileSDK;
}

/// Three switches, each enough by itself.
bool blitsWithKernels() {
    if (preferenceOr("EnableExperimentalUberBlitVariants", false) ||
        platform::featureFlag("enable_experimental_uber_blit_variants")) {
        return true;
    }
    // The third switch comes from the main bundle's information and is consulted when the
    // preference and the feature flag are both off.
    const auto settings =
        platform::mainBundleInformation("ZarnDriverSetting").as<platform::Dictionary>();
    return platform::get<bool>(settings, "EnableQSLBlit");
}

/// What nobody knows counts as none.
std::uint32_t traversalGeneration() {
    constexpr std::int64_t latest = 5;
    const auto generation = preferenceOr<std::int64_t>("riaBvhGenOverride", 0);
    // The range is tested while the number is still signed, since -1 would turn into 4294967295 in
    // the cast. A value of 6 becomes 0 and is not lowered to 5.
    return generation >= 0 && generation <= latest ? std::uint32_t(generation) : 0;
}

// The settings are read once for a device, so a preference changed later does not reach a device
// that already exists.
Device::HostFacts readHostFacts() {
    Device::HostFacts host{};
    host.mobileApplication = platform::activePlatform() == 2;
    host.internalInstall = platform::capability("InternalBuild");
    host.programSDKVersion = platform::programSDKVersion();
    // Uses the two fields filled in above, so it has to stay after them.
    host.mapPrivateTextures = mapsPrivateTextures(host.mobileApplication, host.programSDKVersion);
    host.suballocationDisabled = preferenceOr("DisableDriverSuballocation", false);
    host.validateCompressedWrites = preferenceOr("PaneshCompressedWriteValidation", false);
    host.traceQueueLifetimes = preferenceOr("CommandQueueLifetimeTracing", false);
    host.skipResidencySetFlushes = platform::featureFlag("disable_uic_flushing_for_residency_sets");
    host.exactTilePrograms = preferenceOr("DisableDriverUberVariants", false);
    host.blitsWithKernels = blitsWithKernels();
    host.riaBvhGenOverride = traversalGeneration();
    return host;
}

/// The variable's value, unless it is empty or `limit` characters and more.
const char* shortEnvironment(const char* name, std::size_t limit) {
    const char* value = std::getenv(name);
    // The length must be below the limit: with 15, up to 14 characters pass. A new, longer word in
    // the tables below may need a higher limit; "overlap_translator" has 18 characters and fits
    // under 20.
    return value && *value && std::strlen(value) < limit ? value : nullptr;
}

Device::CompilerOverrides readCompilerOverrides() {
    // A setting can be given by its word or by its number, and both lead to the same pair of
    // results.
    struct Choice {
        const char *word, *number;
        std::uint32_t first, second;
    };
    const auto find = [](const char* value, std::initializer_list<Choice> choices) {
        for (const auto& choice : choices) {
            if (value && (!std::strcmp(value, choice.word) || !std::strcmp(value, choice.number))) {
                return choice;
            }
        }
        // A missing or unknown value gives zeros, the same as no override.
        return Choice{};
    };
    const auto stateless = find(shortEnvironment("CORVIC_STATELESS_PSO_PROTOTYPE", 15),
                                {{"call", "1", 1, 0}, {"partialcall", "2", 2, 0}});
    const char* target = shortEnvironment("CORVIC_RTV", 20);
    // The second name is consulted when the first is unset, empty or too long. A short but unknown
    // word in the first still hides the second, and the result is then zeros.
    if (!target) target = shortEnvironment("CORVIC_LBRT", 20);
    // For example, "backend" and "3" both give the pair 1 and 3, while "overlap" gives 0 and 6.
    // The comparison is exact, including upper and lower case.
    const auto renderTarget = find(target, {{"translator", "1", 1, 2},
                                            {"conservative", "2", 1, 1},
                                            {"backend", "3", 1, 3},
                                            {"collapsed", "4", 1, 4},
                                            {"onePRIDPerRog", "5", 0, 5},
                                            {"overlap", "6", 0, 6},
                                            {"overlap_translator", "7", 0, 7}});
    return {stateless.first, renderTarget.first, renderTarget.second};
}

/// A reply that is no driver of ours is worth a word before anything else fails.
bool checkDeviceConnectionSanity(std::uint32_t connection) {
    // The line number is a parameter so that the log names the place of the report and not this
    // lambda.
    constexpr auto place = [](int line) {
        return LogPlace{"zarns_driver_connection", line, "checkDeviceConnectionSanity"};
    };
    constexpr const char* consequence =
        "This probably indicates a build, setup, or consistency issue";
    if (connection == 0) {
        logLine(place(__LINE__), "Not connected to kernel mode device.");
        return false;
    }
    KernelDriverInformation information;
    // The call takes the room available through `size` and writes back how much was filled in, so
    // it must be set before the call.
    auto size = sizeof information;
    const auto selector = std::uint32_t(KernelCallDriverInformation);
    const auto code = DrivixCallStructMethod(connection, selector, nullptr, 0, &information, &size);
    if (code != 0) {
        logLine({"zarns_driver_connection", __LINE__, "callO"},
                "DrivixCallStructMethod method:%u for:%s failed (0x%x - %s)", selector,
                "getDriverInfo", unsigned(code), DrivixErrorText(code).c_str());
        logLine(place(__LINE__), "Could not query driver information from the KMD - %s",
                consequence);
        return false;
    }
    // Forces an end onto the text from the kernel; without it, the search below could run past the
    // array.
    information.features[sizeof information.features - 1] = 0;
    if (!*information.features) {
        logLine(place(__LINE__), "The KMD features string is empty - %s", consequence);
        return false;
    }
    // A kernel driver of another build kind earns a note on stderr, and the check still succeeds.
    if (!std::strstr(information.features, "release")) {
        std::fputs(
            "Zarn: NOTE: UMD was built in RELEASE mode, but KMD was not; "
            "is this what you intended?\n",
            stderr);
    }
    return true;
}

/// A check that succeeded counts for the whole process.
bool connectionIsSane(std::uint32_t connection) {
    static platform::Mutex lock;
    static bool checked = false;
    std::lock_guard guard(lock);
    // A failure is not remembered, so the next device checks again. The lock is held during the
    // kernel call, which keeps two devices made at once from both checking.
    return checked || (checked = checkDeviceConnectionSanity(connection));
}

// Counts the set bits from `first` up to, but not including, `first + count`, and stops at 128,
// the end of the two mask words. Bit 70, for instance, is bit 6 of word 1.
std::uint32_t countBits(const CoreMask& mask, std::uint32_t first, std::uint32_t count) {
    std::uint32_t bits = 0;
    for (auto bit = first; bit < std::min(first + count, 128u); ++bit) {
        bits += mask[bit / 64] >> bit % 64 & 1;
    }
    return bits;
}

}  // namespace

// The second mask counts when the first has no bit set; the two are not combined.
CoreMask coreMask(const ZarnGPUCoreConfig& configuration) {
    const CoreMask first = configuration.coreMask, second = configuration.secondCoreMask;
    return first == CoreMask{} ? second : first;
}

// Several components receive `*this` while the device is still under construction, so their
// constructors may keep the reference but must not use members that are initialized later. That
// order follows the declarations in the class, not this list. The runtime device must already be
// able to give its device reference and trace identifier.
Device::Device(ZarnFenworFamilyDevice& runtimeDevice, DeviceOptions options)
    : runtimeDevice(runtimeDevice),
      deviceRef(runtimeDevice.deviceRef()),
      options(options),
      globalTraceObjectID(runtimeDevice.globalTraceObjectID()),
      host(readHostFacts()),
      compilerOverrides(readCompilerOverrides()),
      heaps(std::make_unique<HeapSet>(runtimeDevice)),
      pools(std::make_unique<IndexPools>(runtimeDevice)),
      blocks(std::make_unique<RecycledBlocks>()),
      resourceGroups(std::make_unique<ResourceGroupIdentifiers>()),
      samplers(std::make_unique<DeviceSamplers>(*this)),
      depthStencilStates(std::make_unique<DepthStencilStates>()),
      functionTableReservations(std::make_unique<FunctionTableReservations>()),
      performance(std::make_unique<PerformanceState>()),
      shaderSampling(std::make_unique<ShaderSampling>()),
      smallestTile(std::make_unique<SmallestTile>()),
      indirectNeeds(std::make_unique<IndirectNeeds>()),
      compiledVariants(std::make_unique<CompiledVariants>()),
      deferred(std::make_unique<DeferredState>(runtimeDevice)),
      compiler(std::make_unique<Compiler>()),
      driverPipelines(std::make_unique<DriverPipelines>(*this)),
      uscStateLoader(std::make_unique<DeviceUSCStateLoader>(*this)),
      tilePrograms(std::make_unique<TilePrograms>(*this)),
      nodeTables(std::make_unique<NodeTables>(runtimeDevice)),
      shaderFactory(std::make_unique<UserCommonShaderFactory>(runtimeDevice)),
      decay(std::make_unique<MemoryDecay>(*this)),
      encoders(std::make_unique<EncoderFactories>()),
      notifications(std::make_unique<KernelNotifications>()),
      macroblockQueue(platform::WorkQueue::concurrent("compressed textures")),
      partialMacroblockQueue(platform::WorkQueue::serial("parts of macroblocks")) {
    addBlitEncoder(*encoders);
    addSparseEncoders(*encoders);
    addComputeEncoders(*encoders);
    addRenderEncoders(*encoders);
    addAccelerationStructureEncoder(*encoders);
}

// Defaulted here rather than in the class because a std::unique_ptr needs the complete type to
// delete its object, and the includes above provide those types.
Device::~Device() = default;

// The results are kept in variables so that a failed check does not skip the later steps. For the
// same reason the notifications come first in the final expression: behind the `&&` they would not
// start when a check had failed. The configuration is read before they start.
bool Device::setupImmediate() {
    const auto connection = GantrelDeviceGetConnect(deviceRef.get());
    const bool sane = connectionIsSane(connection);
    const bool configured = readCoreConfiguration(connection);
    return notifications->start(*this, connection) && configured && sane;
}

// Fills in the configuration and what follows from it. When the kernel call fails, it returns
// before the core counts are computed, and setupImmediate reports the failure.
bool Device::readCoreConfiguration(std::uint32_t connection) {
    const auto selector = std::uint32_t(KernelCallCoreConfiguration);
    auto size = sizeof coreConfiguration;
    const auto code =
        DrivixCallStructMethod(connection, selector, nullptr, 0, &coreConfiguration, &size);
    if (code != 0) {
        logLine({"zarna_device_template", __LINE__, "setupImmediate"},
                "Drivix CallStructMethod with selector %u failed. %u: %s", selector, unsigned(code),
                DrivixErrorText(code).c_str());
        return false;
    }
    // Everything that is sized by clusters divides by their number.
    if (coreConfiguration.clusterCount == 0) coreConfiguration.clusterCount = 1;

    const auto mask = coreMask(coreConfiguration);
    // Counts the cores that are present, which can be fewer than clusters times width when the
    // mask has gaps.
    coreCount = countBits(mask, 0, 128);
    const std::uint32_t width = std::min(coreConfiguration.coresPerClusterWidth, 128u);
    // Keeps whole clusters within the 128 bits of the mask: a width of 10 allows at most 128 / 10
    // = 12. A width of 0 would divide by zero, so it gives no clusters and the loop is skipped.
    const std::uint32_t clusters =
        width ? std::min(coreConfiguration.clusterCount, 128 / width) : 0;
    for (std::uint32_t cluster = 0; cluster < clusters; ++cluster) {
        // A cluster owns `width` consecutive bits; with width 10, cluster 2 covers bits 20 to 29.
        // Clusters can differ in how many of their cores are present, so the fullest one counts:
        // 10 and 8 give 10.
        maximumCoresPerCluster =
            std::max(maximumCoresPerCluster, countBits(mask, cluster * width, width));
    }
    return true;
}

}  // namespace Zarn
