/*
 * Turns descriptors and ranges into commands for one compute program that works on acceleration
 * structures. A `Shape` works out what a tree will hold, which gives both the size told to
 * applications and the plan told to the GPU. A command is put together in `Arguments`: its fields
 * on the CPU, its lists and records directly in a buffer behind the place of the command. Whatever
 * a command refers to is announced to the encoder through `use` as its address is taken. In the
 * end `launch` copies the command to the front of the buffer and hands that to the encoder.
 */
#include "platform/gantrel/structure_builder.h"

#include <algorithm>
#include <cstring>

#include "driver/hardware/driver_slots.h"
#include "platform/gantrel/device.h"
#include "platform/gantrel/structure_program.h"
#include "platform/gpu/bvh_geometry.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"

using Builder = GantrelStructureBuilder;
using InstanceDescriptor = TLQInstanceAccelerationStructureDescriptor;
using PrimitiveDescriptor = TLQPrimitiveAccelerationStructureDescriptor;
using platform::gpu::BVHChildren;
using platform::gpu::BVHStructurePlan;
using platform::gpu::counted;
using platform::gpu::strideOr;
using Zarn::BVHLeafKind;
using Zarn::BVHVersion;

// ---- The program

GantrelStructureProgram::GantrelStructureProgram() = default;
GantrelStructureProgram::~GantrelStructureProgram() = default;

// The pipeline is created on first use and shared afterwards; the lock keeps two threads from both
// creating it. When creation yields null, nothing is remembered and the next call tries again, so
// callers have to check for null.
Ref<_TLQComputePipelineState> GantrelStructureProgram::pipeline(GantrelTellanDevice& device) {
    std::lock_guard lock(_lock);
    if (_pipeline) return _pipeline;
    TLQComputePipelineDescriptor descriptor;
    descriptor.computeFunction = platform::make<_TLQFunction>(platform::FunctionDescription{
        .name = "acceleration structures",
        .buffers = {platform::gpu::bvhCommandSlot, Zarn::ComputeSlot::accelerationStructures},
        .runs = platform::gpu::runBVHCommand});
    _pipeline = device.newComputePipelineStateWithDescriptor(&descriptor);
    return _pipeline;
}

// ---- What a tree will hold

namespace {

// Leaf counts are clamped to one more than this before any arithmetic. That keeps them small
// enough to multiply, yet still recognisable as too many.
constexpr std::uint64_t mostLeaves = 1 << 30;
/// Too much stays too much for every memory, whatever is added to it.
constexpr std::uint64_t mostBytes = 1ull << 60;

bool isMoving(const InstanceDescriptor& descriptor) {
    return descriptor.instanceDescriptorType == TLQInstanceDescriptorTypeMotion ||
           descriptor.instanceDescriptorType == TLQInstanceDescriptorTypeIndirectMotion;
}
// Type 0 is a matrix of 48 bytes; any other type counts as components of 64 bytes.
// `describeMotion` uses the same size for the stride, so the room in the plan and the layout told
// to the program agree.
std::uint32_t transformBytes(const InstanceDescriptor& descriptor) {
    constexpr std::uint32_t matrixBytes = 48, componentBytes = 64;
    return descriptor.motionTransformType == 0 ? matrixBytes : componentBytes;
}

// Derived from a descriptor alone, without any memory or device. `structureSize` and `describe`
// both go through it, which keeps the size that was promised in step with the plan that is
// launched.
struct Shape {
    explicit Shape(const TLQAccelerationStructureDescriptor& descriptor);

