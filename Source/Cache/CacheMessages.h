#pragma once

#include "Bus/TransactionAttributes.h"
#include "Framework/EnvironmentVariables.h"

#include <cstdint>
#include <string>
#include <vector>

namespace DVM {
class Message;
}
namespace kq {
class Component;
}

namespace cache {

struct Line;
class SpaceAddress;

// What caches tell people on the standard error stream where software has lost data, or may have mixed up what it shares.
// KORVEX_QXCACHE_VERBOSE=2 asks for it; 1 only for what reaches a cache that is held in reset.
class CacheMessages {
public:
    CacheMessages(const kq::Component &cache, std::uint32_t lineLength) : cache(cache), lineLength(lineLength) {}

    static bool areWanted(int verbosity = 2)
    {
        static const std::int64_t wanted = EnvironmentVariables::getNumber("KORVEX_QXCACHE_VERBOSE");
        return wanted >= verbosity;
    }
    // "ns-" for Non-secure, and 16 digits
    static std::string textOf(SpaceAddress address);

    // Dirty lines were invalidated, and their data lost. The text begins with the reason.
    void reportLoss(const std::string &reason, const Line &line) const;
    static constexpr const char *byAddress = "Invalidate by address (from local core) hit dirty line\n    "; // a reason
    void reportLoss(const std::string &reason, const std::vector<Line> &lines) const;
    // An access reaches a line that was brought with other attributes. "access" is the line that it would have made.
    void reportMismatch(std::uint32_t index, const Line &line, std::uint32_t port, const Line &access) const;
    // Maintenance has a smaller shareability than the line, so that it may miss copies.
    void reportNarrowMaintenance(std::uint32_t index, const Line &line, std::uint32_t port, std::uint32_t shareability) const;
    // A snoop request has another shareability than the line. Only maintenance finds the line then.
    void reportStrangeQuestion(std::uint32_t index, const Line &line, std::uint32_t shareability, bool isMaintenance) const;
    // A cache above writes back a line that is Dirty or Unique here.
    void reportStrangeWriteBack(std::uint32_t index, const Line &line, std::uint32_t port) const;
    // A cache above claims to be the only owner of a line, while another cache has it Dirty, too, or Unique.
    void reportStrangeClaim(std::uint32_t index, const Line &line, bool isDirty) const;
    // This cache wants to be the only owner of its line, while a cache above has it Dirty, too, or Unique.
    void reportContradiction(std::uint32_t index, const Line &line, qx::TransactionKind cause, bool isDirty) const;

    // --- While the cache is held in reset
    void reportAccessInReset(std::uint64_t address, const qx::TransactionRecord &record, const qx::MemoryAttributes &attributes) const;
    // Any other request, which is ignored. "behind" is added to the sentence.
    void reportInReset(const std::string &request, const char *behind = "\n") const;
    // A DVM message from another master
    void reportMaintenanceInReset(const DVM::Message &message) const;
    // The reset signal got its first value only after transactions had come.
    void reportLateReset() const;

private:
    std::string entry(std::uint32_t index) const;
    std::string rangeOf(const Line &line) const;

    const kq::Component &cache;
    const std::uint32_t lineLength;
};

}
