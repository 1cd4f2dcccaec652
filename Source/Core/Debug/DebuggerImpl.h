#pragma once

#include "Framework/TraceSource.h"

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <utility>
#include <vector>

class CoreState;
namespace kq {
class ComponentTrace;
}

// What an instruction does that a breakpoint matches.
enum class BreakpointAnswer : std::uint32_t {
    GoOn,
    Stop,
    RaiseException,
    GoElsewhere, // who was told of the breakpoint has sent the core there
};

// The breakpoints and watchpoints of one core, whoever set them: a debugger, which stops the simulation, or the core's own
// software, which takes an exception. The translator asks which of them touch an instruction, and plants a check before it;
// the memory system asks about accesses while there are watchpoints. Code and pages without any pay nothing.
//
// All of this belongs to the core's simulation thread.
class DebuggerImpl {
public:
    DebuggerImpl();

    void attachCore(CoreState &core) { state = &core; }
    void registerTraceSources(kq::ComponentTrace &registry);
    // Ends the run of the core for the sake of a debugger.
    std::function<void()> stopCore;

    // Where a point is, and in which states of the core it matches. It covers start to start + extent, both included.
    struct Place {
        std::uint64_t start;
        std::uint64_t extent = 0;
        std::uint8_t securityStates = 0; // bit 0 Non-secure, bit 1 Secure; 0 for any
        std::uint8_t levels = 0;         // a bit for each exception level; 0 for any
        std::optional<std::uint32_t> contextId{};

        bool touches(std::uint64_t address, std::uint64_t size) const { return address - start <= extent || start - address < size; }
    };
    using Hit = std::function<BreakpointAnswer(std::uint32_t id)>;

    // Each returns an identifier that no other point ever has.
    // ignoreCount: passes that don't count.
    std::uint32_t addBreakpoint(const Place &place, std::uint32_t ignoreCount, Hit hit) { return add({place, Execution, ignoreCount, false, std::move(hit)}); }
    // The same for the core's software, which has no say over a debugger's.
    std::uint32_t addSoftwareBreakpoint(const Place &place, Hit hit) { return add({place, Execution, 0, true, std::move(hit)}); }
    enum Access : std::uint8_t { Read = 1, Write = 2, Execution = 4 };
    std::uint32_t addWatchpoint(const Place &place, std::uint8_t accesses, Hit hit) { return add({place, accesses, 0, false, std::move(hit)}); }
    bool remove(std::uint32_t id);

    bool hasPoints() const { return !points.empty(); }
    template <class Visit>
    void forEachBreakpointAt(std::uint64_t address, std::uint64_t size, const Visit &visit) const
    {
        for (const auto &[id, point] : points)
            if (point.accesses == Execution && point.place.touches(address, size))
                visit(id);
    }
    // The check before an instruction. Translated code may ask for points that are gone.
    BreakpointAnswer checkBreakpoint(std::uint32_t id);
    // Where the core is while somebody is told of an event.
    enum class Moment : std::uint8_t {
        WithinInstruction, // it goes on behind that
        BehindJump,        // the rest of an exception or a call of the host follows; then it goes on at its PC, whatever that is by then
        BetweenInstructions,
    };
    Moment getMoment() const { return moment; }
    template <class Tell>
    auto tellAt(Moment now, const Tell &tell)
    {
        const struct Restorer {
            Moment &place, before;
            ~Restorer() { place = before; }
        } restorer{moment, std::exchange(moment, now)};
        return tell();
    }
    // In bytes
    std::uint64_t currentInstructionSize() const;
    // Lets the core go on from a place that a debugger has seen it at: breakpoints there count again when it comes back.
    void passHere();
    // The core begins anew, or goes on from a saved state.
    void forgetPassing() { passedCount = ~std::uint64_t{0}; }

