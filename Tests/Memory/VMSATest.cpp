// Tests the MMU: page table walks in each format, permissions and faults, two stages, and TLB entries.

#include "Memory/VMSA/VMSA.h"

#include "Debug/Checkpoint/JSONSerialization.h"
#include "Features/CoreCacheConfiguration.h"
#include "Features/CoreFeatures.h"
#include "Features/CoreMemoryConfiguration.h"
#include "Memory/TableMemory.h"
#include "Memory/VMSA/MaintenanceOperations.h"
#include "Memory/VMSA/VMSATLB.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>
#include <set>
#include <string_view>

namespace {

using Regime = vmsa::TranslationRegisters;
using Bus = qx::MemoryAttributes;

// Counts how often a mapping was declared invalid, which shows whether maintenance or an update
// has reached it.
class Observer final : public qx::MemoryMapping::Observer {
public:
    void mappingInvalidated(qx::MemoryMapping *) override { ++count; }
    int count = 0;
};

// One core's MMU, whose walks read the map words. Translation is off until startEl1. mapPage then
// changes pages without any TLB maintenance; tests that need it do it themselves.
class VMSATest : public testing::Test {
protected:
    VMSATest()
    {
        features.profile = CoreFeatures::SixtyFourBitProfile;
        features.hasEL2 = features.hasEL3 = true;
        configuration.mainTlb = {.present = true, .size = 16};
        configuration.stage1Tlb = configuration.stage2Tlb = {.present = true, .size = 16};
        configuration.stage1WalkCacheSize = 8;
        configuration.hardwareUpdateLevel = 2;
        // Table addresses that aren't in the map give bus errors. Synchronous ones are reported as
        // faults of the access that caused the walk, where the tests can see them.
        for (const ExternalAbortKind kind : {ExternalAbortKind::WalkRead, ExternalAbortKind::WalkWriteThroughRead, ExternalAbortKind::WalkNonCacheableRead})
            configuration.externalAborts[std::size_t(kind)].synchronous = true;
        auto memory = std::make_unique<TableMemory>(words);
        // Kept before the unique_ptr is moved into the VMSA, which owns the object from then on.
        // The pointer is good for as long as vmsa is.
        tables = memory.get();
        vmsa = std::make_unique<VMSA>("cpu0", features, caches, configuration, std::move(memory));
        for (unsigned level : {1, 2, 3})
            vmsa->setLevelWidth(level, true);
    }

