#pragma once

#include "Memory/VMSA/DescriptorSource.h"
#include "Memory/VMSA/PageTableWalk.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <vector>

namespace vmsa {

// A descriptor that a walk has read.
struct WalkStep {
    DescriptorPlace place;
    std::uint64_t contents = 0;

    WalkStep() = default;
    explicit WalkStep(const DescriptorPlace &place) : place(place), contents(place.host ? read(place.host) : 0) {}
    bool isUnchanged() const { return place.isCurrent() && read(place.host) == contents; }
    bool operator==(const WalkStep &) const = default;

private:
    static std::uint64_t read(const std::uint8_t *place)
    {
        std::uint64_t contents;
        std::memcpy(&contents, place, sizeof contents);
        return contents;
    }
};

// The last tables of recent walks, and the descriptors that led there. A walk that comes to one of these tables again only looks whether
// those descriptors are unchanged: that is as if it had read them all, so nothing has to be invalidated.
class KnownTables {
public:
    // The registers that a way depends on, besides its descriptors
    struct Start {
        TranslationRegime regime;
        std::uint32_t guest; // see AddressTranslator::guestOf
        std::uint64_t table, tcr, sctlr;

        bool operator==(const Start &) const = default;
    };

    // The descriptors that the current walk has read
    std::vector<WalkStep> steps;
    void beginWalk()
    {
        steps.clear();
        isWayLost = false;
    }

    // The last table, if the way there is unchanged: its descriptors then count as read. Otherwise an empty table.
    LastTable find(const Start &start, std::uint64_t address);
    // Notes the way to the last table after a walk: it consists of the first "count" steps.
    void add(const Start &start, std::uint64_t address, const LastTable &table, std::size_t count);
    void clear() // tables may lie elsewhere in the host, also those on the way of the current walk
    {
        for (Way &way : ways)
            way.count = 0;
        isWayLost = true;
    }

private:
    static constexpr std::size_t longest = 4;
    struct Way {
        Start start{};
        std::uint64_t region = 0;
        LastTable table;
        std::size_t count = 0; // of steps; 0 for no way
        std::array<WalkStep, longest> steps;
    };
    Way &wayTo(const Start &start, std::uint64_t address);

    std::array<Way, 64> ways;
    bool isWayLost = false; // of the current walk
};

} // namespace vmsa
