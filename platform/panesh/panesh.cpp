/*
 * Lays out the slices and planes of a shared surface in one piece of arena memory, and answers
 * questions about that layout. `Panesh::make` checks a description, has the constructor turn it
 * into a table of offsets and one allocation, and enters the surface in a map by GPU address that
 * the whole process shares; the destructor takes it out again. The free functions read the
 * description or the table, and `find` goes the other way, from a GPU address to a plane. After
 * construction only the lock count of a surface changes.
 */
#include "platform/panesh/panesh.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <map>

#include "platform/runtime/log.h"
#include "platform/runtime/mutex.h"
#include "platform/runtime/settings.h"

using platform::pageSize;

namespace {

constexpr std::int32_t success = 0;
constexpr std::int32_t failure = -1;

/// Each header byte of a compressed tile stands for so many pixels.
constexpr std::uint64_t pixelsPerHeaderByte = 32;

// A tile that is only partly covered counts as a whole one: 100 pixels in tiles of 16 make 7. A
// tile size of 0 means that there are no tiles, and must not reach the division.
constexpr std::uint64_t tilesAcross(std::uint64_t pixels, std::uint64_t tile) {
    return tile ? (pixels + tile - 1) / tile : 0;
}
// A value that is already a multiple stays as it is. `unit` must not be 0.
constexpr std::uint64_t roundUpTo(std::uint64_t unit, std::uint64_t value) {
    return (value + unit - 1) / unit * unit;
}
/// Where the GPU expects the headers of a texture, too.
constexpr std::uint64_t headerAlignment = 128;

struct PlaneTiles {
    std::uint64_t columns, rows;
    explicit PlaneTiles(const PaneshPlane& plane)
        : columns(tilesAcross(plane.width, plane.compressedTileWidth)),
          rows(tilesAcross(plane.height, plane.compressedTileHeight)) {}
};

std::uint64_t dataBytes(const PaneshPlane& plane) {
    const PlaneTiles tiles(plane);
    // A size that the maker gave wins over any calculation. Otherwise tiles decide if there are
    // some, and rows of bytes if not.
    if (plane.dataBytes) return plane.dataBytes;
    return tiles.columns ? tiles.columns * tiles.rows * plane.bytesPerTile
                         : plane.bytesPerRow * plane.height;
}

/// Headers may lie in Morton order, which needs room for powers of two.
std::uint64_t headerBytes(const PaneshPlane& plane) {
    const PlaneTiles tiles(plane);
    // `bit_ceil(0)` is 1, so a plane without extent would still get room for a header if it went
    // on from here.
    if (plane.compressionType == 0 || tiles.columns == 0 || tiles.rows == 0) return 0;
    // For 100 by 50 pixels in tiles of 16, 7 by 4 tiles become 8 by 4. Each has 16 * 16 / 32 = 8
    // bytes of header, which makes 256 bytes.
    return std::bit_ceil(tiles.columns) * std::bit_ceil(tiles.rows) * plane.compressedTileWidth *
           plane.compressedTileHeight / pixelsPerHeaderByte;
}

/// Sizes far above these could not be added up.
bool isReasonable(const PaneshDescription& description) {
    // With these limits a plane has at most 2^16 by 2^16 tiles of 2^16 bytes, that is 2^48 bytes.
    // 8 planes in 4096 slices bring this to 2^63, which leaves room in 64 bits for headers and
    // padding. Whoever raises one limit has to do this sum again.
    constexpr std::uint64_t maxExtent = 1 << 16, maxBytes = 1ull << 40, maxSlices = 1 << 12;
    constexpr std::size_t maxPlanes = 8;
    for (const auto& plane : description.planes) {
        const auto extent = std::max({plane.width, plane.height, plane.compressedTileWidth,
                                      plane.compressedTileHeight, plane.bytesPerTile});
        // Rows of up to 2^24 bytes, times a height of up to 2^16, stay within `maxBytes`.
        if (extent > maxExtent || plane.bytesPerRow > maxBytes / maxExtent ||
            plane.dataBytes > maxBytes) {
            return false;
        }
    }
    return description.sliceCount <= maxSlices && description.planes.size() <= maxPlanes;
}

/// A plane that the surface does not have is one without extent.
const PaneshPlane& planeOf(const Panesh* surface, std::uint64_t plane) {
    // Its members are all zero, so the getters need no check of their own for a plane number that
    // is too high.
    static const PaneshPlane none;
    const auto& planes = surface->description().planes;
    return plane < planes.size() ? planes[plane] : none;
}

void* address(const Panesh* surface, std::uint64_t place) { return surface->memory().cpu + place; }

/// By the address of their memory. The last ones may go while the process ends.
struct Surfaces {
    platform::Mutex lock;
    std::map<std::uint64_t, WeakRef<Panesh>> byAddress;

