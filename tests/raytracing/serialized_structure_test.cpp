/*
 * Checks that acceleration structures survive the way into bytes and back when the CPU does the
 * work, and that bytes which do not fit are turned away. The sources are made by hand: a BVHHeader
 * and filler written into a shared buffer, or a whole file of two instances composed in memory.
 * They pass through the CPU builder or SerializedStructure, and the tests then read the resulting
 * memory directly, at fixed offsets. Files of instances need an array of children as well, whose
 * indices and addresses must turn up in the loaded records.
 */
#include "driver/raytracing/serialized_structure.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>

#include "driver/hardware/bvh_records.h"
#include "driver/raytracing/cpu_builder.h"
#include "tests/device/new_device.h"

namespace Zarn {
namespace {

using Structure = ZarnFenworFamilyRayTracingAccelerationStructure;
using Bytes = std::vector<std::uint8_t>;

// Copied as bytes because a value may be misaligned: one of the addresses read below is 64 bits
// wide at offset 84.
template <class Value>
Value at(const void* memory, std::size_t offset) {
    Value value;
    std::memcpy(&value, static_cast<const std::uint8_t*>(memory) + offset, sizeof value);
    return value;
}

class SerializedStructures : public testing::Test {
protected:
    /// A structure of the GPU's own form in memory that the CPU can reach.
    Ref<Structure> newStructure(std::uint64_t length, bool mapped = true) {
        auto structure = platform::make<Structure>();
        structure->initWithDevice(device.get(), length, 0,
                                  mapped ? TLQStorageModeShared : TLQStorageModePrivate);
        return structure;
    }
    static BVHHeader& tree(const Ref<Structure>& structure) {
        return *static_cast<BVHHeader*>(structure->buffer()->contents());
    }

