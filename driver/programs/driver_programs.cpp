/*
 * Compiles three programs once in a process and copies their machine code into the heap of each
 * device that asks. The compiled bytes stay in static storage behind a lock, so a later device
 * skips the compiler and only copies. A failure is not remembered: the next call compiles again
 * from the first program.
 */
#include "driver/programs/driver_programs.h"

#include <cstring>

#include "driver/common/bits.h"
#include "driver/common/log.h"
#include "driver/compiler/compile_program.h"
#include "platform/runtime/log.h"
#include "platform/runtime/mutex.h"

namespace Zarn {
namespace {

using Code = std::vector<std::uint8_t>;

constexpr std::uint64_t codeAlignment = 64;

/// The program's code in whole units; empty when it does not compile.
Code compile(const Compiler& compiler, _CorvicStreamToken program) {
    // Stays empty on an error, and also when the text section has no bytes, since zero rounds up
    // to zero; callers take both for failure.
    Code code;
    const ProgramKey key(program);
    compiler.compileProgram(key, false, [&](const auto& reply, const auto& answer) {
        if (answer.error == TLQCompilerErrorNoError) {
            const auto text = reply.section(SectionGroup::text).bytes;
            code.assign(text.begin(), text.end());
            // 100 bytes become 128, and 128 stay as they are. The padding is zeros.
            code.resize(roundUp(code.size(), codeAlignment));
            return;
        }
        const auto line = "Zarn: " + compileErrorText(key, answer);
        platform::systemLog(platform::LogLevel::error, line);
        platform::systemLog(platform::LogLevel::info, line);
    });
    return code;
}

/// Kept for the devices that come later.
struct UtilityCode {
    Code utility, contextSave, contextRestore;

    bool compileAll(const Compiler& compiler) {
        struct Program {
            _CorvicStreamToken program;
            Code& code;
            const char* failure;
        };
        // The elements of the list are const, but code is a reference, so assigning to it fills
        // the member.
        for (auto& [program, code, failure] :
             {Program{_CorvicStreamToken::utility, utility, "Failed to compile Utility Program"},
              Program{_CorvicStreamToken::contextSave, contextSave,
                      "Failed to compile Context Save Program"},
              Program{_CorvicStreamToken::contextRestore, contextRestore,
                      "Failed to compile Context Restore Program"}}) {
            code = compile(compiler, program);
            if (!code.empty()) continue;
            logLine(
                {"zarna_device_template", __LINE__, "createUtilityProgramIfNeeded_block_invoke"},
                "%s", failure);
            return false;
        }
        return true;
    }
};

}  // namespace

bool UtilityPrograms::createUtilityProgramIfNeeded(const Compiler& compiler, Heap& heap) {
    static platform::Mutex lock;
    // Never deleted, so no destructor frees the code at process exit while a thread may still read
    // it.
    static auto& code = *new UtilityCode;
    static bool compiled = false;
    {
        // Held while compiling, so a second device waits for the result. Once compiled is true
        // nobody writes the code again, which is why the copying below needs no lock.
        std::lock_guard guard(lock);
        if (!compiled) compiled = code.compileAll(compiler);
        if (!compiled) {
            logLine({"zarna_device_template", 4541, "createUtilityProgramIfNeeded"},
                    "Failed to create utility programs");
            return false;
        }
    }
    // One block for all three. Sizes of 128, 64 and 192 give offsets 0, 128 and 192 in the order
    // of the place calls, and each start remains a multiple of 64 from the beginning.
    const auto memory = heap.allocateImpl(
        code.utility.size() + code.contextRestore.size() + code.contextSave.size(), &resource);
    auto offset = std::uint64_t(0);
    const auto place = [&](const Code& program) {
        std::memcpy(memory.cpuAddress + offset, program.data(), program.size());
        const auto address = memory.gpuAddress + offset;
        offset += program.size();
        return address;
    };
    utility = place(code.utility);
    contextRestore = place(code.contextRestore);
    contextSave = place(code.contextSave);
    return true;
}

}  // namespace Zarn
