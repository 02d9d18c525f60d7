/*
 * Packs the sections of a compiler's reply into one array of bytes and later builds a reply on top
 * of it again. The constructor and `replyWith` walk the sections through the same `eachSection`,
 * so the ends noted by one cut the bytes correctly for the other. Code sections are not copied but
 * taken from the `ProgramCode` given.
 */
#include "driver/programs/program_description.h"

#include "driver/programs/program_metadata.h"
#include "driver/programs/program_variant.h"

namespace Zarn {

template <class Reply, class Visit>
void ProgramDescription::eachSection(Reply& reply, Visit&& visit) {
    using enum SectionGroup;
    // These eight and the second metadata make nine, the size of `_ends`. One more group needs a
    // larger array.
    for (const auto group : {metadata, metadata2, loadMetadata, architectureLoadMetadata, remarks,
                             statisticsCounters, statisticsTelemetry, compileStatistics}) {
        visit(reply._sections[std::size_t(group)]);
    }
    visit(reply._secondMetadata);
}

ProgramDescription::ProgramDescription(const CorvicDeserializedReply& reply)
    : _auxiliaryEntry(reply.symbol(SectionGroup::text, auxiliaryEntry)) {
    auto end = _ends.begin();
    eachSection(reply, [&](const auto& section) {
        // An empty section repeats the end before it: sizes 10, 0 and 6 give the ends 10, 10 and
        // 16.
        _bytes.insert(_bytes.end(), section.bytes.begin(), section.bytes.end());
        *end++ = std::uint32_t(_bytes.size());
    });
    _bytes.shrink_to_fit();
}

CorvicDeserializedReply ProgramDescription::replyWith(const ProgramCode& code) const {
    CorvicDeserializedReply reply;
    const auto set = [](auto& section, const std::uint8_t* start, std::uint64_t size) {
        section.bytes = {start, size};
        section.size = size;
    };
    auto end = _ends.begin();
    std::uint32_t start = 0;
    eachSection(reply, [&](auto& section) {
        set(section, _bytes.data() + start, *end - start);
        start = *end++;
    });

    const auto setCode = [&](SectionGroup group, const HeapBuffer& memory) {
        set(reply._sections[std::size_t(group)], memory.cpuAddress(), memory.size());
    };
    setCode(SectionGroup::text, code.text);
    setCode(SectionGroup::textConst, code.textConst);
    setCode(SectionGroup::textCString, code.textCString);
    reply._sections[std::size_t(SectionGroup::dataCommon)].size = code.dataCommon.size();
    if (_auxiliaryEntry) {
        // `ProgramTables` looks up this symbol to find the entry of an auxiliary program.
        reply._symbols[std::size_t(SectionGroup::text)].emplace(auxiliaryEntry, *_auxiliaryEntry);
    }
    return reply;
}

}  // namespace Zarn
