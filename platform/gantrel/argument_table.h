/// What an application binds in version 4 of the API: addresses and handles by slot, in an object
/// of their own that any encoder can take.
#pragma once

#include <cstdint>

#include "platform/runtime/object.h"
#include "platform/tellan/tlq_error.h"

class GantrelTellanDevice;

// The parameters of a default body are there for its reader.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

/// Several threads may encode with one table at once. While one of them changes any of its slots,
/// no other may use it.
class _TLQ4ArgumentTable : public platform::Object {
public:
    virtual GantrelTellanDevice* device() const { return notSupported(__func__); }

    virtual void setAddress(std::uint64_t address, std::uint32_t index) { notSupported(__func__); }
    virtual void setAddress(std::uint64_t address, std::uint32_t attributeStride,
                            std::uint32_t index) {
        notSupported(__func__);
    }
    /// `address`: the `resourceIndex()` of an acceleration structure or a function table, or the
    /// `gpuResourceID()` of a tensor. Programs find it in the registers of the buffer.
    virtual void setResource(std::uint64_t address, std::uint32_t bufferIndex) {
        notSupported(__func__);
    }
    /// `handle`: the unique identifier, or what a view pool answers.
    virtual void setTexture(std::uint64_t handle, std::uint32_t index) { notSupported(__func__); }
    virtual void setSamplerState(std::uint64_t handle, std::uint32_t index) {
        notSupported(__func__);
    }

    virtual std::uint64_t bufferBindingCount() const { return notSupported(__func__); }
    virtual std::uint64_t textureBindingCount() const { return notSupported(__func__); }
    virtual std::uint64_t samplerBindingCount() const { return notSupported(__func__); }
    virtual void getBufferBindings(std::uint64_t* bindings, std::uint64_t count) const {
        notSupported(__func__);
    }
    virtual void getTextureBindings(std::uint64_t* bindings, std::uint64_t count) const {
        notSupported(__func__);
    }
};

#pragma GCC diagnostic pop
