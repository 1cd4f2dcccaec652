/*
 * Walks translation tables with long descriptors for one address, in stage 1 or stage 2, down to
 * the page or block that maps it. At each level the entry is read and checked, then either the
 * next table is entered or the leaf is finished, which may write the access flag and dirty state
 * back to memory before the attributes are decoded. The steps share the current table, entry,
 * descriptor and level as members, and most return false once the walk is over, with the fault in
 * the result. Permissions of the upper tables gather in the result's last table, from which a
 * later walk can start at level 3. If a descriptor changes before its update, the whole walk is
 * done again.
 */
#include "Memory/VMSA/PageTableWalk.h"

#include "Features/CoreMemoryConfiguration.h"
#include "Features/UnpredictablePolicy.h"
#include "Framework/Bits.h"
#include "Memory/VMSA/TranslationRegisters.h"

#include <algorithm>

namespace vmsa {

namespace {

// A shift by 64 would be undefined, hence the separate case. ones(12) is 0xfff.
constexpr std::uint64_t ones(unsigned bits)
{
    return bits >= 64 ? ~std::uint64_t{0} : (std::uint64_t{1} << bits) - 1;
}

// Descriptor bits
constexpr std::uint64_t valid = bit(0), tableOrPage = bit(1);
// Bit 11 has further meanings: it helps to select the output space in Root tables, and stage 2
// reads it as clearXs.
constexpr std::uint64_t unprivilegedAccess = bit(6), readOnlyAccess = bit(7), accessFlag = bit(10), notGlobal = bit(11);
constexpr std::uint64_t noTranslation = bit(16), guarded = bit(50), dirtyBitModifier = bit(51),
                        contiguousHint = bit(52);
constexpr std::uint64_t privilegedXn = bit(53), unprivilegedXn = bit(54);
// Bit 7 has opposite senses: set, it permits writes in stage 2 but forbids them in stage 1.
constexpr std::uint64_t s2Read = bit(6), s2Write = bit(7);
constexpr std::uint64_t pxnTable = bit(59), uxnTable = bit(60), privilegedOnlyTable = bit(61), readOnlyTable = bit(62),
                        nsTable = bit(63);

// The state of a single walk. Members gather results as it proceeds, so each attempt needs a new
// object. The arguments are held by reference and have to outlive it.
class LongDescriptorWalk {
public:
    LongDescriptorWalk(WalkRangeParameters &range, PageTableAccess &tables,
                       const CoreMemoryConfiguration &configuration, const WalkRequest &request,
                       UnpredictablePolicy *policy)
        : range(range)
        , tables(tables)
        , configuration(configuration)
        , request(request)
        , policy(policy)
    {
    }

    // Whether the leaf was replaced while the walk was about to update it.
    bool mustRepeat() const { return changedMeanwhile; }
    const WalkResult &getResult() const { return result; }

    void run(const LastTable &start)
    {
        range.reportWarnings(policy);
        level = range.startLevel;
        if (range.disabled) {
            // fail() records the current level, so the level to report has to be set before the
            // call.
            level = range.outsideLevel;
            fail(ABT_TRANS);
            return;
        }
        table = {range.tableBase, walkSpace()};
        topBit = range.inputSize;
        bool cachedStart = false;
        // A region size of 0 means that no table was cached. Otherwise the copy brings along the
        // permissions of the levels that are skipped; without them a restriction from an upper
        // table would be lost. With 4 KB granules topBit becomes 12 + 9 = 21.
        if (start.regionSizeLog2) {
            path = start;
            table = {start.address, start.space};
            level = 3;
            topBit = lowBitOf(3) + range.stride();
            cachedStart = true;
        } else if (!outputFits(table.address)) {
            // A table base that is too large is reported for level 0, whatever the start level is.
            level = 0;
            fail(ABT_ADDRESS_SIZE);
            return;
        }

        for (;; ++level) {
            lowBit = lowBitOf(level);
            // Noted before the entry is read, so the result names the table even if its descriptor
            // faults. A walk that begins at level 3 without a cached table has skipped nothing
            // worth saving and leaves this out.
            if (level == 3 && (cachedStart || range.startLevel < 3)) {
                path.regionSizeLog2 = topBit;
                path.address = table.address;
                path.space = table.space;
            }
            if (!readEntry())
                return;
            const bool isLeaf = level == 3 || !(descriptor & tableOrPage);
            if (isLeaf) {
                finish();
                return;
            }
            if (!enterTable())
                return;
            // The next index ends where this one began: for 48-bit addresses and 4 KB granules the
            // levels use bits 47 to 39, 38 to 30, 29 to 21 and 20 to 12.
            topBit = lowBit;
        }
    }

private:
    // With 4 KB granules (shift 12, stride 9) this is 12 at level 3, 21 at level 2 and 30 at level
    // 1.
    unsigned lowBitOf(int atLevel) const { return (3 - atLevel) * range.stride() + range.granuleShift; }