    bool hasWatchpoints() const { return watchpoints != 0; }
    bool hasWatchpointIn(std::uint64_t address, std::uint32_t log2Size) const; // the aligned block around it: there, each access is looked at
    // Whether the access is to be given up, because it is watched. The core then takes no exception, but executes the
    // instruction again on its own, by completeInstruction(), and stops behind it.
    bool interruptsAccess(std::uint64_t address, std::uint32_t size, std::uint8_t accesses);
    // The same for one whose answer depends on where the core is, which only an instruction on its own knows.
    bool isolatesAccess(std::uint32_t size);
    // A watched one is looked at in each page, but told of as a whole. The core tells of it before it looks.
    void accessCrossesPages(std::uint64_t address, std::uint32_t size);
    bool hasInterruptedAccess() const { return phase == Interrupted; }
    // The core doesn't go on with the instruction, or begins it anew.
    void forgetInterruptedAccess()
    {
        phase = Free;
        watchedHits.clear();
    }
    bool isCompletingInstruction() const { return phase == Completing; }
    template <class Execute>
    void completeInstruction(const Execute &execute, bool isWhole = true) // else it is an access of more
    {
        beginCompletion();
        execute();
        endCompletion(isWhole);
    }
    struct WatchedAccess {
        std::uint64_t pc = 0, address = 0;
        std::uint32_t size = 0;
        std::uint8_t accesses = 0;
        std::vector<std::uint64_t> data = {}; // its bytes, eight in a word
    };
    const WatchedAccess &lastWatchedAccess() const { return toldAccess; }

    // --- Exceptions, by the numbers that debuggers know them by: the 16 AArch64 vectors of a level follow each other.
    // The AArch32 vectors do so too, in the order of their offsets, but that FIQs come before IRQs in Monitor mode.
    enum ExceptionNumber : std::uint32_t {
        SecureVectors = 1,
        NonSecureVectors = 7,
        MonitorVectors = 13,
        HypVectors = 18,
        SecureEL1Vectors = 25,
        EL1Vectors = 41,
        EL2Vectors = 57,
        SecureEL2Vectors = 73,
        EL3Vectors = 89,
        ReturnToUser = 105, // and to the other modes, in the order of their numbers
        ReturnToEL0 = 114, // and to the levels above
    };
    // One for each number; an empty function ends it.
    void catchException(std::uint32_t number, Hit hit);
    void exceptionTaken(std::uint32_t number, Moment now = Moment::BehindJump)
    {
        if (!exceptionCatches.empty())
            reportException(number, now);
    }
    // By the mode that it leads to, as in PSTATE.M.
    void exceptionReturned(std::uint32_t mode)
    {
        if (!exceptionCatches.empty())
            reportException(returnNumber(mode), Moment::BehindJump);
    }

    static std::uint32_t aarch32VectorNumber(std::uint32_t mode, std::uint32_t vectorOffset, bool nonSecure);
    static std::uint32_t returnNumber(std::uint32_t mode);

private:
    struct Point {
        Place place;
        std::uint8_t accesses;
        std::uint32_t ignoreCount;
        bool isSoftwares;
        Hit hit;
    };

    std::uint32_t add(Point point);
    void changed(const Point &point);
    bool matchesState(const Place &place) const;
    // A debugger's breakpoint at the present instruction.
    BreakpointAnswer pass(std::uint32_t id);
    void beginCompletion();
    void endCompletion(bool isWhole);
    void fetchData(WatchedAccess &access) const;
    void reportException(std::uint32_t number, Moment now);

    CoreState *state = nullptr;
    std::map<std::uint32_t, Point> points;
    std::map<std::uint32_t, Hit> exceptionCatches;
    std::uint32_t nextId = 0;
    std::uint32_t watchpoints = 0;
    struct WatchedHit {
        std::uint32_t id;
        WatchedAccess access;
    };
    std::vector<WatchedHit> watchedHits; // by the instruction that is being completed; each watchpoint once
    std::uint64_t completedPc = 0;
    WatchedAccess crossingAccess; // its last one that crosses pages
    WatchedAccess toldAccess;
    enum { Free, Interrupted, Completing } phase = Free;

    Moment moment = Moment::WithinInstruction;
    // Where a debugger let the core go on: an address, and how many instructions the core had executed.
    std::uint64_t passedPc = 0, passedCount = ~std::uint64_t{0};
    // The numbers of the breakpoints there that debuggers are still to be told of, in this order. The core may leave the code between the
    // checks of two, and comes back to all of them.
    std::uint32_t firstDue = 0, endOfDue = 0;

    trace_source_t<std::uint64_t, std::uint32_t, std::uint64_t, std::uint64_t, std::uint8_t, std::uint8_t, std::uint8_t, std::uint8_t> checkTrace;
    trace_source_t<std::uint32_t, std::uint64_t, std::uint64_t, std::uint8_t, std::uint8_t> insertTrace;
};
