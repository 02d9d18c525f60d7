/// The bodies of kernel records as texts: a line for each field that is not 0, with its numbers. A
/// field that nobody writes shows by its absence, and one that is not listed here as unknown bytes.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "driver/hardware/kernel_records.h"
#include "platform/gpu/arena.h"
#include "platform/gpu/format.h"

namespace Zarn {

// Works on a copy of the record's bytes: each listed field is printed and then zeroed in the copy,
// and finish() reports whatever is left there. A new field in a record therefore shows up as
// unknown bytes until it gets an ADD or a takeOut() here.
class RecordText {
public:
    static std::string of(const ZarnRenderCommandRec& record) {
        RecordText text(record);
        text.tiling(record.tiling);
        // Parts are passed by reference and never copied, because takeOut() finds a field by its
        // distance from the start of the whole record.
        text.common(record.rendering.common);
        text.rendering(record.rendering);
        return text.finish();
    }
    static std::string of(const ZarnFastRenderCommandRec& record) {
        RecordText text(record);
        text.common(record.common);
        text.fastRendering(record);
        return text.finish();
    }
    static std::string of(const ZarnComputeCommandRec& record) {
        RecordText text(record);
        text.compute(record);
        return text.finish();
    }

private:
    template <class Record>
    explicit RecordText(const Record& record)
        : _record(reinterpret_cast<const std::uint8_t*>(&record)),
          _unlisted(_record, _record + sizeof record) {}

    /// Numbers have `unit` bytes. Addresses, which differ from run to run, are "@".
    void add(const char* name, const void* field, std::size_t bytes, std::size_t unit) {
        const auto* const start = static_cast<const std::uint8_t*>(field);
        std::string numbers;
        // Length of the text up to the last number that is not 0. Zeros after it are cut off,
        // those before it stay to keep the positions: 5, 0, 7, 0 becomes "5 0 7".
        std::size_t end = 0;
        for (std::size_t at = 0; at < bytes; at += unit) {
            std::uint64_t value = 0;
            // Fills the low bytes of a zeroed value, on a little-endian CPU, so a unit may have at
            // most 8 bytes.
            std::memcpy(&value, start + at, unit);
            const bool isAddress = unit == 8 && platform::gpu::arena().find(value);
            numbers +=
                isAddress ? " @" : platform::gpu::formatted(" %llx", platform::gpu::wide(value));
            if (value != 0) end = numbers.size();
        }
        // A field of nothing but zeros leaves no line.
        if (end != 0) _text += name + numbers.substr(0, end) + "\n";
        // Also for fields that were not printed, and for addresses, so that finish() does not see
        // them.
        takeOut(field, bytes);
    }
    void takeOut(const void* field, std::size_t bytes) {
        std::fill_n(_unlisted.begin() + (static_cast<const std::uint8_t*>(field) - _record), bytes,
                    0);
    }
// Needs a `record` in scope. The unit is the alignment of the field or of its array's elements: an
// array of 32-bit numbers is printed in steps of 4 bytes, and so is a struct that is aligned to 4.
// The name in the text is the field as written here, such as "spill.occupancy".
#define ADD(field)                                  \
    add(#field, &record.field, sizeof record.field, \
        alignof(std::remove_extent_t<decltype(record.field)>))

    // Comes last, after all fields were taken out. Offsets and values are hexadecimal: a 5 at byte
    // 18 reads "unknown byte 12: 5".
    std::string finish() {
        for (std::size_t at = 0; at < _unlisted.size(); ++at) {
            if (_unlisted[at] == 0) continue;
            _text += platform::gpu::formatted("unknown byte %zx: %x\n", at, _unlisted[at]);
        }
        // Moves the text away, so an object is good for one text only.
        return std::move(_text);
    }

