/// How the objects that applications hold keep their device alive. All threads make such objects on
/// the same device, so it counts them in several places, one for each group of threads.
#pragma once

#include <atomic>
#include <cstdint>

class GantrelTellanDevice;

class GantrelKeptDevice {
public:
    GantrelKeptDevice() = default;
    GantrelKeptDevice(const GantrelKeptDevice&) = delete;
    GantrelKeptDevice& operator=(const GantrelKeptDevice&) = delete;
    ~GantrelKeptDevice() {
        if (_device) letGo();
    }

    /// Once.
    void keep(GantrelTellanDevice* device);

private:
    void letGo();

    GantrelTellanDevice* _device = nullptr;
    std::atomic<std::uint32_t>* _count = nullptr;
};
