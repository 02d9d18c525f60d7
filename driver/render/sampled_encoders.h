/// Render encoders for tools that sample running programs. They do what plain ones do, and tell
/// which programs ran, and where.
#pragma once

#include "driver/render/render_encoder.h"
#include "driver/render/render_encoder_next.h"

class ZarnFenworFamilySampledRenderContext final : public ZarnFenworFamilyRenderContext {
public:
    bool initWithCommandBuffer(ZarnFenworFamilyCommandBuffer* commandBuffer,
                               const Zarn::RenderEncoderRequest& request,
                               const Zarn::ProgramSampling& sampling);
    /// Empty unless the command buffer was made for it.
    Ref<_TLQProgramAddressTable> endEncodingAndRetrieveProgramAddressTable() override;
};

class ZarnFenworFamilySampledRenderContext_tlqnext final
    : public ZarnFenworFamilyRenderContext_tlqnext {
public:
    bool initWithCommandBuffer(ZarnFenworFamilyCommandBuffer_tlqnext* commandBuffer,
                               TLQRenderPassDescriptor* descriptor);
    Ref<_TLQProgramAddressTable> endEncodingAndRetrieveProgramAddressTable() override;
};
