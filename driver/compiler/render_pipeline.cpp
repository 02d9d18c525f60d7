/*
 * Turns compiled programs and the settings of a description into a finished render pipeline, and
 * answers the application's questions about it. A stage links its program first; the constructor
 * of the pipeline then derives kernels, spill sizes, colour targets, varyings and raster words
 * from the linked stages. The object that applications hold takes this result over as const in
 * initWithDevice(), which has to come before its other methods, as they read it unchecked.
 * Pipelines for indirect command buffers also get a record, whose address becomes their
 * identifier.
 */
#include "driver/compiler/render_pipeline.h"

#include <algorithm>
#include <array>

#include "driver/common/signpost.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/hardware/indirect_draws.h"
#include "driver/submission/indirect_needs.h"

namespace Zarn {

// ---- Stages

template <class Variant>
PipelineStage<Variant>::PipelineStage(std::shared_ptr<const Variant> program)
    : variant(std::move(program)) {
    // A stage that the pipeline lacks has a null variant and an empty state. The others get a
    // usable state at once, so a program that needs no linking can run as it is.
    if (variant) linked.state = variant->runtimeState(linkage.maxCallStackDepth);
}

template <class Variant>
bool PipelineStage<Variant>::link(ProgramLinkage wanted, const TLQHeld<GantrelTellanDevice>& device,
                                  std::string& error) {
    // Has to come first, because the next lines overwrite all three. What is kept here is still
    // counted by addMemory().
    earlier.add(variant, linkage, linked);
    linkage = std::move(wanted);
    linked = {};
    // Computed from the new linkage, whose call stack may be deeper than that of the constructor,
    // and before linkProgram(), which receives `linked` with this state in it.
    linked.state = variant->runtimeState(linkage.maxCallStackDepth);
    if (linkage.isNeededBy(*variant)) {
        // The linked program replaces the stage's own. After a failure the variant is null, so the
        // stage must not be used any more; the caller gives up the whole pipeline.
        variant = linkProgram(variant, linkage, linked, error);
        if (!variant) return false;
        // The stack can be judged only now, since its size depends on the functions that were
        // linked in. A program that calls nobody skips the test.
        if (!linked.hasRoom(variant->stackLimit())) {
            error = "Render pipeline exceeds available stack space";
            return false;
        }
    }
    // Built last, so that the handles belong to the program that will run and not to the one that
    // came in.
    functions = FunctionHandles(*variant, linkage, linked, device);
    return true;
}

template <class Variant>
bool PipelineStage<Variant>::copyProgram(FunctionTableCopies::HandleMap& handles) {
    // The identifier and the handles are saved before link() replaces them. Both are needed
    // afterwards to tie the copy to its original.
    const auto original = linked.identifierOf(*variant);
    const auto before = functions;
    std::string error;
    auto wanted = linkage;
    wanted.isCopy = true;
    // A program without linked functions can simply be cloned. One with them is linked anew with
    // the same linkage, marked as a copy, so that its functions are its own as well.
    if (!linkage.isNeededBy(*variant)) {
        variant = variant->clone();
    } else if (!link(std::move(wanted), &variant->device.runtimeDevice, error)) {
        return false;
    }
    // Must follow link(), which empties `linked` and would wipe this out.
    linked.copied = original;
    // Notes for each old handle which new one takes its place, so that function tables can be
    // copied along with the pipeline.
    handles.merge(functions.inPlaceOf(before));
    return variant != nullptr;
}

template <class Variant>
void PipelineStage<Variant>::addMemory(PipelineMemory& memory) const {
    // Needs a program, so it may be called for existing stages only. Programs replaced by linking
    // are included through `earlier`.
    memory.add(*variant);
    memory.add(linked);
    memory.add(earlier);
}

// The members are defined in this source file, so each kind of program that a stage can hold has
// to be named here for other files to link.
template struct PipelineStage<VertexProgramVariant>;
template struct PipelineStage<FragmentProgramVariant>;
template struct PipelineStage<TileProgramVariant>;
template struct PipelineStage<ObjectProgramVariant>;
template struct PipelineStage<MeshProgramVariant>;

// ---- Pipelines

namespace {

RenderPipelineSettings::Tessellation tessellationOf(const TLQRenderPipelineDescriptor& descriptor,
                                                    const VertexProgramVariant& program) {
    constexpr std::uint32_t partitionCodes[] = {7, 1, 5, 3};
    const auto mode = descriptor.tessellationPartitionMode;
    // As a number this is 1 or 0, and the exclusive or below uses it to flip the lowest bit of the
    // code. Mode 2 gives 5, or 4 for a triangle; a mode beyond the table gives 0.
    const bool isTriangle = program.postTessellation.patchKind == 0;
    return {.winding = descriptor.tessellationOutputWindingOrder == 1,
            .partitionMode = std::uint32_t(mode),
            .hardwarePartitionCode =
                mode < std::size(partitionCodes) ? partitionCodes[mode] ^ isTriangle : 0,
            .factorStepFunction = std::uint32_t(descriptor.tessellationFactorStepFunction),
            .factorFormat = std::uint32_t(descriptor.tessellationFactorFormat),
            .maxFactor = std::uint32_t(descriptor.maxTessellationFactor),
            .isFactorScaleEnabled = descriptor.isTessellationFactorScaleEnabled};
}

// The fragment program was compiled with its own idea of where varyings lie. If the vertex side
// puts them elsewhere, its locations are patched into a clone, because the original table belongs
// to a program that other pipelines may share. Null means that the original table fits or that
// there are no fragments.
std::unique_ptr<const ProgramVaryingTable> moveVaryings(const RenderPipelineStages& stages) {
    if (!stages.fragment.variant) return nullptr;
    const auto& locations = stages.vertexProgram()->outputLocations;
    if (locations.empty()) return nullptr;
    auto table = stages.fragment.variant->varyingTable->clone();
    table->patch(locations);
    return table;
}

// Object and mesh programs are run as compute pipelines, made from the linked state, so linking
// must be over. Stages that are absent give null, which the thread limits below report as 0.
template <class Variant>
std::unique_ptr<const ComputePipeline> kernelOf(const PipelineStage<Variant>& stage) {
    if (!stage.variant) return nullptr;
    return std::make_unique<const ComputePipeline>(stage.variant, stage.linked);
}

SpillParamsCommon spillOf(const ProgramVariant* program) {
    return program ? program->spill() : SpillParamsCommon();
}

ColorTargets colorTargetsOf(const RenderPipeline& pipeline) {
    ColorTargets targets{};
    // Targets that stay 0 are not compared by reportTargets(). That is right here, because nothing
    // is written or the attachments are not yet tied to fixed positions.
    if (!pipeline.fragment.variant || !pipeline.isRasterizationEnabled ||
        pipeline.targets.mapping != TLQColorAttachmentMappingStateIdentity) {
        return targets;
    }
    for (std::size_t i = 0; i < targets.size(); ++i) {
        const auto& attachment = pipeline.targets.colorAttachments[i];
        const auto format = attachment.pixelFormat;
        if (format == TLQPixelFormatNone || format == TLQPixelFormatUnspecialized ||
            attachment.writeMask == TLQColorWriteMaskNone) {
            continue;
        }
        // A sample count of 0 in the description is treated as 1, so that it matches a pass with
        // one sample.
        targets[i] = colorTarget(format, std::max(pipeline.sampleCount, 1u));
    }
    return targets;
}

}  // namespace

// Tessellation and mesh limits are not set here: they depend on the compiled programs and are
// filled in by whoever builds the pipeline, before the settings are handed to it.
RenderPipelineSettings::RenderPipelineSettings(const TLQRenderPipelineSettings& descriptor)
    : maxVertexAmplificationCount(std::uint32_t(descriptor.maxVertexAmplificationCount)),
      sampleCount(std::uint32_t(descriptor.rasterSampleCount)),
      sampleMask(descriptor.sampleMask),
      sampleCoverage(descriptor.sampleCoverage),
      isRasterizationEnabled(descriptor.isRasterizationEnabled),
      supportsIndirectCommandBuffers(descriptor.supportIndirectCommandBuffers),
      visibilityGroup(descriptor.explicitVisibilityGroupID),
      targets(descriptor) {}

void RenderPipelineSettings::tessellate(const TLQRenderPipelineDescriptor& descriptor,
                                        const VertexProgramVariant& vertexProgram) {
    tessellation = tessellationOf(descriptor, vertexProgram);
}

// Both bases are complete before the first member is initialised, which is why the helpers may
// read settings and stages through `*this`. They must not read the members that are still being
// filled.
RenderPipeline::RenderPipeline(RenderPipelineStages stages, const RenderPipelineSettings& settings)
    : RenderPipelineSettings(settings),
      RenderPipelineStages(std::move(stages)),
      objectKernel(kernelOf(object)),
      meshKernel(kernelOf(mesh)),
      vertexSpill(spillOf(vertexProgram())),
      fragmentSpill(spillOf(pixelProgram())),
      colorTargets(colorTargetsOf(*this)),
      _movedVaryings(moveVaryings(*this)) {
    // Comes before the return for tile pipelines, as those occupy memory too.
    countResources();
    if (tile.variant) return;  // draws nothing
    primitives.control.set<PrimitiveControl::RasterizerDiscard>(!isRasterizationEnabled);
    if (const auto* const program = fragment.variant.get()) {
        shadeWith(*program);
    } else {
        // Without a fragment program there is no pass to take the words from, so they are made up
        // here: tag writes are disabled and the flush word stays empty.
        raster = rasterFor({RasterControl{}.set<RasterControl::TagWriteDisable>(), {}});
        qualifyDepth(3);
    }
    // The needs belong to the device and grow with each pipeline that may be drawn indirectly. The
    // flag for memory writes is only ever raised here, so one writing pipeline is enough to set
    // it.
    if (supportsIndirectCommandBuffers) {
        auto& needs = *vertexProgram()->device.indirectNeeds;
        needs.vertex.add(vertexSpill);
        needs.fragment.add(fragmentSpill);
        if (fragment.variant && fragment.variant->writesMemory) needs.pixelsWriteMemory = true;
    }
}

void RenderPipeline::shadeWith(const FragmentProgramVariant& program) {
    auto pass = program.pass;
    // The words compiled into the program are the default. If the framebuffer is already known and
    // does not wait for the pass, they are derived again from its real targets. The last argument
    // asks for more than one sample: the logarithm is 0 for one sample and 2 for four.
    if (const auto* known = framebuffer(); known && !known->isCompletedByPass()) {
        const auto& targets = known->drawBuffers;
        pass = program.passRules.derive(
            targets, known->targetsRead, known->targetsWritten,
            targets.common.get<DrawBuffersInCommon::SampleCountLog2>() != 0);
    }
    raster = rasterFor(pass);
    primitives.control.set<PrimitiveControl::PrimitiveIdentifier>(program.readsPrimitiveIdentifier);
    const auto qualifier = program.depthQualifier;
    // On devices with this option the qualifiers 1 and 2 are replaced by 0, while 0 and 3 pass
    // through unchanged.
    const bool isIgnored = (qualifier == 1 || qualifier == 2) &&
                           program.device.options.get<DeviceOptions::NoConservativeDepth>();
    qualifyDepth(isIgnored ? 0 : qualifier);
}

void RenderPipeline::qualifyDepth(std::uint64_t qualifier) {
    raster.front.set<FaceControl::DepthQualifier>(qualifier);
    raster.back.set<FaceControl::DepthQualifier>(qualifier);
}

RasterStateWords RenderPipeline::rasterFor(const FragmentPassRules::Words& pass) const {
    using C = RasterControl;
    constexpr std::uint64_t lastOrdinaryPass = 1;
    // Works on a copy and replaces just the fields that depend on the pass; the rest of `raster`
    // is kept. The result takes effect when the caller assigns it.
    auto words = raster;
    words.control.set<C::TagWriteDisable>(pass.control.get<C::TagWriteDisable>())
        .set<C::TwoPassOpaque>(pass.control.get<C::TwoPassOpaque>())
        .set<C::SampleMaskSelect>(pass.control.get<C::SampleMaskSelect>())
        .set<C::TriangleMergeDisable>(pass.control.get<C::TriangleMergeDisable>())
        .set<C::PassType>(pass.control.get<C::PassType>());
    words.flush.set<TagFlush::Data>(pass.flush.get<TagFlush::Data>());
    // Triangles of one group are flushed together, whatever they write.
    if (hasVisibilityGroup()) {
        // Has to follow the flush data of the pass, which it overrides. Pass types 0 and 1 both
        // become 0, while a type of 2 or more stays, since it asks for more than an ordinary pass.
        words.flush.set<TagFlush::Data>(visibilityGroup);
        if (words.control.get<C::PassType>() <= lastOrdinaryPass) words.control.set<C::PassType>(0);
    }
    return words;
}

const ProgramVaryingTable* RenderPipeline::varyingTable() const {
    // The patched table wins, because the fragment program's own would read varyings from the
    // wrong places. Null is returned only without a fragment program.
    if (_movedVaryings) return _movedVaryings.get();
    return fragment.variant ? fragment.variant->varyingTable.get() : nullptr;
}

void RenderPipeline::countResources() {
    eachStage([&](const char*, const auto& stage) {
        stage.addMemory(_memory);
        // A sum over the stages, so it is an upper bound: a resource used by two stages is counted
        // twice.
        mostResources += stage.variant->arguments.mostResources();
    });
    // The patched table is a clone with memory of its own, which no stage knows about, so it is
    // added separately.
    if (_movedVaryings && _movedVaryings->memory()) {
        _memory.add(*_movedVaryings->memory().resource());
    }
}

}  // namespace Zarn

