/// A compute function, compiled and ready to be launched: by applications, by the driver itself,
/// and behind object and mesh functions.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "driver/hardware/compute_words.h"
#include "driver/programs/argument_gathering.h"
#include "driver/programs/dynamic_loader.h"
#include "driver/programs/program_variant.h"
#include "driver/submission/spill_info.h"
#include "platform/runtime/value.h"

namespace Zarn {

class ComputeProgramVariant final : public ProgramVariant {
public:
    struct Request {
        std::string label = {};
        bool customBorderColors = false;
        bool forIndirectCommandBuffers = false;
        ArgumentLayouts layouts = {};
    };
    /// None when the image breaks its own structure.
    static std::unique_ptr<ComputeProgramVariant> make(Device& device, Ref<platform::Data> image,
                                                       const Request& request);
    /// The same program once more, with memory of its own: for whoever wants to link it.
    std::unique_ptr<ComputeProgramVariant> clone() const;
    /// For tools.
    Ref<platform::Data> binary() const;

    ProgramArguments arguments;

    /// The beginnings of a launch: what the program needs of the GPU. `word` gets the address of
    /// the state-load program.
    struct LaunchTemplate {
        LaunchHeader header;
        LaunchProgram program;
    };
    LaunchTemplate launch;

    // ---- Threads

    std::uint32_t maximumThreads = 0;   ///< of a threadgroup
    std::uint32_t declaredThreads = 0;  ///< by the function; 0: it declares none
    std::uint32_t residentThreads = 0;  ///< that a core holds at once
    bool acceptsAnyThreadgroupSize = false;
    bool allowsThreadgroupShapes = false;  ///< the driver may change width and height

    // ---- Threadgroup memory, in bytes

    std::uint32_t threadgroupMemory = 0;        ///< that the program takes by itself
    std::uint32_t staticThreadgroupMemory = 0;  ///< the same as applications are told
    /// Arguments that are threadgroup memory: their numbers, in the order in which they lie.
    std::vector<std::uint32_t> threadgroupArguments;
    std::uint32_t imageBlockSampleSize = 0;

    // ---- What the program uses

    bool usesBuffer(std::uint32_t slot) const { return arguments.usedBuffers.has(slot); }
    /// Divides by a table of the device.
    bool usesFastIntegerDivide() const { return usesBuffer(37); }
    /// Knows of dispatches that were cut into slices, so they need not be.
    bool readsWholeDispatch() const { return usesBuffer(67); }
    /// Functions that are linked to it find their tables there.
    bool usesLinkTables() const { return usesBuffer(56) || usesBuffer(58); }
    bool runsFromIndirectCommandBuffers() const { return _request.forIndirectCommandBuffers; }
    /// The most that a thread may spill, in bytes.
    std::uint32_t stackLimit() const {
        return _allowsLargeStack ? mostSpillBytesPerThread : 64 << 10;
    }

    struct ReflectionFlags {
        bool first = false, second = false, third = false, telemetry = false;
    } reflection;

    // ---- Linking, of a copy that nobody else has seen yet

    const DynamicLoader::LinkInfo& linkInfo() const { return *_linkInfo; }
    DynamicLoader::ModuleInfo moduleInfo() const;
    /// What the program needs by itself; the loader adds all that it calls.
    DynamicLoader::RuntimeState runtimeState(std::uint32_t maxCallStackDepth) const;
    void updateWithRuntimeState(const DynamicLoader::RuntimeState& linked);
    /// Functions inside the program that it calls through pointers.
    VisibleFunctionsMap visibleFunctions;

private:
    using SharedLinkInfo = std::shared_ptr<const DynamicLoader::LinkInfo>;
    /// `linkInfo`: of an earlier copy, if there is one.
    static std::unique_ptr<ComputeProgramVariant> make(Device& device, Ref<platform::Data> image,
                                                       const Request& request,
                                                       SharedLinkInfo linkInfo);
    ComputeProgramVariant(Device& device, Ref<platform::Data> image, const Request& request,
                          const CompiledProgram& program, ProgramArguments arguments,
                          SharedLinkInfo linkInfo);
    void branchToContextSwitch();
    void readThreadLimits(const CompiledProgram& program);

    const Ref<platform::Data> _image;
    const Request _request;
    const SharedLinkInfo _linkInfo;
    const bool _showsImage;  ///< to tools
    const bool _allowsLargeStack;
    const std::uint32_t _samplerEnd;  ///< where samplers of linked code begin
    /// Threadgroup memory for registers that do not fit elsewhere: of threads and SIMD groups.
    const std::uint32_t _memoryPerThread, _memoryPerSIMDGroup;
    SlotMask _buffersOfTextureStores;  ///< that linked code needs for them
};

namespace Fenwo {
using ComputeProgramVariant = Zarn::ComputeProgramVariant;
}

}  // namespace Zarn
