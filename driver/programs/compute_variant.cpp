#include "driver/programs/compute_variant.h"

#include <algorithm>
#include <cstring>

#include "driver/common/bits.h"
#include "driver/compiler/compile_program.h"
#include "driver/device/device.h"
#include "driver/programs/state_tokens.h"

namespace Zarn {
namespace {

using Argument = DriverArgumentOffset;

/// What the driver tells a kernel about its dispatch.
constexpr ValueSource dispatchValues[] = {
    {32, Argument::driver, 0, 13, 1, 27},    // threads of the grid
    {33, Argument::driver, 0, 14, 1, 28},    //
    {34, Argument::driver, 0, 15, 1, 29},    //
    {35, Argument::driver, 0, 7, 1, 21},     // of a threadgroup
    {36, Argument::driver, 0, 8, 1, 22},     //
    {37, Argument::driver, 0, 9, 1, 23},     //
    {38, Argument::driver, 0, 4, 1, 18},     // threadgroups of the grid
    {39, Argument::driver, 0, 5, 1, 19},     //
    {40, Argument::driver, 0, 6, 1, 20},     //
    {42, Argument::driver, 0, 470, 1, 32},   //
    {43, Argument::driver, 1, 474, 1, 34},   // where the threadgroup memory of an argument lies
    {44, Argument::driver, 0, 16, 2, 30},    //
    {45, Argument::driver, 0, 10, 1, 24},    // threads of a threadgroup, and of its first two
    {46, Argument::driver, 0, 11, 1, 25},    // dimensions, to divide by the latter
    {47, Argument::driver, 0, 12, 1, 26},    // to divide by the first dimension
    {58, Argument::driver, 0, 471, 1},       //
    {64, Argument::driver, 0, 18, 2},        // address of the values themselves
    {72, Argument::driver, 0, 20, 3, 12},    // region of the stage input
    {73, Argument::driver, 0, 23, 3, 15},    //
    {84, Argument::driver, 0, 473, 1},       //
    {94, Argument::driver, 0, 3, 1, 33},     //
    {111, Argument::driver, 0, 472, 1, 69},  //
    {118, Argument::driver, 0, 26, 2},       //
    {119, Argument::driver, 0, 28, 2},       //
    {120, Argument::driver, 0, 0, 0},        //
};
constexpr std::uint32_t kindThreadgroupMemory = 43, mostThreadgroupArguments = 35;

/// The same for hardware blits, out of `BlitComputeDriverTable`.
constexpr ValueSource blitValues[] = {
    {13, Argument::driver, 0, 28, 1},   //
    {35, Argument::driver, 0, 3, 1},    // threads of a threadgroup
    {36, Argument::driver, 0, 4, 1},    //
    {37, Argument::driver, 0, 5, 1},    //
    {43, Argument::driver, 0, 30, 1},   //
    {51, Argument::driver, 0, 24, 2},   // addresses of source and destination
    {52, Argument::driver, 0, 26, 2},   //
    {67, Argument::driver, 0, 15, 1},   // texels of a row in a buffer
    {69, Argument::driver, 0, 10, 1},   // first texel of the source
    {71, Argument::driver, 0, 17, 1},   // slice of the source
    {77, Argument::driver, 0, 16, 1},   // level
    {86, Argument::driver, 0, 11, 1},   // first texel of the destination
    {87, Argument::driver, 0, 18, 1},   // slice of the destination
    {88, Argument::driver, 0, 12, 1},   // texel of the first thread
    {89, Argument::driver, 0, 19, 1},   // scale
    {90, Argument::driver, 0, 20, 1},   //
    {91, Argument::driver, 0, 21, 1},   //
    {101, Argument::driver, 0, 14, 1},  // elements, or size of the region
    {102, Argument::driver, 0, 13, 1},  //
    {111, Argument::driver, 0, 29, 1},  // threadgroup memory
};

constexpr ProgramStage dispatches{ProgramType::compute, ArgumentTables::userComputeLayout,
                                  computeArguments, dispatchValues};
constexpr ProgramStage hardwareBlits{ProgramType::compute, ArgumentTables::blitComputeLayout,
                                     blitComputeArguments, blitValues};

/// In front of the entry of every program: where it goes when the GPU takes up a command again that
/// it had put aside, and where it goes to be put aside.
struct ContextSwitchBranches {
    BranchInstruction restore, save;
};
static_assert(sizeof(ContextSwitchBranches) == 12);

/// Of 4 bytes, in threadgroup memory.
std::uint32_t threadgroupWords(const ProgramTables& tables) { return tables.root.table(3).u32(2); }

}  // namespace

std::unique_ptr<ComputeProgramVariant> ComputeProgramVariant::clone() const {
    return make(device, nullptr, _request, this);
}

std::unique_ptr<ComputeProgramVariant> ComputeProgramVariant::make(
    Device& device, Ref<platform::Data> image, const Request& request,
    const UserProgramVariant* original) {
    KernelParts parts(device, std::move(image), request, original);
    if (!parts) return nullptr;
    return std::unique_ptr<ComputeProgramVariant>(new ComputeProgramVariant(parts));
}

ComputeProgramVariant::KernelParts::KernelParts(Device& owner, Ref<platform::Data> data,
                                                const Request& programRequest,
                                                const UserProgramVariant* original)
    : ProgramParts(owner, std::move(data), programRequest,
                   programRequest.forHardwareBlits ? hardwareBlits : dispatches, original) {}

ComputeProgramVariant::KernelParts::operator bool() const {
    if (!ProgramParts::operator bool()) return false;
    const auto& tables = program->tables;
    const auto& values = program->bindings.values;
    return tables.entryOffset >= sizeof(ContextSwitchBranches) &&
           threadgroupWords(tables) <= localMemoryOfCore / 4 &&
           tables.program.u32(ProgramField::threadMemoryBytes) <= localMemoryOfCore &&
           tables.program.u32(ProgramField::simdGroupMemoryBytes) <= localMemoryOfCore &&
           std::none_of(values.begin(), values.end(), [](const auto& value) {
               return value.kind == kindThreadgroupMemory && value.slot >= mostThreadgroupArguments;
           });
}

ComputeProgramVariant::ComputeProgramVariant(KernelParts& parts, std::uint32_t outputBytes)
    : UserProgramVariant(parts), _request(parts.request) {
    const auto& program = *parts.program;
    branchToContextSwitch();
    // The whole dispatch leads there, whether the program has that argument itself or not.
    if (readsWholeDispatch()) arguments.used.buffers.add(ComputeSlot::stageInRegion);
    const auto needs = program.tables.root.table(3);
    const auto memory = 4 * threadgroupWords(program.tables) + outputBytes;
    threadgroupMemory = roundUp(memory, 16);
    staticThreadgroupMemory =
        roundUp(program.tables.program.u32(ProgramField::threadgroupBytes), 16);
    for (const auto& value : program.bindings.values) {
        if (value.kind == kindThreadgroupMemory) threadgroupArguments.push_back(value.slot);
    }

    const auto compute = program.tables.loadRoot.table(3);
    limitThreads(compute.u32(4));
    residentThreads = Zarn::residentThreads(loadState.needs().temporaries);
    acceptsAnyThreadgroupSize = compute.flag(3);
    reflection = {needs.flag(3), compute.flag(2), compute.flag(1), compute.flag(5)};
    if (!program.reply.secondMetadata()) {
        const auto architecture = program.tables.architectureRoot.table(0);
        imageBlockSampleSize = architecture.u32(0);
        allowsThreadgroupShapes = architecture.flag(1);
    }

    loadState.finish(memory);
    const bool customBorderColors = _request.customBorderColors;
    patchPipelineParams(launch.header, launch.program, loadState.encoder, uniformRegisters,
                        customBorderColors);
    if (const auto& indirect = loadState.executeIndirect) {
        patchPipelineParams(executeIndirectLaunch.header, executeIndirectLaunch.program,
                            indirect->encoder, indirect->uniformRegisters, customBorderColors);
    }
}

void ComputeProgramVariant::branchToContextSwitch() {
    const auto& programs = device.compiler->utilityPrograms;
    const ContextSwitchBranches branches{BranchInstruction(programs.contextRestore),
                                         BranchInstruction(programs.contextSave)};
    std::memcpy(code.text.cpuAddress() + entryOffset - sizeof branches, &branches, sizeof branches);
}

void ComputeProgramVariant::limitThreads(std::uint32_t declared) {
    declaredThreads = declared;
    maximumThreads = declared ? std::min(declared, mostThreadsOfThreadgroup)
                              : threadLimit(loadState.needs().temporaries);
}

void ComputeProgramVariant::updateWithRuntimeState(const DynamicLoader::RuntimeState& linked) {
    require(linked);
    const auto& bindings = linked.globalBindingTableLayout.bindings;
    SlotMask{{bindings.threadgroupBuffers, 0}}.each([&](std::uint32_t argument) {
        const auto end = threadgroupArguments.end();
        if (argument < mostThreadgroupArguments &&
            std::find(threadgroupArguments.begin(), end, argument) == end) {
            threadgroupArguments.push_back(argument);
        }
    });
    launch.header.set<LaunchHeader::SamplerCode>(samplerCode(linked));
}

}  // namespace Zarn
