#include "Registry/InternalCpuFactory.h"

#include "Framework/Component.h"
#include "Framework/ParameterMap.h"
#include "Registry/CpuProfile.h"
#include "Registry/TargetInfoRegistryObject.h"

namespace {

class InternalCpuFactoryImpl final : public InternalCpuFactory {
public:
    explicit InternalCpuFactoryImpl(std::string name) : modelName(std::move(name)), model(TargetInfoRegistry::findByName(modelName))
    {
        if (!model)
            return;
        coreCount = model->matchName(modelName);
        model->getParameters(entries, modelName, coreCount);
    }

    std::uint32_t getParameterCount() const override { return entries.size(); }
    const TargetInfoEntry *getParameter(std::uint32_t index) const override { return index < entries.size() ? entries[index].get() : nullptr; }

    std::uint32_t instantiate(kq::Component **component, kq::SimulationContext *context, const std::string &instanceName,
                              const kq::ParameterMap &hostParameters, std::string *error) override
    {
        if (!model)
            return Success;
        kq::ParameterMap parameters = hostParameters;
        if (const CpuProfile *profile = model->getProfile()) {
            const CpuProfile::Cores cores{.count = coreCount};
            parameters = profile->translate(hostParameters, cores);
            profile->addValues(parameters, cores, false);
            parameters.set("cpu_profile", profile->getName());
        }
        parameters.set("cpu_type", modelName);
        return guarded(error, "Unable to create CPU component",
                       [&] { *component = model->create(context, instanceName, parameters, modelName, coreCount).release(); });
    }

    // No exception reaches the host.
    template<class Action>
    static std::uint32_t guarded(std::string *error, const char *otherwise, Action action)
    {
        try {
            action();
            return Success;
        } catch (const std::exception &exception) {
            if (error)
                *error = exception.what();
            return Failure;
        } catch (...) {
        }
        if (error)
            *error = otherwise;
        return Failure;
    }

private:
    const std::string modelName;
    const TargetInfoRegistryObject *const model;
    std::uint32_t coreCount = 1;
    TargetInfoEntries entries;
};

} // namespace

std::uint32_t makeCpuFactory(const char *modelName, InternalCpuFactory **factory, std::string *error)
{
    if (!factory) {
        if (error)
            *error = "Invalid input, please provide a destination for the factory handle.";
        return InternalCpuFactory::Failure;
    }
    return InternalCpuFactoryImpl::guarded(error, "Unable to create CPU Factory",
                                           [&] { *factory = new InternalCpuFactoryImpl(modelName ? modelName : ""); });
}
