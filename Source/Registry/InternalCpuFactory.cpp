#include "Registry/InternalCpuFactory.h"

#include "Framework/Component.h"
#include "Framework/ComponentTrace.h"
#include "Framework/ParameterMap.h"
#include "Framework/RequestedList.h"
#include "Framework/TracePrinter.h"
#include "Registry/ParameterCompletion.h"
#include "Registry/TargetInfoRegistryObject.h"

#include <map>
#include <mutex>
#include <set>

namespace {

// Describes one model to the host, and creates components of it. An unknown name also gives a factory, but one without parts, which creates
// nothing.
class InternalCpuFactoryImpl final : public InternalCpuFactory {
public:
    explicit InternalCpuFactoryImpl(std::string name) : modelName(std::move(name)), model(TargetInfoRegistry::findByName(modelName))
    {
        if (!model)
            return;
        parts = model->getParts(modelName, model->matchName(modelName));
    }

    const ModelParts &getParts() const override { return parts; }
    ModelParts getBuiltParts(const kq::ParameterMap &parameters) const override
    {
        return model ? model->getBuiltParts(modelName, model->matchName(modelName), parameters) : ModelParts{};
    }
    // For hosts, a "parameter" is a part of the model, such as a core, with all that can be set for it.
    std::uint32_t getParameterCount() const override { return parts.size(); }
    const TargetInfoEntry *getParameter(std::uint32_t index) const override
    {
        if (index >= parts.size())
            return nullptr;
        // Hosts use these records even after the factory is deleted, so they are kept for the rest of the process.
        static std::mutex access;
        static std::map<std::pair<std::string, std::uint32_t>, TargetInfoEntry> records;
        const std::lock_guard lock(access);
        return &records.try_emplace({modelName, index}, parts[index]).first->second;
    }

    std::uint32_t instantiate(kq::Component **component, kq::SimulationContext *context, const std::string &instanceName,
                              const kq::ParameterMap &hostParameters, std::string *error) override
    {
        if (!model) {
            if (error)
                *error = "there is no model '" + modelName + "'";
            return Success;
        }
        return guarded(error, "Unable to create CPU component", [&] {
            kq::ParameterMap parameters = completeParameters(*model, modelName, hostParameters, instanceName);
            *component = model->create(context, instanceName, parameters).release();
            for (const std::string &name : findLeftOut(*model, hostParameters, parameters))
                (*component)->message("the model doesn't offer the parameter '" + name + "', which stays " + parameters.valueOrEmpty(name), kq::Component::Warning);
            if (kq::TracePrinter::wanted())
                beginPrinting(**component);
        });
    }

    // Starts trace sources that print their events. That has to wait until the component is complete.
    static void beginPrinting(kq::Component &component)
    {
        kq::OskiMap interfaces;
        component.control.populateOskiMap(interfaces, "");
        std::set<zorvane::CAInterface *> begun;
        for (const auto &[name, interface] : interfaces)
            if (zorvane::CAInterface *const traces = interface->ObtainInterface("kq.ComponentTrace", 0, nullptr); traces && begun.insert(traces).second)
                dynamic_cast<kq::ComponentTrace &>(*traces).beginPrinting();
    }

    // Exceptions must not reach the host: they become a status and a text.
    template<class Action>
    static std::uint32_t guarded(std::string *error, const char *otherwise, Action action)
    {
        try {
            action();
            return Success;
        } catch (const kq::RequestedList &list) { // The host has asked for a list of possible values, and gets no component.
            if (error)
                *error = list.what();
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
    ModelParts parts;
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
