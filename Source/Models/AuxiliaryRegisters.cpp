#include "Models/AuxiliaryRegisters.h"

#include "Core/StateAR/CoreStateAR.h"
#include "Core/StateAR/LevelAccessControls.h"
#include "Core/SystemRegisters/RegisterTable.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Core/SystemRegisters/SystemRegisterTemplates.h"
#include "Core/SystemRegisters/Table/RegisterRow.h"
#include "Features/CoreFeatures.h"
#include "Framework/SerializationInterface.h"

template <std::uint64_t AuxiliaryRegisters::*value>
std::shared_ptr<SystemRegister64> AuxiliaryRegisters::auxiliaryControl(SystemRegisterAccessList access, bool isWide)
{
    constexpr auto read = [](void *registers) { return static_cast<AuxiliaryRegisters *>(registers)->*value; };
    if (isWide)
        return std::make_shared<UnitRegister64>(std::move(access), 64, this, read,
                                                           [](void *registers, std::uint64_t written) { static_cast<AuxiliaryRegisters *>(registers)->*value = written; });
    return std::make_shared<UnitRegister64>(
        std::move(access), 32, this, read, [](void *registers, std::uint64_t written) { static_cast<AuxiliaryRegisters *>(registers)->*value = static_cast<std::uint32_t>(written); });
}

void AuxiliaryRegisters::defineRegisters(const RegisterUnits &units)
{
    const SharedAccessControls &levels = units.registers.controls();
    const bool isWide = units.features.hasActlr2;
    const auto define = [&](const char *name, const char *description, SysRegEncoding encoding, std::shared_ptr<SystemRegister64> reg) {
        units.registers.addSystemRegister64(name, description, encoding.key(), std::move(reg));
    };

    define("REVIDR_EL1", "Revision ID", {3, 0, 0, 0, 6},
           simpleRegister<&AuxiliaryRegisters::readREVIDREl1>({units.state.accessControls().identificationTrap.get(), levels.readOnlyFromEL1.get(), registerTable::tid1(units), registerTable::fineReadTrap<28>(units)}, this));
    define("ACTLR_EL1", "Auxiliary Control EL1", {3, 0, 1, 0, 1},
           auxiliaryControl<&AuxiliaryRegisters::actlrEl1>({levels.rwFromEL1.get(), registerTable::tacr(units)}, isWide));
    if (units.features.hasEL2)
        define("ACTLR_EL2", "Auxiliary Control EL2", {3, 4, 1, 0, 1},
               auxiliaryControl<&AuxiliaryRegisters::actlrEl2>({units.state.accessControls().rwFromEL2.get()}, isWide));
    else
        define("ACTLR_EL2", "Auxiliary Control EL2", {3, 4, 1, 0, 1},
               std::make_shared<ConstantRegister64>(SystemRegisterAccessList{units.state.accessControls().rwFromEL2.get()}, 0));
    if (units.features.hasEL3)
        define("ACTLR_EL3", "Auxiliary Control EL3", {3, 6, 1, 0, 1},
               auxiliaryControl<&AuxiliaryRegisters::actlrEl3>({levels.rwFromEL3.get()}, isWide));
}

void AuxiliaryRegisters::reset(bool)
{
    actlrEl1 = actlrEl2 = actlrEl3 = 0;
}

void AuxiliaryRegisters::serialize(cp::SerializationInterface &serializer)
{
    serializer.field("actlr_el1", &actlrEl1);
    serializer.field("actlr_el2", &actlrEl2);
    serializer.field("actlr_el3", &actlrEl3);
}
