/// Render targets for fragment programs that were compiled without knowing them: such programs call
/// functions to read and write pixels. A pipeline chooses them once its targets are known, and
/// links them; pipelines with equal targets share them.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "driver/hardware/builtin_state.h"
#include "driver/hardware/framebuffer_access.h"
#include "driver/programs/dynamic_library.h"
#include "platform/runtime/mutex.h"

namespace Zarn {

class FragmentProgramVariant;
struct SpecializableRenderPipelineState;

/// What the compiler has made so far. A device has one; any thread may ask it.
class StatelessPSODynamicLibraries {
public:
    struct Library {
        std::shared_ptr<DynamicLibrary> code = {};  ///< none when it cannot be compiled
        // Of the target's units, a bit for each.
        std::uint32_t unitsRead = 0, unitsWritten = 0;
    };
    /// `error` says why there is none.
    Library getStatelessPSODynamicLibrary(Device& device, const FramebufferFunction& function,
                                          std::string& error);

private:
    using Words = std::array<std::uint32_t, sizeof(FramebufferFunction) / 4>;
    platform::Mutex _lock;
    std::map<Words, Library> _libraries;
};

/// Of one pipeline.
struct FramebufferLinkage {
    /// `targets`: nothing is open any more. None, and why, when a function cannot be compiled.
    static std::shared_ptr<const FramebufferLinkage> make(
        const FragmentProgramVariant& program, const SpecializableRenderPipelineState& targets,
        std::string& error);

    /// Places the libraries, each once, and says where their functions are.
    bool place(std::vector<std::shared_ptr<const DynamicLibraryCode>>& libraries,
               DylibBuiltinState::MainBuiltinPsoState& state, std::string& error) const;
    /// Render passes may still decide what lies where.
    bool isCompletedByPass() const;

    struct Function {
        std::shared_ptr<DynamicLibrary> library = {};  ///< none when the program needs none
        std::string name = {};
    };
    std::array<Function, 16> functions;  ///< reading and writing, for each target
    _CorvicDrawBufferState drawBuffers;
    std::uint32_t targetsRead = 0, targetsWritten = 0;  ///< four bits each

private:
    bool add(const FragmentProgramVariant& program, const FramebufferFunction& function,
             unsigned target, std::string& error);
};

}  // namespace Zarn
