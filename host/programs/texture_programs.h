/// What the driver's programs for textures do, as this host plays them: blits of both kinds, and
/// the programs that begin and end the tiles of render passes; also how depth and stencil are
/// stored. The platform cannot have them, since they take the codec and the region copies.
#pragma once

namespace host {

/// Before a device compiles any of them; the second time does nothing.
void describeTexturePrograms();

// Parts of it.
void describeTextureBlits();
void describeSparseMappings();
void describeTilePrograms();
void describeDepthStencilUnit();

}  // namespace host
