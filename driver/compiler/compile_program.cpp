#include "driver/compiler/compile_program.h"

#include <cassert>

#include "driver/compiler/key_digest.h"
#include "driver/device/telemetry.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/log.h"
#include "platform/runtime/settings.h"

namespace Zarn {
namespace {

void deliver(const TLQBinaryRequestReply& answer, std::uint64_t ticks,
             const CompileHandler& handler) {
    CompileFunctionReplyMetadata metadata{answer.error,
                                          answer.message,
                                          answer.image,
                                          answer.compileTimes,
                                          answer.serviceStatistics,
                                          answer.reflectionBlock,
                                          answer.debugInstrumentationData,
                                          answer.archiverId,
                                          platform::nanoseconds(ticks)};
    CorvicDeserializedReply reply;
    if (metadata.error == TLQCompilerErrorNoError) {
        if (!answer.image) {
            metadata.error = TLQCompilerErrorCompilation;
        } else if (!reply.deserialize(answer.image->span())) {
            reply = {};
            metadata.error = TLQCompilerErrorCompilation;
            metadata.message.clear();  // the service knows of no fault
        }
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
    auto text = refusalText(answer.message) + " (" + errorName(answer.error) + "). ";
    const auto words = key.serialize();
    for (const auto byte : words->span()) {
        constexpr char digits[] = "0123456789abcdef";
        text += {digits[byte >> 4], digits[byte & 15]};
    }
    return text;
}

void endWithoutProgram(const ProgramKey& key, const CompileFunctionReplyMetadata& answer) {
    const auto text = compileErrorText(key, answer);
    platform::systemLog(platform::LogLevel::error, text);
    platform::fatal(text + '\n');
}

void Compiler::countArchives(const TLQCompileFunctionRequestData& request) const {
    if (!telemetry) return;
    if (!request.binaryArchives.empty()) telemetry->use(TelemetryFeature::BinaryArchiveRead);
    if (request.destinationBinaryArchive) telemetry->use(TelemetryFeature::BinaryArchiveWrite);
}

void Compiler::compileProgram(const ProgramKey& key, TLQCompileFunctionRequestData* request,
                              platform::Object* compilerTask, const CompileHandler& handler) const {
    countArchives(*request);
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

void Compiler::lookupFunction(const ProgramKey& key, TLQCompileFunctionRequestData* request,
                              const _TLQBinaryArchive& archive,
                              const CompileHandler& handler) const {
    request->driverKeyData = key.serialize();
    const auto script =
        request->yirScript ? request->yirScript->span() : std::span<const std::uint8_t>();
    const auto found = archive.newArchiveReplyForPipelineFunctionWithDescriptor(
        request, request->function->functionType(), vendorPluginFunctionId(key, script));
    CompileFunctionReplyMetadata metadata{.reflection = found.reflectionBlock};
    CorvicDeserializedReply reply;
    if (found.isError) {
        metadata.error = TLQCompilerErrorArchiveLookup;
        metadata.message = found.errorMessage;
    } else if (found.type != request->function->functionType() || !found.binary ||
               !reply.deserialize(found.binary->span())) {
        reply = {};
        metadata.error = TLQCompilerErrorArchiveLookup;
        metadata.message = "Internal error during archive lookup";
    } else {
        metadata.image = found.binary;
    }
    handler(reply, metadata);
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
