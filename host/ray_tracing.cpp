/*
 * Traces rays on the host through an acceleration structure that the device built, and prints the
 * ring they hit as characters. showRayTracing puts the triangles into one vertex buffer, builds
 * the structure and draws it, then overwrites the buffer with a wavy ring, refits, compacts and
 * draws again. The drawing reads the structure's own memory, so the device must have finished
 * before it starts. A hit names its triangle only by index, so the vector given to draw must hold
 * the triangles in the order of the buffer.
 */
#include <cmath>
#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

#include "host/tour.h"
#include "host/tree_reader.h"
#include "platform/gantrel/acceleration_structure.h"
#include "platform/gantrel/command_queue.h"

namespace host {
namespace {

using Zarn::Corners;
using Zarn::cross;
using Zarn::dot;
using Zarn::minus;
using Zarn::Vector;

// Each of the 48 * 20 quads becomes two triangles, so a ring has 1920 of them whatever its twist.
constexpr int around = 48, across = 20;  // pieces of the ring
constexpr int width = 34, height = 12;   // of a picture, in characters

/// A ring of triangles; `twist` makes it wavy.
std::vector<Corners> ring(double twist) {
    // u runs around the ring and v around the tube, whose centre line has radius 2. With a twist
    // of 0.35 the tube's own radius swings between 0.4 and 1.1, five times per turn.
    const auto point = [&](int i, int j) {
        const double u = 2 * M_PI * i / around, v = 2 * M_PI * j / across;
        const double radius = 2 + (0.75 + twist * std::sin(5 * u)) * std::cos(v);
        const double lift = (0.75 + twist * std::sin(5 * u)) * std::sin(v);
        return std::array{float(radius * std::cos(u)), float(radius * std::sin(u)), float(lift)};
    };
    std::vector<Corners> triangles;
    // At the last i, i + 1 is 48 and the angle a full turn, so the ring closes without wrapping
    // the index. The same holds for j.
    for (int i = 0; i < around; ++i) {
        for (int j = 0; j < across; ++j) {
            triangles.push_back({point(i, j), point(i + 1, j), point(i, j + 1)});
            triangles.push_back({point(i + 1, j), point(i + 1, j + 1), point(i, j + 1)});
        }
    }
    return triangles;
}

/// Light comes from above the eye.
char shade(const Corners& corners, const Vector& toEye) {
    const auto vector = [](const std::array<float, 3>& point) {
        return Vector{point[0], point[1], point[2]};
    };
    const auto normal = cross(minus(vector(corners[1]), vector(corners[0])),
                              minus(vector(corners[2]), vector(corners[0])));
    const Vector light{0.3 + toEye[0], 0.5 + toEye[1], toEye[2]};
    // The absolute value lights both sides alike, so the winding of a triangle does not matter.
    const auto bright =
        std::fabs(dot(normal, light)) / std::sqrt(dot(normal, normal) * dot(light, light));
    constexpr char shades[] = ".:-=+*#%@";
    // A brightness of 0.5 gives index 4, the plus sign. A brightness of 1 would give 9, the
    // terminating zero, hence the limit of 8.
    return shades[std::min(int(bright * 9), 8)];
}

using Picture = std::vector<std::string>;

/// Sends a ray through each character.
Picture draw(const GantrelTellanAccelerationStructure& structure,
             const std::vector<Corners>& triangles) {
    const Zarn::TreeReader reader(structure.memory());
    const Vector toEye{0, -0.75, 0.66};
    Picture picture;
    for (int y = 0; y < height; ++y) {
        auto& row = picture.emplace_back();
        for (int x = 0; x < width; ++x) {
            // Columns lie 0.2 apart and rows 0.4, as characters are taller than wide. right spans
            // -3.3 to 3.3, which leaves room for the wavy ring's outer radius of 3.1.
            const double right = (x - width / 2.0 + 0.5) / 5, up = (height / 2.0 - 0.5 - y) / 2.5;
            // The rays are parallel and start 9 units towards the eye; up moves them along (0,
            // 0.66, 0.75), which is perpendicular to toEye.
            const Zarn::Ray ray{
                {right + 9 * toEye[0], up * toEye[2] + 9 * toEye[1], -up * toEye[1] + 9 * toEye[2]},
                {-toEye[0], -toEye[1], -toEye[2]}};
            const auto hit = reader.nearest(ray);
            // An infinite distance means a miss, and then the primitive index must not be used.
            row += std::isinf(hit.distance) ? ' ' : shade(triangles[hit.primitive], toEye);
        }
    }
    return picture;
}

}  // namespace

void showRayTracing(GantrelTellanDevice& device) {
    auto triangles = ring(0);
    const auto vertices = device.newBufferWithLength(triangles.size() * sizeof(Corners), 0);
    const auto store = [&] {
        std::memcpy(vertices->contents(), triangles.data(), triangles.size() * sizeof(Corners));
    };
    store();
    const auto geometry = platform::make<TLQAccelerationStructureTriangleGeometryDescriptor>();
    geometry->triangleCount = triangles.size();
    geometry->vertexBuffers.emplace_back().buffer = vertices;
    TLQPrimitiveAccelerationStructureDescriptor descriptor;
    descriptor.geometryDescriptors = {geometry};
    descriptor.usage = TLQAccelerationStructureUsageRefit;

    const auto sizes = device.accelerationStructureSizesWithDescriptor(&descriptor);
    const auto structure = device.newAccelerationStructureWithSize(sizes.accelerationStructureSize);
    const auto scratch = device.newBufferWithLength(sizes.buildScratchBufferSize, 0),
               compactedSize = device.newBufferWithLength(sizeof(std::uint32_t), 0);
    const auto queue = device.newCommandQueue();
    // Waits for the device on every call, so results can be read as soon as it returns. A fault is
    // printed but does not stop the tour.
    const auto run = [&](auto encode) {
        const auto buffer = queue->commandBuffer();
        const auto encoder = buffer->accelerationStructureCommandEncoder();
        encode(*encoder);
        encoder->endEncoding();
        buffer->commit();
        buffer->waitUntilCompleted();
        if (buffer->error()) std::printf("  fault: %s\n", buffer->error()->description.c_str());
    };
    run([&](_TLQAccelerationStructureCommandEncoder& encoder) {
        encoder.buildAccelerationStructure(structure.get(), &descriptor, scratch.get(), 0);
        encoder.writeCompactedAccelerationStructureSize(structure.get(), compactedSize.get(), 0);
    });
    const auto built = draw(*structure, triangles);

    // The new ring has as many triangles as the old one, so the buffer and the descriptor's count
    // still fit.
    triangles = ring(0.35);
    store();
    const auto size = *static_cast<const std::uint32_t*>(compactedSize->contents());
    const auto compact = device.newAccelerationStructureWithSize(size);
    // The refit has to come before the copy, or the compact structure would hold the ring as first
    // built.
    run([&](_TLQAccelerationStructureCommandEncoder& encoder) {
        encoder.refitAccelerationStructure(structure.get(), &descriptor, nullptr, nullptr, 0);
        encoder.copyAndCompactAccelerationStructure(structure.get(), compact.get());
    });
    const auto moved = draw(*compact, triangles);

    std::printf(
        "\nA tree over %zu triangles, as rays find them: built, then refitted to new vertices and\n"
        "compacted from %llu to %u bytes\n",
        triangles.size(), static_cast<unsigned long long>(structure->size()), size);
    for (int y = 0; y < height; ++y) std::printf("  %s  %s\n", built[y].c_str(), moved[y].c_str());
}

}  // namespace host