    static Surfaces& all() {
        static auto& surfaces = *new Surfaces;
        return surfaces;
    }
};

}  // namespace

Panesh::Panesh(PaneshDescription description) : _description(std::move(description)) {
    std::uint64_t end = 0;
    for (std::uint64_t slice = 0; slice < _description.sliceCount; ++slice) {
        for (const auto& plane : _description.planes) {
            const auto data = end;
            // The headers get their offset even if the plane has none; it is then just the end of
            // the data, rounded up.
            const auto headers = roundUpTo(headerAlignment, data + dataBytes(plane));
            _places.push_back({data, headers});
            // The next plane starts on a new page, so the data offset of each plane is a multiple
            // of the page size.
            end = roundUpTo(pageSize, headers + headerBytes(plane));
        }
    }
    // One more entry marks the end. `place` answers with it for planes that do not exist, and
    // `find` needs it as the upper bound of the last plane.
    _places.push_back({end, end});
    _memory = platform::gpu::arena().allocate(end, platform::gpu::Zone::general);
}

Panesh::~Panesh() {
    // Without memory the surface was never entered in the map.
    if (!_memory) return;
    {
        auto& surfaces = Surfaces::all();
        std::lock_guard guard(surfaces.lock);
        // This has to come before the memory is freed. Otherwise a new surface could get the same
        // address while the old entry is still there; `emplace` would not replace it, and this
        // line would then erase the entry of an address in use.
        surfaces.byAddress.erase(_memory.gpuAddress);
    }
    platform::gpu::arena().free(_memory);
}

Ref<Panesh> Panesh::make(PaneshDescription description) {
    if (!isReasonable(description)) return nullptr;
    auto surface = Ref<Panesh>::adopt(new Panesh(std::move(description)));
    // Dropping the reference here runs the destructor, which has nothing to undo.
    if (!surface->_memory) return nullptr;
    auto& surfaces = Surfaces::all();
    std::lock_guard guard(surfaces.lock);
    surfaces.byAddress.emplace(surface->_memory.gpuAddress, surface);
    return surface;
}

Panesh::PlaneInMemory Panesh::find(std::uint64_t gpuAddress) {
    // Declared outside the block below, so that it outlives the guard: if it becomes the last
    // reference, the destructor wants the same lock.
    Ref<Panesh> surface;
    {
        auto& surfaces = Surfaces::all();
        std::lock_guard guard(surfaces.lock);
        // The first surface that starts behind the address; the one before it is the only one that
        // can contain it.
        const auto next = surfaces.byAddress.upper_bound(gpuAddress);
        if (next != surfaces.byAddress.begin()) surface = std::prev(next)->second.lock();
    }
    const auto offset = surface ? gpuAddress - surface->_memory.gpuAddress : 0;
    // The address may lie in a gap behind the surface. This also catches a surface without planes,
    // whose end is 0, before the division by their number below.
    if (!surface || offset >= surface->_places.back().data) return {};
    // The first place that starts behind the offset; the end entry makes sure that there is one.
    // Planes without bytes share their start with the next place, and the search passes over them.
    const auto next = std::ranges::upper_bound(surface->_places, offset, {}, &Place::data);
    const auto place = std::uint64_t(next - surface->_places.begin()) - 1;
    // With two planes, place 5 is plane 1 of slice 2. Padding behind the headers counts as header,
    // too.
    return {surface, place % surface->_description.planes.size(),
            offset >= surface->_places[place].headers};
}

Panesh::Place Panesh::place(std::uint64_t slice, std::uint64_t plane) const noexcept {
    const auto planes = _description.planes.size();
    // Both numbers are checked, since a plane number that is too high would otherwise land in the
    // next slice.
    return plane < planes && slice < _description.sliceCount ? _places[slice * planes + plane]
                                                             : _places.back();
}

// ---- Properties of a surface

platform::Dictionary PaneshCopyValue(const Panesh* surface, const char* key) {
    if (std::strcmp(key, kPaneshCreationProperties) != 0) return {};
    return surface->description().creationProperties;
}

std::uint64_t PaneshAlignProperty(const char*, std::uint64_t value) {
    // The same for any property, and the same rounding that the constructor uses between planes.
    return roundUpTo(pageSize, value);
}

std::uint32_t PaneshGetPixelFormat(const Panesh* surface) {
    return surface->description().pixelFormat;
}

std::int32_t PaneshGetYCbCrMatrix(const Panesh* surface) {
    return surface->description().yCbCrMatrix;
}

