/*
 * Copies identification register values out of the parameters, but revises the MIDR first and,
 * when DBGPIDR is zero, computes that value from the revised MIDR.
 */
#include "Models/Configuration/Identification.h"

#include "Features/CoreIdentification.h"
#include "Framework/ParameterMap.h"

std::uint32_t revisedMidr(const kq::ParameterMap &parameters, std::uint32_t midr)
{
    midr |= 0xF0000; // architecture code: the identification registers describe the features
    // Only the low four bits are used, so a patch_level of 17 becomes 1; without the parameter the
    // field keeps what the given MIDR holds.
    if (parameters.contains("patch_level"))
        midr = (midr & ~15u) | (parameters.getUint32("patch_level") & 15);
    if (parameters.contains("revision_number"))
        midr = (midr & ~(15u << 20)) | (parameters.getUint32("revision_number") & 15) << 20;
    return midr;
}

std::uint64_t debugPeripheralId(std::uint32_t midr)
{
    constexpr std::uint64_t designer = 0x4'000B'B000;
    // A MIDR of 0x002F1233 splits into revision 3, part 0x123 and variant 2, which gives
    // 0x4'302B'B123.
    const std::uint64_t revision = midr & 15, part = midr >> 4 & 0xFFF, variant = midr >> 20 & 15;
    return designer | revision << 28 | variant << 20 | part;
}

void configureIdentification(const kq::ParameterMap &parameters, CoreIdentification &identification)
{
    identification.midr = revisedMidr(parameters, parameters.getUint32("MIDR"));
    identification.aidr = parameters.getUint32("AIDR");
    identification.dbgpidr = parameters.getUint64("DBGPIDR");
    if (identification.dbgpidr == 0)
        identification.dbgpidr = debugPeripheralId(identification.midr);
    identification.ctipidr = parameters.getUint64("CTIPIDR");
    identification.pmupidr = parameters.getUint64("PMUPIDR");
}
