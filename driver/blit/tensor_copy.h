/// Copies between slices of tensors, as the kernel gets to know them.
#pragma once

#include <cstdint>
#include <optional>

#include "driver/common/address_set.h"
#include "driver/hardware/tensor_copy_arguments.h"
#include "driver/resources/tensor.h"

namespace Zarn {

struct TensorCopy {
    TensorCopyArguments arguments;
    std::uint64_t threads;
    GPUVirtualAddressRange destination, source;  ///< of the slices, from the tensors' addresses on
};

struct TensorPlace {
    const Tensor& tensor;
    const TLQTensorSlice& slice;

    /// Some dimension has no extent. A slice without dimensions is the element of a tensor without
    /// dimensions, and nothing of any other.
    bool isEmpty() const;
};

/// None when a slice leaves its tensor, when one begins or ends inside a byte, or when the two do
/// not hold as many elements of the same size. Neither is empty.
std::optional<TensorCopy> planTensorCopy(const TensorPlace& destination, const TensorPlace& source);

}  // namespace Zarn
