#include "Core/SystemRegisters/Table/RegisterRow.h"

#include <utility>

namespace registerTable {

namespace {

using Debug = V8DebugBackend;

constexpr Rule
    *tdosa = debugTrap<10>,
    *tdosaEl3 = debugTrapToEL3<10>;

// A trap rule for the double lock's register. Cores without the lock can lack these traps.
template <auto rule>
SystemRegisterAccessControl *ofDoubleLock(const RegisterUnits &units)
{
    return units.features.debug.trapsDoubleLock ? rule(units) : nullptr;
}

// A data register of the debug communication channel. Software's reads empty the channel, a debugger's don't.
template <auto receive, auto send, bool isWide>
class ChannelRegister final : public RuvelSystemRegister {
public:
    ChannelRegister(SystemRegisterAccessList access, Debug &debug)
        : RuvelSystemRegister(std::move(access))
        , debug(debug)
    {
    }
    // While the core is halted, its debugger makes the accesses, and no rule applies.
    AccessOutcome checkRead(bool nonSecure, unsigned level) override
    {
        return debug.isHalted() ? AccessOutcome::Allowed : RuvelSystemRegister::checkRead(nonSecure, level);
    }
    AccessOutcome checkWrite(bool nonSecure, unsigned level) override
    {
        return debug.isHalted() ? AccessOutcome::Allowed : RuvelSystemRegister::checkWrite(nonSecure, level);
    }
    AccessOutcome read(CoreState &, std::uint64_t &value, std::uint32_t) override { return value = (debug.*receive)(), AccessOutcome::Allowed; }
    AccessOutcome write(CoreState &, std::uint64_t value, std::uint32_t) override { return (debug.*send)(value), AccessOutcome::Allowed; }
    void debugRead(CoreState &, std::uint64_t &value, std::uint32_t) override
    {
        value = (isWide ? std::uint64_t{debug.sent} << 32 : 0) | debug.received;
    }
    // Changes the value without sending it.
    void debugWrite(CoreState &, std::uint64_t value, std::uint32_t) override
    {
        if (isWide)
            debug.setReceived(value >> 32);
        debug.setSent(value);
    }
    unsigned getWidth() const override { return isWide ? 64 : 32; }

private:
    Debug &debug;
};

// DLR and DSPSR: the address and the status with which a halted core goes on. They only exist in Debug state.
template <auto field>
class RestartRegister final : public RuvelSystemRegister {
public:
    RestartRegister(SystemRegisterAccessList access, State &state)
        : RuvelSystemRegister(std::move(access))
        , state(state)
    {
    }
    AccessOutcome checkRead(bool, unsigned) override { return state.isHalted ? AccessOutcome::Allowed : AccessOutcome::Undefined; }
    AccessOutcome checkWrite(bool, unsigned) override { return checkRead(false, 0); }
    AccessOutcome read(CoreState &, std::uint64_t &value, std::uint32_t) override { return value = state.*field, AccessOutcome::Allowed; }
    AccessOutcome write(CoreState &, std::uint64_t value, std::uint32_t) override
    {
        state.debugState.unknownRestartParts &= ~(field == &State::restartAddress ? DebugState::AddressPart : DebugState::StatusPart);
        return state.*field = value, AccessOutcome::Allowed;
    }

private:
    State &state;
};

template <auto field>
std::shared_ptr<RuvelSystemRegister> ofRestart(SystemRegisterAccessList access, const RegisterUnits &units)
{
    return std::make_shared<RestartRegister<field>>(std::move(access), units.state);
}

template <auto receive, auto send, bool isWide>
std::shared_ptr<RuvelSystemRegister> channel(SystemRegisterAccessList access, const RegisterUnits &units)
{
    return std::make_shared<ChannelRegister<receive, send, isWide>>(std::move(access), unitOf<Debug>(units));
}

bool hasAArch32System(const CoreFeatures &features) { return features.max32BitEL >= 1; }

constexpr Row rows[] = {
    {"DBGDTRTX_EL0", "Data Transfer Registers (full duplex 32-bit)", {2, 3, 0, 5, 0}, {el0, tdccEl1, tdccEl2, tda, tde, tdaEl3, tdccEl3}, channel<&Debug::readDTRRX, &Debug::writeDTRTX, false>},
    {"DBGDTR_EL0", "Data Transfer Register (half duplex 64-bit)", {2, 3, 0, 4, 0}, {el0, tdccEl1, tdccEl2, tda, tde, tdaEl3, tdccEl3}, channel<&Debug::readDBGDTR, &Debug::writeDBGDTR, true>},
    {"DLR_EL0", "Debug Link Register", {3, 3, 4, 5, 1}, {el0}, ofRestart<&State::restartAddress>},
    {"DSPSR_EL0", "Debug Saved Processor Status", {3, 3, 4, 5, 0}, {el0}, ofRestart<&State::restartStatus>},
    {"OSDTRRX_EL1", "OS Lock Data Receive Register", {2, 0, 0, 0, 2}, {el1, tdccEl2, ofChannel<tde>, ofChannel<tda>, ofChannel<tdaEl3>, tdccEl3}, unit<&Debug::received, &Debug::setReceived>},
    {"OSDTRTX_EL1", "OS Lock Data Transmit Register", {2, 0, 0, 3, 2}, {el1, tdccEl2, ofChannel<tde>, ofChannel<tda>, ofChannel<tdaEl3>, tdccEl3}, unit<&Debug::sent, &Debug::setSent>},
    {"OSECCR_EL1", "OS Lock Exception Catch Control Register", {2, 0, 0, 6, 2}, {el1, tde, tda, fineDebugTrap<10>, tdaEl3}, unit<&Debug::getOSECCR, &Debug::setOSECCR>},
    {"MDRAR_EL1", "Debug ROM Address Register", {2, 0, 1, 0, 0}, {el1Read, tdra, tde, tdaEl3}, unit<&Debug::getMDRAR, nullptr>},
    {"MDSCR_EL1", "Monitor Debug Control Register (EL1)", {2, 0, 0, 2, 2}, {el1, tde, tda, fineDebugTrap<4>, tdaEl3}, unit<&Debug::getMDSCR, &Debug::setMDSCR>},
    {"MDCCSR_EL0", "Debug Comms Channel Status Register", {2, 3, 0, 1, 0}, {el0Read, tdccEl1, tdccEl2, ofChannel<tde>, ofChannel<tda>, ofChannel<tdaEl3>, tdccEl3}, unit<&Debug::getMDCCSR, nullptr>},
    {"MDCCINT_EL1", "Debug Comms Channel Interrupt Enable Register", {2, 0, 0, 2, 0}, {el1, tdccEl2, ofChannel<tde>, ofChannel<tda>, ofChannel<tdaEl3>, tdccEl3}, unit<&Debug::getMDCCINT, &Debug::setMDCCINT>},
    {"DBGVCR32_EL2", "Debug vector catch", {2, 4, 0, 7, 0}, {el2, tde, tda, tdaEl3}, unit<&Debug::getDBGVCR, &Debug::setDBGVCR>, hasAArch32System},
    {"OSLAR_EL1", "OS Lock Access Register", {2, 0, 1, 0, 4}, {el1Write, tde, tdosa, fineDebugWriteTrap<8>, tdosaEl3}, unit<&Debug::getOSLSR, &Debug::writeOSLAR>},
    {"OSLSR_EL1", "OS Lock Status Register", {2, 0, 1, 1, 4}, {el1Read, tde, tdosa, fineDebugReadTrap<9>, tdosaEl3}, unit<&Debug::getOSLSR, nullptr>},
    {"OSDLR_EL1", "OS Double-Lock Status Register", {2, 0, 1, 3, 4}, {el1, ofDoubleLock<tde>, ofDoubleLock<tdosa>, fineDebugTrap<11>, ofDoubleLock<tdosaEl3>}, unit<&Debug::getOSDLR, &Debug::setOSDLR>},
    {"DBGPRCR_EL1", "Debug Power/Reset Control Register", {2, 0, 1, 4, 4}, {el1, tde, tdosa, fineDebugTrap<7>, tdosaEl3}, unit<&Debug::getDBGPRCR, &Debug::setDBGPRCR>},
    {"DBGCLAIMSET_EL1", "Claim Tag Set Register", {2, 0, 7, 8, 6}, {el1, tde, tda, fineDebugTrap<5>, tdaEl3}, unit<&Debug::getClaimSet, &Debug::setClaimTags>},
    {"DBGCLAIMCLR_EL1", "Claim Tag Clear Register", {2, 0, 7, 9, 6}, {el1, tde, tda, fineDebugTrap<5>, tdaEl3}, unit<&Debug::getClaimClear, &Debug::clearClaimTags>},
    {"DBGAUTHSTATUS_EL1", "Authentication Status Register", {2, 0, 7, 14, 6}, {el1Read, tde, tda, fineDebugReadTrap<6>, tdaEl3}, unit<&Debug::getAuthenticationStatus, nullptr>},
};

// While a debugger that can't enter the Secure state has halted the core, some cores take accesses to watchpoint registers as UNDEFINED
// where EL3 would trap them, before they test any other trap.
SystemRegisterAccessControl *undefinedForClosedEL3(const RegisterUnits &units)
{
    constexpr unsigned debugAccess = 9; // MDCR_EL3.TDA
    Debug &debug = unitOf<Debug>(units);
    return &debug.makeRule([&debug, &core = units.state] {
        return debug.options.closedTrapsComeFirst && core.isHalted && debug.isSecureStateClosed() && hasBit(core.readMdcrEl3(), debugAccess);
    });
}

template <std::uint32_t number>
void definePoint(const RegisterUnits &units)
{
    const std::string index = std::to_string(number);
    const auto add = [&](const std::string &name, const std::string &description, unsigned op2, Rule *fine, Create *create, Rule *first = nullptr) {
        defineRegister(name + index + "_EL1", description + " Register " + index, {2, 0, 0, number, op2}, {el1, first, tde, fine, tda, tdaEl3, tdaHalt}, create, units);
    };
    if (number < units.features.breakpointCount) {
        add("DBGBVR", "Breakpoint Value", 4, fineDebugTrap<1>, unit<&Debug::getDBGBVR, &Debug::setDBGBVR, number>);
        add("DBGBCR", "Breakpoint Control", 5, fineDebugTrap<0>, unit<&Debug::getDBGBCR, &Debug::setDBGBCR, number>);
    }
    if (number < units.features.watchpointCount) {
        add("DBGWVR", "Watchpoint Value", 6, fineDebugTrap<3>, unit<&Debug::getDBGWVR, &Debug::setDBGWVR, number>, undefinedForClosedEL3);
        add("DBGWCR", "Watchpoint Control", 7, fineDebugTrap<2>, unit<&Debug::getDBGWCR, &Debug::setDBGWCR, number>, undefinedForClosedEL3);
    }
}

}

}

void V8DebugBackend::defineRegisters(const RegisterUnits &units)
{
    using namespace registerTable;
    defineRows(rows, units);
    [&]<std::uint32_t... numbers>(std::integer_sequence<std::uint32_t, numbers...>) {
        (definePoint<numbers>(units), ...);
    }(std::make_integer_sequence<std::uint32_t, Debug::maxBreakpoints>());
}
