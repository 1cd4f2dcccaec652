#include "Guest/LeveledProgram.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Registers that only some products have: which exception levels can access them, and with which values firmware finds them.

namespace {

// The columns of ProductRegisters.inc, which explains them
struct Register {
    const char *model, *name;
    SysRegEncoding encoding;
    unsigned readFrom, writtenFrom;
    int gate;
    std::optional<std::uint64_t> afterReset, afterOnes;
};

constexpr Register registers[] = {
#include "Catalogue/ProductRegisters.inc"
};

constexpr SysRegEncoding scr{3, 6, 1, 1, 0}, hcr{3, 4, 1, 1, 0}, actlrEL2{3, 4, 1, 0, 1}, actlrEL3{3, 6, 1, 0, 1};
constexpr SysRegEncoding ofLevel(unsigned level, unsigned crn, unsigned crm, unsigned op2)
{
    return {3, std::array{0u, 0u, 4u, 6u}[level], crn, crm, op2};
}

constexpr std::uint64_t results = 0x800000, code = 0x100000, spaceOfLevel = 0x100000, vectors = 0x10000;

// The outcome of an access: done, or the class of its exception and the level that took that.
constexpr std::uint64_t done = 0;
constexpr std::uint64_t exception(unsigned reason, unsigned level) { return 1 + reason + 0x100 * level; }
constexpr unsigned undefined = 0, trapped = 0x18;
constexpr int neverOpens = 31; // the gate of registers that lower levels can't be allowed to write

struct Visit {
    std::uint64_t value, outcome;
};
// Reads and writes all registers of the list at EL3, EL2, EL1 and EL0. It stores the value and the outcome of each access. At EL3 it also
// reads back what it has written. "gates" are the bits of ACTLR_EL2 and ACTLR_EL3 that let lower levels write.
class Firmware : public GuestProgram {
public:
    Firmware(const std::vector<Register> &list, std::uint64_t gates)
    {
        for (unsigned level = 1; level <= 3; ++level) {
            for (const unsigned origin : {0x000, 0x200, 0x400}) {
                at(vectors + 0x800 * level + origin);
                mrs(21, ofLevel(level, 5, 2, 0));
                extract(22, 21, 26, 6);
                addConstant(22, 22, 1 + 0x100 * level);
                mrs(21, ofLevel(level, 4, 0, 1));
                addConstant(21, 21, 4);
                msr(ofLevel(level, 4, 0, 1), 21);
                eret();
            }
        }
        at(0);
        for (unsigned level = 1; level <= 3; ++level)
            set(ofLevel(level, 12, 0, 0), vectors + 0x800 * level);
        set(scr, 1 | 1 << 8 | 1 << 10);
        set(hcr, 1ull << 31);
        mov(19, results);
        readAll(list);
        for (const Register &reg : list) { // while the access controls are as reset left them
            mrs(0, reg.encoding);
            mov(1, ~0ull);
            access([&] { msr(reg.encoding, 1); });
            access([&] { mrs(20, reg.encoding); });
            msr(reg.encoding, 0);
        }
        set(actlrEL2, gates);
        set(actlrEL3, gates);
        for (unsigned level = 3; level > 0; --level) {
            set(ofLevel(level, 4, 0, 1), code + spaceOfLevel * level);
            set(ofLevel(level, 4, 0, 0), 0x3C0 | (level > 1 ? (level - 1) << 2 | 1 : 0));
            eret();
            at(code + spaceOfLevel * level);
            readAll(list);
            for (const Register &reg : list)
                access([&] { msr(reg.encoding, 31); });
        }
        mov(5, 0);
        exit(5);
    }

private:
    template <class Access>
    void access(const Access &instruction)
    {
        mov(20, 0);
        mov(22, 0);
        instruction();
        store(20, 19);
        addConstant(19, 19, 8);
        store(22, 19);
        addConstant(19, 19, 8);
    }
    void readAll(const std::vector<Register> &list)
    {
        for (const Register &reg : list)
            access([&] { mrs(20, reg.encoding); });
    }
};

}

TEST(ProductRegisterAccess, IsWhatFirmwareExpects)
{
    std::vector<std::string_view> models;
    for (const Register &reg : registers)
        if (std::ranges::find(models, reg.model) == models.end())
            models.push_back(reg.model);
    for (const std::string_view model : models) {
        std::vector<Register> list;
        std::ranges::copy_if(registers, std::back_inserter(list), [&](const Register &reg) { return reg.model == model; });
        for (const bool isOpen : {false, true}) {
            host::Machine machine(std::string(model), {});
            Firmware(list, isOpen ? ~0ull : 0).loadInto(machine);
            const auto end = machine.run(1'000'000);
            ASSERT_EQ(end.end, host::Machine::Result::Exited) << model << ": " << end.message;

            const std::size_t count = list.size();
            std::vector<Visit> visits(9 * count);
            ASSERT_TRUE(machine.read(results, visits.data(), visits.size() * sizeof(Visit)));
            for (std::size_t i = 0; i < count; ++i) {
                const Register &reg = list[i];
                const std::string name = std::string(model) + ": " + reg.name;
                if (reg.afterReset) {
                    EXPECT_EQ(visits[i].value, *reg.afterReset) << name << " after a reset";
                }
                if (reg.afterOnes) {
                    EXPECT_EQ(visits[count + 2 * i + 1].value, *reg.afterOnes) << name << " after ones";
                }
                EXPECT_EQ(visits[i].outcome, reg.readFrom <= 3 ? done : exception(undefined, 3)) << name << ", read at EL3";
                EXPECT_EQ(visits[count + 2 * i].outcome, reg.writtenFrom <= 3 ? done : exception(undefined, 3)) << name << ", written at EL3";
                for (unsigned level = 0; level < 3; ++level) {
                    const std::size_t first = (7 - 2 * level) * count + i;
                    const unsigned handler = std::max(level, 1u);
                    const std::uint64_t refused = exception(undefined, handler);
                    const std::uint64_t written = reg.writtenFrom > level ? refused : reg.gate >= 0 && (!isOpen || reg.gate == neverOpens) ? exception(trapped, level + 1) : done;
                    EXPECT_EQ(visits[first].outcome, reg.readFrom > level ? refused : done) << name << ", read at EL" << level;
                    EXPECT_EQ(visits[first + count].outcome, written) << name << ", written at EL" << level << (isOpen ? " with" : " without") << " permission";
                }
            }
        }
    }
}

// On this product, ACTLR_EL2 alone lets EL1 write the core's own registers. For those of the shared unit, ACTLR_EL3 has to permit it, too.
TEST(ProductRegisterAccess, ToTheUnitThatCoresShareNeedsThePermissionOfEL3Too)
{
    const struct {
        const char *name;
        SysRegEncoding encoding;
        const char *outcome;
    } cases[] = {
        {"CPUACTLR_EL1", {3, 0, 15, 1, 0}, "0"},
        {"CLUSTERACTLR_EL1", {3, 0, 15, 3, 3}, "24"}, // a trap
    };
    for (const auto &test : cases) {
        LeveledProgram program({{actlrEL2, 0xFFFF}});
        program.exitWith(vectorsEL3 + fromLowerLevel, ofLevel(3, 5, 2, 0), 26, 6);
        program.msr(test.encoding, 31);
        program.mov(5, 0);
        program.exit(5);
        EXPECT_EQ(outcomeOf(program, {}, "QOR_Pravo-Furno"), test.outcome) << test.name;
    }
}
