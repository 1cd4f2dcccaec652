#include "Models/AuxiliaryRegisters.h"

#include "Core/SystemRegisters/Table/RegisterRow.h"
#include "Framework/SerializationInterface.h"

using namespace registerTable;

template <std::uint64_t AuxiliaryRegisters::*value>
std::shared_ptr<RuvelSystemRegister> AuxiliaryRegisters::auxiliaryControl(SystemRegisterAccessList access, const RegisterUnits &units)
{
    return units.features.hasActlr2 ? unit<value, value>(std::move(access), units)
                                    : unit<&AuxiliaryRegisters::readHalf<value>, &AuxiliaryRegisters::writeHalf<value>>(std::move(access), units);
}

void AuxiliaryRegisters::defineRegisters(const RegisterUnits &units)
{
    static constexpr Row rows[] = {
        {"REVIDR_EL1", "Revision ID", {3, 0, 0, 0, 6}, {idTrap, el1Read, tid1, fineReadTrap<28>}, unit<&AuxiliaryRegisters::revision, nullptr>},
        {"ACTLR_EL1", "Auxiliary Control EL1", {3, 0, 1, 0, 1}, {el1, tacr}, auxiliaryControl<&AuxiliaryRegisters::actlrEl1>},
        {"ACTLR_EL2", "Auxiliary Control EL2", {3, 4, 1, 0, 1}, {el2}, auxiliaryControl<&AuxiliaryRegisters::actlrEl2>, zeroWithoutEL2},
        {"ACTLR_EL3", "Auxiliary Control EL3", {3, 6, 1, 0, 1}, {el3}, auxiliaryControl<&AuxiliaryRegisters::actlrEl3>, hasEL3},
    };
    defineRows(rows, units);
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
