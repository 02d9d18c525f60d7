/*
 * Checks the calls that applications make on a compute encoder and passes the valid ones on to the
 * context in `_impl`. The pipeline is the state that ties them together: setComputePipelineState()
 * remembers it, dispatches measure their threadgroups against it, and indirect commands may
 * inherit it, so it has to be set first. Public calls do nothing when the encoder is not open. A
 * call that fails its check reports the method by name and encodes nothing.
 */
#include "driver/compute/compute_operations.h"

#include <algorithm>

#include "driver/compiler/compute_pipeline.h"
#include "driver/indirect/command_buffer.h"

namespace Zarn {

template <class Encoder>
void ComputeOperations<Encoder>::setComputePipelineState(_TLQComputePipelineState* pipeline) {
    // A null pipeline is ignored, and the one set before stays in force.
    if (!isOpen() || !pipeline) return;
    // `_pipeline` is a bare pointer obtained from this object and keeps nothing alive, so the
    // object itself has to be held.
    _impl->common.keep(pipeline);
    const auto& known = static_cast<ZarnFenworFamilyComputePipeline&>(*pipeline);
    _pipeline = &known.impl();
    // Written with each pipeline, so one that does not support indirect commands also clears the
    // identifier of its predecessor.
    _indirectPipeline = known.indirect() ? known.uniqueIdentifier() : 0;
    _impl->setPipeline(*_pipeline);
}

template <class Encoder>
void ComputeOperations<Encoder>::setThreadgroupMemoryLength(std::uint64_t length,
                                                            std::uint64_t index) {
    if (!isOpen()) return;
    if (!_impl->bindings.setThreadgroupMemoryLength(length, index)) {
        this->fail(__func__, "There is no such threadgroup memory");
    }
}

template <class Encoder>
void ComputeOperations<Encoder>::setImageblockWidth(std::uint64_t width, std::uint64_t height) {
    if (!isOpen()) return;
    constexpr std::uint64_t mostPixels = 1 << 12;  // in each direction
    // Exactly 4096 still passes, 4097 does not. The check has to precede the casts: a width of
    // 2^32 + 16 would otherwise turn into 16.
    if (width > mostPixels || height > mostPixels) {
        return this->fail(__func__, "No image block is that large");
    }
    _impl->loader.imageWidth = std::uint32_t(width);
    _impl->loader.imageHeight = std::uint32_t(height);
}

// ---- Dispatches

template <class Encoder>
bool ComputeOperations<Encoder>::takesThreads(const TLQSize& threads, const char* method) const {
    // A limit of 0 stands for a missing pipeline and selects the message below. The name in
    // `method` defaults to that of the caller, so the error names the dispatch and not this check.
    const std::uint64_t most = _pipeline ? _pipeline->maximumThreads : 0;
    if (hasAtMost(most, threads)) return true;
    this->fail(method, most == 0 ? "There is no pipeline"
                                 : "The pipeline takes fewer threads in a threadgroup");
    return false;
}

template <class Encoder>
void ComputeOperations<Encoder>::dispatchThreadgroups(TLQSize threadgroups,
                                                      TLQSize threadsPerThreadgroup) {
    if (!isOpen() || !takesThreads(threadsPerThreadgroup)) return;
    if (!isCountable(threadgroups, threadsPerThreadgroup)) {
        return this->fail(__func__, "More threads than the GPU can count");
    }
    _impl->dispatchThreadgroups(sizeOf(threadgroups), sizeOf(threadsPerThreadgroup));
}

template <class Encoder>
void ComputeOperations<Encoder>::dispatchThreads(TLQSize threads, TLQSize threadsPerThreadgroup) {
    if (!isOpen() || !takesThreads(threadsPerThreadgroup)) return;
    // `threads` is already the total, unlike a number of threadgroups, so it is counted with ones:
    // 1000 by 1000 threads in groups of 8 by 8 must not be multiplied by 64.
    if (!isCountable(threads, {1, 1, 1})) {
        return this->fail(__func__, "More threads than the GPU can count");
    }
    _impl->dispatchThreads(sizeOf(threads), sizeOf(threadsPerThreadgroup));
}

// ---- Commands of indirect command buffers

template <class Encoder>
void ComputeOperations<Encoder>::execute(GantrelTellanIndirectCommandBuffer* commands,
                                         const IndirectRange& range, const char* method) {
    if (!commands) return this->fail(method, "There is no indirect command buffer");
    auto& known = static_cast<ZarnFenworFamilyIndirectCommandBuffer&>(*commands);
    if (!known.computeCommands()) return this->fail(method, "The commands are for render passes");
    const auto flags = known.computeCommands()->header.flags;
    if (flags.get<IndirectBufferFlags::InheritsPipeline>() && _indirectPipeline == 0) {
        return this->fail(method, "There is no pipeline that the commands can inherit");
    }
    // This comes after the checks, so wrong use is reported even for a buffer that will not
    // execute.
    if (!known.isExecutable()) return;
    _impl->common.keep(commands);
    _impl->indirectExecution.execute(known, _indirectPipeline, range);
}

template <class Encoder>
void ComputeOperations<Encoder>::executeCommandsInBuffer(
    GantrelTellanIndirectCommandBuffer* commands, TLQRange range) {
    if (!isOpen()) return;
    // A missing buffer gets the largest size, so that its range survives the clamping and
    // execute() can report it. With a size of 0 the call would end silently at the empty range.
    const auto size = commands ? commands->size() : ~std::uint64_t(0);
    // With 10 commands, location 8 and length 5 give first 8 and count 2; location 12 gives first
    // 10 and count 0. As `first` never exceeds `size`, the subtraction cannot wrap, and location
    // and length are never added, which could overflow.
    const auto first = std::min(range.location, size);
    const auto count = std::min(range.length, size - first);
    // Even an empty range makes the pass take part in the dispatch stage.
    if (count == 0) return _impl->takePartAs(WorkStage::dispatch);
    execute(commands, {.first = std::uint32_t(first), .count = std::uint32_t(count)});
}

// The definitions above are visible only in this source file, so each encoder type in use needs an
// instantiation here and its extern declaration in the header.
template class ComputeOperations<ComputeEncoder>;
template class ComputeOperations<BlitOperations<ComputeEncoderNext>>;

}  // namespace Zarn
