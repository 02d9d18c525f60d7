/*
 * Brings up the runtime device in stages and registers the classes by which the host finds it. The
 * factory for ZarnFenworDevice makes the object, whose one-argument init runs the family init
 * (base class, implementation device, telemetry, signposts) and then the compiler setup on the
 * implementation device made there. If a stage fails, init returns false and the factory hands the
 * host null.
 */
#include "driver/device/fenwor_device.h"

#include <cstdio>

#include "driver/common/log.h"
#include "driver/device/compiler_setup.h"
#include "driver/device/device.h"
#include "driver/programs/program_variant.h"
#include "driver/resources/heap.h"
#include "platform/runtime/bundle.h"
#include "platform/runtime/log.h"
#include "platform/runtime/settings.h"

// Defined here because the unique_ptr member needs a complete Zarn::Device to destroy it.
ZarnFenworFamilyDevice::ZarnFenworFamilyDevice() = default;
ZarnFenworFamilyDevice::~ZarnFenworFamilyDevice() = default;

bool ZarnFenworFamilyDevice::initWithAcceleratorPort(std::uint32_t port, std::uint32_t) {
    const auto& options = Zarn::processOptions();
    if (!GantrelTellanDevice::initWithAcceleratorPort(port, options.kernel.raw())) return false;
    _impl = std::make_unique<Zarn::Device>(*this, options.device);
    if (!_impl->setupImmediate()) {
        // Dropped at once, so impl() is null again after this failure.
        _impl.reset();
        Zarn::logLine({"zarna_device_template", __LINE__,
                       "-[ZarnFenworFamilyDevice initWithAcceleratorPort:simultaneousInstances:]"},
                      "Device creation failed");
        return false;
    }
    _telemetry.setup(familyName(), deviceRef());
    _segmentByteThreshold = platform::physicalMemorySize();
    const auto tellAgain = [this](bool enabled) {
        if (!enabled) return;
        _impl->compiledVariants->replay(_impl->host.internalInstall);
        emitPipelineLabels();
        memoryInfo()->getAnnotationListAndEmitResourceInfo();
    };
    // Comes last, since the callback uses _impl.
    _signposts.emplace(Zarn::SignpostCallback{this, tellAgain});
    return true;
}

void ZarnFenworFamilyDevice::_incrementCommandQueueCount() {
    GantrelTellanDevice::_incrementCommandQueueCount();
    ++_telemetry.commandQueueCount;
}

void ZarnFenworFamilyDevice::_decrementCommandQueueCount() {
    GantrelTellanDevice::_decrementCommandQueueCount();
    --_telemetry.commandQueueCount;
}

std::string ZarnFenworFamilyDevice::name() const {
    const auto& name = Zarn::processOptions().compatibilityName;
    return name.empty() ? GantrelTellanDevice::name() : name;
}

std::string ZarnFenworFamilyDevice::vendorName() const {
    const auto& name = Zarn::processOptions().compatibilityName;
    // The first word: "Foo Bar" gives "Foo". Without a space, find returns npos and the whole name
    // stays.
    return name.empty() ? "Halvane" : name.substr(0, name.find(' '));
}

std::string ZarnFenworFamilyDevice::familyName() const { return "Fenwor"; }

// ---- The bundle's principal classes

namespace {

constexpr std::uint32_t simultaneousInstances = 3328;

// A static initializer registers both classes at load time; && skips the second if the first
// fails.
const bool registered =
    platform::registerClass("ZarnFenworDevice",
                            [](std::uint32_t port) -> Ref<platform::Object> {
                                auto device = platform::make<ZarnFenworDevice>();
                                if (!device->initWithAcceleratorPort(port)) return nullptr;
                                return device;
                            }) &&
    platform::registerClass("ZarnPrincipalDevice", [](std::uint32_t) -> Ref<platform::Object> {
        const std::string text =
            "Attempting to load Tellan bundle via ZarnPrincipalDevice is not supported!";
        std::fputs((text + '\n').c_str(), stderr);
        for (const auto level : {platform::LogLevel::error, platform::LogLevel::info}) {
            platform::systemLog(level, "Zarn: " + text);
        }
        return nullptr;
    });

}  // namespace

// The order matters: impl() is null until the family init has succeeded, and the compiler setup
// dereferences it.
bool ZarnFenworDevice::initWithAcceleratorPort(std::uint32_t port) {
    return registered &&
           ZarnFenworFamilyDevice::initWithAcceleratorPort(port, simultaneousInstances) &&
           Zarn::setupCompiler(*this, *impl()->compiler, impl()->heaps->code);
}

// Types 0 to 8 pass; 9 and above are refused.
bool ZarnFenworDevice::supportsPrimitiveType(std::uint64_t type) const { return type <= 8; }
