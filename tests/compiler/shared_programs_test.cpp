/// Pipelines share what was compiled of their functions if it fits them. Here each random pipeline
/// is made twice: of functions that all pipelines share, and of functions that nobody else has.
#include <map>
#include <random>

#include "driver/compiler/compute_pipeline.h"
#include "driver/compiler/render_pipeline.h"
#include "tests/compiler/pipeline_test.h"

namespace {

using platform::CompileRequest;

/// Most pipelines are as usual in most things, so that many are alike.
class Choices {
public:
    // The standard fixes the sequence of `minstd_rand`, so a seed gives the same draws on every
    // platform. Two pipelines made from one seed are therefore asked for alike.
    explicit Choices(std::uint32_t seed) : _random(seed) {}
    // Gives 0 unless the first draw is a multiple of 6, and only then takes a second draw below
    // `end`, which must not be 0. For `below(3)`, a draw of 13 gives 0, while 12 and then 7 give 7
    // % 3 = 1. So 0 should stand for the usual case wherever this is called.
    std::uint64_t below(std::uint64_t end) { return _random() % 6 ? 0 : _random() % end; }
    // True about once in twelve: one time in six there is a second draw, and half of those are
    // odd.
    bool flag() { return below(2); }

private:
    std::minstd_rand _random;
};

void choose(Choices& choices, TLQPipelineSettings& settings) {
    // The first flag decides whether the key is there at all, the second its value, so absent,
    // false and true all occur.
    if (choices.flag()) settings.gpuCompilerSPIOptions["enable-bounds-checking"] = choices.flag();
    for (const char* name :
         {"disableTextureRWBoundsCheck", "zarn_disable_licm", "zarn_enable_stack_shadow"}) {
        if (choices.flag()) settings.driverCompilerOptions[name] = true;
    }
    if (choices.flag()) settings.driverCompilerOptions["maxNumRegisters"] = 64u;
}

void choose(Choices& choices, TLQPipelineStage& stage) {
    if (choices.flag()) stage.buffers[choices.below(3)].mutability = TLQMutabilityImmutable;
    stage.supportAddingBinaryFunctions = choices.flag();
}

void choose(Choices& choices, TLQRenderPipelineColorAttachments& attachments) {
    constexpr std::uint64_t formats[] = {rgba8, rgba16Float, TLQPixelFormatUnspecialized};
    for (auto* attachment : {&attachments[0], &attachments[1]}) {
        // The bound must stay the length of `formats`; index 0, the usual outcome, is `rgba8`.
        attachment->pixelFormat = formats[choices.below(3)];
        attachment->writeMask = TLQColorWriteMaskAll - choices.below(4);
        attachment->blendingState = choices.below(3);
        attachment->sourceRGBBlendFactor = choices.below(5);
        attachment->alphaBlendOperation = choices.below(5);
    }
}

void choose(Choices& choices, TLQRenderPipelineSettings& settings) {
    using S = TLQRenderPipelineSettings;
    // Without the cast this overload would be the best match for its own argument and call itself
    // without end.
    choose(choices, static_cast<TLQPipelineSettings&>(settings));
    for (auto* stage : {&settings.fragment, &settings.object, &settings.mesh}) {
        choose(choices, *stage);
    }
    choose(choices, settings.colorAttachments);
    for (const auto flag :
         {&S::sampleCoverageInvert, &S::openGLModeEnabled, &S::isRasterizationEnabled,
          &S::isLogicOperationEnabled, &S::isAlphaTestEnabled, &S::isPointSmoothEnabled,
          &S::needsCustomBorderColorSamplers, &S::supportIndirectCommandBuffers}) {
        // Assigned either way, so whatever the descriptor began with is lost and each of these is
        // false in about eleven pipelines of twelve.
        settings.*flag = choices.flag();
    }
    for (const auto value : {&S::logicOperation, &S::alphaTestFunction, &S::alphaToCoverageState,
                             &S::alphaToOneState, &S::textureWriteRoundingMode}) {
        settings.*value = choices.below(2);
    }
    settings.rasterSampleCount = choices.flag() ? 4 : 1;
    settings.maxVertexAmplificationCount = 1 + choices.below(2);
    settings.colorAttachmentMappingState = choices.below(3);
    settings.maxTotalThreadsPerMeshThreadgroup = 64 * choices.below(3);
}

class SharedPrograms : public PipelineTest {
protected:
    // Each call describes a library anew, under the same function names, so that results from two
    // libraries can be compared by name.
    Ref<TLQLibrary> newLibrary() const {
        return TLQLibrary::describe(
            device, {{.name = "sum"},
                     {.name = "place", .type = TLQFunctionTypeVertex},
                     {.name = "shade", .type = TLQFunctionTypeFragment, .writesColor = true},
                     {.name = "cull", .type = TLQFunctionTypeObject},
                     {.name = "grow", .type = TLQFunctionTypeMesh}});
    }

