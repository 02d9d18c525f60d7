/// Tensors as an application asks the device for them: it names extents, and the driver decides
/// where the elements lie.
#include "driver/common/bits.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/resources/buffer.h"
#include "driver/resources/tensor.h"
#include "platform/tellan/tlq_require.h"

using platform::make;

namespace {

using Zarn::TensorElement;

// 64 bytes.
constexpr std::uint64_t paddedRowBits = 512;

// Tests a single bit of the usage, whose other bits do not matter here.
bool hasPaddedRows(const TLQTensorDescriptor& descriptor) {
    constexpr std::uint64_t paddedRows = 4;
    return descriptor.usage & paddedRows;
}

/// Elements packed one after the other, but for the ends of rows.
TLQTensorExtents packedStrides(const TLQTensorDescriptor& descriptor,
                               const TensorElement& element) {
    // Strides count elements, not bytes, and dimension 0 is the innermost with stride 1. Each
    // further stride is the one before times its extent, so padding added at dimension 1 carries
    // on outwards by itself.
    const auto& extents = descriptor.dimensions;
    TLQTensorExtents::Internal strides{.rank = extents.rank()};
    for (std::uint64_t d = 0; d < strides.rank; ++d) {
        auto& stride = strides.extent[d];
        stride = d == 0 ? 1 : strides.extent[d - 1] * extents[d - 1];
        if (d != 1) continue;
        // With 16-bit elements and rows of 10, a row has 160 bits, is rounded up to 512 and gets a
        // stride of 32 elements. Four such rows then make the next stride 128.
        if (hasPaddedRows(descriptor)) {
            stride = Zarn::roundUp(stride * element.bits, paddedRowBits) / element.bits;
        }
        // Rows of elements smaller than a byte must still begin at an aligned byte. Five 4-bit
        // elements take 20 bits; with an alignment of 1 byte that becomes 24 bits, a stride of 6.
        if (element.bits < 8) {
            stride = Zarn::roundUp(stride * element.bits, element.alignment * 8) / element.bits;
        }
    }
    return TLQTensorExtents(strides);
}

// Rank 0 stands for strides that were not given.
TLQTensorExtents stridesOr(const TLQTensorExtents& strides, const TLQTensorDescriptor& descriptor,
                           const TensorElement& element) {
    return strides.rank() ? strides : packedStrides(descriptor, element);
}

/// Up to the end of the outermost dimension.
std::uint64_t sizeInBits(const TLQTensorExtents& extents, const TLQTensorExtents& strides,
                         const TensorElement& element) {
    // The outermost stride already contains the inner dimensions and their padding, so the last
    // row counts in full: 4 rows at a stride of 32 elements of 16 bits are 2048 bits, or 256
    // bytes. A tensor of rank 0 holds one element.
    const auto rank = extents.rank();
    return rank ? element.bits * strides[rank - 1] * extents[rank - 1] : element.bits;
}

// Both ways of making a tensor end here, so that a failed initialization always gives null
// together with an error, and keepDevice() is called only for tensors that are handed out.
Ref<GantrelTellanTensor> handOut(Ref<ZarnFenworFamilyTensor> tensor, bool initialized,
                                 Ref<TLQError>* error) {
    if (!initialized) {
        TLQSetError(error, TLQQuenrothErrorDomain, 1, "There is no room for the tensor");
        return nullptr;
    }
    tensor->keepDevice();
    return tensor;
}

}  // namespace

Ref<GantrelTellanTensor> ZarnFenworFamilyDevice::newTensorWithDescriptor(
    TLQTensorDescriptor* descriptor, Ref<TLQError>* error) {
    if (!TLQRequire(descriptor, error)) return nullptr;
    setupDeferred();
    // Has to come before the element is looked up, because the pointer is dereferenced below
    // without a test.
    if (!descriptor->validateWithDevice(this, error)) return nullptr;
    const auto type = Zarn::tensorTypeCode(descriptor->dataType);
    const auto& element = *Zarn::tensorElement(type);
    const auto& extents = descriptor->dimensions;
    // Strides named in the descriptor are not used here; the driver lays out its own memory.
    const auto strides = packedStrides(*descriptor, element);
    auto bits = sizeInBits(extents, strides, element);
    // With one dimension there is no stride at index 1 to carry the padding, so the size itself is
    // rounded.
    if (extents.rank() == 1 && hasPaddedRows(*descriptor))
        bits = Zarn::roundUp(bits, paddedRowBits);
    const auto tensor = make<ZarnFenworFamilyTensor>();
    return handOut(tensor,
                   tensor->initWithDevice(this, Zarn::divideUp(bits, 8),
                                          {extents, strides, 0, type}, descriptor->usage,
                                          descriptor->resourceIndex, descriptor->resourceOptions),
                   error);
}

Ref<GantrelTellanTensor> ZarnFenworFamilyDevice::newTensorWithBuffer(
    GantrelTellanBuffer* buffer, TLQTensorDescriptor* descriptor, std::uint64_t offset,
    const TLQTensorExtents& strides, Ref<TLQError>* error) {
    if (!TLQRequire(descriptor, error) || !TLQRequire(buffer, error)) return nullptr;
    setupDeferred();
    if (!descriptor->validateWithDevice(this, error)) return nullptr;
    const auto type = Zarn::tensorTypeCode(descriptor->dataType);
    const auto& element = *Zarn::tensorElement(type);
    // The strides are filled in on a copy, which leaves the caller's descriptor untouched and lets
    // the validation see the strides that the tensor will really have.
    const auto described = descriptor->copy();
    described->strides = stridesOr(strides, *descriptor, element);
    if (!described->validateWithBuffer(buffer, offset, error)) return nullptr;
    const auto tensor = make<ZarnFenworFamilyTensor>();
    // The offset arrives in bytes and is passed on in elements: 64 bytes of 16-bit elements become
    // 32.
    return handOut(tensor,
                   tensor->initWithBuffer(buffer, this,
                                          {descriptor->dimensions, described->strides,
                                           offset * 8 / element.bits, type},
                                          descriptor->usage, descriptor->resourceIndex),
                   error);
}

Ref<GantrelTellanTensor> ZarnFenworFamilyBuffer::newTensorWithDescriptor(
    TLQTensorDescriptor* descriptor, std::uint64_t offset, Ref<TLQError>* error) {
    if (!TLQRequire(descriptor, error)) return nullptr;
    // The device takes strides from the argument and not from the descriptor, so they are passed
    // along explicitly.
    return device()->newTensorWithBuffer(this, descriptor, offset, descriptor->strides, error);
}

TLQSizeAndAlign ZarnFenworFamilyDevice::tensorSizeAndAlignWithDescriptor(
    TLQTensorDescriptor* descriptor) {
    if (!TLQRequire(descriptor)) return {};
    const auto* element = Zarn::tensorElement(Zarn::tensorTypeCode(descriptor->dataType));
    // Nothing has validated the descriptor on this path, so a type without an element is answered
    // with an empty result.
    if (!element) return {};
    const auto strides = stridesOr(descriptor->strides, *descriptor, *element);
    return {Zarn::divideUp(sizeInBits(descriptor->dimensions, strides, *element), 8),
            element->alignment};
}

Ref<GantrelTellanTensor> ZarnFenworFamilyDevice::tlqTensorFromGpuResourceID(
    std::uint64_t identifier) {
    // Only the low 29 bits select the state in the pool; 0x20000005 leads to entry 5.
    constexpr std::uint64_t indexMask = 0x1FFFFFFF;
    return platform::cast<GantrelTellanTensor>(
        _impl->pools->tensorStates.owner(std::uint32_t(identifier & indexMask)));
}