    const Ref<ZarnFenworDevice> device = newDevice();
    const Ref<ZarnFenworFamilyRayTracingCPUBuilder> builder =
        platform::make<ZarnFenworFamilyRayTracingCPUBuilder>();
};

TEST_F(SerializedStructures, HoldTheUsedBytesOfATree) {
    const auto source = newStructure(2000), copy = newStructure(1000);
    tree(source).version = BVHVersion::fromRaw(kBvhVersions[3]);
    tree(source).usedSize = 1000;
    // The source holds its own identifier, so a copy that took over the header unchanged would be
    // noticed.
    tree(source).uniqueIdentifier = source->accelerationStructureUniqueIdentifier();
    auto* const nodes = reinterpret_cast<std::uint8_t*>(&tree(source) + 1);
    // usedSize counts the header, so the filler ends 1000 bytes from the start of the tree. The
    // other half of the source stays unused and must not be copied, as the target has no room for
    // it.
    std::fill(nodes, nodes + 1000 - sizeof(BVHHeader), std::uint8_t(7));

    const auto sizes = device->newBufferWithLength(64, 0),
               file = device->newBufferWithLength(4096, 0);
    builder->writeCompactedAccelerationStructureSize(source.get(), sizes.get(), 0);
    builder->writeSerializedAccelerationStructureSize(source.get(), sizes.get(), 8);
    builder->serializePrimitiveAccelerationStructure(source.get(), file.get(), 16);
    builder->writeDeserializedAccelerationStructureSize(file.get(), 16, sizes.get(), 16);
    const auto* numbers = static_cast<const std::uint64_t*>(sizes->contents());
    // The file is longer than the used bytes by its SerializedHeader of 24 bytes, and the tree
    // that comes out of it has 1000 again.
    EXPECT_EQ(std::vector(numbers, numbers + 3), (std::vector<std::uint64_t>{1000, 1024, 1000}));
    const auto* words = static_cast<const std::uint32_t*>(file->contents()) + 4;
    // Each 64-bit size shows up as two words, the low one first. The file starts at byte 16, hence
    // the 4 words skipped above.
    EXPECT_EQ(std::vector(words, words + 6),
              (std::vector<std::uint32_t>{0, kBvhVersions[3], 1024, 0, 1000, 0}));

    const auto expectCopy = [&](const Ref<Structure>& structure) {
        const auto identifier = structure->accelerationStructureUniqueIdentifier();
        EXPECT_EQ(tree(structure).uniqueIdentifier, identifier);
        EXPECT_EQ(std::memcmp(&tree(structure) + 1, &tree(source) + 1, 1000 - sizeof(BVHHeader)),
                  0);
    };
    builder->copyAndCompactAccelerationStructure(source.get(), copy.get());
    expectCopy(copy);
    const std::span bytes(reinterpret_cast<const std::uint8_t*>(words), 1024);
    const SerializedStructure serialized{bytes, 3};
    const auto loaded = serialized.newStructure(device.get());
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->size(), 1000u);
    expectCopy(platform::cast<Structure>(loaded));
    // The first target is one byte too short; the next is long enough, but out of the CPU's reach.
    EXPECT_FALSE(serialized.load(newStructure(999).get()));
    EXPECT_FALSE(serialized.load(newStructure(100000, false).get()));
}

TEST_F(SerializedStructures, TheCPUDoesNotReachPrivateOnes) {
    const auto hidden = newStructure(100000, false);
    const auto sizes = device->newBufferWithLength(64, 0);
    TLQReportCollector reports;
    builder->writeCompactedAccelerationStructureSize(hidden.get(), sizes.get(), 0);
    builder->copyAndCompactAccelerationStructure(hidden.get(), hidden.get());
    // The first two calls each report and return, whereas the plain copy below throws.
    EXPECT_EQ(reports.reports().size(), 2u);
    EXPECT_THROW(builder->copyAccelerationStructure(hidden.get(), hidden.get()), TLQException);
}

// ---- Instances

constexpr std::uint64_t table = 256, records = 512, recordBytes = 128, treeBytes = 1024;

/// Two instances: of the second child, then of the first.
Bytes twoInstances(std::uint32_t generation, bool motion) {
    Bytes bytes(sizeof(SerializedHeader) + treeBytes);
    auto version = BVHVersion::fromRaw(kBvhVersions[generation]);
    version.set<BVHVersion::Instances>().set<BVHVersion::Motion>(motion);
    BVHHeader header{};
    header.version = version;
    header.usedSize = treeBytes;
    header.instancesStart = table;
    header.instancesEnd = table + 2 * sizeof(BVHInstance);
    // The children are swapped against the positions, so that a loader which took the position for
    // the child would be caught. The records lie at 512 and 640, behind the table at 256 and
    // inside the 1024 bytes of the tree.
    const BVHInstance instances[] = {{records, 1, 0}, {records + recordBytes, 0, 0}};
    const SerializedHeader start{0, version, bytes.size(), treeBytes};
    auto* const body = bytes.data() + sizeof start;
    std::memcpy(bytes.data(), &start, sizeof start);
    std::memcpy(body, &header, sizeof header);
    std::memcpy(body + table, instances, sizeof instances);
    return bytes;
}

TEST_F(SerializedStructures, InstancesFindTheirNewChildren) {
    const struct {
        std::uint32_t generation;
        bool motion;
        std::size_t index, address;  ///< in an instance's record
    } cases[] = {{4, false, 0, 84}, {5, false, 4, 88}, {5, true, 0, 88}};
    const auto first = newStructure(64), second = newStructure(64);
    GantrelTellanAccelerationStructure* const children[] = {first.get(), second.get()};
    for (const auto& c : cases) {
        const auto bytes = twoInstances(c.generation, c.motion);
        const auto loaded =
            SerializedStructure{bytes, c.generation, children}.newStructure(device.get());
        ASSERT_TRUE(loaded);
        const auto* memory = static_cast<const std::uint8_t*>(loaded->buffer()->contents());
        for (std::size_t i = 0; i < 2; ++i) {
            const auto& child = *children[1 - i];
            const auto* record = memory + records + i * recordBytes;
            EXPECT_EQ(at<BVHInstance>(memory, table + i * sizeof(BVHInstance)).child,
                      child.resourceIndex());
            EXPECT_EQ(at<std::uint32_t>(record, c.index), child.resourceIndex());
            // With motion, the address in the record has to be 0, and only the index tells the
            // child.
            EXPECT_EQ(at<std::uint64_t>(record, c.address), c.motion ? 0 : child.gpuAddress());
        }
        // It is no primitive structure, and one child is not enough.
        EXPECT_FALSE((SerializedStructure{bytes, c.generation}.newStructure(device.get())));
        EXPECT_FALSE(
            (SerializedStructure{bytes, c.generation, {{children, 1}}}.newStructure(device.get())));
        // The file carries the version of generation 4 or 5, so loading it for 3 has to fail.
        EXPECT_FALSE((SerializedStructure{bytes, 3, children}.newStructure(device.get())));
    }
}

TEST_F(SerializedStructures, DamageIsRefusedOrHarmless) {
    const auto child = newStructure(64);
    // The neighbours are made right before and right after the target, to notice writes past its
    // ends where memory happens to be laid out in that order.
    const auto before = newStructure(treeBytes), target = newStructure(treeBytes),
               after = newStructure(treeBytes);
    GantrelTellanAccelerationStructure* const children[] = {child.get(), child.get()};
    const auto whole = twoInstances(5, false);
    // The header goes on claiming all 1048 bytes, while steps of 7 end at 1043, so every part is
    // cut short.
    for (std::size_t length = 0; length < whole.size(); length += 7) {
        const Bytes part(whole.begin(), whole.begin() + std::ptrdiff_t(length));
        EXPECT_FALSE((SerializedStructure{part, 5, children}.load(target.get()))) << length;
    }
    // Whatever is accepted stays inside the structure.
    std::mt19937 random(1);
    int refused = 0;
    for (int i = 0; i < 20000; ++i) {
        auto damaged = whole;
        // Half of the damage falls on the first 200 bytes, which hold the file's header and the
        // front of the tree, the other half on the table of the two instances.
        const auto place =
            random() % 2 ? random() % 200
                         : sizeof(SerializedHeader) + table + random() % (2 * sizeof(BVHInstance));
        damaged[place] = std::uint8_t(random());
        refused += !SerializedStructure{damaged, 5, children}.load(target.get());
    }
    // A new byte may equal the old one, so not every load can fail, but more than a quarter has
    // to.
    EXPECT_GT(refused, 5000);
    for (const auto& neighbour : {before, after}) {
        // Nothing is ever loaded into these two, so a byte other than 0 would come from a write
        // beyond the target.
        const auto* bytes = static_cast<const std::uint8_t*>(neighbour->buffer()->contents());
        EXPECT_EQ(std::count(bytes, bytes + treeBytes, 0), std::ptrdiff_t(treeBytes));
    }
}

}  // namespace
}  // namespace Zarn
