#include "platform/tellan/tlq_reflection.h"

#include "platform/runtime/log.h"
#include "platform/runtime/settings.h"

bool _TLQCompilePerformanceStatisticsEnabled() {
    return platform::settings().compilePerformanceStatistics;
}

void _TLQAddCompilerServiceCompileTimeStats(platform::Dictionary& statistics,
                                            const Ref<platform::Object>& serviceStatistics) {
    if (!serviceStatistics) return;
    statistics[std::string(TLQCompileTimeStatisticsKeyTLQCompilerService)] = serviceStatistics;
}

void _TLQAddCompilePipelinePerformanceStatistics(const platform::Dictionary& statistics,
                                                 std::string_view key) {
    platform::AnalyticsSendEventLazy(std::string(key), [&] { return statistics; });
}
