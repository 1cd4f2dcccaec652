#include "Memory/PMSA/ProtectionTraceFields.h"

using kq::EnumName;

namespace protection_trace {

static constexpr EnumName sides[] = {{0, "Inst"}, {1, "Data"}},
                          oldTypes[] = {{0, "StronglyOrdered"}, {1, "Device"}, {2, "Device-nGRE"}, {3, "Device-GRE"}, {4, "Normal"}},
                          types[] = {{0, "Device-nGnRnE (StronglyOrdered)"}, {1, "Device-nGnRE (Device)"}, {2, "Device-nGRE"}, {3, "Device-GRE"}, {4, "Normal"}},
                          cacheTypes[] = {{0, "NonCacheable"}, {1, "WriteThrough"}, {2, "WriteBack"}},
                          shareabilities[] = {{0, "NonShareable"}, {1, "InnerShareable"}, {2, "OuterShareable"}},
                          permissions[] = {{0, "None"}, {1, "Privileged"}, {2, "User"}, {3, "Any"}};

void addAccessFields(kq::EventSourceBase &source, std::uint16_t addressSize)
{
    for (const kq::TraceField &field : {
             number("CORE_NUM", 1, "Core number in a multi processor."),
             choice("SIDE", "Inst / Data.", sides),
             number("PADDR", addressSize, "Address of the access."),
             number("PAGESIZE", 1, "Page size as log2(size)."),
         })
        source.addField(field);
}

void addAttributeFields(kq::EventSourceBase &source, bool isVersion8)
{
    for (const kq::TraceField &field : {
             choice("MEMTYPE", "Memory type.", isVersion8 ? types : oldTypes),
             choice("OUTERCACHE_TYPE", "Outer Caching scheme (NC/MB/WA).", cacheTypes),
             boolean("OUTERCACHE_RA", "Is the outer cache allocate on read"),
             boolean("OUTERCACHE_WA", "Is the outer cache allocate on write"),
             choice("INNERCACHE_TYPE", "Inner Caching scheme (NC/MB/WA).", cacheTypes),
             boolean("INNERCACHE_RA", "Is the inner cache allocate on read"),
             boolean("INNERCACHE_WA", "Is the inner cache allocate on write"),
             choice("SH", "Shareability", shareabilities),
             choice("READ_PERM", "Read Permission", permissions),
             choice("WRITE_PERM", "Write Permission", permissions),
             choice("EXEC_PERM", "Execution Permission", permissions),
         })
        source.addField(field);
}

}
