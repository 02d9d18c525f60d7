/// Many commands in each encoder, on the same few structures, files and scratch memory: whatever
/// the GPU does side by side, the outcome is that of one command after the other. `SEED` and
/// `ROUNDS` in the environment ask for others.
#include <chrono>
#include <cstring>
#include <memory>
#include <optional>
#include <thread>

#include "tests/raytracing/random_scene.h"
#include "tests/raytracing/structure_encoder.h"
#include "tests/support/setting.h"
#include "tests/support/small_lists.h"

namespace Zarn {
namespace {

/// Of each scene there are several, which differ in where everything is. The GPU copies the others
/// into the last one.
constexpr std::uint32_t poseCount = 4, live = poseCount - 1;

/// What a structure or a file holds, by poses.
struct Tree {
    // The pose that the tree was built from, the pose whose shapes rays meet, and the pose whose
    // primitive data it holds. They part ways with refits: built from pose 2 and refitted to the
    // vertices of pose 1 alone, a tree of generation 0 is {2, 1, 2}.
    std::uint32_t grown, hit, data;
    std::uint32_t children;  ///< how often those had changed
};

// Pairs the real structure with what it should contain once the GPU is done. The second part is
// updated while commands are encoded, and stays empty until something has been written there.
struct Slot {
    Structure structure;
    std::optional<Tree> tree;
};
struct File {
    Ref<GantrelTellanBuffer> buffer;
    std::optional<Tree> tree;
};

// One scene in all its poses, with the structures and files that its commands work on. Commands
// stay within a subject, since its structures are large enough for each of its poses and no others
// are promised to fit.
struct Subject {
    const StructureEncoder::Children* children;  ///< of instances
    std::vector<std::unique_ptr<RandomScene>> poses = {};
    std::size_t firstBuffer = 0, buffersOfPose = 0;
    std::uint32_t livePose = 0;
    std::vector<Slot> slots = {};
    // Has no entry for the live pose. That pose holds a copy of an earlier one, and present()
    // turns it into that one before it is recorded in a tree.
    std::vector<File> files = {};
    std::uint64_t usedSizes[live] = {};

    /// What the pose's buffers hold when the GPU gets there.
    std::uint32_t present(std::uint32_t pose) const { return pose == live ? livePose : pose; }
};

/// What the first structure of a subject stands for, to those that place it.
class PlacedScene final : public RandomScene {
public:
    // Keeps a reference, so the subject must stay at its address for as long as this scene is
    // used.
    explicit PlacedScene(const Subject& subject) : _subject(subject) {}
    TLQAccelerationStructureDescriptor& descriptor() override { return now().descriptor(); }
    // The child moves when commands change its structure, not when the scene of instances picks
    // new places.
    void move(Random&) override {}
    Hit nearest(const Ray& ray) const override { return now().nearest(ray); }

private:
    // Looks up the pose at each call, so the answer follows whatever was last encoded into the
    // first slot. That slot must hold a tree, which measure() sees to before any rays are asked
    // for.
    RandomScene& now() const { return *_subject.poses[_subject.slots[0].tree->hit]; }

    const Subject& _subject;
};

// Encodes random commands and keeps a model of what each structure must hold if they ran one after
// the other. The constructor makes scenes and measures trees, play() encodes and waits, and
// check() then compares memory with the model.
class Playground {
public:
    explicit Playground(std::uint32_t seed);
    WeakRef<ZarnFenworDevice> device() const { return _maker.device; }
    void play();
    /// Answers how many rays have hit something.
    std::uint32_t check();

private:
    // ---- Scenes

    template <class Make>
    void addSubject(const StructureEncoder::Children* children, Make make);
    Structure newStructure(std::uint64_t size);
    void measure(Subject& subject);

    // ---- Commands

