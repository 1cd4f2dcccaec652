#include "Core/Performance/BranchRecords.h"
#include "Core/SystemRegisters/Table/RegisterRow.h"

namespace registerTable {

namespace {

using Records = BranchRecords;

SystemRegisterAccessControl *allowed(const RegisterUnits &units) { return units.state.branchRecords->access.get(); }

constexpr Row rows[] = {
    {"BRBCR_EL1", "BRB control register (EL1)", {2, 1, 9, 0, 0}, {el1, fineDebugTrapWhenClear<60>, allowed}, unit<&Records::getControl, &Records::setControl, 1u>, nullptr, {}, true},
    {"BRBFCR_EL1", "BRB function control register", {2, 1, 9, 0, 1}, {el1, fineDebugTrapWhenClear<60>, allowed}, unit<&Records::getFunction, &Records::setFunction>, nullptr, {}, true},
    {"BRBTS_EL1", "BRB timestamp register", {2, 1, 9, 0, 2}, {el1, fineDebugTrapWhenClear<61>, allowed}, unit<&Records::timestamp, &Records::timestamp>},
    {"BRBIDR0_EL1", "BRB ID0 register", {2, 1, 9, 2, 0}, {el1Read, fineDebugReadTrapWhenClear<59>, allowed}, unit<&Records::identification, nullptr>},
    {"BRBCR_EL2", "BRB control register (EL2)", {2, 4, 9, 0, 0}, {el2, allowed}, unit<&Records::getControl, &Records::setControl, 2u>, zeroWithoutEL2, {}, true},
    {"BRBINFINJ_EL1", "BRB information injection register", {2, 1, 9, 1, 0}, {el1, fineDebugTrapWhenClear<61>, allowed},
     unit<&Records::getInjectedInformation, &Records::setInjectedInformation>},
    {"BRBSRCINJ_EL1", "BRB source address injection register", {2, 1, 9, 1, 1}, {el1, fineDebugTrapWhenClear<61>, allowed}, unit<&Records::injectedSource, &Records::injectedSource>},
    {"BRBTGTINJ_EL1", "BRB target address injection register", {2, 1, 9, 1, 2}, {el1, fineDebugTrapWhenClear<61>, allowed}, unit<&Records::injectedTarget, &Records::injectedTarget>},
    {"BRB IALL", "Invalidate all branch records", {1, 1, 7, 2, 4}, {el1Write, fineInstructionTrapWhenClear<56>, allowed}, instruction<&Records::invalidate>},
    {"BRB INJ", "Inject a branch record", {1, 1, 7, 2, 5}, {el1Write, fineInstructionTrapWhenClear<55>, allowed}, instruction<&Records::inject>},
};

template <std::uint32_t number>
void defineRecord(const RegisterUnits &units)
{
    const std::string index = std::to_string(number) + "_EL1";
    constexpr unsigned crm = number % 16, op2 = number / 16 * 4;
    defineRegister("BRBINF" + index, "BRB information register", {2, 1, 8, crm, op2}, {el1Read, fineDebugReadTrapWhenClear<61>, allowed}, unit<&Records::information, nullptr, number>, units);
    defineRegister("BRBSRC" + index, "BRB source address register", {2, 1, 8, crm, op2 + 1}, {el1Read, fineDebugReadTrapWhenClear<61>, allowed}, unit<&Records::source, nullptr, number>, units);
    defineRegister("BRBTGT" + index, "BRB target address register", {2, 1, 8, crm, op2 + 2}, {el1Read, fineDebugReadTrapWhenClear<61>, allowed}, unit<&Records::target, nullptr, number>, units);
}

}

}

void BranchRecords::defineRegisters(const RegisterUnits &units)
{
    using namespace registerTable;
    defineRows(rows, units);
    [&]<std::uint32_t... numbers>(std::integer_sequence<std::uint32_t, numbers...>) {
        (defineRecord<numbers>(units), ...);
    }(std::make_integer_sequence<std::uint32_t, 32>());
}
