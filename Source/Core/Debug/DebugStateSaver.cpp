/*
 * Gives software the debug registers as one sequence of words and takes them back in the same
 * order. The table of single registers comes first, then a value and a control word for each
 * breakpoint, then the same for each watchpoint. Two counters, advanced by read() and write(), are
 * the only position in the sequence, so software must go through it from the start, and restart()
 * sets both back.
 */
#include "Core/Debug/DebugStateSaver.h"

#include "Core/Debug/V8DebugBackend.h"
#include "Framework/SerializationInterface.h"

#include <iterator>

namespace {

using Debug = V8DebugBackend;

// The order of the rows is the order of the words that software sees, so a new row shifts those
// behind it.
constexpr struct {
    std::uint64_t (*read)(Debug &debug);
    void (*write)(Debug &debug, std::uint32_t value);
} single[] = {
    {[](Debug &debug) -> std::uint64_t { return debug.getDBGDSCRext(); }, [](Debug &debug, std::uint32_t value) { debug.setMDSCR(value); }},
    {[](Debug &debug) -> std::uint64_t { return debug.received; }, [](Debug &debug, std::uint32_t value) { debug.setReceived(value); }},
    {[](Debug &debug) -> std::uint64_t { return debug.sent; }, [](Debug &debug, std::uint32_t value) { debug.setSent(value); }},
    {[](Debug &debug) -> std::uint64_t { return debug.watchpointFaultAddress; }, [](Debug &debug, std::uint32_t value) { debug.setWatchpointFaultAddress(value); }},
    {[](Debug &debug) -> std::uint64_t { return debug.getDBGVCR(); }, [](Debug &debug, std::uint32_t value) { debug.setDBGVCR(value); }},
    {[](Debug &debug) -> std::uint64_t { return debug.getEDECR(); }, [](Debug &debug, std::uint32_t value) { debug.setEDECR(value); }},
    {[](Debug &debug) -> std::uint64_t { return debug.getClaimClear(); },
     [](Debug &debug, std::uint32_t value) {
         // Setting tags doesn't clear others, so those missing from the value are cleared first:
         // for 5, all but bits 0 and 2.
         debug.clearClaimTags(~value);
         debug.setClaimTags(value);
     }},
};

}

// A register of a breakpoint or a watchpoint; these follow the single registers above.
struct DebugStateSaver::Place {
    bool isBreakpoint, isControl;
    std::uint32_t number;
};

DebugStateSaver::Place DebugStateSaver::placeOf(std::uint32_t word) const
{
    // The word must not be one of the 7 single ones. With 6 breakpoints, word 20 is 13 words
    // behind them: pair 6, odd, thus the control register of watchpoint 0.
    const std::uint32_t pair = (word - std::size(single)) / 2, breakpoints = debug.countBreakpoints();
    return {pair < breakpoints, (word - std::size(single)) % 2 != 0, pair < breakpoints ? pair : pair - breakpoints};
}

std::uint32_t DebugStateSaver::count() const
{
    // 6 breakpoints and 4 watchpoints give 7 + 2 * 10 = 27 words.
    return static_cast<std::uint32_t>(std::size(single)) + 2 * (debug.countBreakpoints() + debug.countWatchpoints());
}

std::uint32_t DebugStateSaver::read()
{
    // Without the lock the counter doesn't move either.
    if (!debug.isLocked())
        return 0;
    const std::uint32_t place = reads++;
    if (place == 0)
        return count();
    const std::uint32_t word = place - 1;
    if (word >= count())
        return 0;
    if (word < std::size(single))
        return static_cast<std::uint32_t>(single[word].read(debug));
    const auto [isBreakpoint, isControl, number] = placeOf(word);
    // Only the lower 32 bits of a value register fit into a word.
    return static_cast<std::uint32_t>(isControl ? (isBreakpoint ? debug.getDBGBCR(number) : debug.getDBGWCR(number))
                                                : (isBreakpoint ? debug.getDBGBVR(number) : debug.getDBGWVR(number)));
}

void DebugStateSaver::write(std::uint32_t value)
{
    // Exactly one read, that of the number, must have come before. After a second one software is
    // saving, and its writes are ignored.
    if (!debug.isLocked() || reads != 1)
        return;
    const std::uint32_t word = writes++;
    if (word >= count())
        return;
    if (word < std::size(single))
        return single[word].write(debug, value);
    const auto [isBreakpoint, isControl, number] = placeOf(word);
    const auto set = isControl ? (isBreakpoint ? &Debug::setDBGBCR : &Debug::setDBGWCR) : (isBreakpoint ? &Debug::setDBGBVR : &Debug::setDBGWVR);
    (debug.*set)(value, number);
}

void DebugStateSaver::serialize(cp::SerializationInterface &serializer)
{
    // Both counters are kept, so that a save or restore that is under way can go on from the same
    // word.
    serializer.field("dbgossrr_reads", &reads);
    serializer.field("dbgossrr_writes", &writes);
}
