/// The codecs that exist, each beside the literal model of it.
#pragma once

#include <ostream>

#include "tests/codec/reference_codec.h"

namespace Zarn::HalvaneCompressionGen2 {

// The full key of a codec. codec() gives null when the driver has none for it, while reference()
// builds a model without asking whether the codec exists.
struct Combination {
    PixelFormat format;
    unsigned samples, setting;
    SubblockOrder order;
    unsigned footprint;

    const Codec* codec() const { return codecFor(format, samples, setting, order, footprint); }
    reference::ReferenceCodec reference() const {
        return {format, samples, setting, order, footprint};
    }
    const FormatTraits& traits() const { return kFormats[unsigned(format)]; }
};

inline std::ostream& operator<<(std::ostream& out, const Combination& c) {
    return out << "format " << int(c.format) << ", " << c.samples << " samples, setting "
               << c.setting << ", order " << int(c.order) << ", footprint " << c.footprint;
}

// Tries 3 * 2 * 3 * 4 = 72 keys for each format and keeps those that have a codec. The order of
// the loops matters: combinationOf() takes the first match, and the fuzzer picks an entry by its
// index, so a new order gives old inputs another codec.
inline std::vector<Combination> allCombinations() {
    std::vector<Combination> all;
    for (unsigned format = 0; format < kFormats.size(); ++format) {
        for (unsigned samples : {1, 2, 4}) {
            for (unsigned setting : {0, 1}) {
                for (unsigned order : {0, 1, 2}) {
                    for (unsigned footprint : {0, 1, 2, 3}) {
                        const Combination each{PixelFormat(format), samples, setting,
                                               SubblockOrder(order), footprint};
                        if (each.codec()) all.push_back(each);
                    }
                }
            }
        }
    }
    return all;
}

}  // namespace Zarn::HalvaneCompressionGen2