    // The space of the first table, before any table descriptor changes it. The comparison needs
    // the regimes from El2Realm on to be those of Realm, except for El3Root, which is dealt with
    // first.
    PhysicalSpace walkSpace() const
    {
        if (request.regime == TranslationRegime::El3Root)
            return PhysicalSpace::Root;
        if (request.regime >= TranslationRegime::El2Realm)
            return PhysicalSpace::Realm;
        if (request.stage == 2)
            return isNonSecure(request.regime) || range.secureTablesNs ? PhysicalSpace::NonSecure
                                                                       : PhysicalSpace::Secure;
        return isNonSecure(request.regime) ? PhysicalSpace::NonSecure : PhysicalSpace::Secure;
    }

    // Returns false so that a step can end the walk with "return fail(...)". What the result
    // already holds stays, and a later fault replaces an earlier one.
    bool fail(FaultStatus status)
    {
        result.fault = FaultInfo(status, request.stage, level);
        result.level = level;
        return false;
    }

    // With an output size of 40 an address with bit 40 set doesn't fit. Data accesses are exempt
    // where the configuration doesn't limit them; instruction fetches aren't.
    bool outputFits(std::uint64_t address) const { return !(address & ~ones(range.outputSize)) || (request.isData && !configuration.limitsDataAddresses); }

    bool readEntry()
    {
        // Bits above topBit were used by upper levels or aren't translated. For address 0x12345678
        // at level 3 with 4 KB granules the index is 0x145, and the descriptor, 8 bytes each, is
        // 0xa28 into the table.
        const std::uint64_t index = (request.address & ones(topBit)) >> lowBit;
        entry = {table.address | index << 3, table.space};
        // The reader has filled in the fault itself, so just the level is added.
        if (!tables.readDescriptor(entry, request, range, level, descriptor, result.fault)) {
            result.level = level;
            return false;
        }
        if (!(descriptor & valid))
            return fail(ABT_TRANS);
        if (descriptor & tableOrPage)
            return true;
        // The remaining descriptors are blocks, which are permitted from a level on that depends
        // on the granule and on 52-bit addresses: with 4 KB from level 1, or 0 with ds52. At level
        // 3 this encoding is invalid.
        const int firstBlockLevel = range.granuleShift == 12   ? (range.ds52 ? 0 : 1)
                                    : range.granuleShift == 14 ? (range.ds52 ? 1 : 2)
                                                               : (range.oaLimit == 52 ? 1 : 2);
        if (level == 3 || level < firstBlockLevel)
            return fail(ABT_TRANS);
        if ((descriptor & noTranslation) && configuration.blockChangeLevel && configuration.faultsOnNt)
            return fail(ABT_TRANS);
        return true;
    }

    bool enterTable()
    {
        const std::uint64_t next = range.addressIn(descriptor, range.granuleShift);
        if (!outputFits(next))
            return fail(ABT_ADDRESS_SIZE);
        table.address = next;
        // The bits for the security state and for permissions below belong to stage 1 tables.
        if (request.stage == 2)
            return true;
        // Goes one way: once a Secure walk has entered non-secure memory, no lower table leads
        // back.
        if ((descriptor & nsTable) && table.space == PhysicalSpace::Secure)
            table.space = PhysicalSpace::NonSecure;
        if (!range.hierarchicalPermissionsDisabled) {
            // Flags are merged with OR, so a lower table can add restrictions but not lift any.
            path.readOnly |= (descriptor & readOnlyTable) != 0;
            // These tables serve one privilege level and have one execute-never bit, at the place
            // of uxn. It is kept as pxn, which is where decodeStage1 puts that of the leaf.
            if (request.hypervisorTables) {
                path.pxn |= (descriptor & uxnTable) != 0;
                return true;
            }
            path.privilegedOnly |= (descriptor & privilegedOnlyTable) != 0;
            path.uxn |= (descriptor & uxnTable) != 0;
            path.pxn |= (descriptor & pxnTable) != 0;
        }
        return true;
    }

