#include "Memory/VMSA/MMUTraceSources.h"

#include "Features/CoreFeatures.h"
#include "Features/CoreMemoryConfiguration.h"
#include "Framework/Bits.h"
#include "Framework/ComponentTrace.h"
#include "Framework/TraceFields.h"
#include "Memory/VMSA/BusAttributes.h"
#include "Memory/VMSA/PageTableWalk.h"
#include "Memory/VMSA/TLBEntry.h"
#include "Memory/VMSA/TranslationRegisters.h"

#include <array>
#include <span>
#include <string_view>
#include <vector>

namespace vmsa {

namespace {

using kq::EnumName;
using kq::FieldKind;
using kq::TraceField;
using kq::fields::boolean;
using kq::fields::number;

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
constexpr EnumName memoryTypes7[] = {{0, "StronglyOrdered"}, {1, "Device"}, {4, "Normal"}};
constexpr EnumName cacheTypes[] = {{0, "NonCacheable"}, {1, "WriteThrough"}, {2, "WriteBack"}};
constexpr EnumName shareabilities[] = {{0, "NonShareable"}, {1, "InnerShareable"}, {2, "OuterShareable"}};

constexpr TraceField core = number("CORE_NUM", 1, "Core number in a multi processor.");
constexpr TraceField side = choice("SIDE", "Inst / Data.", sides);
constexpr TraceField address = number("VADDR", 8, "Virtual address of the access.");
constexpr TraceField asid = number("ASID", 4, "The Address Space Identifier of this TLB entry.");
constexpr TraceField vmid = number("VMID", 4, "Virtual Machine Identifier");
constexpr TraceField nonSecure = choice("NS", "Secure state in which TLB Entry will match", spaces);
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

constexpr TraceField translationFields[] = {
    core,
    side,
    number("ASID", 4, "Address space identifier."),
    number("VMID", 4, "Virtual machine identifier."),
    address,
    hypervisor,
    nonGlobal,
    choice("NSDESC", "Is secure side supposed to access secure or nonsecure memory", std::span(worlds).first(2)),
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
    boolean("XS", "XS Attribute"),
    choice("PAS", "PAS supposed to be accessed is secure or nonsecure memory or Root/Realm if RME is implemented", worlds),
};

struct TableFields {
    const char *intermediate, *physical, *data;
    std::array<TraceField, 12> get() const
    {
        return {side,
                boolean("LPAE", "Is this for an LPAE translation"),
                number("STAGE", 1, "Translation stage"),
                number("LEVEL", 1, "Translation table level"),
                boolean("NSreq", "Non secure request"),
                boolean("NSmem", "Non secure memory access"),
                number("IPA", 8, intermediate),
                number("PADDR", 8, physical),
                number("DATA", 8, data),
                boolean("ABORTED", "Was the walk successful."),
                number("OUTADDR", 8, "The output physical address."),
                regimeLevel};
    }
};
const auto tableReadFields = TableFields{"For stage 1, the IPA of the read.", "The physical address of the read.", "The data read."}.get();
const auto tableWriteFields = TableFields{"For stage 1, the IPA of the write.", "The physical address of the write.", "The data written."}.get();
constexpr TraceField preTableReadFields[] = {number("ADDR", 8, "The physical address of the read.")};

constexpr TraceField addressSpace = choice("PAS", "Core Access PAS when RME is implemented", worlds);
constexpr TraceField securityState = choice("SECURITY_STATE", "Core security state when RME is implemented", worlds);
constexpr TraceField lookupFields[] = {core, side, address, asid, vmid, nonSecure, hypervisor, regimeLevel};
constexpr TraceField entryFields[]
    = {core, pageSize, virtualBase, physicalBase, asid, vmid, nonSecure, hypervisor, regimeLevel, nonGlobal, addressSpace, securityState};
constexpr std::span conflictFields = std::span(entryFields).first(10);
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
    boolean("TCMA", "Is the relevant TCMA/TCMA0/TCMA1 bit enabled"),
    boolean("EPAN", "Enhanced PAN cached value for this page"),
    boolean("XS", "Limited TLBI XS value for this page"),
    addressSpace,
    securityState,
};

constexpr TraceField isNonSecureField = boolean("NS", "Is Non-Secure");
constexpr TraceField isHypervisorField = boolean("NSHYP", "Is Non-Secure HYP");
constexpr TraceField flushAddressFields[] = {number("ADDR", 8, "Address"), isNonSecureField, isHypervisorField};
constexpr TraceField flushRangeFields[]
    = {number("ADDR_FIRST", 8, "First address in range"), number("ADDR_LAST", 8, "Last address in range"),
       isNonSecureField, isHypervisorField};
constexpr TraceField flushAsidFields[] = {number("ASID", 4, "ASID of TLB flush")};
constexpr TraceField flushVmidFields[] = {number("VMID", 4, "VMID of TLB flush")};

constexpr TraceField cachedAsid = number("ASID", 4, "The Address Space Identifier of this Walk Cache entry.");
constexpr TraceField cachedNonSecure = choice("NS", "Secure state in which Walk Cache Entry will match", spaces);
constexpr TraceField cachedLevel = number("LEVEL", 1, "level to which the entry caches)");
constexpr TraceField walkCacheLookupFields[] = {address, cachedAsid, vmid, cachedNonSecure, hypervisor, regimeLevel};
constexpr TraceField walkCacheFillFields[] = {
    pageSize,
    virtualBase,
    cachedLevel,
    number("PADDR", 8, "Physical address of last level"),
    cachedAsid,
    vmid,
    cachedNonSecure,
    hypervisor,
    regimeLevel,
    choice("NSTable", "Secure state of futher lookups", spaces),
    number("APTable", 1, "Accumulated permissions "),
    boolean("XNTable", "Execute Never"),
    boolean("PXNTable", "Privileged Execute Never"),
};
constexpr TraceField walkCacheEvictFields[]
    = {pageSize, virtualBase, cachedLevel, number("PADDR", 8, "Physical address of last level."), cachedAsid, vmid, cachedNonSecure, hypervisor, regimeLevel};
constexpr TraceField walkCacheFlushAddressFields[] = {number("ADDR", 8, "Address"), isNonSecureField, isHypervisorField, regimeLevel};
constexpr TraceField walkCacheFlushRangeFields[]
    = {number("ADDR_FIRST", 8, "First address in range"), number("ADDR_LAST", 8, "Last address in range"),
       isNonSecureField, isHypervisorField, regimeLevel};
constexpr TraceField walkCacheFlushAsidFields[] = {number("ASID", 4, "ASID of Walk Cache flush")};
constexpr TraceField walkCacheFlushVmidFields[] = {number("VMID", 4, "VMID of Walk Cache flush")};
constexpr TraceField unknownContentsFields[] = {
    number("VMID", 4, "Current VMID, if applicable"),
    number("EL", 1, "Exception level of translation regime"),
    number("NON_SECURE", 1, "Security state of translation regime"),
    number("INVALIDITY", 1, "Which TLB may be invalid (if TLBs are separate)"),
};

constexpr TraceField nonShareableWriteBackFields[] = {
    number("EL", 1, "Exception level of translation regime"),
    number("NON_SECURE", 1, "Security state of translation regime"),
    number("VBase", 8, "Virtual page number of the start of the region covered by the TLB entry"),
    number("PBase", 8, "Physical address (stage1+2) of the start of the region covered by the TLB entry"),
};

constexpr int lastLevel = 3; // of tables

// TCR_ELx.TCMA for the half of the address space
bool matchesAllTags(const TLBEntry &entry)
{
    const vmsa::TranslationRegisters &registers = *entry.registers;
    return registers.is64Bit && hasBit(registers.tcr, registers.hasHighRange ? 57 + registers.isHighAddress(entry.vaBase) : 30);
}

bool isHypervisor(TranslationRegime regime)
{
    return exceptionLevelOf(regime) == 2;
}

// Packs the unprivileged and the privileged permissions, of four bits each, into three bits each.
std::uint32_t packed(std::uint8_t permissions)
{
    return (permissions & 7) | (permissions >> 4 & 7) << 3;
}

} // namespace