    template <class Encode>
    void run(Encode encode);
    void wait();
    void copyPoses(GantrelTellanCommandBuffer& commands);
    void encodeAny(StructureEncoder& encoder);
    void build(StructureEncoder& encoder, const Subject& subject, Slot& to);
    void refit(StructureEncoder& encoder, const Subject& subject, const Slot& from, Slot& to);
    void copyThroughOthers(StructureEncoder& encoder, const Subject& subject, const Slot& from,
                           Slot& to);
    void askForSize(StructureEncoder& encoder, const Subject& subject, const Slot& slot,
                    const File& file);
    void hold(Slot& slot, const Tree& tree);

    // ----

    void check(const Subject& subject, const Slot& slot);
    template <class T>
    T& anyOf(std::vector<T>& all) {
        return all[_random.below(std::uint32_t(all.size()))];
    }

    // The order of these members matters: the generation is drawn from the random numbers, the
    // maker is created for that generation, and the buffers need the maker's device.
    const SmallLists _lists{512};
    Random _random;
    // Either 0 or one of 1 to 5.
    const std::uint32_t _generation = _random.oneOf(3) ? 0 : 1 + _random.below(5);
    const StructureMaker _maker{_generation};
    SceneBuffers _buffers{*_maker.device, _generation == 0 && _random.oneOf(2)};
    Ref<_TLQHeap> _heap;
    std::vector<Subject> _subjects;
    std::vector<PlacedScene> _placed;
    StructureEncoder::Children _children;  ///< the first structure of each subject
    // Counts the writes to structures that instances refer to. A tree of instances remembers the
    // count at its making, and by that check() knows whether it is outdated.
    std::uint32_t _childChanges = 0, _hits = 0;
    std::uint64_t _scratchBytes = 0;
    Ref<GantrelTellanBuffer> _scratch, _sizes;
    std::vector<std::uint64_t> _expectedSizes;
    std::vector<Ref<GantrelTellanBuffer>> _garbage;  ///< where something was dropped, perhaps
    std::vector<Ref<GantrelTellanCommandBuffer>> _committed;
};

// ---- Scenes

Playground::Playground(std::uint32_t seed) : _random(seed) {
    constexpr std::uint64_t ownMemory = 65536;  // smaller buffers share theirs
    if (_random.oneOf(3)) _buffers.shortest = ownMemory;
    TLQHeapDescriptor heap;
    heap.size = 1 << 20;
    heap.setStorageMode(TLQStorageModePrivate);
    heap.setHazardTrackingMode(TLQHazardTrackingModeTracked);
    _heap = _maker.device->newHeapWithDescriptor(&heap);
    _sizes = _buffers.newBuffer(4096);

    const auto kinds = 1 + _random.below(3);
    // Each PlacedScene refers to a subject in this vector. Room for the kinds and the one subject
    // of instances is made at once, so that adding that last subject does not move the others.
    _subjects.reserve(kinds + 1);
    for (std::uint32_t i = 0; i < kinds; ++i) {
        const PrimitiveScene::Limits limits{_random.oneOf(30) ? 30000u : 200u};
        addSubject(nullptr, [&](Random& random) {
            return std::make_unique<PrimitiveScene>(_buffers, random, limits);
        });
    }
    if (_random.oneOf(2)) {
        std::vector<SceneChild> placed;
        // The children below keep pointers to these elements, which would dangle if the vector
        // grew.
        _placed.reserve(kinds);
        for (std::uint32_t i = 0; i < kinds; ++i) {
            const auto& structure = _subjects[i].slots[0].structure;
            placed.push_back({&_placed.emplace_back(_subjects[i]), structure});
            _children.push_back(structure.get());
        }
        addSubject(&_children, [&](Random& random) {
            return std::make_unique<InstanceScene>(_buffers, random, placed, 40);
        });
    }
    // Three areas, one behind the other, so that builds can use different ones side by side. The
    // size is known once all subjects have been added.
    _scratch = _buffers.newBuffer(3 * _scratchBytes);
    // Goes in order, so that the children hold trees before the instances, which come last, are
    // built on them.
    for (auto& subject : _subjects) measure(subject);
}

// Makes the poses of a scene, then structures and files large enough for the largest pose. It also
// raises the scratch size that the constructor allocates afterwards.
template <class Make>
void Playground::addSubject(const StructureEncoder::Children* children, Make make) {
    constexpr std::uint64_t scratchUnit = 256;
    auto& subject = _subjects.emplace_back(Subject{children});
    subject.firstBuffer = _buffers.all.size();
    // Each pose is made from the same random state and so has the same counts and the same buffers
    // in the same order. Only move() below, which goes on drawing, makes them differ. Copying one
    // pose over another relies on this.
    const auto same = _random;
    for (std::uint32_t i = 0; i < poseCount; ++i) {
        _random = same;
        subject.poses.push_back(make(_random));
    }
    // With 8 new buffers each of the 4 poses has 2, and those of pose 3 start at firstBuffer + 6.
    // This must be worked out before structures and files add buffers of their own.
    subject.buffersOfPose = (_buffers.all.size() - subject.firstBuffer) / poseCount;
    std::uint64_t size = 0;
    for (const auto& pose : subject.poses) {
        pose->move(_random);
        const auto sizes =
            _maker.device->accelerationStructureSizesWithDescriptor(&pose->descriptor());
        size = std::max(size, sizes.accelerationStructureSize);
        // Rounds up to a multiple of 256, always adding something: 1000 becomes 1024 and 1024
        // becomes 1280. The second and third scratch areas thus start at multiples of 256 as well.
        _scratchBytes =
            std::max(_scratchBytes, (sizes.buildScratchBufferSize / scratchUnit + 1) * scratchUnit);
    }
    for (auto count = 2 + _random.below(3); count > 0; --count) {
        subject.slots.push_back({newStructure(size), {}});
    }
    for (int i = 0; i < 2; ++i) {
        subject.files.push_back({_buffers.newBuffer(size + sizeof(SerializedHeader)), {}});
    }
}

// Tries the heap, then a place within a buffer, then the device itself, so that structures share
// memory in different ways. A heap that has no room left answers with nothing, and the next way is
// tried.
Structure Playground::newStructure(std::uint64_t size) {
    constexpr std::uint64_t offset = 512;
    Structure structure;
    if (_random.oneOf(3)) structure = _heap->newAccelerationStructureWithSize(size);
    if (!structure && !_maker.device->buildBVHForRIA() && _random.oneOf(2)) {
        structure = _maker.device->newAccelerationStructureWithBuffer(
            _maker.device->newBufferWithLength(offset + size, 0).get(), offset);
    }
    if (!structure) structure = _maker.device->newAccelerationStructureWithSize(size);
    _buffers.all.emplace_back(structure->buffer());
    return structure;
}

/// How large the tree of each pose becomes. In the end, the first slot holds the first one.
void Playground::measure(Subject& subject) {
    auto& slot = subject.slots[0];
    // Runs down from pose 2 to 0, so that the slot ends with pose 0, as the model says below.
    for (auto pose = live; pose-- > 0;) {
        run([&](StructureEncoder& encoder) {
            encoder.build(*slot.structure, subject.poses[pose]->descriptor(), {_scratch.get()});
        });
        // The header is read by the CPU, so the build has to be finished.
        wait();
        subject.usedSizes[pose] = TreeReader(slot.structure->memory()).header().usedSize;
    }
    hold(slot, {0, 0, 0, _childChanges});
    subject.livePose = 0;
    // Gives the live pose the contents of pose 0 to match livePose. Until now it had shapes of its
    // own, or those that run() had copied there. Nothing is running on the GPU at this point, so
    // the CPU may write.
    for (std::size_t i = 0; i < subject.buffersOfPose; ++i) {
        const auto& from = _buffers.all[subject.firstBuffer + i];
        const auto& to = _buffers.all[subject.firstBuffer + live * subject.buffersOfPose + i];
        std::memcpy(to->contents(), from->contents(), from->length());
    }
}

// ---- Commands

/// In version 4 the test waits for each encoder.
template <class Encode>
void Playground::run(Encode encode) {
    // Takes the list of all buffers, which is why newStructure() adds those of structures to it.
    if (_buffers.isNext) return _maker.runNext(_buffers.all, encode);
    const auto commands = _committed.emplace_back(_maker.queue->commandBuffer());
    // The callback runs once for each encoder, so it has to bear being called up to three times.
    // Commands that draw random numbers differ each time.
    for (auto encoders = 1 + _random.below(3); encoders > 0; --encoders) {
        // Comes before the next encoder is opened, since the copy opens one of its own on the same
        // command buffer. Commands encoded from here on see the new pose.
        if (_random.oneOf(2)) copyPoses(*commands);
        const auto encoder = commands->accelerationStructureCommandEncoder();
        ClassicEncoder structures(*encoder);
        encode(structures);
        encoder->endEncoding();
    }
    commands->commit();
}

// Must come before the CPU looks at structures or sizes. A failed command buffer is reported, and
// the others are still waited for.
void Playground::wait() {
    for (const auto& commands : _committed) {
        commands->waitUntilCompleted();
        if (commands->error()) ADD_FAILURE() << commands->error()->description;
    }
    _committed.clear();
}

void Playground::copyPoses(GantrelTellanCommandBuffer& commands) {
    const auto encoder = commands.blitCommandEncoder();
    auto& subject = anyOf(_subjects);
    // Picks one of poses 0 to 2, so the live pose is not copied onto itself.
    subject.livePose = _random.below(live);
    for (std::size_t i = 0; i < subject.buffersOfPose; ++i) {
        const auto of = [&](std::uint32_t pose) {
            return _buffers.all[subject.firstBuffer + pose * subject.buffersOfPose + i].get();
        };
        encoder->copyFromBuffer(of(subject.livePose), 0, of(live), 0, of(live)->length());
    }
    encoder->endEncoding();
}

// Encodes one command and notes its effect on the model at once. Commands whose source holds
// nothing yet are left out. Of eight draws two are builds, two are refits, and the rest copy,
// write or read a file, or ask for a size.
void Playground::encodeAny(StructureEncoder& encoder) {
    auto& subject = anyOf(_subjects);
    auto &from = anyOf(subject.slots), &to = anyOf(subject.slots);
    auto& file = anyOf(subject.files);
    const StructureEncoder::Place place{file.buffer.get()};
    switch (_random.below(8)) {
        case 0:
        case 1:
            return build(encoder, subject, to);
        case 2:
        case 3:
            // Both slots may be the same, which is a refit in place.
            if (from.tree) refit(encoder, subject, from, to);
            return;
        case 4:
            // Unlike a refit, a copy needs two different structures.
            if (!from.tree || &from == &to) return;
            _random.oneOf(2) ? encoder.copy(*from.structure, *to.structure)
                             : encoder.compact(*from.structure, *to.structure);
            return hold(to, *from.tree);
        case 5:
            if (!from.tree) return;
            encoder.serialize(*from.structure, subject.children, place);
            // A file is not the child of anything, so it takes the tree without hold() and its
            // counting.
            file.tree = from.tree;
            return;
        case 6:
            if (!file.tree) return;
            encoder.deserialize(*to.structure, subject.children, place);
            return hold(to, *file.tree);
        default:
            if (from.tree && _random.oneOf(2)) return copyThroughOthers(encoder, subject, from, to);
            return askForSize(encoder, subject, from, file);
    }
}

void Playground::build(StructureEncoder& encoder, const Subject& subject, Slot& to) {
    // The build is given the live pose's own descriptor, but the tree is noted under the pose
    // whose contents lie there. Number 3 therefore does not get into a tree.
    const auto pose = _random.below(poseCount), present = subject.present(pose);
    encoder.build(*to.structure, subject.poses[pose]->descriptor(),
                  {_scratch.get(), _random.below(3) * _scratchBytes});
    hold(to, {present, present, present, _childChanges});
}

void Playground::refit(StructureEncoder& encoder, const Subject& subject, const Slot& from,
                       Slot& to) {
    constexpr std::uint64_t vertices = TLQAccelerationStructureRefitOptionVertexData,
                            data = TLQAccelerationStructureRefitOptionPerPrimitiveData;
    const auto pose = _random.below(poseCount), present = subject.present(pose);
    auto& descriptor = subject.poses[pose]->descriptor();
    if (!(descriptor.usage & TLQAccelerationStructureUsageRefit)) return;
    // Either all bits or a number from 0 to 3, so a refit that is asked to renew nothing occurs
    // too.
    const auto options = _random.oneOf(2) ? ~0ull : _random.below(4);
    encoder.refit(*from.structure, descriptor, *to.structure, options);
    // Starts from what the source holds, so whatever the options leave out is carried over. The
    // pose that the tree was grown from stays as well, and with it the used size.
    auto tree = *from.tree;
    if (subject.children) tree.children = _childChanges;
    // Instances take their new places whatever the options say.
    if (subject.children || options & vertices) tree.hit = present;
    // The driver's builder copies data with any refit.
    if (options & data || (_generation && options & vertices)) tree.data = present;
    hold(to, tree);
}

/// The application drops them at once, and their memory may belong to others then.
void Playground::copyThroughOthers(StructureEncoder& encoder, const Subject& subject,
                                   const Slot& from, Slot& to) {
    if (_buffers.isNext) return;  // there, that is the application's fault
    auto& device = *_maker.device;
    const auto size = from.structure->size(), fileSize = size + sizeof(SerializedHeader);
    if (_random.oneOf(2)) {
        // Lives to the end of this block, while the commands that use it have not even been
        // committed. Its memory has to last until the GPU is done all the same.
        const auto other = device.newAccelerationStructureWithSize(size);
        encoder.copy(*from.structure, *other);
        encoder.copy(*other, *to.structure);
    } else {
        const auto file = device.newBufferWithLength(fileSize, 0);
        encoder.serialize(*from.structure, subject.children, {file.get()});
        encoder.deserialize(*to.structure, subject.children, {file.get()});
    }
    // Asks for the same sizes again right away, to be given the dropped memory if it was released
    // too early. The bytes written here would then spoil the copy, and check() would notice.
    for (const auto bytes : {size, fileSize}) {
        const auto& garbage = _garbage.emplace_back(device.newBufferWithLength(bytes, 0));
        std::memset(garbage->contents(), 0xEE, bytes);
    }
    hold(to, *from.tree);
}

void Playground::askForSize(StructureEncoder& encoder, const Subject& subject, const Slot& slot,
                            const File& file) {
    // Each answer takes eight bytes, and the next place moves on only when an answer is expected.
    // play() encodes at most 3 * 3 * 12 = 108 random commands, well below the 512 answers that fit
    // into 4096 bytes.
    const StructureEncoder::Place place{_sizes.get(), _expectedSizes.size() * 8};
    if (slot.tree && _random.oneOf(2)) {
        encoder.writeCompactedSize(*slot.structure, place);
        // Sizes go by the pose that the tree was grown from, as a refit changes what a tree holds
        // but not how large it is.
        _expectedSizes.push_back(subject.usedSizes[slot.tree->grown]);
    } else if (slot.tree) {
        encoder.writeSerializedSize(*slot.structure, place);
        _expectedSizes.push_back(subject.usedSizes[slot.tree->grown] + sizeof(SerializedHeader));
    } else if (file.tree) {
        encoder.writeDeserializedSize({file.buffer.get()}, place);
        // The size is that of the structure which the file turns into, so the header of the file
        // is not added.
        _expectedSizes.push_back(subject.usedSizes[file.tree->grown]);
    }
}

// Everything that writes to a structure has to pass through here, or trees of instances above it
// would still count as current.
void Playground::hold(Slot& slot, const Tree& tree) {
    slot.tree = tree;
    for (const auto* const child : _children) _childChanges += child == slot.structure.get();
}

void Playground::play() {
    // Up to three command buffers are committed without waiting in between, so commands of
    // different buffers may overlap on the GPU too.
    for (auto buffers = 1 + _random.below(3); buffers > 0; --buffers) {
        run([&](StructureEncoder& encoder) {
            for (auto commands = 1 + _random.below(12); commands > 0; --commands) {
                encodeAny(encoder);
            }
        });
    }
    // Instances whose children have changed since cannot be checked.
    if (auto& last = _subjects.back(); last.children) {
        run([&](StructureEncoder& encoder) { build(encoder, last, last.slots[0]); });
    }
    wait();
}

// ---- The outcome

std::uint32_t Playground::check() {
    const auto* const sizes = static_cast<const std::uint64_t*>(_sizes->contents());
    EXPECT_TRUE(std::equal(_expectedSizes.begin(), _expectedSizes.end(), sizes));
    for (const auto& subject : _subjects) {
        for (const auto& slot : subject.slots) {
            // A tree of instances that is older than the last change of a child refers to boxes
            // and shapes that are no longer there, so it is passed over.
            if (!slot.tree || (subject.children && slot.tree->children != _childChanges)) continue;
            check(subject, slot);
        }
    }
    return _hits;
}

void Playground::check(const Subject& subject, const Slot& slot) {
    const TreeReader reader(slot.structure->memory(), [&](std::uint32_t index) {
        for (const auto* const child : _children) {
            if (child->resourceIndex() == index) {
                return TreeReader::Child{child->memory(), child->gpuAddress()};
            }
        }
        // An index that belongs to none of the children means that the tree's contents are broken,
        // and reading on would make no sense.
        throw std::domain_error("an instance of nothing");
    });
    // A tree that was copied or read from a file must carry the identifier of the structure it now
    // lies in, not that of its source.
    EXPECT_EQ(reader.header().uniqueIdentifier,
              slot.structure->accelerationStructureUniqueIdentifier());
    // The cast gives null for scenes of instances, which have no primitive data to compare. The
    // pose is that of the data, which may differ from the one that rays meet.
    if (const auto* const primitives =
            dynamic_cast<const PrimitiveScene*>(subject.poses[slot.tree->data].get())) {
        EXPECT_TRUE(primitives->isDataIn(slot.structure->memory()));
    }
    for (auto ray : someRays(20)) {
        ray.time = _random.below(8) / 7.0;
        // For instances this goes through PlacedScene to whatever pose each child holds now, which
        // is why outdated trees are skipped before.
        const auto expected = subject.poses[slot.tree->hit]->nearest(ray);
        ASSERT_EQ(reader.nearest(ray).order(), expected.order());
        _hits += expected.distance != std::numeric_limits<double>::infinity();
    }
}

TEST(RandomCommands, HaveTheOutcomeOfOneAfterTheOther) {
    const auto seed = setting("SEED", 1), rounds = setting("ROUNDS", 60);
    std::uint64_t hits = 0;
    for (auto round = seed; round < seed + rounds; ++round) {
        // Held by pointer so that it can be destroyed within the round, before the device is
        // checked.
        auto playground = std::make_unique<Playground>(round);
        playground->play();
        hits += playground->check();
        // A weak reference, taken before the playground goes. It does not keep the device alive,
        // so its expiry shows that nobody else does.
        const auto device = playground->device();
        playground = nullptr;
        // Whoever has worked last lets go of it a moment later.
        constexpr int patience = 20000;  // milliseconds
        for (int i = 0; i < patience && !device.expired(); ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        EXPECT_TRUE(device.expired());
        // Stops at the first round that fails and names its number. With that as SEED and ROUNDS=1
        // the same round runs alone.
        ASSERT_FALSE(testing::Test::HasFailure()) << "SEED=" << round;
    }
    // The rounds must average more than four hits, more than 240 for 60 rounds, so that the
    // comparisons are not mostly between misses.
    EXPECT_GT(hits, rounds * 4ull);
}

}  // namespace
}  // namespace Zarn
