#include "platform/gpu/mesh_kernels.h"

#include "platform/gpu/format.h"

namespace platform::gpu {
namespace {

using namespace Zarn;

/// They run one after the other: whoever finds the pass in another state was started too early, or
/// looks in the wrong place.
void enterStage(const Launch& launch, std::uint32_t stage) {
    const auto place = launch.buffer<const std::uint64_t>(MeshProgramSlots::state)[0];
    auto& state = launch.at<MeshPassState>(place)[0];
    if (state.stage != stage) {
        launch.fault(place, formatted("mesh draws are in stage %u, not %u", state.stage, stage));
    }
    ++state.stage;
}

template <class Visit>
void eachDraw(const Launch& launch, Visit&& visit) {
    const auto place = launch.buffer<const std::uint64_t>(MeshProgramSlots::table)[0];
    const auto table = launch.at<const MeshDrawTable>(place)[0];
    auto group = table.first;
    for (std::uint32_t i = 0; i < table.count; ++i) {
        const auto inGroup = i % table.groupSize;
        if (i != 0 && inGroup == 0) {
            group =
                launch.at<const std::uint64_t>(group + table.groupSize * sizeof(MeshDrawRecord))[0];
        }
        const auto address = group + inGroup * sizeof(MeshDrawRecord);
        visit(address, launch.at<MeshDrawRecord>(address)[0]);
    }
}

constexpr std::uint64_t triangles = TLQPrimitiveTypeTriangle;
bool startsAny(const Launch& launch, const MeshDrawRecord& record) {
    const auto isAny = [](const auto& counts) { return counts[0] && counts[1] && counts[2]; };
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
        const auto target = startsAny(launch, record) ? offsetof(MeshDrawRecord, draw)
                                                      : offsetof(MeshDrawRecord, callEnd);
        record.call.link.set<AddressHighBits>(address + target);
        record.call.low = std::uint32_t(address + target);
    });
}

void beginMeshWork(Launch& launch) {
    enterStage(launch, 2);
    eachDraw(launch, [](std::uint64_t, MeshDrawRecord& record) {
        record.draw = {.word = DrawWord::direct(triangles), .instanceCount = 1};
        record.drawEnd = renderBarriers::callEnd;
    });
}

// ---- Functions

MeshDrawRecord& meshDrawOf(const Launch& launch) {
    const auto address = launch.value(0) | std::uint64_t(launch.value(1)) << 32;
    return launch.at<MeshDrawRecord>(address)[0];
}

void startMeshThreadgroups(const Launch& launch, const TLQSize& threadgroups) {
    auto& counts = meshDrawOf(launch).meshThreadgroups;
    counts[0] = std::uint32_t(threadgroups.width);
    counts[1] = std::uint32_t(threadgroups.height);
    counts[2] = std::uint32_t(threadgroups.depth);
}

void addVertices(const Launch& launch, std::uint64_t type, std::uint32_t count) {
    auto& draw = meshDrawOf(launch).draw;
    draw.word = DrawWord::direct(type);
    draw.vertexCount += count;
}

}  // namespace platform::gpu
