/// Writes the arguments of a program into an application's buffer: one word for each, in the form
/// in which programs read them.
#pragma once

#include <span>

#include "driver/indirect/argument_buffer_layout.h"

class ZarnFenworFamilyDevice;

class ZarnFenworFamilyIndirectArgumentEncoder final : public GantrelTellanIndirectArgumentEncoder {
public:
    bool initWithLayout(_TLQIndirectArgumentBufferLayout* layout, ZarnFenworFamilyDevice* device);

    std::uint64_t encodedLength() const override { return _layout->encodedLength(); }
    std::uint64_t alignment() const override { return _layout->alignment(); }

    // What does not fit into the buffer is reported and not written; the same holds for an argument
    // that the struct does not have, and for anything before there is a buffer.

    void setArgumentBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset) override;
    /// Null for what lies outside the buffer.
    void* constantDataAtIndex(std::uint64_t index) override;

    void setBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset, std::uint64_t index) override;
    void setBuffers(GantrelTellanBuffer* const* buffers, const std::uint64_t* offsets,
                    TLQRange range) override;
    void setTexture(GantrelTellanTexture* texture, std::uint64_t index) override;
    void setTextures(GantrelTellanTexture* const* textures, TLQRange range) override;
    void setSamplerState(_TLQSamplerState* sampler, std::uint64_t index) override;
    void setSamplerStates(_TLQSamplerState* const* samplers, TLQRange range) override;
    void setComputePipelineState(_TLQComputePipelineState* pipeline, std::uint64_t index) override;
    void setComputePipelineStates(_TLQComputePipelineState* const* pipelines,
                                  TLQRange range) override;
    void setRenderPipelineState(_TLQRenderPipelineState* pipeline, std::uint64_t index) override;
    void setRenderPipelineStates(_TLQRenderPipelineState* const* pipelines,
                                 TLQRange range) override;
    void setIndirectCommandBuffer(GantrelTellanIndirectCommandBuffer* buffer,
                                  std::uint64_t index) override;
    void setIndirectCommandBuffers(GantrelTellanIndirectCommandBuffer* const* buffers,
                                   TLQRange range) override;
    void setVisibleFunctionTable(GantrelTellanVisibleFunctionTable* table,
                                 std::uint64_t index) override;
    void setVisibleFunctionTables(GantrelTellanVisibleFunctionTable* const* tables,
                                  TLQRange range) override;
    void setAccelerationStructure(GantrelTellanAccelerationStructure* structure,
                                  std::uint64_t index) override;
    // Programs read no such state.
    void setDepthStencilState(_TLQDepthStencilState*, std::uint64_t) override {}
    void setDepthStencilStates(_TLQDepthStencilState* const*, TLQRange) override {}

private:
    void setWord(std::uint64_t index, std::uint64_t word,
                 const char* method = __builtin_FUNCTION());
    template <class Object>
    void setEach(void (GantrelTellanIndirectArgumentEncoder::*set)(Object*, std::uint64_t),
                 Object* const* objects, TLQRange range) {
        for (std::uint64_t i = 0; i < range.length; ++i) {
            (this->*set)(objects[i], range.location + i);
        }
    }

    const Zarn::Fenwo::IndirectArgumentLayout* _layout = nullptr;  ///< the base keeps its owner
    Ref<GantrelTellanBuffer> _buffer;
    std::span<std::uint8_t> _arguments;  ///< from the struct to the end of the buffer
};
