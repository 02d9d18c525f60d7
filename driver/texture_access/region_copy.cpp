/*
 * Checks a copy between client memory and one level of a texture, and carries it out in the memory
 * order that the texture has. `validateRegion` refuses regions, levels and client images that do
 * not fit; `copyRegion` relies on that and repeats little of it. It locks the surfaces, turns
 * pixels into elements, which are blocks in block-compressed formats, and picks a path: plain rows
 * for linear memory, a walk of its own for compressed levels, else an element layout for each
 * depth slice. Writes through a page table map their pages first. False means that something was
 * refused or not copied.
 */
#include "driver/texture_access/region_copy.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <cstring>

#include "driver/common/bits.h"
#include "driver/texture_access/compressed_walk.h"
#include "driver/texture_access/element_copy.h"
#include "driver/texture_access/interchange_memory.h"
#include "driver/texture_access/sparse_layout.h"
#include "platform/panesh/panesh.h"
#include "platform/runtime/log.h"
#include "platform/runtime/mutex.h"
#include "platform/runtime/settings.h"

namespace Zarn {
namespace {

using Order = ZarnHardwareTextureMemoryOrder;

// Rounds down, but not below 1: 20 is 2 at level 3 and 1 at level 6. Shifting 32 bits by 32 or
// more is undefined, so such levels are answered apart.
std::uint32_t sizeAtLevel(std::uint32_t size, std::uint32_t level) {
    return level < 32 ? std::max(size >> level, 1u) : 1;
}

// The samples of a pixel are copied as one element: 4 samples of 4 bytes make 16.
std::uint64_t elementBytes(const TextureDescription& texture) {
    return std::uint64_t(texture.bytesPerElement) * texture.sampleCount;
}

// ---- Validation

bool refuse(const char* condition) {
    constexpr const char* format = "Zarn: Texture read/write assertion failed: ";
    const auto text = std::string(format) + condition + '\n';
    std::fputs(text.c_str(), stderr);
    // Both texts go out at both levels, so a refusal leaves four log entries besides the line on
    // stderr.
    for (const auto& line : {"Zarn: " + text, text}) {
        platform::systemLog(platform::LogLevel::error, line);
        platform::systemLog(platform::LogLevel::info, line);
    }
    return false;
}

/// Touches every page of the application's image, so that a missing one shows before anything is
/// half copied.
void touchPages(const ClientImage& client, std::uint64_t usedBytes, std::uint64_t rows,
                std::uint64_t images) {
    constexpr std::uint64_t page = 4096;
    const auto pitch = client.bytesPerRow ? client.bytesPerRow : usedBytes;
    // Has to be worked out before `rows` may become 1 below, since it spans all rows of an image.
    const auto imagePitch = client.bytesPerImage ? client.bytesPerImage : pitch * rows;
    if (pitch == usedBytes) {  // one long row
        usedBytes *= rows;
        rows = 1;
    }
    for (std::uint64_t image = 0; image < images; ++image) {
        for (std::uint64_t row = 0; row < rows; ++row) {
            // Volatile, or the compiler could drop reads whose values nobody uses.
            const volatile std::uint8_t* line = client.bytes + image * imagePitch + row * pitch;
            for (std::uint64_t offset = 0; offset < usedBytes; offset += page) (void)line[offset];
            // Steps from an unaligned start can miss the last page. If a row of 5000 bytes begins
            // 4000 bytes into a page, the steps read at 4000 and 8096, both before 8192; only the
            // last byte, at 8999, lies in the third page.
            if (usedBytes != 0) (void)line[usedBytes - 1];
        }
    }
}

/// Whether the application's image ends inside the address space. Rows that wrap around it would be
/// copied from and to memory before the image.
bool isAddressable(const ClientImage& client, std::uint64_t usedBytes, std::uint64_t rows,
                   std::uint64_t images) {
    using Wide = unsigned __int128;
    // 128 bits, so that the products below cannot wrap and make a huge image look small.
    const Wide pitch = client.bytesPerRow ? client.bytesPerRow : usedBytes;
    const Wide imagePitch = client.bytesPerImage ? Wide(client.bytesPerImage) : pitch * rows;
    // The last row counts only with its used bytes: 3 rows of 100 bytes at a pitch of 256 take 2 *
    // 256 + 100 = 612. Neither count may be 0 here, which `validateRegion` sees to beforehand.
    const Wide size = (images - 1) * imagePitch + (rows - 1) * pitch + usedBytes;
    return size <= ~std::uintptr_t{0} - std::uintptr_t(client.bytes);
}

// The order of the checks matters: the pages are read last, when the pointer is known not to be
// null and the sizes not to wrap.
bool zarnaAssertBufferIsValid(const TextureDescription& texture, const TextureRegion& region,
                              const ClientImage& client) {
    // A row of the client's image is a row of blocks. 10 pixels in blocks of 4 are 3 blocks, or 24
    // bytes at 8 bytes each.
    const auto usedBytes = divideUp(region.width, texture.blockWidth) * elementBytes(texture);
    if (!client.bytes) return refuse("bytes != nullptr");
    const auto rows = divideUp(region.height, texture.blockHeight);
    // Such images are in Morton order. With other sizes there would be gaps in it, and the last
    // blocks would lie behind the end of what `rows` rows take.
    if (texture.pvrtc && !(std::has_single_bit(usedBytes) && std::has_single_bit(rows))) {
        return refuse("region is a power of two in blocks");
    }
    // 0 stands for rows without gaps and passes.
    if (client.bytesPerRow != 0 && client.bytesPerRow < usedBytes) {
        return refuse("bytes_per_row >= used_bytes_per_row");
    }
    if (!isAddressable(client, usedBytes, rows, region.depth)) {
        return refuse("bytes + image size <= address space");
    }
    touchPages(client, usedBytes, rows, region.depth);
    return true;
}

// ---- One level, one depth slice

/// What a copy works on, in elements.
struct ElementCopy {
    // Texture and level are only referred to and must outlive the copy.
    const TextureDescription& texture;
    const LevelMemory& level;
    ElementRegion region;
    std::uint8_t* client;
    std::uint64_t pitch;
    CopyDirection direction;

