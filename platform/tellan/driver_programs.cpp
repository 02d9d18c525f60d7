/*
 * Answers the keys of driver programs with images, out of one table for the whole process that
 * pairs a kind and an optional state word with a described function. The first use builds the
 * table, whose constructor enters the built-in descriptions; later ones are appended to the same
 * list. A lookup takes the state word from the key and prefers the newest entry for exactly that
 * state, then the newest for the whole kind. The function found becomes an image, and with none
 * the fixed reply is the answer. Newer entries hide older ones, so the order of descriptions
 * matters.
 */
#include "platform/tellan/driver_programs.h"

#include <algorithm>
#include <utility>

#include "driver/hardware/blit_program_words.h"
#include "driver/hardware/control_flow_arguments.h"
#include "driver/hardware/indirect_execution.h"
#include "driver/hardware/sparse_pages.h"
#include "driver/hardware/uber_blit_arguments.h"
#include "platform/gpu/blit_kernels.h"
#include "platform/gpu/bvh_kernels.h"
#include "platform/gpu/compute_kernels.h"
#include "platform/gpu/indirect_draws.h"
#include "platform/gpu/indirect_kernels.h"
#include "platform/gpu/mesh_kernels.h"
#include "platform/gpu/sparse_kernels.h"
#include "platform/runtime/mutex.h"
#include "platform/tellan/described_image.h"
#include "platform/tellan/reply_image.h"

namespace platform {
namespace {

// One entry of the table. An empty `state` stands for the whole kind and differs from state 0,
// which matches just those keys whose state word is 0.
struct DriverProgram {
    Zarn::_CorvicStreamToken kind;
    std::optional<std::uint32_t> state;
    Ref<_TLQFunction> function;
};

class DriverPrograms {
public:
    using Kind = Zarn::_CorvicStreamToken;

    // Goes through `describe` like later callers, so built-in programs get their spill and
    // threadgroup sizes in the same way.
    DriverPrograms() {
        using enum Zarn::UberBlit;
        // The state serves twice, as the key and as the end of the name. A name given in the
        // description would be overwritten.
        const auto add = [&](Zarn::UberBlit state, FunctionDescription description) {
            description.name = "uber blit " + std::to_string(std::uint32_t(state));
            describe(Kind::uberBlit, std::uint32_t(state), std::move(description));
        };
        add(toBuffer,
            {.buffers = {0, 1, 2}, .textures = {0, 1, 2, 3}, .runs = gpu::blitBufferToBuffer});
        add(convertingBufferToTexture, {.buffers = {0, 1}, .writtenTextures = {0, 1}});
        add(bufferToTexture, {.buffers = {0, 1}, .writtenTextures = {0, 1}});
        add(textureToTexture, {.buffers = {1}, .textures = {2, 3}, .writtenTextures = {0, 1}});
        add(scaledTextureToTexture,
            {.buffers = {1}, .textures = {2, 3}, .writtenTextures = {0, 1}, .samplers = {0}});
        add(sparseMipTail, {.buffers = {0, 1, 2}, .runs = gpu::copyBetweenMipTails});
        add(indirectCommands, {.buffers = {0, 1, 2}, .runs = gpu::blitIndirectCommands});
        // Without a state, this is found whatever the state word of the key says, unless a program
        // is described for just that state.
        describe(Kind::tensorBlit, std::nullopt,
                 {.name = "copy tensor", .buffers = {0, 1, 2}, .runs = gpu::copyTensor});
        addIdlePrograms();
        addPassPrograms();
        addTilePrograms();
        addObjectPrograms();
        addIndirectDraws();
        addHardwareBlits();
        addPointBlits();
        addSparseMappings();
        addTreeBuilders();
    }

