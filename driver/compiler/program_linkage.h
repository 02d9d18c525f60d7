/// What pipelines add to the programs of their stages: libraries, functions that are called through
/// pointers, and what the application binds to symbols. The same for every stage.
#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "driver/hardware/indirect_command_buffer.h"
#include "driver/programs/dynamic_library.h"
#include "driver/programs/dynamic_loader.h"
#include "driver/programs/user_variant.h"
#include "driver/resources/function_table.h"
#include "platform/gantrel/pipeline_state.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"

namespace Zarn {

class FragmentProgramVariant;
struct FramebufferLinkage;
struct SpecializableRenderPipelineState;

struct ProgramLinkage {
    /// As everything is now: pipelines link later, and again when others are made of them, while
    /// the application changes its objects. `libraries`: those that were loaded for the stage.
    static ProgramLinkage make(ZarnFenworFamilyDevice& device,
                               const std::vector<Ref<_TLQDynamicLibrary>>& libraries,
                               const TLQPipelineStage& stage, const TLQRelocations& relocations);
    /// False for a function that was not compiled by itself; then nothing can be linked.
    bool addBinaryFunctions(ZarnFenworFamilyDevice& device,
                            const std::vector<Ref<_TLQFunction>>& binaryFunctions);

    /// For fragment programs, which may have been compiled without knowing their render targets.
    /// What is open counts as it does by default. False, and why, when something cannot be
    /// compiled.
    bool chooseTargets(const FragmentProgramVariant& program,
                       const SpecializableRenderPipelineState& targets, std::string& error);

    struct Library {
        Ref<ZarnFenworFamilyDynamicLibrary> library;
        TLQRelocations relocations = {};
        Ref<_TLQFunction> function = {};  ///< for a library of one function
    };
    std::vector<Library> libraries = {};
    std::vector<Ref<_TLQFunction>> functions = {};  ///< that the compiler put into the program
    bool hasPrivateFunctions = false;
    TLQRelocations relocations = {};  ///< of the program itself
    /// None for programs that know their render targets.
    std::shared_ptr<const FramebufferLinkage> framebuffer = {};
    std::uint32_t maxCallStackDepth = 1;
    bool isCopy = false;  ///< for tools: no other pipeline runs the same code
    /// Something was not compiled for this. Only who links has to know.
    std::string refusal = {};

    /// Whether the program has to be linked.
    bool isNeededBy(const UserProgramVariant& program) const;
    /// Whether pipelines may run the same code. `bound`: what the application binds to its symbols.
    bool isShared(const TLQRelocations& bound) const { return !isCopy && bound.empty(); }
};

/// What linking gives to a program.
struct LinkedCode {
    using Program = std::shared_ptr<const UserProgramVariant>;
    using Copy = std::function<Program(const DynamicLoader::RuntimeState&)>;
    /// Links the program: itself if it can stay as it is, else the copy that others run if that is
    /// the same, else a new one. `copy` makes it, for what the link needs. None when something is
    /// missing; `error` then says what.
    Program load(const Program& program, const ProgramLinkage& linkage, const Copy& copy,
                 std::string& error);

    std::uint64_t stackBytes() const { return state.totalSpillBufferBytes + state.tlsAllocSize; }
    /// On the stacks of its threads, and in the memory that a core has for them.
    bool hasRoom(std::uint64_t stackLimit) const {
        return stackBytes() <= stackLimit && state.maxLMSpillSize <= localMemoryOfCore &&
               state.maxSGPRLMSize <= localMemoryOfCore;
    }
    /// Everything beside the program that must be resident while it runs.
    void enumResources(const std::function<void(GantrelTellanResource&)>& visit) const;

    // For tools, which know programs by the name of their stage.
    void addBinaries(const UserProgramVariant& program, const std::string& stage,
                     TLQPipelineBinaries& binaries) const;
    void appendProgramAddressTables(const UserProgramVariant& program, const std::string& stage,
                                    TLQProgramAddressTables& tables) const;

    /// What indirect commands hand to the program.
    IndirectPipelineWords indirectWords() const;

    DynamicLoader::RuntimeState state;
    /// In the order of `ProgramLinkage::libraries`.
    std::vector<std::shared_ptr<const DynamicLibraryCode>> libraries;
    std::vector<std::shared_ptr<const DynamicLibraryCode>> framebufferLibraries;
    DynamicLoader::DynamicLibraryFilter used;  ///< not all that are linked are

