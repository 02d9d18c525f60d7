/*
 * Describes a texture in the signpost trace. If the category is enabled, the signpost method has
 * the texture's parameters packed into three 64-bit words, for its size, its format and levels,
 * and its backing, and emits them with the label, the addresses and the caller's action. The
 * packing functions only read the texture and keep nothing. Whoever decodes a trace relies on the
 * bit positions, so moving a field changes what the words mean.
 */
#include <array>

#include "driver/common/signpost.h"
#include "driver/resources/fenwor_texture.h"
#include "driver/resources/texture_creation.h"

namespace {

using Settings = Zarn::ZarnTextureCompressionSettings;

// Sizes are stored less one, so that 1 to 65536 fit into 16 bits. Texels lies over LastColumn and
// LastRow and is therefore not in the field list; a word holds either it or those two.
struct TraceSize : Zarn::Word<TraceSize, std::uint64_t> {
    struct Texels : Zarn::Field<0, 32> {};  ///< of a texture buffer
    struct LastColumn : Zarn::Field<0, 16> {};
    struct LastRow : Zarn::Field<16, 16> {};
    struct LastSlice : Zarn::Field<32, 16> {};  ///< of a volume
    struct LastLayer : Zarn::Field<48, 16> {};
    using Fields = Zarn::FieldList<LastColumn, LastRow, LastSlice, LastLayer>;
};

// The fields take up all 64 bits, so a new one needs room in another word.
struct TraceKind : Zarn::Word<TraceKind, std::uint64_t> {
    struct PixelFormat : Zarn::Field<0, 12> {};
    struct TextureType : Zarn::Field<12, 4> {};
    struct Usage : Zarn::Field<16, 8> {};
    struct StorageMode : Zarn::Field<24, 4> {};
    struct CPUCacheMode : Zarn::Field<28, 4> {};
    struct CompressionFlags : Zarn::Field<32, 3> {};
    struct Levels : Zarn::Field<35, 4> {};
    struct FirstLevel : Zarn::Field<39, 4> {};
    struct ViewLevels : Zarn::Field<43, 4> {};
    struct LastSample : Zarn::Field<47, 4> {};
    struct Rotation : Zarn::Field<51, 4> {};
    struct SurfacePlane : Zarn::Field<55, 2> {};
    struct FullCompressor : Zarn::Field<57, 2> {};
    // What the fields above have no room for.
    struct MoreLevels : Zarn::Field<59, 1, 4> {};
    // The third number is the lowest bit of the value that is kept here; the four bits below it
    // are in FirstLevel. A first level of 17, binary 10001, leaves 1 there and 1 here.
    struct MoreFirstLevel : Zarn::Field<60, 1, 4> {};
    // With the four bits of ViewLevels this makes seven, enough for counts up to 127.
    struct MoreViewLevels : Zarn::Field<61, 3, 4> {};
    using Fields =
        Zarn::FieldList<PixelFormat, TextureType, Usage, StorageMode, CPUCacheMode,
                        CompressionFlags, Levels, FirstLevel, ViewLevels, LastSample, Rotation,
                        SurfacePlane, FullCompressor, MoreLevels, MoreFirstLevel, MoreViewLevels>;
};

struct TraceBacking : Zarn::Word<TraceBacking, std::uint64_t> {
    struct Surface : Zarn::Flag<1> {};
    struct BufferSurface : Zarn::Flag<2> {};
    struct View : Zarn::Flag<3> {};
    struct ForcedOrder : Zarn::Flag<4> {};
    struct Rows : Zarn::Flag<5> {};
    struct BlockTiled : Zarn::Flag<6> {};
    struct Compressed : Zarn::Flag<7> {};
    struct MoreUsage : Zarn::Flag<9> {};
    // Bits 16 to 23 of the usage. Bits 8 to 15 are in no field; they show only through MoreUsage.
    struct HighUsage : Zarn::Field<21, 8, 16> {};
    struct HeapOrBuffer : Zarn::Flag<29> {};
    struct Footprint : Zarn::Field<30, 8> {};
    using Fields = Zarn::FieldList<Surface, BufferSurface, View, ForcedOrder, Rows, BlockTiled,
                                   Compressed, MoreUsage, HighUsage, HeapOrBuffer, Footprint>;
};

// A plain texture of 1920 by 1080 with one slice and one layer gives 1919 and 1079, 0x77F and
// 0x437, so the word is 0x0437077F. Every size has to be at least 1 for the subtraction.
TraceSize sizeOf(const Zarn::Texture& texture) {
    const auto& params = texture.params;
    TraceSize word;
    if (texture.isTextureBuffer()) {
        // The width of a texture buffer is stored as it is, not less one, and gets the 32 bits
        // that column and row share otherwise.
        word.set<TraceSize::Texels>(params.width);
    } else {
        word.set<TraceSize::LastColumn>(params.width - 1)
            .set<TraceSize::LastRow>(params.height - 1);
    }
    return word.set<TraceSize::LastSlice>(params.depth - 1)
        .set<TraceSize::LastLayer>(params.arrayLength - 1);
}

// The level numbers are each set twice from the same value, once for the low four bits and once
// for the rest. Both calls are needed to get back counts above 15.
TraceKind kindOf(const Zarn::Texture& texture) {
    const auto& params = texture.params;
    const auto compression = params.compression;
    return TraceKind{}
        .set<TraceKind::PixelFormat>(params.pixelFormat)
        .set<TraceKind::TextureType>(params.textureType)
        .set<TraceKind::Usage>(params.usage)
        .set<TraceKind::StorageMode>(params.storageMode)
        .set<TraceKind::CPUCacheMode>(params.cpuCacheMode)
        .set<TraceKind::CompressionFlags>(compression.raw())
        .set<TraceKind::Levels>(params.mipmapLevelCount)
        .set<TraceKind::FirstLevel>(params.baseLevel)
        .set<TraceKind::ViewLevels>(params.viewLevelCount)
        .set<TraceKind::LastSample>(params.sampleCount - 1)
        .set<TraceKind::Rotation>(params.rotation)
        .set<TraceKind::SurfacePlane>(params.surfacePlane)
        .set<TraceKind::FullCompressor>(compression.get<Settings::FullCompressor>())
        .set<TraceKind::MoreLevels>(params.mipmapLevelCount)
        .set<TraceKind::MoreFirstLevel>(params.baseLevel)
        .set<TraceKind::MoreViewLevels>(params.viewLevelCount);
}

TraceBacking backingOf(const Zarn::Texture& texture, bool isView) {
    // Has to match the eight bits of TraceKind::Usage. A usage of 0x10001 leaves 0x01 there, sets
    // MoreUsage and puts 0x01 into HighUsage.
    constexpr std::uint64_t usageInKind = 0xFF;
    const auto& params = texture.params;
    // Decided by the levels that really are compressed, not by the settings asked for. Without
    // any, the footprint is recorded as 0 and is not computed.
    const bool isCompressed = texture.compressedLevelCount() != 0;
    return TraceBacking{}
        .set<TraceBacking::Surface>(params.surface != nullptr)
        .set<TraceBacking::BufferSurface>(params.secondSurface != nullptr)
        .set<TraceBacking::View>(isView)
        .set<TraceBacking::ForcedOrder>(params.forceMemoryOrder)
        .set<TraceBacking::Rows>(texture.bytesPerRow != 0)
        .set<TraceBacking::BlockTiled>(texture.isBlockTiled())
        .set<TraceBacking::Compressed>(isCompressed)
        .set<TraceBacking::MoreUsage>(params.usage > usageInKind)
        .set<TraceBacking::HighUsage>(params.usage)
        .set<TraceBacking::HeapOrBuffer>(params.heapOrBufferBacked)
        .set<TraceBacking::Footprint>(isCompressed ? std::uint64_t(texture.footprint()) : 0);
}

}  // namespace

void ZarnFenworFamilyTexture::emitTextureResourceInfoSignpost(const char* action) const {
    constexpr auto category = Zarn::SignpostCategory::TellanResourceInfo;
    // Leaves before any word is packed, so textures cost next to nothing while nobody records.
    if (!Zarn::signpostsEnabled(category)) return;
    Zarn::SignpostEvent(category, "Tellan Texture Resource", 7)
        .field("GlobalID", _res.globalID)
        .field("Label", _res.label)
        .field("Dimension", sizeOf(*_impl).raw())
        .field("TexInfoPacked1", kindOf(*_impl).raw())
        .field("TexInfoPacked2", backingOf(*_impl, _parentTexture != nullptr).raw())
        .field("ObjectPtr", reinterpret_cast<std::uintptr_t>(this))
        .field("Action", action)
        .field("GPUVA", _res.baseAddress)
        .emit();
}

// The action "Echo" tells this event from those that other callers emit with their own action. The
// base class is called explicitly because the override hides its event.
void ZarnFenworFamilyTexture::emitResourceInfoTraceEvent() {
    emitTextureResourceInfoSignpost("Echo");
    GantrelTellanTexture::emitResourceInfoTraceEvent();
}
