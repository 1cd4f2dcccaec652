#include "Guest/LeveledProgram.h"

#include <gtest/gtest.h>

// A kernel that stays at EL2, where it was entered, and hosts its applications there (HCR_EL2.E2H).

namespace {

constexpr SysRegEncoding
    sctlrEL2{3, 4, 1, 0, 0}, sctlrEL12{3, 5, 1, 0, 0}, cptrEL2{3, 4, 1, 1, 2}, ttbr0EL2{3, 4, 2, 0, 0}, tcrEL2{3, 4, 2, 0, 2},
    mairEL2{3, 4, 10, 2, 0}, elrEL2{3, 4, 4, 0, 1}, spsrEL2{3, 4, 4, 0, 0}, atS1e1r{1, 0, 7, 8, 0}, parEL1{3, 0, 7, 4, 0};
constexpr std::uint64_t e2h = 1ull << 34, tge = 1 << 27, el2 = 0x3C9, codeEL2 = codeEL1;
const host::Settings withHosts{{"has_qor_v8-1", "1"}};

struct HostProgram : GuestProgram {
    explicit HostProgram(std::uint64_t controls = e2h | tge)
    {
        set(scrEL3, nonSecure | hypervisorCalls | lowerIsAArch64);
        set(vbarEL2, vectorsEL2);
        set(elrEL3, codeEL2);
        set(spsrEL3, el2);
        eret();
        at(codeEL2);
        set(hcrEL2, 1ull << 31 | controls);
        isb();
    }
    std::string outcome() const { return outcomeOf(*this, withHosts); }
};

}

TEST(HostKernel, NamesOfEL1ReachTheRegistersOfEL2AndNewNamesTheirOwn)
{
    HostProgram program;
    program.set(sctlrEL12, 0x30D00800 | 1 << 14); // DZE
    program.set(sctlrEL1, 0x30D00800 | 1 << 15);  // UCT
    program.mrs(5, sctlrEL12);
    program.mrs(6, sctlrEL2);
    program.extract(5, 5, 14, 2);
    program.extract(6, 6, 14, 2);
    program.add(5, 5, 6, 4);
    program.exit(5);
    EXPECT_EQ(program.outcome(), std::to_string(1 + (2 << 4)));
}

TEST(HostKernel, TheTrapRegisterIsLaidOutLikeThatOfEL1)
{
    constexpr std::uint64_t floatingPoint = 3 << 20;
    HostProgram program;
    program.set(cptrEL2, floatingPoint);
    program.mrs(5, cptrEL2);
    program.extract(5, 5, 16, 8);
    program.exit(5);
    EXPECT_EQ(program.outcome(), std::to_string(floatingPoint >> 16));
}

// EL2 maps the second gigabyte to the first; EL1 translates nothing.
TEST(HostKernel, AddressesAreTranslatedForTheHostItself)
{
    using Tables = TranslatedProgram;
    HostProgram program;
    program.data(Tables::level1, Tables::memory);
    program.data(Tables::level1 + 8, Tables::memory);
    program.set(mairEL2, 0xFF);
    program.set(ttbr0EL2, Tables::level1);
    program.set(tcrEL2, 25 | 1 << 8 | 1 << 10 | 3 << 12 | 25ull << 16 | 1ull << 23 | 2ull << 32);
    program.isb();
    program.set(sctlrEL2, 0x30D00801 | 1 << 2 | 1 << 12);
    program.isb();
    program.set(atS1e1r, Tables::gigabyte | 0x5000);
    program.isb();
    program.mrs(5, parEL1);
    program.extract(6, 5, 30, 1);
    program.extract(5, 5, 12, 4);
    program.add(5, 5, 6, 4);
    program.exit(5);
    EXPECT_EQ(program.outcome(), "5");
}
