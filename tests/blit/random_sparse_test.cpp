/// Random sparse textures of all kinds. Their pages are mapped, unmapped, moved and shared, written
/// by copies and by render passes to every level, and compared with plain arrays. Memory beside
/// theirs must stay as it was.
///
/// `SEED` chooses other textures than the usual ones, `ROUNDS` how many pairs of them there are.
#include <algorithm>
#include <cstring>
#include <map>
#include <memory>
#include <random>
#include <set>
#include <sstream>

#include "driver/common/bits.h"
#include "tests/blit/blit_encoders.h"
#include "tests/support/setting.h"

namespace Zarn {
namespace {

using platform::make;

/// Who finds the pages of a texture, and who gives them.
enum class PageOwner { givenToKernel, givenToTable, ofHeap };

// Decides three things: which attachment `draw` binds, which bytes `upload` may put into the
// texture, and whether a texture whose pages the kernel finds may also be written by shaders.
enum class Aspect { colour, depth, stencil };

// `texelBytes` is the size of one element, and an element is a whole block where `block` is above
// 1. With a block of 4, a level 10 texels wide has 3 elements in a row.
struct TexelFormat {
    std::uint64_t pixelFormat, texelBytes;
    Aspect aspect = Aspect::colour;
    std::uint64_t block = 1;
};
// `anyShape` picks from these with equal chance. A new entry has to respect two limits elsewhere:
// `draw` and `compare` keep expected elements in 16 bytes, and `draw` decides by format number how
// many channels a clear fills.
constexpr TexelFormat texelFormats[] = {{13, 1},
                                        {23, 2},
                                        {73, 4},
                                        {53, 4},
                                        {113, 8},
                                        {123, 16},
                                        {250, 2, Aspect::depth},
                                        {252, 4, Aspect::depth},
                                        {253, 1, Aspect::stencil},
                                        {260, 4, Aspect::depth},
                                        {130, 8, Aspect::colour, 4},
                                        {204, 16, Aspect::colour, 4}};

/// What is known of some texels.
struct TileContent {
    // `isKnown` has a byte for each byte of `texels`, zero at first. Fresh content therefore
    // promises nothing: `compare` skips an element until a step has written it, as a newly mapped
    // page may hold leftovers.
    explicit TileContent(std::uint64_t bytes = 0) : texels(bytes), isKnown(bytes) {}
    Bytes texels, isKnown;
};
using SharedContent = std::shared_ptr<TileContent>;

/// A tile is what the GPU maps at once; a page of an application has one or more. In the tail, a
/// whole level.
struct Tile {
    SharedContent content;   ///< none: not mapped
    bool isUnclear = false;  ///< maybe mapped, to whatever
    /// The heap's page, and the place in it.
    std::uint64_t page = 0, inPage = 0;
};

// Both textures of a round are made from one shape, so their tiles have the same size and layout
// and pages can go from one to the other.
struct SparseShape {
    TexelFormat format;
    std::uint64_t type, width, height, depth, slices, levels;
    PageOwner pages;
    std::uint64_t pageSize;
    bool isCompressed;
    bool isDrawn = true;

    bool isVolume() const { return type == TLQTextureType3D; }
    // A side halves with each level but stays at 1 at the end: 300 at level 3 is 37, at level 9 it
    // would be 0 and is 1.
    static std::uint64_t side(std::uint64_t length, std::uint64_t level) {
        return std::max<std::uint64_t>(length >> level, 1);
    }
    /// Elements of the format.
    std::uint64_t widthOf(std::uint64_t level) const {
        return divideUp(side(width, level), format.block);
    }
    std::uint64_t heightOf(std::uint64_t level) const {
        return divideUp(side(height, level), format.block);
    }
    /// Levels of ASTC are halves of a power of two. Behind what can be seen of them they have pages
    /// too, which an application can map and move.
    std::uint64_t storedSide(std::uint64_t first, std::uint64_t seen, std::uint64_t level) const {
        // `first` and `seen` are counted in elements. A width of 300 has 75 elements of 4 texels
        // at level 0; at level 1, 38 of them can be seen, but the grid of pages is made for 128 /
        // 2 = 64.
        return format.pixelFormat == 204 ? side(nextPowerOfTwo(first), level) : seen;
    }
    // Slices stay the same at every level, while the depth of a volume shrinks with it: 12 layers
    // at level 0, then 6, 3 and 1.
    std::uint64_t layersOf(std::uint64_t level) const {
        return isVolume() ? side(depth, level) : slices;
    }
    // An upper limit for the test to choose shapes by, not an exact size: elements of block
    // formats count once for each texel, and smaller levels are left out.
    std::uint64_t bytes() const { return width * height * depth * slices * format.texelBytes; }
    friend std::ostream& operator<<(std::ostream& out, const SparseShape& shape) {
        return out << "format " << shape.format.pixelFormat << " type " << shape.type << ", "
                   << shape.width << " x " << shape.height << " x " << shape.depth << ", "
                   << shape.slices << " slices, " << shape.levels << " levels, pages "
                   << int(shape.pages) << " of " << shape.pageSize
                   << (shape.isCompressed ? ", compressed" : "");
    }
};

/// Layers are slices, or depth slices of a volume.
struct Layer {
    std::uint64_t level, layer;
};

struct SparseImage {
    Ref<GantrelTellanTexture> texture;
    std::vector<std::vector<Tile>> levels;  ///< by level, then by layer, row and column
    std::uint64_t firstTailPage = 0;        ///< in the heap, for the first slice
};

/// A level of a slice, in the texture or in a view that shows it too.
struct LevelSeen {
    // Both numbers count from where `texture` begins, so they are only right together with it. The
    // model keeps using the numbers of the whole texture.
    Ref<GantrelTellanTexture> texture;
    std::uint64_t slice, level;
};

/// In pages of an application.
struct PageArea {
    std::uint64_t x, y, width, height;
};

/// As the API wants them.
struct PagesAt {
    // Counted in the whole texture. `transfer` turns slice and level into those of a view, the
    // origin stays as it is because a view does not shift pages within a level.
    std::uint64_t slice, level;
    TLQOrigin origin;

    friend std::ostream& operator<<(std::ostream& out, const PagesAt& pages) {
        return out << " slice " << pages.slice << " level " << pages.level << " at "
                   << pages.origin.x << ' ' << pages.origin.y << ' ' << pages.origin.z;
    }
};

// Each step runs one operation on the GPU and makes the same change to a model in `_images`, whose
// tiles point to what their pages should hold. Tiles on the same page point to the same
// `TileContent`, so a write through one texture is expected in the other as well. `compare` then
// reads the textures back and holds them against the model. Steps wait for the GPU, so model and
// memory agree before the next one begins.
class RandomSparseTextures : public BlitEncoders {
protected:
    // Gives 0 for an empty range instead of dividing by zero. All choices draw from `_random`, so
    // one more or one fewer call changes everything that follows in the round.
    std::uint64_t below(std::uint64_t end) { return end == 0 ? 0 : _random() % end; }
    template <class T, std::size_t count>
    T oneOf(const T (&values)[count]) {
        return values[below(count)];
    }

