#include "platform/tellan/tlq_compiler.h"

#include <cstring>
#include <filesystem>
#include <utility>

#include "driver/hardware/program_key_words.h"
#include "platform/runtime/sha256.h"
#include "platform/runtime/work_queue.h"
#include "platform/tellan/described_image.h"
#include "platform/tellan/driver_kernels.h"

using platform::CompileRequest;
using platform::compilerFailure;
using platform::Data;

namespace {

// ---- What a key asks for

enum class ImageForm { fixed, function, library, framebufferLibrary };

struct ProgramKinds {
    std::uint32_t first, last;
    ImageForm form;
};

constexpr ProgramKinds programKinds[] = {
    {3, 6, ImageForm::function},              // vertex, fragment, tile, compute
    {8, 8, ImageForm::library},               // dynamic library, visible function
    {9, 10, ImageForm::function},             // object, mesh
    {13, 19, ImageForm::fixed},               // background, blits, end of tile
    {20, 23, ImageForm::fixed},               // indirect execution
    {24, 26, ImageForm::fixed},               // tree builder, tile dispatch, pass-through object
    {28, 29, ImageForm::fixed},               // clear visibility, pass-through vertex
    {33, 34, ImageForm::fixed},               // context save and restore
    {40, 42, ImageForm::fixed},               // threadgroup size, progress, control flow
    {49, 50, ImageForm::fixed},               // utility, dummy feedback
    {54, 56, ImageForm::fixed},               // geometry emulation
    {94, 95, ImageForm::fixed},               // vertex only, fast clear
    {98, 98, ImageForm::framebufferLibrary},  // access to render targets
    {101, 101, ImageForm::fixed},             // general blit
    {103, 104, ImageForm::fixed},             // tensor blit, tessellation
};

const ProgramKinds* findKind(std::uint32_t kind) {
    for (const auto& kinds : programKinds) {
        if (kinds.first <= kind && kind <= kinds.last) return &kinds;
    }
    return nullptr;
}

/// A key is a run of words between these two.
constexpr std::uint32_t keyStart = 0x100, keyEnd = 96;

/// Empty for anything that is no key.
std::vector<std::uint32_t> keyWords(const Ref<Data>& key) {
    if (!key || key->size() % 4 != 0 || key->size() < 8) return {};
    std::vector<std::uint32_t> words(key->size() / 4);
    std::memcpy(words.data(), key->bytes(), key->size());
    const bool framed = (words.front() & ~0xFFu) == keyStart && words.back() == keyEnd;
    return framed ? words : std::vector<std::uint32_t>();
}

TLQIdentifier identifierOf(const Ref<Data>& key) {
    platform::Sha256 sha;
    if (key) sha.update(key->bytes(), key->size());
    return sha.finish();
}

// ---- Answers

/// Everything that a compile depends on, whichever way it was asked for.
struct Compile {
    Ref<Data> key;
    Ref<TLQCompileFunctionRequestData> request;  ///< of functions
    std::vector<Ref<_TLQFunction>> functions;    ///< what the image is made of
    std::string name;
    std::vector<Ref<_TLQBinaryArchive>> archives;
    std::optional<TLQIdentifier> identifier;  ///< under which archives know it
    bool failOnArchiveMiss = false;
};

std::uint64_t functionTypeOf(const Compile& compile) {
    return compile.functions.empty() ? 0 : compile.functions.front()->functionType();
}

std::optional<TLQBinaryRequestReply> archivedAnswer(const Compile& compile) {
    if (!compile.identifier) return std::nullopt;
    for (const auto& archive : compile.archives) {
        if (!archive) continue;
        const auto found = archive->newArchiveReplyForPipelineFunctionWithDescriptor(
            nullptr, functionTypeOf(compile), *compile.identifier);
        if (found.isError) continue;
        TLQBinaryRequestReply reply;
        reply.image = found.binary;
        reply.reflectionBlock = found.reflectionBlock;
        return reply;
    }
    return std::nullopt;
}

/// Threads of a threadgroup that the pipeline allows; 0: it does not say.
std::uint32_t threadLimit(const CompileRequest& question) {
    using Zarn::_CorvicStreamToken;
    const auto limitIn = [&]<class State>(State state) {
        constexpr std::size_t front = 2;  // words that begin the key and its first record
        const auto bytes = std::as_bytes(question.words.subspan(front));
        if (bytes.size() < sizeof state) return 0u;
        std::memcpy(static_cast<void*>(&state), bytes.data(), sizeof state);
        return state.maximumThreads;
    };
    switch (_CorvicStreamToken(question.kind)) {
        case _CorvicStreamToken::computeProgram:
            return limitIn(Zarn::ComputeContextState());
        case _CorvicStreamToken::objectProgram:
            return limitIn(Zarn::_CorvicObjectContextStateOVX());
        case _CorvicStreamToken::meshProgram:
            return limitIn(Zarn::_CorvicMeshContextStateOVX());
        default:
            return 0;
    }
}

TLQBinaryRequestReply compiledAnswer(const Compile& compile, const CompileRequest& question) {
    const auto* kinds = findKind(question.kind);
    if (!kinds) return compilerFailure(TLQCompilerErrorCompilation, "unknown program kind");
    TLQBinaryRequestReply reply;
    if (kinds->form == ImageForm::fixed) {
        reply.image = platform::driverProgramImage(question.kind, question.words);
        return reply;
    }
    if (kinds->form == ImageForm::framebufferLibrary) {
        reply.image = platform::framebufferLibraryImage(question.words);
        return reply;
    }
    if (compile.functions.empty()) {
        return compilerFailure(TLQCompilerErrorCompilation, "this program needs a function");
    }
    reply.image =
        kinds->form == ImageForm::library
            ? platform::describedLibraryImage(compile.functions)
            : platform::describedProgramImage(*compile.functions.front(), threadLimit(question),
                                              compile.request ? compile.request->visibleFunctions
                                                              : std::vector<Ref<_TLQFunction>>());
    if (compile.request) reply.reflectionBlock = compile.functions.front()->serialized();
    return reply;
}

TLQBinaryRequestReply newAnswer(const Compile& compile) {
    if (compile.failOnArchiveMiss) {
        return compilerFailure(TLQCompilerErrorArchiveLookup, "no archive holds this program");
    }
    const auto words = keyWords(compile.key);
    if (words.empty()) return compilerFailure(TLQCompilerErrorCompilation, "malformed program key");
    const CompileRequest question{words.front() & 0xFF, words, compile.name, compile.request.get()};
    const auto hooked = platform::compilerHooks().ask(question);
    return hooked ? *hooked : compiledAnswer(compile, question);
}

TLQBinaryRequestReply answer(const Compile& compile) {
    const auto archived = archivedAnswer(compile);
    auto reply = archived ? *archived : newAnswer(compile);
    // The destination gets the program wherever it came from.
    const auto& request = compile.request;
    if (request && request->destinationBinaryArchive && compile.identifier &&
        reply.error == TLQCompilerErrorNoError && reply.image) {
        request->destinationBinaryArchive->store(*compile.identifier, functionTypeOf(compile),
                                                 reply.image, reply.reflectionBlock);
    }
    return reply;
}

/// Runs the work now, or soon and on another thread.
void deliver(bool sync, std::function<void()> work) {
    if (sync) {
        work();
    } else {
        platform::WorkQueue::global().async(std::move(work));
    }
}

void deliverAnswer(bool sync, Compile compile, TLQCompiler::Handler handler) {
    deliver(sync, [compile = std::move(compile), handler = std::move(handler)] {
        handler(answer(compile));
    });
}

}  // namespace

