#include "platform/tellan/tlq_pipeline_descriptors.h"

#include "platform/tellan/reply_image.h"

namespace {

enum class PipelineKind : std::uint8_t { render = 1, compute = 2, tile = 3 };

Ref<platform::Data> emptyScript(PipelineKind kind) {
    platform::ReplyImage::Table script;
    script.set(2, std::uint8_t(kind)).table(3);
    return platform::writeTable(script);
}

Ref<platform::Data> serialize(const auto&... members) {
    platform::members::Serializer serializer;
    (serializer.write(members), ...);
    return platform::Data::copy(serializer.bytes().data(), serializer.bytes().size());
}

}  // namespace

Ref<platform::Data> TLQComputePipelineDescriptor::newPipelineScript() const {
    return emptyScript(PipelineKind::compute);
}

Ref<platform::Data> TLQTileRenderPipelineDescriptor::newPipelineScript() const {
    return emptyScript(PipelineKind::tile);
}

Ref<platform::Data> TLQRenderPipelineSettings::newPipelineScript() const {
    return emptyScript(PipelineKind::render);
}

Ref<platform::Data> TLQRenderPipelineDescriptor::newSerializedVertexData() const {
    return serialize(vertex, TLQIdentifiers({vertexFunction}), inputPrimitiveTopology);
}

Ref<platform::Data> TLQRenderPipelineSettings::newSerializedFragmentData() const {
    return serialize(fragment, TLQIdentifiers({fragmentFunction}), colorAttachments);
}

Ref<platform::Data> TLQRenderPipelineSettings::newSerializedMeshData() const {
    return serialize(mesh, TLQIdentifiers({meshFunction}), requiredThreadsPerMeshThreadgroup,
                     meshThreadgroupSizeIsMultipleOfThreadExecutionWidth);
}

Ref<platform::Data> TLQRenderPipelineSettings::newSerializedObjectData() const {
    return serialize(object, TLQIdentifiers({objectFunction}), requiredThreadsPerObjectThreadgroup,
                     objectThreadgroupSizeIsMultipleOfThreadExecutionWidth);
}
