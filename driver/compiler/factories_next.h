/// What compilers and archives of version 4 make. Each request is converted at once, so that the
/// application may change its descriptors; the classic factories do the rest, now or later.
#pragma once

#include <functional>

#include "driver/compiler/descriptor_conversion.h"
#include "driver/compiler/shader_factory.h"
#include "platform/runtime/work_queue.h"

namespace Zarn {

/// Something that is described and not made yet.
template <class Result>
class Creation {
public:
    using Handler = std::function<void(const Ref<Result>&, const Ref<TLQError>&)>;
    /// Calls the handler once: before it returns or, with a task, when there is an answer.
    using Work = std::function<void(_TLQ4CompilerTask* task, Handler done)>;

    explicit Creation(Work work) : _work(std::move(work)) {}

    Ref<Result> now(Ref<TLQError>* error) const {
        Ref<Result> result;
        _work(nullptr, [&](const auto& made, const auto& failure) {
            result = made;
            if (error && failure) *error = failure;
        });
        return result;
    }
    /// The handler never runs inside this call.
    Ref<_TLQ4CompilerTask> inBackground(Handler handler) const {
        auto task = platform::make<_TLQ4CompilerTask>();
        platform::WorkQueue::global().async([=, work = _work, handler = std::move(handler)] {
            work(task.get(), [=](const auto& made, const auto& failure) {
                task->complete([&] { handler(made, failure); });
            });
        });
        return task;
    }

private:
    const Work _work;
};

/// `options`: in addition to those of the descriptor.
Creation<_TLQComputePipelineState> createComputePipeline(
    Tellan4To3ConversionUtility conversion, const TLQ4ComputePipelineDescriptor* descriptor,
    const TLQ4PipelineStageDynamicLinkingDescriptor* dynamicLinkingDescriptor,
    std::uint64_t options = 0);

/// The same for render pipelines and tile pipelines. Nobody makes others.
Creation<_TLQRenderPipelineState> createRenderPipeline(
    Tellan4To3ConversionUtility conversion, const TLQ4PipelineDescriptor* descriptor,
    const TLQ4RenderPipelineDynamicLinkingDescriptor* dynamicLinkingDescriptor,
    std::uint64_t options = 0);

Creation<_TLQ4BinaryFunction> createBinaryFunction(Tellan4To3ConversionUtility conversion,
                                                   const TLQ4BinaryFunctionDescriptor* descriptor);

}  // namespace Zarn
