/// Bases of argument buffers and of indirect command buffers: memory of the application that
/// programs read arguments, and the GPU reads whole commands from. What the driver does not
/// override reports "not supported".
#pragma once

#include <cstdint>

#include "platform/gantrel/resource.h"
#include "platform/tellan/tlq_error.h"
#include "platform/tellan/tlq_struct_type.h"
#include "platform/tellan/tlq_types.h"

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
    TLQHeld<GantrelTellanDevice> device;  ///< set by whoever makes the layout

    virtual bool initWithStructType(TLQStructType* type) { return notSupported(__func__); }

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

#define READER(name)                                                             \
    virtual std::uint64_t name(std::uint64_t index, GantrelTellanBuffer* buffer, \
                               std::uint64_t offset) const {                     \
        return notSupported(__func__);                                           \
    }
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

/// Writes arguments into the struct that `setArgumentBuffer` named last.
class GantrelTellanIndirectArgumentEncoder : public platform::Object {
public:
    bool initWithLayout(_TLQIndirectArgumentBufferLayout* layout, GantrelTellanDevice* device) {
        _layout = layout;
        _device = device;
        return layout && device;
    }

    GantrelTellanDevice* device() const { return _device.get(); }
    _TLQIndirectArgumentBufferLayout* layout() const { return _layout.get(); }
    std::string label;

    virtual std::uint64_t encodedLength() const { return notSupported(__func__); }
    virtual std::uint64_t alignment() const { return notSupported(__func__); }
    virtual void setArgumentBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset) {
        notSupported(__func__);
    }
    virtual void* constantDataAtIndex(std::uint64_t index) { return notSupported(__func__); }
    virtual Ref<GantrelTellanIndirectArgumentEncoder> newArgumentEncoderForBufferAtIndex(
        std::uint64_t index) {
        return notSupported(__func__);
    }

    virtual void setBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset, std::uint64_t index) {
        notSupported(__func__);
    }
    virtual void setBuffers(GantrelTellanBuffer* const* buffers, const std::uint64_t* offsets,
                            TLQRange range) {
        notSupported(__func__);
    }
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
        setVisibleFunctionTable(table ? table->visibleFunctionTable() : nullptr, index);
    }
    void setIntersectionFunctionTables(GantrelTellanIntersectionFunctionTable* const* tables,
                                       TLQRange range) {
        for (std::uint64_t i = 0; i < range.length; ++i) {
            setIntersectionFunctionTable(tables[i], range.location + i);
        }
    }

private:
    TLQHeld<GantrelTellanDevice> _device;
    Ref<_TLQIndirectArgumentBufferLayout> _layout;
};

#pragma GCC diagnostic pop
