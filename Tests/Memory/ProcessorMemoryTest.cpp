// Tests the memory systems of two cores in a cluster: ports, page table walks, loads and stores, debuggers' accesses, and exclusive
// accesses.

#include "Memory/Processor/ProcessorMemory.h"

#include "Bus/ChannelBusMaster.h"
#include "Bus/CommonRAM.h"
#include "Bus/MemoryMapping.h"
#include "Features/CoreCacheConfiguration.h"
#include "Features/CoreFeatures.h"
#include "Features/CoreMemoryConfiguration.h"
#include "Memory/DataSide/MemoryAccess.h"
#include "Memory/MemorySpace.h"
#include "Memory/Processor/CoreCaches.h"
#include "Memory/Processor/InnerShareableDomain.h"
#include "Memory/VMSA/MaintenanceOperations.h"
#include "Memory/VMSA/TranslationRegisters.h"
#include "Memory/VMSA/VMSA.h"

#include <gtest/gtest.h>

#include <cstring>

namespace {

using Registers = vmsa::TranslationRegisters;
// Two cores in front of one memory.
class ProcessorMemoryTest : public testing::Test {
protected:
    // Both cores get the same configuration, while clusterIndex in their own features tells them
    // apart. All four ports end at one RAM, so what one core stores is what the other loads.
    ProcessorMemoryTest()
    {
        configuration.mainTlb = {.present = true, .size = 16};
        for (std::uint32_t core : {0, 1}) {
            features[core].profile = CoreFeatures::SixtyFourBitProfile;
            features[core].hasEL2 = features[core].hasEL3 = true;
            features[core].clusterIndex = core;
            CoreCaches &memory = processor.createCoreMemory("cpu" + std::to_string(core), configuration, caches, features[core]);
            memories[core] = &memory.getVmsa();
            memory.dataPort.connectTo(ram.findPort("qxbus_s"));
            memory.instructionPort.connectTo(ram.findPort("qxbus_s"));
            // True makes an exception level AArch64, so that EL1 walks the long descriptors that
            // startEl1 writes.
            for (std::uint32_t level : {1, 2, 3})
                memories[core]->setLevelWidth(level, true);
        }
        ram.memoryControl.setAccess(0, ram.getSize(), qx::accessType::ReadWrite, qx::accessMode::Memory);
    }