// ---- What applications get

bool ZarnFenworFamilyRenderPipeline::initWithDevice(
    TLQHeld<GantrelTellanDevice> device, std::string label,
    std::unique_ptr<const Zarn::RenderPipeline> implementation, std::uint64_t resourceIndex) {
    // Stored first, because the lines below and the methods of the object read it. If this method
    // returns false, the object must be dropped.
    _impl = std::move(implementation);
    if (!_TLQRenderPipelineState::initWithDevice(std::move(device), std::move(label))) return false;
    if (!_impl->supportsIndirectCommandBuffers) return true;
    auto& owner = *static_cast<ZarnFenworFamilyDevice*>(this->device())->impl();
    // Needs the device that the base class has just taken over, and the finished implementation,
    // from which the record is written. Failing to get a record fails the pipeline, as indirect
    // draws could not refer to it.
    _indirect = Zarn::IndirectPipeline::make(owner, Zarn::indirectRecord(*_impl), resourceIndex);
    return bool(_indirect);
}

bool ZarnFenworFamilyRenderPipeline::initWithParent(
    const ZarnFenworFamilyRenderPipeline& parent,
    std::unique_ptr<const Zarn::RenderPipeline> implementation) {
    // Functions, device and label come from the parent. Reflection and reports are not carried
    // over.
    functions = parent.functions;
    return initWithDevice(parent.device(), parent.label(), std::move(implementation));
}