    BVHStructurePlan plan{};
    BVHLeafKind restingKind = BVHLeafKind::triangles;
    std::uint64_t leaves;

private:
    void addInstances(const InstanceDescriptor& descriptor);
    void addPrimitives(const PrimitiveDescriptor& descriptor);
    void addKeyframes(const PrimitiveDescriptor& descriptor);
};

Shape::Shape(const TLQAccelerationStructureDescriptor& descriptor)
    : leaves(std::min(descriptor.primitiveCount(), mostLeaves + 1)) {
    plan.version = BVHVersion::fromRaw(Zarn::kBvhVersions[0]);
    if (const auto* primitives = dynamic_cast<const PrimitiveDescriptor*>(&descriptor)) {
        addPrimitives(*primitives);
    } else if (const auto* instances = dynamic_cast<const InstanceDescriptor*>(&descriptor)) {
        addInstances(*instances);
    }
}

void Shape::addInstances(const InstanceDescriptor& descriptor) {
    plan.version.set<BVHVersion::Instances>().set<BVHVersion::Motion>(isMoving(descriptor));
    restingKind = BVHLeafKind::instances;
    if (!isMoving(descriptor)) return;
    plan.motionTransformBytes =
        std::uint64_t(counted(descriptor.motionTransformCount)) * transformBytes(descriptor);
}

void Shape::addPrimitives(const PrimitiveDescriptor& descriptor) {
    const auto keyframes = std::max<std::uint64_t>(counted(descriptor.motionKeyframeCount), 1);
    std::uint64_t controlPoints = 0;
    for (const auto& geometry : descriptor.geometryDescriptors) {
        const auto* const shape = geometry.get();
        // Triangles are the default and have no case of their own. A geometry of boxes or curves
        // changes the kind for the whole tree, and a later triangle geometry doesn't change it
        // back.
        if (dynamic_cast<const TLQAccelerationStructureBoundingBoxGeometryDescriptor*>(shape)) {
            restingKind = BVHLeafKind::boxes;
        } else if (const auto* curves =
                       dynamic_cast<const TLQAccelerationStructureCurveGeometryDescriptor*>(
                           shape)) {
            restingKind = BVHLeafKind::curves;
            // Each keyframe brings its own control points: 100 points with 3 keyframes count as
            // 300.
            controlPoints += counted(curves->controlPointCount) * keyframes;
        }
        if (shape->primitiveDataElementSize == 0) continue;
        const auto bytes = std::min(platform::gpu::primitiveDataBytes(*shape), mostBytes);
        // Both summands are at most 2^60, so the sum can't overflow before it is clamped again.
        plan.dataBytes = std::min(plan.dataBytes + bytes, mostBytes);
    }
    // More control points than 32 bits can count make the leaf count too large, because that is
    // what `structureSize` looks at. `addKeyframes` multiplies by at least 1 afterwards, so it
    // can't undo this.
    if (controlPoints > ~0u) leaves = mostLeaves + 1;
    plan.controlPointCount = counted(controlPoints);
    plan.geometryCount = counted(descriptor.geometryDescriptors.size());
    if (keyframes > 1 && platform::gpu::hasMovingGeometries(descriptor)) addKeyframes(descriptor);
}

void Shape::addKeyframes(const PrimitiveDescriptor& descriptor) {
    plan.version.set<BVHVersion::Motion>();
    plan.keyframes = counted(descriptor.motionKeyframeCount);
    plan.startTime = descriptor.motionStartTime;
    plan.endTime = descriptor.motionEndTime;
    plan.startBorderMode = descriptor.motionStartBorderMode;
    plan.endBorderMode = descriptor.motionEndBorderMode;
    // There is one leaf for each primitive in each interval between keyframes: 1000 primitives
    // with 3 keyframes give 2000 leaves. The caller has checked for more than one keyframe, so the
    // factor is at least 1.
    leaves *= plan.keyframes - 1;
}

}  // namespace

std::uint64_t Builder::structureSize(const Descriptor& descriptor) {
    const Shape shape(descriptor);
    if (shape.leaves > mostLeaves) return 0;
    const bool moves = shape.plan.version.get<BVHVersion::Motion>();
    // Adding 1 turns a resting kind into its moving one. This relies on `BVHLeafKind` listing each
    // moving kind directly behind the resting kind, so new kinds have to be added in pairs. The
    // leaf count fits 32 bits because larger ones have returned above.
    return platform::gpu::structureBytes(shape.plan,
                                         BVHLeafKind(std::uint32_t(shape.restingKind) + moves),
                                         std::uint32_t(shape.leaves));
}

// ---- What a launch is told

/// A command, and behind it in the same memory what it refers to.
class Builder::Arguments {
public:
    // `more` must cover everything that `reserve` hands out later. The version set here is the one
    // that commands without a descriptor keep, since `describe` replaces the plan.
    Arguments(GantrelTellanDevice& device, Command::Kind kind, std::uint64_t more = 0)
        : buffer(device.newBufferWithLength(sizeof(Command) + more, 0)) {
        command.kind = kind;
        command.plan.version = BVHVersion::fromRaw(Zarn::kBvhVersions[0]);
    }
    /// False without memory.
    explicit operator bool() const { return bool(buffer); }