    // Appends and never removes: an earlier entry for the same kind and state stays in the list,
    // hidden by the newer one. Spill bytes set by the caller are overwritten.
    void describe(Kind kind, std::optional<std::uint32_t> state, FunctionDescription description) {
        // Compilers decide what a program takes, so here all take something. Sizes of spills have
        // classes: hardly any two programs that run together share one, and so have room because of
        // each other.
        constexpr std::uint32_t spills[] = {32, 64, 96, 128, 256, 384, 512, 1024, 2048, 4096, 6144};
        // The kind picks the size and wraps round after 11 entries: kind 13 gives 13 % 11 = 2 and
        // so 96 bytes. Programs of one kind share a size, whatever their state.
        description.spillBytes = spills[std::size_t(kind) % std::size(spills)];
        // Those that clear by vertices are described like their kernels.
        const bool hasThreadgroups =
            kind != Kind::blitVertexFastClear && (description.type == TLQFunctionTypeKernel ||
                                                  description.type == TLQFunctionTypeObject);
        if (hasThreadgroups) {
            description.threadBytes = 8;
            description.simdGroupBytes = 16;
        }
        // Made before the lock is taken, so the lock covers no more than the append.
        auto function = make<_TLQFunction>(std::move(description));
        std::lock_guard lock(_lock);
        _programs.push_back({kind, state, std::move(function)});
    }

    // Searches twice, each time from the newest entry back. After describing state 5 and later the
    // whole kind, state 5 still finds its own program and state 6 finds the general one: an exact
    // match goes before a newer one. Null when neither search succeeds.
    Ref<_TLQFunction> find(Kind kind, std::uint32_t state) {
        std::lock_guard lock(_lock);
        for (const auto& wanted : {std::optional(state), std::optional<std::uint32_t>()}) {
            const auto latest = std::find_if(
                _programs.rbegin(), _programs.rend(), [&](const DriverProgram& program) {
                    // Optionals are equal when both are empty or both hold the same number, so the
                    // second search, with an empty `wanted`, passes over entries that have a
                    // state.
                    return program.kind == kind && program.state == wanted;
                });
            // The returned `Ref` is made while the lock is still held, so another thread's append,
            // which may move the entries, cannot get in between.
            if (latest != _programs.rend()) return latest->function;
        }
        return nullptr;
    }

private:
    /// The GPU here does their work itself.
    void addIdlePrograms() {
        // No `runs` is given for these, and as vertex and fragment functions they get no
        // threadgroup sizes in `describe`.
        const auto add = [&](Kind kind, const char* name, std::uint64_t type) {
            describe(kind, std::nullopt, {.name = name, .type = type, .values = {{0, 0, 2}}});
        };
        add(Kind::tileDispatchVertex, "rectangles over tiles", TLQFunctionTypeVertex);
        add(Kind::passthroughVertex, "pass vertices on", TLQFunctionTypeVertex);
        add(Kind::rateMapPatchVertex, "correct by rate maps", TLQFunctionTypeVertex);
        add(Kind::dummyFeedbackFragment, "seen without shading", TLQFunctionTypeFragment);
    }

    /// What looks after compute passes.
    void addPassPrograms() {
        // States 0 to 5 get a program each. No entry for the whole kind stands behind them here,
        // so state 6 finds nothing unless someone describes it.
        constexpr std::uint32_t comparisons = 6;
        describe(Kind::threadgroupSizeOptimisation, std::nullopt,
                 {.name = "threadgroup requests",
                  .buffers = {38, 39},
                  .runs = gpu::answerThreadgroupRequests});
        // Shared by the two programs that follow, so a change of slots here reaches both.
        const std::vector<std::uint32_t> slots{Zarn::IndirectExecutionSlots::record,
                                               Zarn::IndirectExecutionSlots::commands};
        describe(Kind::computeRange, std::nullopt,
                 {.name = "range of commands", .buffers = slots, .runs = gpu::readIndirectRange});
        describe(
            Kind::computePatch, std::nullopt,
            {.name = "prepare commands", .buffers = slots, .runs = gpu::prepareIndirectDispatches});
        describe(Kind::progressMarker, std::nullopt,
                 {.name = "progress marker",
                  .buffers = {Zarn::progressMarkerSlot},
                  .runs = gpu::markProgress});
        for (std::uint32_t state = 0; state < comparisons; ++state) {
            // The closure below captures this by value, because it outlives this turn of the loop.
            const auto comparison = Zarn::PredicateComparison(state);
            describe(
                Kind::controlFlowPredicate, state,
                {.name = "predicate " + std::to_string(state),
                 .buffers = {35, 36, 37, 38, 39},
                 .runs = [=](gpu::Launch& launch) { gpu::writeDecidedLink(launch, comparison); }});
        }
    }

