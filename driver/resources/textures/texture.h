/// A texture as the GPU and the CPU find it in memory: which layout it has, where each slice, level
/// and plane lies, and the words that describe it to the GPU. Runtime textures, their views, blits
/// and render passes all work on this one class. It owns no memory; its maker tells it where that
/// is.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>

#include "driver/hardware/image_state_words.h"
#include "driver/hardware/pixel_back_end_words.h"
#include "driver/hardware/texture_layout.h"
#include "driver/resources/mempool.h"
#include "driver/resources/textures/texture_format.h"
#include "driver/texture_access/texture_description.h"
#include "driver/texture_access/tile_shape.h"
#include "platform/tellan/tlq_types.h"

namespace Zarn {

class Device;
class CompressionMetadataGen2;  // compression_metadata.h
struct MacroblockSize;          // compression_metadata.h
struct SparseTextureSize;       // sparse_layout.h

/// What a texture is made from. Views start from their parent's, see `Texture::viewParams`.
struct TextureParams {
    Device* device = nullptr;  ///< none: the texture has no place in the index pools
    eZarnTextureMetadataType metadataType{};
    /// Kept unless surface, rows, format or footprint need another one.
    ZarnHardwareTextureMemoryOrder memoryOrder = ZarnHardwareTextureMemoryOrder::tiled;
    std::uint64_t textureType = TLQTextureType2D;
    std::uint64_t pixelFormat = 0;
    std::uint64_t usage = 0;
    std::uint64_t storageMode = TLQStorageModeShared;
    std::uint64_t cpuCacheMode = TLQCPUCacheModeDefault;
    ZarnTextureCompressionSettings compression{};
    std::uint32_t colorSpaceConversion = 0;  ///< 0: follows from format and surface
    std::uint32_t rotation = 0;              ///< 1 to 4
    TLQTextureSwizzleChannels swizzle{};

    std::uint32_t width = 1, height = 1, depth = 1;  ///< of level 0, also for views
    std::uint32_t mipmapLevelCount = 1;
    std::uint32_t sampleCount = 1, arrayLength = 1;
    std::uint32_t baseLevel = 0, viewLevelCount = 1;  ///< levels that the GPU may read

    std::uint64_t bytesPerRow = 0;  ///< of the rows of a buffer
    Panesh* surface = nullptr;      ///< shared surface that the texture shows; outlives it
    std::uint32_t surfacePlane = 0, surfaceSlice = 0;
    Panesh* secondSurface = nullptr;  ///< surface of a backing buffer
    bool heapOrBufferBacked = false;
    bool forceMemoryOrder = false;
    bool allowBlockTiling = false;

    std::uint32_t sparsePageBytes = 0;  ///< 0: not sparse
    bool tier1Sparse = false;
    std::uint32_t sparseDefaultValue = 0;  ///< what pages read that are not there

    /// The texture is known outside this process, or its memory is, so that it has to be compressed
    /// whenever its descriptor allows it.
    bool isShared = false;
    /// In which format compressed levels are stored; 0: the texture's own. Views have their
    /// parent's.
    std::uint64_t storedFormat = 0;

    std::uint64_t resourceIndex = 0;  ///< slot in the image-state pool; 0: any
};

/// How pages of a sparse texture are found: not at all, by a companion texture that tells which are
/// there, or by a page table in the texture's own memory.
enum class SparseTier : std::uint8_t { none, residencyCompanion, pageTable };

/// Block-tiled textures look different to the GPU, which sees levels padded to powers of two, and
/// in the memory behind its addresses, which has no room for the padding.
enum class View : std::uint8_t { gpu, backing };

enum class Units : std::uint8_t {
    bytes,
    hardware,  ///< 16 bytes of a linear texture, tiles of an interchange one
};

/// Levels count from level 0 of the layout, slices from the texture's first; the faces of cubes are
/// slices. Plane 1 is chroma, alpha or stencil.
class Texture {
public:
    struct Size {
        std::uint32_t width = 0, height = 0, depth = 0;
        friend constexpr bool operator==(const Size&, const Size&) = default;
    };

