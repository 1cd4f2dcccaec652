#include "CodeGen/KeptPage.h"

#include "Translator/BranchTargets.h"
#include "Translator/Decoder.h"
#include "Translator/TranslationHolder.h"

#include <optional>

// Looks ahead in A64 code for loads and stores with the same base register, for which translated code then keeps the memory page of the
// first one.

struct KeptPage::PlainAccess {
    RegisterId base;
    bool isRead = false, movesBase = false;
    std::int32_t offset = 0;                        // the constant in the instruction; if movesBase is set, the base moves by it
    RegisterId loaded[2]{guest::zero, guest::zero}; // the general registers that it loads
    bool hasOffsetInRegister = false;
};

namespace {

using PlainAccess = KeptPage::PlainAccess;

// The general register that a field of an instruction names. 31 stands for the zero register or the stack pointer.
RegisterId registerAt(std::uint32_t word, unsigned bit, RegisterId last)
{
    const std::uint32_t number = extractBits(word, bit + 4, bit);
    return number == 31 ? last : guest::x0 + number;
}

bool isLoadOrStore(std::uint32_t word)
{
    return testBit(word, 27) && !testBit(word, 25);
}

// Finds loads and stores like LDR, STR, LDP and STP that only access memory.
std::optional<PlainAccess> findAccess(std::uint32_t word)
{
    const bool isVector = testBit(word, 26);
    const std::uint32_t family = extractBits(word, 29, 27), size = extractBits(word, 31, 30);
    PlainAccess access{.base = registerAt(word, 5, guest::sp)};
    if (family == 0b101) {
        access.isRead = testBit(word, 22);
        if (size == 1 && !isVector && !access.isRead) // STGP
            return {};
        access.movesBase = testBit(word, 23);
        access.offset = extractSigned(word, 21, 15) * (isVector ? 4 << size : size == 2 ? 8 : 4);
        if (access.isRead && !isVector)
            access.loaded[1] = registerAt(word, 10, guest::zero);
    } else if (family == 0b111) {
        const std::uint32_t operation = extractBits(word, 23, 22), mode = extractBits(word, 11, 10);
        access.isRead = isVector ? testBit(word, 22) : operation != 0;
        if (testBit(word, 24)) {
            const unsigned scale = isVector && operation >= 2 ? 4 : size;
            access.offset = static_cast<std::int32_t>(extractBits(word, 21, 10) << scale);
        } else if (testBit(word, 21)) {
            if (mode != 2)
                return {};
            access.hasOffsetInRegister = true;
        } else {
            if (mode == 2) // unprivileged
                return {};
            access.movesBase = mode & 1;
            access.offset = extractSigned(word, 20, 12);
        }
    } else {
        return {};
    }
    if (access.isRead && !isVector)
        access.loaded[0] = registerAt(word, 0, guest::zero);
    return access;
}

}

// Follows what instructions do to the base register: if they move it by a known distance the page is kept, otherwise it is lost.
void KeptPage::passAny(std::uint32_t word)
{
    if (isLoadOrStore(word))
        passAccess(findAccess(word));
    else
        passCalculation(word);
}

void KeptPage::passAccess(const std::optional<PlainAccess> &access)
{
    if (!access || access->loaded[0] == base || access->loaded[1] == base)
        base = none;
    else if (access->movesBase && access->base == base)
        distance -= access->offset;
}

void KeptPage::passCalculation(std::uint32_t word)
{
    const std::uint32_t constants = extractBits(word, 28, 23); // kind of calculation, if it has a constant
    constexpr std::uint32_t sum = 0b100010, sumWithTag = 0b100011, logical = 0b100100, bitfield = 0b100110;
    const bool isInsertion = constants == bitfield && extractBits(word, 30, 29) == 1, hasOneOrTwoSources = extractBits(word, 28, 21) == 0b11010110;
    const bool isKnown = constants >> 3 == 0b100 ? constants != sumWithTag && !isInsertion : extractBits(word, 27, 25) == 0b101 && !hasOneOrTwoSources;
    if (!isKnown && !isConditionalBranch(word)) // a conditional branch changes nothing where it isn't taken
        base = none;
    if (!isKnown)
        return;
    const bool setsFlags = testBit(word, 29), isExtendedSum = extractBits(word, 28, 24) == 0b01011 && testBit(word, 21);
    const bool mayMoveStack = constants == logical ? extractBits(word, 30, 29) != 3 : !setsFlags && (constants == sum || isExtendedSum);
    if (registerAt(word, 0, mayMoveStack ? guest::sp : guest::zero) != base)
        return;
    // A sum of 32 bits clears the register's upper half, and a constant that is shifted by 12 moves the base by whole pages.
    const bool mayStayInPage = testBit(word, 31) && !testBit(word, 22);
    const auto moved = static_cast<std::int32_t>(extractBits(word, 21, 10));
    if (constants == sum && registerAt(word, 5, guest::sp) == base && mayStayInPage)
        distance -= testBit(word, 30) ? -moved : moved;
    else
        base = none;
}

// Visits the accesses among the next dozen instructions that use the kept page. "visit" is told whether it is a load, and whether the code
// certainly gets there; it returns false to stop.
template <class Visit> void KeptPage::forEachAccessFrom(TranslationHolder &holder, std::uint64_t address, Visit &&visit) const
{
    constexpr unsigned soon = 12;
    KeptPage later = *this;
    bool isCertain = true;
    for (unsigned i = 0; later && i < soon && holder.contains(address) && !holder.isBranchTarget(address); ++i, address += 4) {
        // fetchWord marks the word as a part of the translation, which is discarded when software changes it.
        const std::uint32_t word = holder.guestCode->fetchWord(address);
        if (!isLoadOrStore(word)) {
            isCertain = isCertain && !isConditionalBranch(word);
            later.passCalculation(word);
            continue;
        }
        const std::optional<PlainAccess> access = findAccess(word);
        if (access && access->base == later.base && !access->hasOffsetInRegister && !visit(access->isRead, isCertain))
            return;
        later.passAccess(access);
    }
}

bool KeptPage::isNeededFrom(TranslationHolder &holder, std::uint64_t address) const
{
    bool isNeeded = false;
    forEachAccessFrom(holder, address, [&](bool isLoad, bool) {
        isNeeded = isLoad || !isReadOnly;
        return !isNeeded;
    });
    return isNeeded;
}

KeptPage::Need KeptPage::needFrom(TranslationHolder &holder, std::uint64_t address) const
{
    Need need = Need::None;
    forEachAccessFrom(holder, address, [&](bool isLoad, bool isCertain) {
        if (!isReadOnly || (!isLoad && isCertain))
            need = Need::ToWrite;
        else if (isLoad)
            need = Need::ToRead;
        return need == Need::None || (need == Need::ToRead && isCertain);
    });
    return need;
}