// Virtual addresses are as wide as those of the core, and memory has the types of its version.
static std::vector<TraceField> fieldsOf(const CoreFeatures &features, std::span<const TraceField> fields)
{
    std::vector adapted(fields.begin(), fields.end());
    for (TraceField &field : adapted) {
        const std::string_view name = field.name;
        if ((name == "VADDR" || name == "VBASE") && features.profile != CoreFeatures::SixtyFourBitProfile)
            field.size = 4;
        else if (name == "MEMTYPE" && features.architectureVersion < ArchitectureVersion::V8)
            field.names = memoryTypes7;
    }
    return adapted;
}

// The fields of MMU_TRANS, with identifiers (ASID, VMID) as wide as those of the core
static std::vector<TraceField> translationFieldsOf(const CoreFeatures &features, const CoreMemoryConfiguration &configuration)
{
    constexpr std::size_t asid = 2, vmid = 3;
    std::vector fields = fieldsOf(features, std::span(translationFields).first(std::size(translationFields) - !configuration.hasRealms));
    fields[asid].size = static_cast<std::uint16_t>(configuration.asidBits / 8);
    fields[vmid].size = static_cast<std::uint16_t>(configuration.vmidBits / 8);
    return fields;
}

MMUTraceSources::MMUTraceSources(const CoreFeatures &features, const CoreMemoryConfiguration &configuration)
    : coreNumber(features.coreIndex)
    , tlbs(features, configuration.reportsNonShareableWriteBack, nullptr)
    , walkCache(features, nullptr)
    , translation("MMU_TRANS", "Address translation information.", translationFieldsOf(features, configuration))
    , uncheckedAccess("NOT_TAG_CHECKED_INST", "MTE Tag not checked for current instruction.")
    , tableRead("MMU_TTB_READ", "This event is triggered by reads caused by a translation table walk.", tableReadFields)
    , preTableRead("PRE_TTB_READ", "This event is triggered before reads caused by a translation table walk.",
                   preTableReadFields)
    , tableWrite("MMU_TTB_WRITE", "This event is triggered by writes caused by a translation table walk.", tableWriteFields)
    , unknownContents("ArchMsg.Warning.tlb_contents_unknown",
                      "Translation has been enabled without invalidating the TLB.\n"
                      "DISPLAY Translation was enabled in the %{NON_SECURE:(Secure|Non-secure)} EL%{EL:d} translation regime (vmid=%{VMID:x})\n"
                      "    without invalidating %{INVALIDITY:(|d-side |i-side |)}entries since power-on: %{INVALIDITY:(|D|I|)}TLB could contain "
                      "UNKNOWN content",
                      unknownContentsFields)
{
}