void ZarnFenworFamilyRenderPipeline::enumResources(
    const std::function<void(GantrelTellanResource&)>& visit) {
    _impl->enumResources(visit);
    // The record lies outside the implementation, so it has to be visited on its own.
    if (_indirect) visit(*_indirect->resource());
}

void ZarnFenworFamilyRenderPipeline::reportTargets(const Zarn::ColorTargets& pass) const {
    const auto& own = _impl->colorTargets;
    // A target holds the format times 16 plus the sample count: 1284 is format 80 with 4 samples,
    // as 1284 / 16 is 80 and 1284 % 16 is 4.
    const auto nameOf = [](std::uint16_t target) {
        return Zarn::Fenwo::TextureFormatTable::chooseTextureFormatOBJC(target / 16).name.data();
    };
    for (std::size_t i = 0; i < own.size(); ++i) {
        // A 0 on either side means that there is nothing to compare, so only two known and
        // different targets are a mismatch.
        if (own[i] == pass[i] || own[i] == 0 || pass[i] == 0) continue;
        // The exchange lets one caller through, even if several threads set the pipeline at once.
        // After that the pipeline stays silent, so a mistake repeated in each frame is told once.
        if (_hasReported.exchange(true)) return;
        return TLQReportFailure(0, "setRenderPipelineState",
                                "Colour attachment %zu is %s, sample count %d, but the pipeline "
                                "was made for %s, sample count %d",
                                i, nameOf(pass[i]), pass[i] % 16, nameOf(own[i]), own[i] % 16);
    }
}

