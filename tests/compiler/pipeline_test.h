/// What tests of pipelines need: a device, functions for it, and the last failure as a text.
#pragma once

#include <gtest/gtest.h>

#include <optional>
#include <string>

#include "platform/tellan/reply_image.h"
#include "platform/tellan/tlq_compiler.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"
#include "tests/device/new_device.h"

constexpr std::uint64_t rgba8 = TLQPixelFormatRGBA8, rgba16Float = TLQPixelFormatRGBA16F;

class PipelineTest : public testing::Test {
protected:
    using Reply = std::optional<TLQBinaryRequestReply>;

    Ref<_TLQFunction> function(platform::FunctionDescription description) {
        const auto name = description.name;
        return TLQLibrary::describe(device, {std::move(description)})->newFunctionWithName(name);
    }
    Ref<_TLQFunction> function(platform::FunctionDescription description, std::uint64_t type) {
        description.type = type;
        return function(std::move(description));
    }
    /// A function that is compiled by itself.
    Ref<_TLQFunction> binaryFunction(platform::FunctionDescription description) {
        auto binary = function(std::move(description), TLQFunctionTypeVisible);
        device->compileVisibleFunction(binary.get(), nullptr, &error);
        EXPECT_FALSE(error) << failure();
        return binary;
    }
    /// "CODE: TEXT" of the last failure.
    std::string failure() const {
        return error ? std::to_string(error->code) + ": " + error->description : "";
    }

    const Ref<ZarnFenworDevice> device = newDevice();
    Ref<TLQError> error;
};
