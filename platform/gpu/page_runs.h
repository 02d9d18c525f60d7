/// Which pages show which others. Neighbours that show neighbours are one run.
#pragma once

#include <cstdint>
#include <map>
#include <vector>

namespace platform::gpu {

/// `source` 0: these pages show nothing.
struct PageRun {
    std::uint64_t address, source, size;
};

class PageRuns {
public:
    void set(const PageRun& run);
    void erase(std::uint64_t address, std::uint64_t size);

    /// All of the range, also where it shows nothing.
    std::vector<PageRun> in(std::uint64_t address, std::uint64_t size) const;
    /// What shows something of this range.
    std::vector<PageRun> showing(std::uint64_t source, std::uint64_t size) const;
    /// Runs, and the gaps behind them.
    std::uint64_t pieces() const { return _pieces; }

private:
    struct Source {
        std::uint64_t start, size;
    };
    using Runs = std::map<std::uint64_t, Source>;  ///< by address

    void add(const PageRun& run);
    Runs::iterator remove(Runs::iterator run);
    bool hasGapBehind(Runs::const_iterator run) const;

    Runs _runs;
    std::uint64_t _pieces = 0;
};

}  // namespace platform::gpu
