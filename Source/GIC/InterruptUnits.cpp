/*
 * Pairs the name and parameter rows of each unit with a lambda that creates it. A caller picks an
 * entry from getInterruptUnits() and runs its lambda, which turns the given parameters into
 * constructor arguments. The consolidator and the translation service then pass through
 * described(), which searches the same table, so that a new unit gets the description it was
 * listed with. The defaults of the unlisted rows defined here are repeated where the lambdas read
 * them, so both places have to change together.
 */
#include "Framework/ParameterMap.h"
#include "GIC/CommsBridge.h"
#include "GIC/LoneUnit.h"
#include "GIC/ProtocolChecker.h"
#include "GIC/TrickboxBreakout.h"
#include "Registry/ParameterRow.h"
#include "Registry/TargetInfoGICv3IRI.h"
#include "Registry/TargetInfoPeripheral.h"

#include <algorithm>

// The models of an interrupt controller's units, and of helpers that platforms connect between controllers and cores.

namespace {

#define LINES(LINE) LINE(0), LINE(1), LINE(2), LINE(3), LINE(4), LINE(5), LINE(6), LINE(7), LINE(8), LINE(9), LINE(10), LINE(11), LINE(12), LINE(13), LINE(14), LINE(15)
#define ID(n) number("line" #n ".interruptId", 0, 0, 4095, "Interrupt id for line" #n)
#define EDGE(n) flag("line" #n ".isEdgeSensitive", false, "Is line" #n " edge sensitive")
#define VIRTUAL(n) flag("line" #n ".isVirtualInterrupt", false, "Is line" #n " connected to a virtual interrupt")
#define CPU(n) number("line" #n ".virtualCPUId", 0, 0, 65535, "Virtual CPU id for line" #n)
#define DOORBELL(n) number("line" #n ".associatedPhysicalLPI", 0, 0, 65535, "Accepted; software says what becomes of a line.")
constexpr ParameterRow ofConsolidator[] = {LINES(ID), LINES(EDGE), LINES(VIRTUAL), LINES(CPU), LINES(DOORBELL)};
#undef LINES
#undef ID
#undef EDGE
#undef VIRTUAL
#undef CPU
#undef DOORBELL
constexpr ParameterRow unlistedOfConsolidator[] = {
    number("BaseINTID", 0, 0, 0xFFFFFFFF, "The interrupt of the first line."),
    number("itline-count", 16, 1, 1024, "How many lines there are."),
    number("IIDR", 0, 0, 0xFFFFFFFF, "GMSI_IIDR value"),
    flag("has-two-security-states", true, "Interrupts can be Secure."),
};

constexpr ParameterRow ofChecker[] = {
    flag("enable_protocol_checking", true, "Enable/disable the protocol checking."),
    number("cpu_interface_id", 0, 0, 255, "Cpu interface id to which this component is connected"),
};
constexpr ParameterRow unlistedOfTrickbox[] = {number("extended-ppi-count", 64, 0, 64, "Extended private interrupts of each core.")};

using Context = kq::SimulationContext *;
using Name = const std::string &;
using Parameters = const kq::ParameterMap &;

// The fallback serves parameters that may be absent from the map, such as the unlisted ones.
std::uint32_t valueOr(Parameters parameters, const char *name, std::uint32_t otherwise)
{
    return parameters.findNumber(name, otherwise);
}

// The model has to be spelled exactly as in the table of getInterruptUnits(), as the entry found
// is used at once. This may run only when that table is complete; building it merely stores the
// lambdas that lead here.
std::unique_ptr<kq::Component> described(std::unique_ptr<GICv3::LoneUnit> unit, const char *model, Parameters given)
{
    unit->describeAs(std::ranges::find(getInterruptUnits(), model, &TargetInfoPeripheral::getBaseName)->getParts(model, 0).front(), given);
    return unit;
}

}

std::span<const TargetInfoPeripheral> getInterruptUnits()
{
    using namespace GICv3;
    constexpr auto makeConsolidator = [](Context context, Name name, Parameters given) -> std::unique_ptr<kq::Component> {
        const Consolidator::Settings settings{0, valueOr(given, "itline-count", 16), valueOr(given, "BaseINTID", 0)};
        // The mask clears bits 20 to 23 of the given IIDR and keeps the rest: 0x12345678 becomes
        // 0x12045678.
        return described(std::make_unique<LoneConsolidator>(name, context, settings, valueOr(given, "IIDR", 0) & ~0xF00000u, valueOr(given, "has-two-security-states", 1)),
                         "GICv3Consolidator", given);
    };
    constexpr auto makeService = [](Context context, Name name, Parameters given) -> std::unique_ptr<kq::Component> {
        kq::ParameterMap parameters = withControllerDefaults(given);
        // Asks given, not parameters, because a number filled in by the defaults must not count as
        // the platform's choice.
        if (!given.contains("ITS-ID-bits")) // a service by itself isn't limited by the interrupt numbers of a controller
            parameters.set("ITS-ID-bits", 32);
        return described(std::make_unique<LoneTranslationService>(name, context, parameters), "GICv3InterruptTranslationService", given);
    };
    constexpr auto makeChecker = [](Context context, Name name, Parameters given) -> std::unique_ptr<kq::Component> {
        return std::make_unique<ProtocolChecker>(name, context, given.getUint32("cpu_interface_id"), given.getBool("enable_protocol_checking"));
    };
    constexpr auto makeTrickbox = [](Context context, Name name, Parameters given) -> std::unique_ptr<kq::Component> {
        return std::make_unique<TrickboxBreakout>(name, context, valueOr(given, "extended-ppi-count", 64));
    };
    // Static, so the table is built at the first call and the returned span stays valid
    // afterwards.
    static const TargetInfoPeripheral units[] = {
        TargetInfoPeripheral({"GICv3CommsQXBus", "GICv3Comms to QXBus convertor", {}, {},
                              [](Context context, Name name, Parameters) -> std::unique_ptr<kq::Component> { return std::make_unique<CommsBridge>(name, context, CommsBridge::AtController); }}),
        TargetInfoPeripheral({"QXBusGICv3Comms", "QXBus to GICv3Comms convertor", {}, {},
                              [](Context context, Name name, Parameters) -> std::unique_ptr<kq::Component> { return std::make_unique<CommsBridge>(name, context, CommsBridge::AtCores); }}),
        TargetInfoPeripheral({"GICv3Consolidator", "GICv3 Consolidator component", ofConsolidator, unlistedOfConsolidator, makeConsolidator}),
        TargetInfoPeripheral({"GICv3InterruptTranslationService", "GICv3 Interupt Translation service component", getTranslationServiceParameters(), getControllerParameters(), makeService}),
        TargetInfoPeripheral({"GICv3ProtocolChecker", "GICv3 Command Protocol Checker", ofChecker, {}, makeChecker}),
        TargetInfoPeripheral({"GICv3TrickboxBreakout", "GICv3 Trickbox Breakout validation component", {}, unlistedOfTrickbox, makeTrickbox}),
    };
    return units;
}
