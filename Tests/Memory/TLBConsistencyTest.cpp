// Tests TLB maintenance: a core that remembers translations must behave as one that remembers none, if software invalidates what it
// changes.

#include "EnvironmentSetting.h"
#include "Features/CoreCacheConfiguration.h"
#include "Features/CoreFeatures.h"
#include "Features/CoreMemoryConfiguration.h"
#include "Memory/TableMemory.h"
#include "Memory/VMSA/MaintenanceOperations.h"
#include "Memory/VMSA/VMSA.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <initializer_list>
#include <random>
#include <sstream>
#include <string_view>

namespace {

using Regime = vmsa::TranslationRegisters;
using Word = std::uint64_t;

// With 39 bits, the addresses translated through TTBR1 have bits 39 to 63 set. This is the lowest
// of them.
constexpr Word upperHalf = 0xffffff8000000000;

enum Access { Fetch, Read, Write };

// One core's MMU. Its tables are a map that the caller owns and can give to several systems, so
// that all of them walk the same descriptors and see each other's hardware updates.
struct MemorySystem {
    CoreFeatures features;
    CoreCacheConfiguration caches{features};
    CoreMemoryConfiguration configuration;
    std::unique_ptr<VMSA> vmsa;

    // Leaves the core at Non-secure EL1 with translation on, but without a table: the caller has
    // to write TTBR0, and TTBR1 if it is used, before the first access.
    MemorySystem(TableMemory::Words &tables, std::uint32_t tlbSize, std::uint32_t walkCacheSize)
    {
        features.profile = CoreFeatures::SixtyFourBitProfile;
        features.hasEL2 = features.hasEL3 = true;
        configuration.mainTlb = configuration.stage2Tlb = {.present = true, .size = tlbSize};
        configuration.stage1WalkCacheSize = configuration.stage2WalkCacheSize = walkCacheSize;
        // Makes the level hints count that forget() puts into bits 44 to 47 of an operand. A wrong
        // hint could then leave an entry behind.
        configuration.ttlHint = true;
        configuration.hardwareUpdateLevel = 2;
        vmsa = std::make_unique<VMSA>("cpu0", features, caches, configuration, std::make_unique<TableMemory>(tables));
        for (const unsigned level : {1, 2, 3})
            vmsa->setLevelWidth(level, true);
        vmsa->setTranslationContext(true, 1, false);
        vmsa->writeRegister(0x44ff, &Regime::mair, 1);
        // Both halves of the address space have 39 bits and pages of 4 KB. The hardware updates the access flag and the dirty state.
        vmsa->writeRegister(0x2'00000000 | 25 | 25 << 16 | 2u << 30 | Word{3} << 39, &Regime::tcr, 1);
        // Also 64 - 25 = 39 bits of intermediate address, starting at level 1, with 40 bits of
        // output. Bits 21 and 22 let hardware update stage 2 descriptors too.
        vmsa->setVTCR(0x20059 | 3 << 21);
        vmsa->writeSctlr(0x1005, 1);
    }

    // The name has to be in the table of operations, as the result of the search is used without a
    // check.
    void maintain(std::string_view name, Word operand)
    {
        vmsa->maintainTlb(*std::ranges::find(tlbiOperations, name, &TlbiOperation::name), operand, true, false);
    }

    // Performs an access. Returns its output address, attributes and fault as text.
    std::string access(Word address, Access access, bool unprivileged)
    {
        const std::uint32_t kind = access == Write ? qx::WriteAccess : qx::ReadAccess;
        // Retry means that the mapping no longer holds, for instance after the first write to a
        // clean page has changed its descriptor. The translation is then done anew, and the text
        // starts afresh, so it describes the last attempt alone.
        for (;;) {
            qx::MemoryMapping &mapping
                = access == Fetch ? *vmsa->translateFetch(address)
                                  : *vmsa->translateData(address, {.isUnprivileged = unprivileged});
            std::ostringstream text;
            text << std::hex;
            if (mapping.isValid())
                text << mapping.getOutputAddress(address) << ", attributes "
                     << mapping.getTransactionAttributes(kind)->attributes;
            std::uint64_t stop = 0;
            const qx::AccessCheck check = mapping.checkAccess(address, kind, 3, stop, 1, 0);
            const FaultInfo &fault = vmsa->faultInfo();
            // A mapping can be valid and still refuse this kind of access. The text then has both
            // the output address and the fault.
            if (check == qx::AccessCheck::Stopped)
                text << ", fault " << fault.status << " of stage " << fault.stage << ", level " << fault.level;
            if (check != qx::AccessCheck::Retry)
                return text.str();
        }
    }
};

// Changes page tables at random, and compares two memory systems. "remembering" has a TLB and gets the TLB maintenance that the
// architecture demands after each change. "forgetting" invalidates everything before each access.
class TLBConsistency : public testing::TestWithParam<unsigned> {
protected:
    // One table of level 1, two of level 2, four of level 3 and two of stage 2, one for each
    // machine. Tables of a kind follow each other at steps of 0x1000.
    static constexpr Word level1 = 0x1000, level2 = 0x10000, level3 = 0x20000, stage2 = 0x100000;

