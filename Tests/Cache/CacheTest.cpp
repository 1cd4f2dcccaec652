// Tests the modelled caches of a few cores: coherence, maintenance, direct access to cache lines, and resets.

#include "Cache/Cache.h"
#include "EnvironmentSetting.h"

#include "Bus/AddressSpacePagesTest.h"
#include "Bus/AtomicPayload.h"
#include "Bus/CommonRAM.h"
#include "Bus/QXBusMapper.h"
#include "Bus/TestMaster.h"
#include "Cache/Turn.h"
#include "Framework/TraceListener.h"

#include <gtest/gtest.h>

#include <array>
#include <cstdlib>
#include <cstring>
#include <random>

namespace {

using Attributes = qx::MemoryAttributes;
constexpr std::uint32_t writeBack = Attributes::Bufferable | Attributes::Modifiable | Attributes::ReadAllocate | Attributes::WriteAllocate;
// The transaction class sits in the user word from bit 32 upwards.
constexpr std::uint64_t atomicClass = std::uint64_t{static_cast<std::uint8_t>(Attributes::TransactionClass::FarAtomic)} << 32;
// The shift binds more tightly than the bitwise or, so the write-back type is there twice: shifted
// for the outer caches and unshifted for the inner ones.
constexpr std::uint32_t shared = Attributes::InnerShareable | writeBack << Attributes::outerShift | writeBack;

// The pages of one address space, which remember the cache lines that they may access directly.
struct AddressSpace : private qx::MappedPagesOwner<std::uint64_t> {
    AddressSpace(qx::ChannelBusMaster &bus, qx::PartialPages &partialPages, const Attributes &attributes) : pages(*this, bus, partialPages)
    {
        mapping.attributes = attributes;
    }
    qx::MemoryMapping *getMapping(std::uint64_t) override { return &mapping; }
    qx::MemoryClient *getCostSink() override { return nullptr; }
    bool mustRebuildPage() override { return false; }
    const qx::DirectBlocks *getBlocks(bool isRead) const override { return &blocks[isRead]; }

    std::array<qx::DirectBlockPlaces<4>, 2> places;
    // Index 1 is for reads and 0 for writes, as getBlocks() picks them. The blocks refer to the
    // places, which therefore have to be declared first, and each block has the 64 bytes of a
    // cache line.
    const std::array<qx::DirectBlocks, 2> blocks{{{places[0], 64}, {places[1], 64}}};
    // The direct way comes first and may decline, for instance when no line is remembered; the
    // general way then does the whole access.
    template <class Pages> static void access(Pages &pages, std::uint64_t address, std::uint8_t *data, std::uint32_t size)
    {
        if (!pages.accessDirectly(address, data, size))
            pages.accessUnaligned(address, data, size, 0);
    }

    qx::TestMapping mapping;
    qx::AddressSpacePages<std::uint64_t> pages;
};

// A core that accesses lines directly as long as their caches permit it.
struct Core : qx::TestMaster {
    // The attributes have to be complete before the address spaces are made, because each space
    // takes them over in its constructor. Whoever changes them later for mapped accesses has to
    // make the spaces anew.
    Core(kq::Port &slave, std::uint32_t number) : TestMaster(slave)
    {
        attributes.attributes = shared;
        attributes.masterId = number;
        record.allowDMI = true;
        for (auto &space : spaces)
            space = std::make_unique<AddressSpace>(channels, partialPages, attributes);
    }

    // Uses a grant from an earlier access if one allows this direction and covers all bytes, and
    // otherwise goes over the bus, where it may get a new grant. An access of 16 bytes that begins
    // 8 bytes before the end of a granted range doesn't fit and takes the bus.
    template <class Access>
    void transfer(std::uint64_t address, void *data, std::uint32_t size)
    {
        for (const Grant &grant : grants) {
            std::uint8_t *const host = std::is_same_v<Access, qx::AccessRead> ? grant.read : grant.write;
            if (!host || !grant.range.contains(qx::AddressRange::sized(address, size)))
                continue;
            ++directAccesses;
            if constexpr (std::is_same_v<Access, qx::AccessRead>)
                std::memcpy(data, host + (address - grant.range.lo), size);
            else
                std::memcpy(host + (address - grant.range.lo), data, size);
            return;
        }
        // The size goes in as a count of single bytes, so that neither the address nor the length
        // has to be aligned.
        ASSERT_EQ(access<Access>(address, data, 0, size), qx::Tx_Result::Ok);
        if (record.hasGrant())
            grants.push_back({record.granted, record.readHost, record.writeHost});
    }
    // The cache takes back lines this way. A grant that overlaps the range even partly has to go
    // at once, since its host pointers may show old data or lead to another line from now on.
    void invalidate(const qx::AddressRange &range) override
    {
        std::erase_if(grants, [&](const Grant &grant) { return grant.range.overlaps(range); });
    }

