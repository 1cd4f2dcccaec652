// The debug registers that software on 32-bit cores finds in coprocessor 14.

#include "Models/Pravo32/CoprocessorDebugRegisters.h"

#include "Core/CoreUnit.h"
#include "Core/Debug/V8DebugBackend.h"
#include "Core/State/CoreWarnings.h"
#include "Core/SystemRegisters/Table/AArch32Row.h"
#include "Features/CoreFeatures.h"

#include <algorithm>
#include <cstdint>
#include <initializer_list>
#include <memory>

using namespace registerTable;

namespace {

using Register = SystemRegister<std::uint32_t>;
using Stored = SystemRegisterStored<std::uint32_t>;

constexpr Rule *userReads = levels<0, 1>;
constexpr unsigned debugCoprocessor = 14;

// The status of the debug communication channel. Nobody is at its other end: what software sends is never fetched, and nothing arrives.
class Status final : public Register {
public:
    Status(const SystemRegisterAccessList &access, const V8DebugBackend &debug) : Register(access, access), debug(debug) {}
    std::uint32_t getValue(std::uint32_t) override { return value | (debug.getDBGDSCRext() & methodOfEntry); }
    AccessOutcome setValue(std::uint32_t, std::uint32_t) override { return AccessOutcome::Allowed; }
    AccessOutcome pokeValue(std::uint32_t newValue, std::uint32_t) override
    {
        value = (value & ~sent) | (newValue & sent);
        return AccessOutcome::Allowed;
    }
    void noteSent() { value |= sent; }

private:
    static constexpr std::uint32_t sent = 1u << 29, methodOfEntry = 15 << 2;
    const V8DebugBackend &debug;
    std::uint32_t value = 2;
};

// Applications can't read this register. On some products they can write it.
class MainConfiguration final : public Register {
public:
    MainConfiguration(const SystemRegisterAccessList &access, const CoreStateRuvel &core, bool usersWrite)
        : Register(access, access)
        , core(core)
        , usersWrite(usersWrite)
    {
    }
    std::uint32_t getValue(std::uint32_t) override { return 0; }
    AccessOutcome setValue(std::uint32_t, std::uint32_t) override
    {
        if (core.exceptionLevel == 0)
            warn(core, UnpredictableWarning::UserRuvuAccess, true);
        return AccessOutcome::Allowed;
    }
    AccessOutcome pokeValue(std::uint32_t, std::uint32_t) override { return AccessOutcome::Allowed; }
    AccessOutcome checkRead(std::uint32_t bank, bool isNonSecure, unsigned level) override
    {
        return level ? Register::checkRead(bank, isNonSecure, level) : AccessOutcome::Undefined;
    }
    AccessOutcome checkWrite(std::uint32_t bank, bool isNonSecure, unsigned level) override
    {
        return level || usersWrite ? Register::checkWrite(bank, isNonSecure, level) : AccessOutcome::Undefined;
    }

private:
    const CoreStateRuvel &core;
    const bool usersWrite;
};

// Clears the address of the last watchpoint hit at each reset, and the debugger's control of the MMU at power-on resets.
class DebugRegisterReset final : public CoreUnit {
public:
    DebugRegisterReset(std::shared_ptr<Register> faultAddress, std::shared_ptr<Register> mmuControl)
        : faultAddress(std::move(faultAddress))
        , mmuControl(std::move(mmuControl))
    {
    }
    void reset(bool powerOn) override
    {
        faultAddress->pokeValue(0, 0);
        if (powerOn)
            mmuControl->pokeValue(0, 0);
    }

private:
    const std::shared_ptr<Register> faultAddress, mmuControl;
};

// The register of a breakpoint or watchpoint that doesn't exist. Reads leave their destination unchanged.
class AbsentPoint final : public Register {
public:
    using Register::Register;
    std::uint32_t getValue(std::uint32_t) override { return 0; }
    AccessOutcome setValue(std::uint32_t, std::uint32_t) override { return AccessOutcome::Allowed; }
    AccessOutcome checkRead(std::uint32_t bank, bool isNonSecure, unsigned level) override
    {
        const AccessOutcome outcome = Register::checkRead(bank, isNonSecure, level);
        return outcome == AccessOutcome::Allowed ? AccessOutcome::Ignored : outcome;
    }
};

class Channel final : public Register {
public:
    Channel(const SystemRegisterAccessList &access, std::shared_ptr<Status> status)
        : Register(access, access)
        , status(std::move(status))
    {
    }
    std::uint32_t getValue(std::uint32_t) override { return 0; }
    AccessOutcome setValue(std::uint32_t, std::uint32_t) override
    {
        status->noteSent();
        return AccessOutcome::Allowed;
    }

private:
    const std::shared_ptr<Status> status;
};

}

void defineMainConfiguration(const RegisterUnits &units, const char *name, bool usersWrite)
{
    const SystemRegisterAccessList access = accessList(units, std::array{el0, toEL2<&CoreStateRuvel::hstr, 17>});
    units.registers.addRegister32(name, {2, 7, 0, 0, debugCoprocessor}, std::make_shared<MainConfiguration>(access, units.state, usersWrite));
}