    /// By which tools know the program. Copies that only sampled encoders make are the same program
    /// to them.
    std::uint64_t identifierOf(const UserProgramVariant& program) const {
        return copied ? copied : program.about.uniqueIdentifier;
    }
    std::uint64_t copied = 0;  ///< of such a copy: the original's
};

/// What a pipeline comes from: tables that were made before still lead to functions in there.
class EarlierFunctions {
public:
    /// Nothing for a program without such functions.
    void add(const std::shared_ptr<const UserProgramVariant>& program,
             const ProgramLinkage& linkage, const LinkedCode& code);
    void enumResources(const std::function<void(GantrelTellanResource&)>& visit) const;

private:
    std::vector<std::shared_ptr<const UserProgramVariant>> _programs;
    std::vector<std::shared_ptr<const DynamicLibraryCode>> _libraries;
};

/// All that must be resident while a pipeline runs, each piece of memory once: encoders ask
/// whenever it is bound.
class PipelineMemory {
public:
    /// A program, or what belongs to it.
    template <class Part>
    void add(const Part& part) {
        part.enumResources([this](GantrelTellanResource& piece) { add(piece); });
    }
    void add(GantrelTellanResource& piece) {
        if (std::find(_pieces.begin(), _pieces.end(), &piece) == _pieces.end()) {
            _pieces.push_back(&piece);
        }
    }
    template <class Visitor>
    void each(Visitor&& visit) const {
        for (auto* const piece : _pieces) visit(*piece);
    }

private:
    std::vector<GantrelTellanResource*> _pieces;
};

/// See `LinkedCode::load`.
template <class Variant>
std::shared_ptr<const Variant> linkProgram(const std::shared_ptr<const Variant>& program,
                                           const ProgramLinkage& linkage, LinkedCode& code,
                                           std::string& error) {
    const auto copy = [&](const DynamicLoader::RuntimeState& linked) {
        std::shared_ptr<Variant> own = program->clone();
        own->updateWithRuntimeState(linked);
        return own;
    };
    return std::static_pointer_cast<const Variant>(code.load(program, linkage, copy, error));
}

/// What applications hold for the functions that a program may call through pointers.
class FunctionHandles {
public:
    FunctionHandles() = default;
    FunctionHandles(const UserProgramVariant& program, const ProgramLinkage& linkage,
                    const LinkedCode& code, const TLQHeld<GantrelTellanDevice>& device);

    /// None for a function that is not linked to the program.
    Ref<_TLQFunctionHandle> find(_TLQFunction* function) const;
    /// Only for functions that the compiler put into the program.
    Ref<_TLQFunctionHandle> find(const std::string& name) const;
    bool haveAll(const std::vector<Ref<_TLQFunction>>& functions) const;
    /// For a pipeline that is made of another one: both have the code of its functions, and one
    /// handle for each. `added`: is other code now. So is what holds places in the memory of a
    /// thread, or of bindings, which the new pipeline may have laid out in another way.
    void keep(const FunctionHandles& earlier, const std::vector<Ref<_TLQFunction>>& added);
    /// For tables with functions of `original`: what a copy of the program has in their place.
    ZarnFenworFamilyVisibleFunctionTable::HandleMap inPlaceOf(
        const FunctionHandles& original) const;

private:
    std::vector<Ref<_TLQFunction>> _functions;
    std::vector<Ref<_TLQFunction>> _linkedAlone;  ///< their code is only right in this pipeline
    std::unordered_map<Ref<_TLQFunction>, Ref<ZarnFenworFamilyFunctionHandle>> _handles;
};

/// Tables of such functions, for a pipeline and one of its stages: 0 for compute, else as the API
/// names them. None without a descriptor, for several stages at once, or without memory.
Ref<ZarnFenworFamilyVisibleFunctionTable> newVisibleFunctionTable(
    _TLQPipelineState& pipeline, std::shared_ptr<FunctionTableSet> tables,
    const TLQVisibleFunctionTableDescriptor* descriptor, std::uint64_t stage);
Ref<GantrelTellanIntersectionFunctionTable> newIntersectionFunctionTable(
    const Ref<GantrelTellanVisibleFunctionTable>& functions);

}  // namespace Zarn
