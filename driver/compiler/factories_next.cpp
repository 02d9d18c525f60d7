/*
 * Each function converts its request at once and returns a `Creation` whose work calls the classic
 * factory later, with or without a task. Everything the work needs is captured by value: the
 * classic descriptor, the options and the conversion with its device and archives. An error of the
 * conversion is not reported on the spot but travels in the conversion object until the work runs
 * and hands it to the handler.
 */
#include "driver/compiler/factories_next.h"

#include "driver/compiler/binary_function.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"

namespace Zarn {

namespace {

/// Of a description that has been converted; none if there was none.
template <class Pipeline, class Descriptor, class... Arguments>
Creation<Pipeline> createPipeline(Tellan4To3ConversionUtility conversion,
                                  const Ref<Descriptor>& classic,
                                  const TLQ4PipelineDescriptor* descriptor,
                                  void (UserCommonShaderFactory::*create)(Descriptor*,
                                                                          Arguments...)) {
    // Also writes the compiler's options into the classic settings, so it has to happen before the
    // work can run. Without a classic description the descriptor is not touched, since it may be
    // null as well.
    const auto options =
        classic ? conversion.convertPipelineOptions(descriptor->options.get(), *classic) : 0;
    return Creation<Pipeline>([=](auto* task, auto done) {
        // Comes before the factory, because after an error the classic description may be
        // incomplete or missing.
        if (conversion.error) return done(nullptr, conversion.error);
        const auto& device = conversion.device;
        auto& factory = *device->impl()->shaderFactory;
        (factory.*create)(
            classic.get(), options, task != nullptr,
            [=, done = std::move(done)](const auto& pipeline, const auto&, const auto& error) {
                // Runs before the handler, so the device has been told of the pipeline by the time
                // anybody receives it. The callback holds its own reference to the device, as the
                // `Creation` may be gone when a task is answered.
                device->_storePipelineState(pipeline.get());
                done(pipeline, error);
            },
            conversion.client(task));
    });
}

}  // namespace

Creation<_TLQComputePipelineState> createComputePipeline(
    Tellan4To3ConversionUtility conversion, const TLQ4ComputePipelineDescriptor* descriptor,
    const TLQ4PipelineStageDynamicLinkingDescriptor* dynamicLinkingDescriptor) {
    // A statement of its own, because it may set `conversion.error`: the conversion may be moved
    // only after that.
    const auto classic =
        conversion.createTLQComputePipelineDescriptor(descriptor, dynamicLinkingDescriptor);
    return createPipeline<_TLQComputePipelineState>(
        std::move(conversion), classic, descriptor,
        &UserCommonShaderFactory::createComputePipeline);
}

Creation<_TLQRenderPipelineState> createRenderPipeline(
    Tellan4To3ConversionUtility conversion, const TLQ4PipelineDescriptor* descriptor,
    const TLQ4RenderPipelineDynamicLinkingDescriptor* dynamicLinkingDescriptor) {
    // The real type of the descriptor decides. A null descriptor fails each of these casts and
    // arrives at the end with neither a classic description nor an error, which leaves the answer
    // to the factory.
    if (const auto* tile = dynamic_cast<const TLQ4TileRenderPipelineDescriptor*>(descriptor)) {
        const auto classic =
            conversion.createTLQTileRenderPipelineDescriptor(*tile, dynamicLinkingDescriptor);
        return createPipeline<_TLQRenderPipelineState>(
            std::move(conversion), classic, descriptor,
            &UserCommonShaderFactory::createTileRenderPipeline);
    }
    if (const auto* mesh = dynamic_cast<const TLQ4MeshRenderPipelineDescriptor*>(descriptor)) {
        const auto classic =
            conversion.createTLQMeshRenderPipelineDescriptor(*mesh, dynamicLinkingDescriptor);
        return createPipeline<_TLQRenderPipelineState>(
            std::move(conversion), classic, descriptor,
            &UserCommonShaderFactory::createRenderPipeline<TLQMeshRenderPipelineDescriptor>);
    }
    Ref<TLQRenderPipelineDescriptor> classic;
    if (const auto* render = dynamic_cast<const TLQ4RenderPipelineDescriptor*>(descriptor)) {
        classic = conversion.createTLQRenderPipelineDescriptor(*render, dynamicLinkingDescriptor);
    } else if (descriptor) {
        // `classic` stays empty here, so `createPipeline` reads nothing from the descriptor and
        // the work answers with this error.
        conversion.error = pipelineError("Provided descriptor was of incorrect type");
    }
    return createPipeline<_TLQRenderPipelineState>(
        std::move(conversion), classic, descriptor,
        &UserCommonShaderFactory::createRenderPipeline<TLQRenderPipelineDescriptor>);
}

Creation<_TLQ4BinaryFunction> createBinaryFunction(Tellan4To3ConversionUtility conversion,
                                                   const TLQ4BinaryFunctionDescriptor* descriptor) {
    const auto function =
        descriptor ? conversion.createFunction(descriptor->functionDescriptor.get()) : nullptr;
    // `createFunction` gives none without an error when a library lacks the function, and a
    // missing descriptor ends here too. Both need a reason, or the work would go on with a null
    // function. An error that is already there is kept.
    if (!function && !conversion.error) {
        conversion.error = platform::make<TLQError>(
            "Quenroth", 1,
            conversion.failOnMiss ? "Internal error looking up binary function"
                                  : "Internal error creating binary function");
    }
    // Read now, since the work must not go back to the application's descriptor.
    const auto classic = descriptor ? conversion.createTLQFunctionDescriptor(*descriptor) : nullptr;
    return Creation<_TLQ4BinaryFunction>([=](auto* task, auto done) {
        if (conversion.error) return done(nullptr, conversion.error);
        conversion.device->impl()->shaderFactory->createDynamicLibraryForFunction(
            classic.get(), function.get(), task != nullptr,
            [=, done = std::move(done)](const auto& error) {
                if (error) return done(nullptr, error);
                // The factory reports just success or an error. The result wraps the function
                // found above, which the callback keeps alive by its own reference.
                done(platform::make<ZarnFenworFamilyBinaryFunction>(function), nullptr);
            },
            conversion.client(task));
    });
}

}  // namespace Zarn
