#include "Core/StateRuvel/CoreStateRuvel.h"

#include "Memory/MemoryInterface.h"
#include "Memory/VMSA/MemoryVMSAInterface.h"

// The registers that the core itself writes, as trace tools see them: those of the execution state that it is in afterwards.

namespace {

struct Row {
    const char *name;
    bool isAArch64, isWide;
    std::uint64_t (*read)(CoreStateRuvel &);
};

template <std::uint32_t mode>
std::uint64_t savedStatusOf(CoreStateRuvel &core)
{
    return core.banked.read(mode, BankedRegisters::spsrNumber);
}

template <std::uint64_t (CoreStateRuvel::*member)(std::uint32_t) const, std::uint32_t level>
std::uint64_t ofLevel(CoreStateRuvel &core)
{
    return (core.*member)(level);
}

constexpr Row rows[] = {
    {"ESR_EL1", true, false, ofLevel<&CoreStateRuvel::readEsr, 1>},
    {"ESR_EL2", true, false, ofLevel<&CoreStateRuvel::readEsr, 2>},
    {"ESR_EL3", true, false, ofLevel<&CoreStateRuvel::readEsr, 3>},
    {"SPSR_EL1", true, false, ofLevel<&CoreStateRuvel::readSpsr, 1>},
    {"SPSR_EL2", true, false, ofLevel<&CoreStateRuvel::readSpsr, 2>},
    {"SPSR_EL3", true, false, ofLevel<&CoreStateRuvel::readSpsr, 3>},
    {"ELR_EL1", true, true, ofLevel<&CoreStateRuvel::readElr, 1>},
    {"ELR_EL2", true, true, ofLevel<&CoreStateRuvel::readElr, 2>},
    {"ELR_EL3", true, true, ofLevel<&CoreStateRuvel::readElr, 3>},
    {"FAR_EL1", true, true, ofLevel<&CoreStateRuvel::readFar, 1>},
    {"FAR_EL2", true, true, ofLevel<&CoreStateRuvel::readFar, 2>},
    {"FAR_EL3", true, true, ofLevel<&CoreStateRuvel::readFar, 3>},
    {"HPFAR_EL2", true, true, [](CoreStateRuvel &core) { return core.hpfar; }},
    {"PAR_EL1", true, true, [](CoreStateRuvel &core) { return core.memory->getVMSAInterface()->getPAR64(1); }},

    {"SPSR_svc", false, false, savedStatusOf<SupervisorMode>},
    {"SPSR_irq", false, false, savedStatusOf<IrqMode>},
    {"SPSR_fiq", false, false, savedStatusOf<FiqMode>},
    {"SPSR_abt", false, false, savedStatusOf<AbortMode>},
    {"SPSR_und", false, false, savedStatusOf<UndefinedMode>},
    {"SPSR_mon", false, false, savedStatusOf<MonitorMode>},
    {"SPSR_hyp", false, false, savedStatusOf<HypMode>},
    {"ELR", false, false, [](CoreStateRuvel &core) -> std::uint64_t { return core.banked.elrHyp; }},
    {"DFSR_S", false, false, [](CoreStateRuvel &core) -> std::uint64_t { return core.dfsr[0].low; }},
    {"DFSR_NS", false, false, [](CoreStateRuvel &core) -> std::uint64_t { return core.dfsr[1].low; }},
    {"DFAR_S", false, false, [](CoreStateRuvel &core) -> std::uint64_t { return core.faultAddress[0].low; }},
    {"DFAR_NS", false, false, [](CoreStateRuvel &core) -> std::uint64_t { return core.faultAddress[1].low; }},
    {"IFSR_S", false, false, [](CoreStateRuvel &core) -> std::uint64_t { return core.ifsr[0]; }},
    {"IFSR_NS", false, false, [](CoreStateRuvel &core) -> std::uint64_t { return core.ifsr[1]; }},
    {"IFAR_S", false, false, [](CoreStateRuvel &core) -> std::uint64_t { return core.faultAddress[0].high; }},
    {"IFAR_NS", false, false, [](CoreStateRuvel &core) -> std::uint64_t { return core.faultAddress[1].high; }},
    {"HSR", false, false, [](CoreStateRuvel &core) -> std::uint64_t { return core.hsr.low; }},
    {"HDFAR", false, false, [](CoreStateRuvel &core) -> std::uint64_t { return core.hypFaultAddress.low; }},
    {"HIFAR", false, false, [](CoreStateRuvel &core) -> std::uint64_t { return core.hypFaultAddress.high; }},
    {"HPFAR", false, false, [](CoreStateRuvel &core) -> std::uint64_t { return static_cast<std::uint32_t>(core.hpfar); }},
};

CoreTrace sourceOf(const Row &row)
{
    return row.isWide ? CoreTrace::SysregUpdate64 : CoreTrace::SysregUpdate32;
}

}

void CoreStateRuvel::nameSystemRegisters()
{
    for (std::uint32_t i = 0; i < std::size(rows); ++i)
        (*traces)[sourceOf(rows[i])]->addFieldEnumValue(0, i, rows[i].name);
}

void CoreStateRuvel::rememberRegisters()
{
    if (!traces->isActive(CoreTrace::SysregUpdate32) && !traces->isActive(CoreTrace::SysregUpdate64))
        return;
    for (const Row &row : rows)
        systemRegistersBefore.push_back(row.read(*this));
}

void CoreStateRuvel::reportChangedRegisters()
{
    for (std::uint32_t i = 0; i < systemRegistersBefore.size(); ++i) {
        const Row &row = rows[i];
        const std::uint64_t value = row.read(*this);
        if (row.isAArch64 == aarch64 && value != systemRegistersBefore[i])
            traces->fire(sourceOf(row), i, value, 0, nonSecure != 0);
    }
    systemRegistersBefore.clear();
}
