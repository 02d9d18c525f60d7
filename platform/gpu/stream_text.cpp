/// What the walker prints of a stream.
#include "driver/hardware/indirect_execution.h"
#include "driver/hardware/tessellator_words.h"
#include "platform/gpu/format.h"
#include "platform/gpu/stream.h"

namespace platform::gpu {
namespace {

using namespace Zarn;

std::string launch(const StreamItem& item) {
    const auto header = item.as<LaunchHeader>();
    // Asked first, since an item that starts commands has a layout of its own, from which no grid
    // and no group are printed.
    if (header.get<LaunchHeader::StartsCommands>()) {
        const auto program = item.as<IndirectExecutionStart>().passProgram;
        return formatted("commands behind %llx", wide(program.get<LaunchProgram::Address>()));
    }
    std::string text =
        formatted("launch %llx", wide(item.as<LaunchProgram>(4).get<LaunchProgram::Address>()));
    // The size that followStream took from the header tells the forms apart: a DirectLaunch holds
    // the three counts of the grid itself, the others hold their address in words 2 and 3.
    if (item.size == sizeof(DirectLaunch)) {
        text += formatted("  grid %ux%ux%u", item.word(2), item.word(3), item.word(4));
    } else {
        text += formatted("  grid at %llx", wide(item.target(2)));
    }
    if (!header.get<LaunchHeader::FromMemory>()) {
        // The group size is the last three words, wherever the form puts them: in an item of 32
        // bytes, 32 / 4 - 3 = 5, so words 5, 6 and 7.
        const auto threads = item.size / 4 - 3;
        text += formatted("  group %ux%ux%u", item.word(threads), item.word(threads + 1),
                          item.word(threads + 2));
    }
    return text + "  " + print(header);
}

std::string link(const StreamItem& item, bool call) {
    return formatted("%s %llx", call ? "call" : "link", wide(item.target()));
}

std::string computeText(const StreamItem& item) {
    switch (ComputeItemWord::fromRaw(item.word()).item()) {
        case ComputeItem::launch:
            return launch(item);
        case ComputeItem::link:
            return link(item, item.as<ComputeLink>().get<ComputeLink::Call>());
        case ComputeItem::synchronise:
            return print(item.as<Synchronise>());
        case ComputeItem::substream:
            return print(item.as<SubstreamSelect>());
        case ComputeItem::returns:
            return "return";
        case ComputeItem::end:
            return "end";
    }
    // Reached only by a word whose kind is none of these cases; its text is empty.
    return {};
}

std::string draw(const StreamItem& item) {
    const auto draw = item.as<DrawWord>();
    // Indexed draws have one word more in front of their operands. Counts, or the two words of an
    // address, begin at word 2 there and at word 1 otherwise.
    const std::size_t next = draw.get<DrawWord::Indexed>() ? 2 : 1;
    return print(draw) + (draw.get<DrawWord::Indirect>()
                              ? formatted("  arguments at %llx", wide(item.target(next)))
                              : formatted("  %u x %u", item.word(next), item.word(next + 1)));
}

// In both forms the last word holds the words of factors less one, so a 7 there prints as 8.
std::string patches(const StreamItem& item) {
    const auto factors =
        formatted(", %u words of factors", unsigned(item.word(item.size / 4 - 1) + 1));
    if (PatchWordFromMemory::matches(item.word())) {
        return formatted("patches  arguments at %llx", wide(item.target(2))) + factors;
    }
    const auto draw = item.as<PatchDraw>();
    return formatted("patches  %u x %u", draw.patchCount, draw.instanceCount) + factors;
}

std::string stateUpdate(const StreamItem& item) {
    // Only an update whose whole first word equals that of a default TessellatorUpdate has a scale
    // behind it. All others are printed as plain state.
    if (item.word() != TessellatorUpdate().update.raw()) return print(item.as<StateUpdate>());
    const auto update = item.as<TessellatorUpdate>();
    return print(update.state) + formatted("  scale %x", update.scale);
}

std::string renderText(const StreamItem& item) {
    switch (RenderItemWord::fromRaw(item.word()).item()) {
        case RenderItem::statePointer:
            return formatted("state of %u words at %llx",
                             unsigned(item.as<StatePointer>().get<StatePointer::Words>()),
                             wide(item.target()));
        case RenderItem::stateUpdate:
            return stateUpdate(item);
        case RenderItem::draw:
            return draw(item);
        case RenderItem::patches:
            return patches(item);
        case RenderItem::barrier:
            return print(item.as<RenderBarrier>());
        case RenderItem::link:
            return link(item, item.as<RenderLink>().get<RenderLink::Call>());
        case RenderItem::end:
            return "end";
    }
    return {};
}

}  // namespace

// The kind must be that of the stream the item came from, since it decides how the first word is
// read. Nothing here checks bounds: the item must be whole, as those are that followStream hands
// to its visitor.
std::string describe(StreamKind kind, const StreamItem& item) {
    return kind == StreamKind::compute ? computeText(item) : renderText(item);
}

}  // namespace platform::gpu
