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

// Turns guest instructions into operations of a code generator, one at a time. What all instructions have in common
// is done here: their accounting, breakpoint checks, and what loads, stores and synchronising instructions owe at their
// end. The decoder of an instruction set adds the rest.
class Decoder {
public:
    // Who drives the translation.
    class Driver {
    public:
        // Code at the address can be reached from the code that is being translated.
        virtual void noteBranchTarget(std::uint64_t address) = 0;
        virtual void forEachBreakpointAt(std::uint64_t address, const std::function<void(std::uint32_t id)> &visit) = 0;
        // Whether a plug-in executes the instruction, as one that the core doesn't have, or isn't known to have.
        virtual bool isForPlugin(const DecodedInst &, bool /*isUndefined*/) { return false; }
        // What is UNPREDICTABLE of an instruction. The answer is reported each time that it runs, unless it is null.
        virtual const std::vector<DecodeCaseReport> *noteCases(std::span<const DecodeCaseReport>) { return nullptr; }

    protected:
        ~Driver() = default;
    };

    // For instruction sets that cores can't run, one to which every instruction is UNDEFINED.
    static std::unique_ptr<Decoder> make(InstructionSet instructionSet, const CoreFeatures &features);
    virtual ~Decoder() = default;
    Decoder(const Decoder &) = delete;
    Decoder &operator=(const Decoder &) = delete;

    InstructionSet getInstructionSet() const { return instructionSet; }

    // Null takes a policy away.
    void setUnpredictablePolicy(UnpredictablePolicy *policy);

    void beginTranslation(OpEmitter &emitter, Driver &driver, const TranslationState &state);
    // No code refers to a label of the translation any more.
    void finishTranslation() { ops.arena.clearLabels(); }

    // The instruction that decode() is to decode: whoever drives puts it here.
    DecodedInst &record() { return current; }
    DecodeResult decode();
    // The instruction that has been decoded last.
    bool accessesMemory() const { return loads || stores; }

    // Bytes that are fetched at a time, and the size of the instruction that begins with them.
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
    // UNPREDICTABLE when the masked bits have another value.
    void checkFixedBits(std::uint32_t mask, std::uint32_t value);

    // The instruction isn't allocated here: whatever was queued for it is dropped.
    void replaceWithUndefined();
    // The code that follows can't be reached from an unconditional instruction.
    void endBlock() { if (unconditional) result.continueBlock = false; }
    // Offsets from what the instruction reads as the PC
    void noteBranchTarget(std::int64_t offset);
    void noteConditionalBranchTarget(std::int64_t offset);
    void queueInstructionSynchronization();
    // True when the core is halted: there is nothing to wait for.
    bool ignoresWait();
    // Which accesses a barrier orders, by the option that its instruction has in all instruction sets.
    struct BarrierScope {
        MemoryBarrierDomain_t domain;
        MemoryBarrierTypes_t type;
    };
    static BarrierScope barrierScope(std::uint32_t option);
    // The branch type that the next instruction, if it is a branch target, finds.
    void queueBranchTypeUpdate(bool explicitly, bool link, bool fromX16OrX17);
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
    bool isReplaced = false;     // UNDEFINED, whatever else is wrong with it
    bool isAdmitted = true;      // by the core's own filter, if it has one
    bool isForPlugin = false;    // which is asked about all that is UNDEFINED

    // What the instruction owes at its end.
    bool loads = false;
    bool stores = false;
    bool synchronizes = false;   // later instructions run in the context that it leaves

private:
    enum class BranchTypeSource { Given, Default, Queued };

    std::uint64_t branchTarget(std::int64_t offset) const;
    void beginInstruction();
    bool passesCheck();
    void queueEpilogue();
    void queuePatch(); // and what comes before the instruction, at once
    void queueBranchType();
    bool checksBranchTargets() const;

    std::uint64_t lastCheck = 0; // a multiple of the check interval, mostly the one before the instruction
    OpEmitter *emitter = nullptr;
    Driver *driver = nullptr;
    BranchTypeSource branchType = BranchTypeSource::Default;
    bool branchTypeLink = false, branchTypeFromX16OrX17 = false;
};
