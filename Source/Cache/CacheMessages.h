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

    // Lines that are gone with what memory didn't have: one, behind the reason, or all that went together.
    void reportLoss(const std::string &reason, const Line &line) const;
    static constexpr const char *byAddress = "Invalidate by address (from local core) hit dirty line\n    "; // a reason
    void reportLoss(const std::string &reason, const std::vector<Line> &lines) const;
    // An access, as the line that it would make, reaches a line that is kept otherwise.
    void reportMismatch(std::uint32_t index, const Line &line, std::uint32_t port, const Line &access) const;
    // Maintenance for fewer masters than share the line.
    void reportNarrowMaintenance(std::uint32_t index, const Line &line, std::uint32_t port, std::uint32_t shareability) const;
    // A question from below about memory that is shared with others than the line is. Only maintenance finds the line then.
    void reportStrangeQuestion(std::uint32_t index, const Line &line, std::uint32_t shareability, bool isMaintenance) const;
    // A cache above gives back what this one has by itself.
    void reportStrangeWriteBack(std::uint32_t index, const Line &line, std::uint32_t port) const;
    // A cache above claims a line for itself, while another one has it: Dirty, too, or as the only one.
    void reportStrangeClaim(std::uint32_t index, const Line &line, bool isDirty) const;
    // Before a line is written or given away, a cache above turns out to have it Dirty, too, or as the only one.
    void reportContradiction(std::uint32_t index, const Line &line, qx::TransactionKind cause, bool isDirty) const;

    // --- While the cache is held in reset
    void reportAccessInReset(std::uint64_t address, const qx::TransactionRecord &record, const qx::MemoryAttributes &attributes) const;
    // Of another kind, which is ignored. More can follow the sentence.
    void reportInReset(const std::string &request, const char *behind = "\n") const;
    // Maintenance by other masters
    void reportMaintenanceInReset(const DVM::Message &message) const;
    // The signal comes for the first time, and too late.
    void reportLateReset() const;

private:
    std::string entry(std::uint32_t index) const;
    std::string rangeOf(const Line &line) const;

    const kq::Component &cache;
    const std::uint32_t lineLength;
};

}