    /// They stand in front of mesh functions, or between them and object functions.
    void addObjectPrograms() {
        // As object functions, this one and the next get thread and SIMD group bytes in
        // `describe`, though they name neither buffers nor `runs`.
        describe(Kind::passthroughObject, std::nullopt,
                 {.name = "pass through", .type = TLQFunctionTypeObject});
        describe(Kind::tessellationObject, std::nullopt,
                 {.name = "tessellate", .type = TLQFunctionTypeObject});
        // `run` is a plain function pointer, so storing it brings no lifetime to mind. The
        // programs added here take the same two slots.
        const auto add = [&](Kind kind, const char* name, void (*run)(gpu::Launch&)) {
            using Slots = Zarn::MeshProgramSlots;
            describe(kind, std::nullopt,
                     {.name = name, .buffers = {Slots::table, Slots::state}, .runs = run});
        };
        add(Kind::geometrySetup, "set up mesh draws", gpu::setUpMeshDraws);
        add(Kind::geometryPostObject, "behind object functions", gpu::endObjectWork);
        add(Kind::geometryPreMesh, "before mesh functions", gpu::beginMeshWork);
    }

    void addIndirectDraws() {
        // As vertex functions, this one and the next get spill bytes but no threadgroup sizes,
        // although both have work in `runs`.
        describe(Kind::renderPatch, std::nullopt,
                 {.name = "prepare draws",
                  .type = TLQFunctionTypeVertex,
                  .buffers = {0, 1},
                  .runs = gpu::prepareIndirectDraws});
        describe(Kind::renderRange, std::nullopt,
                 {.name = "ranges of draws",
                  .type = TLQFunctionTypeVertex,
                  .buffers = {0},
                  .runs = gpu::readDrawRanges});
    }

    /// What begins and ends the tiles of render passes.
    void addTilePrograms() {
        constexpr std::uint8_t clearColors = 121, pixelBackEndState = 3;
        describe(Kind::backgroundObject, std::nullopt,
                 {.name = "background object", .values = {{clearColors, 0, 32}}});
        describe(Kind::endOfTile, std::nullopt,
                 {.name = "end of tile", .values = {{pixelBackEndState, 0, 6}}});
    }

