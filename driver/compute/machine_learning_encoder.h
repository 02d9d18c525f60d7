/// The machine-learning encoder of version 4. The work itself is the host's; the driver writes the
/// record at which the GPU lets it begin and waits for its end.
#pragma once

#include <cstdint>
#include <optional>

#include "driver/submission/command_buffer_next.h"
#include "driver/submission/context_common.h"

class ZarnFenworFamilyMLContext final : public GantrelTellan4MachineLearningCommandEncoder {
public:
    /// Applications may forget to end it: its record is closed all the same.
    ~ZarnFenworFamilyMLContext() override {
        if (_commandBuffer) endEncoding();
    }
    bool initWithCommandBuffer(ZarnFenworFamilyCommandBuffer_tlqnext* commandBuffer);

    void endEncoding() override;
    void endEncodingWithSignalEvent(GantrelTellanEvent* signalEvent, GantrelTellanEvent* waitEvent,
                                    std::uint64_t signalValue, std::uint64_t waitValue) override;

    void barrierAfterQueueStages(std::uint64_t after, std::uint64_t before,
                                 std::uint64_t options) override;
    void barrierAfterStages(std::uint64_t after, std::uint64_t beforeQueue,
                            std::uint64_t options) override;
    /// There is nothing inside the encoder to be ordered.
    void barrierAfterEncoderStages(std::uint64_t, std::uint64_t, std::uint64_t) override {}
    void updateFence(GantrelTellanFence* fence, std::uint64_t afterStages) override;
    void waitForFence(GantrelTellanFence* fence, std::uint64_t beforeStages) override;

private:
    void endMLPass(const Zarn::MachineLearningCommandRec& work);

    std::optional<Zarn::ContextCommon> _impl;  ///< until the encoder ends
    Zarn::MachineLearningCommandRec* _work = nullptr;
};
