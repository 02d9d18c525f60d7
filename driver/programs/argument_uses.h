/// What a program uses of everything that is bound to its stage. It is known once, when the program
/// has been read, and grows when functions are linked to it. What must be resident, what orders
/// launches, and which arguments a draw must emit again all follow from this.
#pragma once

#include <cstdint>

#include "driver/common/slot_mask.h"
#include "driver/programs/argument_layouts.h"
#include "driver/programs/binding_remap.h"
#include "driver/programs/program_metadata.h"

namespace Zarn {

/// Whether values of that kind say something of the buffer in their slot.
bool describesBuffer(std::uint32_t valueKind);

/// Slots of the argument tables, by class of resource.
struct ArgumentMask {
    SlotMask buffers = {}, textures = {}, samplers = {};
    SlotMask flags = {};  ///< a bit for each group of the driver's values

    constexpr bool any() const { return (buffers | textures | samplers | flags).any(); }
    constexpr ArgumentMask& operator|=(const ArgumentMask& other) {
        buffers |= other.buffers;
        textures |= other.textures;
        samplers |= other.samplers;
        flags |= other.flags;
        return *this;
    }
    friend constexpr ArgumentMask operator&(const ArgumentMask& a, const ArgumentMask& b) {
        return {a.buffers & b.buffers, a.textures & b.textures, a.samplers & b.samplers,
                a.flags & b.flags};
    }
};

/// Every draw looks at what is written and what is used: those lie in one cache line.
struct alignas(64) ArgumentUses {
    ArgumentUses() = default;
    ArgumentUses(const ArgumentTableLayout& layout, const ProgramTables& tables,
                 const ProgramBindingsAndDMAList& bindings, const ProgramBindingRemap& remap);

    SlotMask buffersWritten, texturesWritten;
    /// In any way: also what is only read before the program starts, on the way to something else,
    /// and what the program has no more of than an address or a name.
    ArgumentMask used;
    ArgumentMask bound;   ///< addresses and states that the program gets
    ArgumentMask valued;  ///< of which the driver tells it something

    /// Functions bind these too. Nobody knows which of them they write.
    void addGlobals(const GlobalMasks& masks, const MemoryWrites& writes);

    /// That a record may have to learn of them: a texture can come with two others.
    std::uint32_t mostResources() const { return used.buffers.count() + 3 * used.textures.count(); }

private:
    void addTextures(const ArgumentTableLayout& layout, const ProgramBindingsAndDMAList& bindings);
    void addSamplers(const ArgumentTableLayout& layout, const ProgramBindingsAndDMAList& bindings);
    void addBuffers(const ArgumentTableLayout& layout, const ProgramBindingsAndDMAList& bindings);
    void addValue(const ProgramBinding& value);
    void addNamedTextures(const ProgramTables& tables);
};

}  // namespace Zarn