// ---- The service

bool _TLQPipelineCache::initWithFilePath(const std::string& path, bool, const void*) {
    _path = path;
    std::error_code ignored;
    return std::filesystem::is_regular_file(path, ignored);
}

Ref<TLQCompileFunctionRequestData> TLQCompileFunctionRequestData::newVisibleRequestWithFunction(
    _TLQFunction* function, TLQFunctionDescriptor* descriptor) {
    auto request = platform::make<TLQCompileFunctionRequestData>();
    request->function = function;
    if (descriptor) {
        request->pipelineOptions = descriptor->pipelineOptions;
        if (descriptor->options & TLQFunctionOptionFailOnBinaryArchiveMiss) {
            request->pipelineOptions |= TLQPipelineOptionFailOnBinaryArchiveMiss;
        }
        request->binaryArchives = descriptor->binaryArchives;
    }
    return request;
}

TLQIdentifier TLQCompileFunctionRequestData::archiveIdentifier(
    const TLQIdentifier& ofVariant) const {
    if (!function) return ofVariant;
    platform::Sha256 sha;
    sha.update(ofVariant.data(), sizeof ofVariant);
    const auto add = [&](const std::string& role, const std::vector<Ref<_TLQFunction>>& functions) {
        for (const auto& each : functions) {
            sha.update(each->bitCodeHash().data(), sizeof(TLQIdentifier));
            sha.update(role.c_str(), role.size() + 1);
        }
    };
    add("function", {function});
    add("visible", visibleFunctions);
    add("private", privateVisibleFunctions);
    for (const auto& [name, group] : visibleFunctionGroups) add("group " + name, group);
    for (const auto& data : {driverKeyData, frameworkData}) {
        const std::uint64_t size = data ? data->size() : 0;
        sha.update(&size, sizeof size);
        if (data) sha.update(data->bytes(), data->size());
    }
    constexpr std::uint64_t instrumentation =
        TLQPipelineOptionShaderValidation | TLQPipelineOptionPostVertexDump |
        TLQPipelineOptionPostMeshDump | TLQPipelineOptionResourcePatchingInstrumentation |
        TLQPipelineOptionResourceUsageInstrumentation;
    const std::uint64_t options[] = {platform::valueHash(gpuCompilerSPIOptions),
                                     pipelineOptions & instrumentation};
    sha.update(options, sizeof options);
    return sha.finish();
}

