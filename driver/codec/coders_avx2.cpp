/*
 * Makes the shared coder table available as the AVX2 one, on x86-64 only.
 */
#ifdef __x86_64__
#include "driver/codec/subblock_coders.h"

const Zarn::HalvaneCompressionGen2::SubblockCoders Zarn::HalvaneCompressionGen2::kAvx2Coders =
    kCoders;
#endif
