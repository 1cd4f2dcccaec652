#include "CodeGen/ComparisonNames.h"

#include "Codec/A64Constants.h"
#include "Translator/BranchTargets.h"
#include "Translator/DecodedInst.h"
#include "Translator/Decoder.h"

// Looks at the A64 instructions after a comparison to decide how its condition flags are stored: as they are, by the comparison's name (its
// instruction word, from which they can be computed as long as the compared registers keep their values), or not at all.

namespace {

enum class Effect {
    ReplacesFlags, // replaces all four flags without reading them
    Calculates,    // writes a general register and raises no exception
    MayCalculate,  // the same, or the instruction is UNDEFINED: the exception handler sees the flags
    Accesses,      // accesses memory: the handler of a fault sees the flags
    Branches,      // branches, always or depending on a register; the core can be interrupted at branches back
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

Effect effectOf(std::uint32_t word)
{
    const std::uint32_t withConstant = extractBits(word, 28, 23), withRegisters = extractBits(word, 28, 24), operation = extractBits(word, 30, 29);
    const bool fitsWord = testBit(word, 31) || !testBit(word, 22), isPlainShift = !testBit(word, 15) && extractBits(word, 23, 22) != 3;
    if (withConstant == 0b100010 || (withRegisters == 0b01011 && !testBit(word, 21) && isPlainShift)) // ADD, SUB
        return testBit(word, 29) ? Effect::ReplacesFlags : Effect::Calculates;
    if (withConstant == 0b100100 ? fitsWord && expandBitmask(extractBits(word, 22, 10)) : withRegisters == 0b01010 && isPlainShift) // AND, ORR, EOR
        return operation == 3 ? Effect::ReplacesFlags : Effect::Calculates;
    if (withRegisters == 0b10000 || extractBits(word, 30, 21) == 0b0011011000 || (withConstant == 0b100101 && operation != 1 && fitsWord)) // ADR, MADD, MOV
        return Effect::Calculates;
    const bool isOtherSum = withRegisters == 0b01011 && !testBit(word, 29), isOtherLogical = withRegisters == 0b01010 && operation != 3;
    const bool hasOneOrTwoSources = extractBits(word, 29, 21) == 0b011010110;
    if (withConstant >> 3 == 0b100 || isOtherSum || isOtherLogical || hasOneOrTwoSources || withRegisters == 0b11011)
        return Effect::MayCalculate;
    if (extractBits(word, 29, 27) == 0b111 && !testBit(word, 25) && (testBit(word, 24) || !testBit(word, 21) || extractBits(word, 11, 10) == 2))
        return Effect::Accesses; // LDR, STR
    if (extractBits(word, 29, 27) == 0b101 && !testBit(word, 25)) // LDP, STP
        return Effect::Accesses;
    if (extractBits(word, 31, 26) == 0b000101 || extractBits(word, 30, 26) == 0b01101) // B; CBZ, TBZ
        return Effect::Branches;
    return Effect::Unknown;
}

bool isSelection(std::uint32_t word) // CSEL, CSINC, ...
{
    return extractBits(word, 29, 21) == 0b011010100 && !testBit(word, 11);
}

bool isConditionalComparison(std::uint32_t word) // CCMP, CCMN
{
    return (word & 0x3FE00410) == 0x3A400000;
}

bool asksForCarry(std::uint32_t condition)
{
    return condition >> 1 == 1 || condition >> 1 == 4;
}

class Look {
public:
    Look(TranslationHolder &holder, std::uint64_t checkInterval, const A64Comparison &comparison)
        : holder(holder)
        , checkInterval(checkInterval)
        , first(comparison.first)
        , second(comparison.constant ? first : comparison.second)
    {
    }

    // What has happened between the comparison and a place in the code after it
    struct Way {
        FlagsNeed need = FlagsNeed::None;
        bool areChanged = false; // whether the compared registers have been written
    };

    // Takes an instruction after the comparison into account. Returns false if an exception handler could see the flags there when they
    // can't be computed from the compared registers any more.
    bool pass(Way &way, std::uint64_t address, std::uint32_t word, Effect effect) const
    {
        if ((effect != Effect::Calculates && effect != Effect::ReplacesFlags) || (address + 4) % checkInterval == 0) {
            // An address that is written back changes before anybody knows whether the access fails.
            const bool writesBack = effect == Effect::Accesses && mayWriteBack(word) && isCompared(registerAt(word, 5));
            if (way.areChanged || writesBack)
                return false;
            way.need = FlagsNeed::Name;
        }
        if (effect != Effect::Branches)
            way.areChanged |= isCompared(registerAt(word, 0)) || (effect == Effect::Accesses && isCompared(registerAt(word, 10)));
        return true;
    }

