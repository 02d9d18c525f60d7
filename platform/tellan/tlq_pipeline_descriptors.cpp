#include "platform/tellan/tlq_pipeline_descriptors.h"

#include "platform/tellan/reply_image.h"

Ref<platform::Data> TLQComputePipelineDescriptor::newPipelineScript() const {
    constexpr std::uint8_t computePipeline = 2;
    platform::ReplyImage::Table script;
    script.set(2, computePipeline).table(3);
    return platform::writeTable(script);
}