    void tiling(const ZarnTACommandRec& record) {
        // Written even if no field follows. Tiling and rendering share names such as "skip" and
        // those of the spill fields, and only the heading tells them apart.
        _text += "-- tiling\n";
        ADD(controlStream), ADD(contextSwitchAreas), ADD(constantB8), ADD(constantC0);
        spill(record);
        ADD(rateMapWords), ADD(rateMapTables), ADD(rateMapFlags), ADD(rateMapByte);
        ADD(scratchBlock), ADD(scratchValid), ADD(serialisationCount), ADD(kickControl);
        ADD(skip), ADD(vertexUsesMemory), ADD(unsplittable), ADD(vertexWritesMemory),
            ADD(exactActions);
        ADD(vertexStores), ADD(boundsBit5), ADD(fastClear), ADD(isBlit), ADD(counterSample);
        ADD(drawState);
    }
    void common(const Zarn3DCommandCommonRec& record) {
        _text += "-- rendering\n";
        ADD(storeWords), ADD(background), ADD(endOfTile), ADD(scissorTable), ADD(depthBiasTable);
        ADD(layerMask), ADD(depthStencilControl), ADD(depthStencilSize), ADD(depthLoad);
        ADD(depthStore), ADD(stencilLoad), ADD(stencilStore), ADD(tileMemory), ADD(control);
        ADD(fullAreaScissor), ADD(visibilityControl), ADD(contextSwitchArea);
        spill(record);
        ADD(depthClear), ADD(stencilClear), ADD(firstPiece), ADD(contentsLoaded), ADD(skip);
        ADD(fragmentUsesMemory), ADD(partOfPass), ADD(fragmentStores), ADD(depth16),
            ADD(boundsBit5);
        ADD(drawState), ADD(counterSample);
    }
    /// Samplers are counted at the commit.
    void rendering(const Zarn3DCommandRec& record) {
        encoder(record);
        // Taken out without a line; otherwise its bytes would be listed as unknown.
        takeOut(&record.samplerPool, sizeof record.samplerPool);
        ADD(visibilityResults), ADD(splitBackground), ADD(splitEndOfTile), ADD(splitStoreWords);
        ADD(depthStencilAddresses), ADD(clears), ADD(resolveWork), ADD(loaderByte);
        ADD(unsplittable), ADD(rateMapWords), ADD(rateMapFlags), ADD(kickControl), ADD(endControl);
        ADD(geometry), ADD(rateMapLayout);
        ADD(hasRateMap), ADD(wholePass);
    }
    void fastRendering(const ZarnFastRenderCommandRec& record) {
        encoder(record);
        ADD(controlStream), ADD(origin), ADD(geometry), ADD(isBlit);
    }
    void compute(const ZarnComputeCommandRec& record) {
        ADD(controlStream), ADD(contextSwitchArea), ADD(streamEnd), ADD(slots), ADD(slotsValid);
        ADD(kickControl);
        spill(record);
        ADD(preemptionAllowed), ADD(hardwareSubstreams), ADD(cacheFlush), ADD(blitKind);
        ADD(isBlit), ADD(boundsBit5), ADD(sparseKernels), ADD(commandBufferTimestamp);
        ADD(counterHeapResolve), ADD(counterSample);
        encoder(record);
    }
    // A template because tiling, rendering and compute records each have a `spill` of their own.
    template <class Record>
    void spill(const Record& record) {
        ADD(spill.driverPrograms), ADD(spill.spillClass), ADD(spill.preemptionSaveClass);
        ADD(spill.preemptionThreadgroups), ADD(spill.simdGroupLimit), ADD(spill.occupancy);
    }
    /// Encoders have another number in every run.
    template <class Record>
    void encoder(const Record& record) {
        // Only the identifier is hidden; the batches beside it are still compared.
        takeOut(record.identification.identifier, sizeof record.identification.identifier);
        ADD(identification.firstBatch), ADD(identification.lastBatch);
    }
#undef ADD

    // Has to be declared before _unlisted, whose initializer reads it. The record must outlive
    // this object.
    const std::uint8_t* const _record;
    std::vector<std::uint8_t> _unlisted;  ///< what is left of the record without the fields so far
    std::string _text;
};

}  // namespace Zarn
