/// How the objects that applications hold keep their device alive. It counts their references where
/// they were made, also when they go on another thread: command buffers do that all the time.
#pragma once

#include <cstddef>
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
        : _device(std::exchange(other._device, nullptr)), _share(other._share) {}
    GantrelKeptDevice& operator=(GantrelKeptDevice other) noexcept {
        std::swap(_device, other._device);
        std::swap(_share, other._share);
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
    std::size_t _share = 0;
};
