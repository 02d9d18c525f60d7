/// A program as encoders use it: its code in GPU memory, what it needs, and how its registers are
/// filled. A variant is complete when it has been made; nobody changes it after others can see it.
#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <string>
#include <unordered_set>

#include "driver/common/bits.h"
#include "driver/programs/load_state.h"
#include "driver/resources/heap.h"
#include "driver/submission/spill_info.h"
#include "platform/runtime/mutex.h"

namespace Zarn {

class Device;

/// A copy of the section in GPU memory; what the image does not hold is zero. Empty for an empty
/// one.
HeapBuffer placeSection(Heap& heap, const CorvicDeserializedReply::Section& section);
/// The code as it runs, for tools: by itself or, with an image, in its place there.
Ref<platform::Data> shownCode(const HeapBuffer& code, const CorvicDeserializedReply* image);

/// The sections of a program that lie in GPU memory. Common data begins as zeros.
struct ProgramCode {
    ProgramCode(const CorvicDeserializedReply& reply, Heap& codeHeap, Heap& dataHeap);

    std::uint32_t bytes() const;
    template <class Visitor>
    void each(Visitor&& visit) const {
        for (const auto* section : {&text, &textConst, &textCString, &dataCommon}) {
            if (*section) visit(*section);
        }
    }

    HeapBuffer text, textConst, textCString, dataCommon;
};

/// What tools show of a variant.
struct FunctionCompiledEventInfo {
    std::string name, label, typeName, requestHash;
    std::uint32_t identifier = 0;        ///< of the function, from the compiler
    std::uint64_t uniqueIdentifier = 0;  ///< of the variant
    std::uint64_t address = 0, size = 0;
    bool isPublic = false;  ///< told on every machine, not only where drivers are developed
};

class ProgramVariant {
public:
    virtual ~ProgramVariant();
    ProgramVariant(const ProgramVariant&) = delete;
    ProgramVariant& operator=(const ProgramVariant&) = delete;

    Device& device;
    ProgramCode code;
    ProgramVariantESLState loadState;
    const std::uint32_t entryOffset;
    const std::uint32_t uniformRegisters;
    const std::uint32_t temporaryRegisters;  ///< without those of linked functions
    const FunctionCompiledEventInfo about;
    const CompileStatistics statistics;

    std::uint32_t allocatedBytes() const;
    /// What its threads spill. Whoever runs it tells the record, which provides for that.
    SpillParamsCommon spill() const;
    /// Everything that must be resident while it runs; the same memory may come more than once.
    virtual void enumResources(const std::function<void(GantrelTellanResource&)>& visit) const;

protected:
    ProgramVariant(Device& device, const ArgumentTableLayout& layout,
                   const CompiledProgram& program, std::string label, bool executeIndirect);

private:
    /// Those that decide for how many threads there must be room: the fewer, the more threads.
    virtual std::uint32_t spillRegisters() const { return temporaryRegisters; }
};

/// The variants of a device that are alive, for tools that begin to listen late.
class CompiledVariants {
public:
    void registerVariantEventInfo(const FunctionCompiledEventInfo& variant);
    void unregisterVariantEventInfo(const FunctionCompiledEventInfo& variant);
    /// Tells of all of them again.
    void replay(bool internalInstall);

private:
    platform::Mutex _lock;
    std::unordered_set<const FunctionCompiledEventInfo*> _variants;
};

/// Threads with so many registers that a core holds at once.
constexpr std::uint32_t residentThreads(std::uint32_t temporaries) {
    constexpr std::uint32_t registerGranules = 6656, simdGroup = 64, most = 3072;
    if (temporaries == 0) return most;
    const auto threads = 2 * (registerGranules / divideUp(temporaries, 4)) / simdGroup * simdGroup;
    return std::min(threads, most);
}
inline constexpr std::uint32_t mostThreadsOfThreadgroup = 1024;
/// The same for threads with so many registers.
constexpr std::uint32_t threadLimit(std::uint32_t temporaries) {
    constexpr std::uint32_t freeTemporaries = 52;
    return temporaries <= freeTemporaries ? mostThreadsOfThreadgroup : residentThreads(temporaries);
}

}  // namespace Zarn
