/// Draws that the driver itself puts into render passes. They rasterize nothing: a vertex program
/// runs once for each entry of a list. Such a draw stands in the control stream before its list is
/// filled, since it must run first. The GPU skips it when the list stays empty.
///
/// Both classes are told of each record of the pass: `begin` before anything is drawn, `end` behind
/// the last draw. In between, a list that is full goes on with another draw.
#pragma once

#include <array>
#include <bitset>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "driver/hardware/draw_state_words.h"
#include "driver/hardware/raster_state_words.h"
#include "driver/hardware/render_words.h"
#include "driver/hardware/scissor_words.h"
#include "driver/submission/context_common.h"

namespace Zarn {

class DeviceUSCStateLoader;
class DriverVertexProgramVariant;
class RenderUSCStateLoader;
class VertexProgramVariant;
class WarpFunction;
struct RecordNeeds;

/// One viewport, as large as the pass.
struct WholeViewport {
    explicit WholeViewport(const RenderGeometry& pass);
    std::array<std::uint8_t, 40> bytes;
};

/// State of draws that rasterize nothing: how they are shaded, and how they are cut. Draws send a
/// block of their own in between.
void sendShadingWithoutPixels(RenderUSCStateLoader& loader, RasterObject object,
                              std::uint64_t depthQualifier,
                              eZarnDataBufferPools stream = poolRenderStream);
void sendCuttingWithoutPixels(RenderUSCStateLoader& loader,
                              eZarnDataBufferPools stream = poolRenderStream);

// ---- Points whose vertices do all the work, in a record that renders nothing

/// With what was sent last.
void drawPoints(ContextCommon& common, std::uint32_t points, std::uint32_t instances);

/// Binds a program that runs once for each point. `arguments`: addresses of its buffers.
void bindPointProgram(RenderUSCStateLoader& loader, DataBufferAllocator& buffers,
                      const VertexProgramVariant& program, std::span<const std::uint64_t> arguments,
                      eZarnDataBufferPools stream = poolRenderStream);

/// Answers where the words of the draw stand. No index says that primitives start anew.
template <class Draw>
std::uint8_t* writeDriverDraw(DataBufferAllocator& buffers, const Draw& draw,
                              eZarnDataBufferPools stream = poolRenderStream) {
    buffers.writeStream(stream, RestartIndexUpdate{.index = 0xFFFF});
    auto* const place = buffers.reserveStream(stream, sizeof draw).cpu;
    buffers.writeStream(stream, draw);
    return place;
}

/// A draw in the control stream whose count is not final.
class OpenDraw {
public:
    /// `emit` writes it, and answers where its count stands.
    template <class Emit>
    void begin(DataBufferAllocator& buffers, Emit&& emit) {
        _start = buffers.reserveStream(poolRenderStream, sizeof(RenderJump)).cpu;
        _countPlace = emit();
        _behind = buffers.reserveStream(poolRenderStream, 0).gpu;
        _count = 0;
    }
    std::uint32_t count() const { return _count; }
    void setCount(std::uint32_t count);
    void countOneMore() { setCount(_count + 1); }
    void end();

private:
    std::uint8_t *_start = nullptr, *_countPlace = nullptr;  ///< none: no draw is open
    std::uint64_t _behind = 0;
    std::uint32_t _count = 0;
};

/// Places for visibility results, as draws name them.
using VisibilitySlots = std::bitset<TagFlush::VisibilityIndex::limit + 1>;

/// Sets visibility results to zero, each before the first draw that counts pixels there. A pass
/// that clears none never calls `begin`.
class VisibilityClear {
public:
    VisibilityClear(RenderUSCStateLoader& loader, ContextCommon& common, RecordNeeds& record)
        : _loader(loader), _common(common), _record(record) {}

    /// `results`: address of the first.
    void begin(std::uint64_t results);
    /// Answers which groups of state the next draw must send again: some when there was a new draw.
    [[nodiscard]] std::uint64_t addSlot(std::uint32_t slot);
    /// Others have counted in these slots for the same pass before: that stays. Adds its own slots,
    /// and gets no others from then on.
    void goOnBehind(VisibilitySlots& used);
    void end();

private:
    struct List {
        OpenDraw draw;
        std::uint8_t* entries = nullptr;
        /// Clears only the others.
        void leaveOut(const VisibilitySlots& slots);
    };
    void addEntry(std::uint32_t slot);

    RenderUSCStateLoader& _loader;
    ContextCommon& _common;
    RecordNeeds& _record;
    std::uint64_t _results = 0;
    List _open;
    std::vector<List> _ended;  ///< with entries, of the whole pass
    std::uint32_t _capacity = 0, _lastSlot = 0;
    std::unique_ptr<VisibilitySlots> _used;  ///< in the whole pass; none before the first slot
};

/// Makes the GPU wait before it stores depth, for devices that must: where a pass reads the depth
/// that it writes, a triangle comes last that shades nothing but has to be seen. It stands in front
/// of the control stream, which jumps over it and comes back in the end.
class DepthStoreStall {
public:
    DepthStoreStall(RenderUSCStateLoader& loader, ContextCommon& common, RecordNeeds& record,
                    const RenderGeometry& pass)
        : _loader(loader), _common(common), _record(record), _pass(pass) {}

    /// Before anything else in the record.
    void begin();
    /// Behind everything else.
    void run();

private:
    void sendState(const DeviceUSCStateLoader& programs);

    RenderUSCStateLoader& _loader;
    ContextCommon& _common;
    RecordNeeds& _record;
    const RenderGeometry& _pass;
    std::uint64_t _block = 0;         ///< its address
    std::uint8_t* _return = nullptr;  ///< where it jumps back
};

/// Corrects scissors, clip regions and regions of tiles by a mutable rate map.
class RateMapPatchDraw {
public:
    /// Without such a map there is nothing to correct, and nothing is drawn.
    RateMapPatchDraw(RenderUSCStateLoader& loader, ContextCommon& common, RecordNeeds& record,
                     const WarpFunction* map);
    bool isNeeded() const { return _map; }

    void begin();
    /// Before each draw. Answers which groups of state it must send again: some when there was a
    /// new draw.
    [[nodiscard]] std::uint64_t makeRoom();
    /// Answers the copy that the GPU reads.
    template <class Patch = RateMapPatch>
    Patch* add(const Patch& patch) {
        static_assert(sizeof patch == sizeof(RateMapPatch));
        _draw.countOneMore();
        return _common.buffers.writeStream(poolRateMapPatches, patch);
    }
    /// For an entry of the scissor table at `address`. The table may become part of another.
    void addScissor(const RateMapPatch& patch) { _scissors.push_back(add(patch)); }
    void moveScissors(std::uint64_t distance) {
        for (auto* const patch : _scissors) patch->address += distance;
    }
    void end() { _draw.end(); }

private:
    RenderUSCStateLoader& _loader;
    ContextCommon& _common;
    RecordNeeds& _record;
    const WarpFunction* const _map;
    OpenDraw _draw;
    std::uint32_t _capacity = 0;
    std::vector<RateMapPatch*> _scissors;
};

}  // namespace Zarn
