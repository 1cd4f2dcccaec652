// The registers of the snoop control unit of 32-bit clusters. They also choose the bus for each access, by its address.

#include "Models/Pravo32/SnoopControlUnit.h"

#include "Framework/Component.h"

#include <algorithm>
#include <bit>
#include <utility>

using qx::get, qx::set;
using S = SnoopControlUnit;

// A core needs permission to write the unit's registers, and another one for its Non-secure software.
static bool canWrite(const S &unit, const qx::RegisterAccess &access)
{
    return unit.access >> access.requester & 1 && (!access.security || unit.secureAccess >> access.requester & 1);
}

template <auto write>
static constexpr auto guarded = [](S &unit, std::uint64_t value, const qx::RegisterAccess &access) {
    if (canWrite(unit, access))
        set<write>(unit, value, access);
};

static constexpr std::uint64_t megabytes = 0xFFF00000;
static bool isOfA(const S &unit, unsigned) { return !unit.kind.isOfRProfile; }
static bool isOfR(const S &unit, unsigned) { return unit.kind.isOfRProfile; }
static bool hasFastPort(const S &unit, unsigned number) { return number < unit.kind.fastPorts; }

using Window = S::Window;
template <std::uint32_t Window::*bound, std::size_t first = S::mainWindow>
static constexpr auto window = get<&S::readWindow<bound, first>>;

static constexpr qx::FrameRow<S> rows[] = {
    {0x00, "SCU_CTRL", get<&S::control>, guarded<&S::writeControl>, {.description = "SCU Control Register"}},
    {0x04, "SCU_CONFIG", get<&S::configuration>, nullptr, {.description = "SCU Configuration Register"}},
    {0x08, "SCU_CPU_POW_ST", get<&S::powerStatus>, guarded<&S::writePowerStatus>, {.exists = isOfA, .description = "SCU CPU Power Status"}},
    {0x08, "SCU_CPU_POW_ST", get<&S::powerStatus>, nullptr, {.exists = isOfR, .description = "SCU CPU Power Status"}},
    {0x0C, "SCU_INV_NS", nullptr, set<&S::ignore>, {.exists = isOfA, .description = "[NS] Invalidate all"}},
    {0x0C, "SCU_INV_S", nullptr, set<&S::ignore>, {.exists = isOfA, .description = "[S] Invalidate all"}},
    {0x0C, "SCU_INV_ALL", qx::constant<0>, set<&S::ignore>, {.exists = isOfR, .description = "Invalidate all"}},
    {0x40, "SCU_FILT_START", window<&Window::start>, guarded<&S::writeWindow<&Window::start>>, {.writable = megabytes, .exists = isOfA, .description = "Filtering start address"}},
    {0x44, "SCU_FILT_END", window<&Window::end>, guarded<&S::writeWindow<&Window::end>>, {.writable = megabytes, .exists = isOfA, .description = "Filtering end address"}},
    {0x40, "SCU_FILT_START", window<&Window::start>, nullptr, {.exists = isOfR, .description = "Filtering start address"}},
    {0x44, "SCU_FILT_END", window<&Window::end>, nullptr, {.exists = isOfR, .description = "Filtering end address"}},
    {0x48, "SCU_PERIPH_FILT_START", window<&Window::start, S::peripheralWindow>, nullptr, {.exists = isOfR, .description = "PeriphFiltering start address"}},
    {0x4C, "SCU_PERIPH_FILT_END", window<&Window::end, S::peripheralWindow>, nullptr, {.exists = isOfR, .description = "PeriphFiltering end address"}},
    {0x50, "SCU_SAC", get<&S::access>, guarded<&S::access>, {.writable = 0xF, .description = "SCU Access Control"}},
    {0x54, "SCU_SSAC", get<&S::secureAccess>,
     [](S &unit, std::uint64_t value, const qx::RegisterAccess &access) {
         if (!access.security && unit.access >> access.requester & 1)
             unit.writeSecureAccess(value);
     },
     {.writable = 0xFFF, .exists = isOfA, .description = "SCU Secure Access Control"}},
    {0x7C, "SCU_FATALERRDET", qx::constant<0>, nullptr, {.exists = hasFastPort, .description = "ECC fatal error Register"}},
    {0x80, "SCU_FAST_PERIPH_FILT_START#", window<&Window::start, S::fastWindows>, nullptr,
     {.count = 4, .stride = 8, .exists = hasFastPort, .description = "Fast Peripheral Port # Filtering start address"}},
    {0x84, "SCU_FAST_PERIPH_FILT_END#", window<&Window::end, S::fastWindows>, nullptr,
     {.count = 4, .stride = 8, .exists = hasFastPort, .description = "Fast Peripheral Port # Filtering end address"}},
};

SnoopControlUnit::SnoopControlUnit(kq::Component &cluster, unsigned cores, const Kind &kind, std::span<qx::Bus *const> outputs)
    : registers(*this, rows)
    , configuration(cores - 1)
    , kind(kind)
    , cores(cores)
    , mapper(new qx::QXBusMapper(cluster.colonQualifiedName("mapper"), cluster.getSimulationContext(), static_cast<std::uint32_t>(outputs.size()), {}))
{
    constexpr std::uint32_t off = 3;
    for (unsigned core = cores; core < 4 && !kind.isOfRProfile; ++core)
        powerStatus |= off << 8 * core;
    cluster.addChild(mapper);
    kq::connectPorts(mapper->findPort("control"), mapperControl);
    for (std::uint32_t output = 0; output < outputs.size(); ++output)
        kq::connectPorts(mapper->findPort("qxbus_m", output), *outputs[output]);
    mapperControl.remap.addBehaviour<&SnoopControlUnit::route>(this);
}