    // The parameter is the seed, and odd ones switch stage 2 on. The remembering system gets 1 to
    // 200 TLB entries and a walk cache of 0 to 7, the forgetting one the least possible.
    TLBConsistency()
        : random(GetParam())
        , isVirtualised(GetParam() % 2)
        , remembering(words, 1 + below(200), below(8))
        , forgetting(words, 1, 0)
    {
        // A word that is missing from the map would be a bus error. Zeros make unused entries
        // ordinary translation faults.
        for (const Word table : {level1, level2, level2 + 0x1000, level3, level3 + 0x1000, level3 + 0x2000,
                                 level3 + 0x3000, stage2, stage2 + 0x1000})
            for (Word index = 0; index < 512; ++index)
                words[table + 8 * index] = 0;
        // A block of one gigabyte at address 0, with all permissions and the access flag. It stays
        // as it is because changeStage2 changes entries 1 to 3 only.
        words[stage2] = words[stage2 + 0x1000] = 0x7fd; // stage 2 maps the page tables to themselves, always
        forBoth([&](VMSA &vmsa) {
            // TTBR1 gets the same table as TTBR0, so one descriptor serves an address in each
            // half, and changing it affects both.
            vmsa.writeRegister(level1, &Regime::ttbr1, 1);
            // Bit 31 makes EL1 AArch64, bit 0 switches stage 2 on.
            vmsa.writeHcr(1u << 31 | isVirtualised);
        });
        selectProcess(1);
        selectMachine(1);
    }

    unsigned below(unsigned limit) { return static_cast<unsigned>(random() % limit); }
    template <class Action> void forBoth(Action &&action)
    {
        action(*remembering.vmsa);
        action(*forgetting.vmsa);
    }
    // Both processes use the same tables and differ in the ASID alone. Nothing is invalidated
    // here, so entries of the other process stay behind.
    void selectProcess(Word asid)
    {
        forBoth([&](VMSA &vmsa) { vmsa.writeRegister(level1 | asid << 48, &Regime::ttbr0, 1); });
    }
    // Machine 1 has its stage 2 table at 0x100000, machine 2 at 0x101000. The member has to follow
    // the register, since changeStage2 and changeDescriptor rely on it.
    void selectMachine(Word vmid)
    {
        machine = vmid;
        forBoth([&](VMSA &vmsa) { vmsa.setVTTBR((stage2 + (vmid - 1) * 0x1000) | vmid << 48); });
    }

    // One of a few pages, which lie in four tables of level 3
    Word anyPage() { return Word{below(2)} << 30 | Word{below(2)} << 21 | (below(2) * 16 + below(4)) << 12; }