    struct Room {
        std::uint8_t* cpu;
        std::uint64_t gpu;
    };
    // Hands out memory from front to back, starting behind the command, and checks no limit. It
    // reads the buffer's address, so callers first test whether there is a buffer at all.
    Room reserve(std::uint64_t bytes) {
        const auto place = std::exchange(_end, _end + bytes);
        return {static_cast<std::uint8_t*>(buffer->contents()) + place,
                buffer->gpuAddress() + place};
    }
    template <class T>
    std::uint64_t copyOf(const std::vector<T>& elements) {
        const auto room = reserve(elements.size() * sizeof(T));
        std::copy_n(elements.begin(), elements.size(), reinterpret_cast<T*>(room.cpu));
        return room.gpu;
    }

    Command command;
    const Ref<GantrelTellanBuffer> buffer;

private:
    std::uint64_t _end = sizeof(Command);
};

namespace {

// An address of 8 bytes and an index of 4, so 12 bytes for each child.
constexpr std::uint64_t bytesOfChild = sizeof(std::uint64_t) + sizeof(std::uint32_t);
constexpr char missing[] = "Something that is needed is missing";

/// Behind the command: records of geometries, or a list of children and a counter.
std::uint64_t bytesFor(const TLQAccelerationStructureDescriptor& descriptor) {
    if (const auto* primitives = dynamic_cast<const PrimitiveDescriptor*>(&descriptor)) {
        return platform::gpu::geometryRecordBytes(*primitives);
    }
    const auto* const instances = dynamic_cast<const InstanceDescriptor*>(&descriptor);
    // The entry on top of the children leaves room for the counter that `describeMotion` may add.
    // With 3 children this gives 48 bytes: 24 for addresses, 12 for indices and 12 to spare.
    return instances ? (instances->instancedAccelerationStructures.size() + 1) * bytesOfChild : 0;
}

}  // namespace

Zarn::Counted Builder::use(Structure& structure, bool writes) {
    useForBuilder(structure, writes);
    return {structure.gpuAddress(), structure.size()};
}

// A reference without a buffer still yields an address, but there is no resource to announce.
std::uint64_t Builder::use(const TLQDataReference& data) {
    if (data.buffer) useForBuilder(*data.buffer.get(), false);
    return GantrelDataAddress(data);
}

BVHChildren Builder::list(Arguments& arguments, Structures children) {
    std::vector<std::uint64_t> addresses;
    std::vector<std::uint32_t> indices;
    for (const auto* child : children) {
        // A null child keeps its place as zeros in both lists. Leaving it out would shift the
        // children behind it, and they are found by position.
        addresses.push_back(child ? child->gpuAddress() : 0);
        indices.push_back(child ? child->resourceIndex() : 0);
    }
    // The addresses go first. Behind an odd number of 4-byte indices they would lose the 8-byte
    // alignment that the end of the command gives them.
    const auto addressList = arguments.copyOf(addresses);
    return {arguments.copyOf(indices), addressList, std::uint32_t(children.size())};
}

void Builder::describe(Arguments& arguments, const Descriptor& descriptor) {
    const Shape shape(descriptor);
    arguments.command.plan = shape.plan;
    arguments.command.primitives.kind = shape.restingKind;
    if (const auto* primitives = dynamic_cast<const PrimitiveDescriptor*>(&descriptor)) {
        describePrimitives(arguments, *primitives);
    } else if (const auto* instances = dynamic_cast<const InstanceDescriptor*>(&descriptor)) {
        describeInstances(arguments, *instances);
    }
}

