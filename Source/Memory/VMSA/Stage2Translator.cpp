#include "Memory/VMSA/Stage2Translator.h"

#include "Features/CoreMemoryConfiguration.h"
#include "Features/UnpredictablePolicy.h"
#include "Framework/ComponentTrace.h"
#include "Memory/VMSA/ProtectionMap.h"
#include "Memory/VMSA/TLBEntry.h"

namespace vmsa {

namespace {

// Gives up an entry that no TLB holds.
void releaseUnheld(TLBEntry *entry)
{
    if (!entry->owner)
        entry->release();
}

// Whether the access is a fetch. Where no region is, a protection unit gives instructions other attributes than data.
bool isOfInstructions(const WalkRequest &request)
{
    return !request.isData && request.access == TranslationAccess::None;
}

} // namespace

Stage2Translator::Stage2Translator(const CoreMemoryConfiguration &configuration, const CoreCacheConfiguration &caches,
                                   PageTableAccess &tables)
    : context(configuration, caches)
    , needsProtectionUnit(configuration.guestsNeedRegionsOfEL2)
    , tables(tables)
    , tlb(configuration.stage2Tlb.size, VMSATLB::Stage2, configuration.stage2Tlb.conflictAborts)
    , walkCache(static_cast<std::int32_t>(configuration.stage2WalkCacheSize))
{
}

// Trace tools see the TLB and the walk cache as units below the core, if the core's registry can have such units.
void Stage2Translator::publishTraceSources(kq::ComponentTrace &registry, const CoreFeatures &features)
{
    if (kq::ComponentTrace *const ofTlb = registry.addComponent("S2TLB", "TLB")) {
        tlbTrace = std::make_unique<TlbTraceSources>(features, false, nullptr);
        tlbTrace->publish(*ofTlb);
        tlb.setTrace(tlbTrace.get());
    }
    if (kq::ComponentTrace *const ofCache = context.configuration.stage2WalkCacheSize ? registry.addComponent("S2WALKCACHE", "WALKCACHE") : nullptr) {
        walkCacheTrace = std::make_unique<WalkCacheTraceSources>(features, nullptr);
        walkCacheTrace->publish(*ofCache);
        walkCache.setTrace(walkCacheTrace.get());
    }
}

TLBEntry *Stage2Translator::translate(std::uint64_t ipa, PhysicalSpace space, const WalkRequest &request)
{
    const bool nonSecure = space != PhysicalSpace::Secure;
    const TLBLookupKey key{ipa, request.regime, protection && isOfInstructions(request) ? TLBEntry::fetchAsid : 0, context.getVmid(), nonSecure};
    TLBEntry *entry = tlb.lookup(key);
    if (tlbTrace)
        tlbTrace->lookedUp(key, request.isData, entry);
    if (entry && !(writes(request.access) && entry->s2DirtyBitModifier))
        return entry;
    if (entry)
        entry->release();

    entry = protection ? protectedEntry(ipa, space, request) : walk(ipa, nonSecure, request);
    if (entry->accessFault.status != NO_FAULT || entry->notCacheable || request.debug)
        return entry;
    if (!tlb.insert(*entry))
        entry->accessFault = FaultInfo(ABT_TLB_CONFLICT, 2, entry->stage2Level);
    else if (tlbTrace)
        tlbTrace->filled(*entry, request.isData);
    return entry;
}

// Makes a stage-2 entry from a region of EL2's protection unit, whose fields mean the same for both stages.
TLBEntry *Stage2Translator::protectedEntry(std::uint64_t ipa, PhysicalSpace space, const WalkRequest &request)
{
    using namespace Permission;
    const ProtectionMap::Area area = protection->areaAt(ipa, !isOfInstructions(request));
    const bool isWalk = request.access == TranslationAccess::TableWalk;
    const bool isWithoutUnit = area.region == ProtectionMap::Area::Default && !area.isBackground, isRegion = area.region < ProtectionMap::Area::Overlap;
    const bool isSecure = space == PhysicalSpace::Secure, disagrees = context.is64Bit && isRegion && context.spaces.mustAgree && area.isNonSecure == isSecure;
    if (disagrees || (isWithoutUnit ? needsProtectionUnit : area.fault == ABT_TRANS && (!area.isBackground || isWalk))) {
        auto *entry = new TLBEntry(FaultInfo(ABT_TRANS, 2, 0));
        entry->accessFault.ipa = {ipa, space != PhysicalSpace::Secure};
        return entry;
    }
    if (context.is64Bit && isRegion) {
        const bool toNonSecure = isSecure && !area.isNonSecure ? context.spaces.secureGoesToNonSecure : !context.spaces.nonSecureGoesToSecure;
        space = toNonSecure ? PhysicalSpace::NonSecure : PhysicalSpace::Secure;
    }
    auto *entry = new TLBEntry(ipa, area.sizeLog2, ipa, space, request.regime);
    const std::uint8_t permissions = area.isBackground ? std::uint8_t{All} : area.permissions;
    if (area.isBackground && context.policy)
        context.policy->warnings.note(UnpredictableWarning::BackgroundPermissions, false, permissions);
    const MemoryAttributes attributes = area.isBackground ? MemoryAttributes::normal(MemoryAttributes::WriteBackBothAllocate, MemoryAttributes::NonShareable) : area.attributes;
    constexpr std::uint32_t codes[] = {0, 3, 2}; // how entries of tables encode MemoryAttributes::shareability
    entry->asid = isOfInstructions(request) ? TLBEntry::fetchAsid : 0;
    entry->vmid = context.getVmid();
    entry->ipaNonSecure = !isSecure;
    entry->stage2Context = &context;
    entry->hasStage2 = true;
    entry->s2Access = permissions & (Read | Write);
    entry->s2UnprivilegedXn = entry->s2PrivilegedXn = !(permissions & Execute);
    if (isRegion && context.configuration.stage2Xnx)
        entry->s2PrivilegedXn = area.executeNever == 1 || area.executeNever == 2;
    entry->s2MemAttr = attributes.isNormal() ? ((attributes.outer & 3) + 1) << 2 | ((attributes.inner & 3) + 1) : static_cast<unsigned>(attributes.type);
    entry->s2Shareability = codes[attributes.shareability];
    entry->setStage1Attributes(MemoryAttributes::normal(MemoryAttributes::WriteBackBothAllocate, MemoryAttributes::NonShareable));
    return entry;
}

TLBEntry *Stage2Translator::walk(std::uint64_t ipa, bool nonSecure, const WalkRequest &request)
{
    WalkRequest ipaWalk = request;
    ipaWalk.address = ipa;
    ipaWalk.stage = 2;
    const TLBLookupKey key = {ipa, request.regime, 0, context.getVmid(), nonSecure};
    const LastTable start = walkCache.lookup(key);
    if (walkCacheTrace)
        walkCacheTrace->lookedUp(key, start.regionSizeLog2 != 0);
    const WalkResult result = walkLongDescriptors(context.selectRange(ipa, nonSecure), tables, context.configuration,
                                                  ipaWalk, start, context.policy);
    if (result.fault.status != NO_FAULT) {
        auto *entry = new TLBEntry(result.fault);
        entry->accessFault.ipa = {ipa, nonSecure};
        return entry;
    }
    if (!request.debug && !start.regionSizeLog2 && result.lastTable.regionSizeLog2) {
        walkCache.fill(key, result.lastTable);
        if (walkCacheTrace)
            walkCacheTrace->filled(key, result.lastTable);
    }

    auto *entry = new TLBEntry(ipa, result.sizeLog2, result.outputAddress, result.space, request.regime);
    entry->asid = 0;
    entry->vmid = context.getVmid();
    entry->ipaNonSecure = nonSecure;
    entry->stage2Context = &context;
    entry->hasStage2 = true;
    entry->stage2Level = result.level;
    entry->s2Access = result.s2Access;
    entry->s2UnprivilegedXn = result.s2UnprivilegedXn;
    entry->s2PrivilegedXn = result.s2PrivilegedXn;
    entry->s2DirtyBitModifier = result.dirtyUpdatePending;
    entry->s2MemAttr = result.memAttr;
    entry->s2Shareability = result.shareability;
    entry->clearXs = result.clearXs;
    entry->contiguousHint = result.contiguous;
    entry->notCacheable = result.notCacheable;
    entry->setStage1Attributes(
        MemoryAttributes::normal(MemoryAttributes::WriteBackBothAllocate, MemoryAttributes::NonShareable));
    return entry;
}

// While stage 1 is off, HCR_EL2.DC can make all memory of guests Normal and cacheable.
void Stage2Translator::applyDefault(TLBEntry &entry)
{
    entry.stage2Context = &context;
    if (entry.isFlat && context.defaultCacheable) {
        const std::uint32_t tagged = context.defaultTagged * std::uint32_t{MemoryAttributes::Tagged};
        entry.setStage1Attributes(
            MemoryAttributes::normal(MemoryAttributes::WriteBackBothAllocate | tagged, MemoryAttributes::NonShareable));
    }
}

void Stage2Translator::applyToEntry(TLBEntry &entry, std::uint64_t address, const WalkRequest &request)
{
    const std::uint64_t ipa = entry.ipaOf(address);
    TLBEntry *stage2 = translate(ipa, entry.ipaPas, request);
    if (stage2->accessFault.status != NO_FAULT) {
        entry.accessFault = stage2->accessFault;
        releaseUnheld(stage2);
        return;
    }

    // The entry only covers the smaller one of the two pages.
    if (stage2->vaMask < entry.vaMask) {
        entry.vaMask = stage2->vaMask;
        entry.sizeLog2 = stage2->sizeLog2;
        entry.vaBase = address & ~entry.vaMask;
    }
    entry.paBase = stage2->outputAddress(ipa) & ~entry.vaMask;
    entry.pas = stage2->pas;
    entry.hasStage2 = true;
    entry.stage2Level = stage2->stage2Level;
    entry.s2Access = stage2->s2Access;
    entry.s2UnprivilegedXn = stage2->s2UnprivilegedXn;
    entry.s2PrivilegedXn = stage2->s2PrivilegedXn;
    entry.s2DirtyBitModifier = stage2->s2DirtyBitModifier;
    entry.s2MemAttr = stage2->s2MemAttr;
    entry.s2Shareability = stage2->s2Shareability;
    entry.clearXs = stage2->clearXs;
    entry.contiguousHint &= stage2->contiguousHint;
    entry.notCacheable |= stage2->notCacheable;
    entry.setStage1Attributes(MemoryAttributes(entry.getStage1Attributes()));
    releaseUnheld(stage2);
}

bool Stage2Translator::translateTableAddress(TableAddress &address, MemoryAttributes &attributes,
                                             const WalkRequest &walk, bool isUpdate, FaultInfo &fault)
{
    WalkRequest request = walk;
    request.access = isUpdate ? TranslationAccess::Write : TranslationAccess::TableWalk;
    TLBEntry *stage2 = translate(address.address, address.space, request);
    fault = stage2->accessFault;
    if (fault.status == NO_FAULT) {
        const bool isDevice = !stage2->getAttributes().isNormal();
        const unsigned needed = isUpdate ? 3 : 1;
        const bool leftRealm = walk.regime == TranslationRegime::El1Realm && stage2->pas != PhysicalSpace::Realm;
        if ((isDevice && context.protectedTableWalk) || (stage2->s2Access & needed) != needed || leftRealm)
            fault = FaultInfo(ABT_PERM, 2, stage2->stage2Level);
        else if (isDevice)
            attributes = MemoryAttributes::normal(MemoryAttributes::NonCacheable, MemoryAttributes::OuterShareable);
        else
            attributes = stage2->behindStage2(attributes);
        if (!context.dataCacheEnabled)
            attributes.setCaching(MemoryAttributes::NonCacheable);
    }
    if (fault.status == NO_FAULT) {
        address = {stage2->outputAddress(address.address), stage2->pas};
    } else {
        fault.s1ptw = true;
        fault.ipa = {address.address, address.space != PhysicalSpace::Secure};
    }
    releaseUnheld(stage2);
    return fault.status == NO_FAULT;
}

void Stage2Translator::invalidate(const TLBInvalidateRequest &request, bool keepWalkCache)
{
    if (tlbTrace)
        tlbTrace->flushed(request);
    tlb.invalidate(request);
    if (!keepWalkCache)
        walkCache.flush(request);
}

void Stage2Translator::invalidateAll()
{
    if (tlbTrace)
        tlbTrace->flushedWhole();
    tlb.invalidateAll();
    walkCache.flushAll();
}

void Stage2Translator::serialize(cp::SerializationInterface &serializer)
{
    tlb.serialize("stage2_tlb", serializer, [this](TLBEntry &entry) { entry.stage2Context = &context; });
    walkCache.serialize("stage2_walk_cache", serializer);
}

} // namespace vmsa
