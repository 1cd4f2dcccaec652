#include "Models/Pravo32/SnoopControlUnit.h"

#include "Framework/Component.h"

using qx::get, qx::set;
using S = SnoopControlUnit;

// Each core has to be allowed to write, and its Non-secure software too.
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
static constexpr qx::FrameRow<S> rows[] = {
    {0x00, "SCU_CTRL", get<&S::control>, guarded<&S::writeControl>, {.description = "SCU Control Register"}},
    {0x04, "SCU_CONFIG", get<&S::configuration>, nullptr, {.description = "SCU Configuration Register"}},
    {0x08, "SCU_CPU_POW_ST", get<&S::powerStatus>, guarded<&S::writePowerStatus>, {.description = "SCU CPU Power Status"}},
    {0x0C, "SCU_INV", nullptr, set<&S::ignore>, {.description = "Invalidate all"}},
    {0x40, "SCU_FILT_START", get<&S::filterStart>, guarded<&S::writeFilterStart>, {.writable = megabytes, .description = "Filtering start address"}},
    {0x44, "SCU_FILT_END", get<&S::filterEnd>, guarded<&S::writeFilterEnd>, {.writable = megabytes, .description = "Filtering end address"}},
    {0x50, "SCU_SAC", get<&S::access>, guarded<&S::access>, {.writable = 0xF, .description = "SCU Access Control"}},
    {0x54, "SCU_SSAC", get<&S::secureAccess>,
     [](S &unit, std::uint64_t value, const qx::RegisterAccess &access) {
         if (!access.security && unit.access >> access.requester & 1)
             unit.writeSecureAccess(value);
     },
     {.writable = 0xFFF, .description = "SCU Secure Access Control"}},
};

SnoopControlUnit::SnoopControlUnit(kq::Component &cluster, unsigned cores, std::uint32_t switches, qx::Bus &mainBus, qx::Bus &filteredBus)
    : registers(*this, rows)
    , configuration(cores - 1)
    , cores(cores)
    , writableControl(IsOn | FilterEnable | switches)
    , mapper(new qx::QXBusMapper(cluster.colonQualifiedName("mapper"), cluster.getSimulationContext(), 2, {}))
{
    constexpr std::uint32_t off = 3;
    for (unsigned core = cores; core < 4; ++core)
        powerStatus |= off << 8 * core;
    cluster.addChild(mapper);
    kq::connectPorts(mapper->findPort("control"), mapperControl);
    kq::connectPorts(mapper->findPort("qxbus_m", 0), mainBus);
    kq::connectPorts(mapper->findPort("qxbus_m", 1), filteredBus);
    mapperControl.remap.addBehaviour<&SnoopControlUnit::route>(this);
}

std::uint32_t SnoopControlUnit::route(qx::RemapRequest &request)
{
    const std::uint64_t block = request.address & megabytes;
    request.allowDirectAccess = true;
    return control & FilterEnable && block >= filterStart && block <= filterEnd;
}

void SnoopControlUnit::reset()
{
    control = (control & ~std::uint32_t{FilterEnable}) | (filterAtReset.isEnabled ? std::uint32_t{FilterEnable} : 0);
    access = 0xF;
    filterStart = filterAtReset.start & megabytes;
    filterEnd = filterAtReset.end & megabytes;
    mapperControl.allBusMapChanging();
    writeSecureAccess(0);
    writePowerStatus(powerStatusAtReset);
}

void SnoopControlUnit::setCoherent(unsigned core, bool isCoherent)
{
    const std::uint32_t bit = 1u << (4 + core);
    configuration = isCoherent ? configuration | bit : configuration & ~bit;
}

void SnoopControlUnit::setTagSize(unsigned core, std::uint32_t code)
{
    configuration = (configuration & ~(3u << (8 + 2 * core))) | code << (8 + 2 * core);
}

void SnoopControlUnit::setPowerStatusAtReset(unsigned core, std::uint32_t status)
{
    powerStatusAtReset = (powerStatusAtReset & ~(3u << 8 * core)) | (status & 3) << 8 * core;
}

void SnoopControlUnit::writeControl(std::uint64_t value)
{
    control = value & writableControl;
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

void SnoopControlUnit::setFilter(std::uint32_t start, std::uint32_t end)
{
    if (start == filterStart && end == filterEnd)
        return;
    filterStart = start;
    filterEnd = end;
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
    serializer.field("configuration", &configuration);
    serializer.field("power_status", &powerStatus);
    serializer.field("filter_start", &filterStart);
    serializer.field("filter_end", &filterEnd);
    serializer.field("access", &access);
    serializer.field("secure_access", &secureAccess);
    serializer.field("power_status_at_reset", &powerStatusAtReset);
    serializer.field("start_at_reset", &filterAtReset.start);
    serializer.field("end_at_reset", &filterAtReset.end);
    serializer.field("filters_at_reset", &filterAtReset.isEnabled);
    mapperControl.allBusMapChanging();
}