    // Replaces the leaf descriptor in memory. False when the walk is over: after a fault, in which the mark is set, or because the
    // descriptor has changed meanwhile.
    bool update(std::uint64_t newValue, bool FaultInfo::*mark)
    {
        switch (tables.updateDescriptor(entry, request, range, level, descriptor, newValue, result.fault)) {
        case PageTableAccess::Update::Done:
            // Keeps the copy equal to memory. The dirty state may be updated right after the
            // access flag, and with the old value that would look like a change by somebody else;
            // the decoding also reads this copy.
            descriptor = newValue;
            return true;
        case PageTableAccess::Update::Failed:
            result.fault.*mark = true;
            return false;
        default:
            changedMeanwhile = true;
            return false;
        }
    }

    bool updateAccessFlag()
    {
        if (descriptor & accessFlag)
            return true;
        // Comes before the fault, so such a request succeeds with the flag clear. The result
        // mustn't be cached, or later accesses would hit it and the flag would stay clear.
        if (request.noHardwareUpdate) {
            result.notCacheable = true;
            return true;
        }
        const bool isInstruction = request.access == TranslationAccess::AtInstruction;
        // Debug accesses don't set the flag, so they fault even where hardware manages it, unless
        // they stand for an address translation instruction.
        if (!range.hwAccessFlag || (request.debug && !isInstruction))
            return fail(ABT_ACCESS);
        if (isInstruction && (request.debug || configuration.addressTranslationKeepsAccessFlag)) {
            result.notCacheable = true;
            return true;
        }
        return update(descriptor | accessFlag, &FaultInfo::accessFlagNotUpdated);
    }

    // Makes a clean, writable leaf dirty before a write. True also means that there was nothing to
    // do: whether the access is permitted isn't decided here.
    bool updateDirtyState()
    {
        if (!range.hwDirty || request.debug || !(descriptor & dirtyBitModifier) || !writes(request.access))
            return true;
        if (request.stage == 2) {
            // A read-write access that may not read is going to fail, so it mustn't leave the page
            // marked as dirty.
            if ((descriptor & s2Write) || (request.access == TranslationAccess::ReadWrite && !(descriptor & s2Read)))
                return true;
            return update(descriptor | s2Write, &FaultInfo::dirtyNotUpdated);
        }
        // Clearing the read-only bit has to be enough to permit the write; a page that upper
        // tables protect, or that this privilege can't reach, stays clean.
        const bool mayWrite
            = !path.readOnly && (request.privileged || (!path.privilegedOnly && (descriptor & unprivilegedAccess)));
        if (!(descriptor & readOnlyAccess) || !mayWrite)
            return true;
        return update(descriptor & ~readOnlyAccess, &FaultInfo::dirtyNotUpdated);
    }

    void finish()
    {
        result.level = level;
        const std::uint64_t base = range.addressIn(descriptor, lowBit);
        // Checked before the updates, so that a leaf with a bad address isn't modified in memory.
        if (!outputFits(base)) {
            fail(ABT_ADDRESS_SIZE);
            return;
        }
        if (!updateAccessFlag() || !updateDirtyState())
            return;

        // A level 2 block at 0x80000000 with 4 KB granules keeps the low 21 bits: address
        // 0x12345678 goes to 0x80145678.
        result.outputAddress = base | (request.address & ones(lowBit));
        result.sizeLog2 = lowBit;
        result.contiguous = (descriptor & contiguousHint) && range.contiguousCount(level);
        // With ds52 these descriptor bits are part of the output address, so the shareability
        // comes from the range.
        result.shareability = range.ds52 ? range.shareability : descriptor >> 8 & 3;
        if (request.stage == 2)
            decodeStage2();
        else
            decodeStage1();
        // The count is a logarithm: 16 joined pages of 4 KB have 4, which gives 12 + 4 = 16, an
        // entry for 64 KB.
        if (result.contiguous && configuration.useContiguousHint)
            result.sizeLog2 += range.contiguousCount(level);
        // Uses lowBit because sizeLog2 may have grown already. The joined block has to lie within
        // the input range as a whole.
        if (result.contiguous && configuration.checkContiguousRange && lowBit + range.contiguousCount(level) > range.inputSize)
            fail(ABT_TRANS);
        if (result.contiguous && configuration.checkContiguousEntries)
            checkContiguousBlock();
        else if (result.contiguous)
            checkPlaceInBlock();
    }

