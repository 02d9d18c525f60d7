#include "platform/gpu/stream.h"

#include <set>
#include <vector>

#include "driver/hardware/indirect_execution.h"
#include "driver/hardware/render_words.h"
#include "platform/gpu/address_lookup.h"
#include "platform/gpu/format.h"

namespace platform::gpu {
namespace {

enum class Flow { next, jump, call, back, end };

/// What an item's first word says about the way through the stream; no size: an unknown word.
struct Step {
    std::size_t size = 0;
    Flow flow = Flow::next;
};

/// Memory that nobody wrote reads as 0, which starts no item in either kind of stream.
Step computeStep(std::uint32_t first) {
    using namespace Zarn;
    if (first == 0) return {};
    switch (ComputeItemWord::fromRaw(first).item()) {
        case ComputeItem::launch: {
            if (!LaunchHeader::isWhole(first)) return {};
            const auto header = LaunchHeader::fromRaw(first);
            if (header.get<LaunchHeader::StartsCommands>()) return {sizeof(IndirectExecutionStart)};
            if (header.get<LaunchHeader::FromMemory>()) return {sizeof(LaunchFromMemory)};
            if (header.get<LaunchHeader::IndirectThreadgroups>()) return {sizeof(IndirectLaunch)};
            return {sizeof(DirectLaunch)};
        }
        case ComputeItem::link: {
            if (!ComputeLink::isWhole(first)) return {};
            const bool call = ComputeLink::fromRaw(first).get<ComputeLink::Call>();
            return {8, call ? Flow::call : Flow::jump};
        }
        case ComputeItem::end:
            return {ComputeEnd::isWhole(first) ? 4u : 0u, Flow::end};
        case ComputeItem::returns:
            return {ComputeReturn::isWhole(first) ? 4u : 0u, Flow::back};
        case ComputeItem::synchronise:
            return {Synchronise::isWhole(first) ? 4u : 0u};
        case ComputeItem::substream:
            return {SubstreamSelect::isWhole(first) ? 4u : 0u};
    }
    return {};
}

bool startsCommands(std::uint32_t first) {
    return Zarn::ComputeItemWord::fromRaw(first).item() == Zarn::ComputeItem::launch &&
           Zarn::LaunchHeader::fromRaw(first).get<Zarn::LaunchHeader::StartsCommands>();
}

/// Launches of programs with all 256 uniform registers, and nothing else to load, begin with an
/// empty word too. The next one names the program.
bool isPlainLaunch(std::span<const std::uint8_t> words) {
    return words.size() >= 8 && read<std::uint32_t>(words.data()) == 0 &&
           read<std::uint32_t>(words.data() + 4) != 0;
}

Step renderStep(std::uint32_t first) {
    using namespace Zarn;
    if (first == 0) return {};
    const auto size = renderItemBytes(first);
    switch (RenderItemWord::fromRaw(first).item()) {
        case RenderItem::statePointer:
            return {StatePointer::isWhole(first) ? size : 0};
        case RenderItem::stateUpdate:
            return {StateUpdate::isWhole(first) ? size : 0};
        case RenderItem::barrier: {
            const bool back = RenderBarrier::fromRaw(first).get<RenderBarrier::Return>();
            return {RenderBarrier::isWhole(first) ? size : 0, back ? Flow::back : Flow::next};
        }
        case RenderItem::link: {
            const bool call = RenderLink::fromRaw(first).get<RenderLink::Call>();
            return {RenderLink::isWhole(first) ? size : 0, call ? Flow::call : Flow::jump};
        }
        case RenderItem::end:
            return {RenderEnd::isWhole(first) ? size : 0, Flow::end};
        case RenderItem::draw:
        case RenderItem::patches:
            return {size};
    }
    return {};
}

/// A call in progress. Unless the stream is played, nothing that it reads changes while it is
/// followed, so the second time over the same link inside one call means that it never ends.
struct Frame {
    std::uint64_t returnTo;
    std::set<std::uint64_t> linksTaken;
    std::uint64_t behindNewLink = 0;  ///< that was taken last; it led back if others come again
    /// Somewhere a program decides how to go on; loops are then followed once.
    bool hasConditions = false;
};
constexpr std::size_t deepestCall = 16;
/// More than any pass has. Calls that make many calls each would go on for years.
constexpr std::uint64_t mostItems = 1 << 24;

}  // namespace

std::uint64_t followStream(StreamKind kind, std::uint64_t start, const StreamVisitor& visitor) {
    const auto step = kind == StreamKind::compute ? computeStep : renderStep;
    const auto fault = [&](std::uint64_t address, const std::string& text) {
        visitor.fault(address, text);
        return std::uint64_t{0};
    };
    std::vector<Frame> calls(1);
    AddressLookup memory;

    std::uint64_t address = start, behindLink = start, callOfCommands = 0;
    for (std::uint64_t count = 0; count < mostItems; ++count) {
        const auto rest = memory.from(address);
        if (rest.size() < 4) return fault(address, "the stream leaves GPU memory before its end");
        StreamItem item{address, 4, rest.data()};
        auto [size, flow] = step(item.word());
        if (kind == StreamKind::compute && isPlainLaunch(rest)) {
            size = sizeof(Zarn::DirectLaunch);
        }
        if (size == 0) return fault(address, formatted("unknown stream word %08x", item.word()));
        if (size > rest.size()) return fault(address, "the item is cut off");
        item.size = size;
        visitor.item(item);

        const bool isLink = flow == Flow::jump || flow == Flow::call;
        if (isLink && visitor.plays && item.target() == Zarn::undecidedTarget) {
            return fault(item.address, "nobody has decided where the link leads");
        }
        address += size;
        if (kind == StreamKind::compute && startsCommands(item.word())) callOfCommands = address;
        switch (flow) {
            case Flow::next:
                break;
            case Flow::end:
                return item.address;
            case Flow::jump:
                if (item.target() == Zarn::undecidedTarget) {
                    // What depends on the decision stands behind the link that led here.
                    calls.back().hasConditions = true;
                    address = behindLink;
                    break;
                }
                if (visitor.plays || calls.back().linksTaken.insert(item.address).second) {
                    calls.back().behindNewLink = address;
                } else if (calls.back().hasConditions) {
                    address = calls.back().behindNewLink;
                    break;
                } else {
                    return fault(item.address, "the links never end");
                }
                behindLink = address;
                address = item.target();
                break;
            case Flow::call:
                if (item.target() == Zarn::undecidedTarget) break;
                if (item.address == callOfCommands && !visitor.entersCommands) break;
                if (calls.size() > deepestCall) return fault(item.address, "the calls never end");
                calls.push_back({address, {}});
                address = item.target();
                break;
            case Flow::back:
                if (calls.size() == 1) return fault(item.address, "return without a call");
                address = calls.back().returnTo;
                calls.pop_back();
                break;
        }
    }
    return fault(address, "the stream never ends");
}

}  // namespace platform::gpu