    // PVRTC images are in Morton order on the client's side too, so `pitch` has no meaning for
    // them.
    void run(const ElementLayout& layout, std::uint8_t* memory) const {
        if (texture.pvrtc) {
            copyMortonElements(layout, memory, region, client, direction);
        } else {
            copyElements(layout, memory, region, client, pitch, direction);
        }
    }
};

void copyLinear(const ElementCopy& copy) {
    const auto bytes = elementBytes(copy.texture), rowBytes = copy.region.width * bytes;
    auto* texture = copy.level.data + copy.region.y * copy.level.stride + copy.region.x * bytes;
    const bool write = copy.direction == CopyDirection::write;
    auto *to = write ? texture : copy.client, *from = write ? copy.client : texture;
    const auto toPitch = write ? copy.level.stride : copy.pitch;
    const auto fromPitch = write ? copy.pitch : copy.level.stride;
    // With elements of 4 bytes and a stride of 256, a region 64 wide can leave no gaps on either
    // side and goes in one piece. One that is 32 wide has to go row by row, or the copy would run
    // over its neighbours.
    if (toPitch == rowBytes && fromPitch == rowBytes) {
        std::memcpy(to, from, rowBytes * copy.region.height);
        return;
    }
    for (std::uint32_t row = 0; row < copy.region.height; ++row) {
        std::memcpy(to + row * toPitch, from + row * fromPitch, rowBytes);
    }
}

void copyTiled(const ElementCopy& copy, std::uint8_t* memory) {
    const auto& texture = copy.texture;
    const auto bytes = elementBytes(texture);
    const auto tile = tileSize(8 * bytes);
    if (!tile) return;
    // Blocks of compressed formats are counted at level 0 and then halved rounding up: 100 pixels
    // in blocks of 4 are 25 blocks, 13 at level 1 and 7 at level 2. Other formats round down, so
    // that 25 becomes 12.
    const auto width = texture.blockCompressed
                           ? divideUp(std::uint64_t(divideUp(texture.width, texture.blockWidth)),
                                      std::uint64_t(1) << copy.level.level)
                           : sizeAtLevel(texture.width, copy.level.level);
    copy.run(ElementLayout::tiled(*tile, *tile, kTileBytes, divideUp(width, tile->width()), bytes),
             memory);
}

void copyInterchange(const ElementCopy& copy, std::uint8_t* memory) {
    const auto& texture = copy.texture;
    const auto tile = InterchangeTile::of(texture);
    // The row of tiles is that of the texture's full width, whatever the level.
    auto layout =
        ElementLayout::interchange({ceilLog2(tile.width), ceilLog2(tile.height)},
                                   divideUp(texture.width, tile.width), texture.bytesPerElement);
    // A surface may be wider than the texture.
    if (copy.level.stride) layout.tileRowBytes = copy.level.stride;
    copy.run(layout, memory);
}

void copyTwiddled(const ElementCopy& copy, std::uint8_t* memory) {
    const auto& texture = copy.texture;
    const auto size = addressingSize(texture, copy.level.level, false);
    const TileShape level{ceilLog2(size.widthInBlocks), ceilLog2(size.heightInBlocks)};
    const auto bytes = elementBytes(texture);
    // The whole level is a single Morton order then, without tiles.
    if (!texture.blockTiled) return copy.run(ElementLayout::twiddled(level, bytes), memory);

    const auto& info = texture.blockInfo;
    const TileShape tile =
        reshapeTile({info.log2TileWidth, info.log2TileHeight}, level.width(), level.height());
    const auto inElements = [&](std::uint32_t size, std::uint32_t block) {
        return divideUp(sizeAtLevel(size, copy.level.level), block);
    };
    // Not taken from `size`, which may have been rounded up to a power of two and would then count
    // too many tiles in a row.
    auto width = inElements(texture.width, texture.blockWidth);
    const auto height = inElements(texture.height, texture.blockHeight);
    const auto alignment = 1u << info.log2Alignment;
    // Both sides must reach the alignment. If it is 32, a level of 100 x 40 is padded to 128 in
    // width, while one of 100 x 20 keeps its 100; with tiles 16 wide that makes 8 tiles in a row
    // against 7.
    if (width >= alignment && height >= alignment) width = roundUp(width, alignment);
    copy.run(ElementLayout::tiled(tile, level, std::uint64_t(info.pageBytes) * info.pagesPerTile,
                                  divideUp(width, tile.width()), bytes),
             memory);
}

// ---- Textures whose memory begins with their own page table

class SparseSlice {
public:
    /// `table` is the page table of the depth slice; pages are found from the texture's start.
    SparseSlice(const ElementCopy& copy, std::uint8_t* table)
        : _copy(copy),
          _size(sparseSizeOf(copy.texture)),
          _place(sparseLevel(_size, copy.level.slice, copy.level.level)),
          _table(reinterpret_cast<std::uint32_t*>(table)) {}

