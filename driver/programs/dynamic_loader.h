/// Links a program with the dynamic libraries that it uses: finds every symbol that one has and
/// another needs, writes their addresses into the placed code, and sums up what the whole needs.
/// Pipelines call it while they are made, once for each stage.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <span>
#include <string>

#include "driver/hardware/builtin_state.h"
#include "driver/programs/link_info.h"
#include "platform/tellan/tlq_function.h"

class ZarnFenworFamilyDynamicLibrary;

namespace Zarn::DynamicLoader {

/// A binary that takes part.
struct ModuleInfo {
    const LinkInfo* linkInfo = nullptr;
    PlacedSections sections = {};
    bool isPreloaded = false;  ///< only those can call its functions who name them

    /// Finds the sections when it is known what the link needs. Those that other pipelines run too
    /// stay as they are: `isShared`. If they would have to hold something else here, this is called
    /// again, for others, and at last for new ones.
    std::function<void(ModuleInfo& module)> place = {};
    bool isShared = false;
};

/// What a program and everything that it can call need. A pipeline fills in what the program itself
/// needs; linking adds the rest.
struct RuntimeState {
    std::shared_ptr<const HeapBuffer> got;
    std::shared_ptr<const HeapBuffer> globalConstructors;

    std::uint32_t maxTemporaryRegisterCount = 0;
    std::uint32_t mxuOperandGPRBytes = 0, mxuAccumulatorGPRBytes = 0;

    // The program, and the deepest chain of calls from it.
    std::uint32_t maxCallStackDepth = 0;
    std::uint64_t totalSpillBufferBytes = 0;
    std::uint32_t baseSpillBufferBytes = 0, maxSpillPerFunctionBytes = 0;
    std::uint32_t maxSpillPerStatelessPSOFunctionBytes = 0;
    std::uint64_t totalIPRBufferBytes = 0;  ///< interface registers
    std::uint32_t baseIPRBufferBytes = 0, maxIPRPerFunctionBytes = 0;
    std::uint64_t maxLMSpillSize = 0, maxSGPRLMSize = 0;

    // Memory of each thread for the data of modules.
    std::uint64_t tlsAllocSize = 0;
    std::uint64_t totalTLSSize = 0;  ///< with that of the program itself
    std::uint32_t globalConstructorCount = 0;

    std::uint32_t rayIFBPayloadVariants = 0;
    bool hasSideEffects = false, usesDPG = false, readsTGSRs = false;
    bool requiresBuiltinState = false, hasTextureStores = false;
    std::uint64_t gotSize = 0;
    std::uint32_t maxTPTGFromDylibs = 1024;  ///< threads of a threadgroup

    struct GlobalBindingTableLayout {
        /// Samplers of linked code follow those of the program.
        std::uint32_t samplerStateRegistersCount = 0;
        GlobalBindings bindings;
    } globalBindingTableLayout;
};

/// Remembers which libraries a link used.
class DynamicLibraryFilter {
public:
    void add(const LinkInfo& library) { _used.insert(&library); }
    /// The used ones, in the same order.
    std::vector<Ref<_TLQDynamicLibrary>> newFilteredLinkedDynamicLibraries(
        const std::vector<Ref<_TLQDynamicLibrary>>& libraries) const;

private:
    std::set<const LinkInfo*> _used;
};

struct LinkOptions {
    std::uint32_t programTLSBytes = 0;  ///< that the program itself needs for each thread
    bool forIndirectCommandBuffers = false;
    const DylibBuiltinState::MainBuiltinPsoState* builtinState = nullptr;
    DynamicLibraryFilter* filter = nullptr;
};

/// `modules`: the program first, then its libraries; of two symbols with one name the first counts.
/// After a failure nothing has been placed, and `error` says why.
bool load(Device& device, std::span<const ModuleInfo> modules, RuntimeState& state,
          const LinkOptions& options = {}, std::string* error = nullptr);

/// What an application binds to symbols of a module: addresses of buffers, and constants. For new
/// sections, which `load` links afterwards.
void applySPIRelocations(const ModuleInfo& module, const TLQRelocations& relocations);

}  // namespace Zarn::DynamicLoader
