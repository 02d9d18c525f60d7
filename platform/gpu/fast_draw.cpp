/*
 * Finds the program that shades a fast-render pass and checks that its one draw fits the tiles.
 * The way leads from the stream to a primitive block, whose control word tells its size and shape,
 * and from there to the corners. Memory is checked before it is read, and each mismatch ends in a
 * fault and no program.
 */
#include "platform/gpu/fast_draw.h"

#include "driver/hardware/fast_render_words.h"
#include "driver/hardware/primitive_state_words.h"
#include "driver/hardware/token_words.h"
#include "platform/gpu/format.h"
#include "platform/gpu/read.h"

namespace platform::gpu {

using namespace Zarn;

namespace {

struct Area {
    std::uint32_t left, top, right, bottom;
    bool operator==(const Area&) const = default;
};

Area areaOf(const Rectangle& corners) {
    // Only the first and last corners count, as top left and bottom right.
    const auto &first = corners.front(), &last = corners.back();
    return {RectangleCorner::pixel(first.x), RectangleCorner::pixel(first.y),
            RectangleCorner::pixel(last.x), RectangleCorner::pixel(last.y)};
}

/// The largest one inside, half as wide and as high.
Area areaOf(const CoveringTriangle& triangle) {
    // Expects the right angle first, then the corner to its right, then the one below. Legs of 128
    // from 0 0 give the area up to 64 64.
    const auto& [first, right, below] = triangle.corners;
    const auto x = RectangleCorner::pixel(first.x), y = RectangleCorner::pixel(first.y);
    return {x, y, x + (RectangleCorner::pixel(right.x) - x) / 2,
            y + (RectangleCorner::pixel(below.y) - y) / 2};
}

}  // namespace

std::optional<ProgramStart> readFastDraw(RecordCheck& check, const ZarnFastRenderCommandRec& body) {
    using Control = PrimitiveBlockControl;
    const auto* const stream =
        check.memory(body.controlStream, sizeof(FastRenderStream), "a fast-render stream");
    if (!stream) return std::nullopt;
    const auto primitives = read<FastRenderStream>(stream).primitives;
    const auto control = Control::fromRaw(primitives.get<FastRenderPrimitives::Control>());
    const bool isTriangle = control.get<Control::VerticesMinusOne>() == 0;
    // The block has no fixed length: the control word says how many optional words stand before
    // the corners. So the size is worked out first and the whole block checked at once.
    const auto words = sizeof(PrimitiveBlockStart) + 4 * control.get<Control::OptionalWords>() +
                       primitiveBlockEndBytes;
    const auto front = words + primitiveCornerBytes(isTriangle ? 1 : 2);
    const auto size = front + (isTriangle ? sizeof(CoveringTriangle) : sizeof(Rectangle));
    const auto address = primitives.get<FastRenderPrimitives::Address>();
    const auto* const block = check.memory(address, size, "a primitive block");
    if (!block) return std::nullopt;

    const auto& [x, y] = body.origin;
    const auto& tiles = body.geometry;
    const Area wanted{x, y, x + tiles.width, y + tiles.height};
    const auto drawn = isTriangle ? areaOf(read<CoveringTriangle>(block + front))
                                  : areaOf(read<Rectangle>(block + front));
    // A triangle must start at the origin but may reach past the tiles, while a rectangle has to
    // match exactly. For tiles of 60 x 60 at 0 0, a triangle with legs of 128 will do, a rectangle
    // up to 64 64 will not.
    const bool covers = drawn.left == x && drawn.top == y && drawn.right >= wanted.right &&
                        drawn.bottom >= wanted.bottom;
    if (isTriangle ? !covers : drawn != wanted) {
        check.fault(address, formatted("a %s from %u %u to %u %u in tiles of %u x %u at %u %u",
                                       isTriangle ? "triangle" : "rectangle", drawn.left, drawn.top,
                                       drawn.right, drawn.bottom, tiles.width, tiles.height, x, y));
        return std::nullopt;
    }
    // The tail is the last of the words, right before the corner data.
    const auto tail = read<PrimitiveBlockTail>(block + words - sizeof(PrimitiveBlockTail));
    if (tail.get<PrimitiveBlockTail::Multisampled>() != (tiles.sampleCount > 1)) {
        check.fault(address, "samples are drawn otherwise than tiles have them");
        return std::nullopt;
    }
    const auto start = read<PrimitiveBlockStart>(block);
    // Points into `body` for the spill description, so the record must outlive the result.
    return ProgramStart{
        FragmentStageProgram::fromRaw(start.program).get<FragmentStageProgram::Address>(),
        ProgramNeeds(FragmentStageNeeds::fromRaw(start.programNeeds)), &body.common.spill};
}

}  // namespace platform::gpu