void MMUTraceSources::publish(kq::ComponentTrace &registry)
{
    for (kq::EventSourceBase *source : std::initializer_list<kq::EventSourceBase *>{&translation, &uncheckedAccess, &tableRead, &tableWrite, &preTableRead, &unknownContents})
        registry.addTraceSource(source);
    tlbs.publish(registry);
    walkCache.publish(registry);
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
                     entry.asid >= 0, hasNonSecureBit(entry.pas), entry.outputAddress(address),
                     entry.sizeLog2, attributes.type, attributes.outer & Attributes::KindMask,
                     has(attributes.outer, Attributes::ReadAllocate), has(attributes.outer, Attributes::WriteAllocate),
                     has(attributes.outer, Attributes::Transient), attributes.inner & Attributes::KindMask,
                     has(attributes.inner, Attributes::ReadAllocate), has(attributes.inner, Attributes::WriteAllocate),
                     has(attributes.inner, Attributes::Transient), attributes.shareability, packed(permissions.stage1),
                     packed(permissions.stage2), attributes.xs, entry.pas);
}

void MMUTraceSources::report(kq::EventSourceBase &source, const TableAccess &access)
{
    source.fire(access.request.isData, !access.isShort, access.request.stage, access.level,
                access.intermediateNonSecure, access.nonSecure, access.intermediateAddress, access.address,
                access.descriptor, access.aborted, access.outputAddress, exceptionLevelOf(access.request.regime));
}

void MMUTraceSources::contentsUnknown(TranslationRegime regime, std::uint32_t vmid, std::uint8_t sides)
{
    unknownContents.fire(vmid, exceptionLevelOf(regime), isNonSecure(regime), sides);
}

// --- TLBs

void FlushTraceSources::fire(const TLBInvalidateRequest &request)
{
    any.fire();
    const bool nonSecure = isNonSecure(request.regime), hypervisor = isHypervisor(request.regime);
    if (request.match != TLBInvalidateRequest::Everything) {
        if (request.first == request.last)
            address.fire(request.first, nonSecure, hypervisor, exceptionLevelOf(request.regime));
        else
            range.fire(request.first, request.last, nonSecure, hypervisor, exceptionLevelOf(request.regime));
    }
    if (request.byAsid)
        asid.fire(request.asid);
    if (request.byVmid)
        vmid.fire(request.vmid);
}