std::vector<std::shared_ptr<Register>> defineOldDebugRegisters(const RegisterUnits &units)
{
    const auto accessBy = [&](Rule *rule) { return accessList(units, std::array{rule}); };
    const SystemRegisterAccessList user = accessBy(el0), userRead = accessBy(userReads), kernel = accessBy(el1);
    const auto add = [&](const char *name, unsigned crm, unsigned opc2, std::shared_ptr<Register> reg) {
        units.registers.addRegister32(name, {0, 0, crm, opc2, debugCoprocessor}, std::move(reg));
    };
    std::vector<std::shared_ptr<Register>> savedInCheckpoints; // the registers whose values a checkpoint must hold
    const auto stored = [&] { return savedInCheckpoints.emplace_back(std::make_shared<Stored>(kernel, kernel, 0, false)); };
    const auto empty = [&] { return std::make_shared<Stored>(kernel, kernel, 0, true); };

    for (unsigned crn = 0; crn < 16; ++crn)
        for (unsigned crm = 0; crm < 16; ++crm)
            for (unsigned opc2 = 0; opc2 < 8; ++opc2)
                units.registers.removeRegister32({crn, 0, crm, opc2, debugCoprocessor});
    const SystemRegisterAccessList identification = accessBy(el0Read);
    const auto status = std::make_shared<Status>(userRead, unitOf<V8DebugBackend>(units));
    add("DIDR", 0, 0, std::make_shared<Stored>(identification, identification, 0x26221140, true));
    add("DSCR", 1, 0, savedInCheckpoints.emplace_back(status));
    add("DTR", 5, 0, std::make_shared<Channel>(user, status));
    const auto watchpointFaultAddress = stored();
    add("WFAR", 6, 0, watchpointFaultAddress);
    units.registers.addRegister32("WFAR", {6, 0, 0, 1}, watchpointFaultAddress);
    add("VCR", 7, 0, stored());
    add("DSCCR", 10, 0, empty());
    const auto mmuControl = stored();
    add("SMCR", 11, 0, mmuControl);
    units.state.addUnit<DebugRegisterReset>(watchpointFaultAddress, mmuControl);

    units.registers.addRegister32("PomeruIdentity", {0, 7, 0, 0, debugCoprocessor}, std::make_shared<Stored>(identification, identification, 0, true));
    units.registers.addRegister32("PomeruOSControl", {1, 7, 0, 0, debugCoprocessor}, empty());
    defineMainConfiguration(units, "PomeruConfig", true);

    // These cores have the registers of Kestrix, though not its instruction set.
    using State = CoreStateRuvel;
    const SystemRegisterAccessList handlers = accessList(units, std::array{el0, trap<&LevelAccessControls::kestrixHandlerAccess>});
    units.registers.addRegister32("KestrixCR", {0, 6, 0, 0, debugCoprocessor}, view<&State::kestrixConfiguration, &State::writeKXECR>(userRead, units));
    units.registers.addRegister32("KestrixHBR", {1, 6, 0, 0, debugCoprocessor}, view<&State::kestrixHandlers, &State::writeKXEHBR>(handlers, units));

    constexpr struct {
        const char *name;
        unsigned opc2, count;
    } points[] = {{"BVR", 4, 6}, {"BCR", 5, 6}, {"WVR", 6, 2}, {"WCR", 7, 2}};
    for (const auto &[name, opc2, count] : points)
        for (unsigned number = 0; number < 16; ++number)
            add(name, number, opc2, number < count ? stored() : std::make_shared<AbsentPoint>(kernel, kernel));
    return savedInCheckpoints;
}

// --- Version 7

namespace {

using Debug = V8DebugBackend;

class PowerStatus final : public Register {
public:
    PowerStatus(const SystemRegisterAccessList &access, Debug &debug) : Register(access, access), debug(debug) {}
    std::uint32_t getValue(std::uint32_t) override { return debug.readEDPRSR() & ofVersion7; }
    std::uint32_t peekValue(std::uint32_t) override { return debug.getEDPRSR() & ofVersion7; }
    AccessOutcome setValue(std::uint32_t, std::uint32_t) override { return AccessOutcome::Allowed; }

private:
    static constexpr std::uint32_t ofVersion7 = 0x7F;
    Debug &debug;
};

class Keeper final : public Register {
public:
    Keeper(const SystemRegisterAccessList &access, std::uint32_t writable) : Register(access, access), writable(writable) {}
    std::uint32_t getValue(std::uint32_t) override { return value; }
    AccessOutcome setValue(std::uint32_t newValue, std::uint32_t) override
    {
        value = newValue & writable;
        return AccessOutcome::Allowed;
    }

private:
    const std::uint32_t writable;
    std::uint32_t value = 0;
};

}

