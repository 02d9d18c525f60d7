/// What the tiles of a render pass hold while it lasts, side by side as one picture. What the bytes
/// of a sample mean is between the programs that write and read them.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <map>
#include <vector>

#include "driver/hardware/depth_stencil_buffer_words.h"
#include "driver/hardware/kernel_records.h"
#include "platform/gpu/free_choice.h"

namespace platform::gpu {

class PassTiles {
public:
    PassTiles(const Zarn::RenderGeometry& geometry, const Zarn::Zarn3DCommandCommonRec& pass,
              std::uint32_t left = 0, std::uint32_t top = 0)
        : left(left),
          top(top),
          width(geometry.width),
          height(geometry.height),
          layers(geometry.layerCount ? geometry.layerCount : 1),
          samples(geometry.sampleCount ? geometry.sampleCount : 1),
          bytesPerSample(geometry.imageBlockBytes),
          _untouched{
              pass.depth16 ? float(pass.depthClear) / 65535 : std::bit_cast<float>(pass.depthClear),
              std::uint8_t(Zarn::StencilClear::fromRaw(pass.stencilClear)
                               .get<Zarn::StencilClear::Value>())} {}

    const std::uint32_t left, top;  ///< of the picture, in the attachments
    const std::uint32_t width, height, layers, samples;
    const std::uint32_t bytesPerSample;

    /// All bytes of a sample. Of targets with fewer samples, the first ones count. `block` 0 is
    /// tile memory; the others stand for what does not fit into it, as many bytes each. The colour
    /// targets of a pass lie one behind the other, in the order of their indices, as texels of
    /// their formats; the first that does not fit begins block 1, and all behind follow it. Each
    /// begins at a multiple of the size of its channels, those with packed channels at one of 4
    /// bytes. Format 91 has 2 bytes for each of its channels here, unless memory is short. Formats
    /// 40 to 44, 554 and 555 take as much room, formats 300 to 325 that of 3 channels. A
    /// `TLQColorAttachmentMap` moves none of them.
    std::uint8_t* at(std::uint32_t x, std::uint32_t y, std::uint32_t layer = 0,
                     std::uint32_t sample = 0, std::uint32_t block = 0) {
        auto& bytes = _blocks[block];
        if (bytes.empty()) {
            bytes.resize(std::size_t{width} * height * layers * samples * bytesPerSample, leftOver);
        }
        return &bytes[indexOf(x, y, layer, sample) * bytesPerSample];
    }

    struct DepthStencil {
        float depth = 0;
        std::uint8_t stencil = 0;
    };
    /// What a pass loads is here only if the depth-stencil state of one of its draws reads it, and
    /// is stored only if one writes it. Before it is loaded, or where it never is: as the pass
    /// clears it.
    DepthStencil& depthStencilAt(std::uint32_t x, std::uint32_t y, std::uint32_t layer = 0,
                                 std::uint32_t sample = 0) {
        if (_depthStencil.empty()) {
            _depthStencil.resize(std::size_t{width} * height * layers * samples, _untouched);
        }
        return _depthStencil[indexOf(x, y, layer, sample)];
    }

    /// Other passes use the memory meanwhile.
    void forget() {
        _blocks.clear();
        _depthStencil.clear();
        _untouched = {leftOver, leftOver};
    }

private:
    std::size_t indexOf(std::uint32_t x, std::uint32_t y, std::uint32_t layer,
                        std::uint32_t sample) const {
        return ((std::size_t{layer} * height + y) * width + x) * samples + sample;
    }

    DepthStencil _untouched;  ///< what is where nothing was loaded or drawn
    std::vector<DepthStencil> _depthStencil;
    std::map<std::uint32_t, std::vector<std::uint8_t>> _blocks;
};

}  // namespace platform::gpu
