/// All memory that the GPU sees. A GPU address is the distance from the arena's start, so one
/// subtraction converts between the two sides; every address and every resource identifier of the
/// process comes from here.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "driver/hardware/stream_address.h"
#include "platform/gpu/page_runs.h"

namespace platform::gpu {

/// Where an allocation has to lie.
enum class Zone : std::uint8_t {
    low,      // below 4 GiB: the hardware keeps 32 bits of its address
    general,  // everything else that is backed by memory
};

/// A run of pages. Without memory (`gpuAddress` 0) the request could not be met.
struct Allocation {
    std::uint64_t gpuAddress = 0;
    std::uint8_t* cpu = nullptr;
    std::uint64_t size = 0;  // whole pages, except for client memory
    std::uint32_t resourceID = 0;

    explicit operator bool() const noexcept { return gpuAddress != 0; }
};

class Arena {
public:
    /// The GPU finds the low zone's memory a second time this far above itself; the CPU does not.
    static constexpr std::uint64_t windowOffset = Zarn::codeWindow;

    /// Whether the limits of this process leave room for an arena. The constructor ends a process
    /// that has none.
    static bool isAllowed();

    Arena();
    ~Arena();
    Arena(const Arena&) = delete;
    Arena& operator=(const Arena&) = delete;

    /// Zeroed memory. With an address, there or not at all.
    Allocation allocate(std::uint64_t size, Zone zone, std::uint64_t address = 0,
                        std::uint64_t alignment = 1);
    /// Gives memory of the application a GPU address. It keeps its own CPU address: the one
    /// exception to the constant distance.
    Allocation adoptClient(void* pointer, std::uint64_t size);
    /// Addresses without memory until `map`: they read zero, and what is written there is lost with
    /// the next `dropStrayWrites`.
    Allocation reserve(std::uint64_t size);
    /// The same for memory that the GPU only reads: whoever writes it knows where it is. A program
    /// that writes here is at fault.
    Allocation reserveReadOnly(std::uint64_t size);
    bool isReadOnly(std::uint64_t gpuAddress) const;
    /// Whether the address may be without memory.
    bool isReservation(std::uint64_t gpuAddress) const;
    void free(const Allocation& allocation);

    /// Puts the memory behind `source` at `address`, inside a reservation. `unmap` takes it away,
    /// and so does the end of the memory. When the source is a reservation too, the copy has memory
    /// where the source has some. Addresses and size are multiples of a page. False when a range is
    /// not inside one allocation, or when the system has no room for so many pieces. Memory of the
    /// low zone and of the application is seen nowhere else.
    bool map(std::uint64_t address, std::uint64_t source, std::uint64_t size);
    bool unmap(std::uint64_t address, std::uint64_t size);
    /// All runs of a command. Memory that nobody has seen yet, and that comes in thousands of them,
    /// takes the order in which it is shown first: every reservation finds it there from then on,
    /// only its owner's addresses do not.
    bool map(std::span<const PageRun> runs);

    /// Called by the far side after each piece of work that wrote to reservations.
    void dropStrayWrites();

    /// Where the CPU finds the range; null unless it lies inside one allocation.
    std::uint8_t* cpu(std::uint64_t gpuAddress, std::uint64_t size) const;
    /// The parts of a range inside one allocation that have memory: all of it, unless the
    /// allocation is a reservation.
    std::vector<std::span<std::uint8_t>> memoryIn(std::uint64_t gpuAddress,
                                                  std::uint64_t size) const;
    /// The allocation that holds the address. An address of the window answers the low one.
    std::optional<Allocation> find(std::uint64_t gpuAddress) const;
    std::optional<Allocation> findResource(std::uint32_t resourceID) const;

    /// Never 0 nor all ones, and nobody else's until it goes back. Ascending in a thread until they
    /// begin anew. Each allocation has its own.
    std::uint32_t takeResourceID();
    void giveBackResourceID(std::uint32_t resourceID);

    /// Free memory otherwise waits for those who come next.
    void giveBackFreeMemory();

    /// For a process that was just forked off: it finds the arena as it is, and what it writes does
    /// not reach the memory of its parent.
    void leaveParent();

private:
    void giveOrder(std::span<const PageRun> runs);
    void hide(const Allocation& memory);

    struct State;
    std::unique_ptr<State> _state;
};

/// The arena of the process.
Arena& arena();

}  // namespace platform::gpu
