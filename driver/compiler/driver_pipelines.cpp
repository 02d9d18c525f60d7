/*
 * There are three routes to a program. Families number their programs and keep an array of atomic
 * pointers in front of a cache. Blits with larger keys go to a cache directly. Object programs
 * come back as outcomes that may hold a failure. The public methods choose number, key and use;
 * the private `find` templates and `compile` do the rest. Whatever is handed out by reference
 * stays owned by the caches here.
 */
#include "driver/compiler/driver_pipelines.h"

#include "driver/compiler/compile_program.h"
#include "driver/compiler/compute_pipeline.h"
#include "driver/device/device.h"
#include "driver/programs/compute_variant.h"
#include "driver/programs/driver_variants.h"
#include "driver/programs/fast_divide.h"
#include "driver/programs/geometry_variants.h"

namespace Zarn {

// Stores the reference and nothing more: the device's compiler and heaps are first used when a
// program or the table is asked for.
DriverPipelines::DriverPipelines(Device& device) : _device(device) {}
// The header only declares the program types. They are complete here, where the caches that own
// them are destroyed.
DriverPipelines::~DriverPipelines() = default;

template <std::size_t Count>
const ComputePipeline& DriverPipelines::find(Family<Count>& family, std::uint32_t number,
                                             const ProgramKey& key, Use use) {
    // The number is both the place and the key of the cache, so within a family it must stand for
    // the whole program key: of two keys with one number, the first decides the program. A number
    // outside the family makes `at` throw.
    auto& place = family.places.at(number);
    // Pairs with the release below: a thread that sees the pointer also sees the finished pipeline
    // behind it.
    if (const auto* const known = place.load(std::memory_order_acquire)) return *known;
    // Several threads may miss the place at once. They meet in the cache, get the same pipeline
    // from it, and then store the same pointer.
    const auto& pipeline = find(family.pipelines, number, [&] { return compile(key, use); });
    place.store(&pipeline, std::memory_order_release);
    return pipeline;
}

// `use` does not enter the key, though it changes the variant. Programs for dispatches and for
// hardware blits must therefore lie in different families or caches.
std::unique_ptr<const ComputePipeline> DriverPipelines::compile(const ProgramKey& key, Use use) {
    return std::make_unique<const ComputePipeline>(
        compileOrEnd(*_device.compiler, key, [&](const auto&, const auto& image) {
            return ComputeProgramVariant::make(_device, image,
                                               {.forHardwareBlits = use == Use::hardwareBlit});
        }));
}

template <class Key, class Program, class Compile>
const Program& DriverPipelines::find(VariantCache<Key, Program>& programs, const Key& key,
                                     Compile&& compile) {
    if (const auto known = programs.find(key)) return *known;  // and stays there
    const Program* found = nullptr;
    // `found` is a local that the handler fills through a reference, so the answer has to be there
    // when `request` returns. The plain pointer outlives the outcome because the cache keeps the
    // program. No error is looked at, since `compileOrEnd` does not come back with one.
    programs.request(
        key, false, [&](const auto& done) { done({compile()}); },
        [&](const auto& outcome) { found = outcome.variant.get(); });
    return *found;
}

const ComputePipeline& DriverPipelines::uberBlit(UberBlit kind) {
    const auto number = std::uint32_t(kind);
    return find(_uberBlits, number, UberBlitProgramKey(number));
}

// The texel size alone picks the place. Words that agree in it share the program of whichever came
// first, so a word that asks for something else, such as copying headers, does not belong here.
const ComputePipeline& DriverPipelines::fastClear(FastClearWord program) {
    const auto texelSize = program.get<FastClearWord::TexelSize>();
    return find(_fastClears, std::uint32_t(texelSize), BlitFastClearProgramKey(program.raw()));
}

// Takes the same words as `fastClear` but has its own family, because the variant is made for
// hardware blits.
const ComputePipeline& DriverPipelines::hardwareFastClear(FastClearWord program) {
    const auto texelSize = program.get<FastClearWord::TexelSize>();
    return find(_hardwareFastClears, std::uint32_t(texelSize),
                BlitFastClearProgramKey(program.raw()), Use::hardwareBlit);
}

const ComputePipeline& DriverPipelines::copyHeaders() {
    // No word of a caller takes part, so one place is enough.
    const auto program = FastClearWord{}.set<FastClearWord::CopiesHeaders>();
    return find(_headerCopies, 0, BlitFastClearProgramKey(program.raw()), Use::hardwareBlit);
}

const ComputePipeline& DriverPipelines::hardwareBlit(const BlitComputeProgramKey& key) {
    // The key has no small number to serve as a place, so every call asks the cache with the whole
    // key.
    return find(_hardwareBlits, key, [&] { return compile(key, Use::hardwareBlit); });
}

const BlitFragmentProgramVariant& DriverPipelines::blitDraw(const BlitFragmentProgramKey& key) {
    return find(_blitDraws, key, [&] {
        // A fragment variant is made from the whole reply and not from the image alone, and needs
        // the draw buffers of the key.
        return compileOrEnd(*_device.compiler, key, [&](const auto& reply, const auto&) {
            return BlitFragmentProgramVariant::make(_device, reply, key.drawBuffers);
        });
    });
}

const ComputePipeline& DriverPipelines::sparseTextures(SparseProgram program) {
    const auto number = std::uint32_t(program);
    return find(_sparseTextures, number, BlitSparseProgramKey(number), Use::hardwareBlit);
}

const ComputePipeline& DriverPipelines::tensorBlit(std::uint32_t kind) {
    return find(_tensorBlits, kind, TensorBlitProgramKey(kind));
}

const ComputePipeline& DriverPipelines::bvhBuilder(std::uint32_t kernel, bool forInstances) {
    constexpr std::uint32_t kernels = 183, firstInTwoForms = 102, lastInTwoForms = 120;
    // The flag is dropped for kernels with a single form, so that they are not compiled twice.
    // Kernel 50 gives place 50 with or without it; kernel 110 gives 110, or 110 + 183 = 293 for
    // instances.
    const bool second = forInstances && kernel >= firstInTwoForms && kernel <= lastInTwoForms;
    const auto word =
        BvhBuilderWord{}.set<BvhBuilderWord::Kernel>(kernel).set<BvhBuilderWord::ForInstances>(
            second);
    // The second forms follow the 183 first ones, which makes 366 places. Kernels must stay below
    // 183: number 285 would fall on the second form of kernel 102.
    return find(_bvhBuilders, kernel + second * kernels, BVHBuilderProgramKey(word));
}

const ComputePipeline& DriverPipelines::controlFlowPredicate(std::uint32_t comparison) {
    // Keeps the low five bits, so 37 finds the program of 5. The key is made from the reduced
    // number too, and so agrees with the place.
    const auto number = comparison % 32;
    return find(_predicates, number, ComputeControlFlowPredicateProgramKey(number));
}

// This program and the next six have no variants: the token is the whole key, and the family has
// the single place 0.
const ComputePipeline& DriverPipelines::progressMarker() {
    return find(_progressMarker, 0, ProgramKey(KeyToken::progressMarker));
}

const ComputePipeline& DriverPipelines::threadgroupRequests() {
    return find(_threadgroupRequests, 0, ProgramKey(KeyToken::threadgroupSizeOptimisation));
}

const ComputePipeline& DriverPipelines::meshSetUp() {
    return find(_meshSetUp, 0, ProgramKey(KeyToken::geometrySetup));
}

const ComputePipeline& DriverPipelines::postObject() {
    return find(_postObject, 0, ProgramKey(KeyToken::geometryPostObject));
}

const ComputePipeline& DriverPipelines::preMesh() {
    return find(_preMesh, 0, ProgramKey(KeyToken::geometryPreMesh));
}

const ComputePipeline& DriverPipelines::indirectRange() {
    return find(_indirectRange, 0, ProgramKey(KeyToken::computeRange));
}

const ComputePipeline& DriverPipelines::indirectCommands() {
    return find(_indirectCommands, 0, ProgramKey(KeyToken::computePatch));
}

// ---- Object programs

template <class Key>
DriverPipelines::ObjectOutcome DriverPipelines::find(Objects<Key>& objects, const Key& key,
                                                     const char* label) {
    // A failure here must not end the process, as an application's pipeline is waiting for the
    // answer. Every path calls `done` once, with either a variant or a status.
    const auto compile = [&](const std::function<void(ObjectOutcome)>& done) {
        const auto finish = [&](const CorvicDeserializedReply& reply,
                                const CompileFunctionReplyMetadata& answer) {
            if (answer.error != TLQCompilerErrorNoError) {
                return done({.status = answer.error, .message = answer.message});
            }
            std::shared_ptr<const ObjectProgramVariant> variant;
            // A reply with this section gets no variant and is answered as a compile error below,
            // just like one from which `make` yields nothing.
            if (!reply.section(SectionGroup::metadata2)) {
                variant = ObjectProgramVariant::make(
                    _device, answer.image, {.label = label, .forIndirectCommandBuffers = true});
            }
            if (!variant) return done({.status = TLQCompilerErrorCompilation});
            // Known only once the variant exists. A program that needs exactly the limit still
            // passes.
            if (variant->loadState.needs().spillBytes > variant->stackLimit()) {
                return done({.status = TLQCompilerErrorCompilation,
                             .message = "Object function exceeds available stack space"});
            }
            done({.variant = std::move(variant)});
        };
        _device.compiler->compileProgram(key, false, finish);
    };
    ObjectOutcome found;
    // The outcome is copied out while `request` runs. The copy shares ownership of the variant
    // with the cache.
    objects.request(key, false, compile, [&](const auto& outcome) { found = outcome; });
    return found;
}

DriverPipelines::ObjectOutcome DriverPipelines::passthroughObject(bool firstMeshFlag,
                                                                  bool secondMeshFlag) {
    // The first flag is bit 0 and the second bit 1, so only the second one set gives key 2, and
    // both give 3.
    const PassthroughObjectProgramKey key(firstMeshFlag | secondMeshFlag << 1);
    return find(_passthroughObjects, key, "corvic.passthrough_object");
}

DriverPipelines::ObjectOutcome DriverPipelines::tessellationObject(bool flag) {
    return find(_tessellationObjects, TessellationObjectProgramKey(flag), "ms_tessellation_object");
}

// ---- Tables

const HeapBuffer& DriverPipelines::divisionTable() {
    // Threads that come while the table is being made wait for it; later calls only pass the flag.
    // The member is not written again, so the reference stays good.
    std::call_once(_divisionTableMade,
                   [this] { _divisionTable = makeDivisionTable(_device.heaps->generic); });
    return _divisionTable;
}

}  // namespace Zarn
