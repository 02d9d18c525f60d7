/*
 * Checks the settings of compute, render, mesh and tile pipelines against a device, and turns them
 * into bytes. Each validateWithDevice chains its checks on one PipelineValidation, which keeps the
 * first fault and reports it when passed() ends the chain. The bytes come in two shapes: a small
 * script that tells the kind of pipeline, and a block for a single stage that serialize() writes
 * value by value. Neither side calls the other, so making the bytes does not validate the
 * descriptor.
 */
#include "platform/tellan/tlq_pipeline_descriptors.h"

#include <algorithm>

#include "platform/tellan/reply_image.h"
#include "platform/tellan/tlq_descriptors.h"

namespace {

// These numbers are written into the script, so a changed one changes the bytes that its readers
// get.
enum class PipelineKind : std::uint8_t { render = 1, compute = 2, tile = 3 };

Ref<platform::Data> emptyScript(PipelineKind kind) {
    platform::ReplyImage::Table script;
    script.set(2, std::uint8_t(kind)).table(3);
    return platform::writeTable(script);
}

// The fold over the comma writes the arguments from left to right. Their order and types are the
// format: swapping two of them in a caller changes the bytes. The result has to be a copy, since
// the serializer and its buffer end with this call.
Ref<platform::Data> serialize(const auto&... members) {
    platform::members::Serializer serializer;
    (serializer.write(members), ...);
    return platform::Data::copy(serializer.bytes().data(), serializer.bytes().size());
}

/// What compilers are told of a stage. What is linked when the pipeline is made changes nothing
/// about the function's own code.
struct CompiledStage {
    // Only a reference, so this must not outlive the descriptor. The callers below use it as a
    // temporary within one call.
    const TLQPipelineStage& stage;

    template <class V>
    void visit(V&& v) const {
        // linkedFunctions and preloadedLibraries stay out: stages that differ in nothing else give
        // the same bytes here.
        v(stage.buffers, stage.supportAddingBinaryFunctions);
    }
};

/// Looks for something of which the device can make no pipeline.
class PipelineValidation {
public:
    explicit PipelineValidation(const GantrelTellanDevice* device) : _device(device) {}

    PipelineValidation& settings(const TLQPipelineSettings& settings) {
        refuseNil(settings.binaryArchives, "binaryArchives");
        return *this;
    }
    /// A function that the pipeline may do without.
    PipelineValidation& function(const char* name, const Ref<_TLQFunction>& function,
                                 std::initializer_list<std::uint64_t> types,
                                 const TLQPipelineStage& stage) {
        // Without a function its stage is not looked at either, so null entries in its lists raise
        // no fault.
        if (!function) return *this;
        if (std::ranges::find(types, function->functionType()) == types.end()) {
            refuse(std::string(name) + " has the wrong type");
        }
        if (const auto& linked = stage.linkedFunctions) {
            refuseNil(linked->functions, "linkedFunctions");
            refuseNil(linked->binaryFunctions, "linkedFunctions");
            refuseNil(linked->privateFunctions, "linkedFunctions");
            for (const auto& [group, members] : linked->groups) {
                refuseNil(members, "linkedFunctions");
            }
        }
        refuseNil(stage.preloadedLibraries, "preloadedLibraries");
        // refuse() only notes a fault and does not stop the checks, so a null entry that was just
        // refused still reaches this loop and must be tested again. With a null device, ownership
        // is not compared.
        for (const auto& library : stage.preloadedLibraries) {
            if (_device && library && library->device() != _device) {
                refuse("preloadedLibraries belong to another device");
            }
        }
        return *this;
    }
    PipelineValidation& neededFunction(const char* name, const Ref<_TLQFunction>& function,
                                       std::initializer_list<std::uint64_t> types,
                                       const TLQPipelineStage& stage) {
        if (!function) refuse(std::string(name) + " must not be nil");
        // A missing function has been refused by now, and the call returns at once for it. The
        // parameter hides the method of the same name, hence `this->`.
        return this->function(name, function, types, stage);
    }
    PipelineValidation& samples(std::initializer_list<std::uint64_t> counts) {
        const bool areSupported = std::ranges::all_of(counts, [&](std::uint64_t count) {
            // Zero passes as a count that was not set: for {0, 4} the device is asked about 4
            // alone.
            return count == 0 || TLQSupportsSampleCount(_device, count);
        });
        if (!areSupported) refuse("the device does not support so many samples");
        return *this;
    }

    bool passed(Ref<TLQError>* error) const {
        // Without a fault the caller's error is left untouched.
        return _fault.empty() || TLQSetError(error, TLQLibraryErrorDomain, 1, _fault);
    }

private:
    void refuse(std::string fault) {
        // Later faults are dropped, so the order of the checks picks the message. A compute
        // descriptor with neither a function nor a valid archive list reports the function,
        // because that check comes first.
        if (_fault.empty()) _fault = std::move(fault);
    }
    template <class T>
    void refuseNil(const std::vector<Ref<T>>& objects, const char* name) {
        if (std::ranges::find(objects, nullptr) != objects.end()) {
            refuse(std::string(name) + " must not hold nil");
        }
    }

