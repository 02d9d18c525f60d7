#include "driver/raytracing/node_tables.h"

#include <cstring>
#include <span>
#include <vector>

#include "driver/device/fenwor_device.h"
#include "driver/resources/buffer.h"

namespace Zarn {
namespace {

// Bytes of each table, in the order in which kernels number them.
constexpr std::uint16_t qtbSubTableInfoGen1[] = {64, 768, 1024, 768, 1024, 672,  //
                                                 63, 63,  54,   54,  36,   36,   //
                                                 48, 48,  54,   54,  45,   45,   //
                                                 36, 36,  36,   36,  33,   33,   //
                                                 27, 27,  24,   24,  20,   20,   //
                                                 24, 24,  12,   12};
constexpr std::uint16_t qtbSubTableInfoGen2[] = {56, 768, 768, 672,          //
                                                 63, 63,  54,  54,  36, 36,  //
                                                 54, 54,  48,  48,  42, 42,  //
                                                 35, 35,  36,  36,  33, 33,  //
                                                 27, 27,  24,  24,  21, 21};

/// Where each table begins, then the tables. The kernels of this host pack no triangles and never
/// look into them, so they are empty.
std::vector<std::uint8_t> layOut(std::span<const std::uint16_t> sizes) {
    std::vector<std::uint32_t> offsets;
    auto end = std::uint32_t(sizes.size() * sizeof(std::uint32_t));
    for (const auto size : sizes) {
        offsets.push_back(end);
        end += size;
    }
    std::vector<std::uint8_t> bytes(end);
    std::memcpy(bytes.data(), offsets.data(), offsets.size() * sizeof offsets[0]);
    return bytes;
}

}  // namespace

GantrelTellanBuffer* NodeTables::buffer(std::uint32_t generation) {
    if (generation < 2) return nullptr;
    std::lock_guard lock(_making);
    if (_buffer) return _buffer.get();
    const auto bytes = generation < 5 ? layOut(qtbSubTableInfoGen1) : layOut(qtbSubTableInfoGen2);
    // Buffers that applications get keep their device, which keeps this one.
    const auto buffer = platform::make<ZarnBuffer>();
    if (!buffer->initUntrackedInternalBufferWithDevice(&_device, bytes.size(), 0)) return nullptr;
    std::memcpy(buffer->contents(), bytes.data(), bytes.size());
    _buffer = buffer;
    return _buffer.get();
}

}  // namespace Zarn
