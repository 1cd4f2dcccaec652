#pragma once

#include "Core/State/CoreRegisters.h"

#include <memory>

class FloatingPointContext;

// Status, control and pending exceptions of the floating-point unit.
//
// Exception flags have the format of the FPSCR: IOC 0, DZC 1, OFC 2, UFC 3, IXC 4, IDC 7.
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
    void writeFpscrStatus(std::uint32_t value, std::uint32_t written = ~0u); // written: the bits that trace tools are told of
    void accumulateFpscrStatus(std::uint32_t bits)
    {
        collectHostFlags();
        writeFpscrStatus(fpscrStatus | bits, bits);
    }
    std::uint32_t readFpscrNzcv() const { return fpscrStatus >> 28; }
    void writeFpscrNzcv(std::uint32_t nzcv);

    // Stores all bits, whether or not they are implemented. writeFpexcMasked() only changes implemented ones.
    void writeFpexc(std::uint32_t value);
    void writeFpexcMasked(std::uint32_t value) { writeFpexc((fpexc & ~fpexcMask) | (value & fpexcMask)); }

    // Called when an operation has raised flags: those that "control" enables trap, the others accumulate.
    void accumulateFpExceptions(std::uint32_t flags, std::uint32_t control);
    // Adds the operation's trapped exceptions to those of the instruction. True while any of them waits for the instruction's end.
    bool commitTrappedExceptions();
    // To be called at the end of an instruction. Returns whether it must trap.
    bool finishFpInstruction()
    {
        return (fpTrapped | fpPendingTraps | fpCumulative | fpAccumulated | fpDeferred) && settleFpExceptions();
    }
    // To be called at the end of a vector element. Flags that don't trap wait for the end of the instruction, which then writes them to the
    // FPSCR. Returns whether the instruction must stop there.
    bool finishFpElement();
    void resetCumulativeFlags() { fpCumulative = fpAccumulated = 0; }
    void flushFpExceptionFlags();

    // Calculates for routines; null if the core has no floating point. updateFpContext() passes changes of the control values on to it.
    std::unique_ptr<FloatingPointContext> fpContext;
    void updateFpContext();
    // Whether the host's arithmetic gives the guest's results, except for NaNs, and the flags of the smallest normal number. AArch64 has
    // separate translations for both cases.
    std::uint8_t usesHostArithmetic = false;
    // Constants for singles, then for doubles, repeated for each element of a vector: all bits but the sign, and the smallest normal number
    alignas(16) const std::uint64_t magnitudes[2][2] = {{0x7FFFFFFF7FFFFFFF, 0x7FFFFFFF7FFFFFFF}, {0x7FFFFFFFFFFFFFFF, 0x7FFFFFFFFFFFFFFF}};
    alignas(16) const std::uint64_t smallestNormals[2][2] = {{0x0080000000800000, 0x0080000000800000}, {0x0010000000000000, 0x0010000000000000}};
    alignas(16) const std::uint64_t upperHalvesOfSmallestDoubles[2] = {0x0010000000100000, 0x0010000000100000};
    // If usesHostArithmetic is false: whether the host's arithmetic gives the guest's results with the modes in hostModes, as long as there
    // are no denormal numbers.
    std::uint8_t hostHasModes = false;
    // The host's control and status word (MXCSR) while translated code runs: its modes, and the flags that calculations have raised. These
    // flags are the guest's as well; collectHostFlags() adds them to fpscrStatus. C++ code runs with the usual modes.
    const std::uint32_t usualHostModes = 0x1F80;
    std::uint32_t hostModes = usualHostModes, hostStatus = usualHostModes;
    std::uint32_t newHostStatus = 0; // after calculations that may still have to be repeated by a routine
    void collectHostFlags();

    std::uint32_t fpscrStatus = 0;
    std::uint32_t fpscrControl = 0;
    std::uint32_t fpcrExtension = 0; // bits of FPCR that only AArch64 has: FIZ 0, AH 1, NEP 2, EBF 13
    std::uint32_t fpscrStatusMask = 0;
    std::uint32_t fpscrControlMask = 0;
    std::uint32_t fpcrExtensionMask = 0;
    std::uint32_t fpexc = 0;         // EN is bit 30
    std::uint32_t fpexcMask = 0;

    std::uint32_t fpAccessTrapWord = 0x1FFE3; // a bit for each reason that denies floating-point instructions now
    static constexpr std::uint32_t contextCheck = 1 << 28; // not a reason: a core of the M profile must check whether to save registers first

    std::uint8_t fpTrapsSuppressed = 0;       // all raised flags accumulate, and none traps
    std::uint8_t fpExceptionPending = 0;
    std::uint8_t fpTrapsShownAll = 0;         // a trap reports all flags, not only the one with the highest priority

    std::uint32_t fpTrapped = 0;              // flags of the current operation that trap; the next are those that don't
    std::uint32_t fpCumulative = 0;
    std::uint32_t fpPendingTraps = 0;         // the same for the current instruction so far
    std::uint32_t fpAccumulated = 0;
    std::uint32_t fpDeferred = 0;             // added at the end of the instruction

protected:
    // Called when the cumulative flags may have changed; the next one, when something may have that denies instructions.
    virtual void driveFpExceptionFlags() {}
    virtual void updateCoprocessorAccessSummary() {}
    virtual void hostArithmeticChanged() {}
    enum class FpSystemRegister : std::uint8_t { Fpscr = 1, Fpexc = 8 };
    virtual void traceFpSystemRegister(FpSystemRegister, std::uint32_t, std::uint32_t, std::uint32_t) {}
    virtual void traceRaisedFlags(std::uint32_t) {}

private:
    std::uint32_t raisedByHost() const { return (hostStatus & 1) | (hostStatus >> 1 & 0x1E); } // all flags but that for input denormals
    void storeFpscrStatus(std::uint32_t value);
    bool settleFpExceptions();
    void updateHostArithmetic();
    void dropDenormalBesideInvalid(std::uint32_t &a, std::uint32_t &b) const;
};
