#include "Host/MachineCheckpoint.h"

#include "Debug/Checkpoint/WenxStreamInterface.h"
#include "Host/Scheduler.h"
#include "Host/TraceListener.h"

#include <algorithm>
#include <optional>
#include <stdexcept>
#include <vector>

namespace host {

MachineCheckpoint::MachineCheckpoint(std::string directory, const Parts &parts)
    : BaseCheckpoint(parts.registry)
    , directory(std::move(directory))
    , parts(parts)
{
}

void MachineCheckpoint::doCheckpoint(cp::StreamInterface &, bool isSaving)
{
    cp::SerializationInterface &root = *openStream("root");
    serializeNames(root);
    // The time is restored first, as components set their timers relative to it.
    parts.scheduler.serializeTime(root);
    forEachPart([isSaving](cp::CheckpointInterface &part, cp::StreamInterface *streams) { return isSaving ? part.save(streams) : part.restore(streams); });
    // Restored components have set their timers, but only the agenda has the exact times and the order.
    parts.scheduler.serializeAgenda(root);
}

void MachineCheckpoint::openAll()
{
    cp::SerializationInterface &root = *openStream("root");
    // Of other checkpoints than those of BaseCheckpoint, only restoring them shows whether they fit.
    forEachPart([](cp::CheckpointInterface &part, cp::StreamInterface *streams) {
        auto *const comparable = dynamic_cast<BaseCheckpoint *>(&part);
        return !comparable || comparable->fits(streams);
    });
    serializeNames(root); // last, since the components say better what is wrong
}

static cp::CheckpointInterface *findCheckpoint(zorvane::CAInterface &component)
{
    auto *const itself = dynamic_cast<cp::CheckpointInterface *>(&component);
    return itself ? itself : dynamic_cast<cp::CheckpointInterface *>(component.ObtainInterface("CheckpointInterface0", 0, nullptr));
}

// Nothing else would notice that the platform lacks a component that was saved.
void MachineCheckpoint::serializeNames(cp::SerializationInterface &root)
{
    std::vector<std::string> names;
    for (const auto &[name, interface] : parts.components)
        if (findCheckpoint(*interface))
            names.push_back(name);
    if (!root.has("components")) // older checkpoints don't
        return;
    const std::vector<std::string> known = names;
    cp::elementsField<std::string>(root, "components", names, [&](std::string &name) {
        root.field(nullptr, &name);
        if (std::ranges::find(known, name) == known.end())
            throw std::runtime_error("it has the state of " + name + ", which the platform lacks");
    });
}

void MachineCheckpoint::forEachPart(const std::function<bool(cp::CheckpointInterface &part, cp::StreamInterface *streams)> &operation)
{
    const auto perform = [&](cp::CheckpointInterface &part, const std::string &name) {
        std::optional<TraceListener> listener;
        if (auto *const traces = dynamic_cast<Vrex::v1::ComponentTraceInterface *>(part.ObtainInterface("ComponentTraceInterface1", 0, nullptr)))
            if (auto *const source = traces->FindTraceSource("CHECKPOINT_MESSAGE"))
                listener.emplace(*source, [&](const TraceEvent &event) { message((name + ": " + event.text("message")).c_str()); });
        wenx::WenxStreamInterface streams(directory, name);
        if (!operation(part, &streams))
            throw std::runtime_error("the checkpoint of " + name + " has failed");
    };
    for (const auto &[name, interface] : parts.components) {
        cp::CheckpointInterface *const part = findCheckpoint(*interface);
        if (!part)
            continue;
        if (name == "platform" || name == "ram")
            throw std::runtime_error("the component " + name + " needs another name: the platform has files of this one");
        perform(*part, name);
    }
    perform(parts.memory, "ram");
}

} // namespace host
