/// Scenes that nobody has thought of: primitives of one kind, resting or in motion, in as many
/// geometries, keyframes and layouts as there can be; and instances of such scenes. Each describes
/// itself to either version of the API, and knows what rays hit by looking at everything.
///
/// All coordinates are short fractions, and instances and geometries are placed by powers of two,
/// so that every way to a distance finds the same one.
#pragma once

#include <algorithm>
#include <memory>
#include <random>

#include "host/tree_reader.h"
#include "platform/gantrel/acceleration_structure.h"
#include "platform/gantrel/device.h"

namespace Zarn {

class Random {
public:
    explicit Random(std::uint32_t seed) : _engine(seed) {}
    std::uint32_t below(std::uint32_t end) { return std::uint32_t(_engine() % end); }
    bool oneOf(std::uint32_t count) { return below(count) == 0; }
    /// A short fraction, up to `size` away from 0.
    float fraction(int size) {
        constexpr int parts = 256;
        return float(int(below(2 * std::uint32_t(size) * parts + 1)) - size * parts) / parts;
    }
    /// Mostly small, now and then as large as it may be.
    std::uint32_t count(std::uint32_t most) {
        const auto limit = oneOf(3) ? 12u : oneOf(2) ? 300u : most;
        return 1 + below(std::min(limit, most));
    }

private:
    std::mt19937 _engine;
};

/// Buffers of an application, which a scene refers to.
class SceneBuffers {
public:
    SceneBuffers(GantrelTellanDevice& device, bool isNext) : device(device), isNext(isNext) {}

    Ref<GantrelTellanBuffer> newBuffer(std::uint64_t length) {
        return all.emplace_back(device.newBufferWithLength(std::max(length, shortest), 0));
    }
    template <class T>
    Ref<GantrelTellanBuffer> newBuffer(const std::vector<T>& elements) {
        auto buffer = newBuffer(elements.size() * sizeof(T));
        std::ranges::copy(elements, static_cast<T*>(buffer->contents()));
        return buffer;
    }
    /// As the version of the API has it.
    TLQDataReference reference(const Ref<GantrelTellanBuffer>& buffer,
                               std::uint64_t offset = 0) const {
        TLQDataReference data;
        if (isNext) {
            data.range = {buffer->gpuAddress() + offset, buffer->length() - offset};
        } else {
            data.buffer = buffer;
            data.offset = offset;
        }
        return data;
    }
    template <class Descriptor>
    Ref<Descriptor> describe() const {
        if (isNext) return platform::make<TLQ4Form<Descriptor>>();
        return platform::make<Descriptor>();
    }

    GantrelTellanDevice& device;
    const bool isNext;  ///< for version 4 of the API
    std::uint64_t shortest = 16;
    std::vector<Ref<GantrelTellanBuffer>> all;
};

class RandomScene {
public:
    virtual ~RandomScene() = default;
    virtual TLQAccelerationStructureDescriptor& descriptor() = 0;
    /// Everything goes somewhere else.
    virtual void move(Random& random) = 0;
    virtual Hit nearest(const Ray& ray) const = 0;
};

// ---- Primitives

enum class SceneKind { triangles, boxes, curves };

class PrimitiveScene final : public RandomScene {
public:
    struct Limits {
        std::uint32_t primitives;
        /// Coordinates grow by it; a power of two.
        float magnitude = 1;
    };
    PrimitiveScene(SceneBuffers& buffers, Random& random, const Limits& limits);

    TLQAccelerationStructureDescriptor& descriptor() override { return *_descriptor; }
    void move(Random& random) override;
    Hit nearest(const Ray& ray) const override;
    /// Whether the tree holds what the application keeps with its primitives.
    bool isDataIn(std::span<const std::uint8_t> tree) const;

private:
    struct Keyframe {
        Ref<GantrelTellanBuffer> buffer;
        std::vector<float> numbers;  ///< of all primitives, placed
    };
    struct Geometry {
        std::uint32_t count;
        std::uint64_t offset, stride;
        std::vector<std::uint32_t> places;  ///< of points, or of whole shapes
        std::vector<Keyframe> keyframes;
        float scale = 1, shift[3]{};         ///< of triangles, by their own transform
        Ref<GantrelTellanBuffer> data = {};  ///< none where the application keeps nothing
        std::uint64_t dataStride = 0;
    };
    /// Numbers of a shape, and of each of its elements in memory.
    std::uint32_t elementsOfShape() const { return _kind == SceneKind::triangles ? 3 : 1; }
    std::uint32_t numbersOfShape() const {
        return _kind == SceneKind::triangles ? 9 : _kind == SceneKind::boxes ? 6 : 16;
    }

    void addGeometry(SceneBuffers& buffers, Random& random, std::uint32_t count);
    void describeTriangles(SceneBuffers& buffers, Random& random, Geometry& geometry);
    void describeBoxes(SceneBuffers& buffers, Random& random, Geometry& geometry);
    void describeCurves(SceneBuffers& buffers, Random& random, Geometry& geometry);
    TLQKeyframeData keyframesOf(SceneBuffers& buffers, const Geometry& geometry,
                                std::uint64_t offset = 0) const;
    Ref<GantrelTellanBuffer> indicesOf(SceneBuffers& buffers, Random& random,
                                       const std::vector<std::uint32_t>& indices,
                                       std::uint64_t& type) const;
    template <class Descriptor, class Moving>
    Ref<Descriptor> describe(const SceneBuffers& buffers) const {
        if (_moves) return buffers.describe<Moving>();
        return buffers.describe<Descriptor>();
    }
    std::vector<float> someShape(Random& random) const;
    double distance(const Geometry& geometry, std::uint32_t primitive, const Ray& ray) const;

    const SceneKind _kind;
    const float _magnitude;
    bool _moves = false;
    Ref<TLQPrimitiveAccelerationStructureDescriptor> _descriptor;
    std::vector<Geometry> _geometries;
};

// ---- Instances

struct SceneChild {
    const RandomScene* scene;
    Ref<GantrelTellanAccelerationStructure> structure;
};

class InstanceScene final : public RandomScene {
public:
    InstanceScene(SceneBuffers& buffers, Random& random, std::vector<SceneChild> children,
                  std::uint32_t most);

    TLQAccelerationStructureDescriptor& descriptor() override { return *_descriptor; }
    void move(Random& random) override;
    Hit nearest(const Ray& ray) const override;

private:
    /// Turns the axes, doubles or halves, and moves, each keyframe to another place.
    struct Instance {
        std::uint32_t child;
        bool isHidden;
        std::size_t turn;
        float scale;
        std::vector<std::array<float, 3>> places;
        std::uint32_t firstTransform;

        TLQPackedMatrix matrix(std::size_t keyframe, bool rowMajor) const;
        Ray inside(const Ray& ray) const;
    };
    bool moves() const {
        return _type == TLQInstanceDescriptorTypeMotion ||
               _type == TLQInstanceDescriptorTypeIndirectMotion;
    }
    template <class Descriptor>
    void write(const Instance& instance, std::uint8_t* to) const;
    void writeAll();

    const std::vector<SceneChild> _children;
    std::uint64_t _type;
    bool _rowMajor;
    std::vector<Instance> _instances;
    Ref<GantrelTellanBuffer> _data, _transforms;
    Ref<TLQInstanceAccelerationStructureDescriptor> _descriptor;
};

}  // namespace Zarn
