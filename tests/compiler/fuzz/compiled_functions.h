/// Uses whatever a compiler or an archive gives: pipelines are made of it, and those that are not
/// refused run, with something bound to every slot.
#pragma once

#include <cstdio>
#include <cstdlib>

#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/compute_encoder.h"
#include "platform/gantrel/render_encoder.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"
#include "tests/device/new_device.h"

class CompiledFunctions {
public:
    const Ref<ZarnFenworDevice> device = newDevice();

    Ref<_TLQFunction> function(platform::FunctionDescription description) {
        const auto name = description.name;
        // Registers are only filled for programs that do something.
        if (!description.runs) description.runs = [](platform::gpu::Launch&) {};
        return TLQLibrary::describe(device, {std::move(description)})->newFunctionWithName(name);
    }

    void dispatch(const Ref<TLQComputePipelineDescriptor>& descriptor, std::uint64_t options = 0) {
        const auto pipeline =
            device->newComputePipelineStateWithDescriptor(descriptor.get(), options, nullptr);
        // Damage may leave no thread to a program.
        if (!pipeline || pipeline->maxTotalThreadsPerThreadgroup() == 0) return;
        run([&](GantrelTellanCommandBuffer& commands) {
            const auto encoder = platform::cast<GantrelTellanComputeCommandEncoder>(
                commands.computeCommandEncoderWithDispatchType(TLQDispatchTypeSerial));
            encoder->setComputePipelineState(pipeline.get());
            for (std::uint64_t i = 0; i < buffers; ++i) encoder->setBuffer(_data.get(), 0, i);
            encoder->setTexture(_texture.get(), 3);
            encoder->setSamplerState(_sampler.get(), 2);
            encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
            encoder->endEncoding();
        });
    }

    void draw(const Ref<TLQRenderPipelineDescriptor>& descriptor) {
        const auto pipeline = device->newRenderPipelineStateWithDescriptor(descriptor.get());
        // Damage may make a mesh function of it, which draws no vertices.
        if (!pipeline || pipeline->maxTotalThreadsPerMeshThreadgroup() != 0) return;
        run([&](GantrelTellanCommandBuffer& commands) {
            const auto pass = platform::make<TLQRenderPassDescriptor>();
            pass->colorAttachments[0].texture = _target;
            const auto encoder = commands.renderCommandEncoderWithDescriptor(pass.get());
            encoder->setRenderPipelineState(pipeline.get());
            for (std::uint64_t i = 0; i < buffers; ++i) {
                encoder->setVertexBuffer(_data.get(), 0, i);
                encoder->setFragmentBuffer(_data.get(), 0, i);
            }
            encoder->setVertexTexture(_texture.get(), 3);
            encoder->setFragmentTexture(_texture.get(), 3);
            encoder->setVertexSamplerState(_sampler.get(), 2);
            encoder->setFragmentSamplerState(_sampler.get(), 2);
            encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
            encoder->endEncoding();
        });
    }

private:
    static constexpr std::uint64_t buffers = 31;

    template <class Encode>
    void run(Encode&& encode) {
        const auto commands = _queue->commandBuffer();
        encode(*commands);
        commands->commit();
        commands->waitUntilCompleted();
        // Programs may ask for what an application's buffer does not hold, for more memory than a
        // core has or for registers that they lack, and damage may make them nobody's, or let them
        // spill what they do not say; all else is the driver's own work.
        const auto failure = commands->error();
        if (!failure) return;
        const auto& text = failure->description;
        for (const auto* known :
             {"what registers are to hold", "an argument", "less threadgroup memory",
              "in a program with", "nobody here does the work", " spill"}) {
            if (text.find(known) != text.npos) return;
        }
        std::fprintf(stderr, "%s\n", text.c_str());
        std::abort();
    }
    Ref<GantrelTellanTexture> newTexture(std::uint64_t usage) {
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->pixelFormat = TLQPixelFormatRGBA8;
        descriptor->width = descriptor->height = 16;
        descriptor->usage = usage;
        return device->newTextureWithDescriptor(descriptor.get());
    }

    const Ref<GantrelTellanCommandQueue> _queue = device->newCommandQueue();
    const Ref<GantrelTellanBuffer> _data = device->newBufferWithLength(1 << 16, 0);
    const Ref<GantrelTellanTexture> _texture = newTexture(0),
                                    _target = newTexture(TLQTextureUsageRenderTarget);
    const Ref<_TLQSamplerState> _sampler =
        device->newSamplerStateWithDescriptor(platform::make<TLQSamplerDescriptor>().get());
};
