/// Blits that are drawn as points. Their vertices do all the work, in a whole render command that
/// renders nothing. So they can do what other blits cannot: read several samples, and write them to
/// rows that no texture can have. Blit encoders also copy and reset indirect commands this way.
#pragma once

#include <cstdint>

#include "driver/blit/blit_commands.h"

namespace Zarn {

class ContextCommon;
struct ZarnRenderCommandRec;

// Each leaves its record open. Whoever calls it identifies the record, and binds the resources of
// both sides.

/// From a texture to rows.
ZarnRenderCommandRec& blitTextureToBufferWithTA(ContextCommon& common, const Blit& blit,
                                                std::uint64_t encoderIdentifier);
// Of indirect command buffers.
ZarnRenderCommandRec& blitCopyICBWithTA(ContextCommon& common, const BlitMemory& commands,
                                        const BlitMemory& source,
                                        const IndirectBlitArguments& record, std::uint32_t count,
                                        std::uint64_t encoderIdentifier);
ZarnRenderCommandRec& blitResetICBWithTA(ContextCommon& common, const BlitMemory& commands,
                                         const IndirectBlitArguments& record, std::uint32_t count,
                                         std::uint64_t encoderIdentifier);

}  // namespace Zarn