void FlushTraceSources::publish(kq::ComponentTrace &registry)
{
    for (kq::EventSourceBase *source : {&any, &address, &range, &asid, &vmid, &all})
        registry.addTraceSource(source);
}

TlbTraceSources::TlbTraceSources(const CoreFeatures &features, bool reportsNonShareableWriteBack, TlbTraceSources *ofAll)
    : coreNumber(features.coreIndex)
    , ofAll(ofAll)
    , hit([this](bool) { onWatch(); }, "MMU_TLB_HIT", "TLB accesses hit.", fieldsOf(features, lookupFields))
    , miss([this](bool) { onWatch(); }, "MMU_TLB_MISS", "TLB access miss.", fieldsOf(features, lookupFields))
    , fill([this](bool) { onWatch(); }, "MMU_TLB_FILL", "TLB fill.", fieldsOf(features, fillFields))
    , evict([this](bool) { onWatch(); }, "MMU_TLB_EVICT", "TLB evict.", fieldsOf(features, entryFields))
    , conflict([this](bool) { onWatch(); }, "MMU_TLB_CONFLICT", "TLB conflict.", fieldsOf(features, conflictFields))
    , spill([this](bool) { onWatch(); }, "MMU_TLB_SPILL", "TLB removals caused by fill to a occupied slot.", {})
    , flushes{{"MMU_TLB_FLUSH", "TLB flush."},
              {"MMU_TLB_FLUSH_ADDR", "TLB flush, match address.", flushAddressFields},
              {"MMU_TLB_FLUSH_ADDR_RANGE", "TLB flush, match address range.", flushRangeFields},
              {"MMU_TLB_FLUSH_ASID", "TLB flush, match ASID.", flushAsidFields},
              {"MMU_TLB_FLUSH_VMID", "TLB flush, match VMID.", flushVmidFields},
              {"MMU_TLB_FLUSH_ALL", "TLB flush all entries."}}
    , reportsNonShareableWriteBack(reportsNonShareableWriteBack)
    , nonShareableWriteBack("ArchMsg.Error.normal_nsh_wb_cacheable_access",
                            "TLB Fill: Normal memory with non-shareable and inner/outer-WriteBack attributes.\n",
                            nonShareableWriteBackFields)
{
}

void TlbTraceSources::publish(kq::ComponentTrace &registry)
{
    for (kq::EventSourceBase *source : std::initializer_list<kq::EventSourceBase *>{&hit, &miss, &fill, &evict, &conflict, &spill, &nonShareableWriteBack})
        registry.addTraceSource(source);
    flushes.publish(registry);
}

void TlbTraceSources::lookedUp(const TLBLookupKey &key, bool isData, bool isHit)
{
    (isHit ? hit : miss).fire(coreNumber, isData, key.address, key.asid, key.vmid, isNonSecure(key.regime), isHypervisor(key.regime), exceptionLevelOf(key.regime));
    if (ofAll)
        ofAll->lookedUp(key, isData, isHit);
}

void TlbTraceSources::report(kq::WatchedSource TlbTraceSources::*source, const TLBEntry &entry)
{
    (this->*source).fire(coreNumber, entry.sizeLog2, entry.vaBase, entry.paBase, entry.asid, entry.vmid, isNonSecure(entry.regime), isHypervisor(entry.regime),
                         exceptionLevelOf(entry.regime), entry.asid >= 0, entry.pas, spaceOf(entry.regime));
    if (ofAll)
        ofAll->report(source, entry);
}

void TlbTraceSources::spilled()
{
    spill.fire();
    if (ofAll)
        ofAll->spilled();
}

