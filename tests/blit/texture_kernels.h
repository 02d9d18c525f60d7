/// Blit kernels that copy textures with the driver's own region copies, so that tests can look at
/// what a blit has done. The kernels get the GPU's image states and find the texture by its
/// address.
#pragma once

#include "driver/resources/textures/fenwor_texture.h"

namespace Zarn {

/// While it lives, kernels know these textures; any other image is rows of memory.
class TextureKernels {
public:
    TextureKernels();
    ~TextureKernels();
    void add(const Ref<GantrelTellanTexture>& texture);
};

}  // namespace Zarn
