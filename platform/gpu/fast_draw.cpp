#include "platform/gpu/fast_draw.h"

#include "driver/hardware/fast_render_words.h"
#include "driver/hardware/primitive_state_words.h"
#include "driver/hardware/token_words.h"
#include "platform/gpu/format.h"
#include "platform/gpu/read.h"

namespace platform::gpu {

using namespace Zarn;

std::optional<ProgramStart> readFastDraw(RecordCheck& check, const ZarnFastRenderCommandRec& body) {
    using Control = PrimitiveBlockControl;
    const auto* const stream =
        check.memory(body.controlStream, sizeof(FastRenderStream), "a fast-render stream");
    if (!stream) return std::nullopt;
    const auto primitives = read<FastRenderStream>(stream).primitives;
    const auto control = Control::fromRaw(primitives.get<FastRenderPrimitives::Control>());
    const auto front = sizeof(PrimitiveBlockStart) + 4 * control.get<Control::OptionalWords>() +
                       primitiveBlockEndBytes + primitiveCornerBytes(rectangleTriangles.size() / 3);
    const auto address = primitives.get<FastRenderPrimitives::Address>();
    const auto* const block = check.memory(address, front + sizeof(Rectangle), "a primitive block");
    if (!block) return std::nullopt;

    const auto corners = read<Rectangle>(block + front);
    const auto &first = corners.front(), &last = corners.back();
    const auto left = RectangleCorner::pixel(first.x), top = RectangleCorner::pixel(first.y);
    const auto right = RectangleCorner::pixel(last.x), bottom = RectangleCorner::pixel(last.y);
    const auto& [tilesLeft, tilesTop] = body.origin;
    const auto& tiles = body.geometry;
    if (left != tilesLeft || top != tilesTop || right != tilesLeft + tiles.width ||
        bottom != tilesTop + tiles.height) {
        check.fault(address, formatted("a rectangle from %u %u to %u %u in tiles of %u x %u at "
                                       "%u %u",
                                       left, top, right, bottom, tiles.width, tiles.height,
                                       tilesLeft, tilesTop));
        return std::nullopt;
    }
    const auto start = read<PrimitiveBlockStart>(block);
    return ProgramStart{
        FragmentStageProgram::fromRaw(start.program).get<FragmentStageProgram::Address>(),
        FragmentStageNeeds::fromRaw(start.programNeeds).get<FragmentStageNeeds::SamplerCode>()};
}

}  // namespace platform::gpu
