/*
 * Plans a copy between two tensor slices whose elements have the same size, as the counts, strides
 * and address ranges that a kernel needs. planTensorCopy checks the slices, unitOf chooses how
 * many bytes a thread moves, and one Side for each slice converts its origin and extents into such
 * units. A failed check gives no plan, and no command is recorded here.
 */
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
/// slice does not begin or end there; none when one begins or ends inside a byte.
std::optional<Unit> unitOf(const TensorPlace& destination, const TensorPlace& source) {
    const auto& element = source.tensor.element();
    const auto &a = destination.slice, &b = source.slice;
    if (element.bits >= 8) return Unit{element.bytes, 1};
    // Tries the largest unit first. With 4-bit elements aligned to 4 bytes these are 8 elements,
    // then 4, then 2.
    for (std::uint32_t bytes = element.alignment; bytes != 0; bytes /= 2) {
        const auto elements = 8 * bytes / element.bits;
        const auto fits = [=](const TLQTensorSlice& slice) {
            return slice.origin[0] % elements == 0 && slice.dimensions[0] % elements == 0;
        };
        if (fits(a) && fits(b)) return Unit{bytes, elements};
    }
    // What a whole row leaves of its last byte belongs to nobody.
    const std::uint32_t elements = 8 / element.bits;
    // A row of five 4-bit elements fits no unit above. If it ends the destination's row, three
    // whole bytes may be written, as no element follows in the last one.
    const bool endsRow = a.dimensions[0] == b.dimensions[0] &&
                         a.origin[0] + a.dimensions[0] == destination.tensor.layout().dimensions[0];
    const bool beginsByte = a.origin[0] % elements == 0 && b.origin[0] % elements == 0;
    return endsRow && beginsByte ? std::optional(Unit{1, elements}) : std::nullopt;
}

struct Side {
    TensorCopyArguments::Dimensions origin{}, stride{}, counts{};
    std::uint32_t rank;
    std::uint64_t elements = 1, units = 1;
    GPUVirtualAddressRange range;

    Side(const TensorPlace& place, const Unit& unit)
        : rank(std::uint32_t(place.slice.dimensions.rank())), range{0, unit.bytes} {
        const auto& [tensor, slice] = place;
        const auto bits = tensor.element().bits;
        // In dimensions that only its origin has, the slice has one element.
        const auto given = rank;
        if (rank != 0) rank = std::max(rank, std::uint32_t(slice.origin.rank()));
        for (std::uint32_t d = 0; d < rank; ++d) {
            const auto extent = d < given ? slice.dimensions[d] : 1;
            elements *= extent;
            const auto unitsAcross = d == 0 ? divideUp(extent, unit.elements) : extent;
            units *= unitsAcross;
            // Running products, not extents: 4, 3 and 2 units become 4, 12 and 24.
            counts[d] = units;
            const bool sharesBytes = d == 0 && unit.elements > 1;
            origin[d] = sharesBytes ? slice.origin[d] / unit.elements : slice.origin[d];
            stride[d] = sharesBytes ? unit.bytes : tensor.strideOfDimension(d) * bits / 8;
            range.start += origin[d] * stride[d];
            // Starts from one unit and adds the distance to the last: three units of 4 bytes at a
            // stride of 4 give 4 + 8 = 12. An extent of zero would wrap around.
            range.length += (unitsAcross - 1) * stride[d];
        }
        // A single element is presented as one dimension with one unit.
        if (rank != 0) return;
        rank = 1;
        counts[0] = stride[0] = 1;
    }
};

}  // namespace

bool TensorPlace::isEmpty() const {
    const auto& [rank, extents] = slice.dimensions.tensorExtentsInternal();
    if (rank == 0) return tensor.layout().dimensions.rank() != 0;
    return std::find(extents, extents + rank, 0) != extents + rank;
}

std::optional<TensorCopy> planTensorCopy(const TensorPlace& destination,
                                         const TensorPlace& source) {
    if (!destination.tensor.contains(destination.slice) || !source.tensor.contains(source.slice) ||
        source.tensor.element().bits != destination.tensor.element().bits) {
        return std::nullopt;
    }
    const auto unit = unitOf(destination, source);
    if (!unit) return std::nullopt;
    const Side to(destination, *unit), from(source, *unit);
    // Shapes may differ as long as the totals agree: 2 by 6 can go to 3 by 4.
    if (to.elements != from.elements) return std::nullopt;
    return TensorCopy{{from.origin, to.origin, from.stride, to.stride, from.counts, to.counts,
                       unit->bytes, std::max(from.rank, to.rank), from.rank, to.rank},
                      from.units,
                      to.range,
                      from.range};
}

}  // namespace Zarn