    // EL1, translating 48 bits through 4 KB pages: the tables map one gigabyte from address 0.
    void startEl1()
    {
        vmsa->setTranslationContext(true, 1, false);
        vmsa->writeRegister(level0, &Regime::ttbr0, 1);
        // Both registers point to the same table, so 0xffff000000212345 leads to the same
        // descriptors as 0x212345.
        vmsa->writeRegister(level0, &Regime::ttbr1, 1);
        vmsa->writeRegister(0x44ff, &Regime::mair, 1); // attribute 0 write-back, 1 non-cacheable
        vmsa->writeRegister(0x2'00000000 | 16 << 16 | 2u << 30 | 16 | std::uint64_t{3} << 39, &Regime::tcr, 1); // 40 bits out, HA and HD
        vmsa->writeSctlr(0x1005, 1); // M, C, I
        // Replaces the whole map, so whatever a test wrote into it before this call is gone.
        words = {{level0, level1 | 3}, {level1, level2 | 3}};
        // Eight entries of levels 2 and 3 are present but invalid, which makes them translation
        // faults. Entries beyond them are missing and cause external aborts.
        for (std::uint64_t i = 0; i < 8; ++i)
            words[level2 + 8 * i] = words[level3 + 8 * i] = 0;
        words[level2] = level3 | 3;
    }
    // The 3 makes the descriptor a valid page, so callers give only the address and attributes.
    // Pages 0 to 511 fit into the table.
    void mapPage(std::uint64_t page, std::uint64_t descriptor) { words[level3 + 8 * page] = descriptor | 3; }

    qx::MemoryMapping &data(std::uint64_t address, bool unprivileged = false)
    {
        return *vmsa->translateData(address, {.isUnprivileged = unprivileged});
    }
    // The fault of an access, NO_FAULT when it is allowed.
    FaultStatus access(qx::MemoryMapping &mapping, std::uint64_t address, std::uint32_t kind, std::uint32_t flags = 0)
    {
        std::uint64_t stop;
        // Cleared first, so that the status can't be left over from an earlier access.
        vmsa->faultInfo() = {};
        return mapping.checkAccess(address, kind, 2, stop, 1, flags) == qx::AccessCheck::Proceed
                   ? NO_FAULT
                   : vmsa->faultInfo().status;
    }
    // Compares the text of the names. The name has to be in the table, because the result is used
    // without a check.
    static const TlbiOperation &tlbi(std::string_view name)
    {
        return *std::ranges::find(tlbiOperations, name,
                                  [](const TlbiOperation &row) { return std::string_view(row.name); });
    }
    static const AtOperation &at(std::string_view name)
    {
        return *std::ranges::find(atOperations, name,
                                  [](const AtOperation &row) { return std::string_view(row.name); });
    }

    static constexpr std::uint64_t level0 = 0x10000, level1 = 0x11000, level2 = 0x12000, level3 = 0x13000;
    // Bits of stage 1 descriptors. With el0 clear a page belongs to the kernel alone; readOnly
    // takes writes from everybody.
    static constexpr std::uint64_t af = 1 << 10, innerShareable = 3 << 8, el0 = 1 << 6, readOnly = 1 << 7;
    // dbm together with readOnly marks a page as clean but writable: hardware may clear readOnly
    // at the first write.
    static constexpr std::uint64_t dbm = std::uint64_t{1} << 51, uxn = std::uint64_t{1} << 54;

    CoreFeatures features;
    CoreCacheConfiguration caches{features};
    CoreMemoryConfiguration configuration;
    std::map<std::uint64_t, std::uint64_t> words;
    const TableMemory *tables;
    std::unique_ptr<VMSA> vmsa;
};

TEST_F(VMSATest, FlatAddressesKeepTheirPlace)
{
    qx::MemoryMapping &load = data(0x12345678);
    ASSERT_TRUE(load.isValid());
    EXPECT_EQ(load.getOutputAddress(0x12345678), 0x12345678u);
    EXPECT_EQ(load.getPageBase(0x12345678), 0x12345000u);
    // Data is Device-nGnRnE, code is Normal memory that isn't cached while SCTLR.I is clear.
    EXPECT_EQ(load.getTransactionAttributes(qx::ReadAccess)->attributes, Bus::Privileged | Bus::OuterShareable);
    EXPECT_EQ(load.getTransactionAttributes(qx::ReadAccess)->masterId, features.busMasterId());
    EXPECT_EQ(vmsa->translateFetch(0x8000)->getTransactionAttributes(qx::ReadAccess)->attributes,
              Bus::Privileged | Bus::OuterShareable | Bus::Instruction | 0x33);
    // Pages of one regime share their mapping.
    EXPECT_EQ(&data(0x77000000), &load);

    // The address isn't a multiple of 4 in either access. The check goes by the flag, so it is the
    // caller who has to say that an access is unaligned.
    EXPECT_EQ(access(load, 0x1002, qx::ReadAccess), NO_FAULT);
    EXPECT_EQ(access(load, 0x1002, qx::WriteAccess, qx::AccessFlags::unaligned), ABT_ALIGN);
    EXPECT_EQ(vmsa->faultInfo().address, 0x1002u);
    // 0x21 is an alignment fault, and 0x40 says that it was a write.
    EXPECT_EQ(vmsa->faultInfo().getSyndrome(0), 0x61u);
}

TEST_F(VMSATest, FlatAddressesEndAtThePhysicalSize)
{
    // The first address that the physical size doesn't cover. The four bytes just below it still
    // work, so the limit is exact.
    const std::uint64_t beyond = std::uint64_t{1} << caches.physicalAddressBits;
    qx::MemoryMapping &mapping = data(beyond);
    EXPECT_FALSE(mapping.isValid());
    EXPECT_EQ(access(mapping, beyond, qx::ReadAccess), ABT_ADDRESS_SIZE);
    EXPECT_EQ(access(data(beyond - 4), beyond - 4, qx::ReadAccess), NO_FAULT);
}

TEST_F(VMSATest, PermissionsComeFromDescriptors)
{
    startEl1();
    const struct {
        const char *rule;
        std::uint64_t descriptor;
        bool unprivileged;
        std::uint32_t kind;
        FaultStatus fault;
    } cases[] = {
        {"the kernel writes its page", af, false, qx::WriteAccess, NO_FAULT},
        {"EL0 can't read it", af, true, qx::ReadAccess, ABT_PERM},
        {"a shared page", af | el0, true, qx::WriteAccess, NO_FAULT},
        {"a read-only page is read", af | el0 | readOnly, true, qx::ReadAccess, NO_FAULT},
        {"but not written", af | readOnly, false, qx::WriteAccess, ABT_PERM},
    };
    std::uint64_t page = 0;
    for (const auto &test : cases) {
        // Each case has a page of its own, so no entry of an earlier one can answer and no
        // maintenance is needed.
        mapPage(page, 0x40000000 | test.descriptor);
        const std::uint64_t address = page++ << 12 | 0x123;
        qx::MemoryMapping &mapping = data(address, test.unprivileged);
        EXPECT_EQ(mapping.getOutputAddress(address), 0x40000123u) << test.rule;
        EXPECT_EQ(access(mapping, address, test.kind), test.fault) << test.rule;
    }
    EXPECT_EQ(vmsa->faultInfo().getSyndrome(0), 0x4fu); // permission fault, level 3, write
}

TEST_F(VMSATest, SecureSoftwareCanBeKeptFromNonSecureCode)
{
    constexpr std::uint64_t nonSecure = 1 << 5;
    startEl1();
    vmsa->setTranslationContext(false, 1, false);
    mapPage(0, 0x40000000 | af);
    mapPage(1, 0x40000000 | af | nonSecure);
    const auto fetch = [&](std::uint64_t address) { return access(*vmsa->translateFetch(address), address, qx::ReadAccess); };
    // The setting goes on and off again without maintenance in between, so it has to apply to
    // translations that are already known, in both directions. Only fetches from the Non-secure
    // page depend on it; data can still be read there.
    for (const bool isConfined : {false, true, false}) {
        vmsa->confineSecureFetches(isConfined);
        EXPECT_EQ(fetch(0), NO_FAULT);
        EXPECT_EQ(fetch(0x1000), isConfined ? ABT_PERM : NO_FAULT);
        EXPECT_EQ(access(data(0x1000), 0x1000, qx::ReadAccess), NO_FAULT);
    }
}

TEST_F(VMSATest, WalkFaultsSayWhere)
{
    startEl1();
    mapPage(1, 0x40000000); // no access flag, and HA is off below
    words[level2 + 8] = 0x80000000 | af | 1; // a block
    // Gives 0 for an access that is allowed, which is distinct from the fault codes expected
    // below.
    const auto syndrome = [&](std::uint64_t address) {
        qx::MemoryMapping &mapping = data(address);
        return access(mapping, address, qx::ReadAccess) == NO_FAULT ? 0 : vmsa->faultInfo().getSyndrome(0);
    };
    // Entry 0 of level 3 is present but 0. For 0x400000 the index at level 2 is 2, whose entry is
    // 0 as well, so that walk ends one level earlier.
    EXPECT_EQ(syndrome(0x0000), 0x07u); // translation, level 3
    EXPECT_EQ(syndrome(0x400000), 0x06u); // translation, level 2
    // Bit 39 selects entry 1 of level 0. The map has no such word, so the walk gets a bus error
    // rather than an invalid descriptor.
    EXPECT_EQ(syndrome(0x8000000000), 0x14u); // external abort on the walk, level 0
    // TTBR0 covers 48 bits from 0 up and TTBR1 those at the top. Bit 49 alone is in neither range,
    // so it faults before any table is read.
    EXPECT_EQ(syndrome(0x2000000000000), 0x04u); // between the tables
    // Entry 2 of level 0, for addresses from 2 << 39. With 4 KB pages this level can't have
    // blocks, so a descriptor without bit 1 counts as invalid.
    words[level0 + 16] = 0x80000000 | af | 1;
    EXPECT_EQ(syndrome(0x10000000000), 0x04u); // a block where there are only tables
    EXPECT_EQ(syndrome(0x212345), 0u);
    // The block starts at 0x200000, so the offset is 0x12345.
    EXPECT_EQ(data(0x212345).getOutputAddress(0x212345), 0x80012345u);
    EXPECT_EQ(syndrome(0xffff000000212345), 0u); // through TTBR1
    EXPECT_EQ(syndrome(0x1000), 0u); // hardware sets the flag
    EXPECT_TRUE(words[level3 + 8] & af);
}

// Software needn't invalidate entries that no TLB holds.
TEST_F(VMSATest, WalksSeeWhatHasChangedOnAKnownWay)
{
    // Without a walk cache no level above the page may be remembered, so a changed table has to be
    // noticed at the next page that isn't in the TLB.
    configuration.stage1WalkCacheSize = 0;
    startEl1();
    constexpr std::uint64_t otherTable = 0x14000, readOnlyTable = std::uint64_t{1} << 62;
    for (std::uint64_t page = 0; page < 8; ++page) {
        mapPage(page, 0x80000 | page << 12 | af);
        words[otherTable + 8 * page] = 0x90000 | page << 12 | af | 3;
    }
    EXPECT_EQ(data(0x1000).getOutputAddress(0x1000), 0x81000u);
    EXPECT_EQ(data(0x2000).getOutputAddress(0x2000), 0x82000u);
    // Pages 1 and 2 were reached through the old table. Page 3 is new to the TLB, so its walk has
    // to take the new one: 0x93000, not 0x83000. The later steps use fresh pages for the same
    // reason.
    words[level2] = otherTable | 3;
    EXPECT_EQ(data(0x3000).getOutputAddress(0x3000), 0x93000u);
    EXPECT_EQ(access(data(0x3000), 0x3000, qx::WriteAccess), NO_FAULT);
    // Bit 62 of a table forbids writes to all that lies below it, although the page's own
    // descriptor allows them.
    words[level2] = otherTable | 3 | readOnlyTable;
    EXPECT_EQ(access(data(0x4000), 0x4000, qx::WriteAccess), ABT_PERM);
    words[level0] = 0;
    EXPECT_FALSE(data(0x5000).isValid());
}

TEST_F(VMSATest, TablesOfAllGranulesLeadToPagesAndBlocks)
{
    constexpr std::uint64_t address = 0x9abc'def1'2348, output = std::uint64_t{7} << 36, leaf = 0x701;
    configuration.granule16K = configuration.granule64K = true;
    startEl1();
    for (const unsigned granule : {12, 14, 16}) {
        // The register's codes aren't in order of size: 0 is 4 KB, 2 is 16 KB and 1 is 64 KB. A
        // table fills one granule with entries of 8 bytes, so it resolves 9, 11 or 13 bits.
        const unsigned selector = granule == 12 ? 0 : granule == 14 ? 2 : 1, indexBits = granule - 3;
        vmsa->writeRegister(0x2'00000000 | selector << 14 | 2u << 30 | 16 << 16 | 16, &Regime::tcr, 1); // 48 bits in, 40 out
        // Rounds the number of levels up. For 4 KB, 36 bits at 9 each need 4 levels, from level 0;
        // for 64 KB, 32 bits at 13 each need 3, from level 1.
        const int startLevel = 4 - static_cast<int>((48 - granule + indexBits - 1) / indexBits);
        for (const int lastLevel : {2, 3}) {
            // All rounds translate the same address, so the previous round's entry has to go.
            vmsa->maintainTlb(tlbiOperations[0], 0, true, false);
            words.clear();
            for (int level = startLevel; level <= lastLevel; ++level) {
                // Each level has its table in a megabyte of its own, so the next table is 0x100000
                // further on.
                const std::uint64_t table = std::uint64_t(level + 1) << 20;
                const unsigned lowestBit = granule + (3 - level) * indexBits;
                // For 4 KB at level 3 this is 0x9abcdef12 & 0x1ff = 0x112. The map has only the
                // entries on this one path, so a walk with a wrong index would get a bus error.
                const std::uint64_t index = (address & 0xffff'ffff'ffff) >> lowestBit & ((1u << indexBits) - 1);
                words[table + 8 * index]
                    = level < lastLevel ? (table + 0x100000) | 3 : output | leaf | (level == 3 ? 2 : 0);
            }
            vmsa->writeRegister(std::uint64_t(startLevel + 1) << 20, &Regime::ttbr0, 1);
            // A block keeps more bits of the address than a page. At level 2 with 4 KB these are
            // 21 bits, here 0x112348.
            const std::uint64_t offset = address & ((std::uint64_t{1} << (granule + (3 - lastLevel) * indexBits)) - 1);
            EXPECT_EQ(data(address).getOutputAddress(address), output | offset)
                << "granule of 2^" << granule << ", level " << lastLevel;
        }
    }
}

TEST_F(VMSATest, DirtyStateIsUpdatedByTheFirstWrite)
{
    startEl1();
    mapPage(0, 0x40000000 | af | readOnly | dbm | uxn);
    vmsa->translateData(0, {.isDebug = true})->release(); // a debugger first: that updates nothing, and keeps nobody from it
    std::uint64_t stop;
    qx::MemoryMapping &clean = data(0);
    EXPECT_EQ(clean.checkAccess(0, qx::ReadAccess, 0, stop, 1, 0), qx::AccessCheck::Proceed);
    Observer observer;
    clean.addObserver(&observer);
    // The write is permitted, but first readOnly is cleared in the table and the old mapping ends,
    // which the observer sees. The caller has to translate again, as the last line does.
    EXPECT_EQ(clean.checkAccess(0, qx::WriteAccess, 0, stop, 1, 0), qx::AccessCheck::Retry);
    EXPECT_EQ(observer.count, 1);
    EXPECT_FALSE(words[level3] & readOnly);
    EXPECT_EQ(access(data(0), 0, qx::WriteAccess), NO_FAULT);
}

// The core remembers that the first write to a clean page makes it writable. If tables forbid writes by then, the page stays clean.
TEST_F(VMSATest, DirtyStateIsKeptWhereWritesAreForbidden)
{
    constexpr std::uint64_t readOnlyTable = std::uint64_t{1} << 62, privilegedTable = std::uint64_t{1} << 61, clean = 0x40000000 | af | readOnly | dbm | uxn;
    configuration.stage1WalkCacheSize = 0;
    startEl1();
    // table is added to the descriptor of level 2, page to that of the page, after the core has
    // got to know the old ones. isUpdated says whether the write may still clear readOnly.
    const struct {
        const char *what;
        std::uint64_t table, page;
        bool unprivileged, isUpdated;
    } cases[] = {
        {"nothing has changed", 0, el0, true, true},
        {"a read-only table", readOnlyTable, el0, false, false},
        {"a table of the kernel's", privilegedTable, el0, true, false},
        {"... for the kernel", privilegedTable, el0, false, true},
        {"a page of the kernel's", 0, 0, true, false},
    };
    for (const auto &[what, table, page, unprivileged, isUpdated] : cases) {
        vmsa->maintainTlb(tlbi("VMALLE1"), 0, true, false);
        words[level2] = level3 | 3;
        mapPage(0, clean | el0);
        // Translated while everything still allows the write. The tables change behind this
        // mapping, without maintenance, so the update has to look at them again.
        qx::MemoryMapping &known = data(0, unprivileged);
        words[level2] |= table;
        mapPage(0, clean | page);
        // Whether the access itself succeeds doesn't matter here. What counts is whether the
        // descriptor in memory was changed.
        access(known, 0, qx::WriteAccess);
        EXPECT_EQ(!(words[level3] & readOnly), isUpdated) << what;
    }
}

TEST_F(VMSATest, MaintenanceEndsMappings)
{
    startEl1();
    // The low bits of an operand are the address >> 12, so 0x1 means the page at 0x1000. For
    // RVAE1, bit 46 says 4 KB; number and scale are 0, which gives 1 << 1 = 2 pages from address
    // 0.
    const struct {
        const char *operation;
        std::uint64_t operand;
        bool ends;
    } cases[] = {
        {"VAE1", 0x1, false}, // the next page
        {"VAE1", 0x0, true},  {"VAAE1IS", 0x0, true}, {"ASIDE1", std::uint64_t{7} << 48, false}, // the entry is global
        {"VMALLE1", 0, true}, {"ALLE2", 0, false},    {"RVAE1", std::uint64_t{1} << 46, true}, // two pages
    };
    for (const auto &test : cases) {
        mapPage(0, 0x40000000 | af);
        Observer observer;
        qx::MemoryMapping &mapping = data(0);
        mapping.addObserver(&observer);
        // The descriptor changes before the maintenance, so the output address then shows which
        // entry answered: 0x40000000 is the old one, 0x50000000 comes from a new walk.
        mapPage(0, 0x50000000 | af);
        vmsa->maintainTlb(tlbi(test.operation), test.operand, true, false);
        EXPECT_EQ(observer.count, test.ends) << test.operation;
        EXPECT_EQ(data(0).getOutputAddress(0), test.ends ? 0x50000000u : 0x40000000u) << test.operation;
        // The observer is a local variable. A mapping that lives on would keep a pointer to it
        // beyond this round.
        if (!observer.count)
            mapping.removeObserver(&observer);
        vmsa->maintainTlb(tlbi("VMALLE1"), 0, true, false);
    }
}

TEST_F(VMSATest, HostsChangeTheirPagesWhateverGuestTheyChose)
{
    constexpr std::uint64_t guest = std::uint64_t{5} << 48, hasHost = 1 << 27;
    startEl1();
    vmsa->setVTTBR(guest);
    // With bit 27 and the host extension, VAE1 means the host's own translations at EL2. These
    // belong to no guest, so the VMID 5 in VTTBR mustn't keep the operation from finding them.
    vmsa->writeHcr(1u << 31 | hasHost);
    vmsa->setHostExtensionEnabled(true);
    vmsa->setTranslationContext(true, 2, false);
    vmsa->writeRegister(level0, &Regime::ttbr0, 2);
    vmsa->writeRegister(0xff, &Regime::mair, 2);
    vmsa->writeRegister(0x2'00000000 | 16 << 16 | 2u << 30 | 16, &Regime::tcr, 2);
    vmsa->writeSctlrEl2(0x1005);
    // The second round shows the result: if the entry of the first survived VAE1, the page would
    // still be at 0x40000000.
    for (const std::uint64_t place : {0x40000000, 0x50000000}) {
        mapPage(0, place | af);
        vmsa->maintainTlb(tlbi("VAE1"), 0, true, false);
        EXPECT_EQ(data(0).getOutputAddress(0), place);
    }
}

TEST_F(VMSATest, AddressSpacesAreKeptApart)
{
    startEl1();
    constexpr std::uint64_t notGlobal = 1 << 11;
    mapPage(0, 0x40000000 | af | notGlobal);
    EXPECT_EQ(data(0).getOutputAddress(0), 0x40000000u);
    // Nothing is invalidated. ASID 5 has no entry yet and walks to the new page, while ASID 0
    // still finds its old one when it comes back.
    mapPage(0, 0x50000000 | af | notGlobal);
    vmsa->writeRegister(level0 | std::uint64_t{5} << 48, &Regime::ttbr0, 1);
    EXPECT_EQ(data(0).getOutputAddress(0), 0x50000000u);
    vmsa->writeRegister(level0, &Regime::ttbr0, 1);
    EXPECT_EQ(data(0).getOutputAddress(0), 0x40000000u);
}

// Secure tables that lie in Non-secure memory can't make pages global.
TEST_F(VMSATest, GlobalPagesAreOfAllAddressSpacesUnlessOthersCouldMakeThem)
{
    // Bit 63 of a table descriptor says that the next table lies in Non-secure memory.
    constexpr std::uint64_t ofNonSecureMemory = std::uint64_t{1} << 63, otherAsid = std::uint64_t{5} << 48;
    startEl1();
    for (const auto &[isNonSecure, table] : {std::pair(false, std::uint64_t{0}), {false, ofNonSecureMemory}, {true, 0}}) {
        vmsa->setTranslationContext(isNonSecure, 1, false);
        words[level2] = level3 | 3 | table;
        mapPage(0, 0x40000000 | af);
        EXPECT_EQ(data(0).getOutputAddress(0), 0x40000000u);
        // Changed without maintenance, so the other ASID shows what the entry was: a global one
        // still gives 0x40000000, while one bound to the first ASID doesn't match and leads to
        // 0x50000000.
        mapPage(0, 0x50000000 | af);
        vmsa->writeRegister(level0 | otherAsid, &Regime::ttbr0, 1);
        EXPECT_EQ(data(0).getOutputAddress(0), table ? 0x50000000u : 0x40000000u) << isNonSecure;
        vmsa->writeRegister(level0, &Regime::ttbr0, 1);
        vmsa->maintainTlb(tlbi("VMALLE1"), 0, isNonSecure, false);
    }
}

// A page of each space has the same intermediate address. Maintenance of one leaves what is known of the other.
TEST_F(VMSATest, SecureGuestsHaveTwoIntermediateSpaces)
{
    constexpr std::uint64_t nonSecurePage = 1 << 5, ofNonSecure = std::uint64_t{1} << 63, gigabyte = 1 << 30, block = 0x7fd;
    constexpr std::uint64_t tables[] = {0x20000, 0x21000}; // of stage 2, for Secure and Non-secure addresses
    startEl1();
    vmsa->setTranslationContext(false, 1, false);
    vmsa->setSecureEl2Enabled(true);
    // Secure intermediate addresses have their own control and table registers, while VTCR and
    // VTTBR serve the Non-secure ones. Both have 64 - 25 = 39 bits and start at level 1.
    vmsa->setVSTCR(1 << 6 | 25);
    vmsa->setVTCR(2 << 16 | 1 << 6 | 25);
    vmsa->setVSTTBR(tables[0]);
    vmsa->setVTTBR(tables[1]);
    vmsa->writeHcr(1u << 31 | 1);
    // Both pages lead to intermediate address 1 GB, one in each space. Stage 2 can tell them apart
    // only by the space.
    mapPage(0, gigabyte | af);
    mapPage(1, gigabyte | af | nonSecurePage);
    // Entry 0 maps the first gigabyte to itself, because the stage 1 tables are read through stage
    // 2. Entry 1 gets the place to look for, in gigabytes.
    const auto map = [&](std::uint64_t secure, std::uint64_t nonSecure) {
        words[tables[0]] = words[tables[1]] = block;
        words[tables[0] + 8] = secure * gigabyte | block;
        words[tables[1] + 8] = nonSecure * gigabyte | block;
    };
    const auto places = [&] {
        // Ends what stage 1 knows, so that the answer depends on what is remembered of stage 2.
        vmsa->maintainTlb(tlbi("VMALLE1"), 0, false, false);
        return std::pair(data(0).getOutputAddress(0) / gigabyte, data(0x1000).getOutputAddress(0x1000) / gigabyte);
    };
    map(2, 3);
    EXPECT_EQ(places(), (std::pair<std::uint64_t, std::uint64_t>(2, 3)));
    map(4, 5);
    // Bit 63 of the operand is clear, which means the Secure space. The Secure page moves to 4;
    // the Non-secure one is still at 3, although its table already says 5.
    vmsa->maintainTlb(tlbi("IPAS2E1"), gigabyte >> 12, false, false);
    EXPECT_EQ(places(), (std::pair<std::uint64_t, std::uint64_t>(4, 3)));
    map(6, 7);
    // Now the other way round: the Non-secure page moves to 7, and the Secure one stays at 4
    // rather than 6.
    vmsa->maintainTlb(tlbi("IPAS2E1"), gigabyte >> 12 | ofNonSecure, false, false);
    EXPECT_EQ(places(), (std::pair<std::uint64_t, std::uint64_t>(4, 7)));

    vmsa->setTranslationContext(true, 1, false);
    const auto placeOfNonSecure = [&] {
        vmsa->maintainTlb(tlbi("VMALLE1"), 0, true, false);
        return data(0).getOutputAddress(0) / gigabyte;
    };
    EXPECT_EQ(placeOfNonSecure(), 7u);
    map(8, 9);
    // In Non-secure state there is just one intermediate space, so the operation ends its entries
    // without bit 63.
    vmsa->maintainTlb(tlbi("IPAS2E1"), gigabyte >> 12, true, false);
    EXPECT_EQ(placeOfNonSecure(), 9u);
}

TEST_F(VMSATest, AddressTranslationInstructionsReport)
{
    startEl1();
    mapPage(0, 0x40000000 | af | innerShareable | readOnly);
    EXPECT_TRUE(vmsa->translateAddress(at("S1E1R"), 0x123, true, std::nullopt));
    // The top byte is the memory attribute 0xff, then comes the page's address without the offset
    // 0x123. In the low bits, 3 at bit 7 is Inner Shareable and bit 9 Non-secure.
    EXPECT_EQ(vmsa->getPAR64(1), 0xff00000040000b80u);
    // The instruction succeeds even though the write isn't permitted. The fault is its result: bit
    // 0 is set, and 0x0f follows at bit 1.
    EXPECT_TRUE(vmsa->translateAddress(at("S1E1W"), 0x123, true, std::nullopt));
    EXPECT_EQ(vmsa->getPAR64(1), 0x81fu); // permission fault, level 3
}

TEST_F(VMSATest, AArch32WalksShortDescriptors)
{
    constexpr std::uint32_t firstLevel = 0x40000, pageTable = 0x44000;
    constexpr std::uint32_t kernel = 1, everybody = 3, writeBack = 7 << 2; // section: AP at 10, TEX 0 C B at 2
    vmsa->setLevelWidth(1, false);
    vmsa->setTranslationContext(true, 1, false);
    vmsa->writeRegister(firstLevel, &Regime::ttbr0, 1);
    vmsa->setDACR(0xd, 1); // domain 0 client, domain 1 manager, others none
    vmsa->writeSctlr(0x1005, 1);
    // Two descriptors to a word of the map: the even one is the lower half.
    words[firstLevel] = (0x80000000u | kernel << 10 | 2) | std::uint64_t{pageTable | 1} << 32;
    // Megabytes 2 and 3, in domains 1 and 2. The first has no permissions at all, which a manager
    // ignores; the second permits everything, which doesn't help without access to the domain.
    words[firstLevel + 8]
        = (0x90000000u | 1 << 5 | 2) | std::uint64_t{0xa0000000u | 2 << 5 | everybody << 10 | 2} << 32;
    // The 3 at bit 20 becomes bits 32 and 33 of the output. The upper half of this word is 0, so
    // megabyte 5 has no descriptor.
    words[firstLevel + 16] = (0xb0000000u | 1 << 18 | 3 << 20 | everybody << 10 | 2);
    // Entry 0 is a small page. Entry 1 is a large one of 64 KB, so 0x00101123 keeps 16 bits of
    // offset and gives 0x70011123.
    words[pageTable] = (0x70000000u | everybody << 4 | writeBack | 2) | std::uint64_t{0x70010000u | 1} << 32;

    const struct {
        const char *rule;
        std::uint32_t address;
        bool unprivileged;
        std::uint64_t output;
        FaultStatus fault;
        std::uint32_t fsr;
    } cases[] = {
        {"a section", 0x00012345, false, 0x80012345, NO_FAULT, 0},
        {"which EL0 can't read", 0x00012345, true, 0x80012345, ABT_PERM, 0x00d},
        {"a small page", 0x00100123, true, 0x70000123, NO_FAULT, 0},
        {"a large page without permissions", 0x00101123, false, 0x70011123, ABT_PERM, 0x00f},
        {"a manager ignores permissions", 0x00200000, true, 0x90000000, NO_FAULT, 0},
        {"a domain without access", 0x00300000, false, 0xa0000000, ABT_DOMAIN, 0x029},
        {"nothing in the first table", 0x00500000, false, 0, ABT_TRANS, 0x005},
        {"nothing in the second", 0x00110000, false, 0, ABT_TRANS, 0x007},
        {"a supersection has 40 bits", 0x00400010, true, 0x3'b0400010, NO_FAULT, 0},
    };
    // Address 0x00110000 has index 16 in this table, at 4 bytes each. The word has to be present,
    // or the walk would end in a bus error instead of a translation fault.
    words[pageTable + 0x40] = 0;
    for (const auto &test : cases) {
        qx::MemoryMapping &mapping = data(test.address, test.unprivileged);
        // A mapping can have an output address although the access is refused, as the cases with
        // permission and domain faults show. Without a descriptor it isn't valid and counts as 0
        // here.
        EXPECT_EQ(mapping.isValid() ? mapping.getOutputAddress(test.address) : 0, test.output) << test.rule;
        EXPECT_EQ(access(mapping, test.address, qx::ReadAccess), test.fault) << test.rule;
        EXPECT_EQ(vmsa->faultInfo().getFSR(0), test.fsr) << test.rule;
    }
    // The section is known from before and nothing is invalidated, so the check has to follow the
    // register. Of these values the odd ones make the software a client of domain 0, and the
    // others give it no access.
    for (const std::uint32_t domains : {0xcu, 0xdu, 0x1u, 0x4u, 0x5u, 0xcu, 0x4u, 0x1u}) {
        vmsa->setDACR(domains, 1);
        EXPECT_EQ(access(data(0x00012345), 0x00012345, qx::ReadAccess), domains & 1 ? NO_FAULT : ABT_DOMAIN) << domains;
    }
}

TEST_F(VMSATest, AArch32TablesLieInTheSpaceOfTheirSoftware)
{
    constexpr std::uint32_t firstLevel = 0x40000, section = 3 << 10 | 2;
    words[firstLevel] = section;
    vmsa->setLevelWidth(1, false);
    vmsa->writeRegister(firstLevel, &Regime::ttbr0, 1);
    vmsa->setDACR(1, 1);
    vmsa->writeSctlr(1, 1);
    // The second round needs its own walk, as an entry of Secure software mustn't serve Non-secure
    // software. That walk is what lastSpace shows.
    for (const bool isNonSecure : {false, true}) {
        vmsa->setTranslationContext(isNonSecure, 1, false);
        EXPECT_EQ(data(0).getOutputAddress(0), 0u);
        EXPECT_EQ(tables->lastSpace, isNonSecure ? PhysicalSpace::NonSecure : PhysicalSpace::Secure);
    }
}

// PRRR and NMRR say what the eight types of memory are that short descriptors can choose.
TEST(ShortDescriptors, ChooseRemappedMemory)
{
    // Two bits for each type from the right: type 0 is strongly ordered, 1 and 2 are devices, 3 is
    // normal memory. Bits 17 and 19 share devices and memory whose descriptors ask for it, bit 27
    // limits type 3 to the inner domain. NMRR gives type 3 different inner and outer caching.
    constexpr std::uint64_t types = 0b10'01'01'00, isShared = 1 << 17 | 1 << 19, isInner = 1 << 27, nmrr = 0b01 << 6 | std::uint64_t{0b11} << 22;
    constexpr std::uint64_t registers = types | isShared | isInner | nmrr << 32;
    // Takes the attributes by value, so device and normal stay as they are for the other cases.
    const auto shared = [](MemoryAttributes attributes, MemoryAttributes::Shareability shareability) { return attributes.shareability = shareability, attributes; };
    const MemoryAttributes device = MemoryAttributes::device(MemoryAttributes::DeviceNGnRE);
    MemoryAttributes normal = MemoryAttributes::normal(MemoryAttributes::WriteBackBothAllocate, MemoryAttributes::NonShareable);
    normal.outer = MemoryAttributes::WriteBack | MemoryAttributes::ReadAllocate;
    normal.xs = false;
    const struct {
        const char *what;
        std::uint32_t type;
        bool isShareable;
        MemoryAttributes expected;
    } cases[] = {
        {"strongly ordered", 0, false, MemoryAttributes::device(MemoryAttributes::DeviceNGnRnE)},
        {"a shared device", 1, true, device},
        {"a device of one core", 1, false, shared(device, MemoryAttributes::NonShareable)},
        {"shared memory", 3, true, shared(normal, MemoryAttributes::InnerShareable)},
        {"memory of one core", 3, false, normal},
    };
    for (const auto &[what, type, isShareable, expected] : cases)
        EXPECT_EQ(decodeShortDescriptorType(type, isShareable, true, registers, nullptr), expected) << what;
}

TEST_F(VMSATest, AArch32SharesAddressesBetweenTwoLongTables)
{
    constexpr std::uint64_t lower = 0x40000, upper = 0x41000, lowerBlock = 0x4'0000'0000, upperBlock = 0x8'0000'0000;
    vmsa->setLevelWidth(1, false);
    vmsa->setTranslationContext(true, 1, false);
    vmsa->writeRegister(lower, &Regime::ttbr0, 1);
    vmsa->writeRegister(upper, &Regime::ttbr1, 1);
    vmsa->writeSctlr(0x1005, 1);
    for (std::uint64_t i = 0; i < 4; ++i) {
        // Both tables have a block for every gigabyte, and the outputs differ in which of them was
        // used: 0x4 at the top is the lower table, 0x8 the upper one.
        words[lower + 8 * i] = (lowerBlock + (i << 30)) | af | 1;
        words[upper + 8 * i] = (upperBlock + (i << 30)) | af | 1;
    }
    // A size of 0 for both leaves all to TTBR0. With t1sz 1, TTBR1's range is 2 GB and its index
    // starts again at 0, so the third gigabyte gives 0x8'0000'0000. With t0sz 1 alone its range is
    // the full 4 GB, and the same address uses entry 2: 0x8'8000'0000.
    const struct {
        unsigned t0sz, t1sz;
        std::uint64_t outputs[4]; // of each gigabyte
    } cases[] = {
        {0, 0, {0x4'0000'0000, 0x4'4000'0000, 0x4'8000'0000, 0x4'C000'0000}},
        {0, 1, {0x4'0000'0000, 0x4'4000'0000, 0x8'0000'0000, 0x8'4000'0000}},
        {1, 0, {0x4'0000'0000, 0x4'4000'0000, 0x8'8000'0000, 0x8'C000'0000}},
        {1, 1, {0x4'0000'0000, 0x4'4000'0000, 0x8'0000'0000, 0x8'4000'0000}},
    };
    for (const auto &test : cases) {
        // Bit 31 selects long descriptors; without it the tables would be read as short ones.
        vmsa->writeRegister(1u << 31 | test.t1sz << 16 | test.t0sz, &Regime::tcr, 1);
        vmsa->maintainTlb(tlbi("VMALLE1"), 0, true, false);
        for (std::uint32_t i = 0; i < 4; ++i) {
            const std::uint32_t address = i << 30 | 0x123;
            EXPECT_EQ(data(address).getOutputAddress(address), test.outputs[i] | 0x123) << test.t0sz << ' ' << test.t1sz << ' ' << i;
        }
    }
    // The two halves of the address space don't meet: what lies between them faults at level 1.
    vmsa->writeRegister(1u << 31 | 2 << 16 | 2, &Regime::tcr, 1);
    vmsa->maintainTlb(tlbi("VMALLE1"), 0, true, false);
    // With both sizes 2, TTBR0 covers the first gigabyte and TTBR1 the last. This address is the
    // first one between them.
    EXPECT_EQ(access(data(0x40000000), 0x40000000, qx::ReadAccess), ABT_TRANS);
    EXPECT_EQ(vmsa->faultInfo().getFSR(0), 0x205u);
}

TEST_F(VMSATest, AArch32HypervisorsHaveIntermediateAddressesOf25To40Bits)
{
    constexpr std::uint64_t table = 0x40000, s2ReadWrite = 3 << 6, writeBack = 15 << 2;
    vmsa->setLevelWidth(2, false);
    vmsa->setLevelWidth(1, false);
    vmsa->setTranslationContext(true, 1, false);
    vmsa->setVTTBR(table);
    vmsa->writeHcr(1);
    for (std::uint64_t i = 0; i < 8; ++i)
        words[table + 8 * i] = (0x4'0000'0000 + (i << 30)) | af | s2ReadWrite | writeBack | 1;
    // The low five bits are a signed number that is subtracted from 32: 0x1F is -1 and gives 33
    // bits, 0x18 is -8 and gives 40. The address has index 3 at level 1 in all three cases.
    for (const std::uint32_t size : {0x00u, 0x1Fu, 0x18u}) { // 32, 33 and 40 bits
        vmsa->setVTCR(1u << 31 | 1 << 6 | size);
        vmsa->maintainTlb(tlbi("ALLE1"), 0, true, false);
        EXPECT_EQ(data(0xC0000123).getOutputAddress(0xC0000123), 0x4'C000'0123u) << size;
    }
}

TEST_F(VMSATest, Stage2NarrowsStage1)
{
    startEl1();
    // Stage 2: 2 MB blocks from level 1, 40 bits of intermediate addresses.
    constexpr std::uint64_t stage2Level1 = 0x20000, stage2Level2 = 0x22000, stage2Level3 = 0x23000;
    constexpr std::uint64_t s2ReadWrite = 3 << 6, s2ReadOnly = 1 << 6, writeBack = 15 << 2;
    // Each gigabyte has its own table of level 2. The first maps the stage 1 tables to themselves,
    // since a walk of stage 1 reads them through stage 2; the second leads to single pages.
    words[stage2Level1] = stage2Level2 | 3;
    words[stage2Level1 + 8] = (stage2Level2 + 0x1000) | 3;
    words[stage2Level2] = 0 | af | s2ReadWrite | writeBack | 1; // the tables
    words[stage2Level2 + 0x1000] = (stage2Level3 + 0x1000) | 3;
    words[stage2Level3 + 0x1000] = 0x90000000 | af | s2ReadOnly | writeBack | 3;
    words[stage2Level3 + 0x1008] = 0;
    vmsa->setVTCR(0x23558); // T0SZ 24, SL0 1, 4 KB, 40 bits
    vmsa->setVTTBR(stage2Level1 | std::uint64_t{3} << 48);
    vmsa->writeHcr(0x80000001);

    words[level2 + 8] = 0x40000000 | af | 1; // a block that stage 2 has in pages
    qx::MemoryMapping &mapping = data(0x200010);
    ASSERT_TRUE(mapping.isValid());
    EXPECT_EQ(mapping.getOutputAddress(0x200010), 0x90000010u);
    // Stage 1 turns 0x200010 into 0x40000010, and stage 2 turns that into 0x90000010. The mapping
    // knows both results.
    EXPECT_EQ(mapping.getIntermediateAddress(0x200010), 0x40000010u);
    EXPECT_EQ(access(mapping, 0x200010, qx::WriteAccess), ABT_PERM);
    EXPECT_EQ(vmsa->faultInfo().stage, 2u);

    // This is still the same block of stage 1, but the next page of stage 2, which isn't mapped.
    // The mapping of the first page therefore mustn't cover the whole block.
    EXPECT_EQ(access(data(0x201000), 0x201000, qx::ReadAccess), ABT_TRANS);
    EXPECT_EQ(vmsa->faultInfo().stage, 2u);
    EXPECT_EQ(vmsa->faultInfo().ipa.address, 0x40001000u);

    // Stage 1 permits the write to a page that it has marked as clean; stage 2 doesn't.
    words[level2 + 8] |= readOnly | dbm;
    vmsa->maintainTlb(tlbi("VMALLE1"), 0, true, false);
    std::uint64_t stop;
    // The first attempt ends in Retry because of the clean page in stage 1. The refusal by stage 2
    // shows when the access is translated and checked again.
    EXPECT_EQ(data(0x200010).checkAccess(0x200010, qx::WriteAccess, 2, stop, 1, 0), qx::AccessCheck::Retry);
    EXPECT_EQ(access(data(0x200010), 0x200010, qx::WriteAccess), ABT_PERM);
    EXPECT_EQ(vmsa->faultInfo().stage, 2u);

    // Only stage 2 remains when the guest switches its translation off.
    mapPage(1, 0x40000000 | af);
    EXPECT_EQ(data(0x1000).getOutputAddress(0x1000), 0x90000000u);
    // Clears bit 0, the MMU's switch. The address is then an intermediate one, which stage 2 maps
    // to itself; the entry made with stage 1 on, for 0x90000000, mustn't be used.
    vmsa->writeSctlr(0x1004, 1);
    EXPECT_EQ(data(0x1000).getOutputAddress(0x1000), 0x1000u);
    words[stage2Level2] = 0x600000 | af | s2ReadWrite | writeBack | 1;
    // The operand is the intermediate address 0x1000 >> 12. With stage 1 off, this is enough to
    // end the translation, and the new block gives 0x600000 + 0x1000.
    vmsa->maintainTlb(tlbi("IPAS2E1"), 1, true, false);
    EXPECT_EQ(data(0x1000).getOutputAddress(0x1000), 0x601000u);
}

// Some platforms have devices that take unaligned accesses. Then these fail only where the hypervisor has no memory.
TEST_F(VMSATest, UnalignedAccessesToDevicesCanBeUpToTheHypervisor)
{
    // Selects attribute 2, whose byte in MAIR 0x44ff is 0: Device-nGnRnE.
    constexpr std::uint64_t table = 0x20000, device = 2 << 2;
    startEl1();
    mapPage(0, 0x40000000 | af | device);
    words[table] = 0x7fd;
    words[table + 8] = 0;
    vmsa->setVTCR(2 << 16 | 1 << 6 | 25);
    vmsa->setVTTBR(table);
    vmsa->writeHcr(1u << 31 | 1);
    for (const bool areRefused : {true, false}) {
        caches.checkUnalignedStronglyOrdered = areRefused;
        // Two things are wrong with this access. If alignment is checked, that fault comes first;
        // if not, the missing stage 2 entry for 0x40000000 is what remains.
        EXPECT_EQ(access(data(1), 1, qx::ReadAccess, qx::AccessFlags::unaligned), areRefused ? ABT_ALIGN : ABT_TRANS);
    }
}

TEST_F(VMSATest, HypervisorsOfAArch64KeepTheirTablesForGuestsOfAArch32)
{
    // The table's descriptor lacks the access flag, and bit 21 of VTCR lets hardware set it. If
    // VTCR were read in the AArch32 format because the guest is AArch32, the access would fault.
    constexpr std::uint64_t table = 0x20000, notAccessed = 0x7fd & ~af, marksAccesses = 1 << 21;
    words[table] = notAccessed;
    vmsa->setTranslationContext(true, 1, false);
    vmsa->setLevelWidth(1, false);
    vmsa->setVTCR(marksAccesses | 2 << 16 | 1 << 6 | 25);
    vmsa->setVTTBR(table);
    vmsa->writeHcr(1);
    EXPECT_EQ(access(data(0), 0, qx::ReadAccess), NO_FAULT);
}

TEST_F(VMSATest, HypervisorsKeepTheirGuestsFromCaches)
{
    constexpr std::uint64_t table = 0x20000, everything = 0x7fd, withStage2 = 1u << 31 | 1, withoutData = std::uint64_t{1} << 32, withoutCode = std::uint64_t{1} << 33;
    startEl1();
    mapPage(0, af);
    words[table] = everything;
    vmsa->setVTCR(2 << 16 | 1 << 6 | 25);
    vmsa->setVTTBR(table);
    // The controls change without maintenance, so translations that are known already have to
    // follow. Each bit takes the caches from one kind of access and leaves them to the other.
    for (const std::uint64_t controls : {std::uint64_t{0}, withoutData, withoutCode}) {
        vmsa->writeHcr(withStage2 | controls);
        const auto isCached = [](const qx::MemoryMapping &mapping) { return (mapping.getTransactionAttributes(qx::ReadAccess)->attributes & Bus::ReadAllocate) != 0; };
        EXPECT_EQ(isCached(data(0)), controls != withoutData) << controls;
        EXPECT_EQ(isCached(*vmsa->translateFetch(0)), controls != withoutCode) << controls;
    }
}

TEST_F(VMSATest, Stage2StartsWithAdjoiningTables)
{
    constexpr std::uint64_t table = 0x10000, gigabyte = 1 << 30, block = 0x7fd;
    vmsa->setTranslationContext(true, 1, false);
    vmsa->setVTCR(2 << 16 | 1 << 6 | 24); // 40 bits from level 1: two tables
    vmsa->setVTTBR(table);
    vmsa->writeHcr(1u << 31 | 1);
    // Entry 600 is beyond the 512 of the first table, so it is number 88 of the second, at
    // 0x112c0. Stage 1 is off, so the addresses go straight to stage 2.
    words = {{table + 8 * 5, 7 * gigabyte | block}, {table + 8 * 600, 9 * gigabyte | block}};
    EXPECT_EQ(data(5 * gigabyte + 0x123).getOutputAddress(5 * gigabyte + 0x123), 7 * gigabyte + 0x123);
    EXPECT_EQ(data(600 * gigabyte + 0x456).getOutputAddress(600 * gigabyte + 0x456), 9 * gigabyte + 0x456);
}

// The entries of a checkpoint have been changed: each number in turn is too large.
TEST(VMSATLB, RefusesEntriesThatCannotBe)
{
    using kq::JSONValue;
    constexpr std::uint64_t page = 0x5000;
    VMSATLB tlb(4, VMSATLB::Stage1);
    tlb.insert(*new TLBEntry(page, 12, page, PhysicalSpace::NonSecure, TranslationRegime::El1NonSecure));
    cp::JSONSerialization<cp::SerializationMode::Write> saved(nullptr);
    tlb.serialize("tlb", saved, {});
    const JSONValue &contents = saved.getDocument().get("tlb"), &entry = contents.get("entries").at(0);
    const std::size_t fields = entry.elements().size();
    unsigned refused = 0;
    // Runs once more than there are fields. The last round changes nothing and proves that the
    // rebuilt document can be restored at all.
    for (std::size_t changed = 0; changed <= fields; ++changed) {
        JSONValue entries = JSONValue::makeArray(), document = JSONValue::makeObject(), &fieldsOfEntry = entries.pushBack(JSONValue::makeArray());
        for (std::size_t field = 0; field < fields; ++field)
            fieldsOfEntry.pushBack(field == changed ? JSONValue(std::uint64_t{0xFFFFFFF0}) : entry.at(field));
        JSONValue &whole = document["tlb"] = JSONValue::makeObject();
        // Everything but the entry is copied as it was, so a refusal can come from the changed
        // number alone.
        whole.insert("next_victim", contents.get("next_victim"));
        whole.insert("free", contents.get("free"));
        whole.insert("entries", entries);
        cp::JSONSerialization<cp::SerializationMode::Read> serializer(nullptr, document);
        VMSATLB restored(4, VMSATLB::Stage1);
        try {
            restored.serialize("tlb", serializer, [](TLBEntry &) {});
        } catch (const std::runtime_error &) {
            ++refused;
            // A refused checkpoint mustn't leave a half-restored entry in the TLB.
            EXPECT_EQ(restored.entryAt(0), nullptr);
        }
        const bool isFound = restored.lookup({page + 8, TranslationRegime::El1NonSecure, 3}) != nullptr;
        // Some fields take any number, and the entry may then be found or not. Only the unchanged
        // one has to be found.
        EXPECT_TRUE(isFound || changed != fields) << "as it was saved";
    }
    // The upper bound below makes sure that the reader doesn't simply refuse everything.
    EXPECT_GE(refused, 23u) << "so many fields have limits";
    EXPECT_LT(refused, fields);
}

// A large page of one space doesn't overlap a small one of the other, which the TLB would report as a conflict.
TEST(VMSATLB, HasPagesOfTwoIntermediateSpaces)
{
    VMSATLB tlb(4, VMSATLB::Stage2, true);
    for (const bool isNonSecure : {true, false}) {
        auto *const entry = new TLBEntry(0, isNonSecure ? 12 : 21, 0, PhysicalSpace::Secure, TranslationRegime::El1Secure);
        // Has to be set before the insertion, which compares the new entry with those that are
        // there. Both start at 0, and the 2 MB of the second include the first's page.
        entry->ipaNonSecure = isNonSecure;
        EXPECT_TRUE(tlb.insert(*entry));
    }
}

// The TLB has more room than its size says.
TEST(VMSATLB, ShowsDebuggersTheLatestEntries)
{
    VMSATLB tlb(4, VMSATLB::Stage1, false, false, 100);
    const auto use = [&](std::uint64_t page) { tlb.insert(*new TLBEntry(page << 12, 12, 0, PhysicalSpace::NonSecure, TranslationRegime::El1NonSecure)); };
    const auto listed = [&] {
        std::set<std::uint64_t> pages;
        // An empty place counts as page 0, which no entry here has, so it would make the
        // comparison fail.
        for (const TLBEntry *const entry : tlb.listLatest())
            pages.insert(entry ? entry->vaBase >> 12 : 0);
        return pages;
    };
    for (std::uint64_t page = 1; page <= 10; ++page)
        use(page);
    EXPECT_EQ(listed(), (std::set<std::uint64_t>{7, 8, 9, 10}));
    // Using page 2 again doesn't make it one of the latest: after page 11 the list holds the last
    // four that were inserted.
    tlb.lookup({2 << 12, TranslationRegime::El1NonSecure, 0})->release();
    use(11);
    EXPECT_EQ(listed(), (std::set<std::uint64_t>{8, 9, 10, 11}));
    // Page 1 left the list long ago but is still in the TLB, thanks to the additional room.
    EXPECT_NE(tlb.lookup({1 << 12, TranslationRegime::El1NonSecure, 0}), nullptr);
}

// Random pages and random maintenance, on a TLB and on a plain list of its entries. How the TLB looks for entries depends on what else it has:
// it must always end all that are meant, and no others.
TEST(VMSATLB, EndsWhatMaintenanceMeans)
{
    using Request = TLBInvalidateRequest;
    // Values that appear twice are drawn twice as often.
    constexpr TranslationRegime regimes[] = {TranslationRegime::El1NonSecure, TranslationRegime::El1NonSecure, TranslationRegime::El1Secure};
    // 257 and 1 have the same low byte, as 17 and 1 have the same low four bits among the VMIDs.
    // Comparing a part of the number wouldn't tell them apart.
    constexpr std::int32_t asids[] = {1, 2, 257, TLBEntry::globalAsid};
    constexpr std::uint32_t vmids[] = {1, 2, 17};
    constexpr unsigned sizes[] = {12, 16, 21, 30};
    constexpr Request::Match matches[] = {Request::Everything, Request::InputAddress, Request::InputAddress, Request::OutputAddress};
    constexpr std::uint64_t memory = 0x3FFFFFFF;
    std::mt19937 random(1);
    const auto anyOf = [&](const auto &values) { return values[random() % std::size(values)]; };
    // 2 halves, 2 gigabytes, 4 blocks and 512 pages make 16384 pages, few enough for entries to
    // meet each other now and then.
    const auto anyPage = [&] { return (random() % 2 ? ~std::uint64_t{0} << 39 : 0) | random() % 2 << 30 | random() % 4 << 21 | random() % 512 << 12; };
    // base | mask is the last address of an entry, so this tells whether two ranges have an
    // address in common.
    const auto meets = [](std::uint64_t base, std::uint64_t mask, std::uint64_t first, std::uint64_t last) { return base <= last && (base | mask) >= first; };

    // There is room for 16384 entries and only 8000 are inserted. None has to give way for lack of
    // space, which the plain list couldn't foresee.
    VMSATLB tlb(1 << 14, VMSATLB::Stage1);
    std::set<const TLBEntry *> expected;
    for (unsigned step = 1; step <= 8'000; ++step) {
        const std::uint64_t page = anyPage();
        auto *const entry = new TLBEntry(page, random() % 64 ? 12 : anyOf(sizes), page & memory, PhysicalSpace::NonSecure, anyOf(regimes));
        entry->asid = anyOf(asids);
        entry->vmid = anyOf(vmids);
        // The entry has 4 KB, but stage 1 had 2 MB there. Maintenance by input address has to end
        // it for any address in these 2 MB, so the comparison below uses s1VaBase and s1Mask.
        if (random() % 16 == 0 && entry->sizeLog2 == 12) { // stage 2 divides a block
            entry->s1Mask = (1 << 21) - 1;
            entry->s1VaBase &= ~entry->s1Mask;
        }
        // A new entry replaces those that it overlaps in the same regime, ASID and VMID. They
        // leave the list before the insertion, since their pointers may not be followed after it.
        std::erase_if(expected, [&](const TLBEntry *each) {
            return each->regime == entry->regime && each->asid == entry->asid && each->vmid == entry->vmid && meets(each->vaBase, each->vaMask, entry->vaBase, entry->vaBase | entry->vaMask);
        });
        tlb.insert(*entry);
        expected.insert(entry);
        if (step % 100)
            continue;

        // The ASID comes from the first three values: a request names a process, and global
        // entries are a matter of the rules below.
        Request request{.regime = anyOf(regimes), .match = anyOf(matches), .first = anyPage(), .asid = asids[random() % 3], .vmid = anyOf(vmids)};
        const bool byAddress = request.match == Request::InputAddress, byMemory = request.match == Request::OutputAddress;
        // Output addresses were cut to 30 bits when the entries were made, so the request has to
        // lie in the same range.
        request.first &= byMemory ? memory : ~std::uint64_t{0};
        // Reaches from the page to the end of the block around it. With 2 MB and a first address
        // of 0x1000, the last one is 0x1fffff.
        request.last = request.first | ((std::uint64_t{1} << anyOf(sizes)) - 1);
        // Requests by output address are never limited to an ASID or VMID, and those by input
        // address always name a VMID.
        request.byAsid = !byMemory && random() % 4;
        request.byVmid = !byMemory && (byAddress || random() % 8);
        std::erase_if(expected, [&](const TLBEntry *each) {
            if (byMemory)
                return meets(each->paBase, each->vaMask, request.first, request.last);
            // Global entries end with a request for an address whatever its ASID, but not with one
            // for everything of an ASID.
            return each->regime == request.regime && (!request.byVmid || each->vmid == request.vmid)
                   && (!request.byAsid || each->asid == request.asid || (byAddress && each->asid == TLBEntry::globalAsid))
                   && (!byAddress || meets(each->s1VaBase, each->s1Mask, request.first, request.last));
        });
        // Comes after the list was updated, because the TLB may give up the entries that the rules
        // above still had to look at.
        tlb.invalidate(request);
        std::set<const TLBEntry *> left;
        tlb.forEachEntry([&](const TLBEntry &each) { left.insert(&each); });
        ASSERT_EQ(left, expected) << "step " << step;
    }
}

TEST(V8LORegion, SelectsADescriptorAtTheNextSynchronisation)
{
    CoreMemoryConfiguration configuration;
    configuration.numberOfLORegions = 4;
    configuration.numberOfLORegionDescriptors = 2;
    LateRegisters lateRegisters(false);
    V8LORegion regions(configuration, 40, lateRegisters);
    regions.setLORSA(~std::uint64_t{0});
    regions.setLORN(7);
    // Bit 0 enables, and the descriptor's number starts at bit 2. With two descriptors one bit of
    // it remains, so 0b1101 reads back as 0b0101: descriptor 1.
    regions.setLORC(0xd); // descriptor 3, of two
    EXPECT_EQ(regions.getLORC(), 5u);
    // Of the ones that were written, only address bits 16 to 47 and the valid bit 0 are kept. This
    // is still descriptor 0, although LORC already names another.
    EXPECT_EQ(regions.getLORSA(), 0xffffffff0001u);
    EXPECT_EQ(regions.getLORN(), 3u);
    // Now descriptor 1 is selected. It was never written, so its start address reads as 0.
    lateRegisters.synchronize();
    EXPECT_EQ(regions.getLORSA(), 0u);
}

} // namespace
