/// Copies between slices of tensors, as the kernel gets to know them.
#pragma once

#include <cstdint>
#include <optional>

#include "driver/hardware/tensor_copy_arguments.h"
#include "driver/resources/tensor.h"

namespace Zarn {

struct TensorCopy {
    TensorCopyArguments arguments;
    std::uint64_t threads;
};

struct TensorPlace {
    const Tensor& tensor;
    const TLQTensorSlice& slice;
};

/// None when a slice leaves its tensor or begins inside a byte, or when the two do not hold the
/// same elements.
std::optional<TensorCopy> planTensorCopy(const TensorPlace& destination, const TensorPlace& source);

}  // namespace Zarn
