/*
 * Puts draws of the driver's own between those of the application: points that correct rate map
 * regions, lines that clear visibility results, and a triangle for depth that is stored late. They
 * bring their own programs and state, and calls that start a new draw midway report which groups
 * the application's next draw has to send again. Where a list grows during the pass, its draw is
 * written first and its count is filled in as entries arrive. A draw whose list stays empty is
 * jumped over, and a full list is ended and followed by another.
 */
#include "driver/render/driver_draws.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <utility>

#include "driver/common/bits.h"
#include "driver/device/device.h"
#include "driver/hardware/draw_state_words.h"
#include "driver/programs/device_usc_state_loader.h"
#include "driver/render/clip_rects.h"
#include "driver/render/open_record.h"
#include "driver/render/render_state.h"
#include "driver/render/state_loader.h"
#include "driver/render/warp_function.h"
#include "platform/gantrel/command_storage.h"
#include "platform/gantrel/resource.h"

namespace Zarn {
namespace {

// What a driver's draw overwrites in the stream. addSlot() and makeRoom() return it when they have
// started a new draw, and the caller has to send these groups again.
constexpr auto replacedState = DrawGroup::fixedFunction | DrawGroup::bit(DrawGroup::vertexProgram);

/// What a program may do with the depth: anything.
constexpr std::uint64_t anyDepth = 3;

/// What comes out of the vertices is left alone.
void sendState(RenderUSCStateLoader& loader, const VertexOutputState& program,
               std::uint64_t depthQualifier, eZarnDataBufferPools stream = poolRenderStream) {
    sendShadingWithoutPixels(loader, RasterObject::lines, depthQualifier, stream);
    loader.sendState(OutputWords{.selects = program.outputSelects.ofVertices().raw(),
                                 .size = program.outputSize},
                     poolPrimitiveState, stream);
    sendCuttingWithoutPixels(loader, stream);
}

}  // namespace

// Together with sendCuttingWithoutPixels(), leaves a draw whose effect is what its vertex program
// writes to memory. Front and back get the same words, so it does not matter which way a primitive
// faces.
void sendShadingWithoutPixels(RenderUSCStateLoader& loader, RasterObject object,
                              std::uint64_t depthQualifier, eZarnDataBufferPools stream) {
    RasterStateWords raster;
    raster.control.set<RasterControl::TagWriteDisable>();
    DrawRasterWords draw;
    for (auto* const face : {&raster.front, &raster.back}) {
        face->set<FaceControl::ObjectType>(std::uint64_t(object))
            .set<FaceControl::DepthQualifier>(depthQualifier);
    }
    for (auto* const face : {&draw.front, &draw.back}) {
        face->set<FaceControl::DepthQualifier>(anyDepth);
    }
    loader.sendState(raster, poolPrimitiveState, stream);
    loader.sendState(draw, poolPrimitiveState, stream);
}

void sendCuttingWithoutPixels(RenderUSCStateLoader& loader, eZarnDataBufferPools stream) {
    PrimitiveControlWords primitives;
    primitives.control.set<PrimitiveControl::RasterizerDiscard>();
    loader.sendState(primitives, poolPrimitiveState, stream);
    // Default words are sent too, because the stream keeps the state of earlier draws until
    // something replaces it.
    loader.sendState(DrawPrimitiveWords{}, poolPrimitiveState, stream);
}

// Sends no program and no state, so bindPointProgram() has to come first.
void drawPoints(ContextCommon& common, std::uint32_t points, std::uint32_t instances) {
    common.buffers.writeStream(poolRenderStream,
                               PrimitiveDraw{.word = DrawWord::direct(TLQPrimitiveTypePoint),
                                             .vertexCount = points,
                                             .instanceCount = instances});
    ++common.batches;
}

void bindPointProgram(RenderUSCStateLoader& loader, DataBufferAllocator& buffers,
                      const VertexProgramVariant& program, std::span<const std::uint64_t> arguments,
                      eZarnDataBufferPools stream) {
    ArgumentSources user;
    // The span is handed on as one array, measured in bytes: two addresses make 16. It has to live
    // until the program is emitted below.
    user.arrays[DriverArgumentOffset::program] = {arguments.data(),
                                                  std::uint32_t(arguments.size_bytes())};
    VertexDriverArgumentTable driver;
    loader.emitVertexProgram(program, tablesOf(driver, user), driver.viewCount, false, 0, stream);
    buffers.writeStream(stream, program.outputLayout);
    sendState(loader, program, anyDepth, stream);
}

WholeViewport::WholeViewport(const RenderGeometry& pass) {
    ClipRectContextGen3 clips(pass.width, pass.height, nullptr);
    // Takes the groups that the update reports; nobody needs them, as the token is kept as a whole
    // and sent as such.
    std::uint64_t groups = 0;
    clips.updateClipRegions(groups);
    clips.rasterToken().emit(bytes.data());
}

// ---- Draws whose list grows

void OpenDraw::setCount(std::uint32_t count) {
    // Writes into a draw that is already in the stream, so the count can go on changing until the
    // GPU gets the stream.
    _count = count;
    std::memcpy(_countPlace, &_count, sizeof _count);
}

void OpenDraw::end() {
    // The exchange makes a second end() do nothing. With entries the words stay as they are; with
    // none, a jump over the state and the draw is written on top of their beginning.
    auto* const start = std::exchange(_start, nullptr);
    if (!start || _count != 0) return;
    const auto jump = RenderJump::to(_behind);
    std::memcpy(start, &jump, sizeof jump);
}

// ---- Depth that is stored late

void DepthStoreStall::begin() {
    const auto& programs = *_common.device.uscStateLoader;
    auto& buffers = _common.buffers;
    // What is written first gets its target last.
    const auto placeOfJump = [&] {
        // Reserved before it is written, so that the pointer leads to the very bytes of the jump
        // and its target can be filled in later.
        auto* const place = buffers.reserveStream(poolRenderStream, sizeof(RenderJump)).cpu;
        buffers.writeStream(poolRenderStream, RenderJump());
        return place;
    };
    const auto here = [&] { return buffers.reserveStream(poolRenderStream, 0).gpu; };
    // The stream gets a jump, the block with state and triangle, and a second jump. The first
    // leads over the block, so a GPU that comes along here does not run it; run() enters at
    // _block, behind the first jump.
    auto* const start = placeOfJump();
    _block = here();
    sendState(programs);
    constexpr std::uint32_t corners = 3;
    buffers.writeStream(poolRenderStream,
                        PrimitiveDraw{.word = DrawWord::direct(TLQPrimitiveTypeTriangleStrip),
                                      .vertexCount = corners,
                                      .instanceCount = 1});
    _return = placeOfJump();
    // Taken after the jump back has been written, so the target lies behind the whole block.
    const auto over = RenderJump::to(here());
    std::memcpy(start, &over, sizeof over);
}

void DepthStoreStall::sendState(const DeviceUSCStateLoader& programs) {
    // The corners are (-1, 1), (3, 1) and (-1, -3). The long edge follows y = x - 2 and just
    // passes through (1, -1), the corner of the viewport farthest from the right angle, so nothing
    // is left out.
    constexpr float triangle[] = {-1, 1, 0, 3, 1, 0, -1, -3, 0};  // covers everything
    const auto& vertices = *programs.passthroughVertex;
    const auto& pixels = *programs.dummyFeedbackFragment;
    _loader.useProgram(vertices, _record.vertexSpill);
    _loader.useProgram(pixels, _record.fragmentSpill);

    Fenwo::ClearVisibilityArgumentTable nothing;
    _loader.sendState(_loader.emitDriverFragmentProgram(pixels, pixels.stateWords, nothing));
    const auto room = _common.buffers.allocate(poolRecords, sizeof triangle, 4);
    std::memcpy(room.cpu, triangle, sizeof triangle);
    Fenwo::PassthroughVertexArgumentTable table{.vertices = room.gpu};
    _loader.emitDriverVertexProgram(vertices, vertices.token, table);
    _common.buffers.writeStream(poolRenderStream, vertices.outputLayout);
    _loader.sendState(OutputWords{.selects = vertices.outputSelects.ofVertices().raw(),
                                  .size = vertices.outputSize});

    RasterStateWords raster;
    // Adds the bits that the fragment program asks for to the defaults, where a plain assignment
    // would lose the latter.
    raster.control = RasterControl::fromRaw(raster.control.raw() | pixels.pass.control.raw());
    raster.flush = pixels.pass.flush;
    DrawRasterWords draw;
    draw.control.set<RasterControl::StencilFaces>(0);
    // Covers the whole pass, whatever viewport and scissor the application has set.
    _loader.sendState(WholeViewport(_pass));
    _loader.sendState(DrawPrimitiveWords{});
    _loader.sendState(raster);
    _loader.sendState(draw);
}

// Jumps into the block and then points its way back right behind this jump. The block has a single
// way back, so run() belongs to one begin(): a second call would send the first visit behind the
// second jump as well.
void DepthStoreStall::run() {
    auto& buffers = _common.buffers;
    buffers.writeStream(poolRenderStream, RenderJump::to(_block));
    const auto back = RenderJump::to(buffers.reserveStream(poolRenderStream, 0).gpu);
    std::memcpy(_return, &back, sizeof back);
}

// ---- Visibility results

namespace {

using VisibilityEntry = std::uint16_t;  ///< counts words: results have two

}  // namespace

void VisibilityClear::begin(std::uint64_t results) {
    _results = results;
    const auto& program = *_common.device.uscStateLoader->clearVisibilityVertex;
    _loader.useProgram(program, _record.vertexSpill);

    auto& buffers = _common.buffers;
    constexpr std::size_t wordBytes = 4;
    // Takes no bytes but aligns the pool to a word, as the entries of the list before may have
    // ended at half of one.
    buffers.allocate(poolVisibilityClears, 0, wordBytes);
    // Two entries are the least that make a line, so end() can repeat a lone entry without running
    // out of room.
    const auto list = buffers.reserve(poolVisibilityClears, 2 * sizeof(VisibilityEntry));
    // The list may use all that is left in the pool: 4096 bytes would hold 2048 entries, and the
    // last word of the draw would be 1023.
    const auto listBytes = buffers.room(poolVisibilityClears);
    _open.entries = list.cpu;
    _capacity = std::uint32_t(listBytes / sizeof(VisibilityEntry));

    _open.draw.begin(buffers, [&] {
        Fenwo::ClearVisibilityArgumentTable arguments{.results = results};
        _loader.emitDriverVertexProgram(program, program.token, arguments);
        sendState(_loader, program, 0);

        constexpr std::uint64_t lineStrip = 2, indices16 = 0;
        const IndexedDraw draw{.word = DrawWord::directIndexed(lineStrip, indices16)
                                           .set<DrawWord::Restart>()
                                           .set<AddressHighBits>(list.gpu),
                               .addressLow = std::uint32_t(list.gpu),
                               .instanceCount = 1,
                               .lastWord = std::uint32_t(divideUp(listBytes, wordBytes) - 1)};
        // Leads to the index count, which is not set here; addEntry() raises it in place.
        return writeDriverDraw(buffers, draw) + offsetof(IndexedDraw, indexCount);
    });
    ++_common.batches;
}

void VisibilityClear::addEntry(std::uint32_t slot) {
    // Slot 5 becomes entry 10, the first word of its result. An entry has 16 bits, so slots may go
    // up to 32767.
    const auto entry = VisibilityEntry(2 * slot);
    // Reserving and then advancing by the same size puts entries right behind each other, as the
    // draw expects of its indices. Nothing else may take from this pool while a list is open.
    std::memcpy(_common.buffers.reserve(poolVisibilityClears, sizeof entry).cpu, &entry,
                sizeof entry);
    _common.buffers.advance(poolVisibilityClears, sizeof entry);
    _open.draw.countOneMore();
}

/// A slot that is used again goes on counting, also in another record.
std::uint64_t VisibilityClear::addSlot(std::uint32_t slot) {
    // The set is made for the first slot, so passes without visibility results do not pay for it.
    // A slot that is in it is not listed twice, and one marked before begin() is not listed later
    // either.
    if (!_used) _used = std::make_unique<VisibilitySlots>();
    if (_used->test(slot)) return 0;
    _used->set(slot);
    if (!_open.entries) return 0;  // nobody has begun
    const bool isFull = _open.draw.count() == _capacity;
    if (isFull) {
        // The new list goes on with the same results. Its program and state land between the draws
        // of the application, which is why the groups are returned below.
        end();
        begin(_results);
    }
    addEntry(_lastSlot = slot);
    return isFull ? replacedState : 0;
}

// Entries that are not wanted are overwritten with one that is, which keeps the length and clears
// that one more than once. With slot 2 left out, the entries 2, 4, 6 become 2, 2, 6.
void VisibilityClear::List::leaveOut(const VisibilitySlots& slots) {
    std::vector<VisibilityEntry> words(draw.count());
    const auto bytes = words.size() * sizeof(VisibilityEntry);
    std::copy_n(entries, bytes, reinterpret_cast<std::uint8_t*>(words.data()));
    const auto isLeftOut = [&](VisibilityEntry entry) { return slots[entry / 2]; };
    const auto other = std::ranges::find_if_not(words, isLeftOut);
    // With nothing left to clear there is no entry to repeat; the count becomes 0, and end() can
    // then jump over the draw.
    if (other == words.end()) return draw.setCount(0);
    std::ranges::replace_if(words, isLeftOut, VisibilityEntry(*other));
    std::copy_n(reinterpret_cast<const std::uint8_t*>(words.data()), bytes, entries);
}

// For a record that follows others: slots in `used` already have counts from there, so they are
// taken out of the lists here and keep them.
void VisibilityClear::goOnBehind(VisibilitySlots& used) {
    if (!_used) return;
    if (_open.entries) _open.leaveOut(used);
    for (auto& list : _ended) {
        list.leaveOut(used);
        // The lists were copied before their draw ended, so they still know its start. One that
        // has just become empty gets its jump here.
        list.draw.end();
    }
    // Has to come last: added earlier, this record's own slots would be left out of its own lists.
    used |= *_used;
}

/// It takes two vertices to make a line.
void VisibilityClear::end() {
    if (_open.draw.count() == 1) addEntry(_lastSlot);
    // Copied before the draw ends below, because that clears its start, which goOnBehind() still
    // needs.
    if (_open.draw.count() != 0) _ended.push_back(_open);
    _open.draw.end();
}

// ---- Rate maps

namespace {

/// A scissor and a region for each viewport.
constexpr std::uint32_t mostPatchesPerDraw = 2 * ClipRectContextGen3::mostSlots;

}  // namespace

// A map that cannot change needs no correction. It is kept as null, and begin() and makeRoom()
// then do nothing.
RateMapPatchDraw::RateMapPatchDraw(RenderUSCStateLoader& loader, ContextCommon& common,
                                   RecordNeeds& record, const WarpFunction* map)
    : _loader(loader),
      _common(common),
      _record(record),
      _map(map && map->isMutable() ? map : nullptr) {}

void RateMapPatchDraw::begin() {
    if (!_map) return;
    const auto& program = *_common.device.uscStateLoader->rateMapPatch->vertex.variant;
    _loader.useProgram(program, _record.vertexSpill);

    auto& buffers = _common.buffers;
    // Makes sure that at least one draw with all its viewports fits; the capacity is then taken
    // from all the room there is.
    const auto list =
        buffers.reserve(poolRateMapPatches, mostPatchesPerDraw * sizeof(RateMapPatch));
    _capacity = std::uint32_t(buffers.room(poolRateMapPatches) / sizeof(RateMapPatch));

    _draw.begin(buffers, [&] {
        const std::uint64_t bound[] = {list.gpu, _map->parametersAddress()};
        bindPointProgram(_loader, buffers, program, bound);
        constexpr std::uint64_t points = 0;
        // Draws behind this one have to wait until the corrected scissors and regions are in
        // memory.
        constexpr auto untilCorrected = RenderBarrier{}.set<RenderBarrier::Effects>(0x160);
        auto* const draw = writeDriverDraw(
            buffers, PrimitiveDraw{.word = DrawWord::direct(points), .instanceCount = 1});
        buffers.writeStream(poolRenderStream, untilCorrected);
        ++_record.barriers;
        return draw + offsetof(PrimitiveDraw, vertexCount);
    });
    ++_common.batches;
}

std::uint64_t RateMapPatchDraw::makeRoom() {
    // Asks for the most that one draw may add, before it adds any. If that were 32 and the
    // capacity 100, a count of 68 would still fit, while 70 would start a new draw.
    if (!_map || _draw.count() + mostPatchesPerDraw <= _capacity) return 0;
    end();
    begin();
    return replacedState;
}

}  // namespace Zarn
