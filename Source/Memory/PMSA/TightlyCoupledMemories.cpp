/*
 * Puts one mapper in front of instruction fetches and one in front of data accesses, and has
 * route() choose between the bus and a memory. The choice depends on windows, sizes and injected
 * errors, so methods here that change these report it through windowsChanged(), which tells both
 * mappers and then the listener. Both route() and the duplicated debugger writes find an address
 * in a memory by offsetIn().
 */
#include "Memory/PMSA/TightlyCoupledMemories.h"

#include "Bus/BusSlave.h"
#include "Bus/QXBusMapper.h"
#include "Framework/Component.h"
#include "Framework/SerializedObjects.h"
#include "Memory/VMSA/BusAttributes.h"

#include <algorithm>
#include <cstring>
#include <utility>

// Leads a core's accesses to its tightly coupled memories, or past them to the bus.

TightlyCoupledMemories::TightlyCoupledMemories(kq::Component &owner, const std::string &core, const CoreCacheConfiguration &configuration)
    : configuration(configuration)
    , memories(configuration.memories.size())
{
    // The first way is for instructions and the second for data, as coreSide() and busSide() index
    // them by isData. Port 0 of each mapper is left for the bus.
    for (Way &way : ways) {
        const std::string name = core + (&way == ways ? ".itcm_decoder" : ".dtcm_decoder");
        way.mapper = new qx::QXBusMapper(owner.colonQualifiedName(name), owner.getSimulationContext(), static_cast<std::uint32_t>(1 + memories.size()), {});
        owner.addChild(way.mapper);
        kq::connectPorts(way.mapper->findPort("control"), way.control);
        way.control.remap.addBehaviour<&TightlyCoupledMemories::route>(this);
    }
    for (std::size_t index = 0; index < memories.size(); ++index) {
        Memory &memory = memories[index];
        memory.size = configuration.memories[index].size;
        // The slave gets the largest size, so that setSize() can grow the memory later. With 0 it
        // stays null, and route() never picks the memory, because no offset is below 0.
        const std::uint32_t size = getLargestSize(index);
        if (size == 0)
            continue;
        memory.slave = new qx::BusSlave(owner.colonQualifiedName(core + ".tcm" + std::to_string(index)), owner.getSimulationContext(), size, 3);
        owner.addChild(memory.slave);
        memory.control.connectTo(memory.slave->findPort("control"));
        memory.control.setAccess(0, size, qx::accessType::ReadWrite, qx::accessMode::Memory);
        // Both mappers lead to the same slave, so that fetches see what data accesses wrote. The
        // port's number is what route() returns for this memory.
        for (Way &way : ways)
            kq::connectPorts(way.mapper->findPort("qxbus_m", static_cast<std::uint32_t>(1 + index)), memory.slave->findPort("qxbus_s"));
    }
    // Comes last, because setWindow() announces changes through the controls connected above.
    reset();
}

// The base is rounded down to a multiple of the size, which has to be a power of two for this
// mask. With base 0x20001000 and size 0x8000 the window starts at 0x20000000, and address
// 0x20000010 gives 0x10. An address below the start wraps to a huge offset, so that one comparison
// with the size is enough for callers.
std::uint64_t TightlyCoupledMemories::offsetIn(std::size_t memory, std::uint64_t address) const
{
    return (address & ~std::uint64_t{alias}) - (memories[memory].window.base & ~(std::uint64_t{getSize(memory)} - 1));
}

// Goes by size alone and doesn't look at the enable flags. After the copy the write continues to
// the bus, which route() chose for it.
qx::Tx_Result TightlyCoupledMemories::Duplicator::interceptWrite(std::uint64_t address, qx::TransactionRecord &record, Continuation &next)
{
    const std::uint64_t bytes = record.beatSize() * record.count;
    for (std::size_t index = 0; index < memories.count(); ++index)
        if (const std::uint64_t offset = memories.offsetIn(index, address); offset < memories.getSize(index))
            std::memcpy(memories.contents(index).getWriteStorage(offset, nullptr), record.data, bytes);
    return next.forward(address, record);
}

