/*
 * Describes three interrupt controllers to the registry, each by a table of listed parameters, a
 * table of unlisted ones and a function that creates it. The registry object passes the parameters
 * to that function, which reads them by the names in the tables, so both must change together.
 * Only the general controller checks its style and can refuse to be created. The other two hand
 * the values on to their components.
 */
#include "Registry/TargetInfoVGIC.h"

#include "Registry/ParameterRow.h"
#include "VGIC/OrbAlma.h"

#include <stdexcept>

namespace {

// The numbers in each row are the default, the minimum and the maximum, in this order: 224 pins by
// default, from 0 to 998.
constexpr ParameterRow generalParameters[] = {
    number("number-of-ints", 224, 0, 998, "Number of interrupt pins"),
    number("number-of-cores", 8, 1, 8, "Number of core interfaces to present"),
    number("vgic-version", 11, 0, 255, "Version number of the VGIC interface"),
    text("vgic-type", "generic", "The style of the VGIC that is implemented"),
    number("cpu_interface_offset", 0, 0, 0xFFFFFFFF, "Offset of the CPU interfaces' registers on their buses"),
    number("hyp_interface_offset", 0, 0, 0xFFFFFFFF, "Offset of the hypervisors' registers on their buses"),
    number("vcpu_interface_offset", 0, 0, 0xFFFFFFFF, "Offset of the guests' registers on their buses"),
    number("dist_interface_offset", 0, 0, 0xFFFFFFFF, "Offset of the distributor's registers on its buses"),
    number("dist-impl-id", 0x43B, 0, 0xFFFFFFFF, "Implemention ID to present for the distributor"),
    number("core-impl-id", 0x3902043B, 0, 0xFFFFFFFF, "Implemention ID to present for the cores"),
};
// The order matters: getControllersOfVersion2() takes the first four rows for the other two
// controllers. A new row for all controllers must go before number-of-lrs, and the count there
// must grow with it.
constexpr ParameterRow unlistedOfAll[] = {
    flag("export_trace_to_oski", true, "Debuggers find the trace sources; otherwise somebody asks for them at a port."),
    number("ppi_bitmask_present", 0xFE000000, 0, 0xFFFFFFFF, "Private interrupts that exist, a bit for each."),
    number("ppi_bitmask_level_sensitive", 0xFE000000, 0, 0xFFFFFFFF, "Private interrupts that last as long as their input, a bit for each."),
    flag("implement-ppi-spi-regs", false, "Software can read the inputs."),
    number("number-of-lrs", 4, 1, 64, "Number of list registers"),
    text("vgic-style", "", "Another name of vgic-type, which it replaces."),
};

// Lists number-of-lrs itself, with a default of 64 instead of 4, which is why the unlisted rows
// for this controller stop before that name.
constexpr ParameterRow busParameters[] = {
    number("number-of-ints", 224, 0, 998, "Number of interrupt pins. Will be rounded down to the nearest multiple of 32"),
    number("number-of-lrs", 64, 1, 64, "Number of list registers"),
    number("number-of-cores", 8, 1, 8, "Number of core interfaces to present"),
    number("vgic-version", 11, 1, 255, "Version number of the VGIC interface"),
    number("dist-impl-id", 0x3902043B, 0, 0xFFFFFFFF, "Implemention ID to present for the distributor"),
    number("core-impl-id", 0x3902043B, 0, 0xFFFFFFFF, "Implemention ID to present for the cores"),
    flag("enabled", true, "Enable the component.  If it is disabled then all register writes will have no effect.", RunTime),
    flag("enable_log_warnings", false, "", RunTime),
    flag("enable_log_errors", false, "", RunTime),
    flag("enable_log_fatal", false, "", RunTime),
};

// Makes the three rows of one interface. The argument must be a plain digit, as it becomes part of
// the names and is also the default port: INTERFACE(3) gives "interface3.cluster_id" and uses port
// 3 unless told otherwise.
#define INTERFACE(number_) \
    number("interface" #number_ ".cluster_id", 0, 0, 15, "The CLUSTERID of the interface you want to appear as interface" #number_ " in the VGIC."), \
    number("interface" #number_ ".core_id", 0, 0, 15, "The core id of interface" #number_ " in the cluster"), \
    number("interface" #number_ ".inout_port_number_to_use", number_, 0, 7, "Which ppiN port is used for this interface.")
constexpr ParameterRow orbAlmaParameters[] = {
    number("NUM_CPUS", 1, 1, 8, "Number of interfaces to support"),
    number("NUM_SPIS", 224, 0, 480, "Number of interrupt pins"),
    INTERFACE(0), INTERFACE(1), INTERFACE(2), INTERFACE(3), INTERFACE(4), INTERFACE(5), INTERFACE(6), INTERFACE(7),
    flag("enable_log_warnings", false, "", RunTime),
    flag("enable_log_errors", false, "", RunTime),
    flag("enable_log_fatal", false, "", RunTime),
};
#undef INTERFACE

std::unique_ptr<kq::Component> createGeneral(kq::SimulationContext *context, const std::string &instanceName, const kq::ParameterMap &parameters)
{
    // As soon as the map contains vgic-style, vgic-type is ignored, even if a host has set it.
    const std::string name = parameters.getString(parameters.contains("vgic-style") ? "vgic-style" : "vgic-type");
    const std::uint32_t version = parameters.getUint32("vgic-version"), listRegisters = parameters.findNumber("number-of-lrs", 1u);
    // Clearing the lowest five bits rounds the pins down to a multiple of 32: 250 becomes 224, and
    // 20 becomes 0.
    const auto style = GICStyle::make(name, parameters.getUint32("number-of-cores"), parameters.getUint32("number-of-ints") & ~31u, version, listRegisters, &parameters);
    // No style means that the name is unknown. This must be checked before the style is
    // dereferenced below.
    if (!style)
        throw std::runtime_error("Parameter 'vgic-type': \"" + name + "\" is none of generic, pravo-dimor, pravo-bofra, pravo-dabro, pravo-lidvo and pravo-lonka");
    auto component = std::make_unique<VGIC_Component>(instanceName, instanceName, context, *style, parameters);
    // The values go by position: CPU, distributor, hypervisor, guest. That isn't the order of the
    // rows in generalParameters.
    component->frameOffsets = {parameters.getUint32("cpu_interface_offset"), parameters.getUint32("dist_interface_offset"), parameters.getUint32("hyp_interface_offset"),
                               parameters.getUint32("vcpu_interface_offset")};
    constexpr std::uint32_t firstWithDeactivation = 8;
    // Versions 0 to 7 get this mask. Later ones, such as the default 11, keep what the component
    // has set itself.
    if (version < firstWithDeactivation)
        component->interfaceMask = 0xFF;
    component->publishPorts(true);
    return component;
}

std::unique_ptr<kq::Component> createForBus(kq::SimulationContext *context, const std::string &instanceName, const kq::ParameterMap &parameters)
{
    // Here, too, position decides: pins, list registers, cores, version.
    const v7_VGIC::Size size{parameters.getUint32("number-of-ints"), parameters.getUint32("number-of-lrs"), parameters.getUint32("number-of-cores"), parameters.getUint32("vgic-version")};
    return std::make_unique<v7_VGIC>(instanceName, "v7_VGIC", context, size, parameters);
}

std::unique_ptr<kq::Component> createOrbAlma(kq::SimulationContext *context, const std::string &instanceName, const kq::ParameterMap &parameters)
{
    return std::make_unique<OrbAlma>(instanceName, context, parameters);
}

}

std::span<const TargetInfoPeripheral> getControllersOfVersion2()
{
    // Leaves out number-of-lrs, which busParameters already lists, and vgic-style, which only
    // createGeneral() reads.
    constexpr std::span<const ParameterRow> unlistedOfBus = std::span(unlistedOfAll).first(4);
    // The array is static because the function returns a span of it, which must stay valid for
    // callers. It is built once, at the first call.
    static const TargetInfoPeripheral controllers[] = {
        TargetInfoPeripheral({"VGIC_Component", "VGIC Component", generalParameters, unlistedOfAll, createGeneral}),
        TargetInfoPeripheral({"v7_VGIC", "System VGIC architecture version v7", busParameters, unlistedOfBus, createForBus}),
        TargetInfoPeripheral({"OrbAlma", "OrbAlma Generic Interrupt Controller", orbAlmaParameters, unlistedOfBus, createOrbAlma}),
    };
    return controllers;
}