    // Switches the MMU on for EL1, with a single table at level 1, which maps the first gigabyte to the second one.
    void startEl1(VMSA &memory)
    {
        // Bit 0 without bit 1 makes this a block, which spans a gigabyte at level 1. Bit 10 is the
        // access flag, without which the first access would fault. The entry after it is 0, so
        // addresses from 0x40000000 on aren't mapped.
        word(0x1000) = 0x40000000 | 3 << 8 | 1 << 10 | 1;
        word(0x1008) = 0;
        memory.setTranslationContext(true, 1, false);
        memory.writeRegister(0x1000, &Registers::ttbr0, 1);
        memory.writeRegister(0xff, &Registers::mair, 1);
        // 64 - 25 leaves 39 bits of address, so walks start at level 1, which is the table that
        // TTBR0 points to. Bit 23 switches walks through TTBR1 off, and the 2 at bit 32 allows 40
        // bits of output.
        memory.writeRegister(0x2'00800000 | 25, &Registers::tcr, 1);
        // Comes last: bit 0 starts translation, which needs the table and the other registers.
        memory.writeSctlr(1, 1);
    }

    // Refers to the RAM's own storage, past ports and MMU. The tests build tables with it and look
    // at what stores have left. The address is a physical one.
    std::uint64_t &word(std::uint64_t address)
    {
        return *reinterpret_cast<std::uint64_t *>(ram.memoryControl.getWriteStorage(address, nullptr));
    }

    // The order of the members matters: caches is built from features, and processor from owner
    // and domain, so these have to exist first.
    kq::Component owner{"cluster", nullptr};
    qx::CommonRAM ram{"ram", nullptr, 0x100000};
    InnerShareableDomain domain{nullptr};
    CoreFeatures features[2];
    CoreCacheConfiguration caches{features[0]};
    CoreMemoryConfiguration configuration;
    ProcessorMemory processor{owner, 2, domain};
    VMSA *memories[2];
};

// The MMU is still off here, so 0x2000 is translated to itself and no table is needed.
TEST_F(ProcessorMemoryTest, CoresReachMemoryThroughTheirPorts)
{
    word(0x2000) = 0x1122334455667788;
    for (VMSA *memory : memories) {
        for (const bool isData : {true, false}) {
            qx::ChannelBusMaster master(*memory->getBusPort(isData), false);
            qx::MemoryMapping &mapping
                = isData ? *memory->translateData(0x2000)
                         : *memory->translateFetch(0x2000);
            // Starts as 0, so that a read which answers Ok without delivering data is noticed.
            std::uint64_t value = 0;
            qx::TransactionRecord record;
            record.data = reinterpret_cast<std::uint8_t *>(&value);
            record.setLog2Size(8);
            const auto answer = master.channels<qx::AccessRead>().acquire(
                mapping.getOutputAddress(0x2000), record, *mapping.getTransactionAttributes(qx::ReadAccess));
            EXPECT_EQ(answer.result, qx::Tx_Result::Ok);
            EXPECT_EQ(value, 0x1122334455667788u);
        }
    }
}

TEST_F(ProcessorMemoryTest, TablesAreWalkedInMemory)
{
    startEl1(*memories[0]);
    VMSA &system = *memories[0];
    const auto read
        = [&](std::uint64_t address) { return system.translateData(address); };
    EXPECT_EQ(read(0x1234)->getOutputAddress(0x1234), 0x40001234u);
    // 0x40000000 >> 30 is 1, so the walk reads the entry at 0x1008, which is 0. Nothing valid was
    // found that a TLB could keep, and the change below needs no maintenance.
    EXPECT_FALSE(read(0x40000000)->isValid());
    // The page table walk accesses host memory directly now, but must still see changes.
    word(0x1008) = 0x80000000 | 1 << 10 | 1;
    EXPECT_EQ(read(0x40000000)->getOutputAddress(0x40000000), 0x80000000u);
}

TEST_F(ProcessorMemoryTest, DebuggersReadWhatTheCoreSees)
{
    startEl1(*memories[0]);
    MemorySpace &guest = memories[0]->currentSpace();
    EXPECT_STREQ(guest.getName(), "Guest");
    std::uint64_t values[2] = {0x1122334455667788, 0x99aabbccddeeff00};
    // The two units lie on both sides of a page boundary, at 0x2ff8 and 0x3000. The result counts
    // units, not bytes.
    EXPECT_EQ(guest.write(0x2ff8, values, 8, 2), 2u);
    EXPECT_EQ(word(0x2ff8), values[0]); // RAM repeats itself above its size, so that the second gigabyte is the same memory
    EXPECT_EQ(word(0x3000), values[1]);
    std::uint32_t half = 0;
    // The upper half of the little-endian word at 0x2ff8, hence 0x11223344.
    EXPECT_EQ(guest.read(0x2ffc, &half, 4, 1), 1u);
    EXPECT_EQ(half, 0x11223344u);
    EXPECT_EQ(guest.read(0x2ffe, &half, 4, 1), 0u) << "units are aligned";
    // The first unit ends exactly at 0x40000000, where the unmapped gigabyte starts, so one of two
    // is read.
    EXPECT_EQ(guest.read(0x3ffffff8, values, 8, 2), 1u) << "the next page isn't mapped";
}

TEST_F(ProcessorMemoryTest, LoadsAndStoresFollowTheTables)
{
    VMSA &memory = *memories[0];
    startEl1(memory);
    MemoryAccess &access = memory.getMemoryAccess();
    constexpr std::uint64_t readOnly = 1 << 7;
    std::uint64_t value = 0x0102030405060708;
    EXPECT_TRUE(access.write(0x4ffc, value)) << "into the next page";
    // Four of the eight bytes fit into the first page, at 0x4ffc. They are the low half of the
    // value and the high half of the word at 0x4ff8.
    EXPECT_EQ(word(0x4ff8) >> 32, 0x05060708u);

    // A store that has succeeded before must be checked again after the table was changed and the TLB invalidated.
    word(0x1000) |= readOnly;
    EXPECT_TRUE(access.write(0x4000, value)) << "the TLB still has the old entry";
    memory.maintainTlb(tlbiOperations[0], 0, true, false);
    EXPECT_FALSE(access.write(0x4000, value));
    EXPECT_EQ(memory.faultInfo().status, ABT_PERM);
    EXPECT_EQ(memory.faultInfo().address, 0x4000u);
    EXPECT_TRUE(access.read(0x4000, value));

    // EL0 has no permission for this page.
    memory.setTranslationContext(true, 0, false);
    // The block has bit 6 clear, which keeps EL0 out. No maintenance comes between these accesses,
    // so the same translation has to give different answers at EL0 and EL1.
    EXPECT_FALSE(access.read(0x4000, value));
    memory.setTranslationContext(true, 1, false);
    EXPECT_TRUE(access.read(0x4000, value));
    EXPECT_FALSE(access.read(0x40000000, value));
    EXPECT_EQ(memory.faultInfo().status, ABT_TRANS);
}

TEST_F(ProcessorMemoryTest, OtherCoresEndReservations)
{
    for (VMSA *memory : memories)
        startEl1(*memory);
    // Goes no further than checkAccess and moves no data: the check of a load makes the
    // reservation, and that of a store uses it up or is refused.
    const auto exclusive = [&](int core, std::uint64_t address, std::uint32_t kind) {
        std::uint64_t stop;
        qx::MemoryMapping &mapping
            = *memories[core]->translateData(address, {.isExclusive = true});
        return mapping.checkAccess(address, kind, 2, stop, 1, 0) == qx::AccessCheck::Proceed;
    };
    constexpr std::uint32_t load = qx::ReadAccess, store = qx::WriteAccess;
    EXPECT_FALSE(exclusive(0, 0x4000, store)) << "nothing is reserved";
    EXPECT_TRUE(exclusive(0, 0x4000, load));
    EXPECT_TRUE(exclusive(0, 0x4000, store));
    EXPECT_FALSE(exclusive(0, 0x4000, store)) << "the reservation is used up";

    // Both cores hold a reservation for the same address at once. The store that comes first
    // succeeds and ends the other one.
    EXPECT_TRUE(exclusive(0, 0x4000, load));
    EXPECT_TRUE(exclusive(1, 0x4000, load));
    EXPECT_TRUE(exclusive(1, 0x4000, store));
    EXPECT_FALSE(exclusive(0, 0x4000, store)) << "the other core was faster";

    EXPECT_TRUE(exclusive(0, 0x4000, load));
    EXPECT_TRUE(memories[0]->watchReservation()) << "the other core is about to run";
    // The plain store below writes the value that is there already. Comparing memory contents
    // therefore can't reveal it; the store itself has to end the watched reservation.
    const std::uint32_t same = static_cast<std::uint32_t>(word(0x4000));
    EXPECT_TRUE(memories[1]->getMemoryAccess().write(0x4000, same));
    EXPECT_FALSE(exclusive(0, 0x4000, store));
    EXPECT_TRUE(exclusive(0, 0x4000, load));
    // Gives the reservation up without a store, so the next exclusive store is refused although
    // nobody else wrote.
    memories[0]->clearExclusive();
    EXPECT_FALSE(exclusive(0, 0x4000, store));
}

} // namespace
