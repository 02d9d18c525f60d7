/// One draw of an indirect command buffer, filled in by the CPU: the stream that a pass calls, the
/// state that it points to, and the arguments of its programs.
#pragma once

#include <cstdint>

#include "driver/indirect/command_buffer.h"
#include "driver/resources/buffer_place.h"

// Writes one draw straight into the memory of its buffer: the private accessors turn a section and
// the command's number into a place there, and the setters and draws work on those places. Holding
// such an object costs no copy of the command.
class ZarnFenworFamilyIndirectRenderCommand final : public GantrelTellanIndirectRenderCommand {
public:
    // The buffer must have draws, since the result of renderCommands() is dereferenced without a
    // test. The index is stored as given and not checked here.
    ZarnFenworFamilyIndirectRenderCommand(ZarnFenworFamilyIndirectCommandBuffer& buffer,
                                          std::uint32_t index)
        : _buffer(&buffer), _commands(*buffer.renderCommands()), _index(index) {}

    /// Has no effect where the pipeline is inherited. With one that was made without support for
    /// this, the command draws nothing.
    void setRenderPipelineState(_TLQRenderPipelineState* pipeline) override;

    // What the buffer was not made for, an index or a kind of draw, is reported.

#define BUFFER(Stage)                                                          \
    void set##Stage##Buffer(GantrelTellanBuffer* buffer, std::uint64_t offset, \
                            std::uint64_t index) override;                     \
    std::uint64_t get##Stage##BufferAddressAtIndex(std::uint64_t index) const override;
    // Each use declares a pair for one stage, here setVertexBuffer and
    // getVertexBufferAddressAtIndex. The macro is undefined right after the four stages so that
    // its short name does not reach files that include this one.
    BUFFER(Vertex)
    BUFFER(Fragment)
    BUFFER(Object)
    BUFFER(Mesh)
#undef BUFFER
    void setVertexBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset,
                         std::uint64_t attributeStride, std::uint64_t index) override;
    // The result is signed, although setVertexBuffer takes the stride as an unsigned number.
    std::int64_t getVertexAttributeStrideAtIndex(std::uint64_t index) const override;
    void setObjectThreadgroupMemoryLength(std::uint64_t length, std::uint64_t index) override;
    std::uint64_t getObjectThreadgroupMemoryLengthAtIndex(std::uint64_t index) const override;
    void setToolsDispatchBufferSPI(std::uint64_t address, std::uint64_t index,
                                   std::uint64_t stages) override;

    void drawPrimitives(std::uint64_t type, std::uint64_t vertexStart, std::uint64_t vertexCount,
                        std::uint64_t instanceCount, std::uint64_t baseInstance) override;
    // baseVertex is signed and is added to each index that is read: with a base of -2, index 5
    // fetches vertex 3.
    void drawIndexedPrimitives(std::uint64_t type, std::uint64_t indexCount,
                               std::uint64_t indexType, GantrelTellanBuffer* indexBuffer,
                               std::uint64_t indexBufferOffset, std::uint64_t instanceCount,
                               std::int64_t baseVertex, std::uint64_t baseInstance) override;
    void drawPatches(std::uint64_t controlPoints, std::uint64_t patchStart,
                     std::uint64_t patchCount, GantrelTellanBuffer* patchIndexBuffer,
                     std::uint64_t patchIndexBufferOffset, std::uint64_t instanceCount,
                     std::uint64_t baseInstance, const TLQTessellationFactors& factors) override;
    void drawIndexedPatches(std::uint64_t controlPoints, std::uint64_t patchStart,
                            std::uint64_t patchCount, GantrelTellanBuffer* patchIndexBuffer,
                            std::uint64_t patchIndexBufferOffset,
                            GantrelTellanBuffer* controlPointIndexBuffer,
                            std::uint64_t controlPointIndexBufferOffset,
                            std::uint64_t instanceCount, std::uint64_t baseInstance,
                            const TLQTessellationFactors& factors) override;
    void drawMeshThreadgroups(TLQSize threadgroups, TLQSize threadsPerObjectThreadgroup,
                              TLQSize threadsPerMeshThreadgroup) override;
    void drawMeshThreads(TLQSize threads, TLQSize threadsPerObjectThreadgroup,
                         TLQSize threadsPerMeshThreadgroup) override;
    void reset() override;

    std::uint64_t getCommandType() const override;
    std::uint64_t getPipelineStateUniqueIdentifier() const override;
    // This and the other argument getters answer by value, so a later draw or reset does not
    // change a result already handed out.
    _TLQIndirectDrawArguments drawArguments() const override;
    _TLQIndirectDrawIndexedArguments drawIndexedArguments() const override;
    _TLQIndirectDrawPatchesArguments drawPatchesArguments() const override;
    _TLQIndirectDrawIndexedPatchesArguments drawIndexedPatchesArguments() const override;
    _TLQIndirectTessellationFactorArguments getTessellationFactorArguments() const override;
    _TLQIndirectDrawMeshArguments drawMeshThreadgroupsArguments() const override;
    _TLQIndirectDrawMeshArguments drawMeshThreadsArguments() const override;

