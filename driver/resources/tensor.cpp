/*
 * Lays typed elements over a buffer, publishes them to the GPU and copies slices between them and
 * client memory. The runtime's tensor brings a client's buffer or makes its own; then Tensor::init
 * picks the element by its code, rounds the strides, checks the bounds, takes a pool slot and
 * writes the state there. Slices go through copySlice, which turns indices into bit positions, so
 * that elements smaller than a byte take the same path as the others. The other methods rely on an
 * init that succeeded.
 */
#include "driver/resources/tensor.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "driver/common/bits.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/hardware/tensor_state.h"

namespace Zarn {
namespace {

// clang-format off
constexpr TensorElement elements[] = {
    // bytes, bits, alignment, data type
    {8, 64,  8, 0},
    {4, 32,  4, TLQDataTypeFloat},
    {4, 32,  4, 0},
    {2, 16,  2, TLQDataTypeBFloat},
    {2, 16,  2, TLQDataTypeHalf},
    {1,  8,  1, 0},
    {1,  8,  1, 0},
    {1,  8,  1, 0, true},
    {1,  8,  1, 0, true},
    {1,  8,  1, 0, true},
    {1,  8,  1, 0},
    {1,  2, 16, 0, true},
    {1,  2, 16, 0, true},
    {1,  3, 24, 0, true},
    {1,  3, 24, 0, true},
    {1,  4, 16, TLQDataTypeUInt4, true},
    {1,  4, 16, TLQDataTypeInt4, true},
    {1,  8,  1, TLQDataTypeUChar},
    {1,  8,  1, TLQDataTypeChar},
    {2, 16,  2, TLQDataTypeUShort},
    {2, 16,  2, TLQDataTypeShort},
    {4, 32,  4, TLQDataTypeUInt},
    {4, 32,  4, TLQDataTypeInt},
    {1,  8,  1, 0},
    {1,  8,  1, 0},
};
// clang-format on

constexpr std::uint8_t noType = 31;

/// Copies bits, the lowest of a byte first, and leaves their neighbours alone.
void copyBits(std::uint8_t* to, std::uint64_t toBit, const std::uint8_t* from,
              std::uint64_t fromBit, std::uint64_t count) {
    while (count != 0) {
        auto* target = to + toBit / 8;
        const auto* source = from + fromBit / 8;
        const unsigned targetShift = toBit % 8, sourceShift = fromBit % 8;
        std::uint64_t piece;
        if (targetShift == 0 && sourceShift == 0 && count >= 8) {
            // Whole bytes go at once, and a rest of less than 8 bits is left to the next round: of
            // 20 bits, 16 are copied here.
            piece = count / 8 * 8;
            std::memcpy(target, source, piece / 8);
        } else {
            // Such a piece stays inside one byte on both sides. Copying 12 bits from bit 0 to bit
            // 4 takes three pieces of 4, since in each round one side is 4 bits into its byte.
            piece = std::min<std::uint64_t>(8 - std::max(targetShift, sourceShift), count);
            const unsigned mask = (1u << piece) - 1;
            const unsigned value = *source >> sourceShift & mask;
            *target = std::uint8_t((*target & ~(mask << targetShift)) | value << targetShift);
        }
        toBit += piece;
        fromBit += piece;
        count -= piece;
    }
}

/// Programs step from row to row in whole bytes, and everybody else has to find the same elements.
TLQTensorExtents inWholeBytes(const TLQTensorExtents& strides, const TensorElement& element) {
    if (element.bits >= 8 || 8 % element.bits != 0) return strides;
    auto rounded = strides.tensorExtentsInternal();
    // The innermost stride stays as it is. With 4-bit elements, an outer stride of 5 becomes 6,
    // which is 3 bytes; with 2-bit elements it becomes 8, which is 2 bytes.
    for (std::uint64_t d = 1; d < rounded.rank; ++d) {
        rounded.extent[d] = roundUp(rounded.extent[d], 8u / element.bits);
    }
    return TLQTensorExtents(rounded);
}

}  // namespace

// A code is the index of a row, so the rows must keep their places. Codes past the end, such as
// 31, give null, and Tensor::init refuses them.
const TensorElement* tensorElement(std::uint8_t code) {
    return code < std::size(elements) ? &elements[code] : nullptr;
}

std::uint8_t tensorTypeCode(std::uint64_t dataType) {
    const auto* found = std::find_if(std::begin(elements), std::end(elements), [&](const auto& e) {
        // Rows that the API cannot name hold 0, so a request for 0 must not match the first of
        // them.
        return dataType != 0 && e.dataType == dataType;
    });
    return found == std::end(elements) ? noType : std::uint8_t(found - elements);
}

Tensor::~Tensor() {
    // When init stopped before it had a slot, there is nothing to take back.
    if (_slot) _pool.clearShadow(_slot.index(), shadow());
}

bool Tensor::init(const GantrelTellanBuffer& buffer, const TensorLayout& layout,
                  std::uint64_t resourceIndex) {
    _layout = layout;
    _element = tensorElement(layout.type);
    if (!_element) return false;
    // Rounding comes before the bounds check, because wider rows may reach beyond the end of the
    // buffer.
    _layout.strides = inWholeBytes(layout.strides, *_element);
    if (!fits(buffer.length())) return false;
    _slot = _pool.allocate(1, resourceIndex);
    if (!_slot) return false;
    // Stays null without a CPU mapping, and copySlice then refuses.
    if (buffer.virtualAddress()) _memory = buffer.virtualAddress() + byteOffset();
    // Comes last, because it writes into the slot and needs the rounded strides.
    publish(buffer.gpuAddress() + byteOffset());
    return true;
}

// The bounds check and the slices both ask here, so that they agree on where neighbours in the
// innermost dimension lie.
std::uint64_t Tensor::strideOfDimension(unsigned dimension) const {
    return dimension == 0 && _element->neighboursTouch ? 1 : _layout.strides[dimension];
}

// Compares the index of the last element with the number of elements that the buffer has room for.
// 100 bytes hold 25 elements of 32 bits: offset 1, extents 4 x 6 and strides 1 and 4 give 1 + 3 +
// 20 = 24, which just fits.
bool Tensor::fits(std::uint64_t length) const {
    const auto rank = _layout.dimensions.rank();
    if (rank > TensorState::maximumRank || _layout.strides.rank() != rank) return false;
    const auto room = length * 8 / _element->bits;
    if (_layout.offset >= room) return false;
    std::uint64_t last = _layout.offset;
    for (unsigned d = 0; d < rank; ++d) {
        std::uint64_t distance;
        // An empty dimension has no last element, and its extent minus 1 would wrap around.
        // Overflow counts as not fitting; otherwise a huge stride could come out as a small index
        // and pass.
        if (_layout.dimensions[d] == 0 ||
            __builtin_mul_overflow(_layout.dimensions[d] - 1, strideOfDimension(d), &distance) ||
            __builtin_add_overflow(last, distance, &last)) {
            return false;
        }
    }
    return last < room;
}

/// Lets programs find the tensor, and `tlqTensorFromGpuResourceID` too.
void Tensor::publish(std::uint64_t gpuAddress) {
    TensorState state;
    state.gpuAddress = gpuAddress;
    state.type = TensorTypeByte{}.set<TensorTypeByte::Code>(_layout.type).raw();
    state.elementBytes = _element->bytes;
    state.rank = std::uint8_t(_layout.dimensions.rank());
    for (unsigned d = 0; d < state.rank; ++d) {
        state.setExtent(d, _layout.dimensions[d]);
        // Programs get strides in bytes. Rounding up gives 4-bit elements with stride 1 a stride
        // of 1 byte instead of 0.
        state.setStride(d, divideUp(_layout.strides[d] * _element->bits, 8));
    }
    _pool.write(_slot.index(), state);
    _pool.setShadow(_slot.index(), shadow());
}

std::uint64_t Tensor::shadow() const {
    // The cast to the base class comes first, because a base may lie at another address than the
    // object. Whoever turns the number back into a pointer has to start from platform::Object as
    // well.
    return reinterpret_cast<std::uintptr_t>(static_cast<platform::Object*>(&_owner));
}

// ---- Slices

bool Tensor::contains(const TLQTensorSlice& slice) const {
    // A dimension that one side lacks has extent 1, so the ranks of slice and tensor may differ.
    const auto extentOf = [](const TLQTensorExtents& extents, std::uint64_t dimension) {
        return dimension < extents.rank() ? extents[dimension] : 1;
    };
    const auto rank =
        std::max({_layout.dimensions.rank(), slice.dimensions.rank(), slice.origin.rank()});
    for (std::uint64_t d = 0; d < rank; ++d) {
        const auto extent = extentOf(_layout.dimensions, d), length = extentOf(slice.dimensions, d);
        // The length is compared first, so that the subtraction cannot wrap. With extent 8 and
        // length 3, the origin may be at most 5.
        if (length > extent || slice.origin[d] > extent - length) return false;
    }
    return true;
}

bool Tensor::copySlice(Direction direction, const TLQTensorSlice& slice, std::uint8_t* client,
                       const TLQTensorExtents& clientStrides) {
    const auto rank = slice.dimensions.rank();
    if (!_memory || !contains(slice) || clientStrides.rank() < rank) return false;

    const auto bits = _element->bits;
    const auto copy = [&](std::uint64_t tensorIndex, std::uint64_t clientIndex,
                          std::uint64_t count) {
        // Indices count from the tensor's first element, since `_memory` already includes the
        // offset of the layout.
        const auto tensorBit = tensorIndex * bits, clientBit = clientIndex * bits;
        if (direction == Direction::toTensor) {
            copyBits(_memory, tensorBit, client, clientBit, count * bits);
        } else {
            copyBits(client, clientBit, _memory, tensorBit, count * bits);
        }
    };
    const auto innerStride = strideOfDimension(0);
    // Where elements touch on both sides, a row is one run of bits and takes a single copy.
    // Otherwise elements are copied one by one.
    const bool wholeRows = rank > 0 && innerStride == 1 && clientStrides[0] == 1;

    // From the outermost dimension inwards.
    const auto walk = [&](const auto& self, std::uint64_t dimensions, std::uint64_t tensorIndex,
                          std::uint64_t clientIndex) -> void {
        // Ends the recursion at a single element. A slice of rank 0 comes here directly and copies
        // one element too.
        if (dimensions == 0) return copy(tensorIndex, clientIndex, 1);
        const auto d = dimensions - 1;
        if (d == 0 && wholeRows) return copy(tensorIndex, clientIndex, slice.dimensions[0]);
        for (std::uint64_t i = 0; i < slice.dimensions[d]; ++i) {
            self(self, d, tensorIndex + i * strideOfDimension(unsigned(d)),
                 clientIndex + i * clientStrides[d]);
        }
    };
    // The client's memory begins with the slice, so the origin counts on the tensor's side alone.
    // Origin (2, 3) with strides 1 and 10 starts at element 32.
    std::uint64_t first = 0;
    for (unsigned d = 0; d < slice.origin.rank(); ++d)
        first += slice.origin[d] * strideOfDimension(d);
    walk(walk, rank, first, 0);
    return true;
}

}  // namespace Zarn

