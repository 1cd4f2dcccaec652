#pragma once

#include "Features/CoreFeatures.h"
#include "Translator/DecodedInst.h"
#include "Translator/DelayedOpEmitter.h"
#include "Translator/TranslationState.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <span>

class UnpredictableDecodeModifier;
class UnpredictablePolicy;
struct DecodeCaseReport;

constexpr std::uint32_t extractBits(std::uint32_t word, unsigned high, unsigned low)
{
    return (word >> low) & ((2u << (high - low)) - 1);
}

constexpr bool testBit(std::uint32_t word, unsigned bit)
{
    return word >> bit & 1;
}

// The field as a signed number.
constexpr std::int32_t extractSigned(std::uint32_t word, unsigned high, unsigned low)
{
    return static_cast<std::int32_t>(word << (31 - high)) >> (31 - high + low);
}

// Turns guest instructions into operations for a code generator, one at a time. This class handles what all instructions have in common:
// counting, breakpoint checks, and what has to follow loads, stores and synchronizing instructions. Derived classes decode the instruction
// sets.
class Decoder {
public:
    // Controls the translation, and answers the decoder's questions.
    class Driver {
    public:
        // Called for the target of a branch if it is worth translating at once. Conditional forward branches aren't reported.
        virtual void noteBranchTarget(std::uint64_t address) = 0;
        virtual void forEachBreakpointAt(std::uint64_t address, const std::function<void(std::uint32_t id)> &visit) = 0;
        // Whether a plug-in executes the instruction. isUndefined: the core itself doesn't have it.
        virtual bool isForPlugin(const DecodedInst &, bool /*isUndefined*/) { return false; }
        // Called with the UNPREDICTABLE cases of an instruction. Translated code reports the result each time that it executes the
        // instruction; null: it reports nothing.
        virtual const std::vector<DecodeCaseReport> *noteCases(std::span<const DecodeCaseReport>) { return nullptr; }

    protected:
        ~Driver() = default;
    };

    // For an instruction set that the core lacks, returns a decoder that makes every instruction UNDEFINED.
    static std::unique_ptr<Decoder> make(InstructionSet instructionSet, const CoreFeatures &features);
    virtual ~Decoder() = default;
    Decoder(const Decoder &) = delete;
    Decoder &operator=(const Decoder &) = delete;

    InstructionSet getInstructionSet() const { return instructionSet; }

    // Null removes the policy.
    void setUnpredictablePolicy(UnpredictablePolicy *policy);

    void beginTranslation(OpEmitter &emitter, Driver &driver, const TranslationState &state);
    // To be called at the end of a translation, when no code refers to its labels any more.
    void finishTranslation() { ops.arena.clearLabels(); }

    // The instruction that decode() works on. The caller fills it in first.
    DecodedInst &record() { return current; }
    DecodeResult decode();
    // Whether the last decoded instruction accesses memory.
    bool accessesMemory() const { return loads || stores; }

    // The size of a fetch in bytes, and that of the instruction that begins with the fetched bytes.
    std::uint32_t fetchGranule() const { return instructionSet == InstructionSet::A64 || instructionSet == InstructionSet::A32 ? 4 : 2; }
    std::uint32_t instructionSize(std::uint32_t firstUnit) const
    {
        return fetchGranule() == 2 && firstUnit >= 0xE800 ? 4 : fetchGranule();
    }

protected:
    Decoder(const CoreFeatures &features, InstructionSet instructionSet);

    // Queues what the current instruction does.
    virtual void decodeInstruction() = 0;
    virtual BranchTargetValidity branchTargetValidity() const { return BranchTargetValidity::NotChecked; }

    template <auto Operation, class... Arguments> void emit(Arguments &&...arguments)
    {
        ops.main.add<Operation>(std::forward<Arguments>(arguments)...);
    }
    template <auto Operation, class... Arguments> void emitCheck(Arguments &&...arguments)
    {
        ops.check.add<Operation>(std::forward<Arguments>(arguments)...);
    }

    // --- Fields of the current instruction
    std::uint32_t bits(unsigned high, unsigned low) const { return extractBits(word, high, low); }
    bool bit(unsigned number) const { return testBit(word, number); }
    std::int32_t signedBits(unsigned high, unsigned low) const { return extractSigned(word, high, low); }
    // Bits that should have this value. If they haven't, the instruction is reported as UNPREDICTABLE, and decoded as if they had.
    void checkFixedBits(std::uint32_t mask, std::uint32_t value);

    // Makes the instruction UNDEFINED, and drops the operations that were queued for it.
    void replaceWithUndefined();
    // Tells the driver that the code after the instruction can't be reached from it, unless the instruction is conditional.
    void endBlock() { if (unconditional) result.continueBlock = false; }
    // Reports where a branch leads. The offset counts from what the instruction reads as the PC.
    void noteBranchTarget(std::int64_t offset);
    void noteConditionalBranchTarget(std::int64_t offset);
    void queueInstructionSynchronization();
    // Whether the core is halted, so that instructions that wait for an event or interrupt do nothing.
    bool ignoresWait();
    // Which accesses a barrier orders. The instruction's option field means the same in all instruction sets.
    struct BarrierScope {
        MemoryBarrierDomain_t domain;
        MemoryBarrierTypes_t type;
    };
    static BarrierScope barrierScope(std::uint32_t option);
    // Sets the branch type that the next instruction checks if it is the target of an indirect branch (FEAT_BTI).
    void queueBranchTypeUpdate(bool explicitly, bool link, bool fromX16OrX17); // explicitly: by an indirect branch; otherwise it has no type
    void setBranchTypeArguments(bool link, bool fromX16OrX17);

    // Syndromes of trapped instructions, in the layout of ESR.
    std::uint32_t conditionSyndrome() const;
    std::uint32_t waitSyndrome(bool isWfe) const;

    const CoreFeatures &features;
    const InstructionSet instructionSet;
    UnpredictablePolicy *policy = nullptr;
    UnpredictableDecodeModifier *modifier = nullptr;
    TranslationState state;

    DecodedInst current;
    std::uint32_t word = 0; // its opcode as manuals write it
    DelayedOpEmitter ops;
    DecodeResult result;
    bool unconditional = true;
    bool isReplaced = false;     // the instruction is UNDEFINED, so that its other cases don't matter
    bool isAdmitted = true;      // false: the core's WordFilter makes the instruction UNDEFINED
    bool isForPlugin = false;    // a plug-in executes the instruction

    // What the decoded instruction does, by which queueEpilogue() chooses the checks after it.
    bool loads = false;
    bool stores = false;
    bool synchronizes = false;   // later instructions run in a context that this one changes

private:
    enum class BranchTypeSource { Given, Default, Queued };

    std::uint64_t branchTarget(std::int64_t offset) const;
    void beginInstruction();
    bool isCheckDue();
    void queueEpilogue();
    void queuePatch(); // adds the barriers that firmware has asked for before or after this instruction (InstructionPatches)
    void queueBranchType();
    bool checksBranchTargets() const;

    std::uint64_t lastAddress = 0; // of the instruction before this one
    std::uint64_t lastCheck = 0; // the last multiple of the check interval that the code has reached or passed
    OpEmitter *emitter = nullptr;
    Driver *driver = nullptr;
    BranchTypeSource branchType = BranchTypeSource::Default;
    bool branchTypeLink = false, branchTypeFromX16OrX17 = false;
};
