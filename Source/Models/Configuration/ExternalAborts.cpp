#include "Models/Configuration/ExternalAborts.h"

#include "Features/CoreMemoryConfiguration.h"
#include "Framework/ParameterMap.h"

#include <string>

namespace {

using Kind = ExternalAbortKind;

// The four parameters of one kind of external abort, and the kind from which the first three take their defaults.
struct AbortRow {
    const char *isSync;
    const char *rasType;
    const char *rasIndex;
    const char *isCritical;
    Kind base = Kind::Count;

    bool isDerived() const { return base != Kind::Count; }
};

#define ABORT(name, ...) \
    {"ext_abort_" name "_is_sync", "ext_abort_" name "_ras_type", "ext_abort_" name "_ras_index", "ext_abort_" name "_is_critical" __VA_OPT__(,) __VA_ARGS__}
#define FETCH_ABORT(switches, ras) \
    {"ext_abort_prefetch_" switches "_is_sync", "ext_abort_" ras "_prefetch_ras_type", "ext_abort_" ras "_prefetch_ras_index", \
     "ext_abort_prefetch_" switches "_is_critical", Kind::Fetch}

// In the order of ExternalAbortKind. A kind stands after the one that it takes defaults from.
constexpr AbortRow abortRows[] = {
    ABORT("normal_cacheable_read"),
    ABORT("normal_cacheable_write"),
    ABORT("normal_wt_cacheable_read", Kind::NormalRead),
    ABORT("normal_wt_cacheable_write", Kind::NormalWrite),
    ABORT("normal_noncacheable_read"),
    ABORT("normal_noncacheable_write"),
    ABORT("device_read"),
    ABORT("device_write"),
    ABORT("device_nGRE_read", Kind::DeviceRead),
    ABORT("device_nGRE_write", Kind::DeviceWrite),
    ABORT("device_GRE_read", Kind::DeviceRead),
    ABORT("device_GRE_write", Kind::DeviceWrite),
    ABORT("so_read"),
    ABORT("so_write"),
    ABORT("ttw_cacheable_read"),
    ABORT("ttw_wt_cacheable_read", Kind::WalkRead),
    ABORT("ttw_noncacheable_read"),
    ABORT("prefetch"),
    FETCH_ABORT("wt_cacheable_read", "normal_wt_cacheable"),
    FETCH_ABORT("noncacheable_read", "normal_noncacheable"),
    FETCH_ABORT("so_read", "so"),
    FETCH_ABORT("device_read", "device"),
    FETCH_ABORT("device_nGRE_read", "device_nGRE"),
    FETCH_ABORT("device_GRE_read", "device_GRE"),
};
static_assert(std::size(abortRows) == std::size_t(Kind::Count));

#undef ABORT
#undef FETCH_ABORT

constexpr std::uint32_t asBase = 2;
constexpr std::uint32_t rasAsBase = 0xFFFFFFFF;

void configureClass(const kq::ParameterMap &parameters, const AbortRow &row, const ExternalAbortClass *base, ExternalAbortClass &abort)
{
    if (!base) {
        abort.synchronous = parameters.getBool(row.isSync);
        abort.rasType = RasErrorType(parameters.getUint32(row.rasType));
        abort.rasIndex = parameters.getUint32(row.rasIndex);
    } else {
        abort = *base;
        if (const std::uint32_t value = parameters.getUint32(row.isSync); value != asBase)
            abort.synchronous = value != 0;
        if (const std::uint32_t value = parameters.getUint32(row.rasType); value != rasAsBase)
            abort.rasType = RasErrorType(value);
        if (const std::uint32_t value = parameters.getUint32(row.rasIndex); value != rasAsBase)
            abort.rasIndex = value;
    }
    abort.critical = parameters.getBool(row.isCritical);
}

}

void configureExternalAborts(const kq::ParameterMap &parameters, CoreMemoryConfiguration &memory)
{
    for (std::size_t kind = 0; kind < std::size(abortRows); ++kind) {
        const AbortRow &row = abortRows[kind];
        configureClass(parameters, row, row.isDerived() ? &memory.abortClass(row.base) : nullptr, memory.externalAborts[kind]);
    }
    memory.externalAbortFillData = parameters.getUint64("ext_abort_fill_data");
}
