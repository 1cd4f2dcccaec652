#include "Core/StateM/CoreStateM.h"

#include "Core/StateM/VectorUnit.h"
#include "Features/CoreFeatures.h"
#include "Memory/CoreMemory.h"
#include "Memory/DataSide/MemoryAccess.h"

#include <utility>

// Accesses to the status registers that version 8.1 has besides FPSCR, such as VPR: between registers, and to memory (VLDR, VSTR). With
// FPCXTNS and FPCXTS, Secure functions that are called from Non-secure state keep their floating point apart from the caller's.

using msecurity::NonSecure;
using msecurity::Secure;

namespace {

// As instructions number them: FPSCR, FPSCR_nzcvqc, VPR, P0 (the part of VPR that chooses bytes), FPCXTNS and FPCXTS
enum StatusRegister : std::uint32_t { Fpscr = 1, FlagsAndSaturation = 2, Predicates = 12, ChosenBytes = 13, NonSecureContext = 14, SecureContext = 15 };
constexpr std::uint32_t flagsAndSaturation = 0xF8000000, withoutFlags = 0x0FFFFFFF;
constexpr std::uint32_t wasSecure = 1u << 31; // in a context: CONTROL.SFPA

constexpr std::uint32_t field(std::uint32_t word, unsigned high, unsigned low) { return word >> low & ((2u << (high - low)) - 1); }

}

// Whether the Non-secure caller hasn't used the floating-point unit, or the core has none.
bool CoreStateM::isCallerWithoutFloatingPoint() const
{
    return !features.hasFloatingPoint() || (floatingPoint[NonSecure].control & PreserveAutomatically && !floatingPointActive);
}

std::uint32_t CoreStateM::readVectorStatus(std::uint32_t number)
{
    const std::uint32_t context = (getFpscr() & withoutFlags) | (secureFloatingPoint ? wasSecure : 0), standard = floatingPoint[NonSecure].defaultStatus;
    switch (number) {
    case Fpscr: return getFpscr();
    case FlagsAndSaturation: return getFpscr() & flagsAndSaturation;
    case Predicates: return isPrivileged() ? vectors->predicates : 0;
    case ChosenBytes: return vectors->predicates & VectorUnit::Chosen;
    case NonSecureContext:
        if (isCallerWithoutFloatingPoint())
            return standard & withoutFlags;
        if (!secureFloatingPoint)
            writeFpscr(standard);
        return context;
    default: // SecureContext
        writeFpscr(standard);
        secureFloatingPoint = false;
        updateCoprocessorAccessSummary();
        return context;
    }
}

void CoreStateM::writeVectorStatus(std::uint32_t number, std::uint32_t value)
{
    switch (number) {
    case Fpscr: return writeFpscr(value);
    case FlagsAndSaturation: return writeFpscr((getFpscr() & ~flagsAndSaturation) | (value & flagsAndSaturation));
    case Predicates:
        if (isPrivileged())
            vectors->setPredicates(value);
        return;
    case ChosenBytes: return vectors->setPredicates((vectors->predicates & ~VectorUnit::Chosen) | (value & VectorUnit::Chosen));
    case NonSecureContext:
        if (isCallerWithoutFloatingPoint())
            return;
        [[fallthrough]];
    default: // SecureContext
        secureFloatingPoint = value & wasSecure;
        writeFpscr(value & withoutFlags);
        updateCoprocessorAccessSummary();
    }
}

// Returns a reason for raiseFPAccessTrap(), or 0.
std::uint32_t CoreStateM::useFloatingPoint()
{
    const std::uint32_t reasons = fpAccessTrapWord & ~(1u << 2); // all reasons but the one for D16 to D31, which the M profile lacks
    return reasons ? prepareFloatingPoint(reasons) : 0;
}

// For an access to the caller's status: the registers remain the caller's, but may have to be saved for an interrupted program first.
std::uint32_t CoreStateM::prepareCallersFloatingPoint()
{
    if (isCallerWithoutFloatingPoint())
        return 0;
    const auto denial = whoDeniesFloatingPoint(securityState, isPrivileged());
    floatingPointFault = denial ? noteUsageFault(NoCoprocessor, *denial) : preserveFloatingPoint();
    return floatingPointFault ? contextCheck : 0;
}

// VLDR and VSTR of a status register
std::uint32_t CoreStateM::moveVectorStatus(std::uint32_t word)
{
    const std::uint32_t number = field(word, 22, 22) << 3 | field(word, 15, 13), base = field(word, 19, 16), distance = field(word, 6, 0) * 4;
    const bool isLoad = word & 1 << 20, moves = word & 1 << 21;
    if (const std::uint32_t stop = number == NonSecureContext ? prepareCallersFloatingPoint() : useFloatingPoint())
        return stop;
    const std::uint32_t moved = word & 1 << 23 ? r[base] + distance : r[base] - distance, address = word & 1 << 24 ? moved : r[base];
    if (base == 13 && moves && moved < getStackLimit(activeStack)) {
        floatingPointFault = noteUsageFault(StackOverflow, securityState);
        return contextCheck;
    }
    // FPCXTNS of a caller without floating point: loads only change the address register, and so do stores if the core has no unit.
    const bool isCallers = number == NonSecureContext && isCallerWithoutFloatingPoint();
    const bool isMoved = !isCallers || (!isLoad && features.hasFloatingPoint());
    if (isMoved && address % 4)
        return VectorUnit::Unaligned;
    MemoryAccess &access = memory->getMemoryAccess();
    std::uint32_t value = 0;
    if (isMoved && isLoad) {
        const bool isDone = access.read(address, value);
        traceElement(IsLoad, address, value, isDone);
        if (!isDone)
            return VectorUnit::MemoryFault;
        writeVectorStatus(number, value);
    } else if (isMoved) {
        // Reading a context register has side effects, which are undone if the store faults.
        const std::uint32_t status = getFpscr();
        const bool wasSecureContext = secureFloatingPoint;
        value = readVectorStatus(number);
        const bool isDone = access.write(address, value);
        traceElement(IsStore, address, value, isDone);
        if (!isDone) {
            writeFpscr(status);
            secureFloatingPoint = wasSecureContext;
            updateCoprocessorAccessSummary();
            return VectorUnit::MemoryFault;
        }
    }
    if (moves)
        writeGeneral(base, moved);
    return 0;
}

// VSCCLRM: clears registers, so that the Non-secure caller doesn't see Secure values.
std::uint32_t CoreStateM::clearSecureFloatingPoint(std::uint32_t word)
{
    if (floatingPoint[securityState].control & PreserveAutomatically && !secureFloatingPoint)
        return 0;
    if (const std::uint32_t stop = useFloatingPoint())
        return stop;
    const bool isDouble = word & 1 << 8;
    const std::uint32_t number = field(word, 15, 12), more = field(word, 22, 22);
    const std::uint32_t first = isDouble ? (more << 4 | number) * 2 : number << 1 | more, count = isDouble ? field(word, 7, 1) * 2 : field(word, 7, 0);
    for (std::uint32_t i = first; i < first + count && i < 32; ++i)
        writeSRegister(i, 0);
    if (vectors)
        vectors->setPredicates(0);
    return 0;
}
