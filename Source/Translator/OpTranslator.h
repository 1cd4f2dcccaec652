#pragma once

#include "Translator/OpEmitter.h"

#include <optional>
#include <vector>

struct HostMemory;
class CodeGen;
class StreamAllocator;
class TranslationHolder;

// How translated code finds the translation of a guest address that is only known at run time.
class JumpTargetLookup {
public:
    virtual ~JumpTargetLookup() = default;

    // Writes code that puts the host code for the guest address in r12 into rcx. When none is at hand it jumps to the
    // label: translated code is then left, to be entered again at that address. The code makes no calls; it may change
    // rax, rcx, rdx and r8 to r11. The next jump finds the target among the JumpTargets, in the place that the address selects, or whose
    // index is in the variable.
    virtual void emitLookup(CodeGen &, CGLabel &notFound, const HostMemory *place = nullptr) = 0;
    // Code of the other instruction set, A32 or T32, to which the guest has just changed: goes on there.
    virtual void emitExchange(CodeGen &, CGLabel &notFound) = 0;
};

// Loops that are executed often: each may get a translation of its own, beside that of its instructions.
class BusyLoopTranslator {
public:
    struct Loop {
        std::uint64_t begin, end; // the addresses of the first instruction and of the last one, which branches back
    };
    // Asked whenever translated code was left; tells once of each loop.
    virtual std::optional<Loop> take() = 0;
    // Returns the emitter that is told of the instructions from the first to the last one.
    virtual OpEmitter &begin() = 0;
    // Where there must be other translations before the loop's own; nothing if it can't have one.
    virtual std::vector<std::uint64_t> exits() = 0;
    virtual void translate(TranslationHolder &) = 0;

protected:
    ~BusyLoopTranslator() = default;
};

// A code generator whose translations a decode driver begins, ends and runs. Between beginTranslation() and
// endTranslation() the driver's decoders call the operations of OpEmitter.
class OpTranslator : public OpEmitter {
public:
    // Writes the code that all translations share: how they are entered and left, and how one goes on in another.
    // Before the first translation, and again after each flush of the code cache; the lookup is only used meanwhile.
    virtual void generateRuntimeStubs(StreamAllocator &, JumpTargetLookup &) = 0;

    // The code goes into the holder, which learns where that of each instruction begins. A single instruction that is
    // translated to be run once isn't recorded there, and never goes on in other code.
    virtual void beginTranslation(TranslationHolder &, bool singleInstruction) = 0;
    // Blocks look at the time where an instruction ends at a multiple of it; 0 when something may look at the core's state between
    // any two of them.
    std::uint64_t checkInterval = 0;
    // The next instruction is between a load-exclusive and its store-exclusive, where other stores may end the reservation.
    bool followsLoadExclusive = false;
    virtual void endTranslation() = 0;
    // Whether the code can run at other guest addresses, too.
    virtual bool runsAnywhere() const { return false; }

    virtual BusyLoopTranslator *getBusyLoops() { return nullptr; } // null where loops have no translations of their own

    // Runs translated code until it has to be left: there is no translation of the code that follows, a run flag is set,
    // or an exception was taken. The core state holds everything then, the PC included.
    virtual void runTranslatedCode(const void *code) = 0;
    // Whether it was left within a block, whose next code has no translation yet. Nothing else may come first: guest time mustn't
    // depend on what is translated.
    virtual bool lacksCode() const { return false; }
    // Whether the last code was a single instruction behind which other code wouldn't look at the time; once.
    virtual bool wentStraight() = 0;
};