    Word anyDescriptor(unsigned level, Word nextTable)
    {
        const Word size = Word{1} << (39 - 9 * level);
        // The mask aligns the output to what the descriptor maps: 4 KB at level 3, 2 MB at level
        // 2, 1 GB at level 1.
        const Word output = (Word{below(4)} << 30 | below(2) << 21 | below(4) << 12) & ~(size - 1);
        // The random bits choose between two memory types and set EL0 access, read-only,
        // shareability, non-global, the dirty bit modifier and execute-never. The access flag is
        // set seven times out of eight, so that hardware has some to set.
        const Word attributes = (random() & 0x68'00000000'0bc4) | Word{below(8) != 0} << 10;
        if (below(8) == 0)
            return 0;
        if (level == 3)
            return output | attributes | 3;
        // Three out of four are tables, with random restrictions in bits 59 to 62 that apply to
        // everything below them. The rest are blocks, with bit 1 clear.
        return below(4) ? nextTable | 3 | (random() & Word{0xf} << 59) : output | attributes | 1;
    }

    void changeDescriptor()
    {
        const Word address = anyPage();
        const Word index1 = address >> 30, index2 = address >> 21 & 1, index3 = address >> 12 & 0x1ff;
        const Word table2 = level2 + index1 * 0x1000, table3 = level3 + (index1 * 2 + index2) * 0x1000;
        // The first quotient is 1 for half of the numbers, the second for one in six. Level 3 thus
        // comes up 5 times in 12, level 2 6 times and level 1 once.
        const unsigned level = 3 - below(6) / 3 - below(6) / 5;
        Word &descriptor = words[level == 1   ? level1 + 8 * index1
                                 : level == 2 ? table2 + 8 * index2
                                              : table3 + 8 * index3];
        const Word old = std::exchange(descriptor, anyDescriptor(level, level == 1 ? table2 : table3));
        if (!(old & 1))
            return; // invalid descriptors aren't kept in a TLB

        // Bit 1 is set in pages of level 3 as well, so it marks a table only above that level.
        const bool wasTable = level < 3 && (old & 2);
        const Word size = Word{1} << (39 - 9 * level);
        // Both machines walk the same stage 1 tables, so each may have entries to end, and the
        // maintenance works on the selected one. The current machine comes last, which leaves it
        // selected: for machine 1 the order is 2, 1.
        for (const Word vmid : {3 - machine, machine}) {
            selectMachine(vmid);
            for (const Word half : {Word{0}, upperHalf})
                forget(half | (address & ~(size - 1)), size, wasTable ? 0 : level);
        }
    }

    // Invalidates the translations of a range, by one of several instructions. "level" is that of the changed descriptor, or 0 if that was
    // a table, so that pages of any size may be affected.
    void forget(Word address, Word size, Word level)
    {
        // Choices 3 and 4 name a single address. They suffice for a page or block, but not for
        // what lay below a table, which may be many pages.
        const unsigned choice = below(level ? 5 : 3);
        // Any address within a block has to end it, so half of the time its middle is named. The
        // operand has the address from bit 12 up in its low 44 bits.
        const Word page = (address + below(2) * (size / 2)) >> 12 & 0xfffffffffff;
        // The 4 says that the granule is 4 KB, the low two bits at which level the entry was
        // found. 0 gives no hint.
        const Word hint = below(2) ? (4 | level) << 44 : 0;
        if (choice == 0) {
            remembering.maintain("VMALLE1", 0);
        } else if (choice == 1) {
            remembering.maintain("ALLE1IS", 0);
        } else if (choice == 2) {
            // maintenance of a range of (number + 1) << (5 * scale + 1) pages
            const Word scale = size == 1 << 12 ? 0 : size == 1 << 21 ? 1 : 3, number = scale ? 31 : below(2) * 31;
            // For 2 MB, scale 1 and number 31 give 32 << 6 = 2048 pages, which is more than the
            // 512 needed. RVAE1IS ends entries of one ASID, so both have to be named; RVAAE1
            // covers them all.
            for (const Word asid : {1, 2})
                remembering.maintain(below(2) ? "RVAAE1" : "RVAE1IS",
                                     (address >> 12 & 0x1fffffffff) | number << 39 | scale << 44 | Word{1} << 46 | asid << 48);
        } else if (choice == 3) {
            remembering.maintain(below(2) ? "VAAE1" : "VAALE1IS", page | hint);
        } else {
            // These operations spare the other process's entries, so they are repeated for both
            // ASIDs.
            for (const Word asid : {1, 2})
                remembering.maintain(below(2) ? "VAE1IS" : "VALE1", page | hint | asid << 48);
        }
    }

