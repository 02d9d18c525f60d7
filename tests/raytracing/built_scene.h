/// Structures that the driver builds for the GPU's own traversal, through public objects, and what
/// rays must hit in them.
#pragma once

#include <gtest/gtest.h>

#include <random>

#include "driver/device/fenwor_device.h"
#include "host/tree_reader.h"
#include "platform/gantrel/acceleration_structure.h"
#include "platform/gantrel/command_queue.h"
#include "tests/device/new_device.h"

namespace Zarn {

using Structure = Ref<GantrelTellanAccelerationStructure>;

/// Shapes of one kind, in buffers as an application would have them.
class Shapes {
public:
    // The seed fixes the whole sequence of draws, so the same calls in the same order give the
    // same shapes again.
    Shapes(Ref<ZarnFenworDevice> device, unsigned seed)
        : _device(std::move(device)), _random(seed) {}

    // Triangle i takes its corners from vertices order[3 * i] to order[3 * i + 2]. Without an
    // index buffer that order has to be the plain one, 0, 1, 2 and so on.
    void addTriangles(std::uint32_t count, bool indexed) {
        const auto geometry = platform::make<TLQAccelerationStructureTriangleGeometryDescriptor>();
        // A vertex fills 12 of the 20 bytes, so the data starts late and has gaps: vertex 2 lies
        // at 32 + 2 * 20 = 72. A build that ignores either number reads the wrong places.
        constexpr std::uint64_t offset = 32, stride = 20;
        geometry->triangleCount = count;
        geometry->vertexStride = stride;
        auto& vertices = geometry->vertexBuffers.emplace_back();
        vertices.buffer = newBuffer(offset + 3ull * count * stride + 12);
        vertices.offset = offset;
        // A plain pointer is enough here because the geometry, which the descriptor holds, keeps
        // the buffer.
        _places.push_back({vertices.buffer.get(), offset, stride});
        std::vector<std::uint32_t> order(3ull * count);
        for (std::size_t i = 0; i < order.size(); ++i) order[i] = std::uint32_t(i);
        if (indexed) {
            // This is a permutation, so no two corners share a vertex and move() can place one
            // triangle without disturbing another.
            std::shuffle(order.begin(), order.end(), _random);
            geometry->indexType = 1;
            geometry->indexBuffer.buffer = newBuffer(order.size() * sizeof order[0] + 4);
            std::memcpy(geometry->indexBuffer.buffer->contents(), order.data(),
                        order.size() * sizeof order[0]);
        }
        _orders.push_back(std::move(order));
        descriptor->geometryDescriptors.push_back(geometry);
        // This must come after _places, _orders and the descriptor have all grown, since move()
        // uses one index for all three. It also moves the shapes added earlier, so a structure
        // built before this call no longer matches them.
        move();
    }

    void addBoxes(std::uint32_t count) {
        const auto geometry =
            platform::make<TLQAccelerationStructureBoundingBoxGeometryDescriptor>();
        constexpr std::uint64_t stride = 32;
        geometry->boundingBoxCount = count;
        geometry->boundingBoxStride = stride;
        auto& boxes = geometry->boundingBoxBuffers.emplace_back();
        boxes.buffer = newBuffer(count * stride + 4);
        _places.push_back({boxes.buffer.get(), 0, stride});
        // Boxes have no corners and this entry is never read. It keeps the indices of later
        // geometries in step.
        _orders.emplace_back(count);
        descriptor->geometryDescriptors.push_back(geometry);
        move();
    }

    /// Everything goes somewhere else.
    void move() {
        // Only the contents of vertex and box buffers change. Counts, strides and index buffers
        // stay as they were.
        for (std::size_t g = 0; g < _places.size(); ++g) {
            const auto count = descriptor->geometryDescriptors[g]->primitiveCount();
            for (std::uint32_t i = 0; i < count; ++i) {
                const auto box = smallBox();
                if (isBoxes(g)) {
                    std::memcpy(place(g, i), &box, sizeof box);
                    continue;
                }
                // All three corners fall within one small box, which keeps each triangle compact.
                for (std::size_t corner = 0; corner < 3; ++corner) {
                    // Braces evaluate from left to right, so the draws for x, y and z come in a
                    // fixed order.
                    const std::array<float, 3> point{coordinate(box, 0), coordinate(box, 1),
                                                     coordinate(box, 2)};
                    std::memcpy(place(g, _orders[g][3 * i + corner]), &point, sizeof point);
                }
            }
        }
    }

