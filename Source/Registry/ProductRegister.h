#pragma once

#include "Core/SystemRegisters/Table/RegisterRow.h"
#include "Framework/ParameterMap.h"

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>

// A row for a register that only some products have: names and encoding, access rules, the bit of ACTLR_ELx that lets exception levels
// below EL3 write it (-1: none), the writable bits, and the reset value.
struct ProductRegister {
    // Access to the register from AArch32, if there is any: 32 bits by MCR, 64 bits by MCRR.
    struct Classic {
        std::optional<Cp15Encoding> mcr;
        std::optional<Cp15Encoding64> mcrr;
        bool isTrapped = false;            // HCR.TIDCP traps accesses
        const char *name = nullptr;        // null: the name without the exception level
        const char *secureCopy = nullptr;  // a different register that Secure software accesses; empty: there is none
        bool isLockable = false;           // while CP15SDISABLE is set, Secure software can't write it
    };
    enum Write : std::uint8_t {
        Replace, // writes clear the other bits
        Merge,   // the other bits keep their value
        Set,     // writing 1 sets a bit
        Clear,   // writing 1 clears a bit
    };
    enum Keep : std::uint8_t {
        Reset,         // a reset restores the reset value
        SurvivesReset,
        UntilClusterReset, // one for each core, but in the shared unit of the cluster
        OfCluster,     // one for the cluster, in its shared unit
        OfLevel2,      // one for the cores that share a level 2 cache
    };
    // The facts on which a core's registers depend.
    struct Context {
        const kq::ParameterMap &parameters; // the cluster's parameters
        std::uint32_t midr;
        std::uint32_t coresOfCluster, coresAtLevel2;
        bool isCoherent; // whether a parameter makes the core take part in coherency
        std::function<void(const std::string &text, bool isError)> complain; // reports wrong parameters
        bool isSet(const char *parameter) const { return parameters.isOn(parameter); }
        std::uint64_t number(const char *parameter) const { return parameters.findNumber(parameter); }
    };

    const char *name, *description;
    SysRegEncoding encoding;
    std::array<registerTable::Rule *, 5> access;
    std::int8_t gate = -1;
    std::uint64_t mask = 0, reset = 0;
    Write write = Replace;
    Keep keep = Reset;
    unsigned width = 64;
    Classic classic = {};
    const char *valueOf = nullptr;                      // shows the value of this other register
    std::uint64_t (*resetValue)(const Context &) = nullptr; // computes the reset value, in place of "reset"
    bool (*exists)(const Context &) = nullptr;          // null: the register always exists
    bool drivesCoherency = false;                       // bit 6 makes the core take part in coherency
    bool allowsPowerDown = false;                       // bit 0 allows to switch the core off while it waits for an interrupt
    bool isAddress = false;                             // in AArch32, the lowest bits show address bits 39 to 32
    bool ofActivityMonitor = false;                     // "gate" is a bit for activity monitors
    bool isOfSharedUnit = false;                        // the shared unit reports accesses to tools; for writes, the gate in ACTLR_EL3 always counts
    bool showsPeripheralBase = false;                   // the base address of private peripherals; a new one from the platform takes effect at the next reset
    std::uint8_t slots = 0;                             // number of values: one for each instruction patch, which CPUPSELR_EL3 selects
    std::uint64_t firstSlotsMask = 0;                   // writable bits for the first two patches, if they differ

    // The following functions return a copy of the row with one property changed. Tables of registers are written with them.
    constexpr ProductRegister with(auto ProductRegister::*field, auto value) const
    {
        ProductRegister row = *this;
        row.*field = value;
        return row;
    }
    constexpr ProductRegister setting() const { return with(&ProductRegister::write, Set); }
    constexpr ProductRegister clearing(const char *other) const { return with(&ProductRegister::write, Clear).showing(other); }
    constexpr ProductRegister opensWith(int bit) const { return with(&ProductRegister::gate, static_cast<std::int8_t>(bit)); }
    constexpr ProductRegister merging() const { return with(&ProductRegister::write, Merge); }
    constexpr ProductRegister surviving() const { return with(&ProductRegister::keep, SurvivesReset); }
    constexpr ProductRegister untilClusterReset() const { return with(&ProductRegister::keep, UntilClusterReset); }
    constexpr ProductRegister ofCluster() const { return with(&ProductRegister::keep, OfCluster); }
    constexpr ProductRegister ofLevel2() const { return with(&ProductRegister::keep, OfLevel2); }
    constexpr ProductRegister short32() const { return with(&ProductRegister::width, 32u); }
    constexpr ProductRegister coherent() const { return with(&ProductRegister::drivesCoherency, true); }
    constexpr ProductRegister powering() const { return with(&ProductRegister::allowsPowerDown, true); }
    constexpr ProductRegister folded() const { return with(&ProductRegister::isAddress, true); }
    constexpr ProductRegister patched(std::uint8_t count) const { return with(&ProductRegister::slots, count); }
    constexpr ProductRegister startingAt(std::uint64_t (*value)(const Context &)) const { return with(&ProductRegister::resetValue, value); }
    constexpr ProductRegister when(bool (*condition)(const Context &)) const { return with(&ProductRegister::exists, condition); }
    constexpr ProductRegister showing(const char *other) const { return with(&ProductRegister::valueOf, other); }
    constexpr ProductRegister monitoring() const { return with(&ProductRegister::ofActivityMonitor, true); }
    constexpr ProductRegister ofSharedUnit() const { return with(&ProductRegister::isOfSharedUnit, true); }
    constexpr ProductRegister showingPeripheralBase() const { return with(&ProductRegister::showsPeripheralBase, true); }
    // Add access by MCR and MRC, or by MCRR and MRRC.
    constexpr ProductRegister mcr(unsigned crn, unsigned opc1, unsigned crm, unsigned opc2, bool isTrapped = false) const
    {
        ProductRegister row = *this;
        row.classic.mcr = Cp15Encoding{crn, opc1, crm, opc2};
        row.classic.isTrapped = isTrapped;
        return row;
    }
    constexpr ProductRegister mcrr(unsigned opc1, unsigned crm = 15) const
    {
        ProductRegister row = *this;
        row.classic.mcrr = Cp15Encoding64{opc1, crm};
        return row;
    }
    constexpr ProductRegister called(const char *name) const
    {
        ProductRegister row = *this;
        row.classic.name = name;
        return row;
    }
    constexpr ProductRegister calledAsDescribed() const { return called(description); }
    constexpr ProductRegister withSecureCopy(const char *name) const
    {
        ProductRegister row = *this;
        row.classic.secureCopy = name;
        return row;
    }
    constexpr ProductRegister lockable() const
    {
        ProductRegister row = *this;
        row.classic.isLockable = true;
        return row;
    }
    constexpr ProductRegister onlyNonSecure() const { return withSecureCopy(""); }
};

// Marks the place of the gate among the access rules. Without this, it comes last.
inline SystemRegisterAccessControl *gateGoesHere(const RegisterUnits &)
{
    return nullptr;
}

// Access at EL0 needs permission in CPUAMUSERENR_EL0.
inline SystemRegisterAccessControl *monitorUserGoesHere(const RegisterUnits &)
{
    return nullptr;
}

// HCR_EL2.TIDCP: a hypervisor hides these registers from its guests.
using registerTable::tidcp;