namespace {

/// The pipeline's programs by the names that tools know them by; none for a stage that it lacks.
struct NamedProgram {
    const char* name;
    const Zarn::UserProgramVariant* variant;
};
std::array<NamedProgram, 5> programsOf(const Zarn::RenderPipeline& pipeline) {
    // The order here is the order of the fields in the label event. The pointers are borrowed and
    // valid as long as the pipeline.
    return {{{"Vertex", pipeline.vertex.variant.get()},
             {"Fragment", pipeline.fragment.variant.get()},
             {"Tile", pipeline.tile.variant.get()},
             {"Mesh", pipeline.mesh.variant.get()},
             {"Object", pipeline.object.variant.get()}}};
}

}  // namespace

void ZarnFenworFamilyRenderPipeline::emitLabel(bool isAgain) const {
    using namespace Zarn;
    constexpr std::uint64_t noProgram = 0xFFFFFFFF;
    if (label().empty() || !signpostsEnabled(SignpostCategory::ShaderTimeline)) return;
    SignpostEvent event(SignpostCategory::ShaderTimeline, "RenderPipelineLabel", isAgain ? 12 : 8);
    event.field("Label", label());
    const auto programs = programsOf(*_impl);
    // One loop for each kind of field, so the event lists all identifiers first, then all unique
    // ones, then the hashes. Absent stages are written too, with a placeholder, which keeps the
    // number of fields constant.
    for (const auto& [name, variant] : programs) {
        event.field(std::string(name) + "ID", variant ? variant->about.identifier : noProgram);
    }
    for (const auto& [name, variant] : programs) {
        event.field(std::string(name) + "UniqueID",
                    variant ? variant->about.uniqueIdentifier : noProgram);
    }
    for (const auto& [name, variant] : programs) {
        event.field(std::string(name) + "RequestHash", variant ? variant->about.requestHash : "");
    }
    event.blank().emit();
}

