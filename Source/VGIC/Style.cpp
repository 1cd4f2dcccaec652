/*
 * Turns the name of a processor design into a complete GICStyle. A table pairs names with constant
 * styles; make copies the one it finds, fills in what belongs to a single controller and then lets
 * the parameters replace identification registers and private interrupts. They are applied last so
 * that they win over the table.
 */
#include "VGIC/Style.h"

#include "Framework/ParameterMap.h"

#include <algorithm>
#include <iterator>

namespace {

struct NamedStyle {
    std::string_view name;
    GICStyle style;
};

constexpr GICStyle dimor{.architecture = 2, .maxCores = 8, .distributorId = 0x0000043B, .interfaceId = 0x3902043B, .privateInputs = 0xFE00,
                         .privateConfiguration = 0x55540000, .showsInputs = true};
// Starts as a copy of dimor, as generic does, so a change to dimor reaches both.
constexpr GICStyle bofra = [] {
    GICStyle style = dimor;
    style.distributorId = 0x0100043B;
    style.interfaceId = 0x0102043B;
    return style;
}();
constexpr GICStyle dabro{.showsInputs = true, .acknowledgeEndsLevel = true, .needsGroupForInput = true, .hasSenderBytes = false};
constexpr GICStyle lidvo{.maxCores = 2, .privateConfiguration = 0x7D400000, .hasSecurity = false, .priorityBits = 4, .lockable = 0,
                         .needsGroupForInput = true, .hasSenderBytes = false};
constexpr GICStyle lonka{.distributorId = 0x0400043B, .privateConfiguration = 0x7D400000, .hasSecurity = false, .priorityBits = 4,
                         .acknowledgeEndsLevel = true, .needsGroupForInput = true, .hasSenderBytes = false};
constexpr GICStyle generic = [] {
    GICStyle style = dimor;
    // The defaults are 31 and 28; clearing them leaves no private interrupts that stand for a
    // core's IRQ and FIQ inputs.
    style.irqInput = style.fiqInput = std::nullopt;
    style.showsInputs = false;
    style.hasHalfwords = true;
    return style;
}();

constexpr NamedStyle styles[] = {
    {"pravo-dimor-style", dimor}, {"pravo-dimor", dimor}, {"pravo-bofra", bofra}, {"pravo-dabro", dabro},
    {"pravo-lidvo", lidvo},       {"pravo-lonka", lonka}, {"generic", generic},
};

void applyParameters(GICStyle &style, const kq::ParameterMap &parameters)
{
    constexpr std::uint32_t usual = 0xFE000000;
    const auto numberOr = [&](const char *name, std::uint32_t otherwise) { return parameters.contains(name) ? parameters.getUlong(name) : otherwise; };
    const std::uint32_t present = numberOr("ppi_bitmask_present", usual), levels = numberOr("ppi_bitmask_level_sensitive", usual);
    style.privateInputs = static_cast<std::uint16_t>(present >> 16);
    style.privateConfiguration = 0;
    // Two bits for each interrupt from 16 on. With the usual masks, 25 to 31 are present and
    // level-sensitive: 25 sets bit 18, 31 sets bit 30, and the sum is 0x55540000. Absent
    // interrupts keep 0.
    for (unsigned id = 16; id < 32; ++id) {
        constexpr std::uint32_t level = 1, edge = 3;
        if (present >> id & 1)
            style.privateConfiguration |= (levels >> id & 1 ? level : edge) << 2 * (id - 16);
    }
    style.interfaceId = numberOr("core-impl-id", style.interfaceId);
    style.distributorId = numberOr("dist-impl-id", style.distributorId);
    // Can only add the registers: a style that has them keeps them if the parameter is off.
    style.showsInputs |= parameters.isOn("implement-ppi-spi-regs");
}

}

std::optional<GICStyle> GICStyle::make(std::string_view name, unsigned cores, unsigned interrupts, unsigned version, unsigned listRegisters,
                                       const kq::ParameterMap *parameters)
{
    const auto found = std::ranges::find(styles, name, &NamedStyle::name);
    if (found == std::end(styles))
        return std::nullopt;
    GICStyle style = found->style;
    style.cores = cores;
    style.interrupts = interrupts;
    style.isVersion2 = version != 0 || name == "generic";
    // A request for 0 still gives one list register. Styles of architecture 1 ignore the argument
    // and keep the default of 1.
    if (style.architecture == 2)
        style.listRegisters = std::max(listRegisters, 1u);
    // The numbers of up to 512 interrupts, 0 to 511, fit into nine bits.
    if (style.architecture == 2 && name != "generic" && interrupts <= 512)
        style.physicalIdMask = 0x1FF;
    if (parameters)
        applyParameters(style, *parameters);
    return style;
}
