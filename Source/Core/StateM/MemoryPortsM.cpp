/*
 * Implements the control registers of the coupled memories, their gates and the peripheral port.
 * Windows and gates belong to the memories object, so their registers are put together from it on
 * each read and passed on to it on writes. The enable bit of the peripheral port is kept here, and
 * onPeripheralChange() tells of its changes.
 */
#include "Core/StateM/MemoryPortsM.h"

#include "Framework/SerializationInterface.h"
#include "Memory/PMSA/TightlyCoupledMemories.h"

#include <bit>
#include <utility>

void MemoryPortsM::reset()
{
    systemControl = activeCaches;
    cacheControl = 0;
    accessModes = {};
    // Goes through the register write so that a change of the enable bit is reported.
    writePeripheralControl(isPeripheralEnabledAtReset);
}

void MemoryPortsM::serialize(cp::SerializationInterface &serializer)
{
    serializer.start_object("memory_ports");
    serializer.field("peripheral_enabled", &isPeripheralEnabled);
    serializer.field("peripheral_enabled_at_reset", &isPeripheralEnabledAtReset);
    serializer.field("mscr", &systemControl);
    serializer.field("cacr", &cacheControl);
    serializer.field("dcadclr", &dataCacheLocation);
    serializer.field("dcaiclr", &instructionCacheLocation);
    arrayField(serializer, "access_modes", accessModes);
    serializer.end_object("memory_ports");
    // Loading sets the enable bit without writePeripheralControl(), so the change has to be
    // reported here.
    if (!serializer.is_saving() && configuration.peripheralBytes)
        onPeripheralChange();
}

std::uint64_t MemoryPortsM::readMemoryControl(const Access &access) const
{
    const std::uint32_t size = memories->getSize(access.index);
    // The size code is the binary logarithm less 9: 32 KiB, or 2 to the power of 15, gives 6. A
    // memory without a size has code 0.
    const std::uint32_t sizeCode = size ? static_cast<std::uint32_t>(std::countr_zero(size)) - 9 : 0;
    const TightlyCoupledMemories::Window &window = memories->getWindow(access.index);
    return window.base | sizeCode << 3 | accessModes[access.index] | window.isEnabled;
}

void MemoryPortsM::writeMemoryControl(std::uint64_t value, const Access &access)
{
    constexpr std::uint32_t modes = 3 << 1;
    accessModes[access.index] = configuration.isVersion8_1 ? 0 : value & modes;
    // Software can't move the window: the base is written back as it was. A memory of size 0 stays
    // disabled.
    memories->setWindow(access.index, {memories->getWindow(access.index).base, (value & 1) && memories->getSize(access.index)});
}

// Needs a memory that has a gate, like the other functions here that use getGate().
std::uint64_t MemoryPortsM::readGateControl(const Access &access) const
{
    return memories->getGate(access.index)->readControl();
}

void MemoryPortsM::writeGateControl(std::uint64_t value, const Access &access)
{
    memories->getGate(access.index)->writeControl(static_cast<std::uint32_t>(value));
}

std::uint64_t MemoryPortsM::readGateConfiguration(const Access &access) const
{
    return memories->getGate(access.index)->readConfiguration();
}

std::uint64_t MemoryPortsM::readBlockOwners(unsigned memory, std::uint32_t word) const
{
    return memories->getGate(memory)->readOwners(word);
}

void MemoryPortsM::writeBlockOwners(unsigned memory, std::uint32_t word, std::uint64_t value)
{
    memories->getGate(memory)->writeOwners(word, static_cast<std::uint32_t>(value));
}

std::uint64_t MemoryPortsM::readPeripheralControl() const
{
    constexpr std::uint32_t smallest = 26; // a port of 64 MiB has code 1
    const std::uint32_t bytes = configuration.peripheralBytes;
    // An enabled port of 512 MiB has code 4 and reads as 9; without a port the register reads as
    // 0.
    return bytes ? (static_cast<std::uint32_t>(std::countr_zero(bytes)) - smallest + 1) << 1 | isPeripheralEnabled : 0;
}

void MemoryPortsM::writePeripheralControl(std::uint64_t value)
{
    const bool enables = value & 1 && configuration.peripheralBytes;
    // The new state is stored before the call, and writing the same state again reports nothing.
    if (std::exchange(isPeripheralEnabled, enables) != enables)
        onPeripheralChange();
}