    const GantrelTellanDevice* const _device;
    std::string _fault;  ///< the first
};

// What regular and mesh descriptors have in common; callers add the vertex or mesh function. It
// returns by value because the chain yields a reference to a temporary that dies with the return
// statement.
PipelineValidation validate(const TLQRenderPipelineSettings& settings,
                            const GantrelTellanDevice* device) {
    return PipelineValidation(device)
        .settings(settings)
        .function("objectFunction", settings.objectFunction, {TLQFunctionTypeObject},
                  settings.object)
        .function("fragmentFunction", settings.fragmentFunction, {TLQFunctionTypeFragment},
                  settings.fragment)
        .samples({settings.rasterSampleCount, settings.colorSampleCount});
}

}  // namespace

// Goes member by member: a field added to the class must be added here, or copies will have its
// default.
Ref<TLQPipelineLibrary> TLQPipelineLibrary::copy() const {
    auto copy = platform::make<TLQPipelineLibrary>();
    copy->pipelineCache = pipelineCache;
    copy->disableRunTimeCompilation = disableRunTimeCompilation;
    return copy;
}

bool TLQComputePipelineDescriptor::validateWithDevice(GantrelTellanDevice* device,
                                                      Ref<TLQError>* error) const {
    return PipelineValidation(device)
        .neededFunction("computeFunction", computeFunction, {TLQFunctionTypeKernel}, *this)
        .settings(*this)
        .passed(error);
}

bool TLQRenderPipelineDescriptor::validateWithDevice(GantrelTellanDevice* device,
                                                     Ref<TLQError>* error) const {
    auto validation = validate(*this, device);
    // A mesh function takes the place of the vertex function, which is then neither required nor
    // checked.
    if (meshFunction) {
        validation.function("meshFunction", meshFunction, {TLQFunctionTypeMesh}, mesh);
    } else {
        validation.neededFunction("vertexFunction", vertexFunction, {TLQFunctionTypeVertex},
                                  vertex);
    }
    return validation.passed(error);
}

bool TLQMeshRenderPipelineDescriptor::validateWithDevice(GantrelTellanDevice* device,
                                                         Ref<TLQError>* error) const {
    return validate(*this, device)
        .neededFunction("meshFunction", meshFunction, {TLQFunctionTypeMesh}, mesh)
        .passed(error);
}

bool TLQTileRenderPipelineDescriptor::validateWithDevice(GantrelTellanDevice* device,
                                                         Ref<TLQError>* error) const {
    return PipelineValidation(device)
        .neededFunction("tileFunction", tileFunction,
                        {TLQFunctionTypeKernel, TLQFunctionTypeFragment}, *this)
        .settings(*this)
        .samples({sampleCount, rasterSampleCount, colorSampleCount})
        .passed(error);
}

Ref<platform::Data> TLQComputePipelineDescriptor::newPipelineScript() const {
    return emptyScript(PipelineKind::compute);
}

Ref<platform::Data> TLQTileRenderPipelineDescriptor::newPipelineScript() const {
    return emptyScript(PipelineKind::tile);
}

// Belongs to the shared settings, so the script does not tell regular and mesh pipelines apart.
Ref<platform::Data> TLQRenderPipelineSettings::newPipelineScript() const {
    return emptyScript(PipelineKind::render);
}

Ref<platform::Data> TLQComputePipelineDescriptor::newSerializedComputeData() const {
    return serialize(CompiledStage{*this}, TLQIdentifiers({computeFunction}),
                     platform::valueHash(driverCompilerOptions), maxTotalThreadsPerThreadgroup,
                     requiredThreadsPerThreadgroup, threadGroupSizeIsMultipleOfThreadExecutionWidth,
                     supportIndirectCommandBuffers, needsCustomBorderColorSamplers,
                     textureWriteRoundingMode, maxAccelerationStructureTraversalDepth);
}

Ref<platform::Data> TLQTileRenderPipelineDescriptor::newSerializedTileData() const {
    std::vector<std::uint64_t> formats;
    // Every attachment adds an entry, so a format's position is the index of its attachment. Of
    // their fields only the pixel format counts here, whereas the fragment data writes the
    // attachments themselves.
    for (const auto& attachment : colorAttachments) formats.push_back(attachment.pixelFormat);
    return serialize(CompiledStage{*this}, TLQIdentifiers({tileFunction}), formats, sampleCount,
                     rasterSampleCount, colorSampleCount, textureWriteRoundingMode,
                     maxTotalThreadsPerThreadgroup, threadgroupSizeMatchesTileSize);
}

Ref<platform::Data> TLQRenderPipelineDescriptor::newSerializedVertexData() const {
    return serialize(CompiledStage{vertex}, TLQIdentifiers({vertexFunction}),
                     inputPrimitiveTopology);
}

Ref<platform::Data> TLQRenderPipelineSettings::newSerializedFragmentData() const {
    return serialize(CompiledStage{fragment}, TLQIdentifiers({fragmentFunction}), colorAttachments);
}

Ref<platform::Data> TLQRenderPipelineSettings::newSerializedMeshData() const {
    return serialize(CompiledStage{mesh}, TLQIdentifiers({meshFunction}),
                     requiredThreadsPerMeshThreadgroup,
                     meshThreadgroupSizeIsMultipleOfThreadExecutionWidth);
}

Ref<platform::Data> TLQRenderPipelineSettings::newSerializedObjectData() const {
    return serialize(CompiledStage{object}, TLQIdentifiers({objectFunction}),
                     requiredThreadsPerObjectThreadgroup,
                     objectThreadgroupSizeIsMultipleOfThreadExecutionWidth);
}
