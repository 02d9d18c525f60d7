/*
 * Fills the loader's public members one after another, each from a program that is compiled here
 * and handed to the matching make function. Driver programs are made from the compiler's reply,
 * while three others become pipelines with nothing but a vertex stage. The spill of
 * drawPreparation is added to the device's shared indirect needs, so that pipeline has to exist
 * first. The fragment library is put together from instruction words without the compiler, and
 * only in two of its numbering modes.
 */
#include "driver/programs/device_usc_state_loader.h"

#include <vector>

#include "driver/compiler/compile_program.h"
#include "driver/compiler/driver_pipelines.h"
#include "driver/device/device.h"
#include "driver/hardware/fragment_sync_words.h"
#include "driver/submission/indirect_needs.h"

namespace Zarn {
namespace {

/// Four rows of functions, each with all numbers.
Ref<platform::Data> fragmentSyncCode() {
    using O = FragmentSync;
    // Rows differ by operation and mode only, and the last two are equal. With N as the highest
    // number, function n of row r starts behind r * (N + 1) + n others of the same size, so
    // reordering the rows moves every entry.
    constexpr O rows[] = {O{}.set<O::Operation>(O::enter).set<O::Mode>(3),
                          O{}.set<O::Operation>(O::enter), O{}.set<O::Operation>(O::leave),
                          O{}.set<O::Operation>(O::leave)};
    std::vector<std::uint8_t> code;
    const auto add = [&](auto word) {
        const auto* const bytes = reinterpret_cast<const std::uint8_t*>(&word);
        // Takes the size from the word itself, since instructions and the closing zero go through
        // the same lambda.
        code.insert(code.end(), bytes, bytes + sizeof word);
    };
    for (auto function : rows) {
        // The limit is itself a valid number, hence <=.
        for (std::uint64_t number = 0; number <= O::Number::limit; ++number) {
            add(function.set<O::Number>(number));
            add(functionReturn);
        }
    }
    // One more return and a zero word end the code; they belong to no row.
    add(functionReturn);
    add(std::uint32_t(0));
    return platform::Data::copy(code.data(), code.size());
}

}  // namespace

void DeviceUSCStateLoader::setup() {
    using Token = _CorvicStreamToken;
    const auto vertexProgram = [&](Token token, const DriverVertexProgramVariant::Kind& kind) {
        return compileOrEnd(*_device.compiler, ProgramKey(token),
                            [&](const auto& reply, const auto&) {
                                return DriverVertexProgramVariant::make(_device, reply, kind);
                            });
    };
    passthroughVertex =
        vertexProgram(Token::passthroughVertex, DriverVertexProgramVariant::passthrough);
    dummyFeedbackFragment =
        compileOrEnd(*_device.compiler, ProgramKey(Token::dummyFeedbackFragment),
                     [&](const auto& reply, const auto&) {
                         return DummyFeedbackFragmentProgramVariant::make(_device, reply);
                     });
    clearVisibilityVertex =
        vertexProgram(Token::clearVisibilityVertex, DriverVertexProgramVariant::clearVisibility);
    _device.driverPipelines->threadgroupRequests();

    const auto vertexPipeline = [&](Token token) {
        // The pipeline shares ownership of the variant, so nothing else has to keep it.
        std::shared_ptr<const VertexProgramVariant> vertices =
            compileOrEnd(*_device.compiler, ProgramKey(token), [&](const auto&, const auto& image) {
                return VertexProgramVariant::make(_device, image, {});
            });
        RenderPipelineSettings settings;
        // No fragment stage is given below, so the work of these pipelines ends with their
        // vertices.
        settings.isRasterizationEnabled = false;
        return std::make_unique<const RenderPipeline>(
            RenderPipelineStages{.vertex = {std::move(vertices)}}, settings);
    };
    rateMapPatch = vertexPipeline(Token::rateMapPatchVertex);
    drawPreparation = vertexPipeline(Token::renderPatch);
    rangeReader = vertexPipeline(Token::renderRange);
    // It runs in passes that count with everything that commands may start.
    _device.indirectNeeds->vertex.add(drawPreparation->vertexSpill);

    constexpr std::uint32_t translator = 2, overlapTranslator = 7;
    const auto mode = _device.compilerOverrides.primitiveNumbering;
    // In other modes fragmentSync stays null.
    if (mode == translator || mode == overlapTranslator) {
        constexpr std::uint32_t programIdentifier = 0x0BADF00D;
        // Only what allocateCodeHeap returns is stored, not the library it is called on.
        fragmentSync = DynamicLibrary::makeOfCode(_device, fragmentSyncCode(),
                                                  "driver-fragment-sync", programIdentifier)
                           ->allocateCodeHeap();
    }
}

}  // namespace Zarn
