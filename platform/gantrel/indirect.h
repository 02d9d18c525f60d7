/// Bases of argument buffers and of indirect command buffers: memory of the application that
/// programs read arguments, and the GPU reads whole commands from. What the driver does not
/// override reports "not supported".
#pragma once

#include <cstdint>

#include "platform/gantrel/resource.h"
#include "platform/tellan/tlq_error.h"
#include "platform/tellan/tlq_struct_type.h"
#include "platform/tellan/tlq_types.h"

// Declares the interface through which a driver fills and reads back memory that the GPU takes
// arguments and commands from. A layout says where arguments lie, and an encoder made with it
// writes them into the struct chosen beforehand. An indirect command buffer shares the memory of
// an ordinary buffer and hands out command objects by index, whose setters write there and whose
// getters read it back as plain structs with addresses and identifiers in place of objects. Most
// bodies are defaults that a driver overrides, while the few non-virtual ones either build on
// those overrides or fix an answer for all drivers.
class GantrelTellanAccelerationStructure;
class GantrelTellanIndirectCommandBuffer;
class _TLQComputePipelineState;
class _TLQDepthStencilState;
class _TLQRenderPipelineState;
class _TLQSamplerState;

// The parameters of a default body are there for its reader.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

// ---- Argument buffers

/// Where the arguments of a struct lie. The readers tell what was encoded at an index, in the
/// struct that begins `offset` bytes into the buffer.
class _TLQIndirectArgumentBufferLayout : public platform::Object {
public:
    // `initWithStructType` gets no device, so this has to be filled separately.
    TLQHeld<GantrelTellanDevice> device;  ///< set by whoever makes the layout

    virtual bool initWithStructType(TLQStructType* type) { return notSupported(__func__); }

    // Together with `alignment` this tells how much memory one struct needs and where it may
    // begin. The encoder has the same two questions, so that callers who hold only an encoder can
    // size a buffer.
    virtual std::uint64_t encodedLength() const { return notSupported(__func__); }
    virtual std::uint64_t alignment() const { return notSupported(__func__); }
    virtual std::uint64_t constantOffsetAtIndex(std::uint64_t index) const {
        return notSupported(__func__);
    }
    virtual bool bufferLayoutMatchesFrontEndLayout() const { return notSupported(__func__); }
    virtual std::uint64_t hashValue() const { return notSupported(__func__); }
    virtual std::uint64_t hashOffset() const { return notSupported(__func__); }
    virtual std::uint64_t hashMask() const { return notSupported(__func__); }
    virtual std::uint64_t hashSignature() const { return notSupported(__func__); }

// Each use makes one virtual reader with the same three parameters. `__func__` is evaluated inside
// the generated method, so the report carries the name of that reader and not of the macro.
#define READER(name)                                                             \
    virtual std::uint64_t name(std::uint64_t index, GantrelTellanBuffer* buffer, \
                               std::uint64_t offset) const {                     \
        return notSupported(__func__);                                           \
    }
    // The one reader here that yields an address. The others yield identifiers, also as 64-bit
    // numbers, so the compiler does not notice when the two are mixed up.
    READER(virtualAddressForBufferAtIndex)
    READER(uniqueIdentifierForTextureAtIndex)
    READER(uniqueIdentifierForSamplerAtIndex)
    READER(uniqueIdentifierForRenderPipelineAtIndex)
    READER(uniqueIdentifierForComputePipelineAtIndex)
    READER(uniqueIdentifierForIndirectCommandBufferAtIndex)
    READER(uniqueIdentifierForVisibleFunctionTableAtIndex)
    READER(uniqueIdentifierForIntersectionFunctionTableAtIndex)
    READER(uniqueIdentifierForAccelerationStructureAtIndex)
    READER(uniqueIdentifierForInstanceAccelerationStructureAtIndex)
    READER(uniqueIdentifierForPrimitiveAccelerationStructureAtIndex)
#undef READER
};

