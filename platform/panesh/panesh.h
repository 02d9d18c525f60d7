/// Shared surfaces: images that several frameworks of the host use at once, with a geometry that
/// their maker chose. A surface lies in the arena, so the GPU sees it where it is. Of other
/// processes, only forked ones see it, until they write there. Knows nothing of textures; whoever
/// makes one on a surface asks here how it is laid out.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "platform/gpu/arena.h"
#include "platform/runtime/object.h"
#include "platform/runtime/value.h"

inline constexpr const char* kPaneshCreationProperties = "kPaneshCreationProperties";
inline constexpr const char* kPaneshAllocSize = "kPaneshAllocSize";
inline constexpr const char* kPaneshOffset = "kPaneshOffset";

enum PaneshAddressFormat : std::uint32_t {
    PaneshAddressFormatLinear = 0,
    PaneshAddressFormatTwiddled = 2,
    PaneshAddressFormatTiled = 3,
    PaneshAddressFormatInterchange = 5,
};

enum PaneshLockOptions : std::uint32_t { PaneshLockReadOnly = 1 };

struct PaneshPlane {
    std::uint64_t width = 0, height = 0;  ///< in pixels
    std::uint64_t bytesPerRow = 0;        ///< of linear planes
    std::uint32_t addressFormat = PaneshAddressFormatLinear;
    std::uint32_t compressionType = 0;       ///< 0 none, 2 to 4 compressed
    std::uint32_t compressionFootprint = 0;  ///< 0 lossless, 1 to 3
    /// In pixels, both the same, or none. Textures need tiles of 16, and those with one colour
    /// channel of 16 bits tiles of 32. Either size will do for pixels of one byte, for video, and
    /// for format 20 unless it is compressed.
    std::uint64_t compressedTileWidth = 0, compressedTileHeight = 0;
    /// As many as its pixels have. With footprints 1 to 3, most formats need 3/4, 5/8 or 1/2 of it.
    std::uint64_t bytesPerTile = 0;
    /// Of one slice without its tile headers. 0: follows from the members above, unless the plane
    /// is tiled or twiddled: these have to say it.
    std::uint64_t dataBytes = 0;
};

struct PaneshDescription {
    std::uint32_t pixelFormat = 0;
    std::uint64_t sliceCount = 1;
    std::uint32_t cacheMode = 0;
    std::int32_t yCbCrMatrix = 0;
    std::uint8_t chromaLocation = 0;  ///< 1 to 6
    platform::Dictionary creationProperties = {};
    std::vector<PaneshPlane> planes = {};
};

class Panesh final : public platform::Object {
public:
    /// None when the planes need more memory than there is.
    static Ref<Panesh> make(PaneshDescription description);

    const PaneshDescription& description() const noexcept { return _description; }
    const platform::gpu::Allocation& memory() const noexcept { return _memory; }

    /// Where the parts of a plane begin, in bytes from the start of the memory. The headers of
    /// compressed tiles follow the tiles.
    struct Place {
        std::uint64_t data = 0, headers = 0;
    };
    /// Of a plane that the surface does not have: its end.
    Place place(std::uint64_t slice, std::uint64_t plane) const noexcept;

    /// Locks that have not been given back.
    std::int64_t lockCount() const noexcept { return _locks; }

    /// The surface that an address of the GPU belongs to. No hardware word tells how its tiles are
    /// made and what they lose: whoever plays the GPU's programs asks here.
    struct PlaneInMemory {
        Ref<Panesh> surface;  ///< none: in other memory
        std::uint64_t plane = 0;
        bool isHeader = false;  ///< behind the tiles
    };
    static PlaneInMemory find(std::uint64_t gpuAddress);

private:
    friend std::int32_t PaneshLock(Panesh*, std::uint32_t, std::uint32_t*);
    friend std::int32_t PaneshUnlock(Panesh*, std::uint32_t, std::uint32_t*);

    explicit Panesh(PaneshDescription description);
    ~Panesh() override;

