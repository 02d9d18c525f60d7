/// Mesh draws on this side of the wire: the driver's three programs, and what object and mesh
/// functions with a closure do to their draw.
///
///     set-up          runs before all; nothing is started yet
///     post-object     behind the object functions; what they did not start is not drawn
///     pre-mesh        in front of the mesh functions; nothing is drawn yet
#pragma once

#include <cstdint>

#include "driver/hardware/mesh_draws.h"
#include "platform/gpu/stand_in.h"

namespace platform::gpu {

void setUpMeshDraws(Launch& launch);
void endObjectWork(Launch& launch);
void beginMeshWork(Launch& launch);

/// Behind all of them, for each draw: the vertex program that comes with the mesh function. Its
/// values are `Zarn::meshDrawValue` and `Zarn::meshStateValue`, with 2 words each.
void drawMesh(Launch& launch);

/// The draw that runs the function, whose first value must be `Zarn::meshDrawValue` with 2 words.
/// What an object function writes to buffers, the mesh functions of its draw can read.
Zarn::MeshDrawRecord& meshDrawOf(const Launch& launch);

/// An object function starts mesh threadgroups, all together. Without it, none start.
void startMeshThreadgroups(const Launch& launch, const TLQSize& threadgroups);

/// A mesh function adds to what is drawn. Without it, that is nothing. `type`: the API's primitive
/// type.
void addVertices(const Launch& launch, std::uint64_t type, std::uint32_t count);

}  // namespace platform::gpu