// Tells the mapper of the core's accesses where one goes: 0 for the bus, or 1 + the number of a memory.
std::uint32_t TightlyCoupledMemories::route(qx::RemapRequest &request)
{
    constexpr std::uint64_t pageSize = 0x1000;
    const bool isHypervisor = AccessContext::of(request.attributes.userWord).exceptionLevel == 2;
    request.allowDirectAccess = true;
    if (areHiddenFromGuests && !isHypervisor)
        return 0;
    // The lowest number wins where windows overlap.
    for (std::size_t index = 0; index < memories.size(); ++index) {
        const Window &window = memories[index].window;
        // The core can only map whole pages, so that it never reaches a memory smaller than a page.
        const std::uint64_t size = getSize(index) & ~(pageSize - 1), offset = offsetIn(index, request.address);
        // Has to stand before the test of the enable flags, which would skip a disabled memory.
        if (duplicator && offset < size && !request.isRead && request.attributes.attributes & qx::MemoryAttributes::Debug) {
            request.intermediary = duplicator.get();
            return 0;
        }
        if (!(isHypervisor ? window.isEnabledForHypervisor : window.isEnabled) || offset >= size)
            continue;
        // An error that isn't fatal is reported in there, and the access goes on.
        if (failsAt(index, offset))
            return qx::QXBusMapperControl::refuse;
        // The slave counts from its own start: offset 0x1234 gives page 0x1000.
        request.targetPage = offset & ~(pageSize - 1);
        request.attributes.attributes &= ~std::uint32_t{qx::MemoryAttributes::Exclusive}; // the core's local monitor is enough
        request.keepsAttributes = true;
        if (CoupledMemoryGate *const gate = getGate(index); gate && gate->isNeeded())
            gate->interpose(request, CoupledMemoryGate::OfCore);
        return static_cast<std::uint32_t>(1 + index);
    }
    return 0;
}

// The gate is made for the memory's present size and replaces an earlier one, whose references
// then dangle. Its changes count as changed windows, because route() asks isNeeded() before it
// interposes the gate.
CoupledMemoryGate &TightlyCoupledMemories::addGate(std::size_t memory, const std::string &traceName, std::uint32_t blockBytes)
{
    memories[memory].gate = std::make_unique<CoupledMemoryGate>(traceName, getSize(memory), blockBytes);
    memories[memory].gate->onChange = [this] { windowsChanged(); };
    return *getGate(memory);
}

void TightlyCoupledMemories::setWindow(std::size_t memory, Window window)
{
    // An equal window ends here, so that nobody is told of a change that didn't happen.
    if (memories[memory].window == window)
        return;
    memories[memory].window = window;
    windowsChanged();
}

void TightlyCoupledMemories::hideFromGuests(bool areHidden)
{
    if (std::exchange(areHiddenFromGuests, areHidden) != areHidden)
        windowsChanged();
}

std::uint32_t TightlyCoupledMemories::getLargestSize(std::size_t memory) const
{
    return std::max(configuration.memories[memory].size, configuration.memories[memory].largestSize);
}

void TightlyCoupledMemories::setSize(std::size_t memory, std::uint32_t size)
{
    // The slave has no room for more: asking for 0x20000 where 0x10000 is the largest size gives
    // 0x10000.
    memories[memory].size = std::min(size, getLargestSize(memory));
    windowsChanged();
}

void TightlyCoupledMemories::windowsChanged()
{
    for (Way &way : ways)
        way.control.allBusMapChanging();
    if (onWindowChange)
        onWindowChange();
}

bool TightlyCoupledMemories::setErrors(std::size_t memory, std::uint64_t offset, std::uint64_t length, qx::ErrorRanges::Error error)
{
    const std::uint64_t size = getLargestSize(memory);
    // The first test keeps size - offset from wrapping, and the second avoids the sum offset +
    // length, which could overflow. In 0x1000 bytes, offset 0xF00 allows a length of 0x100 but not
    // 0x101.
    if (offset >= size || length > size - offset)
        return false;
    memories[memory].errors.set(offset, length, error);
    windowsChanged();
    return true;
}

bool TightlyCoupledMemories::failsAt(std::size_t memory, std::uint64_t offset) const
{
    const auto error = memories[memory].errors.at(offset);
    const bool isFatal = error == qx::ErrorRanges::Uncorrectable;
    // Without a listener an error goes unreported, but an uncorrectable one still fails the
    // access.
    if (error != qx::ErrorRanges::None && onError)
        onError(isFatal);
    return isFatal;
}

void TightlyCoupledMemories::clearErrors(std::size_t memory)
{
    memories[memory].errors.clear();
    windowsChanged();
}

// Brings back windows and gates only. Sizes and injected errors survive a reset.
void TightlyCoupledMemories::reset()
{
    for (std::size_t index = 0; index < memories.size(); ++index) {
        const CoreCacheConfiguration::CoupledMemory &memory = configuration.memories[index];
        setWindow(index, {memory.base, memory.isEnabledAtReset, memory.isEnabledAtReset});
        if (CoupledMemoryGate *const gate = getGate(index))
            gate->reset();
    }
}

// MemoryView saves the contents.
void TightlyCoupledMemories::serialize(cp::SerializationInterface &serializer)
{
    objectsField(serializer, "tightly_coupled_memories", memories, [&](Memory &memory) {
        serializer.field("size", &memory.size);
        serializer.field("base", &memory.window.base);
        serializer.field("enabled", &memory.window.isEnabled);
        serializer.field("enabled_el2", &memory.window.isEnabledForHypervisor);
        if (memory.gate)
            memory.gate->serialize(serializer);
        memory.errors.serialize("errors", serializer);
    });
    // Loading wrote the windows directly, past setWindow(), so the change is announced here once
    // for all memories.
    if (!serializer.is_saving())
        windowsChanged();
}
