/// Trees over random scenes, built by the driver or by the host, for both versions of the API; then
/// refitted, copied, compacted and written to files. Rays hit what they hit without a tree. `SEED`
/// and `ROUNDS` in the environment ask for others.
#include "tests/raytracing/random_scene.h"

#include <atomic>
#include <cstring>
#include <optional>
#include <thread>

#include "tests/raytracing/structure_encoder.h"
#include "tests/support/setting.h"

namespace Zarn {
namespace {

using Children = StructureEncoder::Children;

// ---- One scene after the other

class RandomScenes : public testing::Test {
protected:
    // The device and queues of a generation are made on the first call and then kept in their
    // slot. That first call writes the slot without a lock, so threads may share this method only
    // for slots that are already filled.
    const StructureMaker& maker(std::uint32_t generation) {
        auto& maker = _makers[generation];
        return maker ? *maker : maker.emplace(generation);
    }

    void playScene(std::uint32_t seed);
    std::uint64_t hits() const { return _hits; }

private:
    /// What becomes of a structure, step by step.
    class Life;

    std::optional<StructureMaker> _makers[std::size(kBvhVersions)];
    std::atomic<std::uint64_t> _hits = 0;
};

// Each step is a lambda over StructureEncoder that run hands to a version 4 or a classic encoder
// and then waits for, so results can be read and scene data changed as soon as run returns.
// Structures and buffers all go into buffers.all, from which either path takes what has to be
// resident; one left out would be missing in later runs.
class RandomScenes::Life {
public:
    Life(const StructureMaker& maker, Random& random, bool isNext)
        : buffers(*maker.device, isNext),
          _maker(maker),
          _random(random),
          _isMixed(!maker.device->buildBVHForRIA()),
          _encodesNext(isNext && !random.oneOf(4)) {}

    Structure build(RandomScene& scene) {
        const auto sizes =
            _maker.device->accelerationStructureSizesWithDescriptor(&scene.descriptor());
        const auto structure = newStructure(sizes.accelerationStructureSize);
        const auto room = buffers.newBuffer(sizes.buildScratchBufferSize);
        run([&](StructureEncoder& encoder) {
            encoder.build(*structure, scene.descriptor(), {room.get()});
        });
        return structure;
    }

    /// Another one, or the same, that is hit like the scene afterwards.
    Structure change(const Structure& structure, RandomScene& scene, const Children* children) {
        const auto size = structure->size();
        const auto other = newStructure(size);
        // Values 3 and 4 both reach the default, so two steps in five are refits, or nothing where
        // the scene was not described for refitting.
        switch (_random.below(5)) {
            case 0:
                run([&](StructureEncoder& encoder) { encoder.copy(*structure, *other); });
                return other;
            case 1: {
                // The CPU has to know the size before it can make the smaller structure, so this
                // takes two runs: one writes the size, the other compacts.
                const auto compact = newStructure(compactedSize(structure));
                run([&](StructureEncoder& encoder) { encoder.compact(*structure, *compact); });
                return compact;
            }
            case 2: {
                const auto file = buffers.newBuffer(size + sizeof(SerializedHeader));
                // The CPU loads through the driver. Where that has a form of its own, the file has
                // to come from a classic encoder. In that case run never changes _encodesNext, so
                // its value here also holds for the run below.
                const bool loadsOnCPU = _random.oneOf(2) && (_isMixed || !_encodesNext);
                run([&](StructureEncoder& encoder) {
                    encoder.serialize(*structure, children, {file.get()});
                    if (!loadsOnCPU) encoder.deserialize(*other, children, {file.get()});
                });
                if (loadsOnCPU) return load(*file, children);
                return other;
            }
            default: {
                if (!(scene.descriptor().usage & TLQAccelerationStructureUsageRefit))
                    return structure;
                const auto target = _random.oneOf(2) ? other : structure;
                // After this move the old structure no longer fits the scene. The caller has to go
                // on with the returned one, which may be the same structure refitted in place.
                scene.move(_random);
                run([&](StructureEncoder& encoder) {
                    encoder.refit(*structure, scene.descriptor(), *target);
                });
                return target;
            }
        }
    }

