/*
 * Makes the shared coder table available as the portable one, on every processor.
 */
#include "driver/codec/subblock_coders.h"

const Zarn::HalvaneCompressionGen2::SubblockCoders Zarn::HalvaneCompressionGen2::kPortableCoders =
    kCoders;
