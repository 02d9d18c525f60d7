/// The bodies of kernel records as texts: a line for each field that is not 0, with its numbers. A
/// field that nobody writes shows by its absence.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string>
#include <type_traits>
#include <utility>

#include "driver/hardware/kernel_records.h"
#include "platform/gpu/arena.h"
#include "platform/gpu/format.h"

namespace Zarn {

class RecordText {
public:
    static std::string of(const ZarnRenderCommandRec& record) {
        RecordText text;
        text.tiling(record.tiling);
        text.common(record.rendering.common);
        text.rendering(record.rendering);
        return std::move(text._text);
    }
    static std::string of(const ZarnFastRenderCommandRec& record) {
        RecordText text;
        text.common(record.common);
        text.fastRendering(record);
        return std::move(text._text);
    }
    static std::string of(const ZarnComputeCommandRec& record) {
        RecordText text;
        text.compute(record);
        return std::move(text._text);
    }

private:
    /// Numbers are as large as the field is aligned. Addresses, which differ from run to run, are
    /// "@".
    template <class T>
    void add(const char* name, const T& field,
             std::size_t unit = alignof(std::remove_extent_t<T>)) {
        std::string numbers;
        std::size_t end = 0;
        for (std::size_t at = 0; at < sizeof field; at += unit) {
            std::uint64_t value = 0;
            std::memcpy(&value, reinterpret_cast<const char*>(&field) + at, unit);
            const bool isAddress = unit == 8 && platform::gpu::arena().find(value);
            numbers +=
                isAddress ? " @" : platform::gpu::formatted(" %llx", platform::gpu::wide(value));
            if (value != 0) end = numbers.size();
        }
        if (end != 0) _text += name + numbers.substr(0, end) + "\n";
    }
#define ADD(field) add(#field, record.field)

    void tiling(const ZarnTACommandRec& record) {
        _text += "-- tiling\n";
        ADD(controlStream), ADD(contextSwitchAreas), ADD(constantB8), ADD(constantC0);
        spill(record.spill);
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
        spill(record.spill);
        ADD(depthClear), ADD(stencilClear), ADD(firstPiece), ADD(contentsLoaded), ADD(skip);
        ADD(fragmentUsesMemory), ADD(partOfPass), ADD(fragmentStores), ADD(depth16),
            ADD(boundsBit5);
        ADD(drawState), ADD(counterSample);
    }
    void rendering(const Zarn3DCommandRec& record) {
        ADD(visibilityResults), ADD(splitBackground), ADD(splitEndOfTile), ADD(splitStoreWords);
        ADD(depthStencilAddresses), ADD(clears), ADD(resolveWork), ADD(loaderByte);
        ADD(unsplittable), ADD(rateMapWords), ADD(rateMapFlags), ADD(kickControl), ADD(endControl);
        ADD(geometry), ADD(rateMapLayout);
        ADD(hasRateMap), ADD(wholePass);
    }
    void fastRendering(const ZarnFastRenderCommandRec& record) {
        ADD(controlStream), ADD(origin), ADD(geometry), ADD(isBlit);
    }
    void compute(const ZarnComputeCommandRec& record) {
        ADD(controlStream), ADD(contextSwitchArea), ADD(streamEnd), ADD(slots), ADD(slotsValid);
        ADD(kickControl);
        spill(record.spill);
        ADD(preemptionAllowed), ADD(hardwareSubstreams), ADD(cacheFlush), ADD(blitKind);
        ADD(isBlit), ADD(boundsBit5), ADD(sparseKernels), ADD(commandBufferTimestamp);
        ADD(counterHeapResolve), ADD(counterSample);
    }
    /// Its fields have no alignment, so no reference can be taken.
    void spill(const ZarnSpillDesc& record) {
        const auto copy = [&](const char* name, auto value) { add(name, value); };
        copy("spill.driverPrograms", record.driverPrograms);
        copy("spill.spillClass", record.spillClass);
        copy("spill.preemptionSaveClass", record.preemptionSaveClass);
        copy("spill.preemptionThreadgroups", record.preemptionThreadgroups);
        copy("spill.simdGroupLimit", record.simdGroupLimit);
    }
#undef ADD

    std::string _text;
};

}  // namespace Zarn
