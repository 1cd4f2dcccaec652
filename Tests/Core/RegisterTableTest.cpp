// Tests the system registers of a core with exception levels: which bits they keep, who may access them, and what identification registers
// say.

#include "Core/SystemRegisters/RegisterTable.h"

#include "Core/StateRuvel/CoreAR.h"
#include "Core/SystemRegisters/IdentificationValues.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Features/CoreCacheConfiguration.h"
#include "Features/CoreMemoryConfiguration.h"
#include "Memory/VMSA/VMSA.h"

#include <gtest/gtest.h>

namespace {

// A core with its MMU and all of its system registers, which tests access as software would, but without instructions.
struct CoreWithRegisters : CoreAR {
    explicit CoreWithRegisters(Adjust *adjust = nullptr)
        : CoreAR(adjust)
    {
        registers.attachCore(state);
        state.attachMemory(memory);
        defineSystemRegisters({registers, features, state, memory, identification});
    }

    // Reads and writes don't ask whether the access is allowed: check() does.
    std::uint64_t read(SysRegEncoding encoding)
    {
        std::uint64_t value = ~0ull;
        EXPECT_EQ(registers.readRuvelRegister(encoding.key(), value), AccessOutcome::Allowed);
        return value;
    }
    void write(SysRegEncoding encoding, std::uint64_t value)
    {
        EXPECT_EQ(registers.writeRuvelRegister(encoding.key(), value), AccessOutcome::Allowed);
    }
    AccessOutcome check(SysRegEncoding encoding, bool isRead) { return registers.checkSystemRegisterAccess(encoding.key(), isRead); }

    CoreCacheConfiguration caches{features};
    CoreMemoryConfiguration memoryConfiguration;
    VMSA memory{"core", features, caches, memoryConfiguration, nullptr};
    IdentificationValues identification{features, memoryConfiguration, caches};
    SysCoproc registers;
};

constexpr SysRegEncoding cpacrEL1{3, 0, 1, 0, 2}, cptrEL3{3, 6, 1, 1, 2}, cptrEL2{3, 4, 1, 1, 2}, scrEL3{3, 6, 1, 1, 0},
    ttbr0EL1{3, 0, 2, 0, 0}, ttbr0EL3{3, 6, 2, 0, 0}, tpidrroEL0{3, 3, 13, 0, 3}, midrEL1{3, 0, 0, 0, 0},
    vpidrEL2{3, 4, 0, 0, 0}, pfr0EL1{3, 0, 0, 4, 0}, tlbiVmalle1{1, 0, 8, 7, 0};

enum Mode : std::uint32_t { EL0t = 0, EL1h = 5, EL2h = 9, EL3h = 13 };

}

TEST(RegisterTable, RegistersKeepTheirImplementedBits)
{
    const struct {
        const char *name;
        SysRegEncoding encoding;
        std::uint64_t written, read;
    } cases[] = {
        {"CPACR_EL1", cpacrEL1, ~0ull, 0x10300000},
        {"CPTR_EL3", cptrEL3, ~0ull, 0x80100400},
        {"TPIDRRO_EL0", tpidrroEL0, 0x123456789ABCDEF0, 0x123456789ABCDEF0},
        {"MAIR_EL1", {3, 0, 10, 2, 0}, 0x44FF, 0x44FF},
        {"VBAR_EL1", {3, 0, 12, 0, 0}, 0x12345FFF, 0x12345800},
        {"ESR_EL1", {3, 0, 5, 2, 0}, 0x96000045, 0x96000045},
        {"FAR_EL2", {3, 4, 6, 0, 0}, 0xFFFF00001234, 0xFFFF00001234},
    };
    CoreWithRegisters core;
    for (auto &test : cases) {
        core.write(test.encoding, test.written);
        EXPECT_EQ(core.read(test.encoding), test.read) << test.name;
    }
}

