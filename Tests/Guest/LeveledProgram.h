#pragma once

#include "Guest/GuestProgram.h"

#include <string>
#include <vector>

inline constexpr SysRegEncoding
    scrEL3{3, 6, 1, 1, 0}, hcrEL2{3, 4, 1, 1, 0}, vbarEL1{3, 0, 12, 0, 0}, vbarEL2{3, 4, 12, 0, 0},
    vbarEL3{3, 6, 12, 0, 0}, elrEL1{3, 0, 4, 0, 1}, elrEL3{3, 6, 4, 0, 1}, spsrEL1{3, 0, 4, 0, 0},
    spsrEL3{3, 6, 4, 0, 0}, esrEL1{3, 0, 5, 2, 0}, esrEL2{3, 4, 5, 2, 0}, farEL1{3, 0, 6, 0, 0},
    sctlrEL1{3, 0, 1, 0, 0}, ttbr0EL1{3, 0, 2, 0, 0}, tcrEL1{3, 0, 2, 0, 2}, mairEL1{3, 0, 10, 2, 0},
    tlbiVmalle1{1, 0, 8, 7, 0}, tpidrEL1{3, 0, 13, 0, 4}, cnthctl{3, 4, 14, 1, 0};

inline constexpr std::uint64_t nonSecure = 1, hypervisorCalls = 1 << 8, lowerIsAArch64 = 1 << 10;
inline constexpr std::uint64_t el0 = 0x3C0, el1 = 0x3C5; // with all interrupts masked

// Where the code of each level and its vectors lie.
inline constexpr std::uint64_t codeEL1 = 0x400, codeEL0 = 0x800, vectorsEL1 = 0x1000, vectorsEL2 = 0x1800, vectorsEL3 = 0x2000;
inline constexpr std::uint64_t fromSameLevel = 0x200, fromLowerLevel = 0x400;

// A program that goes from EL3 to EL1, or to EL2 if "level" says so, where the test's code begins. goToEL0() goes on to EL0.
struct LeveledProgram : GuestProgram {
    struct Setting {
        SysRegEncoding reg;
        std::uint64_t value;
    };
    // "settings" are registers that the program sets at EL3, after those that each program needs.
    explicit LeveledProgram(const std::vector<Setting> &settings = {}, std::uint64_t level = el1)
    {
        set(scrEL3, nonSecure | hypervisorCalls | lowerIsAArch64);
        set(hcrEL2, 1ull << 31);
        set(cnthctl, 3); // EL1 may use the physical count and its timer
        set(vbarEL1, vectorsEL1);
        set(vbarEL2, vectorsEL2);
        set(vbarEL3, vectorsEL3);
        for (const Setting &setting : settings)
            set(setting.reg, setting.value);
        set(elrEL3, codeEL1);
        set(spsrEL3, level);
        eret();
        at(codeEL1);
    }
    void goToEL0()
    {
        set(elrEL1, codeEL0);
        set(spsrEL1, el0);
        eret();
        at(codeEL0);
    }
    // Invalidates the TLB after the program has changed its tables.
    void forgetTranslations(const SysRegEncoding &operation = tlbiVmalle1)
    {
        dsb();
        msr(operation, 31);
        dsb();
        isb();
    }
};

// The same with the MMU on at EL1. Virtual addresses have 39 bits. The first gigabyte is mapped to itself, the second one by the table at
// level2, which a test fills.
struct TranslatedProgram : LeveledProgram {
    static constexpr std::uint64_t level1 = 0x10000, level2 = 0x11000;
    static constexpr std::uint64_t gigabyte = 1 << 30, block = 1, table = 3, accessed = 1 << 10, innerShareable = 3 << 8;
    static constexpr std::uint64_t memory = block | accessed | innerShareable;

    explicit TranslatedProgram(const std::vector<Setting> &settings = {}, std::uint64_t level = el1)
        : LeveledProgram(settings, level)
    {
        data(level1, memory);
        data(level1 + 8, level2 | table);
        set(mairEL1, 0xFF);
        set(tcrEL1, 25 | 1 << 8 | 1 << 10 | 3 << 12 | 25ull << 16 | 1ull << 23 | 2ull << 32);
        set(ttbr0EL1, level1);
        isb();
        set(sctlrEL1, 0x30D00801 | 1 << 2 | 1 << 12);
        isb();
    }
    // Fills the table at level2 with pages of 2 MB, all for the same memory.
    void mapPages(std::uint64_t count)
    {
        for (std::uint64_t page = 0; page < count; ++page)
            data(level2 + 8 * page, memory);
    }
    // Reads each of these pages once, in turn. Changes X1 to X4 and X6.
    void readPages(std::uint64_t count)
    {
        mov(1, gigabyte);
        mov(2, count);
        mov(4, 1 << 21);
        mov(6, 1);
        const std::uint64_t next = here();
        load(3, 1);
        add(1, 1, 4);
        subtract(2, 2, 6);
        branchUnlessZero(2, next);
    }
};

inline std::string outcomeOf(const GuestProgram &program, const host::Settings &settings = {}, const std::string &model = "QOR_Sarnv8-A_MP")
{
    const auto result = program.run(settings, model);
    return result.end == host::Machine::Result::Exited ? std::to_string(result.exitCode & 0xFF) : "failed: " + result.message;
}
