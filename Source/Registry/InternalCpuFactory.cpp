#include "Registry/InternalCpuFactory.h"

#include "Features/ClusterConfiguration.h"
#include "Framework/Component.h"
#include "Framework/ParameterMap.h"
#include "Registry/ParameterCompletion.h"
#include "Registry/TargetInfoRegistryObject.h"

#include <algorithm>

namespace {

class InternalCpuFactoryImpl final : public InternalCpuFactory {
public:
    explicit InternalCpuFactoryImpl(std::string name) : modelName(std::move(name)), model(TargetInfoRegistry::findByName(modelName))
    {
        if (!model)
            return;
        model->getParameters(entries, modelName, model->matchName(modelName));
    }

    std::uint32_t getParameterCount() const override { return entries.size(); }
    const TargetInfoEntry *getParameter(std::uint32_t index) const override { return index < entries.size() ? entries[index].get() : nullptr; }

    std::uint32_t instantiate(kq::Component **component, kq::SimulationContext *context, const std::string &instanceName,
                              const kq::ParameterMap &hostParameters, std::string *error) override
    {
        if (!model)
            return Success;
        return guarded(error, "Unable to create CPU component", [&] {
            kq::ParameterMap parameters = completeParameters(*model, modelName, hostParameters, instanceName);
            *component = model->create(context, instanceName, parameters).release();
        });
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
    // The model describes as many cores as its name stands for. Further ones that the host asks for have the same defaults.
    void describeFurtherCores(kq::ParameterMap &parameters, std::uint32_t wanted) const
    {
        const auto first = std::ranges::find(entries, "cpu0", [](const auto &entry) { return entry->instanceName; });
        for (std::uint32_t core = coreCount; core < wanted && first != entries.end(); ++core)
            for (const auto &parameter : (*first)->parameters) {
                const std::string name = "cpu" + std::to_string(core) + "." + parameter.name;
                if (parameters.contains(name))
                    continue;
                if (parameter.dataType == zorvane::ParameterType::String)
                    parameters.set(name, parameter.defaultString);
                else
                    parameters.set(name, parameter.defaultValue);
            }
    }

    const std::string modelName;
    const TargetInfoRegistryObject *const model;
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