    const PaneshDescription _description;
    std::vector<Place> _places;  ///< plane by plane, slice after slice
    platform::gpu::Allocation _memory;
    std::atomic<std::int64_t> _locks{0};
};

// ---- Properties of a surface

/// The creation properties; empty for any other key, or when there are none.
platform::Dictionary PaneshCopyValue(const Panesh* surface, const char* key);
/// A size or an offset inside a surface, rounded up to where one may lie.
std::uint64_t PaneshAlignProperty(const char* property, std::uint64_t value);
std::uint32_t PaneshGetPixelFormat(const Panesh* surface);
std::int32_t PaneshGetYCbCrMatrix(const Panesh* surface);
std::uint64_t PaneshGetSliceCount(const Panesh* surface);
/// 0x100 and 0x600 to 0xF00: the CPU does not cache the surface.
std::uint32_t PaneshGetCacheMode(const Panesh* surface);
bool PaneshIsTiled(const Panesh* surface);

struct PaneshBulkAttachments {
    std::uint8_t passedOn[61] = {};
    std::uint8_t chromaLocation = 0;
    std::uint8_t alsoPassedOn[70] = {};
};
static_assert(sizeof(PaneshBulkAttachments) == 132);
/// 0 for success.
std::int32_t PaneshGetBulkAttachments(const Panesh* surface, PaneshBulkAttachments* attachments);

// ---- Geometry of a plane. A plane that the surface does not have has no extent.

std::uint32_t PaneshGetAddressFormatOfPlane(const Panesh* surface, std::uint64_t plane);
std::uint32_t PaneshGetCompressionTypeOfPlane(const Panesh* surface, std::uint64_t plane);
std::uint32_t PaneshGetCompressionFootprintOfPlane(const Panesh* surface, std::uint64_t plane);
std::uint64_t PaneshGetHeightOfPlane(const Panesh* surface, std::uint64_t plane);
std::uint64_t PaneshGetBytesPerRowOfPlane(const Panesh* surface, std::uint64_t plane);
std::uint64_t PaneshGetWidthInCompressedTilesOfPlane(const Panesh* surface, std::uint64_t plane);
std::uint64_t PaneshGetHeightInCompressedTilesOfPlane(const Panesh* surface, std::uint64_t plane);
std::uint64_t PaneshGetBytesPerTileDataOfPlane(const Panesh* surface, std::uint64_t plane);
std::uint64_t PaneshGetCompressedTileWidthOfPlane(const Panesh* surface, std::uint64_t plane);
std::uint64_t PaneshGetCompressedTileHeightOfPlane(const Panesh* surface, std::uint64_t plane);

/// CPU addresses.
void* PaneshGetBaseAddressOfPlane(const Panesh* surface, std::uint64_t plane);
void* PaneshGetBaseAddressOfCompressedTileHeaderRegionOfPlane(const Panesh* surface,
                                                              std::uint64_t plane);
void* PaneshGetBaseAddressOfCompressedTileHeaderRegionOfSliceAndPlane(const Panesh* surface,
                                                                      std::uint64_t slice,
                                                                      std::uint64_t plane);
void* PaneshGetBaseAddressOfCompressedTileDataRegionOfSliceAndPlane(const Panesh* surface,
                                                                    std::uint64_t slice,
                                                                    std::uint64_t plane);

// ---- Access by the CPU. 0 for success; an unlock without a lock fails and is written to the log.

std::int32_t PaneshLock(Panesh* surface, std::uint32_t options, std::uint32_t* seed);
std::int32_t PaneshUnlock(Panesh* surface, std::uint32_t options, std::uint32_t* seed);
std::int32_t PaneshLockPlane(Panesh* surface, std::uint64_t plane, std::uint32_t options,
                             std::uint32_t* seed);
std::int32_t PaneshUnlockPlane(Panesh* surface, std::uint64_t plane, std::uint32_t options,
                               std::uint32_t* seed);
