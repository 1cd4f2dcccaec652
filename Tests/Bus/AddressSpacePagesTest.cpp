// Tests the pages by which a core reaches guest memory (AddressSpacePages), with memory on a bus and a page table of the test's own. A page
// that was accessed has a host pointer, which must go when the page table or the memory changes.

#include "Bus/AddressSpacePagesTest.h"
#include "HostCode/Routine.h"

#include <array>

using namespace qx;

namespace {

TEST_F(AddressSpacePagesTest, AStoredToPageKeepsItsHostPointerUntilItIsRevoked)
{
    write32(0x1000, 1);
    const std::uint8_t *host = memory(0x1000);
    for (int time = 0; time < 3; ++time) {
        EXPECT_EQ(master.writes.lookup(0x1004).hostPage, host);
        write32(0x1004, time);
        EXPECT_EQ(read32(0x1004), static_cast<std::uint32_t>(time));
    }
    EXPECT_EQ(mappingOf(0x1000).checks, 2) << "the first store and the first load";

    ram.memoryControl.setAccess(0x1000, 0x2000, accessType::Write, accessMode::Ignore);
    EXPECT_EQ(master.writes.lookup(0x1000).hostPage, nullptr);
    write32(0x1004, 9);
    EXPECT_EQ(read32(0x1004), 2u);
}

TEST_F(AddressSpacePagesTest, HostPointersGoWithTheirMapping)
{
    mappingOf(0x5000).distance = 0x2000;
    write32(0x5000, 1);
    EXPECT_EQ(*memory(0x7000), 1);
    mappings.erase(5);
    EXPECT_EQ(master.writes.lookup(0x5000).hostPage, nullptr);
    mappingOf(0x5000).distance = 0x3000;
    write32(0x5000, 2);
    EXPECT_EQ(*memory(0x7000), 1);
    EXPECT_EQ(*memory(0x8000), 2);
}

// A later mapping may find the page where it was, unless the bus has meanwhile withdrawn it.
TEST_F(AddressSpacePagesTest, HearsOfChangesWhileAPageHasNoMapping)
{
    write32(0x1000, 1);
    EXPECT_EQ(read32(0x1000), 1u);
    mappings.erase(1);
    std::array<std::uint8_t, 0x1000> other{2};
    ram.memoryControl.provideReadWriteStorage(0x1000, 0x2000, other.data());
    EXPECT_EQ(read32(0x1000), 2u);
    write32(0x1000, 3);
    EXPECT_EQ(other[0], 3);
}

TEST_F(AddressSpacePagesTest, AnUntranslatedPageFaultsUntilItIsMapped)
{
    mappingOf(0x3000).valid = false;
    std::uint32_t value = 5;
    for (int time = 1; time <= 2; ++time) {
        EXPECT_EQ(master.reads.access(0x3000, &value, 2, 1, 0), PageAccessAborted);
        EXPECT_EQ(mappingOf(0x3000).checks, time);
    }
    mappings.erase(3);
    write32(0x3000, 6);
    EXPECT_EQ(read32(0x3000), 6u);
}

TEST_F(AddressSpacePagesTest, ElementsBeforeAForbiddenOneAreTransferred)
{
    mappingOf(0x1000).stop = 0x1008;
    std::array<std::uint32_t, 4> data{1, 2, 3, 4};
    EXPECT_EQ(master.writes.access(0x1000, data.data(), 2, 4, 0), PageAccessAborted);
    EXPECT_EQ(reinterpret_cast<std::uint32_t *>(memory(0x1000))[1], 2u);
    EXPECT_EQ(reinterpret_cast<std::uint32_t *>(memory(0x1000))[2], 0xdfdfdfcfu);
}

TEST_F(AddressSpacePagesTest, ABusErrorIsReportedAtItsElement)
{
    ram.memoryControl.setAccess(0x1808, 0x2000, accessType::ReadWrite, accessMode::Error);
    std::array<std::uint32_t, 4> data{};
    EXPECT_EQ(master.reads.access(0x1800, data.data(), 2, 4, 0), PageAccessAborted);
    EXPECT_EQ(mappingOf(0x1000).failedAt, 0x1808u);
    mappingOf(0x1000).abortsLater = true;
    EXPECT_EQ(master.reads.access(0x1800, data.data(), 2, 4, 0), PageAccessOk);
    EXPECT_EQ(data, (std::array<std::uint32_t, 4>{0xdfdfdfcf, 0xcfdfdfdf, 0x55667788, 0x55667788}));
}

TEST_F(AddressSpacePagesTest, ExclusiveAccessesNeverGoToHostMemory)
{
    mappingOf(0x1000).exclusive = true;
    write32(0x1000, 1);
    EXPECT_EQ(master.writes.lookup(0x1000).hostPage, nullptr);
    mappingOf(0x1000).answer = AccessCheck::StoreExclusiveFails;
    const std::uint32_t value = 2;
    EXPECT_EQ(master.writes.access(0x1000, &value, 2, 1, 0), PageAccessExclusiveFailed);
}

// Translated code may perform exclusive accesses itself once memory has reported that no monitor on the bus has to see them.
TEST_F(AddressSpacePagesTest, KnowsWhereExclusiveAccessesNeedNotPassTheBus)
{
    mappingOf(0x1000).exclusive = true;
    mappingOf(0x1000).attributes.attributes |= MemoryAttributes::Exclusive;
    write32(0x1000, 1);
    EXPECT_EQ(read32(0x1000), 1u) << "though memory refuses what is marked as exclusive";
    for (const std::uint64_t page : {0x1000, 0x2000}) {
        mappingOf(page).exclusive = false;
        master.reads.reviewExclusives(page);
        EXPECT_EQ(master.reads.lookup(page).allowsExclusives, page == 0x1000) << page;
    }
}

TEST_F(AddressSpacePagesTest, AccessesGoOnInTheNextPage)
{
    std::array<std::uint64_t, 3> data{1, 2, 3}, back{};
    EXPECT_EQ(master.writes.access(0x1ff0, data.data(), 3, 3, 0), PageAccessOk);
    EXPECT_EQ(crossing, 0x1ff0u);
    EXPECT_EQ(*memory(0x2000), 3);

    EXPECT_EQ(master.writes.accessUnaligned(0x2ffd, data.data(), 8, 0), PageAccessOk);
    EXPECT_EQ(crossing, 0x2ffdu);
    EXPECT_EQ(mappingOf(0x3000).lastFlags, AccessFlags::unaligned);
    EXPECT_EQ(master.reads.accessUnaligned(0x2ffd, back.data(), 8, 0), PageAccessOk);
    EXPECT_EQ(back[0], 1u);
}

// The page table may refuse each of them. Unaligned accesses to normal memory go straight to host memory.
TEST_F(AddressSpacePagesTest, UnalignedAccessesToDevicesAreCheckedEachTime)
{
    for (const std::uint32_t attributes : {0x11u, 0x33u}) {
        const std::uint64_t page = attributes << 8;
        mappingOf(page).attributes.attributes = attributes;
        read32(page);
        std::uint32_t value;
        const int before = mappingOf(page).checks;
        EXPECT_EQ(master.reads.accessUnaligned(page + 1, &value, 4, 0), PageAccessOk);
        EXPECT_EQ(mappingOf(page).checks - before, attributes == 0x11 ? 1 : 0);
    }
}

TEST_F(AddressSpacePagesTest, SmallGranulesKeepTheirMappingsApart)
{
    granule = 10;
    mappingOf(0x1000).distance = 0x4000;
    std::array<std::uint32_t, 4> data{1, 2, 3, 4}, back{};
    for (int time = 0; time < 2; ++time) {
        EXPECT_EQ(master.writes.access(0x13f8, data.data(), 2, 4, 0), PageAccessOk);
        EXPECT_EQ(master.reads.access(0x13f8, back.data(), 2, 4, 0), PageAccessOk);
        EXPECT_EQ(back, data);
        data[3] = 5;
    }
    EXPECT_EQ(*memory(0x53fc), 2);
    EXPECT_EQ(*memory(0x1404), 5);
    EXPECT_EQ(mappingOf(0x1400).checks, 2) << "the second time both granules are accessed directly";
    EXPECT_EQ(master.writes.lookup(0x1000).hostPage, nullptr);

    // The page is divided into small granules and whole again, several times. In the end it lies elsewhere in host memory.
    std::array<std::uint8_t, 0x1000> other{};
    for (std::uint8_t *const host : {memory(0x1000), memory(0x1000), other.data()}) {
        mappings.clear();
        granule = 10;
        write32(0x1804, 1);
        mappings.clear();
        granule = 12;
        if (host == other.data())
            ram.memoryControl.provideReadWriteStorage(0x1000, 0x2000, host);
        write32(0x1404, 7);
        EXPECT_EQ(master.writes.lookup(0x1000).hostPage, host);
        EXPECT_EQ(host[0x404], 7);
    }
}

// The small granules of a page use one channel of the bus. When the channel ends, all of them have to give it up.
TEST_F(AddressSpacePagesTest, SmallGranulesLeaveARouteThatEnds)
{
    granule = 10;
    const auto expectAccess = [&](std::uint32_t value) {
        for (const std::uint64_t address : {0x1000, 0x1400, 0x1800}) {
            write32(address, value);
            EXPECT_EQ(read32(address), value);
        }
    };
    expectAccess(1);
    CommonRAM other{"other", nullptr, 0x10000};
    port.disconnectAll();
    port.connectTo(other.findPort("qxbus_s"));
    channels.invalidateDMI(0, 0x10000);
    expectAccess(2);
    EXPECT_EQ(*memory(0x1800), 1);
}

TEST_F(AddressSpacePagesTest, HearsOfEachPartThatMemoryCloses)
{
    const auto close = [&](std::uint64_t first, std::uint64_t end) { ram.memoryControl.setAccess(first, end, accessType::Write, accessMode::Ignore); };
    for (const auto &[page, size] : {std::pair(0x1000, 0x400), {0x2000, 0x404}}) { // translated code only reaches whole blocks of 32 bytes
        const std::uint64_t second = page + 0x800;
        close(page + size, second);
        write32(page, 1);
        write32(second, 1);
        close(page, page + size);
        close(second, page + 0x1000);
        write32(second, 2);
        EXPECT_EQ(read32(second), 1u) << size;
    }
}

TEST_F(AddressSpacePagesTest, HostPagesAreFoundWithoutAnAccess)
{
    EXPECT_EQ(master.writes.getHostPage(0x2345, 0), memory(0x2000));
    ram.memoryControl.setAccess(0x3000, 0x4000, accessType::ReadWrite, accessMode::Device);
    EXPECT_EQ(master.reads.getHostPage(0x3000, 0), nullptr);
}

TEST_F(AddressSpacePagesTest, OldPagesGiveWayToNewOnes)
{
    mappings[0] = std::make_unique<TestMapping>();
    write32(0x10, 1);
    constexpr std::uint64_t mostGroups = 8192;
    for (std::uint64_t i = 1; i <= mostGroups; ++i) {
        mappingOf(i << 18).distance = -(i << 18);
        EXPECT_EQ(read32((i << 18) + 0x10), 1u);
        write32((i << 18) + 0x10, 1);
    }
    EXPECT_EQ(master.writes.lookup(0x10).page, nullptr);
    write32(0x10, 2);
    EXPECT_EQ(read32(0x10), 2u);
}

TEST_F(AddressSpacePagesTest, TranslatedCodeFindsTheSameEntries)
{
    write32(0x1000, 1);
    mappingOf(0x7654'3210'1000).distance = -0x7654'3210'0000;
    write32(0x7654'3210'1000, 1);
    Routine routine;
    const AddressMap<std::uint64_t, AccessWrite> *pages = &master.writes.getTable();
    CGLabel unknown, end;
    routine.code.push(x64::r12);
    routine.code.mov(x64::r12, x64::rcx);
    pages->emitLookup(routine.code, &pages, unknown);
    routine.code.mov(x64::rax, x64::rcx);
    routine.code.jump(end);
    routine.code.bind(unknown);
    routine.code.mov(x64::eax, 0);
    routine.code.bind(end);
    routine.code.pop(x64::r12);
    routine.code.ret();
    for (const std::uint64_t address : {0x1234ull, 0x7654'3210'1abcull, 0x2000ull})
        EXPECT_EQ(routine(address), reinterpret_cast<std::uint64_t>(&master.writes.lookup(address))) << std::hex << address;
    EXPECT_EQ(routine(0xffff'ffff'ffff'ffff), 0u);
}

} // namespace
