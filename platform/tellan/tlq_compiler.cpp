/*
 * Answers requests for compiled programs with an image, a reflection block or an error, handed to
 * the caller's handler. The compile entry points gather their input in a `Compile`, which
 * `deliverAnswer` takes through `answer` at once or on the global work queue. There the archives
 * are asked first; on a miss the key is checked, a hook may step in, and otherwise the kind of
 * program in the key decides how the image is built. A good answer to a function request may also
 * go into a destination archive before the handler sees it. Failures found on the way travel
 * inside the reply, as a code and a message.
 */
#include "platform/tellan/tlq_compiler.h"

#include <cstring>
#include <filesystem>
#include <utility>

#include "platform/runtime/sha256.h"
#include "platform/runtime/work_queue.h"
#include "platform/tellan/described_image.h"
#include "platform/tellan/driver_programs.h"

using platform::CompileRequest;
using platform::compilerFailure;
using platform::Data;
using Zarn::_CorvicStreamToken;

namespace {

// ---- What a key asks for

enum class ImageForm { fixed, function, library, framebufferLibrary };

/// None for what is no program.
std::optional<ImageForm> formOf(_CorvicStreamToken kind) {
    using enum _CorvicStreamToken;
    // The kind is cut out of a key word and may be any number. What is not listed here, such as
    // `end`, falls to the default, which `compiledAnswer` turns into an error.
    switch (kind) {
        case vertexProgram:
        case fragmentProgram:
        case tileProgram:
        case computeProgram:
        case objectProgram:
        case meshProgram:
            return ImageForm::function;
        case dynamicLibrary:
            return ImageForm::library;
        case statelessLibrary:
            return ImageForm::framebufferLibrary;
        case backgroundObject:
        case blitFragment:
        case blitVertex:
        case blitCompute:
        case blitSparse:
        case blitFastClear:
        case endOfTile:
        case renderPatch:
        case renderRange:
        case computeRange:
        case computePatch:
        case bvhBuilder:
        case tileDispatchVertex:
        case passthroughObject:
        case clearVisibilityVertex:
        case passthroughVertex:
        case contextSave:
        case contextRestore:
        case threadgroupSizeOptimisation:
        case progressMarker:
        case controlFlowPredicate:
        case utility:
        case dummyFeedbackFragment:
        case geometrySetup:
        case geometryPostObject:
        case geometryPreMesh:
        case rateMapPatchVertex:
        case blitVertexFastClear:
        case uberBlit:
        case tensorBlit:
        case tessellationObject:
            return ImageForm::fixed;
        default:
            return std::nullopt;
    }
}

/// Empty for anything that is no key.
std::vector<std::uint32_t> keyWords(const Ref<Data>& key) {
    // The first word and the `end` word must be two different ones, hence at least 8 bytes; a key
    // of 10 bytes is refused because it does not divide into words.
    if (!key || key->size() % 4 != 0 || key->size() < 8) return {};
    std::vector<std::uint32_t> words(key->size() / 4);
    std::memcpy(words.data(), key->bytes(), key->size());
    // A key that passes has two words or more, so an empty result can only mean a malformed one.
    const bool framed = Zarn::ProgramKeyWord::matches(words.front()) &&
                        words.back() == std::uint32_t(_CorvicStreamToken::end);
    return framed ? words : std::vector<std::uint32_t>();
}

// Hashes the raw bytes without looking whether they form a key; `keyWords` judges that later, and
// only if no archive had the program. A null key gives the hash of no bytes.
TLQIdentifier identifierOf(const Ref<Data>& key) {
    platform::Sha256 sha;
    if (key) sha.update(key->bytes(), key->size());
    return sha.finish();
}

// ---- Answers

/// Everything that a compile depends on, whichever way it was asked for.
struct Compile {
    Ref<Data> key;
    // Null for libraries and for requests that consist of a key alone. An asynchronous compile
    // reads the visible functions and the destination from it only when it runs, so changes made
    // to the request until then still take effect.
    Ref<TLQCompileFunctionRequestData> request;  ///< of functions
    // At most one for a function request, all functions of the library for a library request, none
    // for programs made from their key alone.
    std::vector<Ref<_TLQFunction>> functions;    ///< what the image is made of
    std::string name;
    std::vector<Ref<_TLQBinaryArchive>> archives;
    // Without it nothing is looked up in archives and nothing is stored in one.
    std::optional<TLQIdentifier> identifier;  ///< under which archives know it
    bool failOnArchiveMiss = false;
};

// Lookup and store must pass the same type for a stored program to be found again, so both take it
// from here. 0 stands for a compile without functions.
std::uint64_t functionTypeOf(const Compile& compile) {
    return compile.functions.empty() ? 0 : compile.functions.front()->functionType();
}

// The archives are asked in the order given, and the first that knows the program wins. Null
// entries are passed over.
std::optional<TLQBinaryRequestReply> archivedAnswer(const Compile& compile) {
    if (!compile.identifier) return std::nullopt;
    for (const auto& archive : compile.archives) {
        if (!archive) continue;
        const auto found = archive->newArchiveReplyForPipelineFunctionWithDescriptor(
            nullptr, functionTypeOf(compile), *compile.identifier);
        // An error counts as a miss in this archive alone; the next one still gets its turn.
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
    const auto limitIn = [&]<class State>(State state) {
        constexpr std::size_t front = 2;  // words that begin the key and its first record
        // The subspan needs at least two words, which `keyWords` has made sure of. A key too short
        // to hold the whole state record counts as one that sets no limit.
        const auto bytes = std::as_bytes(question.words.subspan(front));
        if (bytes.size() < sizeof state) return 0u;
        std::memcpy(static_cast<void*>(&state), bytes.data(), sizeof state);
        return state.maximumThreads;
    };
    switch (question.kind) {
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
    const auto form = formOf(question.kind);
    if (!form) return compilerFailure(TLQCompilerErrorCompilation, "unknown program kind");
    TLQBinaryRequestReply reply;
    // The two forms made from the key words alone come before the check for functions, because
    // such compiles usually bring none.
    if (form == ImageForm::fixed) {
        reply.image = platform::driverProgramImage(question.kind, question.words);
        return reply;
    }
    if (form == ImageForm::framebufferLibrary) {
        reply.image = platform::framebufferLibraryImage(question.words);
        return reply;
    }
    // Everything below reads `functions.front()`, which must not happen on an empty list. A
    // library request with a null or empty library ends here too.
    if (compile.functions.empty()) {
        return compilerFailure(TLQCompilerErrorCompilation, "this program needs a function");
    }
    // A library image takes in all functions; a program image is made of the first one, with the
    // thread limit from the key and the visible functions of the request.
    reply.image =
        form == ImageForm::library
            ? platform::describedLibraryImage(compile.functions)
            : platform::describedProgramImage(*compile.functions.front(), threadLimit(question),
                                              compile.request ? compile.request->visibleFunctions
                                                              : std::vector<Ref<_TLQFunction>>());
    if (compile.request) reply.reflectionBlock = compile.functions.front()->serialized();
    return reply;
}

TLQBinaryRequestReply newAnswer(const Compile& compile) {
    // Comes before the key is read: a compile that may only be served from archives fails with the
    // lookup error even if its key is malformed, and no hook is asked.
    if (compile.failOnArchiveMiss) {
        return compilerFailure(TLQCompilerErrorArchiveLookup, "no archive holds this program");
    }
    const auto words = keyWords(compile.key);
    if (words.empty()) return compilerFailure(TLQCompilerErrorCompilation, "malformed program key");
    const auto start = Zarn::ProgramKeyWord::fromRaw(words.front());
    // The question only borrows: `words` is a span over the local vector and the request a plain
    // pointer. A hook that keeps the question after it returns must copy what they point to.
    const CompileRequest question{_CorvicStreamToken(start.get<Zarn::ProgramKeyWord::Program>()),
                                  words, compile.name, compile.request.get()};
    // A reply from a hook is taken as it is, errors included; no reply means that the service
    // builds the image itself.
    const auto hooked = platform::compilerHooks().ask(question);
    return hooked ? *hooked : compiledAnswer(compile, question);
}

TLQBinaryRequestReply answer(const Compile& compile) {
    const auto archived = archivedAnswer(compile);
    auto reply = archived ? *archived : newAnswer(compile);
    // The destination gets the program wherever it came from.
    const auto& request = compile.request;
    // Failures and replies without an image, which a hook may give, are kept out of the archive,
    // where they would be found as answers later.
    if (request && request->destinationBinaryArchive && compile.identifier &&
        reply.error == TLQCompilerErrorNoError && reply.image) {
        // Stored under the identifier and type that `archivedAnswer` looks up, and before the
        // handler runs, so the handler can already rely on the archive.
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
    // The closure owns the compile and the handler, since the caller may be long gone when the
    // queue runs it. The reply is a temporary: a handler that needs it later must copy it.
    deliver(sync, [compile = std::move(compile), handler = std::move(handler)] {
        handler(answer(compile));
    });
}

}  // namespace

// ---- The service

bool _TLQPipelineCache::initWithFilePath(const std::string& path, bool, const void*) {
    _path = path;
    std::error_code ignored;
    // With an error code, a path that cannot be examined gives false instead of an exception. A
    // directory gives false as well. The path is kept in either case.
    return std::filesystem::is_regular_file(path, ignored);
}

Ref<TLQCompileFunctionRequestData> TLQCompileFunctionRequestData::newVisibleRequestWithFunction(
    _TLQFunction* function, TLQFunctionDescriptor* descriptor) {
    auto request = platform::make<TLQCompileFunctionRequestData>();
    request->function = function;
    if (descriptor) {
        request->pipelineOptions = descriptor->pipelineOptions;
        // Translates the function's option into the pipeline option that `compileFunctionRequest`
        // tests. It must follow the assignment above, which would wipe the bit out.
        if (descriptor->options & TLQFunctionOptionFailOnBinaryArchiveMiss) {
            request->pipelineOptions |= TLQPipelineOptionFailOnBinaryArchiveMiss;
        }
        request->binaryArchives = descriptor->binaryArchives;
    }
    return request;
}

// Hashes the driver's identifier together with what else shapes the program. Order counts within
// each list of functions, and no entry may be null. Changing what goes in, or its order, makes
// programs stored earlier impossible to find.
TLQIdentifier TLQCompileFunctionRequestData::archiveIdentifier(
    const TLQIdentifier& ofVariant) const {
    if (!function) return ofVariant;
    platform::Sha256 sha;
    sha.update(ofVariant.data(), sizeof ofVariant);
    const auto add = [&](const std::string& role, const std::vector<Ref<_TLQFunction>>& functions) {
        for (const auto& each : functions) {
            sha.update(each->bitCodeHash().data(), sizeof(TLQIdentifier));
            // The role sets apart the same function used as visible and as private. Its closing
            // zero byte is hashed too, so "visible" adds 8 bytes and a name cannot run into the
            // hash that follows.
            sha.update(role.c_str(), role.size() + 1);
        }
    };
    add("function", {function});
    add("visible", visibleFunctions);
    add("private", privateVisibleFunctions);
    // The map is sorted by name, so the order in which groups were added does not matter. An empty
    // group adds nothing.
    for (const auto& [name, group] : visibleFunctionGroups) add("group " + name, group);
    for (const auto& data : {driverKeyData, frameworkData}) {
        // The size goes first to mark where one block ends: "AB" and "C" must not hash like "A"
        // and "BC". Null data counts like empty data.
        const std::uint64_t size = data ? data->size() : 0;
        sha.update(&size, sizeof size);
        if (data) sha.update(data->bytes(), data->size());
    }
    // Only these options enter the identifier. Others, such as the one to fail on an archive miss,
    // stay out, so a request with it finds what a request without it has stored.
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
    // A request may come without a function; then only the kinds made from the key words alone can
    // be built.
    if (request->function) {
        compile.functions = {request->function};
        compile.name = request->function->name();
    }
    compile.archives = request->binaryArchives;
    // Archives in a request without this identifier are not asked.
    if (const auto& ofVariant = request->vendorPluginFunctionId) {
        compile.identifier = request->archiveIdentifier(*ofVariant);
    }
    // Either option is enough: any bit left by the mask becomes true.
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
    // No destination archive exists on this path, so the identifier serves lookups only and is not
    // computed without archives.
    if (!binaryArchives.empty()) compile.identifier = identifierOf(keyData);
    deliverAnswer(sync, std::move(compile), std::move(handler));
}

void TLQCompiler::compileLibraryRequest(const TLQCompileLibraryRequest& request, platform::Object*,
                                        Handler handler) {
    Compile compile;
    compile.key = request.keyData;
    // `compile.request` stays null, so the reply carries no reflection block, and without an
    // identifier no archive is involved.
    if (request.library) {
        compile.functions = request.library->functions();
        compile.name = request.library->label;
    }
    deliverAnswer(request.sync, std::move(compile), std::move(handler));
}

void TLQCompiler::reflectionWithFunction(_TLQFunction* function, std::uint64_t, bool sync,
                                         ReflectionHandler handler) {
    // The reference keeps the function alive until the queue gets to it. The function must not be
    // null, because the work calls it unchecked.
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
