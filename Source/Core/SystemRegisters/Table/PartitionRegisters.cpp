#include "Core/StateRuvel/MemoryPartitions.h"
#include "Core/SystemRegisters/Table/RegisterRow.h"

namespace registerTable {

namespace {

using Partitions = MemoryPartitions;

template <auto member>
SystemRegisterAccessControl *partitionRule(const RegisterUnits &units)
{
    return (unitOf<Partitions>(units).*member).get();
}

constexpr Rule *monitors = partitionRule<&Partitions::monitors>, *ofVirtualIds = partitionRule<&Partitions::ofVirtualIds>;

bool hasOnlyEL3(const CoreFeatures &features) { return features.hasEL3 && !features.hasEL2; }

constexpr Row rows[] = {
    {"MPAM3_EL3", "MPAM Context for EL3", {3, 6, 10, 5, 0}, {el3}, unit<&Partitions::readContext, &Partitions::writeContext, 3u>, hasEL3},
    {"MPAM2_EL2", "MPAM Context for EL2", {3, 4, 10, 5, 0}, {el2, monitors}, unit<&Partitions::readContext, &Partitions::writeContext, 2u>, {hasEL2, hasOnlyEL3}},
    {"MPAMHCR_EL2", "MPAM Hyp Configuration Reg", {3, 4, 10, 4, 0}, {ofVirtualIds, el2, monitors}, unit<&Partitions::getGuestControl, &Partitions::setGuestControl>, hasEL2},
    {"MPAMVPMV_EL2", "MPAM Virtual PartID Map valid bits", {3, 4, 10, 4, 1}, {ofVirtualIds, el2, monitors}, unit<&Partitions::getValidMappings, &Partitions::setValidMappings>, hasEL2},
    {"MPAM0_EL1", "MPAM Context for EL0", {3, 0, 10, 5, 1}, {el1, monitors, partitionRule<&Partitions::ofEL0>}, unit<&Partitions::readContext, &Partitions::writeContext, 0u>},
    {"MPAM1_EL1", "MPAM Context for EL1", {3, 0, 10, 5, 0}, {el1, monitors, partitionRule<&Partitions::ofEL1>}, unit<&Partitions::readContext, &Partitions::writeContext, 1u>},
    {"MPAMIDR_EL1", "MPAM ID Register", {3, 0, 10, 4, 4}, {el1Read, monitors, partitionRule<&Partitions::ofIdentification>}, unit<&Partitions::identification, nullptr>},
};

template <std::uint32_t index>
void defineMappings(const RegisterUnits &units)
{
    if (units.features.hasEL2 && index <= units.features.partitions.lastMapping)
        defineRegister("MPAMVPM" + std::to_string(index) + "_EL2", "Virtual PARTID mapping for virtualization", {3, 4, 10, 6, index},
                       {ofVirtualIds, el2, monitors}, unit<&Partitions::getMappings, &Partitions::setMappings, index>, units);
}

}

}

void MemoryPartitions::defineRegisters(const RegisterUnits &units)
{
    using namespace registerTable;
    defineRows(rows, units);
    [&]<std::uint32_t... index>(std::integer_sequence<std::uint32_t, index...>) {
        (defineMappings<index>(units), ...);
    }(std::make_integer_sequence<std::uint32_t, 8>());
    units.mmu.setPartitions(*this);
}
