#include "driver/device/compiler_setup.h"

#include <array>
#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "driver/common/log.h"
#include "driver/compiler/compile_program.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/device/target.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/settings.h"
#include "platform/runtime/sha256.h"

namespace Zarn {
namespace {

/// Threads that fit beside each other, by a program's need of registers; for the compiler.
constexpr std::array<std::uint32_t, 32> threadTable = {
    1024, 1024, 1024, 1024, 1024, 1024, 1024, 1024, 1024, 1024, 1024, 1024, 1024, 1024, 896, 832,
    832,  768,  704,  640,  640,  576,  576,  576,  512,  512,  512,  448,  448,  448,  384, 384};

/// The environment of the compiler service is not that of this process, so an internal build of it
/// is sent these.
constexpr const char* statusVariables[] = {
    "CORVIC_ENABLE_STATUS_FILE",
    "CORVIC_STATUS_LOG_PREFIX",
    "CORVIC_ENABLE_PER_OBJECT_STATUS_FILE",
    "CORVIC_TEMP_REGS_IN_BYTES",
    "CORVIC_SHARED_REGS_BYTES",
    "CORVIC_SHARED_REGS_BYTES_COMPUTE",
    "CORVIC_ENABLE_F16_FASTMATH_BUILTINS",
    "CORVIC_FORCE_BINDLESS",
    "CORVIC_FORCE_BINDLESS_HEAP",
    "CORVIC_MAX_TEXTURE_REGISTERS",
    "CORVIC_ENABLE_TG_BOUNDS_CHECKING",
    "CORVIC_POS_INVARIANCE",
    "CORVIC_BIAS_F2I_VARYING",
    "CORVIC_ENABLE_UNSAFE_MATH",
    "CORVIC_SIMD_ASYNC_COPY_EMULATE_ZARN3",
    "CORVIC_DEFAULT_ROUNDING_MODE",
    "CORVIC_DISABLE_STUB_MOVMSK",
    "CORVIC_DISABLE_BACKEND_TEXTURE_PROMOTION",
    "CORVIC_YIR_NT_DISABLE_MULTITHREAD",
    "ZARN_EXTRA_LLVM_ATTRIB",
    "ZARN_BRAMT_DISABLE_PRID",
    "ZARN_BRAMT_DISABLE_MUST_SHADE",
    "ZARN_IMAGE_WRITE_PERSISTANCE",
    "ZARN_BRAMT_IMAGE_WRITE_CACHE_CTL",
    "ZARN_BRAMT_DISABLE_TILE_FRAGMENT_SYNC",
    "ZARN_FORCE_INLINING",
    "ZARN_FORCE_OPTSIZE",
    "CORVIC_ENABLE_PRECISE_MATH",
    "CORVIC_CLAMP_TO_F16_LIMITS",
    "CORVIC_F32_TO_F16_RTZ",
    "CORVIC_FLOAT_TO_FLOAT_RTZ_HW",
    "CORVIC_ENABLE_YIELD_INSERTION",
    "CORVIC_LINEAR_BACKOFF_YIELD_SKIP_COUNT",
    "CORVIC_TAME_YIELD_SKIP_COUNT",
    "CORVIC_LINEAR_BACKOFF_YIELD_INITIAL",
    "CORVIC_TAME_YIELD_INITIAL",
    "CORVIC_LINEAR_BACKOFF_YIELD_MAX",
    "CORVIC_TAME_YIELD_MAX",
    "CORVIC_LINEAR_BACKOFF_YIELD_INCREMENT",
    "CORVIC_TAME_YIELD_INCREMENT",
    "CORVIC_HFP8_ENABLE_SATURATE",
    "ZARN_ENABLE_INTERSECTION_CALL",
    "ZARN2_USE_TEXTURE_HEAP_OFFSET_LEGACY_MODE",
    "ZARN_LM_SPILL_ID_MIN",
    "ZARN_LM_SPILL_ID_MAX",
    "ZARN_LM_SPILL_SIZE",
    "ZARN_LM_SPILL_SGPR",
    "CORVIC_DISABLE_GIN793_SWWA",
    "ZARN_DISABLE_STACK_OOB_CHECK",
    "TLQ_COMPAT_NO_OOB_FAULT",
    "CORVIC_FORCE_PIC",
    "CORVIC_ENABLE_FBWRITE_CC",
    "CORVIC_ENABLE_FIXED_COVERAGE",
    "ZARN_DISABLE_PBE_COMPRESSION",
    "CORVIC_MS_TESSELLATION_DISABLE_VERTEX_REUSE",
    "CORVIC_MS_TESSELLATION_FORCE_VERTEX_REUSE_WITH_SIDE_EFFECTS"};

using CompilerHash = std::array<std::uint8_t, 32>;

/// Names the build of the compiler. Without its file no two runs share what they compiled.
CompilerHash readCompilerHash(const std::string& folder) {
    CompilerHash hash{};
    const auto path = folder + "/zarna_compiler_hash";
    if (std::FILE* file = std::fopen(path.c_str(), "r")) {
        for (auto& byte : hash) {
            unsigned number = 0;
            if (std::fscanf(file, "%x", &number) != 1) break;
            byte = std::uint8_t(number);
        }
        std::fclose(file);
        return hash;
    }
    logLine({"zarna_compiler", 120, "initialize_block_invoke"}, "Could not open: %s", path.c_str());
    const auto ticks = platform::hostTicks();
    std::memcpy(hash.data(), &ticks, sizeof ticks);
    return hash;
}

std::string statusText() {
    std::string text;
    const auto add = [&](const std::string& name, const std::string& value) {
        text += name + '\n' + value + '\n';
    };
    for (const char* variable : statusVariables) {
        const char* value = std::getenv(variable);
        if (!value) continue;
        if (!std::strcmp(variable, "CORVIC_ENABLE_STATUS_FILE")) {
            auto process = platform::processName().substr(0, 128);
            for (auto& character : process) {
                if (!std::isalnum(static_cast<unsigned char>(character))) character = '_';
            }
            add("CORVIC_CLIENT_PROCESS_NAME", "corvic_status_" + process);
        }
        add(variable, value);
    }
    return text;
}

/// What the service is told about the GPU and this process.
std::vector<std::uint8_t> targetData(const std::string& resourcePath) {
    const std::uint32_t header[] = {targetIdentifier, sizeof threadTable,
                                    std::uint32_t(resourcePath.size())};
    std::vector<std::uint8_t> data;
    const auto append = [&](const void* bytes, std::size_t size) {
        const auto* first = static_cast<const std::uint8_t*>(bytes);
        data.insert(data.end(), first, first + size);
    };
    append(header, sizeof header);
    append(threadTable.data(), sizeof threadTable);
    append(resourcePath.data(), resourcePath.size());
    if (platform::compilerDiagnostics()) {
        const auto status = statusText();
        append(status.data(), status.size());
    }
    return data;
}

Ref<_TLQPipelineCache> openPipelineCache(const platform::Bundle& bundle) {
    const auto path = bundle.resource("ds", deviceTarget.targetName);
    if (path.empty()) {
        logLine({"zarna_device_template", 1537, "setupCompiler"},
                "FATAL: driver shader binary file not found in %s for extension %s!!!\n",
                bundle.path.c_str(), deviceTarget.targetName);
        return nullptr;
    }
    auto cache = platform::make<_TLQPipelineCache>();
    if (cache->initWithFilePath(path, true, &deviceTarget)) return cache;
    logLine({"zarna_device_template", 1547, "setupCompiler"},
            "unable to load precompiled driver shaders");
    return nullptr;
}

Ref<TLQCompiler> startService(ZarnFenworFamilyDevice& device, const platform::Bundle& bundle) {
    constexpr std::uint32_t compilerFlags = 0x21C;
    const auto& path = platform::settings().compilerPath;
    const auto compilerFolder = path.empty() ? bundle.resourcePath : path;
    static const CompilerHash hash = readCompilerHash(compilerFolder);
    if (bundle.resource("tellan_rt", "tellanlib").empty()) {
        logLine({"zarna_compiler", 165, "initialize"},
                "FATAL: tellan runtime couldn't be found!!!\n");
        return nullptr;
    }
    const auto data = targetData(bundle.resourcePath);
    platform::Sha256 digest;
    digest.update(hash.data(), hash.size());
    digest.update(data.data(), data.size());

    auto service = platform::make<TLQCompiler>();
    if (service->initWithTargetData(platform::Data::copy(data.data(), data.size()), digest.finish(),
                                    compilerFolder + "/compiler", &device, compilerFlags,
                                    CorvicTargetArchToFeatureProfile(targetIdentifier))) {
        return service;
    }
    logLine({"zarna_compiler", 219, "initialize"}, "Compiler initialization failed");
    return nullptr;
}

}  // namespace

Ref<platform::Bundle> getBundle() {
    for (const auto& bundle : platform::loadedBundles()) {
        if (bundle->identifier.find("ZarnTellan") != std::string::npos) return bundle;
    }
    return nullptr;
}

bool setupCompiler(ZarnFenworFamilyDevice& device, Compiler& compiler, Heap& codeHeap) {
    const auto bundle = getBundle();
    if (!bundle) return false;
    compiler.pipelineCache = openPipelineCache(*bundle);
    if (!compiler.pipelineCache) return false;
    compiler.telemetry = &device.telemetry();
    compiler.service = startService(device, *bundle);
    if (compiler.service &&
        compiler.utilityPrograms.createUtilityProgramIfNeeded(compiler, codeHeap)) {
        return true;
    }
    logLine({"zarna_device_template", 1596, "setupCompiler"}, "Compiler setup failed.");
    return false;
}

}  // namespace Zarn

TLQCompiler* ZarnFenworFamilyDevice::compiler() {
    return _impl && _impl->compiler ? _impl->compiler->service.get() : nullptr;
}
