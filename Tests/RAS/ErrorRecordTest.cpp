// Tests how an error record (RAS extension) changes with new errors, writes of software, and counted errors.

#include "RAS/ErrorRecord.h"

#include <gtest/gtest.h>

using namespace ras;

TEST(ErrorRecord, KeepsTheWorstOfSeveralErrors)
{
    // The type of an uncorrected error is in bits 20 and 21, and its number isn't its rank: a new
    // 1 replaces 2, but 0 stays when an error of type 3 arrives.
    constexpr std::uint64_t uncontainable = Uncorrected, recoverable = Uncorrected | 3u << 20;
    EXPECT_EQ(withError(Uncorrected | 2u << 20, ErrorType::Unrecoverable, false), Uncorrected | 1u << 20);
    EXPECT_EQ(withError(uncontainable, ErrorType::Recoverable, false), uncontainable);
    EXPECT_EQ(withError(recoverable, ErrorType::Restartable, false), recoverable) << "less bad, though its number is lower";
    EXPECT_EQ(withError(0, ErrorType::Corrected, true), CorrectedPersistent);
}

TEST(ErrorRecord, IsClearedByThoseWhoHaveSeenTheError)
{
    constexpr std::uint64_t writable = 0xFFF0FFFF, code = 0x12;
    // Software has to name all that it has seen: if Overflow is set but not among the ones
    // written, nothing goes. If all is named, even the code 0x12 goes, though the ones didn't
    // include its bits.
    const struct {
        const char *rule;
        bool isVersion1_1;
        std::uint64_t status, ones, result;
    } cases[] = {
        {"valid stays while there is an error", false, Valid | Uncorrected | code, Valid, Valid | Uncorrected | code},
        {"both go", false, Valid | Uncorrected | code, Valid | Uncorrected, 0},
        {"an error that came after the read stays", false, Valid | Uncorrected | Overflow | code, Valid | Uncorrected, Valid | Uncorrected | Overflow | code},
        {"so does the description of a corrected error", false, Valid | CorrectedTransient | MiscValid, MiscValid, Valid | CorrectedTransient | MiscValid},
        {"all or nothing since version 1.1", true, Valid | Uncorrected | code, Valid, Valid | Uncorrected | code},
        {"all", true, Valid | Uncorrected | Overflow | code, Valid | Uncorrected | Overflow, 0},
    };
    for (const auto &test : cases)
        EXPECT_EQ(clear(test.status, test.ones, writable, test.isVersion1_1), test.result) << test.rule;
}

TEST(ErrorRecord, CountsCorrectedErrors)
{
    // Counters start at bit 32. With one counter, 0x7F plus 1 gives 0x80, which sets bit 39 as the
    // mark of an overflow. With two, the last argument picks the counter at bit 32 or the one at
    // bit 40.
    constexpr std::uint64_t one = 2 << 12, two = one | 1 << 15;
    EXPECT_EQ(countCorrected(5, one, false), (1ull << 32) + 5);
    EXPECT_EQ(countCorrected(0x7Full << 32, one, false), 0x80ull << 32) << "over";
    EXPECT_EQ(countCorrected(0, two, true), 1ull << 32);
    EXPECT_EQ(countCorrected(0, two, false), 1ull << 40);
    EXPECT_EQ(countCorrected(5, 0, false), 5u);
    EXPECT_EQ(counterMask(two), 0xFFFFull << 32);
}

TEST(ErrorRecord, InterruptsWhomSoftwareChose)
{
    constexpr std::uint64_t features = 2 << 4 | 2 << 6 | 3 << 10 | 2 << 22; // UI, FI, CFI, CI
    // Packs the three answers into one number, 1 for fault handling, 2 for error recovery and 4
    // for critical errors, so that 3 means the first two together.
    const auto of = [](std::uint64_t status, std::uint64_t control) {
        const Interrupts interrupts = interruptsOf(status, features, control);
        return interrupts.faultHandling | interrupts.errorRecovery << 1 | interrupts.critical << 2;
    };
    EXPECT_EQ(of(Valid | Uncorrected, 0), 0);
    EXPECT_EQ(of(Valid | Uncorrected, 1 << 3 | 1 << 2), 3);
    EXPECT_EQ(of(Uncorrected, 1 << 3 | 1 << 2), 0) << "nothing valid";
    EXPECT_EQ(of(Valid, 1 << 3 | 1 << 2), 0) << "no error";
    EXPECT_EQ(of(Valid | CorrectedTransient, 1 << 9), 1);
    EXPECT_EQ(of(Valid | CorrectedTransient, 1 << 3), 0) << "only of uncorrected errors";
    EXPECT_EQ(of(Valid | CriticalError, 1 << 13), 4);
}