    SparseShape anyShape();
    bool makeTextures();
    void step();
    void compare();
    void compareNeighbours();

    // Seeded anew for every round from the seed and the number of the round, so the choices of a
    // round do not depend on how many the earlier ones made.
    std::mt19937 _random;
    // What was done in this round, in order. It is printed when something fails, so a step should
    // be noted only once it is certain to run.
    std::ostringstream steps;
    SparseShape shape;

private:
    Ref<TLQTextureDescriptor> descriptorOfShape() const;
    void makeHeap(std::uint64_t type, std::uint64_t size);
    void measure(const GantrelTellanTexture& texture);
    void makePages();

    // ---- The grid of a level

    std::uint64_t pagesAcross(std::uint64_t level) const {
        // A page covers `_tilesOfPage` tiles in each direction, and a page that is only partly
        // used still counts. With tiles of 128 elements and 2 of them to a page, a level of 300
        // needs 2 pages, thus 4 tiles.
        return divideUp(shape.storedSide(shape.widthOf(0), shape.widthOf(level), level),
                        _tileWidth * _tilesOfPage);
    }
    std::uint64_t pagesDown(std::uint64_t level) const {
        return divideUp(shape.storedSide(shape.heightOf(0), shape.heightOf(level), level),
                        _tileHeight * _tilesOfPage);
    }
    /// Pages are whole, also at the edges of a level.
    std::uint64_t tilesAcross(std::uint64_t level) const {
        return pagesAcross(level) * _tilesOfPage;
    }
    std::uint64_t tilesDown(std::uint64_t level) const { return pagesDown(level) * _tilesOfPage; }
    // `_tail` can be equal to or above the number of levels; then the texture has no tail, and no
    // level passes this test.
    bool isTail(std::uint64_t level) const { return level >= _tail; }
    // Tiles of a level lie layer after layer, each row by row. With 4 tiles across and 3 down, the
    // tile at 2, 1 of layer 1 has the index (1 * 3 + 1) * 4 + 2 = 18. A level in the tail has one
    // tile for each layer, and `x` and `y` do not matter.
    Tile& tileAt(SparseImage& image, const Layer& place, std::uint64_t x, std::uint64_t y) const {
        auto& tiles = image.levels[place.level];
        if (isTail(place.level)) return tiles[place.layer];
        return tiles[(place.layer * tilesDown(place.level) + y) * tilesAcross(place.level) + x];
    }
    std::uint64_t tileBytes() const { return _tileWidth * _tileHeight * shape.format.texelBytes; }
    // The area counts pages, the visitor gets tiles, in coordinates of the level. With 2 tiles to
    // a page, the single page at 1, 0 is visited as columns 2 and 3 of rows 0 and 1.
    template <class Visitor>
    void eachTile(const PageArea& area, const Visitor& visit) const {
        for (auto y = area.y * _tilesOfPage; y < (area.y + area.height) * _tilesOfPage; ++y) {
            for (auto x = area.x * _tilesOfPage; x < (area.x + area.width) * _tilesOfPage; ++x) {
                visit(x, y);
            }
        }
    }

    // Without the tail there must be a level in front of it. When `_tail` is 0 this would still
    // answer level 0, which is then in the tail, so `step` checks for that first.
    Layer anyPlace(bool withTail) {
        const auto level = below(withTail ? shape.levels : std::min(_tail, shape.levels));
        return {level, below(shape.layersOf(level))};
    }
    // At least one area in three is the whole level. Others begin anywhere in the grid and end
    // inside it, with at least one page in each direction.
    PageArea anyArea(std::uint64_t level) {
        const auto width = pagesAcross(level), height = pagesDown(level);
        if (below(3) == 0) return {0, 0, width, height};
        const auto x = below(width), y = below(height);
        return {x, y, 1 + below(width - x), 1 + below(height - y)};
    }
    // A layer of a volume is reached by the origin's z, a slice by a number beside the region.
    // `sliceOf` is the other half of this: for a volume it gives 0.
    TLQRegion regionOf(const Layer& place, const PageArea& area) const {
        return {{area.x, area.y, shape.isVolume() ? place.layer : 0}, {area.width, area.height, 1}};
    }
    std::uint64_t sliceOf(const Layer& place) const { return shape.isVolume() ? 0 : place.layer; }
    LevelSeen anyViewOf(const SparseImage& image, std::uint64_t slice, std::uint64_t level);

    // ---- Steps

    void mapLevel(SparseImage& image, const Layer& place, const PageArea& area, bool maps);
    void mapTail(SparseImage& image, std::uint64_t slice, bool maps);
    void transfer(SparseImage& from, const PagesAt& source, const TLQSize& size, SparseImage& into,
                  const PagesAt& destination);
    void transferTail(SparseImage& from, SparseImage& into);
    void transferPages(SparseImage& from, SparseImage& into);
    void forgetBeyond(Tile& tile, std::uint64_t level, std::uint64_t column,
                      std::uint64_t row) const;
    bool meetsAPageTwice(SparseImage& image, const Layer& place, std::uint64_t x, std::uint64_t y,
                         std::uint64_t columns, std::uint64_t rows) const;
    void upload(SparseImage& image, const Layer& place);
    void copy(SparseImage& from, SparseImage& into, const Layer& source, const Layer& destination);
    void draw(SparseImage& image, const Layer& place);
    void write(SparseImage& image, const Layer& place, std::uint64_t x, std::uint64_t y,
               const std::uint8_t* texel, bool isKnown = true);
    // Null where nothing is mapped or where a move left it unclear. `write` then drops the texel,
    // and `copy` treats it as unknown.
    TileContent* contentOf(SparseImage& image, const Layer& place, std::uint64_t x,
                           std::uint64_t y) const {
        return tileAt(image, place, x / _tileWidth, y / _tileHeight).content.get();
    }
    // In bytes. Outside of the tail, content is stored by tile: with tiles of 128 x 128 and 4
    // bytes, the element at 130, 1 is at (1 * 128 + 2) * 4 = 520 of its tile. A level in the tail
    // is one array with rows as wide as the level.
    std::uint64_t placeInTile(std::uint64_t level, std::uint64_t x, std::uint64_t y) const {
        const auto texel = isTail(level) ? y * shape.widthOf(level) + x
                                         : y % _tileHeight * _tileWidth + x % _tileWidth;
        return texel * shape.format.texelBytes;
    }

    bool isFree(std::uint64_t page, std::uint64_t count) const;
    template <class Encode>
    void runMappings(Encode&& encode);
    void waitForQueue();
    /// Only version 4 knows pages that an application gives.
    template <class Encode>
    void runBlits(Encode&& encode) {
        shape.pages == PageOwner::ofHeap ? run(encode) : runNext(encode);
    }

