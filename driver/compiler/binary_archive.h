/// Archives of compiled functions. The host keeps and stores them; this adds what the driver alone
/// can compile.
#pragma once

#include "platform/tellan/tlq_function.h"

class TLQComputePipelineDescriptor;

class ZarnFenworFamilyBinaryArchive final : public _TLQBinaryArchive {
public:
    bool addComputePipelineFunctionsWithDescriptor(TLQComputePipelineDescriptor* descriptor,
                                                   std::uint64_t options,
                                                   Ref<TLQError>* error) override;
    bool addRenderPipelineFunctionsWithDescriptor(TLQRenderPipelineDescriptor* descriptor,
                                                  std::uint64_t options,
                                                  Ref<TLQError>* error) override;
    bool addMeshRenderPipelineFunctionsWithDescriptor(TLQMeshRenderPipelineDescriptor* descriptor,
                                                      std::uint64_t options,
                                                      Ref<TLQError>* error) override;
    bool addTileRenderPipelineFunctionsWithDescriptor(TLQTileRenderPipelineDescriptor* descriptor,
                                                      std::uint64_t options,
                                                      Ref<TLQError>* error) override;
};