std::uint64_t PaneshGetSliceCount(const Panesh* surface) {
    return surface->description().sliceCount;
}

std::uint32_t PaneshGetCacheMode(const Panesh* surface) { return surface->description().cacheMode; }

// Also the answer for surfaces whose planes have compressed tiles; the getters for single planes
// tell about those.
bool PaneshIsTiled(const Panesh*) { return false; }

std::int32_t PaneshGetBulkAttachments(const Panesh* surface, PaneshBulkAttachments* attachments) {
    *attachments = {};
    // The bytes that are passed on around it stay zero.
    attachments->chromaLocation = surface->description().chromaLocation;
    return success;
}

// ---- Geometry of a plane

std::uint32_t PaneshGetAddressFormatOfPlane(const Panesh* surface, std::uint64_t plane) {
    return planeOf(surface, plane).addressFormat;
}

std::uint32_t PaneshGetCompressionTypeOfPlane(const Panesh* surface, std::uint64_t plane) {
    return planeOf(surface, plane).compressionType;
}

std::uint32_t PaneshGetCompressionFootprintOfPlane(const Panesh* surface, std::uint64_t plane) {
    return planeOf(surface, plane).compressionFootprint;
}

std::uint64_t PaneshGetHeightOfPlane(const Panesh* surface, std::uint64_t plane) {
    return planeOf(surface, plane).height;
}

std::uint64_t PaneshGetBytesPerRowOfPlane(const Panesh* surface, std::uint64_t plane) {
    return planeOf(surface, plane).bytesPerRow;
}

std::uint64_t PaneshGetWidthInCompressedTilesOfPlane(const Panesh* surface, std::uint64_t plane) {
    return PlaneTiles(planeOf(surface, plane)).columns;
}

std::uint64_t PaneshGetHeightInCompressedTilesOfPlane(const Panesh* surface, std::uint64_t plane) {
    return PlaneTiles(planeOf(surface, plane)).rows;
}

std::uint64_t PaneshGetBytesPerTileDataOfPlane(const Panesh* surface, std::uint64_t plane) {
    return planeOf(surface, plane).bytesPerTile;
}

std::uint64_t PaneshGetCompressedTileWidthOfPlane(const Panesh* surface, std::uint64_t plane) {
    return planeOf(surface, plane).compressedTileWidth;
}

std::uint64_t PaneshGetCompressedTileHeightOfPlane(const Panesh* surface, std::uint64_t plane) {
    return planeOf(surface, plane).compressedTileHeight;
}

void* PaneshGetBaseAddressOfPlane(const Panesh* surface, std::uint64_t plane) {
    // The plane in the first slice. For a plane that does not exist this is the address just
    // behind the surface, not null.
    return address(surface, surface->place(0, plane).data);
}

void* PaneshGetBaseAddressOfCompressedTileHeaderRegionOfPlane(const Panesh* surface,
                                                              std::uint64_t plane) {
    return address(surface, surface->place(0, plane).headers);
}

void* PaneshGetBaseAddressOfCompressedTileHeaderRegionOfSliceAndPlane(const Panesh* surface,
                                                                      std::uint64_t slice,
                                                                      std::uint64_t plane) {
    return address(surface, surface->place(slice, plane).headers);
}

void* PaneshGetBaseAddressOfCompressedTileDataRegionOfSliceAndPlane(const Panesh* surface,
                                                                    std::uint64_t slice,
                                                                    std::uint64_t plane) {
    return address(surface, surface->place(slice, plane).data);
}

// ---- Access by the CPU

std::int32_t PaneshLock(Panesh* surface, std::uint32_t, std::uint32_t*) {
    // Locks are only counted: nobody waits here, and the seed is not written.
    ++surface->_locks;
    return success;
}

std::int32_t PaneshUnlock(Panesh* surface, std::uint32_t, std::uint32_t*) {
    // Counting down and testing is one atomic step, so of two threads that give back a single lock
    // only one succeeds. Without a lock the count goes from 0 to -1, and the next line puts it
    // back.
    if (--surface->_locks >= 0) return success;
    ++surface->_locks;
    platform::systemLog(platform::LogLevel::fault, "a surface was unlocked that is not locked");
    return failure;
}

// The memory of all planes is one: to lock a plane is to lock the surface.
std::int32_t PaneshLockPlane(Panesh* surface, std::uint64_t, std::uint32_t options,
                             std::uint32_t* seed) {
    return PaneshLock(surface, options, seed);
}

std::int32_t PaneshUnlockPlane(Panesh* surface, std::uint64_t, std::uint32_t options,
                               std::uint32_t* seed) {
    return PaneshUnlock(surface, options, seed);
}
