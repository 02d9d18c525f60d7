/// Compute encoders through which the framework does work of its own for applications.
#pragma once

#include <cstdint>
#include <span>

class GantrelTellanResource;

class GantrelTaskEncoder {
public:
    struct Use {
        GantrelTellanResource* resource;
        std::uint64_t usage;
    };
    /// What the next dispatches use, until another task begins. `useResource` holds for all that
    /// follow: an encoder could not do many tasks.
    virtual void beginTask(std::span<const Use> uses) = 0;

protected:
    ~GantrelTaskEncoder() = default;
};
