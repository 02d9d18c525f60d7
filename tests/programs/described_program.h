/// Images of described functions, and plans in a form that tests can compare.
#pragma once

#include <cstring>
#include <string>

#include "driver/programs/argument_gathering.h"
#include "driver/programs/state_load_encoder.h"
#include "platform/tellan/described_image.h"
#include "platform/tellan/reply_image.h"

namespace Zarn {

inline Ref<platform::Data> describedImage(platform::FunctionDescription description) {
    return platform::describedProgramImage(*platform::make<_TLQFunction>(std::move(description)));
}

/// What the image says of its program.
inline platform::ReplyImage::Table& program(platform::ReplyImage& image) {
    return image.metadata("__GPU_METADATA").table(0);
}

/// What stands in a state-load program.
template <class T>
T at(const ESLStateLoadEncoderGen1& encoder, std::size_t offset) {
    T value;
    std::memcpy(&value, encoder.program().data() + offset, sizeof value);
    return value;
}

/// "buffers 0 30; driver 13; "
inline std::string print(const SegmentedArgumentGatherer& plan) {
    constexpr const char* arrays[] = {"driver", "buffers", "textures", "samplers"};
    std::string text;
    for (const auto& [section, offsets] : plan.runs()) {
        text += arrays[section];
        for (const auto offset : offsets) text += " " + std::to_string(offset);
        text += "; ";
    }
    return text;
}

}  // namespace Zarn
