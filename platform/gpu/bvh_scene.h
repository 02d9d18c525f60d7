/// What trees stand on: primitives and instances, as the application keeps them and the driver's
/// records describe them. Each has a number; a primitive in motion has one for each step from a
/// keyframe to the next.
#pragma once

#include <cstdint>
#include <cstring>
#include <functional>
#include <memory>

#include "driver/hardware/bvh_builder_records.h"
#include "platform/gpu/stand_in.h"

namespace platform::gpu {

/// What `writeLeaf` fills.
std::uint32_t leafBytesOf(Zarn::BVHLeafKind kind, std::uint32_t generation);

class BVHScene {
public:
    virtual ~BVHScene() = default;

    std::uint32_t count() const { return _count; }
    Zarn::BVHLeafKind kind() const { return _kind; }
    std::uint32_t leafBytes() const { return _leafBytes; }
    /// Fills the record of a leaf and answers its box, which is empty for what cannot be hit.
    virtual Zarn::BVHBox writeLeaf(std::uint32_t number, std::uint8_t* leaf) const = 0;
    /// What a leaf stands for; not below `count` for one that this scene does not have.
    virtual std::uint32_t numberOf(const std::uint8_t* leaf) const = 0;

protected:
    std::uint32_t _count = 0, _leafBytes = 0;
    Zarn::BVHLeafKind _kind{};
};

/// The memory behind an address, none of it when that is 0.
class SceneMemory {
public:
    SceneMemory(const Launch& launch, std::uint64_t address) : _launch(&launch) {
        if (address == 0) return;
        _memory = std::make_shared<Memory>(launch.at<const std::uint8_t>(address));
    }
    /// Ends the launch when they are not all there.
    const std::uint8_t* bytes(std::uint64_t offset, std::uint64_t size) const {
        if (!_memory) _launch->fault(0, "a tree needs memory that nobody named");
        (*_memory)[offset + size - 1];
        return _memory->data() + offset;
    }
    template <class T>
    T read(std::uint64_t offset) const {
        T value;
        std::memcpy(&value, bytes(offset, sizeof value), sizeof value);
        return value;
    }
    explicit operator bool() const { return bool(_memory); }

private:
    using Memory = LaunchMemory<const std::uint8_t>;
    std::shared_ptr<const Memory> _memory;
    const Launch* _launch;
};

struct PrimitiveInputs {
    std::uint64_t geometries = 0;  ///< address of their records
    std::uint32_t geometryCount = 0;
    Zarn::BVHLeafKind kind{};  ///< without motion
    std::uint32_t keyframes = 1;
    /// The indices were arranged in pairs of triangles; leaves want them as they were before.
    bool paired = false;
    /// Leaves know already which function tests them, and whether they are opaque.
    bool keepsHits = false;
};
std::unique_ptr<BVHScene> primitiveScene(const Launch& launch, const PrimitiveInputs& inputs);

/// Visits those of a geometry with their places in the tree.
void eachControlPoint(
    const Launch& launch, const Zarn::BVHGeometryRecord& geometry, std::uint32_t keyframes,
    const std::function<void(std::uint64_t place, const Zarn::BVHControlPoint& point)>& visit);

struct InstanceInputs {
    std::uint64_t descriptors = 0, stride = 0, type = 0;
    std::uint32_t count = 0;
    /// Tables, by the name that descriptors have for a child. Without indices that is its index.
    std::uint64_t childIndices = 0, childAddresses = 0;
    std::uint32_t maskBits = ~0u;
    bool rowMajor = false;
    std::uint32_t generation = 0;
    std::uint64_t motionTransforms = 0, motionTransformStride = 0, motionTransformType = 0;
    bool keepsChildren = false;  ///< leaves know theirs already
};
std::unique_ptr<BVHScene> instanceScene(const Launch& launch, const InstanceInputs& inputs);

}  // namespace platform::gpu
