/// Submissions written word by word through the functions of the storage, as encoders do it, for
/// tests of what comes after them.
#pragma once

#include <cstring>

#include "driver/hardware/compute_words.h"
#include "driver/hardware/render_words.h"
#include "platform/gantrel/command_buffer.h"
#include "platform/gantrel/device.h"
#include "platform/gantrel/resource.h"

namespace platform {

/// A device of the framework, without a driver, and with small data-buffer pools.
inline Ref<GantrelTellanDevice> plainDevice() {
    auto device = make<GantrelTellanDevice>();
    device->initWithAcceleratorPort(1, 0);
    std::vector<Ref<GantrelTellanResourcePool>> pools;
    std::vector<GantrelTellanResourcePool*> pointers;
    for (std::uint32_t i = 0; i < Zarn::dataBufferPoolCount; ++i) {
        constexpr auto executed = GantrelResourceArgs::executed;
        // The pools are made in the order of their numbers, so the place in the array is the
        // number of the pool. Only the one for programs is marked as executed.
        const auto args = GantrelResourceArgs::request(0, i == Zarn::poolPrograms ? executed : 0)
                              .setBlockLength(32768);
        pools.push_back(make<GantrelTellanResourcePool>());
        pools.back()->initWithDevice(device.get(), args, 0);
        pointers.push_back(pools.back().get());
    }
    device->setHwResourcePool(pointers.data(), pointers.size());
    return device;
}

/// An encoder record under construction.
template <class Body>
class HandWrittenRecord {
public:
    // Makes room first and reads the position after that, so that the record begins in the memory
    // that was made ready. Everything else is written relative to this start, and end() has to
    // follow before the buffer is committed.
    HandWrittenRecord(GantrelTellanCommandBufferStorage* storage, Zarn::CommandType type,
                      const char* label)
        : _storage(storage) {
        GantrelTellanCommandBufferStorageGrowKernelCommandBuffer(storage, size);
        _start = storage->kernelCommandPosition;
        header() = {Zarn::KernelCommand::encoder, size};
        GantrelTellanCommandBufferStorageBeginSegment(storage, _start);
        // The label has to fit into its field together with the final zero.
        std::strcpy(record().label, label);
        // The count is read after the segment has begun; 1 means that this record is the first of
        // its command buffer, which alone carries the flag.
        record().flags = storage->encoderCount == 1 ? record().firstCommand : 0;
        record().bodySize = sizeof(Body);
        record().type = type;
    }

    // The whole record: the kernel header and the common part in front, then the body. The header
    // states this size and end() moves on by it.
    static constexpr std::uint32_t size = Zarn::encoderRecordFront + sizeof(Body);

    Zarn::KernelCommandHeader& header() { return at<Zarn::KernelCommandHeader>(0); }
    Zarn::ZarnStreamHardwareCommandRec& record() {
        return at<Zarn::ZarnStreamHardwareCommandRec>(sizeof(Zarn::KernelCommandHeader));
    }
    Body& body() { return at<Body>(Zarn::encoderRecordFront); }

    /// Appends to the pool's block, whose resource becomes resident. Answers the GPU address.
    template <class T>
    std::uint64_t write(Zarn::eZarnDataBufferPools pool, const T& value) {
        // The block gets its memory with the first write. Nothing is padded, so values written one
        // after another lie side by side, and what a pool receives has to fit its block.
        auto& block = _storage->blocks[pool];
        if (!block.resource) GantrelTellanCommandBufferStorageAllocResourceAtIndex(_storage, pool);
        GantrelResourceListAddResource(_storage->resourceList, block.resource->_res.info, 1);
        // Taken before the position moves on, so it is the address of the value and not of what
        // follows it.
        const auto address = block.gpuPosition();
        std::memcpy(block.position, &value, sizeof value);
        block.position += sizeof value;
        return address;
    }

    void end() {
        // The position must be behind the record before the segment ends, so that the segment
        // covers all of it and the next record does not overwrite it.
        _storage->kernelCommandPosition = _start + size;
        GantrelTellanCommandBufferStorageEndSegment(_storage);
    }

private:
    template <class T>
    T& at(std::size_t offset) {
        return *reinterpret_cast<T*>(_start + offset);
    }

    GantrelTellanCommandBufferStorage* const _storage;
    std::uint8_t* _start;
};

using HandWrittenComputeRecord = HandWrittenRecord<Zarn::ZarnComputeCommandRec>;

/// Nothing is counted and the stream ends at once.
inline void writeEmptyPass(HandWrittenComputeRecord& record) {
    // All three samples are set, since the record is not cleared here and none need not be zero.
    constexpr auto none = Zarn::CounterSample::none;
    record.body().counterSample = {none, none, none};
    // Start and end are the address of the same word. A caller with launches of its own overwrites
    // both afterwards.
    record.body().controlStream = record.body().streamEnd =
        record.write(Zarn::poolComputeStream, Zarn::ComputeEnd{});
}

}  // namespace platform
