/// Bases of the state objects that a device makes, and small classes that host and driver share by
/// type only. The driver derives its own from them and overrides what it has; a method that nobody
/// has written yet reports "not supported" and answers nothing.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "platform/runtime/object.h"
#include "platform/runtime/value.h"
#include "platform/tellan/held.h"
#include "platform/tellan/tlq_error.h"
#include "platform/tellan/tlq_types.h"

class GantrelTellanBuffer;
class GantrelTellanDevice;
class GantrelTellanTexture;
class TLQDepthStencilDescriptor;
class TLQSamplerDescriptor;
class TLQTextureDescriptor;
class TLQTextureViewDescriptor;
class TLQTextureViewPoolDescriptor;

// The parameters of a default body are there for its reader.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

/// What every state keeps: the device that made it, and its label.
class TLQState : public platform::Object {
public:
    GantrelTellanDevice* device() const { return _device.get(); }
    const std::string& label() const { return _label; }

protected:
    bool initWithDevice(TLQHeld<GantrelTellanDevice> device, std::string label) {
        _device = std::move(device);
        _label = std::move(label);
        return bool(_device);
    }

private:
    TLQHeld<GantrelTellanDevice> _device;
    std::string _label;
};

class _TLQSamplerState : public TLQState {
public:
    bool initWithDevice(TLQHeld<GantrelTellanDevice> device,
                        const TLQSamplerDescriptor* descriptor);

    virtual std::uint64_t uniqueIdentifier() const { return notSupported(__func__); }
    virtual std::uint64_t resourceIndex() const { return notSupported(__func__); }
};

/// Where the colours go that programs write: a render pass can have its attachments in another
/// order than its pipelines.
class TLQColorAttachmentMap : public platform::Object {
public:
    std::uint64_t getPhysicalIndexForLogicalIndex(std::uint64_t index) const {
        return isThere(index, __func__) ? _physical[index] : index;
    }
    void setPhysicalIndex(std::uint64_t physical, std::uint64_t logical) {
        if (isThere(logical, __func__)) _physical[logical] = physical;
    }

private:
    bool isThere(std::uint64_t logical, const char* method) const {
        if (logical < _physical.size()) return true;
        TLQReportFailure(0, method, "Programs write no such colour");
        return false;
    }

    std::array<std::uint64_t, 8> _physical{0, 1, 2, 3, 4, 5, 6, 7};
};

class _TLQDepthStencilState : public TLQState {
public:
    bool initWithDevice(TLQHeld<GantrelTellanDevice> device,
                        const TLQDepthStencilDescriptor* descriptor);

    // Anything but 0 means yes.
    virtual std::uint64_t readsDepth() const { return notSupported(__func__); }
    virtual std::uint64_t writesDepth() const { return notSupported(__func__); }
    virtual std::uint64_t readsStencil() const { return notSupported(__func__); }
    virtual std::uint64_t writesStencil() const { return notSupported(__func__); }
};

/// A function of a pipeline, for whoever calls it by its place in a table.
class _TLQFunctionHandle : public TLQState {
public:
    bool initWithFunctionType(std::uint64_t type, std::string name,
                              TLQHeld<GantrelTellanDevice> device) {
        _functionType = type;
        return initWithDevice(std::move(device), std::move(name));
    }
    std::uint64_t functionType() const { return _functionType; }
    const std::string& name() const { return label(); }

    // 0 for functions of pipelines: programs find them in tables only.
    virtual std::uint64_t gpuResourceID() const { return notSupported(__func__); }
    virtual std::uint64_t resourceIndex() const { return notSupported(__func__); }

private:
    std::uint64_t _functionType = 0;
};

/// Texture views that live in consecutive slots; setting one answers its identifier.
class _TLQTextureViewPool : public TLQState {
public:
    bool initWithDevice(TLQHeld<GantrelTellanDevice> device,
                        const TLQTextureViewPoolDescriptor* descriptor);

    virtual std::uint64_t resourceViewCount() const { return notSupported(__func__); }
    virtual std::uint64_t baseResourceID() const { return notSupported(__func__); }
    virtual std::uint64_t setTextureView(GantrelTellanTexture* texture, std::uint64_t index) {
        return notSupported(__func__);
    }
    virtual std::uint64_t setTextureView(GantrelTellanTexture* texture,
                                         TLQTextureViewDescriptor* descriptor,
                                         std::uint64_t index) {
        return notSupported(__func__);
    }
    virtual std::uint64_t setTextureViewFromBuffer(GantrelTellanBuffer* buffer,
                                                   TLQTextureDescriptor* descriptor,
                                                   std::uint64_t offset, std::uint64_t bytesPerRow,
                                                   std::uint64_t index) {
        return notSupported(__func__);
    }
    virtual std::uint64_t copyResourceViewsFromPool(_TLQTextureViewPool* pool, TLQRange sourceRange,
                                                    std::uint64_t destinationIndex) {
        return notSupported(__func__);
    }
};

// ---- Counters, groups, power

class TLQCounterSampleBuffer : public platform::Object {
public:
    virtual GantrelTellanDevice* device() const { return notSupported(__func__); }
    virtual std::string label() const { return notSupported(__func__); }
    virtual std::uint64_t sampleCount() const { return notSupported(__func__); }
    virtual std::uint64_t sampleSize() const { return notSupported(__func__); }
    virtual Ref<platform::Data> resolveCounterRange(TLQRange range) {
        return notSupported(__func__);
    }
    virtual void fillWithByte(std::uint8_t byte) { notSupported(__func__); }
};

class TLQCounterHeap : public platform::Object {
public:
    virtual std::string label() const { return notSupported(__func__); }
    virtual void setLabel(const std::string& label) { notSupported(__func__); }
    virtual std::uint64_t count() const { return notSupported(__func__); }
    virtual std::uint64_t type() const { return notSupported(__func__); }
    virtual Ref<platform::Data> resolveCounterRange(TLQRange range) {
        return notSupported(__func__);
    }
    virtual void invalidateCounterRange(TLQRange range) { notSupported(__func__); }
};

/// Holds no resource of less than 129 bytes.
class TLQResourceGroup : public platform::Object {
public:
    virtual bool containsResource(platform::Object* resource) { return notSupported(__func__); }
};

class TLQDeadlineProfile : public platform::Object {};

class TLQPerformanceStateAssertion : public platform::Object {
public:
    virtual std::uint64_t requestedPerformanceState() const { return notSupported(__func__); }
    virtual bool wasPerformanceStateAssertionMaintained() const { return notSupported(__func__); }
};

#pragma GCC diagnostic pop
