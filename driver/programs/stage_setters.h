/// What applications bind to a stage, as the methods of all encoders take it. What the GPU uses is
/// kept until it is done, and bytes are copied. A slot that the stage does not have is an error of
/// the command buffer; whatever lies behind these methods relies on it.
#pragma once

#include <cstdint>

#include "driver/hardware/data_buffer_pools.h"
#include "platform/tellan/tlq_types.h"

class GantrelTellanAccelerationStructure;
class GantrelTellanBuffer;
class GantrelTellanTexture;
class GantrelTellanVisibleFunctionTable;
class _TLQSamplerState;

namespace Zarn {

class ContextCommon;
class StageBindings;

class StageSetters {
public:
    /// `bytes`: the pool for copies.
    StageSetters(ContextCommon& context, StageBindings& bindings, eZarnDataBufferPools bytes)
        : _context(context), _bindings(bindings), _bytes(bytes) {}

    void setBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset, std::uint64_t index) {
        setBuffer(buffer, offset, 0, index);
    }
    void setBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset, std::uint64_t attributeStride,
                   std::uint64_t index);
    void setBuffers(GantrelTellanBuffer* const* buffers, const std::uint64_t* offsets,
                    TLQRange range) {
        setBuffers(buffers, offsets, nullptr, range);
    }
    void setBuffers(GantrelTellanBuffer* const* buffers, const std::uint64_t* offsets,
                    const std::uint64_t* attributeStrides, TLQRange range);
    void setBufferOffset(std::uint64_t offset, std::uint64_t index) {
        setBufferOffset(offset, 0, index);
    }
    void setBufferOffset(std::uint64_t offset, std::uint64_t attributeStride, std::uint64_t index);
    void setBytes(const void* bytes, std::uint64_t length, std::uint64_t index) {
        setBytes(bytes, length, 0, index);
    }
    void setBytes(const void* bytes, std::uint64_t length, std::uint64_t attributeStride,
                  std::uint64_t index);

    void setVisibleFunctionTable(GantrelTellanVisibleFunctionTable* table, std::uint64_t index);
    void setVisibleFunctionTables(GantrelTellanVisibleFunctionTable* const* tables, TLQRange range);

    void setAccelerationStructure(GantrelTellanAccelerationStructure* structure,
                                  std::uint64_t index);

    void setTexture(GantrelTellanTexture* texture, std::uint64_t index);
    void setTextures(GantrelTellanTexture* const* textures, TLQRange range);
    void setSamplerState(_TLQSamplerState* sampler, std::uint64_t index);
    void setSamplerState(_TLQSamplerState* sampler, float lodMinClamp, float lodMaxClamp,
                         std::uint64_t index);
    void setSamplerStates(_TLQSamplerState* const* samplers, TLQRange range);
    void setSamplerStates(_TLQSamplerState* const* samplers, const float* lodMinClamps,
                          const float* lodMaxClamps, TLQRange range);

private:
    void setManyBytes(const void* bytes, std::uint64_t length, std::uint64_t attributeStride,
                      std::uint64_t index);
    // Whether the stage has these slots; the caller's name is for the report.
    bool hasSlots(TLQRange range, std::uint64_t slots, const char* method) const;
    bool hasBuffers(TLQRange range, const char* method = __builtin_FUNCTION()) const;
    bool hasTextures(TLQRange range, const char* method = __builtin_FUNCTION()) const;
    bool hasSamplers(TLQRange range, const char* method = __builtin_FUNCTION()) const;

    ContextCommon& _context;
    StageBindings& _bindings;
    const eZarnDataBufferPools _bytes;
};

}  // namespace Zarn
