// Tests the tables in which translated code finds the host memory of guest pages without a page table walk.

#include "Memory/DataSide/DirectPages.h"

#include <gtest/gtest.h>

namespace {

constexpr std::uint64_t page = DirectPageTable::pageSize, megabyte = 1 << 20;

// The longest run of pages that is known for the 2 MB around the address.
const DirectRun &runAt(const DirectPageTable &table, std::uint64_t address)
{
    return table.runs[(address >> DirectPageTable::runShift) % table.runs.size()];
}

TEST(DirectPages, JoinNeighboursThatAreNeighboursInTheHostToo)
{
    DirectPageTables tables;
    DirectPageTable &table = tables.reads;
    table.distanceInMaster = [](const void *, std::uint64_t) { return DirectRun::none; };
    for (std::uint64_t address = 0; address < 5 * megabyte; address += page)
        table.add(address, 0x7000'0000);
    table.add(5 * megabyte, 0x9000'0000);
    EXPECT_EQ(runAt(table, 4 * megabyte).first, 0);
    EXPECT_EQ(runAt(table, 4 * megabyte).length, 5 * megabyte);
}

TEST(DirectPages, LeaveARunThatIsCut)
{
    DirectPageTables tables;
    DirectPageTable &table = tables.reads;
    table.distanceInMaster = [](const void *, std::uint64_t) { return DirectRun::none; };
    for (std::uint64_t address = 0; address < 3 * megabyte; address += page)
        table.add(address, 0);
    table.drop(page);
    for (const DirectRun &run : table.runs)
        EXPECT_FALSE(run.contains(page));
    EXPECT_TRUE(runAt(table, 2 * megabyte).contains(2 * page));
    EXPECT_EQ(runAt(table, 2 * megabyte).length, 3 * megabyte - 2 * page);
}

TEST(DirectPages, EndWhereTheAddressSpaceDoes)
{
    DirectPageTables tables;
    DirectPageTable &table = tables.reads;
    table.distanceInMaster = [](const void *, std::uint64_t) { return DirectRun::none; };
    table.add(0 - page, 0);
    table.add(0, 0);
    EXPECT_EQ(runAt(table, 0).length, page);
    EXPECT_EQ(runAt(table, 0 - page).length, page);
}

// A translated loop is written for one run of pages (a window), and only compares addresses with the window's length. So the length must
// change when another address space is selected, or when pages are dropped.
TEST(DirectPages, HaveWindowsThatReachAsFarAsTheirAddressSpaceAllows)
{
    constexpr std::uint64_t distance = 0x7000'0000;
    DirectPages pages;
    DirectPageTables first, second;
    DirectPageTable &full = first.reads, &other = second.reads;
    full.distanceInMaster = [](const void *, std::uint64_t address) { return address < 10 * page ? distance : DirectRun::none; };
    other.distanceInMaster = [](const void *, std::uint64_t) { return DirectRun::none; };
    pages.select(full);
    pages.add(full, 0, distance);
    const DirectWindow *const window = pages.findWindow({0, 10 * page, distance}, 1);
    ASSERT_TRUE(window);
    EXPECT_EQ(window->length, 10 * page);
    pages.select(other);
    EXPECT_EQ(window->length, 0);
    pages.add(other, 0, distance);
    EXPECT_EQ(window->length, page);
    pages.select(full);
    EXPECT_EQ(window->length, 10 * page);
    pages.select(other);
    EXPECT_EQ(window->length, page);
    pages.drop(full, 7 * page);
    pages.drop(other, 0);
    EXPECT_EQ(window->length, 0);
    pages.select(full);
    EXPECT_EQ(window->length, 7 * page);
}

// Translated code finds the place of a page in a table by an address, and compares the address that is stored there. An empty place must
// have an address that belongs to another place, so that it never matches.
TEST(DirectPages, AreNotFoundInPlacesWithoutOne)
{
    DirectPageTables tables;
    DirectPageTable &table = tables.reads;
    table.distanceInMaster = [](const void *, std::uint64_t) { return DirectRun::none; };
    ProcessPageTable ofProcess;
    for (const std::uint64_t known : {0 * page, 6 * page}) {
        table.add(known, 0x7000'0000);
        table.drop(known);
        ofProcess.add(known, 0x7000'0000);
        ofProcess.drop(known);
    }
    const auto check = [](const auto &places) {
        for (const std::uint64_t size : {std::uint64_t{32}, std::uint64_t{64}, page})
            for (std::size_t place = 0; place < places.count; ++place)
                for (const std::size_t first : {place, place + 1})
                    EXPECT_NE(places.addresses[place] / size % places.count, first % places.count) << size;
    };
    check(tables.placesToRead);
    check(ofProcess.places);
}

// Translated code also loads from a page that it has found for a store. So a page only has a place for stores while it can be
// read, whether or not a load has accessed it yet.
TEST(DirectPages, AreWrittenByTheirPlaceOnlyWhileTheyCanBeRead)
{
    static constexpr std::uint64_t distance = 0x7000'0000;
    static bool isReadable;
    DirectPageTables tables;
    DirectPageTable &loads = tables.reads, &stores = tables.writes;
    loads.stores = &stores;
    stores.loads = &loads;
    loads.distanceInMaster = [](const void *, std::uint64_t) { return isReadable ? distance : DirectRun::none; };
    stores.distanceInMaster = [](const void *, std::uint64_t) { return DirectRun::none; };
    const auto hasPlace = [&] { return tables.placesToWrite.addresses[5] == 5 * page; };

    isReadable = false;
    stores.add(5 * page, distance);
    EXPECT_FALSE(hasPlace());
    isReadable = true;
    stores.add(5 * page, distance);
    EXPECT_TRUE(hasPlace());
    loads.drop(5 * page);
    EXPECT_FALSE(hasPlace());
}

}
