#include "driver/blit/tensor_copy.h"

#include <algorithm>

#include "driver/common/bits.h"

namespace Zarn {
namespace {

/// What a thread moves.
struct Unit {
    std::uint32_t bytes, elements;
};

/// Elements smaller than a byte move together. As many as their type is aligned to, or fewer when a
/// slice does not begin or end there; none when one begins inside a byte.
std::optional<Unit> unitOf(const TensorElement& element, const TLQTensorSlice& a,
                           const TLQTensorSlice& b) {
    if (element.bits >= 8) return Unit{element.bytes, 1};
    for (std::uint32_t bytes = element.alignment; bytes != 0; bytes /= 2) {
        const auto elements = 8 * bytes / element.bits;
        const auto fits = [=](const TLQTensorSlice& slice) {
            return slice.origin[0] % elements == 0 && slice.dimensions[0] % elements == 0;
        };
        if (fits(a) && fits(b)) return Unit{bytes, elements};
    }
    return std::nullopt;
}

struct Side {
    TensorCopyArguments::Dimensions origin{}, stride{}, counts{};
    std::uint32_t rank;
    std::uint64_t elements = 1;

    Side(const TensorPlace& place, const Unit& unit)
        : rank(std::uint32_t(place.slice.dimensions.rank())) {
        const auto& [tensor, slice] = place;
        const auto bits = tensor.element().bits;
        for (std::uint32_t d = 0; d < rank; ++d) {
            const auto extent = slice.dimensions[d];
            if (extent == 0) continue;
            elements *= extent;
            counts[d] = divideUp(elements, unit.elements);
            const bool sharesBytes = d == 0 && unit.elements > 1;
            origin[d] = sharesBytes ? slice.origin[d] / unit.elements : slice.origin[d];
            stride[d] = sharesBytes ? unit.bytes : tensor.strideOfDimension(d) * bits / 8;
        }
        if (rank != 0) return;
        rank = 1;
        counts[0] = stride[0] = 1;
    }
};

/// A slice without dimensions is the element of a tensor without dimensions.
bool isSlice(const TensorPlace& place) {
    return place.tensor.contains(place.slice) &&
           (place.slice.dimensions.rank() != 0 || place.tensor.layout().dimensions.rank() == 0);
}

}  // namespace

std::optional<TensorCopy> planTensorCopy(const TensorPlace& destination,
                                         const TensorPlace& source) {
    const auto& element = source.tensor.element();
    if (!isSlice(destination) || !isSlice(source) ||
        element.bits != destination.tensor.element().bits) {
        return std::nullopt;
    }
    const auto unit = unitOf(element, destination.slice, source.slice);
    if (!unit) return std::nullopt;
    const Side to(destination, *unit), from(source, *unit);
    if (to.elements != from.elements) return std::nullopt;
    return TensorCopy{{from.origin, to.origin, from.stride, to.stride, from.counts, to.counts,
                       unit->bytes, std::max(from.rank, to.rank), from.rank, to.rank},
                      divideUp(from.elements, unit->elements)};
}

}  // namespace Zarn
