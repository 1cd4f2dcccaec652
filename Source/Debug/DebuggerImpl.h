#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

// Addresses before which a core looks whether it has to stop.
struct BreakpointRecord {
    std::uint32_t id;
    std::uint64_t start;
    std::uint64_t extent; // covers start to start + extent, both included
};

// The breakpoints of one core, whoever set them. The translator asks which of them touch an instruction, and plants a
// check before it; whoever changes the list has such code translated anew.
class DebuggerImpl {
public:
    void addBreakpoint(const BreakpointRecord &record) { breakpoints.push_back(record); }
    void removeBreakpoint(std::uint32_t id)
    {
        std::erase_if(breakpoints, [&](const BreakpointRecord &record) { return record.id == id; });
    }
    // Null if there is none.
    const BreakpointRecord *findBreakpoint(std::uint32_t id) const
    {
        const auto found = std::ranges::find(breakpoints, id, &BreakpointRecord::id);
        return found == breakpoints.end() ? nullptr : &*found;
    }

    template <class Visit>
    void forEachBreakpointAt(std::uint64_t address, std::uint64_t size, const Visit &visit) const
    {
        for (const BreakpointRecord &record : breakpoints)
            if (address - record.start <= record.extent || record.start - address < size)
                visit(record.id);
    }

private:
    std::vector<BreakpointRecord> breakpoints;
};
