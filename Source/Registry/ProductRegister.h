#pragma once

#include "Core/SystemRegisters/Table/RegisterRow.h"
#include "Framework/ParameterMap.h"

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>

// How a register that only some products have is written as one row of their tables: its names and encoding, the rules that
// guard it, the bit of ACTLR_ELx that opens it for writes from below EL3 (-1: none), the bits that can be written, and its value
// after a reset.
struct ProductRegister {
    // AArch32's ways to the register, if any: 32 bits by MCR, 64 by MCRR.
    struct Classic {
        std::optional<Cp15Encoding> mcr;
        std::optional<Cp15Encoding64> mcrr;
        bool isTrapped = false;            // by HCR.TIDCP
        const char *name = nullptr;        // null: the name without the exception level
        const char *secureCopy = nullptr;  // the register that Secure software finds there; empty: none
        bool isLockable = false;           // CP15SDISABLE keeps Secure software from writing it
    };
    enum Write : std::uint8_t {
        Replace, // bits that can't be written become 0
        Merge,   // they keep their value
        Set,     // ones set bits
        Clear,   // ones clear bits
    };
    enum Keep : std::uint8_t {
        Reset,         // gets its value back
        SurvivesReset,
        UntilClusterReset, // of one core, but in the unit that joins them
        OfCluster,     // of the unit that joins all cores
        OfLevel2,      // of the level 2 cache that some of them share
    };
    // What the registers of one core depend on.
    struct Context {
        const kq::ParameterMap &parameters; // of the cluster
        std::uint32_t midr;
        std::uint32_t coresOfCluster, coresAtLevel2;
        bool isCoherent; // by parameter
        std::function<void(const std::string &text, bool isError)> complain; // about parameters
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
    const char *valueOf = nullptr;                      // another register of the core, whose value this one shows
    std::uint64_t (*resetValue)(const Context &) = nullptr; // in place of "reset"
    bool (*exists)(const Context &) = nullptr;          // null: always
    bool drivesCoherency = false;                       // bit 6: the core takes part in coherency
    bool allowsPowerDown = false;                       // bit 0: the core can be switched off while it waits for an interrupt
    bool isAddress = false;                             // AArch32 finds bits 39 to 32 in the lowest ones
    bool ofActivityMonitor = false;                     // the gate is one of such a unit
    bool isOfSharedUnit = false;                        // which tells tools of accesses; EL3 always has a say in writes
    bool showsPeripheralBase = false;                   // the address that the platform gives the private units, from the next reset on
    std::uint8_t slots = 0;                             // values of its own for each patch, which CPUPSELR_EL3 selects
    std::uint64_t firstSlotsMask = 0;                   // of the first two patches, if it is another one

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
    // By MCR and MRC, and by MCRR and MRRC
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

// Stands among the rules where the gate comes before them all; else it is the last.
inline SystemRegisterAccessControl *gateGoesHere(const RegisterUnits &)
{
    return nullptr;
}

// EL0 needs permission in CPUAMUSERENR_EL0.
inline SystemRegisterAccessControl *monitorUserGoesHere(const RegisterUnits &)
{
    return nullptr;
}

// HCR_EL2.TIDCP: a hypervisor hides these registers from its guests.
using registerTable::tidcp;
