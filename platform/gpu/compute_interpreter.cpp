#include "platform/gpu/compute_interpreter.h"

#include "driver/hardware/indirect_execution.h"
#include "platform/gpu/arena.h"
#include "platform/gpu/format.h"
#include "platform/gpu/open_launches.h"
#include "platform/gpu/state_load.h"
#include "platform/gpu/stream.h"

namespace platform::gpu {
namespace {

using namespace Zarn;

TLQSize sizeAt(const std::uint8_t* bytes) {
    const auto sides = read<std::array<std::uint32_t, 3>>(bytes);
    return {sides[0], sides[1], sides[2]};
}

TLQSize threadsOf(const ThreadsPerThreadgroup (&sides)[3]) {
    const auto side = [&](int i) { return sides[i].get<ThreadsPerThreadgroup::Threads>(); };
    return {side(0), side(1), side(2)};
}

void readSize(RecordCheck& record, Launch& launch, const StreamItem& item) {
    constexpr auto what = "the arguments of a launch";
    const auto header = item.as<LaunchHeader>();
    // Sizes come from three places. The first holds six words, the grid and then the threadgroup;
    // the second only counts threadgroups, whose size stands in the stream; the third has both in
    // the stream.
    if (header.get<LaunchHeader::FromMemory>()) {
        const auto* sizes = launchMemory(record, item.target(2), 24, what);
        launch.grid = sizeAt(sizes);
        launch.threadsPerThreadgroup = sizeAt(sizes + 12);
    } else if (header.get<LaunchHeader::IndirectThreadgroups>()) {
        const auto groups = sizeAt(launchMemory(record, item.target(2), 12, what));
        const auto threads = threadsOf(item.as<IndirectLaunch>().threadsPerThreadgroup);
        // The grid counts threads: 4 x 2 x 1 threadgroups of 8 x 8 x 1 make 32 x 16 x 1.
        launch.grid = {groups.width * threads.width, groups.height * threads.height,
                       groups.depth * threads.depth};
        launch.threadsPerThreadgroup = threads;
    } else {
        const auto direct = item.as<DirectLaunch>();
        launch.grid = {direct.grid[0], direct.grid[1], direct.grid[2]};
        launch.threadsPerThreadgroup = threadsOf(direct.threadsPerThreadgroup);
    }
}

/// Sizes may come from memory that nobody else looked at.
void checkThreadgroup(const Launch& launch, std::uint64_t address) {
    constexpr std::uint64_t most = 1024;
    const auto& [width, height, depth] = launch.threadsPerThreadgroup;
    // Sides are bounded before they are multiplied, so the product is at most 2^30 and cannot wrap
    // around to a small number. A launch without threads passes with any threadgroup.
    const bool isPossible = width != 0 && height != 0 && depth != 0 && width <= most &&
                            height <= most && depth <= most && width * height * depth <= most;
    if (launch.threads() == 0 || isPossible) return;
    launch.fault(address, formatted("a threadgroup of %llu x %llu x %llu threads", wide(width),
                                    wide(height), wide(depth)));
}

/// Indirect commands that were never encoded have no program.
void playLaunch(RecordCheck& record, const OpenLaunch& open, const ZarnSpillDesc& spill) {
    const auto item = open.item();
    Launch launch(record);
    readSize(record, launch, item);
    const auto word = item.as<LaunchProgram>(4);
    const bool isCommand = word.get<LaunchProgram::IndirectCommand>();
    // Has to come after the sizes are read, which tell whether there is anything to run, and
    // before the program is looked up.
    if (isCommand && launch.threads() == 0) return;
    checkThreadgroup(launch, item.address);
    const ProgramStart program{word.get<LaunchProgram::Address>(),
                               ProgramNeeds(item.as<LaunchHeader>()), &spill,
                               isCommand ? open.passProgram : 0};
    const auto standIn = startProgram(record, launch, program);
    if (!standIn) launch.fault(program.stateLoad, unplayed);
    if (launch.threads() != 0) standIn->runs(launch);
}

}  // namespace

void playCompute(RecordCheck& record, const ZarnComputeCommandRec& body) {
    bool faulty = false;
    OpenLaunches launches(record.choice(), [&](const OpenLaunch& launch) {
        // A launch that failed may have left its results unwritten, and later ones could read
        // them.
        if (faulty) return;
        faulty = !playPrograms(record, [&] { playLaunch(record, launch, body.spill); });
    });
    std::uint64_t passProgram = 0;  ///< of indirect commands
    StreamVisitor visitor;
    visitor.item = [&](const StreamItem& item) {
        switch (ComputeItemWord::fromRaw(item.word()).item()) {
            case ComputeItem::launch:
                if (item.as<LaunchHeader>().get<LaunchHeader::StartsCommands>()) {
                    passProgram =
                        item.as<IndirectExecutionStart>().passProgram.get<LaunchProgram::Address>();
                } else {
                    // The pass program goes along by value, since the launch may be played after
                    // another start of commands has replaced it.
                    launches.add({item, passProgram});
                }
                return;
            case ComputeItem::synchronise:
                if (!launches.synchronise(item.as<Synchronise>())) {
                    record.fault(item.address, "a wait for progress that nobody has signalled");
                }
                return;
            case ComputeItem::substream:
                return launches.select(item.as<SubstreamSelect>());
            case ComputeItem::link:
                // An undecided link has no address to check yet. A launch can still write one, as
                // `writeDecidedLink` does.
                if (item.target() != undecidedTarget) {
                    record.memory(item.target(), 4, "the target of a link");
                }
                return launches.follow();
            case ComputeItem::returns:
                return;
            case ComputeItem::end:
                // Launches still open at the end of the stream are played here.
                return launches.playAll();
        }
    };
    visitor.fault = [&](std::uint64_t at, const std::string& text) { record.fault(at, text); };
    visitor.plays = true;
    followStream(StreamKind::compute, body.controlStream, visitor);
    record.dropStrayWrites();
}

}  // namespace platform::gpu
