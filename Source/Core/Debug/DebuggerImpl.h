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

// What the core does at an instruction that a breakpoint matches.
enum class BreakpointAnswer : std::uint32_t {
    GoOn,
    Stop,
    RaiseException,
    GoElsewhere, // a breakpoint's callback has changed the PC
};

// The breakpoints and watchpoints of one core, whoever set them: a debugger, which stops the simulation, or the core's own
// software, which takes an exception. The translator asks which of them touch an instruction, and plants a check before it;
// the memory system asks about accesses while there are watchpoints. Code and pages without any pay nothing.
//
// Only to be used on the core's simulation thread.
class DebuggerImpl {
public:
    DebuggerImpl();

    void attachCore(CoreState &core) { state = &core; }
    void registerTraceSources(kq::ComponentTrace &registry);
    // Stops the core, and returns control to the debugger.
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
    // ignoreCount: how many times the breakpoint is passed without a report.
    std::uint32_t addBreakpoint(const Place &place, std::uint32_t ignoreCount, Hit hit) { return add({place, Execution, ignoreCount, false, std::move(hit)}); }
    // The same for the core's own software. These are also reported where the core passes a debugger's breakpoints.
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
    // Called by translated code before an instruction, perhaps for a breakpoint that was removed meanwhile.
    BreakpointAnswer checkBreakpoint(std::uint32_t id);
    // How far the core has got when a callback is told of an event.
    enum class Moment : std::uint8_t {
        WithinInstruction, // the core completes the instruction, and continues after it
        AfterJump,         // the rest of an exception or a semihosting call follows; then the core continues at its PC, which a callback can change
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
    // Reads a part of the program for tools, without side effects. The bytes of each unit come in little-endian order, whichever order the
    // core's code has. unitSize: 2 for T32 code, otherwise 4. False if there is no memory.
    bool readProgram(std::uint64_t address, void *code, std::uint32_t size, std::uint32_t unitSize) const;
    // In bytes
    std::uint64_t currentInstructionSize() const;
    // Lets the core continue from its PC without reporting a debugger's breakpoints there. They count again when the core comes back.
    void passHere();
    // Called when the core is reset or restored: breakpoints at its PC are reported.
    void forgetPassing() { passedCount = ~std::uint64_t{0}; }

    bool hasWatchpoints() const { return watchpoints != 0; }
    bool hasWatchpointIn(std::uint64_t address, std::uint32_t log2Size) const; // whether one is in the aligned block around the address
    // Whether to give the access up, as a watchpoint matches. The core then takes no exception, but executes the instruction again on its
    // own, by completeInstruction(), which reports the access after it.
    bool interruptsAccess(std::uint64_t address, std::uint32_t size, std::uint8_t accesses);
    // The same for an access whose result depends on the exact PC or time, which are only known for an instruction executed on its own.
    bool isolatesAccess(std::uint32_t size);
    // Called before an access that crosses pages. Its parts are checked page by page, but a watchpoint reports the access as a whole.
    void accessCrossesPages(std::uint64_t address, std::uint32_t size);
    bool hasInterruptedAccess() const { return phase == Interrupted; }
    // Called when the core doesn't complete the instruction, or begins it again.
    void forgetInterruptedAccess()
    {
        phase = Free;
        watchedHits.clear();
    }
    bool isCompletingInstruction() const { return phase == Completing; }
    template <class Execute>
    void completeInstruction(const Execute &execute, bool isWhole = true) // else it is one of several accesses of an instruction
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
    // Sets the callback for an exception; an empty one ends the catch.
    void catchException(std::uint32_t number, Hit hit);
    void exceptionTaken(std::uint32_t number, Moment now = Moment::AfterJump)
    {
        if (!exceptionCatches.empty())
            reportException(number, now);
    }
    // The mode is the one that the exception returns to, as in PSTATE.M.
    void exceptionReturned(std::uint32_t mode)
    {
        if (!exceptionCatches.empty())
            reportException(returnNumber(mode), Moment::AfterJump);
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
    // Reports a debugger's breakpoint at the current instruction.
    BreakpointAnswer reportBreakpoint(std::uint32_t id);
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
    WatchedAccess crossingAccess; // the last access of that instruction that crosses pages
    WatchedAccess toldAccess;
    enum { Free, Interrupted, Completing } phase = Free;

    Moment moment = Moment::WithinInstruction;
    // Where a debugger has let the core continue: the PC, and the core's count of instructions.
    std::uint64_t passedPc = 0, passedCount = ~std::uint64_t{0};
    // The numbers of the breakpoints there that debuggers are still to be told of, in this order. The core may leave the code between the
    // checks of two, and comes back to all of them.
    std::uint32_t firstDue = 0, endOfDue = 0;

    trace_source_t<std::uint64_t, std::uint32_t, std::uint64_t, std::uint64_t, std::uint8_t, std::uint8_t, std::uint8_t, std::uint8_t> checkTrace;
    trace_source_t<std::uint32_t, std::uint64_t, std::uint64_t, std::uint8_t, std::uint8_t> insertTrace;
};
