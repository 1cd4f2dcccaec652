#pragma once

#include "Core/Debug/DebugBackend.h"
#include "Core/Debug/DebugEvent.h"
#include "Core/SystemRegisters/AccessControl.h"

#include <array>
#include <memory>
#include <optional>
#include <vector>

class CoreStateRuvel;
struct DebugFeatures;

// The debug logic of a 64-bit core as the core's own software uses it: breakpoints, watchpoints, software steps and vector
// catches, the locks that an operating system holds while it saves these registers, and a channel to a debugger.
class V8DebugBackend final : public ArchitecturalDebugBackend {
public:
    static constexpr std::uint32_t maxBreakpoints = 16;

    explicit V8DebugBackend(CoreStateRuvel &core);

    void reset(bool powerOn) override;
    void defineRegisters(const RegisterUnits &units) override;
    void serialize(cp::SerializationInterface &serializer) override;

    // Whether debug exceptions may be taken from where the core is; those of BRK always are. Steps need no permission of
    // their own, but a handler in AArch64.
    enum Kind { Points, Steps };
    bool areDebugExceptionsEnabled(Kind kind = Points) const;
    bool isSoftwareStepEnabled() override { return monitorControl & 1 && areDebugExceptionsEnabled(Steps); }
    bool hasWatchpoints() override;
    bool matchesWatchpoint(std::uint64_t address, std::uint32_t size, bool isWrite, bool isPrivileged) override;
    bool catchesVector(std::uint32_t vectorOffset) override;
    void setMethodOfEntry(DebugEvent event) override;

    // --- Registers
    std::uint32_t getMDSCR() const { return monitorControl; }
    void setMDSCR(std::uint64_t value);
    // As AArch32 sees them: the first for applications, which can't write it.
    std::uint32_t getDBGDSCRint() const;
    std::uint32_t getDBGDSCRext() const;
    void writeOSLAR(std::uint64_t value) { osLocked = value & 1; }
    void writeDBGOSLAR(std::uint64_t value) { osLocked = value == 0xC5ACCE55; }
    std::uint32_t getOSLSR() const { return osLocked << 1 | 8; }
    std::uint32_t getOSDLR() const { return osDoubleLock; }
    void setOSDLR(std::uint64_t value);
    std::uint32_t getOSECCR() const { return exceptionCatch; }
    void setOSECCR(std::uint64_t value);
    std::uint32_t getDBGPRCR() const { return powerControl & 1; }
    void setDBGPRCR(std::uint64_t value) { powerControl = (powerControl & ~1u) | (value & 1); }
    std::uint32_t getMDCCINT() const { return channelInterrupts; }
    void setMDCCINT(std::uint64_t value) { channelInterrupts = value & (receiveFull | transmitFull); }
    std::uint32_t getDBGVCR() const { return vectorCatch; }
    void setDBGVCR(std::uint64_t value);
    std::uint64_t getMDRAR() const;
    std::uint32_t getAuthenticationStatus() const;

    std::uint64_t getDBGBVR(std::uint32_t number) const { return breakpoints[number].value; }
    void setDBGBVR(std::uint64_t value, std::uint32_t number);
    std::uint32_t getDBGBCR(std::uint32_t number) const { return breakpoints[number].control; }
    void setDBGBCR(std::uint64_t value, std::uint32_t number);

    std::uint64_t getDBGWVR(std::uint32_t number) const { return watchpoints[number].value; }
    void setDBGWVR(std::uint64_t value, std::uint32_t number);
    std::uint32_t getDBGWCR(std::uint32_t number) const { return watchpoints[number].control; }
    void setDBGWCR(std::uint64_t value, std::uint32_t number);

    // The channel: what the core receives, and what it sends. A flag of MDSCR says which of them is full.
    std::uint32_t readDTRRX();
    void writeDTRTX(std::uint64_t value);
    std::uint64_t readDBGDTR();
    void writeDBGDTR(std::uint64_t value);
    std::uint32_t getMDCCSR() const { return monitorControl & (receiveFull | transmitFull); }
    std::uint32_t received = 0, sent = 0;
    std::uint32_t watchpointFaultAddress = 0; // the instruction that made the access, in AArch32

    std::uint32_t getClaimSet() const { return 0xFF; }
    void setClaimTags(std::uint64_t tags) { claimTags |= tags & 0xFF; }
    std::uint32_t getClaimClear() const { return claimTags; }
    void clearClaimTags(std::uint64_t tags) { claimTags &= ~tags; }

    // EL0 may not use the channel (MDSCR.TDCC).
    const std::unique_ptr<SystemRegisterAccessControl> userChannelTrap;

private:
    static constexpr std::uint32_t transmitFull = 1u << 29, receiveFull = 1u << 30;

    // A breakpoint or a watchpoint.
    struct Point {
        std::uint64_t value = 0;
        std::uint32_t control = 0;
        std::vector<std::uint32_t> installed{}; // their numbers among all breakpoints of the core

        bool isEnabled() const { return control & 1; }
        bool isLinked() const { return control >> 20 & 1; }
        std::uint32_t partner() const { return control >> 16 & 15; }
    };
    // The levels and security states that a point is for, as its control register selects them.
    struct StateSelection;

    // --- Who may be debugged
    bool isAArch32Kernel() const; // AArch32 code that isn't below a kernel or a hypervisor of AArch64
    bool isSecure() const;        // where that differs from Non-secure
    std::uint32_t exceptionLevel() const; // Secure modes of an AArch32 EL3 count as EL1
    std::uint32_t targetLevel() const;    // that takes debug exceptions
    bool isRoutedToEL2() const;
    bool isKernelDebugEnabled() const;
    bool isEnabledFrom(std::uint32_t level) const;
    bool isDoubleLocked() const;
    bool isSecureInvasiveEnabled() const { return authentication.invasive && authentication.secureInvasive; }

    // --- Breakpoints, watchpoints and vectors
    bool canMatchContext(std::uint32_t number) const;
    std::uint32_t breakpointType(std::uint32_t number) const; // of those that this core has
    bool isAddressMismatch(std::uint32_t number) const;
    bool matchesState(const Point &point, std::uint32_t level, bool isBreakpoint) const;
    bool matchesAddress(const Point &breakpoint) const;
    bool matchesContext(std::uint32_t number) const;
    bool matchesPartner(const Point &point) const;
    // Plants the checks that the breakpoint needs into translated code, or takes them out.
    void install(std::uint32_t number);
    bool matchesBreakpoint(std::uint32_t number);
    bool covers(const Point &watchpoint, std::uint64_t byte) const;
    bool isVectorCaught(std::uint32_t offset, std::uint32_t firstBit) const;
    bool isAtCaughtVector() const;

    CoreStateRuvel &core;
    const DebugFeatures &features;
    std::uint32_t monitorControl = 0; // MDSCR; with the method of entry, which AArch32 sees
    std::uint32_t claimTags = 0;
    std::uint32_t channelInterrupts = 0, exceptionCatch = 0, osDoubleLock = 0, powerControl = 0, vectorCatch = 0;
    bool osLocked = true;
    struct {
        bool invasive = false, secureInvasive = false;
    } authentication; // input signals
    std::array<Point, maxBreakpoints> breakpoints, watchpoints;
    std::optional<std::uint32_t> vectorPoint; // checks all instructions for those at vectors
};
