/// What every command encoder of the framework has, whatever it encodes. The encoders of the driver
/// derive from the classes of their kind, which stand in headers of their own.
#pragma once

#include <cstdint>
#include <string>

#include "platform/runtime/object.h"

class GantrelTellan4CommandAllocator;
class GantrelTellanBuffer;
class GantrelTellanCommandBufferBase;
class GantrelTellanDevice;
class GantrelTellanEvent;
class GantrelTellanTexture;

/// An encoder belongs to its command buffer from its initializer to `endEncoding`; in between it is
/// the command buffer's current encoder. Destroying one that was never ended is harmless.
class GantrelTellanCommandEncoder : public platform::Object {
public:
    GantrelTellanCommandEncoder();

    bool initWithCommandBuffer(GantrelTellanCommandBufferBase* commandBuffer);
    virtual void endEncoding();

    GantrelTellanDevice* device() const { return _device; }
    const std::string& label() const { return _label; }
    void setLabel(const std::string& label) { _label = label; }
    std::uint64_t globalTraceObjectID() const { return _globalTraceObjectID; }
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

    GantrelTellanDevice* _device = nullptr;
    Ref<GantrelTellanCommandBufferBase> _commandBuffer;

private:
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

/// Captures and dumps for tools; this host has none.
class GantrelTellanDebugCommandEncoder : public GantrelTellanCommandEncoder {
public:
    virtual void startCaptureWithSettings(platform::Object*, platform::Object*) {}
    virtual void startCaptureWithSettings(platform::Object*) {}
    virtual void startCapture() {}
    virtual void stopCapture(platform::Object*) {}
    virtual void stopCapture() {}
    virtual std::uint32_t getLastStartStopCaptureResult() { return 0; }
    virtual void dumpBuffer(GantrelTellanBuffer*, const std::string&) {}
    virtual void dumpBuffer(GantrelTellanBuffer*) {}
    virtual void dumpTexture(GantrelTellanTexture*, const std::string&, bool) {}
    virtual void dumpTexture(GantrelTellanTexture*, const std::string&) {}
    virtual void dumpTexture(GantrelTellanTexture*) {}
    virtual void postFinishEvent(GantrelTellanEvent*) {}
    virtual void postFinishEvent() {}
};