// ---- The runtime's side

bool ZarnFenworFamilyTensor::init(GantrelTellanBuffer* buffer, ZarnFenworFamilyDevice* device,
                                  const Zarn::TensorLayout& layout, std::uint64_t usage,
                                  std::uint64_t resourceIndex) {
    if (!GantrelTellanTensor::initWithBuffer(buffer)) return false;
    _usage = usage;
    // The implementation keeps a reference to this object and gives its address to the pool, so
    // the object must stay where it is.
    _impl.emplace(device->impl()->pools->tensorStates, *this);
    if (!_impl->init(*buffer, layout, resourceIndex)) return false;
    device->telemetry().use(Zarn::TelemetryFeature::TensorHandle);
    return true;
}

bool ZarnFenworFamilyTensor::initWithDevice(ZarnFenworFamilyDevice* device, std::uint64_t length,
                                            const Zarn::TensorLayout& layout, std::uint64_t usage,
                                            std::uint64_t resourceIndex,
                                            std::uint64_t resourceOptions) {
    const auto descriptor = platform::make<TLQBufferDescriptor>();
    descriptor->length = length;
    descriptor->resourceOptions = resourceOptions;
    _internalBuffer = device->newBufferWithDescriptor(descriptor.get());
    return init(_internalBuffer.get(), device, layout, usage, resourceIndex);
}

