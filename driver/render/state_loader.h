/// Turns the programs of a render pass into what the GPU reads: their argument blocks, copies of
/// their state-load programs with the addresses of the moment, and the words that start them.
#pragma once

#include <cstdint>
#include <cstring>
#include <optional>

#include "driver/hardware/kernel_records.h"
#include "driver/hardware/primitive_state_words.h"
#include "driver/programs/program_writer.h"
#include "driver/programs/shader_pass_information.h"
#include "driver/programs/state_loader_programs_tracker.h"
#include "driver/programs/state_tokens.h"
#include "driver/render/framebuffer.h"
#include "driver/render/render_bindings.h"
#include "driver/submission/context_common.h"
#include "driver/submission/spill_info.h"

namespace Zarn {

class BackgroundObjectProgramVariant;
class EndOfTileProgramVariant;
class FragmentProgramVariant;
class PixelProgramVariant;
class ProgramVaryingTable;
class TileProgramVariant;
class VertexProgramVariant;
struct ZarnGPUCoreConfig;

/// What render encoders want of the data-buffer pools.
DataBufferConfigurations renderDataBufferConfigs(const ZarnGPUCoreConfig& cores);

/// The programs of a record's tiles: for the pass as it is, and for one that was split or will be.
struct TileWords {
    TileProgramWords background, endOfTile, splitBackground, splitEndOfTile;
    TileMemory memory;
};

class RenderUSCStateLoader {
public:
    RenderUSCStateLoader(ContextCommon& common, const Framebuffer& framebuffer);

    // ---- Programs of draws. The tables get to know where the program's argument block lies.
    // ---- `provokingVertexMode`: 0 to 2.

    /// What these programs must get again because of what was set since the last draw; see
    /// dirty_arguments.h. Called for every draw.
    std::uint64_t extractProgramVariantArgumentDirtyBits(const VertexProgramVariant* vertex,
                                                         const ArgumentMask& vertexChanges,
                                                         const FragmentProgramVariant* fragment,
                                                         const ArgumentMask& fragmentChanges);

    /// Ends with the token that tells the control stream of the program.
    void emitVertexProgram(const VertexProgramVariant& program, const StageTables& tables,
                           std::uint32_t viewCount, bool rasterizes, unsigned provokingVertexMode,
                           eZarnDataBufferPools stream = poolRenderStream);

    /// Ends with the program's state words. `inputs`: of the pipeline.
    void emitFragmentProgram(const PixelProgramVariant& program, const ProgramVaryingTable& inputs,
                             const StageTables& tables, unsigned provokingVertexMode);
    /// Answers the address that the state words lack; the caller sends them.
    std::uint64_t emitFragmentProgram(const LoadableProgram& program, const StageTables& tables);

    /// For a program that runs on tiles. Answers its state words, for the caller to send.
    FragmentStateWords emitTileProgram(const TileProgramVariant& program,
                                       const StageTables& tables);

    // ---- Programs of the driver's own draws. They have no table but their own.

    /// Before the first draw with the program. `spill`: of the half of the record that runs it.
    void useProgram(const ProgramVariant& program, SpillInfoGen2& spill);

    using VertexToken = VDMEncoderGen4::VsStateToken;
    template <class Table>
    void emitDriverVertexProgram(const LoadableProgram& program, const VertexToken& token,
                                 Table& table) {
        emitVertexProgram(program, token, ownTable(table), poolRenderStream);
    }
    template <class Table>
    FragmentStateWords emitDriverFragmentProgram(const LoadableProgram& program,
                                                 FragmentStateWords words, Table& table) {
        words.program.set<FragmentStageProgram::Address>(
            emitFragmentProgram(program, ownTable(table)));
        return words;
    }

    /// The same with tables of a launch. Answers the token in the stream.
    VertexToken* emitVertexProgram(const LoadableProgram& program, const VertexToken& token,
                                   const StageTables& tables, eZarnDataBufferPools stream);

    // ---- Programs that begin and end tiles

