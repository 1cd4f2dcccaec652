#include "Core/SystemRegisters/Table/RegisterRow.h"

#include <utility>

namespace registerTable {

namespace {

using Interface = GICv3::CPUInterface;
using Guest = GICv3::VirtualCPUInterface;
using Access = GICv3::CPUInterfaceAccessControls;
using Setting = Interface::Setting;

template <auto control>
SystemRegisterAccessControl *interruptRule(const RegisterUnits &units)
{
    return (units.state.interruptInterface->access.*control).get();
}

// The last three hold for a halted core whose debugger may not use EL3. They make registers UNDEFINED if EL3 takes the IRQs, the FIQs or
// both. Not every register of a group has such a rule: the others stay accessible.
constexpr Rule *group0 = interruptRule<&Access::group0>, *group1 = interruptRule<&Access::group1>, *common = interruptRule<&Access::common>,
               *deactivation = interruptRule<&Access::deactivation>, *sending = interruptRule<&Access::sending>,
               *sre = interruptRule<&Access::systemRegisters>, *sreEL1 = interruptRule<&Access::sreEL1>, *sreEL2 = interruptRule<&Access::sreEL2>,
               *hiddenWithIrqs = interruptRule<&Access::hiddenWithIrqs>,
               *hiddenWithFiqs = interruptRule<&Access::hiddenWithFiqs>, *hiddenWithBoth = interruptRule<&Access::hiddenWithBoth>;

template <unsigned group, unsigned n>
SystemRegisterAccessControl *activePriorityRule(const RegisterUnits &units)
{
    return units.state.interruptInterface->access.activePriorities[group][n].get();
}

constexpr auto isVirtual0 = &Interface::isVirtualGroup0Access, isVirtual1 = &Interface::isVirtualGroup1Access;
constexpr auto isVirtual = &Interface::isVirtualAccess;

// The first active priorities register of group 1 has 64 bits: the highest says whether a non-maskable interrupt is active.
template <unsigned... index>
constexpr unsigned widthOf = 32;
template <>
constexpr unsigned widthOf<1, 0> = 64;

// A register whose name means the guest's virtual interface for some accesses, and the core's own interface for others. Write-only
// registers have no getters, and read-only ones no setters.
template <auto toGuest, auto get, auto set, auto guestGet, auto guestSet, unsigned... index>
std::shared_ptr<RuvelSystemRegister> virtualised(SystemRegisterAccessList access, const RegisterUnits &units)
{
    UnitRegister64::Getter *getter = nullptr;
    UnitRegister64::Setter *setter = nullptr;
    if constexpr (!std::is_null_pointer_v<decltype(get)>)
        getter = [](void *unit) -> std::uint64_t {
            auto &interface = *static_cast<Interface *>(unit);
            return (interface.*toGuest)() ? (interface.guest.*guestGet)(index...) : (interface.*get)(index...);
        };
    if constexpr (!std::is_null_pointer_v<decltype(set)>)
        setter = [](void *unit, std::uint64_t value) {
            auto &interface = *static_cast<Interface *>(unit);
            const Interface::UpdateWatch watch(interface);
            const auto number = static_cast<std::uint32_t>(value);
            (interface.*toGuest)() ? (interface.guest.*guestSet)(number, index...) : (interface.*set)(number, index...);
        };
    return std::make_shared<UnitRegister64>(std::move(access), widthOf<index...>, units.state.interruptInterface, getter, setter);
}

// Control registers, whose writes can take effect late. For some of them, a guest accesses its virtual interface instead.
class SettingRegister final : public RuvelSystemRegister {
public:
    using ToGuest = bool (Interface::*)() const;
    SettingRegister(SystemRegisterAccessList access, Interface &interface, Setting own, Setting ofGuest, ToGuest toGuest)
        : RuvelSystemRegister(std::move(access))
        , interface(interface)
        , own(own)
        , ofGuest(ofGuest)
        , toGuest(toGuest)
    {
    }

