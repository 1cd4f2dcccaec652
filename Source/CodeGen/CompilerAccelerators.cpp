#include "CodeGen/Compiler.h"

#include "Core/State/AcceleratorAccess.h"
#include "Core/StateRuvel/CoreStateRuvel.h"

#include <bit>

// Loads and stores of 64 bytes at once. The core state makes them.

using namespace x64;

// The bits that enable the instruction in SCTLR_ELx and HCRX_EL2, and how a trapped one is described.
void Compiler::check64ByteAccess(std::uint32_t control, std::uint32_t hypervisorControl, bool needsEL3, std::uint32_t description)
{
    constexpr std::uint32_t trappedAccess = 0x2A000000;
    CGLabel trapped;
    callCore(hostRoutine<&CoreStateRuvel::check64ByteAccessEnabled>, control, hypervisorControl, std::uint32_t{needsEL3});
    code.test(ecx, ecx);
    code.jump(HostCondition::NotZero, trapped);
    cold.bind(trapped);
    raise(cold, hostRoutine<&CoreStateTran::raiseTrapToLevel>, ecx, trappedAccess | description);
}

void Compiler::check64ByteLoadStore()
{
    check64ByteAccess(56, 1, false, 2);
}

void Compiler::check64ByteStoreWithStatus()
{
    check64ByteAccess(54, 2, false, 0);
}

void Compiler::check64ByteStoreWithAccData()
{
    check64ByteAccess(55, 0, true, 1);
}

void Compiler::transfer64Bytes(Reg rt, Reg rs, Reg rn, bool noStatus, bool store, bool accData, std::uint64_t syndrome)
{
    using Payload = qx::AcceleratorAtomicPayload;
    const AcceleratorAccess access{static_cast<std::uint8_t>(rt.number()), static_cast<std::uint8_t>(noStatus ? 31 : rs.number()),
                                   !store ? Payload::Load : noStatus ? Payload::Store : Payload::StoreWithResult, accData};
    CGLabel failed;
    formAddress({.base = rn});
    callCore(hostRoutine<&CoreStateRuvel::transfer64Bytes>, std::bit_cast<std::uint32_t>(access), r12);
    code.test(ecx, ecx);
    code.jump(HostCondition::Zero, failed);
    cold.bind(failed);
    raise(cold, hostRoutine<&CoreStateRuvel::raise64ByteAbort>, syndrome);
}
