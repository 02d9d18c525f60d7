#include "driver/compiler/factories_next.h"

#include "driver/compiler/binary_function.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"

namespace Zarn {

Creation<_TLQComputePipelineState> createComputePipeline(
    Tellan4To3ConversionUtility conversion, const TLQ4ComputePipelineDescriptor* descriptor,
    const TLQ4PipelineStageDynamicLinkingDescriptor* dynamicLinkingDescriptor,
    std::uint64_t options) {
    const auto classic =
        conversion.createTLQComputePipelineDescriptor(descriptor, dynamicLinkingDescriptor);
    if (classic) {
        options |= conversion.convertPipelineOptions(descriptor->options.get(), *classic);
    }
    return Creation<_TLQComputePipelineState>([=](auto* task, auto done) {
        if (conversion.error) return done(nullptr, conversion.error);
        const auto& device = conversion.device;
        device->impl()->shaderFactory->createComputePipeline(
            classic.get(), options, task != nullptr,
            [=, done = std::move(done)](const auto& pipeline, const auto&, const auto& error) {
                device->_storePipelineState(pipeline.get());
                done(pipeline, error);
            },
            conversion.client(task));
    });
}

Creation<_TLQ4BinaryFunction> createBinaryFunction(Tellan4To3ConversionUtility conversion,
                                                   const TLQ4BinaryFunctionDescriptor* descriptor) {
    const auto function =
        descriptor ? conversion.createFunction(descriptor->functionDescriptor.get()) : nullptr;
    if (!function && !conversion.error) {
        conversion.error = platform::make<TLQError>(
            "Quenroth", 1,
            conversion.failOnMiss ? "Internal error looking up binary function"
                                  : "Internal error creating binary function");
    }
    const auto classic = descriptor ? conversion.createTLQFunctionDescriptor(*descriptor) : nullptr;
    return Creation<_TLQ4BinaryFunction>([=](auto* task, auto done) {
        if (conversion.error) return done(nullptr, conversion.error);
        conversion.device->impl()->shaderFactory->createDynamicLibraryForFunction(
            classic.get(), function.get(), task != nullptr,
            [=, done = std::move(done)](const auto& error) {
                if (error) return done(nullptr, error);
                done(platform::make<ZarnFenworFamilyBinaryFunction>(function), nullptr);
            },
            conversion.client(task));
    });
}

}  // namespace Zarn
