/// What command buffers and encoders of both versions of the API can be asked for, with arguments
/// drawn at random.
#pragma once

#include <vector>

#include "tests/sequences/any_arguments.h"

namespace Zarn {

// Builds random call sequences out of tables of plain function pointers, one table per class,
// since a pointer's first parameter fixes the object it can act on. The static type of an object
// picks its table through the `callsOf` overloads, and an entry can then be run through `attempt`
// with the same `AnyArguments` that supplies the other choices. `withAnyEncoder` draws a kind of
// encoder, opens it on a command buffer and passes the result to a callable. That callable must
// therefore accept each encoder type that can be returned.
template <class T>
using Calls = std::vector<void (*)(T&, AnyArguments&)>;

/// What an object does not have throws the runtime's exception, which applications may expect.
template <class T>
void attempt(void (*call)(T&, AnyArguments&), T& object, AnyArguments& a) {
    // Only TLQException is swallowed, so a sequence can go on after a refused call. Anything else
    // that is thrown passes through to the caller.
    try {
        call(object, a);
    } catch (const TLQException&) {
    }
}

/// Everything that an object of this class can be asked for, but for encoders.
const Calls<GantrelTellanCommandBuffer>& callsOf(GantrelTellanCommandBuffer&);
const Calls<GantrelTellan4CommandBuffer>& callsOf(GantrelTellan4CommandBuffer&);
const Calls<GantrelTellanBlitCommandEncoder>& callsOf(GantrelTellanBlitCommandEncoder&);
const Calls<GantrelTellanResourceStateCommandEncoder>& callsOf(
    GantrelTellanResourceStateCommandEncoder&);
const Calls<GantrelTellanComputeCommandEncoder>& callsOf(GantrelTellanComputeCommandEncoder&);
const Calls<GantrelTellanRenderCommandEncoder>& callsOf(GantrelTellanRenderCommandEncoder&);
const Calls<GantrelTellanParallelRenderCommandEncoder>& callsOf(
    GantrelTellanParallelRenderCommandEncoder&);
const Calls<GantrelTellanDebugCommandEncoder>& callsOf(GantrelTellanDebugCommandEncoder&);
const Calls<_TLQAccelerationStructureCommandEncoder>& callsOf(
    _TLQAccelerationStructureCommandEncoder&);
const Calls<GantrelTellan4RenderCommandEncoder>& callsOf(GantrelTellan4RenderCommandEncoder&);
const Calls<GantrelTellan4ComputeCommandEncoder>& callsOf(GantrelTellan4ComputeCommandEncoder&);
const Calls<GantrelTellan4MachineLearningCommandEncoder>& callsOf(
    GantrelTellan4MachineLearningCommandEncoder&);

Ref<TLQRenderPassDescriptor> anyPass(AnyArguments& a);
/// With places for samples, some of them behind the end.
template <class Pass>
Ref<Pass> anySampledPass(AnyArguments& a) {
    const auto pass = platform::make<Pass>();
    // This has to be a reference, or the three writes below would change a copy and leave the pass
    // as it was made.
    auto& samples = pass->sampleBufferAttachments[a.below(4)];
    samples.sampleBuffer = a.perhaps(&Objects::samples);
    // Start and end are drawn separately, so the end may come before the start. The cast keeps the
    // low 32 bits of a wider number: 2^32 + 5 would become 5.
    samples.startOfEncoderSampleIndex = std::uint32_t(a.number());
    samples.endOfEncoderSampleIndex = std::uint32_t(a.number());
    return pass;
}

/// Opens an encoder of some kind, in one of the ways that there are, and hands it to `use`.
template <class Use>
void withAnyEncoder(GantrelTellanCommandBuffer& commands, AnyArguments& a, Use&& use) {
    // Drawn before the kind is chosen, so it uses up draws even when the case taken ignores it. As
    // a local it outlives `use`, which matters because the cases pass on only the bare pointer.
    const auto pass = a.once(16) ? nullptr : anyPass(a);
    // `use` must return void for every encoder type, as its result is returned from a void
    // function. The encoder is not tested for null here, and an exception from opening it leaves
    // this function without `use` being called.
    switch (a.below(16)) {
        case 0:
            return use(commands.blitCommandEncoder());
        case 1:
            // The temporary pass lives until the end of the whole return statement, so its
            // descriptor is still there while `use` runs.
            return use(commands.blitCommandEncoderWithDescriptor(
                anySampledPass<TLQBlitPassDescriptor>(a).get()));
        case 2:
            return use(commands.resourceStateCommandEncoder());
        case 3:
            return use(commands.resourceStateCommandEncoderWithDescriptor(
                anySampledPass<TLQResourceStatePassDescriptor>(a).get()));
        case 4:
            return use(commands.accelerationStructureCommandEncoder());
        case 5:
            return use(commands.accelerationStructureCommandEncoderWithDescriptor(
                anySampledPass<TLQAccelerationStructurePassDescriptor>(a).get()));
        case 6:
            return use(commands.computeCommandEncoder());
        case 7:
            return use(commands.computeCommandEncoderWithDispatchType(a.below(3)));
        case 8:
            return use(commands.computeCommandEncoderWithDispatchType(a.below(3), a.little()));
        case 9:
            return use(commands.computeCommandEncoderWithDescriptor(
                anySampledPass<TLQComputePassDescriptor>(a).get()));
        case 10:
            return use(commands.debugCommandEncoder());
        case 11:
            // A second draw splits this one value among four sampled forms, so with even draws
            // each comes up once in 64.
            switch (a.below(4)) {
                case 0:
                    return use(commands.sampledComputeCommandEncoderWithDescriptor(
                        anySampledPass<TLQComputePassDescriptor>(a).get(), a.buffer(), a.number()));
                case 1:
                    return use(commands.sampledComputeCommandEncoderWithDispatchType(
                        a.below(3), a.buffer(), a.number()));
                case 2:
                    return use(commands.sampledComputeCommandEncoderWithProgramInfoBuffer(
                        a.buffer(), a.number()));
                default:
                    return use(commands.sampledRenderCommandEncoderWithDescriptor(
                        pass.get(), a.buffer(), a.number()));
            }
        // Two labels share a body to double its weight. Values 14 and 15 fall to the default, so
        // plain render encoders get the same share.
        case 12:
        case 13:
            return use(commands.parallelRenderCommandEncoderWithDescriptor(pass.get()));
        default:
            return use(commands.renderCommandEncoderWithDescriptor(pass.get()));
    }
}

// Chosen by overload when the command buffer is of the other class, with the same demands on
// `use`.
template <class Use>
void withAnyEncoder(GantrelTellan4CommandBuffer& commands, AnyArguments& a, Use&& use) {
    const auto pass = a.once(16) ? nullptr : anyPass(a);
    // Weights come from repeated labels: of twelve values, 6 to 8 open a compute encoder, 0 and 1
    // a machine learning one, and 10 and 11 reach the default.
    switch (a.below(12)) {
        case 0:
        case 1:
            return use(commands.machineLearningCommandEncoder());
        case 2:
            return use(commands.sampledComputeCommandEncoder());
        case 3:
            return use(commands.sampledComputeCommandEncoder(a.buffer(), a.number()));
        case 4:
            return use(commands.sampledRenderCommandEncoderWithDescriptor(pass.get()));
        case 5:
            return use(commands.sampledRenderCommandEncoderWithDescriptor(pass.get(), a.buffer(),
                                                                          a.number()));
        case 6:
        case 7:
        case 8:
            return use(commands.computeCommandEncoder());
        case 9:
            return use(commands.renderCommandEncoderWithDescriptor(pass.get()));
        default:
            // They go on from others, or in others, which may not be there.
            return use(commands.renderCommandEncoderWithDescriptor(pass.get(), a.below(4)));
    }
}

}  // namespace Zarn