    explicit Texture(const TextureParams& params);
    Texture(Texture&&) noexcept;
    ~Texture();

    /// False: no such texture can be made. Only destruction is left then.
    bool isValid() const { return _valid; }

    // Fixed when the texture is made.

    const TextureParams params;      ///< as asked for; sample count and footprint made possible
    const std::uint32_t levelCount;  ///< of the layout: all levels as soon as there are two
    const ZarnHardwareTextureLayout layout;
    const SparseTier sparseTier;
    const std::uint32_t sparsePageBytes;
    const TextureFormat& format;
    const std::uint32_t colorSpaceConversion;
    const std::uint32_t chromaLocation;  ///< 1 to 6 where the surface says so, else 0
    const std::uint64_t bytesPerRow;     ///< of linear textures

    /// Whether the texture's memory comes in pages. Only some of these have a page table, and lie
    /// in memory like no other texture.
    bool isSparse() const { return sparsePageBytes != 0; }
    /// The texture's own memory holds where its pages are, not its contents.
    bool hasPageTable() const { return sparseTier == SparseTier::pageTable; }
    Size sparseTile() const;  ///< pixels of a page as the GPU knows them; 0 x 0: no level has any
    static constexpr std::uint32_t bufferRowTexels = 16384;
    static constexpr std::uint64_t hardwareRowUnit = 16;  ///< bytes; the GPU counts strides in it
    bool isVolume() const { return layout.dimension == ZarnHardwareTextureDimension::d3; }
    bool isTextureBuffer() const { return params.textureType == TLQTextureTypeTextureBuffer; }
    std::uint32_t faceCount() const {
        return layout.dimension == ZarnHardwareTextureDimension::cube ? 6 : 1;
    }
    /// The faces of cubes are slices.
    std::uint32_t sliceCount() const {
        return faceCount() * (layout.isArray() ? params.arrayLength : 1);
    }
    ZarnTextureFootprint footprint(std::uint32_t plane = 0) const;
    /// Says how large the tiles of compressed levels are. Views show those of their parent.
    std::uint64_t storedFormat() const {
        return params.storedFormat ? params.storedFormat : params.pixelFormat;
    }
    Size levelSize(std::uint32_t level) const;  ///< in pixels
    /// Of level 0. The GPU sees the texels of a texture buffer in rows of 16384.
    Size gpuSize() const;

    static constexpr std::uint32_t isCompressed = 1;
    /// `isCompressed`, or the reasons why the texture is not.
    std::uint32_t compressionFeedback() const;

    /// What a view of this texture starts from; its maker changes what differs.
    TextureParams viewParams() const;

    // Sizes, in bytes.

    std::uint64_t totalSize(View view) const { return _totalSize[unsigned(view)]; }
    std::uint64_t getBaseAlignment() const;
    std::uint64_t getLevelOffset(View view, std::uint32_t level, std::uint32_t plane = 0) const;
    std::uint64_t getMipmapSize(View view, std::uint32_t plane = 0) const;  ///< levels of a slice
    std::uint64_t getStride(View view, Units units, std::uint32_t plane = 0) const;
    std::uint64_t getGPULayerSize(std::uint32_t plane = 0) const;
    std::uint64_t getPlaneSize(View view, std::uint32_t plane, bool withMetadata) const;
    /// Planes of a texture begin at it.
    static std::uint64_t surfaceOffsetAlignment();
    /// From the texture's data to the compression metadata of a plane.
    std::uint64_t metadataOffset(View view, std::uint32_t plane = 0) const;
    /// Whether the level is stored in 16 KiB tiles.
    bool isLevelTiled(std::uint32_t level) const;

    /// Levels that consist of pages; all of them where there is no tail. The others share pages.
    std::uint32_t levelsBeforeTail() const;
    /// The first level of the tail, and the size of the whole tail. `pageTiles`: by the shape of
    /// pages instead of their size.
    std::uint32_t firstMipInTail(bool pageTiles) const;
    std::uint64_t tailSize(bool pageTiles, bool effectivePage) const;
    /// The tail of a texture without a page table: a run of pages in each slice. Those of a volume
    /// are mapped together.
    struct MipTail {
        std::uint64_t firstPage, pages;  ///< in a slice
        std::uint64_t slices;
    };
    MipTail mipTail() const;

