/// Programs written in C++ in place of those that a shader compiler would make. Whoever describes a
/// kernel, or wants a program of the driver to do its work, gives a closure; the interpreter calls
/// it once for each launch. The closure sees what the hardware would have in registers and memory.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "platform/tellan/tlq_types.h"

namespace platform::gpu {

class PassTiles;
class RecordCheck;
struct Launch;

/// Ends a launch whose fault has been reported.
struct LaunchFault {};

/// Memory from an address to the end of its resource. An index behind that is a fault. Programs
/// that only read take it as `const`: what a record has not listed for writing is a fault too.
template <class T>
class LaunchMemory : public std::span<T> {
public:
    LaunchMemory(const Launch& launch, std::uint64_t address, std::span<T> memory)
        : std::span<T>(memory), _launch(launch), _address(address) {}
    inline T& operator[](std::size_t index) const;
    std::uint64_t address() const { return _address; }

private:
    const Launch& _launch;
    const std::uint64_t _address;
};

struct Launch {
    explicit Launch(RecordCheck& record);

    std::string_view name;
    std::uint64_t code = 0;      ///< where the program begins
    std::uint32_t keyState = 0;  ///< of a program of the driver: the state word of its key
    /// The grid counts threads too. That of a vertex program has vertices and instances, that of a
    /// program of pixels or tiles the pass's width, height and layers.
    TLQSize grid, threadsPerThreadgroup;
    PassTiles* tiles = nullptr;  ///< of programs that work on pixels or tiles (pass_tiles.h)

    // ---- Registers, as the state-load program leaves them; the others hold anything

    static constexpr std::size_t registers = 256;
    std::array<std::uint32_t, registers> uniforms;
    /// Of a described function: its `textures`, then its `writtenTextures`, in their order there.
    /// `GpuImage::read` and `GpuImage::written` in host/programs/gpu_image.h find texels by them.
    std::array<std::array<std::uint64_t, 3>, registers> imageStates;
    /// The state itself, then the border colour of those that have one.
    std::array<std::array<std::uint64_t, 3>, registers> samplerStates;

    std::uint64_t localMemory = 0;  ///< of each threadgroup or tile, in bytes

    // ---- Of described functions

    /// Of its buffers: two registers each. Where an acceleration structure, a function table or a
    /// tensor is bound, the first has its index. One of the driver's own buffers has the addresses
    /// of all things of its kind, by index: `driver/hardware/driver_slots.h` names them.
    std::span<const std::uint32_t> bindPoints;
    template <class T>
    LaunchMemory<T> buffer(std::uint32_t bindPoint) const {
        return at<T>(bufferAddress(bindPoint));
    }
    /// The words of its values follow the buffers.
    std::uint32_t value(std::size_t word) const {
        return uniforms.at(2 * bindPoints.size() + word);
    }

    // ---- Of all

    std::uint64_t threads() const { return grid.width * grid.height * grid.depth; }
    template <class T>
    LaunchMemory<T> at(std::uint64_t address) const {
        const auto memory = memoryFrom(address, alignof(T), !std::is_const_v<T>);
        return {*this, address, {reinterpret_cast<T*>(memory.data()), memory.size() / sizeof(T)}};
    }
    /// So many in a row; a fault where the resource ends before.
    template <class Byte = std::uint8_t>
    Byte* bytes(std::uint64_t address, std::uint64_t size) const {
        const auto memory = at<Byte>(address);
        memory[size - 1];
        return memory.data();
    }
    [[noreturn]] void fault(std::uint64_t address, const std::string& text) const;
    /// For whoever wants an address behind the resource that begins at `memory`, or holds it.
    [[noreturn]] void faultBehind(std::uint64_t memory, std::uint64_t address) const;
    /// For whoever writes to a compressed texture.
    void noteCompressedTexels() const;

private:
    std::uint64_t bufferAddress(std::uint32_t bindPoint) const;
    std::span<std::uint8_t> memoryFrom(std::uint64_t address, std::size_t alignment,
                                       bool isWritten) const;

    RecordCheck& _record;
};

template <class T>
T& LaunchMemory<T>::operator[](std::size_t index) const {
    if (index >= this->size()) {
        _launch.faultBehind(_address, _address + index * sizeof(T));
    }
    return std::span<T>::operator[](index);
}

// ---- For the compiler service and the interpreter

struct StandIn {
    std::string name;
    std::vector<std::uint32_t> bindPoints;
    std::function<void(Launch&)> runs;
    // Of threadgroup memory. Some is for each thread, and some for each SIMD group.
    std::uint32_t threadgroupBytes = 0, threadBytes = 0, simdGroupBytes = 0;
};

/// Stands at the entry of every program, in place of code. Images outlive the process, so a number
/// depends only on what the program is; 0 has no stand-in.
struct StandInMark {
    std::uint32_t marker = 0x50524F47;
    std::uint32_t number = 0;
    std::uint32_t keyState = 0;  ///< see `Launch`
};

/// Takes the place of an earlier one of that number.
void addStandIn(std::uint32_t number, StandIn standIn);
std::shared_ptr<const StandIn> findStandIn(std::uint32_t number);

}  // namespace platform::gpu
