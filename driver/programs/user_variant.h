/// A program of an application. Pipelines link it with others: if that changes it, they take a copy
/// of their own, which nobody else has seen yet, link that, and only then share it.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "driver/programs/argument_gathering.h"
#include "driver/programs/dynamic_loader.h"
#include "driver/programs/program_description.h"
#include "driver/programs/program_variant.h"
#include "driver/submission/spill_info.h"
#include "platform/runtime/value.h"

namespace Zarn {

struct ProgramRequest {
    std::string label = {};
    bool customBorderColors = false;
    bool forIndirectCommandBuffers = false;
    bool forHardwareBlits =
        false;  ///< compute programs whose launches have the driver's blit tables
    ArgumentLayouts layouts = {};
};

class UserProgramVariant;

/// What all copies of a program have in common.
struct ProgramOrigin {
    DynamicLoader::LinkInfo linkInfo;
    DynamicLoader::LastLinked<UserProgramVariant> lastLinked;
    const ProgramDescription description;
    const Ref<platform::Data> image;  ///< for tools; none unless the device keeps it

    ProgramOrigin(const CorvicDeserializedReply& reply, Ref<platform::Data> shownImage)
        : description(reply), image(std::move(shownImage)) {}
};

/// What a variant is made from. It lives while the variant is made.
struct ProgramParts {
    /// `original`: what to make a copy of, in place of the image. `auxiliary`: see `ProgramTables`.
    ProgramParts(Device& device, Ref<platform::Data> image, const ProgramRequest& request,
                 const ProgramStage& stage, const UserProgramVariant* original,
                 bool auxiliary = false);
    ProgramParts(const ProgramParts&) = delete;
    ProgramParts& operator=(const ProgramParts&) = delete;

    /// False when the image breaks its own structure.
    explicit operator bool() const { return program && arguments && origin; }

    Device& device;
    const ProgramRequest& request;
    const ProgramStage& stage;
    const Ref<platform::Data> image;
    const CorvicDeserializedReply reply;
    const std::optional<CompiledProgram> program;
    std::optional<ProgramArguments> arguments;  ///< go over to the variant
    const std::shared_ptr<const ProgramOrigin> origin;

private:
    std::shared_ptr<const ProgramOrigin> originOf(const UserProgramVariant* original) const;
};

class UserProgramVariant : public ProgramVariant {
public:
    ProgramArguments arguments;
    /// Functions inside the program that it calls through pointers.
    VisibleFunctionsMap visibleFunctions;
    const bool runsFromIndirectCommandBuffers;
    /// Otherwise what it binds is not within their reach.
    const bool canRunFromIndirectCommandBuffers;

    // With everything that it calls.
    bool writesMemory;  ///< in a way that others may see
    bool usesMemory;    ///< for anything at all

    bool usesBuffer(std::uint32_t slot) const { return arguments.used.buffers.has(slot); }
    /// The most that a thread may spill, in bytes.
    std::uint32_t stackLimit() const {
        return _allowsLargeStack ? mostSpillBytesPerThread : 64 << 10;
    }
    /// For tools.
    Ref<platform::Data> binary() const;
    /// What identifies the samplers whose state the compiler fixed.
    std::vector<std::uint64_t> constantSamplers() const;
    /// `binary()` with all that a debugger needs; none unless the device keeps it.
    Ref<platform::Data> debugInfo() const { return _origin->image ? binary() : nullptr; }

    // ---- Linking

    const DynamicLoader::LinkInfo& linkInfo() const { return _origin->linkInfo; }
    const DynamicLoader::LastLinked<UserProgramVariant>& lastLinked() const {
        return _origin->lastLinked;
    }
    DynamicLoader::ModuleInfo moduleInfo() const;
    /// What the program needs by itself; the loader adds all that it calls.
    DynamicLoader::RuntimeState runtimeState(std::uint32_t maxCallStackDepth) const;
    /// A copy that is linked like this would be the same, but for the addresses that it holds.
    bool isLinkedFor(const DynamicLoader::RuntimeState& linked) const;
    /// What linked functions can ask about the pipeline, as far as the program knows it.
    virtual DylibBuiltinState::MainBuiltinPsoState builtinState() const { return {}; }
    /// Data of linked modules lie before these in the memory of a thread.
    const std::uint32_t threadDataBytes;

protected:
    explicit UserProgramVariant(ProgramParts& parts);

    /// Provides for what the program calls. Each stage adds the words that depend on it.
    void require(const DynamicLoader::RuntimeState& linked);
    /// For the program's samplers and those of all that it calls.
    std::uint64_t samplerCode(const DynamicLoader::RuntimeState& linked) const;

private:
    friend struct ProgramParts;
    /// What copies are made from. It refers to the code of this one.
    CorvicDeserializedReply reply() const { return _origin->description.replyWith(code); }

    const std::shared_ptr<const ProgramOrigin> _origin;
    GlobalMasks _linkedBindings;             ///< of the functions that it calls
    const SlotMask _buffersOfTextureStores;  ///< that linked code needs for them; of kernels only
    bool _callsTextureStores = false;        ///< or can, as it is
    const bool _customBorderColors, _allowsLargeStack;
    const std::uint32_t _samplerEnd;  ///< where samplers of linked code begin
    /// Local memory for registers that do not fit elsewhere: of threads and of SIMD groups.
    const std::uint32_t _memoryPerThread, _memoryPerSIMDGroup;
};

}  // namespace Zarn
