/// How the objects that applications hold keep their device alive. All threads make such objects on
/// the same device, so it counts them in several places, one for each group of threads.
#pragma once

#include <atomic>
#include <cstdint>
#include <utility>

class GantrelTellanDevice;

class GantrelKeptDevice {
public:
    GantrelKeptDevice() = default;
    explicit GantrelKeptDevice(GantrelTellanDevice* device) { keep(device); }
    GantrelKeptDevice(const GantrelKeptDevice& other) {
        if (other._device) keep(other._device);
    }
    GantrelKeptDevice(GantrelKeptDevice&& other) noexcept
        : _device(std::exchange(other._device, nullptr)), _count(other._count) {}
    GantrelKeptDevice& operator=(GantrelKeptDevice other) noexcept {
        std::swap(_device, other._device);
        std::swap(_count, other._count);
        return *this;
    }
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