    /// Looks at everything.
    Hit nearest(const Ray& ray) const {
        // This stays as it is if the ray misses everything, and expectHits() takes an infinite
        // distance in it as a miss.
        Hit best;
        for (std::size_t g = 0; g < _places.size(); ++g) {
            const auto count = descriptor->geometryDescriptors[g]->primitiveCount();
            for (std::uint32_t i = 0; i < count; ++i) {
                Hit hit{0, 0, std::uint32_t(g), i};
                if (isBoxes(g)) {
                    BVHBox box;
                    std::memcpy(&box, place(g, i), sizeof box);
                    hit.distance = distanceTo(box, ray);
                } else {
                    Corners corners;
                    for (std::size_t corner = 0; corner < 3; ++corner) {
                        // Corners are read from the buffers at each call, so the answer follows
                        // the latest move().
                        std::memcpy(&corners[corner], place(g, _orders[g][3 * i + corner]),
                                    sizeof corners[corner]);
                    }
                    hit.distance = distanceTo(corners, ray);
                }
                if (hit.distance != std::numeric_limits<double>::infinity()) best.improve(hit);
            }
        }
        return best;
    }

    // Add geometries through the methods above only, because _places and _orders are matched to
    // them by index.
    const Ref<TLQPrimitiveAccelerationStructureDescriptor> descriptor =
        platform::make<TLQPrimitiveAccelerationStructureDescriptor>();

private:
    struct Place {
        GantrelTellanBuffer* buffer;
        std::uint64_t offset, stride;
    };

    Ref<GantrelTellanBuffer> newBuffer(std::uint64_t length) {
        return _device->newBufferWithLength(length, 0);
    }
    std::uint8_t* place(std::size_t geometry, std::uint64_t element) const {
        const auto& [buffer, offset, stride] = _places[geometry];
        return static_cast<std::uint8_t*>(buffer->contents()) + offset + element * stride;
    }
    bool isBoxes(std::size_t geometry) const {
        return descriptor->geometryDescriptors[geometry]->type == TLQGeometryTypeBoundingBoxes;
    }
    // The upper bound must not lie below the lower one, which smallBox() ensures.
    float coordinate(const BVHBox& box, int axis) {
        return std::uniform_real_distribution(box.lower[axis], box.upper[axis])(_random);
    }
    BVHBox smallBox() {
        // Lower corners lie between -10 and 10 and sides are up to 4 long, so a lower bound of -3
        // and a side of 2.5 end at -0.5. Within this function, place is the distribution and not
        // the method.
        std::uniform_real_distribution place(-10.0f, 10.0f), size(0.0f, 4.0f);
        BVHBox box;
        for (int axis = 0; axis < 3; ++axis) {
            box.lower[axis] = place(_random);
            box.upper[axis] = box.lower[axis] + size(_random);
        }
        return box;
    }

    Ref<ZarnFenworDevice> _device;
    std::mt19937 _random;
    std::vector<Place> _places;
    std::vector<std::vector<std::uint32_t>> _orders;  ///< of corners
};

/// From around the shapes into their midst.
inline std::vector<Ray> someRays(std::size_t count) {
    // The fixed seed gives every call the same rays.
    std::mt19937 random(99);
    std::normal_distribution<double> place(0, 1);
    std::vector<Ray> rays(count);
    for (auto& ray : rays) {
        for (std::size_t axis = 0; axis < 3; ++axis) {
            ray.origin[axis] = 15 * place(random);
            // The second draw picks a target near the centre, and the direction leads there
            // without being normalised. Draws of 1 and 0.4 give an origin of 15, a target of 2 and
            // a direction of -13.
            ray.direction[axis] = 5 * place(random) - ray.origin[axis];
        }
    }
    return rays;
}

/// With a generation as parameter.
class BuiltScenes : public testing::TestWithParam<std::int64_t> {
protected:
    using Encoder = Ref<_TLQAccelerationStructureCommandEncoder>;