private:
    using Section = Zarn::IndirectSection;

    // The header belongs to the whole buffer, not to this draw: no index goes into it.
    const Zarn::IndirectRenderHeader& header() const { return _commands.header; }
    std::uint8_t* record(Section section) const { return _commands.memory.record(section, _index); }
    template <class Record>
    Record& at(Section section) const {
        // Gives a writable reference although the method is const, because the records lie outside
        // this object. The caller must name the type that the section really holds; nothing here
        // checks it.
        return _commands.memory.at<Record>(section, _index);
    }
    std::uint64_t address(Section section) const {
        return _commands.memory.address(section, _index);
    }
    // An absent section is known by its address of 0. Ask this before using the record of a
    // section that not every buffer has.
    bool has(Section section) const { return address(section) != 0; }
    std::uint64_t* buffer(Section table, std::uint32_t count, std::uint64_t index) const;
    std::uint32_t* attributeStride(std::uint64_t index) const;

    void startProgram(Section stateLoads, std::uint32_t branchOffset,
                      const Zarn::BranchInstruction& branch);
    // Draw appears in no parameter, so each call has to spell it out, as in hasRoomFor<Draw>().
    template <class Draw>
    bool hasRoomFor() const;
    std::uint32_t beginStream(std::uint64_t primitiveType, bool launches);
    template <class Draw>
    void finishStream(std::uint32_t end, const Draw& draw);
    // The vertex is signed to take the negative baseVertex that an indexed draw allows.
    void setDrawBase(std::int64_t vertex, std::uint64_t instance);
    void draw(const Zarn::Patches& patches, Zarn::PatchDraw draw,
              const TLQTessellationFactors& factors);
    void drawMesh(const Zarn::IndirectMeshSize& size);
    // Draw is deduced from nothing, so the caller names it, and it must be the type of the draw
    // that was recorded. The result is a copy of the words.
    template <class Draw>
    Draw drawWords() const;

    // Keeps the buffer alive as long as the command, which _commands depends on: that is a plain
    // reference to what the buffer handed out.
    const Ref<ZarnFenworFamilyIndirectCommandBuffer> _buffer;
    const Zarn::IndirectRenderCommandBufferGen4& _commands;
    // Fixed for life. Together with the reference above it rules out assigning one command to
    // another; a different draw needs a new object.
    const std::uint32_t _index;
};

/// All draws of a buffer, by their number.
class ZarnFenworFamilyIndirectRenderCommandEncoder final : public _TLQIndirectRenderCommandEncoder {
public:
    /// False for a buffer without draws.
    bool initWithBuffer(GantrelTellanIndirectCommandBuffer* buffer);
    // Call only after initWithBuffer has answered true: a command is built from a buffer and
    // dereferences its draws at once.
    Ref<GantrelTellanIndirectRenderCommand> objectAtIndexedSubscript(std::uint64_t index) override;

private:
    Ref<ZarnFenworFamilyIndirectCommandBuffer> _buffer;
};
