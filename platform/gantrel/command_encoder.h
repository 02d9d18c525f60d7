/// What every command encoder of the framework has, whatever it encodes. The encoders of the driver
/// derive from the classes of their kind, which stand in headers of their own.
#pragma once

#include <cstdint>
#include <string>

#include "platform/runtime/object.h"
#include "platform/tellan/tlq_error.h"

class GantrelTellan4CommandAllocator;
class GantrelTellanBuffer;
class GantrelTellanCommandBufferBase;
class GantrelTellanDevice;
class GantrelTellanEvent;
class GantrelTellanTexture;
class _TLQProgramAddressTable;

/// An encoder belongs to its command buffer from its initializer to `endEncoding`; in between it is
/// the command buffer's current encoder, and open. Destroying one that was never ended is harmless.
class GantrelTellanCommandEncoder : public platform::Object {
public:
    GantrelTellanCommandEncoder();

    bool initWithCommandBuffer(GantrelTellanCommandBufferBase* commandBuffer);
    virtual void endEncoding();
    /// Of sampled encoders, for tools.
    virtual Ref<_TLQProgramAddressTable> endEncodingAndRetrieveProgramAddressTable();
    /// Every public call asks this first, `endEncoding`, too. One that comes after the end does
    /// nothing; the first of them is reported, and every other end.
    bool isOpen(const char* method = __builtin_FUNCTION()) const {
        return _commandBuffer || refuseAfterEnd(method);
    }

    GantrelTellanDevice* device() const { return _device; }
    const std::string& label() const { return _label; }
    void setLabel(const std::string& label) { _label = label; }
    virtual std::uint64_t globalTraceObjectID() const { return _globalTraceObjectID; }
    /// Counts the encoders of a command buffer, from 0.
    std::uint64_t numThisEncoder() const { return _number; }
    /// Whether the command buffer drops render work.
    bool skipRender() const;

    // Marks for tools, of which this host has none.
    void insertDebugSignpost(const std::string&) {}
    void pushDebugGroup(const std::string&) {}
    void popDebugGroup() {}

protected:
    ~GantrelTellanCommandEncoder() override;

    /// What the application asked for is lost: a report, and an error of the command buffer. Only
    /// while the encoder is open.
    void fail(const char* method, const char* reason) const;
    /// Whether these bytes are there for a command; if not, the encoder fails.
    bool reaches(const GantrelTellanBuffer* buffer, std::uint64_t offset, std::uint64_t size,
                 const char* method = __builtin_FUNCTION()) const;
    /// In place of the function of that name: an open encoder fails.
    platform::Nothing notSupported(const char* method) const;

    GantrelTellanDevice* _device = nullptr;
    Ref<GantrelTellanCommandBufferBase> _commandBuffer;

private:
    bool refuseAfterEnd(const char* method) const;

    mutable bool _refused = false;
    std::string _label;
    std::uint64_t _globalTraceObjectID = 0, _number = 0;
};

/// Version 4: made from an allocator first, put into a command buffer then.
class GantrelTellan4CommandEncoder : public GantrelTellanCommandEncoder {
public:
    GantrelTellan4CommandEncoder();

    bool initWithCommandAllocator(GantrelTellan4CommandAllocator* allocator);
    void setCommandBuffer(GantrelTellanCommandBufferBase* commandBuffer);

protected:
    ~GantrelTellan4CommandEncoder() override;

    Ref<GantrelTellan4CommandAllocator> _allocator;
};

/// Captures and dumps for tools.
class GantrelTellanDebugCommandEncoder : public GantrelTellanCommandEncoder {
public:
    virtual void startCaptureWithSettings(platform::Object* /*settings*/,
                                          platform::Object* /*from*/) {
        notSupported(__func__);
    }
    virtual void startCaptureWithSettings(platform::Object* /*settings*/) {
        notSupported(__func__);
    }
    virtual void startCapture() { notSupported(__func__); }
    virtual void stopCapture(platform::Object* /*capture*/) { notSupported(__func__); }
    virtual void stopCapture() { notSupported(__func__); }
    virtual std::uint32_t getLastStartStopCaptureResult() { return notSupported(__func__); }
    virtual void dumpBuffer(GantrelTellanBuffer* /*buffer*/, const std::string& /*name*/) {
        notSupported(__func__);
    }
    virtual void dumpBuffer(GantrelTellanBuffer* /*buffer*/) { notSupported(__func__); }
    virtual void dumpTexture(GantrelTellanTexture* /*texture*/, const std::string& /*name*/,
                             bool /*glMode*/) {
        notSupported(__func__);
    }
    virtual void dumpTexture(GantrelTellanTexture* /*texture*/, const std::string& /*name*/) {
        notSupported(__func__);
    }
    virtual void dumpTexture(GantrelTellanTexture* /*texture*/) { notSupported(__func__); }
    virtual void postFinishEvent(GantrelTellanEvent* /*event*/) { notSupported(__func__); }
    virtual void postFinishEvent() { notSupported(__func__); }
};