    AccessOutcome read(CoreState &, std::uint64_t &value, std::uint32_t) override
    {
        value = interface.readSetting(setting(), false);
        return AccessOutcome::Allowed;
    }
    AccessOutcome write(CoreState &, std::uint64_t value, std::uint32_t) override
    {
        interface.writeSetting(setting(), static_cast<std::uint32_t>(value));
        return AccessOutcome::Allowed;
    }
    void debugRead(CoreState &, std::uint64_t &value, std::uint32_t) override { value = interface.readSetting(setting(), true); }
    unsigned getWidth() const override { return 32; }

private:
    Setting setting() const { return toGuest && (interface.*toGuest)() ? ofGuest : own; }

    Interface &interface;
    const Setting own, ofGuest;
    const ToGuest toGuest;
};

template <Setting own, Setting ofGuest = own, SettingRegister::ToGuest toGuest = nullptr>
std::shared_ptr<RuvelSystemRegister> setting(SystemRegisterAccessList access, const RegisterUnits &units)
{
    return std::make_shared<SettingRegister>(std::move(access), *units.state.interruptInterface, own, ofGuest, toGuest);
}

enum Acknowledged : unsigned { Group0, Group1, NonMaskables };

// Reading takes the interrupt, unless a debugger reads.
template <Acknowledged kind>
class AcknowledgeRegister final : public RuvelSystemRegister {
public:
    AcknowledgeRegister(SystemRegisterAccessList access, Interface &interface)
        : RuvelSystemRegister(std::move(access))
        , interface(interface)
    {
    }

    AccessOutcome read(CoreState &, std::uint64_t &value, std::uint32_t) override
    {
        value = acknowledge(true);
        return AccessOutcome::Allowed;
    }
    AccessOutcome write(CoreState &, std::uint64_t, std::uint32_t) override { return AccessOutcome::Allowed; } // of a debugger: no effect
    void debugRead(CoreState &, std::uint64_t &value, std::uint32_t) override
    {
        value = acknowledge(false);
    }
    unsigned getWidth() const override { return 32; }

private:
    std::uint32_t acknowledge(bool takes)
    {
        const Interface::UpdateWatch watch(interface);
        const bool isGuests = kind == Group0 ? interface.isVirtualGroup0Access() : interface.isVirtualGroup1Access();
        if constexpr (kind == NonMaskables)
            return isGuests ? interface.guest.readICV_NMIAR1(takes) : interface.readICC_NMIAR1(takes);
        else
            return isGuests ? interface.guest.readICV_IAR(kind, takes) : interface.readICC_IAR(kind, takes);
    }

