/// Starts programs as the GPU does it: runs the state-load program that fills their registers, and
/// finds the closure that stands in for their code. The same for every stage.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "driver/hardware/kernel_records.h"
#include "platform/gpu/record_check.h"
#include "platform/gpu/stand_in.h"

namespace platform::gpu {

/// What a program takes of the hardware, in the codes of its words. Those of all stages have them.
struct ProgramNeeds {
    ProgramNeeds() = default;
    template <class Needs>
    explicit ProgramNeeds(const Needs& needs)
        : uniforms(needs.template get<typename Needs::UniformRegisterCode>()),
          images(needs.template get<typename Needs::ImageCode>()),
          samplers(needs.template get<typename Needs::SamplerCode>()) {
        if constexpr (requires { typename Needs::ConstantPhaseCode; }) {
            constantPhase = needs.template get<typename Needs::ConstantPhaseCode>();
        }
    }

    std::uint64_t uniforms = 0, images = 0, samplers = 0;
    std::uint64_t constantPhase = 1;  ///< registers for constants; 0 stands for all
    friend bool operator==(const ProgramNeeds&, const ProgramNeeds&) = default;
};

/// What launches, draws and records say of a program.
struct ProgramStart {
    std::uint64_t stateLoad = 0;  ///< address
    ProgramNeeds codes;
    /// What the kernel has set aside for programs of its kind, by the word of their record.
    const Zarn::ZarnSpillDesc* spill = nullptr;
    /// Of commands of an indirect command buffer: address of the program that runs before, for what
    /// they take from their pass.
    std::uint64_t passProgram = 0;
    friend bool operator==(const ProgramStart&, const ProgramStart&) = default;
};

/// Fills the registers of `launch`. None when nobody stands in for the program. Whatever is wrong
/// is reported to `record` and thrown as a `LaunchFault`.
std::shared_ptr<const StandIn> startProgram(RecordCheck& record, Launch& launch,
                                            const ProgramStart& program);

/// Does work in which programs run. False when something was wrong, which ends it and is reported.
bool playPrograms(RecordCheck& record, const std::function<void()>& work);

/// What is wrong where the work of such a program would be missing.
inline constexpr const char* unplayed = "nobody here does the work of this program";

/// What a program or its launch reads. Never null: a fault ends the launch.
const std::uint8_t* launchMemory(RecordCheck& record, std::uint64_t address, std::uint64_t size,
                                 const char* what);

}  // namespace platform::gpu
