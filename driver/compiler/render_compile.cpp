/*
 * Compiles the functions of a render pipeline one after another, each step started by the callback
 * of the one before. Fragments come before the geometry that feeds them, because the keys of
 * vertex and mesh programs depend on what the fragment variant reads. An analysis may run first to
 * tell the fragment compiler what the geometry puts out. Variants gather in the members of this
 * object, which the callbacks keep alive. Success and failure both end in `_done`.
 */
#include "driver/compiler/render_compile.h"

#include <atomic>

#include "driver/compiler/driver_pipelines.h"
#include "driver/compiler/framebuffer_compiler_config.h"
#include "driver/compiler/specializable_state.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"

namespace Zarn {
namespace {

// ---- What the environment changes

/// The requests that an override is for, by their number.
struct RequestWindow {
    // A bound that the environment does not set keeps its default, so without either the window
    // takes in the requests from 0 on.
    RequestWindow(const char* minimum, const char* maximum) {
        std::uint64_t value;
        if (findEnvVarNum(minimum, value)) first = value;
        if (findEnvVarNum(maximum, value)) end = value;
    }
    std::uint32_t limit(std::uint32_t setting, std::uint64_t request) const {
        // The end is exclusive: with 2 and 5 the setting holds for requests 2, 3 and 4. Outside
        // the window the answer is 0, as if there were no override.
        return request >= first && request < end ? setting : 0;
    }
    std::uint64_t first = 0, end = ~0ull;
};

UserProgramKeyFactory::FragmentOverrides nextOverrides(const Device::CompilerOverrides& device) {
    // The environment is read once, at the first call, and later changes to it have no effect.
    static const RequestWindow stateless("CORVIC_MIN_STATELESS_PSO_OVERRIDE",
                                         "CORVIC_MAX_STATELESS_PSO_OVERRIDE");
    static const RequestWindow lateBound("CORVIC_MIN_LBRT_OVERRIDE", "CORVIC_MAX_LBRT_OVERRIDE");
    static const RequestWindow strategy("CORVIC_MIN_PRID_STRATEGY_OVERRIDE",
                                        "CORVIC_MAX_PRID_STRATEGY_OVERRIDE");
    static std::atomic<std::uint64_t> requests{0};
    // One count for all devices and threads. Each call uses up a number, so a second call for the
    // same compile would shift the windows for those that follow.
    const auto request = requests++;
    return {stateless.limit(device.statelessPipelines, request),
            lateBound.limit(device.lateBoundTargets, request),
            strategy.limit(device.primitiveNumbering, request)};
}

// ---- What the functions tell each other's compilers

StageVaryings varyingsOf(const VertexProgramVaryings& varyings) {
    return {varyings.first, varyings.second};
}
StageVaryings varyingsOf(const std::shared_ptr<const FragmentProgramVariant>& variant) {
    // A pipeline without a fragment function asks for nothing.
    if (!variant) return {};
    return {variant->varyings.first, variant->varyings.second, variant->varyings.flag};
}
bool wantsPrimitiveIdentifier(const std::shared_ptr<const FragmentProgramVariant>& variant) {
    return variant && variant->readsPrimitiveIdentifier;
}

/// Makes a variant, and counts what is special about it.
template <class Variant, class Request>
auto builderOf(ZarnFenworFamilyDevice& device, Request request) {
    // The request moves into the closure, since the image may arrive after the caller has
    // returned. The device is only referenced and must outlive the compile.
    return [&device, request = std::move(request)](const Ref<platform::Data>& image) {
        auto variant = Variant::make(*device.impl(), image, request);
        if (variant && variant->reflection.telemetry) {
            device.telemetry().use(TelemetryFeature::SimdgroupMatrix);
        }
        return variant;
    };
}

}  // namespace

RenderCompile::RenderCompile(RenderRequest asked, Done done)
    : request(std::move(asked)),
      _done(std::move(done)),
      _device(*request.pipeline.device->impl()),
      _keys(_device, request.pipeline.options) {}

// Without a fragment function there is nobody to tell about varyings, so geometry is compiled at
// once. Meshes are analysed before any fragment function, vertices only if the device option says
// so. Otherwise the fragments are compiled with empty varyings.
void RenderCompile::start() {
    if (!request.fragment.function) return compileGeometry();
    if (request.mesh.function) return analyseMeshes();
    if (_device.options.get<DeviceOptions::FlatVaryingAnalysis>()) return analyseVertices();
    compileFragments({});
}

void RenderCompile::fail(std::uint64_t status, const std::string& message) {
    _done(*this, compileError(status, message));
}

template <class Compile>
void RenderCompile::run(Compile& compile,
                        std::function<void(const typename Compile::Outcome&)> next) {
    compile.createProgramVariant(
        [self = shared_from_this(), next = std::move(next)](const auto& outcome) {
            // `next` sees successful outcomes only, so the steps below do not check for errors.
            outcome ? next(outcome) : self->fail(outcome.status, outcome.message);
        });
}

template <class FunctionProgram>
StageRequest RenderCompile::stageRequest(const StageOfRequest<FunctionProgram>& stage,
                                         const TLQPipelineStage& linked, bool isAnalysis) const {
    // `_archiverId` is read at this moment: a stage gets the identifier that the compile before it
    // has left there, which is one reason why the stages run in turn.
    return {.pipeline = request.pipeline,
            .function = stage.function,
            .program = stage.program,
            .descriptor = request.descriptor,
            .settings = request.settings,
            .linked = linked,
            .descriptorData = stage.descriptorData,
            .archiverId = _archiverId,
            .isAnalysis = isAnalysis};
}

// ---- Fragments

void RenderCompile::compileFragments(StageVaryings geometryVaryings) {
    const auto& settings = request.settings;
    // Taken once for each fragment compile, since it counts the request.
    const auto overrides = nextOverrides(_device.compilerOverrides);
    const auto targets = FramebufferCompilerConfig::initialize(
        SpecializableRenderPipelineState(settings), overrides.statelessPipeline,
        overrides.lateBoundTargets);
    const auto drawBuffers = targets.buildDrawBufferState().state;
    auto key = _keys.CreateFragmentProgramKey(settings, drawBuffers, keyStage(request.fragment),
                                              std::move(geometryVaryings), overrides);
    auto stage = stageRequest(request.fragment, settings.fragment);
    stage.needsOlderInterfaces = settings.openGLModeEnabled;
    FragmentProgramVariant::Request variant{.program = programRequest(request.fragment, settings),
                                            .drawBuffers = drawBuffers,
                                            .leavesBlendingOpen = key.leavesBlendingOpen()};
    fragment.compile = std::make_shared<FragmentCompile>(
        std::move(stage), request.fragment.program->fragment, std::move(key),
        [&device = _device, variant = std::move(variant)](const auto& image) {
            return FragmentProgramVariant::make(device, image, variant);
        });
    run(*fragment.compile, [self = shared_from_this()](const auto& outcome) {
        // Stored before the geometry is started, which reads the varyings and the primitive
        // identifier from it.
        self->fragment.variant = outcome.variant;
        self->_archiverId = outcome.archiverId;
        self->compileGeometry();
    });
}

void RenderCompile::compileGeometry() {
    request.mesh.function ? compileMeshes() : compileVertices();
}

// ---- Vertices

std::shared_ptr<VertexCompile> RenderCompile::newVertexCompile(VertexProgramKey key,
                                                               bool isAnalysis) const {
    const auto& descriptor = *request.vertexSettings;
    auto stage = stageRequest(request.vertex, descriptor.vertex, isAnalysis);
    // A real compile can also yield a mesh variant of the vertex function. An analysis wants
    // nothing but the varyings, so it gets no such builder.
    if (!isAnalysis) {
        stage.emulate =
            builderOf<MeshProgramVariant>(*request.pipeline.device, meshRequest(request.vertex));
    }
    VertexProgramVariant::Request variant{
        .program = programRequest(request.vertex, descriptor),
        .passesPrimitiveIdentifier = wantsPrimitiveIdentifier(fragment.variant)};
    return std::make_shared<VertexCompile>(
        std::move(stage), request.vertex.program->vertex, std::move(key),
        [&device = _device, variant = std::move(variant)](const auto& image) {
            return VertexProgramVariant::make(device, image, variant);
        });
}

/// Learns what the vertex function puts out, for the compiler of the fragment function.
void RenderCompile::analyseVertices() {
    run(*newVertexCompile(_keys.CreateVertexAnalysisKey(*request.vertexSettings), true),
        [self = shared_from_this()](const auto& outcome) {
            // Only the varyings go on. The variant of the analysis is not stored, and
            // `compileVertices` makes the one that runs.
            self->compileFragments(varyingsOf(outcome.variant->varyings));
        });
}

void RenderCompile::compileVertices() {
    auto key = _keys.CreateVertexProgramKey(*request.vertexSettings, keyStage(request.vertex),
                                            varyingsOf(fragment.variant),
                                            wantsPrimitiveIdentifier(fragment.variant));
    vertex.compile = newVertexCompile(std::move(key), false);
    run(*vertex.compile, [self = shared_from_this()](const auto& outcome) {
        self->vertex.variant = outcome.variant;
        self->mesh.variant = outcome.emulation;
        // Without a vertex variant the function came out as a mesh variant, which still needs
        // something to start it.
        outcome.variant ? self->_done(*self, nullptr) : self->tessellate();
    });
}

/// A vertex function that runs as a mesh function gets its patches from the driver.
void RenderCompile::tessellate() {
    constexpr std::int32_t quadrangles = 1;
    const auto& patches = mesh.variant->vertex->postTessellation;
    // Kind 1 asks for the object program for quadrangles, any other kind for the one that is not.
    const auto outcome =
        _device.driverPipelines->tessellationObject(patches.patchKind == quadrangles);
    if (!outcome) return fail(outcome.status, outcome.message);
    // The driver's program takes the place of an object function of the application.
    object.variant = outcome.variant;
    _done(*this, nullptr);
}

// ---- Meshes and what starts them

template <class FunctionProgram>
MeshProgramVariant::Request RenderCompile::meshRequest(
    const StageOfRequest<FunctionProgram>& stage) const {
    return {.program = programRequest(stage, request.settings),
            .passesPrimitiveIdentifier = wantsPrimitiveIdentifier(fragment.variant)};
}

void RenderCompile::analyseMeshes() {
    const auto analysis = std::make_shared<MeshAnalysis>(
        stageRequest(request.mesh, request.settings.mesh, true), request.mesh.program->analysis,
        _keys.CreateMeshAnalysisKey(request.settings, request.payloadBytes, keyStage(request.mesh)),
        [](const auto& image) {
            CorvicDeserializedReply reply;
            // A reply that cannot be read gives no varyings instead of half-filled ones.
            return reply.deserialize(image->span()) ? std::make_unique<VertexProgramVaryings>(reply)
                                                    : nullptr;
        });
    run(*analysis, [self = shared_from_this()](const auto& outcome) {
        self->compileFragments(varyingsOf(*outcome.variant));
    });
}

void RenderCompile::compileMeshes() {
    const auto& settings = request.settings;
    mesh.compile = std::make_shared<MeshCompile>(
        stageRequest(request.mesh, settings.mesh), request.mesh.program->mesh,
        _keys.CreateMeshProgramKey(settings, request.payloadBytes, keyStage(request.mesh),
                                   varyingsOf(fragment.variant),
                                   wantsPrimitiveIdentifier(fragment.variant)),
        builderOf<MeshProgramVariant>(*request.pipeline.device, meshRequest(request.mesh)));
    run(*mesh.compile, [self = shared_from_this()](const auto& outcome) {
        self->mesh.variant = outcome.variant;
        // Replaces the identifier from the fragments, so that the object function gets this one.
        self->_archiverId = outcome.archiverId;
        // An object function is optional: without one the pipeline is complete here.
        self->request.object.function ? self->compileObjects() : self->_done(*self, nullptr);
    });
}

// Comes after the meshes because the key takes two flags from the mesh variant, which must exist
// by now.
void RenderCompile::compileObjects() {
    const auto& settings = request.settings;
    object.compile = std::make_shared<ObjectCompile>(
        stageRequest(request.object, settings.object), request.object.program->object,
        _keys.CreateObjectProgramKey(settings, request.payloadBytes, keyStage(request.object),
                                     mesh.variant->firstObjectFlag, mesh.variant->secondObjectFlag),
        builderOf<ObjectProgramVariant>(*request.pipeline.device,
                                        programRequest(request.object, settings)));
    run(*object.compile, [self = shared_from_this()](const auto& outcome) {
        self->object.variant = outcome.variant;
        self->_done(*self, nullptr);
    });
}

}  // namespace Zarn
