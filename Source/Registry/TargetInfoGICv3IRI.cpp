#include "Registry/TargetInfoGICv3IRI.h"

#include "GIC/GICv3IRI.h"
#include "Registry/ParameterRow.h"

#include <iterator>

namespace {

constexpr ParameterRow parameterRows[] = {
    text("CPU-affinities", "", "A comma separated list of dotted quads containing the affinities of all PEs connected to this IRI."),
    number("reg-base", 0x2C010000, 0, -1, "Address of the distributor's registers. Those of the redistributors and of the ITSs follow."),
    text("reg-base-per-redistributor", "", "Base address for each redistributor in the form '0.0.0.0=0x2c010000, 0.0.0.1=0x2c020000'.  All redistributors must be specified and this overrides the reg-base parameter (except that reg-base will still be used for the top-level redistributor)."),
    flag("has-two-security-states", true, "Interrupts can be Secure."),
    number("IIDR", 0, 0, 0xFFFFFFFF, "Value of GICD_IIDR, GICR_IIDR and GITS_IIDR."),
    number("priority-bits", 5, 4, 8, "Bits of a priority."),
    number("SPI-count", 224, 0, 988, "Interrupts that the cores share."),
    number("IRI-ID-bits", 16, 10, 24, "Number of bits used to represent interrupts IDs in the Distributor and Redistributors, forced to 10 when none of LPIs, extended SPIs or extended PPIs is supported"),
    number("ITS-count", 0, 0, 4, "Interrupt translation services, which turn the messages of devices into LPIs."),
    number("ITS0-base", 0, 0, -1, "Address of the registers of ITS 0; 0: behind the others."),
    number("ITS1-base", 0, 0, -1, "Address of the registers of ITS 1; 0: behind the others."),
    number("ITS2-base", 0, 0, -1, "Address of the registers of ITS 2; 0: behind the others."),
    number("ITS3-base", 0, 0, -1, "Address of the registers of ITS 3; 0: behind the others."),
    flag("A3-affinity-supported", false, "Affinities can have a level 3 other than 0."),
    number("ITS-device-bits", 16, 1, 32, "Bits of a device's number."),
    number("ITS-ID-bits", 16, 14, 24, "Bits of the number of an event."),
    flag("direct-lpi-support", false, "Software can make LPIs pending through registers of the redistributors."),
};

}

ModelParts TargetInfoGICv3IRI::getParts(const std::string &, std::uint32_t) const
{
    return {{{"GICv3IRI", "", "GICv3 Interrupt Redistribution Infrastucture component", "Peripheral"},
             "",
             {std::begin(parameterRows), std::end(parameterRows)}}};
}

std::unique_ptr<kq::Component> TargetInfoGICv3IRI::create(kq::SimulationContext *context, const std::string &instanceName, kq::ParameterMap &parameters) const
{
    return std::make_unique<GICv3::GICv3IRI>(instanceName, context, parameters);
}
