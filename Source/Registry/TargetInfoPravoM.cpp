#include "Registry/TargetInfoPravoM.h"

#include "Core/Component/Core.h"
#include "Framework/ParameterMap.h"
#include "Registry/ParameterRow.h"

#include <algorithm>
#include <vector>

namespace {

using Info = TargetInfoPravoM;

constexpr std::uint32_t version6 = Info::Odmar | Info::Opsel | Info::Prusk, version7 = Info::Orvik | Info::Puvel;
constexpr std::uint32_t every = version6 | version7, configurable6 = Info::Opsel | Info::Prusk;

constexpr struct {
    std::uint32_t models;
    ParameterRow row;
} parameterRows[] = {
    {every, flag("semihosting-enable", true, "Serve semihosting calls.")},
    {every, number("semihosting-Kesto_SVC", 171, 0, 255, "Immediate of the breakpoint instruction that makes a semihosting call.")},
    {every, text("semihosting-cmd_line", "", "Command line of the program.")},
    {every, number("semihosting-heap_base", 0, 0, 0xFFFFFFFF, "Where the program's heap begins.")},
    {every, number("semihosting-heap_limit", 0x10700000, 0, 0xFFFFFFFF, "Where the program's heap ends.")},
    {every, number("semihosting-stack_base", 0x10700000, 0, 0xFFFFFFFF, "Where the program's stack begins.")},
    {every, number("semihosting-stack_limit", 0x10800000, 0, 0xFFFFFFFF, "Where the program's stack ends.")},
    {every, text("semihosting-cwd", "", "Directory in which the program opens files.")},
    {every, flag("semihosting-prefix", false, "Begin each line of the console with the name of the core.")},
    {version7, number("NUM_MPU_REGION", 8, 0, 8, "Regions of the memory protection unit.")},
    {configurable6, number("NUM_MPU_REGION", 0, 0, 8, "Regions of the memory protection unit.")},
    {version7, number("LVL_WIDTH", 3, 3, 8, "Bits of a priority.")},
    {version7, flag("BB_PRESENT", true, "Bits of SRAM and peripherals can be accessed as words.")},
    {every, number("min_sync_level", 0, 0, 3, "force minimum syncLevel (0=off=default,1=syncState,2=postInsnIO,3=postInsnAll)", RunTime)},
    {every, number("cpi_mul", 1, 1, 0x7FFFFFFF, "Cycles for each instruction, times cpi_div.", RunTime)},
    {every, number("cpi_div", 1, 1, 0x7FFFFFFF, "Divides cpi_mul.", RunTime)},
    {every, number("master_id", 0, 0, 0xFFFFFFFF, "By which the bus knows the core.")},
    {configurable6, flag("VTOR", true, "The vector table can be moved.")},
    {configurable6, flag("USER", true, "Code can run without privileges.")},
    {version6, flag("SYST", true, "There is a system tick timer.")},
    {configurable6, number("IRQDIS", 0, 0, 0xFFFFFFFF, "IRQ line disable mask. Bit n of this 32-bit parameter disables IRQ[n]")},
};

constexpr std::uint32_t vectorTableMask = 0xFFFFFF80;

}

void TargetInfoPravoM::getParameters(TargetInfoEntries &entries, const std::string &, std::uint32_t) const
{
    std::vector<OskiParameter> parameters;
    for (const auto &[models, row] : parameterRows)
        if (models & facts.model)
            parameters.push_back(makeParameter(row));
    parameters.push_back(makeParameter(number("NUM_IRQ", facts.defaultInterrupts, facts.fewestInterrupts, facts.mostInterrupts, "External interrupts.")));
    std::vector<const OskiParameter *> rows;
    for (const OskiParameter &parameter : parameters)
        rows.push_back(&parameter);
    const ComponentDescription component{facts.name, "", facts.description, "Core", true};
    entries.push_back(std::make_unique<TargetInfoEntry>(component, "", rows));
}

MProfileFeatures TargetInfoPravoM::readFeatures(const kq::ParameterMap &parameters) const
{
    const bool isVersion7 = facts.model & version7;
    MProfileFeatures features;
    features.interruptCount = parameters.getUint32("NUM_IRQ", facts.defaultInterrupts);
    features.cpuid = facts.cpuid;
    if (isVersion7) {
        constexpr std::uint32_t revision = 2 << 20;
        features.priorityBits = parameters.getUint32("LVL_WIDTH", 3);
        features.protectedRegions = parameters.getUint32("NUM_MPU_REGION", 8) & 8; // all or none
        features.hasBitBand = parameters.getBool("BB_PRESENT", true);
        features.vectorTableMask = vectorTableMask;
        features.auxiliaryControlMask = facts.model == Orvik ? 7 : 5;
        features.configurationMask = 0x31B;
        features.peripheralId = 0xBB000 | (facts.model == Orvik ? revision : 0);
        features.popsAddressFirst = true;
        features.featureRegisters = {0x30, 0x200, 1 << 20, 0, 0x00100030, 0, 0x01000000, 0, 0x01101110, 0x02111000, 0x21112231, 0x01111110, 0x01310132, 0};
        return features;
    }
    features.protectedRegions = parameters.getUint32("NUM_MPU_REGION", 0) & 8;
    features.disabledInterrupts = parameters.getUint32("IRQDIS", 0);
    features.hasSysTick = parameters.getBool("SYST", true);
    features.hasUnprivileged = facts.model != Odmar && parameters.getBool("USER", true);
    features.vectorTableMask = facts.model != Odmar && parameters.getBool("VTOR", true) ? vectorTableMask : 0;
    features.auxiliaryControlMask = 5;
    features.peripheralId = 0xBB000;
    return features;
}

std::unique_ptr<kq::Component> TargetInfoPravoM::create(kq::SimulationContext *context, const std::string &instanceName, kq::ParameterMap &parameters,
                                                        const std::string &, std::uint32_t) const
{
    return std::make_unique<QorSarnv7M>(instanceName, context, parameters, readFeatures(parameters), facts.architectureVersion, makeCore);
}

std::span<const TargetInfoRegistryObject *const> getMProfileModels()
{
    static const TargetInfoPravoM models[] = {
        {{TargetInfoPravoM::Odmar, "QOR_Pravo-Odmar", "QOR PRAVOODMAR JX model", 1, 32, 32, 60, 0x410CC200}, Core::create},
        {{TargetInfoPravoM::Opsel, "QOR_Pravo-Opsel", "QOR PRAVOOPSEL JX model", 0, 32, 32, 60, 0x410CC601}, Core::create},
        {{TargetInfoPravoM::Orvik, "QOR_Pravo-Orvik", "QOR PRAVOORVIK JX model", 1, 240, 16, 70, 0x412FC231}, Core::create},
        {{TargetInfoPravoM::Prusk, "QOR_Prusk", "QOR Prusk JX model", 0, 32, 32, 60, 0x410CC300}, Core::create},
        {{TargetInfoPravoM::Puvel, "QOR_Puvel", "QOR Puvel JX model", 1, 240, 16, 70, 0x410FC331}, Core::create},
    };
    static const auto all = [] {
        std::vector<const TargetInfoRegistryObject *> list;
        for (const TargetInfoPravoM &model : models)
            list.push_back(&model);
        return list;
    }();
    return all;
}