    // What must be stored for the code from this address on, up to where other instructions replace the flags.
    FlagsNeed along(std::uint64_t address, Way way)
    {
        for (; steps > 0 && holder.contains(address); address += 4) {
            --steps; // all paths share the steps, so that a branch to itself ends the search, too
            // fetchWord marks the word as a part of the translation, which is discarded when software changes it.
            const std::uint32_t word = holder.guestCode->fetchWord(address);
            const Effect effect = effectOf(word);
            if (effect == Effect::Unknown || !pass(way, address, word, effect))
                return FlagsNeed::Flags;
            if (effect == Effect::ReplacesFlags)
                return way.need;
            if (effect != Effect::Branches)
                continue;
            const std::uint64_t target = address + static_cast<std::uint64_t>(branchDistance(InstructionSet::A64, word));
            if (!isConditional(word))
                address = target - 4;
            else if (along(target, way) == FlagsNeed::Flags)
                return FlagsNeed::Flags;
        }
        return FlagsNeed::Flags;
    }

private:
    bool isCompared(std::uint32_t number) const { return number == first || number == second; }
    static bool mayWriteBack(std::uint32_t word) { return extractBits(word, 29, 27) == 0b101 ? testBit(word, 23) : !testBit(word, 24) && testBit(word, 10); }

    TranslationHolder &holder;
    const std::uint64_t checkInterval;
    const std::uint32_t first, second;
    unsigned steps = 32; // instructions that may still be looked at
};

} // namespace

NamedComparison nameComparison(TranslationHolder &holder, std::uint64_t address, std::uint64_t checkInterval)
{
    constexpr std::uint32_t always = 14;
    constexpr std::uint64_t reach = 32;
    if (!holder.guestCode || !holder.contains(address))
        return {};
    NamedComparison found;
    found.instruction = holder.guestCode->fetchWord(address);
    const std::optional<A64Comparison> comparison = findComparison(found.instruction);
    if (!comparison)
        return {};
    found.isLogical = comparison->isLogical;
    Look look(holder, checkInterval, *comparison);
    Look::Way way;
    bool hasAccessed = false;
    for (std::uint64_t next = address + 4;; next += 4) {
        // No other code may get to the instructions that depend on the comparison: it would skip the comparison.
        const bool isStraight = next - address <= reach && holder.contains(next) && !holder.isBranchTarget(next) && !holder.isTranslated(next);
        const std::uint32_t word = isStraight ? holder.guestCode->fetchWord(next) : 0;
        const bool isBranch = word >> 24 == 0x54, asks = isBranch || isSelection(word) || isConditionalComparison(word);
        const Effect effect = asks ? Effect::Calculates : effectOf(word);
        if (effect != Effect::Calculates && effect != Effect::MayCalculate && effect != Effect::Accesses) {
            found.atOnce = look.along(next, way);
            return found.atOnce == FlagsNeed::Flags ? NamedComparison{} : found;
        }
        const std::uint32_t condition = isBranch ? extractBits(word, 3, 0) : extractBits(word, 15, 12);
        // The code for a condition expects that the host's carry is the opposite of the guest's. Only a subtraction leaves it so.
        const bool isMissing = found.isLogical && asksForCarry(condition);
        if ((asks && (way.areChanged || condition >= always || isMissing)) || !look.pass(way, next, word, effect))
            return {};
        if (!asks) {
            hasAccessed |= effect == Effect::Accesses;
            continue;
        }
        found.isAskedLate |= hasAccessed;
        found.lastAsked = next;
        found.atOnce = way.need;
        if (isConditionalComparison(word))
            return found;
        if (!isBranch)
            continue;
        const auto findNeed = [&](std::uint64_t target, std::uint32_t equality) {
            const bool maybeInterrupted = target <= next;
            const FlagsNeed need = look.along(target, {maybeInterrupted ? FlagsNeed::Name : way.need});
            if (need != FlagsNeed::Name)
                return need == FlagsNeed::Flags && condition == equality ? FlagsNeed::EqualFlags : need;
            found.atOnce = FlagsNeed::Name; // storing the name before the branch costs less than code of its own for one path
            return FlagsNeed::None;
        };
        const std::uint64_t target = next + static_cast<std::uint64_t>(branchDistance(InstructionSet::A64, word));
        found.taken = findNeed(target, 0);
        found.skipped = findNeed(next + 4, 1);
        const bool isAhead = target > next && holder.contains(target);
        found.isJump = next == address + 4 && isAhead && found.taken == FlagsNeed::None;
        // Flags are usually stored after the branch, so that the host can fuse the comparison with the jump. But a branch ahead in the page
        // would need code of its own for that. Before such a branch they are stored at once if both paths need them, or if the path
        // without the jump needs them and the name would have to be stored as well.
        const bool isForNothing = found.taken == FlagsNeed::Flags || found.atOnce == FlagsNeed::Name;
        return isAhead && found.skipped == FlagsNeed::Flags && isForNothing ? NamedComparison{} : found;
    }
}