bool ZarnFenworFamilyTensor::initWithBuffer(GantrelTellanBuffer* buffer,
                                            ZarnFenworFamilyDevice* device,
                                            const Zarn::TensorLayout& layout, std::uint64_t usage,
                                            std::uint64_t resourceIndex) {
    // What the API reports hangs on this pointer. With a client's buffer it shows that buffer, the
    // byte offset and the strides; with an internal one it shows null, 0 and empty extents.
    _clientBuffer = buffer;
    return init(buffer, device, layout, usage, resourceIndex);
}

TLQTensorExtents ZarnFenworFamilyTensor::strides() const {
    // These are the strides after rounding, which can be larger than those that the application
    // passed.
    return _clientBuffer ? _impl->layout().strides : TLQTensorExtents{};
}

void ZarnFenworFamilyTensor::replaceSlice(const TLQTensorSlice& slice, const void* bytes,
                                          const TLQTensorExtents& strides) {
    // Only read, in this direction.
    auto* client = static_cast<std::uint8_t*>(const_cast<void*>(bytes));
    // Nothing is returned to the caller, so a refused slice shows only in this report.
    if (!_impl->copySlice(Zarn::Tensor::Direction::toTensor, slice, client, strides)) {
        TLQReportFailure(0, "replaceSlice", "the tensor has no such slice for the CPU");
    }
}

void ZarnFenworFamilyTensor::getBytes(void* bytes, const TLQTensorExtents& strides,
                                      const TLQTensorSlice& slice) {
    auto* client = static_cast<std::uint8_t*>(bytes);
    if (!_impl->copySlice(Zarn::Tensor::Direction::toClient, slice, client, strides)) {
        TLQReportFailure(0, "getBytes", "the tensor has no such slice for the CPU");
    }
}

void ZarnFenworFamilyTensor::replaceSliceOrigin(const TLQTensorExtents& origin,
                                                const TLQTensorExtents& sliceDimensions,
                                                const void* bytes,
                                                const TLQTensorExtents& strides) {
    replaceSlice({origin, sliceDimensions}, bytes, strides);
}

void ZarnFenworFamilyTensor::getBytes(void* bytes, const TLQTensorExtents& strides,
                                      const TLQTensorExtents& sliceOrigin,
                                      const TLQTensorExtents& sliceDimensions) {
    getBytes(bytes, strides, {sliceOrigin, sliceDimensions});
}
