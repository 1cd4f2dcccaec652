// Tests how a fault of a memory access is encoded in the syndrome registers of AArch64 and AArch32 (FaultInfo).

#include "Bus/MemoryFaultInfo.h"

#include <gtest/gtest.h>

namespace {

FaultInfo translationFault(FaultStatus status, int level)
{
    return FaultInfo(status, 1, level);
}

FaultInfo busAbort(BusAbort kind, std::uint32_t rasType = 0)
{
    FaultInfo fault;
    fault.setFromBusAbort(0x1000, kind, 0, 0, 1, rasType, 0, false);
    return fault;
}

TEST(FaultInfo, EncodesSyndromes)
{
    FaultInfo asynchronous = busAbort(BusAbort::AsyncExternal, 3);
    asynchronous.isAsynchronous = true;
    FaultInfo walk = translationFault(ABT_TRANS, 1);
    walk.s1ptw = true;
    FaultInfo write = translationFault(ABT_PERM, 3);
    write.isWrite = 1;
    FaultInfo notAsynchronousVirtual = translationFault(ABT_EXTERN_VIRTUAL, 0);
    notAsynchronousVirtual.isAsynchronous = false;

    const struct {
        const char *rule;
        FaultInfo fault;
        std::uint32_t policy, syndrome, fsr;
    } cases[] = {
        {"translation fault, level 2", translationFault(ABT_TRANS, 2), 0, 0x06, 0x206},
        {"level -1 has its own code", translationFault(ABT_TRANS, -1), 0, 0x2b, 0x22b},
        {"write sets WnR", write, 0, 0x4f, 0xa0f},
        {"stage-2 fault on a walk sets S1PTW", walk, 0, 0x85, 0x205},
        {"synchronous external abort follows policy bit 0", busAbort(BusAbort::External), 1, 0x210, 0x1008},
        {"which bit 1 leaves alone", busAbort(BusAbort::External), 2, 0x010, 0x0008},
        {"a fixed type ignores the policy", busAbort(BusAbort::ExternalFixedType), 3, 0x010, 0x0008},
        {"asynchronous abort with its RAS type", asynchronous, 2, 0xa11, 0x9406},
        {"virtual SError that isn't asynchronous", notAsynchronousVirtual, 3, 0, 0x210},
    };
    for (const auto &test : cases) {
        EXPECT_EQ(test.fault.getSyndrome(test.policy), test.syndrome) << test.rule;
        EXPECT_EQ(test.fault.getFSR(test.policy), test.fsr) << test.rule;
    }
}

TEST(FaultInfo, SplitsCombinedCodes)
{
    FaultInfo fault;
    fault.setFaultStatus(ABT_PERM_PAGE);
    EXPECT_EQ(fault.status, ABT_PERM);
    EXPECT_EQ(fault.level, 2);
    fault.setFaultStatus(ABT_TRANS_SECTION);
    EXPECT_EQ(fault.status, ABT_TRANS);
    EXPECT_EQ(fault.level, 1);
    fault.setFaultStatus(ABT_EXTERN_IMPRECISE);
    EXPECT_EQ(fault.status, ABT_EXTERN);
    EXPECT_TRUE(fault.isAsynchronous);
}

} // namespace