    SceneBuffers buffers;

private:
    std::uint64_t compactedSize(const Structure& structure) {
        const auto size = buffers.newBuffer(sizeof(std::uint64_t));
        run([&](StructureEncoder& encoder) {
            encoder.writeCompactedSize(*structure, {size.get()});
        });
        return *static_cast<const std::uint64_t*>(size->contents());
    }

    /// In any place of a buffer, where the device allows that.
    Structure newStructure(std::uint64_t size) {
        constexpr std::uint64_t offset = 512;
        Structure structure;
        if (_maker.device->buildBVHForRIA() || _random.oneOf(2)) {
            structure = _maker.device->newAccelerationStructureWithSize(size);
        } else {
            const auto buffer = _maker.device->newBufferWithLength(offset + size, 0);
            structure = _maker.device->newAccelerationStructureWithBuffer(buffer.get(), offset);
        }
        buffers.all.emplace_back(structure->buffer());
        return structure;
    }

    /// Bytes behind those that the file says it has are no part of it.
    Structure load(const GantrelTellanBuffer& file, const Children* children) {
        const auto* const bytes = static_cast<const std::uint8_t*>(file.contents());
        SerializedHeader header;
        std::memcpy(&header, bytes, sizeof header);
        const std::span all(bytes, header.serializedSize);
        auto structure =
            children
                ? _maker.device->deserializeInstanceAccelerationStructureFromBytes(all, *children,
                                                                                   nullptr)
                : _maker.device->deserializePrimitiveAccelerationStructureFromBytes(all, nullptr);
        // A failed load hands null to playScene, whose loop ends on HasFailure before anything
        // uses it.
        EXPECT_TRUE(structure);
        if (structure) buffers.all.emplace_back(structure->buffer());
        return structure;
    }

    template <class Encode>
    void run(Encode encode) {
        // Where both encoders yield the same form, each run chooses anew, so what one has built
        // may be copied or refitted by the other.
        if (_isMixed && buffers.isNext) _encodesNext = !_random.oneOf(4);
        _encodesNext ? _maker.runNext(buffers.all, encode) : runClassic(encode);
    }

    template <class Encode>
    void runClassic(Encode encode) {
        const auto buffer = _maker.queue->commandBuffer();
        const auto encoder = buffer->accelerationStructureCommandEncoder();
        ASSERT_TRUE(encoder);
        // Addresses tell nobody what has to be resident.
        for (const auto& used : buffers.all) {
            if (buffers.isNext) encoder->useResource(used.get(), 3);
        }
        ClassicEncoder commands(*encoder);
        encode(commands);
        encoder->endEncoding();
        buffer->commit();
        buffer->waitUntilCompleted();
        if (buffer->error()) ADD_FAILURE() << buffer->error()->description;
    }

