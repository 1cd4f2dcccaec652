#include "Memory/PMSA/TightlyCoupledMemories.h"

#include "Bus/BusSlave.h"
#include "Bus/QXBusMapper.h"
#include "Framework/Component.h"
#include "Framework/SerializationInterface.h"

#include <algorithm>

TightlyCoupledMemories::TightlyCoupledMemories(kq::Component &owner, const std::string &core, const CoreCacheConfiguration &configuration)
    : configuration(configuration)
    , memories(configuration.memories.size())
{
    for (Way &way : ways) {
        const std::string name = core + (&way == ways ? ".itcm_decoder" : ".dtcm_decoder");
        way.mapper = new qx::QXBusMapper(owner.colonQualifiedName(name), owner.getSimulationContext(), static_cast<std::uint32_t>(1 + memories.size()), {});
        owner.addChild(way.mapper);
        kq::connectPorts(way.mapper->findPort("control"), way.control);
        way.control.remap.addBehaviour<&TightlyCoupledMemories::route>(this);
    }
    for (std::size_t index = 0; index < memories.size(); ++index) {
        Memory &memory = memories[index];
        const std::uint32_t size = memory.size = configuration.memories[index].size;
        if (size == 0)
            continue;
        memory.slave = new qx::BusSlave(owner.colonQualifiedName(core + ".tcm" + std::to_string(index)), owner.getSimulationContext(), size, 3);
        owner.addChild(memory.slave);
        memory.control.connectTo(memory.slave->findPort("control"));
        memory.control.setAccess(0, size, qx::accessType::ReadWrite, qx::accessMode::Memory);
        for (Way &way : ways)
            kq::connectPorts(way.mapper->findPort("qxbus_m", static_cast<std::uint32_t>(1 + index)), memory.slave->findPort("qxbus_s"));
    }
    reset();
}

std::uint32_t TightlyCoupledMemories::route(qx::RemapRequest &request)
{
    constexpr std::uint64_t pageSize = 0x1000;
    request.allowDirectAccess = true;
    for (std::size_t index = 0; index < memories.size(); ++index) {
        const Window &window = memories[index].window;
        const std::uint64_t size = getSize(index), offset = request.address - (window.base & ~(size - 1));
        if (!window.isEnabled || offset >= size)
            continue;
        request.targetPage = offset & ~(pageSize - 1);
        return static_cast<std::uint32_t>(1 + index);
    }
    return 0;
}

void TightlyCoupledMemories::setWindow(std::size_t memory, Window window)
{
    if (memories[memory].window == window)
        return;
    memories[memory].window = window;
    windowsChanged();
}

void TightlyCoupledMemories::setSize(std::size_t memory, std::uint32_t size)
{
    memories[memory].size = std::min(size, configuration.memories[memory].size);
    windowsChanged();
}

void TightlyCoupledMemories::windowsChanged()
{
    for (Way &way : ways)
        way.control.allBusMapChanging();
}

void TightlyCoupledMemories::reset()
{
    for (std::size_t index = 0; index < memories.size(); ++index)
        setWindow(index, {configuration.memories[index].base, configuration.memories[index].isEnabledAtReset});
}

void TightlyCoupledMemories::serialize(cp::SerializationInterface &serializer)
{
    serializer.start_array("tightly_coupled_memories", nullptr);
    for (Memory &memory : memories) {
        serializer.start_object(nullptr);
        serializer.field("size", &memory.size);
        serializer.field("base", &memory.window.base);
        serializer.field("enabled", &memory.window.isEnabled);
        serializer.end_object(nullptr);
    }
    serializer.end_array("tightly_coupled_memories");
    if (!serializer.is_saving())
        windowsChanged();
}