namespace {

std::uint64_t telemetryID(const Zarn::UserProgramVariant* variant) {
    // Cut to the lower 32 bits: 0x100000002 becomes 2. A stage without a program gives 0, and so
    // does the vertex stage when its function runs as a mesh.
    return variant ? std::uint32_t(variant->about.uniqueIdentifier) : 0;
}

}  // namespace

std::uint64_t ZarnFenworFamilyRenderPipeline::getVertexShaderTelemetryID() const {
    return telemetryID(_impl->vertex.variant.get());
}
std::uint64_t ZarnFenworFamilyRenderPipeline::getFragmentShaderTelemetryID() const {
    return telemetryID(_impl->fragment.variant.get());
}

std::uint64_t ZarnFenworFamilyRenderPipeline::maxTotalThreadsPerThreadgroup() const {
    return _impl->tile.variant ? _impl->tile.variant->maximumThreads : 0;
}

namespace {

std::uint64_t threadsOf(const std::unique_ptr<const Zarn::ComputePipeline>& kernel) {
    return kernel ? kernel->maximumThreads : 0;
}

}  // namespace

std::uint64_t ZarnFenworFamilyRenderPipeline::maxTotalThreadsPerObjectThreadgroup() const {
    return threadsOf(_impl->objectKernel);
}
std::uint64_t ZarnFenworFamilyRenderPipeline::maxTotalThreadsPerMeshThreadgroup() const {
    return threadsOf(_impl->meshKernel);
}
std::uint64_t ZarnFenworFamilyRenderPipeline::maxTotalThreadgroupsPerMeshGrid() const {
    // Valid for tessellated vertices as well, because the limits are set whenever there is a mesh
    // program.
    return _impl->mesh.variant ? _impl->meshLimits.threadgroupsOfGrid : 0;
}

std::uint64_t ZarnFenworFamilyRenderPipeline::imageblockSampleLength() const {
    const auto* program = _impl->pixelProgram();
    return program ? program->imageBlockSampleLength : 0;
}

std::uint64_t ZarnFenworFamilyRenderPipeline::imageblockMemoryLengthForDimensions(
    TLQSize dimensions) const {
    // Bytes for one imageblock: 32 by 16 pixels with 8 bytes per sample and 4 samples give 16384.
    // The depth of `dimensions` is ignored and the result is cut to 32 bits.
    return std::uint32_t(dimensions.width * dimensions.height * imageblockSampleLength() *
                         _impl->sampleCount);
}

std::uint64_t ZarnFenworFamilyRenderPipeline::uniqueIdentifier() const {
    // Without a record the address of the implementation serves instead. It is unique among living
    // pipelines, but may come back once this one is gone.
    return _indirect ? _indirect->gpuAddress() : reinterpret_cast<std::uintptr_t>(_impl.get());
}

std::uint64_t ZarnFenworFamilyRenderPipeline::allocatedSize() const {
    // Only programs that the GPU runs as stages of its own count.
    std::uint32_t bytes = 0;
    const auto add = [&](const auto& variant) {
        if (variant) bytes += variant->allocatedBytes();
    };
    add(_impl->vertex.variant);
    add(_impl->fragment.variant);
    add(_impl->tile.variant);
    if (_indirect) bytes += sizeof(Zarn::IndirectRenderPipelineRecord);
    return bytes;
}