    Interface &interface;
};

template <Acknowledged kind>
std::shared_ptr<RuvelSystemRegister> acknowledge(SystemRegisterAccessList access, const RegisterUnits &units)
{
    return std::make_shared<AcknowledgeRegister<kind>>(std::move(access), *units.state.interruptInterface);
}

template <Interface::SGIRegister reg>
std::shared_ptr<RuvelSystemRegister> send(SystemRegisterAccessList access, const RegisterUnits &units)
{
    return std::make_shared<UnitRegister64>(std::move(access), 64, units.state.interruptInterface, nullptr, [](void *unit, std::uint64_t value) {
        static_cast<Interface *>(unit)->writeICC_SGIR(value, reg);
    });
}

bool hasNonMaskables(const CoreFeatures &features) { return features.hasNmi; }

constexpr Row rows[] = {
    {"ICC_IAR0_EL1", "Interrupt Acknowledge Register, Group 0", {3, 0, 12, 8, 0}, {el1Read, group0}, acknowledge<Group0>},
    {"ICC_IAR1_EL1", "Interrupt Acknowledge Register, Group 1", {3, 0, 12, 12, 0}, {el1Read, hiddenWithIrqs, group1}, acknowledge<Group1>},
    {"ICC_NMIAR1_EL1", "NMI Interrupt Acknowledge Register, Group 1", {3, 0, 12, 9, 5}, {el1Read, hiddenWithIrqs, group1}, acknowledge<NonMaskables>, hasNonMaskables},
    {"ICC_EOIR0_EL1", "End of Interrupt Register, Group 0", {3, 0, 12, 8, 1}, {el1Write, hiddenWithFiqs, group0}, virtualised<isVirtual0, nullptr, &Interface::writeICC_EOIR, nullptr, &Guest::writeICV_EOIR, 0>},
    {"ICC_EOIR1_EL1", "End of Interrupt Register, Group 1", {3, 0, 12, 12, 1}, {el1Write, hiddenWithIrqs, group1}, virtualised<isVirtual1, nullptr, &Interface::writeICC_EOIR, nullptr, &Guest::writeICV_EOIR, 1>},
    {"ICC_HPPIR0_EL1", "Highest priority pending interrupt, G0", {3, 0, 12, 8, 2}, {el1Read, group0}, virtualised<isVirtual0, &Interface::readICC_HPPIR, nullptr, &Guest::readICV_HPPIR, nullptr, 0>},
    {"ICC_HPPIR1_EL1", "Highest priority pending interrupt, G1", {3, 0, 12, 12, 2}, {el1Read, group1}, virtualised<isVirtual1, &Interface::readICC_HPPIR, nullptr, &Guest::readICV_HPPIR, nullptr, 1>},
    {"ICC_BPR0_EL1", "Binary point register, Group 0", {3, 0, 12, 8, 3}, {el1, group0}, setting<Setting::ICC_BPR0, Setting::ICV_BPR0, isVirtual0>},
    {"ICC_BPR1_EL1", "Binary point register, Group 1", {3, 0, 12, 12, 3}, {el1, group1}, setting<Setting::ICC_BPR1, Setting::ICV_BPR1, isVirtual1>},
    {"ICC_DIR_EL1", "Deactivate interrupt register", {3, 0, 12, 11, 1}, {el1Write, deactivation}, virtualised<isVirtual, nullptr, &Interface::writeICC_DIR, nullptr, &Guest::writeICV_DIR>},
    {"ICC_PMR_EL1", "Priority mask register", {3, 0, 4, 6, 0}, {el1, common}, virtualised<isVirtual, &Interface::readICC_PMR, &Interface::writeICC_PMR, &Guest::readICV_PMR, &Guest::writeICV_PMR>},
    {"ICC_RPR_EL1", "Running priority register", {3, 0, 12, 11, 3}, {el1Read, common}, unit<&Interface::readICC_RPR, nullptr>}, // a guest's reads, too
    {"ICC_CTLR_EL1", "Control register (EL1)", {3, 0, 12, 12, 4}, {el1, hiddenWithBoth, common}, setting<Setting::ICC_CTLR_EL1, Setting::ICV_CTLR, isVirtual>},
    {"ICC_CTLR_EL3", "Control register (EL3)", {3, 6, 12, 12, 4}, {el3, sre}, setting<Setting::ICC_CTLR_EL3>, hasEL3},
    {"ICC_SRE_EL3", "System Registers Enable, EL3", {3, 6, 12, 12, 5}, {el3, secureLock, secureLock2}, setting<Setting::ICC_SRE_EL3>, hasEL3},
    {"ICC_SRE_EL2", "System Registers Enable, EL2", {3, 4, 12, 9, 5}, {el2, sreEL2}, setting<Setting::ICC_SRE_EL2>, hasEL2},
    {"ICC_SRE_EL1", "System Registers Enable, EL1", {3, 0, 12, 12, 5}, {el1, sreEL1}, setting<Setting::ICC_SRE_EL1>},
    {"ICC_IGRPEN0_EL1", "Group 0 interrupt enable", {3, 0, 12, 12, 6}, {el1, fineTrap<39>, group0}, setting<Setting::ICC_IGRPEN0, Setting::ICV_IGRPEN0, isVirtual0>},
    {"ICC_IGRPEN1_EL1", "Group 1 interrupt enable", {3, 0, 12, 12, 7}, {el1, hiddenWithIrqs, fineTrap<39>, group1}, setting<Setting::ICC_IGRPEN1, Setting::ICV_IGRPEN1, isVirtual1>},
    {"ICC_IGRPEN1_EL3", "Group 1 interrupt enables", {3, 6, 12, 12, 7}, {el3, group1}, setting<Setting::ICC_IGRPEN1_EL3>, hasEL3},
    {"ICC_SGI1R_EL1", "Generate Group 1 SGI", {3, 0, 12, 11, 5}, {el1Write, common, sending}, send<Interface::SGI1R>},
    {"ICC_ASGI1R_EL1", "Generate G1 SGI for other security state", {3, 0, 12, 11, 6}, {el1Write, common, sending}, send<Interface::ASGI1R>},
    {"ICC_SGI0R_EL1", "Generate Group 0 SGI", {3, 0, 12, 11, 7}, {el1Write, common, sending}, send<Interface::SGI0R>},

    {"ICH_HCR_EL2", "GIC Hypervisor control register", {3, 4, 12, 11, 0}, {el2, sre}, setting<Setting::ICH_HCR>, hasEL2},
    {"ICH_VTR_EL2", "Read-only implementation parameters", {3, 4, 12, 11, 1}, {el2Read, sre}, unit<&Guest::readICH_VTR, nullptr>, hasEL2},
    {"ICH_MISR_EL2", "Maintenance interrupt status", {3, 4, 12, 11, 2}, {el2Read, sre}, unit<&Guest::readICH_MISR, nullptr>, hasEL2},
    {"ICH_EISR_EL2", "End of interrupt status", {3, 4, 12, 11, 3}, {el2Read, sre}, unit<&Guest::readICH_EISR, nullptr>, hasEL2},
    {"ICH_ELRSR_EL2", "Empty list register status", {3, 4, 12, 11, 5}, {el2Read, sre}, unit<&Guest::readICH_ELRSR, nullptr>, hasEL2},
    {"ICH_VMCR_EL2", "Virtual machine configuration", {3, 4, 12, 11, 7}, {el2, sre}, setting<Setting::ICH_VMCR>, hasEL2},
};

template <unsigned n>
void defineActivePriorities(const RegisterUnits &units)
{
    const Interface &interface = *units.state.interruptInterface;
    const std::string number = std::to_string(n);
    const auto define = [&]<unsigned group>(std::integral_constant<unsigned, group>, Rule *rule, Rule *inDebugState) {
        constexpr unsigned physical = group ? 9 : 8, first = group ? 0 : 4;
        const std::string name = "AP" + std::to_string(group) + "R" + number, groupName = "group " + std::to_string(group);
        if (n < std::max(interface.activePriorityRegisters(), interface.guest.activePriorityRegisters()))
            defineRegister("ICC_" + name + "_EL1", "Active priorities, " + groupName, {3, 0, 12, physical, first + n}, {el1, activePriorityRule<group, n>, inDebugState, rule},
                           virtualised<group ? isVirtual1 : isVirtual0, &Interface::readICC_APR, &Interface::writeICC_APR, &Guest::readICH_APR, &Guest::writeICH_APR, group, n>, units);
        if (units.features.hasEL2 && n < interface.guest.activePriorityRegisters())
            defineRegister("ICH_" + name + "_EL2", "Active priorities, hypervisor, " + groupName, {3, 4, 12, 8 + group, n}, {el2, sre},
                           unit<&Guest::readICH_APR, &Guest::writeICH_APR, group, n>, units);
    };
    define(std::integral_constant<unsigned, 0>(), group0, hiddenWithFiqs);
    define(std::integral_constant<unsigned, 1>(), group1, hiddenWithIrqs);
}

template <unsigned n>
void defineList(const RegisterUnits &units)
{
    const std::string number = std::to_string(n);
    if (units.features.hasEL2 && n < units.state.interruptInterface->guest.listRegisters())
        defineRegister("ICH_LR" + number + "_EL2", "List register " + number, {3, 4, 12, 12 + n / 8, n % 8}, {el2, sre},
                       unit<&Guest::readICH_LR, &Guest::writeICH_LR, n>, units);
}

}

}

void GICv3::CPUInterface::defineRegisters(const RegisterUnits &units)
{
    using namespace registerTable;
    defineRows(rows, units);
    [&]<unsigned... n>(std::integer_sequence<unsigned, n...>) { (defineActivePriorities<n>(units), ...); }(std::make_integer_sequence<unsigned, 4>());
    [&]<unsigned... n>(std::integer_sequence<unsigned, n...>) { (defineList<n>(units), ...); }(std::make_integer_sequence<unsigned, 16>());
}
