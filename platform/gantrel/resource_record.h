/// What the kernel and every encoder know of a resource, in one place: the fast way from an object
/// of the API to its addresses. The driver fills the first words, the framework the rest.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "driver/hardware/word.h"

class GantrelTellanDevice;
class Panesh;

enum GantrelResourceKind : std::uint64_t {
    GantrelResourceKindBuffer = 1,
    GantrelResourceKindTexture = 2,
    GantrelResourceKindFunctionTable = 4,
};

/// Length and kind of a resource, with the driver's own marks between them.
struct GantrelResourceLength : Zarn::Word<GantrelResourceLength, std::uint64_t> {
    struct Length : Zarn::Field<0, 56> {};
    struct DriverFlags : Zarn::Field<56, 3> {};
    struct Internal : Zarn::Flag<59> {};
    struct Alias : Zarn::Flag<60> {};  ///< `driverWord` leads to the backing resource's record
    struct Kind : Zarn::Field<61, 3> {};
    using Fields = Zarn::FieldList<Length, DriverFlags, Internal, Alias, Kind>;
};

/// Length of the allocation that a resource lies in. Changes whenever its memory is replaced.
struct GantrelAllocationLength : Zarn::Word<GantrelAllocationLength, std::uint64_t> {
    struct Length : Zarn::Field<0, 56> {};
    struct SurfacePlane : Zarn::Field<56, 8> {};
    using Fields = Zarn::FieldList<Length, SurfacePlane>;
};

/// What residency lists are given. All zero stands for a resource that is not bound.
struct GantrelResourceInfo {
    Panesh* surface = nullptr;
    GantrelAllocationLength allocation;
    std::uint32_t resourceID = 0;  ///< of the allocation: everything inside it shares this number
    std::uint32_t usage = 0;       ///< said of it in every list
};
static_assert(sizeof(GantrelResourceInfo) == 24);

/// The words that encoders and programs read at fixed places.
struct GantrelResourceWords {
    void* driverWord = nullptr;  ///< a block from `calloc` that goes with the resource, or none
    std::uint64_t gpuAddress = 0;
    GantrelResourceLength lengthWord;
    std::uint64_t cpuAddress = 0;  ///< of buffers; 0 without a CPU mapping
    GantrelResourceInfo info;
};
static_assert(sizeof(GantrelResourceWords) == 56);
static_assert(offsetof(GantrelResourceWords, info.allocation) == 40);
static_assert(offsetof(GantrelResourceWords, info.resourceID) == 48);

struct GantrelResourceRecord : GantrelResourceWords {
    std::uint8_t* virtualAddress = nullptr;  ///< null without a CPU mapping
    std::uint64_t baseAddress = 0;           ///< 0 without GPU memory
    GantrelTellanDevice* device = nullptr;
    std::string label;
    /// Never the same for two resources; the low half is the resource identifier.
    std::uint64_t globalID = 0;
    std::uint8_t traceBytes[2] = {};
    std::uint64_t heapPlacement = 0;            ///< 0: not in a heap
    std::uint8_t* placementMetadata = nullptr;  ///< of compressed textures at a placed address
};

/// What the driver says of memory that it has made. The framework reads the members with a comment,
/// the kernel all of them. Initializers that are told the length get marks alone, which are `flags`
/// and `metadataBytes`; the others get a whole request.
struct GantrelResourceArgs {
    std::uint32_t word0 = 0;
    std::uint32_t cacheMode = 0;
    static constexpr std::uint32_t uncached = 0x400;
    std::uint16_t word8 = 0, word10 = 0, word12 = 0, word14 = 0;
    std::uint32_t word16 = 0;
    std::uint32_t executable = 0;
    std::uint64_t coreMode = 0;
    std::uint64_t pinnedAddress = 0;  ///< 0: anywhere
    std::uint64_t unroundedSize = 0;
    std::uint32_t pageSize = 0;
    std::uint32_t word52 = 0;
    std::uint64_t word56 = 0, word64 = 0;
    std::uint64_t length = 0;  ///< in bytes
    std::uint64_t word80 = 0;
    std::uint64_t flags = 0;
    /// Of a texture whose tiles lie row by row: the GPU has to find them in Morton order.
    static constexpr std::uint64_t blockTiled = 1;
    /// Of a buffer: the driver's own memory, which all queues share. Unless it is untracked, too,
    /// nobody else keeps its users in order.
    static constexpr std::uint64_t internal = 0x800000000, untracked = 0x1000000000;
    /// Of a whole request. With either bit, the GPU runs something from this memory.
    static constexpr std::uint64_t executed = 0x60000000;
    std::uint64_t metadataBytes = 0;  ///< compression metadata behind a texture's data

    /// A whole request, but for what sets some kinds of memory apart.
    static constexpr GantrelResourceArgs request(std::uint64_t length, std::uint64_t flags) {
        GantrelResourceArgs args;
        args.word8 = args.word10 = args.word12 = 1;
        args.word16 = 0x1000101;
        args.executable = flags & executed ? 0x8000 : 0;
        args.length = length;
        args.flags = flags;
        return args;
    }
    /// For a heap of whole pages.
    static constexpr GantrelResourceArgs forHeap(std::uint64_t size, std::uint32_t pageSize) {
        auto args = request((size + pageSize - 1) / pageSize * pageSize, 0);
        args.unroundedSize = size;
        args.pageSize = pageSize;
        return args;
    }
    /// Pools say at two places how long their blocks are.
    constexpr GantrelResourceArgs& setBlockLength(std::uint64_t bytes) {
        word8 = std::uint16_t(bytes);
        length = bytes;
        return *this;
    }

    bool operator==(const GantrelResourceArgs&) const = default;
};
static_assert(sizeof(GantrelResourceArgs) == 104);
static_assert(offsetof(GantrelResourceArgs, executable) == 20);
static_assert(offsetof(GantrelResourceArgs, pinnedAddress) == 32);
static_assert(offsetof(GantrelResourceArgs, length) == 72);
static_assert(offsetof(GantrelResourceArgs, flags) == 88);
static_assert(offsetof(GantrelResourceArgs, metadataBytes) == 96);