    // Only the current machine's table changes, so maintenance for the current VMID is enough. It
    // has to end both stages, because entries may combine them.
    void changeStage2()
    {
        words[stage2 + (machine - 1) * 0x1000 + 8 * (1 + below(3))]
            = below(6) ? Word{below(4)} << 32 | (random() & 0xbfc) | 0x401 : 0;
        remembering.maintain("VMALLS12E1", 0);
    }

    // Declared first because the sizes of the remembering system are drawn from it while the
    // members are built. Likewise, words has to exist before the two systems that refer to it.
    std::mt19937_64 random;
    const bool isVirtualised;
    TableMemory::Words words;
    MemorySystem remembering, forgetting;
    Word machine = 1;
};

TEST_P(TLBConsistency, MaintenanceMakesChangesVisible)
{
    for (int step = 0; step < 5000; ++step) {
        switch (below(16)) {
        case 0:
        case 1:
            changeDescriptor();
            break;
        case 2:
            changeStage2();
            break;
        case 3:
            selectProcess(1 + below(2));
            break;
        case 4:
            selectMachine(1 + below(2));
            break;
        case 5: {
            // Drawn outside the lambda, which runs twice: both systems have to get the same
            // values.
            const unsigned level = below(2), pan = below(2);
            forBoth([&](VMSA &vmsa) {
                vmsa.setTranslationContext(true, level, false);
                vmsa.setPan(pan);
            });
            break;
        }
        default: {
            // The offset is a multiple of 8 below 4096, so the access of 8 bytes is aligned and
            // stays in one page.
            const Word address = anyPage() | below(512) * 8 | (below(2) ? upperHalf : 0);
            const auto access = static_cast<Access>(below(3));
            const bool unprivileged = below(2);
            // ALLE1 ends entries of all ASIDs and VMIDs. This system then goes first and gives the
            // expected text from what the tables say now.
            forgetting.maintain("ALLE1", 0);
            const std::string expected = forgetting.access(address, access, unprivileged);
            ASSERT_EQ(remembering.access(address, access, unprivileged), expected)
                << "step " << step << ", address 0x" << std::hex << address;
        }
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Random, TLBConsistency, testing::Range(0u, 20u));

// With KORVEX_NAUGHTY_TLB, the simulator compares each new TLB entry with those that other cores have for the same address. It must report
// that a page has moved without TLB maintenance.
TEST(TLBCrossCheck, ReportsMaintenanceThatAGuestForgot)
{
    constexpr Word table = 0x1000, address = 0x1234, block = 0x701, gigabyte = 1u << 30;
    // Set before the two systems are built, so that it is there whenever they look for it.
    const EnvironmentSetting consistency("KORVEX_NAUGHTY_TLB", "1");
    TableMemory::Words words{{table, block}};
    MemorySystem first(words, 8, 0), second(words, 8, 0);
    for (const MemorySystem *core : {&first, &second})
        core->vmsa->writeRegister(table, &Regime::ttbr0, 1);
    // The reports go to the standard error output, so this captures what one read writes there.
    const auto outputOf = [](MemorySystem &core) {
        testing::internal::CaptureStderr();
        core.access(address, Read, false);
        return testing::internal::GetCapturedStderr();
    };
    EXPECT_EQ(outputOf(first), "");
    // The block moves from 0 to 1 GB while the first core still has the old entry. The second
    // core's walk finds the new address and reveals the difference; the first core's next use of
    // its entry is reported as well.
    words[table] = gigabyte | block;
    EXPECT_NE(outputOf(second).find("Mismatch TLB entries by physical base addresses"), std::string::npos);
    EXPECT_NE(outputOf(first).find("Using tainted TLB entry"), std::string::npos);
    first.maintain("VMALLE1", 0);
    EXPECT_EQ(outputOf(first), "");
}

} // namespace
