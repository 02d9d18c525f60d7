/// Compile requests: everything that the driver compiles goes through `Compiler::compileProgram`.
/// It knows keys and answers; what becomes of a program is the caller's business.
#pragma once

#include <array>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "driver/compiler/compiler_reply.h"
#include "driver/compiler/program_key.h"
#include "driver/programs/driver_programs.h"
#include "platform/tellan/tlq_compiler.h"

class ZarnATelemetry;

namespace Zarn {

/// What applications and the log are told. A damaged answer is refused without a reason.
inline std::string refusalText(const std::string& reason) {
    return reason.empty() ? "Internal error during function compilation" : reason;
}

/// What comes with a compiled program, or in its place.
struct CompileFunctionReplyMetadata {
    std::uint64_t error = TLQCompilerErrorNoError;
    std::string message = {};        ///< see `refusalText`
    Ref<platform::Data> image = {};  ///< the reply is a view of it, or empty if it is no program
    /// Driver total, compiler total, translator, backend; none: the answer was there already.
    std::optional<std::array<std::uint64_t, 4>> compileTimes = {};
    Ref<platform::Object> serviceStatistics = {};
    Ref<platform::Data> reflection = {};
    Ref<platform::Object> debugInstrumentationData = {};
    Ref<platform::Object> archiverId = {};  ///< for the compile of the stage that feeds this one
    std::uint64_t compileTime = 0;          ///< nanoseconds; only of functions
};

/// What the log is told of a program of the driver that did not compile.
std::string compileErrorText(const ProgramKey& key, const CompileFunctionReplyMetadata& answer);
/// For one without which there is no driver.
[[noreturn]] void endWithoutProgram(const ProgramKey& key,
                                    const CompileFunctionReplyMetadata& answer);

/// The reply is empty after an error, and gone when the handler returns.
using CompileHandler =
    std::function<void(const CorvicDeserializedReply&, const CompileFunctionReplyMetadata&)>;

struct Compiler {
    /// Answers once: before it returns when the request is synchronous, else from another thread.
    void compileProgram(const ProgramKey& key, TLQCompileFunctionRequestData* request,
                        platform::Object* compilerTask, const CompileHandler& handler) const;
    /// The same, but the archive is asked, and nobody compiles. Answers before it returns.
    void lookupFunction(const ProgramKey& key, TLQCompileFunctionRequestData* request,
                        const _TLQBinaryArchive& archive, const CompileHandler& handler) const;
    /// For programs of the driver.
    void compileProgram(const ProgramKey& key, bool async, const CompileHandler& handler,
                        std::vector<Ref<_TLQBinaryArchive>> binaryArchives = {}) const;

    /// Telemetry knows who uses archives.
    void countArchives(const TLQCompileFunctionRequestData& request) const;

    /// Newer interfaces of the service: always for version 4, for others when the host says so.
    static bool shouldUseYIRNTInterfaces(bool isVersion4);

    Ref<TLQCompiler> service;
    Ref<_TLQPipelineCache> pipelineCache;  ///< the driver's shader library
    ZarnATelemetry* telemetry = nullptr;
    UtilityPrograms utilityPrograms;  ///< the first that it compiles
};

/// What `make(reply, image)` makes of a program of the driver. Ends the process when that is
/// nothing.
template <class Make>
auto compileOrEnd(const Compiler& compiler, const ProgramKey& key, Make&& make) {
    decltype(make(CorvicDeserializedReply(), Ref<platform::Data>())) made;
    compiler.compileProgram(key, false, [&](const auto& reply, const auto& answer) {
        if (answer.error != TLQCompilerErrorNoError) endWithoutProgram(key, answer);
        made = make(reply, answer.image);
        if (!made) endWithoutProgram(key, {TLQCompilerErrorCompilation});
    });
    return made;
}

}  // namespace Zarn
