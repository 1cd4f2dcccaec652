// Tests which exception level takes an abort of a memory access, and what the syndrome and address registers say.

#include "Core/StateRuvel/CoreAR.h"
#include "Features/CoreCacheConfiguration.h"
#include "Features/CoreMemoryConfiguration.h"
#include "Memory/VMSA/VMSA.h"

#include <gtest/gtest.h>

namespace {

constexpr std::uint32_t el0t = 0, el1h = 5, el3h = 13;

struct CoreWithMemory : CoreAR {
    // The base class has already reset the core once, without memory. The memory is attached next
    // and the core reset again, before the vector bases are written.
    CoreWithMemory()
        : memory("core", features, caches, configuration, nullptr)
    {
        state.attachMemory(memory);
        state.reset(false, true);
        state.writeVbar(0x10000, 1);
        state.writeVbar(0x20000, 2);
        state.writeVbar(0x30000, 3);
    }

    // Members are created in this order, and the memory is constructed from the two before it, so
    // it has to stay last.
    CoreCacheConfiguration caches{features};
    CoreMemoryConfiguration configuration;
    VMSA memory;
};

}

TEST(Aborts, ReportTheFaultAndItsAddress)
{
    constexpr std::uint64_t address = 0x123456789;
    constexpr std::uint32_t store = 1, load = 0;
    const struct {
        const char *rule;
        std::uint32_t mode;
        FaultStatus status;
        std::uint32_t access, stage;
        bool isData;
        std::uint32_t level;
        std::uint64_t vector;
        // An application's misaligned store: class 0x24 in the top six bits, bit 25 for a 32-bit
        // instruction, bit 6 for the write and 0x21 for alignment make 0x92000061. From the same
        // level the class is 0x25.
        std::uint32_t syndrome;
    } cases[] = {
        {"a misaligned store by an application", el0t, ABT_ALIGN, store, 1, true, 1, 0x10400, 0x92000061},
        {"a misaligned load by the kernel", el1h, ABT_ALIGN, load, 1, true, 1, 0x10200, 0x96000021},
        {"a fetch without translation", el0t, ABT_TRANS, load, 1, false, 1, 0x10400, 0x82000004},
        {"what the hypervisor doesn't map, it hears of, with the register", el1h, ABT_TRANS, load, 2, true, 2, 0x20400, 0x93C08004},
        {"EL3 keeps its own aborts", el3h, ABT_ALIGN, load, 1, true, 3, 0x30200, 0x96000021},
    };
    for (const auto &test : cases) {
        CoreWithMemory core;
        core.enter(test.mode);
        FaultInfo &fault = core.memory.faultInfo();
        fault.set(address, test.status, test.access, 0, test.isData);
        // The stage decides who takes the abort: a fault of stage 2 in EL1 goes to EL2.
        fault.stage = test.stage;
        fault.isLongDescriptor = true;
        // Passed with every data abort, but it shows in the syndrome of the stage 2 case alone:
        // 0x90000000 | 0x03C08000 | 4 = 0x93C08004.
        constexpr std::uint32_t registerOfTheAccess = 0x03C08000; // valid, 64 bits, X0
        if (test.isData)
            core.state.raiseDataAbort(4, registerOfTheAccess);
        else
            core.state.raisePrefetchAbort();
        EXPECT_EQ(core.state.exceptionLevel, test.level) << test.rule;
        EXPECT_EQ(core.state.pc, test.vector) << test.rule;
        EXPECT_EQ(core.state.readEsr(test.level), test.syndrome) << test.rule << std::hex << " " << core.state.readEsr(test.level);
        EXPECT_EQ(core.state.readFar(test.level), address) << test.rule;
        // An abort returns to the instruction itself, so that it can be repeated.
        EXPECT_EQ(core.state.readElr(test.level), 0x4000u) << test.rule;
        // The memory keeps its own record of the level, which must follow the exception.
        EXPECT_EQ(core.memory.currentExceptionLevel(), test.level) << test.rule;
    }
}

TEST(Aborts, AJumpIntoNothingEndsInTheVector)
{
    CoreWithMemory core;
    core.enter(el1h);
    for (int again = 0; again < 3; ++again) {
        // The first abort is at 0x4000, the next two at the vector itself. The core must arrive at
        // 0x10000 + 0x200 again each time, with the class for a fetch abort from the same level,
        // 0x21.
        core.memory.faultInfo().set(core.state.pc, ABT_EXTERN, 0, 0, 0);
        core.state.raisePrefetchAbort();
        EXPECT_EQ(core.state.pc, 0x10200u);
        EXPECT_EQ(core.state.readEsr(1) >> 26, 0x21u);
    }
}
