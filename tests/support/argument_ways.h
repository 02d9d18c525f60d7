/// Programs that find their memory in many ways: bound to them, through an address that their
/// state-load program reads for them, or in the table of the functions that are linked to them. And
/// the memory itself, beside what the same steps leave on the CPU.
#pragma once

#include <array>
#include <cstdint>
#include <cstring>
#include <random>
#include <sstream>
#include <string>
#include <vector>

#include "driver/device/device.h"
#include "driver/programs/program_metadata.h"
#include "platform/gpu/stand_in.h"
#include "platform/tellan/reply_image.h"
#include "platform/tellan/tlq_function.h"
#include "tests/device/new_device.h"
#include "tests/support/commit_and_wait.h"

namespace Zarn {

enum class Way : std::uint32_t { bound, byAddress, byFunction, inArguments };

/// `data[i] = data[i] * 3 + value + constant`, for all numbers of a piece of memory.
struct WayProgram {
    static constexpr std::uint32_t numbers = 64;
    static constexpr std::uint32_t dataSlot = 0, valuesSlot = 1, argumentsSlot = 2, slotCount = 3;
    /// In an argument buffer, which the program itself does not see.
    struct Arguments {
        std::uint64_t data, values;
        std::uint32_t value, padding[3];
    };

    Way data, values;
    std::uint32_t constant;
    std::uint32_t globalsSlot;          ///< of the stage
    std::uint64_t constantAddress = 0;  ///< once there is a pipeline

    bool calls() const { return data == Way::byFunction || values == Way::byFunction; }
    void run(platform::gpu::Launch& launch) const;
    /// It refers to this program. `name` has to be its own.
    platform::FunctionDescription describe(const std::string& name) const;
    /// None unless it calls one. That function does nothing: its caller stands in for both.
    Ref<TLQLinkedFunctions> linkedFunctions(ZarnFenworDevice& device,
                                            const std::string& name) const;

private:
    static constexpr std::uint32_t firstRegister = 64;  ///< behind what is bound
};

class WayMemory {
public:
    WayMemory(const Ref<ZarnFenworDevice>& device, std::uint32_t seed);

    std::uint64_t below(std::uint64_t end) { return random() % end; }
    /// A program has run: which pieces it had, and what it found as arguments.
    struct Step {
        const WayProgram* program;
        std::uint32_t data, values;
        std::uint64_t arguments;  ///< their offset
    };
    /// Any pieces, and their change on the CPU.
    Step step(const WayProgram& program);
    /// Begins anew with arguments; the GPU is done with the last ones.
    void beginRound();
    bool isEqual() const;

    /// Calls `use(resource, is written)` or `useHeap()` for what has no slot. What lies in the heap
    /// need not be named to be read.
    template <class Use, class UseHeap>
    void declare(const Step& step, Use&& use, UseHeap&& useHeap) const {
        if (step.program->data == Way::byAddress) use(pieces[step.data], true);
        if (step.program->values != Way::byAddress) return;
        step.values < heapPieces ? useHeap() : use(pieces[step.values], false);
    }
    /// For commands, which bind what they like, and for what is always resident.
    template <class Use>
    void declareAll(Use&& use) const {
        for (const auto& piece : pieces) use(piece, true);
        use(arguments, false);
    }
    /// In version 4, with all the memory resident. False when it does not end.
    bool run(GantrelTellanDevice& device, GantrelTellan4CommandBuffer& commandBuffer) const {
        const auto queue = device.newTLQ4CommandQueue();
        const auto resident = device.newResidencySetWithDescriptor(nullptr);
        declareAll([&](const auto& buffer, bool) { resident->addAllocation(buffer.get()); });
        resident->commit();
        queue->addResidencySet(resident.get());
        return commitAndWait(device, *queue, commandBuffer);
    }
    /// Calls `bind(slot, buffer, offset)` with what the program has slots for.
    template <class Bind>
    void bind(const Step& step, Bind&& bind) const {
        const auto isBound = [](Way way) { return way == Way::bound || way == Way::byFunction; };
        if (isBound(step.program->data)) bind(WayProgram::dataSlot, pieces[step.data], 0);
        if (isBound(step.program->values)) bind(WayProgram::valuesSlot, pieces[step.values], 0);
        bind(WayProgram::argumentsSlot, arguments, step.arguments);
    }

    std::mt19937 random;
    std::ostringstream text;
    Ref<_TLQHeap> heap;
    std::vector<Ref<GantrelTellanBuffer>> pieces;  ///< the first ones lie in the heap
    Ref<GantrelTellanBuffer> arguments;

private:
    static constexpr std::uint32_t heapPieces = 3, otherPieces = 3;

    std::vector<std::array<std::uint32_t, WayProgram::numbers>> _expected;
    std::uint64_t _nextArguments = 0;
};

}  // namespace Zarn
