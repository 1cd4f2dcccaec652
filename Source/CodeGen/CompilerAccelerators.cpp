#include "Bus/AcceleratorAtomicPayload.h"
#include "CodeGen/Compiler.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/CoreFeatures.h"
#include "Memory/CoreMemory.h"
#include "Memory/MemorySpace.h"

#include <array>
#include <bit>
#include <cstring>

// Loads and stores of 64 bytes at once, which accelerators take (FEAT_LS64).

using namespace x64;

using Payload = qx::AcceleratorAtomicPayload;

namespace {

// What the instruction says, packed into a register as an argument.
struct AcceleratorAccess {
    // Numbers of registers: the first of eight with the data, and the one for the result of a store, 31 for none.
    std::uint8_t data, result;
    Payload::Operation operation;
    bool withAcceleratorData; // ACCDATA_EL1 takes the place of the lowest 32 bits
};
static_assert(sizeof(AcceleratorAccess) == 4);

// Returns the exception level to which the instruction is trapped, or 0 if it isn't. The arguments are the numbers of the bits that enable
// it in SCTLR_ELx and HCRX_EL2, and whether SCR_EL3 has to allow it, too.
std::uint32_t QUORIN_HOST_CALL trappingLevel(CoreStateRuvel *core, std::uint32_t control, std::uint32_t hypervisorControl, std::uint32_t needsEL3)
{
    if (core->exceptionLevel == 0 && !hasBit(core->currentSctlr, control))
        return core->isHostRegime() ? 2 : 1;
    if (core->isBelowEnabledEL2() && !core->isHostRegime() && !hasBit(core->getHcrxInEffect(), hypervisorControl))
        return 2;
    return needsEL3 && core->features.hasEL3 && core->exceptionLevel < 3 && !hasBit(core->scr, Scr::EnAS0) ? 3 : 0;
}

// Makes the access, and reports it to trace tools. Returns false if the instruction has to raise an abort.
std::uint32_t QUORIN_HOST_CALL transfer(CoreStateRuvel *core, std::uint32_t instruction, std::uint64_t address)
{
    constexpr std::uint32_t acceleratorAccess = 14, elementSize = 8, none = 31; // acceleratorAccess is the kind of access in traces
    const auto access = std::bit_cast<AcceleratorAccess>(instruction);
    const bool isLoad = access.operation == Payload::Load;
    Payload payload{.operation = access.operation};
    std::array<std::uint64_t, sizeof payload.data / elementSize> words{};
    const auto orderBytes = [&] {
        for (std::uint64_t &word : words)
            word = core->memory->isBigEndian() ? __builtin_bswap64(word) : word;
    };

    if (!isLoad) {
        for (std::uint32_t i = 0; i < words.size(); ++i)
            words[i] = core->readRegisterByIndex(access.data + i);
        if (access.withAcceleratorData)
            words[0] = mergeBits(words[0], core->accData.applied, 0xFFFFFFFF);
        orderBytes();
        std::memcpy(payload.data, words.data(), sizeof payload.data);
    }
    const bool succeeds = core->memory->access64Bytes(address, payload);
    constexpr std::uint8_t refused = 3; // the device has refused the store, as the instruction's result tells the program
    const bool isRefused = access.operation == Payload::StoreWithResult && payload.result == ~std::uint64_t{0};
    core->reportAccess(isLoad ? CoreTrace::CoreLoads : CoreTrace::CoreStores,
                       {.address = address, .data = payload.data, .size = sizeof payload.data, .elementSize = elementSize, .kind = acceleratorAccess,
                        .response = succeeds && isRefused ? refused : std::uint8_t{succeeds}});
    if (!succeeds)
        return false;
    if (isLoad) {
        std::memcpy(words.data(), payload.data, sizeof payload.data);
        orderBytes();
        for (std::uint32_t i = 0; i < words.size(); ++i)
            core->writeRegisterByIndex(access.data + i, words[i]);
    } else if (access.result != none)
        core->writeRegisterByIndex(access.result, payload.result);
    return true;
}

// The syndrome has more details than those of other accesses, whatever level takes the abort.
void QUORIN_HOST_CALL raiseAbort(CoreStateRuvel *core, std::uint64_t syndrome)
{
    constexpr std::uint32_t size = 4, longInstruction = 1u << 25;
    core->accessSyndrome = syndrome;
    core->raiseDataAbort(size, longInstruction);
    core->accessSyndrome = 0;
}

} // namespace

void Compiler::check64ByteAccess(std::uint32_t control, std::uint32_t hypervisorControl, bool needsEL3, std::uint32_t description)
{
    constexpr std::uint32_t trappedAccess = 0x2A000000;
    CGLabel trapped;
    callCore(&trappingLevel, control, hypervisorControl, std::uint32_t{needsEL3});
    code.test(ecx, ecx);
    code.jump(HostCondition::NotZero, trapped);
    cold.bind(trapped);
    raise(cold, hostRoutine<&CoreStateRuvel::raiseTrapToLevel>, ecx, trappedAccess | description);
}

void Compiler::check64ByteLoadStore()
{
    check64ByteAccess(Sctlr::EnALS, Hcrx::EnALS, false, 2);
}

void Compiler::check64ByteStoreWithStatus()
{
    check64ByteAccess(Sctlr::EnASR, Hcrx::EnASR, false, 0);
}

void Compiler::check64ByteStoreWithAccData()
{
    check64ByteAccess(Sctlr::EnAS0, Hcrx::EnAS0, true, 1);
}

void Compiler::transfer64Bytes(Reg rt, Reg rs, Reg rn, bool noStatus, bool store, bool accData, std::uint64_t syndrome)
{
    const AcceleratorAccess access{static_cast<std::uint8_t>(rt.number()), static_cast<std::uint8_t>(noStatus ? 31 : rs.number()),
                                   !store ? Payload::Load : noStatus ? Payload::Store : Payload::StoreWithResult, accData};
    CGLabel failed;
    formAddress({.base = rn});
    callCore(&transfer, std::bit_cast<std::uint32_t>(access), r12);
    code.test(ecx, ecx);
    code.jump(HostCondition::Zero, failed);
    cold.bind(failed);
    raise(cold, &raiseAbort, syndrome);
}
