#include "Host/MachineCheckpoint.h"

#include "Debug/Checkpoint/WenxStreamInterface.h"
#include "Host/Scheduler.h"
#include "Host/TraceListener.h"

#include <optional>
#include <stdexcept>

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
    // Components count from the present time on.
    parts.scheduler.serializeTime(root);
    for (const auto &[name, interface] : parts.components)
        if (auto *const component = dynamic_cast<cp::CheckpointInterface *>(interface->ObtainInterface("CheckpointInterface0", 0, nullptr)))
            transfer(*component, name, isSaving);
    transfer(parts.memory, "ram", isSaving);
    // Restored components have set their timers. This is the time to the tick, and the order.
    parts.scheduler.serializeAgenda(root);
}

void MachineCheckpoint::transfer(cp::CheckpointInterface &component, const std::string &name, bool isSaving)
{
    std::optional<TraceListener> listener;
    if (auto *const traces = dynamic_cast<Vrex::v1::ComponentTraceInterface *>(component.ObtainInterface("ComponentTraceInterface1", 0, nullptr)))
        if (auto *const source = traces->FindTraceSource("CHECKPOINT_MESSAGE"))
            listener.emplace(*source, [&](const TraceEvent &event) { message((name + ": " + event.text("message")).c_str()); });
    wenx::WenxStreamInterface streams(directory, name);
    if (!(isSaving ? component.save(&streams) : component.restore(&streams)))
        throw std::runtime_error("the checkpoint of " + name + " has failed");
}

} // namespace host