    /// Those that only move bytes; a program for each size of element.
    void addHardwareBlits() {
        using Word = Zarn::BlitComputeWord;
        using Value = Zarn::BlitValue;
        // `state` is a copy, so setting `ToBuffer` does not touch the caller's word. The element
        // size travels in the closure, because one `run` serves several sizes.
        const auto add = [&](Word state, void (*run)(gpu::Launch&, std::uint32_t),
                             std::uint32_t elementBytes) {
            state.set<Word::ToBuffer>();
            describe(Kind::blitCompute, state.raw(),
                     {.name = "blit " + std::to_string(state.raw()),
                      .values = {{std::uint8_t(Value::sourceAddress), 0, 2},
                                 {std::uint8_t(Value::destinationAddress), 0, 2}},
                      .runs = [=](gpu::Launch& launch) { run(launch, elementBytes); }});
        };
        // The code goes into the key and the bytes go to the function that runs, so each pair must
        // agree: a key with code 3 moves elements of 4 bytes.
        constexpr std::pair<std::uint8_t, std::uint8_t> elements[] = {
            {1, 1}, {2, 2}, {3, 4}, {8, 8}, {15, 16}};  // code and bytes
        // Each size gets a copy, a fill and two packed programs, and single bytes get a second
        // fill: 5 * 4 + 1 = 21 entries.
        for (const auto& [code, bytes] : elements) {
            const auto element = Word{}.set<Word::Format>(code);
            // `set` changes the word it is called on, so each variant starts from a fresh copy of
            // `element`.
            add(Word{element}.set<Word::SourceKind>(Word::buffer), gpu::copyElements, bytes);
            const auto fill = Word{element}.set<Word::SourceKind>(Word::none);
            add(fill, gpu::fillElements, bytes);
            // A key of its own, but the same function and size as the plain fill.
            if (bytes == 1) add(Word{fill}.set<Word::LongPattern>(), gpu::fillElements, bytes);
            addPackedElements(Word{element}.set<Word::SourceKind>(Word::buffer), bytes);
        }
    }

    void addPackedElements(Zarn::BlitComputeWord element, std::uint32_t bytes) {
        using Word = Zarn::BlitComputeWord;
        using Value = Zarn::BlitValue;
        // Exactly one end lies in a page each time: first the destination, then the source. The
        // flag reaches `copyPackedElement` through the closure, so that it agrees with the key.
        for (const bool sourceInPage : {false, true}) {
            const auto state = Word{element}
                                   .set<Word::ToBuffer>()
                                   .set<Word::SourceInPage>(sourceInPage)
                                   .set<Word::DestinationInPage>(!sourceInPage)
                                   .raw();
            describe(Kind::blitCompute, state,
                     {.name = "packed element " + std::to_string(state),
                      .values = {{std::uint8_t(Value::sourceAddress), 0, 2},
                                 {std::uint8_t(Value::destinationAddress), 0, 2},
                                 {std::uint8_t(Value::rowTexels), 0, 1}},
                      .runs = [=](gpu::Launch& launch) {
                          gpu::copyPackedElement(launch, bytes, sourceInPage);
                      }});
        }
    }

    /// They copy and reset commands of indirect command buffers, one for each point.
    void addPointBlits() {
        using Word = Zarn::BlitVertexWord;
        using Value = Zarn::BlitValue;
        using Arguments = Zarn::IndirectBlitArguments;
        // Two operations, each with and without `OfDispatches`, make four programs. The key names
        // the operation by `Word` and the call by `Arguments`; `copies` keeps the two in step.
        for (const auto operation : {Arguments::copy, Arguments::reset}) {
            for (const bool ofDispatches : {false, true}) {
                const bool copies = operation == Arguments::copy;
                const auto state =
                    Word{}
                        .set<Word::Operation>(copies ? Word::copyCommands : Word::resetCommands)
                        .set<Word::OfDispatches>(ofDispatches)
                        .raw();
                // Words are counted in the order of `.values` below: source address in 0 and 1,
                // destination address in 2 and 3, first source command in 4, first command in 5.
                // Whoever reorders the values must renumber here.
                const auto run = [=](gpu::Launch& launch) {
                    const auto address = [&](std::size_t word) {
                        // The low word comes first. The high one is widened before the shift,
                        // since shifting 32 bits by 32 is undefined: words 0x10 and 0x1 give
                        // 0x100000010.
                        return launch.value(word) | std::uint64_t{launch.value(word + 1)} << 32;
                    };
                    // The call wants the destination before the source, the reverse of the order
                    // in `.values`; hence 5 before 4, and 2 before 0.
                    gpu::copyOrResetCommands(
                        launch, {launch.value(5), launch.value(4), ofDispatches, operation},
                        address(2), address(0));
                };
                describe(Kind::blitVertex, state,
                         {.name = "points " + std::to_string(state),
                          .type = TLQFunctionTypeVertex,
                          .values = {{std::uint8_t(Value::sourceAddress), 0, 2},
                                     {std::uint8_t(Value::destinationAddress), 0, 2},
                                     {std::uint8_t(Value::firstSourceCommand), 0, 1},
                                     {std::uint8_t(Value::firstCommand), 0, 1}},
                          .runs = run});
            }
        }
    }