    /// Those of the framebuffer's keys, or general ones in their place. They must live until the
    /// command buffer is done.
    struct TilePrograms {
        const BackgroundObjectProgramVariant& background;
        const BackgroundObjectProgramVariant& resume;  ///< for records that go on after a split
        const EndOfTileProgramVariant& endOfTile;
        const EndOfTileProgramVariant& splitEndOfTile;  ///< keeps everything for the next record
    };
    /// A program shades pixels of the pass. The first one decides how all of them count the units
    /// of tile memory that they write.
    void noticePixels(const FragmentProgramVariant& program);
    /// Before the first draw. `isFirst`: the record begins the pass. `spill`: of its rendering
    /// half.
    void setupRenderCommand(const TilePrograms& programs, bool isFirst, SpillInfoGen2& spill);
    /// For draws that become part of the same record.
    void merge(const RenderUSCStateLoader& other);
    /// In place of the one from the beginning, because the framebuffer's key has changed.
    void replaceEndOfTile(const EndOfTileProgramVariant& program, SpillInfoGen2& spill);
    /// After the last one, when it is known what is stored.
    void emitDriverProgramArguments();
    /// For the record. `hasVisibilityGroup`: some draws of the pass are seen together.
    TileWords tileWords(bool hasVisibilityGroup) const;
    /// An end of tile that is drawn, like a tile function. Answers a block of primitive state.
    FragmentStateWords emitSoftwareEndOfTile(const TileProgramVariant& program);
    /// For a command behind the pass, with the programs of empty keys: they leave tiles alone.
    void setupResolveCommand(Zarn3DCommandCommonRec& record,
                             const BackgroundObjectProgramVariant& background,
                             const EndOfTileProgramVariant& endOfTile);
    /// For a pass that is a blit; finds the programs itself. Its store actions are final.
    void setupBlitCommand(Zarn3DCommandCommonRec& record, std::uint64_t encoderIdentifier,
                          SpillInfoGen2& spill);

    /// Writes a block of primitive state and the word that leads to it. Answers the copy, as
    /// `writeStream` does. Draws send several: each is a few stores when everything is inlined.
    template <class Block>
    [[gnu::flatten]] Block* sendState(const Block& block,
                                      eZarnDataBufferPools pool = poolPrimitiveState,
                                      eZarnDataBufferPools stream = poolRenderStream) {
        const auto room = _buffers.allocate(pool, sizeof block, 4);
        std::memcpy(room.cpu, &block, sizeof block);
        _buffers.writeStream(stream, PrimitiveStateAddress::of(room.gpu, sizeof block));
        return reinterpret_cast<Block*>(room.cpu);
    }

    /// The memory of a tile, as programs that run on it are told.
    const ESLStateLoadEncoderGen1::SpecLM tileMemory;
    /// Whoever captures programs enables it.
    StateLoaderProgramsTracker tracker;

private:
    /// Has room from the start, so that the record cannot run out of it in the end.
    template <class Program, class Key>
    struct TileProgram {
        const Program* program = nullptr;
        const Key* pass = nullptr;  ///< what it is to do
        ProgramPlace place;
    };
    using BackgroundObject =
        TileProgram<BackgroundObjectProgramVariant, BackgroundObjectProgramKey>;
    using EndOfTile = TileProgram<EndOfTileProgramVariant, EndOfTileProgramKey>;

    template <class Table>
    static StageTables ownTable(Table& table) {
        StageTables tables{{}, nullptr, nullptr, nullptr, nullptr, &table.values};
        tables.sources.arrays.fill({&table, sizeof table});
        return tables;
    }

    /// Answers the address of the state-load program.
    std::uint64_t write(const LoadableProgram& program, const ProgramPlace& place,
                        const StageTables& tables);
    template <class Program, class Key>
    TileProgram<Program, Key> placeTileProgram(const Program& program, const Key& pass,
                                               SpillInfoGen2& spill);
    void emitBackgroundObjectArguments(const BackgroundObject& background);
    void emitEndOfTileArguments(const EndOfTile& end, EndOfTileDriverArgumentTable table);

    ContextCommon& _common;
    const Framebuffer& _framebuffer;
    DataBufferAllocator& _buffers;
    std::optional<PassControlMaskType> _passMask;  ///< none before the first pixels

    // Of the open record: for the pass as it is, and for one that was split or will be.
    BackgroundObject _background, _resume;
    EndOfTile _endOfTile, _splitEndOfTile;
};

}  // namespace Zarn