/// Writes arguments into the struct that `setArgumentBuffer` named last. Nobody keeps them alive:
/// views have to live until the GPU is done, also when encoders name their heap or a residency set.
/// One thread at a time: those that write side by side need an encoder each.
class GantrelTellanIndirectArgumentEncoder : public platform::Object {
public:
    // Both members are stored before they are tested. On false the object may hold one of the two
    // and must not be used further. The `device` field of the layout is neither set nor compared
    // here.
    bool initWithLayout(_TLQIndirectArgumentBufferLayout* layout,
                        TLQHeld<GantrelTellanDevice> device) {
        _layout = layout;
        _device = std::move(device);
        return _layout && _device;
    }

    GantrelTellanDevice* device() const { return _device.get(); }
    _TLQIndirectArgumentBufferLayout* layout() const { return _layout.get(); }
    std::string label;

    virtual std::uint64_t encodedLength() const { return notSupported(__func__); }
    virtual std::uint64_t alignment() const { return notSupported(__func__); }
    // Has to come before the setters, since those name only an index and rely on the struct chosen
    // here. To fill several structs in one buffer, call this again with the offset of the next one
    // before setting its arguments.
    virtual void setArgumentBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset) {
        notSupported(__func__);
    }
    // The pointer comes without type or length. The caller writes the constants through it and has
    // to know from the struct how many bytes belong to this index.
    virtual void* constantDataAtIndex(std::uint64_t index) { return notSupported(__func__); }
    virtual Ref<GantrelTellanIndirectArgumentEncoder> newArgumentEncoderForBufferAtIndex(
        std::uint64_t index) {
        return notSupported(__func__);
    }

    virtual void setBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset, std::uint64_t index) {
        notSupported(__func__);
    }
    // `buffers` and `offsets` run in parallel, one entry of each for every index in the range.
    virtual void setBuffers(GantrelTellanBuffer* const* buffers, const std::uint64_t* offsets,
                            TLQRange range) {
        notSupported(__func__);
    }
// Each use makes a pair: one object at one index, and an array for a range of indices. An override
// of one leaves the default of the other in place, so a driver needs both.
#define SETTERS(single, several, Class)                                                 \
    virtual void single(Class* object, std::uint64_t index) { notSupported(__func__); } \
    virtual void several(Class* const* objects, TLQRange range) { notSupported(__func__); }
    SETTERS(setTexture, setTextures, GantrelTellanTexture)
    SETTERS(setSamplerState, setSamplerStates, _TLQSamplerState)
    SETTERS(setComputePipelineState, setComputePipelineStates, _TLQComputePipelineState)
    SETTERS(setRenderPipelineState, setRenderPipelineStates, _TLQRenderPipelineState)
    SETTERS(setDepthStencilState, setDepthStencilStates, _TLQDepthStencilState)
    SETTERS(setIndirectCommandBuffer, setIndirectCommandBuffers, GantrelTellanIndirectCommandBuffer)
    SETTERS(setVisibleFunctionTable, setVisibleFunctionTables, GantrelTellanVisibleFunctionTable)
#undef SETTERS
    virtual void setAccelerationStructure(GantrelTellanAccelerationStructure* structure,
                                          std::uint64_t index) {
        notSupported(__func__);
    }

    /// Emulated: programs find the visible function table behind it.
    void setIntersectionFunctionTable(GantrelTellanIntersectionFunctionTable* table,
                                      std::uint64_t index) {
        // A null table is passed on as a null function table, so it takes the same path as any
        // other and is not called through. The write itself happens in the driver's
        // `setVisibleFunctionTable`; this method is not virtual, so that override is the place to
        // change it.
        setVisibleFunctionTable(table ? table->visibleFunctionTable() : nullptr, index);
    }
    // The arrays count from 0, the indices from `range.location`: with location 4 and length 2,
    // `tables[0]` goes to index 4 and `tables[1]` to index 5. With length 0 the array is not
    // touched, so it may be null.
    void setIntersectionFunctionTables(GantrelTellanIntersectionFunctionTable* const* tables,
                                       TLQRange range) {
        for (std::uint64_t i = 0; i < range.length; ++i) {
            // One at a time, because each entry has to be turned into its visible function table
            // first; the array itself cannot be handed to `setVisibleFunctionTables`.
            setIntersectionFunctionTable(tables[i], range.location + i);
        }
    }

private:
    // Declared before the layout so that it is destroyed after it: members go in reverse order,
    // and the layout is let go while the device is still held.
    TLQHeld<GantrelTellanDevice> _device;
    Ref<_TLQIndirectArgumentBufferLayout> _layout;
};

