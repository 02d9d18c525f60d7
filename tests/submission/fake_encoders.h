/// Encoders that do nothing but what command buffers see of them: each opens a record, and ends it
/// when it must. A device gets them with `useFakeEncoders`.
#pragma once

#include <optional>
#include <string>

#include "driver/device/device.h"
#include "driver/hardware/compute_words.h"
#include "driver/submission/command_buffer.h"
#include "driver/submission/command_buffer_next.h"
#include "driver/submission/context_common.h"
#include "tests/device/new_device.h"

namespace Zarn {

/// What the encoders of a test did, in order.
inline thread_local std::string encoderLog;

// Two pools are enough for openEmptyRecord. A fake that allocates from another pool needs it
// configured here as well.
inline const DataBufferConfigurations& fakePools() {
    static const auto pools = [] {
        DataBufferConfigurations pools{};
        pools[poolArguments].usage = 1;
        pools[poolComputeStream] = {8192, 512, 16, 1};
        return pools;
    }();
    return pools;
}

/// Opens a compute record without work.
inline void openEmptyRecord(ContextCommon& context) {
    auto& body = context.record.newCommand<ZarnComputeCommandRec>(CommandType::compute);
    constexpr auto none = CounterSample::none;
    body.counterSample = {none, none, none};
    context.contextSwitcher.setupComputeCommand(body, context.buffers);
    // Start and end are the same address, that of the ComputeEnd written next: the stream consists
    // of nothing else.
    body.controlStream = body.streamEnd =
        context.buffers.reserveStream(poolComputeStream, sizeof(ComputeEnd)).gpu;
    context.buffers.writeStream(poolComputeStream, ComputeEnd{});
}

// Holds one record open from construction until `end()`. The log gets "blit+ " when it opens and
// "blit- " when it ends, so a test can tell the end of a record from the end of its encoder.
// Destroying it logs nothing: whoever owns it has to call `end()`.
class FakeRecord {
public:
    // The cast is unchecked, so the buffer's device must be a ZarnFenworFamilyDevice. The context
    // is built first, as opening the record needs it.
    FakeRecord(GantrelTellanCommandBufferBase& buffer, CommandBuffer& state, const char* label)
        : _context(*static_cast<ZarnFenworFamilyDevice*>(buffer.device())->impl(), state,
                   *buffer.commandBufferStorage(), fakePools(), 0),
          _label(label) {
        openEmptyRecord(_context);
        encoderLog += _label + "+ ";
    }
    // Has no guard against a second call, so its owner must call it once for each record.
    void end() {
        _context.record.endCommand(_label);
        encoderLog += _label + "- ";
    }

private:
    ContextCommon _context;
    const std::string _label;
};

// Ending this encoder does not end its record. `endEncoding()` leaves the encoder with the command
// buffer as the previous one of its kind, and the record stays open until `deferredEndEncoding()`.
// In between, an encoder whose `canContinue()` is true can be taken up again with
// `reInitWithCommandBuffer()`.
class FakeBlitEncoder final : public BlitEncoder {
public:
    explicit FakeBlitEncoder(ZarnFenworFamilyCommandBuffer& buffer)
        : _record(buffer, buffer.impl(), "blit") {
        initWithCommandBuffer(&buffer);
    }
    void endEncoding() override {
        // An encoder that belongs to no command buffer has nowhere to be handed over to, so the
        // call does nothing.
        if (!_commandBuffer) return;
        // Handed over before the base class ends the encoding, while the command buffer is known
        // to be set.
        static_cast<ZarnFenworFamilyCommandBuffer&>(*_commandBuffer)
            .setPreviousBlitCommandEncoder(this);
        BlitEncoder::endEncoding();
    }
    void deferredEndEncoding() override { _record.end(); }
    bool canContinue() const override { return !fenceUpdated; }
    // Opens no record: work goes on in the one from the constructor, so the log shows a single
    // "blit+ " however often the encoder is taken up.
    void reInitWithCommandBuffer(ZarnFenworFamilyCommandBuffer* buffer) override {
        initWithCommandBuffer(buffer);
    }