    /// Makes a pipeline, and tells by function what its programs were compiled for.
    std::map<std::string, std::string> make(const TLQLibrary& library, std::uint32_t seed) {
        Choices choices(seed);
        std::uint64_t options = 0;
        for (const int bit : {18, 19, 21, 24, 30, 31}) options |= choices.below(2) << bit;
        // Must come before the pipeline is made: what is left in `_asked` afterwards then belongs
        // to this call alone.
        _asked.clear();
        std::map<std::string, std::string> programs;
        // If the compiler was asked for this function during this call, that question is noted for
        // the program. If not, the program was reused, and the question noted when it was compiled
        // still stands. A program wrongly reused thus shows the question of an earlier pipeline,
        // which differs from that of a fresh compile.
        const auto tell = [&](const Zarn::UserProgramVariant& program) {
            auto& question = _questions[&program];
            const auto asked = _asked.find(program.about.name);
            if (asked != _asked.end()) question = asked->second;
            programs[program.about.name] =
                question + (program.runsFromIndirectCommandBuffers ? "indirect" : "direct");
        };
        // The remainder picks the kind: 0 compute, 1 tile, 2 mesh, 3 vertex and fragment.
        const auto pipeline = newPipeline(library, seed % 4, choices, options);
        EXPECT_TRUE(pipeline) << failure();
        _pipelines.push_back(pipeline);
        if (const auto compute = platform::cast<ZarnFenworFamilyComputePipeline>(pipeline)) {
            tell(*compute->impl().variant);
        } else if (const auto render = platform::cast<ZarnFenworFamilyRenderPipeline>(pipeline)) {
            render->impl().eachStage([&](const char*, const auto& stage) { tell(*stage.variant); });
        }
        return programs;
    }

private:
    Ref<platform::Object> newPipeline(const TLQLibrary& library, unsigned kind, Choices& choices,
                                      std::uint64_t options) {
        const auto named = [&](const char* name) { return library.newFunctionWithName(name); };
        if (kind == 0) {
            const auto compute = platform::make<TLQComputePipelineDescriptor>();
            // The descriptor is both settings and stage, so the casts say which overload is meant.
            choose(choices, static_cast<TLQPipelineSettings&>(*compute));
            choose(choices, static_cast<TLQPipelineStage&>(*compute));
            compute->computeFunction = named("sum");
            compute->maxTotalThreadsPerThreadgroup = 64 * choices.below(3);
            compute->supportIndirectCommandBuffers = choices.flag();
            compute->threadGroupSizeIsMultipleOfThreadExecutionWidth = choices.flag();
            return device->newComputePipelineStateWithDescriptor(compute.get(), options, nullptr,
                                                                 &error);
        }
        if (kind == 1) {
            const auto tile = platform::make<TLQTileRenderPipelineDescriptor>();
            choose(choices, static_cast<TLQPipelineSettings&>(*tile));
            choose(choices, static_cast<TLQPipelineStage&>(*tile));
            choose(choices, tile->colorAttachments);
            tile->tileFunction = named("sum");
            tile->sampleCount = choices.flag() ? 4 : 1;
            tile->maxTotalThreadsPerThreadgroup = 64 * choices.below(3);
            return device->newRenderPipelineStateWithTileDescriptor(tile.get(), options, nullptr,
                                                                    &error);
        }
        if (kind == 2) {
            const auto mesh = platform::make<TLQMeshRenderPipelineDescriptor>();
            choose(choices, *mesh);
            mesh->meshFunction = named("grow");
            mesh->fragmentFunction = named("shade");
            if (choices.flag()) mesh->objectFunction = named("cull");
            return device->newRenderPipelineStateWithMeshDescriptor(mesh.get(), options, nullptr,
                                                                    &error);
        }
        const auto render = platform::make<TLQRenderPipelineDescriptor>();
        choose(choices, static_cast<TLQRenderPipelineSettings&>(*render));
        choose(choices, render->vertex);
        render->vertexFunction = named("place");
        // Negated, so that the fragment function is usually there and missing about once in
        // twelve, unlike the object function above.
        if (!choices.flag()) render->fragmentFunction = named("shade");
        render->inputPrimitiveTopology = choices.below(3);
        render->clipDistanceEnableMask = std::uint32_t(choices.below(4));
        return device->newRenderPipelineStateWithDescriptor(render.get(), options, nullptr, &error);
    }

    std::map<std::string, std::string> _asked;  ///< of the compiler, by function
    // Only listens: it returns no reply on any path. It writes to `_asked`, which is declared
    // before it and so outlives it.
    const platform::CompilerHook _hook{[this](const CompileRequest& compile) -> Reply {
        const auto* const request = compile.request;
        if (!request) return std::nullopt;
        const auto key = std::as_bytes(compile.words);
        auto& question = _asked[compile.name];
        // Copied by length, as the words may hold zero bytes. If a function is compiled twice in
        // one call, the last question counts.
        question.assign(reinterpret_cast<const char*>(key.data()), key.size());
        // Tells apart compiles whose words agree but whose options do not.
        question += std::to_string(platform::valueHash(request->gpuCompilerSPIOptions));
        return std::nullopt;
    }};
    // Kept from call to call, unlike `_asked`, since a shared program may be compiled for one seed
    // and met again many seeds later.
    std::map<const Zarn::UserProgramVariant*, std::string> _questions;
    std::vector<Ref<platform::Object>> _pipelines;  ///< so that no two programs have one address
};

TEST_F(SharedPrograms, AreThoseThatEachPipelineNeeds) {
    const auto shared = newLibrary();
    // Gives 500 pipelines of each kind. What can be reused depends on the seeds before, so a seed
    // that fails here may pass when run alone.
    for (std::uint32_t seed = 1; seed <= 2000; ++seed) {
        const auto programs = make(*shared, seed);
        EXPECT_EQ(programs, make(*newLibrary(), seed)) << seed;
        // Also stops if `make` could not make a pipeline, so that the first bad seed is the one
        // reported.
        if (HasFailure()) break;
    }
}

}  // namespace