// ---- Indirect command buffers

/// Commands that a pass runs, when their range lies in memory.
struct TLQIndirectCommandBufferExecutionRange {
    // Two 32-bit words, location first, eight bytes in all. Since this is read from memory, order
    // and width are a format that must not change. A length of 0 runs nothing.
    std::uint32_t location = 0, length = 0;
};

struct _TLQImageBlockArguments {
    std::uint64_t width = 0, height = 0;
};
struct _TLQIndirectDispatchThreadgroupsArguments {
    // The grid is counted in threadgroups: 4 of them with 8 threads each make 32 threads along
    // that dimension.
    TLQSize threadgroupsPerGrid, threadsPerThreadgroup;
};
struct _TLQIndirectDispatchThreadsArguments {
    // The grid is counted in threads: the same 32 threads are written as 32 here, not as 4. The
    // types are separate so that the two units do not get mixed.
    TLQSize threadsPerGrid, threadsPerThreadgroup;
};

/// One command of a buffer: the setters write into its memory, the getters read it.
class GantrelTellanIndirectComputeCommand : public platform::Object {
public:
    // A getter cannot give this pointer back: what can be read later is the identifier, through
    // `getPipelineStateUniqueIdentifier`.
    virtual void setComputePipelineState(_TLQComputePipelineState* pipeline) {
        notSupported(__func__);
    }
    virtual void setKernelBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset,
                                 std::uint64_t index) {
        notSupported(__func__);
    }
    // The stride stands before the index, and all three numbers have the same type, so swapped
    // arguments compile. A class that overrides just one of the two overloads hides the other from
    // callers that go through that class, unless it brings it in with `using`. The getter for the
    // stride is signed, unlike this parameter, so that -1 can be told from a stride of 0.
    virtual void setKernelBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset,
                                 std::uint64_t attributeStride, std::uint64_t index) {
        notSupported(__func__);
    }
    virtual void setThreadgroupMemoryLength(std::uint64_t length, std::uint64_t index) {
        notSupported(__func__);
    }
    virtual void setStageInRegion(TLQRegion region) { notSupported(__func__); }
    virtual void setImageblockWidth(std::uint64_t width, std::uint64_t height) {
        notSupported(__func__);
    }
    virtual void setToolsDispatchBufferSPI(std::uint64_t address, std::uint64_t index) {
        notSupported(__func__);
    }
    // The two dispatch calls differ in the unit of their first argument, threadgroups here and
    // threads in the next. Each has its own getter below for reading the sizes back.
    virtual void concurrentDispatchThreadgroups(TLQSize threadgroups,
                                                TLQSize threadsPerThreadgroup) {
        notSupported(__func__);
    }
    virtual void concurrentDispatchThreads(TLQSize threads, TLQSize threadsPerThreadgroup) {
        notSupported(__func__);
    }
    virtual void setBarrier() { notSupported(__func__); }
    virtual void clearBarrier() { notSupported(__func__); }
    virtual void reset() { notSupported(__func__); }

    // Reads back what `setBarrier` and `clearBarrier` left. Render commands have the same three
    // methods, but there they are fixed and do nothing.
    virtual bool hasBarrier() const { return notSupported(__func__); }
    /// 0 for a command that does nothing.
    virtual std::uint64_t getCommandType() const { return notSupported(__func__); }
    virtual std::uint64_t getPipelineStateUniqueIdentifier() const {
        return notSupported(__func__);
    }
    // One address comes back, not the buffer and offset that were passed to the setter.
    virtual std::uint64_t getKernelBufferAddressAtIndex(std::uint64_t index) const {
        return notSupported(__func__);
    }
    /// -1 for none.
    virtual std::int64_t getKernelAttributeStrideAtIndex(std::uint64_t index) const {
        return notSupported(__func__);
    }
    virtual std::uint64_t getThreadgroupMemoryLengthAtIndex(std::uint64_t index) const {
        return notSupported(__func__);
    }
    virtual TLQRegion getStageInRegion() const { return notSupported(__func__); }
    virtual _TLQImageBlockArguments getImageBlockSize() const { return notSupported(__func__); }
    // Ask `getCommandType` first: the sizes mean something only for a command that was encoded
    // with the matching dispatch call.
    virtual _TLQIndirectDispatchThreadgroupsArguments dispatchThreadgroupsArguments() const {
        return notSupported(__func__);
    }
    virtual _TLQIndirectDispatchThreadsArguments dispatchThreadsArguments() const {
        return notSupported(__func__);
    }
};

