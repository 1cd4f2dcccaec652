#include "Registry/ComponentFactory.h"

#include "Framework/ClockDivider.h"
#include "Framework/ClockTimer.h"
#include "Framework/MasterClock.h"
#include "Framework/ParameterMap.h"
#include "Registry/ParameterCompletion.h"

#include <iterator>

namespace kq {

namespace {

// For components without parameters.
template<class Made>
class PlainFactory final : public ComponentFactory {
    std::unique_ptr<Component> create(const std::string &instanceName, SimulationContext *context, const ParameterMap &) const override
    {
        return std::make_unique<Made>(instanceName, context);
    }
};

class ClockDividerFactory final : public ComponentFactory {
public:
    ClockDividerFactory()
    {
        descriptions.emplace_back(ModelPart{
            {"ClockDivider", "",
             "A ClockDivider is a library component that takes a ClockSignal on its input port (which could come from the output of a "
             "MasterClock, or from another ClockDivider), and generates a new ClockSignal on its output port, representing a clock "
             "frequency that is related to the input clock by the ratio of the multiply and divide parameters.",
             "Peripheral"},
            "",
            {std::begin(rows), std::end(rows)}});
    }

    std::unique_ptr<Component> create(const std::string &instanceName, SimulationContext *context, const ParameterMap &parameters) const override
    {
        ParameterCompletion completion(instanceName, parameters, nullptr);
        completion.add("", rows);
        return std::make_unique<ClockDivider>(instanceName, context, completion.parameters.getUint64("mul"), completion.parameters.getUint64("div"));
    }

private:
    static constexpr ParameterRow rows[] = {
        number("mul", 1, 0, -1, "Clock Rate Multiplier. This parameter is not exposed via Oski and can only be set in Dranth"),
        number("div", 1, 0, -1, "Clock Rate Divider. This parameter is not exposed via Oski and can only be set in Dranth"),
    };
};

} // namespace

const TargetInfoEntry *ComponentFactory::getDescription(std::uint32_t index) const
{
    return index < descriptions.size() ? &descriptions[index] : nullptr;
}

const TargetInfoEntry *ComponentFactory::findDescription(const std::string &name) const
{
    for (const auto &description : descriptions)
        if (description.instanceName == name)
            return &description;
    return nullptr;
}

std::unique_ptr<ComponentFactory> makeMasterClockFactory()
{
    return std::make_unique<PlainFactory<MasterClock>>();
}

std::unique_ptr<ComponentFactory> makeClockDividerFactory()
{
    return std::make_unique<ClockDividerFactory>();
}

std::unique_ptr<ComponentFactory> makeClockTimerFactory()
{
    return std::make_unique<PlainFactory<ClockTimer>>();
}

} // namespace kq
