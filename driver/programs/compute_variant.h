/// A compute function, compiled and ready to be launched by applications and by the driver itself;
/// and what object and mesh functions have in common with it.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "driver/hardware/compute_words.h"
#include "driver/hardware/driver_slots.h"
#include "driver/programs/user_variant.h"

namespace Zarn {

class ComputeProgramVariant : public UserProgramVariant {
public:
    using Request = ProgramRequest;
    /// None when the image breaks its own structure. `original`: what to copy in place of an image.
    static std::unique_ptr<ComputeProgramVariant> make(
        Device& device, Ref<platform::Data> image, const Request& request,
        const UserProgramVariant* original = nullptr);
    /// The same program once more, with memory of its own: for whoever wants to link it.
    std::unique_ptr<ComputeProgramVariant> clone() const;
    void updateWithRuntimeState(const DynamicLoader::RuntimeState& linked);

    /// The beginnings of a launch: what the program needs of the GPU. `word` gets the address of
    /// the state-load program.
    struct LaunchTemplate {
        LaunchHeader header;
        LaunchProgram program;
    };
    LaunchTemplate launch;
    LaunchTemplate executeIndirectLaunch;  ///< from indirect command buffers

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
    /// For all SIMD groups that a core holds at once: linked functions keep registers there.
    std::uint64_t simdGroupMemory(const DynamicLoader::RuntimeState& linked) const {
        constexpr std::uint32_t simdGroupThreads = 32;
        return residentThreads / simdGroupThreads * linked.maxSGPRLMSize;
    }

    // ---- What the program uses

    /// Divides by a table of the device.
    bool usesFastIntegerDivide() const { return usesBuffer(ComputeSlot::divisionTable); }
    /// Knows of dispatches that were cut into slices, so they need not be.
    bool readsWholeDispatch() const { return usesBuffer(ComputeSlot::wholeDispatch); }
    /// Functions that are linked to it find their tables there.
    bool usesLinkTables() const {
        return usesBuffer(ComputeSlot::linkTable) || usesBuffer(ComputeSlot::constructorTable);
    }

    struct ReflectionFlags {
        bool first = false, second = false, third = false, telemetry = false;
    } reflection;

protected:
    /// What any function that runs as a kernel is made from.
    struct KernelParts : ProgramParts {
        KernelParts(Device& device, Ref<platform::Data> image, const Request& request,
                    const UserProgramVariant* original);
        /// False also for what cannot be launched.
        explicit operator bool() const;
    };
    /// `outputBytes`: of threadgroup memory that it takes beside what it declares.
    explicit ComputeProgramVariant(KernelParts& parts, std::uint32_t outputBytes = 0);
    /// 0: the registers decide.
    void limitThreads(std::uint32_t declared);

    const Request _request;

private:
    void branchToContextSwitch();
    std::uint32_t spillRegisters() const override { return loadState.needs().temporaries; }
};

namespace Fenwo {
using ComputeProgramVariant = Zarn::ComputeProgramVariant;
}

}  // namespace Zarn
