/*
 * Describes three kinds of component to the registry: each descriptor joins a name and a
 * description with tables of parameters and a function that constructs the component.
 * getDebugUnits() hands out the descriptors as a span, and the parameter tables they refer to are
 * constants of this file.
 */
#include "Debug/External/CrossTriggerComponent.h"
#include "Debug/External/DebugAccessPort.h"
#include "Debug/External/DebugROM.h"
#include "Registry/ParameterRow.h"
#include "Registry/TargetInfoPeripheral.h"

// Components for debug tools that platforms can have beside their clusters.

namespace {

// Upper limit of parameters that may take any 64-bit value.
constexpr std::uint64_t any = ~std::uint64_t{0};

constexpr ParameterRow ofAccessPort[] = {
    number("ap0_rom_base_address", 0, 0, any, "ROM base address for AP 0"),
    number("ap1_rom_base_address", 0, 0, any, "ROM base address for AP 1"),
    flag("ap0_has_debug_rom", false, "Whether AP0 has a Debug ROM"),
    flag("ap1_has_debug_rom", false, "Whether AP1 has a Debug ROM"),
    flag("ap0_set_paddrdbg31", false, "Set paddrdbg31 signal during accesses on AP0"),
    flag("ap1_set_paddrdbg31", false, "Set paddrdbg31 signal during accesses on AP1"),
};

// The number serves both as part of the name and in the description, so entry_17 is described as
// the offset of component 17.
#define ENTRY(number_) number("entry_" #number_, 0, 0, any, "Offset of component " #number_)
// Pastes a tens digit before 0 to 9. Without an argument it gives entry_0 to entry_9, with 1
// entry_10 to entry_19; six such groups and four single entries make 64.
#define ENTRIES(ten) ENTRY(ten##0), ENTRY(ten##1), ENTRY(ten##2), ENTRY(ten##3), ENTRY(ten##4), ENTRY(ten##5), ENTRY(ten##6), ENTRY(ten##7), ENTRY(ten##8), ENTRY(ten##9)
constexpr ParameterRow ofTable[] = {
    ENTRIES(), ENTRIES(1), ENTRIES(2), ENTRIES(3), ENTRIES(4), ENTRIES(5), ENTRY(60), ENTRY(61), ENTRY(62), ENTRY(63),
    number("manufacturer_revision_number", 0, 0, 0xFFFFFFFF, ""),
    number("customer_modified", 0, 0, 0xFFFFFFFF, ""),
    number("revision", 0, 0, 0xFFFFFFFF, ""),
    number("part_number", 0, 0, 0xFFFFFFFF, ""),
};
#undef ENTRIES
#undef ENTRY
// Kept apart from the table above because the descriptor takes them as a separate argument. Their
// names must match those that DebugRomTable::Identity::read() looks up.
constexpr ParameterRow unlistedOfTable[] = {
    flag("class_9_rom", false, "A table of class 9, which also switches on power domains."),
    number("ROMPIDR", 0, 0, any, "The whole peripheral identification."),
    number("ROMDEVID", 0, 0, 0xFFFFFFFF, "Of class 9: with any of the lowest four bits, entries have 64 bits."),
};

constexpr ParameterRow ofTriggers[] = {
    number("number-of-channels", 4, 3, 32, "Number of channels in cross trigger matrix"),
    flag("has_CTIAUTHSTATUS", true, "Has the optional CTIAUTHSTATUS register"),
};

// Gives the descriptors one function type for different units. A unit needs a constructor that
// takes the name before the context, the reverse of the order here.
template <class Unit>
std::unique_ptr<kq::Component> create(kq::SimulationContext *context, const std::string &instanceName, const kq::ParameterMap &parameters)
{
    return std::make_unique<Unit>(instanceName, context, parameters);
}

}

std::span<const TargetInfoPeripheral> getDebugUnits()
{
    // Static because the returned span refers to it after the call; it is built on the first call.
    static const TargetInfoPeripheral units[] = {
        TargetInfoPeripheral({"DebugAccessPort", "Debug Access Port complying to an Pontev5-like interface", ofAccessPort, {}, create<DebugAccessPort>}),
        TargetInfoPeripheral({"DebugROM", "Debug ROM complying to an Pontev5-like interface", ofTable, unlistedOfTable, create<DebugROM>}),
        TargetInfoPeripheral({"v8ECT_Component", "v8 Embedded Cross Trigger Component", ofTriggers, {}, create<CrossTriggerComponent>}),
    };
    return units;
}