    void addSparseMappings() {
        using enum Zarn::SparseProgram;
        // As with the uber blits, the state makes both the key and the name.
        const auto add = [&](Zarn::SparseProgram state, FunctionDescription description) {
            description.name = "sparse mapping " + std::to_string(std::uint32_t(state));
            describe(Kind::blitSparse, std::uint32_t(state), std::move(description));
        };
        add(mapPages, {.buffers = {0, 1}, .runs = gpu::mapSparsePages});
        add(countPages, {.buffers = {0}, .runs = gpu::countSparsePages});
        add(mapToHeap, {.buffers = {0}, .runs = gpu::mapSparsePagesToHeap});
    }

    /// Most have nothing to do, but tools can tell them apart.
    void addTreeBuilders() {
        using Word = Zarn::BvhBuilderWord;
        // Enters a kernel twice, under keys that differ in `ForInstances`. Buffers and function
        // are the same for both.
        const auto add = [&](const gpu::BVHKernel& kernel) {
            for (const bool forInstances : {false, true}) {
                const auto word =
                    Word{}.set<Word::Kernel>(kernel.number).set<Word::ForInstances>(forInstances);
                const auto* const form = forInstances ? " for instances" : "";
                describe(Kind::bvhBuilder, word.raw(),
                         {.name = "tree builder " + std::to_string(kernel.number) + form,
                          .buffers = kernel.buffers,
                          .runs = kernel.run});
            }
        };
        // Gives every number below the count a program that returns at once, so that none of these
        // keys goes without an entry.
        for (std::uint32_t number = 0; number < gpu::bvhKernelCount; ++number) {
            add({number, {}, [](gpu::Launch&) {}});
        }
        // Has to follow the loop above: these reuse its keys, and `find` takes the newest entry.
        // The other way round, the empty programs would hide the working ones.
        for (const auto& kernel : gpu::bvhKernels()) add(kernel);
    }

    Mutex _lock;
    // Oldest first. `find` relies on this order, so entries may be appended but not sorted.
    std::vector<DriverProgram> _programs;
};

/// Never destroyed: closures may hold objects that need others at the end of the process.
DriverPrograms& driverPrograms() {
    // The first caller runs the constructor while others wait, as the language demands for local
    // statics. Built-in entries are therefore the oldest, and descriptions from outside can take
    // their place.
    static auto& programs = *new DriverPrograms;
    return programs;
}

}  // namespace

// Hides only entries with the same kind and the same `state`. Describing uber blits without a
// state leaves the built-in `toBuffer` program in force; describing the tensor blit without one
// replaces it.
void describeDriverProgram(Zarn::_CorvicStreamToken kind, std::optional<std::uint32_t> state,
                           FunctionDescription description) {
    driverPrograms().describe(kind, state, std::move(description));
}

// Of the key, the state word alone takes part in the search. It also goes into the image, even
// when the program found was described for the whole kind.
Ref<Data> driverProgramImage(Zarn::_CorvicStreamToken kind, std::span<const std::uint32_t> key,
                             std::uint32_t threadLimit) {
    // The state word ends the last record, in front of the end word; a key may have no records.
    const auto state = key.size() > 2 ? key[key.size() - 2] : 0;
    // In a key of five words the state is word 3. A key of two words or fewer counts as state 0
    // and so may find a program described for 0 before the general one.
    const auto function = driverPrograms().find(kind, state);
    return function ? describedProgramImage(*function, threadLimit, {}, state) : fixedReplyImage();
}

}  // namespace platform
