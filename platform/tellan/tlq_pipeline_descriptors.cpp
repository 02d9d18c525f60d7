#include "platform/tellan/tlq_pipeline_descriptors.h"

#include <algorithm>

#include "platform/tellan/reply_image.h"
#include "platform/tellan/tlq_descriptors.h"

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

/// What every pipeline that shades pixels needs: its first function, and samples that there are.
bool isComplete(bool hasFunction, const char* function, GantrelTellanDevice* device,
                std::initializer_list<std::uint64_t> sampleCounts, Ref<TLQError>* error) {
    const auto refuse = [&](std::string reason) {
        return TLQSetError(error, TLQLibraryErrorDomain, 1, std::move(reason));
    };
    if (!hasFunction) return refuse(std::string(function) + " must not be nil");
    const bool areSupported = std::ranges::all_of(sampleCounts, [&](std::uint64_t count) {
        return count == 0 || TLQSupportsSampleCount(device, count);
    });
    return areSupported || refuse("the device does not support so many samples");
}

}  // namespace

bool TLQRenderPipelineDescriptor::validateWithDevice(GantrelTellanDevice* device,
                                                     Ref<TLQError>* error) const {
    return isComplete(vertexFunction || meshFunction, "vertexFunction", device,
                      {rasterSampleCount, colorSampleCount}, error);
}

bool TLQMeshRenderPipelineDescriptor::validateWithDevice(GantrelTellanDevice* device,
                                                         Ref<TLQError>* error) const {
    return isComplete(bool(meshFunction), "meshFunction", device,
                      {rasterSampleCount, colorSampleCount}, error);
}

bool TLQTileRenderPipelineDescriptor::validateWithDevice(GantrelTellanDevice* device,
                                                         Ref<TLQError>* error) const {
    return isComplete(bool(tileFunction), "tileFunction", device,
                      {sampleCount, rasterSampleCount, colorSampleCount}, error);
}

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
