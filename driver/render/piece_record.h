/// What the kernel is told about one piece of a render pass. While the piece is encoded, its record
/// only gets addresses of memory that is set aside in the beginning, and marks of what the programs
/// of draws do. Everything else is filled in at the end, by one function.
#pragma once

#include <cstdint>

#include "driver/render/framebuffer.h"
#include "driver/render/state_loader.h"

namespace Zarn {

class RenderPipeline;

/// What a record says beside the attachments.
struct PieceFacts {
    Framebuffer::Piece piece;
    const DepthStencilPlan& depthStencil;
    /// Draws of the driver cleared the attachments: there is nothing to render.
    bool isFastClear = false;
    bool skips = false;  ///< nothing is done at all

    TileWords tiles;
    std::uint64_t scissors = 0, depthBiases = 0;  ///< addresses of the tables

    Framebuffer::Drawn drawn;
    std::uint32_t barriers = 0;
    bool hasWholeArea = true;  ///< scissors are not corrected on the GPU
    bool testsVisibility = false, hasVisibilityGroup = false;
    bool onlyLinearTextures = false;  ///< are read by fragment functions

    EncoderIdentification identification;
    CounterSample vertexSamples, fragmentSamples;
    ZarnSpillDesc vertexSpill{}, fragmentSpill{};
};

/// In the beginning.
void reserveMemory(ContextCommon& common, ZarnRenderCommandRec& record);
void fillRecord(const Framebuffer& framebuffer, const PieceFacts& facts,
                DataBufferAllocator& buffers, ZarnRenderCommandRec& record);

// ---- Marks of draws

/// The pipeline is used in the piece.
void markPrograms(const RenderPipeline& pipeline, ZarnRenderCommandRec& record);
/// The piece writes compressed textures, or may.
void markStores(bool ofVertices, bool ofFragments, ZarnRenderCommandRec& record);
/// Commands may run any vertex program of the device.
void markUnknownVertices(ZarnRenderCommandRec& record);
/// Fragment functions run for pixels that no depth test lets through, since they write to memory.
void markUnseenPixels(ZarnRenderCommandRec& record);
/// The draws of one record become part of another.
void takeMarks(const ZarnRenderCommandRec& from, ZarnRenderCommandRec& into);

}  // namespace Zarn
