/// What the compute encoders of both versions of the API have in common: programs, sizes, and
/// dispatches that the CPU knows. What applications say is checked here; contexts rely on it.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "driver/blit/blit_operations.h"
#include "driver/compute/compute_context.h"
#include "driver/programs/sampled_programs.h"
#include "driver/resources/pooled_allocator.h"
#include "driver/submission/encoder_interface.h"

namespace Zarn {

/// Tools count buffer slots from the last one.
constexpr std::optional<std::uint32_t> toolsSlot(std::int32_t index) {
    constexpr std::int32_t last = ComputeSlot::last;
    if (index > 0 || index < -last) return {};
    return std::uint32_t(last + index);
}

template <class Encoder>
class ComputeOperations : public Encoder {
public:
    using Encoder::isOpen;

    void setComputePipelineState(_TLQComputePipelineState* pipeline) override;
    void setThreadgroupMemoryLength(std::uint64_t length, std::uint64_t index) override;
    void setImageblockWidth(std::uint64_t width, std::uint64_t height) override;
    void dispatchThreadgroups(TLQSize threadgroups, TLQSize threadsPerThreadgroup) override;
    void dispatchThreads(TLQSize threads, TLQSize threadsPerThreadgroup) override;
    using Encoder::executeCommandsInBuffer;
    /// Commands that the buffer does not have are left out.
    void executeCommandsInBuffer(GantrelTellanIndirectCommandBuffer* commands,
                                 TLQRange range) override;

    void filterCounterRangeWithFirstBatch(std::uint32_t first, std::uint32_t last,
                                          std::uint32_t) override {
        if (isOpen()) _impl->common.countBatches(first, last);
    }
    /// Of all dispatches since the last call.
    bool commandBatchIdRangeMin(std::uint32_t* minimum, std::uint32_t* maximum) override {
        if (!isOpen()) return false;
        _impl->common.endUserCommand();
        return _impl->common.userDrawTokenIndex(minimum, maximum);
    }
    std::uint32_t commandBatchIdOffset() const override { return 0; }

    /// Programs of the driver's own run through the same context.
    ComputeContext& impl() { return *_impl; }

protected:
    /// Whether the program runs in such threadgroups.
    bool takesThreads(const TLQSize& threadsPerThreadgroup,
                      const char* method = __builtin_FUNCTION()) const;
    const ComputePipeline* pipeline() const { return _pipeline; }
    void forgetPipeline() {
        _pipeline = nullptr;
        _indirectPipeline = 0;
    }
    /// If the commands can run in this pass. Those of a buffer that is not executable do nothing.
    void execute(GantrelTellanIndirectCommandBuffer* commands, const IndirectRange& range,
                 const char* method = __builtin_FUNCTION());

    std::unique_ptr<SampledPrograms> _sampled;  ///< only of sampled encoders, from the start
    Recycled<EncoderComputeContext> _impl{nullptr, {nullptr}};

private:
    const ComputePipeline* _pipeline = nullptr;
    std::uint64_t _indirectPipeline = 0;  ///< as commands name it; 0: they cannot run it
};

extern template class ComputeOperations<ComputeEncoder>;
extern template class ComputeOperations<BlitOperations<ComputeEncoderNext>>;

}  // namespace Zarn
