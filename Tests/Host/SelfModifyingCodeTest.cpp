#include "Host/Machine.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

constexpr std::uint32_t returnInstruction = 0xD65F03C0;

constexpr std::uint32_t moveImmediate(std::uint32_t target, std::uint32_t value) // movz
{
    return 0xD2800000 | value << 5 | target;
}

// A program that writes the function "mov w0, #i; ret" for i from 1000 down to 1, calls it each time, and ends with the sum as exit code.
std::vector<std::uint32_t> writeAndCall(std::uint32_t address)
{
    return {
        moveImmediate(9, address),
        moveImmediate(12, 0),
        moveImmediate(13, 1000),
        0x52AA500E, // mov w14, #0x52800000
        0x0B0D15CB, // again: add w11, w14, w13, lsl #5
        0xB900012B, // str w11, [x9]
        0xD50B7B29, // dc cvau, x9
        0xD5033B9F, // dsb ish
        0xD50B7529, // ic ivau, x9
        0xD5033B9F, // dsb ish
        0xD5033FDF, // isb
        0xD63F0120, // blr x9
        0x0B00018C, // add w12, w12, w0
        0x710005AD, // subs w13, w13, #1
        0x54FFFEC1, // b.ne again
        moveImmediate(1, 0x3000),
        0xD28004C2, // mov x2, #0x26
        0xF2A00042, // movk x2, #2, lsl #16
        0xA9003022, // stp x2, x12, [x1]
        moveImmediate(0, 0x18),
        0xD45E0000, // hlt #0xf000
    };
}

TEST(SelfModifyingCode, RunsWhatWasWrittenLast)
{
    const struct {
        const char *place;
        std::uint32_t address;
    } cases[] = {
        {"beside the running code", 0x100},
        {"in another page", 0x1000},
        {"at the end of a page", 0x13FC},
    };
    for (const auto &c : cases) {
        host::Machine machine("QOR_Sarnv8-A_MP", {});
        const std::vector<std::uint32_t> program = writeAndCall(c.address);
        machine.write(0, program.data(), 4 * program.size());
        machine.write(c.address + 4, &returnInstruction, sizeof returnInstruction);
        const host::Machine::Result result = machine.run(10'000'000);
        EXPECT_EQ(result.end, host::Machine::Result::Exited) << c.place << ": " << result.message;
        EXPECT_EQ(result.exitCode, 500500) << c.place;
    }
}

} // namespace
