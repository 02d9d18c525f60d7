#include "driver/compiler/compile_program.h"

#include <cassert>

#include "driver/compiler/key_digest.h"
#include "driver/device/telemetry.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/settings.h"

namespace Zarn {
namespace {

void deliver(const TLQBinaryRequestReply& answer, std::uint64_t ticks,
             const CompileHandler& handler) {
    const auto base = platform::timebase();
    CompileFunctionReplyMetadata metadata{answer.error,
                                          answer.message,
                                          answer.image,
                                          answer.compileTimes,
                                          answer.serviceStatistics,
                                          answer.reflectionBlock,
                                          answer.debugInstrumentationData,
                                          answer.archiverId,
                                          ticks * base.numerator / base.denominator};
    CorvicDeserializedReply reply;
    if (metadata.error == TLQCompilerErrorNoError) {
        if (!answer.image) {
            metadata.error = TLQCompilerErrorCompilation;
        } else if (!reply.deserialize(answer.image->span())) {
            reply = {};
            metadata.image = nullptr;
            metadata.error = TLQCompilerErrorCompilation;
            metadata.message.clear();  // the service knows of no fault
        }
    }
    if (metadata.error != TLQCompilerErrorNoError && metadata.message.empty()) {
        metadata.message = "Internal error during function compilation";
    }
    handler(reply, metadata);
}

const char* errorName(std::uint64_t error) {
    switch (error) {
        case TLQCompilerErrorFatal:
            return "TLQCompilerErrorFatalError";
        case TLQCompilerErrorCompilation:
            return "TLQCompilerErrorCompilationError";
        case TLQCompilerErrorTimeout:
            return "TLQCompilerErrorTimeout";
        default:
            return "UnknownErrorCode";
    }
}

}  // namespace

std::string compileErrorText(const ProgramKey& key, const CompileFunctionReplyMetadata& answer) {
    return answer.message + " (" + errorName(answer.error) + "). program " +
           std::to_string(std::uint32_t(key.program()));
}

void Compiler::compileProgram(const ProgramKey& key, TLQCompileFunctionRequestData* request,
                              platform::Object* compilerTask, const CompileHandler& handler) const {
    if (telemetry) {
        if (!request->binaryArchives.empty()) telemetry->use(TelemetryFeature::BinaryArchiveRead);
        if (request->destinationBinaryArchive) {
            telemetry->use(TelemetryFeature::BinaryArchiveWrite);
        }
    }
    request->driverKeyData = key.serialize();
    if (request->yirScript) {
        request->vendorPluginFunctionId = vendorPluginFunctionId(key, request->yirScript->span());
    }
    if (request->function) {
        const auto start = platform::hostTicks();
        service->compileFunctionRequest(request, compilerTask, [=](const auto& answer) {
            deliver(answer, platform::hostTicks() - start, handler);
        });
        return;
    }
    assert(!request->frameworkData && !request->pipelineOptions);
    service->compileRequest(request->driverKeyData, request->binaryArchives, false,
                            request->pipelineCache.get(), request->sync,
                            [=](const auto& answer) { deliver(answer, 0, handler); });
}

void Compiler::compileProgram(const ProgramKey& key, bool async, const CompileHandler& handler,
                              std::vector<Ref<_TLQBinaryArchive>> binaryArchives) const {
    const auto request = platform::make<TLQCompileFunctionRequestData>();
    request->sync = !async;
    if (key.isPrecompiledToPipelineCache()) request->pipelineCache = pipelineCache;
    request->binaryArchives = std::move(binaryArchives);
    compileProgram(key, request.get(), nullptr, handler);
}

bool Compiler::shouldUseYIRNTInterfaces(bool isVersion4) {
    static const bool enabled = platform::featureFlag("enable_yirnt_interfaces_for_tellan3");
    return isVersion4 || enabled;
}

}  // namespace Zarn
