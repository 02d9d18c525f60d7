/// The constants of a program in GPU memory: its data, and the samplers that it declares. Once
/// written it stays where it is, since state-load programs hold its address.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "driver/resources/heap.h"
#include "driver/resources/sampler_state.h"

namespace Zarn {

class Device;
struct ProgramTables;

class UniformBlock {
public:
    /// `executeIndirect`: programs that the GPU launches by itself reach it where they reach code.
    UniformBlock(Device& device, const ProgramTables& tables, bool customBorderColors,
                 bool executeIndirect);
    ~UniformBlock();
    UniformBlock(const UniformBlock&) = delete;
    UniformBlock& operator=(const UniformBlock&) = delete;

    /// Linking writes addresses into the data.
    BufferView data() const { return {_address, _memory.cpuAddress(), _dataBytes}; }
    std::uint64_t address() const { return _address; }
    std::uint64_t samplerArea() const { return _samplerArea; }  ///< its address; 0 without one
    const HeapBuffer& memory() const { return _memory; }

private:
    void writeSamplers(const ProgramTables& tables, std::uint32_t areaBytes,
                       bool customBorderColors);

    DeviceSamplers& _samplers;
    HeapBuffer _memory;
    std::uint64_t _address = 0, _dataBytes = 0, _samplerArea = 0;
    ConstantSamplerList _samplerWords;
    std::vector<std::shared_ptr<Fenwo::Sampler>> _bindlessSamplers;
};

}  // namespace Zarn