TLQPipelineBinaries ZarnFenworFamilyRenderPipeline::pipelineBinaries() const {
    TLQPipelineBinaries binaries;
    _impl->eachStage([&](const char* name, const auto& stage) {
        stage.linked.addBinaries(*stage.variant, name, binaries);
    });
    return binaries;
}

Ref<TLQFunctionReflection> ZarnFenworFamilyRenderPipeline::functionReflectionWithFunctionDescriptor(
    TLQFunctionDescriptor* descriptor, std::uint64_t stage) const {
    // The stage must be a single one; a combination matches nothing and gives null. Unlike
    // functionsOf(), this needs no detour for vertices that run as meshes, because their reports
    // are stored as vertex reports.
    const auto* const reports = stage == TLQRenderStagesVertex     ? &vertexReports
                                : stage == TLQRenderStagesFragment ? &fragmentReports
                                : stage == TLQRenderStagesTile     ? &tileReports
                                : stage == TLQRenderStagesObject   ? &objectReports
                                : stage == TLQRenderStagesMesh     ? &meshReports
                                                                   : nullptr;
    if (!reports) return nullptr;
    return newFunctionReflectionWithFunctionDescriptor(descriptor, device(),
                                                       reports->reflectionData);
}

namespace {

Ref<platform::Data> binaryOf(const Zarn::UserProgramVariant* program) {
    return program ? program->binary() : nullptr;
}

}  // namespace

Ref<platform::Data> ZarnFenworFamilyRenderPipeline::newVertexShaderDebugInfo() const {
    return binaryOf(_impl->vertex.variant.get());
}
Ref<platform::Data> ZarnFenworFamilyRenderPipeline::newFragmentShaderDebugInfo() const {
    return binaryOf(_impl->fragment.variant.get());
}
Ref<platform::Data> ZarnFenworFamilyRenderPipeline::newTileShaderDebugInfo() const {
    return binaryOf(_impl->tile.variant.get());
}
Ref<platform::Data> ZarnFenworFamilyRenderPipeline::newObjectShaderDebugInfo() const {
    return binaryOf(_impl->object.variant.get());
}
Ref<platform::Data> ZarnFenworFamilyRenderPipeline::newMeshShaderDebugInfo() const {
    return binaryOf(_impl->mesh.variant.get());
}

// ---- Functions that are called through pointers

const Zarn::FunctionHandles* ZarnFenworFamilyRenderPipeline::functionsOf(
    std::uint64_t stage) const {
    // Applications ask for the stage that they wrote. If the vertex function runs as a mesh, its
    // handles were made in the mesh stage, so the question is redirected.
    if (stage == TLQRenderStagesVertex) {
        return _impl->runsVerticesAsMeshes ? &_impl->mesh.functions : &_impl->vertex.functions;
    }
    if (stage == TLQRenderStagesFragment) return &_impl->fragment.functions;
    if (stage == TLQRenderStagesTile) return &_impl->tile.functions;
    if (stage == TLQRenderStagesObject) return &_impl->object.functions;
    if (stage == TLQRenderStagesMesh) return &_impl->mesh.functions;
    return nullptr;
}

Ref<_TLQFunctionHandle> ZarnFenworFamilyRenderPipeline::functionHandleWithFunction(
    _TLQFunction* function, std::uint64_t stage) const {
    const auto* functions = functionsOf(stage);
    return functions ? functions->find(function) : nullptr;
}

Ref<_TLQFunctionHandle> ZarnFenworFamilyRenderPipeline::functionHandleWithName(
    const std::string& name, std::uint64_t stage) const {
    const auto* functions = functionsOf(stage);
    return functions ? functions->find(name) : nullptr;
}

Ref<GantrelTellanVisibleFunctionTable>
ZarnFenworFamilyRenderPipeline::newVisibleFunctionTableWithDescriptor(
    TLQVisibleFunctionTableDescriptor* descriptor, std::uint64_t stage) {
    if (stage == 0) return nullptr;
    return Zarn::newVisibleFunctionTable(*this, _impl->functionTables, descriptor, stage);
}

Ref<GantrelTellanIntersectionFunctionTable>
ZarnFenworFamilyRenderPipeline::newIntersectionFunctionTableWithDescriptor(
    TLQIntersectionFunctionTableDescriptor* descriptor, std::uint64_t stage) {
    // Made as a visible function table first, with the same descriptor, and then turned into an
    // intersection table. For stage 0 the first step gives null, which is passed on.
    return Zarn::newIntersectionFunctionTable(
        newVisibleFunctionTableWithDescriptor(descriptor, stage));
}