    /// False when there was no page for something that was to be written.
    bool run() {
        // Has to come first, since the copy below passes over whatever has no page.
        if (_copy.direction == CopyDirection::write) mapPages();
        if (isInTail()) return copyTail();
        bool isComplete = true;
        eachTile([&](std::uint32_t column, std::uint32_t row, const ElementCopy& part) {
            if (auto* page = pageOf(_place.entryOf(column, row))) {
                // The region is already cut to this tile and `page` is where the tile starts, so
                // the distances between tiles are 0.
                part.run(
                    ElementLayout::tiled(_place.tile, _place.level, 0, 0, _size.bytesPerElement),
                    page);
            } else {
                // Reading where no page is mapped leaves the client's pixels as they are and
                // counts as success, while a write there is lost. The remaining tiles are copied
                // in either case.
                isComplete &= _copy.direction == CopyDirection::read;
            }
        });
        return isComplete;
    }

private:
    bool isInTail() const { return _copy.level.level > _size.firstMipInTail; }

    // Other words lie between the runs of entries, so an index has to go through `place` before it
    // is used on the table.
    std::uint32_t& entry(std::uint64_t index) const {
        return _table[SparsePageEntry::place(index)];
    }

    std::uint8_t* pageOf(std::uint64_t index) const {
        // `this->` is needed because the local variable hides the method of the same name.
        const auto entry = SparsePageEntry::fromRaw(this->entry(index));
        if (!entry.get<SparsePageEntry::Mapped>()) return nullptr;
        // The entry holds a GPU address. The texture's own pair of addresses gives the way to the
        // CPU's view, so the distance between the two views has to be the same for the page as for
        // the texture.
        return _copy.texture.cpuAddress +
               (entry.get<SparsePageEntry::Page>() - _copy.texture.gpuAddress);
    }

