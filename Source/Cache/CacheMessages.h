#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace kq {
class Component;
}

namespace cache {

struct Line;

// What caches tell people on the standard error stream where software has lost data, or may have mixed up what it shares.
// KORVEX_QXCACHE_VERBOSE=2 asks for it.
class CacheMessages {
public:
    explicit CacheMessages(const kq::Component &cache) : cache(cache) {}

    static bool areWanted();

    // Lines that are gone with what memory didn't have.
    void reportLoss(const std::string &reason, const std::vector<Line> &lines) const;
    // An access, as the line that it would make, reaches a line that is kept otherwise.
    void reportMismatch(std::uint32_t index, const Line &line, std::uint32_t port, const Line &access) const;
    // Maintenance for fewer masters than share the line.
    void reportNarrowMaintenance(std::uint32_t index, const Line &line, std::uint32_t port, std::uint32_t shareability) const;
    // A question from below about memory that is shared with others than the line is. Only maintenance finds the line then.
    void reportStrangeQuestion(std::uint32_t index, const Line &line, std::uint32_t shareability, bool isMaintenance) const;

private:
    std::string entry(std::uint32_t index) const;

    const kq::Component &cache;
};

}