    // Pages 0 to 23 of the heap serve all levels outside of the tails, for both textures. With so
    // few of them, separate mappings often land on the same page, which is how sharing comes
    // about.
    static constexpr std::uint64_t levelPages = 24;
    Ref<_TLQHeap> _heap;
    Ref<GantrelTellanResidencySet> _resident;
    std::uint64_t _pageBytes = 0;
    std::uint64_t _tileWidth = 0, _tileHeight = 0;  ///< elements
    std::uint64_t _tilesOfPage = 0;                 ///< in each direction
    std::uint64_t _tail = 0, _tailPages = 0;
    std::array<SparseImage, 2> _images;
    // Levels use the heap's page and the tile's place in it as the key, tails use page and level
    // in one number, and the layer. They cannot meet: tails begin at page 25, so their first
    // number is at least 25 * 256 = 6400, far above 23. Entries outlive an unmapping, as memory
    // keeps its bytes until the page is mapped again.
    std::map<std::pair<std::uint64_t, std::uint64_t>, SharedContent>
        _contents;                       ///< of pages of the heap
    std::vector<std::uint64_t> _guards;  ///< pages of nobody
    std::vector<Ref<GantrelTellanBuffer>> _neighbours;
    // Signalled with a value that grows by one for each wait. A value used before would already be
    // reached, and the wait would return at once.
    const Ref<GantrelTellanEvent> _mapped = device->newSharedEvent();
    std::uint64_t _waits = 0;
};

// ---- What there is

SparseShape RandomSparseTextures::anyShape() {
    // One side in four is a power of two from 1 to 512. The others are of any length, two thirds
    // of them up to 300 and one third up to 900, so levels often end in the middle of a tile.
    const auto anySide = [&] {
        return below(4) ? 1 + below(below(3) ? 300 : 900) : 1 << below(10);
    };
    SparseShape any{
        .format = texelFormats[below(std::size(texelFormats))],
        .type = oneOf({TLQTextureType2D, TLQTextureType2D, TLQTextureType2DArray,
                       TLQTextureTypeCube, TLQTextureTypeCubeArray, TLQTextureType3D}),
        .width = anySide(),
        .height = anySide(),
        .depth = 1,
        .slices = 1,
        .levels = 1,
        .pages = oneOf({PageOwner::givenToKernel, PageOwner::givenToTable, PageOwner::ofHeap}),
        .pageSize = oneOf({TLQSparsePageSize16, TLQSparsePageSize64, TLQSparsePageSize256}),
        .isCompressed = false};
    // The lines from here on narrow the free choice to what can be tested, and they build on each
    // other: `isDrawn` decides about the pages, and the type must be settled before slices and
    // sides are.
    const bool isPlain = any.format.aspect == Aspect::colour && any.format.block == 1;
    // Passes have no words for depth that is reached through a page table, and none has two planes.
    const bool hasPlanes = any.format.pixelFormat == TLQPixelFormatDepth32Stencil8;
    any.isDrawn = any.format.block == 1 && (isPlain || hasPlanes || below(3) != 0);
    // After these two lines, depth and stencil that are drawn have their pages found by the
    // kernel, and a texture that is not drawn never does. Plain colour keeps what was chosen.
    if (any.isDrawn && !isPlain) any.pages = PageOwner::givenToKernel;
    if (!any.isDrawn && any.pages == PageOwner::givenToKernel) any.pages = PageOwner::ofHeap;
    if (!isPlain && any.type == TLQTextureType3D) any.type = TLQTextureType2DArray;
    any.isCompressed = any.format.block == 1 && below(2);
    if (any.type == TLQTextureType2DArray) any.slices = 1 + below(3);
    if (any.type == TLQTextureTypeCube || any.type == TLQTextureTypeCubeArray) {
        // Faces of a cube are square. Halving the side makes up for 6 or 12 slices: 900 becomes
        // 451.
        any.height = any.width = 1 + any.width / 2;
        any.slices = any.type == TLQTextureTypeCube ? 6 : 12;
    }
    if (any.type == TLQTextureType3D) {
        any.depth = 1 + below(12);
        if (below(2)) any.width = any.height = 64 + below(200);
    }
    // Levels down to a single texel. The longest side decides: 300 has a bit width of 9, for 300,
    // 150, 75, 37, 18, 9, 4, 2 and 1. It has to come after the changes to the sides above.
    const auto most = std::uint64_t(std::bit_width(std::max({any.width, any.height, any.depth})));
    if (below(5)) any.levels = below(2) ? most : 1 + below(most);
    return any;
}

Ref<TLQTextureDescriptor> RandomSparseTextures::descriptorOfShape() const {
    const auto descriptor = make<TLQTextureDescriptor>();
    descriptor->textureType = shape.type;
    descriptor->pixelFormat = shape.format.pixelFormat;
    descriptor->width = shape.width;
    descriptor->height = shape.height;
    descriptor->depth = shape.depth;
    descriptor->mipmapLevelCount = shape.levels;
    const bool isCube = shape.type == TLQTextureTypeCube || shape.type == TLQTextureTypeCubeArray;
    // The API counts cubes here, the shape counts faces: 12 slices are an array of 2.
    descriptor->arrayLength = isCube ? shape.slices / 6 : shape.slices;
    descriptor->usage = TLQTextureUsageShaderRead;
    if (shape.isDrawn) descriptor->usage |= TLQTextureUsageRenderTarget;
    if (shape.pages == PageOwner::givenToKernel) {
        descriptor->sparseTier1 = true;
        if (shape.format.aspect == Aspect::colour) {
            descriptor->usage |= TLQTextureUsageShaderWrite | TLQTextureUsageCompressedShaderWrite;
        }
    }
    descriptor->compressionMode =
        shape.isCompressed ? TLQTextureCompressionModeDefault : TLQTextureCompressionModeNever;
    descriptor->resourceOptions = TLQResourceOptionsStorageModePrivate;
    // A texture from a sparse heap gets its page size from the heap, see `makeHeap`. One whose
    // pages are given has no heap when it is made, so it must name the size itself.
    if (shape.pages != PageOwner::ofHeap) descriptor->placementSparsePageSize = shape.pageSize;
    return descriptor;
}

void RandomSparseTextures::makeHeap(std::uint64_t type, std::uint64_t size) {
    const auto descriptor = make<TLQHeapDescriptor>();
    descriptor->type = type;
    descriptor->size = size;
    // One of these is for sparse heaps, the other for placement heaps. Setting both lets one
    // function make either, with pages as large as the textures expect.
    descriptor->sparsePageSize = descriptor->maxCompatiblePlacementSparsePageSize = shape.pageSize;
    _heap = device->newHeapWithDescriptor(descriptor.get());
}

// The order depends on who owns the pages. A sparse heap must be there before its textures. A
// placement heap comes last, because its size depends on the tails, which only a finished texture
// can tell. False means that a texture could not be made.
bool RandomSparseTextures::makeTextures() {
    // What was known belongs to the heap of the round before. Kept, it would be expected in the
    // new one under the same page numbers.
    _contents.clear();
    // Neighbours of earlier rounds stay and are still checked, so damage done beside a later
    // texture is noticed too. Two come with each round, so they are dropped after 21 rounds.
    if (_neighbours.size() > 40) _neighbours.clear();
    const auto descriptor = descriptorOfShape();
    if (shape.pages == PageOwner::ofHeap) makeHeap(TLQHeapTypeSparse, 256 << 20);
    for (auto& image : _images) {
        image = {};
        image.texture = shape.pages == PageOwner::ofHeap
                            ? _heap->newTextureWithDescriptor(descriptor.get())
                            : device->newTextureWithDescriptor(descriptor.get());
        if (!image.texture) return false;
        // Between 16 and 2015 bytes, made right after each texture and filled with a pattern. No
        // step touches these buffers, so any other byte in them was written by mistake.
        const auto bytes = 16 + below(2000);
        _neighbours.push_back(device->newBufferWithLength(bytes, 0));
        std::memset(_neighbours.back()->contents(), 0xA5, bytes);
    }
    // Has to come before the loop below, which needs the size of tiles and the start of the tail
    // to know how many tiles each level has.
    measure(*_images[0].texture);
    for (auto& image : _images) {
        for (std::uint64_t level = 0; level < shape.levels; ++level) {
            const auto tiles = isTail(level) ? 1 : tilesAcross(level) * tilesDown(level);
            image.levels.emplace_back(shape.layersOf(level) * tiles);
        }
    }
    if (shape.pages != PageOwner::ofHeap) makePages();
    return true;
}

void RandomSparseTextures::measure(const GantrelTellanTexture& texture) {
    _pageBytes = device->sparseTileSizeInBytesForSparsePageSize(shape.pageSize);
    const auto isKernels = shape.pages == PageOwner::givenToKernel;
    // For pages that the kernel finds, the tile stays the smallest one whatever size the
    // application chose, and a larger page is put together from several. In the other two cases a
    // tile is as large as the page.
    const auto tile = device->sparseTileSizeWithTextureType(
        shape.type, shape.format.pixelFormat, 1, isKernels ? TLQSparsePageSize16 : shape.pageSize);
    // The device counts in texels, the model in elements, so blocks are divided out once here.
    _tileWidth = tile.width / shape.format.block;
    _tileHeight = tile.height / shape.format.block;
    // A page is a square of tiles, so the side is the root of how many fit in: 4 tiles give 1 <<
    // (2 / 2) = 2, 16 give 4.
    _tilesOfPage = isKernels ? 1ull << floorLog2(_pageBytes / platform::pageSize) / 2 : 1;
    _tail = texture.firstMipmapInTail();
    _tailPages = texture.tailSizeInBytes() / _pageBytes;
}

/// First those for levels, then those of each tail, and behind each of these one of nobody.
void RandomSparseTextures::makePages() {
    // Example of a volume with 2 pages in its tail: levels take 0 to 23 and 24 is a guard; the
    // first texture's tail takes 25 and 26 with guard 27, the second's 28 and 29 with guard 30.
    // The heap then has 31 pages.
    auto pages = levelPages;
    _guards = {pages++};
    const auto tails = shape.isVolume() ? 1 : shape.slices;
    for (auto& image : _images) {
        image.firstTailPage = pages;
        for (std::uint64_t i = 0; i < tails; ++i) {
            pages += _tailPages;
            _guards.push_back(pages++);
        }
    }
    makeHeap(TLQHeapTypePlacement, pages * _pageBytes);
    // The queue lives longer than a round. The set of the round before is taken off it, or it
    // would collect one for each heap.
    if (_resident) queueNext->removeResidencySet(_resident.get());
    _resident = device->newResidencySetWithDescriptor(nullptr);
    _resident->addAllocation(_heap.get());
    _resident->commit();
    queueNext->addResidencySet(_resident.get());
    auto* const memory = static_cast<GantrelTellanHeap&>(*_heap)._resource->virtualAddress();
    // Done from the CPU, before the GPU has any mapping to this heap. `mapLevel` stays below page
    // 24 and `mapTail` within the pages of its slice, so the pattern should last until
    // `compareNeighbours`.
    for (const auto page : _guards) std::memset(memory + page * _pageBytes, 0x5A, _pageBytes);
}

// One call in three makes a view that begins at or before the wanted place and reaches to the end.
// If it begins at slice 1 and level 2, then slice 4 of level 3 is its slice 3 of level 1. Every
// use of the result must take these numbers, not the ones passed in.
LevelSeen RandomSparseTextures::anyViewOf(const SparseImage& image, std::uint64_t slice,
                                          std::uint64_t level) {
    if (below(3) != 0) return {image.texture, slice, level};
    const auto firstSlice = below(slice + 1), firstLevel = below(level + 1);
    // A view of a cube can begin at any face and have any number of them, which only an array of
    // 2D slices allows. For the two types here the slice is 0, so the view has just that one.
    const bool isAlone = shape.type == TLQTextureType2D || shape.isVolume();
    auto view = image.texture->newTextureViewWithPixelFormat(
        shape.format.pixelFormat, isAlone ? shape.type : TLQTextureType2DArray,
        {firstLevel, shape.levels - firstLevel}, {firstSlice, shape.slices - firstSlice});
    EXPECT_TRUE(view);
    steps << "through a view from slice " << firstSlice << " and level " << firstLevel << ": ";
    return {view, slice - firstSlice, level - firstLevel};
}

// ---- Mappings

void RandomSparseTextures::waitForQueue() {
    queueNext->commit(nullptr, 0);
    queueNext->signalEvent(_mapped.get(), ++_waits);
    // A failure here ends only this helper, and the caller goes on to update its model. The test
    // stops before the next step because it asks `HasFatalFailure`.
    ASSERT_TRUE(_mapped->waitUntilSignaledValue(_waits, 60000));
}

template <class Encode>
void RandomSparseTextures::runMappings(Encode&& encode) {
    const auto buffer = queue->commandBuffer();
    const auto encoder = buffer->resourceStateCommandEncoder();
    encode(*encoder);
    encoder->endEncoding();
    buffer->commit();
    // Waiting here lets callers change the model right after. It also keeps later steps, which may
    // use the other queue, from overtaking the mapping.
    buffer->waitUntilCompleted();
    ASSERT_FALSE(buffer->error()) << buffer->error()->description;
}

// Asks the model whether a tile of either texture holds one of the pages from `page` up to but
// without `page + count`. Tails need no look, as their pages are apart from those of levels.
bool RandomSparseTextures::isFree(std::uint64_t page, std::uint64_t count) const {
    for (const auto& image : _images) {
        for (std::uint64_t level = 0; level < std::min(_tail, shape.levels); ++level) {
            for (const auto& tile : image.levels[level]) {
                if (tile.content && tile.page >= page && tile.page < page + count) return false;
            }
        }
    }
    return true;
}

void RandomSparseTextures::mapLevel(SparseImage& image, const Layer& place, const PageArea& area,
                                    bool maps) {
    const auto count = area.width * area.height;
    const bool isGiven = shape.pages != PageOwner::ofHeap;
    // The first of `count` pages in a row that must end by page 24: for 6 pages it is at most 18.
    // Larger areas get 0 here; they cannot be mapped to given pages, but they can be unmapped,
    // which needs none.
    const auto page = below(levelPages - std::min(count, levelPages) + 1);
    if (maps && isGiven && count > levelPages) return;
    // What is compressed only makes sense where it was written.
    if (maps && shape.isCompressed && !isFree(page, count)) return;
    steps << (maps ? "map " : "unmap ") << &image - _images.data() << " level " << place.level
          << " layer " << place.layer << " at " << area.x << ' ' << area.y << ": " << area.width
          << " x " << area.height << " to " << page << '\n';
    const auto region = regionOf(place, area);
    const auto seen = anyViewOf(image, sliceOf(place), place.level);
    const auto mode = maps ? TLQSparseMappingModeMap : TLQSparseMappingModeUnmap;
    if (isGiven) {
        const TLQ4TextureMappingOperation operation{mode, region, seen.level, seen.slice, page};
        queueNext->updateTextureMappings(seen.texture.get(), _heap.get(), &operation, 1);
        waitForQueue();
    } else {
        runMappings([&](auto& encoder) {
            encoder.updateTextureMapping(seen.texture.get(), mode, region, seen.level, seen.slice);
        });
    }
    eachTile(area, [&](std::uint64_t x, std::uint64_t y) {
        auto& tile = tileAt(image, place, x, y);
        if (!maps) {
            // Unmapped for certain, in contrast to the source of a move. For pages that the kernel
            // finds, `compare` then expects zeroes here.
            tile = {};
        } else if (!isGiven) {
            // A tile that has a page of the heap keeps it and what it holds when it is mapped
            // again. Only one without content gets a new page, with unknown bytes.
            if (!tile.content) tile = {std::make_shared<TileContent>(tileBytes())};
        } else {
            // Given pages follow each other row by row through the area, counted from its corner.
            // In an area 3 pages wide that begins at 2, 1, the page at 4, 2 is column 2 of row 1
            // and gets `page` + 1 * 3 + 2.
            const auto column = x / _tilesOfPage - area.x, row = y / _tilesOfPage - area.y;
            const auto inPage = y % _tilesOfPage * _tilesOfPage + x % _tilesOfPage;
            const auto heapPage = page + row * area.width + column;
            // By reference, so that new content is also kept for the next mapping of this page.
            // Content found here is what another tile has, or what was left by an earlier one.
            // Compressed pages start over, since their old bytes mean nothing without the headers.
            auto& content = _contents[{heapPage, inPage}];
            if (!content || shape.isCompressed)
                content = std::make_shared<TileContent>(tileBytes());
            tile = {content, false, heapPage, inPage};
        }
    });
}

void RandomSparseTextures::mapTail(SparseImage& image, std::uint64_t slice, bool maps) {
    if (_tail >= shape.levels) return;
    // Each slice has its own pages and a guard behind them, hence the step of one more. With 2
    // pages in a tail, slice 1 begins 3 pages after slice 0.
    const auto page = image.firstTailPage + slice * (_tailPages + 1);
    for (auto& other : _images) {
        // Whoever shares these pages would read them with headers of its own.
        for (std::uint64_t i = 0; maps && shape.isCompressed && i < other.levels[_tail].size();
             ++i) {
            const auto& tile = other.levels[_tail][i];
            // Calls itself only to unmap, where this loop does not run, so it goes no deeper.
            // Unmapping empties all layers of a volume's tail, so the rest of the loop finds
            // nothing more to do there.
            if (tile.content && tile.page == page) mapTail(other, shape.isVolume() ? 0 : i, false);
        }
    }
    steps << (maps ? "map" : "unmap") << " tail of " << &image - _images.data() << " slice "
          << slice << '\n';
    const auto mode = maps ? TLQSparseMappingModeMap : TLQSparseMappingModeUnmap;
    // The depth is left to chance for a volume, because its tail is mapped as one whatever the
    // region says. The model below maps all layers in either case.
    const TLQRegion region{
        {}, {_tailPages, 1, shape.isVolume() && below(2) ? shape.layersOf(_tail) : 1}};
    const auto seen = anyViewOf(image, slice, _tail);
    if (shape.pages != PageOwner::ofHeap) {
        std::vector<TLQ4TextureMappingOperation> operations{
            {mode, region, seen.level, seen.slice, page}};
        // Must come to the same as one operation for the whole tail, with page `i` of the tail at
        // `page + i`. The model makes no difference between them.
        if (below(3) == 0) {  // one by one
            operations.clear();
            for (std::uint64_t i = 0; i < _tailPages; ++i) {
                operations.push_back(
                    {mode, {{i, 0, 0}, {1, 1, 1}}, seen.level, seen.slice, page + i});
            }
        }
        queueNext->updateTextureMappings(seen.texture.get(), _heap.get(), operations.data(),
                                         operations.size());
        waitForQueue();
    } else {
        runMappings([&](auto& encoder) {
            encoder.updateTextureMapping(seen.texture.get(), mode, region, seen.level, seen.slice);
        });
    }
    // A tail holds all remaining levels at once, so they change together. Only a volume has all
    // its layers in the one tail; otherwise the tails of other slices stay as they are.
    for (auto level = _tail; level < shape.levels; ++level) {
        const auto bytes = shape.widthOf(level) * shape.heightOf(level) * shape.format.texelBytes;
        for (std::uint64_t layer = 0; layer < shape.layersOf(level); ++layer) {
            if (!shape.isVolume() && layer != slice) continue;
            auto& tile = image.levels[level][layer];
            if (!maps) {
                tile = {};
                continue;
            }
            if (shape.pages == PageOwner::ofHeap && tile.content) continue;
            // Everything is where it was when the same pages come back.
            auto& content = _contents[{page << 8 | level, layer}];
            // Known bytes are taken up again only for given pages without compression. A heap may
            // hand out any page it has, so nothing can be said about what is in it.
            if (!content || shape.isCompressed || shape.pages == PageOwner::ofHeap) {
                content = std::make_shared<TileContent>(bytes);
            }
            tile = {content, false, page};
        }
    }
}

/// Pages of a heap move, others are shared.
void RandomSparseTextures::transfer(SparseImage& from, const PagesAt& source, const TLQSize& size,
                                    SparseImage& into, const PagesAt& destination) {
    const bool moves = shape.pages == PageOwner::ofHeap;
    steps << (moves ? "move " : "share ") << &from - _images.data() << source << ", " << size.width
          << " x " << size.height << " x " << size.depth << " to " << &into - _images.data()
          << destination << '\n';
    const auto read = anyViewOf(from, source.slice, source.level);
    const auto written = anyViewOf(into, destination.slice, destination.level);
    if (moves) {
        return runMappings([&](auto& encoder) {
            encoder.moveTextureMappingsFromTexture(
                read.texture.get(), read.slice, read.level, source.origin, size,
                written.texture.get(), written.slice, written.level, destination.origin);
        });
    }
    const TLQ4TextureMappingCopy copy{{source.origin, size}, read.level,    read.slice,
                                      destination.origin,    written.level, written.slice};
    queueNext->copyTextureMappingsFromTexture(read.texture.get(), written.texture.get(), &copy, 1);
    waitForQueue();
}

void RandomSparseTextures::transferTail(SparseImage& from, SparseImage& into) {
    const auto source = below(shape.isVolume() ? 1 : shape.slices);
    const auto destination = below(shape.isVolume() ? 1 : shape.slices);
    const bool moves = shape.pages == PageOwner::ofHeap;
    // A tail moved or shared onto itself changes nothing. With compression one texture cannot be
    // both sides, as the source is unmapped at the end.
    if (&from == &into && (shape.isCompressed || source == destination)) return;
    const TLQSize size{_tailPages, 1,
                       shape.isVolume() && !moves && below(2) ? shape.layersOf(_tail) : 1};
    transfer(from, {source, _tail, {}}, size, into, {destination, _tail, {}});
    for (auto level = _tail; level < shape.levels; ++level) {
        for (std::uint64_t layer = 0; layer < shape.layersOf(level); ++layer) {
            if (!shape.isVolume() && layer != destination) continue;
            auto& tile = from.levels[level][shape.isVolume() ? layer : source];
            // Takes over the pointer, not the bytes: for shared pages, later writes on either side
            // are expected on both. It must happen before a move marks the source, or the
            // destination would become unclear as well. An unmapped source leaves the destination
            // unmapped too.
            into.levels[level][layer] = tile;
            if (moves) tile = {{}, true};
        }
    }
    // Both have headers of their own: what one of them writes, the other cannot read.
    if (shape.isCompressed) mapTail(from, source, false);
}

// The GPU gets the region as chosen, even where it reaches past the destination or past the last
// layer. The model cuts it to what lies inside, so this also tests that the rest is left alone.
void RandomSparseTextures::transferPages(SparseImage& from, SparseImage& into) {
    const auto source = anyPlace(false), destination = anyPlace(false);
    const auto area = anyArea(source.level);
    const auto x = below(pagesAcross(destination.level)), y = below(pagesDown(destination.level));
    if (&from == &into && shape.isCompressed) return;
    auto region = regionOf(source, area);
    if (shape.isVolume()) region.size.depth = 1 + below(4);
    transfer(from, {sliceOf(source), source.level, region.origin}, region.size, into,
             {sliceOf(destination),
              destination.level,
              {x, y, shape.isVolume() ? destination.layer : 0}});

    // A copy of the tiles from before the transfer. Source and destination can overlap in one
    // level, and reading from the level itself would pass on tiles that were just replaced.
    const auto before = from.levels[source.level];
    const auto across = tilesAcross(source.level), down = tilesDown(source.level);
    // For a destination 5 pages across, an area 4 wide placed at column 3 keeps 2 columns. The
    // source is inside its level already.
    const PageArea target{x, y, std::min(area.width, pagesAcross(destination.level) - x),
                          std::min(area.height, pagesDown(destination.level) - y)};
    const auto layers = std::min({region.size.depth, shape.layersOf(source.level) - source.layer,
                                  shape.layersOf(destination.level) - destination.layer});
    // All sources become unclear before any destination is set. The other way round, a tile that
    // is both would end up unclear, although it just received a page.
    for (std::uint64_t layer = 0; layer < layers; ++layer) {
        const Layer place{source.level, source.layer + layer};
        eachTile({area.x, area.y, target.width, target.height}, [&](auto column, auto row) {
            if (shape.pages == PageOwner::ofHeap) tileAt(from, place, column, row) = {{}, true};
        });
    }
    for (std::uint64_t layer = 0; layer < layers; ++layer) {
        const Layer place{destination.level, destination.layer + layer};
        eachTile(target, [&](std::uint64_t column, std::uint64_t row) {
            // The difference may be below zero; it wraps around and the sum is right again. With
            // `area.x` 1, `x` 3 and 2 tiles to a page, column 7 comes from 7 - 4 = 3.
            const auto fromX = column + (area.x - x) * _tilesOfPage;
            const auto fromY = row + (area.y - y) * _tilesOfPage;
            const auto first = (source.layer + layer) * down;
            auto& tile = tileAt(into, place, column, row);
            // The same index as in `tileAt`, but with the measures of the source level, which can
            // differ from those of the destination.
            tile = before[(first + fromY) * across + fromX];
            if (shape.isCompressed) forgetBeyond(tile, destination.level, column, row);
        });
        // Both would otherwise write the same compressed page with different headers. The whole
        // area is unmapped, including the part that found no place in the destination. The content
        // lives on through the destination's pointer.
        if (shape.isCompressed) mapLevel(from, {source.level, source.layer + layer}, area, false);
    }
}

/// Outside of a level there are no headers that could go along.
void RandomSparseTextures::forgetBeyond(Tile& tile, std::uint64_t level, std::uint64_t column,
                                        std::uint64_t row) const {
    if (!tile.content) return;
    const auto bytes = shape.format.texelBytes;
    // With tiles 128 wide and a level of 300, column 2 covers 256 to 383, and everything from 300
    // on is forgotten. It would count again if the page later moved to a larger level.
    for (std::uint64_t i = 0; i < _tileWidth * _tileHeight; ++i) {
        const auto x = column * _tileWidth + i % _tileWidth;
        const auto y = row * _tileHeight + i / _tileWidth;
        if (x < shape.widthOf(level) && y < shape.heightOf(level)) continue;
        std::memset(&tile.content->isKnown[i * bytes], 0, bytes);
    }
}

// ---- Contents

void RandomSparseTextures::write(SparseImage& image, const Layer& place, std::uint64_t x,
                                 std::uint64_t y, const std::uint8_t* texel, bool isKnown) {
    auto* const content = contentOf(image, place, x, y);
    // What is written where nothing is mapped is lost, and the model forgets it likewise.
    if (!content) return;
    const auto bytes = shape.format.texelBytes, at = placeInTile(place.level, x, y);
    std::memcpy(&content->texels[at], texel, bytes);
    // An unknown texel makes its target unknown too. All bytes of an element are set alike, so
    // `compare` only needs to look at the first.
    std::memset(&content->isKnown[at], isKnown, bytes);
}

/// Such a page keeps the texels that come last, and they come in any order.
bool RandomSparseTextures::meetsAPageTwice(SparseImage& image, const Layer& place, std::uint64_t x,
                                           std::uint64_t y, std::uint64_t columns,
                                           std::uint64_t rows) const {
    // In the tail a layer of a level has content of its own, which its elements do not share among
    // each other.
    if (isTail(place.level)) return false;
    std::set<const TileContent*> met;
    // Goes through the tiles that the rectangle touches. With tiles 128 high, 50 rows from row 100
    // on touch tile rows 0 and 1. Tiles without content are skipped, as nothing stays of what is
    // written to them.
    for (auto row = y / _tileHeight; row * _tileHeight < y + rows; ++row) {
        for (auto column = x / _tileWidth; column * _tileWidth < x + columns; ++column) {
            const auto* const content = tileAt(image, place, column, row).content.get();
            if (content && !met.insert(content).second) return true;
        }
    }
    return false;
}

void RandomSparseTextures::upload(SparseImage& image, const Layer& place) {
    const auto width = shape.widthOf(place.level), height = shape.heightOf(place.level);
    const bool isWhole = below(2);
    // In elements, so a block is written whole or not at all. A rectangle may begin and end inside
    // of tiles, which makes the driver split it.
    const auto x = isWhole ? 0 : below(width), y = isWhole ? 0 : below(height);
    const auto columns = isWhole ? width : 1 + below(width - x);
    const auto rows = isWhole ? height : 1 + below(height - y);
    if (meetsAPageTwice(image, place, x, y, columns, rows)) return;
    const auto bytes = shape.format.texelBytes, block = shape.format.block;
    steps << "upload " << &image - _images.data() << " level " << place.level << " layer "
          << place.layer << " at " << x << ' ' << y << ": " << columns << " x " << rows << '\n';
    const auto memory = device->newBufferWithLength(columns * rows * bytes, 0);
    auto* const texels = static_cast<std::uint8_t*>(memory->contents());
    // Depth is a number that survives being one.
    for (std::uint64_t i = 0; i < columns * rows * bytes; ++i) {
        // No byte is above 0x3F, so a float is at most 0x3F3F3F3F, about 0.75, and is neither
        // negative nor without a value. Such bits come back unchanged, which arbitrary ones need
        // not.
        texels[i] = shape.format.aspect == Aspect::depth ? std::uint8_t(_random() & 0x3F)
                                                         : std::uint8_t(_random());
    }
    // Now in texels, cut at the edge of the level. In a level 10 wide with blocks of 4, the block
    // at 2 begins at texel 8 and only 2 of its texels are inside.
    const TLQSize size{
        std::min(columns * block, SparseShape::side(shape.width, place.level) - x * block),
        std::min(rows * block, SparseShape::side(shape.height, place.level) - y * block), 1};
    const auto seen = anyViewOf(image, sliceOf(place), place.level);
    runBlits([&](auto& encoder) {
        encoder.copyFromBuffer(memory.get(), 0, columns * bytes, columns * rows * bytes, size,
                               seen.texture.get(), seen.slice, seen.level,
                               {x * block, y * block, shape.isVolume() ? place.layer : 0}, 0);
    });
    for (std::uint64_t row = 0; row < rows; ++row) {
        for (std::uint64_t column = 0; column < columns; ++column) {
            write(image, place, x + column, y + row, texels + (row * columns + column) * bytes);
        }
    }
}

/// A whole level.
void RandomSparseTextures::copy(SparseImage& from, SparseImage& into, const Layer& source,
                                const Layer& destination) {
    const auto bytes = shape.format.texelBytes;
    const auto width = shape.widthOf(source.level), height = shape.heightOf(source.level);
    std::set<const TileContent*> read;
    Bytes texels(width * height * bytes), isKnown(width * height * bytes);
    for (std::uint64_t i = 0; i < width * height; ++i) {
        const auto* const content = contentOf(from, source, i % width, i / width);
        // Leaves these elements unknown, and so they are in the destination afterwards, even if it
        // was known before.
        if (!content) continue;
        read.insert(content);
        const auto at = placeInTile(source.level, i % width, i / width);
        std::memcpy(&texels[i * bytes], &content->texels[at], bytes);
        std::memcpy(&isKnown[i * bytes], &content->isKnown[at], bytes);
    }
    // Both can have the same pages, and a copy runs in any order.
    for (std::uint64_t i = 0; i < width * height; ++i) {
        // A destination without content gives null, which is not in the set, so only real pages
        // can stop the copy.
        if (read.contains(contentOf(into, destination, i % width, i / width))) return;
    }
    steps << "copy " << &from - _images.data() << " layer " << source.layer << " to "
          << &into - _images.data() << " layer " << destination.layer << ", level " << source.level
          << '\n';
    const auto seen = anyViewOf(from, sliceOf(source), source.level);
    const auto target = anyViewOf(into, sliceOf(destination), destination.level);
    const auto isVolume = shape.isVolume();
    runBlits([&](auto& encoder) {
        encoder.copyFromTexture(seen.texture.get(), seen.slice, seen.level,
                                {0, 0, isVolume ? source.layer : 0},
                                {SparseShape::side(shape.width, source.level),
                                 SparseShape::side(shape.height, source.level), 1},
                                target.texture.get(), target.slice, target.level,
                                {0, 0, isVolume ? destination.layer : 0});
    });
    for (std::uint64_t i = 0; i < width * height; ++i) {
        write(into, destination, i % width, i / width, &texels[i * bytes], isKnown[i * bytes]);
    }
}

/// A pass that clears the image and stores it.
void RandomSparseTextures::draw(SparseImage& image, const Layer& place) {
    if (!shape.isDrawn) return;
    steps << "draw " << &image - _images.data() << " level " << place.level << " layer "
          << place.layer << '\n';
    const auto pass = make<TLQRenderPassDescriptor>();
    const auto aspect = shape.format.aspect;
    auto& target = aspect == Aspect::colour  ? pass->colorAttachments[0]
                   : aspect == Aspect::depth ? pass->depthAttachment
                                             : pass->stencilAttachment;
    const auto seen = anyViewOf(image, sliceOf(place), place.level);
    target.texture = seen.texture;
    target.level = seen.level;
    target.slice = seen.slice;
    target.depthPlane = shape.isVolume() ? place.layer : 0;
    target.loadAction = TLQLoadActionClear;
    target.storeAction = TLQStoreActionStore;
    // Between 1 and 100, so it fits in one byte of every channel and differs from the zero that is
    // expected of unmapped pages.
    const auto value = std::uint32_t(1 + below(100));
    target.clearColor = {double(value), double(value), double(value), double(value)};
    target.clearStencil = value;
    // Depth has to be between 0 and 1, and the two ends are exact in every depth format here: an
    // odd value clears to 1, an even one to 0.
    target.clearDepth = value % 2 ? 1 : 0;
    if (shape.pages == PageOwner::ofHeap) {
        const auto buffer = queue->commandBuffer();
        buffer->renderCommandEncoderWithDescriptor(pass.get())->endEncoding();
        buffer->commit();
        buffer->waitUntilCompleted();
        ASSERT_FALSE(buffer->error()) << buffer->error()->description;
    } else {
        const auto allocator = device->newCommandAllocator();
        const auto commands = device->newCommandBuffer();
        commands->beginCommandBufferWithAllocator(allocator.get());
        commands->renderCommandEncoderWithDescriptor(pass.get())->endEncoding();
        commands->endCommandBuffer();
        GantrelTellan4CommandBuffer* const buffers[] = {commands.get()};
        queueNext->commit(buffers, 1);
        waitForQueue();
    }

    std::uint8_t texel[16]{};
    const auto bytes = shape.format.texelBytes;
    if (aspect == Aspect::depth) {
        const float one = 1;
        // One is the float 1.0 in 4 bytes, or all bits set in 2. For an even value the bytes stay
        // zero.
        if (value % 2) bytes == 4 ? std::memcpy(texel, &one, 4) : std::memset(texel, 0xFF, 2);
    } else {
        // 73 has four channels of a byte, 113 of two, 123 of four; the others have one.
        const auto format = shape.format.pixelFormat;
        const auto channels = format == 73 || format == 113 || format == 123 ? 4 : 1;
        // The low byte of each channel comes first and the others stay zero, as the value is at
        // most 100. Format 113 has 8 bytes for 4 channels, so the value is at 0, 2, 4 and 6.
        for (int i = 0; i < channels; ++i) texel[i * bytes / channels] = std::uint8_t(value);
    }
    for (std::uint64_t y = 0; y < shape.heightOf(place.level); ++y) {
        for (std::uint64_t x = 0; x < shape.widthOf(place.level); ++x) {
            write(image, place, x, y, texel);
        }
    }
}

void RandomSparseTextures::step() {
    // Both can be the same texture, so transfers and copies inside of one are tested as well. The
    // functions themselves leave out what has no certain outcome.
    auto &image = _images[below(2)], &other = _images[below(2)];
    // Out of nine, two go to mapping levels and two to uploads, one to each other kind. A step
    // that does not suit the shape does nothing and still counts.
    switch (below(9)) {
        case 0:
        case 1:
            if (_tail == 0) return;
            // The `if` is there for its scope: a variable declared right behind a `case` would be
            // skipped by jumps to later ones, which the language forbids.
            if (const auto place = anyPlace(false); true) {
                mapLevel(image, place, anyArea(place.level), below(4) != 0);
            }
            return;
        case 2:
            return mapTail(image, below(shape.isVolume() ? 1 : shape.slices), below(4) != 0);
        case 3:
            if (_tail < shape.levels) transferTail(image, other);
            return;
        case 4:
            if (_tail > 0) transferPages(image, other);
            return;
        case 5:
            return draw(image, anyPlace(true));
        case 6:
            if (const auto place = anyPlace(true); true) {
                // The same level, since `copy` takes its size from the source, but any layer of
                // it.
                copy(image, other, place, {place.level, below(shape.layersOf(place.level))});
            }
            return;
        default:
            return upload(image, anyPlace(true));
    }
}

// ---- All together

void RandomSparseTextures::compare() {
    const auto bytes = shape.format.texelBytes;
    for (auto& image : _images) {
        for (std::uint64_t level = 0; level < shape.levels; ++level) {
            const auto width = shape.widthOf(level), height = shape.heightOf(level);
            const auto layers = shape.layersOf(level), layer = width * height * bytes;
            const auto memory = device->newBufferWithLength(layers * layer, 0);
            // A copy that writes nothing would otherwise leave zeroes, just what is expected of
            // unmapped pages. This way it is noticed.
            std::memset(memory->contents(), 0xEE, layers * layer);
            runBlits([&](auto& encoder) {
                for (std::uint64_t i = 0; i < layers; ++i) {
                    encoder.copyFromTexture(image.texture.get(), shape.isVolume() ? 0 : i, level,
                                            {0, 0, shape.isVolume() ? i : 0},
                                            {SparseShape::side(shape.width, level),
                                             SparseShape::side(shape.height, level), 1},
                                            memory.get(), i * layer, width * bytes, layer, 0);
                }
            });
            const auto* const found = static_cast<const std::uint8_t*>(memory->contents());
            for (std::uint64_t i = 0; i < layers * width * height; ++i) {
                // Texels are numbered across all layers. In a level of 10 x 4, number 53 is at x
                // 3, y 5 % 4 = 1 of layer 53 / 10 / 4 = 1.
                const auto x = i % width, y = i / width % height;
                const Layer place{level, i / width / height};
                const auto& tile = tileAt(image, place, x / _tileWidth, y / _tileHeight);
                const auto at = placeInTile(level, x, y);
                static const Bytes zeroes(16);
                // Three cases: known texels must be there exactly; a tile that is certainly
                // unmapped must read as zero, though only without compression and with pages that
                // the kernel finds; about everything else nothing is claimed, and null lets it
                // pass.
                const auto* const expected =
                    tile.content && tile.content->isKnown[at] ? &tile.content->texels[at]
                    : !tile.content && !tile.isUnclear && !shape.isCompressed &&
                            shape.pages == PageOwner::givenToKernel
                        ? zeroes.data()
                        : nullptr;
                ASSERT_TRUE(!expected || std::memcmp(expected, found + i * bytes, bytes) == 0)
                    << "texture " << &image - _images.data() << " level " << level << " layer "
                    << place.layer << " at " << x << ' ' << y << ": "
                    << testing::PrintToString(Bytes(found + i * bytes, found + (i + 1) * bytes))
                    << " instead of " << testing::PrintToString(Bytes(expected, expected + bytes));
            }
        }
    }
}

void RandomSparseTextures::compareNeighbours() {
    for (const auto& buffer : _neighbours) {
        const auto* const bytes = static_cast<const std::uint8_t*>(buffer->contents());
        ASSERT_TRUE(std::all_of(bytes, bytes + buffer->length(),
                                [](std::uint8_t byte) { return byte == 0xA5; }));
    }
    // `_guards` and the patterns in them belong to a placement heap. A sparse one hands out its
    // pages itself, and the list would be from an earlier round.
    if (shape.pages == PageOwner::ofHeap) return;
    const auto* const memory = static_cast<GantrelTellanHeap&>(*_heap)._resource->virtualAddress();
    for (const auto page : _guards) {
        const auto* const start = memory + page * _pageBytes;
        ASSERT_TRUE(
            std::all_of(start, start + _pageBytes, [](std::uint8_t byte) { return byte == 0x5A; }))
            << "page " << page << " of the heap";
    }
}

TEST_F(RandomSparseTextures, KeepWhatIsWrittenToThem) {
    const auto rounds = setting("ROUNDS", 60), seed = setting("SEED", 1);
    for (std::uint32_t round = 0; round < rounds; ++round) {
        _random.seed(seed * 100000 + round);
        steps.str({});
        // Draws again until level 0 of one texture has at most 4 MiB, so a round stays quick. The
        // draws thrown away come from the same seed and repeat with it.
        do {
            shape = anyShape();
        } while (shape.bytes() > 4 << 20);
        std::ostringstream text;
        text << shape;
        SCOPED_TRACE("round " + std::to_string(round) + ": " + text.str());
        ASSERT_TRUE(makeTextures());
        for (int i = 0; i < 4; ++i) {
            // Up to six steps before each comparison, four times. Assertions inside of steps only
            // leave their own function, so each part asks for failures before it goes on.
            for (int j = 0; j < 6 && !HasFatalFailure(); ++j) step();
            if (!HasFatalFailure()) compare();
            if (!HasFatalFailure()) compareNeighbours();
            ASSERT_FALSE(HasFatalFailure()) << steps.str();
        }
        // A driver can give the right texels and still have complained, so the fixture's list of
        // reports must be empty too.
        ASSERT_EQ(reports.reports(), std::vector<std::string>{}) << steps.str();
    }
}

}  // namespace
}  // namespace Zarn