    // For tests to set. With true, `canContinue()` refuses, as it would for an encoder whose fence
    // update must not be followed by more work in the same record.
    bool fenceUpdated = false;

private:
    FakeRecord _record;
};

// Keeps its record open after `endEncoding()` in the same way as the blit encoder, but has more
// conditions for being continued.
class FakeComputeEncoder final : public ComputeEncoder {
public:
    FakeComputeEncoder(ZarnFenworFamilyCommandBuffer& buffer,
                       const Fenwo::EncoderComputeServiceConfigA& config, bool samplesPrograms)
        : config(config),
          _samplesPrograms(samplesPrograms),
          _record(buffer, buffer.impl(), "compute") {
        initWithCommandBuffer(&buffer);
    }
    void endEncoding() override {
        if (!_commandBuffer) return;
        static_cast<ZarnFenworFamilyCommandBuffer&>(*_commandBuffer)
            .setPreviousComputeCommandEncoder(this);
        ComputeEncoder::endEncoding();
    }
    void deferredEndEncoding() override { _record.end(); }
    // Substreams rule out continuing: with a substreamCount of 2 the answer is false even if no
    // fence was updated.
    bool canContinue() const override { return !fenceUpdated && config.substreamCount == 0; }
    bool samplesPrograms() const override { return _samplesPrograms; }
    // Takes over the new configuration, so the next `canContinue()` goes by that one. The sampling
    // is ignored, and `samplesPrograms()` keeps the answer from construction.
    void reInitWithCommandBuffer(ZarnFenworFamilyCommandBuffer* buffer,
                                 const Fenwo::EncoderComputeServiceConfigA& next,
                                 const ProgramSampling*) override {
        initWithCommandBuffer(buffer);
        config = next;
    }

    Fenwo::EncoderComputeServiceConfigA config;
    bool fenceUpdated = false;

private:
    const bool _samplesPrograms;
    FakeRecord _record;
};

/// Its record is that of a compute encoder: command buffers cannot tell.
class FakeRenderEncoder final : public RenderEncoder {
public:
    explicit FakeRenderEncoder(ZarnFenworFamilyCommandBuffer& buffer)
        : _record(buffer, buffer.impl(), "render") {
        initWithCommandBuffer(&buffer);
    }
    void endEncoding() override {
        if (!_commandBuffer) return;
        static_cast<ZarnFenworFamilyCommandBuffer&>(*_commandBuffer)
            .setPreviousRenderCommandEncoder(this);
        RenderEncoder::endEncoding();
    }
    // `next` is null if the caller does not know which pass follows. The note comes after "render-
    // ", so a test can check which of the two cases ended the record.
    void deferredEndEncoding(TLQRenderPassDescriptor* next) override {
        _record.end();
        if (next) encoderLog += "(next pass known) ";
    }

private:
    FakeRecord _record;
};

// Unlike the encoders above, this one ends its record in `endEncoding()` itself and is not left
// with the command buffer. Its other overrides only log that they were called, which shows their
// order relative to the record's start and end.
class FakeComputeEncoderNext final : public ComputeEncoderNext {
public:
    explicit FakeComputeEncoderNext(ZarnFenworFamilyCommandBuffer_tlqnext& buffer)
        : _record(std::in_place, buffer, buffer.impl(), "compute") {
        initWithCommandAllocator(buffer.allocator());
        setCommandBuffer(&buffer);
    }
    void endEncoding() override {
        // The reset marks the record as ended, so a second `endEncoding()` neither ends nor logs
        // it again.
        if (_record) _record->end();
        _record.reset();
        ComputeEncoderNext::endEncoding();
    }
    void waitForFence(GantrelTellanFence*, std::uint64_t) override { encoderLog += "wait "; }
    void updateFence(GantrelTellanFence*, std::uint64_t) override { encoderLog += "update "; }
    void encodeSyncCompute(std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t) override {
        encoderLog += "barriers ";
    }
    void internalResolveCounterHeap(TLQCounterHeap*, std::uint64_t offset, std::uint64_t size,
                                    std::uint64_t address, GantrelTellanBuffer*) override {
        // An offset of 8, a size of 16 and an address of 4096 are logged as "resolve 8+16→4096 ".
        encoderLog += "resolve " + std::to_string(offset) + "+" + std::to_string(size) + "→" +
                      std::to_string(address) + " ";
    }
    void writeCommandBufferTimestamp(TLQCounterHeap*, std::uint32_t index) override {
        encoderLog += "timestamp " + std::to_string(index) + " ";
    }

private:
    std::optional<FakeRecord> _record;
};

// Replaces the functions with which the device makes its encoders. Encoders that exist already are
// not affected, so a test calls this before it begins to encode.
inline void useFakeEncoders(ZarnFenworFamilyDevice& device) {
    auto& encoders = *device.impl()->encoders;
    encoders.blit = [](auto& buffer, auto*) -> Ref<BlitEncoder> {
        return platform::make<FakeBlitEncoder>(buffer);
    };
    encoders.compute = [](auto& buffer, const auto& config,
                          const auto* sampling) -> Ref<ComputeEncoder> {
        // Of the sampling only its presence counts: the fake keeps a flag and not the pointer.
        return platform::make<FakeComputeEncoder>(buffer, config, sampling != nullptr);
    };
    encoders.render = [](auto& buffer, const auto&, const auto*) -> Ref<RenderEncoder> {
        return platform::make<FakeRenderEncoder>(buffer);
    };
    encoders.computeNext = [](auto& buffer, bool) -> Ref<ComputeEncoderNext> {
        return platform::make<FakeComputeEncoderNext>(buffer);
    };
}

}  // namespace Zarn