    /// Cuts the region at the borders of pages.
    template <class Visitor>
    void eachTile(Visitor&& visit) const {
        const auto& region = _copy.region;
        const auto width = _place.tile.width(), height = _place.tile.height();
        for (auto y = region.y; y < region.y + region.height;) {
            const auto endY = std::min(region.y + region.height, (y / height + 1) * height);
            for (auto x = region.x; x < region.x + region.width;) {
                // The next border or the end of the region, whichever comes first. With tiles 128
                // wide, a region at x 100 of width 200 is cut into 100 to 128, 128 to 256 and 256
                // to 300.
                const auto endX = std::min(region.x + region.width, (x / width + 1) * width);
                auto part = _copy;
                // Relative to the tile, while the client pointer moves by the distance from the
                // region's corner: in the example above by 0, 28 and 156 elements.
                part.region = {x % width, y % height, endX - x, endY - y};
                part.client += (y - region.y) * _copy.pitch +
                               std::uint64_t(x - region.x) * _size.bytesPerElement;
                visit(x / width, y / height, part);
                x = endX;
            }
            y = endY;
        }
    }

    /// Level in the tail: element after element, since it may cross pages.
    bool copyTail() {
        bool isComplete = true;
        const auto size = addressingSize(_copy.texture, _copy.level.level, false);
        const auto layout = ElementLayout::twiddled(
            {ceilLog2(size.widthInBlocks), ceilLog2(size.heightInBlocks)}, _size.bytesPerElement);
        const auto start = get_level_offset_within_tail(_size, _copy.level.level);
        for (std::uint32_t row = 0; row < _copy.region.height; ++row) {
            for (std::uint32_t column = 0; column < _copy.region.width; ++column) {
                const auto offset =
                    start + layout.at(_copy.region.x + column, _copy.region.y + row);
                // With pages of 16384 bytes, offset 20000 lies in the second page of the tail,
                // 3616 bytes from its start.
                auto* page = pageOf(_place.firstEntry + offset / _size.pageBytes);
                if (!page) {
                    // The same rule as for whole tiles: only a write loses something here.
                    isComplete &= _copy.direction == CopyDirection::read;
                    continue;
                }
                auto* place = page + offset % _size.pageBytes;
                auto* client = _copy.client + row * _copy.pitch + column * _size.bytesPerElement;
                if (_copy.direction == CopyDirection::read) {
                    std::memcpy(client, place, _size.bytesPerElement);
                } else {
                    std::memcpy(place, client, _size.bytesPerElement);
                }
            }
        }
        return isComplete;
    }

