#include "CodeGen/ComparisonNames.h"

#include "Core/State/CoreRegisters.h"
#include "Translator/BranchTargets.h"
#include "Translator/DecodedInst.h"
#include "Translator/Decoder.h"

namespace {

using State = CoreRegisters;

enum class Effect {
    ReplacesFlags, // all four, whatever they were
    Calculates,    // a general register, and nothing else can happen
    Accesses,      // memory: whoever takes a fault sees the flags
    Branches,      // always, or by a register: if backward, the core can be interrupted there
    Unknown,
};

std::uint32_t registerAt(std::uint32_t word, unsigned bit)
{
    return extractBits(word, bit + 4, bit);
}

bool isConditional(std::uint32_t branch)
{
    return extractBits(branch, 30, 26) != 0b00101;
}

// Only encodings that are never UNDEFINED
Effect effectOf(std::uint32_t word)
{
    const bool isPlainShift = !testBit(word, 15) && extractBits(word, 23, 22) != 3;
    if (extractBits(word, 28, 23) == 0b100010) // ADD, SUB with a constant
        return testBit(word, 29) ? Effect::ReplacesFlags : Effect::Calculates;
    if (extractBits(word, 28, 24) == 0b01011 && !testBit(word, 21) && isPlainShift) // ... with a register
        return testBit(word, 29) ? Effect::ReplacesFlags : Effect::Calculates;
    if (extractBits(word, 28, 24) == 0b01010 && isPlainShift) // AND, ORR, EOR
        return extractBits(word, 30, 29) == 3 ? Effect::ReplacesFlags : Effect::Calculates;
    if (extractBits(word, 28, 24) == 0b10000 || extractBits(word, 30, 21) == 0b0011011000) // ADR, MADD
        return Effect::Calculates;
    if (extractBits(word, 29, 27) == 0b111 && !testBit(word, 25) && (testBit(word, 24) || !testBit(word, 21) || extractBits(word, 11, 10) == 2))
        return Effect::Accesses; // LDR, STR
    if (extractBits(word, 29, 27) == 0b101 && !testBit(word, 25)) // LDP, STP
        return Effect::Accesses;
    if (extractBits(word, 31, 26) == 0b000101 || extractBits(word, 30, 26) == 0b01101) // B; CBZ, TBZ
        return Effect::Branches;
    return Effect::Unknown;
}

class Look {
public:
    Look(TranslationHolder &holder, std::uint64_t checkInterval, std::uint32_t name)
        : holder(holder)
        , checkInterval(checkInterval)
        , first(name / State::FirstCompared % 32)
        , second(name & State::ComparesConstant ? first : name / State::SecondCompared)
    {
    }

    FlagsNeed along(std::uint64_t address, FlagsNeed need = FlagsNeed::None)
    {
        bool areChanged = false; // the registers that were compared
        for (; steps > 0 && holder.contains(address); address += 4) {
            --steps; // also for the ways of a branch to itself
            // Read as if it were translated, so that a change is noticed.
            const std::uint32_t word = holder.guestCode->fetchWord(address);
            const Effect effect = effectOf(word);
            if (effect == Effect::Unknown)
                return FlagsNeed::Flags;
            if (effect == Effect::Accesses || effect == Effect::Branches || (address + 4) % checkInterval == 0) {
                // An address that is written back changes before anybody knows whether the access fails.
                const bool writesBack = effect == Effect::Accesses && mayWriteBack(word) && isCompared(registerAt(word, 5));
                if (areChanged || writesBack)
                    return FlagsNeed::Flags;
                need = FlagsNeed::Name;
            }
            if (effect == Effect::ReplacesFlags)
                return need;
            if (effect == Effect::Branches) {
                const std::uint64_t target = address + static_cast<std::uint64_t>(branchDistance(InstructionSet::A64, word));
                if (!isConditional(word))
                    address = target - 4;
                else if (along(target, need) == FlagsNeed::Flags)
                    return FlagsNeed::Flags;
            } else {
                areChanged |= isCompared(registerAt(word, 0)) || (effect == Effect::Accesses && isCompared(registerAt(word, 10)));
            }
        }
        return FlagsNeed::Flags;
    }

private:
    bool isCompared(std::uint32_t number) const { return number == first || number == second; }
    static bool mayWriteBack(std::uint32_t word) { return extractBits(word, 29, 27) == 0b101 ? testBit(word, 23) : !testBit(word, 24) && testBit(word, 10); }

    TranslationHolder &holder;
    const std::uint64_t checkInterval;
    const std::uint32_t first, second;
    unsigned steps = 32; // so far, at most
};

} // namespace

NamedComparison nameComparison(TranslationHolder &holder, std::uint64_t address, std::uint64_t checkInterval)
{
    constexpr std::uint32_t zeroRegister = 31, always = 14;
    const std::uint64_t branch = address + 4;
    if (!holder.guestCode || !holder.contains(address) || !holder.contains(branch) || (branch + 4) % checkInterval == 0)
        return {};
    const std::uint32_t word = holder.guestCode->fetchWord(address), next = holder.guestCode->fetchWord(branch);
    const bool hasConstant = (word & 0x7FC0001F) == 0x7100001F, hasRegister = (word & 0x7FE0FC1F) == 0x6B00001F;
    const bool isBranch = extractBits(next, 31, 24) == 0x54 && extractBits(next, 4, 0) < always;
    // Only who has compared may come to the branch.
    if ((!hasConstant && !hasRegister) || !isBranch || holder.isBranchTarget(branch) || holder.isTranslated(branch))
        return {};
    const std::uint32_t first = registerAt(word, 5), second = hasConstant ? extractBits(word, 21, 10) : registerAt(word, 16);
    if (first == zeroRegister || (hasRegister && second == zeroRegister))
        return {};
    const std::uint32_t name = State::IsComparison | first * State::FirstCompared | testBit(word, 31) * State::ComparesDoublewords
        | hasConstant * State::ComparesConstant | second * State::SecondCompared;
    const std::uint32_t condition = extractBits(next, 3, 0);
    const auto findNeed = [&](std::uint64_t way, std::uint32_t equality) {
        const bool maybeInterrupted = way <= branch;
        const FlagsNeed need = Look(holder, checkInterval, name).along(way, maybeInterrupted ? FlagsNeed::Name : FlagsNeed::None);
        return need == FlagsNeed::Flags && condition == equality ? FlagsNeed::EqualFlags : need;
    };
    const std::uint64_t target = branch + static_cast<std::uint64_t>(branchDistance(InstructionSet::A64, next));
    const NamedComparison found{name, findNeed(target, 0), findNeed(branch + 4, 1)};
    // Behind the branch it takes longer to store them: that must be the rare way. Branches back are those of loops.
    const FlagsNeed usualNeed = target <= branch ? found.taken : found.skipped;
    return usualNeed == FlagsNeed::Flags ? NamedComparison{} : found;
}
