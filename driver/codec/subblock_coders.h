/// The coders of all pixel formats for the instruction set that the including file is compiled for.
#pragma once

#include "driver/codec/subblock_decoder.h"
#include "driver/codec/subblock_encoder.h"

namespace Zarn::HalvaneCompressionGen2 {
namespace {

template <std::size_t... f>
constexpr SubblockCoders everyFormat(std::index_sequence<f...>) {
    return {SubblockCoder{SubblockEncoder<PixelFormat(f)>::encode,
                          SubblockEncoder<PixelFormat(f)>::store,
                          SubblockDecoder<PixelFormat(f)>::decode}...};
}
constexpr SubblockCoders kCoders = everyFormat(std::make_index_sequence<kFormats.size()>{});

}  // namespace
}  // namespace Zarn::HalvaneCompressionGen2
