// The registers with which software finds and enables the tightly coupled memories and the ports of a version 8-R core.

#include "Models/RealTimeRegions.h"

#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Framework/ParameterMap.h"
#include "Memory/PMSA/TightlyCoupledMemories.h"
#include "Memory/VMSA/VMSA.h"
#include "Models/Products/ProductRegisters.h"
#include "Models/RealTimePorts.h"

#include <bit>
#include <string>

static constexpr std::uint64_t forGuest = 1, forHypervisor = 2;

static std::uint64_t sizeField(std::uint32_t size) { return static_cast<std::uint64_t>(std::bit_width(size) - 10) << 2; }

static std::uint64_t timingField(const kq::ParameterMap &core, const std::string &memory)
{
    return (core.getUint64(memory + ".wait") & 3) << 8 | std::uint64_t{core.getBool(memory + ".stretch_clk")} << 10;
}

RealTimeRegions::RealTimeRegions(CoreStateRuvel &core, ProductRegisters &registers, RealTimePorts &ports, const kq::ParameterMap &parameters)
    : core(core)
    , registers(registers)
    , ports(ports)
    , memories(core.memory->getCoupledMemories())
    , timing{timingField(parameters, "tcm.a"), timingField(parameters, "tcm.b")}
{
    constexpr std::string_view ofMovable[] = {"IMP_ATCMREGIONR", "IMP_BTCMREGIONR", "IMP_CTCMREGIONR"}, ofFixed[] = {"IMP_ITCMREGIONR_EL1", "IMP_DTCMREGIONR_EL1"};
    for (std::size_t memory = 0; memories && memory < memories->count(); ++memory) {
        if (memory < std::size(ofMovable))
            serveMemory(ofMovable[memory], memory, true);
        if (memory < std::size(ofFixed))
            serveMemory(ofFixed[memory], memory, false);
    }
    constexpr std::uint64_t wideBaseBits = 0xFFF8000000; // of 64-bit registers, which show addresses in steps of 128 MiB
    serveDevicePort("IMP_PERIHPREGIONR", RealTimePorts::LowLatencyPort, 0xFFFFF000); // the register's name is really spelled so
    serveDevicePort("IMP_LLPPREGIONR_EL1", RealTimePorts::LowLatencyPort, wideBaseBits);
    serveDevicePort("IMP_SPPREGIONR_EL1", RealTimePorts::SharedPort, wideBaseBits);
    serveMemoryPort("IMP_FLASHIFREGIONR", RealTimePorts::Flash);
    serveMemoryPort("IMP_LLRAMREGIONR_EL1", RealTimePorts::FastMemory);
}

void RealTimeRegions::serveMemory(std::string_view name, std::size_t memory, bool isMovable)
{
    registers.serve(name, {.read = [this, memory, isMovable](CoreStateRuvel &) { return isMovable ? readMemory(memory) : readFixedMemory(memory); },
                           .written = [this, memory, isMovable](std::uint64_t value, CoreStateRuvel &) { isMovable ? writeMemory(memory, value) : switchMemory(memory, value); }});
}

std::uint64_t RealTimeRegions::readMemory(std::size_t memory) const
{
    const std::uint32_t size = memories->getSize(memory);
    const TightlyCoupledMemories::Window &window = memories->getWindow(memory);
    return size ? window.base | sizeField(size) | (window.isEnabledForHypervisor ? forHypervisor : 0) | window.isEnabled : 0;
}

// EL1 can change the hypervisor's enable bit, too, unlike for memories with a fixed address and for ports to devices.
void RealTimeRegions::writeMemory(std::size_t memory, std::uint64_t value)
{
    constexpr std::uint32_t lowBits = 0x1FFF;
    if (const std::uint32_t size = memories->getSize(memory))
        memories->setWindow(memory, {static_cast<std::uint32_t>(value) & -size & ~lowBits, (value & forGuest) != 0, (value & forHypervisor) != 0});
}

bool RealTimeRegions::isEnableBitClosedToGuest() const
{
    return core.exceptionLevel < 2 && core.mmu->hasTablesAtEL1();
}

// The register of a memory with a fixed address also shows the memory's timing.
std::uint64_t RealTimeRegions::readFixedMemory(std::size_t memory) const
{
    return (readMemory(memory) | timing[memory]) & ~(isEnableBitClosedToGuest() ? forGuest : 0);
}

// Only a hypervisor changes whether the memory is enabled for itself.
void RealTimeRegions::switchMemory(std::size_t memory, std::uint64_t value)
{
    if (isEnableBitClosedToGuest())
        return;
    TightlyCoupledMemories::Window window = memories->getWindow(memory);
    window.isEnabled = value & forGuest;
    if (core.exceptionLevel == 2)
        window.isEnabledForHypervisor = value & forHypervisor;
    memories->setWindow(memory, window);
}

// Only a hypervisor changes whether a port is enabled for itself.
void RealTimeRegions::serveDevicePort(std::string_view name, unsigned windowNumber, std::uint64_t baseBits)
{
    const auto window = static_cast<RealTimePorts::Window>(windowNumber);
    const auto read = [this, window, baseBits](CoreStateRuvel &) -> std::uint64_t {
        const RealTimePorts::Place &place = ports.getPlace(window);
        const RealTimePorts::Enables &enables = ports.getEnables(window);
        constexpr std::uint32_t largestExact = 0x400000, halfLarge = 0x1000000;
        const bool isCoarse = registers.getProduct().get(&Product::roundsPortSizes) && place.size > largestExact;
        const std::uint64_t size = isCoarse ? (place.size <= halfLarge ? 14 : 15) << 2 : place.size ? sizeField(place.size) : 0;
        return (place.base & baseBits) | size | (enables.hypervisor ? forHypervisor : 0) | enables.guest;
    };
    const auto written = [this, window](std::uint64_t value, CoreStateRuvel &) {
        RealTimePorts::Enables enables = ports.getEnables(window);
        enables.guest = value & forGuest;
        if (core.exceptionLevel == 2)
            enables.hypervisor = value & forHypervisor;
        ports.setEnables(window, enables);
    };
    registers.serve(name, {.read = read, .written = written});
}

void RealTimeRegions::serveMemoryPort(std::string_view name, unsigned windowNumber)
{
    const auto window = static_cast<RealTimePorts::Window>(windowNumber);
    const auto read = [this, window](CoreStateRuvel &) -> std::uint64_t {
        constexpr std::uint32_t usualSize = 0x4000000, usualField = 0x44;
        const RealTimePorts::Place &place = ports.getPlace(window);
        const std::uint64_t size = window == RealTimePorts::FastMemory ? (place.size ? sizeField(place.size) : 0) : place.size == usualSize ? usualField : 0;
        return place.base | ports.getEnables(window).guest | size;
    };
    const auto written = [this, window](std::uint64_t value, CoreStateRuvel &) {
        const bool isEnabled = value & 1;
        ports.setEnables(window, {isEnabled, isEnabled});
    };
    registers.serve(name, {.read = read, .written = written});
}
