/// Chooses a codec and a seed, from which everything else is drawn: an input of a few bytes reaches
/// whatever a macroblock can hold.
#include <cstdio>
#include <cstdlib>

#include "tests/codec/trial.h"

using namespace Zarn::HalvaneCompressionGen2;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* bytes, std::size_t size) {
    static const std::vector<Combination> combinations = allCombinations();
    if (size == 0) return 0;
    std::uint64_t seed = 0;
    for (std::size_t i = 1; i < size; ++i) seed = seed * 0x100000001B3 + bytes[i];

    const Combination& combination = combinations[bytes[0] % combinations.size()];
    Trial trial(combination, seed);
    for (const auto attempt :
         {&Trial::storePictures, &Trial::readForeignStreams, &Trial::readDamaged}) {
        const std::string wrong = (trial.*attempt)();
        if (wrong.empty()) continue;
        std::fprintf(stderr, "%s\n", wrong.c_str());
        std::abort();
    }
    return 0;
}