TEST(RegisterTable, EL1AndEL3HaveTranslationTablesOfTheirOwn)
{
    CoreWithRegisters core;
    core.write(ttbr0EL1, 0x1000);
    core.write(ttbr0EL3, 0x2000);
    EXPECT_EQ(core.read(ttbr0EL1), 0x1000u);
    EXPECT_EQ(core.read(ttbr0EL3), 0x2000u);
}

TEST(RegisterTable, AccessDependsOnLevelAndControls)
{
    constexpr std::uint64_t tcpac = 1ull << 31;
    using enum AccessOutcome;
    const struct {
        const char *rule;
        Mode mode;
        std::uint64_t cptrEL2Value, cptrEL3Value;
        SysRegEncoding encoding;
        bool isRead;
        AccessOutcome expected;
    } cases[] = {
        {"EL3 reaches its own registers", EL3h, 0, 0, cptrEL3, false, Allowed},
        {"EL2 doesn't", EL2h, 0, 0, cptrEL3, true, Undefined},
        {"EL1 may enable floating point", EL1h, 0, 0, cpacrEL1, false, Allowed},
        {"unless EL2 traps that", EL1h, tcpac, 0, cpacrEL1, false, TrapToEl2},
        {"or EL3", EL1h, 0, tcpac, cpacrEL1, false, TrapToEl3},
        {"EL2's trap comes first", EL1h, tcpac, tcpac, cpacrEL1, false, TrapToEl2},
        {"EL3 traps CPTR_EL2 too", EL2h, 0, tcpac, cptrEL2, false, TrapToEl3},
        {"EL0 reads the read-only thread register", EL0t, 0, 0, tpidrroEL0, true, Allowed},
        {"but can't write it", EL0t, 0, 0, tpidrroEL0, false, Undefined},
        {"TLB maintenance can't be read", EL1h, 0, 0, tlbiVmalle1, true, Undefined},
        {"EL1 maintains its TLB", EL1h, 0, 0, tlbiVmalle1, false, Allowed},
    };
    for (auto &test : cases) {
        CoreWithRegisters core;
        core.write(cptrEL2, test.cptrEL2Value);
        core.write(cptrEL3, test.cptrEL3Value);
        core.enter(test.mode);
        EXPECT_EQ(core.check(test.encoding, test.isRead), test.expected) << test.rule;
    }
}

TEST(RegisterTable, GuestOfAHypervisorSeesTheIdentityThatItIsGiven)
{
    CoreWithRegisters core([](CoreFeatures &features) { features.midr = 0x410FD0F0; });
    core.write(vpidrEL2, 0x1234);
    EXPECT_EQ(core.read(midrEL1), 0x410FD0F0u);
    core.enter(EL1h);
    EXPECT_EQ(core.read(midrEL1), 0x1234u);
}

TEST(RegisterTable, AHostFindsItsOwnRegistersUnderTheNamesOfEL1)
{
    constexpr SysRegEncoding hcrEL2{3, 4, 1, 1, 0}, ttbr0EL2{3, 4, 2, 0, 0}, ttbr0EL12{3, 5, 2, 0, 0};
    constexpr std::uint64_t host = 1ull << 34;
    CoreWithRegisters core([](CoreFeatures &features) {
        features.hasVirtualizationHostExtensions = true;
        features.controlRegisters.hcr.writable |= host;
    });
    core.write(ttbr0EL1, 0x1000);
    core.write(ttbr0EL2, 0x2000);
    core.enter(EL2h);
    EXPECT_EQ(core.read(ttbr0EL1), 0x1000u);
    EXPECT_EQ(core.check(ttbr0EL12, true), AccessOutcome::Undefined);
    core.write(hcrEL2, host);
    EXPECT_EQ(core.read(ttbr0EL1), 0x2000u);
    EXPECT_EQ(core.check(ttbr0EL12, true), AccessOutcome::Allowed);
    EXPECT_EQ(core.read(ttbr0EL12), 0x1000u);
    core.enter(EL1h);
    EXPECT_EQ(core.read(ttbr0EL1), 0x1000u);
}