bool TLQCompiler::initWithTargetData(Ref<Data> data, const TLQIdentifier&, const std::string&,
                                     GantrelTellanDevice*, std::uint32_t, std::uint32_t) {
    return data && data->size() > 0;
}

void TLQCompiler::compileFunctionRequest(TLQCompileFunctionRequestData* request, platform::Object*,
                                         Handler handler) {
    Compile compile;
    compile.key = request->driverKeyData;
    compile.request = request;
    if (request->function) {
        compile.functions = {request->function};
        compile.name = request->function->name();
    }
    compile.archives = request->binaryArchives;
    if (const auto& ofVariant = request->vendorPluginFunctionId) {
        compile.identifier = request->archiveIdentifier(*ofVariant);
    }
    compile.failOnArchiveMiss =
        request->pipelineOptions &
        (TLQPipelineOptionFailOnBinaryArchiveMiss | TLQPipelineOptionArchiveOnly);
    deliverAnswer(request->sync, std::move(compile), std::move(handler));
}

void TLQCompiler::compileRequest(const Ref<Data>& keyData, _TLQPipelineCache* pipelineCache,
                                 bool sync, Handler handler) {
    compileRequest(keyData, {}, false, pipelineCache, sync, std::move(handler));
}

void TLQCompiler::compileRequest(const Ref<Data>& keyData,
                                 const std::vector<Ref<_TLQBinaryArchive>>& binaryArchives,
                                 bool failOnBinaryArchiveMiss, _TLQPipelineCache*, bool sync,
                                 Handler handler) {
    Compile compile;
    compile.key = keyData;
    compile.archives = binaryArchives;
    compile.failOnArchiveMiss = failOnBinaryArchiveMiss;
    if (!binaryArchives.empty()) compile.identifier = identifierOf(keyData);
    deliverAnswer(sync, std::move(compile), std::move(handler));
}

void TLQCompiler::compileLibraryRequest(const TLQCompileLibraryRequest& request, platform::Object*,
                                        Handler handler) {
    Compile compile;
    compile.key = request.keyData;
    if (request.library) {
        compile.functions = request.library->functions();
        compile.name = request.library->label;
    }
    deliverAnswer(request.sync, std::move(compile), std::move(handler));
}

void TLQCompiler::reflectionWithFunction(_TLQFunction* function, std::uint64_t, bool sync,
                                         ReflectionHandler handler) {
    deliver(sync, [function = Ref<_TLQFunction>(function), handler = std::move(handler)] {
        handler(function->serialized(), TLQCompilerErrorNoError);
    });
}

// ---- For tests

TLQBinaryRequestReply platform::compilerFailure(std::uint64_t error, std::string message) {
    TLQBinaryRequestReply reply;
    reply.error = error;
    reply.message = std::move(message);
    return reply;
}

platform::CompilerHooks& platform::compilerHooks() {
    static auto& all = *new CompilerHooks;  // asked until the very end of the process
    return all;
}
