/*
 * Gives a fragment program the functions that read and write its color targets. `make` goes
 * through the targets and describes a function for each access; `add` gets its library from a
 * cache that all pipelines of the device share and merges the units it uses. `place` then brings
 * the code into a pipeline's heaps and fills in addresses and offsets. `isCompletedByPass` tells
 * whether the targets still leave something open. Failures are returned as false or null, with a
 * text in `error`.
 */
#include "driver/compiler/framebuffer_access.h"

#include <algorithm>
#include <bit>
#include <optional>

#include "driver/compiler/compile_program.h"
#include "driver/compiler/framebuffer_compiler_config.h"
#include "driver/compiler/key_factories.h"
#include "driver/compiler/shader_factory.h"
#include "driver/compiler/specializable_state.h"
#include "driver/device/device.h"
#include "driver/programs/fragment_variant.h"

namespace Zarn {

// ---- Libraries

namespace {

using Library = StatelessPSODynamicLibraries::Library;

// Finds which units a library touches, as two masks of four bits.
void readUnits(const CorvicDeserializedReply& reply, Library& library) {
    constexpr unsigned accesses = 11, first = 1;
    constexpr std::uint32_t allUnits = 15;
    // Without this section the reply does not tell the units, so all four count as read and
    // written.
    if (!reply.section(SectionGroup::architectureLoadMetadata)) {
        library.unitsRead = library.unitsWritten = allUnits;
        return;
    }
    const auto list =
        reply.metadata(SectionGroup::loadMetadata).table(accesses).vector<MetadataTable>(first);
    // An empty list leaves the masks as the library was created with.
    if (list.empty()) return;
    // Byte 0 holds the units read and byte 1 those written. The upper bits are cut off, as `add`
    // shifts the masks next to those of other targets: 0x13 becomes 3.
    library.unitsRead = list[0].u8(0) & allUnits;
    library.unitsWritten = list[0].u8(1) & allUnits;
}

}  // namespace

Library StatelessPSODynamicLibraries::getStatelessPSODynamicLibrary(
    Device& device, const FramebufferFunction& function, std::string& error) {
    // Functions are the same if all their words are. Any field that differs without need costs
    // another compile, which is why `describe` evens some of them out.
    const auto words = std::bit_cast<Words>(function);
    {
        // Held for the search alone, so that a long compile does not stop other threads. The
        // library is returned as a copy, and nobody keeps a reference into the map.
        std::lock_guard lock(_lock);
        if (const auto known = _libraries.find(words); known != _libraries.end()) {
            return known->second;
        }
    }
    Library library;
    // The callback writes to locals by reference, so it must have run before the call returns.
    device.compiler->compileProgram(
        StatelessPSODynamicLibraryKey(words), false,
        [&](const CorvicDeserializedReply& reply, const CompileFunctionReplyMetadata& answer) {
            if (answer.error != TLQCompilerErrorNoError) {
                error = answer.message;
                return;
            }
            library.code = DynamicLibrary::make(device, answer.image, "driver-install-name");
            readUnits(reply, library);
        });
    // Covers a refusal by the compiler as well as code from which no library could be made.
    // Nothing is stored then, and the next request compiles again.
    if (!library.code) {
        error = refusalText(error);
        return {};
    }
    // Of two threads that compiled it, the first one's is kept.
    std::lock_guard lock(_lock);
    // `emplace` leaves an existing entry alone, so the caller may get another library than the one
    // it compiled. Sharing one pointer matters to `place`, which recognizes libraries by it.
    return _libraries.emplace(words, std::move(library)).first->second;
}

// ---- What a function has to do

namespace {

// One bit for each target: of 0b101, targets 0 and 2 are in.
bool has(std::uint32_t targets, unsigned target) { return targets >> target & 1; }
/// The compiler counts channels from the other end.
std::uint64_t channelsOf(std::uint64_t writeMask) {
    // Bits 0 and 3 change places, and so do 1 and 2: a mask of 0b0011 becomes 8 | 4 = 0b1100.
    // Higher bits are dropped.
    return (writeMask & 1) << 3 | (writeMask & 2) << 1 | (writeMask & 4) >> 1 |
           (writeMask & 8) >> 3;
}
// Two bits for each target: of 0b100100, target 1 has 1 and target 2 has 2.
std::uint32_t pairOf(std::uint32_t pairs, unsigned target) { return pairs >> 2 * target & 3; }

FramebufferFunction describe(const _CorvicDrawBufferState& drawBuffers, unsigned target,
                             const SpecializableRenderPipelineState& targets,
                             const FramebufferAccess& access) {
    using A = FramebufferAccessWord;
    // Collects what the reading and the writing function of a target have in common.
    const auto& attachment = targets.colorAttachments[target];
    FramebufferFunction function;
    // Where the target lies makes no difference: that is told at run time.
    function.target = drawBuffers.targets[target];
    function.target.set<CorvicDrawBuffer::PartitionOffset>(CorvicDrawBuffer::openPartitionOffset);
    function.common = drawBuffers.common;
    // These fields describe the whole set of targets. With fixed values in them, pipelines that
    // differ only there find the same library. The copy is changed, not the draw buffers of the
    // linkage.
    function.common.set<DrawBuffersInCommon::Enabled>(0)
        .set<DrawBuffersInCommon::PartitionSize>(DrawBuffersInCommon::PartitionSize::limit)
        .set<DrawBuffersInCommon::EmulatedRaytracing>(0);
    // Otherwise the blend word keeps its default, so the factors of an attachment that does not
    // blend make no new function.
    if (attachment.blendingState == TLQBlendingStateOn) function.blend = blendWord(attachment);
    // `Absent` carries what the function must know of the cleared `Enabled` field: whether its own
    // target is there.
    function.access.set<A::WriteMask>(channelsOf(attachment.writeMask))
        .set<A::IsGL>(access.isGL)
        .set<A::FastMath>(access.usesFastMath)
        .set<A::Absent>(!drawBuffers.isEnabled(target))
        .set<A::Rounding>(pairOf(access.rounding, target))
        .set<A::FixedSampleCount>(access.hasFixedSampleCount);
    return function;
}

// The caller names the three fields, so that one body serves the values read, those written and
// those written a second time. Float and 32-bit flags take a bit for each target, widths take two.
template <class IsFloat, class Has32Bits, class Width>
void setType(FramebufferAccessWord& word, const FramebufferAccess::Values& values,
             unsigned target) {
    word.set<IsFloat>(has(values.areFloats, target))
        .template set<Has32Bits>(has(values.have32Bits, target))
        .template set<Width>(pairOf(values.widths, target));
}

FramebufferFunction readingFunction(FramebufferFunction function, const FramebufferAccess& access,
                                    unsigned target) {
    using A = FramebufferAccessWord;
    // The description came by value, so these changes do not reach the writing function made from
    // the same one.
    function.access.set<A::Reads>();
    setType<A::IsFloat, A::Has32Bits, A::Width>(function.access, access.read, target);
    return function;
}

FramebufferFunction writingFunction(FramebufferFunction function, const FramebufferAccess& access,
                                    unsigned target,
                                    const std::optional<std::uint64_t>& logicOperation) {
    using A = FramebufferAccessWord;
    auto& word = function.access;
    // Only writing depends on the logic operation. Reading functions are thus shared by pipelines
    // that differ in it.
    if (logicOperation) {
        word.set<A::HasLogicOperation>().set<A::LogicOperation>(
            logicOperationCode(*logicOperation));
    }
    setType<A::IsFloat, A::Has32Bits, A::Width>(word, access.written, target);
    // The second type is set just for targets that are written twice; for others its fields stay
    // at their defaults and do not split the cache.
    if (has(access.writtenAgain.targets, target)) {
        word.set<A::WritesAgain>();
        setType<A::SecondIsFloat, A::SecondHas32Bits, A::SecondWidth>(word, access.writtenAgain,
                                                                      target);
    }
    word.set<A::Discards>(has(access.discarded, target))
        .set<A::Undefined>(has(access.undefined, target));
    return function;
}

}  // namespace

// ---- Pipelines

std::shared_ptr<const FramebufferLinkage> FramebufferLinkage::make(
    const FragmentProgramVariant& program, const SpecializableRenderPipelineState& targets,
    std::string& error) {
    auto linkage = std::make_shared<FramebufferLinkage>();
    linkage->drawBuffers =
        FramebufferCompilerConfig::initialize(targets, 0, 0).buildDrawBufferState().state;
    // A stateless program does not know them; others do.
    linkage->targetsRead = program.targetsRead;
    linkage->targetsWritten = program.targetsWritten;

    const auto& access = program.framebufferAccess;
    for (unsigned target = 0; target < targets.colorAttachments.size(); ++target) {
        // No function can be described without the format. The target is left out, and
        // `isCompletedByPass` answers true for such a linkage.
        if (linkage->drawBuffers.isRtFormatUnknown(target)) continue;
        const auto function = describe(linkage->drawBuffers, target, targets, access);
        // A target that is neither read nor written is ready at once. If the reading function
        // fails, the writing one is not tried, and `error` keeps the first reason.
        const bool isReady =
            (!has(access.read.targets, target) ||
             linkage->add(program, readingFunction(function, access, target), target, error)) &&
            (!has(access.written.targets, target) ||
             linkage->add(program,
                          writingFunction(function, access, target, targets.logicOperation), target,
                          error));
        if (!isReady) return nullptr;
    }
    return linkage;
}

bool FramebufferLinkage::add(const FragmentProgramVariant& program,
                             const FramebufferFunction& function, unsigned target,
                             std::string& error) {
    // Each target has its own group of `mostUnits` bits in the two masks.
    const auto shift = CorvicDrawBuffer::mostUnits * target;
    auto& device = program.device;
    const auto library = device.shaderFactory->framebufferFunctions.getStatelessPSODynamicLibrary(
        device, function, error);
    if (!library.code) return false;
    targetsRead |= library.unitsRead << shift;
    targetsWritten |= library.unitsWritten << shift;
    // Other programs need the library just to learn its units. For a stateless one the function is
    // kept too, reading at the even place and writing at the odd one: target 3 has 6 and 7.
    if (program.statelessPSO) {
        const bool reads = function.access.get<FramebufferAccessWord::Reads>();
        functions[2 * target + !reads] = {library.code, function.name()};
    }
    return true;
}

bool FramebufferLinkage::place(std::vector<std::shared_ptr<const DynamicLibraryCode>>& libraries,
                               DylibBuiltinState::MainBuiltinPsoState& state,
                               std::string& error) const {
    // The address that stands for a symbol that was not found.
    constexpr auto absent = ~std::uint64_t(0);
    bool callsFunctions = false;
    for (std::size_t i = 0; i < functions.size(); ++i) {
        const auto& [library, name] = functions[i];
        if (!library) continue;
        callsFunctions = true;
        // Looks for the library among those already placed, including the caller's own, so that
        // several functions of one library share a code heap.
        auto code = std::ranges::find(libraries, library.get(),
                                      [](const auto& placed) { return placed->library.get(); });
        if (code == libraries.end()) {
            // Inserting may move the vector's elements, so the iterator is taken anew from
            // `insert`.
            code = libraries.insert(code, library->allocateCodeHeap());
        }
        const auto module = (*code)->moduleInfo();
        state.libraryFunctionAddresses[i] =
            module.linkInfo->addressForSymbol(name, module.sections[SectionGroup::text].gpuAddress);
        if (state.libraryFunctionAddresses[i] == absent) {
            error = "Undefined symbols:\n  " + name + "\n";
            // Libraries and addresses placed so far stay in the caller's objects, which are of no
            // use after a failure.
            return false;
        }
    }
    // `describe` left the offsets open in the functions, so they are supplied here. Without any
    // function nobody reads them, and the loop does not start.
    for (unsigned target = 0; callsFunctions && target < 8; ++target) {
        // Targets that are missing, or whose offset is not known yet, keep what the state already
        // has.
        if (!drawBuffers.isEnabled(target) || drawBuffers.isRtPartitionOffsetUnknown(target)) {
            continue;
        }
        state.drawBufferOffsets[target] =
            std::uint16_t(drawBuffers.targets[target].get<CorvicDrawBuffer::PartitionOffset>());
    }
    return true;
}

// True if the format or offset of some target is unknown, or the partition size is still at
// `limit`, which here means that it is not known.
bool FramebufferLinkage::isCompletedByPass() const {
    using Common = DrawBuffersInCommon;
    return drawBuffers.anyFunction(&_CorvicDrawBufferState::isRtFormatUnknown) ||
           drawBuffers.anyFunction(&_CorvicDrawBufferState::isRtPartitionOffsetUnknown) ||
           drawBuffers.common.get<Common::PartitionSize>() == Common::PartitionSize::limit;
}

}  // namespace Zarn