    void decodeStage1()
    {
        result.readOnly = (descriptor & readOnlyAccess) || path.readOnly;
        result.unprivileged = (descriptor & unprivilegedAccess) && !path.privilegedOnly;
        result.uxn = (descriptor & unprivilegedXn) || path.uxn;
        result.pxn = (descriptor & privilegedXn) || path.pxn;
        if (request.hypervisorTables) {
            result.unprivileged = result.uxn = false;
            // Takes the place of the value above, which came from bit 53; these tables have their
            // execute-never bit at 54.
            result.pxn = (descriptor & unprivilegedXn) || path.pxn;
        }
        // Secure tables in non-secure memory can't make global entries.
        const bool leftSecure = table.space == PhysicalSpace::NonSecure && walkSpace() == PhysicalSpace::Secure;
        result.nonGlobal = (descriptor & notGlobal) || leftSecure;
        result.guardedPage = configuration.hasBranchTargets && (descriptor & guarded);
        result.attrIndex = descriptor >> 2 & 7;
        // The page counts as read-only for now, but a write can make it dirty through another
        // walk. Not so if an upper table forbids writes, as no update of the leaf helps there.
        // After an update in this walk the bit is clear already.
        result.dirtyUpdatePending = range.hwDirty && !path.readOnly && (descriptor & readOnlyAccess) && (descriptor & dirtyBitModifier);
        result.space = stage1Space();
    }

    PhysicalSpace stage1Space() const
    {
        const bool ns = descriptor & bit(5);
        // The space of the table, not that of the regime, limits what a leaf can name: a
        // non-secure table leads to non-secure memory whatever its NS bit says.
        switch (table.space) {
        case PhysicalSpace::Root:
            if (descriptor & notGlobal) // the NSE bit of this regime
                return ns ? PhysicalSpace::Realm : PhysicalSpace::Root;
            return ns ? PhysicalSpace::NonSecure : PhysicalSpace::Secure;
        case PhysicalSpace::Realm:
            return ns && request.regime == TranslationRegime::El2Realm ? PhysicalSpace::NonSecure
                                                                       : PhysicalSpace::Realm;
        case PhysicalSpace::Secure:
            return ns ? PhysicalSpace::NonSecure : PhysicalSpace::Secure;
        default:
            return PhysicalSpace::NonSecure;
        }
    }

    void decodeStage2()
    {
        result.s2Access = descriptor >> 6 & 3;
        const bool xn1 = descriptor & unprivilegedXn, xn0 = descriptor & privilegedXn;
        result.s2UnprivilegedXn = xn1;
        // With the extension, bits 54 and 53 form one field: 0 lets both levels execute, 1 just
        // the unprivileged one, 2 neither and 3 just the privileged one. Without it bit 54 decides
        // for both.
        result.s2PrivilegedXn = configuration.stage2Xnx ? xn1 != xn0 : xn1;
        result.memAttr = descriptor >> 2 & 15;
        result.clearXs = descriptor & notGlobal;
        result.dirtyUpdatePending = range.hwDirty && !(descriptor & s2Write) && (descriptor & dirtyBitModifier);
        if (request.regime == TranslationRegime::El1Realm)
            result.space = descriptor & bit(55) ? PhysicalSpace::NonSecure : PhysicalSpace::Realm;
        else if (table.space == PhysicalSpace::Secure)
            result.space = range.secureOutputNs ? PhysicalSpace::NonSecure : PhysicalSpace::Secure;
        else
            result.space = PhysicalSpace::NonSecure;
    }

