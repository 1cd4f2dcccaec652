#include "Cache/CacheMessages.h"

#include "Cache/LineStore.h"
#include "Framework/Component.h"
#include "Framework/EnvironmentVariables.h"

#include <algorithm>
#include <cstdio>

namespace cache {

namespace {

constexpr const char *sharing[] = {"nsh", "ish", "osh", "sys"};

// Address, shareability, and the memory types by which accesses find the line
std::string placeOf(const Line &line)
{
    constexpr const char *spaces[] = {" s-", "ns-", "rt-", "rl"};
    constexpr std::uint32_t hints = qx::MemoryAttributes::ReadAllocate | qx::MemoryAttributes::WriteAllocate;
    const std::uint32_t word = line.attributes.attributes;
    char text[64];
    std::snprintf(text, sizeof text, "%s%016llx-%s", spaces[line.address.space()], static_cast<unsigned long long>(line.address.address()), sharing[line.shareability() >> 8]);
    return std::string(text) + (word & hints ? "-iHittable" : "") + (word >> qx::MemoryAttributes::outerShift & hints ? "-oHittable" : "");
}

std::string stateOf(const Line &line)
{
    return std::string(line.isUnique ? "U" : "u") + (line.isDirty ? "D" : "d") + "-" + placeOf(line);
}

void print(const std::string &text)
{
    std::fputs((text + "\n").c_str(), stderr);
}

}

bool CacheMessages::areWanted()
{
    static const bool wanted = QVEnvironmentVariables::getNumber("KORVEX_QXCACHE_VERBOSE") >= 2;
    return wanted;
}

std::string CacheMessages::entry(std::uint32_t index) const
{
    return cache.getHierarchicalName() + "-entry" + std::to_string(index);
}

void CacheMessages::reportLoss(const std::string &reason, const std::vector<Line> &lines) const
{
    constexpr std::size_t most = 10;
    std::string text = cache.getHierarchicalName() + ": " + reason;
    for (std::size_t i = 0; i < std::min(lines.size(), most); ++i)
        text += "\n    " + stateOf(lines[i]);
    print(text + (lines.size() > most ? "\n    ..." : "") + "\n  Total : " + std::to_string(lines.size()));
}

void CacheMessages::reportMismatch(std::uint32_t index, const Line &line, std::uint32_t port, const Line &access) const
{
    print(entry(index) + ": Mismatch in transaction from upstream port" + std::to_string(port) + " and an existing entry in the cache:\n    Mismatch between cache entry "
          + placeOf(line) + "\n                 and transaction " + placeOf(access));
}

void CacheMessages::reportNarrowMaintenance(std::uint32_t index, const Line &line, std::uint32_t port, std::uint32_t shareability) const
{
    print(entry(index) + ": Cache maintenance operation from upstream port" + std::to_string(port) + " has a shareability " + sharing[shareability]
          + " but hit an existing entry in the cache:\n        " + stateOf(line) + "\nthat has a larger shareability than the cache-maintenance operation.\n"
          "This implies that the data may exist in places where this cache-maintenance\noperation may not be able to touch.  This need not be an error if you can\n"
          "guarantee that the data only exists in the caches this CMO will touch.\n");
}

void CacheMessages::reportStrangeQuestion(std::uint32_t index, const Line &line, std::uint32_t shareability, bool isMaintenance) const
{
    const std::string asked = sharing[shareability];
    print(entry(index) + ": Received a snoop request for " + placeOf(line)
          + "\nand we hit an existing entry in the cache but it was incompatible with\nbeing the response to a snoop request:\n    tag is " + stateOf(line)
          + " and is of shareability " + sharing[line.shareability() >> 8] + ", however we generated\n    a snoop request in response to a "
          + (isMaintenance ? "cache maintenance request that was marked as\n    " + asked + ".  A cache maintenance can validly work in a larger domain\n"
                             "    to the data it might hit, but it is perhaps indicative of an error if the cache\n"
                             "    maintenance operation is of a less shareable domain than some data that we hit.\n"
                           : "request that was marked as\n    " + asked + ".  This implies that we have some mixed attributes\n"
                             "    and that the system _may_ exhibit data corruption.\n"
                             "\nWe are suppressing the hit in the cache, but a specific implementation\nmay or may not do the same thing."));
}

}
