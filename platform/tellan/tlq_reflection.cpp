/*
 * Makes the reflection record of one pipeline function, and handles figures about compiling:
 * whether the host wants them, adding those of the compiler service to a dictionary, and sending a
 * dictionary off as an event.
 */
#include "platform/tellan/tlq_reflection.h"

#include "platform/runtime/log.h"
#include "platform/runtime/settings.h"

Ref<TLQFunctionReflection> newFunctionReflectionWithFunctionDescriptor(
    const TLQFunctionDescriptor* descriptor, TLQHeld<GantrelTellanDevice> device,
    const Ref<platform::Data>& data) {
    if (!descriptor || !data) return nullptr;
    auto reflection = platform::make<TLQFunctionReflection>();
    reflection->functionName = descriptor->name;
    reflection->device = std::move(device);
    reflection->data = data;
    return reflection;
}

bool _TLQCompilePerformanceStatisticsEnabled() {
    return platform::settings().compilePerformanceStatistics;
}

void _TLQAddCompilerServiceCompileTimeStats(platform::Dictionary& statistics,
                                            const Ref<platform::Object>& serviceStatistics) {
    // Without figures the key stays absent, so no reader finds a null entry under it.
    if (!serviceStatistics) return;
    statistics[std::string(TLQCompileTimeStatisticsKeyTLQCompilerService)] = serviceStatistics;
}

void _TLQAddCompilePipelinePerformanceStatistics(const platform::Dictionary& statistics,
                                                 std::string_view key) {
    // The dictionary is copied only when the lambda runs, which must happen while the caller's
    // still lives.
    platform::AnalyticsSendEventLazy(std::string(key), [&] { return statistics; });
}
