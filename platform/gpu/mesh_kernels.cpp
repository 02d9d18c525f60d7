/*
 * Carries mesh draws from set-up to the final draw through records in GPU memory. Three programs
 * each check the stage of the pass, raise it by one and walk the table of records; in between,
 * object functions write threadgroup counts and mesh functions add vertices to the same records.
 * The vertex program at the end only checks that stage and record are the right ones.
 */
#include "platform/gpu/mesh_kernels.h"

#include "platform/gpu/format.h"
#include "platform/gpu/vertex_launch.h"

namespace platform::gpu {
namespace {

using namespace Zarn;

/// They run one after the other: whoever finds the pass in another state was started too early, or
/// looks in the wrong place.
MeshPassState& stateIn(const Launch& launch, std::uint64_t place, std::uint32_t stage) {
    auto& state = launch.at<MeshPassState>(place)[0];
    if (state.stage != stage) {
        launch.fault(place, formatted("mesh draws are in stage %u, not %u", state.stage, stage));
    }
    return state;
}

void enterStage(const Launch& launch, std::uint32_t stage) {
    const auto place = launch.buffer<const std::uint64_t>(MeshProgramSlots::state)[0];
    ++stateIn(launch, place, stage).stage;
}

template <class Visit>
void eachDraw(const Launch& launch, Visit&& visit) {
    const auto place = launch.buffer<const std::uint64_t>(MeshProgramSlots::table)[0];
    const auto table = launch.at<const MeshDrawTable>(place)[0];
    auto group = table.first;
    for (std::uint32_t i = 0; i < table.count; ++i) {
        const auto inGroup = i % table.groupSize;
        if (i != 0 && inGroup == 0) {
            // Behind the last record of a group lies the address of the next group. With groups of
            // 4, draw 4 follows that link and becomes record 0 of the new group. The link is read
            // only when another draw follows, so that of the last group is never looked at.
            group =
                launch.at<const std::uint64_t>(group + table.groupSize * sizeof(MeshDrawRecord))[0];
        }
        const auto address = group + inGroup * sizeof(MeshDrawRecord);
        visit(address, launch.at<MeshDrawRecord>(address)[0]);
    }
}

constexpr std::uint64_t triangles = TLQPrimitiveTypeTriangle;
bool startsAny(const Launch& launch, const MeshDrawRecord& record) {
    // A single zero among the three sides means that there is no threadgroup at all.
    const auto isAny = [](const auto& counts) { return counts[0] && counts[1] && counts[2]; };
    // With an object stage, what counts is what the object function asked for. Set-up cleared
    // these counts, so a draw whose function asked for nothing yields false here.
    if (record.hasObjectStage) return isAny(record.meshThreadgroups);
    if (!record.fromMemory) return record.threadgroups != 0;
    const auto counts = launch.at<const std::uint32_t>(record.threadgroupsAddress);
    return isAny(counts);
}

}  // namespace

void setUpMeshDraws(Launch& launch) {
    enterStage(launch, 0);
    eachDraw(launch, [](std::uint64_t, MeshDrawRecord& record) {
        for (auto& count : record.meshThreadgroups) count = 0;
    });
}

void endObjectWork(Launch& launch) {
    enterStage(launch, 1);
    eachDraw(launch, [&](std::uint64_t address, MeshDrawRecord& record) {
        // The call in the record is pointed either at the draw or straight at the end behind it,
        // which skips a draw without threadgroups.
        const auto target = startsAny(launch, record) ? offsetof(MeshDrawRecord, draw)
                                                      : offsetof(MeshDrawRecord, callEnd);
        record.call.link.set<AddressHighBits>(address + target);
        record.call.low = std::uint32_t(address + target);
    });
}

void beginMeshWork(Launch& launch) {
    enterStage(launch, 2);
    eachDraw(launch, [](std::uint64_t, MeshDrawRecord& record) {
        // The draw is assigned as a whole, so no vertices of an earlier run remain when
        // addVertices begins to count. Triangles only stand in until addVertices sets the type.
        record.draw = {.word = DrawWord::direct(triangles), .instanceCount = 1};
        record.drawEnd = renderBarriers::callEnd;
    });
}

// ---- Draws

namespace {

std::uint64_t addressIn(const Launch& launch, std::size_t word) {
    // An address takes two 32-bit values, the low half first: values 0 and 1 hold that of the
    // record, 2 and 3 that of the state.
    return launch.value(word) | std::uint64_t(launch.value(word + 1)) << 32;
}

}  // namespace

void drawMesh(Launch& launch) {
    // Stages start at 0 and each of the three programs adds one, so 3 means that all of them have
    // run.
    constexpr std::uint32_t behindAll = 3;
    stateIn(launch, addressIn(launch, 2), behindAll);
    const auto record = addressIn(launch, 0);
    // The launch must come from a draw, or this cast is invalid. The words being drawn have to be
    // those inside the record that the values name.
    if (static_cast<VertexLaunch&>(launch).draw.words != record + offsetof(MeshDrawRecord, draw)) {
        launch.fault(record, "a mesh draw looks at the record of another");
    }
}

// ---- Functions

MeshDrawRecord& meshDrawOf(const Launch& launch) {
    return launch.at<MeshDrawRecord>(addressIn(launch, 0))[0];
}

namespace {

/// That of the first function of a draw, which the driver knows unless memory says it.
void checkSize(const Launch& launch, const MeshDrawRecord& draw) {
    const auto side = [](std::uint64_t threads, std::uint64_t ofEach) {
        // Rounds up, since a partly filled threadgroup counts too: 100 threads in groups of 32
        // make 4. No side of a threadgroup may be 0.
        return (threads + ofEach - 1) / ofEach;
    };
    const auto &grid = launch.grid, &group = launch.threadsPerThreadgroup;
    const auto threadgroups = side(grid.width, group.width) * side(grid.height, group.height) *
                              side(grid.depth, group.depth);
    if (!draw.fromMemory && draw.threadgroups != threadgroups) {
        launch.fault(launch.code, formatted("a mesh draw has %llu threadgroups, not %llu",
                                            wide(threadgroups), wide(draw.threadgroups)));
    }
}

}  // namespace

void startMeshThreadgroups(const Launch& launch, const TLQSize& threadgroups) {
    checkSize(launch, meshDrawOf(launch));
    // The counts are replaced, not added to, so a second call for the same draw overrides the
    // first.
    auto& counts = meshDrawOf(launch).meshThreadgroups;
    counts[0] = std::uint32_t(threadgroups.width);
    counts[1] = std::uint32_t(threadgroups.height);
    counts[2] = std::uint32_t(threadgroups.depth);
}

void addVertices(const Launch& launch, std::uint64_t type, std::uint32_t count) {
    auto& record = meshDrawOf(launch);
    // Behind an object stage the grid comes from that function's counts, so the size in the record
    // only applies to a mesh function that runs first.
    if (!record.hasObjectStage) checkSize(launch, record);
    auto& draw = record.draw;
    draw.word = DrawWord::direct(type);
    // Counts add up over the calls, 36 and then 12 giving 48, while the type is that of the last
    // call.
    draw.vertexCount += count;
}

}  // namespace platform::gpu
