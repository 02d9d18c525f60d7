#include "driver/codec/subblock_coder.h"

const Zarn::HalvaneCompressionGen2::SubblockCoders Zarn::HalvaneCompressionGen2::kPortableCoders =
    kCoders;
