/*
 * Keeps the guest's FPSCR as a status and a control word and gathers exception flags on their way
 * into it. accumulateFpExceptions() sorts an operation's flags into trapping and cumulative ones,
 * finishFpElement() and settleFpExceptions() merge them per element and instruction, and
 * flushFpExceptionFlags() writes the remainder to the status. Flags from the host's arithmetic
 * come in through collectHostFlags(). After a change of the control word, updateFpContext() must
 * run, as it derives the context's settings and the host's modes.
 */
#include "Core/State/FloatingPointState.h"

#include "FloatingPoint/FloatingPointContext.h"

#include <utility>

namespace {

enum : std::uint32_t {
    InvalidOperation = 0x1,
    DivideByZero = 0x2,
    Overflow = 0x4,
    Underflow = 0x8,
    Inexact = 0x10,
    InputDenormal = 0x80,
};

// Bits of the control register, and those that are in fpcrExtension. Only cores with half-precision arithmetic have flushHalfToZero.
constexpr std::uint32_t halfAlternative = 1u << 26, defaultNaN = 1u << 25, flushToZero = 1u << 24, flushHalfToZero = 1u << 19;
constexpr unsigned roundingMode = 22, trapEnables = 8;
constexpr std::uint32_t flushInputs = 1, alternateHandling = 2, mergeElements = 4, extendedBFloat16 = 1u << 13;

}

FloatingPointState::FloatingPointState() = default;
FloatingPointState::~FloatingPointState() = default;

void FloatingPointState::updateFpContext()
{
    if (!fpContext)
        return;
    FloatingPointContext &context = *fpContext;
    const std::uint32_t extension = isAArch64State() ? fpcrExtension : 0;
    // Each enable bit lies 8 above its flag: 0x200 in the control word enables the trap for
    // DivideByZero, 0x2.
    context.trapEnables = fpscrControl >> trapEnables & exceptionFlags;
    context.RMode = static_cast<Rounding>(fpscrControl >> roundingMode & 3);
    context.DN = fpscrControl & defaultNaN;
    context.FZ = fpscrControl & flushToZero;
    context.FZ16 = context.hasFp16 && fpscrControl & flushHalfToZero;
    context.AHP = fpscrControl & halfAlternative;
    context.FIZ = extension & flushInputs;
    context.AH = extension & alternateHandling;
    context.NEP = extension & mergeElements && !fpTrapsSuppressed;
    context.EBF = extension & extendedBFloat16;
    context.selectImplementation();
    updateHostArithmetic();
}

void FloatingPointState::updateHostArithmetic()
{
    constexpr std::uint32_t differs = 3u << roundingMode | flushToZero | exceptionFlags << trapEnables;
    usesHostArithmetic = fpContext && !(fpscrControl & differs) && !(fpcrExtension & (flushInputs | alternateHandling | mergeElements));
    hostHasModes = fpContext && isAArch64State() && !(fpscrControl & exceptionFlags << trapEnables) && !(fpcrExtension & (flushInputs | alternateHandling | mergeElements));
    // Guest and host number the two directed roundings the other way round. Guest mode 1, towards
    // plus infinity, becomes 2, so hostModes is 0x1F80 | 0x4000 = 0x5F80.
    constexpr std::uint32_t hostRoundings[] = {0, 2, 1, 3};
    constexpr unsigned hostRoundingMode = 13, hostFlushToZero = 15;
    hostModes = usualHostModes;
    if (hostHasModes)
        hostModes |= hostRoundings[fpscrControl >> roundingMode & 3] << hostRoundingMode | (fpscrControl & flushToZero ? 1u << hostFlushToZero : 0);
    // hostStatus still has flags raised under the old modes; this saves them before it restarts
    // with the new ones.
    collectHostFlags();
    hostArithmeticChanged();
}

void FloatingPointState::collectHostFlags()
{
    // The host has its denormal flag at bit 1, so higher flags move down by one: 0x1FA4 gives
    // 0x12, Inexact and DivideByZero.
    const std::uint32_t raised = raisedByHost() & ~fpscrStatus;
    hostStatus = hostModes;
    if (!raised)
        return;
    fpscrStatus |= raised;
    driveFpExceptionFlags();
}

void FloatingPointState::writeFpscr(std::uint32_t value)
{
    const std::uint32_t old = getFpscr();
    fpscrControl = (fpscrControl & ~fpscrControlMask) | (value & fpscrControlMask);
    storeFpscrStatus(value);
    traceFpSystemRegister(FpSystemRegister::Fpscr, getFpscr(), old, ~0u);
    updateFpContext();
}

void FloatingPointState::writeFpscrStatus(std::uint32_t value, std::uint32_t written)
{
    constexpr std::uint32_t conditionFlags = 0xF0000000;
    const std::uint32_t old = getFpscr();
    storeFpscrStatus(value);
    traceFpSystemRegister(FpSystemRegister::Fpscr, getFpscr(), old, (written & fpscrStatusMask) | conditionFlags);
}

