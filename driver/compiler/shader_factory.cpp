/*
 * Gathers what a pipeline stage needs before it is compiled, and turns what the compiler returns
 * into errors and statistics dictionaries. Preparing a stage goes in a fixed order: its dynamic
 * libraries are loaded, its linkage is made from them, and then the program that belongs to its
 * function is looked up. That program hangs on the function itself, so stages that use the same
 * function share it; one lock of the factory guards looking it up and replacing it. The functions
 * for errors and statistics keep no state and work only on what they are given.
 */
#include "driver/compiler/shader_factory.h"

#include <algorithm>
#include <string_view>

#include "driver/compiler/stage_compile.h"
#include "driver/device/fenwor_device.h"

// The device is remembered so that programOf can tell whether a program found on a function
// belongs to its own device.
ZarnFenworFamilyFunctionProgram::ZarnFenworFamilyFunctionProgram(ZarnFenworFamilyDevice& device)
    : device(&device) {}

namespace Zarn {

PipelineRequest UserCommonShaderFactory::newRequest(std::uint64_t options, bool async,
                                                    const CompileClient& client) {
    // Only for who makes a pipeline: nobody reads the times of what goes into an archive.
    if (_TLQCompilePerformanceStatisticsEnabled()) {
        // The flag is only ever added: a caller that asked for the times itself gets them even
        // when the global setting is off.
        options |= TLQPipelineOptionCompileTimeStatistics;
    }
    return {&_device, options, async, client};
}

// Finds the program attached to a function, or makes and attaches one. Looking and attaching
// happen under the same lock, so two threads that ask this factory for the same function cannot
// each attach their own.
template <class FunctionProgram>
Ref<FunctionProgram> UserCommonShaderFactory::programOf(_TLQFunction& asked) {
    // A label is part of what is compiled.
    auto* const original = asked.label.empty() ? asked.original(_device) : nullptr;
    // Without a label, a function that has an original uses the original's program, so all such
    // functions share one. With a label it keeps its own.
    auto& function = original ? *original : asked;
    // Declared before the lock and therefore destroyed after it: if the program is replaced below,
    // this reference outlasts the locked section. Swapping the two lines would let the old program
    // be destroyed with the lock held.
    const auto known = function.vendorPrivate();  // may go with its variants, but not locked
    std::lock_guard lock(_programLock);
    auto program = platform::cast<FunctionProgram>(function.vendorPrivate());
    // A program made for another device cannot serve here and is replaced by a new one. Stages
    // that already hold the old one keep it alive through their own reference.
    if (!program || program->device != &_device) {
        program = platform::make<FunctionProgram>(_device);
        function.setDriverData({.vendorPrivate = program});
    }
    return program;
}

// Fills in a stage for a request. `error` must be empty on entry, because whatever it holds after
// loading counts as a failure. On false only the libraries of the stage have been assigned; its
// function, label, linkage and program are as they were.
template <class FunctionProgram>
bool UserCommonShaderFactory::prepareStage(StageOfRequest<FunctionProgram>& stage,
                                           const Ref<_TLQFunction>& function,
                                           const TLQPipelineStage& settings,
                                           const TLQRelocations& relocations,
                                           Ref<TLQError>& error) {
    // Comes first because the linkage is made from these libraries. An empty list is a valid
    // result, so only `error` tells of a failure.
    stage.libraries = loadDynamicLibraries(function.get(), settings, error);
    if (error) return false;
    stage.function = function;
    stage.label = function->label;
    stage.linkage = ProgramLinkage::make(_device, stage.libraries, settings, relocations);
    stage.program = programOf<FunctionProgram>(*function);
    return true;
}
// The template's body is only in this source file, so other files can link only against the types
// instantiated here. Another kind of program needs a line of its own below.
#define INSTANTIATE(FunctionProgram)                                                         \
    template bool UserCommonShaderFactory::prepareStage(                                     \
        StageOfRequest<FunctionProgram>&, const Ref<_TLQFunction>&, const TLQPipelineStage&, \
        const TLQRelocations&, Ref<TLQError>&);
INSTANTIATE(ZarnFenworFamilyComputeOrFragmentOrTileProgram)
INSTANTIATE(ZarnFenworFamilyVertexProgram)
INSTANTIATE(ZarnFenworFamilyObjectProgram)
INSTANTIATE(ZarnFenworFamilyMeshProgram)
#undef INSTANTIATE

std::vector<Ref<_TLQDynamicLibrary>> UserCommonShaderFactory::loadDynamicLibraries(
    _TLQFunction* function, const TLQPipelineStage& stage, Ref<TLQError>& error) {
    using Libraries = std::vector<Ref<_TLQDynamicLibrary>>;
    const auto has = [](const Libraries& libraries, const Ref<_TLQDynamicLibrary>& library) {
        return std::find(libraries.begin(), libraries.end(), library) != libraries.end();
    };
    Libraries used;
    // Adds the libraries that one function needs, each once and in the order they are first met.
    // It runs for the stage's function and for every function linked to it, since those may need
    // libraries that the stage's function does not.
    const auto addThoseOf = [&](_TLQFunction* user) {
        for (auto& library :
             _device.loadDynamicLibrariesForFunction(user, stage.preloadedLibraries, &error)) {
            if (!has(used, library)) used.push_back(std::move(library));
        }
    };
    addThoseOf(function);
    if (const auto& linkedFunctions = stage.linkedFunctions) {
        for (const auto* functions :
             {&linkedFunctions->functions, &linkedFunctions->binaryFunctions,
              &linkedFunctions->privateFunctions}) {
            for (const auto& linked : *functions) addThoseOf(linked.get());
        }
    }

    // The preloaded order wins, whatever order the functions named the libraries in. With A, B, C
    // preloaded and D, C, A used, the result is A, C, D: B is dropped because nobody uses it, and
    // D follows at the end.
    Libraries ordered;
    for (const auto& library : stage.preloadedLibraries) {
        if (has(used, library) && !has(ordered, library)) ordered.push_back(library);
    }
    // Libraries that were not preloaded come last, in the order they were found.
    for (const auto& library : used) {
        if (!has(ordered, library)) ordered.push_back(library);
    }
    if (!ordered.empty()) _device.telemetry().use(TelemetryFeature::DynamicLibraryLink);
    return ordered;
}

// ---- For all stages

Ref<TLQError> compileError(std::uint64_t status, const std::string& reason) {
    constexpr std::int64_t codes[] = {2, 2, 3, 4};  // by status
    constexpr std::int64_t otherCode = 5;
    // Statuses 0 and 1 both give code 2, status 2 gives 3 and status 3 gives 4. From 4 on the
    // table has no entry, and the size check picks 5 instead of reading past its end.
    return platform::make<TLQError>(
        "Quenroth", status < std::size(codes) ? codes[status] : otherCode, refusalText(reason));
}

// For failures that come with a message but no compiler status; they get the code of a fatal
// compiler error.
Ref<TLQError> pipelineError(const std::string& message) {
    return compileError(TLQCompilerErrorFatal, message);
}

// Writes under the same keys as createPerformanceStatisticsDictionary, but only these two counts.
void addProgramCounts(platform::Dictionary& dictionary, const CompileStatistics& statistics) {
    dictionary[std::string(TLQPipelinePerformanceKeyInstructionCount)] = statistics.instructions;
    dictionary[std::string(TLQPipelinePerformanceKeyTemporaryRegisterCount)] =
        statistics.temporaryRegisters;
}

void addCompileTimes(platform::Dictionary& dictionary, const std::array<std::uint64_t, 4>& times) {
    // Must stay in the order in which the reply lists its times, as the two are matched by index
    // alone. There have to be four keys, one for each time.
    constexpr std::string_view keys[] = {
        TLQCompileTimeStatisticsKeyDriverTotal, TLQCompileTimeStatisticsKeyCompilerTotal,
        TLQCompileTimeStatisticsKeyTranslator, TLQCompileTimeStatisticsKeyBackend};
    for (std::size_t i = 0; i < times.size(); ++i) dictionary[std::string(keys[i])] = times[i];
}

platform::Dictionary fillCompilePerformanceStatisticsDictionary(
    const CompileFunctionReplyMetadata& reply, const std::string& functionName, bool async) {
    // Stands for a value that was not measured, which 0 could not be told apart from.
    constexpr std::int64_t unknown = -1;
    platform::Dictionary statistics;
    const auto set = [&](std::string_view key, platform::Value value) {
        statistics[std::string(key)] = std::move(value);
    };
    set(TLQCompileTimeStatisticsKeyFunctionName, functionName);
    set(TLQCompileTimeStatisticsKeyOptimization, unknown);
    set(TLQCompileTimeStatisticsKeyCachedFunction, !reply.compileTimes);
    set(TLQCompileTimeStatisticsKeyTLQCompilerService, unknown);
    // A reply without times counts as a cached function. The keys for times are still set, to -1,
    // so that readers find them either way; statistics of the service are not added.
    if (!reply.compileTimes) {
        for (const auto key :
             {TLQCompileTimeStatisticsKeyCompilerTotal, TLQCompileTimeStatisticsKeyTranslator,
              TLQCompileTimeStatisticsKeyDriverTotal, TLQCompileTimeStatisticsKeyBackend}) {
            set(key, unknown);
        }
        return statistics;
    }
    addCompileTimes(statistics, *reply.compileTimes);
    // An asynchronous compile keeps the -1 that was set above.
    if (!async) set(TLQCompileTimeStatisticsKeyTLQCompilerService, reply.compileTime);
    _TLQAddCompilerServiceCompileTimeStats(statistics, reply.serviceStatistics);
    return statistics;
}

/// For each buffer up to the last one in use: whether all that the program wants of it is loaded
/// before the program begins, so that it needs no address.
static std::vector<platform::Value> getPrefetchInfo(const UserProgramVariant& program) {
    const auto &used = program.arguments.used.buffers, &bound = program.arguments.bound.buffers;
    std::vector<platform::Value> buffers;
    // Relies on slots arriving in ascending order: resize fills the gap before a slot, but would
    // cut off entries if a lower slot came later. With slots 0 and 3 used and only 3 bound, the
    // list becomes promoted, unused, unused, not promoted.
    used.each([&](std::uint32_t slot) {
        buffers.resize(slot, "unused");
        buffers.emplace_back(bound.has(slot) ? "not promoted" : "promoted");
    });
    return buffers;
}

// Collects all counts of one compiled program. The caller names the key for the buffer list, and
// may pass empty compile times, which leaves their entry out altogether.
platform::Dictionary createPerformanceStatisticsDictionary(const UserProgramVariant& program,
                                                           std::string prefetchKey,
                                                           platform::Dictionary compileTimes) {
    using S = CompileStatistics;
    const auto& statistics = program.statistics;
    struct Count {
        std::string_view key;
        std::uint32_t S::*value;
    };
    // Pairs each key with the member that holds its count, so that one loop can copy them all. A
    // new 32-bit count needs only another row.
    constexpr Count counts[] = {
        {TLQPipelinePerformanceKeyTemporaryRegisterCount, &S::temporaryRegisters},
        {TLQPipelinePerformanceKeyInstructionCount, &S::instructions},
        {TLQPipelinePerformanceKeyUniformRegisterCount, &S::uniformRegisters},
        {TLQPipelinePerformanceKeyALUCount, &S::alu},
        {TLQPipelinePerformanceKeyThreadgroupAtomicCount, &S::threadgroupAtomics},
        {TLQPipelinePerformanceKeyThreadgroupLoadCount, &S::threadgroupLoads},
        {TLQPipelinePerformanceKeyThreadgroupStoreCount, &S::threadgroupStores},
        {TLQPipelinePerformanceKeyDeviceAtomicCount, &S::deviceAtomics},
        {TLQPipelinePerformanceKeyDeviceLoadCount, &S::deviceLoads},
        {TLQPipelinePerformanceKeyDeviceStoreCount, &S::deviceStores},
        {TLQPipelinePerformanceKeyBranchCount, &S::branches},
        {TLQPipelinePerformanceKeyTextureReadCount, &S::textureReads},
        {TLQPipelinePerformanceKeyTextureWriteCount, &S::textureWrites},
        {TLQPipelinePerformanceKeySpillsCount, &S::spills},
        {TLQPipelinePerformanceKeyThreadInvariantSpillsCount, &S::threadInvariantSpills},
        {TLQPipelinePerformanceKeyWaitCount, &S::waits},
        {TLQPipelinePerformanceKeyThreadgroupMemory, &S::threadgroupMemory},
        {TLQPipelinePerformanceKeyFP16InstructionCount, &S::fp16Instructions},
        {TLQPipelinePerformanceKeyFP32InstructionCount, &S::fp32Instructions},
        {TLQPipelinePerformanceKeyINT16InstructionCount, &S::int16Instructions},
        {TLQPipelinePerformanceKeyINT32InstructionCount, &S::int32Instructions},
        {"Constant calculation temporary register count", &S::constantPhaseRegisters},
    };
    platform::Dictionary dictionary;
    for (const auto& [key, value] : counts) dictionary[std::string(key)] = statistics.*value;
    dictionary[std::string(TLQPipelinePerformanceKeyCompilationTime)] =
        double(statistics.compilationTime);
    dictionary["Constant calculation phase present"] = statistics.hasConstantPhase;
    if (!statistics.remarks.empty()) dictionary["Remarks"] = statistics.remarks;
    dictionary[std::move(prefetchKey)] = getPrefetchInfo(program);
    platform::Dictionary telemetry;
    for (const auto& [name, value] : statistics.telemetry) telemetry[name] = value;
    dictionary["Telemetry Statistics"] = std::move(telemetry);
    if (!compileTimes.empty()) {
        dictionary[std::string(TLQPipelinePerformanceKeyCompileTimeStatistics)] =
            std::move(compileTimes);
    }
    return dictionary;
}

}  // namespace Zarn
