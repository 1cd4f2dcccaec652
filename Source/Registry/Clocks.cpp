#include "Framework/ClockDivider.h"
#include "Framework/ClockTimer.h"
#include "Framework/MasterClock.h"
#include "Framework/ParameterMap.h"
#include "Registry/ParameterRow.h"
#include "Registry/TargetInfoPeripheral.h"

static constexpr ParameterRow rateRows[] = {
    number("mul", 1, 0, -1, "Clock Rate Multiplier. This parameter is not exposed via Oski and can only be set in Dranth"),
    number("div", 1, 0, -1, "Clock Rate Divider. This parameter is not exposed via Oski and can only be set in Dranth"),
};

std::span<const TargetInfoPeripheral> getClocks()
{
    using Made = std::unique_ptr<kq::Component>;
    static const TargetInfoPeripheral clocks[] = {
        TargetInfoPeripheral({"MasterClock", "A clock of 1 Hz from which others are made", {}, {}, [](kq::SimulationContext *context, const std::string &name, const kq::ParameterMap &) -> Made {
            return std::make_unique<kq::MasterClock>(name, context);
        }}),
        TargetInfoPeripheral({"ClockDivider",
                              "A ClockDivider is a library component that takes a ClockSignal on its input port (which could come from the output of a "
                              "MasterClock, or from another ClockDivider), and generates a new ClockSignal on its output port, representing a clock "
                              "frequency that is related to the input clock by the ratio of the multiply and divide parameters.",
                              rateRows, {}, [](kq::SimulationContext *context, const std::string &name, const kq::ParameterMap &parameters) -> Made {
            return std::make_unique<kq::ClockDivider>(name, context, parameters.getUint64("mul"), parameters.getUint64("div"));
        }}),
        TargetInfoPeripheral({"ClockTimer", "Tells its owner when a number of ticks of a clock has passed", {}, {}, [](kq::SimulationContext *context, const std::string &name, const kq::ParameterMap &) -> Made {
            return std::make_unique<kq::ClockTimer>(name, context);
        }}),
    };
    return clocks;
}