struct _TLQIndirectDrawArguments {
    std::uint64_t primitiveType = 0;
    std::uint64_t vertexStart = 0, vertexCount = 0;
    std::uint64_t instanceCount = 0, baseInstance = 0;
};
struct _TLQIndirectDrawIndexedArguments {
    std::uint64_t primitiveType = 0;
    // There is no field for the offset that the draw call takes beside its index buffer, so the
    // address has to include it.
    std::uint64_t indexCount = 0, indexType = 0, indexBufferAddress = 0;
    std::uint64_t instanceCount = 0, baseInstance = 0;
    // Signed because it is added to each index and may move it down: index 5 with a base of -2
    // fetches vertex 3.
    std::int64_t baseVertex = 0;
};
struct _TLQIndirectDrawPatchesArguments {
    std::uint64_t numberOfPatchControlPoints = 0;
    std::uint64_t patchStart = 0, patchCount = 0;
    std::uint64_t patchIndexBufferAddress = 0;
    std::uint64_t instanceCount = 0, baseInstance = 0;
};
// Adds one address to the plain form. Copied into a variable of the base type, it loses that
// address, so keep the derived type where indexed patches are handled.
struct _TLQIndirectDrawIndexedPatchesArguments : _TLQIndirectDrawPatchesArguments {
    std::uint64_t controlPointIndexBufferAddress = 0;
};
struct _TLQIndirectTessellationFactorArguments {
    std::uint64_t bufferAddress = 0, instanceStride = 0;
    // Zero in a result that nobody filled in, in contrast to `TLQTessellationFactors`, where the
    // default is 1.
    float scale = 0;
};
/// The grid counts threadgroups or threads.
struct _TLQIndirectDrawMeshArguments {
    // Nothing in the struct tells which unit the grid has. That depends on the getter it came
    // from, `drawMeshThreadgroupsArguments` or `drawMeshThreadsArguments`, so code that passes it
    // on has to pass that along too.
    TLQSize grid, threadsPerObjectThreadgroup, threadsPerMeshThreadgroup;
};

/// Where the factors of a draw of patches lie.
struct TLQTessellationFactors {
    // A plain pointer: the struct does not keep the buffer alive.
    GantrelTellanBuffer* buffer = nullptr;
    std::uint64_t offset = 0, instanceStride = 0;
    // 1 leaves the factors as they lie in the buffer. With 0.5 a factor of 4 counts as 2.
    float scale = 1;
};

/// The same for a command of a render pass.
class GantrelTellanIndirectRenderCommand : public platform::Object {
public:
    virtual void setRenderPipelineState(_TLQRenderPipelineState* pipeline) {
        notSupported(__func__);
    }
// `BUFFER(Vertex)` pastes the stage into both names and gives `setVertexBuffer` and
// `getVertexBufferAddressAtIndex`. A search for the full names finds no declaration for them, only
// uses and overrides. The vertex stage has a further overload with a stride, which is written out
// below.
#define BUFFER(Stage)                                                                   \
    virtual void set##Stage##Buffer(GantrelTellanBuffer* buffer, std::uint64_t offset,  \
                                    std::uint64_t index) {                              \
        notSupported(__func__);                                                         \
    }                                                                                   \
    virtual std::uint64_t get##Stage##BufferAddressAtIndex(std::uint64_t index) const { \
        return notSupported(__func__);                                                  \
    }
    BUFFER(Vertex)
    BUFFER(Fragment)
    BUFFER(Object)
    BUFFER(Mesh)