void TlbTraceSources::filled(const TLBEntry &entry, bool isData)
{
    if (ofAll)
        ofAll->filled(entry, isData);
    const MemoryAttributes &attributes = entry.getAttributes();
    if (reportsNonShareableWriteBack && attributes.isNormal() && (attributes.inner | attributes.outer) & MemoryAttributes::WriteBack
        && attributes.shareability == MemoryAttributes::NonShareable)
        nonShareableWriteBack.fire(exceptionLevelOf(entry.regime), isNonSecure(entry.regime), entry.vaBase, entry.paBase);
    if (!fill.isActive())
        return;
    const auto has = [](std::uint32_t word, std::uint32_t flag) { return (word & flag) != 0; };
    using Attributes = MemoryAttributes;
    fill.fire(coreNumber, isData, entry.sizeLog2, entry.vaBase, entry.paBase, entry.asid, entry.vmid,
              isNonSecure(entry.regime), isHypervisor(entry.regime), exceptionLevelOf(entry.regime), entry.asid >= 0,
              hasNonSecureBit(entry.pas), attributes.type, attributes.outer & Attributes::KindMask,
              has(attributes.outer, Attributes::ReadAllocate), has(attributes.outer, Attributes::WriteAllocate),
              attributes.inner & Attributes::KindMask, has(attributes.inner, Attributes::ReadAllocate),
              has(attributes.inner, Attributes::WriteAllocate), attributes.shareability, entry.xn, entry.pxn,
              entry.contiguousHint, entry.registers && matchesAllTags(entry), entry.registers && entry.registers->epan, attributes.xs, entry.pas, spaceOf(entry.regime));
}

// --- Caches of walks

WalkCacheTraceSources::WalkCacheTraceSources(const CoreFeatures &features, WalkCacheTraceSources *ofAll)
    : ofAll(ofAll)
    , hit("WALK_CACHE_HIT", "Walk Cache accesses that hit.", fieldsOf(features, walkCacheLookupFields))
    , miss("WALK_CACHE_MISS", "Walk Cache access that missed.", fieldsOf(features, walkCacheLookupFields))
    , fill("WALK_CACHE_FILL", "Walk Cache fill event.", fieldsOf(features, walkCacheFillFields))
    , evict("WALK_CACHE_EVICT", "Walk Cache evict event.", fieldsOf(features, walkCacheEvictFields))
    , spill("WALK_CACHE_SPILL", "Walk Cache removals caused by fill to an occupied slot.")
    , flushes{{"WALK_CACHE_FLUSH", "Walk Cache flush event."},
              {"WALK_CACHE_FLUSH_ADDR", "Walk Cache flush (match address)  event.", walkCacheFlushAddressFields},
              {"WALK_CACHE_FLUSH_ADDR_RANGE", "Walk Cache flush (match address range) event.", walkCacheFlushRangeFields},
              {"WALK_CACHE_FLUSH_ASID", "Walk Cache flush (match ASID) event.", walkCacheFlushAsidFields},
              {"WALK_CACHE_FLUSH_VMID", "Walk Cache flush (match VMID) event.", walkCacheFlushVmidFields},
              {"WALK_CACHE_FLUSH_ALL", "Walk Cache flush all entries event."}}
{
}

void WalkCacheTraceSources::publish(kq::ComponentTrace &registry)
{
    for (kq::EventSourceBase *source : {&hit, &miss, &fill, &evict, &spill})
        registry.addTraceSource(source);
    flushes.publish(registry);
}

void WalkCacheTraceSources::lookedUp(const TLBLookupKey &key, bool isHit)
{
    (isHit ? hit : miss).fire(key.address, key.asid, key.vmid, isNonSecure(key.regime), isHypervisor(key.regime), exceptionLevelOf(key.regime));
    if (ofAll)
        ofAll->lookedUp(key, isHit);
}

void WalkCacheTraceSources::filled(const TLBLookupKey &key, const LastTable &table)
{
    const std::uint64_t offset = (std::uint64_t{1} << table.regionSizeLog2) - 1;
    fill.fire(table.regionSizeLog2, key.address & ~offset, lastLevel, table.address, key.asid, key.vmid,
              isNonSecure(key.regime), isHypervisor(key.regime), exceptionLevelOf(key.regime),
              table.space == PhysicalSpace::NonSecure, table.privilegedOnly | table.readOnly << 1, table.uxn, table.pxn);
    if (ofAll)
        ofAll->filled(key, table);
}

void WalkCacheTraceSources::evicted(const TLBLookupKey &key, const LastTable &table)
{
    evict.fire(table.regionSizeLog2, key.address, lastLevel, table.address, key.asid, key.vmid, isNonSecure(key.regime), isHypervisor(key.regime),
               exceptionLevelOf(key.regime));
    if (ofAll)
        ofAll->evicted(key, table);
}

void WalkCacheTraceSources::spilled()
{
    spill.fire();
    if (ofAll)
        ofAll->spilled();
}

void WalkCacheTraceSources::flushed(const TLBInvalidateRequest &request)
{
    flushes.fire(request);
    if (ofAll)
        ofAll->flushed(request);
}

} // namespace vmsa