// Clearing a flag needs hostStatus emptied as well, because getFpscr() would otherwise merge the
// host's copy back in.
void FloatingPointState::storeFpscrStatus(std::uint32_t value)
{
    collectHostFlags(); // first, so that listeners also learn of these flags
    hostStatus = hostModes;
    fpscrStatus = (fpscrStatus & ~fpscrStatusMask) | (value & fpscrStatusMask);
    driveFpExceptionFlags();
}

void FloatingPointState::writeFpscrNzcv(std::uint32_t nzcv)
{
    constexpr std::uint32_t conditionFlags = 0xF0000000;
    // The value below is built from fpscrStatus, so host flags must be in it already, or the write
    // would erase them.
    collectHostFlags();
    writeFpscrStatus((fpscrStatus & ~conditionFlags) | nzcv << 28, conditionFlags);
}

void FloatingPointState::writeFpexc(std::uint32_t value)
{
    traceFpSystemRegister(FpSystemRegister::Fpexc, value, std::exchange(fpexc, value), ~0u);
    updateCoprocessorAccessSummary();
}

// With FPCR.AH, an input denormal isn't reported together with an invalid operation or a division by zero.
void FloatingPointState::dropDenormalBesideInvalid(std::uint32_t &a, std::uint32_t &b) const
{
    if (!isAArch64State() || !(fpcrExtension & alternateHandling))
        return;
    // Both words are judged together: an invalid operation that traps also removes an input
    // denormal that only accumulates.
    if ((a | b) & (InvalidOperation | DivideByZero)) {
        a &= ~InputDenormal;
        b &= ~InputDenormal;
    }
}

void FloatingPointState::accumulateFpExceptions(std::uint32_t flags, std::uint32_t control)
{
    // With control 0x200, flags 0x12 split into 0x02, which traps, and 0x10, which accumulates.
    const std::uint32_t enables = fpTrapsSuppressed ? 0 : control >> 8 & exceptionFlags;
    fpCumulative |= flags & ~enables;
    fpTrapped |= flags & enables;
    dropDenormalBesideInvalid(fpTrapped, fpCumulative);
    fpExceptionPending = (fpPendingTraps | fpTrapped) != 0;
}

bool FloatingPointState::commitTrappedExceptions()
{
    dropDenormalBesideInvalid(fpTrapped, fpCumulative);
    fpPendingTraps |= fpTrapped;
    fpExceptionPending = fpPendingTraps != 0;
    return fpExceptionPending;
}

bool FloatingPointState::settleFpExceptions()
{
    if (!commitTrappedExceptions()) {
        flushFpExceptionFlags();
        fpTrapped = 0;
        return false;
    }
    // Reduces the report to one cause. A trapped input denormal displaces everything else from
    // this operation, and an overflow or underflow hides Inexact: 0x14 becomes 0x04. This precedes
    // the flush, which would otherwise write the dropped flags to the FPSCR.
    if (!fpTrapsShownAll) {
        if (fpPendingTraps & InputDenormal) {
            fpPendingTraps = InputDenormal;
            fpCumulative = 0;
        } else if (fpPendingTraps & (Overflow | Underflow)) {
            fpPendingTraps &= ~Inexact;
            fpCumulative &= ~Inexact;
        }
    }
    flushFpExceptionFlags();
    return true;
}

bool FloatingPointState::finishFpElement()
{
    const bool pending = commitTrappedExceptions();
    fpTrapped = 0;
    if (pending) {
        // When all traps are shown, the instruction goes on to collect those of later elements.
        // Since fpPendingTraps stays set, the cumulative flags of these elements are discarded
        // too.
        if (fpTrapsShownAll)
            fpCumulative = 0;
        return !fpTrapsShownAll;
    }
    // Filtered per element, before merging, so an invalid operation in one element doesn't hide an
    // input denormal in another: 0x80 and then 0x01 accumulate to 0x81.
    std::uint32_t none = 0;
    dropDenormalBesideInvalid(fpCumulative, none);
    fpAccumulated |= std::exchange(fpCumulative, 0);
    return false;
}

void FloatingPointState::flushFpExceptionFlags()
{
    collectHostFlags();
    dropDenormalBesideInvalid(fpTrapped, fpCumulative);
    fpAccumulated |= std::exchange(fpCumulative, 0) | std::exchange(fpDeferred, 0);
    if (!fpAccumulated)
        return;
    // Tracing gets all flags raised by the instruction, even those that the FPSCR already had.
    const std::uint32_t raised = std::exchange(fpAccumulated, 0);
    accumulateFpscrStatus(raised);
    traceRaisedFlags(raised);
}