#undef BUFFER
    virtual void setVertexBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset,
                                 std::uint64_t attributeStride, std::uint64_t index) {
        notSupported(__func__);
    }
    /// -1 for none.
    virtual std::int64_t getVertexAttributeStrideAtIndex(std::uint64_t index) const {
        return notSupported(__func__);
    }
    virtual void setObjectThreadgroupMemoryLength(std::uint64_t length, std::uint64_t index) {
        notSupported(__func__);
    }
    virtual std::uint64_t getObjectThreadgroupMemoryLengthAtIndex(std::uint64_t index) const {
        return notSupported(__func__);
    }
    /// `stages`: a mask.
    virtual void setToolsDispatchBufferSPI(std::uint64_t address, std::uint64_t index,
                                           std::uint64_t stages) {
        notSupported(__func__);
    }

    // All five parameters have the same type, so the compiler does not catch a wrong order: start
    // before count, and the instance count before the base instance.
    virtual void drawPrimitives(std::uint64_t type, std::uint64_t vertexStart,
                                std::uint64_t vertexCount, std::uint64_t instanceCount,
                                std::uint64_t baseInstance) {
        notSupported(__func__);
    }
    // `baseVertex` comes before `baseInstance` here, while `_TLQIndirectDrawIndexedArguments`
    // lists it last. Copy field by field, by name.
    virtual void drawIndexedPrimitives(std::uint64_t type, std::uint64_t indexCount,
                                       std::uint64_t indexType, GantrelTellanBuffer* indexBuffer,
                                       std::uint64_t indexBufferOffset, std::uint64_t instanceCount,
                                       std::int64_t baseVertex, std::uint64_t baseInstance) {
        notSupported(__func__);
    }
    // The factors travel with the draw but are read back apart from it: `drawPatchesArguments` has
    // no field for them, `getTessellationFactorArguments` returns them.
    virtual void drawPatches(std::uint64_t controlPoints, std::uint64_t patchStart,
                             std::uint64_t patchCount, GantrelTellanBuffer* patchIndexBuffer,
                             std::uint64_t patchIndexBufferOffset, std::uint64_t instanceCount,
                             std::uint64_t baseInstance, const TLQTessellationFactors& factors) {
        notSupported(__func__);
    }
    // Takes two index buffers, one for patches and one for control points, each followed by its
    // own offset. They have the same types, so mind the order.
    virtual void drawIndexedPatches(std::uint64_t controlPoints, std::uint64_t patchStart,
                                    std::uint64_t patchCount, GantrelTellanBuffer* patchIndexBuffer,
                                    std::uint64_t patchIndexBufferOffset,
                                    GantrelTellanBuffer* controlPointIndexBuffer,
                                    std::uint64_t controlPointIndexBufferOffset,
                                    std::uint64_t instanceCount, std::uint64_t baseInstance,
                                    const TLQTessellationFactors& factors) {
        notSupported(__func__);
    }
    virtual void drawMeshThreadgroups(TLQSize threadgroups, TLQSize threadsPerObjectThreadgroup,
                                      TLQSize threadsPerMeshThreadgroup) {
        notSupported(__func__);
    }
    virtual void drawMeshThreads(TLQSize threads, TLQSize threadsPerObjectThreadgroup,
                                 TLQSize threadsPerMeshThreadgroup) {
        notSupported(__func__);
    }
    virtual void reset() { notSupported(__func__); }

    /// 0 for a command that does nothing.
    virtual std::uint64_t getCommandType() const { return notSupported(__func__); }
    virtual std::uint64_t getPipelineStateUniqueIdentifier() const {
        return notSupported(__func__);
    }
    virtual _TLQIndirectDrawArguments drawArguments() const { return notSupported(__func__); }
    virtual _TLQIndirectDrawIndexedArguments drawIndexedArguments() const {
        return notSupported(__func__);
    }
    virtual _TLQIndirectDrawPatchesArguments drawPatchesArguments() const {
        return notSupported(__func__);
    }
    virtual _TLQIndirectDrawIndexedPatchesArguments drawIndexedPatchesArguments() const {
        return notSupported(__func__);
    }
    virtual _TLQIndirectTessellationFactorArguments getTessellationFactorArguments() const {
        return notSupported(__func__);
    }
    virtual _TLQIndirectDrawMeshArguments drawMeshThreadgroupsArguments() const {
        return notSupported(__func__);
    }
    virtual _TLQIndirectDrawMeshArguments drawMeshThreadsArguments() const {
        return notSupported(__func__);
    }

    // Order between draws is that of their pass.
    void setBarrier() {}
    // Not virtual, like its two neighbours, so a driver cannot give it an effect through this
    // class. Code that treats all commands alike may call it on a render command without harm.
    void clearBarrier() {}
    // False also right after `setBarrier`, so it does not tell whether somebody asked for a
    // barrier.
    bool hasBarrier() const { return false; }

    // State that commands of this framework cannot bring along: these throw.
