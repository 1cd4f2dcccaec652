#pragma once

#include "Core/State/CoreRegisters.h"

#include <memory>

class FloatingPointContext;

// Status, control and pending exceptions of the floating-point unit.
//
// Exception flags are written as the FPSCR has them: IOC 0, DZC 1, OFC 2, UFC 3, IXC 4, IDC 7.
class FloatingPointState : public CoreRegisters {
public:
    FloatingPointState();
    ~FloatingPointState() override;

    static constexpr std::uint32_t statusBits = 0xF800009F;    // N, Z, C, V, QC and the exception flags
    static constexpr std::uint32_t controlBits = 0x07F79F00;
    static constexpr std::uint32_t exceptionFlags = 0x9F;

    virtual bool isAArch64State() const { return false; }
    virtual bool isAArch32State() const { return true; }

    std::uint32_t getFpscr() const { return fpscrStatus | raisedByHost() | fpscrControl; }
    // Only implemented bits change.
    void writeFpscr(std::uint32_t value);
    void writeFpscrStatus(std::uint32_t value);
    void accumulateFpscrStatus(std::uint32_t bits)
    {
        collectHostFlags();
        writeFpscrStatus(fpscrStatus | bits);
    }
    std::uint32_t readFpscrNzcv() const { return fpscrStatus >> 28; }
    void writeFpscrNzcv(std::uint32_t nzcv);

    void writeFpexc(std::uint32_t value);
    void writeFpexcMasked(std::uint32_t value) { writeFpexc((fpexc & ~fpexcMask) | (value & fpexcMask)); }

    // One operation has raised flags: those that the control value enables trap, the others accumulate.
    void accumulateFpExceptions(std::uint32_t flags, std::uint32_t control);
    // True while a trapped exception waits for the end of the instruction.
    bool commitTrappedExceptions();
    // At the end of an instruction: must it trap?
    bool finishFpInstruction()
    {
        return (fpTrapped | fpPendingTraps | fpCumulative | fpAccumulated | fpDeferred) && settleFpExceptions();
    }
    // At the end of a vector element: must the instruction stop here?
    bool finishFpElement();
    void resetCumulativeFlags() { fpCumulative = fpAccumulated = 0; }
    void flushFpExceptionFlags();

    // The unit that computes; null without one. Changes of the control values must reach it.
    std::unique_ptr<FloatingPointContext> fpContext;
    void updateFpContext();
    // Whether the host's arithmetic gives the guest's results: all but NaNs, and the flags of the smallest normal number.
    // Translated code of AArch64 has been written for one or the other.
    std::uint8_t usesHostArithmetic = false;
    // Of singles, then of doubles, in each element of a vector: the bits without the sign, and a number
    alignas(16) const std::uint64_t magnitudes[2][2] = {{0x7FFFFFFF7FFFFFFF, 0x7FFFFFFF7FFFFFFF}, {0x7FFFFFFFFFFFFFFF, 0x7FFFFFFFFFFFFFFF}};
    alignas(16) const std::uint64_t smallestNormals[2][2] = {{0x0080000000800000, 0x0080000000800000}, {0x0010000000000000, 0x0010000000000000}};
    alignas(16) const std::uint64_t upperHalvesOfSmallestDoubles[2] = {0x0010000000100000, 0x0010000000100000};
    // Otherwise, whether it does with the guest's modes as long as it finds no denormal numbers.
    std::uint8_t hostHasModes = false;
    // The host's control and status word as translated code runs with it: its modes, and the flags that its calculations have
    // raised. They are the guest's too, and join fpscrStatus when somebody wants to know. C++ has the usual modes.
    const std::uint32_t usualHostModes = 0x1F80;
    std::uint32_t hostModes = usualHostModes, hostStatus = usualHostModes;
    std::uint32_t newHostStatus = 0; // behind calculations that may have to be made again
    void collectHostFlags();

    std::uint32_t fpscrStatus = 0;
    std::uint32_t fpscrControl = 0;
    std::uint32_t fpcrExtension = 0; // AArch64 only: FIZ 0, AH 1, NEP 2, EBF 13
    std::uint32_t fpscrStatusMask = 0;
    std::uint32_t fpscrControlMask = 0;
    std::uint32_t fpcrExtensionMask = 0;
    std::uint32_t fpexc = 0;         // EN is bit 30
    std::uint32_t fpexcMask = 0;

    std::uint32_t fpAccessTrapWord = 0x1FFE3; // a bit for each reason that denies an instruction now
    static constexpr std::uint32_t contextCheck = 1 << 28; // no denial: a core of the M profile has to look at the registers first

    std::uint8_t fpTrapsSuppressed = 0;       // every raised flag accumulates, none traps
    std::uint8_t fpExceptionPending = 0;
    std::uint8_t fpTrapsShownAll = 0;         // a trap reports each flag, not the one that takes precedence

    std::uint32_t fpTrapped = 0;              // of the current operation
    std::uint32_t fpCumulative = 0;
    std::uint32_t fpPendingTraps = 0;         // of the current instruction
    std::uint32_t fpAccumulated = 0;
    std::uint32_t fpDeferred = 0;             // handed in from elsewhere

protected:
    // The cumulative flags may have changed, or what decides whether instructions are denied.
    virtual void driveFpExceptionFlags() {}
    virtual void updateCoprocessorAccessSummary() {}
    virtual void hostArithmeticChanged() {}
    enum class FpSystemRegister : std::uint8_t { Fpscr = 1, Fpexc = 8 };
    virtual void traceFpSystemRegister(FpSystemRegister, std::uint32_t, std::uint32_t, std::uint32_t) {}
    virtual void traceRaisedFlags(std::uint32_t) {}

private:
    std::uint32_t raisedByHost() const { return (hostStatus & 1) | (hostStatus >> 1 & 0x1E); } // all but input denormals
    void storeFpscrStatus(std::uint32_t value);
    bool settleFpExceptions();
    void updateHostArithmetic();
    void dropDenormalBesideInvalid(std::uint32_t &a, std::uint32_t &b) const;
};
