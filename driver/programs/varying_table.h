/// What the rasterizer gives to a program that shades pixels: for each input, where it comes from
/// and how it is interpolated. Written into GPU memory once for each choice of the vertex that
/// gives the value of flat inputs, so that a draw only picks an address.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "driver/resources/heap.h"

namespace Zarn {

struct CompiledProgram;

/// Where the outputs of a vertex program lie, by name, in halves of a slot.
using VertexOutputLocations = std::map<std::string, std::uint32_t, std::less<>>;

class ProgramVaryingTable {
public:
    /// Programs of the driver find their inputs in fixed slots; all others, where a vertex function
    /// has its outputs.
    enum class Outputs : std::uint8_t { ofFunction, inFixedSlots };

    /// None when the image contradicts itself.
    static std::unique_ptr<ProgramVaryingTable> make(Heap& heap, const CompiledProgram& program,
                                                     Outputs outputs = Outputs::ofFunction);
    /// The same table with memory of its own, for whoever wants to patch it.
    std::unique_ptr<ProgramVaryingTable> clone() const;
    /// For a vertex function whose outputs lie elsewhere. Only before the GPU knows the table.
    void patch(const VertexOutputLocations& locations);

    /// 0 without inputs. `provokingVertexMode`: 0 to 2.
    std::uint64_t address(unsigned provokingVertexMode) const {
        return _memory.gpuAddress() + provokingVertexMode * _blockBytes;
    }
    const HeapBuffer& memory() const { return _memory; }
    /// Inputs of the one or two lists in each block, in the order in which they lie there.
    std::array<std::uint32_t, 2> counts{};

private:
    struct List;  ///< the inputs of one part of a program
    struct NamedInput {
        std::string name;      ///< of the output that it is
        std::uint32_t offset;  ///< in a block
        std::uint32_t firstSlot;
    };
    static constexpr unsigned blocks = 3;  ///< one for each provoking-vertex mode

    ProgramVaryingTable(Heap& heap, const std::vector<List>& lists);
    std::uint8_t* word(unsigned provokingVertexMode, std::uint32_t offset) const {
        return _memory.cpuAddress() + provokingVertexMode * _blockBytes + offset;
    }

    Heap& _heap;
    std::uint32_t _blockBytes = 0;
    HeapBuffer _memory;
    std::vector<NamedInput> _named;
};

}  // namespace Zarn
