/// Bases of pipeline states: programs with everything that is fixed for them, ready to be set on an
/// encoder. The driver derives its own and overrides what it has.
#pragma once

#include <cstdint>
#include <string>

#include "platform/gantrel/resource.h"
#include "platform/tellan/held.h"

class GantrelTellanDevice;

// The parameters of a default body are there for its reader.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

class _TLQComputePipelineState : public _TLQAllocation {
public:
    _TLQComputePipelineState() { _allocationType = TLQAllocationTypeComputePipelineState; }
    bool initWithDevice(TLQHeld<GantrelTellanDevice> device, std::string label) {
        _device = std::move(device);
        _label = std::move(label);
        return bool(_device);
    }

    GantrelTellanDevice* device() const { return _device.get(); }
    const std::string& label() const { return _label; }

    virtual std::uint64_t threadExecutionWidth() const { return notSupported(__func__); }
    virtual std::uint64_t maxTotalThreadsPerThreadgroup() const { return notSupported(__func__); }
    virtual std::uint64_t staticThreadgroupMemoryLength() const { return notSupported(__func__); }
    virtual std::uint64_t imageblockMemoryLengthForDimensions(TLQSize dimensions) const {
        return notSupported(__func__);
    }
    virtual std::uint64_t getComputeKernelTelemetryID() const { return notSupported(__func__); }
    virtual std::uint64_t uniqueIdentifier() const { return notSupported(__func__); }
    virtual std::uint64_t resourceIndex() const { return notSupported(__func__); }
    virtual std::uint64_t allocatedSize() const { return notSupported(__func__); }

private:
    TLQHeld<GantrelTellanDevice> _device;
    std::string _label;
};

#pragma GCC diagnostic pop