    /// Gives the pages that a write needs to the entries that have none.
    void mapPages() {
        static platform::Mutex lock;  // textures share the rings of their heaps
        // Held for the whole mapping: `take` reads and moves the head of the ring in separate
        // steps, and two writers could otherwise both find the same entry unmapped.
        std::lock_guard guard(lock);
        // Without a ring a write reaches only the pages that are mapped already, and `run` reports
        // the rest.
        if (_copy.texture.freePageRing == 0) return;
        auto* ring = reinterpret_cast<FreePageRing*>(
            _copy.texture.cpuAddress + (_copy.texture.freePageRing - _copy.texture.gpuAddress));
        const auto map = [&](std::uint64_t index) {
            std::uint32_t page;
            // The entry is tested first, so that no page leaves the ring for one that has its page
            // already. When the ring is empty the entry stays as it is and the copy finds no page
            // there.
            if (SparsePageEntry::fromRaw(entry(index)).get<SparsePageEntry::Mapped>() ||
                !ring->take(page)) {
                return;
            }
            entry(index) = SparsePageEntry::mappedTo(page * SparsePageEntry::pageUnit).raw();
        };
        if (isInTail()) {
            const auto size = addressingSize(_copy.texture, _copy.level.level, false);
            const auto start = get_level_offset_within_tail(_size, _copy.level.level);
            // The Morton order spans powers of two on both sides, and all pages under it are
            // mapped, not just those that the region needs. 64 x 64 elements of 4 bytes from 12288
            // on end with byte 28671; with pages of 16384 bytes that is pages 0 and 1.
            const auto bytes = nextPowerOfTwo(size.widthInBlocks) *
                               nextPowerOfTwo(size.heightInBlocks) * _size.bytesPerElement;
            // Counts up to the page of the last byte, so that a level ending at a border does not
            // take the page behind it.
            for (auto page = start / _size.pageBytes; page <= (start + bytes - 1) / _size.pageBytes;
                 ++page) {
                map(_place.firstEntry + page);
            }
            return;
        }
        // Here a tile has a page to itself, so only the tiles that the region meets get one.
        eachTile([&](std::uint32_t column, std::uint32_t row, const ElementCopy&) {
            map(_place.entryOf(column, row));
        });
    }

    const ElementCopy& _copy;
    // Must be declared before `_place`, whose initializer reads it: members are initialized in the
    // order of their declaration.
    const SparseTextureSize _size;
    const SparseLevel _place;
    std::uint32_t* const _table;
};

/// From the page table of one depth slice to the next.
std::uint64_t pageTableBytes(const TextureDescription& texture, std::uint64_t sliceBytes) {
    constexpr std::uint64_t entryBytes = 8;  // with the words between the runs
    const std::uint64_t page = texture.sparsePageBytes;
    // Rounded up to whole runs, so that the table of each slice begins with a run. If a run had 4
    // pages, a slice of 10 pages would take 12 entries, or 96 bytes.
    return roundUp(sliceBytes, SparsePageEntry::run * page) / page * entryBytes;
}

// ---- Locks and slices

/// Holds the surfaces of a texture; `held` is false when one is refused.
class SurfaceLock {
public:
    SurfaceLock(const TextureDescription& texture, CopyDirection direction)
        : _texture(texture),
          _options(direction == CopyDirection::read ? std::uint32_t(PaneshLockReadOnly) : 0) {
        _plane = texture.surface &&
                 PaneshLockPlane(texture.surface, texture.surfacePlane, _options, nullptr) == 0;
        // The destructor still runs after this return; the two flags tell it which locks there are
        // to undo.
        if (texture.surface && !_plane) return;
        _second =
            texture.secondSurface && PaneshLock(texture.secondSurface, _options, nullptr) == 0;
        // A texture without surfaces has nothing to lock and counts as held.
        held = !texture.secondSurface || _second;
    }
    ~SurfaceLock() {
        if (_plane) {
            PaneshUnlockPlane(_texture.surface, _texture.surfacePlane, _options, nullptr);
        }
        if (_second) PaneshUnlock(_texture.secondSurface, _options, nullptr);
    }
    SurfaceLock(const SurfaceLock&) = delete;

