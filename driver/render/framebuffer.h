/// A render pass as its tiles see it: where the attachments are, how large the tiles are, which
/// programs load and store them, and what becomes of each attachment in the end. Made once for a
/// pass; the encoders of a parallel pass share it. They keep attachments and rate map alive.
#pragma once

#include <array>
#include <cstdint>

#include "driver/hardware/tile_program_arguments.h"
#include "driver/render/depth_stencil_buffers.h"
#include "driver/render/framebuffer_driver_config.h"
#include "driver/render/store_actions.h"
#include "driver/render/tile_program_keys.h"
#include "driver/render/tile_size.h"
#include "driver/resources/buffer.h"

class GantrelResourceList;
class TLQResourceList;
class ZarnFenworFamilyDevice;

namespace Zarn {

class DataBufferAllocator;
class Device;
class ResourceGroupUsage;

/// Which resources of a pass a command touches.
enum ResourceMask : std::uint32_t {
    resourcesOfColors = 1,
    resourcesOfColorResolves = 2,
    resourcesOfDepth = 4,
    resourcesOfDepthResolve = 8,
    resourcesOfStencil = 16,
    resourcesOfStencilResolve = 32,
    resourcesOfAttachments = 63,
    resourcesOfVisibility = 64,
};

/// The size of a pass; nothing, and the developer is told why, when nobody can encode it.
/// Everything that begins passes for applications asks here first.
struct PassSize {
    std::uint32_t width = 0, height = 0;
    explicit operator bool() const { return width != 0; }
};
PassSize checkPass(const TLQRenderPassDescriptor& descriptor, ZarnFenworFamilyDevice& device);

class Framebuffer {
public:
    /// `standalone`: a pass of the driver's own, which is never split.
    Framebuffer(ZarnFenworFamilyDevice& device, const FramebufferDriverConfig& config,
                std::uint32_t width, std::uint32_t height, bool standalone = false);

    FramebufferDriverConfig config;  ///< changes when a resolve target is added
    const TileMemoryLayout layout;
    const RenderGeometry geometry;  ///< as the records of the pass say it
    const TileStorage storage;      ///< of a tile
    const ColorTargets colorTargets;

    /// Something lives in the tiles only, so that the pass cannot stop halfway and go on later.
    bool isUnsplittable() const { return _isUnsplittable; }
    bool hasDepth16() const;  ///< normalized integers
    /// Something is stored or resolved that the pixel back end cannot do.
    bool storesInSoftware() const;
    /// Whether an index cuts strips of triangles in two.
    bool restartsStrips() const { return _restartsStrips; }

    // ---- Programs of the tile, and what they are given

    StoreStates storeStates;
    const BackgroundObjectProgramKey background, resume;
    EndOfTilePrograms endOfTile;
    StoreActions storeActions;
    /// For a pass that is open. Whoever has found the programs of its end must find them again.
    void addResolveTarget(std::size_t attachment, const AttachmentImage& image);
    std::uint32_t endOfTileChanges() const { return _endOfTileChanges; }

    const BackgroundObjectArgumentTable& backgroundArguments() const { return _background; }
    const BackgroundObjectDriverArgumentTable& backgroundDriverArguments() const {
        return _backgroundDriver;
    }
    /// With the store actions as they are now.
    EndOfTileDriverArgumentTable endOfTileArguments() const;

    /// As the depth attachment stores it: a float, or an integer of 16 bits.
    std::uint32_t depthClearWord() const;
    /// `startsPass`: then a pass that loads and clears nothing needs nothing to be there.
    std::uint32_t stencilClearWord(bool startsPass = true) const;

    // ---- What records say of the attachments. A pass that was split has several: pieces.

    struct Piece {
        bool isFirst = true, isLast = true;
    };
    /// What the record's draws need and do.
    struct Drawn {
        DepthStencilOperations operations;
        bool pixelsWriteMemory = false;  ///< some program of the pass does, beside its targets
    };
    /// The pass ends with depth and nothing else. So does the command that puts its copy back.
    bool endsWithDepthAlone(Piece piece, bool pixelsWriteMemory) const;
    /// Addresses in the record hold for as long as `buffers` do.
    void assignRenderRegisters(ZarnRenderCommandRec& record, Piece piece,
                               const DepthStencilPlan& depthStencil,
                               DataBufferAllocator& buffers) const;
    void assignCommandFields(ZarnRenderCommandRec& record, Piece piece,
                             const DepthStencilPlan& depthStencil, Drawn drawn) const;
    /// Of a command behind the pass.
    void assignFollowUpRegisters(Zarn3DCommandCommonRec& record,
                                 const DepthStencilBuffers& buffers) const;

    /// Tells kernel traces what the pass loads and stores. `first` and `second` are the encoder's.
    void traceFramebufferEvents(std::uint64_t first, std::uint64_t second) const;

    // ---- Resources

    /// Holds what has no room in tiles; most passes have none.
    ZarnBuffer* spilledBuffer() const { return _spilledBuffer.get(); }
    bool lacksMemory() const { return _spilled.bytesPerTile != 0 && !_spilledBuffer; }
    /// Whether pixels of the other one find all that is theirs in a record with these tiles, and
    /// with these rates.
    bool hasTilesFor(const Framebuffer& other) const;
    /// They are in such a record, which keeps what either of the two needs.
    void shareTilesWith(const Framebuffer& other);
    void updateResourceGroupUsage(ResourceGroupUsage& usage) const;
    void addAPIResources(TLQResourceList* list) const;
    /// `mask`: of `ResourceMask`.
    void addGPUResources(GantrelResourceList& list, ResourceGroupUsage& usage,
                         std::uint32_t mask) const;

private:
    bool contentsMatter() const;
    void writeClears(Zarn3DCommandCommonRec& record, bool startsPass) const;
    void writeRateMap(ZarnRenderCommandRec& record, DataBufferAllocator& buffers) const;
    void spillTileMemory(Device& device);
    void describeLoads(const BackgroundObjectProgramKey& afterSplit);

    bool _isUnsplittable, _restartsStrips, _skipsStencilClears;
    std::uint32_t _endOfTileChanges = 0;
    const EndOfTileState _splitState;
    BackgroundObjectArgumentTable _background;
    BackgroundObjectDriverArgumentTable _backgroundDriver;
    SpilledTileMemory _spilled;
    Ref<ZarnBuffer> _spilledBuffer;
};

}  // namespace Zarn
