/// Tensors: a buffer's memory seen as elements in up to 15 dimensions. Programs find them through
/// the tensor-state pool; the CPU copies slices in and out. What the GPU does with a tensor is the
/// encoders' business.
#pragma once

#include <cstdint>
#include <optional>

#include "driver/resources/mempool.h"
#include "platform/gantrel/resource.h"

class ZarnFenworFamilyDevice;

namespace Zarn {

/// How elements of a type lie in memory.
struct TensorElement {
    std::uint8_t bytes, bits;
    std::uint8_t alignment;        ///< bytes
    std::uint64_t dataType;        ///< of the API; 0 for types that it cannot name
    bool neighboursTouch = false;  ///< in the innermost dimension, whatever its stride says
};

/// By the code that the GPU knows; none for a code without a type.
const TensorElement* tensorElement(std::uint8_t code);
/// The code for a data type of the API; 31 stands for those that tensors do not hold.
std::uint8_t tensorTypeCode(std::uint64_t dataType);

/// Where the elements lie in their buffer. Strides and offset count elements; dimension 0 is the
/// innermost.
struct TensorLayout {
    TLQTensorExtents dimensions, strides;
    std::uint64_t offset = 0;
    std::uint8_t type = 0;  ///< the GPU's code
};

class Tensor {
public:
    /// `owner` is the tensor to which the index leads back.
    Tensor(Mempool& pool, GantrelTellanTensor& owner) : _pool(pool), _owner(owner) {}
    ~Tensor();

    /// False when the elements are not all inside the buffer, or no index is left.
    bool init(const GantrelTellanBuffer& buffer, const TensorLayout& layout,
              std::uint64_t resourceIndex);

    const TensorLayout& layout() const { return _layout; }
    const TensorElement& element() const { return *_element; }
    std::uint64_t byteOffset() const { return _layout.offset * _element->bits / 8; }
    std::uint64_t strideOfDimension(unsigned dimension) const;
    /// Its place in the tensor-state pool.
    std::uint32_t index() const { return _slot.index(); }

    bool contains(const TLQTensorSlice& slice) const;

    enum class Direction { toTensor, toClient };
    /// Copies exactly the slice's elements; client elements lie `clientStrides` apart. False, and
    /// nothing is copied, for a slice that is not all in the tensor.
    bool copySlice(Direction direction, const TLQTensorSlice& slice, std::uint8_t* client,
                   const TLQTensorExtents& clientStrides);

private:
    bool fits(std::uint64_t length) const;
    void publish(std::uint64_t gpuAddress);
    /// By which the pool knows the owner.
    std::uint64_t shadow() const;

    Mempool& _pool;
    GantrelTellanTensor& _owner;
    TensorLayout _layout;
    const TensorElement* _element = nullptr;
    std::uint8_t* _memory = nullptr;  ///< of the first element; null without a CPU mapping
    RangeAllocation _slot;
};

}  // namespace Zarn

/// What applications get.
class ZarnFenworFamilyTensor final : public GantrelTellanTensor {
public:
    /// With a buffer of its own.
    bool initWithDevice(ZarnFenworFamilyDevice* device, std::uint64_t length,
                        const Zarn::TensorLayout& layout, std::uint64_t usage,
                        std::uint64_t resourceIndex, std::uint64_t resourceOptions);
    /// Over a buffer of the application.
    bool initWithBuffer(GantrelTellanBuffer* buffer, ZarnFenworFamilyDevice* device,
                        const Zarn::TensorLayout& layout, std::uint64_t usage,
                        std::uint64_t resourceIndex);

    const Zarn::Tensor& impl() const { return *_impl; }
    /// Holds the elements, from the tensor's byte offset on.
    GantrelTellanBuffer* memory() const {
        return _clientBuffer ? _clientBuffer : _internalBuffer.get();
    }

    TLQTensorExtents dimensions() const override { return _impl->layout().dimensions; }
    TLQTensorExtents strides() const override;
    std::uint64_t offset() const override { return _clientBuffer ? _impl->byteOffset() : 0; }
    std::uint64_t bufferOffset() const override { return offset(); }
    std::uint64_t dataType() const override { return _impl->element().dataType; }
    std::uint64_t usage() const override { return _usage; }
    GantrelTellanBuffer* buffer() const override { return _clientBuffer; }
    GantrelTellanBuffer* internalTLQBuffer() const { return _internalBuffer.get(); }
    std::uint64_t resourceIndex() const override { return _impl->index(); }
    std::uint64_t gpuResourceID() const override { return _impl->index(); }

    void replaceSliceOrigin(const TLQTensorExtents& origin, const TLQTensorExtents& sliceDimensions,
                            const void* bytes, const TLQTensorExtents& strides) override;
    void replaceSlice(const TLQTensorSlice& slice, const void* bytes,
                      const TLQTensorExtents& strides) override;
    void getBytes(void* bytes, const TLQTensorExtents& strides, const TLQTensorExtents& sliceOrigin,
                  const TLQTensorExtents& sliceDimensions) override;
    void getBytes(void* bytes, const TLQTensorExtents& strides,
                  const TLQTensorSlice& slice) override;

private:
    bool init(GantrelTellanBuffer* buffer, ZarnFenworFamilyDevice* device,
              const Zarn::TensorLayout& layout, std::uint64_t usage, std::uint64_t resourceIndex);

    GantrelTellanBuffer* _clientBuffer = nullptr;  ///< the framework's class keeps it
    Ref<GantrelTellanBuffer> _internalBuffer;
    std::uint64_t _usage = 0;
    std::optional<Zarn::Tensor> _impl;
};