    bool isBlockTiled() const { return _blockTiled; }
    const zarnsTwiddledBlockInfo& blockInfo(std::uint32_t plane = 0) const {
        return _blockInfo[plane];
    }
    /// For a view that shows the blocks of a compressed level as pixels.
    void takeTilesOf(const Texture& parent);

    // Addresses. They are those of the first slice; a view's level 0 lies there too.

    std::uint64_t gpuAddress() const { return _gpuAddress; }
    std::uint8_t* cpuAddress() const { return _cpuAddress; }
    void setAddresses(std::uint64_t gpuAddress, std::uint8_t* cpuAddress);
    std::uint64_t getGPUVirtualAddress(std::uint32_t slice, std::uint32_t level,
                                       std::uint32_t depthSlice, std::uint32_t plane = 0) const;
    std::uint8_t* getCPUPtr(std::uint32_t slice, std::uint32_t level,
                            std::uint32_t plane = 0) const;

    std::uint64_t secondPlaneAddress() const;  ///< of chroma or alpha; 0: none
    std::uint64_t metadataAddress() const;     ///< 0: not compressed

    /// Where the second plane begins. Views of some slices have their parent's distance.
    std::uint64_t secondPlaneOffset(View view) const { return _secondPlane[unsigned(view)]; }
    void setSecondPlaneOffset(View view, std::uint64_t offset) {
        _secondPlane[unsigned(view)] = offset;
    }
    /// From one depth slice to the next, beyond what the layout says.
    void setExtraDepthSliceBytes(std::uint64_t bytes) { _extraDepthSliceBytes = bytes; }
    std::uint64_t extraDepthSliceBytes() const { return _extraDepthSliceBytes; }

    // Compression, and the companion of tier-1 sparse textures: none where they do not apply.

    CompressionMetadataGen2* compressionMetadata() const { return _compressionMetadata.get(); }
    std::uint32_t compressedLevelCount() const;
    /// In pixels; 0 x 0 without compression.
    MacroblockSize getMacroblockDimensions() const;
    bool isLargeMacroblock() const;  ///< 32 pixels wide
    Texture* residencyCompanion() const { return _residencyCompanion.get(); }

    // For the GPU.

    /// Encodes the state words and writes them to the texture's entries of the image-state pool.
    /// Whoever changes what they depend on calls it.
    void texBaseAddressesUpdated();
    const ImageState& imageState() const { return _imageState; }
    const PixelBackEndState& pixelBackEndState() const { return _pixelBackEndState; }
    std::uint64_t getExtraTextureMetadata() const;
    /// The texture as tools that record the GPU's work know it.
    std::array<std::uint64_t, 4> assembleTextureInfoEmission(std::uint64_t globalIdentifier,
                                                             bool isView, bool platformFlag) const;
    /// Index of the texture's entry; 0: none.
    std::uint32_t textureID() const { return _slots.index(); }
    std::uint32_t residencySlot() const { return _slots.count() > 1 ? _slots.index() + 1 : 0; }

    // CPU copies. Slices and levels count from the view's first.

    TextureDescription describe() const;
    LevelMemory levelMemory(std::uint32_t slice, std::uint32_t level) const;
    bool validateRegion(const TextureRegion& region, std::uint32_t slice, std::uint32_t level,
                        const ClientImage& client) const;
    /// A request that is not valid copies nothing. What is lost of a valid one is logged once.
    void readRegion(const TextureRegion& region, std::uint32_t slice, std::uint32_t level,
                    const ClientImage& client) const;
    void writeRegion(const TextureRegion& region, std::uint32_t slice, std::uint32_t level,
                     const ClientImage& client);
    /// In elements; the GPU rounds them up to powers of two.
    std::uint32_t getAddressingBaseLevelWidthInBlocks(std::uint32_t level) const;
    std::uint32_t getAddressingBaseLevelHeightInBlocks(std::uint32_t level) const;
    /// The size in elements that makes a texture of its own find them where the level has them.
    Size sizeInElements(std::uint32_t level) const;