void Builder::describePrimitives(Arguments& arguments, const PrimitiveDescriptor& descriptor) {
    auto& command = arguments.command;
    auto& primitives = command.primitives;
    // The same function gave `bytesFor` its size for primitives, so this one reservation uses up
    // exactly what was allocated. The records are written straight into the buffer, and the
    // callback announces the data that they refer to.
    const auto records = arguments.reserve(platform::gpu::geometryRecordBytes(descriptor));
    platform::gpu::writeGeometryRecords(descriptor, records.cpu, records.gpu,
                                        [this](const TLQDataReference& data) { return use(data); });
    command.plan.geometries = primitives.geometries = records.gpu;
    primitives.geometryCount = command.plan.geometryCount;
    primitives.keyframes = command.plan.keyframes;
    primitives.keepsHits = command.kind == Command::Kind::refit;
}

/// Descriptors name their children by the list, or, written by the GPU, by index. After the build
/// the tree knows those of the list itself.
void Builder::describeInstances(Arguments& arguments, const InstanceDescriptor& descriptor) {
    auto& command = arguments.command;
    auto& instances = command.instances;
    const bool isExtended = descriptor.usage & TLQAccelerationStructureUsageExtendedLimits;
    command.hasInstances = true;
    instances.descriptors = use(descriptor.instanceDescriptorBuffer);
    instances.type = descriptor.instanceDescriptorType;
    instances.stride =
        strideOr(descriptor.instanceDescriptorStride, TLQInstanceDescriptorSize(instances.type));
    instances.count = counted(descriptor.instanceCount);
    instances.maskBits = isExtended ? ~0u : 0xFF;
    instances.rowMajor = descriptor.instanceTransformationMatrixLayout == 1;

    std::vector<Structure*> children;
    for (const auto& child : descriptor.instancedAccelerationStructures) {
        // Children are announced even when the descriptors name them by index, because the table
        // below isn't written in that case and nothing else here would mention them.
        if (child) use(*child.get(), false);
        children.push_back(child.get());
    }
    // Relies on the order of the enumeration, where types that use the list come before the
    // indirect ones. A refit with such a type writes no table and keeps the children that the tree
    // already has.
    const bool isListed = instances.type < TLQInstanceDescriptorTypeIndirect;
    instances.keepsChildren = isListed && command.kind == Command::Kind::refit;
    if (isListed && !instances.keepsChildren) {
        const auto table = list(arguments, children);
        instances.childIndices = table.indices;
        instances.childAddresses = table.addresses;
    }
    // Has to run before `describeMotion`, which supplies a counter of its own only when no address
    // for one was set here.
    if (const auto* counted =
            dynamic_cast<const TLQIndirectInstanceAccelerationStructureDescriptor*>(&descriptor)) {
        command.instanceCounter = use(counted->instanceCountBuffer);
        command.transforms.count = use(counted->motionTransformCountBuffer);
    }
    if (isMoving(descriptor)) describeMotion(arguments, descriptor);
}

void Builder::describeMotion(Arguments& arguments, const InstanceDescriptor& descriptor) {
    auto& command = arguments.command;
    auto& transforms = command.transforms;
    command.transformCount = counted(descriptor.motionTransformCount);
    // Without a counter from the GPU, the count known on the CPU is put behind the command. The
    // program then finds a counter by address in either case.
    if (transforms.count == 0) {
        transforms.count = arguments.copyOf(std::vector{command.transformCount});
    }
    transforms.transforms = use(descriptor.motionTransformBuffer);
    transforms.transformBytes = transformBytes(descriptor);
    transforms.stride =
        std::uint32_t(strideOr(descriptor.motionTransformStride, transforms.transformBytes));
    transforms.isMatrix = descriptor.motionTransformType == 0;
    transforms.rowMajor = command.instances.rowMajor;
    command.instances.motionTransforms = transforms.transforms;
    command.instances.motionTransformStride = transforms.stride;
    command.instances.motionTransformType = descriptor.motionTransformType;
}

// A failed allocation is reported only here; until then the commands just skip what would write
// behind the command. The command is copied at this point, so later changes to it don't reach the
// GPU.
void Builder::launch(const Arguments& arguments, const char* method) {
    if (!arguments) return refuse(method, "No memory for acceleration structures");
    std::memcpy(arguments.buffer->contents(), &arguments.command, sizeof(Command));
    useForBuilder(*arguments.buffer, false);
    launchBuilder(*arguments.buffer);
}

// ---- Commands

