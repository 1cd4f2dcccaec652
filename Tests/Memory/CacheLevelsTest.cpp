// Tests the cache maintenance instructions of a core whose caches aren't modelled: which addresses fault, and when software is warned.

#include "Memory/Processor/CacheLevels.h"

#include "Features/CoreCacheConfiguration.h"
#include "Features/CoreFeatures.h"
#include "Framework/ComponentTrace.h"

#include <gtest/gtest.h>

namespace {

using Operation = CacheOperation;

struct CacheLevelsTest : testing::Test, private CacheLevels::Memory {
    static constexpr std::uint64_t unmapped = 0xBAD000;

    CacheLevelsTest()
    {
        features.hasEL3 = true;
        caches.dataCaches[0] = {.kind = CacheDescriptor::Data, .lineLengthCode = 4, .ways = 3, .sets = 4};
        levels.registerTraceSources(traces);
        for (const auto &[name, counter] : {std::pair{"ArchMsg.Warning.cache_contents_unknown", &warnings}, {"CACHE_MAINTENANCE_OP", &operations}})
            traces.FindTraceSource(name)->RegisterCounter32(counter);
        levels.reset(true);
    }
    bool locate(std::uint64_t address, const Operation &, CacheLevels::Location &) override { return address != unmapped; }
    void maintainLine(qx::TransactionKind, const CacheLevels::Location &) override {}
    bool maintain(Operation operation, std::uint64_t operand, bool nonSecure = false, bool keepsData = false)
    {
        return levels.maintain(operation, operand, {nonSecure, keepsData});
    }
    void invalidateAllLines(bool nonSecure, bool keepsData)
    {
        for (std::uint32_t way = 0; way < 3; ++way)
            for (std::uint32_t set = 0; set < 4; ++set)
                maintain({Operation::Data, Operation::Invalidate, Operation::BySetWay}, way << 30 | set << 6, nonSecure, keepsData);
    }

    CoreFeatures features;
    CoreCacheConfiguration caches{features};
    kq::ComponentTrace traces;
    std::uint32_t warnings = 0, operations = 0;
    CacheLevels levels{*this, features, caches};
};

TEST_F(CacheLevelsTest, WarnsOnceOfContentsThatNobodyHasDefined)
{
    levels.setEnabled(true, true, false);
    EXPECT_EQ(warnings, 2u);
    levels.setEnabled(true, true, true);
    EXPECT_EQ(warnings, 2u);

    levels.reset(false);
    levels.setEnabled(true, true, false);
    EXPECT_EQ(warnings, 2u) << "contents survive a warm reset";

    levels.reset(true);
    invalidateAllLines(true, false);
    invalidateAllLines(false, true);
    levels.setEnabled(true, false, false);
    EXPECT_EQ(warnings, 3u) << "neither Non-secure state nor what writes back defines lines";

    levels.reset(true);
    invalidateAllLines(false, false);
    maintain({Operation::Instruction, Operation::Invalidate, Operation::All}, 0);
    levels.setEnabled(true, true, false);
    EXPECT_EQ(warnings, 3u);
}

TEST_F(CacheLevelsTest, AddressesFaultWhereTheyAreLookedUp)
{
    using Handling = CoreCacheConfiguration::UnificationHandling;
    const struct {
        Operation operation;
        Handling data, instructions;
        bool isDone;
    } cases[] = {
        {{Operation::Data, Operation::Clean, Operation::ToCoherency}, Handling::Ignored, Handling::Ignored, false},
        {{Operation::Data, Operation::Clean, Operation::ToUnification}, Handling::Performed, Handling::Ignored, false},
        {{Operation::Data, Operation::Clean, Operation::ToUnification}, Handling::Ignored, Handling::Performed, true},
        {{Operation::Instruction, Operation::Invalidate, Operation::ToUnification}, Handling::Ignored, Handling::OnlyFaults, false},
        {{Operation::Instruction, Operation::Invalidate, Operation::ToUnification}, Handling::Performed, Handling::Ignored, true},
        {{Operation::Data, Operation::CleanInvalidate, Operation::BySetWay}, Handling::Performed, Handling::Performed, true},
    };
    for (const auto &test : cases) {
        caches.dataToUnification = test.data;
        caches.instructionsToUnification = test.instructions;
        EXPECT_EQ(maintain(test.operation, unmapped), test.isDone) << &test - cases;
    }
    EXPECT_EQ(operations, std::size(cases));
}

}
