/*
 * Ties an encoder to a command buffer and releases it again, and turns calls that cannot be
 * carried out into reports or errors. initWithCommandBuffer opens the encoder by setting
 * _commandBuffer, which isOpen tests, and endEncoding clears it. Since fail goes through that same
 * reference, it works only in between. A version-4 encoder takes its device from an allocator
 * first and opens later, through setCommandBuffer.
 */
#include "platform/gantrel/command_encoder.h"

#include <string_view>
#include <utility>

#include "platform/gantrel/command_buffer.h"
#include "platform/gantrel/device.h"
#include "platform/gantrel/resource.h"
#include "platform/runtime/within.h"
#include "platform/tellan/tlq_reflection.h"

GantrelTellanCommandEncoder::GantrelTellanCommandEncoder() = default;

// After endEncoding there is no command buffer left and nothing to do here. An encoder that is
// still current has to be taken out, or its command buffer would point to a dead object.
GantrelTellanCommandEncoder::~GantrelTellanCommandEncoder() {
    if (_commandBuffer && _commandBuffer->_currentCommandEncoder == this) {
        _commandBuffer->setCurrentCommandEncoder(nullptr);
    }
}

bool GantrelTellanCommandEncoder::initWithCommandBuffer(
    GantrelTellanCommandBufferBase* commandBuffer) {
    if (!commandBuffer) return false;
    _commandBuffer = commandBuffer;
    // A version-4 encoder can be given a command buffer again after its end; its first late call
    // is then reported anew.
    _refused = false;
    _device = commandBuffer->device();
    _globalTraceObjectID = _device->nextTraceObjectID();
    _number = commandBuffer->_encodersMade++;
    commandBuffer->setCurrentCommandEncoder(this);
    return true;
}

void GantrelTellanCommandEncoder::endEncoding() {
    if (!isOpen()) return;
    // The command buffer hears of the end while the encoder is still open. The reference goes
    // last, because both calls need it.
    _commandBuffer->encoderEnded(*this);
    _commandBuffer->setCurrentCommandEncoder(nullptr);
    _commandBuffer = nullptr;
}

Ref<_TLQProgramAddressTable>
GantrelTellanCommandEncoder::endEncodingAndRetrieveProgramAddressTable() {
    return notSupported(__func__);
}

bool GantrelTellanCommandEncoder::refuseAfterEnd(const char* method) const {
    // Compared as text, not by address. Ends leave _refused alone, so they do not use up the
    // single report for the other calls.
    if (std::string_view(method) == "endEncoding") {
        TLQReportFailure(0, method, "endEncoding has already been called");
    } else if (!std::exchange(_refused, true)) {
        TLQReportFailure(0, method, "This encoder has ended");
    }
    return false;
}

void GantrelTellanCommandEncoder::fail(const char* method, const char* reason) const {
    _commandBuffer->fail(method, reason);
}

bool GantrelTellanCommandEncoder::reaches(const GantrelTellanBuffer* buffer, std::uint64_t offset,
                                          std::uint64_t size, const char* method) const {
    if (buffer && platform::isWithin(offset, size, buffer->length())) return true;
    fail(method, buffer ? "The buffer ends before" : "There is no buffer");
    return false;
}

platform::Nothing GantrelTellanCommandEncoder::notSupported(const char* method) const {
    if (!_commandBuffer) return platform::notSupported(method);
    fail(method, "not supported");
    return {};
}

bool GantrelTellanCommandEncoder::skipRender() const {
    return _commandBuffer && _commandBuffer->skipRender();
}

GantrelTellan4CommandEncoder::GantrelTellan4CommandEncoder() = default;

GantrelTellan4CommandEncoder::~GantrelTellan4CommandEncoder() = default;

bool GantrelTellan4CommandEncoder::initWithCommandAllocator(
    GantrelTellan4CommandAllocator* allocator) {
    if (!allocator) return false;
    _allocator = allocator;
    // device() answers from here on, though the encoder stays closed until setCommandBuffer.
    _device = allocator->device();
    return true;
}

GantrelTellan4CommandBuffer* GantrelTellan4ComputeCommandEncoder::openCommandBuffer(
    const char* method) const {
    return isOpen(method) ? static_cast<GantrelTellan4CommandBuffer*>(_commandBuffer.get())
                          : nullptr;
}

void GantrelTellan4CommandEncoder::setCommandBuffer(GantrelTellanCommandBufferBase* commandBuffer) {
    initWithCommandBuffer(commandBuffer);
}
