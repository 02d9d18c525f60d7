/// The draws of a render pass, and the programs that run on its tiles. What their programs use
/// becomes resident, what changed since the last draw is sent, and a word starts them. Records,
/// splits and order are the pass's.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "driver/hardware/draw_state_words.h"
#include "driver/hardware/render_words.h"
#include "driver/programs/program_writer.h"
#include "driver/programs/stage_bindings.h"
#include "driver/render/argument_tables.h"
#include "driver/render/tessellation.h"
#include "driver/render/tile_size.h"
#include "platform/tellan/tlq_types.h"

class GantrelTellanResource;
class ZarnFenworFamilyArgumentTable_tlqnext;

namespace Zarn {

class ContextCommon;
class RenderContext;
class RenderPipeline;
class RenderState;
class TileProgramVariant;
struct MeshDraw;
struct TileDispatch;

/// Where a draw finds its indices.
struct IndexBuffer {
    MemoryToEnd memory;
    std::uint64_t type = 0;                     ///< the API's
    GantrelTellanResource* resource = nullptr;  ///< none when it is resident anyway
};
/// Where the GPU finds the numbers of a draw.
struct DrawInMemory {
    std::uint64_t address = 0;
    GantrelTellanResource* resource = nullptr;
};

class Draws {
public:
    explicit Draws(RenderContext& pass);

    // ---- `type` is the API's primitive type. Without a pipeline the command buffer fails.

    void drawPrimitives(std::uint64_t type, std::uint32_t firstVertex, std::uint32_t vertexCount,
                        std::uint32_t instanceCount = 1, std::uint32_t baseInstance = 0);
    void drawPrimitives(std::uint64_t type, const DrawInMemory& numbers);
    void drawIndexedPrimitives(std::uint64_t type, const IndexBuffer& indices,
                               std::uint32_t indexCount, std::uint32_t instanceCount = 1,
                               std::int32_t baseVertex = 0, std::uint32_t baseInstance = 0);
    void drawIndexedPrimitives(std::uint64_t type, const IndexBuffer& indices,
                               const DrawInMemory& numbers);
    void setTessellationFactors(const BufferPlace& factors, std::uint32_t instanceStride);
    void setTessellationFactorScale(float scale) { _tessellation.factorScale = scale; }
    void drawPatches(const Patches& patches, std::uint32_t firstPatch, std::uint32_t patchCount,
                     std::uint32_t instanceCount, std::uint32_t baseInstance);
    void drawPatches(const Patches& patches, const DrawInMemory& numbers);
    /// The pipeline must have a mesh function that takes such threadgroups. `numbers`: in place of
    /// the draw's grid; may be null.
    void drawMeshes(const MeshDraw& draw, const DrawInMemory* numbers);

    /// Runs the pipeline's tile function with so many threads on every tile that the region of the
    /// screen touches, or on all of them, in one layer of the targets or in all. Nothing runs when
    /// there are too many threads, or when the pipeline has none.
    void dispatchThreadsPerTile(TileSize threads, const std::optional<TLQRegion>& region,
                                std::optional<std::uint32_t> layer);

    // ---- What programs get beside the bindings of the pass. Stages are the API's.

    /// Version 4: in place of what is bound.
    void setArgumentTable(ZarnFenworFamilyArgumentTable_tlqnext* table, std::uint64_t stages);
    /// For programs that tools have changed.
    void setToolsBuffer(std::uint32_t index, std::uint64_t address, std::uint64_t stages);
    /// Tables of functions that are linked to the programs.
    void bindProgramTables(const RenderPipeline& pipeline);

    /// Valid until the next call.
    const StageTables& vertexTables();
    const StageTables& fragmentTables();

    // Tools ask for the draws of the last command. Sampled draws do not count, nor does what the
    // driver draws between commands.
    void beginCommand();
    void endCommand();

    // ---- For commands of indirect command buffers

    /// Makes everything resident that they may take from the pass. `inheritsBuffers`: also what the
    /// application has bound.
    void useBindingsForCommands(bool inheritsBuffers, bool inheritsPipeline);
    /// For a draw that needs so many, beside what its pipeline brings along.
    void makeRoom(std::uint64_t resources);
    /// A draw is in the stream.
    void count();

private:
    /// The argument table of a stage, if it has one.
    struct StageTable {
        ZarnFenworFamilyArgumentTable_tlqnext* table = nullptr;
        std::uint64_t generation = ~0ull;  ///< of what draws have sent
        CompleteSources complete;
        std::optional<StageTables> withTable;

        ArgumentSources sources();
        /// Out of which programs get their arguments. Valid until the next call.
        template <class Bindings>
        const StageTables& tables(Bindings& bindings) {
            return table ? withTable.emplace(tablesOf(bindings.driver, sources()))
                         : bindings.tables;
        }
        /// Marks what somebody has changed.
        void noticeChanges(StageBindings& bindings);
        const SlotMask& compressedTextures(const StageBindings& bindings) const;
    };
    /// For what may end anywhere. Tools count it in any case.
    struct Sampled {
        explicit Sampled(Draws& owner) : draws(owner) { draws.beginSampled(); }
        ~Sampled() { draws.endSampled(); }
        Draws& draws;
    };

    bool begin(std::uint64_t type);
    void enter(std::uint64_t type);
    bool beginPatches(const Patches& patches);
    template <class Draw>
    void finishPatches(Draw draw);
    /// Everything that comes before the draw itself.
    void sendState();
    template <class Draw>
    void finish(const Draw& draw);
    void beginSampled();
    void endSampled();

    bool readsParameters() const;
    void bindParameters(std::uint32_t first, std::uint32_t baseInstance);
    void bindParameters(const DrawInMemory& numbers, bool indexed);
    void useResource(GantrelTellanResource* resource, std::uint32_t usage,
                     const GantrelTellanResource*& last);
    void useNumbers(const DrawInMemory& numbers);
    DrawWord indexedWord(DrawWord word, std::uint64_t type, const IndexBuffer& indices) const;

    void makeProgramsResident();
    void useBindings();
    void bindDeviceTables();
    void bindDepthRanges();
    /// For programs that do not know where their targets lie, or how they are blended.
    void bindStatelessMetadata(bool offsets, bool constants);
    void bindToolsBuffers();

    std::vector<TLQRegion> physicalRegions(const TLQRegion& asked,
                                           std::optional<std::uint32_t> layer) const;
    std::vector<TLQRegion> logicalRegions(const TLQRegion& asked,
                                          std::optional<std::uint32_t> layer) const;
    void correctRegion(const TLQRegion& region, std::optional<std::uint32_t> layer,
                       TileDispatch& dispatch);
    void runOnTiles(const TileProgramVariant& program, const TileDispatch& dispatch);

    RenderContext& _pass;
    ContextCommon& _common;
    RenderState& _state;
    StageTable _vertexTable, _fragmentTable, _tileTable;
    Tessellation _tessellation;
    std::uint64_t _toolsStages = 0;  ///< whose programs do not know their tools buffer yet
};

}  // namespace Zarn
