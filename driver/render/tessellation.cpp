/*
 * Encodes draws of patches, with counts given directly or read from memory. Both kinds run through
 * beginPatches, which checks the pipeline and the factors and binds buffers and driver values,
 * then bind their parameters, and end in finishPatches. That fills in where the factors lie, sends
 * the pending state, and writes the tessellator's words only if they differ from the last in the
 * open record. The factors set by the application stay in _tessellation from draw to draw.
 */
#include "driver/render/tessellation.h"

#include <iterator>

#include "driver/common/half.h"
#include "driver/compiler/render_pipeline.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/render/render_context.h"
#include "platform/gantrel/resource.h"

namespace Zarn {
namespace {

/// Whoever has factors for each instance finds those of its own behind so many others.
std::uint32_t factorsOfInstance(const Tessellation& state, const RenderPipeline& pipeline,
                                std::uint32_t before) {
    constexpr std::uint32_t perInstance = 2, perPatchAndInstance = 3;
    constexpr std::uint32_t halfFactors[] = {8, 12};  // bytes, of triangles and of quadrangles
    const auto& program = pipeline.vertex.variant->postTessellation;
    const auto step = std::uint32_t(program.factorStep);
    // The value so far is handed back, so that beginPatches sees no change and sends nothing.
    if (step > perPatchAndInstance) return before;
    const auto kind = std::size_t(program.patchKind);
    // Without a step for each instance, or with an unknown kind of patch, all instances start at
    // the same factors.
    if (step < perInstance || kind >= std::size(halfFactors)) return 0;
    // The stride in bytes becomes a count of patches. A stride of 800 for triangles gives 800 / 8
    // = 100 with half factors and 800 / 16 = 50 with whole ones, which take twice the space.
    return state.instanceStride / (halfFactors[kind] << (pipeline.tessellation.factorFormat != 0));
}

TessellatorUpdate updateFor(const Tessellation& state, const RenderPipeline& pipeline) {
    using Word = TessellatorState;
    constexpr std::uint32_t fractionalOdd = 2;
    const auto& settings = pipeline.tessellation;
    const auto& program = pipeline.vertex.variant->postTessellation;
    // The largest factor is stored less one, and one less again for fractional odd partitioning:
    // 64 becomes 63, or 62. A scale that is not enabled counts as 1, whatever the application has
    // set.
    return {.state = Word{}
                         .set<Word::Flag16>(program.flag)
                         .set<Word::FactorStep>(settings.factorStepFunction)
                         .set<Word::WholeFactors>(settings.factorFormat)
                         .set<Word::Quadrangles>(program.patchKind)
                         .set<Word::LargestFactor>(settings.maxFactor - 1 -
                                                   (settings.partitionMode == fractionalOdd))
                         .set<Word::CounterClockwise>(settings.winding)
                         .set<Word::Partition>(settings.partitionMode),
            .scale = halfBits(settings.isFactorScaleEnabled ? state.factorScale : 1)};
}

}  // namespace

void Draws::setTessellationFactors(const BufferPlace& factors, std::uint32_t instanceStride) {
    // Both must be the same. The stride alone also changes the draw's words and the count from
    // factorsOfInstance, which the next draw works out since it depends on the pipeline too.
    if (factors == _tessellation.factors && instanceStride == _tessellation.instanceStride) return;
    _tessellation.factors = factors;
    _tessellation.instanceStride = instanceStride;
    _common.keep(factors.buffer);
    _pass.vertex.setBuffer(RenderSlot::tessellationFactors, factors.buffer, factors.offset);
}

// False means that nothing may be drawn, and the callers then return before they write a draw.
// Failures found here are reported to the owner of the command buffer.
bool Draws::beginPatches(const Patches& patches) {
    if (!begin(TLQPrimitiveTypeTriangle)) return false;
    const auto& pipeline = *_state.pipeline();
    if (pipeline.vertex.variant->postTessellation.mode == 0) {
        _common.commandBuffer.owner->fail("drawPatches", "The pipeline draws no patches");
        return false;
    }
    // This also catches an offset that leaves no bytes of the buffer.
    if (MemoryToEnd(_tessellation.factors).bytes == 0) {
        _common.commandBuffer.owner->fail("drawPatches", "There are no tessellation factors");
        return false;
    }
    _common.device.runtimeDevice.telemetry().use(TelemetryFeature::Tessellation);
    useResource(_tessellation.factors.buffer, vertexStage.readUsage, _pass.open.lastFactors);

    const auto bind = [&](std::uint32_t slot, const BufferPlace& place) {
        _common.keep(place.buffer);
        _pass.vertex.setBuffer(slot, place.buffer, place.offset);
    };
    bind(RenderSlot::controlPointIndices, patches.controlPointIndices);
    // Programs read there in any case.
    const BufferPlace anything{_tessellation.factors.buffer, 0};
    // Without indices the factors' buffer fills the slot, and hasPatchIndices below is 0 to tell
    // the program so.
    bind(RenderSlot::patchIndices, patches.indices.buffer ? patches.indices : anything);

    // A group is marked as changed only if one of its values really is, which saves sending it
    // again with each draw.
    const auto tell = [&](std::uint32_t& value, std::uint32_t now, std::uint32_t group) {
        if (value != now) _pass.vertex.changes.flags.add(group);
        value = now;
    };
    auto& values = _pass.vertex.driver;
    tell(values.fixedFunction[values.hasPatchIndices], patches.indices.buffer != nullptr,
         VertexValue::patches);
    tell(values.fixedFunction[values.controlPoints], patches.controlPoints, VertexValue::patches);
    // The old value goes in as well, for the steps that leave it alone.
    tell(values.instanceFactors, factorsOfInstance(_tessellation, pipeline, values.instanceFactors),
         VertexValue::instanceFactors);
    return true;
}

template <class Draw>
void Draws::finishPatches(Draw draw) {
    // These fields are common to both kinds of draw, so the callers leave them empty.
    const MemoryToEnd factors(_tessellation.factors);
    draw.word.template set<AddressHighBits>(factors.address);
    draw.addressLow = std::uint32_t(factors.address);
    draw.stride.template set<FactorStride::Bytes>(_tessellation.instanceStride);
    draw.lastWord = factors.lastWord();

    sendState();
    const auto* const program = _state.pipeline()->vertex.variant.get();
    auto& record = _pass.open;
    const auto update = updateFor(_tessellation, *_state.pipeline());
    // The program is compared too: another variant gets the words again even if they are equal.
    // They must stand in the stream before the draw that uses them.
    if (program != record.patchProgram || update != record.tessellator) {
        _common.buffers.writeStream(poolRenderStream, update);
        record.patchProgram = program;
        record.tessellator = update;
    }
    _common.buffers.writeStream(poolRenderStream, draw);
    count();
}

void Draws::drawPatches(const Patches& patches, std::uint32_t firstPatch, std::uint32_t patchCount,
                        std::uint32_t instanceCount, std::uint32_t baseInstance) {
    if (!beginPatches(patches)) return;
    // Patches have no first vertex, so that parameter is 0.
    bindParameters(0, baseInstance);
    finishPatches(PatchDraw{.word = {},
                            .patchCount = patchCount,
                            .instanceCount = instanceCount,
                            .firstPatch = firstPatch,
                            .baseInstance = baseInstance,
                            .stride = {}});
}

void Draws::drawPatches(const Patches& patches, const DrawInMemory& numbers) {
    if (!beginPatches(patches)) return;
    useNumbers(numbers);
    bindParameters(numbers, false);
    // The address is split into its high bits and a low word rounded down to four bytes: a low
    // word of 0x1006 becomes 0x1004.
    finishPatches(
        PatchDrawFromMemory{.numbersHigh = AddressHigh{}.set<AddressHighBits>(numbers.address),
                            .numbersLow = std::uint32_t(numbers.address) / 4 * 4});
}

}  // namespace Zarn
