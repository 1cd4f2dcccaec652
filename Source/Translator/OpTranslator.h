#pragma once

#include "Translator/OpEmitter.h"

#include <optional>
#include <vector>

struct HostMemory;
class CodeGen;
class StreamAllocator;
class TranslationHolder;

// Writes the code by which translations find the translation of a guest address that is only known at run time.
class JumpTargetLookup {
public:
    virtual ~JumpTargetLookup() = default;

    // Writes code that finds the host code for the guest address in r12, and puts its address into rcx. If there is none, it jumps to the
    // label: translated code is then left, and the run loop goes on at that address. The code makes no calls; it can change rax, rcx, rdx
    // and r8 to r11. It also enters the target into the JumpTargets, at the index that follows from the address, or that the variable
    // "place" holds.
    virtual void emitLookup(CodeGen &, CGLabel &notFound, const HostMemory *place = nullptr) = 0;
    // Writes code that goes on in the other instruction set, A32 or T32, to which the guest has just switched.
    virtual void emitJumpToOtherSet(CodeGen &, CGLabel &notFound) = 0;
};

// Translates loops that are executed often once more, as a whole, beside the translation of their instructions.
class BusyLoopTranslator {
public:
    struct Loop {
        std::uint64_t begin, end; // the addresses of the first instruction and of the last one, which branches back
    };
    // To be asked whenever translated code was left. Returns each loop only once.
    virtual std::optional<Loop> take() = 0;
    // Returns the emitter for the loop's instructions, which have to be decoded from the first to the last one.
    virtual OpEmitter &begin() = 0;
    // Addresses that need ordinary translations before the loop is translated; none if the loop can't be translated.
    virtual std::vector<std::uint64_t> exits() = 0;
    virtual void translate(TranslationHolder &) = 0;

protected:
    ~BusyLoopTranslator() = default;
};

// A code generator, as a decode driver uses it. Between beginTranslation() and endTranslation(), decoders call the operations of OpEmitter.
class OpTranslator : public OpEmitter {
public:
    // Writes the code that all translations share, like entry and exit. To be called before the first translation and after each flush of
    // the code cache. The lookup is only used during the call.
    virtual void generateRuntimeStubs(StreamAllocator &, JumpTargetLookup &) = 0;

    // Begins a translation, whose code goes into the holder. The holder is told where the code of each instruction begins, except for a
    // single instruction, which never goes on in other code.
    virtual void beginTranslation(TranslationHolder &, bool singleInstruction) = 0;
    // Blocks check the time where an instruction ends at a multiple of this. 0: something may need the core's state between any two
    // instructions.
    std::uint64_t checkInterval = 0;
    // The next instruction is between a load-exclusive and its store-exclusive, where other stores may end the reservation.
    bool followsLoadExclusive = false;
    virtual void endTranslation() = 0;
    // Whether the code can run at other guest addresses, too.
    virtual bool runsAnywhere() const { return false; }

    virtual BusyLoopTranslator *getBusyLoops() { return nullptr; } // null where loops have no translations of their own

    // Runs translated code until it has to be left: there is no translation of the code that follows, a run flag is set, or an exception
    // was taken. The core state, including the PC, is up to date then.
    virtual void runTranslatedCode(const void *code) = 0;
    // Whether the code was left in the middle of a block whose rest has no translation yet. That has to go on before anything else happens,
    // since guest time mustn't depend on what is translated.
    virtual bool lacksCode() const { return false; }
    // Whether the last code was a single instruction after which a block wouldn't check the time. Answers only once.
    virtual bool skippedTimeCheck() = 0;
};
