/// The debug encoder of the classic API. The driver neither captures nor dumps, and tools may ask
/// for it all the same.
#pragma once

#include "platform/gantrel/command_encoder.h"

class ZarnFenworFamilyDebugContext final : public GantrelTellanDebugCommandEncoder {
public:
    void startCaptureWithSettings(platform::Object*, platform::Object*) override {}
    void startCaptureWithSettings(platform::Object*) override {}
    void startCapture() override {}
    void stopCapture(platform::Object*) override {}
    void stopCapture() override {}
    std::uint32_t getLastStartStopCaptureResult() override { return 0; }
    void dumpBuffer(GantrelTellanBuffer*, const std::string&) override {}
    void dumpBuffer(GantrelTellanBuffer*) override {}
    void dumpTexture(GantrelTellanTexture*, const std::string&, bool) override {}
    void dumpTexture(GantrelTellanTexture*, const std::string&) override {}
    void dumpTexture(GantrelTellanTexture*) override {}
    void postFinishEvent(GantrelTellanEvent*) override {}
    void postFinishEvent() override {}
};
