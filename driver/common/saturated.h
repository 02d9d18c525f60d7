/// Floats become whole numbers as the GPU converts them, for every value that there is.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

namespace Zarn {

/// No number gives 0, and what does not fit the nearest that does.
template <class Integer>
Integer saturated(double value) {
    using Limits = std::numeric_limits<Integer>;
    if (std::isnan(value)) return 0;
    return Integer(std::clamp(value, double(Limits::min()), double(Limits::max())));
}

}  // namespace Zarn
