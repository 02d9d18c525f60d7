/// Copies rectangles of elements between an uncompressed level and the rows of an application.
#pragma once

#include <cstdint>

#include "driver/texture_access/element_layout.h"
#include "driver/texture_access/texture_description.h"

namespace Zarn {

/// `client` is where the region's first element lies; its rows are `pitch` bytes apart.
void copyElements(const ElementLayout& layout, std::uint8_t* level, const ElementRegion& region,
                  std::uint8_t* client, std::uint64_t pitch, CopyDirection direction);

/// The same for formats whose blocks the application keeps in Morton order too, the row bit first,
/// `client` being the region's first block.
void copyMortonElements(const ElementLayout& layout, std::uint8_t* level,
                        const ElementRegion& region, std::uint8_t* client, CopyDirection direction);

}  // namespace Zarn