    const StructureMaker& _maker;
    Random& _random;
    /// Encoders of version 4 are always the host's. Where the driver builds too, it has another
    /// form and loads no file of the host's.
    const bool _isMixed;
    bool _encodesNext;
};

// One generator decides everything from the device to the rays, and Life draws from it too. A seed
// therefore repeats the whole scene, as long as the order of draws stays the same; a draw added in
// the middle changes what the seeds stand for.
void RandomScenes::playScene(std::uint32_t seed) {
    Random random(seed);
    const auto generation = random.oneOf(2) ? 0 : 1 + random.below(5);
    const auto& maker = this->maker(generation);
    Life life(maker, random, random.oneOf(2));
    const auto most = random.oneOf(10) ? 30000u : 3000u;
    // A power of two changes only the exponent, so scaling by it stays exact. Floats end just
    // below 2 to the 128th, which leaves coordinates a factor of 32 above this magnitude.
    const float magnitude = random.oneOf(10) ? 0x1p123f : 1;

    std::vector<std::unique_ptr<RandomScene>> scenes;
    std::vector<Structure> structures;
    const auto add = [&](std::unique_ptr<RandomScene> scene) {
        // The scene is built before it is moved from, which empties the pointer. Both lists grow
        // together, so an index means the same scene in each.
        structures.push_back(life.build(*scene));
        scenes.push_back(std::move(scene));
    };
    const bool hasInstances = magnitude == 1 && random.oneOf(3);
    const auto children = hasInstances ? 1 + random.below(3) : 0;
    for (std::uint32_t i = 0; i < children; ++i) {
        add(std::make_unique<PrimitiveScene>(life.buffers, random, PrimitiveScene::Limits{30}));
    }
    Children listed;
    std::vector<SceneChild> known;
    for (std::uint32_t i = 0; i < children; ++i) {
        // These bare pointers stay valid because structures holds the references, and the steps
        // below replace only its last element, never a child.
        listed.push_back(structures[i].get());
        known.push_back({scenes[i].get(), structures[i]});
    }
    if (hasInstances) {
        add(std::make_unique<InstanceScene>(life.buffers, random, known, most));
    } else {
        add(std::make_unique<PrimitiveScene>(life.buffers, random,
                                             PrimitiveScene::Limits{most, magnitude}));
    }

    for (auto steps = random.below(4); steps > 0 && !HasFailure(); --steps) {
        structures.back() =
            life.change(structures.back(), *scenes.back(), hasInstances ? &listed : nullptr);
    }
    if (HasFailure()) return;
    // Instances name their children by resource index, so the reader needs this way back to memory
    // and address. An index that belongs to none of the scene's structures throws.
    const TreeReader reader(structures.back()->memory(), [&](std::uint32_t index) {
        for (const auto& structure : structures) {
            if (structure->resourceIndex() == index) {
                return TreeReader::Child{structure->memory(), structure->gpuAddress()};
            }
        }
        throw std::domain_error("an instance of nothing");
    });
    for (auto ray : someRays(40)) {
        // With origin and direction scaled alike, distances along the ray stay what they are at
        // magnitude 1: (p*m - o*m) / (d*m) = (p - o) / d.
        for (auto& coordinate : ray.origin) coordinate *= magnitude;
        for (auto& coordinate : ray.direction) coordinate *= magnitude;
        ray.time = random.below(8) / 7.0;
        const auto expected = scenes.back()->nearest(ray);
        ASSERT_EQ(reader.nearest(ray).order(), expected.order());
        _hits += expected.distance != std::numeric_limits<double>::infinity();
    }
}

TEST_F(RandomScenes, AreHitAsWithoutATree) {
    const auto seed = setting("SEED", 1), rounds = setting("ROUNDS", 60);
    for (auto round = seed; round < seed + rounds; ++round) {
        playScene(round);
        // The message names the seed, so that SEED with this number and ROUNDS=1 plays the failing
        // scene alone.
        ASSERT_FALSE(HasFailure()) << "SEED=" << round;
    }
    // Misses on both sides compare equal too. More than 4 of the 40 rays of a round have to hit on
    // average, or more than 240 of 2400 in 60 rounds, so the test cannot pass on empty space.
    EXPECT_GT(hits(), rounds * 4ull);
}

using RandomScenesThreads = RandomScenes;

TEST_F(RandomScenesThreads, ShareDevicesAndQueues) {
    // With every slot filled beforehand, the threads below only read them.
    for (std::uint32_t generation = 0; generation < std::size(kBvhVersions); ++generation) {
        maker(generation);
    }
    const auto seed = setting("SEED", 1), rounds = setting("ROUNDS", 60) / 10;
    std::vector<std::thread> threads;
    for (std::uint32_t first = 0; first < 4; ++first) {
        threads.emplace_back([&, first] {
            // Each thread has its own run of seeds. With the defaults, a start of 1 and 6 rounds,
            // the first plays 1 to 6 and the last 19 to 24.
            for (std::uint32_t i = 0; i < rounds; ++i) playScene(seed + first * rounds + i);
        });
    }
    for (auto& thread : threads) thread.join();
}

}  // namespace
}  // namespace Zarn
