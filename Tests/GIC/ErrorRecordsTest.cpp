#include "Tests/GIC/PlayedCores.h"

#include "RAS/ErrorRecord.h"

namespace {

using namespace gicTest;

constexpr std::uint64_t records = distributor + 0x20000, features = 0, status = 0x10, details = 0x20, states = 0xE000, count = 0xFFC8, accessControl = 0x24;

// One core of a product whose controller records what software does wrong.
struct ErrorRecordsTest : GICv3IRITest {
    void begin(kq::ParameterMap parameters, const char *model = "OrbCinder")
    {
        parameters.merge({{"CPU-affinities", "0.0.0.0"}, {"reg-base", "0x10000"}, {"reg-base-per-redistributor", "0.0.0.0=0x100000"}});
        gic = make(model, parameters);
        port.connectTo(gic->findPort("qxbus_s"));
    }
    std::uint32_t codes() { return read(records + status) & ras::CodeMask; }
};

TEST_F(ErrorRecordsTest, KeepTheFirstErrorUntilItIsCleared)
{
    begin({{"ITS-count", "0"}});
    write(distributor + 0x40, 1000);
    EXPECT_EQ(read(records + states), 0u) << "it just isn't implemented";
    write(distributor + 0x40, 5000);
    write(distributor + 0x40, 5001);
    constexpr std::uint32_t wrongInterrupt = 25 << 8 | 14, error = ras::Valid | ras::Uncorrected | 2 << 20 | ras::MiscValid;
    EXPECT_EQ(read(records + status), error | ras::Overflow | wrongInterrupt);
    EXPECT_EQ(read(records + details), 5000u);
    EXPECT_EQ(read(records + states), 1u);

    write(records + details, 1);
    EXPECT_EQ(read(records + details), 5000u) << "belongs to the error";
    write(records + status, ras::Valid);
    EXPECT_EQ(read(records + status), error | ras::Overflow | wrongInterrupt);
    write(records + status, error | ras::Overflow);
    EXPECT_EQ(read(records + status) & ras::Valid, 0u);
    EXPECT_EQ(read(records + states), 0u);
    write(records + details, 1);
    EXPECT_EQ(read(records + details), 1u);
}

TEST_F(ErrorRecordsTest, TellWhatTheyCanDo)
{
    const struct {
        kq::ParameterMap parameters;
        std::uint32_t features, count;
    } cases[] = {
        {{{"ITS-count", "0"}}, 1, 10},
        {{{"ITS-count", "3"}}, 1, 16},
        {{{"RAS-CFI-support", "1"}, {"RAS-UE-support", "1"}, {"RAS-FI-support", "1"}, {"RAS-UI-support", "1"}}, 0xAA1, 14},
    };
    for (const auto &expected : cases) {
        begin(expected.parameters);
        EXPECT_EQ(read(records + features), expected.features);
        EXPECT_EQ(read(records + 64 + features), 0u) << "the first one speaks for all";
        EXPECT_EQ(read(records + count), expected.count);
        write(records + features, 0);
        EXPECT_EQ(read(records + features), expected.features);
    }
    EXPECT_EQ(read(records + 0xFFE0), 0x95u);
    EXPECT_EQ(read(records + 0xFFE8), 0x3Bu);
}

TEST_F(ErrorRecordsTest, CanBeHiddenFromNonSecureSoftware)
{
    begin({{"ITS-count", "0"}});
    EXPECT_EQ(read(distributor + accessControl), 6u);
    EXPECT_EQ(read(records + features, true), 1u);
    write(distributor + accessControl, 4, true);
    EXPECT_EQ(read(distributor + accessControl), 6u) << "only Secure software says so";
    write(distributor + accessControl, 4);
    write(distributor + 0x40, 5000);
    EXPECT_EQ(read(records + features, true), 0u);
    EXPECT_EQ(read(records + states, true), 1u) << "everybody may know that there was an error";
    write(records + status, ~0u, true);
    EXPECT_EQ(read(records + states), 1u);

    write(distributor + accessControl, 1);
    write(distributor + accessControl, 0);
    EXPECT_EQ(read(distributor + accessControl), 1u) << "that can be changed once";
    begin({{"gict-allow-ns-reset", "0"}});
    EXPECT_EQ(read(distributor + accessControl), 4u);
}

TEST_F(ErrorRecordsTest, SayWhatSoftwareDidWrong)
{
    enum { illegalAccess = 14, illegalState = 15 };
    constexpr std::uint64_t power = firstCore + 0x24, setMessage = firstCore + 0x40, securityOff = 1 << 6;
    const struct {
        std::vector<std::pair<std::uint64_t, std::uint32_t>> writes;
        unsigned code, kind;
        std::uint32_t details;
    } errors[] = {
        {{{distributor + control, securityOff | 1}}, 10, illegalState, securityOff | 1},
        {{{distributor + enables, 1}}, 3, illegalState, 0},
        {{{power, 0}, {setMessage, 9000}}, 43, illegalState, 9000},
        {{{firstCore + waker, 0}, {power, 1}}, 2, illegalState, 0},
        {{{firstCore + waker, 0}, {firstCore + waker, 1}}, 8, illegalState, 0},
        {{{power, 1}, {firstCore + control, 0}}, 1, illegalState, 0},
        {{{power, 0}, {firstCore + control, 1}, {firstCore + control, 0}}, 6, illegalState, 0},
        {{{distributor + control, 0x32}, {power, 0}, {firstCore + control, 1}, {setMessage, 100}}, 40, illegalAccess, 100},
    };
    for (const auto &error : errors) {
        begin({{"ITS-count", "0"}, {"direct-lpi-support", "1"}});
        for (const auto &[address, value] : error.writes)
            write(address, value);
        EXPECT_EQ(codes(), error.code << 8 | error.kind);
        EXPECT_EQ(read(records + details), error.details) << error.code;
    }
    begin({{"ITS-count", "0"}});
    write(distributor + control, 1 << 6 | 1);
    EXPECT_EQ(read(distributor + control) & (1 << 6 | 1), 0u) << "the write is dropped";
}

TEST_F(ErrorRecordsTest, HearOfNothingInOtherProducts)
{
    begin({}, "OrbEmber");
    write(distributor + 0x40, 5000);
    EXPECT_EQ(read(records + states), 0u);
    EXPECT_EQ(read(records + count), 14u);
}

}