std::uint32_t SnoopControlUnit::route(qx::RemapRequest &request)
{
    constexpr std::uint32_t mainOutput = 0, filteredOutput = 1, peripheralOutput = 2, fastOutputs = 3;
    const std::uint64_t block = request.address & megabytes;
    const qx::MemoryAttributes &attributes = request.attributes;
    request.allowDirectAccess = true;
    for (std::uint32_t core = 0; core < std::min<std::size_t>(kind.fastPorts, masters.size()); ++core)
        if (attributes.masterId == *masters[core] && windows[fastWindows + core].contains(block))
            return fastOutputs + core;
    if (kind.isOfRProfile && windows[peripheralWindow].contains(block))
        return peripheralOutput;
    if (control & FilterEnable || !kind.fastPorts)
        return control & FilterEnable && windows[mainWindow].contains(block) ? filteredOutput : mainOutput;
    // With fast ports, the cores share two buses while the filter is off: those with odd numbers use the second one, except for exclusive
    // accesses. So do other masters.
    const auto core = static_cast<std::size_t>(std::ranges::find(masters, attributes.masterId, [](const std::uint32_t *master) { return *master; }) - masters.begin());
    const bool usesMain = attributes.attributes & qx::MemoryAttributes::Exclusive || (core < masters.size() && core % 2 == 0);
    return usesMain ? mainOutput : filteredOutput;
}

void SnoopControlUnit::reset()
{
    writableControl = kind.switches | (hasErrorSwitches ? kind.errorSwitches : 0) | (kind.isOfRProfile ? 0 : std::uint32_t{FilterEnable});
    control = (control & ~std::uint32_t{FilterEnable}) | (filtersAtReset ? std::uint32_t{FilterEnable} : 0);
    if (kind.isOfRProfile) {
        constexpr std::uint32_t coherentCores = 0xF0;
        control &= FilterEnable;
        configuration &= ~coherentCores;
    }
    access = kind.isOfRProfile && !kind.fastPorts ? 3 : 0xF;
    for (std::size_t index = 0; index < windowCount; ++index)
        windows[index] = {static_cast<std::uint32_t>(windowsAtReset[index].start & megabytes), static_cast<std::uint32_t>(windowsAtReset[index].end & megabytes)};
    mapperControl.allBusMapChanging();
    writeSecureAccess(0);
    writePowerStatus(powerStatusAtReset);
}

void SnoopControlUnit::setCoherent(unsigned core, bool isCoherent)
{
    const std::uint32_t bit = 1u << (4 + core);
    configuration = isCoherent ? configuration | bit : configuration & ~bit;
}

void SnoopControlUnit::setCacheSize(unsigned core, std::uint32_t bytes)
{
    const unsigned bits = kind.isOfRProfile ? 4 : 2, place = 8 + bits * core;
    const std::uint32_t code = !kind.isOfRProfile ? (bytes == 0x8000 ? 1 : bytes == 0x10000 ? 3 : 0) : bytes ? std::countr_zero(bytes) - 11 : 0;
    configuration = (configuration & ~(((1u << bits) - 1) << place)) | code << place;
}

void SnoopControlUnit::setPowerStatusAtReset(unsigned core, std::uint32_t status)
{
    powerStatusAtReset = (powerStatusAtReset & ~(3u << 8 * core)) | (status & 3) << 8 * core;
}

void SnoopControlUnit::writeControl(std::uint64_t value)
{
    control = (control & ~writableControl) | (value & writableControl);
    mapperControl.allBusMapChanging();
}

void SnoopControlUnit::writePowerStatus(std::uint64_t value)
{
    for (unsigned core = 0; core < cores; ++core) {
        const std::uint32_t field = 3u << 8 * core;
        powerStatus = (powerStatus & ~field) | (value & field);
        if (onPowerStatus)
            onPowerStatus(core, powerStatus >> 8 * core & 3);
    }
}

template <std::uint32_t Window::*bound>
void SnoopControlUnit::writeWindow(std::uint64_t value)
{
    if (windows[mainWindow].*bound == value)
        return;
    windows[mainWindow].*bound = static_cast<std::uint32_t>(value);
    mapperControl.allBusMapChanging();
}

void SnoopControlUnit::writeSecureAccess(std::uint64_t value)
{
    secureAccess = static_cast<std::uint32_t>(value);
    for (unsigned core = 0; core < cores; ++core)
        onTimerPermission(core, secureAccess >> (4 + core) & 1, secureAccess >> (8 + core) & 1);
}

void SnoopControlUnit::serialize(cp::SerializationInterface &serializer)
{
    serializer.field("control", &control);
    serializer.field("writable_control", &writableControl);
    serializer.field("corrects_errors", &hasErrorSwitches);
    serializer.field("configuration", &configuration);
    serializer.field("power_status", &powerStatus);
    serializer.field("access", &access);
    serializer.field("secure_access", &secureAccess);
    serializer.field("power_status_at_reset", &powerStatusAtReset);
    serializer.field("filters_at_reset", &filtersAtReset);
    for (const auto &[name, places] : {std::pair("windows", &windows), {"windows_at_reset", &windowsAtReset}}) {
        serializer.start_array(name, nullptr);
        for (Window &window : *places) {
            serializer.field(nullptr, &window.start);
            serializer.field(nullptr, &window.end);
        }
        serializer.end_array(name);
    }
    if (serializer.is_saving())
        return;
    writeSecureAccess(secureAccess);
    mapperControl.allBusMapChanging();
}