void Builder::build(Structure* structure, const Descriptor* descriptor, const char* method) {
    if (!structure || !descriptor) return refuse(method, missing);
    const auto* const reason = platform::gpu::whyNoTree(*descriptor);
    if (reason) return refuse(method, reason);
    const auto size = structureSize(*descriptor);
    if (size == 0 || size > structure->size()) {
        return refuse(method, "The acceleration structure is too small");
    }
    Arguments arguments(builderDevice(), Command::Kind::build, bytesFor(*descriptor));
    if (arguments) describe(arguments, *descriptor);
    auto& command = arguments.command;
    // `describe` has replaced the whole plan, so the destination and identifier must be set after
    // it. These fields don't need the buffer and may be filled in even when there is none.
    command.bytes.destination = command.plan.destination = use(*structure, true);
    command.plan.identifier = structure->accelerationStructureUniqueIdentifier();
    launch(arguments, method);
}

void Builder::refit(Structure* structure, const Descriptor* descriptor, Structure* destination,
                    std::uint64_t options, const char* method) {
    if (!structure || !descriptor) return refuse(method, missing);
    const auto* const reason = platform::gpu::whyNoTree(*descriptor);
    if (reason) return refuse(method, reason);
    // Without a destination the refit happens in place, and the same structure is announced first
    // for reading and then for writing.
    auto& target = destination ? *destination : *structure;
    if (!platform::gpu::hasRoomForKeyframes(target.size(), *descriptor)) {
        return refuse(method, "The acceleration structure has fewer keyframes");
    }
    Arguments arguments(builderDevice(), Command::Kind::refit, bytesFor(*descriptor));
    if (arguments) describe(arguments, *descriptor);
    arguments.command.refitOptions = std::uint32_t(options);
    arguments.command.bytes = {use(*structure, false), use(target, true),
                               target.accelerationStructureUniqueIdentifier()};
    launch(arguments, method);
}

// The copy takes the identifier of its destination, not that of its source, so the two stay
// distinct.
void Builder::copy(Structure* source, Structure* destination, const char* method) {
    if (!source || !destination) return refuse(method, missing);
    Arguments arguments(builderDevice(), Command::Kind::copy);
    arguments.command.bytes = {use(*source, false), use(*destination, true),
                               destination->accelerationStructureUniqueIdentifier()};
    launch(arguments, method);
}

void Builder::serialize(Structure* structure, const Structures* children, TLQ4BufferRange file,
                        const char* method) {
    if (!structure || !file.address) return refuse(method, missing);
    const auto count = children ? children->size() : 0;
    Arguments arguments(builderDevice(), Command::Kind::serialize, count * bytesOfChild);
    // The result is a file and not a structure, hence no identifier.
    arguments.command.bytes = {use(*structure, false), {file.address, file.length}, 0};
    if (arguments && children) arguments.command.children = list(arguments, *children);
    launch(arguments, method);
}

void Builder::deserialize(Structure* structure, const Structures* children, TLQ4BufferRange file,
                          const char* method) {
    if (!structure || !file.address) return refuse(method, missing);
    const auto count = children ? children->size() : 0;
    Arguments arguments(builderDevice(), Command::Kind::deserialize, count * bytesOfChild);
    arguments.command.bytes = {{file.address, file.length},
                               use(*structure, true),
                               structure->accelerationStructureUniqueIdentifier()};
    // Distinguishes an empty list from none: a tree of instances can be read with zero children,
    // while null stands for a tree of primitives.
    arguments.command.hasChildren = children;
    if (arguments && children) arguments.command.children = list(arguments, *children);
    launch(arguments, method);
}

// Reduces the structure to its range and leaves the rest to the other overload. The structure has
// to be announced here, since that overload sees only addresses and announces neither range.
void Builder::write(Command::Kind answer, Structure* structure, TLQ4BufferRange to,
                    const char* method) {
    if (!structure) return refuse(method, missing);
    const auto [address, length] = use(*structure, false);
    write(answer, TLQ4BufferRange{address, length}, to, method);
}

void Builder::write(Command::Kind answer, TLQ4BufferRange file, TLQ4BufferRange to,
                    const char* method) {
    if (!file.address || !to.address) return refuse(method, missing);
    Arguments arguments(builderDevice(), answer);
    arguments.command.bytes = {{file.address, file.length}, {to.address, to.length}, 0};
    launch(arguments, method);
}