    // Kept here for whoever has the texture.

    std::uint32_t kernelResourceIdentifier = 0;
    std::uint64_t sparsePageQueueAddress = 0;  ///< GPU address of the ring of free pages

private:
    struct Choices;
    explicit Texture(const Choices& choices);

    bool initSparseNPOT();
    bool cutIntoTiles(std::uint32_t plane);
    bool takeSlots();
    void createTier1SparseResidencyTexture();

    struct Blocks {
        std::uint64_t width, height;
    };
    struct InterchangeTiles {
        std::uint64_t across, down, bytes;
        std::uint64_t size() const { return across * down * bytes; }
    };

    std::uint64_t elementBytes(std::uint32_t plane) const;  ///< all samples
    Blocks sizeInBlocks() const;
    Blocks levelInBlocks(std::uint32_t level) const;
    /// Whether the level takes half of its size.
    bool isReduced(std::uint32_t level) const;
    std::optional<TileShape> tileOfLevel(std::uint32_t level, std::uint32_t plane) const;
    InterchangeTiles interchangeTiles(std::uint32_t plane) const;

    // The levels before `end`.
    std::uint64_t sumLevelSizesTwiddled(Blocks size, std::uint32_t plane, std::uint32_t first,
                                        std::uint32_t end) const;
    std::uint64_t sumLevelSizesTiled(std::uint32_t plane, std::uint32_t end) const;
    std::uint64_t sumLevelSizesBlockTiled(std::uint32_t plane, std::uint32_t end) const;
    static Blocks blockTiledLevel(const zarnsTwiddledBlockInfo& info, std::uint32_t level);
    /// The level's size in blocks when level 0 is rounded up to powers of two and then halved.
    TileShape paddedLevel(std::uint32_t level) const;
    std::uint32_t firstLevelBelowPage() const;
    SparseTextureSize sparseSize() const;  ///< as its page table sees it

    std::uint64_t pageTableBytes(View view, std::uint32_t plane) const;
    std::uint64_t layerSize(View view, std::uint32_t plane) const;
    std::uint64_t linearPlaneSize(View view, std::uint32_t plane) const;
    std::uint64_t dataSize(View view, std::uint32_t plane) const;
    bool followsSurface() const;
    std::uint64_t offsetOf(View view, std::uint32_t slice, std::uint32_t level,
                           std::uint32_t plane) const;

    /// Whether the CPU has a codec for what would be compressed.
    bool canCodeMacroblocks() const;
    void copyRegion(const TextureRegion& region, std::uint32_t slice, std::uint32_t level,
                    const ClientImage& client, CopyDirection direction) const;

    std::uint32_t atomicLayers() const;
    ImageState encodeImageReadState() const;
    PixelBackEndState encodePixelBackEndState() const;

    bool _valid = false;
    bool _blockTiled = false;
    std::array<zarnsTwiddledBlockInfo, 2> _blockInfo{};         ///< of each plane
    std::array<std::uint64_t, 2> _secondPlane{}, _totalSize{};  ///< by `View`
    std::uint64_t _extraDepthSliceBytes = 0;
    mutable bool _lossIsLogged = false;  ///< any thread sets it

    std::uint64_t _gpuAddress = 0;
    std::uint8_t* _cpuAddress = nullptr;
    ImageState _imageState{};
    PixelBackEndState _pixelBackEndState{};
    RangeAllocation _slots;  ///< the texture's own, then its residency companion's

    std::unique_ptr<CompressionMetadataGen2> _compressionMetadata;
    std::unique_ptr<Texture> _residencyCompanion;
    std::array<float, 2> _residencyScale{};  ///< of a companion: from its parent's coordinates
};

using TextureGen4 = Texture;
namespace Fenwo {
using Texture = Zarn::Texture;
}

}  // namespace Zarn