    /// Encodes, runs, and reports what went wrong. Nobody but the driver keeps what is its own.
    template <class Encode>
    void run(Encode encode) {
        // This command buffer does not retain the resources it uses, so the caller must keep them
        // until run() returns, which is after completion.
        const auto buffer = queue->commandBufferWithUnretainedReferences();
        const auto encoder = buffer->accelerationStructureCommandEncoder();
        // A failure here leaves run() but not its caller, so build() still goes on to its own
        // checks.
        ASSERT_TRUE(encoder);
        encode(*encoder);
        encoder->endEncoding();
        buffer->commit();
        buffer->waitUntilCompleted();
        if (buffer->error()) ADD_FAILURE() << buffer->error()->description;
    }

    /// In scratch memory that is just large enough and holds anything; what surrounds it stays.
    Structure build(TLQAccelerationStructureDescriptor& descriptor) {
        const auto sizes = device->accelerationStructureSizesWithDescriptor(&descriptor);
        const auto structure =
            device->newAccelerationStructureWithSize(sizes.accelerationStructureSize);
        constexpr std::uint64_t front = 256, back = 256;
        const auto size = sizes.buildScratchBufferSize;
        const auto scratch = device->newBufferWithLength(front + size + back, 0);
        auto* const bytes = static_cast<std::uint8_t*>(scratch->contents());
        // The pattern keeps a build from relying on zeroed scratch memory, and it marks both
        // margins.
        std::memset(bytes, 0xA5, front + size + back);
        run([&](_TLQAccelerationStructureCommandEncoder& encoder) {
            encoder.buildAccelerationStructure(structure.get(), &descriptor, scratch.get(), front);
        });
        // A single byte changed to another value lowers the count to 255 and fails the check.
        EXPECT_EQ(std::count(bytes, bytes + front, 0xA5), std::ptrdiff_t(front));
        EXPECT_EQ(std::count(bytes + front + size, bytes + front + size + back, 0xA5),
                  std::ptrdiff_t(back));
        const auto header = TreeReader(structure->memory()).header();
        EXPECT_LE(header.usedSize, structure->size());
        EXPECT_EQ(header.uniqueIdentifier, structure->accelerationStructureUniqueIdentifier());
        return structure;
    }

    /// In place.
    void expectNoRefit(const Structure& structure, TLQAccelerationStructureDescriptor& descriptor,
                       std::uint64_t options = ~0ull) {
        TLQReportCollector reports;
        // run() is no use here, since it would report the expected error as a failure.
        const auto buffer = queue->commandBuffer();
        const auto encoder = buffer->accelerationStructureCommandEncoder();
        encoder->refitAccelerationStructure(structure.get(), &descriptor, nullptr, nullptr, 0,
                                            options);
        encoder->endEncoding();
        buffer->commit();
        buffer->waitUntilCompleted();
        EXPECT_TRUE(buffer->error());
    }

    /// Each ray finds the nearest shape, and on the way there passes by most of the tree.
    void expectHits(const Structure& structure, const Shapes& shapes, std::size_t count = 300) {
        const TreeReader reader(structure->memory());
        std::size_t hits = 0, visited = 0;
        for (const auto& ray : someRays(count)) {
            const auto expected = shapes.nearest(ray);
            hits += expected.distance != std::numeric_limits<double>::infinity();
            // Stops at the first ray that differs instead of repeating the failure for the rest.
            ASSERT_EQ(reader.nearest(ray).order(), expected.order());
            visited += reader.visited();
        }
        // Without this, rays that all miss would make the comparison above pass while showing
        // little.
        EXPECT_GT(hits, 0u);
        const auto header = reader.header();
        // On average a ray may visit less than a quarter of the tree. With 100 nodes and 60
        // leaves, 300 rays must stay below 300 * 160 / 4 = 12000 visits, or 40 each. A tree of
        // only a few parts can hardly meet this, so the scene needs enough shapes.
        EXPECT_LT(visited, count * (header.nodeCount + header.leafCount) / 4);
    }

    // Must be declared before queue, because members are initialised in this order and queue is
    // made from the device.
    const Ref<ZarnFenworDevice> device = deviceThatBuildsFor(GetParam());
    const Ref<GantrelTellanCommandQueue> queue = device->newCommandQueue();
};

}  // namespace Zarn
