/// What every command encoder of the framework has, whatever it encodes. The encoders of the driver
/// derive from the classes of their kind, which stand in headers of their own.
#pragma once

#include <cstdint>
#include <string>

#include "platform/gantrel/command_queue.h"

/// An encoder belongs to its command buffer from its initializer to `endEncoding`; in between it is
/// the command buffer's current encoder. Destroying one that was never ended is harmless.
class GantrelTellanCommandEncoder : public platform::Object {
public:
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
    bool initWithCommandAllocator(GantrelTellan4CommandAllocator* allocator);
    void setCommandBuffer(GantrelTellanCommandBufferBase* commandBuffer);

protected:
    Ref<GantrelTellan4CommandAllocator> _allocator;
};
