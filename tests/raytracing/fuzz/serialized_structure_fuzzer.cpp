/// Loads damaged acceleration structures, those that programs traverse and those for the GPU's own
/// traversal. What is accepted stays inside the structure's memory.
#include <array>
#include <cstdlib>

#include "driver/hardware/bvh_records.h"
#include "driver/raytracing/serialized_structure.h"
#include "tests/device/new_device.h"
#include "tests/support/fuzz_input.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

// Serves both as the used size in the header and as the length of the buffers, so an undamaged
// tree fills its buffer exactly.
constexpr std::uint64_t treeBytes = 1024;

template <class Record>
void put(Bytes& bytes, std::size_t place, const Record& record) {
    // Copies bytes, so the place needs no alignment. The record has to fit behind it, as nothing
    // here checks the end.
    std::memcpy(&bytes[place], &record, sizeof record);
}

/// Two instances of the same structure, or a structure of none.
Bytes newTree(std::uint32_t generation, bool hasInstances, bool motion) {
    // Offsets within the tree, after the serialized header. The two records end at 512 + 2 * 128 =
    // 768, which is inside the 1024 bytes.
    constexpr std::uint64_t table = 256, records = 512, recordBytes = 128;
    using namespace Zarn;
    const auto version = BVHVersion::fromRaw(kBvhVersions[generation])
                             .set<BVHVersion::Instances>(hasInstances)
                             .set<BVHVersion::Motion>(motion);
    // Starts out as zeros, and what is not written below stays so.
    Bytes bytes(sizeof(SerializedHeader) + treeBytes);
    BVHHeader header{};
    header.version = version;
    header.usedSize = treeBytes;
    // The instances are written even for a structure of none. Only the version says whether they
    // count.
    header.instancesStart = table;
    header.instancesEnd = table + 2 * sizeof(BVHInstance);
    put(bytes, 0, SerializedHeader{0, version, bytes.size(), treeBytes});
    put(bytes, sizeof(SerializedHeader), header);
    put(bytes, sizeof(SerializedHeader) + table, BVHInstance{records, 0, 0});
    put(bytes, sizeof(SerializedHeader) + table + sizeof(BVHInstance),
        BVHInstance{records + recordBytes, 1, 0});
    return bytes;
}

/// The same memory as a structure of either form, with buffers around it that stay empty.
struct Target {
    // Must stay the first member, since members are initialized in order and the buffers and
    // structures after it are made from the device.
    const Ref<ZarnFenworDevice> device = newDevice();
    const Ref<GantrelTellanBuffer> before = device->newBufferWithLength(treeBytes, 0),
                                   buffer = device->newBufferWithLength(treeBytes, 0),
                                   after = device->newBufferWithLength(treeBytes, 0);
    const Ref<GantrelTellanAccelerationStructure> child =
        device->newAccelerationStructureWithSize(64);
    const Ref<GantrelTellanAccelerationStructure> emulated =
        device->newAccelerationStructureWithBuffer(buffer.get(), 0);
    const Ref<ZarnFenworFamilyRayTracingAccelerationStructure> traversed =
        platform::make<ZarnFenworFamilyRayTracingAccelerationStructure>();
    GantrelTellanAccelerationStructure* const children[2] = {child.get(), child.get()};

    Target() { traversed->initWithBuffer(buffer.get(), device.get(), 0); }
    // Relies on new buffers being zero and on nothing else writing to the outer two. A stray write
    // of zeros would not be noticed.
    bool isAlone() const {
        return std::ranges::all_of(std::array{before, after}, [](const auto& neighbour) {
            const auto* bytes = static_cast<const std::uint8_t*>(neighbour->contents());
            return std::count(bytes, bytes + treeBytes, 0) == std::ptrdiff_t(treeBytes);
        });
    }
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* bytes, std::size_t size) {
    // Made once and never destroyed, so inputs share its buffers and what one input loads is still
    // there for the next.
    static const Target& target = *new Target;
    FuzzInput input(bytes, size);
    const bool isEmulated = input.below(4) == 0, hasInstances = input.below(2) == 0;
    const auto generation = isEmulated ? 0 : 3 + input.below(3);
    auto serialized = newTree(generation, hasInstances, input.below(2) == 0);
    // One input in eight is cut short, to anything from no bytes up to one less than the whole.
    if (input.below(8) == 0) serialized.resize(input.any<std::uint16_t>() % serialized.size());
    input.damage(serialized);
    // In memory of its own size, whose ends the address sanitizer guards.
    const Bytes exact(serialized);

    auto& device = *target.device;
    // Each form is loaded both into the existing structure between the two buffers and into a new
    // one.
    if (!isEmulated) {
        Zarn::SerializedStructure structure{exact, generation};
        if (hasInstances) structure.children = target.children;
        structure.load(target.traversed.get());
        structure.newStructure(&device);
    } else if (hasInstances) {
        device.deserializeInstanceAccelerationStructure(target.emulated.get(), exact,
                                                        target.children, nullptr);
        device.deserializeInstanceAccelerationStructureFromBytes(exact, target.children, nullptr);
    } else {
        device.deserializePrimitiveAccelerationStructure(target.emulated.get(), exact, nullptr);
        device.deserializePrimitiveAccelerationStructureFromBytes(exact, nullptr);
    }
    // A write into a neighbouring buffer hits valid memory, which the address sanitizer need not
    // object to. Aborting makes the fuzzer keep the input.
    if (!target.isAlone()) std::abort();
    return 0;
}