    // Either pointer is null if the line may not be accessed directly in that direction, as with a
    // line that can be read but not written.
    struct Grant {
        qx::AddressRange range;
        std::uint8_t *read, *write;
    };
    std::vector<Grant> grants;
    unsigned directAccesses = 0;
    qx::PartialPages partialPages;
    std::array<std::unique_ptr<AddressSpace>, 3> spaces;
};

// Three cores with small caches of their own, which meet in one that may keep lines, too.
struct CacheTest : testing::Test {
    // The cache where the cores meet is a point of unification only if it has sets to keep lines
    // in. Without them it just connects the cores' caches with each other and with memory.
    explicit CacheTest(cache::Geometry meetingPlace = {}, const cache::AllocationPolicy &policy = {})
        : shared("shared", nullptr, turn, {.geometry = meetingPlace, .upstreamPorts = 3, .policy = policy, .isUnification = meetingPlace.sets != 0})
    {
        // Memory that nobody has written reads as zero. Several tests count on it when they expect
        // 0 after a line was lost, and accessAtRandom() starts from an array of zeros.
        ram.memoryControl.setFillPattern(0, 0);
        ram.memoryControl.setAccess(0, ram.getSize(), qx::accessType::ReadWrite, qx::accessMode::Memory);
        kq::connectPorts(shared.findPort("downstream"), ram.findPort("qxbus_s"));
        for (std::uint32_t i = 0; i < caches.size(); ++i) {
            // Four sets of two ways hold 8 lines of 64 bytes. Addresses that are 0x100 apart fall
            // into the same set, so three of them are enough to push a line out.
            caches[i] = std::make_unique<cache::Cache>("l1", nullptr, turn, cache::Cache::Configuration{.geometry = {.sets = 4, .ways = 2}});
            kq::connectPorts(caches[i]->findPort("downstream"), shared.findPort("upstream", i));
            cores[i] = std::make_unique<Core>(caches[i]->findPort("upstream", 0), i);
        }
    }
    qx::CommonRAM ram{"ram", nullptr, 0x10000};
    qx::TestMaster device{ram.findPort("qxbus_s")}; // accesses memory without the caches' knowledge
    // The caches all share this and get it in their constructors, so it is declared before them
    // and outlives them.
    cache::Turn turn{nullptr};
    cache::Cache shared;
    std::array<std::unique_ptr<cache::Cache>, 3> caches;
    std::array<std::unique_ptr<Core>, 3> cores;
};

// Its 12 lines are fewer than the 24 that the three cores' caches can hold together, so the shared
// cache often has to give up lines while the caches above are in use.
struct SharedCacheTest : CacheTest {
    SharedCacheTest() : CacheTest({.sets = 6, .ways = 2}) {}
};

TEST_F(CacheTest, DevicesAndCoresAgreeAfterMaintenance)
{
    Core &core = *cores[0];
    device.write32(0x2000, 1);
    EXPECT_EQ(core.read32(0x2000), 1u);
    // The new value stays in the core's line. Another core gets it from there, while memory keeps
    // 1 until the line is cleaned.
    core.write32(0x2000, 2);
    EXPECT_EQ(cores[1]->read32(0x2000), 2u);
    EXPECT_EQ(device.read32(0x2000), 1u);
    const cache::SpaceAddress address{0x2000, false, false};
    caches[0]->maintainAddress({.cleans = true, .invalidates = false}, address);
    EXPECT_EQ(device.read32(0x2000), 2u);

    // The write goes past the caches, so the core keeps reading the 2 in its line until the line
    // is invalidated.
    device.write32(0x2000, 3);
    EXPECT_EQ(core.read32(0x2000), 2u);
    // Core 1 has read the line as well. If its copy stayed, core 0 could get the old 2 from there
    // instead of the 3 in memory.
    for (auto &each : caches)
        each->maintainAddress({.cleans = false, .invalidates = true}, address);
    EXPECT_EQ(core.read32(0x2000), 3u);

    // Data in memory that isn't shareable are only in the core's own line, and are lost with it.
    core.attributes.attributes &= ~Attributes::ShareabilityMask;
    core.write32(0x3000, 4);
    // The 2 says on whose behalf the maintenance is done; this one reaches the lines of all four
    // address spaces. As nothing is cleaned, the 4 never gets to memory.
    caches[0]->maintainAll({.cleans = false, .invalidates = true}, 2);
    EXPECT_EQ(core.read32(0x3000), 0u);
}

// Cores access memory at random. Each reads what was written last, whatever maintenance, debuggers and devices do in between.
void accessAtRandom(CacheTest &test)
{
    // The 0x1000 bytes are 64 lines, eight times what one core's cache holds, so that lines are
    // replaced all the time.
    constexpr std::uint64_t size = 0x1000, base = 0x4000;
    // The model to compare with: what each byte has to be after the last write, wherever the
    // caches keep it. Each step that changes data has to change this, too.
    std::array<std::uint8_t, size> expected{};
    // The fixed seed makes each run take the same steps. A failure can be repeated by its step
    // number, and two machines can be compared after the same accesses.
    std::mt19937 random(1);
    const auto any = [&](std::uint32_t limit) { return static_cast<std::uint32_t>(random() % limit); };
    for (unsigned step = 0; step < 200'000; ++step) {
        Core &core = *test.cores[any(3)];
        cache::Cache &cache = *test.caches[any(3)];
        // The offset is at most 0x1000 - 17 = 4079 and the length at most 16, so an access ends at
        // 4095 at the latest and stays within the array. Offsets are unaligned on purpose of the
        // draw, so that many accesses cross from one line into the next.
        const std::uint32_t length = 1 + any(16), offset = any(size - 16);
        std::array<std::uint8_t, 16> data;
        // Six of the forty outcomes disturb the caches in some way; the other 34 are plain reads
        // and writes.
        switch (any(40)) {
        case 0:
            // It cleans in any case. Invalidating alone would drop written data that the model
            // still expects.
            cache.maintainSetWay({.cleans = true, .invalidates = any(2) != 0}, any(4), any(2), 0);
            break;
        case 1: {
            // Maintenance that a core's instructions send over the bus reaches all copies of a line.
            core.attributes.attributes |= Attributes::CacheMaintenance;
            // Both kinds clean, so memory must have the whole line afterwards whether or not the
            // copies stay valid. The request carries no data, and the kind and the attribute have
            // to be set back because the core keeps them for its next accesses.
            core.record.requestKind = any(2) ? qx::TransactionKind::CleanInvalid : qx::TransactionKind::CleanShared;
            core.access<qx::AccessRead>(base + offset, nullptr, qx::TransactionRecord::noData);
            core.record.requestKind = qx::TransactionKind::Default;
            core.attributes.attributes &= ~Attributes::CacheMaintenance;
            const std::uint64_t line = offset & ~63u;
            std::array<std::uint8_t, 64> inMemory;
            test.device.access<qx::AccessRead>(base + line, inMemory.data(), 0, 64);
            ASSERT_EQ(std::memcmp(inMemory.data(), &expected[line], 64), 0) << step;
            break;
        }
        case 2:
            core.attributes.attributes |= Attributes::Debug;
            core.access<qx::AccessRead>(base + offset, data.data(), 0, length);
            core.attributes.attributes &= ~Attributes::Debug;
            ASSERT_EQ(std::memcmp(data.data(), &expected[offset], length), 0) << step;
            break;
        case 3: { // an atomic access that is performed by whichever cache or memory has the data, as devices request it
            std::uint64_t expectedSum, old;
            // The operand has 8 bytes and must be aligned, so offset 0x1d becomes 0x18. The sum of
            // the old value and 3 goes into the model, while the payload has to bring back the
            // value from before the addition.
            std::uint8_t *const place = &expected[offset & ~7u];
            std::memcpy(&old, place, sizeof old);
            qx::AtomicPayload payload{.operation = qx::AtomicPayload::Add, .size = 8};
            payload.operand[0] = 3;
            core.record.atomic = &payload;
            core.attributes.userWord = atomicClass;
            core.access<qx::AccessRead>(base + (offset & ~7u), nullptr, qx::TransactionRecord::noData, 0);
            core.attributes.userWord = 0;
            core.record.atomic = nullptr;
            expectedSum = old + 3;
            std::memcpy(place, &expectedSum, sizeof expectedSum);
            // Somebody on the way has to have performed the operation; the core itself only passes
            // the payload on.
            ASSERT_TRUE(payload.served);
            ASSERT_EQ(std::memcmp(payload.prior, &old, sizeof old), 0) << step;
            break;
        }
        case 4:
            // The new space is made before the old one is destroyed, so for a moment both are on
            // the same bus. Lines that the old one remembered must not be used after it is gone,
            // while the core's other spaces go on.
            core.spaces[any(3)] = std::make_unique<AddressSpace>(core.channels, core.partialPages, core.attributes);
            break;
        case 5: // all masters have to look up their routes to memory again
            static_cast<qx::Bus &>(test.ram.findPort("qxbus_s")).busMapChanged(base, size);
            break;
        default: {
            // Mapped accesses go through the pages of an address space, the others through the
            // core's own list of grants. Both ways reach the same lines, so each has to notice
            // when the other, or another core, changes who may access them.
            const bool isRead = any(2), isMapped = any(2);
            auto &pages = core.spaces[any(3)]->pages;
            if (isRead) {
                isMapped ? AddressSpace::access(pages.reads, base + offset, data.data(), length) : core.transfer<qx::AccessRead>(base + offset, data.data(), length);
                ASSERT_EQ(std::memcmp(data.data(), &expected[offset], length), 0) << step;
            } else {
                for (std::uint8_t &byte : data)
                    byte = static_cast<std::uint8_t>(random());
                isMapped ? AddressSpace::access(pages.writes, base + offset, data.data(), length) : core.transfer<qx::AccessWrite>(base + offset, data.data(), length);
                std::memcpy(&expected[offset], data.data(), length);
            }
        }
        }
    }
    // Makes sure that the direct way was really taken, since the test would also pass if all
    // accesses went over the bus. Mapped accesses aren't counted here.
    EXPECT_GT(test.cores[0]->directAccesses, 500u);
}

TEST_F(CacheTest, CoresSeeTheLatestData)
{
    accessAtRandom(*this);
}

TEST_F(SharedCacheTest, CoresSeeTheLatestData)
{
    accessAtRandom(*this);
}

// While somebody listens to their trace sources, caches move lines step by step. They must have the same contents as without listeners.
TEST_F(SharedCacheTest, KeepTheSameLinesWhetherOrNotSomebodyWatches)
{
    // A second machine beside the fixture's own. TestBody() is pure virtual in the test
    // framework's base class and needs a body before such an object can be made.
    struct Machine : SharedCacheTest {
        void TestBody() override {}
    } watched;
    const auto all = [](CacheTest &machine) { return std::array{&machine.shared, machine.caches[0].get(), machine.caches[1].get(), machine.caches[2].get()}; };
    // The listeners do nothing with the events. Being registered is enough to make the caches take
    // the way that reports each step, and they stay registered until the end of the test.
    std::vector<std::unique_ptr<kq::TraceListener>> listeners;
    for (cache::Cache *const cache : all(watched))
        listeners.push_back(std::make_unique<kq::TraceListener>(*cache->getTraces().FindTraceSource("ALLOC_LINEFILL"), [](const kq::TraceEvent &) {}));
    accessAtRandom(*this);
    accessAtRandom(watched);
    // Flattens a cache into numbers: its counters and selector, then for each valid line the
    // index, address, state, attributes and the 64 bytes as eight words. With the index in it, the
    // same line in another way counts as a difference.
    const auto describe = [](cache::Cache &cache) {
        std::vector<std::uint64_t> words{cache.hits, cache.misses, cache.getLines().selector};
        for (std::uint32_t i = 0; i < cache.getLines().size(); ++i)
            if (const cache::Line &line = cache.getLines()[i]; line.isValid) {
                std::uint64_t data[8];
                std::memcpy(data, line.data, sizeof data);
                words.insert(words.end(), {i, line.address.value(), line.isDirty, line.isUnique, line.attributes->attributes});
                words.insert(words.end(), std::begin(data), std::end(data));
            }
        return words;
    };
    for (std::size_t i = 0; i < 4; ++i)
        EXPECT_EQ(describe(*all(*this)[i]), describe(*all(watched)[i])) << i;
}

// The cores' caches go by the inner memory types, the cache that they share by the outer ones: memory can be cacheable for the former
// alone.
struct OuterCacheTest : CacheTest {
    OuterCacheTest() : CacheTest({.sets = 6, .ways = 2}, {.isInner = false})
    {
        for (const auto &core : cores) {
            // Both bits are set in the outer half of the attributes, so the exclusive or clears
            // them there and leaves the inner half as it was: the cores' caches may allocate, the
            // shared one may not.
            core->attributes.attributes ^= (Attributes::ReadAllocate | Attributes::WriteAllocate) << Attributes::outerShift;
            // The spaces from the base class's constructor still have the former attributes.
            for (auto &space : core->spaces)
                space = std::make_unique<AddressSpace>(core->channels, core->partialPages, core->attributes);
        }
    }
};

TEST_F(OuterCacheTest, CoresSeeTheLatestData)
{
    accessAtRandom(*this);
}

TEST_F(OuterCacheTest, CoresSeeWhatWasCleanedForInstructions)
{
    constexpr std::uint64_t address = 0x100;
    std::uint8_t value = 7;
    cores[0]->transfer<qx::AccessWrite>(address, &value, 1);
    // Core 1 asks for the cleaning although core 0 has the line, so the request has to find it in
    // another core's cache. The assignment replaces the usual write-back attributes altogether.
    cores[1]->attributes.attributes = cache::Cache::unificationType | Attributes::InnerShareable | Attributes::CacheMaintenance;
    cores[1]->record.requestKind = qx::TransactionKind::CleanShared;
    EXPECT_EQ(cores[1]->access<qx::AccessRead>(address, nullptr, qx::TransactionRecord::noData), qx::Tx_Result::Ok);
    // Core 0 gives up its line, so that core 2 can't be served from there and depends on what the
    // caches and memory below have.
    caches[0]->maintainAll({.cleans = true, .invalidates = true}, cache::Cache::everySpace);
    value = 0;
    cores[2]->transfer<qx::AccessRead>(address, &value, 1);
    EXPECT_EQ(value, 7);
}

// The line has 0 while memory was changed to 5 behind the caches' back. Storing 0 changes no byte
// of the line but must still make it dirty; if the store were skipped as needless, cleaning would
// write nothing and memory would keep the 5.
TEST_F(CacheTest, KeepsWhatIsStoredOverTheSameValue)
{
    EXPECT_EQ(cores[0]->read32(0x2000), 0u);
    device.write32(0x2000, 5);
    cores[0]->write32(0x2000, 0);
    caches[0]->maintainAddress({.cleans = true, .invalidates = false}, {0x2000, false, false});
    EXPECT_EQ(device.read32(0x2000), 0u);
}

// Memory that can't be written refuses a line once, and the error names the core that wrote to the line, whichever cache writes it back.
TEST_F(SharedCacheTest, TellsWhoseLineMemoryRefuses)
{
    constexpr std::uint64_t flash = 0x8000;
    // Only writing is refused. The line can still be fetched and changed in a cache, and the error
    // comes up when some cache writes it back.
    ram.memoryControl.setAccess(flash, ram.getSize(), qx::accessType::Write, qx::accessMode::Error);
    std::vector<std::pair<std::uint32_t, std::uint64_t>> refused;
    turn.onRefusedLine = [&](std::uint32_t masterId, const cache::SpaceAddress &line, qx::Tx_Result result) {
        refused.emplace_back(masterId, line.address());
        EXPECT_EQ(result, qx::Tx_Result::SlaveError);
    };
    constexpr cache::Cache::Maintenance flush{.cleans = true, .invalidates = true};
    cores[1]->write32(flash, 1);
    caches[1]->maintainAll(flush, cache::Cache::everySpace);
    EXPECT_TRUE(refused.empty()) << "it is still in the shared cache";
    cores[2]->write32(flash + 0x100, 2);
    shared.maintainAll(flush, cache::Cache::everySpace);
    // Only core 1 is named, though core 2 has written as well: maintaining the shared cache
    // doesn't fetch dirty lines from the caches above, so core 2's line hasn't been to memory yet.
    EXPECT_EQ(refused, (std::vector<std::pair<std::uint32_t, std::uint64_t>>{{1, flash}}));
    caches[2]->maintainAll(flush, cache::Cache::everySpace);
    shared.maintainAll(flush, cache::Cache::everySpace);
    // The last two calls add just core 2's line. Core 1's, refused before, isn't tried a second
    // time.
    EXPECT_EQ(refused.size(), 2u);
    EXPECT_EQ(refused.back(), (std::pair<std::uint32_t, std::uint64_t>{2, flash + 0x100}));
}

TEST_F(CacheTest, ADeviceCanKeepItsReservationBehindAnExclusiveStore)
{
    for (const bool isKept : {false, true}) {
        cache::Cache cache("cache", nullptr, turn, {.geometry = {.sets = 4, .ways = 2}, .portsOfDevices = 1, .rulesOfDevices = {.isKeptAfterStore = isKept, .endsOnOwnStore = true}});
        kq::connectPorts(cache.findPort("downstream"), shared.findPort("upstream", 0));
        Core master(cache.findPort("upstream", 0), 7);
        std::uint32_t value = 1;
        // Only the first store follows an exclusive read. The second one therefore succeeds only
        // if the reservation has outlived the first.
        const auto store = [&] { return master.access<qx::AccessWrite>(0x2000, &value, 2); };
        master.attributes.attributes |= Attributes::Exclusive;
        EXPECT_EQ(master.access<qx::AccessRead>(0x2000, &value, 2), qx::Tx_Result::Ok);
        EXPECT_EQ(store(), qx::Tx_Result::Ok);
        EXPECT_EQ(store(), isKept ? qx::Tx_Result::Ok : qx::Tx_Result::ExclusiveAbort);
        // The cache lives for one round, so it has to leave the shared cache's port before it is
        // destroyed and the next round connects another one there.
        cache.findPort("downstream").disconnectAll();
    }
}

TEST_F(CacheTest, AnswersOnlyDebuggersWhileHeldInReset)
{
    Core &core = *cores[0];
    std::uint32_t value = 0;
    // This can't be read32(), which expects each access to succeed.
    const auto read = [&] { return core.access<qx::AccessRead>(0x2000, &value, 2); };
    for (const bool keepsLines : {true, false}) {
        core.write32(0x2000, 7);
        caches[0]->holdInReset(true, keepsLines);
        EXPECT_EQ(read(), qx::Tx_Result::SlaveError);
        core.attributes.attributes |= Attributes::Debug;
        EXPECT_EQ(read(), qx::Tx_Result::Ok);
        core.attributes.attributes &= ~Attributes::Debug;
        // The debugger finds the 7 in both rounds, so lines that aren't kept are still there while
        // the reset is held and are gone only after its end.
        EXPECT_EQ(value, 7u);
        caches[0]->holdInReset(false, keepsLines);
        // Memory never got the 7, as nothing cleaned the line, so a core whose line is lost reads
        // 0.
        EXPECT_EQ(core.read32(0x2000), keepsLines ? 7u : 0u);
    }
}

// The line comes from a cache above, which gives it up.
TEST_F(SharedCacheTest, ShowsAWrittenLineToToolsThatHearOfIt)
{
    cores[0]->write32(0x2000, 7);
    std::uint32_t value = 0;
    // The debugger reads from within the event, while the line is on its way from core 0's cache
    // to the shared one. Memory still has 0, so a 7 shows that the line can already be found, and
    // also that the event came.
    const kq::TraceListener listener(*shared.getTraces().FindTraceSource("ALLOC_WRITE"), [&](const kq::TraceEvent &) {
        cores[1]->attributes.attributes |= Attributes::Debug;
        cores[1]->access<qx::AccessRead>(0x2000, &value, 2);
    });
    caches[0]->maintainAll({.cleans = true, .invalidates = true}, cache::Cache::everySpace);
    EXPECT_EQ(value, 7u);
}

// Cleaning a line for instructions brings it to the shared cache, which first has to give up another line.
TEST_F(SharedCacheTest, LetsDebuggersChangeALineThatIsBeingCleanedForInstructions)
{
    constexpr std::uint64_t cleaned = 0x2000, others[] = {0x1000, 0x1200}; // in the same set
    constexpr cache::Cache::Maintenance toShared{.cleans = true, .invalidates = true};
    // Once flushed from core 0's cache, these two lines fill both ways of their set in the shared
    // cache. The line to be cleaned is written after that and is only in core 0's cache.
    for (const std::uint64_t other : others)
        cores[0]->write32(other, 1);
    caches[0]->maintainAll(toShared, cache::Cache::everySpace);
    cores[0]->write32(cleaned, 7);
    unsigned evictions = 0;
    const kq::TraceListener listener(*shared.getTraces().FindTraceSource("EVICTION"), [&](const kq::TraceEvent &) {
        ++evictions;
        cores[2]->attributes.attributes |= Attributes::Debug;
        // This write comes in the middle of the cleaning, when the 7 may have been picked up but
        // not yet stored in the shared cache.
        cores[2]->write32(cleaned, 42);
    });
    cores[1]->attributes.attributes = cache::Cache::unificationType | Attributes::InnerShareable | Attributes::CacheMaintenance;
    cores[1]->record.requestKind = qx::TransactionKind::CleanShared;
    EXPECT_EQ(cores[1]->access<qx::AccessRead>(cleaned, nullptr, qx::TransactionRecord::noData), qx::Tx_Result::Ok);
    EXPECT_EQ(evictions, 1u);
    // Takes away core 0's own copy, so that the read shows what arrived below. If the cleaning had
    // stored the 7 it started with, the debugger's 42 would be lost.
    caches[0]->maintainAll(toShared, cache::Cache::everySpace);
    EXPECT_EQ(cores[0]->read32(cleaned), 42u);
}

// A trace tool resets the cache when it hears of a new line, so that the line is gone as soon as it has been read.
TEST_F(CacheTest, GrantsNoLineThatAResetTakes)
{
    Core &core = *cores[0];
    std::uint32_t value = 0;
    // Shows first that such a read usually brings a grant, without which the check at the end
    // would mean nothing.
    core.access<qx::AccessRead>(0x2000, &value, 2);
    EXPECT_TRUE(core.record.hasGrant());
    // The reset comes between filling the line and answering the core. A grant given after that
    // would hand out host pointers to a line that the cache no longer has.
    const kq::TraceListener listener(*caches[0]->getTraces().FindTraceSource("ALLOC_LINEFILL"), [&](const kq::TraceEvent &) { caches[0]->reset(); });
    core.access<qx::AccessRead>(0x3000, &value, 2);
    EXPECT_FALSE(core.record.hasGrant());
}

// A platform switches a core off while an access is under way. The flush has to wait, and so has the reset that comes next.
TEST_F(CacheTest, IsFlushedBeforeItIsHeldInReset)
{
    cores[0]->write32(0x2000, 7);
    const kq::TraceListener listener(*caches[0]->getTraces().FindTraceSource("ALLOC_LINEFILL"), [&](const kq::TraceEvent &) {
        // The flush is put off until the access is over. The calls of holdInReset() come after it
        // and must queue up behind it: done at once, they would drop the dirty line with the 7
        // before it is written to memory.
        turn.doWhenFree([&] { caches[0]->maintainAll({.cleans = true, .invalidates = true}, cache::Cache::everySpace); });
        for (const bool isHeld : {true, false})
            caches[0]->holdInReset(isHeld, false);
    });
    cores[0]->read32(0x3000);
    EXPECT_EQ(device.read32(0x2000), 7u);
}

TEST_F(CacheTest, AsksNobodyWhoIsInReset)
{
    cores[0]->write32(0x2000, 7);
    // The shared cache no longer asks the cache at its port 0. Core 1 then gets the 0 from memory,
    // although core 0 has a newer 7.
    shared.leaveOut(0, true);
    EXPECT_EQ(cores[1]->read32(0x2000), 0u);
    // Core 1 has kept the 0 in a line of its own and would go on reading it even after core 0's
    // cache is asked again.
    caches[1]->reset();
    shared.leaveOut(0, false);
    EXPECT_EQ(cores[1]->read32(0x2000), 7u);
}

// Who cleans whose lines: Secure, Non-secure and Root software, and realms
TEST_F(CacheTest, MaintenanceReachesTheOwnLinesAndNonSecureOnes)
{
    // The order matters: the position of a space here picks its letter from "SNOR" below, and the
    // same numbers from 0 to 3 say who does the maintenance.
    constexpr std::uint32_t spaces[] = {0, Attributes::NonSecure, Attributes::ExtendedSecurity, Attributes::ExtendedSecurity | Attributes::NonSecure};
    constexpr cache::Cache::Maintenance clean{.cleans = true, .invalidates = true};
    const std::uint32_t attributes = cores[0]->attributes.attributes;
    std::string reached;
    std::uint32_t value = 0;
    for (std::uint32_t by = 0; by < 4; ++by, reached += ' ')
        for (const std::uint32_t &space : spaces) {
            cores[0]->attributes.attributes = attributes | space;
            // A new value each time, so that memory can have it only if this very line was
            // cleaned.
            cores[0]->write32(0x2000, ++value);
            caches[0]->maintainAll(clean, by);
            // Adds the letter of the space if the line reached memory and a dash if not. For the
            // third line by 0 the core writes 3, but memory still has the 2 from before, which
            // gives a dash.
            reached += device.read32(0x2000) == value ? "SNOR"[&space - spaces] : '-';
            // Writes back what the maintenance didn't reach, so that the next round starts with an
            // empty cache.
            caches[0]->maintainAll(clean, cache::Cache::everySpace);
        }
    // One group for each who maintains: 0 reaches its own lines and Non-secure ones, 1 only
    // Non-secure ones, 2 all of them, and 3 its own and Non-secure ones.
    EXPECT_EQ(reached, "SN-- -N-- SNOR -N-R ");
}

// Where memory isn't shareable, two cores may each have the same line, with data that memory lacks.
TEST_F(CacheTest, CleaningLosesNoData)
{
    for (unsigned core = 0; core < 2; ++core) {
        cores[core]->attributes.attributes &= ~Attributes::ShareabilityMask;
        // Core 0 writes 1 to 0x2000 and core 1 writes 2 to 0x2004, both in the same line. Each
        // copy lacks the other's word, so neither may simply replace the other.
        cores[core]->write32(0x2000 + 4 * core, core + 1);
    }
    cores[2]->attributes.attributes |= Attributes::CacheMaintenance;
    cores[2]->record.requestKind = qx::TransactionKind::CleanShared;
    EXPECT_EQ(cores[2]->access<qx::AccessRead>(0x2000, nullptr, qx::TransactionRecord::noData), qx::Tx_Result::Ok);
    EXPECT_EQ(device.read32(0x2000), 1u);
    // Whether or not the cleaning has already written core 1's word, it must be in memory after
    // core 1's own flush.
    caches[1]->maintainAll({.cleans = true, .invalidates = true}, cache::Cache::everySpace);
    EXPECT_EQ(device.read32(0x2004), 2u);
}

TEST_F(CacheTest, TellsOfEachAccessToALineOfMixedAttributes)
{
    std::uint64_t reports = 0;
    caches[0]->getTraces().FindTraceSource("ERROR_MIXED_ATTRIBUTES_LINE")->RegisterCounter64(&reports);
    // Reads the same address with another shareability and gives the number of reports since the
    // last call, setting the counter back to 0.
    const auto readAs = [&](std::uint32_t shareability) {
        cores[0]->attributes.attributes = (cores[0]->attributes.attributes & ~Attributes::ShareabilityMask) | shareability;
        cores[0]->read32(0x2000);
        return std::exchange(reports, 0);
    };
    EXPECT_EQ(readAs(Attributes::InnerShareable), 0u);
    EXPECT_EQ(readAs(Attributes::OuterShareable), 1u);
    // Going back to the first type is reported as well. Only after the line has left the cache
    // does a read with that type pass without a report.
    EXPECT_EQ(readAs(Attributes::InnerShareable), 1u);
    caches[0]->maintainAll({.cleans = true, .invalidates = true}, cache::Cache::everySpace);
    EXPECT_EQ(readAs(Attributes::InnerShareable), 0u);
}

TEST_F(CacheTest, TellsWhatDebuggersReadAndWrite)
{
    cores[0]->write32(0x2000, 7);
    std::vector<std::uint64_t> told;
    const auto tell = [&](const kq::TraceEvent &event) { told.push_back(event.number("ace_operation")); };
    // Both listeners are at core 0's cache. In the second round core 1 does the accesses, so its
    // cache has to pass them on to the one that has the line.
    const kq::TraceListener reads(*caches[0]->getTraces().FindTraceSource("entry_after_read"), tell), writes(*caches[0]->getTraces().FindTraceSource("entry_after_write"), tell);
    constexpr std::uint64_t debugRead = 22, debugWrite = 23;
    for (const unsigned core : {0, 1}) { // core 0 has the line, core 1 doesn't
        cores[core]->attributes.attributes |= Attributes::Debug;
        // Core 0 reads 7 and writes 8; core 1 then reads that 8 and writes 9, which core 0 finds
        // in its line at the end.
        EXPECT_EQ(cores[core]->read32(0x2000), 7u + core);
        cores[core]->write32(0x2000, 8 + core);
        EXPECT_EQ(std::exchange(told, {}), (std::vector{debugRead, debugWrite})) << core;
    }
    EXPECT_EQ(cores[0]->read32(0x2000), 9u);
}

TEST_F(CacheTest, TellsPeopleWhatMaintenanceLoses)
{
    testing::GTEST_FLAG(death_test_style) = "threadsafe"; // starts a new process, since the environment variable is read only once
    const EnvironmentSetting verbosity("KORVEX_QXCACHE_VERBOSE", "2");
    constexpr cache::Cache::Maintenance invalidation{.cleans = false, .invalidates = true};
    const auto lose = [&] {
        // The three lines fall into sets 1, 2 and 3, so each of the three kinds of maintenance
        // finds one dirty line of its own and the last one counts a total of 1.
        for (const std::uint64_t address : {0x2040, 0x2080, 0x20C0})
            cores[0]->write32(address, 1);
        caches[0]->maintainSetWay(invalidation, 1, 0, 0);
        caches[0]->maintainAddress(invalidation, {0x2080, false, false});
        caches[0]->maintainAll(invalidation, cache::Cache::everySpace);
        // Leaves without running destructors, so that nothing they might print gets into the
        // expected output.
        std::_Exit(0);
    };
    EXPECT_EXIT(lose(), testing::ExitedWithCode(0),
                "l1: invalidate-by-set1-way0 hit a dirty line UD- s-0000000000002040-ish-iHittable-oHittable-prefetched\n"
                "l1: Invalidate by address .from local core. hit dirty line\n    UD- s-0000000000002080-ish-iHittable-oHittable-prefetched\n"
                "l1: Invalidate all cache maintenance operation received whilst dirty lines exist in the cache\n    UD- s-00000000000020c0-ish-iHittable-oHittable-prefetched\n  Total : 1\n");
}

TEST_F(CacheTest, IsTheOnlySlaveOfAMapperAboveIt)
{
    qx::QXBusMapper mapper("mapper", nullptr, 1, {});
    kq::connectPorts(mapper.findPort("qxbus_m"), shared.findPort("upstream", 2));
    qx::TestMaster master(mapper.findPort("qxbus_s"));
    // Begins only after everything is connected, so that just what is printed during the access
    // counts.
    testing::internal::CaptureStderr();
    master.read32(0x2000); // which isn't cacheable
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

TEST_F(CacheTest, ARegionHasWaysOfItsOwn)
{
    constexpr std::uint64_t region = 0x8000, sameSet = 0x100;
    std::uint32_t reserved = 1;
    cache::Cache &cache = *caches[0];
    // The function gives a mask of ways and refers to the variable, so that changing the variable
    // later changes the ways without a new call. Mask 1 leaves way 0 to the region and way 1 to
    // all other addresses.
    cache.reserveWays({region, region + 0xFFF}, [&] { return reserved; });
    // With two ways in a set, the remainder of a line's index is its way; -1 means that the cache
    // doesn't have the line.
    const auto wayOf = [&](std::uint64_t address) {
        const cache::Line *const line = cache.getLines().find({address, cores[0]->attributes});
        return line ? static_cast<int>(cache.getLines().indexOf(*line) % 2) : -1;
    };
    // All four addresses are in set 0. The two in the region compete for way 0 and the other two
    // for way 1, so in each pair the second pushes out the first, and neither pair touches the
    // other's way.
    for (const std::uint64_t address : {region, region + sameSet, std::uint64_t{0}, sameSet})
        cores[0]->read32(address);
    EXPECT_EQ(wayOf(region), -1);
    EXPECT_EQ(wayOf(region + sameSet), 0);
    EXPECT_EQ(wayOf(0), -1);
    EXPECT_EQ(wayOf(sameSet), 1);
    // Now the region has no way at all, so the read still succeeds but leaves no line behind.
    reserved = 0;
    cores[0]->read32(region + 2 * sameSet);
    EXPECT_EQ(wayOf(region + 2 * sameSet), -1);
}

}
