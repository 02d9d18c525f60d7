/// The compiler service. The driver sends it keys of its own programs and requests for functions
/// of the application; the answer is an image of the compiled program. This host has no shader
/// compiler: the service answers with small, well-formed images, so that everything behind the
/// answer is real work on real structures.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "driver/hardware/program_key_words.h"
#include "platform/runtime/object.h"
#include "platform/runtime/overrides.h"
#include "platform/runtime/value.h"
#include "platform/tellan/held.h"
#include "platform/tellan/tlq_function.h"

/// Programs that were compiled ahead of time, in a file that is handed through.
class _TLQPipelineCache final : public platform::Object {
public:
    /// False when there is no such file. `deviceInfo` belongs to the caller.
    bool initWithFilePath(const std::string& path, bool readOnly, const void* deviceInfo);
    const std::string& path() const { return _path; }

private:
    std::string _path;
};

struct TLQBinaryRequestReply {
    std::uint64_t error = TLQCompilerErrorNoError;
    std::string message;
    Ref<platform::Data> image;
    Ref<platform::Data> reflectionBlock;  ///< never for programs of the driver
    /// Driver total, compiler total, translator, backend; none: the answer was there already.
    std::optional<std::array<std::uint64_t, 4>> compileTimes;
    Ref<platform::Object> serviceStatistics, debugInstrumentationData, archiverId;
};

/// What a request for a function carries. Without a function, `frameworkData` and `pipelineOptions`
/// stay empty.
class TLQCompileFunctionRequestData final : public platform::Object {
public:
    bool sync = false;
    Ref<_TLQFunction> function;
    Ref<platform::Data> frameworkData;
    std::uint64_t pipelineOptions = 0;
    Ref<_TLQPipelineCache> pipelineCache;
    std::vector<Ref<_TLQBinaryArchive>> binaryArchives;
    Ref<_TLQBinaryArchive> destinationBinaryArchive;
    Ref<platform::Data> driverKeyData;
    Ref<platform::Data> yirScript;
    std::optional<TLQIdentifier> vendorPluginFunctionId;
    bool useYIRNTInterfaces = false;
    std::uint64_t timeoutInSeconds = 0;
    platform::Dictionary gpuCompilerSPIOptions;
    std::vector<Ref<_TLQFunction>> visibleFunctions, privateVisibleFunctions;
    std::map<std::string, std::vector<Ref<_TLQFunction>>> visibleFunctionGroups;
    Ref<platform::Object> archiverId;

    static Ref<TLQCompileFunctionRequestData> newVisibleRequestWithFunction(
        _TLQFunction* function, TLQFunctionDescriptor* descriptor);

    /// Under which archives know what comes of the request. `ofVariant`: the driver's identifier,
    /// which leaves out what it expects others to tell apart.
    TLQIdentifier archiveIdentifier(const TLQIdentifier& ofVariant) const;
};

struct TLQCompileLibraryRequest {
    bool sync = false;
    Ref<TLQLibrary> library;
    std::uint64_t options = 0;
    Ref<platform::Data> keyData;
    bool useYIRNTInterfaces = false;
};

/// Every handler is called exactly once: for a synchronous request before the call returns and on
/// the calling thread, else from the global queue.
class TLQCompiler final : public platform::Object {
public:
    using Handler = std::function<void(const TLQBinaryRequestReply&)>;
    using ReflectionHandler =
        std::function<void(const Ref<platform::Data>& data, std::uint64_t status)>;

    bool initWithTargetData(Ref<platform::Data> data, const TLQIdentifier& cacheUUID,
                            const std::string& pluginPath, GantrelTellanDevice* device,
                            std::uint32_t flags, std::uint32_t featureProfile);

    void compileFunctionRequest(TLQCompileFunctionRequestData* request,
                                platform::Object* compilerTask, Handler handler);
    void compileRequest(const Ref<platform::Data>& keyData, _TLQPipelineCache* pipelineCache,
                        bool sync, Handler handler);
    /// The archives are asked first.
    void compileRequest(const Ref<platform::Data>& keyData,
                        const std::vector<Ref<_TLQBinaryArchive>>& binaryArchives,
                        bool failOnBinaryArchiveMiss, _TLQPipelineCache* pipelineCache, bool sync,
                        Handler handler);
    void compileLibraryRequest(const TLQCompileLibraryRequest& request,
                               platform::Object* compilerTask, Handler handler);
    void reflectionWithFunction(_TLQFunction* function, std::uint64_t options, bool sync,
                                ReflectionHandler handler);
};

// ---- For tests

namespace platform {

/// A request on its way to an answer.
struct CompileRequest {
    Zarn::_CorvicStreamToken kind{};       ///< of the program, from the key
    std::span<const std::uint32_t> words;  ///< the key
    std::string name;                      ///< of the function; empty for the driver's programs
    const TLQCompileFunctionRequestData* request = nullptr;
};

TLQBinaryRequestReply compilerFailure(std::uint64_t error, std::string message);

using CompilerHooks = Overrides<CompileRequest, TLQBinaryRequestReply>;
CompilerHooks& compilerHooks();

/// While it lives, sees every compile before it is answered, on the thread that makes the answer.
/// It answers in place of the service, lets the service answer, or takes its time.
class CompilerHook : public CompilerHooks::Installed {
public:
    explicit CompilerHook(CompilerHooks::Function function)
        : Installed(compilerHooks(), std::move(function)) {}
};

}  // namespace platform
