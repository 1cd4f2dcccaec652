#pragma once

#include <cstdint>
#include <vector>

// A breakpoint or watchpoint of a core, whoever set it.
struct BreakpointRecord {
    std::uint32_t id;
    std::uint64_t start;
    std::uint64_t extent;       // covers start to start + extent, both included
};

// The breakpoints that touch one translated block.
using BlockBreakpoints = std::vector<BreakpointRecord *>;

// What the memory system asks before and during an access to watched memory.
class WatchPointHandler {
public:
    struct Access {
        std::uint64_t word;     // the access as the data side describes it
        std::uint32_t size;     // bytes of an element
        std::uint32_t count;
        bool isRead;
        bool isWrite;
        bool flagA;
        bool flagB;
        bool flagC;
        bool quiet;             // answer only: record no hit and stop nothing
    };
    // Says whether an access that triggered a watchpoint may report it.
    using Filter = bool (*)(void *context, std::uint64_t address, const Access &access);

    // The debug event that the access causes, or 0; the address becomes the one to report.
    virtual std::uint32_t checkWatchpoints(std::uint64_t &address, const Access &access, Filter filter, void *context) = 0;
    // The kinds of access that any watchpoint in [address, address + extent] reacts to:
    // bits 0 to 3 reads of 1, 2, 4 and 8 bytes, bits 4 to 7 writes.
    virtual std::uint32_t getWatchAccessMask(std::uint64_t address, std::uint64_t extent) = 0;
    virtual bool hasWatchpoints() = 0;

protected:
    ~WatchPointHandler() = default;
};

// The breakpoints and watchpoints that apply to one core. The translator asks which of them touch a
// block and plants a check before each affected instruction; the memory system asks on each access to
// watched memory. Nobody can set any yet, so the answers are those of empty lists.
class DebuggerImpl final : public WatchPointHandler {
public:
    using Visitor = void (*)(void *context, std::uint32_t id, const BreakpointRecord &record, std::uint64_t start);

    WatchPointHandler *getWatchPointHandler() { return this; }
    std::uint32_t checkWatchpoints(std::uint64_t &, const Access &, Filter, void *) override { return 0; }
    std::uint32_t getWatchAccessMask(std::uint64_t, std::uint64_t) override { return 0; }
    bool hasWatchpoints() override { return false; }

    // Adds the breakpoints that overlap [address, address + extent] and drops those removed meanwhile.
    void collectBreakpoints(BlockBreakpoints &, std::uint64_t, std::uint64_t) {}
    // Visits the block's breakpoints that touch the four bytes at the address.
    void forEachBreakpointAt(std::uint64_t, const BlockBreakpoints &, Visitor, void *) {}
    // Lets go of a discarded block's breakpoints.
    static void releaseBlockList(BlockBreakpoints &block) { block.clear(); }

    bool hasBreakpointAt(std::uint64_t) const { return false; }
    // The check before an instruction; not 0 when the core has to stop or leave the block.
    std::uint32_t checkBreakpoint(std::uint32_t, std::uint64_t, std::uint32_t) { return 0; }
    bool checkCallbackBreakpoints(std::uint64_t, std::uint32_t, std::uint32_t) { return false; }

    void removeAllBreakpoints() {}
    // Drops the translations over addresses whose breakpoints changed; called from the core's run loop.
    void processPendingInvalidations() {}
};
