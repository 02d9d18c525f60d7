/// What pipelines tell about themselves: reflections for applications, binaries and addresses of
/// programs for tools. The driver fills these records in; what only passes through is not looked
/// at.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "platform/runtime/object.h"
#include "platform/runtime/value.h"
#include "platform/tellan/held.h"
#include "platform/tellan/tlq_function.h"

/// The arguments of a pipeline's function, and what else applications ask about it.
class TLQComputePipelineReflection final : public platform::Object {
public:
    Ref<platform::Data> data;  ///< from the compiler
    std::vector<Ref<_TLQDynamicLibrary>> dynamicLibraries;
    Ref<platform::Data> serializedStageInputDescriptor;
    TLQHeld<GantrelTellanDevice> device;
    std::uint64_t options = 0, flags = 0;
    platform::Dictionary performanceStatistics;   ///< empty unless they were asked for
    std::vector<std::uint64_t> constantSamplers;  ///< the same
};

/// The same for the functions of a render pipeline.
class TLQRenderPipelineReflection final : public platform::Object {
public:
    struct Stage {
        Ref<platform::Data> data;  ///< from the compiler
        std::vector<Ref<_TLQDynamicLibrary>> dynamicLibraries;
    };
    Stage vertex, fragment, tile, object, mesh;
    Ref<platform::Data> serializedVertexDescriptor;
    TLQHeld<GantrelTellanDevice> device;
    std::uint64_t options = 0, flags = 0;
    platform::Dictionary performanceStatistics;   ///< empty unless they were asked for
    std::vector<std::uint64_t> constantSamplers;  ///< the same
};

/// What a compiler says about instrumented code.
class TLQDebugInstrumentationData final : public platform::Object {
public:
    Ref<platform::Object> data;
    std::vector<Ref<_TLQDynamicLibrary>> linkedDynamicLibraries;
};

/// What a compiler said about one function of a pipeline.
struct TLQStageReports {
    Ref<platform::Data> reflectionData;
    Ref<TLQDebugInstrumentationData> debugInstrumentationData;
};

/// The arguments of one function that a pipeline can call.
class TLQFunctionReflection final : public platform::Object {
public:
    std::string functionName;
    TLQHeld<GantrelTellanDevice> device;
    Ref<platform::Data> data;  ///< of the whole pipeline, from the compiler
};
/// None without data.
Ref<TLQFunctionReflection> newFunctionReflectionWithFunctionDescriptor(
    const TLQFunctionDescriptor* descriptor, TLQHeld<GantrelTellanDevice> device,
    const Ref<platform::Data>& data);

/// A program of a pipeline, as tools disassemble it.
class _TLQPipelineStateBinary final : public platform::Object {
public:
    Ref<platform::Data> binary;
    std::uint64_t uniqueIdentifier = 0;
    std::uint32_t debugIdentifier = 0;
};

/// By kind of program, such as "compute".
using TLQPipelineBinaries = std::map<std::string, std::vector<Ref<_TLQPipelineStateBinary>>>;

/// Where a program lies in GPU memory.
class _TLQProgramAddressTableMappedBinary final : public platform::Object {
public:
    std::uint64_t mappedAddress = 0, mappedSize = 0;
    std::uint64_t binaryUniqueId = 0;
    std::string type;
};

using TLQProgramAddressTables = std::vector<Ref<_TLQProgramAddressTableMappedBinary>>;

/// What ran in a sampled encoder, and where: with it, tools know whose code an address is. What
/// indirect commands bring along is not in it: only the GPU knows which of them run.
class _TLQProgramAddressTable final : public platform::Object {
public:
    TLQProgramAddressTables encoderMappings;                     ///< of the whole encoder
    std::vector<TLQProgramAddressTables> perInvocationMappings;  ///< one for each of its commands
    /// Programs that no pipeline of the application shows.
    TLQPipelineBinaries internalMappings;
};

// ---- How long compiles take

/// Whether the host collects it, a setting.
bool _TLQCompilePerformanceStatisticsEnabled();
/// Adds what the compiler service itself measured.
void _TLQAddCompilerServiceCompileTimeStats(platform::Dictionary& statistics,
                                            const Ref<platform::Object>& serviceStatistics);
/// Hands the figures of one pipeline to the host, under the key of its kind.
void _TLQAddCompilePipelinePerformanceStatistics(const platform::Dictionary& statistics,
                                                 std::string_view key);