// An error synchronization barrier (ESB) records a masked error in DISR_EL1, once.
TEST(RegisterTable, AnErrorBarrierNotesTheErrorThatIsMasked)
{
    constexpr SysRegEncoding disrEL1{3, 0, 12, 1, 1};
    constexpr std::uint32_t errorsMasked = 1 << 8;
    CoreWithRegisters core([](CoreFeatures &features) { features.hasRasExtension = true; });
    core.enter(EL3h | errorsMasked);
    core.state.recordMaskedErrors();
    EXPECT_EQ(core.read(disrEL1), 0u);
    core.state.inputs.drive(CoreSignal::SystemError, true);
    core.state.recordMaskedErrors();
    EXPECT_EQ(core.read(disrEL1), 0x81400000) << "noted, with a syndrome of its own";
    core.write(disrEL1, 0);
    core.state.recordMaskedErrors();
    EXPECT_EQ(core.read(disrEL1), 0u) << "the error has been noted";
}

// Encodings that are free for products, where the core's product has defined no register
TEST(RegisterTable, ImplementationDefinedEncodingsAreUndefinedOrZeroAsConfigured)
{
    constexpr SysRegEncoding open{3, 0, 15, 2, 1}, hcrEL2{3, 4, 1, 1, 0};
    constexpr std::uint64_t tidcp = 1 << 20;
    using enum AccessOutcome;
    const struct {
        const char *rule;
        bool isZero, forEL0;
        std::uint64_t hcr;
        Mode mode;
        AccessOutcome expected;
    } cases[] = {
        {"UNDEFINED as a rule", false, false, 0, EL1h, Undefined},
        {"but a hypervisor can trap them", false, false, tidcp, EL1h, TrapToEl2},
        {"readable where configured", true, false, 0, EL1h, Allowed},
        {"not at EL0", true, false, 0, EL0t, Undefined},
        {"unless that is configured too", true, true, 0, EL0t, Allowed},
    };
    for (auto &test : cases) {
        static bool isZero, forEL0;
        isZero = test.isZero;
        forEL0 = test.forEL0;
        CoreWithRegisters core([](CoreFeatures &features) {
            features.implementationDefinedIsZero = isZero;
            features.el0HasImplementationDefined = forEL0;
        });
        core.write(hcrEL2, test.hcr);
        core.enter(test.mode);
        EXPECT_EQ(core.check(open, true), test.expected) << test.rule;
    }
    CoreWithRegisters core;
    EXPECT_EQ(core.registers.findRuvelRegister(open.key()), nullptr) << "the model may still define it";
}

// DCZID_EL0 tells applications whether they can use DC ZVA.
TEST(RegisterTable, ZeroingIsReportedAsProhibitedWhereItTraps)
{
    constexpr SysRegEncoding dczidEL0{3, 3, 0, 0, 7}, sctlrEL1{3, 0, 1, 0, 0};
    constexpr std::uint64_t dze = 1 << 14;
    CoreWithRegisters core;
    core.write(sctlrEL1, 0);
    core.enter(EL0t);
    EXPECT_EQ(core.read(dczidEL0), 0x14u);
    core.write(sctlrEL1, dze);
    EXPECT_EQ(core.read(dczidEL0), 4u);
}

TEST(RegisterTable, CoreWithoutEL2HasItsRegistersAsZero)
{
    constexpr SysRegEncoding vdisrEL2{3, 4, 12, 1, 1};
    CoreWithRegisters core([](CoreFeatures &features) {
        features.hasEL2 = false;
        features.hasRasExtension = true;
    });
    core.write(cptrEL2, ~0ull);
    EXPECT_EQ(core.read(vdisrEL2), 0u);
    EXPECT_EQ(core.read(cptrEL2), 0u);
    EXPECT_EQ(core.read(pfr0EL1), 0x00FF1011u) << "AArch64 at EL0, EL1 and EL3, no floating point, no SIMD";
}