    // Checks the leaf alone: its output address has to fit its place among the entries that the contiguous hint joins.
    void checkPlaceInBlock()
    {
        // Of 16 joined pages the sixth entry has index 5, so bits 15 to 12 of its output address
        // have to be 5 as well.
        const std::uint64_t indexes = ones(range.contiguousCount(level));
        const std::uint64_t expected = (descriptor & ~(indexes << lowBit)) | (entry.address >> 3 & indexes) << lowBit;
        if (!policy || descriptor == expected)
            return;
        policy->warnings.note(UnpredictableWarning::ContiguousBitError, entry.address, descriptor, entry.address, expected);
        policy->contiguousBitError(entry.address, descriptor, entry.address, expected); // the translation stands
    }

    // All entries that the hint joins have to agree but for their addresses.
    void checkContiguousBlock()
    {
        if (!policy)
            return;
        const unsigned count = range.contiguousCount(level);
        // Each entry has 8 bytes, hence the 3: 16 entries begin at a multiple of 128 bytes.
        const std::uint64_t firstEntry = entry.address & ~ones(count + 3);
        const std::uint64_t indexBits = ones(count) << lowBit;
        // Bits that may differ: 63 to 55 in stage 1 and 58 to 55 in stage 2. Where hardware
        // updates leaves one by one, the access flag and the dirty state may differ too; the
        // latter is bit 7 in both stages.
        std::uint64_t ignored = request.stage == 1 ? ones(9) << 55 : ones(4) << 55;
        if (range.hwAccessFlag)
            ignored |= accessFlag;
        if (range.hwDirty && (descriptor & dirtyBitModifier))
            ignored |= readOnlyAccess;
        for (std::uint64_t i = 0; i <= ones(count); ++i) {
            const TableAddress other = {firstEntry | i << 3, entry.space};
            const std::uint64_t expected = (descriptor & ~indexBits) | i << lowBit;
            std::uint64_t contents = 0;
            // Kept apart from the result, because a failed read of a neighbour isn't a fault of
            // this translation unless the policy says so.
            FaultInfo ignoredFault;
            bool differs = false;
            if (!tables.readDescriptor(other, request, range, level, contents, ignoredFault)) {
                policy->warnings.note(UnpredictableWarning::ContiguousBitCheckAbort, other.address);
                differs = policy->contiguousBitCheckAbort(other.address, ignoredFault.status);
            } else if ((contents ^ expected) & ~ignored) {
                policy->warnings.note(UnpredictableWarning::ContiguousBitError, other.address, contents, entry.address, expected);
                differs = policy->contiguousBitError(other.address, contents, entry.address, expected);
            }
            // The loop goes on, so that the policy hears of the other entries too.
            if (differs)
                fail(ABT_TLB_CONFLICT);
        }
    }

    WalkRangeParameters &range;
    PageTableAccess &tables;
    const CoreMemoryConfiguration &configuration;
    const WalkRequest &request;
    UnpredictablePolicy *const policy;

    WalkResult result;
    // Refers into this object's own result; a copied walk would still write to that of the
    // original.
    LastTable &path = result.lastTable; // with the permissions gathered so far
    TableAddress table{}, entry{};
    std::uint64_t descriptor = 0;
    int level = 0;
    unsigned topBit = 0, lowBit = 0; // the address bits that select an entry at this level
    bool changedMeanwhile = false;
};

} // namespace

// Each attempt starts afresh from the same start, so nothing gathered from a descriptor that has
// since changed gets into the result. A null policy is allowed and skips the checks of contiguous
// entries.
WalkResult walkLongDescriptors(WalkRangeParameters &range, PageTableAccess &tables,
                               const CoreMemoryConfiguration &configuration, const WalkRequest &request,
                               const LastTable &start, UnpredictablePolicy *policy)
{
    for (;;) {
        LongDescriptorWalk walk(range, tables, configuration, request, policy);
        walk.run(start);
        if (!walk.mustRepeat())
            return walk.getResult();
    }
}

} // namespace vmsa
