/// What a command costs on its way to the kernel: a binding in the residency list, next to the map
/// of the standard library, and the check of a submission, for each launch in it.
#include <benchmark/benchmark.h>

#include <unordered_map>

#include "platform/gpu/walker.h"
#include "tests/platform/hand_written.h"

namespace {

using namespace Zarn;

/// An encoder binds the same few resources over and over.
constexpr std::uint32_t boundResources = 200;

void addToResidencyList(benchmark::State& state) {
    GantrelResourceList list;
    std::uint32_t resource = 0;
    for (auto _ : state) {
        benchmark::DoNotOptimize(list.add(1 + resource, 3));
        resource = (resource + 7) % boundResources;
    }
}
BENCHMARK(addToResidencyList);

void addToStandardMap(benchmark::State& state) {
    std::unordered_map<std::uint32_t, std::uint32_t> list;
    std::uint32_t resource = 0;
    for (auto _ : state) {
        benchmark::DoNotOptimize(list[1 + resource] |= 3);
        resource = (resource + 7) % boundResources;
    }
}
BENCHMARK(addToStandardMap);

void walkLaunches(benchmark::State& state) {
    const auto device = platform::plainDevice();
    const auto storage =
        platform::make<GantrelTellanCommandBufferStorage>(device->hwResourcePools(), false);
    platform::HandWrittenComputeRecord record(storage.get(), CommandType::compute, "launches");
    DirectLaunch launch;
    launch.header.set<LaunchHeader::UniformRegisterCode>(1);
    launch.program.set<LaunchProgram::Address>(record.write(poolPrograms, std::uint64_t{0}));
    const auto start = record.write(poolComputeStream, launch);
    constexpr int launches = 800;
    for (int i = 1; i < launches; ++i) record.write(poolComputeStream, launch);
    platform::writeEmptyPass(record);
    record.body().controlStream = start;
    record.end();
    const auto submission = storage->submission({});
    for (auto _ : state) {
        if (!platform::gpu::walk(submission, false).faults.empty()) state.SkipWithError("faults");
    }
    state.SetItemsProcessed(state.iterations() * launches);
}
BENCHMARK(walkLaunches);

}  // namespace
