/// What compilers and archives of version 4 make. Each request is converted for the classic
/// factories, which read it before the call returns: the application may change its descriptors.
#pragma once

#include <functional>

#include "driver/compiler/descriptor_conversion.h"
#include "driver/compiler/shader_factory.h"
#include "platform/runtime/work_queue.h"

namespace Zarn {

/// A request in both of its forms.
template <class Result>
class Creation {
public:
    using Handler = std::function<void(const Ref<Result>&, const Ref<TLQError>&)>;
    /// Reads all that it needs, and calls the handler once: before it returns or, with a task, when
    /// there is an answer.
    using Work = std::function<void(_TLQ4CompilerTask* task, Handler done)>;

    explicit Creation(Work work) : _work(std::move(work)) {}

    Ref<Result> now(Ref<TLQError>* error) const {
        Ref<Result> result;
        _work(nullptr, keepIn(&result, error));
        return result;
    }
    /// The handler never runs inside this call.
    Ref<_TLQ4CompilerTask> inBackground(Handler handler) const {
        auto task = platform::make<_TLQ4CompilerTask>();
        _work(task.get(), [=, handler = std::move(handler)](const auto& made, const auto& failure) {
            platform::WorkQueue::global().async([=] {
                task->complete([&] {
                    if (handler) handler(made, failure);
                });
            });
        });
        return task;
    }

private:
    const Work _work;
};

Creation<_TLQComputePipelineState> createComputePipeline(
    Tellan4To3ConversionUtility conversion, const TLQ4ComputePipelineDescriptor* descriptor,
    const TLQ4PipelineStageDynamicLinkingDescriptor* dynamicLinkingDescriptor);

/// The same for render pipelines and tile pipelines. Nobody makes others.
Creation<_TLQRenderPipelineState> createRenderPipeline(
    Tellan4To3ConversionUtility conversion, const TLQ4PipelineDescriptor* descriptor,
    const TLQ4RenderPipelineDynamicLinkingDescriptor* dynamicLinkingDescriptor);

Creation<_TLQ4BinaryFunction> createBinaryFunction(Tellan4To3ConversionUtility conversion,
                                                   const TLQ4BinaryFunctionDescriptor* descriptor);

}  // namespace Zarn
