/// What pipelines tell about themselves: reflections for applications, binaries and addresses of
/// programs for tools. The driver fills these records in; what only passes through is not looked
/// at.
#pragma once

#include <cstdint>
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
    platform::Dictionary performanceStatistics;  ///< empty unless they were asked for
};

/// The same for the functions of a render pipeline.
class TLQRenderPipelineReflection final : public platform::Object {
public:
    struct Stage {
        Ref<platform::Data> data;  ///< from the compiler
        std::vector<Ref<_TLQDynamicLibrary>> dynamicLibraries;
    };
    Stage vertex, fragment, tile;
    Ref<platform::Data> serializedVertexDescriptor;
    TLQHeld<GantrelTellanDevice> device;
    std::uint64_t options = 0, flags = 0;
    platform::Dictionary performanceStatistics;  ///< empty unless they were asked for
};

/// What a compiler says about instrumented code.
class TLQDebugInstrumentationData final : public platform::Object {
public:
    Ref<platform::Object> data;
    std::vector<Ref<_TLQDynamicLibrary>> linkedDynamicLibraries;
};

/// A program of a pipeline, as tools disassemble it.
class _TLQPipelineStateBinary final : public platform::Object {
public:
    Ref<platform::Data> binary;
    std::uint64_t uniqueIdentifier = 0;
    std::uint32_t debugIdentifier = 0;
};

/// Where a program lies in GPU memory.
class _TLQProgramAddressTableMappedBinary final : public platform::Object {
public:
    std::uint64_t mappedAddress = 0, mappedSize = 0;
    std::uint64_t binaryUniqueId = 0;
    std::string type;
};

using TLQProgramAddressTables = std::vector<Ref<_TLQProgramAddressTableMappedBinary>>;

// ---- How long compiles take

/// Whether the host collects it, a setting.
bool _TLQCompilePerformanceStatisticsEnabled();
/// Adds what the compiler service itself measured.
void _TLQAddCompilerServiceCompileTimeStats(platform::Dictionary& statistics,
                                            const Ref<platform::Object>& serviceStatistics);
/// Hands the figures of one pipeline to the host, under the key of its kind.
void _TLQAddCompilePipelinePerformanceStatistics(const platform::Dictionary& statistics,
                                                 std::string_view key);