#define WITHOUT(method)                                   \
    template <class... Arguments>                         \
    [[noreturn]] void method(const Arguments&...) const { \
        throw TLQException::apiNotSupported();            \
    }
    // The template takes any number of arguments, so calls compile and throw when they run.
    // Templates cannot be virtual: a method of the same name in a derived class only hides this
    // one, and calls through the base still throw. The getters among them return void, so code
    // that uses their result does not compile.
    WITHOUT(setDepthBias)
    WITHOUT(setDepthTestMinBound)
    WITHOUT(setDepthClipMode)
    WITHOUT(setDepthStencilState)
    WITHOUT(setStencilReferenceValue)
    WITHOUT(setStencilFrontReferenceValue)
    WITHOUT(setCullMode)
    WITHOUT(setFrontFacingWinding)
    WITHOUT(setTriangleFillMode)
    WITHOUT(setScissorRect)
    WITHOUT(setScissorRects)
    WITHOUT(setViewport)
    WITHOUT(setViewports)
    WITHOUT(setBlendColorRed)
    WITHOUT(getDepthBiasInfo)
    WITHOUT(getDepthTestBounds)
    WITHOUT(getDepthClipMode)
    WITHOUT(getDepthStencilStateUniqueIdentifier)
    WITHOUT(getStencilReferenceValues)
    WITHOUT(getCullMode)
    WITHOUT(getFrontFacingWinding)
    WITHOUT(getTriangleFillMode)
    WITHOUT(getScissorRects)
    WITHOUT(getViewports)
    WITHOUT(getBlendColor)
#undef WITHOUT
};

/// Commands that the GPU takes from memory. The memory is that of a buffer of the driver's. Threads
/// may write different commands at once, also while the GPU runs others. Nobody keeps alive what
/// commands name: pipelines have to live until the GPU is done, or it runs whatever took their
/// place.
class GantrelTellanIndirectCommandBuffer : public GantrelTellanResource {
public:
    // A null buffer or descriptor gives false; the test for null comes first, so `length` is not
    // asked of a null buffer. The descriptor is only tested here, and a driver that needs its
    // contents reads them itself. The whole buffer is shared from offset 0, and it has to be made
    // large enough for `maxCommandCount` beforehand, since the count is stored as given.
    bool initWithBuffer(GantrelTellanBuffer* buffer, TLQIndirectCommandBufferDescriptor* descriptor,
                        std::uint64_t maxCommandCount) {
        _size = maxCommandCount;
        return descriptor && buffer && shareMemory(buffer, 0, buffer->length());
    }

    // A number of commands, not of bytes. Indices run from 0 to one less than this.
    std::uint64_t size() const { return _size; }

    virtual std::uint64_t uniqueIdentifier() const { return notSupported(__func__); }
    virtual std::uint64_t resourceIndex() const { return notSupported(__func__); }
    virtual void resetWithRange(TLQRange range) { notSupported(__func__); }
    // The caller chooses between this and the render form by what the buffer was made for; the
    // index alone does not tell them apart.
    virtual Ref<GantrelTellanIndirectComputeCommand> indirectComputeCommandAtIndex(
        std::uint64_t index) {
        return notSupported(__func__);
    }
    virtual Ref<GantrelTellanIndirectRenderCommand> indirectRenderCommandAtIndex(
        std::uint64_t index) {
        return notSupported(__func__);
    }

private:
    // Stays 0 until `initWithBuffer` has run, so a buffer that was not set up has no valid index.
    std::uint64_t _size = 0;
};

/// The commands of a buffer, by their number.
class _TLQIndirectRenderCommandEncoder : public platform::Object {
public:
    // Gives the same type of object as `indirectRenderCommandAtIndex`, for code that reaches
    // commands by subscript.
    virtual Ref<GantrelTellanIndirectRenderCommand> objectAtIndexedSubscript(std::uint64_t index) {
        return notSupported(__func__);
    }
};

#pragma GCC diagnostic pop
