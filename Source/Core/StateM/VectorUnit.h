#pragma once

#include "Core/State/CoreTraceSources.h"
#include "Platform/HostCall.h"

#include <cstddef>
#include <cstdint>
#include <vector>

class CoreStateM;
class CoreState;
namespace kq {
class ComponentTrace;
}
struct VectorExecution;

// Executes some beats of an instruction; the answer is a VectorUnit::Stop.
using OvalinFunction = std::uint32_t(VectorExecution &);

// The vectors of version 8.1: eight registers that lie where the floating-point registers do, and what decides which of their
// bytes an instruction changes.
//
// An instruction has four beats, one for each quarter of its vectors, and some of them are under way at the same time. That
// shows only where an exception comes between them: the instruction goes on after it with the beats that are left.
class VectorUnit {
public:
    explicit VectorUnit(CoreStateM &core);

    static constexpr unsigned beats = 4, beatBytes = 4;
    // A bit for each byte of some beats
    static constexpr std::uint32_t bytesOf(unsigned beat, unsigned end) { return (1u << end * beatBytes) - (1u << beat * beatBytes); }

    void registerTraceSources(kq::ComponentTrace &registry);
    bool isTraced() const { return beatTrace.isActive() || unpredictableTrace.isActive(); }
    // Tells trace tools if the instruction is in one of its UNPREDICTABLE cases.
    void reportUnpredictable(std::uint32_t word);
    void statusWritten(); // FPSCR, by software

    // Why an instruction isn't finished, for CoreState::raiseFPAccessTrap()
    enum Stop : std::uint32_t { Finished = 0, Undefined = 1 << 0, Unaligned = 1 << 27, MemoryFault = 1 << 29, Interrupted = 1 << 30 };
    std::uint32_t execute(std::uint32_t encoding, std::uint32_t word);
    // The same for translated code, which has found that all of it is to be executed at once. A memory access may be nothing for
    // this function: then the answer isn't Finished, and the registers that lead to memory are as before.
    static std::uint32_t QUORIN_HOST_CALL executeWhole(CoreState *core, std::uint64_t encodingAndWord);
    // An instruction that the unit doesn't know itself; it accesses no memory.
    std::uint32_t executeOther(OvalinFunction *function, std::uint32_t word);
    std::uint32_t writtenBytes[8] = {}; // of each vector, by the current instruction, for trace tools
    // While LR isn't less, instructions change all bytes, and all of their beats are to be executed: then translated code does
    // that by itself. It is more than LR can have where a block or an interruption matters.
    std::uint64_t elementsNeeded = 0;
    std::uint64_t elementsNeededInBlock = 0; // the same where translated code obeys the block
    void findElementsNeeded();

    // --- VPR: which bytes of a vector a comparison has chosen, and for how many instructions each half of it matters
    enum Predicates : std::uint32_t { Chosen = 0xFFFF, Blocks = 0xFF << 16, ImplementedPredicates = Chosen | Blocks };
    std::uint32_t predicates = 0; // for instructions; others use the next
    void setPredicates(std::uint32_t value);
    // The bytes that an instruction changes, in a block and in the last turn of a loop
    std::uint32_t activeBytes(unsigned beat, unsigned end, bool obeysBlock = true) const;
    // A block of up to four instructions begins after the beats.
    void beginBlock(unsigned beat, unsigned end, std::uint32_t mask);

    // --- Loops that leave out what is beyond the end of an array
    enum LoopTail : std::uint32_t { TailShift = 16, TailMask = 7 << TailShift, NoTail = 4 << TailShift }; // in FPSCR, by the size of elements
    void setLoopTail(std::uint32_t size);
    // LETP: whether there is another turn
    std::uint32_t endLoop();

    // --- The beats that an interrupted instruction has finished, as the program status shows them
    std::uint32_t getProgress(std::uint32_t address) const { return progress && address == interruptedAt ? progress : 0; }
    void setProgress(std::uint32_t address, std::uint32_t status);
    // An instruction in which a turn ends has been counted, and its time has passed: the rest of it costs nothing.
    bool isPaid = false;
    static constexpr std::uint32_t noInstruction = 0xFFFFFFFF;
    std::uint32_t getInterruptedInstruction() const { return progress ? interruptedAt : noInstruction; }

private:
    unsigned takeProgress(std::uint32_t address);
    bool isTimeUp() const;
    std::uint32_t stopAt(std::uint32_t address, unsigned beat, std::uint32_t reason);
    std::uint32_t runTicks(VectorExecution &execution, OvalinFunction *function, bool accessesMemory);
    void advanceBlocks(unsigned beat, unsigned end);
    void reportPredicates(std::uint32_t before) const;
    void traceBeat(const VectorExecution &execution, unsigned beat, std::uint32_t predicatesBefore);

    struct Entry {
        OvalinFunction *function = nullptr;
        bool accessesMemory = false;
    };

    bool tracesAccesses() const;
    std::uint32_t executeAndReport(const Entry &entry, std::uint32_t word);
    std::uint32_t executeBeats(const Entry &entry, std::uint32_t word);

    CoreStateM &core;
    std::vector<Entry> functions; // by encoding
    std::uint32_t interruptedAt = 0, progress = 0;
    TranslatedTraceSource beatTrace, unpredictableTrace;
    kq::EventSourceBase interruptionTrace, wholeTailTrace;
};