// Those that software can only reach on cores without Hyp mode
std::vector<std::shared_ptr<Register>> defineDebugRegistersWithoutHyp(const RegisterUnits &units)
{
    const SystemRegisterAccessList kernel = accessList(units, std::array{el1});
    const auto add = [&](const std::string &name, unsigned crn, unsigned crm, unsigned opc2, std::shared_ptr<Register> reg) {
        units.registers.addRegister32(name, {crn, 0, crm, opc2, debugCoprocessor}, std::move(reg));
    };
    const auto fixed = [&](std::uint64_t value) { return std::make_shared<Stored>(kernel, kernel, static_cast<std::uint32_t>(value), true); };
    std::vector<std::shared_ptr<Register>> savedInCheckpoints;
    const auto keeper = [&](std::uint32_t writable) { return savedInCheckpoints.emplace_back(std::make_shared<Keeper>(kernel, writable)); };

    // Removes registers that only later versions have
    for (const Cp15Encoding encoding : {Cp15Encoding{0, 0, 2, 0, debugCoprocessor}, {0, 0, 6, 2, debugCoprocessor}, {1, 0, 3, 4, debugCoprocessor},
                                        {7, 0, 0, 7, debugCoprocessor}, {7, 0, 1, 7, debugCoprocessor}})
        units.registers.removeRegister32(encoding);
    add("DBGECR", 0, 9, 0, view<&Debug::getEDECR, &Debug::setEDECR>(kernel, units));
    add("DBGDSCCR", 0, 10, 0, keeper(7));
    add("DBGDSMCR", 0, 11, 0, keeper(~0u));
    add("DBGDRCR", 0, 4, 2, std::make_shared<SystemRegisterHandler<std::uint32_t>>(kernel, kernel, &unitOf<Debug>(units), nullptr, [](void *debug, std::uint32_t value, std::uint32_t) {
        static_cast<Debug *>(debug)->writeDBGDRCR(value);
        return AccessOutcome::Allowed;
    }, false));
    add("DBGPRCR", 1, 4, 4, view<&Debug::getEDPRCR, &Debug::setEDPRCR, 0, std::uint32_t, false>(kernel, units));
    add("DBGPRSR", 1, 5, 4, std::make_shared<PowerStatus>(kernel, unitOf<Debug>(units)));
    add("DBGITCTRL", 7, 0, 4, keeper(1));
    add("DBGDEVTYPE", 7, 3, 7, fixed(0x15));
    const std::uint64_t peripheral = 0x4'000B'B000 | (units.features.midr >> 4 & 0xFFF);
    constexpr std::uint32_t component = 0xB105900D;
    for (unsigned byte = 0; byte < 8; ++byte)
        add("DBGPID" + std::to_string(byte), 7, byte < 4 ? 8 + byte : byte, 7, fixed(peripheral >> 8 * byte & 0xFF));
    for (unsigned byte = 0; byte < 4; ++byte)
        add("DBGCID" + std::to_string(byte), 7, 12 + byte, 7, fixed(component >> 8 * byte & 0xFF));
    return savedInCheckpoints;
}

// Makes most of the registers UNDEFINED for software while the platform reserves them for debuggers, a lock is set, or power was lost
void restrictDebugRegisters(const RegisterUnits &units)
{
    Debug &debug = unitOf<Debug>(units);
    const auto close = [&](unsigned number, SystemRegisterAccessControl &rule) {
        if (Register *const reg = units.registers.findRegister32({number / 128, 0, number % 16, number / 16 % 8, debugCoprocessor}))
            for (const std::uint32_t bank : {0, 1})
                reg->addAccessRule(rule, bank);
    };
    enum Number : unsigned {
        Identification = 0, Status = 1, Channel = 5, EventCatch = 9, RunControl = 36, RomAddress = 128, Lock = 192, LockStatus, SavedState, DoubleLock, PowerControl, PowerStatus,
        SelfAddress = 256, Count = 1024,
    };
    const auto closeAllBut = [&](std::initializer_list<unsigned> open, SystemRegisterAccessControl &rule) {
        for (unsigned number = 0; number < Count; ++number)
            if (std::ranges::find(open, number) == open.end())
                close(number, rule);
    };
    if (!debug.isOfVersion70()) {
        closeAllBut({Identification, Status, Channel, RomAddress, Lock, LockStatus, DoubleLock, SelfAddress},
                    debug.makeRule([&debug] { return !debug.isOpenToSoftware && !debug.isLocked() && !debug.isDoubleLocked(); }));
        closeAllBut({Identification, RomAddress, DoubleLock, PowerControl, SelfAddress}, debug.makeRule([&debug] { return debug.isDoubleLocked(); }));
        return;
    }
    closeAllBut({Identification, Status, Channel, RomAddress, Lock, LockStatus, SavedState, PowerStatus, SelfAddress}, debug.makeRule([&debug] { return !debug.isOpenToSoftware; }));
    SystemRegisterAccessControl &whileLocked = debug.makeRule([&debug] { return debug.isLocked(); }), &whileClosed = debug.makeRule([&debug] { return debug.isClosedForSaving(); });
    for (unsigned number = Status; number < RomAddress; ++number)
        if (number != EventCatch && number != RunControl)
            close(number, number == Status || number == Channel ? whileLocked : whileClosed);
    close(RomAddress, whileLocked);
    close(SelfAddress, whileLocked);
    close(SavedState, debug.makeRule([&debug] { return !debug.isLocked(); }));
}
