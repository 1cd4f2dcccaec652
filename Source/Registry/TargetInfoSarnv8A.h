/*
 * Offers one model of the architecture under any name, with the number of cores as a parameter.
 * Creation first applies the implementation profile to the parameters, then leaves the rest to the
 * base class.
 */
#pragma once

#include "Models/ModelNames.h"
#include "Registry/ImplementationProfile.h"
#include "Registry/TargetInfoV8ABase.h"

// The model that stands for the architecture: its parameters say what it implements, whatever name it is asked for by.
class TargetInfoSarnv8A final : public TargetInfoV8ABase {
public:
    explicit TargetInfoSarnv8A(QorRuvelCluster::CoreFactory makeCore) : TargetInfoV8ABase(makeCore) {}

    std::unique_ptr<kq::Component> create(kq::SimulationContext *context, const std::string &instanceName, kq::ParameterMap &parameters,
                                          const std::string &modelName, std::uint32_t coreCount) const override
    {
        // Has to come before the base's create(), which builds the cluster from this same map.
        applyImplementationProfile(parameters, instanceName);
        return TargetInfoV8ABase::create(context, instanceName, parameters, modelName, coreCount);
    }

private:
    std::string getBaseName() const override { return std::string(sarnV8AModelName); }
    // Sizes 1 to 4 have names of their own, such as the base name with "x4".
    bool hasSize(std::uint32_t cores) const override { return cores <= 4; }
    std::uint32_t getDefaultCores() const override { return 8; }
    bool isBaseName(const std::string &) const override { return true; }
};
