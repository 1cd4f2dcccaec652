#pragma once

#include "Core/Debug/DebugBackend.h"
#include "Core/SystemRegisters/AccessControl.h"

#include <array>
#include <memory>
#include <optional>

class CoreStateRuvel;

// The debug logic of a 64-bit core as the core's own software uses it: breakpoints, software steps, the locks that an
// operating system holds while it saves these registers, and a channel to a debugger, which nobody listens to.
class V8DebugBackend final : public ArchitecturalDebugBackend {
public:
    static constexpr std::uint32_t maxBreakpoints = 16;

    explicit V8DebugBackend(CoreStateRuvel &core);

    void reset(bool powerOn) override;
    void defineRegisters(const RegisterUnits &units) override;
    void serialize(cp::SerializationInterface &serializer) override;

    // Whether debug exceptions may be taken from where the core is; those of BRK always are.
    bool areDebugExceptionsEnabled() const;
    bool isSoftwareStepEnabled() override { return monitorControl & 1 && areDebugExceptionsEnabled(); }
    bool hasWatchpoints() override;
    bool matchesWatchpoint(std::uint64_t address, std::uint32_t size, bool isWrite, bool isPrivileged) override;

    // --- Registers
    std::uint32_t getMDSCR() const { return monitorControl; }
    void setMDSCR(std::uint64_t value);
    void writeOSLAR(std::uint64_t value);
    std::uint32_t getOSLSR() const { return osLocked << 1 | 8; }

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

    std::uint32_t getClaimSet() const { return 0xFF; }
    void setClaimTags(std::uint64_t tags) { claimTags |= tags & 0xFF; }
    std::uint32_t getClaimClear() const { return claimTags; }
    void clearClaimTags(std::uint64_t tags) { claimTags &= ~tags; }

    // These only keep what is written.
    std::uint32_t channelInterrupts = 0, exceptionCatch = 0, osDoubleLock = 0, powerControl = 0, vectorCatch = 0;

    // EL0 may not use the channel (MDSCR.TDCC).
    const std::unique_ptr<SystemRegisterAccessControl> userChannelTrap;

private:
    static constexpr std::uint32_t transmitFull = 1u << 29, receiveFull = 1u << 30;

    // A breakpoint or a watchpoint.
    struct Point {
        std::uint64_t value = 0;
        std::uint32_t control = 0;
        std::optional<std::uint32_t> installed{}; // its number among all breakpoints of the core

        bool isEnabled() const { return control & 1; }
        bool isLinked() const { return control >> 20 & 1; }
        std::uint32_t breakpointType() const { return control >> 21 & 7; }
        bool covers(std::uint64_t byte) const; // as a watchpoint
    };

    // The levels, security states and contexts that a point is for.
    bool matchesState(const Point &point, std::uint32_t level) const;
    bool matchesContext(const Point &breakpoint) const;
    bool matchesPartner(const Point &point) const;
    // Plants the checks that the breakpoint needs into translated code, or takes them out.
    void install(std::uint32_t number);
    bool matchesBreakpoint(std::uint32_t number);

    CoreStateRuvel &core;
    std::uint32_t monitorControl = 0;
    std::uint32_t claimTags = 0;
    bool osLocked = true;
    std::array<Point, maxBreakpoints> breakpoints, watchpoints;
};
