#include "Memory/VMSA/MMUTraceSources.h"

#include "Framework/ComponentTrace.h"
#include "Memory/VMSA/PageTableWalk.h"
#include "Memory/VMSA/TLBEntry.h"

#include <bit>

namespace vmsa {

namespace {

using kq::EnumName;
using kq::FieldKind;
using kq::TraceField;

constexpr TraceField number(const char *name, std::uint16_t size, const char *description)
{
    return {name, description, FieldKind::Unsigned, size};
}

constexpr TraceField boolean(const char *name, const char *description)
{
    return {name, description, FieldKind::Boolean, 1};
}

constexpr TraceField choice(const char *name, const char *description, std::span<const EnumName> names)
{
    return {name, description, FieldKind::Enumeration, 1, 0, names};
}

constexpr EnumName sides[] = {{0, "Inst"}, {1, "Data"}};
constexpr EnumName spaces[] = {{0, "Secure"}, {1, "Non-Secure"}};
constexpr EnumName worlds[] = {{0, "Secure"}, {1, "NonSecure"}, {2, "Root"}, {3, "Realm"}};
constexpr EnumName levels[] = {{1, "EL1"}, {2, "EL2"}, {3, "EL3"}};
constexpr EnumName globality[] = {{0, "Global"}, {1, "Non-Global"}};
constexpr EnumName memoryTypes[] = {{0, "Device-nGnRnE (StronglyOrdered)"},
                                    {1, "Device-nGnRE (Device)"},
                                    {2, "Device-nGRE"},
                                    {3, "Device-GRE"},
                                    {4, "Normal"}};
constexpr EnumName cacheTypes[] = {{0, "NonCacheable"}, {1, "WriteThrough"}, {2, "WriteBack"}};
constexpr EnumName shareabilities[] = {{0, "NonShareable"}, {1, "InnerShareable"}, {2, "OuterShareable"}};

constexpr TraceField core = number("CORE_NUM", 1, "Core number in a multi processor.");
constexpr TraceField side = choice("SIDE", "Inst / Data.", sides);
constexpr TraceField address = number("VADDR", 8, "Virtual address of the access.");
constexpr TraceField asid = number("ASID", 4, "Address space identifier.");
constexpr TraceField vmid = number("VMID", 4, "Virtual machine identifier.");
constexpr TraceField nonSecure = choice("NS", "Security state in which the entry will match", spaces);
constexpr TraceField hypervisor = boolean("Hyp", "Entry matches in Hyp state only");
constexpr TraceField regimeLevel = choice("REGIME_EL", "Entry matches in this translation regime", levels);
constexpr TraceField pageSize = number("PAGESIZE", 1, "Size of the region (log2)");
constexpr TraceField virtualBase = number("VBASE", 8, "Virtual base address of the region.");
constexpr TraceField physicalBase = number("PBASE", 8, "Physical base address of the region.");
constexpr TraceField nonGlobal = choice("nG", "Flag indicating whether ASID will be matched", globality);
constexpr TraceField memoryType = choice("MEMTYPE", "Memory type.", memoryTypes);
constexpr TraceField outerType = choice("OUTERCACHE_TYPE", "Outer Caching scheme (NC/MB/WA).", cacheTypes);
constexpr TraceField outerRead = boolean("OUTERCACHE_RA", "Is the outer cache allocate on read");
constexpr TraceField outerWrite = boolean("OUTERCACHE_WA", "Is the outer cache allocate on write");
constexpr TraceField innerType = choice("INNERCACHE_TYPE", "Inner Caching scheme (NC/MB/WA).", cacheTypes);
constexpr TraceField innerRead = boolean("INNERCACHE_RA", "Is the inner cache allocate on read");
constexpr TraceField innerWrite = boolean("INNERCACHE_WA", "Is the inner cache allocate on write");
constexpr TraceField shareability = choice("SH", "Shareability", shareabilities);
constexpr TraceField xs = boolean("XS", "XS Attribute");

constexpr TraceField translationFields[] = {
    core,
    side,
    asid,
    vmid,
    address,
    hypervisor,
    nonGlobal,
    choice("NSDESC", "Is secure side supposed to access secure or nonsecure memory", spaces),
    number("PADDR", 8, "Physical address of the access."),
    number("PAGESIZE", 1, "Page size as log2(size)."),
    memoryType,
    outerType,
    outerRead,
    outerWrite,
    boolean("OUTERCACHE_TRANSIENT", "Is the outer write-through transient"),
    innerType,
    innerRead,
    innerWrite,
    boolean("INNERCACHE_TRANSIENT", "Is the inner write-through transient"),
    shareability,
    number("STAGE1_PERM", 4, "Stage 1 permissions, [5:3] Privileged access (XWR) [2:0] User access (XWR)"),
    number("STAGE2_PERM", 1, "Stage 2 permission mask [5:3] Privileged access (XWR) [2:0] User access (XWR)"),
    xs,
    choice("PAS", "Physical address space that is accessed", worlds),
};

constexpr TraceField tableFields[] = {
    side,
    boolean("LPAE", "Is this for an LPAE translation"),
    number("STAGE", 1, "Translation stage"),
    number("LEVEL", 1, "Translation table level"),
    boolean("NSreq", "Non secure request"),
    boolean("NSmem", "Non secure memory access"),
    number("IPA", 8, "For stage 1, the IPA of the access."),
    number("PADDR", 8, "The physical address of the access."),
    number("DATA", 8, "The data read or written."),
    boolean("ABORTED", "Has the access failed."),
    number("OUTADDR", 8, "The output physical address."),
    regimeLevel,
};
constexpr TraceField preTableReadFields[] = {number("ADDR", 8, "The physical address of the read.")};

constexpr TraceField addressSpace = choice("PAS", "Core Access PAS when RME is implemented", worlds);
constexpr TraceField securityState = choice("SECURITY_STATE", "Core security state when RME is implemented", worlds);
constexpr TraceField lookupFields[] = {core, side, address, asid, vmid, nonSecure, hypervisor, regimeLevel};
constexpr TraceField entryFields[]
    = {core, pageSize, virtualBase, physicalBase, asid, vmid, nonSecure, hypervisor, regimeLevel, nonGlobal, addressSpace, securityState};
constexpr TraceField fillFields[] = {
    core,
    side,
    pageSize,
    virtualBase,
    physicalBase,
    asid,
    vmid,
    nonSecure,
    hypervisor,
    regimeLevel,
    nonGlobal,
    choice("NSDesc", "Secure state of transactions made using the TLB Entry", spaces),
    memoryType,
    outerType,
    outerRead,
    outerWrite,
    innerType,
    innerRead,
    innerWrite,
    shareability,
    boolean("XN", "Execute Never"),
    boolean("PXN", "Privileged Execute Never"),
    boolean("X16HINT", "16 Entry Contiguous Hint"),
    xs,
    addressSpace,
    securityState,
};

constexpr TraceField isNonSecureField = boolean("NS", "Is Non-Secure");
constexpr TraceField isHypervisorField = boolean("NSHYP", "Is Non-Secure HYP");
constexpr TraceField flushAddressFields[] = {number("ADDR", 8, "Address"), isNonSecureField, isHypervisorField};
constexpr TraceField flushRangeFields[]
    = {number("ADDR_FIRST", 8, "First address in range"), number("ADDR_LAST", 8, "Last address in range"),
       isNonSecureField, isHypervisorField};
constexpr TraceField flushAsidFields[] = {number("ASID", 4, "ASID that is flushed")};
constexpr TraceField flushVmidFields[] = {number("VMID", 4, "VMID that is flushed")};

constexpr TraceField walkCacheLookupFields[] = {address, asid, vmid, nonSecure, hypervisor, regimeLevel};
constexpr TraceField walkCacheFillFields[] = {
    pageSize,
    virtualBase,
    number("PADDR", 8, "Physical address of last level"),
    asid,
    vmid,
    nonSecure,
    hypervisor,
    regimeLevel,
    choice("NSTable", "Secure state of further lookups", spaces),
    boolean("XNTable", "Execute Never"),
    boolean("PXNTable", "Privileged Execute Never"),
    number("APTable", 1, "Accumulated permissions"),
};
constexpr TraceField walkCacheEvictFields[]
    = {pageSize, virtualBase, number("PADDR", 8, "Physical address of last level."), asid, vmid, nonSecure, hypervisor, regimeLevel};
constexpr TraceField unknownContentsFields[] = {
    number("VMID", 4, "Current VMID, if applicable"),
    number("EL", 1, "Exception level of translation regime"),
    number("NON_SECURE", 1, "Security state of translation regime"),
    number("INVALIDITY", 1, "Which TLB may be invalid (if TLBs are separate)"),
};

bool isHypervisor(TranslationRegime regime)
{
    return exceptionLevelOf(regime) == 2;
}

// From a group of four bits for each level to one of three
std::uint32_t packed(std::uint8_t permissions)
{
    return (permissions & 7) | (permissions >> 4 & 7) << 3;
}

} // namespace

MMUTraceSources::MMUTraceSources(std::uint32_t coreNumber)
    : coreNumber(coreNumber)
    , translation("MMU_TRANS", "Address translation information.", translationFields)
    , tableRead("MMU_TTB_READ", "This event is triggered by reads caused by a translation table walk.", tableFields)
    , tableWrite("MMU_TTB_WRITE", "This event is triggered by writes caused by a translation table walk.", tableFields)
    , preTableRead("PRE_TTB_READ", "This event is triggered before reads caused by a translation table walk.",
                   preTableReadFields)
    , tlbHit("MMU_TLB_HIT", "TLB accesses hit.", lookupFields)
    , tlbMiss("MMU_TLB_MISS", "TLB access miss.", lookupFields)
    , tlbFill("MMU_TLB_FILL", "TLB fill.", fillFields)
    , tlbEvict("MMU_TLB_EVICT", "TLB evict.", entryFields)
    , tlbConflict("MMU_TLB_CONFLICT", "TLB conflict.", entryFields)
    , tlbSpill("MMU_TLB_SPILL", "TLB removals caused by fill to a occupied slot.")
    , tlbFlushes("MMU_TLB_FLUSH", "TLB flush")
    , walkCacheHit("WALK_CACHE_HIT", "Walk Cache accesses that hit.", walkCacheLookupFields)
    , walkCacheMiss("WALK_CACHE_MISS", "Walk Cache access that missed.", walkCacheLookupFields)
    , walkCacheFill("WALK_CACHE_FILL", "Walk Cache fill event.", walkCacheFillFields)
    , walkCacheEvict("WALK_CACHE_EVICT", "Walk Cache evict event.", walkCacheEvictFields)
    , walkCacheSpill("WALK_CACHE_SPILL", "Walk Cache removals caused by fill to an occupied slot.")
    , walkCacheFlushes("WALK_CACHE_FLUSH", "Walk Cache flush")
    , unknownContents("ArchMsg.Warning.tlb_contents_unknown",
                      "Translation has been enabled without invalidating the TLB.\n"
                      "DISPLAY Translation was enabled in the %{NON_SECURE:(Secure|Non-secure)} EL%{EL:d} translation regime (vmid=%{VMID:x})\n"
                      "    without invalidating %{INVALIDITY:(|d-side |i-side |)}entries since power-on: %{INVALIDITY:(|D|I|)}TLB could contain "
                      "UNKNOWN content",
                      unknownContentsFields)
{
}

MMUTraceSources::FlushSources::FlushSources(const std::string &prefix, const std::string &what)
    : any(prefix, what + ".")
    , address(prefix + "_ADDR", what + ", match address.", flushAddressFields)
    , range(prefix + "_ADDR_RANGE", what + ", match address range.", flushRangeFields)
    , asid(prefix + "_ASID", what + ", match ASID.", flushAsidFields)
    , vmid(prefix + "_VMID", what + ", match VMID.", flushVmidFields)
    , all(prefix + "_ALL", what + " all entries.")
{
}

void MMUTraceSources::FlushSources::fire(const TLBInvalidateRequest &request)
{
    any.fire();
    const bool nonSecure = isNonSecure(request.regime), hypervisor = isHypervisor(request.regime);
    if (request.match != TLBInvalidateRequest::Everything) {
        if (request.first == request.last)
            address.fire(request.first, nonSecure, hypervisor);
        else
            range.fire(request.first, request.last, nonSecure, hypervisor);
    }
    if (request.byAsid)
        asid.fire(request.asid);
    if (request.byVmid)
        vmid.fire(request.vmid);
}

void MMUTraceSources::publish(kq::ComponentTrace &registry)
{
    for (kq::EventSourceBase *source : std::initializer_list<kq::EventSourceBase *>{
             &translation, &tableRead, &tableWrite, &preTableRead, &tlbHit, &tlbMiss, &tlbFill, &tlbEvict, &tlbConflict,
             &tlbSpill, &walkCacheHit, &walkCacheMiss, &walkCacheFill, &walkCacheEvict, &walkCacheSpill, &unknownContents})
        registry.addTraceSource(source);
    for (FlushSources *flushes : {&tlbFlushes, &walkCacheFlushes})
        for (kq::EventSourceBase *source : {&flushes->any, &flushes->address, &flushes->range, &flushes->asid, &flushes->vmid, &flushes->all})
            registry.addTraceSource(source);
}

void MMUTraceSources::translated(std::uint64_t address, bool isData, const TLBEntry &entry)
{
    if (!translation.isActive())
        return;
    const MemoryAttributes attributes = isData ? entry.dataAttributes() : entry.instructionAttributes();
    const AccessPermissions permissions = entry.permissions(PanMode::Off);
    const auto has = [](std::uint32_t word, std::uint32_t flag) { return (word & flag) != 0; };
    using Attributes = MemoryAttributes;
    translation.fire(coreNumber, isData, entry.asid & 0xffff, entry.vmid, address, isHypervisor(entry.regime),
                     entry.asid >= 0, entry.pas == PhysicalSpace::NonSecure, entry.outputAddress(address),
                     entry.sizeLog2, attributes.type, attributes.outer & Attributes::KindMask,
                     has(attributes.outer, Attributes::ReadAllocate), has(attributes.outer, Attributes::WriteAllocate),
                     has(attributes.outer, Attributes::Transient), attributes.inner & Attributes::KindMask,
                     has(attributes.inner, Attributes::ReadAllocate), has(attributes.inner, Attributes::WriteAllocate),
                     has(attributes.inner, Attributes::Transient), attributes.shareability, packed(permissions.stage1),
                     packed(permissions.stage2), attributes.xs, entry.pas);
}

void MMUTraceSources::report(kq::EventSourceBase &source, const TLBLookupKey &key, bool isData)
{
    source.fire(coreNumber, isData, key.address, key.asid, key.vmid, isNonSecure(key.regime), isHypervisor(key.regime),
                exceptionLevelOf(key.regime));
}

void MMUTraceSources::report(kq::EventSourceBase &source, const TLBEntry &entry)
{
    source.fire(coreNumber, entry.sizeLog2, entry.vaBase, entry.paBase, entry.asid, entry.vmid,
                isNonSecure(entry.regime), isHypervisor(entry.regime), exceptionLevelOf(entry.regime), entry.asid >= 0,
                entry.pas, spaceOf(entry.regime));
}

void MMUTraceSources::tlbFilled(const TLBEntry &entry, bool isData)
{
    if (onFill)
        onFill(isData);
    if (!tlbFill.isActive())
        return;
    const MemoryAttributes &attributes = entry.getAttributes();
    const auto has = [](std::uint32_t word, std::uint32_t flag) { return (word & flag) != 0; };
    using Attributes = MemoryAttributes;
    tlbFill.fire(coreNumber, isData, entry.sizeLog2, entry.vaBase, entry.paBase, entry.asid, entry.vmid,
                 isNonSecure(entry.regime), isHypervisor(entry.regime), exceptionLevelOf(entry.regime), entry.asid >= 0,
                 entry.pas == PhysicalSpace::NonSecure, attributes.type, attributes.outer & Attributes::KindMask,
                 has(attributes.outer, Attributes::ReadAllocate), has(attributes.outer, Attributes::WriteAllocate),
                 attributes.inner & Attributes::KindMask, has(attributes.inner, Attributes::ReadAllocate),
                 has(attributes.inner, Attributes::WriteAllocate), attributes.shareability, entry.xn, entry.pxn,
                 entry.contiguousHint, attributes.xs, entry.pas, spaceOf(entry.regime));
}

void MMUTraceSources::report(kq::EventSourceBase &source, const TableAccess &access)
{
    source.fire(access.request.isData, !access.isShort, access.request.stage, access.level,
                access.intermediateNonSecure, access.nonSecure, access.intermediateAddress, access.address,
                access.descriptor, access.aborted, access.outputAddress, exceptionLevelOf(access.request.regime));
}

void MMUTraceSources::walkCacheLookup(const TLBLookupKey &key, bool hit)
{
    (hit ? walkCacheHit : walkCacheMiss)
        .fire(key.address, key.asid, key.vmid, isNonSecure(key.regime), isHypervisor(key.regime),
              exceptionLevelOf(key.regime));
}

void MMUTraceSources::walkCacheFilled(const TLBLookupKey &key, const LastTable &table)
{
    const std::uint64_t offset = (std::uint64_t{1} << table.regionSizeLog2) - 1;
    walkCacheFill.fire(table.regionSizeLog2, key.address & ~offset, table.address, key.asid, key.vmid,
                       isNonSecure(key.regime), isHypervisor(key.regime), exceptionLevelOf(key.regime),
                       table.space == PhysicalSpace::NonSecure, table.uxn, table.pxn, table.privilegedOnly | table.readOnly << 1);
}

void MMUTraceSources::walkCacheEvicted(const TLBLookupKey &key, const LastTable &table)
{
    walkCacheEvict.fire(table.regionSizeLog2, key.address, table.address, key.asid, key.vmid, isNonSecure(key.regime), isHypervisor(key.regime),
                        exceptionLevelOf(key.regime));
}

void MMUTraceSources::contentsUnknown(TranslationRegime regime, std::uint32_t vmid, std::uint8_t sides)
{
    unknownContents.fire(vmid, exceptionLevelOf(regime), isNonSecure(regime), sides);
}

} // namespace vmsa