    bool held = false;

private:
    const TextureDescription& _texture;
    // Kept so that a lock is undone with the options with which it was taken.
    const std::uint32_t _options;
    bool _plane = false, _second = false;
};

/// Elements that have a place in the layouts other than linear.
bool hasElementCopies(const TextureDescription& texture) {
    if (texture.layout.order == Order::interchange) {
        const auto tiles =
            InterchangeTiledMemory::getPlaneInfo(0, texture.pixelFormat, texture.bytesPerElement);
        // Pixels packed more tightly than their elements cannot be copied one by one: 10 bits per
        // pixel do not match elements of 2 bytes, which have 16.
        if (tiles.macroblock.bitsPerPixel != 8 * texture.bytesPerElement) return false;
    }
    // 0 has no bit set, so it is refused along with sizes such as 12.
    return std::has_single_bit(texture.bytesPerElement) && texture.bytesPerElement <= 16 &&
           std::has_single_bit(texture.sampleCount) && texture.sampleCount <= 8;
}

/// False when something was lost.
bool copyDepthSlice(const ElementCopy& copy, std::uint32_t depthSlice) {
    const auto& texture = copy.texture;
    if (texture.hasPageTable && !copy.level.tiled) {
        // The tables stand at the start of the texture, one after the other, and not at the
        // level's data. Tiled levels do not go through them.
        auto* table =
            texture.cpuAddress + depthSlice * pageTableBytes(texture, copy.level.sliceBytes);
        return SparseSlice(copy, table).run();
    }
    auto* memory = copy.level.data + depthSlice * copy.level.sliceBytes;
    if (copy.level.tiled) {
        copyTiled(copy, memory);
    } else if (texture.layout.order == Order::interchange) {
        copyInterchange(copy, memory);
    } else {
        copyTwiddled(copy, memory);
    }
    return true;
}

}  // namespace

// The two ways of counting can differ. For a size of 36 without blocks, level 3 has 36 >> 3 = 4
// elements; when level 0 is first rounded up to a power of two, it has 64 >> 3 = 8. Offsets come
// out wrong if a caller mixes them.
AddressingSize addressingSize(const TextureDescription& texture, std::uint32_t level,
                              bool isLevelTiled) {
    const bool halved =
        (texture.layout.order == Order::tiled && texture.blockCompressed && !isLevelTiled) ||
        (texture.layout.order == Order::twiddled && texture.powerOfTwoLevels);
    const auto side = [&](std::uint32_t size, std::uint32_t block) {
        if (!halved) return divideUp(sizeAtLevel(size, level), block);
        const auto blocks = std::uint32_t(nextPowerOfTwo(divideUp(std::max(size, 1u), block)));
        return sizeAtLevel(blocks, level);
    };
    return {side(texture.width, texture.blockWidth), side(texture.height, texture.blockHeight)};
}

bool validateRegion(const TextureDescription& texture, const TextureRegion& region,
                    std::uint32_t slice, std::uint32_t level, const ClientImage& client) {
    // In 64 bits, where the sum of the two levels cannot wrap.
    const auto absolute = std::uint64_t(texture.baseLevel) + level;
    const auto inside = [&](std::uint32_t start, std::uint32_t size, std::uint32_t whole,
                            std::uint32_t block) {
        // The level itself is checked further down, so one that is too large still gets here.
        // Limiting it to 32 before the cast keeps it from being cut to a small number.
        const auto atLevel =
            sizeAtLevel(whole, std::uint32_t(std::min<std::uint64_t>(absolute, 32)));
        // The last block may reach beyond the level: 10 pixels in blocks of 4 allow regions up to
        // 12. The sum is taken in 64 bits, so that a large start cannot wrap back into range.
        return std::uint64_t(start) + size <= roundUp(std::uint64_t(atLevel), block);
    };
    // Empty regions go first because the checks of the client's image subtract 1 from the numbers
    // of rows and images.
    if (region.width == 0) return refuse("width > 0");
    if (region.height == 0) return refuse("height > 0");
    if (region.depth == 0) return refuse("depth > 0");
    if (!inside(region.x, region.width, texture.width, texture.blockWidth)) {
        return refuse(
            "(xoffset + width) <= ALIGNGRAN_NPOT(getViewLevelWidth(mipmapLevel), "
            "block_width) && \"Region width OOB\"");
    }
    if (!inside(region.y, region.height, texture.height, texture.blockHeight)) {
        return refuse(
            "(yoffset + height) <= ALIGNGRAN_NPOT(getViewLevelHeight(mipmapLevel), "
            "block_height) && \"Region height OOB\"");
    }
    if (!inside(region.z, region.depth, texture.depth, 1)) {
        return refuse(
            "(zoffset + depth) <= getViewLevelDepth(mipmapLevel) && "
            "\"Region depth OOB\"");
    }
    if (slice >= texture.sliceCount()) {
        return refuse("slice < getNumSlices() && \"Specified slice OOB\"");
    }
    // `level` counts from the base level of the view: it has to lie in the view, and the sum in
    // the texture.
    if (level >= texture.requestedLevelCount || absolute >= texture.levelCount) {
        return refuse("mipmapLevel < getBaseNumMipmapLevels() && \"Specified mipmap level OOB\"");
    }
    if (texture.planeCount == 0) {
        return refuse("plane < getNumPlanes() && \"Specified plane OOB\"");
    }
    // Comes last, as it reads client memory over an extent that follows from the region.
    return zarnaAssertBufferIsValid(texture, region, client);
}

bool copyRegion(const TextureDescription& texture, const LevelMemory& level,
                const TextureRegion& region, const ClientImage& client, CopyDirection direction) {
    // Lives until the function returns, so that the surfaces stay locked during the whole copy.
    const SurfaceLock lock(texture, direction);
    if (!lock.held || !level.data || elementBytes(texture) == 0) return false;

    // Starts round down and sizes round up: in blocks of 4, x 4 and width 10 become element 1 and
    // 3 elements.
    const ElementRegion elements{region.x / texture.blockWidth, region.y / texture.blockHeight,
                                 divideUp(region.width, texture.blockWidth),
                                 divideUp(region.height, texture.blockHeight)};
    auto image = client;
    // The row comes before the image, whose default is made from it. From here on 0 no longer
    // occurs as a sign for rows without gaps.
    if (image.bytesPerRow == 0) image.bytesPerRow = elements.width * elementBytes(texture);
    if (image.bytesPerImage == 0) image.bytesPerImage = image.bytesPerRow * elements.height;

    ElementCopy copy{texture, level, elements, image.bytes, image.bytesPerRow, direction};
    if (texture.layout.order == Order::linear) {
        copyLinear(copy);
        return true;
    }
    if (level.level < texture.compressedLevelCount) {
        // Takes the region in pixels, not in elements, but the client's image with its distances
        // filled in.
        return copyCompressedRegion(texture, level, region, image, direction);
    }
    if (!hasElementCopies(texture)) return false;
    const bool volume = texture.layout.dimension == ZarnHardwareTextureDimension::d3;
    bool isComplete = true;
    // Only volumes are walked in depth; for other textures a single image is copied, at depth
    // slice 0.
    for (std::uint32_t i = 0; i < (volume ? region.depth : 1); ++i) {
        // A slice that lost something does not stop the ones after it; the result only remembers
        // the loss.
        isComplete &= copyDepthSlice(copy, volume ? region.z + i : 0);
        copy.client += image.bytesPerImage;
    }
    return isComplete;
}

}  // namespace Zarn
