#pragma once

#include "Features/UnpredictablePolicy.h"
#include "Translator/DecodeChoice.h"
#include "Translator/DecodedInst.h"
#include "Translator/Reg.h"
#include "Translator/WordFilter.h"

#include <cstdint>
#include <memory>
#include <vector>

class DelayedOpEmitter;

// Decides what an UNPREDICTABLE instruction does on a core. The decoder reports each case that applies, with the fields that it is about,
// and goes on decoding. At the end, the core's list of choices can replace the whole instruction.
class UnpredictableDecodeModifier {
public:
    enum Case : std::uint32_t {
        FixedBits = 0,         // bits that should be 0 or 1 aren't
        InItBlock = 1,         // an instruction that can't be conditional in this way
        NotLastInItBlock = 2,
        ConditionNotAlways = 3,
        ExpectedNoRegister = 4,
        PcOperand = 5,         // the values of this and the following cases are Fields
        PcAsBase = 6,
        PcAsIndex = 7,
        R13Operand = 8,
        RegisterMismatch = 9,  // fields that should name the same register
        RegisterOverlap = 10,  // the values are the fields that name the same register
        InvalidValue = 12,
        InvalidFields = 13,    // fields that contradict each other
        NoRegisters = 16,      // a list of registers is empty
        OneRegister = 17,      // a list of a single register, for which there are plain loads and stores
        R13InList = 18,
        BaseInList = 21,       // the list has the base, which is also written back
        FractionBits = 23,     // more fraction bits than the number has bits
        RegisterRange = 24,    // a list goes beyond the last register; the values are the first and the count
        WrongState = 25,       // not allowed in the core's current state
        TooManyRegisters = 26, // the list is too long
        HighRegister = 27,     // D16 or higher
        UnallocatedHint = 28,
        ContradictoryCps = 29, // CPS that changes nothing, or has a value for what it doesn't change
        ZeroConstant = 30,     // the constant is 0, which this encoding doesn't allow
        ConditionalSmc = 31,
        PcFromCoprocessor = 32,
        DebugState = 33,       // an instruction that mustn't be used while the core is halted
        UnknownFpRegister = 35, // a system register of floating point
        UnalignedPc = 36,       // the PC is the base, but isn't a multiple of 4
        Continuation = 37,      // the IT state tells of an interrupted transfer, but of another instruction
    };
    enum Field : std::uint32_t { Rn = 1, Rm = 2, Ra = 3, Rs = 4, Rd = 5, RdLo = 6, RdHi = 7, Rt = 8, Rt2 = 9, Msb = 10, Lsb = 11, Width = 12, Constant = 13, Writeback = 14, PreIndex = 15, StatusMask = 16, Size = 17 };

    explicit UnpredictableDecodeModifier(std::vector<DecodeChoice> choices = {}) : choices(std::move(choices)) {}
    virtual ~UnpredictableDecodeModifier() = default;

    // The word is the one that was fetched, as manuals write it.
    void beginInstruction(InstructionSet instructionSet, std::uint32_t newWord)
    {
        set = instructionSet == InstructionSet::A64 ? DecodeChoice::A64 : instructionSet == InstructionSet::A32 ? DecodeChoice::A32 : DecodeChoice::T32;
        word = newWord;
        cases.clear();
        outcome = DecodeChoice::AsDecoded;
    }
    // Whether a case was reported, or the instruction is to be replaced.
    bool isInvolved() const { return !cases.empty() || outcome != DecodeChoice::AsDecoded; }
    void recordCase(std::uint32_t kind, std::uint32_t value1 = 0, std::uint32_t value2 = 0, std::uint64_t value3 = 0);
    const std::vector<DecodeCaseReport> &getCases() const { return cases; }

    // Lets the instruction be decoded as if the masked bits had these values.
    void fixedBits(DecodedInst &instruction, std::uint32_t mask, std::uint32_t value);
    virtual void loadWritebackOverlap(Reg /*rt*/, Reg /*rn*/, bool & /*writeback*/) {}
    virtual void storeWritebackOverlap() {}
    virtual void storeExclusiveOverlap() {}

    // Changes or refuses words before they are decoded; null for most cores
    std::shared_ptr<const WordFilter> wordFilter;

    // What an instruction of version 8.1 of the M profile does in each of its UNPREDICTABLE cases, as an OvalinChoice. If the list is
    // empty, it is UNDEFINED in all of them.
    std::vector<std::uint8_t> vectorChoices;
    bool ignoresFixedBitsOfOvalin = false; // instructions of version 8.1 of the M profile accept any value for bits that should be 0 or 1

    // Whether there is a choice for the reported cases.
    bool hasChoice() const { return findChoice(); }
    // Whether the choice is to execute the instruction all the same, or to do nothing.
    bool isExecuted() const
    {
        const DecodeChoice *const choice = findChoice();
        return choice && (choice->outcome == DecodeChoice::AsDecoded || choice->outcome == DecodeChoice::Tolerated || choice->outcome == DecodeChoice::NoOperation);
    }
    // Whether the choice drops all operations of the instruction.
    bool isDropped() const
    {
        const DecodeChoice *const choice = findChoice();
        return choice && (choice->outcome == DecodeChoice::NoOperation || choice->outcome == DecodeChoice::Undefined || choice->outcome == DecodeChoice::UndefinedAnyway);
    }
    // Whether the choice changes the instruction's operations.
    bool isRewritten() const
    {
        const DecodeChoice *const choice = findChoice();
        return choice && choice->rewrite;
    }
    bool hasCase(std::uint32_t kind, std::uint32_t value1, std::uint32_t value2) const;
    // To be called when the instruction is decoded: replaces its operations, if that is the choice.
    void instructionDecoded(DelayedOpEmitter &ops, DecodeResult &result);

protected:
    void replaceWith(DecodeChoice::Outcome newOutcome) { outcome = newOutcome; }

private:
    const DecodeChoice *findChoice() const;
    void keepWriteback(DelayedOpEmitter &ops) const;

    const std::vector<DecodeChoice> choices;
    std::uint8_t set = 0;
    std::uint32_t word = 0;
    std::vector<DecodeCaseReport> cases;
    DecodeChoice::Outcome outcome = DecodeChoice::AsDecoded;
};
