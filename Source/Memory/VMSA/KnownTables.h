#pragma once

#include "Memory/VMSA/PageTableWalk.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <vector>

namespace vmsa {

// A descriptor that a walk has read.
struct WalkStep {
    const std::uint8_t *place = nullptr; // null for what memory doesn't let us look at
    std::uint64_t contents = 0;

    WalkStep() = default;
    explicit WalkStep(const std::uint8_t *place) : place(place), contents(place ? read(place) : 0) {}
    bool isUnchanged() const { return place && read(place) == contents; }
    bool operator==(const WalkStep &) const = default;

private:
    static std::uint64_t read(const std::uint8_t *place)
    {
        std::uint64_t contents;
        std::memcpy(&contents, place, sizeof contents);
        return contents;
    }
};

// The last tables of late walks, and the ways there. A walk that comes to one of them again only looks whether the descriptors on its way
// are still the same: that is as if it had read them all, so that nobody need invalidate anything.
class KnownTables {
public:
    // What the way follows from besides its descriptors
    struct Start {
        TranslationRegime regime;
        std::uint64_t table, tcr, sctlr;

        bool operator==(const Start &) const = default;
    };

    // The steps of the present walk
    std::vector<WalkStep> steps;
    void beginWalk() { steps.clear(); }

    // An empty table when the way has to be walked. Otherwise its steps have been made.
    LastTable find(const Start &start, std::uint64_t address);
    // Behind a walk that so many steps have brought to its last table.
    void add(const Start &start, std::uint64_t address, const LastTable &table, std::size_t count);
    void clear() { ways = {}; } // tables may lie elsewhere in the host

private:
    static constexpr std::size_t longest = 4;
    struct Way {
        Start start{};
        std::uint64_t region = 0;
        LastTable table;
        std::size_t count = 0;
        std::array<WalkStep, longest> steps;
    };
    Way &wayTo(const Start &start, std::uint64_t address);

    std::array<Way, 64> ways;
};

} // namespace vmsa
